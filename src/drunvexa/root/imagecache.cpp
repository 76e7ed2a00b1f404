#include "drunvexa/root/imagecache.h"

#include "controller/values/edlbuffer.h"
#include "controller/attempt.h"
#include "controller/edlerror.h"
#include "controller/hostservices.h"
#include "controller/messages/abortscope.h"
#include "controller/streams/streamclasses.h"
#include "controller/streams/tempstore.h"
#include "dom/domclassid.h"
#include "dom/paint/domcolorspace.h"
#include "drun/decompressionjob.h"
#include "drun/drunpool.h"
#include "controller/losses.h"

#include <algorithm>

using namespace DIZ;

namespace DrunVexa {

namespace {

// The room on the disk that an image will take, but hasn't yet.
class CPromisedRoom {
public:
    CPromisedRoom(const std::shared_ptr<std::atomic<uint64_t>>& total, uint64_t bytes)
        : m_total(total), m_bytes(bytes) {
        *m_total += bytes;
    }
    CPromisedRoom(const CPromisedRoom&) = delete;
    CPromisedRoom& operator=(const CPromisedRoom&) = delete;
    ~CPromisedRoom() { *m_total -= m_bytes; }
    void fill(uint64_t bytes) {
        bytes = std::min(bytes, m_bytes);
        m_bytes -= bytes;
        *m_total -= bytes;
    }

private:
    const std::shared_ptr<std::atomic<uint64_t>> m_total;
    uint64_t m_bytes;
};

// Decodes each row once and keeps it in the temporary store.
class CCachedImage : public ICachedImageRows {
public:
    // Without room on the disk, the rows stay in memory as long as the store has enough.
    CCachedImage(ISession& session, const shared_ptr<IDOMImage>& image, const shared_ptr<IImageFrame>& frame,
                 std::unique_ptr<CPromisedRoom> room)
        : m_factory(session.getFactory()), m_image(image), m_frame(frame), m_row(m_frame->getRowBytes()),
          m_places(m_frame->getHeight()), m_room(std::move(room)), m_missing(m_places.size()),
          m_doubtful(m_places.size()) {
        const shared_ptr<IEDLTempStoreObject> rows = session.getTempStore()->createTempObject();
        // Writing to the file is quicker than making the system find so much memory.
        if (m_room)
            rows->moveToDisk();
        m_store = rows->createReaderWriter();
        std::fill(m_places.begin(), m_places.end(), -1);
    }

    void readScanLine(uint32_t row, uint32_t passedOver, uint8_t* buffer) override {
        CEDLLock lock(m_lock);
        {
            const CLossScope scope(nullptr); // The losses of other rows are for their readers.
            fetch(row, buffer);
        }
        m_missing.tell(row - passedOver, row);
        m_doubtful.tell(row - passedOver, row);
    }

private:
    // The losses of some rows. Each of their readers hears of them.
    struct CLostRows {
        std::vector<bool> rows;
        CLossReport losses;

        explicit CLostRows(size_t count) : rows(count) {}
        void tell(uint32_t first, uint32_t last) const {
            const auto end = rows.begin() + last + 1;
            if (std::find(rows.begin() + first, end, true) != end)
                losses.repeat();
        }
    };

    void fetch(uint32_t row, uint8_t* buffer) {
        if (m_places[row] >= 0) {
            if (!m_store->seek(m_places[row]))
                throwError(errRead);
            return m_store->completeReadOrThrow(buffer, int32_t(m_row.length()));
        }
        if (row >= m_firstLostRow)
            throwError(errImageDecode);
        try {
            decode(row);
        } catch (const IEDLError& error) {
            // The frame may go on behind the damage, but its rows would be taken for others.
            if (!isFatal(error))
                m_firstLostRow = m_frame->isRandomAccess() ? row : m_nextRow;
            m_nextRow = m_places.size();
            throw;
        }
        std::copy(m_row.begin(), m_row.end(), buffer);
    }

