// The page's content and metadata; its geometry is in pagegeometry.cpp.
#include "drunvexa/page.h"

#include "drunvexa/doclevelmetadata.h"
#include "drunvexa/document.h"
#include "drunvexa/drunvexa.h"
#include "drunvexa/layerorigin.h"
#include "drunvexa/textrun.h"
#include "common/pdfobjects/pdfobjectstore.h"

#include "controller/edlerror.h"
#include "controller/uniqueid.h"
#include "dom/documents/domcatalog.h"
#include "dom/domclassid.h"
#include "dom/jobs/domjobtk.h"
#include "dom/nodes/dompage.h"

#include <algorithm>
#include <cmath>
#include <iterator>

using namespace DIZ;

namespace DrunVexa {

namespace {

constexpr const char* rotateKey = "Rotate";

// The content's own rotation; false when it says nothing.
bool getContentRotate(const IDOMFixedPage& content, int32_t& rotate) {
    // A value of another kind counts as no rotation. The argument is then left as it was, so
    // callers put their default into it first.
    PValue value;
    if (!content.getProperty(rotateKey, value) || value.kind() != PValue::integer)
        return false;
    rotate = value.getInt();
    return true;
}

// Whether the record still says what the content says. Sizes are converted between points and page
// units, so they get a tolerance. Content without a rotation agrees with whatever the record has.
// Tickets are compared by identity, so an equal copy counts as a difference.
bool matches(const IDOMFixedPage& content, const CPageLevelMetadata& metadata) {
    constexpr double tolerance = 0.001;
    const CPageBoxes& boxes = metadata.boxes;
    int32_t rotate = boxes.rotate;
    getContentRotate(content, rotate);
    return std::abs(content.getWidth() - boxes.mediaBox.width * pointsToPageUnits) <= tolerance &&
           std::abs(content.getHeight() - boxes.mediaBox.height * pointsToPageUnits) <= tolerance &&
           content.getCropBox() == boxes.cropBox && content.getTrimBox() == boxes.trimBox &&
           content.getBleedBox() == boxes.bleedBox && content.getContentBox() == boxes.artBox &&
           rotate == boxes.rotate && content.getJobTicket() == metadata.jobTicket;
}

// The way back from content to record: a width of 400 units becomes 300 points. The content
// doesn't know where the media box lies, so its x and y stay, as does the rotation if the content
// has none.
void takeOver(const IDOMFixedPage& content, CPageLevelMetadata& metadata) {
    CPageBoxes& boxes = metadata.boxes;
    boxes.mediaBox.width = content.getWidth() / pointsToPageUnits;
    boxes.mediaBox.height = content.getHeight() / pointsToPageUnits;
    boxes.cropBox = content.getCropBox();
    boxes.bleedBox = content.getBleedBox();
    boxes.trimBox = content.getTrimBox();
    boxes.artBox = content.getContentBox();
    getContentRotate(content, boxes.rotate);
    metadata.jobTicket = content.getJobTicket();
}

// Copies of a page share the settings of its ticket.
bool haveSameTicket(const IDOMFixedPage& a, const IDOMFixedPage& b) {
    // Compares what the tickets share, not the ticket objects, which differ between copies. Two
    // pages without tickets don't count as having the same.
    const shared_ptr<IDOMJobTk> ticket = a.getJobTicket(), other = b.getJobTicket();
    return ticket && other && ticket->getContent() == other->getContent();
}

} // namespace

shared_ptr<IPage> IPage::create(const shared_ptr<IDrunVexa>& root) {
    shared_ptr<CPage> page(new CRCObjectSingle<CPage>);
    page->initBlank(root);
    return page;
}

CPage::CPage() = default;

// Pages with a source were registered in initFromSource, and the root must not keep a pointer to
// one that is gone.
CPage::~CPage() {
    if (m_root && m_source)
        m_root->unregisterLoadedPage(this);
}

void CPage::setRoot(const shared_ptr<IDrunVexa>& root) {
    if (!root)
        throwError(errUndefined);
    m_root = DrunVexa::getRoot(root);
}

void CPage::createCatalog() {
    m_catalog = createInstance<IDOMCatalog>(m_root.get(), classid::CDOMCatalog);
    if (!m_catalog)
        throwError(errUndefined);
}

// Such a page counts as edited from the start. Its content can't be fetched again, and the mark
// keeps releaseDOMContent away from it.
void CPage::initBlank(const shared_ptr<IDrunVexa>& root) {
    setRoot(root);
    m_content = createInstance<IDOMFixedPage>(m_root.get(), classid::CDOMFixedPage);
    if (!m_content)
        throwError(errUndefined);
    m_edited = true;
    createCatalog();
    m_metadata = CPageLevelMetadata::create(root);
    m_metadata->domId = dizNewUniqueID();
    m_ownMetadata = true;
}

// Leaves the page without metadata, and there is no source to ask for them. The clone method,
// which uses this, adds a copy of the record afterwards.
void CPage::initWithContent(const shared_ptr<IDrunVexa>& root, const shared_ptr<IDOMFixedPage>& content) {
    if (!content)
        throwError(errUndefined);
    setRoot(root);
    m_content = content;
    m_edited = true;
    createCatalog();
}

// The registration has to stay last, so that another thread finds the fields set.
void CPage::initFromSource(const shared_ptr<IDrunVexa>& root, const shared_ptr<ISource>& source, uint32_t documentIndex,
                           uint32_t pageIndex) {
    if (!source)
        throwError(errUndefined);
    setRoot(root);
    m_catalog = source->getCatalog();
    m_documentIndex = documentIndex;
    m_pageIndex = pageIndex;
    m_source = source;
    m_root->registerLoadedPage(this); // From now on, other threads may ask it to release its content.
}

// For callers that hold the lock. Throws for pages that were made without a source.
ISource& CPage::sourceLocked() const {
    if (!m_source)
        throwError(errUndefined);
    return *m_source;
}

shared_ptr<IDOMFixedPage> CPage::getContent() {
    // The lock has to be recursive: methods that hold it call one another, as editContent does
    // with this one.
    CEDLLock lock(m_lock);
    if (m_content)
        return m_content;
    m_content = sourceLocked().getFixedPage(m_documentIndex, m_pageIndex);
    if (!m_content)
        throwError(errUndefined);
    // Without a record nothing can have been changed, and the content stays as the source gave it.
    if (!m_metadata)
        return m_content;
    // What was changed while there was no content.
    int32_t rotate = 0;
    getContentRotate(*m_content, rotate);
    if (rotate != m_metadata->boxes.rotate)
        m_content->setProperty(rotateKey, PValue(m_metadata->boxes.rotate));
    if (m_content->getJobTicket() != m_metadata->jobTicket)
        m_content->setJobTicket(m_metadata->jobTicket);
    if (m_ownMetadata) {
        // The source is asked for the former box. If the left edge goes from 0 to -72, the content
        // moves right by 72 points or 96 units; if the top edge stays, the second shift is 0.
        // Records that aren't the page's own can't differ here.
        const Rect was = m_source->getPageBoxes(m_documentIndex, m_pageIndex).mediaBox;
        const Rect& is = m_metadata->boxes.mediaBox;
        if (!(was == is))
            applyMediaBoxChangeLocked((was.x - is.x) * pointsToPageUnits,
                                      (is.y + is.height - (was.y + was.height)) * pointsToPageUnits,
                                      is.width * pointsToPageUnits, is.height * pointsToPageUnits);
    }
    return m_content;
}

shared_ptr<IPageRaster> CPage::getPageRaster() {
    CEDLLock lock(m_lock);
    if (!m_raster)
        m_raster = sourceLocked().getPageRaster(m_documentIndex, m_pageIndex);
    return m_raster;
}

shared_ptr<IDOMFixedPage> CPage::editContent() {
    CEDLLock lock(m_lock);
    shared_ptr<IDOMFixedPage> content = getContent();
    // Complete content has to be opened for changes again, also when it was completed after an
    // earlier edit.
    if (!m_edited || content->isComplete())
        content->markTreeIncomplete();
    // Just for the first edit: later the content's ticket is already the page's own, and replacing
    // it could lose changes.
    if (!m_edited)
        giveOwnTicketLocked(*content);
    m_edited = true;
    return content;
}

// The ticket of content from the source shares its settings with other pages, or is older than the page's own.
void CPage::giveOwnTicketLocked(IDOMFixedPage& content) {
    // A record of the page's own has the ticket that was set last. Otherwise the settings are
    // cloned, so that an edit doesn't reach other pages.
    content.setJobTicket(m_ownMetadata ? m_metadata->jobTicket : cloneJobTicket(content.getJobTicket(), m_root.get()));
}

void CPage::setContent(const shared_ptr<IDOMFixedPage>& content) {
    CEDLLock lock(m_lock);
    // Transforms replace the content by a changed copy of it.
    if (!m_edited && m_content && content && haveSameTicket(*content, *m_content))
        giveOwnTicketLocked(*content);
    m_edited = true;
    m_content = content;
}

bool CPage::hasContent() {
    CEDLLock lock(m_lock);
    return m_content || m_raster;
}

bool CPage::isEdited() {
    CEDLLock lock(m_lock);
    return m_edited;
}

// Needs a source. Edited content goes, and so does content that was fitted to changed boxes, since
// it can't be turned back. If just other metadata changed, the content stays and gets the source's
// ticket.
void CPage::revert() {
    CEDLLock lock(m_lock);
    if (!m_source)
        throwError(errRevertPage);
    if (!m_edited && !m_ownMetadata)
        return;
    // Unedited pages get here with a record of their own, so the comparison doesn't meet a null
    // record.
    if (m_edited || !(m_source->getPageBoxes(m_documentIndex, m_pageIndex) == m_metadata->boxes)) {
        m_content.reset();
        m_raster.reset();
        m_edited = false;
    } else if (m_content) { // it was given the page's own ticket
        m_content->setJobTicket(m_source->getPageLevelMetadata(m_documentIndex, m_pageIndex)->jobTicket);
    }
    if (m_ownMetadata) {
        m_metadata.reset();
        m_ownMetadata = false;
    }
}

void CPage::releaseContent() {
    CEDLLock lock(m_lock);
    releaseDOMContent();
    // The pixels are freed first, as others may still hold the raster. It comes from the source,
    // so it can go even if the DOM content is edited.
    if (m_raster)
        m_raster->releasePixels();
    m_raster.reset();
}

void CPage::releaseDOMContent() {
    CEDLLock lock(m_lock);
    // Without a source, or once edited, the content is the sole copy and has to stay.
    if (!m_source || m_edited)
        return;
    m_content.reset();
    if (!m_ownMetadata) // it holds the appearances of the page's annotations
        m_metadata.reset();
}

void CPage::releaseDOMContentUnlessBusy() {
    // Doesn't wait for a page that another thread is using; its content simply stays for now.
    if (const std::unique_lock lock(m_lock, std::try_to_lock); lock)
        CPage::releaseDOMContent();
}

// To be called when a record is handed to a holder that keeps it. The next change through
// getEditablePageLevelMetadata is then made to a copy.
void CPage::markMetadataShared() {
    CEDLLock lock(m_lock);
    m_metadataShared = true;
}

// For reading: the record may be the source's. Edited content takes precedence, so its size,
// boxes, rotation and ticket are taken over here when they differ, into a clone if the record
// isn't the page's own yet.
shared_ptr<CPageLevelMetadata> CPage::getPageLevelMetadata() {
    CEDLLock lock(m_lock);
    if (!m_metadata)
        m_metadata = sourceLocked().getPageLevelMetadata(m_documentIndex, m_pageIndex);
    if (!m_metadata)
        throwError(errUndefined);
    if (m_edited) {
        if (!m_content)
            throwError(errUndefined);
        if (!matches(*m_content, *m_metadata)) {
            if (!m_ownMetadata) {
                m_metadata = m_metadata->clone();
                m_ownMetadata = true;
            }
            takeOver(*m_content, *m_metadata);
        }
    }
    return m_metadata;
}

// The callback runs under the page's lock, so the record can't change through the page's methods
// on another thread meanwhile. It shouldn't keep the reference.
void CPage::readMetadata(const std::function<void(const CPageLevelMetadata&)>& read) {
    CEDLLock lock(m_lock);
    read(*getPageLevelMetadata());
}

shared_ptr<CPageLevelMetadata> CPage::getEditablePageLevelMetadata() {
    CEDLLock lock(m_lock);
    if (!m_ownMetadata || m_metadataShared) {
        // Starts from getPageLevelMetadata, so the copy includes what was changed in the content.
        m_metadata = getPageLevelMetadata()->clone();
        m_ownMetadata = true;
        m_metadataShared = false;
        // Record and content have to name the same ticket object, or the next comparison in
        // matches would see a difference.
        if (m_edited) // The ticket of edited content is the one that counts.
            m_content->setJobTicket(m_metadata->jobTicket);
    }
    return m_metadata;
}

bool CPage::hasOwnMetadata() {
    CEDLLock lock(m_lock);
    return m_ownMetadata;
}

CPageBoxes CPage::getPageBoxes() {
    CEDLLock lock(m_lock);
    // Asks the source for the boxes alone, so no record has to be loaded for them.
    return m_metadata ? m_metadata->boxes : sourceLocked().getPageBoxes(m_documentIndex, m_pageIndex);
}

shared_ptr<IPDFFarReference> CPage::getObjectStoreRoot() { return getObjectStore()->getRootReference(); }

uint32_t CPage::getDocumentIndex() {
    CEDLLock lock(m_lock);
    // Called for its check: a page without a source has no index and throws.
    sourceLocked();
    return m_documentIndex;
}

uint32_t CPage::getPageIndex() {
    CEDLLock lock(m_lock);
    sourceLocked();
    return m_pageIndex;
}

shared_ptr<ISource> CPage::getSource() {
    CEDLLock lock(m_lock);
    return m_source;
}

uint64_t CPage::getSourceSerial() {
    CEDLLock lock(m_lock);
    return m_source ? m_source->getSerial() : 0;
}

std::optional<eFormat> CPage::getSourceFormat() {
    CEDLLock lock(m_lock);
    return m_source ? std::optional(m_source->getFormat()) : std::nullopt;
}

std::vector<uint64_t> CPage::getDOMids() {
    CEDLLock lock(m_lock);
    // Unedited pages have the list in their record. Otherwise the ids are collected from the
    // nodes' user data, and nodes with 0 are left out.
    if (!m_edited && m_source)
        return getPageLevelMetadata()->domIds;
    std::vector<uint64_t> ids;
    if (m_content) {
        m_content->walkTree(
            [&ids](const shared_ptr<IDOMNode>& node) {
                if (node->getUserData())
                    ids.push_back(node->getUserData());
                return true;
            },
            false, false);
    }
    return ids;
}

shared_ptr<IDOMFont> CPage::loadFont(const CPDFFarReference& font) {
    CEDLLock lock(m_lock);
    // Both ids have to be the source's serial. A reference that belongs to another file or was
    // allocated elsewhere gives null, as its number could mean a different object here.
    const bool isInFile =
        m_source && font.sourceId == int64_t(m_source->getSerial()) && font.allocatorId == font.sourceId;
    return isInFile ? m_source->loadFont(font.reference) : nullptr;
}

std::vector<shared_ptr<IAnnotation>> CPage::getAnnotations() {
    CEDLLock lock(m_lock);
    // From cheap to costly: the source may rule annotations out, then the record is read, and just
    // a page that has some gets its own copy.
    if (!m_metadata && m_source && !m_source->mayHaveAnnotations(m_documentIndex, m_pageIndex))
        return {};
    // Most pages have none, and need no copy of the record for that.
    if (!m_ownMetadata && getPageLevelMetadata()->annotations.empty())
        return {};
    return getEditablePageLevelMetadata()->annotations;
}

std::vector<shared_ptr<IAnnotation>> CPage::getPrintingAnnotations() {
    CEDLLock lock(m_lock);
    std::vector<shared_ptr<IAnnotation>> annotations;
    CAnnotationCursor cursor;
    // Collects the portions until the cursor has no list left. The first call is made in any case,
    // as the cursor starts empty.
    do
        std::ranges::move(getPrintingAnnotations(cursor), std::back_inserter(annotations));
    while (cursor.list);
    return annotations;
}

std::vector<shared_ptr<IAnnotation>> CPage::getPrintingAnnotations(CAnnotationCursor& cursor) {
    CEDLLock lock(m_lock);
    // Another thread may edit the page between two portions. All come from where the first did.
    if (m_source && (cursor.list || !m_ownMetadata))
        return m_source->getPrintingAnnotations(m_documentIndex, m_pageIndex, cursor);
    // The page's own annotations come in one portion. The cursor stays without a list, which ends
    // the caller's loop.
    return getPageLevelMetadata()->clonePrintingAnnotations();
}

std::vector<shared_ptr<ITextRun>> CPage::getTextRuns() {
    CEDLLock lock(m_lock);
    // Has to be noted before getContent loads the content. A page that had none is left without it
    // again.
    const bool held = bool(m_content);
    std::vector<shared_ptr<ITextRun>> runs = extractTextRuns(m_root.get(), getContent());
    if (!held)
        releaseContent();
    return runs;
}

void CPage::addAnnotation(const shared_ptr<IAnnotation>& annotation) {
    if (!annotation)
        throwError(errBadArguments);
    CEDLLock lock(m_lock);
    getEditablePageLevelMetadata()->annotations.push_back(annotation);
}

shared_ptr<IAnnotation> CPage::findAnnotation(const shared_ptr<IAnnotationReference>& reference) {
    CEDLLock lock(m_lock);
    const auto isWanted = [&](const shared_ptr<IAnnotation>& annotation) {
        const shared_ptr<IAnnotationReference> own = annotation->getReference();
        return own && own->equals(reference);
    };
    // Callers may change what they get, so it must not be the source's. Pages without it need no copy of their own.
    if (std::ranges::none_of(getPageLevelMetadata()->annotations, isWanted))
        throwError(errAnnotationNotFound);
    // Searched again, because the editable record may be a new copy with other annotation objects.
    // The reference identifies the annotation in both.
    return *std::ranges::find_if(getEditablePageLevelMetadata()->annotations, isWanted);
}

void CPage::removeAnnotation(const shared_ptr<IAnnotation>& annotation) {
    if (!annotation)
        throwError(errBadArguments);
    CEDLLock lock(m_lock);
    auto& annotations = getEditablePageLevelMetadata()->annotations;
    // Compares objects, not references, so the annotation has to be one that this page's own
    // record holds.
    const auto found = std::find(annotations.begin(), annotations.end(), annotation);
    if (found == annotations.end())
        throwError(errAnnotationNotFound);
    annotations.erase(found);
}

void CPage::removeAnnotationAt(uint32_t index) {
    CEDLLock lock(m_lock);
    auto& annotations = getEditablePageLevelMetadata()->annotations;
    if (index >= annotations.size())
        throwError(errIndex);
    annotations.erase(annotations.begin() + index);
}

void CPage::removeAllAnnotations() {
    CEDLLock lock(m_lock);
    getEditablePageLevelMetadata()->annotations.clear();
}

shared_ptr<IDOMCatalog> CPage::getCatalog() {
    CEDLLock lock(m_lock);
    if (!m_catalog)
        throwError(errUndefined);
    return m_catalog;
}

uint64_t CPage::getDOMid() {
    CEDLLock lock(m_lock);
    // Answers without loading the record, so the id can be had even if the rest of the page's
    // metadata can't.
    if (!m_metadata && m_source)
        return m_source->getPageId(m_documentIndex, m_pageIndex);
    return getPageLevelMetadata()->domId;
}

std::vector<shared_ptr<IOutputIntent>> CPage::getOutputIntents() {
    CEDLLock lock(m_lock);
    return getEditablePageLevelMetadata()->outputIntents;
}

shared_ptr<IDOMJobTk> CPage::getJobTicket() {
    CEDLLock lock(m_lock);
    // Not redundant: a record that is already the page's own is returned by the next call as it
    // is. This one first takes over a ticket that was changed in edited content.
    getPageLevelMetadata();
    return getEditablePageLevelMetadata()->jobTicket;
}

void CPage::setJobTicket(const shared_ptr<IDOMJobTk>& ticket) {
    CEDLLock lock(m_lock);
    getEditablePageLevelMetadata()->jobTicket = ticket;
    // Content that is there already wouldn't pass through getContent's update, so it gets the
    // ticket here.
    if (m_content)
        m_content->setJobTicket(ticket);
}

shared_ptr<IPageLabel> CPage::getPageLabel() {
    CEDLLock lock(m_lock);
    return getEditablePageLevelMetadata()->pageLabel;
}

void CPage::setPageLabel(const shared_ptr<IPageLabel>& label) {
    CEDLLock lock(m_lock);
    getEditablePageLevelMetadata()->pageLabel = label;
}

// Copies the content if there is some, and the record if it is the page's own or can't be read
// again. A page that still equals its source gets neither, and its copy asks the source when
// needed.
shared_ptr<IPage> CPage::clone() {
    CEDLLock lock(m_lock);
    if (!m_root)
        throwError(errUndefined);
    shared_ptr<CPage> copy(new CRCObjectSingle<CPage>);
    // The caches may be cleared before the copy knows that it is edited, and would take its content.
    CEDLLock copyLock(copy->m_lock);
    const auto content = m_content ? dynamicCast<IDOMFixedPage>(m_content->cloneTree(m_root.get())) : nullptr;
    if (m_content && !content)
        throwError(errUndefined);
    if (content && m_edited) // Its ticket still has the same settings as that of this page.
        content->setJobTicket(cloneJobTicket(content->getJobTicket(), m_root.get()));
    if (m_source) {
        // Registers the copy with the root, so the lock above has to be held until content and
        // edit mark are both set.
        copy->initFromSource(m_root, m_source, m_documentIndex, m_pageIndex);
        copy->m_content = content;
        copy->m_edited = m_edited && content;
    } else if (content) {
        copy->initWithContent(m_root, content);
    } else {
        copy->initBlank(m_root);
    }
    if (m_metadata && (!m_source || m_ownMetadata)) {
        // With content, edits in it are first taken over into the record. Without content that
        // call would throw for an edited page, so the record is copied as it is.
        copy->m_metadata = (content ? getPageLevelMetadata() : m_metadata)->clone();
        copy->m_ownMetadata = true;
    }
    return copy;
}

shared_ptr<IPDFObject> CPage::resolveObject(const shared_ptr<IPDFObject>& reference, shared_ptr<IPDFObjectStore>& store,
                                            const shared_ptr<IDocument>& fallback) {
    {
        CEDLLock lock(m_lock);
        // The output argument is set just when the page's own store has the object. This block
        // ends before the document is asked, which frees the page's lock.
        const shared_ptr<IPDFObjectStore> own = getObjectStore();
        if (own->hasObject(reference)) {
            store = own;
            return own->resolve(reference);
        }
    }
    // The document asks its pages: their locks come after its own.
    return fallback ? fallback->resolveObject(reference, store) : shared_ptr<IPDFObject>();
}

shared_ptr<IPDFObjectStore> CPage::getObjectStore() {
    CEDLLock lock(m_lock);
    // A reference into the record, so the store created below is kept there. Asking for it gives
    // the page its own record, even if nothing is added.
    shared_ptr<IPDFObjectStore>& store = getEditablePageLevelMetadata()->objectStore;
    if (!store)
        store = IPDFObjectStore::createWithRoot(m_root.get());
    return store;
}

// Finds the layers an annotation depends on. Details that belong to the given document are looked
// up there. Others are tried against the layers of the document the page came from, and returned
// unbound if those don't know them either. No details, or removed layers, give null.
shared_ptr<IOptionalContentDetails> getLayersOf(IAnnotation& annotation, IPage& page,
                                                const shared_ptr<IOptionalContent>& document) {
    const shared_ptr<IOptionalContentDetails> details = annotation.getOptionalContentDetails(nullptr);
    const eLayerOrigin origin = details ? getOriginOf(*details, document) : eLayerOrigin::removed;
    if (origin == eLayerOrigin::removed)
        return nullptr;
    if (origin == eLayerOrigin::document)
        return annotation.getOptionalContentDetails(document.get());
    auto* own = dynamic_cast<CPage*>(&page);
    const auto source = own ? own->getPageLevelMetadata()->sourceDocument : nullptr;
    const shared_ptr<IOptionalContent> layers = source ? source->optionalContent : nullptr;
    const bool isKnown = getOriginOf(*details, layers) == eLayerOrigin::document;
    return isKnown ? annotation.getOptionalContentDetails(layers.get()) : details;
}

} // namespace DrunVexa
