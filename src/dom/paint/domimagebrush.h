// Paints with an image, once or in tiles.
#pragma once

#include "dom/paint/dombrush.h"

namespace DIZ {

class IDOMTilingPatternBrush;
class IDOMVisualBrush;

class IDOMImageBrush : public IDOMTransformableBrush, public IDOMHashable {
public:
    using Alternates = CEDLVector<shared_ptr<IDOMPDFAlternateImage>>;

    struct Data : CClassParams {
        DOM_RECORD(Data);
        float opacity = 1;
        Rect viewbox = emptyRect;  // the part of the image that is a tile, in 1/96 inch; empty: all
        Rect viewport = emptyRect; // where that tile lands
        eTileMode tileMode = eTileNone;
        int32_t viewboxUnits = 0; // 0: absolute, the only one there is
        int32_t viewportUnits = 0;
        shared_ptr<IDOMImage> image;
        shared_ptr<IDOMICCProfile> colorProfile;
        Matrix transform;
        shared_ptr<DrunVexa::IOptionalContentDetails> optionalContent;
        Alternates alternates; // each drawn like this brush
        shared_ptr<DrunVexa::IPDFObject> pdfImageDictionary;
        bool interpolate = false;
    };

    // An empty viewbox becomes that of the whole image.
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
    // Whether an enlarged image is smoothed, in place of showing its samples as blocks.
    virtual bool getInterpolate() const = 0;
    virtual void setInterpolate(bool interpolate) = 0;

    // For tiled brushes. The first is made once and kept: leave it as it is.
    virtual shared_ptr<IDOMTilingPatternBrush> getEquivalentTilingBrush(IEDLClassFactory* factory) = 0;
    virtual shared_ptr<IDOMVisualBrush> getEquivalentVisualBrush(IEDLClassFactory* factory) = 0;
};

// Whether each alternate's own brush draws into the viewport without a transform.
bool alternatesMatchBrush(const IDOMImageBrush::Alternates& alternates, const Rect& viewport);

} // namespace DIZ
