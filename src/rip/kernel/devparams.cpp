// Operators on the parameters of devices, and their enumeration.
#include "rip/kernel/exec.h"
#include "rip/kernel/fileglobals.h"
#include "rip/kernel/numbers.h"
#include "rip/kernel/traces.h"

#include <algorithm>

namespace rip {

namespace {

// "%stdio" and "%stdio%" both name a device that has parameters only.
bool names_param_device(std::string_view operand, std::string_view device) {
    // The operand may lack just one last character, and that must be the percent sign: for
    // "%stdio%" (7) the operand "%stdio" passes with 6 + 1, while "%stdi" is too short.
    return !operand.empty() && device.starts_with(operand) && operand.size() + 1 >= device.size() &&
           (operand.ends_with('%') || device.substr(operand.size()).starts_with('%'));
}

const param_device* find_param_device(const rip_context* ctx, std::string_view name) {
    const param_device* device = ctx->config->param_devices;
    while (device && device->name && !names_param_device(name, device->name))
        ++device;
    // The table ends with a row without a name, so the search may stop at such a row or have had
    // no table at all.
    return device && device->name ? device : nullptr;
}

// With the host's own table "%stdio%" is in it, if anywhere.
fs_volume* find_volume(rip_context* ctx, std::string_view name) {
    if (!ctx->config->param_devices && names_param_device(name, "%stdio%"))
        return stdio_device("%stdio%");
    return fs_device_find(ctx, name);
}

rip_status get_params(rip_context* ctx, std::string_view name, ps_dict* dict) {
    if (name.empty())
        return rip_status::rangecheck;
    // These come first, so a device with parameters only hides a volume of the same name.
    if (const param_device* device = find_param_device(ctx, name))
        return device->get(ctx, dict);
    fs_volume* volume = find_volume(ctx, name);
    if (!volume)
        return rip_status::undefinedfilename;
    rip_status status = volume->get_params(ctx, dict);
    // The qualified call goes past the override to the base class, which fills in the parameters
    // for volumes that don't do it themselves.
    return status == rip_status::unimplemented ? volume->fs_volume::get_params(ctx, dict) : status;
}

rip_status set_params(rip_context* ctx, std::string_view name, ps_dict* dict) {
    if (name.empty())
        return rip_status::rangecheck;
    // Checked before the name is looked up, so a refused password is reported even for a device
    // that doesn't exist.
    if (rip_status error = ps_check_dict_password(ctx, dict); failed(error))
        return error;
    note_trace(ctx);
    if (const param_device* device = find_param_device(ctx, name))
        return device->set(ctx, dict);
    fs_volume* volume = find_volume(ctx, name);
    if (!volume)
        return rip_status::undefinedfilename;
    rip_status status = volume->set_params(ctx, dict);
    // A volume that takes no parameters ignores them without an error.
    return status == rip_status::unimplemented ? rip_status::ok : status;
}

// The nth operand from the top as text.
rip_status name_operand(const rip_context* ctx, int n, std::string_view* name) {
    // n counts from 0 at the top. The resulting text points into the string on the stack, so it
    // must not be used after that operand is popped.
    if (!ps_has_operands(ctx, n + 1))
        return rip_status::stackunderflow;
    if (!ps_is_string(ctx->op[-n]))
        return rip_status::typecheck;
    *name = ctx->op[-n].as<ps_string>()->text();
    return rip_status::ok;
}

// Sets a device's parameters from a few pairs.
rip_status set_pairs(rip_context* ctx, std::string_view name, std::initializer_list<dict_entry> pairs) {
    const ps_owner dict(ctx, ps_dict_new(ctx, static_cast<uint32_t>(pairs.size()), ctx->vm_mode));
    if (!dict)
        return rip_status::VMerror;
    for (const dict_entry& pair : pairs) {
        // ps_dict_put_raw stores the value without adding a reference. The holder has one ready
        // for it, frees it if storing fails, and lets go once the dictionary owns it.
        ps_holder value = ps_share(ctx, pair.value);
        RETURN_IF_FAILED(ps_dict_put_raw(ctx, dict, pair.key, value.get()));
        value.release();
    }
    // The dictionary goes through the same password check as one given by a program.
    return set_params(ctx, name, dict);
}

rip_status op_currentdevparams(rip_context* ctx, ps_object*) {
    std::string_view name;
    if (rip_status error = name_operand(ctx, 0, &name); failed(error))
        return error;
    // Filled before the operand is touched: on an error the holder frees the dictionary and the
    // name stays on the stack.
    ps_holder dict(ctx, ps_dict_new(ctx, 16, ctx->vm_mode));
    if (!dict.get())
        return rip_status::VMerror;
    if (rip_status error = get_params(ctx, name, dict.get().as<ps_dict>()); failed(error))
        return error;
    // Only now, because `name` points into this operand.
    ps_pop(ctx);
    *++ctx->op = dict.release();
    return rip_status::ok;
}

rip_status op_setdevparams(rip_context* ctx, ps_object*) {
    std::string_view name;
    // Needed before the top is looked at; name_operand would check the count too late.
    if (!ps_has_operands(ctx, 2))
        return rip_status::stackunderflow;
    if (!ps_is_dict(*ctx->op))
        return rip_status::typecheck;
    if (rip_status error = name_operand(ctx, 1, &name); failed(error))
        return error;
    if (rip_status error = set_params(ctx, name, ctx->op->as<ps_dict>()); failed(error))
        return error;
    ps_pop(ctx, 2);
    return rip_status::ok;
}

rip_status op_devmount(rip_context* ctx, ps_object* self) {
    // devmount and devdismount share this function and differ in the variant from the operator
    // table.
    bool mounts = static_cast<ps_operator*>(self)->variant == 1;
    std::string_view name;
    if (rip_status error = name_operand(ctx, 0, &name); failed(error))
        return error;
    if (rip_status error = set_pairs(ctx, name, {{"Mounted"_n, ps_value::of_bool(mounts)}}); failed(error))
        return error;
    if (!mounts) {
        ps_pop(ctx);
        return rip_status::ok;
    }
    // The name is still on the stack and is replaced by the device's parameters. The result thus
    // tells what the device reports after the request, not what was requested.
    if (rip_status error = op_currentdevparams(ctx, nullptr); failed(error))
        return error;
    // Read before the pop, which may free the dictionary. A missing entry counts as not mounted.
    bool mounted = ps_dict_get(ctx->op->as<ps_dict>(), "Mounted"_n).is_true();
    ps_pop(ctx);
    *++ctx->op = ps_value::of_bool(mounted);
    return rip_status::ok;
}

rip_status op_devformat(rip_context* ctx, ps_object*) {
    std::string_view name;
    // The name is the third operand, so this also makes sure that the two above it exist.
    if (rip_status error = name_operand(ctx, 2, &name); failed(error))
        return error;
    if (!ctx->op->is_int() || !ctx->op[-1].is_number())
        return rip_status::typecheck;
    // The operand is one lower than the parameter: 0 is passed on as 1.
    ps_value action = ps_value::of_int(ctx->op->integer() + 1);
    if (rip_status error = set_pairs(ctx, name, {{"LogicalSize"_n, ctx->op[-1]}, {"InitializeAction"_n, action}});
        failed(error))
        return error;
    ps_pop(ctx, 3);
    return rip_status::ok;
}

rip_status op_devstatus(rip_context* ctx, ps_object*) {
    // The name gives way to eight values and a boolean, which takes 9 - 1 = 8 more slots. With the
    // room made here, the pushes below need no checks.
    if (rip_status error = ps_ostack_reserve(ctx, 8); failed(error))
        return error;
    rip_status status = op_currentdevparams(ctx, nullptr);
    // The failed call has left the name in place, so it is popped here and false alone is the
    // answer.
    if (status == rip_status::undefinedfilename) {
        ps_pop(ctx);
        *++ctx->op = ps_false;
        return rip_status::ok;
    }
    if (failed(status))
        return status;
    // Takes over the stack's reference, so the dictionary lives until all values have been pushed
    // with their own.
    ps_holder dict(ctx, *ctx->op--);
    // The order is that of the results on the stack. The first five are booleans and the rest
    // numbers, which decides what stands in for a missing entry below.
    static constexpr ps_value keys[] = {"Searchable"_n, "Writeable"_n,   "HasNames"_n, "Mounted"_n,
                                        "Removable"_n,  "SearchOrder"_n, "Free"_n,     "LogicalSize"_n};
    for (int i = 0; i < 8; ++i) {
        ps_value value = ps_dict_get(dict.get().as<ps_dict>(), keys[i]);
        const ps_value otherwise = i < 5 ? ps_false : ps_value::of_int(0);
        *++ctx->op = value != ps_no_value ? ps_ref(value) : otherwise;
    }
    *++ctx->op = ps_true;
    return rip_status::ok;
}

struct devforall_frame {
    // The three owners release their references themselves, so this frame needs no cleanup like
    // that of the other loops.
    ps_holder procedure;
    ps_owner<ps_string*> scratch;
    ps_owner<ps_array*> names; // strings
    uint32_t next;

