// Procedures as functions, for devices that write them into documents and need them at moments when nothing can run.
#pragma once

#include "rip/colour/procedures.h"

#include <array>
#include <map>

namespace rip {

// The engine hands out what the interpreter has sampled just once. It is kept here by the procedure's text.
class kept_procedures {
public:
    // `again`: a frame was pushed that samples the procedure; ask once more when it has ended.
    rip_status find(rip_context* ctx, const colour_procedure& wanted, std::shared_ptr<const function>& result);

private:
    std::map<std::array<uint8_t, 16>, std::shared_ptr<const function>> sampled; // null: the interpreter is at work
};

} // namespace rip
