// What the pages of PDF files tell through the engine beside their look: annotations, text, fonts and inks.
#include "drunvexa/annotationprinter.h"
#include "drunvexa/pdfdoc/objectstoredict.h"
#include "drunvexa/pdfin/pdftest.h"
#include "drunvexa/standardfonts.h"
#include "drunvexa/textrun.h"

#include "controller/edlerror.h"
#include "dom/documents/domoutline.h"
#include "dom/resources/domfontopentype.h"
#include "dom/resources/domfonttype3.h"
#include "dom/nodes/domform.h"
#include "dom/nodes/domgroup.h"
#include "dom/nodes/dompage.h"
#include "dom/nodes/dompath.h"
#include "dom/geometry/domgeometry.h"
#include "dom/paint/dombrush.h"
#include "common/libfont/fontlibrary.h"
#include "controller/testerrors.h"
#include "platform/testhost.h"

#include <sys/resource.h>

using namespace DIZ;
using namespace DrunVexa;
using namespace DrunVexa::pdftest;

namespace {

// It has no descriptor and no font file, so the engine has to supply the glyphs.
const CEDLString helvetica = "<< /Type /Font /Subtype /Type1 /BaseFont /Helvetica >>";
// The only glyph is A at code 65, and its procedure is object 26, which a file with this font must
// define. The identity matrix makes glyph units as large as text units, so the width of 1 is a
// whole em.
const CEDLString type3Font =
    "<< /Subtype /Type3 /Name /T /FontMatrix [1 0 0 1 0 0] /FontBBox [0 0 1 1] /FirstChar 65 /LastChar 65 "
    "/Widths [1] /Encoding << /Differences [65 /A] >> /CharProcs << /A 26 0 R >> >>";
// The d1 operator gives the width 1 and the box 0 0 1 1, which the square that follows fills
// completely.
const CEDLString type3Glyph = stream("1 0 0 0 1 1 d1 0 0 1 1 re f"); // object 26

// The tests describe a file as a map from object numbers to source text. They lay their own
// objects over those of a small base file with the function with, where an object of the same
// number replaces the earlier one, then open the result and compare short strings that sum up what
// was found.
class PageDetails : public PDFFileTest {
protected:
    // The page shows the letter A at size 9 in the font, which is object 5. The part becomes
    // object 26, which the font may use as its glyph procedure or as its font file.
    std::vector<shared_ptr<ITextRun>> runsIn(const CEDLString& font, const CEDLString& part = type3Glyph) {
        return open(with(onePage, {{3, "<< /Type /Page /Parent 2 0 R /Contents 4 0 R "
                                       "/Resources << /Font << /F 5 0 R >> >> >>"},
                                   {4, stream("BT /F 9 Tf (A) Tj ET")},
                                   {5, font},
                                   {26, part}}))
            ->getPage(0)
            ->getTextRuns();
    }
    // A bar ends each run, so the result tells where the text is divided as well as what it says:
    // two runs give "one|two|".
    static CEDLString textOf(const std::vector<shared_ptr<ITextRun>>& runs) {
        CEDLString text;
        for (const shared_ptr<ITextRun>& run : runs)
            text += run->getTextUtf8() + "|";
        return text;
    }
    // The page indexes follow each other without a separator, so 0, 1 and 2 give "012". This is
    // clear only for indexes below ten.
    static CEDLString textOf(const std::vector<uint32_t>& pages) {
        CEDLString text;
        for (const uint32_t page : pages)
            text += std::to_string(page);
        return text;
    }
    // Three pages. The first two inherit object 9 as their resources; the last has object 10.
    static Objects threePages(const Objects& more) {
        // Object 6 is reached only through the appearance of the second page's annotation, so
        // whatever its resources hold has to be reported for page index 1 alone. Callers supply
        // objects 6, 9 and 10.
        return with({{1, "<< /Type /Catalog /Pages 2 0 R >>"},
                     {2, "<< /Type /Pages /Kids [3 0 R 4 0 R 5 0 R] /Count 3 /MediaBox [0 0 9 9] /Resources 9 0 R >>"},
                     {3, "<< /Type /Page /Parent 2 0 R >>"},
                     {4, "<< /Type /Page /Parent 2 0 R /Annots [<< /AP << /N << /On 6 0 R >> >> >>] >>"},
                     {5, "<< /Type /Page /Parent 2 0 R /Resources 10 0 R >>"}},
                    more);
    }
};

} // namespace

// Appearances come as forms of their annotations and add nothing to the page's content. The list
// also has a reference to object 9, which doesn't exist, and a note without a rectangle, and
// neither may show up in the result.
TEST_F(PageDetails, appearancesAreFormsAndNoPartOfTheContent) {
    const CEDLString form = "/Subtype /Form /BBox [0 0 20 10] /Resources << /Font << /F " + helvetica + " >> >>";
    // Two objects are odd on purpose. Object 7 ends inside marked content and a saved state, and
    // its text must still be found. Object 10 is its own parent, so the search for an inherited
    // field type has to end by itself.
    const shared_ptr<IPage> page =
        open(with(onePage, {{3, "<< /Type /Page /Parent 2 0 R /Annots [5 0 R 9 0 R << /Subtype /Text >> 6 0 R] >>"},
                            {5, "<< /Subtype /Widget /F 4 /Rect [0 0 20 10] /AS /A /Parent 10 0 R "
                                "/AP << /N << /A 7 0 R /B 8 0 R >> /D << /A 8 0 R >> >> >>"},
                            {6, "<< /Subtype /Stamp /Rect [0 0 20 10] /AP << /N 7 0 R >> >>"},
                            {7, stream("BT /F 9 Tf (one) Tj ET /Tx BMC q", form)},
                            {8, stream("BT /F 9 Tf (two) Tj ET", form)},
                            {10, "<< /FT /Btn /Parent 10 0 R >>"}}))
            ->getPage(0);
    // An empty node may remain in the content, so a page without a first child passes, and so does
    // one whose first child has no children.
    EXPECT_FALSE(page->getContent()->getFirstChild() && page->getContent()->getFirstChild()->hasChildren());
    const auto describe = [&](const std::vector<shared_ptr<IAnnotation>>& annotations) {
        CEDLString text;
        for (const shared_ptr<IAnnotation>& annotation : annotations) {
            text += annotation->getSubtype() + ":";
            for (const shared_ptr<IAnnotationAppearance>& appearance : annotation->getAppearances())
                text += appearance->getStateName() + textOf(extractTextRuns(root.get(), appearance->getForm()));
        }
        return text;
    };
    // Only the widget has the print flag, which is 4. It comes with the one appearance that its
    // /AS chooses, and without a state name, so the text is "one" and not "Aone".
    EXPECT_EQ(describe(page->getPrintingAnnotations()), "Widget:one|");
    const std::vector<shared_ptr<IAnnotation>> annotations = page->getAnnotations();
    const CEDLString all = describe(annotations);
    // The two states of /N may come in either order, but the one of /D follows them. The stamp's
    // appearance has no states and thus no name before its text.
    EXPECT_TRUE(all == "Widget:Aone|Btwo|Atwo|Stamp:one|" || all == "Widget:Btwo|Aone|Atwo|Stamp:one|") << all;

    // The value of a button is a name, though the widget only inherits its type.
    const auto widget = dynamicCast<IWidgetAnnotation>(annotations.at(0));
    widget->setValue({"B"});
    EXPECT_TRUE(dynamicCast<IPDFName>(asDictionary(widget->getObjectStore()->getRoot())->get("V")));
    // The stamp had no flags so far. With the print flag it joins the widget, and two annotations
    // print.
    annotations.at(1)->setFlags(IAnnotation::eFlagPrint);
    EXPECT_EQ(page->getPrintingAnnotations().size(), 2U);
}

