#include "common/libstroker/stroker.h"

#include "common/support/curves.h"
#include "controller/edlerror.h"
#include "dom/paint/dombrush.h"
#include "dom/domclassid.h"
#include "dom/domclone.h"
#include "dom/geometry/domcompactgeometry.h"
#include "dom/nodes/pathlook.h"
#include "controller/values/points.h"
#include "platform/workbudget.h"

#include <algorithm>
#include <array>
#include <initializer_list>
#include <numbers>
#include <numeric>
#include <optional>
#include <vector>

namespace DIZ {

namespace {

Point operator*(const Point& a, double factor) { return {a.x * factor, a.y * factor}; }

// The stroker works in pixels. Each subpath becomes a line of points, the line is cut where the stroke has gaps, and
// each piece is walked once along one side and back along the other.
class Stroker {
public:
    enum eResult {
        eOutline,
        eDashes,    // the pieces themselves, as lines without a width
        eBeyondPen, // the outlines of the parts that a plain pen leaves out
    };

    // The scale is that of a pixel against the unit in which the thickness is given.
    Stroker(const CStrokeStyle& style, double scale, const Rect* seen, eResult result)
        : m_style(style), m_result(result) {
        double width = style.thickness * scale;
        if (!(width > 0 && std::isfinite(width)))
            width = 1;
        m_half = width / 2;
        const double dashUnit = style.thickness > 0 ? width : scale;
        m_clipsMiters = style.miterStyle == eMiterClipped || style.thickness <= 0;
        m_bevelsMiters = style.lineJoin == eJoinMiter && !m_clipsMiters;
        double total = 0;
        for (double dash : style.dashes) {
            m_dashes.push_back(std::max(dash, 0.0));
            total += m_dashes.back();
        }
        if (!(total > 0) || !std::isfinite(total) || !std::isfinite(style.dashOffset))
            m_dashes.clear();
        if (seen && m_dashes.empty())
            m_view = *seen;
        if (result == eBeyondPen)
            m_penCap = findPenCap(style).value_or(eCapFlat);
        if (m_dashes.size() % 2) {
            const auto once = m_dashes;
            m_dashes.insert(m_dashes.end(), once.begin(), once.end());
            total *= 2;
        }
        m_period = total * dashUnit;
        if (m_dashes.empty())
            return;
        // Rounding must not decide whether a dash begins or ends at the start of a line. So the start is found before
        // anything is scaled, and may be missed by the tiny errors of a division by the width. Those of the numbers in
        // a PDF file are larger. They count, as they do when its pages are rendered.
        const double rounding = total * 1e-8;
        double offset = std::fmod(style.dashOffset, total);
        if (offset < 0)
            offset += total;
        while (offset > rounding && offset >= m_dashes[m_firstEntry] - rounding) {
            offset -= m_dashes[m_firstEntry];
            m_firstEntry = (m_firstEntry + 1) % m_dashes.size();
        }
        m_firstLength = (m_dashes[m_firstEntry] - offset) * dashUnit;
        for (double& dash : m_dashes)
            dash *= dashUnit;
        if (seen) {
            // Caps reach beyond the ends of a dash.
            const double margin = width + 1;
            m_isBounded = true;
            m_seen = {seen->x - margin, seen->y - margin, seen->width + 2 * margin, seen->height + 2 * margin};
        }
    }

    void addPath(const CDOMPointsList& elements, const Matrix& toPixels) {
        // Each element takes about a byte of a compressed file, if not more.
        m_mostMemory = platform::most_memory_for(elements.size());
        Point start;
        bool drawn = false; // A figure that only moves and closes has no stroke, except in PDF.
        for (uint32_t i = 0; i < elements.size(); ++i) {
            bool gap = !elements.flag(i);
            Point point = toPixels.map(elements.point(i));
            switch (elements.kind(i)) {
            case eMoveTo:
                finishSubpath(false);
                start = point;
                m_line.assign(1, {start, false, false});
                drawn = false;
                break;
            case eLineTo:
                addLine(point, gap);
                drawn = true;
                break;
            case eCurveTo:
                drawn = true;
                addCurve(point, toPixels.map(elements.point(i + 1)), toPixels.map(elements.point(i + 2)), gap);
                i += 2;
                break;
            case eClosePath:
                if (drawn || (m_style.miterStyle == eMiterBeveled && i && elements.kind(i - 1) == eMoveTo)) {
                    addLine(start, gap);
                    if (isTooSharp(m_arriving, m_leavingStart))
                        m_line.front().bevel = m_line.back().bevel = true;
                }
                finishSubpath(!gap);
                m_line.assign(1, {start, false, false});
                drawn = false;
                break;
            default:
                break;
            }
        }
        finishSubpath(false);
    }

    CDOMPointsList takeOutline() {
        m_outline.append(eEndPath, true, {});
        return std::move(m_outline);
    }

private:
    struct Vertex {
        Point point;
        bool smooth; // The point lies inside a curve.
        bool gap;    // The line to the point isn't stroked.
        // The corner is too sharp for a miter, though the lines that meet here may not tell.
        bool bevel = false;
        // The length of the way to the point, if a single line stands for many that nobody sees.
        double detour = 0;
    };

    // ---- The line of a subpath

    static constexpr double tolerance = 5e-5;

    static bool coincide(const Point& a, const Point& b) {
        return std::abs(a.x - b.x) < tolerance && std::abs(a.y - b.y) < tolerance;
    }

    void addPoint(const Point& point, bool smooth, bool gap) {
        m_drawn |= !gap;
        if (m_line.empty() || !std::isfinite(point.x + point.y))
            return;
        if (coincide(m_line.back().point, point)) {
            m_line.back().smooth &= smooth;
        } else if (!lengthenDetour(point, smooth, gap)) {
            m_line.push_back({point, smooth, gap});
            checkMemory();
        }
    }

