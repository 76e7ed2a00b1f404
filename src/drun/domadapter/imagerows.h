// The rows of images: how they are read, and how the engine gets their colours and masks.
#pragma once

#include "common/libcmm/colormanager.h"
#include "common/libpack/imagecodec.h"
#include "controller/losses.h"
#include "dom/paint/domcolorspace.h"
#include "drun/domadapter/painterpart.h"

#include <algorithm>
#include <cstdint>
#include <vector>

namespace DIZ::domadapter {

// Reads a frame's rows one after another.
class CRowReader {
public:
    // What the image loses goes to `losses`.
    CRowReader(const shared_ptr<IDOMImage>& image, shared_ptr<IImageFrame> frame, uint32_t firstRow,
               CLossReport& losses);
    void next();
    // Passes over the row that is next.
    void skip() { ++m_nextRow; }
    // Reads the first row ahead of next. Returns false when the image has none that is sound.
    bool hasFirstRow();

    const uint8_t* bytes() const { return m_row.data(); }
    uint32_t sample(size_t pixel, size_t channel) const;
    // Writes a byte for each pixel of an image with one channel of 1 bit: 0, or `one` where the bit is set.
    void unpackBits(size_t first, size_t count, uint8_t one, uint8_t* to) const;
    int32_t bits() const { return m_bits; }
    size_t channels() const { return m_channels; }
    // Neither the row that came last nor any behind it can be read.
    bool isDamaged() const { return m_damaged; }
    // The row that came last can't be read.
    bool lacksRow() const { return m_damaged || m_lacksRow; }

private:
    void readRow();
    template<class F> void read(F&& call);

    CLossReport& m_losses;
    const IDOMImage* const m_image; // only compared
    const shared_ptr<IImageFrame> m_frame;
    const int32_t m_bits;
    const size_t m_channels;
    std::vector<uint8_t> m_row;
    uint32_t m_nextRow;
    uint32_t m_frameRow = 0; // The frame reads this one next. Those that it has passed over are damaged.
    bool m_isAhead = false, m_damaged = false, m_lacksRow = false;
};

// The colour samples of a frame, as the engine wants them: 8 bits, or 16 in the machine's order.
class CSampleWriter {
public:
    // Indexed images are drawn as images in their base space, and those with unusual component counts RGB images.
    CSampleWriter(CPageContext& page, IImageFrame& picture);

    // An image with one component of 8 bits becomes black and white: black where it is darker than the threshold.
    void applyThreshold(IEDLClassFactory* factory, int32_t threshold);

    const shared_ptr<IDOMColorSpace>& space() const { return m_space; }
    // (minimum, width) of the components' ranges; null: 0 to 1.
    const float* ranges() const { return m_ranges.empty() ? nullptr : m_ranges.data(); }
    size_t components() const { return m_manager ? 3 : m_components; }
    bool isWide() const { return m_bits > 8 && m_table.empty() && !m_manager; }
    // Tells whether the engine gets other samples than the frame has.
    bool converts() const { return m_bits != 8 || !m_table.empty() || m_manager; }

    void write(const CRowReader& row, size_t first, size_t count, std::vector<uint8_t>& out);

    // Writes pixels that look like paper, or in a soft mask hide what they mask.
    void writeBlank(size_t count, bool inSoftMask, std::vector<uint8_t>& out) const;

private:
    std::vector<uint8_t> blankPixel(bool isBlack) const;
    uint8_t middleOf(size_t component) const { // of a colour axis, where the value 0 lies
        return static_cast<uint8_t>(std::clamp(-m_ranges[2 * component] / m_ranges[2 * component + 1], 0.0f, 1.0f) *
                                    255);
    }
    // Returns the index of the lightest colour, or of the darkest.
    uint8_t closestIndexOf(const IDOMColorSpaceIndexed& space, bool isBlack) const;

    void keepIndices(const IDOMColorSpaceIndexed& space);
    void findRanges(const CPageContext& page);
    void makeTable(const IDOMColorSpaceIndexed& space);

    shared_ptr<IDOMColorSpace> m_space, m_source;
    int32_t m_bits;
    size_t m_components;
    bool m_fewPixels;
    std::vector<uint8_t> m_table, m_converted;
    std::vector<float> m_ranges;
    shared_ptr<IColorManager> m_manager;
};

// 1 where the channel lets the picture through. Soft masks become hard ones.
void writeMask(const CRowReader& row, size_t channel, size_t first, size_t count, bool soft, std::vector<uint8_t>& out);

} // namespace DIZ::domadapter
