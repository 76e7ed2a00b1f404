// Packages: their containers, their structure, what describes their documents, and the filter's page modes.
#include "drunvexa/xpsin/xpstest.h"

#include "drunvexa/xpsin/xpsinfilter.h"

#include "controller/values/edltime.h"
#include "controller/messages/litemessage.h"
#include "dom/documents/domcatalog.h"
#include "dom/domclassid.h"
#include "dom/documents/domdocument.h"
#include "dom/documents/domoutline.h"
#include "dom/nodes/dompath.h"
#include "dom/nodes/domroots.h"
#include "dom/documents/domtarget.h"
#include "dom/jobs/filterparams.h"
#include "dom/jobs/genericfilter.h"
#include "platform/memory.h"
#include "platform/paths.h"
#include "platform/signal.h"
#include "platform/testhost.h"

#include <malloc.h>

using namespace DIZ;

namespace DrunVexa {

namespace {

// A page that can be told by its number.
CEDLString numbered(int number) { return "<Path StrokeThickness='" + std::to_string(number) + "'/>"; }
// Gives "-" if the page is empty or starts with something other than a path, so a page without
// content still takes up one character in the expected texts.
CEDLString numberOf(const IDOMNode& page) {
    const auto* path = dynamic_cast<IDOMPathNode*>(page.firstChild());
    return path ? std::to_string(int(path->getStrokeThickness())) : "-";
}

// The parameter N in the namespace "uri" is what valueIn looks for, so the two have to change
// together.
CEDLString ticketWith(int copies) {
    return CEDLString("<PrintTicket xmlns='") + printSchemaFramework +
           "' xmlns:k='uri'><ParameterInit name='k:N'><Value>" + std::to_string(copies) +
           "</Value></ParameterInit></PrintTicket>";
}
// The ticket itself must not be null. One that lacks the parameter gives "none", which is how the
// tests see that an owner has no ticket of its own.
CEDLWString valueIn(const shared_ptr<IDOMJobTk>& ticket) {
    const auto parameter = ticket->findNodeByName(IDOMJobTkNode::eKindParameterInit, u"N", "uri");
    return parameter ? parameter->getValue()->getValue().getWideString() : u"none";
}

// The end of a pipeline, which shows the test what the filter has written.
struct CLastStage : IFilterImplementation {
    // The root is held here because the tests read it after the job is gone: in
    // startFilter(...)->execute() the job lives only until the end of that statement.
    bool accept(IGenericFilter&, const CFilterLink& link) override {
        root = link.previousDOM->getContentRoot();
        return true;
    }
    bool prepare() override { return true; }
    bool finish(int32_t) override { return true; }
    int32_t getErrorCode() override { return 0; }
    CEDLWString getErrorMessage() override { return {}; }
    int32_t run() override { return 0; }
    const CClassID& getClassID() const override { return IGenericFilter::classID; }

    shared_ptr<IDOMContentRoot> root;
};

class XPSInput : public XPSTest {
protected:
    // The pages' numbers, or their errors, with a bar after each document.
    static CEDLString pagesOf(const shared_ptr<IDocumentAssembly>& assembly) {
        // Pages are found by asking for one after the other until the answer is no, not by a
        // count. A page's error becomes text, such as "(1008)2|" for a document whose first page
        // fails, and the walk goes on. What documentExists or pageExists throws isn't caught here
        // and reaches the test.
        CEDLString text;
        for (uint32_t d = 0; assembly->documentExists(d); ++d, text += "|")
            for (uint32_t p = 0; assembly->getDocument(d)->pageExists(p); ++p)
                if (const int32_t error =
                        errorOf([&] { text += numberOf(*assembly->getDocument(d)->getPage(p)->getContent()); }))
                    text += "(" + std::to_string(error) + ")";
        return text;
    }

    // Builds a pipeline of the XPS filter and the last stage above, with the package as a stream
    // in memory. The result is null if the pipeline can't make a job, for instance with an unknown
    // provider.
    shared_ptr<CJob> startFilter(const TestPackage& package, const std::map<CEDLString, CEDLWString>& settings) {
        const auto parameters = createInstance<IDOMJobTkContent>(root.get(), classid::CDOMJobTkContent);
        const auto ns = parameters->declareNamespace("x", xpsInFilterNamespace);
        parameters->setParameterInit(ns, "xpsprovider", PValue(u"xpsfile"));
        parameters->setParameterInit(ns, "xpsprovider_input", PValue(shared_ptr<IEDLObject>(memory(pack(package)))));
        // The settings come after the defaults, so that a test can replace the provider by naming
        // "xpsprovider" again.
        for (const auto& [name, value] : settings)
            parameters->setParameterInit(ns, name, PValue(value));
        const auto last = IGenericFilter::create();
        last->setImplementation(output);
        CFilterPipeline pipeline;
        pipeline.setSession(root);
        pipeline.addFilter(createInstance<IFilter>(root.get(), xpsInFilterClassID));
        pipeline.addFilter(last);
        return pipeline.createJob(parameters, nullptr);
    }
    // Reads the documents below the first child of the root in the form that pagesOf has. The job
    // must have run before, as the root needs a first child.
    CEDLString written() const {
        CEDLString text;
        for (IDOMNode* document = output->root->firstChild()->firstChild(); document;
             document = document->nextSibling()) {
            for (IDOMNode* page = document->firstChild(); page; page = page->nextSibling())
                text += numberOf(*page);
            text += "|";
        }
        return text;
    }
    void post(uint32_t type, CClassParams&& params = {}) {
        const auto messages = root->getLiteMessageHandler();
        messages->postMessage(messages->createMessage(type, &params));
    }

