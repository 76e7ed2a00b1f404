// DCTDecode: JPEG images as rows of 8-bit samples, by libjpeg-turbo.
#include "rip/images/filters/rowdecoder.h"

#include <algorithm>
#include <cstdio>
#include <jpeglib.h>

#include <jerror.h>

namespace rip {

namespace {

// Thrown through the library, which holds nothing that jpeg_destroy doesn't free.
struct jpeg_trouble {
    std::string message;
};

// The library stops at the end of the bytes, and goes on later where it was.
struct jpeg_input : jpeg_source_mgr {
    jpeg_input() : jpeg_source_mgr() {
        init_source = [](j_decompress_ptr) {};
        fill_input_buffer = [](j_decompress_ptr) { return boolean(FALSE); };
        skip_input_data = [](j_decompress_ptr jpeg, long count) {
            auto& in = static_cast<jpeg_input&>(*jpeg->src);
            in.skip += static_cast<size_t>(std::max(count, 0L));
            in.skip_now();
        };
        resync_to_restart = jpeg_resync_to_restart;
        term_source = [](j_decompress_ptr) {};
    }
    void skip_now() {
        const size_t here = std::min(skip, bytes_in_buffer);
        next_input_byte += here;
        bytes_in_buffer -= here;
        skip -= here;
    }
    size_t skip = 0; // bytes not to look at, some of which may not be here yet
};

class dct_decoder final : public row_decoder {
public:
    explicit dct_decoder(int colour_transform) : colour_transform(colour_transform) {
        jpeg.err = jpeg_std_error(&errors);
        errors.error_exit = [](j_common_ptr j) {
            char text[JMSG_LENGTH_MAX];
            j->err->format_message(j, text);
            throw jpeg_trouble{text};
        };
        errors.output_message = [](j_common_ptr) {};
        errors.emit_message = [](j_common_ptr, int) {};
        jpeg_create_decompress(&jpeg);
        jpeg.src = &in;
    }
    ~dct_decoder() override { jpeg_destroy_decompress(&jpeg); }

private:
    enum class at { start, header, image, rows };

    progress next_row() override {
        static constexpr uint8_t end_of_image[] = {0xff, JPEG_EOI};
        // A progressive image that is cut short still shows what it has; of others the complete rows count.
        if (source_ended && state == at::image)
            data = end_of_image;
        in.next_input_byte = data.data();
        in.bytes_in_buffer = data.size();
        in.skip_now();
        progress result = progress::failed;
        try {
            result = step();
        } catch (const jpeg_trouble& trouble) {
            message = trouble.message;
        }
        data = {in.next_input_byte, in.bytes_in_buffer};
        return result;
    }

    progress step() {
        switch (state) {
        case at::start: {
            // Some files have other bytes in front.
            static constexpr uint8_t soi[] = {0xff, 0xd8};
            const uint8_t* end = in.next_input_byte + in.bytes_in_buffer;
            const uint8_t* found = std::search(in.next_input_byte, end, soi, soi + 2);
            if (found == end && in.bytes_in_buffer > 0 && end[-1] == soi[0])
                --found;
            in.bytes_in_buffer = static_cast<size_t>(end - found);
            in.next_input_byte = found;
            if (in.bytes_in_buffer < 2)
                return progress::needs_data;
            state = at::header;
            [[fallthrough]];
        }
        case at::header:
            if (jpeg_read_header(&jpeg, TRUE) == JPEG_SUSPENDED)
                return progress::needs_data;
            choose_colours();
            state = at::image;
            [[fallthrough]];
        case at::image:
            if (!jpeg_start_decompress(&jpeg))
                return progress::needs_data;
            row.resize(size_t{jpeg.output_width} * static_cast<size_t>(jpeg.output_components));
            state = at::rows;
            [[fallthrough]];
        case at::rows:
            break;
        }
        if (jpeg.output_scanline == jpeg.output_height)
            return jpeg_finish_decompress(&jpeg) ? progress::end : progress::needs_data;
        JSAMPROW to = row.data();
        return jpeg_read_scanlines(&jpeg, &to, 1) == 1 ? progress::row : progress::needs_data;
    }

    // An Adobe marker knows best, then who made the filter.
    void choose_colours() {
        const int components = jpeg.num_components;
        bool transform = components == 3;
        if (jpeg.saw_Adobe_marker)
            transform = jpeg.Adobe_transform != 0;
        else if (colour_transform >= 0)
            transform = colour_transform != 0;
        if (components == 3) {
            jpeg.jpeg_color_space = transform ? JCS_YCbCr : JCS_RGB;
            jpeg.out_color_space = JCS_RGB;
        } else if (components == 4) {
            jpeg.jpeg_color_space = transform ? JCS_YCCK : JCS_CMYK;
            jpeg.out_color_space = JCS_CMYK;
        } else if (components != 1) {
            jpeg.jpeg_color_space = jpeg.out_color_space = JCS_UNKNOWN;
        }
        jpeg.do_fancy_upsampling = FALSE;
    }

    jpeg_decompress_struct jpeg{};
    jpeg_error_mgr errors{};
    jpeg_input in;
    const int colour_transform; // -1: as the image says
    at state = at::start;
};

} // namespace

ps_value dct_decode_create(rip_context* ctx, ps_value source, ps_value params) {
    int32_t transform = -1, blend = 0, picky = 0;
    for (auto [key, value] : {std::pair{"ColorTransform"_n, &transform}, {"Blend"_n, &blend}, {"Picky"_n, &picky}})
        if (rip_status error = filter_param(ctx, params, key, *value, INT32_MIN, INT32_MAX); failed(error))
            return error;
    return filter_decode_new(ctx, std::make_unique<dct_decoder>(transform), "DCTDecode"_n, 65536, source, params);
}

} // namespace rip
