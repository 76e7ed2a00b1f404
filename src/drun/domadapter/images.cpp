#include "drun/domadapter/images.h"

#include "common/libpack/imagefilters.h"
#include "controller/attempt.h"
#include "controller/edlerror.h"
#include "controller/losses.h"
#include "controller/values/edlhash.h"
#include "dom/domclone.h"
#include "dom/geometry/domgeometry.h"
#include "dom/nodes/contentdetails.h"
#include "dom/paint/domimagebrush.h"
#include "dom/paint/dommaskedbrush.h"
#include "dom/resources/domimage.h"
#include "dom/resources/domimagefilter.h"
#include "drun/domadapter/brushmasks.h"
#include "drun/domadapter/imagearea.h"
#include "drun/domadapter/imagerows.h"
#include "drun/domadapter/jpegdamage.h"
#include "drun/domadapter/outputstate.h"
#include "drun/domadapter/reducedmask.h"
#include "drun/engineterms.h"
#include "drunvexa/renderparameters.h"
#include "rip/colour/colour.h"
#include "rip/graphics/adapterrequests.h"
#include "rip/graphics/image.h"
#include "rip/graphics/pagerecord.h"
#include "rip/images/downsample.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <cstring>
#include <numeric>
#include <optional>
#include <utility>

namespace DIZ::domadapter {
namespace {

constexpr uint64_t perConvertedByte = 1;
// A written page decodes most images once, and needs no samples afterwards. It keeps those that it opens again.
constexpr uint32_t usesUntilKept = 2;

// Returns about how many nanoseconds it takes to decode so many pixels. The bytes are those of the samples that are
// read: where colours were converted, a scan has many more of them than its data, and they cost far less.
uint64_t workToDecode(const shared_ptr<IDOMImage>& image, uint64_t pixels, uint64_t bytes) {
    switch (image->getImageType()) {
    case eImageJPEG:
    case eImageFlate:
    case eImageRendered:
        return bytes;
    case eImageJPX:
        return 20 * bytes;
    case eImageJBIG2:
        return bytes + 7 * pixels;
    case eImageCCITT:
        return bytes + pixels / 2;
    default: // LZW, for example
        return (dynamic_cast<const IDOMWMPImage*>(originOf(image)) ? 20 : 5) * bytes;
    }
}

// Tells whether this drawing used the image not long ago, so that its samples are still kept. All threads fill the
// cache that keeps them. If that were asked, the price of an image would depend on their number.
bool wasUsed(CPageContext& page, const shared_ptr<IDOMImage>& image, uint64_t bytes) {
    uint64_t key = 0;
    if (!image->hash(key))
        return false;
    if (page.usedImages.get(key))
        return true;
    page.usedImages.insert(key, true, bytes);
    return false;
}

// Returns what a written page knows of the image, or null if it can't be told from others.
CPageContext::CWrittenSamples* writtenSamplesOf(CPageContext& page, IDOMImage& image) {
    uint64_t key = 0;
    return image.hash(key) ? &page.findings.writtenSamples[key] : nullptr;
}

// This is the work that reading a row takes. A sheet of labels reads gigabytes of kept samples in a second, but
// decoding them for each label would take minutes.
struct CRowWork {
    uint64_t shown = 0;
    uint64_t hidden = 0; // Rows above those that show are decoded, too, and by many decoders also those below.

    uint64_t skipped() const {
        constexpr uint64_t perSkippedRow = 20;
        return perSkippedRow + hidden;
    }

