/*
 * Implements two brushes that paint through a mask, one using an image and one using a
 * transparency group, with their create functions and class table. The image-masked brush can turn
 * itself into something simpler. It first tries a single image brush, which works for a solid
 * colour or for an image laid exactly over the mask. Otherwise it builds a visual brush around a
 * rectangle that has the sub-brush as fill and the mask as opacity mask. The image brush is cached
 * until the record changes. The soft mask just holds its record, hashes it and judges which
 * combinations are valid.
 */
#include "dom/paint/dommaskedbrush.h"

#include "dom/paint/domcolor.h"
#include "dom/paint/domcolorspace.h"
#include "dom/paint/domfunction.h"
#include "dom/geometry/domgeometry.h"
#include "dom/nodes/domgroup.h"
#include "dom/resources/domiccprofile.h"
#include "dom/paint/domimagebrushimpl.h"
#include "dom/resources/domimagefilter.h"
#include "dom/nodes/dompath.h"
#include "dom/domregister.h"
#include "dom/nodes/domroots.h"
#include "dom/paint/domtilingbrush.h"
#include "dom/paint/domvisualbrush.h"

namespace DIZ {

DOM_RECORD_BODY(IDOMMaskedBrush::Data, Data);
DOM_RECORD_BODY(IDOMSoftMaskBrush::Data, Data);

class CDOMMaskedBrush : public CDOMImageBrushImpl<IDOMMaskedBrush> {
public:
    const CClassID& getClassID() const override { return classid::CDOMMaskedBrush; }
    eBrushType getBrushType() const override { return eMaskedBrush; }

    eTileMode getTileMode() const override { return eTileNone; }
    // Accepts the one mode that getTileMode reports, so copying the mode from this brush back to
    // it works, while a request for real tiling fails loudly.
    void setTileMode(eTileMode mode) override {
        if (mode != eTileNone)
            throwError(errBadArguments);
    }
    shared_ptr<IDOMICCProfile> getColorProfile() const override { return nullptr; }
    // Null is accepted because it matches what getColorProfile returns; a real profile is refused
    // rather than silently dropped.
    void setColorProfile(const shared_ptr<IDOMICCProfile>& profile) override {
        if (profile)
            throwError(errBadArguments);
    }
    shared_ptr<IDOMImage> getImageSource() const override {
        return require(&Data::maskImage, "Masked brush has no image source");
    }
    void setImageSource(const shared_ptr<IDOMImage>& image) override { setRequired(&Data::maskImage, image); }
    shared_ptr<IDOMTilingPatternBrush> getEquivalentTilingBrush(IEDLClassFactory*) override {
        throwError(errUnsupported);
    }
    shared_ptr<IDOMVisualBrush> getEquivalentVisualBrush(IEDLClassFactory*) override { throwError(errUnsupported); }

