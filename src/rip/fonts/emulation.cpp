/*
 * Derives altered fonts from a master font by redrawing its outlines on an em of 1000 units.
 * emulated_font changes every glyph at once, for weight, slant, height or small capitals, and
 * keeps the assembled font in a table under a name made from the change. A fitted_program instead
 * collects single glyphs with their own width and stretch, and draws or exports them from the
 * master on request. Both turn shapes into charstrings through charstring_pen. The last function
 * stands apart and reads a stem width from the ending of a font's name.
 */
#include "rip/fonts/emulation.h"

#include "rip/fonts/cff/flatten.h"
#include "rip/fonts/font.h"
#include "rip/fonts/program.h"
#include "rip/fonts/shape.h"

#include <algorithm>
#include <cmath>
#include <string>

namespace rip {
namespace {

constexpr float em = 1000, capital_height = 700, small_capital_size = 0.78F;

float cross(device_point a, device_point b) { return a.x * b.y - a.y * b.x; }

// Calls `use` with the points of each contour, control points included.
void for_contours(glyph_shape& shape, auto use) {
    // Both are indices into the points. A contour is complete only when the next move arrives, so
    // the last one is handed over after the loop.
    size_t begin = 0, end = 0;
    for (const glyph_shape::step step : shape.steps) {
        if (step == glyph_shape::to_move && end > begin)
            use(std::span(shape.points).subspan(begin, end - begin));
        if (step == glyph_shape::to_move)
            begin = end;
        end += static_cast<size_t>(glyph_shape::points_of(step));
    }
    if (end > begin)
        use(std::span(shape.points).subspan(begin));
}

// The unit vector from a point to the next different one of its contour, going by `step` places.
device_point direction(std::span<const device_point> points, size_t from, size_t step) {
    // A step of size - 1 walks backwards, because the index wraps around. Points within half a
    // unit count as the same, since a control point lying on its end point gives no usable
    // direction. If all of them coincide, the result is the zero vector.
    for (size_t i = (from + step) % points.size(); i != from; i = (i + step) % points.size()) {
        const float x = points[i].x - points[from].x, y = points[i].y - points[from].y, length = std::hypot(x, y);
        if (length > 0.5F)
            return {x / length, y / length};
    }
    return {};
}

// Moves every edge of the control polygons away from the ink.
void offset(glyph_shape& shape, device_point by) {
    // This sums twice the signed area of all contours. Outer contours outweigh their holes, so the
    // sign tells which way the outer ones run. One sign serves the whole shape: holes run the
    // other way, and so they shrink while the outside grows.
    float area = 0;
    for_contours(shape, [&](std::span<device_point> points) {
        for (size_t i = 0; i < points.size(); ++i)
            area += cross(points[i], points[(i + 1) % points.size()]);
    });
    const float side = area < 0 ? -1 : 1;
    for_contours(shape, [&](std::span<device_point> points) {
        // Directions must come from the unmoved points, or each corner would be bent by the shift
        // of the one before it.
        const std::vector<device_point> old(points.begin(), points.end());
        for (size_t i = 0; i < old.size(); ++i) {
            const device_point back = direction(old, i, old.size() - 1), on = direction(old, i, 1);
            // A corner goes to where its moved edges meet. The limit keeps sharp ones from growing spikes.
            const float reach = side / std::max(1 - back.x * on.x - back.y * on.y, 0.5F);
            // Take the corner (0, 0) of a counterclockwise square: on is (1, 0), back is (0, 1)
            // and reach is 1, so the corner moves to (-by.x, -by.y). On a straight edge the
            // difference of the directions has length 2 and reach is a half, which again gives the
            // plain distance.
            points[i].x += (on.y - back.y) * reach * by.x;
            points[i].y -= (on.x - back.x) * reach * by.y;
        }
    });
}

// What glyph_shape::replay draws with.
struct charstring_pen {
    t2_writer writer;
    // This is the current point before rounding, which quad needs as the exact start of its curve.
    device_point at;

