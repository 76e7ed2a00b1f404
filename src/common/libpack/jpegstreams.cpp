#include "common/libpack/jpegstreams.h"

#include <jerror.h>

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

} // namespace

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
    case JWRN_EXTRANEOUS_DATA: // Some encoders fill up the end of a file, but not what precedes a restart.
        isDamaged |= isRestartMarker(jpeg->err->msg_parm.i[1]) || !isFillerBehind(decoder, jpeg->err->msg_parm.i[0]);
        break;
    default:
        break;
    }
}

} // namespace DIZ
