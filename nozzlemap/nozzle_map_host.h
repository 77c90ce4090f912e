// A stand-in for the core in the tests: parameters, a page of dots, and the commands that the module sends
// for it.
#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <map>
#include <random>
#include <string>
#include <vector>

#include "examples/printed_page/printed_page.h"
#include "nozzlemap/resource_maker.h"
#include "qxhr/nmif.h"
#include "tests/support/temp_folder.h"

namespace qxhr {

// Dot rows of every ink, as the halftone stage makes them.
struct DotPage {
  int bytes, lines, inks;
  std::vector<uint8_t> dots;  // [ink][line][byte]
  // Inks lie one after another, each with all its lines. With 22 bytes and 60 lines, Row(1, 2)
  // starts at byte (60 + 2) * 22 = 1364. The cast keeps the whole product in size_t; nothing
  // checks the range.
  uint8_t* Row(int ink, int line) { return dots.data() + (size_t(ink) * lines + line) * bytes; }

  DotPage(int row_bytes, int line_count, int ink_count)
      : bytes(row_bytes),
        lines(line_count),
        inks(ink_count),
        dots(size_t(row_bytes) * line_count * ink_count) {}

  // Text-like: runs of dots, blank lines and blank inks among them.
  static DotPage Random(int bytes, int lines, int inks, unsigned seed) {
    DotPage page(bytes, lines, inks);
    // The checksums in the tests rest on these pages, so the seed and the number and order of
    // draws must stay. About one row in four stays zero; the others get a run of 1 to `bytes`
    // bytes from a random start, cut at the row's end.
    std::mt19937 random(seed);
    for (int ink = 0; ink < inks; ++ink)
      for (int line = 0; line < lines; ++line)
        if (random() % 4)
          for (int i = int(random() % bytes), end = i + int(random() % bytes) + 1; i < end && i < bytes; ++i)
            page.Row(ink, line)[i] = uint8_t(random() % 3 ? random() : 0xFF);
    return page;
  }
};

// Drives one module handle: the constructor writes the resource and sets the parameters, StartPage
// opens a page, Band and EndPage feed it, and the destructor closes the handle. The module gets
// this object's address for its callbacks, so the object must stay where it is while the handle
// lives.
class NozzleMapHost {
 public:
  // A page as wide as its rows, printed at the resolution of its image.
  NozzleMapHost(const std::map<int32_t, std::vector<uint8_t>>& items, bool core_job) {
    WriteNozzleContainer(folder_.path() + "heads.nmr", items);
    SetText(kParamNozzleMapResource, folder_.path() + "heads.nmr");
    Set(kParamNozzleMapEngine, core_job ? 1 : 0);
    for (const int id : {kParamPageResX, kParamPageResY, kParamPrintResX, kParamPrintResY}) Set(id, 720);
    for (const int id :
         {kParamTopMargin, kParamBottomMargin, kParamPrintBidirectional, kParamBannerMode, kParamPrintUnit})
      Set(id, 0);
    Set(kParamHalftoneBitsPerColor, 1);
    // Set to zero rather than left out: the query finds these with a count of 1, where a missing
    // parameter answers 0.
    for (const int id : {kParamDotRatioX, kParamDotRatioY, kParamUnidirectional, kParamCommandZero,
                         kParamCommandByte, kParamCommandUnitPage, kParamCommandUnitX, kParamCommandUnitY,
                         kParamCommandTop, kParamCommandBottom, kParamCommandPaperWidth,
                         kParamCommandPaperHeight, kParamCommandPageLength, kParamBaseResolution})
      Set(id, 0);
  }
  ~NozzleMapHost() {
    // The members are still alive here, so the callbacks, parameters and resource folder remain
    // usable while the module shuts down.
    if (handle) NMIF_Terminate(handle);
  }

  void Set(int id, int32_t value) {
    // The second word is a flag beside the value, outside the count of 1. The module gets a
    // pointer to these bytes and SetFlag reads the word back; setting the value again clears it.
    const int32_t words[2] = {value, 0};
    Entry& entry = params_[id];
    entry = {kParamSint32, 1, 4, std::vector<uint8_t>(8)};
    std::memcpy(entry.bytes.data(), words, 8);
  }
  void SetText(int id, const std::string& text) {
    // The count includes the closing zero, so nine letters give 10.
    params_[id] = {kParamString, int32_t(text.size()) + 1, 1, {text.c_str(), text.c_str() + text.size() + 1}};
  }
  void SetList(int id, const std::vector<int32_t>& values) {
    const auto* bytes = reinterpret_cast<const uint8_t*>(values.data());
    params_[id] = {kParamSint32Array, int32_t(values.size()), 4, {bytes, bytes + values.size() * 4}};
  }
  void Remove(int id) { params_.erase(id); }
  int32_t Get(int id) const {
    int32_t value;
    std::memcpy(&value, params_.at(id).bytes.data(), 4);
    return value;
  }
  int32_t SetFlag(int id) const {
    int32_t flag;
    std::memcpy(&flag, params_.at(id).bytes.data() + 4, 4);
    return flag;
  }

