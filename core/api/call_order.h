// The order in which a host may call: one table. An operation is asked for before any work, and committed
// when the work succeeded.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

namespace qxhr {

enum class Operation : size_t {
  kCreate,
  kStartJob,
  kEndJob,
  kStartPage,
  kEndPage,
  kStartRepeat,
  kDoRepeat,
  kEndRepeat,
  kBandOut,
  kRead,  // parameters, and everything about print modes
  kSetValue,
  kIdfData,
  kCount
};

constexpr bool DrivesJob(Operation operation) { return operation <= Operation::kBandOut; }

class CallOrderState {
 public:
  bool Allows(Operation operation) const { return Next(operation) != kNo; }
  void Commit(Operation operation) {
    if (Allows(operation)) state_ = Next(operation);
  }

 private:
  enum State : int8_t {
    kNo = -1,  // refused
    kNew,      // not initialised
    kReady,    // no job
    kJob,      // between pages
    kPage,
    kRepeat,  // repeat mode, between pages
    kRepeatPage,
    kRepeatAsked,  // a repeat page has ended: DoRepeat or EndRepeatMode
    kStates
  };
  using Row = std::array<State, kStates>;
  // clang-format off
  static constexpr std::array<Row, static_cast<size_t>(Operation::kCount)> kNext = {{
      /*                   New     Ready   Job      Page   Repeat       RepeatPage    RepeatAsked */
      /* kCreate      */ {{kReady, kNo,    kNo,     kNo,   kNo,         kNo,          kNo}},
      /* kStartJob    */ {{kNo,    kJob,   kNo,     kNo,   kNo,         kNo,          kNo}},
      /* kEndJob      */ {{kNo,    kNo,    kReady,  kNo,   kNo,         kNo,          kNo}},
      /* kStartPage   */ {{kNo,    kNo,    kPage,   kNo,   kRepeatPage, kNo,          kNo}},
      /* kEndPage     */ {{kNo,    kNo,    kNo,     kJob,  kNo,         kRepeatAsked, kNo}},
      /* kStartRepeat */ {{kNo,    kNo,    kRepeat, kNo,   kNo,         kNo,          kNo}},
      /* kDoRepeat    */ {{kNo,    kNo,    kNo,     kNo,   kNo,         kNo,          kRepeat}},
      /* kEndRepeat   */ {{kNo,    kNo,    kNo,     kNo,   kJob,        kNo,          kJob}},
      /* kBandOut     */ {{kNo,    kNo,    kNo,     kPage, kNo,         kRepeatPage,  kNo}},
      /* kRead        */ {{kNo,    kReady, kJob,    kPage, kRepeat,     kRepeatPage,  kRepeatAsked}},
      /* kSetValue    */ {{kNo,    kReady, kJob,    kNo,   kRepeat,     kNo,          kRepeatAsked}},
      /* kIdfData     */ {{kNo,    kNo,    kNo,     kPage, kNo,         kNo,          kNo}},
  }};
  // clang-format on

  State Next(Operation operation) const {
    return kNext[static_cast<size_t>(operation)][static_cast<size_t>(state_)];
  }

  State state_ = kNew;
};

}  // namespace qxhr
