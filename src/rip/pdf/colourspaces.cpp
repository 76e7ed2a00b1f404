// PDF colour spaces as those of the engine's PostScript colour machinery.
//
// A space that a registered ICC profile describes is kept as [/ICCBased profile space]: the number under which the
// device knows the profile, and the space that stands for it.
#include "rip/colour/ciespace.h"
#include "rip/colour/cms.h"
#include "rip/colour/colour.h"
#include "rip/graphics/device.h"
#include "rip/kernel/numbers.h"
#include "rip/kernel/vm.h"
#include "rip/pdf/operators.h"

#include <algorithm>
#include <array>
#include <utility>

namespace rip {
namespace {

// The order is that of state.default_spaces and default_names. It also lets half the number of
// components serve as index: 1, 3 and 4 give 0, 1 and 2.
constexpr std::array<ps_value, 3> device_spaces = {"DeviceGray"_n, "DeviceRGB"_n, "DeviceCMYK"_n};
constexpr std::array<ps_value, 3> default_names = {"DefaultGray"_n, "DefaultRGB"_n, "DefaultCMYK"_n};
constexpr int deepest_space = 8; // Spaces that are nested deeper form a circle.

// Finds plain names only: an array such as [/DeviceRGB] gives -1 and has to go through family_of
// or the translator.
int device_kind(ps_value space) {
    const auto* found = std::find(device_spaces.begin(), device_spaces.end(), space);
    return found == device_spaces.end() ? -1 : static_cast<int>(found - device_spaces.begin());
}

// A space that isn't an array is its own family, and an empty array has none. The result is
// borrowed from the array.
ps_value family_of(ps_value space) {
    if (!ps_is_array(space))
        return space;
    const auto* array = space.as<ps_array>();
    return array->length ? array->items[0] : ps_no_value;
}

// The integer tells the engine's form from that of the file, where a stream follows the family's
// name.
bool is_icc_triple(ps_value space) {
    return ps_is_array(space) && space.as<ps_array>()->length == 3 && family_of(space) == "ICCBased"_n &&
           space.as<ps_array>()->items[1].is_int();
}

// A new array of these items; takes over their references, also when it fails.
ps_value make_array(rip_context* ctx, std::initializer_list<ps_value> items, uint32_t attributes = 0) {
    ps_array* array = ps_array_new(ctx, items.size(), ctx->vm_mode);
    if (!array) {
        // Dropping the items here lets callers release their holders straight into the list,
        // without cleaning up when memory runs out.
        for (ps_value item : items)
            ps_unref(ctx, item);
        return rip_status::VMerror;
    }
    // The references move into the array with the values, so none is counted again.
    std::copy(items.begin(), items.end(), array->items);
    array->attributes |= attributes;
    return array;
}
ps_value make_procedure(rip_context* ctx, std::initializer_list<ps_value> items) {
    return make_array(ctx, items, attr_exec | attr_procedure);
}

// The caller's reference to `value` goes to the dictionary, which is why borrowed values are
// passed through ps_ref.
bool put(rip_context* ctx, ps_dict* dict, ps_value key, ps_value value) {
    return !failed(ps_dict_give(ctx, dict, key, value));
}

// The number of components of a colour in an engine space; 0 if there is no such space.
int64_t component_count(rip_context* ctx, ps_value space) {
    const int code = cspace_classify(ctx, space);
    if (code <= 0)
        return 0;
    // A colour is a single index or a single tint here, whatever number of components the space
    // beneath has.
    if (code & (cspace_indexed | cspace_separation))
        return 1;
    // A DeviceN space has one component for each name, so five inks give 5. For the rest, the
    // number is kept in the code itself.
    return code & cspace_devicen ? space.as<ps_array>()->items[1].as<ps_array>()->length : code & cspace_ncomps;
}

// Turns one colour space of the file into the engine's form, calling itself for the spaces within.
// `profile` and `depth` carry over through these calls, so every space that is translated for
// itself needs a translator of its own.
class translator {
public:
    translator(rip_context* ctx, pdf_exec_state& state) : ctx(ctx), state(state), doc(state.document) {}

    // The number of the profile of an ICC-based space that was met, or -2 if that profile isn't registered.
    int32_t profile = -1;

