/*
 * Checks the storage's numbering, bookmark walk, name trees, actions and form fonts on small
 * hand-made documents, and the conversion between file names and URIs. The fixture fills the
 * storage with objects written in PDF syntax, and results are mostly compared as text in that
 * syntax, where "-" stands for nothing. Several cases hold loops or damaged values on purpose, so
 * they also check that the walks end.
 */
#include "drunvexa/pdfmeta/storagetest.h"

#include "controller/values/filespec.h"
#include "controller/values/filespecpath.h"
#include "controller/values/pvalue.h"
#include "dom/documents/domdocument.h"
#include "dom/domproperties.h"
#include "dom/documents/domtarget.h"

using namespace DIZ;
using namespace DrunVexa;

namespace {

class Storage : public StorageTest {
protected:
    shared_ptr<IDOMTarget> uri(const char* text) {
        const auto target = createInstance<IDOMExternalTarget>(factory, classid::CDOMExternalTarget);
        target->setURI(text);
        return target;
    }
    // The holder starts with a Dest, which has to vanish exactly when an action is written. A
    // refused target must leave it in place.
    CEDLString actionOf(const shared_ptr<IDOMTarget>& target) {
        const auto holder = dynamicCast<IPDFDictionary>(parse("<< /Dest /old >>"));
        const bool isWritten = storage->writeTargetAction(target, *holder, "A");
        EXPECT_NE(isWritten, bool(holder->get("Dest")));
        return show(holder->get("A"));
    }
    // Field 1 lists itself among its Kids, so the scan must cope with a loop before it gets to the
    // value in field 2. Font is direct inside object 3, which makes 3 the object to be marked.
    // Setting object 3 anew gives each call an empty fonts dictionary.
    CFormFonts prepareFonts(const CEDLString& value, CJKLanguage preferred) {
        set(1, "<< /Kids [1 0 R 2 0 R] >>");
        set(2, "<< >>");
        dynamicCast<IPDFDictionary>(storage->lookupReference(ref(2)))->put("V", IPDFString::createTextString(value));
        set(3, "<< /Font << >> >>");
        storage->setCatalogEntry("AcroForm", parse("<< /Fields [1 0 R] /DR 3 0 R >>"));
        return prepareForFormFonts(storage, preferred);
    }
};

} // namespace

// The first range shrinks from {0, 2} to {1, 1}. Once 9 is taken no range is left, so
// allocateReference gives null and addObject throws.
TEST_F(Storage, numbersComeFromTheRangesAndNeverZero) {
    storage->addFreeObjectNumbers(0, 2);
    storage->addFreeObjectNumbers(5, 2);
    storage->addFreeObjectNumbers(9, 1);
    for (const char* expected : {"1 0 R", "5 0 R", "6 0 R", "9 0 R", "-"})
        EXPECT_EQ(show(storage->allocateReference()), expected);
    EXPECT_EQ(errorOf([&] { storage->addObject(parse("1")); }), errUndefined);
}

TEST_F(Storage, bookmarksAreWalkedInOrderAndOnce) {
    storage->setCatalogEntry("Outlines", object(1));
    set(1, "<< /First 2 0 R >>");
    set(2, "<< /Parent 1 0 R /Count -2 /First 3 0 R /Next 5 0 R >>");
    set(3, "<< /Parent 2 0 R /Count 1 /Next 4 0 R >>");
    set(4, "<< /Parent 2 0 R >>");
    // Item 5 ends properly, then points back to 2, then names itself as its parent. The walk must
    // be the same each time. The negative Count of item 2 doesn't hide its children.
    for (const char* last : {"<< /Parent 1 0 R >>", "<< /Next 2 0 R >>", "<< /Parent 5 0 R >>"}) {
        set(5, last);
        CEDLString walk;
        int32_t level = 0;
        for (auto item = storage->nextOutlineItem(nullptr, level); item; item = storage->nextOutlineItem(item, level))
            walk += std::to_string(item->getValue().objectNumber) + ":" + std::to_string(level) + " ";
        EXPECT_EQ(walk, "2:0 3:1 4:1 5:0 ") << last;
    }
}

TEST_F(Storage, namesAreFoundByAllTheirBytes) {
    using namespace std::string_view_literals;
    set(1, "<< /Kids [1 0 R 2 0 R 3 0 R] >>");
    set(2, "<< /Limits [(m) (p)] /Kids [<< /Names [(a) 1 (n) 2 (n) 3] >>] >>");
    set(3, "<< /Names [(\0x) 4 (\0y) 9 0 R (odd)] >>"sv);
    // The "a" lies in the leaf but outside the limits m to p of the node above, so it isn't found.
    // The keys with a leading zero byte differ only after it, which a comparison as C strings
    // would miss. The "odd" key has no value.
    const std::pair<std::string_view, const char*> cases[] = {
        {"n", "3"}, {"a", "-"}, {"\0x"sv, "4"}, {"\0y"sv, "9 0 R"}, {"odd", "-"},
    };
    for (const auto& [key, value] : cases)
        EXPECT_EQ(show(storage->lookupNameTree(CEDLString(key), object(1))), value);
}

