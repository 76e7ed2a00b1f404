// What markup annotations look like that come without an appearance: plain shapes in their colours.
#include "rip/kernel/numbers.h"
#include "rip/kernel/vm.h"
#include "rip/pdf/operators.h"

#include <algorithm>
#include <string>
#include <vector>

namespace rip {

namespace {

// Turns an annotation's dictionary into the content stream and form that stand in for its
// appearance. The painter reads the kind, border width and colours, and appends drawing operators
// to one shared string, with colours and line width ahead of the path they apply to. Helpers
// append to that string too, so one painter serves one call. The function at the end then wraps
// the text in a form whose box is the annotation's rectangle, adding a blend mode if the painter
// asked for it.
class markup_painter {
public:
    markup_painter(rip_context* c, pdf_document* d, const ps_dict* a) : ctx(c), doc(d), annotation(a) {}

    // The content, in the page's space. Empty: nothing is known of this kind.
    std::string paint(const float (&rect)[4]) {
        const ps_holder kind(ctx, get(annotation, "Subtype"_n));
        const float width = border_width();
        // This already writes the stroke colour, before the kind is known. Cases that give up
        // return an empty string of their own, so the part written so far is dropped.
        const bool stroked = colour("C"_n, true);
        text += format("%g w\n", width);
        switch (kind.get()) {
        case "Highlight"_n:
            if (!stroked)
                return {};
            multiplies = true;
            colour("C"_n, false);
            // The last two points are swapped because a quad lists its points row by row. For 0
            // 10, 50 10, 0 0, 50 0 the path runs 0 10, 50 10, 50 0, 0 0; in the given order it
            // would cross itself.
            each_quad([&](const float* q) { polyline({q[0], q[1], q[2], q[3], q[6], q[7], q[4], q[5]}, "f\n"); });
            return text;
        case "Underline"_n:
        case "Squiggly"_n:
            each_quad([&](const float* q) { polyline({q[4], q[5], q[6], q[7]}, "S\n"); });
            return text;
        case "StrikeOut"_n:
            each_quad([&](const float* q) {
                // Joins the midpoints of the quad's two sides: with corners 0 10, 50 10, 0 0, 50 0
                // the line goes from 0 5 to 50 5.
                polyline({(q[0] + q[4]) / 2, (q[1] + q[5]) / 2, (q[2] + q[6]) / 2, (q[3] + q[7]) / 2}, "S\n");
            });
            return text;
        case "Square"_n:
        case "Circle"_n: {
            // Width 0 has to mean no outline here, as PDF would still stroke the thinnest line for
            // it.
            const bool filled = colour("IC"_n, false), drawn = stroked && width > 0;
            if (!filled && !drawn)
                return {};
            // A stroke straddles its path, so the path moves in by half the width. A rectangle 0 0
            // 100 50 with width 2 gives 1 1 98 48, and the outline's outer edge meets the
            // rectangle.
            const float inset = width / 2, x0 = std::min(rect[0], rect[2]) + inset,
                        y0 = std::min(rect[1], rect[3]) + inset;
            const float x1 = std::max(rect[0], rect[2]) - inset, y1 = std::max(rect[1], rect[3]) - inset;
            if (kind.get() == "Square"_n)
                text += format("%g %g %g %g re ", x0, y0, x1 - x0, y1 - y0);
            else
                ellipse((x0 + x1) / 2, (y0 + y1) / 2, (x1 - x0) / 2, (y1 - y0) / 2);
            text += filled && drawn ? "B\n" : filled ? "f\n" : "S\n";
            return text;
        }
        case "Line"_n:
            polyline(numbers(annotation, "L"_n), "S\n");
            return text;
        case "PolyLine"_n:
            polyline(numbers(annotation, "Vertices"_n), "S\n");
            return text;
        case "Polygon"_n: {
            const bool filled = colour("IC"_n, false);
            // Both operators close the path, so the vertices need not repeat the first one.
            polyline(numbers(annotation, "Vertices"_n), filled ? "b\n" : "s\n");
            return text;
        }
        case "Ink"_n: {
            const ps_holder strokes(ctx, get(annotation, "InkList"_n));
            if (ps_is_array(strokes.get()))
                for (ps_value item : *strokes.get().as<ps_array>()) {
                    const ps_holder points(ctx, pdf_resolve(ctx, doc, item));
                    polyline(numbers(points.get()), "S\n");
                }
            return text;
        }
        default:
            return {};
        }
    }

    bool multiplies = false;

private:
    template<class... Values> static std::string format(const char* pattern, Values... values) {
        char buffer[200];
        // The braces accept floats but refuse integers at compile time, which %g would misread.
        static_cast<void>(rip_snprintf(buffer, sizeof buffer, pattern, double{values}...));
        return buffer;
    }
    ps_value get(const ps_dict* dict, ps_value key) { return pdf_dict_get_resolved(ctx, doc, dict, key); }
    std::vector<float> numbers(ps_value array) {
        std::vector<float> values;
        if (ps_is_array(array))
            for (ps_value item : *array.as<ps_array>()) {
                const ps_holder v(ctx, pdf_resolve(ctx, doc, item));
                float f;
                // One item that is no number empties the whole list, since leaving it out would
                // shift the coordinates after it.
                if (!ps_get_float(v.get(), &f))
                    return {};
                values.push_back(f);
            }
        return values;
    }
    std::vector<float> numbers(const ps_dict* dict, ps_value key) {
        const ps_holder array(ctx, get(dict, key));
        return numbers(array.get());
    }