    // Throws when the sub-brush is missing, so callers never get null. Code that must cope with an
    // unfinished brush reads the field with get instead, as the loop in setSubBrush does.
    shared_ptr<IDOMBrush> getSubBrush() const override {
        return require(&Data::subBrush, "Masked brush has no sub-brush");
    }
    void setSubBrush(const shared_ptr<IDOMBrush>& brush) override {
        // The loop below follows the chain of masked brushes and stops at the first brush of
        // another kind. If A already paints with B, then B.setSubBrush(A) visits A, then B, finds
        // itself and throws before anything is stored.
        if (!brush)
            throwError(errUndefined);
        // A brush that paints with itself would never end, and keep itself alive.
        for (auto inner = dynamicCast<CDOMMaskedBrush>(brush); inner;
             inner = dynamicCast<CDOMMaskedBrush>(inner->get(&Data::subBrush)))
            if (inner.get() == this)
                throwError(errBadBrush, "Attempting to mask a brush with itself");
        set(&Data::subBrush, brush);
    }
    // A mask with 1 bit per component is only on or off and gives false; one with 8 bits has
    // levels and gives true. The answer needs the image's frame, hence the factory.
    bool isSoftMask(IEDLClassFactory* factory) override {
        requireFactory(factory);
        shared_ptr<IDOMImage> mask = get(&Data::maskImage);
        if (!mask)
            throwError(errUndefined);
        return mask->getImageFrame(factory)->getBitsPerComponent() != 1;
    }
    shared_ptr<IDOMBrush> getVisualBrushForArea(IEDLClassFactory* factory, const Rect& area) override;
    shared_ptr<IDOMImageBrush> getEquivalentImageBrush(IEDLClassFactory* factory) override;

protected:
    // The name keeps this brush from hashing like another kind with the same placement, and 11 is
    // its length, so the two must change together. The chain stops at the first part that reports
    // false. A missing sub-brush adds nothing and does not count as a failure.
    bool hashContent(uint64_t& state) override {
        hashBytes("MaskedBrush", 11, state);
        return hashPlacement(state) && hashOptional(m_data.maskImage, state) &&
               (!m_data.subBrush || m_data.subBrush->hashInto(state));
    }
    // The cached image brush holds copies of the placement, opacity and interpolation, so it is
    // stale after a change to the record. Without the reset, getEquivalentImageBrush would go on
    // returning the old one.
    void changed() override {
        CDOMImageBrushImpl::changed();
        m_imageBrush.reset();
    }

private:
    // Places an image as the mask is placed.
    shared_ptr<IDOMImageBrush> makeImageBrush(IEDLClassFactory* factory, const shared_ptr<IDOMImage>& image) const {
        // The opacity of the masked brush enters here. Callers should add only the sub-brush's
        // share, or replace the opacity afterwards as combineWithImage does.
        const shared_ptr<IDOMImageBrush> brush =
            IDOMImageBrush::create(factory, image, m_data.viewbox, m_data.viewport, m_data.transform, m_data.opacity);
        brush->setInterpolate(m_data.interpolate);
        return brush;
    }
    // Makes a brush that shows the colour where the mask is on.
    shared_ptr<IDOMImageBrush> makeColoredBrush(IEDLClassFactory* factory, const shared_ptr<IDOMColor>& color) const {
        // The mask image itself is not altered. It becomes the source of a filtered image whose
        // single filter expands the mask into the given colour.
        IDOMImageMaskExpanderFilter::Data filter;
        filter.color = color;
        IDOMFilteredImage::Data image;
        image.filters.push_back(
            createFromRecord<IDOMImageFilter>(factory, classid::CDOMImageMaskExpanderFilter, filter));
        image.sourceImage = m_data.maskImage;
        return makeImageBrush(factory, createFromRecord<IDOMImage>(factory, classid::CDOMFilteredImage, image));
    }
    // Makes a brush that can serve as an opacity mask.
    shared_ptr<IDOMImageBrush> makeMaskBrush(IEDLClassFactory* factory) const {
        if (!m_data.maskImage)
            throwError(errBadBrush, "Masked brush has no image data source");
        // A mask with an extra channel can be used as it is. Otherwise the mask is expanded with
        // gray 0; the choice of colour does not matter, since an opacity mask contributes only its
        // alpha.
        if (m_data.maskImage->getImageFrame(factory)->hasExtraChannel())
            return makeImageBrush(factory, m_data.maskImage);
        return makeColoredBrush(factory, createDeviceGrayColor(factory, 0));
    }
    shared_ptr<IDOMImageBrush> combineWithImage(IEDLClassFactory* factory, const IDOMImageBrush& brush) const;

