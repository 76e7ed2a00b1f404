// The storage holds the objects of a PDF document besides its pages' drawing, by their numbers in the file that is
// being written.
#pragma once

#include "drunvexa/pdfpagespace.h"

#include "common/pdfobjects/pdfobject.h"
#include "dom/documents/pdfmetadatastorage.h"

#include <deque>
#include <map>
#include <set>
#include <vector>

namespace DIZ {

class IDOMPageRectTarget;

// It neither parses nor writes a file: the metadata packer or an input fills it, and an output reads it. It has no
// lock. References that are not in the object table lead nowhere in a new file; in an update they name the file's
// objects.
class CPDFDocumentStorage : public CPDFMetadataStorage {
public:
    using CPDFReference = DrunVexa::CPDFReference;
    using CPDFFarReference = DrunVexa::CPDFFarReference;
    using Object = shared_ptr<DrunVexa::IPDFObject>;
    using Dictionary = shared_ptr<DrunVexa::IPDFDictionary>;
    using Array = shared_ptr<DrunVexa::IPDFArray>;

    static constexpr CClassID classID{"506a672f-5448-19f5-ab1a-4bbe04533d10"};
    struct Data : CClassParams {
        IEDLClassFactory* factory = nullptr;
        shared_ptr<IDOMCatalog> domCatalog; // It tells which page a DOMid stands for.
        Data();
        ~Data() override;
    };
    // The storage starts with an empty catalogue and information dictionary, and without free object numbers.
    static shared_ptr<CPDFDocumentStorage> create(IEDLClassFactory* factory, const shared_ptr<IDOMCatalog>& domCatalog);
    static shared_ptr<IEDLObject> createObjectOfClass(CClassParams* params, IEDLClassFactory* factory);

    CPDFDocumentStorage();
    ~CPDFDocumentStorage() override;
    const CClassID& getClassID() const override { return classID; }
    bool init(CClassParams* params) override;
    IEDLClassFactory* getFactory() const { return m_factory; }
    const shared_ptr<IDOMCatalog>& getDOMCatalog() const { return m_domCatalog; }

    // ---- The trailer

    // This is the trailer of the file that the document was read from. Without such a file, only the information
    // dictionary may have a reference.
    struct CTrailer {
        Reference root, info, encrypt; // Each is null when the trailer has none.
        CEDLString firstId, secondId;
        int64_t crossReferenceOffset = 0; // The newest section starts here; 0 means unknown.
        bool crossReferenceIsStream = false;
    } trailer;

    const Dictionary& getCatalog() const { return m_catalog; }
    // A null value removes the entry.
    void setCatalogEntry(const CEDLString& key, const Object& value);
    void markCatalogChanged() { m_isCatalogChanged = true; }
    bool isCatalogChanged() const { return m_isCatalogChanged; }

    const Dictionary& getInfo() const { return m_info; }
    void setInfoEntry(const CEDLString& key, const Object& value);
    bool isInfoChanged() const { return m_isInfoChanged; }

    // ---- Objects

    // A count of 0 or less is never used up. Ranges are handed out in the order they were added.
    void addFreeObjectNumbers(int32_t first, int32_t count);
    Reference allocateReference() override;
    // Returns the next number of the last range, which is the /Size of an update's trailer.
    int32_t getNextFreeNumber() const { return m_freeNumbers.empty() ? 0 : m_freeNumbers.back().first; }
    // Returns where that range began. The file that is updated has no objects from there on.
    int32_t getStartOfFreeNumbers() const { return m_startOfFreeNumbers; }

    void setObject(const CPDFReference& reference, const Object& object); // A null object removes it.
    // Stores the object under a new reference and marks it as changed. Throws errUndefined when no number is left.
    Reference addObject(const Object& object);
    bool createObject(Dictionary& dictionary, Reference& reference);
    // These return null for an object that isn't in the table.
    Object lookupReference(const CPDFReference& reference) const;
    Object lookupReference(const Reference& reference) const;
    // An object that is not a reference is returned as it is.
    Object resolve(const Object& object) const;
    // Returns the resolved entry, or null unless that is a T.
    template<class T = DrunVexa::IPDFObject>
    shared_ptr<T> get(const DrunVexa::IPDFDictionary& dictionary, const CEDLString& key) const {
        return dynamicCast<T>(resolve(dictionary.get(key)));
    }
    const std::map<CPDFReference, Object>& getObjects() const { return m_objects; }

