// definefontset: the fonts of a block of CFF data become font dictionaries. Each holds its program under /CFF.
#include "rip/fonts/cff/masters.h"
#include "rip/fonts/description.h"
#include "rip/fonts/dictprograms.h"
#include "rip/fonts/fontsets.h"
#include "rip/fonts/masters.h"
#include "rip/kernel/file.h"

#include <algorithm>

namespace rip {

namespace {

// Fills the dictionary of one font of a set.
class cff_font_builder {
public:
    // The face must hold a CFF font, since `cff` and `top` refer into it, and it must outlive the
    // builder.
    cff_font_builder(rip_context* c, face_program& f, ps_dict* dict)
        : ctx(c), face(f), cff(*f.cff()), top(cff.top()), font(c, dict, status) {}

    rip_status build(ps_value name, const cff_set_request& request, ps_value system_info) {
        const bool by_cid = top.cid_keyed || request.as_cid_font;
        font.put(by_cid ? "CIDFontName"_n : "FontName"_n, name);
        font.integer("FontType"_n, by_cid ? 9 : 2);
        write_paint(font, top);
        font.integer("CharStringType"_n, top.charstring_type);
        font.dictionary("Private"_n, 4);
        write_box();
        write_identity();
        write_masters();
        write_font_info();
        // The program draws in units of its own, whatever else the font's matrices do to the outlines.
        const float unit = 1 / face.units_per_em();
        // A font without CIDs that is to be a CIDFont gets the identity as its FontMatrix, and its
        // scale goes into the single entry of FDArray instead. The holder's unit and the scale of
        // that entry must follow the same choice, which is why both calls below ask for it.
        const bool matrix_in_part = by_cid && !top.cid_keyed;
        font.matrix("FontMatrix"_n, matrix_in_part ? identity_matrix : rip_matrix{unit, 0, 0, unit, 0, 0});
        write_program(matrix_in_part ? unit : 1);
        if (by_cid) {
            write_cid_entries(request, matrix_in_part ? unit : 1);
        } else {
            write_char_strings();
            write_encoding();
        }
        // This entry goes in last, so that nothing written above can replace what the caller asked
        // for.
        if (ps_is_dict(system_info))
            font.shared("CIDSystemInfo"_n, system_info);
        return status;
    }

    // What changes with the weights of a multiple-master font.
    rip_status write_instance(float unit) {
        // The new holder takes the place of the old one under /CFF. WeightVector isn't written
        // again, as it is where the new weights come from.
        write_program(unit);
        write_box();
        write_font_info();
        return status;
    }

private:
    ps_value name_of(std::string_view chars) const { return ps_name_intern(ctx, chars.empty() ? ".notdef" : chars); }

    static void write_paint(entry_writer& to, const cff_record& from) {
        to.integer("PaintType"_n, from.paint_type);
        if (from.stroke_width != 0)
            to.number("StrokeWidth"_n, from.stroke_width);
    }

    void write_program(float unit) {
        // The record keeps a use of its own on the program. Without it the program could go away
        // when the caller gives up its hold, while the dictionary still refers to it.
        font_record* holder = font_record_new(ctx, font_type::type1);
        if (holder) {
            holder->attributes |= font.global();
            holder->program = &face;
            ++face.uses;
            holder->unit = unit;
        }
        font.put("CFF"_n, holder);
    }

    void write_box() {
        // The box becomes an executable array, as if it had been written in braces, which is how
        // font programs usually give it.
        if (ps_array* box = font.reals("FontBBox"_n, top.bbox))
            box->attributes |= attr_exec | attr_procedure;
    }

    void write_masters() {
        if (top.axis_types.empty())
            return;
        font.reals("WeightVector"_n, top.weights);
        // The shared procedures are for fonts with a master at every corner of the design space,
        // so 2 axes need 4 weights and 3 axes need 8. Other fonts get the WeightVector alone. The
        // limit of 4 is tested first, which also keeps the shift small.
        if (top.axis_types.size() <= 4 && size_t{1} << top.axis_types.size() == top.weights.size()) {
            font.shared("NormalizeDesignVector"_n, ps_dict_get(ctx->systemdict, "##_NDV_##"_n));
            font.shared("ConvertDesignVector"_n, ps_dict_get(ctx->systemdict, "##_CDV_##"_n));
        }
    }