    void decode(uint32_t row) {
        if (row < m_nextRow) { // The row was skipped earlier, and a frame only reads forward.
            m_frame = m_image->getImageFrame(m_factory);
            m_nextRow = 0;
        }
        if (m_frame->isRandomAccess()) {
            m_frame->skipScanLines(row - m_nextRow);
            m_nextRow = row;
        }
        for (; m_nextRow <= row; ++m_nextRow) {
            CAbortScope::throwIfAborted();
            readNextRow();
            if (!m_store->seek(m_end))
                throwError(errWrite);
            m_store->completeWriteOrThrow(m_row.data(), int32_t(m_row.length()));
            m_places[m_nextRow] = m_end;
            m_end += m_row.length();
            if (m_room)
                m_room->fill(m_row.length());
        }
    }

    void readNextRow() {
        CLossReport losses;
        const CLossScope scope(&losses);
        const uint64_t before = countReportedLosses(lossImageInPart);
        m_frame->readScanLine(m_row.data(), m_row.length());
        if (losses.isEmpty())
            return;
        CLostRows& lost = countReportedLosses(lossImageInPart) == before ? m_doubtful : m_missing;
        lost.rows[m_nextRow] = true;
        losses.addTo(lost.losses);
    }

    IEDLClassFactory* m_factory;
    const shared_ptr<IDOMImage> m_image;
    CEDLCriticalSection m_lock; // guards what follows
    shared_ptr<IImageFrame> m_frame;
    uint32_t m_nextRow = 0;               // of the frame
    uint32_t m_firstLostRow = UINT32_MAX; // Damage ends the image here.
    CEDLBuffer m_row;
    CEDLVector<int64_t> m_places; // of each row in the store, or -1
    shared_ptr<IRAInputOutputStream> m_store;
    int64_t m_end = 0;
    const std::unique_ptr<CPromisedRoom> m_room;
    // Readers take a picture to end at a missing row, but not where something else is wrong.
    CLostRows m_missing, m_doubtful;
};

// A dictionary as PostScript, with only the entries that differ from the defaults.
class CParameters {
public:
    template<class T> CParameters& add(const char* key, const T& value, const T& usual) {
        if (value != usual) {
            m_text += key;
            if constexpr (std::is_same_v<T, bool>)
                m_text += value ? " true " : " false ";
            else
                m_text += ' ' + std::to_string(value) + ' ';
        }
        return *this;
    }
    CEDLString text() const { return m_text + ">>"; }

private:
    CEDLString m_text = "<< ";
};

class CPDFImageDecompressor : public IPDFImageDecompressor {
public:
    CPDFImageDecompressor(const shared_ptr<ISession>& session, CDrunPool<CDecompressionJob>& engines,
                          const IDOMPDFImage::Data& image)
        : m_session(session), m_factory(session->getFactory()), m_engines(engines), m_image(image),
          m_width(image.width), m_height(image.height) {
        if (!image.filterKinds.empty() && image.filterKinds.back() == eImageJPEG)
            if (const auto dct = getParameters<IDOMPDFImage::DCTParams>(image.filterKinds.size() - 1))
                for (int32_t* size : {&m_width, &m_height})
                    *size = (*size + int32_t(dct->subsample) - 1) / int32_t(dct->subsample);
    }

    uint8_t getBitsPerComponent() override {
        CEDLLock lock(m_lock);
        readJPXInfo();
        if (!m_image.bitsPerComponent)
            throwError(errImageDecode);
        return m_image.bitsPerComponent;
    }
    uint8_t getBitsOfColorKeys() override {
        const uint8_t delivered = getBitsPerComponent();
        return m_jpxBits ? m_jpxBits : delivered;
    }
    shared_ptr<IDOMColorSpace> getColorSpace() override {
        CEDLLock lock(m_lock);
        readJPXInfo();
        if (!m_image.space)
            throwError(errImageDecode);
        return m_image.space;
    }

