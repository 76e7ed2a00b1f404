/*
 * Tests the XMP packets from outside, through IXmp and createMetadataWithXmp. Small helpers put a
 * packet together from text, the fixture's read turns it into an IXmp, and its write serializes
 * that and parses the result once more. Most checks then search the written text for pieces of
 * XML, so they depend on the prefixes and the escaping that the writer chooses. The others compare
 * information entries, which createInfo supplies with fixed dates, so that a packet can be made
 * older or newer than they are.
 */
#include "dom/xmp/xmpschemas.h"
#include "dom/xmp/xmp.h"

#include "controller/losses.h"
#include "controller/streams/edlstream.h"
#include "controller/values/edltime.h"
#include "controller/values/pvalue.h"
#include "controller/session.h"
#include "controller/text/textencoding.h"
#include "dom/domclassid.h"
#include "dom/documents/dommetadata.h"
#include "dom/domtest.h"

using namespace DIZ;

namespace {

// Bits 20 to 27 are 0x41 or 0x58, the letters 'A' and 'X', and the four bits below are the part.
// So 0x4126217 is part 2 of PDF/A, and 0x5840016 is part 4 of PDF/X.
constexpr uint32_t pdfA1b = 0x4116214, pdfA2b = 0x4126217, pdfX1a = 0x5816114, pdfX4 = 0x5840016;

// The result begins with a space, so that several can follow a tag name directly.
CEDLString declare(const char* prefix, std::string_view uri) {
    return CEDLString(" xmlns:") + prefix + "=\"" + CEDLString(uri) + '"';
}

// The prefixes xap and mm differ on purpose from xmp and xmpMM, which the writer uses for the same
// namespaces. A test that finds xmp:Rating thus knows that the name went through the tree. The
// attributes land inside the start tag and must bring their own leading space.
CEDLString rdfOf(const CEDLString& properties, const CEDLString& attributes = {}) {
    return "<rdf:RDF" + declare("rdf", xmpns::rdf) + declare("dc", xmpns::dc) + declare("xap", xmpns::xmp) +
           declare("pdf", xmpns::pdf) + declare("mm", xmpns::xmpMM) + declare("my", "urn:mine") +
           "><rdf:Description rdf:about=''" + attributes + ">" + properties + "</rdf:Description></rdf:RDF>";
}

CEDLString packetOf(const CEDLString& properties, const CEDLString& attributes = {}) {
    return "<x:xmpmeta" + declare("x", xmpns::wrapper) + ">" + rdfOf(properties, attributes) + "</x:xmpmeta>";
}

// The search goes on one character after each match, so overlapping matches count too. With
// "<rdf:Bag" only start tags are found, as an end tag has a slash after the bracket.
size_t countOf(const CEDLString& text, const char* part) {
    size_t count = 0;
    for (size_t at = text.find(part); at != text.npos; at = text.find(part, at + 1))
        ++count;
    return count;
}

bool has(const CEDLString& text, const char* part) { return countOf(text, part) > 0; }

class Xmp : public DOMTest {
protected:
    // The member session is initialized before this body runs, although it is declared at the end
    // of the class.
    Xmp() { session->setFactory(factory); }