    // For each axis an array of pairs, which ends with the pair of the normalised coordinate 1.
    void write_axes(entry_writer& info) {
        ps_array* kinds = info.array("BlendAxisTypes"_n, top.axis_types.size());
        ps_array* axes = info.array("BlendDesignMap"_n, top.axis_types.size());
        // The slot gets the new array at once, or null if memory has run out; then `status` also
        // ends the loop over the axes.
        const auto new_array = [this](ps_value& slot, size_t length) {
            ps_array* made = ps_array_new(ctx, length, font.global());
            slot = made ? ps_value(made) : ps_null;
            status = made ? status : rip_status::VMerror;
            return made;
        };
        std::span<const float> map = top.design_map;
        for (size_t axis = 0; axis < top.axis_types.size() && !failed(status); ++axis) {
            const ps_value kind = name_of(cff.text(top.axis_types[axis]));
            kinds->items[axis] = kind.is_name() ? kind : ps_null;
            // `map` holds the numbers of all axes in a row, and this takes the part of the next
            // one. If that is 200 0 900 1, the axis gets [[200 0] [900 1]].
            const std::span<const float> own = design_next_axis(map);
            ps_array* pairs = new_array(axes->items[axis], own.size() / 2);
            for (size_t i = 0; pairs && i < pairs->length; ++i)
                if (ps_array* pair = new_array(pairs->items[i], 2))
                    std::ranges::transform(own.subspan(i * 2, 2), pair->items, ps_value::of_real);
        }
    }

    void write_identity() {
        if (top.has_unique_id)
            font.integer("UniqueID"_n, top.unique_id);
        if (ps_array* xuid = top.xuid.empty() ? nullptr : font.array("XUID"_n, top.xuid.size()))
            std::ranges::transform(top.xuid, xuid->items, ps_value::of_int);
    }

    void write_font_info() {
        // The 12 places are for six texts, four further values and the two arrays of write_axes.
        entry_writer info(ctx, font.dictionary("FontInfo"_n, 12), status);
        const std::pair<ps_value, int32_t> texts[] = {{"version"_n, top.version},    {"Notice"_n, top.notice},
                                                      {"FullName"_n, top.full_name}, {"FamilyName"_n, top.family_name},
                                                      {"Weight"_n, top.weight},      {"copyright"_n, top.copyright}};
        // A negative number means that the font has no such text.
        for (const auto& [key, sid] : texts)
            if (sid >= 0)
                info.text(key, cff.text(sid));
        info.put("isFixedPitch"_n, ps_value::of_bool(top.fixed_pitch));
        info.number("ItalicAngle"_n, top.italic_angle); // also when it is 0: jobs get it without asking first
        info.number("UnderlinePosition"_n, top.underline_position);
        info.number("UnderlineThickness"_n, top.underline_thickness);
        if (!top.axis_types.empty())
            write_axes(info);
    }

    void write_char_strings() {
        // The values are glyph numbers, not charstrings; the program under /CFF has the outlines.
        entry_writer glyphs(ctx, font.dictionary("CharStrings"_n, cff.glyph_count() + 4), status);
        glyphs.integer(".notdef"_n, 0);
        for (uint32_t glyph = 1; glyph < cff.glyph_count() && !failed(status); ++glyph) {
            // A glyph without a name comes back as .notdef and is passed over like others of that
            // name, so that .notdef stays glyph 0.
            const ps_value name = name_of(cff.glyph_name(glyph));
            if (name.is_name() && name != ".notdef"_n)
                glyphs.integer(name, glyph);
        }
    }

    void write_encoding() {
        const ps_value standard = ps_dict_get(ctx->systemdict, "StandardEncoding"_n);
        // Encoding 0 is StandardEncoding and 1 is ExpertEncoding. The system's array is shared
        // where it fits; any other font gets an array of its own with 256 places, which the copied
        // encoding must not exceed.
        if (top.encoding == 0 && ps_is_array(standard) && !is_symbol_face(face)) {
            font.shared("Encoding"_n, standard);
        } else if (ps_array* names = font.array("Encoding"_n, 256)) {
            const encoding* expert = top.encoding == 1 ? encoding_named(ctx, "ExpertEncoding"_n) : nullptr;
            std::ranges::copy(expert ? *expert : encoding_of_face(ctx, face), names->items);
        }
    }

