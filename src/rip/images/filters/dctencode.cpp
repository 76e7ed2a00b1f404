// DCTEncode: rows of 8-bit samples as a JPEG image, by libjpeg-turbo.
#include "rip/images/filters/filter.h"
#include "rip/images/filters/jpeghuffman.h"

#include "rip/kernel/context.h"
#include "rip/kernel/dict.h"
#include "rip/kernel/numbers.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <jpeglib.h>

#include <jerror.h>

namespace rip {

namespace {

struct jpeg_trouble {
    std::string message;
};

struct jpeg_output : jpeg_destination_mgr {
    jpeg_output() : jpeg_destination_mgr() {
        init_destination = [](j_compress_ptr jpeg) { static_cast<jpeg_output&>(*jpeg->dest).begin(); };
        empty_output_buffer = [](j_compress_ptr jpeg) {
            auto& out = static_cast<jpeg_output&>(*jpeg->dest);
            out.target->insert(out.target->end(), out.buffer, out.buffer + sizeof out.buffer);
            out.begin();
            return boolean(TRUE);
        };
        term_destination = [](j_compress_ptr) {};
    }
    void begin() {
        next_output_byte = buffer;
        free_in_buffer = sizeof buffer;
    }
    // What is ready goes to the target.
    void empty() {
        target->insert(target->end(), buffer, next_output_byte);
        begin();
    }

    std::vector<uint8_t>* target = nullptr;
    JOCTET buffer[16384];
};

class dct_encoder final : public encode_filter {
public:
    dct_encoder() {
        jpeg.err = jpeg_std_error(&errors);
        errors.error_exit = [](j_common_ptr j) {
            char text[JMSG_LENGTH_MAX];
            j->err->format_message(j, text);
            throw jpeg_trouble{text};
        };
        errors.output_message = [](j_common_ptr) {};
        errors.emit_message = [](j_common_ptr, int) {};
        jpeg_create_compress(&jpeg);
        jpeg.dest = &out_bytes;
    }
    ~dct_encoder() override { jpeg_destroy_compress(&jpeg); }

    rip_status read_params(rip_context* ctx, ps_value params);

    bool encode(rip_context* ctx, std::span<const uint8_t> data, std::vector<uint8_t>& out) override {
        return guarded(ctx, out, [&] {
            start();
            while (!data.empty()) {
                if (jpeg.next_scanline == jpeg.image_height)
                    throw jpeg_trouble{"Write past end of image"};
                const size_t n = std::min(row_bytes - row.size(), data.size());
                row.insert(row.end(), data.begin(), data.begin() + static_cast<ptrdiff_t>(n));
                data = data.subspan(n);
                if (row.size() == row_bytes)
                    write_row();
            }
        });
    }
    // Missing rows repeat the last one: the file says how many there are.
    bool finish(rip_context* ctx, std::vector<uint8_t>& out) override {
        return guarded(ctx, out, [&] {
            start();
            row.resize(row_bytes);
            while (jpeg.next_scanline < jpeg.image_height) {
                JSAMPROW rows = row.data();
                jpeg_write_scanlines(&jpeg, &rows, 1);
            }
            jpeg_finish_compress(&jpeg);
        });
    }

private:
    template<class F> bool guarded(rip_context* ctx, std::vector<uint8_t>& out, F&& action) {
        out_bytes.target = &out;
        try {
            action();
            out_bytes.empty();
            return true;
        } catch (const jpeg_trouble& trouble) {
            message = trouble.message;
            (void)fail(ctx, message.c_str());
            return false;
        }
    }
    void start() {
        if (started)
            return;
        started = true;
        row_bytes = size_t{jpeg.image_width} * static_cast<size_t>(jpeg.input_components);
        jpeg_start_compress(&jpeg, FALSE);
    }
    void write_row() {
        JSAMPROW rows = row.data();
        jpeg_write_scanlines(&jpeg, &rows, 1);
        row.clear();
    }

    rip_status read_quantisation(rip_context* ctx, ps_value params);
    rip_status read_huffman_tables(rip_context* ctx, ps_value params);
    rip_status read_sampling(rip_context* ctx, ps_value params);

