// Annotations: notes, links, form fields and the like, each with all its values in one record.
#pragma once

#include "dom/domcollection.h"

#include <array>

namespace DIZ {

class CDOMAnnotationVault;
class IFileSpec;
class IDOMAnnotationAppearanceManager;
class IDOMAnnotationMarkup;
class IDOMAnnotationPopup;

// These are the annotation subtypes of PDF. Screen and 3D annotations are read as eAnnotationUnsupported.
enum eDOMAnnotationType : int32_t {
    eAnnotationText = 0,
    eAnnotationLink,
    eAnnotationFreeText,
    eAnnotationLine,
    eAnnotationSquare,
    eAnnotationCircle,
    eAnnotationPolygon,
    eAnnotationPolyLine,
    eAnnotationHighlight,
    eAnnotationUnderline,
    eAnnotationSquiggly,
    eAnnotationStrikeOut,
    eAnnotationStamp,
    eAnnotationCaret,
    eAnnotationInk,
    eAnnotationPopup,
    eAnnotationFileAttachment,
    eAnnotationRichMedia,
    eAnnotationSound,
    eAnnotationMovie,
    eAnnotationWidget,
    eAnnotationScreen,
    eAnnotationPrinterMark,
    eAnnotationTrapNet,
    eAnnotationWatermark,
    eAnnotation3D,
    eAnnotationRedaction,
    eAnnotationMarkupUnsupported,
    eAnnotationUnsupported,
};

// Gives the name of the PDF subtype. Returns false for the two unsupported kinds.
bool getAnnotationSubtypeName(eDOMAnnotationType type, CEDLString& name);

enum eDOMAppearanceKind : int32_t { eAppearanceNormal = 0, eAppearanceRollover, eAppearanceDown, eAppearanceKindCount };
inline constexpr eDOMAppearanceKind appearanceKinds[] = {eAppearanceNormal, eAppearanceRollover, eAppearanceDown};

// Gives "Normal", "Rollover" or "Down", and returns false for another kind.
bool getAppearanceStateName(eDOMAppearanceKind kind, CEDLString& name);

// The setters of a border don't notify its annotation. After a change, call the annotation's setBorder again.
class IDOMAnnotationBorder : public IEDLObject {
public:
    enum eStyle : int32_t { eSolid = 0, eDashed, eBeveled, eInset, eUnderline };
    struct Data : CClassParams {
        eStyle style = eSolid;
        double horizontalCornerRadius = 0;
        double verticalCornerRadius = 0;
        double width = 1;
        CEDLVector<double> dashes; // These are the lengths of dashes and gaps, in turn.
    };
    virtual const Data& getData() const = 0;

    eStyle getStyle() const { return getData().style; }
    void setStyle(eStyle style);
    double getHorizontalCornerRadius() const { return getData().horizontalCornerRadius; }
    void setHorizontalCornerRadius(double horizontalCornerRadius);
    double getVerticalCornerRadius() const { return getData().verticalCornerRadius; }
    void setVerticalCornerRadius(double verticalCornerRadius);
    double getWidth() const { return getData().width; }
    void setWidth(double width);
    const CEDLVector<double>& getDashes() const { return getData().dashes; }
    void setDashes(const CEDLVector<double>& dashes);

protected:
    virtual Data& getRecord() = 0;
};

// The base of all annotations. Lengths are in 1/96 inch, and positions are in the page's space.
//
// Setters throw errBadArguments for a value or index that is out of range, and report each change to the page's
// annotation manager. init reports nothing, and refuses the record of another kind. There is no lock: one thread at a
// time may change an annotation.
class IDOMAnnotation : public IEDLObject {
public:
    struct Data : CClassParams {
        DOM_RECORD(Data);
        Rect rect;
        CEDLWString contents;
        CEDLWString name; // The name is unique within the page.
        CEDLWString modificationDate;
        uint32_t flags = 0; // These are the annotation flags of PDF.
        shared_ptr<IDOMColor> color;
        int32_t structParent = 0;
        CEDLString appearanceState;
        shared_ptr<IDOMAnnotationBorder> border; // A cloned annotation has a border of its own.
    };
    virtual const Data& getData() const = 0;
    virtual eDOMAnnotationType getType() const = 0;
    virtual bool isMarkup() const { return false; }