// Printing annotations can be fetched in portions through a cursor, so that a huge list needn't be
// read at once. The portions must give the same annotations as the whole list, even if the page
// loses them in between.
TEST_F(PageDetails, aCrowdedPageGivesItsAnnotationsInPortions) {
    // The nulls stand between the two notes. They make the list long enough to be divided while
    // only two entries are annotations.
    CEDLString between;
    for (int i = 0; i < 250000; ++i)
        between += " null";
    const CEDLString note = "<< /Subtype /FreeText /F 4 /DA (/F 9 Tf) /Rect [0 0 50 20] /Contents ";
    const shared_ptr<IDocument> document =
        open(with(onePage, {{3, "<< /Type /Page /Parent 2 0 R /Annots [5 0 R" + between + " 6 0 R] >>"},
                            {5, note + "(first) >>"},
                            {6, note + "(last) >>"}}));
    // The printer has to go on after the first portion, or "last" would be missing here.
    EXPECT_EQ(
        textOf(extractTextRuns(root.get(), CAnnotationPrinter(root).takeContent(*document, *document->getPage(0)))),
        "first|last|");

    const shared_ptr<IPage> page = document->getPage(0);
    EXPECT_EQ(page->getPrintingAnnotations().size(), 2U);
    // The cursor remembers the place in the list between the calls. The first portion ends
    // somewhere before the last note, so it holds a single annotation.
    CAnnotationCursor cursor;
    ASSERT_EQ(page->getPrintingAnnotations(cursor).size(), 1U);
    page->removeAllAnnotations(); // Another thread may do so while the page is drawn.
    const std::vector<shared_ptr<IAnnotation>> rest = page->getPrintingAnnotations(cursor);
    ASSERT_EQ(rest.size(), 1U);
    EXPECT_EQ(rest[0]->getContents(), "last");
    // A cursor without a list means that nothing is left. Whoever loops over the portions can tell
    // the end by this.
    EXPECT_FALSE(cursor.list);
}

// The widget has neither an appearance nor a default one, so it takes /DA from the form. That
// names the font by the resource key F, which /DR maps to Courier, and the printing copy must
// carry the font's real name instead.
TEST_F(PageDetails, fieldsThatPrintNameTheirFontsAsTheFontsDo) {
    const shared_ptr<IPage> page =
        open(with(onePage, {{1, "<< /Type /Catalog /Pages 2 0 R /AcroForm << /DA (/F 9 Tf 1 g) /DR 6 0 R >> >>"},
                            {3, "<< /Type /Page /Parent 2 0 R /Annots [5 0 R] >>"},
                            {5, "<< /Subtype /Widget /FT /Tx /V (text) /F 4 /Rect [0 0 20 10] >>"},
                            {6, "<< /Font << /F << /BaseFont /Courier >> >> >>"}}))
            ->getPage(0);
    const auto widget = dynamicCast<IWidgetAnnotation>(page->getPrintingAnnotations().at(0));
    const CEDLString appearance = widget->getDefaultAppearance().value_or("");
    // The fallbacks turn a missing or unreadable appearance into an empty name, which fails the
    // comparison and doesn't throw.
    EXPECT_EQ(parseDefaultAppearanceFont(appearance).value_or(CDefaultAppearanceFont()).name, "Courier");
    // Only the font's name is replaced. The colour operator behind it has to survive.
    EXPECT_TRUE(appearance.ends_with("1 g")) << appearance;
}

// Each form shows the next one twice.
TEST_F(PageDetails, textIsFoundBesideFormsWithoutEnd) {
    const platform::scoped_environment second("VEXA_WORK_BUDGET", "1000000000");
    for (const CEDLString innermost : {"0 0 1 1 re f", "BT /F 9 Tf (a) Tj ET"}) {
        const CEDLString font = "/Font << /F << /Subtype /Type1 /BaseFont /Courier >> >> ";
        Objects objects = with(onePage, {{3, "<< /Type /Page /Parent 2 0 R /Contents 4 0 R /Resources << " + font +
                                                 "/XObject << /X 10 0 R >> >> >>"},
                                         {4, stream("/X Do BT /F 9 Tf (end) Tj ET")}});
        // Objects 10 to 39 double the count at each of 30 steps, so object 40 would be shown 2^30
        // times, which is more than a thousand million. The search can't simply follow each path.
        for (int number = 10; number < 40; ++number)
            objects[number] = stream("/X Do /X Do", "/Subtype /Form /BBox [0 0 72 144] /Resources << /XObject << /X " +
                                                        std::to_string(number + 1) + " 0 R >> >>");
        objects[40] = stream(innermost, "/Subtype /Form /BBox [0 0 72 144] /Resources << " + font + ">>");
        const shared_ptr<IDOMFixedPage> content = open(objects)->getPage(0)->getContent();
        CEDLString text;
        // The assignment is inside the call, so the text stays empty when the extraction throws.
        const int32_t error = errorOf([&] { text = textOf(extractTextRuns(root.get(), content)); });
        // If the innermost form only paints, the forms hold no text and can be passed over, and
        // "end" is found at once. If it has text, which is the case that starts with B, each
        // showing counts and the work limit ends the search with an error.
        EXPECT_EQ(error, innermost[0] == 'B' ? errTooMuchWork : 0);
        EXPECT_EQ(text, innermost[0] == 'B' ? "" : "end|");
    }
}

// Content that is nested beyond what can be handled has to give an error. Content that silently
// lacks the inner forms would look complete to the caller.
TEST_F(PageDetails, formsNestedTooDeeplyAreNotLeftOut) {
    for (const int depth : {200, 1000}) {
        Objects objects = with(onePage, {{3, "<< /Type /Page /Parent 2 0 R /Contents 4 0 R /Resources << /XObject << "
                                             "/X 10 0 R >> >> >>"},
                                         {4, stream("/X Do")}});
        // Each form is a knockout group that shows the next. The last one, number 9 + depth, fills
        // a rectangle instead. Its resources still name the number after it, which has no object,
        // but it doesn't use that entry.
        for (int number = 10; number < 10 + depth; ++number)
            objects[number] = stream(number + 1 < 10 + depth ? "/X Do" : "0 0 9 9 re f",
                                     "/Subtype /Form /BBox [0 0 72 144] /Group << /S /Transparency /K true >> "
                                     "/Resources << /XObject << /X " +
                                         std::to_string(number + 1) + " 0 R >> >>");
        const shared_ptr<IPage> page = open(objects)->getPage(0);
        // A depth of 200 must load without an error and a depth of 1000 must not.
        EXPECT_EQ(errorOf([&] { page->getContent(); }) == 0, depth == 200) << depth;
    }
}

// The field and its widget are separate objects, and the widget has no appearance. The text that
// prints is therefore made from the field's value, and it has to follow a change of that value.
TEST_F(PageDetails, fieldsPrintTheValuesThatTheyWereGiven) {
    const shared_ptr<IDocument> document =
        open(with(onePage, {{1, "<< /Type /Catalog /Pages 2 0 R /AcroForm << /Fields [5 0 R] /Q 2 >> >>"},
                            {3, "<< /Type /Page /Parent 2 0 R /Annots [6 0 R] >>"},
                            {5, "<< /FT /Tx /V (old) /Kids [6 0 R] >>"},
                            {6, "<< /Subtype /Widget /Parent 5 0 R /F 4 /Rect [0 0 20 10] >>"}}));
    // Each call uses a new printer and takes the content again, so nothing that an earlier printer
    // made can answer for the second value.
    const auto print = [&] {
        const std::vector<shared_ptr<ITextRun>> runs =
            extractTextRuns(root.get(), CAnnotationPrinter(root).takeContent(*document, *document->getPage(0)));
        // The form's /Q 2 aligns text to the right. The widget starts at 0, so text that was set
        // at the left would begin below 5.
        EXPECT_GT(runs.at(0)->getBounds(false).x, 5) << "the form sets its text at the right";
        return textOf(runs);
    };
    EXPECT_EQ(print(), "old|");
    // The value is set on the field, not on the widget that prints it.
    document->getForm()->getFields().at(0)->setValue("new");
    EXPECT_EQ(print(), "new|");
}

