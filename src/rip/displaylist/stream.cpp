/*
 * Stores appended pieces in blocks whose sizes double, and moves blocks to one temporary file as
 * the shared budget runs out. Appending touches only the last block: when a new one is needed and
 * there is no room, that last block is written out and its memory reused. Readers get a pointer
 * straight into a block in memory, while spilled blocks are read back into a few windows, of which
 * the least recently used is replaced. Budget accounts follow the blocks' memory, so each block
 * that loses its memory is given back exactly once.
 */
#include "rip/displaylist/stream.h"

#include "rip/kernel/file.h"
#include "rip/kernel/memory.h"
#include "rip/kernel/vm.h"

#include <algorithm>
#include <cstring>
#include <utility>

namespace rip {

rip_status dl_stream::open_file(rip_context* ctx) {
    if (file)
        return rip_status::ok;
    // The file outlives the save in force.
    const uint32_t vm_mode = std::exchange(ctx->vm_mode, uint32_t{attr_global});
    // The host would keep the file in memory, which is what the lists have too much of already.
    ps_value opened = ps_file_open_temp(ctx, name, mode_on_disk);
    // A stream that prefers the disk gets no second try: the failure tells add_block to lift the
    // limit instead.
    if (!ps_is_file(opened) && !on_disk)
        opened = ps_file_open_temp(ctx, name, 0);
    ctx->vm_mode = vm_mode;
    if (!ps_is_file(opened))
        return opened.status();
    file = ps_as_file(opened);
    file_end = 0;
    return rip_status::ok;
}

// The oldest blocks stay in memory: they are read first each time. Once the budget is used up, the last block is
// written out and its memory serves the next one.
rip_status dl_stream::spill(rip_context* ctx, part& last) {
    rip_status status = open_file(ctx);
    // Blocks are read back through the same file, so the position is set anew before each write.
    if (status == rip_status::ok)
        status = ps_file_seek(ctx, file, file_end);
    if (status == rip_status::ok)
        status = ps_file_write(ctx, file, last.memory, static_cast<int64_t>(last.used));
    if (status != rip_status::ok)
        return status;
    // These change only after a complete write. After a failure the next spill starts at the same
    // offset again.
    last.file_offset = file_end;
    file_end += static_cast<int64_t>(last.used);
    return status;
}

rip_status dl_stream::add_block(rip_context* ctx, size_t size) {
    // Sizes double from 4096: the third block gets 4096 << 2 = 16384 bytes. By default the seventh
    // would get 262144 and is cut to largest_block, 262080. A bigger request gets a block of just
    // its size.
    size = std::max(size, std::min(budget.largest_block, first_size << std::min<size_t>(blocks.size(), 16)));
    if (on_disk && !budget.has_room(size) && open_file(ctx) != rip_status::ok) {
        on_disk = false;
        budget.limit = UINT64_MAX; // The whole budget still holds.
    }
    uint8_t* memory = nullptr;
    // Without a file, a last block under 32768 bytes isn't worth spilling, so the new block is
    // then allocated even beyond the budget.
    const bool may_spill = !blocks.empty() && blocks.back().memory && (file || blocks.back().size >= least_spilled);
    if (budget.has_room(size) || !may_spill)
        memory = static_cast<uint8_t*>(mem_alloc(ctx, size));
    if (memory) {
        budget.take(size);
    } else {
        // A failed allocation leads here too, so spilling also helps when memory itself runs out.
        if (!may_spill)
            return rip_status::VMerror;
        part& last = blocks.back();
        if (const rip_status status = spill(ctx, last); status != rip_status::ok)
            return status;
        memory = std::exchange(last.memory, nullptr);
        budget.give_back(last.size);
        // The old memory serves again unless it is too small or was made for an oversized piece.
        // When it is kept, size becomes its real size, so that the budget is charged for what is
        // held.
        if (last.size < size || last.size > budget.largest_block) {
            mem_free(ctx, memory);
            memory = static_cast<uint8_t*>(mem_alloc(ctx, size));
            if (!memory)
                return rip_status::VMerror;
        } else {
            size = last.size;
        }
        budget.take(size);
    }
    blocks.push_back({memory, 0, 0, size});
    return rip_status::ok;
}

uint8_t* dl_stream::append(rip_context* ctx, size_t size, dl_position& at, rip_status* error) {
    // For example, 13 becomes 16. So each offset in a block stays a multiple of 8.
    size = (size + 7) & ~size_t{7};
    if (!has_room(size)) {
        // Block UINT32_MAX marks an empty position, so no real block may get that index.
        if (size >= UINT32_MAX || blocks.size() >= UINT32_MAX - 1) {
            *error = rip_status::limitcheck;
            return nullptr;
        }
        if (const rip_status status = add_block(ctx, size); status != rip_status::ok) {
            *error = status;
            return nullptr;
        }
    }
    part& last = blocks.back();
    at = {static_cast<uint32_t>(blocks.size() - 1), static_cast<uint32_t>(last.used)};
    uint8_t* bytes = last.memory + last.used;
    last.used += size;
    return bytes;
}

void dl_stream::end_writing(rip_context* ctx) {
    end_reading(ctx); // An image is compared with those before it.
    if (blocks.empty() || !blocks.back().memory)
        return;
    part& last = blocks.back();
    // Most patterns have a few marks, and a page may have many patterns.
    if (last.size < least_spilled && last.used < last.size - last.size / 8)
        if (void* const smaller = mem_dup(ctx, last.memory, last.used)) {
            // A copy is made only if more than an eighth is free: of 4096 bytes, 3576 used are
            // copied, 3584 are not.
            mem_free(ctx, std::exchange(last.memory, static_cast<uint8_t*>(smaller)));
            budget.give_back(last.size - last.used);
            last.size = last.used;
        }
    if (budget.has_room(0) || (!file && last.size < least_spilled))
        return;
    if (spill(ctx, last) != rip_status::ok)
        return; // It stays in memory.
    mem_free(ctx, std::exchange(last.memory, nullptr));
    budget.give_back(last.size);
}

void dl_stream::end_reading(rip_context* ctx) {
    for (window& w : open_windows)
        if (w.size > budget.largest_block || !budget.has_room(w.size)) {
            mem_free(ctx, w.memory);
            w = {};
        }
}

const uint8_t* dl_stream::block(rip_context* ctx, uint32_t index, rip_status* error) {
    const part& wanted = blocks[index];
    if (wanted.memory)
        return wanted.memory;
    // Uses count from 1, so windows that were never filled, with last_use 0, are taken first.
    ++uses;
    window* oldest = open_windows;
    for (window& w : open_windows) {
        if (w.block == index) {
            w.last_use = uses;
            return w.memory;
        }
        if (w.last_use < oldest->last_use)
            oldest = &w;
    }
    // The window forgets its block before its bytes change. If the allocation or the read fails,
    // no later call can take it for the old block.
    oldest->block = UINT32_MAX;
    if (oldest->size < wanted.used) {
        mem_free(ctx, std::exchange(oldest->memory, nullptr));
        oldest->memory = static_cast<uint8_t*>(mem_alloc(ctx, wanted.used));
        oldest->size = oldest->memory ? wanted.used : 0;
        if (!oldest->memory) {
            *error = rip_status::VMerror;
            return nullptr;
        }
    }
    if (const rip_status status =
            ps_file_seek_read(ctx, file, wanted.file_offset, oldest->memory, static_cast<int64_t>(wanted.used));
        status != rip_status::ok) {
        *error = status;
        return nullptr;
    }
    oldest->block = index;
    oldest->last_use = uses;
    return oldest->memory;
}

rip_status dl_stream::copy(rip_context* ctx, dl_position position, void* to, size_t n) {
    const part& from = blocks[position.block];
    if (!from.memory)
        return ps_file_seek_read(ctx, file, from.file_offset + position.offset, to, static_cast<int64_t>(n));
    std::memcpy(to, from.memory + position.offset, n);
    return rip_status::ok;
}

void dl_stream::close_file(rip_context* ctx) {
    if (ps_file* open = std::exchange(file, nullptr)) {
        static_cast<void>(ps_file_close(ctx, open, true));
        ps_unref(ctx, open);
    }
}

void dl_stream::clear(rip_context* ctx, bool all) {
    const bool keep = !all && !blocks.empty() && blocks.front().memory;
    // Spilled blocks are skipped, as their bytes were given back when they left memory. A block
    // that is kept stays charged.
    for (size_t i = keep ? 1 : 0; i < blocks.size(); ++i)
        if (blocks[i].memory) {
            budget.give_back(blocks[i].size);
            mem_free(ctx, blocks[i].memory);
        }
    blocks.resize(keep ? 1 : 0);
    if (keep)
        blocks.front().used = 0;
    for (window& w : open_windows) {
        mem_free(ctx, w.memory);
        w = {};
    }
    close_file(ctx);
}

} // namespace rip