    static t2_point whole(float x, float y) {
        const auto fixed = [](float v) {
            // The clamp keeps the shift to 16.16 within 32 bits.
            return static_cast<int32_t>(std::lround(std::clamp(v, -8000.F, 8000.F))) << 16;
        };
        return {fixed(x), fixed(y)};
    }
    t2_point go(float x, float y) {
        at = {x, y};
        return whole(x, y);
    }
    void move(float x, float y) { writer.move(go(x, y)); }
    void line(float x, float y) { writer.line(go(x, y)); }
    void quad(float cx, float cy, float x, float y) {
        // A quadratic curve equals the cubic whose control points lie two thirds of the way from
        // each end to the quadratic's control point.
        curve((at.x + 2 * cx) / 3, (at.y + 2 * cy) / 3, (x + 2 * cx) / 3, (y + 2 * cy) / 3, x, y);
    }
    void curve(float x1, float y1, float x2, float y2, float x, float y) {
        writer.curve(whole(x1, y1), whole(x2, y2), go(x, y));
    }
    void close() { writer.close(); }
};

// Returns the capital of a small Latin letter, or 0 for any other glyph.
uint32_t capital_of(face_program& master, uint32_t glyph) {
    std::string name(master.glyph_name(glyph));
    if (name.empty() || name[0] < 'a' || name[0] > 'z')
        return 0;
    // Only the ligatures need two capitals: "ae" becomes "AE", but "aacute" becomes "Aacute".
    const size_t letters = name == "ae" || name == "oe" ? 2 : 1;
    for (size_t i = 0; i < letters; ++i)
        name[i] = static_cast<char>(name[i] - 'a' + 'A');
    return master.glyph_named(name);
}

// The font's bounding box grows around the glyph.
byte_buffer changed_glyph(face_program& master, uint32_t glyph, font_change change, cff_record& font) {
    float scale = em / master.units_per_em();
    // A result of 0 means there is no capital to use, and the glyph stays as it is. Otherwise
    // name, advance and outline below all come from the capital.
    if (const uint32_t capital = change.letters == letter_case::normal ? 0 : capital_of(master, glyph)) {
        glyph = capital;
        if (change.letters == letter_case::small_capitals) {
            scale *= small_capital_size;
            change.thicker_stems += 10; // about what the smaller size takes away
        }
    }
    const std::string_view name = master.glyph_name(glyph);
    // Only glyphs named by a single capital letter take capital_percent. All others, digits
    // included, take small_percent.
    const bool is_capital = name.size() == 1 && name[0] >= 'A' && name[0] <= 'Z';
    const float height = static_cast<float>(is_capital ? change.capital_percent : change.small_percent) / 100;
    const float advance = std::max(master.advance(glyph), 0.F) * scale;
    const glyph_shape* outline = master.outline(glyph);
    glyph_shape shape = outline ? *outline : glyph_shape{};
    for (device_point& p : shape.points)
        p = {p.x * scale, p.y * scale * height};
    // Each stem has two edges, so each edge moves by half: 20 units more make a shift of 10.
    const device_point by{static_cast<float>(change.thicker_stems) / 2, static_cast<float>(change.thicker_bars) / 2};
    offset(shape, by);
    // The glyph goes back into the room that it had.
    const float narrower = advance > 4 * std::abs(by.x) ? advance / (advance + 2 * by.x) : 1;
    for (device_point& p : shape.points) {
        // A capital from 0 to 700 that has grown to -10 and 710 comes back to 0 and 700. The slant
        // uses the new height, so y must be set before x.
        p.y = (p.y + by.y) * capital_height / (capital_height + 2 * by.y);
        p.x = (p.x + by.x) * narrower + p.y * change.slant;
        font.bbox = {std::min(font.bbox[0], std::floor(p.x)), std::min(font.bbox[1], std::floor(p.y)),
                     std::max(font.bbox[2], std::ceil(p.x)), std::max(font.bbox[3], std::ceil(p.y))};
    }
    charstring_pen pen;
    shape.replay(pen);
    return pen.writer.finish(std::round(advance), font.priv);
}

face_program* make_font(face_program& master, const font_change& change, const std::string& name) {
    cff_build font;
    font.name = name;
    font.glyphs.resize(master.glyph_count());
    // Glyphs keep the master's numbers, so a glyph number means the same in both fonts. Nameless
    // ones are called after their number, such as "g12".
    for (uint32_t i = 0; i < font.glyphs.size(); ++i) {
        const std::string_view own = i ? master.glyph_name(i) : ".notdef";
        font.glyphs[i].name = own.empty() ? "g" + std::to_string(i) : std::string(own);
        font.glyphs[i].charstring = changed_glyph(master, i, change, font.top);
    }
    return face_program::open(cff_assemble(font));
}

} // namespace

face_program* emulated_font(rip_context* ctx, face_program& master, const font_change& change) {
    // Glyphs are changed by way of their names, and the new font is filed under the master's name,
    // so fonts without these are returned unchanged.
    if (change == font_change{} || !master.name() || master.is_cid_keyed())
        return &master;
    std::string name = master.name();
    // The slant counts in whole hundredths, so slants that agree in these share one font.
    for (const int number : {change.thicker_stems, change.thicker_bars, static_cast<int>(change.slant * 100),
                             static_cast<int>(change.letters), change.capital_percent, change.small_percent})
        name += "_" + std::to_string(number);
    // The entry starts as null and stays so if the font can't be made. Later calls then return the
    // master without trying again.
    const auto [place, added] = ctx->fonts->installed.try_emplace("%emulated%" + name, nullptr);
    if (added)
        place->second = make_font(master, change, name);
    return place->second ? place->second : &master;
}

// ----- fitted programs

fitted_program::fitted_program(rip_context* ctx, face_program& source)
    : master(&source), description(*source.describe(ctx)) {
    ++source.uses;
    constexpr rip_matrix usual{1 / em, 0, 0, 1 / em, 0, 0};
    cff_record& top = description.font.top;
    // The master's own charstrings can be passed on only if they already use this em and a single
    // Private DICT.
    keeps_hints = !source.truetype() && description.font.dicts.empty() && top.font_matrix == usual;
    for (float& edge : top.bbox)
        edge *= em / source.units_per_em();
    // Zones and stems in other units, or from several dictionaries, wouldn't suit the redrawn
    // glyphs.
    if (!keeps_hints)
        top.priv = {};
    top.font_matrix = usual;
    // These identifiers promise unchanged glyphs, and an interpreter could otherwise reuse cached
    // ones of the master.
    top.cid_keyed = top.has_unique_id = false;
    top.xuid.clear();
    description.font.dicts.clear();
}

float fitted_program::units_per_em() const { return em; }

uint32_t fitted_program::add(std::optional<uint32_t> glyph, float width, float stretch) {
    // The width arrives in ems, so 0.5 is stored as 500. Without a source glyph the entry is a
    // blank with just this width.
    glyphs.push_back({glyph, width * em, stretch});
    return static_cast<uint32_t>(glyphs.size() - 1);
}

std::optional<float> fitted_program::unstretched_width(uint32_t glyph) const {
    if (is_stretched(glyph))
        return std::nullopt;
    const fitted_glyph& fitted = glyphs[glyph];
    return fitted.source ? master->advance(*fitted.source) / master->units_per_em() : fitted.width / em;
}

glyph_shape fitted_program::shape_of(const fitted_glyph& glyph) {
    const glyph_shape* outline = glyph.source ? master->outline(*glyph.source) : nullptr;
    glyph_shape shape = outline ? *outline : glyph_shape{};
    const float scale = em / master->units_per_em();
    // The stretch applies to x alone, so heights are those of the master.
    for (device_point& p : shape.points)
        p = {p.x * scale * glyph.stretch, p.y * scale};
    return shape;
}

bool fitted_program::draw(rip_context*, uint32_t glyph, outline_builder& out, device_point& advance) {
    if (glyph >= glyphs.size())
        return false;
    advance = {glyphs[glyph].width, 0};
    shape_of(glyphs[glyph]).replay(out);
    out.close();
    return true;
}

bool fitted_program::export_glyph(rip_context* ctx, uint32_t glyph, exported_glyph& out, std::optional<float> width) {
    if (glyph >= glyphs.size())
        return false;
    const fitted_glyph& fitted = glyphs[glyph];
    const float advance = width.value_or(fitted.width);
    // This route keeps the hints. If the master can't export the glyph, it is redrawn below and
    // `out` is replaced as a whole.
    if (keeps_hints && fitted.source && fitted.stretch == 1 && master->export_glyph(ctx, *fitted.source, out, advance))
        return true;
    charstring_pen pen;
    shape_of(fitted).replay(pen);
    out = {pen.writer.finish(advance, description.font.top.priv), 0, advance, 0, 0, {}};
    return true;
}

// ----- names

int stem_width_of_name(std::string_view name) {
    static constexpr struct {
        int width;
        std::string_view endings[6];
    } weights[] = {
        {40, {"UL", "ULt", "UltraLight", "Ultralight"}},
        {50, {"XL", "EL", "Xlt", "ExLt", "ExtraLight", "Extralight"}},
        {60, {"Lt", "Light"}},
        {75, {"SM", "SMd", "SeMd", "SemiMedium", "Semimedium"}},
        {90, {"Md", "Rg", "Medium", "Regular", "Roman", "Normal"}},
        {100, {"Bk", "Book"}},
        {110, {"SB", "SBd", "SeBd", "Semi", "SemiBold", "Semibold"}},
        {120, {"DB", "DBd", "DeBd", "Demi", "DemiBold", "Demibold"}},
        {130, {"Bd", "Bold"}},
        {140, {"Heavy"}},
        {160, {"EB", "XB", "ExtraBold", "Extrabold"}},
        {180, {"UB", "UltraBold", "Ultrabold"}},
        {200, {"Black"}},
    };
    // This removes a tag at the end of the name, such as "+ABCDEF", which would hide the weight.
    if (name.size() > 8 && name[name.size() - 7] == '+')
        name.remove_suffix(7);
    // Passes repeat until one removes nothing, as endings can be stacked: "BoldItalicMT" loses
    // "MT" first and "Italic" in the next pass.
    for (size_t before = 0; before != name.size();) {
        before = name.size();
        for (const std::string_view ending : {"BT", "It", "Italic", "Ob", "Oblique", "MT"})
            if (name.ends_with(ending))
                name.remove_suffix(ending.size());
    }
    int width = 0;
    size_t longest = 0;
    for (const auto& weight : weights)
        for (const std::string_view ending : weight.endings)
            if (ending.size() > longest && name.ends_with(ending)) {
                // The longest ending wins, so "ExtraBold" gives 160 although "Bold" matches too.
                // Unfilled places in the table are empty and never longer than 0. A name without a
                // known weight gives 0.
                longest = ending.size();
                width = weight.width;
            }
    return width;
}

} // namespace rip
