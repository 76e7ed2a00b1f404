// Annotations: notes, links, form fields and the like, each with all its values in one record.
#pragma once

#include "dom/domcollection.h"

#include <array>

namespace DIZ {

class IFileSpec;
class IDOMAnnotationMarkup;
class IDOMAnnotationPopup;

// The subtypes of PDF. Screen and 3D are read as unsupported ones.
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

class IDOMAnnotationBorder : public IEDLObject {
public:
    enum eStyle : int32_t { eSolid = 0, eDashed, eBeveled, eInset, eUnderline };
    struct Data : CClassParams {
        int32_t style = eSolid;
        double horizontalCornerRadius = 0;
        double verticalCornerRadius = 0;
        double width = 1;
        CEDLVector<double> dashes; // lengths of dashes and gaps
    };
    virtual const Data& getData() const = 0;
};

// Lengths are in 1/96 inch, places in the page's space. To change an annotation, change a copy of its record and give
// it to init, which refuses the record of another kind. No lock: one thread at a time changes an annotation.
class IDOMAnnotation : public IEDLObject {
public:
    struct Data : CClassParams {
        DOM_RECORD(Data);
        Rect rect;
        CEDLWString contents;
        CEDLWString name; // unique in its page
        CEDLWString modificationDate;
        uint32_t flags = 0; // those of PDF
        shared_ptr<IDOMColor> color;
        int32_t structParent = 0;
        CEDLString appearanceState;
        shared_ptr<IDOMAnnotationBorder> border; // a copied annotation has its own
    };
    virtual const Data& getData() const = 0;
    virtual eDOMAnnotationType getType() const = 0;
    virtual bool isMarkup() const { return false; }
};

// What an annotation is linked to. A copy starts without links. Reached by a cast from the annotation.
class CDOMAnnotationVault {
public:
    enum eReplyType : int32_t { eReply = 0, eGroup = 1 };

    CDOMAnnotationVault();
    virtual ~CDOMAnnotationVault();

