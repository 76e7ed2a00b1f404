// What every header of the page model shares: type codes, the record macros and the names of all its interfaces.
#pragma once

#include "controller/edlobject.h"
#include "controller/text/edlstring.h"
#include "controller/values/edlvector.h"
#include "controller/values/geometry.h"

// Declares the constructors, assignments and destructor of a parameter record. Its shared_ptr members may then point to
// types that are only declared, because the definitions are compiled once, in the interface's source file:
//     DOM_RECORD_BODY(IDOMGroup::Data, Data);
#define DOM_RECORD(Record)                                                                                             \
    Record();                                                                                                          \
    Record(const Record&);                                                                                             \
    Record(Record&&) noexcept;                                                                                         \
    Record& operator=(const Record&);                                                                                  \
    Record& operator=(Record&&) noexcept;                                                                              \
    ~Record() override

#define DOM_RECORD_BODY(Type, Record)                                                                                  \
    Type::Record() = default;                                                                                          \
    DOM_RECORD_COPIES(Type, Record)
// Use this instead of DOM_RECORD_BODY for a record whose default constructor is written by hand.
#define DOM_RECORD_COPIES(Type, Record)                                                                                \
    Type::Record(const Type&) = default;                                                                               \
    Type::Record(Type&&) noexcept = default;                                                                           \
    Type& Type::operator=(const Type&) = default;                                                                      \
    Type& Type::operator=(Type&&) noexcept = default;                                                                  \
    Type::~Record() = default

