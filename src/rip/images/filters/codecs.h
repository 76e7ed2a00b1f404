// The codecs of this folder, for the registry of filters.
#pragma once

#include "rip/kernel/filter.h"

namespace rip {

filter_create ascii_hex_decode_create, ascii_hex_encode_create, ascii85_decode_create, ascii85_encode_create,
    run_length_decode_create, run_length_encode_create, null_encode_create; // asciifilters.cpp
filter_create lzw_decode_create, lzw_encode_create;                         // lzw.cpp
filter_create flate_decode_create, flate_encode_create;                     // flate.cpp
filter_create reusable_stream_create;                                       // reusablestream.cpp
filter_create ccitt_decode_create, ccitt_encode_create;                     // ccittdecode.cpp, ccittencode.cpp
filter_create dct_decode_create, dct_encode_create;                         // dctdecode.cpp, dctencode.cpp
filter_create jbig2_filter_create;                                          // jbig2decode.cpp
filter_create jpx_filter_create;                                            // jpxdecode.cpp
filter_create tiff_decode_create;                                           // tiffdecode.cpp

// Tells what DCTDecode would find in a whole JPEG file. It needs no engine instance. A file that can't be decoded at
// all counts as sound.
enum class jpeg_health : uint8_t { sound, wrong_in_parts, cut_short };
jpeg_health jpeg_examine(std::span<const uint8_t> file); // dctdecode.cpp

// Makes an independent copy of a ReusableStreamDecode file at the same position, in global VM when `global` is
// attr_global. Any other file is a typecheck.
ps_value reusable_stream_copy(rip_context* ctx, ps_object* file, uint32_t global);

} // namespace rip
