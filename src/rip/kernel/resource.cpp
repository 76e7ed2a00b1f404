// The resource operators. Each runs the procedure of that purpose from its category's implementation dictionary.
#include "rip/kernel/exec.h"
#include "rip/kernel/filesystem.h"
#include "rip/kernel/guard.h"

#include <algorithm>
#include <iterator>

namespace rip {

namespace {

// The category is the topmost operand of each operator, so `operands` also tells where the frame
// finds it. `procedure` is the key in the category's implementation dictionary.
struct resource_kind {
    ps_value marker, command, procedure;
    int operands;
};
constexpr resource_kind kinds[] = {
    {"@defineresource"_n, "defineresource"_n, "DefineResource"_n, 3},
    {"@findresource"_n, "findresource"_n, "FindResource"_n, 2},
    {"@resourcestatus"_n, "resourcestatus"_n, "ResourceStatus"_n, 2},
    {"@undefineresource"_n, "undefineresource"_n, "UndefineResource"_n, 2},
    {"@resourceforall"_n, "resourceforall"_n, "ResourceForAll"_n, 4},
};
// These values index `kinds` and are the variants in the operator table below, so the enumerators
// and the rows of `kinds` must keep the same order.
enum resource_request { kind_define, kind_find, kind_status, kind_undefine, kind_forall };

// Looks the category up in the `categorydict` of systemdict. The result is borrowed: whoever keeps
// it must take a reference.
ps_value category_implementation(rip_context* ctx, ps_value category) {
    ps_value categories = ps_dict_get(ctx->systemdict, "categorydict"_n);
    ps_value found = ps_dict_get(categories, category);
    return ps_is_dict(found) ? found : ps_no_value;
}

// start     -> loading   the category is not known yet: its own FindResource runs
// start     -> running   the procedure runs
// loading   -> running
// running   -> popped    with the results on the stack, or with an error and the operands back
enum class resource_stage : int { start, loading, running };

// Holds what one resource operator needs while PostScript procedures run on its behalf.
// op_resource fills it in, and `run` is entered again each time the `stopped` that `call` returned
// has finished.
struct resource_frame {
    const resource_kind* kind;
    ps_value operands[4]; // counted
    ps_value implementation;
    stack_state before;
    resource_stage stage;

    // With a known category, `/F /Font findresource` enters twice: `start` drops /Font and calls
    // FindResource on /F, then `running` takes the boolean of `stopped` and leaves the result. An
    // unknown category adds the `loading` round between them.
    ps_value run(cont_frame& frame) {
        rip_context* ctx = frame.ctx;
        ps_value category = operands[kind->operands - 1];
        if (stage == resource_stage::start) {
            implementation = ps_ref(category_implementation(ctx, category));
            if (!ps_is_dict(implementation)) {
                // The category's name is still on top of the stack, so it serves as the key for
                // the FindResource of the category named Category.
                ps_value categories = category_implementation(ctx, "Category"_n);
                if (!ps_is_dict(categories))
                    return fail(ctx, rip_status::undefined);
                stage = resource_stage::loading;
                return call(ctx, categories.as<ps_dict>(), "FindResource"_n);
            }
        } else {
            if (!ps_has_operands(ctx, 1) || !ctx->op->is_bool())
                return fail(ctx, rip_status::typecheck); // the procedure has spoilt the stack
            bool stopped = (ctx->op--)->is_true();
            if (stage == resource_stage::running) {
                // The caller's own procedure may end everything by `stop` or `quit`, which is no error.
                if (stopped && kind == &kinds[kind_forall] && ps_dict_get(ctx->error_state, "newerror"_n) == ps_false)
                    return ps_dict_get(ctx->systemdict, "stop"_n);
                if (stopped) {
                    // An undefinedresource error also reports which instance of which category was
                    // wanted. Other errors keep only the code and the command.
                    const rip_status error = last_error(ctx);
                    if (error == rip_status::undefinedresource)
                        ps_set_errorinfo(ctx, operands[0], category);
                    return fail(ctx, error);
                }
                (void)ps_dstack_pop(ctx);
                // Only the dictionary that `call` pushed has to go. The procedure's results stay
                // on the operand stack.
                return rip_status::ok;
            }
            if (stopped || !ps_has_operands(ctx, 1) || !ps_is_dict(*ctx->op)) {
                ps_set_errorinfo(ctx, category, "Category"_n);
                return fail(ctx, rip_status::undefined);
            }
            (void)ps_dstack_pop(ctx);
            // The stack's reference moves into the frame, and `cleanup` releases it.
            implementation = *ctx->op--;
            // The procedure expects the operands that the category's name came with.
            if (rip_status error = ps_push(ctx, category); failed(error))
                return fail(ctx, error);
        }
        auto* dict = implementation.as<ps_dict>();
        // The operands are key, instance and category, so operands[1] is the instance. Its type is
        // compared as a literal name, and a category whose InstanceType is absent or no name takes
        // anything.
        if (kind == &kinds[kind_define]) {
            ps_value type = ps_dict_get(dict, "InstanceType"_n);
            if (type.is_name() && type.literal() != ps_type_of(operands[1]).literal())
                return fail(ctx, rip_status::typecheck);
        }
        // op_resource has checked that this is a name. Names are not counted, so moving the
        // pointer is enough.
        --ctx->op; // the category
        stage = resource_stage::running;
        return call(ctx, dict, kind->procedure);
    }

