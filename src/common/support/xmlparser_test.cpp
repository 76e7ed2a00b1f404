/*
 * Tests the XML reader by logging the calls it makes to registered functions and comparing the log
 * with an expected text. The fixture registers a few elements of one namespace and is itself the
 * reader's context, through which the static functions find the log. A document goes through a
 * stream in memory into parse_stream. An error replaces the log by its number, so calls and
 * failures are compared in the same way.
 */
#include "common/support/xmlparser.h"

#include "controller/edlclassfactory.h"
#include "controller/edlerror.h"
#include "controller/streams/edlstream.h"
#include "controller/testerrors.h"
#include "controller/text/textencoding.h"
#include "platform/memory.h"

#include <gtest/gtest.h>

#include <cstring>

using namespace DIZ;

namespace {

constexpr char compatibility[] = "xmlns:mc='http://schemas.openxmlformats.org/markup-compatibility/2006'";

// Writes down what the reader calls: <a x=1> is "(a x=1", its end ")", text in quotes; D and d for the default
// functions.
class XMLParserTest : public testing::Test {
public:
    XMLParserTest() : factory(createMetaFactory()) {
        const DizElmFunc elements[] = {
            {dizInternName("doc"), start, end, text},
            {dizInternName("item"), start, end, nullptr},
            {dizInternName("refuse"), refuse, end, nullptr},
            {dizInternName("endOnly"), nullptr, end, nullptr},
            {dizInternName("sequence"), startSequence, end, nullptr},
            {},
        };
        table.registerElements(dizInternName("urn:known"), elements);
        reader.m_nameSpaceTbl = &table;
        reader.m_context = this;
    }

    static XMLParserTest& self(DizXMLParser& reader) { return *static_cast<XMLParserTest*>(reader.m_context); }
    // A preserved attribute is written with != instead of =. The result 0 lets the reader go on
    // into the content.
    static int32_t start(DizXMLParser& reader, DizName name, DizName, const DizXMLAttributes& attributes) {
        CEDLString& log = self(reader).log;
        log += "(" + name->text;
        for (const DizXMLAttribute& attribute : attributes)
            log += " " + attribute.localName->text + (attribute.preserved ? "!=" : "=") + attribute.value;
        return 0;
    }
    static void end(DizXMLParser& reader, DizName, DizName) { self(reader).log += ")"; }
    static void text(DizXMLParser& reader, CEDLWString text, uint32_t) {
        self(reader).log += "'" + dizWideToUtf8String(text) + "'";
    }
    // The negative result also suppresses the end call, so the log gets no closing parenthesis. If
    // the empty rules stayed in force afterwards, the endOnly that follows refuse in one case
    // would be rejected.
    static int32_t refuse(DizXMLParser& reader, DizName name, DizName, const DizXMLAttributes& attributes) {
        static const DizChildRules noChildren;
        reader.pushChildValidation(name, noChildren);
        start(reader, name, nullptr, attributes);
        return -1;
    }
    // The rules are static because the reader needs them for the children, after this function has
    // returned.
    static int32_t startSequence(DizXMLParser& reader, DizName name, DizName, const DizXMLAttributes&) {
        const DizName first = dizInternName("item"), second = dizInternName("endOnly"), other = dizInternName("doc");
        static const DizChildRules rules{.sequence = {first, second}, .required = first, .group = {other}};
        reader.pushChildValidation(name, rules);
        return 0;
    }

    // What was written down, or the error's number.
    CEDLString parse(const CEDLString& document, bool final = true) {
        log.clear();
        // An empty stream is one that is read to its end.
        const CEDLString data = " " + document;
        const auto stream = IInputStream::createFromMemory(factory->getClassFactory(1, 0, 0, true), data.data(),
                                                           int64_t(data.size()), true, false);
        stream->open();
        // The blank makes even an empty document a stream with something in it. It mustn't reach
        // the parser, where it would split a name that continues from the piece before.
        stream->skip(1);
        try {
            reader.parse_stream(stream, "part", final);
        } catch (const IEDLError& error) {
            log = std::to_string(error.getErrorCode());
        }
        // Logged calls never begin with a digit, so one in front means an error, after which only
        // reset() is allowed. A piece that isn't the last leaves the reader ready for the next.
        if (final || std::isdigit(log[0]))
            reader.reset();
        return log;
    }

