// From Unicode to the codes by which a font program finds its glyphs.
#pragma once

#include <ft2build.h>
#include FT_FREETYPE_H

#include <cstdint>
#include <memory>

namespace DIZ {

// One thread uses an encoding at a time.
class CEncoding {
public:
    virtual ~CEncoding() = default;
    virtual uint32_t mapCode(uint32_t codePoint) = 0; // Returns 0 if the character has no code.
};

// Selects the best of the face's character maps, and returns the encoding that leads to its codes.
std::unique_ptr<CEncoding> chooseEncoding(FT_Face face);

} // namespace DIZ