    // `stopped` runs the procedure with its dictionary on top of the dictionary stack.
    ps_value call(rip_context* ctx, ps_dict* dict, ps_value name) {
        ps_value procedure = ps_dict_get(dict, name);
        // The lookup goes straight to systemdict, so a program's own `stopped` in another
        // dictionary has no effect here.
        ps_value stopped = ps_dict_get(ctx->systemdict, "stopped"_n);
        if (!ps_is_procedure(procedure) || !ps_is_operator(stopped))
            return fail(ctx, rip_status::undefined);
        // This reference belongs to the dictionary stack. It is given back by hand only when the
        // push fails; after that, `fail` unwinds the stack.
        ps_ref(dict);
        if (rip_status error = ps_dstack_push(ctx, dict); failed(error)) {
            ps_unref(ctx, dict);
            return fail(ctx, error);
        }
        if (rip_status error = ps_push_ref(ctx, procedure); failed(error))
            return fail(ctx, error);
        // The interpreter executes the returned operator next, and the boolean it leaves is what
        // `run` reads on its next entry.
        return stopped;
    }

    // Turns the error that the procedure recorded back into a status. The command that failed
    // becomes the error object, so `fail` does not replace it with the resource operator. A name
    // that is no known error counts as undefined.
    rip_status last_error(rip_context* ctx) const {
        ps_value command = ps_dict_get(ctx->error_state, "command"_n);
        if (command.is_name())
            ctx->error_object = command;
        rip_status code = ps_error_from_name(ps_to_name(ctx, ps_dict_get(ctx->error_state, "errorname"_n)));
        return failed(code) ? code : rip_status::undefined;
    }

    // The stacks are as they were before the operator.
    rip_status fail(rip_context* ctx, rip_status code) {
        if (!ctx->error_object)
            ctx->error_object = kind->command;
        // Only the first `kind->operands` slots were filled, so only those go back.
        ps_restore_stacks(ctx, before, {operands, static_cast<size_t>(kind->operands)});
        return code;
    }

