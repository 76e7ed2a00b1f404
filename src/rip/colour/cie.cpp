/*
 * Compiles the dictionaries of CIE-based colour spaces and colour rendering, and uses them to turn
 * colour values into XYZ and then into device or profile components. Reading a dictionary fills a
 * shared data record, which is hung behind the dictionary, so later uses find it and converters
 * can hold on to it. Decoding and encoding procedures aren't run for each colour: preparing a
 * stage replaces them with functions, which may first need a round of sampling and then gives
 * `again`. Conversion must wait until preparation has returned ok, since a stage without its
 * function passes clipped values through. The last part registers simple calibrated spaces as
 * profiles and renders single colours, resuming through a frame after sampling.
 */
#include "rip/colour/cie.h"

#include "rip/colour/ciespace.h"
#include "rip/colour/cms.h"
#include "rip/colour/colour.h"
#include "rip/colour/procedures.h"
#include "rip/colour/profilespace.h"
#include "rip/colour/screens.h"
#include "rip/graphics/gstate.h"
#include "rip/kernel/dict.h"
#include "rip/kernel/frame.h"
#include "rip/kernel/numbers.h"
#include "rip/kernel/vm.h"

#include <algorithm>
#include <cmath>
#include <utility>
#include <vector>

namespace rip {

// ----- what the dictionaries say

namespace {

using matrix = cie_matrix;
using triple = cie_triple;
constexpr matrix identity = cie_identity;

// Divides the transposed cofactors by the determinant, in double precision to lose less on nearly
// singular matrices. A singular matrix isn't caught here: the division by zero leaves entries that
// aren't finite, which read_rendering looks for.
matrix inverse(const matrix& m) {
    const double a = m[0], b = m[1], c = m[2], d = m[3], e = m[4], f = m[5], g = m[6], h = m[7], i = m[8];
    const double scale = 1 / (a * (e * i - f * h) - b * (d * i - f * g) + c * (d * h - e * g));
    const double cofactors[9] = {e * i - f * h, c * h - b * i, b * f - c * e, f * g - d * i, a * i - c * g,
                                 c * d - a * f, d * h - e * g, b * g - a * h, a * e - b * d};
    matrix result;
    std::ranges::transform(cofactors, result.begin(), [scale](double x) { return static_cast<float>(x * scale); });
    return result;
}

// Laid out like the matrices of the dictionaries: the three numbers in a row are what X, Y or Z
// alone adds to the three cone responses. Printed tables often show the transpose.
constexpr matrix bradford = {0.8951F, -0.7502F, 0.0389F, 0.2664F, 1.7135F, -0.0685F, -0.1614F, 0.0367F, 1.0296F};

// std::clamp is undefined when the upper bound is below the lower one. The inner max turns such a
// range into the single value lo, so {1, 0} gives 1 for every number.
float clip(float v, float_range r) { return std::clamp(v, r.lo, std::max(r.lo, r.hi)); }

// Reads the entries of a dictionary: the first error stays.
class cie_reader {
public:
    explicit cie_reader(const ps_dict* source) : dict(source) {}
    // Reading goes on after an error, so the data may be half filled. Check this before using any
    // of it.
    rip_status status = rip_status::ok;

    // A missing optional entry leaves `to` as it was, so the defaults must be in place before the
    // call.
    void numbers(ps_value key, std::span<float> to, bool required = false) {
        const ps_value v = find(key);
        if (v == ps_no_value ? required : !ps_get_float_array(v, to.data(), static_cast<int>(to.size())))
            fail(rip_status::typecheck);
    }
    void ranges(ps_value key, std::span<float_range> to) {
        // Room for four pairs, the most that a space with four components asks for.
        float v[8];
        const ps_value given = find(key);
        if (given == ps_no_value)
            return;
        if (!ps_get_float_array(given, v, static_cast<int>(2 * to.size())))
            return fail(rip_status::typecheck);
        for (size_t i = 0; i < to.size(); ++i) {
            // Written as a negation so that NaN is refused too. Equal bounds are allowed, and code
            // that divides by the width of a range has to test for that.
            if (!(v[2 * i] <= v[2 * i + 1]))
                return fail(rip_status::rangecheck);
            to[i] = {v[2 * i], v[2 * i + 1]};
        }
    }
    // Empty ones are left out. A required array has the wrong type when its length is wrong.
    void procedures(ps_value key, std::span<ps_value> to, bool required = false) {
        const ps_value given = find(key);
        if (given == ps_no_value && !required)
            return;
        // A lone procedure, such as DecodeA, stands in the dictionary itself and not in an array
        // of one.
        if (to.size() == 1)
            return procedure(given, to[0]);
        if (!ps_is_array(given))
            return fail(rip_status::typecheck);
        // This must come before the loop, which takes one item for each place in `to`.
        if (given.as<ps_array>()->length != to.size())
            return fail(required ? rip_status::typecheck : rip_status::rangecheck);
        for (size_t i = 0; i < to.size(); ++i)
            procedure(given.as<ps_array>()->items[i], to[i]);
    }
    ps_value find(ps_value key) const { return ps_dict_get(dict, key); }
    // May also be given ok, which changes nothing, so results can be passed on without a test.
    void fail(rip_status error) {
        if (status == rip_status::ok)
            status = error;
    }

private:
    const ps_dict* dict;