    static CRowWork of(CPageContext& page, const shared_ptr<IDOMImage>& image, IImageFrame& frame) {
        constexpr uint64_t perKeptRow = 100, keptBytesInUnit = 2;
        if (page.output) { // The rows may be made of a far finer image. The device counts how it compresses them.
            const uint64_t all = frame.getSourceBytes(), bytes = all / std::max(frame.getHeight(), 1U);
            const uint64_t pixels = frame.getWidth() * bytes / std::max<uint64_t>(frame.getRowBytes(), 1);
            const bool isUsed = wasUsed(page, image, all);
            const CPageContext::CWrittenSamples* const samples = writtenSamplesOf(page, *image);
            if (isUsed && samples && samples->kept && samples->uses > usesUntilKept && frame.isRandomAccess())
                return {perKeptRow + frame.getRowBytes() / keptBytesInUnit, 0};
            // What the decoder of a PDF image gave is kept, but not what filters made of it.
            const bool isDecoded = isUsed && dynamic_cast<const IDOMPDFImage*>(originOf(image));
            const uint64_t work = perKeptRow + (isDecoded ? bytes : workToDecode(image, pixels, bytes));
            return {work, work};
        }
        const uint64_t bytes = frame.getRowBytes();
        if (wasUsed(page, image, bytes * frame.getHeight()))
            return {perKeptRow + bytes / keptBytesInUnit, 0};
        const uint64_t decoding = perKeptRow + workToDecode(image, frame.getWidth(), bytes);
        return {decoding, decoding};
    }
};

// The rows pay for decoding pictures of their size. Some data hold far more than shows, such as JBIG2 regions that lie
// outside the picture or upon each other. This counts what more they took, once for each band. In the page's sum it
// counts once, as the picture is opened for all bands.
rip_status spendOnOpening(rip_context* ctx, const shared_ptr<IDOMImage>& image, IImageFrame* frame) {
    const uint64_t work = frame ? frame->getWork() : 0;
    if (work == 0)
        return rip_status::ok;
    const uint64_t paidByRow = workToDecode(image, frame->getWidth(), frame->getRowBytes()) * frame->getHeight();
    uint64_t key = 0;
    if (work <= paidByRow || !image->hash(key))
        return rip_status::ok;
    constexpr char asOpened = 'o'; // It tells this from the use of the image's rows.
    hashValue(asOpened, key);
    CPageContext& page = *getPageContext(ctx);
    auto& known = page.usedImages;
    if (known.get(key))
        return rip_status::ok;
    known.insert(key, true, 0);
    bool isFirst = !page.facts;
    if (page.facts)
        std::call_once(page.facts->getResizedImage(key).made, [&] { isFirst = true; });
    return isFirst ? rip_spend(ctx, work - paidByRow) : rip_spend_on_shared(ctx, work - paidByRow);
}

// Returns an image that is made once for all bands of the page, and is known by its source and these numbers. It is
// null if none was made, or if the source can't be told from others.
template<class F, class... Numbers>
shared_ptr<IDOMImage> keptImage(CPageContext& page, IDOMImage& source, F&& make, const Numbers&... numbers) {
    uint64_t key = 0;
    if (!source.hash(key))
        return nullptr;
    (hashValue(numbers, key), ...);
    CPageFacts::CResizedImage& kept = page.facts->getResizedImage(key);
    std::call_once(kept.made, [&] { kept.image = make(); });
    return dynamicCast<IDOMImage>(kept.image);
}

// An image that the page opens again is decoded into a cached image, of which all later places read the rows.
shared_ptr<IImageFrame> openWrittenFrame(CPageContext& page, const shared_ptr<IDOMImage>& image) {
    CPageContext::CWrittenSamples* const samples = page.cachesImages ? writtenSamplesOf(page, *image) : nullptr;
    if (!samples || ++samples->uses < usesUntilKept)
        return image->getImageFrame(page.factory);
    if (!samples->kept) {
        const shared_ptr<IImageFrame> frame = image->getImageFrame(page.factory);
        // The strips of a damaged TIFF file are read each by itself, and kept rows would end at the first lost one.
        const bool isSoundTIFF = samples->isSound && dynamic_cast<const IDOMTIFFImage*>(originOf(image));
        if (!frame || (frame->isRandomAccess() && !isSoundTIFF))
            return frame;
        samples->kept = IDOMCachedImage::create(page.factory, image, true, true);
    }
    return dynamicCast<IDOMImage>(samples->kept)->getImageFrame(page.factory);
}

// Frames that are costly to open again are decoded once for all bands. All marks of the page that show the same picture
// share one cached image, which answers from its record, so that the file isn't opened to ask for its size and colours.
shared_ptr<IImageFrame> openFrame(CPageContext& page, const shared_ptr<IDOMImage>& image) {
    IEDLClassFactory* factory = page.factory;
    if (!image)
        throw CEngineFailure{rip_status::typecheck};
    shared_ptr<IImageFrame> frame;
    const auto makeCached = [&]() -> shared_ptr<IDOMImage> {
        frame = image->getImageFrame(factory);
        if (!frame || frame->isRandomAccess())
            return nullptr;
        // An HD Photo image is decoded as a whole even for a single row, so its rows are kept from the first band on.
        const bool isImmediate = bool(dynamicCast<IDOMWMPImage>(image));
        return IDOMCachedImage::create(factory, image, true, isImmediate);
    };
    if (page.cachesImages && !page.output && !dynamicCast<IDOMCachedImage>(image))
        try {
            if (const shared_ptr<IDOMImage> cached = keptImage(page, *image, makeCached))
                frame = cached->getImageFrame(factory);
        } catch (const IEDLError& error) { // damaged: its first rows may do
            if (isFatal(error) || !frame)
                throw;
        }
    if (!frame)
        frame = page.output ? openWrittenFrame(page, image) : image->getImageFrame(factory);
    if (!frame)
        throw CEngineFailure{rip_status::typecheck};
    reportDamagedJPEG(image);
    // Readers that smooth an image would draw the colours beneath its mask into the edges.
    if (page.output && page.output->dilateMaskedImages && frame->getBitsPerComponent() == 8 &&
        frame->hasExtraChannel() && !frame->hasAlpha())
        return createMaskDilatorFrame(frame);
    return frame;
}

// The encoder that suits samples which were compressed in this way; 0: no preference.
ps_value preferredFilterOf(eDOMImageType type, bool isBitmap) {
    switch (type) {
    case eImageJPEG:
    case eImageJPX:
        return "DCTEncode"_n;
    case eImageJBIG2:
    case eImageCCITT:
        return isBitmap ? "CCITTFaxEncode"_n : ps_value(rip_status::ok);
    case eImageLZW:
        return std::getenv("VEXA_ALLOW_LZW_PREFERRED") ? "LZWEncode"_n : "FlateEncode"_n;
    case eImageRunLength:
        return std::getenv("VEXA_ALLOW_RLE_PREFERRED") ? "RunLengthEncode"_n : "FlateEncode"_n;
    case eImagePNG:
    case eImageFlate:
        return "FlateEncode"_n;
    default:
        return rip_status::ok;
    }
}

// Returns what a PDF file would have in the place of a JPEG file. It is null where that may be another picture, as it
// is for the inverted inks of some files.
shared_ptr<IDOMPDFImage> asPDFImage(IEDLClassFactory* factory, IDOMJPEGImage& file) {
    const shared_ptr<IImageFrame> frame = file.getImageFrame(factory);
    const size_t channels = frame->getNumChannels();
    if ((channels != 1 && channels != 3) || frame->getBitsPerComponent() != 8)
        return nullptr;
    int32_t transform = channels == 3;
    file.getImageProperties()->getInt(u"ColorTransform", transform);
    return IDOMPDFImage::create(factory, file.getStream(), {eImageJPEG},
                                {new CRCObjectSingle<IDOMPDFImage::DCTParams>(uint32_t(transform))},
                                frame->getColorSpace(), int32_t(frame->getWidth()), int32_t(frame->getHeight()), 8, {},
                                {}, 0, file.isRenderedImage());
}

bool isPhotograph(const IDOMPDFImage& image) {
    const IDOMPDFImage::FilterKinds filters = image.getFilterKinds();
    const shared_ptr<IDOMColorSpace> space = image.getDataColorSpace();
    return !filters.empty() && filters.back() == eImageJPEG && image.getColorKeys().empty() && space &&
           space->getColorSpaceType() != eColorSpaceIndexed;
}

struct CSampleSize {
    double across, down; // in pixels of the device

