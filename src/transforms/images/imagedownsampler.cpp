/*
 * Replaces images that are finer on the page than their rule allows by filtered ones of lower
 * resolution. An image brush extends the matrix to its image's space, has the image judged by the
 * scale found there, and then adjusts its viewbox to the new size. A masked brush takes two
 * rounds, first its picture and then its mask, because the mask's least size follows from the size
 * that the picture ends up with. Both rounds leave a note in the state, which the image step reads
 * and the cache key includes.
 */
#include "transforms/images/imagedownsampler.h"

#include "common/libpack/imagecodec.h"
#include "controller/hostservices.h"
#include "dom/domhashing.h"
#include "dom/domrecord.h"
#include "dom/resources/domimagefilter.h"
#include "dom/paint/domimagebrushimpl.h"
#include "dom/paint/dommaskedbrush.h"
#include "transforms/framework/transformcommon.h"

#include <array>
#include <cmath>

using namespace DIZ;

namespace DrunVexa {

namespace {

using Filter = IDOMImageDownsamplerFilter;

class CImageDownsamplerTransform : public CTransform<IImageDownsamplerTransform> {
public:
    // The result depends on how large an image is drawn, not on where, so the translation isn't
    // tracked and uses of equal size can share a cached result.
    CImageDownsamplerTransform(Ref<IDrunVexa> root, Ref<IAbort> abort)
        : CTransform(
              root, abort,
              {.images = true, .tracking = {.linearPart = true, .uncoloredPattern = true}, .stateInCacheKey = true}) {}

    void setDownsamplingMethod(eImageKind kind, eMethod method) override {
        requireArgument(method >= Filter::eSubsample && method <= Filter::eBicubic);
        edit(kind).method = method;
    }
    void setDownsamplingResolution(eImageKind kind, float resolution) override {
        // The comparison also turns down a NaN.
        requireArgument(resolution >= 0);
        CRule& rule = edit(kind);
        // A threshold that differs from the resolution has to be set after it, or it is
        // overwritten here.
        rule.resolution = rule.threshold = resolution;
    }
    void setDownsamplingThreshold(eImageKind kind, float threshold) override {
        requireArgument(threshold >= 0);
        edit(kind).threshold = threshold;
    }
    eMethod getDownsamplingMethod(eImageKind kind) const override { return m_rules[indexOf(kind)].method; }
    float getDownsamplingResolution(eImageKind kind) const override { return m_rules[indexOf(kind)].resolution; }
    float getDownsamplingThreshold(eImageKind kind) const override { return m_rules[indexOf(kind)].threshold; }
    void setLeastPixels(uint64_t pixels) override {
        m_leastPixels = pixels;
        settingsChanged();
    }
    void setOnlyHalves(bool halves) override {
        m_onlyHalves = halves;
        settingsChanged();
    }
    void setDownsampleMaskedImages(bool downsample) override {
        m_maskedImages = downsample;
        settingsChanged();
    }
    void setUseMaskResolutionForMaskedImages(bool use) override {
        m_followMask = use;
        settingsChanged();
    }
    void setKeepHardMasks(bool keep) override {
        m_keepsHardMasks = keep;
        settingsChanged();
    }

    shared_ptr<IDOMImage> transformImage(Ref<IDOMImage> image, const State& state) override {
        const shared_ptr<IDOMColorSpace> space = findColorSpace(*image);
        if (!space)
            return image;
        const shared_ptr<IImageFrame> frame = image->getImageFrame(getFactory());
        // The product is taken in 64 bits: 70000 by 70000 pixels are 4.9 billion, more than 32
        // bits hold.
        if (uint64_t(frame->getWidth()) * frame->getHeight() < m_leastPixels)
            return image;
        const CRule& own = selectRule(*frame);
        const CMaskedUse* masked = state.note.get<CMaskedUse>();
        // A rule taken over from the mask decides on resolution and threshold. The method still
        // comes from the image's own kind.
        const CRule& rule = masked && masked->rule ? *masked->rule : own;
        // These are the lengths to which one unit along each axis of the image is stretched. They
        // hold under rotation, too: a quarter turn at double size has a = 0 and b = 2, which gives
        // 2.
        const double xScale = std::hypot(state.matrix.a, state.matrix.b),
                     yScale = std::hypot(state.matrix.c, state.matrix.d);
        // The condition is negated so that a NaN in the matrix leaves the image alone, as a zero
        // resolution or a collapsed axis does.
        if (!(rule.resolution > 0 && xScale > 0 && yScale > 0))
            return image;
        double x = reduce(rule, frame->getXResolution(), xScale), y = reduce(rule, frame->getYResolution(), yScale);
        if (masked) {
            x = masked->limit(x, frame->getXResolution(), frame->getWidth(), masked->leastWidth);
            y = masked->limit(y, frame->getYResolution(), frame->getHeight(), masked->leastHeight);
        }
        // Comparing for equality is right here, since an axis that isn't reduced gets back its
        // native value unchanged.
        if (x == frame->getXResolution() && y == frame->getYResolution())
            return image;

        // The mean of two indices is any colour, and a stencil has nothing between ink and none.
        const bool mixes = space->getColorSpaceType() != eColorSpaceIndexed && !state.uncoloredPattern;
        eMethod method = mixes ? own.method : Filter::eSubsample;
        // A spline would draw the edge of a mask over pixels that it hides.
        if (masked && method == Filter::eBicubic)
            method = Filter::eAverage;
        const shared_ptr<IDOMImage> reduced = IDOMFilteredImage::create(
            getFactory(), image,
            Filter::create(getFactory(), x, y, method, masked ? masked->mask : nullptr, m_keepsHardMasks));
        if (!m_cachesImages)
            return reduced;
        return IDOMCachedImage::create(getFactory(), reduced, true, false);
    }

