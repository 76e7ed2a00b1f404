// What a PDF has besides its drawing, edited through the SDK and written by the PDF output, as other programs see it.
#include "distilled.h"
#include "pdftext.h"

#include "controller/edlerror.h"
#include "controller/streams/edlstream.h"
#include "controller/streams/tempstore.h"
#include "dom/documents/dommetadata.h"
#include "dom/documents/domoutline.h"
#include "dom/documents/domtarget.h"
#include "dom/domclassid.h"
#include "dom/nodes/dompage.h"
#include "drunvexa/assembly.h"
#include "drunvexa/drunvexa.h"
#include "drunvexa/output.h"
#include "drunvexa/pdfdoc/testobjects.h"
#include "drunvexa/standardfonts.h"
#include "dom/documents/domcatalog.h"
#include "dom/resources/domfontopentype.h"

#include <gtest/gtest.h>

using namespace DIZ;
using namespace DrunVexa;

namespace {

// What a script in Python prints of the file. "file" is what qpdf tells of it, and get() follows a reference.
std::string ask(const PDFFile& file, const std::string& script) {
    // The script is spliced into a Python program that the shell takes in single quotes, so it
    // must not contain a single quote itself. The lines before it load what every script may use:
    // objects by number, get() and the catalog. As get() hands back anything that is no reference,
    // a script can wrap a value in it without knowing whether the writer made it an object of its
    // own. Text strings arrive with "u:" in front, which expected values keep unless a script cuts
    // it off.
    return file.run(R"(qpdf --no-warn --json $F | /usr/bin/python3 -c '
import json, sys
file = json.load(sys.stdin)
objects = file["qpdf"][1]
def get(value):
    return objects["obj:" + value]["value"] if isinstance(value, str) and value.endswith(" R") else value
catalog = get(objects["trailer"]["value"]["/Root"])
)" + script + "'");
}

// A line for each annotation: its page, subtype and rectangle, and what its links lead to.
constexpr const char* listAnnotations = R"(
pages = [page["object"] for page in file["pages"]]
for page in pages:
    for name in get(get(page).get("/Annots", [])):
        annotation = get(name)
        words = [pages.index(page) + 1, annotation["/Subtype"], *map(round, annotation["/Rect"])]
        words += ["astray"] * (annotation.get("/P") != page)
        if "/Popup" in annotation:
            words += ["popup", get(annotation["/Popup"])["/Parent"] == name]
        if annotation["/Subtype"] == "/Widget":
            field = get(annotation["/Parent"])
            words += [field["/V"], get(field["/Kids"]) == [name]]
        if "/Dest" in annotation:
            words += ["to", pages.index(get(annotation["/Dest"])[0]) + 1]
        print(*words)
)";

// A line for each configuration of layers: its name, the groups that it has on and off, and those that it lists.
constexpr const char* listLayers = R"(
properties = get(catalog["/OCProperties"])
def names(groups):
    return "+".join(get(group)["/Name"][2:] for group in get(groups))
print(names(properties["/OCGs"]))
for configuration in [properties["/D"], *get(properties.get("/Configs", []))]:
    configuration = get(configuration)
    keys = ["/ON", "/OFF", "/Order"]
    print(configuration.get("/Name", "-"), *(names(configuration.get(key, [])) or "none" for key in keys))
)";

// Each test runs twice, once for a file written anew and once for an update appended to the
// original. The expectations are the same for both unless a test asks GetParam() itself.
class PDFEditing : public testing::TestWithParam<bool> {
protected:
    // The strings become objects 1, 2, 3 and so on in the order of the list, so "3 0 R" means the
    // third string. Putting a string in between shifts the numbers of all later ones, and the
    // references to them must be changed by hand.
    shared_ptr<IDocumentAssembly> open(const std::vector<std::string>& objects) const {
        return read(PdfText(objects).withTable());
    }
    // Takes finished bytes rather than objects, so that a test can also read back what write() has
    // made.
    shared_ptr<IDocumentAssembly> read(const std::string& file) const {
        return IInput::create(root, eFormatPDF)
            ->open(IInputStream::createFromMemory(root.get(), file.data(), std::ssize(file), true, false));
    }
    // Goes through a temporary object of the store, because the output needs a stream to write to
    // and the tools that judge the result need the bytes. The assembly can be written again
    // afterwards or changed further, which some tests do.
    PDFFile write(const shared_ptr<IDocumentAssembly>& assembly) const {
        const shared_ptr<IEDLTempStoreObject> file = root->getTempStore()->createTempObject();
        const shared_ptr<IOutput> output = IOutput::create(root, eFormatPDF);
        // This is the only place where the test parameter reaches the product. The value is passed
        // as text, not as a bool.
        output->setParameter("incrementaloutput", GetParam() ? "true" : "false");
        output->writeAssembly(assembly, file->createWriter());
        CEDLString bytes;
        IInputStream::readAllToString(file->createReader(false), bytes);
        return PDFFile(bytes);
    }
    // Pages from elsewhere come with their whole document or one by one.
    PDFFile writeMerged(const shared_ptr<IDocumentAssembly>& assembly, const shared_ptr<IDocument>& other,
                        bool isWhole) const {
        // On the first way the other document becomes a further document of the assembly. On the
        // second, one page moves into the first document, and its own document is handed over too,
        // as fields, bookmarks and form defaults are found there and not in the page. Only page 0
        // is taken then, so callers should pass documents of one page if both ways are to give the
        // same result.
        if (isWhole)
            assembly->appendDocument(other);
        else
            assembly->getDocument(0)->appendPage(other->getPage(0), other);
        return write(assembly);
    }
    // The parent is fixed to object 2, so the page tree must be the second string of each list
    // that uses this. The page is 6 points wide and 4 high, which picture() shows as four rows of
    // six letters, the top row first, with a dot where nothing is drawn.
    static std::string page(const std::string& entries) {
        return "<< /Type /Page /Parent 2 0 R /MediaBox [0 0 6 4] /Resources << >> " + entries + " >>";
    }

    // Everything that a test makes hangs on this one instance. GoogleTest builds a new fixture for
    // each test and each parameter, so no state passes from one run to the next.
    const shared_ptr<IDrunVexa> root = IDrunVexa::create();
};

