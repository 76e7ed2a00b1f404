// Annotation objects over their dictionaries: reading, editing, writing, and the appearances that they make.
#include "drunvexa/pdfdoc/annotations/annotationgeometry.h"
#include "drunvexa/pdfdoc/objectstoredict.h"
#include "drunvexa/pdfdoc/testobjects.h"
#include "drunvexa/standardfonts.h"
#include "drunvexa/stringconversion.h"
#include "drunvexa/form.h"

#include "controller/streams/streamclasses.h"
#include "controller/values/edltime.h"
#include "dom/paint/dombrush.h"
#include "dom/documents/domcatalog.h"
#include "dom/domclassid.h"
#include "dom/paint/domcolor.h"
#include "dom/paint/domcolorspace.h"
#include "dom/resources/domfontopentype.h"
#include "dom/nodes/domform.h"
#include "dom/geometry/domgeometry.h"
#include "dom/nodes/domglyphs.h"
#include "dom/nodes/domgroup.h"
#include "dom/nodes/dompath.h"
#include "dom/resources/domresources.h"

#include <set>

using namespace DIZ;
using namespace DrunVexa;

namespace {

using Appearance = IAnnotationAppearance;

// Rounds to hundredths, so 133.3333 gives 133.33. Adding 0.0 turns a negative zero into a plain
// one, which would otherwise print as -0.
CEDLString numberText(double value) {
    char text[30];
    std::snprintf(text, sizeof text, "%g", std::round(value * 100) / 100 + 0.0);
    return text;
}

CEDLString textOf(const Rect& r) {
    return numberText(r.x) + " " + numberText(r.y) + " " + numberText(r.width) + " " + numberText(r.height);
}

// As in a file, with the keys sorted and the numbers rounded.
CEDLString textOf(const shared_ptr<IPDFObject>& object) {
    // Tries the types one after the other and calls itself for the contents of arrays and
    // dictionaries, without following references.
    CEDLString text;
    if (double number; object && object->getDouble(number))
        return numberText(number);
    if (const auto name = dynamicCast<IPDFName>(object))
        return "/" + name->getValue();
    if (const auto string = dynamicCast<IPDFString>(object))
        return "(" + string->getTextString() + ")";
    if (const auto array = dynamicCast<IPDFArray>(object)) {
        for (uint32_t i = 0; i < array->getLength(); ++i)
            text += (i ? " " : "") + textOf(array->get(i));
        return "[" + text + "]";
    }
    if (const auto dictionary = asDictionary(object)) {
        // The map sorts the keys, so the expected texts do not depend on the order in which
        // entries were added.
        std::map<CEDLString, CEDLString> entries;
        for (uint32_t i = 0; i < dictionary->getLength(); ++i)
            if (const auto key = dictionary->getKeyAt(i))
                entries[key->getValue()] = textOf(dictionary->getValueAt(i));
        for (const auto& [key, value] : entries)
            text += (text.empty() ? "/" : " /") + key + " " + value;
        return "<<" + text + ">>";
    }
    // Whatever has no case above prints as R: references, but also booleans.
    return object ? "R" : "none";
}

class Annotations : public PDFObjectTest {
protected:
    // At three quarters of a point to the unit, a page's units are those of the page model, which has y = 100 - Y.
    static constexpr double plainUnit = 0.75;
    // In points: 75 of them are 100 units of 0.75 points, so Y = 100 in the file is y = 0 on the
    // page.
    static constexpr Rect plainPage{0, 0, 75, 75};

    // Every annotation gets a Rect by default. One among the given entries stands later in the
    // text and takes its place, which many tests rely on.
    shared_ptr<IPDFObjectStore> makeStore(const CEDLString& entries) {
        const shared_ptr<IPDFObjectStore> store = IPDFObjectStore::createWithRoot(factory);
        const auto given = asDictionary(parse("<< /Rect [0 0 100 100] " + entries + " >>"));
        // The root already exists and belongs to the store, so the parsed entries are copied into
        // it one by one.
        for (uint32_t i = 0; i < given->getLength(); ++i)
            asDictionary(store->getRoot())->copyEntry(given, i);
        return store;
    }
    // Further objects are numbered from 1.
    template<class T = IAnnotation>
    shared_ptr<T> make(const CEDLString& entries, const std::vector<CEDLString>& objects = {},
                       const Rect& page = plainPage, double unit = plainUnit) {
        const shared_ptr<IPDFObjectStore> store = makeStore(entries);
        for (const CEDLString& text : objects)
            store->setObject(parse(text), store->newReference(), false);
        // The cast gives null if the subtype led to a class without the interface T.
        return dynamicCast<T>(IAnnotation::create(factory, catalog, store, page, unit));
    }
    // Shows the dictionary as it would be saved, with points and distances converted back for the
    // given page. With null as the first argument the results contain neither P nor Parent.
    static CEDLString written(IAnnotation& annotation, const Rect& page = plainPage, double unit = plainUnit) {
        return textOf(annotation.prepareStoreForWriting(nullptr, page, unit)->getRoot());
    }
    // Shows an entry as it stands in the store now, without the preparation for writing, and
    // follows a reference at the top.
    static CEDLString entryOf(IAnnotation& annotation, const char* key) {
        const shared_ptr<IPDFObjectStore> store = annotation.getObjectStore();
        return textOf(resolveIn(*store, asDictionary(store->getRoot())->get(key)));
    }
    // The form is 10 by 20, so that a quarter turn can be told from its bounds.
    shared_ptr<Appearance> appearance(Appearance::eAppearanceType type, const char* state) {
        return Appearance::create(factory, IDOMForm::create(factory, Matrix(), {0, 0, 10, 20}), type, state);
    }

