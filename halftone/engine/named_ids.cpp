// The named-id text: a table that says which resources a job uses. Free lines, then
//
//   //<number>
//   <one more free line>
//   CMM-ID SMB-ID ... media Halftone          the columns
//   12     30     ... glossy dither           one row per kind of job
//   //
//   <halftone names> <media names> <document types of colour output> <those of monochrome output>
//
// The last four are lists, a line each. All but the first go on in the next line where a line ends with "@".
#include "halftone/engine/named_ids.h"

#include <algorithm>
#include <charconv>
#include <string_view>

#include "halftone/engine/error.h"

namespace qxhr {
namespace {

using Words = std::vector<std::string_view>;

constexpr size_t kMaxLines = 512;
constexpr std::string_view kBlanks = " \t";

// What a line, or a list with all its lines, may hold.
struct WordLimits {
  size_t words;
  size_t characters;  // blanks between words included
  int32_t error;
};
constexpr WordLimits kRowLimits = {63, 1022, 420052};
constexpr WordLimits kMediaLimits = {255, 20478, 420053};
constexpr WordLimits kDocumentLimits = {128, 2046, 420054};

std::vector<std::string_view> SplitLines(std::string_view text) {
  std::vector<std::string_view> lines;
  size_t start = 0;
  for (size_t i = text.find_first_of("\r\n"); i != text.npos; i = text.find_first_of("\r\n", start)) {
    if (text.substr(i, 2) != "\r\n") throw BadResource("bad line end in the named-id text");
    if (lines.size() == kMaxLines) Refuse(420051);
    lines.push_back(text.substr(start, i - start));
    start = i + 2;
  }
  return lines;
}

std::string_view WithoutLastBlanks(std::string_view line) {
  return line.substr(0, line.find_last_not_of(kBlanks) + 1);
}

void AddWords(std::string_view line, const WordLimits& limits, Words& words) {
  for (size_t start = line.find_first_not_of(kBlanks); start != line.npos;) {
    const size_t end = std::min(line.find_first_of(kBlanks, start), line.size());
    words.push_back(line.substr(start, end - start));
    start = line.find_first_not_of(kBlanks, end);
  }
  size_t characters = words.size();
  for (std::string_view word : words) characters += word.size();
  if (words.size() > limits.words) Refuse(limits.error);
  if (characters > limits.characters + 1) throw BadResource("named-id line too long");
}

// A line that can't go on: there, a "@" glued to the last word is a word of its own.
Words RowWords(std::string_view line) {
  Words words;
  line = WithoutLastBlanks(line);
  const bool marked = line.ends_with('@');
  if (marked) line.remove_suffix(1);
  AddWords(line, kRowLimits, words);
  if (marked) AddWords("@", kRowLimits, words);
  return words;
}

// Reads line after line; past the end it throws.
class LineReader {
 public:
  explicit LineReader(std::vector<std::string_view> lines) : lines_(std::move(lines)) {}

  std::string_view Next() {
    if (next_ == lines_.size()) throw BadResource("named-id text ends early");
    return lines_[next_++];
  }
  Words Row() { return RowWords(Next()); }
  // A list that goes on after a closing "@", which belongs to no word.
  Words List(const WordLimits& limits) {
    Words words;
    for (bool more = true; more;) {
      std::string_view line = WithoutLastBlanks(Next());
      more = line.ends_with('@');
      if (more) line.remove_suffix(1);
      AddWords(line, limits, words);
    }
    return words;
  }

 private:
  std::vector<std::string_view> lines_;
  size_t next_ = 0;
};

// -1 for whatever is no plain number.
int32_t Number(std::string_view word) {
  int32_t number = 0;
  const auto [end, error] = std::from_chars(word.data(), word.data() + word.size(), number);
  return error == std::errc() && end == word.data() + word.size() && number >= 0 && word[0] != '-' ? number
                                                                                                   : -1;
}

int32_t PositionOf(std::string_view word, const Words& list) {
  const auto found = std::find(list.begin(), list.end(), word);
  return word.empty() || found == list.end() ? -1 : static_cast<int32_t>(found - list.begin());
}

// A number from 1 on in front of the media names is the number of the first one.
int32_t MediaNumber(std::string_view word, const Words& media) {
  const int32_t first = media.empty() ? -1 : Number(media[0]);
  if (first < 1) return PositionOf(word, media);
  const int32_t position = PositionOf(word, Words(media.begin() + 1, media.end()));
  return position < 0 ? -1 : first + position;
}

struct NamedIdTable {
  Words columns;
  std::vector<Words> rows;
  Words halftones, media, documents, mono_documents;

