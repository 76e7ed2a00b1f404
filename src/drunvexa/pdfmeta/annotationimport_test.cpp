// Annotations on their way from dictionaries to the page model, and edits on their way back.
#include "drunvexa/pdfmeta/annotationimport.h"

#include "drunvexa/pdfmeta/storagetest.h"

#include "controller/values/edlbuffer.h"
#include "dom/annotations/domannotation.h"
#include "dom/annotations/domappearances.h"
#include "dom/paint/dombrush.h"
#include "dom/paint/domcolor.h"
#include "dom/nodes/domform.h"
#include "dom/geometry/domgeometry.h"
#include "dom/nodes/domgroup.h"
#include "dom/nodes/dompage.h"
#include "dom/nodes/dompath.h"
#include "dom/resources/domresources.h"
#include "dom/nodes/domroots.h"
#include "dom/documents/domtarget.h"

#include <functional>

using namespace DIZ;
using namespace DrunVexa;

namespace {

// Each test builds page 1 from annotation entries written as PDF text, imports it into the page
// model, and then checks one of two directions: what the model's getters return, or what its
// setters leave in the storage's dictionaries. The storage, catalog and factory come from
// StorageTest. An import replaces page and manager, so annotations of an earlier import have to be
// held by the test itself if it still needs them.
class PageAnnotations : public StorageTest {
protected:
    shared_ptr<IDOMFixedPage> page;
    shared_ptr<IDOMPageAnnotationManager> manager;
    // The media box as left, bottom, width and height in points. It and the unit have to be set
    // before import, which hands them to the page.
    Rect box{0, 0, 612, 792};
    float unit = 1;

    // The entries of annotations 10, 11 ... of page 1, which get a rectangle unless they have one.
    void import(std::initializer_list<CEDLString> annotations) {
        CEDLString list;
        uint32_t number = 10;
        // Annotations are numbered from 10 in the order given, so the entries of one can refer to
        // another by number: the second is 11 0 R. A popup or a reply depends on this.
        for (const CEDLString& entries : annotations) {
            set(number, "<< /Rect [72 648 216 720] " + entries + " >>");
            list += std::to_string(number++) + " 0 R ";
        }
        // Objects that an edit adds take their numbers from here, so the first new one is 100 and
        // can't be confused with an imported one.
        storage->addFreeObjectNumbers(100, 0);
        setPage(1, "<< /Annots [" + list + "] >>", box, unit);
        // 816 by 1056 is 612 by 792 points at 96/72. A test with another box keeps this size, as
        // annotations are placed by the box and unit of the PDF page.
        page = IDOMFixedPage::create(factory, 816, 1056);
        // The helper is given nothing but the page below, so this reference is its only way to
        // object 1 and must be set first.
        page->setPDFReference(object(1), catalog->registerReference(1, 0));
        CDOMMetadataHelper helper;
        ASSERT_TRUE(helper.init(factory, storage, catalog));
        ASSERT_TRUE(helper.addDOMPageAnnotations(page));
        manager = page->getAnnotationManager();
    }
    // Gives null for an index past the end as well as for an annotation of another type, so a test
    // can use it to show that an annotation was left out.
    template<class T = IDOMAnnotation> shared_ptr<T> get(uint32_t index) {
        const auto annotations = manager->getAnnotations();
        shared_ptr<IDOMAnnotation> annotation;
        return annotations->skip(index) && annotations->getNext(&annotation) ? dynamicCast<T>(annotation) : nullptr;
    }
    template<class T> shared_ptr<T> importOne(const CEDLString& entries) {
        import({entries});
        return get<T>(0);
    }
    template<class T> shared_ptr<T> make(const CClassID& id) {
        const auto annotation = createInstance<T>(factory, id);
        // In points this is the rectangle that import gives: 96 * 0.75 = 72 and 288 * 0.75 = 216
        // across, and 792 - 72 = 720 down to 792 - 144 = 648.
        annotation->setRect({96, 96, 192, 96});
        return annotation;
    }
    CEDLString annots() { return show(storage->getPageAnnots(ref(1))); }
    // Edits an annotation of the subtype, and shows its dictionary without the entries that all have.
    template<class T> CEDLString edited(const CEDLString& subtype, const std::function<void(T&)>& edit) {
        // The subtype is pasted into the entries, so a caller can add more behind its name, as in
        // "FileAttachment /FS (old)". The quadrilateral is there for subtypes that are unusable
        // without one.
        edit(*importOne<T>("/Subtype /" + subtype + " /QuadPoints [1 1 2 1 1 2 2 2]"));
        const auto dictionary = dynamicCast<IPDFDictionary>(storage->resolve(object(10)));
        // An edit enters P even though the import text has none, so it goes too, and what remains
        // is what the edit wrote.
        for (const char* key : {"P", "QuadPoints", "Rect", "Subtype"})
            dictionary->remove(key);
        return show(dictionary);
    }

