/*
 * Makes multiple master fonts follow a weight vector, which holds one share for each master
 * design. The entries of a font's Blend dictionary are summed by these weights and written over
 * the plain entries, either into a copy of the font or into the font itself. makeblendedfont
 * returns such a copy, while setweightvector picks a font that is already defined at those weights
 * or puts a new program into the current record. The design vector operators do the step before,
 * from axis coordinates to weights, with the subroutines of a CFF font. The names of blended fonts
 * are built from the family name and the weights or coordinates.
 */
#include "rip/fonts/masters.h"

#include "rip/fonts/cff/masters.h"
#include "rip/fonts/cff/reader.h"
#include "rip/fonts/dictprograms.h"
#include "rip/fonts/layout.h"
#include "rip/fonts/operators.h"
#include "rip/kernel/losses.h"

#include <algorithm>
#include <numeric>

namespace rip {

namespace {

// False unless the value is an array of numbers.
bool read_numbers(ps_value list, std::vector<float>& numbers) {
    if (!ps_is_array(list))
        return false;
    numbers.resize(list.as<ps_array>()->length);
    return ps_get_float_array(list, numbers.data(), static_cast<int>(numbers.size()));
}

// BlendDesignMap as one list of pairs.
std::vector<float> design_map_of(const ps_dict* info) {
    const ps_value axes = font_entry(info, "BlendDesignMap"_n);
    std::vector<float> map;
    float pair[2];
    // The first axis without an array ends the loop. Elements that aren't two numbers are left
    // out, and nothing in the list marks where one axis ends and the next begins.
    for (uint32_t axis = 0; ps_is_array(numbered_entry(axes, axis)); ++axis)
        for (ps_value v : *numbered_entry(axes, axis).as<ps_array>())
            if (ps_get_float_array(v, pair, 2))
                map.insert(map.end(), pair, pair + 2);
    return map;
}

// The family is what stands before the first underscore, so "Foo_400_wt" gives "Foo". A name
// without one is kept whole, and a value that isn't a name gives an empty string.
std::string family_of(rip_context* ctx, ps_value name) {
    const std::string_view chars = name.is_name() ? ps_name_chars(ctx, name) : "";
    return std::string(chars.substr(0, chars.find('_')));
}

// ----- blending the dictionary of a Type 1 font

// The entries of Blend are those of the font, with an array of one value for each master in the place of each number.
class dictionary_blender {
public:
    dictionary_blender(rip_context* c, std::span<const float> w) : ctx(c), weights(w) {}

    // Writes the blended value of each entry into the target and leaves entries alone that can't
    // be blended. Dictionaries are entered only from the font itself, so the nesting is one level
    // deep. The first failure goes into status and stops the loop.
    void blend_entries(const ps_dict* masters, ps_dict* target, bool is_font) {
        entry_writer out(ctx, target, status);
        for (const dict_entry& e : *masters) {
            if (!e.used() || failed(status))
                continue;
            // The holder keeps the font's old dictionary alive, because its copy takes its place
            // under the same key while the old one is still being read.
            if (const ps_dict* own = font_dict_entry(target, e.key); is_font && own && ps_is_dict(e.value))
                blend_dictionary(e.value.as<ps_dict>(), ps_holder(ctx, ps_ref(ps_value(own))), out, e.key);
            else if (const std::optional<float> value = blended(e.value))
                write_value(out, e.key, *value, numbered_entry(e.value, 0).is_bool(), target);
            else if (const std::vector<float> list = blended_list(e.value); !list.empty())
                out.reals(e.key, list);
        }
    }

    rip_status status = rip_status::ok;

private:
    // Other instances share the dictionary, so a copy is changed.
    void blend_dictionary(const ps_dict* masters, const ps_holder& own, entry_writer& font, ps_value key) {
        // The copy gets some room to spare, since Blend may name keys that the font's own
        // dictionary lacks.
        ps_dict* copy = font.dictionary(key, own.get().as<ps_dict>()->count + 4);
        if (copy)
            status = ps_dict_copy_into(ctx, own.get().as<ps_dict>(), copy);
        if (!failed(status))
            blend_entries(masters, copy, false);
    }