    // The content of a document element that knows the prefixes k (known), x and y (foreign) and mc.
    CEDLString parseUnderstanding(const CEDLString& attributes, const CEDLString& content) {
        static const DizName understood[] = {dizInternName("urn:known"),
                                             dizInternName("http://www.w3.org/XML/1998/namespace"), nullptr};
        // The reset at the end of parse clears this list, so each document sets it again.
        reader.m_understoodNamespaces = understood;
        return parse("<k:doc xmlns:k='urn:known' xmlns:x='urn:x' xmlns:y='urn:y' " + CEDLString(compatibility) + " " +
                     attributes + ">" + content + "</k:doc>");
    }

    std::unique_ptr<IEDLMetaFactory> factory;
    // The reader points to the table, which therefore stands before it and is destroyed after it.
    CNameSpaceTbl table;
    DizXMLParser reader;
    CEDLString log;
};

// Opens a start tag and then gives the letter a for ever, so the closing quote of the attribute
// never comes. The first read needs room for the 8 bytes of the opening.
class CEndlessAttribute : public virtual IInputStream {
public:
    static constexpr CClassID classID{};
    const CClassID& getClassID() const override { return classID; }
    bool isOpen() override { return true; }
    void open() override {}
    void close() override {}
    int64_t tell() override { return m_given; }
    bool isAtEnd() override { return false; }
    int32_t read(void* buffer, int32_t count) override {
        std::memset(buffer, 'a', size_t(count));
        if (m_given == 0)
            std::memcpy(buffer, "<doc a='", 8);
        m_given += count;
        return count;
    }

private:
    int64_t m_given = 0;
};

} // namespace

TEST(DizName, oneForEachText) {
    EXPECT_EQ(dizInternName("abc"), dizInternName(CEDLString("xabc").substr(1)));
    EXPECT_NE(dizInternName("abc"), dizInternName("Abc"));
}

// In the first case the text after the child isn't passed on. In the second, the item without a
// prefix has no namespace and k:unknown has no functions; both hide the k:item inside them. In the
// third, the first closing parenthesis is endOnly's and the second is doc's. An empty document is
// no error here, but one that stops inside doc is.
TEST_F(XMLParserTest, callsWhatIsRegistered) {
    const struct {
        const char *document, *calls;
    } cases[] = {
        {"<doc xmlns='urn:known' a='1' b='&lt;'>é<item/>lost</doc>", "(doc a=1 b=<'é'(item))"},
        {"<k:doc xmlns:k='urn:known'><item><k:item/></item><k:unknown><k:item/></k:unknown></k:doc>", "(doc)"},
        {"<doc xmlns='urn:known'><refuse><item/></refuse><endOnly/></doc>", "(doc(refuse))"},
        {"", ""},
        {"<doc xmlns='urn:known'>", "1019"},
        {"<!DOCTYPE doc [<!ENTITY a 'b'>]><doc xmlns='urn:known'>&a;</doc>", "1006"},
        {"<doc xmlns='urn:known'>\xff</doc>", "1019"},
    };
    for (const auto& c : cases)
        EXPECT_EQ(parse(c.document), c.calls) << c.document;
}

TEST_F(XMLParserTest, defaultsSeeEveryElementOnce) {
    reader.m_defaultStartHandler = [](DizXMLParser& reader, DizName name, DizName, const DizXMLAttributes&) {
        self(reader).log += "D" + name->text + " ";
        return 0;
    };
    reader.m_defaultEndHandler = [](DizXMLParser& reader, DizName, DizName) { self(reader).log += "d "; };
    const char* document = "<doc xmlns='urn:known'><unknown/><endOnly/><u xmlns=''/></doc>";
    EXPECT_EQ(parse(document), "Ddoc (docDunknown d DendOnly d )Du d d )");
    // Now the defaults serve only elements without functions. An end function alone is enough to
    // keep the default start away, so endOnly leaves just its parenthesis.
    reader.m_callDefaultsAlways = false;
    EXPECT_EQ(parse(document), "(docDunknown d )Du d )");
}

