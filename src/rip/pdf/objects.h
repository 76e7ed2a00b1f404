// What only PDF files hold: references to indirect objects, and streams.
#pragma once

#include "rip/kernel/dict.h"
#include "rip/kernel/value.h"

namespace rip {

struct pdf_reference : ps_object { // type_pdf_reference
    int32_t number, generation;
};

struct pdf_stream : ps_object { // type_pdf_stream
    ps_dict* dictionary;        // counted
    int64_t offset;             // of the data in the document's file
    int64_t length;             // -1: its dictionary doesn't tell directly
    int32_t number, generation; // of the object it is, -1 when it is none
};

// In global VM; null when there is no memory. Both arguments are integers.
pdf_reference* pdf_ref_new(rip_context* ctx, ps_value number, ps_value generation);
// In ctx->vm_mode. Adds a reference to the dictionary.
pdf_stream* pdf_stream_new(rip_context* ctx, ps_dict* dict, int64_t offset, int64_t length, int32_t number,
                           int32_t generation);
bool pdf_stream_release(rip_context* ctx, ps_object* stream);

} // namespace rip
