// The operators on files.
//
// A file may have to wait: for a procedure that feeds a filter, or for the host. What an operator is in the middle of
// then goes into a frame, and the exec loop comes back to it.
#include "rip/kernel/context.h"
#include "rip/kernel/numbers.h"
#include "rip/kernel/fileglobals.h"
#include "rip/kernel/filesystem.h"
#include "rip/kernel/filter.h"
#include "rip/kernel/littleendian.h"
#include "rip/kernel/losses.h"
#include "rip/kernel/scanner.h"
#include "rip/kernel/shortage.h"
#include "rip/kernel/traces.h"
#include "rip/kernel/vm.h"
#include "rip/tables.h"

#include <algorithm>
#include <cstring>
#include <new>

namespace rip {

namespace {

// Operators check their operands, and those whose file may have to wait move them from the operand
// stack into a small operation, which then owns the references. run_or_wait tries the operation at
// once; when it answers process_wait, a copy goes into a waiting_frame, which runs it again from
// the progress kept in its fields. Success releases the references, and an error puts the operands
// back. Operators that finish in one go, such as those on names, leave their operands in place
// until the work has succeeded. The operator filenameforall has a frame of its own, which hands
// out names collected beforehand.
constexpr size_t longest_file_name = 1024;

// Calls operation.run(ctx) now, and in a frame as often as it has to wait. The operation is plain data; its references
// are released by release(ctx).
template<class Operation> struct waiting_frame {
    Operation operation;
    // Once this is set, the references have been settled with the operand stack, and the next run
    // only ends the frame instead of trying the operation again.
    bool has_failed;

    // The exec loop gets one of four kinds of answer: the operation's success, its error, `again`
    // when a procedure must run first, or input_wait when only the host can help. The last two
    // leave the operation in the frame with its progress.
    ps_value run(cont_frame& frame) {
        if (has_failed) // The error's handler has come back.
            return rip_status::ok;
        // The top is noted before the operation runs, because a file that needs a procedure pushes
        // it during the run. Comparing the tops afterwards is the only way to tell the two kinds
        // of waiting apart.
        cont_frame* top = frame.ctx->exec_top;
        rip_status status = operation.run(frame.ctx);
        // Statuses from input_wait upwards also count as failed() but are no errors, so they must
        // not put the operands back.
        has_failed = failed(status) && status < rip_status::input_wait;
        if (has_failed) {
            // One set of references goes to the operand stack and a second one stays for the
            // cleanup. Without the extra set, cleaning up the frame would take away the references
            // that the stack now holds.
            operation.keep(); // the cleanup releases them once more
            operation.put_back(frame.ctx);
        }
        if (status != rip_status::process_wait)
            return status;
        return frame.ctx->exec_top != top ? rip_status::again : rip_status::input_wait;
    }
    bool cleanup(cont_frame& frame, cleanup_reason reason) {
        // A restore releases nothing here. The answer only tells whether the file and the string
        // outlive the restore.
        if (reason == cleanup_reason::restore)
            return operation.survives(frame.ctx);
        operation.release(frame.ctx);
        return true;
    }
};

// The caller has already taken the operands off the stack, and the operation owns them whatever
// happens here: they are released, put back or moved into the frame. The caller must therefore not
// touch them after this call.
template<class Operation> rip_status run_or_wait(rip_context* ctx, Operation& operation, ps_value marker) {
    cont_frame* top = ctx->exec_top;
    rip_status status = operation.run(ctx);
    if (status != rip_status::process_wait) {
        // After success, or a status that is no error, the references are no longer needed. After
        // a real error put_back hands them to the operand stack instead, so there is no release in
        // that branch.
        if (!failed(status) || status >= rip_status::input_wait)
            operation.release(ctx);
        else
            operation.put_back(ctx);
        return status;
    }
    // The procedure that the file waits for is on top already: it runs first.
    auto* push = ctx->exec_top != top ? ps_insert_continuation : ps_push_continuation;
    using frame = waiting_frame<Operation>;
    // A procedure that has just been pushed must end before the operation is tried again, so the
    // frame is inserted instead of pushed in that case. With nothing new on top, the frame itself
    // becomes the top.
    cont_frame* made = push(ctx, frame_run_of<frame>, frame_cleanup_of<frame>, 0, marker, sizeof(frame));
    if (!made) {
        operation.release(ctx);
        return rip_status::execstackoverflow;
    }
    // The copy takes the references over, which is why nothing is released on this path. The
    // fields of the operation must stay plain data for this assignment and for the frame's memory.
    made->as<frame>().operation = operation;
    return rip_status::again;
}

// What the operations below have in common: they have taken their operands off the stack.
struct file_operation {
    // The operation owns one reference to the file and one to the string, if it has one. Both
    // usually come straight from the operand stack, without being counted up.
    ps_file* file;
    ps_string* string; // or null

