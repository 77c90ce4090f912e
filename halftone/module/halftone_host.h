// A stand-in for the core in the module's tests: the parameters and records of one page with one conversion,
// and the way of its bands through the exported functions.
#pragma once

#include <cstring>
#include <deque>
#include <fstream>
#include <stdexcept>
#include <string>
#include <vector>

#include "common/param_reader.h"
#include "common/switch_positions.h"
#include "core/params/param_table.h"
#include "halftone/engine/resource_maker.h"
#include "qxhr/htif.h"
#include "tests/support/temp_folder.h"

namespace qxhr {

// For what no test expects to fail.
inline void Must(bool condition) {
  if (!condition) throw std::runtime_error("the module's host failed");
}

// Dot codes (or ink amounts) by ink, line and column.
struct InkPage {
  int32_t width = 0;
  std::vector<std::vector<uint8_t>> inks;
  bool operator==(const InkPage&) const = default;

  // Taken from the first ink alone, so the inks must be equally long, and `width` must not be 0
  // once there are inks. With a width of 16, 48 codes are 3 lines.
  int32_t lines() const { return inks.empty() ? 0 : static_cast<int32_t>(inks[0].size()) / width; }
  // The check of `at` covers the ink's whole vector, not the line: a column beyond `width` reads
  // from the next line.
  uint8_t At(size_t ink, int32_t line, int32_t column) const {
    return inks[ink].at(static_cast<size_t>(line * width + column));
  }
  // Dots in a part of the page; of one size, or of any.
  int32_t Count(size_t ink, QxhrRect part, int32_t size = 0) const {
    // `right` and `bottom` are outside the part, so {0, 0, 8, 2} covers 16 dots. A `size` of 0
    // stands for any code but 0, which means that empty dots can't be counted this way.
    int32_t count = 0;
    for (int32_t y = part.top; y < part.bottom; ++y)
      for (int32_t x = part.left; x < part.right; ++x)
        count += size ? At(ink, y, x) == size : At(ink, y, x) != 0;
    return count;
  }
  int32_t Count(size_t ink, int32_t size = 0) const { return Count(ink, {0, 0, width, lines()}, size); }
};

// Tests change the public fields and parameters first, then call StartPage or Print, which hand
// them to the module through `init`. Later changes need another Initialize.
class HalftoneHost {
 public:
  // An RGB image at the output's resolution, four inks, one bit per dot, screening.
  HalftoneHost(int32_t width, int32_t height, const ResourceMap& resources = MakeHalftoneSet()) {
    params_.Reset();
    // These two get a type but no value yet. Permission to be empty is set after Define, because
    // Define clears an entry whose type changes.
    Define(kParamInkOrder, kParamUint08Array);
    Define(kParamEditRecord, kParamUint08Array);
    params_.GetItem(kParamEditRecord)->limits.empty_allowed = true;
    WriteFile("halftone.tdff", MakeHalftoneFile(resources));
    SetText(kParamHalftoneResource, folder.path() + "halftone.tdff");
    Set(kParamPrintModeIndex, 1);
    SetList(kParamInksetRgb, {0, 1, 2});
    SetList(kParamInksetCmyk, {4, 5, 6, 7});
    SetList(kParamSourceInksetAll, {200, 201, 202, 203});
    SetList(kParamPrintInksetAll, {200, 201, 202, 203});
    // Relies on the ids from brightness to blue strength being consecutive; a new id put between
    // them is set to 0 as well.
    for (int32_t id = kParamBrightness; id <= kParamBlueStrength; ++id) Set(id, 0);
    Set(kParamGamma, -1);
    Set(kParamMediaType, 0);
    Set(kParamHalftoneType, 3);
    Set(kParamHalftoneResX, 600);
    Set(kParamHalftoneResY, 600);
    Set(kParamHalftoneBitsPerColor, 1);
    Set(kParamOutputType, 1);
    Set(kParamInputTypeRgb, kInputRgb);
    Set(kParamInputTypeRgb4, kInputRgb);
    Set(kParamInputTypeCmyk, kInputCmyk);
    // The image and the conversion keep plain pointers into `channels` and `inks`. Whoever makes
    // one of these vectors longer has to set the pointer again.
    image = {600, 600, width, height, QXHR_DATA_RGB, 3, channels.data(), 3};
    conversion = {0, 4, inks.data(), 1, 0, nullptr};
    // Reading and writing use the same table, so a test sees through `params()` what the module
    // has stored.
    init.m_getValueParam = init.m_setValueParam = &params_;
    init.m_getValueFunc = ParamCallback_GetValue;
    init.m_setValueFunc = ParamCallback_SetValue;
    init.ht_image_info_num = init.ht_conv_info_num = 1;
    init.p_image_info = images.data();
    init.p_conv_info = &conversion;
    init.ht_mode = kHtModeHalftone;
  }
  // Runs before any member is destroyed, so the module ends while its parameters, planes and log
  // files still exist.
  ~HalftoneHost() { HTIF_Terminate(handle); }
  // `init`, `image` and the planes point into this very object; a copy would point into the other
  // one.
  HalftoneHost(const HalftoneHost&) = delete;
  HalftoneHost& operator=(const HalftoneHost&) = delete;

