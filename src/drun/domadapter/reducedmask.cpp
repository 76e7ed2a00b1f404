#include "drun/domadapter/reducedmask.h"

#include "common/libpack/imagecodec.h"
#include "controller/attempt.h"
#include "controller/edlerror.h"
#include "controller/losses.h"
#include "controller/streams/edlstream.h"
#include "dom/paint/domcolorspace.h"
#include "dom/resources/domimage.h"
#include "platform/vectorclones.h"
#include "rip/graphics/bitrows.h"
#include "rip/images/downsample.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <functional>
#include <span>
#include <utility>
#include <vector>

namespace DIZ::domadapter {

namespace {

void packSoftRow(uint8_t* row, uint32_t width) {
    const uint8_t* from = row;
    for (uint32_t x = 0; x < width; x += 8) {
        uint32_t bits = 0;
        for (int32_t bit = 0; bit < 8; ++bit)
            bits = bits << 1 | *from++ >> 7;
        *row++ = uint8_t(bits);
    }
}

// False when the row is missing or damaged; that is told as a loss.
bool readMaskRow(IImageFrame& mask, const IDOMImage& source, std::vector<uint64_t>& row) {
    const uint64_t before = countReportedLosses(lossImageInPart);
    try {
        mask.readScanLine(reinterpret_cast<uint8_t*>(row.data()), row.size() * sizeof(uint64_t));
    } catch (const IEDLError& error) {
        if (isFatal(error))
            throw;
        reportLossOf(lossImageInPart, &source);
    }
    if (mask.getBitsPerComponent() == 8)
        packSoftRow(reinterpret_cast<uint8_t*>(row.data()), mask.getWidth());
    return countReportedLosses(lossImageInPart) == before;
}

// Gives `take` one row after another, until it returns false, and tells it whether a row is like the one before. In
// masks much finer than the pixels most are.
template<class F> void forEachMaskRow(IImageFrame& mask, const IDOMImage& source, F&& take) {
    std::vector<uint64_t> row(mask.getRowBytes() / 8 + 2), rowBefore(row.size());
    for (uint32_t y = 0; y < mask.getHeight() && readMaskRow(mask, source, row); ++y) {
        if (!take(row, y > 0 && row == rowBefore))
            return;
        std::swap(row, rowBefore);
    }
}

shared_ptr<IDOMImage> makeMask(IEDLClassFactory* factory, const std::vector<uint8_t>& bits, uint32_t width,
                               uint32_t height) {
    return IDOMPDFImage::create(
        factory, IInputStream::createFromMemory(factory, bits.data(), int64_t(bits.size()), true, false), {}, {},
        IDOMColorSpaceDeviceGray::create(factory), int32_t(width), int32_t(height), 1, {}, {}, 0, false, 0);
}

} // namespace

shared_ptr<IDOMImage> reduceMask(IEDLClassFactory* factory, IImageFrame& mask, const IDOMImage& source, uint32_t width,
                                 uint32_t height) {
    const rip::sample_grid grid{int32_t(mask.getWidth()), int32_t(mask.getHeight()), 1, 1};
    const auto reducer = downsampler_new(rip::downsample_method::cover, grid, int32_t(width), int32_t(height));
    const size_t rowBytes = (size_t{width} + 7) / 8;
    std::vector<uint8_t> reduced(rowBytes * height);
    std::vector<uint64_t> row(mask.getRowBytes() / 8 + 2);
    auto to = reduced.begin();
    bool isWhole = true, isBegun = false; // The latter tells of the reduced row at hand.
    for (int32_t y = 0; y < grid.height; ++y) {
        if (isWhole && !readMaskRow(mask, source, row)) {
            isWhole = false;
            std::ranges::fill(row, 0);
        }
        if (!isWhole && !isBegun)
            break; // Only empty rows follow, and a damaged mask may claim billions.
        reducer->take(reinterpret_cast<const uint8_t*>(row.data()), nullptr);
        isBegun = !reducer->ready();
        if (!isBegun)
            to = std::copy_n(reducer->next(), rowBytes, to);
    }
    return makeMask(factory, reduced, width, height);
}

shared_ptr<IDOMImage> stretchMask(IEDLClassFactory* factory, IImageFrame& mask, const IDOMImage& source,
                                  uint32_t height) {
    const uint64_t givenHeight = mask.getHeight();
    const size_t rowBytes = (size_t{mask.getWidth()} + 7) / 8;
    std::vector<uint8_t> stretched(rowBytes * height);
    std::vector<uint64_t> row(mask.getRowBytes() / 8 + 2);
    auto to = stretched.begin();
    for (uint64_t y = 0, given = 0; y < height; ++y) {
        for (; given * height <= y * givenHeight; ++given)
            if (!readMaskRow(mask, source, row))
                return makeMask(factory, stretched, mask.getWidth(), height);
        to = std::copy_n(reinterpret_cast<const uint8_t*>(row.data()), rowBytes, to);
    }
    return makeMask(factory, stretched, mask.getWidth(), height);
}

// ----- masks of smoothed pages

CMaskAxis CMaskAxis::of(double scale, double origin, int32_t samples) {
    // Edges that all but lie on a pixel's edge are taken for that.
    constexpr double close = 1.0 / 128;
    const auto [low, high] = std::minmax({origin, origin + scale * samples});
    const auto first = int32_t(std::floor(low + close));
    return {scale, origin, first, std::max(int32_t(std::ceil(high - close)) - first, 1)};
}

namespace {

// The pixels of an axis, in the order of the mask's samples.
struct CPixelSteps {
    double scale, start;         // Sample number i begins at the step scale * i + start.
    std::vector<int32_t> groups; // The steps from groups[i] up to groups[i + 1] make one written pixel.

