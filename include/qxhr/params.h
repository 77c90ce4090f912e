/* Not for hosts, whose numbers come with the printer: the core's own identifiers of parameters, by name.
   Page x 256 + index. */
#ifndef QXHR_PARAMS_H_
#define QXHR_PARAMS_H_

#include <stdint.h>

/* Type codes of parameter values; negative ones are arrays. */
enum ParamType {
  kParamSint32 = 1,
  kParamBool = 2, /* an int32 0 or 1, reported with element size 1 */
  kParamSint16 = 5,
  kParamSint64 = 6,
  kParamDouble = 7,
  kParamSint32Array = -1,
  kParamUint08Array = -3,
  kParamString = -4,
  kParamSint16Array = -5,
  kParamSint64Array = -6,
  kParamDoubleArray = -7
};

/* Internal identifiers, in numeric order. "HT" and "NM" are the halftone and the nozzle-mapping module.
   kEntries in core/params/param_table.cpp tells how many a page holds: page 6 ends at 1670. No instance can
   be created where the print-mode file defines one behind them. */
enum ParamId {
  /* page 1: the instance, its files and its limits */
  kParamReinitialise = 257, /* writing a non-zero value rebuilds the parameter table; never stored */
  kParamPrintModeIndex = 258,
  kParamPrintModeCount = 259,
  kParamIdBound = 260,
  kParamSettingsFolder = 261,
  kParamPrintModeFile = 262,
  kParamHalftoneModule = 263,
  kParamHalftoneResource = 264,
  kParamNozzleMapModule = 265,
  kParamNozzleMapResource = 266,
  kParamPathUc = 267, /* paths that no library of this system opens carry their settings key */
  kParamCommandResource = 268,
  kParamLogRoot = 269,
  kParamLogLevel = 270,         /* bits of QxhrLogger::flags */
  kParamUseLayerSettings = 277, /* non-zero: layer settings are loaded for the page */
  kParamImageInfoMax = 278,
  kParamConvInfoMax = 279,
  kParamOutGroupInfoMax = 280,
  kParamConvChannelInfoMax = 281, /* CCC records */
  kParamAreaInfoMax = 282,
  kParamBandBitmapMax = 283,
  kParamSupportedInkCodes = 284,
  kParamSupportedDataTypes = 285,
  kParamSupportedChannelCounts = 286,
  kParamSupportedChannelCodes = 287,
  kParamRepeatSupported = 288,
  kParamThreadCount = 289,
  kParamPathYs = 290,
  kParamPathYr = 291,
  kParamPathSl = 292,
  kParamPathSr = 293,
  kParamPathTm = 294,
  kParamPathTr = 295,
  kParamSupportedResolutions = 297, /* pairs x, y. List those alone whose scale to the printer's is a whole
                                       number of tenths: it is cut, and 720 dpi get 4 % too narrow on 1200 */
  kParamSupportedDataTypes2 = 298,  /* may be absent */
  kParamImageDumpRoot = 299,        /* its presence turns the image dumps on */
  kParamSpoolBufferSize = 300,      /* megabytes; 0: no callback thread */
  kParamCoreVersionNumber = 301,
  kParamCoreVersion = 302, /* text */
  kParamAllowedSpoolTypes = 303,
  kParamSpoolType = 308,
  kParamInkFilterMode = 309, /* 21847: spool type 7 sends only the inks that the page uses */
  kParamInkModule = 312,
  kParamInkResource = 313,
  kParamNozzleMapEngine = 314, /* 1: interleaving core job, any other value: simple transform */
  kParamMergeOutputGroups = 315,

  /* page 2: the page description's units and the inks it names */
  kParamPageResX = 512, /* page units per inch */
  kParamPageResY = 513,
  kParamTopMargin = 515, /* page units, like the other margins */
  kParamInksetCmyk = 516,
  kParamInksetRgb = 517,
  kParamSourceInksetAll = 518, /* up to 20 codes, negative ones unused: reads filter them */
  kParamSourceInksetColor = 519,
  kParamImageResX = 526, /* of the page's first image */
  kParamImageResY = 527,
  kParamBottomMargin = 528, /* as a public identifier, 528 means kParamPrintInksetAll */
  kParamLeftMargin = 529,
  kParamRightMargin = 530,
  kParamLayerInkCodes = 531, /* absent or empty: kParamSourceInksetColor */
  kParamAllSourceInksPresent = 532,