    static CSampleSize of(const IDOMImageBrush& brush, const CPixelArea& area, const Matrix& toDevice) {
        const Matrix m = concat(brush.getTransform(), toDevice);
        return {std::hypot(m.a, m.b) * brush.getViewport().width / area.width,
                std::hypot(m.c, m.d) * brush.getViewport().height / area.height};
    }
};

// A JPEG image that is much finer than the pixels is decoded at a half, a quarter or an eighth of its size, in far less
// time. Each pixel still gets a sample of its own: the mean of a block, in place of one sample of it. The viewbox goes
// with the image that is returned. What a soft mask hides of a picture is often black, and would darken the edges.
shared_ptr<IDOMImage> withoutNeedlessSamples(CPageContext& page, const shared_ptr<IDOMImage>& image,
                                             const IDOMImageBrush& brush, const Matrix& toDevice, Rect& viewbox) {
    constexpr uint32_t most = 8;
    const auto file = dynamicCast<IDOMJPEGImage>(image);
    const auto data = dynamicCast<IDOMPDFImage>(image);
    if (!(page.job_flags & dom_render) || page.around.isInCell || page.around.transparency.soft_mask ||
        !(file || (data && isPhotograph(*data))))
        return image;
    const CPixelArea area = areaOf(brush.getViewbox(), CSampleGrid::of(page.factory, *image));
    const auto [across, down] = CSampleSize::of(brush, area, toDevice);
    uint32_t subsample = 1;
    while (subsample < most && 2 * subsample * std::max(across, down) <= 1)
        subsample *= 2;
    if (subsample == 1)
        return image;
    const auto reduce = [&]() -> shared_ptr<IDOMImage> {
        const shared_ptr<IDOMPDFImage> source = file ? asPDFImage(page.factory, *file) : data;
        if (!source)
            return nullptr;
        IDOMPDFImage::DecodeParams parameters = source->getDecodeParams();
        parameters.resize(source->getFilterKinds().size());
        const auto dct = dynamicCast<IDOMPDFImage::DCTParams>(parameters.back());
        parameters.back() = new CRCObjectSingle<IDOMPDFImage::DCTParams>(dct ? dct->colorTransform : ~0u, subsample);
        return IDOMPDFImage::create(page.factory, source->getStream(), source->getFilterKinds(), parameters,
                                    source->getDataColorSpace(), source->getWidth(), source->getHeight(),
                                    source->getBitsPerComponent(), source->getDecode(), {}, 0,
                                    source->isRenderedImage(), source->getSourceSerial());
    };
    const shared_ptr<IDOMImage> reduced = keptImage(page, *image, reduce, subsample);
    if (!reduced)
        return image;
    viewbox = {area.x, area.y, area.width, area.height}; // The samples of PDF images are the units of their viewbox.
    return reduced;
}

bool hasOnlyFullSamples(rip_context* ctx, const shared_ptr<IDOMImage>& mask, const shared_ptr<IImageFrame>& frame) {
    const size_t width = frame->getWidth();
    if (width == 0 || frame->getNumChannels() != 1 || frame->getBitsPerComponent() != 8 ||
        frame->getColorSpace()->getColorSpaceType() != eColorSpaceDeviceGray)
        return false;
    CLossReport losses;
    CRowReader rows(mask, frame, 0, losses);
    for (uint32_t row = 0; row < frame->getHeight(); ++row) {
        rip_host_long_poll(ctx);
        if (ctx->pending_interrupt.load(std::memory_order_relaxed) != rip_status::ok)
            throw CEngineFailure{rip_status::interrupt};
        rows.next();
        const uint8_t* const samples = rows.bytes();
        if (rows.lacksRow() || samples[0] != 255 || std::memcmp(samples, samples + 1, width - 1) != 0)
            return false; // Whoever draws the mask tells of its losses.
    }
    losses.repeat();
    return true;
}

// A written pixel is the mean of so many painted ones in each direction.
int32_t samplesPerPixel(const rip_context* ctx) {
    return ctx->gs->page_device ? ctx->gs->page_device->samples_per_pixel : 1;
}

// Returns an image of the alpha alone.
shared_ptr<IDOMImage> alphaOf(CPageContext& page, const shared_ptr<IDOMImage>& image, uint8_t bits) {
    IDOMFilteredImage::Filters filters{
        IDOMImageChannelSelectorFilter::create(page.factory, IDOMImageChannelSelectorFilter::eExtraChannel, 0)};
    if (openFrame(page, image)->getBitsPerComponent() != bits)
        filters.push_back(IDOMImageBitScalerFilter::create(page.factory, bits));
    return IDOMFilteredImage::createWithFilters(page.factory, image, filters);
}

// Returns the mean colours and alpha of an image for each pixel of the device, or null unless its alpha is a screen
// that is finer than the pixels. Its marks may stand `widest` pixels apart. With a stencil, which has that alpha, the
// colours are those of the marks alone.
shared_ptr<IDOMImage> averageScreen(rip_context* ctx, CPageContext& page, const shared_ptr<IDOMImage>& image,
                                    const IDOMImageBrush& brush, double widest, const shared_ptr<IDOMImage>& stencil) {
    constexpr double nearlyOne = 0.95; // device pixels
    constexpr uint64_t perAveragedByte = 2;
    return attempt([&]() -> shared_ptr<IDOMImage> { // Whoever paints the image tells of its damage.
        const shared_ptr<IImageFrame> frame = openFrame(page, image);
        if (!frame->hasExtraChannel())
            return nullptr;
        const CSampleGrid grid = CSampleGrid::of(*frame);
        const auto [across, down] = CSampleSize::of(brush, areaOf(brush.getViewbox(), grid), toMatrix(ctx->gs->ctm));
        if (!(std::min(across, down) < nearlyOne))
            return nullptr;
        const auto resolutionFor = [](double resolution, uint32_t samples, double size) {
            return resolution * (std::clamp(std::round(samples * size), 1.0, double(samples)) / samples);
        };
        const double x = resolutionFor(grid.xResolution, grid.width, across),
                     y = resolutionFor(grid.yResolution, grid.height, down);
        const double scale = 1 / (widest * samplesPerPixel(ctx));
        const auto average = [&]() -> shared_ptr<IDOMImage> {
            const shared_ptr<IDOMImage> alpha = alphaOf(page, image, 8);
            if (!isFineScreen(*openFrame(page, alpha), *alpha, across * scale, down * scale))
                return nullptr;
            IDOMFilteredImage::Filters filters;
            if (stencil)
                filters.push_back(IDOMImageChannelSelectorFilter::create(
                    page.factory, IDOMImageChannelSelectorFilter::eColorChannels, 0));
            filters.push_back(IDOMImageDeindexerFilter::create(page.factory));
            filters.push_back(IDOMImageDownsamplerFilter::create(
                page.factory, x, y, IDOMImageDownsamplerFilter::eAverage, stencil, false, true));
            return IDOMCachedImage::create(
                page.factory, IDOMFilteredImage::createWithFilters(page.factory, image, filters), true, true);
        };
        const shared_ptr<IDOMImage> reduced = keptImage(page, *image, average, x, y, bool(stencil));
        const uint64_t bytes = uint64_t{frame->getRowBytes()} * grid.height;
        if (!wasUsed(page, reduced ? reduced : image, bytes))
            check(rip_spend_on_shared(ctx, workToDecode(image, uint64_t{grid.width} * grid.height, bytes) +
                                               perAveragedByte * bytes));
        return reduced;
    });
}

} // namespace

// What is drawn: a picture, a mask, or a picture with a mask.
struct CImageParts {
    shared_ptr<IImageFrame> picture, mask; // a mask of its own
    shared_ptr<IDOMImage> source;          // the brush's
    shared_ptr<IDOMImage> shown;           // the picture's, or a stencil's
    shared_ptr<IDOMImage> decoded;         // has the picture's samples, in the space that its brush names
    size_t maskChannel = 0;                // of the mask, or of the picture
    bool inPicture = false, soft = false, interpolates = false, maskInterpolates = false;
    bool maskFitsPixels = false; // A sample of it is a pixel of the device.
    Rect viewbox, viewport;
    Matrix transform;
    shared_ptr<IDOMBrush> fill; // of a mask without a picture
    uint64_t reuseKey = 0;

