#include "qxhr/vl.h"

// Not built yet: every function answers a failure.

int32_t VlCreateInstance(void**, const char*) { return -1; }
int32_t VlDeleteInstance(void*) { return -1; }
int32_t VlStartJob(void*) { return -1; }
int32_t VlEndJob(void*) { return -1; }
int32_t VlStartPage(void*) { return -1; }
int32_t VlEndPage(void*) { return -1; }
int32_t VlStartRepeatMode(void*) { return -1; }
int32_t VlEndRepeatMode(void*) { return -1; }
int32_t VlSetValue(void*, uint32_t, const void*, int32_t) { return -1; }
int32_t VlGetValue(void*, uint32_t, void*, int32_t*) { return -1; }
int32_t VlAddDotCount(void*, int32_t, const VL_DOT_COUNT*) { return -1; }
