#include "drun/domadapter/compositedpage.h"

#include "dom/geometry/domgeometry.h"
#include "dom/nodes/contentdetails.h"
#include "dom/nodes/domcharpathgroup.h"
#include "dom/nodes/domform.h"
#include "dom/nodes/domglyphs.h"
#include "dom/nodes/domopacity.h"
#include "dom/nodes/dompage.h"
#include "dom/nodes/dompath.h"
#include "dom/nodes/domsearch.h"
#include "dom/paint/dommaskedbrush.h"
#include "dom/paint/domtilingbrush.h"
#include "dom/paint/domvisualbrush.h"
#include "drun/domadapter/transparencycheck.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <optional>
#include <tuple>
#include <utility>
#include <vector>

namespace DIZ {
namespace {

using IsVisible = std::function<bool(const DrunVexa::IOptionalContentDetails&)>;

bool hidesBackdrop(IDOMNode& node) {
    if (node.getNodeType() == eNodeFixedPage) {
        const shared_ptr<IDOMTransparencyGroup> group = static_cast<IDOMFixedPage&>(node).getPageGroup();
        return group && group->getKnockout();
    }
    if (node.getNodeType() != eNodeTransparencyGroup)
        return false;
    const auto& group = static_cast<IDOMTransparencyGroup&>(node);
    return group.getIsolated() || group.getKnockout();
}

// Looks for a composited mark that shows. Groups can be nested deeper than the stack has room for, so the places in
// which siblings are still to be looked at are kept in a list.
class CCompositedMarkSearch {
public:
    CCompositedMarkSearch(IEDLClassFactory* factory, const IsVisible& isVisible, bool showsOverprint)
        : m_factory(factory), m_isVisible(isVisible), m_showsOverprint(showsOverprint) {}

    bool findOn(IDOMFixedPage& page, const Rect& shown, const Matrix& toPixels) {
        const shared_ptr<IDOMTransparencyGroup> group = page.getPageGroup();
        CPlace place;
        place.toPixels = toPixels;
        place.clip = place.locate(shown);
        if (group && group->getKnockout())
            enterKnockoutGroup(place);
        add(page.firstChild(), place);
        while (!m_steps.empty()) {
            CStep& step = m_steps.back();
            IDOMNode& node = *step.next;
            const CPlace around = step.place;
            step.next = node.nextSibling();
            if (!step.next)
                m_steps.pop_back();
            if (visit(node, around))
                return true;
        }
        return false;
    }

private:
    struct CPlace {
        Matrix toPixels;
        std::optional<Rect> clip;  // It counts pixels. Without one, all marks show.
        bool isComposited = false; // A group around the marks is composited as a whole.
        bool isInCell = false;     // The marks are those of a pattern's cell.
        // The marks must not overprint all that lies beneath them: those of an isolated group leave out the marks
        // before the group, and those of a knockout group each other. The first mark of a page has none beneath it.
        bool confinesOverprint = false;
        // This is the index of the outermost knockout group in m_hasMarks, or -1 outside such groups.
        int knockout = -1;

        // Returns the pixels that a mark or clip in this place touches. Those of cells depend on the pattern.
        Rect locate(Rect bounds) const {
            constexpr double roundingError = 0.001;
            transformRectBounds(toPixels, bounds);
            if (isInCell)
                return bounds;
            const double x = std::floor(bounds.x + roundingError), y = std::floor(bounds.y + roundingError);
            return {x, y, std::max(std::ceil(bounds.x + bounds.width - roundingError) - x, 1.0),
                    std::max(std::ceil(bounds.y + bounds.height - roundingError) - y, 1.0)};
        }
    };
    struct CStep {
        IDOMNode* next;
        CPlace place;
    };

    void add(IDOMNode* first, const CPlace& place) {
        if (first)
            m_steps.push_back({first, place});
    }

    void enterKnockoutGroup(CPlace& place) {
        place.confinesOverprint = m_showsOverprint;
        if (place.knockout >= 0)
            return;
        place.knockout = int(m_hasMarks.size());
        m_hasMarks.push_back(false);
    }

    // A wholly transparent mark is left out, unless it erases an earlier mark of a knockout group. The cells of
    // patterns keep theirs, as they may be painted in such groups.
    bool keepsClearMarks(const CPlace& place) const {
        return place.isInCell || (place.knockout >= 0 && m_hasMarks[size_t(place.knockout)]);
    }

