// This copies out of an open PDF file everything that a page has besides its drawing.
#pragma once

#include "drunvexa/pdfdoc/packing/objectunpacker.h"

#include <functional>
#include <set>
#include <span>

namespace DIZ {
class IDOMCatalog;
}

namespace DrunVexa {

class CDocumentLevelMetadata;
class CPageLevelMetadata;
class IAnnotation;
struct CPageBoxes;

// A loader enters the forms of a page's appearance streams into the catalogue, under their object numbers.
using AppearanceLoader = std::function<void(const std::set<CPDFReference>& streams, DIZ::IDOMCatalog& catalog)>;

// Makes an annotation of each store, and leaves out those that are damaged. Without a loader the annotations have no
// appearances.
std::vector<shared_ptr<IAnnotation>> createAnnotations(DIZ::IEDLClassFactory* factory, const CObjectStoreList& stores,
                                                       const CPageBoxes& boxes, const AppearanceLoader& loadForms);

// The page's dictionary is copied without its drawing: contents and resources stay with the file.
class CPageObjectUnpacker : public CObjectStoreUnpackerCommon {
public:
    // The document's metadata must be complete, because its stores hold objects that pages name too. It is only read.
    CPageObjectUnpacker(const shared_ptr<IDrunVexa>& root, const shared_ptr<IAbort>& abort,
                        const shared_ptr<IPdfObjectSource>& source, const shared_ptr<CDocumentLevelMetadata>& document,
                        int64_t documentIdentity);
    ~CPageObjectUnpacker() override;

    // Pages whose annotations or private data lead to the same thousands of objects share those of an earlier page. The
    // list is kept for the document's next page, and must live as long as this.
    using SharedObjects = std::deque<shared_ptr<const CSharedObjects>>;
    void shareObjects(SharedObjects& ofEarlierPages) { m_sharedObjects = &ofEarlierPages; }

    // Fills in the object store, the output intents and the annotations; the boxes must be there already. It can be
    // called only once, because the source is released before the loader runs.
    void unpack(uint32_t page, CPageLevelMetadata& metadata, const AppearanceLoader& loadForms = nullptr);

private:
    shared_ptr<IPDFObject> findExistingCopy(const shared_ptr<IPDFReference>& reference,
                                            const shared_ptr<IPDFObjectStore>& target) override;
    bool staysOutside(const IPDFObject& object) override;

    void unpackAnnotations(IPDFDictionary& copy, const IPDFDictionary& page);
    void unpackResources(const shared_ptr<IPDFDictionary>& resources);
    void unpackXObject(const shared_ptr<IPDFDictionary>& object);
    // Copies what the entries of an XObject refer to, such as its metadata. The exceptions are the keys that describe
    // the drawing itself.
    void unpackFurtherObjects(const IPDFDictionary& dictionary, std::span<const std::string_view> exceptions);
    // Returns false for a reference that has been seen before, and true for anything else.
    bool isNew(const shared_ptr<IPDFObject>& object);

    void keepLargeStores();

    const shared_ptr<CDocumentLevelMetadata> m_document;
    SharedObjects* m_sharedObjects = nullptr;
    shared_ptr<IPDFObjectStore> m_store;
    CObjectStoreList m_annotationStores; // Each annotation is the root of a store of its own.
    // These are the widgets' field types, their own or inherited.
    std::map<const IPDFObjectStore*, CEDLString> m_fieldTypes;
    std::set<CPDFReference> m_annotations; // These are the annotations that the page lists.
    std::set<CPDFReference> m_seen;        // These are the resources that have been searched.
};

} // namespace DrunVexa
