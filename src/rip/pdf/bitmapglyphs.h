// Glyphs of Type 3 fonts that are one bitmap each, as TeX makes them. They are shown from the cache, like the glyphs of
// any other font: as images, their thin strokes would fall between the pixels of small text.
#pragma once

#include "rip/fonts/dots.h"
#include "rip/fonts/program.h"

#include <unordered_map>

namespace rip {

struct dots_capture;

// This program draws the bitmaps in ems.
class pdf_bitmap_glyphs final : public glyph_program {
public:
    // A glyph is drawn into the capture at this many pixels to the em.
    static constexpr float capture_size = 4096;

    bool draw(rip_context* ctx, uint32_t code, outline_builder& out, device_point& advance) override;

    bool knows(uint32_t code) const { return glyphs.contains(code); }
    // False for a glyph that isn't a bitmap, or not known.
    bool has(uint32_t code) const;
    void add(uint32_t code, const dots_capture& drawn);

private:
    std::unordered_map<uint32_t, std::optional<dot_outline>> glyphs; // Those without an outline aren't bitmaps.
};

} // namespace rip
