#include "dom/paint/meshrefinement.h"

#include "dom/paint/componentrange.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <functional>
#include <numeric>
#include <span>
#include <vector>

namespace DIZ {

namespace {

using Data = IDOMShadingPatternType4567Brush::Data;
using CMeshEntry = IDOMShadingPatternType4567Brush::CMeshEntry;
using MeshEntries = IDOMShadingPatternType4567Brush::MeshEntries;
using Color = CEDLVector<float>;

// A triangle uses three of the points and colours. A patch has its points in the order of the data: around the edge,
// then inside.
struct Part {
    std::array<Point, 16> points;
    std::array<Color, 4> colors;
};

// ----- reading

// A mesh may have millions of parts, so they are made one at a time.
using Visit = std::function<void(const Part&)>;

void setCorner(Part& triangle, size_t corner, const CMeshEntry& vertex) {
    triangle.points[corner] = vertex.points[0];
    triangle.colors[corner] = vertex.colors[0];
}

void readFreeTriangles(const MeshEntries& vertices, const Visit& visit) {
    Part current;
    size_t known = 0;
    for (const CMeshEntry& vertex : vertices) {
        if (known < 3 || vertex.flag == 0) {
            known = known % 3 + 1;
            setCorner(current, known - 1, vertex);
            if (known < 3)
                continue;
        } else {
            // A side of the triangle before stays.
            const size_t replaced = vertex.flag == 1 ? 0 : 1;
            if (replaced == 0) {
                current.points[0] = current.points[1];
                current.colors[0] = current.colors[1];
            }
            current.points[1] = current.points[2];
            current.colors[1] = current.colors[2];
            setCorner(current, 2, vertex);
        }
        visit(current);
    }
}

void readLattice(const MeshEntries& vertices, size_t perRow, const Visit& visit) {
    Part triangle;
    for (size_t i = perRow; i < vertices.size(); ++i) {
        if (i % perRow == 0)
            continue;
        const size_t left = i - 1, above = i - perRow;
        for (const std::array<size_t, 3>& corners : {std::array{above - 1, left, above}, std::array{left, above, i}}) {
            for (size_t corner = 0; corner < 3; ++corner)
                setCorner(triangle, corner, vertices[uint32_t(corners[corner])]);
            visit(triangle);
        }
    }
}

// The cells of a patch's 4 by 4 points, in the order of the data.
constexpr uint8_t cells[16][2] = {{0, 0}, {0, 1}, {0, 2}, {0, 3}, {1, 3}, {2, 3}, {3, 3}, {3, 2},
                                  {3, 1}, {3, 0}, {2, 0}, {1, 0}, {1, 1}, {1, 2}, {2, 2}, {2, 1}};
using Grid = std::array<std::array<Point, 4>, 4>;

// Adds the inner points with which the surface follows its edges alone.
void addInnerPoints(std::array<Point, 16>& points) {
    Grid grid;
    for (size_t i = 0; i < 12; ++i)
        grid[cells[i][0]][cells[i][1]] = points[i];
    for (size_t i = 12; i < 16; ++i) {
        const size_t u = cells[i][0], v = cells[i][1];
        const size_t nearU = u == 1 ? 0 : 3, nearV = v == 1 ? 0 : 3, farU = 3 - nearU, farV = 3 - nearV;
        const auto mix = [&](double Point::*axis) {
            return (-4 * grid[nearU][nearV].*axis + 6 * (grid[nearU][v].*axis + grid[u][nearV].*axis) -
                    2 * (grid[nearU][farV].*axis + grid[farU][nearV].*axis) +
                    3 * (grid[farU][v].*axis + grid[u][farV].*axis) - grid[farU][farV].*axis) /
                   9;
        };
        points[i] = {mix(&Point::x), mix(&Point::y)};
    }
}

void readPatches(const MeshEntries& entries, bool hasInnerPoints, const Visit& visit) {
    Part patch;
    for (const CMeshEntry& entry : entries) {
        size_t points = 0, colors = 0;
        if (entry.flag && patch.colors[0].empty())
            continue; // Damaged data may begin with a further patch.
        // A further patch begins with a side of the one before.
        if (entry.flag) {
            const Part last = patch;
            for (; points < 4; ++points)
                patch.points[points] = last.points[(3 * entry.flag + points) % 12];
            for (; colors < 2; ++colors)
                patch.colors[colors] = last.colors[(entry.flag + colors) % 4];
        }
        std::copy_n(entry.points.begin(), std::min<size_t>(entry.points.size(), 16 - points), &patch.points[points]);
        std::copy_n(entry.colors.begin(), std::min<size_t>(entry.colors.size(), 4 - colors), &patch.colors[colors]);
        if (!hasInnerPoints)
            addInnerPoints(patch.points);
        visit(patch);
    }
}

void readParts(const Data& data, const MeshEntries& entries, const Visit& visit) {
    if (data.shadingType > 5)
        readPatches(entries, data.shadingType == 7, visit);
    else if (data.shadingType == 4)
        readFreeTriangles(entries, visit);
    else if (data.verticesPerRow >= 2)
        readLattice(entries, size_t(data.verticesPerRow), visit);
}

// ----- measuring

// Returns into how many pieces the sides of a part have to be split.
class Measure {
public:
    // The tolerance is the difference that may stay, of a range of 1.
    Measure(size_t corners, float tolerance, const IDOMColorSpace& target, const ConvertColorValues& convert)
        : m_corners(corners), m_tolerance(tolerance), m_convert(convert) {
        for (uint32_t i = 0; i < target.getNumComponents(); ++i) {
            const auto [min, max] = componentRangeOf(target, i);
            m_spans.push_back(max - min);
        }
    }

