// Fonts of the machine, and which of them stands for a font that is missing.
#include "rip/fonts/font.h"
#include "rip/fonts/program.h"

#include <algorithm>
#include <cctype>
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
    if (depth > 4 || name.empty() || name.find_first_of("%/ ") != std::string_view::npos ||
        failed(read_font_resource(ctx, "%font%" + std::string(name), data)))
        return nullptr;
    const std::string_view text(reinterpret_cast<const char*>(data.data()), data.size());
    if (constexpr std::string_view mark = "StartData "; text.substr(0, 1024).find(mark) != std::string_view::npos) {
        data.erase(data.begin(), data.begin() + static_cast<ptrdiff_t>(text.find(mark) + mark.size()));
        return face_program::open(std::move(data));
    }
    const size_t second = text.rfind('/');
    if (text.size() > 4096 || second == std::string_view::npos)
        return nullptr;
    const std::string_view other = text.substr(second + 1, text.find_first_of(" \r\n", second) - second - 1);
    return other == name ? nullptr : read_font(ctx, other, depth + 1);
}

} // namespace

face_program* installed_font(rip_context* ctx, std::string_view name) {
    auto& known = ctx->fonts->installed;
    if (const auto found = known.find(name); found != known.end())
        return found->second;
    return known[std::string(name)] = read_font(ctx, name, 0);
}

face_program* substitute_font(rip_context* ctx, std::string_view name, font_style style) {
    if (name.size() > 7 && name[6] == '+')
        name.remove_prefix(7);
    if (face_program* same = installed_font(ctx, name))
        return same;
    std::string plain;
    for (char c : name)
        if (std::isalnum(static_cast<unsigned char>(c)))
            plain += static_cast<char>(std::tolower(static_cast<unsigned char>(c)));
    const auto says = [&](auto... words) { return ((plain.find(words) != std::string::npos) || ...); };
    const bool bold = style.bold || says("bold", "black", "heavy", "demi");
    const bool italic = style.italic || says("italic", "oblique");
    if (says("symbol") && !says("segoe"))
        return installed_font(ctx, "Symbol");
    if (says("dingbat"))
        return installed_font(ctx, "ZapfDingbats");
    const bool sans =
        says("arial", "helvetica", "sans", "gothic", "verdana", "tahoma", "calibri", "univers", "frutiger");
    if (style.fixed_pitch || says("courier", "mono", "consolas", "typewriter"))
        return installed_font(ctx, bold     ? italic ? "Courier-BoldOblique" : "Courier-Bold"
                                   : italic ? "Courier-Oblique"
                                            : "Courier");
    if (!sans && (style.serif || says("times", "roman", "serif", "garamond", "georgia", "palatino", "book", "minion")))
        return installed_font(ctx, bold     ? italic ? "Times-BoldItalic" : "Times-Bold"
                                   : italic ? "Times-Italic"
                                            : "Times-Roman");
    const bool narrow = says("narrow", "condensed");
    if (narrow)
        return installed_font(ctx, bold     ? italic ? "Helvetica-Narrow-BoldOblique" : "Helvetica-Narrow-Bold"
                                   : italic ? "Helvetica-Narrow-Oblique"
                                            : "Helvetica-Narrow");
    return installed_font(ctx, bold     ? italic ? "Helvetica-BoldOblique" : "Helvetica-Bold"
                               : italic ? "Helvetica-Oblique"
                                        : "Helvetica");
}

} // namespace rip