// Pages are moved while links, names, a bookmark, a pop-up and a form field point at them or at
// their annotations. All of these must be found at the new positions. None of the annotations has
// a /P entry in the source, so the absence of "astray" in the listing also shows that the writer
// adds the right one.
TEST_P(PDFEditing, annotationsFieldsAndDestinationsFollowTheirPages) {
    const shared_ptr<IDocumentAssembly> assembly = open({
        "<< /Type /Catalog /Pages 2 0 R /Outlines 13 0 R /AcroForm << /Fields [11 0 R] >> "
        "/Names << /Dests << /Names [(first) [3 0 R /Fit] (last) [5 0 R /XYZ 1 2 0]] >> >> >>",
        "<< /Type /Pages /Kids [3 0 R 4 0 R 5 0 R] /Count 3 >>",
        page("/Annots [6 0 R 7 0 R 8 0 R]"),
        page("/Annots [9 0 R 12 0 R]"),
        page(""),
        "<< /Type /Annot /Subtype /Link /Rect [0 0 1 1] /Border [0 0 0] /Dest [4 0 R /Fit] >>",
        "<< /Type /Annot /Subtype /Text /Rect [1 1 2 2] /F 2 /Popup 8 0 R >>",
        "<< /Type /Annot /Subtype /Popup /Rect [2 2 3 3] /F 2 /Parent 7 0 R >>",
        "<< /Type /Annot /Subtype /Stamp /Rect [0 0 2 2] /F 4 /AP << /N 10 0 R >> >>",
        stream("/Subtype /Form /BBox [0 0 1 1]", "1 0 0 rg 0 0 1 1 re f"),
        "<< /FT /Tx /T (name) /V (old) /Kids [12 0 R] >>",
        "<< /Type /Annot /Subtype /Widget /Rect [0 3 1 4] /F 2 /Parent 11 0 R >>",
        "<< /First 14 0 R /Last 14 0 R /Count 1 >>",
        "<< /Title (Second) /Parent 13 0 R /Dest [4 0 R /Fit] >>",
    });
    // Its objects have numbers that the first document uses, too.
    const shared_ptr<IDocumentAssembly> other = open({
        "<< /Type /Catalog /Pages 2 0 R >>",
        "<< /Type /Pages /Kids [3 0 R] /Count 1 >>",
        page("/Annots [4 0 R 5 0 R]"),
        "<< /Type /Annot /Subtype /Square /Rect [0 0 3 2] /F 4 /IC [0 0 1] /BS << /W 0 >> >>",
        "<< /Type /Annot /Subtype /Stamp /Rect [4 2 6 4] /F 4 /AP << /N 6 0 R >> >>",
        stream("/Subtype /Form /BBox [0 0 2 2]", "0 1 0 rg 0 1 2 1 re f"),
    });
    const shared_ptr<IDocument> document = assembly->getDocument(0);
    // Kept by pointer, because its index changes below while the object stays the same page.
    const shared_ptr<IPage> last = document->getPage(2);
    for (const shared_ptr<IAnnotation>& annotation : other->getDocument(0)->getPage(0)->getAnnotations())
        last->addAnnotation(annotation);
    // The page had no annotations before, so the square is the first one. It comes without an /AP
    // entry, and the appearance generated here is what the picture of page 1 shows in blue.
    const auto square = dynamicCast<IMarkupAnnotation>(last->getAnnotations()[0]);
    square->addAppearance(square->generateAppearance());
    // The API measures in units of 1/96 inch and PDF in points of 1/72 inch, so one point is 4/3
    // units.
    constexpr double point = 96.0 / 72;
    // Rectangles of the API count from the top left corner of the page. Here x is 3, y is 0, and
    // width and height are 2 points, so on a page of height 4 the lower edge is at 4 - 0 - 2 = 2
    // and the file must say [3 2 5 4].
    document->getPage(1)->getAnnotations()[0]->setRect({3 * point, 0, 2 * point, 2 * point});
    document->getForm()->getFields()[0]->setValue({"new"});
    // Taking the page out and putting it back must not lose the destination "last" that leads to
    // it. The order is then old page 3, old page 1, old page 2.
    document->removePage(last);
    document->insertPage(last, 0);
    // Index 2 is now the old second page. It goes out and returns to the same place, which must
    // keep its widget in the form, the new value of the field, and the link and bookmark that lead
    // to it.
    const shared_ptr<IPage> filledIn = document->getPage(2);
    document->removePage(filledIn);
    document->appendPage(filledIn);

    const PDFFile file = write(assembly);
    EXPECT_EQ(file.complaints(), "");
    // An update leaves the original bytes as they are and appends a section with an end mark of
    // its own, hence two marks instead of one.
    EXPECT_EQ(countOf(file.bytes, "%%EOF"), GetParam() ? 2 : 1);
    EXPECT_EQ(ask(file, listAnnotations), "1 /Square 0 0 3 2\n"
                                          "1 /Stamp 4 2 6 4\n"
                                          "2 /Link 0 0 1 1 to 3\n"
                                          "2 /Text 1 1 2 2 popup True\n"
                                          "2 /Popup 2 2 3 3\n"
                                          "3 /Stamp 3 2 5 4\n"
                                          "3 /Widget 0 3 1 4 u:new True\n");
    // The first line of pdfinfo is a heading and is skipped. The old page 1 is now page 2 and the
    // old page 3 is page 1, so the names have changed places in the sorted list.
    EXPECT_EQ(file.run("pdfinfo -dests $F | awk 'NR > 1 { print $1, $NF }' | sort"), "1 \"last\"\n2 \"first\"\n");
    EXPECT_EQ(file.run("mutool show $F outline | grep -o 'Second.*page=[0-9]*' | tr -d '\t'"), "Second\"#page=3\n");
    // The green form fills only the upper half of its box, so the stamp at [4 2 6 4] colours the
    // top row alone. The blue square covers columns 0 to 2 of the two lower rows.
    EXPECT_EQ(file.picture(1), "....GG/....../BBB.../BBB...");
    // The red form is a unit square. It is stretched over the 2 by 2 rectangle that was set above,
    // so it fills columns 3 and 4 of the two upper rows.
    EXPECT_EQ(file.picture(3), "...RR./...RR./....../......");
}

// Both stamps use the form in object 5. Turning one must therefore not change that shared object,
// or the stamp on the other page would turn with it.
TEST_P(PDFEditing, anAnnotationTurnsWithoutThoseThatShareItsAppearance) {
    const std::string stamp = "/Annots [<< /Subtype /Stamp /Rect [0 0 2 2] /F 4 /AP << /N 5 0 R >> >>]";
    const shared_ptr<IDocumentAssembly> assembly = open({
        "<< /Type /Catalog /Pages 2 0 R >>",
        "<< /Type /Pages /Kids [3 0 R 4 0 R] /Count 2 >>",
        page(stamp),
        page(stamp),
        stream("/Subtype /Form /BBox [0 0 2 2]", "1 0 0 rg 0 0 2 1 re f"),
    });
    const shared_ptr<IPage> first = assembly->getDocument(0)->getPage(0);
    // Half a turn of the page takes [0 0 2 2] to [4 2 6 4], and the red lower half of the
    // appearance becomes the upper half. So the bar moves from the bottom left to the top right.
    // The page size is needed to find the new place of the rectangle.
    first->getAnnotations()[0]->rotate(180, first->getWidth(), first->getHeight());
    const PDFFile file = write(assembly);
    EXPECT_EQ(file.picture(1), "....RR/....../....../......");
    EXPECT_EQ(file.picture(2), "....../....../....../RR....");

    // A page that goes into another document takes its turned annotation along.
    const shared_ptr<IDocumentAssembly> other = open({
        "<< /Type /Catalog /Pages 2 0 R >>",
        "<< /Type /Pages /Kids [3 0 R] /Count 1 >>",
        page(""),
    });
    // The page comes from the document in memory, not from the file written above, so the turn
    // must be part of the page's state and not something that the first writing used up.
    other->getDocument(0)->appendPage(first, assembly->getDocument(0));
    const PDFFile merged = write(other);
    EXPECT_EQ(merged.picture(2), "....RR/....../....../......");
}

// Object 4 is the remark. Its pop-up 5 goes with it, and so do the review states: 9 is a state of
// the remark, 10 a state of that state, and 11 the pop-up of the latter. The reply 6 and the
// answer 8 are words of their own and stay.
TEST_P(PDFEditing, aRemovedCommentTakesItsPopUpButNoReply) {
    const std::string note = "<< /Type /Annot /Subtype /Text /Rect [0 0 1 1] ";
    const shared_ptr<IDocumentAssembly> assembly = open({
        "<< /Type /Catalog /Pages 2 0 R >>",
        "<< /Type /Pages /Kids [3 0 R] /Count 1 >>",
        page("/Annots [4 0 R 5 0 R 6 0 R 7 0 R 8 0 R 9 0 R 10 0 R 11 0 R]"),
        note + "/Contents (Remark) /Popup 5 0 R >>",
        "<< /Type /Annot /Subtype /Popup /Rect [2 2 3 3] /Parent 4 0 R >>",
        note + "/Contents (Reply) /IRT 4 0 R /RT /R /Popup 7 0 R >>",
        "<< /Type /Annot /Subtype /Popup /Rect [2 2 3 3] /Parent 6 0 R >>",
        note + "/Contents (Answer) /IRT 6 0 R >>",
        note + "/Contents (Accepted by Ann) /IRT 4 0 R /StateModel /Review /State /Accepted >>",
        note + "/Contents (Rejected by Ann) /IRT 9 0 R /StateModel /Review /State /Rejected /Popup 11 0 R >>",
        "<< /Type /Annot /Subtype /Popup /Rect [2 2 3 3] /Parent 10 0 R >>",
    });
    // One call on index 0 must take out five of the eight annotations, so indexes held from before
    // this call no longer fit.
    assembly->getDocument(0)->getPage(0)->removeAnnotationAt(0);
    // The reply no longer answers anybody, so both /IRT and /RT must be gone from it, while the
    // answer still refers to the reply. An empty dictionary stands in for an absent /IRT, so that
    // the lookup of /Contents yields "nobody" rather than an error.
    EXPECT_EQ(ask(write(assembly), R"(
for name in get(get(file["pages"][0]["object"])["/Annots"]):
    annotation = get(name)
    replied = get(annotation.get("/IRT", {})).get("/Contents", "nobody")
    print(annotation["/Subtype"], annotation.get("/Contents"), replied, "/RT" in annotation)
)"),
              "/Text u:Reply nobody False\n"
              "/Popup None nobody False\n"
              "/Text u:Answer u:Reply False\n");
}