    bool survives(rip_context* ctx) const {
        return vm_object_survives_restore(ctx, file) && (!string || vm_object_survives_restore(ctx, string));
    }
    void release(rip_context* ctx) const {
        ps_unref(ctx, file);
        ps_unref(ctx, string);
    }
    void keep() const {
        ps_ref(file);
        if (string)
            ps_ref(string);
    }
    // Programs find the operands again when an operator fails.
    void put_back(rip_context* ctx) const {
        // The operation came off the stack some time ago, so the room that its operands had may be
        // taken by now. If there is none, the references are dropped, and the error is reported
        // without its operands.
        if (failed(ps_ostack_reserve(ctx, string ? 2 : 1))) { // The procedure that it waited for has filled the stack.
            release(ctx);
            return;
        }
        *++ctx->op = file;
        if (string)
            *++ctx->op = string;
    }
};

// An access of 0 asks only for a file of any kind. Otherwise one of the given attribute bits must
// be set on this file object; the bits belong to the object, so two objects for one body can
// differ in them.
rip_status need_file(rip_context* ctx, const ps_value* operand, uint32_t access) {
    if (operand < ctx->ostack)
        return rip_status::stackunderflow;
    if (!ps_is_file(*operand))
        return rip_status::typecheck;
    return access && !(operand->object()->attributes & access) ? rip_status::invalidaccess : rip_status::ok;
}

// The name is a view into the operand's string, not a copy. The operand must stay on the stack for
// as long as the name is used, which is why the callers pop it last.
rip_status file_name(rip_context* ctx, const ps_value* operand, std::string_view& name) {
    if (operand < ctx->ostack)
        return rip_status::stackunderflow;
    if (!ps_is_string(*operand))
        return rip_status::typecheck;
    if (!operand->object()->readable())
        return rip_status::invalidaccess;
    name = operand->as<ps_string>()->text();
    constexpr uint64_t per_search = 80;
    // The cost is charged before the name is judged, so a loop over bad names uses up the budget
    // too. The result is dropped on purpose: this call itself doesn't fail for it.
    static_cast<void>(rip_spend(ctx, per_search)); // Each device is asked for the file.
    if (ctx->config->restricted_paths && name.find("../") != std::string_view::npos)
        return rip_status::invalidfileaccess;
    // A name of 1024 bytes still passes, and one of 1025 counts as a file that doesn't exist.
    return name.size() > longest_file_name ? rip_status::undefinedfilename : rip_status::ok;
}

// ----- opening and closing

bool open_mode(std::string_view access, uint32_t* mode) {
    // The whole access string must match a row, so "rw" or an empty string finds none. In that
    // case *mode is left unset, and op_file reports invalidfileaccess.
    const struct {
        std::string_view access;
        uint32_t mode;
    } rows[] = {
        {"r", mode_read},
        {"w", mode_write | mode_create | mode_truncate},
        {"a", mode_append | mode_create},
        {"r+", mode_read | mode_write},
        {"w+", mode_read | mode_write | mode_create | mode_truncate},
        {"a+", mode_read | mode_write | mode_append | mode_create},
    };
    for (const auto& row : rows)
        if (row.access == access) {
            *mode = row.mode;
            return true;
        }
    return false;
}

rip_status op_file(rip_context* ctx, ps_object*) {
    if (!ps_has_operands(ctx, 2))
        return rip_status::stackunderflow;
    if (!ps_is_string(*ctx->op) || !ps_is_string(ctx->op[-1]))
        return rip_status::typecheck;
    std::string_view name;
    if (rip_status status = file_name(ctx, ctx->op - 1, name); failed(status))
        return status;
    if (!ctx->op->object()->readable())
        return rip_status::invalidaccess;
    uint32_t mode;
    if (!open_mode(ctx->op->as<ps_string>()->text(), &mode))
        return rip_status::invalidfileaccess;
    ps_value file;
    // These two names stand for input that is typed, so they can only be read. While the line is
    // incomplete, ps_line_edit returns a status instead of a file, and the operands are still in
    // place for another try.
    if (name == "%lineedit" || name == "%statementedit") {
        if (mode != mode_read)
            return rip_status::invalidfileaccess;
        file = ps_line_edit(ctx, name == "%statementedit");
    } else {
        // Any mode but plain reading is noted before the file is opened, and so also when the
        // opening fails.
        if (mode != mode_read)
            note_trace(ctx);
        file = ps_file_open(ctx, name, mode);
    }
    if (!ps_is_file(file))
        return file.status();
    // The name and the access string go only after the file exists. Two operands make room for one
    // result, so no reserve is needed.
    ps_pop(ctx, 2);
    *++ctx->op = file;
    return rip_status::ok;
}

// Each run asks ps_file_close again, since closing can need several rounds when the file has to
// wait.
struct close_operation : file_operation {
    rip_status run(rip_context* ctx) const { return ps_file_close(ctx, file, false); }
};

rip_status op_closefile(rip_context* ctx, ps_object*) {
    if (rip_status status = need_file(ctx, ctx->op, 0); failed(status))
        return status;
    // The flag lies in the shared body, so it is cleared for all objects that stand for this file,
    // and before the first attempt to close it.
    ps_as_file(*ctx->op)->body->keep_open = false;
    close_operation close{{ps_as_file(*ctx->op--), nullptr}};
    return run_or_wait(ctx, close, "closefile"_n);
}

// A part of another file, as a file of its own.
class file_section final : public fs_handle {
public:
    // Takes the reference to the file over.
    file_section(rip_context* ctx, ps_value whole, int64_t start, int64_t length)
        : whole(ctx, whole), start(start), length(length) {}

    // The whole file's own position decides how much is left; the section keeps no count. With
    // start 30, length 1000 and the whole at 1020, a request for 4096 bytes is cut to 10. At 1030
    // nothing is left and the answer is -1, as it also is when the whole file ends early.
    int64_t read(rip_context* ctx, uint8_t* to, int64_t n) override {
        n = std::min(n, start + length - ps_file_tell(file()));
        const int64_t got = n > 0 ? ps_file_read_some(ctx, file(), to, n) : 0;
        return got == 0 ? -1 : got;
    }
    bool write(rip_context*, const uint8_t*, int64_t) override { return false; }
    bool seek(rip_context* ctx, int64_t position) override {
        // Positions count from the section's first byte: with a start of 30, position 0 is byte 30
        // of the whole file.
        return ps_file_seek(ctx, file(), start + position) == rip_status::ok;
    }
    int64_t size(rip_context*) override { return length; }

private:
    ps_file* file() const { return ps_as_file(whole.get()); }