  void WriteFile(const std::string& name, const std::vector<uint8_t>& bytes) const {
    // The stream is a temporary and closes at the end of the statement, so the file is complete
    // when this returns.
    std::ofstream(folder.path() + name, std::ios::binary)
        .write(reinterpret_cast<const char*>(bytes.data()), bytes.size());
  }

  void Set(int32_t id, int32_t value) { SetList(id, {value}, kParamSint32); }
  void SetList(int32_t id, const std::vector<int32_t>& values, int32_t type = kParamSint32Array) {
    Store(id, type, values.data(), values.size());
  }
  void SetText(int32_t id, const std::string& text) {
    // The count includes the closing zero: "abc" is stored as 4 characters.
    Store(id, kParamString, text.c_str(), text.size() + 1);
  }
  void SetBytes(int32_t id, const std::vector<uint8_t>& bytes) {
    Store(id, kParamUint08Array, bytes.data(), bytes.size());
  }
  // The records are stored as their raw bytes, so two of them make 2 * sizeof(SwitchPosition)
  // values.
  void SetSwitches(const std::vector<SwitchPosition>& records) {
    const auto* bytes = reinterpret_cast<const uint8_t*>(records.data());
    SetBytes(kParamSwitchPositions, {bytes, bytes + records.size() * sizeof(SwitchPosition)});
  }
  // Blanks the whole entry, id and type included. The next Set call fills both in again through
  // Define.
  void Remove(int32_t id) { *params_.GetItem(id) = {}; }
  ParamReader params() { return {&params_, ParamCallback_GetValue}; }

  // The messages and the traces of the module, in files of the host's folder.
  void TurnLogOn(uint32_t flags) {
    // Takes effect at the next Initialize, which is where the module binds `init.log`.
    log.enabled = 1;
    log.flags = flags;
    std::strcpy(log.file_prefix, (folder.path() + "log_").c_str());
    std::strcpy(log.error_log_path, (folder.path() + "errors.log").c_str());
    init.log = &log;
  }

  void UseCmyk() {
    channels = {4, 5, 6, 7};
    image.data_type = QXHR_DATA_CMYK;
    image.data_ch_num = image.bytes_for_next_pixel = 4;
    conversion.color_reproduction = 2;
  }
  void UseInkPlanes() {
    UseCmyk();
    // The pixel step stays at the 4 bytes set by UseCmyk, so Band still treats the data as
    // interleaved. Separate planes need `bytes_for_next_pixel` set to 1.
    channels = inks;
    image.data_type = QXHR_DATA_INKS;
    Set(kParamInputTypeInks, 104);
  }

