/*
 * Lets filters read from and write to strings and procedures as though these were files. A
 * string's bytes serve directly as the buffer, unless a short one is laid out repeatedly.
 * Procedures are not called from within fill, flush or close: these push a frame and return
 * file_step::wait, and the exec loop does the rest. The frame first has the procedure run, then
 * takes the string that it left on the operand stack, and in the end has the interrupted operator
 * executed again, which calls the body anew. What must outlast a frame, such as the held string,
 * stays in the body.
 */
#include "rip/kernel/sources.h"

#include "rip/kernel/context.h"
#include "rip/kernel/vm.h"

#include <algorithm>
#include <cstring>
#include <utility>

namespace rip {

namespace {

constexpr int64_t repeated_length = 512; // short strings are laid out several times: fewer restarts

class string_source final : public file_body {
public:
    string_source(ps_string* string, bool repeat) : repeat(repeat) {
        kind = file_kind::string_source;
        ends_itself = delimited::no;
        ptr = base = string->bytes;
        avail = buf_size = string->length;
        if (repeat && string->length < repeated_length) {
            // Rounds up to whole copies, so that the end of the buffer joins its beginning. A
            // string of 5 bytes gives (512 + 4) / 5 = 103 copies, or 515 bytes. The length can't
            // be 0 here, because file_from_data_source refuses to repeat an empty string.
            int64_t count = (repeated_length + string->length - 1) / string->length;
            make_buffer(count * string->length);
            for (int64_t i = 0; i < count; ++i)
                std::memcpy(base + i * string->length, string->bytes, string->length);
            avail = buf_size;
            step = string->length;
        }
    }

    file_step fill(rip_context*) override {
        // The constructor already put the whole string into the buffer, so there is nothing to
        // add.
        if (!repeat) {
            at_end = true;
            return file_step::end;
        }
        if (avail <= 0) {
            base_pos += buf_size;
            ptr = base;
            avail = buf_size;
        } else if (int64_t back = step ? (ptr - base) / step * step : 0) {
            // The reader wants more bytes in one piece than are left. Whole copies further back
            // the same bytes stand with more behind them: with a step of 5 and ptr at 512 of 515,
            // back is 510, ptr moves to 2 and avail rises from 3 to 513. base_pos grows by as much
            // as the offset shrinks, so their sum stays.
            ptr -= back;
            avail += back;
            base_pos += back;
        }
        return file_step::ready;
    }

private:
    bool repeat;
    int64_t step = 0; // length of the string that the buffer repeats
};

class string_target final : public file_body {
public:
    explicit string_target(ps_string* string) {
        kind = file_kind::string_target;
        ptr = base = string->bytes;
        buf_size = string->length;
    }
    // The bytes are where they belong. Whoever needs more room than there is fails.
    file_step flush(rip_context*) override {
        if (ptr < base + buf_size && !at_end)
            return file_step::ready;
        // The first flush of a full string only sets at_end, so data that fit exactly are no
        // error. The next flush finds at_end set and fails, as do those after it.
        if (std::exchange(at_end, true))
            error = true;
        return error ? file_step::failed : file_step::ready;
    }
};

// Frames that run a filter's procedure.
struct proc_frame {
    ps_value waiting; // counted: the operator that could not go on, executed again in the end, or 0
    ps_file* file;    // counted
    int step;
    bool last;    // nothing follows what is written
    bool refused; // The procedure's answer was no string. It isn't asked again, should the error's handler come back.

    // The exec loop put the operator there without a reference of its own.
    void keep_waiting() {
        if (waiting.is_status())
            waiting = rip_status::ok;
        ps_ref(waiting);
    }
    // How the run function ends.
    ps_value finish(cont_frame& frame) const {
        if (!waiting)
            return rip_status::ok;
        // The operator travels in error_object beside the status. The frame's own reference to it
        // is given back in cleanup.
        frame.ctx->error_object = waiting;
        return rip_status::leaves_object;
    }
    bool cleanup(cont_frame& frame, cleanup_reason reason) {
        // A restore only asks whether both objects outlive it. Nothing is released for that
        // answer.
        if (reason == cleanup_reason::restore)
            return vm_object_survives_restore(frame.ctx, file) && vm_object_survives_restore(frame.ctx, waiting);
        // The reference to the operator exists only once run has called keep_waiting, which
        // happens in the same pass that raises step above 0.
        if (step > 0)
            ps_unref(frame.ctx, waiting);
        ps_unref(frame.ctx, file);
        return true;
    }
};

// The string that the procedure left, with its reference; or an error.
ps_value take_string(rip_context* ctx, uint32_t access) {
    // A refused operand stays on the stack, where the error's handler can see it. An accepted one
    // moves to the caller together with the stack's reference, so no count changes.
    if (!ps_has_operands(ctx, 1))
        return rip_status::stackunderflow;
    if (!ps_is_string(*ctx->op))
        return rip_status::typecheck;
    if (!(ctx->op->object()->attributes & access))
        return rip_status::invalidaccess;
    return *ctx->op--;
}

class proc_source final : public file_body {
public:
    proc_source() {
        kind = file_kind::proc_source;
        ends_itself = delimited::no;
    }

