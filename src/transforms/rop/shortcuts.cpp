/*
 * Looks for a way to draw a raster operation's group with plain brushes, masks and colour keys, so
 * that no pixels have to be computed. A shape filled with black is tried first and an image fill
 * second. Both paths rest on getShade and on two facts of a bitwise OR: black leaves the other
 * operand as it is, and white stays white. CSourceImage turns a bitmap into a stencil for another
 * paint or into a brush whose white is keyed out, and findPattern keeps such brushes in
 * m_withoutWhite for the tiled paints.
 */
#include "transforms/rop/shortcuts.h"

#include "common/libcmm/complexcolor.h"
#include "common/libpack/imagecodec.h"
#include "common/pdfobjects/pdfobject.h"
#include "common/roprender/rop.h"
#include "dom/nodes/contentdetails.h"
#include "dom/domclone.h"
#include "dom/paint/domcolor.h"
#include "dom/paint/domcolorspace.h"
#include "dom/geometry/domgeometry.h"
#include "dom/resources/domimage.h"
#include "dom/resources/domimagefilter.h"
#include "dom/paint/dommaskedbrush.h"
#include "dom/nodes/dompath.h"

using namespace DIZ;

namespace DrunVexa {

namespace {

enum class eShade { black, white, other };

bool isGrayOrRGB(const IDOMColorSpace& space) {
    const eColorSpaceType type = space.getColorSpaceType();
    return type == eColorSpaceDeviceGray || type == eColorSpacesGray || type == eColorSpaceDeviceRGB ||
           type == eColorSpacesRGB;
}

bool isCMYK(const IDOMColorSpace& space) { return space.getColorSpaceType() == eColorSpaceDeviceCMYK; }

// Rounds the components as the bytes of a raster do. Full inks may look a little lighter than black.
eShade getShade(const IDOMColor& color) {
    // A component of 0.001 lies below the half step of about 0.00196 and becomes byte 0, so it
    // counts as black; 0.999 becomes 255 and counts as white.
    constexpr float halfStep = 0.5f / 255;
    float darkest = 1, lightest = 0;
    for (uint32_t i = 0; i < color.getColorSpace()->getNumComponents(); ++i) {
        darkest = std::min(darkest, color.getComponentValue(i));
        lightest = std::max(lightest, color.getComponentValue(i));
    }
    // Zero ink is the light end, so this has to come before the test for black, which would take
    // blank paper for black. A CMYK colour gives white or other here, but not black.
    if (isCMYK(*color.getColorSpace()))
        return lightest < halfStep ? eShade::white : eShade::other;
    if (lightest < halfStep)
        return eShade::black;
    return darkest > 1 - halfStep ? eShade::white : eShade::other;
}

CEDLVector<uint16_t> makeKeyForWhite(const IDOMColorSpace& space, uint16_t highestSample) {
    // Two entries for each component, the lowest and the highest sample of the range: six times
    // 255 for RGB with 8 bits, eight zeros for CMYK.
    CEDLVector<uint16_t> key(2 * space.getNumComponents());
    std::fill(key.begin(), key.end(), isCMYK(space) ? 0 : highestSample);
    return key;
}

class CSourceImage {
public:
    // The members are initialised in the order of their declaration, which matters because
    // m_space, m_indexed and m_highestSample are derived from m_frame. With 4 bits,
    // m_highestSample is 15.
    CSourceImage(IEDLClassFactory* factory, const shared_ptr<IDOMImageBrush>& brush)
        : m_factory(factory), m_brush(brush), m_frame(brush->getImageSource()->getImageFrame(factory)),
          m_space(m_frame->getColorSpace()), m_indexed(dynamicCast<IDOMColorSpaceIndexed>(m_space)),
          m_highestSample(uint16_t((1u << m_frame->getBitsPerComponent()) - 1)) {}

    // Has to be true before withoutWhite is called: with at most 8 bits m_highestSample is 255 or
    // less, so the 16-bit index of the loop there can pass it and the loop ends. A palette is
    // judged by the space of its entries.
    bool isSupported() const {
        const IDOMColorSpace& space = m_indexed ? *m_indexed->getUnderlyingSpace() : *m_space;
        return !m_frame->hasExtraChannel() && m_frame->getBitsPerComponent() <= 8 &&
               (isGrayOrRGB(space) || isCMYK(space));
    }

    bool isBlackAndWhite() const {
        if (m_highestSample != 1 || m_space->getNumComponents() != 1)
            return false;
        // Either sample may be the black one, as a palette can list white first. Two entries of
        // one shade fail, because a stencil needs both.
        const eShade first = getShadeOf(0), second = getShadeOf(1);
        return first != second && first != eShade::other && second != eShade::other;
    }

