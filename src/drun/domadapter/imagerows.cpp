/*
 * Turns the rows of an image into samples and mask bits for the engine. CRowReader moves on by a
 * row with each next(), and turns damage in the data into reported losses and lacking rows.
 * CSampleWriter settles at its construction whether colours go through a table, a colour manager
 * or plain scaling, and write() then converts a stretch of the reader's current row. writeMask()
 * makes one bit per pixel from a single channel of that row.
 */
#include "drun/domadapter/imagerows.h"

#include "common/libpack/imagefilters.h"
#include "controller/attempt.h"
#include "controller/edlerror.h"
#include "dom/paint/componentrange.h"
#include "dom/paint/domcolor.h"
#include "dom/paint/domfunction.h"
#include "dom/resources/domimage.h"
#include "drun/domadapter/functions.h"
#include "drun/domadapter/imagearea.h"
#include "rip/graphics/bitrows.h"
#include "rip/graphics/image.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <numeric>
#include <utility>

namespace DIZ::domadapter {

// The later members read m_frame after the parameter has been moved into it, so it has to be
// declared before them. The 8 spare bytes let the fast copies here read past the end of a row.
CRowReader::CRowReader(const shared_ptr<IDOMImage>& image, shared_ptr<IImageFrame> frame, uint32_t firstRow,
                       CLossReport& losses)
    : m_losses(losses), m_image(originOf(image)), m_frame(std::move(frame)), m_bits(m_frame->getBitsPerComponent()),
      m_channels(m_frame->getNumChannels()), m_row(m_frame->getRowBytes() + 8), m_nextRow(firstRow) {}

void CRowReader::next() {
    if (!std::exchange(m_isAhead, false))
        readRow();
}

// Reads a row ahead, which the following next() then hands out instead of reading another. So this
// belongs before the first next(), and a second call would skip a row. A first row that is merely
// lacking still gives true, as later ones may be readable.
bool CRowReader::hasFirstRow() {
    readRow();
    m_isAhead = true;
    return !m_damaged;
}

uint32_t CRowReader::sample(size_t pixel, size_t channel) const {
    return image_sample(m_row.data(), pixel * m_channels + channel, m_bits);
}

void CRowReader::unpackBits(size_t first, size_t count, uint8_t one, uint8_t* to) const {
    bitrow_unpack(m_row.data(), first, count, one, to);
}

// m_nextRow counts the rows asked for, and m_frameRow is the next that the frame can give. If row
// 10 fails and skipDamagedRows() returns 16, rows 10 to 15 are lacking and row 16 is read as
// usual. Once m_damaged is set nothing more is read.
void CRowReader::readRow() {
    const uint32_t row = m_nextRow++;
    m_lacksRow = row < m_frameRow;
    if (m_damaged || m_lacksRow)
        return;
    const CLossScope scope(&m_losses);
    try {
        // Frames that make up for missing data tell of it as a loss.
        const uint64_t before = countReportedLosses(lossImageInPart);
        if (row > m_frameRow)
            m_frame->skipScanLines(row - m_frameRow);
        m_frame->readScanLine(m_row.data(), m_row.size());
        m_frameRow = m_nextRow;
        m_damaged = countReportedLosses(lossImageInPart) != before;
    } catch (const IEDLError& error) {
        if (isFatal(error))
            throw;
        reportLossOf(lossImageInPart, m_image);
        m_lacksRow = true;
        m_frameRow = m_frame->skipDamagedRows();
        m_damaged = m_frameRow >= m_frame->getHeight();
    }
}

// m_source is the space of the picture's samples and m_space the one that write() puts out. Output
// keeps indices of up to 8 bits, other indexed pictures go through a table, and ICC spaces with
// unusual channel counts are converted to RGB. The pixels are counted in 64 bits, as 70000 by
// 70000 exceed 32.
CSampleWriter::CSampleWriter(CPageContext& page, IImageFrame& picture)
    : m_space(picture.getColorSpace()), m_source(m_space), m_bits(picture.getBitsPerComponent()),
      m_components(m_space->getNumComponents()),
      m_fewPixels(uint64_t(picture.getWidth()) * picture.getHeight() < fewestPixelsForTables) {
    if (m_source->getColorSpaceType() == eColorSpaceIndexed && page.output && m_bits <= 8) {
        keepIndices(static_cast<const IDOMColorSpaceIndexed&>(*m_source));
    } else if (m_source->getColorSpaceType() == eColorSpaceIndexed) {
        const auto& indexed = static_cast<const IDOMColorSpaceIndexed&>(*m_source);
        m_space = indexed.getUnderlyingSpace();
        m_components = m_space->getNumComponents();
        // makeTable() scales by the ranges, so they have to be found first.
        findRanges(page);
        makeTable(indexed);
    } else if (m_source->getColorSpaceType() == eColorSpaceICCBased && m_components != 1 && m_components != 3 &&
               m_components != 4) {
        m_space = IDOMColorSpaceDeviceRGB::create(page.factory);
        m_manager = IColorManager::create(page.factory);
    } else {
        findRanges(page);
    }
}

void CSampleWriter::applyThreshold(IEDLClassFactory* factory, int32_t threshold) {
    if (m_bits != 8 || m_source->getNumComponents() != 1)
        return;
    m_space = IDOMColorSpaceDeviceGray::create(factory);
    m_components = 1;
    m_ranges.clear();
    m_table.clear();
    // An indexed space takes the index itself, others a value from 0 to 1, so sample 51 becomes
    // 0.2.
    const double step = m_source->getColorSpaceType() == eColorSpaceIndexed ? 1 : 1 / 255.0;
    for (int sample = 0; sample < 256; ++sample) {
        const shared_ptr<IDOMColor> color = IDOMColor::createOneComponent(factory, m_source, 1, sample * step);
        color->convertToColorSpace(m_space, eIntentRelativeColorimetric, eBPCDefault, factory);
        // With a threshold of 128, a gray of 0.5 gives 127.5, rounds to 128 and becomes white.
        m_table.push_back(std::lround(color->getComponentValue(0) * 255) >= threshold ? 255 : 0);
    }
}

void CSampleWriter::write(const CRowReader& row, size_t first, size_t count, std::vector<uint8_t>& out) {
    const size_t n = m_components, channels = row.channels();
    out.resize(count * components() * (isWide() ? 2 : 1) + 8);
    if (!m_table.empty()) {
        const size_t entries = m_table.size() / n;
        for (size_t i = 0; i < count; ++i) {
            // A sample beyond the table takes the last entry: index 7 becomes 2 if there are
            // three.
            const size_t index = std::min<size_t>(row.sample(first + i, 0), entries - 1);
            std::memcpy(out.data() + i * n, m_table.data() + index * n, n);
        }
        return;
    }
    if (isWide()) {
        auto* to = reinterpret_cast<uint16_t*>(out.data());
        const uint32_t most = (1U << m_bits) - 1;
        for (size_t i = 0; i < count; ++i)
            for (size_t c = 0; c < n; ++c)
                *to++ = static_cast<uint16_t>(row.sample(first + i, c) * 65535ULL / most);
        return;
    }
    // With a colour manager, the samples are first brought to 8 bits in a buffer of their own.
    // m_components still counts the source's channels there, not the three of RGB.
    std::vector<uint8_t>& narrow = m_manager ? m_converted : out;
    narrow.resize(std::max(narrow.size(), count * n + 8));
    uint8_t* to = narrow.data();
    if (m_bits == 8 && channels == n) {
        std::memcpy(to, row.bytes() + first * n, count * n);
    } else if (m_bits == 8) {
        const uint8_t* from = row.bytes() + first * channels;
        // Four bytes are copied at once. Those too many are overwritten by the next pixel, and both rows are a bit
        // longer than their last.
        for (size_t i = 0; i < count; ++i)
            for (size_t c = 0; c < n; c += 4)
                std::memcpy(to + i * n + c, from + i * channels + c, 4);
    } else if (m_bits == 1 && channels == 1) {
        row.unpackBits(first, count, 255, to);
    } else {
        const uint32_t most = (1U << m_bits) - 1;
        for (size_t i = 0; i < count; ++i)
            for (size_t c = 0; c < n; ++c)
                *to++ = static_cast<uint8_t>(row.sample(first + i, c) * 255 / most);
    }
    if (m_manager)
        m_manager->convertSamples(static_cast<int32_t>(count), false, m_source, m_space, eIntentRelativeColorimetric,
                                  eBPCDefault, narrow.data(), out.data(), 8, 8, m_fewPixels);
}

// Doesn't resize `out`, which must have room for the pixels already. Wide samples get the same
// byte twice, so 255 becomes 65535.
void CSampleWriter::writeBlank(size_t count, bool inSoftMask, std::vector<uint8_t>& out) const {
    const std::vector<uint8_t> pixel = blankPixel(inSoftMask);
    const size_t sampleBytes = isWide() ? 2 : 1;
    for (size_t i = 0; i < count * components() * sampleBytes; ++i)
        out[i] = pixel[i / sampleBytes % pixel.size()];
}

std::vector<uint8_t> CSampleWriter::blankPixel(bool isBlack) const {
    if (m_space->getColorSpaceType() == eColorSpaceLAB)
        return {uint8_t(isBlack ? 0 : 255), middleOf(1), middleOf(2)};
    if (const auto indexed = dynamicCast<IDOMColorSpaceIndexed>(m_space))
        return {closestIndexOf(*indexed, isBlack)};
    // In additive spaces white is all 255 and in subtractive ones all 0. Black is the reverse.
    return std::vector<uint8_t>(components(), isAdditive(*m_space) != isBlack ? 255 : 0);
}

// Takes the sum of the components for lightness, or in Lab the first alone, and negates it when
// the lowest is wanted. An additive palette with the sums 0, 2 and 1.5 has its white at index 1.
// It needs the list that keepIndices() makes, as index 0 sets the starting value.
uint8_t CSampleWriter::closestIndexOf(const IDOMColorSpaceIndexed& space, bool isBlack) const {
    const shared_ptr<IDOMColorSpace> base = space.getUnderlyingSpace();
    const bool lab = base->getColorSpaceType() == eColorSpaceLAB, additive = isAdditive(*base);
    std::vector<float> values(base->getNumComponents());
    float most = 0;
    uint8_t closest = 0;
    for (const uint8_t index : m_table) {
        const auto input = static_cast<float>(index);
        space.getMappingFunction()->evaluate(&input, values.data());
        const float sum = std::accumulate(values.begin(), lab ? values.begin() + 1 : values.end(), 0.0f);
        const float closeness = (lab || additive) != isBlack ? sum : -sum;
        if (index == 0 || closeness > most) {
            most = closeness;
            closest = index;
        }
    }
    return closest;
}

void CSampleWriter::keepIndices(const IDOMColorSpaceIndexed& space) {
    float first, last;
    space.getMappingFunction()->getDomain(0, first, last);
    // At least index 0 goes in, so the table isn't empty and write() uses it, which also limits
    // samples to the last index.
    for (int32_t index = 0; index <= std::clamp(static_cast<int32_t>(last), 0, 255); ++index)
        m_table.push_back(static_cast<uint8_t>(index));
}

void CSampleWriter::findRanges(const CPageContext& page) {
    if (float low[3], high[3];
        m_space->getColorSpaceType() != eColorSpaceLAB && !(page.writesPDF() && hasOwnRanges(*m_space, low, high)))
        return;
    for (uint32_t i = 0; i < m_components; ++i) {
        const auto [low, high] = componentRangeOf(*m_space, i);
        m_ranges.push_back(low);
        m_ranges.push_back(high - low);
    }
}

void CSampleWriter::makeTable(const IDOMColorSpaceIndexed& space) {
    // The scaling happens once: in the function if there are no ranges, or below if there are.
    const auto lookup = engineFunction(space.getMappingFunction(), m_ranges.empty() ? m_space.get() : nullptr);
    const size_t entries = size_t{1} << std::min(m_bits, 12);
    std::vector<float> values(std::max<size_t>(m_components, static_cast<size_t>(lookup->outputs)));
    m_table.reserve(entries * m_components);
    for (size_t i = 0; i < entries; ++i) {
        const auto index = static_cast<float>(i);
        check((*lookup)(&index, values.data()));
        for (size_t c = 0; c < m_components; ++c) {
            // m_ranges has pairs of a low end and an extent. A range from -128 to 127 is kept as
            // -128 and 255, so 0 becomes 128 / 255 and is stored as 128.
            const float v = m_ranges.empty() ? values[c] : (values[c] - m_ranges[2 * c]) / m_ranges[2 * c + 1];
            m_table.push_back(static_cast<uint8_t>(std::clamp(v, 0.0f, 1.0f) * 255 + 0.5f));
        }
    }
}

void writeMask(const CRowReader& row, size_t channel, size_t first, size_t count, bool soft,
               std::vector<uint8_t>& out) {
    out.assign((count + 7) / 8 + 8, 0);
    if (row.bits() == 1 && row.channels() == 1) {
        const uint8_t* from = row.bytes() + first / 8;
        const size_t shift = first % 8;
        // With first 10 the shift is 2, and a byte takes the low six bits of one and the top two
        // of the next. Reading from[i + 1] may go one byte past the row, into its spare ones.
        for (size_t i = 0; i < (count + 7) / 8; ++i)
            out[i] = static_cast<uint8_t>(from[i] << shift | from[i + 1] >> (8 - shift));
        // Clears the bits after the last pixel: for 10 pixels the mask is 0xC0 and two bits stay.
        if (count % 8)
            out[count / 8] &= static_cast<uint8_t>(0xFF00 >> count % 8);
        return;
    }
    // A soft mask of 8 bits counts samples from 128 on as set, other masks those from 1 on.
    const uint32_t least = soft ? 1U << (row.bits() - 1) : 1;
    if (row.bits() == 8) {
        const size_t channels = row.channels();
        const uint8_t* from = row.bytes() + first * channels + channel;
        for (size_t i = 0; i < count; i += 8) {
            const size_t end = std::min<size_t>(count - i, 8);
            uint32_t byte = 0;
            for (size_t k = 0; k < end; ++k, from += channels)
                byte |= uint32_t{*from >= least} << (7 - k);
            out[i / 8] = static_cast<uint8_t>(byte);
        }
        return;
    }
    for (size_t i = 0; i < count; ++i)
        if (row.sample(first + i, channel) >= least)
            out[i / 8] |= static_cast<uint8_t>(0x80 >> i % 8);
}

} // namespace DIZ::domadapter