    jpeg_compress_struct jpeg{};
    jpeg_error_mgr errors{};
    jpeg_output out_bytes;
    bool started = false;
    size_t row_bytes = 0;
    std::vector<uint8_t> row;
    std::string message;
};

ps_value param(ps_value params, ps_value key) {
    ps_value value = ps_is_dict(params) ? ps_dict_get(params.as<ps_dict>(), key) : ps_no_value;
    return value.is_null() ? ps_no_value : value;
}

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
        factor = std::max(double{ps_number_to_float(given)}, 0.0);
    }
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
        double codes = 0;
        for (size_t k = 0; k < std::min<size_t>(numbers.size(), 16); ++k)
            codes += std::clamp(numbers[k], 0.0, 255.0);
        if (numbers.size() < 16 || numbers.size() > 16 + 256 || codes > static_cast<double>(numbers.size() - 16))
            return refuse(ctx, "HuffTables"_n, given, rip_status::rangecheck);
        slots[i] = i < 2 ? 0 : slots[i - 2] + 1;
        for (uint32_t j = i % 2; j < i; j += 2)
            if (tables->items[j] == tables->items[i])
                slots[i] = slots[j];
        if (slots[i] > 1)
            return refuse(ctx, "HuffTables"_n, given, rip_status::rangecheck); // a baseline image has two of each
        JHUFF_TBL*& table = (i % 2 ? jpeg.ac_huff_tbl_ptrs : jpeg.dc_huff_tbl_ptrs)[slots[i]];
        if (!table)
            table = jpeg_alloc_huff_table(reinterpret_cast<j_common_ptr>(&jpeg));
        std::fill(std::begin(table->huffval), std::end(table->huffval), UINT8(0));
        for (size_t k = 0; k < numbers.size(); ++k)
            (k < 16 ? table->bits[k + 1] : table->huffval[k - 16]) =
                static_cast<UINT8>(std::clamp(numbers[k], 0.0, 255.0));
        table->sent_table = FALSE;
        (i % 2 ? jpeg.comp_info[i / 2].ac_tbl_no : jpeg.comp_info[i / 2].dc_tbl_no) = slots[i];
    }
    return rip_status::ok;
}

rip_status dct_encoder::read_sampling(rip_context* ctx, ps_value params) {
    const int count = jpeg.num_components;
    for (int i = 0; i < count; ++i)
        jpeg.comp_info[i].h_samp_factor = jpeg.comp_info[i].v_samp_factor = 1;
    if (count == 1)
        return rip_status::ok;
    if (param(params, "SubSampleChroma"_n).is_true())
        for (int i = 0; i < count; i += 3)
            jpeg.comp_info[i].h_samp_factor = jpeg.comp_info[i].v_samp_factor = 2;
    int most_h = 1, most_v = 1, blocks = 0;
    for (ps_value key : {"HSamples"_n, "VSamples"_n}) {
        std::vector<double> factors;
        ps_value given = param(params, key);
        if (given == ps_no_value || !read_numbers(given, factors))
            continue;
        for (int i = 0; i < count && i < std::ssize(factors); ++i) {
            const double factor = factors[static_cast<size_t>(i)];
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
    for (int i = 0; i < count; ++i)
        if (most_h % jpeg.comp_info[i].h_samp_factor || most_v % jpeg.comp_info[i].v_samp_factor)
            return rip_status::rangecheck; // the library takes whole ratios
    return blocks > 10 ? rip_status::rangecheck : rip_status::ok;
}

rip_status dct_encoder::read_params(rip_context* ctx, ps_value params) {
    int32_t columns = 0, rows = 0, colours = 0, resync = 0;
    for (auto [key, value, most] :
         {std::tuple{"Columns"_n, &columns, 65500}, {"Rows"_n, &rows, 65500}, {"Colors"_n, &colours, 4}}) {
        if (rip_status error = filter_param(ctx, params, key, *value, 1, most); failed(error))
            return error;
        if (!*value)
            return rip_status::typecheck;
    }
    int32_t transform = colours == 3;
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
    jpeg_set_defaults(&jpeg);
    if (colours == 3)
        jpeg_set_colorspace(&jpeg, transform > 0 ? JCS_YCbCr : JCS_RGB);
    else if (colours == 4)
        jpeg_set_colorspace(&jpeg, transform > 0 ? JCS_YCCK : JCS_CMYK);
    jpeg.write_JFIF_header = colours == 1 || (colours == 3 && transform > 0);
    jpeg.write_Adobe_marker = !param(params, "NoMarker"_n).is_true();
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
    } catch (const jpeg_trouble&) {
        return rip_status::rangecheck;
    }
    return filter_encode_new(ctx, std::move(encoder), "DCTEncode"_n, 16384, target, params);
}

} // namespace rip