    // What is drawn, in order: the text and origin of runs; the box, thickness and first colour component of paths.
    static CEDLString marksOf(const shared_ptr<Appearance>& drawn) {
        // Expects a solid brush. The first component is enough for the gray and black used here.
        const auto tone = [](const shared_ptr<IDOMBrush>& brush) {
            return numberText(dynamicCast<IDOMSolidColorBrush>(brush)->getColor()->getComponentValue(0));
        };
        CEDLString marks;
        drawn->getForm()->walkTree(
            [&](const shared_ptr<IDOMNode>& node) {
                // The origin in x is rounded to whole units and the one in y to hundredths, so
                // expected texts are coarser across than down.
                if (const auto run = dynamicCast<IDOMGlyphs>(node))
                    marks += "'" + U16StringToU8String(run->getUnicodeString()) + "' " +
                             numberText(std::round(run->getOriginX())) + " " + numberText(run->getOriginY()) + ";";
                if (const auto path = dynamicCast<IDOMPathNode>(node)) {
                    marks += textOf(path->getGeometry()->getBounds(true));
                    if (path->getFill())
                        marks += " f" + tone(path->getFill());
                    if (path->getStroke())
                        marks += " s" + tone(path->getStroke()) + " w" + numberText(path->getStrokeThickness());
                    for (const double dash : path->getStrokeDashArray())
                        marks += " d" + numberText(dash);
                    marks += ";";
                }
                // True lets the walk go on to the remaining nodes.
                return true;
            },
            false, false);
        return marks;
    }

    const shared_ptr<IDOMCatalog> catalog = createInstance<IDOMCatalog>(factory, classid::CDOMCatalog);
};

} // namespace

TEST_F(Annotations, whatIsReadIsWrittenBackOnAnyPage) {
    // A page whose origin is not at zero, together with a user unit of 2, shows whether reading
    // and writing undo each other in full.
    const Rect shifted{-20, 30, 1224, 1584};
    // The entries are in the order of their keys, because the whole text is compared with sorted
    // output.
    for (const char* entries : {
             "/QuadPoints [1 2 3 4 5 6 7 8] /Rect [10 20 30 40] /Subtype /Highlight",
             "/BS <</D [3 1] /S /D /W 2>> /RD [1 2 3 4] /Rect [10 20 30 40] /Subtype /Square",
             "/Border [0 0 2 [3 1]] /Rect [10 20 30 40] /Subtype /Text",
             "/CO [6 3] /L [1 2 3 4] /LL 0 /LLE 3 /LLO 2 /Rect [10 20 30 40] /Subtype /Line",
             "/InkList [[1 2 3 4] [5 6]] /Rect [10 20 30 40] /Subtype /Ink",
             "/Rect [10 20 30 40] /Subtype /Polygon /Vertices [1 2 3 4]",
             "/CL [1 2 3 4] /RD [1 0 0 0] /Rect [10 20 30 40] /Subtype /FreeText",
             "/Own (kept) /Rect [10 20 30 40] /Subtype /Unheard",
         })
        EXPECT_EQ(written(*make(entries, {}, shifted, 2)->clone(), shifted, 2), "<<" + CEDLString(entries) + ">>");

    // Rect names its corners in reverse order, and the page has the usual units of one point, so
    // that each conversion shows in the numbers.
    const auto line = make<ILineAnnotation>(
        "/Subtype /Line /Rect [200 700 100 600] /L [100 700 130 670] /CO [6 3] /P 9 0 R", {}, {0, 0, 612, 792}, 1);
    // x = 100 * 4/3 = 133.33 and y = (792 - 700) * 4/3 = 122.67.
    EXPECT_EQ(textOf(line->getRect()), "133.33 122.67 133.33 133.33");
    Point start, end;
    line->getLine(start, end);
    // The line starts in the top left corner of the rectangle, hence 0 0, and its end is 30 points
    // away in both directions, which are 40 units.
    EXPECT_EQ(textOf(Rect{start.x, start.y, end.x, end.y}), "0 0 40 40");
    EXPECT_EQ(line->getCaptionOffset(), (PointTmpl<float>{8, -4}));
    line->setRect({0, 0, 4, 4}); // its points go along
    // The end 40 units from the corner becomes X = 30 and Y = 792 - 30 = 762, outside the small
    // rectangle. Its 4 units are 3 points, from 789 to 792.
    EXPECT_EQ(written(*line, {0, 0, 612, 792}, 1),
              "<</CO [6 3] /L [0 792 30 762] /Rect [0 789 3 792] /Subtype /Line>>");
}

TEST_F(Annotations, valuesAreReadLeniently) {
    // Pairs of what is read and what is written. Parts that cannot be used, such as a dash that is
    // no array, a quad with too few numbers or one with a far too large coordinate, are dropped
    // while the rest stays. A square and a link get their border back as BS, a stamp as Border.
    const std::pair<const char*, const char*> cases[] = {
        {"/Subtype 1 0 R /Border [0 0 2 5]", "/Border [0 0 2] /Rect [0 0 100 100] /Subtype R"},
        {"/Subtype /Square /Border [0 0 2 5]", "/BS <</S /S /W 2>> /Rect [0 0 100 100] /Subtype /Square"},
        {"/Subtype /Square /Border [0 0 2 []]", "/BS <</S /S /W 2>> /Rect [0 0 100 100] /Subtype /Square"},
        {"/Subtype /Ink /BS << /S /D /D [3 (x)] >>",
         "/BS <</S /S /W 0>> /InkList [] /Rect [0 0 100 100] /Subtype /Ink"},
        {"/Subtype /Link /Border [0 0 1] /QuadPoints [1 2 3]", "/BS <</S /S /W 1>> /Rect [0 0 100 100] /Subtype /Link"},
        {"/Subtype /Underline /QuadPoints [1 2 3 4 5 6 7 8 0 0 9 0 0 2147483647 9 9]",
         "/QuadPoints [1 2 3 4 5 6 7 8] /Rect [0 0 100 100] /Subtype /Underline"},
        {"/Subtype /Popup /Parent 1 0 R", "/Rect [0 0 100 100] /Subtype /Popup"},
    };
    // The name Stamp is object 1, so the first case has its subtype behind a reference, and the
    // last one has a Parent that goes because no page is given.
    for (const auto& [entries, expected] : cases)
        EXPECT_EQ(written(*make(entries, {"/Stamp"})), "<<" + CEDLString(expected) + ">>");
    // Objects are numbered in the order given: F leads to the 4, and the colour array contains a
    // reference to it as well.
    const auto stamp = make<IStampAnnotation>("/Subtype /Stamp /F 1 0 R /C 2 0 R /M (soon)", {"4", "[2 1 0 R 0.5]"});
    EXPECT_EQ(stamp->getFlags(), 4U);
    // The component 2 is out of range and reads as 1.
    EXPECT_EQ(stamp->getColor()->getComponentValue(0), 1);
    // A date that cannot be parsed reads as none.
    EXPECT_FALSE(stamp->getModifiedDate());
    EXPECT_EQ(stamp->getIconName(), "Draft");
    // Subtypes are compared with their case, so this is not PolyLine.
    EXPECT_EQ(make("/Subtype /Polyline")->getType(), IAnnotation::eOther);
}