// A reader that only draws may skip text that the clip hides, but text that reaches into the clip
// with a part of its glyphs has to stay. A reader that extracts text keeps all of it.
TEST_F(PageDetails, drawingLeavesOutTheTextThatItsClipHides) {
    // The clip covers y from 50 to 70. The baselines are at 55, at 55 - 9 = 46 and at 46 - 40 = 6.
    // With size 10, the second line still rises above 50 and the third doesn't. The M stands at 0,
    // but at size 90 its top is far above 50.
    const Objects objects = with(
        onePage, {{3, "<< /Type /Page /Parent 2 0 R /Contents 4 0 R /Resources << /Font << /F 5 0 R >> >> >>"},
                  {4, stream("0 50 72 20 re W n BT /F 10 Tf 0 55 Td (a) Tj 0 -9 Td (reaches in) Tj 0 -40 Td (b) Tj ET "
                             "BT /F 90 Tf 0 0 Td (M) Tj ET")},
                  {5, helvetica}});
    for (const auto& [onlyDraws, text] : {std::pair{false, "a|reaches in|b|M|"}, std::pair{true, "a|reaches in|M|"}}) {
        // The option belongs to the fixture's input, so it is set before each file is opened.
        input->setOnlyDraws(onlyDraws);
        EXPECT_EQ(textOf(open(objects)->getPage(0)->getTextRuns()), text);
    }
}

// The optional content entry of an annotation may be a group, a membership dictionary or an
// expression. What is drawn has to carry the visibility that follows from it.
TEST_F(PageDetails, annotationsAreSeenAsTheirLayersAre) {
    CEDLString many;
    // The long expression shows that a large number of operands is still evaluated. Here all of
    // them are the hidden group.
    for (int i = 0; i < 1500; ++i)
        many += " 6 0 R";
    // Object 5 is on, and /OFF hides object 6. A membership dictionary without /P is visible when
    // any of its groups is, so the third case is seen, while /AllOn hides the fourth. In the
    // fifth, both the group that is on and the negation of the other are true.
    const std::pair<CEDLString, bool> cases[] = {
        {"5 0 R", true},
        {"6 0 R", false},
        {"<< /Type /OCMD /OCGs [5 0 R 6 0 R] >>", true},
        {"<< /Type /OCMD /OCGs [5 0 R 6 0 R] /P /AllOn >>", false},
        {"<< /Type /OCMD /VE [/And 5 0 R [/Not 6 0 R]] >>", true},
        {"<< /Type /OCMD /VE [/Or" + many + "] >>", false},
    };
    for (const auto& [layers, isSeen] : cases) {
        const shared_ptr<IDocument> document = open(with(
            onePage,
            {{1, "<< /Type /Catalog /Pages 2 0 R /OCProperties << /OCGs [5 0 R 6 0 R] /D << /OFF [6 0 R] >> >> >>"},
             {3, "<< /Type /Page /Parent 2 0 R /Annots [<< /Subtype /Stamp /F 4 /Rect [0 0 9 9] /AP << /N 4 0 R >> "
                 "/OC " +
                     layers + " >>] >>"},
             {4, stream("0 0 9 9 re f", "/Subtype /Form /BBox [0 0 9 9]")},
             {5, "<< /Type /OCG /Name (on) >>"},
             {6, "<< /Type /OCG /Name (off) >>"}}));
        const shared_ptr<IPage> page = document->getPage(0);
        // The annotation is among the printing ones even when its layer is off, so the group that
        // is drawn for it has to tell the visibility.
        const shared_ptr<IDOMGroup> drawn =
            CAnnotationPrinter(root).draw(*document, *page, page->getPrintingAnnotations().at(0));
        EXPECT_EQ(drawn->getOptionalContentDetails()->isVisible(eOptionalContentView, nullptr), isSeen)
            << layers.substr(0, 60);
    }
}

// A choice may be a pair of an export value and a display text. The field stores the first and has
// to show the second, here also when the pairs and their texts are objects of their own in a long
// list.
TEST_F(PageDetails, fieldsShowTheTextsOfLongListsWhoseChoicesAreNumbered) {
    // The flag 131072 is 1 << 17, which makes the field a combo box, so it shows only its chosen
    // text. Both widgets are made from this string and share object 7 as their list.
    const CEDLString widget = "<< /Subtype /Widget /F 4 /FT /Ch /Ff 131072 /V (v1099) /Opt 7 0 R /Rect [0 0 50 20] >>";
    Objects objects = with(onePage, {{1, "<< /Type /Catalog /Pages 2 0 R /AcroForm << /Fields [5 0 R 6 0 R] >> >>"},
                                     {3, "<< /Type /Page /Parent 2 0 R /Annots [5 0 R 6 0 R] >>"},
                                     {5, widget},
                                     {6, widget}});
    CEDLString choices;
    // Choice i takes the object numbers 10 + 2i for the pair and 11 + 2i for its text. The chosen
    // v1099 is thus object 2208, and its text is object 2209.
    for (int i = 0; i < 1100; ++i) {
        const CEDLString number = std::to_string(i);
        choices += std::to_string(10 + 2 * i) + " 0 R ";
        objects[10 + 2 * i] = "[(v" + number + ") " + std::to_string(11 + 2 * i) + " 0 R]";
        objects[11 + 2 * i] = "(Text " + number + ")";
    }
    objects[7] = "[" + choices + "]";
    const shared_ptr<IDocument> document = open(objects);
    EXPECT_EQ(
        textOf(extractTextRuns(root.get(), CAnnotationPrinter(root).takeContent(*document, *document->getPage(0)))),
        "Text 1099|Text 1099|");
    // The second field must have all the choices too, though the first has already gone through
    // the same list.
    for (const shared_ptr<IAnnotation>& field : document->getPage(0)->getAnnotations())
        EXPECT_EQ(document->getForm()->getOptions(dynamicCast<IWidgetAnnotation>(field)).size(), 1100U);
}

// Each box shows a copy of the list, which the written page keeps.
TEST_F(PageDetails, aLongListIsNotShownTooOften) {
    // The field isn't a combo box, so its appearance shows the 2000 choices as lines. Doing this
    // again and again has to end at the work limit.
    const platform::scoped_environment budget("VEXA_WORK_BUDGET", "1000000000");
    CEDLString choices;
    for (int i = 0; i < 2000; ++i)
        choices += "(a)";
    const shared_ptr<IDocument> document =
        open(with(onePage, {{1, "<< /Type /Catalog /Pages 2 0 R /AcroForm << /Fields [5 0 R] >> >>"},
                            {3, "<< /Type /Page /Parent 2 0 R /Annots [5 0 R] >>"},
                            {5, "<< /Subtype /Widget /F 4 /FT /Ch /V (a) /Opt 6 0 R /Rect [0 0 50 20] >>"},
                            {6, "[" + choices + "]"}}));
    const shared_ptr<IPage> page = document->getPage(0);
    const auto box = dynamicCast<IWidgetAnnotation>(page->getAnnotations().at(0));
    CAnnotationPrinter printer(root);
    const auto show = [&] {
        // A copy is completed each time, so the box itself stays without the new appearance and
        // each pass has the same work to do.
        const auto copy = dynamicCast<IWidgetAnnotation>(box->clone());
        return errorOf([&] { printer.completeFieldAppearances(copy, *page, document->getForm()); });
    };
    // One showing of the list must fit in the limit, since a single long list is a normal page.
    EXPECT_EQ(show(), 0);
    int32_t error = 0;
    // The work adds up over the copies that the printer completes. The loop stops at the first
    // error, and at most nine more copies may pass before it comes.
    for (int i = 0; i < 9 && error == 0; ++i)
        error = show();
    EXPECT_EQ(error, errTooMuchWork);
}