// The first piece breaks off inside a tag, so item is reported only when the second has brought
// the rest of its name. The log starts afresh with each piece.
TEST_F(XMLParserTest, documentsMayComeInPieces) {
    EXPECT_EQ(parse("<doc xmlns='urn:known'><it", false), "(doc");
    EXPECT_EQ(parse("em/>", false), "(item)");
    EXPECT_EQ(parse("</doc>"), ")");
}

// Foreign markup is an error unless its namespace is ignorable. Then an element disappears with
// its content, or, with ProcessContent, only its tags do. A blank before the colon is accepted, as
// in y :*, but x: a fails. In the last case x means urn:known inside the item, so x:item is
// reported; after it x is urn:x again and x:a is dropped. Ignorable thus goes by namespace, not by
// prefix.
TEST_F(XMLParserTest, foreignMarkup) {
    const struct {
        const char *attributes, *content, *calls;
    } cases[] = {
        {"", "<x:a/>", "1018"},
        {"", "<a/>", "1018"},
        {"x:a='1'", "", "1018"},
        {"mc:Ignorable='x'", "<x:a><k:item/></x:a><k:item x:b='2' c='3'/>", "(doc(item c=3))"},
        {"x:a='1' mc:Ignorable='x'", "", "(doc)"},
        {"mc:Ignorable=' x\ty ' mc:ProcessContent='x:a y :*'", "<x:a><k:item/></x:a><y:z><x:b/><k:item/></y:z>",
         "(doc(item)(item))"},
        {"mc:Ignorable='x' mc:ProcessContent='x:a'", "<x:a xml:space='preserve'/>", "1008"},
        {"mc:Ignorable='x' mc:PreserveAttributes='x:b'", "<k:item x:b='2' x:c='3'/>", "(doc(item b!=2))"},
        {"mc:Ignorable='x'", "<k:item mc:ProcessContent='x:a'/>", "1042"},
        {"mc:Ignorable='k' mc:ProcessContent='k:item' mc:PreserveElements='k:*'", "<k:item/>", "(doc(item))"},
        {"mc:PreserveElements='x:*'", "", "1038"},
        {"mc:MustUnderstand='k'", "", "(doc)"},
        {"mc:MustUnderstand='x'", "", "1018"},
        {"mc:Ignorable='z'", "", "1024"},
        {"mc:Ignorable='x' mc:ProcessContent='x'", "", "2"},
        {"mc:Ignorable='x' mc:ProcessContent='x: a'", "", "2"},
        {"mc:Other='x'", "", "1008"},
        {"", "<mc:a Ignorable='x'/>", "1025"},
        {"mc:Ignorable='x'", "<k:item xmlns:x='urn:known'><x:item/></k:item><x:a/>", "(doc(item(item)))"},
    };
    for (const auto& c : cases)
        EXPECT_EQ(parseUnderstanding(c.attributes, c.content), c.calls) << c.attributes << c.content;
}

// In the first case the second parenthesis after item is endOnly's, and the last one is the
// sequence's own. AlternateContent passes although the rules don't name it. In the last case
// refuse stands inside an item, where the rules of the sequence don't apply.
TEST_F(XMLParserTest, childrenInOrder) {
    const struct {
        const char *children, *calls;
    } cases[] = {
        {"<item/><endOnly/><doc/><doc/>", "(item))(doc)(doc))"},
        {"<item/><AlternateContent/><endOnly/>", "(item)))"},
        {"<endOnly/><item/>", "1026"},
        {"<item/><item/>", "1021"},
        {"<endOnly/>", "1020"},
        {"", "1020"},
        {"<item/><doc/><endOnly/>", "1026"},
        {"<item/><refuse/>", "1022"},
        {"<item><item/><refuse/></item>", "(item(item)(refuse))"},
    };
    for (const auto& c : cases)
        EXPECT_EQ(parse("<sequence xmlns='urn:known'>" + CEDLString(c.children) + "</sequence>"), c.calls)
            << c.children;
}

