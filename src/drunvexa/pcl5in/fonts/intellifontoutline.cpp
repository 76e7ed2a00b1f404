/*
 * Turns the data of one Intellifont character into polygons and an advance, in design units. The
 * reader's constructor copies the tree of contours, checks that the parts of the data don't
 * overlap, and repairs one known kind of broken tree. Reading then takes the origin and the
 * advance from the metrics and follows the links from the first entry, adding a contour at each
 * step. The count of contours left is used up and the outline is moved out on the way, so a reader
 * serves for one reading. Malformed data ends the work through refuseDownload.
 */
#include "drunvexa/pcl5in/fonts/intellifontoutline.h"

namespace DrunVexa::pcl5 {

namespace {

constexpr uint16_t noLink = 0xFFFF;
constexpr size_t metricsSize = 20, treeHeaderSize = 4, treeEntrySize = 8;
constexpr size_t maxContours = 1000; // They are read by recursion.
// This is subtracted from each stored y, so that 5480 becomes 100 and a point on the baseline
// becomes 0.
constexpr int32_t baseline = 5380;

struct TreeEntry {
    uint16_t points; // this and the links are offsets in the data
    bool forwards;
    uint16_t firstLink;
    uint16_t secondLink;
};

// The end is the first offset after the region. Regions that only touch, such as 10 to 30 and 30
// to 50, don't overlap.
struct Region {
    size_t start, end;
    bool overlaps(const Region& other) const { return start < other.end && other.start < end; }
};

// A contour has two counts, all x, all y, and auxiliary entries, which shape curves and aren't used here.
class CContour {
public:
    // An empty contour is marked in its second count. Both counts then stay 0, and its size is
    // just the 4 bytes of the counts. The check of the size here is what lets getPoints read all
    // coordinates without another one.
    CContour(const CDownload& data, size_t offset) : m_data(data.from(offset)) {
        constexpr uint16_t emptyContour = 0xFFFF;
        if (m_data.u16(2) != emptyContour) {
            m_count = m_data.u16(0);
            m_auxiliaryCount = m_data.u16(2);
        }
        if (m_auxiliaryCount > m_count || getSize() > m_data.size())
            refuseDownload();
    }

    // Ten points with three auxiliary entries take 4 + 40 + 6 = 50 bytes.
    size_t getSize() const { return 4 + 4 * m_count + 2 * m_auxiliaryCount; }

    // All x come before all y: with ten points, x starts at 4 and y at 24. The x are moved so that
    // the character's origin is at 0.
    std::vector<Point> getPoints(bool forwards, double originX) const {
        constexpr uint16_t coordinateMask = 0x3FFF; // the other bits are flags
        std::vector<Point> points;
        for (size_t i = 0; i < m_count; ++i)
            points.push_back({(m_data.u16(4 + 2 * i) & coordinateMask) - originX,
                              double((m_data.u16(4 + 2 * (m_count + i)) & coordinateMask) - baseline)});
        // The direction matters because the face fills with the non-zero rule, where an inner
        // contour makes a hole only if it runs against the outer one.
        if (!forwards)
            std::ranges::reverse(points);
        return points;
    }

private:
    CDownload m_data;
    size_t m_count = 0;
    size_t m_auxiliaryCount = 0;
};

class COutlineReader {
public:
    // The word at 6 is the offset of the tree, which begins with the count of its entries. For an
    // offset of 40, the entries start at 44, and the third is at 60. The members are initialized
    // in the order of their declaration, so m_data comes first.
    explicit COutlineReader(const CDownload& data)
        : m_data(data), m_firstEntry(data.u16(6) + treeHeaderSize), m_contoursLeft(data.u16(data.u16(6))) {
        if (data.u16(0) > data.size() || m_contoursLeft > maxContours)
            refuseDownload();
        for (size_t i = 0; i < m_contoursLeft; ++i) {
            const CDownload entry = data.bytes(m_firstEntry + i * treeEntrySize, treeEntrySize);
            m_entries.push_back({entry.u16(0), entry.u8(3) != 0, entry.u16(4), entry.u16(6)});
        }
        checkRegions();
        repairSelfLinkedTree();
    }

