// Stand-ins for the three modules that the core loads, for tests of the core alone. Each is a library of its
// own that notes its calls. A test links qxhr_test_support and does:
//
//   StandIn halftone("halftone");               // also "nozzlemap" and "ink"
//   settings += "HT=" + halftone.path() + "\n"; // then let the core load and use it
//   for (const StandInCall& call : halftone.Calls()) ...
//   halftone.Answer("HTIF_StartPage", 0x09000000);  // until Clear: the function does nothing and answers
//   this
//
// Without one of its exports: StandIn("halftone_without_HTIF_GetSlut"); tests/support/CMakeLists.txt lists
// them.
//
// What they do:
// - halftone: takes lines in pairs and keeps an odd one. Output ink j comes from input channel j (the last
//   one when there are fewer): the sample for ink planes, 255 - sample for all others; a dot where that is
//   128 or more, in layer w of a page that is printed in layers 128 + 32 w. Ink amounts are not scaled,
//   halftoned rows follow the resolutions and yExpand.
// - nozzlemap: sends 1B 69, the head, the number of inks, the first line (2 bytes, the lower first) and the
//   lines of every call, then the rows line by line and ink by ink. It asks for bands of 16 lines.
// - ink: estimates 100 for every ink that got dots, in the order it was told.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "common/platform.h"

namespace qxhr {

struct StandInCall {
  char function[40];
  const void* handle;
  int32_t thread;     // 0 for the first thread that called since Clear, then 1, 2, ...
  int64_t values[4];  // DoHalftone, DoConvertColor: yOffset, height, lines written, their first line;
                      // DoNozzleMap: startLine, htLineNum, bPageEnd, inkNum; MoveDown: its two arguments;
                      // HTIF_Initialize: conversion, mode, layer, sub type
                      // SetVPosition: the position; VlSetValue: id, count, first value;
                      // VlAddDotCount: num, then the first record's counts
};

// Opens the module once more, beside the core: both see the same one.
class StandIn {
 public:
  explicit StandIn(const std::string& name);
  const std::string& path() const { return path_; }

  std::vector<StandInCall> Calls() const;
  std::vector<std::string> Functions() const;  // the names alone
  void Answer(const char* function, uint32_t result);
  void Clear();  // forgets calls and answers

 private:
  template <class Function>
  Function* Find(const char* name) const {
    return reinterpret_cast<Function*>(library_.Find(name));
  }
  std::string path_;
  SharedLibrary library_;
};

}  // namespace qxhr
