// These are the annotations of pages. Each has an object store of its own, whose root is its dictionary.
#pragma once

#include "common/pdfobjects/pdfobject.h"

#include "controller/values/geometry.h"
#include "controller/losses.h"

#include <array>
#include <concepts>
#include <optional>
#include <vector>

namespace DIZ {
class IDOMAudioFile;
class IDOMCatalog;
class IDOMColor;
class IDOMFont;
class IDOMForm;
class IDOMGroup;
class IEDLTime;
} // namespace DIZ

namespace DrunVexa {

class IForm;
class IOptionalContent;
class IOptionalContentDetails;
class IPDFObjectStore;

// A reference names an annotation, in whatever document it is. It never changes.
class IAnnotationReference : public DIZ::IRCObject {
public:
    static shared_ptr<IAnnotationReference> create(const CPDFFarReference& identity);
    virtual const CPDFFarReference& getIdentity() const = 0;
    virtual void hash(uint64_t& state) const = 0; // Folds the identity into the state.
    bool equals(const shared_ptr<IAnnotationReference>& other) const {
        return other && other->getIdentity() == getIdentity();
    }
};

// This is one appearance stream with its place in the annotation's appearance dictionary. It never changes.
class IAnnotationAppearance : public DIZ::IRCObject {
public:
    enum eAppearanceType : int32_t { eAppearanceNormal = 0, eAppearanceRollover, eAppearanceDown };

    // The state is empty unless the annotation has several appearances of this type.
    static shared_ptr<IAnnotationAppearance> create(DIZ::IEDLClassFactory* factory,
                                                    const shared_ptr<DIZ::IDOMForm>& form,
                                                    eAppearanceType type = eAppearanceNormal,
                                                    const CEDLString& state = {});
    // Use this for a form that others read too. The appearance copies the form before it hands it out.
    static shared_ptr<IAnnotationAppearance> createShared(DIZ::IEDLClassFactory* factory,
                                                          const shared_ptr<DIZ::IDOMForm>& form, eAppearanceType type,
                                                          const CEDLString& state);

    virtual shared_ptr<IAnnotationAppearance> clone() = 0; // The clone has a form of its own.
    virtual eAppearanceType getAppearanceType() const = 0;
    virtual CEDLString getStateName() const = 0;
    virtual shared_ptr<DIZ::IDOMForm> getForm() = 0;
    // Returns the form for callers that leave it as it is, so that nothing is copied. Others may read it, too.
    virtual shared_ptr<DIZ::IDOMForm> getFormToRead() = 0;
    // Returns a copy of the form's content, clipped to the form's box and stretched so that the box fills the
    // rectangle.
    virtual shared_ptr<DIZ::IDOMGroup> createPlacedGroup(const DIZ::Rect& rect) = 0;
};

// Lengths are in 1/96 inch.
struct CBorderStyle {
    enum eBorderStyle : int32_t { eSolid = 0, eDashed, eBeveled, eInset, eUnderline };
    float width = 96.0F / 72;
    eBorderStyle style = eSolid;
    std::vector<float> dashes;
    bool operator==(const CBorderStyle&) const = default;
};

// These are the corners of a piece of text, usually in the order upper left, upper right, lower left, lower right.
using CQuadPoint = std::array<DIZ::Point, 4>;

// These are the distances from an annotation's rectangle inwards to what it draws.
struct CRectDifferences {
    double left = 0, top = 0, right = 0, bottom = 0;
    bool operator==(const CRectDifferences&) const = default;
};

// Any thread may use an annotation. Lengths are in 1/96 inch, y grows downwards, and an annotation's points count from
// the top left corner of its rectangle. Colours are in device spaces, or null. Cast an annotation to the interface of
// its type for more.
class IAnnotation : public DIZ::IRCObject {
public:
    enum eAnnotationType : int32_t {
        e3D = 0,
        eCaret,
        eCircle,
        eFileAttachment,
        eFreeText,
        eHighlight,
        eInk,
        eLine,
        eLink,
        eMovie,
        ePolygon,
        ePolyLine,
        ePopup,
        ePrinterMark,
        eProjection,
        eRedact,
        eRichMedia,
        eScreen,
        eSound,
        eSquare,
        eSquiggly,
        eStamp,
        eStrikeOut,
        eText,
        eTrapNet,
        eUnderline,
        eWatermark,
        eWidget,
        eOther,
    };
    enum eFlags : uint32_t {
        eFlagInvisible = 0x1,
        eFlagHidden = 0x2,
        eFlagPrint = 0x4,
        eFlagNoZoom = 0x8,
        eFlagNoRotate = 0x10,
        eFlagNoView = 0x20,
        eFlagReadOnly = 0x40,
        eFlagLocked = 0x80,
        eFlagToggleNoView = 0x100,
        eFlagLockedContents = 0x200,
    };
    using Appearances = std::vector<shared_ptr<IAnnotationAppearance>>;
    using eAppearanceType = IAnnotationAppearance::eAppearanceType;

