/* The core's log object. Core and modules write through the same record, each with its own copy of the
   functions in common/logger.h, so the layout is fixed. */
#ifndef QXHR_LOGGER_H_
#define QXHR_LOGGER_H_

#include <stddef.h>
#include <stdint.h>

#include "qxhr/export.h"

/* Bits of QxhrLogger::flags. */
enum {
  kLogApi = 0x1,
  kLogInputImage = 0x2,
  kLogModuleApi = 0x4,
  kLogInternalImage = 0x8,
  kLogInternalData = 0x10,
  kLogColourConversion = 0x20,
  kLogGeometry = 0x40,
  kLogInkModule = 0x80,
  kLogPrivateApi = 0x100
};

typedef struct QxhrLogger {
  char file_prefix[260];      /* every log file is this plus a suffix; empty: no logging */
  char htm2_dump_prefix[260]; /* empty: no dumps */
  char error_log_path[260];
  char last_error[2048]; /* the first message since the last clear */
  char root_folder[260];
  uint8_t enabled;
  uint8_t error_lock;   /* 1 while a thread of any library writes last_error */
  void* owned_log_file; /* unused; part of the layout */
  uint32_t flags;
  char image_dump_prefix[260];
  char halftone_dump_prefix[260];
  int32_t counter;
} QxhrLogger;

QXHR_LAYOUT(sizeof(QxhrLogger), 3632, 3624);
QXHR_LAYOUT(offsetof(QxhrLogger, last_error), 780, 780);
QXHR_LAYOUT(offsetof(QxhrLogger, enabled), 3088, 3088);
QXHR_LAYOUT(offsetof(QxhrLogger, owned_log_file), 3096, 3092);
QXHR_LAYOUT(offsetof(QxhrLogger, flags), 3104, 3096);
QXHR_LAYOUT(offsetof(QxhrLogger, counter), 3628, 3620);

#endif
