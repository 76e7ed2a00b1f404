// What a page loses when the engine goes on without something damaged. The host tells the user.
#pragma once

#include <string_view>

namespace rip {

struct rip_context;

// What follows the count in a line, in words that a user understands. Without `many`, `one` is a whole sentence.
struct rip_loss {
    const char* one;
    const char* many;
};

// A loss with a name, such as a font's, is counted once.
void rip_report_loss(rip_context* ctx, const rip_loss& kind, std::string_view name = {});

} // namespace rip
