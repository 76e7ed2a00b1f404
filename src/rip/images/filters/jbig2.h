// JBIG2 images (ITU-T T.88) in memory. jbig2.cpp reads the segments, jbig2regions.cpp what they hold.
#pragma once

#include "rip/images/filters/mqdecoder.h"

#include <array>
#include <cstddef>
#include <functional>
#include <map>
#include <memory>
#include <vector>

namespace rip {

// This is thrown for data that make no sense.
struct jbig2_trouble {
    const char* message;
};

enum class jbig2_operator : uint8_t { or_, and_, xor_, xnor, replace };

// A bitmap has one bit for each pixel, the most significant first, and 1 is black.
struct jbig2_bitmap {
    int32_t width = 0, height = 0;
    size_t stride = 0;
    std::vector<uint8_t> bits;

    jbig2_bitmap() = default;
    jbig2_bitmap(int64_t width, int64_t height, bool black = false);
    // Only an empty bitmap can get another width.
    void resize(int64_t width, int64_t height, bool black);

    // Pixels outside the bitmap are white.
    int get(int32_t x, int32_t y) const {
        if (x < 0 || y < 0 || x >= width || y >= height)
            return 0;
        return row(y)[x / 8] >> (7 - x % 8) & 1;
    }
    uint8_t* row(int32_t y) { return bits.data() + static_cast<size_t>(y) * stride; }
    const uint8_t* row(int32_t y) const { return bits.data() + static_cast<size_t>(y) * stride; }
    // Combines the source into this bitmap with its top left corner at x, y. What lies outside is cut off. Returns the
    // number of pixels within.
    int64_t compose(const jbig2_bitmap& source, int64_t x, int64_t y, jbig2_operator op);
    jbig2_bitmap part(int32_t x, int32_t y, int32_t width, int32_t height) const;
};
using jbig2_symbol = std::shared_ptr<const jbig2_bitmap>;

// Reads big-endian numbers and single bits, the most significant first.
struct jbig2_reader {
    std::span<const uint8_t> data;
    int bit = 0;                    // This many bits of the first byte have been read.
    bool is_cut_short = false;      // The file ends before the segment that these data belong to.
    bool* has_wrong_bits = nullptr; // This is set where pixels may be wrong, though the data could be decoded.
    const mq_listener* between_rows = nullptr; // Arithmetic decoders get this.

    // Call this time and again where much can follow from few data. It may throw to end the decoding.
    void let_others_in(int64_t pixels) const {
        if (between_rows)
            (*between_rows)(pixels);
    }
    uint32_t number(int bytes);
    int32_t signed_byte() { return static_cast<int8_t>(number(1)); }
    uint32_t read_bits(int count); // It reads up to 32 bits.
    void align();
    std::span<const uint8_t> take(size_t count);
    // A reader for the next bytes alone.
    jbig2_reader take_part(size_t count);
    // The decoder for the rest of the data. A blank rest takes none, so it may go on for this many pixels after their
    // end, unless they are cut short: it would draw noise then.
    mq_decoder arithmetic_decoder(int64_t pixels_without_data = mq_decoder().allowance) const;
};

struct jbig2_huffman_table {
    static constexpr int64_t out_of_band = INT64_MIN;
    struct line {
        int prefix_length, range_length;
        int32_t low;
        enum kind : uint8_t { normal, lower, oob } kind = normal;
        uint32_t code = 0;
    };
    std::vector<line> lines; // those with a code, the shortest first

    explicit jbig2_huffman_table(std::vector<line> lines);
    static std::shared_ptr<const jbig2_huffman_table> parse(jbig2_reader in);
    static std::shared_ptr<const jbig2_huffman_table> standard(int number); // 1 to 15
    int64_t decode(jbig2_reader& in) const;
};
using jbig2_table = std::shared_ptr<const jbig2_huffman_table>;

using jbig2_contexts = std::vector<mq_context>;

struct jbig2_pixel {
    int32_t x = 0, y = 0; // the offset from the pixel that is being decoded
};

struct jbig2_generic_params {
    int shape = 0;        // the number of the template
    bool typical = false; // With typical prediction, a row may repeat the one above it.
    std::array<jbig2_pixel, 4> adaptive{};
    const jbig2_bitmap* skip = nullptr;

    static constexpr size_t context_count = 65536;
    void read_adaptive(jbig2_reader& in);
};
void jbig2_decode_generic(mq_decoder& in, jbig2_contexts& contexts, const jbig2_generic_params& params,
                          jbig2_bitmap& bitmap);
// Decodes facsimile data and returns the number of bytes that it has used. They stay in the reader.
size_t jbig2_decode_mmr(const jbig2_reader& from, jbig2_bitmap& bitmap);

struct jbig2_refinement_params {
    int shape = 0;
    bool typical = false;
    std::array<jbig2_pixel, 2> adaptive{{{-1, -1}, {-1, -1}}};

