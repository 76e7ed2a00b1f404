// A page's content may be cut into streams between any two tokens, even inside an array or a dictionary. So they are
// read through one file.
#include "rip/kernel/filter.h"
#include "rip/kernel/vm.h"
#include "rip/pdf/operators.h"

#include <algorithm>
#include <cstring>
#include <utility>

namespace rip {
namespace {

// Its source is the stream that is being read. The document and the array belong to the page, which outlives the file.
class content_sequence final : public decode_filter {
public:
    content_sequence(pdf_document* document, const ps_array* list) : doc(document), streams(list) {
        one_step_at_a_time = true;
    }

    file_step decode(rip_context* ctx, std::span<uint8_t> room, size_t& made) override {
        const file_step step = input(ctx);
        if (step == file_step::wait)
            return step;
        if (step == file_step::ready) {
            made = std::min(room.size(), static_cast<size_t>(source()->avail));
            std::memcpy(room.data(), source()->ptr, made);
            source()->take(static_cast<int64_t>(made));
            return step;
        }
        // A part that is lost needn't take the others with it.
        if (step == file_step::failed && rip::failed(pdf_tolerate(ctx, rip_status::ioerror, loss_content)))
            return fail(ctx, "Damaged content stream");
        if (std::exchange(source()->cut_short, false))
            rip_report_loss(ctx, loss_content);
        while (next < streams->length) {
            const ps_value file = open(ctx, streams->items[next++]);
            if (ps_is_file(file)) {
                ps_replace(ctx, underlying, file);
                room[made++] = '\n';
                return file_step::ready;
            }
            if (rip::failed(pdf_tolerate(ctx, file.status(), loss_content)))
                return fail(ctx, "Damaged content stream");
        }
        return file_step::end;
    }

private:
    ps_value open(rip_context* ctx, ps_value item) const {
        const ps_holder stream(ctx, pdf_resolve(ctx, doc, item));
        if (!pdf_is_stream(stream.get()))
            return rip_status::typecheck;
        const ps_value file = pdf_content_stream_open(ctx, doc, stream.get().as<pdf_stream>());
        return ps_is_file(file) || file.is_error() ? file : ps_value(rip_status::ioerror);
    }

    pdf_document* doc;
    const ps_array* streams;
    uint32_t next = 0;
};

} // namespace

ps_value pdf_contents_open(rip_context* ctx, pdf_document* doc, ps_array* streams) {
    const ps_value nothing = ps_file_of_bytes(ctx, {});
    if (!ps_is_file(nothing))
        return nothing;
    const ps_value file = filter_decode_new(ctx, std::make_unique<content_sequence>(doc, streams), "Contents"_n, 16384,
                                            nothing, rip_status::ok);
    if (file.is_error())
        ps_unref(ctx, nothing);
    return file;
}

} // namespace rip
