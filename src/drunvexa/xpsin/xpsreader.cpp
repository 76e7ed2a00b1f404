/*
 * Builds the sequence, documents and pages of the page model from the parts of an XPS package. The
 * job tree gives the names of the parts, the provider opens them, and the shared resource and link
 * tables go to the parsing functions through a processor. Damage to what a reader can do without,
 * such as a ticket, thumbnail or outline, is caught by `attempt` and reported as a loss, while a
 * faulty page or document throws. Tickets come before whatever depends on them, since a page's
 * blending space is looked up in its own ticket and then in its document's.
 */
#include "drunvexa/xpsin/xpsreader.h"

#include "drunvexa/xpsin/annotations.h"
#include "drunvexa/xpsin/documentparts.h"
#include "drunvexa/xpsin/fixedpage.h"
#include "drunvexa/xpsin/xpsinfilter.h"

#include "controller/attempt.h"
#include "controller/messages/litemessage.h"
#include "dom/domproperties.h"
#include "dom/paint/dombrush.h"
#include "dom/paint/domcolorspace.h"
#include "dom/documents/domdocument.h"
#include "dom/geometry/domgeometry.h"
#include "dom/nodes/domgroup.h"
#include "dom/resources/domimage.h"
#include "dom/jobs/domjobtkreader.h"
#include "dom/documents/domoutline.h"
#include "dom/nodes/dompage.h"
#include "dom/documents/domtarget.h"