    const Rect& getRect() const { return getData().rect; }
    void setRect(const Rect& rect);
    const CEDLWString& getContents() const { return getData().contents; }
    void setContents(const CEDLWString& contents);
    const CEDLWString& getName() const { return getData().name; }
    void setName(const CEDLWString& name);
    const CEDLWString& getModificationDate() const { return getData().modificationDate; }
    void setModificationDate(const CEDLWString& modificationDate);
    uint32_t getFlags() const { return getData().flags; }
    void setFlags(uint32_t flags);
    const shared_ptr<IDOMColor>& getColor() const { return getData().color; }
    void setColor(const shared_ptr<IDOMColor>& color);
    int32_t getStructParent() const { return getData().structParent; }
    void setStructParent(int32_t structParent);
    const CEDLString& getAppearanceState() const { return getData().appearanceState; }
    void setAppearanceState(const CEDLString& appearanceState);
    const shared_ptr<IDOMAnnotationBorder>& getBorder() const { return getData().border; }
    void setBorder(const shared_ptr<IDOMAnnotationBorder>& border);

    // The manager is made by the first call.
    virtual shared_ptr<IDOMAnnotationAppearanceManager> getAppearanceManager() = 0;
    // Returns the appearance of the kind for the state; an empty state stands for the current one. If there is none, it
    // tries the state "0" and then an appearance without a state, and finally returns null.
    virtual shared_ptr<IDOMAnnotationAppearance> getAppearance(eDOMAppearanceKind kind,
                                                               const CEDLString& state = {}) = 0;
    // Replaces all appearances of a note, highlight, underline or strike-out by one that is drawn from its values. It
    // does nothing unless the annotation is on a page of a PDF document.
    void generateAppearanceStreams();

    virtual CDOMAnnotationVault& getVault() = 0;
    shared_ptr<IDOMPageAnnotationManager> getPageAnnotationManager(); // Returns null if it is on no page.
    virtual IEDLClassFactory* getClassFactory() const = 0;
    // Updates the annotation's dictionary in the PDF document, if it has one.
    virtual void notifyChanged();

protected:
    virtual Data& getRecord() = 0;
    template<class Record, class T> void change(T Record::*field, const T& value) {
        static_cast<Record&>(getRecord()).*field = value;
        notifyChanged();
    }
};

// The vault holds an annotation's links to other objects. A clone starts without any, and changes here aren't reported.
class CDOMAnnotationVault {
public:
    enum eReplyType : int32_t { eReply = 0, eGroup = 1 };

    CDOMAnnotationVault();
    virtual ~CDOMAnnotationVault();

    shared_ptr<DrunVexa::IPDFReference> pdfReference; // This names the annotation itself in its PDF document.
    shared_ptr<DrunVexa::IPDFReference> popupReference;
    shared_ptr<DrunVexa::IPDFReference> inReplyToReference;
    // The manager that holds the annotation sets and clears this.
    IDOMPageAnnotationManager* pageAnnotationManager = nullptr;
    // Replies never form a cycle, which would keep them alive for ever.
    shared_ptr<IDOMAnnotationMarkup> inReplyTo;
    shared_ptr<IDOMAnnotationPopup> popup;
    eReplyType replyType = eReply;
    shared_ptr<IRCObject> associate; // An object of the caller's, which the SDK only keeps.
};

// ---- Markup annotations: the remarks of an author

class IDOMAnnotationMarkup : public IDOMAnnotation {
public:
    struct Data : IDOMAnnotation::Data {
        CEDLWString title; // By convention the title is the author's name.
        double opacity = 1;
        CEDLWString richContents; // The rich text is XHTML.
        CEDLWString creationDate;
        CEDLWString subject;
        CEDLString intent;
        bool hasPopup = true;
    };
    // The insets lead from the annotation's rectangle to the one that is drawn.
    struct CInsets {
        double left = 0, top = 0, right = 0, bottom = 0;
        bool fitInto(const Rect& rect) const { return left + right <= rect.width && top + bottom <= rect.height; }
    };
    struct BorderEffect {
        bool cloudy = false;
        double intensity = 0;
    };
    const Data& getData() const override = 0;
    bool isMarkup() const override { return true; }

