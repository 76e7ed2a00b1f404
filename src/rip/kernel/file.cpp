// File objects: buffered reading and writing, positions and closing, whatever stands behind the file.
#include "rip/kernel/file.h"

#include "rip/kernel/context.h"
#include "rip/kernel/fileglobals.h"
#include "rip/kernel/filter.h"
#include "rip/kernel/shortage.h"
#include "rip/kernel/vm.h"

#include <algorithm>
#include <cstring>
#include <malloc.h>
#include <new>

namespace rip {

namespace {

// Both `end` and `failed` become ioerror here, so a caller for whom the end of data is a success
// must test for it first, as ps_file_copy does.
rip_status status_of(file_step step) {
    if (step == file_step::ready)
        return rip_status::ok;
    return step == file_step::wait ? rip_status::process_wait : rip_status::ioerror;
}

// The handlers around fill, flush and close call this, so that a bad_alloc from a body ends as an
// ordinary `failed` step with the body marked, and doesn't unwind through the interpreter.
file_step out_of_memory(rip_context* ctx, file_body* f) {
    mem_note_refusal(ctx);
    return f->fail(ctx, "Out of memory");
}

// Input that was read ahead is no longer that of the place where output goes.
void start_writing(file_body* f) {
    // The position is computed before `ptr` goes back, because it depends on `ptr`. With base_pos
    // 100, 30 bytes read and 50 unread, output starts at 130 and the 50 bytes are dropped. In a
    // dirty buffer the bytes before `ptr` are output still to be passed on, so `ptr` must stay.
    if (!f->dirty && (f->avail > 0 || f->ptr != f->base)) {
        f->base_pos = f->position();
        f->ptr = f->base;
    }
    f->avail = 0;
}

} // namespace

// ----- bodies

file_body::file_body() = default;
file_body::~file_body() = default;

// The old buffer is freed with all it held, and base_pos stays as it was. The new bytes are
// uninitialized, and the allocation may throw bad_alloc.
void file_body::make_buffer(int64_t size) {
    storage.reset(new uint8_t[static_cast<size_t>(size)]);
    ptr = base = storage.get();
    buf_size = size;
    avail = 0;
}

// malloc_usable_size needs the very address that was allocated. The cast to void finds the start
// of the most derived object, and a body without a buffer adds 0.
uint64_t file_body::memory() const {
    return malloc_usable_size(const_cast<void*>(dynamic_cast<const void*>(this))) + malloc_usable_size(storage.get());
}

// The position stays the same, because base_pos grows by what `ptr` loses. In a buffer of 100
// bytes with 10 unread at offset 90, those 10 move to the front, base_pos grows by 90 and 90 bytes
// are free. The two ranges may overlap, hence memmove.
std::span<uint8_t> file_body::make_room() {
    if (ptr != base) {
        if (avail > 0)
            std::memmove(base, ptr, static_cast<size_t>(avail));
        base_pos += ptr - base;
        ptr = base;
    }
    return {ptr + avail, static_cast<size_t>(buf_size - avail)};
}

// The mark is set first, so the body counts as failed even when no errorinfo can be stored, be it
// for want of an error_state or of memory for the string.
file_step file_body::fail(rip_context* ctx, const char* message) {
    error = true;
    if (!ctx->error_state)
        return file_step::failed; // the context goes
    if (name.is_name()) {
        ps_set_errorinfo(ctx, name, message);
    } else if (ps_string* text = ps_string_from(ctx, file_name, attr_global)) {
        ps_set_errorinfo(ctx, text, message);
        ps_unref(ctx, text);
    }
    return file_step::failed;
}

// These defaults describe a body that can do nothing: reading finds the end at once, passing on
// output fails, and closing succeeds. A kind of file overrides only what it supports.
file_step file_body::fill(rip_context*) {
    at_end = true;
    return file_step::end;
}
file_step file_body::flush(rip_context*) { return file_step::failed; }
file_step file_body::close(rip_context*, bool) { return file_step::ready; }
bool file_body::seek(rip_context*, int64_t) { return false; }
int64_t file_body::rest(rip_context*) { return -1; }
bool file_body::truncate(rip_context*, int64_t) { return false; }
// The answer 0 sends ps_file_read_some and ps_file_write_partial back to the buffer.
int64_t file_body::read_through(rip_context*, uint8_t*, int64_t) { return 0; }
int64_t file_body::write_through(rip_context*, const uint8_t*, int64_t) { return 0; }

// ----- objects

ps_value ps_file_new(rip_context* ctx, std::unique_ptr<file_body> body, uint32_t mode) {
    // A program can open filters without end, and their tables and buffers lie outside the instance's memory.
    const uint64_t memory = body->memory();
    // Once that has ended the program, the pages that it had finished still need files.
    if (ctx->files && !mem_was_excessive(ctx) && !mem_may_take(ctx, ctx->files->memory + memory))
        return rip_status::VMerror;
    // Until the release below, the unique_ptr owns the body, so a return with VMerror also
    // destroys it.
    ps_file* file = vm_new<ps_file>(ctx, type_file, ctx->vm_mode);
    if (!file)
        return rip_status::VMerror;
    file->attributes &= ~uint32_t{attr_access};
    if (mode & mode_read)
        file->attributes |= attr_read;
    if (mode & (mode_write | mode_append))
        file->attributes |= attr_write;
    // A body that was already marked for deletion stays so, whatever the mode says.
    body->delete_on_close |= (mode & mode_temporary) != 0;
    body->uses = 1;
    // The amount is kept in the body, because its buffer may have another size by the time
    // ps_file_release subtracts it. Both must use the same number, or the total drifts.
    if (ctx->files)
        ctx->files->memory += body->counted_memory = memory;
    file->body = body.release();
    return file;
}

// Only the use count grows. The memory was counted when the body got its first object, and is
// subtracted once, with the last.
ps_value ps_file_of_body(rip_context* ctx, file_body* body) {
    ps_file* file = vm_new<ps_file>(ctx, type_file, ctx->vm_mode);
    if (!file)
        return rip_status::VMerror;
    file->body = body;
    ++body->uses;
    return file;
}

ps_value ps_file_alias(rip_context* ctx, const ps_file* file, uint32_t attributes) {
    ps_value alias = ps_file_of_body(ctx, file->body);
    // The new object keeps its own attr_global bit, and takes all the other bits from
    // `attributes`. An error from above passes through unchanged.
    if (ps_is_file(alias))
        alias.object()->attributes = (alias.object()->attributes & attr_global) | (attributes & ~uint32_t{attr_global});
    return alias;
}

bool ps_file_release(rip_context* ctx, ps_object* object) {
    ps_file* file = static_cast<ps_file*>(object);
    file_body* f = file->body;
    // Only the last object over a body goes on to close it.
    if (!f || --f->uses > 0)
        return true;
    // With this flag set, ps_file_close would return ok without closing anything.
    f->keep_open = false;
    if (ps_file_close(ctx, file, true) != rip_status::ok)
        f->closed = true; // nobody is left to be told
    // Closing may still write to the underlying file or walk down to it, so this reference must
    // last until then.
    ps_unref(ctx, f->underlying);
    if (ctx->files)
        ctx->files->memory -= f->counted_memory;
    delete f;
    file->body = nullptr;
    return true;
}

// ----- reading

file_step ps_file_fill(rip_context* ctx, ps_file* file) {
    file_body* f = file->body;
    for (;;) {
        if (f->closed && f->avail <= 0)
            return file_step::end;
        file_step step;
        try {
            step = f->fill(ctx);
        } catch (const std::bad_alloc&) {
            step = out_of_memory(ctx, f);
        }
        // This is asked after each fill, whatever its result. The unread bytes are thrown away, so
        // that no reader takes them after the failure.
        if (f->kind == file_kind::decoder && filter_unpacks_without_end(*f)) {
            mem_note_excess(ctx);
            f->take(f->avail);
            return f->fail(ctx, "Data unpack without end");
        }
        if (step == file_step::ready && f->avail <= 0)
            step = file_step::end; // a promise not kept must not become an endless loop
        // When the fill has to wait, skip_lf stays set for the next call.
        if (step != file_step::ready || !f->skip_lf)
            return step;
        // If the LF was the only byte that came, the buffer is empty again and the loop refills
        // it, since `ready` promises unread bytes.
        f->skip_lf = false;
        if (*f->ptr == '\n')
            f->take(1);
        if (f->avail > 0)
            return step;
    }
}

// The result -1 covers the end, a wait and a failure alike.
int ps_file_getc_slow(rip_context* ctx, ps_file* file) {
    if (ps_file_fill(ctx, file) != file_step::ready)
        return -1;
    file_body* f = file->body;
    f->avail--;
    return *f->ptr++;
}

int64_t ps_file_read_some(rip_context* ctx, ps_file* file, void* to, int64_t n) {
    file_body* f = file->body;
    uint8_t* out = static_cast<uint8_t*>(to);
    int64_t done = 0;
    while (done < n) {
        if (f->avail <= 0) {
            // Large reads skip the buffer, but not while a LF may have to be dropped or output
            // lies in it. For 10000 bytes with 1000 unread and a buffer of 4096, the 1000 are
            // copied first, the other 9000 are offered to read_through, and a remainder below 4096
            // comes through the buffer.
            if (!f->skip_lf && !f->dirty && !f->closed && n - done >= f->buf_size && f->buf_size > 0) {
                int64_t got = f->read_through(ctx, out + done, n - done);
                if (got == -2)
                    return -2;
                if (got == -1)
                    break;
                done += got;
                if (got > 0)
                    continue;
            }
            file_step step = ps_file_fill(ctx, file);
            // A failure hides the count of bytes already copied, whereas the end or a wait returns
            // it.
            if (step == file_step::failed)
                return -2;
            if (step != file_step::ready)
                break;
        }
        int64_t count = std::min(n - done, f->avail);
        std::memcpy(out + done, f->ptr, static_cast<size_t>(count));
        f->take(count);
        done += count;
    }
    return done;
}

rip_status ps_file_read(rip_context* ctx, ps_file* file, void* to, int64_t n) {
    // Bytes that were read before a shortfall are consumed all the same.
    return ps_file_read_some(ctx, file, to, n) == n ? rip_status::ok : rip_status::ioerror;
}

file_step ps_file_gather(rip_context* ctx, ps_file* file, std::vector<uint8_t>& bytes, size_t limit) {
    file_body* f = file->body;
    for (;;) {
        // The subtraction can't wrap: with a limit of 100 and 120 bytes present, the room is 100 -
        // 100 = 0. A negative `avail` is raised to 0, as the cast would make it huge.
        if (static_cast<uint64_t>(std::max<int64_t>(f->avail, 0)) > limit - std::min(limit, bytes.size()))
            return file_step::failed;
        if (filter_unpacks_too_much_to_keep(*f)) {
            mem_note_excess(ctx);
            return file_step::failed;
        }
        if (f->avail > 0) {
            bytes.insert(bytes.end(), f->ptr, f->ptr + f->avail);
            f->take(f->avail);
        }
        // After `wait` the caller can call again with the same vector. Bytes that came along with
        // the wait are then taken first.
        if (file_step step = ps_file_fill(ctx, file); step != file_step::ready)
            return step;
    }
}

// ----- writing

file_step ps_file_flush_once(rip_context* ctx, ps_file* file) {
    file_body* f = file->body;
    file_step step;
    try {
        step = f->flush(ctx);
    } catch (const std::bad_alloc&) {
        step = out_of_memory(ctx, f);
    }
    // A flush may leave bytes behind, and then the buffer must stay dirty.
    if (step == file_step::ready && f->ptr == f->base)
        f->dirty = false;
    return step;
}

// At least one flush happens, even if there is room already. `n` must not exceed buf_size, since
// no flush could make that fit.
rip_status ps_file_make_room(rip_context* ctx, ps_file* file, int64_t n) {
    file_body* f = file->body;
    start_writing(f);
    // A file may need a few calls before it makes room, but not for ever.
    for (int idle = 0;;) {
        int64_t before = f->ptr - f->base;
        if (file_step step = ps_file_flush_once(ctx, file); step != file_step::ready)
            return status_of(step);
        if (f->ptr - f->base + n <= f->buf_size)
            return rip_status::ok;
        // A round is idle when the flush left at least as many bytes as before. Progress doesn't
        // reset the count, so the sixth idle round in all gives up.
        if (f->ptr - f->base >= before && ++idle == 6)
            return rip_status::ioerror;
    }
}

rip_status ps_file_write(rip_context* ctx, ps_file* file, const void* from, int64_t n) {
    const uint8_t* bytes = static_cast<const uint8_t*>(from);
    rip_status status = ps_file_write_partial(ctx, file, bytes, n);
    // Nobody can come back for the rest: what waits now is lost.
    return status == rip_status::process_wait ? rip_status::ioerror : status;
}

rip_status ps_file_write_partial(rip_context* ctx, ps_file* file, const uint8_t*& from, int64_t& n) {
    file_body* f = file->body;
    if (f->closed || f->error)
        return rip_status::ioerror;
    start_writing(f);
    while (n > 0) {
        int64_t room = f->base + f->buf_size - f->ptr;
        // With a buffer of 100 that holds 40 bytes, a write of 250 first adds 60. Once a flush has
        // emptied it, the other 190 are offered to write_through. This happens only with an empty
        // buffer, or the new bytes would overtake older ones.
        if (room <= 0 || (f->ptr == f->base && n >= f->buf_size)) {
            if (f->ptr == f->base) {
                int64_t done = f->write_through(ctx, from, n);
                if (done < 0)
                    return rip_status::ioerror;
                from += done;
                n -= done;
                if (done > 0)
                    continue;
            }
            if (room <= 0) {
                // One free byte is enough for the loop to go on. If this has to wait, `from` and
                // `n` already tell what is left.
                if (rip_status status = ps_file_make_room(ctx, file, 1); status != rip_status::ok)
                    return status;
                continue;
            }
        }
        int64_t count = std::min(n, room);
        std::memcpy(f->ptr, from, static_cast<size_t>(count));
        f->ptr += count;
        f->dirty = true;
        from += count;
        n -= count;
    }
    return rip_status::ok;
}

rip_status ps_file_flush(rip_context* ctx, ps_file* file) {
    file_body* f = file->body;
    // One flush may pass on only a part, so this goes on until the buffer is empty or `ptr` stands
    // still. The result ok therefore doesn't prove that nothing is left.
    while (f->dirty && f->ptr != f->base) {
        const uint8_t* before = f->ptr;
        if (file_step step = ps_file_flush_once(ctx, file); step != file_step::ready)
            return status_of(step);
        if (f->ptr == before)
            break; // an encoder keeps what makes no whole unit
    }
    return rip_status::ok;
}

// The order matters: flushing a filter puts its bytes into the buffer of the file beneath, which
// is flushed after it. String targets are left alone, and a closed file ends the walk.
rip_status ps_file_flush_chain(rip_context* ctx, ps_file* file) {
    for (;;) {
        file_body* f = file->body;
        if (f->closed)
            return rip_status::ok;
        if (f->kind != file_kind::string_target)
            if (rip_status status = ps_file_flush(ctx, file); status != rip_status::ok)
                return status;
        if (f->kind != file_kind::encoder || !ps_is_file(f->underlying))
            return rip_status::ok;
        file = ps_as_file(f->underlying);
        if (file->body->kind == file_kind::string_target)
            return rip_status::ok;
    }
}

// ----- positions

rip_status ps_file_seek(rip_context* ctx, ps_file* file, int64_t position) {
    file_body* f = file->body;
    if (!f->can_seek || f->closed || position < 0)
        return rip_status::ioerror;
    // A LF at the new place has nothing to do with the CR that was read before.
    f->skip_lf = false;
    return f->seek(ctx, position) ? rip_status::ok : rip_status::ioerror;
}

rip_status ps_file_seek_read(rip_context* ctx, ps_file* file, int64_t position, void* to, int64_t n) {
    rip_status status = ps_file_seek(ctx, file, position);
    return status == rip_status::ok ? ps_file_read(ctx, file, to, n) : status;
}

rip_status ps_file_truncate(rip_context* ctx, ps_file* file, int64_t length) {
    file_body* f = file->body;
    // The access is asked of this object and not of the body, so objects that share a body may get
    // different answers.
    if (f->closed || !file->writable() || length < 0)
        return rip_status::ioerror;
    return f->truncate(ctx, length) ? rip_status::ok : rip_status::ioerror;
}

int64_t ps_file_length(rip_context* ctx, ps_file* file) { return file->body->closed ? -1 : file->body->rest(ctx); }

// ----- whole files

rip_status ps_file_copy(rip_context* ctx, ps_file* from, ps_file* to) {
    file_body* f = from->body;
    for (;;) {
        if (f->avail > 0) {
            // The bytes are taken only after the write succeeded, so they stay unread in the
            // source if it fails.
            if (rip_status status = ps_file_write(ctx, to, f->ptr, f->avail); status != rip_status::ok)
                return status;
            f->take(f->avail);
        }
        file_step step = ps_file_fill(ctx, from);
        if (step == file_step::end)
            return rip_status::ok;
        if (step != file_step::ready)
            return status_of(step);
    }
}

rip_status ps_file_close(rip_context* ctx, ps_file* file, bool abandon) {
    for (;;) {
        file_body* f = file->body;
        if (f->keep_open)
            return rip_status::ok;
        // When a close had to wait further down, the caller may call again: bodies that are closed
        // already are skipped and the walk goes on beneath them.
        if (!f->closed) {
            file_step step;
            try {
                step = f->close(ctx, abandon);
            } catch (const std::bad_alloc&) {
                step = out_of_memory(ctx, f);
            }
            if (step != file_step::ready)
                return f->kind == file_kind::plain ? rip_status::ioerror : status_of(step);
            // The standard output is never marked closed here, so it can be written to afterwards.
            f->closed = !f->standard_output;
        }
        if (f->kind == file_kind::plain || !ps_is_file(f->underlying))
            return rip_status::ok;
        // Closing an encoder can leave its last bytes in the buffer of the next file, so that one
        // is flushed afterwards, even when it is to stay open.
        ps_file* next = ps_as_file(f->underlying);
        // What is abandoned must not call procedures any more.
        if (f->kind == file_kind::encoder && !next->body->closed && !(abandon && ps_file_ends_in_procedure(next)))
            if (rip_status status = ps_file_flush_chain(ctx, next); status != rip_status::ok)
                return status;
        if (!f->close_underlying)
            return rip_status::ok;
        file = next;
    }
}

// Only encoders are followed. A decoder, a plain file or a string on the way gives false, and a
// procedure target itself gives true.
bool ps_file_ends_in_procedure(const ps_file* file) {
    while (file->body->kind != file_kind::proc_target) {
        if (file->body->kind != file_kind::encoder || !ps_is_file(file->body->underlying))
            return false;
        file = ps_as_file(file->body->underlying);
    }
    return true;
}

bool ps_file_chain_delimited(const ps_file* file) {
    for (;;) {
        const file_body* f = file->body;
        // The first filter with an answer of its own decides. One that asks its source passes the
        // question down, and if there is no file beneath, the answer is false.
        if (f->ends_itself != file_body::delimited::ask_source)
            return f->ends_itself == file_body::delimited::yes;
        if (!ps_is_file(f->underlying))
            return false;
        file = ps_as_file(f->underlying);
    }
}

} // namespace rip
