// CCITTFaxEncode: rows of one bit for each pixel as facsimile data.
#include "rip/images/filters/ccitt.h"
#include "rip/images/filters/filter.h"

#include <algorithm>
#include <tuple>

namespace rip {

namespace {

class ccitt_encoder final : public encode_filter {
public:
    rip_status read_params(rip_context* ctx, ps_value params) {
        int32_t rows = 0; // not needed
        for (auto [key, value, least] :
             {std::tuple{"K"_n, &k, INT32_MIN}, {"Columns"_n, &columns, 1}, {"Rows"_n, &rows, 0}})
            if (rip_status error = filter_param(ctx, params, key, *value, least, INT32_MAX - 64); failed(error))
                return error;
        for (auto [key, value] : {std::pair{"EndOfLine"_n, &end_of_line},
                                  {"EncodedByteAlign"_n, &byte_align},
                                  {"EndOfBlock"_n, &end_of_block},
                                  {"BlackIs1"_n, &black_is_1}})
            if (rip_status error = filter_param(ctx, params, key, *value); failed(error))
                return error;
        return rip_status::ok;
    }

    bool encode(rip_context*, std::span<const uint8_t> data, std::vector<uint8_t>& out) override {
        writer.out = &out;
        const size_t row_bytes = (static_cast<size_t>(columns) + 7) / 8;
        while (!data.empty()) {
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
        for (int i = 0; end_of_block && i < (k < 0 ? 2 : 6); ++i) {
            writer.put(1, 12);
            if (k > 0)
                writer.put(1, 1);
        }
        writer.align();
        return true;
    }

private:
    void write_row() {
        fax_scan(row, columns, black_is_1, changes);
        row.clear();
        const bool one_dimension = k == 0 || (k > 0 && rows_done % k == 0);
        if (end_of_line)
            writer.put(1, 12);
        if (k > 0)
            writer.put(one_dimension, 1);
        if (one_dimension)
            fax_encode_1d(writer, columns, changes);
        else
            fax_encode_2d(writer, columns, reference, changes);
        if (byte_align)
            writer.align();
        std::swap(changes, reference);
        ++rows_done;
    }

    int32_t k = 0, columns = 1728;
    bool end_of_line = false, byte_align = false, end_of_block = true, black_is_1 = false;
    fax_writer writer{};
    std::vector<uint8_t> row;
    fax_row reference, changes;
    int64_t rows_done = 0;
};

} // namespace

ps_value ccitt_encode_create(rip_context* ctx, ps_value target, ps_value params) {
    auto encoder = std::make_unique<ccitt_encoder>();
    if (rip_status error = encoder->read_params(ctx, params); failed(error))
        return error;
    return filter_encode_new(ctx, std::move(encoder), "CCITTFaxEncode"_n, 4096, target, params);
}

} // namespace rip