    const CEDLWString& getTitle() const { return getData().title; }
    void setTitle(const CEDLWString& title);
    double getOpacity() const { return getData().opacity; }
    void setOpacity(double opacity);
    const CEDLWString& getRichContents() const { return getData().richContents; }
    void setRichContents(const CEDLWString& richContents);
    const CEDLWString& getCreationDate() const { return getData().creationDate; }
    void setCreationDate(const CEDLWString& creationDate);
    const CEDLWString& getSubject() const { return getData().subject; }
    void setSubject(const CEDLWString& subject);
    const CEDLString& getIntent() const { return getData().intent; }
    void setIntent(const CEDLString& intent);
    bool hasPopup() const { return getData().hasPopup; }
    void setHasPopup(bool hasPopup);
    // The popup is made by the first call. Returns null unless hasPopup is true.
    shared_ptr<IDOMAnnotationPopup> getPopup();

    CDOMAnnotationVault::eReplyType getReplyType();
    shared_ptr<IDOMAnnotationMarkup> getInReplyTo();
    // Makes this annotation a reply to the other one. A link that would close a cycle isn't made, and false is
    // returned. The result is also false, though the link is made, if the annotation is on no page or the PDF couldn't
    // be updated.
    bool setInReplyTo(const shared_ptr<IDOMAnnotationMarkup>& other, CDOMAnnotationVault::eReplyType replyType);
};

// A text annotation is a sticky note.
class IDOMAnnotationText : public IDOMAnnotationMarkup {
public:
    struct Data : IDOMAnnotationMarkup::Data {
        bool open = false;
        CEDLWString iconName;
        CEDLString state;
        CEDLString stateModel;
    };
    const Data& getData() const override = 0;

    bool getOpen() const { return getData().open; }
    void setOpen(bool open);
    const CEDLWString& getIconName() const { return getData().iconName; }
    void setIconName(const CEDLWString& iconName);
    const CEDLString& getState() const { return getData().state; }
    void setState(const CEDLString& state);
    const CEDLString& getStateModel() const { return getData().stateModel; }
    void setStateModel(const CEDLString& stateModel);
};

class IDOMAnnotationStamp : public IDOMAnnotationMarkup {
public:
    struct Data : IDOMAnnotationMarkup::Data {
        CEDLString iconName;
    };
    const Data& getData() const override = 0;

    const CEDLString& getIconName() const { return getData().iconName; }
    void setIconName(const CEDLString& iconName);
};

class IDOMAnnotationCaret : public IDOMAnnotationMarkup {
public:
    struct Data : IDOMAnnotationMarkup::Data {
        CInsets rectDifferences;
        bool symbol = false; // If true, a paragraph sign is drawn with the caret.
    };
    const Data& getData() const override = 0;

    const CInsets& getRectDifferences() const { return getData().rectDifferences; }
    bool getSymbol() const { return getData().symbol; }
};

// The base of square and circle annotations, which use its record. Insets that exceed the rectangle throw
// errBadArguments.
class IDOMAnnotationShape : public IDOMAnnotationMarkup {
public:
    struct Data : IDOMAnnotationMarkup::Data {
        DOM_RECORD(Data);
        CInsets rectDifferences;
        shared_ptr<IDOMColor> interiorColor;
        BorderEffect borderEffect;
    };
    const Data& getData() const override = 0;

    const CInsets& getRectDifferences() const { return getData().rectDifferences; }
    void setRectDifferences(const CInsets& rectDifferences);
    const shared_ptr<IDOMColor>& getInteriorColor() const { return getData().interiorColor; }
    void setInteriorColor(const shared_ptr<IDOMColor>& interiorColor);
    const BorderEffect& getBorderEffect() const { return getData().borderEffect; }
    void setBorderEffect(const BorderEffect& borderEffect);
};

class IDOMAnnotationSquare : public IDOMAnnotationShape {};
class IDOMAnnotationCircle : public IDOMAnnotationShape {};

class IDOMAnnotationPoly : public IDOMAnnotationMarkup {
public:
    struct Data : IDOMAnnotationMarkup::Data {
        DOM_RECORD(Data);
        CEDLVector<Point> vertices;
        shared_ptr<IDOMColor> interiorColor;
        BorderEffect borderEffect;
    };
    const Data& getData() const override = 0;

