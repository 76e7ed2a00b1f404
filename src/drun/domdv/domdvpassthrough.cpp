/*
 * Turns a PDF image XObject into a filled unit square in the page model, keeping the image data in
 * its compressed form where the page model knows the filter. Control runs from passthroughImage
 * through makeBrush and getImage to makeImage, which reads the filter chain and the dictionary and
 * builds either a plain JPEG image or an IDOMPDFImage. makeBrush then joins picture, mask and
 * current paint into one brush, and createImageNode places it. Finished images are shared through
 * the device's cache, keyed by object number, colour space and role. makeBrush also notes whether
 * the image brings its own mask, so hasOwnMask may be asked only after it.
 */
#include "drun/domdv/domdvpassthrough.h"

#include "drun/domdv/formattachments.h"
#include "drun/pdfaccessor.h"

#include "common/libpack/imagecodec.h"
#include "common/pdfobjects/xobjectkeys.h"
#include "controller/attempt.h"
#include "controller/edlerror.h"
#include "controller/values/edlhash.h"
#include "dom/domhashing.h"
#include "dom/paint/componentrange.h"
#include "dom/paint/domcolor.h"
#include "dom/geometry/domgeometry.h"
#include "dom/resources/domimage.h"
#include "dom/resources/domimagefilter.h"
#include "dom/paint/dommaskedbrush.h"
#include "dom/nodes/contentdetails.h"
#include "rip/kernel/config.h"
#include "rip/kernel/dict.h"
#include "rip/kernel/losses.h"
#include "rip/kernel/names.h"
#include "rip/kernel/numbers.h"
#include "rip/pdf/document.h"
#include "controller/losses.h"

#include <algorithm>

namespace DrunVexa {

using namespace DIZ;
using rip::ps_holder;
using rip::ps_value;
using rip::operator""_n;

namespace {

// A name outside the table, such as ASCII85Decode, gives eImageNone. That ends the run of filters
// that getFilters keeps, so such a filter is applied before the data reaches the image. The short
// names mean the same as the long ones.
eDOMImageType getFilterKind(ps_value name) {
    static constexpr std::pair<ps_value, eDOMImageType> kinds[] = {
        {"DCTDecode"_n, eImageJPEG},
        {"JBIG2Decode"_n, eImageJBIG2},
        {"JPXDecode"_n, eImageJPX},
        {"CCITTFaxDecode"_n, eImageCCITT},
        {"FlateDecode"_n, eImageFlate},
        {"LZWDecode"_n, eImageLZW},
        {"RunLengthDecode"_n, eImageRunLength},
        {"DCT"_n, eImageJPEG},
        {"CCF"_n, eImageCCITT},
        {"Fl"_n, eImageFlate},
        {"LZW"_n, eImageLZW},
        {"RL"_n, eImageRunLength},
    };
    for (const auto& [filter, kind] : kinds)
        if (filter == name)
            return kind;
    return eImageNone;
}

// Leaves the image null unless the file has the space and the size, in pixels, that the viewbox comes with.
void takeAsJPEG(IEDLClassFactory* factory, const shared_ptr<IInputStream>& data,
                const shared_ptr<IDOMColorSpace>& space, shared_ptr<IDOMImage>& image, Rect& viewbox) {
    // A file that can't be opened as JPEG ends the attempt with the image still null, and
    // makeImage then builds an IDOMPDFImage from the same data.
    attempt([&] {
        const shared_ptr<IDOMJPEGImage> jpeg = IDOMJPEGImage::create(factory, data);
        const shared_ptr<IImageFrame> frame = jpeg->getImageFrame(factory);
        // The viewbox still holds the dictionary's Width and Height in pixels here. This
        // comparison has to come before the resolution is applied below.
        if (!colorSpacesEqual(frame->getColorSpace(), space) || frame->getWidth() != viewbox.width ||
            frame->getHeight() != viewbox.height)
            return;
        // In a PDF file, an Adobe marker that says RGB holds even where a JFIF header lets other readers expect YCbCr.
        int32_t transform = 1;
        // The 1 set above remains if the file has no such property, so only an explicit 0 turns a
        // file with three components away.
        jpeg->getImageProperties()->getInt(u"ColorTransform", transform);
        if (transform == 0 && space->getNumComponents() == 3)
            return;
        image = jpeg;
        // The viewbox changes from pixels to units of 1/96 inch: 600 pixels at a resolution of 300
        // become 600 * 96 / 300 = 192.
        viewbox.width = viewbox.width * 96 / frame->getXResolution();
        viewbox.height = viewbox.height * 96 / frame->getYResolution();
    });
}

} // namespace

// What getFilters leaves for the image to decode. kinds and params run in parallel, one entry for
// each filter that stays, and data is still encoded with these filters. If kinds is empty, data is
// fully decoded.
struct CPassthroughImage::CFilters {
    IDOMPDFImage::FilterKinds kinds;
    IDOMPDFImage::DecodeParams params;
    shared_ptr<IInputStream> data;

