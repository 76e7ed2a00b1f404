// Fonts are selected at size 1, and the text matrix carries the size. The writer follows the position that a reader
// works out from the numbers as they were written, so that their rounding never adds up along a line or a page.
#include "rip/distiller/text/textobject.h"

#include "rip/distiller/writer/serialise.h"

#include <algorithm>
#include <cmath>

namespace rip {
namespace {

constexpr double largest_kern = 32000;       // PDF 1.4 knows no number beyond 32767.
constexpr double tolerance = 0.02;           // A glyph may lie this many points from its place.
constexpr double largest_slack = 0.002;      // A correction of this many points can wait for a later glyph.
constexpr size_t most_glyphs_in_show = 2000; // PDF 1.4 bounds the length of strings and arrays.
constexpr size_t most_remembered = 1024;     // A stream remembers only this many of its last glyphs.

struct text_point {
    double x = 0, y = 0;
};

double rounded(double value, double scale) { return std::round(value * scale) / scale; }

// Distances between glyphs are in the unit and the sense of a TJ array.
struct held_glyph {
    uint16_t code;
    dist_text_mode mode;
    double kern_before;
    text_point place; // It is in the stream's coordinates, before any vertical origin.
};

// The value that stands for most of the kerns, or the one in force where there are too few to pay for a change.
double usual_kern(std::vector<double>& kerns, double in_force, double slack) {
    if (kerns.empty())
        return in_force;
    const auto middle = kerns.begin() + std::ssize(kerns) / 2;
    std::ranges::nth_element(kerns, middle);
    const auto count_near = [&](double value) {
        return std::ranges::count_if(kerns, [=](double kern) { return std::fabs(kern - value) <= slack / 4; });
    };
    return count_near(*middle) > count_near(in_force) + 2 ? *middle : in_force;
}

class text_object final : public dist_open_text {
public:
    explicit text_object(dist_content& target) : content(target) {}

    void show(dist_font& font, const dist_glyph& glyph, const rip_matrix& text_to_device, dist_text_mode mode) {
        if (content.open_text != this || is_complete) {
            dist_flush_marks(content);
            dist_emit(content, "BT\n");
            content.open_text = this;
            has_matrix = is_complete = false;
        }
        if (content.emitted.text.font != &font.object)
            select(font);
        shown = &font;
        const rip_matrix m = dist_to_stream(content, text_to_device);
        text_point place{m.tx, m.ty};
        if (font.vertical) {
            const double x = glyph.vertical_origin.x / 1000, y = glyph.vertical_origin.y / 1000;
            place = {place.x + x * m.a + y * m.c, place.y + x * m.b + y * m.d};
        }
        double kern = 0;
        if (!has_matrix || !is_in_force(m))
            set_matrix(m, place);
        else if (advance_is_doubtful && mode != dist_text_mode::invisible)
            new_line(to_text_space(place));
        else
            kern = go_to(to_text_space(place), font.vertical);
        if (mode == dist_text_mode::invisible && font.face.kind == dist_face_kind::procedures)
            advance_is_doubtful = true;

        held.push_back({glyph.code, mode, kern, {m.tx, m.ty}});
        if (mode != dist_text_mode::clip)
            remember({&font, glyph.code, m.tx, m.ty});
        content.text_waits = true;
        if (font.vertical)
            pen.y += glyph.vertical_advance / 1000;
        else
            pen.x += glyph.width / 1000;
    }

    bool is_held(std::span<const dist_placed_glyph> glyphs) const {
        const auto is_same = [this](const dist_placed_glyph& glyph, const held_glyph& known) {
            const rip_matrix m = dist_to_stream(content, glyph.text_to_device);
            return known.mode == dist_text_mode::fill && glyph.coded.font == shown &&
                   glyph.coded.glyph->code == known.code && is_in_force(m) &&
                   std::hypot(m.tx - known.place.x, m.ty - known.place.y) <= tolerance;
        };
        return content.open_text == this && !glyphs.empty() && held.size() >= glyphs.size() &&
               std::equal(glyphs.begin(), glyphs.end(), held.end() - std::ssize(glyphs), is_same);
    }

    bool was_shown(const dist_placed_glyph& glyph) const {
        const rip_matrix m = dist_to_stream(content, glyph.text_to_device);
        return std::ranges::any_of(remembered, [&](const dist_shown_glyph& known) {
            return known.font == glyph.coded.font && known.code == glyph.coded.glyph->code &&
                   std::hypot(m.tx - known.x, m.ty - known.y) <= tolerance;
        });
    }

