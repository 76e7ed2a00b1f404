/*
 * Writes images as JPEG, PNG or TIFF files where the output can't take them as they are, and hides
 * what follows a damaged row. The outermost container is walked twice: a collector lists the
 * distinct uses of images, these are encoded in parallel, and the second walk picks up the cached
 * results. Both walks must therefore reach the same images with the same states. An image passes
 * through the choice of a format, the adaptation of colours and depth, and a frame that stops at
 * damage and counts work; if damage shows, it is encoded again with the rest hidden. The images of
 * a container share one sum of work, and too much of it ends the transform.
 */
#include "transforms/images/imageencoder.h"

#include "common/libcmm/complexcolor.h"
#include "common/libpack/imagecodec.h"
#include "controller/attempt.h"
#include "controller/losses.h"
#include "controller/messages/abortscope.h"
#include "dom/domclassid.h"
#include "dom/resources/domimagefilter.h"
#include "dom/resources/domimagewriter.h"
#include "drun/domadapter/imagearea.h"
#include "drun/domadapter/jpegdamage.h"
#include "drun/storedimage.h"
#include "platform/workbudget.h"
#include "transforms/framework/parallel.h"
#include "dom/paint/dommaskedbrush.h"
#include "drunvexa/drunvexa.h"
#include "transforms/framework/transformcommon.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <memory>
#include <set>

using namespace DIZ;

namespace DrunVexa {

namespace {

using TIFF = IDOMTIFFImage;

// The walk of both passes, which have to meet the same images.
template<class Interface> class CImageWalk : public CTransform<Interface> {
public:
    // An encoded file doesn't depend on the size or place at which it is drawn, so no part of the
    // matrix is tracked. The intent matters for colour conversion, and the pattern flag for how
    // damage is hidden.
    CImageWalk(const shared_ptr<IDrunVexa>& root, const shared_ptr<IAbort>& abort, bool readOnly)
        : CTransform<Interface>(root, abort,
                                {.images = true,
                                 .tracking = {.renderingIntent = true, .uncoloredPattern = true},
                                 .stateInCacheKey = true,
                                 .readOnly = readOnly}) {}

    shared_ptr<IDOMBrush> transformMaskedBrush(const shared_ptr<IDOMMaskedBrush>& brush,
                                               const CTransformState& state) override {
        // In an uncoloured pattern the paint is yet to come, so a stencil has to stay one.
        if (!state.uncoloredPattern)
            if (const auto whole = attempt([&] { return brush->getEquivalentImageBrush(this->getFactory()); }))
                return this->transformBrush(whole, state.brushUse, state);
        // The mask is handled as if it lay in an uncoloured pattern. That keeps its cached result
        // apart from that of the same image used as a picture, and keeps alpha from being added to
        // it if it is damaged.
        CTransformState ofStencil = state;
        ofStencil.uncoloredPattern = true;
        const shared_ptr<IDOMBrush> result = this->transformImageBrush(brush, ofStencil);
        // The picture gets the original state, as it has colours of its own. If nothing is left of
        // the mask, the whole brush goes.
        return result ? this->transformSubBrush(staticCast<IDOMMaskedBrush>(result), state) : nullptr;
    }
};

// It changes nothing and merely records which images the second walk will ask for, and in which
// state.
class CImageCollector : public CImageWalk<ITransform> {
public:
    struct CUse {
        shared_ptr<IDOMImage> image;
        State state;
    };

    explicit CImageCollector(Ref<IDrunVexa> root) : CImageWalk(root, nullptr, true) {}

    // It is shown the forms and patterns that other pages share, and must not leave its image brushes in them.
    Brush transformMaskedBrush(Ref<IDOMMaskedBrush> brush, const State& state) override {
        // The call is made for the images that it meets; its result is dropped.
        CImageWalk::transformMaskedBrush(brush, state);
        return brush;
    }

    shared_ptr<IDOMImage> transformImage(Ref<IDOMImage> image, const State& state) override {
        uint64_t key = 0;
        // An image without a hash can't be told from others, so it isn't listed. The second walk
        // encodes it when it gets there.
        if (!image->hash(key))
            return image;
        hashState(key, state);
        // The state is part of the key, so one image under two rendering intents is listed twice,
        // but under the same one just once.
        if (m_keys.insert(key).second) {
            uses.push_back({image, state});
            // The list of enclosing forms belongs to the walk, which is over by the time that the
            // uses are encoded.
            uses.back().state.enclosing = nullptr;
        }
        return image;
    }