    // The samples that the clip shows.
    int32_t column = 0, row = 0, width = 0, height = 0;
    int32_t maskColumn = 0, maskRow = 0, maskWidth = 0, maskHeight = 0;

    void open(CPageContext& page, const IDOMImageBrush& brush, const Matrix& toDevice) {
        source = shown = brush.getImageSource();
        viewbox = brush.getViewbox();
        const IDOMImageBrush* placed = &brush;
        shared_ptr<IDOMImageBrush> inner;
        if (brush.getBrushType() == eMaskedBrush) {
            mask = openFrame(page, brush.getImageSource());
            maskChannel = mask->getNumChannels() - 1U;
            soft = mask->getBitsPerComponent() > 1 && !mask->hasExtraChannel();
            maskInterpolates = page.interpolates(brush);
            fill = static_cast<const IDOMMaskedBrush&>(brush).getSubBrush();
            if (fill && fill->getBrushType() == eImageBrush) {
                inner = dynamicCast<IDOMImageBrush>(fill);
                decoded = imageWithProfile(page.factory, *inner);
                picture = openFrame(page, decoded);
                // Any other picture is a pattern that the mask is filled with.
                if (inner->getTileMode() == eTileNone && !picture->hasExtraChannel() &&
                    showsAllOf(brush.getViewbox(), CSampleGrid::of(*mask)) &&
                    showsAllOf(inner->getViewbox(), CSampleGrid::of(*picture)) && landsOnSameArea(brush, *inner)) {
                    placed = inner.get();
                    shown = inner->getImageSource();
                    viewbox = inner->getViewbox();
                } else {
                    picture = nullptr;
                }
            }
        } else {
            decoded = imageWithProfile(page.factory, brush);
            picture = openFrame(page, withoutNeedlessSamples(page, decoded, brush, toDevice, viewbox));
            inPicture = picture->hasExtraChannel();
            maskChannel = picture->getNumChannels() - 1U;
            soft = picture->hasAlpha();
        }
        interpolates = picture && page.interpolates(*placed);
        viewport = placed->getViewport();
        transform = placed->getTransform();
    }

    // The hard mask of a PNG file is a channel of its picture. A screen that is finer than the pixels becomes a mask of
    // its own, of which each pixel gets its share. The file may have any colours beneath the holes.
    void splitScreen(rip_context* ctx, CPageContext& page, const IDOMImageBrush& brush) {
        if (!(page.job_flags & dom_render) || !inPicture || soft || !showsAllOf(viewbox, CSampleGrid::of(*picture)))
            return;
        const shared_ptr<IDOMImage> stencil = alphaOf(page, source, 1);
        const shared_ptr<IDOMImage> colours = averageScreen(ctx, page, decoded, brush, 1, stencil);
        const shared_ptr<IImageFrame> reduced = colours ? openFrame(page, colours) : nullptr;
        if (!reduced || int32_t(std::min(reduced->getWidth(), reduced->getHeight())) < smallest * samplesPerPixel(ctx))
            return;
        source = stencil;
        shown = decoded = colours;
        mask = openFrame(page, stencil);
        picture = reduced;
        inPicture = false;
        maskChannel = 0;
    }

    // What a device that writes the image goes by when it compresses it.
    void tellWriter(rip_context* ctx, image_record& image) const {
        image.source_bits = picture ? picture->getBitsPerComponent() : 1;
        const bool isBitmap = image.source_bits == 1 && (!picture || picture->getNumChannels() == 1);
        image.preferred_filter = preferredFilterOf(shown->getImageType(), isBitmap);
        const bool fragmented = picture && picture->getExtraChannelType() == eECFragmentedMask;
        check(shown->isRenderedImage() ? dev_ask<control::image_rendered_begin>(ctx)
                                       : dev_ask<control::image_rendered_end>(ctx));
        check(fragmented ? dev_ask<control::image_fragmented_begin>(ctx) : dev_ask<control::image_fragmented_end>(ctx));
    }

