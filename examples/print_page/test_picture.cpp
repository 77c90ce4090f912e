// The picture that the sample host prints when it gets none, made for 600 dpi: 8 x 10 centimetres.
#include <algorithm>
#include <array>
#include <cmath>
#include <string_view>

#include "examples/print_page/picture.h"

namespace {

using Colour = std::array<double, 3>;  // 0 to 1

constexpr Colour kBlack = {0, 0, 0};

// Clips to the picture, so callers may draw past its edges. The clamp matters for Photograph,
// whose bright spots add up to more than 1.
void Put(Picture& picture, int x, int y, const Colour& colour) {
  if (x < 0 || y < 0 || x >= picture.width || y >= picture.height) return;
  for (size_t i = 0; i < 3; ++i)
    picture.Pixel(x, y)[i] = static_cast<uint8_t>(std::lround(255 * std::clamp(colour[i], 0.0, 1.0)));
}

// Calls colour_at(u, v) for every pixel; u and v run from 0 to 1.
template <class ColourAt>
void Fill(Picture& picture, int left, int top, int width, int height, ColourAt&& colour_at) {
  // Adding a half samples at pixel centres: a width of 4 gives u = 0.125, 0.375, 0.625 and 0.875.
  for (int y = 0; y < height; ++y)
    for (int x = 0; x < width; ++x)
      Put(picture, left + x, top + y, colour_at((x + 0.5) / width, (y + 0.5) / height));
}

// ---- Text

struct Glyph {
  char letter;
  // Top row first, with bit 4 as the leftmost pixel, which is how Write reads them.
  std::array<uint8_t, 7> rows;  // five pixels each
};
constexpr Glyph kGlyphs[] = {
    {'A', {14, 17, 17, 31, 17, 17, 17}}, {'B', {30, 17, 17, 30, 17, 17, 30}},
    {'C', {14, 17, 16, 16, 16, 17, 14}}, {'D', {30, 17, 17, 17, 17, 17, 30}},
    {'E', {31, 16, 16, 30, 16, 16, 31}}, {'F', {31, 16, 16, 30, 16, 16, 16}},
    {'G', {14, 17, 16, 23, 17, 17, 15}}, {'H', {17, 17, 17, 31, 17, 17, 17}},
    {'I', {14, 4, 4, 4, 4, 4, 14}},      {'J', {7, 2, 2, 2, 2, 18, 12}},
    {'K', {17, 18, 20, 24, 20, 18, 17}}, {'L', {16, 16, 16, 16, 16, 16, 31}},
    {'M', {17, 27, 21, 21, 17, 17, 17}}, {'N', {17, 25, 21, 19, 17, 17, 17}},
    {'O', {14, 17, 17, 17, 17, 17, 14}}, {'P', {30, 17, 17, 30, 16, 16, 16}},
    {'Q', {14, 17, 17, 17, 21, 18, 13}}, {'R', {30, 17, 17, 30, 20, 18, 17}},
    {'S', {15, 16, 16, 14, 1, 1, 30}},   {'T', {31, 4, 4, 4, 4, 4, 4}},
    {'U', {17, 17, 17, 17, 17, 17, 14}}, {'V', {17, 17, 17, 17, 17, 10, 4}},
    {'W', {17, 17, 17, 21, 21, 27, 17}}, {'X', {17, 17, 10, 4, 10, 17, 17}},
    {'Y', {17, 17, 10, 4, 4, 4, 4}},     {'Z', {31, 1, 2, 4, 8, 16, 31}},
};

// `scale` pixels for each of a letter's.
void Write(Picture& picture, int left, int top, int scale, std::string_view text,
           const Colour& colour = kBlack) {
  for (const char letter : text) {
    const auto glyph = std::find_if(std::begin(kGlyphs), std::end(kGlyphs),
                                    [&](const Glyph& g) { return g.letter == letter; });
    // Each glyph pixel becomes a square of scale by scale. A character without a glyph, such as
    // the space, draws nothing.
    if (glyph != std::end(kGlyphs))
      for (int y = 0; y < 7 * scale; ++y)
        for (int x = 0; x < 5 * scale; ++x)
          if (glyph->rows[static_cast<size_t>(y / scale)] >> (4 - x / scale) & 1)
            Put(picture, left + x, top + y, colour);
    // Five units of letter and one of gap, also for characters that were not drawn. At scale 16
    // that is 96 pixels, so the twelve characters of the title end at 60 + 1152 = 1212, left of
    // the rays.
    left += 6 * scale;
  }
}

// ---- Lines

// Rays from one point, one pixel thin.
void DrawRays(Picture& picture, int x, int y, int length) {
  // Sixteen rays from pointing right to pointing down, as y grows downwards. They begin at step
  // 40, where neighbours are about 4 pixels apart; nearer the centre they would merge.
  for (int degree = 0; degree <= 90; degree += 6)
    for (int step = 40; step < length; ++step)
      Put(picture, x + static_cast<int>(std::lround(step * std::cos(degree * M_PI / 180))),
          y + static_cast<int>(std::lround(step * std::sin(degree * M_PI / 180))), kBlack);
}

// ---- Colours

Colour Mix(const Colour& a, const Colour& b, double share_of_b) {
  Colour mixed;
  for (size_t i = 0; i < 3; ++i) mixed[i] = a[i] + (b[i] - a[i]) * share_of_b;
  return mixed;
}

// Red, green and blue sit at turns 0, 1/3 and 2/3. Each is full within a sixth of a turn and gone
// at a third: turn 0.25 gives red 0.5, green 1 and blue 0.
Colour Hue(double turn) {
  Colour colour;
  for (size_t i = 0; i < 3; ++i) {
    // The remainder lies between -0.5 and 0.5, so distances go the short way round: turn 0.9 is
    // 0.1 from red.
    const double distance = std::abs(std::remainder(turn - static_cast<double>(i) / 3, 1.0));
    colour[i] = std::clamp(2 - 6 * distance, 0.0, 1.0);
  }
  return colour;
}

// Three balls on a beach in the evening: soft shadows, bright spots, skin-like and dark tones. `shape` is the
// height by the width.
Colour Photograph(double u, double v, double shape) {
  constexpr double kHorizon = 0.42;
  // Sines instead of random numbers: a texture between -0.02 and 0.02 that is the same in every
  // run.
  const double grain = 0.02 * std::sin(900 * u + 300 * std::sin(40 * v)) * std::sin(700 * v + 5 * u);
  Colour colour;
  if (v < kHorizon) {
    colour = Mix({0.25, 0.42, 0.72}, {0.98, 0.78, 0.55}, std::pow(v / kHorizon, 1.5));
  } else {
    // 0 at the horizon and 1 at the bottom edge. The grain grows with it, so the ground is smooth
    // far away.
    const double near = (v - kHorizon) / (1 - kHorizon);
    colour = Mix({0.62, 0.50, 0.42}, {0.90, 0.78, 0.60}, near);
    for (double& part : colour) part += grain * near * 2;
  }
  struct Ball {
    double x, y, radius;  // the radius in widths
    Colour colour;
  };
  // Painted in this order, so a later ball covers an earlier one, and its shadow darkens what was
  // painted before.
  for (const Ball& ball :
       {Ball{0.30, 0.52, 0.16, {0.80, 0.15, 0.12}}, Ball{0.72, 0.48, 0.11, {0.10, 0.45, 0.30}},
        Ball{0.56, 0.70, 0.14, {0.88, 0.66, 0.53}}}) {
    // Heights are fractions of the picture's height but radii are in widths; without the factor
    // the balls would be squashed or stretched.
    const double right = u - ball.x, down = (v - ball.y) * shape;
    const double shadow_x = (right - ball.radius * 0.5) / (ball.radius * 1.4);
    const double shadow_y = (down - ball.radius) / (ball.radius * 0.3);
    // A soft ellipse centred half a radius to the right and one radius below the ball's centre. At
    // 1.4 radii sideways or 0.3 up or down it has faded to exp(-2), about 0.14.
    const double shadow = std::exp(-2 * (shadow_x * shadow_x + shadow_y * shadow_y));
    if (v > kHorizon)
      for (double& part : colour) part *= 1 - 0.6 * shadow;

    const double x = right / ball.radius, y = down / ball.radius;
    if (x * x + y * y > 1) continue;
    // Completes the point to one on the unit sphere, so x, y and z are also the surface normal
    // there.
    const double z = std::sqrt(1 - x * x - y * y);
    // The normal times a direction of nearly unit length towards a light at the upper left and in
    // front. Sides turned away get 0.
    const double light = std::max(0.0, -0.5 * x - 0.6 * y + 0.62 * z);
    for (size_t i = 0; i < 3; ++i)
      colour[i] = ball.colour[i] * (0.15 + 0.95 * light) + std::pow(light, 40) * 0.7;
  }
  return colour;
}

}  // namespace

