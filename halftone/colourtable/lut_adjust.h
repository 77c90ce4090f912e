/* Edits a colour table: moves its grid through an adjustment profile, and asks its caller for the ink amounts
   of every node. A table goes in plain or packed and comes out as another one. One handle serves one thread.
   All functions answer 0 or one of the codes below. */
#ifndef QXHR_COLOURTABLE_LUT_ADJUST_H_
#define QXHR_COLOURTABLE_LUT_ADJUST_H_

#include <stdint.h>

#include "qxhr/export.h"

enum {
  LUTADJ_ERR_MEMORY = 0x10001,
  LUTADJ_ERR_NULL = 0x20001,
  LUTADJ_ERR_DATA = 0x20002, /* no table that can be edited, or one of another layout */
  LUTADJ_ERR_SIZE = 0x20003,
  LUTADJ_ERR_NO_CHANNEL = 0x20004,
  LUTADJ_ERR_PROPERTY = 0x20005, /* unknown, or not for this direction; unknown flags */
  LUTADJ_ERR_ADJUST = 0x20006,
  LUTADJ_ERR_FLAG = 0x20007,
  LUTADJ_ERR_EMPTY = 0x30001, /* nothing there to read or to do; also: a node callback failed */
  LUTADJ_ERR_UNKNOWN = 0x7fffffff
};

enum {
  LUTADJ_PROP_INPUT = 0x1000000,
  LUTADJ_PROP_RAW_OUTPUT = 0x1000001,    /* one byte; 1: the result isn't packed */
  LUTADJ_PROP_ADJUST_DATA = 0x1000002,   /* an ICC device link, plain or packed */
  LUTADJ_PROP_NODE_CALLBACK = 0x1000003, /* write only. Key: an ink code; value: the function itself */
  LUTADJ_PROP_RESULT = 0x1000004         /* read only */
};
enum { LUTADJ_CALLBACK_SIZE = 8 }; /* also where pointers are smaller */

enum { LUTADJ_APPLY_PROFILE = 1, LUTADJ_ASK_NODES = 2 }; /* in this order */

typedef struct CLutAdjust CLutAdjust;

/* The new amount of `ink` at a node with these amounts, one a channel, which earlier answers have changed
   already. Non-zero: the edit fails. */
typedef int32_t (*LutAdjNodeFunc)(uint8_t ink, uint8_t channels, const uint8_t* ink_codes,
                                  const int32_t* amounts, int32_t* out, void* user);

QXHR_EXPORT int32_t LutAdj_Create(CLutAdjust** handle, int32_t size, const void* table, void* user);
QXHR_EXPORT int32_t LutAdj_Destroy(CLutAdjust** handle);
/* A null buffer asks for the size; else `size` must be just that. */
QXHR_EXPORT int32_t LutAdj_GetProperty(CLutAdjust* handle, int32_t id, int32_t* size, void* buffer);
QXHR_EXPORT int32_t LutAdj_SetProperty(CLutAdjust* handle, int32_t id, int32_t key, int32_t size,
                                       const void* value);
QXHR_EXPORT int32_t LutAdj_Process(CLutAdjust* handle, int32_t flags);
/* The halftone module's result for a code. */
QXHR_EXPORT uint32_t LutAdj_ToModuleError(int32_t code);

#endif
