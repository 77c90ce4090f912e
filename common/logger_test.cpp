#include "common/logger.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <thread>

#include "common/timing_log.h"
#include "common/trace_text.h"
#include "tests/support/temp_folder.h"

namespace qxhr {
namespace {

namespace fs = std::filesystem;

class LoggerTest : public testing::Test {
 protected:
  LoggerTest() { fs::create_directory(root_); }

  void Write(const std::string& name, const std::string& text = {}) {
    std::ofstream(root_ + "/" + name) << text;
  }
  static std::string Read(const std::string& path) {
    std::ifstream file(path);
    return {std::istreambuf_iterator<char>(file), {}};
  }

  const TempFolder folder_;
  const std::string root_ = folder_.path() + "logs";
  QxhrLogger log_ = {};
};

TEST_F(LoggerTest, FlagsComeFromMarkerFilesAndSettings) {
  ASSERT_TRUE(CreateLogPrefix(&log_, (root_ + "\\").c_str()));
  EXPECT_EQ(log_.flags, 1u);
  EXPECT_EQ(std::string(log_.root_folder), root_);
  Write("3");
  Write("256");
  Write("qxhrlog.ini", "InternalAPI=2\nCMC_C=0\nVL_API=1\n");
  ASSERT_TRUE(CreateLogPrefix(&log_, root_.c_str()));
  EXPECT_EQ(log_.flags, 0x100u | kLogModuleApi | kLogInkModule);
  EXPECT_FALSE(CreateLogPrefix(&log_, (root_ + "/256").c_str()));  // no folder
  EXPECT_EQ(log_.flags, 0u);
  EXPECT_FALSE(CreateLogPrefix(&log_, nullptr));
}

TEST_F(LoggerTest, EachInstanceNamesItsOwnFiles) {
  ASSERT_TRUE(CreateLogPrefix(&log_, root_.c_str()));
  AppendToFile(std::string(log_.file_prefix) + "API.log", "used");
  QxhrLogger next = {};
  ASSERT_TRUE(CreateLogPrefix(&next, root_.c_str()));
  EXPECT_NE(std::string(next.file_prefix), log_.file_prefix);
  ASSERT_TRUE(CreateDumpFolders(&next, root_.c_str()));
  EXPECT_EQ(std::string(next.halftone_dump_prefix).find(root_ + "/Hto_"), 0u);
  EXPECT_NE(std::string(next.image_dump_prefix).find("h_" + std::to_string(next.counter) + "_"),
            std::string::npos);
}

// Without their folder, logs and dumps would land wherever the host runs.
TEST_F(LoggerTest, AFolderWithoutRoomForTheFileNamesIsRefused) {
  for (const auto& [length, fits] : {std::pair{224u, true}, {225u, false}, {245u, false}, {259u, false}}) {
    const std::string folder = root_ + "/" + std::string(length - root_.size() - 1, 'x');
    fs::create_directory(folder);
    EXPECT_EQ(CreateLogPrefix(&log_, folder.c_str()), fits) << length;
    EXPECT_EQ(CreateDumpFolders(&log_, folder.c_str()), fits) << length;
  }
}

TEST_F(LoggerTest, FirstMessageOfACallIsKeptAndAllAreWritten) {
  SetErrorText(&log_, "nobody logs\n");
  EXPECT_EQ(std::string(log_.last_error), "");
  FormatText(log_.error_log_path, sizeof(log_.error_log_path), "%s/ErrStrInfo.log", root_.c_str());
  SetErrorText(&log_, "100% first\n");
  std::vector<std::thread> threads;
  for (int i = 0; i < 8; ++i) threads.emplace_back([&] { SetErrorText(&log_, "later %s\n"); });
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(std::string(log_.last_error), "100% first\n");
  const std::string file = Read(log_.error_log_path);
  EXPECT_EQ(file.find("100% first\nlater %s\n"), 0u);
  EXPECT_EQ(std::count(file.begin(), file.end(), '\n'), 9);
  log_.last_error[0] = '\0';
  SetErrorText(&log_, std::string(2048, 'x').c_str());  // does not fit: none rather than half of it
  EXPECT_EQ(std::string(log_.last_error), "");
}

// Logs may lie where others can write: they must not reach through links that somebody prepared.
TEST_F(LoggerTest, LogsFollowNoLinksAndArePrivate) {
  Write("victim", "mine");
  fs::create_symlink(root_ + "/victim", root_ + "/link");
  AppendToFile(root_ + "/link", "yours");
  EXPECT_EQ(Read(root_ + "/victim"), "mine");
  AppendToFile(root_ + "/new", "text");
  EXPECT_EQ(fs::status(root_ + "/new").permissions(), fs::perms::owner_read | fs::perms::owner_write);
}

// The records arrive unchecked: counts and null pointers must not lead anywhere.
TEST(TraceText, SurvivesWildRecords) {
  constexpr int32_t kWild = 0x7FFFFFFF;
  int32_t values[200] = {7, 8};
  OUTGROUP groups[10] = {{kWild, nullptr, 1, values}};
  CCC channels[10] = {{0, kWild, nullptr, nullptr}};
  BASE_INFO base = {1, 2, 3, kWild, groups, kWild, channels};
  uint8_t bytes[] = "abc";
  QXHR_CUSTOM_PARAM custom[20] = {
      {607, 200, values}, {613, 3, reinterpret_cast<int32_t*>(bytes)}, {608, 1, nullptr}};
  CONV_INFO conversions[10] = {{0, 1, values, 4, kWild, custom}, {0, kWild, nullptr, 4, kWild, nullptr}};
  const std::string text = BaseInfoText(&base) + ConvInfoText(kWild, conversions) + ImageInfoText(1, nullptr);
  EXPECT_LT(text.size(), 20000u);
  for (const char* line : {"\t\t out_group_info_num = 2147483647\n", "\t\t\t\t p_use_conv_index = 7 \n",
                           "\t\t\t\t the_value = 97 98 99 \n", "\t\t\t\t\t\t ...(more data exist)\n",
                           "\t\t\t\t the_value = NULL\n", "\t p_image_info = NULL\n"}) {
    EXPECT_NE(text.find(line), std::string::npos) << line;
  }
}

TEST_F(LoggerTest, TimingLog) {
  TimingLog timing;
  EXPECT_EQ(timing.Mark("before"), 0);
  const std::string path = root_ + "/times";
  timing.Enable(path);
  const int64_t start = timing.Mark("In");
  std::this_thread::sleep_for(std::chrono::milliseconds(2));
  EXPECT_GE(timing.Mark("Out"), start + 20000);
  timing.Write();
  EXPECT_EQ(Read(path).find("In\t:\t0.00\t[ms]\nOut\t:\t"), 0u);
}

TEST(FileText, FormattedTextsFitOrAreEmpty) {
  char buffer[8];
  EXPECT_EQ(FormatText(buffer, sizeof(buffer), "%d", 1234567), 7);
  EXPECT_EQ(FormatText(buffer, sizeof(buffer), "%d", 12345678), -1);
  EXPECT_EQ(buffer[0], '\0');
  EXPECT_EQ(MessageText("%s", std::string(2047, 'x').c_str()).size(), 2047u);
  EXPECT_EQ(MessageText("%s", std::string(2048, 'x').c_str()), "");
  int length = 9;
  EXPECT_TRUE(StrLenMax("abc", &length, 4));
  EXPECT_EQ(length, 3);
  EXPECT_FALSE(StrLenMax("abc", &length, 3));
  EXPECT_EQ(length, 0);
}

TEST(FileText, PipesAndTooLongFilesAreNotRead) {
  const TempFolder folder;
  const std::string path = folder.path() + "whole_file";
  std::vector<uint8_t> bytes;
  ASSERT_EQ(mkfifo(path.c_str(), 0600), 0);
  EXPECT_EQ(ReadWholeFile(path, bytes), ReadOutcome::kNoFile);  // nobody writes: waiting would never end
  std::remove(path.c_str());
  AppendToFile(path.c_str(), "abc", 3);
  EXPECT_EQ(ReadWholeFile(path, bytes, 3), ReadOutcome::kWhole);
  EXPECT_EQ(bytes, (std::vector<uint8_t>{'a', 'b', 'c'}));
  EXPECT_EQ(ReadWholeFile(path, bytes, 2), ReadOutcome::kNotWhole);
  EXPECT_TRUE(bytes.empty());
}

TEST(FileText, Utf8ToWide) {
  struct Case {
    const char* text;
    bool complete;
    std::vector<uint16_t> units;
  };
  for (const Case& c : {
           Case{"a\xC3\xA9", true, {'a', 0xE9}},
           Case{"\xF0\x9F\x98\x80", true, {0xD83D, 0xDE00}},
           Case{"x\x80", false, {'x'}},
           Case{"\x80\x80z", true, {'z'}},
           Case{"\xE2\x82", true, {0x82}},  // the text ends inside a character
           Case{"\xC3(b", true, {3, 'b'}},  // the byte that breaks a character goes with it
           Case{"\xFF"
                "a",
                true,
                {'a'}},
       }) {
    std::vector<uint16_t> units;
    EXPECT_EQ(Utf8ToWide(c.text, &units), c.complete) << c.text;
    EXPECT_EQ(units, c.units) << c.text;
  }
}

}  // namespace
}  // namespace qxhr
