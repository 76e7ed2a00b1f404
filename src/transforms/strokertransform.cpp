/*
 * Turns strokes into filled outlines where the rules ask for it. The base class walks the tree and
 * hands each path to transformPathNode, which tests the rules, computes the outline and moves the
 * stroke's brush to the fill. The state passed down carries the matrix, the visible bounds and a
 * note about knockout groups, and the overrides for groups, forms and brushes adjust it before the
 * walk goes deeper. Whatever part of the state affects an outline must also go into hashState.
 */
#include "transforms/strokertransform.h"

#include "common/libstroker/stroker.h"
#include "dom/nodes/domcharpathgroup.h"
#include "dom/nodes/dompage.h"
#include "dom/domhashing.h"
#include "dom/nodes/domform.h"
#include "dom/nodes/domopacity.h"
#include "dom/paint/domimagebrush.h"
#include "dom/paint/domtilingbrush.h"
#include "dom/paint/domvisualbrush.h"
#include "dom/geometry/domcompactgeometry.h"
#include "dom/geometry/domgeometry.h"
#include "transforms/framework/transformcommon.h"

#include <algorithm>
#include <bitset>
#include <cmath>
#include <numbers>
#include <optional>

using namespace DIZ;

namespace DrunVexa {

namespace {

class CStrokerTransform : public CTransform<IStrokerTransform> {
public:
    // An outline depends on the scale and on the visible area, so both are tracked, and the state
    // becomes part of the cache key.
    CStrokerTransform(Ref<IDrunVexa> root, Ref<IAbort> abort)
        : CTransform(root, abort, {.tracking = {.linearPart = true, .clipBounds = true}, .stateInCacheKey = true}) {}

    void setResolution(float resolution) override { edit().resolution = notNegative(resolution); }
    void setXPSPreset() override {
        // This replaces all rules, so a preset has to come before the single settings: after
        // setResolution(600), it puts the resolution back to 300.
        edit() = {.all = false};
        m_rules.miterStyles[eMiterBeveled] = true;
    }
    void setPCLPreset() override {
        edit() = {.all = false,
                  .untiledBrushes = true,
                  .mismatchedCaps = true,
                  .mismatchedDashCaps = true,
                  .unstrokedSegments = true};
        m_rules.miterStyles[eMiterClipped] = true;
        m_rules.lineCaps[eCapTriangle] = m_rules.dashCaps[eCapTriangle] = true;
    }
    void setStrokeAll(bool outline) override { edit().all = outline; }
    void setStrokeDashed(bool outline) override { edit().dashed = outline; }
    void setStrokeUntiledBrushes(bool outline) override { edit().untiledBrushes = outline; }
    void setStrokeMiterStyle(eMiterStyle style, bool outline) override { set(edit().miterStyles, style, outline); }
    void setMiterThreshold(float pixels) override { edit().miterThreshold = notNegative(pixels); }
    void setStrokeLineCap(eLineCap cap, bool outline) override { set(edit().lineCaps, cap, outline); }
    void setStrokeDashCap(eLineCap cap, bool outline) override { set(edit().dashCaps, cap, outline); }
    void setStrokeMismatchedCaps(bool outline) override { edit().mismatchedCaps = outline; }
    void setStrokeMismatchedDashCaps(bool outline) override { edit().mismatchedDashCaps = outline; }
    void setStrokeLineJoin(eLineJoin join, bool outline) override { set(edit().lineJoins, join, outline); }
    void setStrokeUnstrokedSegments(bool outline) override { edit().unstrokedSegments = outline; }