    // Web addresses and files as they are; places by their fit and top edge.
    static CEDLString describe(const shared_ptr<IDOMTarget>& target) {
        if (const auto external = dynamicCast<IDOMExternalTarget>(target))
            return external->getURI();
        if (const auto launch = dynamicCast<IDOMActionLaunch>(target)) {
            // The file name is narrowed character by character, which is enough for the ASCII
            // names of these tests.
            const CEDLWString file = launch->getFile();
            return "launch " + CEDLString(file.begin(), file.end()) + (launch->getNewWindow() ? " new" : "");
        }
        if (const auto view = dynamicCast<IDOMPageRectTarget>(target))
            return "fit " + std::to_string(view->getFitType()) + " " + std::to_string(int(view->getTop().value_or(-1)));
        CEDLString text;
        shared_ptr<IDOMTarget> element;
        // A semicolon follows each element, so a chain that has shrunk to one target still reads
        // differently from a single target: "a:;" and not "a:". A null target fails the casts and
        // gives the empty text.
        if (const auto chain = dynamicCast<IDOMActionArray>(target)) {
            for (const auto elements = chain->getTargets(); elements->getNext(&element);)
                text += describe(element) + ";";
        }
        return text;
    }
};

} // namespace

TEST_F(PageAnnotations, subtypesGetTheirKindsAndUnusableOnesAreLeftOut) {
    // Walks the enumeration itself, so a type added between the two ends is tested too. The
    // entries below are the union of what the subtypes need, and those that a subtype has no use
    // for do no harm.
    for (int32_t type = eAnnotationText; type <= eAnnotationRedaction; ++type) {
        CEDLString name;
        ASSERT_TRUE(getAnnotationSubtypeName(eDOMAnnotationType(type), name));
        const auto annotation = importOne<IDOMAnnotation>(
            "/Subtype /" + name + " /QuadPoints [1 2 3 4 5 6 7 8] /L [1 2 3 4] /Vertices [1 2] /FS (a) /Movie << >>");
        // A popup is reached through its annotation and is not in the manager's list, so one that
        // stands alone gives nothing here.
        ASSERT_EQ(bool(annotation), type != eAnnotationPopup) << name;
        // These two are known by name but have no class of their own, so the subtype name has to
        // survive in the general one.
        if (type == eAnnotationScreen || type == eAnnotation3D)
            EXPECT_EQ(dynamicCast<IDOMAnnotationUnsupported>(annotation)->getSubtypeName(), name);
        else if (annotation)
            EXPECT_EQ(annotation->getType(), type);
    }
    // Each has one broken or missing entry. The /Rect given here comes after the one from import
    // and wins over it. The /RD case takes 100 + 100 points from a rectangle that is only 144
    // wide.
    for (const char* damaged :
         {"/Subtype /Text /Rect [1 2 3]", "/Subtype /Text /State (Accepted)", "/Subtype /Highlight", "/Subtype /Line",
          "/Subtype /Line /L [0 0 1 1] /LE [/OpenArrow]", "/Subtype /Line /L [0 0 1 1] /LLE -1",
          "/Subtype /Caret /Sy 5", "/Subtype /Square /RD [100 0 100 0]", "/Subtype /Polygon",
          "/Subtype /Link /QuadPoints [1 2 3]", "/Subtype /Redact /IC [0]", "/Subtype /FileAttachment"}) {
        import({damaged, "/Subtype /Stamp"});
        EXPECT_EQ(manager->getAnnotationCount(), 1u) << damaged;
        EXPECT_TRUE(get<IDOMAnnotationStamp>(0));
    }
}

