// The downsampling filter: one source pixel for each, the mean of the area, or cubic splines.
#include "common/libpack/filterframe.h"

#include "controller/hostservices.h"
#include "dom/resources/domimage.h"

#include <algorithm>
#include <cmath>
#include <deque>
#include <optional>
#include <vector>

namespace DIZ {

namespace {

using Filter = IDOMImageDownsamplerFilter;

class CDownsamplerFrame : public CFilterFrame {
public:
    CDownsamplerFrame(const shared_ptr<IImageFrame>& source, const Filter::Data& data, uint8_t bits)
        : CFilterFrame(source), m_rows(source, bits), m_channels(m_info.channels()), m_sourceWidth(m_info.width),
          m_sourceHeight(m_info.height) {
        m_info.bits = bits;
        reduce(data.xResolution, data.isExact, m_info.xResolution, m_info.width, m_xScale);
        reduce(data.yResolution, data.isExact, m_info.yResolution, m_info.height, m_yScale);
    }

protected:
    // The next output row takes care of itself.
    void skipRows(uint32_t) override {}

    // Filters that mix pixels call this: the edges of a hard mask become soft.
    void softenMask(const Filter::Data& data) {
        if (hasExtra() && !hasAlpha() && !data.keepsHardMask)
            m_info.extraChannel = eECAlpha;
    }

    // How much a pixel's colour counts: as much as the pixel shows, so that no hidden colour is mixed in. Pixels that
    // are hidden altogether count only beside their like.
    static constexpr float leastShare = 1e-9f;
    template<class T> float shareOf(const T* pixel) const {
        return m_hasHidden ? std::max(float(pixel[m_channels - 1]) / float(maxSample(m_info.bits)), leastShare) : 1;
    }

    CRowReader m_rows;
    const uint32_t m_channels, m_sourceWidth, m_sourceHeight;
    const bool m_hasHidden = hasExtra() && m_info.extraChannel != eECPremultipliedAlpha;
    double m_xScale = 1, m_yScale = 1; // source pixels for each

private:
    // Lowers the resolution to the target, or to the next whole one above it.
    static void reduce(double target, bool isExact, double& resolution, uint32_t& size, double& scale) {
        if (!isExact)
            target = float(target);
        if (!(target >= 0 && target <= resolution))
            throwError(errBadArguments, "Resolution out of range");
        const double old = resolution, oldSize = size;
        if (target != 0 && target != old)
            resolution = isExact ? target : std::min(std::ceil(target), old);
        const double wanted = oldSize * resolution / old;
        // Rounding must not make the image larger when the resolution stays.
        size = uint32_t(isExact ? std::max(std::round(wanted), 1.0) : std::min(std::ceil(wanted), oldSize));
        scale = oldSize / size;
    }
};

// Tells how much of each pixel of an image shows through a mask that covers the same area, whatever its size.
class CMaskShares {
public:
    CMaskShares(const shared_ptr<IImageFrame>& mask, uint32_t width, uint32_t height)
        : m_mask(mask), m_rows(mask), m_channels(mask->getNumChannels()), m_maskHeight(mask->getHeight()),
          m_height(height), m_full(float(maxSample(mask->getBitsPerComponent()))), m_shares(width) {
        for (uint32_t x = 0; x < width; ++x)
            m_columns.push_back({firstOf(x, mask->getWidth(), width), endOf(x, mask->getWidth(), width)});
    }

    bool isRandomAccess() const { return m_mask->isRandomAccess(); }

    // Rows are read in order, but some may be left out.
    void readTo(uint32_t row) {
        const uint32_t first = firstOf(row, m_maskHeight, m_height), end = endOf(row, m_maskHeight, m_height);
        if (first > m_next)
            m_mask->skipScanLines(first - m_next);
        m_next = std::max(m_next, first);
        std::fill(m_shares.begin(), m_shares.end(), 0.0f);
        for (uint32_t maskRow = first; maskRow < end; ++maskRow) {
            if (maskRow == m_next) { // Otherwise the row before used it, too.
                m_cells = m_rows.readCells() + m_channels - 1;
                ++m_next;
            }
            addRow();
        }
    }
    // The share of the sample that shows most, from 0 to 1.
    float operator[](size_t column) const { return m_shares[column]; }

private:
    // The samples of the mask that a pixel touches, along one side of the image.
    static uint32_t firstOf(uint64_t pixel, uint64_t samples, uint64_t pixels) {
        return uint32_t(pixel * samples / pixels);
    }
    static uint32_t endOf(uint64_t pixel, uint64_t samples, uint64_t pixels) {
        return uint32_t(((pixel + 1) * samples + pixels - 1) / pixels);
    }
    void addRow() {
        for (size_t x = 0; x < m_columns.size(); ++x)
            for (uint32_t column = m_columns[x].first; column < m_columns[x].end; ++column)
                m_shares[x] = std::max(m_shares[x], float(m_cells[size_t(column) * m_channels]) / m_full);
    }

