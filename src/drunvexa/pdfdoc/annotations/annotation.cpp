// The kinds of annotations, and which class stands for which subtype.
#include "drunvexa/annotation.h"

#include "drunvexa/pdfdoc/annotations/annotationcommon.h"
#include "drunvexa/pdfdoc/annotations/markupappearances.h"
#include "drunvexa/page.h"

#include "controller/attempt.h"
#include "dom/documents/domcatalog.h"
#include "dom/domclassid.h"
#include "dom/domclone.h"
#include "dom/nodes/domform.h"
#include "dom/nodes/dompath.h"
#include "dom/nodes/domsearch.h"
#include "dom/paint/dombrush.h"
#include "dom/paint/domcolor.h"
#include "dom/paint/domcolorspace.h"
#include "dom/resources/domresources.h"

using namespace DIZ;

namespace DrunVexa {

namespace {

// In the order of eAnnotationType.
constexpr std::string_view subtypes[] = {
    "3D",         "Caret",     "Circle",    "FileAttachment", "FreeText",  "Highlight", "Ink",
    "Line",       "Link",      "Movie",     "Polygon",        "PolyLine",  "Popup",     "PrinterMark",
    "Projection", "Redact",    "RichMedia", "Screen",         "Sound",     "Square",    "Squiggly",
    "Stamp",      "StrikeOut", "Text",      "TrapNet",        "Underline", "Watermark", "Widget",
};
// Compares the number of names only. Their order has to be kept by hand, because
// annotationTypeFromSubtype takes the position in this table as the enum value.
static_assert(std::size(subtypes) == IAnnotation::eOther);

class CAnnotationReference : public IAnnotationReference {
public:
    explicit CAnnotationReference(const CPDFFarReference& identity) : m_identity(identity) {}
    const CPDFFarReference& getIdentity() const override { return m_identity; }
    // Hashes the identity and not the object, so that two reference objects for the same
    // annotation get the same hash.
    void hash(uint64_t& state) const override { hashObjectIdentity(m_identity, state); }

private:
    const CPDFFarReference m_identity;
};

// ----- operations that several kinds have

template<class Kind> class CWithQuads : public Kind {
public:
    // The points are kept converted in m_geometry and not looked up in the dictionary for each
    // call; getter and setter both go through the locking helpers.
    std::vector<CQuadPoint> getQuadPoints() override { return this->locked(this->m_geometry.quads); }
    void setQuadPoints(const std::vector<CQuadPoint>& quads) override {
        this->setLocked(this->m_geometry.quads, quads);
    }
};

template<class Kind> class CWithInsets : public Kind {
public:
    CRectDifferences getRectDifferences() override { return this->locked(this->m_geometry.differences); }
};

template<class Kind> class CWithInterior : public Kind {
public:
    shared_ptr<IDOMColor> getInteriorColor() override { return this->getColorEntry("IC"); }
    void setInteriorColor(const shared_ptr<IDOMColor>& color) override { this->setColorEntry("IC", color); }
};

template<class Kind> class CWithWindow : public Kind {
public:
    // A missing Open entry means closed.
    bool getOpen() override { return this->getBoolean("Open", false); }
    void setOpen(bool open) override { this->setObject("Open", IPDFBoolean::create(open)); }
};

// Adds the entries that markup annotations share. Interface is what the kind offers to callers,
// and Geometry holds the points or distances that have to be converted with the page; kinds
// without any take CNoGeometry. Title, dates, opacity and pop-up live in the dictionary itself.
template<class Interface, class Geometry = CNoGeometry>
class CMarkupCommon : public CAnnotationCommon<COverDictionary<Interface>, Geometry> {
public:
    CEDLString getTitle() override { return this->getTextString("T"); }
    void setTitle(const CEDLString& title) override {
        // An empty title removes the entry instead of leaving an empty string behind.
        if (title.empty())
            this->removeKey("T");
        else
            this->setTextString("T", title);
    }
    shared_ptr<IEDLTime> getCreationDate() override { return this->getDateEntry("CreationDate"); }
    void setCreationDate(const shared_ptr<IEDLTime>& time) override { this->setDateEntry("CreationDate", time); }
    // Without a usable number the annotation counts as opaque.
    float getOpacity() override { return float(readNumber(this->getObject("CA"), this->getResolver()).value_or(1)); }
    void setOpacity(float opacity) override {
        // The negated form refuses NaN as well as values outside 0 to 1.
        if (!(opacity >= 0 && opacity <= 1))
            throwError(errBadArguments);
        // Full opacity is the default when reading, so it is expressed by dropping the entry: a
        // null object removes the key.
        this->setObject("CA", opacity == 1 ? nullptr : IPDFReal::create(opacity));
    }
    shared_ptr<IAnnotationReference> getPopup() override {
        // Takes the entry unresolved, because the reference itself is the answer. A pop-up
        // dictionary written directly into the entry therefore gives null.
        const auto popup = dynamicCast<IPDFFarReference>(this->getDictionary()->get("Popup"));
        return popup ? IAnnotationReference::create(popup->getValue()) : nullptr;
    }
    void setPopup(const shared_ptr<IPopupAnnotation>& popup) override {
        // Null goes through to setPopupReference, where it removes the entry.
        setPopupReference(popup ? popup->getReference() : nullptr);
    }
    void setPopupReference(const shared_ptr<IAnnotationReference>& popup) override {
        this->setObject("Popup", popup ? IPDFFarReference::create(popup->getIdentity()) : nullptr);
    }
    // The fallback for kinds that cannot draw themselves; notes, text markup and shapes override
    // it.
    shared_ptr<IAnnotationAppearance> generateAppearance() override { throwError(errUnsupported); }
};

// ----- the kinds

using CAnnotation = CAnnotationCommon<COverDictionary<IAnnotation>>;
using CMarkupAnnotation = CMarkupCommon<IMarkupAnnotation>;
using CCaretAnnotation = CWithInsets<CMarkupCommon<ICaretAnnotation, CInsetGeometry>>;

// A pop-up has a window that is open or closed but no appearance of its own, so new appearances
// are refused and a clone loses those that were read.
class CPopupAnnotation : public CWithWindow<CAnnotationCommon<COverDictionary<IPopupAnnotation>>> {
public:
    void addAppearance(const shared_ptr<IAnnotationAppearance>&) override { throwError(errBadArguments); }

private:
    // Runs on the finished clone, so the original keeps its list.
    void finishCopy(CAnnotationCommon& copy) const override {
        static_cast<CPopupAnnotation&>(copy).m_appearances.clear();
    }
    // Brings an existing Parent up to date but does not add one where the dictionary had none.
    // Without a parent the entry goes, since it would point to nothing that is written.
    void writeParent(IPDFDictionary& dictionary, const shared_ptr<IPDFObject>& parent) override {
        if (!parent)
            dictionary.remove("Parent");
        else if (dictionary.get("Parent"))
            dictionary.put("Parent", parent);
    }
};

class CLinkAnnotation : public CWithQuads<CAnnotationCommon<COverDictionary<ILinkAnnotation>, CTextQuadGeometry>> {
public:
    // An action in A wins over a destination in Dest. An A entry that is not a dictionary counts
    // as missing, and the lock keeps both looks on the same state.
    shared_ptr<IPDFObject> getAction() override {
        CEDLLock lock(m_lock);
        const shared_ptr<IPDFObject> action = getDictionaryEntry("A");
        return action ? action : getObject("Dest");
    }
    // Stores either an action or a destination, and the type of the object decides which. A
    // dictionary replaces whatever was there, and null clears both entries.
    void setAction(const shared_ptr<IPDFObject>& action) override {
        CEDLLock lock(m_lock);
        if (!action || asDictionary(action)) {
            removeKey("Dest");
            setObject("A", action);
        } else {
            const ePDFObjectType type = action->getType();
            // A destination does not push out an existing action: the caller has to clear it with
            // setAction(nullptr) first. Apart from that, only a string, a name or an array can be
            // a destination.
            if (getDictionaryEntry("A") || (type != ePDFString && type != ePDFName && type != ePDFArray))
                throwError(errUndefined);
            setObject("Dest", action);
        }
        markDirty(nullptr);
    }
    shared_ptr<IPDFObject> getHighlightMode() override {
        CEDLLock lock(m_lock);
        // After a reset the dictionary says I, but the caller who passed null gets null back.
        return m_highlightModeIsReset ? nullptr : dynamicCast<IPDFName>(getObject("H"));
    }
    void setHighlightMode(const shared_ptr<IPDFObject>& mode) override {
        CEDLLock lock(m_lock);
        setObject("H", mode ? mode : shared_ptr<IPDFObject>(IPDFName::create(getFactory(), "I")));
        m_highlightModeIsReset = !mode;
    }
    shared_ptr<IPDFObject> getPreviousAction() override { return getDictionaryEntry("PA"); }
    void setPreviousAction(const shared_ptr<IPDFObject>& action) override { setObject("PA", action); }

private:
    bool m_highlightModeIsReset = false; // the dictionary has the default, and the caller has none
};

class CTextAnnotation : public CWithWindow<CMarkupCommon<ITextAnnotation>> {
public:
    CEDLString getIconName() override { return getNameEntry("Name", "Note"); }
    void setIconName(const CEDLString& name) override {
        // A note without an icon name is refused, whereas reading a note without one gives Note.
        if (name.empty())
            throwError(errBadArguments);
        // No default is passed here, unlike for stamps, whose default name is left out of the
        // dictionary.
        setNameEntry("Name", name, {});
    }
    shared_ptr<IAnnotationAppearance> generateAppearance() override {
        return generateNoteAppearance(getFactory(), *this);
    }
};

class CStampAnnotation : public CMarkupCommon<IStampAnnotation> {
public:
    CEDLString getIconName() override { return getNameEntry("Name", defaultIcon); }
    void setIconName(const CEDLString& name) override { setNameEntry("Name", name, defaultIcon); }
    CEDLString getIntent() override { return getNameEntry("IT", defaultIntent); }
    void setIntent(const CEDLString& intent) override {
        CEDLLock lock(m_lock);
        // Any intent other than Stamp makes the named icon meaningless, so it goes back to the
        // default first. A stamp named Sold that gets the intent StampImage thus loses its Name
        // entry.
        if (intent != defaultIntent)
            setIconName(defaultIcon);
        setNameEntry("IT", intent, defaultIntent);
    }

private:
    static constexpr const char* defaultIcon = "Draft";
    static constexpr const char* defaultIntent = "Stamp";
};

class CSoundAnnotation : public CMarkupCommon<ISoundAnnotation> {
public:
    shared_ptr<IDOMAudioFile> getAudioFile() override {
        CEDLLock lock(m_lock);
        // The mark is set before the reading starts. If readSound throws, the first caller gets
        // the error and later callers get null, without another attempt.
        if (!std::exchange(m_tried, true))
            m_audioFile = readSound();
        // Callers get a copy, so what they do to it does not reach the cached file.
        return m_audioFile ? cloneObject(*m_audioFile, getFactory()) : nullptr;
    }

private:
    // Tells three cases apart: no Sound dictionary is an error, a dictionary that is not a stream
    // gives null, and a stream whose sound cannot be read is an error again.
    shared_ptr<IDOMAudioFile> readSound() const {
        const shared_ptr<IPDFDictionary> dictionary = getDictionaryEntry("Sound");
        if (!dictionary)
            throwError(errUndefined);
        const auto stream = dynamicCast<IPDFStream>(dictionary);
        if (!stream)
            return nullptr;
        std::optional<IDOMAudioFile::Data> sound = readSoundStream(*stream, getResolver());
        if (!sound)
            throwError(errUndefined);
        const auto file = createInstance<IDOMAudioFile>(getFactory(), classid::CDOMAudioFile);
        if (!file || !file->init(&*sound))
            throwError(errCreateDOMObject);
        return file;
    }