Picture TestPicture() {
  constexpr int kWidth = 1890, kHeight = 2362, kMargin = 60, kInner = kWidth - 2 * kMargin;
  Picture picture(kWidth, kHeight);

  Write(picture, kMargin, 60, 16, "PRINT SAMPLE");
  Write(picture, kMargin, 200, 6, "SHARP BLACK TEXT OF MANY SIZES");
  Write(picture, kMargin, 260, 4, "THE QUICK BROWN FOX JUMPS OVER THE LAZY DOG");
  Write(picture, kMargin, 304, 2, "AND THE SMALL PRINT THAT NOBODY READS BUT EVERYBODY SIGNS");
  Write(picture, 800, 304, 3, "RED", {1, 0, 0});
  Write(picture, 880, 304, 3, "GREEN", {0, 0.6, 0});
  Write(picture, 1000, 304, 3, "BLUE", {0, 0, 1});
  DrawRays(picture, 1320, 50, 300);

  Fill(picture, kMargin, 360, kInner, 100, [](double u, double) { return Colour{u, u, u}; });
  Fill(picture, kMargin, 470, kInner, 160, [](double u, double v) {
    return v < 0.5 ? Mix({1, 1, 1}, Hue(u), 2 * v) : Mix(Hue(u), kBlack, 2 * v - 1);
  });
  // Multiplying before dividing keeps rounding errors from adding up. Each field is 150 pixels
  // wide, with 10 or 11 left white before the next.
  for (int i = 0; i < 11; ++i)
    Fill(picture, kMargin + i * kInner / 11, 650, kInner / 11 - 10, 90, [=](double, double) {
      return Colour{i / 10.0, i / 10.0, i / 10.0};
    });
  // The last picture takes what is left: 2362 - 770 - 60 = 1532 lines, which makes its shape 1532
  // / 1770, about 0.87.
  constexpr int kTop = 770, kRest = kHeight - kTop - kMargin;
  Fill(picture, kMargin, kTop, kInner, kRest,
       [](double u, double v) { return Photograph(u, v, double{kRest} / kInner); });
  return picture;
}
