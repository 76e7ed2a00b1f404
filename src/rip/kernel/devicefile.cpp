// Buffered files over the plain handles of devices, and files over bytes in memory.
#include "rip/kernel/context.h"
#include "rip/kernel/fileglobals.h"

#include <algorithm>
#include <cstring>

namespace rip {

namespace {

// Gives file objects their bodies: one buffers the reads and writes of a device handle, the other
// treats bytes in memory as a buffer that is full from the start. In a device file base_pos is the
// file position of the buffer's first byte, while handle_at tracks where the handle really stands,
// so the handle is moved only when the two needs differ. Output has to be flushed before the
// buffer can serve reading or a new position. The functions at the end build a body, name it and
// wrap it with ps_file_new.
constexpr int64_t buffer_size = 16384;

// The buffer holds either input read ahead (`avail` after ptr) or output (dirty), never both.
class device_file final : public file_body {
public:
    device_file(std::unique_ptr<fs_handle> handle, uint32_t mode)
        : handle(std::move(handle)), reads(mode & mode_read), writes(mode & (mode_write | mode_append)) {
        make_buffer(buffer_size);
        // The parameter of the same name has been moved from, so this has to be the member.
        can_seek = this->handle->can_seek();
    }

    file_step fill(rip_context* ctx) override {
        if (!reads || error)
            return file_step::failed;
        if (dirty && flush(ctx) != file_step::ready)
            return file_step::failed;
        std::span<uint8_t> room = make_room();
        // The buffer is full already, which is no failure.
        if (room.empty())
            return file_step::ready;
        // Reads on where the held bytes end, which requires them to begin at base: with base_pos
        // 4096 and 100 bytes held, from 4196.
        int64_t got = read_at(ctx, base_pos + avail, room.data(), static_cast<int64_t>(room.size()));
        // read_at gives 0, -1 or -2 here, and these must stay the values of the matching file_step
        // constants.
        if (got <= 0)
            return static_cast<file_step>(got);
        avail += got;
        return file_step::ready;
    }

    file_step flush(rip_context* ctx) override {
        if (!dirty)
            return file_step::ready;
        int64_t n = ptr - base;
        if (!write_at(ctx, base, n))
            return file_step::failed;
        // The handle has the bytes now, so the position moves on even if the handle's own flush
        // fails below.
        base_pos += n;
        ptr = base;
        dirty = false;
        return handle->flush(ctx) ? file_step::ready : trouble(ctx);
    }

    file_step close(rip_context* ctx, bool abandon) override {
        // A second close finds no handle and succeeds.
        if (!handle)
            return file_step::ready;
        // Output is flushed even when abandoning, but then a failure does not stop the close.
        // Otherwise the handle stays, and the file is still open.
        if (writes && flush(ctx) != file_step::ready && !abandon)
            return file_step::failed;
        if (writes && !abandon && !error && !handle->complete(ctx))
            return trouble(ctx);
        // Comes after trouble(), which asks the handle for its text, and before the deletion of
        // the file.
        handle.reset();
        avail = 0;
        if (delete_on_close && ctx->files)
            (void)ps_file_delete(ctx, file_name); // gone already: fine
        return file_step::ready;
    }

    bool seek(rip_context* ctx, int64_t position) override {
        if (dirty && flush(ctx) != file_step::ready)
            return false;
        at_end = false;
        // Bytes already consumed still count as held. With base_pos 1000, 300 bytes consumed and
        // 200 ahead, every position from 1000 to 1500 is reached without reading.
        int64_t offset = position - base_pos, held = ptr - base + avail;
        if (offset >= 0 && offset <= held) {
            ptr = base + offset;
            avail = held - offset;
            return true;
        }
        ptr = base;
        avail = 0;
        // A file that is only written needs no data; go_to moves the handle at the next write.
        if (!reads) {
            base_pos = position;
            return true;
        }
        // Readers that jump about mostly stay near: read from the start of the block, so that a step back stays in it.
        base_pos = position / buffer_size * buffer_size;
        int64_t got = read_at(ctx, base_pos, base, buf_size);
        // The block may end at the end of the file and still contain the position asked for.
        at_end = false;
        if (got == -2)
            return false;
        if (got < position - base_pos) { // in or past the end
            base_pos = position;
            return true;
        }
        // For position 40000 the block starts at 32768. If 10000 bytes came, ptr is at offset 7232
        // and 2768 are left.
        ptr = base + (position - base_pos);
        avail = got - (position - base_pos);
        return true;
    }

    int64_t rest(rip_context* ctx) override {
        int64_t size = handle ? handle->size(ctx) : -1;
        return size < 0 ? -1 : std::max<int64_t>(0, size - position());
    }

    bool truncate(rip_context* ctx, int64_t length) override {
        if (!handle || (dirty && flush(ctx) != file_step::ready))
            return false;
        // Taken before the buffer is dropped. The position stays unless it lies past the new end:
        // at 500, a length of 300 gives 300 and a length of 800 gives 500.
        const int64_t at = std::min(position(), length);
        if (!handle->truncate(ctx, length)) {
            (void)trouble(ctx);
            return false;
        }
        // What was read ahead may be gone.
        ptr = base;
        avail = 0;
        base_pos = at;
        at_end = false;
        return true;
    }