  // Planes beside the colours, with a byte for every pixel of the image. Pixels with a channel's `value`
  // belong to the conversion; what a switching image does to an ink is the business of kParamSwitchPositions.
  void AddChannel(const std::vector<uint8_t>& bytes, int32_t value) {
    channel_values_.push_back(value);
    channels_.push_back({AddPlane(QXHR_CH_CONVERSION, bytes, channel_planes), 1, &init.ht_conv_index,
                         &channel_values_.back()});
    // Set again after every addition, because the vector may have moved its records when it grew.
    init.p_color_conv_ch_info = channels_.data();
    init.color_conv_ch_info_num = static_cast<int32_t>(channels_.size());
  }
  int32_t AddSwitches(const std::vector<uint8_t>& bytes) {  // the image's number
    ++init.switch_image_max;
    return AddPlane(QXHR_CH_MARKED_MONO, bytes, switch_planes);
  }

  uint32_t Initialize() { return HTIF_Initialize(&handle, &init); }
  // Initializes every time, also with a handle that is already in use, and returns the first
  // failure of the two calls.
  uint32_t StartPage() {
    const uint32_t failure = Initialize();
    return failure ? failure : HTIF_StartPage(handle, nullptr);
  }

  // Lines of the image: whole pixels in rows, or with one byte a pixel a plane for every channel.
  HTIF_DO_PARAM Band(const std::vector<uint8_t>& pixels, int32_t top, int32_t bottom) const {
    // The band points into `pixels` and the plane lists without copying. `pixels` must outlive it,
    // and planes have to be added before it is made.
    HTIF_DO_PARAM band{};
    band.bpl = image.image_size_x * image.bytes_for_next_pixel;
    band.inputChNum = image.data_ch_num;
    const bool planes = image.bytes_for_next_pixel == 1;
    // An interleaved RGB image 10 pixels wide has 30 bytes a line, so for `top` 2 the channels
    // start at 60, 61 and 62. As planes of 10 by 8 pixels it has 10 bytes a line, and they start
    // at 20, 100 and 180.
    for (int32_t i = 0; i < band.inputChNum; ++i)
      if (i != null_channel)
        band.inputData[i] = const_cast<uint8_t*>(pixels.data()) + static_cast<size_t>(top) * band.bpl +
                            i * (planes ? image.image_size_x * image.image_size_y : 1);
    // An RGB image with a fourth channel carries its intents there. With three channels this
    // pointer is still null from the band's initialization, and no intents are given.
    if (image.data_type == QXHR_DATA_RGB && band.inputData[3]) {
      band.intentData = band.inputData[3];
      band.intentBpl = static_cast<uint32_t>(band.bpl);
      band.intentPixelBytes = image.bytes_for_next_pixel;
    }
    band.h_data_size = band.width = image.image_size_x;
    band.height = bottom - top;
    band.yOffset = top;
    // A percentage in whole numbers: 600 lines per inch give 100, 300 give 200, and 360 give 166.
    band.yExpand = 600 * 100 / image.image_res_y;
    // In lines of the whole image, not of the band, like `yOffset`.
    band.clipRect = {0, top, image.image_size_x, bottom};
    band.cccNum = static_cast<int32_t>(channel_planes.size());
    band.cccSource = const_cast<BANDBMP_INFO2*>(channel_planes.data());
    band.switchSourceNum = static_cast<int32_t>(switch_planes.size());
    band.switchSource = const_cast<BANDBMP_INFO2*>(switch_planes.data());
    return band;
  }

