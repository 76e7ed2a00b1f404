// Device classes and the building of chains.
#include "rip/graphics/device.h"

#include "rip/graphics/gstate.h"
#include "rip/graphics/image.h"
#include "rip/graphics/operators.h"
#include "rip/graphics/pattern.h"
#include "rip/kernel/dict.h"
#include "rip/kernel/vm.h"
#include "rip/tables.h"

#include <cstring>
#include <utility>

namespace rip {

// Comparing the pointers first spares the strcmp when both are the same string. Equal text at
// different addresses still matches.
bool dev_class::is(const char* other) const { return name == other || std::strcmp(name, other) == 0; }

// ----- the null devices

namespace {

rip_status null_reason(rip_context*, dev_reason, dev_node*) { return rip_status::ok; }
rip_status null_mark(rip_context*, dev_node*) { return rip_status::ok; }

// The answer `handled` makes the sender drop the image, and skip_data marks the record so that its
// rows can be skipped too.
rip_status null_image_begin(rip_context*, image_record* image, dev_node*) {
    image->skip_data = true;
    return rip_status::handled;
}

// Looks at the state below the nearest gsave, passing over clipsaves, because that is where a
// grestore will lead. Without such a state the flags stay as they are.
rip_status null_open(rip_context* ctx, dev_node* node) {
    const gstate* below = ctx->gs->saved;
    while (below && below->kind == saved_kind::clipsave)
        below = below->saved;
    if (!below)
        return rip_status::ok;
    // Under dev_push the gstate still has the old head while this runs, so equal chains mean that
    // this device is being pushed right after the gsave. If the clip has changed since, the
    // devices behind were told of a clip that the saved state doesn't have.
    if ((below->device_chain == ctx->gs->device_chain && below->clip != ctx->gs->clip) ||
        below->device_flags & dev_compares_all)
        node->flags |= dev_compares_all;
    node->flags |= below->device_flags & dev_glyph_outlines;
    return rip_status::ok;
}

// The requests listed first end here with ok, so the devices behind this one don't hear of them.
// Those that aren't listed go on down the chain.
rip_status null_control(rip_context* ctx, const control_request& request, dev_node* node) {
    switch (request.code) {
    case control::marks_end:
    case control::page_output:
    case control::output_over:
    case control::page_start:
    case control::deactivate:
        return rip_status::ok;
    case control::initial_clip: {
        // The record is an owning pointer, so the new path belongs to whoever sent the request.
        ps_owner<rip_path*>& clip = *request.as<control::initial_clip>();
        clip = path_seg_alloc(ctx, 0, 0, 0, 0);
        return clip ? rip_status::ok : rip_status::VMerror;
    }
    default:
        return send_control(ctx, request, node->next);
    }
}

} // namespace

// The order matters: the devices behind must get their image_end while node->next is still the
// follower, since dev_node_free may move the follower into this node. The node goes even if the
// first call fails, and the first call's error is the one reported.
rip_status dev_end_image_stage(rip_context* ctx, dev_node* node) {
    const rip_status status = send_image_end(ctx, node->next), freed = dev_node_free(ctx, node);
    return failed(status) ? status : freed;
}

// Calls the node's own set_path directly, without a search for a taker, so only a class that fills
// in set_path may use this as its set_region.
rip_status dev_set_region_as_path(rip_context* ctx, region* shape, dev_node* node) {
    const ps_owner path = path_of_region(ctx, region_share(ctx, shape));
    return path ? node->dev.set_path(ctx, path, fill_rule::nonzero, node) : rip_status::VMerror;
}

// Operations left out here, such as font, paint_object and render_page, are not swallowed: they go
// on to the next device.
const dev_class null_device = {
    .name = "@null",
    .flags = dev_null | dev_base,
    .state = 0,
    .colour = null_reason,
    .overprint = null_reason,
    .halftone = null_reason,
    .transfer = null_reason,
    .set_path = [](rip_context*, rip_path*, fill_rule, dev_node*) { return rip_status::ok; },
    .set_region = [](rip_context*, region*, dev_node*) { return rip_status::ok; },
    .fill = null_mark,
    .stroke = null_mark,
    .clip = null_reason,
    .glyphs = [](rip_context*, glyph_run, dev_node*) { return rip_status::ok; },
    .image_begin = null_image_begin,
    .image_end = null_mark,
    .image_data = [](rip_context*, image_record*, dev_node*) { return rip_status::ok; },
    .open = null_open,
    .text = [](rip_context*, const text_frame&, dev_node*) { return rip_status::ok; },
    .pattern = [](rip_context*, dev_reason, pattern_record*, dev_node*) { return rip_status::ok; },
    .blend = [](rip_context*, const blend_params&, dev_node*) { return rip_status::ok; },
    .blend_shaped = [](rip_context*, const blend_params&, dev_node*) { return rip_status::ok; },
    .control = null_control,
};

// Every call passes through.
const dev_class nullfilter_device = {.name = "@nullfilter", .flags = 0, .state = 0};

// ----- the registry

rip_status dev_register(rip_context* ctx, const char* name, const dev_class& device) {
    auto entry = std::make_unique<dev_registration>();
    entry->name = name;
    entry->device = device;
    // The name must point into the entry's own string, not at the caller's text, which may not
    // last. The entry lives on the heap, so the pointer holds while the vectors grow or hand the
    // entry over.
    entry->device.name = entry->name.c_str();
    auto& devices = ctx->graphics->devices;
    auto& retired = ctx->graphics->retired_devices;
    devices.push_back(std::move(entry));
    // Keeps room in the retired list for all registered devices, so that dev_unregister can push
    // without allocating. With 2 retired and 3 registered, a capacity of 4 is below 5 and grows to
    // at least 10. Unregistering moves an entry from one list to the other and leaves the sum
    // unchanged.
    if (const size_t most = retired.size() + devices.size(); retired.capacity() < most)
        retired.reserve(2 * most); // Devices are unregistered when memory is short, too.
    return rip_status::ok;
}

// Searches from the newest entry, so an earlier class of the same name comes back into view. An
// unknown name changes nothing.
void dev_unregister(rip_context* ctx, const char* name) {
    auto& devices = ctx->graphics->devices;
    for (size_t i = devices.size(); i-- > 0;)
        if (devices[i]->name == name) {
            // Nodes still refer to the name.
            ctx->graphics->retired_devices.push_back(std::move(devices[i]));
            devices.erase(devices.begin() + static_cast<std::ptrdiff_t>(i));
            return;
        }
}

// The reference stays good after the class is unregistered, because its entry is only moved to the
// retired list. The host's and the engine's tables end with a null pointer, and the host may have
// no table at all.
const dev_class& dev_find_class(rip_context* ctx, const char* name) {
    const auto& devices = ctx->graphics->devices;
    for (size_t i = devices.size(); i-- > 0;)
        if (devices[i]->name == name)
            return devices[i]->device;
    if (const dev_class* const* hosts = ctx->config->device_classes)
        for (; *hosts; ++hosts)
            if ((*hosts)->is(name))
                return **hosts;
    for (const dev_class* const* own = device_classes; *own; ++own)
        if ((*own)->is(name))
            return **own;
    return null_device;
}

// ----- operators that the head of a chain redefines

struct dev_override {
    struct pair {
        ps_value name, value; // the value that is not in systemdict now; counted, or ps_no_value
    };
    int count;
    // True while the head's operators are in systemdict and the table keeps the values that they
    // replaced.
    bool applied;
    // The allocation goes on past the struct: there are `count` pairs in use, not one.
    pair pairs[1];
};

namespace {

// Runs in place of each redefined operator. A plain ok from the chain becomes undefined, so a
// device that carries the operator out has to answer something else.
rip_status override_call(rip_context* ctx, ps_object* self) {
    ps_value name = static_cast<ps_operator*>(self)->name;
    const rip_status answer = dev_ask<control::operator_override>(ctx, name);
    if (answer == rip_status::ok)
        return rip_status::undefined;
    return accepted(answer);
}

// Exchanges systemdict's values with the kept ones.
rip_status exchange(rip_context* ctx, dev_override* table) {
    auto* systemdict = static_cast<ps_dict*>(ctx->systemdict);
    table->applied = !table->applied;
    for (int i = 0; i < table->count; ++i) {
        dev_override::pair& pair = table->pairs[i];
        // Takes a reference before the entry is overwritten or removed, or else the old value
        // could die with its entry.
        ps_owner found = ps_share(ctx, ps_dict_get(systemdict, pair.name));
        // The name had no entry when its value was kept, so putting that state back means removing
        // it.
        if (pair.value == ps_no_value)
            ps_dict_remove(ctx, systemdict, pair.name);
        else if (rip_status status = ps_dict_put_raw(ctx, systemdict, pair.name, pair.value); status != rip_status::ok)
            return status;
        pair.value = found.release();
    }
    return rip_status::ok;
}

// Detaches the table first, so a second call finds nothing to do. If the operators are in
// systemdict, a second exchange is the exact undoing of the first, and the table is left holding
// the operators, which are then released.
rip_status release_overrides(rip_context* ctx, dev_node* node) {
    dev_override* table = std::exchange(node->overrides, nullptr);
    if (!table)
        return rip_status::ok;
    // When the whole context ends, systemdict has gone before the devices.
    const rip_status status = table->applied && ctx->systemdict ? exchange(ctx, table) : rip_status::ok;
    for (int i = 0; i < table->count; ++i)
        ps_unref(ctx, table->pairs[i].value);
    mem_free(ctx, table);
    return status;
}

} // namespace

rip_status dev_override_operators(rip_context* ctx, const ps_value* names, int count) {
    gstate* gs = ctx->gs;
    if (gs->device_chain->overrides)
        return rip_status::limitcheck;
    // The loop below and release_overrides rely on zeroed memory: count starts at 0 and applied at
    // false.
    auto* table = static_cast<dev_override*>(
        mem_calloc(ctx, sizeof(dev_override) + static_cast<size_t>(count) * sizeof(dev_override::pair)));
    if (!table)
        return rip_status::VMerror;
    // Attached before it is filled, so that release_overrides can clean up a half-made table.
    gs->device_chain->overrides = table;
    // The count rises only after a pair is complete. If the third of five operators can't be made,
    // count is 2 and just those two are released; systemdict hasn't been touched yet.
    for (; table->count < count; ++table->count) {
        ps_operator* op = ps_operator_new(ctx, names[table->count], override_call, -1);
        if (!op) {
            static_cast<void>(release_overrides(ctx, gs->device_chain));
            return rip_status::VMerror;
        }
        table->pairs[table->count] = {names[table->count], op};
    }
    // The gstate has its own copy of the head's flags, so both need the bit.
    gs->device_chain->flags |= dev_overrides;
    gs->device_flags |= dev_overrides;
    return exchange(ctx, table);
}

// ----- chains

namespace {

dev_node* node_new(rip_context* ctx, const dev_class& device, uint32_t flags) {
    auto* node = mem_new<dev_node>(ctx);
    if (node) {
        node->refs = 1;
        node->flags = flags;
        node->dev = device;
    }
    return node;
}

// Null data is fine: a close such as dev_delete_state frees the data itself and clears the
// pointer. The class's flags decide how to free, not the node's, which include what was inherited.
void free_data(rip_context* ctx, dev_node* node) {
    if (!node->data)
        return;
    if (node->dev.flags & dev_data_object)
        ps_unref(ctx, static_cast<ps_object*>(node->data));
    else
        mem_free(ctx, node->data);
    node->data = nullptr;
}

// What is left of a node whose last reference has gone, and of those behind it that only it held.
rip_status destroy(rip_context* ctx, dev_node* node) {
    rip_status first = rip_status::ok;
    auto note = [&first](rip_status status) {
        if (first == rip_status::ok)
            first = status;
    };
    // Each node holds one reference to the next, so freeing a node drops that one too. The loop
    // stops at the first node that somebody else still holds. An error doesn't stop it; the first
    // status other than ok is returned at the end.
    while (node && --node->refs == 0) {
        if (node->dev.close)
            note(node->dev.close(ctx, node));
        note(release_overrides(ctx, node));
        free_data(ctx, node);
        dev_node* next = node->next;
        mem_free(ctx, node);
        node = next;
    }
    return first;
}

// A gstate copies only its head's flags, so a change to a node further back needs no refresh.
void refresh_flags(gstate* gs, const dev_node* node) {
    if (gs->device_chain == node)
        gs->device_flags = node->flags;
}

uint32_t inherited_flags(uint32_t chain, const dev_class& device) {
    // The filter bit comes from the device alone, although dev_inherited contains it. A chain with
    // 0x10000012 gives a device without flags 0x10000002 after the mask, and 0x2 once the filter
    // bit is cleared.
    return (((chain & dev_inherited) | device.flags) & ~dev_filter) | (device.flags & dev_filter);
}

} // namespace

rip_status dev_release(rip_context* ctx, dev_node* node) { return destroy(ctx, node); }

rip_status dev_push(rip_context* ctx, const dev_class& device) {
    gstate* gs = ctx->gs;
    dev_node* head = gs->device_chain;
    if (!head)
        return dev_set_base(ctx, device);
    // Writes the gstate's flags back to the head, because dev_pop will later restore them from
    // there.
    head->flags = gs->device_flags;

    uint32_t flags = inherited_flags(gs->device_flags, device);
    if (device.flags & dev_base)
        flags = device.flags | (head->flags & dev_knows_plates);
    dev_node* node = node_new(ctx, device, flags);
    if (!node)
        return rip_status::VMerror;
    // No reference is counted yet: until the push succeeds, the old head still belongs to the
    // gstate alone.
    node->next = head; // devices look at the chain that they open on
    if (device.open) {
        mark_context_guard guard(gs);
        if (rip_status status = device.open(ctx, node); failed(status)) {
            // Frees just this node. Going through dev_release would also drop a reference to the
            // old head that the node never took over.
            free_data(ctx, node);
            mem_free(ctx, node);
            return status;
        }
    }
    gs->device_chain = node; // its reference to the old head was the gstate's
    gs->device_flags = node->flags;
    return rip_status::ok;
}

// Needs a chain with at least one device. The device is closed only if no other gstate or node
// holds it.
rip_status dev_pop(rip_context* ctx) {
    gstate* gs = ctx->gs;
    dev_node* head = gs->device_chain;
    gs->device_chain = head->next;
    // The gstate's new reference is counted before the old head is released. If both counts are 1,
    // the follower goes to 2 and falls back to 1 when the head dies; without this step it would be
    // destroyed along with the head.
    if (head->next)
        ++head->next->refs;
    gs->device_flags = head->next ? head->next->flags : 0;
    return dev_release(ctx, head);
}

rip_status dev_set_base(rip_context* ctx, const dev_class& device) {
    if (!(device.flags & dev_base))
        return rip_status::rangecheck;
    gstate* gs = ctx->gs;
    while (gs->device_chain)
        if (rip_status status = dev_pop(ctx); failed(status))
            return status;
    dev_node* node = node_new(ctx, device, device.flags);
    if (!node)
        return rip_status::VMerror;
    // Unlike in dev_push, the node is already the head when `open` runs. The flags are copied
    // afterwards, since `open` may change them.
    gs->device_chain = node;
    const rip_status status = device.open ? device.open(ctx, node) : rip_status::ok;
    gs->device_flags = node->flags;
    return status;
}

// The old device moves to a new node behind this one, and the new device takes over the old
// address. That is why pointers held elsewhere need no change.
rip_status dev_push_before(rip_context* ctx, const dev_class& device, dev_node* node) {
    dev_node* moved = mem_new<dev_node>(ctx);
    if (!moved)
        return rip_status::VMerror;
    *moved = *node;
    moved->refs = 1;
    node->flags = inherited_flags(moved->flags, device);
    node->dev = device;
    // Data and overrides now belong to the moved node. Left here as well, they would be freed
    // twice.
    node->data = nullptr;
    node->overrides = nullptr;
    node->next = moved;
    const rip_status status = device.open ? device.open(ctx, node) : rip_status::ok;
    if (failed(status)) { // Marks must not reach a device that lacks its state.
        // Must come before the old contents return, or it would free the old device's data instead
        // of the new one's.
        free_data(ctx, node);
        const int32_t refs = node->refs;
        *node = *moved;
        // The copy brought in the moved node's count of 1, but the holders of this address are
        // still there.
        node->refs = refs;
        mem_free(ctx, moved);
    }
    refresh_flags(ctx->gs, node);
    return status;
}

// The node must have a follower. Its address stays valid for all who hold it, and only the device
// in it goes.
rip_status dev_node_free(rip_context* ctx, dev_node* node) {
    rip_status status = node->dev.close ? node->dev.close(ctx, node) : rip_status::ok;
    if (rip_status undone = release_overrides(ctx, node); status == rip_status::ok)
        status = undone;
    free_data(ctx, node);
    dev_node* follower = node->next;
    const int32_t refs = node->refs;
    // Only this node holds the follower, so its contents can move up, including its reference to
    // the node after it. Just the empty shell is freed.
    if (follower->refs == 1) {
        *node = *follower;
        mem_free(ctx, follower);
    } else {
        // Somebody else points at the follower: it stays, and this node lets every call through.
        node->dev = nullfilter_device;
        node->flags = follower->flags & ~dev_base;
    }
    // Copying the follower overwrote the count: a node held three times would otherwise claim a
    // single holder and be destroyed too early.
    node->refs = refs;
    refresh_flags(ctx->gs, node);
    return status;
}

void dev_neutralise_head(rip_context* ctx) {
    gstate* gs = ctx->gs;
    dev_node* head = gs->device_chain;
    head->dev = nullfilter_device;
    // The pointer is dropped, not freed, so the caller must have fetched it before. The overrides
    // stay on the node and are undone when it is released.
    head->data = nullptr;
    // These bits describe the follower itself, not the chain, and would be wrong for a node that
    // only passes calls on.
    constexpr uint32_t not_passed_up = dev_base | dev_pattern | dev_data_object | dev_list_boundary;
    head->flags = head->next ? (head->next->flags & ~not_passed_up) | dev_neutralised : uint32_t{dev_neutralised};
    // Saved states that share this head have their own copies of its flags, so the whole stack is
    // walked.
    for (gstate* state = gs; state; state = state->saved)
        if (state->device_chain == head)
            state->device_flags = head->flags;
}

// Gives -1 when there is no current chain at all. A null node counts as a chain without converters
// and gives 8.
int dev_chain_precision(const rip_context* ctx, const dev_node* node) {
    if (!ctx || !ctx->gs || !ctx->gs->device_chain)
        return -1;
    for (; node; node = node->next)
        if (node->dev.flags & dev_filter && node->dev.state & dev_converts_colour)
            return 16;
    return 8;
}

} // namespace rip