    Node transformPathNode(Ref<IDOMPathNode> path, bool& changed, const State& state) override {
        const Node result = CTransformCommon::transformPathNode(path, changed, state);
        if (result.get() != path.get() || !path->getStroke() || !path->getGeometry())
            return result;
        // With 96 units to the inch, the default of 300 dots per inch gives a scale of 3.125. The
        // state's matrix applies first, then this scale.
        const double scale = m_rules.resolution / 96.0;
        const Matrix toPixels = concat(state.matrix, Matrix{scale, 0, 0, scale, 0, 0});
        const bool isWhole = needsOutline(*path);
        if (!isWhole && !showsMiterStyle(*path, toPixels))
            return result;

        // A map can have all its contour lines in one path, of which only a few have such corners.
        CFiguresByMiterStyle figures;
        // Only opaque colours are sorted into two strokes. Where the two cross, a translucent
        // colour would be painted twice and show it.
        if (!isWhole && isOpaqueColor(*path->getStroke()))
            figures = sortByMiterStyle(getFactory(), *path);
        const bool isSplit = figures.same && figures.different;
        const std::optional<Rect> seen = getSeenArea(state);
        // The outline is computed before the split below, while the path still has its geometry
        // and its stroke settings together. A null area means that nothing limits the outline.
        const shared_ptr<IDOMPathGeometry> outline =
            strokeGeometry(getFactory(), isSplit ? *figures.different : *path->getGeometry(), toPixels,
                           getStrokeStyle(*path), seen ? &*seen : nullptr);
        const Node parts = path->getFill() ? splitFillAndStroke(*path, state) : nullptr;
        // The split puts the fill first and the stroke second, so the fill stays beneath. Without
        // a fill, the path itself is edited.
        const shared_ptr<IDOMPathNode> stroke =
            parts ? staticCast<IDOMPathNode>(parts->getFirstChild()->getNextSibling()) : path;
        // The fill has to be set before the next split. That split then yields a filled node,
        // which takes the outline of the differing figures, and a stroked node, which keeps the
        // pen for the others.
        stroke->setFill(stroke->getStroke());
        stroke->setFillOverprint(stroke->getStrokeOverprint());
        changed = true;
        if (isSplit) {
            const Node halves = splitFillAndStroke(*stroke, state);
            static_cast<IDOMPathNode&>(*halves->getFirstChild()).setGeometry(outline);
            static_cast<IDOMPathNode&>(*halves->getLastChild()).setGeometry(figures.same);
            if (!parts)
                return halves;
            parts->replaceChild(stroke, halves);
            return parts;
        }
        // The outline already has the width of the pen, so a stroke left on it would make it
        // wider.
        stroke->setGeometry(outline);
        stroke->setStroke(nullptr);
        return parts ? parts : result;
    }

    // A pen that has become an outline strokes no text any more, so the outline takes the place of the text.
    Node transformCharPathGroup(Ref<IDOMCharPathGroup> text, bool& changed, bool descend, const State& state) override {
        const shared_ptr<IDOMPathNode> pen =
            text->getKind() == IDOMCharPathGroup::eStroked ? text->getStrokePath() : nullptr;
        if (!pen || !pen->getStroke())
            return CTransformCommon::transformCharPathGroup(text, changed, descend, state);
        // While the base class runs, the letters' own outlines stand in for the pen, so that the
        // rules are tested against the real shapes.
        const shared_ptr<IDOMPathNode> letters = getStrokedOutlines(getFactory(), *text);
        text->setStrokePath(letters);
        const Node result = CTransformCommon::transformCharPathGroup(text, changed, descend, state);
        const shared_ptr<IDOMPathNode> stroked = text->getStrokePath();
        if (stroked == letters)
            text->setStrokePath(pen);
        // If the stroke is still there, the letters weren't outlined, and the text goes on being
        // stroked by its pen.
        if (!result || stroked->getStroke())
            return result;
        // The letters' geometry is relative to the text, so the new group needs the same transform
        // and clip to put it in the same place.
        const Node group = IDOMGroup::create(getFactory(), text->getRenderTransform(), text->getClip());
        group->copyNodeData(text.get());
        stroked->cloneTreeInto(getFactory(), group);
        return group;
    }

    // The state has a note while the innermost group is a knockout group.
    Node transformFixedPage(Ref<IDOMFixedPage> page, bool& changed, bool descend, const State& state) override {
        return CTransformCommon::transformFixedPage(page, changed, descend, within(page->getPageGroup(), state));
    }
    Node transformTransparencyGroup(Ref<IDOMTransparencyGroup> group, bool& changed, bool descend,
                                    const State& state) override {
        return CTransformCommon::transformTransparencyGroup(group, changed, descend, within(group, state));
    }