    const shared_ptr<IImageFrame> m_mask;
    CRowReader m_rows;
    const uint32_t m_channels, m_maskHeight, m_height;
    const float m_full;
    struct Range {
        uint32_t first, end;
    };
    std::vector<Range> m_columns; // the mask's columns that lie on each of the image's
    CEDLVector<float> m_shares;
    uint32_t m_next = 0;               // the next row of the mask
    const uint16_t* m_cells = nullptr; // the alpha in the row before it
};

// Works on blocks of source pixels, which may overlap by a row or a column.
class CBlockFrame : public CDownsamplerFrame {
public:
    CBlockFrame(IEDLClassFactory* factory, const shared_ptr<IImageFrame>& source, const Filter::Data& data,
                uint8_t bits)
        : CDownsamplerFrame(source, data, bits) {
        if (data.mask && !hasExtra())
            m_mask.emplace(data.mask->getImageFrame(factory), m_sourceWidth, m_sourceHeight);
        m_shown.resize(m_info.width);
    }
    bool isRandomAccess() override {
        return CDownsamplerFrame::isRandomAccess() && (!m_mask || m_mask->isRandomAccess());
    }
    // With a mask, this tells for each pixel of the last row whether the mask shows any of its block.
    const CEDLVector<uint8_t>& getShown() const { return m_shown; }

protected:
    void readTo(uint32_t row) {
        if (row < m_nextSource)
            return; // Two output rows share it.
        m_source->skipScanLines(row - m_nextSource);
        m_cells = m_rows.readCells();
        m_nextSource = row + 1;
        if (m_mask)
            m_mask->readTo(row);
    }

    std::optional<CMaskShares> m_mask;
    CEDLVector<uint8_t> m_shown;
    uint32_t m_nextSource = 0;
    const uint16_t* m_cells = nullptr; // of the row before it
};

class CSubsamplerFrame : public CBlockFrame {
public:
    CSubsamplerFrame(IEDLClassFactory* factory, const shared_ptr<IImageFrame>& source, const Filter::Data& data)
        : CBlockFrame(factory, source, data, source->getBitsPerComponent()) {}

protected:
    void makeRow(uint8_t* buffer) override {
        if (m_mask)
            return pickShown(buffer);
        const uint32_t row = std::min(uint32_t(m_nextRow * m_yScale), m_sourceHeight - 1);
        m_source->skipScanLines(row - m_nextSource);
        m_nextSource = row + 1;
        if (m_info.bits == 8)
            return pick(m_rows.readBytes(), buffer);
        m_result.resize(samplesPerRow(m_info.width, m_channels));
        pick(m_rows.readCells(), m_result.data());
        packCells(m_result.data(), m_result.size(), m_info.bits, buffer);
    }

private:
    template<class T> void pick(const T* in, T* out) const {
        for (uint32_t x = 0; x < m_info.width; ++x) {
            const uint32_t column = std::min(uint32_t(x * m_xScale), m_sourceWidth - 1);
            out = std::copy_n(in + column * m_channels, m_channels, out);
        }
    }

    // The pixel that shows most stands for its block. The mask may show any part of that.
    void pickShown(uint8_t* buffer) {
        m_result.resize(samplesPerRow(m_info.width, m_channels));
        m_best.resize(m_info.width);
        std::fill(m_best.begin(), m_best.end(), -1.0f);
        const double bottom = std::min((m_nextRow + 1) * m_yScale, double(m_sourceHeight));
        for (uint32_t row = uint32_t(m_nextRow * m_yScale); row < bottom; ++row) {
            readTo(row);
            for (uint32_t x = 0; x < m_info.width; ++x) {
                const double right = std::min((x + 1) * m_xScale, double(m_sourceWidth));
                for (uint32_t column = uint32_t(x * m_xScale); column < right; ++column) {
                    if ((*m_mask)[column] <= m_best[x])
                        continue;
                    m_best[x] = (*m_mask)[column];
                    std::copy_n(m_cells + size_t(column) * m_channels, m_channels, &m_result[size_t(x) * m_channels]);
                }
            }
        }
        std::transform(m_best.begin(), m_best.end(), m_shown.begin(), [](float share) { return share > 0; });
        packCells(m_result.data(), m_result.size(), m_info.bits, buffer);
    }