TEST_F(PageAnnotations, placesCountFromTheMediaBoxInUserUnits) {
    // The top edge is at 72 + 720 = 792. With a unit of 1.5, one unit of the dictionary is 1.5 *
    // 96 / 72 = 2 in the model, so all lengths below double.
    box = {36, 72, 600, 720};
    unit = 1.5;
    set(2, "4");
    const auto line = importOne<IDOMAnnotationLine>("/Subtype /Line /L [36 792 72 720] /LL 10 /CO [1 2] /CP /Top /C [] "
                                                    "/F 2 0 R /Border [0 0 2 [3 1]] /LE [/OpenArrow /None] /CA 0.5");
    // Left is (72 - 36) * 2 = 72 and top is (792 - 720) * 2 = 144. The size is 144 * 2 = 288 by 72
    // * 2 = 144.
    EXPECT_EQ(line->getRect(), (Rect{72, 144, 288, 144}));
    EXPECT_EQ(line->getLine(), (std::array<Point, 2>{{{0, 0}, {72, 144}}}));
    EXPECT_EQ(line->getLeaderLineLength(), 20);
    // An offset is scaled but neither moved by the box nor flipped: [1 2] becomes 2, 4.
    EXPECT_EQ(line->getCaptionOffset(), (Point{2, 4}));
    EXPECT_EQ(line->getCaptionPositioning(), IDOMAnnotationLine::eTop);
    EXPECT_EQ(line->getLineEndingStart(), "OpenArrow");
    // The flags stand behind 2 0 R, so the reference has to be followed to find the 4.
    EXPECT_EQ(line->getFlags(), 4u);
    EXPECT_EQ(line->getOpacity(), 0.5);
    // An empty /C array means no colour, which is not the same as black.
    EXPECT_FALSE(line->getColor());
    EXPECT_EQ(line->getBorder()->getWidth(), 4);
    EXPECT_EQ(line->getBorder()->getDashes(), (CEDLVector<double>{6, 2}));

    const auto mark =
        importOne<IDOMAnnotationWatermark>("/Subtype /Watermark /FixedPrint << /Matrix [1 0 0 1 10 20] >>");
    // A matrix is taken over to the other direction of y, so its shift of 10, 20 becomes 20, -40.
    // The origin of the box has no part in it.
    EXPECT_EQ(mark->getMatrix(), (Matrix{1, 0, 0, 1, 20, -40}));
    const auto strokes = importOne<IDOMAnnotationInk>("/Subtype /Ink /InkList [[0 0 72 72] 5 [10 (x) 36 792]]")
                             ->getInkList()
                             ->getSegments();
    ASSERT_EQ(strokes.size(), 3u);
    // In the last stroke 10 (x) is no point and is dropped, while 36 792 is the top left corner of
    // the box and gives 0, 0. The 5 between the strokes doesn't stop the import.
    EXPECT_EQ(dynamicCast<IDOMPolyLineSegment>(strokes[2])->getPoints(), (IDOMPolyLineSegment::Points{Point{0, 0}}));
}

TEST_F(PageAnnotations, linksLeadWhereTheirActionsDo) {
    // Destinations are named in two places, this dictionary and the name tree below. The cases
    // look up each with both a string and a name, and either must be found. The entry "ring" leads
    // to itself, so following it has to end.
    storage->setCatalogEntry("Dests", parse("<< /old << /D [1 0 R /FitH 720] >> >>"));
    storage->setCatalogEntry(
        "Names", parse("<< /Dests << /Names [(new) [1 0 R /Fit] (ring) << /A << /S /GoTo /D (ring) >> >>] >> >>"));
    set(2, "<< /S /URI /URI (a:) /Next [<< /S /GoToR >> << /S /Named /Next 2 0 R >> << /S /URI /URI (b:) >>] >>");
    set(3, "<< /F 3 0 R >>");
    // The page is 792 high, so a top of 720 is (792 - 720) * 96 / 72 = 96. Object 2 refers back to
    // itself through /Next and object 3 through /F, and both must end, with the usable actions of
    // object 2 kept in order. A page number in a destination of another file counts from 0, so [2
    // /Fit] becomes page=3.
    const std::pair<const char*, const char*> cases[] = {
        {"/Dest [1 0 R /XYZ null 720 0]", "fit 1 96"},
        {"/Dest /old", "fit 3 96"},
        {"/Dest (old)", "fit 3 96"},
        {"/A << /S /GoTo /D (new) >>", "fit 2 -1"},
        {"/A << /S /GoTo /D /new >>", "fit 2 -1"},
        {"/Dest (ring)", ""},
        {"/Dest [7 0 R /Fit]", ""},
        {"/A << /S /URI /URI (host/page) >>", "http://host/page"},
        {"/A << /S /Launch /F (a.pdf) >>", "launch a.pdf"},
        {"/A << /S /Launch /F << /F (b.pdf) >> /NewWindow true >>", "launch b.pdf new"},
        {"/A << /S /Launch /F 3 0 R >>", ""},
        {"/A << /S /JavaScript >>", ""},
        {"/A 2 0 R", "a:;b:;"},
        {"/A << /S /GoToR /F (c.pdf) /D [2 /Fit] >>", "c.pdf#page=3&view=Fit"},
        {"/A << /S /URI /URI (a:) /Next << /S /JavaScript >> >>", "a:;"},
    };
    for (const auto& [entries, target] : cases)
        EXPECT_EQ(describe(importOne<IDOMAnnotationLink>(CEDLString("/Subtype /Link ") + entries)->getTarget()), target)
            << entries;
}

