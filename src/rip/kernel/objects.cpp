/*
 * Allocates and fills the references and streams that come from PDF files. A stream takes its own
 * reference to its dictionary when it is made, and pdf_stream_release gives that reference back.
 */
#include "rip/kernel/objects.h"

#include "rip/kernel/context.h"
#include "rip/kernel/vm.h"

#include <utility>

namespace rip {

pdf_reference* pdf_ref_new(rip_context* ctx, ps_value number, ps_value generation) {
    auto* ref = vm_new<pdf_reference>(ctx, type_pdf_reference, attr_global);
    if (ref) {
        // A number that no object can have leads to object 0, which is always null.
        const bool exists = std::in_range<int32_t>(number.integer()) && std::in_range<int32_t>(generation.integer());
        // Both fall to zero together: number 5 with generation 2147483648 becomes 0 0.
        ref->number = exists ? static_cast<int32_t>(number.integer()) : 0;
        ref->generation = exists ? static_cast<int32_t>(generation.integer()) : 0;
    }
    return ref;
}

pdf_stream* pdf_stream_new(rip_context* ctx, ps_dict* dict, int64_t offset, int64_t length, int32_t number,
                           int32_t generation) {
    auto* stream = vm_new<pdf_stream>(ctx, type_pdf_stream, ctx->vm_mode);
    if (stream) {
        // Taken once the stream exists, so a failed allocation leaves the dictionary's count
        // alone.
        ps_ref(dict);
        stream->dictionary = dict;
        stream->offset = offset;
        stream->length = length;
        stream->number = number;
        stream->generation = generation;
        stream->times_run = 0;
    }
    return stream;
}

bool pdf_stream_release(rip_context* ctx, ps_object* stream) {
    ps_unref(ctx, static_cast<pdf_stream*>(stream)->dictionary);
    return true;
}

} // namespace rip
