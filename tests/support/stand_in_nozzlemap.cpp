// Stand-in for the nozzle-mapping module; stand_in.h says what it does.
#include "qxhr/nmif.h"
#include "tests/support/stand_in_log.h"

namespace {

// Plays a nozzle-mapping module: it notes each call and turns bands of ink rows into one simple
// raster command. NMIF_Initialize stores the output callback and its context here,
// NMIF_DoNozzleMap sends each band through them, and NMIF_Terminate frees the object. An answer
// other than 0 from the log ends a call before it has any other effect.
struct NozzleMap {
  NmifRasterOut raster_out;
  void* context;
  uint8_t head;
};

// Writes a 7-byte head and then the rows, line by line with all inks of a line together. A start
// line of 300 goes out low byte first, as 0x2C 0x01.
uint32_t SendRows(const NozzleMap& map, const NMIF_DO_PARAM& band) {
  const auto byte = [](int32_t value) { return static_cast<uint8_t>(value); };
  std::vector<uint8_t> bytes = {0x1B,
                                0x69,
                                map.head,
                                byte(band.inkNum),
                                byte(band.startLine),
                                byte(band.startLine >> 8),
                                byte(band.htLineNum)};
  const int32_t row = band.inkNum ? band.size / band.inkNum : 0;
  for (int32_t line = 0; line < band.htLineNum; ++line) {
    for (int32_t ink = 0; ink < band.inkNum; ++ink) {
      const uint8_t* data = band.data + int64_t{line} * row + int64_t{ink} * band.inkOffset;
      bytes.insert(bytes.end(), data, data + row);
    }
  }
  const auto length = static_cast<int32_t>(bytes.size());
  // The callback reports success with a value other than 0. The bytes live only until this
  // function returns, so it must use or copy them during the call.
  return map.raster_out(map.context, bytes.data(), length, 0) ? 0 : QXHR_ERR_OUTPUT;
}

}  // namespace

uint32_t NMIF_Initialize(void** handle, NMIF_INIT_PARAM* init) {
  const uint32_t answer = qxhr::g_log.Note("NMIF_Initialize", *handle, {init->headNo, init->inkNum});
  if (answer) return answer;
  // A handle that exists already is kept and gets the new settings, so the caller's pointer stays
  // valid.
  if (!*handle) *handle = new NozzleMap;
  *static_cast<NozzleMap*>(*handle) = {init->rasterOut, init->rasterOutParam, init->headNo};
  init->bandHeight = 16;
  return 0;
}

uint32_t NMIF_DoNozzleMap(void* handle, NMIF_DO_PARAM* band) {
  const uint32_t answer = qxhr::g_log.Note("NMIF_DoNozzleMap", handle,
                                           {band->startLine, band->htLineNum, band->bPageEnd, band->inkNum});
  if (answer) return answer;
  if (!handle) return QXHR_ERR_PARAM;
  // A band without data is noted and succeeds, but sends nothing.
  return band->data ? SendRows(*static_cast<NozzleMap*>(handle), *band) : 0;
}

uint32_t NMIF_MoveDown(void* handle, int32_t line_count, int32_t position) {
  return qxhr::g_log.Note("NMIF_MoveDown", handle, {line_count, position});
}

uint32_t NMIF_Flush(void* handle) { return qxhr::g_log.Note("NMIF_Flush", handle); }

uint32_t NMIF_Terminate(void* handle) {
  const uint32_t answer = qxhr::g_log.Note("NMIF_Terminate", handle);
  if (!answer) delete static_cast<NozzleMap*>(handle);
  return answer;
}
