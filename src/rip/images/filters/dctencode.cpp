// DCTEncode: rows of 8-bit samples as a JPEG image, by libjpeg-turbo.
#include "rip/images/filters/codecs.h"
#include "rip/images/filters/jpeghuffman.h"

#include "rip/kernel/context.h"
#include "rip/kernel/dict.h"
#include "rip/kernel/numbers.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <jpeglib.h>
#include <memory>
#include <numeric>
#include <optional>

namespace rip {

namespace {

// Thrown by the error_exit handler and by the encoder's own checks, so a failure leaves the
// libjpeg calls as an exception. While encoding, guarded() turns it into fail(); during set-up,
// dct_encode_create() turns it into a rangecheck.
struct jpeg_trouble {
    std::string message;
};

// Gathers libjpeg's output in a fixed buffer and appends it to a vector. libjpeg holds a pointer
// to the base struct only, so the callbacks cast jpeg->dest back to this type.
struct jpeg_output : jpeg_destination_mgr {
    jpeg_output() : jpeg_destination_mgr() {
        init_destination = [](j_compress_ptr jpeg) { static_cast<jpeg_output&>(*jpeg->dest).begin(); };
        // libjpeg calls this when the buffer is full and expects all of it to be taken, whatever
        // next_output_byte says at that moment. Returning TRUE lets compression go on; FALSE would
        // suspend it.
        empty_output_buffer = [](j_compress_ptr jpeg) {
            auto& out = static_cast<jpeg_output&>(*jpeg->dest);
            if (out.target)
                out.target->insert(out.target->end(), out.buffer, out.buffer + sizeof out.buffer);
            out.begin();
            return boolean(TRUE);
        };
        // Nothing is flushed here, because guarded() calls empty() once its action has returned,
        // and that takes what jpeg_finish_compress left in the buffer.
        term_destination = [](j_compress_ptr) {};
    }
    void begin() {
        next_output_byte = buffer;
        free_in_buffer = sizeof buffer;
    }
    // What is ready goes to the target.
    void empty() {
        // Needs a target and an earlier begin(). guarded() sees to both: it sets the target, and
        // its actions call start(), where libjpeg runs init_destination even if there is no data
        // yet.
        target->insert(target->end(), buffer, next_output_byte);
        begin();
    }

    std::vector<uint8_t>* target = nullptr; // Null when nobody wants the bytes.
    JOCTET buffer[16384];
};

// How so many samples (or rows) in a group become fewer: the weights of those that one of the results is made of, in
// quarters. Without blending, each result is one sample of the group.
struct reduction {
    uint8_t weights[4][4];
};
// Needs 1 <= to <= from <= 4. The two lists hold the pairs in the order 2-1, 3-1, 3-2, 4-1, 4-2,
// 4-3, so 4 to 2 has the index 3 * 2 / 2 + 2 - 1 = 4.
const reduction& find_reduction(int from, int to, bool blends) {
    static constexpr reduction same = {{{4}, {0, 4}, {0, 0, 4}, {0, 0, 0, 4}}};
    // The weights of a result add up to 4, so weighted() can't go above 255. A new row must keep
    // to that.
    static constexpr reduction blended[] = {{{{2, 2}}},                        // 2 to 1
                                            {{{1, 2, 1}}},                     // 3 to 1
                                            {{{3, 1}, {0, 1, 3}}},             // 3 to 2
                                            {{{1, 1, 1, 1}}},                  // 4 to 1
                                            {{{2, 2}, {0, 0, 2, 2}}},          // 4 to 2
                                            {{{4}, {0, 2, 2}, {0, 0, 0, 4}}}}; // 4 to 3
    // A single 4 takes one sample as it is: 3 to 2 keeps the first and the third, 4 to 3 drops the
    // third.
    static constexpr reduction picked[] = {{{{4}}},    {{{0, 4}}},         {{{4}, {0, 0, 4}}},
                                           {{{0, 4}}}, {{{4}, {0, 0, 4}}}, {{{4}, {0, 4}, {0, 0, 0, 4}}}};
    if (from == to)
        return same;
    const reduction* const rules = blends ? blended : picked;
    return rules[(from - 1) * (from - 2) / 2 + to - 1];
}

// Converts rows of pixels and reduces their components, for sampling factors that libjpeg can't make by itself. It
// only averages whole groups.
class component_sampler {
public:
    // The sampling factors must be final by now, since the sizes of the buffers come from them.
    // The compressor is kept by reference and has to outlive the sampler.
    component_sampler(const jpeg_compress_struct& compressor, bool blending) : jpeg(compressor), blends(blending) {
        for (int i = 0; i < jpeg.num_components; ++i) {
            most_h = std::max(most_h, jpeg.comp_info[i].h_samp_factor);
            most_v = std::max(most_v, jpeg.comp_info[i].v_samp_factor);
        }
        // Rounds up, so a last group that is only partly inside the image counts too: 10 pixels in
        // groups of 4 make 3 groups.
        groups = (jpeg.image_width + static_cast<size_t>(most_h) - 1) / static_cast<size_t>(most_h);
        for (int i = 0; i < jpeg.num_components; ++i) {
            part& p = parts[i];
            p.h = jpeg.comp_info[i].h_samp_factor;
            p.v = jpeg.comp_info[i].v_samp_factor;
            // libjpeg reads whole blocks.
            p.stride = (groups * static_cast<size_t>(p.h) + 8 * static_cast<size_t>(most_h)) / 8 * 8 + 8 * 4;
            // A band is 8 block rows' worth of samples for each unit of v, which is what one
            // jpeg_write_raw_data call takes from this component.
            p.band.resize(p.stride * 8 * static_cast<size_t>(p.v));
        }
    }

