#include "common/libpack/interlacedpng.h"

#include "common/libpack/imageframe.h"
#include "controller/losses.h"

#include <algorithm>
#include <string_view>
#include <utility>

namespace DIZ {

namespace {

void pngRead(png_structp png, png_bytep data, size_t length) {
    if (!static_cast<IInputStream*>(png_get_io_ptr(png))->completeRead(data, int32_t(length)))
        png_error(png, "The file ends too early");
}

// Puts the pixels of a pass in their places, each as wide as given.
template<size_t pixelBytes> void spread(const uint8_t* from, uint8_t* row, size_t end, size_t step, size_t width) {
    for (size_t x = 0; x < end; x += step, from += pixelBytes)
        for (size_t i = x; i < std::min(x + width, end); ++i)
            std::copy_n(from, pixelBytes, row + i * pixelBytes);
}

} // namespace

void PNGReadState::readInfo(IInputStream& stream) {
    if (!info)
        throwError(errOutOfMemory);
    // Some writers state wrong checksums, so the data are used all the same. Those of ancillary chunks aren't compared,
    // since libpng would then drop the chunks.
    png_set_crc_action(png, PNG_CRC_WARN_USE, PNG_CRC_QUIET_USE);
    png_set_read_fn(png, &stream, pngRead);
    // What libpng can't read whole is lost, so a file that ends too early costs no more than a piece.
    png_set_compression_buffer_size(png, 256);
    png_set_option(png, PNG_SKIP_sRGB_CHECK_PROFILE, PNG_OPTION_ON);
    png_read_info(png, info);
}

void PNGReadState::expandToBytes() {
    png_set_strip_16(png);
    png_set_expand(png);
}

void PNGReadState::noteChecksum(png_structp png, png_const_charp warning) {
    if (std::string_view(warning).ends_with("CRC error"))
        static_cast<PNGReadState*>(png_get_error_ptr(png))->hasWrongChecksum = true;
}

void PNGReadState::tellChecksum() {
    if (std::exchange(hasWrongChecksum, false))
        reportLoss({"A PNG image has a wrong checksum; parts of it may be damaged", nullptr});
}

void reportCoarsePNG() { reportLoss({"A PNG image is damaged; parts of it are wrong", nullptr}); }

// Only files of large pictures come here, and a small one can claim any size. What was merely cut short has more than a
// quarter of its pixels, as a rule. The rest would have to be filled in.
void CInterlacedPNG::refuseIf(bool lacksMost) const {
    constexpr uint64_t mostFilledIn = 1 << 29;
    if (lacksMost && uint64_t(m_width) * m_height * m_pixelBytes > mostFilledIn)
        throwError(errImageDecode, "The image is too large");
}

std::unique_ptr<CInterlacedPNG> CInterlacedPNG::open(IEDLClassFactory* factory,
                                                     const shared_ptr<IInputStream>& stream) {
    constexpr uint64_t mostDeflated = 1032; // bytes in one
    std::unique_ptr<CInterlacedPNG> rows(new CInterlacedPNG);
    for (int number = 0; number < PNG_INTERLACE_ADAM7_PASSES && !rows->m_damage; ++number) {
        auto pass = std::make_unique<CPass>();
        pass->stream = cloneInputStream(stream, factory);
        if (!pass->stream || !pass->stream->tryOpen())
            return nullptr;
        rows->start(*pass, number);
        rows->m_passes.push_back(std::move(pass));
        if (number == 0) // Looking at the length alone spares the decoding of what is hopeless.
            rows->refuseIf(!isLongerThan(factory, stream, rows->m_fileBytes / mostDeflated / 4));
    }
    constexpr size_t passesOfQuarter = 5;
    rows->refuseIf(rows->m_damage && rows->m_passes.size() <= passesOfQuarter);
    return rows;
}

template<class Read> void CInterlacedPNG::attemptRead(CPass& pass, Read&& read) {
    try {
        read();
    } catch (const IEDLError& error) {
        if (error.getErrorCode() != errCorruptPNG)
            throw;
        pass.isDamaged = true;
        if (!m_damage)
            m_damage = std::current_exception();
    }
}

void CInterlacedPNG::start(CPass& pass, int number) {
    png_structp png = pass.state.png;
    pass.state.readInfo(*pass.stream);
    const size_t fileRowBytes = png_get_rowbytes(png, pass.state.info);
    pass.state.expandToBytes();
    png_read_update_info(png, pass.state.info);
    m_width = png_get_image_width(png, pass.state.info);
    m_height = png_get_image_height(png, pass.state.info);
    m_fileBytes = uint64_t(fileRowBytes) * m_height;
    const size_t rowBytes = png_get_rowbytes(png, pass.state.info);
    m_pixelBytes = rowBytes / m_width;
    pass.row.resize(rowBytes);
    attemptRead(pass, [&] {
        for (int before = 0; before < number; ++before)
            for (uint32_t row = 0; PNG_PASS_COLS(m_width, before) && row < PNG_PASS_ROWS(m_height, before); ++row)
                png_read_row(png, nullptr, nullptr);
    });
}

void CInterlacedPNG::readRow(uint8_t* row) {
    for (size_t number = 0; number < m_passes.size(); ++number) {
        CPass& pass = *m_passes[number];
        if (!pass.isDamaged && PNG_ROW_IN_INTERLACE_PASS(m_y, number) && PNG_PASS_COLS(m_width, number))
            attemptRead(pass, [&] {
                png_read_row(pass.state.png, pass.row.data(), nullptr);
                pass.rowY = m_y;
            });
        pass.state.tellChecksum();
    }
    // Each pixel of a pass stands for a block until the later passes refine it.
    static constexpr uint32_t blockWidths[] = {8, 4, 4, 2, 2, 1, 1}, blockHeights[] = {8, 8, 4, 4, 2, 2, 1};
    if (m_damage && m_y >= m_passes.front()->rowY + blockHeights[0])
        std::rethrow_exception(m_damage);
    if (m_damage && !std::exchange(m_isTold, true))
        reportCoarsePNG();
    for (size_t number = 0; number < m_passes.size(); ++number) {
        const CPass& pass = *m_passes[number];
        if (pass.rowY < 0 || m_y >= pass.rowY + (m_damage ? blockHeights[number] : 1))
            continue;
        const uint32_t first = PNG_PASS_START_COL(number), step = 1u << PNG_PASS_COL_SHIFT(number);
        static constexpr decltype(&spread<1>) spreaders[] = {spread<1>, spread<2>, spread<3>, spread<4>};
        if (first < m_width)
            spreaders[m_pixelBytes - 1](pass.row.data(), row + first * m_pixelBytes, m_width - first, step,
                                        m_damage ? blockWidths[number] : 1);
    }
    ++m_y;
}

} // namespace DIZ