  /* page 3: the printer and the paper */
  kParamPrintResX = 770, /* dots per inch */
  kParamPrintResY = 771,
  kParamPrintBidirectional = 774,
  kParamPaperSourceKind = 775, /* 3 overrides kParamPaperSource */
  kParamBannerMode = 777,      /* 0 to 2; non-zero: the paper goes on between pages */
  kParamPaperSizeId = 783,
  kParamPaperWidth = 784, /* page units */
  kParamPaperHeight = 785,
  kParamPrintInksetAll = 786, /* the printer's ink codes; up to 20, negative ones unused */
  kParamPrintInksetColor = 787,
  kParamPrintInksetTintedWhite = 789,
  kParamOutGroupCount = 791, /* output groups (layers) of the page */
  kParamFirstLayerDone = 795,
  kParamPathJm = 811,
  kParamNozzleMapForm = 814,       /* one byte: form of the simple transform */
  kParamPrintInkDropletSize = 815, /* one or three values an ink, as the bits per pixel say */
  kParamPrintUnit = 816,
  kParamPrintableWidth = 817, /* paper less margins */
  kParamPrintableHeight = 818,
  kParamLayer1Percent = 820,   /* layer types 1 and 2 */
  kParamLayerInputCount = 828, /* changes nothing: every layer gets its input */
  kParamOutputResX = 829,      /* absent or 0: kParamPrintResX */
  kParamOutputResY = 830,
  kParamModeSpoolTypes = 833, /* only in print modes: the spool types that the mode supports */
  kParamGeometricAllowed = 835,
  kParamSpotColorMode = 836,  /* non-zero: spool type 5 merges the band's layers into six-byte pixels */
  kParamInkPlanes16Bit = 837, /* non-zero: spool type 5 sends a colour table for ink planes, too */
  kParamNozzleMapResourceId = 838,
  kParamBandOffsetOn = 839, /* these four together extend the page image downwards */
  kParamBandOffsetMode = 840,
  kParamBandOffsetHeight = 843, /* in units of kParamBandOffsetRes */
  kParamBandOffsetRes = 844,
  kParamLayer3Percent = 845,
  kParamLayer1Level = 846,
  kParamLayer3Level = 847,
  kParamPaperSource = 849,
  kParamLayer5Percent = 851,
  kParamLayer5Level = 852,
  kParamLayer4Percent = 853,
  kParamLayer4Level = 854,
  kParamLayerInks = 855, /* one ink code a layer; also the extra output inks */
  kParamLayer6Percent = 856,
  kParamLayer6Level = 857,
  kParamLayer2Percent = 858, /* layers of type 2 take kParamLayer1Percent */
  kParamHeadOffsets = 863,   /* one an ink, for the simple transform */
  kParamLayerTypes = 864,    /* one a layer of kParamLayerInks */

  /* page 4: options of the job */
  kParamSecondPrintModeFolder = 1042, /* also the folder of the halftone module's added resources */
  kParamDotRatioStep = 1043,          /* dot-count ratios are multiplied by this value + 1 */
  kParamLayerOrder = 1044,            /* non-zero: the layers of several groups print in reverse order */
  kParamLutOutputType = 1046,         /* absent: kParamInksetMode */
  kParamPrintWidth = 1065,            /* page units; scales dot counts */
  kParamPrintHeight = 1066,
  kParamJobData1 = 1072, /* record 1 of kParamJobData */
  kParamJobData2 = 1076, /* record 2 of it, or its two parts joined */
  kParamJobData2PartA = 1077,
  kParamJobData2PartB = 1078,
  kParamGeometric = 1079, /* may be switched on only while kParamGeometricAllowed is non-zero */
  kParamGeometricTargetResX = 1080,
  kParamGeometricTargetResY = 1081,
  kParamGeometricBlurSize = 1083,
  kParamGeometricBlurSigma = 1084,