    CPixelSteps(const CMaskAxis& axis, int32_t painted) : scale(std::abs(axis.scale)) {
        const int32_t end = axis.first + axis.pixels;
        start = axis.scale > 0 ? axis.origin - axis.first : end - axis.origin;
        for (int32_t step = 0; step < axis.pixels; ++step)
            if (const int32_t edge = axis.scale > 0 ? axis.first + step : end - step; step == 0 || edge % painted == 0)
                groups.push_back(step);
        groups.push_back(axis.pixels);
    }
    int32_t count() const { return groups.back(); }
    double sampleAt(int32_t step, int32_t samples) const {
        return std::clamp<double>((step - start) / scale, 0, samples);
    }
};

class CPixelShares {
public:
    CPixelShares(const CMaskAxis& acrossAxis, const CMaskAxis& downAxis, int32_t painted, int32_t maskWidth,
                 bool isScreen)
        : m_isScreen(isScreen), m_unseen(float(painted * painted) / 64), m_across(acrossAxis, painted),
          m_down(downAxis, painted), m_rowBytes((size_t(m_across.count()) + 7) / 8),
          m_sumsBefore(size_t(maskWidth) / 8 + 2), m_covered(size_t(m_across.count())),
          m_shares(size_t(m_across.count()) * size_t(painted)), m_lowest(m_covered.size()),
          m_owed(m_across.groups.size() + 1), m_owedBelow(m_owed), m_gaps(m_owed.size()),
          m_bits(m_rowBytes * size_t(m_down.count())) {
        for (int32_t step = 0; step <= m_across.count(); ++step) {
            const double sample = m_across.sampleAt(step, maskWidth);
            m_edges.push_back({uint32_t(sample), float(sample - std::floor(sample))});
        }
    }

    // Takes the rows one after another, each with a spare byte behind it.
    void take(const uint8_t* row, bool isRepeated) {
        const double from = std::max(m_down.scale * m_rowsTaken + m_down.start, 0.0);
        const double to = std::min(m_down.scale * ++m_rowsTaken + m_down.start, double(m_down.count()));
        if (!isRepeated)
            m_isRowEmpty = !measure(row);
        for (auto step = int32_t(from); step < to; ++step) {
            while (step >= m_down.groups[m_group + 1])
                choosePixels();
            if (m_isRowEmpty)
                continue;
            const auto part = float(std::min(to, step + 1.0) - std::max<double>(from, step));
            addRow(sharesOf(step), part);
            m_hasShares = true;
        }
    }
    const std::vector<uint8_t>& finish() {
        choosePixels();
        return m_bits;
    }

private:
    float* sharesOf(int32_t step) { return m_shares.data() + size_t(step - m_down.groups[m_group]) * m_covered.size(); }