    file_step fill(rip_context* ctx) override;

    file_step close(rip_context* ctx, bool) override {
        drop(ctx);
        avail = 0;
        at_end = true;
        return file_step::ready;
    }

    // Unread bytes stay in front of the new ones.
    void deliver(rip_context* ctx, ps_string* string) {
        if (string->length == 0) {
            at_end = true;
            ps_unref(ctx, string);
            return;
        }
        // This is taken before the buffer changes, so that counting goes on from the first unread
        // byte.
        base_pos = position();
        if (avail > 0) {
            // The unread bytes may lie in the held string or in the buffer that is about to be
            // replaced, so they are set aside first. With 3 bytes unread and 100 new ones, the new
            // buffer has 103.
            std::vector<uint8_t> kept(ptr, ptr + avail);
            make_buffer(static_cast<int64_t>(kept.size()) + string->length);
            std::copy(kept.begin(), kept.end(), base);
            std::memcpy(base + kept.size(), string->bytes, string->length);
            avail = buf_size;
            drop(ctx);
            ps_unref(ctx, string);
        } else {
            // With nothing left to keep, the new string itself becomes the buffer. Its reference
            // must stay in held as long as ptr and base point into it.
            drop(ctx);
            held = string;
            ptr = base = string->bytes;
            avail = buf_size = string->length;
        }
        delivered = avail;
    }

private:
    void drop(rip_context* ctx) { ps_unref(ctx, std::exchange(held, nullptr)); }

    ps_string* held = nullptr; // its bytes are the buffer
    int64_t delivered = 0;     // avail when the procedure had run, until somebody saw it
};

struct proc_read_frame : proc_frame {
    ps_value run(cont_frame& frame) {
        rip_context* ctx = frame.ctx;
        // The first pass returns the procedure for the exec loop to run. Later passes find its
        // answer on the operand stack.
        if (step++ == 0) {
            keep_waiting();
            return file->body->underlying;
        }
        if (refused) {
            file->body->at_end = true;
            return finish(frame);
        }
        ps_value string = take_string(ctx, attr_read);
        // The error goes out while the frame stays. If control comes back after the handler, the
        // branch above ends the data instead of taking another operand for the answer.
        refused = !ps_is_string(string);
        if (refused)
            return string;
        static_cast<proc_source*>(file->body)->deliver(ctx, string.as<ps_string>());
        return finish(frame);
    }
};

class proc_target final : public file_body {
public:
    proc_target() {
        kind = file_kind::proc_target;
        make_buffer(512);
    }

    file_step flush(rip_context* ctx) override { return ptr == base ? file_step::ready : call(ctx, false); }

    file_step close(rip_context* ctx, bool abandon) override {
        // After the last call the closing operator is executed again and arrives here with
        // finished set. Without that flag it would start the handover anew.
        if (abandon || finished) {
            ps_unref(ctx, std::exchange(held, nullptr));
            ptr = base;
            return file_step::ready;
        }
        return call(ctx, true);
    }

    ps_string* held = nullptr; // what the procedure gave us to fill
    bool finished = false;