    std::vector<CUse> uses;

private:
    std::set<uint64_t> m_keys;
};

// Tells whether the error may come from the image's own data.
bool isDamage(const IEDLError& error) { return !isFatal(error) && error.getErrorCode() != errWrite; }

// The first value throws at a damaged row. The other two go on with zeros, and the last also gives
// the image an alpha channel, which is opaque in the sound rows.
enum class eOnDamage { stop, hideRest, hideRestByAlpha };

using WorkOfPage = std::shared_ptr<std::atomic<uint64_t>>;

void throwIfSpent(const platform::work_budget& budget) {
    if (budget.is_spent())
        throwError(errTooMuchWork, "its images take too long to read");
}

// Reads an image up to its first damaged row. There it throws, or it hides the rest, as the painter leaves it out: all
// samples become 0. That hides the rows of a mask and of an image with alpha; any other has to be given alpha, and must
// have 8 or 16 bits for it. An abort stops the reading, too, as a huge image takes long to encode.
class CCutOffFrame : public IImageFrame {
public:
    CCutOffFrame(const shared_ptr<IImageFrame>& source, eOnDamage onDamage, const shared_ptr<IAbort>& abort,
                 const WorkOfPage& workOfPage, uint64_t workOfRow)
        : m_source(source), m_abort(abort), m_stops(onDamage == eOnDamage::stop),
          m_addAlpha(onDamage == eOnDamage::hideRestByAlpha), m_row(source->getRowBytes()), m_workOfRow(workOfRow),
          m_room(source->getWidth() * workPerPixel * source->getHeight()) {
        m_work.share(workOfPage, 0);
    }
    // The result is dropped because a destructor is no place to throw. The sum of the page is
    // checked again after the parallel run.
    ~CCutOffFrame() override { static_cast<void>(m_work.settle()); }

    uint32_t getWidth() override { return m_source->getWidth(); }
    uint32_t getHeight() override { return m_source->getHeight(); }
    uint8_t getBitsPerComponent() override { return m_source->getBitsPerComponent(); }
    shared_ptr<IDOMColorSpace> getColorSpace() override { return m_source->getColorSpace(); }
    eExtraChannelType getExtraChannelType() override { return m_addAlpha ? eECAlpha : m_source->getExtraChannelType(); }
    double getXResolution() override { return m_source->getXResolution(); }
    double getYResolution() override { return m_source->getYResolution(); }
    uint32_t getRowBytes() override {
        // The added channel makes rows longer than those of the source: 100 RGB pixels of 8 bits
        // take 400 bytes in place of 300. The division is why fewer than 8 bits won't do.
        return m_addAlpha ? getWidth() * getNumChannels() * (getBitsPerComponent() / 8u) : m_source->getRowBytes();
    }

    void readScanLine(uint8_t* buffer, uint64_t size) override {
        // The size is checked against the row that is handed out, including any added alpha.
        if (size < getRowBytes())
            throwError(errBadArguments);
        const CAbortScope scope(m_abort);
        // Checking at each row lets an abort take effect in the middle of an image.
        CAbortScope::throwIfAborted();
        // After the first damaged row, the source isn't read any more.
        if (!m_cutOff)
            readSource();
        if (m_cutOff) {
            std::fill_n(buffer, getRowBytes(), uint8_t(0));
        } else if (!m_addAlpha) {
            std::ranges::copy(m_row, buffer);
        } else {
            // Each source pixel is copied as a whole and followed by one opaque alpha sample. At
            // 16 bits this is two bytes of 255, which is again the highest value.
            const size_t sample = getBitsPerComponent() / 8u, pixel = sample * m_source->getNumChannels();
            for (size_t x = 0, width = getWidth(); x < width; ++x) {
                buffer = std::copy_n(m_row.data() + x * pixel, pixel, buffer);
                buffer = std::fill_n(buffer, sample, uint8_t(255));
            }
        }
    }

private:
    // Some frames tell of damage as a loss, others throw. An image without any sound row throws here, too.
    void readSource() {
        // Damage that is merely reported shows as a difference between this count and the one
        // taken after reading.
        const uint64_t losses = countReportedLosses(lossImageInPart);
        // The counter is used as a meter: what is gone from it after the row is the work that the
        // source has done.
        const uint64_t before = m_counter.left();
        try {
            const platform::work_scope scope(m_counter);
            m_source->readScanLine(m_row.data(), m_row.size());
        } catch (const IEDLError& error) {
            if (m_stops || m_soundRows == 0 || !isDamage(error))
                throw;
            // Reporting the loss raises the count, so damage that was thrown takes the same path
            // below as damage that was reported.
            reportLoss(lossImageInPart);
        }
        // The image's own allowance is used up first. With 500 steps of room and 800 of work, 300
        // are charged to the page, plus the fixed cost of the row.
        const uint64_t work = before - m_counter.left(), expected = std::min(work, m_room);
        m_room -= expected;
        static_cast<void>(m_work.spend(m_workOfRow + work - expected));
        throwIfSpent(m_work);
        m_cutOff = countReportedLosses(lossImageInPart) != losses;
        // A frame that hides damage gives up as well if nearly the whole of a huge image would be
        // blank.
        if (m_cutOff && (m_stops || missesTooMuch()))
            throwError(errImageDecode);
        ++m_soundRows;
    }

