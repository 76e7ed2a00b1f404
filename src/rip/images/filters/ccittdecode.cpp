// CCITTFaxDecode: facsimile data as rows of one bit for each pixel.
#include "rip/images/filters/ccitt.h"
#include "rip/images/filters/codecs.h"
#include "rip/images/filters/faxparams.h"
#include "rip/images/filters/rowdecoder.h"

#include "rip/kernel/context.h"
#include "rip/kernel/losses.h"

#include <utility>

namespace rip {

namespace {

class ccitt_decoder final : public row_decoder {
public:
    ccitt_decoder(const fax_params& params, int32_t damaged_rows, bool repairs)
        : params(params), damaged_rows(damaged_rows), repairs(repairs) {
        repeats_rows = true;
    }

    file_step fill(rip_context* ctx) override {
        const file_step step = row_decoder::fill(ctx);
        if (damaged > 0 && !std::exchange(damage_told, true))
            rip_report_loss(ctx, {"A fax image is damaged; parts of it are missing", nullptr});
        return step;
    }

private:
    progress next_row() override {
        fax_reader in{data, bit};
        const progress result = params.rows && rows_done == params.rows ? progress::end : read_row(in);
        // At the end of what is here codes may be incomplete.
        if (in.beyond_end() || (result == progress::failed && in.at + 32 > data.size() * 8))
            return progress::needs_data;
        if (result == progress::end)
            in.align();
        data = data.subspan(in.at / 8);
        bit = in.at % 8;
        if (result == progress::row) {
            row.resize((static_cast<size_t>(params.columns) + 7) / 8);
            fax_paint(changes, params.columns, params.black_is_1, row);
            std::swap(changes, reference);
            ++rows_done;
        }
        return result;
    }

    progress read_row(fax_reader& in) {
        if (params.byte_align)
            align_row(in);
        bool one_dimension = params.k >= 0;
        int ends = 0;
        while (in.skip_end_of_line()) {
            if (params.k > 0) {
                one_dimension = in.peek(1);
                ++in.at;
            }
            if (++ends == (params.k < 0 ? 2 : 6))
                return progress::end;
        }
        if (ends == 0 && params.k > 0) {
            if (params.end_of_line) {
                // A wrong bit has ended the row before too early.
                if (damaged >= damaged_rows || !find_end_of_line(in))
                    return fails("Missing EOL code");
                ++damaged;
                in.skip_end_of_line();
            }
            one_dimension = in.peek(1);
            ++in.at;
        }
        const size_t start = in.at;
        if (!(one_dimension ? fax_decode_1d(in, params.columns, changes)
                            : fax_decode_2d(in, params.columns, reference, changes))) {
            const bool is_near_end = in.at + 32 > data.size() * 8;
            if (params.k < 0 && repairs && !is_near_end) {
                if (++damaged > fax_most_mended_rows)
                    return fails("Bad data decoding 2D line");
                in.at = start;
                fax_mend_2d(in, params.columns, reference, changes);
                return progress::row;
            }
            if (params.k < 0 || damaged >= damaged_rows || is_near_end)
                return fails(one_dimension ? "Bad data decoding 1D line" : "Bad data decoding 2D line");
            ++damaged;
            find_end_of_line(in); // The rest of the row is white.
        }
        return progress::row;
    }

    // Goes on to the next end-of-line code.
    static bool find_end_of_line(fax_reader& in) {
        while (in.peek(12) != 1 && !in.beyond_end())
            ++in.at;
        return !in.beyond_end();
    }

    // Rows begin with a byte, but some encoders mean the pixels and others the end-of-line code in front of them. That
    // code then ends with the byte, and begins within the one before. Where rows needn't have such a code, zeros that
    // fill up a byte can look like one together with those that begin the next row: in runs as long as these.
    void align_row(fax_reader& in) const {
        constexpr int32_t shortest_ambiguous_run = 1792;
        fax_reader behind = in;
        const bool has_code = behind.skip_end_of_line() || behind.beyond_end();
        const bool ends_byte = behind.at % 8 == 0;
        // Group 4 knows no such codes, whatever the parameters say, but some encoders write them. None of its own codes
        // begins with zeros enough to end a byte in this way.
        const bool is_sure =
            params.k < 0 ? ends_byte : params.end_of_line || (ends_byte && params.columns < shortest_ambiguous_run);
        if (!has_code || !is_sure)
            in.align();
    }

    progress fails(const char* text) {
        message = text;
        return progress::failed;
    }

    const fax_params params;
    const int32_t damaged_rows; // This many are no error yet.
    const bool repairs;         // Group 4 data, which can't get back into step, are read as far as they make sense.
    size_t bit = 0;             // where the row begins in the first byte
    int32_t rows_done = 0, damaged = 0;
    bool damage_told = false;
    fax_row reference, changes;
};

} // namespace

ps_value ccitt_decode_create(rip_context* ctx, ps_value source, ps_value params) {
    fax_params fax;
    RETURN_IF_FAILED(fax.read(ctx, params, true));
    auto damaged_rows = static_cast<int32_t>(ctx->params.ccitt_damaged_rows_before_error);
    RETURN_IF_FAILED(filter_param(ctx, params, "DamagedRowsBeforeError"_n, damaged_rows, INT32_MIN, INT32_MAX));
    return filter_decode_new(ctx, std::make_unique<ccitt_decoder>(fax, damaged_rows, ctx->params.repair_broken_pdf),
                             "CCITTFaxDecode"_n, 65536, source, params);
}

} // namespace rip