    ps_holder whole;
    const int64_t start, length;
};

// Opens a program. An EPS file may begin with a binary header, which tells where the PostScript lies beside the
// previews.
ps_value open_program(rip_context* ctx, std::string_view name) {
    const ps_value opened = ps_file_open(ctx, name, mode_read);
    // Without seeking there is no way to reach the program behind a header, so such a file is
    // handed on as it is.
    if (!ps_is_file(opened) || !ps_as_file(opened)->body->can_seek)
        return opened;
    ps_holder file(ctx, opened);
    file_body& body = *ps_as_file(opened)->body;
    constexpr uint8_t magic[] = {0xC5, 0xD0, 0xD3, 0xC6};
    constexpr int64_t header_bytes = 12;
    // The header is only looked at in the buffer and not taken. Each early return below therefore
    // hands out the file with its first byte still unread.
    if (body.avail == 0 && ps_file_fill(ctx, ps_as_file(opened)) != file_step::ready)
        return file.release();
    if (body.avail < header_bytes || !std::equal(std::begin(magic), std::end(magic), body.ptr))
        return file.release();
    // Both numbers are stored with the low byte first. Bytes 4 to 7 of 1E 00 00 00 give a start of
    // 30, and bytes 8 to 11 of E8 03 00 00 give a length of 1000.
    const int64_t start = get_le32(body.ptr + 4), length = get_le32(body.ptr + 8);
    // The section measures its rest by the position of the whole file, so that must stand at the
    // start before the first read.
    if (rip_status status = ps_file_seek(ctx, ps_as_file(opened), start); failed(status))
        return status;
    // This is a copy, because the file and its body belong to the section from the next line on.
    const std::string full_name = body.file_name;
    return fs_file_new(ctx, std::make_unique<file_section>(ctx, file.release(), start, length), full_name, mode_read);
}

rip_status op_run(rip_context* ctx, ps_object*) {
    std::string_view name;
    if (rip_status status = file_name(ctx, ctx->op, name); failed(status))
        return status;
    ps_holder file(ctx, open_program(ctx, name));
    if (!ps_is_file(file.get()))
        return file.get().status();
    // The attribute makes the file object executable before the scanner gets it, and
    // op_currentfile later sees it there.
    file.get().object()->attributes |= attr_exec;
    rip_status status = scan_push_file(ctx, file.get().object(), "@run"_n);
    // The operand is popped only on success, so a failing program name stays on the stack for the
    // error handler.
    if (!failed(status))
        ps_pop(ctx);
    return status;
}

// There are three cases. With no current file, an empty one that is already closed stands in for
// it. An executable file gets an alias without the exec attribute, so that the program holds it as
// data and doesn't run it by accident. Any other file is pushed with one more reference.
rip_status op_currentfile(rip_context* ctx, ps_object*) {
    ps_value file = ps_current_file(ctx);
    if (!ps_is_file(file)) { // nothing is being executed from a file: one that has ended
        file = ps_file_of_bytes(ctx, {});
        if (!ps_is_file(file))
            return file.status();
        ps_as_file(file)->body->closed = true;
    } else if (file.object()->executable()) {
        file = ps_file_alias(ctx, ps_as_file(file), file.object()->attributes & ~uint32_t{attr_exec});
        if (!ps_is_file(file))
            return file.status();
    } else {
        return ps_push_ref(ctx, file);
    }
    // A made object has a reference that nobody else holds. The holder drops it if the push fails,
    // and release() leaves it to the stack once the push has worked.
    ps_holder made(ctx, file);
    RETURN_IF_FAILED(ps_push(ctx, file));
    made.release();
    return rip_status::ok;
}

// ----- reading

// Fills the file's empty buffer. Damaged data within the program end like sound ones if their end can be found, so that
// the program isn't lost with them.
file_step fill_to_read(rip_context* ctx, ps_file* file, ps_file*& unended) {
    // `unended` is null until damaged data are being passed over. Once it is set, it stays in the
    // operation, so after a wait the work goes on with filter_pass_damaged and the normal fill
    // isn't tried again.
    if (!unended) {
        const file_step step = file->body->error ? file_step::failed : ps_file_fill(ctx, file);
        if (step != file_step::failed)
            return step;
    }
    if (!unended && !filter_find_program(ctx, file))
        return file_step::failed;
    const file_step passed = filter_pass_damaged(ctx, file, unended);
    // The loss is reported only when the passing has reached the end, and not on each round that
    // has to wait.
    if (passed == file_step::end)
        rip_report_loss(ctx, loss_of_data);
    return passed;
}

struct read_operation : file_operation {
    ps_file* unended; // See filter_pass_damaged.

    rip_status run(rip_context* ctx) {
        file_body* f = file->body;
        // While damaged data are being passed over, bytes in the buffer don't count as ready, so
        // the operation goes back to fill_to_read.
        file_step step = f->avail > 0 && !unended ? file_step::ready : fill_to_read(ctx, file, unended);
        if (step == file_step::wait)
            return rip_status::process_wait;
        if (step == file_step::failed)
            return rip_status::ioerror;
        // Room for both results is secured before the byte is taken. In the other order a full
        // stack would lose the byte, and the next read would return the one after it.
        if (rip_status status = ps_ostack_reserve(ctx, 2); failed(status))
            return status;
        // The end leaves a lone false, with no number below it, and closes the file unless that
        // has happened already. A byte 'A' would leave 65 and true.
        if (step == file_step::end) {
            filter_report_lost_end(ctx, file);
            if (!f->closed)
                (void)ps_file_close(ctx, file, true);
            *++ctx->op = ps_false;
            return rip_status::ok;
        }
        *++ctx->op = ps_value::of_int(*f->ptr);
        *++ctx->op = ps_true;
        f->take(1);
        return rip_status::ok;
    }
};

rip_status op_read(rip_context* ctx, ps_object*) {
    if (rip_status status = need_file(ctx, ctx->op, attr_read); failed(status))
        return status;
    read_operation read{{ps_as_file(*ctx->op--), nullptr}, nullptr};
    return run_or_wait(ctx, read, "read"_n);
}

// A packed line is a line of text that stands for bytes; see ps_unpack_line.
enum read_kind { read_string, read_hex, read_line, read_packed_line };

struct read_string_operation : file_operation {
    read_kind kind;
    // A hex byte can be split between two fills or by a wait. Its first digit is kept here, so "4"
    // at the end of one buffer and "1" at the start of the next still give 0x41.
    int digit; // the first one of a byte, or -1
    uint32_t filled;
    ps_file* unended; // See filter_pass_damaged.