TEST_F(Storage, targetsBecomeActions) {
    // The box starts at 10, 20 and is 100 wide and 200 high, so its top is at 220. With a user
    // unit of 2, a distance of 96 becomes 96 * 0.75 / 2 = 36. The view's top is therefore 220 - 36
    // = 184, its bottom 220 - 72 = 148 and its right edge 10 + 72 = 82. The left was never set and
    // gives null.
    setPage(1, "<< >>", {10, 20, 100, 200}, 2);
    const auto view = createInstance<IDOMPageRectTarget>(factory, classid::CDOMPageRectTarget);
    view->setPageID(catalog->registerReference(1, 0));
    view->setTop(96);
    view->setRight(192);
    view->setBottom(192);
    view->setZoom(1.5);
    const std::pair<IDOMPageRectTarget::eFitType, const char*> fits[] = {
        {IDOMPageRectTarget::eFitXYZ, "/XYZ null 184 1.5"},
        {IDOMPageRectTarget::eFitR, "/FitR null 148 82 184"},
        {IDOMPageRectTarget::eFitBH, "/FitBH 184"},
        {IDOMPageRectTarget::eFitB, "/FitB"},
    };
    for (const auto& [type, operands] : fits) {
        view->setFitType(type);
        EXPECT_EQ(actionOf(view), CEDLString("<</D [1 0 R ") + operands + "] /S /GoTo /Type /Action>>");
    }
    // No page is registered under object 2, so nothing is written.
    view->setPageID(catalog->registerReference(2, 0));
    EXPECT_EQ(actionOf(view), "-");

    // The é is two bytes in UTF-8, each of which turns into a question mark in F. UF keeps it as
    // the single byte e9.
    EXPECT_EQ(actionOf(uri("file:///C:/a%20%C3%A9.pdf")), "<</F <</F (/C/a ?"
                                                          "?.pdf) /UF (/C/a \xe9.pdf)>> /S /Launch /Type /Action>>");
    // Pages count from 1 in the URI and from 0 in the action, so page=2 becomes 1. Since page=0
    // names no page, that file is merely launched, as is one that isn't a PDF. The ending is
    // recognised in capitals too.
    const std::pair<const char*, const char*> places[] = {
        {"a.PDF#zoom=50&page=2",
         "<</D [1 /XYZ null null null] /F <</F (a.PDF) /UF (a.PDF)>> /S /GoToR /Type /Action>>"},
        {"a.pdf#page=3&view=FitR,1,null,3.5,4",
         "<</D [2 /FitR 1 null 3.5 4] /F <</F (a.pdf) /UF (a.pdf)>> /S /GoToR /Type /Action>>"},
        {"a.pdf#page=1&view=XYZ,1e999,,x", // damaged numbers
         "<</D [0 /XYZ null null null] /F <</F (a.pdf) /UF (a.pdf)>> /S /GoToR /Type /Action>>"},
        {"a.pdf#nameddest=x%26y", "<</D (x&y) /F <</F (a.pdf) /UF (a.pdf)>> /S /GoToR /Type /Action>>"},
        {"a.pdf#page=0", "<</F <</F (a.pdf) /UF (a.pdf)>> /S /Launch /Type /Action>>"},
        {"a.html#page=2", "<</F <</F (a.html) /UF (a.html)>> /S /Launch /Type /Action>>"},
    };
    for (const auto& [place, action] : places)
        EXPECT_EQ(actionOf(uri(place)), action);
    // An empty chain gives no action. Otherwise the first target becomes the action itself and the
    // others follow in its Next.
    const auto chain = createInstance<IDOMActionArray>(factory, classid::CDOMActionArray);
    EXPECT_EQ(actionOf(chain), "-");
    chain->appendTarget(uri("mailto:a"));
    chain->appendTarget(uri("b:"));
    EXPECT_EQ(actionOf(chain), "<</Next [<</S /URI /Type /Action /URI (b:)>>] /S /URI /Type /Action /URI (mailto:a)>>");
}

