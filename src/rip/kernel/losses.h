// When the engine goes on without something damaged, it reports a loss to the host, which tells the user.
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

} // namespace rip
