/* The engine's whole surface for a host printer driver: result codes, page and band records, 28 functions.
   Plain C. A host needs this header, a settings file and the core library, nothing else;
   examples/print_page/print_page.cpp shows every step of a job. */
#ifndef QXHR_QXHR_H_
#define QXHR_QXHR_H_

#include <stddef.h>
#include <stdint.h>

#include "qxhr/export.h"

/* Main result codes: what the host receives. QXHR_GetErrDetails tells the rest. */
enum {
  QXHR_OK = 0,
  QXHR_ERR_CALL_ORDER = 0x01000000,        /* not allowed now */
  QXHR_ERR_BUFFER_SHORT = 0x02000000,      /* the needed count is written back */
  QXHR_ERR_PARAM_OUTRANGE = 0x03000000,    /* value or count outside its range */
  QXHR_ERR_PARAM_NOT_SUPPORT = 0x04000000, /* null handle or pointer, or not usable this way */
  QXHR_ERR_FILE_DATA = 0x05000000,         /* print-mode file with unusable contents */
  QXHR_ERR_FILE_OPEN = 0x06000000,
  QXHR_ERR_FILE_TYPE = 0x07000000, /* file or module of the wrong kind, or empty */
  QXHR_ERR_FILE_WRITE = 0x08000000,
  QXHR_ERR_MEMORY = 0x09000000,
  QXHR_ERR_PARAM = 0x0A000000,
  QXHR_ERR_RESOURCE = 0x0C000000,
  QXHR_ERR_OUTPUT = 0x0D000000, /* the host refused data, or a dump cannot be written */
  QXHR_ERR_INTERNAL = 0x7F000000
};

/* Spool types: what the host receives through its spool function. */
enum {
  QXHR_SPOOL_DEFAULT = -1,    /* as the settings file or the print modes say */
  QXHR_SPOOL_COMMANDS = 0,    /* printer commands: QxhrSpoolFunc */
  QXHR_SPOOL_STAGED = 1,      /* printer commands with a stage mark: QxhrStagedSpoolFunc */
  QXHR_SPOOL_INK_AMOUNTS = 2, /* ink amounts of every band: QxhrBandFunc */
  QXHR_SPOOL_HALFTONE = 3,    /* halftoned rows of every band: QxhrBandFunc; the first layer's of a print mode
                                 that prints in layers */
  QXHR_SPOOL_VSL3 = 5,        /* printer commands with the page's pixels: QxhrSpoolFunc */
  QXHR_SPOOL_DIRECT_6 = 6,    /* printer commands, between them halftoned rows as records: QxhrSpoolFunc */
  QXHR_SPOOL_DIRECT_7 = 7     /* the same with the rows alone: QxhrSpoolFunc */
};

/* IMAGE_INFO::data_type; the negative value means 16 bits per sample. CMYK and inks: 0 is no ink. A grey
   picture goes in as RGB whose three planes are the same memory (QXHR_BandOut2), or as inks, in amounts of
   the black one. */
enum {
  QXHR_DATA_RGB = 1,
  QXHR_DATA_CMYK = 2,
  QXHR_DATA_INKS = 3,
  QXHR_DATA_MONO = 4,     /* steers the printing of other images, isn't printed itself */
  QXHR_DATA_HALFTONED = 8 /* 1 or 2 bits per pixel: bytes_for_next_pixel is -1 or -2 */
};

/* Channel codes of images and ink codes of outputs; 200 to 3000 are single inks. */
enum {
  QXHR_CH_OBJECT_TYPES = 3, /* how each pixel's colour is printed; 0: like the others */
  QXHR_CH_CONVERSION = 17,
  QXHR_CH_MARKED_MONO = 18,
  QXHR_CH_RGB = 50,
  QXHR_CH_CMYK = 51,
  QXHR_CH_CMYK_EXTRA_BLACK = 52,
  QXHR_INKS_ALL = 100,
  QXHR_INKS_COLOUR = 101,
  QXHR_INKS_TINTED_WHITE = 102
};

typedef struct QxhrInstance QxhrInstance;

typedef struct OUTGROUP {
  int32_t out_ink_num;     /* 0 to 20; 0 means all inks */
  int32_t* p_out_ink_code; /* not null, also for all inks */
  int32_t use_conv_num;    /* 1 or more */
  int32_t* p_use_conv_index;
} OUTGROUP;

typedef struct CCC {
  int32_t image_index; /* an image whose channel code is QXHR_CH_CONVERSION */
  int32_t color_conv_index_value_num;
  int32_t* p_conv_info_index;
  int32_t* p_color_conv_ch_value;
} CCC;

