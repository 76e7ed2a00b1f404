#include "transforms/renderer/overprintconfiner.h"

#include "drun/domadapter/transparencycheck.h"
#include "transforms/framework/transformcache.h"
#include "transforms/framework/transformcommon.h"

#include "controller/values/edlhash.h"
#include "dom/nodes/domform.h"
#include "dom/nodes/domglyphs.h"
#include "dom/nodes/dompath.h"
#include "dom/nodes/domsearch.h"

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

// The boxes of a group's marks so far.
class CCoveredArea {
public:
    bool meets(const Rect& box) const {
        return std::ranges::any_of(m_boxes, [&box](Rect other) {
            intersectRect(other, box);
            return other.width > 0 && other.height > 0;
        });
    }
    void add(const Rect& box) {
        constexpr size_t mostBoxes = 1000; // keeps the work in proportion
        if (box.isEmpty())
            return;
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
    void clear() { m_boxes.clear(); }

private:
    std::vector<Rect> m_boxes;
};

class COverprintConfiner : public CTransform<IOverprintConfiner> {
public:
    COverprintConfiner(Ref<IDrunVexa> root, Ref<IAbort> abort) : CTransform(root, abort, {.type3Fonts = true}) {}

    void confine(IDOMNode& group, bool knockout) override {
        if (CWork work; containsNode(group, overprints))
            confineChildren(group, knockout, work, State());
    }

    // What marks are painted with comes here: the cells of patterns, glyphs, and what text clips. The marks in it
    // overprint only each other, too, wherever it is used.
    Node transform(Ref<IDOMNode> content, bool& changed, bool, const State& state) override {
        State alone;
        alone.depth = state.depth;
        alone.enclosing = state.enclosing;
        alone.extra = state.extra;
        CWork work;
        if (state.extra)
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
    struct CWork {
        CCoveredArea covered;
        // Forms within forms can repeat millions of marks. Once none are left, each instance counts as one mark.
        size_t nodesLeft = 200'000;
        uint64_t outcome = 0; // This is a hash that tells which marks of the innermost form have changed.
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
        if (type == eNodeFormInstance)
            return confineForm(static_cast<IDOMFormInstance&>(*node), work, inside);
        return confineChildren(*node, false, work, inside);
    }

    bool confineMark(Ref<IDOMNode> mark, CWork& work, const State& state) {
        if (mark->getNodeType() == eNodeGlyphs && static_cast<IDOMGlyphs&>(*mark).isInvisible())
            return false;
        State within = state;
        within.limitBounds(mark->getBounds(true, true));
        bool changed = false;
        if (!work.covered.meets(within.bounds)) {
            State inside = state;
            inside.extra = work.nodesLeft ? nullptr : this; // tells `transform` that none are left
            CTransform::transform(mark, changed, false, inside);
            if (overprints(*mark)) {
                stopOverprint(*mark);
                changed = true;
            }
        }
        work.covered.add(within.bounds);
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
        const bool changed = confineChildren(*content, false, work, state.forNode(*form, {.clipBounds = true}));
        const uint64_t key = std::exchange(work.outcome, outerOutcome);
        hashValue(changed ? key : 0, work.outcome);
        if (!changed)
            return false;
        CTransformCache::CResult result;
        if (!m_forms.find(key, result)) {
            result.object = content;
            constexpr uint64_t nodeBytes = 400; // about what a node takes
            m_forms.insert(key, result, {.bytes = (nodesLeft - work.nodesLeft) * nodeBytes});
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
