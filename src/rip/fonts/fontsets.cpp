// Fonts from whole font files (definefontset, definesfntfontset), and definecmap.
#include "rip/fonts/cmap.h"
#include "rip/fonts/operators.h"
#include "rip/fonts/program.h"
#include "rip/kernel/file.h"
#include "rip/kernel/numbers.h"
#include "rip/kernel/vm.h"

#include <string>

namespace rip {

namespace {

// What font sets are made of: a string, or what is left of a file. Files are read whole.
rip_status read_source(rip_context* ctx, ps_value source, std::vector<uint8_t>& data) {
    if (ps_is_string(source)) {
        const std::string_view text = source.as<ps_string>()->text();
        data.assign(text.begin(), text.end());
        return rip_status::ok;
    }
    return ps_is_file(source) ? read_rest(ctx, ps_as_file(source), data) : rip_status::typecheck;
}

// Fills the dictionary of one font of a set.
class font_builder {
public:
    font_builder(rip_context* c, uint32_t g) : ctx(c), global(g) {}

    // `options`: the operand, or null. The new dictionary, undefined yet, and its name; or an error.
    ps_value build(face_program* face, const ps_dict* options, ps_value& name) {
        ps_dict* dict = ps_dict_new(ctx, 20, global);
        if (!dict)
            return rip_status::VMerror;
        ps_holder held(ctx, dict);
        const char* own = face->name();
        name = ps_name_intern(ctx, own && *own ? own : "Unnamed");
        if (name.is_error())
            return name;
        const auto option = [&](ps_value key) { return options ? ps_dict_get(options, key) : ps_no_value; };
        const bool by_cid = option("CIDFont"_n).is_true() || face->is_cid_keyed();
        const bool sfnt = face->is_sfnt();
        const float unit = 1 / face->units_per_em();

        auto* program = font_record_new(ctx, by_cid ? font_type::cid_type1 : font_type::type1);
        if (!program)
            return rip_status::VMerror;
        program->attributes |= global;
        program->program = face;
        ++face->uses;
        program->unit = sfnt ? unit : 1;

        const auto put = [&](ps_value key, ps_value value) {
            if (status == rip_status::ok)
                status = put_new(ctx, dict, key, value);
            else
                ps_unref(ctx, value);
        };
        put("CFF"_n, program);
        put(by_cid ? "CIDFontName"_n : "FontName"_n, name);
        put("FontName"_n, name);
        put("PaintType"_n, ps_value::of_int(0));
        const float scale = sfnt ? 1 : unit;
        put("FontMatrix"_n, numbers({scale, 0, 0, scale, 0, 0}));
        put("FontBBox"_n, numbers({0, 0, 0, 0}));
        put("Private"_n, ps_dict_new(ctx, 2, global));
        put("FontInfo"_n, ps_dict_new(ctx, 2, global));
        if (by_cid) {
            put("CIDFontType"_n, ps_value::of_int(sfnt ? 2 : 0));
            put("FontType"_n, ps_value::of_int(sfnt ? 11 : 9));
            put("CIDCount"_n, ps_value::of_int(face->glyph_count()));
            const ps_value info = option("CIDSystemInfo"_n);
            put("CIDSystemInfo"_n, ps_is_dict(info) ? ps_ref(info) : identity_info());
        } else {
            put("FontType"_n, ps_value::of_int(sfnt ? 42 : 2));
            put("CharStrings"_n, glyph_names(*face));
            put("Encoding"_n, own_encoding(*face));
        }
        return failed(status) ? ps_value(status) : held.release();
    }

private:
    ps_value numbers(std::initializer_list<float> values) {
        ps_array* array = ps_array_new(ctx, values.size(), global);
        if (!array)
            return rip_status::VMerror;
        ps_value* to = array->items;
        for (float v : values)
            *to++ = ps_value::of_real(v);
        return array;
    }
    ps_value text(std::string_view chars) {
        ps_string* string = ps_string_from(ctx, chars, global);
        return string ? ps_value(string) : ps_value(rip_status::VMerror);
    }
    ps_value identity_info() {
        ps_dict* info = ps_dict_new(ctx, 3, global);
        if (!info)
            return rip_status::VMerror;
        for (const auto& [key, value] : {std::pair{"Registry"_n, text("Adobe")},
                                         {"Ordering"_n, text("Identity")},
                                         {"Supplement"_n, ps_value::of_int(0)}})
            if (status == rip_status::ok)
                status = put_new(ctx, info, key, value);
        return info;
    }