    void write_cid_entries(const cff_set_request& request, float part_scale) {
        font.integer("CIDFontType"_n, 0);
        if (top.cid_keyed)
            font.system_info(cff.text(top.registry), cff.text(top.ordering), top.supplement);
        else
            font.system_info("Adobe", "Identity", 0);
        // A CID-keyed font counts CIDs, unless its CIDs are glyph numbers. A CIDMap overrides
        // both: 512 bytes at a width of 2 make 256 CIDs. The width must not be 0 when there is a
        // map.
        size_t count = top.cid_keyed && !request.cid_is_index ? static_cast<size_t>(top.cid_count) : cff.glyph_count();
        if (!request.cid_map.empty()) {
            font.text("CIDMap"_n, as_text(request.cid_map));
            font.integer("GDBytes"_n, request.cid_map_width);
            count = request.cid_map.size() / static_cast<size_t>(request.cid_map_width);
        }
        font.integer("CIDCount"_n, static_cast<int32_t>(count));

        const cff_build& described = face.describe(ctx)->font;
        const std::span<const cff_record> parts =
            top.cid_keyed ? std::span(described.dicts) : std::span(&described.top, 1);
        // The part's matrix times the FontMatrix has to give the font's real scale. With 1000
        // units to the em, a CID-keyed font with 0.001 in its part gets 0.001 * 1000 = 1 here
        // beside a FontMatrix of 0.001. For a font without CIDs `part_scale` is 0.001, so 0.001
        // stays here beside the identity.
        const float scale = face.units_per_em() * part_scale;
        ps_array* list = font.array("FDArray"_n, parts.size());
        for (size_t i = 0; i < parts.size() && !failed(status); ++i) {
            ps_dict* dict = ps_dict_new(ctx, 8, font.global());
            list->items[i] = dict ? ps_value(dict) : ps_null;
            entry_writer part(ctx, dict, status);
            if (top.cid_keyed)
                part.put("FontName"_n, name_of(cff.text(parts[i].font_name)));
            part.integer("FontType"_n, 2);
            write_paint(part, parts[i]);
            rip_matrix m;
            mtx_concat(m, parts[i].font_matrix, {scale, 0, 0, scale, 0, 0});
            part.matrix("FontMatrix"_n, m);
        }
    }

    rip_context* ctx;
    face_program& face;
    const cff_font& cff;
    const cff_record& top;
    rip_status status = rip_status::ok;
    entry_writer font;
};

// The program of one font of a set. The engine's own font files have one program each, so that they stay one font under
// all of their names, also in written documents.
class set_program final : public face_program {
public:
    // Returns null if the data is no font.
    static held_face open(rip_context* ctx, const cff_set_request& request, uint32_t index) {
        const bool by_index = request.cid_is_index || !request.cid_map.empty();
        const ps_value size = ps_value::of_int(std::ssize(*request.data)), place = ps_value::of_int(index);
        // A known program serves again only if neither side comes from a job, if it numbers its
        // glyphs in the same way and if its bytes are the same. number_by_index changes the
        // program itself, so one program can't serve both ways of numbering. The bytes are
        // compared last, as that takes the longest.
        const auto fits = [&](const set_program& p) {
            return !request.from_job && !p.from_job && p.numbered_by_index == by_index &&
                   std::ranges::equal(p.data(), *request.data);
        };
        if (set_program* known = program_listing::find<set_program>(ctx, size, place, fits))
            return held_face(known);
        // If the data can't be read, the unique_ptr deletes the program again.
        std::unique_ptr<set_program> made(new set_program(ctx, size, place, by_index));
        if (!made->read(request.data, 0, true, static_cast<int>(index)))
            return nullptr;
        made->from_job = request.from_job;
        if (by_index)
            made->number_by_index();
        return held_face(made.release());
    }

private:
    set_program(rip_context* ctx, ps_value size, ps_value place, bool by_index)
        : listing(ctx, this, size, place), numbered_by_index(by_index) {}

    program_listing listing;
    const bool numbered_by_index;
};

// Defines the fonts of a set one after another. resume goes one step at a time: it hands back
// something to run, and when called again it first finishes that step, as `running_text` and
// `defining` tell. For each font the PostScript texts run first, then the definition. After the
// last font the dictionary of results is pushed, which is empty if no font was wanted.
class cff_set_job final : public font_set_job {
public:
    cff_set_job(rip_context* c, ps_value operand, cff_set_request r, uint32_t fonts)
        : font_set_job(c, operand), request(std::move(r)), count(fonts), result(c, ps_dict_new(c, 2, c->vm_mode)) {}

