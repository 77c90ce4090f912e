/*
 * Checks IniFile on text given straight to Parse, so no file is needed. The first test fixes which
 * lines yield a key, the second how Int and Path read the values.
 */
#include "common/ini_file.h"

#include <gtest/gtest.h>

namespace qxhr {
namespace {

TEST(IniFile, FindsKeysAsTheyAreWritten) {
  // With its line end this makes 1,024 bytes, the most that Parse accepts; one more x ends the
  // parsing.
  const std::string longest(1023, 'x');
  const struct {
    const char* name;
    std::string text, key, value;
  } kCases[] = {
      {"blanks", " PM \t=  C:\\x.pmi \r\n", "PM", "C:\\x.pmi"},
      {"comment", "PM=C:\\x.pmi // main\n", "PM", "C:\\x.pmi"},
      {"last equals sign", "A=B=C", "A=B", "C"},
      {"letter case", "pm=a.pmi", "PM", ""},
      {"first one wins", "A=1\rA=2", "A", "1"},
      {"named section", "[Paths]\nA=1\n", "A", ""},
      {"unnamed again", "[Paths]\nB=1\n[]\nA=1\n", "A", "1"},
      {"no section", "]x[y]\nA=1\n", "A", "1"},
      {"longest line", longest + "\nA=1", "A", "1"},
      {"too long", longest + "x\nA=1", "A", ""},
      {"key before the too long one", "A=1\n" + longest + "x", "A", "1"},
  };
  for (const auto& c : kCases) {
    IniFile file;
    file.Parse(c.text);
    EXPECT_EQ(file.Text(c.key), c.value) << c.name;
  }
}

TEST(IniFile, ReadsNumbersAndPaths) {
  IniFile file;
  file.Parse(
      "word=abc\nbig=99999999999\nminus=-3\nempty=\n"
      "q=\"..\\res\\x.pmi\"\nup=../../x\nhere=./x\nfull=/x/y\nlong=/" +
      std::string(300, 'x'));
  EXPECT_EQ(file.Int("word", -1), 0);
  // Clamped to the largest int32_t instead of wrapping.
  EXPECT_EQ(file.Int("big", -1), 2147483647);
  EXPECT_EQ(file.Int("minus", -1), -3);
  // No value at all gives the fallback, while a word that is no number gives 0.
  EXPECT_EQ(file.Int("empty", -1), -1);
  // Quotes vanish and backslashes turn, but ".." stays in the path.
  EXPECT_EQ(file.Path("q", "/drv/cfg/"), "/drv/cfg/../res/x.pmi");
  EXPECT_EQ(file.Path("up", "/drv/cfg/"), "/drv/cfg/../../x");
  EXPECT_EQ(file.Path("here", "/drv/cfg/"), "/drv/cfg/x");
  EXPECT_EQ(file.Path("full", "/drv/cfg/"), "/x/y");
  EXPECT_EQ(file.Path("long", "/drv/cfg/"), "") << "a cut path would name another file";
}

}  // namespace
}  // namespace qxhr