    // A boolean is true when the masters that say so weigh enough.
    static void write_value(entry_writer& out, ps_value key, float value, bool is_boolean, const ps_dict* target) {
        // With weights 0.3 and 0.7, [false true] sums to 0.7, which is true at the default
        // threshold of 0.5.
        if (is_boolean)
            out.put(key, ps_value::of_bool(value >= font_real_entry(target, "ForceBoldThreshold"_n, 0.5F)));
        else
            out.number(key, value);
    }

    // Returns the weighted sum of one value for each master: weights 0.25 and 0.75 make 175 of
    // [100 200]. Booleans count as 1 and 0. An array of another length, or one with any other kind
    // of element, gives nothing.
    std::optional<float> blended(ps_value values) const {
        if (!ps_is_array(values) || values.as<ps_array>()->length != weights.size())
            return std::nullopt;
        float sum = 0;
        for (size_t master = 0; master < weights.size(); ++master) {
            const ps_value v = values.as<ps_array>()->items[master];
            float number = v.is_true() ? 1 : 0;
            if (!v.is_bool() && !ps_get_float(v, &number))
                return std::nullopt;
            sum += number * weights[master];
        }
        return sum;
    }

    // Empty unless every element can be blended.
    std::vector<float> blended_list(ps_value list) const {
        std::vector<float> all;
        for (uint32_t i = 0; ps_is_array(list) && i < list.as<ps_array>()->length; ++i) {
            const std::optional<float> value = blended(list.as<ps_array>()->items[i]);
            if (!value)
                return {};
            all.push_back(*value);
        }
        return all;
    }

