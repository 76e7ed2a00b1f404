/*
 * Collects the samples of an image row by row and turns them into a brush that fills the unit
 * square. beginImage makes a handler, addImageRow passes each record to it, and endImage takes it
 * away again and appends the resulting node. The handler holds two planes, one for the colours and
 * a one-bit one for the mask, and the kind of image decides which of them are filled.
 * dropMissingRows must run before getMatrix and finish, because it can shorten both the image and
 * its matrix.
 */
#include "drun/domdv/domdvimage.h"

#include "drun/domdv/domdvinstance.h"

#include "common/libpack/imagecodec.h"
#include "controller/edlerror.h"
#include "controller/streams/edlstream.h"
#include "dom/resources/domimage.h"
#include "dom/paint/domimagebrush.h"
#include "dom/resources/domimagefilter.h"
#include "dom/paint/dommaskedbrush.h"
#include "dom/nodes/contentdetails.h"
#include "rip/graphics/gstate.h"
#include "rip/graphics/image.h"
#include "controller/losses.h"

#include <array>
#include <bit>

namespace DrunVexa {

using namespace DIZ;

namespace {

constexpr uint64_t mostBytes = uint64_t(1) << 32;

} // namespace

void CDomDvImageHandler::CPlane::prepare(int32_t w, int32_t h, int32_t bitsPerSample, int32_t components) {
    width = w;
    height = h;
    bits = bitsPerSample;
    rowBytes = (size_t(w) * size_t(components) * size_t(bits) + 7) / 8;
    if (rowBytes * uint64_t(h) > mostBytes)
        throwError(errUnsupported);
    // The room is only touched as rows arrive, since a damaged image may claim gigabytes and bring nothing.
    samples.reserve(rowBytes * size_t(h));
}

// Wide samples come as the machine stores them, and images have them most significant byte first.
void CDomDvImageHandler::CPlane::setRow(int32_t row, const uint8_t* data) {
    if (row < 0 || row >= height || !data)
        return;
    // This is one more than the highest row so far, not a count. If row 5 comes first, it becomes
    // 6, and resize fills rows 0 to 4 with zeros until they arrive.
    rowsGiven = std::max(rowsGiven, row + 1);
    samples.resize(rowBytes * size_t(rowsGiven));
    uint8_t* out = samples.data() + size_t(row) * rowBytes;
    std::copy_n(data, rowBytes, out);
    if (bits == 16 && std::endian::native == std::endian::little)
        for (size_t i = 0; i + 1 < rowBytes; i += 2)
            std::swap(out[i], out[i + 1]);
}

// The engine widens samples to bytes, with /Decode applied. They go back only if each still fits exactly.
void CDomDvImageHandler::CPlane::narrow(int32_t sourceBits, bool indexed) {
    if (bits != 8 || sourceBits >= 8)
        return;
    // With 4 bits the highest value is 15 and the step 17, so byte 34 goes back to 2 while byte 35
    // has no entry. Indices are not stretched, so their step is 1.
    const int32_t highest = (1 << sourceBits) - 1, step = indexed ? 1 : 255 / highest;
    std::array<int16_t, 256> narrowed;
    narrowed.fill(-1);
    for (int32_t value = 0; value <= highest; ++value)
        narrowed[size_t(value * step)] = int16_t(value);
    const size_t packedRowBytes = (rowBytes * size_t(sourceBits) + 7) / 8;
    std::vector<uint8_t> packed(packedRowBytes * size_t(height));
    for (size_t row = 0; row < size_t(height); ++row) {
        for (size_t i = 0; i < rowBytes; ++i) {
            const int32_t value = narrowed[samples[row * rowBytes + i]];
            // One byte without an entry ends the attempt. The plane is still whole then, since it
            // is replaced only after the last row.
            if (value < 0)
                return;
            const size_t bit = i * size_t(sourceBits);
            // The first sample takes the highest bits. With 2 bits, sample 1 is shifted left by 4
            // and sample 3 by 0. This needs a width of 1, 2 or 4, so that no sample crosses a
            // byte.
            packed[row * packedRowBytes + bit / 8] |= uint8_t(value << (8 - sourceBits - int32_t(bit % 8)));
        }
    }
    samples = std::move(packed);
    rowBytes = packedRowBytes;
    bits = sourceBits;
}

CDomDvImageHandler::CDomDvImageHandler(CDomDevice& device, const rip::image_record& image)
    : m_device(device), m_kind(image.kind), m_sourceBits(image.source_bits), m_interpolates(image.interpolate),
      m_maskInterpolates(image.mask_interpolate) {
    const int32_t width = isStencil() ? image.mask_width0 : image.width0;
    const int32_t height = isStencil() ? image.mask_height0 : image.height0;
    const rip::rip_matrix& m = image.matrix;
    // The engine's matrix starts from sample coordinates, so the unit square is first stretched to
    // the image's size: in an image 200 wide, x = 1 becomes column 200.
    m_matrix = concat(Matrix{double(width), 0, 0, double(height), 0, 0}, Matrix{m.a, m.b, m.c, m.d, m.tx, m.ty});
    if (!isStencil()) {
        m_image.prepare(image.width0, image.height0, image.bits, image.ncomps);
        m_space = device.getColourSpaceForColour(*image.colour);
        if (m_space->getNumComponents() != image.ncomps)
            throwError(errUndefined);
        if (image.decode)
            for (int32_t i = 0; i < image.ncomps; ++i) {
                // The engine gives a lowest value and a span, and the vector takes both ends: 0.25
                // and 0.5 become 0.25 and 0.75.
                m_decode.push_back(image.decode[2 * i]);
                m_decode.push_back(image.decode[2 * i] + image.decode[2 * i + 1]);
            }
    }
    if (m_kind != rip::image_kind::image)
        m_mask.prepare(image.mask_width0, image.mask_height0, 1, 1);
}

CDomDvImageHandler::~CDomDvImageHandler() = default;

void CDomDvImageHandler::addRow(const rip::image_record& image) {
    keepForPage(m_device.getEngineContext(), 2 * (m_image.rowBytes + m_mask.rowBytes)); // The finished image is a copy.
    if (image.has_row && !isStencil())
        m_image.setRow(image.row, image.row_data);
    if (image.has_mask_row && m_kind != rip::image_kind::image)
        m_mask.setRow(image.mask_row, image.mask_row_data);
}

bool CDomDvImageHandler::dropMissingRows() {
    CPlane& plane = m_kind == rip::image_kind::image ? m_image : m_mask;
    if (plane.rowsGiven == plane.height)
        return true;
    reportLoss(plane.rowsGiven ? lossImageInPart : lossImageLeftOut);
    if (m_kind == rip::image_kind::image) { // the missing rows of a mask show nothing as they are
        // With 30 of 40 rows the square shrinks to its first 0.75, so the rows that came keep
        // their size and place. This divides by the old height, so it comes before the cut.
        m_matrix = concat(Matrix{1, 0, 0, double(plane.rowsGiven) / plane.height, 0, 0}, m_matrix);
        plane.height = plane.rowsGiven;
    }
    return plane.rowsGiven > 0;
}

shared_ptr<IDOMImage> CDomDvImageHandler::makeImage(CPlane& plane, const shared_ptr<IDOMColorSpace>& space) const {
    IEDLClassFactory* factory = m_device.getClassFactory();
    const auto length = int64_t(plane.samples.size());
    return IDOMPDFImage::create(
        factory, IInputStream::createFromMemory(factory, plane.samples.data(), length, true, false), {}, {}, space,
        plane.width, plane.height, uint8_t(plane.bits), &plane == &m_image ? m_decode : CEDLVector<float>(), {}, 0,
        false, uint64_t(m_device.getHost().objectStoreId));
}

shared_ptr<IDOMBrush> CDomDvImageHandler::finish(const shared_ptr<IDOMBrush>& currentBrush) {
    IEDLClassFactory* factory = m_device.getClassFactory();
    const auto boxOf = [](const CPlane& plane) { return Rect{0, 0, double(plane.width), double(plane.height)}; };
    // Both narrow and makeImage count on full rows up to the height, so rows missing at the end
    // are added as zeros first.
    for (CPlane* plane : {&m_image, &m_mask})
        plane->samples.resize(plane->rowBytes * size_t(plane->height));
    shared_ptr<IDOMBrush> brush = currentBrush;
    if (!isStencil()) {
        m_image.narrow(m_sourceBits, m_space->getColorSpaceType() == eColorSpaceIndexed);
        const auto picture = IDOMImageBrush::create(factory, makeImage(m_image, m_space), boxOf(m_image), unitSquare);
        picture->setInterpolate(m_interpolates);
        brush = picture;
    }
    if (m_kind == rip::image_kind::image)
        return brush;
    const auto masked = IDOMMaskedBrush::create(factory, makeImage(m_mask, m_device.getSpaceOfComponents(1)), brush,
                                                boxOf(m_mask), unitSquare);
    masked->setInterpolate(m_maskInterpolates);
    return masked;
}

// ----- the instance's part

void CDomDvInstance::beginImage(const rip::image_record& image) {
    m_image = std::make_unique<CDomDvImageHandler>(*m_device, image);
}

void CDomDvInstance::addImageRow(const rip::image_record& image) {
    if (m_image)
        m_image->addRow(image);
}

void CDomDvInstance::endImage() {
    // Moving the handler out leaves m_image empty on every way out, so rows that come later are
    // ignored.
    const std::unique_ptr<CDomDvImageHandler> image = std::move(m_image);
    // A stencil needs a paint, while an image with its own colours is placed even if
    // m_paintsNothing is set.
    if (!image || (image->isStencil() && m_paintsNothing) || !image->dropMissingRows())
        return;
    const Matrix matrix = concat(image->getMatrix(), m_inverseDefaultMatrix);
    // A flat image covers no area, and its matrix has no inverse.
    if (matrix.determinant() == 0)
        return;
    constexpr uint64_t bytesPerImage = 1000;
    keepForPage(m_context, bytesPerImage);
    const shared_ptr<IDOMNode> node = createImageNode(
        image->finish(m_brush->getInverseTransformedBrush(m_factory, matrix)), matrix, false, rip::rip_status::ok);
    getTarget().appendChild(node);
}

} // namespace DrunVexa
