/*
 * Decodes the entropy-coded part of JPEG scans: bits are drawn from the byte source, turned into
 * symbols by Huffman tables and, for progressive scans, worked into a block's coefficients. A
 * table has to be built, from given counts and values or from the standard ones, before it decodes
 * anything. Short codes are looked up directly, longer ones are found by comparing with a limit
 * for each length. The bit reader, the predictor and the end-of-band run belong to the caller and
 * carry state from one block to the next.
 */
#include "rip/images/filters/jpeghuffman.h"

#include <algorithm>
#include <iterator>

namespace rip {

// Tops up a copy of the reader until it holds at least 57 bits, the next one to be read being the
// highest of word. That exceeds the 31 bits of a 16-bit code with 15 value bits. When the source
// gives no more, zeros are added and counted in invented, so decoding can go on and the count
// tells how many bits were not data.
jpeg_bits jpeg_bits::filled(jpeg_bits bits) {
    std::span<const uint8_t>& source = bits.source;
    while (bits.count <= 56) {
        uint8_t byte = 0;
        // A lone 0xff at the end stays in the source, since only the byte after it tells whether
        // it is data or begins a marker.
        if (bits.at_marker || source.empty() || (source[0] == 0xff && source.size() < 2)) {
            bits.invented += 8;
        } else if (source[0] != 0xff) {
            byte = source[0];
            source = source.subspan(1);
        } else if (source[1] == 0) {
            // Data bytes of 0xff are followed by a stuffed zero, which is dropped here.
            byte = 0xff;
            source = source.subspan(2);
        } else {
            // The marker isn't consumed. From here on the flag makes each further byte a zero.
            bits.at_marker = true;
            bits.invented += 8;
        }
        bits.word |= uint64_t{byte} << (56 - bits.count);
        bits.count += 8;
    }
    return bits;
}

// Gives out codes in canonical order, by rising length and in the order of values. counts must
// have 16 elements, one for each length.
void jpeg_huffman_table::build(std::span<const uint8_t> counts, std::span<const uint8_t> values) {
    *this = {};
    defined = true;
    std::copy_n(values.begin(), std::min<size_t>(values.size(), 256), symbols);
    uint32_t code = 0; // on top of 16 bits
    int32_t place = 0;
    for (int length = 1; length <= 16; ++length) {
        const uint32_t step = 1u << (16 - length);
        // Within a length, codes and places rise together, so one difference serves them all. With
        // counts 0, 1, 5, 1, the first code of length 4 is 14 and its place 6, so the offset is
        // -8. The loop below stops when the 16-bit code space is used up.
        offset[length] = place - static_cast<int32_t>(code / step);
        for (int i = 0; i < counts[static_cast<size_t>(length - 1)] && code < 65536; ++i, ++place, code += step) {
            // Every index that begins with this code gets the same entry, whatever bits follow.
            if (length <= quick_bits)
                std::fill_n(quick + (code >> (16 - quick_bits)), 1 << (quick_bits - length),
                            entry{static_cast<uint8_t>(length), symbols[place]});
            if (symbols[place] == 0 && zero.length == 0)
                zero = {code / step, length};
        }
        limit[length] = code;
    }
    // This ends the search in find_long at length 17 for bits that match no code.
    limit[17] = UINT32_MAX;
    for (uint32_t i = 0; i < std::size(quick); ++i) {
        const int size = quick[i].symbol & 15, length = quick[i].length + size;
        // Only a code that fits into the index together with its value bits can be decoded in one
        // step.
        if (size == 0 || quick[i].length == 0 || length > quick_bits)
            continue;
        // The shift drops the bits after the value, the mask those of the code before it.
        const uint32_t value = i >> (quick_bits - length) & ((1u << size) - 1);
        coefficients[i] = {static_cast<int16_t>(jpeg_value(value, size)), static_cast<uint8_t>(quick[i].symbol >> 4),
                           static_cast<uint8_t>(length)};
    }
}

// Takes the next 16 bits and expects that no code of up to quick_bits matches them, as the search
// begins above that length. A symbol of -1 means that there is none.
jpeg_huffman_table::long_code jpeg_huffman_table::find_long(uint32_t code) const {
    int length = quick_bits + 1;
    while (code >= limit[length])
        ++length;
    if (length > 16)
        return {0, -1};
    const int32_t place = offset[length] + static_cast<int32_t>(code >> (16 - length));
    return {length, place >= 0 && place < 256 ? symbols[place] : -1};
}

void jpeg_huffman_table::use_standard(bool chrominance, bool ac) {
    static constexpr uint8_t dc_counts[2][16] = {{0, 1, 5, 1, 1, 1, 1, 1, 1, 0, 0, 0, 0, 0, 0, 0},
                                                 {0, 3, 1, 1, 1, 1, 1, 1, 1, 1, 1, 0, 0, 0, 0, 0}};
    static constexpr uint8_t dc_values[] = {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11};
    static constexpr uint8_t ac_counts[2][16] = {{0, 2, 1, 3, 3, 2, 4, 3, 5, 5, 4, 4, 0, 0, 1, 0x7d},
                                                 {0, 2, 1, 2, 4, 4, 3, 4, 7, 5, 4, 4, 0, 1, 2, 0x77}};
    static constexpr uint8_t ac_values[2][162] = {
        {0x01, 0x02, 0x03, 0x00, 0x04, 0x11, 0x05, 0x12, 0x21, 0x31, 0x41, 0x06, 0x13, 0x51, 0x61, 0x07, 0x22, 0x71,
         0x14, 0x32, 0x81, 0x91, 0xa1, 0x08, 0x23, 0x42, 0xb1, 0xc1, 0x15, 0x52, 0xd1, 0xf0, 0x24, 0x33, 0x62, 0x72,
         0x82, 0x09, 0x0a, 0x16, 0x17, 0x18, 0x19, 0x1a, 0x25, 0x26, 0x27, 0x28, 0x29, 0x2a, 0x34, 0x35, 0x36, 0x37,
         0x38, 0x39, 0x3a, 0x43, 0x44, 0x45, 0x46, 0x47, 0x48, 0x49, 0x4a, 0x53, 0x54, 0x55, 0x56, 0x57, 0x58, 0x59,
         0x5a, 0x63, 0x64, 0x65, 0x66, 0x67, 0x68, 0x69, 0x6a, 0x73, 0x74, 0x75, 0x76, 0x77, 0x78, 0x79, 0x7a, 0x83,
         0x84, 0x85, 0x86, 0x87, 0x88, 0x89, 0x8a, 0x92, 0x93, 0x94, 0x95, 0x96, 0x97, 0x98, 0x99, 0x9a, 0xa2, 0xa3,
         0xa4, 0xa5, 0xa6, 0xa7, 0xa8, 0xa9, 0xaa, 0xb2, 0xb3, 0xb4, 0xb5, 0xb6, 0xb7, 0xb8, 0xb9, 0xba, 0xc2, 0xc3,
         0xc4, 0xc5, 0xc6, 0xc7, 0xc8, 0xc9, 0xca, 0xd2, 0xd3, 0xd4, 0xd5, 0xd6, 0xd7, 0xd8, 0xd9, 0xda, 0xe1, 0xe2,
         0xe3, 0xe4, 0xe5, 0xe6, 0xe7, 0xe8, 0xe9, 0xea, 0xf1, 0xf2, 0xf3, 0xf4, 0xf5, 0xf6, 0xf7, 0xf8, 0xf9, 0xfa},
        {0x00, 0x01, 0x02, 0x03, 0x11, 0x04, 0x05, 0x21, 0x31, 0x06, 0x12, 0x41, 0x51, 0x07, 0x61, 0x71, 0x13, 0x22,
         0x32, 0x81, 0x08, 0x14, 0x42, 0x91, 0xa1, 0xb1, 0xc1, 0x09, 0x23, 0x33, 0x52, 0xf0, 0x15, 0x62, 0x72, 0xd1,
         0x0a, 0x16, 0x24, 0x34, 0xe1, 0x25, 0xf1, 0x17, 0x18, 0x19, 0x1a, 0x26, 0x27, 0x28, 0x29, 0x2a, 0x35, 0x36,
         0x37, 0x38, 0x39, 0x3a, 0x43, 0x44, 0x45, 0x46, 0x47, 0x48, 0x49, 0x4a, 0x53, 0x54, 0x55, 0x56, 0x57, 0x58,
         0x59, 0x5a, 0x63, 0x64, 0x65, 0x66, 0x67, 0x68, 0x69, 0x6a, 0x73, 0x74, 0x75, 0x76, 0x77, 0x78, 0x79, 0x7a,
         0x82, 0x83, 0x84, 0x85, 0x86, 0x87, 0x88, 0x89, 0x8a, 0x92, 0x93, 0x94, 0x95, 0x96, 0x97, 0x98, 0x99, 0x9a,
         0xa2, 0xa3, 0xa4, 0xa5, 0xa6, 0xa7, 0xa8, 0xa9, 0xaa, 0xb2, 0xb3, 0xb4, 0xb5, 0xb6, 0xb7, 0xb8, 0xb9, 0xba,
         0xc2, 0xc3, 0xc4, 0xc5, 0xc6, 0xc7, 0xc8, 0xc9, 0xca, 0xd2, 0xd3, 0xd4, 0xd5, 0xd6, 0xd7, 0xd8, 0xd9, 0xda,
         0xe2, 0xe3, 0xe4, 0xe5, 0xe6, 0xe7, 0xe8, 0xe9, 0xea, 0xf2, 0xf3, 0xf4, 0xf5, 0xf6, 0xf7, 0xf8, 0xf9, 0xfa}};
    // A table that is already defined is kept, so this only fills gaps.
    if (defined)
        return;
    if (ac)
        build(ac_counts[chrominance], ac_values[chrominance]);
    else
        build(dc_counts[chrominance], dc_values);
}

namespace {

[[gnu::always_inline]] inline bool decode_progressive(jpeg_bits& bits, const jpeg_huffman_table& dc,
                                                      const jpeg_huffman_table& ac, const jpeg_spectrum& spectrum,
                                                      int& predictor, int& end_of_band_run, int16_t* block) {
    const int one = 1 << spectrum.low;
    bits.need();
    if (spectrum.first == 0) {
        // A refining scan of the first coefficient has no Huffman codes, just one plain bit for
        // each block.
        if (spectrum.high) {
            if (bits.take(1))
                block[0] = static_cast<int16_t>(block[0] | one);
            return true;
        }
        const int size = dc.decode(bits);
        if (size < 0 || size > 15)
            return false;
        // The stream holds differences. The predictor is kept unscaled for the next block, and
        // only the stored coefficient is scaled by one.
        if (size > 0)
            predictor = static_cast<int16_t>(predictor + jpeg_value(bits.take(size), size));
        block[0] = static_cast<int16_t>(predictor * one);
        return true;
    }
    if (!spectrum.high) {
        if (end_of_band_run > 0) {
            --end_of_band_run;
            return true;
        }
        for (int k = spectrum.first; k <= spectrum.last; ++k) {
            bits.need();
            const int symbol = ac.decode(bits);
            const int run = symbol >> 4, length = symbol & 15;
            if (symbol < 0)
                return false;
            if (length == 0 && run < 15) {
                // The run counts the blocks after this one. With run 2 and the extra bits 01 it
                // becomes 4, so five blocks end here, this one included.
                end_of_band_run = (1 << run) - 1 + static_cast<int>(bits.take(run));
                return true;
            }
            // For run 15 without a value, this and the loop's increment skip 16 coefficients.
            k += run;
            if (length == 0)
                continue;
            if (k > 63)
                return false;
            block[jpeg_natural_order[k]] = static_cast<int16_t>(jpeg_value(bits.take(length), length) * one);
        }
        return true;
    }
    // One more bit for the coefficients that are known, and new ones between them.
    const auto refine = [&](int16_t& value) {
        bits.need();
        // The bit is consumed in any case. If set, it moves the value away from zero: with one
        // being 2, 4 becomes 6 and -4 becomes -6.
        if (bits.take(1) && !(value & one))
            value = static_cast<int16_t>(value + (value > 0 ? one : -one));
    };
    int k = spectrum.first;
    if (end_of_band_run == 0) {
        for (; k <= spectrum.last; ++k) {
            bits.need();
            const int symbol = ac.decode(bits);
            int run = symbol >> 4;
            const int length = symbol & 15;
            int added = 0;
            // A coefficient that first appears in a refining scan can only be plus or minus one,
            // so its size is 1.
            if (symbol < 0 || length > 1)
                return false;
            // The sign comes before the correction bits of the coefficients passed on the way, so
            // it must be read first.
            if (length)
                added = bits.take(1) ? one : -one;
            else if (run < 15) {
                // Unlike in the first scan, this block is counted too, because the code below
                // still has to refine its rest and then takes one off.
                end_of_band_run = (1 << run) + static_cast<int>(bits.take(run));
                break;
            }
            // Only zero coefficients use up the run; the others are refined in passing. With run
            // 2, two zeros are passed and the third gets the new value. With run 15 and no value,
            // the sixteenth zero stays zero.
            for (; k <= spectrum.last; ++k) {
                int16_t& value = block[jpeg_natural_order[k]];
                if (value)
                    refine(value);
                else if (run-- == 0) {
                    value = static_cast<int16_t>(added);
                    break;
                }
            }
        }
    }
    if (end_of_band_run > 0) {
        // k goes on from where the codes ended, so nothing is refined twice. If the run came from
        // an earlier block, this covers the whole band.
        for (; k <= spectrum.last; ++k)
            if (int16_t& value = block[jpeg_natural_order[k]])
                refine(value);
        --end_of_band_run;
    }
    return true;
}

} // namespace

bool jpeg_decode_progressive(jpeg_bits& bits, const jpeg_huffman_table& dc, const jpeg_huffman_table& ac,
                             const jpeg_spectrum& spectrum, int& predictor, int& end_of_band_run, int16_t* block) {
    // Decoding works on a local copy that the compiler can keep in registers. It is written back
    // after a failure too, so the caller's reader then stands where decoding stopped.
    jpeg_bits own = bits;
    const bool fine = decode_progressive(own, dc, ac, spectrum, predictor, end_of_band_run, block);
    bits = own;
    return fine;
}

} // namespace rip