    // Also true after a failure, so a null m_audioFile does not mean that reading is still to
    // come.
    bool m_tried = false;
    shared_ptr<IDOMAudioFile> m_audioFile;
};

class CTextMarkupAnnotation : public CWithQuads<CMarkupCommon<ITextMarkupAnnotation, CTextQuadGeometry>> {
public:
    shared_ptr<IAnnotationAppearance> generateAppearance() override {
        return generateTextMarkupAppearance(getFactory(), *this);
    }
};

class CRedactionAnnotation : public CWithInterior<CWithQuads<CMarkupCommon<IRedactionAnnotation, CQuadGeometry>>> {
public:
    // Replaces the setter of CWithInterior with a stricter one: a redaction takes DeviceRGB only.
    // Null passes both tests and goes on to setColorEntry.
    void setInteriorColor(const shared_ptr<IDOMColor>& color) override {
        if (color && !color->getColorSpace())
            throwError(errUndefined);
        if (color && color->getColorSpace()->getColorSpaceType() != eColorSpaceDeviceRGB)
            throwError(errBadArguments);
        setColorEntry("IC", color);
    }
};

class CLineAnnotation : public CWithInterior<CMarkupCommon<ILineAnnotation, CLineGeometry>> {
public:
    void getLine(Point& start, Point& end) override {
        // Both ends are read under one lock, so that a setLine in another thread cannot give the
        // start of one line and the end of another.
        CEDLLock lock(m_lock);
        start = m_geometry.start;
        end = m_geometry.end;
    }
    void setLine(const Point& start, const Point& end) override {
        CEDLLock lock(m_lock);
        m_geometry.start = start;
        m_geometry.end = end;
    }
    float getLeaderLineLength() override { return m_geometry.leaderLength; }
    float getLeaderLineExtension() override { return m_geometry.leaderExtension; }
    float getLeaderLineOffset() override { return m_geometry.leaderOffset; }
    // In page units with y downwards: CO [6 3] at user unit 1 reads as (8, -4).
    PointTmpl<float> getCaptionOffset() override { return m_geometry.captionOffset; }
};

class CPolyAnnotation : public CMarkupCommon<IPolyAnnotation, CPolyGeometry> {
public:
    std::vector<Point> getVertices() override { return locked(m_geometry.vertices); }
    void setVertices(const std::vector<Point>& vertices) override { setLocked(m_geometry.vertices, vertices); }
};

class CInkAnnotation : public CMarkupCommon<IInkAnnotation, CInkGeometry> {
public:
    InkList getInkList() override { return locked(m_geometry.strokes); }
    void setInkList(const InkList& strokes) override { setLocked(m_geometry.strokes, strokes); }
};

class CShapeAnnotation : public CWithInterior<CWithInsets<CMarkupCommon<IShapeAnnotation, CInsetGeometry>>> {
public:
    shared_ptr<IAnnotationAppearance> generateAppearance() override {
        // The shape generator gets the user unit in addition, which the note and text markup
        // generators do not.
        return generateShapeAppearance(getFactory(), *this, m_userUnit);
    }
};

class CFreeTextAnnotation : public CWithInsets<CMarkupCommon<IFreeTextAnnotation, CFreeTextGeometry>> {
public:
    std::vector<Point> getCalloutLine() override { return locked(m_geometry.callout); }
    void rotate(uint16_t degrees, double pageWidth, double pageHeight) override {
        CEDLLock lock(m_lock);
        // The common part turns the rectangle, the points and the appearances; it comes first and
        // refuses angles that are not quarter turns, so that Rotate stays unchanged then.
        CAnnotationCommon::rotate(degrees, pageWidth, pageHeight);
        // Rotate counts against the turn of the page: from 0, a turn by 90 gives (0 - 90 + 720) %
        // 360 = 270. The remainder of a negative entry can go down to -359, and the 720 keeps the
        // sum positive for turns up to 360. An annotation that stays upright needs no correction.
        if (degrees && !annotationStaysUpright(*this))
            setObject("Rotate", IPDFInteger::create((getInteger("Rotate", 0) % 360 - degrees + 720) % 360));
    }
};

} // namespace

shared_ptr<IAnnotationReference> IAnnotationReference::create(const CPDFFarReference& identity) {
    return new CRCObjectSingle<CAnnotationReference>(identity);
}

IAnnotation::eAnnotationType annotationTypeFromSubtype(std::string_view subtype) {
    // If nothing matches, find returns the end, whose index is eOther. The comparison minds case,
    // so Polyline is not PolyLine.
    return IAnnotation::eAnnotationType(std::ranges::find(subtypes, subtype) - subtypes);
}

shared_ptr<IAnnotationAppearance> findNormalAppearance(IAnnotation& annotation) {
    // Asked first because getAppearance raises an error when it finds nothing, while callers here
    // expect null.
    if (!annotation.hasNormalAppearance())
        return nullptr;
    return annotation.getAppearance(IAnnotationAppearance::eAppearanceNormal, annotation.getAppearanceState());
}

// Widens the rectangle until it holds all points of the markup. Points are relative to the top
// left corner of the rectangle, so when that corner moves they are shifted the other way and stay
// where they were on the page. Kinds without points are left alone.
void completeMarkupRect(IAnnotation& annotation) {
    auto* const text = dynamic_cast<ITextMarkupAnnotation*>(&annotation);
    auto* const line = dynamic_cast<ILineAnnotation*>(&annotation);
    auto* const poly = dynamic_cast<IPolyAnnotation*>(&annotation);
    auto* const ink = dynamic_cast<IInkAnnotation*>(&annotation);
    // Works on copies, which are written back at the end only if the rectangle has to change.
    std::vector<CQuadPoint> quads = text ? text->getQuadPoints() : std::vector<CQuadPoint>();
    IInkAnnotation::InkList strokes = ink ? ink->getInkList() : IInkAnnotation::InkList();
    if (poly)
        strokes.push_back(poly->getVertices());
    if (line) {
        // Makes one stroke of two points for getLine to fill, so that a line goes through the same
        // loops as the other kinds.
        strokes.emplace_back(2);
        line->getLine(strokes[0][0], strokes[0][1]);
    }
    // Holds addresses inside quads and strokes, so neither may grow or be reassigned from here on.
    std::vector<Point*> points;
    for (CQuadPoint& quad : quads)
        for (Point& corner : quad)
            points.push_back(&corner);
    for (std::vector<Point>& stroke : strokes)
        for (Point& point : stroke)
            points.push_back(&point);
    if (points.empty())
        return;

    const Rect rect = annotation.getRect();
    // A rectangle without area adds nothing of its own; the box then comes from the points alone
    // and not from the corner as well.
    Rect bounds = emptyRect;
    if (rect.width != 0 && rect.height != 0)
        bounds = {0, 0, rect.width, rect.height};
    const Rect own = bounds;
    for (const Point* point : points)
        uniteRect(bounds, {point->x, point->y, 0, 0});
    // All points are inside already, so neither the rectangle nor the points are touched, and no
    // margin is added.
    if (bounds == own)
        return;
    if (!text) {
        // The arrowheads and the width of the line take room, too.
        const double margin = 4 * (1 + std::max(0.0F, annotation.getBorderStyle().width));
        // With a border of width 1 the margin is 4 * (1 + 1) = 8 on every side, so a box of 10 by
        // 10 becomes 26 by 26.
        bounds = {bounds.x - margin, bounds.y - margin, bounds.width + 2 * margin, bounds.height + 2 * margin};
    }
    // Uses the box after the margin was added, as setRect does below. If a point lay at x = -10
    // and the box starts there, it gets x = 0 and the rectangle moves left by 10.
    for (Point* point : points)
        *point = {point->x - bounds.x, point->y - bounds.y};
    // The last branch needs no test: there are points, and they came from no other kind.
    if (text)
        text->setQuadPoints(quads);
    else if (line)
        line->setLine(strokes[0][0], strokes[0][1]);
    else if (poly)
        poly->setVertices(strokes[0]);
    else
        ink->setInkList(strokes);
    annotation.setRect({rect.x + bounds.x, rect.y + bounds.y, bounds.width, bounds.height});
}

// Gives a highlight without a colour the one that its normal appearance is filled with. Other
// kinds, and highlights that have a colour, stay as they are.
void completeHighlightColor(IEDLClassFactory* factory, IAnnotation& annotation) {
    if (annotation.getType() != IAnnotation::eHighlight || annotation.getColor())
        return;
    const shared_ptr<IAnnotationAppearance> appearance = findNormalAppearance(annotation);
    const auto takeColor = [&](IDOMNode& node) {
        const auto* path = dynamic_cast<const IDOMPathNode*>(&node);
        const auto fill = path ? dynamicCast<IDOMSolidColorBrush>(path->getFill()) : nullptr;
        // The predicate does the work itself: it answers true once a colour was set. Paths without
        // a solid fill, and fills that attempt could not use, answer false.
        return fill && attempt([&] {
                   // Copied because the conversion below changes the colour in place, and the
                   // brush of the appearance must keep its own.
                   const shared_ptr<IDOMColor> color = cloneObject(*fill->getColor(), factory);
                   // setColor refuses colours that are not in a device colour space, such as sRGB,
                   // so those become DeviceRGB first.
                   if (!isDeviceColor(*color))
                       color->convertToColorSpace(IDOMColorSpaceDeviceRGB::create(factory), eIntentRelativeColorimetric,
                                                  eBPCDefault, factory);
                   annotation.setColor(color);
               });
    };
    if (appearance)
        containsNode(*appearance->getFormToRead(), takeColor);
}

// Gives the matrix that undoes the page's rotation for an annotation that stays upright, and the
// default matrix for all others.
Matrix getUprightTurn(IAnnotation& annotation, int32_t pageRotation) {
    const int32_t quarters = countQuarterTurns(pageRotation);
    if (quarters == 0 || !annotationStaysUpright(annotation))
        return {};
    const Rect rect = annotation.getRect();
    // Moves the top left corner to the origin, turns, and moves it back, so that this corner is
    // the fixed point. A page turned by one quarter is undone by 4 - 1 = 3 more.
    const Matrix turn = concat(Matrix{1, 0, 0, 1, -rect.x, -rect.y}, getQuarterTurns(4 - quarters, 0, 0));
    return concat(turn, Matrix{1, 0, 0, 1, rect.x, rect.y});
}

static CAnnotationOrigin checkOrigin(IEDLClassFactory* factory, const shared_ptr<IDOMCatalog>& catalog,
                                     const shared_ptr<IPDFObjectStore>& store, const Rect& mediaBox, double userUnit) {
    // The cast relies on every store being a CObjectStore. The root is tested here because
    // readType takes it for granted.
    if (!factory || !catalog || !store || !static_cast<CObjectStore&>(*store).hasRoot())
        throwError(errBadArguments);
    return {factory, *catalog, store, CPDFPageSpace::ofBoxInPoints(mediaBox, userUnit)};
}

static IAnnotation::eAnnotationType readType(const CAnnotationOrigin& origin) {
    IPDFObjectStore& store = *origin.store;
    const shared_ptr<IPDFDictionary> dictionary = asDictionary(store.getRoot());
    // Subtype may be an indirect reference, hence the resolving.
    const auto subtype = dictionary ? dynamicCast<IPDFName>(resolveIn(store, dictionary->get("Subtype"))) : nullptr;
    // No Subtype at all is an error, while an unknown one is accepted as eOther.
    if (!subtype)
        throwError(errUndefined);
    return annotationTypeFromSubtype(subtype->getValue());
}

// Chooses the class by subtype. Kinds that differ only in their name share one, and the class then
// finds out the rest through getType.
shared_ptr<IAnnotation> IAnnotation::create(IEDLClassFactory* factory, const shared_ptr<IDOMCatalog>& catalog,
                                            const shared_ptr<IPDFObjectStore>& store, const Rect& mediaBox,
                                            double userUnit) {
    const CAnnotationOrigin origin = checkOrigin(factory, catalog, store, mediaBox, userUnit);
    switch (readType(origin)) {
    case eCaret:
        return loadAnnotation<CCaretAnnotation>(origin);
    case eCircle:
    case eSquare:
        return loadAnnotation<CShapeAnnotation>(origin);
    case eFileAttachment:
    case eProjection:
        return loadAnnotation<CMarkupAnnotation>(origin);
    case eFreeText:
        return loadAnnotation<CFreeTextAnnotation>(origin);
    case eHighlight:
    case eSquiggly:
    case eStrikeOut:
    case eUnderline:
        return loadAnnotation<CTextMarkupAnnotation>(origin);
    case eInk:
        return loadAnnotation<CInkAnnotation>(origin);
    case eLine:
        return loadAnnotation<CLineAnnotation>(origin);
    case eLink:
        return loadAnnotation<CLinkAnnotation>(origin);
    case ePolygon:
    case ePolyLine:
        return loadAnnotation<CPolyAnnotation>(origin);
    case ePopup:
        return loadAnnotation<CPopupAnnotation>(origin);
    case eRedact:
        return loadAnnotation<CRedactionAnnotation>(origin);
    case eSound:
        return loadAnnotation<CSoundAnnotation>(origin);
    case eStamp:
        return loadAnnotation<CStampAnnotation>(origin);
    case eText:
        return loadAnnotation<CTextAnnotation>(origin);
    case eWidget:
        return loadWidget(origin);
    // Takes the unknown subtypes as well as known ones without a class of their own, such as Movie
    // or Watermark.
    default:
        return loadAnnotation<CAnnotation>(origin);
    }
}

// Loads an annotation whose points or distances create refuses. CLooseGeometry converts what can
// be read and passes the rest through, so that the annotation can still follow its page. The
// result has the general interface only, not that of its kind.
shared_ptr<IAnnotation> createMalformedAnnotation(IEDLClassFactory* factory, const shared_ptr<IDOMCatalog>& catalog,
                                                  const shared_ptr<IPDFObjectStore>& store, const Rect& mediaBox,
                                                  double userUnit) {
    const CAnnotationOrigin origin = checkOrigin(factory, catalog, store, mediaBox, userUnit);
    using enum IAnnotation::eAnnotationType;
    // The markup kinds that carry a geometry above. A kind that gets one there belongs in this
    // list, too; for the rest there is nothing to be loose about, and they are refused below.
    constexpr std::array markup{eCaret,    eCircle, eFreeText, eHighlight, eInk,       eLine,     ePolygon,
                                ePolyLine, eRedact, eSquare,   eSquiggly,  eStrikeOut, eUnderline};
    const IAnnotation::eAnnotationType type = readType(origin);
    // A link has quads but is not markup, so it gets the plain interface.
    if (type == eLink)
        return loadAnnotation<CAnnotationCommon<COverDictionary<IAnnotation>, CLooseGeometry>>(origin);
    if (std::ranges::find(markup, type) == markup.end())
        throwError(errUndefined);
    return loadAnnotation<CMarkupCommon<IMarkupAnnotation, CLooseGeometry>>(origin);
}

} // namespace DrunVexa
