#include "rip/kernel/bind.h"

#include "rip/kernel/exec.h"
#include "rip/kernel/stackops.h"

#include <utility>

namespace rip {

// Set while an array waits in the list below, so that procedures in circles come to an end.
static constexpr uint32_t attr_listed = 0x80000000;

namespace {

struct array_list {
    rip_context* ctx;
    ps_array** items = nullptr;
    size_t count = 0, capacity = 0;

    bool add(ps_array* array) {
        if (array->attributes & attr_listed)
            return true;
        if (count == capacity) {
            if (!mem_resize(ctx, items, capacity * 2 + 16))
                return false;
            capacity = capacity * 2 + 16;
        }
        array->attributes |= attr_listed;
        items[count++] = array;
        return true;
    }
    ~array_list() {
        while (count)
            items[--count]->attributes &= ~attr_listed;
        mem_free(ctx, items);
    }
};

} // namespace

// Read-only procedures stay as they are, unless they are only so because they are packed.
static bool may_bind(const ps_array* array) { return array->writable() || ps_array_is_packed(array); }

rip_status ps_bind_procedure(rip_context* ctx, ps_array* procedure) {
    array_list list{ctx};
    if (may_bind(procedure) && !list.add(procedure))
        return rip_status::VMerror;
    for (size_t i = 0; i < list.count; ++i) {
        ps_array* array = list.items[i];
        bool prepared = false;
        for (uint32_t k = 0; k < array->length; ++k) {
            ps_value element = array->items[k];
            if (element.is_exec_name()) {
                const ps_value* value = ps_dstack_lookup(ctx->dstack, element);
                if (!value || !ps_is_operator(*value) || !(value->object()->attributes & attr_operator))
                    continue;
                if (!std::exchange(prepared, true))
                    if (rip_status error = vm_array_prepare_write(ctx, array); failed(error))
                        return error;
                array->items[k] = ps_ref(*value);
            } else if (ps_is_array(element) && element.object()->attributes & attr_procedure &&
                       may_bind(element.as<ps_array>()) && !list.add(element.as<ps_array>()))
                return rip_status::VMerror;
        }
    }
    return rip_status::ok;
}

// ----- IdiomSet resources: procedures that programs may have, and better ones for them

static bool deeply_equal(const rip_context* ctx, ps_value a, ps_value b, int depth) {
    if (ps_objects_equal(ctx, a, b))
        return true;
    if (ps_is_operator(a) && ps_is_operator(b)) {
        auto *x = a.as<ps_operator>(), *y = b.as<ps_operator>();
        return x->run == y->run && x->name == y->name && x->variant == y->variant;
    }
    if (depth == 0 || !ps_is_array(a) || !ps_is_array(b) || a.as<ps_array>()->length != b.as<ps_array>()->length)
        return false;
    for (uint32_t i = 0; i < a.as<ps_array>()->length; ++i)
        if (!deeply_equal(ctx, a.as<ps_array>()->items[i], b.as<ps_array>()->items[i], depth - 1))
            return false;
    return true;
}

// The replacement, borrowed, or ps_no_value.
static ps_value idiom_find(const rip_context* ctx, ps_value procedure, ps_value instances) {
    if (!ps_is_dict(instances))
        return ps_no_value;
    for (const dict_entry& instance : *instances.as<ps_dict>()) {
        if (!instance.used() || !ps_is_dict(instance.value))
            continue;
        for (const dict_entry& idiom : *instance.value.as<ps_dict>())
            if (idiom.used() && ps_is_array(idiom.value) && idiom.value.as<ps_array>()->length == 2 &&
                deeply_equal(ctx, procedure, idiom.value.as<ps_array>()->items[0], 10))
                return idiom.value.as<ps_array>()->items[1];
    }
    return ps_no_value;
}

static ps_value entry(ps_value dict, ps_value key) {
    return ps_is_dict(dict) ? ps_dict_get(dict.as<ps_dict>(), key) : ps_no_value;
}

static rip_status op_bind(rip_context* ctx, ps_object*) {
    if (!ps_has_operands(ctx, 1))
        return rip_status::stackunderflow;
    ps_value v = *ctx->op;
    if (ps_is_operator(v))
        return rip_status::ok;
    if (!ps_is_array(v))
        return rip_status::typecheck;
    if (rip_status error = ps_bind_procedure(ctx, v.as<ps_array>()); failed(error) || !ctx->params.idiom_recognition)
        return error;
    ps_value better = ps_no_value;
    if (!ctx->vm_mode && !v.object()->global())
        better = idiom_find(ctx, v, entry(entry(ctx->userdict, "Resources"_n), "IdiomSet"_n));
    if (better == ps_no_value)
        better =
            idiom_find(ctx, v, entry(entry(entry(ctx->systemdict, "categorydict"_n), "IdiomSet"_n), "Instances"_n));
    if (better != ps_no_value) {
        *ctx->op = ps_ref(better);
        ps_unref(ctx, v);
    }
    return rip_status::ok;
}

const operator_row bind_operators[] = {{"bind", op_bind}, {}};

} // namespace rip
