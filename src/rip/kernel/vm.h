// The virtual memory (VM) of the language holds strings, arrays and other objects. This file makes them, and has what
// `save` and `restore` do to them.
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

// An instance has one such space for its local VM and one for its global VM.
struct vm_space {
    uint32_t save;        // This is the clock of the save that covers the space's objects, or 0.
    uint32_t clock;       // Local VM counts all saves that were ever made. New objects are stamped with it.
    ps_save* newest_save; // This is the newest save that covers the space. Only the outermost one covers global VM.
    uint32_t level;       // Local VM has the number of open saves here, which `vmstatus` shows.
    ps_save* checked;     // The restore of this save is being checked.
    ps_container* newest; // The list of the space's containers begins here.
    uint64_t bytes;       // Strings, arrays and dictionaries take this many bytes.
    ps_container* doomed; // Deeply nested containers wait here to be released, to spare the machine's stack.
    uint32_t depth;       // This many releases run within each other.
};

// ----- making objects

// `global` is 0 or attr_global, and operators pass ctx->vm_mode. Each function returns null when there is no memory.
// The bytes of a new string are not cleared.
ps_string* ps_string_new(rip_context* ctx, size_t length, uint32_t global);
ps_string* ps_string_from(rip_context* ctx, std::string_view text, uint32_t global);
ps_string* ps_string_from_cstr(rip_context* ctx, const char* text); // It uses ctx->vm_mode.
// The substring shares the bytes. The caller checks the bounds.
ps_string* ps_string_subrange(rip_context* ctx, ps_string* source, size_t offset, size_t length);

ps_array* ps_array_new(rip_context* ctx, size_t length, uint32_t global); // The items start as null.
ps_array* ps_array_subrange(rip_context* ctx, ps_array* source, size_t offset, size_t length);
// Returns the array that owns the items. Only that one knows whether they are packed.
inline ps_array* ps_array_original(const ps_array* array) {
    return const_cast<ps_array*>(array->sub_flags & array_is_part ? static_cast<const ps_array*>(array->older) : array);
}
inline bool ps_array_is_packed(const ps_array* array) { return ps_array_original(array)->attributes & attr_packed; }

ps_value ps_make_exact_int(rip_context* ctx, int64_t value); // Keeps all 64 bits, whatever programs are promised.
ps_value ps_make_wide_int(rip_context* ctx, int64_t value);
inline ps_value ps_make_int(rip_context* ctx, int64_t value) { // A boxed integer may give VMerror.
    return value == static_cast<int32_t>(value) ? ps_value::of_int(value) : ps_make_wide_int(ctx, value);
}

// Makes an operator, which is never freed.
ps_operator* ps_operator_new(rip_context* ctx, ps_value name, rip_status (*run)(rip_context*, ps_object*),
                             int64_t variant);
// Makes an operator for a program, with one reference for the caller. It takes over the reference to the data.
ps_operator* ps_operator_make(rip_context* ctx, ps_value name, rip_status (*run)(rip_context*, ps_object*),
                              int64_t variant, ps_value data);
// The exec loop calls this while no operator is running.
void ps_free_spent_operators(rip_context* ctx);

// Writes the header of a new array or dictionary and puts it into its VM's list.
void vm_init_container(rip_context* ctx, ps_container* container, ps_type type, uint32_t global);

// Makes an object of another type. Its `size` bytes are zeros but for the header, which has one reference and gives
// read and write access.
ps_object* vm_alloc(rip_context* ctx, ps_type type, size_t size, uint32_t global);
template<class T> T* vm_new(rip_context* ctx, ps_type type, uint32_t global) {
    static_assert(std::is_base_of_v<ps_object, T> && std::is_trivially_destructible_v<T>);
    return static_cast<T*>(vm_alloc(ctx, type, sizeof(T), global));
}

// The first function copies a value and all that it holds into global VM. The second leaves each copy in the VM of its
// source. Both may return an error instead.
ps_value ps_object_copy_deep(rip_context* ctx, ps_value value);
ps_value ps_object_copy_deep_same_vm(rip_context* ctx, ps_value value);

// This is an object of type_gstate.
struct ps_gstate : ps_object {
    struct gstate* record; // It is null until the object is filled.
    uint32_t saved;
};