    shared_ptr<IInputStream> streamOf(const CEDLString& text) {
        return IInputStream::createFromMemory(factory, text.data(), int64_t(text.size()), true, false);
    }
    shared_ptr<IXmp> read(const CEDLString& packet, uint32_t standard = 0, bool validate = false) {
        return IXmp::create(session, streamOf(packet), standard, validate);
    }
    // Whatever is written must be readable again.
    CEDLString write(const shared_ptr<IXmp>& xmp, uint32_t padding = 0) {
        CEDLString text;
        EXPECT_TRUE(IInputStream::readAllToString(xmp->serialize(padding), text));
        // The parser gets a fresh map, so the text has to declare each prefix that it uses.
        XMPPrefixes prefixes;
        EXPECT_NO_THROW(parseXMPPacket(streamOf(text), prefixes)) << text;
        return text;
    }
    // These four entries are the ones that syncFromInfo can't do without. Both dates share one
    // time object, 12:00:00 UTC, against which the tests set the dates of their packets.
    shared_ptr<IDOMMetadata> createInfo() {
        const auto info = createInstance<IDOMMetadata>(factory, classid::CDOMMetadata);
        const shared_ptr<IEDLTime> time = new CRCObjectSingle<IEDLTime>;
        time->fromISOString("2024-03-01T12:00:00Z");
        for (const char* key : {"CreationDate", "ModDate"})
            set(info, key, PValue(shared_ptr<IEDLObject>(time)));
        set(info, "Producer", PValue(u"Press"));
        set(info, "Creator", PValue(u"Pen"));
        return info;
    }
    static void set(const shared_ptr<IDOMMetadata>& info, const char* key, const PValue& value) {
        info->setValue(IDOMMetadata::ePDFInformation, key, value);
    }
    static PValue get(const shared_ptr<IDOMMetadata>& info, const char* key,
                      IDOMMetadata::eCategory category = IDOMMetadata::ePDFInformation) {
        // The value stays empty if there is no such entry, which the tests check with kind().
        PValue value;
        info->getValue(category, key, value);
        return value;
    }

