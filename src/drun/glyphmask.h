// Printer drivers and older TeX documents have fonts whose glyphs are drawn, each as one bitmap.
#pragma once

#include "controller/values/geometry.h"
#include "dom/domtypes.h"

#include <optional>
#include <string>
#include <vector>

namespace DIZ {

class IDOMGlyph;

struct CGlyphMask {
    int32_t width, height;
    Matrix toGlyph;   // from columns and rows
    std::string rows; // Each row has whole bytes, in which a set bit is ink.
};

// Returns nothing for a glyph that has colours or other content, or whose bitmap is damaged or very large.
std::optional<CGlyphMask> findGlyphMask(IEDLClassFactory* factory, const IDOMGlyph& glyph);

// Returns the contours that follow the edges of the dots, in glyph space. They are filled by the non-zero rule. Nothing
// is returned if they have too many corners to be of use.
std::optional<std::vector<std::vector<Point>>> traceGlyphMask(const CGlyphMask& mask);

} // namespace DIZ
