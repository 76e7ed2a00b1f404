// What the writers of the font programs have in common.
#pragma once

#include "rip/translator/fonttable.h"
#include "rip/translator/options.h"

#include <ranges>

namespace rip {

// Writes one font into a document, or adds to it the glyphs that were first shown since.
struct xlat_font_writer {
    const xlat_options& options;
    const xlat_font& font;
    xlat_written_fonts::font& written;
    xlat_text& out;

    // True if the document has the font already, so that only its new glyphs are written.
    bool is_addition() const { return written.glyphs > 0; }
    // True if later pages may add glyphs.
    bool may_grow() const { return options.mode == xlat_mode::streamed; }
    auto new_glyphs() const { return font.glyphs | std::views::drop(written.glyphs); }
    // Returns the size for a dictionary that has an entry for each glyph.
    size_t capacity() const { return (may_grow() && !font.collection ? 256 : font.glyphs.size()) + 4; }

    // ----- fontwriter.cpp
    void begin_font(std::string_view magic) const;
    void end_font() const;
    void write_encoding() const;
    void write_font_info() const;
    void add_unicode() const;
    void write_box(bool whole_numbers) const;
    // An em has this many units of the font's glyph space.
    void write_paint_type(float units_per_em) const;
    void write_vertical_metrics() const;
    void write_type3() const;
    void write_cid_type1() const;
    int32_t cid_count() const;
    void write_cid_identity() const;

    // ----- type1.cpp
    void write_type1() const;
    void write_cid_type0() const;

    // ----- type42.cpp
    void write_type42() const;
    void write_cid_type2() const;
};

} // namespace rip
