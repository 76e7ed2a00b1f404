/*
 * Keeps an ordered list of transforms and feeds each one what the one before it has left. A page
 * passes through one CPageEdit that all members share, and a tree passes from member to member as
 * a node. append, prepend and create go through insert, which refuses null and hands on the
 * monitor. Clones share the members themselves, so a setting changed on a member shows in each
 * chain that holds it.
 */
#include "transforms/framework/transformchain.h"

#include "transforms/pageedit.h"

#include "controller/edlerror.h"
#include "dom/nodes/domnode.h"
#include "drunvexa/idrunvexa.h"
#include "controller/messages/progressmonitor.h"

using namespace DIZ;

namespace DrunVexa {

namespace {

class CTransformChain : public ITransformChain {
public:
    CTransformChain(const shared_ptr<IProgressMonitor>& monitor, const Transforms& transforms)
        : m_monitor(monitor), m_transforms(transforms) {}

    void append(const shared_ptr<ITransform>& transform) override { insert(m_transforms.end(), transform); }
    void prepend(const shared_ptr<ITransform>& transform) override { insert(m_transforms.begin(), transform); }
    void removeTransform(uint32_t index) override {
        if (index >= m_transforms.size())
            throwError(errBadArguments);
        m_transforms.erase(m_transforms.begin() + index);
    }
    Transforms getTransforms() const override { return m_transforms; }
    shared_ptr<ITransformChain> clone() const override {
        // The members go straight into the new list, because insert has already handed them this
        // monitor.
        return new CRCObjectSingle<CTransformChain>(m_monitor, m_transforms);
    }

    void transformPage(const shared_ptr<IPage>& page, bool content, bool annotations) override {
        CPageEdit edit(page);
        // The order of the list matters here, since each member finds the edit as the earlier ones
        // have left it.
        for (const shared_ptr<ITransform>& member : m_transforms)
            member->applyToPage(edit, content, annotations);
    }

    shared_ptr<IDOMNode> transform(const shared_ptr<IDOMNode>& node, bool& changed,
                                   const CTransformState& state) override {
        if (!node)
            throwError(errBadArguments);
        changed = false;
        shared_ptr<IDOMNode> result = node;
        // The loop ends as soon as a member returns null, because nothing is left for the later
        // ones to work on. Each member sets its own flag, so that one that changes nothing can't
        // wipe out an earlier change.
        for (size_t i = 0; result && i < m_transforms.size(); ++i) {
            bool changedNow = false;
            result = m_transforms[i]->transform(result, changedNow, true, state);
            changed = changed || changedNow;
        }
        return result;
    }

    void flushCaches() override {
        for (const shared_ptr<ITransform>& member : m_transforms)
            member->flushCache();
    }

private:
    void insert(Transforms::iterator place, const shared_ptr<ITransform>& transform) {
        if (!transform)
            throwError(errBadArguments);
        if (m_monitor)
            transform->setProgressMonitor(m_monitor);
        m_transforms.insert(place, transform);
    }

    const shared_ptr<IProgressMonitor> m_monitor;
    Transforms m_transforms;
};

} // namespace

shared_ptr<ITransformChain> ITransformChain::create(const shared_ptr<IDrunVexa>& root,
                                                    const shared_ptr<IProgressMonitor>& monitor,
                                                    const Transforms& transforms) {
    if (!root)
        throwError(errBadArguments);
    // The chain starts out empty and is filled by append, so that each transform is checked for
    // null and gets the monitor.
    const shared_ptr<ITransformChain> chain = new CRCObjectSingle<CTransformChain>(monitor, Transforms());
    for (const shared_ptr<ITransform>& transform : transforms)
        chain->append(transform);
    return chain;
}

} // namespace DrunVexa