    const CEDLVector<Point>& getVertices() const { return getData().vertices; }
    const shared_ptr<IDOMColor>& getInteriorColor() const { return getData().interiorColor; }
    const BorderEffect& getBorderEffect() const { return getData().borderEffect; }
};

class IDOMAnnotationPolygon : public IDOMAnnotationPoly {
public:
    struct Data : IDOMAnnotationPoly::Data {};
    const Data& getData() const override = 0;
};

class IDOMAnnotationPolyLine : public IDOMAnnotationPoly {
public:
    struct Data : IDOMAnnotationPoly::Data {
        CEDLString lineEndingStart; // The endings have their PDF names, such as "OpenArrow".
        CEDLString lineEndingEnd;
    };
    const Data& getData() const override = 0;

    const CEDLString& getLineEndingStart() const { return getData().lineEndingStart; }
    const CEDLString& getLineEndingEnd() const { return getData().lineEndingEnd; }
};

class IDOMAnnotationLine : public IDOMAnnotationMarkup {
public:
    enum eCaptionPositioning : uint32_t { eInline = 0, eTop = 1 };
    struct Data : IDOMAnnotationMarkup::Data {
        DOM_RECORD(Data);
        Point start, end;
        double leaderLineLength = 0;
        double leaderLineExtension = 0; // Neither the extension nor the offset may be negative.
        double leaderLineOffset = 0;
        bool caption = false; // If true, the contents are shown as a caption on the line.
        eCaptionPositioning captionPositioning = eInline;
        Point captionOffset;
        CEDLString lineEndingStart;
        CEDLString lineEndingEnd;
        shared_ptr<IDOMColor> interiorColor; // This colour fills the line endings.
    };
    const Data& getData() const override = 0;

    double getLeaderLineLength() const { return getData().leaderLineLength; }
    double getLeaderLineExtension() const { return getData().leaderLineExtension; }
    double getLeaderLineOffset() const { return getData().leaderLineOffset; }
    bool getCaption() const { return getData().caption; }
    eCaptionPositioning getCaptionPositioning() const { return getData().captionPositioning; }
    const Point& getCaptionOffset() const { return getData().captionOffset; }
    const CEDLString& getLineEndingStart() const { return getData().lineEndingStart; }
    const CEDLString& getLineEndingEnd() const { return getData().lineEndingEnd; }
    const shared_ptr<IDOMColor>& getInteriorColor() const { return getData().interiorColor; }
    std::array<Point, 2> getLine() const { return {getData().start, getData().end}; }
};

class IDOMAnnotationInk : public IDOMAnnotationMarkup {
public:
    struct Data : IDOMAnnotationMarkup::Data {
        DOM_RECORD(Data);
        BorderEffect borderEffect;
        shared_ptr<IDOMPathFigure> inkList; // The figure has one polyline segment for each stroke.
    };
    const Data& getData() const override = 0;

    const shared_ptr<IDOMPathFigure>& getInkList() const { return getData().inkList; }
    void setInkList(const shared_ptr<IDOMPathFigure>& inkList);
    const BorderEffect& getBorderEffect() const { return getData().borderEffect; }
    void setBorderEffect(const BorderEffect& borderEffect);
};

// A quadrilateral has its four corners in the order of PDF's /QuadPoints.
using CAnnotationQuad = std::array<Point, 4>;

// The base of highlight, underline, squiggly and strike-out annotations, which use its record.
class IDOMAnnotationTextMarkup : public IDOMAnnotationMarkup {
public:
    struct Data : IDOMAnnotationMarkup::Data {
        CEDLVector<CAnnotationQuad> quads;
    };
    const Data& getData() const override = 0;