    static bool shows(const Rect& bounds, const CPlace& place) {
        if (bounds.isEmpty() || !place.clip)
            return !bounds.isEmpty();
        const Rect box = place.locate(bounds);
        const Rect& clip = *place.clip;
        return box.x < clip.x + clip.width && box.x + box.width > clip.x && box.y < clip.y + clip.height &&
               box.y + box.height > clip.y;
    }

    // Returns false if nothing shows inside.
    static bool enter(CPlace& place, const Matrix& transform, const std::optional<Rect>& clip) {
        place.toPixels = concat(transform, place.toPixels);
        if (!clip || !place.clip)
            return true;
        if (clip->isEmpty() || !shows(*clip, place))
            return false;
        intersectRect(*place.clip, place.locate(*clip));
        return true;
    }

    static std::optional<Rect> boundsOf(const shared_ptr<IDOMPathGeometry>& clip) {
        return clip ? std::optional(clip->getBounds(true)) : std::nullopt;
    }

    bool visit(IDOMNode& node, const CPlace& place) {
        if (isInHiddenLayer(node, m_isVisible))
            return false;
        switch (node.getNodeType()) {
        case eNodePath:
            return visitPath(static_cast<IDOMPathNode&>(node), place);
        case eNodeGlyphs: {
            auto& run = static_cast<IDOMGlyphs&>(node);
            return !run.isInvisible() && visitMark(run, isClear(run), {run.getFill()}, place);
        }
        case eNodeGroup:
        case eNodeTransparencyGroup:
        case eNodeCanvas:
            visitGroup(static_cast<IDOMGroup&>(node), place);
            return false;
        case eNodeCharPathGroup:
            return visitCharPathGroup(static_cast<IDOMCharPathGroup&>(node), place);
        case eNodeFormInstance:
            visitFormInstance(static_cast<IDOMFormInstance&>(node), place);
            return false;
        default:
            add(node.firstChild(), place);
            return false;
        }
    }

    bool visitPath(IDOMPathNode& path, const CPlace& place) {
        const shared_ptr<IDOMBrush> fill = path.getFill(), stroke = path.getStroke();
        if (!fill && !stroke)
            return false;
        const bool clear = path.getOpacity() == 0 || ((!fill || isClear(fill)) && (!stroke || isClear(stroke)));
        return visitMark(path, clear, {fill, stroke}, place);
    }

    bool isComposited(IDOMNode& mark, const CPlace& place) const {
        return place.isComposited || (place.confinesOverprint && m_hasPaint && overprints(mark)) ||
               isCompositedNode(m_factory, mark, false);
    }

    bool visitMark(IDOMNode& mark, bool isClear, std::initializer_list<shared_ptr<IDOMBrush>> brushes,
                   const CPlace& place) {
        if (isClear && !keepsClearMarks(place))
            return false;
        const bool composited = isClear || isComposited(mark, place);
        m_hasPaint = true;
        const bool isFirst = place.knockout >= 0 && !m_hasMarks[size_t(place.knockout)];
        // Bounds are asked for only where they matter, since those of text take a while.
        const bool hasCells = std::ranges::any_of(brushes, [](const auto& brush) { return getCell(brush).first; });
        if (!(composited || isFirst || hasCells) || !shows(mark.getBounds(true, true), place))
            return false;
        if (isFirst)
            m_hasMarks[size_t(place.knockout)] = true;
        for (const shared_ptr<IDOMBrush>& brush : brushes)
            if (const auto [content, box] = getCell(brush); content)
                addCell(content, box, place.confinesOverprint);
        return composited;
    }

    // Brushes may show different parts of the same content. The second part makes it count as a whole, and then it
    // needn't be looked at again.
    void addCell(IDOMNode* content, const std::optional<Rect>& box, bool confinesOverprint) {
        const auto [known, isNew] = m_cells.try_emplace({content, confinesOverprint}, box);
        std::optional<Rect>& seen = known->second;
        if (!isNew && (!seen || seen == box))
            return;
        if (!isNew)
            seen.reset();
        CPlace cell;
        cell.clip = seen;
        cell.isInCell = true;
        cell.confinesOverprint = confinesOverprint;
        add(content, cell);
    }

