// Bytes that are written once and read back later: the data of a stream while it is being made.
#pragma once

#include "rip/kernel/value.h"

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>

namespace rip {

struct dist_state;
struct md5_ctx;
struct ps_file;

// The bytes stay in memory up to about a megabyte, and go to a temporary file beyond that. Writing reports no error:
// the first one is kept, and reading returns it.
class dist_spool {
public:
    explicit dist_spool(dist_state& state) : owner(state) {}
    dist_spool(const dist_spool&) = delete;
    dist_spool& operator=(const dist_spool&) = delete;

    void write(std::string_view bytes) {
        tail.append(bytes);
        if (tail.size() > memory_limit)
            spill();
    }
    void write(const void* bytes, size_t n) { write({static_cast<const char*>(bytes), n}); }
    void append(dist_spool& other);
    void truncate(int64_t length); // The length must not exceed the present size.
    // Moves what is in memory to the file.
    void spill();

    int64_t size() const { return spilled + static_cast<int64_t>(tail.size()); }
    rip_status status() const { return error; }

    // Hands the bytes over in pieces, until `take` fails.
    using reader = std::function<rip_status(std::string_view)>;
    rip_status read(const reader& take) { return read(0, size(), take); }
    rip_status read(int64_t from, int64_t length, const reader& take);
    rip_status add_to_digest(md5_ctx& md5);

private:
    static constexpr size_t memory_limit = 1 << 20;

    dist_state& owner;
    std::string tail; // These bytes follow those in the file.
    ps_owner<ps_file*> file;
    int64_t spilled = 0;
    rip_status error = rip_status::ok;
};

} // namespace rip
