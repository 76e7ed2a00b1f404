#include "transforms/renderer/overprintconfiner.h"

#include "drun/domadapter/transparencycheck.h"
#include "transforms/framework/transformcache.h"
#include "transforms/framework/transformcommon.h"

#include "common/libcmm/complexcolor.h"
#include "common/libpack/imagecodec.h"
#include "controller/attempt.h"
#include "controller/values/edlhash.h"
#include "dom/geometry/domcompactgeometry.h"
#include "dom/geometry/domgeometry.h"
#include "dom/nodes/domform.h"
#include "dom/nodes/domglyphs.h"
#include "dom/nodes/domgroup.h"
#include "dom/nodes/dompath.h"
#include "dom/nodes/domsearch.h"
#include "dom/paint/dombrush.h"
#include "dom/paint/domimagebrush.h"
#include "dom/resources/domimage.h"

#include <algorithm>
#include <utility>
#include <vector>

using namespace DIZ;

namespace DrunVexa {

namespace {

void stopOverprint(IDOMNode& node) {
    if (node.getNodeType() == eNodeGlyphs) {
        static_cast<IDOMGlyphs&>(node).setOverprint(false);
    } else if (node.getNodeType() == eNodePath) {
        static_cast<IDOMPathNode&>(node).setFillOverprint(false);
        static_cast<IDOMPathNode&>(node).setStrokeOverprint(false);
    }
}

bool isUpright(const Matrix& matrix) { return (matrix.b == 0 && matrix.c == 0) || (matrix.a == 0 && matrix.d == 0); }

// Tells whether the clip hides some of what lies within its bounds on the page.
bool cutsOut(const IDOMPathGeometry& clip, const Matrix& toPage) {
    Rect rect;
    return !clip.getRect(rect) || !isUpright(concat(clip.getTransform(), toPage));
}

// What a mark fills on the page, with straight edges between all its points. So a curve may lie a little off.
class CFilledShape {
public:
    // It stays empty for marks that may have holes or too many edges. Nothing is seen outside the bounds.
    CFilledShape(const IDOMNode& mark, const Matrix& toPage, const Rect& bounds) : m_bounds(bounds) {
        const auto* const path = dynamic_cast<const IDOMPathNode*>(&mark);
        const shared_ptr<IDOMBrush> fill = path ? path->getFill() : nullptr;
        if (!fill || (fill->getBrushType() != eSolidColorBrush && fill->getBrushType() != eImageBrush))
            return;
        const Matrix pathToPage = concat(path->getRenderTransform(), toPage);
        if (const shared_ptr<IDOMPathGeometry> clip = path->getClip(); clip && cutsOut(*clip, pathToPage))
            return;
        const shared_ptr<IDOMPathGeometry> geometry = path->getGeometry();
        const CDOMPointsList elements = attempt([&] { return getSimpleElements(*geometry, true); });
        constexpr uint32_t mostPoints = 100;
        if (elements.size() > mostPoints)
            return;
        const Matrix matrix = concat(geometry->getTransform(), pathToPage);
        Point start{}, last{};
        for (uint32_t i = 0; i < elements.size(); ++i) {
            const eElementKind kind = elements.kind(i);
            const bool draws = kind == eLineTo || kind == eCurveTo;
            const Point next = draws || kind == eMoveTo ? matrix.map(elements.point(i)) : start;
            addEdge(last, draws ? next : start); // Each figure is closed where it ends.
            last = next;
            if (kind == eMoveTo)
                start = next;
        }
        addEdge(last, start);
    }

    bool isEmpty() const { return m_edges.empty(); }

