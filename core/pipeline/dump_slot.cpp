#include "core/pipeline/dump_slot.h"

#include <algorithm>
#include <filesystem>
#include <limits>
#include <system_error>
#include <vector>

#include "common/file_io.h"
#include "core/page/api_trace.h"
#include "core/params/param_store.h"

namespace qxhr {
void DumpSlot::Reset(const CPRTInfoSet& store, const ApiTrace& trace) {
  const bool enabled = store.Reader().Get(kParamImageDumpRoot).count > 0;
  prefix_ = enabled ? trace.logger()->htm2_dump_prefix : "";
  raw_path_.clear();
  page_number_ = 0;
}

Result DumpSlot::OpenPage(const Page& page) {
  if (prefix_.empty()) return 0;
  ++page_number_;
  height_ = page.height;
  inks_ = CodeList::Of(page.inks);
  row_bytes_ = static_cast<int32_t>((int64_t{page.width} * page.bits + 7) / 8);

  const bool head = page.kind == Kind::kHead;
  const std::string path =
      prefix_ + page.name + MessageText("%dx%d_%dbit_%dc", page.width, page.height, page.bits, inks_.count);
  raw_path_ = path + (head ? MessageText("_0h_%dp.RAW", page_number_)
                           : MessageText("_%d_%dp.RAW", page.index, page_number_));

  std::string text = MessageText("[Information_Page_%d]\n\n", page_number_);
  const struct {
    const char* name;
    int64_t value;
  } kLines[] = {{"data_type", head ? 0 : 1},
                {"h_resolution", page.resolution_x},
                {"v_resolution", page.resolution_y},
                {"h_size", page.width},
                {"v_size", page.height},
                {"head_num", 1},
                {"bit_p_pixel", page.bits},
                {"byte_p_next_color", row_bytes_},
                {"bytes_for_next_pixel", 0},
                {"byte_p_next_line", LineBytes()},
                {"byte_width_p_color", row_bytes_},
                {"ink_num", inks_.count}};
  for (const auto& line : kLines) text += std::string(line.name) + "=" + std::to_string(line.value) + "\n";
  for (size_t i = 0; i < page.inks.size(); ++i)
    text += MessageText("ink_code[%d]=%d\n", static_cast<int>(i), page.inks[i]);
  text += MessageText("\n\n%s0_page%d_filename=", head ? "head" : "conv", page_number_) + raw_path_ + "\n\n";
  return WritePrivateFile(path + ".ini", text) && WritePrivateFile(raw_path_, "") ? 0 : QXHR_ERR_OUTPUT;
}

Result DumpSlot::WriteRows(const HTIF_DO_OUTPUT& rows) {
  if (raw_path_.empty() || rows.inkNum <= 0) return 0;  // no page is open
  const int32_t from_bytes = RowBytes(rows);
  const size_t copied = static_cast<size_t>(std::min(from_bytes, row_bytes_));
  const int64_t offset = rows.vPos * LineBytes();
  FileIO file(raw_path_, kFileUpdate);
  if (offset > std::numeric_limits<off_t>::max() || !file.Open() ||
      fseeko(file.stream(), static_cast<off_t>(offset), SEEK_SET) != 0)
    return QXHR_ERR_OUTPUT;

  const CodeList planes = CodeList::Of({rows.inkCode, static_cast<size_t>(rows.inkNum)});
  std::vector<uint8_t> line(static_cast<size_t>(LineBytes()));
  for (int32_t i = 0; i < rows.outputLineNum; ++i) {
    for (int32_t ink = 0; ink < inks_.count; ++ink)
      if (const int32_t plane = planes.Find(inks_.codes[static_cast<size_t>(ink)]); plane >= 0)
        std::copy_n(rows.outputData + int64_t{plane} * rows.inkOffset + int64_t{i} * from_bytes, copied,
                    line.begin() + int64_t{ink} * row_bytes_);
    if (file.Write(line.data(), line.size()) != line.size()) return QXHR_ERR_OUTPUT;
  }
  return file.Close() ? 0 : QXHR_ERR_OUTPUT;
}

Result DumpSlot::ClosePage() {
  if (raw_path_.empty()) return 0;
  const uintmax_t whole = static_cast<uintmax_t>(height_ * LineBytes());
  std::error_code error;
  if (std::filesystem::file_size(raw_path_, error) < whole && !error)
    std::filesystem::resize_file(raw_path_, whole, error);
  raw_path_.clear();
  return error ? QXHR_ERR_OUTPUT : QXHR_OK;
}

}  // namespace qxhr
