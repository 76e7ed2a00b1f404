/*
 * Turns the rows that a subclass makes into a stream of bytes. decode empties the row into the
 * caller's room and asks next_row for another once the last is used up; when that needs more data,
 * fetch gets it. Fetched bytes stay in the source until the next fetch or the end of the image, so
 * that those the decoder leaves in data can be read by others.
 */
#include "rip/images/filters/rowdecoder.h"

#include <algorithm>
#include <utility>

namespace rip {

file_step row_decoder::decode(rip_context* ctx, std::span<uint8_t> room, size_t& made) {
    for (;;) {
        const size_t n = std::min(row.size() - row_at, room.size() - made);
        std::copy_n(row.data() + row_at, n, room.data() + made);
        row_at += n;
        made += n;
        if (row_at < row.size())
            return file_step::ready;
        if (finished)
            return file_step::end;
        switch (next_row()) {
        case progress::row:
            row_at = 0;
            break;
        case progress::needs_data: {
            // To try a row of many megabytes again with each small piece of its data would take hours.
            constexpr size_t long_row = 1 << 20;
            const size_t wanted = repeats_rows && data.size() > long_row ? 2 * data.size() : 0;
            do {
                if (file_step got = fetch(ctx); got != file_step::ready)
                    return got;
            } while (data.size() < wanted && !source_ended);
            break;
        }
        case progress::end:
            finished = true;
            // With 100 bytes borrowed and 30 of them left in data, the source gives up 70 and goes
            // on with the other 30.
            source()->take(static_cast<int64_t>(borrowed - std::min(borrowed, data.size())));
            borrowed = 0;
            break;
        case progress::failed:
            return fail(ctx, message.c_str());
        }
    }
}

file_step row_decoder::fetch(rip_context* ctx) {
    if (source_ended)
        return file_step::end;
    source()->take(static_cast<int64_t>(borrowed));
    borrowed = 0;
    const bool is_in_program = filter_find_program(ctx, source_file()) == source_file();
    size_t length = std::exchange(certain, 0);
    // If 500 bytes are certain and 200 of them are already in data, 300 are still to come.
    length -= std::min(length, data.size());
    const file_step got =
        is_in_program && length == 0 ? filter_find_program_line(ctx, source_file(), length) : input(ctx);
    if (got == file_step::wait || got == file_step::failed)
        return got;
    bytes.erase(bytes.begin(), bytes.end() - static_cast<ptrdiff_t>(data.size()));
    if (got == file_step::end) {
        // This still counts as ready, so that next_row can finish with what it has. If it asks
        // again, the next fetch ends the decoding.
        source_ended = true;
    } else {
        const auto unread = static_cast<size_t>(source()->avail);
        borrowed = is_in_program ? std::min(length, unread) : unread;
        bytes.insert(bytes.end(), source()->ptr, source()->ptr + borrowed);
        see_input({source()->ptr, borrowed});
    }
    data = bytes;
    return file_step::ready;
}

} // namespace rip