    // A small file may claim any number of rows. Even the shortest row takes some time to write.
    bool missesTooMuch() {
        constexpr uint64_t mostMissing = 1 << 29, leastRowCost = 1024;
        const uint32_t height = getHeight();
        const uint64_t row = std::max<uint64_t>(getRowBytes(), leastRowCost);
        // Both conditions have to hold. With 50 sound rows of 1,000,000 short ones, the rest costs
        // 999,950 * 1024, about twice the limit, so the image is given up. Below 100 rows the
        // quotient is 0, and the first condition can't be met.
        return m_soundRows < height / 100 && (height - m_soundRows) * row > mostMissing;
    }

    const shared_ptr<IImageFrame> m_source;
    const shared_ptr<IAbort> m_abort; // It may be null.
    const bool m_stops, m_addAlpha;
    // This holds one row of the source, without the added alpha.
    std::vector<uint8_t> m_row;
    uint32_t m_soundRows = 0;
    bool m_cutOff = false;
    // The colour of a pixel is calculated in some hundred steps. Only what goes beyond that counts for the page, or its
    // sum would have another limit with each image.
    static constexpr uint64_t workPerPixel = 500;
    const uint64_t m_workOfRow; // for reading its samples
    // This is what remains of the work that the image may do without charging the page.
    uint64_t m_room;
    // The limit is the highest number there is, since this budget measures and isn't meant to run
    // out.
    platform::work_budget m_counter{UINT64_MAX};
    platform::work_budget m_work; // It is shared with the other images of the page.
};

class CImageEncoderTransform : public CImageWalk<IImageEncoderTransform> {
public:
    CImageEncoderTransform(Ref<IDrunVexa> root, Ref<IAbort> abort) : CImageWalk(root, abort, false) {}

    void setAlwaysEncode(bool always) override { change(m_always, always); }
    void setReencodeTIFFPages(bool reencode) override { change(m_reencodePages, reencode); }
    void setAllowTIFF(bool allow) override {
        change(m_allowTIFF, allow);
        // Formats chosen earlier are taken back, too, so that none of them contradicts the ban
        // that setImageFormat enforces.
        for (eFormat& format : m_formats)
            if (format == eTIFF && !allow)
                format = eAutomatic;
    }
    void setImageFormat(eImageKind kind, eFormat format) override {
        if (format < eAutomatic || format > eTIFF)
            throwError(errEncoderRange);
        // One-bit images can't be given JPEG, which has 8 bits per sample.
        if ((format == eTIFF && !m_allowTIFF) || (format == eJPEG && kind == eMono))
            throwError(errEncoderParameter);
        change(m_formats[indexOf(kind)], format);
    }
    eFormat getImageFormat(eImageKind kind) const override { return m_formats[indexOf(kind)]; }
    void setImageFormat(eFormat format) override {
        // If TIFF is banned, this first call throws before anything has changed.
        setImageFormat(eColor, format);
        setImageFormat(eGray, format);
        // Mono images fall back to the automatic choice here, so that JPEG can be asked for all
        // kinds at once.
        setImageFormat(eMono, format == eJPEG ? eAutomatic : format);
    }
    void setTIFFCompression(eImageKind kind, eCompression compression) override {
        if (compression < TIFF::eCompressionAutomatic || compression > TIFF::eCompressionLZW)
            throwError(errEncoderRange);
        // The fax methods pack one-bit rows, so they are refused for the other kinds.
        if (isFax(compression) && kind != eMono)
            throwError(errEncoderParameter);
        change(m_compressions[indexOf(kind)], compression);
    }
    void setTIFFCompression(eCompression compression) override {
        // The call for mono images comes first because it takes any value in range and turns down
        // the others before a setting has changed.
        setTIFFCompression(eMono, compression);
        for (const eImageKind kind : {eColor, eGray})
            setTIFFCompression(kind, isFax(compression) ? TIFF::eCompressionLZW : compression);
    }
    void setJPEGQuality(uint8_t quality) override {
        if (quality < 1 || quality > 5)
            throwError(errEncoderRange);
        change(m_quality, quality);
    }
    uint8_t getJPEGQuality() const override { return m_quality; }
    void setReservedFlag(bool) override {}

    using CImageWalk::transform;

    struct CFilledCache {};

