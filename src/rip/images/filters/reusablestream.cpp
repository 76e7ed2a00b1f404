// ReusableStreamDecode: reads its source once, decoded by the filters that it names, and keeps the data, so that
// programs can read it as often as they like. Small data stays in memory, the rest goes to a temporary file.
#include "rip/images/filters/codecs.h"
#include "rip/kernel/context.h"
#include "rip/kernel/fileglobals.h"
#include "rip/kernel/shortage.h"
#include "rip/kernel/vm.h"

#include <string>
#include <utility>

namespace rip {

namespace {

// Reads a source to its end once and leaves a file that can be read again and again.
// reusable_stream_create() checks the parameters, stacks the named filters on the source and
// pushes a stream_frame. Its run() collects the decoded data in `bytes`, which go to `spool` when
// they exceed these 4 MB, and finish() pushes the resulting file. reusable_stream_copy() makes a
// second reader of such a file, which it knows by the name that finish() has set.
constexpr size_t memory_limit = 4 << 20;

// What has been read so far lives here and not in run(), because run() returns when the source has
// to wait and starts from its top the next time.
struct stream_frame {
    ps_owner<ps_file*> source;
    ps_owner<ps_file*> spool; // the temporary file, once there is one
    std::vector<uint8_t> bytes;

    ps_value run(cont_frame& frame) {
        rip_context* ctx = frame.ctx;
        file_body* in = source->body;
        try {
            for (;;) {
                if (in->avail > 0) {
                    bytes.insert(bytes.end(), in->ptr, in->ptr + in->avail);
                    in->take(in->avail);
                    if (bytes.size() > memory_limit)
                        if (rip_status status = spill(ctx); failed(status))
                            return status;
                }
                // Filling may push a frame of its own. That one has to run first, so the answer is
                // `again`; with an unchanged stack it is only input that is missing.
                cont_frame* top = ctx->exec_top;
                switch (ps_file_fill(ctx, source)) {
                case file_step::ready:
                    continue;
                case file_step::wait:
                    return ctx->exec_top != top ? rip_status::again : rip_status::input_wait;
                case file_step::failed:
                    return rip_status::ioerror;
                case file_step::end:
                    return finish(ctx);
                }
            }
        } catch (const std::bad_alloc&) {
            mem_note_refusal(ctx);
            return rip_status::VMerror;
        }
    }

    bool survives_restore(rip_context* ctx) const { return vm_object_survives_restore(ctx, source.get()); }

private:
    rip_status spill(rip_context* ctx) {
        if (!spool) {
            std::string name = ctx->config->stream_file_prefixes[0] + std::to_string(++ctx->files->spool_number);
            ps_value file = ps_file_open_temp(ctx, name);
            // The data then stay in `bytes`, and without a spool finish() makes the file from
            // memory.
            if (!ps_is_file(file)) // an instance without temporary files
                return rip_status::ok;
            spool = {ctx, ps_as_file(file)};
        }
        return write(ctx, spool);
    }
    rip_status write(rip_context* ctx, ps_file* file) {
        RETURN_IF_FAILED(rip_spend(ctx, bytes.size() * 3 * platform::work_budget::per_byte)); // It may have no end.
        const rip_status status = ps_file_write(ctx, file, bytes.data(), static_cast<int64_t>(bytes.size()));
        // This keeps the capacity, so the next batch can reuse the storage.
        bytes.clear();
        return status;
    }