    // Dashes need the length of a curve also where it lies far off the page, but not its points. Returns false if the
    // point has to be kept.
    bool lengthenDetour(const Point& point, bool smooth, bool gap) {
        if ((!m_isBounded && m_result != eBeyondPen) || m_line.size() < 2)
            return false;
        const Point before = m_line[m_line.size() - 2].point;
        Vertex& last = m_line.back();
        if (!last.smooth || last.gap != gap || coincide(before, point))
            return false;
        // The tips of miters may reach into view.
        const double reach = m_half * std::max(m_style.miterLimit, 1.0);
        if (m_result == eBeyondPen ? isAtEndOfCurve(before) || isAtEndOfCurve(last.point) || isAtEndOfCurve(point)
                                   : isNear(m_seen, {before, last.point, point}, reach))
            return false;
        last.detour = (last.detour > 0 ? last.detour : length(last.point - before)) + length(point - last.point);
        last.point = point;
        last.smooth = smooth;
        return true;
    }

    void checkMemory() const {
        constexpr uint64_t perElement = sizeof(Point) + 1;
        if ((m_line.size() + m_piece.size()) * sizeof(Vertex) + m_outline.size() * perElement > m_mostMemory)
            throwError(errTooMuchWork, "the outline of a stroke would fill the memory");
    }

    void addLine(const Point& end, bool gap) {
        if (m_bevelsMiters && !m_line.empty() && !coincide(m_line.back().point, end)) {
            const Point step = end - m_line.back().point, way = step * (1 / length(step));
            turnInto(way, way);
        }
        addPoint(end, false, gap);
    }

    // Corners get the same joins as from the engine: the path's own angle decides, not that of the lines near the
    // corner. A segment without length has no direction, which is told by 0.
    bool isTooSharp(const Point& in, const Point& out) const {
        return in != Point() && out != Point() && 2 > m_style.miterLimit * m_style.miterLimit * (1 + dot(in, out));
    }
    // Notes the directions in which the next segment sets out and arrives, before its points are added.
    void turnInto(const Point& leaving, const Point& arriving) {
        if (m_arriving == Point())
            m_leavingStart = leaving;
        else if (isTooSharp(m_arriving, leaving))
            m_line.back().bevel = true;
        m_arriving = arriving;
    }

    void addCurve(const Point& control1, const Point& control2, const Point& end, bool gap) {
        if (m_line.empty())
            return;
        Point curve[4] = {m_line.back().point, control1, control2, end};
        for (const Point& p : curve)
            if (!(std::abs(p.x) < 1e9 && std::abs(p.y) < 1e9))
                return addPoint(end, false, gap);
        // Lines near the ends follow the curve's own directions, so that joins and caps do. The edge of a wide stroke
        // strays farther than its middle.
        Point leaving = direction(curve, 1), arriving = direction(curve, -1);
        if (m_bevelsMiters && leaving != Point())
            turnInto(leaving, arriving);
        m_endsOfCurve = {curve[0], end};
        Point last = curve[0];
        const double reachOfEdge = 2 * m_half, reachOfMiter = reachOfEdge * std::max(m_style.miterLimit, 1.0);
        const bool startIsSeen = mayBeSeen({curve[0]}, reachOfMiter), endIsSeen = mayBeSeen({end}, reachOfMiter);
        bool first = startIsSeen;
        // The lines next to a corner decide where the tip of its miter lies, and each line where the edge of the next
        // one begins. So those that are seen, or make such a tip, have neighbours as fine as in the whole curve.
        const auto matters = [&](const Point part[4]) {
            const double way = length(part[1] - part[0]) + length(part[2] - part[1]) + length(part[3] - part[2]);
            if (m_result == eBeyondPen) { // Between the ends, only dashes need the length of the curve.
                constexpr double exactly = 1 + 1e-5;
                return isAtEndOfCurve(part[0]) || isAtEndOfCurve(part[3]) ||
                       (!m_dashes.empty() && way > exactly * length(part[3] - part[0]));
            }
            const double near = 4 * way;
            return mayBeSeen({part[0], part[1], part[2], part[3]}, reachOfEdge + near) ||
                   (startIsSeen && length(part[0] - curve[0]) <= near) || (endIsSeen && length(end - part[3]) <= near);
        };
        const auto add = [&](const Point& point) {
            Point step = point - last;
            if (first && std::abs(cross(leaving, step)) * m_half > 0.05 * length(step))
                addPoint(last + leaving * (length(step) / 3), true, gap);
            first = false;
            if (point == end && endIsSeen && std::abs(cross(arriving, step)) * m_half > 0.05 * length(step))
                addPoint(end - arriving * (length(step) / 3), true, gap);
            addPoint(point, true, gap);
            last = point;
        };
        // The edges of a pen that is far wider than any page can't be placed more exactly than this.
        const double finest = std::max(0.02, 1e-7 * m_half);
        flattenBezier(curve, std::max(0.5 / (1 + m_half), finest), add, matters);
        addPoint(end, false, gap);
    }
    // A pen leaves nothing out but at the ends of lines and curves.
    bool isAtEndOfCurve(const Point& p) const {
        return length(p - m_endsOfCurve[0]) <= m_half || length(p - m_endsOfCurve[1]) <= m_half;
    }
    // Tells whether what lies between these points, or so far from there, may be seen. An arc that reaches far beyond
    // the page would otherwise become millions of lines.
    bool mayBeSeen(std::initializer_list<Point> points, double reach) const {
        return !m_view || isNear(*m_view, points, reach + 1);
    }
    static bool isNear(const Rect& area, std::initializer_list<Point> points, double reach) {
        const auto [left, right] = std::ranges::minmax(points, {}, &Point::x);
        const auto [top, bottom] = std::ranges::minmax(points, {}, &Point::y);
        return right.x >= area.x - reach && left.x <= area.x + area.width + reach && bottom.y >= area.y - reach &&
               top.y <= area.y + area.height + reach;
    }
    // Returns the direction of a curve at its start, or with step -1 at its end. It is 0 for a curve without length.
    static Point direction(const Point curve[4], int step) {
        for (int i = 1; i < 4; ++i) {
            Point way = step > 0 ? curve[i] - curve[0] : curve[3] - curve[3 - i];
            if (double size = length(way); size > 1e-9)
                return way * (1 / size);
        }
        return {};
    }

    // ---- Pieces

    void finishSubpath(bool closed) {
        if (m_drawn)
            strokeLine(closed);
        m_line.clear();
        m_drawn = false;
        m_leavingStart = m_arriving = {};
    }