    // The store's root is the annotation's dictionary. The catalogue has the forms of its appearance streams under
    // their object numbers. The media box is in points, and userUnit is the page's /UserUnit. An annotation without a
    // rectangle throws errInvalidAnnotation, and a malformed one errUndefined.
    static shared_ptr<IAnnotation> create(DIZ::IEDLClassFactory* factory, const shared_ptr<DIZ::IDOMCatalog>& catalog,
                                          const shared_ptr<IPDFObjectStore>& store, const DIZ::Rect& mediaBox,
                                          double userUnit);

    virtual shared_ptr<IAnnotation> clone() = 0; // The clone has the same reference.
    virtual shared_ptr<IAnnotationReference> getReference() = 0;
    virtual bool matchesReference(const shared_ptr<IAnnotationReference>& reference) = 0;
    virtual eAnnotationType getType() = 0;
    virtual CEDLString getSubtype() = 0;
    // The rectangle is measured from the page's top left corner.
    virtual DIZ::Rect getRect() = 0;
    virtual void setRect(const DIZ::Rect& rect) = 0;
    // Moves the annotation along with a page of this size that is turned clockwise by 0, 90, 180 or 270 degrees.
    virtual void rotate(uint16_t degrees, double pageWidth, double pageHeight) = 0;

    virtual CEDLString getContents() = 0;
    virtual void setContents(const CEDLString& text) = 0;
    virtual shared_ptr<DIZ::IDOMColor> getColor() = 0;
    virtual void setColor(const shared_ptr<DIZ::IDOMColor>& color) = 0;
    virtual shared_ptr<DIZ::IEDLTime> getModifiedDate() = 0; // It may be null.
    virtual void setModifiedDate(const shared_ptr<DIZ::IEDLTime>& time) = 0;
    virtual CBorderStyle getBorderStyle() = 0;
    virtual void setBorderStyle(const CBorderStyle& border) = 0;
    virtual uint32_t getFlags() = 0;
    virtual void setFlags(uint32_t flags) = 0;
    // Returns the layers that the annotation belongs to, or null. The details answer from this content when they are
    // later given none.
    virtual shared_ptr<IOptionalContentDetails> getOptionalContentDetails(IOptionalContent* content) = 0;

    virtual Appearances getAppearances() = 0;
    // A missing rollover or down appearance gives the normal one. Throws errAppearanceNotFound when there is neither.
    virtual shared_ptr<IAnnotationAppearance> getAppearance(eAppearanceType type, const CEDLString& state) = 0;
    // Replaces the appearance of the same type and state. Either all appearances of one type have a state, or none has.
    // The appearance dictionary gets a reference to a null object, in whose place the output writes the form.
    virtual void addAppearance(const shared_ptr<IAnnotationAppearance>& appearance) = 0;
    virtual void clearAppearances() = 0;
    virtual CEDLString getAppearanceState() = 0;
    virtual void setAppearanceState(const CEDLString& state) = 0;
    virtual bool hasNormalAppearance() = 0; // It answers for the current appearance state.

