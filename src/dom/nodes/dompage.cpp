/*
 * Implements the fixed page node. Its size, boxes and other settings sit in one Data record, which
 * init and clone fill through take and the accessors reach through get and set under the page's
 * lock. The link manager is created when first asked for, and the annotation manager is looked up
 * by the page's PDF reference, so these depend on the class factory and the reference having been
 * set. New pages come from create, which instantiates the class that pageClasses lists.
 */
#include "dom/nodes/dompage.h"

#include "dom/annotations/domannotation.h"
#include "dom/domclassid.h"
#include "dom/documents/domdocument.h"
#include "dom/nodes/domgroup.h"
#include "dom/resources/domimage.h"
#include "dom/domproperties.h"
#include "dom/domregister.h"
#include "dom/documents/domtarget.h"

#include "controller/edllock.h"
#include "dom/documents/pdfmetadatastorage.h"
#include "common/pdfobjects/pdfobject.h"

namespace DIZ {

DOM_RECORD_BODY(IDOMFixedPage::Data, Data);

class CDOMFixedPage : public IDOMFixedPage {
public:
    const CClassID& getClassID() const override { return classid::CDOMFixedPage; }
    eDOMNodeType getNodeType() const override { return eNodeFixedPage; }

    bool init(CClassParams* params) override {
        // The cast gives null for null parameters as well as for a record of another type, so both
        // make init fail.
        auto* record = dynamic_cast<Data*>(params);
        if (!record)
            return false;
        CEDLLock lock(m_lock);
        take(*record);
        return true;
    }

    bool clone(shared_ptr<IEDLObject>& copy, IEDLClassFactory* factory) override {
        copy.reset();
        if (!factory)
            return false;
        auto* page = new CRCObjectSingle<CDOMNodeSingle<CDOMFixedPage>>;
        // The caller's pointer owns the page from here on, so it is not leaked if a later step
        // throws.
        copy = page;
        CEDLLock lock(m_lock);
        // Must precede getPageLinkManager below, which creates nothing without a factory.
        page->m_factory = factory;
        page->take(m_data);
        page->m_pdfReference = m_pdfReference;
        // Both pages share one annotation manager, whereas the job ticket is copied and the links
        // go into a manager of the copy's own.
        page->m_annotationManager = m_annotationManager;
        page->m_jobTicket.set(copyJobTicket(m_jobTicket.get(), factory));
        shared_ptr<IDOMPageLinkManager> links = m_linkManager ? page->getPageLinkManager() : nullptr;
        if (links) {
            DOMid id;
            for (auto ids = m_linkManager->createEnumerator(); ids->getNext(&id);)
                links->addLink(id);
        }
        return page->copyNodeData(this);
    }

    shared_ptr<IDOMJobTk> getJobTicket() const override { return get(m_jobTicket.get()); }
    void setJobTicket(const shared_ptr<IDOMJobTk>& ticket) override {
        CEDLLock lock(m_lock);
        m_jobTicket.set(ticket);
    }

    void setWidth(double width) override {
        // Written as a negation so that NaN is refused too. Zero passes here, though create
        // demands more than zero.
        if (!(width >= 0))
            throwError(errBadArguments, "Width cannot be negative");
        set(m_data.width, width);
    }
    double getWidth() const override { return get(m_data.width); }
    void setHeight(double height) override {
        if (!(height >= 0))
            throwError(errBadArguments, "Height cannot be negative");
        set(m_data.height, height);
    }
    double getHeight() const override { return get(m_data.height); }
    Rect getContentBox() const override { return get(m_data.contentBox); }
    void setContentBox(const Rect& box) override { set(m_data.contentBox, box); }
    Rect getBleedBox() const override { return get(m_data.bleedBox); }
    void setBleedBox(const Rect& box) override { set(m_data.bleedBox, box); }
    Rect getCropBox() const override { return get(m_data.cropBox); }
    void setCropBox(const Rect& box) override { set(m_data.cropBox, box); }
    Rect getTrimBox() const override { return get(m_data.trimBox); }
    void setTrimBox(const Rect& box) override { set(m_data.trimBox, box); }
    CEDLWString getLanguage() const override { return get(m_data.language); }
    void setLanguage(const CEDLWString& language) override { set(m_data.language, language); }
    shared_ptr<IDOMTransparencyGroup> getPageGroup() const override { return get(m_data.pageGroup); }
    void setPageGroup(const shared_ptr<IDOMTransparencyGroup>& group) override { set(m_data.pageGroup, group); }
    shared_ptr<IRCObject> getAuxiliaryObject() const override { return get(m_data.auxiliaryObject); }
    void setAuxiliaryObject(const shared_ptr<IRCObject>& object) override { set(m_data.auxiliaryObject, object); }
    shared_ptr<IDOMImage> getThumbnail() const override { return get(m_data.thumbnail); }
    void setThumbnail(const shared_ptr<IDOMImage>& thumbnail) override { set(m_data.thumbnail, thumbnail); }
    void setContentSkipped(bool skipped) override { set(m_data.contentSkipped, skipped); }
    bool isContentSkipped() const override { return get(m_data.contentSkipped); }

