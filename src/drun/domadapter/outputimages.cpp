// Images in PDF jobs. An image keeps its soft mask, its alternates and its layers, is written once however often it is
// painted, and where that can be its data is copied. What has to be decoded goes the way of all rows
// (images.cpp).
#include "drun/domadapter/images.h"

#include "common/pdfobjects/pdfobject.h"
#include "controller/attempt.h"
#include "controller/edlerror.h"
#include "controller/losses.h"
#include "controller/values/edlhash.h"
#include "dom/domclone.h"
#include "dom/domhashing.h"
#include "dom/geometry/domgeometry.h"
#include "dom/nodes/contentdetails.h"
#include "dom/paint/dommaskedbrush.h"
#include "dom/resources/domiccprofile.h"
#include "dom/resources/domimagefilter.h"
#include "drun/domadapter/brushmasks.h"
#include "drun/domadapter/imagearea.h"
#include "drun/domadapter/outputstate.h"
#include "drun/domadapter/passthrough.h"
#include "drun/domadapter/sdkobject.h"
#include "drun/engineterms.h"
#include "rip/graphics/image.h"

#include <utility>

namespace DIZ::domadapter {

// A brush, taken apart into what an image XObject is made of.
struct CWrittenImage {
    shared_ptr<IDOMImageBrush> painted;  // whose rows would be sent: the picture, or the brush with the hard mask
    shared_ptr<IDOMImageBrush> picture;  // null for a stencil
    shared_ptr<IDOMMaskedBrush> mask;    // a hard one, or the stencil
    shared_ptr<IDOMImageBrush> softMask; // gray
    std::optional<CEncodedImage> encodedPicture, encodedMask;
    bool isWhole = false;     // the viewbox takes in all samples
    bool hasHardMask = false; // The device gets a mask of one bit with the picture.
    // What the device is told before the image.
    int32_t softMaskNumber = -1;
    std::vector<adapter_alternate> alternates;
    shared_ptr<DrunVexa::IOptionalContentDetails> layers;
    shared_ptr<DrunVexa::IPDFObject> entries, maskEntries;

    CWrittenImage(CPageContext& page, const shared_ptr<IDOMImageBrush>& brush, bool mayCopy);

