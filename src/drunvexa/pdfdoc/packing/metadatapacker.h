// The packer gathers everything that a document and its pages have besides their drawing into one table of objects,
// which an output then writes.
#pragma once

#include "drunvexa/pdfdoc/packing/objectpacker.h"
#include "drunvexa/pdfdocumentstorage.h"

#include "transforms/scanners/linkscanner.h"

#include <memory>
#include <optional>

namespace DIZ {
class IDOMOutline;
class IXmp;
} // namespace DIZ

namespace DrunVexa {

class CDocumentLevelMetadata;
class CPageLevelMetadata;
class IAnnotation;
class IForm;
class IPageLabels;
class IWidgetAnnotation;

// A packer serves one document on one thread: call beginDocument, then addPage for each page in the output's order,
// then endDocument. Objects of the document's own file keep their numbers, and all others get new ones. After an error,
// what was packed before stays; a damaged annotation or destination is just left out. The metadata that is passed in is
// not changed.
class CMetadataPacker {
public:
    struct COptions {
        bool writeOutlines = true;
        bool utf8TextStrings = false; // UTF-8 text strings are allowed from PDF 2.0 on.
        // PDF/A-1 demands that /Info matches the XMP packet. This leaves out several authors or titles, which are
        // joined into one entry otherwise, and the numbers and booleans that a file may have there.
        bool infoMatchesXmp = false;
        // The form lists all fields, also those that no form of a file does.
        bool listsAllFields = false;
        // Bookmarks have the actions of their files, also where there is a target that says less.
        bool keepsBookmarkActions = false;
    };

    CMetadataPacker();
    ~CMetadataPacker();

    // The document information and the XMP packet may be null.
    void beginDocument(DIZ::IEDLClassFactory* factory, const shared_ptr<CDocumentLevelMetadata>& metadata,
                       const shared_ptr<DIZ::IDOMMetadata>& information, DIZ::IXmp* xmp, const COptions& options);

    // With packOptionalContent, layers that the document has gained since the page before are packed, too. The space is
    // what destinations on this page count in, if that isn't the space of its boxes.
    void addPage(const CPageLevelMetadata& page, bool packOptionalContent,
                 const std::optional<CPDFPageSpace>& sourceSpace = std::nullopt);

    // Tagged output calls these after it has written a page's content. A negative value removes the page's
    // /StructParents, which the second copy of a page never has.
    void setStructParents(uint32_t pageIndex, int32_t value);
    void registerStructureReferences(const std::vector<CPDFFarReference>& references);
    // An object that neither the page's store nor the document's holds is skipped.
    void packPageStructureObjects(const shared_ptr<IPDFObjectStore>& pageStore,
                                  const std::vector<CPDFFarReference>& objects);

    // Adds the fields of another document, before its first page. The form may be null, or that of a document before:
    // the same one may come again, and parts of one file share its form.
    void addForm(const shared_ptr<IForm>& form);
    // Puts the bookmarks of another document behind those of this one. The outline may be null.
    void addOutline(const shared_ptr<DIZ::IDOMOutline>& outline);

    // These two must be called before endDocument.
    void setLinkInfo(ILinkScannerTransform::Links links, ILinkScannerTransform::Targets targets);
    // Embedded files that this store doesn't hold become associated files of the document.
    void setAssociatedFilesStore(const shared_ptr<IPDFObjectStore>& store);

    void endDocument();
    void packXmp(DIZ::IXmp& xmp); // It takes the place of the packet that the document was begun with.

    // The storage is null before beginDocument.
    const shared_ptr<DIZ::CPDFDocumentStorage>& getStorage() const { return m_storage; }
    // Returns the output's reference for an object of any store, such as an appearance stream.
    CPDFReference mapReference(const CPDFFarReference& reference);
    // Returns the reference of the annotation on this page, which must be the very object that addPage was given.
    // Clones of it may be there, too, and on other pages.
    CPDFReference mapAnnotation(uint32_t pageIndex, IAnnotation& annotation);

    uint32_t getPageCount() const { return m_pageCount; }
    // Returns the pages that come from other files than the first document.
    std::vector<CPDFReference> getForeignPages() const;
    // Makes a page without content that stands for the output page; its annotation manager has the page's annotations.
    // They are read now, so ask after endDocument, when links can reach every page.
    shared_ptr<DIZ::IDOMFixedPage> getDOMPage(uint32_t index);

private:
    using Storage = DIZ::CPDFDocumentStorage;

    void requireDocument() const;

