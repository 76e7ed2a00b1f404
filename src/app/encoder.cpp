/*
 * Turns the rendered bands of one page into an image, or merely counts them off when nothing is to
 * be written. Render threads pack their bands and leave them in a map; the first one accepted
 * starts the encoder's thread, which takes them out in row order and writes them. Both sides share
 * the state under m_mutex, and all waits use the one condition m_changed, so each change has to
 * wake every waiter. A page ends in one of two ways: all its rows have been taken, or a failure is
 * set, which makes pushBuffer drop whatever still comes.
 */
#include "app/encoder.h"

#include "app/messages.h"
#include "app/pdfencoder.h"

#include "common/libpack/imagecodec.h"
#include "controller/edlerror.h"
#include "controller/streams/edlstream.h"
#include "controller/streams/tempstore.h"
#include "dom/paint/domcolorspace.h"
#include "dom/resources/domimage.h"
#include "drunvexa/outputfile.h"
#include "platform/file.h"

#include <algorithm>

using namespace DIZ;
using namespace DrunVexa;

namespace {

constexpr int32_t jpegQuality = 3;
// The bands that wait for the encoder of one page take no more memory than this.
constexpr size_t mostWaitingBytes = 8 << 20;

// Bands end where strips do.
uint32_t getRowsPerStrip(uint32_t bandHeight) {
    // Finds the largest divisor of bandHeight that is no more than 32, and ends at 1 at the
    // latest. A height of 100 gives 25, because 32 down to 26 all leave a remainder.
    uint32_t rows = 32;
    while (bandHeight % rows)
        --rows;
    return rows;
}

// Writes to a file of another name, which takes the final one when it is whole.
class CFileEncoder : public CEncoder {
public:
    CFileEncoder(const shared_ptr<IDrunVexa>& root, OutputType type, const CPageImage& image)
        : CEncoder(root, image), m_type(type) {}

protected:
    void begin() override {
        m_file.emplace(m_root, m_image.fileName);
        shared_ptr<IOutputStream> output = m_file->getStream();
        shared_ptr<IInputStream> input = IInputStream::createFromFile(m_root.get(), m_file->getTemporaryPath());
        // A TIFF file is completed at its beginning, which has left a pipe by then.
        if (m_type == OutputType::tiff && platform::is_special_file(m_image.fileName)) {
            // The encoder then writes to and reads from a temporary object. m_whole keeps its
            // reader, from which end copies the finished image to the real stream.
            const shared_ptr<IEDLTempStoreObject> whole = m_root->getTempStore()->createTempObject();
            output = whole->createWriter();
            input = m_whole = whole->createReader(false);
        }
        switch (m_type) {
        case OutputType::png:
            IDOMPNGImage::createWriterAndImage(m_root.get(), m_writer, m_image.colorSpace, m_image.width,
                                               m_image.height, 8, m_image.xres, m_image.yres, m_image.alpha, input,
                                               output);
            break;
        case OutputType::tiff:
            IDOMTIFFImage::createWriterAndImage(
                m_root.get(), m_writer, m_image.colorSpace, m_image.width, m_image.height, 8, m_image.xres,
                m_image.yres, IDOMTIFFImage::eCompressionAutomatic, 0, m_image.alpha, m_image.bigtiff, input, output);
            break;
        default:
            IDOMJPEGImage::createWriterAndImage(m_root.get(), m_writer, m_image.colorSpace, m_image.width,
                                                m_image.height, 8, m_image.xres, m_image.yres, jpegQuality, input,
                                                output);
            break;
        }
    }

    CPackedRows pack(const CPlanarRows& rows) const override {
        const bool isInk = m_image.colorSpace->getNumComponents() == 4;
        if (m_type == OutputType::png)
            return packRowsForPNG(rows);
        if (m_type == OutputType::tiff)
            return packRowsForTIFF(rows, getRowsPerStrip(m_image.bandHeight), isInk ? 0 : 255);
        // JPEG rows stay uncompressed here, since their writer takes single scan lines on the
        // encoder's thread.
        CPackedRows band = packRowsPlainly(rows);
        // Readers of JPEG files expect inks the other way round.
        if (isInk)
            std::ranges::transform(band.bytes, band.bytes.begin(), [](uint8_t sample) { return uint8_t(~sample); });
        return band;
    }

    void writeBand(CPackedRows& band) override {
        if (m_type != OutputType::jpeg)
            return dynamic_cast<IPackedRowsWriter&>(*m_writer).writePackedRows(band);
        // The rows lie one after another with equal lengths, so 3000 bytes in 10 rows make lines
        // of 300. A band without rows would divide by zero.
        const size_t rowBytes = band.bytes.size() / band.rows;
        for (uint32_t row = 0; row < band.rows; ++row)
            m_writer->writeScanLine(&band.bytes[row * rowBytes], rowBytes);
    }

    // The order matters: the writer has to put out its last bytes before the temporary object is
    // copied, and the copy has to be complete before commit gives the file its final name.
    void end() override {
        m_writer->flush();
        m_writer.reset();
        if (m_whole)
            IInputStream::copyTo(m_whole, m_file->getStream());
        m_file->commit();
    }

    // Without commit the final name is never taken. The writer goes first because it was given the
    // file's stream.
    void discard() override {
        m_writer.reset();
        m_file.reset();
    }

