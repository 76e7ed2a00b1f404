// definecmap and definerearrangedcmap: from a CMap dictionary to the engine's own form of it.
#include "rip/fonts/cmap.h"
#include "rip/fonts/operators.h"

#include <algorithm>

namespace rip {

namespace {

// Only the last four bytes would fit, so callers check the length first.
uint32_t big_endian(const ps_string* s) {
    uint32_t v = 0;
    for (uint32_t i = 0; i < s->length; ++i)
        v = v << 8 | s->bytes[i];
    return v;
}

// Groups of first code, last code, and with `step` 4: font, value.
rip_status read_ranges(ps_value source, uint32_t step, bool names, std::vector<code_map::range>& ranges) {
    if (!ps_is_array(source))
        return rip_status::typecheck;
    const auto* array = source.as<ps_array>();
    if (array->length % step)
        return rip_status::rangecheck;
    for (uint32_t i = 0; i < array->length; i += step) {
        const ps_value* v = array->items + i;
        if (!ps_is_string(v[0]) || !ps_is_string(v[1]))
            return rip_status::typecheck;
        const auto *low = v[0].as<ps_string>(), *high = v[1].as<ps_string>();
        // Both ends must have the same length, since a range holds codes of one length.
        if (low->length != high->length || low->length < 1 || low->length > 4)
            return rip_status::rangecheck;
        code_map::range r{big_endian(low), big_endian(high), 0, 0, static_cast<uint8_t>(low->length), rip_status::ok};
        if (step == 2) {
            ranges.push_back(r);
            continue;
        }
        int32_t font;
        if (!ps_get_int(v[2], &font))
            return rip_status::typecheck;
        r.font = static_cast<uint16_t>(font);
        // The end is kept apart because `r.high` shrinks to a single code when each code has its
        // own value.
        const uint32_t last = r.high;
        // Sets the value of `r` and stores it. Integers are always allowed; names and strings of
        // up to four bytes only where `names` is set.
        const auto value = [&](ps_value given) {
            if (given.is_int())
                r.first = static_cast<uint32_t>(given.integer());
            else if (names && given.is_name())
                r.name = given.literal();
            else if (names && ps_is_string(given) && given.as<ps_string>()->length <= 4)
                r.first = big_endian(given.as<ps_string>());
            else
                return false;
            if (r.name) // Names don't count upwards.
                r.high = r.low;
            // Values beyond the last code are still checked for their type, but not stored.
            if (r.low <= last)
                ranges.push_back(r);
            return true;
        };
        if (names && ps_is_array(v[3])) { // There is one value for each code, or one to count from.
            // <41> <43> with three names gives three ranges of one code each, as `r.low` moves up.
            // With a single item `r.high` stays, so an integer or string counts on from there.
            for (ps_value item : *v[3].as<ps_array>()) {
                if (v[3].as<ps_array>()->length > 1)
                    r.high = r.low;
                // Clears the name of the item before, which would otherwise stick to a numeric
                // value.
                r.name = rip_status::ok;
                if (!value(item))
                    return rip_status::typecheck;
                ++r.low;
            }
        } else if (!value(v[3])) {
            return rip_status::typecheck;
        }
    }
    return rip_status::ok;
}

rip_status read_cmap(const ps_dict* dict, code_map& map) {
    if (const ps_value base = ps_dict_get(dict, "UseCMap"_n); base != ps_no_value) {
        // The parent must have gone through definecmap already, which is what sets `represents`.
        const ps_object* known = ps_is_dict(base) ? base.as<ps_dict>()->represents : nullptr;
        if (!known || known->type != type_cmap)
            return rip_status::typecheck;
        map.parent = *static_cast<const cmap_record*>(known)->map;
        // The writing mode of the parent is only a default: op_definecmap() replaces it when the
        // dictionary has its own WMode.
        map.vertical = map.parent->vertical;
        map.has_wmode = map.parent->has_wmode;
    }
    const auto read = [&](ps_value key, uint32_t step, bool names, std::vector<code_map::range>& to) {
        return read_ranges(ps_dict_get(dict, key), step, names, to);
    };
    rip_status status = read("CodeSpace"_n, 2, false, map.codespace);
    // A codespace beside a parent would hide the parent's from next(), so it is refused here.
    if (status == rip_status::ok && map.parent && !map.codespace.empty())
        status = rip_status::typecheck;
    if (status == rip_status::ok)
        status = read("CIDRange"_n, 4, false, map.cids);
    if (status == rip_status::ok)
        status = read("NotDefRange"_n, 4, false, map.notdefs);
    // This adds to the same list as CIDRange. Coming later, it yields to CIDRange where both hold
    // a code.
    if (status == rip_status::ok)
        status = read("BFRange"_n, 4, true, map.cids);
    return status;
}

// Each member of a rearranged font must be able to show the codes that are sent to it.
rip_status check_members(const ps_dict* dict, const code_map& map) {
    const ps_value members = font_entry(dict, "FDepVector"_n);
    const auto record = [members](uint32_t i) -> const font_record* {
        const ps_value font = numbered_entry(members, i);
        return ps_is_dict(font) && font_of_dict(font.as<ps_dict>()) ? font_of_dict(font.as<ps_dict>())->record
                                                                    : nullptr;
    };
    // There must be the first font, which reads what no range holds, and at least one other to
    // take codes from.
    if (!ps_is_array(members) || members.as<ps_array>()->length < 2)
        return rip_status::typecheck;
    for (uint32_t i = 0; i < members.as<ps_array>()->length; ++i)
        if (!record(i))
            return rip_status::typecheck;
    // When this is called, `map.cids` holds just the groups of CIDRange. The fonts they name must
    // not be composite.
    for (const code_map::range& r : map.cids)
        if (!record(r.font) || record(r.font)->composite)
            return rip_status::invalidfont;
    return rip_status::ok;
}

// A range of base-font codes has at most 256 codes, and one value or one for each.
bool has_fitting_values(const ps_array& groups) {
    for (uint32_t i = 0; i < groups.length; i += 4) {
        const ps_value* v = groups.items + i;
        // For <20> <7E> this is 94, so one value or 95 will do. If the last code is below the
        // first, the unsigned difference wraps to a large number and fails the test below.
        const uint32_t more = big_endian(v[1].as<ps_string>()) - big_endian(v[0].as<ps_string>());
        const uint32_t values = ps_is_array(v[3]) ? v[3].as<ps_array>()->length : 1;
        if (more > 255 || (values != 1 && values != more + 1))
            return false;
    }
    return true;
}

// The map holds only the codes that are taken from other fonts; the first font reads all the rest for itself.
rip_status read_rearranged_cmap(const ps_dict* dict, code_map& map) {
    const ps_value space = font_entry(dict, "CodeSpace"_n), codes = font_entry(dict, "BFRange"_n);
    // The dictionary must have a CodeSpace, but an empty one: the codespace is made from the
    // ranges below.
    if (!ps_is_array(space) || space.as<ps_array>()->length)
        return rip_status::typecheck;
    rip_status status = read_ranges(font_entry(dict, "CIDRange"_n), 4, false, map.cids);
    if (!failed(status))
        status = check_members(dict, map);
    if (!failed(status))
        status = read_ranges(font_entry(dict, "NotDefRange"_n), 4, false, map.notdefs);
    if (!failed(status))
        status = read_ranges(codes, 4, true, map.cids);
    if (failed(status))
        return status;
    map.rearranged = true;
    // With the mapped ranges as codespace, next() reports any other code as outside it, and
    // `rearranged` marks that those go to font 0. This has to follow the last read, or ranges
    // would be missing.
    map.codespace = map.cids;
    map.codespace.insert(map.codespace.end(), map.notdefs.begin(), map.notdefs.end());
    // The cast relies on read_ranges() having found an array.
    return has_fitting_values(*codes.as<ps_array>()) ? rip_status::ok : rip_status::invalidfont;
}

enum cmap_variant { plain_cmap, rearranged_cmap };

// dictionary definecmap -, dictionary definerearrangedcmap -
rip_status op_definecmap(rip_context* ctx, ps_object* self) {
    if (!ps_has_operands(ctx, 1))
        return rip_status::stackunderflow;
    if (!ps_is_dict(*ctx->op))
        return rip_status::typecheck;
    auto* dict = ctx->op->as<ps_dict>();
    // A dictionary that already stands for a CMap is left as it is, so defining it again does no
    // harm.
    if (dict->represents) {
        if (dict->represents->type != type_cmap)
            return rip_status::typecheck;
        ps_pop(ctx);
        return rip_status::ok;
    }
    auto map = std::make_shared<code_map>();
    const rip_status status =
        operator_variant(self) == plain_cmap ? read_cmap(dict, *map) : read_rearranged_cmap(dict, *map);
    // An error returns before the dictionary is changed or popped, so the operand stays on the
    // stack.
    if (failed(status))
        return status;
    // Sorting has to come before the record is made, since the map is const to everyone who gets
    // it from there.
    map->finish();
    if (int32_t mode; ps_get_int(ps_dict_get(dict, "WMode"_n), &mode)) {
        map->has_wmode = true;
        map->vertical = mode == 1;
    }
    cmap_record* record = cmap_record_new(ctx, map);
    if (!record)
        return rip_status::VMerror;
    // From here on, UseCMap in another dictionary can refer to this one.
    dict->represents = record;
    ps_pop(ctx);
    return rip_status::ok;
}

} // namespace

// Both operators share one function, which tells them apart by the variant in the last column.
const operator_row cmap_operators[] = {
    {"definecmap", op_definecmap, plain_cmap},
    {"definerearrangedcmap", op_definecmap, rearranged_cmap},
    {},
};

} // namespace rip
