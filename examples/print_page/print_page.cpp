// A host as a printer driver is one: prints a picture and keeps the printer commands.
//
//   print_page SETTINGS_FILE FOLDER [--calibrate] [--ink-limit PERCENT] [PICTURE.png [DPI [PRINT_MODE]]]
//
// FOLDER gets the picture as it went in (picture.png), the printer commands (commands.prn) and the printed
// page, put together again from the commands (page.png). --calibrate takes the paper's profile and its
// calibration from beside the settings file. No place on the paper gets more ink than the limit; one ink
// alone is 100 percent.
#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <stdexcept>
#include <string>
#include <vector>

#include "examples/print_page/picture.h"
#include "qxhr/qxhr.h"

namespace {

// Numbers that the printer's print-mode file defines: parameters and their values.
enum Param : int32_t {
  kPrintMode = 102,
  kEstimateInk = 519,
  kInkAmounts = 521,
  kJobName = 522,
  kInkOrder = 531,
  kCalibration = 676,
  kPaperProfile = 686,
  kCalibrationMatches = 687,  // 1: it was made for this profile
  kInkLimit = 692
};
constexpr int32_t kA4 = 1;       // paper
constexpr int32_t kFromRgb = 1;  // colour reproduction; 2 is for CMYK pictures
constexpr int32_t kPrinterDpi = 600;
constexpr int32_t kInkModes = 10000;  // print modes from here on take pages made of single inks
constexpr struct {
  int32_t code;
  const char* name;
} kInks[] = {{200, "black"}, {201, "cyan"}, {202, "magenta"}, {203, "yellow"}};

class Host {
 public:
  explicit Host(const char* settings) {
    ReadFile(settings);  // the engine would only say that there is no instance
    const uint32_t result =
        QXHR_CreateInstance(&instance_, settings, reinterpret_cast<void*>(TakeCommands), this);
    if (result)  // there is no handle to ask
      throw std::runtime_error("no instance with " + std::string(settings) + ", result " +
                               std::to_string(result >> 24) +
                               ": see the newest *ErrStrInfo.log in its log folder");
  }
  ~Host() { QXHR_DeleteInstance(instance_); }  // allowed at any time, also in the middle of a page
  Host(const Host&) = delete;

  void Print(Picture picture, int32_t dpi) {
    if (print_mode() >= kInkModes)
      for (uint8_t& level : picture.rgb)
        level = 255 - level;  // cyan for red, magenta for green, yellow for blue
    int32_t estimate = 1;
    Check(QXHR_SetValue(instance_, kEstimateInk, &estimate, 1));
    char name[] = "Sample page";
    Check(QXHR_SetValue(instance_, kJobName, name, sizeof(name)));

    Check(QXHR_StartJob(instance_));
    StartPage(picture, dpi);
    for (int32_t top = 0; top < picture.height; top += kBandLines) {
      const int32_t bottom = std::min(top + kBandLines, picture.height);
      SendBand(picture, top, bottom);
      ShowProgress(bottom, picture.height);
    }
    Check(QXHR_EndPage(instance_, 1));  // 0: the page ends early, its rest is thrown away
    Check(QXHR_EndJob(instance_));
  }

  void SelectPrintMode(int32_t mode) {
    const std::vector<int32_t> modes = PrintModes();
    if (std::ranges::find(modes, mode) == modes.end()) {
      std::string message = "no print mode " + std::to_string(mode) + " here, but";
      for (const int32_t known : modes) message += ' ' + std::to_string(known);
      throw std::runtime_error(message);
    }
    Check(QXHR_SetValue(instance_, kPrintMode, &mode, 1));
  }
  void LimitInk(int32_t percent) { Check(QXHR_SetValue(instance_, kInkLimit, &percent, 1)); }

  // Both stay for all pages to come. A calibration for another paper is passed over.
  void Calibrate(const std::string& folder) {
    SetBytes(kPaperProfile, folder + "/paper.icc");
    SetBytes(kCalibration, folder + "/warm.cal");
    if (Values(kCalibrationMatches).at(0) != 1) throw std::runtime_error("a calibration for another paper");
  }
  int32_t print_mode() { return Values(kPrintMode).at(0); }

  // Hundredths of a microlitre, in the order of the ink codes.
  void ShowInkEstimate() {
    const std::vector<int32_t> amounts = Values(kInkAmounts), codes = Values(kInkOrder);
    for (size_t i = 0; i < std::min(amounts.size(), codes.size()); ++i) {
      std::string name = "ink " + std::to_string(codes[i]);
      for (const auto& ink : kInks)
        if (ink.code == codes[i]) name = ink.name;
      std::printf("  %s: %.2f microlitres\n", name.c_str(), amounts[i] / 100.0);
    }
  }

  const std::vector<uint8_t>& commands() const { return commands_; }

 private:
  static constexpr int32_t kBandLines = 256;  // any number will do; large bands keep several threads busy

  // The page has one image, one conversion from it to all inks, and the size of a known paper.
  void StartPage(const Picture& picture, int32_t dpi) {
    int32_t rgb = QXHR_CH_RGB, colours[] = {201, 202, 203}, inks = QXHR_INKS_ALL;
    BASE_INFO base{};
    base.paper_size_id = kA4;  // the engine writes width and height
    IMAGE_INFO image{dpi, dpi, picture.width, picture.height, QXHR_DATA_RGB, 1, &rgb, 3};
    if (print_mode() >= kInkModes) {
      image.data_type = QXHR_DATA_INKS;
      image.data_ch_num = 3;
      image.p_data_ch_code = colours;
    }
    CONV_INFO conversion{0, 1, &inks, kFromRgb, 0, nullptr};
    Check(QXHR_StartPage(instance_, &base, 1, &image, 1, &conversion));
  }

