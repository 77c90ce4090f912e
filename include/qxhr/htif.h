/* What the core and the halftone module hand each other: three records and 26 functions. */
#ifndef QXHR_HTIF_H_
#define QXHR_HTIF_H_

#include "qxhr/logger.h"
#include "qxhr/params.h"
#include "qxhr/qxhr.h"

enum {
  kHtModeInkAmounts = 1, /* 8 bits a sample, no resolution conversion */
  kHtModeHalftone = 3,
  kHtModeConversionInks = 0x10000001 /* like 1, laid out by the conversion's own inks */
};

/* The callbacks and their contexts stay good until HTIF_Terminate, all else for the call alone. */
typedef struct HTIF_INIT_PARAM {
  void* m_getValueParam;
  ParamGetValueFunc m_getValueFunc;
  int32_t unread[6]; /* the core writes 0, -1, -1, -1, -1, 0 */
  int32_t ht_image_info_num;
  int32_t ht_conv_info_num;
  BASE_INFO* p_base_info;
  IMAGE_INFO* p_image_info;
  CONV_INFO* p_conv_info;
  int32_t ht_conv_index; /* the conversion that this module instance serves */
  int32_t color_conv_ch_info_num;
  CCC* p_color_conv_ch_info;
  int32_t ht_input_img_is_white;
  int32_t cmm_subtype_proper;
  char* err_text; /* the calling thread's 2,048 bytes; the module does not read it */
  QxhrLogger* log;
  int32_t ht_mode;
  int32_t stacked_mode; /* 1 makes an object for printing in layers; one that exists keeps its kind */
  int32_t unread2[2];
  void* m_setValueParam;
  ParamSetValueFunc m_setValueFunc;
  int32_t alt_output_type;
  int32_t layer_level; /* below the next value the object leaves ink limits and ink layers to others */
  int32_t layer_level_min;
  uint8_t slut_engine_enable;     /* in layers: 1 makes the tables of HTIF_GetSlut */
  uint8_t halftone_engine_enable; /* in layers: 0 makes an object that passes bands over */
  int32_t switch_image_max;
  int32_t* p_layer_table_flag;
} HTIF_INIT_PARAM;

/* Printing in layers. One object (kHtModeConversionInks) makes ink amounts of the host's lines, two at a
   time; one object a layer (kHtModeHalftone) makes dots of these. W is the image's width, n the number of
   inks in kParamHalftoneInInksetAll.

   HTIF_DoConvertColor writes a byte a column, line l of ink k at (2k + l) * W of outputData. Inks that the
   conversion lacks stay 0. In the record it leaves what belongs to the lines: keptLines, intentLines and
   cccLines. An odd last line waits for the next band; at the page's end HTIF_RemaindStacked gives it, with
   stackedFlag 1 and bpl 0.

   HTIF_DoHalftone of each layer takes a copy of this record. Its image has the n inks, a plane each. The core
   sets inputLines[l * n + k] to the amounts, inputChNum to n, bpl to W, yExpand to 1 and clipRect to {left,
   vPos, right, vPos + lines}, wide enough for both lines.

   The core lends work buffers for 2 lines, of the sizes that the module tells: HTIF_GetCCCBufferSize for each
   conversion channel and switching image, and one input buffer more for the layers. They lie still as long as
   the page lasts, because the line that waits lies there. */
typedef struct HTIF_DO_PARAM {
  uint8_t* inputData[20];
  int32_t inputChNum;
  int32_t bpl; /* 0: the band carries no lines */
  int32_t h_data_size;
  uint8_t* intentData;
  uint32_t intentBpl;
  int32_t intentPixelBytes;
  int32_t width;
  int32_t height;
  int32_t xOffset;
  int32_t yOffset;
  int32_t yExpand; /* percent, 100 for none; in layers a factor, 1 for none */
  QxhrRect clipRect;
  int32_t cccNum;
  int32_t ccc_yOffset;
  BANDBMP_INFO2* cccSource;
  uint8_t* inputBuffer;
  int32_t inputBufferSize;
  uint8_t* cccBuffer;
  int32_t cccBufferSize;
  uint8_t* intentBuffer;
  int32_t intentBufferSize;
  uint8_t* inputLines[40];
  uint8_t* intentLines[2]; /* object types, a byte a column; null: none */
  uint8_t* cccLines[20];   /* line l of plane j at 2j + l; first the conversion channels; null: none */
  int32_t core1[5];        /* words that only the core uses */
  int32_t keptLines;       /* lines that a conversion has left here, or keeps; 0: lines come from inputData */
  int32_t core2;
  int32_t stackedFlag; /* 1: an odd line does not wait */
  int32_t core3[2];
  int32_t switch_yOffset;
  int32_t switchSourceNum;
  BANDBMP_INFO2* switchSource;
} HTIF_DO_PARAM;

typedef struct HTIF_DO_OUTPUT {
  uint8_t* outputData; /* row (line l, ink k) at k * inkOffset + l * output line bytes */
  int32_t bufferHeight;
  int32_t outputLineNum; /* lines written by this call */
  int32_t outputHeadNum;
  int32_t outputLineSize; /* bytes of one line over all inks */
  int32_t vPos;
  int32_t inkNum;
  int32_t inkCode[20];
  int32_t inkOffset;
  uint8_t* outputRow[40]; /* row (l, k) at l * inkNum + k */
} HTIF_DO_OUTPUT;

