// Brushes with a mask: another brush through a mask image, and the soft mask of a transparency group.
#pragma once

#include "dom/paint/domimagebrush.h"

namespace DIZ {

// Its image is the mask. It never tiles and has no colour profile; ask for its equivalents by the operations below.
class IDOMMaskedBrush : public IDOMImageBrush {
public:
    struct Data : CClassParams {
        DOM_RECORD(Data);
        float opacity = 1;
        Rect viewbox = emptyRect;
        Rect viewport = emptyRect;
        int32_t viewboxUnits = 0;
        int32_t viewportUnits = 0;
        shared_ptr<IDOMImage> maskImage;
        shared_ptr<IDOMBrush> subBrush;
        Matrix transform;
        shared_ptr<DrunVexa::IOptionalContentDetails> optionalContent;
        Alternates alternates;
        shared_ptr<DrunVexa::IPDFObject> pdfImageDictionary;
        bool interpolate = false; // the mask; the sub-brush has its own say
    };
    static shared_ptr<IDOMMaskedBrush>
    create(IEDLClassFactory* factory, const shared_ptr<IDOMImage>& maskImage, const shared_ptr<IDOMBrush>& subBrush,
           const Rect& viewbox, const Rect& viewport, const Matrix& transform = Matrix(), float opacity = 1,
           const Alternates& alternates = {},
           const shared_ptr<DrunVexa::IOptionalContentDetails>& optionalContent = nullptr,
           const shared_ptr<DrunVexa::IPDFObject>& pdfImageDictionary = nullptr);

    virtual shared_ptr<IDOMBrush> getSubBrush() const = 0;
    virtual void setSubBrush(const shared_ptr<IDOMBrush>& brush) = 0;
    // Whether the mask has more than on and off.
    virtual bool isSoftMask(IEDLClassFactory* factory) = 0;
    virtual shared_ptr<IDOMBrush> getVisualBrushForArea(IEDLClassFactory* factory, const Rect& area) = 0;
    // Null when there is none. Made once and kept: leave it as it is.
    virtual shared_ptr<IDOMImageBrush> getEquivalentImageBrush(IEDLClassFactory* factory) = 0;
};

// For opacity masks only.
class IDOMSoftMaskBrush : public IDOMTransformableBrush {
public:
    enum eMaskType : int32_t { eAlpha = 0, eLuminosity = 1 };

    struct Data : CClassParams {
        DOM_RECORD(Data);
        eMaskType maskType = eAlpha;
        float opacity = 1;
        shared_ptr<IDOMTransparencyGroup> group;
        shared_ptr<IDOMColor> backdropColor; // only for luminosity, in the group's colour space
        shared_ptr<IDOMFunction> transferFunction;
        Matrix transform;
    };
    static shared_ptr<IDOMSoftMaskBrush> create(IEDLClassFactory* factory,
                                                const shared_ptr<IDOMTransparencyGroup>& group, eMaskType maskType,
                                                const Matrix& transform = Matrix(),
                                                const shared_ptr<IDOMColor>& backdropColor = nullptr,
                                                const shared_ptr<IDOMFunction>& transferFunction = nullptr);

    virtual eMaskType getMaskType() const = 0;
    virtual shared_ptr<IDOMTransparencyGroup> getTransparencyGroup() const = 0;
    virtual shared_ptr<IDOMColor> getBackdropColor() const = 0;
    virtual shared_ptr<IDOMFunction> getTransferFunction() const = 0;
};

} // namespace DIZ