    const char* getFailureLine() const override {
        switch (m_type) {
        case OutputType::png:
            return "Exception in PNG compression thread";
        case OutputType::tiff:
            return "Exception in TIFF compression thread";
        default:
            return "Exception in JPEG compression thread";
        }
    }

private:
    const OutputType m_type;
    std::optional<COutputFile> m_file;
    shared_ptr<IInputStream> m_whole; // The file's content, when it can't be written in place.
    shared_ptr<IImageFrameWriter> m_writer;
};

// For timing: takes the bands and drops them.
class CNullEncoder : public CEncoder {
public:
    CNullEncoder(const shared_ptr<IDrunVexa>& root, const CPageImage& image) : CEncoder(root, image) {}

protected:
    const char* getFailureLine() const override { return "Exception in null encoding thread"; }
    const char* getTimerName() const override { return "Null encoding..."; }
    // The row count is still needed, as waitForNextBand advances by it. Without bytes, these bands
    // never fill the waiting space.
    CPackedRows pack(const CPlanarRows& rows) const override {
        CPackedRows band;
        band.rows = rows.rows;
        return band;
    }
};

} // namespace

std::shared_ptr<CEncoder> CEncoder::create(const shared_ptr<IDrunVexa>& root, OutputType type,
                                           const CPageImage& image) {
    if (!root || !image.width || !image.height)
        throwError(errBadArguments);
    std::unique_ptr<CEncoder> encoder;
    if (type == OutputType::pdf)
        encoder = std::make_unique<CPDFEncoder>(root, image);
    else if (type == OutputType::none)
        encoder = std::make_unique<CNullEncoder>(root, image);
    else
        encoder = std::make_unique<CFileEncoder>(root, type, image);
    // The thread works on all parts of the object. So it has to end before the first destructor runs, also when an
    // error ends the run before finish was called.
    const auto destroy = [](CEncoder* last) {
        // A thread that still waits for bands ends only after fail, so a page that is given up
        // halfway needs that call before its last reference goes.
        if (last->m_thread.joinable())
            last->m_thread.join();
        delete last;
    };
    return {encoder.release(), destroy};
}

CEncoder::CEncoder(const shared_ptr<IDrunVexa>& root, const CPageImage& image) : m_root(root), m_image(image) {}

void CEncoder::pushBuffer(uint32_t firstRow, const CPlanarRows& rows) {
    // Packing comes before the lock, so that render threads can do this work side by side.
    CPackedRows band = pack(rows);
    std::unique_lock lock(m_mutex);
    // The band that is due must get in even when the space is full, or the encoder's thread would
    // wait for it forever. With m_nextRow at 64 and 8 MiB waiting, the band at row 64 passes while
    // the one at row 128 waits.
    m_changed.wait(lock, [&] { return m_failure || firstRow <= m_nextRow || m_waitingBytes < mostWaitingBytes; });
    if (m_failure)
        return;
    if (!m_started) {
        // The new thread can't take a band until this call releases the mutex, by which time the
        // band is in the map.
        m_thread = std::thread(&CEncoder::run, this);
        m_started = true;
    }
    m_waitingBytes += band.bytes.size();
    if (!m_bands.emplace(firstRow, std::move(band)).second)
        throwError(errGeneral, "Outstanding buffer already exists");
    m_changed.notify_all();
}

void CEncoder::fail(const CPageFailure& failure) {
    std::lock_guard lock(m_mutex);
    if (m_failure)
        return;
    // The byte count needs no reset, because pushBuffer tests m_failure before anything else and
    // no band is taken after this.
    m_failure = failure;
    m_bands.clear();
    m_changed.notify_all();
}

bool CEncoder::hasFailed() {
    std::lock_guard lock(m_mutex);
    return m_failure.has_value();
}

std::optional<CPageFailure> CEncoder::finish() {
    {
        std::unique_lock lock(m_mutex);
        // A failure alone isn't enough once the thread has started, since it may still be writing
        // or discarding. If it never started, nobody would set m_done.
        m_changed.wait(lock, [this] { return m_done || (m_failure && !m_started); });
    }
    if (m_thread.joinable())
        m_thread.join();
    std::lock_guard lock(m_mutex);
    return m_failure;
}

// Empty when the page has failed or is whole.
std::optional<CPackedRows> CEncoder::waitForNextBand() {
    std::unique_lock lock(m_mutex);
    m_changed.wait(lock, [this] { return m_failure || m_nextRow >= m_image.height || m_bands.contains(m_nextRow); });
    if (m_failure || m_nextRow >= m_image.height)
        return std::nullopt;
    CPackedRows band = std::move(m_bands.extract(m_nextRow).mapped());
    m_waitingBytes -= band.bytes.size();
    // The next key follows from the size of this band, so bands must join without gaps: after rows
    // 0 to 63 the one at row 64 is due.
    m_nextRow += band.rows;
    m_changed.notify_all();
    return band;
}

void CEncoder::run() {
    CElapsedTimer timer(getTimerName());
    bool written = false;
    try {
        begin();
        while (std::optional<CPackedRows> band = waitForNextBand())
            writeBand(*band);
        // The loop ends in the same way for a whole page and for one that another thread gave up,
        // so only this test tells them apart.
        if (!hasFailed()) {
            // An image that didn't fit into the temporary store looks like a damaged one.
            m_root->getTempStore()->requireNoRefusalsSince(0);
            end();
            written = true;
            timer.stop();
        }
    } catch (...) {
        // The description rethrows the current exception to read it, so it has to be made inside
        // this handler. If the page had failed before, the earlier reason stays.
        fail({getFailureLine(), describeEncodingFailure(*m_root->getTempStore())});
    }
    if (!written)
        discard();
    // This comes last, after end or discard, so that finish can't return while the output is still
    // being worked on.
    std::lock_guard lock(m_mutex);
    m_done = true;
    m_changed.notify_all();
}
