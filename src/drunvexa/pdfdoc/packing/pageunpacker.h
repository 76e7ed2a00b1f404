// Takes out of an open PDF file what a page has besides its drawing.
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

// Enters the forms of a page's appearance streams into the catalogue, under their object numbers.
using AppearanceLoader = std::function<void(const std::set<CPDFReference>& streams, DIZ::IDOMCatalog& catalog)>;

// One for each store, but for those that are damaged. Without a loader they have no appearances.
std::vector<shared_ptr<IAnnotation>> createAnnotations(DIZ::IEDLClassFactory* factory, const CObjectStoreList& stores,
                                                       const CPageBoxes& boxes, const AppearanceLoader& loadForms);

// The page's dictionary is copied without its drawing: contents and resources stay with the file.
class CPageObjectUnpacker : public CObjectStoreUnpackerCommon {
public:
    // The document's metadata is complete and only read: its stores have objects that pages name, too.
    CPageObjectUnpacker(const shared_ptr<IDrunVexa>& root, const shared_ptr<IAbort>& abort,
                        const shared_ptr<IPdfObjectSource>& source, const shared_ptr<CDocumentLevelMetadata>& document,
                        int64_t documentIdentity);
    ~CPageObjectUnpacker() override;

    // Fills in the object store, the output intents and the annotations. The boxes are there already. Once
    // only: the source is let go before the loader is called.
    void unpack(uint32_t page, CPageLevelMetadata& metadata, const AppearanceLoader& loadForms = nullptr);
    // One for each annotation, in order; its root is the annotation.
    const CObjectStoreList& getAnnotationStores() const { return m_annotationStores; }

private:
    shared_ptr<IPDFObject> findExistingCopy(const shared_ptr<IPDFReference>& reference,
                                            const shared_ptr<IPDFObjectStore>& target) override;
    bool staysOutside(const IPDFObject& object) override;

    void unpackAnnotations(IPDFDictionary& copy, const IPDFDictionary& page);
    void unpackResources(const shared_ptr<IPDFDictionary>& resources);
    void unpackXObject(const shared_ptr<IPDFDictionary>& object);
    // What entries of drawings lead to, but for the drawing itself.
    void unpackFurtherObjects(const IPDFDictionary& dictionary, std::span<const std::string_view> exceptions);
    bool isNew(const shared_ptr<IPDFObject>& object); // true for what is no reference

    const shared_ptr<CDocumentLevelMetadata> m_document;
    shared_ptr<IPDFObjectStore> m_store;
    CObjectStoreList m_annotationStores;
    std::map<const IPDFObjectStore*, CEDLString> m_fieldTypes; // of the widgets, own or inherited
    std::set<CPDFReference> m_annotations;                     // that the page lists
    std::set<CPDFReference> m_seen;                            // resources that were looked through
};

} // namespace DrunVexa
