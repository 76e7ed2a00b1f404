/*
 * Turns what a job header and a page's settings say into the metadata and print tickets of the
 * document model. The make functions read settings from the PJL parser or take them as arguments,
 * and use a local writer to build the ticket nodes. Page metadata is made in full once, can be
 * carried over to following pages by makeMetadataOfNextPage(), and reaches the page itself through
 * applyPageMetadata().
 */
#include "drunvexa/printjob/tickets.h"

#include "drunvexa/printjob/pjlparser.h"

#include "drunvexa/doclevelmetadata.h"
#include "drunvexa/stringconversion.h"

#include "controller/text/textencoding.h"
#include "controller/uniqueid.h"
#include "dom/domclassid.h"
#include "dom/jobs/domjobtk.h"
#include "dom/nodes/dompage.h"
#include "dom/domproperties.h"

using namespace DIZ;

namespace DrunVexa {

namespace {

constexpr const char* ownTicketNamespace = "urn:vexa:printschema";

// Writes a ticket. Its content stands in the order of the calls.
class CTicketWriter {
public:
    // Only page tickets declare the own namespace. In a ticket of another level m_own stays null,
    // so names made with CTicketName::own() belong in page tickets only.
    CTicketWriter(IEDLClassFactory* factory, IDOMJobTkContent::eLevel level)
        : m_factory(factory), m_ticket(createJobTicket(factory, level)), m_content(m_ticket->getContent()) {
        m_keywords = m_content->findNamespaceByPrefix("psk");
        if (level == IDOMJobTkContent::eLevelPage)
            m_own = m_content->declareNamespace("vexa", ownTicketNamespace);
    }

    void addParameter(const CTicketName& name, int32_t value) {
        m_content->setParameterInit(qualify(name).ns, name.name, PValue(value));
    }

    void addFeature(const CTicketFeature& feature) {
        // A feature whose option has no name is left out of the ticket altogether.
        if (qualify(feature.option).localName.empty())
            return;
        m_content->selectFeatureOption(qualify(feature.name).ns, feature.name.name, qualify(feature.option));
        if (!feature.feedFace)
            return;
        // The option node exists only since the call above selected it, so this lookup can't come
        // earlier. The face becomes a FeedFace property below the option, with a qualified name as
        // its value.
        const auto option = m_content->findChild(IDOMJobTkNode::eKindOption, qualify(feature.option));
        const QName face = qualify(*feature.feedFace);
        appendValue(*appendNode(*option, IDOMJobTkNode::eKindScoredProperty, CTicketName::keyword("FeedFace")),
                    PValue(CNamedObject{face.ns, face.localName}));
    }

    const shared_ptr<IDOMJobTk>& getTicket() const { return m_ticket; }

private:
    QName qualify(const CTicketName& name) const {
        return {name.isOwn ? m_own : m_keywords, dizUtf8ToWideString(name.name)};
    }
    shared_ptr<IDOMNode> appendNode(IDOMNode& parent, IDOMJobTkNode::eKind kind, const CTicketName& name) {
        IDOMJobTkNode::Data data;
        data.kind = kind;
        data.name = qualify(name);
        const auto node = createFromRecord<IDOMJobTkNode>(m_factory, classid::CDOMJobTkNode, data);
        parent.appendChild(node);
        return node;
    }
    void appendValue(IDOMNode& parent, const PValue& value) {
        IDOMJobTkValue::Data data;
        data.value = value;
        parent.appendChild(createFromRecord<IDOMJobTkValue>(m_factory, classid::CDOMJobTkValue, data));
    }