    // metadatapacker.cpp
    void takeFileInformation();
    void packCatalog();
    shared_ptr<IPDFObject> packForm(const shared_ptr<IForm>& form);
    void addFieldFonts(const IForm& form, const IPDFDictionary& resources, const IPDFDictionary& more);
    void keepFieldsApart();
    void noteNewFieldNames();
    void renameFieldsInActions(const IPDFDictionary& holder, int64_t sourceId) const;
    void packOptionalContentGroups();
    void packOptionalContent();
    shared_ptr<IPDFDictionary> getNamesForWriting();

    // metadatapackerinfo.cpp
    void packViewerSettings(const DIZ::IDOMMetadata& information);
    void packDocumentInfo(const DIZ::IDOMMetadata& information);

    // metadatapackerpages.cpp
    void packAnnotations(const CPageLevelMetadata& page, const Storage::PageRecord& record,
                         const std::set<CPDFFarReference>& copies);
    // Returns false for a widget that no form lists.
    bool completeWidget(const shared_ptr<IWidgetAnnotation>& widget, IPDFDictionary& dictionary, double userUnit) const;
    void completeUnlistedWidget(IWidgetAnnotation& widget, IPDFDictionary& dictionary,
                                const CPageLevelMetadata& page) const;
    shared_ptr<IPDFReference> packAnnotation(IAnnotation& annotation, const shared_ptr<IPDFFarReference>& parent,
                                             const CPageLevelMetadata& page, const Storage::PageRecord& record);
    void listCopiedWidget(IAnnotation& widget, const shared_ptr<IPDFFarReference>& field,
                          const shared_ptr<IPDFReference>& copy);
    void packUnlistedFields(IAnnotation& widget, const shared_ptr<IPDFReference>& packedWidget,
                            const CPageLevelMetadata& page);
    void listTopFields();
    void joinCopiedFields();
    bool isFormFieldWithout(const CPDFFarReference& field, const CPDFFarReference& kid, const CPageLevelMetadata& page);
    bool findUnlistedField(const CPDFFarReference& field, const CPageLevelMetadata& page,
                           shared_ptr<IPDFObjectStore>& store, shared_ptr<IPDFDictionary>& dictionary);
    void registerAppearances(IAnnotation& annotation, IPDFObjectStore& store);

    // metadatapackerstructure.cpp
    void packStructure();
    bool removeMissingContent(IPDFObjectStore& elementStore) const;
    // Returns the IDs that no element has any more.
    std::set<CEDLString> removeElementsOfMissingPages(const shared_ptr<IPDFObjectStore>& root,
                                                      std::vector<shared_ptr<IPDFObjectStore>>& elements);
    void removeIdsFromAttributes(const std::vector<shared_ptr<IPDFReference>>& elements,
                                 const std::set<CEDLString>& ids) const;
    void nameRedrawnForms(const std::vector<shared_ptr<IPDFReference>>& elements) const;
    void moveLayoutBoxes(const std::vector<shared_ptr<IPDFReference>>& elements) const;

    // metadatapackerlinks.cpp
    shared_ptr<IPDFArray> makeTargetDestination(DIZ::DOMid id) const;
    void packScannedLinks();
    void addPageLabel(const CPageLevelMetadata& page);
    bool isForeign(const CPageLevelMetadata& page) const;
    void noteLinks(const shared_ptr<IPDFDictionary>& holder, int64_t sourceId);
    struct CHeldAction {
        shared_ptr<IPDFDictionary> dictionary;
        shared_ptr<IPDFObject> holder; // This is a reference, or null if the action stands in the annotation itself.
    };
    std::vector<CHeldAction> listActions(const IPDFDictionary& holder) const;
    void noteLink(const shared_ptr<IPDFDictionary>& holder, const char* key, int64_t sourceId,
                  const shared_ptr<IPDFObject>& object);
    void aimNamedLinks();
    void moveDestinations();
    shared_ptr<IPDFReference> packOutlines();
    void fillOutlineItem(const shared_ptr<IPDFDictionary>& dictionary, const DIZ::IDOMOutlineEntry& entry);
    bool isLost(const shared_ptr<IPDFObject>& destination) const;
    shared_ptr<IPDFObject> withoutLostJumps(const shared_ptr<IPDFObject>& action) const;
    void findLostNames();
    void dropLostLinks();
    void checkOpenAction();
    void packBeads();
    void moveMeasures(IPDFDictionary& page, const CPDFPageSpace& from, const CPDFPageSpace& to) const;
    void moveRect(IPDFDictionary& holder, const char* key, const CPDFPageSpace& from, const CPDFPageSpace& to) const;