    // ----- for writing
    virtual shared_ptr<IPDFObjectStore> getObjectStore() = 0; // This is the store itself, not a copy.
    virtual int32_t getStructParent() = 0;                    // It is negative when there is none.
    virtual void setStructParent(int32_t key) = 0;
    virtual shared_ptr<IPDFArray> getAssociatedFiles() = 0; // It may be null.
    virtual void setAssociatedFiles(const shared_ptr<IPDFArray>& files) = 0;
    // Returns a copy of the store whose rectangle, border and points are in the space of the given page, and which has
    // no /P entry. The parent is that of a pop-up or a widget, or null.
    virtual shared_ptr<IPDFObjectStore> prepareStoreForWriting(const shared_ptr<IPDFObject>& parent,
                                                               const DIZ::Rect& mediaBox, double userUnit) = 0;
};

IAnnotation::eAnnotationType annotationTypeFromSubtype(std::string_view subtype);
inline bool annotationPrints(uint32_t flags) {
    return (flags & (IAnnotation::eFlagPrint | IAnnotation::eFlagHidden)) == IAnnotation::eFlagPrint;
}
inline bool annotationIsSeen(uint32_t flags) {
    return !(flags & (IAnnotation::eFlagInvisible | IAnnotation::eFlagHidden | IAnnotation::eFlagNoView));
}
// Returns the normal appearance in the current state, or null if there is none.
shared_ptr<IAnnotationAppearance> findNormalAppearance(IAnnotation& annotation);
// Widespread producers leave the rectangle of text markup, lines and strokes empty, make it a mere point or put it
// elsewhere, as their points tell all about their place. This lets the rectangle surround them.
void completeMarkupRect(IAnnotation& annotation);
// Gives a highlight without a colour that of its appearance. Poppler 22.12 passes over appearances without
// transparency, and lays the highlight's colour over the text itself. It would take black.
void completeHighlightColor(DIZ::IEDLClassFactory* factory, IAnnotation& annotation);
// Notes behave as if they had the NoRotate flag.
inline bool annotationStaysUpright(IAnnotation& annotation) {
    return annotation.getFlags() & IAnnotation::eFlagNoRotate || annotation.getType() == IAnnotation::eText;
}
// On a turned page, viewers turn such an annotation back about the upper left corner of its rectangle. For the others
// this is the identity.
DIZ::Matrix getUprightTurn(IAnnotation& annotation, int32_t pageRotation);
inline constexpr DIZ::CLossKind lossAnnotation{"annotation is damaged and was left out",
                                               "annotations are damaged and were left out"};

// A pop-up is the window of a markup annotation. It takes no appearances.
class IPopupAnnotation : public IAnnotation {
public:
    virtual bool getOpen() = 0;
    virtual void setOpen(bool open) = 0;
};

class ILinkAnnotation : public IAnnotation {
public:
    virtual std::vector<CQuadPoint> getQuadPoints() = 0;
    virtual void setQuadPoints(const std::vector<CQuadPoint>& quads) = 0;
    // The action is an action dictionary, a destination, or null. A destination is refused with errUndefined while
    // there is an action dictionary.
    virtual shared_ptr<IPDFObject> getAction() = 0;
    virtual void setAction(const shared_ptr<IPDFObject>& action) = 0;
    virtual shared_ptr<IPDFObject> getHighlightMode() = 0; // It is a name, or null.
    virtual void setHighlightMode(const shared_ptr<IPDFObject>& mode) = 0;
    virtual shared_ptr<IPDFObject> getPreviousAction() = 0; // It may be null.
    virtual void setPreviousAction(const shared_ptr<IPDFObject>& action) = 0;
};

// ----- markup annotations

class IMarkupAnnotation : public IAnnotation {
public:
    virtual CEDLString getTitle() = 0; // PDF's title is the name of the author.
    virtual void setTitle(const CEDLString& title) = 0;
    virtual shared_ptr<DIZ::IEDLTime> getCreationDate() = 0; // It may be null.
    virtual void setCreationDate(const shared_ptr<DIZ::IEDLTime>& time) = 0;
    virtual float getOpacity() = 0;
    virtual void setOpacity(float opacity) = 0;
    virtual shared_ptr<IAnnotationReference> getPopup() = 0; // It may be null.
    virtual void setPopup(const shared_ptr<IPopupAnnotation>& popup) = 0;
    virtual void setPopupReference(const shared_ptr<IAnnotationReference>& popup) = 0;
    // Makes a normal appearance from the annotation's properties, without adding it. Only text markup, shapes and notes
    // can do so; the others throw errUnsupported.
    virtual shared_ptr<IAnnotationAppearance> generateAppearance() = 0;
};

// A text annotation is a sticky note.
class ITextAnnotation : public IMarkupAnnotation {
public:
    virtual bool getOpen() = 0;
    virtual void setOpen(bool open) = 0;
    virtual CEDLString getIconName() = 0;
    virtual void setIconName(const CEDLString& name) = 0;
};

class IStampAnnotation : public IMarkupAnnotation {
public:
    virtual CEDLString getIconName() = 0;
    virtual void setIconName(const CEDLString& name) = 0;
    virtual CEDLString getIntent() = 0;
    virtual void setIntent(const CEDLString& intent) = 0; // Any intent but "Stamp" resets the icon.
};

class ISoundAnnotation : public IMarkupAnnotation {
public:
    // Returns a copy of the sound, whose stream is a WAV file, or null if the sound has no samples. A missing or
    // damaged sound throws at the first call, and gives null from then on.
    virtual shared_ptr<DIZ::IDOMAudioFile> getAudioFile() = 0;
};

class ICaretAnnotation : public IMarkupAnnotation {
public:
    virtual CRectDifferences getRectDifferences() = 0;
};

// This is a highlight, an underline, a squiggly underline or a strike-out.
class ITextMarkupAnnotation : public IMarkupAnnotation {
public:
    virtual std::vector<CQuadPoint> getQuadPoints() = 0;
    virtual void setQuadPoints(const std::vector<CQuadPoint>& quads) = 0;
};

class IRedactionAnnotation : public IMarkupAnnotation {
public:
    virtual std::vector<CQuadPoint> getQuadPoints() = 0;
    virtual void setQuadPoints(const std::vector<CQuadPoint>& quads) = 0;
    virtual shared_ptr<DIZ::IDOMColor> getInteriorColor() = 0;
    virtual void setInteriorColor(const shared_ptr<DIZ::IDOMColor>& color) = 0; // The colour must be RGB.
};

class ILineAnnotation : public IMarkupAnnotation {
public:
    virtual void getLine(DIZ::Point& start, DIZ::Point& end) = 0;
    virtual void setLine(const DIZ::Point& start, const DIZ::Point& end) = 0;
    virtual float getLeaderLineLength() = 0;
    virtual float getLeaderLineExtension() = 0;
    virtual float getLeaderLineOffset() = 0;
    virtual DIZ::PointTmpl<float> getCaptionOffset() = 0;
    virtual shared_ptr<DIZ::IDOMColor> getInteriorColor() = 0;
    virtual void setInteriorColor(const shared_ptr<DIZ::IDOMColor>& color) = 0;
};

// This is a polygon or a polyline.
class IPolyAnnotation : public IMarkupAnnotation {
public:
    virtual std::vector<DIZ::Point> getVertices() = 0;
    virtual void setVertices(const std::vector<DIZ::Point>& vertices) = 0;
};

class IInkAnnotation : public IMarkupAnnotation {
public:
    using InkList = std::vector<std::vector<DIZ::Point>>; // It has the points of each stroke.
    virtual InkList getInkList() = 0;
    virtual void setInkList(const InkList& strokes) = 0;
};

// This is a square or a circle.
class IShapeAnnotation : public IMarkupAnnotation {
public:
    virtual CRectDifferences getRectDifferences() = 0;
    virtual shared_ptr<DIZ::IDOMColor> getInteriorColor() = 0;
    virtual void setInteriorColor(const shared_ptr<DIZ::IDOMColor>& color) = 0;
};

class IFreeTextAnnotation : public IMarkupAnnotation {
public:
    virtual CRectDifferences getRectDifferences() = 0;
    virtual std::vector<DIZ::Point> getCalloutLine() = 0; // The line has two or three points, or none.
};

// ----- widgets

// These are the entries of a form field or of a widget, since a field's only widget often shares its dictionary. An
// empty optional means that the entry is absent here, and may be inherited from the fields above.
class IFieldEntries {
public:
    enum eFieldType : int32_t { eButton = 1, eText, eChoice, eSignature };
    enum eQuadding : int32_t { eLeft = 0, eCentred, eRight };
    enum eFieldFlags : uint32_t {
        eFieldMultiline = 0x1000,
        eFieldPassword = 0x2000,
        eFieldRadio = 0x8000,
        eFieldPushButton = 0x10000,
        eFieldCombo = 0x20000,
        eFieldFileSelect = 0x100000,
        eFieldComb = 0x1000000,
    };
    using Texts = std::vector<CEDLString>; // A value has several texts when several options are chosen.
    struct COption {
        CEDLString text;
        CEDLString exportValue; // When it is empty, the text is exported.
        bool operator==(const COption&) const = default;
    };
    using Options = std::vector<COption>;