  /* page 5: texts and results of the job */
  kParamJobTextFirst = 1280, /* texts from here to kParamJobTextLast are cut to their longest length */
  kParamMakerName = 1282,
  kParamJobTextLast = 1285,
  kParamDotCountMode = 1295,     /* 0 print, 1 print and count, 2 count only */
  kParamJobDotCountValue = 1296, /* uint64 an ink, or three an ink, in a byte array */
  kParamJobData = 1297,
  kParamJobInkAmountCalcMode = 1299, /* 1 or 2 turns the calculation on; written to kParamDotCountMode too */
  kParamJobInkAmountSkipPixel = 1300,
  kParamJobInkAmountData = 1301, /* int32 an ink */
  kParamJobName = 1302,
  kParamDotCountRatios = 1303,
  kParamDotCountDivisor = 1304,
  kParamJobRawDotCount = 1305,     /* of the page so far, before scaling */
  kParamInkAmountKeepPages = 1307, /* above 1: amounts accumulate over pages */
  kParamJobInkOrder = 1311,        /* unreadable: kParamSourceInksetAll */
  kParamInkModuleInkOrder = 1317,
  kParamInkModuleAmountIndex = 1318, /* position in kParamJobInkAmountData of each of the module's amounts */

  /* page 6: halftoning and colour */
  kParamHalftoneType = 1536,
  kParamBrightness = 1537,
  kParamContrast = 1538,
  kParamSaturation = 1539,
  kParamRedStrength = 1540,
  kParamGreenStrength = 1541,
  kParamBlueStrength = 1542,
  kParamGamma = 1543,
  kParamPrinterIdBlock = 1549,
  kParamCalibrationTableFile = 1550,
  kParamCalibrationTableData = 1551,
  kParamSecondTableFile = 1552,
  kParamSecondTableData = 1553,
  kParamInkValues = 1555, /* 1/1024 an ink position: 1024 is 100 % */
  kParamMediaType = 1559,
  kParamLayerSubtypeBase = 1560,
  kParamHalftoneResX = 1566, /* of the halftoned rows */
  kParamHalftoneResY = 1567,
  kParamHalftoneBitsPerColor = 1568, /* 1 or 2 */
  kParamOutputType = 1569,           /* ink-set identifier of the halftone engine */
  kParamModeColorReproductions = 1570,
  kParamLayerSubtypeCycle = 1571,
  kParamWhiteInkValues = 1572, /* 1/1024; scales kParamInkValues where white input means ink */
  kParamInputTypeCmyk = 1573,  /* the halftone engine's input types */
  kParamInputTypeRgb4 = 1574,
  kParamInputTypeRgb = 1575,
  kParamInputTypeInks = 1577,
  kParamLayerSubtypeShift = 1583, /* bits */
  kParamLayerCounter = 1584,
  kParamCalibrationTable = 1585,
  kParamSecondTable = 1586,
  kParamSpotColorTable = 1587,
  kParamInkPercents = 1591,      /* percent an ink position: mirrors kParamInkValues */
  kParamColorInksPercent = 1592, /* mean over kParamPrintInksetColor */
  kParamInk218Percent = 1593,
  kParamInk219Percent = 1594,
  kParamHalftoneInInksetAll = 1595,
  kParamHalftoneOutInksetAll = 1596,
  kParamLutAdjust = 1597, /* 1: the values up to 1607 adjust the colour tables */
  kParamLutReductionRate = 1598,
  kParamLutReductionWhiteMin = 1599,
  kParamLutWhiteMax = 1600,
  kParamLutWhiteMin = 1601,
  kParamLutRate = 1602,
  kParamLutDimension = 1603,
  kParamLutTargetColor = 1604,
  kParamLutRangeColor = 1605,
  kParamLutReductionColorIndex = 1606,
  kParamLutReductionWhiteIndex = 1607,
  kParamStackedLayerCount = 1610, /* above 0: stacked printing */
  kParamCalibration = 1612,       /* bytes */
  kParamCalibrationKind = 1613,
  kParamEditTables1 = 1616, /* resource ids of the colour tables to edit */
  kParamEditTables2 = 1617,
  kParamEditTables3 = 1618,
  kParamEditInkKind = 1619,
  kParamMediaProfile = 1622, /* ICC profile, bytes */
  kParamCalibrationMatches = 1623,
  kParamInkOrder = 1626,   /* bytes; written by HT */
  kParamEditRecord = 1627, /* written by HT; the core frees what it holds when the table is rebuilt */
  kParamInkLimitPercent = 1628,
  kParamColorControl1 = 1631,
  kParamSpecialInkCodes = 1632,
  kParamColorControl2 = 1633,
  kParamInkAdjustPercents = 1635,
  kParamAltMediaType = 1641,
  kParamSecondCmmSubtype = 1642,
  kParamInkValueSources = 1643,
  kParamInkValueSwitches = 1644,
  kParamHeadCount = 1645,       /* absent: kParamStackedLayerCount */
  kParamSwitchPositions = 1655, /* stored as bytes, counted by the host in 4-byte units */
  kParamColorReproduction = 1660,
  kParamFixedInks = 1661, /* ink codes that are set again after every change of the ink values */
  kParamInkLimitRecord = 1662,
  kParamInkLimitFactors = 1663,
  kParamInkLayerTable = 1664,
  kParamInkLimitPeak = 1665, /* the page's largest reduced ink sum */
  kParamInkValueMax = 1666,
  kParamInkValueSubtrahend = 1667,

