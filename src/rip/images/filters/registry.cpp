// The names of all filters.
#include "rip/images/filters/codecs.h"

namespace rip {

// Ties the names of filters to the functions that create them, and offers the table to the rest of
// the program as `filter_registry`. The short names at the end share the functions of the long
// ones, so that `Fl` and `FlateDecode` make the same filter; only decoders have them.
static constexpr filter_row all_filters[] = {
    {"ASCIIHexDecode"_n, ascii_hex_decode_create},
    {"ASCIIHexEncode"_n, ascii_hex_encode_create},
    {"ASCII85Decode"_n, ascii85_decode_create},
    {"ASCII85Encode"_n, ascii85_encode_create},
    {"RunLengthDecode"_n, run_length_decode_create},
    {"RunLengthEncode"_n, run_length_encode_create},
    {"LZWDecode"_n, lzw_decode_create},
    {"LZWEncode"_n, lzw_encode_create},
    {"FlateDecode"_n, flate_decode_create},
    {"FlateEncode"_n, flate_encode_create},
    {"SubFileDecode"_n, subfile_decode_create},
    {"NullEncode"_n, null_encode_create},
    {"PFBDecode"_n, pfb_decode_create},
    {"ReusableStreamDecode"_n, reusable_stream_create},
    {"CCITTFaxDecode"_n, ccitt_decode_create},
    {"CCITTFaxEncode"_n, ccitt_encode_create},
    {"DCTDecode"_n, dct_decode_create},
    {"DCTEncode"_n, dct_encode_create},
    {"JBIG2Decode"_n, jbig2_filter_create},
    {"JPXDecode"_n, jpx_filter_create},
    {"TIFFDecode"_n, tiff_decode_create},
    {"AHx"_n, ascii_hex_decode_create},
    {"A85"_n, ascii85_decode_create},
    {"LZW"_n, lzw_decode_create},
    {"Fl"_n, flate_decode_create},
    {"RL"_n, run_length_decode_create},
    {"CCF"_n, ccitt_decode_create},
    {"DCT"_n, dct_decode_create},
};

// The span takes its length from the table, so a new row needs no other change here.
const std::span<const filter_row> filter_registry = all_filters;

} // namespace rip
