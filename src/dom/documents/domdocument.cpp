/*
 * Implements the upper nodes of the document tree and the object that holds the content root and
 * the catalogue. A document sequence and a fixed document share a template that takes their state
 * from a record in init and keeps the job ticket apart from it. Cloning copies the record, gives
 * the copy a ticket of its own and then copies the general node data. A fixed document also passes
 * its open action on to the PDF metadata storage, if it has one.
 */
#include "dom/documents/domdocument.h"

#include "dom/documents/domcatalog.h"
#include "dom/domclassid.h"
#include "dom/resources/domimage.h"
#include "dom/documents/dommetadata.h"
#include "dom/documents/domoutline.h"
#include "dom/domproperties.h"
#include "dom/domregister.h"
#include "dom/nodes/domroots.h"
#include "dom/documents/domsecurity.h"
#include "dom/documents/domtarget.h"

#include "dom/documents/pdfmetadatastorage.h"

namespace DIZ {

DOM_RECORD_BODY(IDOMDocumentSequence::Data, Data);
DOM_RECORD_BODY(IDOMFixedDocument::Data, Data);

class CDOMDocument : public IDOMDocument {
public:
    const CClassID& getClassID() const override { return classid::CDOMDocument; }
    eDOMNodeType getNodeType() const override { return eNodeDocument; }
    bool clone(shared_ptr<IEDLObject>& copy, IEDLClassFactory* factory) override {
        // Without a factory the copy is null, and the next line then returns false before it is
        // dereferenced.
        copy = factory ? new CRCObjectSingle<CDOMNodeSingle<CDOMDocument>> : nullptr;
        return copy && static_cast<CDOMDocument&>(*copy).copyNodeData(this);
    }
};

// T: the interface, whose record is the node's state. The ticket has a link back, so its holder keeps it.
template<class T> class CDOMDocumentImpl : public T {
public:
    using Data = typename T::Data;

    bool init(CClassParams* params) override {
        // The cast gives null for null parameters as well as for a record of another type, so both
        // make init fail with the node unchanged.
        auto* record = dynamic_cast<Data*>(params);
        if (!record)
            return false;
        take(*record);
        m_jobTicket.set(record->jobTicket);
        return true;
    }
    shared_ptr<IDOMJobTk> getJobTicket() const override { return m_jobTicket.get(); }
    void setJobTicket(const shared_ptr<IDOMJobTk>& ticket) override { m_jobTicket.set(ticket); }

protected:
    void take(const Data& data) {
        // The whole record is copied first and its ticket dropped afterwards. The holder is thus
        // the one place where the ticket is found, and the two can't disagree.
        m_data = data;
        m_data.jobTicket.reset();
    }
    // A copy of the node shares all but the ticket.
    bool copyTo(CDOMDocumentImpl& copy, IEDLClassFactory* factory) {
        copy.take(m_data);
        // The ticket links back to its node, so the copy can't share it. Metadata, thumbnails and
        // outlines are shared pointers, which both nodes go on using.
        copy.m_jobTicket.set(copyJobTicket(m_jobTicket.get(), factory));
        return copy.copyNodeData(this);
    }

    Data m_data; // without the ticket
    // The holder is given this node, so it must not be copied from one node to another. copyTo
    // sets the ticket through the copy's own holder instead.
    CDOMJobTkHolder m_jobTicket{this};
};

class CDOMDocumentSequence : public CDOMDocumentImpl<IDOMDocumentSequence> {
public:
    const CClassID& getClassID() const override { return classid::CDOMDocumentSequence; }
    eDOMNodeType getNodeType() const override { return eNodeDocumentSequence; }
    bool clone(shared_ptr<IEDLObject>& copy, IEDLClassFactory* factory) override {
        copy = factory ? new CRCObjectSingle<CDOMNodeSingle<CDOMDocumentSequence>> : nullptr;
        return copy && copyTo(static_cast<CDOMDocumentSequence&>(*copy), factory);
    }