    void strokeLine(bool closed) {
        eLineCap startCap = m_style.startLineCap, endCap = m_style.endLineCap;
        if (m_line.size() == 1) {
            const bool startsInGap = m_firstEntry % 2;
            if (startsInGap)
                return;
            // In PDF, where corners are bevelled, only round caps show on a line without a length.
            if (m_style.miterStyle == eMiterBeveled && (startCap == eCapFlat || startCap == eCapSquare))
                return;
            m_piece = m_line;
            return closed ? outlinePoint({1, 0}, eCapRound, eCapRound) : outlinePoint({1, 0}, startCap, endCap);
        }
        bool gaps = false;
        double total = 0;
        for (size_t i = 1; i < m_line.size(); ++i) {
            gaps |= m_line[i].gap;
            const CStretch seen = seenStretch(m_line[i - 1].point, m_line[i].point);
            total += std::max(seen.end - seen.start, 0.0);
        }
        // Dashes that nobody could tell apart would take for ever.
        constexpr double finestPeriod = 1.0 / 16; // pixels
        bool dashed = !m_dashes.empty() && m_period >= finestPeriod && total / m_period < 1e6;
        if (!dashed && !gaps) {
            m_piece.swap(m_line); // It can have millions of points.
            if (closed) {
                m_piece.front().smooth = false;
                if (coincide(m_piece.back().point, m_piece.front().point))
                    m_piece.pop_back();
                return outlineRing();
            }
            return outlinePiece(startCap, endCap);
        }
        strokeInPieces(closed, dashed);
    }

    // This is a part of a line between two points, told by its distances from the first one.
    struct CStretch {
        double start, end;
    };
    // Returns the stretch that may be seen. It ends before it starts if there is none.
    CStretch seenStretch(const Point& from, const Point& to) const {
        const Point step = to - from;
        const double size = length(step);
        CStretch seen = {0, size};
        // On a longer line, the places of the dashes would be lost to rounding.
        constexpr double mostPeriods = 1e14;
        if ((!m_isBounded && m_result != eBeyondPen) || !(size / m_period < mostPeriods))
            return seen;
        if (m_result == eBeyondPen) // The pen draws the dashes that end within a line.
            return {0, -1};
        const auto limit = [&](double place, double way, double low, double high) {
            if (way != 0) {
                const auto [enter, leave] = std::minmax({(low - place) / way, (high - place) / way});
                seen = {std::max(seen.start, enter * size), std::min(seen.end, leave * size)};
            } else if (place < low || place > high) {
                seen.end = -1;
            }
        };
        limit(from.x, step.x, m_seen.x, m_seen.x + m_seen.width);
        limit(from.y, step.y, m_seen.y, m_seen.y + m_seen.height);
        return seen;
    }

    // Cuts the line at its gaps and dashes.
    void strokeInPieces(bool closed, bool dashed) {
        m_first.clear();
        m_closes = closed && !m_line[1].gap;
        m_cap = closed ? m_style.dashCap : m_style.startLineCap;
        beginRun(dashed);
        // A dash or gap that ends at the corner, but for rounding, leaves nothing of the next one before it. Points
        // that have been stored as floats are rounded by up to a thousandth of a pixel.
        constexpr double rounding = 1.0 / 256;
        Point way;
        for (size_t i = 1; i < m_line.size(); ++i) {
            const Vertex& to = m_line[i];
            if (to.gap) {
                if (m_piece.size() > 1)
                    endPiece(m_style.dashCap, way);
                m_piece.clear();
                m_closes = m_closes && !m_first.empty();
                m_cap = m_style.dashCap;
                if (i + 1 < m_line.size())
                    beginRun(dashed, i);
                continue;
            }
            const Point from = m_line[i - 1].point;
            const double distance = length(to.point - from), size = to.detour > 0 ? to.detour : distance;
            const double shortening = to.detour > 0 ? distance / size : 1;
            const CStretch seen = seenStretch(from, to.point);
            way = (to.point - from) * (1 / distance);
            // The current entry ends this far from `from`: at `first`, and this many periods and further entries on. It
            // isn't summed up from dash to dash, so that those which are left out don't move the others.
            const double first = m_remaining;
            const size_t firstEntry = m_entry;
            double end = first, periods = 0, further = 0;
            while (dashed && size > end + rounding) {
                const Point cut = from + way * (std::max(end, 0.0) * shortening);
                if (m_entry % 2 == 0) {
                    const bool endedAtCorner = end <= rounding;
                    if (!endedAtCorner)
                        extend({cut, false, false});
                    endPiece(m_style.dashCap, way);
                    // Dashes that nobody sees are left out, but only whole periods within the line.
                    const double next = end < seen.start && seen.start < seen.end ? seen.start : size;
                    if (end < seen.start || end > seen.end)
                        periods += std::max(std::floor((next - end) / m_period), 0.0);
                } else {
                    m_piece.assign(1, {cut, false, false});
                }
                m_entry = (m_entry + 1) % m_dashes.size();
                further += m_dashes[m_entry];
                if (m_entry == firstEntry) {
                    ++periods;
                    further = 0;
                }
                end = first + periods * m_period + further;
            }
            m_remaining = end - size;
            if (!dashed || m_entry % 2 == 0)
                extend(to);
        }
        const bool endsAtCorner = dashed && m_remaining <= rounding;
        m_closes = m_closes && !endsAtCorner;
        // Where a line ends with a gap, a dot that comes next still belongs to it, unless one lies there from the
        // start.
        const auto dotFollows = [&] { return m_entry % 2 && m_dashes[(m_entry + 1) % m_dashes.size()] == 0; };
        if (endsAtCorner && (!closed || m_firstEntry % 2) && !m_line.back().gap && dotFollows())
            m_piece.assign(1, m_line.back());
        endLastPiece(closed ? m_style.dashCap : m_style.endLineCap, way);
    }

