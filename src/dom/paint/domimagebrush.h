// The image brush paints with an image, once or in tiles.
#pragma once

#include "dom/paint/dombrush.h"

namespace DIZ {

class IDOMTilingPatternBrush;
class IDOMVisualBrush;

class IDOMImageBrush : public IDOMTransformableBrush {
public:
    using Alternates = CEDLVector<shared_ptr<IDOMPDFAlternateImage>>;

    struct Data : CClassParams {
        DOM_RECORD(Data);
        float opacity = 1;
        // The viewbox is the part of the image that makes a tile, in 1/96 inch. If it is empty, the whole image is
        // used.
        Rect viewbox = emptyRect;
        Rect viewport = emptyRect; // The viewport is where that tile lands.
        eTileMode tileMode = eTileNone;
        int32_t viewboxUnits = 0; // 0 means absolute units, which are the only kind.
        int32_t viewportUnits = 0;
        shared_ptr<IDOMImage> image;
        shared_ptr<IDOMICCProfile> colorProfile;
        Matrix transform;
        shared_ptr<DrunVexa::IOptionalContentDetails> optionalContent;
        Alternates alternates; // Each alternate must be placed exactly like this brush.
        // It has those entries of a PDF image's dictionary for which the page model has no place, or is null.
        shared_ptr<DrunVexa::IPDFObject> pdfImageDictionary;
        bool interpolate = false;
    };

    // An empty viewbox is replaced by that of the whole image.
    static shared_ptr<IDOMImageBrush>
    create(IEDLClassFactory* factory, const shared_ptr<IDOMImage>& image, const Rect& viewbox, const Rect& viewport,
           const Matrix& transform = Matrix(), float opacity = 1, eTileMode tileMode = eTileNone,
           const Alternates& alternates = {},
           const shared_ptr<DrunVexa::IOptionalContentDetails>& optionalContent = nullptr,
           const shared_ptr<DrunVexa::IPDFObject>& pdfImageDictionary = nullptr);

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
    virtual shared_ptr<IDOMICCProfile> getColorProfile() const = 0;
    virtual void setColorProfile(const shared_ptr<IDOMICCProfile>& profile) = 0;
    virtual shared_ptr<IDOMImage> getImageSource() const = 0;
    virtual void setImageSource(const shared_ptr<IDOMImage>& image) = 0;
    virtual Alternates getAlternateImages() const = 0;
    virtual void setAlternateImages(const Alternates& alternates) = 0;
    virtual shared_ptr<DrunVexa::IOptionalContentDetails> getOptionalContent() const = 0;
    virtual void setOptionalContent(const shared_ptr<DrunVexa::IOptionalContentDetails>& details) = 0;
    virtual shared_ptr<DrunVexa::IPDFObject> getPDFImageDictionary() const = 0;
    virtual void setPDFImageDictionary(const shared_ptr<DrunVexa::IPDFObject>& dictionary) = 0;
    // If this is set, an enlarged image is smoothed instead of showing its samples as blocks.
    virtual bool getInterpolate() const = 0;
    virtual void setInterpolate(bool interpolate) = 0;

    // These two are for tiled brushes only. The tiling brush is cached, so callers must not change it.
    virtual shared_ptr<IDOMTilingPatternBrush> getEquivalentTilingBrush(IEDLClassFactory* factory) = 0;
    virtual shared_ptr<IDOMVisualBrush> getEquivalentVisualBrush(IEDLClassFactory* factory) = 0;
};

// Returns true if the brush of each alternate has this viewport and no transform.
bool alternatesMatchBrush(const IDOMImageBrush::Alternates& alternates, const Rect& viewport);

} // namespace DIZ