    shared_ptr<IDOMImageBrush> m_imageBrush; // This is the equivalent, once somebody has asked for it.
};

// The result is null when the sub-brush is neither a solid colour nor an image that
// combineWithImage accepts. Null is not remembered, so a later call tries again.
shared_ptr<IDOMImageBrush> CDOMMaskedBrush::getEquivalentImageBrush(IEDLClassFactory* factory) {
    requireFactory(factory);
    CEDLLock lock(m_lock);
    if (!m_data.subBrush || !m_data.maskImage)
        throwError(errUndefined);
    if (!m_imageBrush && m_data.subBrush->getBrushType() == eSolidColorBrush) {
        shared_ptr<IDOMColor> color = static_cast<IDOMSolidColorBrush&>(*m_data.subBrush).getColor();
        // The colour may belong to the sub-brush, so it is cloned before its alpha changes. A
        // colour with alpha 0.8 in a sub-brush of opacity 0.5 ends up with alpha 0.4. The mask
        // brush's own opacity is applied separately in makeImageBrush.
        if (float opacity = m_data.subBrush->getOpacity(); opacity != 1) {
            color = cloneObject(*color, factory);
            color->setAlpha(color->getAlpha() * opacity);
        }
        m_imageBrush = makeColoredBrush(factory, color);
    } else if (!m_imageBrush && m_data.subBrush->getBrushType() == eImageBrush) {
        // The cast relies on the type test just made. A sub-brush that is itself masked reports
        // eMaskedBrush, so it does not come this way although it derives from IDOMImageBrush.
        m_imageBrush = combineWithImage(factory, static_cast<IDOMImageBrush&>(*m_data.subBrush));
    }
    return m_imageBrush;
}

// This is possible only if the pixels of the image lie exactly on those of the mask. Otherwise the result is null.
shared_ptr<IDOMImageBrush> CDOMMaskedBrush::combineWithImage(IEDLClassFactory* factory,
                                                             const IDOMImageBrush& brush) const {
    shared_ptr<IDOMImage> image = brush.getImageSource();
    // Placement is compared exactly, without tolerance, so even a tiny difference in a viewbox or
    // transform sends the caller to the visual brush.
    if (brush.getTileMode() != eTileNone || brush.getViewbox() != m_data.viewbox ||
        brush.getViewport() != m_data.viewport || brush.getTransform() != m_data.transform)
        return nullptr;
    shared_ptr<IImageFrame> mask = m_data.maskImage->getImageFrame(factory), colors = image->getImageFrame(factory);
    // The mask must be a single channel, and the colours must not bring an extra channel of their
    // own, as the mask is to take that place. Equal pixel counts are not enough: 600 by 400 at 150
    // dpi does not match 600 by 400 at 300 dpi.
    if (mask->getNumChannels() != 1 || colors->hasExtraChannel() || mask->getWidth() != colors->getWidth() ||
        mask->getHeight() != colors->getHeight() || mask->getXResolution() != colors->getXResolution() ||
        mask->getYResolution() != colors->getYResolution())
        return nullptr;
    IDOMRecombineAlphaImage::Data data;
    data.colorImage = image;
    data.alphaImage = m_data.maskImage;
    // Tells the combined image whether its alpha source is a 1-bit mask or a channel with levels.
    data.alphaIsMask = mask->getBitsPerComponent() == 1;
    const shared_ptr<IDOMImageBrush> combined =
        makeImageBrush(factory, createFromRecord<IDOMImage>(factory, classid::CDOMRecombineAlphaImage, data));
    // Replaces the opacity that makeImageBrush set, which covered only the mask brush. With 0.5 on
    // both brushes the result has 0.25.
    combined->setOpacity(m_data.opacity * brush.getOpacity());
    return combined;
}

shared_ptr<IDOMBrush> CDOMMaskedBrush::getVisualBrushForArea(IEDLClassFactory* factory, const Rect& area) {
    requireFactory(factory);
    // The lock is held while getEquivalentImageBrush takes it again, so it must be re-entrant.
    // That call also throws if the mask or sub-brush is missing, so both are present below.
    CEDLLock lock(m_lock);
    if (shared_ptr<IDOMImageBrush> brush = getEquivalentImageBrush(factory))
        return brush;
    auto path = IDOMPathNode::create(factory, IDOMPathGeometry::createFromRect(factory, area), m_data.subBrush);
    path->setOpacityMask(makeMaskBrush(factory));
    // The opacity mask is set before the path is marked complete, and the path is appended before
    // the root is. Keep this order when adding properties or children.
    path->markComplete();
    auto root = IDOMVisualRoot::create(factory);
    root->appendChild(path);
    root->markComplete();
    // Using the area as both viewbox and viewport maps the content onto itself, so nothing is
    // moved or scaled.
    return IDOMVisualBrush::create(factory, root, area, area);
}

shared_ptr<IDOMMaskedBrush>
IDOMMaskedBrush::create(IEDLClassFactory* factory, const shared_ptr<IDOMImage>& maskImage,
                        const shared_ptr<IDOMBrush>& subBrush, const Rect& viewbox, const Rect& viewport,
                        const Matrix& transform, float opacity, const Alternates& alternates,
                        const shared_ptr<DrunVexa::IOptionalContentDetails>& optionalContent,
                        const shared_ptr<DrunVexa::IPDFObject>& pdfImageDictionary) {
    // A null sub-brush is not refused here; getSubBrush throws until one has been set.
    if (!factory || !maskImage)
        throwError(errBadArguments);
    Data data;
    data.opacity = opacity;
    // An empty viewbox stands for the one derived from the mask image. The viewport has no such
    // default and is taken as given.
    data.viewbox = viewbox.isEmpty() ? getImageViewbox(factory, *maskImage) : viewbox;
    data.viewport = viewport;
    data.maskImage = maskImage;
    data.subBrush = subBrush;
    data.transform = transform;
    data.optionalContent = optionalContent;
    data.alternates = alternates;
    data.pdfImageDictionary = pdfImageDictionary;
    return createFromRecord<IDOMMaskedBrush>(factory, classid::CDOMMaskedBrush, data);
}

// ---- Soft mask

class CDOMSoftMaskBrush : public CDOMTransformableBrushImpl<IDOMSoftMaskBrush> {
public:
    const CClassID& getClassID() const override { return classid::CDOMSoftMaskBrush; }
    eBrushType getBrushType() const override { return eSoftMaskBrush; }
    // Works on a copy of the record. A missing backdrop or transfer function is left to
    // hashOptional, but a missing group makes the result false, since there is no content to
    // identify the mask by.
    bool hashInto(uint64_t& state) override {
        Data data = getData();
        hashBytes("SoftMask", 8, state);
        hashFields(state, data.maskType, data.opacity);
        hashMatrix(data.transform, state);
        return hashOptional(data.backdropColor, state) && hashOptional(data.transferFunction, state) && data.group &&
               hashNode(*data.group, true, true, state);
    }