// The same annotation listed twice counts once, but a clone is an annotation in its own right even
// though it shares the look of the first. So the file must list two stamps, not one and not three.
TEST_P(PDFEditing, annotationsAreDuplicatedByTheirClones) {
    const shared_ptr<IDocumentAssembly> assembly = open({
        "<< /Type /Catalog /Pages 2 0 R >>",
        "<< /Type /Pages /Kids [3 0 R] /Count 1 >>",
        page("/Annots [4 0 R 4 0 R]"), // listed twice by mistake
        "<< /Type /Annot /Subtype /Stamp /Rect [0 0 2 1] /F 4 /AP << /N 5 0 R >> >>",
        stream("/Subtype /Form /BBox [0 0 2 1]", "1 0 0 rg 0 0 2 1 re f"),
    });
    const shared_ptr<IPage> first = assembly->getDocument(0)->getPage(0);
    const shared_ptr<IAnnotation> copy = first->getAnnotations()[0]->clone();
    Rect rect = copy->getRect();
    // One step to the right and one up, as y counts downwards from the top of the page. The
    // rectangle [0 0 2 1] becomes [2 1 4 2], and the two bars touch at a corner.
    rect.x += rect.width;
    rect.y -= rect.height;
    copy->setRect(rect);
    first->addAnnotation(copy);
    const PDFFile file = write(assembly);
    EXPECT_EQ(file.complaints(), "");
    EXPECT_EQ(file.picture(1), "....../....../..RR../RR....");
    EXPECT_EQ(ask(file, listAnnotations), "1 /Stamp 0 0 2 1\n1 /Stamp 2 1 4 2\n");
}

// Each change below is made through the API and none is written before the assembly is cloned. The
// clone must carry what was added as well as the knowledge of what was removed, or the old
// annotations and the old destination would come back from the source file.
TEST_P(PDFEditing, whatWasAddedAndRemovedSurvivesAClone) {
    const shared_ptr<IDocumentAssembly> assembly = open({
        "<< /Type /Catalog /Pages 2 0 R /Names << /Dests << /Names [(moved) [3 0 R /Fit]] >> >> >>",
        "<< /Type /Pages /Kids [3 0 R 4 0 R] /Count 2 >>",
        page("/Annots [5 0 R]"),
        page("/Annots [6 0 R 7 0 R]"),
        "<< /Type /Annot /Subtype /Text /Rect [0 0 1 1] >>",
        "<< /Type /Annot /Subtype /Text /Rect [1 1 2 2] >>",
        "<< /Type /Annot /Subtype /Text /Rect [2 2 3 3] >>",
    });
    const shared_ptr<IDocument> document = assembly->getDocument(0);
    const shared_ptr<IPage> second = document->getPage(1);
    // A reference taken while the annotation is on its page can be looked up in the whole
    // assembly. After the removal below the same reference must be refused with an exception.
    const shared_ptr<IAnnotationReference> reference = second->getAnnotations()[0]->getReference();
    // Neither index can be 9 in this file, so finding 0 and 1 afterwards proves that both were
    // filled in.
    uint32_t documentIndex = 9, pageIndex = 9;
    EXPECT_EQ(assembly->findAnnotation(reference, &documentIndex, &pageIndex), second->getAnnotations()[0]);
    EXPECT_EQ(std::pair(documentIndex, pageIndex), std::pair(0u, 1u));
    second->removeAnnotationAt(0);
    EXPECT_THROW(assembly->findAnnotation(reference), CEDLError);
    // Page 1 loses its only annotation and page 2 has lost the first of two, so just the one at [2
    // 2 3 3] remains.
    document->getPage(0)->removeAllAnnotations();

    const shared_ptr<IPageLabel> label = IPageLabel::create();
    label->setPrefix("Cover");
    second->setPageLabel(label);
    second->setRotate(90);
    const auto target = createInstance<IDOMPageRectTarget>(root.get(), classid::CDOMPageRectTarget);
    // The target names the page by its identifier and not by its number, so it stays right when
    // pages are moved.
    target->setPageID(second->getDOMid());
    // "moved" exists already and leads to page 1, while "new" does not exist yet. Adding replaces
    // the first and creates the second, so that both lead to page 2 in the file.
    for (const char* name : {"moved", "new"})
        document->addNamedDestination(INamedDestination::createFromText(root.get(), name, nullptr, target, false));
    IFileSpecAsEmbeddedData::Data attachment;
    attachment.fileName = "note.txt";
    attachment.stream = IInputStream::createFromMemory(root.get(), "hello", 5, true, false);
    document->addEmbeddedFile(
        createInstance<IFileSpecAsEmbeddedData>(root.get(), IFileSpecAsEmbeddedData::classID, &attachment));
    EXPECT_EQ(document->getEmbeddedFiles().size(), 1u);

    // Writes the clone and not the assembly that was edited.
    const PDFFile file = write(assembly->clone());
    EXPECT_EQ(file.complaints(), "");
    EXPECT_EQ(ask(file, listAnnotations), "2 /Text 2 2 3 3\n");
    EXPECT_EQ(file.run("pdfinfo -dests $F | awk 'NR > 1 { print $1, $NF }' | sort"), "2 \"moved\"\n2 \"new\"\n");
    EXPECT_EQ(file.run("pdfinfo -f 2 -l 2 $F | awk '/rot:/ { print $NF }'"), "90\n");
    // The label is looked for as text only; grep counts the lines that contain it.
    EXPECT_EQ(file.run("qpdf --json --json-key=pagelabels $F | grep -c Cover"), "1\n");
    EXPECT_EQ(file.run("qpdf --show-attachment=note.txt $F"), "hello");
}

// The page is 3 by 1 points: red belongs to "shown", green to "gone", and blue to no layer. At
// first both layers are off, so only blue could be seen. After the changes red and green must be
// visible and blue hidden.
TEST_P(PDFEditing, layersAreMadeTakenOverAndRemoved) {
    const shared_ptr<IDocumentAssembly> assembly = open({
        "<< /Type /Catalog /Pages 2 0 R /OCProperties << /OCGs [5 0 R 6 0 R 7 0 R] "
        "/D << /OFF [5 0 R 6 0 R] /Order [5 0 R 6 0 R [7 0 R]] >> >> >>",
        "<< /Type /Pages /Kids [3 0 R] /Count 1 >>",
        "<< /Type /Page /Parent 2 0 R /MediaBox [0 0 3 1] /Contents 4 0 R /Resources "
        "<< /Properties << /A 5 0 R /B 6 0 R >> >> /Annots [8 0 R] >>",
        stream("", "/OC /A BDC 1 0 0 rg 0 0 1 1 re f EMC /OC /B BDC 0 1 0 rg 1 0 1 1 re f EMC 0 0 1 rg 2 0 1 1 re f"),
        "<< /Type /OCG /Name (shown) >>",
        "<< /Type /OCG /Name (gone) >>",
        "<< /Type /OCG /Name (sub) >>",
        "<< /Type /Annot /Subtype /Link /Rect [0 0 1 1] /Border [0 0 0] /OC 6 0 R >>",
    });
    const shared_ptr<IDocumentAssembly> other = open({
        "<< /Type /Catalog /Pages 2 0 R /OCProperties << /OCGs [4 0 R] /D << /OFF [4 0 R] /Order [4 0 R] >> >> >>",
        "<< /Type /Pages /Kids [3 0 R] /Count 1 >>",
        page(""),
        "<< /Type /OCG /Name (foreign) >>",
    });
    const shared_ptr<IDocument> document = assembly->getDocument(0);
    const shared_ptr<IOptionalContent> layers = document->getOptionalContent();
    const IOptionalContent::Groups groups = layers->getGroups();
    // Moves "shown" from the list of hidden groups to that of the visible ones, which makes the
    // red square appear.
    layers->setDefaultState(groups[0], true);
    // Removing a layer keeps what was drawn on it, so the green square is visible from now on. The
    // references to the group from the page's resources and from the link must go as well. "sub"
    // was nested beneath it and moves up in the order.
    layers->removeGroup(groups[1]);
    const shared_ptr<IOptionalContentGroup> foreign = other->getDocument(0)->getOptionalContent()->getGroups()[0];
    // The group's own document is passed along because its default state and its place in the
    // order are kept there. It was off in that document and must be off here.
    layers->addGroupFrom(foreign, other->getDocument(0));
    const auto named = IOptionalContentConfiguration::create(root.get(), nullptr, {});
    named->setName("Spare");
    // The reference comes from the group in the other document, and must still lead to the group
    // taken over when the configuration is written.
    named->setOnGroups({foreign->getReference()});
    layers->addConfiguration(named);
    shared_ptr<IDOMNode> square = document->getPage(0)->editContent();
    // Follows the last child down to the deepest node. Blue is painted last on the page, so this
    // ends at the blue square.
    while (square->getLastChild())
        square = square->getLastChild();
    // The second argument is the default state. With false the new layer is off, and the blue
    // square put on it disappears from the picture.
    layers->applyGroupToNode(square, layers->createGroup("made", false));

    const PDFFile file = write(assembly);
    EXPECT_EQ(file.complaints(), "");
    // The first line lists all groups, the others give each configuration as name, on, off and
    // order. "sub" is in neither state list, as it was in the source. The script cannot name a
    // list within /Order, so this also shows that the order has become flat.
    EXPECT_EQ(ask(file, listLayers), "shown+sub+foreign+made\n"
                                     "- shown foreign+made shown+sub+foreign+made\n"
                                     "u:Spare foreign none none\n");
    EXPECT_EQ(file.picture(1), "RG.");
    // No text may be left that names the removed group, not even in an object that nothing refers
    // to. With no match grep prints 0.
    EXPECT_EQ(file.run("qpdf --no-warn --json $F | grep -c 'u:gone'"), "0\n");
}