    shared_ptr<IDOMPageLinkManager> getPageLinkManager() override {
        CEDLLock lock(m_lock);
        // Checked and created under one lock, so two threads get the same manager. Without a
        // factory the result is null.
        if (!m_linkManager && m_factory)
            m_linkManager = createInstance<IDOMPageLinkManager>(m_factory, classid::CDOMPageLinkManager);
        return m_linkManager;
    }

    shared_ptr<CPDFMetadataStorage> getPDFMetadataStorage() override {
        // getAnnotationManager calls this with the lock already held, so the lock must let the
        // same thread in twice.
        CEDLLock lock(m_lock);
        // The store of the page's own annotation manager goes first. The document is asked only if
        // there is none, and a page outside a document then gets null.
        if (CPDFMetadataStorage* storage = m_annotationManager ? m_annotationManager->getObjectStore() : nullptr)
            return storage;
        const shared_ptr<IDOMFixedDocument> document = getFixedDocument();
        return document ? findPDFMetadataStorage(*document) : nullptr;
    }

    shared_ptr<IDOMPageAnnotationManager> getAnnotationManager() override {
        CEDLLock lock(m_lock);
        // If no storage is found the manager stays null, and the next call tries again.
        if (!m_annotationManager && m_pdfReference)
            if (shared_ptr<CPDFMetadataStorage> storage = getPDFMetadataStorage())
                storage->findAnnotationManager(m_pdfReference, m_annotationManager);
        return m_annotationManager;
    }
    void setAnnotationManager(const shared_ptr<IDOMPageAnnotationManager>& manager) override {
        set(m_annotationManager, manager);
    }

    void setClassFactory(IEDLClassFactory* factory) override { m_factory = factory; }
    shared_ptr<IDOMFixedDocument> getFixedDocument() const override {
        return dynamicCast<IDOMFixedDocument>(getParentNode());
    }
    shared_ptr<DrunVexa::IPDFReference> getPDFReference() const override { return get(m_pdfReference); }
    void setPDFReference(const shared_ptr<DrunVexa::IPDFReference>& reference, DOMid id) override {
        CEDLLock lock(m_lock);
        m_pdfReference = reference;
        // The id is kept as the node's user data, so a later setUserData replaces it.
        setUserData(id);
    }

protected:
    void finishBounds(Rect& bounds, bool /*applyTransform*/, bool applyClip) const override {
        // Clips to the page's width and height, not to its crop box: on a page 100 wide, bounds
        // from 95 to 105 end at 100.
        if (applyClip)
            intersectRect(bounds, Rect{0, 0, getWidth(), getHeight()});
    }

private:
    // Returns a copy made under the lock. A reference would be read after the lock is released,
    // while another thread may be assigning the field.
    template<class V> V get(const V& field) const {
        CEDLLock lock(m_lock);
        return field;
    }
    template<class V> void set(V& field, const V& value) {
        CEDLLock lock(m_lock);
        field = value;
    }
    // The ticket has a holder of its own; whether content was skipped is true of one page only.
    void take(const Data& record) {
        // Saved first because the assignment overwrites the whole record: a page marked as skipped
        // stays so whatever the record says, and a clone starts with its own default.
        bool skipped = m_data.contentSkipped;
        m_data = record;
        m_data.contentSkipped = skipped;
        m_data.jobTicket.reset();
    }

    mutable CEDLCriticalSection m_lock;
    CDOMJobTkHolder m_jobTicket{this};
    shared_ptr<IDOMPageLinkManager> m_linkManager;
    shared_ptr<IDOMPageAnnotationManager> m_annotationManager;
    shared_ptr<DrunVexa::IPDFReference> m_pdfReference;
    // A plain pointer: the page does not keep the factory alive, so the factory must outlast its
    // use here.
    IEDLClassFactory* m_factory = nullptr;
    Data m_data;
};

shared_ptr<IDOMFixedPage> IDOMFixedPage::create(IEDLClassFactory* factory, double width, double height) {
    constexpr int32_t errPageSize = 501; // has no text
    // Refuses zero, negative and NaN sizes before anything is created. The setters below would let
    // zero through.
    if (!(width > 0 && height > 0))
        throwError(errPageSize);
    if (!factory)
        throwError(errBadArguments);
    shared_ptr<IDOMFixedPage> page = createInstance<IDOMFixedPage>(factory, classid::CDOMFixedPage);
    if (!page)
        throwError(errOutOfMemory);
    page->setWidth(width);
    page->setHeight(height);
    return page;
}

CDOMClasses pageClasses() {
    static constexpr CClassRow rows[] = {{classid::CDOMFixedPage, createWithFactory<CDOMNodeSingle<CDOMFixedPage>>}};
    return rows;
}

} // namespace DIZ