    // Paints the black pixels of a black and white image.
    shared_ptr<IDOMBrush> asStencilFor(const shared_ptr<IDOMBrush>& paint) const {
        shared_ptr<IDOMImage> mask = m_brush->getImageSource();
        if (m_space->getColorSpaceType() != eColorSpaceDeviceGray)
            mask = mask->substituteColorSpace(m_factory, IDOMColorSpaceDeviceGray::create(m_factory));
        // The black pixels have to be 1 in the mask. In plain gray they are 0, so the mask is
        // inverted; a palette of white and then black has 1 for black already. The shade is taken
        // from the image's original space, not from the gray one put in above.
        if (getShadeOf(0) == eShade::black)
            mask = IDOMFilteredImage::create(m_factory, mask, IDOMImageInverterFilter::create(m_factory));
        return IDOMMaskedBrush::create(m_factory, mask, paint, m_brush->getViewbox(), m_brush->getViewport(),
                                       m_brush->getTransform());
    }

    shared_ptr<IDOMBrush> withoutWhite() const {
        IDOMFilteredImage::Filters filters;
        CEDLVector<uint16_t> key = makeKeyForWhite(*m_space, m_highestSample);
        if (m_indexed) {
            std::vector<uint16_t> whites;
            for (uint16_t index = 0; index <= m_highestSample; ++index)
                if (getShadeOf(index) == eShade::white)
                    whites.push_back(index);
            // There is nothing to leave out, so the caller gets the original brush and not a copy.
            if (whites.empty())
                return m_brush;
            // Whites at 3, 4 and 5 give 5 - 3 + 1 = 3, which is their number, so the key {3, 5}
            // fits. Whites at 0 and 7 span 8 indices but are only 2, and the key {0, 7} would also
            // take out the six colours between them.
            key = {whites.front(), whites.back()};
            // A key is one range; whites that lie apart in the palette are found by their colour.
            if (whites.back() - whites.front() + 1u != whites.size()) {
                // The order matters: indices become colours, the colours get 8 bits, and only then
                // does a key made for 255 fit the samples. Scaling the indices first would change
                // the entries that they select.
                filters.push_back(IDOMImageDeindexerFilter::create(m_factory));
                filters.push_back(IDOMImageBitScalerFilter::create(m_factory, 8));
                key = makeKeyForWhite(*m_indexed->getUnderlyingSpace(), 255);
            }
        }
        filters.push_back(IDOMImageColorKeyFilter::create(m_factory, key));
        // The filters go into a clone, so that the group's own brush keeps its image.
        const shared_ptr<IDOMImageBrush> copy = cloneObject(*m_brush, m_factory);
        copy->setImageSource(IDOMFilteredImage::createWithFilters(m_factory, m_brush->getImageSource(), filters));
        return copy;
    }

private:
    // Works for an image with one component.
    eShade getShadeOf(uint16_t sample) const {
        // A palette sample is an index and is passed on as it is. Other samples are scaled to the
        // range from 0 to 1, so 5 of 15 becomes 0.333.
        const double value = m_indexed ? sample : double(sample) / m_highestSample;
        return getShade(*deindexColor(m_factory, IDOMColor::createOneComponent(m_factory, m_space, 1, value)));
    }