    void endLastPiece(eLineCap endCap, const Point& way) {
        if (m_closes && !m_piece.empty() && !m_first.empty()) {
            // The last piece continues in the first one.
            m_piece.back().smooth = false;
            for (size_t i = 1; i < m_first.size(); ++i)
                extend(m_first[i]);
            m_first.clear();
            outlinePiece(m_cap, m_style.dashCap);
        } else if (m_closes && m_first.empty() && m_piece.size() > 2) { // One dash runs all around.
            m_piece.pop_back();
            outlineRing();
        } else {
            m_closes = false;
            if (!m_piece.empty())
                endPiece(endCap, way);
            if (!m_first.empty()) {
                m_piece.swap(m_first);
                outlinePiece(m_style.dashCap, m_style.dashCap);
            }
        }
        m_piece.clear();
    }

    // Starts the pattern of dashes, at the start of the line or after a gap.
    void beginRun(bool dashed, size_t vertex = 0) {
        m_piece.clear();
        m_entry = dashed ? m_firstEntry : 0;
        m_remaining = dashed ? m_firstLength : 0;
        if (m_entry % 2 == 0) {
            m_piece.push_back({m_line[vertex].point, false, false, m_line[vertex].bevel});
        } else {
            m_cap = m_style.dashCap;
            m_closes = m_closes && !m_first.empty();
        }
    }
    void extend(const Vertex& to) {
        if (m_piece.empty() || !coincide(m_piece.back().point, to.point)) {
            m_piece.push_back(to);
        } else {
            m_piece.back().smooth &= to.smooth;
            m_piece.back().bevel |= to.bevel;
        }
    }
    // The first piece of a closed line waits: the last one may lead into it.
    void endPiece(eLineCap cap, const Point& way) {
        bool first = m_closes && m_first.empty();
        if (m_piece.size() == 1) {
            outlinePoint(way, m_cap, cap);
            m_closes = m_closes && !first;
        } else if (first) {
            m_first.swap(m_piece);
        } else {
            outlinePiece(m_cap, cap);
        }
        m_piece.clear();
        m_cap = m_style.dashCap;
    }

    // ---- Outlines of m_piece

    void outlinePiece(eLineCap startCap, eLineCap endCap) {
        if (m_result == eDashes)
            return keepPiece();
        if (m_result == eBeyondPen)
            return outlineBeyondPen(startCap, endCap, false);
        outlineWholePiece(startCap, endCap);
    }
    void outlineWholePiece(eLineCap startCap, eLineCap endCap) {
        const Point there = walkSide(false, false);
        addCap(m_piece.back().point, there, endCap);
        const Point back = walkSide(true, false);
        addCap(m_piece.front().point, back, startCap);
        close();
    }
    void outlineRing() {
        if (m_result == eDashes) {
            keepPiece();
            return m_outline.append(eClosePath, true, m_piece.front().point);
        }
        if (m_result == eBeyondPen)
            return outlineBeyondPen(eCapFlat, eCapFlat, true);
        walkSide(false, true);
        close();
        walkSide(true, true);
        close();
    }
    // Outlines a piece that has no length, of which only the caps show.
    void outlinePoint(const Point& way, eLineCap startCap, eLineCap endCap) {
        if (startCap == eCapFlat && endCap == eCapFlat)
            return;
        if (m_result == eDashes) {
            m_piece.push_back(m_piece.front());
            return keepPiece();
        }
        if (m_result == eBeyondPen && m_penCap == eCapRound)
            return;
        Point centre = m_piece.front().point, side = sideOf(way);
        add(centre + side);
        addCap(centre, way, endCap);
        add(centre - side);
        addCap(centre, way * -1, startCap);
        close();
    }

    // Outlines the caps and miters that the pen leaves out. Each comes with a bit of the line, as long as the pen
    // reaches, so that no seam shows between the two.
    void outlineBeyondPen(eLineCap startCap, eLineCap endCap, bool ring) {
        m_whole.swap(m_piece);
        const size_t last = m_whole.size() - 1;
        if (!ring)
            m_whole.front().smooth = m_whole.back().smooth = false;
        const auto outlineAround = [&](size_t vertex, eLineCap start, eLineCap end) {
            m_piece.clear();
            if (ring || vertex > 0)
                addBit(vertex, false);
            std::ranges::reverse(m_piece);
            m_piece.push_back(m_whole[vertex]);
            if (ring || vertex < last)
                addBit(vertex, true);
            outlineWholePiece(start, end);
        };
        if (m_penCap == eCapFlat && startCap != eCapFlat)
            outlineAround(0, startCap, eCapFlat);
        if (m_clipsMiters && m_style.lineJoin == eJoinMiter)
            for (size_t i = ring ? 0 : 1; i < last + ring; ++i)
                if (!m_whole[i].smooth && mayLoseMiter(i))
                    outlineAround(i, eCapFlat, eCapFlat);
        if (m_penCap == eCapFlat && endCap != eCapFlat)
            outlineAround(last, eCapFlat, endCap);
    }
    size_t neighbour(size_t vertex, bool next) const {
        const size_t count = m_whole.size();
        return (vertex + (next ? 1 : count - 1)) % count;
    }
    // Pens may draw curves as lines, whose corner can be sharper and is then bevelled within the limit, too.
    bool mayLoseMiter(size_t vertex) const {
        const Vertex &before = m_whole[neighbour(vertex, false)], &after = m_whole[neighbour(vertex, true)];
        const Point corner = m_whole[vertex].point, in = corner - before.point, out = after.point - corner;
        constexpr double straight = std::numbers::pi - 1e-5, lineStraysFromCurve = 0.2; // radians
        const double sharpest = 2 * std::asin(1 / std::max(m_style.miterLimit, 1.0)),
                     margin = before.smooth || after.smooth ? lineStraysFromCurve : 0;
        return std::atan2(std::abs(cross(in, out)), -dot(in, out)) < std::min(sharpest + margin, straight);
    }
    // Adds what lies next to a vertex of the whole line to the piece, up to the next corner or the end.
    void addBit(size_t vertex, bool forward) {
        double left = m_half;
        do {
            const Point from = m_whole[vertex].point;
            vertex = neighbour(vertex, forward);
            Vertex to = m_whole[vertex];
            const double size = length(to.point - from);
            if (size > left)
                to.point = from + (to.point - from) * (left / size);
            m_piece.push_back(to);
            left -= size;
        } while (left > tolerance && m_whole[vertex].smooth);
    }