    // Returns a new reference, or an error. The given array stays as it is.
    ps_value translate(ps_value space) {
        // Names are refused here. Where they may stand for a space, inner() and icc_based() take
        // care of them before they call this.
        if (!ps_is_array(space))
            return rip_status::typecheck;
        if (++depth > deepest_space)
            return rip_status::rangecheck;
        const ps_value result = by_family(space.as<ps_array>());
        --depth;
        return result;
    }

private:
    // Gives an owned value, or ps_no_value beyond the end of the array, so callers can ask for
    // items that a damaged array lacks.
    ps_value item(const ps_array* array, uint32_t index) {
        return index < array->length ? pdf_resolve(ctx, doc, array->items[index]) : ps_no_value;
    }

    // Reads a space within another one, where names stay names.
    ps_value inner(const ps_array* array, uint32_t index) {
        ps_holder space(ctx, item(array, index));
        // Short names such as those of inline images are written out only when the document is
        // repaired. The default spaces aren't applied here: that is the task of apply_defaults.
        if (space.get().is_name())
            return ctx->params.repair_broken_pdf ? pdf_colorspace_name_expand(ctx, space.get()) : space.get();
        ps_holder result(ctx, translate(space.get()));
        return result.get().is_error() || family_of(result).is_name() ? result.release() : rip_status::typecheck;
    }

    ps_value by_family(const ps_array* array) {
        const ps_holder family(ctx, item(array, 0));
        const ps_value f = family.get();
        if (f == "I"_n || f == "Interpolate"_n || f == "Indexed"_n)
            return indexed(array);
        // An array that holds nothing but a device space's name becomes the name.
        if (device_kind(f) >= 0)
            return f;
        if (f == "Pattern"_n) {
            // Without a second item, the patterns bring their own colours. With one, it is the
            // space for the colour of uncoloured patterns.
            if (array->length < 2)
                return f;
            const ps_value base = inner(array, 1);
            return base.is_error() ? base : make_array(ctx, {f, base});
        }
        if (f == "CalGray"_n)
            return cal_gray(array);
        if (f == "CalRGB"_n)
            return cal_rgb(array);
        if (f == "Lab"_n)
            return lab(array);
        if (f == "ICCBased"_n)
            return icc_based(array);
        if (f == "Separation"_n || f == "DeviceN"_n)
            return separation(array, f);
        // These are the engine's own families already, so the array is shared and not copied.
        if (f == "CIEBasedA"_n || f == "CIEBasedABC"_n || f == "CIEBasedDEF"_n || f == "CIEBasedDEFG"_n)
            return ps_ref(ps_value(array));
        if (f == "CalCMYK"_n) // The standard took this space back: it is read as that of the device.
            return "DeviceCMYK"_n;
        return rip_status::undefined;
    }

    // ----- Indexed

    ps_value indexed(const ps_array* array) {
        if (array->length < 4)
            return rip_status::rangecheck;
        ps_holder base(ctx, inner(array, 1));
        if (base.get().is_error())
            return base.get();
        const ps_holder highest(ctx, item(array, 2));
        int32_t hival; // Some writers give all their numbers as reals.
        if (!ps_get_int(highest.get(), &hival))
            return rip_status::typecheck;
        // The lookup has at most 256 entries. The clamp also keeps the size of the table, which is
        // computed from this number, small and positive.
        hival = std::clamp(hival, 0, 255);
        const int64_t n = component_count(ctx, base.get());
        ps_holder lookup(ctx, item(array, 3));
        if (lookup.get() == ps_no_value || lookup.get().is_null())
            return rip_status::undefined;
        if (pdf_is_stream(lookup.get()) || ps_is_string(lookup.get())) {
            // Every entry has one byte for each component of the base: an RGB base with a highest
            // index of 255 needs 3 * 256 = 768 bytes.
            const ps_value table = whole_table(lookup.get(), static_cast<size_t>(n * (hival + 1)));
            if (table.is_error())
                return table;
            return make_array(ctx, {"Indexed"_n, base.release(), ps_value::of_int(hival), table});
        }
        // A lookup that is neither a string nor a stream is handed on as it is, as PostScript also
        // allows a procedure here.
        return make_array(ctx, {"Indexed"_n, base.release(), ps_value::of_int(hival), lookup.release()});
    }