    CEDLVector<uint16_t> m_result;
    CEDLVector<float> m_best; // how much the pixels show that were picked for this row
};

class CAveragerFrame : public CBlockFrame {
public:
    CAveragerFrame(IEDLClassFactory* factory, const shared_ptr<IImageFrame>& source, const Filter::Data& data)
        : CBlockFrame(factory, source, data, byteOrWord(source->getBitsPerComponent())),
          m_weighted(m_mask || m_hasHidden ? m_info.space->getNumComponents() : 0),
          m_sums(samplesPerRow(m_sourceWidth, m_channels)), m_shares(m_weighted ? m_sourceWidth : 0),
          m_result(samplesPerRow(m_info.width, m_channels)) {
        softenMask(data);
    }

protected:
    void makeRow(uint8_t* buffer) override {
        const double top = m_nextRow * m_yScale;
        const double bottom = std::min((m_nextRow + 1) * m_yScale, double(m_sourceHeight));
        std::fill(m_sums.begin(), m_sums.end(), 0.0);
        std::fill(m_shares.begin(), m_shares.end(), 0.0);
        for (uint32_t row = uint32_t(top); row < bottom; ++row) {
            readTo(row);
            const double weight = std::min<double>(row + 1.0, bottom) - std::max<double>(row, top);
            if (m_weighted)
                addShown(weight);
            else
                for (size_t i = 0; i < m_sums.size(); ++i)
                    m_sums[i] += m_cells[i] * weight;
        }
        addColumns((bottom - top) * m_xScale);
        packCells(m_result.data(), m_result.size(), m_info.bits, buffer);
    }

private:
    void addShown(double weight) {
        for (uint32_t x = 0; x < m_sourceWidth; ++x) {
            const uint16_t* pixel = m_cells + size_t(x) * m_channels;
            double* sums = &m_sums[size_t(x) * m_channels];
            const double share = (m_mask ? std::max((*m_mask)[x], leastShare) : shareOf(pixel)) * weight;
            m_shares[x] += share;
            for (uint32_t i = 0; i < m_channels; ++i)
                sums[i] += pixel[i] * (i < m_weighted ? share : weight);
        }
    }

    // Each output pixel gets the sums of the source columns that it covers.
    void addColumns(double area) {
        uint16_t* result = m_result.data();
        double left = 0;
        for (uint32_t x = 0; x < m_info.width; ++x) {
            const double right = left + m_xScale;
            const auto add = [&](const double* sums, size_t step) {
                double sum = 0;
                for (uint32_t column = uint32_t(left); column < right && column < m_sourceWidth; ++column)
                    sum +=
                        sums[column * step] * (std::min<double>(column + 1.0, right) - std::max<double>(column, left));
                return sum;
            };
            const double shown = m_weighted ? add(m_shares.data(), 1) : area;
            m_shown[x] = shown > 2 * leastShare * area;
            for (uint32_t i = 0; i < m_channels; ++i) {
                const double whole = i < m_weighted ? shown : area;
                // Rounded down, but white stays white.
                *result++ = uint16_t(add(&m_sums[i], m_channels) / whole + 0.001);
            }
            left = right;
        }
    }