TEST_F(Annotations, malformedOnesAreRefused) {
    // A bad rectangle has an error code of its own when it is missing altogether; the cases below
    // all give errUndefined.
    EXPECT_EQ(errorOf([&] { make("/Subtype /Text /Rect null"); }), errInvalidAnnotation);
    // The first case has no Subtype. The others lack a geometry that their kind needs, or have one
    // with too few numbers or the wrong type.
    for (const char* entries : {"", "/Subtype /Text /Rect [0 0 1]", "/Subtype /Text /AP 3", "/Subtype /Line",
                                "/Subtype /Line /L [1 2 3 4 5 6]", "/Subtype /Polygon /Vertices [1 2 3]",
                                "/Subtype /Ink /InkList [1]", "/Subtype /FreeText /CL [1 2]",
                                "/Subtype /Circle /RD [1]", "/Subtype /Redact /QuadPoints [(a) 2 3 4 5 6 7 8]"})
        EXPECT_EQ(errorOf([&] { make(entries); }), errUndefined) << entries;
}

TEST_F(Annotations, malformedOnesFollowThePageWithWhatCanBeRead) {
    // The numbers that can be read are halved, and strings in their place are written back
    // unchanged. The 5 among the strokes is no stroke and goes.
    const std::pair<const char*, const char*> cases[] = {
        {"/Subtype /Line /CO [6] /L [2 4 6 8] /LL 4 /LLE (x)",
         "/CO [3] /L [1 2 3 4] /LL 2 /LLE (x) /Rect [0 0 50 50] /Subtype /Line"},
        {"/Subtype /Ink /InkList [[2 4] 5]", "/InkList [[1 2]] /Rect [0 0 50 50] /Subtype /Ink"},
        {"/Subtype /FreeText /CL (x) /RD [2 4 6 8]", "/CL (x) /RD [1 2 3 4] /Rect [0 0 50 50] /Subtype /FreeText"},
    };
    for (const auto& [entries, expected] : cases) {
        const auto annotation = createMalformedAnnotation(factory, catalog, makeStore(entries), plainPage, plainUnit);
        // Writing with twice the user unit halves all lengths: the rectangle goes from 100 to 50,
        // and the border of width 1, which counts without any entry, becomes 0.5.
        EXPECT_EQ(written(*annotation, plainPage, 2 * plainUnit),
                  "<</BS <</S /S /W 0.5>> " + CEDLString(expected) + ">>");
    }
}

TEST_F(Annotations, settersChangeTheirOwnCopyOnly) {
    // Name, StructParent, T and RC are there to be removed by the setters below.
    const auto original = make<IStampAnnotation>("/Subtype /Stamp /Name /Sold /StructParent 5 /T (me) /RC (old)");
    const auto stamp = dynamicCast<IStampAnnotation>(original->clone());
    const auto time = createInstance<IEDLTime>(factory, IEDLTime::classID);
    time->fromPDFString("D:20240229123000+05'30'");
    const auto popup = make<IPopupAnnotation>("/Subtype /Popup");
    // New contents also drop RC, which held the old text in its rich form. The letters outside
    // ASCII show that the text comes back whole.
    stamp->setContents("Zażółć");
    stamp->setColor(IDOMColor::createOneComponent(factory, IDOMColorSpaceDeviceGray::create(factory), 1, 0.5));
    stamp->setCreationDate(time);
    stamp->setOpacity(0.25);
    // An intent other than Stamp resets the icon, so Name disappears from the copy.
    stamp->setIntent("StampImage");
    stamp->setTitle("");
    // A negative number removes the entry.
    stamp->setStructParent(-7);
    stamp->setPopup(popup);
    stamp->setAssociatedFiles(dynamicCast<IPDFArray>(parse("[1]")));
    // AF prints as R because the array is stored behind a reference.
    EXPECT_EQ(written(*stamp), "<</AF R /C [0.5] /CA 0.25 /Contents (Zażółć) /CreationDate (D:20240229123000+05'30') "
                               "/IT /StampImage /Popup R /Rect [0 0 100 100] /Subtype /Stamp>>");
    EXPECT_TRUE(stamp->getCreationDate()->equals(*time));
    EXPECT_TRUE(popup->matchesReference(stamp->getPopup()));
    // Starts from the same state each time, so that two results can be compared.
    const auto hashOf = [](const shared_ptr<IAnnotationReference>& reference) {
        uint64_t state = 0;
        reference->hash(state);
        return state;
    };
    // These are two reference objects with one identity, so their hashes have to agree.
    EXPECT_EQ(hashOf(popup->getReference()), hashOf(stamp->getPopup()));
    EXPECT_NE(hashOf(popup->getReference()), hashOf(stamp->getReference()));
    // A clone keeps the identity of its original, and a reference to one matches the other.
    EXPECT_TRUE(original->matchesReference(stamp->getReference()));
    // The copy has a store of its own, and only that one counts as changed.
    EXPECT_TRUE(static_cast<CObjectStore&>(*stamp->getObjectStore()).isRootDirty());
    EXPECT_FALSE(static_cast<CObjectStore&>(*original->getObjectStore()).isRootDirty());
    EXPECT_EQ(original->getIconName(), "Sold");

    // sRGB is not a device colour space, and an annotation takes device colours only.
    const auto srgb = IDOMColor::createThreeComponent(factory, IDOMColorSpacesRGB::create(factory), 1, 0, 0, 0);
    EXPECT_EQ(errorOf([&] { stamp->setColor(srgb); }), errBadArguments);
    EXPECT_EQ(errorOf([&] { stamp->setOpacity(1.01F); }), errBadArguments);
    // Dashes and gaps that are all of length 0 would not advance along the line.
    EXPECT_EQ(errorOf([&] { stamp->setBorderStyle({1, CBorderStyle::eDashed, {0, 0}}); }), errBadArguments);
    EXPECT_EQ(errorOf([&] { stamp->generateAppearance(); }), errUnsupported);
}

