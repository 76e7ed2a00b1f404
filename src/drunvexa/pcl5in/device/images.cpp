/*
 * Collects the rows of raster areas into one pending image and hands it to the canvas when it is
 * complete. A call to begin either continues the pending image or draws it and opens another,
 * addRows appends to it, and flush draws and forgets it. Rows wait in m_rows; once the image is no
 * longer trivial, they move in strips to compressed temporary storage, so a large image doesn't
 * have to stay in memory. What should lie on top of the image has to be drawn after a flush.
 */
#include "drunvexa/pcl5in/device/images.h"

#include "controller/hostservices.h"
#include "controller/streams/tempstore.h"
#include "dom/paint/domcolorspace.h"
#include "dom/resources/domimage.h"

using namespace DIZ;

namespace DrunVexa::pcl5 {

namespace {

// A band of the renderer unpacks each strip that it meets from the strip's first row, and opens all the others.
constexpr uint32_t stripRows = 128;
// The longest sheet of a roll of 60 inches has 13 GB in colour at the device's resolution.
constexpr uint64_t maxImageBytes = uint64_t{1} << 34;

// The rows count ink, and the page model light.
bool isInverted(const CPCL5Image& image) {
    // Indexed rows keep their bits, since these are places in the palette and not amounts of
    // colour.
    return image.samples == CPCL5Image::eSamples::ink ||
           (image.samples == CPCL5Image::eSamples::direct && image.palette.space == eColorSpace::cmy);
}

shared_ptr<IDOMColorSpace> createImageSpace(IEDLClassFactory* factory, const CPCL5Image& image) {
    if (image.samples == CPCL5Image::eSamples::indexed)
        return createIndexedSpace(factory, image.palette);
    return createColorSpace(factory, image.samples == CPCL5Image::eSamples::ink ? eColorSpace::k : image.palette.space);
}

} // namespace

CImageAccumulator::CImageAccumulator(CPcl5Canvas& canvas, const shared_ptr<IEDLTempStore>& tempStore)
    : m_canvas(canvas), m_tempStore(tempStore),
      m_trivialImageLimit(dizGetEnvCount("VEXA_PCL5_MAX_TRIVIAL_IMAGE_PIXELS", 0, 4096)) {}

// This doesn't draw a pending image, so the last one needs a flush beforehand.
CImageAccumulator::~CImageAccumulator() = default;

// The area must start where the pending image's next row would. If that image has 50 rows, a scale
// of 2 and its origin at (10, 20), the next area must have its origin at (10, 120).
bool CImageAccumulator::continuesPending(const CPCL5Image& image, const Matrix& imageToDevice,
                                         const Pcl5Paint& paint) const {
    if (!m_pending || m_pending->format != image || m_pending->paint != paint)
        return false;
    constexpr double tolerance = 1e-3; // device pixels
    const Matrix& own = m_pending->toDevice;
    const Point next = own.map(0, m_pending->height);
    // With the new origin put into the copy, the exact comparison covers only scale and skew. The
    // origin itself may be off by a rounding error.
    return Matrix{own.a, own.b, own.c, own.d, imageToDevice.e, imageToDevice.f} == imageToDevice &&
           std::abs(next.x - imageToDevice.e) < tolerance && std::abs(next.y - imageToDevice.f) < tolerance;
}

void CImageAccumulator::begin(const CPCL5Image& image, const Matrix& imageToDevice, const Pcl5Paint& paint) {
    if (continuesPending(image, imageToDevice, paint))
        return;
    flush();
    m_pending = CPendingImage{image, imageToDevice, paint, createImageSpace(m_canvas.getFactory(), image)};
}

// Used width and height only grow, so an image that is trivial now has been so from its first row.
// Hence flush can count on finding its rows complete in m_rows, with no strip stored.
bool CImageAccumulator::isTrivial() const {
    return uint64_t{m_pending->usedWidth} * m_pending->height <= m_trivialImageLimit &&
           m_pending->usedWidth < UINT16_MAX && m_pending->height < UINT16_MAX;
}

// The bits are flipped in the copy, so addRows can pass the same row again.
void CImageAccumulator::appendRow(ByteSpan row) {
    const size_t start = m_rows.size();
    m_rows.insert(m_rows.end(), row.begin(), row.end());
    if (isInverted(m_pending->format))
        for (uint8_t& byte : std::span(m_rows).subspan(start))
            byte = uint8_t(~byte);
}

// Needs a pending image, and a row of exactly getRowBytes() bytes, because storeStrip derives a
// strip's height from the size of m_rows.
void CImageAccumulator::addRows(ByteSpan row, uint32_t usedWidth, uint32_t count) {
    CPendingImage& image = m_pending.value();
    const size_t rowBytes = image.format.getRowBytes();
    if ((uint64_t{image.height} + count) * rowBytes > maxImageBytes)
        pcl5_fail("Image too large");
    image.usedWidth = std::max(image.usedWidth, usedWidth);
    for (uint32_t i = 0; i < count; ++i) {
        appendRow(row);
        ++image.height;
        // Rows are held back while the image is trivial, so the first strip can be taller than the
        // others. With a limit of 4096 pixels and a used width of 16, row 257 ends the trivial
        // state and stores 257 rows at once.
        if (m_rows.size() >= stripRows * rowBytes && !isTrivial())
            storeStrip();
    }
}

shared_ptr<IInputStream> CImageAccumulator::storeImageData(ByteSpan bytes) {
    const shared_ptr<IEDLTempStoreObject> object = m_tempStore->createTempObject();
    const shared_ptr<IOutputStream> encoder =
        IOutputStream::createLz4Encoder(m_canvas.getFactory(), object->createWriter(), true);
    if (!encoder->tryOpen() || !encoder->completeWrite(bytes.data(), int32_t(bytes.size())) || !encoder->flush())
        pcl5_fail("Failed to write image data to temporary storage");
    // The encoder is closed before the reader is created, so that the reader finds the whole
    // stream.
    encoder->close();
    return IInputStream::createLz4Decoder(m_canvas.getFactory(), object->createReader(false));
}

void CImageAccumulator::storeStrip() {
    CPendingImage& image = *m_pending;
    // Strips keep the full width of the format, because the used width may still grow; flush gives
    // the final one to the canvas.
    image.strips.push_back(IDOMPCLImage::create(m_canvas.getFactory(), storeImageData(m_rows), image.space,
                                                uint8_t(image.format.bitsPerComponent), int32_t(image.format.width),
                                                int32_t(m_rows.size() / image.format.getRowBytes()), 1,
                                                IDOMPCLImage::eUncompressed));
    m_rows.clear();
}

void CImageAccumulator::flush() {
    if (!m_pending)
        return;
    const CPendingImage& image = *m_pending;
    shared_ptr<IDOMImage> result;
    // An image without rows draws nothing but is still dropped below.
    if (image.height && isTrivial()) {
        const uint32_t bits = image.format.bitsPerComponent;
        // Rows are cut to the bytes that the used width needs: 10 pixels of 1 bit take 2 bytes.
        const size_t usedBytes = (size_t(image.usedWidth) * image.format.getBitsPerPixel() + 7) / 8;
        Bytes samples;
        for (size_t start = 0; start < m_rows.size(); start += image.format.getRowBytes())
            samples.insert(samples.end(), &m_rows[start], &m_rows[start] + usedBytes);
        result = createTrivialImage(m_canvas.getFactory(), image.space, bits, image.usedWidth, image.height, samples);
    } else if (image.height) {
        if (!m_rows.empty())
            storeStrip();
        result = image.strips[0];
        if (image.strips.size() > 1)
            result = IDOMCompositeImage::create(m_canvas.getFactory(), image.strips);
    }
    if (result)
        m_canvas.drawImage(result, image.usedWidth, image.height, image.toDevice, image.paint);
    m_rows.clear();
    m_pending.reset();
}

} // namespace DrunVexa::pcl5
