// How fast a large page prints, the whole road from the host's picture to its spool function: output pixels a
// second, what each stage takes of the time, and the peak memory; then pages that hosts take as pixels or
// rows. Between two bands the host takes a while for its own work, which isn't counted: the engine's threads
// sleep meanwhile. Run it while nothing else does.
#include <malloc.h>

#include <algorithm>
#include <array>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <ctime>
#include <fstream>
#include <span>
#include <thread>

#include "qxhr/params.h"
#include "tests/sample_host.h"

using namespace qxhr;

namespace {

constexpr int32_t kWidth = 8000, kHeight = 8000, kBandLines = 256;
constexpr std::chrono::milliseconds kHostsOwnWork(3);  // for each band

// Megabytes that the process held at most since the last call.
double PeakMemory() {
  double megabytes = 0;
  std::ifstream status("/proc/self/status");
  for (std::string line; std::getline(status, line);)
    if (line.starts_with("VmHWM:")) megabytes = std::atof(line.c_str() + 6) / 1024;
  malloc_trim(0);  // else it counts what earlier pages left behind
  std::ofstream("/proc/self/clear_refs") << "5";
  return megabytes;
}

struct Time {
  double wall = 1e9, processors = 1e9;  // seconds; of all processors together
};

// Of the fastest of three pages. The host drops what it gets.
Time PrintPage(const SampleMode& mode, int32_t threads, int32_t spool_type, Image& band) {
  SampleHost host({.mode = mode, .threads = threads, .spool_type = spool_type, .keep = false});
  int32_t blur_size = 3;
  host.Must(QXHR_PrvSetValue(host.instance, kParamGeometricBlurSize, &blur_size, 1));
  host.Must(QXHR_StartJob(host.instance));
  Time fastest;
  for (int page = 0; page < 3; ++page) {
    std::chrono::steady_clock::duration pauses{};
    const auto start = std::chrono::steady_clock::now();
    const std::clock_t processors = std::clock();
    band.height = kHeight;
    host.Must(host.StartPage(band));
    for (int32_t top = 0; top < kHeight; top += kBandLines) {
      AREA_INFO area{{0, top, kWidth, std::min(top + kBandLines, kHeight)}, {-1, -1, -1, -1}};
      BANDBMP_INFO bitmap{band.Line(0), kWidth * band.pixel_bytes, 0};
      host.Must(QXHR_BandOut(host.instance, 1, &area, 1, &bitmap));
      const auto pause = std::chrono::steady_clock::now();
      std::this_thread::sleep_for(kHostsOwnWork);
      pauses += std::chrono::steady_clock::now() - pause;
    }
    host.Must(QXHR_EndPage(host.instance, 1));
    const std::chrono::duration<double> time = std::chrono::steady_clock::now() - start - pauses;
    fastest.wall = std::min(fastest.wall, time.count());
    fastest.processors = std::min(fastest.processors, double(std::clock() - processors) / CLOCKS_PER_SEC);
  }
  host.Must(QXHR_EndJob(host.instance));
  return fastest;
}

struct Row {
  const char* name;
  int32_t spool_type;
  SampleMode mode;
};

// Against the first row.
void Compare(std::span<const Row> rows, Image& band) {
  for (const int32_t threads : {1, 8}) {
    double first = 0;
    for (const Row& row : rows) {
      PeakMemory();
      const Time time = PrintPage(row.mode, threads, row.spool_type, band);
      if (first == 0) first = time.wall;
      std::printf("%-18s%8d%12.1f%10.2f%10.1f\n", row.name, threads, 1e-6 * kWidth * kHeight / time.wall,
                  time.wall / first, PeakMemory());
    }
  }
}

}  // namespace

int main() {
  Image band(kWidth, kBandLines, 3, [](int x, int y, int i) { return (x * (i + 1) / 31 + y / 2) % 256; });
  std::printf("%d x %d output pixels, 4 inks, one bit\n", kWidth, kHeight);
  std::printf("%-18s%8s%12s%13s%13s%22s%10s\n", "", "threads", "Mpixels/s", "separation", "halftoning",
              "nozzles and commands", "peak MB");
  for (const auto& [name, mode] : {std::pair("screening", SampleMode{SampleMode::kScreening, 1, 0}),
                                   std::pair("error diffusion", SampleMode{SampleMode::kDiffusion, 1, 0}),
                                   std::pair("  interleaved", SampleMode{SampleMode::kDiffusion, 1, 1})}) {
    for (const int32_t threads : {1, 8}) {
      // Ink amounts are separated only, halftoned rows come without commands.
      const Time separated = PrintPage(mode, threads, QXHR_SPOOL_INK_AMOUNTS, band);
      const Time halftoned = PrintPage(mode, threads, QXHR_SPOOL_HALFTONE, band);
      PeakMemory();
      const Time printed = PrintPage(mode, threads, QXHR_SPOOL_COMMANDS, band);
      const auto share = [&](double seconds) { return 100 * std::max(seconds, 0.0) / printed.processors; };
      std::printf("%-18s%8d%12.1f%11.0f %%%11.0f %%%20.0f %%%10.1f\n", name, threads,
                  1e-6 * kWidth * kHeight / printed.wall, share(separated.processors),
                  share(halftoned.processors - separated.processors),
                  share(printed.processors - halftoned.processors), PeakMemory());
    }
  }

  // Against printer commands, whose way ends with the nozzles.
  constexpr SampleMode kScreening{SampleMode::kScreening, 1}, kDiffusion{SampleMode::kDiffusion, 1};
  constexpr const char* kHead = "\n%-18s%8s%12s%10s%10s\n";
  std::printf(kHead, "screening", "threads", "Mpixels/s", "time", "peak MB");
  Compare(std::array{Row{"commands", QXHR_SPOOL_COMMANDS, kScreening},
                     Row{"type 5", QXHR_SPOOL_VSL3, kScreening}},
          band);
  std::printf(kHead, "error diffusion", "threads", "Mpixels/s", "time", "peak MB");
  Compare(std::array{Row{"commands", QXHR_SPOOL_COMMANDS, kDiffusion},
                     Row{"type 7", QXHR_SPOOL_DIRECT_7, kDiffusion},
                     Row{"type 6", QXHR_SPOOL_DIRECT_6, kDiffusion},
                     Row{"  soft edges", QXHR_SPOOL_DIRECT_6, kSoftEdges}},
          band);
}
