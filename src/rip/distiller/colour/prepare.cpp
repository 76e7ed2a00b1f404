#include "rip/distiller/colour/prepare.h"

#include "rip/colour/keptprocedures.h"
#include "rip/kernel/frame.h"
#include "rip/kernel/vm.h"

#include <utility>

namespace rip {
namespace {

struct prepare_frame {
    std::function<rip_status()>* work; // owned
    ps_value subject;                  // The frame holds a reference to it.

    ps_value run(cont_frame&) const { return (*work)(); }
    bool cleanup(cont_frame& frame, cleanup_reason reason) {
        if (reason == cleanup_reason::restore)
            return vm_object_survives_restore(frame.ctx, subject);
        delete std::exchange(work, nullptr);
        ps_unref(frame.ctx, subject);
        return true;
    }
};

} // namespace

rip_status dist_prepare(rip_context* ctx, ps_value subject, std::function<rip_status()> work) {
    if (const rip_status status = work(); status != rip_status::again)
        return status;
    cont_frame* frame = ps_insert_continuation(ctx, frame_run_of<prepare_frame>, frame_cleanup_of<prepare_frame>, 0,
                                               ps_name_intern(ctx, "@distprepare"), sizeof(prepare_frame));
    if (!frame) {
        ps_pop_frame(ctx);
        return rip_status::execstackoverflow;
    }
    frame->as<prepare_frame>() = {new std::function(std::move(work)), ps_ref(subject)};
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