    const uint32_t m_weighted;   // This many channels count only as much as their pixel shows.
    CEDLVector<double> m_sums;   // They add up the source rows that an output row covers.
    CEDLVector<double> m_shares; // These do the same for how much each column shows. Without a mask there are none.
    CEDLVector<uint16_t> m_result;
};

struct CBlockRow {
    CEDLVector<uint16_t> cells;
    CEDLVector<uint8_t> shown;
};

// Where the mask hides a block altogether, its pixel takes the colour of a neighbour that shows. The mask may be
// reduced, too, and its edges then reach a little into such pixels.
class CSpreaderFrame : public CNeighbourFrame<CBlockRow> {
public:
    explicit CSpreaderFrame(const shared_ptr<CBlockFrame>& blocks)
        : CNeighbourFrame(blocks), m_blocks(blocks), m_cells(blocks) {
        for (CBlockRow& row : m_rows)
            row.shown.resize(m_info.width);
    }

protected:
    void makeRow(uint8_t* buffer) override {
        moveDown();

        m_result = m_rows[1].cells;
        const uint32_t channels = m_info.channels();
        for (uint32_t x = 0; x < m_info.width; ++x)
            if (const uint16_t* pixel = m_rows[1].shown[x] ? nullptr : findNeighbour(x))
                std::copy_n(pixel, channels, &m_result[size_t(x) * channels]);
        packCells(m_result.data(), m_result.size(), m_info.bits, buffer);
    }

private:
    void readRow(CBlockRow& row) override {
        row.cells.resize(samplesPerRow(m_info.width, m_info.channels()));
        std::copy_n(m_cells.readCells(), row.cells.size(), row.cells.begin());
        row.shown = m_blocks->getShown();
    }
    void hideRow(CBlockRow& row) override { std::fill(row.shown.begin(), row.shown.end(), uint8_t(0)); }
    // Those beside the pixel come first, corners last. Null: none shows.
    const uint16_t* findNeighbour(uint32_t x) const {
        constexpr struct {
            int row, column;
        } places[] = {{1, -1}, {0, 0}, {1, 1}, {2, 0}, {0, -1}, {0, 1}, {2, 1}, {2, -1}};
        for (const auto& place : places) {
            const int64_t column = int64_t(x) + place.column;
            if (column >= 0 && column < int64_t(m_info.width) && m_rows[place.row].shown[size_t(column)])
                return &m_rows[place.row].cells[size_t(column) * m_info.channels()];
        }
        return nullptr;
    }

    const shared_ptr<CBlockFrame> m_blocks;
    CRowReader m_cells;
    CEDLVector<uint16_t> m_result;
};

// Four columns and four rows for each pixel, weighted by a cubic B-spline; they lie further apart when the image
// shrinks to less than half. Each source row is added to all the output rows that use it.
class CBicubicFrame : public CDownsamplerFrame {
public:
    CBicubicFrame(const shared_ptr<IImageFrame>& source, const Filter::Data& data)
        : CDownsamplerFrame(source, data, byteOrWord(source->getBitsPerComponent())),
          m_bytes(source->getBitsPerComponent() == 8), m_columns(m_info.width) {
        for (uint32_t x = 0; x < m_info.width; ++x)
            m_columns[x] = tapsOf(x, m_xScale, m_sourceWidth);
        softenMask(data);
    }

protected:
    void makeRow(uint8_t* buffer) override {
        if (m_pending.empty())
            addPending(m_nextRow);
        // Those before it were for rows that were skipped.
        const int32_t first = m_pending.front().taps.index[0];
        if (first > m_nextSource) {
            m_source->skipScanLines(uint32_t(first - m_nextSource));
            m_nextSource = first;
        }
        while (m_nextSource <= m_pending.front().taps.index[3])
            addSourceRow();

        CEDLVector<float>& sums = m_pending.front().sums;
        if (m_hasHidden)
            divideByShares(sums, m_pending.front().shares);
        if (m_info.bits == 8) {
            std::transform(sums.begin(), sums.end(), buffer, [](float sum) { return uint8_t(sum + 0.5f); });
        } else {
            m_result.resize(sums.size());
            std::transform(sums.begin(), sums.end(), m_result.begin(), [](float sum) { return uint16_t(sum + 0.5f); });
            packCells(m_result.data(), m_result.size(), m_info.bits, buffer);
        }
        dropPending();
    }
    void skipRows(uint32_t count) override {
        for (; count && !m_pending.empty(); --count)
            dropPending();
    }

private:
    struct Taps {
        int32_t index[4];
        float weight[4];
    };
    struct PendingRow {
        Taps taps;
        CEDLVector<float> sums, shares; // Without a mask there are no shares.
    };

    static float spline(float x) {
        auto cube = [](float t) { return t >= 0.00001 ? t * t * t : 0.0f; };
        return (cube(x + 2) - 4 * cube(x + 1) + 6 * cube(x) - 4 * cube(x - 1)) * 0.16666667f;
    }
    static Taps tapsOf(uint32_t position, double scale, uint32_t length) {
        // Where the other direction alone is reduced, the lines of this one must not run into each other.
        if (const int32_t own = int32_t(position); scale == 1)
            return {{own, own, own, own}, {1, 0, 0, 0}};
        const double support = scale > 2 ? scale / 2 : 1;
        const float exact = float(position * scale);
        const int32_t base = int32_t(std::floor(exact));
        Taps taps;
        for (int32_t k = -1; k <= 2; ++k) {
            taps.index[k + 1] = std::clamp(base + 1 + int32_t(k * support), 0, int32_t(length) - 1);
            taps.weight[k + 1] = spline(float(k) - (exact - float(base)));
        }
        return taps;
    }