    // An update has to write the changed objects, which are new or were edited. Only a reference marks anything.
    void markChanged(const Object& reference);
    const std::set<CPDFReference>& getChangedObjects() const { return m_changedObjects; }

    // These appearances have no stream in the document's own file, so each is to be drawn and written under its
    // reference. The forms are shared with their annotations; whoever wants to change one takes a copy.
    struct CNewForm {
        shared_ptr<IDOMForm> form;
        CPDFReference reference;
    };
    bool registerObject(const shared_ptr<IDOMForm>& form, int32_t objectNumber, int32_t generation) override;
    const std::vector<CNewForm>& getNewForms() const { return m_newForms; }

    // These map the far references in the pages' content to the output's references.
    std::map<CPDFFarReference, CPDFReference> optionalContentGroups;
    // Structure elements name these forms and images.
    std::map<CPDFFarReference, CPDFReference> structureReferences;
    std::map<CPDFReference, CPDFFarReference> structureIdentities; // This is the same map, reversed.
    std::map<CPDFFarReference, Object> structureObjects;           // Marked content and XObjects refer to these.
    // In an update, the pages that are drawn anew have new forms in place of these of the old file.
    std::map<CPDFReference, CPDFReference> redrawnForms;

    // ---- Pages

    struct PageRecord {
        Reference reference;
        Dictionary dictionary;
        shared_ptr<IDOMPageAnnotationManager> annotationManager;
        Rect mediaBox = emptyRect; // It is in the page's own space, with y upwards.
        float userUnit = 1;
        int32_t rotate = 0;
        Point shift; // New media boxes have moved the content by this, in page units.

        PageRecord();
        PageRecord(const PageRecord&);
        PageRecord& operator=(const PageRecord&);
        ~PageRecord();
        DrunVexa::CPDFPageSpace getSpace() const { return {mediaBox, userUnit}; }
    };
    // Page numbers count from 1. The dictionary enters the object table.
    void setPage(int32_t number, const PageRecord& record);
    // A page that was never set has a reference without a number.
    const std::vector<CPDFReference>& getPageList() const { return m_pageList; }
    const PageRecord* findPage(const CPDFReference& page) const; // It returns null for an unknown page.
    // Frees the dictionary of a page whose output has taken over its entries. Such pages have one dictionary together,
    // which stays empty: editPage gives the page one of its own again, for further entries.
    void releasePageDictionary(const CPDFReference& page);
    DrunVexa::IPDFDictionary& editPage(const CPDFReference& page); // The page must be there.
    const PageRecord* findPageByDOMId(DOMid id) const;
    Reference getPageReference(int32_t number) const; // It returns null for an unknown page.
    // It returns the media box, which is empty for an unknown page.
    Rect getPageBox(const Reference& page) const;
    bool referenceFromDOMId(DOMid id, Reference& reference) const;

    // ---- Annotations

    Array getPageAnnots(const CPDFReference& page) const; // It may be null.
    // Returns null for an element that is not a dictionary. The reference is set when the element is indirect.
    Dictionary getPageAnnotation(const CPDFReference& page, uint32_t index, CPDFReference& reference) const;
    // Marks the object that holds the page's list: the list itself or else the page.
    void markPageAnnotsChanged(const Reference& page);

    bool setPageAnnotationManager(const Reference& page, const shared_ptr<IDOMPageAnnotationManager>& manager);
    bool findAnnotationManager(const Reference& page, shared_ptr<IDOMPageAnnotationManager>& manager) override;

    // Writes what the page model knows of the annotation. Returns false for a kind that can't be written as a new one.
    bool fillAnnotationDictionary(const Dictionary& dictionary, const shared_ptr<IDOMAnnotation>& annotation,
                                  const DrunVexa::CPDFPageSpace& space);
    // Notes that the annotation now says what its stored dictionary does, so that an update writes only later changes.
    void noteAnnotationInStep(IDOMAnnotation& annotation, const Reference& reference,
                              const DrunVexa::CPDFPageSpace& space);
    bool insertPageAnnotation(const Reference& page, const Reference& before,
                              const shared_ptr<IDOMAnnotation>& annotation, Reference& reference,
                              const shared_ptr<IDOMAnnotation>& popup, Reference& popupReference,
                              const Reference& inReplyTo) override;
    bool removePageAnnotation(const Reference& page, const Reference& annotation) override;
    // The new one is appended when the old one is null or not on the page.
    bool replacePageAnnotationReference(const Reference& page, const Reference& old, const Reference& reference);
    bool updatePageAnnotation(const Reference& page, const shared_ptr<IDOMAnnotation>& annotation,
                              const Reference& reference) override;
    bool setInReplyTo(const Reference& annotation, DIZ::CDOMAnnotationVault::eReplyType replyType,
                      const Reference& inReplyTo) override;
    bool clearInReplyTo(const Reference& annotation) override;

