// A page of a document has content, which is built when it is asked for, and boxes, annotations and other metadata.
#pragma once

#include "drunvexa/pdfpagespace.h"
#include "drunvexa/source.h"

#include "controller/edllock.h"

#include <functional>

namespace DrunVexa {

class CDrunVexa;
class ITextRun;

// Returns by how many quarters a page of this rotation is turned clockwise: 0 to 3. An angle that is no multiple of 90
// degrees, which only a damaged document has, doesn't turn the page.
int32_t countQuarterTurns(int32_t degrees);
// Returns the matrix that turns a page of this size clockwise by 0 to 3 quarters, so that it lies at the origin again.
DIZ::Matrix getQuarterTurns(int32_t quarters, double width, double height);

// Any thread may use a page. Sizes and boxes are in 1/96 inch from the top left corner. Only the media box is in
// points, with y upwards, as PDF has it.
class IPage : public DIZ::IRCObject {
public:
    // Makes a blank page without a source.
    static shared_ptr<IPage> create(const shared_ptr<IDrunVexa>& root);

    virtual double getWidth() = 0;
    virtual double getHeight() = 0;
    // A missing crop box is the whole page, and any other missing box is the crop box.
    virtual DIZ::Rect getCropBox() = 0;
    virtual DIZ::Rect getBleedBox() = 0;
    virtual DIZ::Rect getTrimBox() = 0;
    virtual DIZ::Rect getContentBox() = 0;
    virtual int32_t getRotate() = 0;
    virtual void setRotate(int32_t degrees) = 0; // The angle is clockwise, and must be a multiple of 90.
    virtual PDFBox getMediaBox() = 0;
    // Content, boxes and annotations keep their places in PDF's coordinates.
    virtual void setMediaBox(const PDFBox& box) = 0;
    // Returns the user unit that brings the page within PDF's limit of 14,400 units. With userUnitUnavailable, a page
    // that needs one throws errPageTooLarge.
    virtual float getUserUnit(bool userUnitUnavailable) = 0;

    // The content is only a cache until it is edited: it may be released and built again. Use editContent to change it.
    virtual shared_ptr<DIZ::IDOMFixedPage> getContent() = 0;
    virtual shared_ptr<IPageRaster> getPageRaster() = 0; // It is null unless the input delivers pixels.
    virtual shared_ptr<DIZ::IDOMFixedPage> editContent() = 0;
    virtual void setContent(const shared_ptr<DIZ::IDOMFixedPage>& content) = 0;
    virtual bool hasContent() = 0;
    virtual bool isEdited() = 0;
    // Drops all changes. A page without a source throws errRevertPage.
    virtual void revert() = 0;
    // Frees the content, unless it was edited or the page has no source.
    virtual void releaseContent() = 0;
    virtual void releaseDOMContent() = 0; // It does the same, but keeps a raster.
    // Says that somebody else holds the page's metadata, so that the next change is made to a fresh copy.
    virtual void markMetadataShared() = 0;

    virtual std::vector<shared_ptr<IAnnotation>> getAnnotations() = 0;
    // Returns copies of the annotations that print. They may lack what isn't needed to draw them, and cost far less.
    virtual std::vector<shared_ptr<IAnnotation>> getPrintingAnnotations() = 0;
    // Returns the next portion of them, which may be empty, so that nobody has to hold those of a crowded page all at
    // once.
    virtual std::vector<shared_ptr<IAnnotation>> getPrintingAnnotations(CAnnotationCursor& cursor) = 0;
    virtual void addAnnotation(const shared_ptr<IAnnotation>& annotation) = 0;
    virtual shared_ptr<IAnnotation> findAnnotation(const shared_ptr<IAnnotationReference>& reference) = 0;
    virtual void removeAnnotation(const shared_ptr<IAnnotation>& annotation) = 0;
    virtual void removeAnnotationAt(uint32_t index) = 0;
    virtual void removeAllAnnotations() = 0;

    // The runs come in drawing order; see textrun.h.
    virtual std::vector<shared_ptr<ITextRun>> getTextRuns() = 0;

    virtual shared_ptr<DIZ::IDOMCatalog> getCatalog() = 0;
    virtual uint64_t getDOMid() = 0;
    virtual std::vector<shared_ptr<IOutputIntent>> getOutputIntents() = 0;
    virtual shared_ptr<DIZ::IDOMJobTk> getJobTicket() = 0;
    virtual void setJobTicket(const shared_ptr<DIZ::IDOMJobTk>& ticket) = 0;
    virtual shared_ptr<IPageLabel> getPageLabel() = 0; // Its start value is this page's number. It may be null.
    virtual void setPageLabel(const shared_ptr<IPageLabel>& label) = 0;

