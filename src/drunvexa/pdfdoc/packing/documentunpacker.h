// Takes out of an open PDF file what the document has besides its pages.
#pragma once

#include "drunvexa/pdfdoc/packing/objectunpacker.h"
#include "drunvexa/pdfdoc/pagelabels.h"

#include <functional>

namespace DIZ {
class IDOMCatalog;
}

namespace DrunVexa {

class CDocumentLevelMetadata;
class IForm;

// In three steps, since pages are drawn after the first and read after the second. A part that is damaged is left out;
// the others go on.
class CDocumentObjectUnpacker : public CObjectStoreUnpackerCommon {
public:
    CDocumentObjectUnpacker(const shared_ptr<IDrunVexa>& root, const shared_ptr<IAbort>& abort,
                            const shared_ptr<DIZ::IDOMCatalog>& domCatalog, int64_t documentIdentity);
    ~CDocumentObjectUnpacker() override;

    // The sources are let go at the end of each step. First come the layers and the output intents.
    void unpackForDrawing(CDocumentLevelMetadata& metadata, const shared_ptr<IPdfObjectSource>& source);
    // Then all that a page's objects may lead to, and the labels. A second call does nothing.
    void unpackForPages(CDocumentLevelMetadata& metadata, const shared_ptr<IPdfObjectSource>& source);
    // The second step unless it has been made, and then the named destinations and the bookmarks.
    void unpackRest(CDocumentLevelMetadata& metadata, const shared_ptr<IPdfObjectSource>& source);
    const shared_ptr<IPageLabels>& getPageLabels() const { return m_pageLabels; } // null: none

private:
    // Annotations get stores of their own.
    shared_ptr<IPDFObjectStore> selectTargetStore(const shared_ptr<IPDFObject>& object,
                                                  const shared_ptr<IPDFObjectStore>& target) override;

    shared_ptr<IOptionalContent> unpackOptionalContent(const shared_ptr<IPDFObject>& value);
    shared_ptr<IPDFObjectStore> unpackGroup(const shared_ptr<IPDFReference>& reference, CObjectStoreList& usages);
    shared_ptr<IPDFFarReference> unpackConfiguration(const shared_ptr<IPDFObject>& value,
                                                     IOptionalContent::CStores& stores);
    shared_ptr<IPDFFarReference> findRootAmong(const shared_ptr<IPDFObject>& value,
                                               const CObjectStoreList& stores) const;
    shared_ptr<IPDFFarReference> unpackOnce(const shared_ptr<IPDFObject>& value, CObjectStoreList& stores,
                                            const Descriptor& rules);
    void copyByRules(IPDFDictionary& target, const IPDFDictionary& source, const shared_ptr<IPDFObjectStore>& store,
                     const Descriptor& rules, std::string_view exception);

    shared_ptr<IForm> unpackForm(const shared_ptr<IPDFObject>& value);
    struct CFormParts {
        CObjectStoreList fields; // a parent before what lies below it
        // What is copied when all fields have their stores: it may name any of them.
        std::vector<std::function<void()>> entries;
    };
    void unpackFields(const shared_ptr<IPDFDictionary>& copy, const shared_ptr<IPDFDictionary>& source, const char* key,
                      const shared_ptr<IPDFObjectStore>& store, CFormParts& parts, int depth);

    void unpackNames(const shared_ptr<IPDFObject>& value, CDocumentLevelMetadata& metadata);
    void unpackDests(CDocumentLevelMetadata& metadata, class CTargetReader& targets);
    void unpackDestsNameTree(CDocumentLevelMetadata& metadata, class CTargetReader& targets);
    void unpackNamedDestination(const CEDLString& key, const shared_ptr<IPDFObject>& value, bool isName, bool isUTF8,
                                CDocumentLevelMetadata& metadata, class CTargetReader& targets);
    void unpackFileInformation(CDocumentLevelMetadata& metadata);

    const shared_ptr<DIZ::IDOMCatalog> m_domCatalog;
    shared_ptr<IPDFDictionary> m_catalog; // of the file; null: it has none
    shared_ptr<IPDFObjectStore> m_catalogStore;
    shared_ptr<IPDFDictionary> m_catalogCopy; // the store's root
    CObjectStoreList m_annotationStores;
    shared_ptr<IPageLabels> m_pageLabels;
    bool m_isReadyForPages = false;
};

} // namespace DrunVexa