// The classes of the kinds share this behaviour through templates, of which each kind has its own copy.
TEST_F(Annotations, everyKindTakesTheCommonChanges) {
    const auto time = createInstance<IEDLTime>(factory, IEDLTime::classID);
    time->fromPDFString("D:20240229123000+05'30'");
    const auto gray = IDOMColor::createOneComponent(factory, IDOMColorSpaceDeviceGray::create(factory), 1, 0.5);
    const auto popup = make<IPopupAnnotation>("/Subtype /Popup");
    const CEDLString appearances = " /AP << /N 7 0 R >>";
    // One form serves as the normal appearance of every kind below. It turns with each of them, so
    // a change to the shared form itself would show in the next round.
    catalog->setObject(catalog->registerReference(7, 0), IDOMForm::create(factory, Matrix(), {0, 0, 10, 20}));
    // The points and distances that stand after the subtype turn with the page.
    const std::pair<const char*, const char*> kinds[] = {
        {"/Subtype /Caret /RD [1 2 3 4]", "/RD [4 1 2 3]"},
        {"/Subtype /FileAttachment", ""},
        {"/Subtype /FreeText /RD [1 2 3 4]", "/RD [4 1 2 3]"},
        {"/Subtype /Highlight /QuadPoints [0 0 9 0 0 9 9 9]", "/QuadPoints [0 100 0 91 9 100 9 91]"},
        {"/Subtype /Ink /InkList [[0 0 9 0]]", "/InkList [[0 100 0 91]]"},
        {"/Subtype /Line /L [0 0 9 0]", "/L [0 100 0 91]"},
        {"/Subtype /Link /QuadPoints [0 0 9 0 0 9 9 9]", "/QuadPoints [0 100 0 91 9 100 9 91]"},
        {"/Subtype /Polygon /Vertices [0 0 9 0]", "/Vertices [0 100 0 91]"},
        {"/Subtype /Popup", ""},
        {"/Subtype /Redact /QuadPoints [0 0 9 0 0 9 9 9]", "/QuadPoints [0 100 0 91 9 100 9 91]"},
        {"/Subtype /Screen", ""},
        {"/Subtype /Sound", ""},
        {"/Subtype /Square /RD [1 2 3 4]", "/RD [4 1 2 3]"},
        {"/Subtype /Stamp", ""},
        {"/Subtype /Widget", ""},
    };
    // A quarter turn of the page of 100 by 100 takes (X, Y) to (Y, 100 - X) in the file: the line
    // from (0, 0) to (9, 0) becomes one from (0, 100) to (0, 91). The four distances of RD move on
    // by one place.
    for (const auto& [entries, turned] : kinds) {
        SCOPED_TRACE(entries);
        const auto original = make(entries + appearances + " /Rect [0 0 50 100]");
        const auto edited = original->clone();
        // The top left corner stays at (0, 0), so the points, which are relative to it, do not
        // move, and the rectangle then covers the page and turns onto itself.
        edited->setRect({0, 0, 100, 100});
        edited->rotate(90, 100, 100);
        edited->setContents("text");
        edited->setColor(gray);
        edited->setModifiedDate(time);
        edited->setBorderStyle({4, CBorderStyle::eDashed, {8}});
        edited->setFlags(IAnnotation::eFlagPrint);
        edited->setStructParent(3);
        edited->setAssociatedFiles(dynamicCast<IPDFArray>(parse("[1]")));
        edited->setAppearanceState("On");
        // Popup, link, screen and widget are no markup and skip this part.
        if (const auto markup = dynamicCast<IMarkupAnnotation>(edited)) {
            markup->setTitle("me");
            markup->setOpacity(0.5);
            markup->setCreationDate(time);
            markup->setPopup(popup);
        }

        // Cloning after the changes shows that a clone takes over the state kept outside the
        // dictionary, too.
        const auto copy = edited->clone();
        // For kinds without points the text is empty and is found at once.
        EXPECT_NE(written(*copy).find(turned), CEDLString::npos) << written(*copy);
        EXPECT_EQ(written(*copy), written(*edited));
        EXPECT_NE(written(*copy), written(*original));
        EXPECT_TRUE(copy->matchesReference(original->getReference()));
        // Joined into one text to compare three values at a time.
        EXPECT_EQ(textOf(copy->getRect()) + copy->getContents() + copy->getAppearanceState(), "0 0 100 100textOn");
        EXPECT_EQ(copy->getColor()->getComponentValue(0), 0.5F);
        EXPECT_TRUE(copy->getModifiedDate()->equals(*time));
        EXPECT_EQ(copy->getBorderStyle(), (CBorderStyle{4, CBorderStyle::eDashed, {8}}));
        EXPECT_EQ(copy->getFlags(), IAnnotation::eFlagPrint);
        EXPECT_EQ(copy->getStructParent(), 3);
        EXPECT_EQ(textOf(copy->getAssociatedFiles()), "[1]");
        EXPECT_FALSE(copy->getOptionalContentDetails(nullptr));
        if (const auto markup = dynamicCast<IMarkupAnnotation>(copy)) {
            EXPECT_EQ(markup->getTitle(), "me");
            EXPECT_EQ(markup->getOpacity(), 0.5F);
            EXPECT_TRUE(markup->getCreationDate()->equals(*time));
            EXPECT_TRUE(popup->matchesReference(markup->getPopup()));
        }

        // A pop-up shows no appearance of its own.
        const bool drawn = copy->getType() != IAnnotation::ePopup;
        EXPECT_EQ(copy->hasNormalAppearance(), drawn);
        EXPECT_EQ(copy->getAppearances().size(), drawn ? 1U : 0U);
        if (drawn) {
            // There is only a normal appearance, which also stands in when the one for a pressed
            // button is asked for. Its box of 10 by 20 has turned to 20 by 10.
            const auto turnedForm = copy->getAppearance(Appearance::eAppearanceDown, "")->getForm();
            EXPECT_EQ(textOf(turnedForm->getBounds(true, true)), "-20 0 20 10");
            // Added first, so that clearing has to remove an appearance that was read and one that
            // was added.
            copy->addAppearance(appearance(Appearance::eAppearanceDown, ""));
            copy->clearAppearances();
        }
        EXPECT_FALSE(copy->hasNormalAppearance());
    }
}

