/* What the core and the ink-consumption module hand each other: value identifiers, one record, 11 functions.
 */
#ifndef QXHR_VL_H_
#define QXHR_VL_H_

#include <stddef.h>
#include <stdint.h>

#include "qxhr/export.h"

/* Value identifiers: bits 24-31 group, 16-23 element type (1 = int32), 0-15 index. */
enum {
  VLIDS32_VL_VERSION = 0x1010001, /* the module's own; only to be read */
  VLIDS32_VL_PARAM_RESET,         /* setting it reloads the resource and forgets what the host has set */
  VLIDS32_VL_INK_ORDER,           /* ink codes, in the order of the dot counts and of the amounts */
  VLIDS32_VL_INK_AMOUNT,          /* after VlEndJob: hundredths of the model's unit */
  VLIDS32_VL_PRINT_UNIT,
  VLIDS32_VL_PRINT_RESOLUTION_X,
  VLIDS32_VL_PRINT_RESOLUTION_Y,
  VLIDS32_VL_PRINT_PASS,
  VLIDS32_VL_PRINT_DSM, /* droplet-size mode */
  VLIDS32_VL_SOURCE_RESOLUTION_X,
  VLIDS32_VL_SOURCE_RESOLUTION_Y,
  VLIDS32_VL_IMAGE_SIZE_X, /* in source pixels, as is Y */
  VLIDS32_VL_IMAGE_SIZE_Y,
  VLIDS32_VL_SPECIAL_PRINT_MODE,
  VLIDS32_VL_CRS_RATE,
  VLIDS32_VL_PRINT_BI_DIRECTION, /* 1: the head prints both ways */
  VLIDS32_VL_PRINT_EDGE_QUALITY,
  VLIDS32_VL_LOWEST_VERSION, /* this and the next come from the resource alone */
  VLIDS32_VL_CALCULATOR_TYPE
};

/* Dots of one ink on one page: pixels of value 1, 2 and 3; set pixels, in [0], where a pixel has one bit. The
 * module's models number dot sizes the other way round: [0] is their size 3, [2] their size 1. */
typedef struct VL_DOT_COUNT {
#ifdef __cplusplus
  alignas(8) uint64_t count[3];
#else
  _Alignas(8) uint64_t count[3];
#endif
} VL_DOT_COUNT;
QXHR_LAYOUT(sizeof(VL_DOT_COUNT), 24, 24);

/* 0 success; 1 bad resource; 2 null handle or invalid argument; 4 not allowed now; -1 anything else. */
QXHR_EXPORT int32_t VlCreateInstance(void** handle, const char* resource_path);
QXHR_EXPORT int32_t VlDeleteInstance(void* handle);
QXHR_EXPORT int32_t VlStartJob(void* handle);
QXHR_EXPORT int32_t VlEndJob(void* handle);
QXHR_EXPORT int32_t VlStartPage(void* handle);
QXHR_EXPORT int32_t VlEndPage(void* handle);
QXHR_EXPORT int32_t VlStartRepeatMode(void* handle);
QXHR_EXPORT int32_t VlEndRepeatMode(void* handle);
QXHR_EXPORT int32_t VlSetValue(void* handle, uint32_t id, const void* data, int32_t count);
QXHR_EXPORT int32_t VlGetValue(void* handle, uint32_t id, void* data, int32_t* count);
QXHR_EXPORT int32_t VlAddDotCount(void* handle, int32_t num, const VL_DOT_COUNT* records);

#endif