// The title also serves as the title of a structure element and as the value of a field. So the
// output tells from which of two otherwise equal documents each thing came.
TEST_P(PDFEditing, bookmarksKeepWhatElseTheyDo) {
    const auto openWithBookmark = [&](const std::string& title, const std::string& action) {
        return open({
            "<< /Type /Catalog /Pages 2 0 R /Outlines << /First 4 0 R /Last 4 0 R /Count 1 >> /StructTreeRoot 5 0 R "
            "/Names << /Dests << /Names [(place) [3 0 R /Fit]] >> >> /AcroForm << /Fields [7 0 R] >> >>",
            "<< /Type /Pages /Kids [3 0 R] /Count 1 >>",
            page("/Annots [7 0 R]"),
            "<< /Title (" + title + ") /SE 6 0 R /A << /S " + action + " >> >>",
            "<< /Type /StructTreeRoot /K 6 0 R >>",
            "<< /Type /StructElem /S /H1 /P 5 0 R /T (" + title + ") >>",
            "<< /Type /Annot /Subtype /Widget /Rect [0 0 1 1] /F 2 /FT /Tx /T (name) /V (" + title + ") >>",
        });
    };
    // The far bookmark leads to "place" in another file, so its name must be left alone although
    // this document has a place of that name. The near one leads to "place" in its own document,
    // which must become page index 1 after merging. Its script and form reset follow in a chain
    // and must survive.
    for (const bool isWhole : {false, true}) {
        const shared_ptr<IDocumentAssembly> assembly =
            openWithBookmark("Far", "/GoToR /F (other.pdf) /D /place /NewWindow true");
        const shared_ptr<IDocument> other =
            openWithBookmark("Near", "/GoTo /D (place) /Next << /S /JavaScript /JS (beep) "
                                     "/Next << /S /ResetForm /Fields [(name)] >> >>")
                ->getDocument(0);
        const PDFFile file = writeMerged(assembly, other, isWhole);
        EXPECT_EQ(file.complaints(), "");
        // Both documents have a field called "name" with different values, so one is renamed in
        // the merged file. The script looks up the value under the name that the reset action
        // gives, and "u:Near" shows that the action was changed together with its field. Sorting
        // by title puts Far before Near.
        EXPECT_EQ(ask(file, R"(
values = {"u:" + field["fullname"]: field["value"] for field in file["acroform"]["fields"]}
outlines = get(catalog["/Outlines"])
items = sorted((get(outlines[key]) for key in ["/First", "/Last"]), key=lambda item: item["/Title"])
far, near = (item["/A"] for item in items)
print(far["/S"], far["/D"], far["/NewWindow"], get(items[0]["/SE"])["/T"])
script = near["/Next"]
print([page["object"] for page in file["pages"]].index(near["/D"][0]), script["/JS"], values[script["/Next"]["/Fields"][0]])
)"),
                  "/GoToR /place True u:Far\n1 u:beep u:Near\n")
            << isWhole;
    }
}

// The pages are added one at a time, so "June" arrives after its chapter has been taken over. It
// must go beneath the second "Results", which came from the same document, and not beneath the
// first chapter with an equal title.
TEST_P(PDFEditing, chaptersOfOneTitleKeepTheirOwnSections) {
    const auto openReport = [&](const std::string& section) {
        return open({
            "<< /Type /Catalog /Pages 2 0 R /Outlines << /First 5 0 R /Last 5 0 R /Count 1 >> >>",
            "<< /Type /Pages /Kids [3 0 R 4 0 R] /Count 2 >>",
            page(""),
            page(""),
            "<< /Title (Results) /Dest [3 0 R /Fit] /First 6 0 R /Last 6 0 R /Count 1 >>",
            "<< /Title (" + section + ") /Dest [4 0 R /Fit] /Parent 5 0 R >>",
        });
    };
    const shared_ptr<IDocumentAssembly> assembly = openReport("May");
    const shared_ptr<IDocument> other = openReport("June")->getDocument(0);
    for (uint32_t i = 0; i < 2; ++i)
        assembly->getDocument(0)->appendPage(other->getPage(i), other);
    // The shell commands strip the marks and indents that mutool puts before an entry and all of
    // the link but the page number. What remains is the title and its page in reading order.
    EXPECT_EQ(write(assembly).run("mutool show $F outline | tr -d '+|\t-' | sed 's/#page=//; s/&.*//'"),
              "\"Results\"1\n\"May\"2\n\"Results\"3\n\"June\"4\n");
}

// The same chain of actions hangs on a link, a bookmark and the opening of the document. It starts
// with a jump to the page that goes; after it come a reference to an object that does not exist,
// another such jump with a follower, and a URI.
TEST_P(PDFEditing, whatLeadsToARemovedPageStillDoesTheRest) {
    const shared_ptr<IDocumentAssembly> assembly = open({
        "<< /Type /Catalog /Pages 2 0 R /Outlines << /First 5 0 R /Last 5 0 R /Count 1 >> /OpenAction 8 0 R >>",
        "<< /Type /Pages /Kids [3 0 R 4 0 R] /Count 2 >>",
        page("/Annots [6 0 R 7 0 R]"),
        page(""),
        "<< /Title (Mark) /A 8 0 R >>",
        "<< /Type /Annot /Subtype /Link /Rect [0 0 1 1] /Dest [4 0 R /Fit] >>",
        "<< /Type /Annot /Subtype /Link /Rect [1 0 2 1] /A 8 0 R >>",
        "<< /S /GoTo /D [4 0 R /Fit] /Next [99 0 R << /S /GoTo /D [4 0 R /FitH 1] /Next 9 0 R >> "
        "<< /S /URI /URI (b:) >>] >>",
        "<< /S /URI /URI (a:) >>",
    });
    // Both jumps lose their target and drop out, but their followers stay in order. The chain
    // GoTo, [nothing, GoTo then a:, b:] becomes a: followed by b:. The link that had only a
    // destination stays on the page without it.
    assembly->getDocument(0)->removePageAt(1);
    const PDFFile file = write(assembly);
    EXPECT_EQ(file.complaints(), "");
    EXPECT_EQ(ask(file, R"(
def listActions(action):
    action = get(action)
    return action["/S"], action["/URI"], [get(other)["/URI"] for other in get(action["/Next"])]
place, chain = map(get, get(get(file["pages"][0]["object"])["/Annots"]))
print("/Dest" in place, *map(listActions, [chain["/A"], get(get(catalog["/Outlines"])["/First"])["/A"], catalog["/OpenAction"]]))
)"),
              "False ('/URI', 'u:a:', ['u:b:']) ('/URI', 'u:a:', ['u:b:']) ('/URI', 'u:a:', ['u:b:'])\n");
}

// Destinations that come from the file must keep their PDF coordinates when the page box changes,
// as the drawing does not move either. Were they kept as distances from the corner of the box, [2
// 3] would turn into [3 2] here.
TEST_P(PDFEditing, placesStayWhereTheyAreOnPagesThatAreCropped) {
    const shared_ptr<IDocumentAssembly> assembly = open({
        "<< /Type /Catalog /Pages 2 0 R /Outlines << /First 4 0 R /Last 4 0 R /Count 1 >> "
        "/Names << /Dests << /Names [(name) [3 0 R /FitR 1 1 5 3]] >> >> >>",
        "<< /Type /Pages /Kids [3 0 R] /Count 1 >>",
        page(""),
        "<< /Title (Mark) /Dest [3 0 R /XYZ 2 3 0] >>",
    });
    const shared_ptr<IDocument> document = assembly->getDocument(0);
    // The left edge moves from 0 to 1 and the top from 4 to 3, so both axes would show a shift.
    document->getPage(0)->setMediaBox({.left = 1, .bottom = 0, .top = 3, .right = 6});
    // What a caller adds counts from the corner that the page has now.
    const auto target = createInstance<IDOMPageRectTarget>(root.get(), classid::CDOMPageRectTarget);
    target->setPageID(document->getPage(0)->getDOMid());
    target->setFitType(IDOMPageRectTarget::eFitH);
    // One point below the new top edge, which is at 3, so the file must say /FitH 2.
    target->setTop(96.0 / 72);
    const auto node =
        createInstance<IEDLTreeNode<shared_ptr<IDOMOutlineEntry>>>(root.get(), classid::CDOMOutlineTreeNode);
    node->setValue(createInstance<IDOMOutlineEntry>(root.get(), classid::CDOMOutlineEntry));
    node->getValue()->setTarget(target);
    // Appended at the root of the tree, so the new entry becomes the last bookmark, which is where
    // the script looks for it.
    document->getOutline()->getTree()->getRoot()->appendChild(node);

    const PDFFile file = write(assembly);
    EXPECT_EQ(file.complaints(), "");
    // A name tree may be written with levels in between, so the script goes down to the first leaf
    // before it reads the value. The entry after the kind of fit is the first coordinate, and what
    // follows is rounded.
    EXPECT_EQ(ask(file, R"(
outlines, names = get(catalog["/Outlines"]), get(get(catalog["/Names"])["/Dests"])
while "/Kids" in names:
    names = get(names["/Kids"][0])
for place in get(outlines["/First"])["/Dest"], get(outlines["/Last"])["/Dest"], get(names["/Names"][1]):
    print(place[1], *map(round, place[2:]))
)"),
              "/XYZ 2 3 0\n/FitH 2\n/FitR 1 1 5 3\n");
}