// A font size of 0 in /DA asks for a size that suits the field. Text of one line and of several
// lines fills the field's height, while a list takes a fixed size.
TEST_F(PageDetails, textOfAutomaticSizeFitsItsField) {
    // The string leaves its dictionary open, so that each field adds its own entries and closes
    // it. The /BC entry gives the widgets a border, which the text mustn't touch.
    const CEDLString widget = "<< /Subtype /Widget /F 4 /DA (/F 0 Tf) /MK << /BC [0] >> ";
    const shared_ptr<IDocument> document =
        open(with(onePage, {{1, "<< /Type /Catalog /Pages 2 0 R /AcroForm << /Fields [5 0 R 6 0 R 8 0 R] >> >>"},
                            {3, "<< /Type /Page /Parent 2 0 R /Annots [5 0 R 6 0 R 8 0 R] >>"},
                            {5, widget + "/FT /Tx /V (gypsy) /Rect [0 0 72 15] >>"},
                            {6, widget + "/FT /Tx /V (a\\ry) /Ff 4096 /Rect [0 0 72 20] >>"},
                            {8, widget + "/FT /Ch /Opt [(a) (b)] /Rect [0 40 72 140] >>"}}));
    // The flag 4096 makes the second field multiline, and the \r in its value is a line break. The
    // runs are thus gypsy at index 0, a and y at 1 and 2, and the list's two choices at 3 and 4.
    const std::vector<shared_ptr<ITextRun>> runs =
        extractTextRuns(root.get(), CAnnotationPrinter(root).takeContent(*document, *document->getPage(0)));
    ASSERT_EQ(textOf(runs), "gypsy|a|y|a|b|");
    // Page positions are in units of 1/96 inch with y downwards. The first two fields stand on the
    // page's lower edge, so the upper side of a border one point wide is 96 / 72 = 1.33 units
    // above that edge.
    const double topOfFrame = document->getPage(0)->getHeight() - 96.0 / 72;
    // Runs 0 and 2 are the lowest lines of the first two fields. Their ink has to end above the
    // border but less than 2 units away from it, which rules out text that is too large as well as
    // text that is too small.
    for (const int lastLine : {0, 2}) {
        const double descender = runs[size_t(lastLine)]->getCorners(true)[2].y;
        EXPECT_LT(descender, topOfFrame) << lastLine;
        EXPECT_GT(descender, topOfFrame - 2) << lastLine << ": the text fills its field";
    }
    // Automatic size gives 12 points in a list, which is 16 units on the page, although the field
    // is 100 points high.
    EXPECT_NEAR(runs[3]->getFontSizeOnPage(), 12 * 96.0 / 72, 0.01);
}

// Reading the form before the page is printed mustn't change what prints. Both widgets are fields
// of their own below a group, and the second has no type, so no new appearance can be made from
// its value.
TEST_F(PageDetails, fieldsPrintAfterTheFormHasBeenRead) {
    // This is the latter part of a dictionary, with the closing brackets. Each widget puts its
    // name and type in front.
    const CEDLString widget =
        " /Subtype /Widget /Parent 5 0 R /F 4 /DA (/F 9 Tf) /Rect [0 0 50 20] /AP << /N 8 0 R >> >>";
    const CEDLString form = "/Subtype /Form /BBox [0 0 50 20] /Resources << /Font << /F " + helvetica + " >> >>";
    const shared_ptr<IDocument> document =
        open(with(onePage, {{1, "<< /Type /Catalog /Pages 2 0 R /AcroForm << /Fields [5 0 R] >> >>"},
                            {3, "<< /Type /Page /Parent 2 0 R /Annots [6 0 R 7 0 R] >>"},
                            {5, "<< /T (group) /Kids [6 0 R 7 0 R] >>"},
                            {6, "<< /T (a) /FT /Tx /V (value)" + widget},
                            {7, "<< /T (of no type)" + widget},
                            {8, stream("/Tx BMC BT /F 9 Tf (shown) Tj ET EMC", form)}}));
    const auto print = [&] {
        return textOf(
            extractTextRuns(root.get(), CAnnotationPrinter(root).takeContent(*document, *document->getPage(0))));
    };
    // The form is read ahead of the first printing, and the stored appearances are still what
    // prints.
    const shared_ptr<IForm> fields = document->getForm();
    EXPECT_EQ(print(), "shown|shown|");
    // The form now asks for new appearances. The first field gets one from its value, and the one
    // without a type keeps its stored one.
    fields->setNeedAppearances(true);
    EXPECT_EQ(print(), "value|shown|");
    // The request for new appearances is still in force, so the cleared field is shown without
    // text and only the second widget's "shown" is left.
    dynamicCast<IWidgetAnnotation>(document->getPage(0)->getAnnotations().at(0))->setValue({});
    EXPECT_EQ(print(), "shown|") << "what was cleared doesn't print";
}

// Drawing a page together with its annotations must leave the page's own content and annotations
// alone, also where these were edited and can't be read from the file again.
TEST_F(PageDetails, anEditedPageStaysAsItIsWhileItIsDrawn) {
    const shared_ptr<IDocument> document =
        open(with(onePage, {{3, "<< /Type /Page /Parent 2 0 R /Contents 4 0 R /Annots [5 0 R] >>"},
                            {5, "<< /Subtype /Square /F 4 /Rect [0 0 20 10] >>"}}));
    const shared_ptr<IPage> page = document->getPage(0);
    // With the content emptied, the square is all that there is to draw. The drawn page must
    // therefore have exactly one child.
    while (page->editContent()->hasChildren())
        page->editContent()->extractChild(nullptr);
    page->getAnnotations().at(0)->setContents("mine");
    // The second round would show it if the first had left the annotation in the page's content or
    // had lost the edit.
    for (int i = 0; i < 2; ++i) {
        const shared_ptr<IDOMFixedPage> drawn = CAnnotationPrinter(root).takeContent(*document, *page);
        ASSERT_TRUE(drawn->hasChildren());
        EXPECT_EQ(drawn->getFirstChild(), drawn->getLastChild()) << "the annotation alone";
        EXPECT_FALSE(page->getContent()->hasChildren());
        EXPECT_EQ(page->getAnnotations().at(0)->getContents(), "mine");
    }
}

// Neither widget has /AS. The state has to come from the value of the field above them: a widget
// that has an appearance of that name shows it, and the other one shows Off.
TEST_F(PageDetails, buttonsWithoutAStateShowTheValueOfTheirField) {
    const CEDLString form = "/Subtype /Form /BBox [0 0 20 10] /Resources << /Font << /F " + helvetica + " >> >>";
    // The dictionary is left open inside /N, where each widget adds the one state that tells it
    // from the other.
    const CEDLString widget = "<< /Subtype /Widget /Parent 5 0 R /F 4 /Rect [0 0 20 10] /AP << /N << /Off 9 0 R ";
    const shared_ptr<IDocument> document =
        open(with(onePage, {{1, "<< /Type /Catalog /Pages 2 0 R /AcroForm << /Fields [5 0 R] >> >>"},
                            {3, "<< /Type /Page /Parent 2 0 R /Annots [6 0 R 7 0 R] >>"},
                            {5, "<< /FT /Btn /V /B /Kids [6 0 R 7 0 R] >>"},
                            {6, widget + "/A 8 0 R >> >> >>"},
                            {7, widget + "/B 8 0 R >> >> >>"},
                            {8, stream("BT /F 9 Tf (on) Tj ET", form)},
                            {9, stream("BT /F 9 Tf (off) Tj ET", form)}}));
    const auto print = [&] {
        return textOf(
            extractTextRuns(root.get(), CAnnotationPrinter(root).takeContent(*document, *document->getPage(0))));
    };
    // The value is B. The first widget knows only Off and A and is off, and the second has B and
    // is on.
    EXPECT_EQ(print(), "off|on|");
    document->getPage(0)->getAnnotations(); // From here on the page has its own.
    // The new value A swaps the two, though only the field was edited and not the widgets.
    document->getForm()->getFields().at(0)->setValue("A");
    EXPECT_EQ(print(), "on|off|");
}