    // Three documents with two pages, none and two. The sound package therefore reads "12||34|":
    // the second bar in a row belongs to the document without pages.
    TestPackage package{{{numbered(1), numbered(2)}, {}, {numbered(3), numbered(4)}}};
    std::shared_ptr<CLastStage> output = std::make_shared<CLastStage>();
};

} // namespace

TEST_F(XPSInput, thePagesAreTheSameHoweverThePackageIsPackedAndRead) {
    const Members inOrder(package.parts.begin(), package.parts.end());
    Members pieces;
    // Each part is cut into three pieces, and the middle pieces of all parts come before the first
    // ones. A part of 10 bytes gives the pieces 3 to 5, 0 to 2 and 6 to 9; the last one takes what
    // the division leaves over. The reader has to join them by their numbers, not by their order
    // in the archive.
    for (size_t piece : {1, 0, 2})
        for (const auto& [name, content] : inOrder) {
            const size_t third = content.size() / 3;
            pieces.emplace_back(name + "/[" + std::to_string(piece) + (piece == 2 ? "].last.piece" : "].piece"),
                                content.substr(piece * third, piece == 2 ? content.npos : third));
        }
    // In turn: compressed, stored without compression, with the parts in reverse order, and in
    // pieces out of order.
    for (const CEDLString& bytes :
         {pack(inOrder), pack(inOrder, false), pack(Members(inOrder.rbegin(), inOrder.rend())), pack(pieces)}) {
        // The same bytes go through the three ways of reading: by random access, by a sequential
        // stream that is counted when it is opened, and by one that is counted on demand.
        EXPECT_EQ(pagesOf(input()->open(shared_ptr<IInputStream>(memory(bytes)))), "12||34|");
        EXPECT_EQ(pagesOf(input()->open(sequential(bytes))), "12||34|");
        EXPECT_EQ(pagesOf(input()->openSequential(sequential(bytes))), "12||34|");
    }
    const CEDLString openXps = pack(TestPackage({{numbered(7)}}, true));
    // The format given is only an expectation, so an OpenXPS package also opens as XPS.
    for (const eFormat format : {eFormatOpenXPS, eFormatXPS})
        EXPECT_EQ(pagesOf(input(format)->open(sequential(openXps))), "7|");
}

TEST_F(XPSInput, documentsAndPagesMayStandInAlternatives) {
    // The prefix u is declared ignorable, so its elements vanish with their content, except for
    // u:Part, whose content is read as if the element weren't there.
    const auto choose = [this](const char* element, const CEDLString& content) {
        return CEDLString("<") + element + package.namespaces() + " mc:Ignorable='u' mc:ProcessContent='u:Part'>" +
               content + "</" + element + ">";
    };
    package.parts["/seq.fdseq"] =
        choose("FixedDocumentSequence", "<mc:AlternateContent><mc:Choice Requires='u'><DocumentReference "
                                        "Source='/3/doc.fdoc'/></mc:Choice><mc:Fallback><DocumentReference "
                                        "Source='/1/doc.fdoc'/></mc:Fallback></mc:AlternateContent>");
    package.parts["/1/doc.fdoc"] =
        choose("FixedDocument", "<u:Part><PageContent Source='2.fpage'/></u:Part><u:Other><PageContent "
                                "Source='/3/2.fpage'/></u:Other><mc:AlternateContent><mc:Choice "
                                "Requires='k'><PageContent Source='1.fpage'/></mc:Choice><mc:Fallback><PageContent "
                                "Source='/3/1.fpage'/></mc:Fallback></mc:AlternateContent>");
    // The sequence falls back to the first document, as u isn't understood. There u:Part yields
    // page 2 and u:Other nothing, and the choice that requires k is taken, which yields page 1.
    // Any wrong branch would bring in a 3 or a 4.
    EXPECT_EQ(pagesOf(open(package)), "21|");
}

// A few kilobytes can list a million pages, and whoever wants one doesn't wait for all.
TEST_F(XPSInput, longListsOfPagesCostNothing) {
    CEDLString pages;
    // The counts have to rise, because the text of the entries only grows from one round to the
    // next. For a count of 4 it holds three entries that name a missing part, and the real page is
    // added as the fourth.
    for (const uint32_t count : {1, 2, 3, 4, 6, 7, 100, 1'000'000}) {
        const CEDLString entry = "<PageContent Source='none'/>";
        pages.reserve(count * entry.size());
        while (pages.size() < (count - 1) * entry.size())
            pages += entry;
        package.parts["/1/doc.fdoc"] =
            "<FixedDocument" + package.xmlns + ">" + pages + "<PageContent Source='2.fpage'/></FixedDocument>";
        // Measured after the markup was built, so that the text of the test itself doesn't count.
        const size_t before = platform::heap_in_use();
        const shared_ptr<IDocument> document = open(package)->getDocument(0);
        EXPECT_EQ(document->getNumPages(), count);
        EXPECT_FALSE(document->pageExists(count));
        // Reaching the last page must not touch the ones before it, whose parts don't exist.
        EXPECT_EQ(numberOf(*document->getPage(count - 1)->getContent()), "2");
        // For a million pages this leaves about 200 bytes a page, the 28 bytes of markup for each
        // entry included.
        EXPECT_LT(platform::heap_in_use(), before + 200'000'000);
    }
}

TEST_F(XPSInput, aStreamIsReadOnlyAsFarAsTheQuestionsGo) {
    // A relationship of an unknown type to a missing part must not send the reader through the
    // rest of the stream to look for it.
    for (const char* source : {"/seq.fdseq", "/1/doc.fdoc", "/1/1.fpage"})
        package.relate(source, "urn:other", "nothing");
    Members members(package.parts.begin(), package.parts.end());
    // The three parts of the third document go to the end, in their old order, so that end() - 3
    // below is the place just before them.
    std::ranges::stable_partition(members, [](const auto& member) { return !member.first.starts_with("/3/"); });
    // Random bytes don't compress, so the picture really takes up 100,000 bytes of the stream and
    // the positions below can tell whether the reader has passed it.
    members.insert(members.end() - 3, {"/late.png", randomBytes(100'000)});
    const shared_ptr<IInputStream> stream = sequential(pack(members));
    const auto assembly = input()->openSequential(stream);
    // The first page lies before the picture, so getting it must leave the stream far short of it.
    // The number of documents can't be told without reading on, which takes the position past
    // 100,000.
    EXPECT_EQ(numberOf(*assembly->getDocument(0)->getPage(0)->getContent()), "1");
    EXPECT_LT(stream->tell(), 20'000);
    EXPECT_EQ(assembly->getNumDocuments(), 3u);
    EXPECT_GT(stream->tell(), 100'000);
}

TEST_F(XPSInput, aFaultCostsNoMoreThanWhatItIsIn) {
    package.parts["/1/1.fpage"] = package.page("<Path Opacity='2'/>");
    package.parts["/1/2.fpage"] = package.page(numbered(2) + "<Path FixedPage.NavigateUri='/3/1.fpage'/>");
    package.parts.erase("/3/1.fpage");
    // Page 1 fails for its opacity, and page 3 because its part is gone. Page 2 only links to the
    // missing page and is shown all the same.
    EXPECT_EQ(pagesOf(open(package)), "(1008)2||(1003)4|");

    // Markup with a document type definition, and markup with the right element names in a wrong
    // namespace. Both stand in the third document, so opening succeeds.
    for (const auto& [document, error] :
         {std::pair{"<!DOCTYPE a [<!ENTITY e SYSTEM '/etc/passwd'>]><a>&e;</a>", errDTD},
          {"<FixedDocument xmlns='urn:other'><PageContent Source='2.fpage'/></FixedDocument>", errPart}}) {
        package.parts["/3/doc.fdoc"] = document;
        const auto assembly = open(package);
        // The third document isn't counted, hence no third bar. Its error is kept and comes out
        // when throwInputError is called.
        EXPECT_EQ(pagesOf(assembly), "(1008)2||");
        EXPECT_EQ(errorOf([&] { assembly->throwInputError(); }), error);
    }

    const CEDLString bytes = pack(package);
    // Twenty bytes are less than the fixed part of a ZIP file header, which has 30, so there isn't
    // a single part to save.
    EXPECT_EQ(errorOf([&] { input()->open(shared_ptr<IInputStream>(memory(bytes.substr(0, 20)))); }), errInvalidZip);
    EXPECT_EQ(errorOf([&] { input()->open(sequential(bytes.substr(0, 20))); }), errInvalidZip);
    // Without one of these parts opening itself fails. That includes the list of the first
    // document, whereas the damage in the third, which is still in this package, waits for
    // throwInputError.
    for (const char* needed : {"/1/doc.fdoc", "/seq.fdseq", "/_rels/.rels", xpsContentTypesPartName}) {
        TestPackage lacking = package;
        lacking.parts.erase(needed);
        EXPECT_EQ(errorOf([&] { open(lacking); }), errMissingPart) << needed;
    }
}

TEST_F(XPSInput, aPageWhoseMarkupIsCutOffShowsWhatStandsBefore) {
    CEDLString& markup = package.parts["/1/1.fpage"];
    markup = package.page(numbered(1) + "<Canvas>" + numbered(2) + numbered(3) + "</Canvas>");
    // The cut falls within the third path, before its number, and also takes the closing tags of
    // the canvas and the page.
    markup.erase(markup.find("'3'"));
    CLossReport losses;
    const CLossScope scope(&losses);
    const shared_ptr<IDOMFixedPage> page = open(package)->getDocument(0)->getPage(0)->getContent();
    EXPECT_EQ(numberOf(*page), "1");
    // The page has two children, the path 1 and the canvas, which numberOf tells by the path 2 in
    // it. The canvas has a single child, so the path that was cut in half is dropped and not drawn
    // with defaults.
    ASSERT_NE(page->lastChild(), page->firstChild());
    EXPECT_EQ(numberOf(*page->lastChild()), "2");
    EXPECT_EQ(page->lastChild()->firstChild(), page->lastChild()->lastChild());
    // The loss names the part, and is told once for the page, not for each element that is
    // missing.
    EXPECT_EQ(losses.describe(), std::vector<std::string>{"1 page is damaged and was drawn in part (/1/1.fpage)"});
}

// Only the checksum tells such a page from one that was written wrongly.
TEST_F(XPSInput, aPageWithAWrongBitShowsWhatStandsBefore) {
    package.parts["/1/1.fpage"] = package.page(numbered(1) + "<Canvas/><Canvas/>");
    // Stored without compression, so that the markup can be found and changed in the finished
    // archive without its checksum being adapted.
    const CEDLString file = pack(Members(package.parts.begin(), package.parts.end()), false);
    CEDLString damaged = file;
    // Turns the C into a B, which makes the element an unknown "Banvas".
    damaged[file.find("<Canvas/>") + 1] ^= 1;
    EXPECT_EQ(pagesOf(input()->open(shared_ptr<IInputStream>(memory(damaged)))), "12||34|");
    package.parts["/1/1.fpage"] = package.page(numbered(1) + "<Banvas/><Canvas/>");
    // The same wrong element, but with a checksum that fits: this is how the page was written, so
    // it is an error and not damage.
    EXPECT_NE(errorOf([&] { open(package)->getDocument(0)->getPage(0)->getContent(); }), 0);
}

// The directory is the last thing in a file, and many writers add the content types just before it.
TEST_F(XPSInput, aFileThatWasCutOffShowsThePagesThatHaveArrived) {
    package.relate("/", xpsrelationship::coreProperties, "core.xml"); // The extension doesn't tell what this is.
    package.parts["/core.xml"] = "<coreProperties/>";
    Members members(package.parts.begin(), package.parts.end());
    // Moves the content types to the end and leaves the other parts in their order.
    std::ranges::stable_partition(members, [](const auto& member) { return member.first != xpsContentTypesPartName; });
    // Names in a ZIP archive have no leading slash, hence the + 1. The first match is in the
    // header before the part's data, so the content types and the directory are both cut off.
    const CEDLString whole = pack(members), bytes = whole.substr(0, whole.find(xpsContentTypesPartName + 1));
    for (const shared_ptr<IInputStream>& stream : {shared_ptr<IInputStream>(memory(bytes)), sequential(bytes)}) {
        CLossReport losses;
        const CLossScope scope(&losses);
        EXPECT_EQ(pagesOf(input()->open(stream)), "12||34|");
        // One line covers the whole repair; the missing content types and the missing directory
        // aren't told apart.
        EXPECT_EQ(losses.describe(),
                  std::vector<std::string>{"The file is damaged; it was repaired, but parts of it may be missing"});
    }
}

// A host whose connection breaks must not take the pages until there for the whole document.
TEST_F(XPSInput, aStreamThatFailsIsNoDamagedFile) {
    const CEDLString whole = pack(Members(package.parts.begin(), package.parts.end()));
    // The host delivers the first half of the package and then fails, so the bytes alone look just
    // like a file that was cut off.
    std::string_view rest = std::string_view(whole).substr(0, whole.size() / 2);
    // Hands out at most count bytes for each call and moves the view on. Once nothing is left it
    // returns 1 instead of 0, which is a failure and not an end of the data.
    const ReadCallback read = [](void* context, void* buffer, uint32_t count, uint32_t* bytesRead, int32_t*) {
        auto& left = *static_cast<std::string_view*>(context);
        *bytesRead = uint32_t(left.copy(static_cast<char*>(buffer), count));
        left.remove_prefix(*bytesRead);
        return *bytesRead ? 0 : 1;
    };
    // The error may come from opening, from walking through the pages or from throwInputError.
    // Wherever it surfaces, it has to be the read error and not one about the package.
    EXPECT_EQ(errorOf([&] {
                  const auto assembly = input()->open(IInputStream::createFromCallback(root.get(), read, &rest));
                  pagesOf(assembly);
                  assembly->throwInputError();
              }),
              errRead);

    // The host may throw errors of its own.
    const ReadCallback fail = [](void*, void*, uint32_t, uint32_t*, int32_t*) -> int32_t {
        throw std::runtime_error("no connection");
    };
    // Such an exception has to reach the caller unchanged, and not as an error of the package.
    EXPECT_THROW(input()->open(IInputStream::createFromCallback(root.get(), fail, nullptr)), std::runtime_error);
}

TEST_F(XPSInput, aFileThatEndsWithinAListShowsWhatTheListNamesUntilThere) {
    const std::string checksum = "1 part of the package has a wrong checksum and may be damaged ([Content_Types].xml)",
                      list = "1 list of pages is damaged and was read in part (/3/DOC.fdoc)";
    // Each case puts one list last and cuts the file where the given text occurs for the last
    // time. The first two lose only the closing tag. The third also loses the reference to page 4,
    // which is expected nevertheless, since its part has arrived.
    const struct {
        CEDLString lastPart, end, pages;
        std::string lastLoss;
    } cases[] = {
        {xpsContentTypesPartName, "</Types>", "12||34|", checksum},
        {"/3/doc.fdoc", "</FixedDocument>", "12||34|", list},
        {"/3/doc.fdoc", "<PageContent", "12||34|", list},
    };
    for (const auto& c : cases) {
        Members members(package.parts.begin(), package.parts.end());
        std::ranges::stable_partition(members, [&c](const auto& member) { return member.first != c.lastPart; });
        // Without compression, as the place of the cut is found by the text of the markup.
        const CEDLString whole = pack(members, false);
        CLossReport losses;
        const CLossScope scope(&losses);
        const CEDLString bytes = whole.substr(0, whole.rfind(c.end));
        EXPECT_EQ(pagesOf(input()->open(shared_ptr<IInputStream>(memory(bytes)))), c.pages);
        // Only the last line of the report is compared; what it says before that isn't part of
        // this test.
        EXPECT_EQ(losses.describe().back(), c.lastLoss);

        // Here the compressed list lacks its last bytes.
        const CEDLString packed = pack(members), most = packed.substr(0, packed.find("PK\1\2") - 4);
        EXPECT_EQ(pagesOf(input()->open(shared_ptr<IInputStream>(memory(most)))), "12||34|");
    }
}

// Many writers add what tells where the package starts last.
TEST_F(XPSInput, aFileThatLacksItsStartShowsThePagesThatHaveArrived) {
    // Moves the named parts to the end and cuts the file at the name of the first of them, so that
    // all of them and the directory are missing. Each name must be a part of the package, as the
    // cut is found by counting back from the end.
    const auto cutBefore = [this](const TestPackage& whole, const std::vector<CEDLString>& last) {
        Members members(whole.parts.begin(), whole.parts.end());
        std::ranges::stable_partition(members, [&](const auto& part) { return !std::ranges::count(last, part.first); });
        const CEDLString bytes = pack(members);
        return bytes.substr(0, bytes.find(members[members.size() - last.size()].first.substr(1)));
    };
    const TestPackage openXps({{numbered(7)}}, true);
    // Writes each part as UTF-16 with the low byte first, after a byte order mark. Adding a zero
    // byte to each character is enough only because the markup is plain ASCII.
    const auto inUtf16 = [](TestPackage whole) {
        for (auto& [name, content] : whole.parts) {
            CEDLString wide = "\xff\xfe";
            for (const char character : content)
                wide.append({character, '\0'});
            content = wide;
        }
        return whole;
    };
    // Eleven pages, because in the order of their names 10 and 11 would come before 2. Taking the
    // number modulo 10 keeps each page at one character: 1 to 9, then 0 and 1.
    TestPackage::Pages manyPages;
    for (int i = 1; i <= 11; ++i)
        manyPages.push_back(numbered(i % 10));
    // Four pages in one folder that belong to two documents: the first list keeps pages 1 and 2,
    // and a second one, later.fdoc, gets 3 and 4.
    TestPackage sharedFolder({{numbered(1), numbered(2), numbered(3), numbered(4)}});
    CEDLString& list = sharedFolder.parts["/1/doc.fdoc"];
    const size_t middle = list.find("<PageContent Source='3"), start = list.find("<PageContent");
    // The second list has to be made before the first is shortened below, as it copies its start
    // and its end from there.
    sharedFolder.parts["/1/later.fdoc"] = list.substr(0, start) + list.substr(middle);
    list.replace(middle, list.rfind("</") - middle, "");
    CEDLString& documents = sharedFolder.parts["/seq.fdseq"];
    documents.insert(documents.rfind("</"), "<DocumentReference Source='/1/later.fdoc'/>");
    // In the first case the list of pages 1 and 2 is lost. The list that is left names only 3 and
    // 4, so the other two have to form a document of their own, placed before it. In the cases
    // that lose every list, only the names of the parts can tell the documents and the order of
    // their pages.
    const struct {
        const char* pages;
        CEDLString bytes;
    } cases[] = {
        {"12|34|", cutBefore(sharedFolder, {"/1/doc.fdoc"})},
        {"12||34|", cutBefore(package, {"/_rels/.rels"})},
        {"12||34|", cutBefore(package, {"/_rels/.rels", "/seq.fdseq"})},
        {"12||34|", cutBefore(package, {"/1/doc.fdoc"})},
        {"12345678901|", cutBefore(TestPackage({manyPages}), {"/_rels/.rels", "/seq.fdseq", "/1/doc.fdoc"})},
        {"7|", cutBefore(openXps, {"/_rels/.rels"})},
        {"7|", cutBefore(inUtf16(openXps), {"/_rels/.rels"})},
        {"12||34|", cutBefore(inUtf16(package), {"/_rels/.rels"})},
        {"7|", cutBefore(openXps, {"/_rels/.rels", "/seq.fdseq", "/1/doc.fdoc"})},
    };
    for (const auto& [pages, bytes] : cases) {
        EXPECT_EQ(pagesOf(input()->open(shared_ptr<IInputStream>(memory(bytes)))), pages);
        EXPECT_EQ(pagesOf(input()->open(sequential(bytes))), pages);
    }
}

TEST_F(XPSInput, pagesThatHaveArrivedAreShownWhereverTheFileEnds) {
    // The two extremes: first the pages come before anything that names them, then the content
    // types, the relationships and the sequence lead, with each document's list behind its pages.
    const std::vector<CEDLString> orders[] = {
        {"/1/1.fpage", "/1/2.fpage", "/3/1.fpage", "/3/2.fpage", "/1/doc.fdoc", "/2/doc.fdoc", "/3/doc.fdoc",
         "/seq.fdseq", "/_rels/.rels", xpsContentTypesPartName},
        {xpsContentTypesPartName, "/_rels/.rels", "/seq.fdseq", "/1/1.fpage", "/1/2.fpage", "/1/doc.fdoc",
         "/2/doc.fdoc", "/3/1.fpage", "/3/2.fpage", "/3/doc.fdoc"},
    };
    for (const std::vector<CEDLString>& order : orders) {
        Members members;
        for (const CEDLString& name : order)
            members.emplace_back(name, package.parts.at(name));
        const CEDLString whole = pack(members);
        CEDLString arrived;
        for (size_t i = 0; i < order.size(); ++i) {
            // The range runs from the name of this part to the name of the next, or to the
            // directory for the last one. Every fifth length in it is tried, so cuts fall within
            // headers, data and whatever lies between the parts.
            const size_t start = whole.find(order[i].substr(1));
            const size_t end = i + 1 < order.size() ? whole.find(order[i + 1].substr(1)) : whole.find("PK\1\2");
            // Nothing is tried until a first page is complete, because before that there is
            // nothing that would have to be shown.
            for (size_t length = start; length < end && !arrived.empty(); length += 5) {
                const CEDLString bytes = whole.substr(0, length);
                for (const auto& assembly :
                     {input()->open(shared_ptr<IInputStream>(memory(bytes))), input()->open(sequential(bytes))}) {
                    // The bars are dropped, as the borders between documents may not be known yet.
                    // The text need only start with the pages that are complete: the page being
                    // cut may already show, or show its error.
                    CEDLString pages = pagesOf(assembly);
                    std::erase(pages, '|');
                    EXPECT_TRUE(pages.starts_with(arrived)) << pages << " of " << arrived << ", in " << order[i];
                }
            }
            // Done after the cuts within this part, since only then has the page arrived as a
            // whole. Both orders bring the pages as 1, 2, 3, 4, so the length of the text gives
            // the next number.
            if (order[i].ends_with(".fpage"))
                arrived += std::to_string(arrived.size() + 1);
        }
    }
}

// Writers that don't know yet what will come leave their lists open until the end.
TEST_F(XPSInput, aFileInPiecesThatWasCutOffShowsThePagesThatHaveArrived) {
    Members members, ends;
    for (const auto& [name, content] : package.parts) {
        // The content types, the relationships, the sequence and the documents are split just
        // before their closing tag. Their open part stays in place, and the tag becomes a last
        // piece.
        const bool isList = !name.ends_with(".fpage") && name != "/2/doc.fdoc"; // The latter is empty.
        const size_t end = isList ? content.rfind("</") : content.size();
        members.emplace_back(isList ? name + "/[0].piece" : name, content.substr(0, end));
        if (isList)
            ends.emplace_back(name + "/[1].last.piece", content.substr(end));
    }
    members.insert(members.end(), ends.begin(), ends.end());
    // The closing pieces are at the very end, so cutting at the first of them leaves every list
    // open and removes the directory as well.
    const CEDLString whole = pack(members), bytes = whole.substr(0, whole.find(ends[0].first.substr(1)));
    for (const CEDLString& file : {whole, bytes}) {
        EXPECT_EQ(pagesOf(input()->open(shared_ptr<IInputStream>(memory(file)))), "12||34|");
        EXPECT_EQ(pagesOf(input()->open(sequential(file))), "12||34|");
    }
}

TEST_F(XPSInput, whatADamagedPackageHasLostCostsNoMoreThanItself) {
    package.parts["/1/1.fpage"] = package.page(
        numbered(1) + "<Path Data='M0,0 L9,0 9,9z'><Path.Fill><ImageBrush ImageSource='/lost.png' Viewbox='0,0,9,9' "
                      "Viewport='0,0,9,9' ViewboxUnits='Absolute' ViewportUnits='Absolute'/></Path.Fill></Path>"
                      "<Glyphs FontUri='/lost.otf' FontRenderingEmSize='9' OriginX='0' OriginY='9' UnicodeString='a' "
                      "Fill='#000000'/>");
    // The page uses a picture and a font that aren't in the package. The second file is the same
    // without its directory.
    const CEDLString whole = pack(package), lacking = whole.substr(0, whole.find("PK\1\2"));
    // With a sound directory it is certain that the parts never existed, so the page is an error.
    // Without it they may have been lost, and the page is shown without them.
    EXPECT_EQ(pagesOf(input()->open(shared_ptr<IInputStream>(memory(whole)))), "(1005)2||34|");
    EXPECT_EQ(pagesOf(input()->open(shared_ptr<IInputStream>(memory(lacking)))), "12||34|");
    EXPECT_EQ(pagesOf(input()->open(sequential(lacking))), "12||34|");

    // The directory is sound, but a block is damaged in which the headers of both parts lie.
    package.parts["/lost.otf"] = package.parts["/lost.png"] = "data";
    CEDLString damaged = pack(package);
    // The fixed part of a ZIP file header has 30 bytes, with the name right behind it. Going back
    // 30 from the name hits the P of the signature, and clearing that makes the header unreadable
    // while the directory still lists the part.
    constexpr size_t nameInHeader = 30;
    for (const char* name : {"lost.otf", "lost.png"})
        damaged[damaged.find(name) - nameInHeader] = 0;
    // Parts that are listed but can't be read count as lost, so the page that uses them is still
    // shown.
    EXPECT_EQ(pagesOf(input()->open(shared_ptr<IInputStream>(memory(damaged)))), "12||34|");
}

// The reader of TIFF files leaps from their start to their directory, and back to the samples.
TEST_F(XPSInput, damageInPicturesWithoutCompressionIsTold) {
    // Writes each value with its low byte first, in the given number of bytes: 12 in four bytes
    // becomes 0C 00 00 00.
    const auto bytes = [](std::initializer_list<uint32_t> values, int size) {
        CEDLString text;
        for (const uint32_t value : values)
            for (int i = 0; i < size; ++i)
                text += char(value >> 8 * i);
        return text;
    };
    const CEDLString pixel = "rgb";
    // The signature takes bytes 0 to 3 and the offset of the directory 4 to 7. The pixel follows
    // at 8 and a filling byte at 11, so the directory starts at 12, as the offset says, with its 7
    // entries announced in two bytes. The length 4 is given because the signature ends in a zero,
    // which would end a plain string.
    CEDLString tiff = CEDLString("II*\0", 4) + bytes({12}, 4) + pixel + '\0' + bytes({7}, 2);
    // TIFF wants the entries sorted by their tags. Each takes 12 bytes: the tag, the type 3 for a
    // 16-bit number, the count 1 and the value.
    for (const auto& [tag, value] : {std::pair<uint32_t, uint32_t>{256, 1}, // the width
                                     {257, 1},                              // the height
                                     {258, 8},                              // the bits of a sample
                                     {262, 2},                              // RGB
                                     {273, 8},                              // the place of the samples
                                     {277, 3},                              // the samples of a pixel
                                     {279, 3}})                             // the length of the samples
        tiff += bytes({tag, 3}, 2) + bytes({1, value}, 4);
    // No further directory follows.
    tiff += bytes({0}, 4);
    package.parts["/i.png"] = tiff;
    package.parts["/1/1.fpage"] = package.page(
        numbered(1) + "<Path Data='M0,0 L9,0 9,9z'><Path.Fill><ImageBrush ImageSource='/i.png' Viewbox='0,0,9,9' "
                      "Viewport='0,0,9,9' ViewboxUnits='Absolute' ViewportUnits='Absolute'/></Path.Fill></Path>");
    CEDLString file = pack(Members(package.parts.begin(), package.parts.end()), false);
    // The sound file goes first, as the damage stays in it. Its report must be empty: leaping
    // about in the picture must not be taken for a wrong checksum.
    for (const bool isDamaged : {false, true}) {
        if (isDamaged)
            file[file.find(pixel + '\0')] ^= 1;
        CLossReport losses;
        const CLossScope scope(&losses);
        EXPECT_EQ(pagesOf(input()->open(shared_ptr<IInputStream>(memory(file)))), "12||34|");
        const std::vector<std::string> line{"1 part of the package has a wrong checksum and may be damaged (i.png)"};
        EXPECT_EQ(losses.describe(), isDamaged ? line : std::vector<std::string>());
    }
}

TEST_F(XPSInput, theAbortSignalStopsReading) {
    char folder[] = "/tmp/vexatestXXXXXX"; // the signal is not for other jobs of this user
    ASSERT_NE(mkdtemp(folder), nullptr);
    // Has to be set before the signal is created, and stays set until the end of the test.
    const platform::scoped_environment runtime("XDG_RUNTIME_DIR", folder);
    platform::named_signal signal;
    ASSERT_TRUE(signal.create(platform::abort_job_signal));
    // Opened before the signal is set, so that the next check is about reading a page and not
    // about opening.
    const auto assembly = open(package);
    signal.set();
    // The signal stops an assembly that is already open as well as a new one. After the reset a
    // fresh assembly reads as usual.
    EXPECT_EQ(errorOf([&] { assembly->getDocument(2)->getPage(1)->getContent(); }), errAborted);
    EXPECT_EQ(errorOf([&] { open(package); }), errAborted);
    signal.reset();
    EXPECT_EQ(pagesOf(open(package)), "12||34|");
    platform::named_signal::remove(platform::abort_job_signal);
    platform::remove_directory(folder);
}

TEST_F(XPSInput, ticketsAndCorePropertiesReachTheirOwners) {
    int copies = 0;
    // The sequence gets a ticket with 1, the first document one with 2 and its second page one
    // with 3. Each also has a relationship of the same type to an external target, which must not
    // take the place of the real ticket.
    for (const CEDLString owner : {"/seq.fdseq", "/1/doc.fdoc", "/1/2.fpage"}) {
        package.relate(owner, package.flavour.printTicket->text, owner + ".ticket");
        package.relate(owner, package.flavour.printTicket->text, "http://host/a.ticket", "TargetMode='External'");
        package.parts[owner + ".ticket"] = ticketWith(++copies);
    }
    package.relate("/", xpsrelationship::coreProperties, "p.core");
    package.parts["/p.core"] = CEDLString("<coreProperties xmlns='") + xpsnamespace::coreProperties +
                               "'><title xmlns='" + xpsnamespace::dublinCoreElements +
                               "'>A &amp; B</title><created xmlns='" + xpsnamespace::dublinCoreTerms +
                               "'>2012-05-03T10:20:30Z</created></coreProperties>";
    const auto assembly = open(package);
    // Each owner returns only its own ticket: page 1 has none, and it doesn't show the one of its
    // document or of the sequence.
    EXPECT_EQ(valueIn(assembly->getJobTicket()), u"1");
    EXPECT_EQ(valueIn(assembly->getDocument(0)->getJobTicket()), u"2");
    EXPECT_EQ(valueIn(assembly->getDocument(0)->getPage(0)->getJobTicket()), u"none");
    EXPECT_EQ(valueIn(assembly->getDocument(0)->getPage(1)->getJobTicket()), u"3");

    PValue title, created;
    assembly->getCoreProperties()->getValue(IDOMMetadata::eCoreProperties, "title", title);
    assembly->getCoreProperties()->getValue(IDOMMetadata::eCoreProperties, "created", created);
    // The entity in the title is resolved, and the date arrives as a time value, not as text.
    EXPECT_EQ(title.getWideString(), u"A & B");
    EXPECT_EQ(dynamicCast<IEDLTime>(created.getCounted())->getData().year, 2012);
}

TEST_F(XPSInput, aChangedTicketStaysWithItsPageAlone) {
    // Both pages share one ticket part with the value 3, so a change that leaked into the shared
    // ticket would show on the other page.
    for (const char* page : {"/1/1.fpage", "/1/2.fpage"})
        package.relate(page, package.flavour.printTicket->text, "/a.ticket");
    package.parts["/a.ticket"] = ticketWith(3);
    // Changes the parameter in place, so the page's ticket must have it already.
    const auto change = [](const shared_ptr<IPage>& page, const char16_t* value) {
        page->getJobTicket()
            ->findNodeByName(IDOMJobTkNode::eKindParameterInit, u"N", "uri")
            ->getValue()
            ->setValue(PValue(CEDLWString(value)));
    };
    // Transforms replace the content by a changed copy.
    const auto edit = [this](const shared_ptr<IPage>& page, bool replaces) {
        if (replaces)
            page->setContent(dynamicCast<IDOMFixedPage>(page->getContent()->cloneTree(root.get())));
        else
            page->editContent();
    };
    // The page is edited before the change or not, and its content is replaced by a copy or edited
    // in place. A failure is labelled with the two flags, "10" being an edit before the change
    // without replacing.
    for (const auto& [editsFirst, replaces] : {std::pair(true, false), {false, false}, {true, true}, {false, true}}) {
        SCOPED_TRACE(std::to_string(editsFirst) + std::to_string(replaces));
        const auto assembly = open(package);
        const shared_ptr<IPage> page = assembly->getDocument(0)->getPage(0);
        page->getContent();
        if (editsFirst)
            edit(page, replaces);
        page->markMetadataShared(); // The change then goes to a fresh record.
        change(page, u"new");
        // Editing the content after the change must not bring back the old ticket.
        edit(page, replaces);
        // The clone starts with the changed ticket and then goes its own way: its new value must
        // not reach the page it came from.
        const shared_ptr<IPage> copy = page->clone();
        change(copy, u"newer");
        EXPECT_EQ(valueIn(copy->getJobTicket()), u"newer");
        EXPECT_EQ(valueIn(page->getJobTicket()), u"new");
        EXPECT_EQ(valueIn(assembly->getDocument(0)->getPage(1)->getJobTicket()), u"3");
        // Reverting drops the change to the ticket along with the edits, so the value from the
        // package is back.
        page->revert();
        EXPECT_EQ(valueIn(page->getJobTicket()), u"3");
    }
}

TEST_F(XPSInput, damagedTicketsThumbnailsMetadataAndOutlinesAreLeftOut) {
    package.relate("/seq.fdseq", package.flavour.printTicket->text, "/a.ticket");
    package.relate("/3/2.fpage", package.flavour.printTicket->text, "/a.ticket");
    package.relate("/", xpsrelationship::coreProperties, "p.core");
    package.relate("/1/doc.fdoc", package.flavour.documentStructure->text, "/a.struct");
    // The broken ticket also serves as the thumbnail of the package and of the first page.
    for (const char* owner : {"/", "/1/1.fpage"})
        package.relate(owner, xpsrelationship::thumbnail, "/a.ticket");
    // The parts exist, but their markup breaks off within the first tag.
    for (const char* part : {"/a.ticket", "/p.core", "/a.struct"})
        package.parts[part] = "<cut";
    TestPackage untyped = package;
    CEDLString& types = untyped.parts[xpsContentTypesPartName];
    // Replaces the quote and the first letter, so that 'ticket' becomes 'xicket' and the content
    // types no longer say what these parts are.
    for (const char* extension : {"'ticket'", "'core'", "'struct'"})
        types.replace(types.find(extension), 2, "'x");
    TestPackage endless = package;
    // Well-formed, but with a title of 20 MiB, which packs to little. Metadata of such a size is
    // left out like damaged metadata.
    endless.parts["/p.core"] = CEDLString("<coreProperties xmlns='") + xpsnamespace::coreProperties + "' xmlns:d='" +
                               xpsnamespace::dublinCoreElements + "'><d:title>" + CEDLString(20 << 20, 'x') +
                               "</d:title></coreProperties>";
    for (const TestPackage& damaged : {package, untyped, endless}) {
        CLossReport losses;
        const CLossScope scope(&losses);
        const auto assembly = open(damaged);
        // Nothing of this is needed to draw, so each page must be there without an error.
        EXPECT_EQ(pagesOf(assembly), "12||34|");
        EXPECT_EQ(valueIn(assembly->getJobTicket()), u"none");
        EXPECT_EQ(losses.describe().size(), 4u); // the tickets count as one kind
    }
}

TEST_F(XPSInput, linksAndTheOutlineLeadToNamesWithinTheirDocuments) {
    // Extends the last page entry of a document, so its second page announces the name Here and
    // one more. Both documents have a Here, which lets the links below show which of them is
    // meant.
    const auto announce = [&](const CEDLString& document, const CEDLString& name) {
        CEDLString& text = package.parts[document];
        text.replace(text.rfind("/>"), 2,
                     "><PageContent.LinkTargets><LinkTarget Name='Here'/><LinkTarget Name='" + name +
                         "'/></PageContent.LinkTargets></PageContent>");
    };
    announce("/1/doc.fdoc", "One");
    announce("/3/doc.fdoc", "Three");
    // Places with a point are the document and the page counted from 0, while "page 3" counts
    // through the whole package from 1. A name is looked for in the document that the link gives.
    // If that doesn't exist, as with ../doc.fdoc, the link's own document comes first and then the
    // others: Here gives 0.1, but Three gives 2.1. A number after the sequence is a page. External
    // addresses stay as they are written, even with a blank or a lone percent sign.
    const std::pair<const char*, CEDLString> links[] = {{"#Here", "0.1"},
                                                        {"../3/doc.fdoc#Here", "2.1"},
                                                        {"/3/2.fpage#Here", "2.1"},
                                                        {"../doc.fdoc#Here", "0.1"},
                                                        {"../doc.fdoc#Three", "2.1"},
                                                        {"2.fpage", "page 2"},
                                                        {"/3/doc.fdoc", "page 3"},
                                                        {"/seq.fdseq#Three", "2.1"},
                                                        {"/seq.fdseq#3", "page 3"},
                                                        {"http://host/a.fdoc#b", "http://host/a.fdoc#b"},
                                                        {"http://host/a b", "http://host/a b"},
                                                        {"file:///100%.pdf", "file:///100%.pdf"},
                                                        {"no uri", "none"}};
    CEDLString paths;
    // One path for each link, in the order of the table, so that both can be walked in step below.
    for (const auto& [link, place] : links)
        paths += CEDLString("<Path FixedPage.NavigateUri='") + link + "'/>";
    package.parts["/1/1.fpage"] = package.page(paths);
    package.parts["/1/2.fpage"] = package.page("<Path Name='Here'/>");
    package.relate("/1/doc.fdoc", package.flavour.documentStructure->text, "doc.struct");
    package.parts["/1/doc.struct"] =
        "<DocumentStructure xmlns='" + package.flavour.documentStructure->text + "' xmlns:mc='" +
        xpsnamespace::markupCompatibility +
        "' xmlns:u='urn:unknown' mc:Ignorable='u'><DocumentStructure.Outline><DocumentOutline xml:lang='en'>"
        "<OutlineEntry Description='A' OutlineTarget='doc.fdoc#One' u:icon='1'/>"
        "<OutlineEntry Description='B' OutlineTarget='#a' OutlineLevel='3'/>"
        "<mc:AlternateContent><mc:Choice Requires='u'><u:Entry/></mc:Choice><mc:Fallback>"
        "<OutlineEntry Description='C' OutlineTarget='#a' OutlineLevel='2'/></mc:Fallback></mc:AlternateContent>"
        "<OutlineEntry Description='D' OutlineTarget='#a' OutlineLevel='2000000000'/>"
        "</DocumentOutline></DocumentStructure.Outline><Story StoryName='s'/></DocumentStructure>";

    const auto assembly = open(package);
    // The null check has to come before the last cast, as what is left is taken for an internal
    // target and used at once. Such a target has only an id, which the assembly turns into a
    // document and a page.
    const auto placeOf = [&](const shared_ptr<IDOMTarget>& target) -> CEDLString {
        if (const auto page = dynamicCast<IDOMPageTarget>(target))
            return "page " + std::to_string(page->getPageIndex());
        if (const auto external = dynamicCast<IDOMExternalTarget>(target))
            return external->getURI();
        if (!target)
            return "none";
        uint32_t document = 0, page = 0;
        assembly->findPageByDOMid(dynamicCast<IDOMInternalTarget>(target)->getTargetID(), document, page);
        return std::to_string(document) + "." + std::to_string(page);
    };
    const auto content = assembly->getDocument(0)->getPage(0)->getContent();
    auto* path = static_cast<IDOMPathNode*>(content->firstChild());
    // The id of the target is the one that the path with the name Here carries on the second page.
    EXPECT_EQ(dynamicCast<IDOMInternalTarget>(path->getTarget())->getTargetID(),
              assembly->getDocument(0)->getPage(1)->getContent()->firstChild()->getUserData());
    for (const auto& [link, place] : links) {
        EXPECT_EQ(placeOf(path->getTarget()), place) << link;
        path = static_cast<IDOMPathNode*>(path->nextSibling());
    }

    // A has no level and stands at the top. B asks for level 3 right below it, so an entry without
    // a value fills level 2. C has level 2 and comes from the fallback, as u isn't understood; it
    // becomes the second child of A. D's level of two billion must not create an entry for each
    // level between.
    const auto outline = assembly->getDocument(0)->getOutline();
    const auto a = outline->getTree()->getRoot()->getChild(0);
    EXPECT_EQ(placeOf(a->getValue()->getTarget()), "0.1");
    EXPECT_EQ(a->getValue()->getLanguage(), u"en");
    EXPECT_FALSE(a->getChild(0)->getValue());
    EXPECT_EQ(a->getChild(0)->getChild(0)->getValue()->getTitle(), u"B");
    EXPECT_EQ(a->getChild(1)->getValue()->getTitle(), u"C");
}

TEST_F(XPSInput, documentsBehindTheLastPageThatIsWantedAreNotRead) {
    // Four documents with 2, 0, 1 and 1 pages, the last of which lacks its list. Reading it would
    // be an error, which makes it a probe for how far the reader goes.
    TestPackage lacking({{numbered(1), numbered(2)}, {}, {numbered(3)}, {numbered(4)}});
    lacking.parts.erase("/4/doc.fdoc");
    // Pages 1 and 2 are both in the first document, so one is enough. Page 3 is in the third, and
    // the empty second counts on the way there.
    for (const auto& [lastPage, documents] : {std::pair{1, 1U}, {2, 1U}, {3, 3U}}) {
        const shared_ptr<IXPSInput> reader = input();
        reader->setLastPage(uint32_t(lastPage));
        const shared_ptr<IDocumentAssembly> assembly = reader->open(memory(pack(lacking)));
        EXPECT_EQ(assembly->getNumDocuments(), documents) << lastPage;
        EXPECT_NO_THROW(assembly->throwInputError()) << lastPage;
    }
    // Without a last page the reader gets to the fourth document, and its error shows.
    EXPECT_NE(errorOf([&] { open(lacking)->throwInputError(); }), 0);
}

TEST_F(XPSInput, documentsAndPagesThatAreNamedWithoutEndAreRefused) {
    // A fixed budget, so that the outcome doesn't depend on the surroundings. It has to suffice
    // for 5000 different documents of one page each.
    const platform::scoped_environment small("VEXA_WORK_BUDGET", "1000000000");
    TestPackage mailing(std::vector<TestPackage::Pages>(5000, {""}));
    EXPECT_EQ(open(mailing)->getNumDocuments(), 5000u);

    // Finds the first such element in each part and puts count copies in front of it, so a count
    // of 3000 gives 3001 references to the same target. The element must end in "/>", as that is
    // where the copy stops.
    const auto repeated = [](const char* element, int count, TestPackage package) {
        for (auto& [name, part] : package.parts)
            if (const size_t at = part.find(element); at != part.npos) {
                const CEDLString reference = part.substr(at, part.find("/>", at) + 2 - at);
                for (int i = 0; i < count; ++i)
                    part.insert(at, reference);
            }
        return package;
    };
    const auto countDocuments = [this](const TestPackage& package) { open(package)->getNumDocuments(); };
    const TestPackage onePage({{""}}), manyPages = repeated("<PageContent", 3000, onePage);
    // The sum is what counts. 50,001 references to one small document are too many, and 3001 pages
    // in one document are fine, but 51 references to that document make 153,051 pages and are
    // refused.
    EXPECT_EQ(errorOf([&] { countDocuments(repeated("<DocumentReference", 50'000, onePage)); }), errTooMuchWork);
    EXPECT_NO_THROW(countDocuments(manyPages));
    EXPECT_EQ(errorOf([&] { countDocuments(repeated("<DocumentReference", 50, manyPages)); }), errTooMuchWork);
}

// Mailings have documents by the hundred thousand, and some writers state the type of each part.
TEST_F(XPSInput, anOpenPackageNeedsLittleMemoryForEachDocument) {
    constexpr size_t count = 5000;
    TestPackage mailing(std::vector<TestPackage::Pages>(count, {""}));
    CEDLString& types = mailing.parts[xpsContentTypesPartName];
    for (size_t i = 1; i <= count; ++i)
        types.insert(types.size() - 8, "<Override PartName='/" + std::to_string(i) + "/1.fpage' ContentType='" +
                                           xpscontenttype::fixedPage + "'/>");
    const shared_ptr<IInputStream> file = memory(pack(mailing));
    // Taken after the package was built and packed, so that only the memory of the reader is
    // measured.
    const size_t before = mallinfo2().uordblks;
    const shared_ptr<IDocumentAssembly> assembly = input()->open(file);
    EXPECT_EQ(assembly->getNumDocuments(), count);
    const size_t opened = mallinfo2().uordblks;
    // Less than 1000 bytes for each document, or 5 MB for the 5000.
    EXPECT_LT((opened - before) / count, 1000u);
    for (uint32_t i = 0; i < count; ++i) {
        EXPECT_EQ(assembly->getDocument(i)->getPage(0)->getCropBox().width, 40);
        // Each document is released after its page was used. What stays behind may be no more than
        // 250 bytes for each, or else a long mailing would fill the memory page by page.
        dynamic_cast<CDocAssembly&>(*assembly).releaseDocument(i);
    }
    EXPECT_LT((mallinfo2().uordblks - opened) / count, 250u);
}

TEST_F(XPSInput, theFilterWritesThePagesOfItsRange) {
    const struct {
        const char* key;
        const char16_t* range;
        const char* pages;
    } cases[] = {{"xpsin_includepages", u"2,3", "2||3|"},
                 {"xpsin_includepages", u"3,-1", "||34|"},
                 {"xpsin_excludepages", u"1,1", "2||34|"},
                 {"xpsprovider", u"xps", "12||34|"}};
    // The range counts pages through all documents: 2,3 takes the second page of the first
    // document and the first of the third. An end of -1 means up to the last page. Documents
    // without a page in the range are still written, hence the bars that stand alone. The last
    // case only replaces the provider and gets all pages.
    for (const auto& [key, range, pages] : cases) {
        ASSERT_TRUE(startFilter(package, {{key, range}})->execute());
        EXPECT_EQ(written(), pages);
        EXPECT_TRUE(output->root->isComplete());
    }
    // An unknown provider already prevents the job from being made. A package without a single
    // page does get a job, which then fails when it is run.
    EXPECT_FALSE(startFilter(package, {{"xpsprovider", u"other"}}));
    const auto empty = startFilter(TestPackage(std::vector<TestPackage::Pages>(1)), {{"xpsprovider", u"xps"}});
    EXPECT_FALSE(empty->execute());
    EXPECT_EQ(empty->getStatus(), errXPSProvider);
}

TEST_F(XPSInput, theFilterAnswersPageEventsAndLetsTicketsBeChanged) {
    package.relate("/3/1.fpage", package.flavour.printTicket->text, "/a.ticket");
    package.parts["/a.ticket"] = ticketWith(1);
    root->getLiteMessageHandler()->subscribe(
        9,
        [](CLiteMessage& message) {
            // The cast relies on the subscription to this one message type. The ticket may be
            // absent or of another class, which the next line checks.
            const auto& event = static_cast<CEDLConsumerEventJobTkProcess&>(message);
            if (const auto ticket = dynamicCast<IDOMJobTkContent>(event.jobTicket))
                ticket->setParameterInit(ticket->findNamespaceByUri("uri"), "N", PValue(u"changed"));
            return 0;
        },
        this);
    const auto job = startFilter(package, {{"xpsin_pagemode", u"on"}});
    // Pages count from 0 here, so 2 is the page with the number 3. It is asked for twice and
    // written once. 9 doesn't exist and -1 adds nothing to the output. Page 1 is wanted without
    // its content.
    for (const auto& [page, headerOnly] : {std::pair{2, false}, {2, false}, {9, false}, {1, true}, {-1, false}}) {
        CEDLXPSGetPageEventParams request;
        request.page = page;
        request.headerOnly = headerOnly;
        post(1001, std::move(request));
    }
    // After this message a run writes nothing, although requests are waiting; they are carried out
    // once the next message has been posted.
    post(1003);
    job->run(20);
    EXPECT_FALSE(output->root->hasChildren());
    post(1004);
    ASSERT_TRUE(job->execute());
    // The header of page 2 shows as "-", the empty document keeps its bar, and page 3 is complete.
    EXPECT_EQ(written(), "-||3|");
    // The change that the subscriber made to the ticket during the event has reached the page that
    // was written.
    EXPECT_EQ(valueIn(getJobTicketOf(output->root->firstChild()->lastChild()->getFirstChild())), u"changed");
}

} // namespace DrunVexa