    // The outermost container fills the cache in parallel. The note tells those below that this is done.
    Node transform(Ref<IDOMNode> node, bool& changed, bool descend, const State& state) override {
        // Nodes below a container that has filled the cache, leaves and null take the ordinary
        // way.
        if (state.note.is<CFilledCache>() || !node || !node->getFirstChild())
            return CTransformCommon::transform(node, changed, descend, state);
        const shared_ptr<CImageCollector> collector = new CRCObjectSingle<CImageCollector>(getRoot());
        collector->transform(node, changed, descend, state);
        const std::vector<CImageCollector::CUse>& uses = collector->uses;
        // A new sum for each outermost container keeps the work of one page from counting against
        // the next.
        m_workOfPage = std::make_shared<std::atomic<uint64_t>>();
        // The results are dropped here. They stay in the cache, where the walk below finds them
        // under the same keys.
        runInParallel(uses.size(), [&](size_t i) { transform(uses[i].image, uses[i].state); });
        // This budget has done no work itself. It joins the sum just to check it once more when
        // the images are done.
        platform::work_budget ofAllImages;
        ofAllImages.share(m_workOfPage, 0);
        throwIfSpent(ofAllImages);
        State below = state;
        below.note = CTransformNote::of<CFilledCache>();
        return CTransformCommon::transform(node, changed, descend, below);
    }

    shared_ptr<IDOMImage> transformImage(Ref<IDOMImage> given, const State& state) override {
        // Where a palette was resolved by an earlier step, the image with the palette is taken up
        // again.
        const shared_ptr<IDOMImage> image = needsEncoding(*given) ? findPaletteImage(given) : given;
        // The question is asked anew, as the image found behind the palette step may be a file
        // that can stay.
        const shared_ptr<IDOMColorSpace> space = needsEncoding(*image) ? findColorSpace(*image) : nullptr;
        // There are two ways to get here: the file is copied as it is, which calls for a look at
        // its data, or its colours can't be determined.
        if (!space) {
            if (!needsEncoding(*image))
                reportDamagedCopy(*image);
            return image;
        }
        if (isAllNoneColorSpace(space)) // Its alternate space would show what no ink does.
            return nullptr;
        // Losses are held back until the encoding has succeeded. If the original is returned after
        // all, they would tell of a file that isn't used.
        CLossReport losses;
        shared_ptr<IDOMImage> encoded;
        try {
            const CLossScope scope(&losses);
            encoded = encodeSoundRows(*image, state);
        } catch (const IEDLError& error) {
            if (!isDamage(error))
                throw;
            return image; // It has too few. Whoever can't write it as it is tells that it is left out.
        }
        losses.repeat();
        return encoded;
    }

private:
    // Nobody else reads a file that is copied as it is. JPEG files are examined when they are written.
    void reportDamagedCopy(IDOMImage& file) const {
        if (dynamic_cast<IDOMJPEGImage*>(&file))
            return;
        try {
            const CLossScope scope(nullptr);
            const shared_ptr<IImageFrame> frame = file.getImageFrame(getFactory());
            // Huge blank pictures take long, and have next to nothing that could be damaged.
            if (domadapter::findUnexplainedWorkOfRow(getFactory(), file, *frame) == 0)
                readSoundRows(file, frame);
            return;
        } catch (const IEDLError& error) {
            // Errors other than damage, such as an abort, have to end the transform and not pass
            // for a fault of the image.
            if (!isDamage(error))
                throw;
        }
        reportLossOf(domadapter::lossImageCopied, &file);
    }

    // Throws if any is damaged.
    void readSoundRows(IDOMImage& image, const shared_ptr<IImageFrame>& frame) const {
        // The rows are read and thrown away; what matters is whether the reading throws.
        const shared_ptr<IImageFrame> sound = cutOff(image, frame, eOnDamage::stop);
        std::vector<uint8_t> row(sound->getRowBytes());
        for (uint32_t y = 0; y < sound->getHeight(); ++y)
            sound->readScanLine(row.data(), row.size());
    }

    shared_ptr<IDOMImage> encodeSoundRows(IDOMImage& image, const State& state) {
        const shared_ptr<IImageFrame> frame = image.getImageFrame(getFactory());
        const eImageKind kind = getKind(*frame);
        // The wanted format is kept beside the chosen one, since the automatic setting gives JPEG
        // data one more chance below.
        const eFormat wanted = m_formats[kind], format = chooseFormat(image, *frame, wanted);
        // Photographs of PostScript jobs call themselves Flate images, so that they are never compressed with loss
        // again.
        const bool mayStayJPEG = format == eJPEG || (wanted == eAutomatic && image.getImageType() == eImageFlate &&
                                                     chooseFormat(image, *frame, eJPEG) == eJPEG);
        // Taking over the existing data avoids another loss of quality, unless encoding is
        // demanded for whatever comes.
        if (mayStayJPEG && !m_always)
            if (const shared_ptr<IDOMImage> file = takeJPEGData(image, *frame))
                return file;
        try {
            // The first attempt stops at damage, so sound images are read once and don't get an
            // alpha channel that they don't need.
            return encode(image, cutOff(image, adapt(frame, format, state), eOnDamage::stop), format, kind);
        } catch (const IEDLError& error) {
            if (!isDamage(error))
                throw;
        }
        // Damage shows only in reading, so a damaged image is written a second time.
        return encodeCutOff(image, format, kind, state);
    }

