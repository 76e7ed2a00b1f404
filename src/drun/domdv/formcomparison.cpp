/*
 * Walks two node trees side by side and stops at the first difference that counts. compareNodes()
 * picks a comparison by the type of node, and those for groups and masks lead back into it, so the
 * walk is recursive and m_depth bounds it. Matrices and bounds are compared with a tolerance,
 * solid colours by hash, and plain attributes exactly. A node type without a comparison of its own
 * counts as different, so the trees are then not taken for equal.
 */
#include "drun/domdv/formcomparison.h"

#include "controller/values/pvalue.h"
#include "dom/nodes/devicefunctions.h"
#include "dom/nodes/domcharpathgroup.h"
#include "dom/resources/domfont.h"
#include "dom/nodes/domform.h"
#include "dom/geometry/domgeometry.h"
#include "dom/nodes/domglyphs.h"
#include "dom/paint/dommaskedbrush.h"
#include "dom/nodes/dompath.h"

#include <cmath>

namespace DrunVexa {

using namespace DIZ;

// The tolerance grows with the first value: it is 0.0001 at 0 and 0.0101 at 1000, so 1000 and
// 1000.01 are near. Swapping the arguments can change a borderline result, and NaN is near
// nothing.
static bool isNear(double a, double b) { return std::abs(a - b) <= 1e-4 + 1e-5 * std::abs(a); }

bool isNear(const Matrix& a, const Matrix& b) {
    return isNear(a.a, b.a) && isNear(a.b, b.b) && isNear(a.c, b.c) && isNear(a.d, b.d) && isNear(a.e, b.e) &&
           isNear(a.f, b.f);
}

namespace {

// Clips, groups and masks inside each other. What lies deeper counts as different.
constexpr int mostLevels = 200;

// Outlines of text change with the inherited font, size and spacing. Their bounds tell that.
bool compareGeometries(const shared_ptr<IDOMPathGeometry>& first, const shared_ptr<IDOMPathGeometry>& second) {
    // Two missing geometries are the same, and one missing is a difference. Other shapes are
    // judged by their bounds alone, which tells enough only because both come from the same
    // content.
    if (first == second || !first || !second)
        return first == second;
    const Rect a = first->getBounds(true), b = second->getBounds(true);
    return isNear(a.x, b.x) && isNear(a.y, b.y) && isNear(a.width, b.width) && isNear(a.height, b.height);
}

// Compares with ==, getter by getter, and stops at the first difference. Values that carry
// rounding from device space need isNear() instead.
template<class T, class... Getters> bool haveSame(const T& a, const T& b, Getters... getters) {
    return (((a.*getters)() == (b.*getters)()) && ...);
}

// One object, or two nulls, are equal without hashing. Otherwise both must be hashable and both
// hashes must succeed; a failure counts as a difference.
bool haveSameHash(IRCObject* a, IRCObject* b) {
    auto* first = dynamic_cast<IDOMHashable*>(a);
    auto* second = dynamic_cast<IDOMHashable*>(b);
    uint64_t hashA = 0, hashB = 0;
    return a == b || (first && second && first->hash(hashA) && second->hash(hashB) && hashA == hashB);
}

bool compareGStateProperties(const IDOMNode& a, const IDOMNode& b) {
    const auto same = [&](std::string_view key) {
        PValue first, second;
        a.getProperty(key, first);
        b.getProperty(key, second);
        return first == second ||
               (first.kind() == PValue::object && haveSameHash(first.getObject().get(), second.getObject().get()));
    };
    // Two nodes without properties are settled without a lookup. A difference in a property that
    // isn't named here is ignored.
    return (!a.hasProperties() && !b.hasProperties()) ||
           (same("AlphaIsShape") && same("TextKnockout") && same("Flatness") && same("Smoothness") &&
            std::ranges::all_of(nodekey::deviceFunctions, same));
}

class CComparison {
public:
    bool compareChildren(const IDOMNode& first, const IDOMNode& second) {
        // The depth is raised only after this test, so the early return has nothing to undo.
        if (m_depth == mostLevels)
            return false;
        ++m_depth;
        const IDOMNode *a = first.firstChild(), *b = second.firstChild();
        while (a && b && compareNodes(a, b)) {
            a = a->nextSibling();
            b = b->nextSibling();
        }
        --m_depth;
        // Both are null only if all pairs matched and the lists are equally long. After a mismatch
        // both still point to nodes, and with two children against three, b is left over.
        return !a && !b;
    }

private:
    // The casts hold only because compareNodes() has found both types equal and chosen T by that
    // type.
    template<class T> bool compareAs(const IDOMNode* a, const IDOMNode* b) {
        return compare(static_cast<const T&>(*a), static_cast<const T&>(*b));
    }

    bool compareNodes(const IDOMNode* a, const IDOMNode* b) {
        // Callers pass on what getters gave them, which may be null, as for a character group
        // without a stroke path.
        if (!a || !b)
            return a == b;
        if (a->getNodeType() != b->getNodeType() || !compareGStateProperties(*a, *b))
            return false;
        switch (a->getNodeType()) {
        case eNodePath:
            return compareAs<IDOMPathNode>(a, b);
        case eNodeGlyphs:
            return compareAs<IDOMGlyphs>(a, b);
        case eNodeGroup:
            return compareAs<IDOMGroup>(a, b);
        case eNodeTransparencyGroup:
            return compareAs<IDOMTransparencyGroup>(a, b);
        case eNodeCharPathGroup:
            return compareAs<IDOMCharPathGroup>(a, b);
        case eNodeFormInstance:
            return compareAs<IDOMFormInstance>(a, b);
        default:
            return false;
        }
    }

