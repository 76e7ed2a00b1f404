// JBIG2Decode: the rows of a JBIG2 image's first page. 1 is white, as PDF has it.
#include "rip/images/filters/codecs.h"
#include "rip/images/filters/jbig2.h"

#include "rip/kernel/context.h"
#include "rip/kernel/dict.h"
#include "rip/kernel/losses.h"

#include <algorithm>
#include <utility>

namespace rip {

namespace {

// The first decode call reads the whole page into `rows`; that call and later ones hand out pieces
// of it from `next` on. `decoded` is set only after read_all has succeeded, so a call that stopped
// early enters read_all again.
class jbig2_filter final : public decode_filter {
public:
    explicit jbig2_filter(ps_value globals) : globals(globals) {}

    file_step decode(rip_context* ctx, std::span<uint8_t> room, size_t& made) override {
        if (!decoded) {
            if (file_step step = read_all(ctx); step != file_step::ready)
                return step;
            decoded = true;
        }
        // With 100 bytes left and room for 64, one call makes 64 and the next makes 36. The end is
        // reported together with the last bytes, not in a call of its own. The copy turns each bit
        // over, because the decoded page has 1 for black.
        made = std::min(room.size(), rows.size() - next);
        std::transform(rows.begin() + static_cast<ptrdiff_t>(next), rows.begin() + static_cast<ptrdiff_t>(next + made),
                       room.begin(), [](uint8_t byte) { return static_cast<uint8_t>(~byte); });
        next += made;
        return next == rows.size() ? file_step::end : file_step::ready;
    }
    file_step close(rip_context* ctx, bool abandon) override {
        // The exchange leaves 0 behind, so a second close does not give the same reference back
        // twice.
        ps_unref(ctx, std::exchange(globals, rip_status::ok));
        rows.clear();
        return decode_filter::close(ctx, abandon);
    }

private:
    file_step read_all(rip_context* ctx) {
        constexpr size_t most_bytes = size_t{1} << 28; // The largest image has a third of this in plain pixels.
        if (globals)
            if (file_step step = ps_file_gather(ctx, ps_as_file(globals), global_data, most_bytes);
                step != file_step::end)
                return step;
        if (file_step step = ps_file_gather(ctx, source_file(), data, most_bytes); step != file_step::end)
            return step;
        // Thrown by the listener below to leave the decoder from any depth; it is caught in this
        // method and goes no further.
        struct interrupted {};
        jbig2_decoder decoder;
        decoder.refines_single_instances = ctx->params.jbig2_ref_agg1;
        // The decoder calls this with the number of pixels at hand, which are charged at 7 units
        // each: a row of 1000 pixels costs 7000.
        decoder.between_rows = [ctx](int64_t pixels) {
            constexpr uint64_t per_pixel = 7;
            rip_host_long_poll(ctx);
            if (failed(rip_spend(ctx, static_cast<uint64_t>(pixels) * per_pixel)) ||
                ctx->pending_interrupt.load(std::memory_order_relaxed) != rip_status::ok)
                throw interrupted{};
        };
        try {
            decoder.read(global_data);
            decoder.read(data);
            rows = decoder.take_page().bits;
        } catch (const interrupted&) {
            return fail(ctx, "Interrupted");
        } catch (const jbig2_trouble& trouble) {
            return fail(ctx, trouble.message);
        }
        if (decoder.damage())
            rip_report_loss(ctx, {"A JBIG2 image is damaged; parts of it are wrong or missing", nullptr});
        global_data = data = {};
        return file_step::ready;
    }

    ps_value globals; // a file, counted, or 0
    std::vector<uint8_t> global_data, data, rows;
    bool decoded = false;
    size_t next = 0;
};

} // namespace

ps_value jbig2_filter_create(rip_context* ctx, ps_value source, ps_value params) {
    ps_value globals = ps_dict_get(params, "JBIG2Globals"_n);
    // A missing entry and a null one both become 0, which read_all takes to mean that there are no
    // global segments.
    if (globals == ps_no_value || globals.is_null())
        globals = rip_status::ok;
    else if (!ps_is_file(globals)) {
        ps_set_errorinfo(ctx, "JBIG2Globals"_n, globals);
        return rip_status::typecheck;
    }
    const ps_value filter =
        filter_decode_new(ctx, std::make_unique<jbig2_filter>(globals), "JBIG2Decode"_n, 65536, source, params);
    // The reference is taken only once the filter exists, and close gives it back. After a failure
    // there is nothing to undo.
    if (ps_is_file(filter))
        ps_ref(globals);
    return filter;
}

} // namespace rip