  std::string_view Word(const Words& row, std::string_view column) const {
    const int32_t at = PositionOf(column, columns);
    return at < 0 || static_cast<size_t>(at) >= row.size() ? std::string_view()
                                                           : row[static_cast<size_t>(at)];
  }
  int32_t Value(const Words& row, std::string_view column) const { return Number(Word(row, column)); }
  std::string Name(const Words& row, std::string_view column) const {
    const std::string_view word = Word(row, column);
    return word.size() > 31 ? std::string() : std::string(word);
  }
};

NamedIdTable ParseNamedIdText(std::string_view text) {
  LineReader lines(SplitLines(text));
  std::string_view mark = lines.Next();
  while (!mark.starts_with("//")) mark = lines.Next();
  const size_t digits = std::min(mark.find_first_not_of("0123456789", 2), mark.size()) - 2;
  if (digits > 15) throw BadResource("bad number in the named-id text");
  lines.Next();

  NamedIdTable table;
  table.columns = lines.Row();
  for (std::string_view line = lines.Next(); !line.starts_with("//"); line = lines.Next()) {
    const Words& row = table.rows.emplace_back(RowWords(line));
    if (table.Value(row, "INK-ID") != -1 && table.Value(row, "CorrectExe-ID") != -1) Refuse(420055);
  }
  table.halftones = lines.Row();
  table.media = lines.List(kMediaLimits);
  table.documents = lines.List(kDocumentLimits);
  table.mono_documents = lines.List(kDocumentLimits);
  return table;
}

}  // namespace

NamedIdSelection SelectNamedIds(const ByteReader& text, const OZR_CPR_HALFTONE& halftone) {
  const std::string characters = text.Text(0, text.size());
  const NamedIdTable table = ParseNamedIdText(characters);
  const bool colour = halftone.output_type != 0;

  const auto fits = [&](const Words& row) {
    return MediaNumber(table.Word(row, "media"), table.media) == halftone.media_type &&
           PositionOf(table.Word(row, "DocType"), colour ? table.documents : table.mono_documents) ==
               halftone.intent_type &&
           table.Value(row, "subType") == halftone.cm_sub_type &&
           PositionOf(table.Word(row, "Halftone"), table.halftones) == halftone.ht_type &&
           table.Value(row, "H-RES") == halftone.h_resolution &&
           table.Value(row, "V-RES") == halftone.v_resolution &&
           table.Value(row, "OUT_BIT") == halftone.bit_per_color;
  };
  const auto row = std::find_if(table.rows.begin(), table.rows.end(), fits);
  if (row == table.rows.end()) Refuse(410051);
  if (std::any_of(row + 1, table.rows.end(), fits)) Refuse(410052);

  NamedIdSelection selection;
  selection.color_luts = table.Value(*row, "CMM-ID");
  selection.ink_correction = table.Value(*row, "INK-ID");
  selection.correction_selection = table.Value(*row, "CorrectExe-ID");
  selection.dot_models = table.Value(*row, "SMB-ID");
  if (selection.dot_models < 1) selection.dot_models = table.Value(*row, colour ? "cSMB-ID" : "mSMB-ID");
  selection.black_dot_models = table.Value(*row, "bSMB-ID");
  if (selection.black_dot_models < 1) selection.black_dot_models = -1;
  selection.dither_list = table.Value(*row, "yrec_dither");
  selection.phase_list = table.Value(*row, "yrec_vinfo");
  selection.ink_set = table.Name(*row, "ink_set");
  selection.micro = table.Name(*row, "Micro");
  selection.double_gamma = {table.Value(*row, colour ? "cDbG0" : "mDbg0"),
                            table.Value(*row, colour ? "cDbG255" : "mDbg255")};

  // A name that is no number stands for 0.
  const char* name = selection.ink_set.c_str();
  selection.ink_set_number = 0;
  std::from_chars(name, name + selection.ink_set.size(), selection.ink_set_number);
  return selection;
}

}  // namespace qxhr