    // For a restore this only answers whether all the frame holds would survive, and one object
    // that would not is enough to refuse it. For the other reasons it releases the references.
    bool cleanup(cont_frame& frame, cleanup_reason reason) const {
        rip_context* ctx = frame.ctx;
        if (reason == cleanup_reason::restore)
            return std::all_of(std::begin(operands), std::end(operands),
                               [ctx](ps_value v) { return vm_object_survives_restore(ctx, v); }) &&
                   vm_object_survives_restore(ctx, implementation);
        for (ps_value v : operands)
            ps_unref(ctx, v);
        ps_unref(ctx, implementation);
        // A procedure may have called `setglobal`. When the frame is popped, the caller gets back
        // the VM mode that was in force before the operator.
        if (reason == cleanup_reason::popped && ctx->vm_mode != before.vm_mode)
            (void)ps_setglobal(ctx, before.vm_mode != 0);
        return true;
    }
};

// Checks the operands and pushes the frame, whose `run` does the work. The operands stay on the
// stack for the procedure to consume, while the frame keeps counted copies so that `fail` can put
// them back.
rip_status op_resource(rip_context* ctx, ps_object* self) {
    const resource_kind& kind = kinds[static_cast<ps_operator*>(self)->variant];
    if (!ps_has_operands(ctx, kind.operands))
        return rip_status::stackunderflow;
    // For resourceforall, first[0] is the template, first[1] the procedure, first[2] the scratch
    // string and first[3] the category.
    ps_value* first = ctx->op - kind.operands + 1;
    if (!ctx->op->is_name())
        return rip_status::typecheck;
    if (&kind == &kinds[kind_forall]) {
        if (!ps_is_string(first[2]))
            return rip_status::typecheck;
        if (!first[2].object()->writable())
            return rip_status::invalidaccess;
        if (!ps_is_procedure(first[1]) || !ps_is_string(first[0]))
            return rip_status::typecheck;
    } else if (ps_is_string(first[0])) {
        // A key given as a string becomes a name, so (F) and /F mean the same instance. The string
        // is released only after the conversion has succeeded, so an error leaves the operand
        // intact.
        ps_value name = ps_to_name(ctx, first[0]);
        if (name.is_error())
            return name.status();
        ps_unref(ctx, first[0]);
        first[0] = name;
    }
    auto* frame = ps_push_frame<resource_frame>(ctx, 0, kind.marker);
    if (!frame)
        return rip_status::execstackoverflow;
    frame->kind = &kind;
    for (int i = 0; i < kind.operands; ++i)
        frame->operands[i] = ps_ref(first[i]);
    frame->before = ps_note_stacks(ctx, kind.operands);
    return rip_status::again;
}

// The pattern lies above the subject, and one boolean replaces both. `3 (*) stringmatch` gives
// true, while `3 (a*) stringmatch` is a typecheck, because an integer has no text to compare.
rip_status op_stringmatch(rip_context* ctx, ps_object*) {
    if (!ps_has_operands(ctx, 2))
        return rip_status::stackunderflow;
    ps_value subject = ctx->op[-1];
    if (!ps_is_string(*ctx->op))
        return rip_status::typecheck;
    // The view points into the operand itself, so both operands must stay on the stack until the
    // match is done.
    std::string_view pattern = ctx->op->as<ps_string>()->text();
    bool match = pattern == "*"; // matches even what has no text
    if (!match) {
        if (!subject.is_name() && !ps_is_string(subject))
            return rip_status::typecheck;
        match =
            fs_match_name(pattern, subject.is_name() ? ps_name_chars(ctx, subject) : subject.as<ps_string>()->text());
    }
    ps_pop(ctx, 2);
    *++ctx->op = ps_value::of_bool(match);
    return rip_status::ok;
}

} // namespace

// The third column reaches op_resource as the operator's variant. The empty row ends the table.
const operator_row resource_operators[] = {
    {"defineresource", op_resource, kind_define},
    {"findresource", op_resource, kind_find},
    {"resourcestatus", op_resource, kind_status},
    {"undefineresource", op_resource, kind_undefine},
    {"resourceforall", op_resource, kind_forall},
    {"stringmatch", op_stringmatch},
    {},
};

} // namespace rip