    void keepPiece() {
        m_outline.append(eMoveTo, true, m_piece.front().point);
        for (size_t i = 1; i < m_piece.size(); ++i)
            m_outline.append(eLineTo, true, m_piece[i].point);
    }

    // Returns the vector from a point on the path to the side that is being walked.
    Point sideOf(const Point& way) const { return {-way.y * m_half, way.x * m_half}; }

    // Returns the direction in which the last line is walked.
    Point walkSide(bool back, bool ring) {
        const size_t points = m_piece.size(), lines = ring ? points : points - 1;
        const auto vertex = [&](size_t i) -> const Vertex& { return m_piece[(back ? lines - i : i) % points]; };
        struct CLine {
            Point way;
            double size;
        };
        const auto lineFrom = [&](size_t i) -> CLine {
            const Point step = vertex(i + 1).point - vertex(i).point;
            const double size = length(step);
            return {step * (1 / size), size};
        };
        CLine in = lineFrom(0);
        if (!ring)
            add(vertex(0).point + sideOf(in.way));
        for (size_t i = 1; i < lines + ring; ++i) {
            const CLine out = lineFrom(i % lines);
            addCorner(vertex(i), in.way, out.way, std::min(in.size, out.size), back);
            in = out;
        }
        if (!ring)
            add(vertex(lines).point + sideOf(in.way));
        return in.way;
    }

    void addCorner(const Vertex& vertex, const Point& in, const Point& out, double shorter, bool back) {
        Point corner = vertex.point, from = sideOf(in), to = sideOf(out);
        double sine = cross(in, out), cosine = dot(in, out);
        constexpr double straight = 1e-5;
        if (std::abs(sine) < straight && cosine > 0)
            return add(corner + to);
        // This is where the edges of both lines meet.
        Point tip = (from + to) * (1 / (1 + cosine));
        if (vertex.smooth && cosine > 0.9 && (sine < 0 || m_half * sine < shorter))
            return add(corner + tip);

        bool turnsRound = std::abs(sine) < straight;
        add(corner + from);
        if (turnsRound ? back : sine > 0) {
            // Inside the turn the edges cross. Lines too short to cover that place go by way of the corner.
            if (m_half * sine > shorter) {
                add(corner);
                // The pen sweeps over this side, too, where a curve turns around a point nearer than the pen's edge.
                if (vertex.smooth) {
                    addTurn(corner, to, from, in);
                    add(corner);
                }
            }
        } else if (m_style.lineJoin == eJoinRound || vertex.smooth) {
            // Joins are for the path's own corners. Where a curve bends sharply, the pen just goes around.
            addTurn(corner, from, to, in);
        } else if (m_style.lineJoin == eJoinMiter) {
            // Farther out than any page, rounding and overflow would turn the edges of a miter aside.
            constexpr double farthest = 1e6; // pixels
            double reach = std::min(m_half * m_style.miterLimit, farthest);
            if (turnsRound) {
                if (m_clipsMiters) {
                    add(corner + from + in * reach);
                    add(corner + to + in * reach);
                }
            } else if (double size = length(tip); size < reach) {
                if (!vertex.bevel)
                    add(corner + tip);
            } else if (m_clipsMiters) {
                // The tip is cut off across, but no farther back than the lines end.
                double edge = std::sqrt(size * size - m_half * m_half);
                double cut = std::min((1 - reach / size) * size * size / std::max(edge, 1e-9), edge);
                add(corner + tip - in * cut);
                add(corner + tip + out * cut);
            }
        }
        add(corner + to);
    }

    // Goes around the end of a line, from the side that was walked to the other.
    void addCap(const Point& end, const Point& way, eLineCap cap) {
        Point side = sideOf(way), ahead = way * m_half;
        if (cap == eCapSquare) {
            add(end + side + ahead);
            add(end - side + ahead);
        } else if (cap == eCapTriangle) {
            add(end + ahead);
        } else if (cap == eCapRound) {
            addArc(end, side, ahead);
            addArc(end, ahead, side * -1);
        }
    }

    void add(const Point& point) {
        uint32_t count = m_outline.size();
        if (count > m_begin) {
            const Point& last = m_outline.point(count - 1);
            if (std::abs(last.x - point.x) < 1e-6 && std::abs(last.y - point.y) < 1e-6)
                return;
        }
        m_outline.append(count == m_begin ? eMoveTo : eLineTo, true, point);
        checkMemory();
    }
    // Adds at most half a circle, in the sense in which outlines turn. Half a circle passes ahead of the corner.
    void addTurn(const Point& corner, const Point& from, const Point& to, const Point& ahead) {
        if (dot(from, to) >= 0)
            return addArc(corner, from, to);
        const Point sum = from + to;
        const double size = length(sum);
        const Point middle = size > 1e-5 * m_half ? sum * (m_half / size) : ahead * m_half;
        addArc(corner, from, middle);
        addArc(corner, middle, to);
    }
    // Adds at most a quarter of a circle, in the sense in which outlines turn.
    void addArc(const Point& centre, const Point& from, const Point& to) {
        const double cosineOfHalf = std::sqrt(std::max((dot(from, to) / (m_half * m_half) + 1) / 2, 0.0));
        const double k = 4.0 / 3 * std::sqrt(std::max((1 - cosineOfHalf) / (1 + cosineOfHalf), 0.0));
        add(centre + from);
        m_outline.append(eCurveTo, true, centre + from + Point{from.y * k, -from.x * k});
        m_outline.append(eCurveTo, true, centre + to + Point{-to.y * k, to.x * k});
        m_outline.append(eCurveTo, true, centre + to);
    }
    void close() {
        if (m_outline.size() > m_begin)
            m_outline.append(eClosePath, true, m_outline.point(m_begin));
        m_begin = m_outline.size();
    }