TEST_F(PageAnnotations, mediaKeepTheirData) {
    set(2, "<< /R 22050 /C 2 /E /muLaw >> stream(samples)");
    const auto sound = importOne<IDOMAnnotationSound>("/Subtype /Sound /Sound 2 0 R");
    EXPECT_EQ(sound->getEncoding(), IDOMAnnotationSound::eMuLaw);
    // Changing one property of the sound writes its dictionary anew. The entries that were missing
    // get their values, such as /B 8, and the samples must come through untouched.
    sound->setSamplingRate(8000);
    EXPECT_EQ(at(object(10), {"Sound"}), "<</B 8 /C 2 /E /muLaw /R 8000 /Type /Sound>>");
    CEDLBuffer bytes;
    ASSERT_TRUE(IInputStream::readAllToBuffer(
        storage->get<IPDFStream>(*dynamicCast<IPDFDictionary>(storage->resolve(object(10))), "Sound")->getInputStream(),
        bytes));
    EXPECT_EQ(CEDLString(bytes.begin(), bytes.end()), "samples");

    // The first asset has no embedded file, so the second is the content. Its name comes from /UF,
    // "clip", and not from the key in the name tree, "clip.mp4".
    const auto media = importOne<IDOMAnnotationRichMedia>(
        "/Subtype /RichMedia /RichMediaContent << /Assets << /Names [(Player.swf) << /F (no) >> "
        "(clip.mp4) << /UF (clip) /EF << /UF 2 0 R >> >>] >> >>");
    const auto clip = dynamicCast<IFileSpecAsEmbeddedData>(media->getContent());
    EXPECT_EQ(clip->getFileName(), "clip");
    EXPECT_TRUE(clip->getStream());
}

TEST_F(PageAnnotations, anEditChangesItsOwnEntriesAlone) {
    const shared_ptr<IDOMForm> on = IDOMForm::create(factory, Matrix(), {0, 0, 1, 1});
    // Object 5 is entered as a form that the model already knows, so the appearance /On has to
    // give this very object instead of a second one. Object 6 is not known, and so /Off has no
    // appearance.
    catalog->setObject(catalog->registerReference(5, 0), on);
    import({"/Subtype /Widget /FT /Btn /A << /S /JavaScript >> /AA << /K 7 0 R /D << /S /URI /URI (a:) >> >> "
            "/MK << /I 8 0 R /CA (x) /IF << /SW /S /S /A /A [0 1] /FB true >> >> /AS /On /AP << /N << /Off 6 0 R /On 5 "
            "0 R >> >>",
            "/Subtype /Link /Dest (unknown) /BS << /W 3 >>"});
    const auto widget = get<IDOMAnnotationWidget>(0);
    EXPECT_EQ(widget->getAppearance(eAppearanceNormal)->getForm(), on);
    EXPECT_FALSE(widget->getAppearance(eAppearanceNormal, "Off"));
    // Reading must leave the object unmarked, or a save would write annotations that nobody
    // edited.
    EXPECT_FALSE(isChanged(10));

    widget->setRect({0, 0, 96, 96});
    // The action moves from /D to /Bl within /AA. It has to be read before the next call clears
    // /D. /K is no trigger that the model knows and stays as it was.
    widget->setTriggerTarget(IDOMAnnotationWidget::eFocusLost,
                             widget->getTriggerTarget(IDOMAnnotationWidget::eButtonPressed));
    widget->setTriggerTarget(IDOMAnnotationWidget::eButtonPressed, nullptr);
    const auto look = widget->getAppearanceCharacteristics();
    look->setCaption(IDOMAnnotationWidgetAppearanceCharacteristics::eNormal, u"y");
    widget->setAppearanceCharacteristics(look);
    EXPECT_TRUE(isChanged(10));
    // What the model can't express is still there: the script under /A, the icon 8 0 R, and the
    // state 6 0 R. The new rectangle is 96 * 0.75 = 72 wide and reaches from 792 down to 720.
    EXPECT_EQ(at(object(10)), "<</A <</S /JavaScript>> /AA <</Bl <</S /URI /Type /Action /URI (a:)>> /K 7 0 R>> "
                              "/AP <</N <</Off 6 0 R /On 5 0 R>>>> /AS /On /FT /Btn /MK <</CA (y) /I 8 0 R /IF <</A [0 "
                              "1] /FB true /S /A /SW /S>>>> /P 1 0 R "
                              "/Rect [0 720 72 792] /Subtype /Widget>>");
    // There are ten triggers, numbered 0 to 9, so 10 is the first value outside the table of keys.
    EXPECT_EQ(errorOf([&] { widget->getTriggerTarget(IDOMAnnotationWidget::eTrigger(10)); }), errBadArguments);

    const auto link = get<IDOMAnnotationLink>(1);
    // Removing the border takes /BS away but must not touch /Dest, although the model found no
    // target for it.
    link->setBorder(nullptr);
    EXPECT_EQ(at(object(11), {"Dest"}), "(unknown)");
    // A new target is written as /A, and the old /Dest has to go with it, so that the link doesn't
    // lead to two places.
    link->setTarget(widget->getTriggerTarget(IDOMAnnotationWidget::eFocusLost));
    EXPECT_EQ(at(object(11)),
              "<</A <</S /URI /Type /Action /URI (a:)>> /P 1 0 R /Rect [72 648 216 720] /Subtype /Link>>");
}