    // Returns false when nothing of it shows. The outline is the caller's.
    bool place(rip_context* ctx, image_record& image, CPageContext& page) {
        const CPixelArea area = areaOf(viewbox, CSampleGrid::of(picture ? *picture : *mask));
        column = area.x0;
        row = area.y0;
        width = area.x1 - area.x0;
        height = area.y1 - area.y0;
        if (width < 1 || height < 1 || !(area.width > 0) || !(area.height > 0))
            return false;
        image.pixel_count = int64_t{width} * height;
        const double sx = viewport.width / area.width, sy = viewport.height / area.height;
        const Matrix fromSamples{
            sx, 0, 0, sy, viewport.x - (area.x - area.x0) * sx, viewport.y - (area.y - area.y0) * sy};
        const rip_matrix& ctm = ctx->gs->ctm;
        const Matrix m = concat(concat(fromSamples, transform), toMatrix(ctm));
        image.matrix = engineMatrix(m);
        image_place(ctx, image, width, height);
        if (!image.outline)
            throw CEngineFailure{rip_status::VMerror};

        fitMaskToPixels(ctx, image, page);

        if (hasMaskOfOtherSize()) {
            maskWidth = static_cast<int32_t>(mask->getWidth());
            maskHeight = static_cast<int32_t>(mask->getHeight());
            return true;
        }
        const int32_t margin = interpolates || maskInterpolates ? 3 : 2;
        const bool renders = page.job_flags & dom_render;
        image_window seen{0, width, 0, height};
        if (renders && page.cropsImages)
            seen = image_rendered_part(ctx, image, width, height, margin, mask || inPicture);
        else if (!renders)
            seen = image_visible_part(ctx, image.matrix, width, height, margin);
        column += seen.x0;
        row += seen.y0;
        width = seen.x1 - seen.x0;
        height = seen.y1 - seen.y0;
        if (renders)
            image.origin = image.mask_origin = {seen.x0, seen.y0};
        else
            image.matrix = image_matrix_from(image.matrix, {seen.x0, seen.y0});
        maskColumn = column;
        maskRow = row;
        maskWidth = width;
        maskHeight = height;
        return width > 0 && height > 0;
    }

    bool hasHardMask() const { return mask && mask->getBitsPerComponent() == 1 && mask->getNumChannels() == 1; }
    bool hasMaskOfOtherSize() const {
        return picture && mask &&
               (mask->getWidth() != picture->getWidth() || mask->getHeight() != picture->getHeight());
    }

private:
    // Small masks are letters and rules, of which pages have thousands, or tiles, whose few pixels can't show a tone.
    static constexpr int32_t smallest = 16; // in written pixels