    // Returns true when a band of 8 * most_v rows is complete.
    bool add_row(const uint8_t* pixels) {
        // The reduction goes in two steps: each row is first narrowed into group, then most_v
        // narrowed rows are merged into p.v rows of the band.
        for (int i = 0; i < jpeg.num_components; ++i)
            reduce_row(pixels, i);
        if (++rows_in_group < most_v)
            return false;
        rows_in_group = 0;
        for (part& p : std::span(parts, static_cast<size_t>(jpeg.num_components)))
            reduce_group(p);
        // Wraps to 0 after eight groups, and the next group then overwrites the band from its top.
        // The caller therefore has to call write_band() as soon as add_row() returns true.
        groups_in_band = (groups_in_band + 1) % 8;
        return groups_in_band == 0;
    }
    // Takes the compressor as a parameter because the member is a const reference. The call moves
    // next_scanline on by 8 * most_v, which write_rest() relies on.
    void write_band(jpeg_compress_struct& to) {
        // Room for four components of 8 * 4 rows, the most that a vertical factor of 4 needs.
        JSAMPROW rows[4][32];
        JSAMPARRAY components[4];
        for (int i = 0; i < jpeg.num_components; ++i) {
            components[i] = rows[i];
            for (int y = 0; y < 8 * parts[i].v; ++y)
                rows[i][y] = parts[i].band.data() + static_cast<size_t>(y) * parts[i].stride;
        }
        jpeg_write_raw_data(&to, components, static_cast<JDIMENSION>(8 * most_v));
    }

private:
    struct part {
        int h = 1, v = 1;
        size_t stride = 0;
        std::vector<uint8_t> group[4]; // rows at their new width
        std::vector<uint8_t> band;
    };

    // One component of a pixel after the colour transform.
    uint8_t component(const uint8_t* pixel, int i) const {
        // Other colour spaces pass through unchanged, and so does the K of YCCK.
        if (jpeg.jpeg_color_space != JCS_YCbCr && (jpeg.jpeg_color_space != JCS_YCCK || i == 3))
            return pixel[i];
        // YCCK is the YCbCr of the inverted CMY values: for 8-bit samples, x ^ 255 is 255 - x.
        const int invert = jpeg.jpeg_color_space == JCS_YCCK ? 255 : 0;
        const int red = pixel[0] ^ invert, green = pixel[1] ^ invert, blue = pixel[2] ^ invert;
        // Fixed point with 16 fractional bits. The - 1 keeps the top value in range: for pure
        // blue, 32768 * 255 + middle is 16777215, which shifts down to 255. With plain half it
        // would be 256 and wrap to 0 in a byte.
        constexpr int half = 32768, middle = 128 * 65536 + half - 1;
        if (i == 0)
            return static_cast<uint8_t>((19595 * red + 38470 * green + 7471 * blue + half) >> 16);
        return static_cast<uint8_t>((i == 1 ? -11059 * red - 21709 * green + 32768 * blue + middle
                                            : 32768 * red - 27439 * green - 5329 * blue + middle) >>
                                    16);
    }