    // Entries that are missing are 0.
    ps_value whole_table(ps_value lookup, size_t size) {
        // A stream is asked for no more bytes than the table needs. A string just gets another
        // reference.
        ps_holder data(ctx, ps_is_string(lookup) ? ps_ref(lookup)
                                                 : pdf_stream_read_all(ctx, doc, lookup.as<pdf_stream>(),
                                                                       static_cast<int64_t>(size), ctx->vm_mode));
        if (!ps_is_string(data.get()))
            return data.get();
        const std::string_view text = data.get().as<ps_string>()->text();
        // Data of the right length is used without a copy. Otherwise a new table is filled: if 768
        // bytes are needed and 700 given, the last 68 are 0, and surplus bytes are left out.
        if (text.size() == size)
            return data.release();
        ps_string* table = ps_string_new(ctx, size, ctx->vm_mode);
        if (!table)
            return rip_status::VMerror;
        std::fill_n(table->bytes, size, uint8_t{0});
        std::copy_n(text.begin(), std::min(size, text.size()), table->bytes);
        return table;
    }

    // ----- CIE-based

    // Reads the numbers of an entry that the space may do without. In a document that is repaired, damaged ones count
    // as absent.
    rip_status optional_numbers(const ps_dict* from, ps_value key, std::span<float> numbers, bool& found) {
        const ps_holder given(ctx, pdf_dict_get_resolved(ctx, doc, from, key));
        const bool absent = given.get() == ps_no_value || given.get().is_null();
        // `numbers` may be read only if `found` is true, because ok is also returned for an entry
        // that is absent or was passed over.
        found = !absent && pdf_get_numbers(ctx, doc, given.get(), numbers);
        return found || absent || ctx->params.repair_broken_pdf ? rip_status::ok : rip_status::typecheck;
    }

    // A dictionary for the space, with white and black point. Null with the error in `status`. `usual_white` takes the
    // place of a white point that is missing or can't be.
    ps_owner<ps_dict*> cie_dict(ps_value parameters, rip_status& status, const cie_triple* usual_white = nullptr) {
        // Set in advance for the early returns below. The status has a meaning only if the result
        // is null: on success it still says VMerror, so callers test the dictionary first.
        status = rip_status::typecheck;
        if (!ps_is_dict(parameters))
            return {};
        const auto* given = parameters.as<ps_dict>();
        const ps_holder white(ctx, pdf_dict_get_resolved(ctx, doc, given, "WhitePoint"_n));
        float xyz[3], black_xyz[3];
        bool has_black;
        if (status = optional_numbers(given, "BlackPoint"_n, black_xyz, has_black); failed(status))
            return {};
        // Reading the black point has set the status to ok, which mustn't go out with a null
        // result.
        status = rip_status::typecheck;
        // All three numbers have to be above 0, which also makes the division by the second one
        // possible.
        const bool is_sound = ps_is_array(white.get()) && white.get().as<ps_array>()->length == 3 &&
                              pdf_get_numbers(ctx, doc, white.get(), xyz) &&
                              std::ranges::all_of(xyz, [](float v) { return v > 0; });
        if (!is_sound && !(usual_white && ctx->params.repair_broken_pdf))
            return {};
        status = rip_status::VMerror;
        ps_owner dict(ctx, ps_dict_new(ctx, 8, ctx->vm_mode));
        if (!dict)
            return {};
        // Some files count full light as 100, where all readers expect 1.
        const cie_triple used = is_sound ? cie_triple{xyz[0] / xyz[1], 1, xyz[2] / xyz[1]} : *usual_white;
        // A white point of 95, 100 and 109 is stored as 0.95, 1 and 1.09. The black point isn't
        // scaled along with it.
        if (!put(ctx, dict, "WhitePoint"_n, reals({used[0], used[1], used[2]})) ||
            (has_black && !put(ctx, dict, "BlackPoint"_n, reals({black_xyz[0], black_xyz[1], black_xyz[2]}))))
            return {};
        return dict;
    }

    // Without a white point, colours still are amounts of gray or of red, green and blue.
    ps_value uncalibrated(ps_value device_space, rip_status status) const {
        // Only a wrong parameter is forgiven in this way. Running out of memory stays an error
        // even in a repaired document.
        return status == rip_status::typecheck && ctx->params.repair_broken_pdf ? device_space : ps_value(status);
    }

    // The procedure {gamma exp} raises the component on the stack to that power.
    ps_value exponent(float gamma) { return make_procedure(ctx, {ps_value::of_real(gamma), "exp"_xn}); }