    rip_status run(rip_context* ctx) {
        file_body* f = file->body;
        // Each round moves what the buffer holds, then asks whether that is enough, and only then
        // fills. The fields `filled` and `digit` hold all progress, so a run after a wait simply
        // enters the loop again.
        for (;;) {
            if (f->avail > 0 && !f->error && !unended) {
                const int64_t before = f->avail;
                rip_status status = transfer(f);
                // A program can read the bytes in memory again and again.
                const auto taken = static_cast<uint64_t>(before - f->avail);
                // Plain copying is cheap, so 4096 bytes cost 128 units. The other kinds look at
                // the bytes one by one and pay one unit for each, including those that are
                // skipped.
                constexpr uint64_t copied_in_one_unit = 32;
                static_cast<void>(rip_spend(ctx, kind == read_string ? taken / copied_in_one_unit : taken));
                if (failed(status))
                    return status;
                if (status == rip_status::handled)
                    return finish(ctx, true);
            }
            // This comes before the fill, so a string that is already full doesn't wait for input
            // that it doesn't need.
            if (kind < read_line && filled == string->length)
                return finish(ctx, true);
            file_step step = fill_to_read(ctx, file, unended);
            if (step == file_step::wait)
                return rip_status::process_wait;
            if (step == file_step::failed)
                return rip_status::ioerror;
            if (step == file_step::end) {
                // A last digit without a partner counts as the high half: a lone 'A' gives 0xA0.
                // There is room for it, because a full string would have left the loop above.
                if (digit >= 0)
                    string->bytes[filled++] = static_cast<uint8_t>(digit << 4);
                filter_report_lost_end(ctx, file);
                if (!f->closed)
                    (void)ps_file_close(ctx, file, true);
                return finish(ctx, false);
            }
        }
    }

private:
    // `handled`: a line is complete.
    rip_status transfer(file_body* f) {
        if (kind == read_string) {
            int64_t n = std::min<int64_t>(f->avail, string->length - filled);
            std::memcpy(string->bytes + filled, f->ptr, static_cast<size_t>(n));
            f->take(n);
            filled += static_cast<uint32_t>(n);
            return rip_status::ok;
        }
        const uint8_t *p = f->ptr, *end = p + f->avail;
        rip_status status = rip_status::ok;
        if (kind == read_hex) {
            for (; p < end && filled < string->length; ++p) {
                // Anything that isn't a hex digit is skipped, so line breaks and blanks may stand
                // even between the two digits of a byte.
                int value = hex_digit(*p);
                if (value < 0)
                    continue;
                if (digit < 0) {
                    digit = value;
                } else {
                    string->bytes[filled++] = static_cast<uint8_t>(digit << 4 | value);
                    digit = -1;
                }
            }
        } else {
            for (; p < end && status == rip_status::ok; ++p) {
                if (*p == '\n' || *p == '\r') {
                    status = rip_status::handled;
                    // A CR may be the last byte of the buffer, with its LF not here yet. The flag
                    // lets the next fill deal with that LF; otherwise it would look like an empty
                    // line of its own.
                    if (*p == '\r' && p + 1 == end)
                        f->skip_lf = true;
                    else if (*p == '\r' && p[1] == '\n')
                        ++p;
                } else if (filled == string->length) {
                    // The string is full and the line goes on. The break skips the ++p, so the
                    // byte that didn't fit stays in the buffer. A line that fills the string
                    // exactly is fine, since its line break is tested first.
                    status = rip_status::rangecheck;
                    break;
                } else {
                    string->bytes[filled++] = *p;
                }
            }
        }
        // One call takes everything that the loop has passed, including a line break that ended
        // the line and skipped bytes between hex digits.
        f->take(p - f->ptr);
        return status;
    }

    rip_status finish(rip_context* ctx, bool complete) {
        if (rip_status status = ps_ostack_reserve(ctx, 2); failed(status))
            return status;
        if (kind == read_packed_line)
            filled = ps_unpack_line(string->bytes, filled);
        // A full string is returned as the same object, and a shorter result as a new object for
        // its first part.
        const bool whole = filled == string->length;
        ps_string* part = whole ? string : ps_string_subrange(ctx, string, 0, filled);
        if (!part)
            return rip_status::VMerror;
        // The operation will release its own reference to the string, so the stack needs another
        // one. A new part already comes with a reference of its own.
        if (whole)
            ps_ref(part);
        *++ctx->op = part;
        // A packed line leaves only the string, and at the end of the file that may be an empty
        // one without a further sign.
        if (kind != read_packed_line)
            *++ctx->op = ps_value::of_bool(complete);
        return rip_status::ok;
    }
};

rip_status op_readstring(rip_context* ctx, ps_object* self) {
    if (!ps_has_operands(ctx, 2))
        return rip_status::stackunderflow;
    if (!ps_is_string(*ctx->op))
        return rip_status::typecheck;
    ps_string* string = ctx->op->as<ps_string>();
    if (!string->writable())
        return rip_status::invalidaccess;
    const auto kind = static_cast<read_kind>(static_cast<ps_operator*>(self)->variant);
    // A string of length 0 could never receive a byte, so it is refused, except for a line: an
    // empty line fits into it.
    if (string->length == 0 && kind != read_line)
        return rip_status::rangecheck;
    if (rip_status status = need_file(ctx, ctx->op - 1, attr_read); failed(status))
        return status;
    read_string_operation read{{ps_as_file(ctx->op[-1]), string}, kind, -1, 0, nullptr};
    // Lowering the pointer without a pop moves both references from the stack into the operation.
    ctx->op -= 2;
    return run_or_wait(ctx, read, static_cast<ps_operator*>(self)->name);
}

// - op string: the next line of the current file, unpacked. The operator has a string of its own for it.
rip_status op_read_packed_line(rip_context* ctx, ps_object* self) {
    const ps_value file = ps_current_file(ctx);
    if (!ps_is_file(file))
        return rip_status::ioerror;
    const auto* op = static_cast<ps_operator*>(self);
    // These operands don't come from the stack, so they are counted up here to match the release
    // at the end. The string belongs to the operator, and the next call writes into it again.
    read_string_operation read{
        {ps_ref(file).as<ps_file>(), ps_ref(op->data).as<ps_string>()}, read_packed_line, -1, 0, nullptr};
    return run_or_wait(ctx, read, op->name);
}

rip_status op_bytesavailable(rip_context* ctx, ps_object*) {
    if (rip_status status = need_file(ctx, ctx->op, attr_read); failed(status))
        return status;
    ps_file* file = ps_as_file(*ctx->op);
    file_body* f = file->body;
    // -1 stands for a closed file, and for one that has ended with an empty buffer and can't go
    // back. A file that can seek is asked for its rest even at the end, so it can answer 0 there.
    int64_t count = f->closed || (f->at_end && f->avail <= 0 && !f->can_seek) ? -1 : ps_file_length(ctx, file);
    ps_pop(ctx);
    *++ctx->op = ps_value::of_int(count);
    return rip_status::ok;
}

// ----- writing

struct write_operation : file_operation {
    // This tells how many bytes have gone out. If 60 of 100 bytes were written before a wait,
    // `left` came back as 40, and the next run starts at byte 60.
    int64_t written;

