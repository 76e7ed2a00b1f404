/*
 * Implements four small kinds of node and lists them in a table that pairs their class IDs with
 * the functions that create them. A clone starts as a fresh node and then takes over what its
 * class stores; with a null factory it fails and the copy is null. Go by the result of clone and
 * not by the pointer, since in some classes a later step can fail when the copy already exists.
 */
#include "dom/nodes/domroots.h"

#include "dom/domclassid.h"
#include "dom/nodes/domform.h"
#include "dom/domregister.h"

namespace DIZ {

DOM_RECORD_BODY(IDOMAnnotationAppearance::Data, Data);

class CDOMVisualRoot : public IDOMVisualRoot {
public:
    const CClassID& getClassID() const override { return classid::CDOMVisualRoot; }
    eDOMNodeType getNodeType() const override { return eNodeVisualRoot; }
    bool clone(shared_ptr<IEDLObject>& copy, IEDLClassFactory* factory) override {
        copy = factory ? new CRCObjectSingle<CDOMNodeSingle<CDOMVisualRoot>> : nullptr;
        return copy && static_cast<CDOMVisualRoot&>(*copy).copyNodeData(this);
    }
};

// Doesn't return null: a missing factory and a factory that can't make the node both end in an
// error.
shared_ptr<IDOMVisualRoot> IDOMVisualRoot::create(IEDLClassFactory* factory) {
    if (!factory)
        throwError(errBadArguments);
    shared_ptr<IDOMVisualRoot> root = createInstance<IDOMVisualRoot>(factory, classid::CDOMVisualRoot);
    if (!root)
        throwError(errCreateDOMObject);
    return root;
}

class CDOMContentRoot : public IDOMContentRoot {
public:
    const CClassID& getClassID() const override { return classid::CDOMContentRoot; }
    eDOMNodeType getNodeType() const override { return eNodeContentRoot; }
    bool clone(shared_ptr<IEDLObject>& copy, IEDLClassFactory* factory) override {
        copy.reset();
        if (!factory)
            return false;
        auto* root = new CRCObjectSingle<CDOMNodeSingle<CDOMContentRoot>>;
        // From here on copy owns the node, so an error thrown further down doesn't leak it.
        copy = root;
        // The clone gets a ticket of its own: a copy made with the given factory or, if there is
        // nothing to copy, an empty one.
        if (m_jobTicket.get())
            root->setJobTicket(copyJobTicket(m_jobTicket.get(), factory));
        else
            root->setClassFactory(factory);
        return root->copyNodeData(this);
    }

    shared_ptr<IDOMJobTk> getJobTicket() const override { return m_jobTicket.get(); }
    void setJobTicket(const shared_ptr<IDOMJobTk>& ticket) override { m_jobTicket.set(ticket); }

    // A new root gets an empty ticket from its factory.
    void setClassFactory(IEDLClassFactory* factory) {
        setJobTicket(createInstance<IDOMJobTk>(factory, classid::CDOMJobTk));
    }

private:
    CDOMJobTkHolder m_jobTicket{this};
};

class CDOMRefNode : public IDOMRefNode {
public:
    const CClassID& getClassID() const override { return classid::CDOMRefNode; }
    eDOMNodeType getNodeType() const override { return eNodeRef; }
    bool clone(shared_ptr<IEDLObject>& copy, IEDLClassFactory* factory) override {
        copy = factory ? new CRCObjectSingle<CDOMNodeSingle<CDOMRefNode>> : nullptr;
        // The clone refers to the same node; the referent itself isn't cloned.
        if (copy)
            static_cast<CDOMRefNode&>(*copy).m_referent = m_referent;
        return bool(copy);
    }

    shared_ptr<IDOMNode> getReferent() const override { return m_referent; }
    void setReferent(const shared_ptr<IDOMNode>& referent) override { m_referent = referent; }

private:
    // A counted pointer: the referent lives at least as long as this node refers to it. A referent
    // that in turn holds this node would keep both alive until one of them lets go.
    shared_ptr<IDOMNode> m_referent;
};

class CDOMAnnotationAppearance : public IDOMAnnotationAppearance {
public:
    const CClassID& getClassID() const override { return classid::CDOMAnnotationAppearance; }
    eDOMNodeType getNodeType() const override { return eNodeAnnotationAppearance; }
    // False for a record without a form, too, though its numbers are kept.
    bool init(CClassParams* params) override {
        // A null pointer or a record of another type fails the cast, and the node keeps the data
        // it had.
        auto* record = dynamic_cast<Data*>(params);
        if (!record)
            return false;
        m_data = *record;
        return bool(m_data.form);
    }
    bool clone(shared_ptr<IEDLObject>& copy, IEDLClassFactory* factory) override {
        copy.reset();
        if (!factory)
            return false;
        auto* appearance = new CRCObjectSingle<CDOMNodeSingle<CDOMAnnotationAppearance>>;
        copy = appearance;
        // The clone works with the factory given here, not with that of the original.
        appearance->m_factory = factory;
        // As init refuses a record without a form, an appearance can't be cloned until it was
        // given a form or getForm has made one. The record holds the form by pointer, so the
        // original and the clone share it.
        return appearance->init(&m_data) && appearance->copyNodeData(this);
    }

    shared_ptr<IDOMForm> getForm() override {
        // With neither a form nor a factory the result is null. A form once made is kept, so later
        // calls return the same one.
        if (!m_data.form && m_factory)
            m_data.form = createInstance<IDOMForm>(m_factory, classid::CDOMForm);
        return m_data.form;
    }
    int32_t getObjectNumber() const override { return m_data.objectNumber; }
    int32_t getGeneration() const override { return m_data.generation; }
    void setObjectReference(int32_t objectNumber, int32_t generation) override {
        m_data.objectNumber = objectNumber;
        m_data.generation = generation;
    }
    DOMid getDOMID() const override { return m_data.domID; }
    void setClassFactory(IEDLClassFactory* factory) override { m_factory = factory; }
    IEDLClassFactory* getClassFactory() const override { return m_factory; }

private:
    // Not owned: the factory must stay alive for as long as getForm may still need it.
    IEDLClassFactory* m_factory = nullptr;
    Data m_data;
};

CDOMClasses rootClasses() {
    // The rows name each class inside CDOMNodeSingle, as the clone methods do; the two must agree,
    // or a clone would be of another type than its original. The classes with a setClassFactory go
    // through createWithFactory, the others through createClass.
    static constexpr CClassRow rows[] = {
        {classid::CDOMVisualRoot, createClass<CDOMNodeSingle<CDOMVisualRoot>>},
        {classid::CDOMContentRoot, createWithFactory<CDOMNodeSingle<CDOMContentRoot>>},
        {classid::CDOMRefNode, createClass<CDOMNodeSingle<CDOMRefNode>>},
        {classid::CDOMAnnotationAppearance, createWithFactory<CDOMNodeSingle<CDOMAnnotationAppearance>>},
    };
    return rows;
}

} // namespace DIZ