    void remember(const dist_shown_glyph& glyph) {
        if (remembered.size() < most_remembered) {
            remembered.push_back(glyph);
            return;
        }
        remembered[oldest] = glyph;
        oldest = (oldest + 1) % most_remembered;
    }

    std::span<const dist_shown_glyph> all_remembered() const { return remembered; }

    void complete() { is_complete = true; }

    // The glyphs before them stay in one string with them, unless `change` writes something.
    void stroke_held(size_t count, const std::function<void()>& change) {
        const auto first = held.end() - static_cast<std::ptrdiff_t>(count);
        std::vector<held_glyph> stroked(first, held.end());
        held.erase(first, held.end());
        content.text_waits = !held.empty();
        double& along = shown->vertical ? pen.y : pen.x;
        const double place = along;
        change();
        stroked.front().kern_before += (std::exchange(along, place) - place) * 1000;
        for (held_glyph& glyph : stroked) {
            glyph.mode = dist_text_mode::fill_and_stroke;
            held.push_back(glyph);
        }
        content.text_waits = true;
    }

    // Tc and Tw take what the glyphs' distances have in common, and the array the rest.
    void flush(dist_content&) override {
        choose_spacing();
        std::string array, codes;
        bool kerned = false;
        const auto end_string = [&] {
            if (!codes.empty())
                dist_pdf_string(content.state, array, std::exchange(codes, {}));
        };
        const auto write = [&] {
            end_string();
            if (!array.empty())
                dist_emit(content, std::exchange(kerned, false) ? '[' + array + "]TJ\n" : array + "Tj\n");
            array.clear();
        };
        double owed = 0;
        for (const held_glyph& glyph : held) {
            if (content.emitted.text.render_mode != static_cast<int8_t>(glyph.mode)) {
                write();
                set_mode(glyph.mode);
            }
            owed += glyph.kern_before;
            const double kern = std::fabs(owed - std::round(owed)) <= slack() ? std::round(owed) : owed;
            if (kern != 0) {
                end_string();
                dist_format_number(content.state, array, kern, content.state.kerning.digits);
                kerned = true;
            }
            shown->append_code(codes, glyph.code);
            owed -= kern + char_kern + (shown->is_space(glyph.code) ? word_kern : 0);
        }
        write();
        (shown->vertical ? pen.y : pen.x) += owed / 1000;
        held.clear();
    }

    // The spacing outlasts a text object, and forms would inherit it.
    void end(dist_content&) override {
        set_spacing(0, 0);
        dist_emit(content, "ET\n");
        // Ghostscript 10.0 loses the text of an object that begins in this mode and leaves it, even if a form has that
        // object.
        if (content.emitted.text.render_mode == static_cast<int8_t>(dist_text_mode::clip))
            set_mode(dist_text_mode::fill);
    }

private:
    double slack() const { return std::min(20 * content.state.kerning.half_unit, largest_slack * 1000 / size); }

    void set_mode(dist_text_mode mode) {
        const auto operand = static_cast<int8_t>(mode);
        dist_emit(content, std::to_string(operand) + " Tr\n");
        content.emitted.text.render_mode = operand;
    }

    void choose_spacing() {
        // The glyphs of a Type 3 font may show text themselves.
        if (shown->face.kind == dist_face_kind::procedures)
            return set_spacing(0, 0);
        std::vector<double> after_letters, after_spaces;
        for (size_t i = 1; i < held.size(); ++i)
            (shown->is_space(held[i - 1].code) ? after_spaces : after_letters).push_back(held[i].kern_before);
        const double letters = usual_kern(after_letters, char_kern, slack());
        for (double& kern : after_spaces)
            kern = rounded(kern - letters, content.state.kerning.scale);
        set_spacing(letters, usual_kern(after_spaces, word_kern, slack()));
    }