    virtual shared_ptr<IPage> clone() = 0;

    // Looks in the page's own objects and then in the fallback's, and sets store to where the object was found. The
    // result is null when neither has it.
    virtual shared_ptr<IPDFObject> resolveObject(const shared_ptr<IPDFObject>& reference,
                                                 shared_ptr<IPDFObjectStore>& store,
                                                 const shared_ptr<IDocument>& fallback) = 0;
    virtual shared_ptr<IPDFObjectStore> getObjectStore() = 0;
};

// A page with a source copies its metadata on write:
//
// none -> the source's record   getPageLevelMetadata
// the source's record -> none   releaseDOMContent
// any -> its own copy           getEditablePageLevelMetadata, for each change and each changeable part handed out;
//                               getPageLevelMetadata, when edited content differs from the record
// its own copy -> none          revert
class CPage : public IPage {
public:
    CPage();
    ~CPage() override;

    void initBlank(const shared_ptr<IDrunVexa>& root);
    void initWithContent(const shared_ptr<IDrunVexa>& root, const shared_ptr<DIZ::IDOMFixedPage>& content);
    void initFromSource(const shared_ptr<IDrunVexa>& root, const shared_ptr<ISource>& source, uint32_t documentIndex,
                        uint32_t pageIndex);

    // Returns the current record, brought in line with edited content. It must not be changed.
    shared_ptr<CPageLevelMetadata> getPageLevelMetadata();
    // Hands out the same record under the page's lock, as another thread may be changing the lists in it.
    void readMetadata(const std::function<void(const CPageLevelMetadata&)>& read);
    // Returns the page's own copy, which is made when there is none.
    shared_ptr<CPageLevelMetadata> getEditablePageLevelMetadata();
    // Tells whether the page has such a copy, which may differ from what its source says.
    bool hasOwnMetadata();
    CPageBoxes getPageBoxes();
    // Gives a page whose content can't be read an empty one, of the same size.
    void makeBlank();
    // Moves the annotations, and all places on the page that PDF objects name, along with the content.
    void moveAnnotations(double dx, double dy);
    // Returns the space of the numbers in the page's PDF objects, which may not be the page's own once its box or size
    // has changed.
    CPDFPageSpace getObjectSpace();
    shared_ptr<IPDFFarReference> getObjectStoreRoot();
    uint32_t getDocumentIndex();
    uint32_t getPageIndex();
    shared_ptr<ISource> getSource(); // It may be null.
    uint64_t getSourceSerial();      // It is 0 for a page without a source.
    std::optional<eFormat> getSourceFormat();
    std::vector<uint64_t> getDOMids();
    // Returns null unless the font is in the page's own file.
    shared_ptr<DIZ::IDOMFont> loadFont(const CPDFFarReference& font);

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
    void releaseDOMContentUnlessBusy(); // It never waits for a thread that is working on the page.
    void markMetadataShared() override;

    std::vector<shared_ptr<IAnnotation>> getAnnotations() override;
    std::vector<shared_ptr<IAnnotation>> getPrintingAnnotations() override;
    std::vector<shared_ptr<IAnnotation>> getPrintingAnnotations(CAnnotationCursor& cursor) override;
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
    void giveOwnTicketLocked(DIZ::IDOMFixedPage& content);
    DIZ::Rect boxLocked(DIZ::Rect (DIZ::IDOMFixedPage::*ofContent)() const, DIZ::Rect CPageBoxes::*ofRecord);
    void applyMediaBoxChangeLocked(double dx, double dy, double width, double height);
    void setRoot(const shared_ptr<IDrunVexa>& root);
    void createCatalog();

    DIZ::CEDLCriticalSection m_lock; // It guards the members below.
    shared_ptr<CDrunVexa> m_root;
    shared_ptr<ISource> m_source; // It is null unless the page comes from an input.
    uint32_t m_documentIndex = 0;
    uint32_t m_pageIndex = 0;
    shared_ptr<DIZ::IDOMFixedPage> m_content;
    shared_ptr<IPageRaster> m_raster;
    bool m_edited = false;
    shared_ptr<DIZ::IDOMCatalog> m_catalog;
    bool m_metadataShared = false; // When it is set, the next change takes a fresh copy.
    shared_ptr<CPageLevelMetadata> m_metadata;
    bool m_ownMetadata = false; // It is set when m_metadata is this page's own copy.
};

} // namespace DrunVexa
