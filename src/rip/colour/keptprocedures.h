// Procedures as functions, for devices that write them into documents and need them at moments when nothing can run.
#pragma once

#include "rip/colour/procedures.h"

#include <array>
#include <functional>
#include <map>

namespace rip {

// The engine hands out what the interpreter has sampled just once. It is kept here by the procedure's text.
class kept_procedures {
public:
    // `again`: a frame was pushed that samples the procedure; ask once more when it has ended.
    rip_status find(rip_context* ctx, const colour_procedure& wanted, std::shared_ptr<const function>& result);

    // One text may give other results later, since a job can redefine the names in it. So work that is done when the
    // job sets a space or a transfer function is wrapped by this: for it, `find` runs each procedure anew, once.
    std::function<rip_status()> afresh(std::function<rip_status()> work);

private:
    struct sample {
        std::shared_ptr<const function> result; // It is null while the interpreter is at work.
        uint64_t round = 0;                     // The sample was taken in this round.
    };
    std::map<std::array<uint8_t, 16>, sample> sampled;
    // A round lasts as long as its wrapped work exists. The flag is true while that work runs.
    uint64_t round = 0;
    std::weak_ptr<bool> is_at_work;
};

} // namespace rip