// Lengths and places are in 1/96 inch, and those of a dictionary in points.
TEST_F(PageAnnotations, settersReachTheDictionary) {
    const auto red = createRGBColor(factory, 1, 0, 0, 1);
    const shared_ptr<IDOMExternalTarget> target =
        createInstance<IDOMExternalTarget>(factory, classid::CDOMExternalTarget);
    target->setURI("a:");
    // In points the width is 4 * 0.75 = 3, the dashes are 6 and 9, and the corner radii 12 and 15.
    // A circle carries them in both /BS and /Border, and only /Border has room for the radii.
    const auto border = createInstance<IDOMAnnotationBorder>(factory, classid::CDOMAnnotationBorder);
    border->setWidth(4);
    border->setStyle(IDOMAnnotationBorder::eDashed);
    border->setDashes({8, 12});
    border->setHorizontalCornerRadius(16);
    border->setVerticalCornerRadius(20);

    EXPECT_EQ(edited<IDOMAnnotationText>("Text",
                                         [](IDOMAnnotationText& note) {
                                             note.setName(u"name");
                                             note.setModificationDate(u"D:2020");
                                             note.setFlags(4);
                                             note.setStructParent(3);
                                             note.setAppearanceState("On");
                                             note.setTitle(u"author");
                                             note.setOpacity(0.5);
                                             note.setRichContents(u"<p/>");
                                             note.setCreationDate(u"D:2019");
                                             note.setSubject(u"subject");
                                             note.setIntent("Intent");
                                             note.setOpen(true);
                                             note.setIconName(u"Help");
                                             note.setState("Marked");
                                             note.setStateModel("Model");
                                         }),
              "<</AS /On /CA 0.5 /CreationDate (D:2019) /F 4 /IT /Intent /M (D:2020) /NM (name) /Name /Help /Open true "
              "/RC (<p/>) /State (Marked) /StateModel (Model) /StructParent 3 /Subj (subject) /T (author)>>");
    EXPECT_EQ(edited<IDOMAnnotationStamp>("Stamp", [](IDOMAnnotationStamp& stamp) { stamp.setIconName("Final"); }),
              "<</Name /Final>>");
    EXPECT_EQ(edited<IDOMAnnotationShape>("Circle",
                                          [&](IDOMAnnotationShape& shape) {
                                              shape.setBorder(border);
                                              shape.setBorderEffect({true, 2});
                                          }),
              "<</BE <</I 2 /S /C>> /BS <</D [6 9] /S /D /W 3>> /Border [12 15 3 [6 9]]>>");
    EXPECT_EQ(edited<IDOMAnnotationInk>("Ink",
                                        [&](IDOMAnnotationInk& ink) {
                                            // The figure starts at the point that its segment
                                            // repeats, and the list must have it once: 0, 0
                                            // becomes 0 792, and 96, 96 becomes 72 720.
                                            ink.setInkList(IDOMPathFigure::create(
                                                factory, {0, 0}, false, false,
                                                {IDOMPolyLineSegment::create(factory, true, {{0, 0}, {96, 96}})}));
                                            ink.setBorderEffect({true, 1});
                                        }),
              "<</BE <</I 1 /S /C>> /InkList [[0 792 72 720]]>>");
    EXPECT_EQ(edited<IDOMAnnotationFreeText>("FreeText",
                                             [](IDOMAnnotationFreeText& text) {
                                                 text.setDefaultAppearance(u"0 g");
                                                 text.setDefaultStyle(u"color:red");
                                                 // An intensity of 0 is still an effect, so /BE is
                                                 // written with /I 0.
                                                 text.setBorderEffect({true, 0});
                                             }),
              "<</BE <</I 0 /S /C>> /DA (0 g) /DS (color:red)>>");
    EXPECT_EQ(edited<IDOMAnnotationLink>("Link",
                                         [&](IDOMAnnotationLink& link) {
                                             link.setTarget(target);
                                             link.setHighlightMode(eHighlightPush);
                                         }),
              "<</A <</S /URI /Type /Action /URI (a:)>> /H /P>>");
    EXPECT_EQ(edited<IDOMAnnotationWidget>("Widget",
                                           [&](IDOMAnnotationWidget& widget) {
                                               using Look = IDOMAnnotationWidgetAppearanceCharacteristics;
                                               const auto look = createInstance<Look>(
                                                   factory, classid::CDOMAnnotationWidgetAppearanceCharacteristics);
                                               look->setRotation(90);
                                               look->setBorderColor(red);
                                               look->setBackgroundColor(red);
                                               look->setCaption(Look::eRollover, u"over");
                                               // The 3 is the index of "N" in iconScalingNames,
                                               // which ends up in /SW. The 0 after it chooses /A
                                               // for /S, and the fractions 0, 1 need no conversion.
                                               look->setIconFit({3, 0, {0, 1}, true});
                                               widget.setAppearanceCharacteristics(look);
                                               widget.setTarget(target);
                                               widget.setHighlightMode(eHighlightNone);
                                           }),
              "<</A <</S /URI /Type /Action /URI (a:)>> /H /N /MK <</BC [1 0 0] /BG [1 0 0] /IF <</A [0 1] /FB true /S "
              "/A /SW /N>> /R 90 /RC (over)>>>>");
    // An attachment without a file is left out by the import, so the old one is only there to be
    // replaced.
    EXPECT_EQ(edited<IDOMAnnotationFileAttachment>("FileAttachment /FS (old)",
                                                   [&](IDOMAnnotationFileAttachment& attachment) {
                                                       IFileSpecAsFileReference::Data file;
                                                       file.fileName = "new";
                                                       attachment.setFileSpec(createInstance<IFileSpecAsFileReference>(
                                                           factory, IFileSpecAsFileReference::classID, &file));
                                                       attachment.setIconName(u"Paperclip");
                                                   }),
              "<</FS (new) /Name /Paperclip>>");
    EXPECT_EQ(edited<IDOMAnnotationPrinterMark>("PrinterMark",
                                                [](IDOMAnnotationPrinterMark& mark) { mark.setMarkName(u"ColorBar"); }),
              "<</MN /ColorBar>>");
    EXPECT_EQ(edited<IDOMAnnotationWatermark>("Watermark",
                                              [](IDOMAnnotationWatermark& mark) {
                                                  mark.setFixedPrint(true);
                                                  // The shift is converted and flipped, 96 * 0.75 = 72
                                                  // and 48 * 0.75 = 36 upwards, while the two offsets
                                                  // below are fractions and go in unchanged.
                                                  mark.setMatrix({1, 0, 0, 1, 96, -48});
                                                  mark.setHorizontalOffset(0.25);
                                                  mark.setVerticalOffset(0.5);
                                              }),
              "<</FixedPrint <</H 0.25 /Matrix [1 0 0 1 72 36] /Type /FixedPrint /V 0.5>>>>");
}