TEST_F(Annotations, eachKindTakesItsOwnChanges) {
    const auto red = IDOMColor::createThreeComponent(factory, IDOMColorSpaceDeviceRGB::create(factory), 1, 1, 0, 0);
    const auto gray = IDOMColor::createOneComponent(factory, IDOMColorSpaceDeviceGray::create(factory), 1, 0.5);
    const auto line = make<ILineAnnotation>("/Subtype /Line /L [1 2 3 4]");
    // In page units with y downwards, so the start is written as 0 100 and the end as 50 0.
    line->setLine({0, 0}, {50, 100});
    line->setInteriorColor(red);
    const auto redaction = make<IRedactionAnnotation>("/Subtype /Redact");
    redaction->setQuadPoints({{Point{0, 0}, {9, 0}, {0, 9}, {9, 9}}});
    redaction->setInteriorColor(red);
    // The refused colour leaves the red one in place, as the expected IC shows.
    EXPECT_EQ(errorOf([&] { redaction->setInteriorColor(gray); }), errBadArguments);
    const auto note = make<ITextAnnotation>("/Subtype /Text");
    note->setIconName("Key");
    note->setOpen(true);
    EXPECT_EQ(errorOf([&] { note->setIconName(""); }), errBadArguments);
    const auto poly = make<IPolyAnnotation>("/Subtype /PolyLine");
    poly->setVertices({{0, 0}, {9, 9}});
    const auto ink = make<IInkAnnotation>("/Subtype /Ink");
    ink->setInkList({{{0, 0}, {9, 9}}, {{5, 5}}});
    const auto link = make<ILinkAnnotation>("/Subtype /Link");
    link->setPreviousAction(parse("<< /S /URI >>"));
    const auto widget = make<IWidgetAnnotation>("/Subtype /Widget");
    widget->setAction(asDictionary(parse("<< /S /Hide >>")));
    widget->setAdditionalActions(asDictionary(parse("<< /E << /S /Named >> >>")));

    // Parts that must occur in what a clone writes. Open is looked for by its key only, since
    // textOf prints a boolean as R.
    const std::pair<shared_ptr<IAnnotation>, std::vector<const char*>> cases[] = {
        {line, {"/L [0 100 50 0]", "/IC [1 0 0]"}},
        {redaction, {"/QuadPoints [0 100 9 100 0 91 9 91]", "/IC [1 0 0]"}},
        {note, {"/Name /Key", "/Open"}},
        {poly, {"/Vertices [0 100 9 91]"}},
        {ink, {"/InkList [[0 100 9 91] [5 95]]"}},
        {link, {"/PA <</S /URI>>"}},
        {widget, {"/A <</S /Hide>>", "/AA <</E <</S /Named>>>>"}},
    };
    for (const auto& [annotation, parts] : cases)
        for (const char* part : parts)
            EXPECT_PRED_FORMAT2(testing::IsSubstring, part, written(*annotation->clone()));
}

TEST_F(Annotations, aLinkHasAnActionOrADestination) {
    // Both entries are present, which shows that the action has precedence.
    const auto link = make<ILinkAnnotation>("/Subtype /Link /A << /S /URI >> /Dest /D /H /P");
    EXPECT_EQ(textOf(link->getAction()), "<</S /URI>>");
    // A name would be a destination, and that is refused as long as there is an action.
    EXPECT_EQ(errorOf([&] { link->setAction(parse("/Other")); }), errUndefined);
    // Clears A and Dest together, after which the string is accepted as a destination.
    link->setAction(nullptr);
    link->setAction(parse("(name)"));
    link->setHighlightMode(nullptr);
    // The dictionary gets the default I, as the next line shows, but the getter still reports that
    // none was set.
    EXPECT_FALSE(link->getHighlightMode());
    EXPECT_EQ(written(*link), "<</Dest (name) /H /I /Rect [0 0 100 100] /Subtype /Link>>");
}

