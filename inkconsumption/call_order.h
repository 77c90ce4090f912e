// Which calls an instance takes when: a job, in it pages, some of them perhaps in repeat mode.
#pragma once

#include <cstdint>

namespace velora {

enum class State : uint8_t { kInit, kJob, kPage, kRepeat, kRepeatPage, kNo };

enum class Operation {
  kStartJob,
  kEndJob,
  kStartPage,
  kEndPage,
  kAddDotCount,
  kStartRepeatMode,
  kEndRepeatMode,
  kSetValue,
  kGetValue
};

// kNo refuses the call.
constexpr State NextState(Operation operation, State state) {
  using enum State;
  // clang-format off
  constexpr State kNext[][5] = {
      //                     kInit  kJob     kPage  kRepeat      kRepeatPage
      /* StartJob        */ {kJob,  kNo,     kNo,   kNo,         kNo},
      /* EndJob          */ {kNo,   kInit,   kNo,   kNo,         kNo},
      /* StartPage       */ {kNo,   kPage,   kNo,   kRepeatPage, kNo},
      /* EndPage         */ {kNo,   kNo,     kJob,  kNo,         kRepeat},
      /* AddDotCount     */ {kNo,   kNo,     kPage, kNo,         kRepeatPage},
      /* StartRepeatMode */ {kNo,   kRepeat, kNo,   kNo,         kNo},
      /* EndRepeatMode   */ {kNo,   kNo,     kNo,   kJob,        kNo},
      /* SetValue        */ {kInit, kJob,    kPage, kRepeat,     kRepeatPage},
      /* GetValue        */ {kInit, kJob,    kPage, kRepeat,     kRepeatPage},
  };
  // clang-format on
  return kNext[static_cast<int>(operation)][static_cast<int>(state)];
}

}  // namespace velora
