/*
 * Keeps the rows of pieces end to end, in memory or in a temporary file, and puts them together
 * into the rows of one image. The assembler sorts the pieces by their first row; next_row() then
 * drops those that have ended, opens those that have begun and reads one row of each through the
 * offset that the piece carries. Every call overwrites `samples` and `covered`, so spread_edges()
 * belongs between two calls. The group and the spool must outlive the assembler, which holds
 * references to both.
 */
#include "rip/images/mergespool.h"

#include "rip/graphics/bitrows.h"
#include "rip/kernel/context.h"
#include "rip/kernel/file.h"

#include <algorithm>
#include <cstring>
#include <functional>
#include <utility>

namespace rip {

rip_status merge_spool::write(std::span<const uint8_t> bytes) {
    const auto size = static_cast<int64_t>(bytes.size());
    // With a threshold of 100 and 90 bytes written, 10 more stay in memory, but 11 move everything
    // to the file first.
    if (!file && written + size > static_cast<uint32_t>(ctx->params.image_merge_disk_threshold))
        RETURN_IF_FAILED(move_to_file());
    if (file) {
        RETURN_IF_FAILED(ps_file_write(ctx, ps_as_file(file), bytes.data(), size));
    } else {
        memory.insert(memory.end(), bytes.begin(), bytes.end());
    }
    written += size;
    return rip_status::ok;
}

rip_status merge_spool::move_to_file() {
    const ps_value name = ctx->params.image_merge_filename;
    if (!ps_is_string(name))
        return rip_status::typecheck;
    if (name.as<ps_string>()->length == 0)
        return rip_status::rangecheck;
    const ps_value opened = ps_file_open_temp(ctx, name.as<ps_string>()->text());
    if (opened.is_error())
        return opened.status();
    file = opened;
    // write() has not yet added its new bytes to `written`, so this is still the size of `memory`.
    // The vector taken out lives until the call returns.
    return ps_file_write(ctx, ps_as_file(file), std::exchange(memory, {}).data(), written);
}

rip_status merge_spool::read(int64_t offset, std::span<uint8_t> bytes) {
    if (file)
        return ps_file_seek_read(ctx, ps_as_file(file), offset, bytes.data(), static_cast<int64_t>(bytes.size()));
    std::copy_n(memory.begin() + offset, bytes.size(), bytes.begin());
    return rip_status::ok;
}

void merge_spool::clear() {
    ps_unref(ctx, std::exchange(file, rip_status::ok));
    memory.clear();
    written = 0;
}

merge_assembler::merge_assembler(const merge_group& merged, const sample_grid& format, merge_spool& rows)
    : group(merged), grid(format.resized(static_cast<int32_t>(merged.bounds.width()), 1)),
      pixel_bytes(format.resized(1, 1).row_bytes()), spool(rows), y(merged.bounds.y0) {
    constexpr size_t slack = 8; // devices read masks by whole words
    samples.resize(grid.row_bytes() + slack);
    covered.resize(sample_grid{grid.width, 1, 1, 1}.row_bytes() + slack);
    for (const merge_piece& piece : group.pieces)
        waiting.push_back(&piece);
    std::ranges::sort(waiting, std::greater{}, [](const merge_piece* piece) { return piece->place.y0; });
}

rip_status merge_assembler::next_row() {
    // The end is exclusive: a piece with y0 = 10 and y1 = 14 gives rows 10 to 13.
    std::erase_if(open, [this](const merge_piece* piece) { return piece->place.y1 <= y; });
    for (; !waiting.empty() && waiting.back()->place.y0 <= y; waiting.pop_back())
        open.push_back(waiting.back());
    std::ranges::fill(samples, uint8_t{0});
    std::ranges::fill(covered, uint8_t{0});
    for (const merge_piece* piece : open)
        RETURN_IF_FAILED(copy_row_of(*piece));
    ++y;
    return rip_status::ok;
}

rip_status merge_assembler::copy_row_of(const merge_piece& piece) {
    piece_row.resize(grid.resized(piece.width, 1).row_bytes());
    // If that piece is mirrored, y = 10 reads its row 3 and y = 13 its row 0.
    const int64_t row = piece.mirrored_y ? piece.place.y1 - 1 - y : y - piece.place.y0;
    RETURN_IF_FAILED(spool.read(piece.spool_offset + row * static_cast<int64_t>(piece_row.size()), piece_row));

    const auto left = static_cast<int32_t>(piece.place.x0 - group.bounds.x0);
    bitrow_fill(covered.data(), left, left + piece.width);
    // One-bit pixels may begin in the middle of a byte, so they are copied singly, as mirrored
    // ones are.
    if (grid.bits > 1 && !piece.mirrored_x) {
        std::ranges::copy(piece_row, &samples[static_cast<size_t>(left) * pixel_bytes]);
        return rip_status::ok;
    }
    for (int32_t x = 0; x < piece.width; ++x)
        copy_pixel(piece_row.data(), x, left + (piece.mirrored_x ? piece.width - 1 - x : x));
    return rip_status::ok;
}

// For one bit only set pixels are written, so the target must be clear beforehand; next_row() sees
// to that.
void merge_assembler::copy_pixel(const uint8_t* from_row, int32_t from, int32_t to) {
    if (grid.bits > 1)
        std::memcpy(&samples[static_cast<size_t>(to) * pixel_bytes], from_row + static_cast<size_t>(from) * pixel_bytes,
                    pixel_bytes);
    else if (bitrow_get(from_row, from))
        bitrow_set(samples.data(), to);
}

// If only pixels 2 and 5 of seven are covered, 0, 1, 3 and 4 take the colour of 2, and 6 that of
// 5. `covered` stays as it is. A row without any covered pixel is left alone.
void merge_assembler::spread_edges() {
    int32_t first = 0;
    while (first < grid.width && !bitrow_get(covered.data(), first))
        ++first;
    for (int32_t x = first; x-- > 0 && first < grid.width;)
        copy_pixel(samples.data(), first, x);
    for (int32_t x = first + 1; x < grid.width; ++x)
        if (!bitrow_get(covered.data(), x))
            copy_pixel(samples.data(), x - 1, x);
}

} // namespace rip