    // Replaces a hard mask that is finer than the pixels.
    void fitMaskToPixels(rip_context* ctx, image_record& image, CPageContext& page) {
        constexpr double finer = 1.05; // samples for each painted pixel
        const int32_t painted = samplesPerPixel(ctx);
        if (!(page.job_flags & dom_render) || !hasHardMask() || image.orientation == image_orientation::general)
            return;
        const auto maskColumns = int32_t(mask->getWidth()), maskRows = int32_t(mask->getHeight());
        const bool isWholeStencil = !picture && !column && !row && width == maskColumns && height == maskRows;
        if (!isWholeStencil && !picture)
            return;
        rip_matrix& m = image.matrix;
        const bool lies = image.orientation == image_orientation::rows;
        const double acrossScale = double(lies ? m.a : m.b) * width / maskColumns;
        const double downScale = double(lies ? m.d : m.c) * height / maskRows;
        if (std::abs(acrossScale * downScale) * finer * finer > 1)
            return;
        const CMaskAxis across = CMaskAxis::of(acrossScale, lies ? m.tx : m.ty, maskColumns);
        const CMaskAxis down = CMaskAxis::of(downScale, lies ? m.ty : m.tx, maskRows);
        if (std::min(across.pixels, down.pixels) < smallest * painted)
            return;
        const double sampleWidth = std::abs(acrossScale) / painted, sampleHeight = std::abs(downScale) / painted;
        // A screen is kept as itself and any other mask as null, as pages show one image at thousands of places.
        const auto judge = [&] {
            return isFineScreen(*openFrame(page, source), *source, sampleWidth, sampleHeight) ? source : nullptr;
        };
        const bool isScreen = keptImage(page, *source, judge, sampleWidth, sampleHeight) != nullptr;
        // Text would lose its shape without smoothing. A mask of the size of its picture is cropped along with it.
        if (!isScreen && (painted == 1 || (picture && !hasMaskOfOtherSize())))
            return;
        constexpr uint64_t perFittedByte = 2;
        check(rip_spend_on_shared(ctx, uint64_t{mask->getRowBytes()} * mask->getHeight() * perFittedByte));
        const auto fit = [&] {
            return domadapter::fitMaskToPixels(page.factory, *openFrame(page, source), *originOf(source), across, down,
                                               painted, isScreen);
        };
        const shared_ptr<IDOMImage> fitting =
            keptImage(page, *source, fit, across.scale, across.origin, down.scale, down.origin, lies);
        if (!fitting)
            return;
        mask = fitting->getImageFrame(page.factory);
        maskInterpolates = false;
        maskFitsPixels = true;
        if (!picture) {
            width = across.pixels;
            height = down.pixels;
        }
        // The picture grows to whole pixels.
        const auto place = [](const CMaskAxis& axis, int32_t samples, float& scale, float& origin) {
            scale = std::copysign(float(axis.pixels) / float(samples), float(axis.scale));
            origin = float(axis.scale > 0 ? axis.first : axis.first + axis.pixels);
        };
        place(across, width, lies ? m.a : m.b, lies ? m.tx : m.ty);
        place(down, height, lies ? m.d : m.c, lies ? m.ty : m.tx);
        ps_unref(ctx, std::exchange(image.outline, nullptr));
        image_place(ctx, image, width, height);
        if (!image.outline)
            throw CEngineFailure{rip_status::VMerror};
    }
};

namespace {

// Takes a mask of another size in place of the one that `parts` has.
template<class F> void replaceMask(CPageContext& page, CImageParts& parts, int32_t width, int32_t height, F&& make) {
    // Masks of different heights may get the same size.
    const shared_ptr<IDOMImage> mask = keptImage(
        page, *parts.source, [&] { return make(uint32_t(width), uint32_t(height)); }, parts.maskHeight, width, height);
    if (!mask)
        return;
    parts.mask = mask->getImageFrame(page.factory);
    parts.maskWidth = int32_t(parts.mask->getWidth());
    parts.maskHeight = int32_t(parts.mask->getHeight());
}

// The engine would do the same, but for each use of the mask.
void reduceFineMask(CPageContext& page, CImageParts& parts, const image_record& image, int32_t painted) {
    const sample_grid given{parts.maskWidth, parts.maskHeight, 1, 1};
    const sample_grid needed = needed_mask_size(image.matrix, {parts.width, parts.height}, given);
    if (needed.width == given.width && needed.height == given.height)
        return;
    const rip_matrix& m = image.matrix;
    const double across = std::hypot(m.a, m.b) * parts.width / given.width,
                 down = std::hypot(m.c, m.d) * parts.height / given.height;
    replaceMask(page, parts, needed.width, needed.height, [&](uint32_t width, uint32_t height) {
        // Where dots grow to whole samples, a screen would become solid.
        if (!isFineScreen(*openFrame(page, parts.source), *parts.source, across / painted, down / painted))
            return reduceMask(page.factory, *parts.mask, *originOf(parts.source), width, height);
        const auto wholePixels = [](double scale, int32_t samples) {
            return CMaskAxis::of(std::max(std::round(scale * samples), 1.0) / samples, 0, samples);
        };
        return fitMaskToPixels(page.factory, *parts.mask, *originOf(parts.source), wholePixels(across, given.width),
                               wholePixels(down, given.height), 1, true);
    });
}

// The engine gives each row of the coarser grid whole rows of the other. Where rows are few, that could be seen, unless
// they are finer than the pixels.
void fitMaskRows(CPageContext& page, CImageParts& parts, const image_record& image) {
    constexpr int32_t fewRows = 500, enoughRows = 2000;
    const int32_t rows = parts.height, maskRows = parts.maskHeight, most = std::max(rows, maskRows);
    if (most > fewRows || rows % maskRows == 0 || maskRows % rows == 0 ||
        std::hypot(image.matrix.c, image.matrix.d) * rows < most)
        return;
    const int32_t repeats = std::min(maskRows / std::gcd(rows, maskRows), enoughRows / rows);
    replaceMask(page, parts, parts.maskWidth, rows * repeats, [&](uint32_t, uint32_t height) {
        return stretchMask(page.factory, *parts.mask, *originOf(parts.source), height);
    });
}

// A PostScript job keeps the images that it paints several times; 0 for any other.
uint64_t reuseKeyOf(const COutputState& output, const IDOMImageBrush& brush) {
    const auto counted = output.imageOccurrences.find(output.imageOccurrences.empty() ? 0 : domHashImageBrush(brush));
    return counted != output.imageOccurrences.end() && counted->second > 1 ? counted->first : 0;
}

// Returns false when the device needs the rows.
bool paintAgain(rip_context* ctx, const COutputState& output, uint64_t key, const image_record& image) {
    const auto known = output.imageNumbers.find(key);
    adapter_image_repeat repeat{known == output.imageNumbers.end() ? 0 : known->second, &image};
    const rip_status status = dev_ask<control::adapter_reuse>(ctx, repeat);
    check(status);
    return repeat.number != 0 && status != rip_status::handled;
}

void rememberImage(rip_context* ctx, COutputState& output, uint64_t key) {
    int32_t number = -1;
    check(dev_ask<control::adapter_last_image>(ctx, number));
    if (number > 0)
        output.imageNumbers[key] = number;
}

struct CImageRows {
    CLossReport losses; // They are told at the end: a device may leave out the whole image because of them.
    std::optional<CRowReader> picture, mask;