    // Stores a counted reference, which cie_stage::release gives back. An empty procedure changes
    // nothing, so its place stays ps_no_value and no function is ever made for it.
    void procedure(ps_value v, ps_value& to) {
        if (!v.is_object() || !ps_is_procedure(v))
            return fail(rip_status::typecheck);
        if (ps_is_array(v) && v.as<ps_array>()->length == 0)
            return;
        to = ps_ref(v);
    }
};

// Nested arrays down to strings with the innermost two dimensions.
rip_status read_table(ps_value strings, cie_table& table, size_t depth) {
    // Each level of nesting uses up one dimension, until two are left for the strings. A table of
    // 9 x 9 x 9 points with 3 outputs is an array of 9 strings with 9 * 9 * 3 = 243 bytes each.
    // With four dimensions there is one more level of arrays around that.
    const auto count = static_cast<size_t>(table.size[depth]);
    if (!ps_is_array(strings) || strings.as<ps_array>()->length != count)
        return rip_status::typecheck;
    const size_t bytes = static_cast<size_t>(table.size[table.dimensions - 1]) *
                         static_cast<size_t>(table.size[table.dimensions - 2]) * table.outputs;
    for (const ps_value item : *strings.as<ps_array>()) {
        if (depth + 3 < table.dimensions) {
            if (const rip_status status = read_table(item, table, depth + 1); failed(status))
                return status;
            continue;
        }
        if (!ps_is_string(item) || item.as<ps_string>()->length != bytes)
            return rip_status::typecheck;
        const uint8_t* text = item.as<ps_string>()->bytes;
        // Strings are appended in reading order, so the first dimension varies slowest and the
        // outputs of a point lie together. The lookup in cie_table counts its steps on that basis.
        table.entries.insert(table.entries.end(), text, text + bytes);
    }
    return rip_status::ok;
}

constexpr int32_t largest_space_table = 0x7FFF, largest_render_table = 255; // points along each dimension

// Takes the leading items of `from`, so table.dimensions must be set and the array's length
// checked beforehand. A size of 1 is valid: the table is then constant along that dimension.
rip_status read_sizes(const ps_array& from, cie_table& table, int32_t limit) {
    for (size_t i = 0; i < table.dimensions; ++i) {
        if (!ps_get_int(from.items[i], &table.size[i]))
            return rip_status::typecheck;
        if (table.size[i] < 1)
            return rip_status::rangecheck;
        if (table.size[i] > limit)
            return rip_status::limitcheck;
    }
    return rip_status::ok;
}

} // namespace

// Returns the matrix that takes XYZ seen under `white` to XYZ under D50. It scales the three cone
// responses separately, so that `white` itself lands on D50.
matrix cie_adaptation_from(const triple& white) {
    // White points are often written with few decimals. A difference below 0.005 in each component
    // still counts as D50, which spares such colours a tiny shift.
    if (std::ranges::equal(white, cie_d50, [](float a, float b) { return std::fabs(a - b) < 0.005F; }))
        return identity;
    const triple from = cie_through(white, bradford), to = cie_through(cie_d50, bradford);
    const matrix back = inverse(bradford);
    matrix result;
    for (size_t i = 0; i < 3; ++i) { // a row is the image of a unit vector
        // The cone responses to a unit vector are simply that row of the Bradford matrix, so no
        // multiplication is needed for this step.
        triple cone = {bradford[3 * i], bradford[3 * i + 1], bradford[3 * i + 2]};
        for (size_t k = 0; k < 3; ++k)
            cone[k] *= to[k] / from[k];
        const triple row = cie_through(cone, back);
        std::ranges::copy(row, result.begin() + static_cast<std::ptrdiff_t>(3 * i));
    }
    return result;
}

// Clips before calling the function, because the function was made for just this range. Without a
// function the clipped value is the result.
float cie_stage::operator()(size_t i, float v) const {
    v = clip(v, range[i]);
    if (!functions[i])
        return v;
    // The outcome of the call is ignored, so `out` starts with the clipped input and has a defined
    // value even if nothing is written.
    float out = v;
    static_cast<void>((*functions[i])(&v, &out));
    return out;
}

void cie_stage::run(float* v, size_t n) const {
    for (size_t i = 0; i < n; ++i)
        v[i] = (*this)(i, v[i]);
}

// Makes the missing functions, one after another. If one isn't available yet, its sampling is
// requested and that status returned at once, so the caller has to come back until it gets ok.
// Functions already made are kept between the calls. The ranges must be final by then, as they
// become the domains of the functions.
rip_status cie_stage::prepare(rip_context* ctx, std::span<const ps_value> operands) {
    for (size_t i = 0; i < 4; ++i) {
        if (procedures[i] == ps_no_value || functions[i])
            continue;
        // The operands are extra values for the procedure. TransformPQR gets the white and black
        // points this way; the other stages pass none.
        const colour_procedure wanted{procedures[i], {range[i]}, 1, 0, {operands.begin(), operands.end()}};
        functions[i] = procedure_function(ctx, wanted);
        if (!functions[i])
            return procedure_sample(ctx, wanted);
    }
    return rip_status::ok;
}

// The exchange makes a second release harmless. The functions stay, so a converter that still
// holds the data can go on converting after the dictionary has gone.
void cie_stage::release(rip_context* ctx) {
    for (ps_value& procedure : procedures)
        ps_unref(ctx, std::exchange(procedure, ps_no_value));
}

// Interpolates linearly between the 2, 4, 8 or 16 table points around the input, depending on the
// number of dimensions. Inputs run from 0 to 1 and are clamped; `out` must have room for all
// outputs of the table.
void cie_table::operator()(const float* in, float* out) const {
    size_t at = 0, steps[4];
    float share[4];
    // Runs from the last dimension to the first because the last varies fastest: its step is one
    // point, and each earlier step is longer by the size of the dimension after it.
    for (size_t i = dimensions, step = outputs; i-- > 0; step *= static_cast<size_t>(size[i])) {
        // With 5 points an input of 0.6 becomes 2.4: cell 2, with a share of 0.4 for point 3.
        const float t = std::clamp(in[i], 0.0F, 1.0F) * static_cast<float>(size[i] - 1);
        const auto cell = static_cast<int32_t>(t);
        at += static_cast<size_t>(cell) * step;
        share[i] = t - static_cast<float>(cell);
        // At the last point there is no upper neighbour. An input of 1 with 5 points gives cell 4
        // and share 0; the zero step keeps the upper corner inside the table.
        steps[i] = cell + 1 < size[i] ? step : 0;
    }
    std::fill_n(out, outputs, 0.0F);
    // Bit i of `corner` selects the upper or the lower neighbour along dimension i.
    for (size_t corner = 0; corner < size_t{1} << dimensions; ++corner) {
        // Starting at 1/255 instead of 1 also brings the bytes to 0 to 1, without another pass.
        float weight = 1.0F / 255;
        size_t entry = at;
        for (size_t i = 0; i < dimensions; ++i) {
            const bool upper = corner >> i & 1;
            weight *= upper ? share[i] : 1 - share[i];
            entry += upper ? steps[i] : 0;
        }
        if (weight > 0)
            for (size_t k = 0; k < outputs; ++k)
                out[k] += weight * static_cast<float>(entries[entry + k]);
    }
}

// The compiled form of a rendering dictionary, shared by all converters that use it. The initial
// matrices and ranges are the values for entries that the dictionary leaves out.
struct cie_rendering_data {
    matrix lmn_matrix = identity, abc_matrix = identity, pqr_matrix = identity, pqr_inverse = identity;
    cie_stage lmn, abc; // ranges are of what comes in
    // These clip what the encoding procedures return. The ranges inside `lmn` and `abc` are wider
    // and are worked out at the end of read_rendering.
    std::array<float_range, 3> lmn_range = {{{0, 1}, {0, 1}, {0, 1}}}, abc_range = lmn_range;
    cie_stage pqr; // its functions hold for the white and black points below
    triple white{}, black{};
    // The points of the colour space for which pqr.functions were made. When a colour comes from
    // other points, prepare_rendering throws the functions away.
    triple source_white{}, source_black{};
    cie_table table;
    std::vector<cie_stage> outputs; // one for each output of the table, used with its first component

