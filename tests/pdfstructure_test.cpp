// Tags, layers and XMP through the PDF output, as other programs see them.
#include "distilled.h"
#include "pdftext.h"

#include "controller/streams/edlstream.h"
#include "controller/streams/tempstore.h"
#include "dom/geometry/domgeometry.h"
#include "dom/nodes/domgroup.h"
#include "dom/nodes/dompage.h"
#include "dom/paint/dombrush.h"
#include "dom/paint/domcolorspace.h"
#include "drunvexa/assembly.h"
#include "drunvexa/drunvexa.h"
#include "drunvexa/output.h"

#include <gtest/gtest.h>

using namespace DIZ;
using namespace DrunVexa;

namespace {

// The elements in one line: each with its type and its text, or "Object" for what it owns as a whole.
constexpr const char* listElements =
    R"(pdfinfo -struct-text $F 2>&1 | tr -d '\n' | sed -E 's/ \((block|inline)\)//g; s/Object [0-9]+ 0/Object/g; s/ +/ /g')";

// For each reference to content in the tree, whether the content's key leads back to the element.
constexpr const char* checkParentTree = R"(qpdf --json $F | /usr/bin/python3 -c '
import json, sys
objects = json.load(sys.stdin)["qpdf"][1]
def get(value):
    if not (isinstance(value, str) and value.endswith(" R")):
        return value
    stored = objects["obj:" + value]
    return stored["stream"]["dict"] if "stream" in stored else stored["value"]
def pairs(node):
    numbers = get(node.get("/Nums", []))
    return [*zip(numbers[::2], numbers[1::2])] + [p for kid in get(node.get("/Kids", [])) for p in pairs(get(kid))]
root = get(get(objects["trailer"]["value"]["/Root"])["/StructTreeRoot"])
owners = dict(pairs(get(root["/ParentTree"])))
def walk(name, element):
    kids = get(element.get("/K", []))
    for kid in kids if isinstance(kids, list) else [element["/K"]]:
        child = {"/MCID": kid} if isinstance(kid, int) else get(kid)
        if "/MCID" in child:
            content = get(child.get("/Stm") or child.get("/Pg") or element["/Pg"])
            print(int(get(owners[content["/StructParents"]])[child["/MCID"]] == name), end="")
        elif "/S" not in child:
            print(int(owners[get(child["/Obj"])["/StructParent"]] == name), end="")
        else:
            walk(kid, child)
walk(None, root)
')";

// Returns one text block for a content stream. The blanks at both ends let callers join it
// directly to operators such as BDC or EMC. The words go into a PDF string unescaped, so an
// unbalanced parenthesis or a backslash in them would break the stream.
std::string text(const std::string& words, int y) {
    // The font is set in each block because a Q between two blocks, as between "He" and "ad"
    // below, brings back a state in which no font was chosen. Pages must therefore name a font /F
    // in their resources.
    return " BT /F 9 Tf 9 " + std::to_string(y) + " Td (" + words + ") Tj ET ";
}

// Test fixture that turns a string into an assembly with open() and an assembly back into a
// readable file with write(). GoogleTest constructs a new fixture for each test, so no test sees
// the root object of another.
class PDFStructure : public testing::Test {
protected:
    // Opens a tagged document of two pages that reaches content in several ways: marks on a page,
    // marks in a form, and an image and a link owned as a whole. "Loose" and "Untagged" belong to
    // no element, so they must not appear in the listed tree unless a test tags them.
    shared_ptr<IDocumentAssembly> open() const {
        // Both pages and the form /X use the same resources, so a name such as /Half means the
        // same object in each of them.
        const std::string resources = "/Resources << /Font << /F 5 0 R >> /XObject << /X 11 0 R /I 12 0 R >> "
                                      "/Properties << /Off 14 0 R >> /ExtGState << /Half << /ca 0.5 >> >> >>";
        // The dictionary is left open here. Each page adds its own contents and parent tree key,
        // then closes it.
        const std::string page = "<< /Type /Page /Parent 2 0 R /MediaBox [0 0 200 200] " + resources;
        // Objects are numbered by their position, so inserting one shifts every later reference.
        // Pages are 3 and 4, and the elements are 7, 8 and 15 to 19. The parent tree keys are 0
        // and 1 for the pages, 2 for form 11, 3 for image 12 and 4 for link 13. The H1 mark opens
        // inside q and closes after Q, so its text "Head" comes from two blocks with different
        // clips.
        const std::string file =
            PdfText(
                {
                    "<< /Type /Catalog /Pages 2 0 R /MarkInfo << /Marked true >> /StructTreeRoot 6 0 R /Metadata 20 0 "
                    "R "
                    "/OCProperties << /OCGs [14 0 R] /D << /OFF [14 0 R] >> >> >>",
                    "<< /Type /Pages /Kids [3 0 R 4 0 R] /Count 2 >>",
                    page + "/Contents 9 0 R /StructParents 0 /Annots [13 0 R] >>",
                    page + "/Contents 10 0 R /StructParents 1 >>",
                    "<< /Type /Font /Subtype /Type1 /BaseFont /Helvetica >>",
                    "<< /Type /StructTreeRoot /K 7 0 R /ParentTree << /Kids [<< /Nums [0 [8 0 R 19 0 R] 1 [15 0 R]] >> "
                    "<< /Nums [2 [16 0 R] 3 17 0 R 4 18 0 R] >>] >> >>",
                    "<< /S /Document /P 6 0 R /K [8 0 R 19 0 R 16 0 R 17 0 R 18 0 R 15 0 R] >>",
                    "<< /S /H1 /P 7 0 R /Pg 3 0 R /K 0 >>",
                    stream("", "q 0 0 190 190 re W n /H1 << /MCID 0 >> BDC" + text("He", 180) + "Q" + text("ad", 170) +
                                   "EMC /Span << /MCID 1 >> BDC EMC /OC /Off BDC" + text("hidden", 150) + "EMC" +
                                   text("Loose", 130) + "q /Half gs /X Do Q 9 0 0 9 99 0 cm /I Do"),
                    stream("", "/P << /MCID 0 >> BDC" + text("Second", 180) + "EMC" + text("Untagged", 99)),
                    stream("/Subtype /Form /BBox [0 0 99 99] /Group << /S /Transparency >> /StructParents 2 " +
                               resources,
                           "/Note << /MCID 0 >> BDC" + text("Form", 50) + "EMC"),
                    stream("/Subtype /Image /Width 1 /Height 1 /BitsPerComponent 8 /ColorSpace /DeviceGray "
                           "/StructParent 3",
                           "x"),
                    "<< /Type /Annot /Subtype /Link /Rect [0 0 9 9] /F 4 /StructParent 4 /Dest [3 0 R /Fit] >>",
                    "<< /Type /OCG /Name (Draft) >>",
                    "<< /S /P /P 7 0 R /Pg 4 0 R /K 0 >>",
                    "<< /S /Note /P 7 0 R /K << /Type /MCR /Pg 3 0 R /Stm 11 0 R /MCID 0 /Own (kept) >> >>",
                    "<< /S /Figure /P 7 0 R /K << /Type /OBJR /Pg 3 0 R /Obj 12 0 R >> >>",
                    "<< /S /Link /P 7 0 R /K << /Type /OBJR /Pg 3 0 R /Obj 13 0 R >> >>",
                    "<< /S /Span /P 7 0 R /Pg 3 0 R /K 1 >>",
                    stream("/Type /Metadata /Subtype /XML",
                           "<rdf:RDF xmlns:rdf='http://www.w3.org/1999/02/22-rdf-syntax-ns#'><rdf:Description "
                           "rdf:about='' "
                           "xmlns:dc='http://purl.org/dc/elements/1.1/' dc:source='Archive' dc:title='Q &amp; "
                           "A'/></rdf:RDF>"),
                })
                .withTable();
        return open(file);
    }
    shared_ptr<IDocumentAssembly> open(const std::string& file) const {
        // The length is passed explicitly, so the data may contain zero bytes.
        return IInput::create(root, eFormatPDF)
            ->open(IInputStream::createFromMemory(root.get(), file.data(), std::ssize(file), true, false));
    }
    // Writes the assembly and returns the result for inspection. Just one output parameter is set
    // per call: a test that passes "preset" leaves "incrementaloutput" at whatever the output uses
    // by default, not at the "false" shown here.
    PDFFile write(const shared_ptr<IDocumentAssembly>& assembly, const char* key = "incrementaloutput",
                  const char* value = "false") const {
        // The output goes to a temporary object, and the reader is created only after
        // writeAssembly has returned, so that it finds the whole file.
        const shared_ptr<IEDLTempStoreObject> file = root->getTempStore()->createTempObject();
        const shared_ptr<IOutput> output = IOutput::create(root, eFormatPDF);
        output->setParameter(key, value);
        output->writeAssembly(assembly, file->createWriter());
        CEDLString bytes;
        IInputStream::readAllToString(file->createReader(false), bytes);
        return PDFFile(bytes);
    }

