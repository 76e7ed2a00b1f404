// What the engine tells its host in passing. When it goes on without something damaged, it reports a loss, which the
// host tells the user.
#pragma once

#include <string_view>

namespace rip {

struct rip_context;

// These words follow the count in the user's message, in the singular and in the plural. When `many` is null, `one` is
// a whole sentence.
struct rip_loss {
    const char* one;
    const char* many;
};

// A loss with a name, such as a font's, is counted once.
void rip_report_loss(rip_context* ctx, const rip_loss& kind, std::string_view name = {});

inline constexpr rip_loss loss_of_data{"Compressed data is damaged; parts of it are wrong or missing", nullptr};

// These two write a line of the form "%%[ text ]%%" to the host's messages. That of a warning begins with "Warning: ".
void rip_tell(rip_context* ctx, std::string_view text);
void rip_warn(rip_context* ctx, std::string_view text);

} // namespace rip