    rip_status run(rip_context* ctx) {
        const uint8_t* from = string->bytes + written;
        int64_t left = string->length - written;
        rip_status status = ps_file_write_partial(ctx, file, from, left);
        written = string->length - left;
        return status;
    }
};

// A closed file gives ioerror before its access is looked at, so the two errors don't depend on
// how it was opened.
rip_status check_writable(rip_context* ctx, const ps_value* operand) {
    if (rip_status status = need_file(ctx, operand, 0); failed(status))
        return status;
    if (ps_as_file(*operand)->body->closed)
        return rip_status::ioerror;
    return operand->object()->writable() ? rip_status::ok : rip_status::invalidaccess;
}

rip_status op_write(rip_context* ctx, ps_object*) {
    if (!ps_has_operands(ctx, 2))
        return rip_status::stackunderflow;
    if (!ctx->op->is_int())
        return rip_status::typecheck;
    if (rip_status status = check_writable(ctx, ctx->op - 1); failed(status))
        return status;
    ps_file* file = ps_as_file(ctx->op[-1]);
    // Only the low eight bits count: 321 is written as 65.
    uint8_t byte = static_cast<uint8_t>(ctx->op->integer());
    file_body* f = file->body;
    // A dirty buffer holds output, with ptr at its end. While there is room, the byte goes
    // straight in, without a string or an operation. A clean or full buffer takes the longer way
    // below, which may wait.
    if (f->dirty && f->ptr < f->base + f->buf_size) {
        *f->ptr++ = byte;
        ps_pop(ctx, 2);
        return rip_status::ok;
    }
    ps_string* string = ps_string_new(ctx, 1, 0);
    if (!string)
        return rip_status::VMerror;
    string->bytes[0] = byte;
    // The integer needs no release, and the reference to the file moves on to ps_write_text.
    ctx->op -= 2;
    return ps_write_text(ctx, file, string, "write"_n);
}

rip_status op_writestring(rip_context* ctx, ps_object*) {
    if (!ps_has_operands(ctx, 2))
        return rip_status::stackunderflow;
    if (!ps_is_string(*ctx->op))
        return rip_status::typecheck;
    if (!ctx->op->object()->readable())
        return rip_status::invalidaccess;
    if (rip_status status = check_writable(ctx, ctx->op - 1); failed(status))
        return status;
    // The file may lie on a disk, which a loop would fill.
    RETURN_IF_FAILED(rip_spend_on_kept(ctx, ctx->op->as<ps_string>()->length * platform::work_budget::per_kept_byte));
    // Both operands now lie just above the top. Nothing has been pushed since, so they can still
    // be read there, and their references pass to ps_write_text.
    ctx->op -= 2;
    return ps_write_text(ctx, ps_as_file(ctx->op[1]), ctx->op[2].as<ps_string>(), "writestring"_n);
}

rip_status op_writehexstring(rip_context* ctx, ps_object*) {
    if (!ps_has_operands(ctx, 2))
        return rip_status::stackunderflow;
    if (!ps_is_string(*ctx->op))
        return rip_status::typecheck;
    const ps_string* source = ctx->op->as<ps_string>();
    if (!source->readable())
        return rip_status::invalidaccess;
    if (rip_status status = check_writable(ctx, ctx->op - 1); failed(status))
        return status;
    // The digits get a string of their own, twice as long, since the source must not be changed.
    // The byte 0xAF becomes "af".
    ps_string* digits = ps_string_new(ctx, size_t{source->length} * 2, 0);
    if (!digits)
        return rip_status::VMerror;
    for (uint32_t i = 0; i < source->length; ++i) {
        digits->bytes[2 * i] = static_cast<uint8_t>("0123456789abcdef"[source->bytes[i] >> 4]);
        digits->bytes[2 * i + 1] = static_cast<uint8_t>("0123456789abcdef"[source->bytes[i] & 15]);
    }
    // The source isn't needed once the digits exist, so it is released here. The reference to the
    // file moves on instead.
    ps_pop(ctx);
    return ps_write_text(ctx, ps_as_file(*ctx->op--), digits, "writehexstring"_n);
}

struct flush_operation : file_operation {
    rip_status run(rip_context* ctx) const {
        file_body* f = file->body;
        if (f->closed)
            return rip_status::ok;
        // This is noted before the flush, which writes the buffer out and can thereby clear the
        // mark.
        const bool has_written = f->dirty;
        if (file->writable())
            if (rip_status status = ps_file_flush(ctx, file); failed(status))
                return status;
        if (!file->readable() || has_written) // In a file for both, the next output follows the last one.
            return rip_status::ok;
        if (f->can_seek) {
            // A file that can seek is brought to its end in one step: at position 200 with 300
            // bytes left, it seeks to 500. With nothing left the seek is spared.
            int64_t rest = ps_file_length(ctx, file);
            if (rest > 0)
                if (rip_status status = ps_file_seek(ctx, file, ps_file_tell(file) + rest); failed(status))
                    return status;
            f->at_end = true;
            return rip_status::ok;
        }
        if (f->standard_input)
            rip_set_job_state(ctx, job_state::flushing);
        // Input that can't seek must be read to be passed over. Each round throws the buffer away
        // and fills it again until the end; a wait loses nothing, since what was dropped needn't
        // be remembered.
        for (;;) {
            f->take(std::max<int64_t>(f->avail, 0));
            file_step step = ps_file_fill(ctx, file);
            if (step == file_step::end)
                return rip_status::ok;
            if (step == file_step::failed)
                return rip_status::ioerror;
            if (step == file_step::wait)
                return rip_status::process_wait;
        }
    }
};

rip_status op_flushfile(rip_context* ctx, ps_object*) {
    if (rip_status status = need_file(ctx, ctx->op, 0); failed(status))
        return status;
    flush_operation flush{{ps_as_file(*ctx->op--), nullptr}};
    return run_or_wait(ctx, flush, "flushfile"_n);
}

// Leaves out what drivers put before a program: blanks, line breaks, further ends of transmission, and the lines that
// choose the printer's language.
std::string_view skip_to_program(std::string_view text) {
    // The length is given because the first blank is a zero byte, where the text would otherwise
    // end.
    constexpr std::string_view blanks("\0\t\n\f\r \x04\x1a", 8), escape = "\x1b%-12345X";
    // Each round removes something or returns, so the loop ends. From "\x04\r\n\x1b%-12345X@PJL
    // JOB\r\n%!PS" it drops the blanks, the escape, the line and its break, and "%!PS" is left.
    // The result is a view into the same bytes, and next_program_operation subtracts pointers to
    // count what was skipped.
    for (;;) {
        text.remove_prefix(std::min(text.find_first_not_of(blanks), text.size()));
        if (text.starts_with(escape))
            text.remove_prefix(escape.size());
        else if (text.starts_with("@PJL"))
            text.remove_prefix(std::min(text.find_first_of("\r\n"), text.size()));
        else
            return text;
    }
}

// At most this much is looked at behind an end of transmission. Without a bound, a long run of
// blanks would keep the question open until the file ends.
constexpr size_t longest_header = 1 << 16;

// Skips the rest of a job that has ended. The answer tells whether the program of another job follows behind an end of
// transmission. After an endless one no other is begun.
struct next_program_operation : file_operation {
    rip_status run(rip_context* ctx) const {
        file_body* f = file->body;
        const bool is_endless = ctx->work.is_spent() || mem_was_excessive(ctx) || mem_was_short(ctx);
        // A closed file has nothing more to come, so it starts as ended. The loop then decides
        // with what the buffer still holds.
        for (bool at_end = f->closed;;) {
            std::string_view text(reinterpret_cast<const char*>(f->ptr),
                                  static_cast<size_t>(std::max<int64_t>(f->avail, 0)));
            // For an endless job no mark is looked for. All input is then dropped up to the end of
            // the file, and the answer is false.
            const size_t found = is_endless ? text.npos : text.find('\x04');
            // There are three answers: another program follows, none does, or more bytes are
            // needed. Having found no mark counts as the third. With "abc\x04\x04%!PS\n" the mark
            // is at 3, the answer is true, and 5 bytes are taken.
            const std::optional<bool> follows =
                found == text.npos ? std::nullopt : ps_program_follows(text.substr(found), at_end);
            if (found != 0 || follows == false) // else the job has run to its end
                rip_set_job_state(ctx, job_state::flushing);
            if (follows) {
                // The cut is the same as in ps_program_follows, so what is skipped here is what
                // was judged there. The mark itself counts as a blank, so a round that finds no
                // program still moves on and the loop looks for the next mark.
                text = skip_to_program(text.substr(found, longest_header));
                f->take(reinterpret_cast<const uint8_t*>(text.data()) - f->ptr);
                if (*follows)
                    return ps_push(ctx, ps_true);
            } else {
                // Everything before the mark can go, but the mark stays in front, so that the next
                // round can judge it with more bytes behind it.
                f->take(static_cast<int64_t>(std::min(found, text.size())));
                if (at_end)
                    return ps_push(ctx, ps_false);
                const file_step step = ps_file_fill(ctx, file);
                if (step == file_step::wait)
                    return rip_status::process_wait;
                // A failure counts as an end here: the rest of a job that is over has no error to
                // report. One more round then judges what is in the buffer.
                at_end = step != file_step::ready;
            }
        }
    }
};

rip_status op_nextprogram(rip_context* ctx, ps_object*) {
    if (rip_status status = need_file(ctx, ctx->op, 0); failed(status))
        return status;
    next_program_operation next{{ps_as_file(*ctx->op--), nullptr}};
    file_body* f = next.file->body;
    // The mark goes back into the buffer, since the search starts at ptr. Otherwise it would run
    // on to the mark after the next job, and that job would be skipped.
    if (f->ptr > f->base && f->ptr[-1] == '\x04') // The scanner has taken it with the word that has failed.
        f->take(-1);
    return run_or_wait(ctx, next, "flushfile"_n);
}

// file .hasrest bool: whether a program has ended before its file, since that of another job follows
rip_status op_hasrest(rip_context* ctx, ps_object*) {
    if (rip_status status = need_file(ctx, ctx->op, 0); failed(status))
        return status;
    const file_body* f = ps_as_file(*ctx->op)->body;
    // Only the buffer is looked at. Nothing is filled, so this operator can't wait.
    const bool has_rest = !f->closed && f->avail > 0;
    ps_pop(ctx);
    return ps_push(ctx, ps_value::of_bool(has_rest));
}

rip_status op_resetfile(rip_context* ctx, ps_object*) {
    if (rip_status status = need_file(ctx, ctx->op, 0); failed(status))
        return status;
    ps_file* file = ps_as_file(*ctx->op);
    file_body* f = file->body;
    if (f->can_seek) {
        if (rip_status status = ps_file_seek(ctx, file, 0); failed(status))
            return status;
    } else if (f->dirty) {
        // Output that is still in the buffer is dropped and not written: ptr goes back to the
        // base, and the mark is cleared so that the buffer no longer counts as output.
        f->ptr = f->base;
        f->dirty = false;
    } else {
        f->take(std::max<int64_t>(f->avail, 0));
    }
    ps_pop(ctx);
    return rip_status::ok;
}

// ----- positions

struct position_operation : file_operation {
    rip_status run(rip_context* ctx) const {
        file_body* f = file->body;
        if (!f->can_seek || f->closed)
            return rip_status::ioerror;
        // A LF that belongs to the CR before it is behind us.
        if (f->avail <= 0 && f->skip_lf) {
            // If the CR was byte 2 and the last one in the buffer, the position would be told as
            // 3, though reading goes on at 4 when a LF follows. The fill settles this first. An
            // end of the file is no error here, and the position is still pushed.
            file_step step = ps_file_fill(ctx, file);
            if (step == file_step::wait)
                return rip_status::process_wait;
            if (step == file_step::failed)
                return rip_status::ioerror;
        }
        return ps_push(ctx, ps_value::of_int(ps_file_tell(file)));
    }
};

rip_status op_fileposition(rip_context* ctx, ps_object*) {
    if (rip_status status = need_file(ctx, ctx->op, 0); failed(status))
        return status;
    position_operation position{{ps_as_file(*ctx->op--), nullptr}};
    return run_or_wait(ctx, position, "fileposition"_n);
}

rip_status op_setfileposition(rip_context* ctx, ps_object*) {
    if (!ps_has_operands(ctx, 2))
        return rip_status::stackunderflow;
    if (!ctx->op->is_int())
        return rip_status::typecheck;
    if (rip_status status = need_file(ctx, ctx->op - 1, 0); failed(status))
        return status;
    if (ctx->op->integer() < 0)
        return rip_status::rangecheck;
    // The operands are still in place when the seek fails. They are popped only after it has
    // worked.
    if (rip_status status = ps_file_seek(ctx, ps_as_file(ctx->op[-1]), ctx->op->integer()); failed(status))
        return status;
    ps_pop(ctx, 2);
    return rip_status::ok;
}

// ----- names

rip_status op_status(rip_context* ctx, ps_object*) {
    if (!ps_has_operands(ctx, 1))
        return rip_status::stackunderflow;
    if (ps_is_file(*ctx->op)) {
        bool open = !ps_as_file(*ctx->op)->body->closed;
        ps_pop(ctx);
        *++ctx->op = ps_value::of_bool(open);
        return rip_status::ok;
    }
    std::string_view name;
    if (rip_status status = file_name(ctx, ctx->op, name); failed(status))
        return status;
    // A file that is found gives five results, and the name makes room for one of them, so four
    // more places are enough.
    if (rip_status status = ps_ostack_reserve(ctx, 4); failed(status))
        return status;
    fs_status found;
    found.is_directory = true; // until a device has the name
    // The first device that knows the name decides. If it is a directory there, the search still
    // stops, and the answer is false.
    for (const fs_place& place : fs_places(ctx, name)) {
        rip_status status = place.volume->status(ctx, place.name, found);
        if (status == rip_status::ok)
            break;
        // A volume may have written into `found` before it failed, so the mark for "not found" is
        // set again. Only a missing file leads on to the next device; any other error ends the
        // search.
        found.is_directory = true;
        if (status != rip_status::undefinedfilename)
            return status;
    }
    ps_pop(ctx);
    if (!found.is_directory) {
        // The first number is the size in blocks of 512 bytes, rounded up: 1000 bytes give 2, 512
        // give 1 and 0 give 0.
        for (int64_t value : {(found.bytes + 511) / 512, found.bytes, found.referenced, found.created})
            *++ctx->op = ps_value::of_int(value);
    }
    *++ctx->op = ps_value::of_bool(!found.is_directory);
    return rip_status::ok;
}

rip_status op_deletefile(rip_context* ctx, ps_object*) {
    std::string_view name;
    if (rip_status status = file_name(ctx, ctx->op, name); failed(status))
        return status;
    note_trace(ctx);
    if (rip_status status = ps_file_delete(ctx, name); failed(status))
        return status;
    ps_pop(ctx);
    return rip_status::ok;
}

rip_status op_renamefile(rip_context* ctx, ps_object*) {
    std::string_view from, to;
    if (!ps_has_operands(ctx, 2))
        return rip_status::stackunderflow;
    // The new name is on top and the old one below it. Both are checked before anything is
    // changed.
    if (rip_status status = file_name(ctx, ctx->op, to); failed(status))
        return status;
    if (rip_status status = file_name(ctx, ctx->op - 1, from); failed(status))
        return status;
    note_trace(ctx);
    if (rip_status status = ps_file_rename(ctx, from, to); failed(status))
        return status;
    ps_pop(ctx, 2);
    return rip_status::ok;
}

// ----- filenameforall

// All files of a device whose path matches the pattern, one component at a time.
void find_files(rip_context* ctx, fs_volume& volume, const std::string& directory, std::string_view pattern,
                const std::string& shown_before, std::vector<std::string>& found) {
    size_t slash = pattern.find('/');
    std::string_view part = pattern.substr(0, slash);
    std::vector<fs_entry> entries;
    // A directory that can't be listed adds no names, and the search goes on elsewhere.
    if (failed(volume.list(ctx, directory, entries)))
        return;
    for (const fs_entry& entry : entries) {
        if (!fs_match_name(part, entry.name, volume.has_utf8_names()))
            continue;
        // The slash is added only where it is missing, so "" and "fonts/" are joined to a name as
        // they are. `shown_before` is put in front only when a name is stored, since the volume
        // doesn't know it.
        std::string path =
            directory.empty() || directory.ends_with('/') ? directory + entry.name : directory + '/' + entry.name;
        if (slash == std::string_view::npos) {
            found.push_back(shown_before + path);
        } else if (entry.is_directory) {
            find_files(ctx, volume, path, pattern.substr(slash + 1), shown_before, found);
        }
    }
}

struct filenameforall_frame {
    ps_holder procedure;
    ps_owner<ps_string*> scratch;
    // The names are collected before the first call, so files that the procedure makes or deletes
    // don't change the list.
    std::vector<std::string> names;
    size_t next;