// When the last reference to an object goes, its type's function releases what the object holds and returns true. The
// object's own memory is freed afterwards. False means that the object has got a new reference and lives on.
using object_release = bool(rip_context*, ps_object*);
// rip/objecttypes.cpp defines this and the hooks below.
extern object_release* const object_releases[type_count];
// Copies a file whose data can be read again (ReusableStreamDecode) into the given VM. Other files give limitcheck.
extern ps_value (*const file_copier)(rip_context*, ps_object* file, uint32_t global);
// Does `copy` for graphics states.
extern rip_status (*const gstate_copier)(rip_context*, ps_gstate* source, ps_gstate* target);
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

// After `ok` the caller writes into the record as it is. After `handled` the old record has been set aside, and the
// caller makes and fills a new one.
rip_status vm_gstate_prepare_write(rip_context* ctx, ps_gstate* object);

// ----- save and restore

struct save_entry;

// This is an object of type_save.
struct ps_save : ps_object {
    uint32_t clock; // Older objects have a smaller `birth`.
    uint32_t level; // This was the level before the save.
    ps_save* previous;
    save_entry* entries; // This lists what was set aside of local objects, newest first.
    save_entry* global_entries;
    bool covers_global; // Only the outermost save covers global VM.
    uint8_t object_format;
    bool packing;
    uint32_t vm_mode;
    uint32_t name_count;
    user_params params;    // The copy holds references of its own.
    struct gstate* pushed; // The save pushed this graphics state. Only save_graphics looks at it.
};

// Devices may ask to hear of these changes of the graphics state. Each comes twice: with event_before added before the
// step, and without it when it is done.
enum state_event : int32_t {
    event_save = 1,    // gsave and save
    event_restore = 3, // grestore, grestoreall and restore
    event_replace = 9, // setgstate
    event_before = 4,
};

// The graphics folder adds these steps to save and restore.
using state_step = rip_status(rip_context*, int32_t operation);
struct save_graphics {
    // Takes the step itself, between two events for the devices that ask for them.
    rip_status (*run_with_events)(rip_context*, int32_t event, ps_value marker, state_step* step, int32_t operation);
    // Pushes a copy of the graphics state for the save, and marks it.
    rip_status (*push)(rip_context*, ps_save*);
    // The save object goes without a restore: its copy becomes that of an ordinary gsave.
    void (*forget)(rip_context*, ps_save*);
    // Returns to that copy. After `again` it has pushed frames, which run before the restore goes on.
    rip_status (*unwind)(rip_context*, ps_save*);
    // Changes back to the save's page device. After `again` it has pushed frames that change the device and then call
    // vm_restore_push. After `ok` there was nothing to change.
    rip_status (*change_device)(rip_context*, ps_save*);
    // This is called before an outermost restore.
    rip_status (*forget_page)(rip_context*);
};
extern const save_graphics* const save_graphics_hooks;

// Each restore calls these after the old content is back, and before newer containers are emptied. Caches then drop
// what they keep for newer objects, which vm_object_survives_restore tells them. Null ends the list.
using restore_notice = void(rip_context*, bool global);
extern restore_notice* const restore_notices[];

rip_status ps_setglobal(rip_context* ctx, bool global);

// Makes a save, with one reference for the caller.
ps_value vm_save(rip_context* ctx);
// Returns true when the stacks and frames hold nothing that is newer than the save.
bool vm_restore_check(rip_context* ctx, ps_save* save);
rip_status vm_restore_now(rip_context* ctx, ps_save* save); // It leaves the graphics state alone.
// Pushes the frame that restores, with a reference of its own to the save. It returns `again` or an error.
rip_status vm_restore_push(rip_context* ctx, ps_save* save);

// A frame asks this when a restore checks it. The answer is false when the value was made after the save.
bool vm_object_survives_restore(rip_context* ctx, ps_value value);

rip_status vm_init(rip_context* ctx); // It makes ctx->lvm and ctx->gvm.
// Releases the saves and what all containers hold; objects can still be released afterwards, but not after vm_destroy.
void vm_empty(rip_context* ctx);
void vm_destroy(rip_context* ctx);

extern const struct operator_row vm_operators[], composite_operators[], dict_operators[];

} // namespace rip