// An article is a ring of beads, each with a link to the next and to the previous one. When a page
// goes, its beads must be taken out of their rings and the neighbours joined.
TEST_P(PDFEditing, articlesCloseUpWhenPagesGo) {
    // The right edge of the bead is the object number of its page, so the script can tell from the
    // rectangle which bead it has found.
    const auto bead = [](int page, int next, int previous) {
        return "<< /T 6 0 R /P " + std::to_string(page) + " 0 R /N " + std::to_string(next) + " 0 R /V " +
               std::to_string(previous) + " 0 R /R [0 0 " + std::to_string(page) + " 4] >>";
    };
    const shared_ptr<IDocumentAssembly> assembly = open({
        "<< /Type /Catalog /Pages 2 0 R /Threads [6 0 R 10 0 R] >>",
        "<< /Type /Pages /Kids [3 0 R 4 0 R 5 0 R] /Count 3 >>",
        page("/B [7 0 R 11 0 R]"),
        page("/B [8 0 R]"),
        page("/B [9 0 R]"),
        "<< /F 7 0 R /I << /Title (Long) >> >>",
        bead(3, 8, 9),
        bead(4, 9, 7),
        bead(5, 7, 8),
        "<< /F 11 0 R /I << /Title (Gone) >> >>",
        "<< /T 10 0 R /P 3 0 R /N 11 0 R /V 11 0 R /R [0 0 1 4] >>",
    });
    // Bead 7 goes, which was the first of its thread, so the thread must now start at bead 8.
    // Beads 8 and 9 are left and point at each other both ways. The second thread had a single
    // bead on this page and disappears as a whole.
    assembly->getDocument(0)->removePageAt(0);
    const PDFFile file = write(assembly);
    EXPECT_EQ(file.complaints(), "");
    EXPECT_EQ(ask(file, R"(
for thread in get(catalog["/Threads"]):
    first = get(get(thread)["/F"])
    second = get(first["/N"])
    print(get(thread)["/I"]["/Title"], first["/R"][2], second["/R"][2], get(second["/N"]) == first,
          get(first["/V"]) == second, get(first["/T"]) == get(thread))
)"),
              "u:Long 4 5 True True True\n");
}