    ps_value run(cont_frame& frame) {
        rip_context* ctx = frame.ctx;
        if (next == names->length)
            return rip_status::ok;
        std::string_view name = names->items[next++].as<ps_string>()->text();
        // The scratch string must hold the whole name; a name is not cut short.
        if (name.size() > scratch->length)
            return rip_status::rangecheck;
        // Each round writes to the front of the same scratch string, so a procedure that wants to
        // keep a name has to copy it.
        const ps_owner part(ctx, ps_string_subrange(ctx, scratch, 0, name.size()));
        if (!part)
            return rip_status::VMerror;
        std::copy(name.begin(), name.end(), part->bytes);
        // Pushes a reference of its own, since `part` gives up its one at the end of the round.
        RETURN_IF_FAILED(ps_push_ref(ctx, part.get()));
        return procedure.get();
    }
    bool survives_restore(rip_context* ctx) const {
        return vm_object_survives_restore(ctx, procedure.get()) && vm_object_survives_restore(ctx, scratch.get()) &&
               vm_object_survives_restore(ctx, names.get());
    }
};

// Those that are searched, in that order; the other devices; those with parameters only. Null: no memory.
ps_owner<ps_array*> device_names(rip_context* ctx) {
    std::vector<std::string_view> names;
    for (const mounted_device& device : ctx->files->devices)
        if (device.volume->params.searchable)
            names.push_back(device.name);
    // Stable, so devices of equal search order stay in the order of the device list.
    std::stable_sort(names.begin(), names.end(), [ctx](std::string_view a, std::string_view b) {
        return fs_device_find(ctx, a)->params.search_order < fs_device_find(ctx, b)->params.search_order;
    });
    for (const mounted_device& device : ctx->files->devices)
        if (!device.volume->params.searchable)
            names.push_back(device.name);
    // Same condition as in find_volume, so that each name listed can also be looked up.
    if (!ctx->config->param_devices)
        names.push_back("%stdio%");
    for (const param_device* device = ctx->config->param_devices; device && device->name; ++device)
        names.push_back(device->name);

    ps_owner array(ctx, ps_array_new(ctx, names.size(), 0));
    for (size_t i = 0; array && i < names.size(); ++i) {
        ps_string* name = ps_string_from(ctx, names[i], 0);
        // Returning here releases the array with the names made so far.
        if (!name)
            return {};
        array->items[i] = name;
    }
    return array;
}

rip_status op_devforall(rip_context* ctx, ps_object*) {
    if (!ps_has_operands(ctx, 2))
        return rip_status::stackunderflow;
    if (!ps_is_string(*ctx->op) || !ps_is_procedure(ctx->op[-1]))
        return rip_status::typecheck;
    if (!ctx->op->object()->writable())
        return rip_status::invalidaccess;
    // The list is complete before the first round, so mounting or dismounting in the procedure
    // doesn't change what is visited.
    ps_owner names = device_names(ctx);
    if (!names)
        return rip_status::VMerror;
    auto* frame = ps_push_frame<devforall_frame>(ctx, frame_loop, "@devforall"_n);
    if (!frame)
        return rip_status::execstackoverflow;
    frame->names = std::move(names);
    // Adopts the stack's references without adding any, which is why the stack pointer is lowered
    // below instead of calling ps_pop.
    frame->scratch = {ctx, ctx->op->as<ps_string>()};
    frame->procedure = {ctx, ctx->op[-1]};
    ctx->op -= 2; // The frame has taken over the references.
    return rip_status::again;
}

rip_status op_iodeviceinstances(rip_context* ctx, ps_object*) {
    // The inner procedure copies each name because devforall reuses the 1024-byte string; the
    // brackets gather the copies into one array.
    ps_string* program = ps_string_from(ctx, "[{dup length string copy}bind 1024 string devforall]", 0);
    if (!program)
        return rip_status::VMerror;
    // Makes the string a program to run instead of a value to push.
    program->attributes |= attr_exec;
    ps_holder held(ctx, program);
    return ps_exec(ctx, program);
}

} // namespace

const operator_row device_operators[] = {
    {"currentdevparams", op_currentdevparams},
    {"setdevparams", op_setdevparams},
    {"devforall", op_devforall},
    {"devmount", op_devmount, 1},
    {"devdismount", op_devmount, 0},
    {"devformat", op_devformat},
    {"devstatus", op_devstatus},
    {"iodeviceinstances", op_iodeviceinstances},
    {},
};

} // namespace rip
