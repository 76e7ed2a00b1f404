/*
 * Tries a piece of work at once and pushes a frame of its own only when that gives `again`. The
 * frame then repeats the work each time it is run, and ends with the first other result.
 */
#include "rip/distiller/colour/prepare.h"

#include "rip/colour/keptprocedures.h"
#include "rip/kernel/frame.h"
#include "rip/kernel/vm.h"

#include <utility>

namespace rip {
namespace {

struct prepare_frame {
    std::function<rip_status()> work;
    ps_holder subject;

    ps_value run(cont_frame&) const { return work(); }
    bool survives_restore(rip_context* ctx) const { return vm_object_survives_restore(ctx, subject); }
};

} // namespace

rip_status dist_prepare(rip_context* ctx, ps_value subject, std::function<rip_status()> work) {
    if (const rip_status status = work(); status != rip_status::again)
        return status;
    auto* frame = ps_insert_frame<prepare_frame>(ctx, 0, ps_name_intern(ctx, "@distprepare"));
    // The work has pushed its own frame by now. That one is taken back, since nobody would be left
    // to use its result.
    if (!frame) {
        ps_pop_frame(ctx);
        return rip_status::execstackoverflow;
    }
    *frame = {std::move(work), ps_share(ctx, subject)};
    return rip_status::again;
}

rip_status dist_prepare(dist_state& state, ps_value subject, std::function<rip_status()> work) {
    return dist_prepare(state.ctx, subject, state.part<kept_procedures>().afresh(std::move(work)));
}

rip_status dist_without_waiting(rip_context* ctx, rip_status status) {
    if (status != rip_status::again)
        return status;
    ps_pop_frame(ctx);
    return rip_status::undefinedresult;
}

} // namespace rip
