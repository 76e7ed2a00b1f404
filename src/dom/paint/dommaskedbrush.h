// Brushes with a mask: another brush through a mask image, and the soft mask of a transparency group.
#pragma once

#include "dom/paint/domimagebrush.h"

namespace DIZ {

// A masked brush paints its sub-brush through a mask, which is the brush's image. It never tiles and has no colour
// profile. The two equivalents of an image brush throw errUnsupported; use the ones declared here.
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
        bool interpolate = false; // This applies to the mask; the sub-brush has its own setting.
    };
    static shared_ptr<IDOMMaskedBrush>
    create(IEDLClassFactory* factory, const shared_ptr<IDOMImage>& maskImage, const shared_ptr<IDOMBrush>& subBrush,
           const Rect& viewbox, const Rect& viewport, const Matrix& transform = Matrix(), float opacity = 1,
           const Alternates& alternates = {},
           const shared_ptr<DrunVexa::IOptionalContentDetails>& optionalContent = nullptr,
           const shared_ptr<DrunVexa::IPDFObject>& pdfImageDictionary = nullptr);

    virtual shared_ptr<IDOMBrush> getSubBrush() const = 0;
    virtual void setSubBrush(const shared_ptr<IDOMBrush>& brush) = 0;
    // Returns true if the mask has levels between on and off.
    virtual bool isSoftMask(IEDLClassFactory* factory) = 0;
    // Returns the equivalent image brush if there is one, and otherwise a visual brush that looks the same within the
    // area.
    virtual shared_ptr<IDOMBrush> getVisualBrushForArea(IEDLClassFactory* factory, const Rect& area) = 0;
    // Returns an image brush that paints the same, or null if there is none. It is cached, so callers must not change
    // it.
    virtual shared_ptr<IDOMImageBrush> getEquivalentImageBrush(IEDLClassFactory* factory) = 0;
};

// A soft-mask brush takes its alpha from a transparency group. It can only serve as an opacity mask.
class IDOMSoftMaskBrush : public IDOMTransformableBrush {
public:
    enum eMaskType : int32_t { eAlpha = 0, eLuminosity = 1 };

    struct Data : CClassParams {
        DOM_RECORD(Data);
        eMaskType maskType = eAlpha;
        float opacity = 1;
        shared_ptr<IDOMTransparencyGroup> group;
        // Only a luminosity mask has a backdrop, which must be in the group's colour space.
        shared_ptr<IDOMColor> backdropColor;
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
