// Writes the sample printer's files: sample_printer FOLDER LIBRARY_FOLDER
#include <cstdio>
#include <exception>
#include <filesystem>

#include "examples/sample_printer/sample_printer.h"

int main(int argc, char** argv) {
  if (argc != 3) {
    std::fprintf(stderr, "usage: %s FOLDER LIBRARY_FOLDER\n", argv[0]);
    return 2;
  }
  try {
    std::filesystem::create_directories(argv[1]);
    // Absolute, so that the path handed on doesn't hang on the current folder.
    const std::string libraries = std::filesystem::absolute(argv[2]);
    std::printf("%s\n", qxhr::WriteSamplePrinter(argv[1], libraries).c_str());
    return 0;
  } catch (const std::exception& e) {
    // A failure while working ends with 1, a wrong call with 2; stdout stays free of messages.
    std::fprintf(stderr, "%s\n", e.what());
    return 1;
  }
}