// Some boxes have a state that none of their appearances is named after. Here the state is Yes
// while the appearances are Off and on. The one that isn't Off may stand in, but only where it is
// clear that this box is meant.
TEST_F(PageDetails, checkBoxesAreTickedWhateverTheirStateIsCalled) {
    const CEDLString form = "/Subtype /Form /BBox [0 0 20 10] /Resources << /Font << /F " + helvetica + " >> >>";
    const CEDLString widget = "<< /Subtype /Widget /F 4 /Rect [0 0 20 10] /AP << /N << /Off 9 0 R /on 8 0 R >> >> ";
    // A box that is its own field shows "on" when value and state both say Yes. If the value says
    // Off and the state says Yes, they contradict each other and nothing is shown. The last box is
    // a kid of object 5, and its state doesn't settle the matter.
    const struct {
        CEDLString field, shown;
    } cases[] = {
        {"/T (box) /V /Yes /AS /Yes", "on|"},
        {"/T (box) /V /Off /AS /Off", "off|"},
        {"/T (box) /V /Off /AS /Yes", ""},
        {"/Parent 5 0 R /AS /Yes", ""}, // The state may be that of another box of the field.
    };
    for (const auto& c : cases) {
        // The form lists the topmost field, which is the box itself in the first three cases and
        // its parent, object 5, in the last.
        const shared_ptr<IDocument> document =
            open(with(onePage, {{1, "<< /Type /Catalog /Pages 2 0 R /AcroForm << /Fields [" +
                                        CEDLString(c.field.starts_with("/T") ? "6" : "5") + " 0 R] >> >>"},
                                {3, "<< /Type /Page /Parent 2 0 R /Annots [6 0 R] >>"},
                                {5, "<< /FT /Btn /T (boxes) /V /Yes /Kids [6 0 R] >>"},
                                {6, widget + "/FT /Btn " + c.field + " >>"},
                                {8, stream("BT /F 9 Tf (on) Tj ET", form)},
                                {9, stream("BT /F 9 Tf (off) Tj ET", form)}}));
        const auto print = [&] {
            return textOf(
                extractTextRuns(root.get(), CAnnotationPrinter(root).takeContent(*document, *document->getPage(0))));
        };
        EXPECT_EQ(print(), c.shown) << c.field;
        document->getPage(0)->getAnnotations(); // From here on the page has its own.
        // Asking for new appearances must not change the outcome, whether something was shown or
        // nothing.
        document->getForm()->setNeedAppearances(true);
        EXPECT_EQ(print(), c.shown) << c.field;
    }
}

// Without an appearance, the mark is drawn from the /CA character, which is a code of the
// ZapfDingbats font: 4 is a tick, 8 a cross, n a square and l a disc. An empty caption gives the
// cross.
TEST_F(PageDetails, checkBoxesWithoutAppearancesHaveTheirOwnMarks) {
    // The text tells how the path is painted and how many figures it has. A tick is one line and a
    // cross needs two, while the square and the disc are one filled shape each.
    const std::pair<const char*, const char*> cases[] = {
        {"4", "stroke 1"}, {"8", "stroke 2"}, {"", "stroke 2"}, {"n", "fill 1"}, {"l", "fill 1"}};
    for (const auto& [letter, expected] : cases) {
        const shared_ptr<IDocument> document = open(
            with(onePage,
                 {{1, "<< /Type /Catalog /Pages 2 0 R /AcroForm << /Fields [5 0 R] >> >>"},
                  {3, "<< /Type /Page /Parent 2 0 R /Annots [5 0 R] >>"},
                  {5, CEDLString("<< /Subtype /Widget /FT /Btn /F 4 /V /Yes /AS /Yes /Rect [0 0 9 9] /MK << /CA (") +
                          letter + ") >> >>"}}));
        CEDLVector<shared_ptr<IDOMNode>> paths;
        CAnnotationPrinter(root)
            .takeContent(*document, *document->getPage(0))
            ->findNodesOfType(eNodePath, paths, false);
        // The mark is painted last, so it is the last path in the list, whatever the widget draws
        // beneath it.
        const auto mark = dynamicCast<IDOMPathNode>(paths[paths.size() - 1]);
        EXPECT_EQ((mark->getFill() ? "fill " : "stroke ") + std::to_string(mark->getGeometry()->getNumFigures()),
                  expected)
            << letter;
    }
}

// A kid that leads to no object still takes up a page index. If it were skipped, the later pages
// would get the annotations of their neighbours.
TEST_F(PageDetails, aPageThatTheFileLacksLeavesTheOthersTheirAnnotations) {
    for (const CEDLString type : {"/Type /Page", ""}) { // Pages without a type are looked for one by one.
        // The dictionary stays open within the annotation's subtype, which each page completes.
        const CEDLString page = "<< " + type + " /Parent 2 0 R /Annots [<< /Rect [0 0 9 9] /Subtype ";
        const Objects whole = with(onePage, {{1, "<< /Type /Catalog /Pages 2 0 R /Outlines 7 0 R >>"},
                                             {7, "<< /First 8 0 R /Last 8 0 R >>"},
                                             {8, "<< /Title (First) /Parent 7 0 R /Dest [3 0 R /Fit] >>"}});
        // The kids 3, 9, 5 and 6 have the indexes 0 to 3, and object 9 doesn't exist. The square
        // is therefore on page 2 and the circle on page 3.
        const shared_ptr<IDocument> document =
            open(with(whole, {{2, "<< /Type /Pages /Kids [3 0 R 9 0 R 5 0 R 6 0 R] /Count 4 >>"},
                              {5, page + "/Square >>] >>"},
                              {6, page + "/Circle >>] >>"},
                              {8, "<< /Title (Last) /Parent 7 0 R /Dest [6 0 R /Fit] >>"}}));
        // The last page is asked for first, so its place can't be known from having read the pages
        // before it.
        const shared_ptr<IAnnotation> last = document->getPage(3)->getAnnotations().at(0);
        EXPECT_EQ(last->getSubtype(), "Circle") << type;
        EXPECT_EQ(document->getPage(2)->getAnnotations().at(0)->getSubtype(), "Square") << type;
        uint32_t index = 0;
        // The way back from an annotation to its page has to count the lost page as well, which
        // gives 3 and not 2.
        document->findAnnotation(last->getReference(), &index);
        EXPECT_EQ(index, 3U) << type;

        // The bookmark of a new page finds its place among the others.
        const shared_ptr<IDocument> other = open(whole);
        // The inserted page becomes the first one and brings its bookmark along. This has to come
        // before "Last", whose page lies further back, and that comparison needs the right indexes
        // in spite of the lost page.
        document->insertPage(other->getPage(0), 0, other);
        const auto bookmarks = document->getOutline()->getTree()->getRoot();
        ASSERT_EQ(bookmarks->getChildCount(), 2U) << type;
        EXPECT_EQ(bookmarks->getChild(0)->getValue()->getTitle(), u"First") << type;
    }
}

// An annotation that is found by its reference has to be the same one that the page lists and
// prints. Otherwise an edit of it would be lost.
TEST_F(PageDetails, anAnnotationThatWasFoundIsThePagesOwn) {
    const shared_ptr<IDocument> document =
        open(with(onePage, {{3, "<< /Type /Page /Parent 2 0 R /Annots [5 0 R] >>"},
                            {5, "<< /Subtype /Square /F 4 /Rect [0 0 9 9] /Contents (old) >>"}}));
    // The copy is made before the edit and has to keep the old text. A reference that was taken
    // from the copy also finds the annotation in the original.
    const shared_ptr<IDocument> before = document->clone();
    const auto reference = before->getPage(0)->getAnnotations().at(0)->getReference();
    document->findAnnotation(reference)->setContents("new");
    const shared_ptr<IPage> page = document->getPage(0);
    // Releasing the content drops what can be read from the file again. The edited annotation
    // isn't in the file in this form, so it must survive.
    page->releaseContent();
    EXPECT_EQ(page->getPrintingAnnotations().at(0)->getContents(), "new");
    EXPECT_EQ(page->getAnnotations().at(0)->getContents(), "new");
    EXPECT_EQ(before->findAnnotation(reference)->getContents(), "old");
}

// The nodes between the root and the pages have no count, a count of 0, a negative one or one that
// is too large. The second page must be found by the tree's real shape.
TEST_F(PageDetails, pagesHaveTheirAnnotationsWhateverTheTreeCounts) {
    for (const CEDLString count : {"", "/Count 0", "/Count -1", "/Count 7"}) {
        // Both inner nodes get the same wrong count, and the string stays open for their kids. The
        // root's own count of 2 is right.
        const CEDLString node = "<< /Type /Pages /Parent 2 0 R " + count + " /Kids ";
        const shared_ptr<IDocument> document =
            open(with(onePage, {{2, "<< /Type /Pages /Kids [6 0 R 7 0 R] /Count 2 >>"},
                                {5, "<< /Type /Page /Parent 7 0 R /Annots [<< /Rect [0 0 9 9] /Subtype /Square >>] >>"},
                                {6, node + "[3 0 R] >>"},
                                {7, node + "[5 0 R] >>"}}));
        EXPECT_EQ(document->getPage(1)->getAnnotations().at(0)->getSubtype(), "Square") << count;
    }
}