    IEDLClassFactory* const m_factory;
    const shared_ptr<IDOMImageBrush> m_brush;
    const shared_ptr<IImageFrame> m_frame;
    const shared_ptr<IDOMColorSpace> m_space;
    const shared_ptr<IDOMColorSpaceIndexed> m_indexed; // or null
    const uint16_t m_highestSample;
};

// Returns null unless the node is a path filled with one image.
shared_ptr<IDOMImageBrush> getImageFill(const shared_ptr<IDOMNode>& node) {
    const auto path = dynamicCast<IDOMPathNode>(node);
    const shared_ptr<IDOMBrush> fill = path && !path->getStroke() ? path->getFill() : nullptr;
    if (!fill || fill->getBrushType() != eImageBrush)
        return nullptr;
    const auto brush = staticCast<IDOMImageBrush>(fill);
    return brush->getTileMode() == eTileNone ? brush : nullptr;
}

// Returns null unless the operand is painted with a gray or an RGB colour.
shared_ptr<IDOMSolidColorBrush> getSolidPaint(const shared_ptr<IDOMNode>& operand) {
    if (!operand || operand->getNodeType() == eNodeGroup)
        return nullptr;
    const auto solid = dynamicCast<IDOMSolidColorBrush>(getOperandBrush(*operand));
    return solid && isGrayOrRGB(*solid->getColor()->getColorSpace()) ? solid : nullptr;
}

} // namespace

shared_ptr<IDOMNode> CRopShortCuts::find(const CRopGroup& group) {
    const shared_ptr<IDOMNode> shape = findForShape(group);
    return shape ? shape : findForImage(group);
}

// Returns the pattern that a mark is painted with, or null if it has none. It is without white if white is transparent;
// the cells of a tiling pattern are made so.
shared_ptr<IDOMBrush> CRopShortCuts::findPattern(const CRopGroup& group) {
    if (!group.paint || group.paint->getNodeType() == eNodeGroup)
        return nullptr;
    const shared_ptr<IDOMBrush> paint = getOperandBrush(*group.paint);
    if (paint->getBrushType() == eTilingPatternBrush)
        return paint;
    if (paint->getBrushType() != eImageBrush || static_cast<IDOMImageBrush&>(*paint).getTileMode() == eTileNone)
        return nullptr;
    if (!group.paintTransparent)
        return paint;
    // The entry starts as null and stays so if the image isn't supported. The next mark with this
    // brush then gets its answer without opening the image again.
    const auto [known, isNew] = m_withoutWhite.try_emplace(paint);
    if (isNew) {
        const CSourceImage image(m_factory, staticCast<IDOMImageBrush>(paint));
        if (image.isSupported())
            known->second = image.withoutWhite();
    }
    return known->second;
}

// A black shape is filled with the paint itself. Its tiles stay tiles, which have their right tone at any resolution.
shared_ptr<IDOMNode> CRopShortCuts::findForShape(const CRopGroup& group) {
    // With a black source, source OR paint equals the paint, so both codes give the same result
    // here.
    if (!group.paintTransparent || (group.code != ropCopyPaint && group.code != ropSourceOrPaint))
        return nullptr;
    const shared_ptr<IDOMSolidColorBrush> source = getSolidPaint(group.source);
    if (!source || getShade(*source->getColor()) != eShade::black)
        return nullptr;
    const shared_ptr<IDOMBrush> pattern = findPattern(group);
    return pattern ? repaintSource(m_factory, *group.source, pattern) : nullptr;
}

shared_ptr<IDOMNode> CRopShortCuts::findForImage(const CRopGroup& group) {
    const shared_ptr<IDOMImageBrush> imageBrush = getImageFill(group.source);
    if (!imageBrush || !group.sourceTransparent || (group.code != ropCopySource && group.code != ropSourceOrPaint))
        return nullptr;

    const CSourceImage image(m_factory, imageBrush);
    if (!image.isSupported())
        return nullptr;
    // Black pixels are 0, and 0 OR paint is the paint, while white pixels are transparent. So the
    // bitmap is a stencil for the pattern. If there is no pattern, the paint may still be a solid
    // colour, which is dealt with below.
    if (group.code == ropSourceOrPaint && image.isBlackAndWhite())
        if (const shared_ptr<IDOMBrush> pattern = findPattern(group))
            return repaintSource(m_factory, *group.source, image.asStencilFor(pattern));

    // The colour that the source is joined with; black changes nothing.
    shared_ptr<IDOMSolidColorBrush> paint = IDOMSolidColorBrush::create(m_factory, createDeviceGrayColor(m_factory, 0));
    // If the source is copied and the paint is opaque, the paint has no influence and isn't looked
    // at.
    if (group.code == ropSourceOrPaint || group.paintTransparent) {
        const shared_ptr<IDOMSolidColorBrush> solid = getSolidPaint(group.paint);
        if (!solid)
            return nullptr;
        // Transparent white paint leaves nothing to draw. The empty group says so, whereas null
        // would mean that there is no short cut.
        if (group.paintTransparent && getShade(*solid->getColor()) == eShade::white)
            return IDOMGroup::create(m_factory);
        if (group.code == ropSourceOrPaint)
            paint = solid;
    }

    if (image.isBlackAndWhite())
        return repaintSource(m_factory, *group.source, image.asStencilFor(paint));
    // An image with more shades passes only if the OR changes nothing. With red paint, a mid gray
    // pixel would need its own OR with red, which neither a stencil nor a colour key can express.
    if (getShade(*paint->getColor()) == eShade::black)
        return repaintSource(m_factory, *group.source, image.withoutWhite());
    return nullptr;
}

} // namespace DrunVexa
