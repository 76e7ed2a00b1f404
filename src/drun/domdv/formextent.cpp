/*
 * Estimates how much work it takes to draw a form, and decides whether one more may be placed.
 * addMarksOf() sums up the nodes of a tree in an extent, and CPlacedForms adds such extents
 * together until a limit would be passed.
 */
#include "drun/domdv/formextent.h"

#include "dom/nodes/domsearch.h"
#include "dom/nodes/domglyphs.h"
#include "dom/nodes/domgroup.h"
#include "dom/nodes/dompath.h"
#include "dom/paint/dombrush.h"

#include <algorithm>

namespace DrunVexa {

using namespace DIZ;

static uint64_t getDrawingWork(const IDOMNode& node) {
    // An ordinary mark counts once. Compositing a mark takes far longer than covering what lies beneath, and so do
    // pictures and patterns.
    constexpr uint64_t slow = 32, masked = 256;
    const auto isPlain = [](const shared_ptr<IDOMBrush>& brush) {
        return !brush || brush->getBrushType() == eNullBrush ||
               (brush->getBrushType() == eSolidColorBrush && brush->getOpacity() == 1);
    };
    const auto isFast = [&] {
        switch (node.getNodeType()) {
        case eNodePath: {
            const auto& path = static_cast<const IDOMPathNode&>(node);
            return path.getBlendMode() == eBlendNormal && isPlain(path.getFill()) && isPlain(path.getStroke());
        }
        case eNodeGlyphs: {
            const auto& run = static_cast<const IDOMGlyphs&>(node);
            return run.getBlendMode() == eBlendNormal && isPlain(run.getFill());
        }
        case eNodeTransparencyGroup: {
            const auto& group = static_cast<const IDOMTransparencyGroup&>(node);
            return group.getBlendMode() == eBlendNormal && group.getOpacity() == 1 && !group.getKnockout();
        }
        default:
            return true;
        }
    };
    // The weights don't add up: a masked path with a special blend mode counts 256, not 288.
    if (getOpacityMaskOf(node))
        return masked;
    return isFast() ? 1 : slow;
}

// Adds to what the extent already holds, so several trees can be summed up in one.
void addMarksOf(IDOMNode& root, CFormExtent& extent) {
    root.walkTree(
        [&extent](const shared_ptr<IDOMNode>& node) {
            ++extent.marks;
            extent.work += getDrawingWork(*node);
            return true;
        },
        false, false);
}

bool CPlacedForms::add(const CFormExtent& form, uint64_t workRead) {
    // Maps repeat their symbols, and sheets their labels, so a few levels may have many marks.
    constexpr uint32_t deep = 4;
    constexpr uint64_t mostDeepWork = 1'000'000, mostMarks = 5'000'000, mostWork = 20'000'000;
    const bool isDeep = form.levels >= deep;
    // The first form is accepted whatever its size. Each limit grows with the work read: after
    // 1,000,000 of it, deep forms may reach 2,000,000 together. A refusal changes no total, so a
    // smaller form may still fit later.
    if (m_count && (m_marks + form.marks > mostMarks + workRead || m_work + form.work > mostWork + workRead ||
                    (isDeep && m_deepWork + form.work > mostDeepWork + workRead)))
        return false;
    ++m_count;
    m_marks += form.marks;
    m_work += form.work;
    m_deepWork += isDeep ? form.work : 0;
    m_levels = std::max(m_levels, form.levels);
    return true;
}

bool CPlacedForms::addGlyph(const CFormExtent& glyph, uint64_t workRead) {
    // A glyph that places forms can be refused like a form. Others are accepted, but they use up
    // the limits for later forms without raising m_count.
    if (glyph.placesForms)
        return add(glyph, workRead);
    m_marks += glyph.marks;
    m_work += glyph.work;
    return true;
}

} // namespace DrunVexa
