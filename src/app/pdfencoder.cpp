/*
 * Gathers the rendered bands of one page into a picture and wraps it in a PDF page of the same
 * size. Without alpha, the deflated bands are joined to one zlib stream in the temporary store,
 * and its size decides at the end whether it is embedded as it is or unpacked to pixels again.
 * With alpha, the rows go to the pixel writer directly. The bands must arrive from top to bottom,
 * between begin and end.
 */
#include "app/pdfencoder.h"

#include "common/libpack/imagecodec.h"
#include "controller/streams/tempstore.h"
#include "dom/paint/domcolorspace.h"
#include "dom/resources/domimage.h"
#include "dom/nodes/dompage.h"
#include "dom/nodes/dompath.h"

using namespace DIZ;
using namespace DrunVexa;

namespace {

// A picture that deflates to less than this share of its size would gain little from JPEG.
constexpr double shareOfDrawings = 0.1;
constexpr int32_t pngPredictor = 15;

} // namespace

CPDFEncoder::CPDFEncoder(const shared_ptr<IDrunVexa>& root, const CPageImage& image) : CEncoder(root, image) {}
CPDFEncoder::~CPDFEncoder() = default;

uint64_t CPDFEncoder::getRowBytes() const {
    // Each component and alpha take one byte: 1,000 pixels of RGB with alpha make 4,000. The cast
    // keeps the product from overflowing 32 bits.
    return uint64_t(m_image.width) * (m_image.colorSpace->getNumComponents() + m_image.alpha);
}

// A PDF file keeps alpha apart from the colours, so rows that have it can't stay as they are.
CPackedRows CPDFEncoder::pack(const CPlanarRows& rows) const {
    return m_image.alpha ? packRowsPlainly(rows) : packRowsForPNG(rows);
}

void CPDFEncoder::beginPixels() {
    m_picture = IDOMRawImage::create(m_root.get(), m_pixels, m_image.colorSpace, m_image.width, m_image.height, 8,
                                     m_image.xres, m_image.yres, m_image.alpha ? eECAlpha : eECNone);
    // Raw pixels count in full, and replace the count of deflated bytes when a stream is unpacked.
    m_storedBytes = getRowBytes() * m_image.height;
}

void CPDFEncoder::begin() {
    if (m_image.alpha)
        return beginPixels();
    m_root->getTempStore()->createReaderAndWriter(m_deflatedReader, m_deflated);
    m_deflated->open();
    m_deflated->completeWriteOrThrow(CZlibJoiner::head, sizeof CZlibJoiner::head);
}

void CPDFEncoder::writeBand(CPackedRows& band) {
    if (m_image.alpha) {
        for (uint32_t row = 0; row < band.rows; ++row)
            m_pixels->writeScanLine(&band.bytes[row * getRowBytes()], getRowBytes());
        return;
    }
    m_joiner.add(band);
    m_deflated->completeWriteOrThrow(band.bytes.data(), int32_t(band.bytes.size()));
    m_storedBytes += band.bytes.size();
}

void CPDFEncoder::endDeflated() {
    // The tail depends on what the joiner took from the bands, so it can only follow the last one.
    const std::vector<uint8_t> tail = m_joiner.getTail();
    m_deflated->completeWriteOrThrow(tail.data(), int32_t(tail.size()));
    std::exchange(m_deflated, nullptr)->close();

    const shared_ptr<IDOMPDFImage::FlateLZWParams> params(new CRCObjectSingle<IDOMPDFImage::FlateLZWParams>);
    params->predictor = pngPredictor;
    params->colors = int32_t(m_image.colorSpace->getNumComponents());
    params->columns = int32_t(m_image.width);
    IDOMPDFImage::FilterKinds filters;
    filters.push_back(eImageFlate);
    IDOMPDFImage::DecodeParams allParams;
    allParams.push_back(params);
    const shared_ptr<IInputStream> data = std::exchange(m_deflatedReader, nullptr);
    // An RGB picture of 1,000 by 1,000 pixels has 3,000,000 bytes, so its stream is embedded if
    // the bands deflated to fewer than 300,000.
    if (double(m_storedBytes) < shareOfDrawings * double(getRowBytes()) * m_image.height) {
        m_picture = IDOMPDFImage::create(m_root.get(), data, filters, allParams, m_image.colorSpace,
                                         int32_t(m_image.width), int32_t(m_image.height), 8);
        return;
    }
    // Undoes both the deflating and the row filters, so that each read gives one plain row.
    const shared_ptr<IInputStream> rows =
        IInputStream::createPredictor(m_root.get(), IInputStream::createFlateDecoder(m_root.get(), data, false),
                                      pngPredictor, uint8_t(params->colors), 8, params->columns);
    beginPixels();
    std::vector<uint8_t> row(getRowBytes());
    rows->open();
    for (uint32_t y = 0; y < m_image.height; ++y) {
        rows->completeReadOrThrow(row.data(), int32_t(row.size()));
        m_pixels->writeScanLine(row.data(), row.size());
    }
}

void CPDFEncoder::end() {
    if (m_deflated)
        endDeflated();
    // The pixel writer exists with alpha or after unpacking, and is null when the stream was
    // embedded.
    if (m_pixels)
        std::exchange(m_pixels, nullptr)->flush();
    // Page units are 1/96 inch: 2,400 pixels at 300 dpi make 768.
    const Rect area{0, 0, m_image.width / m_image.xres * 96, m_image.height / m_image.yres * 96};
    const shared_ptr<IDOMFixedPage> content = IDOMFixedPage::create(m_root.get(), area.width, area.height);
    content->appendChild(IDOMPathNode::createImageRectangle(m_root.get(), m_picture, area));
    m_page = IPage::create(m_root);
    m_page->setContent(content);
}