// An empty node takes up no page index, while an entry whose page is lost takes one. Both stand
// before the pages that are looked for, so an error with either would shift the annotations.
TEST_F(PageDetails, pagesHaveTheirAnnotationsBehindNodesAndLostPages) {
    // The pages all name node 7 as their parent, though object 3 is listed by the root. Its place
    // has to come from the lists of kids.
    const auto page = [](const CEDLString& subtype) {
        return "<< /Type /Page /Parent 7 0 R /Annots [<< /Rect [0 0 9 9] /Subtype /" + subtype + " >>] >>";
    };
    // The second case is a reference to no object, and the third is a node that counts one page
    // but has no kids. Each moves the three real pages from the indexes 0 to 2 up to 1 to 3.
    for (const CEDLString lost : {"", "9 0 R ", "<< /Type /Pages /Count 1 >> "}) {
        const uint32_t first = lost.empty() ? 0 : 1;
        const shared_ptr<IDocument> document = open(
            with(onePage,
                 {{2, "<< /Type /Pages /Kids [" + lost + "6 0 R 3 0 R 7 0 R] /Count " + (first ? "4" : "3") + " >>"},
                  {3, page("Text")},
                  {5, page("Square")},
                  {6, "<< /Type /Pages /Parent 2 0 R /Kids [] /Count 0 >>"},
                  {7, "<< /Type /Pages /Parent 2 0 R /Kids [5 0 R 8 0 R] /Count 2 >>"},
                  {8, page("Circle")}}));
        for (const auto& [index, subtype] : {std::pair{0U, "Text"}, {1U, "Square"}, {2U, "Circle"}})
            EXPECT_EQ(document->getPage(first + index)->getAnnotations().at(0)->getSubtype(), subtype) << index;
    }
}

// The root counts 3, which is the number of its kids, but the second of these is a node with two
// pages. The tree thus holds four pages, and the last one must keep its annotation at index 3.
TEST_F(PageDetails, aNodeThatCountsItsKidsInsteadOfItsPagesHidesNone) {
    const CEDLString page = "<< /Type /Page /Parent 2 0 R /Annots [<< /Rect [0 0 9 9] /Subtype /Square >>] >>";
    const shared_ptr<IDocument> document =
        open(with(onePage, {{2, "<< /Type /Pages /Kids [3 0 R 5 0 R 6 0 R] /Count 3 >>"},
                            {5, "<< /Type /Pages /Parent 2 0 R /Kids [7 0 R 8 0 R] /Count 2 >>"},
                            {6, page},
                            {7, "<< /Type /Page /Parent 5 0 R >>"},
                            {8, "<< /Type /Page /Parent 5 0 R >>"}}));
    EXPECT_EQ(document->getPage(3)->getAnnotations().at(0)->getSubtype(), "Square");
}

// Object 5 has no resources, so the name Text in it stands for whatever the form that shows it has
// under that name. A result that was kept for object 5 alone would repeat the first text in the
// other appearances.
TEST_F(PageDetails, aFormThatAppearancesShareUsesTheResourcesOfEach) {
    const CEDLString font = "/Resources << /Font << /F " + helvetica + " >> >>";
    CEDLString annotations, expected;
    Objects objects = with(onePage, {{5, stream("/Text Do", "/Subtype /Form /BBox [0 0 9 9]")}});
    // The even numbers from 10 to 24 are eight appearances, and each has the next odd number as
    // its own text form. The first shows 10 through object 11, so the expected text is "10|12|"
    // and so on up to "24|".
    for (int number = 10; number < 26; number += 2) {
        const CEDLString text = std::to_string(number);
        annotations += "<< /Subtype /Stamp /F 4 /Rect [0 0 9 9] /AP << /N " + text + " 0 R >> >> ";
        objects[number] = stream("/Shared Do", "/Subtype /Form /BBox [0 0 9 9] /Resources << /XObject << /Shared 5 0 R "
                                               "/Text " +
                                                   std::to_string(number + 1) + " 0 R >> >>");
        objects[number + 1] = stream("BT /F 9 Tf (" + text + ") Tj ET", "/Subtype /Form /BBox [0 0 9 9] " + font);
        expected += text + "|";
    }
    // The page can be written only now, since its list needs all the stamps that the loop has
    // made.
    objects[3] = "<< /Type /Page /Parent 2 0 R /Annots [" + annotations + "] >>";
    CEDLString shown;
    for (const shared_ptr<IAnnotation>& annotation : open(objects)->getPage(0)->getPrintingAnnotations())
        shown += textOf(extractTextRuns(root.get(), annotation->getAppearances().at(0)->getForm()));
    EXPECT_EQ(shown, expected);
}

// One appearance exhausts the engine's memory. The loss is limited to that annotation as long as
// the process has no memory limit of its own, and otherwise the error is passed on.
TEST_F(PageDetails, anAppearanceThatEndsTheEngineCostsOnlyItselfUnlessMemoryIsLimited) {
    const platform::scoped_environment memory("D3_RESERVESIZE_MB", "40"); // less than all the saved states need
    CEDLString saves;
    // Each q saves another graphics state, and none is restored, so the memory that they need
    // grows to the end of the stream.
    for (int i = 0; i < 60000; ++i)
        saves += "q ";
    const CEDLString stamp = "<< /Subtype /Stamp /Rect [0 0 1 1] /AP << /N ";
    const Objects objects = with(
        onePage, {{3, "<< /Type /Page /Parent 2 0 R /Annots [" + stamp + "5 0 R >> >>" + stamp + "4 0 R >> >>] >>"},
                  {5, stream(saves)}});
    const std::vector<shared_ptr<IAnnotation>> annotations = open(objects)->getPage(0)->getAnnotations();
    // The annotation itself is still listed and lacks only its appearance. The second one, which
    // comes after the failure, must be complete.
    EXPECT_FALSE(annotations.at(0)->hasNormalAppearance());
    EXPECT_TRUE(annotations.at(1)->hasNormalAppearance());

    rlimit unlimited{};
    ASSERT_EQ(getrlimit(RLIMIT_AS, &unlimited), 0);
    // The limit of 2^48 bytes is far too high to be reached. That there is a limit at all is what
    // makes the same file end in an error now.
    const rlimit limited{rlim_t{1} << 48, unlimited.rlim_max}; // more than the sanitizers reserve
    ASSERT_EQ(setrlimit(RLIMIT_AS, &limited), 0);
    EXPECT_EQ(errorOf([&] { open(objects)->getPage(0)->getAnnotations(); }), errOutOfMemory);
    // The limit holds for the whole process, so it has to be taken back before the next test runs.
    ASSERT_EQ(setrlimit(RLIMIT_AS, &unlimited), 0);
}

// The link leads to a structure element, whose /P entry leads on to the root of the structure
// tree. If the annotation's store followed it, each such link would carry the document's structure
// along.
TEST_F(PageDetails, aLinkLeavesTheStructureItLeadsToWithTheDocument) {
    const shared_ptr<IPage> page =
        open(with(onePage, {{3, "<< /Type /Page /Parent 2 0 R /Annots [<< /Subtype /Link /Rect [0 0 1 1] "
                                "/A << /S /GoTo /SD [5 0 R /Fit] /Next 7 0 R >> >>] >>"},
                            {5, "<< /S /H1 /P 6 0 R /K 0 >>"},
                            {6, "<< /Type /StructTreeRoot /K 5 0 R >>"},
                            {7, "<< /S /Named /N /Print >>"}}))
            ->getPage(0);
    const shared_ptr<IPDFObjectStore> store = page->getAnnotations().at(0)->getObjectStore();
    EXPECT_FALSE(store->hasObject(IPDFReference::create({6, 0})));
    // The action that follows the first one belongs to the link, so the store must have it. This
    // shows that references are followed in general and only the structure is left out.
    EXPECT_TRUE(store->hasObject(IPDFReference::create({7, 0})));
}