    VEXA_VECTOR_CLONES void addRow(float* shares, float part) const {
        const float* covered = m_covered.data();
        for (size_t x = 0, count = m_covered.size(); x < count; ++x)
            shares[x] += part * covered[x];
    }

    // Finds how much the row covers of each pixel's width. Returns false when that is nothing.
    VEXA_VECTOR_CLONES bool measure(const uint8_t* row) {
        uint32_t sum = 0;
        for (size_t i = 0; i < m_sumsBefore.size() - 1; ++i) {
            m_sumsBefore[i] = sum;
            sum += uint32_t(std::popcount(row[i]));
        }
        m_sumsBefore.back() = sum;
        if (sum == 0)
            return false;
        const auto before = [&](const CEdge& edge) {
            const uint32_t byte = row[edge.sample / 8], bit = edge.sample % 8;
            return float(m_sumsBefore[edge.sample / 8] + uint32_t(std::popcount(byte >> (8 - bit)))) +
                   (byte & 0x80U >> bit ? edge.part : 0);
        };
        float last = before(m_edges[0]);
        for (size_t x = 0; x < m_covered.size(); ++x) {
            const float next = before(m_edges[x + 1]);
            m_covered[x] = (next - last) * float(m_across.scale);
            last = next;
        }
        return true;
    }

    // Of each written pixel's own, those are painted that the mask covers most. Its neighbours make up for what it
    // shows too much or too little, as in the error diffusion of Floyd and Steinberg.
    void choosePixels() {
        std::swap(m_owed, m_owedBelow);
        std::ranges::fill(m_owedBelow, 0.0f);
        m_emptyRows = std::exchange(m_hasShares, false) ? 0 : m_emptyRows + 1;
        if (m_emptyRows == 0 || (m_isScreen && m_emptyRows <= widestGap)) {
            findLowestShares();
            for (size_t group = paintWhole(0); group + 1 < m_across.groups.size(); group = paintWhole(group + 1))
                if (const float rest = choosePixelsOf(group); rest != 0) { // The pixel at hand is number group + 1.
                    m_owed[group + 2] += rest * 7 / 16;
                    m_owedBelow[group] += rest * 3 / 16;
                    m_owedBelow[group + 1] += rest * 5 / 16;
                    m_owedBelow[group + 2] += rest / 16;
                }
            std::ranges::fill(m_shares, 0.0f);
        }
        m_group = std::min(m_group + 1, m_down.groups.size() - 2);
    }

    // Finds the lowest share in each column of the written pixels at hand.
    VEXA_VECTOR_CLONES void findLowestShares() {
        const size_t width = m_covered.size();
        std::copy_n(m_shares.begin(), width, m_lowest.begin());
        for (int32_t y = m_down.groups[m_group] + 1; y < m_down.groups[m_group + 1]; ++y) {
            const float* const shares = sharesOf(y);
            for (size_t x = 0; x < width; ++x)
                m_lowest[x] = std::min(m_lowest[x], shares[x]);
        }
    }

    // Most written pixels of a mark lie wholly within it. Paints those from this one on, and returns the next other
    // one.
    size_t paintWhole(size_t group) {
        constexpr float whole = 1 - 1.0f / 256;
        const std::vector<int32_t>& edges = m_across.groups;
        const int32_t first = edges[group];
        int32_t end = first;
        while (!m_isScreen && end < edges.back() && m_lowest[size_t(end)] > whole)
            ++end;
        while (group + 1 < edges.size() && edges[group + 1] <= end)
            ++group;
        for (int32_t y = m_down.groups[m_group]; y < m_down.groups[m_group + 1]; ++y)
            rip::bitrow_fill(m_bits.data() + size_t(y) * m_rowBytes, first, edges[group]);
        return group;
    }

