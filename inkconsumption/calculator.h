// Turns the dots of every page into the ink that the job takes. Three kinds of printers differ only in how
// often a page makes them spend ink besides its dots: at every scan event.
//
// All lists inside have one entry for each channel of the model; the host's inks have an order of their own.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <vector>

#include "inkconsumption/model_values.h"
#include "qxhr/vl.h"

namespace velora {

// The kinds of printers, by their VLIDS32_VL_CALCULATOR_TYPE.
enum CalculatorType : int32_t { kDirectToFilm, kLargeFormat, kDirectToGarment };

class Calculator {
 public:
  explicit Calculator(const ParamDict& dictionary) : model_(dictionary) {}
  virtual ~Calculator() = default;

  // Record i belongs to ink i of VLIDS32_VL_INK_ORDER. When one fails, those before it stay added.
  void AddDotCount(std::span<const VL_DOT_COUNT> records);
  // When it fails, the page's dots count into the next page.
  void EndPage();
  // Hundredths of a unit for each ink of VLIDS32_VL_INK_ORDER. The next job begins without these pages, also
  // after a failure.
  Ints EndJob();

 protected:
  virtual int64_t GetScanCount() const = 0;  // scan events of the page

  const ModelValues model_;

 private:
  bool HasTermAOnPages() const;
  double GetModeFactor(int32_t dot_code) const;
  Doubles CalcDotTerm() const;
  Doubles CalcFixedTerm(uint32_t dots_table, uint32_t times_table) const;
  Doubles CalcRepeatedDots(uint32_t dots_table, const std::function<double()>& count_times) const;

  Doubles dots_;  // since the last page end: [dot codes][channels]
  std::vector<Doubles> pages_;
};

// Of the kind that the resource names. The dictionary must outlive the calculator.
std::unique_ptr<Calculator> CreateCalculator(const ParamDict& dictionary);

}  // namespace velora