  /* page 9: what the page's command sequences are filled from */
  kParamNozzleMapByte = 2305,
  kParamLayerSettings = 2314,
  kParamDotBaseUnit = 2318,
  kParamDotRatioX = 2319, /* NM writes this one and most up to 2339 */
  kParamDotRatioY = 2320,
  kParamDataSent = 2323, /* 1 once halftone data went out */
  kParamUnidirectional = 2324,
  kParamCommandZero = 2325,
  kParamCommandByte = 2327,
  kParamCommandUnitPage = 2329, /* kParamBaseResolution over the resolution: of the page, x and y */
  kParamCommandUnitX = 2330,
  kParamCommandUnitY = 2331,
  kParamCommandTop = 2332,
  kParamCommandBottom = 2333,
  kParamCommandPaperWidth = 2334,
  kParamCommandPaperHeight = 2335,
  kParamCommandPageLength = 2336,
  kParamBaseResolution = 2339,
  kParamScreenTable = 2340, /* bytes: what a printer of spool type 5 halftones by */
  kParamPageWidthDots = 2341,
  kParamPageHeightDots = 2342,
  kParamJobNameUtf16 = 2343,
  kParamJobNameLength = 2344, /* without the terminator */
  kParamCandidateInks = 2345,
  kParamOutputInkCount = 2346,
  kParamRowBytes = 2347,
  kParamInkIds = 2348,
  kParamPageTemplate1 = 2349, /* copied to the two after them and filled at every page start */
  kParamPageTemplate2 = 2350,
  kParamPageCommand1 = 2351,
  kParamPageCommand2 = 2352,
  kParamPageEndState = 2356,
  kParamInksetMode = 2357,
  kParamPageUsesColor = 2358,
  kParamPageUsesInk218 = 2359,
  kParamPageUsesInk217 = 2360,
  kParamDsm = 2361, /* 0: not handed to the ink module */
  kParamExtraBytes = 2362,
  kParamPageDataSize = 2364
};

/* The callbacks through which the modules read and write parameters. The value pointer shows the core's own
   storage; the result is the element count, 0 when the parameter is absent or was refused. */
typedef int32_t (*ParamGetValueFunc)(void* context, int32_t id, void** value, int32_t* element_size,
                                     int32_t* type);
typedef int32_t (*ParamSetValueFunc)(void* context, int32_t id, const void* values, int32_t count);

#endif
