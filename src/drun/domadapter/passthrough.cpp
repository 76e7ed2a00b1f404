/*
 * Decides whether the compressed data of an image can go into the written PDF as it is, and then
 * describes it to the engine. ofPicture and ofMask judge by filters, depth and colour space, and
 * return nothing if one of these doesn't fit. describePicture and describeMask come later: they
 * load the data through readSource, which also looks for damage, and fill the engine's record. As
 * that record points into the object, the object must stay in place until the record has been
 * used.
 */
#include "drun/domadapter/passthrough.h"

#include "common/libpack/imagecodec.h"
#include "controller/attempt.h"
#include "controller/losses.h"
#include "controller/values/edlbuffer.h"
#include "controller/streams/edlstream.h"
#include "dom/paint/domcolorspace.h"
#include "dom/resources/domimagefilter.h"
#include "drun/domadapter/imagearea.h"
#include "drun/domadapter/jpegdamage.h"
#include "drun/domadapter/painttask.h"
#include "platform/workbudget.h"
#include "rip/graphics/image.h"
#include "rip/images/filters/codecs.h"
#include "rip/kernel/domjob.h"

namespace DIZ::domadapter {

using namespace rip;

namespace {

// Ties a kind of compression to its filter name in PDF and to the job flag without which such data
// isn't copied.
struct CFilterKind {
    eDOMImageType kind;
    const char* name;
    dom_job_flags permission;
};

// A kind that isn't listed here makes takeFilters turn the whole image down.
constexpr CFilterKind filterKinds[] = {
    {eImageJPEG, "DCTDecode", dom_passes_other_filters},
    {eImageJBIG2, "JBIG2Decode", dom_passes_jbig2},
    {eImageJPX, "JPXDecode", dom_passes_jpeg2000},
    {eImageCCITT, "CCITTFaxDecode", dom_passes_other_filters},
    {eImageFlate, "FlateDecode", dom_passes_other_filters},
    {eImageLZW, "LZWDecode", dom_passes_lzw},
    {eImageRunLength, "RunLengthDecode", dom_passes_other_filters},
};

// Translates the decoding parameters of one filter into a PDF dictionary. Only what differs from
// PDF's defaults is written, so each `usual` below has to be the value that a reader assumes for a
// missing entry.
dist_value parametersOf(const IDOMPDFImage::IDecodeParams* given, eDOMImageType kind, const IDOMColorSpace* space) {
    dist_dict entries;
    const auto put = [&entries](const char* key, auto value, auto usual) {
        if (value != usual)
            entries[key] = value;
    };
    if (const auto* dct = dynamic_cast<const IDOMPDFImage::DCTParams*>(given)) {
        // The default depends on the number of components: a 1 is left out for three of them, but
        // written for four. An unknown space counts as not having three.
        put("ColorTransform", dct->colorTransform, space && space->getNumComponents() == 3 ? 1U : 0U);
    } else if (const auto* fax = dynamic_cast<const IDOMPDFImage::CCITTFaxParams*>(given)) {
        put("K", fax->k, 0);
        put("EndOfLine", fax->endOfLine, false);
        put("EncodedByteAlign", fax->encodedByteAlign, false);
        put("Columns", fax->columns, 1728);
        put("Rows", fax->rows, 0);
        put("EndOfBlock", fax->endOfBlock, true);
        put("BlackIs1", fax->blackIs1, false);
    } else if (const auto* flate = dynamic_cast<const IDOMPDFImage::FlateLZWParams*>(given)) {
        put("Predictor", flate->predictor, 1);
        // Without a predictor, these describe nothing.
        if (flate->predictor > 1) {
            put("Colors", flate->colors, 1);
            put("BitsPerComponent", flate->bitsPerComponent, 8);
            put("Columns", flate->columns, 1);
        }
        // Flate and LZW share one type of parameters, but only LZW knows this entry.
        if (kind == eImageLZW)
            put("EarlyChange", flate->earlyChange, 1);
    }
    // The empty value holds the filter's place, as takeFilters needs one entry for each filter, in
    // the same order.
    return entries.empty() ? dist_value() : dist_value(std::move(entries));
}

// The casts that follow look for the type of the image itself, which a cache around it would hide.
shared_ptr<IDOMImage> uncached(const shared_ptr<IDOMImage>& image) {
    const auto cached = dynamicCast<IDOMCachedImage>(image);
    return cached ? cached->getSourceImage() : image;
}

// The image beneath a single filter of this class, or null.
template<class Filter> shared_ptr<IDOMImage> sourceBeneath(const shared_ptr<IDOMImage>& image) {
    const auto filtered = dynamicCast<IDOMFilteredImage>(image);
    const bool matches = filtered && filtered->getFilterCount() == 1 && dynamicCast<Filter>(filtered->getFilter(0));
    return matches ? uncached(filtered->getSourceImage()) : nullptr;
}

// A reader of JPEG files inverts the inks of some; a reader of PDF has to be told.
bool holdsInvertedInks(IDOMImage& jpeg) {
    const shared_ptr<IDOMImageProperties> properties = jpeg.getImageProperties();
    constexpr int32_t ycck = 2;
    bool xps = false, fromImageEditor = false;
    int32_t transform = 0;
    properties->getBool(u"XpsJpeg", xps);
    properties->getBool(u"HasApp13", fromImageEditor);
    properties->getInt(u"ColorTransform", transform);
    // The mark of XPS is enough by itself. Otherwise both other signs must come together: a
    // transform of 2 without the APP13 property leaves the inks as they are.
    return xps || (transform == ycck && fromImageEditor);
}

std::string readAll(const shared_ptr<IInputStream>& stream) {
    CEDLBuffer bytes;
    // A stream that is absent or can't be read must not pass for one without data.
    if (!stream || !IInputStream::readAllToBuffer(stream, bytes))
        throw CEngineFailure{rip_status::ioerror};
    return bytes.size() ? std::string(reinterpret_cast<const char*>(bytes.data()), bytes.size()) : std::string();
}

// Thumbnails in the headers have marks of their own, in front of the image's scans.
bool hasEndOfJPEG(std::string_view data) {
    const size_t end = data.rfind("\xff\xd9");
    // The last end mark counts only if no scan starts behind it. In a file that was cut off in its
    // main scan, the last FF D9 may be that of a thumbnail; the FF DA of the main scan follows it,
    // so the end is missing.
    return end != data.npos && data.find("\xff\xda", end) == data.npos;
}

// Most damaged photographs were cut off, and lack the mark at their end. Of the quicker filters, the decoded data tell.
bool mayBeDamaged(const dist_array& filters, std::string_view data) {
    constexpr const char* quick[] = {"FlateDecode", "LZWDecode", "RunLengthDecode", "CCITTFaxDecode"};
    if (filters.size() == 1 && filters[0].is_name("DCTDecode"))
        return !hasEndOfJPEG(data);
    // The first filter is the outermost one, so it meets damaged bytes first. Flate around DCT is
    // thus decoded as a check, while data that starts with JPXDecode or JBIG2Decode is not.
    return !filters.empty() && std::ranges::any_of(quick, [&](const char* name) { return filters[0].is_name(name); });
}

} // namespace

// Fills in what the picture and the mask have in common. After false the object is only partly
// filled and has to be dropped. An image without filters passes here; the callers decide whether
// they take it.
bool CEncodedImage::takeFilters(const shared_ptr<IDOMPDFImage>& image, uint32_t jobFlags) {
    m_image = image;
    m_space = image->getDataColorSpace();
    m_width = image->getWidth();
    m_height = image->getHeight();
    m_bits = image->getBitsPerComponent();
    for (const eDOMImageType kind : image->getFilterKinds()) {
        const auto known = std::ranges::find(filterKinds, kind, &CFilterKind::kind);
        if (known == std::end(filterKinds) || !(jobFlags & known->permission))
            return false;
        // The size is the index of the current filter only as long as its name hasn't been added,
        // so this has to come first.
        const auto parameters = image->getDecodeParam(static_cast<uint32_t>(m_filters.size()));
        m_filters.emplace_back(dist_name{known->name});
        m_parameters.push_back(parametersOf(parameters.get(), kind, m_space.get()));
        // parametersOf writes nothing for JBIG2. Its shared segments are a stream, which is kept
        // apart until readSource loads it.
        if (const auto jbig2 = dynamicCast<IDOMPDFImage::JBIG2Params>(parameters))
            m_globals = jbig2->globals;
    }
    // Samples of 16 bits came into PDF together with JPEG 2000.
    const bool depthIsKnown =
        m_bits == 16 ? jobFlags & dom_passes_jpeg2000 : m_bits <= 8 && (m_bits & (m_bits - 1)) == 0;
    // A power of two has no bit in common with its predecessor: 8 & 7 is 0, but 6 & 5 is 4, so 6
    // bits are refused. A depth of 0 passes, too.
    return depthIsKnown;
}

std::optional<CEncodedImage> CEncodedImage::ofPicture(IEDLClassFactory* factory, shared_ptr<IDOMImage> image,
                                                      uint32_t jobFlags) {
    image = uncached(image);
    // Such a filter changes what the samples mean, not the samples, so the data beneath it can
    // still be copied under the new space.
    const shared_ptr<IDOMImage> beneath = sourceBeneath<IDOMImageColorSpaceSubstitutionFilter>(image);
    CEncodedImage encoded(factory);
    if (const auto pdf = dynamicCast<IDOMPDFImage>(beneath ? beneath : image)) {
        if (!encoded.takeFilters(pdf, jobFlags) || encoded.m_filters.empty() || (beneath && !encoded.m_space))
            return std::nullopt;
        // This follows takeFilters, which sets the space of the data itself and needs that one for
        // the default of ColorTransform.
        if (beneath)
            encoded.m_space = image->getColorSpace(factory);
        const CEDLVector<float> decode = pdf->getDecode();
        const IDOMPDFImage::ColorKeys keys = pdf->getColorKeys();
        // The array needs a pair for each component, so eight numbers for CMYK. One of another
        // length is ignored.
        if (encoded.m_space && decode.size() == 2U * encoded.m_space->getNumComponents())
            encoded.m_decode.assign(decode.begin(), decode.end());
        // The keys are pairs of lowest and highest value, but the engine wants a start and a
        // width: 10 and 25 become 10 and 15.
        for (size_t i = 0; i + 1 < keys.size(); i += 2) {
            encoded.m_keyLow.push_back(keys[i]);
            encoded.m_keyRange.push_back(static_cast<uint32_t>(keys[i + 1] - keys[i]));
        }
        encoded.m_softMaskInData = pdf->getSMaskInData();
    } else {
        encoded.m_image = dynamicCast<IDOMJPEGImage>(beneath ? beneath : image);
        if (!encoded.m_image || !(jobFlags & dom_passes_other_filters))
            return std::nullopt;
        // The frame is that of the outer image, so a substituted colour space is already in it.
        const shared_ptr<IImageFrame> frame = image->getImageFrame(factory);
        encoded.m_space = frame->getColorSpace();
        encoded.m_width = static_cast<int32_t>(frame->getWidth());
        encoded.m_height = static_cast<int32_t>(frame->getHeight());
        encoded.m_bits = frame->getBitsPerComponent();
        encoded.m_filters.emplace_back(dist_name{"DCTDecode"});
        // Each pair of 1 and 0 turns one ink around: a sample of 0 becomes full ink and one of 255
        // none.
        if (encoded.m_space->getNumComponents() == 4 && holdsInvertedInks(*encoded.m_image))
            encoded.m_decode = {1, 0, 1, 0, 1, 0, 1, 0};
    }
    const IDOMColorSpace* space = encoded.m_space.get();
    const uint8_t n = space ? space->getNumComponents() : 0;
    // PDF has no device space of CMY alone, and its ICC profiles have one, three or four
    // components. A space that isn't known passes.
    if (space && (space->getColorSpaceType() == eColorSpaceDeviceCMY ||
                  (space->getColorSpaceType() == eColorSpaceICCBased && n != 1 && n != 3 && n != 4)))
        return std::nullopt;
    return encoded;
}

std::optional<CEncodedImage> CEncodedImage::ofMask(IEDLClassFactory* factory, shared_ptr<IDOMImage> image,
                                                   uint32_t jobFlags, bool mayBePlain) {
    image = uncached(image);
    const shared_ptr<IDOMImage> inverse = sourceBeneath<IDOMImageInverterFilter>(image);
    const auto pdf = dynamicCast<IDOMPDFImage>(inverse ? inverse : image);
    CEncodedImage encoded(factory);
    if (!pdf || !encoded.takeFilters(pdf, jobFlags) || (encoded.m_filters.empty() && !mayBePlain) ||
        encoded.m_bits != 1 || !pdf->getColorKeys().empty() || !encoded.m_space ||
        encoded.m_space->getNumComponents() != 1)
        return std::nullopt;
    const CEDLVector<float> decode = pdf->getDecode();
    const bool reversed = decode == CEDLVector<float>{1, 0};
    // Values in between would make a mask that is partly translucent, which one bit for each
    // sample with a plain direction can't express.
    if (!reversed && !decode.empty() && decode != CEDLVector<float>{0, 1})
        return std::nullopt;
    // A reversed decode array and an inverter cancel each other. With both or neither, ones let
    // paint through; with just one of them, zeros do.
    encoded.m_paintsOnes = reversed == (inverse != nullptr);
    return encoded;
}

dist_encoded_source CEncodedImage::readSource() {
    m_data = readAll(m_image->getStream());
    // The second branch is reached with globals only if cloning them failed.
    if (shared_ptr<IEDLObject> copy; m_globals && m_globals->clone(copy, m_factory)) // other threads may read it, too
        m_globalsData = readAll(dynamicCast<IInputStream>(copy));
    else if (m_globals)
        throw CEngineFailure{rip_status::ioerror};
    // This examines m_data, so it has to follow the reading.
    reportDamage();
    return {m_filters, m_parameters, m_data, m_globalsData};
}

// Copying takes no look at the pixels. It is worth the time only where something may be damaged, and then decoding
// tells whether it is.
void CEncodedImage::reportDamage() const {
    const bool isJPEG = m_filters.size() == 1 && m_filters[0].is_name("DCTDecode");
    // A JPEG that fails this examination is reported at once, without decoding. One that passes
    // may still lack its end mark, and is then decoded below.
    if (isJPEG && jpeg_examine({reinterpret_cast<const uint8_t*>(m_data.data()), m_data.size()}) != jpeg_health::sound)
        return reportLossOf(lossImageCopied, m_image.get());
    if (!mayBeDamaged(m_filters, m_data))
        return;
    // Losses met while decoding are gathered here and become a single report about the copied
    // image.
    CLossReport losses;
    try {
        const CLossScope scope(&losses);
        const shared_ptr<IImageFrame> frame = m_image->getImageFrame(m_factory);
        std::vector<uint8_t> row(frame->getRowBytes());
        const uint64_t workPerRow = findUnexplainedWorkOfRow(m_factory, *m_image, *frame);
        for (uint32_t y = 0; y < frame->getHeight(); ++y) {
            platform::work_scope::count(workPerRow);
            // The pixels are thrown away; only errors and losses on the way to them matter.
            frame->readScanLine(row.data(), row.size());
        }
    } catch (const IEDLError& error) {
        // An error that isn't fatal only shows that the data is damaged. The image is copied
        // nevertheless, and a loss is noted.
        if (isFatal(error))
            throw;
        losses.add(lossImageCopied);
    }
    // The scope ended with the try block, so this report no longer lands in the local list.
    if (!losses.isEmpty())
        reportLossOf(lossImageCopied, m_image.get());
}

void CEncodedImage::describePicture(dist_encoded_image& record) {
    record.samples = readSource();
    record.smask_in_data = m_softMaskInData;
    image_record& image = record.image;
    image.width = m_width;
    image.height = m_height;
    image.bits = m_bits;
    // Without a space, the number of colour key pairs tells the number of components; it is 0 if
    // there are no keys, either.
    image.ncomps = m_space ? m_space->getNumComponents() : static_cast<int32_t>(m_keyLow.size());
    image.decode = m_decode.empty() ? nullptr : m_decode.data();
    // Keys are passed on only with one pair for each component, so three pairs for RGB.
    if (image.ncomps > 0 && std::ssize(m_keyLow) == image.ncomps) {
        image.key_low = m_keyLow.data();
        image.key_range = m_keyRange.data();
    }
}

// The record is filled even if the result is false, so the caller has to look at the result before
// using it.
bool CEncodedImage::describeMask(dist_encoded_image& record) {
    record.mask = readSource();
    record.mask_paints_ones = m_paintsOnes;
    record.image.mask_width = m_width;
    record.image.mask_height = m_height;
    // Missing rows hide the picture, but MuPDF 1.21 would show it there. The engine takes an empty mask for none.
    const size_t plainSize = (size_t(m_width) + 7) / 8 * size_t(m_height);
    // Rows are padded to whole bytes: a plain mask of 10 by 4 needs 2 * 4 = 8 bytes, and is
    // refused with 7. The size of compressed data says nothing about its rows, so there only empty
    // data is refused.
    return m_data.size() >= (m_filters.empty() ? plainSize : 1);
}

} // namespace DIZ::domadapter
