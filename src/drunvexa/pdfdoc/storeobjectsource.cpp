/*
 * References, pages and the catalogue are looked up in a document storage here, and the trailer is
 * built anew for each request. A page is what the storage has a page record for, and isPage(),
 * getPageDictionary() and getPageReference() all go by that record.
 */
#include "drunvexa/pdfdoc/storeobjectsource.h"

#include "drunvexa/pdfdoc/annotations/annotationvalues.h"
#include "drunvexa/pdfdocumentstorage.h"

#include "controller/edlerror.h"

using namespace DIZ;

namespace DrunVexa {

namespace {

class CPDFMetadataStoreObjectSource : public IPdfObjectSource {
public:
    explicit CPDFMetadataStoreObjectSource(const shared_ptr<CPDFDocumentStorage>& storage) : m_storage(storage) {}

    shared_ptr<IPDFObject> getObject(const CPDFReference& reference) override {
        return m_storage->lookupReference(reference);
    }
    shared_ptr<IPDFDictionary> getDictionary(const CPDFReference& reference) override {
        return dynamicCast<IPDFDictionary>(getObject(reference));
    }

    bool isPage(const CPDFReference& reference) override { return m_storage->findPage(reference); }
    // The size in the page's record holds over its dictionary, which need not have the entries.
    shared_ptr<IPDFDictionary> getPageDictionary(const CPDFReference& reference) override {
        // A page needs both its record and a stored dictionary, otherwise the result is null.
        const CPDFDocumentStorage::PageRecord* const record = m_storage->findPage(reference);
        const shared_ptr<IPDFDictionary> stored = record ? getDictionary(reference) : nullptr;
        if (!stored)
            return nullptr;
        // The entries below go into a copy, so the stored page stays as it is.
        const auto page = dynamicCast<IPDFDictionary>(stored->clone());
        // A negative width or height means that the record has no usable size. The dictionary's
        // own entries are then kept.
        if (record->mediaBox.width >= 0 && record->mediaBox.height >= 0) {
            page->put("MediaBox", makeRectArray(record->mediaBox));
            page->put("UserUnit", IPDFReal::create(double(record->userUnit)));
        }
        return page;
    }
    CPDFReference getPageReference(uint32_t page) override {
        const std::vector<CPDFReference>& pages = m_storage->getPageList();
        // A listed reference without a page record gives the same error as an index beyond the
        // end.
        if (page >= pages.size() || !isPage(pages[page]))
            throwError(errPageNotFound);
        return pages[page];
    }

    shared_ptr<IPDFDictionary> getCatalogDictionary() override { return m_storage->getCatalog(); }
    shared_ptr<IPDFDictionary> getTrailer() override {
        // The trailer is never null here, but lacks the entries that the storage doesn't have.
        const shared_ptr<IPDFDictionary> trailer = IPDFDictionary::create(m_storage->getFactory());
        if (m_storage->trailer.root)
            trailer->put("Root", m_storage->trailer.root);
        if (m_storage->trailer.info)
            trailer->put("Info", m_storage->trailer.info);
        return trailer;
    }
    // The offset stays 0 and isStream false, as only the size has a meaning without a file.
    CXRefInfo getXRefInfo() override { return {.size = m_storage->getNextFreeNumber()}; }

private:
    const shared_ptr<CPDFDocumentStorage> m_storage;
};

} // namespace

shared_ptr<IPdfObjectSource> createStoreObjectSource(const shared_ptr<CPDFDocumentStorage>& storage) {
    if (!storage)
        throwError(errBadArguments);
    return new CRCObjectSingle<CPDFMetadataStoreObjectSource>(storage);
}

} // namespace DrunVexa
