// Every file of the printer, missing or damaged, one at a time: a code that tells what is wrong, and the
// reason in the log. Never a crash, never a page from half a file.
#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <iterator>
#include <random>

#include "tests/sample_host.h"

namespace qxhr {
namespace {

// Unscoped on purpose: the trace below streams the value as a plain number, 0 for kMissing up to 3
// for kOtherKind.
enum Damage { kMissing, kEmpty, kHalf, kOtherKind };

// A file that can't be opened gives an empty vector, not an error, because the iterator of a
// failed stream equals the end at once.
std::vector<uint8_t> FileBytes(const std::string& path) {
  std::ifstream file(path, std::ios::binary);
  return {std::istreambuf_iterator<char>(file), {}};
}

// The file that stands in for the damaged one.
std::string BadPath() { return SampleFolder() + "bad"; }

// Takes the bytes by value, since it cuts its own copy. The old file goes first, or kMissing would
// leave the one from the case before. ASSERT_TRUE needs the void return type and ends this
// function alone, not the test that calls it.
void WriteDamaged(std::vector<uint8_t> bytes, Damage damage) {
  std::filesystem::remove(BadPath());
  if (damage == kMissing) return;
  if (damage == kEmpty) bytes.clear();
  if (damage == kHalf) bytes.resize(bytes.size() / 2);
  // The running test program is a file at hand that no loader here expects; its first 5000 bytes
  // are enough.
  if (damage == kOtherKind) bytes = FileBytes("/proc/self/exe"), bytes.resize(5000);
  ASSERT_TRUE(WriteWholeFile(BadPath(), std::span<const uint8_t>(bytes)));
}

// Matches the end of the name alone, so whatever stands before it doesn't matter. Several logs are
// joined in no fixed order, which is enough for a search.
std::string LoggedErrors(const std::string& folder) {
  std::string text;
  for (const auto& file : std::filesystem::directory_iterator(folder)) {
    if (!file.path().string().ends_with("ErrStrInfo.log")) continue;
    const std::vector<uint8_t> bytes = FileBytes(file.path());
    text.append(bytes.begin(), bytes.end());
  }
  return text;
}

TEST(DamagedFiles, TheCodeAndTheLogTellWhichOne) {
  struct Case {
    const char* key;
    const char* file;
    Damage damage;
    // `page` is looked at only when `created` is 0, as a page can't be started without an
    // instance.
    uint32_t created, page;  // results
    const char* text;
  };
  constexpr uint32_t kNone = 0;
  const std::string log = SampleFolder() + "log";
  // The file column only says where the bytes come from, and the key decides what they are taken
  // for. So HT, NM and AM get ink.bin, although their messages speak of modules.
  for (const Case& c : {
           Case{"PM", "modes.pmi", kMissing, QXHR_ERR_FILE_OPEN, kNone, "PMI path or PMI file"},
           Case{"PM", "modes.pmi", kEmpty, QXHR_ERR_FILE_TYPE, kNone, "PMI path or PMI file"},
           Case{"PM", "modes.pmi", kHalf, QXHR_ERR_FILE_DATA, kNone, "Initialize Parameter"},
           Case{"PM", "modes.pmi", kOtherKind, QXHR_ERR_FILE_TYPE, kNone, "PMI path or PMI file"},
           Case{"HR", "halftone.tdf", kMissing, QXHR_ERR_FILE_OPEN, kNone,
                "Halftone resource file or path wrong"},
           Case{"HR", "halftone.tdf", kOtherKind, QXHR_ERR_FILE_TYPE, kNone,
                "Halftone resource file or path wrong"},
           Case{"HR", "halftone.tdf", kHalf, kNone, QXHR_ERR_INTERNAL, "HT: Halftone Module StartJob Error"},
           Case{"MR", "nozzles.tdf", kMissing, QXHR_ERR_FILE_OPEN, kNone,
                "Nozzlemap resource file or path wrong"},
           Case{"MR", "nozzles.tdf", kOtherKind, QXHR_ERR_FILE_TYPE, kNone,
                "Nozzlemap resource file or path wrong"},
           Case{"MR", "nozzles.tdf", kHalf, kNone, QXHR_ERR_INTERNAL, "NM : "},
           Case{"CR", "commands.bin", kMissing, QXHR_ERR_FILE_OPEN, kNone, "Command resource path wrong"},
           Case{"CR", "commands.bin", kHalf, QXHR_ERR_FILE_OPEN, kNone, "Command resource path wrong"},
           Case{"CR", "commands.bin", kOtherKind, QXHR_ERR_FILE_TYPE, kNone, "Command resource file wrong"},
           Case{"AR", "ink.bin", kMissing, QXHR_ERR_RESOURCE, kNone,
                "Ink consumption calculation resoource path"},
           Case{"AR", "ink.bin", kHalf, QXHR_ERR_INTERNAL, kNone,
                "Ink consumption calculation module initialize"},
           Case{"HT", "ink.bin", kMissing, QXHR_ERR_FILE_OPEN, kNone, "Halftone module path wrong"},
           Case{"HT", "ink.bin", kHalf, QXHR_ERR_FILE_OPEN, kNone, "Halftone module path wrong"},
           Case{"NM", "ink.bin", kHalf, QXHR_ERR_FILE_OPEN, kNone, "Nozzlemap module path wrong"},
           Case{"AM", "ink.bin", kHalf, QXHR_ERR_FILE_OPEN, kNone,
                "Ink consumption calculation module path wrong"},
       }) {
    SCOPED_TRACE(testing::Message() << c.key << " " << c.file << ", damage " << c.damage);
    // Emptied for each case, so that a message found below can't come from an earlier one. The
    // folder has to exist again before the host is created with it.
    std::filesystem::remove_all(log);
    std::filesystem::create_directory(log);
    WriteDamaged(FileBytes(SampleFolder() + c.file), c.damage);
    SampleHost host({.settings = {{c.key, "./bad"}, {"OR", "./log"}}});
    EXPECT_EQ(host.created, c.created);
    if (c.created == 0) {
      host.Must(QXHR_StartJob(host.instance));
      // No band follows: a halftone or nozzle file cut in half passes creation and must be noticed
      // when the page starts.
      EXPECT_EQ(host.StartPage(Image(8, 8, 3, [](int, int, int) { return 0; })), c.page);
    } else {
      EXPECT_EQ(host.instance, nullptr);
    }
    // Read while the host still exists, so the reason must be in the file by now and not only
    // after deletion.
    EXPECT_NE(LoggedErrors(log).find(c.text), std::string::npos) << LoggedErrors(log);
  }
}

// Single bytes changed anywhere: a code or a page, and the next instance prints as if nothing had been.
TEST(DamagedFiles, ChangedBytesDoNoHarm) {
  const Image image(40, 30, 3, [](int x, int y, int) { return x * y / 4; });
  const HostSetup setup{.mode = {SampleMode::kDiffusion, 1, 1}, .threads = 2};
  // The reference, printed with the good files before any damaged one is loaded into this process.
  SampleHost before(setup);
  before.Print(image);
  // A fixed seed gives the same changes in each run, so a failure can be repeated.
  std::mt19937 random(3);
  for (const auto& [key, file] :
       {std::pair("PM", "modes.pmi"), std::pair("HR", "halftone.tdf"), std::pair("MR", "nozzles.tdf"),
        std::pair("CR", "commands.bin"), std::pair("AR", "ink.bin")}) {
    const std::vector<uint8_t> good = FileBytes(SampleFolder() + file);
    for (int i = 0; i < 40; ++i) {
      std::vector<uint8_t> bytes = good;
      // One to three changes. Odd rounds spread them over the whole file, even ones keep to the
      // first 600 bytes, where a large file would seldom be hit: i = 4 makes two changes there, i
      // = 5 three anywhere. The minimum keeps shorter files within bounds.
      for (int changes = 1 + i % 3; changes > 0; --changes)
        bytes[random() % (i % 2 ? bytes.size() : std::min<size_t>(bytes.size(), 600))] =
            static_cast<uint8_t>(random());
      WriteWholeFile(BadPath(), std::span<const uint8_t>(bytes));
      // Both ends are accepted, a page or an exception; what the round must not do is bring the
      // process down.
      try {
        HostSetup damaged = setup;
        // Only one file is replaced at a time; the others stay good, so that the damaged one is
        // really reached.
        damaged.settings = {{key, "./bad"}};
        SampleHost host(damaged);
        host.Print(image);
      } catch (const std::exception&) {  // refused
      }
    }
  }
  // Uses the good files again, after 5 times 40 damaged instances in the same process. A
  // difference from the first output would mean that one of them left something behind.
  SampleHost after(setup);
  after.Print(image);
  EXPECT_TRUE(after.commands == before.commands);
}

}  // namespace
}  // namespace qxhr