    uint8_t operator()(const Part& part) {
        constexpr float alike = 1.0F / 32;
        constexpr float most = 16;
        const std::span<const Color> corners(part.colors.data(), m_corners);
        const size_t inputs = corners[0].size(), outputs = m_spans.size();
        bool differs = false;
        for (const Color& color : corners)
            for (uint32_t i = 0; i < inputs; ++i)
                differs |= std::abs(color[i] - corners[0][i]) > alike;
        if (!differs)
            return 1;

        // After the corners come places on the sides, and the middle of the whole.
        const size_t count = m_corners * (1 + std::size(shares)) + 1;
        m_colors.assign(count * inputs, 0);
        m_converted.resize(count * outputs);
        for (size_t i = 0; i < m_corners; ++i)
            std::ranges::copy(corners[i], &m_colors[i * inputs]);
        addPlacesBetween(m_colors, inputs);
        m_convert(uint32_t(count), m_colors.data(), m_converted.data());
        std::vector<float> straight(m_converted.begin(), m_converted.begin() + ptrdiff_t(m_corners * outputs));
        straight.resize(count * outputs);
        addPlacesBetween(straight, outputs);
        float error = 0;
        for (size_t i = m_corners * outputs; i < straight.size(); ++i)
            error = std::max(error, std::abs(straight[i] - m_converted[i]) / m_spans[i % outputs]);
        return uint8_t(std::clamp(std::ceil(std::sqrt(error / m_tolerance)), 1.0F, most));
    }

private:
    static constexpr float shares[] = {0.25F, 0.5F, 0.75F};

    void addPlacesBetween(std::vector<float>& colors, size_t components) const {
        for (size_t k = 0; k < components; ++k) {
            size_t to = m_corners * components + k;
            float sum = 0;
            for (size_t i = 0; i < m_corners; ++i) {
                const float here = colors[i * components + k], next = colors[(i + 1) % m_corners * components + k];
                for (const float share : shares) {
                    colors[to] = std::lerp(here, next, share);
                    to += components;
                }
                sum += here;
            }
            colors[to] = sum / float(m_corners);
        }
    }