  // One call, its rows added to `page`. Returns the lines, -1 after a failure.
  int32_t Take(uint32_t (*function)(void*, HTIF_DO_PARAM*, HTIF_DO_OUTPUT*), HTIF_DO_PARAM* band) {
    // A null `function` means a flush. The buffer is sized for two lines, by a different query
    // when the module delivers ink amounts instead of dot codes.
    uint32_t size = 0;
    const bool amounts = init.ht_mode != kHtModeHalftone;
    Must((amounts ? HTIF_GetInkBufferSize : HTIF_GetOutputBufferSize)(handle, &size, 2, 0) == 0);
    std::vector<uint8_t> rows(size);
    HTIF_DO_OUTPUT output{};
    output.outputData = rows.data();
    result = function ? function(handle, band, &output) : HTIF_RemaindNormal(handle, &output);
    if (result) return -1;
    // Leaves before the division by `inkNum` below, which may be 0 when no line came out.
    if (output.outputLineNum == 0) return 0;
    // Lines must follow each other without a gap: with `first_line` 0 and 6 lines collected, the
    // next output has to start at 6.
    Must(output.vPos == first_line + page.lines());
    const int32_t bits = amounts ? 8 : *params().Int(kParamHalftoneBitsPerColor);
    // `outputLineSize` covers one line of all inks together, so each ink has its share of it.
    const int32_t row_bytes = output.outputLineSize / output.inkNum;
    for (int32_t ink = 0; ink < output.inkNum; ++ink)
      for (int32_t line = 0; line < output.outputLineNum; ++line)
        for (int32_t x = 0; x < page.width; ++x) {
          // The leftmost dot is in the highest bits. With 2 bits a dot, column 5 is in byte 1 of
          // the row, and a shift by 8 - 2 - 2 = 4 brings it down to the mask 3. With 8 bits the
          // shift is 0 and the byte is taken whole.
          const uint8_t byte =
              rows.at(static_cast<size_t>(ink * output.inkOffset + line * row_bytes + x * bits / 8));
          page.inks[static_cast<size_t>(ink)].push_back(
              static_cast<uint8_t>(byte >> (8 - bits - x * bits % 8) & ((1 << bits) - 1)));
        }
    codes.assign(output.inkCode, output.inkCode + output.inkNum);
    return output.outputLineNum;
  }
  int32_t Halftone(HTIF_DO_PARAM& band) { return Take(HTIF_DoHalftone, &band); }
  int32_t Flush() { return Take(nullptr, nullptr); }

  int32_t output_width() const {
    // Rounds up: 101 pixels at 360 per inch make 168.3 dots at 600, hence 169.
    return (image.image_size_x * 600 + image.image_res_x - 1) / image.image_res_x;
  }
  void OpenPage(int32_t width) {
    // Take only appends, so the page has to be emptied here, with one empty vector ready for each
    // ink.
    page = {width, std::vector<std::vector<uint8_t>>(inks.size())};
    Must(StartPage() == 0);
    Must(HTIF_SetVPosition(handle, 0) == 0);
  }
  // The whole image in bands that end at these lines.
  const InkPage& Print(const std::vector<uint8_t>& pixels, const std::vector<int32_t>& ends) {
    // `ends` must ascend, and its last value should be the image's height if all of it is wanted.
    // {3, 8} gives the bands 0 to 3 and 3 to 8.
    OpenPage(output_width());
    int32_t top = 0;
    for (const int32_t bottom : ends) {
      const std::vector<uint8_t> own = pixels;  // gone after the band
      HTIF_DO_PARAM band = Band(own, top, bottom);
      // The same band is passed again until no more lines come out, since one call needn't deliver
      // them all. A failure ends the loop too, with -1, which is why `result` is tested after it.
      while (Halftone(band) > 0) {
      }
      Must(result == 0);
      top = bottom;
    }
    Flush();
    Must(HTIF_EndPage(handle) == 0);
    return page;
  }