  // Bands follow one another down the page. What lies between two of them stays white.
  void SendBand(Picture& picture, int32_t top, int32_t bottom) {
    AREA_INFO area{{0, top, picture.width, bottom}, {-1, -1, -1, -1}};
    BANDBMP_INFO bitmap{picture.Pixel(0, top), picture.width * 3, 0};
    Check(QXHR_BandOut(instance_, 1, &area, 1, &bitmap));
  }

  static void ShowProgress(int32_t line, int32_t lines) {
    constexpr int32_t kLongPage = 5000;
    if (lines < kLongPage) return;
    std::fprintf(stderr, "\r%3d %%%s", static_cast<int>(100.0 * line / lines), line == lines ? "\n" : "");
  }

  // The engine hands over printer commands as they come. 0 instead of 1 refuses them and ends the page.
  static int32_t TakeCommands(void* host, const uint8_t* data, uint32_t length) {
    std::vector<uint8_t>& commands = static_cast<Host*>(host)->commands_;
    commands.insert(commands.end(), data, data + length);
    return 1;
  }

  static std::vector<char> ReadFile(const std::string& path) {
    std::ifstream file(path, std::ios::binary);
    std::vector<char> bytes(std::istreambuf_iterator<char>(file), {});
    if (bytes.empty()) throw std::runtime_error("cannot read " + path);
    return bytes;
  }

  void SetBytes(int32_t param, const std::string& path) {
    std::vector<char> bytes = ReadFile(path);
    Check(QXHR_SetValue(instance_, param, bytes.data(), static_cast<int32_t>(bytes.size())));
  }

  std::vector<int32_t> Values(int32_t param) {
    return List(
        [&](int32_t* values, int32_t* count) { return QXHR_GetValue(instance_, param, values, count); });
  }

  // Those that print with the instance's spool type.
  std::vector<int32_t> PrintModes() {
    return List([&](int32_t* modes, int32_t* count) { return QXHR_EnumPmIndex(instance_, modes, count); });
  }

  template <class Ask>
  std::vector<int32_t> List(const Ask& ask) {
    int32_t count = 0;
    ask(nullptr, &count);  // tells how many there are
    std::vector<int32_t> values(static_cast<size_t>(count));
    Check(ask(values.data(), &count));
    return values;
  }

  void Check(uint32_t result) {
    if (result == QXHR_OK) return;
    char* text = nullptr;
    QXHR_GetErrDetails(instance_, nullptr, nullptr, &text);
    std::string reason = *text ? text : "no text. Has the settings file a log folder (OR)?";
    while (reason.ends_with('\n')) reason.pop_back();
    throw std::runtime_error("result " + std::to_string(result >> 24) + ": " + reason);
  }

  QxhrInstance* instance_ = nullptr;
  std::vector<uint8_t> commands_;
};

int32_t Number(const std::string& word) {
  char* end = nullptr;
  const long number = std::strtol(word.c_str(), &end, 10);
  if (word.empty() || *end) throw std::runtime_error("not a number: \"" + word + '"');
  return static_cast<int32_t>(number);
}

void Run(const std::string& settings, const std::string& folder, std::vector<std::string> words) {
  words.resize(words.size() + 3);  // what is left out is empty
  auto word = words.begin();
  Host host(settings.c_str());
  int32_t ink_limit = -1;  // none
  for (; word->starts_with("--"); ++word) {
    if (*word == "--calibrate")
      host.Calibrate(std::filesystem::path(settings).parent_path());
    else if (*word == "--ink-limit")
      ink_limit = Number(*++word);
    else
      throw std::runtime_error("no option " + *word);
  }
  if (word + 3 < words.end() && !word[3].empty())
    throw std::runtime_error("one word too many: " + word[3] + "; options come first");
  Picture picture = word->empty() ? TestPicture() : ReadPng(*word);
  const int32_t dpi = word[1].empty() ? 600 : Number(word[1]);
  if (!word[2].empty()) host.SelectPrintMode(Number(word[2]));
  if (ink_limit >= 0) host.LimitInk(ink_limit);  // after the print mode, which has its own
  WritePng(folder + "/picture.png", picture);    // before the page: is there such a folder?
  host.Print(picture, dpi);

  std::ofstream file(folder + "/commands.prn", std::ios::binary);
  file.write(reinterpret_cast<const char*>(host.commands().data()),
             static_cast<std::streamsize>(host.commands().size()));
  if (!file.flush()) throw std::runtime_error("cannot write " + folder + "/commands.prn");
  const auto dots = [&](int pixels) { return pixels * kPrinterDpi / dpi; };
  WritePng(folder + "/page.png",
           PrintedPicture(host.commands(), host.print_mode(), dots(picture.width), dots(picture.height)));

  std::printf("Picture:          %s/picture.png\nPrinter commands: %s/commands.prn\n", folder.c_str(),
              folder.c_str());
  std::printf("Printed page:     %s/page.png\nInk:\n", folder.c_str());
  host.ShowInkEstimate();
}

}  // namespace

int main(int argc, char** argv) {
  if (argc < 3) {
    std::fprintf(stderr,
                 "usage: %s SETTINGS_FILE FOLDER [--calibrate] [--ink-limit PERCENT] "
                 "[PICTURE.png [DPI [PRINT_MODE]]]\n",
                 argv[0]);
    return 2;
  }
  try {
    Run(argv[1], argv[2], {argv + 3, argv + argc});
    return 0;
  } catch (const std::exception& e) {
    std::fprintf(stderr, "%s\n", e.what());
    return 1;
  }
}