    const CStrokeStyle& m_style;
    const eResult m_result;
    double m_half;
    bool m_isBounded = false;
    Rect m_seen;                // Dashes that lie outside may be left out, if the stroke is bounded.
    std::optional<Rect> m_view; // Curves without dashes needn't be smooth outside.
    bool m_clipsMiters;
    bool m_bevelsMiters;          // Corners beyond the miter limit are bevelled.
    std::vector<double> m_dashes; // Their number is even, and even entries are drawn.
    double m_period;
    // The line starts within this entry, of which so much is left.
    size_t m_firstEntry = 0;
    double m_firstLength = 0;

    std::vector<Vertex> m_line;
    bool m_drawn = false; // Some part of the line is stroked.
    Point m_leavingStart, m_arriving;
    std::array<Point, 2> m_endsOfCurve; // These are the ends of the curve that is being added.

    std::vector<Vertex> m_piece, m_first;
    bool m_closes = false;     // The line's first piece begins at its start, to which the line returns.
    eLineCap m_cap = eCapFlat; // This cap is at the start of m_piece.
    size_t m_entry = 0;
    double m_remaining = 0; // This length of the entry remains.

    eLineCap m_penCap = eCapFlat; // The pen has it at all ends.
    std::vector<Vertex> m_whole;  // the line whose parts beyond the pen are being outlined

