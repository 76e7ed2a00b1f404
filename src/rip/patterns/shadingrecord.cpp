// Reading shading dictionaries.
#include "rip/graphics/pagerecord.h"
#include "rip/patterns/shading.h"

#include "rip/colour/cie.h"
#include "rip/colour/colourinternal.h"
#include "rip/colour/overprint.h"
#include "rip/displaylist/store.h"
#include "rip/kernel/file.h"
#include "rip/kernel/losses.h"
#include "rip/kernel/memory.h"
#include "rip/kernel/numbers.h"
#include "rip/kernel/vm.h"
#include "rip/patterns/rows.h"

#include <algorithm>
#include <utility>

namespace rip {
namespace {

// Turns a shading dictionary into the record and data that painting later reads, checking them on
// the way. shading_setup drives it in a fixed order: the colour space gives the number of
// components, that number decides how many outputs the functions must have, and the presence of
// functions decides how many values a mesh vertex carries. Lookups go through entry, whose
// failures end in wrong, so the error information names the key. Pairs of limits are stored as a
// start and a width. shading_forget_ramp and shading_free take the record apart and keep the
// shared count of ramp bytes right.
rip_status wrong(rip_context* ctx, ps_value key, ps_value value, rip_status error = rip_status::typecheck) {
    // ps_no_value stands for a failed lookup, so a missing key is recorded with null as its value.
    ps_set_errorinfo(ctx, key, value == ps_no_value ? ps_null : value);
    return error;
}

// Looks up a key; errors name it.
struct entry {
    rip_context* ctx;
    ps_value key, value;

