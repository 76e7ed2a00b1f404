// Copies of colour records, and the names of the process colorants.
#include "rip/graphics/colour.h"

#include "rip/graphics/pattern.h"
#include "rip/kernel/memory.h"
#include "rip/kernel/vm.h"

#include <algorithm>

namespace rip {

// Only the separation and DeviceN bits are tested, so an Indexed colour yields the count of its
// base space: flags 0x204 give 4.
int colour_base_ncomps(const colour_record& c) {
    if (c.flags & cspace_separation)
        return 1;
    return c.flags & cspace_devicen ? c.dn_count : static_cast<int>(c.flags & cspace_ncomps);
}

int colour_ncomps(const colour_record& c) { return c.flags & cspace_indexed ? 1 : colour_base_ncomps(c); }

bool colour_record::paints_nothing() const {
    // The count is tested too, because all_of is true for an empty list and would make a DeviceN
    // colour without colorants paint nothing.
    if (flags & cspace_devicen && dn_count)
        return std::all_of(dn_names, dn_names + dn_count, [](ps_value name) { return name == "None"_n; });
    return colorant == "None"_n;
}

namespace {

void drop_devicen(rip_context* ctx, colour_record& c) {
    if (!(c.flags & cspace_devicen) || c.dn_borrowed)
        return;
    // One call frees all four arrays, as dn_names is the start of their common block. A borrowed
    // block never gets here.
    mem_free(ctx, c.dn_names);
    c.dn_count = 0;
    c.dn_names = nullptr;
    c.dn_tints = nullptr;
    c.dn_levels = c.dn_levels_out = nullptr;
}

} // namespace

// dn_count must be set first, since the offsets follow from it. Wider elements come first, which
// keeps each array aligned: with 3 colorants the arrays start at bytes 0, 24, 36 and 42.
void colour_place_devicen(colour_record& c, void* block) {
    const size_t n = c.dn_count;
    c.dn_names = static_cast<ps_value*>(block);
    c.dn_tints = reinterpret_cast<float*>(c.dn_names + n);
    c.dn_levels = reinterpret_cast<uint16_t*>(c.dn_tints + n);
    c.dn_levels_out = c.dn_levels + n;
}

void colour_copy_devicen(colour_record& target, const colour_record& source) {
    const size_t n = source.dn_count;
    std::copy_n(source.dn_names, n, target.dn_names);
    if (source.dn_tints)
        std::copy_n(source.dn_tints, n, target.dn_tints);
    if (source.dn_levels)
        std::copy_n(source.dn_levels, n, target.dn_levels);
    if (source.dn_levels_out)
        std::copy_n(source.dn_levels_out, n, target.dn_levels_out);
}

bool colour_new_devicen(rip_context* ctx, colour_record& c, size_t n) {
    // Asking for room for at least one colorant lets a null block mean failure, even when n is 0.
    void* const block = mem_calloc(ctx, std::max<size_t>(n, 1) * devicen_colorant_bytes);
    c.dn_borrowed = 0;
    // On failure the count becomes 0, so that the placement below leaves all four pointers null.
    c.dn_count = block ? static_cast<uint16_t>(n) : uint16_t{0};
    colour_place_devicen(c, block);
    return block != nullptr;
}

rip_status colour_copy_into(rip_context* ctx, colour_record& target, bool release_target, const colour_record& source) {
    if (&target == &source)
        return rip_status::ok;
    if (release_target)
        colour_release(ctx, target);
    // This also copies the source's array pointers. A DeviceN target must therefore get its own
    // block below, or both records would free the same one.
    target = source;
    if (!(source.flags & cspace_devicen))
        return rip_status::ok;
    if (!colour_new_devicen(ctx, target, source.dn_count))
        return rip_status::VMerror;
    colour_copy_devicen(target, source);
    return rip_status::ok;
}

rip_status colour_copy(rip_context* ctx, colour_record& target, bool release_target, const colour_record& source) {
    if (&target == &source)
        return rip_status::ok;
    ps_ref(source.space); // the target may hold the only other one
    pattern_ref(source.pattern);
    const rip_status status = colour_copy_into(ctx, target, release_target, source);
    // The target already holds the copied space and pattern here. They are cleared along with the
    // references, so that a later release does not drop them again.
    if (failed(status)) {
        ps_unref(ctx, source.space);
        pattern_unref(ctx, source.pattern);
        target.space = rip_status::ok;
        target.pattern = nullptr;
    }
    return status;
}

void colour_release(rip_context* ctx, colour_record& c) {
    ps_unref(ctx, c.space);
    c.space = rip_status::ok;
    drop_devicen(ctx, c);
    pattern_unref(ctx, c.pattern);
    c.pattern = nullptr;
}

// A result may be negative, so callers must check it before using it as a place in `derived`.
// "Cyan" gives 4, and "None" gives colorant_other.
process_colorant colorant_process_index(ps_value name) {
    for (int i = 0; i < process_colorant_count; ++i)
        if (process_colorant_names[i] == name)
            return static_cast<process_colorant>(i);
    return name == "All"_n ? colorant_all : colorant_other;
}

} // namespace rip