    // The data of a JPEG image in a PDF file would lose quality if they were compressed again. Returns null for images
    // that need more than a header of their own, and for damaged ones.
    shared_ptr<IDOMImage> takeJPEGData(IDOMImage& image, IImageFrame& frame) {
        const auto* const filtered = dynamic_cast<IDOMFilteredImage*>(&image);
        // A single filter that substitutes the colour space gives the samples another meaning but
        // leaves them as they are, so the stored data can still be used.
        const bool isRelabelled =
            filtered && filtered->getFilterCount() == 1 &&
            filtered->getFilter(0)->getClassID() == classid::CDOMImageColorSpaceSubstitutionFilter;
        const shared_ptr<IDOMImage> source = isRelabelled ? filtered->getSourceImage() : shared_ptr<IDOMImage>(&image);
        const auto stored = dynamicCast<IDOMPDFImage>(source);
        // JPEG has to be the one and only filter, or the stored bytes aren't a JPEG file. Colour
        // keys make pixels transparent, which JPEG can't express.
        if (!stored || stored->getFilterKinds() != IDOMPDFImage::FilterKinds{eImageJPEG} ||
            !stored->getColorKeys().empty() || !isColorOfJPEG(frame.getColorSpace()))
            return nullptr;
        const CEDLVector<float> decode = stored->getDecode();
        // An empty array or the plain one, 0 1 for each component, changes nothing. With 1 0 the
        // samples would be inverted, and a JPEG file has no place to say so.
        for (size_t i = 0; i < decode.size(); ++i)
            if (decode[i] != float(i % 2))
                return nullptr;
        const auto parameters = dynamicCast<IDOMPDFImage::DCTParams>(stored->getDecodeParam(0));
        // A reader of the bare file would assume the usual transform for three channels, so data
        // stored without it would show wrong colours.
        if (parameters && parameters->colorTransform != 1 && frame.getNumChannels() == 3)
            return nullptr;
        try {
            const CStoredStreams streams(*getRoot(), false);
            if (!copyJPEGData(stored->getStream(), streams.output, frame.getColorSpace(), frame.getXResolution(),
                              frame.getYResolution()))
                return nullptr;
            // The output has to be complete before the input side is read.
            streams.output->close();
            const shared_ptr<IDOMImage> file = IDOMJPEGImage::create(getFactory(), streams.input);
            const shared_ptr<IImageFrame> copy = file->getImageFrame(getFactory());
            // The header inside the data may contradict the PDF image. The file is taken only if
            // both agree on size and channels.
            if (copy->getWidth() != frame.getWidth() || copy->getHeight() != frame.getHeight() ||
                copy->getNumChannels() != frame.getNumChannels())
                return nullptr;
            // Damaged data throw here, which turns into null below, so the caller encodes the
            // image in place of copying it.
            readSoundRows(*file, copy);
            return file;
        } catch (const IEDLError& error) {
            if (!isDamage(error))
                throw;
            return nullptr;
        }
    }

    shared_ptr<IDOMImage> encodeCutOff(IDOMImage& image, eFormat format, eImageKind kind, const State& state) {
        IEDLClassFactory* const factory = getFactory();
        // A fresh frame is needed, as the first attempt has already read rows from the other one.
        shared_ptr<IImageFrame> frame = image.getImageFrame(factory);
        // A stencil and an image with an extra channel are hidden by zeros alone. Any other would
        // show them as a colour, often black, and needs alpha.
        const bool addAlpha = !state.uncoloredPattern && !frame->hasExtraChannel();
        // JPEG has no alpha, and chooseFormat gives single-component images with an extra channel
        // to PNG as well.
        if (format == eJPEG || kind != eColor)
            format = ePNG;
        // An index of 0 is some palette colour and alpha can't be added to indices, so the palette
        // is resolved first. For PNG, adapt would keep it.
        if (hasRGBPalette(*frame))
            frame = IDOMImageDeindexerFilter::create(factory)->createFilteredFrame(factory, frame);
        frame = adapt(frame, format, state);
        // CCutOffFrame adds alpha as whole bytes, so a one-bit image is brought to 8 bits before.
        if (addAlpha && frame->getBitsPerComponent() < 8)
            frame = IDOMImageBitScalerFilter::create(factory, 8)->createFilteredFrame(factory, frame);
        return encode(image, cutOff(image, frame, addAlpha ? eOnDamage::hideRestByAlpha : eOnDamage::hideRest), format,
                      kind);
    }