    shared_ptr<IDOMMetadata> getMetadata() const override { return m_data.metadata; }
    bool setMetadata(const shared_ptr<IDOMMetadata>& metadata) override {
        m_data.metadata = metadata;
        return true;
    }
    shared_ptr<IDOMImage> getThumbnail() const override { return m_data.thumbnail; }
    bool setThumbnail(const shared_ptr<IDOMImage>& thumbnail) override {
        m_data.thumbnail = thumbnail;
        return true;
    }
    // This is the number from the record and not a count of the child nodes, so adding a child
    // doesn't change it here.
    uint32_t getDocumentCount() const override { return m_data.documentCount; }
    shared_ptr<IDOMSecurityInfo> getSecurityInfo() const override { return m_data.securityInfo; }
};

class CDOMFixedDocument : public CDOMDocumentImpl<IDOMFixedDocument> {
public:
    const CClassID& getClassID() const override { return classid::CDOMFixedDocument; }
    eDOMNodeType getNodeType() const override { return eNodeFixedDocument; }
    bool clone(shared_ptr<IEDLObject>& copy, IEDLClassFactory* factory) override {
        copy.reset();
        if (!factory)
            return false;
        auto* document = new CRCObjectSingle<CDOMNodeSingle<CDOMFixedDocument>>;
        // From here on the shared pointer owns the new document. The plain pointer is kept only
        // because it has the exact type that the next calls need.
        copy = document;
        // Unlike the other nodes, a fixed document remembers its factory, so the copy gets the
        // factory it was cloned with and not that of the original.
        document->setClassFactory(factory);
        return copyTo(*document, factory);
    }

    shared_ptr<IDOMOutline> getOutline() const override { return m_data.outline; }
    bool setOutline(const shared_ptr<IDOMOutline>& outline) override {
        m_data.outline = outline;
        return true;
    }
    shared_ptr<IDOMTarget> getOpenAction() const override { return m_data.openAction; }
    // The node is updated first. Without a storage that is enough and the result is true.
    // Otherwise the storage decides the result, and the node keeps the new target even if that is
    // false.
    bool setOpenAction(const shared_ptr<IDOMTarget>& target) override {
        storeOpenAction(target);
        const shared_ptr<CPDFMetadataStorage> storage = findPDFMetadataStorage(*this);
        return !storage || storage->setOpenAction(target);
    }
    // Sets the field without passing the target on to the storage, which setOpenAction does.
    bool storeOpenAction(const shared_ptr<IDOMTarget>& target) override {
        m_data.openAction = target;
        return true;
    }
    uint32_t getPageCount() const override { return m_data.pageCount; }
    void setPageCount(uint32_t count) override { m_data.pageCount = count; }
    void setClassFactory(IEDLClassFactory* factory) override { m_factory = factory; }
    IEDLClassFactory* getClassFactory() const override { return m_factory; }

private:
    // A plain pointer that doesn't keep the factory alive, so the factory must outlive the
    // document.
    IEDLClassFactory* m_factory = nullptr;
};

class CDOM : public IDOM {
public:
    const CClassID& getClassID() const override { return classid::CDOM; }
    shared_ptr<IDOMContentRoot> getContentRoot() const override { return m_contentRoot; }
    // A null root is refused with false, and the present one stays. Once set, the root can be
    // replaced but not removed. setCatalog keeps the same rule.
    bool setContentRoot(const shared_ptr<IDOMContentRoot>& root) override {
        if (root)
            m_contentRoot = root;
        return bool(root);
    }
    shared_ptr<IDOMCatalog> getCatalog() const override { return m_catalog; }
    bool setCatalog(const shared_ptr<IDOMCatalog>& catalog) override {
        if (catalog)
            m_catalog = catalog;
        return bool(catalog);
    }

private:
    shared_ptr<IDOMContentRoot> m_contentRoot;
    shared_ptr<IDOMCatalog> m_catalog;
};

// The property can hold the storage in either of two kinds of value, so the kind decides how it is
// fetched. The result is null if the property is missing or holds something else.
shared_ptr<CPDFMetadataStorage> findPDFMetadataStorage(const IDOMFixedDocument& document) {
    PValue value;
    if (!document.getProperty(nodekey::pdfMetadata, value))
        return nullptr;
    return value.kind() == PValue::object ? dynamicCast<CPDFMetadataStorage>(value.getObject())
                                          : dynamicCast<CPDFMetadataStorage>(value.getCounted());
}

CDOMClasses documentClasses() {
    // The rows are static, so they still exist after the function returns. The fixed document has
    // a different creator from the others because it needs the factory itself.
    static constexpr CClassRow rows[] = {
        {classid::CDOM, createClass<CDOM>},
        {classid::CDOMDocument, createClass<CDOMNodeSingle<CDOMDocument>>},
        {classid::CDOMDocumentSequence, createClass<CDOMNodeSingle<CDOMDocumentSequence>>},
        {classid::CDOMFixedDocument, createWithFactory<CDOMNodeSingle<CDOMFixedDocument>>},
    };
    return rows;
}

} // namespace DIZ