    ps_value resume() override {
        if (!result)
            return rip_status::VMerror;
        // The flag is cleared as it is read, so that the font's dictionary is popped once for each
        // text that ran.
        if (std::exchange(running_text, false))
            static_cast<void>(ps_dstack_pop(ctx));
        if (std::exchange(defining, false))
            if (rip_status status = keep_result(); failed(status))
                return status;
        // `font` is empty at the start and after keep_result. A font that isn't selected leaves it
        // empty, and the loop goes on to the next; after a text it is still set, and the loop is
        // passed over.
        while (!font) {
            if (index == count)
                return ps_push_ref(ctx, result.get());
            if (rip_status status = build_font(); failed(status))
                return status;
        }
        if (!texts.empty())
            return run_text();
        defining = true;
        return define(name, font, ps_dict_find(font, "CIDFontType"_n) != nullptr);
    }

private:
    // Leaves `font` empty for a font that isn't wanted.
    rip_status build_font() {
        // The index moves on even if the font turns out not to be wanted, or the loop in resume
        // would never end.
        const held_face face = set_program::open(ctx, request, index++);
        if (!face || !face->cff())
            return rip_status::invalidfont;
        const cff_font& cff = *face->cff();
        name = request.name.is_name() ? request.name : ps_name_intern(ctx, cff.name().empty() ? "Unnamed" : cff.name());
        if (name.is_error())
            return name.status();
        if (!is_selected(name))
            return rip_status::ok;
        // run_text takes from the back, so the texts of the Font DICTs run in their order and that
        // of the Top DICT runs last.
        texts.emplace_back(cff.text(cff.top().post_script));
        for (auto dict = cff.font_dicts().rbegin(); dict != cff.font_dicts().rend(); ++dict)
            texts.emplace_back(cff.text(dict->post_script));
        std::erase(texts, "");
        font = {ctx, ps_dict_new(ctx, 24, ctx->vm_mode)};
        return cff_font_builder(ctx, *face, font).build(name, request, option("CIDSystemInfo"_n));
    }

    // A font's own PostScript runs with its dictionary on the dictionary stack.
    ps_value run_text() {
        ps_string* text = ps_string_from(ctx, texts.back(), ctx->vm_mode);
        // `running` holds the string while it is being run, since its text has left `texts`.
        running = {ctx, text};
        texts.pop_back();
        if (const rip_status status = text ? ps_dstack_push(ctx, font) : rip_status::VMerror; failed(status))
            return status;
        ps_ref(font.get()); // for the stack
        // This is set only after the push has succeeded, so that resume never pops a dictionary
        // that isn't there.
        running_text = true;
        text->attributes |= attr_exec;
        return text;
    }

    rip_status keep_result() {
        // Emptying `font` makes resume build the next one. The defined font is taken first and its
        // key second. A result that is no dictionary is left out without an error.
        font = {};
        const ps_holder defined(ctx, take_result());
        const ps_holder key(ctx, take_result());
        return ps_is_dict(defined.get()) ? ps_dict_give(ctx, result, key.get(), ps_ref(defined.get())) : rip_status::ok;
    }