TEST_F(Annotations, theyTurnWithTheirPage) {
    // On the page this is x = 10, y = 100 - 80 = 20, 100 wide and 50 high, with the vertex at (10,
    // 20) inside it.
    const auto poly = make<IPolyAnnotation>("/Subtype /PolyLine /Rect [10 30 110 80] /Vertices [20 60]");
    poly->addAppearance(appearance(Appearance::eAppearanceNormal, ""));
    poly->rotate(90, 600, 800);
    // The new x is the page height less the old bottom edge, 800 - (20 + 50) = 730, the new y is
    // the old x, and the sides change places.
    EXPECT_EQ(textOf(poly->getRect()), "730 10 50 100");
    // Inside the rectangle the same rule gives 50 - 20 = 30 and 10.
    EXPECT_EQ(poly->getVertices().at(0), (Point{30, 10}));
    EXPECT_EQ(textOf(poly->getAppearances().at(0)->getForm()->getBounds(true, true)), "-20 0 20 10");
    // Only quarter turns are possible.
    EXPECT_EQ(errorOf([&] { poly->rotate(45, 1, 1); }), errBadArguments);
    for (const char* upright : {"/Subtype /Text", "/Subtype /FreeText /F 16"}) {
        const auto annotation = make(upright + CEDLString(" /Rect [10 40 40 80]"));
        annotation->rotate(90, 600, 800);
        // An upright annotation keeps its size and moves with its top left corner: (10, 20) goes
        // to 800 - 20 = 780 and 10. Rotate is not written for it.
        EXPECT_EQ(textOf(annotation->getRect()) + entryOf(*annotation, "Rotate"), "780 10 30 40none");
    }
    const auto text = make("/Subtype /FreeText");
    text->rotate(90, 600, 800);
    // (0 - 90 + 720) % 360 = 270.
    EXPECT_EQ(entryOf(*text, "Rotate"), "270");
    const auto widget = make("/Subtype /Widget /MK << /R 90 /I 1 >>");
    widget->rotate(180, 600, 800);
    // A widget has its rotation in MK, where 90 - 180 becomes 270; the other entries there stay.
    EXPECT_EQ(entryOf(*widget, "MK"), "<</I 1 /R 270>>");

    // Every kind's points follow the page: half a turn takes (x, y) to (100 - x, 100 - y).
    const std::pair<const char*, const char*> kinds[] = {
        {"/Subtype /Line /L [10 20 30 40]", "/L [90 80 70 60]"},
        {"/Subtype /Ink /InkList [[10 20 30 40]]", "/InkList [[90 80 70 60]]"},
        {"/Subtype /Highlight /QuadPoints [10 40 30 40 10 20 30 20]", "/QuadPoints [90 60 70 60 90 80 70 80]"},
        {"/Subtype /FreeText /CL [10 20 30 40]", "/CL [90 80 70 60]"},
        {"/Subtype /FreeText /RD [1 2 3 4]", "/RD [3 4 1 2]"},
    };
    for (const auto& [entries, turned] : kinds) {
        const auto annotation = make(entries + CEDLString(" /Rect [5 15 35 50]"));
        // RD has no position, so its distances change places with those of the opposite sides.
        annotation->rotate(180, 100, 100);
        EXPECT_NE(written(*annotation).find(turned), CEDLString::npos) << written(*annotation);
    }
    // A quarter and three quarters make a full turn, which must give back the same distances in
    // the same order.
    const auto shape = make<IShapeAnnotation>("/Subtype /Square /RD [1 2 3 4]");
    shape->rotate(90, 100, 100);
    shape->rotate(270, 100, 100);
    EXPECT_EQ(shape->getRectDifferences(), (CRectDifferences{1, 2, 3, 4}));
}

TEST_F(Annotations, appearancesAndTheirDictionaryChangeTogether) {
    const shared_ptr<IDOMForm> shared = IDOMForm::create(factory, Matrix(), {0, 0, 10, 20});
    catalog->setObject(catalog->registerReference(7, 0), shared);
    // Only On leads to a form. Object 8 does not exist and 5 is no form, so one appearance is
    // loaded, and that through an AP entry that is itself a reference.
    const auto widget = make("/Subtype /Widget /AS /On /AP 1 0 R", {"<< /N << /On 7 0 R /Lost 8 0 R /Odd 5 >> >>"});
    ASSERT_EQ(widget->getAppearances().size(), 1U);
    EXPECT_TRUE(widget->hasNormalAppearance());
    const shared_ptr<Appearance> on = widget->getAppearance(Appearance::eAppearanceDown, "On");
    // The form of 10 by 20 is stretched to 50 by 40, hence the factors 5 and 2, and then moved to
    // (100, 100).
    EXPECT_EQ(on->createPlacedGroup({100, 100, 50, 40})->getRenderTransform(), (Matrix{5, 0, 0, 2, 100, 100}));
    // The normal appearances have named states here, and the empty name is none of them.
    EXPECT_EQ(errorOf([&] { widget->getAppearance(Appearance::eAppearanceNormal, ""); }), errAppearanceNotFound);

    // Nobody changes the form of another annotation.
    const auto copy = widget->clone();
    // Changes the form through one annotation. Neither the shared form in the catalog nor the
    // clone made before may follow, while a clone made afterwards has the change.
    on->getForm()->setMatrix({2, 0, 0, 2, 0, 0});
    EXPECT_EQ(shared->getMatrix(), Matrix());
    EXPECT_EQ(copy->getAppearances().at(0)->getForm()->getMatrix(), Matrix());
    EXPECT_EQ(widget->clone()->getAppearances().at(0)->getForm()->getMatrix().a, 2);

    // The normal entry is either a single form or a dictionary of states, so a form without a
    // state cannot join the named ones.
    EXPECT_EQ(errorOf([&] { widget->addAppearance(appearance(Appearance::eAppearanceNormal, "")); }), errUndefined);
    // Given twice on purpose: the second replaces the first, which leaves On, Off and the rollover
    // appearance.
    for (const char* state : {"Off", "Off"})
        widget->addAppearance(appearance(Appearance::eAppearanceNormal, state));
    widget->addAppearance(appearance(Appearance::eAppearanceRollover, ""));
    EXPECT_EQ(widget->getAppearances().size(), 3U);
    // Entries that could not be loaded stay in the dictionary when others are added.
    EXPECT_EQ(entryOf(*widget, "AP"), "<</N <</Lost R /Odd 5 /Off R /On R>> /R R>>");
    // The dictionary behind the reference may be used elsewhere, so the change went into a new one
    // and object 1 is as it was.
    EXPECT_EQ(textOf(widget->getObjectStore()->resolve(object(1))), "<</N <</Lost R /Odd 5 /On R>>>>");
    widget->clearAppearances();
    EXPECT_EQ(entryOf(*widget, "AP"), "none");
    EXPECT_EQ(errorOf([&] { make("/Subtype /Popup")->addAppearance(on); }), errBadArguments);
}