    virtual ~IFieldEntries() = default;
    virtual std::optional<eFieldType> getFieldType() = 0;
    virtual std::optional<uint32_t> getFieldFlags() = 0;
    virtual void setFieldFlags(uint32_t flags) = 0;
    virtual CEDLString getPartialName() = 0;
    virtual void setPartialName(const CEDLString& name) = 0;
    virtual CEDLString getAlternateName() = 0;
    virtual void setAlternateName(const CEDLString& name) = 0;
    virtual std::optional<Texts> getValue() = 0;
    virtual void setValue(const Texts& value) = 0;
    template<std::convertible_to<CEDLString> Text> void setValue(const Text& text) { setValue(Texts{text}); }
    virtual std::optional<Texts> getDefaultValue() = 0;
    virtual void setDefaultValue(const Texts& value) = 0;
    template<std::convertible_to<CEDLString> Text> void setDefaultValue(const Text& text) {
        setDefaultValue(Texts{text});
    }
    virtual std::optional<CEDLString> getDefaultAppearance() = 0;
    virtual void setDefaultAppearance(const CEDLString& appearance) = 0;
    virtual std::optional<eQuadding> getQuadding() = 0;
    virtual void setQuadding(std::optional<eQuadding> quadding) = 0;
    virtual std::optional<Options> getOptions() = 0;
    virtual void setOptions(const Options& options) = 0;
    virtual void removeActions() = 0;
};

// These characteristics (/MK) say how a widget is to be drawn. The object is a copy without a lock: the widget doesn't
// see changes until it is set again.
class IWidgetAppearanceCharacteristics : public DIZ::IRCObject {
public:
    static shared_ptr<IWidgetAppearanceCharacteristics> create(DIZ::IEDLClassFactory* factory);

