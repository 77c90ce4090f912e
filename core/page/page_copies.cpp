// The holder's own copies of the page's records, with groups of channels and inks resolved into codes.
#include <algorithm>
#include <limits>
#include <numeric>
#include <optional>

#include "common/file_io.h"
#include "core/page/page_description.h"
#include "core/page/spool_type.h"
#include "core/params/ink_units.h"
#include "core/params/param_store.h"

namespace qxhr {
namespace {

// The inks that each group code stands for.
struct InkGroups {
  // The lists are borrowed, so an InkGroups must not outlive the CodeLists it was built from.
  const CodeList &all, &colour, &tinted_white;
};

// A group's inks, or the single ink itself; nothing for any other code.
std::optional<std::span<const int32_t>> InksOf(const int32_t& code, const InkGroups& groups) {
  // The group codes are compared first, so they are free to lie outside this range. Passing the
  // range does not mean that the printer has the ink: 999 passes here and has to be caught by
  // another check.
  constexpr int32_t kFirstSingleInk = 200, kLastSingleInk = 3000;
  if (code == QXHR_INKS_ALL) return groups.all.list();
  if (code == QXHR_INKS_COLOUR) return groups.colour.list();
  if (code == QXHR_INKS_TINTED_WHITE) return groups.tinted_white.list();
  if (code < kFirstSingleInk || code > kLastSingleInk) return std::nullopt;
  // The span covers the caller's own variable, not a copy. That is why `code` comes by reference
  // and why the loops that call this iterate by reference: a temporary would leave the span
  // dangling.
  return std::span(&code, 1);
}

// False: full.
bool AppendAll(CodeList& list, std::span<const int32_t> codes, bool with_repeats) {
  // Stops at the first code that finds no room; those added before it stay in the list. Without
  // repeats, a code that is already listed counts as done: {200} plus {200, 201} gives {200, 201},
  // with repeats {200, 200, 201}.
  return std::all_of(codes.begin(), codes.end(),
                     [&](int32_t code) { return (!with_repeats && list.Has(code)) || list.Append(code); });
}

// Values beyond the range stick to its ends, so that an oversized product from the host does not
// wrap into a plausible small number.
int32_t Clamp(int64_t value) {
  return static_cast<int32_t>(
      std::clamp<int64_t>(value, std::numeric_limits<int32_t>::min(), std::numeric_limits<int32_t>::max()));
}

constexpr int32_t kPublicInkUnits = 619;  // for halftoning: takes the place of every CustomInkParam

}  // namespace

// Expects source_inks and thinning to be loaded. The copies still hold the host's channel pointers
// when this returns; AimPointers replaces them at the end of SetPageInfo.
Result HSCtrl::BuildImageCopies(HostImages host_images) {
  // The store lives longer than one page description, so a 1 left by the page before has to go
  // first.
  store->SetNumber(kParamAllSourceInksPresent, 0);
  const auto thinned = [&](int32_t size) {
    // Rounds up, since the cast drops the fraction: 1001 / 2 + 0.9999 = 501.4999 gives 501, while
    // 1000 / 2 + 0.9999 = 500.9999 stays 500.
    return static_cast<int32_t>(static_cast<double>(size) / thinning + 0.9999);
  };
  bool all_sources = false;  // some image has all source inks
  for (int32_t i = 0; i < image_count; ++i) {
    const IMAGE_INFO& host = host_images[static_cast<size_t>(i)];
    // Reads the host's record, whose channel list may still name groups. The resolved codes go to
    // image_codes, which the search for source inks below needs.
    if (Result r = ExpandChannels(i, host, all_sources)) return r;
    IMAGE_INFO& copy = images[static_cast<size_t>(i)] = host;
    copy.image_size_x = thinned(host.image_size_x);
    copy.image_size_y = thinned(host.image_size_y);
    // The step grows as the width shrinks, so a reader jumps over the pixels left out: 4 bytes
    // become 8 at a thinning of 2. HostPixelBytes divides it back.
    copy.bytes_for_next_pixel = Clamp(int64_t{host.bytes_for_next_pixel} * thinning);
    const CodeList& codes = image_codes[static_cast<size_t>(i)];
    const auto sources = source_inks.list();
    // Once true it stays true for the images that follow. An image qualifies by naming the group
    // of all inks, which ExpandChannels reports, or by listing each source ink singly.
    all_sources = all_sources ||
                  std::all_of(sources.begin(), sources.end(), [&](int32_t code) { return codes.Has(code); });
    if (all_sources) store->SetNumber(kParamAllSourceInksPresent, 1);
  }
  // Has to follow the loop: it takes the page's height from images[0] and then overwrites the
  // height of each copy.
  ComputeBandOffset();
  return 0;
}

// Fills image_codes[index]. RGB, CMYK and mono are settled inside the switch; ink data leaves it
// for the loop at the end. `all_sources` is only ever raised here, so it may carry over from image
// to image.
Result HSCtrl::ExpandChannels(int32_t index, const IMAGE_INFO& image, bool& all_sources) {
  CodeList& list = image_codes[static_cast<size_t>(index)];
  // The first code is read before the count is looked at, so the host's list needs at least one
  // entry whatever the data type.
  const int32_t count = image.data_ch_num, first = image.p_data_ch_code[0];
  switch (image.data_type) {
    case QXHR_DATA_RGB:
    // A negative type means samples of two bytes, see HostSampleBytes. The channels are the same
    // in both cases.
    case -QXHR_DATA_RGB:
      if (count != 1 || first != QXHR_CH_RGB)
        return Fail(QXHR_ERR_PARAM_NOT_SUPPORT,
                    MessageText("(Not support) RGB IMAGE_INFO[%d] data_ch_num (%d), p_data_ch_code (%d)\n",
                                index, count, first));
      list = CodeList::Of(kRgbChannels);
      return 0;
    case QXHR_DATA_CMYK:
    case -QXHR_DATA_CMYK:
      if (count != 1 || (first != QXHR_CH_CMYK && first != QXHR_CH_CMYK_EXTRA_BLACK))
        return Fail(QXHR_ERR_PARAM_NOT_SUPPORT,
                    MessageText("(Not support) CMYK IMAGE_INFO[%d] data_ch_num (%d), p_data_ch_code (%d)\n",
                                index, count, first));
      list = CodeList::Of(kCmykChannels);
      // The object types come as a fifth channel behind the four colours: {4, 5, 6, 7, 3}.
      if (first == QXHR_CH_CMYK_EXTRA_BLACK) list.Append(QXHR_CH_OBJECT_TYPES);
      return 0;
    case QXHR_DATA_MONO:
    case -QXHR_DATA_MONO:
      // A conversion channel is accepted with one-byte samples only. The two-byte form is refused
      // here, before the count is checked.
      if (image.data_type < 0 && first == QXHR_CH_CONVERSION)
        return Fail(QXHR_ERR_PARAM_NOT_SUPPORT,
                    MessageText("(Not support)Mono16 IMAGE_INFO[%d] data_ch_code (%d) <- Group Parameter)\n",
                                index, first));
      if (count != 1)
        return Fail(QXHR_ERR_PARAM_NOT_SUPPORT,
                    MessageText("(Not support)Mono IMAGE_INFO[%d] data_ch_num (%d) = 1\n", index, count));
      // A mono image has a single plane, so a code that stands for several channels cannot
      // describe it.
      for (const int32_t group :
           {QXHR_INKS_ALL, QXHR_INKS_COLOUR, QXHR_INKS_TINTED_WHITE, QXHR_CH_RGB, QXHR_CH_CMYK})
        if (first == group)
          return Fail(QXHR_ERR_PARAM_NOT_SUPPORT,
                      MessageText("(Not support)Mono IMAGE_INFO[%d] data_ch_code (%d) <- Group Parameter)\n",
                                  index, first));
      // Appends, where RGB and CMYK replace the list. This relies on the list being empty, which
      // the reset of the records in SetPageInfo provides.
      list.Append(first);
      // An image adds itself at most once, so the list has room as long as the page has no more
      // than kMaxImages images.
      if (first == QXHR_CH_MARKED_MONO)
        marked_images.images[static_cast<size_t>(marked_images.count++)] = index;
      return 0;
    case QXHR_DATA_INKS:
    case -QXHR_DATA_INKS:
    // Halftoned data has no negative form; its negative ends in the default case.
    case QXHR_DATA_HALFTONED:
      break;
    default:
      return Fail(QXHR_ERR_PARAM_NOT_SUPPORT,
                  MessageText("IMAGE_INFO[%d] data_type (%d) (Unkown)\n", index, image.data_type));
  }

  for (const int32_t& code : std::span(image.p_data_ch_code, static_cast<size_t>(count))) {
    const auto inks = InksOf(code, {source_inks, source_colour_inks, tinted_white_inks});
    if (!inks)
      return Fail(QXHR_ERR_PARAM_NOT_SUPPORT,
                  MessageText("(Not support)InkDirect IMAGE_INFO[%d] p_data_ch_code (%d)\n", index, code));
    all_sources = all_sources || code == QXHR_INKS_ALL;
    // Repeats stay because the number of codes becomes data_ch_num, and with it the number of
    // planes expected from the host. Dropping one would lose a plane and shift those behind it.
    if (!AppendAll(list, *inks, true))
      return Fail(QXHR_ERR_PARAM_NOT_SUPPORT,
                  MessageText("(Not support)InkDirect IMAGE_INFO[%d] data_ch_num (%d)\n", index, count));
  }
  return 0;
}

// Some print modes make the page's image taller; its content then moves down by the difference.
void HSCtrl::ComputeBandOffset() {
  constexpr int32_t kExtend = 2;
  const int32_t unit = store->IntOr(kParamBandOffsetRes, 0);
  const int32_t units = store->IntOr(kParamBandOffsetHeight, 0);
  // Without these parameters band_offset keeps the 0 it got from the reset, and SetBandInfo moves
  // nothing.
  if (unit == 0 || units == 0 || store->IntOr(kParamBandOffsetMode, 0) != kExtend ||
      store->IntOr(kParamBandOffsetOn, 0) == 0)
    return;
  const PageExtent page = extent();
  // The height is given in units of 1/`unit` inch and turned into lines of the page: at 720 dpi,
  // 1000 units of 1/360 inch are 720 / 360 * 1000 = 2000 lines.
  const int32_t height = Clamp(int64_t{page.res_y} / unit * units);
  // A page of 1500 lines in a height of 2000 moves down by 500. The offset is negative if the
  // host's page is the taller one.
  band_offset = Clamp(int64_t{height} - page.height);
  // All images change together, because extent() speaks for the whole page with images[0] alone.
  for (int32_t i = 0; i < image_count; ++i) images[static_cast<size_t>(i)].image_size_y = height;
}

Result HSCtrl::CopyConvInfos(HostConversions host_conversions) {
  for (int32_t i = 0; i < conversion_count; ++i) {
    const size_t at = static_cast<size_t>(i);
    const CONV_INFO& host = host_conversions[at];
    // Takes over the host's pointers as well; they are valid only until AimPointers puts the
    // page's own lists in their place.
    conversions[at] = host;
    const Result r =
        ExpandOutInkCodes({host.p_out_ink_code, static_cast<size_t>(host.out_ink_num)}, conversion_codes[at]);
    // This code comes back without a message because only the caller knows the record's number.
    // Other failures have already set theirs.
    if (r == QXHR_ERR_PARAM)
      Fail(r, MessageText("CONV_INFO[%d] out_ink_num < %d (need rebuild)\n", i, host.out_ink_num));
    if (r) return r;
    CopyCustomParams(custom_params[at], host);
  }
  return 0;
}

// QXHR_ERR_PARAM, without a message: more than 20 inks.
Result HSCtrl::ExpandOutInkCodes(std::span<const int32_t> host_codes, CodeList& inks) {
  // Hosts that take bands get the inks as they are before halftoning.
  const bool to_host = TakesBands(spool_type);
  const InkGroups known = {to_host ? source_inks : all_inks, to_host ? source_colour_inks : colour_inks,
                           tinted_white_inks};
  // An empty list asks for all inks, just as the group code does. FilterOutInkCodes must know, as
  // it then adds all extra inks.
  bool has_all = host_codes.empty();
  inks = has_all ? known.all : CodeList();
  for (const int32_t& code : host_codes) {
    const auto named = InksOf(code, known);
    if (!named)
      return Fail(QXHR_ERR_PARAM_OUTRANGE, MessageText("p_out_ink_code (%d)   (not support)\n", code));
    has_all = has_all || code == QXHR_INKS_ALL;
    // Overlapping codes merge: an ink named singly and again through its group is listed once, at
    // its first place.
    if (!AppendAll(inks, *named, false)) return QXHR_ERR_PARAM;
  }
  FilterOutInkCodes(inks, has_all);
  return 0;
}

// With extra output inks, a list keeps what leaves halftoning and gains the extra inks, in that order.
void HSCtrl::FilterOutInkCodes(CodeList& inks, bool all) const {
  constexpr int32_t kAlwaysAdded = 239;
  if (extra_inks.count == 0 || store->Ints(kParamHalftoneOutInksetAll).empty()) return;
  CodeList filtered;
  // Walks the halftone output, so its order wins. With the output {240, 203, 239, 201, 200, 202}
  // and the extra inks {239, 240}, the list {201} becomes {239, 201}; a list of all inks takes in
  // 240 too.
  for (const int32_t code : ht_out_inks.list())
    if (inks.Has(code) || (extra_inks.Has(code) && (all || code == kAlwaysAdded))) filtered.Append(code);
  if (filtered.count != inks.count) inks = filtered;
}

// Works in two passes. The first copies ordinary parameters and folds the percent parameters into
// `units`, leaving an empty record for each; the second gives those records the finished list,
// since a later parameter can still change what an earlier one set.
void HSCtrl::CopyCustomParams(CustomParams& copies, const CONV_INFO& info) const {
  std::vector<int32_t> units(kMaxCodes, kFullUnits);  // one list for all percent parameters of the conversion
  int32_t unit_count = 0;
  const auto scale = [&](int32_t percent, auto&& wanted) {
    // Units are kept by position in all_inks. A later percentage replaces an earlier one for the
    // same ink; the two are not multiplied.
    for (int32_t k = 0; k < all_inks.count; ++k)
      if (wanted(all_inks.codes[static_cast<size_t>(k)]))
        units[static_cast<size_t>(k)] = PercentToUnits(percent);
    unit_count = std::max(unit_count, all_inks.count);
  };
  for (int32_t i = 0; i < info.custom_param_num; ++i) {
    QXHR_CUSTOM_PARAM copy = info.p_custom_param[i];
    // `copy` is a local record, so a count written through the pointer does not reach the host's.
    std::vector<int32_t> values = store->CustomValues(copy, &copy.num);
    switch (copy.id) {
      case kAllInks:
        // Writes one unit per value, from the first ink on, so there must be no more than
        // kMaxCodes values. Inks without a value keep their units.
        std::transform(values.begin(), values.end(), units.begin(), PercentToUnits);
        unit_count = std::max(unit_count, copy.num);
        break;
      case kColourInks:
        scale(values[0], [&](int32_t ink) { return colour_inks.Has(ink); });
        break;
      case kOnlyInk218:
        scale(values[0], [](int32_t ink) { return ink == kInk218; });
        break;
      case kOnlyInk219:
        scale(values[0], [](int32_t ink) { return ink == kInk219; });
        break;
      default:
        copies.records.push_back(copy);
        copies.values.push_back(std::move(values));
        // Skips the placeholder below, which is for percent parameters only.
        continue;
    }
    copies.records.push_back({kPublicInkUnits, 0, nullptr});
    copies.values.emplace_back();
  }
  for (size_t i = 0; i < copies.records.size(); ++i) {
    // Empty values mark a placeholder. With four colour inks, 50 and 100 percent for the first two
    // and then 25 percent for colour, each placeholder ends up with {256, 256, 256, 256}.
    if (!copies.values[i].empty()) continue;
    copies.records[i].num = unit_count;
    copies.values[i] = units;
  }
}

// Relies on conversion_count and the ink sets being set, and on the host's groups having been
// checked: their conversion indexes are copied without a test of the length.
Result HSCtrl::CopyBaseInfo(const BASE_INFO& host_base) {
  base = host_base;
  group_count = base.out_group_info_num = std::max(host_base.out_group_info_num, 1);
  for (int32_t g = 0; g < group_count; ++g) {
    const size_t at = static_cast<size_t>(g);
    std::span<const int32_t> codes;
    // The group made up for the host uses conversions 0 to conversion_count - 1. Its `codes` stay
    // empty, which ExpandOutInkCodes reads as all inks.
    if (host_base.out_group_info_num == 0) {
      groups[at].use_conv_num = conversion_count;
      std::iota(group_conversions[at].begin(), group_conversions[at].begin() + conversion_count, 0);
    } else {
      const OUTGROUP& host = host_base.p_out_group_info[g];
      codes = {host.p_out_ink_code, static_cast<size_t>(host.out_ink_num)};
      groups[at].use_conv_num = host.use_conv_num;
      std::copy_n(host.p_use_conv_index, host.use_conv_num, group_conversions[at].begin());
    }
    const Result r = ExpandOutInkCodes(codes, group_codes[at]);
    if (r == QXHR_ERR_PARAM)
      Fail(r, MessageText("OUTGROUP[%d].out_ink_num (%d) > %d (need rebuild)\n", g,
                          static_cast<int>(codes.size()), kMaxCodes));
    if (r) return r;
    for (const int32_t code : group_codes[at].list()) {
      // Flags go by the ink's place in the halftone output, not in the group. A code that does not
      // leave halftoning has no place there and gets no flag.
      const int32_t position = ht_out_inks.Find(code);
      if (position >= 0 && (all_inks.Has(code) || extra_inks.Has(code)))
        group_ink_flags[at][static_cast<size_t>(position)] = 1;
    }
  }
  CopyColorConvChInfo(host_base);
  return 0;
}

void HSCtrl::CopyColorConvChInfo(const BASE_INFO& host_base) {
  for (int32_t i = 0; i < host_base.color_conv_ch_info_num; ++i) {
    const CCC& host = host_base.p_color_conv_ch_info[i];
    const int32_t count = host.color_conv_index_value_num;
    // The three lists grow in step, as AimPointers joins them by index. One count serves both
    // arrays of a record: entry k of each belongs together.
    ccc.push_back(host);
    ccc_conversions.emplace_back(host.p_conv_info_index, host.p_conv_info_index + count);
    ccc_values.emplace_back(host.p_color_conv_ch_value, host.p_color_conv_ch_value + count);
  }
}

// The paper is at least as large as the host's images with their margins.
Result HSCtrl::ExtendPaperSize(const IMAGE_INFO& image) {
  const int64_t res_x = store->IntOr(kParamPageResX, 0), res_y = store->IntOr(kParamPageResY, 0);
  // Fails without a message, so message() stays empty.
  if (res_x == 0 || res_y == 0) return QXHR_ERR_INTERNAL;
  const auto least = [&](int64_t size, int64_t page_res, int64_t image_res, int32_t margin1,
                         int32_t margin2) {
    // Rounds up to whole dots: 1001 pixels at 720 dpi on a page of 360 dpi are 500.5 dots and
    // count as 501. The image's resolution must not be 0.
    const int64_t dots = (size * page_res + image_res - 1) / image_res;
    return Clamp(dots + store->IntOr(margin1, kDefaultMargin) + store->IntOr(margin2, kDefaultMargin));
  };
  // Has to run after CopyBaseInfo, which would overwrite the result. `image` is the host's record,
  // not the thinned copy, which would make the paper too small.
  base.paper_size_x = std::max(base.paper_size_x, least(image.image_size_x, res_x, image.image_res_x,
                                                        kParamRightMargin, kParamLeftMargin));
  base.paper_size_y = std::max(base.paper_size_y, least(image.image_size_y, res_y, image.image_res_y,
                                                        kParamBottomMargin, kParamTopMargin));
  return 0;
}

}  // namespace qxhr