    shared_ptr<IImageFrame> cutOff(IDOMImage& image, const shared_ptr<IImageFrame>& frame, eOnDamage onDamage) const {
        // The frame gets the current sum of the page, so its work counts together with that of
        // images encoded at the same time.
        return new CRCObjectSingle<CCutOffFrame>(frame, onDamage, getProgressMonitor()->getAbort(), m_workOfPage,
                                                 domadapter::findUnexplainedWorkOfRow(getFactory(), image, *frame));
    }

    shared_ptr<IDOMImage> encode(IDOMImage& image, const shared_ptr<IImageFrame>& frame, eFormat format,
                                 eImageKind kind) {
        // The encoded file is written to one stream and read back through the other by the image
        // that is returned.
        const CStoredStreams streams(*getRoot(), false);
        if (format == eJPEG) {
            writeImageFrameAsJPEG(getRoot(), frame, streams.output, m_quality);
        } else if (format == ePNG) {
            writeImageFrameAsPNG(getRoot(), frame, streams.output);
        } else {
            // A mono image may have gained alpha or depth on the way. The fax methods can't pack
            // that, so it takes the compression for gray.
            const bool oneBit = frame->getBitsPerComponent() == 1 && frame->getNumChannels() == 1;
            // Differences make the equal pixels of an enlarged image zeros, which LZW packs many times as well.
            const int32_t prediction = frame->getBitsPerComponent() >= 8 && isEnlarged(image);
            writeImageFrameAsTIFF(getRoot(), frame, streams.output,
                                  m_compressions[kind == eMono && !oneBit ? eGray : kind], prediction, false);
        }
        // Closing comes before the image is created, which reads what was written.
        streams.output->close();
        if (format == eJPEG)
            return IDOMJPEGImage::create(getFactory(), streams.input);
        if (format == ePNG)
            return IDOMPNGImage::create(getFactory(), streams.input);
        return TIFF::create(getFactory(), streams.input);
    }

    // A changed setting can make cached results wrong, so assigning it and announcing it are kept
    // together.
    template<class T> void change(T& setting, T value) {
        setting = value;
        settingsChanged();
    }
    static size_t indexOf(eImageKind kind) {
        if (kind > eMono)
            throwError(errBadArguments);
        return kind;
    }
    static bool isFax(eCompression compression) {
        // The range relies on the fax methods being neighbours in the enumeration.
        return compression >= TIFF::eCompressionRLE && compression <= TIFF::eCompressionGroup4;
    }
    static shared_ptr<IDOMColorSpace> getProcessSpace(shared_ptr<IDOMColorSpace> space) {
        // The palette is looked through first, since its colours may in turn be inks with an
        // alternate space.
        if (const auto indexed = dynamicCast<IDOMColorSpaceIndexed>(space))
            space = indexed->getUnderlyingSpace();
        if (const auto inks = dynamicCast<IDOMColorSpaceDeviceN>(space))
            space = inks->getAlternateSpace();
        return space;
    }
    static bool isLab(const shared_ptr<IDOMColorSpace>& space) {
        // Lab colours come in two forms: as a space of their own and as a profile.
        const auto profiled = dynamicCast<IDOMColorSpaceICCBased>(space);
        return profiled ? profiled->isLab() : space->getColorSpaceType() == eColorSpaceLAB;
    }
    // Tells whether a JPEG file can hold the colours as they are.
    static bool isColorOfJPEG(const shared_ptr<IDOMColorSpace>& space) {
        switch (space->getColorSpaceType()) {
        case eColorSpaceDeviceGray:
        case eColorSpaceDeviceRGB:
        case eColorSpacesGray:
        case eColorSpacesRGB:
            return true;
        default:
            // Profiles pass whatever their number of components, except for Lab. Device CMYK isn't
            // listed, so such data aren't taken over.
            return space->getColorSpaceType() == eColorSpaceICCBased && !isLab(space);
        }
    }
    static eImageKind getKind(IImageFrame& frame) {
        // The palette's colours count here, so a one-bit image with two RGB colours is of the
        // colour kind and not mono.
        if (getProcessSpace(frame.getColorSpace())->getNumComponents() != 1)
            return eColor;
        return frame.getBitsPerComponent() == 1 ? eMono : eGray;
    }
    static uint8_t chooseDepth(IImageFrame& frame, eFormat format) {
        const uint8_t bits = frame.getBitsPerComponent();
        // Without JPEG, anything deeper than 8 bits becomes 16. One bit stays for a single
        // channel, while 2 and 4 bits, or three channels of one bit, become 8.
        if (format != eJPEG && bits > 8)
            return 16;
        return format != eJPEG && bits == 1 && frame.getNumChannels() == 1 ? 1 : 8;
    }
    // Returns the base space of a palette with three components, or null. Images with an extra channel have none.
    static shared_ptr<IDOMColorSpace> findPaletteSpace(IImageFrame& frame) {
        const auto indexed = dynamicCast<IDOMColorSpaceIndexed>(frame.getColorSpace());
        const shared_ptr<IDOMColorSpace> base =
            indexed && !frame.hasExtraChannel() ? indexed->getUnderlyingSpace() : nullptr;
        const bool fits = base && base->getNumComponents() == 3 && base->getColorSpaceType() != eColorSpaceDeviceN;
        return fits ? base : nullptr;
    }
    // Tells whether a PNG file can keep the palette.
    static bool hasRGBPalette(IImageFrame& frame) {
        const shared_ptr<IDOMColorSpace> base = findPaletteSpace(frame);
        // Without a base, the indexed type stands for none. It matches no test below, so the
        // answer is no.
        const eColorSpaceType type = base ? base->getColorSpaceType() : eColorSpaceIndexed;
        return type == eColorSpaceDeviceRGB || type == eColorSpacesRGB || (type == eColorSpaceICCBased && !isLab(base));
    }