    float border_width() {
        const ps_holder style(ctx, get(annotation, "BS"_n));
        // A BS dictionary wins over Border even when it has no W; the width is then 1.
        if (ps_is_dict(style.get())) {
            const ps_holder width(ctx, get(style.get().as<ps_dict>(), "W"_n));
            float w;
            return ps_get_float(width.get(), &w) ? std::max(w, 0.0F) : 1;
        }
        const std::vector<float> border = numbers(annotation, "Border"_n);
        return border.size() >= 3 ? std::max(border[2], 0.0F) : 1;
    }

    // False: it has no colour, and is transparent.
    bool colour(ps_value key, bool stroke) {
        const std::vector<float> v = numbers(annotation, key);
        if (v.size() != 1 && v.size() != 3 && v.size() != 4)
            return false;
        for (float component : v)
            text += format("%g ", component);
        // The count picks the operator: 1 0 0 becomes "1 0 0 RG" for strokes and "1 0 0 rg" for
        // fills.
        text += v.size() == 1   ? stroke ? "G\n" : "g\n"
                : v.size() == 3 ? stroke ? "RG\n" : "rg\n"
                : stroke        ? "K\n"
                                : "k\n";
        return true;
    }

    template<class Paint> void each_quad(const Paint& paint) {
        const std::vector<float> points = numbers(annotation, "QuadPoints"_n);
        // Numbers left over after the last full eight are ignored: 20 of them make two quads.
        for (size_t i = 0; i + 8 <= points.size(); i += 8)
            paint(points.data() + i);
    }
    // Fewer than two points write nothing, not even the painting operator. An odd last number is
    // dropped.
    void polyline(const std::vector<float>& points, const char* end) {
        if (points.size() < 4)
            return;
        for (size_t i = 0; i + 2 <= points.size(); i += 2)
            text += format(i ? "%g %g l " : "%g %g m ", points[i], points[i + 1]);
        text += end;
    }
    // Draws four curves from the rightmost point by way of the top, left and bottom. With centre 0
    // 0 and radii 10, the first has control points near 10 5.52 and 5.52 10.
    void ellipse(float x, float y, float rx, float ry) {
        constexpr float k = 0.5522848F;
        text += format("%g %g m ", x + rx, y);
        text += format("%g %g %g %g %g %g c ", x + rx, y + k * ry, x + k * rx, y + ry, x, y + ry);
        text += format("%g %g %g %g %g %g c ", x - k * rx, y + ry, x - rx, y + k * ry, x - rx, y);
        text += format("%g %g %g %g %g %g c ", x - rx, y - k * ry, x - k * rx, y - ry, x, y - ry);
        text += format("%g %g %g %g %g %g c h ", x + k * rx, y - ry, x + rx, y - k * ry, x + rx, y);
    }

    rip_context* ctx;
    pdf_document* doc;
    const ps_dict* annotation;
    std::string text;
};

// Takes over the value's reference, also on failure. Null counts as VMerror, so callers can pass a
// fresh allocation unchecked.
rip_status put(rip_context* ctx, ps_dict* dict, ps_value key, ps_value value) {
    if (value.is_error() || !value)
        return rip_status::VMerror;
    const rip_status status = ps_dict_put(ctx, dict, key, value);
    if (failed(status))
        ps_unref(ctx, value);
    return status;
}

} // namespace

// Returns ps_no_value if there is nothing to draw, an error, or the new stream. The content is set
// only along with a stream.
ps_value pdf_markup_appearance(rip_context* ctx, pdf_document* doc, const ps_dict* annotation, const float (&rect)[4],
                               ps_value& content) {
    markup_painter painter(ctx, doc, annotation);
    const std::string text = painter.paint(rect);
    if (text.empty())
        return ps_no_value;
    ps_dict* form = ps_dict_new(ctx, 4, 0);
    if (!form)
        return rip_status::VMerror;
    // The stream adds its own reference to the form, so this one can be dropped on every way out.
    const ps_holder held(ctx, form);
    ps_array* box = ps_array_new(ctx, 4, 0);
    if (box)
        std::transform(rect, rect + 4, box->items, ps_value::of_real);
    if (rip_status status = put(ctx, form, "BBox"_n, box); failed(status))
        return status;
    if (painter.multiplies) {
        // << /ExtGState << /Multiply << /BM /Multiply >> >> >>
        ps_dict* dict = form;
        // Each dictionary goes into its parent before it is filled, so an early return frees the
        // whole chain with the form.
        for (ps_value key : {"Resources"_n, "ExtGState"_n, "Multiply"_n}) {
            ps_dict* inner = ps_dict_new(ctx, 1, 0);
            if (rip_status status = put(ctx, dict, key, inner); failed(status))
                return status;
            dict = inner;
        }
        if (rip_status status = put(ctx, dict, "BM"_n, "Multiply"_n); failed(status))
            return status;
    }
    // The blend mode must be set ahead of the marks, under the name that the resources above give
    // it.
    ps_string* string = ps_string_from(ctx, (painter.multiplies ? "/Multiply gs\n" : "") + text, 0);
    // The stream has no place in the document's file and no object number; its data is the string.
    pdf_stream* stream = string ? pdf_stream_new(ctx, form, 0, 0, -1, -1) : nullptr;
    if (!stream) {
        ps_unref(ctx, string);
        return rip_status::VMerror;
    }
    content = string;
    return stream;
}

} // namespace rip