typedef struct BASE_INFO {
  int32_t paper_size_id; /* papers are numbered by the printer's print-mode file */
  int32_t paper_size_x;  /* printer dots; 0: the engine writes the size of a paper that the file knows */
  int32_t paper_size_y;
  int32_t out_group_info_num; /* 0 to 3; 0 means one group of all inks */
  OUTGROUP* p_out_group_info;
  int32_t color_conv_ch_info_num;
  CCC* p_color_conv_ch_info;
} BASE_INFO;

typedef struct IMAGE_INFO {
  int32_t image_res_x; /* dots per inch */
  int32_t image_res_y;
  int32_t image_size_x; /* pixels; a picture larger than the paper isn't cut */
  int32_t image_size_y;
  int32_t data_type;
  int32_t data_ch_num; /* of the codes: 1 for RGB and CMYK, whose one code names all channels */
  int32_t* p_data_ch_code;
  /* From a channel's sample to its next one: 3 in 24-bit RGB, 1 in 8-bit planes. With 4 in RGB the fourth
     byte is the pixel's object type, not padding; 0 for none. */
  int32_t bytes_for_next_pixel;
} IMAGE_INFO;

typedef struct QXHR_CUSTOM_PARAM {
  int32_t id; /* public parameter identifier */
  int32_t num;
  int32_t* the_value;
} QXHR_CUSTOM_PARAM;

typedef struct CONV_INFO {
  int32_t image_index;
  int32_t out_ink_num; /* 1 or more; for all inks 1, with the code QXHR_INKS_ALL */
  int32_t* p_out_ink_code;
  int32_t color_reproduction; /* numbered by the print-mode file, too; each goes with a kind of image */
  int32_t custom_param_num;
  QXHR_CUSTOM_PARAM* p_custom_param;
} CONV_INFO;

typedef struct QxhrRect {
  int32_t left;
  int32_t top;
  int32_t right; /* exclusive, like bottom */
  int32_t bottom;
} QxhrRect;

typedef struct AREA_INFO {
  QxhrRect band_rect; /* in pixels of the image, not in printer dots */
  QxhrRect clip_rect; /* relative to the band; -1 anywhere means not clipped */
} AREA_INFO;

typedef struct BANDBMP_INFO {
  uint8_t* p_bits;             /* the pixel at the left and top of the band */
  int32_t bytes_for_next_line; /* too few print another picture; spool type 5 alone refuses them */
  int32_t area_info_index;
} BANDBMP_INFO;

typedef struct BANDBMP_INFO2 {
  uint8_t** pp_bits; /* one per channel, so BGR works too; RGB has a fourth, to object types or null */
  int32_t bytes_for_next_line;
  int32_t area_info_index;
} BANDBMP_INFO2;

/* One colour sample for QXHR_PrvGetIDFData1. */
typedef struct QXHR_IDF_INPUT {
  void* data;
  int32_t size;
} QXHR_IDF_INPUT;

QXHR_LAYOUT(sizeof(OUTGROUP), 32, 16);
QXHR_LAYOUT(sizeof(CCC), 24, 16);
QXHR_LAYOUT(sizeof(BASE_INFO), 40, 28);
QXHR_LAYOUT(offsetof(BASE_INFO, p_color_conv_ch_info), 32, 24);
QXHR_LAYOUT(sizeof(IMAGE_INFO), 40, 32);
QXHR_LAYOUT(sizeof(QXHR_CUSTOM_PARAM), 16, 12);
QXHR_LAYOUT(sizeof(CONV_INFO), 32, 24);
QXHR_LAYOUT(sizeof(AREA_INFO), 32, 32);
QXHR_LAYOUT(sizeof(BANDBMP_INFO), 16, 12);
QXHR_LAYOUT(sizeof(BANDBMP_INFO2), 16, 12);

/* Host functions. They return non-zero when they took the data, 0 to refuse it. From within them a host can
   read parameters, and set them unless the settings file asks for a spool buffer: then the function runs on
   another thread, beside the job. Anything else gives QXHR_ERR_CALL_ORDER. Such calls leave no details for
   QXHR_GetErrDetails, which tells of the call that they interrupt. */
typedef int32_t (*QxhrSpoolFunc)(void* user, const uint8_t* data, uint32_t length);

/* `stage`: 100 the job's commands, 200 repeat mode's, 210 a page's start, 220 the page's others, 221 dots. */
typedef int32_t (*QxhrStagedSpoolFunc)(void* user, const uint8_t* data, uint32_t length, int32_t stage);

