/* All of this is contract, although pages use little of it: nothing goes for want of a caller.

   The colour-management engine as its callers see it: profiles are opened, a transform is built from them, a
   pixel transform ties it to a buffer's layout, rows are translated. Objects are released in reverse order; a
   transform needs its profiles only while it is built. One object serves one thread at a time. Nothing is
   logged: every function answers 0 or one of the codes below. */
#ifndef QXHR_ICC_CMM_H_
#define QXHR_ICC_CMM_H_

#include <stdint.h>

#include "qxhr/export.h"

enum {
  CMM_ERR_PROFILE = -1000,  /* not a usable profile, or one without the tags that a direction needs */
  CMM_ERR_CLASS = -1200,    /* device class or colour space that isn't supported there */
  CMM_ERR_FILE = -1400,     /* cannot be opened or read */
  CMM_ERR_CURVE = -1600,    /* unknown curve function */
  CMM_ERR_MEMORY = -2000,   /* also for tables that are larger than the engine makes */
  CMM_ERR_PARAM = -2400,    /* argument out of range; no row for this transform */
  CMM_ERR_FORMAT = -2600,   /* buffer format of another colour space */
  CMM_ERR_GEOMETRY = -2900, /* samples, pixels or rows out of range */
  CMM_ERR_OTHER = -3000
};

typedef struct CMM_PROFILE CMM_PROFILE;
typedef struct CMM_PIXEL_TRANSFORM CMM_PIXEL_TRANSFORM;
typedef struct CMM_CURVE_SET CMM_CURVE_SET;

enum { CMM_SOURCE_MEMORY = 0, CMM_SOURCE_FILE = 1 };

typedef struct CMM_PROFILE_SOURCE {
  int32_t kind;
  const void* pointer; /* the profile's first byte, or a path that ends with NUL */
  int32_t size;        /* bytes in memory */
} CMM_PROFILE_SOURCE;

enum {
  CMM_INTENT_PERCEPTUAL = 0,
  CMM_INTENT_RELATIVE = 1,
  CMM_INTENT_SATURATION = 2,
  CMM_INTENT_ABSOLUTE = 3
};

typedef struct CMM_PROFILE_REF {
  CMM_PROFILE* profile;
  int32_t intent;
} CMM_PROFILE_REF;

enum {
  CMM_OPTION_BLACK_POINT = 0x1,
  CMM_OPTION_BLACK = 0x2,      /* two CMYK profiles: black is rebuilt by the combine mode */
  CMM_OPTION_INK_LIMIT = 0x4,  /* the ink limits hold for CMYK output */
  CMM_OPTION_KEEP_GREYS = 0x8, /* RGB tables aren't neutralised; tetrahedral rows at qualities 2 and 4 */
  CMM_OPTION_PURE_CYAN = 0x10, /* two CMYK profiles: pure inks stay pure */
  CMM_OPTION_PURE_MAGENTA = 0x20,
  CMM_OPTION_PURE_YELLOW = 0x40,
  CMM_OPTION_GAMUT_CHECK = 0x100, /* one grey byte a pixel: the colour's distance after a round trip */
  CMM_OPTION_INPUT_CURVES = 0x200,
  CMM_OPTION_OUTPUT_CURVES = 0x400,
  CMM_OPTION_LAB = 0x1000,         /* with one of the next two: the connection space is shown as Lab */
  CMM_OPTION_TO_PCS = 0x1000000,   /* one profile, device to connection space */
  CMM_OPTION_FROM_PCS = 0x2000000, /* one profile, connection space to device */

  CMM_OPTION_ONE_SIDED = CMM_OPTION_TO_PCS | CMM_OPTION_FROM_PCS,
  CMM_OPTION_FOUR_INK =
      CMM_OPTION_BLACK | CMM_OPTION_PURE_CYAN | CMM_OPTION_PURE_MAGENTA | CMM_OPTION_PURE_YELLOW
};

typedef struct CMM_TRANSFORM_OPTIONS {
  int32_t flags;
  int32_t inkLimits[5]; /* percent: four output channels, then their total */
  int32_t combineMode;  /* 1: black becomes a ramp that replaces grey; else it keeps its lightness */
  int32_t threshold;    /* gamut check: above it 255, else 0; -1 leaves the distance */
  int32_t reserved;
} CMM_TRANSFORM_OPTIONS;

/* What a caller sees of a transform. It releases these five itself, and clears them, before it deletes the
   transform. */
typedef struct CMM_TRANSFORM {
  struct CMM_TRANSFORM* outputToPcs; /* the three of two joined CMYK profiles, else null */
  struct CMM_TRANSFORM* exactOutputToPcs;
  struct CMM_TRANSFORM* exactLink;
  CMM_CURVE_SET* inputCurves; /* null unless the options ask for them */
  CMM_CURVE_SET* outputCurves;
} CMM_TRANSFORM;

typedef struct CMM_BUFFER_FORMAT {
  int32_t pixels; /* a row */
  int32_t rows;
  int32_t inputStride; /* bytes */
  int32_t outputStride;
  int32_t inputFormat;  /* codes of colour_spaces.cpp */
  int32_t inputSamples; /* a pixel */
  int32_t outputFormat;
  int32_t outputSamples;
} CMM_BUFFER_FORMAT;

enum {
  CMM_PIXEL_NOISE = 0x1, /* 8-bit output is rounded with noise */
  CMM_PIXEL_RESERVED = 0x2,
  CMM_PIXEL_INPUT_CURVES = 0x200, /* the transform's curve sets are applied */
  CMM_PIXEL_OUTPUT_CURVES = 0x400,
  /* From Lab to CMYK through a CMYK-to-Lab transform: the least black that gives the colour, or what comes
     near it. Searches for every colour, some 0.1 ms each. */
  CMM_PIXEL_BACKWARDS = 0x1000
};

QXHR_EXPORT int32_t CMM_OpenProfile(const CMM_PROFILE_SOURCE* source, CMM_PROFILE_REF* ref);
QXHR_EXPORT int32_t CMM_CloseProfile(CMM_PROFILE* profile);
/* One to five profiles. `quality`: 0 coarse, 1 normal, 2 high, 3 exact (every pixel runs through all stages),
   4 highest. Intent 3 of a single profile becomes 1 in `refs`; a gamut check clears the other flags in
   `options`. After a failure `out` is null, unless two CMYK profiles could not be joined: then the caller
   deletes it. */
QXHR_EXPORT int32_t CMM_CreateTransform(CMM_PROFILE_REF* refs, int32_t count, int32_t quality,
                                        CMM_TRANSFORM_OPTIONS* options, CMM_TRANSFORM** out);
QXHR_EXPORT int32_t CMM_CheckTransformOptions(CMM_TRANSFORM_OPTIONS* options);
/* The transform must outlive the pixel transform. */
QXHR_EXPORT int32_t CMM_CreatePixelTransform(CMM_TRANSFORM* transform, const CMM_BUFFER_FORMAT* format,
                                             int32_t flags, CMM_PIXEL_TRANSFORM** out);
/* In place only when both sides have samples of the same width. */
QXHR_EXPORT int32_t CMM_TranslateBuffers(CMM_PIXEL_TRANSFORM* pixels, int32_t rows, const void* input,
                                         void* output);
QXHR_EXPORT int32_t CMM_DeletePixelTransform(CMM_PIXEL_TRANSFORM* pixels);
QXHR_EXPORT int32_t CMM_DeleteTransform(CMM_TRANSFORM* transform);
QXHR_EXPORT int32_t CMM_FreeCurveSet(CMM_CURVE_SET* curves);

#endif