    // metadatapackernames.cpp
    void packNamedDestinations();
    void mergeAssociatedFiles();

    DIZ::IEDLClassFactory* m_factory = nullptr;
    COptions m_options;
    shared_ptr<CDocumentLevelMetadata> m_document;
    shared_ptr<Storage> m_storage;
    std::unique_ptr<CObjectPacker> m_objects;

    uint32_t m_pageCount = 0;
    shared_ptr<IPageLabels> m_pageLabels;   // This is null until a page has a label.
    int64_t m_sourceOfLabel = 0;            // This is the source of the page that has the last label.
    std::vector<shared_ptr<IForm>> m_forms; // These are the forms of the documents so far.
    // What the form's lists of fields have, while further forms join it. Each list has its key.
    std::map<CEDLString, std::set<CPDFReference>> m_listedFields;
    // Fonts of later forms have new names where the form has theirs for others.
    std::map<const IForm*, std::map<CEDLString, CEDLString>> m_fontNames;
    // This maps each widget to its field.
    std::map<CPDFFarReference, shared_ptr<IPDFFarReference>> m_widgetParents;
    std::set<CPDFFarReference> m_unlistedFields; // These are in the output because their widgets are.
    // These are the kids that fields of forms had in their files, as far as a widget has asked for them.
    std::map<CPDFFarReference, std::set<CPDFFarReference>> m_kidsInFile;
    std::set<CPDFFarReference> m_absentFields; // Widgets of the page name these, but none of its stores has them.
    // These fields have none above them; many are widgets, too. Each has its reference in the output, as a page that is
    // there twice has two copies of its fields.
    std::vector<std::pair<CPDFFarReference, CPDFReference>> m_topFields;
    std::set<CPDFFarReference> m_placed; // These are the pages and annotations that are in the output.
    // These annotations of the page with this index had come before. The pointers only tell them apart.
    std::map<std::pair<uint32_t, const IAnnotation*>, CPDFReference> m_copiedAnnotations;
    // Copies of widgets, each with the identity that it shares with the first one.
    std::vector<std::pair<CPDFFarReference, CPDFReference>> m_copiedWidgets;
    std::map<CPDFReference, int64_t> m_foreignPages; // Each has the id of its source.
    std::map<int64_t, shared_ptr<CDocumentLevelMetadata>> m_foreignSources;
    // The new names of top fields, by the id of their source and the name that they had there.
    std::map<std::pair<int64_t, CEDLString>, CEDLString> m_newFieldNames;
    std::set<uint32_t> m_copiedPages;     // These pages are in the output a second time.
    std::vector<uint32_t> m_writtenPages; // These are the pages whose content is written anew.

    std::vector<shared_ptr<DIZ::IDOMOutline>> m_laterOutlines; // These follow the document's own, and may be null.
    std::vector<shared_ptr<IPDFDictionary>> m_activeBookmarks; // These have the actions of their files.
    ILinkScannerTransform::Links m_links;
    ILinkScannerTransform::Targets m_linkTargets;
    // Each page tells which link targets it has. A link to one that no element carries leads to the page with this
    // number.
    std::map<DIZ::DOMid, int32_t> m_announcedTargets;
    shared_ptr<IPDFObjectStore> m_associatedFilesStore;

    // Pages of other documents come without the names of their destinations, which may even mean other places here. So
    // their links lead straight to the place that was meant, as soon as all pages are there.
    using TargetsByName = std::map<std::pair<bool, CEDLString>, shared_ptr<DIZ::IDOMPageRectTarget>>;
    std::map<int64_t, TargetsByName> m_foreignTargets; // by the id of the page's source
    // These names of destinations, texts or not, lead to pages that aren't in the output.
    std::set<std::pair<bool, CEDLString>> m_lostNames;
    struct CNamedLink {
        shared_ptr<IPDFDictionary> holder; // the annotation or its action
        const char* key;
        shared_ptr<DIZ::IDOMPageRectTarget> target;
    };
    std::vector<CNamedLink> m_namedLinks;

    // These follow the pages that are moved or scaled. Links may share one.
    struct CLinkDestination {
        shared_ptr<IPDFArray> array;
        shared_ptr<IPDFObject> object; // An update writes the object that holds the array. It is null for a page's own.
    };
    std::map<const IPDFArray*, CLinkDestination> m_destinations;
    std::map<CPDFReference, CPDFPageSpace> m_sourceSpaces; // Only pages that have moved are here.
    std::set<CPDFFarReference> m_packedElements;           // These elements of the structure are in the output.
};

} // namespace DrunVexa
