#include "qxhr/nmif.h"

// Not built yet: every function answers a failure.

uint32_t NMIF_Initialize(void**, NMIF_INIT_PARAM*) { return QXHR_ERR_INTERNAL; }
uint32_t NMIF_DoNozzleMap(void*, NMIF_DO_PARAM*) { return QXHR_ERR_INTERNAL; }
uint32_t NMIF_MoveDown(void*, int32_t, int32_t) { return QXHR_ERR_INTERNAL; }
uint32_t NMIF_Terminate(void*) { return QXHR_ERR_INTERNAL; }
uint32_t NMIF_Flush(void*) { return QXHR_ERR_INTERNAL; }
