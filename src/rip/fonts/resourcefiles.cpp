// The files that fonts come from.
#include "rip/fonts/font.h"
#include "rip/kernel/file.h"

#include <algorithm>

namespace rip {

// Appends to `data` whatever the file still has. A piece that comes back short means the end:
// 70,000 bytes arrive as 65,536 and 4,464, while exactly 65,536 take a second read that returns 0.
// After an error the bytes read so far stay in `data`.
rip_status read_rest(rip_context* ctx, ps_file* file, std::vector<uint8_t>& data) {
    constexpr size_t piece = 64 << 10;
    for (;;) {
        const size_t had = data.size();
        data.resize(had + piece);
        const int64_t n = ps_file_read_some(ctx, file, data.data() + had, piece);
        data.resize(had + static_cast<size_t>(std::max<int64_t>(n, 0)));
        if (n < 0)
            return rip_status::ioerror;
        if (static_cast<size_t>(n) < piece)
            return rip_status::ok;
    }
}

bool is_own_resource(std::string_view file_name) {
    return file_name.starts_with("%font%") || file_name.starts_with("%tscfont%") || file_name.starts_with("%resource%");
}

bool running_own_resource(rip_context* ctx) {
    // Goes down through the layers of files to the lowest one, since its name is the one to be
    // tested.
    ps_value file = ps_current_file(ctx);
    while (ps_is_file(file) && ps_is_file(ps_as_file(file)->body->underlying))
        file = ps_as_file(file)->body->underlying;
    return ps_is_file(file) && is_own_resource(ps_as_file(file)->body->file_name);
}

rip_status read_font_resource(rip_context* ctx, std::string_view name, std::vector<uint8_t>& data) {
    const ps_value file = ps_file_open(ctx, name, mode_read);
    if (!ps_is_file(file))
        return file.status();
    const ps_holder held(ctx, file);
    return read_rest(ctx, ps_as_file(file), data);
}

} // namespace rip
