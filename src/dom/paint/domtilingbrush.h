// The tiling pattern of PDF and PostScript: a cell repeated at fixed steps.
#pragma once

#include "dom/paint/dombrush.h"

namespace DIZ {

class IDOMTilingPatternBrush : public IDOMTransformableBrush {
public:
    // The cell of an uncoloured pattern is a stencil for the pattern colour.
    enum ePaintType : uint8_t { ePaintTypeNone = 0, eColored = 1, eUncolored = 2 };
    enum eTilingType : uint8_t { eConstantSpacing = 1, eNoDistortion = 2, eConstantSpacingFaster = 3 };

    struct Data : CClassParams {
        DOM_RECORD(Data);
        float opacity = 1;
        uint8_t patternType = 1;
        CDOMBox boundingBox{0, 0, 1, 1};
        float xStep = 1;
        float yStep = 1;
        ePaintType paintType = ePaintTypeNone; // Whoever fills the record must set this.
        eTilingType tilingType = eConstantSpacing;
        Matrix transform;
        shared_ptr<IDOMColor> patternColor; // Only an uncoloured pattern has a colour.
        shared_ptr<IDOMNode> visual;
    };
    // An uncoloured pattern without a colour is black.
    static shared_ptr<IDOMTilingPatternBrush> create(IEDLClassFactory* factory, const shared_ptr<IDOMNode>& visual,
                                                     const Rect& boundingRect, ePaintType paintType,
                                                     const shared_ptr<IDOMColor>& patternColor, float xStep,
                                                     float yStep, eTilingType tilingType, const Matrix& transform);

    virtual uint8_t getPatternType() const = 0;
    virtual CDOMBox getBBox() const = 0;
    virtual void setBBox(const CDOMBox& box) = 0;
    virtual void getStep(float& xStep, float& yStep) const = 0;
    virtual void setStep(float xStep, float yStep) = 0;
    virtual ePaintType getPaintType() const = 0;
    virtual void setPaintType(ePaintType type) = 0;
    virtual eTilingType getTilingType() const = 0;
    virtual void setTilingType(eTilingType type) = 0;
    virtual shared_ptr<IDOMColor> getPatternColor() const = 0; // Returns null for a coloured pattern.
    virtual void setPatternColor(const shared_ptr<IDOMColor>& color) = 0;
    virtual shared_ptr<IDOMNode> getVisual() const = 0;
    virtual void setVisual(const shared_ptr<IDOMNode>& visual) = 0;

    // Returns a visual brush that paints the same, or null if the cells overlap.
    virtual shared_ptr<IDOMVisualBrush> getEquivalentVisualBrush(IEDLClassFactory* factory) = 0;
    // Returns an uncoloured pattern as a coloured one, with its colour applied. A coloured pattern returns itself. The
    // factory must be the SDK's root.
    virtual shared_ptr<IDOMTilingPatternBrush> getColoredTilingBrush(IEDLClassFactory* factory) = 0;
};

} // namespace DIZ
