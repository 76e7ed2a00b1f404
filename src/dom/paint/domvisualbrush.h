// The visual brush paints with a tree of nodes, once or in tiles.
#pragma once

#include "dom/paint/dombrush.h"

namespace DIZ {

class IDOMVisualBrush : public IDOMTransformableBrush {
public:
    struct Data : CClassParams {
        DOM_RECORD(Data);
        float opacity = 1;
        Rect viewbox = emptyRect;  // The viewbox is the part of the visual that makes a tile.
        Rect viewport = emptyRect; // The viewport is where that tile lands.
        eTileMode tileMode = eTileNone;
        int32_t viewboxUnits = 0;
        int32_t viewportUnits = 0;
        shared_ptr<IDOMNode> visual;
        Matrix transform;
    };
    static shared_ptr<IDOMVisualBrush> create(IEDLClassFactory* factory, const shared_ptr<IDOMNode>& visual,
                                              const Rect& viewbox, const Rect& viewport,
                                              const Matrix& transform = Matrix(), float opacity = 1,
                                              eTileMode tileMode = eTileNone);

    virtual eTileMode getTileMode() const = 0;
    virtual void setTileMode(eTileMode mode) = 0;
    virtual int32_t getViewboxUnits() const = 0;
    virtual void setViewboxUnits(int32_t units) = 0;
    virtual int32_t getViewportUnits() const = 0;
    virtual void setViewportUnits(int32_t units) = 0;
    virtual Rect getViewbox() const = 0;
    virtual void setViewbox(const Rect& viewbox) = 0;
    virtual Rect getViewport() const = 0;
    virtual void setViewport(const Rect& viewport) = 0;
    virtual shared_ptr<IDOMNode> getVisual() const = 0;
    virtual void setVisual(const shared_ptr<IDOMNode>& visual) = 0;

    // This is for tiled brushes only. The result is cached, so callers must not change it.
    virtual shared_ptr<IDOMTilingPatternBrush> getEquivalentTilingBrush(IEDLClassFactory* factory) = 0;
    // Returns a visual brush that paints the same without a mirroring tile mode.
    virtual shared_ptr<IDOMVisualBrush> getEquivalentVisualBrush(IEDLClassFactory* factory) = 0;
};

} // namespace DIZ