    size_t m_corners;
    float m_tolerance;
    const ConvertColorValues& m_convert;
    std::vector<float> m_spans, m_colors, m_converted;
};

// ----- splitting

Color blend(std::span<const Color> colors, std::initializer_list<double> weights) {
    Color result(colors[0].size());
    for (uint32_t k = 0; k < result.size(); ++k) {
        double sum = 0;
        for (size_t i = 0; i < weights.size(); ++i)
            sum += weights.begin()[i] * colors[i][k];
        result[k] = float(sum);
    }
    return result;
}

// Each row of small triangles is a strip, in which every vertex makes a triangle with the two before.
void splitTriangle(const Part& triangle, uint32_t pieces, MeshEntries& entries) {
    const auto add = [&](uint32_t i, uint32_t j, uint8_t flag) {
        const double b = double(i) / pieces, c = double(j) / pieces, a = 1 - b - c;
        const auto& p = triangle.points;
        CMeshEntry& vertex = entries.emplace_back();
        vertex.flag = flag;
        vertex.points.push_back({a * p[0].x + b * p[1].x + c * p[2].x, a * p[0].y + b * p[1].y + c * p[2].y});
        vertex.colors.push_back(blend(triangle.colors, {a, b, c}));
    };
    for (uint32_t row = 0; row < pieces; ++row) {
        for (uint32_t i = 0; i < pieces - row; ++i) {
            add(i, row, i > 1);
            add(i, row + 1, i > 0);
        }
        add(pieces - row, row, pieces - row > 1);
    }
}

// The weights of a cubic curve's points in those of its piece between two parameters.
std::array<std::array<double, 4>, 4> weightsOfPiece(double from, double to) {
    std::array<std::array<double, 4>, 4> weights;
    for (size_t i = 0; i < 4; ++i) {
        const double r = i > 0 ? to : from, s = i > 1 ? to : from, t = i > 2 ? to : from;
        weights[i] = {(1 - r) * (1 - s) * (1 - t),
                      r * (1 - s) * (1 - t) + s * (1 - r) * (1 - t) + t * (1 - r) * (1 - s),
                      r * s * (1 - t) + r * t * (1 - s) + s * t * (1 - r), r * s * t};
    }
    return weights;
}

void splitPatch(const Part& patch, uint32_t pieces, MeshEntries& entries) {
    Grid grid;
    for (size_t i = 0; i < 16; ++i)
        grid[cells[i][0]][cells[i][1]] = patch.points[i];
    // Where a patch folds over itself, larger parameters lie above, and the second counts first.
    for (uint32_t row = 0; row < pieces; ++row)
        for (uint32_t column = 0; column < pieces; ++column) {
            const double us[] = {double(column) / pieces, double(column + 1) / pieces};
            const double vs[] = {double(row) / pieces, double(row + 1) / pieces};
            const auto alongU = weightsOfPiece(us[0], us[1]), alongV = weightsOfPiece(vs[0], vs[1]);
            CMeshEntry& entry = entries.emplace_back();
            for (const auto& [cellU, cellV] : cells) {
                Point point;
                for (size_t i = 0; i < 4; ++i)
                    for (size_t j = 0; j < 4; ++j) {
                        point.x += alongU[cellU][i] * alongV[cellV][j] * grid[i][j].x;
                        point.y += alongU[cellU][i] * alongV[cellV][j] * grid[i][j].y;
                    }
                entry.points.push_back(point);
            }
            for (const auto& [u, v] : {std::pair{us[0], vs[0]}, {us[0], vs[1]}, {us[1], vs[1]}, {us[1], vs[0]}})
                entry.colors.push_back(blend(patch.colors, {(1 - u) * (1 - v), (1 - u) * v, u * v, u * (1 - v)}));
        }
}

constexpr size_t mostParts = 1 << 17;

void limitPieces(std::vector<uint8_t>& pieces) {
    const auto countParts = [&pieces] {
        return std::accumulate(pieces.begin(), pieces.end(), uint64_t{0},
                               [](uint64_t sum, uint64_t count) { return sum + count * count; });
    };
    while (countParts() > mostParts) {
        const uint8_t limit = std::ranges::max(pieces) - 1;
        for (uint8_t& count : pieces)
            count = std::min(count, limit);
    }
}

// Returns false when all colours between the corners are right, or the mesh has no room for more parts.
bool splitParts(Data& data, MeshEntries& entries, float tolerance, const IDOMColorSpace& target,
                const ConvertColorValues& convert) {
    // A mesh of very many parts has small ones, where the colours in between hardly show.
    size_t parts = 0;
    readParts(data, entries, [&](const Part&) { ++parts; });
    if (parts >= mostParts)
        return false;
    const bool curved = data.shadingType > 5;
    Measure measure(curved ? 4 : 3, tolerance, target, convert);
    std::vector<uint8_t> pieces;
    readParts(data, entries, [&](const Part& part) { pieces.push_back(measure(part)); });
    limitPieces(pieces);
    if (std::ranges::all_of(pieces, [](uint8_t count) { return count == 1; }))
        return false;

    MeshEntries refined;
    readParts(data, entries, [&, i = size_t{0}](const Part& part) mutable {
        (curved ? splitPatch : splitTriangle)(part, pieces[i++], refined);
    });
    entries = std::move(refined);
    data.shadingType = curved ? 7 : 4;
    return true;
}

} // namespace

void refineMesh(Data& data, MeshEntries& entries, const IDOMColorSpace& target, const ConvertColorValues& convert) {
    if (!splitParts(data, entries, 2.0F / 255, target, convert))
        return;
    // Where colours leave the gamut they turn sharply, and the pieces in which that shows are split again.
    constexpr int mostRounds = 3;
    for (int round = 0; round < mostRounds && splitParts(data, entries, 5.0F / 255, target, convert); ++round) {
    }
    data.bitsPerFlag = 8;
    // The new points lie between those that the data had, and inner points may lie beside them all.
    data.bitsPerCoordinate = std::max<uint8_t>(data.bitsPerCoordinate, 24);
    for (const CMeshEntry& entry : entries)
        for (const Point& point : entry.points) {
            data.decode[0] = std::min(data.decode[0], float(point.x));
            data.decode[1] = std::max(data.decode[1], float(point.x));
            data.decode[2] = std::min(data.decode[2], float(point.y));
            data.decode[3] = std::max(data.decode[3], float(point.y));
        }
}

} // namespace DIZ
