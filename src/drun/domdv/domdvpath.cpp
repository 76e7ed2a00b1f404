/*
 * Turns the engine's paths, parallel lists of operators and slots, into geometries of the page
 * model. A path and its fill rule must be set before convert is called. The conversion tries the
 * short forms first: the box of a region when the path has no operators, then a rectangle found in
 * the slots; what is left becomes a list of points. That list stays in device space and is kept
 * until another path is set, so that repeated conversions differ only in transform and rule.
 */
#include "drun/domdv/domdvpath.h"

#include "dom/domclassid.h"
#include "dom/resources/domfont.h"
#include "dom/nodes/domglyphs.h"
#include "rip/kernel/shortage.h"
#include "rip/kernel/vm.h"

namespace DrunVexa {

using namespace DIZ;
using rip::path_op;

CPathConverter::~CPathConverter() { rip::ps_unref(m_context, m_path); }

// The rule is taken over even if the path is the same one, because the points don't depend on it.
// A new path is referenced before the old one is released.
void CPathConverter::set(rip::rip_context* ctx, rip::rip_path* path, rip::fill_rule rule) {
    m_context = ctx;
    m_rule = rule;
    if (path == m_path) // held here, so nobody has changed it
        return;
    rip::ps_ref(path);
    rip::ps_unref(ctx, std::exchange(m_path, path));
    m_pointsRead = false;
    m_points.clear();
}

// A slot has both ends of its segment, so a subpath starts at the first point of its first slot,
// and move operators add no element. If this throws, m_pointsRead stays false and the next call
// begins with an empty list.
void CPathConverter::readPoints() {
    const path_op* ops = m_path->ops;
    const uint32_t count = m_path->count;
    const auto draws = [](path_op op) { return op == path_op::line || op == path_op::curve || op == path_op::close; };
    uint32_t starts = 0;
    // Each subpath needs a move element of its own. Line, line, close are 3 operators with 1
    // start, which makes 4 elements.
    for (uint32_t i = 0; i < count; ++i)
        starts += draws(ops[i]) && (i == 0 || ops[i - 1] == path_op::close || !draws(ops[i - 1]));
    m_points.clear();
    // A curve takes two slots and three elements.
    uint32_t curves = uint32_t(std::count(ops, ops + count, path_op::curve));
    constexpr uint64_t bytesPerPoint = 9;
    // Counted before the list is reserved, so a path that is too large fails without the
    // allocation. Skipped moves are in the sum too, which makes it an upper bound.
    keepForPage(m_context, (uint64_t{count} + curves / 2 + starts) * bytesPerPoint);
    m_points.reserve(count + curves / 2 + starts);

    bool startNeeded = true;
    for (uint32_t i = 0; i < count; ++i) {
        const rip::path_slot& slot = m_path->slots[i];
        const path_op op = ops[i];
        if (!draws(op)) {
            startNeeded = true;
            continue;
        }
        if (startNeeded)
            m_points.append(eMoveTo, true, {slot.x0, slot.y0});
        startNeeded = op == path_op::close;
        if (op == path_op::line) {
            m_points.append(eLineTo, true, {slot.x1, slot.y1});
        } else if (op == path_op::close) {
            m_points.append(eClosePath, true, {});
        } else {
            // The first slot has the start and the first control point, the second the other
            // control point and the end. A curve operator without its partner means a damaged
            // path.
            if (++i == count || ops[i] != path_op::curve)
                throwError(errUndefined);
            const rip::path_slot& rest = m_path->slots[i];
            m_points.append(eCurveTo, true, {slot.x1, slot.y1});
            m_points.append(eCurveTo, true, {rest.x0, rest.y0});
            m_points.append(eCurveTo, true, {rest.x1, rest.y1});
        }
    }
    m_pointsRead = true;
}

// Three sides and a close, or four sides: upright in device space.
bool CPathConverter::findRectangle(CDOMRectPathGeometryData& rect) const {
    const path_op* ops = m_path->ops;
    uint32_t count = m_path->count;
    // Moves at the end draw nothing and mustn't hide a rectangle.
    while (count && ops[count - 1] == path_op::move)
        --count;
    if (count != 4 || ops[0] != path_op::line || ops[1] != path_op::line || ops[2] != path_op::line ||
        (ops[3] != path_op::line && ops[3] != path_op::close))
        return false;
    const rip::path_slot* s = m_path->slots;
    const float x0 = s[0].x0, y0 = s[0].y0, x2 = s[1].x1, y2 = s[1].y1;
    const auto turnsAt = [&](float x1, float y1, float x3, float y3) {
        return s[0].x1 == x1 && s[0].y1 == y1 && s[2].x1 == x3 && s[2].y1 == y3;
    };
    // From (10, 10) over (60, 10) and (60, 40) to (10, 40), the opposite corner is (60, 40) and
    // the first edge is horizontal. Coordinates must match exactly.
    rect.firstEdgeHorizontal = turnsAt(x2, y0, x0, y2);
    if (!rect.firstEdgeHorizontal && !turnsAt(x0, y2, x2, y0))
        return false;
    rect.closed = ops[3] == path_op::close;
    if (!rect.closed && (s[3].x1 != x0 || s[3].y1 != y0))
        return false;
    rect.corner = {x0, y0};
    rect.opposite = {x2, y2};
    return true;
}

void keepForPage(rip::rip_context* ctx, uint64_t bytes) {
    if (!rip::mem_keep(ctx, bytes))
        throwError(errTooMuchWork, "a few bytes would fill the memory");
}

CPath CPathConverter::convert(IEDLClassFactory* factory, const Matrix& transform) {
    if (!m_path)
        throwError(errUndefined);
    constexpr uint64_t bytesPerMark = 220; // its node, geometry and brush
    keepForPage(m_context, bytesPerMark);
    CPath result;
    const eFillRule rule = m_rule == rip::fill_rule::evenodd ? eFillEvenOdd : eFillNonZero;
    // Scaling and quarter turns keep the sides parallel to the axes. Under other transforms a
    // rectangle still gets the compact geometry, but isn't reported as one.
    const bool upright = (transform.b == 0 && transform.c == 0) || (transform.a == 0 && transform.d == 0);

    CDOMRectPathGeometryData rect;
    rect.factory = factory;
    rect.transform = transform;
    rect.fillRule = rule;
    const rip::region* shape = m_path->count ? nullptr : m_path->region;
    result.isEmpty = !m_path->count && (!shape || shape->empty());
    if (shape && !shape->empty()) { // pixels of the clip, which holds the mark anyhow: their box will do
        rect.corner = {double(shape->x0), double(shape->y0)};
        rect.opposite = {double(shape->x1), double(shape->y1)};
        rect.firstEdgeHorizontal = rect.closed = true;
        result.isRectangle = true;
    } else {
        result.isRectangle = findRectangle(rect);
    }
    if (result.isRectangle) {
        result.geometry = createFromRecord<IDOMPathGeometry>(factory, classid::CDOMRectPathGeometry, rect);
        result.isRectangle = upright;
        return result;
    }

    CDOMPointsListPathGeometryData list;
    list.factory = factory;
    list.transform = transform;
    list.fillRule = rule;
    if (!m_pointsRead)
        readPoints();
    list.elements = m_points;
    result.geometry = createPointsListGeometry(list);
    return result;
}

} // namespace DrunVexa
