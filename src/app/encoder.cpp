#include "app/encoder.h"

#include "app/messages.h"

#include "common/libpack/imagecodec.h"
#include "controller/edlerror.h"
#include "controller/edlstream.h"
#include "dom/domcolorspace.h"
#include "dom/domimage.h"
#include "platform/file.h"
#include "platform/paths.h"

#include <cerrno>

using namespace DIZ;
using namespace DrunVexa;

namespace {

constexpr int32_t jpegQuality = 3;

// Writes to a file of another name, which takes the final one when it is whole.
class CFileEncoder : public CEncoder {
public:
    CFileEncoder(const shared_ptr<IDrunVexa>& root, OutputType type, const CPageImage& image)
        : CEncoder(root, image), m_type(type) {}

protected:
    void begin() override {
        const std::string& name = m_image.fileName;
        const size_t slash = name.rfind('/');
        m_temporary = platform::make_unique_file(slash == std::string::npos ? "." : name.substr(0, slash + 1), ".vexa",
                                                 ".part", true);
        if (m_temporary.empty())
            throwError(errOpenForWrite, name + " (" + platform::system_error_text(errno) + ")");
        m_output = IOutputStream::createToFile(m_root.get(), m_temporary, false);
        const shared_ptr<IInputStream> input = IInputStream::createFromFile(m_root.get(), m_temporary);
        switch (m_type) {
        case OutputType::png:
            IDOMPNGImage::createWriterAndImage(m_root.get(), m_writer, m_image.colorSpace, m_image.width,
                                               m_image.height, 8, m_image.xres, m_image.yres, m_image.alpha, input,
                                               m_output);
            break;
        case OutputType::tiff:
            IDOMTIFFImage::createWriterAndImage(
                m_root.get(), m_writer, m_image.colorSpace, m_image.width, m_image.height, 8, m_image.xres,
                m_image.yres, IDOMTIFFImage::eCompressionAutomatic, 0, m_image.alpha, m_image.bigtiff, input, m_output);
            break;
        default:
            IDOMJPEGImage::createWriterAndImage(m_root.get(), m_writer, m_image.colorSpace, m_image.width,
                                                m_image.height, 8, m_image.xres, m_image.yres, jpegQuality, input,
                                                m_output);
            m_inverted.resize(m_image.colorSpace->getNumComponents() == 4 ? size_t(m_image.width) * 4 : 0);
            break;
        }
    }

    void writeRow(const uint8_t* pixels) override {
        // Readers of JPEG files expect inks the other way round.
        for (size_t i = 0; i < m_inverted.size(); ++i)
            m_inverted[i] = uint8_t(~pixels[i]);
        m_writer->writeScanLine(m_inverted.empty() ? pixels : m_inverted.data(), 0);
    }

    void end() override {
        m_writer->flush();
        m_writer.reset();
        m_output->close();
        if (!platform::rename_file(m_temporary, m_image.fileName))
            throwError(errOpenForWrite, m_image.fileName + " (" + platform::system_error_text(errno) + ")");
    }