    uint64_t m_mostMemory = 0;
    CDOMPointsList m_outline;
    uint32_t m_begin = 0; // The outline's open figure begins here.
};

shared_ptr<IDOMPathGeometry> runStroker(IEDLClassFactory* factory, const IDOMPathGeometry& geometry, double scale,
                                        const CStrokeStyle& style, const Rect* seen, Stroker::eResult result) {
    Rect pixels;
    if (seen)
        pixels = {seen->x * scale, seen->y * scale, seen->width * scale, seen->height * scale};
    Stroker stroker(style, scale, seen ? &pixels : nullptr, result);
    stroker.addPath(getSimpleElements(geometry, false),
                    concat(geometry.getTransform(), Matrix{scale, 0, 0, scale, 0, 0}));

    CDOMPointsListPathGeometryData data;
    data.factory = factory;
    data.transform = {1 / scale, 0, 0, 1 / scale, 0, 0};
    data.elements = stroker.takeOutline();
    data.fillRule = eFillNonZero;
    return createPointsListGeometry(data);
}

// Returns how many pixels a unit has.
double getScale(const Matrix& toPixels) {
    const double scale = std::sqrt(std::abs(toPixels.determinant()));
    return scale > 0 && std::isfinite(scale) ? scale : 1;
}

// How much a matrix stretches lines of the direction that it stretches most, and least.
struct CStretches {
    explicit CStretches(const Matrix& m) {
        const double turning = std::hypot(m.a + m.d, m.b - m.c), mirroring = std::hypot(m.a - m.d, m.b + m.c);
        greatest = (turning + mirroring) / 2;
        least = std::abs(turning - mirroring) / 2;
    }
    bool areAlike() const { return least > 0.98 * greatest; }
    double greatest, least;
};

// Moves a hairline to where its pen is even and one unit thick. Dashes keep the lengths that they have here, so they
// are cut before. They may be left out beyond the area, which lies where the line goes.
shared_ptr<IDOMPathGeometry> moveHairline(IEDLClassFactory* factory, IDOMPathGeometry& geometry, const Matrix& matrix,
                                          const Matrix& inverse, double pixelsInUnit, const CStrokeStyle& style,
                                          const Rect* area) {
    shared_ptr<IDOMPathGeometry> moved;
    if (std::ranges::any_of(style.dashes, [](double length) { return length > 0; })) {
        Rect seen;
        if (area) { // The line and its caps reach into it from outside.
            seen = {area->x - 1, area->y - 1, area->width + 2, area->height + 2};
            transformRectBounds(inverse, seen);
        }
        moved = runStroker(factory, geometry, pixelsInUnit * CStretches(matrix).greatest, style, area ? &seen : nullptr,
                           Stroker::eDashes);
    } else {
        moved = cloneObject(geometry, factory);
    }
    moved->setTransform(concat(moved->getTransform(), matrix));
    return moved;
}

} // namespace

CStrokeStyle getStrokeStyle(const IDOMPathNode& path) {
    CStrokeStyle style;
    style.thickness = path.getStrokeThickness();
    style.miterLimit = path.getStrokeMiterLimit();
    style.dashOffset = path.getStrokeDashOffset();
    style.dashes = path.getStrokeDashArray();
    style.lineJoin = path.getStrokeLineJoin();
    style.miterStyle = path.getStrokeMiterStyle();
    style.startLineCap = path.getStrokeStartLineCap();
    style.endLineCap = path.getStrokeEndLineCap();
    style.dashCap = path.getStrokeDashCap();
    return style;
}

shared_ptr<IDOMPathGeometry> strokeGeometry(IEDLClassFactory* factory, IDOMPathGeometry& geometry,
                                            const Matrix& transform, const CStrokeStyle& style, const Rect* seen) {
    if (!factory)
        throwError(errBadArguments);
    if (Matrix fromPixels;
        !(style.thickness > 0) && !CStretches(transform).areAlike() && invertMatrix(transform, fromPixels)) {
        CStrokeStyle solid = style;
        solid.dashes.clear();
        Rect area = seen ? *seen : Rect();
        transformRectBounds(transform, area);
        const shared_ptr<IDOMPathGeometry> line =
            moveHairline(factory, geometry, transform, fromPixels, 1, style, seen ? &area : nullptr);
        const shared_ptr<IDOMPathGeometry> outline = runStroker(factory, *line, 1, solid, nullptr, Stroker::eOutline);
        outline->setTransform(concat(outline->getTransform(), fromPixels));
        return outline;
    }
    return runStroker(factory, geometry, getScale(transform), style, seen, Stroker::eOutline);
}

bool areDots(const CEDLVector<double>& dashes) {
    bool hasGaps = false;
    for (uint32_t i = 0; i < dashes.size(); ++i) {
        // In a pattern of odd length, gaps are dashes the next time.
        if (dashes[i] > 0 && (i % 2 == 0 || dashes.size() % 2))
            return false;
        hasGaps |= dashes[i] > 0;
    }
    return hasGaps;
}

std::optional<eLineCap> findPenCap(const CStrokeStyle& style) {
    const bool isDashed = std::ranges::any_of(style.dashes, [](double length) { return length > 0; });
    const eLineCap cap = isDashed ? style.dashCap : style.startLineCap;
    if (cap == eCapFlat && areDots(style.dashes))
        return std::nullopt;
    if (cap != eCapTriangle && cap == style.startLineCap && cap == style.endLineCap)
        return cap;
    return isDashed && cap != eCapFlat ? std::nullopt : std::optional(eCapFlat);
}

shared_ptr<IDOMPathGeometry> strokeBeyondPen(IEDLClassFactory* factory, const IDOMPathGeometry& geometry,
                                             const Matrix& transform, const CStrokeStyle& style) {
    return runStroker(factory, geometry, getScale(transform), style, nullptr, Stroker::eBeyondPen);
}

shared_ptr<IDOMPathNode> strokePathNode(IEDLClassFactory* factory, IDOMPathNode& path, const Matrix& transform,
                                        float resolution) {
    if (!factory)
        throwError(errBadArguments);
    shared_ptr<IDOMBrush> brush = path.getStroke();
    shared_ptr<IDOMPathGeometry> geometry = path.getGeometry();
    if (!brush || !geometry || geometry->getNumFigures() == 0)
        return nullptr;
    double scale = resolution / 96.0;
    Matrix toPixels = concat(concat(path.getRenderTransform(), transform), Matrix{scale, 0, 0, scale, 0, 0});
    shared_ptr<IEDLObject> copy;
    path.clone(copy, factory);
    auto filled = dynamicCast<IDOMPathNode>(copy);
    if (!filled)
        throwError(errCreateDOMObject);
    filled->setGeometry(strokeGeometry(factory, *geometry, toPixels, getStrokeStyle(path)));
    filled->setFill(brush);
    filled->setFillOverprint(path.getStrokeOverprint());
    filled->setStroke(nullptr);
    filled->markComplete();
    return filled;
}

double getSolidHairlineThickness(const Matrix& toPage) {
    return toPage.determinant() == 0 ? 0.5 : 1 / CStretches(toPage).greatest;
}

shared_ptr<IDOMNode> evenOutHairline(IEDLClassFactory* factory, IDOMPathNode& path, const Matrix& parentToPage,
                                     const Rect* page) {
    if (path.getStrokeThickness() != 0 || !path.getThinStroke() || !path.getStroke() || !path.getGeometry())
        return nullptr;
    const Matrix toPage = concat(path.getRenderTransform(), parentToPage);
    Matrix toParent, toNode;
    const CStretches stretches(toPage);
    if (stretches.areAlike() || !invertMatrix(parentToPage, toParent) || !invertMatrix(toPage, toNode))
        return nullptr;
    // A reader shows dashes as fine as this as a grey line. Cut one by one, they would only make the page huge.
    constexpr double finestPeriod = 0.25; // units of the page
    const CEDLVector<double> dashes = path.getStrokeDashArray();
    if (path.isDashed() && std::accumulate(dashes.begin(), dashes.end(), 0.0) * stretches.greatest < finestPeriod)
        return nullptr;
    if (path.isDashed() && path.getFill()) { // The gaps would be missing from the fill, too.
        const shared_ptr<IDOMNode> parts = path.splitFillAndStroke(factory), stroke = parts->getLastChild();
        parts->replaceChild(stroke, evenOutHairline(factory, static_cast<IDOMPathNode&>(*stroke), toPage, page));
        return parts;
    }

    // All that the node has moves to the page, and the node's matrix leads back from there.
    const shared_ptr<IDOMPathNode> even = staticCast<IDOMPathNode>(path.cloneNode(factory));
    constexpr double pixelsInUnit = 8;
    even->setGeometry(
        moveHairline(factory, *path.getGeometry(), toPage, toNode, pixelsInUnit, getStrokeStyle(path), page));
    even->clearStrokeDashArray();
    even->setStrokeThickness(1);
    even->setRenderTransform(toParent);
    if (const shared_ptr<IDOMPathGeometry> clip = path.getClip()) {
        const shared_ptr<IDOMPathGeometry> moved = cloneObject(*clip, factory);
        moved->setTransform(concat(moved->getTransform(), toPage));
        even->setClip(moved);
    }
    const auto move = [&](const shared_ptr<IDOMBrush>& brush) {
        return brush ? brush->getInverseTransformedBrush(factory, toNode) : nullptr;
    };
    even->setStroke(move(path.getStroke()));
    even->setFill(move(path.getFill()));
    even->setOpacityMask(move(path.getOpacityMask()));
    return even;
}

bool hasUnstrokedSegments(const CDOMPointsList& elements) {
    for (uint32_t i = 0; i < elements.size(); ++i) {
        const eElementKind kind = elements.kind(i);
        if (kind != eMoveTo && kind != eEndPath && !elements.flag(i))
            return true;
    }
    return false;
}

shared_ptr<IDOMPathGeometry> cutAtGaps(IEDLClassFactory* factory, const IDOMPathGeometry& geometry,
                                       const CStrokeStyle& style) {
    // At a miter limit of 1, pens bevel the corners of which an outline only loses the tips.
    const bool losesTips = style.lineJoin == eJoinMiter && style.miterStyle == eMiterClipped && style.miterLimit == 1;
    const CDOMPointsList elements = getSimpleElements(geometry, false);
    if (style.startLineCap != style.dashCap || style.endLineCap != style.dashCap || losesTips ||
        !hasUnstrokedSegments(elements))
        return nullptr;
    const bool isDashed = std::ranges::any_of(style.dashes, [](double length) { return length > 0; });
    CDOMPointsListPathGeometryData data;
    data.factory = factory;
    data.transform = geometry.getTransform();
    Point start;
    CDOMPointsList segments; // These are those of the figure that begins there.
    // The parts of a closed figure begin behind its first gap, so that none ends where the figure does.
    const auto addParts = [&](uint32_t first) {
        Point end = start;
        bool isDrawing = false;
        for (uint32_t i = 0; i < segments.size(); ++i) {
            const CDOMPointsListElement element = segments[(first + i) % segments.size()];
            if (element.flag && !isDrawing)
                data.elements.append(eMoveTo, true, end);
            if (element.flag)
                data.elements.append(element);
            isDrawing = element.flag;
            end = element.point;
        }
        segments.clear();
    };
    for (uint32_t i = 0; i < elements.size(); ++i) {
        const CDOMPointsListElement element = elements[i];
        if (element.kind == eClosePath && element.flag) {
            uint32_t gap = 0;
            while (gap < segments.size() && segments.flag(gap))
                ++gap;
            if (gap == segments.size()) {
                if (segments.empty())
                    data.elements.append(eMoveTo, true, start);
                addParts(0);
                data.elements.append(element);
                continue;
            }
            if (isDashed) // The dashes begin where the figure does.
                return nullptr;
            if (segments.point(segments.size() - 1) != start)
                segments.append(eLineTo, true, start);
            addParts(gap);
        } else if (element.kind == eMoveTo || element.kind == eClosePath || element.kind == eEndPath) {
            addParts(0);
            if (element.kind == eMoveTo)
                start = element.point;
        } else {
            segments.append(element);
        }
    }
    addParts(0);
    data.elements.append(eEndPath, true, {});
    return createPointsListGeometry(data);
}

bool hasPoints(const CDOMPointsList& elements) {
    enum { nothing, point, line } drawn = nothing; // since the last move
    Point start;
    for (uint32_t i = 0; i < elements.size(); ++i) {
        switch (elements.kind(i)) {
        case eMoveTo:
            if (drawn == point)
                return true;
            start = elements.point(i);
            drawn = nothing;
            break;
        case eEndPath:
            break;
        case eClosePath:
            drawn = drawn == line ? line : point;
            break;
        default:
            drawn = drawn == line || elements.point(i) != start ? line : point;
        }
    }
    return drawn == point;
}

namespace {

bool hasCutMiters(const CDOMPointsList& elements, const Matrix& m, double limit, double curveMargin,
                  bool taperingCurves) {
    // This is the smallest angle between two lines that the limit allows.
    double sharpest = limit >= 1 ? 2 * std::asin(1 / limit) : 2 * std::numbers::pi;
    constexpr Point none;
    auto isSharp = [&](const Point& in, const Point& out, bool ofCurve) {
        return in != none && out != none &&
               std::atan2(std::abs(cross(in, out)), -dot(in, out)) < sharpest + (ofCurve ? curveMargin : 0);
    };

    Point start, current, first, in; // `first` and `in` are directions, of the first line and the last one.
    bool firstIsCurve = false, inIsCurve = false;
    auto drawTo = [&](const Point& leaving, const Point& arriving, const Point& end, bool curve) {
        bool sharp = isSharp(in, leaving, inIsCurve || curve);
        if (first == none) {
            first = leaving;
            firstIsCurve = curve;
        }
        if (arriving != none) {
            in = arriving;
            inIsCurve = curve;
        }
        current = end;
        return sharp;
    };
    for (uint32_t i = 0; i < elements.size(); ++i) {
        Point point = m.map(elements.point(i));
        switch (elements.kind(i)) {
        case eMoveTo:
            start = current = point;
            first = in = none;
            break;
        case eLineTo:
            if (drawTo(point - current, point - current, point, false))
                return true;
            break;
        case eCurveTo: {
            Point control2 = m.map(elements.point(i + 1)), end = m.map(elements.point(i + 2));
            Point leaving = point, arriving = control2;
            if (taperingCurves && point == current)
                leaving = control2 != current ? control2 : end;
            if (taperingCurves && control2 == end)
                arriving = point != end ? point : current;
            if (drawTo(leaving - current, end - arriving, end, true))
                return true;
            i += 2;
            break;
        }
        case eClosePath:
            if (drawTo(start - current, start - current, start, false) || isSharp(in, first, inIsCurve || firstIsCurve))
                return true;
            first = in = none;
            break;
        default:
            break;
        }
    }
    return false;
}

} // namespace

bool strokeAffectedByMiterLimit(const IDOMPathNode& path, double curveMargin, bool taperingCurves) {
    const CDOMPathLook& look = path.getLook();
    const CDOMPathStyle& style = look.style.get();
    const double limit = style.miterLimit;
    const IDOMPathGeometry* const geometry = look.geometry.get();
    if (limit == 1 || !(style.thickness > 0) || style.lineJoin != eJoinMiter || !look.stroke || !geometry)
        return false;
    return hasCutMiters(getSimpleElements(*geometry, false), geometry->getTransform(), limit, curveMargin,
                        taperingCurves);
}

CFiguresByMiterStyle sortByMiterStyle(IEDLClassFactory* factory, const IDOMPathNode& path) {
    const shared_ptr<IDOMPathGeometry> geometry = path.getGeometry();
    const bool hasMiters = path.getStrokeLineJoin() == eJoinMiter && path.getStrokeMiterLimit() != 1 &&
                           path.getStrokeThickness() > 0,
               hasSquares = path.getStrokeStartLineCap() == eCapSquare;
    CDOMPointsListPathGeometryData data;
    data.factory = factory;
    data.transform = geometry->getTransform();
    const CDOMPointsList elements = getSimpleElements(*geometry, false);
    CDOMPointsList same, different, figure;
    const auto endFigure = [&] {
        const bool differs =
            (hasMiters && hasCutMiters(figure, data.transform, path.getStrokeMiterLimit(), 0, false)) ||
            (hasSquares && hasPoints(figure));
        for (uint32_t i = 0; i < figure.size(); ++i)
            (differs ? different : same).append(figure[i]);
        figure.clear();
    };
    for (uint32_t i = 0; i < elements.size() && elements.kind(i) != eEndPath; ++i) {
        if (elements.kind(i) == eMoveTo)
            endFigure();
        figure.append(elements[i]);
    }
    endFigure();
    const auto toGeometry = [&](CDOMPointsList& figures) -> shared_ptr<IDOMPathGeometry> {
        if (figures.empty())
            return nullptr;
        figures.append(eEndPath, true, {});
        data.elements = std::move(figures);
        return createPointsListGeometry(data);
    };
    return {toGeometry(same), toGeometry(different)};
}

} // namespace DIZ