/* Every count byte in a word of its own; no operation reads it beyond the traces. */
typedef struct HTIF_SWITCH_POS {
  uint32_t num[4];
  uint32_t entries[][4];
} HTIF_SWITCH_POS;

QXHR_LAYOUT(sizeof(HTIF_INIT_PARAM), 176, 128);
QXHR_LAYOUT(offsetof(HTIF_INIT_PARAM, ht_mode), 112, 80);
QXHR_LAYOUT(offsetof(HTIF_INIT_PARAM, slut_engine_enable), 156, 116);
QXHR_LAYOUT(sizeof(HTIF_DO_PARAM), 848, 476);
QXHR_LAYOUT(offsetof(HTIF_DO_PARAM, clipRect), 212, 124);
QXHR_LAYOUT(offsetof(HTIF_DO_PARAM, inputLines), 296, 176);
QXHR_LAYOUT(offsetof(HTIF_DO_PARAM, keptLines), 812, 444);
QXHR_LAYOUT(offsetof(HTIF_DO_PARAM, switchSource), 840, 472);
QXHR_LAYOUT(sizeof(HTIF_DO_OUTPUT), 440, 272);
QXHR_LAYOUT(offsetof(HTIF_DO_OUTPUT, outputRow), 120, 112);

/* All return a result code. A null handle gives QXHR_ERR_PARAM, but HTIF_EndPage QXHR_ERR_MEMORY and
   HTIF_Terminate 0. */
QXHR_EXPORT uint32_t HTIF_Initialize(void** handle, HTIF_INIT_PARAM* init);
QXHR_EXPORT uint32_t HTIF_GetInkBufferSize(void* handle, uint32_t* size, int32_t line, int32_t useInkNum);
QXHR_EXPORT uint32_t HTIF_GetOutputBufferSize(void* handle, uint32_t* size, int32_t line, int32_t useInkNum);
QXHR_EXPORT uint32_t HTIF_StartPage(void* handle, HTIF_SWITCH_POS* positions);
QXHR_EXPORT uint32_t HTIF_GetVPosition(void* handle, int32_t* vPosition);
QXHR_EXPORT uint32_t HTIF_SetVPosition(void* handle, int32_t vPosition);
QXHR_EXPORT uint32_t HTIF_GetUnprocessedLineNum(void* handle, uint32_t* num);
QXHR_EXPORT uint32_t HTIF_DoConvertColor(void* handle, HTIF_DO_PARAM* band, HTIF_DO_OUTPUT* output);
QXHR_EXPORT uint32_t HTIF_DoHalftone(void* handle, HTIF_DO_PARAM* band, HTIF_DO_OUTPUT* output);
QXHR_EXPORT uint32_t HTIF_RemaindNormal(void* handle, HTIF_DO_OUTPUT* output);
QXHR_EXPORT uint32_t HTIF_EndPage(void* handle);
QXHR_EXPORT uint32_t HTIF_Terminate(void* handle);
QXHR_EXPORT uint32_t HTIF_ReInitCheck(void* handle, HTIF_INIT_PARAM* init, uint32_t* need);
QXHR_EXPORT uint32_t HTIF_GetOutBufSizeInHtBuf(void* handle, uint32_t* size, uint32_t* lines);
QXHR_EXPORT uint32_t HTIF_GetDoubleGamma(void* handle, int32_t count, int32_t* pDblg0, int32_t* pDblg255);
QXHR_EXPORT uint32_t HTIF_GetProcessLine(void* handle, uint32_t* lineNum);
QXHR_EXPORT uint32_t HTIF_GetInkOrder(void* handle, uint32_t* inkNum, uint8_t** inkOrder);
QXHR_EXPORT uint32_t HTIF_GetMsshtInfo(void* handle, uint32_t* mssht, uint32_t* headNum);
QXHR_EXPORT uint32_t HTIF_RemaindStacked(void* handle, HTIF_DO_PARAM* band, HTIF_DO_OUTPUT* output);
QXHR_EXPORT uint32_t HTIF_GetInputBufferSize(void* handle, uint32_t* size, uint32_t line);
QXHR_EXPORT uint32_t HTIF_GetIntentBufferSize(void* handle, uint32_t* size, uint32_t line);
QXHR_EXPORT uint32_t HTIF_GetCCCBufferSize(void* handle, uint32_t* size, uint32_t line);
QXHR_EXPORT uint32_t HTIF_GetInputBufferExpansion(void* handle, uint32_t* expansion);
/* The tables that a printer halftones by, valid until the object's next HTIF_Initialize or HTIF_Terminate.
   An object without them answers 1160001, which is no result code. */
QXHR_EXPORT uint32_t HTIF_GetSlut(void* handle, uint32_t* size, void** slut);
QXHR_EXPORT uint32_t HTIF_GetColorConvertData(void* handle, uint8_t* inkValues, void* sample);
QXHR_EXPORT uint32_t HTIF_GetDoubleGammaOrg(void* handle, int32_t* dgLut0, int32_t* dgLut255, int32_t* pDblg0,
                                            int32_t* pDblg255, int32_t count);

#endif