    ps_value cal_gray(const ps_array* array) {
        ps_holder given(ctx, item(array, 1));
        rip_status status;
        ps_owner dict = cie_dict(given, status);
        if (!dict)
            return uncalibrated("DeviceGray"_n, status);
        // With the white point as MatrixA, a gray of 1 becomes white itself and 0 becomes no
        // light. The entry that cie_dict has stored is used, because that one is scaled to a Y of
        // 1.
        if (!put(ctx, dict, "MatrixA"_n, ps_ref(ps_dict_get(dict, "WhitePoint"_n))))
            return rip_status::VMerror;
        const ps_holder gamma(ctx, pdf_dict_get_resolved(ctx, doc, given.get().as<ps_dict>(), "Gamma"_n));
        float value;
        // Without a usable gamma, DecodeA is left out, and PostScript's default passes the
        // component on unchanged. With 2.2, a gray of 0.5 gives about 0.22 of the white.
        if (ps_get_float(gamma.get(), &value) && !put(ctx, dict, "DecodeA"_n, exponent(value)))
            return rip_status::VMerror;
        return make_array(ctx, {"CIEBasedA"_n, dict.release()});
    }

    ps_value cal_rgb(const ps_array* array) {
        ps_holder given(ctx, item(array, 1));
        rip_status status;
        ps_owner dict = cie_dict(given, status);
        if (!dict)
            return uncalibrated("DeviceRGB"_n, status);
        const auto* parameters = given.get().as<ps_dict>();
        const ps_holder matrix(ctx, pdf_dict_get_resolved(ctx, doc, parameters, "Matrix"_n));
        float gammas[3], numbers[9];
        bool has_gamma, has_matrix;
        // The ABC stage keeps its defaults, which change nothing. The gammas thus act first, as
        // DecodeLMN, and the matrix after them, as MatrixLMN, in the order that CalRGB demands.
        RETURN_IF_FAILED(optional_numbers(parameters, "Gamma"_n, gammas, has_gamma));
        RETURN_IF_FAILED(optional_numbers(parameters, "Matrix"_n, numbers, has_matrix));
        if (has_gamma && !put(ctx, dict, "DecodeLMN"_n,
                              make_array(ctx, {exponent(gammas[0]), exponent(gammas[1]), exponent(gammas[2])})))
            return rip_status::VMerror;
        // The numbers were read merely as a check. The space gets the array of the file, with its
        // references resolved throughout, as the engine can't follow them.
        if (has_matrix && !put(ctx, dict, "MatrixLMN"_n, pdf_object_deep_resolve(ctx, doc, matrix.get())))
            return rip_status::VMerror;
        return make_array(ctx, {"CIEBasedABC"_n, dict.release()});
    }

    ps_value reals(std::initializer_list<float> values) {
        ps_array* array = ps_array_new(ctx, values.size(), ctx->vm_mode);
        if (!array)
            return rip_status::VMerror;
        std::transform(values.begin(), values.end(), array->items, ps_value::of_real);
        return array;
    }

    ps_value lab(const ps_array* array) {
        ps_holder given(ctx, item(array, 1));
        rip_status status;
        // D50 steps in for a bad white point in a repaired document. A device space couldn't,
        // since the components are no amounts of gray or of red, green and blue.
        ps_owner dict = cie_dict(given, status, &cie_d50);
        if (!dict)
            return status;
        if (!ps_is_dict(doc->lab_parameters))
            return rip_status::undefined;
        // The document's prepared entries go in first, so that the ranges and procedures that are
        // made below for this space are the ones that remain.
        if (status = ps_dict_copy_into(ctx, doc->lab_parameters.as<ps_dict>(), dict); failed(status))
            return status;
        std::array<float, 4> range;
        float white[3];
        bool has_range;
        RETURN_IF_FAILED(optional_numbers(given.get().as<ps_dict>(), "Range"_n, range, has_range));
        if (!has_range)
            range = {-100, 100, -100, 100};
        constexpr float furthest = 1000; // No colour lies there. Conversions fail for much larger ranges.
        for (float& limit : range)
            limit = std::clamp(limit, -furthest, furthest);
        // Read back from the dictionary, where cie_dict has scaled the white point or replaced it.
        if (!pdf_get_numbers(ctx, doc, ps_dict_get(dict, "WhitePoint"_n), white))
            return rip_status::typecheck;
        const auto [amin, amax] = std::minmax(range[0], range[1]); // Damaged files have them the wrong way round.
        const auto [bmin, bmax] = std::minmax(range[2], range[3]);
        // The middle value is (L* + 16) / 116, so it runs from this base at L* = 0 to 1 at L* =
        // 100.
        constexpr float base = 16.0F / 116;
        // The first value adds a* / 500 to the middle one, and the third subtracts b* / 200, so
        // its lower limit comes from the largest b*. Ranges of -100 to 100 give about -0.062 to
        // 1.2 for the first and -0.362 to 1.5 for the third.
        if (!put(ctx, dict, "RangeABC"_n, reals({0, 100, amin, amax, bmin, bmax})) ||
            !put(ctx, dict, "RangeLMN"_n,
                 reals({amin / 500 + base, amax / 500 + 1, base, 1, base - bmax / 200, 1 - bmin / 200})))
            return rip_status::VMerror;
        const ps_value g = ps_dict_get(dict, "g"_n);
        // Each value goes through g and is then multiplied by its part of the white point. For Y
        // that part is 1, so g alone is enough and is shared.
        const auto decode = [&](float w) {
            return w == 1 ? ps_ref(g) : make_procedure(ctx, {ps_ref(g), "exec"_xn, ps_value::of_real(w), "mul"_xn});
        };
        if (!put(ctx, dict, "DecodeLMN"_n, make_array(ctx, {decode(white[0]), decode(white[1]), decode(white[2])})))
            return rip_status::VMerror;
        return make_array(ctx, {"CIEBasedABC"_n, dict.release()});
    }

