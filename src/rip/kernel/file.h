// Every byte stream of the interpreter is a file: the files of a device, the standard streams, strings that are read as
// files, and filters, which read from another file or write to one.
//
// A ps_file is the counted object that programs hold; its body does the work. Several may share one body (a literal
// copy of the executable current file).
#pragma once

#include "rip/kernel/value.h"

#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace rip {

struct rip_context;

// One step of reading or writing ends in one of these ways.
enum class [[nodiscard]] file_step : int32_t{
    ready = 1, // There are unread bytes, or the written ones were passed on.
    // A frame was pushed, or the host must feed more. The caller returns to the exec loop and tries again later.
    wait = 0,
    end = -1,    // No more data will come.
    failed = -2, // Operators turn this into ioerror.
};

enum class file_kind : uint8_t {
    plain,         // The file belongs to a device, or is a standard stream.
    decoder,       // The filter reads from `underlying`.
    encoder,       // The filter writes to `underlying`.
    string_source, // This kind and the next have a string in `underlying`.
    string_target,
    proc_source, // This kind and the next have a procedure in `underlying`.
    proc_target,
    line_edit,
};

// The bytes stay where they are as long as somebody holds their owner.
struct shared_bytes {
    std::span<const uint8_t> bytes;
    std::shared_ptr<const void> owner;
};

// These bits make up the mode in which a file is opened.
enum file_mode : uint32_t {
    mode_read = 1,
    mode_write = 2,
    mode_append = 4,
    mode_create = 8,
    mode_truncate = 0x10,
    mode_temporary = 0x20, // The file is deleted when it is closed.
    // For a new file: on a disk it gets its name when it is closed, and not at all when it is abandoned or a write
    // fails.
    mode_whole = 0x80,
    // For a temporary file: the host keeps it on the disk rather than in memory, and refuses it if the disk is nearly
    // full.
    mode_on_disk = 0x100,
    mode_output = mode_write | mode_create | mode_truncate | mode_whole, // This is how devices write their pages.
};

// The buffer is seen from both sides: readers take from `ptr` and lower `avail`; writers put at `ptr`, up to
// `base + buf_size`. Whoever calls fill or flush may find the buffer elsewhere afterwards.
class file_body {
public:
    uint8_t* ptr = nullptr;  // This is the next byte to read, or the next free byte to write.
    int64_t avail = 0;       // This many unread bytes lie at `ptr`.
    uint8_t* base = nullptr; // The buffer begins here.
    int64_t buf_size = 0;
    int64_t base_pos = 0; // This is the position of `base` in the file.

    // The functions below and the operators change these flags.
    bool closed = false;
    bool at_end = false;    // Nothing comes after the `avail` bytes.
    bool error = false;     // Once it is set, every later step fails.
    bool skip_lf = false;   // The last byte read was a CR, so a LF that follows belongs to it.
    bool dirty = false;     // The bytes from `base` to `ptr` have not been passed on yet.
    bool keep_open = false; // Only `closefile` closes it while somebody refers to it.
    bool cut_short = false; // A filter's data ended amidst something. Readers get what there was, as if it were all.
    bool damaged = false;   // A filter's checksum was wrong, so something before it is.
    // Strings that are open end before the unread bytes: what came before them was damaged and isn't continued.
    bool ends_strings = false;

    // These fields are set when the file is made.
    file_kind kind = file_kind::plain;
    bool standard_input = false, standard_output = false;
    bool delete_on_close = false;
    bool close_underlying = false; // The filter has CloseSource or CloseTarget.
    bool can_seek = false;
    ps_value name{rip_status::ok};       // A filter has its name here, such as FlateDecode.
    ps_value underlying{rip_status::ok}; // It is a file, a string or a procedure (counted), or 0.
    std::string file_name;

    file_body();
    virtual ~file_body();
    file_body(const file_body&) = delete;
    file_body& operator=(const file_body&) = delete;