    // The content of forms and brushes is outlined once for all its places, so only its own box bounds it.
    Node transformFormInstance(Ref<IDOMFormInstance> instance, bool& changed, const State& state) override {
        return CTransformCommon::transformFormInstance(instance, changed, unbounded(state));
    }
    Node transformAnnotationAppearance(Ref<IDOMAnnotationAppearance> appearance, bool& changed,
                                       const State& state) override {
        return CTransformCommon::transformAnnotationAppearance(appearance, changed, unbounded(state));
    }
    Brush transformBrush(Ref<IDOMBrush> brush, eBrushUse use, const State& state) override {
        return CTransformCommon::transformBrush(brush, use, unbounded(state));
    }
    Brush transformVisualBrush(Ref<IDOMVisualBrush> brush, const State& state) override {
        State inside = state;
        inside.limitBounds(brush->getViewbox());
        return CTransformCommon::transformVisualBrush(brush, inside);
    }
    Brush transformTilingPatternBrush(Ref<IDOMTilingPatternBrush> brush, const State& state) override {
        State inside = state;
        // A pattern cell is clipped to its box, so an outline needn't reach beyond it.
        inside.limitBounds(brush->getBBox().toRect());
        return CTransformCommon::transformTilingPatternBrush(brush, inside);
    }

    // A cached result may be used again only where all of this agrees. The position is left out:
    // without bounds, two places with the same linear part share one outline. With bounds, the
    // area is hashed in the node's own space. If transformPathNode comes to depend on more of the
    // state, that must be added here.
    void hashState(uint64_t& key, const State& state) override {
        state.hash({.linearPart = true}, key);
        hashValue(state.note.is<CInKnockout>(), key);
        // Brushes may show different parts of the same content.
        if (const std::optional<Rect> seen = getSeenArea(state))
            hashRect(*seen, key);
    }

private:
    // An empty type that serves only as the mark for the state's note.
    struct CInKnockout {};
    // The bit sets are indexed by the enum values themselves, so their sizes have to cover the
    // enums.
    struct CRules {
        bool all = true;
        bool dashed = false;
        bool untiledBrushes = false;
        bool mismatchedCaps = false;
        bool mismatchedDashCaps = false;
        bool unstrokedSegments = false;
        std::bitset<2> miterStyles = {};
        std::bitset<4> lineCaps = {}, dashCaps = {};
        std::bitset<3> lineJoins = {};
        float resolution = 300;
        float miterThreshold = 0;
    };

    static State unbounded(const State& state) {
        State inside = state;
        inside.hasBounds = false;
        return inside;
    }
    // Returns the bounds in the space that the state's matrix maps from. Where nothing is seen, they are a point.
    static std::optional<Rect> getSeenArea(const State& state) {
        Matrix toNode;
        // Without a result, strokes are outlined in full. This also covers a matrix that can't be
        // inverted, for which no area can be computed.
        if (!state.hasBounds || !invertMatrix(state.matrix, toNode))
            return std::nullopt;
        Rect area = state.bounds.isEmpty() ? Rect() : state.bounds;
        transformRectBounds(toNode, area);
        return area;
    }

    State within(Ref<IDOMTransparencyGroup> group, const State& state) {
        State inside = state;
        // The note is replaced, not added to, so an ordinary group inside a knockout group clears
        // it. A page without a group has no note either.
        inside.note = group && group->getKnockout() ? CTransformNote::of<CInKnockout>() : CTransformNote();
        return inside;
    }

    // In a knockout group, the stroke would take away the fill beneath it if they weren't a group of their own.
    Node splitFillAndStroke(IDOMPathNode& path, const State& state) {
        const Node parts = path.splitFillAndStroke(getFactory());
        if (!state.note.is<CInKnockout>() || parts->getNodeType() != eNodeGroup)
            return parts;
        // Opacity 1 and normal blending leave the colours alone; the node only holds fill and
        // stroke together as one element of the knockout group.
        const Node group =
            IDOMTransparencyGroup::create(getFactory(), static_cast<IDOMGroup&>(*parts).getRenderTransform(), nullptr,
                                          1, nullptr, eBlendNormal, nullptr, false, false);
        group->setUserData(parts->getUserData());
        // Extracting a child makes the next one the first, so the loop ends when the old group is
        // empty, and the order of painting is kept.
        while (const Node part = parts->getFirstChild())
            group->appendChild(parts->extractChild(part));
        group->markComplete();
        return group;
    }

