/*
 * Keeps the first `spilled` bytes in a temporary file and the rest in `tail`. A read takes the
 * file's part first, then the tail. Reading and truncating leave the file position elsewhere, so
 * each spill checks it before it writes.
 */
#include "rip/distiller/writer/spool.h"

#include "rip/distiller/writer/writer.h"
#include "rip/kernel/digest.h"
#include "rip/kernel/file.h"

#include <algorithm>

namespace rip {

void dist_spool::truncate(int64_t length) {
    // Cutting into the file's part only lowers `spilled`, and the next spill overwrites what lies
    // beyond. With 1000 bytes spilled and 50 in memory, a length of 1020 keeps 20 in memory and
    // 900 keeps none.
    spilled = std::min(spilled, length);
    tail.resize(static_cast<size_t>(length - spilled));
}

void dist_spool::spill() {
    if (!file && error == rip_status::ok)
        error = dist_temp_open(owner, file);
    if (error == rip_status::ok && ps_file_tell(file) != spilled)
        error = ps_file_seek(owner.ctx, file, spilled);
    if (error == rip_status::ok)
        error = ps_file_write(owner.ctx, file, tail);
    if (error != rip_status::ok)
        owner.fail(error);
    // The bytes are counted and dropped after an error too, so that size() goes on as if they were
    // stored.
    spilled += static_cast<int64_t>(tail.size());
    tail.clear();
}

rip_status dist_spool::read(int64_t from, int64_t length, const reader& take) {
    RETURN_IF_FAILED(error);
    const int64_t end = from + length;
    if (from < spilled) {
        RETURN_IF_FAILED(ps_file_flush(owner.ctx, file));
        RETURN_IF_FAILED(ps_file_seek(owner.ctx, file, from));
        std::string piece;
        for (const int64_t stop = std::min(end, spilled); from < stop; from += std::ssize(piece)) {
            piece.resize(static_cast<size_t>(std::min<int64_t>(stop - from, 65536)));
            RETURN_IF_FAILED(ps_file_read(owner.ctx, file, piece.data(), std::ssize(piece)));
            RETURN_IF_FAILED(take(piece));
        }
    }
    if (from >= end)
        return rip_status::ok;
    return take(std::string_view(tail).substr(static_cast<size_t>(from - spilled), static_cast<size_t>(end - from)));
}

void dist_spool::append(dist_spool& other) {
    const rip_status status = other.read([this](std::string_view piece) {
        write(piece);
        return error;
    });
    // An earlier error of this spool wins over one from reading the other.
    if (error == rip_status::ok)
        error = status;
}

rip_status dist_spool::add_to_digest(md5_ctx& md5) {
    return read([&md5](std::string_view piece) {
        md5_update(&md5, piece.data(), piece.size());
        return rip_status::ok;
    });
}

} // namespace rip