    void reduce_row(const uint8_t* pixels, int i) {
        part& p = parts[i];
        const reduction& rule = find_reduction(most_h, p.h, blends);
        // last is the index of the final pixel. Clamping to it repeats that pixel in a group that
        // runs over the edge: with 10 pixels in groups of 4, the last group reads pixels 8, 9, 9
        // and 9.
        const size_t last = jpeg.image_width - 1, step = static_cast<size_t>(jpeg.input_components);
        std::vector<uint8_t>& to = p.group[rows_in_group];
        to.clear();
        for (size_t group = 0; group < groups; ++group) {
            // weighted() asks for four samples whatever the group's size, so the ones beyond
            // most_h must be 0 rather than unset.
            uint8_t samples[4] = {};
            for (size_t k = 0; k < static_cast<size_t>(most_h); ++k)
                samples[k] = component(pixels + std::min(group * static_cast<size_t>(most_h) + k, last) * step, i);
            for (int k = 0; k < p.h; ++k)
                to.push_back(weighted(rule.weights[k], [&](int n) { return samples[n]; }));
        }
        // Repeats the last result up to the stride, so that the blocks libjpeg reads past the
        // image's edge continue its colour. to isn't empty here, as the width and p.h are at least
        // 1.
        to.resize(p.stride, to.back());
    }
    void reduce_group(part& p) {
        const reduction& rule = find_reduction(most_v, p.v, blends);
        for (int k = 0; k < p.v; ++k) {
            // Each group adds p.v rows to the band: with p.v = 2, group 3 fills rows 6 and 7.
            uint8_t* to = p.band.data() + static_cast<size_t>(groups_in_band * p.v + k) * p.stride;
            // The check of n is needed because weighted() asks for four rows even when most_v is
            // smaller, and the vectors from most_v on are empty.
            for (size_t x = 0; x < p.stride; ++x)
                to[x] = weighted(rule.weights[k], [&](int n) { return n < most_v ? p.group[n][x] : uint8_t{0}; });
        }
    }
    // Sums the samples by their weights in quarters and drops the fraction: weights 3 and 1 for
    // the samples 10 and 13 give 43 / 4 = 10.
    template<class F> static uint8_t weighted(const uint8_t (&weights)[4], F&& sample) {
        int sum = 0;
        for (int n = 0; n < 4; ++n)
            sum += weights[n] * sample(n);
        return static_cast<uint8_t>(sum / 4);
    }

    const jpeg_compress_struct& jpeg;
    const bool blends;
    int most_h = 1, most_v = 1;
    size_t groups = 0; // in each row
    part parts[4];
    int rows_in_group = 0, groups_in_band = 0;
};

// The order is read_params(), check_symbols(), any number of encode() calls, then finish(). The
// libjpeg struct points at errors, out_bytes and perhaps scans, and the sampler refers to the
// struct, so an encoder must stay at one address; it is held by unique_ptr.
class dct_encoder final : public encode_filter {
public:
    dct_encoder() {
        jpeg.err = jpeg_std_error(&errors);
        // libjpeg requires that error_exit doesn't return, so it formats the message and throws.
        errors.error_exit = [](j_common_ptr j) {
            char text[JMSG_LENGTH_MAX];
            j->err->format_message(j, text);
            throw jpeg_trouble{text};
        };
        // The default handlers print to stderr. Warnings and trace messages are dropped here.
        errors.output_message = [](j_common_ptr) {};
        errors.emit_message = [](j_common_ptr, int) {};
        // This clears the whole struct except for err and client_data. So err is set before it,
        // for errors of the call itself, and dest after it.
        jpeg_create_compress(&jpeg);
        jpeg.dest = &out_bytes;
    }
    ~dct_encoder() override { jpeg_destroy_compress(&jpeg); }

    rip_status read_params(rip_context* ctx, ps_value params);
    // A job's Huffman tables may lack codes, as long as its image doesn't need them. libjpeg doesn't notice when it
    // does, so a second encoder finds out.
    rip_status check_symbols(rip_context* ctx, ps_value params) {
        if (has_all_codes())
            return rip_status::ok;
        // The counter reads the same parameters, so it sees the same coefficients as this encoder.
        // Its target stays null, and its output is thrown away.
        counter = std::make_unique<dct_encoder>();
        const rip_status status = counter->read_params(ctx, params);
        counter->count_symbols();
        return status;
    }