    // Settings are changed through this, so that the base class hears of each change.
    CRules& edit() {
        settingsChanged();
        return m_rules;
    }
    static float notNegative(float value) {
        // Written this way, the test also rejects NaN, which a check for value < 0 would let
        // through.
        if (!(value >= 0))
            throwError(errBadArguments);
        return value;
    }
    template<size_t count> static void set(std::bitset<count>& rules, uint32_t index, bool outline) {
        if (index >= count)
            throwError(errBadArguments);
        rules[index] = outline;
    }
    // A value beyond the set counts as a rule that is off, whereas set refuses it.
    template<size_t count> static bool has(const std::bitset<count>& rules, uint32_t index) {
        return index < count && rules[index];
    }
    static bool isUntiled(IDOMBrush& brush) {
        if (brush.getBrushType() == eImageBrush)
            return static_cast<IDOMImageBrush&>(brush).getTileMode() == eTileNone;
        return brush.getBrushType() == eVisualBrush && static_cast<IDOMVisualBrush&>(brush).getTileMode() == eTileNone;
    }

    // The path must have a stroke and a geometry, which transformPathNode has checked. The rule on
    // segments comes last, because it has to go through the geometry.
    bool needsOutline(IDOMPathNode& path) const {
        const CRules& rules = m_rules;
        const eLineCap start = path.getStrokeStartLineCap(), end = path.getStrokeEndLineCap(),
                       dash = path.getStrokeDashCap();
        // Dash caps count only on dashed lines. They are mismatched if they differ from either
        // end: round dashes between a round start and a flat end are enough.
        if (path.isDashed() &&
            (rules.dashed || has(rules.dashCaps, dash) || (rules.mismatchedDashCaps && (dash != start || dash != end))))
            return true;
        return rules.all || has(rules.lineCaps, start) || has(rules.lineCaps, end) ||
               (rules.mismatchedCaps && start != end) || has(rules.lineJoins, path.getStrokeLineJoin()) ||
               (rules.untiledBrushes && isUntiled(*path.getStroke())) ||
               (rules.unstrokedSegments && hasUnstrokedSegments(getSimpleElements(*path.getGeometry(), false)));
    }

    // Tells whether the stroke would look different under the other miter style.
    bool showsMiterStyle(IDOMPathNode& path, const Matrix& m) const {
        if (!has(m_rules.miterStyles, path.getStrokeMiterStyle()))
            return false;
        // Points with square caps count at once, whatever the join and the threshold.
        if (path.getStrokeStartLineCap() == eCapSquare && hasPoints(getSimpleElements(*path.getGeometry(), false)))
            return true;
        if (path.getStrokeLineJoin() != eJoinMiter)
            return false;
        // This is the largest stretch along the two axes and their diagonal. The diagonal matters
        // for shears: a = c = d = 1 and b = 0 give 1, 1.41 and 1.58.
        const double stretch = std::max(
            {std::hypot(m.a, m.b), std::hypot(m.c, m.d), std::hypot(m.a + m.c, m.b + m.d) / std::numbers::sqrt2});
        // The miter limit bounds the miter's length relative to the thickness, and half of that
        // lies beyond the corner. Thickness 2, limit 10 and stretch 3.125 give 31.25 pixels. This
        // cheap test spares most paths below the threshold the search through their corners.
        const double longest = path.getStrokeThickness() * path.getStrokeMiterLimit() / 2 * stretch;
        return longest > m_rules.miterThreshold && strokeAffectedByMiterLimit(path);
    }

    CRules m_rules;
};

} // namespace

shared_ptr<IStrokerTransform> IStrokerTransform::create(const shared_ptr<IDrunVexa>& root,
                                                        const shared_ptr<IAbort>& abort) {
    return new CRCObjectSingle<CStrokerTransform>(root, abort);
}

} // namespace DrunVexa
