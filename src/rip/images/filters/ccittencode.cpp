// CCITTFaxEncode: rows of one bit for each pixel as facsimile data.
#include "rip/images/filters/ccitt.h"
#include "rip/images/filters/codecs.h"
#include "rip/images/filters/faxparams.h"

#include <algorithm>

namespace rip {

namespace {

// Gathers the incoming bytes into whole rows, turns each into its colour changes and writes these
// as Group 3 or Group 4 codes. The sign of K chooses the scheme, and the row before serves as
// reference for two-dimensional rows. Bits that don't fill a byte wait in the writer between
// calls, so finish has to come last.
class ccitt_encoder final : public encode_filter {
public:
    explicit ccitt_encoder(const fax_params& params) : params(params) {}

    bool encode(rip_context*, std::span<const uint8_t> data, std::vector<uint8_t>& out) override {
        writer.out = &out;
        const size_t row_bytes = (static_cast<size_t>(params.columns) + 7) / 8;
        while (!data.empty()) {
            // Blocks may end within a row. With 30 columns a row has 4 bytes, so a block of 6
            // completes one and leaves 2 for the next call.
            const size_t n = std::min(row_bytes - row.size(), data.size());
            row.insert(row.end(), data.begin(), data.begin() + static_cast<ptrdiff_t>(n));
            data = data.subspan(n);
            if (row.size() == row_bytes)
                write_row();
        }
        return true;
    }
    // A row that isn't complete is left out.
    bool finish(rip_context*, std::vector<uint8_t>& out) override {
        writer.out = &out;
        // For Group 4, two codes of 12 bits make up fax_end_of_block. With K above 0 each of the
        // six has a tag bit: 78 bits.
        for (int i = 0; params.end_of_block && i < (params.k < 0 ? 2 : 6); ++i) {
            writer.put(1, 12);
            if (params.k > 0)
                writer.put(1, 1);
        }
        writer.align();
        return true;
    }

private:
    void write_row() {
        fax_scan(row, params.columns, params.black_is_1, changes);
        row.clear();
        // With K = 4, rows 0, 4, 8 and so on stand alone. A negative K has no such rows, and its
        // first refers to the empty, thus white, reference.
        const bool one_dimension = params.k == 0 || (params.k > 0 && rows_done % params.k == 0);
        if (params.end_of_line)
            writer.put(1, 12);
        if (params.k > 0)
            writer.put(one_dimension, 1);
        if (one_dimension)
            fax_encode_1d(writer, params.columns, changes);
        else
            fax_encode_2d(writer, params.columns, reference, changes);
        if (params.byte_align)
            writer.align();
        // One-dimensional rows are kept as well, as the next row may refer to them.
        std::swap(changes, reference);
        ++rows_done;
    }

    const fax_params params;
    fax_writer writer{};
    std::vector<uint8_t> row;
    fax_row reference, changes;
    int64_t rows_done = 0;
};

} // namespace

ps_value ccitt_encode_create(rip_context* ctx, ps_value target, ps_value params) {
    fax_params fax;
    RETURN_IF_FAILED(fax.read(ctx, params, false));
    return filter_encode_new(ctx, std::make_unique<ccitt_encoder>(fax), "CCITTFaxEncode"_n, 4096, target, params);
}

} // namespace rip
