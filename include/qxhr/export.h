/* How every function that crosses a library boundary is declared: plain C linkage, visible. */
#ifndef QXHR_EXPORT_H_
#define QXHR_EXPORT_H_

#ifdef __cplusplus
#define QXHR_EXPORT extern "C" __attribute__((visibility("default")))
#else
#define QXHR_EXPORT __attribute__((visibility("default")))
#endif

/* Checks a record's size and offsets: the x86-64 value first, the i386 one second. */
#define QXHR_LAYOUT(actual, size64, size32) \
  QXHR_ASSERT((actual) == (sizeof(void*) == 8 ? (size64) : (size32)), "shared record layout")
#ifndef __cplusplus
#define QXHR_ASSERT(fact, text) __extension__ _Static_assert(fact, text)
#elif __cplusplus >= 201103L
#define QXHR_ASSERT(fact, text) static_assert(fact, text)
#else /* hosts in C++98 */
#define QXHR_ASSERT(fact, text) typedef char qxhr_assert[(fact) ? 1 : -1]
#endif

#endif