    // Adds unread bytes behind those that are left, which may move. It returns `ready` only when there are unread bytes
    // and it has added some or could take no more. `wait` may come with bytes too.
    virtual file_step fill(rip_context* ctx);
    // Passes on the bytes from `base` to `ptr` and moves `ptr` back. It also returns `ready` when some bytes stay for
    // later.
    virtual file_step flush(rip_context* ctx);
    // Releases what is open. With `abandon` nothing may wait: what can't be written at once is lost.
    virtual file_step close(rip_context* ctx, bool abandon);

    // Only files with can_seek are asked to seek. False means that it has failed.
    virtual bool seek(rip_context* ctx, int64_t position);
    // Returns the number of bytes from the current position to the end, or -1 when it is unknown.
    virtual int64_t rest(rip_context* ctx);
    // Cuts the file off at this length, or adds zeros up to it. False means that it has failed.
    virtual bool truncate(rip_context* ctx, int64_t length);

    // These two move large blocks past the empty buffer. They return the number of bytes, 0 when the buffer must be
    // used instead, -1 at the end, or -2 after a failure.
    virtual int64_t read_through(rip_context* ctx, uint8_t* to, int64_t n);
    virtual int64_t write_through(rip_context* ctx, const uint8_t* from, int64_t n);
    // Makes another reader of the same bytes at the same place, or returns null when there can be none.
    virtual std::unique_ptr<file_body> clone() const { return nullptr; }
    // Returns the whole file if it lies in memory and never changes, so that nobody needs a copy. Others have no owner.
    virtual shared_bytes in_memory() const { return {}; }

    // A filter tells here whether its data marks its own end; see ps_file_chain_delimited.
    enum class delimited : uint8_t { ask_source, no, yes } ends_itself = delimited::ask_source;

    void take(int64_t n) {
        ptr += n;
        avail -= n;
    }
    int64_t position() const { return base_pos + (ptr - base); }
    // Gives the file an empty buffer of its own.
    void make_buffer(int64_t size);
    // Moves the unread bytes to the start of the buffer and answers the room behind them.
    std::span<uint8_t> make_room();
    // Stores errorinfo [file or filter name, message], marks the file and answers `failed`.
    file_step fail(rip_context* ctx, const char* message);

    uint32_t uses = 0;           // This many ps_file objects share the body.
    uint64_t counted_memory = 0; // It counts in file_globals::memory.
    uint64_t memory() const;     // Returns what the body and its buffer take.

private:
    std::unique_ptr<uint8_t[]> storage;
};

struct ps_file : ps_object {
    file_body* body;

    file_body* operator->() const { return body; }
};

inline bool ps_is_file(ps_value v) { return v.is_object(type_file); }
inline ps_file* ps_as_file(ps_value v) { return v.as<ps_file>(); }

// Makes a file object over the body in the current VM, with the access of `mode`, or returns VMerror.
ps_value ps_file_new(rip_context* ctx, std::unique_ptr<file_body> body, uint32_t mode);
// Makes another object over the same body, with these attributes.
ps_value ps_file_alias(rip_context* ctx, const ps_file* file, uint32_t attributes);
// Makes one more object over a body, for frames that need one.
ps_value ps_file_of_body(rip_context* ctx, file_body* body);
// Closes the file when its last reference has gone; see object_release in vm.h.
bool ps_file_release(rip_context* ctx, ps_object* file);

// ----- reading

// Refills the buffer. After `ready` there are unread bytes.
file_step ps_file_fill(rip_context* ctx, ps_file* file);
// Reads exactly n bytes, or returns ioerror. That includes a file that would have to wait, so code that may meet such
// files reads from the buffer itself.
rip_status ps_file_read(rip_context* ctx, ps_file* file, void* to, int64_t n);
// Reads n bytes, or fewer at the end or where the file would have to wait. Returns their number, or -2 after a failure.
int64_t ps_file_read_some(rip_context* ctx, ps_file* file, void* to, int64_t n);
int ps_file_getc_slow(rip_context* ctx, ps_file* file);
// Returns the next byte, or -1.
inline int ps_file_getc(rip_context* ctx, ps_file* file) {
    file_body* f = file->body;
    if (f->avail <= 0)
        return ps_file_getc_slow(ctx, file);
    --f->avail;
    return *f->ptr++;
}
// Adds the rest of the file to `bytes`, and returns `end` when all is there. It passes on `wait` and `failed`, and
// fails beyond `limit` bytes.
file_step ps_file_gather(rip_context* ctx, ps_file* file, std::vector<uint8_t>& bytes, size_t limit = size_t{1} << 31);

