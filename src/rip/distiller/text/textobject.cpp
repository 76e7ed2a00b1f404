// Fonts are selected at size 1, and the text matrix carries the size. The writer follows the position that a reader
// works out from the numbers as they were written, so that their rounding never adds up along a line or a page.
#include "rip/distiller/text/textobject.h"

#include "rip/distiller/writer/serialise.h"

#include <cmath>

namespace rip {
namespace {

constexpr double largest_kern = 32000;       // that every reader takes
constexpr double tolerance = 0.02;           // in points: how far a glyph may lie from its place
constexpr size_t most_glyphs_in_show = 2000; // Old readers bound the length of strings and arrays.

struct text_point {
    double x = 0, y = 0;
};

double rounded(double value, double scale) { return std::round(value * scale) / scale; }

class text_object final : public dist_open_text {
public:
    explicit text_object(dist_content& target) : content(target) {}

    void show(dist_font& font, const dist_glyph& glyph, const rip_matrix& text_to_device) {
        if (content.open_text != this) {
            dist_flush_marks(content);
            dist_emit(content, "BT\n");
            content.open_text = this;
            has_matrix = false;
        }
        if (content.emitted.text.font != &font.object)
            select(font);
        const rip_matrix m = dist_to_stream(content, text_to_device);
        text_point place{m.tx, m.ty};
        if (font.vertical) {
            const double x = glyph.vertical_origin.x / 1000, y = glyph.vertical_origin.y / 1000;
            place = {place.x + x * m.a + y * m.c, place.y + x * m.b + y * m.d};
        }
        if (!has_matrix || !is_in_force(m))
            set_matrix(m, place);
        else
            go_to(to_text_space(place), font.vertical);

        if (font.face.by_cid)
            codes += static_cast<char>(glyph.code >> 8);
        codes += static_cast<char>(glyph.code);
        ++held;
        content.text_waits = true;
        if (font.vertical)
            pen.y += glyph.vertical_advance / 1000;
        else
            pen.x += glyph.width / 1000;
    }

    void flush(dist_content&) override {
        const bool kerned = !array.empty();
        end_string();
        dist_emit(content, kerned ? '[' + array + "]TJ\n" : array + "Tj\n");
        array.clear();
        held = 0;
    }

    void end(dist_content&) override { dist_emit(content, "ET\n"); }

private:
    void select(dist_font& font) {
        dist_emit_resource(content, dist_resource::font, font.object, "F");
        dist_emit(content, " 1 Tf\n");
        content.emitted.text.font = &font.object;
        font.used = true;
    }

    // Matrices that are worked out along different ways differ in their last bits.
    bool is_in_force(const rip_matrix& m) const {
        return std::max({std::fabs(m.a - wanted.a), std::fabs(m.b - wanted.b), std::fabs(m.c - wanted.c),
                         std::fabs(m.d - wanted.d)}) <= size * 1e-6;
    }

    void emit_numbers(std::initializer_list<double> numbers, std::string_view name) {
        constexpr int digits = 6;
        for (double number : numbers)
            dist_emit_real(content, number, digits);
        dist_emit(content, name);
    }

    void set_matrix(const rip_matrix& m, text_point place) {
        wanted = m;
        has_matrix = true;
        size = std::max(std::hypot(m.a, m.b), std::hypot(m.c, m.d));
        const double scale = size < 1 ? 1e6 : 1e4;
        across = {rounded(m.a, scale), rounded(m.b, scale)};
        up = {rounded(m.c, scale), rounded(m.d, scale)};
        origin = {rounded(place.x, 1e4), rounded(place.y, 1e4)};
        line = pen = {};
        emit_numbers({across.x, across.y, up.x, up.y, origin.x, origin.y}, "Tm\n");
        // Nothing can be placed by a matrix that rounding has made singular.
        has_matrix = across.x * up.y != across.y * up.x;
    }

    text_point to_text_space(text_point place) const {
        const double x = place.x - origin.x, y = place.y - origin.y, determinant = across.x * up.y - across.y * up.x;
        return {(x * up.y - y * up.x) / determinant, (y * across.x - x * across.y) / determinant};
    }

    void go_to(text_point target, bool vertical) {
        const double along = vertical ? target.y - pen.y : target.x - pen.x;
        const double aside = vertical ? target.x - pen.x : target.y - pen.y;
        const dist_kerning& kerning = content.state.kerning;
        const double kern = std::fabs(along * 1000) < kerning.half_unit ? 0 : rounded(-along * 1000, kerning.scale);
        const double miss = std::max(std::fabs(aside), std::fabs(along + kern / 1000)) * size;
        if (miss > tolerance || std::fabs(kern) > largest_kern || held >= most_glyphs_in_show || (kern != 0 && !held)) {
            new_line(target);
        } else if (kern != 0) {
            end_string();
            dist_format_number(content.state, array, kern, kerning.digits);
            (vertical ? pen.y : pen.x) -= kern / 1000;
        }
    }

    void new_line(text_point target) {
        const double scale = size > 100 ? 1e6 : 1e4;
        const text_point by{rounded(target.x - line.x, scale), rounded(target.y - line.y, scale)};
        emit_numbers({by.x, by.y}, "Td\n");
        line = pen = {line.x + by.x, line.y + by.y};
    }

    void end_string() {
        dist_pdf_string(content.state, array, codes);
        codes.clear();
    }

    dist_content& content;

    // The text matrix as it was asked for, and as it was written.
    bool has_matrix = false;
    rip_matrix wanted;
    text_point across, up, origin;
    double size = 0;

    text_point line, pen; // in text space: the start of the line, and the place of the next glyph

    // What is held back: the strings and numbers of a TJ array, and the codes of its last string.
    std::string array, codes;
    size_t held = 0;
};

} // namespace

void dist_text_show(dist_content& content, dist_coded_glyph glyph, const rip_matrix& text_to_device) {
    content.part<text_object>().show(*glyph.font, *glyph.glyph, text_to_device);
}

} // namespace rip
