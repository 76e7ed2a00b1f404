// Which screen and which transfer function a colorant has.
#include "rip/graphics/halftone.h"

#include "rip/graphics/colour.h"
#include "rip/graphics/gstate.h"

#include <algorithm>

namespace rip {

// The order is from the most to the least specific: a lone screen without a name serves any
// colorant, then come the colorant's own, its counterpart's, Default and Gray.
const halftone_entry* halftone_find_entry(const halftone_set* set, ps_value colorant) {
    if (!set)
        return nullptr;
    const auto named = [set](ps_value name) -> const halftone_entry* {
        // If a name occurs twice, the first entry counts.
        for (const halftone_entry& entry : set->all())
            if (entry.colorant == name)
                return &entry;
        return nullptr;
    };
    if (set->count == 1 && !set->entries[0].colorant)
        return set->entries;
    if (const halftone_entry* own = named(colorant))
        return own;
    // Red and Cyan, Green and Magenta, Blue and Yellow, Gray and Black stand four places apart.
    if (const int index = colorant_process_index(colorant); index >= 0 && set->type != 5)
        if (const halftone_entry* other = named(process_colorant_names[index ^ 4]))
            return other;
    // A set of type 5 comes here without trying the counterpart.
    const halftone_entry* other = named("Default"_n);
    return other ? other : named("Gray"_n);
}

namespace {

ps_value transfer_of(const gstate& gs, ps_value colorant, int index) {
    // An entry without a procedure doesn't end the search; the state's function is then used.
    if (const halftone_entry* entry = halftone_find_entry(gs.halftone, colorant);
        entry && ps_is_procedure(entry->transfer))
        return entry->transfer;
    ps_value transfer = ps_no_value;
    // Inks share the four functions with their lights: Cyan is 4, and 4 & 3 gives 0, that of Red.
    if (index >= 0)
        transfer = gs.transfer[static_cast<size_t>(index & 3)];
    else if (gs.state_flags & state_spots_use_first_transfer)
        transfer = gs.transfer[0];
    return ps_is_procedure(transfer) ? transfer : ps_no_value;
}

} // namespace

ps_value halftone_transfer_for_process(const gstate& gs, int index) {
    return transfer_of(gs, process_colorant_names[index & 7], index);
}

ps_value halftone_transfer_for_colorant(const gstate& gs, ps_value colorant) {
    return transfer_of(gs, colorant, colorant_process_index(colorant));
}

std::array<ps_value, 4> halftone_transfers_in_force(const gstate& gs) {
    std::array<ps_value, 4> result;
    // Documents ask for each mark, and few halftones have functions of their own.
    const auto has_function = [](const halftone_entry& entry) { return ps_is_procedure(entry.transfer); };
    // Without functions in the halftone, the state's four are the answer and no names need to be
    // looked up.
    if (!gs.halftone || std::ranges::none_of(gs.halftone->all(), has_function)) {
        std::ranges::transform(gs.transfer, result.begin(),
                               [](ps_value given) { return ps_is_procedure(given) ? given : ps_no_value; });
        return result;
    }
    const auto has_own = [&gs](int index) {
        const ps_value name = process_colorant_names[index];
        const halftone_entry* entry = halftone_find_entry(gs.halftone, name);
        // The search may have returned a counterpart or Default, so the name is compared again.
        return entry && entry->colorant == name;
    };
    // A light that isn't named takes the function of its ink if that is. In a type 5 halftone with
    // Cyan and Default, Red (0) is looked up as 4 and gets Cyan's entry, where a search for Red
    // would end at Default. If both are named, the light's own is used.
    for (int i = 0; i < std::ssize(result); ++i)
        result[static_cast<size_t>(i)] = halftone_transfer_for_process(gs, !has_own(i) && has_own(i ^ 4) ? i ^ 4 : i);
    return result;
}

} // namespace rip