/* Spool types 2 and 3: the rows of a band, once for each output group; `layer_number` is the group's.
   `pp_data[i]` is the first row of ink `p_ink_order[i]`, and each next one lies `bytes_for_next_line`
   further. The rectangle tells which part of the page they are. All this is the host's during the call only.

     Type 2: a byte a pixel, 255 for the most ink; the rectangle in pixels of the image.
     Type 3: 1 or 2 bits a dot, the leftmost in the highest bits; the rectangle in printer dots. */
typedef int32_t (*QxhrBandFunc)(void* user, uint8_t** pp_data, int32_t ink_num, const int32_t* p_ink_order,
                                const QxhrRect* p_data_rect, int32_t bit_per_pixel,
                                int32_t bytes_for_next_line, int32_t layer_number);

/* Spool types 6 and 7 send every line of the page, and of a line a row for each ink that the print-mode file
   lists, in its order; 1 or 2 bits a dot.

   Type 7: all rows have the same length, also the blank ones. The leftmost dot is in the highest bits.
   Type 6: one record a call: uint32 tag, uint32 count, data; little-endian. Layers are put together first.

     0x101         4 bytes: the number of the ink that the next records belong to
     0x201         words of a row of 1 bit a dot, the leftmost in bit 0
     0x401, 0x402  high and low bits of a row of 2 bits a dot, likewise

   Words come only where there are dots: a blank row is an ink's number alone. */

/* `spool_func` is one of the three types above, as the spool type says; it may be called from another thread
   when the settings file asks for a spool buffer. All functions return a main result code.

   The settings file has lines KEY=value. Paths that begin with ./ or ../ are seen from its folder.

     PM                  print-mode file: print modes, papers and parameters of the printer
     HT, HR              halftone module and its resource
     NM, MR              nozzle-mapping module and its resource
     CR                  the printer's commands; C3 for spool type 5, CD for 6, CU for 7
     AM, AR              ink module and its resource; without the two there is no ink estimate
     OR                  folder for logs; must exist. Every instance adds some, none is ever deleted
     IB                  folder for image dumps; must exist
     LogLevel            what is logged besides calls and failures: a sum of the bits in qxhr/logger.h
     DefSpoolType        spool type of hosts that name none
     HT_ThreadNum        threads that share the work
     NM_SpoolBufferSize  megabytes of the spool buffer; 0: none
     Time                timing log, written by QXHR_DeleteInstance; a path from the host's own folder

   The paths from PM to IB may be given for one spool type alone, with its number behind the key:
   PM5=./vsl3.pmi serves type 5, and PM the others.

   A process that is forked between two jobs can go on with the instance; within a job only without a spool
   buffer.

   Why no instance was created stands in the newest *ErrStrInfo.log of the log folder; for that folder see
   QXHR_GetErrDetails. */
QXHR_EXPORT uint32_t QXHR_CreateInstance(QxhrInstance** handle, const char* settings_path, void* spool_func,
                                         void* user);
QXHR_EXPORT uint32_t QXHR_CreateInstance2(QxhrInstance** handle, const char* settings_path,
                                          int32_t spool_func_type, void* spool_func, void* user);
QXHR_EXPORT uint32_t QXHR_DeleteInstance(QxhrInstance* handle);

/* StartJob; for every page StartPage, bands, EndPage; EndJob. Bands go down the page: lines above the end of
   the one before are left out without an error, lines that no band brings stay white. `terminate` is 1 at a
   page's normal end; 0 breaks it off and drops the bands that still wait in the spool buffer. On continuous
   paper the pages before it come out whole all the same. When EndPage fails, a second call ends the page. */
QXHR_EXPORT uint32_t QXHR_StartJob(QxhrInstance* handle);
QXHR_EXPORT uint32_t QXHR_EndJob(QxhrInstance* handle);
QXHR_EXPORT uint32_t QXHR_StartPage(QxhrInstance* handle, BASE_INFO* base_info, int32_t image_info_num,
                                    IMAGE_INFO* image_info, int32_t conv_info_num, CONV_INFO* conv_info);
QXHR_EXPORT uint32_t QXHR_EndPage(QxhrInstance* handle, int32_t terminate);

/* A band brings one bitmap for each image of the page, in their order. */
QXHR_EXPORT uint32_t QXHR_BandOut(QxhrInstance* handle, int32_t area_info_num, AREA_INFO* p_area_info,
                                  int32_t bandbmp_info_num, BANDBMP_INFO* p_bandbmp_info);