    // One step of handing over: the string to pass on (the caller's reference), or an error. Null when all is done.
    ps_value pass_on(rip_context* ctx, bool last, bool* is_last) {
        // The data may need several strings. With 512 bytes buffered and strings of 200, the calls
        // carry 200, 200 and 112 bytes, and on closing only the third counts as the last.
        int64_t count = ptr - base, room = held->length;
        *is_last = last && count <= room;
        if (count == 0 && !last)
            return rip_status::ok;
        // An empty string can't take any of the waiting bytes, so asking on would make no
        // progress.
        if (room == 0 && count > 0)
            return rip_status::ioerror;
        int64_t n = std::min(count, room);
        std::memcpy(held->bytes, base, static_cast<size_t>(n));
        std::memmove(base, base + n, static_cast<size_t>(count - n));
        ptr -= n;
        base_pos += n;
        ps_string* string = std::exchange(held, nullptr);
        // A string that is filled completely goes out as it is. Otherwise the procedure gets a
        // part of it, whose length tells how many bytes were written.
        if (n == room)
            return string;
        ps_string* part = ps_string_subrange(ctx, string, 0, static_cast<size_t>(n));
        ps_unref(ctx, string);
        return part ? ps_value(part) : ps_value(rip_status::VMerror);
    }

private:
    file_step call(rip_context* ctx, bool last);
};

struct proc_write_frame : proc_frame {
    enum { start, answered, ended };
    ps_value run(cont_frame& frame) {
        rip_context* ctx = frame.ctx;
        auto* target = static_cast<proc_target*>(file->body);
        // Room for the string and the flag is made before step changes, so a failure here leaves
        // the frame as it was.
        if (rip_status error = ps_ostack_reserve(ctx, 2); failed(error))
            return error;
        if (step++ == 0) {
            keep_waiting();
            // Only the very first call lacks a string to fill. It passes an empty one with true,
            // even when the file is being closed, just to obtain the first real string.
            if (!target->held) {
                ps_string* empty = ps_string_new(ctx, 0, ctx->vm_mode);
                if (!empty)
                    return rip_status::VMerror;
                *++ctx->op = empty;
                *++ctx->op = ps_true;
                asked = true;
                return target->underlying;
            }
        }
        if (refused) {
            target->error = true;
            return finish(frame);
        }
        if (asked) {
            if (was_last) { // nobody asks for what the last call returns
                if (ps_has_operands(ctx, 1))
                    ps_pop(ctx);
                target->finished = true;
                return finish(frame);
            }
            ps_value string = take_string(ctx, attr_write);
            refused = !ps_is_string(string);
            if (refused)
                return string;
            // The string outlives this frame: when all is handed over, the next flush or close
            // begins with it and skips the opening call.
            target->held = string.as<ps_string>();
            asked = false;
        }
        ps_value string = target->pass_on(ctx, last, &was_last);
        if (string.is_error())
            return string;
        if (!string)
            return finish(frame);
        *++ctx->op = string;
        *++ctx->op = ps_value::of_bool(!was_last);
        asked = true;
        return target->underlying;
    }
    bool asked, was_last;
};

template<class Frame> file_step push_proc_frame(rip_context* ctx, file_body* body, ps_value marker, bool last) {
    // The frame needs the object, and bodies don't know theirs.
    ps_value file = ps_file_of_body(ctx, body);
    Frame* frame = ps_is_file(file) ? ps_push_frame<Frame>(ctx, frame_wants_object, marker) : nullptr;
    if (!frame) {
        // The reference to the file belongs to the frame only once there is one, so it is given
        // back here.
        if (ps_is_file(file))
            ps_unref(ctx, file);
        body->error = true;
        return file_step::failed;
    }
    frame->file = ps_as_file(file);
    frame->last = last;
    return file_step::wait;
}

file_step proc_source::fill(rip_context* ctx) {
    // The operator that waited is executed again and may call fill before it reads. If all that
    // was delivered is still unread, it is reported as ready once. A second call without reading
    // means that more is needed, and the procedure runs again.
    int64_t brought = std::exchange(delivered, 0);
    if (brought > 0 && brought == avail)
        return file_step::ready;
    return at_end ? file_step::end : push_proc_frame<proc_read_frame>(ctx, this, "@procread"_n, false);
}

file_step proc_target::call(rip_context* ctx, bool last) {
    return error ? file_step::failed : push_proc_frame<proc_write_frame>(ctx, this, "@procwrite"_n, last);
}

ps_value new_file(rip_context* ctx, std::unique_ptr<file_body> body, uint32_t mode, ps_value under) {
    uint32_t vm_mode = ctx->vm_mode;
    // The file is made in the same kind of memory, global or local, as the object it refers to,
    // since a global object must not refer to a local one. The former mode returns even after a
    // failure.
    ctx->vm_mode = under.object()->attributes & attr_global;
    file_body* f = body.get();
    ps_value file = ps_file_new(ctx, std::move(body), mode);
    ctx->vm_mode = vm_mode;
    // Only a file that exists takes over the caller's reference. After an error the caller still
    // has it.
    if (ps_is_file(file))
        f->underlying = under;
    return file;
}

} // namespace

ps_value file_from_data_source(rip_context* ctx, ps_value string, bool repeat) {
    ps_string* s = string.as<ps_string>();
    if (!s->readable())
        return rip_status::invalidaccess;
    // There would be nothing to repeat, and string_source divides by the length.
    if (repeat && s->length == 0)
        return rip_status::rangecheck;
    return new_file(ctx, std::make_unique<string_source>(s, repeat), mode_read, string);
}

ps_value string_target_new(rip_context* ctx, ps_value string) {
    return new_file(ctx, std::make_unique<string_target>(string.as<ps_string>()), mode_write, string);
}
ps_value proc_source_new(rip_context* ctx, ps_value procedure) {
    return new_file(ctx, std::make_unique<proc_source>(), mode_read, procedure);
}
ps_value proc_target_new(rip_context* ctx, ps_value procedure) {
    return new_file(ctx, std::make_unique<proc_target>(), mode_write, procedure);
}

} // namespace rip