  uint32_t StartPage(int width, int lines, const std::vector<uint8_t>& ink_codes, int head = 0) {
    image_ = {720, 720, width, lines, 4, 1, nullptr, 1};
    base_ = {};
    base_.paper_size_x = std::max(width, paper_width);
    base_.paper_size_y = lines;
    base_.out_group_info_num = groups;
    // Kept in a member, like image_ and base_, since init holds pointers to them.
    codes_ = ink_codes;
    NMIF_INIT_PARAM init{};
    init.m_getValueParam = this;
    // It has no captures, so it converts to a plain function pointer and finds the host through
    // self. The outputs are cleared before the lookup, so a missing id gives null and zeros. The
    // pointer handed out lasts until the same id is set again or removed.
    init.m_getValueFunc = [](void* self, int32_t id, void** value, int32_t* size, int32_t* type) -> int32_t {
      auto& params = static_cast<NozzleMapHost*>(self)->params_;
      const auto found = params.find(id);
      *value = nullptr;
      *size = *type = 0;
      if (found == params.end()) return 0;
      *value = found->second.bytes.data();
      *size = found->second.element_size;
      *type = found->second.type;
      return found->second.count;
    };
    init.inkNum = int32_t(codes_.size());
    init.ht_inkCode = codes_.data();
    init.rasterOut = [](void* self, const uint8_t* data, int32_t length, uint8_t) -> int32_t {
      auto& host = *static_cast<NozzleMapHost*>(self);
      if (host.refuse) return 0;
      host.commands.insert(host.commands.end(), data, data + length);
      return 1;
    };
    init.rasterOutParam = this;
    init.ht_image_info_num = 1;
    init.p_base_info = &base_;
    init.p_image_info = &image_;
    init.headNo = uint8_t(head);
    init.errText = error;
    init.errTextSize = sizeof(error);
    init.log = logger;
    const uint32_t result = NMIF_Initialize(&handle, &init);
    band_height = init.bandHeight;
    return result;
  }

  uint32_t Band(DotPage& page, int first, int count) {
    NMIF_DO_PARAM band{page.inks,
                       page.lines * page.bytes,
                       page.Row(0, 0) + size_t(first) * page.bytes,
                       page.bytes * page.inks,
                       count,
                       first,
                       0};
    return NMIF_DoNozzleMap(handle, &band);
  }
  uint32_t EndPage() {
    NMIF_DO_PARAM end{};
    end.bPageEnd = 1;
    return NMIF_DoNozzleMap(handle, &end);
  }

  // A whole page in bands of `cut` lines.
  void Print(DotPage& page, const std::vector<uint8_t>& ink_codes, int cut, int bits = 1) {
    Set(kParamHalftoneBitsPerColor, bits);
    // A row of 33 bytes is 264 dots at one bit and 132 at two. A failed assertion returns from
    // Print alone, so callers go on unless they check HasFatalFailure.
    ASSERT_EQ(StartPage(page.bytes * 8 / bits, page.lines, ink_codes), 0u) << error;
    for (int line = 0; line < page.lines; line += cut)
      ASSERT_EQ(Band(page, line, std::min(cut, page.lines - line)), 0u) << "line " << line;
    ASSERT_EQ(EndPage(), 0u);
  }

  void* handle = nullptr;
  std::vector<uint8_t> commands;
  bool refuse = false;
  int32_t band_height = 0;
  int paper_width = 0;  // dots; the page's own width when that is larger
  int groups = 1;       // output groups
  char error[2048] = {};
  QxhrLogger log{};
  QxhrLogger* logger = &log;

 private:
  struct Entry {
    int32_t type, count, element_size;
    std::vector<uint8_t> bytes;
  };
  const TempFolder folder_;
  std::map<int32_t, Entry> params_;
  IMAGE_INFO image_{};
  BASE_INFO base_{};
  std::vector<uint8_t> codes_;
};

// The paper shows exactly the rows that went in, each dot printed once. `colours` by ink.
inline void ExpectPrinted(DotPage& page, const std::vector<uint8_t>& commands, const PrintHead& head,
                          const std::vector<uint8_t>& colours, int bits = 1) {
  PrintedPage paper(head);
  ASSERT_NO_THROW(paper.Print(commands));
  EXPECT_EQ(paper.doubled(), 0);
  EXPECT_EQ(paper.lost(), 0);
  // Blank rows at the bottom need no printing, so the paper may end early; the loop below still
  // compares them as zeros.
  EXPECT_LE(paper.height(), page.lines);
  for (int ink = 0; ink < page.inks; ++ink) {
    for (int line = 0; line < page.lines; ++line) {
      const std::vector<uint8_t> row(page.Row(ink, line), page.Row(ink, line) + page.bytes);
      ASSERT_EQ(paper.Line(colours[ink], line, page.bytes, bits), row) << "ink " << ink << ", line " << line;
    }
  }
}

}  // namespace qxhr