QXHR_EXPORT uint32_t QXHR_BandOut2(QxhrInstance* handle, int32_t area_info_num, AREA_INFO* p_area_info,
                                   int32_t bandbmp_info_num, BANDBMP_INFO2* p_bandbmp_info, int32_t reserved);
QXHR_EXPORT uint32_t QXHR_HtBandOutIA(QxhrInstance* handle, int32_t area_info_num, AREA_INFO* p_area_info,
                                      int32_t bandbmp_info_num, BANDBMP_INFO2* p_bandbmp_info,
                                      int32_t reserved);

/* Within a job, between pages: StartRepeatMode; pages, with DoRepeat before each but the first;
   EndRepeatMode. */
QXHR_EXPORT uint32_t QXHR_StartRepeatMode(QxhrInstance* handle);
QXHR_EXPORT uint32_t QXHR_DoRepeat(QxhrInstance* handle);
QXHR_EXPORT uint32_t QXHR_EndRepeatMode(QxhrInstance* handle);

/* Parameters by public identifier; counts are elements. A null buffer asks for the count. Nothing can be
   set while a page is open. The identifiers come with the printer; on the sample printer:

     102  the print mode, one of those that QXHR_EnumPmIndex tells
     309  1 for continuous paper, which goes on behind a page; 0 for sheets
     307  3 for a roll: interleaving print modes need it, too, for pages that go on

   A calibration is for RGB or for CMYK: a page with a picture of the other kind can't start. */
QXHR_EXPORT uint32_t QXHR_GetValue(QxhrInstance* handle, int32_t param_id, void* p_value,
                                   int32_t* p_value_num);
QXHR_EXPORT uint32_t QXHR_SetValue(QxhrInstance* handle, int32_t param_id, void* p_value, int32_t value_num);
QXHR_EXPORT uint32_t QXHR_EnumPmIndex(QxhrInstance* handle, int32_t* p_pm_index, int32_t* p_data_num);
QXHR_EXPORT uint32_t QXHR_EnumPmInfoID(QxhrInstance* handle, int32_t* p_param_id, int32_t* p_data_num);
QXHR_EXPORT uint32_t QXHR_GetPmInfoValue(QxhrInstance* handle, int32_t pmindex, int32_t param_id,
                                         int32_t* p_value, int32_t* p_data_num);

/* Component, detail and text of the last call's failure; the text belongs to the instance. There is none
   without a log folder: OR in the settings file, or /tmp/qxhrlog when only the user can write there. Some
   failures, such as calls at the wrong time, never have one. Band calls with a null array leave what the call
   before them left.

   With origin 0x00100000, the halftone module, and a text that gives no reason, the detail does:

     60004  the image is of a kind that isn't printed by itself: monochrome ones only steer others. Or it
            brings single inks in twice the printer's resolution, which RGB and CMYK alone may have
     60005  no colour table for the image; mostly its color_reproduction is for another kind, as for RGB
            when the image is CMYK */
QXHR_EXPORT uint32_t QXHR_GetErrDetails(QxhrInstance* handle, int32_t* origin, int32_t* detail, char** text);

/* For the printer's own utilities. The misspelt name is the contract. */
QXHR_EXPORT uint32_t QXHR_PrvPrepareReqResource(QxhrInstance* handle);
QXHR_EXPORT uint32_t QXHR_PrvReqResourece(QxhrInstance* handle, int32_t request, void* buffer, void* result);
QXHR_EXPORT uint32_t QXHR_PrvGetValue(QxhrInstance* handle, int32_t param_id, void* p_value,
                                      int32_t* p_value_num);
QXHR_EXPORT uint32_t QXHR_PrvSetValue(QxhrInstance* handle, int32_t param_id, void* p_value,
                                      int32_t value_num);
QXHR_EXPORT uint32_t QXHR_PrvGetIDFData1(QxhrInstance* handle, void** output, QXHR_IDF_INPUT* input);
QXHR_EXPORT uint32_t QXHR_PrvGetIDFData2(QxhrInstance* handle, int32_t* dg_lut0, int32_t* dg_lut255,
                                         int32_t* dg_sml0, int32_t* dg_sml255);

/* Not supported by this engine: always QXHR_ERR_PARAM_NOT_SUPPORT. No argument is read. */
QXHR_EXPORT uint32_t QXHR_SetOutputBufferIA(QxhrInstance* handle, ...);
QXHR_EXPORT uint32_t QXHR_NozzleDataOutIA(QxhrInstance* handle, ...);
QXHR_EXPORT uint32_t QXHR_GetNozzleNoIA(QxhrInstance* handle, ...);

#endif