    rip_context* ctx;
    // This is only a view, so the caller's weights must outlive the blender.
    std::span<const float> weights;
};

// A copy of the font at other weights, not defined yet; the caller's reference, or an error.
ps_value mm_blend_font(rip_context* ctx, const ps_dict* font, std::span<const float> weights) {
    // The weights must add up to 1, give or take a thousandth. The test is written as a negation
    // so that a sum that is not a number fails too.
    if (!(std::abs(std::accumulate(weights.begin(), weights.end(), 0.0F) - 1) <= 0.001F))
        return rip_status::rangecheck;
    ps_dict* copy = ps_dict_new(ctx, font->count + 4, font->attributes & attr_global);
    ps_holder held(ctx, copy);
    rip_status status = copy ? ps_dict_copy_into(ctx, font, copy) : rip_status::VMerror;
    entry_writer(ctx, copy, status).reals("WeightVector"_n, weights);
    if (failed(status))
        return status;
    // The copy is a different font, so it can't keep the marks that identify the first one. With
    // the same UniqueID, glyphs cached for one could be shown for the other.
    for (ps_value key : {"FID"_n, "UniqueID"_n, "XUID"_n})
        ps_dict_remove(ctx, copy, key);
    // The masters are read from the font, which stays as it is, and the results go to the copy.
    if (const ps_dict* masters = font_dict_entry(font, "Blend"_n)) {
        dictionary_blender blender(ctx, weights);
        blender.blend_entries(masters, copy, true);
        status = blender.status;
    }
    if (!failed(status))
        status = cff_font_follow_weights(ctx, copy);
    // On failure the holder drops the copy; on success its reference passes to the caller.
    return failed(status) ? ps_value(status) : held.release();
}

// The two operands of makeblendedfont and setweightvector. `handled`: the font has no masters.
rip_status take_font_and_weights(rip_context* ctx, ps_dict*& font, std::vector<float>& weights) {
    if (!ps_has_operands(ctx, 2))
        return rip_status::stackunderflow;
    font = ps_is_dict(ctx->op[-1]) ? ctx->op[-1].as<ps_dict>() : nullptr;
    if (!font_of_dict(font))
        return rip_status::typecheck;
    // This comes before the test of the font's type, so that any font without a weight vector is
    // reported as having no masters and each operator can decide what that means.
    if (!ps_dict_find(font, "WeightVector"_n))
        return rip_status::handled;
    if (font_of_dict(font)->record->type != font_type::type1)
        return rip_status::invalidfont;
    // Only an array of the wrong length is a range error. An operand that is no array, or holds
    // something other than numbers, ends as a type error below.
    if (ps_is_array(*ctx->op) && ctx->op->as<ps_array>()->length != font_weight_vector(font).size())
        return rip_status::rangecheck;
    return read_numbers(*ctx->op, weights) ? rip_status::ok : rip_status::typecheck;
}

// font weights makeblendedfont dictionary
rip_status op_makeblendedfont(rip_context* ctx, ps_object*) {
    ps_dict* font = nullptr;
    std::vector<float> weights;
    const rip_status status = take_font_and_weights(ctx, font, weights);
    if (failed(status))
        return status;
    if (status == rip_status::handled) {
        // Only the weights are popped in this case, so the unchanged font is the result.
        rip_warn(ctx, "makeblendedfont called for non-MultipleMaster font");
    } else {
        const ps_value blended = mm_blend_font(ctx, font, weights);
        if (blended.is_error())
            return blended.status();
        ps_replace(ctx, ctx->op[-1], blended);
    }
    ps_pop(ctx);
    return rip_status::ok;
}

enum design_step { normalise, convert };

// NormalizeDesignVector and ConvertDesignVector of a CFF font, which is the current dictionary.
rip_status op_design_vector(rip_context* ctx, ps_object* self) {
    // Works for a Type 1 font whose program is a CFF font; any other current dictionary makes the
    // operator undefined.
    const font_instance* font = font_of_dict(ctx->dstack.top());
    const auto* face = font ? dynamic_cast<const face_program*>(font->record->program) : nullptr;
    if (!face || !face->cff() || font->record->type != font_type::type1)
        return rip_status::undefined;
    const cff_font& cff = *face->cff();
    const int axes = static_cast<int>(cff.top().design.size());
    if (!ps_has_operands(ctx, axes))
        return rip_status::stackunderflow;
    // Copies of the font's own vectors give the three lists their lengths, which the operands are
    // then read into. Normalising reads user coordinates and returns one number for each axis.
    // Converting reads normalised ones and returns one weight for each master, so it may push more
    // numbers than it pops.
    design_vectors vectors{cff.top().weights, cff.top().design, cff.top().design};
    const bool normalises = operator_variant(self) == normalise;
    if (rip_status status =
            ps_pop_floats(ctx, ctx->op - axes + 1, (normalises ? vectors.user : vectors.normalised).data(), axes);
        failed(status))
        return status;
    if (!(normalises ? design_normalise : design_convert)(cff.top(), cff.subroutines(), vectors))
        return rip_status::invalidfont;
    const std::vector<float>& results = normalises ? vectors.normalised : vectors.weights;
    // Room is made while the operands are still there, so a full stack leaves them in place.
    if (rip_status status = ps_ostack_reserve(ctx, static_cast<int>(results.size())); failed(status))
        return status;
    ps_pop(ctx, axes);
    for (float v : results)
        *++ctx->op = ps_value::of_real(v);
    return rip_status::ok;
}

// From now on the font draws with another program. Its sizes keep the old one, whose masks they hold and share.
rip_status change_program(rip_context* ctx, font_record* record, glyph_program* program) {
    font_record* old = font_record_new(ctx, record->type);
    const ps_holder held(ctx, old);
    if (!old) {
        program_release(program);
        return rip_status::VMerror;
    }
    old->program = std::exchange(record->program, program);
    // The old program goes on under the serial it had, and the changed record takes the fresh one,
    // so the two can't be mixed up by serial.
    std::swap(old->serial, record->serial);
    old->unit = record->unit;
    old->paint_type = record->paint_type;
    old->stroke_width = record->stroke_width;
    for (const auto& [key, size] : ctx->fonts->sizes)
        if (size->record == record) {
            // The new reference is taken before the size lets go of the other record.
            ps_ref(old);
            ps_unref(ctx, std::exchange(size->record, old));
        }
    // Stored CDevProc answers were given for the outlines of the old program, so they have to be
    // asked for again.
    if (record->layouts)
        record->layouts->clear();
    return rip_status::ok;
}

} // namespace

// Returns an empty vector when the entry is missing or isn't an array of numbers.
std::vector<float> font_weight_vector(const ps_dict* font) {
    std::vector<float> weights;
    return read_numbers(font_entry(font, "WeightVector"_n), weights) ? weights : std::vector<float>();
}

// Blends a font in place when its weights differ from those of the font it was derived from, its
// OrigFont. Fonts without masters, without an original or without weights are left as they are.
rip_status mm_follow_weights(rip_context* ctx, ps_dict* font) {
    const ps_dict *masters = font_dict_entry(font, "Blend"_n), *original = font_dict_entry(font, "OrigFont"_n);
    if (!masters || !original || !ps_dict_find(font, "WeightVector"_n))
        return rip_status::ok;
    std::vector<float> weights;
    if (!read_numbers(font_entry(font, "WeightVector"_n), weights))
        return rip_status::invalidfont;
    // With equal weights the entries already fit, and blending again would overwrite changes made
    // to them since.
    if (weights == font_weight_vector(original))
        return rip_status::ok;
    dictionary_blender blender(ctx, weights);
    blender.blend_entries(masters, font, true);
    return blender.status;
}

// Builds a name from the design coordinates. A weight axis at 400 and a width axis at 600 turn
// "Foo" into "Foo_400_wt_600_wd". An axis of another type adds no code, and the underscore after
// its number then serves the next one. The name comes back unchanged if the font has no axis types
// or weights.
ps_value font_weight_name(rip_context* ctx, ps_value name, const ps_dict* font) {
    const ps_dict* info = font_dict_entry(font, "FontInfo"_n);
    const ps_value kinds = font_entry(info, "BlendAxisTypes"_n);
    const std::vector<float> weights = font_weight_vector(font);
    if (!ps_is_array(kinds) || weights.empty() || !name.is_name())
        return name;
    std::string text = family_of(ctx, name);
    uint32_t axis = 0;
    for (float coordinate : design_of_weights(weights, kinds.as<ps_array>()->length, design_map_of(info))) {
        text += (text.ends_with('_') ? "" : "_") + std::to_string(std::lround(coordinate)) + '_';
        const ps_value kind = numbered_entry(kinds, axis++);
        for (const auto& [full, code] : {std::pair{"Weight", "wt"}, {"Width", "wd"}, {"OpticalSize", "op"}})
            if (kind.is_name() && ps_name_chars(ctx, kind.literal()) == full)
                text += code;
    }
    return ps_name_intern(ctx, text);
}

rip_status op_setweightvector(rip_context* ctx, ps_object*) {
    ps_dict* font = nullptr;
    std::vector<float> weights;
    // A font without masters can't take weights, so here it is a range error rather than a
    // warning.
    if (const rip_status status = take_font_and_weights(ctx, font, weights); status != rip_status::ok)
        return status == rip_status::handled ? rip_status::rangecheck : status;
    const font_instance* own = font_of_dict(font);
    // Weights 0.25 and 0.75 make this "Foo_0.25_0.75", the name under which a ready font is looked
    // for.
    std::string name = family_of(ctx, ps_dict_get(font, "FontName"_n));
    for (float weight : weights) {
        char number[32];
        static_cast<void>(rip_snprintf(number, sizeof number, "_%g", static_cast<double>(weight)));
        name += number;
    }
    rip_status status;
    ps_dict* known = font_dict_entry(ctx->font_directory, ps_name_intern(ctx, name));
    // A font with the same record would draw with the same program, so only one with another
    // record counts as ready. It is brought to this font's size through the difference between the
    // two matrices.
    if (font_of_dict(known) && font_of_dict(known)->record != own->record) {
        rip_matrix m;
        mtx_concat_inverse_left(m, font_of_dict(known)->matrix, own->matrix);
        const ps_holder scaled(ctx, font_transformed(ctx, known, m));
        status = scaled.get().is_error() ? scaled.get().status() : font_set_current(ctx, scaled.get().as<ps_dict>());
    } else {
        // The blended dictionary serves only to make a program from and is dropped afterwards. The
        // program goes into the record, so other instances with the same record change with it.
        const ps_holder blended(ctx, mm_blend_font(ctx, font, weights));
        if (blended.get().is_error())
            return blended.get().status();
        glyph_program* program = nullptr;
        status = charstring_program_of(ctx, blended.get().as<ps_dict>(), program);
        if (!failed(status))
            status = change_program(ctx, own->record, program);
    }
    // The operands are popped only after success, so an error leaves them on the stack.
    if (!failed(status))
        ps_pop(ctx, 2);
    return status;
}

// Both design vector operators run the same function, which tells them apart by the third column.
// The empty row ends the table.
const operator_row master_operators[] = {
    {"makeblendedfont", op_makeblendedfont},
    {"##_NDV_##", op_design_vector, normalise},
    {"##_CDV_##", op_design_vector, convert},
    {},
};

} // namespace rip