// Fields of equal name may be joined only if their values agree, since a PDF field has one value
// for its full name. Two that differ need different names.
TEST_P(PDFEditing, formsKeepTheirValuesWhenTheyAreMerged) {
    const auto openForm = [&](const std::string& name, const std::string& city) {
        const std::string widget = "<< /Type /Annot /Subtype /Widget /Rect [0 0 1 1] /F 2 /FT /Tx ";
        return open({
            "<< /Type /Catalog /Pages 2 0 R /AcroForm << /Fields [4 0 R 5 0 R] >> >>",
            "<< /Type /Pages /Kids [3 0 R] /Count 1 >>",
            page("/Annots [4 0 R 5 0 R]"),
            widget + "/T (name) /V (" + name + ") >>",
            widget + "/T (city) /V " + city + " >>",
        });
    };
    // "Rome" is written in two encodings. The values must be compared as text, not as bytes, or
    // the city fields would be taken for different ones.
    const shared_ptr<IDocumentAssembly> assembly = openForm("Ann", "(Rome)"),
                                        other = openForm("Bob", "<FEFF0052006F006D0065>"); // in UTF-16
    // The foreign page goes in front, yet it is the field that was there before that keeps its
    // name.
    assembly->getDocument(0)->insertPage(other->getDocument(0)->getPage(0), 0, other->getDocument(0));
    const PDFFile file = write(assembly);
    EXPECT_EQ(file.complaints(), "");
    // The text of a new name is not fixed, so the script only tells it by its length. The lines
    // are sorted because the order of the fields does not matter.
    EXPECT_EQ(file.run(R"(qpdf --json --json-key=acroform $F | /usr/bin/python3 -c '
import json, sys
for field in json.load(sys.stdin)["acroform"]["fields"]:
    name = field["fullname"]
    print(name if len(name) < 36 else "renamed", field["value"])
' | sort)"),
              "city u:Rome\ncity u:Rome\nname u:Ann\nrenamed u:Bob\n");
}

// Actions can point at a field by its full name, by a dotted name through a parent, or by
// reference, and page actions do so as well as buttons. When a merge renames fields, each of these
// must follow the field of its own document.
TEST_P(PDFEditing, buttonsResetTheFieldsOfTheirOwnDocument) {
    const auto openForm = [&](const std::string& name, const std::string& value) {
        const std::string widget = "<< /Type /Annot /Subtype /Widget /Rect [0 0 1 1] /F 2 ";
        return open({
            "<< /Type /Catalog /Pages 2 0 R /AcroForm << /Fields [4 0 R 5 0 R 7 0 R] >> >>",
            "<< /Type /Pages /Kids [3 0 R] /Count 1 >>",
            page("/Annots [4 0 R 6 0 R 7 0 R] /AA << /O << /S /ResetForm /Fields [(name)] >> >>"),
            widget + "/FT /Tx /T " + name + " /V (" + value + ") >>",
            "<< /T (group) /Kids [6 0 R] >>",
            widget + "/FT /Tx /T (city) /V (" + value + ") /Parent 5 0 R >>",
            widget + "/FT /Btn /Ff 65536 /T (reset) /A << /S /Hide /T (name) "
                     "/Next << /S /ResetForm /Fields [(name) (group.city)] /Next << /S /Hide /T 4 0 R >> >> >> >>",
        });
    };
    // In the second document the field name is in UTF-16 while the actions spell it in single
    // bytes. The two must be matched as text for the renaming to reach the actions.
    for (const bool isWhole : {false, true}) {
        const shared_ptr<IDocumentAssembly> assembly = openForm("(name)", "Ann");
        const shared_ptr<IDocument> other = openForm("<FEFF006E0061006D0065>", "Bob")->getDocument(0); // in UTF-16
        const PDFFile file = writeMerged(assembly, other, isWhole);
        EXPECT_EQ(file.complaints(), "");
        // Each name in an action is replaced by the value of the field that it finds, so a button
        // that reached into the other document would mix Ann with Bob. The buttons are searched
        // for among all objects, whose order is not fixed, hence the sorting.
        EXPECT_EQ(ask(file, R"(
values = {"u:" + field["fullname"]: field["value"] for field in file["acroform"]["fields"]}
lines = [values[get(page["object"])["/AA"]["/O"]["/Fields"][0]] for page in file["pages"]]
for object in objects.values():
    action = object.get("value", {}).get("/A") if isinstance(object.get("value"), dict) else None
    if action:
        reset = action["/Next"]
        told = [values[action["/T"]], *(values[name] for name in reset["/Fields"]), get(reset["/Next"]["/T"])["/V"]]
        lines.append(" ".join(told))
print(*sorted(lines), sep="\n")
)"),
                  "u:Ann\nu:Ann u:Ann u:Ann u:Ann\nu:Bob\nu:Bob u:Bob u:Bob u:Bob\n")
            << isWhole;
    }
}

// Neither document has a form. The field can be found only through the /Parent entry of the
// widget, and the merged document must get a form for it.
TEST_P(PDFEditing, widgetsBringAlongFieldsThatNoFormLists) {
    const shared_ptr<IDocumentAssembly> assembly = open({
        "<< /Type /Catalog /Pages 2 0 R >>",
        "<< /Type /Pages /Kids [3 0 R] /Count 1 >>",
        page(""),
    });
    const shared_ptr<IDocument> other =
        open({
                 "<< /Type /Catalog /Pages 2 0 R >>",
                 "<< /Type /Pages /Kids [3 0 R] /Count 1 >>",
                 page("/Annots [4 0 R]"),
                 "<< /Type /Annot /Subtype /Widget /Rect [0 0 1 1] /F 2 /Parent 5 0 R >>",
                 "<< /FT /Tx /T (name) /V (Ann) /Kids [4 0 R] >>",
             })
            ->getDocument(0);
    assembly->getDocument(0)->appendPage(other->getPage(0), other);
    const PDFFile file = write(assembly);
    EXPECT_EQ(file.complaints(), "");
    EXPECT_EQ(ask(file, listAnnotations), "2 /Widget 0 0 1 1 u:Ann True\n");
    // Reads the result back through the SDK, because the listing above follows the widget to its
    // field and would not notice a form that fails to list it.
    const IForm::Fields fields = read(file.bytes)->getDocument(0)->getForm()->getFields();
    // Stops the test on a wrong count, as the next line would otherwise reach past the end of an
    // empty list.
    ASSERT_EQ(fields.size(), 1U);
    EXPECT_EQ(fields[0]->getPartialName(), "name");
}

// The page tree lists one page object twice, so both pages show the same widget. Removing one must
// not take the field away while the other still shows it, and the field must end with exactly that
// one widget.
TEST_P(PDFEditing, fieldsStayWhenOneOfTwoEqualPagesGoes) {
    const shared_ptr<IDocumentAssembly> assembly = open({
        "<< /Type /Catalog /Pages 2 0 R /AcroForm << /Fields [5 0 R] >> >>",
        "<< /Type /Pages /Kids [3 0 R 3 0 R] /Count 2 >>",
        page("/Annots [4 0 R]"),
        "<< /Type /Annot /Subtype /Widget /Rect [0 0 1 1] /F 2 /Parent 5 0 R >>",
        "<< /FT /Tx /T (name) /V (Ann) /Kids [4 0 R] >>",
    });
    assembly->getDocument(0)->removePageAt(0);
    const PDFFile file = write(assembly);
    EXPECT_EQ(file.complaints(), "");
    EXPECT_EQ(ask(file, listAnnotations), "1 /Widget 0 0 1 1 u:Ann True\n");
}

// One page object stands for two pages here, and the widget on it needs a copy for the second. The
// field must list both as its kids, although no form tells the writer about the field.
TEST_P(PDFEditing, fieldsThatNoFormListsHaveTheCopiesOfTheirWidgets) {
    const PDFFile file = write(open({
        "<< /Type /Catalog /Pages 2 0 R >>",
        "<< /Type /Pages /Kids [3 0 R 3 0 R] /Count 2 >>",
        page("/Annots [4 0 R]"),
        "<< /Type /Annot /Subtype /Widget /Rect [0 0 1 1] /F 2 /Parent 5 0 R >>",
        "<< /FT /Tx /T (name) /V (Ann) /Kids [4 0 R] >>",
    }));
    // mutool prints each object on a line of its own, so the line with the value holds the kids as
    // well. Counting the references in that list gives the number of widgets.
    const std::string kids = file.run("mutool show $F grep | grep -a '/V(Ann)' | tail -1 | grep -o 'Kids.*\\]'");
    EXPECT_EQ(countOf(kids, " 0 R"), 2) << kids;
}

// Field "a" takes its font, size and alignment from the form, and "b" has its own. As the merged
// form has other defaults, those of the source must be written down for "a", and for "b" just the
// font name may change.
TEST_P(PDFEditing, fieldsThatNoFormListsBringAlongHowTheyLook) {
    const auto openForm = [&](const std::string& font, int alignment) {
        return open({
            "<< /Type /Catalog /Pages 2 0 R /AcroForm << /Fields [] /DA (/F 7 Tf) /Q " + std::to_string(alignment) +
                " /DR << /Font << /F << /BaseFont /" + font + " >> >> >> >> >>",
            "<< /Type /Pages /Kids [3 0 R] /Count 1 >>",
            page("/Annots [4 0 R 5 0 R]"),
            "<< /Type /Annot /Subtype /Widget /Rect [0 0 1 1] /F 4 /FT /Tx /T (a) >>",
            "<< /Type /Annot /Subtype /Widget /Rect [0 0 1 1] /F 4 /Parent 6 0 R >>",
            "<< /FT /Tx /T (b) /DA (/F 9 Tf) /Q 1 /Kids [5 0 R] >>",
        });
    };
    for (const bool isWhole : {false, true}) {
        const shared_ptr<IDocumentAssembly> assembly = openForm("Courier", 0);
        const shared_ptr<IDocument> other = openForm("Helvetica", 2)->getDocument(0);
        const PDFFile file = writeMerged(assembly, other, isWhole);
        // Both documents call their font /F, but one is Courier and the other Helvetica, so the
        // second becomes /F_2 and the appearance strings must follow. The alignment may stand in
        // the widget or in its parent.
        EXPECT_EQ(ask(file, R"(
for widget in map(get, get(get(file["pages"][1]["object"])["/Annots"])):
    print(widget["/DA"], widget["/Q"] if "/Q" in widget else get(widget["/Parent"])["/Q"])
)"),
                  "u:/F_2 7 Tf 2\nu:/F_2 9 Tf 1\n")
            << isWhole;
    }
}

// The source form sets font, colour and alignment for all its fields. After a merge these must
// apply to its own field alone, so they are put into that field and not into the form, where they
// would also change the field that was there before.
TEST_P(PDFEditing, fieldsBringAlongWhatTheirFormSaysForAll) {
    const auto openForm = [&](const std::string& defaults) {
        return open({
            "<< /Type /Catalog /Pages 2 0 R /AcroForm << /Fields [4 0 R] " + defaults + " >> >>",
            "<< /Type /Pages /Kids [3 0 R] /Count 1 >>",
            page("/Annots [4 0 R]"),
            "<< /Type /Annot /Subtype /Widget /Rect [0 0 1 1] /F 4 /FT /Tx /V (v) >>",
            "<< /Type /Font /Subtype /Type1 /BaseFont /Courier /Encoding 6 0 R >>",
            "<< /Type /Encoding /Differences [65 /B] >>",
        });
    };
    // Prints the defaults of the form first, then font string and alignment of each field, then
    // the fonts. "None None" for the first field shows that nothing was forced on it.
    constexpr const char* listDefaults = R"(
form = get(catalog["/AcroForm"])
fonts = get(get(form["/DR"])["/Font"])
print(form.get("/DA"), form.get("/NeedAppearances"),
      *(get(field).get(key) for field in get(form["/Fields"]) for key in ("/DA", "/Q")))
for name in sorted(fonts):
    font = get(fonts[name])
    print(name, font["/BaseFont"], get(font["/Encoding"])["/Differences"])
)";
    // With no fonts in the target, /A keeps its name. If the target has another /A, the one from
    // the source becomes /A_2, also in the field's string, while /B meets no rival and stays.
    for (const auto& [defaults, expected] :
         {std::pair{"",
                    "None True None None u:/A 9 Tf 1 0 0 rg 1\n/A /Courier [65, \'/B\']\n/B /Courier [65, \'/B\']\n"},
          {"/DA (/A 5 Tf) /DR << /Font << /A << /BaseFont /Own /Encoding << /Differences [] >> >> >> >>",
           "u:/A 5 Tf True None None u:/A_2 9 Tf 1 0 0 rg 1\n"
           "/A /Own []\n/A_2 /Courier [65, \'/B\']\n/B /Courier [65, \'/B\']\n"}}) {
        for (const char* way : {"page", "moved page", "document"}) {
            const shared_ptr<IDocumentAssembly> assembly = openForm(defaults);
            const shared_ptr<IDocument> source =
                openForm("/Q 1 /DA (/A 9 Tf 1 0 0 rg) /DR << /Font << /A 5 0 R /B 5 0 R >> >> /NeedAppearances true")
                    ->getDocument(0);
            const shared_ptr<IPage> page = source->getPage(0);
            // The page is taken out of its document before it is added. It must still bring the
            // defaults along, which is possible because the document is handed over with it.
            if (way == std::string("moved page"))
                source->removePage(page);
            if (way == std::string("document"))
                assembly->appendDocument(source);
            else
                assembly->getDocument(0)->appendPage(page, source);
            const PDFFile file = write(assembly);
            // A complaint would stand in front of the listing, so one comparison checks both.
            EXPECT_EQ(file.complaints() + ask(file, listDefaults), expected) << way;
        }
    }
}