    // Input, output, the temporary store and new DOM objects are all created from this one
    // instance.
    const shared_ptr<IDrunVexa> root = IDrunVexa::create();
};

TEST_F(PDFStructure, tagsLayersAndMetadataAreKept) {
    const PDFFile file = write(open());
    EXPECT_EQ(file.complaints(), "");
    // The order is that of /K in the Document element, not that of the object numbers. Span is
    // empty because nothing is drawn between its BDC and EMC.
    EXPECT_EQ(file.run(listElements), R"(Document H1 "Head" Span "" Note "Form" Figure Object Link Object P "Second")");
    // One digit for each reference from an element to content: H1, Span, Note, Figure, Link and P.
    // A 0 would mean that the content's key leads to another element.
    EXPECT_EQ(file.run(checkParentTree), "111111");
    // The first page of the source has two marks, H1 and Span. Splitting the H1 mark at the Q
    // inside it would raise the count.
    EXPECT_EQ(countOf(file.content(), "/MCID"), 2);
    // /Own is not a standard entry of a marked-content reference, so this shows that unknown
    // entries survive too.
    EXPECT_EQ(countOf(file.text(), "/Own (kept)"), 1);

    // The layer is off by default. Its text must still be in the content, yet a reader that
    // respects layers must not extract it: dropping the text would fail the first check, losing
    // the layer the second.
    EXPECT_EQ(countOf(file.content(), "hidden"), 1);
    EXPECT_EQ(countOf(file.run("pdftotext $F -"), "hidden"), 0);

    // The source has no Info dictionary, as its trailer holds only /Root and /Size, so the title
    // has to come from dc:title in the XMP packet.
    EXPECT_EQ(file.run("pdfinfo $F | sed -n 's/^Title: *//p'"), "Q & A\n");
    const std::string packet = file.run("pdfinfo -meta $F");
    // The source gives both properties as attributes of rdf:Description, while the written packet
    // must have them as elements, with the ampersand escaped again.
    EXPECT_EQ(countOf(packet, ">Q &amp; A<"), 1);
    EXPECT_EQ(countOf(packet, "<dc:source>Archive<"), 1);
}

// Adds an element to the tree and gives it text that had no tag, then expects it to be linked in
// both directions like those from the file.
TEST_F(PDFStructure, aNewElementOwnsWhatWasTaggedWithIt) {
    const struct {
        const char* incremental;
        bool isTranslucent; // such content is written as a form
    } cases[] = {{"false", false}, {"true", false}, {"false", true}};
    for (const auto& [incremental, isTranslucent] : cases) {
        const shared_ptr<IDocumentAssembly> assembly = open();
        const shared_ptr<IDocument> document = assembly->getDocument(0);
        const shared_ptr<IStructure> structure = document->getStructure();
        const shared_ptr<IStructureElement> caption = IStructureElement::create(root.get(), "Caption");
        // The first child of the structure is the Document element, so the caption becomes its
        // last child and is listed after P.
        structure->getChildren()[0]->appendChildElement(structure, caption);
        const shared_ptr<IPage> page = document->getPage(1);
        CEDLVector<shared_ptr<IDOMNode>> runs;
        // The second page shows two texts, so runs[0] is "Second", which P owns already, and
        // runs[1] is "Untagged".
        page->editContent()->findNodesOfType(eNodeGlyphs, runs, false);
        if (isTranslucent) {
            const shared_ptr<IDOMNode> group = IDOMTransparencyGroup::create(
                root.get(), Matrix(), nullptr, 0.5F, nullptr, eBlendNormal, nullptr, false, false);
            // The group takes the place of the run before the run moves into it. The other way
            // round, the run's parent would already be the group, and the group would be asked to
            // replace its own child.
            runs[1]->getParentNode()->replaceChild(runs[1], group);
            group->appendChild(runs[1]);
        }
        structure->tagNode(caption, page, runs[1]);

        const PDFFile file = write(assembly, "incrementaloutput", incremental);
        EXPECT_EQ(file.complaints(), "");
        EXPECT_EQ(file.run(listElements),
                  R"(Document H1 "Head" Span "" Note "Form" Figure Object Link Object P "Second" Caption "Untagged")");
        // Six references from the file and one for the caption. In the translucent case the check
        // goes through the form, since the script prefers /Stm to /Pg when it looks for the key.
        EXPECT_EQ(file.run(checkParentTree), "1111111") << incremental << isTranslucent;
    }
}

TEST_F(PDFStructure, anUpdateFindsContentInTheFormsOfEditedPages) {
    const shared_ptr<IDocumentAssembly> assembly = open();
    // The call matters only for its effect: the page counts as edited although nothing on it
    // changes. Its form holds the text of Note, which must still be found in an incremental
    // update.
    assembly->getDocument(0)->getPage(0)->editContent();
    const PDFFile file = write(assembly, "incrementaloutput", "true");
    EXPECT_EQ(file.complaints(), "");
    EXPECT_EQ(file.run(listElements), R"(Document H1 "Head" Span "" Note "Form" Figure Object Link Object P "Second")");
    EXPECT_EQ(file.run(checkParentTree), "111111");
}

// The copied page shows the same content, but the tree has only one place for it. If the copy kept
// its keys, two pages would lead to the same entries of the parent tree.
TEST_F(PDFStructure, elementsOwnNothingOnASecondCopyOfTheirPage) {
    for (const char* incremental : {"false", "true"}) {
        const shared_ptr<IDocumentAssembly> assembly = open();
        const shared_ptr<IDocument> document = assembly->getDocument(0);
        // Appending a page that the document already has gives a third page, with the first one
        // left where it is.
        document->appendPage(document->getPage(0));
        const PDFFile file = write(assembly, "incrementaloutput", incremental);
        EXPECT_EQ(file.complaints(), "");
        EXPECT_EQ(file.run(checkParentTree), "111111") << incremental;
        // Prints a line for each page: whether it has /StructParents, then whether each of its
        // annotations has /StructParent. The second page has no annotations, hence the lone True,
        // while the copy and its link must have neither key.
        EXPECT_EQ(file.run(R"(qpdf --json $F | /usr/bin/python3 -c '
import json, sys
file = json.load(sys.stdin)
for page in file["pages"]:
    page = file["qpdf"][1]["obj:" + page["object"]]["value"]
    links = page.get("/Annots", [])
    links = file["qpdf"][1]["obj:" + links]["value"] if isinstance(links, str) else links
    print("/StructParents" in page, *("/StructParent" in file["qpdf"][1]["obj:" + link]["value"] for link in links))
')"),
                  "True True\nTrue\nFalse False\n")
            << incremental;
    }
}

TEST_F(PDFStructure, aCopyOfAnEditedDocumentOutlivesTheFile) {
    // The assembly is a temporary that the test lets go at the end of this statement, keeping only
    // the document.
    shared_ptr<IDocument> document = open()->getDocument(0);
    document->appendPage(IPage::create(root));
    // The assignment also drops the test's pointer to the original document, so what follows works
    // on the clone alone.
    document = document->clone();
    // Removing at index 0 moves the later pages down, so the index stays valid until the two pages
    // of the file and the appended one are gone.
    while (document->getNumPages() > 0)
        document->removePageAt(0);
    // The structure must still be there even when the document has no pages left.
    EXPECT_TRUE(document->getStructure());
}

TEST_F(PDFStructure, elementsLetGoOfContentThatIsNotWritten) {
    const shared_ptr<IDocumentAssembly> assembly = open();
    assembly->getDocument(0)->removePage(assembly->getDocument(0)->getPage(0));
    const PDFFile shorter = write(assembly);
    // Only P has its content on the second page. The elements of the first page disappear, and
    // Document stays as the parent of P.
    EXPECT_EQ(shorter.run(listElements), R"(Document P "Second")");
    EXPECT_EQ(shorter.run(checkParentTree), "1");

    // Flattening turns the transparent form into an image.
    const PDFFile flat = write(open(), "preset", "PDF/A-1b");
    // Note stays in the tree without text, unlike the elements of a removed page, and its
    // reference is gone: five digits follow instead of six.
    EXPECT_EQ(flat.run(listElements), R"(Document H1 "Head" Span "" Note Figure Object Link Object P "Second")");
    EXPECT_EQ(flat.run(checkParentTree), "11111");
}

// Every string that must disappear with the first page begins with "Gone", whether it is a title,
// an alternative text, a replacement text or an ID, so that one search can find what is left
// behind.
TEST_F(PDFStructure, textsOfRemovedPagesGoWithTheirElements) {
    // Both pages draw the same content stream with the marks 0 and 1. Only their keys, 0 and 1,
    // tell whose marks they are.
    const std::string page = "<< /Type /Page /Parent 2 0 R /MediaBox [0 0 9 9] /Contents 5 0 R /StructParents ";
    const std::string file =
        PdfText({
                    "<< /Type /Catalog /Pages 2 0 R /MarkInfo << /Marked true >> /StructTreeRoot 6 0 R >>",
                    "<< /Type /Pages /Kids [3 0 R 4 0 R] /Count 2 >>",
                    page + "0 >>",
                    page + "1 >>",
                    stream("", "/P << /MCID 0 >> BDC 0 0 9 9 re f EMC /P << /MCID 1 >> BDC 0 0 9 9 re f EMC"),
                    "<< /Type /StructTreeRoot /K 13 0 R /RoleMap << /Cell /TD >> /IDTree << /Kids [14 0 R] >> "
                    "/ClassMap << /Many 15 0 R /One << /O /Table /Headers [(GoneId) (kept)] /ColSpan 1 >> >> "
                    "/ParentTree << /Nums [0 [8 0 R 10 0 R] 1 [11 0 R 11 0 R]] >> >>",
                    "<< /S /Sect /T (GoneChapter) /P 13 0 R /K [8 0 R 12 0 R] >>",
                    "<< /S /Figure /ID (GoneId) /Alt (GoneFigure) /P 7 0 R /Pg 3 0 R /K 0 >>",
                    "<< /S /TR /P 13 0 R /K [10 0 R 11 0 R] >>",
                    "<< /S /Cell /ActualText (GoneCell) /P 9 0 R /Pg 3 0 R /K 1 >>",
                    "<< /S /TD /ActualText (Kept) /P 9 0 R /Pg 4 0 R /K [0 1] /ID (kept) /Ref [8 0 R 9 0 R] "
                    "/A 16 0 R /C /One >>",
                    "<< /S /P /Alt (GoneBlank) /P 7 0 R >>",
                    "<< /S /Document /P 6 0 R /K [7 0 R 9 0 R] >>",
                    "<< /Limits [(GoneId) (kept)] /Names [(GoneId) 8 0 R (kept) 11 0 R] >>",
                    "[16 0 R 1 << /O /List /ContinuedList true /ContinuedFrom (GoneId) >>]",
                    "<< /O /Table /Headers [(GoneId)] /RowSpan 1 >>",
                })
            .withTable();
    const shared_ptr<IDocumentAssembly> assembly = open(file);
    // This removes object 3, and with it the content of Figure 8 and of Cell 10.
    assembly->getDocument(0)->removePageAt(0);
    const PDFFile written = write(assembly);
    EXPECT_EQ(written.complaints(), "");
    // The first TD is Cell, listed under the type that the role map gives it. It remains as an
    // empty cell, so the row keeps its two columns, but loses its text. /Headers keeps only the ID
    // that still exists: the class's list shrinks to (kept), and the one in object 16, which named
    // only GoneId, goes while its /RowSpan stays. The two empty strings are marks around
    // rectangles.
    EXPECT_EQ(written.run(listElements), R"(Document TR TD TD <kept>: /RowSpan 1 /ColSpan 1 /Headers [(kept)] "" "")");
    // Both digits belong to the kept cell, which owns marks 0 and 1. The emptied one refers to
    // nothing any more.
    EXPECT_EQ(written.run(checkParentTree), "11");
    EXPECT_EQ(countOf(written.text(), "Gone"), 0);
    // /ContinuedList holds no ID itself, but it would still claim that the list continues another
    // after /ContinuedFrom has lost its target.
    EXPECT_EQ(countOf(written.text(), "/ContinuedList"), 0);
    // The removed Figure came first in /Ref. A null left in its place would stand on the line
    // after the key, which -A1 includes in the search.
    EXPECT_EQ(written.run(R"(qpdf --json $F | grep -A1 '"/Ref": ' | grep -c null)"), "0\n");
}

// The form takes its colour from around it, so that it is written once for each.
TEST_F(PDFStructure, elementsOwnAllCopiesOfAForm) {
    // Form /X has marks inside it and is found by /StructParents, while /Y is owned as a whole and
    // is found by /StructParent.
    const std::string resources = "/Resources << /Font << /F 5 0 R >> /XObject << /X 6 0 R /Y 7 0 R >> >>";
    // The page draws both forms in red, then again in blue and 99 points further right. P, object
    // 9, owns both marks of /X, and Figure, object 10, owns /Y.
    const std::string file =
        PdfText({
                    "<< /Type /Catalog /Pages 2 0 R /MarkInfo << /Marked true >> /StructTreeRoot 8 0 R >>",
                    "<< /Type /Pages /Kids [3 0 R] /Count 1 >>",
                    "<< /Type /Page /Parent 2 0 R /MediaBox [0 0 200 200] /Contents 4 0 R " + resources + " >>",
                    stream("", "1 0 0 rg /X Do /Y Do 0 0 1 rg 1 0 0 1 99 0 cm /X Do /Y Do"),
                    "<< /Type /Font /Subtype /Type1 /BaseFont /Helvetica >>",
                    stream("/Subtype /Form /BBox [0 0 99 200] /StructParents 0 " + resources,
                           "/P << /MCID 0 >> BDC" + text("One", 120) + "EMC /P << /MCID 1 >> BDC" + text("Two", 80) +
                               "EMC"),
                    stream("/Subtype /Form /BBox [0 0 9 9] /StructParent 1 " + resources, "0 0 9 9 re f"),
                    "<< /Type /StructTreeRoot /K 11 0 R /ParentTree << /Nums [0 [9 0 R 9 0 R] 1 10 0 R] >> >>",
                    "<< /S /P /P 11 0 R /Pg 3 0 R /K [<< /Type /MCR /Stm 6 0 R /MCID 0 >> << /Type /MCR /Stm 6 0 R "
                    "/MCID 1 >>] >>",
                    "<< /S /Figure /P 11 0 R /K << /Type /OBJR /Pg 3 0 R /Obj 7 0 R >> >>",
                    "<< /S /Document /P 8 0 R /K [9 0 R 10 0 R] >>",
                })
            .withTable();
    const PDFFile written = write(open(file));
    EXPECT_EQ(written.complaints(), "");
    // P lists its text copy by copy, "One" "Two" and again "One" "Two", rather than each mark with
    // its duplicates. Figure owns two objects for the same reason.
    EXPECT_EQ(written.run(listElements), R"(Document P "One" "Two" "One" "Two" Figure Object Object)");
    // Two marks in two copies of /X make four references, and two copies of /Y make two more.
    EXPECT_EQ(written.run(checkParentTree), "111111");
}

// The form shows three times, so that only the first copies of its text have a place. One element expects its text on
// the other page.
TEST_F(PDFStructure, textOfFlattenedFormsKeepsItsPlace) {
    const std::string resources =
        "/Resources << /Font << /F 5 0 R >> /XObject << /X 6 0 R >> /ExtGState << /Half << /ca 0.5 >> >> >>";
    // The translucent rectangle covers y from 10 to 50, below the texts at 80 and 120, so
    // flattening it need not touch them. The first page draws the form twice and the second once.
    // Element 10 names page 12 for "One", element 11 names page 3 for "Two".
    const std::string file =
        PdfText({
                    "<< /Type /Catalog /Pages 2 0 R /MarkInfo << /Marked true >> /StructTreeRoot 7 0 R >>",
                    "<< /Type /Pages /Kids [3 0 R 12 0 R] /Count 2 >>",
                    "<< /Type /Page /Parent 2 0 R /MediaBox [0 0 200 200] /Contents 4 0 R /StructParents 0 " +
                        resources + " >>",
                    stream("", "/H1 << /MCID 0 >> BDC" + text("Head", 180) + "EMC /X Do 1 0 0 1 99 0 cm /X Do"),
                    "<< /Type /Font /Subtype /Type1 /BaseFont /Helvetica >>",
                    stream("/Subtype /Form /BBox [0 0 200 200] /StructParents 1 " + resources,
                           "/P << /MCID 0 >> BDC" + text("One", 120) + "EMC /P << /MCID 1 >> BDC" + text("Two", 80) +
                               "EMC /Half gs 10 10 50 40 re f"),
                    "<< /Type /StructTreeRoot /K 8 0 R /ParentTree << /Nums [0 [9 0 R] 1 [10 0 R 11 0 R]] >> >>",
                    "<< /S /Document /P 7 0 R /K [9 0 R 10 0 R 11 0 R] >>",
                    "<< /S /H1 /P 8 0 R /Pg 3 0 R /K 0 >>",
                    "<< /S /P /P 8 0 R /K << /Type /MCR /Pg 12 0 R /Stm 6 0 R /MCID 0 >> >>",
                    "<< /S /P /P 8 0 R /Pg 3 0 R /K << /Type /MCR /Stm 6 0 R /MCID 1 >> >>",
                    "<< /Type /Page /Parent 2 0 R /MediaBox [0 0 200 200] /Contents 13 0 R " + resources + " >>",
                    stream("", "/X Do"),
                })
            .withTable();
    const PDFFile flat = write(open(file), "preset", "PDF/A-1b");
    // Each text is listed once although the form is drawn three times, and neither P ends up empty
    // as Note does when its whole form becomes an image.
    EXPECT_EQ(flat.run(listElements), R"(Document H1 "Head" P "One" P "Two")");
    EXPECT_EQ(flat.run(checkParentTree), "111");
}

} // namespace
