#include "rip/translator/fonttable.h"

#include "rip/fonts/cff/type1.h"
#include "rip/fonts/cff/type1writer.h"
#include "rip/fonts/emulation.h"
#include "rip/fonts/entries.h"
#include "rip/fonts/font.h"
#include "rip/fonts/scaledfonts.h"
#include "rip/fonts/truetype/font.h"
#include "rip/graphics/walk.h"
#include "rip/kernel/names.h"
#include "rip/pdf/fonts.h"
#include "rip/translator/job.h"

#include <algorithm>
#include <cmath>

namespace rip {
namespace {

constexpr rip_matrix usual_font_matrix{0.001F, 0, 0, 0.001F, 0, 0};
constexpr size_t longest_table = 65534; // that a string of `sfnts` can hold

// ----- names

bool has_subset_tag(std::string_view name) {
    return name.size() >= 7 && name[6] == '+' &&
           std::ranges::all_of(name.substr(0, 6), [](char c) { return c >= 'A' && c <= 'Z'; });
}

// A tag keeps the subset from being taken for the whole font, or for another subset.
std::string downloaded_font_name(xlat_fonts& fonts, std::string_view given, std::string_view suffix) {
    while (has_subset_tag(given))
        given.remove_prefix(7);
    const std::string stem =
        given.empty() ? "Anonymous-" + std::to_string(++fonts.anonymous) : xlat_plain_font_name(given);
    for (size_t attempt = fonts.all.size();; ++attempt) {
        xlat_text seed;
        const xlat_digest digest = xlat_digest_of(seed << stem << ' ' << attempt);
        std::string name;
        for (const uint8_t byte : std::span(digest).first(6))
            name += static_cast<char>('A' + byte % 26);
        name += '+' + stem + std::string(suffix);
        if (fonts.names.insert(name).second)
            return name;
    }
}

// Glyphs are defined while their dictionary is the current one, where a name such as `end` would hide the operator.
bool is_harmless_glyph_name(std::string_view name) {
    constexpr size_t longest = 100;
    const auto is_plain = [](char c) { return std::isalnum(static_cast<uint8_t>(c)) || c == '.' || c == '_'; };
    return !name.empty() && name.size() <= longest && name != "end" && name != ".notdef" &&
           std::ranges::all_of(name, is_plain);
}

std::string_view name_of(rip_context* ctx, const xlat_glyph_source& source) {
    return source.selector.is_name() ? ps_name_chars(ctx, source.selector) : std::string_view();
}

std::string new_glyph_name(rip_context* ctx, xlat_font& font, const xlat_glyph_source& source, uint16_t code) {
    xlat_text stem;
    if (is_harmless_glyph_name(name_of(ctx, source)))
        stem << name_of(ctx, source);
    else
        stem.format("g%02x", code);
    std::string name(stem.view());
    for (int copy = 1; !font.names.insert(name).second; ++copy)
        name = std::string(stem.view()) + '.' + std::to_string(copy);
    return name;
}

// UTF-16, as the font's dictionary gives it.
std::string unicode_of(rip_context* ctx, const xlat_glyph_source& source) {
    if (source.pdf_font)
        return pdf_text_of(ctx, source.document, *source.pdf_font, source.pdf_code);
    const ps_value key = ps_name_find(ctx, "GlyphNames2Unicode");
    const ps_dict* known = key.is_name() ? font_dict_entry(font_dict_entry(source.font, "FontInfo"_n), key) : nullptr;
    return known && !source.selector.is_null() ? std::string(as_text(string_bytes(ps_dict_get(known, source.selector))))
                                               : "";
}

// ----- widths

// Readers take a gap between two letters for the end of a word. So a glyph keeps the document's width where that of the
// font program would leave a gap.
std::optional<float> width_to_keep(rip_context* ctx, const xlat_glyph_source& source) {
    constexpr float unnoticed = 0.05F; // in ems
    glyph_program& program = *source.record->program;
    const glyph_metrics own = program.metrics(ctx, source.number);
    const bool is_misfit =
        source.width && !own.box.empty() && *source.width - own.advance.x / program.units_per_em() > unnoticed;
    return is_misfit ? source.width : std::nullopt;
}

// ----- which font a glyph goes into

xlat_collection collection_of(rip_context* ctx, const xlat_glyph_source& source) {
    xlat_collection collection;
    if (const pdf_font_data* font = source.pdf_font) {
        collection = {font->registry, font->ordering, font->supplement};
    } else {
        const ps_dict* info = font_dict_entry(source.font, "CIDSystemInfo"_n);
        collection = {std::string(font_text_entry(ctx, info, "Registry"_n)),
                      std::string(font_text_entry(ctx, info, "Ordering"_n)), font_int_entry(info, "Supplement"_n, 0)};
    }
    if (collection.ordering.empty())
        collection = {};
    if (std::string_view("Auto").starts_with(collection.registry))
        collection.registry = "Adobe";
    collection.renumbered = collection.ordering == "Identity" && !source.keeps_cid;
    return collection;
}

// True if the glyph goes into a CID-keyed font. The others go into base fonts of 256 glyphs.
bool is_written_by_cid(const xlat_job& job, const xlat_glyph_source& source) {
    const bool has_cid = source.selector.is_int() && (source.pdf_font || source.record->by_cid());
    if (!job.options.cid_fonts || !has_cid)
        return false;
    const xlat_collection collection = collection_of(job.ctx, source);
    const int64_t cid = source.selector.integer();
    return collection.renumbered || (cid >= 0 && cid < collection.most_cids());
}

// Printers agree on the widths of the standard fonts. This returns the substitute for one of these, in which the
// document may stretch glyphs, or null for all other fonts.
const fitted_program* standard_substitute(const xlat_glyph_source& source) {
    const auto* const fitted = dynamic_cast<const fitted_program*>(source.record->program);
    return fitted && font_is_base35(source.font_name) ? fitted : nullptr;
}

// Returns a glyph's width in the printer's own font, in ems.
float resident_width(const xlat_job& job, const xlat_glyph_source& source) {
    if (const fitted_program* const fitted = standard_substitute(source))
        return fitted->unstretched_width(source.number).value_or(0);
    glyph_program& program = *source.record->program;
    return program.metrics(job.ctx, source.number).advance.x / program.units_per_em();
}

// A printer's own font has the standard characters, and perhaps no others.
bool is_resident(const xlat_job& job, const xlat_glyph_source& source) {
    const xlat_options& options = job.options;
    if (source.embedded || options.all_fonts || source.font_name.empty() || source.record->paint_type == 2)
        return false;
    if (source.record->by_cid()) {
        const std::string ordering = collection_of(job.ctx, source).ordering;
        return options.cid_fonts && !options.embed_all_fonts && source.selector.is_int() &&
               (ordering == "Japan1" || ordering == "GB1" || ordering == "CNS1" || ordering == "Korea1");
    }
    const fitted_program* const fitted = standard_substitute(source);
    const int standard = ps_sysname_index(source.selector);
    // Neither of these has names with a suffix. Those belong to glyphs that stand for several texts.
    const bool has_own_set = source.font_name == "Symbol" || source.font_name == "ZapfDingbats";
    const std::string_view name = name_of(job.ctx, source);
    return !source.record->cdevproc && (font_is_base35(source.font_name) || !options.embed_all_fonts) &&
           source.number != 0 && (!fitted || !fitted->is_stretched(source.number)) &&
           !font_glyph_is_renamed(job.ctx, *source.record, source.selector, source.number) &&
           (has_own_set ? is_harmless_glyph_name(name) && name.find('.') == name.npos
                        : standard > first_glyph_name && standard < glyph_name_count);
}

// Returns 0 for a font that the printer doesn't have.
uint64_t resident_number(xlat_job& job, const xlat_glyph_source& source) {
    if (!is_resident(job, source))
        return 0;
    auto& known = job.fonts.residents;
    const auto found = known.find(source.font_name);
    return found != known.end() ? found->second : known.emplace(source.font_name, known.size() + 1).first->second;
}

// A streamed font gets its glyphs page by page, so it can't number them anew. False: the tables don't suit.
bool copy_tables(const xlat_job& job, const glyph_program& program, xlat_font& font) {
    tt_build& build = font.outlines;
    if (!job.options.type42 || program.kind() != program_kind::truetype || !program.tables() ||
        !tt_copy_tables(*program.tables(), build))
        return false;
    if (job.options.mode == xlat_mode::streamed) {
        // The source's `hmtx` lacks the metrics of glyphs that the job has brought since it defined the font.
        const tt_font& own = *dynamic_cast<const face_program&>(program).truetype();
        std::map<uint32_t, exported_glyph> metrics;
        const uint32_t count = font.has_metrics_in_glyphs(job.options) ? 1 : own.glyph_count();
        for (uint32_t number = 0; number < count; ++number) {
            exported_glyph& glyph = metrics[number];
            glyph.advance = static_cast<float>(own.advance(number));
            glyph.left_bearing = own.left_bearing(number);
        }
        if (metrics.empty())
            return false;
        tt_put_metrics(metrics, build.tables);
    }
    return std::ranges::all_of(build.tables,
                               [](const auto& table) { return table.second.size() <= longest_table - 2; });
}

// False if the font's tables give the glyph other metrics than it has by now. They are written before all of its glyphs
// are known.
bool has_metrics_of(const xlat_job& job, const xlat_font& font, uint32_t number, const exported_glyph& glyph) {
    if (font.kind != xlat_font_kind::type42 || job.options.mode != xlat_mode::streamed ||
        font.has_metrics_in_glyphs(job.options))
        return true;
    const std::map<uint32_t, byte_buffer>& tables = font.outlines.tables;
    const sfnt_metrics written{tables.at(sfnt_tag("hmtx")), be16_at(tables.at(sfnt_tag("hhea")), 34)};
    return static_cast<float>(written.advance(number)) == glyph.advance &&
           written.left_bearing(number) == glyph.left_bearing;
}

void describe(rip_context* ctx, glyph_program& program, xlat_font& font) {
    if (const program_description* described = program.describe(ctx))
        font.description = described->font;
    cff_build& description = font.description;
    description.glyphs.clear();
    if (program.kind() != program_kind::charstrings) {
        const float scale = (font.kind == xlat_font_kind::type42 ? 1 : 1000) / program.units_per_em();
        for (float& side : description.top.bbox)
            side *= scale;
        description.top.font_matrix = usual_font_matrix;
        description.top.priv = {};
        description.dicts.clear();
    }
    if (description.dicts.empty())
        description.dicts.push_back(description.top);
    for (cff_record& dict : description.dicts)
        if (dict.font_matrix == rip_matrix{0, 0, 0, 0, 0, 0})
            dict.font_matrix = usual_font_matrix;
}

// `dict`: a font that is not CID-keyed has only this one of the program's dictionaries. `own_widths`: the glyphs get
// other widths than in the program's tables.
xlat_font& add_font(xlat_job& job, const xlat_glyph_source& source, bool resident, bool by_cid, uint8_t dict,
                    bool own_widths) {
    xlat_fonts& fonts = job.fonts;
    glyph_program& program = *source.record->program;
    xlat_font& font = fonts.all.emplace_back();
    font.number = fonts.all.size() - 1;
    if (by_cid)
        font.collection = collection_of(job.ctx, source);
    // A resident font is shown horizontally, glyph by glyph, since its vertical metrics are not known.
    font.vertical = by_cid && source.vertical_advance && !resident;
    if (resident) {
        constexpr int serif_flag = 2;
        font.kind = xlat_font_kind::resident;
        font.name = xlat_plain_font_name(source.font_name);
        font.has_serifs =
            font_int_entry(font_dict_entry(source.font, "FontDescriptor"_n), "Flags"_n, serif_flag) & serif_flag;
        return font;
    }

    // Only charstrings can bring their widths along when they are added to a font that has been written.
    if (!own_widths && copy_tables(job, program, font)) {
        font.kind = xlat_font_kind::type42;
        if (!export_with_components(job.ctx, program, 0, font.outlines.glyphs))
            font.outlines.glyphs[0] = {};
    } else {
        font.outlines = {};
    }
    describe(job.ctx, program, font);
    // Ghostscript 10.00 reads Metrics2 in the unit of the glyph's own dictionary, and this engine in that of the first.
    font.vertical &= std::ranges::all_of(font.description.dicts,
                                         [](const cff_record& own) { return own.font_matrix == usual_font_matrix; });
    font.embedding_rights =
        font_int_entry(font_dict_entry(source.font, "FontInfo"_n), ps_name_intern(job.ctx, "FSType"), 0);
    if (std::vector<cff_record>& dicts = font.description.dicts; !by_cid && dicts.size() > 1)
        dicts = {dicts[std::min<size_t>(dict, dicts.size() - 1)]};
    if (source.record->paint_type == 2)
        font.stroke_width = source.record->stroke_width / (program.units_per_em() * source.record->unit);
    const bool converted = program.kind() == program_kind::truetype && font.kind == xlat_font_kind::type1 && !by_cid;
    font.name = downloaded_font_name(fonts, source.font_name.empty() ? font.description.name : source.font_name,
                                     converted ? "+T42" : "");
    return font;
}

// Control characters and the space come last, since programs guess at text by the codes.
std::optional<uint16_t> free_code(const xlat_font& font, int64_t own) {
    constexpr size_t most_glyphs = 8000; // Their metrics have to fit into one string, with those of their components.
    if (font.collection) {
        const int64_t cid = font.collection->renumbered ? std::ssize(font.glyphs) + 1 : own;
        const bool is_free =
            cid >= 0 && cid < font.collection->most_cids() && !font.codes.contains(static_cast<uint16_t>(cid));
        return is_free && font.outlines.glyphs.size() < most_glyphs ? std::optional(static_cast<uint16_t>(cid))
                                                                    : std::nullopt;
    }
    if (own >= 0 && own < 256 && !font.codes.contains(static_cast<uint16_t>(own)))
        return static_cast<uint16_t>(own);
    for (uint16_t code = 255; code > 0; --code)
        if (!font.codes.contains(code))
            return code;
    return std::nullopt;
}

xlat_glyph& add_glyph(xlat_job& job, xlat_font& font, const xlat_glyph_source& source, uint16_t code) {
    xlat_glyph& glyph = font.glyphs.emplace_back();
    glyph.font = &font;
    glyph.code = code;
    glyph.number = source.number;
    font.codes.insert(code);
    if (font.kind == xlat_font_kind::resident)
        glyph.name = name_of(job.ctx, source);
    else if (!font.collection)
        glyph.name = new_glyph_name(job.ctx, font, source, code);
    if (job.options.to_unicode)
        glyph.unicode = unicode_of(job.ctx, source);
    return glyph;
}

// ----- outlines

// Hands a path in glyph space to a charstring writer.
struct outline_reader {
    t1_writer& out;