    eMaskType getMaskType() const override { return get(&Data::maskType); }
    shared_ptr<IDOMTransparencyGroup> getTransparencyGroup() const override {
        return require(&Data::group, "Soft mask brush has no transparency group");
    }
    shared_ptr<IDOMColor> getBackdropColor() const override { return get(&Data::backdropColor); }
    shared_ptr<IDOMFunction> getTransferFunction() const override { return get(&Data::transferFunction); }

protected:
    // Says which records are valid. A group is required in both modes. An alpha mask must have no
    // backdrop, and a luminosity mask needs a group with a colour space, in which the luminosity
    // can be worked out.
    bool accepts(const Data& data) const override {
        if (!data.group)
            return false;
        if (data.maskType == eAlpha)
            return !data.backdropColor;
        shared_ptr<IDOMColorSpace> space = data.group->getColorSpace();
        if (data.maskType != eLuminosity || !space)
            return false;
        // Without a backdrop the group's space is compared with itself and passes. With one, class
        // and number of components must agree: a three-component backdrop fails for a
        // four-component group.
        shared_ptr<IDOMColorSpace> backdrop = data.backdropColor ? data.backdropColor->getColorSpace() : space;
        return backdrop && backdrop->getClassID() == space->getClassID() &&
               backdrop->getNumComponents() == space->getNumComponents();
    }
};

shared_ptr<IDOMSoftMaskBrush> IDOMSoftMaskBrush::create(IEDLClassFactory* factory,
                                                        const shared_ptr<IDOMTransparencyGroup>& group,
                                                        eMaskType maskType, const Matrix& transform,
                                                        const shared_ptr<IDOMColor>& backdropColor,
                                                        const shared_ptr<IDOMFunction>& transferFunction) {
    // Checks just the factory; the rules for combining the other arguments are in accepts. The
    // opacity is not a parameter and keeps its default of 1.
    requireFactory(factory);
    Data data;
    data.maskType = maskType;
    data.group = group;
    data.backdropColor = backdropColor;
    data.transferFunction = transferFunction;
    data.transform = transform;
    return createFromRecord<IDOMSoftMaskBrush>(factory, classid::CDOMSoftMaskBrush, data);
}

CDOMClasses maskedBrushClasses() {
    // Pairs the class IDs that the create functions pass to createFromRecord with the functions
    // that make the objects. The rows are static, so they outlive the call.
    static constexpr CClassRow rows[] = {
        {classid::CDOMMaskedBrush, createClass<CDOMMaskedBrush>},
        {classid::CDOMSoftMaskBrush, createClass<CDOMSoftMaskBrush>},
    };
    return rows;
}

} // namespace DIZ