    int32_t getWidth() override {
        CEDLLock lock(m_lock);
        readJPXInfo();
        return m_width;
    }
    int32_t getHeight() override {
        CEDLLock lock(m_lock);
        readJPXInfo();
        return m_height;
    }

    shared_ptr<IInputStream> getDecompressedStream() override {
        CEDLLock lock(m_lock);
        if (m_image.filterKinds.empty())
            return cloneInputStreamOrThrow(m_image.stream, m_factory);
        if (isFlateOnly())
            return createFlateStream();
        if (!m_decoded) {
            const CLossScope scope(&m_losses);
            const uint64_t bytesNeeded = getCost();
            const CDecompressionJob::CDecodedStream decoded = m_engines.use([&](CDecompressionJob& engine) {
                return engine.decodeStream(cloneInputStreamOrThrow(m_image.stream, m_factory),
                                           getStages(engine, m_image.filterKinds.size()), bytesNeeded);
            });
            m_decoded = decoded.data;
            m_work = decoded.work;
        }
        m_losses.repeat();
        return m_decoded->createReader(true);
    }
    uint64_t getWork() override {
        CEDLLock lock(m_lock);
        return m_work;
    }
    shared_ptr<IInputStream> getSMaskInDataStream() override {
        CEDLLock lock(m_lock);
        if (!m_maskRead) {
            auto mask = m_session->getTempStore()->createTempObject();
            if (analyseJPX(mask->createWriter()).hasMask)
                m_mask = mask;
            m_maskRead = true;
        }
        return m_mask ? m_mask->createReader(true) : nullptr;
    }

    // The size of the decoded image.
    uint64_t getCost() {
        const uint64_t bits = uint64_t(getBitsPerComponent()) * getColorSpace()->getNumComponents();
        return (bits * uint32_t(getWidth()) + 7) / 8 * uint32_t(getHeight());
    }
    // Flate streams are quick enough to be decoded each time, without an engine.
    bool isFlateOnly() const {
        return m_image.filterKinds.size() == 1 && m_image.filterKinds[0] == eImageFlate &&
               dizGetEnv("DV_USE_INTERPRETER_FOR_FLATE").empty();
    }
    bool shouldCache() const { return !isFlateOnly() || !dizGetEnv("DV_SHOULD_CACHE_FLATE").empty(); }
    uint64_t getSourceSerial() const { return m_image.sourceSerial; }

private:
    shared_ptr<IInputStream> createFlateStream() {
        auto stream =
            IInputStream::createFlateDecoder(m_factory, cloneInputStreamOrThrow(m_image.stream, m_factory), false);
        auto parameters = getParameters<IDOMPDFImage::FlateLZWParams>(0);
        // The engine's filters ignore what doesn't exist, too: an image looks the same whoever decodes it.
        const auto exists = [](int32_t predictor) { return predictor == 2 || (predictor >= 10 && predictor <= 15); };
        if (!parameters || !exists(parameters->predictor))
            return stream;
        CPredictInputStreamParams predictor;
        predictor.source = stream;
        predictor.predictor = uint8_t(parameters->predictor);
        predictor.colors = uint8_t(parameters->colors);
        predictor.bitsPerComponent = uint8_t(parameters->bitsPerComponent);
        predictor.columns = parameters->columns;
        predictor.ignoreUnknownFilters = true;
        return makeStream<IInputStream>(m_factory, predictor);
    }