    void addPending(uint32_t row) {
        PendingRow& pending = m_pending.emplace_back();
        pending.taps = tapsOf(row, m_yScale, m_sourceHeight);
        if (!m_free.empty()) {
            pending.sums = std::move(m_free.back());
            m_free.pop_back();
        }
        pending.sums.resize(samplesPerRow(m_info.width, m_channels));
        std::fill(pending.sums.begin(), pending.sums.end(), 0.0f);
        pending.shares.resize(m_hasHidden ? m_info.width : 0);
        std::fill(pending.shares.begin(), pending.shares.end(), 0.0f);
    }
    void dropPending() {
        m_free.push_back(std::move(m_pending.front().sums));
        m_pending.pop_front();
    }

    void addSourceRow() {
        // Output rows begin in order.
        for (uint32_t row = m_nextRow + uint32_t(m_pending.size()); row < m_info.height; ++row) {
            if (tapsOf(row, m_yScale, m_sourceHeight).index[0] > m_nextSource)
                break;
            addPending(row);
        }
        if (m_bytes)
            addTo(m_rows.readBytes());
        else
            addTo(m_rows.readCells());
        ++m_nextSource;
    }
    template<class T> void addTo(const T* in) {
        for (PendingRow& pending : m_pending)
            for (int tap = 0; tap < 4; ++tap)
                if (pending.taps.index[tap] == m_nextSource && m_hasHidden)
                    addShown(in, pending.taps.weight[tap], pending);
                else if (pending.taps.index[tap] == m_nextSource)
                    add(in, pending.taps.weight[tap], pending.sums.data());
    }
    template<class T> void addShown(const T* in, float rowWeight, PendingRow& pending) const {
        float* sums = pending.sums.data();
        for (uint32_t x = 0; x < m_info.width; ++x, sums += m_channels) {
            for (int tap = 0; tap < 4; ++tap) {
                const T* pixel = in + m_columns[x].index[tap] * m_channels;
                const float weight = m_columns[x].weight[tap] * rowWeight, share = shareOf(pixel) * weight;
                pending.shares[x] += share;
                for (uint32_t i = 0; i + 1 < m_channels; ++i)
                    sums[i] += float(pixel[i]) * share;
                sums[m_channels - 1] += float(pixel[m_channels - 1]) * weight;
            }
        }
    }
    void divideByShares(CEDLVector<float>& sums, const CEDLVector<float>& shares) const {
        for (size_t x = 0; x < shares.size(); ++x)
            for (uint32_t i = 0; i + 1 < m_channels; ++i)
                sums[x * m_channels + i] /= shares[x];
    }
    template<class T> void add(const T* in, float weight, float* sums) const {
        for (const Taps& taps : m_columns) {
            for (int tap = 0; tap < 4; ++tap) {
                const T* pixel = in + taps.index[tap] * m_channels;
                for (uint32_t i = 0; i < m_channels; ++i)
                    sums[i] += float(pixel[i]) * taps.weight[tap] * weight;
            }
            sums += m_channels;
        }
    }

    const bool m_bytes;
    CEDLVector<Taps> m_columns;
    std::deque<PendingRow> m_pending;      // from m_nextRow on
    std::vector<CEDLVector<float>> m_free; // for use again
    int32_t m_nextSource = 0;
    CEDLVector<uint16_t> m_result;
};

} // namespace

shared_ptr<IImageFrame> createFilterFrame(IEDLClassFactory* factory, const shared_ptr<IImageFrame>& source,
                                          const Filter::Data& data) {
    const bool isMasked = data.mask && !source->hasExtraChannel();
    if (data.method == Filter::eBicubic && !isMasked)
        return new CRCObjectSingle<CBicubicFrame>(source, data);
    // A spline looks only at some pixels of a block, which may all be hidden where others show.
    const bool mixes = data.method == Filter::eAverage || data.method == Filter::eBicubic;
    if (!mixes && data.method != Filter::eSubsample)
        dizDebugMessage("DIZ::createImageDownsamplerImageFrame",
                        "Unsupported downsampling method; falling back to subsampling.");
    shared_ptr<CBlockFrame> blocks;
    if (mixes)
        blocks = new CRCObjectSingle<CAveragerFrame>(factory, source, data);
    else
        blocks = new CRCObjectSingle<CSubsamplerFrame>(factory, source, data);
    if (!isMasked)
        return blocks;
    return new CRCObjectSingle<CSpreaderFrame>(blocks);
}

} // namespace DIZ
