#include "rip/fonts/installed.h"

#include "rip/fonts/emulation.h"
#include "rip/fonts/entries.h"
#include "rip/fonts/font.h"
#include "rip/fonts/interpreted.h"
#include "rip/fonts/program.h"
#include "rip/fonts/shape.h"
#include "rip/kernel/domjob.h"

#include <algorithm>
#include <cctype>
#include <cmath>
#include <cstdlib>
#include <numbers>
#include <string>

namespace rip {

font_globals::~font_globals() {
    for (const auto& [name, program] : installed)
        program_release(program);
}

namespace {

// Font files begin with some PostScript. What follows "StartData" are the outlines; others name the font that they
// stand for: /Helvetica /NimbusSans-Regular .installedfont
face_program* read_font(rip_context* ctx, std::string_view name, int depth) {
    std::vector<uint8_t> data;
    // Depths 0 to 4 are read, so files that name each other in a ring end in null after five
    // reads. A name with a percent sign, slash or space never becomes part of a path.
    if (depth > 4 || name.empty() || name.find_first_of("%/ ") != std::string_view::npos ||
        failed(read_font_resource(ctx, "%font%" + std::string(name), data)))
        return nullptr;
    const std::string_view text(reinterpret_cast<const char*>(data.data()), data.size());
    if (constexpr std::string_view mark = "StartData "; text.substr(0, 1024).find(mark) != std::string_view::npos) {
        // The view looks into data, so the place of the mark is worked out before the bytes move,
        // and text isn't used after the erase.
        data.erase(data.begin(), data.begin() + static_cast<ptrdiff_t>(text.find(mark) + mark.size()));
        return face_program::open(std::move(data));
    }
    const size_t second = text.rfind('/');
    if (text.size() > 4096 || second == std::string_view::npos)
        return nullptr;
    // In the example above the last slash is at 11 and the next space at 30, which leaves the 18
    // characters of NimbusSans-Regular. Without a space or line end, the name runs to the end of
    // the file.
    const std::string_view other = text.substr(second + 1, text.find_first_of(" \r\n", second) - second - 1);
    return other == name ? nullptr : read_font(ctx, other, depth + 1);
}

// Null is entered before read runs and stays if nothing is found, so a missing font is looked for
// once and not on every call. The map keeps the program, and callers get a pointer that they don't
// release.
face_program* remembered(rip_context* ctx, std::string key, auto read) {
    const auto [place, added] = ctx->fonts->installed.try_emplace(std::move(key), nullptr);
    if (added)
        place->second = read();
    return place->second;
}

// A font that the PostScript job around a PDF file has brought along and defined.
face_program* job_font(rip_context* ctx, const std::string& name) {
    const ps_value key = ps_name_intern(ctx, name);
    const ps_dict* dict = key.is_name() ? font_dict_entry(ctx->font_directory, key) : nullptr;
    const font_instance* font = font_of_dict(dict);
    // The directory is asked on every call, since the job can define the name anew. A font whose
    // program isn't from the job gives null here, and any_font goes on to the installed ones.
    return font && font->record->program && font->record->program->from_job ? program_of_dictionary(ctx, dict)
                                                                            : nullptr;
}

// The host's fonts come last, so that a job that needs none of them never makes the host look for them.
face_program* any_font(rip_context* ctx, const std::string& name) {
    if (face_program* defined = job_font(ctx, name))
        return defined;
    if (face_program* own = installed_font(ctx, name))
        return own;
    host_fonts* host = ctx->capture ? ctx->capture->fonts : nullptr;
    if (!host || name.empty())
        return nullptr;
    // The prefix keeps a host font apart from an installed one of the same name, for which null is
    // already remembered by now.
    return remembered(ctx, "%host%" + name, [&] { return face_program::open(host->read_font(name)); });
}

// Only the length and the plus sign are checked: ABCDEF+Arial becomes Arial, but ABCDEF+ stays
// whole because no name would be left.
std::string without_subset_tag(std::string_view name) {
    return std::string(name.size() > 7 && name[6] == '+' ? name.substr(7) : name);
}

// Both places get the same face, while an emulation has the master first and the changed face
// second. A null face gives a result with no faces, so callers can pass on a failed lookup.
substitute_faces unchanged(face_program* face, bool itself = false) { return {face, face, itself}; }

// The first of these that is there.
face_program* first_font(rip_context* ctx, const std::string& family, std::initializer_list<const char*> endings) {
    // Each ending is looked for in all sources before the next, so an earlier ending from the host
    // wins over a later one that is installed.
    for (const char* ending : endings)
        if (face_program* face = any_font(ctx, family + ending))
            return face;
    return nullptr;
}

// No letters have stems as wide as 350 units. Some producers write the average advance there.
float believable_stem(float width) { return width > 0 && width < 350 ? width : 0; }

// Averages the two stems if both are believable, or else takes the one that is. Weight 400 stands
// for 90 units, so a stem of 50 is below the limit of 60 and becomes 90, while one of 70 stays.
float stem_width(const font_description& wanted) {
    const float v = believable_stem(wanted.stem_v), h = believable_stem(wanted.stem_h);
    const float by_weight = wanted.weight / 400 * 90;
    float width = v > 0 && h > 0 ? (v + h) / 2 : v + h;
    // Some producers write a tenth of the average advance as StemV, next to a FontWeight that is right.
    if (width < by_weight * 2 / 3)
        width = by_weight;
    // Zero means that the name tells nothing. A name wins only if it contradicts the width
    // clearly: 140 by name beats a measured 90, but not a measured 115. With the environment
    // variable set, the name counts only where no width is known.
    const auto by_name = static_cast<float>(stem_width_of_name(wanted.name));
    const bool disagree = by_name > 0 && ((width < 110 && by_name > 110) || (width > 90 && by_name < 90));
    if (!(width > 0) || (disagree && !std::getenv("D_EMUFONT_PREFER_FONTDESCRIPTOR_METRICS_OVER_FONTNAME_WEIGHT")))
        width = by_name;
    return width > 0 ? width : 75;
}

// Builds names such as Times-BoldItalic or Helvetica-Oblique. The upright Times is the exception,
// because its name has a suffix of its own. Only installed fonts are asked, so a job or host font
// can't become the master.
face_program* standard_font(rip_context* ctx, const std::string& family, bool bold, bool italic) {
    const bool times = family == "Times";
    if (!bold && !italic)
        return installed_font(ctx, times ? "Times-Roman" : family);
    const char* const slanted = times ? "Italic" : "Oblique";
    return installed_font(ctx, family + (bold ? "-Bold" : "-") + (italic ? slanted : ""));
}

// Some producers write the same x-height for all fonts, so a height that is far from the master's isn't believed.
int height_percent(face_program& master, std::string_view letter, float wanted) {
    constexpr int least = 75, most = 125;
    const glyph_shape* shape = wanted > 0 ? master.outline(master.glyph_named(letter)) : nullptr;
    if (!shape || shape->points.empty())
        return 100;
    // The highest point of the letter, in thousandths of the em like the wanted height. With 720
    // here, a wanted 660 gives 92 percent, while 500 would give 69, which is out of range and
    // leaves the letter at 100.
    const float own = std::ranges::max(shape->points, {}, &device_point::y).y * 1000 / master.units_per_em();
    const float percent = std::round(100 * wanted / own);
    return percent >= least && percent <= most ? static_cast<int>(percent) : 100;
}

substitute_faces emulate_font(rip_context* ctx, const font_description& wanted, const std::string& family, bool bold,
                              bool italic) {
    constexpr float regular_stem = 84, bold_stem = 140, thinnest = 64, thickest = 220;
    constexpr int step = 20; // a smaller difference isn't worth the master's hints
    float width = std::clamp(stem_width(wanted), thinnest, thickest);
    if (bold)
        width = std::max(width, bold_stem);
    // From here on the stem alone chooses the master, so a heavy font whose name doesn't say bold
    // still starts from the bold one.
    bold = width >= 110;
    face_program* master = standard_font(ctx, family, bold, italic);
    if (!master)
        return {};
    font_change change;
    // The cast and the division both cut towards zero. A width of 100 is 16 over the regular stem
    // and changes nothing, 120 is 20 under the bold one and gives -20, and 185 gives 40.
    change.thicker_stems = static_cast<int>(width - (bold ? bold_stem : regular_stem)) / step * step;
    change.thicker_bars = family == "Times" ? 0 : change.thicker_stems / 2;
    if (wanted.flags & font_description::small_capitals)
        change.letters = letter_case::small_capitals;
    else if (wanted.flags & font_description::all_capitals)
        change.letters = letter_case::all_capitals;
    change.capital_percent = height_percent(*master, "H", wanted.cap_height);
    // Without an x-height the small letters follow the capitals. An x-height that isn't believed
    // gives 100 instead, whatever the capitals have.
    change.small_percent = wanted.x_height > 0 ? height_percent(*master, "x", wanted.x_height) : change.capital_percent;
    return {master, emulated_font(ctx, *master, change)};
}

} // namespace

// Substitutes don't count. The question loads the font and may ask the host, and the answer is
// remembered for the later lookup.
bool font_is_known(rip_context* ctx, std::string_view name) { return any_font(ctx, without_subset_tag(name)); }

face_program* program_of_dictionary(rip_context* ctx, const ps_dict* font) {
    const font_instance* defined = font_of_dict(font);
    if (!defined || !defined->record->program)
        return nullptr;
    // FontName is part of the key, so dictionaries that share a record but differ in name get
    // entries of their own.
    const std::string key =
        "%job%" + std::to_string(defined->record->serial) + std::string(font_text_entry(ctx, font, "FontName"_n));
    return remembered(ctx, key, [&] { return font_of_dictionary(ctx, font); });
}

face_program* installed_font(rip_context* ctx, std::string_view name) {
    return remembered(ctx, "%font%" + std::string(name), [&] { return read_font(ctx, name, 0); });
}

// Entries from the job and the host go, also those that remember a failure, so the host is asked
// again afterwards. Pointers got from these entries mustn't be relied on after this call.
void forget_job_fonts(rip_context* ctx) {
    std::erase_if(ctx->fonts->installed, [](const auto& item) {
        if (item.first.starts_with("%font%") || item.first.starts_with("%ttfont%"))
            return false;
        program_release(item.second);
        return true;
    });
}

face_program* wide_font(rip_context* ctx) {
    return remembered(ctx, "%ttfont%", [&] {
        std::vector<uint8_t> bytes;
        return failed(read_font_resource(ctx, "%ttfont%n019002g_V8_1.ttf", bytes))
                   ? nullptr
                   : face_program::open(std::move(bytes));
    });
}

// By the table of the procedure set, whose rows are: (Arial,Bold) /Helvetica-Bold
face_program* fixed_substitute(rip_context* ctx, std::string_view name) {
    std::vector<uint8_t> data;
    if (failed(read_font_resource(ctx, "%resource%ProcSet/FauxFontInit", data)))
        return nullptr;
    std::string_view text(reinterpret_cast<const char*>(data.data()), data.size());
    // The brackets make the whole name match, so Arial doesn't find the row of Arial,Bold.
    const std::string row = "(" + std::string(name) + ") /";
    const size_t at = text.find(row);
    if (at == text.npos)
        return nullptr;
    text.remove_prefix(at + row.size());
    return installed_font(ctx, text.substr(0, text.find_first_of(" \n")));
}

// Goes from the closest match to the loosest: the name itself, a real face of the wanted style,
// the fixed table, and last the plain face made bolder or slanted.
substitute_faces font_by_name(rip_context* ctx, const font_description& wanted) {
    const std::string name = without_subset_tag(wanted.name);
    if (face_program* same = any_font(ctx, name))
        return unchanged(same, true);
    const size_t comma = name.rfind(',');
    const std::string family = name.substr(0, comma), style = comma == name.npos ? "" : name.substr(comma + 1);
    const bool bold = style == "Bold" || style == "BoldItalic", italic = style == "Italic" || style == "BoldItalic";
    face_program* styled = !italic ? nullptr
                           : bold  ? first_font(ctx, family, {"-BoldItalic", "-BoldOblique"})
                                   : first_font(ctx, family, {"-Italic", "-Oblique"});
    if (bold && !italic)
        styled = any_font(ctx, family + "-Bold");
    if (styled)
        return unchanged(styled, true);
    if (face_program* equal = fixed_substitute(ctx, name))
        return unchanged(equal);
    // A style other than these three can't be imitated, so the result is empty rather than a plain
    // face that ignores it.
    face_program* plain = style.empty() || bold || italic ? first_font(ctx, family, {"", "-Regular"}) : nullptr;
    if (!plain)
        return {};
    // Without a positive angle the slant is 12 degrees, a tangent of about 0.21. The limit of 45
    // keeps the tangent at 1 or less.
    const float angle = wanted.italic_angle > 0 ? std::min(wanted.italic_angle, 45.F) : 12;
    const font_change change{bold ? 30 : 0, bold ? 30 : 0,
                             italic ? std::tan(angle * std::numbers::pi_v<float> / 180) : 0};
    return {plain, emulated_font(ctx, *plain, change), true};
}

substitute_faces font_for_collection(rip_context* ctx, std::string_view ordering, const font_description& wanted) {
    using names = std::initializer_list<const char*>;
    static const struct {
        std::string_view ordering;
        names fonts[4]; // fixed pitch adds 1 to the place, and serifs add 2
        const char* bold;
    } usual[] = {
        {"Japan1",
         {{"MS-PGothic", "IPAPGothic"},
          {"MS-Gothic", "IPAGothic"},
          {"MS-PMincho", "IPAPMincho"},
          {"MS-Mincho", "IPAMincho"}},
         ""},
        {"CNS1",
         {{"MicrosoftJhengHeiRegular"}, {"MicrosoftJhengHeiRegular"}, {"PMingLiU"}, {"MingLiU"}},
         "MicrosoftJhengHeiBold"},
        {"GB1",
         {{"MicrosoftYaHei"}, {"SimHei"}, {"SimSun", "FangSong", "NSimSun"}, {"SimSun", "FangSong", "NSimSun"}},
         "MicrosoftYaHei-Bold"},
        {"Korea1", {{"Gulim"}, {"GulimChe"}, {"Batang", "Gungsuh"}, {"BatangChe", "GungsuhChe"}}, ""},
    };
    for (const auto& row : usual) {
        if (row.ordering != ordering)
            continue;
        // The bold face is taken before pitch is looked at, so a bold fixed-pitch GB1 font gets
        // MicrosoftYaHei-Bold and not SimHei. Serif fonts keep their usual faces at any weight.
        const bool bold = wanted.weight > 450 && !(wanted.flags & font_description::serif);
        face_program* face = bold ? any_font(ctx, row.bold) : nullptr;
        return unchanged(face ? face : first_font(ctx, "", row.fonts[wanted.flags & 3]));
    }
    return {};
}

substitute_faces substitute_font(rip_context* ctx, const font_description& wanted, bool emulate) {
    // Only lower-case letters and digits are left, so that Times New Roman,Bold is searched as
    // timesnewromanbold and spelling with spaces or hyphens doesn't matter.
    std::string plain;
    for (char c : without_subset_tag(wanted.name))
        if (std::isalnum(static_cast<unsigned char>(c)))
            plain += static_cast<char>(std::tolower(static_cast<unsigned char>(c)));
    const auto says = [&](auto... words) { return ((plain.find(words) != std::string::npos) || ...); };
    const auto is = [&](int32_t flags) { return (wanted.flags & flags) != 0; };
    const bool courier = says("courier", "mono", "consolas", "typewriter");
    const bool sans =
        says("arial", "helvetica", "sans", "gothic", "verdana", "tahoma", "calibri", "univers", "frutiger");
    const bool roman = says("times", "roman", "serif", "garamond", "georgia", "palatino", "book", "minion");
    // Drawing programs call every font a script, Arial too, so a known name tells more than that flag.
    const bool script = is(font_description::script) && !courier && !sans && !roman;
    const bool bold = is(font_description::force_bold) || says("bold", "black", "heavy", "demi");
    const bool italic = script || is(font_description::italic) || wanted.italic_angle != 0 || says("italic", "oblique");
    // Symbol fonts are settled before the text families, since their characters have no
    // counterpart there. Segoe UI Symbol is let through to the families below.
    if (says("symbol") && !says("segoe"))
        return unchanged(installed_font(ctx, "Symbol"));
    if (says("dingbat"))
        return unchanged(installed_font(ctx, "ZapfDingbats"));
    if (is(font_description::fixed_pitch) || courier) {
        substitute_faces found = unchanged(standard_font(ctx, "Courier", bold, italic));
        found.other_design = !says("courier", "liberationmono");
        return found;
    }
    // Sans is asked first because a name can hold both words: MS Sans Serif contains serif too,
    // but gets Helvetica.
    const bool serif = !sans && (script || roman || is(font_description::serif));
    const std::string family = serif ? "Times" : says("narrow", "condensed") ? "Helvetica-Narrow" : "Helvetica";
    // The Liberation fonts are drawn after Arial, Times and Courier. Every form of an office program names one.
    const bool same_design =
        says("arial", "helvetica", "times", "liberation") && !says("black", "light", "thin", "heavy");
    // Arial is shown with Helvetica as it is, but Arial Black counts as another design and is
    // emulated if the caller allows it.
    substitute_faces found = emulate && !same_design ? emulate_font(ctx, wanted, family, bold, italic)
                                                     : unchanged(standard_font(ctx, family, bold, italic));
    found.other_design = !same_design;
    return found;
}

} // namespace rip