    bool surrounds(Rect box) const {
        constexpr double tolerance = 0.01;
        box = {box.x + tolerance, box.y + tolerance, box.width - 2 * tolerance, box.height - 2 * tolerance};
        const double right = box.x + box.width, top = box.y + box.height;
        if (box.x < m_bounds.x || box.y < m_bounds.y || right > m_bounds.x + m_bounds.width ||
            top > m_bounds.y + m_bounds.height)
            return false;
        bool isInside = false;
        for (const auto& [a, b] : m_edges) {
            const auto side = [&a, &b](double x, double y) {
                return (b.x - a.x) * (y - a.y) - (b.y - a.y) * (x - a.x);
            };
            const auto [least, most] =
                std::minmax({side(box.x, box.y), side(right, box.y), side(box.x, top), side(right, top)});
            if (least <= 0 && most >= 0 && std::min(a.x, b.x) <= right && std::max(a.x, b.x) >= box.x &&
                std::min(a.y, b.y) <= top && std::max(a.y, b.y) >= box.y)
                return false; // The edge goes through the box.
            if ((a.y > box.y) != (b.y > box.y) && box.x < a.x + (box.y - a.y) / (b.y - a.y) * (b.x - a.x))
                isInside = !isInside;
        }
        return isInside;
    }

private:
    void addEdge(const Point& from, const Point& to) {
        if (from.x != to.x || from.y != to.y)
            m_edges.push_back({from, to});
    }

    Rect m_bounds;
    std::vector<std::pair<Point, Point>> m_edges;
};

// The boxes of a group's marks so far.
class CCoveredArea {
public:
    bool meets(const Rect& box) const {
        return std::ranges::any_of(m_boxes, [&box](Rect other) {
            intersectRect(other, box);
            return other.width > 0 && other.height > 0;
        });
    }
    // Tells whether one of the marks lies beneath all of the box.
    bool hides(const Rect& box) const {
        return std::ranges::any_of(m_shapes, [&box](const CFilledShape& shape) { return shape.surrounds(box); });
    }
    // The mark is null if it doesn't fill a shape that is known.
    void add(const Rect& box, const IDOMNode* mark, const Matrix& toPage) {
        constexpr size_t mostBoxes = 1000; // keeps the work in proportion
        if (box.isEmpty())
            return;
        if (mark && m_shapes.size() < mostBoxes)
            if (CFilledShape shape(*mark, toPage, box); !shape.isEmpty())
                m_shapes.push_back(std::move(shape));
        if (m_boxes.size() < mostBoxes) {
            m_boxes.push_back(box);
            return;
        }
        const auto growth = [&box](const Rect& other) {
            Rect both = other;
            uniteRect(both, box);
            return both.width * both.height - other.width * other.height;
        };
        uniteRect(*std::ranges::min_element(m_boxes, {}, growth), box);
    }
    void clear() {
        m_boxes.clear();
        m_shapes.clear();
    }

private:
    std::vector<Rect> m_boxes;
    std::vector<CFilledShape> m_shapes;
};

class COverprintConfiner : public CTransform<IOverprintConfiner> {
public:
    COverprintConfiner(Ref<IDrunVexa> root, Ref<IAbort> abort) : CTransform(root, abort, {.type3Fonts = true}) {}

    void confine(IDOMNode& group, bool knockout) override {
        if (!containsNode(group, overprints))
            return;
        CWork work;
        confineChildren(group, knockout, work, State());
        while (!work.knockouts.empty()) {
            group.insertChild(nullptr, work.knockouts.back(), false);
            work.knockouts.pop_back();
        }
    }

    // What marks are painted with comes here: the cells of patterns, glyphs, and what text clips. The marks in it
    // overprint only each other, too, wherever it is used.
    Node transform(Ref<IDOMNode> content, bool& changed, bool, const State& state) override {
        State alone;
        alone.depth = state.depth;
        alone.enclosing = state.enclosing;
        alone.note = state.note;
        CWork work;
        if (state.note.is<CNoNodesLeft>())
            work.nodesLeft = 0;
        changed = containsNode(*content, overprints) && confineNode(content, work, alone);
        return content;
    }