    Brush transformImageBrush(Ref<IDOMImageBrush> brush, const State& state) override {
        State inside = state;
        // The brush's own transform is not applied here; the state has to contain it already.
        multiplyMatrix(inside.matrix, mapViewboxToViewport(brush->getViewbox(), brush->getViewport()));
        const shared_ptr<IDOMImage> image = brush->getImageSource();
        const shared_ptr<IDOMImage> reduced = transform(image, inside);
        // The same pointer means that the image was left alone, so the brush can stay as well.
        if (reduced == image)
            return brush;
        const shared_ptr<IDOMImageBrush> copy = cloneObject(*brush, getFactory());
        copy->setImageSource(reduced);
        // The new size is rounded, so a viewbox has to be stretched with it to show the same.
        const shared_ptr<IImageFrame> before = image->getImageFrame(getFactory()),
                                      after = reduced->getImageFrame(getFactory());
        // This is the new size in inches divided by the old one. If 1001 pixels at 300 per inch
        // become 334 at 100 per inch, the factor is 3.34 / 3.3367, or about 1.001.
        const double x = after->getWidth() / after->getXResolution() * before->getXResolution() / before->getWidth();
        const double y = after->getHeight() / after->getYResolution() * before->getYResolution() / before->getHeight();
        const Rect box = brush->getViewbox();
        copy->setViewbox({box.x * x, box.y * y, box.width * x, box.height * y});
        return copy;
    }

    Brush transformMaskedBrush(Ref<IDOMMaskedBrush> brush, const State& state) override {
        if (brush->getSubBrush()->getBrushType() != eImageBrush)
            return CTransformCommon::transformMaskedBrush(brush, state);
        // This leaves both the picture and its mask as they are.
        if (!m_maskedImages)
            return brush;
        // The note in the state merely points to this record, so it has to outlive the call that
        // gets the state.
        CMaskedUse use;
        // If the rule stays null, the picture is judged by that of its own kind.
        if (m_followMask && findColorSpace(*brush->getImageSource()))
            use.rule = &selectRule(*brush->getImageSource()->getImageFrame(getFactory()));
        const bool hidesPixels = hidesPixelsOf(*brush, static_cast<IDOMImageBrush&>(*brush->getSubBrush()));
        if (hidesPixels)
            use.mask = brush->getImageSource();
        State inside = state, ofMask = state;
        inside.note = &use;
        // The picture has to come first, as its final size sets the lower limit for the mask.
        const auto result = staticCast<IDOMMaskedBrush>(transformSubBrush(brush, inside));

        CMaskedUse useOfMask;
        // Otherwise the least sizes stay 0, and the limit has no effect on the mask.
        if (hidesPixels) {
            const auto picture = staticCast<IDOMImageBrush>(result->getSubBrush());
            const shared_ptr<IImageFrame> frame = picture->getImageSource()->getImageFrame(getFactory());
            useOfMask.leastWidth = frame->getWidth();
            useOfMask.leastHeight = frame->getHeight();
        }
        // The mask is now handled like a plain image brush, which expects the brush's transform in
        // the matrix.
        multiplyMatrix(ofMask.matrix, brush->getTransform());
        ofMask.note = &useOfMask;
        return transformImageBrush(result, ofMask);
    }

    // An image painted through a mask may come out differently than without one. Were the note
    // left out of the key, a result cached for one use could be taken for the other.
    void hashState(uint64_t& key, const State& state) override {
        CTransformCommon::hashState(key, state);
        const CMaskedUse* masked = state.note.get<CMaskedUse>();
        if (!masked)
            return;
        hashValue(masked->rule, key);
        hashValue(masked->leastWidth, key);
        hashValue(masked->leastHeight, key);
        if (masked->mask)
            hashHashable(*masked->mask, key);
    }

private:
    struct CRule {
        eMethod method = Filter::eBicubic;
        float resolution = 0, threshold = 0;