    IntellifontOutline read() {
        const CDownload metrics = m_data.bytes(m_data.u16(2), metricsSize);
        // For a start of 200 and an end of 700, the advance is 500, and a point at x = 200 moves
        // to 0.
        const uint16_t start = metrics.u16(8), end = metrics.u16(12); // of the escapement
        if (start > end)
            refuseDownload();
        m_originX = int16_t(start);
        m_outline.advance = int16_t(end - start);
        // A blank character, such as a space, has no entries to follow. It keeps its advance and
        // gets no contours.
        if (m_contoursLeft > 0)
            readTree(m_firstEntry);
        return std::move(m_outline);
    }

private:
    // The contours count as one region, from the offset at 8 to the end of the farthest contour.
    // None may start before it. Making a CContour for each entry also checks that it fits in the
    // data.
    void checkRegions() const {
        const Region metrics{m_data.u16(2), m_data.u16(2) + metricsSize};
        const Region tree{m_firstEntry - treeHeaderSize, m_firstEntry + m_entries.size() * treeEntrySize};
        Region points{m_data.u16(8), m_data.u16(8)};
        for (const TreeEntry& entry : m_entries) {
            if (entry.points < points.start)
                refuseDownload();
            points.end = std::max(points.end, entry.points + CContour(m_data, entry.points).getSize());
        }
        if (metrics.overlaps(tree) || metrics.overlaps(points) || tree.overlaps(points))
            refuseDownload();
    }

    // Some fonts have small trees whose root links only to itself. Their entries are meant as a chain.
    void repairSelfLinkedTree() {
        if (m_entries.size() < 2 || m_entries.size() > 3 || !m_entries[0].forwards ||
            m_entries[0].firstLink != m_firstEntry || m_entries[0].secondLink != m_firstEntry)
            return;
        for (size_t i = 0; i + 1 < m_entries.size(); ++i) {
            // With the first entry at 44, three entries get the links 44 to 52 and 52 to 60. The
            // last one keeps its own links, which are never followed because the count is then
            // used up.
            m_entries[i].firstLink = uint16_t(m_firstEntry + (i + 1) * treeEntrySize);
            m_entries[i].secondLink = noLink;
        }
    }

    // The first link leads to the contours inside an entry's own, the second to its neighbour. The count of contours
    // ends every circle of links.
    void readTree(size_t link) {
        // With the first entry at 44, a link of 60 gives the index 2. A link below the first entry
        // would wrap around, but the next check refuses it.
        const size_t index = (link - m_firstEntry) / treeEntrySize;
        if (m_contoursLeft == 0 || link < m_firstEntry || index >= m_entries.size())
            refuseDownload();
        const TreeEntry& entry = m_entries[index];
        m_outline.contours.push_back(CContour(m_data, entry.points).getPoints(entry.forwards, m_originX));
        // The last contour's own links are ignored. A link that is still open in an entry further
        // up is followed, though, and then refused because no contours are left.
        if (--m_contoursLeft == 0)
            return;
        for (const uint16_t next : {entry.firstLink, entry.secondLink})
            if (next != noLink)
                readTree(next);
    }

    const CDownload m_data;
    const size_t m_firstEntry;
    // The constructor uses this as the number of entries, and readTree counts it down. It also
    // bounds the depth of the recursion.
    size_t m_contoursLeft;
    std::vector<TreeEntry> m_entries;
    double m_originX = 0;
    IntellifontOutline m_outline;
};

} // namespace

IntellifontOutline readIntellifontOutline(const CDownload& data) { return COutlineReader(data).read(); }

} // namespace DrunVexa::pcl5
