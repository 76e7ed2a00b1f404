#include "drun/distilleroperators.h"

#include "drun/druninstance.h"

#include "controller/attempt.h"
#include "controller/edlerror.h"
#include "controller/losses.h"
#include "rip/distiller/state.h"
#include "rip/kernel/names.h"
#include "rip/kernel/vm.h"

namespace DIZ {

namespace {

using rip::ps_object;
using rip::ps_value;
using rip::rip_context;
using rip::rip_status;

CDistillerRecord& getRecord(rip_context* ctx) { return *static_cast<CDistillerRecord*>(CDrunInstance::getJob(ctx)); }

// What happens behind the last page that is wanted concerns nobody.
bool isRangeFinished(rip_context* ctx) {
    const rip::dist_state* state = rip::dist_state_of(ctx);
    return getRecord(ctx).pageRangeFinished || (state && state->is_behind_wanted_pages());
}

// A program that catches an error goes on, or ends early, without what it was doing. That is no news where it does so
// on purpose, but those that have the error reported were taken by surprise.
rip_status tellOfCaughtError(rip_context* ctx, ps_object*) {
    if (isRangeFinished(ctx))
        return rip_status::ok;
    const auto nameOf = [ctx](const char* key) -> CEDLString {
        const ps_value value = dist_ps_get(ctx, ctx->error_state, key);
        const ps_value name = ps_is_operator(value) ? value.as<rip::ps_operator>()->name : value;
        return name.is_name() ? CEDLString(ps_name_chars(ctx, name.literal())) : "its data";
    };
    reportLoss({"PostScript error may have cost something", "PostScript errors may have cost something"},
               nameOf("errorname") + " in " + nameOf("command"));
    return rip_status::ok;
}

// Other jobs in the same stream may have failed before. Only the first error is thrown.
rip_status noteFailure(rip_context* ctx, ps_object* place) {
    CDistillerRecord& record = getRecord(ctx);
    if (record.failure)
        return tellOfCaughtError(ctx, place);
    record.failure = CDrunInstance::getFailure(ctx);
    return rip_status::ok;
}

// ----- the page filter

rip_status isPageWanted(rip_context* ctx, ps_object*) {
    if (!ps_has_operands(ctx, 1))
        return rip_status::stackunderflow;
    if (!ctx->op->is_int() || ctx->op->integer() < 0)
        return rip_status::typecheck;
    CDistillerRecord& record = getRecord(ctx);
    const auto page = uint64_t(ctx->op->integer());
    const bool behind = record.lastPage != 0 && page > record.lastPage;
    if (behind) // The program itself may go on to any number of pages, without reading any more of the job.
        rip::ps_interrupt_program(ctx);
    *ctx->op = ps_value::of_bool(page >= record.firstPage && !behind);
    return rip_status::ok;
}

// The start-up files ask when the program has ended, in whichever way.
rip_status skipsRestOfJob(rip_context* ctx, ps_object*) {
    return ps_push(ctx, ps_value::of_bool(getRecord(ctx).pageRangeFinished = isRangeFinished(ctx)));
}

// ----- comments

// The caller's exceptions end here. Documents can call the operators, too, also where there is no handler.
template<class F> rip_status callHandler(rip_context* ctx, F&& call) {
    DrunVexa::IDistillerCommentHandler* const handler = getRecord(ctx).commentHandler;
    if (!handler)
        return rip_status::undefined;
    try {
        return call(*handler);
    } catch (const std::bad_alloc&) {
        throw;
    } catch (const std::exception& error) {
        if (const auto* own = dynamic_cast<const IEDLError*>(&error); own && isFatal(*own))
            throw;
        rip::rip_printf(ctx, "%s\n", error.what());
        return rip_status::undefined;
    }
}

// Calls the start-up files' procedure with an array of the keywords that the handler asks for.
rip_status runWithKeys(rip_context* ctx, const char* procedureName) {
    const ps_value procedure = dist_ps_get(ctx, dist_system_dict(ctx, "distillerstuff"), procedureName);
    if (!ps_is_procedure(procedure))
        return rip_status::typecheck;
    rip::dist_array keys;
    RETURN_IF_FAILED(callHandler(ctx, [&keys](DrunVexa::IDistillerCommentHandler& handler) {
        for (const CEDLString& key : handler.getCommentKeys()) {
            if (key.size() > 1)
                keys.push_back(rip::dist_name{key.substr(1)});
        }
        return rip_status::ok;
    }));
    const rip::ps_holder array(ctx, dist_value_to_ps(ctx, std::move(keys)));
    RETURN_IF_FAILED(array.get().is_error() ? array.get().status() : ps_push_ref(ctx, array.get()));
    return ps_exec(ctx, procedure);
}

// text key VexaGetComment -. The procedure that the handler has displaced runs afterwards.
rip_status getComment(rip_context* ctx, ps_object*) {
    if (!ps_has_operands(ctx, 2))
        return rip_status::stackunderflow;
    if (!ctx->op->is_name() || !ps_is_string(ctx->op[-1]))
        return rip_status::typecheck;
    const std::string_view text = ctx->op[-1].as<rip::ps_string>()->text();
    RETURN_IF_FAILED(callHandler(ctx, [text](DrunVexa::IDistillerCommentHandler& handler) {
        handler.handleComment(CEDLString(text.substr(0, text.find('\0'))));
        return rip_status::ok;
    }));
    const ps_value all = dist_ps_get(ctx, dist_system_dict(ctx, "distillerstuff"), "DisplacedComments");
    const ps_value displaced = ps_is_dict(all) ? ps_dict_get(all.as<rip::ps_dict>(), ctx->op->literal()) : rip::ps_null;
    ps_pop(ctx, ps_is_procedure(displaced) ? 1 : 2);
    return ps_is_procedure(displaced) ? ps_exec(ctx, displaced) : rip_status::ok;
}

} // namespace

rip_status registerDistillerOperators(rip_context* ctx) {
    const struct {
        const char* name;
        rip::operator_fn* run;
    } operators[] = {
        {"VexaJobFailed", noteFailure},
        {"VexaErrorCaught", tellOfCaughtError},
        {"VexaIsPageWanted", isPageWanted},
        {"VexaSkipRestOfJob", skipsRestOfJob},
        {"VexaBeginCommentDict", [](rip_context* c, ps_object*) { return runWithKeys(c, "WatchComments"); }},
        {"VexaGetComment", getComment},
        {"VexaEndCommentDict", [](rip_context* c, ps_object*) { return runWithKeys(c, "UnwatchComments"); }},
    };
    for (const auto& row : operators)
        RETURN_IF_FAILED(ps_def_internal_op(ctx, row.name, row.run, -1));
    return rip_status::ok;
}

} // namespace DIZ