    shared_ptr<DrunVexa::IPDFReference> pdfReference; // of the annotation itself, in its document
    shared_ptr<DrunVexa::IPDFReference> popupReference;
    shared_ptr<DrunVexa::IPDFReference> inReplyToReference;
    IDOMPageAnnotationManager* pageAnnotationManager = nullptr; // which holds the annotation, and clears this
    shared_ptr<IDOMAnnotationMarkup> inReplyTo;                 // never in a ring: they would keep each other alive
    shared_ptr<IDOMAnnotationPopup> popup;
    int32_t replyType = eReply;
    shared_ptr<IRCObject> associate;
};

// ---- Remarks of an author

class IDOMAnnotationMarkup : public IDOMAnnotation {
public:
    struct Data : IDOMAnnotation::Data {
        CEDLWString title; // the author
        double opacity = 1;
        CEDLWString richContents; // XHTML
        CEDLWString creationDate;
        CEDLWString subject;
        CEDLString intent;
        bool hasPopup = true;
    };
    // From the annotation's rectangle to the one that is drawn.
    struct CInsets {
        double left = 0, top = 0, right = 0, bottom = 0;
    };
    struct BorderEffect {
        bool cloudy = false;
        double intensity = 0;
    };
    const Data& getData() const override = 0;
    bool isMarkup() const override { return true; }
};

class IDOMAnnotationText : public IDOMAnnotationMarkup {
public:
    struct Data : IDOMAnnotationMarkup::Data {
        bool open = false;
        CEDLWString iconName;
        CEDLString state;
        CEDLString stateModel;
    };
    const Data& getData() const override = 0;
};

class IDOMAnnotationStamp : public IDOMAnnotationMarkup {
public:
    struct Data : IDOMAnnotationMarkup::Data {
        CEDLString iconName;
    };
    const Data& getData() const override = 0;
};

class IDOMAnnotationCaret : public IDOMAnnotationMarkup {
public:
    struct Data : IDOMAnnotationMarkup::Data {
        CInsets rectDifferences;
        bool symbol = false; // with a paragraph sign
    };
    const Data& getData() const override = 0;
};

// Squares and circles. Insets that leave nothing of the rectangle are errBadArguments.
class IDOMAnnotationShape : public IDOMAnnotationMarkup {
public:
    struct Data : IDOMAnnotationMarkup::Data {
        DOM_RECORD(Data);
        CInsets rectDifferences;
        shared_ptr<IDOMColor> interiorColor;
        BorderEffect borderEffect;
    };
    const Data& getData() const override = 0;
};

class IDOMAnnotationPoly : public IDOMAnnotationMarkup {
public:
    struct Data : IDOMAnnotationMarkup::Data {
        DOM_RECORD(Data);
        CEDLVector<Point> vertices;
        shared_ptr<IDOMColor> interiorColor;
        BorderEffect borderEffect;
    };
    const Data& getData() const override = 0;
};

class IDOMAnnotationPolygon : public IDOMAnnotationPoly {
public:
    struct Data : IDOMAnnotationPoly::Data {};
    const Data& getData() const override = 0;
};

class IDOMAnnotationPolyLine : public IDOMAnnotationPoly {
public:
    struct Data : IDOMAnnotationPoly::Data {
        CEDLString lineEndingStart; // names of PDF, such as "OpenArrow"
        CEDLString lineEndingEnd;
    };
    const Data& getData() const override = 0;
};

class IDOMAnnotationLine : public IDOMAnnotationMarkup {
public:
    enum eCaptionPositioning : uint32_t { eInline = 0, eTop = 1 };
    struct Data : IDOMAnnotationMarkup::Data {
        DOM_RECORD(Data);
        Point start, end;
        double leaderLineLength = 0;
        double leaderLineExtension = 0; // this and the next not negative
        double leaderLineOffset = 0;
        bool caption = false; // the contents stand on the line
        uint32_t captionPositioning = eInline;
        Point captionOffset;
        CEDLString lineEndingStart;
        CEDLString lineEndingEnd;
        shared_ptr<IDOMColor> interiorColor; // of the line endings
    };
    const Data& getData() const override = 0;
};

class IDOMAnnotationInk : public IDOMAnnotationMarkup {
public:
    struct Data : IDOMAnnotationMarkup::Data {
        DOM_RECORD(Data);
        BorderEffect borderEffect;
        shared_ptr<IDOMPathFigure> inkList; // a polyline for each stroke
    };
    const Data& getData() const override = 0;
};

// Four corners, in the order of PDF.
using CAnnotationQuad = std::array<Point, 4>;

class IDOMAnnotationTextMarkup : public IDOMAnnotationMarkup {
public:
    struct Data : IDOMAnnotationMarkup::Data {
        CEDLVector<CAnnotationQuad> quads;
    };
    const Data& getData() const override = 0;
};

class IDOMAnnotationRedaction : public IDOMAnnotationMarkup {
public:
    struct Data : IDOMAnnotationMarkup::Data {
        DOM_RECORD(Data);
        CEDLVector<CAnnotationQuad> quads;
        shared_ptr<IDOMColor> interiorColor; // DeviceRGB only
    };
    const Data& getData() const override = 0;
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
};

class IDOMAnnotationMarkupUnsupported : public IDOMAnnotationMarkup {
public:
    struct Data : IDOMAnnotationMarkup::Data {
        CEDLString subtypeName;
    };
    const Data& getData() const override = 0;
};

// ---- Others

// The window of a markup annotation's text.
class IDOMAnnotationPopup : public IDOMAnnotation {
public:
    struct Data : IDOMAnnotation::Data {
        Data() { rect = {0, 0, 180, 120}; }
        bool open = false;
    };
    const Data& getData() const override = 0;
};

// Looks of an area while it is pressed.
enum eAnnotationHighlight : uint32_t { eHighlightNone = 0, eHighlightInvert, eHighlightOutline, eHighlightPush };

class IDOMAnnotationLink : public IDOMAnnotation {
public:
    struct Data : IDOMAnnotation::Data {
        DOM_RECORD(Data);
        shared_ptr<IDOMTarget> target;
        uint32_t highlightMode = eHighlightInvert;
        CEDLVector<CAnnotationQuad> quads; // what is active of the rectangle; none: all
        shared_ptr<IRCObject> associatedObject;
    };
    const Data& getData() const override = 0;
};

// How a form field's widget looks.
class IDOMAnnotationWidgetAppearanceCharacteristics : public IEDLObject {
public:
    enum eState { eNormal = 0, eRollover, eDown, eStateCount };
    struct IconFit {
        int32_t scaleWhen = 0;            // always, for a larger icon, for a smaller one, never
        int32_t scaleType = 1;            // 0: to the box, 1: keeps its proportions
        double alignment[2] = {0.5, 0.5}; // shares of the space left over, at the left and below
        bool fitBounds = false;           // over the border, too
    };
    struct Data : CClassParams {
        DOM_RECORD(Data);
        int32_t rotation = 0; // degrees
        shared_ptr<IDOMColor> borderColor;
        shared_ptr<IDOMColor> backgroundColor;
        std::array<CEDLWString, eStateCount> captions;
        std::array<shared_ptr<IRCObject>, eStateCount> icons;
        int32_t textPosition = 0; // of the caption beside the icon, as in PDF
        IconFit iconFit;
    };
    virtual const Data& getData() const = 0;
};

class IDOMAnnotationWidget : public IDOMAnnotation {
public:
    enum eTrigger {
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
        uint32_t highlightMode = eHighlightInvert;
        std::array<shared_ptr<IDOMTarget>, eTriggerCount> triggerTargets;
        shared_ptr<IDOMAnnotationWidgetAppearanceCharacteristics> appearanceCharacteristics;
    };
    const Data& getData() const override = 0;
};

class IDOMAnnotationFileAttachment : public IDOMAnnotation {
public:
    struct Data : IDOMAnnotation::Data {
        DOM_RECORD(Data);
        CEDLWString iconName;
        shared_ptr<IFileSpec> fileSpec;
    };
    const Data& getData() const override = 0;
};

class IDOMAnnotationSound : public IDOMAnnotation {
public:
    enum eEncoding : uint32_t { eUnknown = 0, eRaw, eSigned, eMuLaw, eALaw };
    struct Data : IDOMAnnotation::Data {
        DOM_RECORD(Data);
        CEDLWString iconName;
        uint32_t encoding = eRaw;
        uint32_t samplingRate = 0;
        uint32_t channels = 1;
        uint32_t bitsPerSample = 8;
        shared_ptr<IDOMAudioFile> sound;
    };
    const Data& getData() const override = 0;
};

class IDOMAnnotationMovie : public IDOMAnnotation {
public:
    struct Data : IDOMAnnotation::Data {
        DOM_RECORD(Data);
        shared_ptr<IFileSpec> movie;
    };
    const Data& getData() const override = 0;
};

class IDOMAnnotationRichMedia : public IDOMAnnotation {
public:
    struct Data : IDOMAnnotation::Data {
        DOM_RECORD(Data);
        shared_ptr<IFileSpec> content; // the main file
    };
    const Data& getData() const override = 0;
};

class IDOMAnnotationPrinterMark : public IDOMAnnotation {
public:
    struct Data : IDOMAnnotation::Data {
        CEDLWString markName;
    };
    const Data& getData() const override = 0;
};

class IDOMAnnotationWatermark : public IDOMAnnotation {
public:
    struct Data : IDOMAnnotation::Data {
        bool fixedPrint = false; // the same size and place on every medium
        Matrix matrix;
        double horizontalOffset = 0; // shares of the page's size
        double verticalOffset = 0;
    };
    const Data& getData() const override = 0;
};

// Kept so that it isn't lost.
class IDOMAnnotationUnsupported : public IDOMAnnotation {
public:
    struct Data : IDOMAnnotation::Data {
        CEDLString subtypeName;
    };
    const Data& getData() const override = 0;
};

// ---- Those of a page

// In their order, kept in step with the page's PDF document when there is one.
class IDOMPageAnnotationManager : public IEDLObject {
public:
    virtual shared_ptr<IInputEnumRC<shared_ptr<IDOMAnnotation>>> getAnnotations() = 0;
    virtual uint32_t getAnnotationCount() const = 0;
    // The PDF document; null without one. Not kept alive.
    virtual CPDFMetadataStorage* getObjectStore() const = 0;
};

} // namespace DIZ
