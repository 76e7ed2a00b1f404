// The graphics state of the device: a plain record that the handlers change in place before they draw.
#pragma once

#include "drunvexa/pcl5in/device/path.h"
#include "drunvexa/pcl5in/device/pattern.h"
#include "drunvexa/pcl5in/fonts/font.h"

namespace DrunVexa::pcl5 {

inline constexpr double pixelsPerUnit = double(deviceResolution) / unitsPerInch;
// The first matrix leads from internal units on the sheet to device space, the second from there to the page model's
// 1/96 inch.
inline constexpr Matrix baseMatrix{pixelsPerUnit, 0, 0, pixelsPerUnit, 0, 0};
inline constexpr Matrix deviceToPage{96.0 / deviceResolution, 0, 0, 96.0 / deviceResolution, 0, 0};

// A CTM carries this much beyond the exact position. Fills are rounded by it, and lines run through pixel centres; text
// and images are placed without it.
inline constexpr double halfPixel = 0.5;

// Lengths are in user space.
struct Pcl5StrokeParams {
    double lineWidth = 1; // Thinner lines are drawn with a width of 1.
    double miterLimit = 10;
    double dashOffset = 0;
    std::vector<double> dashes;
    DIZ::eLineCap startCap = DIZ::eCapFlat;
    DIZ::eLineCap endCap = DIZ::eCapFlat;
    DIZ::eLineCap dashCap = DIZ::eCapFlat;
    DIZ::eLineJoin join = DIZ::eJoinMiter;
};

struct Pcl5Clip {
    CPcl5Path path;
    DIZ::eFillRule fillRule = DIZ::eFillNonZero;
};
// Marks that share a clip object share a group on the page. A null entry doesn't clip.
using Pcl5ClipStack = std::vector<std::shared_ptr<const Pcl5Clip>>;

struct CPcl5GraphicsState {
    // Resets everything but the font.
    void reset() { *this = {.font = font, .fontMatrix = fontMatrix}; }
    // Returns the CTM without its half pixel.
    Matrix getExactCTM() const { return DIZ::concat(ctm, translation(-halfPixel, -halfPixel)); }

    Matrix ctm = baseMatrix; // This leads from user space to device space.
    CPcl5Path path = {};
    Pcl5ClipStack clips = {}; // The innermost clip is the last.
    Pcl5StrokeParams stroke = {};
    Pcl5Color color = {};
    PatternDefinition pattern = {};
    CPcl5Font font = {};
    Matrix fontMatrix = {}; // This leads from ems, with y up, to user space.
};

} // namespace DrunVexa::pcl5
