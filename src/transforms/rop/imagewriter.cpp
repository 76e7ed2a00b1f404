/*
 * Stores rows of colours as an image of 8 bits a component, and their transparency as a mask of
 * one bit a pixel. Each row of the area must be passed once, from the top down, before finish
 * builds the brush. In a masked image, rows above the first opaque pixel are merely counted, and
 * are written once a colour for them is known.
 */
#include "transforms/rop/imagewriter.h"

#include "common/pdfobjects/pdfobject.h"
#include "dom/nodes/contentdetails.h"
#include "dom/paint/domcolorspace.h"
#include "dom/paint/dommaskedbrush.h"
#include "drunvexa/idrunvexa.h"

#include <algorithm>

using namespace DIZ;

namespace DrunVexa {

CRopImageWriter::CRopImageWriter(IDrunVexa& root, const shared_ptr<IDOMColorSpace>& space, const CDOMIntRect& area,
                                 bool isMasked)
    : m_root(root), m_area(area), m_numComponents(space->getNumComponents()),
      m_image(root, space, uint32_t(area.width), uint32_t(area.height), 8) {
    if (isMasked)
        m_mask.emplace(root, IDOMColorSpaceDeviceGray::create(&root), uint32_t(area.width), uint32_t(area.height), 1);
}

void CRopImageWriter::writeRow(const uint8_t* pixels, const uint8_t* mask) {
    if (!m_mask) {
        m_image.writeRow(pixels);
        return;
    }
    // Bits start as 1, for opaque, and the leftmost pixel has the highest bit. Pixel 10 clears
    // 0x20 in byte 1.
    m_bits.assign(size_t(m_area.width + 7) / 8, 0xFF);
    for (size_t x = 0; x < size_t(m_area.width); ++x) {
        if (mask[x] == transparentPixel) {
            m_bits[x / 8] &= uint8_t(~(0x80 >> x % 8));
            m_hasTransparentPixel = true;
        }
    }
    m_mask->writeRow(m_bits.data());
    writeColors(pixels, mask);
}

// Programs that show a written picture smaller mix its colours apart from its mask. So transparent pixels get the
// colour of an opaque neighbour: white would make fine dots fade.
void CRopImageWriter::writeColors(const uint8_t* pixels, const uint8_t* mask) {
    const size_t width = size_t(m_area.width), size = m_numComponents;
    const auto firstOpaque = size_t(std::find(mask, mask + width, opaquePixel) - mask);
    if (firstOpaque < width) {
        m_colors.assign(pixels, pixels + width * size);
        // From left to right, x - 1 already has its final colour, so one colour spreads over a
        // whole gap.
        for (size_t x = 0; x < width; ++x)
            if (mask[x] == transparentPixel)
                std::copy_n(&m_colors[(x < firstOpaque ? firstOpaque : x - 1) * size], size, &m_colors[x * size]);
    } else if (m_colors.empty()) {
        // No colour is known yet. A later row without opaque pixels skips this branch and repeats
        // the row above it.
        ++m_missingRows;
        return;
    }
    for (; m_missingRows > 0; --m_missingRows)
        m_image.writeRow(m_colors.data());
    m_image.writeRow(m_colors.data());
}

shared_ptr<IDOMBrush> CRopImageWriter::finish(const Matrix& fromDevice) {
    // If a masked image had no opaque pixel, m_colors is still empty. This makes it a row of zeros
    // for the rows held back.
    m_colors.resize(size_t(m_area.width) * m_numComponents);
    for (; m_missingRows > 0; --m_missingRows)
        m_image.writeRow(m_colors.data());
    const Rect viewport{double(m_area.x), double(m_area.y), double(m_area.width), double(m_area.height)};
    shared_ptr<IDOMBrush> brush = IDOMImageBrush::create(&m_root, m_image.finish(), emptyRect, viewport, fromDevice);
    if (m_hasTransparentPixel)
        brush = IDOMMaskedBrush::create(&m_root, m_mask->finish(), brush, emptyRect, viewport, fromDevice);
    return brush;
}

} // namespace DrunVexa