// Says whether the program of another job begins behind the end of transmission that the text begins with. Without an
// answer, more of the file has to be read first.
inline constexpr char end_of_transmission = '\x04';
std::optional<bool> ps_program_follows(std::string_view text, bool at_end);

// ----- writing

rip_status ps_file_write(rip_context* ctx, ps_file* file, const void* from, int64_t n);
inline rip_status ps_file_write(rip_context* ctx, ps_file* file, std::string_view text) {
    return ps_file_write(ctx, file, text.data(), static_cast<int64_t>(text.size()));
}
// Writes as much as it can now. `from` and `n` then tell what is left, so that an operator can go on after
// process_wait.
rip_status ps_file_write_partial(rip_context* ctx, ps_file* file, const uint8_t*& from, int64_t& n);
// Flushes until n more bytes fit into the buffer.
rip_status ps_file_make_room(rip_context* ctx, ps_file* file, int64_t n);
rip_status ps_file_flush(rip_context* ctx, ps_file* file);
file_step ps_file_flush_once(rip_context* ctx, ps_file* file);
// Also flushes the files beneath an encoding filter.
rip_status ps_file_flush_chain(rip_context* ctx, ps_file* file);

// ----- positions

rip_status ps_file_seek(rip_context* ctx, ps_file* file, int64_t position);
inline rip_status ps_file_rewind(rip_context* ctx, ps_file* file) { return ps_file_seek(ctx, file, 0); }
inline int64_t ps_file_tell(const ps_file* file) { return file->body->position(); }
rip_status ps_file_seek_read(rip_context* ctx, ps_file* file, int64_t position, void* to, int64_t n);
// Returns the number of bytes from the current position to the end, or -1 when it is unknown.
int64_t ps_file_length(rip_context* ctx, ps_file* file);
// Makes the file as long as this. A position that lay beyond is then at the end.
rip_status ps_file_truncate(rip_context* ctx, ps_file* file, int64_t length);

// ----- whole files

rip_status ps_file_copy(rip_context* ctx, ps_file* from, ps_file* to);
rip_status ps_file_close(rip_context* ctx, ps_file* file, bool abandon);
// Returns true when the written bytes end in a procedure, so that writing may have to wait for it.
bool ps_file_ends_in_procedure(const ps_file* file);
// Returns true when a marker or a count ends the data, so that the rest can be skipped after its reader has enough.
bool ps_file_chain_delimited(const ps_file* file);

// Makes a read-only file over a string, and takes over the reference. With `repeat` it starts again each time it ends.
ps_value file_from_data_source(rip_context* ctx, ps_value string, bool repeat);
// Makes a read-only, seekable file that owns its bytes.
ps_value ps_file_of_bytes(rip_context* ctx, std::vector<uint8_t> bytes);

// ----- files by name (devices: rip/kernel/filesystem.h)

// `mode` has bits of file_mode. The result is a file, or an error such as undefinedfilename or invalidfileaccess.
ps_value ps_file_open(rip_context* ctx, std::string_view name, uint32_t mode);
// Opens an empty file for reading and writing, which is deleted when it is closed. `more` may add mode_on_disk.
ps_value ps_file_open_temp(rip_context* ctx, std::string_view name, uint32_t more = 0);
rip_status ps_file_delete(rip_context* ctx, std::string_view name);
rip_status ps_file_rename(rip_context* ctx, std::string_view from, std::string_view to);

// ----- the standard input's data, as the host feeds it

// The bytes are the caller's and must stay until ps_stdin_detach. False means that there is no memory.
bool ps_stdin_queue_data(rip_context* ctx, const char* data, size_t length);
bool ps_stdin_queue_end(rip_context* ctx);
// Copies what is left unread, before the host's bytes go away.
bool ps_stdin_detach(rip_context* ctx);

// Returns the file that the interpreter is executing (borrowed), or null when there is none.
ps_value ps_current_file(rip_context* ctx);

} // namespace rip