    // Images and patterns are the content's own choice; only what paints a stencil or a mask can be inherited.
    bool compareBrushes(const shared_ptr<IDOMBrush>& a, const shared_ptr<IDOMBrush>& b) {
        if (a == b || !a || !b)
            return a == b;
        // The types must agree before the switch, since it asks only the first brush for its type
        // and casts both to it.
        if (!haveSame(*a, *b, &IDOMBrush::getBrushType, &IDOMBrush::getOpacity))
            return false;
        switch (a->getBrushType()) {
        case eSolidColorBrush:
            return haveSameHash(a.get(), b.get());
        case eMaskedBrush:
            return compareBrushes(static_cast<IDOMMaskedBrush&>(*a).getSubBrush(),
                                  static_cast<IDOMMaskedBrush&>(*b).getSubBrush());
        case eSoftMaskBrush:
            return compareMasks(static_cast<IDOMSoftMaskBrush&>(*a).getTransparencyGroup().get(),
                                static_cast<IDOMSoftMaskBrush&>(*b).getTransparencyGroup().get());
        // Brushes that end here have agreed in type and opacity, and nothing else of them is
        // looked at.
        default:
            return true;
        }
    }

    // Many nodes in a row have the same mask.
    bool compareMasks(const IDOMNode* a, const IDOMNode* b) {
        // A pair that was just found equal isn't walked again. Masks nested inside may overwrite
        // the pair during the walk, so it is set to the outer pair only afterwards.
        if (m_lastEqualMasks != std::pair(a, b) && !compareNodes(a, b))
            return false;
        m_lastEqualMasks = {a, b};
        return true;
    }

    bool compare(const IDOMPathNode& a, const IDOMPathNode& b) {
        using T = IDOMPathNode;
        // Line attributes matter only if there is a stroke. If only the second path has one, the
        // comparison of the stroke brushes below finds that difference.
        if (a.getStroke() &&
            !haveSame(a, b, &T::getStrokeThickness, &T::getStrokeLineJoin, &T::getStrokeStartLineCap,
                      &T::getStrokeMiterLimit, &T::getStrokeDashOffset, &T::getStrokeDashArray, &T::getStrokeAdjust))
            return false;
        return haveSame(a, b, &T::getBlendMode, &T::getFillOverprint, &T::getStrokeOverprint, &T::getOverprintMode,
                        &T::getRenderingIntent, &T::getBlackPointCompensation) &&
               compareBrushes(a.getFill(), b.getFill()) && compareBrushes(a.getStroke(), b.getStroke()) &&
               compareBrushes(a.getOpacityMask(), b.getOpacityMask()) &&
               compareGeometries(a.getGeometry(), b.getGeometry());
    }

    bool compare(const IDOMGlyphs& a, const IDOMGlyphs& b) {
        using T = IDOMGlyphs;
        // The transform is the one value here that gets a tolerance, because it carries the
        // rounding of the run's position.
        return haveSame(a, b, &T::getFont, &T::getUnicodeString, &T::getIndices, &T::isInvisible, &T::getBlendMode,
                        &T::getOverprint, &T::getOverprintMode, &T::getRenderingIntent,
                        &T::getBlackPointCompensation) &&
               isNear(a.getRenderTransform(), b.getRenderTransform()) && compareBrushes(a.getFill(), b.getFill()) &&
               compareBrushes(a.getOpacityMask(), b.getOpacityMask());
    }

    bool compare(const IDOMGroup& a, const IDOMGroup& b) {
        // The clips come first, so that the children are walked only if those agree. The same
        // order holds for the other kinds of group.
        return compareGeometries(a.getClip(), b.getClip()) && compareChildren(a, b);
    }

    bool compare(const IDOMTransparencyGroup& a, const IDOMTransparencyGroup& b) {
        using T = IDOMTransparencyGroup;
        return haveSame(a, b, &T::getBlendMode, &T::getOpacity, &T::getRenderingIntent,
                        &T::getBlackPointCompensation) &&
               compareBrushes(a.getOpacityMask(), b.getOpacityMask()) && compareChildren(a, b);
    }

    bool compare(const IDOMCharPathGroup& a, const IDOMCharPathGroup& b) {
        // The stroke path and the clipped content are held apart from the children, so each needs
        // a comparison of its own.
        return a.getKind() == b.getKind() && compareNodes(a.getStrokePath().get(), b.getStrokePath().get()) &&
               compareNodes(a.getClippedContent().get(), b.getClippedContent().get()) && compareChildren(a, b);
    }

    // Forms inside have been shared already if they could be.
    bool compare(const IDOMFormInstance& a, const IDOMFormInstance& b) { return a.getForm() == b.getForm(); }

    int m_depth = 0;
    // It starts as two nulls, which compareNodes() would call equal as well.
    std::pair<const IDOMNode*, const IDOMNode*> m_lastEqualMasks;
};

} // namespace

// The two nodes themselves aren't compared, only what lies below them. Each call starts with a
// fresh depth and no remembered masks.
bool compareChildren(const IDOMNode& first, const IDOMNode& second) {
    return CComparison().compareChildren(first, second);
}

} // namespace DrunVexa
