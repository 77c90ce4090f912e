#include "qxhr/qxhr.h"

// Not built yet: every function answers a failure.

uint32_t QXHR_CreateInstance(QxhrInstance**, const char*, void*, void*) { return QXHR_ERR_INTERNAL; }
uint32_t QXHR_CreateInstance2(QxhrInstance**, const char*, int32_t, void*, void*) {
  return QXHR_ERR_INTERNAL;
}
uint32_t QXHR_DeleteInstance(QxhrInstance*) { return QXHR_ERR_INTERNAL; }
uint32_t QXHR_StartJob(QxhrInstance*) { return QXHR_ERR_INTERNAL; }
uint32_t QXHR_EndJob(QxhrInstance*) { return QXHR_ERR_INTERNAL; }
uint32_t QXHR_StartPage(QxhrInstance*, BASE_INFO*, int32_t, IMAGE_INFO*, int32_t, CONV_INFO*) {
  return QXHR_ERR_INTERNAL;
}
uint32_t QXHR_EndPage(QxhrInstance*, int32_t) { return QXHR_ERR_INTERNAL; }
uint32_t QXHR_BandOut(QxhrInstance*, int32_t, AREA_INFO*, int32_t, BANDBMP_INFO*) {
  return QXHR_ERR_INTERNAL;
}
uint32_t QXHR_BandOut2(QxhrInstance*, int32_t, AREA_INFO*, int32_t, BANDBMP_INFO2*, int32_t) {
  return QXHR_ERR_INTERNAL;
}
uint32_t QXHR_HtBandOutIA(QxhrInstance*, int32_t, AREA_INFO*, int32_t, BANDBMP_INFO2*, int32_t) {
  return QXHR_ERR_INTERNAL;
}
uint32_t QXHR_StartRepeatMode(QxhrInstance*) { return QXHR_ERR_INTERNAL; }
uint32_t QXHR_DoRepeat(QxhrInstance*) { return QXHR_ERR_INTERNAL; }
uint32_t QXHR_EndRepeatMode(QxhrInstance*) { return QXHR_ERR_INTERNAL; }
uint32_t QXHR_GetValue(QxhrInstance*, int32_t, void*, int32_t*) { return QXHR_ERR_INTERNAL; }
uint32_t QXHR_SetValue(QxhrInstance*, int32_t, void*, int32_t) { return QXHR_ERR_INTERNAL; }
uint32_t QXHR_EnumPmIndex(QxhrInstance*, int32_t*, int32_t*) { return QXHR_ERR_INTERNAL; }
uint32_t QXHR_EnumPmInfoID(QxhrInstance*, int32_t*, int32_t*) { return QXHR_ERR_INTERNAL; }
uint32_t QXHR_GetPmInfoValue(QxhrInstance*, int32_t, int32_t, int32_t*, int32_t*) {
  return QXHR_ERR_INTERNAL;
}
uint32_t QXHR_GetErrDetails(QxhrInstance*, int32_t*, int32_t*, char**) { return QXHR_ERR_INTERNAL; }
uint32_t QXHR_PrvPrepareReqResource(QxhrInstance*) { return QXHR_ERR_INTERNAL; }
uint32_t QXHR_PrvReqResourece(QxhrInstance*, int32_t, void*, void*) { return QXHR_ERR_INTERNAL; }
uint32_t QXHR_PrvGetValue(QxhrInstance*, int32_t, void*, int32_t*) { return QXHR_ERR_INTERNAL; }
uint32_t QXHR_PrvSetValue(QxhrInstance*, int32_t, void*, int32_t) { return QXHR_ERR_INTERNAL; }
uint32_t QXHR_PrvGetIDFData1(QxhrInstance*, void**, QXHR_IDF_INPUT*) { return QXHR_ERR_INTERNAL; }
uint32_t QXHR_PrvGetIDFData2(QxhrInstance*, int32_t*, int32_t*, int32_t*, int32_t*) {
  return QXHR_ERR_INTERNAL;
}
uint32_t QXHR_SetOutputBufferIA(QxhrInstance*) { return QXHR_ERR_INTERNAL; }
uint32_t QXHR_NozzleDataOutIA(QxhrInstance*) { return QXHR_ERR_INTERNAL; }
uint32_t QXHR_GetNozzleNoIA(QxhrInstance*) { return QXHR_ERR_INTERNAL; }