    void readJPXInfo() {
        if (m_image.imageType != eImageJPX || m_jpxInfoRead)
            return;
        m_jpxInfoRead = true;
        const CDecompressionJob::CJPXInfo info = analyseJPX(nullptr);
        m_image.bitsPerComponent = info.bitsPerComponent;
        m_jpxBits = info.bitsInData;
        m_width = info.width;
        m_height = info.height;
        // The samples can't be read in a space with another number of components, so the dictionary must be wrong.
        const auto isCommon = [](uint8_t components) { return components == 1 || components == 3 || components == 4; };
        const bool isWrong = m_image.space && info.space && isCommon(m_image.space->getNumComponents()) &&
                             m_image.space->getNumComponents() != info.space->getNumComponents();
        if (!m_image.space || isWrong) {
            m_image.space = info.space;
            m_hasFileSpace = true;
        }
    }
    CDecompressionJob::CJPXInfo analyseJPX(const shared_ptr<IOutputStream>& mask) {
        return m_engines.use([&](CDecompressionJob& engine) {
            return engine.analyseJPXStream(cloneInputStreamOrThrow(m_image.stream, m_factory),
                                           getStages(engine, m_image.filterKinds.size() - 1), getJPXParameters(),
                                           m_image.sMaskInData, mask);
        });
    }

    // Returns null when the stage has no parameters.
    template<class T> shared_ptr<T> getParameters(uint32_t stage) const {
        if (stage >= m_image.decodeParams.size() || !m_image.decodeParams[stage])
            return nullptr;
        auto parameters = dynamicCast<T>(m_image.decodeParams[stage]);
        if (!parameters)
            throwError(errUndefined, "The parameters belong to another filter");
        return parameters;
    }

    std::vector<CDecompressionJob::CFilterStage> getStages(CDecompressionJob& engine, uint32_t count) const {
        std::vector<CDecompressionJob::CFilterStage> stages;
        for (uint32_t i = 0; i < count; ++i)
            stages.push_back(getStage(engine, i));
        return stages;
    }
    // The decoder tells colours from an undefined opacity channel by the number of the image's components. Without a
    // colour space it also converts what the file has in a space of its own.
    CEDLString getJPXParameters() const {
        const CEDLString width = "<< /Width " + std::to_string(m_image.width);
        if (!m_image.space || m_hasFileSpace)
            return width + " >>";
        // Indices are wanted, not what they stand for.
        if (m_image.space->getColorSpaceType() == eColorSpaceIndexed)
            return width + " /ColorSpace [ /Indexed /DeviceGray 255 256 string ] >>";
        switch (const uint32_t components = m_image.space->getNumComponents()) {
        case 1:
            return width + " /ColorSpace /DeviceGray >>";
        case 3:
            return width + " /ColorSpace /DeviceRGB >>";
        case 4:
            return width + " /ColorSpace /DeviceCMYK >>";
        default:
            return width + " /ColorSpace [ /DeviceN " + std::to_string(components) + " array ] >>";
        }
    }
    CDecompressionJob::CFilterStage getStage(CDecompressionJob& engine, uint32_t stage) const {
        CParameters text;
        switch (m_image.filterKinds[stage]) {
        case eImageJPEG: {
            auto dct = getParameters<IDOMPDFImage::DCTParams>(stage);
            if (dct)
                text.add("/ColorTransform", dct->colorTransform, ~0u).add("/Subsample", dct->subsample, 1u);
            return {"/DCTDecode", text.text()};
        }
        case eImageJBIG2: {
            auto jbig2 = getParameters<IDOMPDFImage::JBIG2Params>(stage);
            if (!jbig2 || !jbig2->globals)
                return {"/JBIG2Decode", ""};
            const CEDLString name = engine.addDecompressionStream(cloneInputStreamOrThrow(jbig2->globals, m_factory));
            return {"/JBIG2Decode", "<< /JBIG2Globals (" + name + ") (r) file >>"};
        }
        case eImageJPX:
            return {"/JPXDecode", getJPXParameters()};
        case eImageCCITT: {
            const IDOMPDFImage::CCITTFaxParams usual;
            text.add("/DamagedRowsBeforeError", INT32_MAX, 0); // What follows a damaged row is still of use.
            if (auto fax = getParameters<IDOMPDFImage::CCITTFaxParams>(stage))
                text.add("/K", fax->k, usual.k)
                    .add("/EndOfLine", fax->endOfLine, usual.endOfLine)
                    .add("/EncodedByteAlign", fax->encodedByteAlign, usual.encodedByteAlign)
                    .add("/Columns", fax->columns, usual.columns)
                    .add("/Rows", fax->rows, usual.rows)
                    .add("/EndOfBlock", fax->endOfBlock, usual.endOfBlock)
                    .add("/BlackIs1", fax->blackIs1, usual.blackIs1);
            return {"/CCITTFaxDecode", text.text()};
        }
        case eImageFlate:
        case eImageLZW: {
            const bool lzw = m_image.filterKinds[stage] == eImageLZW;
            const IDOMPDFImage::FlateLZWParams usual;
            if (auto flate = getParameters<IDOMPDFImage::FlateLZWParams>(stage)) {
                if (flate->predictor > 1)
                    text.add("/Predictor", flate->predictor, usual.predictor)
                        .add("/Colors", flate->colors, usual.colors)
                        .add("/BitsPerComponent", flate->bitsPerComponent, usual.bitsPerComponent)
                        .add("/Columns", flate->columns, usual.columns);
                if (lzw)
                    text.add("/EarlyChange", flate->earlyChange, usual.earlyChange);
            }
            return {lzw ? "/LZWDecode" : "/FlateDecode", text.text()};
        }
        case eImageRunLength:
            return {"/RunLengthDecode", ""};
        default:
            throwError(errUndefined, "Unknown filter of a PDF image");
        }
    }