// The source may keep what it has read for a few pages only. What is still in use must stay the
// same object, and what was released must be freed and read again on demand.
TEST_F(PageDetails, theSourceKeepsFewPagesThatNobodyHolds) {
    CEDLString kids;
    Objects objects;
    for (int i = 0; i < 60; ++i) {
        kids += std::to_string(10 + i) + " 0 R ";
        objects[10 + i] = "<< /Type /Page /Parent 2 0 R /Annots [<< /Subtype /Text /Rect [0 0 1 1] >>] >>";
    }
    objects[2] = "<< /Type /Pages /Kids [" + kids + "] /Count 60 /MediaBox [0 0 9 9] >>";
    const shared_ptr<IDocument> document = open(with(onePage, objects));
    // This looks at the annotation in the page's metadata itself, so that the comparisons below
    // are about the stored object.
    const auto annotationOf = [&](uint32_t page) {
        return dynamicCast<CPage>(document->getPage(page))->getPageLevelMetadata()->annotations.at(0);
    };
    const shared_ptr<IAnnotation> held = annotationOf(0), released = annotationOf(1);
    // The loop starts at 1, so page 0 is the only one whose content isn't released. The pages that
    // follow then push page 1 out of what the source keeps.
    for (uint32_t page = 1; page < 60; ++page) {
        annotationOf(page);
        document->getPage(page)->releaseContent();
    }
    EXPECT_EQ(annotationOf(0), held);
    // A count of 1 means that the variable here is the last owner and the source has let go of the
    // page.
    EXPECT_EQ(released->getRefCount(), 1);
    EXPECT_EQ(annotationOf(1)->getType(), IAnnotation::eText);
}

// An engine that has gathered more resources than the limit allows is replaced by a new one on the
// same file. This mustn't change the text that is found.
TEST_F(PageDetails, theFileIsOpenedAfreshBeyondTheResourceLimit) {
    const Objects objects = with(onePage, {{3, "<< /Type /Page /Parent 2 0 R /Contents 4 0 R "
                                               "/Resources << /Font << /F 5 0 R /G 6 0 R >> >> >>"},
                                           {4, stream("BT /F 9 Tf (a) Tj /G 9 Tf (b) Tj ET")},
                                           {5, helvetica},
                                           {6, helvetica}});
    // An engine makes each font once.
    for (const auto& [limit, sameEngine] : {std::pair{"1", false}, std::pair{"0", true}}) {
        const platform::scoped_environment setting("D_PDF_RESOURCE_LIMIT", limit);
        // Opening comes after the setting, so the file is read under this limit. The page uses two
        // font objects, which is more than the limit of 1, while a limit of 0 doesn't lead to a
        // new engine.
        const shared_ptr<IPage> page = open(objects)->getPage(0);
        const auto first = page->getTextRuns(), second = page->getTextRuns();
        EXPECT_EQ(textOf(first), textOf(second));
        // Equal fonts mean that both readings came from one engine. With a new engine, the second
        // reading has made a font object of its own.
        EXPECT_EQ(first.at(0)->getGlyphs()->getFont() == second.at(0)->getGlyphs()->getFont(), sameEngine) << limit;
    }
}

// Text comes in the order of drawing, from the page as well as from forms and soft masks, and with
// positions that take the transforms into account.
TEST_F(PageDetails, textComesInDrawingOrderWithItsPlace) {
    const CEDLString font = "/Font << /F " + helvetica + " >>";
    // The same kind of stream serves as a form, a tile and a mask, and the entries make the
    // difference. Its word tells in the result which of them was searched.
    const auto shows = [&](const char* word, const char* entries) {
        return stream("BT /F 9 Tf (" + CEDLString(word) + ") Tj ET",
                      "/BBox [0 0 30 30] /Resources << " + font + " >> " + entries);
    };
    const shared_ptr<IPage> page =
        open(with(onePage, {{3, "<< /Type /Page /Parent 2 0 R /Contents 4 0 R /Resources << " + font +
                                    "/XObject << /X 5 0 R >> /Pattern << /P 6 0 R >> "
                                    "/ExtGState << /G << /SMask << /S /Alpha /G 7 0 R >> >> >> >> >>"},
                            {4, stream("q 2 0 0 2 0 0 cm BT /F 6 Tf 3 9 Td (Hi you) Tj ET Q /X Do BT /F 9 Tf 1 Tr "
                                       "(stroked) Tj 2 Tr (both) Tj ET "
                                       "/Pattern cs /P scn 0 0 9 9 re f 0 g 0 Tr /G gs 0 0 9 9 re f")},
                            {5, shows("form", "/Subtype /Form")},
                            {6, shows("tile", "/PatternType 1 /PaintType 1 /TilingType 1 /XStep 30 /YStep 30")},
                            {7, shows("mask", "/Subtype /Form /Group << /S /Transparency >>")}}))
            ->getPage(0);
    const std::vector<shared_ptr<ITextRun>> runs = page->getTextRuns();
    // Reading the text mustn't leave the page with loaded content.
    EXPECT_FALSE(page->hasContent());
    // The word in the tile is missing, since a pattern's text is no text of the page. Text that is
    // both filled and stroked comes once, and the mask's word comes where the fill that uses the
    // mask is drawn.
    ASSERT_EQ(textOf(runs), "Hi you|form|stroked|both|mask|");
    ITextRun& run = *runs[0];
    const Point origin = run.getTransform().map(run.getOrigin());
    // The point 3, 9 is doubled to 6, 18 points, which is 8, 24 in units of 1/96 inch. The page is
    // 144 points or 192 units high and y runs downwards, so the origin is at 192 - 24 = 168.
    EXPECT_NEAR(origin.x, 8, 0.01);
    EXPECT_NEAR(origin.y, 168, 0.01);
    // Size 6 doubled is 12 points, which is 16 units.
    EXPECT_NEAR(run.getFontSizeOnPage(), 16, 0.01);
    // The line height is in the font's units, so it is multiplied by 16 and divided by the em size
    // to get the height on the page. A space counts as a quarter of that.
    EXPECT_NEAR(run.getSpaceWidthOnPage(),
                run.getBounds(false).height * 16 / run.getGlyphs()->getFontRenderingEmSize() / 4, 0.01);
    // The first corner is at the top of the ink. The H rises 0.729 em above the baseline, which is
    // 11.7 units at this size, so its top is near 156.3.
    EXPECT_NEAR(run.getCorners(true)[0].y, 168 - 16 * 0.729, 0.1);
    // Without ink bounds, the box has the height of a line, which is more than the letters cover.
    EXPECT_GT(run.getBounds(false).height, run.getBounds(true).height);
    const std::vector<shared_ptr<ITextRun>> letters = run.split();
    ASSERT_EQ(textOf(letters), "H|i| |y|o|u|");
    // The third run is the space. It paints nothing but still has to have a width, or the gap
    // between the words would be lost.
    EXPECT_GT(letters[2]->getBounds(true).width, 0);
}

// A Type 3 font has no line height that could be relied on, so both kinds of bounds are those of
// the ink. This has to work for a font box of zeros too.
TEST_F(PageDetails, textInAType3FontHasInkBoundsOnly) {
    CEDLString withoutBox = type3Font;
    // Both boxes are 9 characters long, so the replacement leaves the rest of the font as it was.
    // The font matrix has other numbers and isn't matched.
    withoutBox.replace(withoutBox.find("[0 0 1 1]"), 9, "[0 0 0 0]");
    for (const CEDLString& font : {type3Font, withoutBox}) {
        const std::vector<shared_ptr<ITextRun>> runs = runsIn(font);
        ASSERT_EQ(textOf(runs), "A|");
        EXPECT_EQ(runs[0]->getBounds(false), runs[0]->getBounds(true));
        // The font has a width for code 65 alone. The space is taken to be a quarter of a unit,
        // where the A is one unit wide.
        EXPECT_EQ(runs[0]->getSpaceWidth(), 0.25);
    }
}