namespace DIZ {

// A DOMid identifies an object that others refer to. No value is used twice in a process, and 0 means "no object".
using DOMid = uint64_t;

// A rectangle is empty if its width or height is negative. One of size 0 is a point, and not empty.
constexpr Rect emptyRect{0, 0, -1, -1};

// Grows the rectangle until it holds the other one too. An empty rectangle adds nothing.
inline void uniteRect(Rect& rect, const Rect& other) {
    if (rect.isEmpty()) {
        rect = other;
    } else if (!other.isEmpty()) {
        double right = std::max(rect.x + rect.width, other.x + other.width);
        double bottom = std::max(rect.y + rect.height, other.y + other.height);
        rect.x = std::min(rect.x, other.x);
        rect.y = std::min(rect.y, other.y);
        rect.width = right - rect.x;
        rect.height = bottom - rect.y;
    }
}

// Shrinks the rectangle to its intersection with the other one. The result is empty if either is.
inline void intersectRect(Rect& rect, const Rect& other) {
    if (rect.isEmpty() || other.isEmpty()) {
        rect.width = rect.height = -1;
        return;
    }
    double right = std::min(rect.x + rect.width, other.x + other.width);
    double bottom = std::min(rect.y + rect.height, other.y + other.height);
    rect.x = std::max(rect.x, other.x);
    rect.y = std::max(rect.y, other.y);
    rect.width = right - rect.x;
    rect.height = bottom - rect.y;
}

// A box given by its lower left and upper right corners, as in PDF patterns and shadings. The corners may be swapped.
struct CDOMBox {
    double llx = 0, lly = 0, urx = 0, ury = 0;
    bool operator==(const CDOMBox&) const = default;
    Rect toRect() const {
        return {std::min(llx, urx), std::min(lly, ury), std::max(llx, urx) - std::min(llx, urx),
                std::max(lly, ury) - std::min(lly, ury)};
    }
};

using CDOMIntRect = RectTmpl<int32_t>;

enum eDOMNodeType : int32_t {
    eNodeContentRoot = 0,
    eNodeDocumentSequence = 1,
    eNodeDocument = 2,
    eNodeFixedDocument = 3,
    eNodeFixedPage = 5,
    eNodeGroup = 6,
    eNodeCharPathGroup = 7,
    eNodeTransparencyGroup = 8,
    eNodeCanvas = 9,
    eNodeGlyphs = 10,
    eNodeGlyph = 11,
    eNodePath = 12,
    eNodeRef = 13,
    eNodeJobTkContent = 14,
    eNodeJobTkNode = 15,
    eNodeJobTkValue = 16,
    eNodeJobTkGenericNode = 17,
    eNodeJobTkGenericCharacterData = 18,
    eNodeVisualRoot = 19,
    eNodeOutline = 20, // Outlines and their entries report this code and the next, though they aren't nodes.
    eNodeOutlineEntry = 21,
    eNodeAnnotationAppearance = 22,
    eNodeForm = 23,
    eNodeFormInstance = 24,
    eNodeFragment = 25,
    eNodeTile = 26,
};

// These are the blend modes of PDF. Setters throw errBadArguments for a value above the last one.
enum eBlendMode : int32_t {
    eBlendNormal = 1,
    eBlendMultiply,
    eBlendScreen,
    eBlendOverlay,
    eBlendSoftLight,
    eBlendHardLight,
    eBlendColorDodge,
    eBlendColorBurn,
    eBlendDarken,
    eBlendLighten,
    eBlendDifference,
    eBlendExclusion,
    eBlendHue,
    eBlendSaturation,
    eBlendColor,
    eBlendLuminosity,
};

enum eRenderingIntent : int32_t {
    eIntentNone = -1, // The node has no rendering intent of its own.
    eIntentPerceptual = 0,
    eIntentRelativeColorimetric,
    eIntentSaturation,
    eIntentAbsoluteColorimetric,
};

enum eBlackPointCompensation : int32_t {
    eBPCNone = -1, // The node has no setting of its own.
    eBPCDefault = 0,
    eBPCOn,
    eBPCOff,
};

enum eFillRule : int32_t { eFillEvenOdd = 0, eFillNonZero = 1 };

enum eLineJoin : int32_t { eJoinMiter = 0, eJoinBevel, eJoinRound };
enum eLineCap : int32_t { eCapFlat = 0, eCapSquare, eCapRound, eCapTriangle };

// The miter style decides about a miter join that exceeds the limit: XPS clips it at the limit, PDF and PostScript
// bevel it.
enum eMiterStyle : uint32_t { eMiterClipped = 0, eMiterBeveled = 1 };

enum eEdgeMode : uint32_t { eEdgeNormal = 0, eEdgeAliased = 1 };

enum eBrushType : int32_t {
    eSolidColorBrush = 0,
    eLinearGradientBrush,
    eRadialGradientBrush,
    eImageBrush,
    eMaskedBrush,
    eVisualBrush,
    eSoftMaskBrush,
    eTilingPatternBrush,
    eShadingPatternType1Brush,
    eShadingPatternType2Brush,
    eShadingPatternType3Brush,
    eShadingPatternType4567Brush,
    eNullBrush,
};

enum eTileMode : int32_t { eTileNone = 0, eTileTile, eTileFlipX, eTileFlipY, eTileFlipXY };

enum eColorSpaceType : int32_t {
    eColorSpaceDeviceRGB = 0,
    eColorSpaceDeviceGray,
    eColorSpaceDeviceCMYK,
    eColorSpacesRGB,
    eColorSpacesGray,
    eColorSpacescRGB,
    eColorSpaceICCBased,
    eColorSpaceIndexed,
    eColorSpaceDeviceN,
    eColorSpaceLAB,
    eColorSpaceDeviceCMY,
};

enum eFunctionType : int32_t {
    eFunctionSampled = 0,
    eFunctionExponential,
    eFunctionStitching,
    eFunctionGrouping,
    eFunctionPostScriptCalculator,
};

// The image type tells how an image's data is compressed. For a PDF image it is that of its last filter.
enum eDOMImageType : int32_t {
    eImageNone = 0,
    eImageJPEG,
    eImageJBIG2,
    eImageJPX,
    eImagePNG,
    eImageCCITT,
    eImageFlate,
    eImageLZW,
    eImageRunLength,
    eImageRendered, // The image was made by our own renderer, not read by an input.
};

// The extra channel is an optional last sample of each pixel.
enum eExtraChannelType : int32_t {
    eECNone = 0,
    eECAlpha,
    eECPremultipliedAlpha,
    eECMask,           // The channel is an alpha that is either 0 or full.
    eECFragmentedMask, // The channel is a mask that changes often along a row.
};

enum eTargetType : int32_t {
    eTargetExternal = 0,
    eTargetInternal = 1,
    eTargetPage = 2,
    eTargetPageRect = 3,
    eTargetActionLaunch = 6,
    eTargetActionArray = 20,
};

// Containers
template<class T> class IInputEnumRC;
template<class T> class IEDLCollection;
template<class T> class IEDLTree;
template<class T> class IEDLTreeNode;
class CEDLNodeProperties;
class CEDLProperties;
class PValue;

// Nodes
class IDOMNode;
class IDOMJobTkOwner;
class IDOMContentRoot;
class IDOMDocumentSequence;
class IDOMDocument;
class IDOMFixedDocument;
class IDOMFixedPage;
class IDOMGroup;
class IDOMCharPathGroup;
class IDOMTransparencyGroup;
class IDOMCanvas;
class IDOMGlyphs;
class IDOMGlyph;
class IDOMPathNode;
class IDOMRefNode;
class IDOMVisualRoot;
class IDOMAnnotationAppearance;
class IDOMForm;
class IDOMFormInstance;
class IDOMFragment;
class IDOMTile;

// Paint
class IDOMPathGeometry;
class IDOMPathGeometryBuilder;
class IDOMPathFigure;
class IDOMPathSegment;
class IDOMPolyLineSegment;
class IDOMPolyBezierSegment;
class IDOMPolyQuadraticBezierSegment;
class IDOMArcSegment;
class IDOMShape;
class IDOMMatrix;
class IDOMBrush;
class IDOMTransformableBrush;
class IDOMSolidColorBrush;
class IDOMNullBrush;
class IDOMGradientStop;
class IDOMGradientBrush;
class IDOMLinearGradientBrush;
class IDOMRadialGradientBrush;
class IDOMImageBrush;
class IDOMMaskedBrush;
class IDOMVisualBrush;
class IDOMSoftMaskBrush;
class IDOMTilingPatternBrush;
class IDOMShadingPatternBrush;
class IDOMShadingPatternType1Brush;
class IDOMShadingPatternType2Brush;
class IDOMShadingPatternType3Brush;
class IDOMShadingPatternType4567Brush;
class IDOMColor;
class IDOMColorSpace;
class IDOMColorSpaceDeviceN;
class IDOMDeviceNColorant;
class IDOMFunction;

// Resources
class IDOMResource;
class IDOMResourceDictionary;
class IDOMRawDataFile;
class IDOMAudioFile;
class IDOMPrintTicket;
class IDOMICCProfile;
class IDOMImage;
class IDOMImageFilter;
class IDOMImageProperties;
class IDOMPDFAlternateImage;
class IDOMFont;
class IDOMFontOpenType;
class IDOMType3Font;
class IDOMFontSource;

// Documents
class IDOM;
class IDOMCatalog;
class IDOMMetadata;
class IDOMExtAttr;
class IDOMExtAttrContainer;
class IDOMNodeRel;
class IDOMNodeRelContainer;
class IEDLNamespace;
class IDOMTarget;
class IDOMOutline;
class IDOMOutlineEntry;
class IDOMPageLinkManager;
class IDOMSecurityInfo;

// Job tickets and annotations
class IDOMJobTk;
class IDOMJobTkContent;
class IDOMAnnotation;
class IDOMAnnotationBorder;
class IDOMPageAnnotationManager;

// These classes are defined in other folders.
class IInputStream;
class IOutputStream;
class ISession;
class IEDLTempStore;
class IColorManager;
class IFontLibrary;
class IDOMGlyphName;
class IGlyphsClusters;
class IFontOpenTypeTableAccessor;
class IImageDecoder;
class IImageEncoder;
class IImageFrame;
class IImageFrameWriter;
class CPDFMetadataStorage;
class DrunShape;

} // namespace DIZ

namespace DrunVexa {
class IPDFObject;
class IPDFArray;
class IPDFDictionary;
class IPDFString;
class IPDFReference;
class IOptionalContentDetails;
class IMarkedContentDetails;
class IStructureElementReference;
} // namespace DrunVexa
