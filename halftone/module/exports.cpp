#include "qxhr/htif.h"

// Not built yet: every function answers a failure.

uint32_t HTIF_Initialize(void**, HTIF_INIT_PARAM*) { return QXHR_ERR_INTERNAL; }
uint32_t HTIF_GetInkBufferSize(void*, uint32_t*, int32_t, int32_t) { return QXHR_ERR_INTERNAL; }
uint32_t HTIF_GetOutputBufferSize(void*, uint32_t*, int32_t, int32_t) { return QXHR_ERR_INTERNAL; }
uint32_t HTIF_StartPage(void*, HTIF_SWITCH_POS*) { return QXHR_ERR_INTERNAL; }
uint32_t HTIF_GetVPosition(void*, int32_t*) { return QXHR_ERR_INTERNAL; }
uint32_t HTIF_SetVPosition(void*, int32_t) { return QXHR_ERR_INTERNAL; }
uint32_t HTIF_GetUnprocessedLineNum(void*, uint32_t*) { return QXHR_ERR_INTERNAL; }
uint32_t HTIF_DoConvertColor(void*, HTIF_DO_PARAM*, HTIF_DO_OUTPUT*) { return QXHR_ERR_INTERNAL; }
uint32_t HTIF_DoHalftone(void*, HTIF_DO_PARAM*, HTIF_DO_OUTPUT*) { return QXHR_ERR_INTERNAL; }
uint32_t HTIF_RemaindNormal(void*, HTIF_DO_OUTPUT*) { return QXHR_ERR_INTERNAL; }
uint32_t HTIF_EndPage(void*) { return QXHR_ERR_INTERNAL; }
uint32_t HTIF_Terminate(void*) { return QXHR_ERR_INTERNAL; }
uint32_t HTIF_ReInitCheck(void*, HTIF_INIT_PARAM*, uint32_t*) { return QXHR_ERR_INTERNAL; }
uint32_t HTIF_GetOutBufSizeInHtBuf(void*, uint32_t*, uint32_t*) { return QXHR_ERR_INTERNAL; }
uint32_t HTIF_GetDoubleGamma(void*, int32_t, int32_t*, int32_t*) { return QXHR_ERR_INTERNAL; }
uint32_t HTIF_GetProcessLine(void*, uint32_t*) { return QXHR_ERR_INTERNAL; }
uint32_t HTIF_GetInkOrder(void*, uint32_t*, uint8_t**) { return QXHR_ERR_INTERNAL; }
uint32_t HTIF_GetMsshtInfo(void*, uint32_t*, uint32_t*) { return QXHR_ERR_INTERNAL; }
uint32_t HTIF_RemaindStacked(void*, HTIF_DO_PARAM*, HTIF_DO_OUTPUT*) { return QXHR_ERR_INTERNAL; }
uint32_t HTIF_GetInputBufferSize(void*, uint32_t*, uint32_t) { return QXHR_ERR_INTERNAL; }
uint32_t HTIF_GetIntentBufferSize(void*, uint32_t*, uint32_t) { return QXHR_ERR_INTERNAL; }
uint32_t HTIF_GetCCCBufferSize(void*, uint32_t*, uint32_t) { return QXHR_ERR_INTERNAL; }
uint32_t HTIF_GetInputBufferExpansion(void*, uint32_t*) { return QXHR_ERR_INTERNAL; }
uint32_t HTIF_GetSlut(void*, uint32_t*, void**) { return QXHR_ERR_INTERNAL; }
uint32_t HTIF_GetColorConvertData(void*, uint8_t*, void*) { return QXHR_ERR_INTERNAL; }
uint32_t HTIF_GetDoubleGammaOrg(void*, int32_t*, int32_t*, int32_t*, int32_t*, int32_t) {
  return QXHR_ERR_INTERNAL;
}