TEST_F(Annotations, markupDrawsItself) {
    // On the page this quad is the box from (10, 10), 100 wide and 20 high.
    const CEDLString quad = " /C [0.5] /QuadPoints [10 90 110 90 10 70 110 70]";
    // A border lies inside the rectangle: with width 4 the path is 2 further in, so 100 by 50
    // becomes 96 by 46. Dashes are given in multiples of the thickness, so [6 2] at width 4 are
    // 1.5 and 0.5. When the border would fill the whole height, one filled box takes its place.
    // Quads with their corners in another order give the same line, and distances that leave no
    // room give no marks.
    const std::pair<CEDLString, const char*> cases[] = {
        {"/Subtype /Highlight" + quad, "10 10 100 20 f0.5;"},
        {"/Subtype /Underline" + quad, "10 27.5 100 0 s0.5 w1;"},
        {"/Subtype /StrikeOut" + quad, "10 20 100 0 s0.5 w1;"},
        {"/Subtype /Squiggly" + quad, "10 26.75 100 2 s0.5 w0.5;"},
        {"/Subtype /Underline /C [0] /QuadPoints [30 90 30 40 10 90 10 40]", "12.5 10 0 50 s0 w1;"},
        {"/Subtype /Underline /C [0.5] /QuadPoints [10 70 110 70 110 90 10 90]", "10 27.5 100 0 s0.5 w1;"},
        {"/Subtype /Underline /C [0.5] /QuadPoints [10 90 110 90 110 70 10 70]", "10 27.5 100 0 s0.5 w1;"},
        {"/Subtype /Highlight /QuadPoints [10 90 110 90 10 70 110 70]", ""},
        {"/Subtype /Square /Rect [0 0 100 50] /Border [0 0 4] /C [0] /IC [1]", "2 2 96 46 f1 s0 w4;"},
        {"/Subtype /Square /Rect [0 0 100 50] /Border [0 0 0] /C [0] /IC [1]", "0 0 100 50 f1;"},
        {"/Subtype /Square /Rect [0 0 100 50] /Border [0 0 4]", "2 2 96 46 s0 w4;"},
        {"/Subtype /Square /Rect [0 0 100 50] /Border [0 0 4] /IC [1]", "2 2 96 46 f1;"},
        {"/Subtype /Square /Rect [0 0 100 50] /Border [0 0 4 [6 2]] /C [0]", "2 2 96 46 s0 w4 d1.5 d0.5;"},
        {"/Subtype /Square /Rect [0 0 100 50] /BS << /W 2 /S /D >> /C [0]", "1 1 98 48 s0 w2 d1.5;"},
        {"/Subtype /Square /Rect [0 0 100 4] /Border [0 0 4] /C [0.5] /IC [1]", "0 0 100 4 f0.5;"},
        {"/Subtype /Square /Rect [0 0 100 4] /Border [0 0 5] /IC [1]", "0 0 100 4 f1;"},
        {"/Subtype /Square /Rect [0 0 100 0.7] /Border [0 0 0.7] /C [0.5]", "0 0 100 0.7 f0.5;"}, // 0.7F is less
        {"/Subtype /Circle /RD [10 5 10 15] /Border [0 0 0] /IC [1]", "10 5 80 80 f1;"},
        {"/Subtype /Circle /RD [60 0 60 0] /IC [1]", ""},
    };
    for (const auto& [entries, expected] : cases)
        EXPECT_EQ(marksOf(make<IMarkupAnnotation>(entries)->generateAppearance()), expected) << entries;

    // Quads with no height, or next to none, over a great length: the squiggle must still become
    // one path, and a flat one.
    for (const char* height : {"0", "0.0000001"}) {
        const auto flat = make<IMarkupAnnotation>("/Subtype /Squiggly /C [0] /QuadPoints [0 " + CEDLString(height) +
                                                  " 9999 0 0 0 9999 0]");
        const auto path = dynamicCast<IDOMPathNode>(flat->generateAppearance()->getForm()->getFirstChild());
        EXPECT_LT(path->getGeometry()->getBounds(true).height, 0.001);
    }

    std::set<CEDLString> icons;
    // Seven known names and one in the wrong case, which has to be drawn like one of the seven;
    // therefore the set ends up with seven drawings.
    for (const char* name : {"Comment", "Help", "Insert", "Key", "NewParagraph", "Note", "Paragraph", "note"}) {
        const auto note = make<ITextAnnotation>("/Subtype /Text /Rect [0 0 40 10] /C [0.5] /Name /" + CEDLString(name));
        const shared_ptr<Appearance> icon = note->generateAppearance();
        const Rect ink = icon->getForm()->getFirstChild()->getBounds(true, true);
        // The icon takes the square in the middle of the 40 by 10 rectangle, from (40 - 10) / 2 =
        // 15 to 25, and is not stretched.
        EXPECT_TRUE(ink.x >= 15 && ink.x + ink.width <= 25 && ink.height > 3) << name << textOf(ink);
        EXPECT_NE(marksOf(icon).find("f0.5"), CEDLString::npos) << name;
        icons.insert(marksOf(icon));
    }
    EXPECT_EQ(icons.size(), 7U);
}

