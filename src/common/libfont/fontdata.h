// The data of fonts, shared by all who have a font open.
#pragma once

#include "dom/domtypes.h"

#include <memory>
#include <vector>

namespace DIZ {

// Reads the whole font, or returns the data that somebody holds already: every thread that renders opens fonts itself,
// and large ones must not lie in memory once for each. Returns null if the source can't be read. Any thread may call
// it.
std::shared_ptr<const std::vector<uint8_t>> readFontData(IDOMFontSource& source);

// True if glyphs must keep the shape that they have without the font's hints.
bool forbidsHints(const IDOMFontSource& source);

} // namespace DIZ