    const CEDLVector<CAnnotationQuad>& getQuads() const { return getData().quads; }
    void setQuads(const CEDLVector<CAnnotationQuad>& quads);
};

class IDOMAnnotationHighlight : public IDOMAnnotationTextMarkup {};
class IDOMAnnotationUnderline : public IDOMAnnotationTextMarkup {};
class IDOMAnnotationSquiggly : public IDOMAnnotationTextMarkup {};
class IDOMAnnotationStrikeOut : public IDOMAnnotationTextMarkup {};

class IDOMAnnotationRedaction : public IDOMAnnotationMarkup {
public:
    struct Data : IDOMAnnotationMarkup::Data {
        DOM_RECORD(Data);
        CEDLVector<CAnnotationQuad> quads;
        shared_ptr<IDOMColor> interiorColor; // The colour must be in DeviceRGB.
    };
    const Data& getData() const override = 0;

    const CEDLVector<CAnnotationQuad>& getQuads() const { return getData().quads; }
    const shared_ptr<IDOMColor>& getInteriorColor() const { return getData().interiorColor; }
};

class IDOMAnnotationFreeText : public IDOMAnnotationMarkup {
public:
    struct Data : IDOMAnnotationMarkup::Data {
        CInsets rectDifferences;
        CEDLVector<Point> calloutPoints;
        CEDLWString defaultAppearance;
        CEDLWString defaultStyle;
        BorderEffect borderEffect;
    };
    const Data& getData() const override = 0;

    const CInsets& getRectDifferences() const { return getData().rectDifferences; }
    const CEDLVector<Point>& getCalloutPoints() const { return getData().calloutPoints; }
    const CEDLWString& getDefaultAppearance() const { return getData().defaultAppearance; }
    void setDefaultAppearance(const CEDLWString& defaultAppearance);
    const CEDLWString& getDefaultStyle() const { return getData().defaultStyle; }
    void setDefaultStyle(const CEDLWString& defaultStyle);
    const BorderEffect& getBorderEffect() const { return getData().borderEffect; }
    void setBorderEffect(const BorderEffect& borderEffect);
};

class IDOMAnnotationMarkupUnsupported : public IDOMAnnotationMarkup {
public:
    struct Data : IDOMAnnotationMarkup::Data {
        CEDLString subtypeName;
    };
    const Data& getData() const override = 0;

    const CEDLString& getSubtypeName() const { return getData().subtypeName; }
};

// ---- Annotations that aren't markup

// A popup is the window that shows a markup annotation's text.
class IDOMAnnotationPopup : public IDOMAnnotation {
public:
    struct Data : IDOMAnnotation::Data {
        Data() { rect = {0, 0, 180, 120}; }
        bool open = false;
    };
    const Data& getData() const override = 0;

    bool getOpen() const { return getData().open; }
    void setOpen(bool open);
    // The popup doesn't keep its parent alive. Returns null if it has none, or if that has been destroyed.
    IDOMAnnotationMarkup* getParent() const { return m_parent; }
    void setParent(IDOMAnnotationMarkup* parent) { m_parent = parent; }
    // A popup isn't in any page's list, so it reaches the PDF document through its parent.
    void notifyChanged() override;

private:
    IDOMAnnotationMarkup* m_parent = nullptr;
};

// The highlight mode tells how an area looks while the mouse button is pressed in it.
enum eHighlightMode : uint32_t { eHighlightNone = 0, eHighlightInvert, eHighlightOutline, eHighlightPush };

class IDOMAnnotationLink : public IDOMAnnotation {
public:
    struct Data : IDOMAnnotation::Data {
        DOM_RECORD(Data);
        shared_ptr<IDOMTarget> target;
        eHighlightMode highlightMode = eHighlightInvert;
        // These are the active parts of the rectangle. If there are none, all of it is active.
        CEDLVector<CAnnotationQuad> quads;
        shared_ptr<IRCObject> associatedObject; // An object of the caller's, which the SDK only keeps.
    };
    const Data& getData() const override = 0;