    static constexpr size_t context_count = 8192;
    void read_adaptive(jbig2_reader& in);
};
void jbig2_decode_refinement(mq_decoder& in, jbig2_contexts& contexts, const jbig2_refinement_params& params,
                             const jbig2_bitmap& reference, int32_t dx, int32_t dy, jbig2_bitmap& bitmap);

struct jbig2_symbol_dictionary {
    std::vector<jbig2_symbol> symbols;
    jbig2_contexts generic, refinement; // A later dictionary may go on with these contexts.
    int64_t cost = 0;                   // in memory and time, counted in pixels
};
struct jbig2_pattern_dictionary {
    std::vector<jbig2_bitmap> patterns;
    int64_t cost = 0; // as above
};

// These are the results of the segments that a segment refers to, in the order of its references.
struct jbig2_referred {
    std::vector<const jbig2_symbol_dictionary*> dictionaries;
    std::vector<jbig2_table> tables;
    const jbig2_pattern_dictionary* patterns = nullptr;
    const jbig2_bitmap* region = nullptr;
    bool refines_single_instances = true; // This is a copy of the decoder's setting.
};

// Each of these reads the data of one kind of segment. For regions, `in` stands after the region's size and place.
jbig2_symbol_dictionary jbig2_read_symbol_dictionary(jbig2_reader in, const jbig2_referred& referred);
jbig2_pattern_dictionary jbig2_read_pattern_dictionary(jbig2_reader in);
void jbig2_read_generic_region(jbig2_reader in, jbig2_bitmap& region);
void jbig2_read_refinement_region(jbig2_reader in, const jbig2_bitmap& reference, jbig2_bitmap& region);
void jbig2_read_text_region(jbig2_reader in, const jbig2_referred& referred, jbig2_bitmap& region);
// Returns the number of pixels in the planes of its grid, which can be larger than the region.
int64_t jbig2_read_halftone_region(jbig2_reader in, const jbig2_referred& referred, jbig2_bitmap& region);

// Collects the first page from segment after segment. A damaged segment costs what comes after the damage in it, and
// those that refer to it.
class jbig2_decoder {
public:
    // Call it with the global segments first and then with the page's own, which may begin with a file header.
    void read(std::span<const uint8_t> data);
    // These throw when there was no page.
    const jbig2_bitmap& page() const;
    jbig2_bitmap take_page();
    // The first thing that made no sense; null when all did.
    const char* damage() const { return first_damage; }

    // This is called time and again while data are read, which can take long. It may throw to end that.
    mq_listener between_rows;
    // An aggregate of one instance is a plain refinement. Some early encoders wrote it as a text region instead.
    bool refines_single_instances = true;

private:
    struct segment {
        std::unique_ptr<jbig2_symbol_dictionary> symbols;
        std::unique_ptr<jbig2_pattern_dictionary> patterns;
        std::unique_ptr<jbig2_bitmap> region;
        jbig2_table table;
    };
    bool read_segment(jbig2_reader& in);
    jbig2_referred find_referred(std::span<const uint32_t> numbers) const;
    segment decode_segment(int type, jbig2_reader data, const jbig2_referred& referred, uint32_t most_rows);
    void note_damage(const jbig2_trouble& trouble);
    void start_page(jbig2_reader in);
    void grow(int64_t rows);
    // A region that was written before its size was known may have fewer rows than its header says.
    void read_region(int type, jbig2_reader in, const jbig2_referred& referred, uint32_t most_rows, segment& result);
    void decode_region(int type, jbig2_reader in, const jbig2_referred& referred, jbig2_pixel corner,
                       jbig2_bitmap& region);

    std::map<uint32_t, segment> segments;
    jbig2_bitmap bitmap;
    bool started = false, ended = false, black = false;
    bool blank = true;           // No region has drawn on the page yet.
    bool has_own_marks = false;  // Symbols or patterns have come behind the page's information.
    bool grows = false;          // The page's height becomes known only with its stripes.
    int64_t region_pixels = 0;   // in all regions and their grids so far
    int64_t dictionary_cost = 0; // of all dictionaries and tables so far
    const char* first_damage = nullptr;
    int damaged_segments = 0;
};

// True if a reader finds all data by the lengths in the segments' headers. There is no file header in front of them.
bool jbig2_keeps_its_lengths(std::span<const uint8_t> segments);

} // namespace rip