TEST_F(PageAnnotations, annotationsWithOnePopupGetOneEach) {
    import({"/Subtype /Text /Popup 11 0 R", "/Subtype /Popup /Open true", "/Subtype /Text /Popup 11 0 R"});
    // The two texts share object 11, but a popup has one parent. So each gets a popup object of
    // its own, with the state read from the shared dictionary.
    ASSERT_EQ(manager->getAnnotationCount(), 2u);
    for (const uint32_t i : {0u, 1u}) {
        const auto note = get<IDOMAnnotationText>(i);
        EXPECT_EQ(note->getPopup()->getParent(), note.get());
        EXPECT_TRUE(note->getPopup()->getOpen());
    }
}

TEST_F(PageAnnotations, popupsAndRepliesFollowTheirAnnotations) {
    import({"/Subtype /Text /Popup 11 0 R /IRT 12 0 R", "/Subtype /Popup /Open true",
            "/Subtype /Text /IRT 10 0 R /RT /Group", "/Subtype /Popup"});
    // Neither popup counts here: 11 belongs to the first text, and 13, which belongs to nobody,
    // stays in the PDF's list only.
    ASSERT_EQ(manager->getAnnotationCount(), 2u);
    const auto first = get<IDOMAnnotationText>(0), second = get<IDOMAnnotationText>(1);
    EXPECT_EQ(first->getPopup()->getParent(), first.get());
    // Closed is the default, so the entry is removed and not set to false.
    first->getPopup()->setOpen(false);
    EXPECT_EQ(at(object(11), {"Open"}), "-");
    EXPECT_EQ(first->getInReplyTo(), second);
    EXPECT_FALSE(second->getInReplyTo()); // it would close a ring
    EXPECT_FALSE(second->setInReplyTo(first, CDOMAnnotationVault::eReply));

    // A new annotation in reply to the first, with measures to convert: 4, 8, 12, 16 become 3, 6,
    // 9, 12, and the default border width of 1 becomes 0.75.
    const auto square = make<IDOMAnnotationShape>(classid::CDOMAnnotationSquare);
    square->setRectDifferences({4, 8, 12, 16});
    square->setInteriorColor(createRGBColor(factory, 1, 0, 0, 1));
    square->setBorder(createInstance<IDOMAnnotationBorder>(factory, classid::CDOMAnnotationBorder));
    square->setInReplyTo(first, CDOMAnnotationVault::eGroup);
    // Inserting before the second text puts the square and its popup directly ahead of object 12,
    // in this order.
    ASSERT_TRUE(manager->insertAnnotation(second, square));
    EXPECT_EQ(annots(), "[10 0 R 11 0 R 100 0 R 101 0 R 12 0 R 13 0 R]");
    EXPECT_TRUE(isChanged(1));
    EXPECT_EQ(at(object(100)),
              "<</BS <</S /S /W 0.75>> /Border [0 0 0.75] /IC [1 0 0] /IRT 10 0 R /P 1 0 R /Popup 101 0 R "
              "/RD [3 6 9 12] /RT /Group /Rect [72 648 216 720] /Subtype /Square /Type /Annot>>");
    EXPECT_EQ(at(object(101)), "<</P 1 0 R /Parent 100 0 R /Rect [0 732 90 792] /Subtype /Popup /Type /Annot>>");
    // An annotation can be on the page only once, and a line without its end points can't be
    // written. Neither attempt uses up an object number, which is why the popup further down gets
    // 102.
    EXPECT_FALSE(manager->appendAnnotation(square));
    EXPECT_FALSE(manager->appendAnnotation(make<IDOMAnnotation>(classid::CDOMAnnotationLine)));

    // The popup leaves the list together with its annotation, and the square's reply to it ends,
    // so no /IRT leads to an annotation that is no longer on the page.
    ASSERT_TRUE(manager->removeAnnotation(first));
    EXPECT_EQ(annots(), "[100 0 R 101 0 R 12 0 R 13 0 R]");
    EXPECT_EQ(show(find(object(100), {"IRT"})), "-");
    // An edit made while the annotation is on no page has to reach its old dictionary when it is
    // appended again. It keeps the number 10.
    first->setContents(u"meanwhile");
    ASSERT_TRUE(manager->appendAnnotation(first));
    EXPECT_EQ(at(object(10), {"Contents"}), "(meanwhile)");
    // Asking for the popup creates it. Its annotation is in the list already, so only 102 is
    // added, at the end.
    second->setHasPopup(true);
    second->getPopup();
    EXPECT_EQ(annots(), "[100 0 R 101 0 R 12 0 R 13 0 R 10 0 R 11 0 R 102 0 R]");

    // The order matters: after the group, the plain reply has to remove /RT again.
    for (const auto& [type, entry] :
         {std::pair{CDOMAnnotationVault::eGroup, "/Group"}, {CDOMAnnotationVault::eReply, "-"}}) {
        EXPECT_TRUE(second->setInReplyTo(square, type));
        EXPECT_EQ(at(object(12), {"IRT"}), at(object(100)));
        EXPECT_EQ(at(object(12), {"RT"}), entry);
    }
    CPDFReference reference;
    // Index 2 counts in the PDF's list, popups included, and so leads to object 12.
    EXPECT_EQ(show(storage->getPageAnnotation(ref(1), 2, reference)), at(object(12)));
    EXPECT_EQ(reference, ref(12));
    EXPECT_EQ(storage->getPageBox(object(1)), box);
    // Object 2 is not a page, which gives an empty box and no error.
    EXPECT_TRUE(storage->getPageBox(object(2)).isEmpty());
}

