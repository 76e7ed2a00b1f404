// What the decoders of images share that make row after row and find the end of their data themselves: what follows
// the image stays in the source.
#pragma once

#include "rip/images/filters/filter.h"

#include <string>

namespace rip {

class row_decoder : public decode_filter {
public:
    row_decoder() { holds_last_byte = true; }
    file_step decode(rip_context* ctx, std::span<uint8_t> room, size_t& made) final;

protected:
    enum class progress { row, needs_data, end, failed };
    // Fills `row`. needs_data: it is called again with more bytes in `data`; with source_ended there are none.
    virtual progress next_row() = 0;

    std::vector<uint8_t> row;
    std::span<const uint8_t> data; // move its start on when bytes have been used
    bool source_ended = false;
    std::string message; // of a failure

private:
    file_step fetch(rip_context* ctx);

    size_t row_at = 0; // what the reader has of it
    std::vector<uint8_t> bytes;
    size_t borrowed = 0; // of the source's: it gives them up when they are used
    bool finished = false;
};

} // namespace rip