    const shared_ptr<IDOMTarget>& getTarget() const { return getData().target; }
    void setTarget(const shared_ptr<IDOMTarget>& target);
    eHighlightMode getHighlightMode() const { return getData().highlightMode; }
    void setHighlightMode(eHighlightMode highlightMode);
    const CEDLVector<CAnnotationQuad>& getQuads() const { return getData().quads; }
    void setQuads(const CEDLVector<CAnnotationQuad>& quads);
    const shared_ptr<IRCObject>& getAssociatedObject() const { return getData().associatedObject; }
    void setAssociatedObject(const shared_ptr<IRCObject>& associatedObject);
};

// Describes how a form field's widget looks. Its setters don't notify the widget: after a change, call the widget's
// setAppearanceCharacteristics again.
class IDOMAnnotationWidgetAppearanceCharacteristics : public IEDLObject {
public:
    enum eState : uint32_t { eNormal = 0, eRollover, eDown, eStateCount };
    struct IconFit {
        // The icon is scaled always (0), if it is too large (1), if it is too small (2) or never (3).
        int32_t scaleWhen = 0;
        int32_t scaleType = 1; // 0 stretches the icon to the box, and 1 keeps its proportions.
        // These are the fractions of the spare space that go to the left of the icon and below it.
        double alignment[2] = {0.5, 0.5};
        bool fitBounds = false; // If true, the icon may also cover the border.
    };
    struct Data : CClassParams {
        DOM_RECORD(Data);
        int32_t rotation = 0; // The rotation is in degrees.
        shared_ptr<IDOMColor> borderColor;
        shared_ptr<IDOMColor> backgroundColor;
        std::array<CEDLWString, eStateCount> captions;
        std::array<shared_ptr<IRCObject>, eStateCount> icons;
        int32_t textPosition = 0; // This places the caption relative to the icon, as /TP does in PDF.
        IconFit iconFit;
    };
    virtual const Data& getData() const = 0;

    int32_t getRotation() const { return getData().rotation; }
    void setRotation(int32_t rotation);
    const shared_ptr<IDOMColor>& getBorderColor() const { return getData().borderColor; }
    void setBorderColor(const shared_ptr<IDOMColor>& borderColor);
    const shared_ptr<IDOMColor>& getBackgroundColor() const { return getData().backgroundColor; }
    void setBackgroundColor(const shared_ptr<IDOMColor>& backgroundColor);
    const IconFit& getIconFit() const { return getData().iconFit; }
    void setIconFit(const IconFit& iconFit);
    const CEDLWString& getCaption(eState state) const;
    void setCaption(eState state, const CEDLWString& caption);
    const shared_ptr<IRCObject>& getIcon(eState state) const;
    void setIcon(eState state, const shared_ptr<IRCObject>& icon);

protected:
    virtual Data& getRecord() = 0;
};

class IDOMAnnotationWidget : public IDOMAnnotation {
public:
    enum eTrigger : uint32_t {
        ePointerEnters = 0,
        ePointerExits,
        eButtonPressed,
        eButtonReleased,
        eFocusGained,
        eFocusLost,
        ePageOpened,
        ePageClosed,
        ePageVisible,
        ePageInvisible,
        eTriggerCount
    };
    struct Data : IDOMAnnotation::Data {
        DOM_RECORD(Data);
        shared_ptr<IDOMTarget> target;
        eHighlightMode highlightMode = eHighlightInvert;
        std::array<shared_ptr<IDOMTarget>, eTriggerCount> triggerTargets;
        shared_ptr<IDOMAnnotationWidgetAppearanceCharacteristics> appearanceCharacteristics;
    };
    const Data& getData() const override = 0;

    const shared_ptr<IDOMTarget>& getTarget() const { return getData().target; }
    void setTarget(const shared_ptr<IDOMTarget>& target);
    eHighlightMode getHighlightMode() const { return getData().highlightMode; }
    void setHighlightMode(eHighlightMode highlightMode);
    const shared_ptr<IDOMAnnotationWidgetAppearanceCharacteristics>& getAppearanceCharacteristics() const {
        return getData().appearanceCharacteristics;
    }
    void setAppearanceCharacteristics(
        const shared_ptr<IDOMAnnotationWidgetAppearanceCharacteristics>& appearanceCharacteristics);
    const shared_ptr<IDOMTarget>& getTriggerTarget(eTrigger trigger) const;
    void setTriggerTarget(eTrigger trigger, const shared_ptr<IDOMTarget>& target);
};

class IDOMAnnotationFileAttachment : public IDOMAnnotation {
public:
    struct Data : IDOMAnnotation::Data {
        DOM_RECORD(Data);
        CEDLWString iconName;
        shared_ptr<IFileSpec> fileSpec;
    };
    const Data& getData() const override = 0;