    const shared_ptr<ISession> session = new CRCObjectSingle<CSession>;
};

TEST_F(Xmp, writesTheDefaultPacketWithItsPadding) {
    const CEDLString rdf = declare("rdf", xmpns::rdf);
    // An element declares the prefixes of its children even if an outer element has done so, hence
    // the repeated xmlns:rdf on dc:title and rdf:Alt. The comparison is exact, so any change to
    // indentation, order or declarations shows up here.
    const CEDLString tree = "<?xpacket begin=\"\xEF\xBB\xBF\" id=\"W5M0MpCehiHzreSzNTczkc9d\"?>\n"
                            "<x:xmpmeta x:xmptk=\"3.1-701\"" +
                            rdf + declare("x", xmpns::wrapper) +
                            ">\n"
                            "  <rdf:RDF" +
                            rdf +
                            ">\n"
                            "    <rdf:Description rdf:about=\"\"" +
                            declare("xmp", xmpns::xmp) +
                            ">\n"
                            "      <xmp:CreateDate></xmp:CreateDate>\n"
                            "      <xmp:CreatorTool></xmp:CreatorTool>\n"
                            "      <xmp:ModifyDate></xmp:ModifyDate>\n"
                            "    </rdf:Description>\n"
                            "    <rdf:Description rdf:about=\"\"" +
                            declare("dc", xmpns::dc) +
                            ">\n"
                            "      <dc:format>application/pdf</dc:format>\n"
                            "      <dc:title" +
                            rdf +
                            ">\n"
                            "        <rdf:Alt" +
                            rdf +
                            ">\n"
                            "          <rdf:li xml:lang=\"x-default\">Untitled</rdf:li>\n"
                            "        </rdf:Alt>\n"
                            "      </dc:title>\n"
                            "    </rdf:Description>\n"
                            "  </rdf:RDF>\n"
                            "</x:xmpmeta>\n";
    // Padding comes in whole lines of 80 spaces and a newline. Asking for 81 gives two of them,
    // 162 bytes in all.
    const CEDLString line = CEDLString(80, ' ') + '\n', end = "<?xpacket end=\"w\"?>\n";
    const shared_ptr<IXmp> xmp = IXmp::create(session, nullptr, 0, false);
    EXPECT_EQ(write(xmp), tree + end);
    EXPECT_EQ(write(xmp, 81), tree + line + line + end);
}

TEST_F(Xmp, packetsOfAnyShapeAreWrittenWellFormed) {
    // The cases cover a missing wrapper, the old wrapper name, zero bytes after the end,
    // properties written as attributes, escaping, prefixes bound to a second namespace, a prefix
    // declared on the property itself, and an old namespace of the PDF/A identification. A line
    // break in an attribute has to become &#xA;, since an XML parser would turn a plain one into a
    // space. In text it can stay.
    const struct {
        CEDLString packet;
        const char* written;
    } cases[] = {
        {rdfOf("<xap:Rating>3</xap:Rating>"), "<xmp:Rating>3<"},
        {"<x:xapmeta" + declare("x", xmpns::wrapper) + ">" + rdfOf("<my:a>1</my:a>") + "</x:xapmeta>", "<my:a>1<"},
        {packetOf("<my:a>1</my:a>") + CEDLString(9, '\0'), "<my:a>1<"},
        {packetOf("", " xap:Rating='3' xml:lang='de'"), "<xmp:Rating>3<"},
        {packetOf("<my:a my:b='&quot;&#10;'> &lt;&amp;'\n</my:a>"), "my:b=\"&quot;&#xA;\"> &lt;&amp;&apos;\n<"},
        {packetOf("<dc:a xmlns:dc='urn:other'>1</dc:a><dc:type>2</dc:type>"), "<ns000:a>1<"},
        {packetOf("<p:a xmlns:p='urn:1'/><p:b xmlns:p='urn:2'/>"), "<ns000:b>"},
        {packetOf("<my:a q:b='1' xmlns:q='urn:q'><my:c/></my:a>"), "xmlns:q=\"urn:q\""},
        {packetOf("<id:part xmlns:id='http://www.aiim.org/pdfa/ns/id.html'>1</id:part>"), "<pdfaid:part>1<"},
    };
    for (const auto& c : cases) {
        const CEDLString written = write(read(c.packet));
        EXPECT_PRED2(has, written, c.written);
        // What was written once must come out the same after another round, or packets would
        // change each time a document is saved.
        EXPECT_EQ(write(read(written)), written);
    }
}

TEST_F(Xmp, validationKeepsThePredefinedProperties) {
    // Names are compared with their case, so dc:type stays and dc:Type goes. In the pdf namespace
    // even a made-up name passes. The tempo property stays too, but loses its prefix d, as
    // validation forgets the prefixes of the packet.
    const CEDLString written = write(read(
        packetOf("<dc:type/><dc:Type/><my:a/><pdf:Any/><d:tempo xmlns:d='http://ns.adobe.com/xmp/1.0/DynamicMedia/'/>"),
        0, true));
    for (const char* kept : {"<dc:type>", "<pdf:Any>", "<ns000:tempo>"})
        EXPECT_PRED2(has, written, kept);
    for (const char* removed : {"dc:Type", "urn:mine"})
        EXPECT_FALSE(has(written, removed));
    // The only property goes, and the description that held it goes with it.
    EXPECT_FALSE(has(write(read(packetOf("<my:a/>"), 0, true)), "Description"));
}

TEST_F(Xmp, schemasDescribedInAttributesAreWrittenOut) {
    // The outer record has its namespace as an attribute of a description within the item, and the
    // inner one has its fields as attributes of the item itself. Both must become elements. Only
    // my:a is described, so my:b has to go.
    const CEDLString packet = packetOf("<my:a/><my:b/><e:schemas xmlns:e='http://www.aiim.org/pdfa/ns/extension/' "
                                       "xmlns:s='http://www.aiim.org/pdfa/ns/schema#' "
                                       "xmlns:p='http://www.aiim.org/pdfa/ns/property#'><rdf:Bag><rdf:li>"
                                       "<rdf:Description s:namespaceURI='urn:mine'><s:property><rdf:Seq><rdf:li "
                                       "p:name='a' p:valueType='Text'/></rdf:Seq>"
                                       "</s:property></rdf:Description></rdf:li></rdf:Bag></e:schemas>");
    const CEDLString written = write(read(packet, pdfA2b));
    for (const char* kept : {"<my:a>", "<pdfaSchema:namespaceURI>urn:mine<", "<pdfaProperty:valueType>Text<"})
        EXPECT_PRED2(has, written, kept);
    EXPECT_FALSE(has(written, "<my:b>"));
}

// Only a packet that is kept as it is may bring properties of its own.
TEST_F(Xmp, archivesHavePredefinedOrDescribedProperties) {
    // The schema describes my:a but not my:b, and the property of the pdfx namespace isn't
    // described either.
    const CEDLString packet = packetOf(
        "<pdf:Keywords/><pdf:Trapped/><xap:Rating/><my:a/><my:b/><x:Company xmlns:x='http://ns.adobe.com/pdfx/1.3/'/>"
        "<e:schemas xmlns:e='http://www.aiim.org/pdfa/ns/extension/' xmlns:s='http://www.aiim.org/pdfa/ns/schema#' "
        "xmlns:p='http://www.aiim.org/pdfa/ns/property#'><rdf:Bag><rdf:li><s:namespaceURI>urn:mine</s:namespaceURI>"
        "<s:property><rdf:Seq><rdf:li><p:name>a</p:name></rdf:li></rdf:Seq></s:property></rdf:li></rdf:Bag></"
        "e:schemas>");
    // Part 1 doesn't predefine xmp:Rating, but part 2 does. Without validation, the described my:a
    // and the schema itself stay as well. Without a standard or validation nothing is removed.
    const struct {
        uint32_t standard;
        bool validate;
        const char* kept;
    } cases[] = {
        {pdfA1b, true, "pdf:Keywords"},
        {pdfA2b, true, "pdf:Keywords xmp:Rating"},
        {pdfA2b, false, "pdf:Keywords xmp:Rating my:a pdfaExtension:schemas"},
        {0, false, "pdf:Keywords pdf:Trapped xmp:Rating my:a my:b pdfx:Company pdfaExtension:schemas"},
    };
    for (const auto& c : cases) {
        const CEDLString written = write(read(packet, c.standard, c.validate));
        CEDLString kept;
        // The names are gathered in the order of this list and not in that of the packet, so the
        // expected texts above must follow it.
        for (const char* property :
             {"pdf:Keywords", "pdf:Trapped", "xmp:Rating", "my:a", "my:b", "pdfx:Company", "pdfaExtension:schemas"})
            if (has(written, (CEDLString("<") + property).c_str()))
                kept += (kept.empty() ? "" : " ") + CEDLString(property);
        EXPECT_EQ(kept, c.kept);
    }
}

TEST_F(Xmp, schemasOfArchivesHaveOnlyTypesThatThePacketDescribes) {
    // The type Article is described nowhere, so property a leaves the schema, and then my:a leaves
    // the packet as undescribed. Property b has a known type behind its qualifying words, and the
    // type Part of property c is described under s:valueType.
    const CEDLString packet = packetOf(
        "<my:a/><my:b/><my:c/><e:schemas xmlns:e='http://www.aiim.org/pdfa/ns/extension/' "
        "xmlns:s='http://www.aiim.org/pdfa/ns/schema#' xmlns:p='http://www.aiim.org/pdfa/ns/property#' "
        "xmlns:t='http://www.aiim.org/pdfa/ns/type#'><rdf:Bag><rdf:li><s:namespaceURI>urn:mine</s:namespaceURI>"
        "<s:property><rdf:Seq><rdf:li><p:name>a</p:name><p:valueType>Seq Article</p:valueType></rdf:li>"
        "<rdf:li><p:name>b</p:name><p:valueType>open Choice of Text</p:valueType></rdf:li>"
        "<rdf:li><p:name>c</p:name><p:valueType>Bag Part</p:valueType></rdf:li></rdf:Seq></s:property>"
        "<s:valueType><rdf:Seq><rdf:li><t:type>Part</t:type></rdf:li></rdf:Seq></s:valueType>"
        "</rdf:li></rdf:Bag></e:schemas>");
    const CEDLString written = write(read(packet, pdfA2b));
    for (const char* kept : {"<my:b>", "<my:c>", "Bag Part"})
        EXPECT_PRED2(has, written, kept);
    for (const char* removed : {"<my:a>", "Article"})
        EXPECT_FALSE(has(written, removed)) << removed;
    // Without PDF/A the types aren't looked at, and the same packet keeps its schema in full.
    EXPECT_PRED2(has, write(read(packet)), "Seq Article");
}

TEST_F(Xmp, archivesHaveTheirTextsInTheRightContainers) {
    const CEDLString written =
        write(read(packetOf("<dc:language>en</dc:language><dc:subject><rdf:Seq><rdf:li>a</rdf:li>"
                            "</rdf:Seq></dc:subject><dc:source>b</dc:source>"),
                   pdfA2b, true));
    // One rdf:Bag is new, around the plain text of dc:language, and the other was the rdf:Seq of
    // dc:subject. The item "en" is searched without its start tag because it got an xml:lang
    // attribute, while "a" kept its bare one. dc:source needs no container and stays text.
    EXPECT_EQ(countOf(written, "<rdf:Bag"), 2u);
    for (const char* part : {">en</rdf:li>", "<rdf:li>a<", "<dc:source>b<"})
        EXPECT_PRED2(has, written, part);
}

TEST_F(Xmp, aBadPacketLeavesTheInformationAsItIs) {
    CEDLString opened, closed;
    // This nests 100,000 elements in each other, and a recursive walk of such a tree would need as
    // many stack frames.
    for (int i = 0; i < 100'000; ++i) {
        opened += "<my:a>";
        closed += "</my:a>";
    }
    const CEDLString title = "<dc:title>T</dc:title>";
    const CEDLString packets[] = {
        " ",
        packetOf(title).substr(0, 300),
        "<xmpmeta>" + rdfOf(title) + "</xmpmeta>",
        "<!DOCTYPE a [<!ENTITY b 'bb'><!ENTITY c '&b;&b;'>]>" + packetOf("<dc:title>&c;</dc:title>"),
        packetOf(title + opened + closed),
        packetOf("<dc:title><rdf:Odd><rdf:li>T</rdf:li></rdf:Odd></dc:title>"),
    };
    CLossReport losses;
    const CLossScope scope(&losses);
    for (const CEDLString& packet : packets) {
        // The packet is only read by the first call of get, so the loss scope has to enclose the
        // calls below as well.
        const shared_ptr<IDOMMetadata> info = createMetadataWithXmp(session, createInfo(), streamOf(packet));
        EXPECT_EQ(get(info, "Title").kind(), PValue::empty) << packet.substr(0, 60);
        EXPECT_EQ(get(info, "Creator"), PValue(u"Pen"));
        // A bad packet gives an empty one. The default packet, used when there is no stream at
        // all, would bring this title.
        EXPECT_FALSE(has(write(read(packet)), "Untitled")) << packet.substr(0, 60);
    }
    // The same loss is reported for more than one reading, but is listed once.
    EXPECT_EQ(losses.describe(), std::vector<std::string>{"Some metadata is damaged and was left out"});
}

// The last attribute has the value 7 * 2999 = 20993. No name or other value contains these digits,
// so finding them shows that the list was read to its end.
TEST_F(Xmp, anElementMayHaveThousandsOfAttributes) {
    CEDLString measures;
    for (int i = 0; i < 3000; ++i)
        measures += " my:m" + std::to_string(i) + "='" + std::to_string(7 * i) + "'";
    EXPECT_TRUE(has(write(read(packetOf("", measures))), "20993"));
}

TEST_F(Xmp, thePacketWinsUnlessItIsOlder) {
    // The information is from 12:00:00 UTC. One second earlier is older, so its producer stays.
    // 13:00 at an offset of one hour is the same moment and not older, so the packet wins. A date
    // that can't be read doesn't let the packet win.
    const struct {
        const char* date;
        const char16_t* producer;
    } cases[] = {{"2024-03-01T11:59:59Z", u"Press"}, {"2024-03-01T13:00:00+01:00", u"Other"}, {"soon", u"Press"}};
    for (const auto& c : cases) {
        const shared_ptr<IDOMMetadata> info = createInfo();
        read(packetOf("<dc:title><rdf:Alt><rdf:li>T</rdf:li></rdf:Alt></dc:title>",
                      CEDLString(" pdf:Producer='Other' xap:CreateDate='no' xap:MetadataDate='") + c.date + "'"))
            ->syncToInfo(info);
        // The title was missing and is filled in whichever is newer. The unreadable creation date
        // of the packet never replaces the good one.
        EXPECT_EQ(get(info, "Producer"), PValue(c.producer)) << c.date;
        EXPECT_EQ(get(info, "Title"), PValue(u"T"));
        EXPECT_EQ(get(info, "CreationDate").kind(), PValue::object);
    }
}

TEST_F(Xmp, thePacketHasTheDateThatTheInformationFailsToTell) {
    const shared_ptr<IDOMMetadata> info = createInfo();
    set(info, "CreationDate", PValue(u"Monday, May 6"));
    // The entry is there but is text and no date, so the packet may replace it, even with a date
    // that has no time.
    read(packetOf("", " xap:CreateDate='2024-05-06'"))->syncToInfo(info);
    EXPECT_EQ(get(info, "CreationDate").kind(), PValue::object);
}

TEST_F(Xmp, aValueIsReadWithoutItsQualifiers) {
    const shared_ptr<IDOMMetadata> info = createInfo();
    set(info, "Title", PValue(u"Old"));
    // The value stands in rdf:value beside a qualifier, once within a list item and once directly
    // in the property, where it comes second. The date in 2030 makes the packet the newer side, so
    // that it replaces "Old" and "Press".
    read(packetOf("<dc:title><rdf:Alt><rdf:li><rdf:value>T</rdf:value><my:q>1</my:q></rdf:li></rdf:Alt></dc:title>"
                  "<pdf:Producer rdf:parseType='Resource'><my:q>1</my:q><rdf:value>P</rdf:value></pdf:Producer>",
                  " xap:MetadataDate='2030-01-01'"))
        ->syncToInfo(info);
    EXPECT_EQ(get(info, "Title"), PValue(u"T"));
    EXPECT_EQ(get(info, "Producer"), PValue(u"P"));
}

TEST_F(Xmp, takesItsPropertiesFromTheInformation) {
    const shared_ptr<IDOMMetadata> info = createInfo();
    set(info, "Author", PValue(u"Zo\u00eb\u0001"));
    set(info, "Trapped", PValue(true));
    const shared_ptr<IXmp> xmp = IXmp::create(session, nullptr, 0, false);
    xmp->syncFromInfo(info);
    const CEDLString written = write(xmp);
    // The control character after the name is gone, as XML 1.0 can't hold it. The default packet
    // starts with two descriptions, but the count of one shows that a single one is left after the
    // sync. The only rdf:Seq is that of the author.
    for (const char* part : {"<rdf:Description rdf:about=\"\"", "<rdf:Seq", ">Zo\xC3\xAB<", "<pdf:Trapped>True<",
                             "<xmp:MetadataDate>2024-03-01T12:00:00Z<", "<pdf:Producer>Press<", "application/pdf"})
        EXPECT_EQ(countOf(written, part), 1u) << part;
    EXPECT_FALSE(has(written, "Untitled"));

    // createInfo sets no "Trapped", which PDF/X-4 requires. The missing producer further down is
    // an error without any standard.
    EXPECT_EQ(errorOf([&] { IXmp::create(session, nullptr, pdfX4, false)->syncFromInfo(createInfo()); }), errUndefined);
    info->removeValue(IDOMMetadata::ePDFInformation, "Producer");
    EXPECT_EQ(errorOf([&] { xmp->syncFromInfo(info); }), errUndefined);
}

TEST_F(Xmp, listsKeepTheirLanguagesAndGetTheStandardsContainers) {
    const CEDLString packet = packetOf(
        "<dc:title><rdf:Alt><rdf:li xml:lang='de'>Tag</rdf:li><rdf:li xml:lang='x-default'>Day</rdf:li>"
        "</rdf:Alt></dc:title><dc:creator><rdf:Bag><rdf:li>A</rdf:li><rdf:li>B</rdf:li></rdf:Bag></dc:creator>");
    const shared_ptr<IDOMMetadata> info = createMetadataWithXmp(session, createInfo(), streamOf(packet));
    EXPECT_EQ(get(info, "Title").getTextList().size(), 2u);
    // Without a standard the authors stay in the rdf:Bag of the packet, and PDF/A turns it into an
    // rdf:Seq. The German title keeps its language both times, since the packet still knows it.
    for (const auto& [standard, container] : {std::pair{0u, "<rdf:Bag"}, {pdfA2b, "<rdf:Seq"}}) {
        const shared_ptr<IXmp> xmp = read(packet, standard);
        xmp->syncFromInfo(info);
        EXPECT_PRED2(has, write(xmp), "xml:lang=\"de\">Tag<");
        EXPECT_PRED2(has, write(xmp), container);
    }
    // This packet has no languages to go by. The default text becomes x-default again, and the
    // other gets the numbered x-2 in place of de.
    const shared_ptr<IXmp> fresh = IXmp::create(session, nullptr, pdfA2b, false);
    fresh->syncFromInfo(info);
    EXPECT_PRED2(has, write(fresh), "xml:lang=\"x-default\">Day<");
    EXPECT_PRED2(has, write(fresh), "xml:lang=\"x-2\">Tag<");
}

TEST_F(Xmp, claimsOneStandardAtATime) {
    const shared_ptr<IXmp> xmp = read(packetOf("<mm:History/><mm:DocumentID>mine</mm:DocumentID><pdf:Trapped/>"));
    // There is no list of extension schemas yet that the PDF/UA schema could be added to.
    EXPECT_EQ(errorOf([&] { xmp->setPdfUaIdentification(); }), errGeneral);
    xmp->setPdfAIdentification("1", "B");
    xmp->setPdfAIdentification("2", "A");
    // The second identification replaces the first, together with its schema description.
    EXPECT_EQ(countOf(write(xmp), "PDF/A Identification Schema"), 1u);
    EXPECT_EQ(
        get(createMetadataWithXmp(session, createInfo(), xmp->serialize(0)), "Standard", IDOMMetadata::ePDFVersion),
        PValue(u"PDF/A-2A"));
    // PDF/UA is added beside PDF/A. Once the latter is removed, its schema goes too, and the one
    // that is left belongs to PDF/UA.
    xmp->setPdfUaIdentification();
    xmp->removePdfAIdentification();
    EXPECT_EQ(xmp->getConformance(), "PDF/UA-1");
    EXPECT_EQ(countOf(write(xmp), "<pdfaSchema:schema>"), 1u);
    xmp->removePdfUaIdentification();
    xmp->setPdfXVersion("PDF/X-4");
    EXPECT_EQ(xmp->getConformance(), "PDF/X-4");
    xmp->removePdfXIdentification();
    EXPECT_EQ(xmp->getConformance(), "");

    // This must only fill gaps: the document identifier "mine" stays, and the missing version
    // becomes 1.
    xmp->ensureMediaManagementIds();
    xmp->removeHistory();
    xmp->removeTrapped();
    const CEDLString written = write(xmp);
    EXPECT_PRED2(has, written, "<xmpMM:DocumentID>mine<");
    EXPECT_PRED2(has, written, "<xmpMM:VersionID>1<");
    EXPECT_EQ(countOf(written, "History") + countOf(written, "Trapped"), 0u);
    xmp->removeMediaManagement();
    // Not even the namespace declaration may remain, as the search would find the prefix there.
    EXPECT_FALSE(has(write(xmp), "xmpMM"));
}

TEST_F(Xmp, theOldPdfXKeepsTheVersionOfTheInformation) {
    const shared_ptr<IDOMMetadata> info = createInfo();
    set(info, "GTS_PDFXVersion", PValue(u"PDF/X-1a:2003"));
    // Under PDF/X-1a the version is also a property of the pdf namespace, and it outlasts the
    // removal of the PDF/X identification.
    const shared_ptr<IXmp> xmp = IXmp::create(session, nullptr, pdfX1a, false);
    xmp->syncFromInfo(info);
    xmp->removePdfXIdentification();
    EXPECT_PRED2(has, write(xmp), "<pdf:GTS_PDFXVersion>PDF/X-1a:2003<");
}

} // namespace
