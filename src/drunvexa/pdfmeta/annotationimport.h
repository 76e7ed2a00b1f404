// This turns the annotation dictionaries of a storage's page into annotations of the page model.
#pragma once

#include "drunvexa/pdfdoc/filespecreader.h"
#include "drunvexa/pdfdocumentstorage.h"

#include <memory>

namespace DIZ {

// Appearance streams are not interpreted: an appearance is the form that the catalogue has under its stream's
// reference. Nothing here throws for malformed objects. One thread at a time may use a helper.
class CDOMMetadataHelper {
public:
    using Object = CPDFDocumentStorage::Object;

    CDOMMetadataHelper();
    ~CDOMMetadataHelper();
    // Returns false if the factory or the catalogue is null. Without a storage there is nothing to read.
    bool init(IEDLClassFactory* factory, const shared_ptr<CPDFDocumentStorage>& storage,
              const shared_ptr<IDOMCatalog>& catalog);

    // Gives the page an annotation manager with the annotations of its list from startIndex on; a damaged one is left
    // out. A page that already has a manager stays as it is, unless append is set. The result is false if the storage
    // doesn't know the page's PDF reference.
    bool addDOMPageAnnotations(const shared_ptr<IDOMFixedPage>& page, bool append = false, uint32_t startIndex = 0);

    // ---- targetimport.cpp

    // Reads the action under the key with those chained to it, or failing that the dictionary's destination. If no
    // target can be made, this returns false and leaves the target as it was.
    bool createIDOMTargetFromDictEntry(shared_ptr<IDOMTarget>& target, const DrunVexa::IPDFDictionary& dictionary,
                                       const CEDLString& key);
    // The dictionary is a file specification, or holds one under a key for file names. The result is null if it names
    // no file.
    shared_ptr<IFileSpec> createFileSpecFromDict(const shared_ptr<DrunVexa::IPDFDictionary>& dictionary) const;

    const CPDFDocumentStorage& getStorage() const { return *m_storage; }
    const DrunVexa::PDFResolver& getResolver() const { return m_resolve; }

private:
    class CStoredTargetReader;

    // This is in annotationcreators.cpp. It returns null if the dictionary is unusable.
    shared_ptr<IDOMAnnotation> createAnnotation(const DrunVexa::IPDFDictionary& dictionary,
                                                const DrunVexa::CPDFPageSpace& space);
    void readAppearances(IDOMAnnotation& annotation, const DrunVexa::IPDFDictionary& dictionary) const;
    void createTargetReader();

    IEDLClassFactory* m_factory = nullptr;
    shared_ptr<CPDFDocumentStorage> m_storage;
    shared_ptr<IDOMCatalog> m_catalog;
    DrunVexa::PDFResolver m_resolve;
    std::unique_ptr<CStoredTargetReader> m_targets;
};

} // namespace DIZ
