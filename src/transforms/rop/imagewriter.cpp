#include "transforms/rop/imagewriter.h"

#include "common/pdfobjects/pdfobject.h"
#include "dom/nodes/contentdetails.h"
#include "dom/paint/domcolorspace.h"
#include "dom/paint/dommaskedbrush.h"
#include "drunvexa/idrunvexa.h"

using namespace DIZ;

namespace DrunVexa {

CRopImageWriter::CRopImageWriter(IDrunVexa& root, const shared_ptr<IDOMColorSpace>& space, const CDOMIntRect& area,
                                 bool isMasked)
    : m_root(root), m_area(area), m_image(root, space, uint32_t(area.width), uint32_t(area.height), 8) {
    if (isMasked)
        m_mask.emplace(root, IDOMColorSpaceDeviceGray::create(&root), uint32_t(area.width), uint32_t(area.height), 1);
}

void CRopImageWriter::writeRow(const uint8_t* pixels, const uint8_t* mask) {
    m_image.writeRow(pixels);
    if (!m_mask)
        return;
    m_bits.assign(size_t(m_area.width + 7) / 8, 0xFF);
    for (size_t x = 0; x < size_t(m_area.width); ++x) {
        if (mask[x] == transparentPixel) {
            m_bits[x / 8] &= uint8_t(~(0x80 >> x % 8));
            m_hasTransparentPixel = true;
        }
    }
    m_mask->writeRow(m_bits.data());
}

shared_ptr<IDOMBrush> CRopImageWriter::finish(const Matrix& fromDevice) {
    const Rect viewport{double(m_area.x), double(m_area.y), double(m_area.width), double(m_area.height)};
    shared_ptr<IDOMBrush> brush = IDOMImageBrush::create(&m_root, m_image.finish(), emptyRect, viewport, fromDevice);
    if (m_hasTransparentPixel)
        brush = IDOMMaskedBrush::create(&m_root, m_mask->finish(), brush, emptyRect, viewport, fromDevice);
    return brush;
}

} // namespace DrunVexa
