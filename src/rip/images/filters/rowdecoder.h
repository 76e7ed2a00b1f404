// The base of the image decoders that make row after row and find the end of their data themselves. Whatever follows
// the image stays unread in the source.
#pragma once

#include "rip/kernel/filter.h"

#include <string>

namespace rip {

class row_decoder : public decode_filter {
public:
    row_decoder() { holds_last_byte = true; }
    file_step decode(rip_context* ctx, std::span<uint8_t> room, size_t& made) final;

protected:
    enum class progress { row, needs_data, end, failed };
    // Fills `row`. After `needs_data` it is called again with more bytes in `data`, or with `source_ended` set.
    virtual progress next_row() = 0;

    std::vector<uint8_t> row;
    std::span<const uint8_t> data; // The decoder moves its start on when it has used bytes.
    bool source_ended = false;
    // The decoder knows that this many bytes of `data` belong to it, whatever they look like. It sets it before it
    // returns `needs_data`.
    size_t certain = 0;
    // Decoders that try a row again from its start when more data come set this. Long rows then get their data in large
    // amounts, which may reach beyond the image.
    bool repeats_rows = false;
    std::string message; // The decoder sets it before it returns `failed`.

    // Decoders that keep their data override this. It gets all bytes that come into `data`; those that are left there
    // in the end don't belong to the image.
    virtual void see_input(std::span<const uint8_t> /*bytes*/) {}

private:
    file_step fetch(rip_context* ctx);

    size_t row_at = 0; // The reader has got this many bytes of `row`.
    std::vector<uint8_t> bytes;
    size_t borrowed = 0; // This many of `bytes` are still in the source, which gives them up once they are used.
    bool finished = false;
};

} // namespace rip