    void discard() override {
        m_writer.reset();
        m_output.reset();
        if (!m_temporary.empty())
            platform::remove_file(m_temporary);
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
    std::string m_temporary;
    shared_ptr<IOutputStream> m_output;
    shared_ptr<IImageFrameWriter> m_writer;
    std::vector<uint8_t> m_inverted;
};

// For timing: takes the bands and drops them.
class CNullEncoder : public CEncoder {
public:
    CNullEncoder(const shared_ptr<IDrunVexa>& root, const CPageImage& image) : CEncoder(root, image) {}

protected:
    const char* getFailureLine() const override { return "Exception in null encoding thread"; }
    bool wantsRows() const override { return false; }
};

} // namespace

std::shared_ptr<CEncoder> CEncoder::create(const shared_ptr<IDrunVexa>& root, OutputType type,
                                           const CPageImage& image) {
    if (!root || !image.width || !image.height)
        throwError(errBadArguments);
    if (type == OutputType::pdf)
        throwError(errUnsupported);
    if (type == OutputType::none)
        return std::make_shared<CNullEncoder>(root, image);
    return std::make_shared<CFileEncoder>(root, type, image);
}

CEncoder::CEncoder(const shared_ptr<IDrunVexa>& root, const CPageImage& image) : m_root(root), m_image(image) {}

CEncoder::~CEncoder() {
    if (m_thread.joinable())
        m_thread.join();
}

void CEncoder::pushBuffer(std::unique_ptr<CRenderedBuffer> buffer) {
    std::lock_guard lock(m_mutex);
    if (m_failure)
        return;
    if (!m_started) {
        m_thread = std::thread(&CEncoder::run, this);
        m_started = true;
    }
    const uint32_t firstRow = buffer->firstRow;
    if (!m_bands.emplace(firstRow, std::move(buffer)).second)
        throwError(errGeneral, "Outstanding buffer already exists");
    m_changed.notify_all();
}

void CEncoder::fail(const CPageFailure& failure) {
    std::lock_guard lock(m_mutex);
    if (m_failure)
        return;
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
        m_changed.wait(lock, [this] { return m_done || (m_failure && !m_started); });
    }
    if (m_thread.joinable())
        m_thread.join();
    std::lock_guard lock(m_mutex);
    return m_failure;
}

// Null when the page has failed.
std::unique_ptr<CRenderedBuffer> CEncoder::waitForBuffer(uint32_t firstRow) {
    std::unique_lock lock(m_mutex);
    auto band = m_bands.end();
    m_changed.wait(lock, [&] { return m_failure || (band = m_bands.find(firstRow)) != m_bands.end(); });
    if (m_failure)
        return nullptr;
    std::unique_ptr<CRenderedBuffer> buffer = std::move(band->second);
    m_bands.erase(band);
    return buffer;
}

void CEncoder::run() {
    CElapsedTimer timer(wantsRows() ? "Encoding..." : "Null encoding...");
    bool written = false;
    try {
        begin();
        std::vector<uint8_t> row;
        uint32_t nextRow = 0;
        while (nextRow < m_image.height) {
            const std::unique_ptr<CRenderedBuffer> buffer = waitForBuffer(nextRow);
            if (!buffer)
                break;
            if (wantsRows())
                writeBand(*buffer, row);
            nextRow += buffer->rows;
        }
        if (nextRow >= m_image.height) {
            end();
            written = true;
            timer.stop();
        }
    } catch (...) {
        fail({getFailureLine(), describeException()});
    }
    if (!written)
        discard();
    std::lock_guard lock(m_mutex);
    m_done = true;
    m_changed.notify_all();
}

void CEncoder::writeBand(const CRenderedBuffer& buffer, std::vector<uint8_t>& row) {
    const uint32_t planes = buffer.planes, width = buffer.width;
    row.resize(size_t(width) * planes);
    for (uint32_t y = 0; y < buffer.rows; ++y) {
        if (planes == 3) {
            // Nearly every page; the compiler interleaves in registers.
            const uint8_t* a = buffer.plane(0) + size_t(y) * width;
            const uint8_t* b = buffer.plane(1) + size_t(y) * width;
            const uint8_t* c = buffer.plane(2) + size_t(y) * width;
            uint8_t* out = row.data();
            for (uint32_t x = 0; x < width; ++x, out += 3) {
                out[0] = a[x];
                out[1] = b[x];
                out[2] = c[x];
            }
        } else {
            for (uint32_t plane = 0; plane < planes; ++plane) {
                const uint8_t* in = buffer.plane(plane) + size_t(y) * width;
                uint8_t* out = row.data() + plane;
                for (uint32_t x = 0; x < width; ++x, out += planes)
                    *out = in[x];
            }
        }
        writeRow(row.data());
    }
}