    void set_spacing(double letters, double words) {
        const auto set = [this](double& in_force, double kern, std::string_view name) {
            if (std::exchange(in_force, kern) == kern)
                return;
            dist_emit_real(content, -kern / 1000, content.state.kerning.digits + 3);
            dist_emit(content, name);
        };
        set(char_kern, letters, "Tc\n");
        set(word_kern, words, "Tw\n");
    }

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
        dist_emit(content, {}); // The glyphs that wait belong to the old matrix.
        wanted = m;
        has_matrix = true;
        size = std::max(std::hypot(m.a, m.b), std::hypot(m.c, m.d));
        const double scale = size < 1 ? 1e6 : 1e4;
        across = {rounded(m.a, scale), rounded(m.b, scale)};
        up = {rounded(m.c, scale), rounded(m.d, scale)};
        origin = {rounded(place.x, 1e4), rounded(place.y, 1e4)};
        line = pen = {};
        advance_is_doubtful = false;
        emit_numbers({across.x, across.y, up.x, up.y, origin.x, origin.y}, "Tm\n");
        // Nothing can be placed by a matrix that rounding has made singular.
        has_matrix = across.x * up.y != across.y * up.x;
    }

    text_point to_text_space(text_point place) const {
        const double x = place.x - origin.x, y = place.y - origin.y, determinant = across.x * up.y - across.y * up.x;
        return {(x * up.y - y * up.x) / determinant, (y * across.x - x * across.y) / determinant};
    }

    // Returns the kern before the next glyph.
    double go_to(text_point target, bool vertical) {
        const double along = vertical ? target.y - pen.y : target.x - pen.x;
        const double aside = vertical ? target.x - pen.x : target.y - pen.y;
        const dist_kerning& kerning = content.state.kerning;
        const double kern = std::fabs(along * 1000) < kerning.half_unit ? 0 : rounded(-along * 1000, kerning.scale);
        const double miss = std::max(std::fabs(aside), std::fabs(along + kern / 1000)) * size;
        const bool needs_array = held.empty() && std::fabs(kern) > slack();
        if (miss > tolerance || std::fabs(kern) > largest_kern || held.size() >= most_glyphs_in_show || needs_array) {
            new_line(target);
            return 0;
        }
        if (held.empty())
            return 0;
        (vertical ? pen.y : pen.x) -= kern / 1000;
        return kern;
    }

    void new_line(text_point target) {
        const double scale = size > 100 ? 1e6 : 1e4;
        const text_point by{rounded(target.x - line.x, scale), rounded(target.y - line.y, scale)};
        emit_numbers({by.x, by.y}, "Td\n");
        line = pen = {line.x + by.x, line.y + by.y};
        advance_is_doubtful = false;
    }

    dist_content& content;

    bool is_complete = false; // Further glyphs need a text object of their own.

    // The text matrix as it was asked for, and as it was written.
    bool has_matrix = false;
    rip_matrix wanted;
    text_point across, up, origin;
    double size = 0;

    // The start of the line and the place of the next glyph, in text space.
    text_point line, pen;
    // Ghostscript 10.0 and Firefox 153 don't advance over the invisible glyphs of a Type 3 font. So visible text behind
    // them needs a new line.
    bool advance_is_doubtful = false;

    const dist_font* shown = nullptr;
    std::vector<held_glyph> held;
    double char_kern = 0, word_kern = 0; // Tc and Tw

    // The last glyphs of the stream. Once the list is full, the next glyph takes the place of the oldest.
    std::vector<dist_shown_glyph> remembered;
    size_t oldest = 0;
};

} // namespace

void dist_text_show(dist_content& content, dist_coded_glyph glyph, const rip_matrix& text_to_device,
                    dist_text_mode mode) {
    content.part<text_object>().show(*glyph.font, *glyph.glyph, text_to_device, mode);
}

void dist_text_complete(dist_content& content) { content.part<text_object>().complete(); }

bool dist_text_is_held(dist_content& content, std::span<const dist_placed_glyph> glyphs) {
    return content.text_waits && content.part<text_object>().is_held(glyphs);
}

bool dist_text_was_shown(dist_content& content, const dist_placed_glyph& glyph) {
    return content.part<text_object>().was_shown(glyph);
}

std::span<const dist_shown_glyph> dist_text_shown(const dist_content& content) {
    const text_object* text = content.find_part<text_object>();
    return text ? text->all_remembered() : std::span<const dist_shown_glyph>();
}

void dist_text_shown_by_form(dist_content& content, std::span<const dist_shown_glyph> glyphs, const rip_matrix& m) {
    for (const dist_shown_glyph& glyph : glyphs)
        content.part<text_object>().remember(
            {glyph.font, glyph.code, glyph.x * m.a + glyph.y * m.c + m.tx, glyph.x * m.b + glyph.y * m.d + m.ty});
}

void dist_text_stroke_held(dist_content& content, size_t count, const std::function<void()>& change) {
    content.part<text_object>().stroke_held(count, change);
}

} // namespace rip