    const cff_set_request request;
    const uint32_t count;
    uint32_t index = 0; // of the next font
    ps_owner<ps_dict*> result, font;
    ps_holder running;
    ps_value name = ps_null;
    std::vector<std::string> texts; // the font's PostScript that has not run yet, from the last to the first
    bool running_text = false, defining = false;
};

enum set_variant { for_postscript, for_pdf };

// string, file or dictionary definefontset dictionary
rip_status op_definefontset(rip_context* ctx, ps_object* self) {
    const bool is_pdf = operator_variant(self) == for_pdf;
    if (is_pdf && !ctx->in_pdf_job)
        return rip_status::invalidfont;
    if (!ps_has_operands(ctx, 1))
        return rip_status::stackunderflow;
    const ps_value operand = *ctx->op;
    const ps_dict* options = ps_is_dict(operand) ? operand.as<ps_dict>() : nullptr;
    if (rip_status status = check_set_options(options); failed(status))
        return status;
    cff_set_request request;
    // Only the PDF variant takes a name from the options, and that name then goes to each font of
    // the set.
    if (const ps_value name = font_entry(options, "BaseFont"_n); is_pdf && name != ps_no_value) {
        if (!name.is_name())
            return rip_status::typecheck;
        request.name = name.literal();
    }
    const ps_value map = font_entry(options, "CIDToGIDMap"_n);
    request.as_cid_font = font_entry(options, "CIDFont"_n).is_true();
    // CIDs are glyph numbers if the map is the name Identity, or if the ordering of the
    // CIDSystemInfo is Identity.
    request.cid_is_index = map == "Identity"_n || font_text_entry(ctx, font_dict_entry(options, "CIDSystemInfo"_n),
                                                                  "Ordering"_n) == "Identity";
    request.cid_map.assign(string_bytes(map).begin(), string_bytes(map).end());
    // The lower limit matters, as write_cid_entries divides the size of the map by this width.
    request.cid_map_width = std::clamp(font_int_entry(options, "GDBytes"_n, 2), 1, 4);
    request.from_job = !running_own_resource(ctx);
    // The request is captured by value and copied again, so the function doesn't depend on the
    // operator's local variables. The operand is popped only after a successful start; an error
    // leaves it on the stack.
    const auto define_fonts = [ctx, operand, request](std::vector<uint8_t> data) {
        cff_set_request whole = request;
        whole.data = std::make_shared<const std::vector<uint8_t>>(std::move(data));
        const rip_status status = cff_set_define(ctx, operand, std::move(whole));
        if (!failed(status))
            ps_pop(ctx);
        return status;
    };
    const ps_value source = options ? font_entry(options, "DataSource"_n) : operand;
    if (ps_is_string(source))
        return define_fonts({string_bytes(source).begin(), string_bytes(source).end()});
    if (!ps_is_file(source))
        return rip_status::typecheck;
    // A file is read from where it stands, and stands there again afterwards if it can.
    ps_file* file = ps_as_file(source);
    // The position is taken when this function object is made, before use_font_data reads the
    // file. If seeking back fails, no font is defined.
    const auto put_back = [=, position = file->body->position()](std::vector<uint8_t> data) {
        const rip_status status = file->body->can_seek ? ps_file_seek(ctx, file, position) : rip_status::ok;
        return failed(status) ? status : define_fonts(std::move(data));
    };
    return use_font_data(ctx, operand, file, "@CFFont"_n, put_back);
}

} // namespace

rip_status cff_set_define(rip_context* ctx, ps_value operand, cff_set_request request) {
    const font_bytes data = *request.data;
    cff_index names;
    // The header must be at least four bytes long and name an offset size other than 0. The Name
    // INDEX follows it, and its count is the number of fonts in the set.
    if (byte_at(data, 2) <= 3 || !byte_at(data, 3) || cff_index_read(data, byte_at(data, 2), names) < 0)
        return rip_status::invalidfont;
    return font_set_job::start(std::make_unique<cff_set_job>(ctx, operand, std::move(request), names.count),
                               "@CFFont"_n);
}

rip_status cff_font_follow_weights(rip_context* ctx, ps_dict* font) {
    const ps_value holder = font_entry(font, "CFF"_n);
    // A font without a CFF program or without a WeightVector has nothing to follow.
    if (!holder.is_object(type_font) || !ps_dict_find(font, "WeightVector"_n))
        return rip_status::ok;
    const auto* face = static_cast<const face_program*>(holder.as<font_record>()->program);
    const std::vector<float> weights = font_weight_vector(font);
    // If the program already has these weights, or has no masters, the dictionary stays as it is.
    if (weights == face->cff()->top().weights || face->cff()->top().weights.empty())
        return rip_status::ok;
    // `instance` gives up its hold when this function ends, and the record made by write_program
    // keeps the program. The old unit is read before that record replaces the old one, so the
    // outlines keep their scale. If blending fails, the dictionary is left unchanged.
    const std::unique_ptr<face_program, decltype(&program_release)> instance(face->blended(weights), program_release);
    return instance ? cff_font_builder(ctx, *instance, font).write_instance(holder.as<font_record>()->unit)
                    : rip_status::invalidfont;
}

const operator_row cff_set_operators[] = {
    {"definefontset", op_definefontset, for_postscript},
    {"PDFdefinefontset", op_definefontset, for_pdf},
    {},
};

} // namespace rip
