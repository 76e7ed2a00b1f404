// The engine's folders learn from this record about the job that draws SDK pages. The page adapter derives its own
// record from it. ctx->dom is null outside such jobs.
#pragma once

#include "rip/kernel/context.h"

#include <cstdint>
#include <string>
#include <vector>

namespace rip {

enum dom_job_flags : uint32_t {
    dom_pdf_output = 0x1, // The marks go to the distiller.
    dom_pdf_x = 0x2,
    dom_pdf_a = 0x4,
    dom_no_transparency_groups = 0x8,
    // These four tell which compressed images are copied as they are.
    dom_passes_jbig2 = 0x10,
    dom_passes_jpeg2000 = 0x20,
    dom_passes_lzw = 0x40,
    dom_passes_other_filters = 0x80,
    dom_glyph_zero_rule = 0x200, // Glyph 0 of a font must not be shown under its own number.
    dom_blocks_notdef = 0x400,   // Text that shows a notdef glyph is an error.
    dom_postscript_output = 0x800,
    dom_render = 0x1000,
};

struct dom_globals {
    uint32_t job_flags = dom_render;
    bool allow_restricted_fonts = true;    // Fonts with a restrictive licence may be embedded in a PDF.
    bool retain_clipped_content = false;   // Marks that lie wholly outside the clip are written too.
    const char* compliance_note = nullptr; // This static text tells what the PDF writer last objected to.
};

// control::encryption describes a document's security handler with this record.
struct pdf_encryption_details {
    ps_value filter; // A public-key handler has its name here. For the standard handler it is 0.
    uint32_t flags;  // Bit 0x1 marks a public-key handler, and bit 0x2 the owner's password.
    int32_t permissions;
    int32_t version, revision; // These are the entries V and R of the encryption dictionary.
    int32_t key_bits;
    bool encrypts_metadata;
};

// The host offers its installed fonts through this interface.
class host_fonts {
public:
    // Returns the file of the font with this name, or nothing. In a collection the font comes first.
    virtual std::vector<uint8_t> read_font(const std::string& name) = 0;
    // Names the font that stands in where one of the 35 standard fonts lacks glyphs. The name is empty when none does.
    virtual std::string base35_replacement(const std::string& name) const = 0;

protected:
    ~host_fonts() = default;
};

// A job that builds SDK pages from marks has this record in ctx->capture, which is null in other jobs. The host derives
// its own record from it.
struct capture_globals {
    bool remap_identity_fonts = true; // Substitutes for Identity CIDFonts find their glyphs through ToUnicode.
    host_fonts* fonts = nullptr;      // When it is null, there are only the engine's own fonts.
};

} // namespace rip