    const shared_ptr<ISession> m_session;
    IEDLClassFactory* m_factory;
    CDrunPool<CDecompressionJob>& m_engines;
    CEDLCriticalSection m_lock; // guards what follows
    IDOMPDFImage::Data m_image;
    int32_t m_width, m_height; // A JPEG 2000 image may have another size than its dictionary says.
    bool m_jpxInfoRead = false, m_maskRead = false;
    uint8_t m_jpxBits = 0;                             // The samples have so many in the data of a JPEG 2000 image.
    bool m_hasFileSpace = false;                       // The colour space comes from the data of a JPEG 2000 image.
    shared_ptr<IEDLTempStoreObject> m_decoded, m_mask; // null: not decoded yet
    uint64_t m_work = 0;
    CLossReport m_losses; // of the decoding, for every page that shows the image
};

// More than a page is likely to have, in a few megabytes.
constexpr uint64_t countedImages = 50000;

// Each takes room on the disk; in memory there is only the table of its rows.
constexpr uint64_t keptLargeImages = 12, mostBytesOfLargeImages = uint64_t{4} << 30, mostRowsOfLargeImage = 1'000'000;
// Images of so many bytes are kept from the second request on: to reach its own rows, each band of a page decodes all
// those above.
constexpr uint64_t bytesOfBigImage = 64 << 20, requestsForBigImage = 2;

} // namespace

CImageCache::CImageCache(const shared_ptr<ISession>& session)
    : m_session(session),
      m_engines(std::make_unique<CDrunPool<CDecompressionJob>>(session, CDecompressionJob::beginDecompressionJob)),
      m_images(0, dizGetEnvCount("DECOMPRESSOR_CACHE_MAX_ENTRIES", 1, 512)), m_largeImages(0, keptLargeImages),
      m_seen(0, countedImages), m_requests(0, countedImages),
      m_requestsBeforeCaching(dizGetEnvCount("VEXA_MIMUMUM_IMAGE_CACHE_REQUESTS_BEFORE_CACHING", 1, 5)),
      m_costLimit(uint64_t{dizGetEnvCount("DECOMPRESSOR_CACHE_SIZE_MB", 1, 300)} << 20) {
    m_images.prune(m_costLimit);
}

shared_ptr<ICachedImageRows> CImageCache::getCachedImage(uint64_t key, const shared_ptr<IDOMImage>& source,
                                                         const shared_ptr<IImageFrame>& frame, bool immediate) {
    CEDLLock lock(m_lock);
    for (auto* images : {&m_images, &m_largeImages})
        if (auto image = dynamicCast<ICachedImageRows>(images->get(key)))
            return image;
    // The cost includes the table of rows, and is checked before that table is made.
    const uint64_t cost = uint64_t{frame->getHeight()} * (frame->getRowBytes() + sizeof(int64_t));
    const bool isLarge = cost > m_costLimit, isBig = isLarge || cost > bytesOfBigImage;
    if (!immediate) {
        const uint64_t requests = m_requests.get(key) + 1;
        m_requests.insert(key, requests);
        if (requests < (isBig ? std::min(m_requestsBeforeCaching, requestsForBigImage) : m_requestsBeforeCaching))
            return nullptr;
    }
    std::unique_ptr<CPromisedRoom> room;
    if (isBig && cost <= limitLargeImages())
        room = std::make_unique<CPromisedRoom>(m_promisedRoom, cost);
    if (isLarge && (!room || frame->getHeight() > mostRowsOfLargeImage))
        return nullptr;
    shared_ptr<CCachedImage> image(new CRCObjectSingle<CCachedImage>(*m_session, source, frame, std::move(room)));
    if (isLarge)
        m_largeImages.insert(key, image, cost);
    else
        insertImage(key, image, cost);
    return image;
}

shared_ptr<IPDFImageDecompressor> CImageCache::getImageDecompressor(const IDOMPDFImage::Data& image) {
    shared_ptr<CPDFImageDecompressor> decompressor(
        new CRCObjectSingle<CPDFImageDecompressor>(m_session, *m_engines, image));
    if (image.filterKinds.empty() || !decompressor->shouldCache())
        return decompressor;
    uint64_t key = 0;
    IDOMPDFImage::Data copy = image;
    auto hashable = createInstance<IDOMPDFImage>(m_session->getFactory(), classid::CDOMPDFImage, &copy);
    if (!hashable || !hashable->hash(key))
        throwError(errImageDecode);
    CEDLLock lock(m_lock);
    for (auto* images : {&m_images, &m_largeImages})
        if (auto known = dynamicCast<IPDFImageDecompressor>(images->get(key)))
            return known;
    const uint64_t cost = decompressor->getCost();
    if (cost > m_costLimit) // Such an image is decoded to the disk in any case, so it is kept whatever its size.
        m_largeImages.insert(key, decompressor, std::min(cost, limitLargeImages()));
    else
        insertImage(key, decompressor, cost);
    return decompressor;
}

void CImageCache::insertImage(uint64_t key, const shared_ptr<IRCObject>& image, uint64_t cost) {
    const uint64_t limit = m_images.costLimit() + cost;
    if (m_seen.get(key) && m_images.cost() + cost > m_images.costLimit() && limit <= limitLargeImages())
        m_images.prune(limit);
    m_seen.insert(key, true);
    m_images.insert(key, image, cost);
}

// Pages can't do without their other temporary files, so half of the room is left to these.
uint64_t CImageCache::limitLargeImages() {
    const uint64_t free = m_session->getTempStore()->getDiskRoom(),
                   room = free - std::min<uint64_t>(free, *m_promisedRoom);
    const uint64_t limit = std::clamp<uint64_t>(room / 2, 1, mostBytesOfLargeImages);
    m_largeImages.prune(limit);
    return limit;
}

void CImageCache::evictSourceImages(uint64_t sourceSerial) {
    for (auto* images : {&m_images, &m_largeImages})
        images->removeIf([&](uint64_t, const shared_ptr<IRCObject>& image) {
            auto decompressor = dynamicCast<CPDFImageDecompressor>(image);
            return !decompressor || decompressor->getSourceSerial() == sourceSerial;
        });
}

void CImageCache::clear() {
    CEDLLock lock(m_lock);
    m_images.clear();
    m_largeImages.clear();
    m_requests.clear();
    m_engines->clear();
}

CImageCache::~CImageCache() = default;

} // namespace DrunVexa
