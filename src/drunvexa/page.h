// A page of a document: its content, fetched when asked for, its boxes and what else belongs to it.
#pragma once

#include "drunvexa/source.h"

#include "controller/edllock.h"

namespace DrunVexa {

class CDrunVexa;
class ITextRun;

// In points.
struct PDFBox {
    double left = 0, bottom = 0, top = 0, right = 0;
    bool operator==(const PDFBox&) const = default;
};

// The matrix that turns a page of this size clockwise by 0 to 3 quarters, so that it lies at the origin again.
DIZ::Matrix getQuarterTurns(int32_t quarters, double width, double height);

// Callable from any thread. Sizes and boxes are in 1/96 inch from the top left corner unless something else is said.
class IPage : public DIZ::IRCObject {
public:
    // A blank page without a source.
    static shared_ptr<IPage> create(const shared_ptr<IDrunVexa>& root);

    virtual double getWidth() = 0;
    virtual double getHeight() = 0;
    // A page without a crop box gives its whole area; one without another box its crop box.
    virtual DIZ::Rect getCropBox() = 0;
    virtual DIZ::Rect getBleedBox() = 0;
    virtual DIZ::Rect getTrimBox() = 0;
    virtual DIZ::Rect getContentBox() = 0;
    virtual int32_t getRotate() = 0;
    virtual void setRotate(int32_t degrees) = 0; // a multiple of 90
    virtual PDFBox getMediaBox() = 0;
    virtual void setMediaBox(const PDFBox& box) = 0;
    // For writing a PDF: the unit that brings the page within its limits. userUnitUnavailable: refuse larger pages.
    virtual float getUserUnit(bool userUnitUnavailable) = 0;

    // A cache: it may be released and fetched again unless it was edited.
    virtual shared_ptr<DIZ::IDOMFixedPage> getContent() = 0;
    virtual shared_ptr<IPageRaster> getPageRaster() = 0; // or null
    virtual shared_ptr<DIZ::IDOMFixedPage> editContent() = 0;
    virtual void setContent(const shared_ptr<DIZ::IDOMFixedPage>& content) = 0;
    virtual bool hasContent() = 0;
    virtual bool isEdited() = 0;
    // Back to what the source says.
    virtual void revert() = 0;
    virtual void releaseContent() = 0;
    virtual void releaseDOMContent() = 0; // a raster stays
    virtual void markMetadataShared() = 0;

    virtual std::vector<shared_ptr<IAnnotation>> getAnnotations() = 0;
    // Copies of those that print, for drawing them: they may lack what isn't needed for that, and cost far less.
    virtual std::vector<shared_ptr<IAnnotation>> getPrintingAnnotations() = 0;
    virtual void addAnnotation(const shared_ptr<IAnnotation>& annotation) = 0;
    virtual shared_ptr<IAnnotation> findAnnotation(const shared_ptr<IAnnotationReference>& reference) = 0;
    virtual void removeAnnotation(const shared_ptr<IAnnotation>& annotation) = 0;
    virtual void removeAnnotationAt(uint32_t index) = 0;
    virtual void removeAllAnnotations() = 0;

    // In drawing order. See textrun.h.
    virtual std::vector<shared_ptr<ITextRun>> getTextRuns() = 0;

    virtual shared_ptr<DIZ::IDOMCatalog> getCatalog() = 0;
    virtual uint64_t getDOMid() = 0;
    virtual std::vector<shared_ptr<IOutputIntent>> getOutputIntents() = 0;
    virtual shared_ptr<DIZ::IDOMJobTk> getJobTicket() = 0;
    virtual void setJobTicket(const shared_ptr<DIZ::IDOMJobTk>& ticket) = 0;
    virtual shared_ptr<IPageLabel> getPageLabel() = 0; // or null
    virtual void setPageLabel(const shared_ptr<IPageLabel>& label) = 0;

    virtual shared_ptr<IPage> clone() = 0;

    // From the page's own objects, else the fallback's; store tells whose. Null when neither has it.
    virtual shared_ptr<IPDFObject> resolveObject(const shared_ptr<IPDFObject>& reference,
                                                 shared_ptr<IPDFObjectStore>& store,
                                                 const shared_ptr<IDocument>& fallback) = 0;
    virtual shared_ptr<IPDFObjectStore> getObjectStore() = 0;
};

// Metadata of a page with a source: none -> the source's record -> a copy of its own as soon as something is changed or
// a changeable part is handed out -> the source's again after revert.
class CPage : public IPage {
public:
    CPage();
    ~CPage() override;