    explicit CImageRows(const CImageParts& parts) {
        if (parts.picture)
            picture.emplace(parts.source, parts.picture, static_cast<uint32_t>(parts.row), losses);
        if (parts.mask)
            mask.emplace(parts.source, parts.mask, static_cast<uint32_t>(parts.maskRow), losses);
    }
    bool haveFirst() { return (!picture || picture->hasFirstRow()) && (!mask || mask->hasFirstRow()); }
    bool areDamaged() const { return (picture && picture->isDamaged()) || (mask && mask->isDamaged()); }
    bool lackRow() const { return (picture && picture->lacksRow()) || (mask && mask->lacksRow()); }
};

// Bands that begin further down can't tell from their own rows whether those above are drawn. All of them ask this, so
// that the page tells of one loss.
bool showsAnyRow(CPageContext& page, const IDOMImageBrush& brush, const Matrix& toDevice) {
    CImageParts whole;
    whole.open(page, brush, toDevice);
    return CImageRows(whole).haveFirst();
}

// Sends the rows to the device chain.
CPaintTask sendRows(rip_context* ctx, image_record& image, const CImageParts& parts, CImageRows& source,
                    CSampleWriter* writer) {
    CPageContext& page = *getPageContext(ctx);
    std::optional<CRowReader>& picture = source.picture;
    std::optional<CRowReader>& mask = source.mask;
    const auto column = static_cast<size_t>(parts.column), maskColumn = static_cast<size_t>(parts.maskColumn);
    const auto width = static_cast<size_t>(parts.width), maskWidth = static_cast<size_t>(parts.maskWidth);
    const shared_ptr<IDOMImage>& decoded = page.output ? parts.decoded : parts.shown;
    const CRowWork work = picture ? CRowWork::of(page, decoded, *parts.picture) : CRowWork();
    const CRowWork maskWork = mask ? CRowWork::of(page, parts.source, *parts.mask) : CRowWork();
    uint64_t workSkipped = 0; // It is spent with the next row that shows.
    std::vector<uint8_t> samples, bits;
    const int32_t rows = picture ? parts.height : 0, maskRows = mask ? parts.maskHeight : 0;
    const int32_t steps = std::max(rows, maskRows);
    for (int32_t i = 0, row = 0, maskRow = 0; i < steps; ++i) {
        // The lower one of both has rows that serve several of the other.
        image.has_row = row < rows && int64_t{i} * rows >= int64_t{row} * steps;
        const bool ownMaskRow = maskRow < maskRows && int64_t{i} * maskRows >= int64_t{maskRow} * steps;
        image.has_mask_row = ownMaskRow || (image.has_row && parts.inPicture);
        image.width = image.width0;
        image.height = image.height0;
        image.mask_width = image.mask_width0;
        image.mask_height = image.mask_height0;
        if (image.has_row) {
            image.row = image.row_count = row++;
            // The first and the last row are read in any case: between them no damage goes unnoticed.
            if (image.takes_shown_rows && image.row > 0 && row < rows && !image_row_is_shown(image.row_place())) {
                picture->skip();
                workSkipped += work.skipped();
                continue;
            }
        }
        rip_host_long_poll(ctx);
        if (ctx->pending_interrupt.load(std::memory_order_relaxed) != rip_status::ok)
            throw CEngineFailure{rip_status::interrupt};
        if (image.has_row) {
            picture->next();
            writer->write(*picture, column, width, samples);
            image.row_data = samples.data();
            if (parts.inPicture)
                writeMask(*picture, parts.maskChannel, column, width, parts.soft, bits);
        }
        if (ownMaskRow) {
            mask->next();
            writeMask(*mask, parts.maskChannel, maskColumn, maskWidth, parts.soft, bits);
        }
        if (image.has_mask_row) {
            image.mask_row_data = bits.data();
            image.mask_row = image.mask_row_count = parts.inPicture ? image.row : maskRow++;
        }
        if (source.areDamaged()) {
            if (!page.output || page.writesPostScript())
                break; // the rest stays unpainted
            // A small file may claim any number of rows. The device refuses an image that misses so much.
            constexpr int64_t mostMissing = 1 << 29;
            if (i < steps / 100 && (steps - i) * std::max(std::ssize(samples), std::ssize(bits)) > mostMissing)
                break;
        }
        // Where sound rows follow, and in a PDF, images are whole. What they miss is hidden by their masks, or white.
        if (source.lackRow()) {
            std::ranges::fill(bits, uint8_t(0));
            if (image.has_row)
                writer->writeBlank(width, page.around.softMaskDepth > 0, samples);
        }
        if (image.has_row && writer->converts())
            co_await engine(rip_spend(ctx, samples.size() * perConvertedByte));
        co_await engine(rip_spend_on_shared(ctx, std::exchange(workSkipped, 0) + (image.has_row ? work.shown : 0) +
                                                     (ownMaskRow ? maskWork.shown : 0)));
        co_await engine(send_image_data(ctx, &image));
    }
    if (source.areDamaged())
        co_return; // Nobody knows how many rows there are.
    const auto hidden = [](IImageFrame& frame, int32_t shown) {
        return frame.getHeight() - static_cast<uint64_t>(shown);
    };
    co_await engine(rip_spend_on_shared(ctx, (picture ? work.hidden * hidden(*parts.picture, rows) : 0) +
                                                 (mask ? maskWork.hidden * hidden(*parts.mask, maskRows) : 0)));
}

// Tells the engine which rows it will get.
void describe(const CImageParts& parts, const CSampleWriter* writer, image_record& image) {
    const bool masked = parts.mask || parts.inPicture;
    image.kind = image_kind::stencil;
    image.bits = 1;
    if (writer) {
        image.kind = masked ? image_kind::masked : image_kind::image;
        image.bits = writer->isWide() ? 16 : 8;
        image.ncomps = static_cast<int32_t>(writer->components());
        image.decode = writer->ranges();
        image.width = image.width0 = parts.width;
        image.height = image.height0 = parts.height;
    }
    if (masked) {
        image.mask_width = image.mask_width0 = parts.maskWidth;
        image.mask_height = image.mask_height0 = parts.maskHeight;
    }
    image.interpolate = parts.interpolates;
    image.mask_interpolate = parts.maskInterpolates;
}

struct CColorCopy : colour_record {
    rip_context* ctx;
    explicit CColorCopy(rip_context* context) : colour_record(), ctx(context) {
        check(colour_copy(ctx, *this, false, ctx->gs->colour));
    }
    CColorCopy(const CColorCopy&) = delete;
    CColorCopy& operator=(const CColorCopy&) = delete;
    ~CColorCopy() { colour_release(ctx, *this); }
};

} // namespace

bool isWhollyOpaque(rip_context* ctx, CPageContext& page, IDOMBrush& brush) {
    if (!(page.job_flags & dom_render) || brush.getBrushType() != eMaskedBrush || brush.getOpacity() != 1)
        return false;
    const auto& masked = static_cast<const IDOMMaskedBrush&>(brush);
    const shared_ptr<IDOMImage> mask = masked.getImageSource();
    const auto judge = [&] {
        return hasOnlyFullSamples(ctx, mask, mask->getImageFrame(page.factory)) ? mask : nullptr;
    };
    constexpr char asSoftMask = 'm'; // It tells this from what else is kept about an image.
    return attempt([&] {             // Whoever paints the image tells of its damage.
        if (!findMaskedPicture(page.factory, masked))
            return false;
        // The first band judges the mask for all, but any band may be the first.
        const CSampleGrid grid = CSampleGrid::of(page.factory, *mask);
        const uint64_t samples = uint64_t{grid.width} * grid.height;
        if (!wasUsed(page, mask, samples))
            check(rip_spend_on_shared(ctx, workToDecode(mask, samples, samples)));
        return keptImage(page, *mask, judge, asSoftMask) != nullptr;
    });
}

shared_ptr<IDOMBrush> fitAlphaToPixels(rip_context* ctx, CPageContext& page, const shared_ptr<IDOMBrush>& brush) {
    const auto placed = dynamicCast<IDOMImageBrush>(brush);
    if (!(page.job_flags & dom_render) || page.around.isInCell || !placed || placed->getBrushType() != eImageBrush ||
        placed->getTileMode() != eTileNone)
        return brush;
    // Letters keep their shape in soft tones, so the marks may stand twice as far apart as those of a hard mask.
    const shared_ptr<IDOMImage> reduced = averageScreen(ctx, page, placed->getImageSource(), *placed, 2, nullptr);
    if (!reduced)
        return brush;
    const shared_ptr<IDOMImageBrush> fitting = cloneObject(*placed, page.factory);
    fitting->setImageSource(reduced);
    return fitting;
}

CPaintTask CImages::paintImage(IDOMImageBrush& brush, const CColorManagement& management) {
    return m_page.writesPDF() ? writeImage(&brush, management) : paintRows(brush, management);
}

// A written page may show any number of photographs and scans: the data of each make room for its samples, however
// often it is painted.
void CImages::makeRoomFor(const shared_ptr<IDOMImage>& image, IImageFrame* frame) {
    constexpr uint64_t samplesPerByte = 100; // Each sample takes no more than a hundredth of a byte's room.
    uint64_t key = 0;
    if (frame && image->hash(key) && m_page.findings.imagesWithRoom.insert(key).second)
        m_ctx->work.add_input(
            std::min(image->countStoredBytes(m_page.factory), frame->getSourceBytes() / samplesPerByte));
}

CPaintTask CImages::paintRows(IDOMImageBrush& brush, const CColorManagement& management) {
    if (const auto layers = brush.getOptionalContent(); layers && m_page.hides(*layers))
        co_return;
    CImageParts parts;
    try {
        parts.open(m_page, brush, toMatrix(state().ctm));
        parts.splitScreen(m_ctx, m_page, brush);
    } catch (const IEDLError& error) {
        if (isFatal(error))
            throw;
        reportLossOf(lossImageLeftOut, originOf(brush.getImageSource()));
        co_return;
    }
    co_await engine(spendOnOpening(m_ctx, parts.shown, parts.picture.get()));
    co_await engine(spendOnOpening(m_ctx, parts.source, parts.mask.get()));
    if (m_page.output) {
        makeRoomFor(parts.shown, parts.picture.get());
        makeRoomFor(parts.source, parts.mask.get());
    }
    if (m_page.writesPostScript())
        parts.reuseKey = reuseKeyOf(*m_page.output, brush);
    if (parts.soft)
        reportMissing("soft edges of images");
    const CSampleGrid grid = CSampleGrid::of(parts.picture ? *parts.picture : *parts.mask);
    const CPlace place = m_space.enter(
        Matrix(), cutsSamples(areaOf(parts.viewbox, grid))
                      ? IDOMPathGeometry::createFromRect(m_page.factory, parts.viewport, true, parts.transform)
                      : nullptr);
    if (!m_space.clipIsEmpty())
        co_await sendImage(brush, parts, management);
    co_await m_space.leave(place);
}

CPaintTask CImages::sendImage(const IDOMImageBrush& brush, CImageParts& parts, const CColorManagement& management) {
    image_record image{};
    const bool shows = parts.place(m_ctx, image, m_page);
    const ps_holder outline(m_ctx, image.outline);
    if (!shows)
        co_return;
    if (m_page.job_flags & dom_render && !parts.maskFitsPixels && parts.hasHardMask() && parts.hasMaskOfOtherSize()) {
        reduceFineMask(m_page, parts, image, samplesPerPixel(m_ctx));
        if (!parts.maskInterpolates) // Otherwise the engine makes smooth rows, and so many that they fit well enough.
            fitMaskRows(m_page, parts, image);
    }

    std::optional<CSampleWriter> writer;
    if (parts.picture) {
        const shared_ptr<IDOMColorSpace> space = parts.picture->getColorSpace();
        m_colors.setRenderingIntent(management, space.get());
        writer.emplace(m_page, *parts.picture);
        if (m_ctx->params.threshold > 0)
            writer->applyThreshold(m_page.factory, m_ctx->params.threshold);
        co_await m_colors.setColorSpace(writer->space());
    } else if (parts.fill) {
        eBrushUse use = eBrushUse::paint;
        Rect bounds = parts.viewport;
        transformRectBounds(parts.transform, bounds);
        const shared_ptr<IDOMBrush> fill = m_brushes.fitToMark(parts.fill, bounds);
        co_await m_brushes.setBrush(*fill, management, use);
        if (use == eBrushUse::nothing)
            co_return;
    }
    CColorCopy colour(m_ctx);
    if (parts.picture && !m_page.output)
        co_await engine(image_colour_install(m_ctx, colour));
    sendTransparency();

    describe(parts, writer ? &*writer : nullptr, image);
    if (m_page.output)
        parts.tellWriter(m_ctx, image);
    image.colour = &colour;
    image.intent = state().rendering_intent;
    if (parts.reuseKey && parts.picture && paintAgain(m_ctx, *m_page.output, parts.reuseKey, image))
        co_return;
    CImageRows rows(parts);
    if (m_page.output && !rows.haveFirst()) { // An image that is begun has to be written whole.
        reportLossOf(lossImageLeftOut, originOf(parts.source));
        co_return;
    }
    const rip_status status = send_image_begin(m_ctx, &image);
    if (status == rip_status::handled)
        co_return;
    co_await engine(status);
    if (!image.skip_data)
        co_await sendRows(m_ctx, image, parts, rows, writer ? &*writer : nullptr);
    if (m_page.output && parts.picture && uint32_t(parts.height) == parts.picture->getHeight())
        if (CPageContext::CWrittenSamples* const samples = writtenSamplesOf(m_page, *parts.decoded))
            samples->isSound = rows.losses.isEmpty();
    const rip_status ended = send_image_end(m_ctx);
    if (ended == rip_status::limitcheck && m_page.output && !m_page.writesPostScript()) {
        reportLossOf(lossImageLeftOut, originOf(parts.source));
        co_return;
    }
    if (rows.areDamaged() && !m_page.output && !showsAnyRow(m_page, brush, toMatrix(state().ctm)))
        reportLossOf(lossImageLeftOut, originOf(parts.source));
    else
        rows.losses.repeat();
    co_await engine(ended);
    if (parts.reuseKey && parts.picture)
        rememberImage(m_ctx, *m_page.output, parts.reuseKey);
}

} // namespace DIZ::domadapter
