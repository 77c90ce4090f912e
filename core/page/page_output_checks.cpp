// Are the host's conversions, paper and output groups possible on this printer? The first fault ends the
// page.
#include <algorithm>

#include "common/file_io.h"
#include "core/page/page_description.h"
#include "core/page/spool_type.h"
#include "core/params/ink_units.h"
#include "core/params/param_store.h"

namespace qxhr {
namespace {

// Validates the page data the host passes in, before it is relied on: conversions, custom
// parameters, paper, output groups and CCC records. A check returns 0 or hands an error code and
// message to Fail, and the list checks stop at the first bad entry. Counts are tested before the
// pointers they belong to, and pointers before the elements behind them, so that order has to
// stay. Output groups and CCC records name conversions by index, and those indices are compared
// with conversion_count, the same member whose range CheckConvInfos tests.
constexpr int32_t kMaxCcc = 10;

}  // namespace

// The number of entries read from host_conversions comes from the member conversion_count, not
// from the argument, so that member must already describe this list when the method is called.
Result HSCtrl::CheckConvInfos(HostConversions host_conversions) {
  // The smaller of the two limits decides. With conversion_max at 4, a count of 4 passes and 5 is
  // refused, provided kMaxConversions is no smaller.
  if (conversion_count > conversion_max || conversion_count > kMaxConversions)
    return Fail(QXHR_ERR_PARAM_OUTRANGE, MessageText("conv_info_num (%d) < support_conv_index_max(%d)\n",
                                                     conversion_max, conversion_count));
  if (conversion_count < 1)
    return Fail(QXHR_ERR_PARAM_OUTRANGE, MessageText("conv_info_num (%d) < 1\n", conversion_count));
  for (int32_t i = 0; i < conversion_count; ++i) {
    const CONV_INFO& info = host_conversions[static_cast<size_t>(i)];
    const int32_t image = info.image_index, inks = info.out_ink_num;
    if (image < 0)
      return Fail(QXHR_ERR_PARAM_OUTRANGE, MessageText("CONV_INFO image_index (%d) < 0\n", image));
    // image_max is itself a permitted index, whereas image_count below is one past the last. With
    // image_max 3 and image_count 2, index 4 fails here, 2 and 3 fail at the next test, and 0 and
    // 1 pass.
    if (image > image_max)
      return Fail(
          QXHR_ERR_PARAM_OUTRANGE,
          MessageText("CONV_INFO image_index (%d) > support image index max (%d)\n", image, image_max));
    if (image >= image_count)
      return Fail(QXHR_ERR_PARAM_OUTRANGE,
                  MessageText("CONV_INFO image_index (%d) => image_info_num(%d)\n", image, image_count));
    // Bounds the loop over p_out_ink_code: after this test it reads at most all_inks.count codes.
    if (inks < 1 || inks > all_inks.count)
      return Fail(QXHR_ERR_PARAM_OUTRANGE, MessageText("CONV_INFO out_ink_num (%d)  (not support)\n", inks));
    if (!info.p_out_ink_code)
      return Fail(QXHR_ERR_PARAM_NOT_SUPPORT, MessageText("CONV_INFO[%d] out_ink_code == NULL\n", i));
    for (int32_t k = 0; k < inks; ++k)
      if (!Contains(ink_codes, info.p_out_ink_code[k]))
        return Fail(QXHR_ERR_PARAM_OUTRANGE,
                    MessageText("CONV_INFO[%d] out_ink_code (%d)\n", i, info.p_out_ink_code[k]));
    // Any nonzero result counts as a refusal. Its own value is dropped and the host gets
    // QXHR_ERR_PARAM_OUTRANGE, unlike in CheckCustomParam, which passes the store's code on.
    if (store->CheckPmListValue(info.color_reproduction))
      return Fail(QXHR_ERR_PARAM_OUTRANGE,
                  MessageText("CONV_INFO[%d] color_reproduction (%d) is not supported by current PMI.\n", i,
                              info.color_reproduction));
    if (info.custom_param_num < 0)
      return Fail(QXHR_ERR_PARAM_OUTRANGE, MessageText("CONV_INFO[%d] custom_pram_num < 0]\n", i));
    // A null list is accepted when the count is 0, because the loop below then never touches it.
    if (info.custom_param_num > 0 && !info.p_custom_param)
      return Fail(QXHR_ERR_PARAM_NOT_SUPPORT, MessageText("CONV_INFO[%d] p_custom_param = NULL\n", i));
    for (int32_t k = 0; k < info.custom_param_num; ++k)
      if (Result r = CheckCustomParam(i, k, info.p_custom_param[k])) return r;
  }
  return 0;
}

// `index` and `param` serve only the messages, to tell the host which entry of which conversion
// was refused.
Result HSCtrl::CheckCustomParam(int32_t index, int32_t param, const QXHR_CUSTOM_PARAM& custom) {
  if (custom.num <= 0)
    return Fail(QXHR_ERR_PARAM_OUTRANGE,
                MessageText("CONV_INFO[%d] p_custom_param[%d].num <= 0\n", index, param));
  if (!custom.the_value)
    return Fail(QXHR_ERR_PARAM_NOT_SUPPORT,
                MessageText("CONV_INFO[%d] p_custom_param[%d].the_value = NULL\n", index, param));
  int32_t id;
  // Only the success of the conversion matters here; the converted id is not used afterwards. The
  // values are checked with the host's own id.
  if (Result r = store->ConvertParamID(custom.id, &id))
    return Fail(r,
                MessageText("CONV_INFO[%d] p_custom_param[%d].param_id is not supported \n", index, param));
  Result r = store->CheckCustomValues(custom);
  // An ink list is also limited to kMaxCodes entries, the capacity of a CodeList: 20 pass, 21 are
  // refused. This is tested only once the store has accepted the values, so an error code from the
  // store takes precedence.
  if (!r && custom.id == kAllInks && custom.num > kMaxCodes) r = QXHR_ERR_PARAM_OUTRANGE;
  return r ? Fail(r, MessageText("CONV_INFO[%d] p_custom_param[%d] is invalid \n", index, param)) : 0;
}

// Only lower bounds are tested here: a paper id of 0 passes, while both sizes must be at least 1.
Result HSCtrl::CheckPaper(const BASE_INFO& host_base) {
  const int32_t id = host_base.paper_size_id, x = host_base.paper_size_x, y = host_base.paper_size_y;
  if (id < 0) return Fail(QXHR_ERR_PARAM_OUTRANGE, MessageText("BASE_INFO paper_size_id (%d) < 0]\n", id));
  if (x < 1) return Fail(QXHR_ERR_PARAM_OUTRANGE, MessageText("BASE_INFO paper_size_x(%d) < 1\n", x));
  if (y < 1) return Fail(QXHR_ERR_PARAM_OUTRANGE, MessageText("BASE_INFO paper_size_y(%d) < 1\n", y));
  return 0;
}

// Having no output groups is allowed as far as the limits go; whether it suits the head split is
// decided further down.
Result HSCtrl::CheckOutGroups(const BASE_INFO& host_base) {
  const int32_t count = host_base.out_group_info_num;
  if (count < 0) return Fail(QXHR_ERR_PARAM_OUTRANGE, MessageText("out_group_info_num (%d) < 0\n", count));
  if (count > kMaxGroups)
    return Fail(QXHR_ERR_PARAM_OUTRANGE,
                MessageText("out_group_info_num (%d) > max out_group_info num (need rebuild)\n", count));
  if (count > group_max)
    return Fail(QXHR_ERR_PARAM_OUTRANGE, MessageText("out_group_info_num (%d) < %d\n", count, group_max));

  // Only printer commands depend on how the heads are split.
  const bool to_heads = !TakesBands(spool_type) && spool_type != QXHR_SPOOL_DIRECT_7;
  const int32_t head_split = store->IntOr(kParamOutGroupCount, 1);
  // No groups count as one group. With a head split of 1, counts 0 and 1 both pass; with a split
  // of 2, counts 0 and 1 are refused and 2 passes. Setting kParamMergeOutputGroups to 1 lifts the
  // rule.
  if (to_heads && std::max(count, 1) != head_split && store->IntOr(kParamMergeOutputGroups, 0) != 1)
    return Fail(QXHR_ERR_PARAM_OUTRANGE,
                MessageText("OUTGROUP num(%d) != head split num(%d)\n", count, head_split));
  if (count > 0 && !host_base.p_out_group_info)
    return Fail(QXHR_ERR_PARAM_NOT_SUPPORT,
                MessageText("BASE_INFO out_group_info_num(%d) = QX_NULL\n", count));
  for (int32_t g = 0; g < count; ++g)
    if (Result r = CheckOutGroupRecord(g, host_base.p_out_group_info[g])) return r;
  return 0;
}

Result HSCtrl::CheckOutGroupRecord(int32_t index, const OUTGROUP& group) {
  const int32_t inks = group.out_ink_num, uses = group.use_conv_num;
  if (inks < 0)
    return Fail(QXHR_ERR_PARAM_OUTRANGE, MessageText("OUTGROUP[%d].out_ink_num (%d) < 0\n", index, inks));
  // This limit answers with QXHR_ERR_PARAM, while the other range faults of a group give
  // QXHR_ERR_PARAM_OUTRANGE. Code that compares results will see the difference.
  if (inks > kMaxCodes)
    return Fail(QXHR_ERR_PARAM,
                MessageText("OUTGROUP[%d].out_ink_num (%d) > %d (need rebuild)\n", index, inks, kMaxCodes));
  if (inks > all_inks.count)
    return Fail(QXHR_ERR_PARAM_OUTRANGE, MessageText("OUTGROUP[%d] out_ink_num (%d) > ALL inkset num (%d)\n",
                                                     index, inks, all_inks.count));
  // The pointer is required even when the group lists 0 inks, in contrast to the group list
  // itself, which may be null when empty.
  if (!group.p_out_ink_code)
    return Fail(QXHR_ERR_PARAM_NOT_SUPPORT, MessageText("OUTGROUP[%d] p_out_ink_code = QX_NULL\n", index));
  for (int32_t k = 0; k < inks; ++k)
    if (!Contains(ink_codes, group.p_out_ink_code[k]))
      return Fail(QXHR_ERR_PARAM_OUTRANGE,
                  MessageText("OUTGROUP[%d] out_ink_code (%d) (Not found support value)\n", index,
                              group.p_out_ink_code[k]));
  // A group must use at least one conversion, although it may list no inks.
  if (uses < 1)
    return Fail(QXHR_ERR_PARAM_OUTRANGE, MessageText("OUTGROUP[%d] use_conv_num (%d) < 1\n", index, uses));
  if (uses > kMaxConversions)
    return Fail(QXHR_ERR_PARAM_OUTRANGE, MessageText("OUTGROUP[%d] use_conv_num (%d) > %d (need rebuild)\n",
                                                     index, uses, kMaxConversions));
  if (!group.p_use_conv_index)
    return Fail(QXHR_ERR_PARAM_NOT_SUPPORT, MessageText("OUTGROUP[%d] p_use_conv_index = QX_NULL\n", index));
  for (int32_t k = 0; k < uses; ++k) {
    const int32_t conversion = group.p_use_conv_index[k];
    if (conversion < 0)
      return Fail(QXHR_ERR_PARAM_OUTRANGE,
                  MessageText("OUTGROUP[%d] p_use_conv_index[%d] (%d) < 0\n", index, k, conversion));
    // Indices start at 0, so with 3 conversions a group may name 0, 1 and 2, and 3 is refused.
    if (conversion >= conversion_count)
      return Fail(QXHR_ERR_PARAM_OUTRANGE,
                  MessageText("OUTGROUP[%d].use_conv_index[%d] (%d) => conv_info num (%d)\n", index, k,
                              conversion, conversion_count));
  }
  return 0;
}

// CCC records are optional: a count of 0 passes, and the pointer may then be null.
Result HSCtrl::CheckColorConvChInfo(const BASE_INFO& host_base) {
  const int32_t count = host_base.color_conv_ch_info_num;
  if (count > ccc_max)
    return Fail(QXHR_ERR_PARAM_OUTRANGE,
                MessageText("ccc_info_num (%d) > support CCC max(%d)\n", count, ccc_max));
  if (count < 0) return Fail(QXHR_ERR_PARAM_OUTRANGE, MessageText("CCC num (%d) < 0\n", count));
  // Holds whatever ccc_max permits: 10 records pass and 11 are refused even if ccc_max is higher.
  if (count > kMaxCcc)
    return Fail(QXHR_ERR_PARAM_OUTRANGE, MessageText("CCC num (%d) < %d (need rebuild)\n", count, kMaxCcc));
  if (count > 0 && !host_base.p_color_conv_ch_info)
    return Fail(QXHR_ERR_PARAM_NOT_SUPPORT, MessageText("CCC num (%d) = QX_NULL\n", count));
  for (int32_t i = 0; i < count; ++i)
    if (Result r = CheckColorConvChRecord(i, host_base.p_color_conv_ch_info[i])) return r;
  return 0;
}

Result HSCtrl::CheckColorConvChRecord(int32_t index, const CCC& record) {
  const int32_t count = record.color_conv_index_value_num;
  // The image must be one of those listed in ccc_images. Contains finds nothing in an empty list,
  // so every record is refused then. The message names just the first listed image.
  if (!Contains(ccc_images.list(), record.image_index))
    return Fail(QXHR_ERR_PARAM_OUTRANGE,
                MessageText("CCC[%d] image_index (%d) is not include ccc data. ccc file index is (%d)\n",
                            index, record.image_index, ccc_images.images[0]));
  if (count < 1)
    return Fail(QXHR_ERR_PARAM_OUTRANGE,
                MessageText("CCC[%d] color_conv_index_value_num (%d) < 1\n", index, count));
  if (count > conversion_max)
    return Fail(QXHR_ERR_PARAM_OUTRANGE,
                MessageText("CCC[%d] color_conv_index_value_num (%d) < support conv index max(%d)\n", index,
                            count, conversion_max));
  if (!record.p_conv_info_index)
    return Fail(QXHR_ERR_PARAM_NOT_SUPPORT, MessageText("CCC[%d]  p_conv_info_index = QX_NULL\n", index));
  if (!record.p_color_conv_ch_value)
    return Fail(QXHR_ERR_PARAM_NOT_SUPPORT, MessageText("CCC[%d] p_color_conv_ch_value = QX_NULL\n", index));
  // The two arrays run in parallel: entry j of the index array belongs to entry j of the value
  // array, so both must hold `count` entries.
  for (int32_t j = 0; j < count; ++j) {
    const int32_t conversion = record.p_conv_info_index[j], value = record.p_color_conv_ch_value[j];
    if (conversion < 0)
      return Fail(QXHR_ERR_PARAM_OUTRANGE,
                  MessageText("CCC[%d]  p_conv_info_index[%d] (%d) < 0\n", index, j, conversion));
    if (conversion >= conversion_max)
      return Fail(
          QXHR_ERR_PARAM_OUTRANGE,
          MessageText(
              "CCC[%d] p_color_conv_ch_info p_conv_info_index[%d] (%d) < support conv_index_max(%d)\n", index,
              j, conversion, conversion_max));
    // Narrower than the test above when the page has fewer conversions than conversion_max. With
    // conversion_max 8 and 3 conversions, index 9 fails above, 5 fails here and 2 passes; the
    // messages differ accordingly.
    if (conversion >= conversion_count)
      return Fail(
          QXHR_ERR_PARAM_OUTRANGE,
          MessageText("CCC[%d] p_color_conv_ch_info p_conv_info_index[%d] (%d) < max conv_index(%d)\n", index,
                      j, conversion, conversion_count));
    if (value < 0)
      return Fail(QXHR_ERR_PARAM_OUTRANGE, MessageText("CCC[%d] p_color_conv_ch_value < 0\n", index));
    // Both ends are allowed, so the accepted values are 0 to 255, the range of one unsigned byte.
    if (value > 255)
      return Fail(QXHR_ERR_PARAM_OUTRANGE, MessageText("CCC[%d] p_color_conv_ch_value > 255\n", index));
  }
  return 0;
}

}  // namespace qxhr