namespace DIZ {

namespace {

constexpr CLossKind lossAnnotations{"document has faulty annotations, which were left out",
                                    "documents have faulty annotations, which were left out"};
constexpr CLossKind lossTicket{"print ticket is damaged and was left out",
                               "print tickets are damaged and were left out"};
constexpr CLossKind lossThumbnail{"thumbnail is damaged and was left out", "thumbnails are damaged and were left out"};

// A page blends in sRGB unless its ticket, or one above it, asks for scRGB.
shared_ptr<IDOMTransparencyGroup> makePageGroup(IEDLClassFactory* factory, const IDOMJobTk& ticket,
                                                const shared_ptr<IDOMJobTk>& documentTicket) {
    const auto findFeature = [](const IDOMJobTk& in) {
        return in.findNodeByName(IDOMJobTkNode::eKindFeature, u"PageBlendColorSpace", printSchemaKeywords);
    };
    shared_ptr<IDOMJobTkNode> feature = findFeature(ticket);
    // The nearest ticket that names the feature decides alone. If the page's ticket has it with
    // another option than scRGB, the page blends in sRGB even where the document's ticket asks for
    // scRGB.
    if (!feature && documentTicket)
        feature = findFeature(*documentTicket);
    IDOMTransparencyGroup::Data group;
    // In an isolated group the objects blend with each other, not with what lies beneath the page.
    group.isolated = true;
    if (feature && feature->findChild(IDOMJobTkNode::eKindOption, u"scRGB", printSchemaKeywords))
        group.colorSpace = IDOMColorSpacescRGB::create(factory);
    else
        group.colorSpace = IDOMColorSpacesRGB::create(factory);
    return makeObject<IDOMTransparencyGroup>(factory, classid::CDOMTransparencyGroup, &group);
}

} // namespace

// Members are initialized in the order of their declaration, not of this list. The factory and the
// tree must stay declared before `m_links`, which is built from both.
CXPSReader::CXPSReader(const shared_ptr<ISession>& session, const shared_ptr<IXPSDocProvider>& provider,
                       const shared_ptr<IDOMCatalog>& catalog, bool openXps, const std::optional<XPSPageRange>& range)
    : m_session(session), m_provider(provider), m_factory(session->getFactory()), m_tree(*provider, openXps, range),
      m_resources(session, *provider), m_links(m_factory, catalog, *provider, m_tree) {}

// An empty name, as a relationship that isn't there leaves it, gives a part without a stream.
// Callers can thus test the result in the same way as for a part that the package lacks.
CXPSInputPart CXPSReader::getOptionalPart(const CEDLString& name) {
    return name.empty() ? CXPSInputPart() : m_provider->getPart(name);
}

// Shared by all who name the same part. Null when the part is absent or sets nothing.
shared_ptr<IDOMJobTkContent> CXPSReader::getTicketContent(const CEDLString& partName, IDOMJobTkContent::eLevel level) {
    // Set inside an `attempt` below, so it stays null if reading throws.
    shared_ptr<IRCObject> ticket;
    const auto read = [&](const CXPSInputPart& part) -> shared_ptr<IRCObject> {
        const auto content = makeObject<IDOMJobTkContent>(m_factory, classid::CDOMJobTkContent);
        content->setLevel(level);
        bool isTicket = false;
        // If parsing throws, the assignment never happens and `isTicket` stays false, so a damaged
        // ticket becomes null here and is reported. One that parses but sets nothing becomes null
        // as well, without a report.
        if (!attempt([&] { isTicket = readPrintTicket(*content, part.stream, part.name) && content->isValid(); }))
            reportLoss(lossTicket, part.name);
        return isTicket ? content : nullptr;
    };
    // This second `attempt` catches what `getParsed` throws outside the callback, before there is
    // a ticket to parse.
    if (!partName.empty() && !attempt([&] { ticket = m_resources.getParsed(partName, read); }))
        reportLoss(lossTicket, partName);
    return dynamicCast<IDOMJobTkContent>(ticket);
}

// Every owner gets a ticket, if only an empty one. The session's subscribers are shown a copy, which takes its place
// if they mark it as modified.
void CXPSReader::processJobTicket(const CEDLString& partName, IDOMJobTkContent::eLevel level, IDOMJobTkOwner& owner) {
    constexpr uint32_t ticketMessage = 9;
    // May be the same object that other pages or documents hold, so it must not be changed in
    // place.
    shared_ptr<IDOMJobTkContent> content = getTicketContent(partName, level);
    const shared_ptr<CLiteMessageHandler> messages = m_session->getLiteMessageHandler();
    if (messages && messages->hasSubscribers(ticketMessage)) {
        // Without content the subscribers still get the message, but with a null ticket.
        const auto copy = content ? dynamicCast<IDOMJobTkContent>(content->cloneTree(m_factory)) : nullptr;
        CEDLConsumerEventJobTkProcessMessageClassParams params;
        params.jobTicket = copy;
        messages->postMessage(messages->createMessage(ticketMessage, &params));
        // The flag is tested as soon as `postMessage` returns, so a change that a subscriber makes
        // later has no effect. An unmodified copy is dropped, and the owner goes on sharing the
        // original. The flag is cleared so that the adopted copy doesn't count as changed again.
        if (copy && copy->isModified()) {
            copy->setModified(false);
            content = copy;
        }
    }
    // Made even if `content` is null: `readPage` dereferences the page's ticket without a test.
    const auto ticket = makeObject<IDOMJobTk>(m_factory, classid::CDOMJobTk);
    ticket->setContent(content);
    owner.setJobTicket(ticket);
}

shared_ptr<IDOMImage> CXPSReader::readThumbnail(const CEDLString& partName) {
    shared_ptr<IDOMImage> thumbnail;
    // Null also results from an error, but that alone is reported.
    if (!partName.empty() && !attempt([&] { thumbnail = m_resources.getThumbnail(partName); }))
        reportLoss(lossThumbnail, partName);
    return thumbnail;
}

shared_ptr<IDOMDocumentSequence> CXPSReader::readSequence(uint32_t documentCount) {
    const XPSRelatedParts& package = m_tree.getPackage();
    m_tree.getDocumentName(0); // a sequence that is missing or faulty is an error of the whole package
    IDOMDocumentSequence::Data data;
    data.documentCount = documentCount;
    // If this throws, `data.metadata` keeps its default and the sequence is made without it.
    const bool hasSoundProperties = attempt([&] {
        if (const CXPSInputPart part = getOptionalPart(package.coreProperties))
            data.metadata = readCoreProperties(m_factory, part);
    });
    if (!hasSoundProperties)
        reportLoss({"The document's metadata is damaged and was left out", nullptr});
    // Must be set before `makeObject`, which takes `data` as it is at that moment.
    data.thumbnail = readThumbnail(package.thumbnail);
    const auto sequence = makeObject<IDOMDocumentSequence>(m_factory, classid::CDOMDocumentSequence, &data);
    sequence->setProperty(xpsIsOpenXpsKey, PValue(m_tree.isOpenXps()));
    // The job's ticket hangs on the start part, whereas the core properties and the thumbnail
    // above hang on the package itself.
    const XPSRelatedParts related = m_tree.readRelatedParts(package.startPart, ePartFixedDocumentSequence);
    processJobTicket(related.printTicket, IDOMJobTkContent::eLevelJob, *sequence);
    return sequence;
}

shared_ptr<IDOMFixedDocument> CXPSReader::readDocument(uint32_t document, bool withAnnotationsPart) {
    // `value()` throws if there is no such document, so callers ask the tree first.
    const CEDLString name = m_tree.getDocumentName(document).value();
    m_tree.getPage(document, 0); // the same holds for a document
    const XPSRelatedParts related = m_tree.readRelatedParts(name, ePartFixedDocument);
    const auto result = makeObject<IDOMFixedDocument>(m_factory, classid::CDOMFixedDocument);
    processJobTicket(related.printTicket, IDOMJobTkContent::eLevelDocument, *result);
    const bool hasSoundOutline = attempt([&] {
        const CXPSInputPart part = getOptionalPart(related.documentStructure);
        // Leaving the lambda here counts as success, so a document without an outline reports no
        // loss.
        if (!part)
            return;
        CXPSProcessor processor(getServices(), name);
        if (const shared_ptr<IDOMOutline> outline = readOutline(processor, part))
            result->setOutline(outline);
    });
    if (!hasSoundOutline)
        reportLoss({"The document's outline is damaged and was left out", nullptr});
    // Without the request the name is empty, so the part has no stream and the property isn't set.
    // The cast makes the value hold the stream as a general object.
    if (const CXPSInputPart part = getOptionalPart(withAnnotationsPart ? related.annotations : ""))
        result->setProperty("MSAnnotation", PValue(shared_ptr<IEDLObject>(part.stream)));
    const bool hasSoundAnnotations = attempt([&] {
        if (const CXPSInputPart part = getOptionalPart(related.ownAnnotations))
            result->setProperty(nodekey::pdfMetadata, PValue(readOwnAnnotations(document, part)));
    });
    if (!hasSoundAnnotations)
        reportLoss(lossAnnotations);
    return result;
}

shared_ptr<IEDLObject> CXPSReader::readOwnAnnotations(uint32_t document, const CXPSInputPart& part) {
    const CEDLString documentName = m_tree.getDocumentName(document).value();
    CXPSProcessor processor(getServices(), documentName);
    XPSAnnotations annotations = readAnnotationsPart(processor, *m_provider, part);
    // The callback turns a page number from the annotations part, which counts from 1, into the
    // page's index among those kept and its size. Number 3 asks the tree for page 2. Number 0
    // would become 4294967295, far beyond the pages of any document.
    linkAnnotations(annotations, [&](int32_t number) {
        std::optional<XPSPagePlace> place;
        // A page that can't be read leaves `place` empty, and the failure isn't reported here.
        if (const std::optional<uint32_t> index = m_tree.findKeptPage(document, uint32_t(number - 1)))
            attempt([&] {
                // The header is enough for the width and height, so the content of the page isn't
                // asked for.
                CXPSProcessor pageProcessor(getServices(), documentName);
                const shared_ptr<IDOMFixedPage> header =
                    readFixedPage(pageProcessor, getPagePart(document, *index), true);
                place = {*index, header->getWidth(), header->getHeight()};
            });
        return place;
    });
    return annotations.storage;
}

CEDLVector<DOMid> CXPSReader::getLinkTargets(uint32_t document, uint32_t page) {
    const CEDLString documentName = m_tree.getDocumentName(document).value();
    const CXPSJobTree::Page reference = m_tree.getPage(document, page).value();
    CEDLVector<DOMid> ids;
    // The identifiers come in the order of the names. `reference` is a copy, so the loop doesn't
    // depend on the tree's own storage.
    for (const CEDLString& name : reference.linkTargets)
        ids.push_back(m_links.registerName(documentName, name));
    return ids;
}

CXPSInputPart CXPSReader::getPagePart(uint32_t document, uint32_t page) {
    const CEDLString name = m_tree.getPage(document, page).value().name;
    CXPSInputPart part = m_provider->getPart(name);
    // Unlike the optional parts, a page has no substitute. Absence is tested first, so that a
    // missing page isn't reported as one of the wrong type.
    if (!part)
        throwError(errPart, name);
    if (part.type != ePartFixedPage)
        throwError(errContentType, name);
    return part;
}

// The size that the archive declares, not a count of bytes read.
uint64_t CXPSReader::getPageSize(uint32_t document, uint32_t page) { return getPagePart(document, page).size; }

shared_ptr<IDOMFixedPage> CXPSReader::readPage(const IDOMFixedDocument& parent, uint32_t document, uint32_t page,
                                               bool headerOnly, bool processAnnotations) {
    const CXPSInputPart part = getPagePart(document, page);
    CXPSProcessor processor(getServices(), m_tree.getDocumentName(document).value());
    processor.processAnnotations = processAnnotations;
    const shared_ptr<IDOMFixedPage> result = readFixedPage(processor, part, headerOnly, m_provider->isDamaged());

    // Done for a header too, so links can find their targets before the content is read.
    for (const DOMid id : getLinkTargets(document, page))
        result->getPageLinkManager()->addLink(id);
    const XPSRelatedParts related = m_tree.readRelatedParts(part.name, ePartFixedPage);
    if (const shared_ptr<IDOMImage> thumbnail = readThumbnail(related.thumbnail))
        result->setThumbnail(thumbnail);
    // Must precede the page group, which looks into this ticket and so also sees what a subscriber
    // has changed in it. The parent's ticket may be null.
    processJobTicket(related.printTicket, IDOMJobTkContent::eLevelPage, *result);
    result->setPageGroup(makePageGroup(m_factory, *result->getJobTicket(), parent.getJobTicket()));
    return result;
}

} // namespace DIZ