    // Returns the content of a pattern's cell, with the part of it that shows.
    static std::pair<IDOMNode*, std::optional<Rect>> getCell(const shared_ptr<IDOMBrush>& brush) {
        if (!brush)
            return {};
        if (brush->getBrushType() == eMaskedBrush)
            return getCell(static_cast<IDOMMaskedBrush&>(*brush).getSubBrush());
        if (brush->getBrushType() == eVisualBrush) {
            auto& visual = static_cast<IDOMVisualBrush&>(*brush);
            return {visual.getVisual().get(), visual.getViewbox()};
        }
        if (brush->getBrushType() == eTilingPatternBrush) {
            auto& pattern = static_cast<IDOMTilingPatternBrush&>(*brush);
            return {pattern.getVisual().get(), pattern.getBBox().toRect()};
        }
        return {};
    }

    void visitGroup(IDOMGroup& group, CPlace place) {
        if (!group.firstChild() || !enter(place, group.getRenderTransform(), boundsOf(group.getClip())))
            return;
        if (group.getNodeType() != eNodeGroup) {
            auto& composite = static_cast<IDOMTransparencyGroup&>(group);
            if (composite.getOpacity() == 0 && !keepsClearMarks(place))
                return;
            place.isComposited |= isCompositedNode(m_factory, group, true);
            place.confinesOverprint |= m_showsOverprint && m_hasPaint && hidesBackdrop(group);
            if (composite.getKnockout())
                enterKnockoutGroup(place);
        }
        add(group.firstChild(), place);
    }

    // The runs of such a group are only outlines.
    bool visitCharPathGroup(IDOMCharPathGroup& group, CPlace place) {
        const shared_ptr<IDOMPathNode> pen = group.getStrokePath();
        const shared_ptr<IDOMNode> content = group.getClippedContent();
        if (group.getKind() == IDOMCharPathGroup::eStroked && pen && pen->getStroke()) {
            const bool clear = pen->getOpacity() == 0 || isClear(pen->getStroke());
            place.isComposited = isComposited(*pen, place);
            return visitMark(group, clear, {pen->getStroke()}, place);
        }
        if (group.getKind() == IDOMCharPathGroup::eClipping && content &&
            enter(place, group.getRenderTransform(), group.getBounds(false, true)))
            add(content.get(), place);
        return false;
    }

    void visitFormInstance(IDOMFormInstance& instance, CPlace place) {
        const shared_ptr<IDOMForm> form = instance.getForm();
        if (!form || !form->firstChild() || (instance.getOpacity() == 0 && !keepsClearMarks(place)) ||
            !enter(place, concat(form->getMatrix(), instance.getRenderTransform()), form->getBounds(false, true)))
            return;
        place.isComposited |= isCompositedNode(m_factory, instance, true);
        // A form may have thousands of instances, and place itself. After some of them its marks count wherever they
        // are, and then it needn't be looked at again.
        constexpr int mostLooks = 8;
        const int looks = ++m_looks[{form.get(), place.isComposited, place.confinesOverprint, keepsClearMarks(place)}];
        if (looks > mostLooks + 1) {
            if (place.knockout >= 0) // The form is taken to show a mark.
                m_hasMarks[size_t(place.knockout)] = true;
            return;
        }
        if (looks > mostLooks)
            place.clip.reset();
        add(form->firstChild(), place);
    }

    IEDLClassFactory* const m_factory;
    const IsVisible& m_isVisible;
    const bool m_showsOverprint;
    bool m_hasPaint = false; // The search has come past a mark.
    std::vector<CStep> m_steps;
    std::vector<bool> m_hasMarks; // True for each knockout group in which a mark shows.
    // These cells have been looked at: the part in the rectangle, or the whole if there is none. The key also tells
    // whether the place confines overprint.
    std::map<std::pair<const IDOMNode*, bool>, std::optional<Rect>> m_cells;
    // It counts how often each form was looked at in each kind of place.
    std::map<std::tuple<const IDOMForm*, bool, bool, bool>, int> m_looks;
};

} // namespace

bool isCompositedPage(IEDLClassFactory* factory, IDOMFixedPage& page, const Rect& shown, const Matrix& toPixels,
                      const IsVisible& isVisible, bool showsOverprint) {
    // Most pages have no transparency at all, which is found out faster.
    return (hasTransparency(factory, page, isVisible) || (showsOverprint && containsNode(page, hidesBackdrop))) &&
           CCompositedMarkSearch(factory, isVisible, showsOverprint).findOn(page, shown, toPixels);
}

} // namespace DIZ