    // ---- Actions, bookmarks and names

    // Stores the target as an action under the key, in place of the holder's /Dest.
    bool writeTargetAction(const shared_ptr<IDOMTarget>& target, DrunVexa::IPDFDictionary& holder,
                           const CEDLString& key) const;
    // These return null when the page isn't in the document. An identifier tells more than the page's number.
    Array makePageDestination(int32_t number, DOMid id = 0) const;
    Array makePageRectDestination(const IDOMPageRectTarget& target) const;
    // Makes a URI action, or a launch action for a file's URI or a bare name.
    Dictionary makeUriAction(const CEDLString& uri, bool isMap) const;
    bool setOpenAction(const shared_ptr<IDOMTarget>& target) override;

    // Walks the bookmarks in the document's order. A null current gives the first, and null is returned after the last.
    // The level follows the walk up and down. An item that was met before ends the walk.
    Reference nextOutlineItem(const Reference& current, int32_t& level);

    // Returns the root of one of the catalogue's name trees, or null.
    Dictionary getNameTree(const CEDLString& key) const;
    // Returns the value as it stands in its leaf, or null. A leaf is indexed when it is first searched, and not again.
    Object lookupNameTree(const CEDLString& key, const Object& node);
    // Returns what the destination's name stands for, as it is stored, or null. Strings are for the name tree and names
    // for the catalogue's own dictionary, but some writers mix them up.
    Object lookupDestination(const Object& name);

private:
    struct CFreeNumbers {
        int32_t first, count;
    };
    struct CLeafIndex {
        Array names; // The index is found by this array's address, which must stay taken.
        std::map<CEDLString, Object> values;
    };
    Array getPageAnnotsForWriting(const PageRecord& page);
    Dictionary makeAction(const IDOMTarget& target) const; // It makes one action without /Next, or null.
    const CLeafIndex& indexLeaf(const Array& names);

    IEDLClassFactory* m_factory = nullptr;
    shared_ptr<IDOMCatalog> m_domCatalog;
    Dictionary m_catalog, m_info;
    bool m_isCatalogChanged = false, m_isInfoChanged = false;

    std::deque<CFreeNumbers> m_freeNumbers;
    int32_t m_startOfFreeNumbers = 0;
    std::map<CPDFReference, Object> m_objects;
    std::set<CPDFReference> m_changedObjects;
    std::vector<CNewForm> m_newForms;
    std::set<CPDFReference> m_newFormReferences;

    std::vector<CPDFReference> m_pageList;
    std::map<CPDFReference, PageRecord> m_pages;
    Dictionary m_releasedPage; // It is null until a page's dictionary is released.
    // These hold what the page model said when each annotation was last in step.
    std::map<CPDFReference, Dictionary> m_annotationDescriptions;

    std::set<CPDFReference> m_walkedOutlineItems;
    std::map<const DrunVexa::IPDFArray*, CLeafIndex> m_leafIndexes;
};

// ---- Fonts for the values of form fields

enum CJKLanguage : int32_t { eCJKJapan1 = 0, eCJKGB1, eCJKCNS1, eCJKKorea1 };

// Adds a composite font of the language, which embeds nothing, unless the dictionary has one that takes UTF-16.
bool ensureFontForLanguageIsPresentInFontsDictionary(IEDLClassFactory* factory,
                                                     const shared_ptr<DrunVexa::IPDFDictionary>& fonts,
                                                     const shared_ptr<CPDFDocumentStorage>& storage,
                                                     CJKLanguage language);

struct CFormFonts {
    // This is the ordering of the values' main language, such as "Japan1". It is empty when they have no such text.
    CEDLString cidOrdering;
    bool hasCompositeFont = false;
};
// Gives the form's default resources a font for each Chinese, Japanese or Korean script in its fields' values. The
// preferred language decides for Han characters alone and for mixed scripts. Call it after the packer's endDocument.
CFormFonts prepareForFormFonts(const shared_ptr<CPDFDocumentStorage>& storage, CJKLanguage preferred);

} // namespace DIZ