    // Returns what the mask covers of the pixel and is not painted.
    float choosePixelsOf(size_t group) {
        constexpr float least = 1.0f / 256;
        m_candidates.clear();
        float wanted = m_owed[group + 1];
        for (int32_t y = m_down.groups[m_group]; y < m_down.groups[m_group + 1]; ++y)
            for (int32_t x = m_across.groups[group]; x < m_across.groups[group + 1]; ++x)
                if (const float share = sharesOf(y)[x]; share > least) {
                    wanted += share;
                    m_candidates.push_back({share, x, y});
                }
        int32_t& gap = m_gaps[group + 1]; // The pixels to the right still have those of the row above.
        gap = m_candidates.empty() ? std::min({gap, m_gaps[group], m_gaps[group + 2], widestGap}) + 1 : 0;
        if (m_candidates.empty())
            return m_isScreen && gap <= widestGap ? wanted : 0;
        const bool isThinLine = !m_isScreen && wanted > 3 * m_unseen; // It must not vanish.
        const auto count = std::clamp<ptrdiff_t>(std::lround(wanted), isThinLine, std::ssize(m_candidates));
        if (count < std::ssize(m_candidates))
            std::ranges::partial_sort(m_candidates, m_candidates.begin() + count, std::greater<>(), &CCandidate::share);
        for (const CCandidate& pixel : std::span(m_candidates).first(size_t(count)))
            rip::bitrow_set(m_bits.data() + size_t(pixel.y) * m_rowBytes, pixel.x);
        const float rest = wanted - float(count);
        return m_isScreen && std::abs(rest) > m_unseen ? rest : 0;
    }

    // Some pixels lie between the dots of a screen. They hand on what they are owed, or the tone would fade where every
    // third row and column of pixels is empty. Further away, the screen has ended.
    static constexpr int32_t widestGap = 2;

    struct CEdge {
        uint32_t sample;
        float part; // of that sample
    };
    struct CCandidate {
        float share;
        int32_t x, y;
    };
    const bool m_isScreen;
    // A tone that is off by less than this part of a painted pixel stays so, since even areas are to stay even.
    const float m_unseen;
    const CPixelSteps m_across, m_down;
    const size_t m_rowBytes;
    std::vector<CEdge> m_edges;         // Here the pixels of a row begin, and the last one ends.
    std::vector<uint32_t> m_sumsBefore; // So many samples are set before each byte of the row.
    std::vector<float> m_covered, m_shares, m_lowest;
    // The neighbours of the written pixels in this row and the next have shown so much too little. There is a spare
    // place at both ends.
    std::vector<float> m_owed, m_owedBelow;
    std::vector<int32_t> m_gaps; // This many written pixels away, the mask has covered one. It has the same places.
    std::vector<CCandidate> m_candidates;
    std::vector<uint8_t> m_bits;
    int32_t m_rowsTaken = 0, m_emptyRows = 0;
    size_t m_group = 0; // the row of written pixels at hand
    bool m_isRowEmpty = true, m_hasShares = false;
};

// Finds out how close the marks of a mask stand. It counts the dots, or the holes if these are more, and the lines that
// are met along the rows and along the columns. A mark counts once for each place at which it begins.
class CScreenMeter {
public:
    explicit CScreenMeter(int32_t maskWidth)
        : m_last(~uint64_t(0) << (63 - (maskWidth - 1) % 64)), m_above(size_t(maskWidth + 63) / 64),
          m_seen(m_above.size()), m_begun(m_above.size()) {}

    void take(const std::vector<uint64_t>& row, bool isRepeated) {
        if (!isRepeated || m_rows % blockSide == 0) // Each block sees its rows anew.
            count(row);
        m_acrossRows.lines += m_inRow.lines;
        m_acrossRows.strips += m_inRow.strips;
        if (++m_rows % blockSide == 0)
            addBlocks();
        if (m_rows % stripLength == 0)
            std::ranges::fill(m_begun, 0);
    }
    // Tells whether they stand at least `part` as close as those of a screen that the pixels can't show mark by mark. A
    // sample has this part of a pixel's width and height.
    bool isScreen(double width, double height, double part) const {
        // Letters of a few pixels come up to three quarters of a mark for each pixel. Slanted edges have a mark at each
        // step, which is more than one for each pixel where these are large, but the cells of screens have at most 500
        // samples.
        constexpr double enoughDots = 0.9, fewestDots = 1.0 / 500;
        const auto dots = double(std::max(m_dots, m_holes));
        return dots > part * std::max(enoughDots * width * height, fewestDots) * double(getSamples()) ||
               m_acrossRows.isScreen(width, part) || m_downColumns.isScreen(height, part);
    }
    // The samples of the places that have any marks.
    uint64_t getSamples() const { return m_blocks * blockSide * blockSide; }

private:
    static constexpr int32_t blockSide = 8, stripLength = 64;
    struct CLines {
        uint64_t lines = 0, strips = 0; // A strip has 64 samples of a row or a column, and a line begins there.