    void initBlank(const shared_ptr<IDrunVexa>& root);
    void initWithContent(const shared_ptr<IDrunVexa>& root, const shared_ptr<DIZ::IDOMFixedPage>& content);
    void initFromSource(const shared_ptr<IDrunVexa>& root, const shared_ptr<ISource>& source, uint32_t documentIndex,
                        uint32_t pageIndex);

    // The current record, in line with edited content: read only.
    shared_ptr<CPageLevelMetadata> getPageLevelMetadata();
    // The page's own copy.
    shared_ptr<CPageLevelMetadata> getEditablePageLevelMetadata();
    // Whether the page has such a copy, which may differ from what its source says.
    bool hasOwnMetadata();
    CPageBoxes getPageBoxes();
    shared_ptr<IPDFFarReference> getObjectStoreRoot();
    uint32_t getDocumentIndex();
    uint32_t getPageIndex();
    uint64_t getSourceSerial(); // 0 without a source
    std::vector<uint64_t> getDOMids();

    double getWidth() override;
    double getHeight() override;
    DIZ::Rect getCropBox() override;
    DIZ::Rect getBleedBox() override;
    DIZ::Rect getTrimBox() override;
    DIZ::Rect getContentBox() override;
    int32_t getRotate() override;
    void setRotate(int32_t degrees) override;
    PDFBox getMediaBox() override;
    void setMediaBox(const PDFBox& box) override;
    float getUserUnit(bool userUnitUnavailable) override;

    shared_ptr<DIZ::IDOMFixedPage> getContent() override;
    shared_ptr<IPageRaster> getPageRaster() override;
    shared_ptr<DIZ::IDOMFixedPage> editContent() override;
    void setContent(const shared_ptr<DIZ::IDOMFixedPage>& content) override;
    bool hasContent() override;
    bool isEdited() override;
    void revert() override;
    void releaseContent() override;
    void releaseDOMContent() override;
    void markMetadataShared() override;

    std::vector<shared_ptr<IAnnotation>> getAnnotations() override;
    std::vector<shared_ptr<IAnnotation>> getPrintingAnnotations() override;
    void addAnnotation(const shared_ptr<IAnnotation>& annotation) override;
    shared_ptr<IAnnotation> findAnnotation(const shared_ptr<IAnnotationReference>& reference) override;
    void removeAnnotation(const shared_ptr<IAnnotation>& annotation) override;
    void removeAnnotationAt(uint32_t index) override;
    void removeAllAnnotations() override;

    std::vector<shared_ptr<ITextRun>> getTextRuns() override;
    shared_ptr<DIZ::IDOMCatalog> getCatalog() override;
    uint64_t getDOMid() override;
    std::vector<shared_ptr<IOutputIntent>> getOutputIntents() override;
    shared_ptr<DIZ::IDOMJobTk> getJobTicket() override;
    void setJobTicket(const shared_ptr<DIZ::IDOMJobTk>& ticket) override;
    shared_ptr<IPageLabel> getPageLabel() override;
    void setPageLabel(const shared_ptr<IPageLabel>& label) override;

    shared_ptr<IPage> clone() override;
    shared_ptr<IPDFObject> resolveObject(const shared_ptr<IPDFObject>& reference, shared_ptr<IPDFObjectStore>& store,
                                         const shared_ptr<IDocument>& fallback) override;
    shared_ptr<IPDFObjectStore> getObjectStore() override;

private:
    ISource& sourceLocked() const;
    DIZ::Rect boxLocked(DIZ::Rect (DIZ::IDOMFixedPage::*ofContent)() const, DIZ::Rect CPageBoxes::*ofRecord);
    void applyMediaBoxChangeLocked(double dx, double dy, double width, double height);
    void setRoot(const shared_ptr<IDrunVexa>& root);
    void createCatalog();

    DIZ::CEDLCriticalSection m_lock; // guards all that follows
    shared_ptr<CDrunVexa> m_root;
    shared_ptr<ISource> m_source; // null: the page was made here
    uint32_t m_documentIndex = 0;
    uint32_t m_pageIndex = 0;
    shared_ptr<DIZ::IDOMFixedPage> m_content;
    shared_ptr<IPageRaster> m_raster;
    bool m_edited = false;
    shared_ptr<DIZ::IDOMCatalog> m_catalog;
    bool m_metadataShared = false; // the next change takes a fresh copy
    shared_ptr<CPageLevelMetadata> m_metadata;
    bool m_ownMetadata = false; // m_metadata is this page's copy
};

} // namespace DrunVexa
