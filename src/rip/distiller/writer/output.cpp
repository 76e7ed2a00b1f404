// The output file and the temporary files.
#include "rip/distiller/writer/writer.h"

#include "rip/kernel/digest.h"
#include "rip/kernel/file.h"

#include <atomic>
#include <chrono>
#include <random>

namespace rip {
namespace {

// A failed open yields a value that isn't a file. Its status goes back to the caller, whose own
// file stays as it was.
rip_status take_file(rip_context* ctx, ps_value opened, ps_owner<ps_file*>& file) {
    if (!ps_is_file(opened))
        return opened.status();
    file = {ctx, ps_as_file(opened)};
    return rip_status::ok;
}

} // namespace

// Level 17 gives %PDF-1.7. The four bytes above 127 in the second line make transfer programs take
// the file for binary.
std::string dist_header_text(dist_state& state) {
    const int32_t level = dist_compat_level(state);
    return "%PDF-" + std::to_string(level / 10) + '.' + std::to_string(level % 10) + "\n%\xE2\xE3\xCF\xD3\n";
}

rip_status dist_output_open(dist_state& state) {
    if (state.writer->file)
        return rip_status::ok;
    RETURN_IF_FAILED(take_file(state.ctx, ps_file_open(state.ctx, state.file_name, mode_output), state.writer->file));
    if (!state.update)
        return dist_output_write(state, dist_header_text(state));
    // An update goes behind the old file, so positions count from the start of the whole, not from
    // the first new byte.
    state.writer->position = state.update->length;
    return dist_output_write(state, "\n"); // The old file may end with its last comment.
}

rip_status dist_output_write(dist_state& state, std::string_view bytes) {
    state.writer->position += std::ssize(bytes);
    return ps_file_write(state.ctx, state.writer->file, bytes);
}

rip_status dist_output_close(dist_state& state, bool keep) {
    // The writer gives up its file first, so a second close finds none and returns ok.
    ps_owner file = std::exchange(state.writer->file, {});
    if (!file)
        return rip_status::ok;
    rip_context* ctx = state.ctx;
    // The name is read while the file is still held, because the deletion below comes after its
    // release.
    const std::string name = (*file.get())->file_name.empty() ? state.file_name : (*file.get())->file_name;
    rip_status status = ps_file_flush(ctx, file);
    if (!failed(status))
        status = ps_file_close(ctx, file, false);
    file = {};
    // What a failed job has written is deleted even if the caller wanted to keep it. The
    // deletion's own status is dropped, so that the first error is the one returned.
    if (!keep || failed(status))
        static_cast<void>(ps_file_delete(ctx, name));
    return status;
}

// The 16 bytes are made once and then kept. They must not change within a job, because the file's
// key is derived from them up to revision 4.
const std::string& dist_document_id_seed(dist_state& state) {
    std::string& seed = state.writer->identifier;
    if (seed.empty()) {
        const int64_t moment[] = {std::chrono::system_clock::now().time_since_epoch().count(), std::random_device()()};
        md5_ctx md5;
        md5_init(&md5);
        md5_update(&md5, moment, sizeof moment);
        md5_update(&md5, state.file_name.data(), state.file_name.size());
        dist_digest digest;
        md5_final(&md5, digest.data());
        seed.assign(digest.begin(), digest.end());
    }
    return seed;
}

std::string dist_temp_name(const dist_state& state, std::string_view name) {
    return "%temp%j" + state.temp_prefix + std::string(name);
}

rip_status dist_temp_open(dist_state& state, ps_owner<ps_file*>& file) {
    // Instances may share the temporary device.
    static std::atomic<uint64_t> count;
    return take_file(state.ctx, ps_file_open_temp(state.ctx, dist_temp_name(state, "spool" + std::to_string(++count))),
                     file);
}

} // namespace rip