    void pageDone() override { m_forms.pageDone(); }
    void flushCache() override {
        CTransform::flushCache();
        m_forms.clear();
    }

private:
    struct CNoNodesLeft {}; // tells `transform`
    struct CWork {
        CCoveredArea covered;
        bool isCutOut = false; // A clip around the node hides some of what lies within its bounds.
        // Forms within forms can repeat millions of marks. Once none are left, each instance counts as one mark.
        size_t nodesLeft = 200'000;
        uint64_t outcome = 0; // This is a hash that tells which marks of the innermost form have changed.
        // Some marks lie partly on others and partly on the page. Copies that don't overprint, beneath all marks of the
        // group, take the page's colours away there. These are for the node whose children are being confined.
        std::vector<Node> knockouts;
    };

    // Each of these returns true if something has changed.
    bool confineChildren(IDOMNode& parent, bool knockout, CWork& work, const State& state) {
        bool changed = false;
        for (Node child = parent.getFirstChild(); child; child = child->getNextSibling()) {
            if (knockout)
                work.covered.clear();
            work.nodesLeft -= work.nodesLeft > 0;
            changed |= confineNode(child, work, state);
        }
        return changed;
    }

    bool confineNode(Ref<IDOMNode> node, CWork& work, const State& state) {
        const eDOMNodeType type = node->getNodeType();
        if (type == eNodePath || type == eNodeGlyphs || type == eNodeCharPathGroup ||
            (type == eNodeFormInstance && !work.nodesLeft))
            return confineMark(node, work, state);
        const State inside = state.forNode(*node, {.clipBounds = true});
        const bool hasClip = inside.clip && inside.clip != state.clip;
        const bool wasCutOut =
            std::exchange(work.isCutOut, work.isCutOut || (hasClip && cutsOut(*inside.clip, inside.matrix)));
        std::vector<Node> outer = std::exchange(work.knockouts, {});
        const bool changed = type == eNodeFormInstance
                                 ? confineForm(static_cast<IDOMFormInstance&>(*node), work, inside)
                                 : confineChildren(*node, false, work, inside);
        if (const Node holder = work.knockouts.empty() ? nullptr : createHolder(*node)) {
            for (const Node& knockout : work.knockouts)
                holder->appendChild(knockout);
            outer.push_back(holder);
        }
        work.knockouts = std::move(outer);
        work.isCutOut = wasCutOut;
        return changed;
    }

    // Returns a group that places and clips its children as this node does, or null.
    Node createHolder(const IDOMNode& node) const {
        IEDLClassFactory* const factory = getFactory();
        if (node.getNodeType() == eNodeFormInstance) {
            const auto& instance = static_cast<const IDOMFormInstance&>(node);
            const shared_ptr<IDOMForm> form = instance.getForm();
            return IDOMGroup::create(factory, concat(form->getMatrix(), instance.getRenderTransform()),
                                     IDOMPathGeometry::createFromRect(factory, form->getBounds(false, true)));
        }
        if (node.getNodeType() != eNodeGroup)
            return nullptr;
        const auto& group = static_cast<const IDOMGroup&>(node);
        const shared_ptr<IDOMGroup> holder = IDOMGroup::create(factory, group.getRenderTransform(), group.getClip());
        if (const auto layer = group.getOptionalContentDetails())
            holder->setOptionalContentDetails(layer);
        return holder;
    }

    // Stops the mark itself and what it is painted with. Returns true if something has changed.
    bool stopMark(const Node& mark, const CWork& work, const State& state) {
        State inside = state;
        inside.note = work.nodesLeft ? CTransformNote() : CTransformNote::of<CNoNodesLeft>();
        bool changed = false;
        CTransform::transform(mark, changed, false, inside);
        if (!overprints(*mark))
            return changed;
        stopOverprint(*mark);
        return true;
    }

