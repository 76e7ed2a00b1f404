// What engine folders may ask about the job that draws SDK pages: the plain part of the adapter's record. ctx->dom is
// null outside such jobs.
#pragma once

#include "rip/kernel/context.h"

#include <cstdint>

namespace rip {

enum dom_job_flags : uint32_t {
    dom_pdf_output = 0x1, // marks go to the distiller
    dom_pdf_x = 0x2,
    dom_pdf_a = 0x4,
    dom_no_transparency_groups = 0x8,
    dom_postscript_output = 0x800,
    dom_render = 0x1000,
};

struct dom_globals {
    uint32_t job_flags = dom_render;
    bool target_is_rgb = false, target_is_gray = false; // their process colorants keep their names
    bool allow_restricted_fonts = true;                 // when writing PDF: to embed them
    bool keep_type1_hints = true;                       // even doubtful ones
    const char* compliance_note = nullptr;              // static text; the last thing that the PDF writer objected to
};

} // namespace rip