// The storage, the page, the manager and the annotation go one after the other, while objects that
// point to them are still held. Each survivor must then report null or refuse, and not follow its
// old pointer.
TEST_F(PageAnnotations, whoeverDiesFirstClearsThePointersToIt) {
    auto note = importOne<IDOMAnnotationText>("/Subtype /Text");
    note->setHasPopup(true);
    const shared_ptr<IDOMAnnotationPopup> popup = note->getPopup();
    const shared_ptr<IDOMAnnotationAppearanceManager> appearances = note->getAppearanceManager();
    EXPECT_EQ(page->getPDFMetadataStorage(), storage);
    storage.reset();
    EXPECT_FALSE(page->getPDFMetadataStorage());
    page.reset();
    manager.reset();
    EXPECT_FALSE(note->getPageAnnotationManager());
    note.reset();
    EXPECT_FALSE(popup->getParent());
    // Without a parent or a storage there is nothing to write to, but the setter must still be
    // callable.
    popup->setOpen(true);
    EXPECT_FALSE(appearances->addAppearance(
        eAppearanceNormal, {createInstance<IDOMAnnotationAppearance>(factory, classid::CDOMAnnotationAppearance), {}}));
}

TEST_F(PageAnnotations, generatedAppearancesAreNewFormsOfTheDocument) {
    // 75 points wide and 12 high, which is 100 by 16 in the model. The /AP with only a pressed
    // form has to give way to the generated one.
    const CEDLString quad = " /QuadPoints [72 720 147 720 72 708 147 708] /AP << /D 5 0 R >>";
    import({"/Subtype /StrikeOut" + quad, "/Subtype /Underline" + quad, "/Subtype /Highlight" + quad, "/Subtype /Text",
            "/Subtype /Squiggly" + quad});
    get(2)->setColor(createRGBColor(factory, 0, 0, 1, 0.5F));
    for (uint32_t i = 0; i < 5; ++i)
        get(i)->generateAppearanceStreams();
    const auto& forms = storage->getNewForms();
    // Five annotations give four forms: the squiggly underline, which comes last, gets none.
    ASSERT_EQ(forms.size(), 4u);
    EXPECT_EQ(at(object(10), {"AP"}), "<</N 100 0 R>>");
    const auto contentOf = [&](size_t index) { return forms[index].form->getFirstChild()->getFirstChild(); };
    // Places are relative to the corner of the quadrilateral. The line through the text lies at 9
    // of its 16 units of height, and the underline at 15.
    EXPECT_EQ(dynamicCast<IDOMPathNode>(contentOf(0))->getGeometry()->getBounds(true), (Rect{0, 9, 100, 0}));
    EXPECT_EQ(dynamicCast<IDOMPathNode>(contentOf(1))->getGeometry()->getBounds(true), (Rect{0, 15, 100, 0}));
    const auto highlight = dynamicCast<IDOMTransparencyGroup>(contentOf(2));
    // The alpha of the colour becomes the opacity of a group that multiplies, so the text under
    // the highlight stays readable. The annotation's own colour keeps its alpha.
    EXPECT_EQ(highlight->getOpacity(), 0.5F);
    EXPECT_EQ(highlight->getBlendMode(), eBlendMultiply);
    EXPECT_EQ(get(2)->getColor()->getAlpha(), 0.5F);

    shared_ptr<IEDLObject> copy;
    ASSERT_TRUE(get(3)->clone(copy, factory));
    // The copy shares the form with its original and does not generate or duplicate it.
    EXPECT_EQ(dynamicCast<IDOMAnnotation>(copy)->getAppearance(eAppearanceNormal)->getForm(), forms[3].form);
}
