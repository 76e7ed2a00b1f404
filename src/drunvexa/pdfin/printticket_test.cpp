/*
 * Opens small files and checks what the engine makes of their catalog and metadata: the print
 * ticket from the viewer preferences, and the core properties from the information dictionary and
 * the XMP packet together.
 */
#include "drunvexa/pdfin/pdftest.h"

#include "dom/jobs/domjobtk.h"
#include "dom/documents/dommetadata.h"

using namespace DIZ;
using namespace DrunVexa;
using namespace DrunVexa::pdftest;

namespace {

using PDFMetadata = PDFFileTest;

TEST_F(PDFMetadata, viewerPreferencesBecomeAPrintTicket) {
    const auto ticketOf = [&](const CEDLString& preferences) {
        open(with(onePage, {{1, "<< /Type /Catalog /Pages 2 0 R /ViewerPreferences <<" + preferences + ">> >>"}}));
        return m_assembly->getJobTicket();
    };
    // Simplex asks for nothing that the ticket would carry, so there is no ticket at all.
    EXPECT_FALSE(ticketOf("/Duplex /Simplex /FitWindow true"));
    const shared_ptr<IDOMJobTkContent> content = ticketOf("/NumCopies 3 /Duplex /DuplexFlipShortEdge")->getContent();
    const auto copies =
        content->findChild(IDOMJobTkNode::eKindParameterInit, u"JobCopiesAllDocuments", printSchemaKeywords);
    // The next line reads the value through this node.
    ASSERT_TRUE(copies);
    EXPECT_EQ(copies->getValue()->getValue().getInt(), 3);
    EXPECT_TRUE(content->findChild(IDOMJobTkNode::eKindOption, u"TwoSidedShortEdge", printSchemaKeywords));
}

TEST_F(PDFMetadata, thePacketAddsToTheInformationUnlessItIsBad) {
    const CEDLString packet =
        "<rdf:RDF xmlns:rdf='http://www.w3.org/1999/02/22-rdf-syntax-ns#'><rdf:Description dc:title='Packet' "
        "dc:creator='Me' id:part='2' id:conformance='B' xmlns:dc='http://purl.org/dc/elements/1.1/' "
        "xmlns:id='http://www.aiim.org/pdfa/ns/id/'/></rdf:RDF>";
    // The same packet whole, cut off, falsely declared as compressed, and with a filter that isn't
    // a name. The cut at 150 comes after the author but within the tag, so even what could already
    // be read must not be used.
    const struct {
        CEDLString object;
        const char16_t *author, *standard;
    } cases[] = {{stream(packet), u"Me", u"PDF/A-2B"},
                 {stream(packet.substr(0, 150)), u"", u""},
                 {stream(packet, "/Filter /FlateDecode"), u"", u""},
                 {stream(packet, "/Filter 7"), u"", u""}};
    for (const auto& c : cases) {
        open(with(onePage, {{1, "<< /Type /Catalog /Pages 2 0 R /Metadata 5 0 R >>"}, {5, c.object}}),
             "/Info << /Title (Info) >>");
        const auto get = [&](IDOMMetadata::eCategory category, const char* key) {
            // Starts afresh for each key, so one that isn't found gives an empty text.
            PValue value;
            m_assembly->getCoreProperties()->getValue(category, key, value);
            return value.getWideString();
        };
        // Part 2 and conformance B together make "PDF/A-2B".
        EXPECT_EQ(get(IDOMMetadata::ePDFVersion, "Standard"), c.standard);
        EXPECT_EQ(get(IDOMMetadata::ePDFInformation, "Author"), c.author);
        // The title of the information dictionary wins over the packet's "Packet", and it stays
        // when the packet is bad.
        EXPECT_EQ(get(IDOMMetadata::ePDFInformation, "Title"), u"Info");
    }
}

} // namespace