        // The resolution that an image is to have, from its own and the scale at which it is drawn.
        double reduce(double native, double scale) const {
            // An image that is meant to have just the target's resolution has it only nearly.
            const double effective = native / scale * (1 - 1e-6);
            // An image of 600 pixels per inch drawn at half size has 1200 on the page. For a
            // resolution of 150 it gets 150 * 0.5 = 75 of its own. The second comparison prevents
            // enlarging when the threshold is set below the resolution.
            return effective > threshold && effective > resolution ? resolution * scale : native;
        }
    };

    double reduce(const CRule& rule, double native, double scale) const {
        const double reduced = rule.reduce(native, scale);
        // The factor is rounded down to a power of two. From 600 to a wanted 100 it is 6, so 600 /
        // 4 = 150 remains; a factor below 2 leaves the native value.
        return m_onlyHalves ? native / std::exp2(std::floor(std::log2(native / reduced))) : reduced;
    }

    // The state's note for an image that is painted through a mask, and for the mask.
    struct CMaskedUse {
        const CRule* rule = nullptr; // that of the mask, if the image is to follow it
        shared_ptr<IDOMImage> mask;  // null if it can't be told which pixels it hides
        // A mask keeps at least as many pixels as its image has in the end. Larger ones would show what it hid.
        uint32_t leastWidth = 0, leastHeight = 0;

        static double limit(double resolution, double native, uint32_t size, uint32_t least) {
            // The inner product is the resolution at which the side has the least number of
            // pixels. A mask of 1000 pixels at 300 per inch, whose image ends with 500, keeps at
            // least 150. The minimum prevents enlarging a mask that is smaller than its image.
            return std::max(resolution, std::min(native, native * least / size));
        }
    };

    // True if the mask and the image both lie on the same area as a whole.
    bool hidesPixelsOf(IDOMMaskedBrush& masked, IDOMImageBrush& picture) const {
        const auto showsAll = [this](IDOMImageBrush& brush) {
            constexpr double tolerance = 0.001; // in units of the page
            const Rect box = brush.getViewbox(), all = getImageViewbox(getFactory(), *brush.getImageSource());
            return std::abs(box.x) + std::abs(box.y) < tolerance && std::abs(box.width - all.width) < tolerance &&
                   std::abs(box.height - all.height) < tolerance;
        };
        // The value is discarded. What counts is that the mask can be hashed at all, since
        // hashState puts it into the key.
        uint64_t hash = 0;
        return picture.getTileMode() == eTileNone && masked.getViewport() == picture.getViewport() &&
               masked.getTransform() == picture.getTransform() && findColorSpace(*masked.getImageSource()) &&
               findColorSpace(*picture.getImageSource()) && showsAll(masked) && showsAll(picture) &&
               masked.getImageSource()->hash(hash);
    }

    static size_t indexOf(eImageKind kind) {
        // The kind is used as an index, so a number beyond the enumeration must not get through.
        requireArgument(kind <= eMono);
        return kind;
    }
    CRule& edit(eImageKind kind) {
        // The setters of a rule come through here, so they can't forget to announce the change.
        settingsChanged();
        return m_rules[indexOf(kind)];
    }

    CRule& selectRule(IImageFrame& frame) {
        shared_ptr<IDOMColorSpace> space = frame.getColorSpace();
        // This is tested before looking through a palette, so a one-bit image with two palette
        // colours counts as mono, too.
        if (space->getNumComponents() == 1 && frame.getBitsPerComponent() == 1)
            return m_rules[eMono];
        // An indexed image has one component whatever its colours are, so the space of its palette
        // decides between gray and colour.
        if (const auto indexed = dynamicCast<IDOMColorSpaceIndexed>(space))
            space = indexed->getUnderlyingSpace();
        return m_rules[space->getNumComponents() == 1 ? eGray : eColor];
    }

    // The order is that of eImageKind. A resolution of 0 keeps a rule from having any effect.
    std::array<CRule, 3> m_rules = {CRule{}, CRule{}, CRule{Filter::eSubsample}};
    uint64_t m_leastPixels = 0;
    bool m_onlyHalves = false;
    bool m_maskedImages = true;
    bool m_followMask = false;
    bool m_keepsHardMasks = false;
    const bool m_cachesImages = dizGetEnv("VEXA_DONT_CACHE_DOWNSAMPLED_IMAGES").empty();
};

} // namespace

shared_ptr<IImageDownsamplerTransform> IImageDownsamplerTransform::create(const shared_ptr<IDrunVexa>& root,
                                                                          const shared_ptr<IAbort>& abort) {
    return new CRCObjectSingle<CImageDownsamplerTransform>(root, abort);
}

} // namespace DrunVexa
