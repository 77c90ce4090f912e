// How the engine's steps fail. A step inside throws BadResource, mostly through Refuse, which notes the
// reason's code; an entry point answers a code of its own. The first reason stays readable for whoever looks
// for the cause of a failed job.
#pragma once

#include <atomic>
#include <cstdint>

#include "common/byte_reader.h"

namespace qxhr {

inline std::atomic<int32_t> last_engine_error = 0;  // instances run on several threads

// Keeps an earlier code.
inline void NoteEngineError(int32_t code) {
  int32_t none = 0;
  last_engine_error.compare_exchange_strong(none, code);
}

[[noreturn]] inline void Refuse(int32_t code) {
  NoteEngineError(code);
  throw BadResource("halftone engine: " + std::to_string(code));
}

}  // namespace qxhr