    // ----- profiles

    ps_value icc_based(const ps_array* array) {
        // The first number that is found stays. An alternate space with a profile of its own
        // therefore can't displace the profile that it stands in for.
        const int32_t known = profile;
        if (profile < 0)
            profile = -2;
        if (is_icc_triple(array)) {
            // A space that was translated before brings its number with it, so the profile isn't
            // registered again.
            if (known < 0)
                profile = static_cast<int32_t>(array->items[1].integer());
            return ps_ref(array->items[2]);
        }
        const ps_holder given(ctx, item(array, 1));
        const ps_dict* dict = pdf_dict_of(given.get());
        // A JPXDecode dictionary is accepted without being a stream, because it holds its profile
        // as a string, which register_profile reads from /P.
        if (!dict || (!pdf_is_stream(given.get()) && !(ps_dict_get(dict, "Decode"_n) == "JPXDecode"_n) &&
                      !ctx->params.repair_broken_pdf))
            return rip_status::typecheck;
        const ps_holder count(ctx, pdf_dict_get_resolved(ctx, doc, dict, "N"_n));
        int32_t n;
        // Only these numbers have a device space to fall back on. The index n / 2 below relies on
        // it.
        if (!ps_get_int(count.get(), &n) || (n != 1 && n != 3 && n != 4))
            return rip_status::typecheck;
        if (state.flags & exec_device_takes_icc && known < 0)
            RETURN_IF_FAILED(register_profile(given.get(), n));
        const ps_value usual = device_spaces[static_cast<size_t>(n / 2)];
        const ps_holder alternate(ctx, pdf_dict_get_resolved(ctx, doc, dict, "Alternate"_n));
        if (!alternate.get().is_name() && !ps_is_array(alternate.get()))
            return usual;
        // In a repaired document, the alternate has to match the profile's number of components: a
        // Lab space has 3, so beside an N of 4 it gives way to DeviceCMYK. An alternate that can't
        // be translated gives way too.
        ps_holder space(ctx, alternate.get().is_name() ? alternate.get() : translate(alternate.get()));
        // The profile is what counts, and colours are given in its components.
        return !ctx->params.repair_broken_pdf || component_count(ctx, space) == n ? space.release() : usual;
    }

    rip_status register_profile(ps_value given, int64_t n) {
        // All of a page's profiles are read before its first mark, which would find the budget spent.
        RETURN_IF_FAILED(rip_spend(ctx, platform::work_budget::per_mark));
        const ps_holder data(ctx, pdf_is_stream(given) ? pdf_profile_read(ctx, doc, given.as<pdf_stream>(), 0)
                                                       : ps_ref(ps_dict_get(given.as<ps_dict>(), "P"_n)));
        // Lack of memory ends the translation. Other failures are reported as a loss, and the
        // registration goes on without data.
        if (data.get() == rip_status::VMerror)
            return rip_status::VMerror;
        if (data.get().is_error())
            rip_report_loss(ctx, loss_of_data);
        // Without data, the profile counts as damaged wherever it is used. The alternate space does without it.
        const auto* bytes = ps_is_string(data.get()) ? data.get().as<ps_string>() : nullptr;
        // The index starts at -1, so a device that doesn't fill it in leaves the profile
        // unregistered, which is kept as -2.
        icc_registration request{bytes ? bytes->bytes : nullptr, bytes ? static_cast<int32_t>(bytes->length) : 0,
                                 static_cast<int32_t>(n), -1};
        const rip_status status = accepted(dev_ask<control::icc_register>(ctx, request));
        profile = request.index < 0 ? -2 : request.index;
        return status;
    }