  // Declared first and so destroyed last, after everything that may refer to its files.
  const TempFolder folder;
  void* handle = nullptr;
  HTIF_INIT_PARAM init{};
  // A fixed array, so `image` and `init.p_image_info` stay valid when planes are added. There is
  // room for the page's image and eleven more.
  std::array<IMAGE_INFO, 12> images{};
  IMAGE_INFO& image = images[0];
  CONV_INFO conversion{};
  std::vector<int32_t> channels = {0, 1, 2, 3};
  std::vector<int32_t> inks = {200, 201, 202, 203};
  QxhrLogger log{};
  int32_t null_channel = -1;                                 // of the image: has no plane
  std::vector<BANDBMP_INFO2> channel_planes, switch_planes;  // of the whole page

  uint32_t result = 0;         // of the last call
  InkPage page;                // what came out so far
  int32_t first_line = 0;      // of `page`
  std::vector<int32_t> codes;  // of its inks

 private:
  void Define(int32_t id, int32_t type) {
    ParamEntry& entry = *params_.GetItem(id);
    // An entry of the same type keeps its limits, such as the edit record's permission to be
    // empty. One of another type starts blank, so nothing of the old value remains.
    if (entry.type != type) entry = {};
    entry.id = id;
    entry.type = type;
  }
  void Store(int32_t id, int32_t type, const void* values, size_t count) {
    Define(id, type);
    // The count is in elements, not bytes.
    Must(params_.SetValue(id, values, static_cast<int32_t>(count), false) == 0);
  }

  // With the pixels some bytes apart.
  int32_t AddPlane(int32_t code, const std::vector<uint8_t>& bytes, std::vector<BANDBMP_INFO2>& planes) {
    constexpr int32_t kStep = 3;
    std::vector<uint8_t>& stored = plane_bytes_.emplace_back(kStep * bytes.size());
    // The bytes between stay 0: {7, 9} is stored as 7 0 0 9 0 0.
    for (size_t i = 0; i < bytes.size(); ++i) stored[kStep * i] = bytes[i];
    // A plane holds the address of its row pointer, not the pointer itself, so that pointer needs
    // a lasting place too.
    rows_.push_back(stored.data());
    planes.push_back({&rows_.back(), kStep * image.image_size_x, 0});

    plane_codes_.push_back(code);
    IMAGE_INFO& added = images.at(static_cast<size_t>(init.ht_image_info_num));
    // Size and resolution come from the page's image as it is now, so change those before adding
    // planes.
    added = image;
    added.data_type = QXHR_DATA_MONO;
    added.data_ch_num = 1;
    added.bytes_for_next_pixel = kStep;
    added.p_data_ch_code = &plane_codes_.back();
    // Returns the number before the increase: the page's image is 0, and the first plane added is
    // 1.
    return init.ht_image_info_num++;
  }

  ParamTable params_;
  std::vector<CCC> channels_;
  // Deques, because growing at the end leaves their elements in place, and the image and channel
  // records keep pointers to them.
  std::deque<int32_t> channel_values_, plane_codes_;
  std::deque<std::vector<uint8_t>> plane_bytes_;
  std::deque<uint8_t*> rows_;
};

// An image of one colour.
inline std::vector<uint8_t> Flat(int32_t width, int32_t height, const std::vector<uint8_t>& pixel) {
  std::vector<uint8_t> pixels;
  for (int32_t i = 0; i < width * height; ++i) pixels.insert(pixels.end(), pixel.begin(), pixel.end());
  return pixels;
}

// An image whose pixels all differ.
inline std::vector<uint8_t> Noise(int32_t width, int32_t height, int32_t bytes_per_pixel) {
  std::vector<uint8_t> pixels(static_cast<size_t>(width * height * bytes_per_pixel));
  uint32_t state = 1;
  // The start value is fixed, so every run gets the same bytes, beginning with 0 and 27. The top
  // byte is used because the low bits of such a generator repeat after short periods.
  for (uint8_t& byte : pixels) byte = static_cast<uint8_t>((state = state * 69069 + 62003) >> 24);
  return pixels;
}

}  // namespace qxhr