    // Other steps look colours up in palettes. A PNG file keeps the palette, and then is many times smaller.
    shared_ptr<IDOMImage> findPaletteImage(const shared_ptr<IDOMImage>& image) const {
        const auto filtered = dynamicCast<IDOMFilteredImage>(image);
        const uint32_t count = filtered ? filtered->getFilterCount() : 0;
        // The palette can be brought back only if resolving it was the last step, since later
        // filters have worked on the resolved colours.
        if (count == 0 || filtered->getFilter(count - 1)->getClassID() != classid::CDOMImageDeindexerFilter)
            return image;
        IDOMFilteredImage::Filters others;
        // The filters before the last one still apply and are set up again on the same source.
        for (uint32_t i = 0; i + 1 < count; ++i)
            others.push_back(filtered->getFilter(i));
        shared_ptr<IDOMImage> source = filtered->getSourceImage();
        if (!others.empty())
            source = IDOMFilteredImage::createWithFilters(getFactory(), source, others);
        // An image that can't be opened this way is left to the ordinary path.
        const auto frame = attempt([&] { return source->getImageFrame(getFactory()); });
        return frame && hasRGBPalette(*frame) ? source : image;
    }

    bool needsEncoding(IDOMImage& image) const {
        // A TIFF file may stay if TIFF is allowed and its first page is used. Later pages depend
        // on the setting.
        if (const auto* tiff = dynamic_cast<TIFF*>(&image))
            return m_always || !m_allowTIFF || (m_reencodePages && tiff->getPageIndex() != 0);
        if (dynamic_cast<IDOMJPEGImage*>(&image))
            return m_always || !hasInksOfXPS(image);
        return m_always || !dynamic_cast<IDOMPNGImage*>(&image);
    }

    // XPS readers such as MuPDF 1.21 take the four inks of a JPEG file for inverted.
    bool hasInksOfXPS(IDOMImage& image) const {
        const shared_ptr<IDOMImageProperties> properties = image.getImageProperties();
        bool isInverted = false, isFromPhotoshop = false;
        if (properties->getBool(u"XpsJpeg", isInverted) && isInverted)
            return true;
        const shared_ptr<IDOMColorSpace> space = findColorSpace(image);
        // The question concerns four inks alone; other images, and those whose space isn't found,
        // count as fitting.
        if (!space || space->getNumComponents() != 4)
            return true;
        int32_t transform = 0;
        // The image is kept only if both properties are present and have these values. Otherwise
        // it is encoded anew.
        return properties->getBool(u"HasApp13", isFromPhotoshop) && isFromPhotoshop &&
               properties->getInt(u"ColorTransform", transform) && transform == 2;
    }

    static eFormat suggestFormat(IDOMImage& image, IImageFrame& frame) {
        // TIFF can keep premultiplied colours as they are, whereas adapt has to undo them for the
        // other formats.
        if (frame.getExtraChannelType() == eECPremultipliedAlpha)
            return eTIFF;
        // Palettes and rendered pictures tend to have sharp edges and few colours, which JPEG
        // would blur.
        if (findPaletteSpace(frame) || image.isRenderedImage())
            return ePNG;
        switch (image.getImageType()) {
        case eImageJPEG:
        case eImageJPX:
            // The source was probably compressed with loss already, so JPEG suits it. Below 8
            // pixels a side doesn't fill even one JPEG block.
            return frame.getWidth() >= 8 && frame.getHeight() >= 8 ? eJPEG : ePNG;
        case eImageNone:
        case eImagePNG:
        case eImageLZW:
            return ePNG;
        default:
            // LZW makes the equal pixels of an enlarged image ten times as large as PNG does.
            return frame.getBitsPerComponent() > 1 && isEnlarged(image) ? ePNG : eTIFF;
        }
    }