        bool isScreen(double scale, double part) const {
            // Pixels show lines that are two of them apart. Text has at most one line for two pixels, even at the
            // resolution of a screen. A strip with a single line doesn't tell how far away the next one is.
            constexpr double enough = 0.6, fewest = 2.0 / stripLength;
            return double(lines) > part * std::max(enough * scale, fewest) * double(strips * stripLength);
        }
    };

    VEXA_VECTOR_CLONES void count(const std::vector<uint64_t>& row) {
        bool isSetBefore = false;
        m_inRow = {};
        for (size_t i = 0; i < m_above.size(); ++i) {
            const uint64_t set = __builtin_bswap64(row[i]) & (i + 1 == m_above.size() ? m_last : ~uint64_t(0));
            const uint64_t before = set >> 1 | uint64_t(isSetBefore) << 63, above = m_above[i];
            const uint64_t begins = set & ~before, beginsBelow = set & ~above;
            m_dots += uint64_t(std::popcount(begins & beginsBelow));
            m_holes += uint64_t(std::popcount(~set & before & above));
            m_inRow.lines += uint64_t(std::popcount(begins));
            m_inRow.strips += begins != 0;
            m_downColumns.lines += uint64_t(std::popcount(beginsBelow));
            m_downColumns.strips += uint64_t(std::popcount(beginsBelow & ~m_begun[i]));
            m_begun[i] |= beginsBelow;
            isSetBefore = set & 1;
            m_above[i] = set;
            m_seen[i] |= set;
        }
    }
    void addBlocks() {
        for (uint64_t& seen : m_seen)
            for (; seen; seen >>= blockSide)
                m_blocks += (seen & 0xFF) != 0;
    }

    const uint64_t m_last; // These samples of the last 64 are the mask's.
    std::vector<uint64_t> m_above, m_seen, m_begun;
    CLines m_inRow, m_acrossRows, m_downColumns;    // The first is what the last row has.
    uint64_t m_dots = 0, m_holes = 0, m_blocks = 0; // Each block has 8 by 8 samples, of which some are set.
    int32_t m_rows = 0;
};

} // namespace

bool isFineScreen(IImageFrame& mask, const IDOMImage& source, double sampleWidth, double sampleHeight) {
    constexpr double hopeless = 0.5;
    constexpr uint64_t samplesToJudge = 1 << 18;
    CLossReport losses; // The mask is read again, and they are told then.
    const CLossScope scope(&losses);
    CScreenMeter marks(int32_t(mask.getWidth()));
    forEachMaskRow(mask, source, [&](const std::vector<uint64_t>& row, bool isRepeated) {
        marks.take(row, isRepeated);
        return marks.getSamples() <= samplesToJudge || marks.isScreen(sampleWidth, sampleHeight, hopeless);
    });
    return marks.isScreen(sampleWidth, sampleHeight, 1);
}

shared_ptr<IDOMImage> fitMaskToPixels(IEDLClassFactory* factory, IImageFrame& mask, const IDOMImage& source,
                                      const CMaskAxis& across, const CMaskAxis& down, int32_t painted, bool isScreen) {
    CPixelShares shares(across, down, painted, int32_t(mask.getWidth()), isScreen);
    forEachMaskRow(mask, source, [&](const std::vector<uint64_t>& row, bool isRepeated) {
        shares.take(reinterpret_cast<const uint8_t*>(row.data()), isRepeated);
        return true;
    });
    return makeMask(factory, shares.finish(), uint32_t(across.pixels), uint32_t(down.pixels));
}

} // namespace DIZ::domadapter
