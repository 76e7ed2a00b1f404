#include "transforms/renderer/opaquecleaner.h"

#include "transforms/transformcommon.h"

#include "dom/domcanvas.h"
#include "dom/domform.h"
#include "dom/domgeometry.h"
#include "dom/domglyphs.h"
#include "dom/dommaskedbrush.h"
#include "dom/domopacity.h"
#include "dom/dompath.h"
#include "dom/domsearch.h"
#include "dom/domtarget.h"

using namespace DIZ;

namespace DrunVexa {

namespace {

bool isLink(const IDOMNode& node) {
    return node.getNodeType() == eNodeCanvas && static_cast<const IDOMCanvas&>(node).getTarget();
}

bool isDirty(IDOMNode& node) {
    switch (node.getNodeType()) {
    case eNodeTransparencyGroup:
    case eNodeCanvas:
        return !isLink(node) || static_cast<IDOMTransparencyGroup&>(node).getOpacity() == 0;
    case eNodeFormInstance:
        return static_cast<IDOMFormInstance&>(node).getOpacity() == 0;
    case eNodePath: {
        const auto& path = static_cast<IDOMPathNode&>(node);
        return path.getOpacity() == 0 || isClear(path.getFill()) || isClear(path.getStroke());
    }
    case eNodeGlyphs: {
        const auto& run = static_cast<IDOMGlyphs&>(node);
        if (run.isInvisible())
            return run.getBlendMode() != eBlendNormal || run.getOpacityMask();
        return isClear(run);
    }
    default:
        return false;
    }
}

class COpaqueCleaner : public CTransform<ITransform> {
public:
    COpaqueCleaner(Ref<IDrunVexa> root, Ref<IAbort> abort) : CTransform(root, abort, {.type3Fonts = true}) {}

    Node transformTransparencyGroup(Ref<IDOMTransparencyGroup> group, bool& changed, bool,
                                    const State& state) override {
        if (group->getOpacity() == 0)
            return nullptr;
        transformChildren(*group, changed, state);
        if (isLink(*group))
            return group;
        const Node plain = IDOMGroup::create(getFactory(), group->getRenderTransform(), group->getClip());
        plain->copyNodeData(group.get());
        while (group->hasChildren())
            plain->appendChild(group->extractChild(nullptr));
        return plain;
    }

    Node transformFormInstance(Ref<IDOMFormInstance> instance, bool& changed, const State& state) override {
        return instance->getOpacity() == 0 ? nullptr : CTransform::transformFormInstance(instance, changed, state);
    }

    Node transformPathNode(Ref<IDOMPathNode> path, bool& changed, const State& state) override {
        return path->getOpacity() == 0 ? nullptr : CTransform::transformPathNode(path, changed, state);
    }

    Node transformGlyphs(Ref<IDOMGlyphs> run, bool& changed, const State& state) override {
        if (!run->isInvisible() && !isClear(*run))
            return CTransform::transformGlyphs(run, changed, state);
        changed = isDirty(*run);
        run->setInvisible(true); // its text stays
        run->setBlendMode(eBlendNormal);
        run->setOpacityMask(nullptr);
        return run;
    }

    Brush transformBrush(Ref<IDOMBrush> brush, eBrushUse use, const State& state) override {
        return isClear(brush) ? nullptr : CTransform::transformBrush(brush, use, state);
    }
};

} // namespace

shared_ptr<ITransform> createOpaqueCleaner(const shared_ptr<IDrunVexa>& root, const shared_ptr<IAbort>& abort) {
    return new CRCObjectSingle<COpaqueCleaner>(root, abort);
}

bool needsOpaqueCleaning(IDOMNode& content) { return containsNode(content, isDirty); }

} // namespace DrunVexa
