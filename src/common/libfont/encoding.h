// From Unicode to the codes by which a font program finds its glyphs.
#pragma once

#include <ft2build.h>
#include FT_FREETYPE_H

#include <cstdint>
#include <memory>

namespace DIZ {

// Used by one thread at a time.
class CEncoding {
public:
    virtual ~CEncoding() = default;
    virtual uint32_t mapCode(uint32_t codePoint) = 0; // 0: there is none
};

// Selects the best of the face's character maps.
std::unique_ptr<CEncoding> chooseEncoding(FT_Face face);

} // namespace DIZ
