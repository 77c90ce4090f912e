/*
 * Turns the bytes of conversion channels and switching images into masks and clears with them the
 * dots of finished rows. ReadDotRules gathers planes and rules from the job; a rule names its
 * plane by its place in that list, and the line pair is asked for lines by the same number.
 * StartPage must come before Apply, for it sizes the buffers and works out which pixel each dot
 * comes from. Apply makes a mask for each rule and line and lays it over the rows of the rule's
 * inks. Masks only clear, so a dot stays only if all rules for its ink keep it, in whatever order
 * they come.
 */
#include "halftone/module/dot_masks.h"

#include <emmintrin.h>

#include <algorithm>
#include <cstring>

#include "common/file_io.h"
#include "common/result.h"
#include "common/switch_positions.h"
#include "halftone/kernels/dot_packing.h"

namespace qxhr {
namespace {

// The record's `cccLines` has a fixed number of places, and each plane takes kLines of them.
constexpr int32_t kMostPlanes = std::extent_v<decltype(HTIF_DO_PARAM::cccLines)> / LinePair::kLines;

// Throws if the image does not exist, so it is called only for planes that a rule needs.
MarkPlane DescribePlane(const JobInput& job, int32_t image_index) {
  const HTIF_INIT_PARAM& init = job.record();
  if (!init.p_image_info || image_index < 0 || image_index >= init.ht_image_info_num)
    throw QxhrException(QXHR_ERR_MEMORY, "HT: memory alloc error of ccc image pointer ");
  const IMAGE_INFO& image = init.p_image_info[image_index];
  MarkPlane plane;
  // At least 1, because ReadChannels takes a step of 0 as a plane that is not described yet.
  plane.pixel_step = std::max(image.bytes_for_next_pixel, 1);
  // They differ beside an image that is as wide as the print.
  if (image.image_res_x > 0 && job.image().image_res_x > 0) {
    plane.pixels = image.image_res_x;
    plane.columns = job.image().image_res_x;
  }
  return plane;
}

// The last value that the record gives to the conversion decides.
void ReadChannels(const JobInput& job, DotRules& rules) {
  const HTIF_INIT_PARAM& init = job.record();
  if (init.ht_mode == kHtModeInkAmounts || !init.p_color_conv_ch_info) return;
  for (int32_t number = 0; number < init.color_conv_ch_info_num; ++number) {
    const CCC& channel = init.p_color_conv_ch_info[number];
    MarkPlane plane;
    // Runs from the end and stops at the first value for this conversion. A channel without one
    // gives no rule, but its plane is still added, so that plane and channel numbers stay the
    // same.
    for (int32_t i = channel.color_conv_index_value_num - 1; i >= 0 && plane.pixel_step == 0; --i) {
      if (!channel.p_conv_info_index || !channel.p_color_conv_ch_value ||
          channel.p_conv_info_index[i] != init.ht_conv_index)
        continue;
      // Only the low byte counts: 257 is compared as 1.
      const auto value = static_cast<uint8_t>(channel.p_color_conv_ch_value[i]);
      plane = DescribePlane(job, channel.image_index);
      // The complement never equals the value, so a pixel with this byte keeps no dot: 254 for the
      // value 1.
      plane.blank = static_cast<uint8_t>(~value);
      // `planes.size()` is the number of the plane that is added below, so the rule has to come
      // first.
      rules.rules.push_back({rules.planes.size(), false, value, {job.inks().begin(), job.inks().end()}});
    }
    // Set only here, since DescribePlane returns a new plane without its number.
    plane.number = number;
    rules.planes.push_back(plane);
  }
}

// Images with switches, in the order of the page.
std::vector<int32_t> SwitchingImages(const HTIF_INIT_PARAM& init) {
  // The position in this list becomes the image's number among the switching planes.
  std::vector<int32_t> images;
  for (int32_t i = 0;
       i < init.ht_image_info_num && static_cast<int32_t>(images.size()) < init.switch_image_max; ++i) {
    const IMAGE_INFO& image = init.p_image_info[i];
    if (image.data_ch_num > 0 && image.p_data_ch_code && *image.p_data_ch_code == QXHR_CH_MARKED_MONO)
      images.push_back(i);
  }
  return images;
}

void ReadSwitches(const JobInput& job, DotRules& rules) {
  const std::vector<int32_t> images = SwitchingImages(job.record());
  const size_t first = rules.planes.size();
  // Each image gets its plane, even if no record names it, so that the numbers of the others hold.
  for (size_t i = 0; i < images.size(); ++i) rules.planes.push_back({true, static_cast<int32_t>(i)});

  for (const SwitchPosition& record : ReadSwitchPositions(job.params())) {
    const auto image = std::find(images.begin(), images.end(), record.image);
    const auto inks = job.inks();
    if (image == images.end() || record.conversion != job.record().ht_conv_index ||
        std::find(inks.begin(), inks.end(), record.ink) == inks.end())
      continue;
    const auto number = static_cast<size_t>(image - images.begin());
    MarkPlane& plane = rules.planes[first + number];
    plane = DescribePlane(job, record.image);
    // DescribePlane has replaced the whole plane, so mark and number are set again.
    plane.switches = true;
    plane.number = static_cast<int32_t>(number);

    const auto value = static_cast<uint8_t>(record.value);
    // Inks with the same image and value share a rule, and their mask is made once: value 1 for
    // inks 200 and 202 is one rule with two inks.
    const auto known = std::find_if(rules.rules.begin(), rules.rules.end(), [&](const DotRule& rule) {
      return rule.plane == first + number && rule.value == value;
    });
    if (known == rules.rules.end())
      rules.rules.push_back({first + number, true, value, {record.ink}});
    else
      known->inks.push_back(record.ink);
  }
}

constexpr size_t kStep = 16;  // dots that are masked together

// All bits of a byte are set where the dot stays.
__m128i Staying(const DotRule& rule, __m128i marks) {
  const __m128i value = _mm_set1_epi8(static_cast<char>(rule.value));
  if (!rule.switches) return _mm_cmpeq_epi8(marks, value);
  // With value 1 a byte of 3 keeps its dot and a byte of 2 loses it. A value of 0 shares no bit
  // with anything and clears all dots.
  const __m128i none = _mm_cmpeq_epi8(_mm_and_si128(marks, value), _mm_setzero_si128());
  return _mm_xor_si128(none, _mm_set1_epi8(-1));
}

// Sixteen dots become 2, 4 or 16 bytes at 1, 2 or 8 bits. They are written whole, even if the row
// ends earlier, so the mask needs room behind its end.
void Pack(__m128i staying, int32_t bits, uint8_t* mask) {
  if (bits == 1)
    PackDots(staying, mask);
  else if (bits == 2)
    PackCodes(_mm_and_si128(staying, _mm_set1_epi8(3)), mask);
  else
    _mm_storeu_si128(reinterpret_cast<__m128i*>(mask), staying);
}

// Whole words first, copied because a row may begin at any address, then the single bytes that are
// left. The row must be at least as long as the mask.
void MaskRow(uint8_t* row, std::span<const uint8_t> mask) {
  size_t i = 0;
  for (; i + sizeof(uint64_t) <= mask.size(); i += sizeof(uint64_t)) {
    uint64_t dots, stay;
    std::memcpy(&dots, row + i, sizeof(dots));
    std::memcpy(&stay, &mask[i], sizeof(stay));
    dots &= stay;
    std::memcpy(row + i, &dots, sizeof(dots));
  }
  for (; i < mask.size(); ++i) row[i] &= mask[i];
}

}  // namespace

DotRules ReadDotRules(const JobInput& job) {
  const HTIF_INIT_PARAM& init = job.record();
  DotRules rules;
  // Too many channels are refused before they are read. With `stacked_mode` 1 the switching images
  // must find room beside them, which is known only afterwards.
  if (init.color_conv_ch_info_num <= kMostPlanes) {
    ReadChannels(job, rules);
    ReadSwitches(job, rules);
    if (init.stacked_mode != 1 || rules.planes.size() <= kMostPlanes) return rules;
  }
  throw QxhrException(QXHR_ERR_PARAM,
                      MessageText("HT: more than %d conversion channels and switching images", kMostPlanes));
}

void DotMasks::StartPage(const DotRules& rules, const LineFormat& format, int32_t mark_ratio) {
  rules_ = rules.rules;
  columns_.clear();
  // Without rules Apply has nothing to go through, so the buffers may stay as they are.
  if (rules_.empty()) return;
  const int32_t dots = format.dots();
  if (format.half || format.expansion > 1 || format.ratio != mark_ratio)
    columns_.resize(static_cast<size_t>(dots));
  // Dot 5 with an expansion of 2, a mark ratio of 3 and a ratio of 2 comes from column 5 / 2 * 3 /
  // 2 = 3, rounded down at each division. The product is taken in 64 bits so that it cannot
  // overflow.
  for (int32_t i = 0; i < static_cast<int32_t>(columns_.size()); ++i)
    columns_[static_cast<size_t>(i)] =
        format.half ? 2 * i : static_cast<int32_t>(int64_t{i / format.expansion} * mark_ratio / format.ratio);
  // Make loads sixteen marks at a time: for 20 dots it reads up to mark 31, and 36 are there. The
  // mask gets a byte for each, enough for 8 bits a dot.
  marks_.resize(static_cast<size_t>(dots) + kStep);
  mask_.resize(marks_.size());
  width_ = dots;
}

void DotMasks::Apply(const LinePair& lines, const HTIF_DO_OUTPUT& rows, int32_t bits) {
  for (const DotRule& rule : rules_) {
    if (rule.switches && bits == 8) continue;
    for (int32_t line = 0; line < rows.outputLineNum; ++line) {
      const uint8_t* marks = lines.Mark(rule.plane, line);
      // A missing line switches nothing off. For a channel it goes on to Make, which then gives a
      // mask that clears the row.
      if (!marks && rule.switches) continue;
      // One mask serves all inks of the rule; it lies in `mask_` and holds until the next call of
      // Make.
      const std::span<const uint8_t> mask = Make(rule, marks, bits);
      for (int32_t ink = 0; ink < rows.inkNum; ++ink)
        if (std::find(rule.inks.begin(), rule.inks.end(), rows.inkCode[ink]) != rule.inks.end())
          MaskRow(OutputRow(rows, static_cast<size_t>(ink), line), mask);
    }
  }
}

// Laid out like a row of one ink.
std::span<const uint8_t> DotMasks::Make(const DotRule& rule, const uint8_t* marks, int32_t bits) {
  // Rounded up to whole bytes: 20 dots take 3 bytes at 1 bit and 5 at 2 bits.
  const auto dots = static_cast<size_t>(width_), dot_bits = static_cast<size_t>(bits);
  const std::span<uint8_t> mask = std::span(mask_).first((dots * dot_bits + 7) / 8);
  if (!marks) {
    std::fill(mask.begin(), mask.end(), 0);
    return mask;
  }
  // In `marks_` there is room behind the last dot.
  if (!columns_.empty())
    for (size_t i = 0; i < dots; ++i) marks_[i] = marks[columns_[i]];
  else
    std::copy_n(marks, dots, marks_.begin());
  // Steps of sixteen dots begin on a whole byte at each width: the second at byte 2, 4 or 16.
  for (size_t i = 0; i < dots; i += kStep)
    Pack(Staying(rule, _mm_loadu_si128(reinterpret_cast<const __m128i*>(&marks_[i]))), bits,
         &mask_[i * dot_bits / 8]);
  return mask;
}

}  // namespace qxhr