    int64_t read_through(rip_context* ctx, uint8_t* to, int64_t n) override {
        if (!reads || error)
            return -2;
        // Bypasses the buffer and leaves avail alone, so input read ahead must be used up before
        // the call.
        int64_t got = read_at(ctx, position(), to, n);
        if (got > 0) {
            base_pos = position() + got;
            ptr = base;
        }
        return got;
    }

    int64_t write_through(rip_context* ctx, const uint8_t* from, int64_t n) override {
        // Zero tells the caller that the piece is too small to bypass the buffer. Larger pieces go
        // to base_pos, so buffered output must have been flushed before.
        if (n < buf_size)
            return 0;
        if (!write_at(ctx, from, n))
            return -2;
        base_pos += n;
        return n;
    }

private:
    file_step trouble(rip_context* ctx) {
        const char* text = handle->failure_text();
        return fail(ctx, text ? text : "");
    }

    bool go_to(rip_context* ctx, int64_t position) {
        // A handle that cannot seek still works as long as it is used in sequence.
        if (handle_at != position && !(can_seek && handle->seek(ctx, position))) {
            (void)trouble(ctx);
            return false;
        }
        handle_at = position;
        return true;
    }

    int64_t read_at(rip_context* ctx, int64_t position, uint8_t* to, int64_t n) {
        if (!go_to(ctx, position))
            return -2;
        int64_t got = handle->read(ctx, to, n);
        if (got > 0)
            handle_at += got;
        else if (got == 0)
            ctx->input_waits = true; // only the host can bring more
        else if (got == -1)
            at_end = true;
        else
            (void)trouble(ctx);
        // All failures become -2, the value that the callers test for.
        return std::max<int64_t>(got, -2);
    }

    // At base_pos, where output begins.
    bool write_at(rip_context* ctx, const uint8_t* from, int64_t n) {
        if (!writes || error || !handle || !go_to(ctx, base_pos))
            return false;
        if (!handle->write(ctx, from, n)) {
            (void)trouble(ctx);
            return false;
        }
        handle_at += n;
        return true;
    }

    std::unique_ptr<fs_handle> handle;
    int64_t handle_at = 0; // the handle's own position
    bool reads, writes;
};

class memory_file final : public file_body {
public:
    memory_file(const uint8_t* bytes, int64_t size, std::shared_ptr<const void> owner)
        : size(size), owner(std::move(owner)) {
        ptr = base = const_cast<uint8_t*>(bytes); // never written: the file has no write access
        avail = size;
        can_seek = true;
    }

    // Keeps the owner, so bytes handed out by in_memory() are not affected.
    file_step close(rip_context*, bool) override {
        avail = 0;
        at_end = true;
        return file_step::ready;
    }

    bool seek(rip_context*, int64_t position) override {
        // A position past the end becomes the end.
        ptr = base + std::min(position, size);
        avail = size - (ptr - base);
        at_end = false;
        return true;
    }

    int64_t rest(rip_context*) override { return avail; }

    std::unique_ptr<file_body> clone() const override {
        // The copy shares the bytes through the owner but has a read position of its own, starting
        // at the present one.
        auto copy = std::make_unique<memory_file>(base, size, owner);
        copy->ptr = ptr;
        copy->avail = avail;
        return copy;
    }

    shared_bytes in_memory() const override { return {{base, static_cast<size_t>(size)}, owner}; }

private:
    int64_t size;
    std::shared_ptr<const void> owner;
};

} // namespace

ps_value fs_file_new(rip_context* ctx, std::unique_ptr<fs_handle> handle, std::string_view full_name, uint32_t mode) {
    auto body = std::make_unique<device_file>(std::move(handle), mode);
    body->file_name = full_name;
    device_file* f = body.get();
    // Nothing has been read yet, so rest() is the whole size. Without seeking, output starts
    // wherever the handle stands.
    if (mode & mode_append && f->can_seek) {
        int64_t end = f->rest(ctx);
        if (end < 0 || !f->seek(ctx, end))
            return rip_status::invalidaccess;
    }
    return ps_file_new(ctx, std::move(body), mode);
}

ps_value ps_file_of_memory(rip_context* ctx, const uint8_t* bytes, int64_t size, std::shared_ptr<const void> owner,
                           std::string_view full_name) {
    auto body = std::make_unique<memory_file>(bytes, size, std::move(owner));
    body->file_name = full_name;
    return ps_file_new(ctx, std::move(body), mode_read);
}

ps_value ps_file_of_bytes(rip_context* ctx, std::vector<uint8_t> bytes) {
    // The vector is moved before its data pointer is taken, and being const it cannot reallocate,
    // so the pointer holds as long as the owner lives.
    auto owner = std::make_shared<const std::vector<uint8_t>>(std::move(bytes));
    return ps_file_of_memory(ctx, owner->data(), static_cast<int64_t>(owner->size()), owner, "");
}

} // namespace rip
