// The halftone module's edited colour tables, as it keeps them in kParamEditRecord: a record in the core's
// own storage whose buffers belong to it. Whoever drops it releases them; hence malloc and free on both
// sides.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstdlib>

#include "qxhr/export.h"

namespace qxhr {

struct EditRecord {
  struct Inks {
    int32_t ink_count;
    int32_t* ink_codes;  // owned, like the next three
    int32_t multi_duty_count;
    int32_t* multi_duty;
    int32_t unused1;
    void* unused2;
    int32_t* double_gamma_0;
    int32_t* double_gamma_255;
    void* unused3;
    int32_t edit_table;  // first value of kParamEditTables1
    int32_t ink_kind;    // kParamEditInkKind
  };
  struct Table {
    uint32_t resource_id;
    uint32_t size;
    uint8_t* data;  // owned
  };
  int32_t state;
  int32_t ink_limit;         // percent
  int32_t calibration_kind;  // kParamCalibrationKind
  Inks inks;
  int32_t table_count;
  Table tables[16];
  int32_t calibration_size;
  uint8_t* calibration;  // inside kParamCalibration's value
};
QXHR_LAYOUT(sizeof(EditRecord), 376, 260);
QXHR_LAYOUT(offsetof(EditRecord, table_count), 96, 56);
QXHR_LAYOUT(offsetof(EditRecord, calibration), 368, 256);

template <class T>
void FreeAndClear(T*& buffer) {
  std::free(buffer);
  buffer = nullptr;
}

// Releases what the record owns; the record itself stays, empty.
inline void FreeEditTableRecord(EditRecord* record) {
  if (!record) return;
  record->calibration = nullptr;
  record->calibration_size = 0;
  for (EditRecord::Table& table : record->tables) {
    table.size = 0;
    FreeAndClear(table.data);
  }
  record->table_count = 0;
  record->inks.multi_duty_count = 0;
  FreeAndClear(record->inks.multi_duty);
  record->inks.ink_count = 0;
  FreeAndClear(record->inks.ink_codes);
  FreeAndClear(record->inks.double_gamma_0);
  FreeAndClear(record->inks.double_gamma_255);
}

}  // namespace qxhr