// In Courier of size 10 a character is 6 units wide. The widgets are 60 by 30 of the page's units.
TEST_F(Annotations, fieldsDrawThemselves) {
    const shared_ptr<IDOMFont> courier = IStandardFonts::create(root)->findBase35Font("Courier");
    // Builds a new widget and form for each case and joins the marks of all appearances, with the
    // state in front where there is one.
    const auto draw = [&](const CEDLString& entries) {
        const auto widget =
            make<IWidgetAnnotation>("/Subtype /Widget /Rect [0 0 60 30] /DA (/F 10 Tf 0.5 g) " + entries);
        const shared_ptr<IForm> form = IForm::create(factory);
        form->addWidget(widget->getReference());
        widget->createBasicAppearances(form, "Yes", courier, 0, 12);
        CEDLString marks;
        for (const shared_ptr<Appearance>& one : widget->getAppearances())
            marks += (one->getStateName().empty() ? "" : one->getStateName() + ": ") + marksOf(one);
        return marks;
    };
    const std::pair<const char*, const char*> cases[] = {
        {"/FT /Tx /V (abc) /MK << /BG [1] >>", "0 0 60 30 f1;'abc' 2 19;"},
        {"/FT /Tx /V (abc ) /Q 2", "'abc ' 42 19;"},
        {"/FT /Tx /V (abcdefghijkl) /Q 1", "'abcdefghijkl' 2 19;"},
        {"/FT /Tx /V (abc) /Ff 8192", "'***' 2 19;"},
        {"/FT /Tx /V (a\r\nb\nc)", "'a b c' 2 19;"},
        {"/FT /Tx /V (abc) /MK << /R 90 >>", "'abc' 2 34;"},
        {"/FT /Tx /V (abc def ghi) /Ff 4096", "'abc def ' 2 12;'ghi' 2 24;"},
        {"/FT /Tx /V (\ra\r\nb\nc) /Ff 4096", "'a' 2 24;'b' 2 36;'c' 2 48;"},
        {"/FT /Tx /V (a bcdefghijklm n) /Ff 4096", "'a ' 2 12;'bcdefghij' 2 24;'klm n' 2 36;"},
        {"/FT /Tx /V (ab) /Ff 4096 /DA (/F 100 Tf)", "'a' 2 102;'b' 2 222;"},
        {"/FT /Ch /V (B) /Ff 131072 /Opt [[(B) (Banana)]]", "'B' 3 19;"},
        {"/FT /Ch /V (b) /Opt [(A) [(b) (B)]]", "0 14.67 54.67 12 f0.6;'A' 3 12.67;'B' 3 24.67;"},
        {"/FT /Ch /V (B) /I [0] /TI 1 /Opt [(A) (B)]", "0 -9.33 54.67 12 f0.6;'A' 3 0.67;'B' 3 12.67;"},
        {"/FT /Btn", "Yes: 0 0 60 30 s0.5 w2.25;0 0 60 30 s0.5 w1.13;Off: 0 0 60 30 s0.5 w2.25;"},
        {"/FT /Btn /Ff 32768", "Yes: 0.56 0.56 58.88 28.88 s0.5 w1.13;3.94 3.94 52.13 22.13 f0.5;"
                               "Off: 0.56 0.56 58.88 28.88 s0.5 w1.13;"},
    };
    for (const auto& [entries, expected] : cases)
        EXPECT_EQ(draw(entries), expected) << entries;
    // The two captions belong to two appearances, and neither has a state name.
    EXPECT_EQ(draw("/FT /Btn /Ff 65536 /MK << /CA (HH) /AC (H) >>"), "'HH' 23 18.38;'H' 26 18.38;");
    // Signature fields are refused, and so is a negative font size.
    EXPECT_EQ(errorOf([&] { draw("/FT /Sig"); }), errUnsupported);
    EXPECT_EQ(errorOf([&] { draw("/FT /Tx /DA (/F -12 Tf)"); }), errGeneral);
}

TEST_F(Annotations, widgetsAndFormsKeepTheirOwnEntries) {
    // Mixes good entries with bad ones: an index that is negative or a string, a colour with two
    // components, and an icon that refers to no object. The bad ones are missing from the result.
    const auto widget = make<IWidgetAnnotation>("/Subtype /Widget /H /P /I [2 -1 (x) 0] /A << >> /AA << >> "
                                                "/MK << /R 45 /BC [1 0] /BG [0.5] /CA (OK) /I 1 0 R >>");
    EXPECT_EQ(widget->getHighlightMode(), IWidgetAnnotation::eHighlightPush);
    EXPECT_EQ(widget->getSelectedIndices(), (std::vector<uint32_t>{2, 0}));
    const auto look = widget->getAppearanceCharacteristics();
    // The setter refuses angles that are not quarter turns, but the 45 that was read is written
    // back as it was.
    EXPECT_EQ(errorOf([&] { look->setRotation(10); }), errBadArguments);
    look->setRolloverCaption("Go");
    // The characteristics are handed back explicitly after the change.
    widget->setAppearanceCharacteristics(look);
    // Invert is the default, so H is no longer written.
    widget->setHighlightMode(IWidgetAnnotation::eHighlightInvert);
    widget->setSelectedIndices({1});
    widget->setTopIndex(3);
    widget->removeActions();
    EXPECT_EQ(written(*widget),
              "<</I [1] /MK <</BG [0.5] /CA (OK) /R 45 /RC (Go)>> /Rect [0 0 100 100] /Subtype /Widget /TI 3>>");

    const shared_ptr<IForm> form = IForm::create(factory);
    const auto xml = IInputStream::createFromMemory(factory, "<a/>", 4, true, false);
    // A single packet without a name and one with a name both have to survive the clone.
    for (const char* name : {"", "template"}) {
        form->setXFAPackets({{name, xml}});
        const std::vector<CXFAPacket> packets = form->clone()->getXFAPackets();
        CEDLString text;
        ASSERT_TRUE(packets.size() == 1 && IInputStream::readAllToString(packets[0].content, text));
        EXPECT_EQ(packets[0].name + text, name + CEDLString("<a/>"));
    }
    // A packet without content still counts as a packet.
    form->setXFAPackets({{"empty", createBytesStream(factory, "")}});
    EXPECT_EQ(form->getXFAPackets().at(0).name, "empty");
    // An empty list removes the packets altogether and leaves a form with nothing but its fields.
    form->setXFAPackets({});
    EXPECT_EQ(textOf(form->getObjectStore()->getRoot()), "<</Fields []>>");
}

TEST_F(Annotations, aSoundIsAWavFile) {
    // The rate is not a whole number and becomes 8000, and the missing channel count means one
    // channel.
    const auto sound =
        make<ISoundAnnotation>("/Subtype /Sound /Sound 1 0 R", {"<< /R 7999.5 /B 16 /E /Signed >> stream(abcd)"});
    IDOMAudioFile::Data read;
    CEDLString samples;
    // Parses the file that was made, so the header and the samples are checked by reading them
    // back.
    ASSERT_TRUE(parseWavFile(factory, sound->getAudioFile()->getStream(), read));
    IInputStream::readAllToString(read.stream, samples);
    EXPECT_EQ(std::tuple(read.sampleRate, read.channels, read.bitsPerSample, samples), std::tuple(8000, 1, 16, "abcd"));

    // Zero channels make the sound unreadable.
    const auto mute = make<ISoundAnnotation>("/Subtype /Sound /Sound 1 0 R", {"<< /R 8000 /C 0 >> stream(a)"});
    EXPECT_EQ(errorOf([&] { mute->getAudioFile(); }), errUndefined);
    // The failure is reported once; after it the annotation answers that it has no sound.
    EXPECT_FALSE(mute->getAudioFile());
}