    // ----- Separation and DeviceN

    ps_value separation(const ps_array* array, ps_value family) {
        if (array->length < 4)
            return rip_status::rangecheck;
        ps_holder names(ctx, item(array, 1));
        // A Separation has one name, and a DeviceN space has an array of them.
        if (family == "Separation"_n ? !names.get().is_name() : !ps_is_array(names.get()))
            return rip_status::typecheck;
        // The array goes into the new space as it is, so its references are replaced in the array
        // itself. component_count later takes its length as the number of components.
        if (ps_is_array(names.get()))
            for (uint32_t i = 0; i < names.get().as<ps_array>()->length; ++i)
                if (!pdf_array_resolve_in_place(ctx, doc, names.get().as<ps_array>(), i).is_name())
                    return rip_status::typecheck;
        // The alternate's profile becomes the space's: what the tint transform gives is read through it.
        ps_holder alternate(ctx, inner(array, 2));
        if (alternate.get().is_error())
            return alternate.get();
        ps_holder transform(ctx, item(array, 3));
        // An array is a procedure already, as in a space that was translated before. Anything else
        // is a PDF function and has to be made into a procedure.
        if (!ps_is_array(transform.get())) {
            const ps_value procedure = pdf_function_procedure(ctx, doc, transform.get());
            if (procedure.is_error())
                return procedure;
            return finish(array, family, names.release(), alternate.release(), procedure);
        }
        return finish(array, family, names.release(), alternate.release(), transform.release());
    }

    // Takes over the references to the names, the alternate and the transform, which are borrowed
    // from nobody by the time it is called. The array just lends its fifth item.
    ps_value finish(const ps_array* array, ps_value family, ps_value names, ps_value alternate, ps_value transform) {
        if (family == "DeviceN"_n && array->length > 4 && !ctx->dom) {
            ps_holder attributes(ctx, item(array, 4));
            if (ps_is_dict(attributes.get())) {
                const int32_t own_profile = profile; // A colorant's must not become the whole space's.
                translate_colorants(attributes.get().as<ps_dict>());
                profile = own_profile;
                return make_array(ctx, {family, names, alternate, transform, attributes.release()});
            }
        }
        return make_array(ctx, {family, names, alternate, transform});
    }

    void translate_colorants(ps_dict* attributes) {
        const ps_value colorants = pdf_dict_resolve_in_place(ctx, doc, attributes, "Colorants"_n);
        if (!ps_is_dict(colorants))
            return;
        auto* dict = colorants.as<ps_dict>();
        for (const dict_entry& entry : *dict) {
            if (!entry.used())
                continue;
            // The key is copied first, because put() writes to the dictionary that the loop is
            // going through. It replaces the value of a key that is already there.
            const ps_value key = entry.key;
            const ps_holder space(ctx, pdf_resolve(ctx, doc, entry.value));
            const ps_value translated = translate(space.get());
            // A colorant that can't be translated stays as the file has it and doesn't spoil the
            // space.
            if (!translated.is_error())
                static_cast<void>(put(ctx, dict, key, translated));
        }
    }