    bool has(eDOMImageType kind) const { return std::find(kinds.begin(), kinds.end(), kind) != kinds.end(); }
};

// A missing dictionary or entry gives the default, but an entry that can't be read as an integer
// throws errUndefined. For a main image, passthroughImage may then leave the image out.
int32_t CPassthroughImage::getInt(const rip::ps_dict* dictionary, ps_value key, int32_t otherwise) const {
    if (!dictionary)
        return otherwise;
    const ps_holder value(m_device.getEngineContext(), m_device.getEntry(dictionary, key));
    int32_t number = otherwise;
    if (!value.get().is_null() && !rip::ps_get_int(value.get(), &number))
        throwError(errUndefined);
    return number;
}

// Unlike getInt, this is lenient: an entry of another type counts as missing and gives the
// default.
bool CPassthroughImage::getBool(const rip::ps_dict* dictionary, ps_value key, bool otherwise) const {
    const ps_holder value(m_device.getEngineContext(), dictionary ? m_device.getEntry(dictionary, key) : rip::ps_null);
    return value.get().is_bool() ? value.get().is_true() : otherwise;
}

// A null params is fine and yields the default of each entry. The concrete type of the result
// depends on kind alone, and makeImage relies on that when it casts the parameters of a JPEG
// filter. Kinds without parameters give null.
CPassthroughImage::Params CPassthroughImage::readParams(eDOMImageType kind, const rip::ps_dict* params,
                                                        const shared_ptr<IDOMColorSpace>& space) const {
    switch (kind) {
    case eImageJPEG:
        // The default is 1 for a space of three components and 0 for any other or none. makeImage
        // compares against the same rule to see whether a JPEG departs from it.
        return new CRCObjectSingle<IDOMPDFImage::DCTParams>(
            uint32_t(getInt(params, "ColorTransform"_n, space && space->getNumComponents() == 3)));
    case eImageJBIG2: {
        // The shared segments are a stream of their own, handed on decoded. Anything but a stream
        // counts as no globals.
        const ps_holder globals(m_device.getEngineContext(),
                                params ? m_device.getEntry(params, "JBIG2Globals"_n) : rip::ps_null);
        return new CRCObjectSingle<IDOMPDFImage::JBIG2Params>(
            rip::pdf_is_stream(globals.get())
                ? m_device.getPdfObjectAccessor().getDecodedStream(globals.get().as<rip::pdf_stream>())
                : nullptr);
    }
    case eImageCCITT: {
        const shared_ptr<IDOMPDFImage::CCITTFaxParams> fax = new CRCObjectSingle<IDOMPDFImage::CCITTFaxParams>;
        fax->k = getInt(params, "K"_n, 0);
        fax->endOfLine = getBool(params, "EndOfLine"_n);
        fax->encodedByteAlign = getBool(params, "EncodedByteAlign"_n);
        // The defaults here matter, since writers leave out entries that equal them: a fax row
        // without Columns is 1728 pixels wide, and rows of 0 leaves the height open.
        fax->columns = getInt(params, "Columns"_n, 1728);
        fax->rows = getInt(params, "Rows"_n, 0);
        fax->endOfBlock = getBool(params, "EndOfBlock"_n, true);
        fax->blackIs1 = getBool(params, "BlackIs1"_n);
        return fax;
    }
    case eImageFlate:
    case eImageLZW: {
        // Both filters share one set of parameters. EarlyChange has a meaning for LZW only, and a
        // predictor of 1 means that the bytes are not predicted.
        const shared_ptr<IDOMPDFImage::FlateLZWParams> predictor = new CRCObjectSingle<IDOMPDFImage::FlateLZWParams>;
        predictor->predictor = getInt(params, "Predictor"_n, 1);
        predictor->colors = getInt(params, "Colors"_n, 1);
        predictor->bitsPerComponent = getInt(params, "BitsPerComponent"_n, 8);
        predictor->columns = getInt(params, "Columns"_n, 1);
        predictor->earlyChange = getInt(params, "EarlyChange"_n, 1);
        return predictor;
    }
    default:
        return nullptr;
    }
}

// The filters at the end of the chain that images know themselves stay; the engine applies the others. A JPEG file
// stays without what has been wrapped around it, so that outputs can take it as it is.
CPassthroughImage::CFilters CPassthroughImage::getFilters(const rip::pdf_stream& stream,
                                                          const shared_ptr<IDOMColorSpace>& space) {
    rip::rip_context* ctx = m_device.getEngineContext();
    CPdfObjectAccessor& accessor = m_device.getPdfObjectAccessor();
    auto* mutableStream = const_cast<rip::pdf_stream*>(&stream);
    const std::vector<ps_value> names = accessor.getFilters(mutableStream);
    // first becomes the index of the first filter that stays. Since decoding stops at a filter's
    // name, that name must not occur earlier in the chain. With Flate, ASCII85, Flate the walk
    // back gives 2, but the name is found at 0, so first moves on to 3 and everything is decoded.
    size_t first = names.size();
    const auto isJPEG = [&names](size_t i) { return i < names.size() && getFilterKind(names[i]) == eImageJPEG; };
    // Walks back from the end over known filters and stops once the filter behind is a JPEG.
    // ASCII85, Flate, DCT gives 2: DCT stays alone and the Flate around it is removed. ASCII85,
    // Flate gives 1.
    while (first > 0 && getFilterKind(names[first - 1]) != eImageNone && !isJPEG(first))
        --first;
    // The data is asked for by the name of the first filter that is to stay.
    while (first < names.size() &&
           std::find(names.begin(), names.end(), names[first]) != names.begin() + int64_t(first))
        ++first;

    CFilters result;
    const ps_value inFull = m_device.getEntry(stream.dictionary, "DecodeParms"_n);
    const ps_holder list(ctx, inFull.is_null() ? m_device.getEntry(stream.dictionary, "DP"_n) : inFull);
    // The index counts from the start of the whole chain, not from first, so that each filter
    // meets its own entry in the parameter array although the filters before it are skipped.
    for (size_t i = first; i < names.size(); ++i) {
        const auto* each = rip::ps_is_array(list.get()) ? list.get().as<rip::ps_array>() : nullptr;
        // Where there are fewer parameters than filters, the last ones hold for the rest, as in the engine.
        rip::ps_value own = list.get();
        // With two entries, the filter at index 2 takes the entry at index 1. An empty array gives
        // null, thus defaults. Where the list isn't an array, its one dictionary serves every
        // filter.
        if (each)
            own = each->length ? each->items[std::min<size_t>(i, each->length - 1)] : rip::ps_null;
        const ps_holder given(ctx, m_device.resolve(own));
        const eDOMImageType kind = getFilterKind(names[i]);
        result.kinds.push_back(kind);
        result.params.push_back(
            readParams(kind, rip::ps_is_dict(given.get()) ? given.get().as<rip::ps_dict>() : nullptr, space));
    }
    // Decoding stops before the filter named here, which matches kinds[0]. If no filter stays, the
    // stream is decoded to its samples.
    result.data = first < names.size() ? accessor.getDecodedStream(mutableStream, names[first])
                                       : accessor.getDecodedStream(mutableStream);
    return result;
}

// Logos come on every page: their images are shared.
CPassthroughImage::CImage CPassthroughImage::getImage(const rip::pdf_stream& stream, bool inverted, bool softMask) {
    const rip::ps_dict* dictionary = stream.dictionary;
    // The role decides, not just the dictionary: a soft mask that is marked as a stencil isn't
    // treated as one, and an explicit mask may be inverted without the mark.
    const bool stencil = inverted || (!softMask && getBool(dictionary, "ImageMask"_n));
    shared_ptr<IDOMColorSpace> space;
    if (stencil) {
        // A stencil's own ColorSpace entry is ignored. Its samples are single values that say
        // where to paint.
        space = m_device.getSpaceOfComponents(1);
    } else {
        // If the entry is missing, space stays null. makeImage accepts that only for JPEG 2000
        // data, which can bring its own space.
        const ps_holder given(m_device.getEngineContext(), m_device.getEntry(dictionary, "ColorSpace"_n));
        if (!given.get().is_null()) {
            space = m_device.getColourSpace(given.get());
            if (!softMask)
                space = m_device.applyDefaultColourSpaces(space);
        } else if (softMask && getBool(dictionary, "ImageMask"_n)) { // Some writers mark their soft masks as stencils.
            space = m_device.getSpaceOfComponents(1);
        }
    }
    // Without an object number there is nothing to find the image by, so it is made each time and
    // bypasses the cache.
    if (stream.number < 0)
        return makeImage(stream, space, inverted, softMask, stencil);
    // The address of the space would not do: one that rests on a default space is made anew for each mark.
    uint64_t key = 0;
    // The key covers the content of the space, the object and the role. stencil needn't be in it,
    // as it follows from the role and the object's own dictionary.
    if (!hashOptional(space, key))
        throwError(errUndefined);
    hashValue(stream.number, key);
    hashValue(stream.generation, key);
    // The same object may serve as a picture and as a mask, with different results. A plain image
    // gives 0, an inverted one 1 and a soft mask 2.
    hashValue(uint8_t(inverted | softMask << 1), key);
    DIZ::CEDLCache<std::pair<shared_ptr<IDOMImage>, Rect>>& known = m_device.getImages();
    // A null image means that the cache has none. The viewbox is kept beside the image because
    // takeAsJPEG may have changed its units. The check for data that was cut short follows outside
    // the branch, so a shared image reports its loss at each use.
    std::pair<shared_ptr<IDOMImage>, Rect> image = known.get(key);
    if (!image.first) {
        const CImage made = makeImage(stream, space, inverted, softMask, stencil);
        image = {made.image, made.viewbox};
        known.insert(key, image);
    }
    // What the last filter makes of them may look whole.
    if (m_device.getPdfObjectAccessor().isCutShort({uint32_t(stream.number), uint32_t(stream.generation)}))
        reportLoss({rip::loss_of_data.one, rip::loss_of_data.many});
    return {image.first, image.second};
}

// Gives a lower and an upper bound for each component of the colours to be left transparent. The
// result is empty if Mask is missing or is a stream, which makeBrush handles instead.
IDOMPDFImage::ColorKeys CPassthroughImage::getColourKeys(const rip::ps_dict& dictionary, uint32_t components) const {
    IDOMPDFImage::ColorKeys keys;
    const ps_holder mask(m_device.getEngineContext(), m_device.getEntry(&dictionary, "Mask"_n));
    if (!rip::ps_is_array(mask.get()))
        return keys;
    const CEDLVector<float> values = m_device.getFloatArray(mask.get());
    // That happens for JPEG 2000 data without a ColorSpace entry, where n is 0: six values then
    // stand for three components.
    if (components == 0) // The space is that of the data.
        components = uint32_t(values.size() / 2);
    // Some arrays give one value per component instead of a pair. It then serves as both bounds:
    // 10 20 30 becomes 10 10 20 20 30 30, since i / 2 picks each value twice.
    const uint32_t copies = values.size() == components ? 2 : 1;
    // For three components, five values are too few and give no keys. Of eight values the loop
    // takes the first six.
    if (values.size() * copies < 2 * components)
        return keys; // Too few tell nothing.
    for (uint32_t i = 0; i < 2 * components; ++i)
        keys.push_back(uint16_t(std::clamp(values[i / copies], 0.0F, 65535.0F)));
    return keys;
}

// Builds an image without looking at the cache. It throws errUndefined on entries that make no
// image, and getImage then caches nothing. The caller must pass a space unless the data is JPEG
// 2000.
CPassthroughImage::CImage CPassthroughImage::makeImage(const rip::pdf_stream& stream,
                                                       const shared_ptr<IDOMColorSpace>& space, bool inverted,
                                                       bool softMask, bool stencil) {
    rip::rip_context* ctx = m_device.getEngineContext();
    IEDLClassFactory* factory = m_device.getClassFactory();
    const rip::ps_dict* dictionary = stream.dictionary;
    const CFilters filters = getFilters(stream, space);
    const bool isJPX = filters.has(eImageJPX);
    if (!space && !isJPX)
        throwError(errUndefined);
    const uint32_t n = space ? space->getNumComponents() : 0;
    float low = 0, high = 0;
    // An indexed space whose highest index is 0 has a single colour. A Decode array has nothing to
    // choose from there and is ignored.
    const bool oneColour = space && space->getColorSpaceType() == eColorSpaceIndexed &&
                           space->getComponentRange(0, low, high) && high == 0;

    CEDLVector<float> decode;
    // Colours in JPEG 2000 data ignore Decode, while stencils and soft masks heed it.
    if (!isJPX || stencil || softMask) {
        const ps_holder given(ctx, m_device.getEntry(dictionary, "Decode"_n));
        if (!given.get().is_null() && !oneColour) {
            decode = m_device.getFloatArray(given.get());
            // Some writers give three pairs for any image. Too few tell nothing.
            if (space && decode.size() != 2 * n)
                decode.resize(decode.size() > 2 * n ? 2 * n : 0);
        }
    }
    // Inversion is done through the Decode array where possible, which leaves the data untouched.
    // A filter around the image is the fallback.
    bool invertsLater = false;
    if (inverted) {
        // These cases have no usable range to reverse: the space is unknown, the data is JPEG
        // 2000, or there is just one colour.
        if (!space || isJPX || (decode.empty() && oneColour)) {
            invertsLater = true;
        } else if (!decode.empty()) {
            // Swapping the ends of each pair reverses the mapping: 0 1 becomes 1 0, and an array
            // that was reversed already becomes plain again.
            for (uint32_t i = 0; i < decode.size(); i += 2)
                std::swap(decode[i], decode[i + 1]);
        } else {
            // Without a Decode array the full range of each component is written out backwards. A
            // range from 0 to 1 gives 1 0.
            for (uint32_t i = 0; i < n; ++i) {
                const auto [min, max] = componentRangeOf(*space, i);
                decode.push_back(max);
                decode.push_back(min);
            }
        }
    }

    // Only JPEG 2000 data can have a mask inside.
    const int32_t inData = isJPX ? getInt(dictionary, "SMaskInData"_n, 0) : 0;
    const ps_holder ownMask(ctx, m_device.getEntry(dictionary, "SMask"_n));
    // Only the presence of a soft mask matters here. makeBrush fetches the mask and combines it
    // with the image.
    const bool hasSoftMask = rip::pdf_is_stream(ownMask.get()) || inData != 0;
    IDOMPDFImage::ColorKeys keys;
    if (!hasSoftMask) // A soft mask takes the place of the keys.
        keys = getColourKeys(*dictionary, n);
    // Some filters know it themselves, and documents rely on that.
    int32_t bits = filters.has(eImageJPEG) ? 8 : 0;
    // These are defaults for a missing BitsPerComponent. A CCITT image without the entry gets 1,
    // whereas a Flate image that is no mask keeps 0 and fails the check below.
    if (stencil || getBool(dictionary, "ImageMask"_n) || filters.has(eImageCCITT) || filters.has(eImageJBIG2))
        bits = 1;
    // A depth of 0 leaves the matter to the JPEG 2000 data, and the range check below makes an
    // exception for it.
    if (isJPX)
        bits = 0;
    else if (!stencil || filters.has(eImageJPEG)) // Other stencils have single bits, whatever they say.
        bits = getInt(dictionary, "BitsPerComponent"_n, bits);
    const int32_t width = getInt(dictionary, "Width"_n, 0), height = getInt(dictionary, "Height"_n, 0);
    // The size must be given even for JPEG 2000 data, because the viewbox is made from it.
    if ((!isJPX && (bits < 1 || bits > 16)) || width < 1 || height < 1 || inData < 0 || inData > 2)
        throwError(errUndefined);

    // A plain JPEG file is one to everybody. Those that say something else about their colours aren't.
    CImage result{nullptr, {0, 0, double(width), double(height)}};
    // Pairs from 0 to 1 for one or three components change nothing, so they count like a missing
    // array.
    const bool plainDecode =
        decode.empty() || decode == CEDLVector<float>{0, 1} || decode == CEDLVector<float>{0, 1, 0, 1, 0, 1};
    const bool keepsSamples = filters.has(eImageJPEG) && m_device.getHost().isDistilled;
    // The tests of the size and the kind come first because the cast needs them: only then is
    // params[0] present and a DCTParams. The last condition turns away a ColorTransform that
    // differs from the default, 1 for three components and 0 otherwise.
    if (filters.kinds.size() == 1 && filters.kinds[0] == eImageJPEG && n != 4 && plainDecode && keys.empty() &&
        !invertsLater && !keepsSamples &&
        static_cast<const IDOMPDFImage::DCTParams&>(*filters.params[0]).colorTransform == uint32_t(n == 3))
        takeAsJPEG(factory, filters.data, space, result.image, result.viewbox);
    // This also catches a JPEG that takeAsJPEG declined. The viewbox then still counts pixels.
    if (!result.image)
        result.image = IDOMPDFImage::create(
            factory, filters.data, filters.kinds, filters.params, space, width, height, uint8_t(bits), decode, keys,
            inData, false, uint64_t(m_device.getHost().objectStoreId), keepsSamples ? eImageFlate : eImageNone);
    if (invertsLater)
        result.image = IDOMFilteredImage::create(factory, result.image, IDOMImageInverterFilter::create(factory));
    // The samples of a soft mask are opacities, so those that stand for colours have to become gray. JPEG 2000 data may
    // have colours whatever the dictionary says.
    const bool mayBeColours = isJPX || n > 1 || space->getColorSpaceType() == eColorSpaceIndexed ||
                              space->getColorSpaceType() == eColorSpaceDeviceN;
    // space can be null only for JPEG 2000 data, and mayBeColours tests isJPX first, so it doesn't
    // touch a null space.
    if (softMask && mayBeColours)
        result.image = IDOMFilteredImage::create(
            factory, result.image,
            IDOMImageColorConverterFilter::create(factory, IDOMColorSpaceDeviceGray::create(factory),
                                                  eIntentRelativeColorimetric, eBPCDefault));
    // This comes last so that the numbers land on the outermost image, which callers see, rather
    // than on one inside a filter.
    if (stream.number >= 0) {
        result.image->getImageProperties()->setInt(u"XObjectNum", stream.number);
        result.image->getImageProperties()->setInt(u"XObjectGen", stream.generation);
    }
    return result;
}

// What the page model has no place for travels along.
shared_ptr<IPDFObject> CPassthroughImage::getExtraKeys(const rip::ps_dict& dictionary) {
    // The engine adds four entries of its own.
    static const auto known = joinKeys(imageDrawingKeys, {"DataSource", "JPXVals", "ImageMatrix", "ImageType"});
    return m_device.collectExtraKeys(dictionary, known);
}

// Collects the usable alternates in the order of the array. Entries that aren't dictionaries or
// have no image stream are skipped.
IDOMImageBrush::Alternates CPassthroughImage::getAlternates(const rip::ps_dict& dictionary) {
    IDOMImageBrush::Alternates alternates;
    rip::rip_context* ctx = m_device.getEngineContext();
    const ps_holder list(ctx, m_device.getEntry(&dictionary, "Alternates"_n));
    if (!rip::ps_is_array(list.get()))
        return alternates;
    for (ps_value item : *list.get().as<rip::ps_array>()) {
        const ps_holder entry(ctx, m_device.resolve(item));
        if (!rip::ps_is_dict(entry.get()))
            continue;
        const auto* given = entry.get().as<rip::ps_dict>();
        const ps_holder image(ctx, m_device.getEntry(given, "Image"_n));
        if (!rip::pdf_is_stream(image.get()))
            continue;
        attempt([&] { // The image itself is there without a damaged alternate.
            const ps_holder printing(ctx, m_device.getEntry(given, "DefaultForPrinting"_n));
            // Passing true keeps the alternate from listing alternates in turn, which could go
            // round in circles, and from overwriting m_hasOwnMask of the main image. Its optional
            // content is attached to the alternate instead of to its brush.
            alternates.push_back(IDOMPDFAlternateImage::create(
                m_device.getClassFactory(), makeBrush(*image.get().as<rip::pdf_stream>(), Matrix(), true),
                printing.get().is_true(), m_device.makeOptionalContentDetails(rip::ps_dict_get(given, "OC"_n))));
        });
    }
    return alternates;
}

// Wraps the image in a filter that takes out the colour it was blended with beforehand, or returns
// it unchanged. The image passed in may be shared through the cache and is not altered.
shared_ptr<IDOMImage> CPassthroughImage::removeMatte(const shared_ptr<IDOMImage>& image, const rip::ps_dict& dictionary,
                                                     const shared_ptr<IDOMImage>& mask,
                                                     const rip::ps_dict& maskDictionary) const {
    const ps_holder matte(m_device.getEngineContext(), m_device.getEntry(&maskDictionary, "Matte"_n));
    if (matte.get().is_null())
        return image;
    IEDLClassFactory* factory = m_device.getClassFactory();
    // The space is asked of the image, not of the dictionary, since JPEG 2000 data may come
    // without a ColorSpace entry.
    const shared_ptr<IDOMColorSpace> space = image->getColorSpace(factory);
    const CEDLVector<float> values = m_device.getFloatArray(matte.get());
    // A matte that doesn't suit the image can't be removed, and indices know no mixture.
    const auto differs = [&](ps_value side) {
        return getInt(&dictionary, side, 0) != getInt(&maskDictionary, side, 0);
    };
    // The matte needs one value per component, so three values for a grey image are ignored. The
    // sizes must agree because each sample is computed with the opacity at the same place in the
    // mask.
    if (values.size() != space->getNumComponents() || space->getColorSpaceType() == eColorSpaceIndexed ||
        differs("Width"_n) || differs("Height"_n))
        return image;
    return IDOMFilteredImage::create(
        factory, image,
        IDOMImageMatteRemoverFilter::create(factory, IDOMColor::createFromVector(factory, space, 1, values), mask));
}

// The viewbox, whichever units it has, is stretched over the unit square. The node's matrix does
// the placing later, so the brush has none of its own.
shared_ptr<IDOMImageBrush> CPassthroughImage::makePlainBrush(const CImage& image, const rip::ps_dict& dictionary) {
    const shared_ptr<IDOMImageBrush> brush =
        IDOMImageBrush::create(m_device.getClassFactory(), image.image, image.viewbox, unitSquare, Matrix(), 1,
                               eTileNone, {}, nullptr, getExtraKeys(dictionary));
    brush->setInterpolate(getBool(&dictionary, "Interpolate"_n));
    return brush;
}

// The mask's image gives the shape and paint fills it. Interpolation and extra keys come from the
// mask's dictionary; those of a masked picture are on the plain brush that is passed as paint.
shared_ptr<IDOMImageBrush> CPassthroughImage::makeMaskedBrush(const CImage& mask, const rip::ps_dict& dictionary,
                                                              const shared_ptr<IDOMBrush>& paint) {
    const shared_ptr<IDOMImageBrush> brush =
        IDOMMaskedBrush::create(m_device.getClassFactory(), mask.image, paint, mask.viewbox, unitSquare, Matrix(), 1,
                                {}, nullptr, getExtraKeys(dictionary));
    brush->setInterpolate(getBool(&dictionary, "Interpolate"_n));
    return brush;
}

shared_ptr<IDOMImageBrush> CPassthroughImage::makeBrush(const rip::pdf_stream& stream, const Matrix& matrix) {
    return makeBrush(stream, matrix, false);
}

// A stencil comes first, then a soft mask, then an explicit mask stream, and the first that
// applies wins. Colour keys need no branch, as makeImage puts them into the image itself.
shared_ptr<IDOMImageBrush> CPassthroughImage::makeBrush(const rip::pdf_stream& stream, const Matrix& matrix,
                                                        bool isAlternate) {
    rip::rip_context* ctx = m_device.getEngineContext();
    const rip::ps_dict& dictionary = *stream.dictionary;
    const ps_holder mask(ctx, m_device.getEntry(&dictionary, "Mask"_n));
    const ps_holder softMask(ctx, m_device.getEntry(&dictionary, "SMask"_n));
    const bool stencil = getBool(&dictionary, "ImageMask"_n);
    // Masks show what is painted where they aren't 0; stencils and explicit masks of PDF paint where they are.
    CImage base = getImage(stream, stencil, false);
    // The cast gives null for a plain JPEG or a filtered image. A soft mask within the data takes
    // the place of the SMask entry, so that the two aren't applied together.
    const auto* pdfImage = dynamic_cast<const IDOMPDFImage*>(base.image.get());
    const bool hasSoftMask =
        !stencil && rip::pdf_is_stream(softMask.get()) && !(pdfImage && pdfImage->getSMaskInData() != 0);
    // createImageNode depends on this to drop the mask of the graphics state. Alternates must
    // leave it as the main image set it.
    if (!isAlternate)
        m_hasOwnMask = hasSoftMask || (!stencil && rip::pdf_is_stream(mask.get()));

    shared_ptr<IDOMImageBrush> brush;
    if (stencil) {
        // A stencil has no colours of its own and can't be painted without a current brush.
        if (!m_currentBrush)
            throwError(errUndefined);
        // The node's matrix will apply to the paint as well. Applying its inverse first keeps a
        // pattern or gradient where it belongs on the page.
        brush = makeMaskedBrush(base, dictionary,
                                m_currentBrush->getInverseTransformedBrush(m_device.getClassFactory(), matrix));
    } else if (hasSoftMask) {
        const auto& maskStream = *softMask.get().as<rip::pdf_stream>();
        // The mask's image has to exist before the matte is removed, because the filter reads the
        // opacities from it.
        const CImage image = getImage(maskStream, false, true);
        base.image = removeMatte(base.image, dictionary, image.image, *maskStream.dictionary);
        brush = makeMaskedBrush(image, *maskStream.dictionary, makePlainBrush(base, dictionary));
    } else if (rip::pdf_is_stream(mask.get())) {
        const auto& maskStream = *mask.get().as<rip::pdf_stream>();
        // A grey image in the place of a mask lets the picture through where it is white. Single bits without a colour
        // space are a mask that doesn't say so.
        const ps_holder space(ctx, m_device.getEntry(maskStream.dictionary, "ColorSpace"_n));
        // Counting unmarked single bits as a stencil also gives them a space of one component in
        // getImage. Without it makeImage would reject them for having none.
        const bool isStencil = getBool(maskStream.dictionary, "ImageMask"_n) ||
                               (space.get().is_null() && getInt(maskStream.dictionary, "BitsPerComponent"_n, 0) == 1);
        // Exactly one of the two flags is set: a stencil is inverted, and a grey image is used as
        // opacities.
        brush = makeMaskedBrush(getImage(maskStream, isStencil, !isStencil), *maskStream.dictionary,
                                makePlainBrush(base, dictionary));
    } else {
        brush = makePlainBrush(base, dictionary);
    }
    if (!isAlternate) {
        if (const auto layers = m_device.makeOptionalContentDetails(rip::ps_dict_get(&dictionary, "OC"_n)))
            brush->setOptionalContent(layers);
        if (const IDOMImageBrush::Alternates alternates = getAlternates(dictionary); !alternates.empty())
            brush->setAlternateImages(alternates);
    }
    return brush;
}

// ----- placing

bool CDomDvInstance::passthroughImage(const rip::pdf_stream& stream) {
    // False means that the stream isn't an image and nothing was done. True means it has been
    // dealt with, even if nothing was drawn.
    const ps_holder subtype(m_context, m_device->getEntry(stream.dictionary, "Subtype"_n));
    if (!(subtype.get() == "Image"_n))
        return false;
    // The first row lies along the top of the unit square.
    const Matrix matrix = concat(Matrix{1, 0, 0, -1, 0, 1}, getCurrentMatrix());
    const ps_holder isMask(m_context, m_device->getEntry(stream.dictionary, "ImageMask"_n));
    // A determinant of 0 leaves the image no area, and makeBrush needs the inverse of the matrix
    // for stencils.
    if (matrix.determinant() == 0 || (m_paintsNothing && isMask.get().is_true()))
        return true;
    // An image without extent draws nothing and is no error. Without this test makeImage would
    // throw for a size below 1.
    for (const ps_value side : {"Width"_n, "Height"_n}) {
        const ps_holder length(m_context, m_device->getEntry(stream.dictionary, side));
        if (length.get().is_int() && length.get().integer() == 0)
            return true;
    }
    // A new object is used for each image, since it remembers whether that one image had a mask.
    CPassthroughImage image(*m_device, m_brush);
    shared_ptr<IDOMImageBrush> brush;
    try {
        brush = image.makeBrush(stream, matrix);
    } catch (const IEDLError& error) {
        // Nothing has been appended to the page yet, so leaving the image out needs no undoing.
        // Fatal errors pass through even where repairs are allowed.
        if (isFatal(error) || !m_context->params.repair_broken_pdf)
            throw;
        rip::rip_printf(m_context, "%%%%[ Warning: damaged image %d left out: %s ]%%%%\n", stream.number, error.what());
        reportLoss(lossImageLeftOut);
        return true;
    }
    // If the image names no intent, a value that isn't a name is passed on in its place.
    const ps_holder intent(m_context, m_device->getEntry(stream.dictionary, "Intent"_n));
    const shared_ptr<IDOMNode> node = createImageNode(
        brush, matrix, image.hasOwnMask(), intent.get().is_name() ? intent.get() : ps_value(rip::rip_status::ok));
    getTarget().appendChild(keepsTags() ? wrapTaggedImage(*m_device, node, stream) : node);
    return true;
}

shared_ptr<IDOMNode> CDomDvInstance::createImageNode(const shared_ptr<IDOMBrush>& brush, const Matrix& matrix,
                                                     bool hasOwnMask, ps_value intent) {
    if (m_states.empty())
        throwError(errUndefined);
    // The path is the unit square and the matrix carries it to its place. Opacity 1 and normal
    // blending are neutral values to start from, and the calls below add the graphics state.
    shared_ptr<IDOMPathNode> node = IDOMPathNode::create(m_factory, m_device->getUnitSquare(), brush, matrix, nullptr,
                                                         1, eBlendNormal, eEdgeAliased);
    applyPathTransparency(*node);
    // This must follow applyPathTransparency, which could otherwise put the mask back.
    if (hasOwnMask) // it takes the place of the graphics state's
        node->setOpacityMask(nullptr);
    applyOverprint(*node);
    applyGraphicsStateParameters(*node, intent);
    return node;
}

} // namespace DrunVexa
