// This copies out of an open PDF file everything that the document has besides its pages.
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

// The work has three steps, so that a caller pays only for what it uses: pages can be drawn after the first, and their
// annotations read after the second. A damaged part is left out, and the others are still read.
class CDocumentObjectUnpacker : public CObjectStoreUnpackerCommon {
public:
    CDocumentObjectUnpacker(const shared_ptr<IDrunVexa>& root, const shared_ptr<IAbort>& abort,
                            const shared_ptr<DIZ::IDOMCatalog>& domCatalog, int64_t documentIdentity);
    ~CDocumentObjectUnpacker() override;

    // Each step releases its source when it ends. The first step reads what pages are drawn with: the layers, the
    // output intents, and whether the form's fields need appearances.
    void unpackForDrawing(CDocumentLevelMetadata& metadata, const shared_ptr<IPdfObjectSource>& source);
    // The second step reads the page labels and everything that a page's objects may refer to. Calling it again does
    // nothing.
    void unpackForPages(CDocumentLevelMetadata& metadata, const shared_ptr<IPdfObjectSource>& source);
    // The third step reads the named destinations and the bookmarks. It runs the second step first if necessary.
    void unpackRest(CDocumentLevelMetadata& metadata, const shared_ptr<IPdfObjectSource>& source);
    // Returns null if the document has no page labels.
    const shared_ptr<IPageLabels>& getPageLabels() const { return m_pageLabels; }

private:
    // Every annotation gets a store of its own.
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
        CObjectStoreList fields; // A parent comes before the fields below it.
        // These copy the other entries. They run once all fields have their stores, because an entry may name any
        // field.
        std::vector<std::function<void()>> entries;
    };
    void unpackFields(const shared_ptr<IPDFDictionary>& copy, const shared_ptr<IPDFDictionary>& source, const char* key,
                      const shared_ptr<IPDFObjectStore>& store, CFormParts& parts, int depth);

    void unpackNames(const shared_ptr<IPDFObject>& value, CDocumentLevelMetadata& metadata);
    shared_ptr<IPDFObjectStore> unpackEmbeddedFiles(const shared_ptr<IPDFObject>& value);
    void unpackDests(CDocumentLevelMetadata& metadata, class CTargetReader& targets);
    void unpackDestsNameTree(CDocumentLevelMetadata& metadata, class CTargetReader& targets);
    void unpackNamedDestination(const CEDLString& key, const shared_ptr<IPDFObject>& value, bool isName, bool isUTF8,
                                CDocumentLevelMetadata& metadata, class CTargetReader& targets);
    void unpackFileInformation(CDocumentLevelMetadata& metadata);

    const shared_ptr<DIZ::IDOMCatalog> m_domCatalog;
    shared_ptr<IPDFDictionary> m_catalog; // This is the file's catalogue, or null if it has none.
    shared_ptr<IPDFObjectStore> m_catalogStore;
    shared_ptr<IPDFDictionary> m_catalogCopy; // This is the root of m_catalogStore.
    CObjectStoreList m_annotationStores;
    shared_ptr<IPageLabels> m_pageLabels;
    bool m_isReadyForPages = false;
};

} // namespace DrunVexa
