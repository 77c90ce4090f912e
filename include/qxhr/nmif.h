/* What the core and the nozzle-mapping module hand each other: two records and five functions. */
#ifndef QXHR_NMIF_H_
#define QXHR_NMIF_H_

#include "qxhr/logger.h"
#include "qxhr/params.h"
#include "qxhr/qxhr.h"

/* Takes printer-command bytes; 1 accepted, 0 failed. `flag` is 1 for VSL ( d, which marks where the page
   begins, and for the carriage return, else 0. */
typedef int32_t (*NmifRasterOut)(void* context, const uint8_t* data, int32_t length, uint8_t flag);

typedef struct NMIF_INIT_PARAM {
  void* m_getValueParam;
  ParamGetValueFunc m_getValueFunc;
  int32_t leftMargin;
  int32_t inkNum;
  int32_t* hr_inkCode;
  uint8_t* ht_inkCode; /* inkNum halftone ink codes, in line order */
  NmifRasterOut rasterOut;
  void* rasterOutParam;
  int32_t m_repeatModeFlg;
  int32_t ht_image_info_num;
  int32_t ht_conv_info_num;
  BASE_INFO* p_base_info;
  IMAGE_INFO* p_image_info;
  CONV_INFO* p_conv_info;
  uint8_t headNo;     /* 0 for the only head, 1 to n for one of several */
  int32_t bandHeight; /* written by the module: the most lines per call, for the simple transform */
  char* errText;      /* written by the module: why the page can't start; empty when it can */
  int32_t errTextSize;
  QxhrLogger* log;
} NMIF_INIT_PARAM;

typedef struct NMIF_DO_PARAM {
  int32_t inkNum; /* line i starts at data + i * (size / inkNum) */
  int32_t inkOffset;
  uint8_t* data; /* null with bPageEnd 1: the end of the page */
  int32_t size;
  int32_t htLineNum;
  int32_t startLine;
  int32_t bPageEnd;
} NMIF_DO_PARAM;

QXHR_LAYOUT(sizeof(NMIF_INIT_PARAM), 128, 76);
QXHR_LAYOUT(offsetof(NMIF_INIT_PARAM, bandHeight), 100, 60);
QXHR_LAYOUT(sizeof(NMIF_DO_PARAM), 32, 28);

/* All return a result code; a null handle gives QXHR_ERR_PARAM. */
QXHR_EXPORT uint32_t NMIF_Initialize(void** handle, NMIF_INIT_PARAM* init);
QXHR_EXPORT uint32_t NMIF_DoNozzleMap(void* handle, NMIF_DO_PARAM* band);
QXHR_EXPORT uint32_t NMIF_MoveDown(void* handle, int32_t line_count, int32_t position);
QXHR_EXPORT uint32_t NMIF_Terminate(void* handle);
QXHR_EXPORT uint32_t NMIF_Flush(void* handle);

#endif
