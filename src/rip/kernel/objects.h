// What only PDF files hold: references to indirect objects, and streams.
#pragma once

#include "rip/kernel/dict.h"
#include "rip/kernel/value.h"

namespace rip {

struct pdf_reference : ps_object { // type_pdf_reference
    int32_t number, generation;
};

struct pdf_stream : ps_object { // type_pdf_stream
    ps_dict* dictionary;        // The stream holds a reference to it.
    int64_t offset;             // The data begins here in the document's file.
    int64_t length;             // It is -1 unless /Length is a direct number.
    int32_t number, generation; // Both are -1 if the stream is no indirect object.
    uint32_t times_run;         // Counts how often a transparency group was run.
};

// Makes an indirect reference in global VM from two integers. Returns null when there is no memory.
pdf_reference* pdf_ref_new(rip_context* ctx, ps_value number, ps_value generation);
// Makes a stream in the VM that ctx->vm_mode names, and adds a reference to the dictionary.
pdf_stream* pdf_stream_new(rip_context* ctx, ps_dict* dict, int64_t offset, int64_t length, int32_t number,
                           int32_t generation);
bool pdf_stream_release(rip_context* ctx, ps_object* stream);

} // namespace rip
