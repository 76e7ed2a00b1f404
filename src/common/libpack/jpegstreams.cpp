#include "common/libpack/jpegstreams.h"

#include <cstdlib>
#include <jerror.h>
#include <new>

extern "C" {
#include <jpegint.h>
}

namespace DIZ {

namespace {

bool isRestartMarker(int marker) { return marker >= JPEG_RST0 && marker < JPEG_RST0 + 8; }

// Tells whether the bytes that the library has just passed over, as far as they are still here, are all the same. Data
// that is damaged often ends too early or too late, as its codes have lost their step.
bool isFillerBehind(const jpeg_decompress_struct& decoder, int count) {
    const auto& source = static_cast<const JPEGSource&>(*decoder.src);
    const JOCTET* const end = source.next_input_byte;
    const JOCTET* const first = end - std::min<ptrdiff_t>(count, end - source.buffer);
    return std::all_of(first, end, [first](JOCTET byte) { return byte == *first; });
}

// Stands in front of the library's own module that makes samples of coefficients.
struct CheckedTransform : jpeg_inverse_dct {
    const jpeg_inverse_dct* library;
};

// The first coefficient is eight times the mean of the block's samples, which have 8 bits. Damage shifts it for the
// rest of the scan, and often beyond that range. Encoders may round a little out of it.
bool isBeyondRange(JCOEF first, const JQUANT_TBL& table) {
    constexpr int most = 8 * 128, rounding = 32;
    const int step = table.quantval[0];
    return std::abs(first) * step > most + rounding + step;
}

void transformBlock(j_decompress_ptr jpeg, jpeg_component_info* component, JCOEFPTR block, JSAMPARRAY rows,
                    JDIMENSION column) {
    // A component without a scan has no table.
    if (component->quant_table && isBeyondRange(block[0], *component->quant_table))
        *static_cast<bool*>(jpeg->client_data) = true;
    const auto& checked = static_cast<const CheckedTransform&>(*jpeg->idct);
    checked.library->inverse_DCT[component->component_index](jpeg, component, block, rows, column);
}

} // namespace

void checkBlocks(jpeg_decompress_struct& jpeg) {
    void* const room =
        jpeg.mem->alloc_small(reinterpret_cast<j_common_ptr>(&jpeg), JPOOL_IMAGE, sizeof(CheckedTransform));
    auto* const checked = new (room) CheckedTransform{*jpeg.idct, jpeg.idct};
    std::ranges::fill(checked->inverse_DCT, transformBlock);
    jpeg.idct = checked;
}

void jpegWarning(j_common_ptr jpeg, int level) {
    if (level >= 0)
        return;
    const auto& decoder = *reinterpret_cast<j_decompress_ptr>(jpeg);
    bool& isDamaged = *static_cast<bool*>(jpeg->client_data);
    switch (jpeg->err->msg_code) {
    case JWRN_HIT_MARKER:
        if (decoder.unread_marker == JPEG_EOI) {
            const bool isLastRow = decoder.input_iMCU_row + 1 >= decoder.total_iMCU_rows;
            if (isLastRow && !static_cast<const JPEGSource&>(*decoder.src).isCutShort)
                return;
            if (!isLastRow && !decoder.progressive_mode)
                throwError(errImageDecode, "The image ends too early");
        }
        isDamaged = true;
        break;
    case JWRN_HUFF_BAD_CODE:
    case JWRN_ARITH_BAD_CODE:
    case JWRN_MUST_RESYNC:
        isDamaged = true;
        break;
    case JWRN_EXTRANEOUS_DATA: {
        // Some encoders fill up the end of a file, but not what precedes a restart. Others leave out the end marker,
        // and may write a line break. Where both are the case, the file was cut off and then filled up: the filler's
        // codes make an area of one colour.
        constexpr int usualFillers = 8;
        const int count = jpeg->err->msg_parm.i[0];
        isDamaged |= isRestartMarker(jpeg->err->msg_parm.i[1]) || !isFillerBehind(decoder, count) ||
                     (count > usualFillers && static_cast<const JPEGSource&>(*decoder.src).isCutShort);
        break;
    }
    default:
        break;
    }
}

} // namespace DIZ