    rip_context* ctx;
    pdf_exec_state& state;
    pdf_document* doc;
    int depth = 0;
};

// Puts the content's default spaces where device spaces are named. `remembered`: a default with a profile that was met;
// borrowed. The caller's reference, or an error.
ps_value apply_defaults(rip_context* ctx, pdf_exec_state& state, ps_value space, bool look_up, ps_value& remembered,
                        int depth = 0) {
    if (depth > deepest_space)
        return rip_status::rangecheck;
    if (const int kind = device_kind(space); kind >= 0) {
        const ps_value replacement = state.default_spaces[static_cast<size_t>(kind)];
        // The space goes out without its profile number, since that has to wrap the finished space
        // and not a part of it. pdf_colour_space_resolve puts it back from `remembered`.
        if (is_icc_triple(replacement)) {
            remembered = replacement;
            return ps_ref(replacement.as<ps_array>()->items[2]);
        }
        // The device space also stays if its default is a profile in the file's form, which the
        // engine couldn't use.
        return !replacement || family_of(replacement) == "ICCBased"_n ? space : ps_ref(replacement);
    }
    if (space.is_name()) {
        const ps_value found =
            look_up ? pdf_resource_lookup(state.resources, resource_category::color_space, space) : ps_no_value;
        // What the resources give is not looked up again: a space that is defined by its own name
        // would lead back here each time.
        if (found != ps_no_value)
            return apply_defaults(ctx, state, found, false, remembered, depth + 1);
        // Some writers use the short names of inline images everywhere.
        const ps_value whole = ctx->params.repair_broken_pdf ? pdf_colorspace_name_expand(ctx, space) : space;
        // For example, RGB becomes DeviceRGB and then takes part in the defaults like the long
        // name. A name that stays unknown is returned, and the error is left to whoever classifies
        // it.
        return whole == space ? space : apply_defaults(ctx, state, whole, false, remembered, depth + 1);
    }
    if (!ps_is_array(space))
        return space.is_error() ? space : ps_value(rip_status::typecheck);
    const auto* array = space.as<ps_array>();
    const ps_value family = family_of(space);
    // The position of the space within this one. 0 means that there is none, as the family's name
    // is there.
    uint32_t inner = 0;
    if (family == "Indexed"_n || family == "Pattern"_n)
        inner = 1;
    else if (family == "Separation"_n || family == "DeviceN"_n)
        inner = 2;
    if (!inner || inner >= array->length)
        return ps_ref(space);
    const ps_holder item(ctx, pdf_resolve(ctx, state.document, array->items[inner]));
    const ps_value replaced = apply_defaults(ctx, state, item.get(), look_up, remembered, depth + 1);
    if (replaced.is_error())
        return replaced;
    // The new array takes references of its own, so this one has to be dropped however the
    // function ends.
    const ps_holder held(ctx, replaced);
    // If nothing was replaced, the array is shared. Otherwise a copy is changed, because the
    // file's own array may be in use where other defaults apply.
    if (replaced == item.get())
        return ps_ref(space);
    ps_array* copy = ps_array_new(ctx, array->length, ctx->vm_mode);
    if (!copy)
        return rip_status::VMerror;
    for (uint32_t i = 0; i < array->length; ++i)
        copy->items[i] = ps_ref(i == inner ? replaced : array->items[i]);
    return copy;
}

} // namespace

// Leaves the plain space in `space` and returns the profile number, or -1 if there was no
// wrapping. The inner space is borrowed, so the caller has to keep the wrapped one alive.
int32_t pdf_icc_unwrap(ps_value& space) {
    if (!is_icc_triple(space))
        return -1;
    const auto* triple = space.as<ps_array>();
    space = triple->items[2];
    return static_cast<int32_t>(triple->items[1].integer());
}

ps_value pdf_colour_space_resolve(rip_context* ctx, pdf_exec_state& state, ps_value operand) {
    // If DefaultRGB has profile 3, [/Indexed /DeviceRGB 255 table] becomes [/ICCBased 3 [/Indexed
    // alternate 255 table]], with the alternate space of the default in the middle.
    ps_value remembered = ps_no_value;
    const ps_value space = apply_defaults(ctx, state, operand, true, remembered);
    if (remembered == ps_no_value || space.is_error())
        return space;
    // Whatever is built on the default space is expressed in its profile.
    return make_array(ctx, {"ICCBased"_n, remembered.as<ps_array>()->items[1], space});
}

bool pdf_takes_default_space(rip_context* ctx, pdf_exec_state& state, ps_value space) {
    ps_value remembered = ps_no_value;
    const ps_holder replaced(ctx, apply_defaults(ctx, state, space, true, remembered));
    // The second test finds defaults without a profile. It is also true for a name that the
    // resources or the long form of an abbreviation have replaced.
    return remembered != ps_no_value || replaced.get() != space;
}

ps_value pdf_colour_space_translate_icc(rip_context* ctx, pdf_exec_state& state, ps_value array) {
    translator work(ctx, state);
    const ps_value space = work.translate(array);
    // -1 means that no profile was met, and the space goes out unwrapped. A profile without a
    // registration does get its wrapping, with the number -2.
    if (work.profile == -1 || space.is_error())
        return space;
    return make_array(ctx, {"ICCBased"_n, ps_value::of_int(work.profile), space});
}

ps_value pdf_device_space_of(int64_t components) {
    // Other counts, such as 2, have no device space.
    return components == 1 || components == 3 || components == 4 ? device_spaces[static_cast<size_t>(components / 2)]
                                                                 : ps_no_value;
}

ps_value pdf_colour_space_for(rip_context* ctx, pdf_exec_state& state, ps_value given) {
    ps_holder space(ctx, pdf_colour_space_resolve(ctx, state, given));
    // What is built on a default space comes with that one's profile, but may have its tint transform as in the file.
    ps_value inner = space.get();
    const int32_t profile = pdf_icc_unwrap(inner);
    const auto is_ready = [&] {
        const int code = cspace_classify(ctx, inner);
        return code >= 0 && cspace_validate(ctx, inner, code) == rip_status::ok;
    };
    // A name needs no translation. An array is spared it only if it came with a default's profile
    // and the engine accepts what is inside.
    if (!ps_is_array(inner) || (profile != -1 && is_ready()))
        return space.release();
    ps_holder translated(ctx, pdf_colour_space_translate_icc(ctx, state, inner));
    if (profile == -1 || translated.get().is_error())
        return translated.release();
    // The translation may have met a profile too and wrapped the space in it. That wrapping is
    // taken off, since the default's number counts, and the space needs a reference of its own as
    // the holder drops the other.
    ps_value own = translated.get();
    static_cast<void>(pdf_icc_unwrap(own));
    return make_array(ctx, {"ICCBased"_n, ps_value::of_int(profile), ps_ref(own)});
}

// Tells whether the space may be the default for DeviceGray (0), DeviceRGB (1) or DeviceCMYK (2).
static bool pdf_default_space_check(size_t kind, ps_value space) {
    // The rows are filled up to four by repeating a family, which doesn't change the search.
    static constexpr std::array<ps_value, 4> accepted_families[] = {
        {"CIEBasedA"_n, "CalGray"_n, "ICCBased"_n, "ICCBased"_n},
        {"CIEBasedABC"_n, "CIEBasedDEF"_n, "CalRGB"_n, "ICCBased"_n},
        {"CIEBasedDEFG"_n, "CalCMYK"_n, "ICCBased"_n, "ICCBased"_n},
    };
    const ps_value family = family_of(space);
    const auto& families = accepted_families[kind];
    // The device space itself is also allowed as its own default.
    return family == device_spaces[kind] || std::find(families.begin(), families.end(), family) != families.end();
}

rip_status pdf_default_spaces_load(rip_context* ctx, pdf_exec_state& state) {
    for (size_t kind = 0; kind < 3; ++kind) {
        const ps_value found =
            pdf_resource_lookup(state.resources, resource_category::color_space, default_names[kind], false);
        // A kind without a usable default gets the device space, so nothing remains from resources
        // that were loaded before.
        ps_value space = device_spaces[kind];
        if (found != ps_no_value) {
            const ps_holder resolved(ctx, pdf_resolve(ctx, state.document, found));
            // A Lab space would pass as CIE-based once it is translated.
            if (pdf_default_space_check(kind, resolved.get())) {
                // The defaults are translated once, here, so apply_defaults finds profiles in the
                // form with a number.
                space = ps_is_array(resolved.get()) && !is_icc_triple(resolved.get())
                            ? pdf_colour_space_translate_icc(ctx, state, resolved.get())
                            : ps_ref(resolved.get());
                if (space.is_error())
                    return space.status();
                // A profile for another number of components can't stand for the device space.
                ps_value plain = space;
                pdf_icc_unwrap(plain);
                // A DefaultRGB with a profile of four components is dropped here: the three
                // operands of rg wouldn't fit it.
                if (component_count(ctx, plain) != component_count(ctx, device_spaces[kind])) {
                    ps_unref(ctx, space);
                    space = device_spaces[kind];
                }
            }
        }
        // The state takes over the reference to the new space and gives up the one it had. An
        // error in a later kind leaves those before it replaced.
        ps_replace(ctx, state.default_spaces[kind], space);
    }
    return rip_status::ok;
}

} // namespace rip
