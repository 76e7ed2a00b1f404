// The virtual memory of the language: strings, arrays and other objects, and what `save` and `restore` do to them.
//
// Objects are counted, and go when their last reference goes. A save notes the moment; before an older array, dictionary
// or graphics state changes for the first time after it, its content is set aside with the save. Restoring puts that
// content back and empties all containers made since, so that objects in circles lose their last references too.
#pragma once

#include "rip/kernel/dict.h"
#include "rip/kernel/memory.h"
#include "rip/kernel/value.h"

namespace rip {

struct save_entry;
struct ps_save;

// Local or global VM of an instance.
struct vm_space {
    uint32_t save; // the save in force for its objects, 0 when none
    uint64_t bytes; // in strings, arrays and dictionaries
};

// ----- making objects. `global` is 0 or attr_global; ctx->vm_mode is what operators pass. Null: no memory.

ps_string *ps_string_new(rip_context *ctx, size_t length, uint32_t global); // bytes not cleared
ps_string *ps_string_from(rip_context *ctx, std::string_view text, uint32_t global);
ps_string *ps_string_from_cstr(rip_context *ctx, const char *text); // in ctx->vm_mode
// Shares the bytes. The caller checks the bounds.
ps_string *ps_string_subrange(rip_context *ctx, ps_string *source, size_t offset, size_t length);

ps_array *ps_array_new(rip_context *ctx, size_t length, uint32_t global); // nulls
ps_array *ps_array_subrange(rip_context *ctx, ps_array *source, size_t offset, size_t length);
inline ps_value ps_array_get(const ps_array *array, size_t index) { return array->items[index]; } // no reference
// Both must be read through the original, not through a part of it.
inline ps_array *ps_array_original(ps_array *array) { return array->owner ? array->owner : array; }
inline bool ps_array_is_packed(const ps_array *array) {
    return (array->owner ? array->owner : array)->attributes & attr_packed;
}

ps_value ps_make_int(rip_context *ctx, int64_t value); // VMerror when it must be boxed and can't

// An operator object; it is never freed. Null: no memory.
ps_operator *ps_operator_new(rip_context *ctx, ps_value name, rip_status (*run)(rip_context *, ps_object *),
                             int64_t variant);

// An object of another type: `size` bytes, zeroed but for the header (one reference, read and write access).
ps_object *vm_alloc(rip_context *ctx, uint8_t type, size_t size, uint32_t global);
template <class T> T *vm_new(rip_context *ctx, uint8_t type, uint32_t global) {
    static_assert(std::is_base_of_v<ps_object, T> && std::is_trivially_destructible_v<T>);
    return static_cast<T *>(vm_alloc(ctx, type, sizeof(T), global));
}

// Deep copies: into global VM, or each object into the VM of what it copies. An error in place of the copy.
ps_value ps_object_copy_deep(rip_context *ctx, ps_value value);
ps_value ps_object_copy_deep_same_vm(rip_context *ctx, ps_value value);

// What a type does when the last reference to an object goes: release what the object holds, then answer true; the
// memory of the object itself goes afterwards. False: the object lives on (it got a new reference).
using object_release = bool(rip_context *, ps_object *);
extern object_release *const object_releases[type_count]; // rip/objecttypes.cpp

// ----- before a change

rip_status vm_array_save(rip_context *ctx, ps_array *original);
rip_status vm_dict_save(rip_context *ctx, ps_dict *dict);
vm_space &vm_of(rip_context *ctx, const ps_object *object);

// Call them before you change an array's items or a dictionary's entries yourself (ps_dict_put does it).
inline rip_status vm_array_prepare_write(rip_context *ctx, ps_array *array) {
    ps_array *original = ps_array_original(array);
    return original->saved >= vm_of(ctx, original).save ? rip_status::ok : vm_array_save(ctx, original);
}
inline rip_status vm_dict_prepare_write(rip_context *ctx, ps_dict *dict) {
    return dict->saved >= vm_of(ctx, dict).save ? rip_status::ok : vm_dict_save(ctx, dict);
}

// An object of type_gstate.
struct ps_gstate : ps_object {
    struct gstate *record; // null: not filled yet
    uint32_t saved;
};
// ok: write into the record as it is. handled: the old record was set aside; make and fill a new one.
rip_status vm_gstate_prepare_write(rip_context *ctx, ps_gstate *object);

// ----- save and restore

rip_status ps_setglobal(rip_context *ctx, bool global);
// For frames that a restore asks whether they may stay: false when the value was made after the save being restored.
bool vm_object_survives_restore(rip_context *ctx, ps_value value);

rip_status vm_init(rip_context *ctx);  // ctx->lvm, ctx->gvm
void vm_destroy(rip_context *ctx);     // releases every object that is left

} // namespace rip
