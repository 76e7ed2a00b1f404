// The virtual memory of the language: strings, arrays and other objects, and what `save` and `restore` do to them.
//
// Objects are counted, and go when their last reference goes. A save notes the moment; before an older array,
// dictionary or graphics state changes for the first time after it, its content is set aside with the save. Restoring
// puts that content back and empties all containers made since, so that objects in circles lose their last references
// too.
#pragma once

#include "rip/kernel/context.h"
#include "rip/kernel/dict.h"
#include "rip/kernel/memory.h"
#include "rip/kernel/value.h"

namespace rip {

struct ps_save;

// Local or global VM of an instance.
struct vm_space {
    uint32_t save;        // the clock of the save in force for its objects, 0 when none
    uint32_t clock;       // of local VM: counts all saves ever made; new objects are stamped with it
    ps_save* newest_save; // of global VM: the outermost one, when it covers global VM
    uint32_t level;       // of local VM: `vmstatus` shows it
    ps_save* checked;     // whose restore is being checked
    ps_container* newest; // list of containers
    uint64_t bytes;       // in strings, arrays and dictionaries
    ps_container* doomed; // deeply nested containers that wait to be released
    uint32_t depth;       // of releases within releases
};

// ----- making objects. `global` is 0 or attr_global; ctx->vm_mode is what operators pass. Null: no memory.

ps_string* ps_string_new(rip_context* ctx, size_t length, uint32_t global); // bytes not cleared
ps_string* ps_string_from(rip_context* ctx, std::string_view text, uint32_t global);
ps_string* ps_string_from_cstr(rip_context* ctx, const char* text); // in ctx->vm_mode
// Shares the bytes. The caller checks the bounds.
ps_string* ps_string_subrange(rip_context* ctx, ps_string* source, size_t offset, size_t length);

ps_array* ps_array_new(rip_context* ctx, size_t length, uint32_t global); // nulls
ps_array* ps_array_subrange(rip_context* ctx, ps_array* source, size_t offset, size_t length);
// Whether it is packed is known by the original only.
inline ps_array* ps_array_original(const ps_array* array) {
    return const_cast<ps_array*>(array->sub_flags & array_is_part ? static_cast<const ps_array*>(array->older) : array);
}
inline bool ps_array_is_packed(const ps_array* array) { return ps_array_original(array)->attributes & attr_packed; }

ps_value ps_make_wide_int(rip_context* ctx, int64_t value);
inline ps_value ps_make_int(rip_context* ctx, int64_t value) { // VMerror when it must be boxed and can't
    return value == static_cast<int32_t>(value) ? ps_value::of_int(value) : ps_make_wide_int(ctx, value);
}

// An operator object; it is never freed. Null: no memory.
ps_operator* ps_operator_new(rip_context* ctx, ps_value name, rip_status (*run)(rip_context*, ps_object*),
                             int64_t variant);

// Writes the header of a new array or dictionary and puts it into its VM's list.
void vm_init_container(rip_context* ctx, ps_container* container, uint8_t type, uint32_t global);

// An object of another type: `size` bytes, zeroed but for the header (one reference, read and write access).
ps_object* vm_alloc(rip_context* ctx, uint8_t type, size_t size, uint32_t global);
template<class T> T* vm_new(rip_context* ctx, uint8_t type, uint32_t global) {
    static_assert(std::is_base_of_v<ps_object, T> && std::is_trivially_destructible_v<T>);
    return static_cast<T*>(vm_alloc(ctx, type, sizeof(T), global));
}

// Deep copies: into global VM, or each object into the VM of what it copies. An error in place of the copy.
ps_value ps_object_copy_deep(rip_context* ctx, ps_value value);
ps_value ps_object_copy_deep_same_vm(rip_context* ctx, ps_value value);

// An object of type_gstate.
struct ps_gstate : ps_object {
    struct gstate* record; // null: not filled yet
    uint32_t saved;
};

// What a type does when the last reference to an object goes: release what the object holds, then answer true; the
// memory of the object itself goes afterwards. False: the object lives on (it got a new reference).
using object_release = bool(rip_context*, ps_object*);
extern object_release* const object_releases[type_count]; // rip/objecttypes.cpp
// A copy of a file whose data can be read again (ReusableStreamDecode) in the given VM; limitcheck for others.
extern ps_value (*const file_copier)(rip_context*, ps_object* file, uint32_t global); // rip/objecttypes.cpp
// `copy` of graphics states. On ok the target holds the source's content.
extern rip_status (*const gstate_copier)(rip_context*, ps_gstate* source, ps_gstate* target); // rip/objecttypes.cpp
bool ps_operator_release(rip_context* ctx, ps_object* object);
bool ps_save_release(rip_context* ctx, ps_object* object);

// ----- before a change

rip_status vm_array_save(rip_context* ctx, ps_array* original);
rip_status vm_dict_save(rip_context* ctx, ps_dict* dict);
inline vm_space& vm_of(rip_context* ctx, const ps_object* object) { return object->global() ? *ctx->gvm : *ctx->lvm; }

// Call them before you change an array's items or a dictionary's entries yourself (ps_dict_put does it).
inline rip_status vm_array_prepare_write(rip_context* ctx, ps_array* array) {
    ps_array* original = ps_array_original(array);
    return original->saved >= vm_of(ctx, original).save ? rip_status::ok : vm_array_save(ctx, original);
}
inline rip_status vm_dict_prepare_write(rip_context* ctx, ps_dict* dict) {
    return dict->saved >= vm_of(ctx, dict).save ? rip_status::ok : vm_dict_save(ctx, dict);
}

// ok: write into the record as it is. handled: the old record was set aside; make and fill a new one.
rip_status vm_gstate_prepare_write(rip_context* ctx, ps_gstate* object);

// ----- save and restore

struct save_entry;

// A save object, type_save.
struct ps_save : ps_object {
    uint32_t clock; // older objects have a smaller birth
    uint32_t level; // before this save
    ps_save* previous;
    save_entry* entries; // what was set aside of local objects, newest first
    save_entry* global_entries;
    bool covers_global; // the outermost save
    uint8_t object_format;
    bool packing;
    uint32_t vm_mode;
    uint32_t name_count;
    user_params params; // holds references
    void* gstate;       // the graphics state that the save pushed; save_graphics only
};

// What graphics adds to save and restore.
struct save_graphics {
    // Pushes a copy of the graphics state for the save, and marks it.
    rip_status (*push)(rip_context*, ps_save*);
    // The save object goes without a restore: its copy becomes that of an ordinary gsave.
    void (*forget)(rip_context*, ps_save*);
    // Back to that copy. again: frames were pushed, call me once more after them.
    rip_status (*unwind)(rip_context*, ps_save*);
    // The save's graphics state belongs to another page device. again: frames were pushed that change the device and
    // then call vm_restore_push; ok: nothing to change.
    rip_status (*change_device)(rip_context*, ps_save*);
    // Before an outermost restore.
    rip_status (*forget_page)(rip_context*);
};
extern const save_graphics* const save_graphics_hooks; // rip/objecttypes.cpp

// Called by each restore after the old content is back, before what is newer is emptied: caches drop what they keep for
// newer objects (`vm_object_survives_restore` tells them which). Ended by null.
using restore_notice = void(rip_context*, bool global);
extern restore_notice* const restore_notices[]; // rip/objecttypes.cpp

rip_status ps_setglobal(rip_context* ctx, bool global);

// Makes a save, with one reference for the caller.
ps_value vm_save(rip_context* ctx);
// May the stacks and frames stay when this save is restored?
bool vm_restore_check(rip_context* ctx, ps_save* save);
rip_status vm_restore_now(rip_context* ctx, ps_save* save); // only what concerns VM
// Pushes the frame that restores; it holds a reference of its own. again, or an error.
rip_status vm_restore_push(rip_context* ctx, ps_save* save);

// For frames that a restore asks whether they may stay: false when the value was made after the save being restored.
bool vm_object_survives_restore(rip_context* ctx, ps_value value);

rip_status vm_init(rip_context* ctx); // ctx->lvm, ctx->gvm
// Releases the saves and what all containers hold; objects can still be released afterwards, but not after vm_destroy.
void vm_empty(rip_context* ctx);
void vm_destroy(rip_context* ctx);

extern const struct operator_row vm_operators[], composite_operators[], dict_operators[];

} // namespace rip
