/* Numeric identifiers of the core's parameters, by name. Internal identifiers: page x 256 + index. */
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

/* The callbacks through which the modules read and write parameters. The value pointer shows the core's own
   storage; the result is the element count, 0 when the parameter is absent or was refused. */
typedef int32_t (*ParamGetValueFunc)(void* context, int32_t id, void** value, int32_t* element_size,
                                     int32_t* type);
typedef int32_t (*ParamSetValueFunc)(void* context, int32_t id, const void* values, int32_t count);

#endif