    static bool isEnlarged(IDOMImage& image) {
        // The colours of such an image were converted.
        if (const auto* const cached = dynamic_cast<IDOMCachedImage*>(&image))
            return isEnlarged(*cached->getSourceImage());
        const auto* const filtered = dynamic_cast<IDOMFilteredImage*>(&image);
        if (!filtered)
            return false;
        for (uint32_t i = 0; i < filtered->getFilterCount(); ++i)
            if (filtered->getFilter(i)->getClassID() == classid::CDOMImageEnlargerFilter)
                return true;
        return isEnlarged(*filtered->getSourceImage());
    }

    eFormat chooseFormat(IDOMImage& image, IImageFrame& frame, eFormat wanted) const {
        const uint32_t components = getProcessSpace(frame.getColorSpace())->getNumComponents();
        // Four components go to TIFF whatever was wanted. If TIFF is banned, the last line makes
        // this PNG, and adapt then converts the colours to RGB.
        eFormat format = components == 4 ? eTIFF : wanted;
        if (format == eAutomatic)
            format = suggestFormat(image, frame);
        if (format == eJPEG)
            return frame.hasExtraChannel() ? ePNG : eJPEG;
        // The automatic value is resolved above, so one of three real formats is returned; encode
        // relies on that.
        return format == eTIFF && m_allowTIFF && !(components == 1 && frame.hasExtraChannel()) ? eTIFF : ePNG;
    }

    // Brings a frame into a colour space and a depth that the format has.
    shared_ptr<IImageFrame> adapt(shared_ptr<IImageFrame> frame, eFormat format, const State& state) {
        // The palette goes into the file as it is, so none of the steps below may touch the
        // indices.
        if (format == ePNG && hasRGBPalette(*frame))
            return frame;
        IEDLClassFactory* const factory = getFactory();
        // Each filter is laid over the result of the one before, so the order of the calls
        // matters.
        const auto apply = [&](Ref<IDOMImageFilter> filter) { frame = filter->createFilteredFrame(factory, frame); };
        if (frame->getColorSpace()->getColorSpaceType() == eColorSpaceIndexed)
            apply(IDOMImageDeindexerFilter::create(factory));
        // This follows the palette step because the palette itself may consist of inks.
        if (frame->getColorSpace()->getColorSpaceType() == eColorSpaceDeviceN)
            apply(IDOMImageDeviceNToBaseFilter::create(factory, false));
        // Colours have to be freed of their alpha before they are converted, as a conversion of
        // the darkened values would give different ones.
        if (format != eTIFF && frame->getExtraChannelType() == eECPremultipliedAlpha)
            apply(IDOMDePremultiplierFilter::create(factory));

        // The space is asked for again, since the filters above may have replaced it.
        const shared_ptr<IDOMColorSpace> space = frame->getColorSpace();
        const uint32_t components = space->getNumComponents();
        // Converted are Lab, scRGB and numbers of components that the format can't hold. Four are
        // left to TIFF; for PNG they become RGB.
        if (isLab(space) || space->getColorSpaceType() == eColorSpacescRGB ||
            !(components == 1 || components == 3 || (components == 4 && format == eTIFF)))
            apply(IDOMImageColorConverterFilter::create(factory, IDOMColorSpaceDeviceRGB::create(factory),
                                                        state.getRenderingIntent(*space),
                                                        state.blackPointCompensation));

        // The depth comes last because the steps before may have changed both the bits and the
        // number of channels.
        if (const uint8_t wanted = chooseDepth(*frame, format); wanted != frame->getBitsPerComponent())
            apply(IDOMImageBitScalerFilter::create(factory, wanted));
        return frame;
    }

    // This first sum serves images that are transformed without a container; transform replaces it
    // for each container.
    WorkOfPage m_workOfPage = std::make_shared<std::atomic<uint64_t>>();
    bool m_always = false;
    bool m_allowTIFF = true;
    bool m_reencodePages = true;
    uint8_t m_quality = 3;
    // Both arrays are indexed by eImageKind.
    std::array<eFormat, 3> m_formats = {eAutomatic, eAutomatic, eAutomatic};
    std::array<eCompression, 3> m_compressions = {TIFF::eCompressionLZW, TIFF::eCompressionLZW,
                                                  TIFF::eCompressionGroup4};
};

} // namespace

shared_ptr<IImageEncoderTransform> IImageEncoderTransform::create(const shared_ptr<IDrunVexa>& root,
                                                                  const shared_ptr<IAbort>& abort) {
    return new CRCObjectSingle<CImageEncoderTransform>(root, abort);
}

} // namespace DrunVexa