// The calculation order is an array in an object of its own, and the font name contains a space.
// In names of a PDF a space is written #20, so a dictionary key and the same name inside a font
// string have different spellings that must be matched.
TEST_P(PDFEditing, mergedFieldsKeepTheirCalculationsAndFontsWithOddNames) {
    const auto openForm = [&](const std::string& font) {
        return open({
            "<< /Type /Catalog /Pages 2 0 R /AcroForm 8 0 R >>",
            "<< /Type /Pages /Kids [3 0 R] /Count 1 >>",
            page("/Annots [4 0 R]"),
            "<< /Type /Annot /Subtype /Widget /Rect [0 0 1 1] /F 4 /FT /Tx /T (a) /DA (/My#20Font 9 Tf) "
            "/AP << /N 7 0 R >> >>",
            "[4 0 R]",
            "<< /Type /Font /Subtype /Type1 /BaseFont /" + font + " >>",
            "<< /Subtype /Form /BBox [0 0 1 1] /Resources << /Font << /F 6 0 R >> >> /Length 0 >> stream\n\nendstream",
            "<< /CO 5 0 R /DR << /Gone 5 0 R /Font << /Gone 6 0 R /My#20Font 6 0 R >> >> /Fields [4 0 R] >>",
        });
    };
    for (const bool isWhole : {false, true}) {
        const shared_ptr<IDocumentAssembly> assembly = openForm("Courier");
        const shared_ptr<IDocument> other = openForm("Helvetica")->getDocument(0);
        for (const shared_ptr<IDocument>& document : {assembly->getDocument(0), other}) {
            // Goes beneath the form's interface to its raw dictionaries, where an entry can be
            // removed directly.
            const auto form = dynamicCast<IPDFDictionary>(document->getForm()->getObjectStore()->getRoot()),
                       resources = dynamicCast<IPDFDictionary>(form->get("DR"));
            resources->remove("Gone"); // Its slot stays.
            dynamicCast<IPDFDictionary>(resources->get("Font"))->remove("Gone");
        }
        // Merging has to pass over the emptied entries, both among the resources and among the
        // fonts.
        const PDFFile file = writeMerged(assembly, other, isWhole);
        // Both fields must be in the calculation order. The second font gets "_2" in the
        // dictionary, where qpdf shows the plain space, and in the font string, where #20 must
        // still be written.
        EXPECT_EQ(ask(file, R"(
form = get(catalog["/AcroForm"])
for field in get(form["/CO"]):
    print(get(field)["/DA"])
for name, font in get(get(form["/DR"])["/Font"]).items():
    print(name, get(font)["/BaseFont"])
)"),
                  "u:/My#20Font 9 Tf\nu:/My#20Font_2 9 Tf\n/My Font /Courier\n/My Font_2 /Helvetica\n")
            << isWhole;
    }
}

// The page is added to the first document without leaving the second. Renaming the font for one
// must not alter the field in the other, where /F is still the right name.
TEST_P(PDFEditing, fieldsKeepTheirFontsWhereverTheirPageIs) {
    const auto openForm = [&](const std::string& font) {
        return open({
            "<< /Type /Catalog /Pages 2 0 R /AcroForm << /Fields [4 0 R] /DR << /Font << /F << /BaseFont /" + font +
                " >> >> >> >> >>",
            "<< /Type /Pages /Kids [3 0 R] /Count 1 >>",
            page("/Annots [4 0 R]"),
            "<< /Type /Annot /Subtype /Widget /Rect [0 0 1 1] /F 4 /FT /Tx /T (a) /DA (/F 7 Tf) >>",
        });
    };
    const shared_ptr<IDocumentAssembly> assembly = openForm("Courier"), other = openForm("Helvetica");
    assembly->getDocument(0)->appendPage(other->getDocument(0)->getPage(0), other->getDocument(0));
    // Writes both in turn and looks each font string up in the fonts of the same file, so the test
    // holds whatever name the merged font gets.
    for (const auto& [written, expected] : {std::pair{assembly, "/Courier\n/Helvetica\n"}, {other, "/Helvetica\n"}})
        EXPECT_EQ(ask(write(written), R"(
form = get(catalog["/AcroForm"])
fonts = get(get(form["/DR"])["/Font"])
for field in map(get, get(form["/Fields"])):
    print(get(fonts[field["/DA"][2:].split()[0]])["/BaseFont"])
)"),
                  expected);
}

// The fonts have equal names and dictionaries and differ only in the embedded program, as subsets
// of one font may. The comparison must go through the descendant font and its descriptor down to
// the bytes of the stream.
TEST_P(PDFEditing, fieldsKeepTheSubsetsOfTheirFonts) {
    const auto openForm = [&](const std::string& program) {
        return open({
            "<< /Type /Catalog /Pages 2 0 R /AcroForm << /Fields [4 0 R] /DR << /Font << /F 5 0 R >> >> >> >>",
            "<< /Type /Pages /Kids [3 0 R] /Count 1 >>",
            page("/Annots [4 0 R]"),
            "<< /Type /Annot /Subtype /Widget /Rect [0 0 1 1] /F 4 /FT /Tx /T (a) /DA (/F 7 Tf) >>",
            "<< /Type /Font /Subtype /Type0 /BaseFont /A /Encoding /Identity-H /DescendantFonts [6 0 R] >>",
            "<< /Type /Font /Subtype /CIDFontType2 /BaseFont /A /FontDescriptor 7 0 R >>",
            "<< /Type /FontDescriptor /FontName /A /FontFile2 8 0 R >>",
            stream("", program),
        });
    };
    for (const bool isWhole : {false, true})
        for (const auto& [program, expected] : {std::pair{"one", "/F 7 Tf"}, {"two", "/F_2 7 Tf"}}) {
            // With the same program the two fonts count as one and the field keeps /F. With
            // another program the field needs /F_2, or its text would be shown with the wrong
            // glyphs.
            const PDFFile file = writeMerged(openForm("one"), openForm(program)->getDocument(0), isWhole);
            EXPECT_EQ(ask(file, R"(
print(get(get(get(file["pages"][1]["object"])["/Annots"])[0])["/DA"])
)"),
                      "u:" + std::string(expected) + "\n")
                << isWhole;
        }
}

// No input file is involved, so page, field, widget, form and layers are put together by hand. In
// the run for updates there is no original to append to, and the result must be the same.
TEST_P(PDFEditing, aDocumentIsMadeFromNothing) {
    const auto storeOf = [&](std::string_view text) {
        // The store already has a root dictionary, so the entries of the parsed text are copied
        // into it one by one. The lambda therefore accepts only the text of a dictionary.
        const shared_ptr<IPDFObjectStore> store = IPDFObjectStore::createWithRoot(root.get());
        const auto made = dynamicCast<IPDFDictionary>(PDFText(root.get(), text).read());
        const auto dictionary = dynamicCast<IPDFDictionary>(store->getRoot());
        for (uint32_t i = 0; i < made->getLength(); ++i)
            dictionary->copyEntry(made, i);
        return store;
    };
    const shared_ptr<IPage> page = IPage::create(root);
    // 200 by 100 units of 1/96 inch are 150 by 75 points, which is the box that is given for the
    // widget further down.
    page->setContent(IDOMFixedPage::create(root.get(), 200, 100));
    const shared_ptr<IDocument> document = IDocument::create(root);
    document->appendPage(page);

    // A field and a widget that shows it.
    const shared_ptr<IPDFObjectStore> fieldStore = storeOf("<< /FT /Tx /T (name) /DA (0 0 1 rg /Helv 12 Tf) >>");
    const shared_ptr<IPDFObjectStore> formStore = storeOf("<< /DA (0 g /Helv 12 Tf) >>");
    const auto list = IPDFArray::create(0);
    // The form refers to the field by the root of its store. The same store is passed to
    // IForm::create() below, so that the reference has something to lead to.
    list->append(fieldStore->getRootReference());
    dynamicCast<IPDFDictionary>(formStore->getRoot())->put("Fields", list);
    const shared_ptr<IForm> form = IForm::create(root.get(), formStore, {fieldStore});
    const shared_ptr<IFormField> field = form->getFields().at(0);
    // The text has letters outside ASCII, so it tests how the value is stored as well as how it is
    // drawn.
    field->setValue("Grüße");
    const auto widget = dynamicCast<IWidgetAnnotation>(IAnnotation::create(
        root.get(), createInstance<IDOMCatalog>(root.get(), classid::CDOMCatalog),
        storeOf("<< /Type /Annot /Subtype /Widget /Rect [10 10 110 30] /F 4 >>"), {0, 0, 150, 75}, 1));
    // The kind of annotation follows from /Subtype in the store. The test stops here if the cast
    // fails, as the lines below use the pointer.
    ASSERT_TRUE(widget);
    field->addWidget(widget);
    document->setForm(form);
    // Draws the value into the widget. The page itself is empty, so the text that pdftotext finds
    // at the end can come only from here.
    widget->createBasicAppearances(form, {}, IStandardFonts::create(root)->findBase35Font("Helvetica"), 0, 0);
    page->addAnnotation(widget);

    // The same configuration serves as the default and as the only member of the list.
    const auto configuration = IOptionalContentConfiguration::create(root.get(), nullptr, {});
    document->setOptionalContent(IOptionalContent::create(root.get(), nullptr, {}, configuration, {configuration}));
    document->getOptionalContent()->createGroup("layer", true);

    const shared_ptr<IDocumentAssembly> assembly = IDocumentAssembly::create(root);
    assembly->appendDocument(document);
    const PDFFile file = write(assembly);
    EXPECT_EQ(file.complaints(), "");
    // qpdf gives this value as bytes in hexadecimal, one for each letter of "Grüße": 47, 72, fc,
    // df and 65.
    EXPECT_EQ(ask(file, listAnnotations), "1 /Widget 10 10 110 30 b:4772fcdf65 True\n");
    EXPECT_EQ(ask(file, listLayers), "layer\n- layer none layer\n");
    EXPECT_EQ(file.run("pdftotext $F - | head -1"), "Grüße\n");
}