    static t2_point fixed(device_point p) {
        const auto number = [](float v) {
            return static_cast<int32_t>(std::lround(std::clamp(v, -32000.0F, 32000.0F) * 4) * 16384);
        };
        return {number(p.x), number(p.y)};
    }
    bool begin(device_point start) {
        out.move(fixed(start));
        return true;
    }
    bool line(device_point, device_point to) {
        out.line(fixed(to));
        return true;
    }
    bool curve(device_point, device_point first, device_point second, device_point to) {
        out.curve(fixed(first), fixed(second), fixed(to));
        return true;
    }
    bool close(device_point, device_point) {
        out.close();
        return true;
    }
    static bool end() { return true; }
};

// Returns false when the glyph is damaged. `width` gets the advance in the charstring's units.
bool trace_outline(rip_context* ctx, glyph_program& program, uint32_t number, t1_writer& writer, float& width) {
    const float scale = 1000 / program.units_per_em();
    const ps_owner path = path_new(ctx, 64);
    outline_builder builder(ctx, path, {scale, 0, 0, scale, 0, 0});
    device_point advance;
    if (!path || !program.draw(ctx, number, builder, advance) || builder.out_of_memory())
        return false;
    builder.close();
    outline_reader reader{writer};
    path_walk(path, open_subpaths::close, reader);
    width = std::round(advance.x * scale);
    return true;
}

bool convert_to_type1(rip_context* ctx, glyph_program& program, const exported_glyph& exported,
                      std::optional<float> kept_width, xlat_glyph& glyph) {
    const std::vector<cff_record>& dicts = glyph.font->description.dicts;
    glyph.dict = glyph.font->collection && exported.dict < dicts.size() ? exported.dict : 0;
    t1_writer writer;
    float width = std::round(exported.advance * 100) / 100;
    if (program.kind() == program_kind::charstrings ? !t2_walk(exported.data, cff_private{}, writer)
                                                    : !trace_outline(ctx, program, glyph.number, writer, width))
        return false;
    const rip_matrix& m = dicts[glyph.dict].font_matrix;
    if (kept_width && m.a > 0)
        width = std::round(*kept_width / m.a * 100) / 100;
    glyph.charstring = t1_encrypt(writer.finish(width));
    glyph.advance = {width * m.a, width * m.b};
    return glyph.charstring.size() < longest_table;
}

// The font keeps a blank glyph in the place of one that turns out to be damaged.
bool copy_outline(rip_context* ctx, glyph_program& program, const exported_glyph& exported,
                  std::optional<float> kept_width, xlat_glyph& glyph) {
    xlat_font& font = *glyph.font;
    if (font.kind == xlat_font_kind::type1) {
        if (convert_to_type1(ctx, program, exported, kept_width, glyph))
            return true;
        glyph.charstring = t1_encrypt(t1_writer().finish(0));
        return false;
    }
    glyph.advance = {exported.advance / program.units_per_em(), 0};
    return export_with_components(ctx, program, glyph.number, font.outlines.glyphs);
}

device_point in_thousandths(device_point exact) {
    return {std::round(exact.x * 1000) / 1000, std::round(exact.y * 1000) / 1000};
}

const xlat_glyph* add_program_glyph(xlat_job& job, const xlat_glyph_source& source, uint64_t resident) {
    glyph_program& program = *source.record->program;
    exported_glyph exported;
    if (!resident && program.kind() != program_kind::outlines &&
        (!program.export_glyph(job.ctx, source.number, exported) || exported.data.size() >= longest_table - 4))
        return nullptr;
    const bool by_cid = is_written_by_cid(job, source);
    const int64_t own_code = by_cid ? source.selector.integer() : source.code;

    const std::optional<float> kept_width = resident ? std::nullopt : width_to_keep(job.ctx, source);

    constexpr uint64_t all_dicts = 256;
    const auto open_font = [&](bool own_widths) -> xlat_font*& {
        return job.fonts.open[{source.record->serial, by_cid ? all_dicts : exported.dict, resident,
                               source.variant() + (own_widths ? 4 : 0)}];
    };
    const xlat_font* const usual = open_font(false);
    const bool own_widths = program.kind() == program_kind::truetype &&
                            (kept_width || (usual && !has_metrics_of(job, *usual, source.number, exported)));
    xlat_font*& font = open_font(own_widths);
    if (!font || !free_code(*font, own_code))
        font = &add_font(job, source, resident, by_cid, exported.dict, own_widths);
    const std::optional<uint16_t> code = free_code(*font, own_code);
    if (!code)
        return nullptr;
    xlat_glyph& glyph = add_glyph(job, *font, source, *code);
    if (resident)
        glyph.advance = {resident_width(job, source), 0};
    else if (!copy_outline(job.ctx, program, exported, kept_width, glyph))
        return nullptr;
    if (font->vertical)
        glyph.advance = in_thousandths(*source.vertical_advance);
    return &glyph;
}

} // namespace

// In vertical writing Ghostscript 10.00 passes over the side bearings that are given in this way.
bool xlat_font::has_metrics_in_glyphs(const xlat_options& options) const {
    return options.mode == xlat_mode::streamed && collection && !vertical;
}

std::string xlat_plain_font_name(std::string_view given) {
    constexpr size_t longest = 100; // Interpreters may limit names to 127 characters.
    xlat_text name;
    for (const char c : given) {
        if (name.view().size() >= longest)
            break;
        if (c < ' ' || c > '~')
            name.format("#%02X", static_cast<uint8_t>(c));
        else
            name << (std::string_view(" ()<>[]{}/%\\").find(c) == std::string_view::npos ? c : '-');
    }
    return std::string(name.view());
}

const xlat_glyph* xlat_capture_glyph(xlat_job& job, const xlat_glyph_source& source) {
    glyph_program* program = source.record->program;
    if (!program)
        return nullptr;
    // A blank glyph of a font that is downloaded piece by piece may get its outline later.
    if (exported_glyph now; program->grows && program->kind() == program_kind::truetype &&
                            program->export_glyph(job.ctx, source.number, now) && now.data.empty())
        return nullptr;
    const uint64_t resident = resident_number(job, source);
    // Characters that share an outline, such as the hyphen and the soft hyphen, differ in their names or CIDs. Each has
    // its own text.
    const xlat_fonts::key key{source.record->serial, source.number, source.selector.bits,
                              4 * resident + source.variant()};
    const auto [entry, is_new] = job.fonts.glyphs.try_emplace(key);
    if (is_new)
        entry->second = add_program_glyph(job, source, resident);
    return entry->second;
}

xlat_glyph& xlat_add_type3_glyph(xlat_job& job, const xlat_glyph_source& source) {
    constexpr uint64_t by_procedures = 257;
    const bool by_cid = is_written_by_cid(job, source);
    const int64_t own_code = by_cid ? source.selector.integer() : source.code;
    xlat_font*& font = job.fonts.open[{source.record->serial, by_procedures, by_cid, source.variant()}];
    if (!font || !free_code(*font, own_code)) {
        font = &job.fonts.all.emplace_back();
        font->number = job.fonts.all.size() - 1;
        font->kind = xlat_font_kind::type3;
        font->name = downloaded_font_name(job.fonts, source.font_name, "");
        font->unit = static_cast<float>(font_unit_for_type3(source.font));
        font->vertical = by_cid && source.vertical_advance;
        if (by_cid)
            font->collection = collection_of(job.ctx, source);
    }
    return add_glyph(job, *font, source, *free_code(*font, own_code));
}

} // namespace rip
