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

// What control::encryption tells of a document's security handler.
struct pdf_encryption_details {
    ps_value filter; // name of the handler
    uint32_t flags;  // 0x1: public-key handler, else the standard one; 0x2: an option of the standard one
    int32_t numbers[4];
    int32_t option;
};

// Of jobs that build SDK pages from marks (ctx->capture, null outside them). The host derives its own record from it.
struct capture_globals {
    bool transformed_form_capture = false; // forms are kept under the transformation that they are drawn with
    // Fonts that stand in for the 35 standard ones. Null: none do.
    ps_value (*base35_substitute)(rip_context*, ps_value font) = nullptr; // ps_no_value: keep it
    bool (*base35_names_match)(rip_context*, ps_value base, ps_value font) = nullptr;
};

} // namespace rip
