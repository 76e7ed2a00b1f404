// The rows of the pieces that wait to be merged, and the rows of a merged image made from them.
#pragma once

#include "rip/images/mergegroups.h"
#include "rip/images/resampler.h"
#include "rip/kernel/value.h"

#include <span>
#include <vector>

namespace rip {

// The spool lies in memory up to ImageMergeDiskThreshold. Beyond that it moves to the file ImageMergeFilename, which is
// deleted with it.
class merge_spool {
public:
    explicit merge_spool(rip_context* context) : ctx(context) {}
    ~merge_spool() { clear(); }
    merge_spool(const merge_spool&) = delete;
    merge_spool& operator=(const merge_spool&) = delete;

    // All writing comes before the reading.
    rip_status write(std::span<const uint8_t> bytes);
    rip_status read(int64_t offset, std::span<uint8_t> bytes);
    int64_t size() const { return written; }
    void clear();

private:
    rip_context* ctx;
    std::vector<uint8_t> memory;
    ps_value file{rip_status::ok}; // The spool holds a reference to it, if there is one.
    int64_t written = 0;

    rip_status move_to_file();
};

// Makes the rows of a group's image, from the first to the last.
class merge_assembler {
public:
    // `format` tells the components and bits; its size doesn't matter.
    merge_assembler(const merge_group& merged, const sample_grid& format, merge_spool& rows);

    rip_status next_row();
    // Gives the pixels of the row that no piece covers the colour of their neighbours. Readers that scale an image and
    // its mask apart would otherwise show a dark line along the pieces.
    void spread_edges();
    std::vector<uint8_t> samples;
    std::vector<uint8_t> covered; // A pixel's bit is set when some piece lies there.

private:
    const merge_group& group;
    const sample_grid grid;
    const size_t pixel_bytes; // It counts only for samples of whole bytes.
    merge_spool& spool;
    int64_t y;
    std::vector<const merge_piece*> waiting; // These have not begun yet; the next one comes last.
    std::vector<const merge_piece*> open;
    std::vector<uint8_t> piece_row;

    rip_status copy_row_of(const merge_piece& piece);
    void copy_pixel(const uint8_t* from_row, int32_t from, int32_t to);
};

} // namespace rip