    bool encode(rip_context* ctx, std::span<const uint8_t> data, std::vector<uint8_t>& out) override {
        return guarded(ctx, out, [&] {
            // The counter gets the same bytes as the real encoder, in the same pieces.
            if (counter)
                counter->write(data);
            write(data);
        });
    }
    bool finish(rip_context* ctx, std::vector<uint8_t>& out) override {
        return guarded(ctx, out, [&] {
            if (counter) {
                // The counter has to finish first: its tables of needed symbols exist only after
                // jpeg_finish_compress. A lacking code then stops the image before its last part
                // is written.
                counter->write_rest();
                check_codes();
            }
            write_rest();
        });
    }

private:
    // Runs an action with out as the target and hands over the buffered bytes. The target is set
    // anew in each call because out belongs to the caller.
    template<class F> bool guarded(rip_context* ctx, std::vector<uint8_t>& out, F&& action) {
        out_bytes.target = &out;
        try {
            action();
            out_bytes.empty();
            return true;
        } catch (const jpeg_trouble& trouble) {
            // The copy in the member keeps the text alive after the exception is gone.
            message = trouble.message;
            (void)fail(ctx, message.c_str());
            return false;
        }
    }
    // Starts compression on first use, by which time count_symbols() has had its chance to change
    // the settings. Later calls do nothing.
    void start() {
        if (started)
            return;
        started = true;
        row_bytes = size_t{jpeg.image_width} * static_cast<size_t>(jpeg.input_components);
        // Raw input bypasses libjpeg's own colour conversion and downsampling, which component()
        // and the reductions replace. It has to be set before jpeg_start_compress.
        if (sampler)
            jpeg.raw_data_in = TRUE;
        // With FALSE, libjpeg writes just the tables whose sent_table is FALSE.
        jpeg_start_compress(&jpeg, FALSE);
        if (marks) {
            // The codes of the marker: 2 means YCCK.
            const uint8_t transform = jpeg.jpeg_color_space == JCS_YCbCr  ? 1
                                      : jpeg.jpeg_color_space == JCS_YCCK ? 2
                                                                          : 0;
            const uint8_t adobe[] = {'A', 'd', 'o', 'b', 'e', 0, 101, uint8_t(blends ? 0x80 : 0), 0, 0, 0, transform};
            // libjpeg accepts extra markers only between the start of compression and the first
            // row.
            jpeg_write_marker(&jpeg, JPEG_APP0 + 14, adobe, sizeof adobe);
        }
    }
    void write(std::span<const uint8_t> data) {
        start();
        while (!data.empty()) {
            if (rows_written == jpeg.image_height)
                throw jpeg_trouble{"Write past end of image"};
            // Data may be split anywhere. With rows of 300 bytes, a piece of 500 writes one row
            // and leaves 200 bytes in row for the next call.
            const size_t n = std::min(row_bytes - row.size(), data.size());
            row.insert(row.end(), data.begin(), data.begin() + static_cast<ptrdiff_t>(n));
            data = data.subspan(n);
            if (row.size() == row_bytes) {
                write_row();
                // Swapping keeps the finished row for write_rest() without a copy, and both
                // vectors keep their memory.
                last_row.swap(row);
                row.clear();
            }
        }
    }
    // Missing rows repeat the last one: the file says how many there are.
    void write_rest() {
        start();
        // If no whole row has come, this makes one of zeros.
        last_row.resize(row_bytes);
        // A partial row is completed with the tail of the row above it. An empty one becomes a
        // copy of that row.
        row.insert(row.end(), last_row.begin() + std::ssize(row), last_row.end());
        while (rows_written < jpeg.image_height)
            write_row();
        // next_scanline moves only when a band is written. With 10 rows and most_v = 2 a band has
        // 16 rows, so the last row is added six more times. Without that, jpeg_finish_compress
        // would fail for lack of rows.
        if (sampler) // fills up the last band
            while (jpeg.next_scanline < jpeg.image_height)
                write_row();
        jpeg_finish_compress(&jpeg);
    }
    void write_row() {
        ++rows_written;
        if (sampler) {
            if (sampler->add_row(row.data()))
                sampler->write_band(jpeg);
            return;
        }
        JSAMPROW rows = row.data();
        jpeg_write_scanlines(&jpeg, &rows, 1);
    }
    static bool has_code(const JHUFF_TBL& table, int symbol) {
        // bits[k] is the number of codes of length k, and bits[0] is unused. Only that many
        // entries of huffval count; the zeros behind them must not pass for symbol 0.
        const int codes = std::accumulate(table.bits + 1, std::end(table.bits), 0);
        return std::find(table.huffval, table.huffval + codes, symbol) != table.huffval + codes;
    }
    // True when every block of 8-bit samples can be written, whatever is in it.
    bool has_all_codes() const {
        for (int i = 0; i < jpeg.num_components; ++i) {
            const JHUFF_TBL& dc = *jpeg.dc_huff_tbl_ptrs[jpeg.comp_info[i].dc_tbl_no];
            const JHUFF_TBL& ac = *jpeg.ac_huff_tbl_ptrs[jpeg.comp_info[i].ac_tbl_no];
            // A DC symbol is the bit length of a difference, at most 11 for 8-bit samples.
            for (int size = 0; size <= 11; ++size)
                if (!has_code(dc, size))
                    return false;
            for (int run = 0; run < 16; ++run)
                for (int size = run == 0 || run == 15 ? 0 : 1; size <= 10; ++size)
                    if (!has_code(ac, run << 4 | size))
                        return false;
        }
        return true;
    }
    // Makes the encoder one that counts symbols: libjpeg leaves tables of just those that the image needs.
    void count_symbols() {
        jpeg.optimize_coding = TRUE;
        // A table pair for each component lets check_codes() compare them one by one. It works
        // because there are at most four components and libjpeg has four slots of each kind.
        for (int i = 0; i < jpeg.num_components; ++i)
            jpeg.comp_info[i].dc_tbl_no = jpeg.comp_info[i].ac_tbl_no = i;
    }
    // Call it after the counter's write_rest(). By then slot i of the counter holds the symbols
    // that component i used, which are looked up in the table the image really writes with.
    void check_codes() const {
        const auto covers = [](const JHUFF_TBL& table, const JHUFF_TBL& needed) {
            const int codes = std::accumulate(needed.bits + 1, std::end(needed.bits), 0);
            return std::all_of(needed.huffval, needed.huffval + codes, [&](int v) { return has_code(table, v); });
        };
        const jpeg_compress_struct& image = counter->jpeg;
        for (int i = 0; i < jpeg.num_components; ++i) {
            if (!covers(*jpeg.dc_huff_tbl_ptrs[jpeg.comp_info[i].dc_tbl_no], *image.dc_huff_tbl_ptrs[i]))
                throw jpeg_trouble{"Invalid DC Huffman table"};
            if (!covers(*jpeg.ac_huff_tbl_ptrs[jpeg.comp_info[i].ac_tbl_no], *image.ac_huff_tbl_ptrs[i]))
                throw jpeg_trouble{"Invalid AC Huffman table"};
        }
    }