    bool isEncoded() const { return (!picture || encodedPicture) && (!mask || encodedMask); }
    const IDOMImageBrush& placed() const { return picture ? *picture : *mask; }
    uint64_t getKey(bool asSoftMask) const;
    void announce(rip_context* ctx) const;
};

CWrittenImage::CWrittenImage(CPageContext& page, const shared_ptr<IDOMImageBrush>& brush, bool mayCopy)
    : painted(brush), picture(brush), mask(dynamicCast<IDOMMaskedBrush>(brush)), layers(brush->getOptionalContent()) {
    IEDLClassFactory* factory = page.factory;
    if (mask) {
        picture = findMaskedPicture(factory, *mask);
        maskEntries = getPermittedEntries(mask->getPDFImageDictionary(), page.job_flags);
        if (page.pageHasTransparency && keepsItsAlpha(factory, *mask)) {
            softMask = withImage(factory, *mask, mask->getImageSource());
            softMask->setPDFImageDictionary(std::exchange(maskEntries, nullptr));
            painted = picture;
            mask = nullptr;
        }
    }
    entries = picture ? getPermittedEntries(picture->getPDFImageDictionary(), page.job_flags)
                      : std::exchange(maskEntries, nullptr);
    isWhole = showsWholeImage(factory, placed());

    if (mayCopy && picture)
        encodedPicture = CEncodedImage::ofPicture(factory, imageWithProfile(factory, *picture), page.job_flags);
    if (mayCopy && mask)
        // A plain mask must not cost a photograph its quality.
        encodedMask =
            CEncodedImage::ofMask(factory, mask->getImageSource(), page.job_flags, encodedPicture.has_value());
    hasHardMask = picture && mask;
    if (encodedPicture || mask || softMask || !page.pageHasTransparency)
        return;
    const eExtraChannelType extra = extraChannelOf(factory, *picture->getImageSource());
    if (extra == eECAlpha || extra == eECPremultipliedAlpha) {
        const auto alpha =
            IDOMImageChannelSelectorFilter::create(factory, IDOMImageChannelSelectorFilter::eExtraChannel, 0);
        softMask = withImage(factory, *picture, IDOMFilteredImage::create(factory, picture->getImageSource(), alpha));
        painted = picture = dynamicCast<IDOMImageBrush>(makeOpaque(factory, picture, page.findings.lastGradient));
    } else {
        hasHardMask = extra != eECNone;
    }
}

// Tells the image from others, wherever it is placed; 0: it can't be told. What a viewbox cuts off isn't written,
// unless the image is encoded: such data can't be cut.
uint64_t CWrittenImage::getKey(bool asSoftMask) const {
    uint64_t key = picture ? domHashImageBrush(*painted) : 0;
    if ((!isWhole && isEncoded()) || (picture ? key == 0 : !mask->getImageSource()->hash(key)))
        return 0;
    if (!isWhole && !picture)
        hashRect(mask->getViewbox(), key);
    hashValue(std::array{asSoftMask, !picture, placed().getInterpolate()}, key);
    hashValue(softMaskNumber, key);
    hashValue(
        std::array{layers ? layers->hash() : 0, entries ? entries->hash() : 0, maskEntries ? maskEntries->hash() : 0},
        key);
    // Alternates are rare, and the device writes equal images once in any case.
    return alternates.empty() ? key : 0;
}

void CWrittenImage::announce(rip_context* ctx) const {
    if (int32_t number = softMaskNumber; number >= 0)
        check(dev_ask<control::adapter_softmask>(ctx, number));
    if (std::vector<adapter_alternate> list = alternates; !list.empty())
        check(dev_ask<control::adapter_alternates>(ctx, list));
    if (layers)
        check(dev_ask<control::adapter_optional_content>(ctx, toEngine(layers.get())));
    if (entries)
        check(dev_ask<control::adapter_image_dictionary>(ctx, toEngine(entries.get())));
    if (maskEntries)
        check(dev_ask<control::adapter_mask_dictionary>(ctx, toEngine(maskEntries.get())));
}

// Pages may show many parts of a large picture. The first parts are written by themselves, and so are all parts that
// lie side by side. But once they have more samples than two of the whole, they must overlap, and the whole takes less
// room than the next ones would. Returns the brush that shows all of the picture then, and otherwise null.
static shared_ptr<IDOMImageBrush> findWholePicture(CPageContext& page, IDOMImageBrush& part) {
    constexpr uint64_t mostTimes = 2;
    uint64_t key = 0;
    const uint64_t keyOfPart = domHashImageBrush(part);
    if (part.getBrushType() != eImageBrush || keyOfPart == 0 || !part.getImageSource()->hash(key))
        return nullptr;
    const CSampleGrid grid = CSampleGrid::of(page.factory, *part.getImageSource());
    const Rect box = part.getViewbox(), port = part.getViewport();
    const CPixelArea area = areaOf(box, grid);
    COutputState::CWrittenParts& parts = page.output->imageParts[key];
    if (!(area.width > 0) || !(area.height > 0) || parts.keys.contains(keyOfPart))
        return nullptr;
    const uint64_t samples = uint64_t(area.x1 - area.x0) * uint64_t(area.y1 - area.y0);
    if (parts.samples + samples <= mostTimes * grid.width * grid.height) {
        parts.samples += samples;
        parts.keys.insert(keyOfPart);
        return nullptr;
    }
    const double unitsAcross = box.width / area.width, unitsDown = box.height / area.height;
    const double sx = port.width / box.width, sy = port.height / box.height;
    const Rect all{0, 0, grid.width * unitsAcross, grid.height * unitsDown};
    const shared_ptr<IDOMImageBrush> whole = cloneObject(part, page.factory);
    whole->setViewbox(all);
    whole->setViewport({port.x - box.x * sx, port.y - box.y * sy, all.width * sx, all.height * sy});
    return showsWholeImage(page.factory, *whole) ? whole : nullptr;
}

shared_ptr<DrunVexa::IPDFObject> getPermittedEntries(const shared_ptr<DrunVexa::IPDFObject>& object,
                                                     uint32_t jobFlags) {
    shared_ptr<DrunVexa::IPDFDictionary> entries = dynamicCast<DrunVexa::IPDFDictionary>(object);
    const auto leaveOut = [&entries](const char* key) {
        if (entries && entries->get(key)) {
            entries = dynamicCast<DrunVexa::IPDFDictionary>(entries->clone());
            entries->remove(key);
        }
    };
    if (jobFlags & (dom_pdf_a | dom_pdf_x)) {
        for (const char* forbidden : {"OPI", "Ref", "Subtype2", "PS"})
            leaveOut(forbidden);
        // An application's private data is valid only with the date of its last change, and to some validators that
        // date only with the data.
        if (entries && !(entries->get("LastModified") && entries->get("PieceInfo")))
            for (const char* unpaired : {"LastModified", "PieceInfo"})
                leaveOut(unpaired);
    }
    return entries && entries->getLength() > 0 ? entries : nullptr;
}

CPaintTask CImages::writeImage(shared_ptr<IDOMImageBrush> brush, CColorManagement management, eImageRole role,
                               int32_t* number, bool mayCopy) {
    std::optional<CWrittenImage> opened;
    try {
        opened.emplace(m_page, brush, mayCopy);
    } catch (const IEDLError& error) {
        if (isFatal(error))
            throw;
        reportLossOf(lossImageLeftOut, originOf(brush->getImageSource()));
        co_return;
    }
    CWrittenImage& image = *opened;
    if (!image.isWhole && role != eImageRole::painted) // only a clip could hide the rest
        image.encodedPicture.reset();
    if (!image.isWhole && role == eImageRole::painted && !image.isEncoded())
        if (const shared_ptr<IDOMImageBrush> whole = findWholePicture(m_page, *brush)) {
            const CPlace place =
                m_space.enter(Matrix(), IDOMPathGeometry::createFromRect(m_page.factory, brush->getViewport(), true,
                                                                         brush->getTransform()));
            if (!m_space.clipIsEmpty())
                co_await writeImage(whole, management);
            co_await m_space.leave(place);
            co_return;
        }

    // The images that this one refers to come first.
    if (role == eImageRole::painted && !(m_page.job_flags & dom_pdf_a))
        for (const shared_ptr<IDOMPDFAlternateImage>& alternate : brush->getAlternateImages()) {
            int32_t written = -1;
            co_await writeImage(alternate->getBrush(), management, eImageRole::alternate, &written);
            if (written >= 0)
                image.alternates.push_back(
                    {written, alternate->isDefaultForPrinting(), toEngine(alternate->getOptionalContent().get())});
        }
    if (image.softMask) {
        {
            const CSurroundingsGuard around(m_around);
            ++m_around.softMaskDepth;
            co_await writeImage(image.softMask, management, eImageRole::softMask, &image.softMaskNumber);
        }
        if (image.softMaskNumber < 0)
            co_return; // it covers nothing
    }

    uint64_t key = image.getKey(role == eImageRole::softMask);
    // The device turns a hard mask into a soft one where the image is translucent, and the two don't serve everywhere.
    if (const tr_params& now = m_around.transparency; key && image.hasHardMask)
        hashValue(std::array{tr_is_plain(now), now.soft_mask != 0, m_around.knockout}, key);
    auto& numbers = m_page.output->imageNumbers;
    const int32_t known = key && numbers.contains(key) ? numbers[key] : -1;
    int32_t last = -1;
    check(dev_ask<control::adapter_last_image>(m_ctx, last));
    image.announce(m_ctx);
    if (role != eImageRole::painted)
        check(dev_ask<control::adapter_nested>(m_ctx));
    if (role == eImageRole::softMask)
        check(dev_ask<control::adapter_is_mask>(m_ctx));

    bool refused = false;
    if (known >= 0 || image.isEncoded())
        co_await sendWholeImage(image, management, known, refused);
    else
        co_await paintRows(*image.painted, management);

    last = -1;
    check(dev_ask<control::adapter_last_image>(m_ctx, last));
    check(dev_ask<control::adapter_image_done>(m_ctx));
    if (refused) {
        co_await writeImage(brush, management, role, number, false);
        co_return;
    }
    if (key && last >= 0)
        numbers[key] = last;
    if (number)
        *number = last;
}

// Sends an image without its rows: by the number under which it was written before, or as its compressed data.
CPaintTask CImages::sendWholeImage(CWrittenImage& image, CColorManagement management, int32_t number, bool& refused) {
    const IDOMImageBrush& brush = image.placed();
    const CSampleGrid grid = CSampleGrid::of(m_page.factory, *brush.getImageSource());
    const CPixelArea area = areaOf(brush.getViewbox(), grid);
    if (area.x1 <= area.x0 || area.y1 <= area.y0)
        co_return;

    shared_ptr<IDOMColorSpace> space;
    if (image.picture) {
        space = image.encodedPicture ? image.encodedPicture->getSpace()
                                     : brush.getImageSource()->getColorSpace(m_page.factory);
        m_colors.setRenderingIntent(management, space.get());
        if (space && number < 0)
            co_await m_colors.setColorSpace(space);
    } else if (const shared_ptr<IDOMBrush> fill = image.mask->getSubBrush()) {
        eBrushUse use = eBrushUse::paint;
        co_await m_brushes.setBrush(*fill, management, use);
        if (use == eBrushUse::nothing)
            co_return;
    }
    sendTransparency();

    // An image that was written before has only the samples that show.
    const bool isCut = number >= 0 && !image.isWhole;
    const Rect viewport = brush.getViewport();
    const double sx = viewport.width / area.width, sy = viewport.height / area.height;
    const int32_t column = isCut ? area.x0 : 0, row = isCut ? area.y0 : 0;
    const Matrix fromSamples{sx, 0, 0, sy, viewport.x - (area.x - column) * sx, viewport.y - (area.y - row) * sy};
    dist_encoded_image encoded;
    image_record& record = encoded.image;
    record.kind = image.picture ? image_kind::image : image_kind::stencil;
    record.matrix = engineMatrix(concat(concat(fromSamples, brush.getTransform()), toMatrix(state().ctm)));
    record.width = record.mask_width = isCut ? area.x1 - area.x0 : static_cast<int32_t>(grid.width);
    record.height = record.mask_height = isCut ? area.y1 - area.y0 : static_cast<int32_t>(grid.height);
    const auto outline = [&] {
        return IDOMPathGeometry::createFromRect(m_page.factory, viewport, true, brush.getTransform());
    };
    if (number >= 0) {
        record.ncomps = space ? space->getNumComponents() : 0;
        adapter_image_repeat repeat{number, &record};
        const CPlace place = m_space.enter(Matrix(), cutsSamples(area) ? outline() : nullptr);
        co_await engine(dev_ask<control::adapter_reuse>(m_ctx, repeat));
        co_await m_space.leave(place);
        co_return;
    }

    if (image.picture) {
        image.encodedPicture->describePicture(encoded);
        record.interpolate = m_page.interpolates(*image.picture);
    }
    if (image.mask) {
        refused = !image.encodedMask->describeMask(encoded);
        if (refused)
            co_return;
        record.mask_interpolate = m_page.interpolates(*image.mask);
    }
    const CPlace place = m_space.enter(Matrix(), image.isWhole ? nullptr : outline());
    record.colour = space ? &state().colour : nullptr;
    const rip_status status = dev_ask<control::image_encoded>(m_ctx, encoded);
    refused = status == rip_status::handled;
    co_await engine(status);
    co_await m_space.leave(place);
}

} // namespace DIZ::domadapter

uint64_t DIZ::domHashImageBrush(const IDOMImageBrush& brush) {
    const auto* mask = dynamic_cast<const IDOMMaskedBrush*>(&brush);
    const shared_ptr<IDOMImageBrush> picture = mask ? dynamicCast<IDOMImageBrush>(mask->getSubBrush()) : nullptr;
    if (mask && (!picture || picture->getBrushType() != eImageBrush || !domadapter::landsOnSameArea(*mask, *picture)))
        return 0;
    uint64_t key = 0;
    for (const IDOMImageBrush* part : {&brush, static_cast<const IDOMImageBrush*>(picture.get())}) {
        if (!part)
            continue;
        const shared_ptr<IDOMICCProfile> profile = part == mask ? nullptr : part->getColorProfile();
        hashRect(part->getViewbox(), key);
        hashValue(part->getInterpolate(), key);
        if (!hashHashable(*part->getImageSource(), key) || !hashOptional(profile, key))
            return 0;
    }
    return key;
}