    // Each run hands out one name and returns the procedure, which the exec loop executes before
    // it comes back here. When the names are used up, ok ends the loop.
    ps_value run(cont_frame& frame) {
        rip_context* ctx = frame.ctx;
        if (next == names.size())
            return rip_status::ok;
        const std::string& name = names[next++];
        if (name.size() > scratch->length)
            return rip_status::rangecheck;
        // Every name is written into the same string of the program, over the one before it. The
        // procedure gets only the part that the name fills.
        std::memcpy(scratch->bytes, name.data(), name.size());
        const ps_owner part(ctx, ps_string_subrange(ctx, scratch, 0, name.size()));
        if (!part)
            return rip_status::VMerror;
        RETURN_IF_FAILED(ps_push_ref(ctx, part.get()));
        return procedure.get();
    }
    bool survives_restore(rip_context* ctx) const {
        return vm_object_survives_restore(ctx, procedure.get()) && vm_object_survives_restore(ctx, scratch.get());
    }
};

// The same for a path from the root. The part without wildcards may begin with the directory that the device shows,
// which has no name below it.
void find_from_root(rip_context* ctx, fs_volume& volume, std::string_view pattern, const std::string& shown_before,
                    std::vector<std::string>& found) {
    const size_t slash = pattern.rfind('/', pattern.find_first_of("*?\\"));
    find_files(ctx, volume, std::string(pattern.substr(0, std::max<size_t>(slash, 1))), pattern.substr(slash + 1),
               shown_before, found);
}

// "%r*%a*" asks several devices.
void names_for_pattern(rip_context* ctx, std::string_view pattern, std::vector<std::string>& names) {
    if (pattern.starts_with('%')) {
        // In "%r*%a*" the second percent sign is at 3, so "%r*%" is matched with the devices and
        // "a*" with their files. A pattern with only one sign, or with a third, finds nothing.
        size_t end = pattern.find('%', 1);
        if (end == std::string_view::npos || pattern.find('%', end + 1) != std::string_view::npos)
            return;
        const std::string_view path = pattern.substr(end + 1);
        for (const mounted_device& device : ctx->files->devices) {
            if (!fs_match_name(pattern.substr(0, end + 1), device.name))
                continue;
            if (path.starts_with('/'))
                find_from_root(ctx, *device.volume, path, device.name, names);
            else
                find_files(ctx, *device.volume, "", path, device.name, names);
        }
        return;
    }
    if (pattern.find('%') != std::string_view::npos)
        return;
    if (fs_volume* os = fs_device_find(ctx, "%os%"); os && os->is_absolute(pattern)) {
        find_from_root(ctx, *os, pattern, "", names);
        return;
    }
    size_t slash = pattern.find('/');
    if (slash != std::string_view::npos)
        for (const auto& [prefix, replacement] : ctx->files->path_prefixes) {
            if (!fs_match_name(pattern.substr(0, slash), prefix))
                continue;
            // The replacement must begin with a device. "%ram%fonts/" is split into "%ram%" and
            // the directory "fonts/"; one without a second percent sign is passed over.
            size_t end = replacement.find('%', 1);
            if (end == std::string::npos)
                continue;
            fs_volume* volume = fs_device_find(ctx, replacement.substr(0, end + 1));
            std::string inner = replacement.substr(end + 1);
            // Only names added from here on are rewritten below. Those of earlier prefixes already
            // have their final form.
            size_t first = names.size();
            if (volume)
                find_files(ctx, *volume, inner, pattern.substr(slash + 1), "", names);
            for (size_t i = first; i < names.size(); ++i) {
                // The names come back with the real directory in front, which the program doesn't
                // know. With the prefix "lib" and the directory "fonts/", "fonts/a.ps" becomes
                // "lib/a.ps". The slash is added only if the cut has taken it away.
                std::string_view path = std::string_view(names[i]).substr(inner.size());
                names[i] = prefix + (path.starts_with('/') ? "" : "/") + std::string(path);
            }
        }
    // The search of the devices follows the prefixes and isn't replaced by them. The name "*" asks
    // for the places where a name without a device may lie.
    for (const fs_place& place : fs_places(ctx, "*"))
        find_files(ctx, *place.volume, "", pattern, place.device, names);
}

rip_status op_filenameforall(rip_context* ctx, ps_object*) {
    if (!ps_has_operands(ctx, 3))
        return rip_status::stackunderflow;
    if (!ps_is_string(*ctx->op) || !ps_is_procedure(ctx->op[-1]) || !ps_is_string(ctx->op[-2]))
        return rip_status::typecheck;
    if (!ctx->op->object()->writable() || !ctx->op[-2].object()->readable())
        return rip_status::invalidaccess;
    try {
        std::vector<std::string> names;
        // The names are found while all three operands are still on the stack, because the pattern
        // is a view into one of them. An error here, or a failed push of the frame, leaves them in
        // place.
        names_for_pattern(ctx, ctx->op[-2].as<ps_string>()->text().substr(0, longest_file_name), names);
        auto* frame = ps_push_frame<filenameforall_frame>(ctx, frame_loop, "@filenameforall"_n);
        if (!frame)
            return rip_status::execstackoverflow;
        frame->names = std::move(names);
        // The string is on top, the procedure below it and the pattern last. The frame takes over
        // the references of the first two, and only the pattern is released.
        frame->scratch = {ctx, (ctx->op--)->as<ps_string>()};
        frame->procedure = {ctx, *ctx->op--};
        ps_pop(ctx);
        return rip_status::again;
    } catch (const std::bad_alloc&) {
        // The vectors and strings of the search use the C++ heap, and running out of it becomes an
        // ordinary PostScript error here.
        return rip_status::VMerror;
    }
}

} // namespace

// An empty answer means that more bytes are needed. "\x04\r\n%!PS-Ad" is open while input may
// still come, since the line could go on with "EPSF-". With "%!PS-Adobe-3.0\n" the line is
// complete and the answer is true, and "%!PS-Adobe-3.0 EPSF-3.0\n" gives false.
std::optional<bool> ps_program_follows(std::string_view text, bool at_end) {
    constexpr size_t longest_line = 256;
    const std::string_view program = skip_to_program(text.substr(0, longest_header));
    const std::string_view start = program.substr(0, longest_line), line = start.substr(0, start.find_first_of("\r\n"));
    // The line is open only if it reaches to the last known byte. A line of more than 256 bytes is
    // cut and so shorter than the program, which decides the question, as do the end of the input
    // and a full 65536 bytes.
    if (line.size() == program.size() && !at_end && text.size() < longest_header)
        return std::nullopt;
    // An encapsulated file is a picture on a page of the job that it stands in.
    return line.starts_with("%!") && line.find("EPSF-") == line.npos;
}

// Each code yields no more bytes than it takes up, so `out` stays behind `in` and no unread byte
// is overwritten. The bytes 33, 65, 7, 8 are unpacked to 1, 7, 8: the first is 33 - 32, and 65
// announces a run of two.
uint32_t ps_unpack_line(uint8_t* bytes, uint32_t length) {
    uint32_t in = 0, out = 0;
    while (in < length) {
        const uint8_t code = bytes[in++];
        if (code < 64) {
            bytes[out++] = static_cast<uint8_t>(code - 32);
            continue;
        }
        // A run that claims more than the line still has is cut to the rest, so a damaged or
        // shortened line isn't read past its end.
        const uint32_t run = std::min(code - 63U, length - in);
        // Source and target can overlap when the run is longer than the gap between them, which
        // memcpy doesn't allow.
        std::memmove(bytes + out, bytes + in, run);
        in += run;
        out += run;
    }
    return out;
}

ps_value ps_packed_line_reader(rip_context* ctx, uint32_t width) {
    // The worst case alternates a byte with a code of its own and a run of one, which is three
    // packed bytes for two plain ones. That is half as much again, rounded up: a width of 1 needs
    // 2 bytes, and 100 needs 150.
    ps_string* line = ps_string_new(ctx, (size_t{width} * 3 + 1) / 2, ctx->vm_mode);
    ps_operator* op =
        line ? ps_operator_make(ctx, ps_name_intern(ctx, "##_readsbline_##"), op_read_packed_line, -1, line) : nullptr;
    return op ? ps_value(op) : rip_status::VMerror;
}

// The count starts at 0, and from here run_or_wait settles both references, so the callers in this
// file return its status directly.
rip_status ps_write_text(rip_context* ctx, ps_file* file, ps_string* string, ps_value marker) {
    write_operation write{{file, string}, 0};
    return run_or_wait(ctx, write, marker);
}

// A constant at namespace scope is visible only in its own file by default. This declaration in
// front gives the table external linkage.
extern const operator_row file_operators[];
// The third column is the variant by which op_readstring tells its three operators apart. The
// empty row at the bottom marks the end, so new rows go above it.
const operator_row file_operators[] = {
    {"bytesavailable", op_bytesavailable},
    {"closefile", op_closefile},
    {"currentfile", op_currentfile},
    {"deletefile", op_deletefile},
    {"file", op_file},
    {"filenameforall", op_filenameforall},
    {"fileposition", op_fileposition},
    {"flushfile", op_flushfile},
    {".hasrest", op_hasrest},
    {".nextprogram", op_nextprogram},
    {"read", op_read},
    {"readhexstring", op_readstring, read_hex},
    {"readline", op_readstring, read_line},
    {"readstring", op_readstring, read_string},
    {"renamefile", op_renamefile},
    {"resetfile", op_resetfile},
    {"run", op_run},
    {"setfileposition", op_setfileposition},
    {"status", op_status},
    {"write", op_write},
    {"writehexstring", op_writehexstring},
    {"writestring", op_writestring},
    {},
};

} // namespace rip
