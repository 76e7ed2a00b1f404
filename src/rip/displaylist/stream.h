// Display lists are kept in streams: growing sequences of bytes. Their blocks lie in memory, and beyond a budget in a
// temporary file.
#pragma once

#include "rip/kernel/value.h"

#include <cstddef>
#include <cstdint>
#include <string>
#include <vector>

namespace rip {

// A position tells where something lies in a stream. It stays valid until the stream is cleared.
struct dl_position {
    uint32_t block = UINT32_MAX;
    uint32_t offset : 31 = 0;
    uint32_t has_bits : 1 = 0; // The samples of an image are kept there as bits, see record.cpp.

    explicit operator bool() const { return block != UINT32_MAX; }
    bool operator==(const dl_position&) const = default;
};

// The streams of one list may keep this many bytes in memory together.
struct dl_budget {
    uint64_t limit = UINT64_MAX, used = 0;
    // A stream is written to its file, and read back, block by block. With its header, the usual block fills whole
    // units of the instance's memory.
    size_t largest_block = (size_t{256} << 10) - 64;
    dl_budget* whole = nullptr; // This budget is a part of that one, if there is one.

    bool has_room(size_t size) const { return used + size <= limit && (!whole || whole->has_room(size)); }
    void take(size_t size) {
        used += size;
        if (whole)
            whole->take(size);
    }
    void give_back(size_t size) {
        used -= size;
        if (whole)
            whole->give_back(size);
    }
    // Makes this a part of another part of the same whole.
    void move_to(dl_budget& part) {
        part.used += used;
        whole = &part;
    }
};

class dl_stream {
public:
    // `file_name` names the temporary file, should one be needed.
    dl_stream(dl_budget& shared, std::string file_name) : budget(shared), name(std::move(file_name)) {}
    dl_stream(const dl_stream&) = delete;
    dl_stream& operator=(const dl_stream&) = delete;
    // Beyond `limit` bytes the stream prefers the disk to memory that it may take. If the disk has no room for that,
    // the limit is lifted.
    void prefer_disk(uint64_t limit) {
        budget.limit = limit;
        on_disk = true;
    }

    // Appends `size` bytes in one piece, aligned to 8, for the caller to fill before the next call. On failure it
    // returns null and sets *error.
    uint8_t* append(rip_context* ctx, size_t size, dl_position& at, rip_status* error);
    // True if the next piece will be the first of its block.
    bool starts_block(size_t size) const { return !has_room(size) || blocks.back().used == 0; }

    // Call this after the last piece. If the lists have more than they may, the last block goes to the file, too.
    void end_writing(rip_context* ctx);
    // Frees what holds long records that were read back from the file. Shorter ones stay for the next reader, unless
    // the lists have more than they may.
    void end_reading(rip_context* ctx);

    // Returns the bytes of a block. They stay valid while fewer than `windows` other blocks are asked for. On failure
    // it returns null and sets *error.
    const uint8_t* block(rip_context* ctx, uint32_t index, rip_status* error);
    const uint8_t* at(rip_context* ctx, dl_position position, rip_status* error) {
        const uint8_t* bytes = block(ctx, position.block, error);
        return bytes ? bytes + position.offset : nullptr;
    }
    // Returns bytes that lie in memory, and null for those in the file.
    const uint8_t* in_memory(dl_position position) const {
        const uint8_t* const bytes = blocks[position.block].memory;
        return bytes ? bytes + position.offset : nullptr;
    }
    // Copies n bytes, without reading the whole block.
    rip_status copy(rip_context* ctx, dl_position position, void* to, size_t n);
    uint32_t block_count() const { return static_cast<uint32_t>(blocks.size()); }
    size_t block_bytes(uint32_t index) const { return blocks[index].used; }

    bool spilled() const { return file != nullptr; }
    // Forgets everything. Unless `all` is set, one block stays for the next page.
    void clear(rip_context* ctx, bool all);

private:
    static constexpr size_t first_size = 4096;
    // Smaller blocks stay in memory: a file takes more for its buffer and its first bytes.
    static constexpr size_t least_spilled = 32768;
    static constexpr int windows = 4;

    struct part {
        uint8_t* memory; // It is null when the block lies in the file.
        int64_t file_offset;
        size_t used, size;
    };
    // A window holds a block that was read back from the file.
    struct window {
        uint32_t block = UINT32_MAX;
        uint64_t last_use = 0;
        uint8_t* memory = nullptr;
        size_t size = 0;
    };

    bool has_room(size_t size) const {
        return !blocks.empty() && blocks.back().memory &&
               blocks.back().size - blocks.back().used >= ((size + 7) & ~size_t{7});
    }
    rip_status open_file(rip_context* ctx);
    rip_status spill(rip_context* ctx, part& last);
    rip_status add_block(rip_context* ctx, size_t size);
    void close_file(rip_context* ctx);

    dl_budget& budget;
    std::string name;
    bool on_disk = false;
    std::vector<part> blocks;
    struct ps_file* file = nullptr; // The file is counted.
    int64_t file_end = 0;
    window open_windows[windows];
    uint64_t uses = 0;
};

} // namespace rip