    // Tables for other devices may be set, but not used.
    bool is_usable() const { return !table.dimensions || table.outputs == 3 || table.outputs == 4; }
    // Without a table the result is the three ABC values themselves.
    int32_t components() const { return table.outputs == 4 ? 4 : 3; }
    // `adapting` leads between other white and black points. Null means that those of the colour's space are the same.
    void to_device(triple xyz, const cie_stage* adapting, float* out) const;
    bool leads_to_srgb() const;
};

namespace {

// What stands behind a dictionary, of type_cie_space or type_crd. Converters keep the data when a program gives the
// dictionary another meaning.
template<class T> struct compiled_dictionary : ps_object {
    int code; // the family of a space, which may be used in several
    std::shared_ptr<T> data;
};
using cie_space = compiled_dictionary<cie_space_data>;
using cie_rendering = compiled_dictionary<cie_rendering_data>;

// The code selects which keys are read. Errors don't stop the reading, and procedures may already
// be referenced when it fails; attach gives those back.
rip_status read_space(const ps_dict* dict, int code, cie_space_data& s) {
    cie_reader reader(dict);
    const bool is_a = code == cspace_cie_a, has_table = code == cspace_cie_def || code == cspace_cie_defg;
    // The low bits of a space's code are its number of components.
    s.inputs = static_cast<size_t>(code & cspace_ncomps);
    if (is_a) {
        reader.ranges("RangeA"_n, std::span(s.abc.range).first(1));
        reader.procedures("DecodeA"_n, std::span(s.abc.procedures).first(1));
        triple a = {1, 1, 1};
        reader.numbers("MatrixA"_n, a);
        // With A as the first component and zero rows for the other two, the gray case goes
        // through the same multiplication as ABC: A times MatrixA.
        s.abc_matrix = {a[0], a[1], a[2], 0, 0, 0, 0, 0, 0};
    } else {
        reader.ranges("RangeABC"_n, std::span(s.abc.range).first(3));
        reader.procedures("DecodeABC"_n, std::span(s.abc.procedures).first(3));
        reader.numbers("MatrixABC"_n, s.abc_matrix);
    }
    if (has_table) {
        const bool four = code == cspace_cie_defg;
        reader.ranges(four ? "RangeDEFG"_n : "RangeDEF"_n, std::span(s.def.range).first(s.inputs));
        reader.procedures(four ? "DecodeDEFG"_n : "DecodeDEF"_n, std::span(s.def.procedures).first(s.inputs));
        reader.ranges(four ? "RangeHIJK"_n : "RangeHIJ"_n, std::span(s.hij).first(s.inputs));
        const ps_value table = reader.find("Table"_n);
        // Set before the checks below, since read_sizes and read_table rely on both. The array
        // holds one size for each input and then the strings, so a DEF table has 4 items and a
        // DEFG table 5.
        s.table.dimensions = s.inputs;
        s.table.outputs = 3;
        if (!ps_is_array(table))
            reader.fail(rip_status::typecheck);
        else if (table.as<ps_array>()->length != s.inputs + 1)
            reader.fail(rip_status::rangecheck);
        else if (const rip_status status = read_sizes(*table.as<ps_array>(), s.table, largest_space_table);
                 failed(status))
            reader.fail(status);
        else
            reader.fail(read_table(table.as<ps_array>()->items[s.inputs], s.table, 0));
        s.table.entries.shrink_to_fit(); // Pages may have a space for each picture.
    }
    reader.ranges("RangeLMN"_n, std::span(s.lmn.range).first(3));
    reader.procedures("DecodeLMN"_n, std::span(s.lmn.procedures).first(3));
    // Where nothing is decoded and no range was asked for, white may lie beyond 1.
    if (reader.find("RangeLMN"_n) == ps_no_value &&
        std::ranges::all_of(s.lmn.procedures, [](ps_value p) { return p == ps_no_value; }))
        s.lmn.range.fill({-8, 8});
    reader.numbers("MatrixLMN"_n, s.lmn_matrix);
    reader.numbers("WhitePoint"_n, s.white, true);
    reader.numbers("BlackPoint"_n, s.black);
    return reader.status;
}

// The overloads let the templates below work for both kinds of data. A new stage with procedures
// must be added to its list, or its references are never given back.
void release_procedures(rip_context* ctx, cie_space_data& s) {
    for (cie_stage* stage : {&s.def, &s.abc, &s.lmn})
        stage->release(ctx);
}
void release_procedures(rip_context* ctx, cie_rendering_data& r) {
    for (cie_stage* stage : {&r.lmn, &r.abc, &r.pqr})
        stage->release(ctx);
    for (cie_stage& stage : r.outputs)
        stage.release(ctx);
}

// Puts what was read from the dictionary behind it, unless reading has failed.
template<class T>
rip_status attach(rip_context* ctx, ps_dict* dict, ps_type type, int code, const std::shared_ptr<T>& data,
                  rip_status status) {
    using record = compiled_dictionary<T>;
    // The record gets the dictionary's own global attribute. After a read error nothing is
    // allocated, and null then stands for both kinds of failure.
    auto* object = failed(status)
                       ? nullptr
                       : static_cast<record*>(vm_alloc(ctx, type, sizeof(record), dict->attributes & attr_global));
    if (!object) {
        // The data took its references while being read. No record will release them now, so it
        // has to happen here.
        release_procedures(ctx, *data);
        return failed(status) ? status : rip_status::VMerror;
    }
    object->code = code;
    // The allocated memory holds no shared_ptr yet. An assignment would first try to let go of
    // whatever bytes lie there, so the pointer is constructed in place, and release_compiled
    // destroys it by hand.
    std::construct_at(&object->data, data);
    // Replaces an earlier meaning of the dictionary. Converters that share the old data keep it
    // alive.
    ps_unref(ctx, std::exchange(dict->represents, object));
    return rip_status::ok;
}

template<class T> bool release_compiled(rip_context* ctx, ps_object* object) {
    auto* compiled = static_cast<compiled_dictionary<T>*>(object);
    release_procedures(ctx, *compiled->data);
    std::destroy_at(&compiled->data);
    return true;
}

// The box around the image of a box under a matrix.
void range_through(const matrix& m, std::span<const float_range> in, std::array<float_range, 4>& out) {
    for (size_t k = 0; k < 3; ++k) {
        float lo = 0, hi = 0;
        for (size_t i = 0; i < 3; ++i) {
            // A negative factor swaps the ends, hence the min and max. A range of -0.5 to 2 with
            // factor -1 gives 0.5 and -2, so lo falls by 2 and hi rises by 0.5.
            const float a = in[i].lo * m[3 * i + k], b = in[i].hi * m[3 * i + k];
            lo += std::min(a, b);
            hi += std::max(a, b);
        }
        out[k] = {lo, hi};
    }
}

// An unsupported type returns before any procedure is referenced. After that all entries are read
// and the first error is reported.
rip_status read_rendering(const ps_dict* dict, cie_rendering_data& r) {
    cie_reader reader(dict);
    if (const ps_value type = reader.find("ColorRenderingType"_n); !type.is_int() || type.integer() != 1)
        return rip_status::typecheck;
    reader.numbers("MatrixLMN"_n, r.lmn_matrix);
    reader.procedures("EncodeLMN"_n, std::span(r.lmn.procedures).first(3));
    reader.ranges("RangeLMN"_n, r.lmn_range);
    reader.numbers("MatrixABC"_n, r.abc_matrix);
    reader.procedures("EncodeABC"_n, std::span(r.abc.procedures).first(3));
    reader.ranges("RangeABC"_n, r.abc_range);
    reader.numbers("WhitePoint"_n, r.white, true);
    reader.numbers("BlackPoint"_n, r.black);
    reader.numbers("MatrixPQR"_n, r.pqr_matrix);
    reader.procedures("TransformPQR"_n, std::span(r.pqr.procedures).first(3), true);
    reader.ranges("RangePQR"_n, std::span(r.pqr.range).first(3));
    r.pqr_inverse = inverse(r.pqr_matrix);
    // Adapted colours have to come back from PQR to XYZ, which a singular matrix can't do.
    if (!std::ranges::all_of(r.pqr_inverse, [](float v) { return std::isfinite(v); }))
        reader.fail(rip_status::undefinedresult);
    if (const ps_value table = reader.find("RenderTable"_n); table != ps_no_value) {
        const auto* items = ps_is_array(table) ? table.as<ps_array>() : nullptr;
        int32_t outputs = 0;
        // A render table has three sizes, the array of strings, the number of outputs and then one
        // procedure for each output: 9 items for 4 outputs. Negative counts are refused before the
        // cast to unsigned.
        if (!items || items->length < 5 || !ps_get_int(items->items[4], &outputs) || outputs < 0 ||
            items->length != static_cast<uint32_t>(outputs) + 5) {
            reader.fail(rip_status::typecheck);
        } else {
            r.table.dimensions = 3;
            r.table.outputs = static_cast<size_t>(outputs);
            if (const rip_status status = read_sizes(*items, r.table, largest_render_table); failed(status))
                reader.fail(status);
            else
                reader.fail(read_table(items->items[3], r.table, 0));
            // The count was compared with the array's real length above, so a huge number in the
            // dictionary can't ask for a huge vector.
            r.outputs.resize(r.table.outputs);
            for (size_t i = 0; i < r.outputs.size(); ++i)
                if (const ps_value t = items->items[5 + i]; t.is_object() && ps_is_procedure(t)) {
                    if (!ps_is_array(t) || t.as<ps_array>()->length)
                        r.outputs[i].procedures[0] = ps_ref(t);
                } else {
                    reader.fail(rip_status::typecheck);
                }
        }
    }
    // What may reach the encoding procedures: they are told more than the ranges, which clip what they return.
    const std::array<float_range, 3> xyz = {{{-0.5F, 2}, {-0.5F, 2}, {-0.5F, 2}}};
    range_through(r.lmn_matrix, xyz, r.lmn.range);
    // Uses lmn_range and not the range of `lmn`, because to_device clips to it before the ABC
    // matrix. RangeLMN must have been read by now.
    range_through(r.abc_matrix, r.lmn_range, r.abc.range);
    return reader.status;
}

// The dictionary's compiled form, made when it is first needed.
rip_status compiled_space(rip_context* ctx, ps_value space, int code, std::shared_ptr<cie_space_data>& data) {
    // The space may be wrapped in others, while the compiled form belongs to the dictionary of the
    // CIE space inside.
    const ps_value found = cie_find_space(space);
    if (found == ps_no_value || found.as<ps_array>()->length < 2 || !ps_is_dict(found.as<ps_array>()->items[1]))
        return rip_status::typecheck;
    auto* dict = found.as<ps_array>()->items[1].as<ps_dict>();
    // A dictionary can represent other things too, so the type must be tested before the cast.
    if (dict->represents && dict->represents->type == type_cie_space) {
        const auto* known = static_cast<cie_space*>(dict->represents);
        data = known->data;
        // Another family reads other keys from the same dictionary. The data is then compiled anew
        // and takes the place of the old record.
        if (known->code == code)
            return rip_status::ok;
    }
    data = std::make_shared<cie_space_data>();
    return attach(ctx, dict, type_cie_space, code, data, read_space(dict, code, *data));
}

int code_of(ps_value cie_array) { return cspace_classify(nullptr, cie_array); }

} // namespace

bool cie_space_release(rip_context* ctx, ps_object* object) { return release_compiled<cie_space_data>(ctx, object); }
bool cie_rendering_release(rip_context* ctx, ps_object* object) {
    return release_compiled<cie_rendering_data>(ctx, object);
}

// Goes down through wrapping spaces to the CIE space beneath, or returns ps_no_value. The code of
// the innermost array must be above 0 before its bits are tested, because a negative code would
// have many of them set.
ps_value cie_find_space(ps_value space) {
    constexpr int deepest = 3; // beneath Pattern, Indexed and Separation
    // Three steps down and a last look are enough for Pattern over Indexed over Separation over a
    // CIE space. The limit also ends the walk through an array that contains itself.
    for (int depth = 0; depth <= deepest && ps_is_array(space) && space.as<ps_array>()->length > 1; ++depth) {
        const ps_array* items = space.as<ps_array>();
        const ps_value family = items->items[0].literal();
        if (family == "Indexed"_n || family == "Pattern"_n)
            space = items->items[1];
        else if ((family == "Separation"_n || family == "DeviceN"_n) && items->length > 2)
            space = items->items[2];
        else
            return code_of(space) > 0 && code_of(space) & cspace_cie ? space : ps_no_value;
    }
    return ps_no_value;
}

// Compiling is the check. The result stays behind the dictionary, so the first colour needn't read
// it again. No procedure is run yet.
rip_status cie_check_space(rip_context* ctx, ps_value space, int code) {
    std::shared_ptr<cie_space_data> data;
    return compiled_space(ctx, space, code, data);
}

// Unlike a space, a rendering dictionary is compiled afresh on each call, even when it already has
// a compiled form.
rip_status cie_check_rendering(rip_context* ctx, ps_dict* dict) {
    const auto data = std::make_shared<cie_rendering_data>();
    return attach(ctx, dict, type_crd, 0, data, read_rendering(dict, *data));
}

// `ranges` holds pairs of lower and upper bounds. They start as 0 to 1, and that is also the
// answer when the space can't be compiled.
void colour_component_ranges(rip_context* ctx, const colour_record& colour, std::span<float> ranges) {
    for (size_t i = 0; i < ranges.size(); ++i)
        ranges[i] = i % 2 ? 1 : 0;
    // The values of Separation and DeviceN colours are tints, whatever the space beneath them is.
    if (!(colour.flags & cspace_cie) || colour.flags & (cspace_separation | cspace_devicen))
        return;
    // In PostScript, the bytes of an Indexed space's lookup stand for 0 to 1 in every space.
    if (colour.flags & cspace_indexed && !(ctx->gs->state_flags & state_document_content))
        return;
    std::shared_ptr<cie_space_data> data;
    if (failed(compiled_space(ctx, colour.space, static_cast<int>(colour.flags & cspace_final), data)))
        return;
    for (size_t i = 0; i < std::min(data->inputs, ranges.size() / 2); ++i) {
        ranges[2 * i] = data->first().range[i].lo;
        ranges[2 * i + 1] = data->first().range[i].hi;
    }
}

// ----- from values to the device

triple cie_space_data::to_xyz(const float* values) const {
    // Components that the space doesn't have stay 0.
    float v[4] = {};
    std::copy_n(values, inputs, v);
    if (table.dimensions) {
        def.run(v, inputs);
        // Brings the decoded values to the 0 to 1 that the table takes: 25 in a range of 0 to 100
        // becomes 0.25. Values outside the range are clamped by the table, and an empty range
        // gives 0 instead of a division by zero.
        for (size_t i = 0; i < inputs; ++i)
            v[i] = hij[i].hi > hij[i].lo ? (v[i] - hij[i].lo) / (hij[i].hi - hij[i].lo) : 0;
        float out[4];
        table(v, out);
        // Table outputs of 0 to 1 are spread over the ABC range. With a range of -1 to 1 the byte
        // 51 is 0.2 and becomes -0.6.
        for (size_t i = 0; i < 3; ++i)
            v[i] = abc.range[i].lo + out[i] * (abc.range[i].hi - abc.range[i].lo);
    }
    abc.run(v, inputs == 1 ? 1 : 3);
    triple lmn_values = cie_through({v[0], v[1], v[2]}, abc_matrix);
    lmn.run(lmn_values.data(), 3);
    return cie_through(lmn_values, lmn_matrix);
}

// Takes XYZ through adaptation, the LMN and ABC encodings and the table if there is one. `out`
// needs room for four values, and is_usable must hold, since the table writes as many as it has
// outputs.
void cie_rendering_data::to_device(triple xyz, const cie_stage* adapting, float* out) const {
    if (adapting) {
        triple cone = cie_through(xyz, pqr_matrix);
        adapting->run(cone.data(), 3);
        xyz = cie_through(cone, pqr_inverse);
    }
    triple v = cie_through(xyz, lmn_matrix);
    lmn.run(v.data(), 3);
    // A second clip: the stage limited what went into the procedures, this limits what they
    // returned.
    for (size_t i = 0; i < 3; ++i)
        v[i] = clip(v[i], lmn_range[i]);
    v = cie_through(v, abc_matrix);
    abc.run(v.data(), 3);
    for (size_t i = 0; i < 3; ++i)
        v[i] = clip(v[i], abc_range[i]);
    if (!table.dimensions) {
        std::ranges::copy(v, out);
        return;
    }
    for (size_t i = 0; i < 3; ++i)
        v[i] = abc_range[i].hi > abc_range[i].lo ? (v[i] - abc_range[i].lo) / (abc_range[i].hi - abc_range[i].lo) : 0;
    table(v.data(), out);
    // Each output has a stage of its own, of which component 0 is used.
    for (size_t i = 0; i < outputs.size(); ++i)
        out[i] = outputs[i](0, out[i]);
}

// Some colours tell.
bool cie_rendering_data::leads_to_srgb() const {
    // Takes linear sRGB to XYZ, with a row for each of red, green and blue.
    constexpr matrix to_xyz = {0.4124F, 0.2126F, 0.0193F, 0.3576F, 0.7152F, 0.1192F, 0.1805F, 0.0722F, 0.9505F};
    // White alone would fit many dictionaries. The second colour has three different levels, so a
    // swapped channel or another curve shows up: linear 0.2140 must come out as about 0.5.
    constexpr triple linear[] = {{1, 1, 1}, {0.2140F, 0.0513F, 0.6038F}}, encoded[] = {{1, 1, 1}, {0.5F, 0.25F, 0.8F}};
    for (size_t i = 0; i < std::size(linear); ++i) {
        float out[4];
        // The functions must have been made before this, or the encoding curves would be missing
        // from the result. No adaptation is applied, so the dictionary sees the XYZ as it is.
        to_device(cie_through(linear[i], to_xyz), nullptr, out);
        if (!std::equal(out, out + 3, encoded[i].begin(), [](float a, float b) { return std::fabs(a - b) < 0.01F; }))
            return false;
    }
    return table.outputs != 4;
}

namespace {

// The arrays that TransformPQR procedures find: a point as X Y Z P Q R.
ps_value point_array(rip_context* ctx, const triple& xyz, const matrix& to_pqr) {
    // Returns an array whose reference belongs to the caller, or an error as a value.
    ps_array* array = ps_array_new(ctx, 6, 0);
    if (!array)
        return rip_status::VMerror;
    const triple pqr = cie_through(xyz, to_pqr);
    for (size_t i = 0; i < 3; ++i) {
        array->items[i] = ps_value::of_real(xyz[i]);
        array->items[3 + i] = ps_value::of_real(pqr[i]);
    }
    return array;
}

// Works on data shared by all users of the dictionary. The LMN, ABC and output functions hold for
// every colour space, but those of TransformPQR depend on the white and black points of `s`.
rip_status prepare_rendering(rip_context* ctx, cie_rendering_data& r, const cie_space_data& s) {
    for (cie_stage* stage : {&r.lmn, &r.abc})
        if (const rip_status status = stage->prepare(ctx); status != rip_status::ok)
            return status;
    for (cie_stage& stage : r.outputs)
        if (const rip_status status = stage.prepare(ctx); status != rip_status::ok)
            return status;
    // Equal points need no adaptation, so TransformPQR isn't sampled at all.
    if (s.white == r.white && s.black == r.black)
        return rip_status::ok;
    if (r.source_white != s.white || r.source_black != s.black) {
        // Without this, prepare would find functions in place and keep those for the previous
        // points.
        r.pqr.functions = {};
        r.source_white = s.white;
        r.source_black = s.black;
    }
    // A component without a procedure needs no function. When all three are ready, the four arrays
    // aren't built.
    const auto is_ready = [&r](size_t i) { return r.pqr.procedures[i] == ps_no_value || r.pqr.functions[i]; };
    if (is_ready(0) && is_ready(1) && is_ready(2))
        return rip_status::ok;
    ps_value points[4];
    // The procedures expect this order: source white, source black, then white and black of the
    // rendering dictionary.
    const triple* const given[] = {&s.white, &s.black, &r.white, &r.black};
    rip_status status = rip_status::ok;
    for (size_t i = 0; i < 4; ++i) {
        points[i] = point_array(ctx, *given[i], r.pqr_matrix);
        // The error is moved out and a plain status left in its place, so the loop below can drop
        // all four points alike.
        if (points[i].is_error())
            status = std::exchange(points[i], rip_status::ok).status();
    }
    if (status == rip_status::ok)
        status = r.pqr.prepare(ctx, points);
    for (const ps_value point : points)
        ps_unref(ctx, point);
    return status;
}

} // namespace

// `data` is set before the stages are prepared. It may therefore be filled although the status is
// `again`, and mustn't be used for converting until ok comes back.
rip_status cie_prepare_space(rip_context* ctx, ps_value space, int code, std::shared_ptr<const cie_space_data>& data) {
    std::shared_ptr<cie_space_data> s;
    if (const rip_status status = compiled_space(ctx, space, code, s); failed(status))
        return status;
    data = s;
    for (cie_stage* stage : {&s->def, &s->abc, &s->lmn})
        if (const rip_status status = stage->prepare(ctx); status != rip_status::ok)
            return status;
    return rip_status::ok;
}

// Chooses between two routes. If an XYZ profile is on offer, colours are only adapted to D50 and
// handed over as XYZ; otherwise the current rendering dictionary takes them to device components.
// After `again` the converter is unfinished and has to be prepared once more.
rip_status cie_converter::prepare(rip_context* ctx, ps_value given, int code) {
    if (const rip_status status = cie_prepare_space(ctx, given, code, space); status != rip_status::ok)
        return status;

    profile_query xyz{0, 0, -1};
    if (const rip_status status = dev_ask<control::xyz_profile>(ctx, xyz); failed(status))
        return status;
    profile = xyz.index;
    components = 3;
    // Cleared because a converter may be prepared repeatedly, and the call operator picks its
    // route by this pointer.
    rendering = nullptr;
    if (profile > 0) {
        const ps_value intent =
            ctx->gs->rendering_intent ? ctx->gs->rendering_intent : ctx->params.default_rendering_intent;
        // Absolute colorimetric keeps the colours as measured, so the white of the space isn't
        // moved to D50.
        adaptation = intent == "AbsoluteColorimetric"_n ? identity : cie_adaptation_from(space->white);
        return rip_status::ok;
    }
    const ps_value dict = ctx->gs->colour_rendering;
    if (!ps_is_dict(dict))
        return rip_status::undefined;
    if (const ps_object* known = dict.as<ps_dict>()->represents; !known || known->type != type_crd)
        if (const rip_status status = cie_check_rendering(ctx, dict.as<ps_dict>()); failed(status))
            return status;
    // Read after the check above, which may have just put the record there. The shared pointer
    // keeps the data when the dictionary gets another meaning.
    const std::shared_ptr<cie_rendering_data> r = static_cast<cie_rendering*>(dict.as<ps_dict>()->represents)->data;
    // Converted colours are written into four floats, so a table with more outputs must be stopped
    // here.
    if (!r->is_usable())
        return rip_status::rangecheck;
    rendering = r;
    components = r->components();
    if (const rip_status status = prepare_rendering(ctx, *r, *space); status != rip_status::ok)
        return status;
    // The next colour may have another white point.
    adapting = space->white == r->white && space->black == r->black ? nullptr : std::make_shared<cie_stage>(r->pqr);
    // A page with profiles converts sRGB. Any other rendering dictionary is taken to know the page's own colours.
    if (xyz.family && r->leads_to_srgb()) {
        const std::span<const uint8_t> data = cms_srgb_data();
        icc_registration srgb{data.data(), static_cast<int32_t>(data.size()), cspace_rgb, -1};
        RETURN_IF_FAILED(dev_ask<control::icc_register>(ctx, srgb));
        profile = srgb.index;
    }
    return rip_status::ok;
}

void cie_converter::clamp(std::span<const float> values, float* clamped) const {
    for (size_t i = 0; i < space->inputs; ++i) {
        const float_range& range = space->first().range[i];
        clamped[i] = std::clamp(i < values.size() ? values[i] : 0, range.lo, range.hi);
    }
}

void cie_converter::operator()(const float* values, float* out) const {
    const triple xyz = space->to_xyz(values);
    if (rendering) {
        rendering->to_device(xyz, adapting.get(), out);
        return;
    }
    // Halving leaves room for values above 1: a white with Y = 1 is passed on as 0.5.
    const triple adapted = cie_through(xyz, adaptation);
    for (size_t i = 0; i < 3; ++i)
        out[i] = std::max(adapted[i] / 2, 0.0F); // profiles hold values up to nearly 2
}

namespace {

// Returns bytes that are the same only for equal spaces, or none when a procedure can't be compared.
std::string bytes_of_calibrated(const cie_space_data& space, const cie_stage& curves) {
    // The bytes serve as the key of the profile cached in cie_register_profile, so everything that
    // shapes the profile has to go in.
    std::string bytes;
    const auto add = [&bytes](std::span<const std::byte> more) {
        bytes.append(reinterpret_cast<const char*>(more.data()), more.size());
    };
    add(std::as_bytes(std::span(curves.range)));
    add(std::as_bytes(std::span(space.lmn_matrix)));
    add(std::as_bytes(std::span(space.white)));
    for (size_t i = 0; i < space.inputs; ++i) {
        const function* curve = curves.functions[i].get();
        const std::span<const std::byte> program = curve ? curve->program() : std::span<const std::byte>();
        // A function that can't show its program might differ from another without notice. The
        // empty result makes the caller build the profile again.
        if (curve && program.empty())
            return {};
        // The length in front keeps neighbouring programs apart: "ab" and "c" would otherwise give
        // the same bytes as "a" and "bc". A component without a function adds a length of 0.
        bytes += std::to_string(program.size()) + ' ';
        add(program);
        if (curve) { // The same program may be clipped in other ways.
            add(std::as_bytes(std::span(curve->domain)));
            add(std::as_bytes(std::span(curve->range)));
        }
    }
    return bytes;
}

// Describes the space by one curve for each component, sampled from 0 to 1 with both ends
// included, and by the XYZ of each component alone.
std::vector<uint8_t> profile_of_calibrated(const cie_space_data& space, const cie_stage& curves) {
    constexpr size_t samples = 1024;
    cms_calibrated_space calibrated;
    for (size_t i = 0; i < space.inputs; ++i) {
        std::vector<float>& curve = calibrated.curves.emplace_back(samples);
        for (size_t k = 0; k < samples; ++k)
            curve[k] = curves(i, static_cast<float>(k) / (samples - 1));
    }
    // The colorants are moved to D50, so the white of the space becomes the white of the profile.
    const cie_matrix adaptation = cie_adaptation_from(space.white);
    for (size_t i = 0; i < 3; ++i) {
        const float* row = &space.lmn_matrix[3 * i];
        calibrated.colorants[i] = cie_through({row[0], row[1], row[2]}, adaptation);
    }
    return cms_calibrated_data(calibrated);
}

} // namespace

// Leaves `profile` alone and still returns ok when the space is too complex or no profile results,
// so callers must give it a starting value. `again` is passed on while procedures are being
// sampled.
rip_status cie_register_profile(rip_context* ctx, ps_value given, int code, int32_t& profile) {
    std::shared_ptr<const cie_space_data> space;
    if (const rip_status status = cie_prepare_space(ctx, given, code, space); status != rip_status::ok)
        return status;
    const bool is_gray = space->inputs == 1;
    const auto has_procedure = [](ps_value p) { return p != ps_no_value; };
    // Either the first stage decodes the components or the second does, and nothing mixes them in between.
    const cie_stage &curves = is_gray ? space->abc : space->lmn, &other = is_gray ? space->lmn : space->abc;
    const cie_matrix& other_matrix = is_gray ? space->lmn_matrix : space->abc_matrix;
    if ((!is_gray && space->inputs != 3) || space->table.dimensions || other_matrix != cie_identity ||
        std::ranges::any_of(other.procedures, has_procedure))
        return rip_status::ok;

    // Room for one profile, kept in the context with its key. Repeated use of the same space skips
    // the sampling of the curves.
    std::vector<uint8_t>& data = ctx->colour->calibrated_profile;
    // The test for empty bytes matters: two spaces that can't be compared would both have an empty
    // key and pass for equal.
    if (std::string bytes = bytes_of_calibrated(*space, curves);
        bytes.empty() || bytes != ctx->colour->calibrated_space) {
        data = profile_of_calibrated(*space, curves);
        ctx->colour->calibrated_space = std::move(bytes);
    }
    if (data.empty())
        return rip_status::ok;
    icc_registration request{data.data(), static_cast<int32_t>(data.size()), static_cast<int32_t>(space->inputs), -1};
    RETURN_IF_FAILED(accepted(dev_ask<control::icc_register>(ctx, request)));
    if (request.index > 0)
        profile = request.index;
    return rip_status::ok;
}

// ----- the levels of one colour

namespace {

// Goes on when the procedures have been sampled.
struct cie_frame {
    // The record is only pointed to and must outlive the frame. The values are copied, as the
    // caller's span may be gone when the frame runs.
    colour_record* colour;
    ps_holder space;
    float values[4];
    int32_t count, code;
    bool overprint, overprint_mode, done;