    entry(rip_context* context, const ps_dict* dict, ps_value name)
        : ctx(context), key(name), value(ps_dict_get(dict, name)) {}
    bool absent() const { return value == ps_no_value; }
    rip_status wrong(rip_status error = rip_status::typecheck) const { return rip::wrong(ctx, key, value, error); }
    // Absent: the defaults stay.
    template<size_t n> rip_status numbers(float (&to)[n], int count = n) const {
        return absent() || ps_get_float_array(value, to, count) ? rip_status::ok : wrong();
    }
    // Unlike numbers, it has no branch that lets an absent key pass with a default. Its callers
    // use it for keys that the shading can't do without.
    rip_status integer(int32_t& to) const { return ps_get_int(value, &to) ? rip_status::ok : wrong(); }
};

// Needs s.type and s.ncomps, so both must be set before. It accepts one function with an output
// for each component, or an array with a function of one output for each component. For an RGB
// space that is one function with 3 outputs or three with 1 output.
rip_status read_functions(rip_context* ctx, const ps_dict* dict, shading_record& s) {
    const entry given(ctx, dict, "Function"_n);
    // A mesh may carry its colours in the vertices, so only types 1 to 3 fail without a function.
    if (given.absent())
        return s.type >= 4 ? rip_status::ok : given.wrong();
    // Type 1 maps a point, x and y, to a colour. The other types map a single parameter.
    const int inputs = s.type == 1 ? 2 : 1;
    const auto take = [&](ps_value source, int outputs) {
        std::shared_ptr<const function> made;
        if (const rip_status status = function_create(ctx, source, made); failed(status))
            return given.wrong(status);
        // Painters rely on these counts when they call the functions, so a mismatch has to end
        // here and not while painting.
        if (made->inputs() != inputs || made->outputs != outputs)
            return given.wrong();
        s.functions.push_back(std::move(made));
        return rip_status::ok;
    };
    if (!ps_is_array(given.value))
        return take(given.value, s.ncomps);
    const auto* all = given.value.as<ps_array>();
    if (all->length == 1) // Some writers put the function for all components into an array.
        return take(all->items[0], s.ncomps);
    // The cast makes both sides unsigned for the comparison. An empty array fails here too, as its
    // length 0 can't match a space with components.
    if (all->length != static_cast<uint32_t>(s.ncomps))
        return given.wrong();
    for (const ps_value one : *all)
        RETURN_IF_FAILED(take(one, 1));
    return rip_status::ok;
}

// Runs after read_functions, because it compares the domain with those of the functions, and each
// of these is known to have two inputs by then.
rip_status read_function_based(rip_context* ctx, const ps_dict* dict, const shading_record& s, shading_data& d) {
    float box[4] = {0, 1, 0, 1}, m[6] = {1, 0, 0, 1, 0, 0};
    const entry domain(ctx, dict, "Domain"_n);
    RETURN_IF_FAILED(domain.numbers(box));
    // The dictionary gives x0 x1 y0 y1, and a painter gets each as a start and a width: 2 5 1 3
    // becomes 2 3 1 2.
    for (int i = 0; i < 4; i += 2) {
        d.domain[i] = box[i];
        d.domain[i + 1] = box[i + 1] - box[i];
    }
    constexpr float tolerance = 0x1p-23F;
    // A function clips its inputs. Writers that round the same number in two ways mustn't lose the shading.
    const bool is_strict = !ctx->params.repair_broken_pdf;
    // Only the upper limits have the tolerance. With a function domain of 0 to 1, a shading domain
    // that starts just below 0 fails, while one that ends at 1 + 2^-23 still passes.
    for (const std::shared_ptr<const function>& f : s.functions)
        if (is_strict && (box[0] < f->domain[0].lo || box[2] < f->domain[1].lo ||
                          box[1] > f->domain[0].hi + tolerance || box[3] > f->domain[1].hi + tolerance))
            return domain.wrong();
    RETURN_IF_FAILED(entry(ctx, dict, "Matrix"_n).numbers(m));
    d.matrix = {m[0], m[1], m[2], m[3], m[4], m[5]};
    return rip_status::ok;
}

// Fills the domain as t0 and t1 - t0, so 0.25 0.75 is kept as 0.25 0.5. Domain and Extend are
// optional, while Coords has to be there.
rip_status read_axial_radial(rip_context* ctx, const ps_dict* dict, const shading_record& s, shading_data& d) {
    float domain[2] = {0, 1};
    RETURN_IF_FAILED(entry(ctx, dict, "Domain"_n).numbers(domain));
    d.domain[0] = domain[0];
    d.domain[1] = domain[1] - domain[0];
    if (const entry extend(ctx, dict, "Extend"_n); !extend.absent()) {
        const bool repairs = ctx->params.repair_broken_pdf; // What isn't told as it should be is false.
        const auto* sides = ps_is_array(extend.value) ? extend.value.as<ps_array>() : nullptr;
        if (!repairs && (!sides || sides->length != 2))
            return extend.wrong();
        // With repairs, sides can be null or have any length, so the loop tests both. An array of
        // one boolean sets the first side and leaves the second false.
        for (uint32_t i = 0; i < 2 && sides && i < sides->length; ++i) {
            if (!repairs && !sides->items[i].is_bool())
                return extend.wrong();
            d.extend[i] = sides->items[i].is_true();
        }
    }
    const entry coords(ctx, dict, "Coords"_n);
    const bool radial = s.type == 3;
    // An axial shading fills four of the six slots and the rest stay 0. In a radial one the slots
    // 2 and 5 are the radii, which can't be negative.
    if (coords.absent() || !ps_get_float_array(coords.value, d.coords, radial ? 6 : 4) ||
        (radial && (d.coords[2] < 0 || d.coords[5] < 0)))
        return coords.wrong();
    return rip_status::ok;
}

// ----- meshes

// How many numbers or bits a patch has: those that share an edge with the last one leave four points and two colours.
struct patch_shape {
    int points, values;
};
// A first patch has flag 0 and brings everything. With 3 values per colour, type 6 has 12 points
// and 12 values then, and 8 points and 6 values when it continues an edge. Type 7 has four points
// more in both cases.
patch_shape patch_of(int type, int flag, int values) {
    const int points = type == 6 ? 12 : 16;
    return flag ? patch_shape{points - 4, 2 * values} : patch_shape{points, 4 * values};
}

// Checks a mesh that came as an array. An empty array passes for each type, which makes the empty
// mesh that is_empty_mesh finds.
rip_status check_numbers(const shading_record& s, const shading_data& d) {
    const size_t n = d.numbers.size(), v = static_cast<size_t>(d.values);
    // A vertex is a flag, x, y and its values. With 3 values that makes 6 numbers, so 18 numbers
    // are three vertices. The first flag must be 0, because there is no earlier triangle to
    // continue.
    if (s.type == 4)
        return n % (v + 3) == 0 && (!n || d.numbers[0] == 0) ? rip_status::ok : rip_status::rangecheck;
    if (s.type == 5)
        return n % (v + 2) == 0 ? rip_status::ok : rip_status::rangecheck;
    size_t at = 0;
    while (at < n) {
        const float flag = d.numbers[at];
        // The range is tested in the negated form so that a NaN fails as well, and it comes before
        // the cast to int, which is undefined for numbers that an int can't hold.
        if (!(flag >= 0 && flag <= 3) || flag != static_cast<float>(static_cast<int>(flag)) || (at == 0 && flag != 0))
            return rip_status::rangecheck;
        const patch_shape p = patch_of(s.type, static_cast<int>(flag), d.values);
        // One flag, two numbers for each point, then the values. Type 6 with 3 values takes 1 + 24
        // + 12 = 37 numbers for flag 0 and 1 + 16 + 6 = 23 for the others.
        at += static_cast<size_t>(1 + 2 * p.points + p.values);
    }
    // An incomplete last patch moves the position beyond n, so only an exact end shows that all
    // patches are whole.
    return at == n ? rip_status::ok : rip_status::rangecheck;
}

// How many of the bytes are sound and complete vertices or patches. With `drawable` the vertices must also make up
// whole triangles, or at least one row of a lattice.
size_t sound_bytes(const shading_record& s, const shading_data& d, bool drawable) {
    size_t at = 0, drawn = 0;
    int vertices = 0; // of the current triangle, or of the whole lattice
    int enough = 1;   // patches are complete by themselves
    // For a lattice the count stops at one row. Vertices after the first full row all count as
    // drawable, even if they leave a later row unfinished.
    if (s.type < 6)
        enough = s.type == 4 ? 3 : d.vertices_per_row;
    while (at < d.bytes.size()) {
        // The flag is in the top bits of the first byte: with 2 bits the shift is 6, with 8 bits
        // it is 0. Type 5 has no flags.
        const int flag = s.type == 5 ? 0 : d.bytes[at] >> (8 - d.bits_per_flag);
        // A triangle mesh knows the flags 0 to 2 and a patch mesh 0 to 3. What follows an unknown
        // flag can't be split into vertices with any certainty, so the count ends.
        if (flag > (s.type == 4 ? 2 : 3) || (at == 0 && flag))
            break;
        const patch_shape p = s.type < 6 ? patch_shape{1, d.values} : patch_of(s.type, flag, d.values);
        const int bits = d.bits_per_flag + 2 * p.points * d.bits_per_coordinate + p.values * d.bits_per_component;
        // Each vertex or patch is padded to a whole byte. A 2-bit flag, two 12-bit coordinates and
        // three 8-bit components are 50 bits and take 7 bytes.
        const auto size = static_cast<size_t>(bits + 7) / 8;
        if (size > d.bytes.size() - at)
            break;
        at += size;
        // After a full triangle, flag 0 starts a new one that needs three vertices again. Any
        // other flag leaves the count at 3, so that single vertex completes a triangle. Five
        // vertices that all have flag 0 give one triangle, and the last two aren't drawable.
        if (s.type == 4 && vertices == enough && flag == 0)
            vertices = 0;
        vertices = std::min(vertices + 1, enough);
        if (vertices == enough)
            drawn = at;
    }
    return drawable ? drawn : at;
}

// A document's mesh is drawn as far as it is sound.
rip_status check_bytes(rip_context* ctx, const shading_record& s, shading_data& d) {
    constexpr rip_loss loss{"A mesh shading is damaged and was drawn in part", nullptr};
    constexpr size_t line_end = 2; // that some writers count as data
    const bool repairs = ctx->params.repair_broken_pdf && (ctx->gs->state_flags & state_document_content || ctx->dom);
    const size_t sound = sound_bytes(s, d, repairs);
    if (sound == d.bytes.size())
        return rip_status::ok;
    const size_t stray = d.bytes.size() - sound;
    // If nothing can be drawn, one or two stray bytes still pass and leave an empty mesh. More
    // than that is an error even with repairs.
    if (!repairs || (!sound && stray > line_end))
        return rip_status::rangecheck;
    // One or two stray bytes are dropped quietly. Only a longer rest is reported as a loss.
    if (stray > line_end)
        rip_report_loss(ctx, loss);
    d.bytes = d.bytes.first(sound);
    return rip_status::ok;
}

bool is_one_of(int32_t v, std::initializer_list<int32_t> allowed) {
    return std::find(allowed.begin(), allowed.end(), v) != allowed.end();
}

rip_status read_mesh(rip_context* ctx, const ps_dict* dict, shading_record& s, shading_data& d) {
    // With a function, a vertex carries one parameter in place of a colour. That is why
    // read_functions has to run first.
    d.values = s.functions.empty() ? s.ncomps : 1;
    const entry source(ctx, dict, "DataSource"_n);
    const bool numbers = ps_is_array(source.value);
    const auto keep = [&d](std::vector<uint8_t> bytes) {
        // The span points into the vector, so the shared pointer must live as long as the span
        // does. Both are kept in the same shading_data.
        const auto kept = std::make_shared<const std::vector<uint8_t>>(std::move(bytes));
        d.bytes = *kept;
        d.owner_of_bytes = kept;
    };
    if (numbers) {
        constexpr uint64_t per_number = 2;
        // The cost is charged before the loop, so a huge array is accounted for before its numbers
        // are converted.
        RETURN_IF_FAILED(rip_spend(ctx, source.value.as<ps_array>()->length * per_number));
        for (const ps_value v : *source.value.as<ps_array>()) {
            float number;
            if (!ps_get_float(v, &number))
                return source.wrong();
            d.numbers.push_back(number);
        }
    } else if (ps_is_string(source.value)) {
        const auto* string = source.value.as<ps_string>();
        keep({string->bytes, string->bytes + string->length}); // The program may change its string.
    } else if (ps_is_file(source.value) && source.value.object()->readable()) {
        ps_file* file = ps_as_file(source.value);
        // Data that is already in memory is shared and not copied, and its owner is held with it.
        // A closed file or one without such data takes the other branch.
        if (shared_bytes all = (*file)->in_memory(); all.owner && !(*file)->closed) {
            d.bytes = all.bytes;
            d.owner_of_bytes = std::move(all.owner);
        } else {
            if ((*file)->can_seek)
                RETURN_IF_FAILED(ps_file_rewind(ctx, file));
            std::vector<uint8_t> bytes;
            file_step step;
            // Gathers until the step is something other than ready. Only a proper end counts, so a
            // part of the data isn't mistaken for the whole mesh.
            do
                step = ps_file_gather(ctx, file, bytes);
            while (step == file_step::ready);
            if (step != file_step::end)
                return source.wrong(rip_status::ioerror);
            keep(std::move(bytes));
        }
    } else {
        return source.wrong();
    }

    if (s.type == 5) {
        const entry row(ctx, dict, "VerticesPerRow"_n);
        RETURN_IF_FAILED(row.integer(d.vertices_per_row));
        if (d.vertices_per_row < 2)
            return row.wrong();
    }
    // An array holds finished numbers, so it needs neither bit sizes nor Decode.
    if (!numbers) {
        const entry coordinate(ctx, dict, "BitsPerCoordinate"_n), component(ctx, dict, "BitsPerComponent"_n);
        RETURN_IF_FAILED(component.integer(d.bits_per_component));
        RETURN_IF_FAILED(coordinate.integer(d.bits_per_coordinate));
        if (!is_one_of(d.bits_per_coordinate, {1, 2, 4, 8, 12, 16, 24, 32}))
            return coordinate.wrong();
        if (!is_one_of(d.bits_per_component, {1, 2, 4, 8, 12, 16}))
            return component.wrong();
        if (s.type != 5) {
            const entry flag(ctx, dict, "BitsPerFlag"_n);
            RETURN_IF_FAILED(flag.integer(d.bits_per_flag));
            if (!is_one_of(d.bits_per_flag, {2, 4, 8}))
                return flag.wrong();
        }
        const entry decode(ctx, dict, "Decode"_n);
        // Two limits each for x, y and the values. An RGB mesh without a function needs 10
        // numbers, and one with a function needs 6.
        std::vector<float> pairs(static_cast<size_t>(2 * d.values + 4));
        if (!ps_get_float_array(decode.value, pairs.data(), static_cast<int>(pairs.size())))
            return decode.wrong();
        for (size_t i = 0; i < pairs.size(); i += 2)
            d.decode.push_back({pairs[i], pairs[i + 1] - pairs[i]});
    }
    // Comes last because both checks need what was read above: the values per vertex, the row
    // length and the bit sizes.
    const rip_status sound = numbers ? check_numbers(s, d) : check_bytes(ctx, s, d);
    return sound == rip_status::ok ? sound : source.wrong(sound);
}

// ----- the whole record

rip_status read_space(rip_context* ctx, const ps_dict* dict, shading_record& s) {
    const entry given(ctx, dict, "ColorSpace"_n);
    const int code = given.absent() ? -1 : cspace_classify(ctx, given.value);
    if (code < 0 || code & cspace_pattern)
        return given.wrong();
    colour_record& c = s.colour;
    c.colorant = ps_null;
    c.icc_index = -1;
    if (const ps_value profile = ps_dict_get(dict, "ICCBased"_n); profile.is_int())
        c.icc_index = static_cast<int32_t>(profile.integer());
    ps_value space = given.value;
    c.flags = static_cast<uint32_t>(code);
    const page_params* page = ctx->gs->page_device;
    // Flags that equal the bare component count mean a space without further properties. If it has
    // no profile either and the page has a default for that count, the default takes its place,
    // with its own code.
    if (const auto n = c.flags & cspace_ncomps;
        page && c.flags == n && c.icc_index == -1 && n < page->default_spaces.size() && page->default_spaces[n]) {
        space = page->default_spaces[n];
        c.flags = page->default_codes[n];
    }
    RETURN_IF_FAILED(cspace_validate(ctx, space, static_cast<int>(c.flags)));
    // The record holds its own reference to the space, which colour_release gives back in
    // shading_free.
    c.space = ps_ref(space);
    if (c.flags & cspace_separation)
        RETURN_IF_FAILED(colour_separation_setup(ctx, c));
    if (c.flags & cspace_devicen)
        RETURN_IF_FAILED(colour_devicen_setup(ctx, c));
    return rip_status::ok;
}

// Only for Indexed spaces. The base is the second item of the array, and it gets its own colour
// record, with the set-up that a Separation or DeviceN base needs.
rip_status read_base_space(rip_context* ctx, shading_record& s) {
    const ps_array* indexed = colour_special_space(s.colour, cspace_indexed);
    if (!indexed)
        return rip_status::typecheck;
    const ps_value space = indexed->items[1];
    const int code = cspace_classify(ctx, space);
    if (code < 0)
        return rip_status::typecheck;
    colour_record& base = s.base_colour;
    base.flags = static_cast<uint32_t>(code);
    base.colorant = ps_null;
    base.icc_index = s.colour.icc_index; // An Indexed colour has its base's profile.
    base.space = ps_ref(space);
    if (base.flags & cspace_devicen)
        return colour_devicen_setup(ctx, base);
    return base.flags & cspace_separation ? colour_separation_setup(ctx, base) : rip_status::ok;
}

// Colours are blended in the base of an Indexed space, so the ranges are those of the base.
rip_status read_ranges(rip_context* ctx, shading_record& s) {
    const bool indexed = s.colour.flags & cspace_indexed;
    if (indexed)
        RETURN_IF_FAILED(read_base_space(ctx, s));
    const colour_record& c = indexed ? s.base_colour : s.colour;
    // The limits come as pairs and are kept as a minimum and a width. An Indexed space over RGB
    // gives three ranges, although its own colour has one component.
    std::vector<float> pairs(2 * static_cast<size_t>(colour_ncomps(c)));
    colour_component_ranges(ctx, c, pairs);
    for (size_t i = 0; i < pairs.size(); i += 2)
        s.ranges.push_back({pairs[i], pairs[i + 1] - pairs[i]});
    return rip_status::ok;
}

// The shading's own colour keeps the background.
rip_status read_background(rip_context* ctx, const ps_dict* dict, shading_record& s) {
    const entry given(ctx, dict, "Background"_n);
    if (given.absent())
        return rip_status::ok;
    if (!ps_is_array(given.value) || given.value.as<ps_array>()->length != static_cast<uint32_t>(s.ncomps))
        return given.wrong();
    // The components reach colour_set_components by way of the operand stack, so they are pushed
    // in the order of the array.
    for (const ps_value v : *given.value.as<ps_array>())
        RETURN_IF_FAILED(ps_push_ref(ctx, v));
    s.has_background = true;
    const gstate* gs = ctx->gs;
    s.background_transferred = !(gs->state_flags & state_default_transfer);
    // An Indexed background is a single index, which is taken off the stack here and handed over
    // as a number.
    if (!(s.colour.flags & cspace_indexed))
        return colour_set_components(ctx, s.colour, gs->overprint(), gs->overprint_mode());
    int32_t index = 0;
    if (!ps_get_int(*ctx->op, &index))
        return given.wrong();
    ps_pop(ctx);
    return colour_set_indexed(ctx, s.colour, index, gs->overprint(), gs->overprint_mode());
}

} // namespace

// Needs at least one function, because the domain of the first is the starting point.
std::vector<float_range> shading_inputs(const shading_record& s) {
    const shading_data& data = *s.data;
    const float(&d)[4] = data.domain;
    std::vector<float_range> ranges = s.functions.front()->domain;
    // The ends may come in either order: a domain from 1 to 0 is stored as 1 and -1 and still
    // covers 0 to 1. If the overlap is empty or a single point, the function's range stays, so the
    // result isn't narrowed to nothing.
    const auto narrow = [](float_range& range, float from, float to) {
        const float_range both{std::max(range.lo, std::min(from, to)), std::min(range.hi, std::max(from, to))};
        if (both.lo < both.hi)
            range = both;
    };
    if (s.type < 4)
        narrow(ranges[0], d[0], d[0] + d[1]);
    else if (data.numbers.empty() && data.decode.size() > 2)
        narrow(ranges[0], data.decode[2](0), data.decode[2](1));
    if (s.type == 1)
        narrow(ranges[1], d[2], d[2] + d[3]);
    return ranges;
}

rip_status shading_setup(rip_context* ctx, pattern_record* pattern, ps_dict* dict, const rip_matrix& to_device) {
    // The record hangs on the pattern before anything can fail, so after an early return the
    // pattern still leads to what has been filled in.
    auto* record = pattern->shading = new shading_record{};
    shading_record& s = *record;
    s.matrix = to_device;
    RETURN_IF_FAILED(read_space(ctx, dict, s));
    s.ncomps = colour_ncomps(s.colour);
    const entry kind(ctx, dict, "ShadingType"_n);
    int32_t type = 0;
    RETURN_IF_FAILED(kind.integer(type));
    // Types 1 to 3 need functions, whose results are blended colours, and an index into a table
    // can't be blended. Meshes may still be Indexed, but only without a function.
    if (type < 1 || type > 7 || (type < 4 && s.colour.flags & cspace_indexed))
        return kind.wrong();
    s.type = static_cast<uint8_t>(type);
    if (ctx->params.simulate_overprint)
        s.colour.flags |= sep_current_overprint_mask(ctx, s.colour, true);
    RETURN_IF_FAILED(read_ranges(ctx, s));
    auto* data = s.data = new shading_data;
    RETURN_IF_FAILED(read_functions(ctx, dict, s));
    if (!s.functions.empty() && s.colour.flags & cspace_indexed)
        return wrong(ctx, "Function"_n, ps_dict_get(dict, "Function"_n));
    if (type == 1)
        RETURN_IF_FAILED(read_function_based(ctx, dict, s, *data));
    else if (type < 4)
        RETURN_IF_FAILED(read_axial_radial(ctx, dict, s, *data));
    else
        RETURN_IF_FAILED(read_mesh(ctx, dict, s, *data));
    if (const entry alias(ctx, dict, "AntiAlias"_n); !alias.absent()) {
        if (!alias.value.is_bool())
            return alias.wrong();
        s.anti_alias = alias.value.is_true();
    }
    // An inverted box stands for a missing BBox. A given one can't look like it, because its
    // corners are sorted below.
    pattern->bbox[0] = pattern->bbox[1] = 0;
    pattern->bbox[2] = pattern->bbox[3] = -1;
    if (const entry box(ctx, dict, "BBox"_n); !box.absent()) {
        float(&b)[4] = pattern->bbox;
        RETURN_IF_FAILED(box.numbers(b));
        if (b[0] > b[2])
            std::swap(b[0], b[2]);
        if (b[1] > b[3])
            std::swap(b[1], b[3]);
        ps_owner<rip_path*> path;
        RETURN_IF_FAILED(path_make_rect(ctx, to_device, b[0], b[1], b[2], b[3], path));
        ps_replace(ctx, pattern->box_path, std::move(path));
    }
    // Copied before read_background changes s.colour, so the start colour is free of the
    // background.
    RETURN_IF_FAILED(colour_copy(ctx, s.start_colour, false, s.colour));
    // Devices that keep the space may have to run its procedures first.
    ps_value space = s.colour.space;
    const rip_status told =
        s.colour.flags > cspace_cmyk ? dev_ask<control::colour_space_set>(ctx, space) : rip_status::ok;
    RETURN_IF_FAILED(told);
    const rip_status status = read_background(ctx, dict, s);
    // The device may have pushed frames for the colour space. The background is still read at
    // once, and `again` is passed on only if that went well.
    return status == rip_status::ok && told == rip_status::again ? told : status;
}

void shading_forget_ramp(rip_context* ctx, const shading_record& s) {
    // The last holder takes the ramp's bytes off the shared total. An empty pointer has a use
    // count of 0, so a second call subtracts nothing.
    if (s.ramp.use_count() == 1)
        ctx->lists->ramp_bytes -= s.ramp->bytes();
    s.ramp.reset();
    if (s.functions.empty())
        return;
    auto& ramps = ctx->lists->ramps;
    // Must follow the reset, since the entry expires only when no shading holds the ramp. The key
    // is the address of a function, so a dead entry has to go before the function does, or a later
    // function at that address could meet it.
    if (const auto known = ramps.find(s.functions.front().get()); known != ramps.end() && known->second.expired())
        ramps.erase(known);
}

// Accepts null. The ramp goes first, because forgetting it still needs the functions in the
// record.
void shading_free(rip_context* ctx, shading_record* s) {
    if (!s)
        return;
    shading_forget_ramp(ctx, *s);
    for (colour_record* c : {&s->colour, &s->start_colour, &s->base_colour})
        colour_release(ctx, *c);
    delete s->data;
    delete s;
}

} // namespace rip