    ps_value finish(rip_context* ctx) {
        ps_owner file = std::exchange(spool, {});
        if (file) {
            RETURN_IF_FAILED(write(ctx, file));
            RETURN_IF_FAILED(ps_file_rewind(ctx, file));
            // The file was open for writing up to here; programs may only read it.
            file->attributes &= ~uint32_t{attr_write};
        } else {
            // The vector may have grown to far more than it holds, and the file will keep it.
            bytes.shrink_to_fit();
            const ps_value made = ps_file_of_bytes(ctx, std::move(bytes));
            if (!ps_is_file(made))
                return made;
            file = {ctx, ps_as_file(made)};
        }
        file->body->name = "ReusableStreamDecode"_n;
        file->body->keep_open = true;
        return ps_push_ref(ctx, file.get());
    }
};

rip_status wrong(rip_context* ctx, ps_value key, ps_value value, rip_status status) {
    ps_set_errorinfo(ctx, key, value);
    return status;
}

// The copy reads the same data and is never closed by programs either.
ps_value copy_of(rip_context* ctx, ps_file* file) {
    file_body* f = file->body;
    if (std::unique_ptr<file_body> clone = f->clone())
        return ps_file_new(ctx, std::move(clone), mode_read);
    // Copying starts at the beginning and moves the place of `file`, so that is noted first; both
    // files stand there afterwards.
    int64_t position = ps_file_tell(file);
    std::string name = ctx->config->stream_file_prefixes[0] + std::to_string(++ctx->files->spool_number);
    ps_value made = ps_file_open_temp(ctx, name);
    if (!ps_is_file(made))
        return made;
    ps_file* copy = ps_as_file(made);
    rip_status status = ps_file_rewind(ctx, file);
    if (!failed(status))
        status = ps_file_copy(ctx, file, copy);
    if (!failed(status))
        status = ps_file_seek(ctx, copy, position);
    // The original goes back to its place even if the copy failed; an error from this counts only
    // when there was none before.
    if (rip_status back = ps_file_seek(ctx, file, position); !failed(status))
        status = back;
    if (!failed(status))
        return made;
    ps_unref(ctx, made);
    return status;
}

} // namespace

ps_value reusable_stream_copy(rip_context* ctx, ps_object* object, uint32_t global) {
    ps_file* file = static_cast<ps_file*>(object);
    if (file->body->name != "ReusableStreamDecode"_n)
        return rip_status::typecheck;
    // The copy has to be made in the memory that `global` asks for. The mode must be restored
    // after an error too, which is why bad_alloc is caught before that.
    uint32_t vm_mode = std::exchange(ctx->vm_mode, global);
    ps_value made;
    try {
        made = copy_of(ctx, file);
    } catch (const std::bad_alloc&) {
        mem_note_refusal(ctx);
        made = rip_status::VMerror;
    }
    ctx->vm_mode = vm_mode;
    if (ps_is_file(made)) {
        ps_as_file(made)->body->name = file->body->name;
        ps_as_file(made)->body->keep_open = true;
        // Whether the copy is global follows from how it was made; the other attributes come from
        // the original.
        made.object()->attributes =
            (made.object()->attributes & attr_global) | (file->attributes & ~uint32_t{attr_global});
    }
    return made;
}

ps_value reusable_stream_create(rip_context* ctx, ps_value source, ps_value params) {
    if (!source.is_object())
        return rip_status::typecheck;
    ps_value names = rip_status::ok, decode = rip_status::ok;
    if (ps_is_dict(params)) {
        const ps_dict* dict = params.as<ps_dict>();
        // A missing key and a null both give the ok status, which counts as false in the tests
        // below.
        auto given = [&](ps_value key) {
            ps_value value = ps_dict_get(dict, key);
            return value == ps_no_value || value.is_null() ? ps_value(rip_status::ok) : value;
        };
        names = given("Filter"_n);
        decode = given("DecodeParms"_n);
        int32_t intent = 0;
        bool later = false;
        if (rip_status status = filter_param(ctx, params, "Intent"_n, intent, INT32_MIN, INT32_MAX); failed(status))
            return status;
        if (rip_status status = filter_param(ctx, params, "AsyncRead"_n, later); failed(status))
            return status;
        if (names && !names.is_name() && !ps_is_array(names))
            return wrong(ctx, "Filter"_n, names, rip_status::typecheck);
        if (decode && !names)
            return wrong(ctx, "DecodeParms"_n, decode, rip_status::rangecheck);
        if (decode && (names.is_name() ? !ps_is_dict(decode) : !ps_is_array(decode)))
            return wrong(ctx, "DecodeParms"_n, decode, rip_status::typecheck);
        // Equal lengths let the loop below use the same index for both arrays.
        if (decode && ps_is_array(names) && decode.as<ps_array>()->length != names.as<ps_array>()->length)
            return wrong(ctx, "DecodeParms"_n, decode, rip_status::rangecheck);
    }

    // The chain takes over one reference for each link; the caller's own is given up only in the end.
    ps_value chain = ps_ref(source);
    // Captures `chain` by reference, so it releases whatever the chain has become by then, and
    // leaves `source` to the caller.
    auto give_up = [&](ps_value error) {
        ps_unref(ctx, chain);
        return error;
    };
    size_t count = names.is_name() ? 1 : 0;
    if (ps_is_array(names))
        count = names.as<ps_array>()->length;
    // One round more than there are filters: with two names, rounds 0 and 1 create them, and round
    // 2 finds a file and leaves. With none, round 0 turns a string into a file.
    for (size_t i = 0; i <= count; ++i) {
        ps_value next;
        if (i < count) {
            ps_value name = names.is_name() ? names : names.as<ps_array>()->items[i];
            ps_value own = ps_is_array(decode) ? decode.as<ps_array>()->items[i] : decode;
            // This filter can't be nested: it would push a frame and return `again` instead of a
            // file.
            if (!name.is_name() || name.literal() == "ReusableStreamDecode"_n)
                return give_up(wrong(ctx, "Filter"_n, names, rip_status::typecheck));
            if (own && !own.is_null() && !ps_is_dict(own))
                return give_up(wrong(ctx, "DecodeParms"_n, decode, rip_status::typecheck));
            next = filter_create_by_name(ctx, chain, name, own);
        } else if (!ps_is_file(chain)) { // a string or procedure without filters
            next = subfile_decode_new(ctx, chain, 0, {});
        } else {
            break;
        }
        if (!ps_is_file(next)) // also a filter that makes its file later
            return give_up(next.is_error() ? next : ps_value(rip_status::rangecheck));
        chain = next;
    }
    // This also catches a source without filters that is open only for writing.
    if (!chain.object()->readable())
        return give_up(rip_status::invalidaccess);

    auto* frame = ps_push_frame<stream_frame>(ctx, 0, "@filter"_n);
    if (!frame)
        return give_up(rip_status::execstackoverflow);
    // From here on the frame owns the chain, so give_up() must not be called any more.
    frame->source = {ctx, ps_as_file(chain)};
    ps_unref(ctx, source);
    // The file does not exist yet: the frame has to run, and pushes it when all data are read.
    return rip_status::again;
}

} // namespace rip
