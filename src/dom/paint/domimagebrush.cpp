/*
 * Implements the concrete image brush, whose whole state is one Data record. The accessors for
 * placement, alternates and PDF extras come from CDOMImageBrushImpl, while the tile mode, colour
 * profile and image are handled here. IDOMImageBrush::create() fills a record and has the object
 * built from it by class ID. A tiled brush can also be turned into a tiling or a visual brush; the
 * former is kept until changed() drops it.
 */
#include "dom/paint/domimagebrush.h"

#include "dom/geometry/domgeometry.h"
#include "dom/nodes/domgroup.h"
#include "dom/resources/domiccprofile.h"
#include "dom/paint/domimagebrushimpl.h"
#include "dom/nodes/dompath.h"
#include "dom/domregister.h"
#include "dom/paint/domtilingbrush.h"
#include "dom/paint/domvisualbrush.h"

namespace DIZ {

DOM_RECORD_BODY(IDOMImageBrush::Data, Data);

// An empty list matches. A null alternate, or one without a brush, does not, and hashPlacement()
// relies on that when it dereferences both unchecked.
bool alternatesMatchBrush(const IDOMImageBrush::Alternates& alternates, const Rect& viewport) {
    return std::all_of(alternates.begin(), alternates.end(), [&](const shared_ptr<IDOMPDFAlternateImage>& alternate) {
        shared_ptr<IDOMImageBrush> brush = alternate ? alternate->getBrush() : nullptr;
        return brush && brush->getViewport() == viewport && brush->getTransform() == Matrix();
    });
}

class CDOMImageBrush : public CDOMImageBrushImpl<IDOMImageBrush> {
public:
    const CClassID& getClassID() const override { return classid::CDOMImageBrush; }
    eBrushType getBrushType() const override { return eImageBrush; }

    eTileMode getTileMode() const override { return get(&Data::tileMode); }
    void setTileMode(eTileMode mode) override { set(&Data::tileMode, mode); }
    shared_ptr<IDOMICCProfile> getColorProfile() const override { return get(&Data::colorProfile); }
    void setColorProfile(const shared_ptr<IDOMICCProfile>& profile) override { set(&Data::colorProfile, profile); }
    // Unlike the colour profile, which may be null, a missing image makes this throw.
    shared_ptr<IDOMImage> getImageSource() const override {
        return require(&Data::image, "Image brush has no image source");
    }
    void setImageSource(const shared_ptr<IDOMImage>& image) override { setRequired(&Data::image, image); }

    shared_ptr<IDOMTilingPatternBrush> getEquivalentTilingBrush(IEDLClassFactory* factory) override;
    shared_ptr<IDOMVisualBrush> getEquivalentVisualBrush(IEDLClassFactory* factory) override;

protected:
    bool hashContent(uint64_t& state) override {
        // The 10 bytes are the name without its terminating null. They keep this brush's hash
        // apart from that of another kind of object with equal fields.
        hashBytes("ImageBrush", 10, state);
        hashFields(state, m_data.tileMode);
        return hashPlacement(state) && hashOptional(m_data.image, state) && hashOptional(m_data.colorProfile, state);
    }
    void changed() override {
        // The cached tiling brush was built from the old field values, so it has to go with them.
        CDOMImageBrushImpl::changed();
        m_tilingBrush.reset();
    }

private:
    shared_ptr<IDOMTilingPatternBrush> m_tilingBrush; // This is the equivalent, once somebody has asked for it.
};

shared_ptr<IDOMTilingPatternBrush> CDOMImageBrush::getEquivalentTilingBrush(IEDLClassFactory* factory) {
    requireFactory(factory);
    CEDLLock lock(m_lock);
    if (m_data.tileMode == eTileNone)
        throwError(errGeneral, "Attempting to get an equivalent tiling brush where the image brush is not tiling");
    // The factory matters only to the call that builds the brush; later calls get the same object
    // whichever factory they pass.
    if (m_tilingBrush)
        return m_tilingBrush;

    Rect unit{0, 0, 1, 1};
    // The tile fills the unit square and keeps the default opacity of 1 and no tiling. The
    // viewport, opacity and tile mode are applied outside it, so none of them counts twice.
    auto tile = IDOMImageBrush::create(factory, getImageSource(), m_data.viewbox, unit);
    // create() has no parameters for the profile and interpolation, so they are set afterwards.
    tile->setColorProfile(m_data.colorProfile);
    tile->setInterpolate(m_data.interpolate);
    const CDOMTileCopies copies(m_data.tileMode);
    const Rect& port = m_data.viewport;
    // This maps the unit square to the viewport, then applies the brush's own transform. With a
    // viewport at (10, 20) of 200 by 100, the corner (1, 1) goes to (210, 120) before that
    // transform.
    const Matrix transform = concat(Matrix{port.width, 0, 0, port.height, port.x, port.y}, m_data.transform);
    m_tilingBrush = copies.createPattern(factory, copies.createFilledCell(factory, tile), transform, m_data.opacity);
    return m_tilingBrush;
}

shared_ptr<IDOMVisualBrush> CDOMImageBrush::getEquivalentVisualBrush(IEDLClassFactory* factory) {
    requireFactory(factory);
    CEDLLock lock(m_lock);
    if (m_data.tileMode == eTileNone)
        throwError(errUndefined);
    // The clone keeps the opacity and the viewport, so its alternates still match it. Nothing is
    // cached here: each call builds a new brush.
    auto tile = cloneObject<IDOMImageBrush>(*this, factory);
    tile->setTileMode(eTileNone);
    // The visual brush gets the transform and the tile mode instead; left in the clone as well,
    // the transform would be applied twice.
    tile->setTransform(Matrix());
    auto path = IDOMPathNode::create(factory, IDOMPathGeometry::createFromRect(factory, m_data.viewport), tile);
    // Equal viewbox and viewport mean that the content is not scaled. The opacity is 1 because the
    // clone already has the brush's own.
    return IDOMVisualBrush::create(factory, path, m_data.viewport, m_data.viewport, m_data.transform, 1,
                                   m_data.tileMode);
}

shared_ptr<IDOMImageBrush> IDOMImageBrush::create(IEDLClassFactory* factory, const shared_ptr<IDOMImage>& image,
                                                  const Rect& viewbox, const Rect& viewport, const Matrix& transform,
                                                  float opacity, eTileMode tileMode, const Alternates& alternates,
                                                  const shared_ptr<DrunVexa::IOptionalContentDetails>& optionalContent,
                                                  const shared_ptr<DrunVexa::IPDFObject>& pdfImageDictionary) {
    if (!factory || !image)
        throwError(errBadArguments);
    Data data;
    data.opacity = opacity;
    // The whole image is measured only at this point; setViewbox() does not replace an empty
    // viewbox.
    data.viewbox = viewbox.isEmpty() ? getImageViewbox(factory, *image) : viewbox;
    data.viewport = viewport;
    data.tileMode = tileMode;
    data.image = image;
    data.transform = transform;
    data.optionalContent = optionalContent;
    data.alternates = alternates;
    data.pdfImageDictionary = pdfImageDictionary;
    return createFromRecord<IDOMImageBrush>(factory, classid::CDOMImageBrush, data);
}

CDOMClasses imageBrushClasses() {
    static constexpr CClassRow rows[] = {{classid::CDOMImageBrush, createClass<CDOMImageBrush>}};
    return rows;
}

} // namespace DIZ
