/*
 * Decodes the rows of an image on demand and copies its samples to the pixels of a device. blit
 * and sample map the centres of device pixels into the image, and getRow supplies the place of a
 * row in m_pixels, calling decodeRow if m_rowOffsets has none yet. A frame reads downwards only,
 * so m_nextRow tracks where it stands, and a request for a row above that opens the image anew.
 * Damage is stored in place of an offset, so a damaged row is answered without another try.
 */
#include "transforms/rop/unpackedimage.h"

#include "controller/attempt.h"
#include "controller/edlerror.h"
#include "dom/resources/domimagefilter.h"

#include <cmath>

using namespace DIZ;

namespace DrunVexa {

namespace {

// Offsets are held in 32 bits. This limit of 1,073,741,824 bytes keeps them well below notDecoded
// and damaged, the two highest values.
constexpr uint64_t largestUnpackedImage = 1 << 30;
constexpr int64_t outside = -1;

// The shape of an image covers each pixel that it touches, whose centre may lie just beside the image. The step leads
// from one pixel of the device to the next, in samples.
int64_t indexWithEdgeClamp(double position, uint32_t size, double step, int32_t margin) {
    position += 1e-6; // Rounding doesn't lead to the sample before.
    const double beyond = margin * step;
    // With size 100, step 1 and margin 0, positions between -2 and 101 are accepted and clamped to
    // the samples 0 to 99. The negated test also turns NaN away, which must not reach the cast to
    // an integer.
    if (!(position > -std::max(step, 2.0) - beyond && position < size + std::max(step, 1.0) + beyond))
        return outside;
    return std::clamp<int64_t>(int64_t(position), 0, size - 1);
}

// One device pixel in x moves the image column by a, and one in y moves it by c. The sum of their
// sizes is the largest shift between neighbours, diagonal ones included.
double getColumnStep(const Matrix& toImage) { return std::abs(toImage.a) + std::abs(toImage.c); }
double getRowStep(const Matrix& toImage) { return std::abs(toImage.b) + std::abs(toImage.d); }

} // namespace

// openFrame reads m_factory and m_openFrame, so these have to be declared, and thereby
// initialised, before m_frame.
CUnpackedImage::CUnpackedImage(IEDLClassFactory* factory, FrameSource openSource, int32_t margin)
    : m_factory(factory), m_openFrame(std::move(openSource)), m_margin(margin), m_frame(openFrame()),
      m_width(m_frame->getWidth()), m_height(m_frame->getHeight()), m_numChannels(m_frame->getNumChannels()),
      m_hasMask(m_frame->hasExtraChannel() && !m_frame->hasAlpha()), m_row(m_frame->getRowBytes()),
      m_rowOffsets(m_height, notDecoded) {
    // Samples are addressed by column times channels without a further check, so a shorter row
    // would be read past its end. The product is taken in 64 bits so that it can't wrap.
    if (m_row.size() < uint64_t(m_numChannels) * m_width)
        throwError(errGeneral, "Unexpected raw bytes per row in image");
    // Pages that are reserved but never written cost nothing.
    m_pixels.reserve(std::min<uint64_t>(uint64_t(m_row.size()) * m_height, largestUnpackedImage));
}

shared_ptr<IImageFrame> CUnpackedImage::openFrame() const {
    shared_ptr<IImageFrame> frame = m_openFrame();
    if (frame->getBitsPerComponent() == 8)
        return frame;
    return IDOMImageBitScalerFilter::create(m_factory, 8)->createFilteredFrame(m_factory, frame);
}

uint32_t CUnpackedImage::getRow(uint32_t row) {
    // In a full decode the failing row can lie above the requested one: if row 10 is asked for and
    // row 8 fails, row 8 and those after it are marked, and the answer for row 10 is `damaged`.
    if (m_rowOffsets[row] == notDecoded && !attempt([&] { decodeRow(row); })) {
        // Rows that were passed over may be sound.
        std::fill(m_rowOffsets.begin() + (m_passesOverRows ? row : m_nextRow), m_rowOffsets.end(), damaged);
        m_nextRow = m_height; // Whoever comes back for one of them gets a new frame.
        m_isDamaged = true;
    }
    return m_rowOffsets[row];
}

void CUnpackedImage::decodeRow(uint32_t row) {
    // Requests for rows 5, 9 and 7 skip five rows and read row 5, skip three and read row 9, then
    // start again and read rows 0 to 7. From then on nothing is skipped, so a later request finds
    // its row stored or reads on from m_nextRow.
    if (row < m_nextRow) {
        // The rows don't come from the top down, so the image is decoded once more and in full.
        m_frame = openFrame();
        m_nextRow = 0;
        m_passesOverRows = false;
    }
    if (m_passesOverRows && row > m_nextRow) {
        m_frame->skipScanLines(row - m_nextRow);
        m_nextRow = row;
    }
    while (m_nextRow <= row)
        decodeNextRow();
}

void CUnpackedImage::decodeNextRow() {
    m_frame->readScanLine(m_row.data(), m_row.size());
    uint32_t& offset = m_rowOffsets[m_nextRow++];
    // A full decode meets rows that were stored earlier. They have to be read to move the frame
    // on, but they keep their offsets.
    if (offset != notDecoded)
        return;
    const size_t size = m_row.size();
    // The comparison is with the row stored last, which needn't be the one directly above if rows
    // were passed over. Equal bytes can share an offset in either case.
    if (m_pixels.size() < size || !std::equal(m_row.begin(), m_row.end(), m_pixels.end() - ptrdiff_t(size))) {
        if (m_pixels.size() + size > largestUnpackedImage)
            throwError(errOutOfMemory);
        m_pixels.insert(m_pixels.end(), m_row.begin(), m_row.end());
    }
    offset = uint32_t(m_pixels.size() - size);
}

const uint8_t* CUnpackedImage::sample(const Matrix& toImage, int32_t x, int32_t y) {
    const Point point = toImage.map(x + 0.5, y + 0.5);
    const int64_t column = indexWithEdgeClamp(point.x, m_width, getColumnStep(toImage), m_margin);
    const int64_t row = indexWithEdgeClamp(point.y, m_height, getRowStep(toImage), m_margin);
    if (column == outside || row == outside)
        return nullptr;
    const uint32_t offset = getRow(uint32_t(row));
    return offset == damaged ? nullptr : &m_pixels[offset + size_t(column) * m_numChannels];
}

// The offset of a device pixel's sample is the sum of one that depends on x and one that depends on y.
void CUnpackedImage::blitAlongAxes(const DrunShape& shape, const Matrix& toImage, CRopBuffer& buffer) {
    const auto columnOffset = [this, step = getColumnStep(toImage)](double position) {
        const int64_t index = indexWithEdgeClamp(position, m_width, step, m_margin);
        return index == outside ? outside : index * m_numChannels;
    };
    const auto rowOffset = [this, step = getRowStep(toImage)](double position) {
        const int64_t index = indexWithEdgeClamp(position, m_height, step, m_margin);
        const uint32_t offset = index == outside ? damaged : getRow(uint32_t(index));
        return offset == damaged ? outside : offset;
    };
    const uint32_t components = buffer.getNumComponents();
    // In an image turned by a quarter, x selects the row and y the column, so the two functions
    // change places. The sum of the offsets works out the same.
    const bool turned = toImage.a == 0;
    std::vector<int64_t> offsetsOfX;
    for (int32_t x = shape.x0; x < shape.x1; ++x) {
        const Point point = toImage.map(x + 0.5, 0);
        // If the image is turned, this loop decodes the rows for the whole width of the shape.
        // Where x runs up the image, the lowest row is asked for first, and the next one above it
        // starts a full decode.
        offsetsOfX.push_back(turned ? rowOffset(point.y) : columnOffset(point.x));
    }
    forEachRun(shape, [&](int32_t y, int32_t x0, int32_t x1) {
        const Point point = toImage.map(0, y + 0.5);
        const int64_t offsetOfY = turned ? columnOffset(point.x) : rowOffset(point.y);
        if (offsetOfY == outside)
            return;
        // The pointer is taken after rowOffset has run, because decoding appends to m_pixels.
        const uint8_t* const line = m_pixels.data() + offsetOfY;
        buffer.editRun(y, x0, x1, [&](uint8_t* to) {
            for (int32_t x = x0; x < x1; ++x, to += components)
                if (const int64_t offset = offsetsOfX[size_t(x - shape.x0)];
                    offset != outside && !isHole(line + offset))
                    copyPixel(line + offset, components, to);
        });
    });
}

void CUnpackedImage::blit(const DrunShape& shape, const Matrix& toImage, CRopBuffer& buffer) {
    // With fewer channels than the buffer has components, a copy would run on into the
    // neighbouring pixel.
    if (m_numChannels < buffer.getNumComponents())
        throwError(errGeneral, "Internal Error: Unexpected number of components when blitting a ROP image");
    if ((toImage.b == 0 && toImage.c == 0) || (toImage.a == 0 && toImage.d == 0))
        return blitAlongAxes(shape, toImage, buffer);
    forEachRun(shape, [&](int32_t y, int32_t x0, int32_t x1) {
        buffer.editRun(y, x0, x1, [&](uint8_t* to) {
            for (int32_t x = x0; x < x1; ++x, to += buffer.getNumComponents())
                if (const uint8_t* from = sample(toImage, x, y); from && !isHole(from))
                    copyPixel(from, buffer.getNumComponents(), to);
        });
    });
}

} // namespace DrunVexa
