// A transform rewrites pages, or parts of them.
#pragma once

#include "transforms/framework/transformstate.h"

#include "controller/messages/progressmonitor.h"

namespace DrunVexa {

using DIZ::shared_ptr;

class CPageEdit;
class IDrunVexa;
class IPage;

// Every operation returns what stands in the place of its argument: the argument itself when nothing has to change, and
// null when nothing is to be painted. A null argument throws errBadArguments, and an abort throws errAborted. Change
// the settings of a transform only while it isn't running.
class ITransform : public DIZ::IRCObject {
public:
    // The nodes of the tree are edited in place. What they refer to (forms, brushes, geometries, fonts) may be shared
    // with other pages and stays as it is. Without descend, the node's children are left alone.
    virtual shared_ptr<DIZ::IDOMNode> transform(const shared_ptr<DIZ::IDOMNode>& node, bool& changed,
                                                bool descend = true, const CTransformState& state = {}) = 0;
    virtual shared_ptr<DIZ::IDOMColorSpace> transformColorSpace(const shared_ptr<DIZ::IDOMColorSpace>& space,
                                                                const CTransformState& state = {}) = 0;
    virtual shared_ptr<DIZ::IDOMColor> transformColor(const shared_ptr<DIZ::IDOMColor>& color,
                                                      const CTransformState& state = {}) = 0;
    virtual shared_ptr<DIZ::IDOMImage> transform(const shared_ptr<DIZ::IDOMImage>& image,
                                                 const CTransformState& state = {}) = 0;
    // The state is that of the node that is painted with the brush.
    virtual shared_ptr<DIZ::IDOMBrush> transformBrush(const shared_ptr<DIZ::IDOMBrush>& brush,
                                                      eBrushUse use = eBrushUseFill,
                                                      const CTransformState& state = {}) = 0;

    // The page counts as edited afterwards only if something has changed.
    void transformPage(const shared_ptr<IPage>& page, bool content = true, bool annotations = true);
    // Does the work of transformPage. The transforms of a chain share the edit, and with it one copy of the content.
    virtual void applyToPage(CPageEdit& edit, bool content, bool annotations) = 0;

    virtual void flushCache() = 0;
    // With a null monitor no progress is reported, and the transform can't be aborted.
    virtual void setProgressMonitor(const shared_ptr<IProgressMonitor>& monitor) = 0;
};

} // namespace DrunVexa