// The metadata uses the prefix "r" where "rdf" is usual, so elements must be recognised by their
// namespace. Of the titles in several languages the default one is taken, and the authors are
// joined with a semicolon.
TEST_P(PDFEditing, listsOfThePacketReachTheDocumentInformation) {
    const PDFFile file = write(open({
        "<< /Type /Catalog /Pages 2 0 R /Metadata 4 0 R >>",
        "<< /Type /Pages /Kids [3 0 R] /Count 1 >>",
        page(""),
        stream("", "<r:RDF xmlns:r='http://www.w3.org/1999/02/22-rdf-syntax-ns#'>"
                   "<r:Description xmlns:dc='http://purl.org/dc/elements/1.1/'>"
                   "<dc:title><r:Alt><r:li xml:lang='x-default'>Book</r:li><r:li xml:lang='de'>Buch</r:li></r:Alt>"
                   "</dc:title><dc:creator><r:Seq><r:li>Ann</r:li><r:li>Bob</r:li></r:Seq></dc:creator>"
                   "</r:Description></r:RDF>"),
    }));
    EXPECT_EQ(file.run("pdfinfo $F | sed -n 's/^Title: *//p; s/^Author: *//p'"), "Book\nAnn; Bob\n");
}

// Nearly every structure here contains itself: bookmark, field, both name trees, action, reply,
// article and a bare reference. The writer must end and must drop no more than the entries that
// make no sense, so the good ones beside them are what is checked.
TEST_P(PDFEditing, loopsCostTheirOwnItemsAlone) {
    const PDFFile file = write(open({
        "<< /Type /Catalog /Pages 2 0 R /Outlines 5 0 R /AcroForm << /Fields [8 0 R 8 0 R] /DR << /Font 8 0 R >> >> "
        "/Names << /Dests 7 0 R /EmbeddedFiles 11 0 R >> /OpenAction 9 0 R /Threads [12 0 R] /Chain 13 0 R >>",
        "<< /Type /Pages /Kids [3 0 R] /Count 1 >>",
        page("/Annots [4 0 R 4 0 R 10 0 R << /Subtype /Square >> 7 3 0 R]"),
        "<< /Type /Annot /Subtype /Link /Rect [0 0 1 1] /A 9 0 R >>",
        "<< /First 6 0 R /Last 6 0 R >>",
        "<< /Title (Ring) /First 6 0 R /Next 6 0 R /Dest (ring) >>",
        "<< /Kids [7 0 R << /Names [(good) [3 0 R /Fit] (ring) << /D (ring) >> (odd)] >>] >>",
        "<< /T (field) /Kids [8 0 R] >>",
        "<< /S /URI /URI (a:) /Next 9 0 R >>",
        "<< /Type /Annot /Subtype /Text /Rect [1 1 2 2] /IRT 10 0 R /AP << /N 10 0 R >> >>",
        "<< /Kids [11 0 R] >>",
        "<< /F 12 0 R /N 12 0 R >>",
        "13 0 R",
    }));
    // The link is listed twice and counts once. The square without a rectangle, the number and the
    // page among the annotations are left out.
    EXPECT_EQ(ask(file, listAnnotations), "1 /Link 0 0 1 1\n1 /Text 1 1 2 2\n");
    // "ring" leads to itself and "odd" has no value, yet "good" in the same leaf must be kept.
    EXPECT_EQ(file.run("pdfinfo -dests $F 2>/dev/null | grep -c good"), "1\n");
    // The bookmark is its own child and its own successor, and must be written a single time.
    EXPECT_EQ(countOf(file.run("mutool show $F outline"), "Ring"), 1);
}

// An update draws only the first page anew.
TEST_P(PDFEditing, aPageOfTheWrongTypeIsWrittenAsAPage) {
    // One page has a wrong /Type and the other none, and the page size comes from the tree above
    // them.
    const shared_ptr<IDocumentAssembly> assembly = open(
        {"<< /Type /Catalog /Pages 2 0 R >>", "<< /Type /Pages /Kids [3 0 R 4 0 R] /Count 2 /MediaBox [0 0 6 4] >>",
         "<< /Type /Paje /Parent 2 0 R >>", "<< /Parent 2 0 R >>"});
    // Makes the first page one whose content has been edited, while the second is left as it was
    // read. Both must pass as pages in either mode.
    assembly->getDocument(0)->getPage(0)->editContent();
    EXPECT_EQ(write(assembly).complaints(), "");
}

// The title stands in the information dictionary and in the XMP packet. A change through one
// interface must reach both, since programs differ in which of them they read.
TEST_P(PDFEditing, aNewTitleReplacesTheOldOneInBothPlaces) {
    const std::string packet =
        "<rdf:RDF xmlns:rdf='http://www.w3.org/1999/02/22-rdf-syntax-ns#'><rdf:Description rdf:about='' "
        "xmlns:dc='http://purl.org/dc/elements/1.1/'><dc:title><rdf:Alt><rdf:li xml:lang='x-default'>Old</rdf:li>"
        "</rdf:Alt></dc:title></rdf:Description></rdf:RDF>";
    // Built by hand rather than with open(), as the trailer needs an /Info entry.
    const std::string file =
        PdfText({"<< /Type /Catalog /Pages 2 0 R /Metadata 4 0 R >>", "<< /Type /Pages /Kids [3 0 R] /Count 1 >>",
                 page(""), stream("/Type /Metadata /Subtype /XML", packet),
                 "<< /Title (Old) /Author (Ann) /Subject (Kept) >>"})
            .withTable(" /Info 5 0 R");
    const shared_ptr<IDocumentAssembly> assembly =
        IInput::create(root, eFormatPDF)
            ->open(IInputStream::createFromMemory(root.get(), file.data(), std::ssize(file), true, false));
    EXPECT_TRUE(assembly->getDocument(0)->getTrailer()->get("Info"));
    const shared_ptr<IDOMMetadata> information = assembly->getCoreProperties();
    EXPECT_TRUE(information->setValue(IDOMMetadata::ePDFInformation, "Title", PValue(u"New")));
    EXPECT_TRUE(information->removeValue(IDOMMetadata::ePDFInformation, "Author"));
    // Counts the keys without fetching them. Title and Subject must be there, and further ones are
    // allowed, so only a lower bound is checked.
    int keys = 0;
    for (const auto names = information->getKeyEnumerator(IDOMMetadata::ePDFInformation); names->getNext(nullptr);)
        ++keys;
    EXPECT_GE(keys, 2);

    const PDFFile written = write(assembly);
    // The author was removed and must not show up, while the subject that nobody touched is still
    // there.
    EXPECT_EQ(written.run("pdfinfo $F | sed -n 's/^\\(Title\\|Author\\|Subject\\): *//p'"), "New\nKept\n");
    const std::string told = written.run("pdfinfo -meta $F");
    // The packet must hold the new title in place of the old one, not beside it.
    EXPECT_EQ(countOf(told, ">New<"), 1);
    EXPECT_EQ(countOf(told, ">Old<"), 0);
}

// The suite needs no prefix, and the lambda gives each run a readable ending in place of a number,
// such as "/asAnUpdate" for true.
INSTANTIATE_TEST_SUITE_P(, PDFEditing, testing::Bool(),
                         [](const auto& info) { return info.param ? "asAnUpdate" : "asANewFile"; });

} // namespace
