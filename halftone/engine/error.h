// How the engine's steps fail. A step inside throws BadResource, mostly through Refuse, which notes the
// reason's code; an entry point answers a code of its own.
#pragma once

#include <atomic>
#include <cstdint>

#include "common/byte_reader.h"

namespace qxhr {

// The first reason since the library was loaded, of all instances on all threads; 0: none yet. Nothing in the
// system reads it: it's for whoever looks for the cause of a failed job with a debugger.
inline std::atomic<int32_t> first_engine_error = 0;

// Keeps an earlier code.
inline void NoteEngineError(int32_t code) {
  int32_t none = 0;
  first_engine_error.compare_exchange_strong(none, code);
}

[[noreturn]] inline void Refuse(int32_t code) {
  NoteEngineError(code);
  throw BadResource("halftone engine: " + std::to_string(code));
}

}  // namespace qxhr
