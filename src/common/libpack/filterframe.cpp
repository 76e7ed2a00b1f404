/*
 * Unpacks the rows of a source frame into 16-bit cells, packs cells into rows again, and moves a
 * filter past rows nobody wants. Both read calls of CRowReader take the frame's next row, so
 * calling one after the other yields two different rows.
 */
#include "common/libpack/filterframe.h"

namespace DIZ {

uint32_t samplesPerRow(uint32_t width, uint32_t channels) {
    // In 32 bits, 70000 * 70000 would wrap to 605032704 and pass the check below.
    uint64_t count = uint64_t(width) * channels;
    if (count > INT32_MAX)
        throwError(errInvalidImage, "Image is too wide");
    return uint32_t(count);
}

CRowReader::CRowReader(const shared_ptr<IImageFrame>& frame, uint8_t bits)
    : m_frame(frame), m_bytes(frame->getRowBytes()) {
    uint8_t own = frame->getBitsPerComponent();
    m_reader = IBitScaler::createSampleReader(own);
    if (bits && bits != own)
        m_scaler = IBitScaler::create(own, bits);
    // After this, readCells can rely on m_reader, and a null m_scaler means only that the depth
    // stays.
    if (!m_reader || (bits && bits != own && !m_scaler))
        throwError(errImageDecode, "Images of so many bits aren't supported");
}

uint8_t* CRowReader::readBytes() {
    m_frame->readScanLine(m_bytes.data(), m_bytes.length());
    return m_bytes.data();
}

uint16_t* CRowReader::readCells() {
    // Callers that read only bytes never pay for the cells.
    if (m_cells.empty())
        m_cells.resize(samplesPerRow(m_frame->getWidth(), m_frame->getNumChannels()));
    m_reader->setBuffer(readBytes());
    m_reader->readSamples(m_cells.data(), m_cells.size());
    if (m_scaler)
        m_scaler->scaleSamples(m_cells.data(), m_cells.data(), m_cells.size());
    return m_cells.data();
}

void packCells(const uint16_t* cells, uint32_t count, uint8_t bits, uint8_t* row) {
    CRCObjectSingle<IBitSampleWriter> writer(bits);
    writer.setBuffer(row);
    writer.writeSamples(cells, count);
}

CFilterFrame::CFilterFrame(const shared_ptr<IImageFrame>& source) : m_source(source) {
    m_info.width = source->getWidth();
    m_info.height = source->getHeight();
    m_info.bits = source->getBitsPerComponent();
    m_info.extraChannel = source->getExtraChannelType();
    m_info.xResolution = source->getXResolution();
    m_info.yResolution = source->getYResolution();
    m_info.space = source->getColorSpace();
}

void CFilterFrame::skipScanLines(uint32_t count) {
    checkRowsLeft(count, "Attempted to skip a scanline beyond the end of an image");
    skipRows(count);
    // Counted last, so skipRows still sees the old position, and if it throws, the position stays.
    m_nextRow += count;
}

} // namespace DIZ