    const CEDLWString& getIconName() const { return getData().iconName; }
    void setIconName(const CEDLWString& iconName);
    const shared_ptr<IFileSpec>& getFileSpec() const { return getData().fileSpec; }
    void setFileSpec(const shared_ptr<IFileSpec>& fileSpec);
};

class IDOMAnnotationSound : public IDOMAnnotation {
public:
    enum eEncoding : uint32_t { eUnknown = 0, eRaw, eSigned, eMuLaw, eALaw };
    struct Data : IDOMAnnotation::Data {
        DOM_RECORD(Data);
        CEDLWString iconName;
        eEncoding encoding = eRaw;
        uint32_t samplingRate = 0;
        uint32_t channels = 1;
        uint32_t bitsPerSample = 8;
        shared_ptr<IDOMAudioFile> sound;
    };
    const Data& getData() const override = 0;

    const CEDLWString& getIconName() const { return getData().iconName; }
    void setIconName(const CEDLWString& iconName);
    eEncoding getEncoding() const { return getData().encoding; }
    void setEncoding(eEncoding encoding);
    uint32_t getSamplingRate() const { return getData().samplingRate; }
    void setSamplingRate(uint32_t samplingRate);
    uint32_t getChannels() const { return getData().channels; }
    void setChannels(uint32_t channels);
    uint32_t getBitsPerSample() const { return getData().bitsPerSample; }
    void setBitsPerSample(uint32_t bitsPerSample);
    const shared_ptr<IDOMAudioFile>& getSound() const { return getData().sound; }
    void setSound(const shared_ptr<IDOMAudioFile>& sound);
};

class IDOMAnnotationMovie : public IDOMAnnotation {
public:
    struct Data : IDOMAnnotation::Data {
        DOM_RECORD(Data);
        shared_ptr<IFileSpec> movie;
    };
    const Data& getData() const override = 0;

    const shared_ptr<IFileSpec>& getMovie() const { return getData().movie; }
    void setMovie(const shared_ptr<IFileSpec>& movie);
};

class IDOMAnnotationRichMedia : public IDOMAnnotation {
public:
    struct Data : IDOMAnnotation::Data {
        DOM_RECORD(Data);
        shared_ptr<IFileSpec> content; // This is the main file of the content.
    };
    const Data& getData() const override = 0;

    const shared_ptr<IFileSpec>& getContent() const { return getData().content; }
    void setContent(const shared_ptr<IFileSpec>& content);
};

class IDOMAnnotationPrinterMark : public IDOMAnnotation {
public:
    struct Data : IDOMAnnotation::Data {
        CEDLWString markName;
    };
    const Data& getData() const override = 0;

    const CEDLWString& getMarkName() const { return getData().markName; }
    void setMarkName(const CEDLWString& markName);
};

// A trap-net annotation holds the marks of trapping, and has no values of its own.
class IDOMAnnotationTrapNet : public IDOMAnnotation {};

class IDOMAnnotationWatermark : public IDOMAnnotation {
public:
    struct Data : IDOMAnnotation::Data {
        bool fixedPrint = false; // If true, it has the same size and position on every medium.
        Matrix matrix;
        double horizontalOffset = 0; // The offsets are fractions of the page's size.
        double verticalOffset = 0;
    };
    const Data& getData() const override = 0;

    bool getFixedPrint() const { return getData().fixedPrint; }
    void setFixedPrint(bool fixedPrint);
    const Matrix& getMatrix() const { return getData().matrix; }
    void setMatrix(const Matrix& matrix);
    double getHorizontalOffset() const { return getData().horizontalOffset; }
    void setHorizontalOffset(double horizontalOffset);
    double getVerticalOffset() const { return getData().verticalOffset; }
    void setVerticalOffset(double verticalOffset);
};

// An annotation of a subtype that has no class of its own is kept as this, so that it isn't lost.
class IDOMAnnotationUnsupported : public IDOMAnnotation {
public:
    struct Data : IDOMAnnotation::Data {
        CEDLString subtypeName;
    };
    const Data& getData() const override = 0;