    virtual int32_t getRotation() const = 0; // It is in degrees, counter-clockwise.
    virtual void setRotation(int32_t degrees) = 0;
    virtual shared_ptr<DIZ::IDOMColor> getBorderColor() const = 0;
    virtual void setBorderColor(const shared_ptr<DIZ::IDOMColor>& color) = 0;
    virtual shared_ptr<DIZ::IDOMColor> getBackgroundColor() const = 0;
    virtual void setBackgroundColor(const shared_ptr<DIZ::IDOMColor>& color) = 0;
    virtual CEDLString getNormalCaption() const = 0;
    virtual void setNormalCaption(const CEDLString& caption) = 0;
    virtual CEDLString getRolloverCaption() const = 0;
    virtual void setRolloverCaption(const CEDLString& caption) = 0;
    virtual CEDLString getAlternateCaption() const = 0;
    virtual void setAlternateCaption(const CEDLString& caption) = 0;
    virtual shared_ptr<IPDFDictionary> makeDictionary() const = 0;
};

class IWidgetAnnotation : public IAnnotation, public IFieldEntries {
public:
    enum eHighlightMode : int32_t {
        eHighlightNone = 0,
        eHighlightInvert,
        eHighlightOutline,
        eHighlightPush,
        eHighlightToggle,
    };

    // Adds appearances made from what the widget and its fields in the form say. A check box or radio button is on in
    // onState. All text is set in the given font, and captions at captionSize, which is in 1/96 inch.
    virtual void createBasicAppearances(const shared_ptr<IForm>& form, const CEDLString& onState,
                                        const shared_ptr<DIZ::IDOMFont>& font, uint32_t faceIndex,
                                        float captionSize) = 0;

    // One unit of the default appearance's sizes is this many points.
    virtual double getUserUnit() = 0;

    virtual eHighlightMode getHighlightMode() = 0;
    virtual void setHighlightMode(eHighlightMode mode) = 0;
    virtual shared_ptr<IWidgetAppearanceCharacteristics> getAppearanceCharacteristics() = 0; // It may be null.
    virtual void setAppearanceCharacteristics(const shared_ptr<IWidgetAppearanceCharacteristics>& characteristics) = 0;
    // For a list box, these are the first visible option and the selected options.
    virtual int32_t getTopIndex() = 0;
    virtual void setTopIndex(int32_t index) = 0;
    virtual std::vector<uint32_t> getSelectedIndices() = 0;
    virtual void setSelectedIndices(const std::vector<uint32_t>& indices) = 0;
    virtual shared_ptr<IPDFDictionary> getAction() = 0; // It may be null.
    virtual void setAction(const shared_ptr<IPDFDictionary>& action) = 0;
    virtual shared_ptr<IPDFDictionary> getAdditionalActions() = 0; // It may be null.
    virtual void setAdditionalActions(const shared_ptr<IPDFDictionary>& actions) = 0;
};

} // namespace DrunVexa
