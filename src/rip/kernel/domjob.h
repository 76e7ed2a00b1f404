// What engine folders may ask about the job that draws SDK pages: the plain part of the adapter's record. ctx->dom is
// null outside such jobs.
#pragma once

#include "rip/kernel/context.h"

#include <cstdint>
#include <string>
#include <vector>

namespace rip {

enum dom_job_flags : uint32_t {
    dom_pdf_output = 0x1, // marks go to the distiller
    dom_pdf_x = 0x2,
    dom_pdf_a = 0x4,
    dom_no_transparency_groups = 0x8,
    // Which compressed images are copied as they are.
    dom_passes_jbig2 = 0x10,
    dom_passes_jpeg2000 = 0x20,
    dom_passes_lzw = 0x40,
    dom_passes_other_filters = 0x80,
    dom_later_standard = 0x100,  // PDF/A-2, PDF/A-3 or PDF/X-4
    dom_glyph_zero_rule = 0x200, // glyph 0 of a font must not be shown under its own number
    dom_blocks_notdef = 0x400,   // text that shows a notdef glyph is an error
    dom_postscript_output = 0x800,
    dom_render = 0x1000,
};

struct dom_globals {
    uint32_t job_flags = dom_render;
    bool target_is_rgb = false, target_is_gray = false; // their process colorants keep their names
    bool allow_restricted_fonts = true;                 // when writing PDF: to embed them
    bool incremental_update = false;                    // the PDF is appended to an existing file
    bool retain_clipped_content = false;                // marks that lie wholly outside the clip are written too
    const char* compliance_note = nullptr;              // static text; the last thing that the PDF writer objected to
};

// What control::encryption tells of a document's security handler.
struct pdf_encryption_details {
    ps_value filter; // name of the handler
    uint32_t flags;  // 0x1: public-key handler, else the standard one; 0x2: an option of the standard one
    int32_t numbers[4];
    int32_t option;
};

// The fonts that are installed on the host.
class host_fonts {
public:
    // The file of the font with this name; in a collection it is the first font. Empty: there is none.
    virtual std::vector<uint8_t> read_font(const std::string& name) = 0;
    // The font that stands in for one of the 35 standard ones where that lacks glyphs. Empty: none does.
    virtual std::string base35_replacement(const std::string& name) const = 0;

protected:
    ~host_fonts() = default;
};

// Of jobs that build SDK pages from marks (ctx->capture, null outside them). The host derives its own record from it.
struct capture_globals {
    bool remap_identity_fonts = true; // substitutes of Identity CIDFonts find their glyphs through ToUnicode
    host_fonts* fonts = nullptr;      // null: there are only the engine's own
};

} // namespace rip