    const CEDLString& getSubtypeName() const { return getData().subtypeName; }
};

// ---- The appearances of an annotation

struct DOMAnnotationStateAppearance {
    shared_ptr<IDOMAnnotationAppearance> appearance;
    CEDLString state; // The state is empty if the annotation has no states.

    DOMAnnotationStateAppearance();
    DOMAnnotationStateAppearance(const shared_ptr<IDOMAnnotationAppearance>& appearance, const CEDLString& state);
    DOMAnnotationStateAppearance(const DOMAnnotationStateAppearance&);
    DOMAnnotationStateAppearance& operator=(const DOMAnnotationStateAppearance&);
    ~DOMAnnotationStateAppearance();
};

// The manager has one list for each eDOMAppearanceKind. Operations on any other kind fail or do nothing.
class IDOMAnnotationAppearanceManager : public IEDLObject {
public:
    virtual shared_ptr<IInputEnumRC<DOMAnnotationStateAppearance>> getAppearances(eDOMAppearanceKind kind) = 0;
    virtual uint32_t getAppearanceCount(eDOMAppearanceKind kind) const = 0;
    virtual void clearAppearances(eDOMAppearanceKind kind) = 0;
    // An appearance without an object number gets one from the PDF document of the annotation's page. Returns false if
    // it needs one and there is no such document.
    virtual bool addAppearance(eDOMAppearanceKind kind, const DOMAnnotationStateAppearance& element) = 0;
    virtual bool removeAppearance(eDOMAppearanceKind kind, const DOMAnnotationStateAppearance& element) = 0;
    // The owning annotation calls this. It isn't kept alive, and clears the link when it is destroyed.
    virtual void setOwner(IDOMAnnotation* owner) = 0;
};

// ---- The annotations of a page

// Holds a page's annotations in order, and keeps the page's PDF document in step if there is one. Popups aren't listed,
// because they belong to their markup annotations. An annotation can be on one page at a time. There is no lock.
class IDOMPageAnnotationManager : public IEDLObject {
public:
    using Annotation = shared_ptr<IDOMAnnotation>;
    using Markup = shared_ptr<IDOMAnnotationMarkup>;

    virtual shared_ptr<IInputEnumRC<Annotation>> getAnnotations() = 0;
    virtual uint32_t getAnnotationCount() const = 0;
    virtual void clearAnnotations() = 0; // This leaves the PDF document as it is.
    // Takes over another list, whose annotations must be on no other page. This, too, leaves the PDF document as it is.
    virtual void setAnnotationList(const shared_ptr<IEDLCollection<Annotation>>& annotations) = 0;
    bool appendAnnotation(const Annotation& annotation) { return insertAnnotation(nullptr, annotation); }
    // Inserts the annotation in front of another one of this page, or at the end if `before` is null.
    virtual bool insertAnnotation(const Annotation& before, const Annotation& annotation) = 0;
    // Replies to the annotation stay on the page, as annotations in their own right.
    virtual bool removeAnnotation(const Annotation& annotation) = 0;
    // Unlinks all replies to the target. Returns true if there were any.
    virtual bool detachReplies(const Annotation& target) = 0;

    // The annotations call these three themselves. They also return true if there is no PDF document to update.
    virtual bool annotationChanged(const Annotation& annotation) = 0;
    virtual bool addInReplyTo(const Annotation& annotation, const Markup& other,
                              CDOMAnnotationVault::eReplyType replyType) = 0;
    virtual bool removeInReplyTo(const Markup& annotation) = 0;

    // The store is the PDF document, or null. It isn't kept alive, and clears this link when it is destroyed.
    virtual CPDFMetadataStorage* getObjectStore() const = 0;
    virtual void setObjectStore(CPDFMetadataStorage* storage) = 0;
    virtual shared_ptr<DrunVexa::IPDFReference> getPageObject() const = 0;
    virtual void setPageObject(const shared_ptr<DrunVexa::IPDFReference>& page) = 0;
};

} // namespace DIZ
