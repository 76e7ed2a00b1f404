/*
 * Finds TrueType glyphs in a font, decodes them and turns them into outlines. `tt_font::open`
 * gathers the tables and repairs the lengths of glyphs whose offsets are out of order; after that,
 * a glyph's data comes from the caller's source if it has an answer, and else from `glyf`. `draw`
 * assembles simple glyphs and nested components into one list of points, moves the origin to 0 and
 * passes the list to `tt_points_to_shape`. That list is a member which `draw` clears and fills
 * again, so one font object can draw only one glyph at a time. The hinter uses the same readers
 * and the same conversion to curves, but assembles components itself.
 */
#include "rip/fonts/truetype/font.h"

#include <cmath>

namespace rip {

namespace {

// The flags of a point of a simple glyph. For a short coordinate, `same` is its sign instead.
enum point_flag : int32_t { point_on_curve = 1, x_short = 2, y_short = 4, flag_repeats = 8, x_same = 16, y_same = 32 };

// Each coordinate is a distance from the one before. Returns false when the data ends too soon.
bool read_coordinate(font_bytes glyph, size_t& at, bool is_short, bool same, int32_t& value) {
    // A short coordinate is one byte with its sign in the flag. A long one is two signed bytes, or
    // nothing at all when `same` is set, and then the value stays as it was.
    if (is_short) {
        const auto distance = static_cast<int32_t>(byte_at(glyph, at++));
        value += same ? distance : -distance;
    } else if (!same) {
        value += sbe16_at(glyph, at);
        at += 2;
    }
    return at <= glyph.size();
}

// Reads the three lists of a simple glyph: all flags, then all x, then all y. The flags wait in `y` until its turn.
bool read_point_lists(font_bytes glyph, size_t at, std::span<tt_point> points) {
    // A flag may be followed by a count of repeats: flag 9 and then 3 cover four points. Repeats
    // beyond the last point are dropped.
    for (size_t i = 0; i < points.size();) {
        if (at >= glyph.size())
            return false;
        const uint8_t flag = glyph[at++];
        size_t times = 1;
        if (flag & flag_repeats && at < glyph.size())
            times += glyph[at++];
        for (; times > 0 && i < points.size(); --times, ++i) {
            points[i].on_curve = flag & point_on_curve;
            points[i].y = flag;
        }
    }
    int32_t x = 0, y = 0;
    for (tt_point& p : points) {
        // At this time `p.y` still holds the flags, so all x must be read before the first y is
        // stored.
        if (!read_coordinate(glyph, at, p.y & x_short, p.y & x_same, x))
            return false;
        p.x = x;
    }
    for (tt_point& p : points) {
        if (!read_coordinate(glyph, at, p.y & y_short, p.y & y_same, y))
            return false;
        p.y = y;
    }
    return true;
}

// A glyph's header states the box around its points. Damaged data put some of them ems away from it, so that the glyph
// would cover half the page. Some writers leave the box empty, also where the em has 16,384 units.
bool lies_in_its_box(font_bytes glyph, std::span<const tt_point> points) {
    // The tolerance is in font units, about four ems where the em has 1000. Points slightly
    // outside a careless box are accepted.
    constexpr int32_t tolerance = 4096;
    const int32_t left = sbe16_at(glyph, 2), bottom = sbe16_at(glyph, 4);
    const int32_t right = sbe16_at(glyph, 6), top = sbe16_at(glyph, 8);
    if (left == 0 && bottom == 0 && right == 0 && top == 0)
        return true;
    return std::ranges::all_of(points, [&](const tt_point& p) {
        return p.x >= left - tolerance && p.x <= right + tolerance && p.y >= bottom - tolerance &&
               p.y <= top + tolerance;
    });
}

} // namespace

// The source is kept as a bare pointer and asked again for later glyphs, so it must live as long
// as the font.
std::unique_ptr<tt_font> tt_font::open(font_bytes data, int font, tt_glyph_source* source) {
    auto made = std::make_unique<tt_font>();
    tt_font& f = *made;
    f.source = source;
    if (!f.sfnt.open(data, font))
        return nullptr;
    const auto table = [&](const char(&tag)[5]) { return f.sfnt.table(sfnt_tag(tag)); };
    const font_bytes head = table("head"), maxp = table("maxp");
    f.glyf = table("glyf");
    f.loca = table("loca");
    f.metrics.open(f.sfnt);
    f.glyphs = be16_at(maxp, 4);
    f.long_loca = be16_at(head, 50) != 0;
    // A font whose glyphs come from a source can do without `loca`, but not without a glyph count
    // and an em size.
    if (!f.glyphs || !f.metrics.units || (f.loca.empty() && !source))
        return nullptr;
    // `maxp` states points and contours for simple and for composite glyphs apart. The larger of
    // the two is kept, since the hinter has one zone for both.
    f.max = {std::max(be16_at(maxp, 6), be16_at(maxp, 10)),
             std::max(be16_at(maxp, 8), be16_at(maxp, 12)),
             be16_at(maxp, 16),
             be16_at(maxp, 18),
             be16_at(maxp, 20),
             be16_at(maxp, 22),
             be16_at(maxp, 24)};
    f.font_program = table("fpgm");
    f.cvt_program = table("prep");
    f.cvt = table("cvt ");

    const uint32_t entries = static_cast<uint32_t>(f.loca.size() / (f.long_loca ? 4 : 2));
    if (!source)
        f.glyphs = std::min(f.glyphs, entries); // the last one may lack its end
    std::vector<uint32_t> offsets;
    offsets.reserve(entries);
    // Short entries hold half the offset, so they are doubled.
    for (size_t i = 0; i < std::min(entries, f.glyphs + 1); ++i)
        offsets.push_back(f.long_loca ? be32_at(f.loca, i * 4) : be16_at(f.loca, i * 2) * 2);
    if (!std::is_sorted(offsets.begin(), offsets.end())) {
        // Each glyph reaches to the next one in the file. Empty glyphs still end where they begin.
        std::vector<uint32_t> sorted = offsets;
        std::sort(sorted.begin(), sorted.end());
        // For the offsets 0, 50, 20, 80 the lengths become 20, 30, 30 and 0: each start is matched
        // with the next greater one, wherever that stands in the list.
        for (size_t i = 0; i < offsets.size(); ++i) {
            const uint32_t at = offsets[i];
            const bool empty = i + 1 < offsets.size() && offsets[i + 1] == at;
            const auto next = std::upper_bound(sorted.begin(), sorted.end(), at);
            f.lengths.push_back(empty || next == sorted.end() ? 0 : *next - at);
        }
    }
    constexpr size_t most_padding = 3; // Some writers leave it out behind the last glyph.
    f.cut_off = !offsets.empty() && f.sfnt.is_cut_off(sfnt_tag("glyf")) &&
                std::ranges::max(offsets) > f.glyf.size() + most_padding;
    return made;
}

tt_spacing tt_font::spacing(uint32_t glyph) const {
    // The source may know a glyph's spacing and not its data, or the other way round, as each is
    // asked for by itself.
    if (const auto given = source ? source->spacing_of(glyph) : std::nullopt)
        return *given;
    return {metrics.advance(glyph), metrics.left_bearing(glyph)};
}

namespace {

constexpr size_t header_size = 10;

} // namespace

// Some writers store a blank glyph as a few zeros, and not as nothing or as a whole header.
font_bytes tt_font::glyph_data(uint32_t glyph) const {
    const font_bytes data = stored_data(glyph);
    // Only short data that begins with zero counts as blank. Other short data is passed on, and
    // `assemble` rejects it as damaged.
    return data.size() < header_size && sbe16_at(data, 0) == 0 ? font_bytes() : data;
}

font_bytes tt_font::stored_data(uint32_t glyph) const {
    if (glyph >= glyphs)
        return {};
    if (const auto given = source ? source->data_of(glyph) : std::nullopt)
        return *given;
    const range place = place_of(glyph);
    return part_of(glyf, place.at, place.length);
}

// Tells a glyph behind the end of a cut-off file from a blank one, which `glyph_data` alone can't
// do. Data from the source is never lost, and neither is a glyph of length 0.
bool tt_font::has_lost(uint32_t glyph) const {
    if (!cut_off || glyph >= glyphs || (source && source->data_of(glyph)))
        return false;
    const range place = place_of(glyph);
    return place.length && place.at + header_size > glyf.size();
}

tt_font::range tt_font::place_of(uint32_t glyph) const {
    // A glyph without an entry in `loca` gets an empty range.
    if (loca.size() < (size_t{glyph} + 1) * (long_loca ? 4 : 2))
        return {};
    const auto offset = [&](size_t i) { return long_loca ? be32_at(loca, i * 4) : be16_at(loca, i * 2) * 2; };
    const uint32_t at = offset(glyph);
    if (!lengths.empty())
        return {at, lengths[glyph]};
    const bool last = loca.size() < (size_t{glyph} + 2) * (long_loca ? 4 : 2);
    // The last glyph may have no end, and then reaches as far as the table does. The difference
    // can't go below 0, because `open` fills `lengths` whenever the offsets aren't sorted.
    return {at, last ? SIZE_MAX : offset(size_t{glyph} + 1) - at};
}

bool tt_read_points(font_bytes glyph, std::vector<tt_point>& points, font_bytes* instructions) {
    const int32_t contours = sbe16_at(glyph, 0);
    // No contours means that there is nothing to add, which is fine. A negative number marks a
    // composite glyph, which isn't for this function.
    if (contours <= 0)
        return contours == 0;
    size_t at = 10 + static_cast<size_t>(contours) * 2;
    if (at + 2 > glyph.size())
        return false;
    // The last contour's end is the number of the last point. With two contours that end at 3 and
    // 7, `at` is 14, bytes 12 and 13 hold 7, and the count is 8.
    const size_t count = size_t{be16_at(glyph, at - 2)} + 1, first = points.size();
    const uint32_t program = be16_at(glyph, at);
    at += 2;
    if (instructions)
        *instructions = part_of(glyph, at, program);
    at += program;
    // A flag with its repeats covers at most 256 points, so fewer than count / 256 bytes can't
    // hold them. This is checked before memory is taken for the points.
    if (first + count > tt_most_points || at + count / 256 > glyph.size())
        return false;
    points.resize(first + count, {});
    // This pointer is taken after the resize, which may move the points.
    tt_point* const begin = points.data() + first;
    const auto damaged = [&] {
        // The caller's earlier points, such as those of other components, stay as they were.
        points.resize(first);
        return false;
    };

    if (!read_point_lists(glyph, at, {begin, count}) || !lies_in_its_box(glyph, {begin, count}))
        return damaged();
    int32_t last = -1;
    for (int32_t i = 0; i < contours; ++i) {
        const auto stop = static_cast<int32_t>(be16_at(glyph, 10 + static_cast<size_t>(i) * 2));
        // Ends must not go back and must lie within the glyph. As the count comes from the last
        // end, the last point always closes a contour.
        if (stop < last || static_cast<size_t>(stop) >= count)
            return damaged();
        begin[stop].last = true;
        last = stop;
    }
    return true;
}

bool tt_read_components(font_bytes glyph, std::vector<tt_component>& parts, font_bytes* instructions) {
    enum : uint32_t {
        word_arguments = 1,
        one_scale = 8,
        more_parts = 0x20,
        two_scales = 0x40,
        two_by_two = 0x80,
        has_instructions = 0x100
    };
    size_t at = 10;
    uint32_t flags;
    do {
        // The shortest component has six bytes: flags, glyph number and two one-byte arguments.
        // The limit on parts ends lists that go on and on.
        if (at + 6 > glyph.size() || parts.size() >= tt_most_parts)
            return false;
        flags = be16_at(glyph, at);
        tt_component c{at, flags, be16_at(glyph, at + 2), 0, 0};
        at += 4;
        const bool words = flags & word_arguments;
        // Offsets are signed, point numbers are not: the byte 0xFF is -1 as an offset and 255 as a
        // point.
        if (c.is_offset()) {
            c.first = words ? sbe16_at(glyph, at) : static_cast<int8_t>(byte_at(glyph, at));
            c.second = words ? sbe16_at(glyph, at + 2) : static_cast<int8_t>(byte_at(glyph, at + 1));
        } else {
            c.first = static_cast<int32_t>(words ? be16_at(glyph, at) : byte_at(glyph, at));
            c.second = static_cast<int32_t>(words ? be16_at(glyph, at + 2) : byte_at(glyph, at + 1));
        }
        at += words ? 4 : 2;
        const auto factor = [&] {
            at += 2;
            // Factors are in 2.14 format, so 0x4000 is 1 and 0xC000 is -1.
            return static_cast<float>(sbe16_at(glyph, at - 2)) / 16384;
        };
        if (flags & one_scale) {
            c.xx = c.yy = factor();
        } else if (flags & two_scales) {
            c.xx = factor();
            c.yy = factor();
        } else if (flags & two_by_two) {
            // The file stores the four factors in this order, and each call of `factor` moves on
            // by two bytes.
            c.xx = factor();
            c.yx = factor();
            c.xy = factor();
            c.yy = factor();
        }
        parts.push_back(c);
    } while (flags & more_parts);
    if (instructions)
        *instructions = flags & has_instructions ? part_of(glyph, at + 2, be16_at(glyph, at)) : font_bytes();
    return true;
}

namespace {

int32_t scaled(float factor, int32_t x, float other, int32_t y) {
    // The clamp keeps the sum in the range of 32 bits before it becomes an integer.
    return static_cast<int32_t>(
        std::lround(std::clamp(factor * static_cast<float>(x) + other * static_cast<float>(y), -1e9F, 1e9F)));
}

// Assembles a glyph's points; `left` bounds the parts of glyphs that refer to each other again and again.
bool assemble(const tt_font& font, uint32_t glyph, std::vector<tt_point>& points, int level, int& left) {
    const font_bytes data = font.glyph_data(glyph);
    if (data.size() < header_size)
        return data.empty() && !font.has_lost(glyph);
    if (sbe16_at(data, 0) >= 0)
        return tt_read_points(data, points);
    std::vector<tt_component> parts;
    if (level >= tt_most_levels || !tt_read_components(data, parts))
        return false;
    const size_t begin = points.size();
    for (const tt_component& c : parts) {
        const size_t first = points.size();
        // The nesting limit alone would still allow 1024 parts at each of several levels. `left`
        // is shared by the whole glyph, so it bounds their total.
        if (--left < 0 || !assemble(font, c.glyph, points, level + 1, left))
            return false;
        if (c.is_transformed())
            for (size_t i = first; i < points.size(); ++i) {
                tt_point& p = points[i];
                // The old x is needed for the new y, so it is kept before `p.x` changes.
                const int32_t x = p.x;
                p.x = scaled(c.xx, x, c.xy, p.y);
                p.y = scaled(c.yx, x, c.yy, p.y);
            }
        int32_t dx = c.first, dy = c.second;
        if (!c.is_offset()) {
            // The parent's number counts from this composite's first point, the child's from the
            // part's own. If the composite begins at 0 and this part at 20, numbers 5 and 2 mean
            // points 5 and 22. The parent must belong to a part placed before.
            const size_t parent = begin + static_cast<size_t>(c.first), child = first + static_cast<size_t>(c.second);
            if (parent >= first || child >= points.size())
                return false;
            dx = points[parent].x - points[child].x;
            dy = points[parent].y - points[child].y;
        } else if (c.scales_offset()) { // the offset is in the part's own coordinates
            // The offset grows with the length of the transformed axis: at a scale of 0.5, an
            // offset of 100 becomes 50.
            dx = static_cast<int32_t>(std::lround(static_cast<float>(dx) * std::hypot(c.xx, c.yx)));
            dy = static_cast<int32_t>(std::lround(static_cast<float>(dy) * std::hypot(c.xy, c.yy)));
        }
        for (size_t i = first; i < points.size(); ++i) {
            points[i].x += dx;
            points[i].y += dy;
        }
    }
    return true;
}

} // namespace

void tt_points_to_shape(std::span<const tt_point> points, float scale, glyph_shape& out) {
    const auto at = [&](const tt_point& p) {
        return device_point{static_cast<float>(p.x) * scale, static_cast<float>(p.y) * scale};
    };
    const auto middle = [](device_point a, device_point b) { return device_point{(a.x + b.x) / 2, (a.y + b.y) / 2}; };
    // Walks from one contour to the next. Points behind the last mark still form a contour, and
    // contours of a single point draw nothing.
    for (size_t first = 0, end; first < points.size(); first = end) {
        end = first;
        while (end < points.size() && !points[end].last)
            ++end;
        end = std::min(end + 1, points.size());
        if (end - first < 2)
            continue;
        const tt_point &head = points[first], &tail = points[end - 1];
        // A contour that begins off the curve starts at its last point if that is on the curve, or
        // else halfway between the two.
        device_point start = at(head);
        if (!head.on_curve)
            start = tail.on_curve ? at(tail) : middle(at(head), at(tail));
        out.move(start);
        // A tail that served as the start isn't visited again. An on-curve head is skipped in the
        // same way by the loop's first index.
        const size_t stop = !head.on_curve && tail.on_curve ? end - 1 : end;
        for (size_t i = first + head.on_curve; i < stop; ++i) {
            const device_point p = at(points[i]);
            if (points[i].on_curve) {
                out.line(p);
            } else if (i + 1 == stop) {
                out.quad(p, start);
            } else if (points[i + 1].on_curve) {
                out.quad(p, at(points[++i]));
            } else {
                // Between two off-curve points lies an implied one on the curve. Four off-curve
                // points (0,0), (2,0), (2,2), (0,2) start at (0,1), and the curves end at (1,0),
                // (2,1), (1,2) and (0,1).
                out.quad(p, middle(p, at(points[i + 1])));
            }
        }
        out.close();
    }
}

// Follows the components that lend their metrics, level by level, so a glyph that refers to itself
// ends in 0. For a left edge of 50 and a side bearing of 30 the origin is 20.
int32_t tt_font::origin(uint32_t glyph) const {
    for (int level = 0; level < tt_most_levels; ++level) {
        const font_bytes data = glyph_data(glyph);
        std::vector<tt_component> parts;
        if (data.size() >= 10 && sbe16_at(data, 0) < 0 && tt_read_components(data, parts)) {
            const auto leads = std::find_if(parts.begin(), parts.end(), [](auto& c) { return c.gives_metrics(); });
            if (leads != parts.end()) {
                glyph = leads->glyph;
                continue;
            }
        }
        return data.empty() ? 0 : sbe16_at(data, 2) - left_bearing(glyph);
    }
    return 0;
}

bool tt_font::draw(uint32_t glyph, glyph_shape& out) {
    // The memory is kept from glyph to glyph, only the points go.
    points.clear();
    int left = static_cast<int>(tt_most_parts);
    if (glyph >= glyphs || !assemble(*this, glyph, points, 0, left))
        return false;
    if (const int32_t shift = metrics.count ? origin(glyph) : 0)
        for (tt_point& p : points)
            p.x -= shift;
    tt_points_to_shape(points, 1, out);
    return true;
}

} // namespace rip
