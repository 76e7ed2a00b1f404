/*
 * Paints single-coloured tiles into a sparse grid of square pixel blocks and later hands the whole
 * area over as one masked image. Each accepted tile widens the common bounds and fills its pixels,
 * and a later tile overwrites an earlier one. Blocks come into being when a tile first touches
 * them, so gaps cost no memory until the rows are written out. Finishing walks the bounds row by
 * row, builds the node and leaves the mosaic empty for the next picture.
 */
#include "drunvexa/pclxlin/pxlmosaic.h"

#include "dom/geometry/domgeometry.h"
#include "dom/nodes/dompath.h"
#include "dom/paint/dombrush.h"
#include "dom/paint/domcolorspace.h"
#include "transforms/rop/imagewriter.h"

using namespace DIZ;

namespace DrunVexa {

namespace {

// Rounds towards minus infinity, so that blocks don't meet twice at 0.
constexpr int32_t divideDown(int32_t number, int32_t divisor) {
    // With a divisor of 64, -1 and -64 both give -1, and -65 gives -2.
    return number >= 0 ? number / divisor : -((divisor - 1 - number) / divisor);
}

} // namespace

CPxlMosaic::CBlock& CPxlMosaic::getBlock(int32_t column, int32_t row) {
    // The row fills the upper half of the key. The column goes in as unsigned, or a negative one
    // would set the row's bits too.
    std::unique_ptr<CBlock>& block = m_blocks[int64_t{row} << 32 | uint32_t(column)];
    if (!block) {
        block = std::make_unique<CBlock>();
        block->mask.fill(transparentPixel);
    }
    return *block;
}

bool CPxlMosaic::add(const CTile& tile) {
    constexpr int64_t mostPixels = 1 << 24, mostPixelsPerTile = 64, mostPixelsAtFirst = 1 << 20;
    const int32_t left = isEmpty() ? tile.left : std::min(m_left, tile.left);
    const int32_t top = isEmpty() ? tile.top : std::min(m_top, tile.top);
    const int32_t right = isEmpty() ? tile.right : std::max(m_right, tile.right);
    const int32_t bottom = isEmpty() ? tile.bottom : std::max(m_bottom, tile.bottom);
    const int64_t size = int64_t{right - left} * (bottom - top);
    // A first tile may span 1048576 pixels, such as 1024 by 1024. Later the bounds may grow with
    // the tiles and pixels taken so far, up to 16777216. The new tile itself isn't counted yet.
    if (size > std::min(mostPixels, mostPixelsAtFirst + mostPixelsPerTile * m_tileCount + 2 * m_coveredPixels))
        return false;
    m_left = left;
    m_top = top;
    m_right = right;
    m_bottom = bottom;
    ++m_tileCount;
    m_coveredPixels += int64_t{tile.right - tile.left} * (tile.bottom - tile.top);
    // One coloured tile is enough to make the whole picture RGB.
    m_isGray = m_isGray && tile.rgb[0] == tile.rgb[1] && tile.rgb[1] == tile.rgb[2];
    for (int32_t y = tile.top; y < tile.bottom; ++y) {
        const int32_t row = divideDown(y, blockSide);
        for (int32_t x = tile.left; x < tile.right;) {
            const int32_t column = divideDown(x, blockSide);
            // Each step stays within one block: a tile from 60 to 130 is filled as 60 to 64, 64 to
            // 128 and 128 to 130.
            const int32_t end = std::min((column + 1) * blockSide, tile.right);
            CBlock& block = getBlock(column, row);
            const auto pixel = size_t((y - row * blockSide) * blockSide + x - column * blockSide);
            std::fill_n(&block.pixels[pixel], end - x, tile.rgb);
            std::fill_n(&block.mask[pixel], end - x, opaquePixel);
            x = end;
        }
    }
    return true;
}

shared_ptr<IDOMPathNode> CPxlMosaic::finish(IDrunVexa& root, const Matrix& transform) {
    const CDOMIntRect area{m_left, m_top, m_right - m_left, m_bottom - m_top};
    const size_t channels = m_isGray ? 1 : 3;
    shared_ptr<IDOMColorSpace> space;
    if (m_isGray)
        space = IDOMColorSpaceDeviceGray::create(&root);
    else
        space = IDOMColorSpaceDeviceRGB::create(&root);
    CRopImageWriter writer(root, space, area, true);
    std::vector<uint8_t> pixels(size_t(area.width) * channels), mask(size_t(area.width));
    for (int32_t y = m_top; y < m_bottom; ++y) {
        const int32_t row = divideDown(y, blockSide);
        for (int32_t x = m_left; x < m_right;) {
            const int32_t column = divideDown(x, blockSide);
            const int32_t end = std::min((column + 1) * blockSide, m_right);
            const auto block = m_blocks.find(int64_t{row} << 32 | uint32_t(column));
            for (; x < end; ++x) {
                const size_t target = size_t(x - m_left);
                mask[target] = transparentPixel;
                if (block == m_blocks.end())
                    continue;
                const size_t source = size_t((y - row * blockSide) * blockSide + x - column * blockSide);
                mask[target] = block->second->mask[source];
                // In a gray picture the three components are equal, so the first one stands for
                // all.
                std::copy_n(block->second->pixels[source].begin(), channels, &pixels[target * channels]);
            }
        }
        writer.writeRow(pixels.data(), mask.data());
    }
    const Rect rectangle{double(area.x), double(area.y), double(area.width), double(area.height)};
    *this = {};
    // The blocks are already freed here, so the node is built from local values and the writer
    // alone.
    return IDOMPathNode::create(&root, IDOMPathGeometry::createFromRect(&root, rectangle), writer.finish(Matrix()),
                                transform);
}

} // namespace DrunVexa