    rip_status read_quantisation(rip_context* ctx, ps_value params);
    rip_status read_huffman_tables(rip_context* ctx, ps_value params);
    rip_status read_sampling(rip_context* ctx, ps_value params);

    jpeg_compress_struct jpeg{};
    jpeg_error_mgr errors{};
    jpeg_output out_bytes;
    std::unique_ptr<dct_encoder> counter;
    std::optional<component_sampler> sampler; // where libjpeg can't make the components by itself
    // A member because jpeg.scan_info may point at it until compression ends.
    jpeg_scan_info scans[4] = {};
    bool started = false, marks = true, blends = false;
    bool relaxed = false; // The file may go beyond what every decoder must read.
    JDIMENSION rows_written = 0;
    size_t row_bytes = 0;
    std::vector<uint8_t> row, last_row;
    std::string message;
};

// Treats an entry that is null like one that is absent.
ps_value param(ps_value params, ps_value key) {
    ps_value value = ps_dict_get(params, key);
    return value.is_null() ? ps_no_value : value;
}

// Records the offending entry for the error report, if there is one, and returns the error for the
// caller to pass on.
rip_status refuse(rip_context* ctx, ps_value key, ps_value value, rip_status error) {
    if (value != ps_no_value)
        ps_set_errorinfo(ctx, key, value);
    return error;
}

// Numbers of an array, or the bytes of a string.
bool read_numbers(ps_value value, std::vector<double>& numbers) {
    numbers.clear();
    if (ps_is_string(value)) {
        const ps_string* text = value.as<ps_string>();
        numbers.assign(text->bytes, text->bytes + text->length);
        return true;
    }
    if (!ps_is_array(value))
        return false;
    // One item that isn't a number spoils the array; numbers then holds just those before it.
    for (ps_value item : *value.as<ps_array>()) {
        if (!item.is_number())
            return false;
        numbers.push_back(ps_number_to_float(item));
    }
    return true;
}

rip_status dct_encoder::read_quantisation(rip_context* ctx, ps_value params) {
    double factor = 1;
    if (ps_value given = param(params, "QFactor"_n); given != ps_no_value) {
        if (!given.is_number())
            return refuse(ctx, "QFactor"_n, given, rip_status::typecheck);
        // A negative factor counts as 0, which ends up as a table of ones below, the finest
        // quantisation.
        factor = std::max(double{ps_number_to_float(given)}, 0.0);
    }
    // Quality 100 on the linear scale means 100 percent: libjpeg's sample tables as they are. They
    // stay in use when QuantTables is absent.
    jpeg_set_linear_quality(&jpeg, 100, TRUE);
    if (ps_value given = param(params, "QuantTables"_n); given != ps_no_value) {
        if (!ps_is_array(given))
            return refuse(ctx, "QuantTables"_n, given, rip_status::typecheck);
        const ps_array* tables = given.as<ps_array>();
        if (tables->length != static_cast<uint32_t>(jpeg.num_components))
            return refuse(ctx, "QuantTables"_n, given, rip_status::rangecheck);
        std::vector<double> numbers;
        for (uint32_t i = 0; i < tables->length; ++i) {
            if (!read_numbers(tables->items[i], numbers))
                return refuse(ctx, "QuantTables"_n, given, rip_status::typecheck);
            if (numbers.size() != 64)
                return refuse(ctx, "QuantTables"_n, given, rip_status::rangecheck);
            unsigned values[64];
            // The entries come in zigzag order, but jpeg_add_quant_table wants them row by row:
            // the third one, k = 2, goes to position 8, the start of the second row. Clamping
            // comes before the cast, as a double out of range can't be converted.
            for (size_t k = 0; k < 64; ++k)
                values[jpeg_natural_order[k]] = static_cast<unsigned>(std::clamp(numbers[k], 1.0, 255.0));
            // The same object is one table.
            int slot = static_cast<int>(i);
            for (uint32_t j = 0; j < i; ++j)
                if (tables->items[j] == tables->items[i])
                    slot = std::min(slot, jpeg.comp_info[j].quant_tbl_no);
            jpeg_add_quant_table(&jpeg, slot, values, 100, TRUE);
            jpeg.comp_info[i].quant_tbl_no = slot;
        }
    }
    // The factor applies to given and default tables alike: 16 with a factor of 0.4 is 6.4 and
    // becomes 6. The limits keep entries within 8 bits and above 0. Slots without a table are null
    // and skipped.
    for (JQUANT_TBL* table : jpeg.quant_tbl_ptrs)
        for (int k = 0; table && k < 64; ++k)
            table->quantval[k] = static_cast<UINT16>(std::clamp(std::round(table->quantval[k] * factor), 1.0, 255.0));
    return rip_status::ok;
}

rip_status dct_encoder::read_huffman_tables(rip_context* ctx, ps_value params) {
    ps_value given = param(params, "HuffTables"_n);
    if (given == ps_no_value)
        return rip_status::ok;
    if (!ps_is_array(given))
        return refuse(ctx, "HuffTables"_n, given, rip_status::typecheck);
    const ps_array* tables = given.as<ps_array>();
    if (tables->length != 2 * static_cast<uint32_t>(jpeg.num_components))
        return refuse(ctx, "HuffTables"_n, given, rip_status::rangecheck);
    int slots[8];
    std::vector<double> numbers;
    for (uint32_t i = 0; i < tables->length; ++i) { // DC, AC, DC ...
        if (!read_numbers(tables->items[i], numbers))
            return refuse(ctx, "HuffTables"_n, given, rip_status::typecheck);
        constexpr size_t longest_table = 274; // What lies beyond the 256 codes is ignored.
        if (numbers.size() > longest_table)
            return refuse(ctx, "HuffTables"_n, given, rip_status::rangecheck);
        numbers.resize(std::min<size_t>(numbers.size(), 16 + 256));
        double codes = 0;
        for (size_t k = 0; k < std::min<size_t>(numbers.size(), 16); ++k)
            codes += std::clamp(numbers[k], 0.0, 255.0);
        // The first 16 numbers say how many codes each length has, and a symbol must follow for
        // each code. This also holds the count to 256, so has_code() stays within huffval.
        if (numbers.size() < 16 || codes > static_cast<double>(numbers.size() - 16))
            return refuse(ctx, "HuffTables"_n, given, rip_status::rangecheck);
        slots[i] = i < 2 ? 0 : slots[i - 2] + 1;
        for (uint32_t j = i % 2; j < i; j += 2)
            if (tables->items[j] == tables->items[i])
                slots[i] = slots[j];
        if (slots[i] > (relaxed ? 3 : 1))
            return refuse(ctx, "HuffTables"_n, given, rip_status::rangecheck); // a baseline image has two of each
        // A reference to the slot itself, so that a newly allocated table is stored there. libjpeg
        // owns it and frees it with the compressor.
        JHUFF_TBL*& table = (i % 2 ? jpeg.ac_huff_tbl_ptrs : jpeg.dc_huff_tbl_ptrs)[slots[i]];
        if (!table)
            table = jpeg_alloc_huff_table(reinterpret_cast<j_common_ptr>(&jpeg));
        // A short table would otherwise keep old symbols of the default one behind its own.
        std::fill(std::begin(table->huffval), std::end(table->huffval), UINT8(0));
        // Number 0 goes to bits[1] and number 16 to huffval[0].
        for (size_t k = 0; k < numbers.size(); ++k)
            (k < 16 ? table->bits[k + 1] : table->huffval[k - 16]) =
                static_cast<UINT8>(std::clamp(numbers[k], 0.0, 255.0));
        // Makes jpeg_start_compress write the table to the file.
        table->sent_table = FALSE;
        (i % 2 ? jpeg.comp_info[i / 2].ac_tbl_no : jpeg.comp_info[i / 2].dc_tbl_no) = slots[i];
    }
    return rip_status::ok;
}

rip_status dct_encoder::read_sampling(rip_context* ctx, ps_value params) {
    const int count = jpeg.num_components;
    // libjpeg's default for YCbCr halves the chroma, so the factors are reset first.
    for (int i = 0; i < count; ++i)
        jpeg.comp_info[i].h_samp_factor = jpeg.comp_info[i].v_samp_factor = 1;
    if (count == 1)
        return rip_status::ok;
    if (param(params, "SubSampleChroma"_n).is_true())
        for (int i = 0; i < count; i += 3)
            jpeg.comp_info[i].h_samp_factor = jpeg.comp_info[i].v_samp_factor = 2;
    int most_h = 1, most_v = 1, blocks = 0;
    // These come after SubSampleChroma and override it. A value that isn't a list of numbers is
    // ignored, and a short list leaves the remaining factors as they were.
    for (ps_value key : {"HSamples"_n, "VSamples"_n}) {
        std::vector<double> factors;
        ps_value given = param(params, key);
        if (given == ps_no_value || !read_numbers(given, factors))
            continue;
        for (int i = 0; i < count && i < std::ssize(factors); ++i) {
            const double factor = factors[static_cast<size_t>(i)];
            // Written as a negation so that a NaN is refused too. Fractions are cut off below: 2.5
            // becomes 2.
            if (!(factor >= 1 && factor <= 4))
                return refuse(ctx, key, given, rip_status::rangecheck);
            (key == "HSamples"_n ? jpeg.comp_info[i].h_samp_factor : jpeg.comp_info[i].v_samp_factor) =
                static_cast<int>(factor);
        }
    }
    for (int i = 0; i < count; ++i) {
        const jpeg_component_info& component = jpeg.comp_info[i];
        most_h = std::max(most_h, component.h_samp_factor);
        most_v = std::max(most_v, component.v_samp_factor);
        blocks += component.h_samp_factor * component.v_samp_factor;
    }
    constexpr int most_blocks = 10; // in a group of interleaved components
    // Factors of 2x2, 1x1, 1x1 and 2x2 make exactly 10 blocks and pass; three components of 2x2
    // make 12 and need Relax.
    if (blocks > most_blocks && !relaxed)
        return rip_status::rangecheck;
    if (blocks > most_blocks) { // Each component then has a scan of its own.
        // One component with coefficients 0 to 63 at full precision, so each scan is an ordinary
        // sequential one.
        for (int i = 0; i < count; ++i)
            scans[i] = {1, {i}, 0, 63, 0, 0};
        jpeg.scan_info = scans;
        jpeg.num_scans = count;
    }
    const auto is_reduced = [&](const jpeg_component_info& c) {
        return c.h_samp_factor < most_h || c.v_samp_factor < most_v;
    };
    // libjpeg only shrinks by whole factors, so 3 to 2 or 4 to 3 is beyond it.
    const auto is_fraction = [&](const jpeg_component_info& c) {
        return most_h % c.h_samp_factor || most_v % c.v_samp_factor;
    };
    const std::span components(jpeg.comp_info, static_cast<size_t>(count));
    // libjpeg shrinks by averaging. So without blending, any reduced component needs the sampler,
    // which picks samples instead.
    if (std::ranges::any_of(components, is_fraction) || (!blends && std::ranges::any_of(components, is_reduced)))
        sampler.emplace(jpeg, blends);
    return rip_status::ok;
}

rip_status dct_encoder::read_params(rip_context* ctx, ps_value params) {
    int32_t columns = 0, rows = 0, colours = 0, resync = 0;
    for (auto [key, value, most] :
         {std::tuple{"Columns"_n, &columns, 65500}, {"Rows"_n, &rows, 65500}, {"Colors"_n, &colours, 4}}) {
        if (rip_status error = filter_param(ctx, params, key, *value, 1, most); failed(error))
            return error;
        // The three start at 0, outside the permitted range, so a 0 here means that no value was
        // given.
        if (!*value)
            return rip_status::typecheck;
    }
    // The default depends on colours, so it can't be set before those are read: three colours are
    // transformed, other counts aren't.
    int32_t transform = colours == 3, blend = 0, relax = 0;
    for (auto [key, value] : {std::pair{"Blend"_n, &blend}, {"Relax"_n, &relax}})
        if (rip_status error = filter_param(ctx, params, key, *value, INT32_MIN, INT32_MAX); failed(error))
            return error;
    // Both flags must be set before the tables and the sampling are read, which depend on them.
    blends = blend > 0;
    relaxed = relax != 0;
    if (rip_status error = filter_param(ctx, params, "ColorTransform"_n, transform, INT32_MIN, INT32_MAX);
        failed(error))
        return error;
    if (rip_status error = filter_param(ctx, params, "Resync"_n, resync, 0, 65535); failed(error))
        return error;

    jpeg.image_width = static_cast<JDIMENSION>(columns);
    jpeg.image_height = static_cast<JDIMENSION>(rows);
    jpeg.input_components = colours;
    constexpr J_COLOR_SPACE spaces[] = {JCS_GRAYSCALE, JCS_UNKNOWN, JCS_RGB, JCS_CMYK};
    jpeg.in_color_space = spaces[colours - 1];
    // Needs the input's colour space and component count, and resets tables, factors and headers.
    // What the parameters change has to come after it.
    jpeg_set_defaults(&jpeg);
    if (colours == 3)
        jpeg_set_colorspace(&jpeg, transform > 0 ? JCS_YCbCr : JCS_RGB);
    else if (colours == 4)
        jpeg_set_colorspace(&jpeg, transform > 0 ? JCS_YCCK : JCS_CMYK);
    // jpeg_set_colorspace sets both header flags by itself, so these lines must follow it.
    jpeg.write_JFIF_header = colours == 1 || (colours == 3 && transform > 0);
    jpeg.write_Adobe_marker = FALSE; // It is written here, with a flag that libjpeg doesn't know.
    marks = !param(params, "NoMarker"_n).is_true();
    jpeg.restart_interval = static_cast<unsigned>(resync);
    if (rip_status error = read_quantisation(ctx, params); failed(error))
        return error;
    if (rip_status error = read_huffman_tables(ctx, params); failed(error))
        return error;
    return read_sampling(ctx, params);
}

} // namespace

ps_value dct_encode_create(rip_context* ctx, ps_value target, ps_value params) {
    if (!ps_is_dict(params))
        return rip_status::rangecheck;
    auto encoder = std::make_unique<dct_encoder>();
    try {
        if (rip_status error = encoder->read_params(ctx, params); failed(error))
            return error;
        if (rip_status error = encoder->check_symbols(ctx, params); failed(error))
            return error;
    } catch (const jpeg_trouble&) {
        // Here libjpeg refused the settings, before any encoding; its message is dropped.
        return rip_status::rangecheck;
    }
    return filter_encode_new(ctx, std::move(encoder), "DCTEncode"_n, 16384, target, params);
}

} // namespace rip