TEST_F(PageDetails, aSpaceIsNoEmWideWhereTheFontFileHasNoWidths) {
    // A CFF font of .notdef, space and A, which have no outlines and the default width of 1000.
    const CEDLString file =
        "0100040100010101025800010101138b1cff381c03e81c032005b011ba0f8fbf1200000000000301010203040e0e0e00"
        "000100221c03e814";
    // The widths start at 65, so the dictionary has none for the space, and the file's default
    // would make it a full em. The added > marks the end of the hexadecimal data.
    const auto runs = runsIn("<< /Subtype /Type1 /BaseFont /X /FirstChar 65 /Widths [600] /FontDescriptor << /Flags 32 "
                             "/FontFile3 26 0 R >> >>",
                             stream(file + ">", "/Subtype /Type1C /Filter /ASCIIHexDecode"));
    // A quarter of an em is used in place of that default.
    EXPECT_NEAR(runs.at(0)->getSpaceWidth(), 0.25, 0.01);
}

TEST_F(PageDetails, linesInAnImitatedFontAreAsHighAsInItsModel) {
    // The argument goes in right after the slash of /BaseFont, so it may carry further entries
    // behind the name. Dividing by the em size makes fonts with different units comparable.
    const auto heightOf = [&](const CEDLString& font) {
        const shared_ptr<ITextRun> run = runsIn("<< /Subtype /Type1 /BaseFont /" + font + " >>").at(0);
        return run->getBounds(false).height / run->getGlyphs()->getFontRenderingEmSize();
    };
    // The unknown font has a descriptor but no file, so the engine has to imitate it. Its line may
    // differ from Helvetica's by at most 0.2 em.
    EXPECT_NEAR(heightOf("Unknown /FontDescriptor << /Flags 32 /StemV 160 >>"), heightOf("Helvetica"), 0.2);
}

// Fonts are collected from page resources, graphics states, forms and annotation appearances, and
// each one is reported once with all the pages that use it.
TEST_F(PageDetails, fontsAreFoundWhereverResourcesListThem) {
    // The form in object 7 lists itself, so the search must remember where it has been. Object 20
    // is listed under two names in object 9 and again in object 10, which still makes one entry
    // for the pages 0 to 2. The composite font in object 23 has no descendant and is left out.
    const CEDLString file = makePDF(threePages(
        {{6, stream("", "/Resources << /Font << /F << /Subtype /Type1 /BaseFont /Symbol >> >> >>")},
         {7, stream("", "/Resources << /XObject << /X 7 0 R >> /Font << /F 22 0 R /Bad 23 0 R >> >>")},
         {9, "<< /Font << /A 20 0 R /B 20 0 R >> /XObject << /X 7 0 R >> >>"},
         {10, "<< /ExtGState << /G << /Font [21 0 R 9] >> >> /Font << /A 20 0 R /T 24 0 R >> >>"},
         {20,
          "<< /Subtype /Type1 /BaseFont /Courier /Encoding << /Differences [] /BaseEncoding /WinAnsiEncoding >> >>"},
         {21,
          "<< /Subtype /TrueType /BaseFont /ABCDEF+X /FontDescriptor << /FontName /X /Flags 4 /FontFile2 6 0 R >> >>"},
         {22, "<< /Subtype /Type0 /BaseFont /Y-H /Encoding /Identity-H /DescendantFonts [25 0 R] >>"},
         {23, "<< /Subtype /Type0 /DescendantFonts [] >>"},
         {24, type3Font},
         {25, "<< /Subtype /CIDFontType2 /BaseFont /Y >>"},
         {26, type3Glyph}}));
    // The same list has to come out whether or not fonts are made for display, so a font that
    // can't be made well still keeps its entry.
    for (const bool makeDOMFonts : {false, true}) {
        CEDLString text;
        for (const IPDFInput::CPdfFontInfo& font : input->scanFonts(streamOf(file), nullptr, makeDOMFonts)) {
            text += std::to_string(font.objectNumber) + " " + font.type + " " + font.name + " " + font.encoding +
                    (font.embedded ? " embedded" : "") + (font.subset ? " subset" : "") + " " + textOf(font.pages);
            text +=
                font.descendantObjectNumber < 0 ? "\n" : " of " + std::to_string(font.descendantObjectNumber) + "\n";
            ASSERT_EQ(bool(font.domFont), makeDOMFonts) << font.name;
            // The letter is looked up only where it can be expected. Symbol has no Latin A, and
            // the file of the subset font is object 6, which is no font program.
            if (makeDOMFonts && font.name != "Symbol" && !font.subset && font.type != "CIDFontType2") {
                EXPECT_TRUE(IFontLibrary::create(root.get())->getGlyphForUnicode(font.domFont, 0, 'A')) << font.name;
            }
        }
        // The numbered fonts come in the order of their objects, and Symbol, which is written
        // directly into its resources, has no number and comes last with -1. For the composite
        // font, the type and name are those of its descendant, object 25.
        EXPECT_EQ(text, "20 Type1 Courier WinAnsiEncoding 012\n"
                        "21 TrueType ABCDEF+X Built-in embedded subset 2\n"
                        "22 CIDFontType2 Y Identity-H 01 of 25\n"
                        "24 Type3 T Custom embedded 2\n"
                        "-1 Type1 Symbol Built-in 1\n");
    }
}

// Inks are the colorant names in Separation and DeviceN spaces. They are looked for in images,
// shadings, patterns and appearances as well as in the colour space resources, and below an
// indexed space in its base.
TEST_F(PageDetails, inksAreFoundInAllThatHasAColourSpace) {
    const auto ink = [](const char* name) { return "[/Separation /" + CEDLString(name) + " /DeviceGray 0]"; };
    // Object 8 is an indexed space that has itself as its base, so the search has to stop there.
    // The names All and None stand for no ink of their own and must be left out.
    const CEDLString file =
        makePDF(threePages({{6, stream("", "/Resources << /ColorSpace << /C " + ink("Stamp") + " >> >>")},
                            {7, stream("", "/Subtype /Image /ColorSpace [/Indexed " + ink("Image") + " 1 ()]")},
                            {8, "[/Indexed 8 0 R 1 ()]"},
                            {9, "<< /XObject << /I 7 0 R >> /ColorSpace << /A " + ink("All") + " /L 8 0 R >> >>"},
                            {10, "<< /Shading << /S << /ColorSpace [/DeviceN [/Cyan /None /Image] /DeviceGray 0] >> >> "
                                 "/Pattern << /P << /Shading << /ColorSpace " +
                                     ink("Ramp") + " >> >> >> >>"}}));
    // The result is sorted by name, and each name is followed by its pages, so "Image012" is the
    // ink Image on all three.
    const auto scan = [&](uint32_t first, uint32_t end) {
        CEDLString text;
        for (const IPDFInput::CPdfScannedInk& found : input->scanInks(streamOf(file), nullptr, first, end))
            text += found.name + textOf(found.pages) + " ";
        return text;
    };
    // An end of 0 means up to the last page. Image is on the first two pages through the picture
    // in object 7 and on the third through the shading's DeviceN space.
    EXPECT_EQ(scan(0, 0), "Cyan2 Image012 Ramp2 Stamp1 ");
    // The end is exclusive, so only the second page is searched. This is the one whose annotation
    // uses Stamp.
    EXPECT_EQ(scan(1, 2), "Image1 Stamp1 ");
    // A range behind the last page gives an empty result and no error.
    EXPECT_EQ(scan(3, 9), "");
}

// The standard names lead to the fonts that stand in for them, and the fallback font must have
// Chinese characters.
TEST_F(PageDetails, standardFontsAreThoseOfTheEngine) {
    const shared_ptr<IStandardFonts> fonts = IStandardFonts::create(root);
    const shared_ptr<IFontLibrary> library = IFontLibrary::create(root.get());
    EXPECT_EQ(fonts->findBase35Font("Times-Bold")->getPostScriptName(root.get(), 0), "NimbusRoman-Bold");
    EXPECT_TRUE(library->getGlyphForUnicode(fonts->getCJKFallbackFont(), 0, U'漢'));
    // A name that isn't one of the standard ones is refused with an error. This one would also end
    // a PostScript string if it were put into one.
    EXPECT_THROW(fonts->findBase35Font(") quit ("), IEDLError);
}
