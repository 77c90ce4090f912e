// Conversion channels and switching images: which dots of a page they leave.
#include <gtest/gtest.h>

#include <random>

#include "halftone/module/layered_host.h"

namespace qxhr {
namespace {

// `plane` is the place in `PlainRules::switching`, not the image's number in the host.
struct Switch {
  int32_t plane, ink, value;
};

// Every dot asks for itself, by the pixel that it comes from.
struct PlainRules {
  // Values are kept as the host gets them, also above 255; the comparison takes their low byte.
  std::vector<std::pair<std::vector<uint8_t>, int32_t>> channels;  // with the conversion's value
  std::vector<std::vector<uint8_t>> switching;
  std::vector<Switch> switches;

  // A channel decides for all inks, a switch only for its own. A switch of 256 has a low byte of 0
  // and so clears its ink everywhere.
  bool Stays(int32_t ink, size_t pixel) const {
    for (const auto& [bytes, value] : channels)
      if (bytes[pixel] != value % 256) return false;
    for (const Switch& s : switches)
      if (s.ink == ink && (switching[static_cast<size_t>(s.plane)][pixel] & s.value & 255) == 0) return false;
    return true;
  }
};

// Prints each page twice, once without planes. There the plain rules clear the dots one by one,
// and the result must equal the page that was printed with the planes. The seed is fixed, so a
// trial that fails can be repeated by its number.
TEST(DotMasks, EveryDotObeysItsPixel) {
  std::mt19937 random(18);
  const auto below = [&](int32_t limit) {
    return static_cast<int32_t>(random() % static_cast<uint32_t>(limit));
  };
  for (int trial = 0; trial < 150; ++trial) {
    // Widths are even, from 2 to 70, so that rows end within, at and behind a step of sixteen
    // dots.
    const int32_t layers = below(3), width = 2 + 2 * below(35), height = 1 + below(12);
    const std::array<int32_t, 2> resolutions[] = {{600, 600}, {300, 300}, {400, 300}, {1200, 600}};
    // The last resolution, finer than the print across, is tried only without layers.
    const auto [res_x, res_y] = resolutions[below(layers ? 3 : 4)];
    SCOPED_TRACE("trial " + std::to_string(trial) + ", layers " + std::to_string(layers) + ", " +
                 std::to_string(width) + " pixels of " + std::to_string(res_x));
    HalftoneHost plain(width, height), host(width, height);
    for (HalftoneHost* h : {&plain, &host}) {
      res_x == 1200 ? h->UseCmyk() : h->UseInkPlanes();
      h->image.image_res_x = res_x;
      h->image.image_res_y = res_y;
      h->Set(kParamHalftoneBitsPerColor, 1 + trial % 2);
      if (layers == 0 && trial % 3 == 0) h->Set(kParamHalftoneType, 6);  // takes no notice of the planes
    }

    PlainRules rules;
    const auto plane = [&] {
      std::vector<uint8_t> bytes(static_cast<size_t>(width * height));
      for (uint8_t& byte : bytes) byte = static_cast<uint8_t>(below(4));
      return bytes;
    };
    for (int32_t i = below(3); i > 0; --i) {
      rules.channels.emplace_back(plane(), below(4) + 256 * below(2));
      host.AddChannel(rules.channels.back().first, rules.channels.back().second);
    }
    // Records for images that are no switching images must be passed over. Taken by mistake, their
    // value of 0 would clear all of ink 200.
    std::vector<SwitchPosition> records = {{0, 0, 200, 0}, {9, 0, 200, 0}};  // no switching images
    for (int32_t i = below(4); i > 0; --i) {
      rules.switching.push_back(plane());
      const int32_t image = host.AddSwitches(rules.switching.back());
      for (int32_t k = below(4); k > 0; --k) {
        // Ink 204 is none of the page's four, and values go up to 599, of which the low byte
        // counts.
        const Switch s{static_cast<int32_t>(rules.switching.size()) - 1, 200 + below(5), below(600)};
        rules.switches.push_back(s);
        records.push_back({image, 0, s.ink, s.value});
        // If conversions were mixed up, this 0 would clear the ink.
        records.push_back({image, 1, s.ink, 0});  // another conversion's
      }
    }
    host.SetSwitches(records);

    const auto pixels = Noise(width, height, 4);
    InkPage expected = plain.Print(pixels, {height});
    // The print has 600 dots to the inch each way: at 300 dot 5 comes from pixel 2, at 1200 from
    // pixel 10.
    for (size_t ink = 0; ink < 4; ++ink)
      for (int32_t y = 0; y < expected.lines(); ++y)
        for (int32_t x = 0; x < expected.width; ++x)
          if (!rules.Stays(host.inks[ink], static_cast<size_t>(y * res_y / 600 * width + x * res_x / 600)))
            expected.inks[ink][static_cast<size_t>(y * expected.width + x)] = 0;

    // The page comes in up to two bands, the first of at most five lines, so that a cut may fall
    // anywhere among the lines that are worked on together.
    const std::vector<int32_t> cuts = {std::min(height, 1 + below(5)), height};
    if (layers == 0) {
      EXPECT_TRUE(host.Print(pixels, cuts) == expected);
      continue;
    }
    LayeredHost layered(host, layers);
    layered.Print(pixels, cuts);
    // Each layer carries the same planes, so each must lose the same dots.
    for (const auto& layer : layered.layers) EXPECT_TRUE(layer.page == expected);
  }
}

// One black line, two bits a dot.
TEST(DotMasks, LinesByHand) {
  // The plane has 1 and 0 in turn, and a full dot of two bits is 3. Without a plane in the band a
  // switching image leaves all dots, a channel none.
  struct Case {
    const char* name;
    int32_t value;  // of the switching image, -1: the plane is a conversion channel
    void (*change)(HalftoneHost& host, HTIF_DO_PARAM& band);
    std::vector<uint8_t> dots;
  };
  const auto nothing = [](HalftoneHost&, HTIF_DO_PARAM&) {};
  const auto no_plane = [](HalftoneHost&, HTIF_DO_PARAM& band) {
    // Static, since the band keeps its address after the lambda has returned.
    static uint8_t* none = nullptr;
    for (BANDBMP_INFO2* planes : {band.cccSource, band.switchSource})
      if (planes) planes->pp_bits = &none;
  };
  const auto clip = [](HalftoneHost&, HTIF_DO_PARAM& band) { band.clipRect.left = 2; };
  // Value 1 shares a bit with every other byte of the plane, value 2 with none of them.
  for (const Case& c : {Case{"switches", 1, nothing, {3, 0, 3, 0, 3, 0}},
                        {"no such bit", 2, nothing, {0, 0, 0, 0, 0, 0}},
                        {"no switching image in the band", 1, no_plane, {3, 3, 3, 3, 3, 3}},
                        {"clipped switches", 1, clip, {0, 0, 3, 0, 3, 0}},
                        {"channel", -1, nothing, {3, 0, 3, 0, 3, 0}},
                        {"no channel in the band", -1, no_plane, {0, 0, 0, 0, 0, 0}}}) {
    SCOPED_TRACE(c.name);
    HalftoneHost host(6, 2);
    host.Set(kParamHalftoneBitsPerColor, 2);
    const std::vector<uint8_t> plane = {1, 0, 1, 0, 1, 0, 1, 0, 1, 0, 1, 0};
    if (c.value < 0)
      host.AddChannel(plane, 1);
    else
      host.SetSwitches({{host.AddSwitches(plane), 0, 203, c.value}});
    host.OpenPage(6);
    // Black is printed with ink 203, the fourth, so the switch names that ink and the dots are
    // read there.
    const auto black = Flat(6, 2, {0, 0, 0});
    HTIF_DO_PARAM band = host.Band(black, 0, 2);
    c.change(host, band);
    EXPECT_EQ(host.Halftone(band), 2);
    const std::vector<uint8_t>& dots = host.page.inks[3];
    EXPECT_EQ(std::vector<uint8_t>(dots.begin(), dots.begin() + 6), c.dots);
    EXPECT_EQ(std::vector<uint8_t>(dots.begin() + 6, dots.end()), c.dots);
  }
}

// Three pixels make five dots. What stands before the clip belongs to the picture beside it.
TEST(DotMasks, AClipThatBeginsBetweenTwoDotsKeepsTheFirst) {
  // Without an offset dots 1 and 2 show pixel 1, 3 and 4 pixel 2, and 5 pixel 3. By its position
  // dot 1 would belong to pixel 0, whose mark of 0 would clear it. With an offset of 1 the rows
  // begin at the clip: bytes 0, 1 and 2 make two, one and two dots.
  struct Case {
    int32_t x_offset;  // of the host's rows
    std::vector<uint8_t> marks, dots;
  };
  for (const Case& c :
       {Case{0, {0, 1, 0, 1}, {0, 1, 1, 0, 0, 1}}, Case{1, {1, 0, 1, 0}, {0, 1, 1, 0, 1, 1}}}) {
    SCOPED_TRACE(c.x_offset);
    HalftoneHost host(4, 1);
    host.image.image_res_x = 400;
    host.AddChannel(c.marks, 1);
    host.OpenPage(6);
    const auto black = Flat(4, 1, {0, 0, 0});
    HTIF_DO_PARAM band = host.Band(black, 0, 1);
    band.xOffset = c.x_offset;
    band.clipRect.left = 1;
    host.Halftone(band);
    // The only line of the page comes with the flush, so the dots are compared after it.
    EXPECT_EQ(host.Flush(), 1);
    EXPECT_EQ(host.page.inks[3], c.dots);
  }
}

// Ink planes as wide as the print, beside a plane of half the resolution.
TEST(DotMasks, PlanesHaveTheirOwnResolution) {
  constexpr int32_t kPrintWide = 7;
  HalftoneHost host(4, 2);
  host.UseInkPlanes();
  // AddChannel gives the plane the resolution that the host's image has at that moment. So 300 is
  // set before it, and the image gets its own 600 afterwards.
  host.image.image_res_x = 300;
  host.AddChannel({1, 0, 0, 1, 1, 0, 0, 1}, 1);
  host.image.image_res_x = 600;
  host.image.image_size_x = 8;
  host.image.data_type = kPrintWide;
  const InkPage& page = host.Print(Flat(8, 2, {0, 0, 0, 255}), {2});
  // Each pixel of the plane covers two dots: 1 0 0 1 becomes 1 1 0 0 0 0 1 1 on both lines.
  EXPECT_EQ(page.inks[3], (std::vector<uint8_t>{1, 1, 0, 0, 0, 0, 1, 1, 1, 1, 0, 0, 0, 0, 1, 1}));
}

}  // namespace
}  // namespace qxhr
