/*
 * Checks the search beside a fixed black on printers made from plain functions, whose right inks
 * can be worked out by hand. Printer turns such a function into a full table of 17 nodes an axis.
 * One test compares inks within a tolerance; the other uses tables with flat stretches and asks
 * only for inks in range.
 */
#include "halftone/icc/ink_search.h"

#include <gtest/gtest.h>

#include <functional>

namespace qxhr::icc {
namespace {

// A printer whose colours at the nodes are a function of its inks, 0 to 16 each.
Clut Printer(const std::function<Triple(int c, int m, int y, int k)>& colour) {
  Clut printer{.grid = {17, 17, 17, 17}, .outputs = 3, .values = {}};
  for (int node = 0; node < 17 * 17 * 17 * 17; ++node) {
    // Cyan varies slowest and black fastest, as Clut demands: node 4913 is one step of cyan alone.
    const Triple lab = colour(node / 4913, node / 289 % 17, node / 17 % 17, node % 17);
    printer.values.insert(printer.values.end(), lab.begin(), lab.end());
  }
  return printer;
}

Triple EveryInkItsAxis(int c, int m, int y, int k) {
  return {60000 - 3000 * c - 200 * k, 60000 - 3000 * m - 200 * k, 60000 - 3000 * y - 200 * k};
}

TEST(InkSearch, FindsInksBesideAFixedBlack) {
  const Clut printer = Printer(EveryInkItsAxis);
  struct Case {
    const char* name;
    Triple lab;
    double black;
    Triple inks;
    bool reached = true;
    int32_t limit = 4 * 0xFFFF, tolerance = 64;
  };
  // A node of ink takes 3000 off its own axis, so 43500 is 5.5 nodes. Full black takes 16 * 200 =
  // 3200 off all three, which turns 45000 into 41800. Colours that aren't reached get a tolerance
  // of half a node or more.
  for (const Case& c : {
           Case{"at a node", {45000, 60000, 12000}, 0, {5 * 4096, 0, 0xFFFF}},
           Case{"between nodes", {43500, 30000, 51000}, 0, {5 * 4096 + 2048, 10 * 4096, 3 * 4096}},
           Case{"black between nodes", {43400, 29900, 50900}, 2048, {5 * 4096 + 2048, 10 * 4096, 3 * 4096}},
           Case{"all black", {41800, 56800, 8800}, 0xFFFF, {5 * 4096, 0, 0xFFFF}},
           Case{"too light", {65000, 65000, 30000}, 0, {0, 0, 10 * 4096}, false, 4 * 0xFFFF, 2048},
           Case{"too dark", {0, 0, 0}, 0, {0xFFFF, 0xFFFF, 0xFFFF}, false, 4 * 0xFFFF, 2048},
           Case{"only nodes beside paper under the ink limit",
                {30000, 30000, 30000},
                60000,
                {4096, 4096, 4096},
                false,
                65536,
                4096},
           Case{"black alone reaches the limit", {0, 0, 0}, 60000, {2048, 2048, 2048}, false, 1000, 2048},
       }) {
    SCOPED_TRACE(c.name);
    const InkSearch::Found found = InkSearch(printer, c.limit).Find(c.lab, c.black);
    EXPECT_EQ(found.reached, c.reached);
    for (int i = 0; i < 3; ++i) EXPECT_NEAR(found.inks[i], c.inks[i], c.tolerance) << i;
  }
}

// Cells without any volume, and a wider search that may have no cell at all.
TEST(InkSearch, SurvivesInksThatPrintAlike) {
  // With 4, nodes 0 to 3 print alike but the coarse lattice still tells its nodes apart; with 17
  // these inks change nothing at all. In the first, greys up to 12000 have node 16 nearest, where
  // no coarse cell is left.
  for (const int alike : {4, 17}) {
    const Clut printer = Printer([&](int c, int m, int y, int k) {
      return EveryInkItsAxis(c / alike * alike, m / alike * alike, y / alike * alike, k);
    });
    const InkSearch search(printer, 4 * 0xFFFF);
    for (int32_t lab = 0; lab <= 60000; lab += 6000) {
      const InkSearch::Found found = search.Find({lab, lab, lab}, 0);
      for (const int32_t ink : found.inks) EXPECT_TRUE(ink >= 0 && ink <= 0xFFFF) << ink;
    }
  }
}

}  // namespace
}  // namespace qxhr::icc