    ps_value run(cont_frame& frame) {
        // The first visit renders the colour and a later one just ends the frame. If another
        // procedure has to be sampled, rendering inserts a new frame of its own.
        if (std::exchange(done, true))
            return rip_status::ok;
        return cie_colour_render(frame.ctx, *colour, {values, static_cast<size_t>(count)}, code, space, overprint,
                                 overprint_mode);
    }
};

} // namespace

// Converts one colour and stores its levels. When sampling is needed, the arguments are saved in a
// frame that repeats the call, and `again` is returned. At most four values may be given, because
// that is the room in the frame.
rip_status cie_colour_render(rip_context* ctx, colour_record& colour, std::span<const float> values, int code,
                             ps_value space, bool overprint, bool overprint_mode) {
    cie_converter convert;
    const rip_status status = convert.prepare(ctx, space, code);
    if (status == rip_status::again) {
        auto* later = ps_insert_frame<cie_frame>(ctx, 0, "@ciemap"_n);
        if (!later)
            return rip_status::execstackoverflow;
        later->colour = &colour;
        later->space = ps_share(ctx, space);
        later->count = static_cast<int32_t>(values.size());
        std::ranges::copy(values, later->values);
        later->code = code;
        later->overprint = overprint;
        later->overprint_mode = overprint_mode;
        return status;
    }
    if (failed(status))
        return status;

    float v[4] = {}, out[4];
    convert.clamp(values, v);
    // For the excluded spaces, `values` belong to the space beneath, not to the colour as it was
    // set, so colour.values isn't touched.
    if (!(colour.flags & (cspace_separation | cspace_indexed | cspace_devicen)))
        std::copy_n(v, 4, colour.values);
    convert(v, out);
    // Four components are amounts of ink while levels count light, so they are turned round.
    for (int32_t i = 0; i < convert.components; ++i)
        colour.levels[i] =
            convert.components == 4 ? static_cast<uint16_t>(level_full_light - level_of(out[i])) : level_of(out[i]);
    colour.icc_index = convert.profile;
    // The component count in the flags is replaced by the number of levels just written. A gray
    // CIE colour with one input may have three of them.
    return colour_derive_levels(ctx, colour,
                                (colour.flags & ~uint32_t{cspace_ncomps}) | static_cast<uint32_t>(convert.components),
                                overprint, overprint_mode);
}

} // namespace rip
