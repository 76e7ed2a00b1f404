// Transforms that are run one after another.
#pragma once

#include "transforms/framework/transform.h"

#include <vector>

namespace DrunVexa {

class ITransformChain : public DIZ::IRCObject {
public:
    using Transforms = std::vector<shared_ptr<ITransform>>;

    // A monitor is handed to each transform that joins the chain.
    static shared_ptr<ITransformChain> create(const shared_ptr<IDrunVexa>& root,
                                              const shared_ptr<IProgressMonitor>& monitor = nullptr,
                                              const Transforms& transforms = {});

    virtual void append(const shared_ptr<ITransform>& transform) = 0;
    virtual void prepend(const shared_ptr<ITransform>& transform) = 0;
    virtual void removeTransform(uint32_t index) = 0;
    virtual Transforms getTransforms() const = 0;
    // Returns a new chain that shares the transforms of this one.
    virtual shared_ptr<ITransformChain> clone() const = 0;

    // The content is loaded and copied once at most.
    virtual void transformPage(const shared_ptr<IPage>& page, bool content = true, bool annotations = true) = 0;
    // The tree is edited in place, as by ITransform::transform.
    virtual shared_ptr<DIZ::IDOMNode> transform(const shared_ptr<DIZ::IDOMNode>& node, bool& changed,
                                                const CTransformState& state = {}) = 0;
    virtual void flushCaches() = 0;
};

} // namespace DrunVexa
