// Turns the annotation dictionaries of a storage's page into annotations of the page model.
#pragma once

#include "drunvexa/pdfdoc/filespecreader.h"
#include "drunvexa/pdfmetadatastorage.h"

#include <memory>

namespace DrunVexa {
class CTargetReader;
}

namespace DIZ {

class IDOMActionArray;

// Appearance streams are not interpreted: an appearance is the form that the catalogue has under its stream's
// reference. Nothing here throws for malformed objects. One thread at a time.
class CDOMMetadataHelper {
public:
    using Object = CPDFDocumentStorage::Object;

    CDOMMetadataHelper();
    ~CDOMMetadataHelper();
    // False without a factory or a catalogue. Without a storage nothing can be read.
    bool init(IEDLClassFactory* factory, const shared_ptr<CPDFDocumentStorage>& storage,
              const shared_ptr<IDOMCatalog>& catalog);

    // Gives the page an annotation manager with the annotations from that index of its list on; a damaged one is left
    // out. A page that has a manager stays as it is, unless they are to be appended. False when the storage doesn't
    // know the page's PDF reference.
    bool addDOMPageAnnotations(const shared_ptr<IDOMFixedPage>& page, bool append = false, uint32_t startIndex = 0);

    // ---- targetimport.cpp. These are false, and leave the target as it was, when there is none to be made.

    // An action that leads into another document is passed over: true, and no target.
    bool createIDOMTargetFromAction(shared_ptr<IDOMTarget>& target, const shared_ptr<DrunVexa::IPDFDictionary>& action);
    // An array, the name of one, or a reference to either.
    bool createIDOMTargetFromDestination(shared_ptr<IDOMTarget>& target, const Object& destination);
    // The action under the key, with those chained to it; failing that, the dictionary's destination.
    bool createIDOMTargetFromDictEntry(shared_ptr<IDOMTarget>& target, const DrunVexa::IPDFDictionary& dictionary,
                                       const CEDLString& key);
    // The dictionary is a file specification, or holds one under a key for file names. Null when it names no file.
    shared_ptr<IFileSpec> createFileSpecFromDict(const shared_ptr<DrunVexa::IPDFDictionary>& dictionary) const;

    const CPDFDocumentStorage& getStorage() const { return *m_storage; }
    const DrunVexa::PDFResolver& getResolver() const { return m_resolve; }

private:
    // annotationcreators.cpp. Null when the dictionary is unusable.
    shared_ptr<IDOMAnnotation> createAnnotation(const DrunVexa::IPDFDictionary& dictionary,
                                                const DrunVexa::CPDFPageSpace& space);
    void readAppearances(IDOMAnnotation& annotation, const DrunVexa::IPDFDictionary& dictionary) const;
    bool addActionChainToArray(IDOMActionArray& array, const Object& first);
    void createTargetReader();

    IEDLClassFactory* m_factory = nullptr;
    shared_ptr<CPDFDocumentStorage> m_storage;
    shared_ptr<IDOMCatalog> m_catalog;
    DrunVexa::PDFResolver m_resolve;
    std::unique_ptr<DrunVexa::CTargetReader> m_targets;
    bool m_isInNamedDestination = false;
};

} // namespace DIZ