TEST_F(Storage, aDocumentsOpenActionReachesItsCatalogue) {
    setPage(1, "<< >>");
    const auto document = createInstance<IDOMFixedDocument>(factory, classid::CDOMFixedDocument);
    // This property is how the document gets to the storage.
    document->setProperty(nodekey::pdfMetadata, PValue(shared_ptr<IEDLObject>(storage)));
    const auto page = createInstance<IDOMPageTarget>(factory, classid::CDOMPageTarget);
    page->setPageIndex(1);
    EXPECT_TRUE(document->setOpenAction(page));
    EXPECT_TRUE(storage->isCatalogChanged());
    // There is no page 2, so the call fails and the earlier OpenAction stays, as the check below
    // shows.
    page->setPageIndex(2);
    EXPECT_FALSE(document->setOpenAction(page));
    EXPECT_EQ(at(storage->getCatalog(), {"OpenAction", "D"}), "[1 0 R /Fit]");
    EXPECT_TRUE(document->setOpenAction(nullptr));
    EXPECT_EQ(at(storage->getCatalog()), "<<>>");
}

TEST_F(Storage, fieldValuesGetFontsForTheirScripts) {
    // A count of 0 makes a range without end, so the numbers can't run out.
    storage->addFreeObjectNumbers(10, 0);
    const struct {
        const char *value, *ordering;
        std::vector<const char*> fonts;
    } cases[] = {
        {"plain", "", {}},
        {"漢字", "CNS1", {"EAF-MingLiU"}},
        {"한글 漢", "Korea1", {"EAF-Batang"}},
        {"汉", "GB1", {"EAF-SimHei"}},
        {"한 かな", "CNS1", {"EAF-MingLiU", "EAF-Batang", "EAF-MSGothic"}},
    };
    for (const auto& c : cases) {
        // Han alone gets the preferred CNS1, while the simplified character settles on GB1 without
        // it. The plain text comes first, before anything has marked object 3.
        const CFormFonts result = prepareFonts(c.value, eCJKCNS1);
        prepareForFormFonts(storage, eCJKCNS1); // finds them all
        const auto fonts = dynamicCast<IPDFDictionary>(find(object(3), {"Font"}));
        EXPECT_EQ(result.cidOrdering, c.ordering);
        EXPECT_EQ(result.hasCompositeFont, !c.fonts.empty());
        EXPECT_EQ(isChanged(3), !c.fonts.empty());
        EXPECT_EQ(fonts->getLength(), c.fonts.size());
        for (const char* key : c.fonts)
            EXPECT_EQ(at(fonts, {key, "Subtype"}), "/Type0") << c.value;
    }
    // The cases add 0, 1, 1, 1 and 3 fonts, six in all, with three objects each. The repeated
    // calls must have added none.
    EXPECT_EQ(storage->getNextFreeNumber(), 10 + 6 * 3);
    const auto widthsOf = [&](const char* key) {
        return at(dynamicCast<IPDFArray>(find(object(3), {"Font", key, "DescendantFonts"}))->get(0), {"W"});
    };
    // These fonts come from the last case. A lone CID between two ranges gets a list of its own,
    // while neighbours share one, as Batang's do from CID 1.
    EXPECT_TRUE(widthsOf("EAF-MSGothic").starts_with("[1 95 500 97 [500] 99 105 500 107 [500] "));
    EXPECT_TRUE(widthsOf("EAF-Batang").starts_with("[1 [332 313 418 625 563 "));
}

TEST(FileNames, becomeURIsAndComeBack) {
    // Relative names are joined to /base. A percent sign in a plain name is escaped, but in a URI
    // an existing %20 stays as it is. The fragment #top is lost on the way back. The last name
    // climbs above the root, which must fail and leave the URI empty.
    const struct {
        const char *name, *uri, *back;
        bool resolved;
    } cases[] = {
        {"dir/./50% #1?.pdf", "file:///base/dir/50%25%20%231%3f.pdf", "/base/dir/50% #1?.pdf", false},
        {"../tmp", "file:///tmp", "/tmp", true},
        {"/c/é.pdf", "file:///c/%c3%a9.pdf", "/c/é.pdf", false},
        {"http://host/a b%20c#top", "http://host/a%20b%20c#top", "http://host/a b c", true},
        {"file://localhost/a/b", "file://localhost/a/b", "/a/b", true},
        {"a/../../../b", "", "", false},
    };
    for (const auto& c : cases) {
        CEDLString uri;
        bool resolved;
        // An empty expected URI stands for a name that can't be resolved.
        EXPECT_EQ(IFileSpecAsFileReference::resolveToURI(uri, c.name, resolved, u"/base"), *c.uri != 0) << c.name;
        EXPECT_EQ(uri, c.uri);
        EXPECT_EQ(resolved, c.resolved) << c.name;
        EXPECT_EQ(fileSpecStrFromURI(uri), c.back);
    }
}
