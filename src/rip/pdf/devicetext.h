// The text of PDF pages as PostScript's text looks to devices that write fonts (fonts/textrun.h).
#pragma once

#include "rip/fonts/textrun.h"
#include "rip/pdf/fonts.h"

namespace rip {

struct pdf_exec_state;

// True if a device may want text in that form. The SDK's pages are made in another way.
bool pdf_text_is_kept(const rip_context* ctx);

// Describes the glyphs of a run, which must have been placed. PDF's fonts have no dictionaries, so they get some that
// last as long as they do.
rip_status pdf_describe_glyphs(rip_context* ctx, const pdf_text_run& run, std::vector<text_glyph>& glyphs);

// A glyph of a Type 3 font on its way to devices that keep the procedures of glyphs.
class pdf_kept_glyph {
public:
    // `state` is that of the text, and `to_device` leads from the font's glyph space to the glyph's place.
    rip_status choose(rip_context* ctx, const pdf_exec_state& state, const pdf_font_data& shown_font, uint32_t code,
                      const rip_matrix& to_device, bool is_invisible);
    // Returns `handled` when the device has the glyph, and has shown it. Otherwise the procedure has to run.
    rip_status offer(rip_context* ctx) const;
    // The procedure has come to its d0 or d1, with two or six operands. A device may take the marks from here on.
    rip_status begin(rip_context* ctx, std::span<const float> metrics);
    // The procedure has ended, but its graphics state is still there. Returns `handled` when the device has kept the
    // marks, and the glyph is to be offered again.
    rip_status end(rip_context* ctx, bool has_failed);

private:
    rip_status choose_variant(rip_context* ctx, size_t most_variants);
    rip_status note_text(rip_context* ctx) const;

    const pdf_exec_state* text = nullptr;
    const pdf_font_data* font = nullptr;
    text_glyph shown{};
    glyph_bracket bracket{};
    rip_matrix start{};
    uint64_t lent_before = 0; // by the resources of the text, before the procedure ran
    bool invisible = false, began = false, can_be_kept = true;
};

} // namespace rip