    // Full black ink looks black on any colour of the page, and that is what most text overprints in.
    bool isBlack(const IDOMNode& mark) const {
        const auto isBlackBrush = [this](const shared_ptr<IDOMBrush>& brush) {
            return !brush || (brush->getBrushType() == eSolidColorBrush &&
                              isPureBlack(getFactory(), static_cast<IDOMSolidColorBrush&>(*brush).getColor()));
        };
        if (mark.getNodeType() == eNodeGlyphs)
            return isBlackBrush(static_cast<const IDOMGlyphs&>(mark).getFill());
        const auto* const path = dynamic_cast<const IDOMPathNode*>(&mark);
        return path && isBlackBrush(path->getFill()) && isBlackBrush(path->getStroke());
    }

    // True for images that have alpha or a colour key, and for damaged ones.
    bool isClearInPart(const IDOMNode& mark) const {
        const auto* const path = dynamic_cast<const IDOMPathNode*>(&mark);
        const shared_ptr<IDOMBrush> fill = path ? path->getFill() : nullptr;
        return fill && fill->getBrushType() == eImageBrush && !attempt([&] {
                   const shared_ptr<IDOMImage> image = static_cast<const IDOMImageBrush&>(*fill).getImageSource();
                   return !image->getImageFrame(getFactory())->hasExtraChannel();
               });
    }

    // Text becomes a path, or it would be found twice.
    void addKnockout(const Node& mark, CWork& work, const State& state) {
        Node copy;
        if (mark->getNodeType() == eNodePath)
            copy = mark->cloneTree(getFactory());
        else if (mark->getNodeType() == eNodeGlyphs)
            copy = attempt([&] { return static_cast<IDOMGlyphs&>(*mark).toPathNode(); });
        if (!copy)
            return;
        stopMark(copy, work, state);
        work.knockouts.push_back(copy);
    }

    bool confineMark(Ref<IDOMNode> mark, CWork& work, const State& state) {
        if (mark->getNodeType() == eNodeGlyphs && static_cast<IDOMGlyphs&>(*mark).isInvisible())
            return false;
        State within = state;
        within.limitBounds(mark->getBounds(true, true));
        bool changed = false;
        if (!work.covered.meets(within.bounds))
            changed = stopMark(mark, work, state);
        else if (containsNode(*mark, overprints) && !isBlack(*mark) && !work.covered.hides(within.bounds))
            addKnockout(mark, work, state);
        work.covered.add(within.bounds, work.isCutOut || isClearInPart(*mark) ? nullptr : mark.get(), state.matrix);
        hashValue(changed, work.outcome);
        return changed;
    }

    // Which marks of a form lie on others depends on its place, so there is a copy for each outcome that occurs.
    bool confineForm(IDOMFormInstance& instance, CWork& work, const State& state) {
        checkAbort();
        const shared_ptr<IDOMForm> form = instance.getForm();
        const Node content = containsNode(*form, overprints) ? form->cloneTree(getFactory()) : Node(form);
        const size_t nodesLeft = work.nodesLeft;
        const uint64_t outerOutcome = std::exchange(work.outcome, form->getUniqueID());
        const State inside = state.forNode(*form, {.clipBounds = true});
        work.isCutOut |= !isUpright(inside.matrix); // The form clips to its box.
        const bool changed = confineChildren(*content, false, work, inside);
        const uint64_t key = std::exchange(work.outcome, outerOutcome);
        hashValue(changed ? key : 0, work.outcome);
        if (!changed)
            return false;
        CTransformCache::CResult result;
        if (!m_forms.find(key, result)) {
            result.object = content;
            constexpr uint64_t nodeBytes = 400; // about what a node takes
            m_forms.insert(key, result, {nullptr, (nodesLeft - work.nodesLeft) * nodeBytes});
        }
        instance.setForm(staticCast<IDOMForm>(result.object));
        return true;
    }

    CTransformCache m_forms;
};

} // namespace

shared_ptr<IOverprintConfiner> IOverprintConfiner::create(const shared_ptr<IDrunVexa>& root,
                                                          const shared_ptr<IAbort>& abort) {
    return new CRCObjectSingle<COverprintConfiner>(root, abort);
}

} // namespace DrunVexa