// Each byte in turn replaced by ones that mean something to XML: whatever comes, an error or calls, nothing may break.
TEST_F(XMLParserTest, damagedDocuments) {
    const CEDLString whole = "<k:doc xmlns:k='urn:known' xmlns:x='urn:x' " + CEDLString(compatibility) +
                             " mc:Ignorable='x' mc:ProcessContent='x:a'><x:a><k:sequence><k:item/></k:sequence></x:a>"
                             "<k:refuse><![CDATA[ ]]></k:refuse>&#x41;</k:doc>";
    static const DizName understood[] = {dizInternName("urn:known"), nullptr};
    for (size_t i = 0; i < whole.size(); ++i)
        for (char c : {'<', '>', '/', '\'', ':', '&', ' ', 'x', '\0', '\xc3'}) {
            // The stream is given its size, so a null byte reaches the parser too. The byte \xc3
            // begins a two-byte character that no byte of this document can complete.
            CEDLString damaged = whole;
            damaged[i] = c;
            reader.m_understoodNamespaces = understood;
            parse(damaged);
        }
}

// What a regular drawing has in millions takes little memory for each element, unlike long values and many attributes.
TEST_F(XMLParserTest, elementsWithShortValuesNeedLittleMemory) {
    struct {
        const char* attributes;
        bool fits;
    } cases[] = {
        {"a='0,0 9.5,7.25' b='#0000FF'", true},
        {"a='0,0 9.5,7.25 8.5,3.75 1.25,5.5' b='#0000FF'", false},
        {"a='1' b='1' c='1' d='1' e='1'", false},
    };
    // This leaves about 400 bytes for each of the 1000 elements. Values of 12 and 7 characters
    // fit, but one of 30 doesn't, and neither do five attributes with one character each.
    reader.m_mostMemory = 400'000;
    for (const auto& c : cases) {
        CEDLString drawing = "<doc xmlns='urn:known'>";
        for (int i = 0; i < 1000; ++i)
            drawing += "<any " + CEDLString(c.attributes) + "/>";
        EXPECT_EQ(parse(drawing + "</doc>") != std::to_string(errTooMuchWork), c.fits) << c.attributes;
    }
}

// Nothing is kept of these values. A drawing whose points all have many decimals takes little memory, too.
TEST_F(XMLParserTest, memoryIsMeasuredWhereTheEstimateIsTooHigh) {
    const uint64_t used = platform::heap_in_use();
    if (used == 0)
        GTEST_SKIP() << "the heap doesn't tell its size";
    reader.m_defaultStartHandler = nullptr;
    // The room must also hold the test's own copies of the text, about 10 million bytes each: the
    // drawing, its sum with the end tag, and the string in parse.
    reader.m_mostMemory = used + 70'000'000;
    CEDLString drawing = "<doc xmlns='urn:known'>";
    for (int i = 0; i < 1000; ++i)
        drawing += "<any a='" + CEDLString(10'000, '1') + "'/>";
    EXPECT_NE(parse(drawing + "</doc>"), std::to_string(errTooMuchWork));
    // The heap was measured before the drawing was built, so the drawing alone now exceeds the
    // limit.
    reader.m_mostMemory = used;
    EXPECT_EQ(parse(drawing + "</doc>"), std::to_string(errTooMuchWork));
}

// Expat reports an element only when its start tag is complete, so no registered function is
// called here. The reader has to give up by itself, as the stream never ends.
TEST_F(XMLParserTest, anAttributeWithoutEndEnds) {
    EXPECT_EQ(errorOf([&] { reader.parse_stream(new CRCObjectSingle<CEndlessAttribute>, "part", true); }),
              errTooMuchWork);
}