    IEDLClassFactory* m_factory;
    // The constructor gets the content from the ticket, so m_ticket must stay declared before
    // m_content.
    shared_ptr<IDOMJobTk> m_ticket;
    shared_ptr<IDOMJobTkContent> m_content;
    shared_ptr<IEDLNamespace> m_keywords, m_own;
};

CTicketName getTwoSidedOption(bool shortEdge) {
    return CTicketName::keyword(shortEdge ? "TwoSidedShortEdge" : "TwoSidedLongEdge");
}

} // namespace

// Each text is stored twice, as PDF information and as a core property. A setting that the job
// lacks leaves both keys unset.
shared_ptr<IDOMMetadata> makeJobMetadata(const shared_ptr<IDrunVexa>& root, const CPjlParser& pjl) {
    const auto metadata = createInstance<IDOMMetadata>(root.get(), classid::CDOMMetadata);
    if (!metadata)
        throwError(errOutOfMemory);
    const auto set = [&](const std::optional<CEDLString>& text, const char* informationKey, const char* coreKey) {
        if (!text)
            return;
        // Printer drivers write names in UTF-8 or in the code page of Windows.
        const PValue value(EncodedStringToU16String(*text, eEncodingWindows1252));
        metadata->setValue(IDOMMetadata::ePDFInformation, informationKey, value);
        metadata->setValue(IDOMMetadata::eCoreProperties, coreKey, value);
    };
    // The name in a JOB statement wins over the JOBNAME setting, which is used only if that name
    // is empty.
    const CEDLString& jobName = pjl.getJobName();
    set(jobName.empty() ? pjl.getSetting("JOBNAME") : jobName, "Title", "title");
    set(pjl.getSetting("USERNAME"), "Author", "lastModifiedBy");
    return metadata;
}

// Returns null unless DUPLEX is ON, so a simplex job has no document ticket. A binding other than
// SHORTEDGE, or none, means the long edge.
shared_ptr<IDOMJobTk> makeDuplexTicket(const shared_ptr<IDrunVexa>& root, const CPjlParser& pjl) {
    if (!pjl.isSetTo("DUPLEX", "ON"))
        return nullptr;
    CTicketWriter writer(root.get(), IDOMJobTkContent::eLevelDocument);
    writer.addFeature({CTicketName::keyword("DocumentDuplex"), getTwoSidedOption(pjl.isSetTo("BINDING", "SHORTEDGE"))});
    return writer.getTicket();
}

shared_ptr<CDocumentLevelMetadata> makeJobDocumentMetadata(const shared_ptr<IDrunVexa>& root, const CPjlParser& pjl) {
    const shared_ptr<CDocumentLevelMetadata> metadata = CDocumentLevelMetadata::create(root);
    metadata->jobTicket = makeDuplexTicket(root, pjl);
    return metadata;
}

// The feature's name is in the own namespace, but its options are standard keywords. Without
// duplex, shortEdge has no effect.
CTicketFeature makePageDuplexFeature(bool duplex, bool shortEdge) {
    return {CTicketName::own("PageDuplex"), duplex ? getTwoSidedOption(shortEdge) : CTicketName::keyword("OneSided")};
}

shared_ptr<CPageLevelMetadata> makeJobPageMetadata(const shared_ptr<IDrunVexa>& root, double width, double height,
                                                   int32_t copies, const std::vector<CTicketFeature>& features) {
    const shared_ptr<CPageLevelMetadata> metadata = CPageLevelMetadata::create(root);
    // The media box is in points, while the sizes that come in and the crop box are in units of
    // 1/96 inch. A Letter page of 816 by 1056 units gets a media box of 612 by 792.
    metadata->boxes.mediaBox = {0, 0, width * 72 / 96, height * 72 / 96};
    metadata->boxes.cropBox = {0, 0, width, height};
    metadata->domId = dizNewUniqueID();
    CTicketWriter writer(root.get(), IDOMJobTkContent::eLevelPage);
    // PageCopies comes first in the ticket, then the features in the order of the vector.
    writer.addParameter(CTicketName::keyword("PageCopies"), copies);
    for (const CTicketFeature& feature : features)
        writer.addFeature(feature);
    metadata->jobTicket = writer.getTicket();
    return metadata;
}

shared_ptr<CPageLevelMetadata> makeMetadataOfNextPage(const shared_ptr<IDrunVexa>& root,
                                                      const CPageLevelMetadata& previous) {
    const shared_ptr<CPageLevelMetadata> metadata = CPageLevelMetadata::create(root);
    metadata->boxes = previous.boxes;
    // Boxes and ticket carry over, but the page needs an ID of its own.
    metadata->domId = dizNewUniqueID();
    metadata->jobTicket = previous.jobTicket;
    return metadata;
}

void applyPageMetadata(const shared_ptr<IDrunVexa>& root, const CPageLevelMetadata& metadata, IDOMFixedPage& page) {
    page.setCropBox(metadata.boxes.cropBox);
    page.setProperty(nodekey::rotate, PValue(metadata.boxes.rotate));
    // Consecutive pages can share one ticket through makeMetadataOfNextPage(). Each page gets a
    // clone, so that a change to one page's ticket doesn't reach the others.
    page.setJobTicket(cloneJobTicket(metadata.jobTicket, root.get()));
}

} // namespace DrunVexa