    ps_value glyph_names(face_program& face) {
        const uint32_t count = face.glyph_count();
        ps_dict* glyphs = ps_dict_new(ctx, count + 1, global);
        if (!glyphs)
            return rip_status::VMerror;
        for (uint32_t i = 0; i < count && status == rip_status::ok; ++i) {
            const std::string_view chars = face.glyph_name(i);
            const ps_value name = i == 0 ? ".notdef"_n : chars.empty() ? ps_null : ps_name_intern(ctx, chars);
            if (name.is_name() && !(i && name == ".notdef"_n))
                status = ps_dict_put(ctx, glyphs, name, ps_value::of_int(i));
        }
        return glyphs;
    }
    ps_value own_encoding(face_program& face) {
        ps_array* names = ps_array_new(ctx, 256, global);
        if (!names)
            return rip_status::VMerror;
        const encoding* standard = face.is_sfnt() ? encoding_named(ctx, "StandardEncoding"_n) : nullptr;
        const encoding own = standard ? *standard : encoding_of_face(ctx, face);
        std::copy(own.begin(), own.end(), names->items);
        return names;
    }

    rip_context* ctx;
    uint32_t global;
    rip_status status = rip_status::ok;
};

constexpr int most_fonts = 256;

// string, file or dictionary definefontset dictionary: all fonts by name
rip_status op_definefontset(rip_context* ctx, ps_object*) {
    if (!ps_has_operands(ctx, 1))
        return rip_status::stackunderflow;
    const ps_dict* options = ps_is_dict(*ctx->op) ? ctx->op->as<ps_dict>() : nullptr;
    const ps_value source = options ? ps_dict_get(options, "DataSource"_n) : *ctx->op;
    std::vector<uint8_t> data;
    if (rip_status status = read_source(ctx, source, data); failed(status))
        return status;
    const uint32_t global = ctx->vm_mode;
    ps_dict* result = ps_dict_new(ctx, 2, global);
    if (!result)
        return rip_status::VMerror;
    ps_holder held(ctx, result);
    std::vector<ps_value> cid_fonts;
    int found = 0;
    for (; found < most_fonts; ++found) {
        face_program* face = face_program::open(data, true, found);
        if (!face)
            break;
        face->from_job = !running_own_resource(ctx);
        ps_value name;
        const ps_value font = font_builder(ctx, global).build(face, options, name);
        program_release(face);
        if (font.is_error())
            return font.status();
        const ps_holder font_held(ctx, font);
        if (const ps_value wanted = options ? ps_dict_get(options, "FontName"_n) : ps_no_value;
            wanted.is_name() && !(wanted.literal() == name))
            continue;
        if (rip_status status = font_define(ctx, name, font.as<ps_dict>()); failed(status))
            return status;
        if (rip_status status = put_new(ctx, result, name, ps_ref(font)); failed(status))
            return status;
        if (font_of_dict(font.as<ps_dict>())->record->by_cid())
            cid_fonts.insert(cid_fonts.end(), {name, font});
    }
    if (!found)
        return rip_status::invalidfont;
    replace_operand(ctx, *ctx->op, held.release());
    if (cid_fonts.empty())
        return rip_status::ok;
    // CIDFonts are resources, too.
    ps_array* program = ps_array_new(ctx, cid_fonts.size() / 2 * 5, global);
    if (!program)
        return rip_status::VMerror;
    const ps_holder program_held(ctx, program);
    program->attributes |= attr_exec | attr_procedure;
    ps_value* to = program->items;
    for (size_t i = 0; i < cid_fonts.size(); i += 2)
        for (ps_value v : {cid_fonts[i], ps_ref(cid_fonts[i + 1]), "CIDFont"_n, "defineresource"_xn, "pop"_xn})
            *to++ = v;
    return ps_exec(ctx, program);
}

// The same for TrueType and OpenType files: an array of fonts
rip_status op_definesfntfontset(rip_context* ctx, ps_object*) {
    if (!ps_has_operands(ctx, 1))
        return rip_status::stackunderflow;
    const ps_dict* options = ps_is_dict(*ctx->op) ? ctx->op->as<ps_dict>() : nullptr;
    const auto option = [&](ps_value key) { return options ? ps_dict_get(options, key) : ps_no_value; };
    std::vector<uint8_t> data;
    ps_value source = option("DataSource"_n);
    if (source == ps_no_value)
        source = options ? option("File"_n) : *ctx->op;
    const bool named = option("DataSource"_n) == ps_no_value && ps_is_string(source);
    if (rip_status status =
            named ? read_font_resource(ctx, source.as<ps_string>()->text(), data) : read_source(ctx, source, data);
        failed(status))
        return status == rip_status::typecheck && options ? rip_status::rangecheck : status;
    int32_t index = 0;
    const ps_value chosen = option("Index"_n);
    if (chosen != ps_no_value && !ps_get_int(chosen, &index))
        return rip_status::typecheck;
    if (index < 0)
        return rip_status::rangecheck;
    const uint32_t global = ctx->vm_mode;
    std::vector<ps_value> fonts;
    const auto drop = [&] {
        for (ps_value font : fonts)
            ps_unref(ctx, font);
    };
    do {
        face_program* face = face_program::open(data, false, index);
        if (!face)
            break;
        face->from_job = !running_own_resource(ctx);
        ps_value name;
        const ps_value font = font_builder(ctx, global).build(face, options, name);
        program_release(face);
        rip_status status = font.is_error() ? font.status() : rip_status::ok;
        if (status == rip_status::ok) {
            fonts.push_back(font);
            if (option("FontName"_n).is_name())
                name = option("FontName"_n).literal();
            status = font_define(ctx, name, font.as<ps_dict>());
        }
        if (failed(status)) {
            drop();
            return status;
        }
        ++index;
    } while (chosen == ps_no_value && index < most_fonts);
    ps_array* result = fonts.empty() ? nullptr : ps_array_new(ctx, fonts.size(), global);
    if (!result) {
        drop();
        return fonts.empty() ? rip_status::invalidfont : rip_status::VMerror;
    }
    std::copy(fonts.begin(), fonts.end(), result->items);
    replace_operand(ctx, *ctx->op, result);
    return rip_status::ok;
}

// ----- CMaps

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
        const auto value = [&](ps_value given) {
            if (given.is_int())
                r.first = static_cast<uint32_t>(given.integer());
            else if (names && given.is_name())
                r.name = given.literal();
            else if (names && ps_is_string(given) && given.as<ps_string>()->length <= 4)
                r.first = big_endian(given.as<ps_string>());
            else
                return false;
            ranges.push_back(r);
            return true;
        };
        if (names && ps_is_array(v[3])) { // one for each code
            for (ps_value item : *v[3].as<ps_array>()) {
                r.high = r.low;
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

rip_status op_definecmap(rip_context* ctx, ps_object*) {
    if (!ps_has_operands(ctx, 1))
        return rip_status::stackunderflow;
    if (!ps_is_dict(*ctx->op))
        return rip_status::typecheck;
    auto* dict = ctx->op->as<ps_dict>();
    if (dict->represents) {
        if (dict->represents->type != type_cmap)
            return rip_status::typecheck;
        ps_pop(ctx);
        return rip_status::ok;
    }
    auto map = std::make_shared<code_map>();
    if (const ps_value base = ps_dict_get(dict, "UseCMap"_n); base != ps_no_value) {
        const ps_object* known = ps_is_dict(base) ? base.as<ps_dict>()->represents : nullptr;
        if (!known || known->type != type_cmap)
            return rip_status::typecheck;
        map->parent = *static_cast<const cmap_record*>(known)->map;
        map->vertical = map->parent->vertical;
        map->has_wmode = map->parent->has_wmode;
    }
    const auto read = [&](ps_value key, uint32_t step, bool names, std::vector<code_map::range>& to) {
        return read_ranges(ps_dict_get(dict, key), step, names, to);
    };
    rip_status status = read("CodeSpace"_n, 2, false, map->codespace);
    if (status == rip_status::ok && map->parent && !map->codespace.empty())
        status = rip_status::typecheck;
    if (status == rip_status::ok)
        status = read("CIDRange"_n, 4, false, map->cids);
    if (status == rip_status::ok)
        status = read("NotDefRange"_n, 4, false, map->notdefs);
    if (status == rip_status::ok)
        status = read("BFRange"_n, 4, true, map->cids);
    if (failed(status))
        return status;
    map->finish();
    if (int32_t mode; ps_get_int(ps_dict_get(dict, "WMode"_n), &mode)) {
        map->has_wmode = true;
        map->vertical = mode == 1;
    }
    cmap_record* record = cmap_record_new(ctx, map);
    if (!record)
        return rip_status::VMerror;
    dict->represents = record;
    ps_pop(ctx);
    return rip_status::ok;
}

} // namespace

const operator_row font_set_operators[] = {
    {"definefontset", op_definefontset},
    {"PDFdefinefontset", op_definefontset},
    {"definesfntfontset", op_definesfntfontset},
    {"PDFdefinesfntfontset", op_definesfntfontset},
    {"definecmap", op_definecmap},
    {},
};

} // namespace rip
