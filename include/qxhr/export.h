/* How every function that crosses a library boundary is declared: plain C linkage, visible. */
#ifndef QXHR_EXPORT_H_
#define QXHR_EXPORT_H_

#ifdef __cplusplus
#define QXHR_EXPORT extern "C" __attribute__((visibility("default")))
#else
#define QXHR_EXPORT __attribute__((visibility("default")))
#endif

/* Checks a record's size and offsets: the x86-64 value first, the i386 one second. */
#ifdef __cplusplus
#define QXHR_LAYOUT(actual, size64, size32) \
  static_assert((actual) == (sizeof(void*) == 8 ? (size64) : (size32)), "shared record layout")
#else
#define QXHR_LAYOUT(actual, size64, size32) \
  _Static_assert((actual) == (sizeof(void*) == 8 ? (size64) : (size32)), "shared record layout")
#endif

#endif
