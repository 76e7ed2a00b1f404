// Files: every byte stream of the interpreter. Files of a device, the standard streams, strings read as files, and
// filters, which are files that read from or write to another file.
//
// A ps_file is the counted object that programs hold; its body does the work. Several may share one body (a literal
// copy of the executable current file).
#pragma once

#include "rip/kernel/value.h"

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace rip {

struct rip_context;

// What one step of reading or writing came to.
enum class [[nodiscard]] file_step : int32_t{
    ready = 1,   // there are unread bytes; or: passed on
    wait = 0,    // not now. A frame was pushed, or the host must feed more: return to the exec loop and try again later
    end = -1,    // no more data will come
    failed = -2, // ioerror
};

enum class file_kind : uint8_t {
    plain,         // of a device, or a standard stream
    decoder,       // reads from `underlying`
    encoder,       // writes to `underlying`
    string_source, // `underlying` is the string
    string_target,
    proc_source, // `underlying` is the procedure
    proc_target,
    line_edit,
};

// Bits of the mode in which a file is opened.
enum file_mode : uint32_t {
    mode_read = 1,
    mode_write = 2,
    mode_append = 4,
    mode_create = 8,
    mode_truncate = 0x10,
    mode_temporary = 0x20, // deleted when it is closed
    mode_map = 0x40,
};

// The buffer is seen from both sides: readers take from `ptr` and lower `avail`; writers put at `ptr`, up to
// `base + buf_size`. Whoever calls fill or flush may find the buffer elsewhere afterwards.
class file_body {
public:
    uint8_t* ptr = nullptr;  // next byte to read, or next free byte to write
    int64_t avail = 0;       // unread bytes from ptr on
    uint8_t* base = nullptr; // start of the buffer
    int64_t buf_size = 0;
    int64_t base_pos = 0; // position of `base` in the file

    // changed by the functions below and by the operations
    bool closed = false;
    bool at_end = false;    // nothing comes after the `avail` bytes
    bool error = false;     // stays: every later step fails
    bool skip_lf = false;   // the bytes read so far end with CR: a LF that follows belongs to it
    bool dirty = false;     // [base, ptr) holds output not yet passed on
    bool keep_open = false; // Only `closefile` closes it while somebody refers to it.

    // set when it is made
    file_kind kind = file_kind::plain;
    bool standard_input = false, standard_output = false;
    bool delete_on_close = false;
    bool close_underlying = false; // CloseSource or CloseTarget
    bool can_seek = false;
    ps_value name{rip_status::ok};       // of a filter: FlateDecode ...
    ps_value underlying{rip_status::ok}; // counted: a file, string or procedure, or 0
    std::string file_name;

    file_body();
    virtual ~file_body();
    file_body(const file_body&) = delete;
    file_body& operator=(const file_body&) = delete;

    // Adds unread bytes behind those that are left (which may move). `ready` only with avail > 0, and only when it
    // added some or could not take more; `wait` may come with bytes too.
    virtual file_step fill(rip_context* ctx);
    // Passes on [base, ptr) and moves ptr back. `ready` also when some bytes stay for later.
    virtual file_step flush(rip_context* ctx);
    // Releases what is open. With `abandon` nothing may wait: what can't be written at once is lost.
    virtual file_step close(rip_context* ctx, bool abandon);

    // Files with can_seek. False: failed.
    virtual bool seek(rip_context* ctx, int64_t position);
    // Bytes from the current position to the end; -1 when unknown.
    virtual int64_t rest(rip_context* ctx);

    // Large transfers past the empty buffer. The bytes read (0: use the buffer instead), or -1 at the end, -2.
    virtual int64_t read_through(rip_context* ctx, uint8_t* to, int64_t n);
    virtual int64_t write_through(rip_context* ctx, const uint8_t* from, int64_t n);
    // Another reader of the same bytes, at the same place; null when there can be none.
    virtual std::unique_ptr<file_body> clone() const { return nullptr; }

    // Reading stops here when somebody asks whether the data has its own end, see ps_file_chain_delimited.
    enum class delimited : uint8_t { ask_source, no, yes } ends_itself = delimited::ask_source;

    void take(int64_t n) {
        ptr += n;
        avail -= n;
    }
    int64_t position() const { return base_pos + (ptr - base); }
    // A buffer of its own, empty.
    void make_buffer(int64_t size);
    // Moves the unread bytes to the start of the buffer and answers the room behind them.
    std::span<uint8_t> make_room();
    // Stores errorinfo [file or filter name, message], marks the file and answers `failed`.
    file_step fail(rip_context* ctx, const char* message);

    uint32_t uses = 0; // ps_files that share this body

private:
    std::unique_ptr<uint8_t[]> storage;
};

struct ps_file : ps_object {
    file_body* body;

    file_body* operator->() const { return body; }
};

inline bool ps_is_file(ps_value v) { return v.is_object(type_file); }
inline ps_file* ps_as_file(ps_value v) { return v.as<ps_file>(); }

// A file object over the body, readable or writable by `mode`, in the VM that is in force; or VMerror.
ps_value ps_file_new(rip_context* ctx, std::unique_ptr<file_body> body, uint32_t mode);
// Another object over the same body with these attributes (executable, literal, without access).
ps_value ps_file_alias(rip_context* ctx, const ps_file* file, uint32_t attributes);
// One more object over a body, for frames that need one.
ps_value ps_file_of_body(rip_context* ctx, file_body* body);
// The last reference has gone: closes the file. An object_release of rip/kernel/vm.h.
bool ps_file_release(rip_context* ctx, ps_object* file);

// ----- reading

// Refills the buffer. `ready`: avail > 0.
file_step ps_file_fill(rip_context* ctx, ps_file* file);
// Exactly n bytes, else ioerror; process_wait when the file waits before the first byte. In the middle of a read a wait
// is an ioerror: code that may meet such files reads the buffer.
rip_status ps_file_read(rip_context* ctx, ps_file* file, void* to, int64_t n);
// Up to n bytes; fewer only at the end. Their number, or -2.
int64_t ps_file_read_some(rip_context* ctx, ps_file* file, void* to, int64_t n);
int ps_file_getc_slow(rip_context* ctx, ps_file* file);
// The next byte, or -1.
inline int ps_file_getc(rip_context* ctx, ps_file* file) {
    file_body* f = file->body;
    if (f->avail <= 0)
        return ps_file_getc_slow(ctx, file);
    --f->avail;
    return *f->ptr++;
}
// Adds the rest of the file to `bytes`: `end` when all is there, `wait` and `failed` as they come. More than `limit`
// bytes fail.
file_step ps_file_gather(rip_context* ctx, ps_file* file, std::vector<uint8_t>& bytes, size_t limit = size_t{1} << 31);

// ----- writing

rip_status ps_file_write(rip_context* ctx, ps_file* file, const void* from, int64_t n);
inline rip_status ps_file_write(rip_context* ctx, ps_file* file, std::string_view text) {
    return ps_file_write(ctx, file, text.data(), static_cast<int64_t>(text.size()));
}
// As much as goes now; `from` and `n` then tell what is left, so that an operator can go on after process_wait.
rip_status ps_file_write_partial(rip_context* ctx, ps_file* file, const uint8_t*& from, int64_t& n);
// Until n more bytes fit into the buffer.
rip_status ps_file_make_room(rip_context* ctx, ps_file* file, int64_t n);
rip_status ps_file_flush(rip_context* ctx, ps_file* file);
file_step ps_file_flush_once(rip_context* ctx, ps_file* file);
// And the files beneath an encoding filter.
rip_status ps_file_flush_chain(rip_context* ctx, ps_file* file);

// ----- positions

rip_status ps_file_seek(rip_context* ctx, ps_file* file, int64_t position);
inline rip_status ps_file_rewind(rip_context* ctx, ps_file* file) { return ps_file_seek(ctx, file, 0); }
inline int64_t ps_file_tell(const ps_file* file) { return file->body->position(); }
rip_status ps_file_seek_read(rip_context* ctx, ps_file* file, int64_t position, void* to, int64_t n);
// Bytes from the current position on (the length, at position 0); -1 when unknown.
int64_t ps_file_length(rip_context* ctx, ps_file* file);

// ----- whole files

rip_status ps_file_copy(rip_context* ctx, ps_file* from, ps_file* to);
rip_status ps_file_close(rip_context* ctx, ps_file* file, bool abandon);
// The bytes written go to a procedure in the end, so that writing may have to wait for it.
bool ps_file_ends_in_procedure(const ps_file* file);
// The data tells its own end (a marker or a count), so it can be read up to there after its reader has enough.
bool ps_file_chain_delimited(const ps_file* file);

// A read-only file over a string's bytes. With `repeat` it starts again each time it ends. Takes over the reference.
ps_value file_from_data_source(rip_context* ctx, ps_value string, bool repeat);
// A read-only, seekable file over bytes that it owns.
ps_value ps_file_of_bytes(rip_context* ctx, std::vector<uint8_t> bytes);

// ----- files by name (devices: rip/kernel/filesystem.h)

// Modes as above. A file, or undefinedfilename, invalidfileaccess ...
ps_value ps_file_open(rip_context* ctx, std::string_view name, uint32_t mode);
// For reading and writing, empty, deleted when it is closed.
ps_value ps_file_open_temp(rip_context* ctx, std::string_view name);
rip_status ps_file_delete(rip_context* ctx, std::string_view name);
rip_status ps_file_rename(rip_context* ctx, std::string_view from, std::string_view to);

// ----- the standard input's data, as the host feeds it

// The bytes are the caller's and must stay until ps_stdin_detach. False: no memory.
bool ps_stdin_queue_data(rip_context* ctx, const char* data, size_t length);
bool ps_stdin_queue_end(rip_context* ctx);
// Copies what is left unread, before the host's bytes go away.
bool ps_stdin_detach(rip_context* ctx);

// The file whose contents the interpreter executes, literal; borrowed. null when there is none.
ps_value ps_current_file(rip_context* ctx);

} // namespace rip
