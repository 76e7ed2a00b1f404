// JPEG 2000 and JBIG2 beside OpenJPEG and jbig2dec: a photograph and a scanned page in memory.
#include "rip/images/filters/jbig2.h"
#include "rip/images/filters/jpxtile.h"
#include "rip/images/filters/mqencoder.h"

#include <benchmark/benchmark.h>

#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <iterator>
#include <string>
#include <vector>

#include <jbig2.h>
#include <openjpeg.h>

using namespace rip;

namespace {

using bytes = std::vector<uint8_t>;

// Compares the engine's JPEG 2000 and JBIG2 decoders with OpenJPEG and jbig2dec on made-up
// pictures. The JPEG 2000 data comes from a plain picture written to a temporary folder and packed
// by the opj_compress program, which the shell must be able to find. The JBIG2 data is coded here
// with the engine's own arithmetic encoder and wrapped by hand in a small file. Both are made
// once, before the timed loops; OpenJPEG then reads its file by path, while the others decode from
// memory.
const std::string& folder() {
    static const std::string path = [] {
        // mkdtemp writes the chosen name over the X's, so this has to be a writable array and not
        // a pointer to a literal.
        char name[] = "/tmp/vexa-codec-bench-XXXXXX";
        if (!mkdtemp(name))
            abort();
        return std::string(name);
    }();
    return path;
}

// 0: without loss, 1: a twelfth of the size. The file stays for the library.
const bytes& jpx(int64_t kind, std::string& path) {
    static bytes data[2];
    // Set on every call, also when the data is already there, since the OpenJPEG benchmark needs
    // the path and not the bytes.
    path = folder() + (kind ? "/lossy.j2k" : "/whole.j2k");
    if (data[kind].empty()) {
        constexpr int width = 1500, height = 1000;
        const std::string plain = folder() + "/plain.ppm";
        std::ofstream file(plain, std::ios::binary);
        file << "P6\n" << width << ' ' << height << "\n255\n";
        uint32_t seed = 1;
        // Runs over samples, not pixels, 4,500 to a row: i = 9001 is sample 1 of row 2. Values
        // stay between 20 and 215, so none wraps.
        for (int i = 0; i < width * height * 3; ++i) {
            seed = seed * 1664525 + 1013904223;
            file.put(static_cast<char>(110 + 90 * std::sin(i % (width * 3) / 97.0) * std::cos(i / (width * 3) / 41.0) +
                                       (seed >> 28)));
        }
        // Flushes the picture to disk before the other program reads it.
        file.close();
        // opj_compress is lossless by default. For kind 1, -I selects the irreversible wavelet and
        // -r 12 the compression ratio.
        const std::string command =
            "opj_compress -i " + plain + " -o " + path + (kind ? " -I -r 12" : "") + " >/dev/null";
        if (std::system(command.c_str()) != 0)
            abort();
        std::ifstream packed(path, std::ios::binary);
        data[kind].assign(std::istreambuf_iterator<char>(packed), {});
    }
    return data[kind];
}

void jpxOurs(benchmark::State& state) {
    std::string path;
    const bytes& data = jpx(state.range(0), path);
    for (auto _ : state) {
        const jpx_codestream image(jpx_file(data).codestream);
        // opj_compress makes a single tile unless told otherwise, so tile 0 is the whole picture.
        jpx_tile_decoder tile = image.begin_tile(0);
        std::vector<jpx_rows> rows;
        // Asks for every row of every component; a smaller range would leave out work that
        // OpenJPEG does.
        for (size_t c = 0; c < image.components.size(); ++c)
            rows.push_back({tile.area(c).y0, tile.area(c).y1});
        benchmark::DoNotOptimize(tile.decode(rows));
    }
}
void jpxOpenJPEG(benchmark::State& state) {
    std::string path;
    (void)jpx(state.range(0), path);
    for (auto _ : state) {
        // Opened anew on each pass, so reading the file is part of the time. OPJ_TRUE makes it an
        // input stream.
        opj_stream_t* stream = opj_stream_create_default_file_stream(path.c_str(), OPJ_TRUE);
        opj_codec_t* codec = opj_create_decompress(OPJ_CODEC_J2K);
        opj_dparameters_t parameters;
        opj_set_default_decoder_parameters(&parameters);
        opj_setup_decoder(codec, &parameters);
        opj_image_t* image = nullptr;
        if (!opj_read_header(stream, codec, &image) || !opj_decode(codec, stream, image))
            abort();
        opj_image_destroy(image);
        opj_destroy_codec(codec);
        opj_stream_destroy(stream);
    }
}

// A page of small shapes in lines, as one generic region.
const bytes& jbig2() {
    static const bytes file = [] {
        constexpr int width = 2480, height = 3508;
        jbig2_bitmap page(width, height);
        // Leaves a margin of 200 and divides the rest into cells of 26 by 60, with ink only in the
        // first 20 columns and 34 rows. The factors change from cell to cell and vary the shapes.
        // At x = 200, y = 203 the sum is 18 * 0 + 23 * 3 = 69, and 69 % 23 = 0 is below 8, so the
        // pixel is black.
        for (int y = 200; y < height - 200; ++y)
            for (int x = 200; x < width - 200; ++x)
                if (y % 60 < 34 && x % 26 < 20 && (x % 26 * (x / 26 % 7) + y % 60 * (y / 60 % 5)) % 23 < 8)
                    page.row(y)[x / 8] |= static_cast<uint8_t>(0x80 >> x % 8);
        mq_encoder coder;
        // One adaptive state for each value of a 16-bit context, 2^16 in all.
        jbig2_contexts contexts(65536);
        // The neighbours that predict a pixel, all earlier in reading order so that a decoder
        // already has them. Their order decides the context bits and must stay as it is.
        const int places[][2] = {{-1, 0},  {-2, 0},  {-3, 0},  {-4, 0}, {3, -1}, {2, -1}, {1, -1},  {0, -1},
                                 {-1, -1}, {-2, -1}, {-3, -1}, {2, -2}, {1, -2}, {0, -2}, {-1, -2}, {-2, -2}};
        for (int y = 0; y < height; ++y)
            for (int x = 0; x < width; ++x) {
                // Neighbour i becomes bit i. At the edges this asks for places outside the page,
                // such as (-1, 0) for the first pixel, so get has to answer for those too.
                size_t context = 0;
                for (int i = 0; i < 16; ++i)
                    context |= static_cast<size_t>(page.get(x + places[i][0], y + places[i][1])) << i;
                coder.encode(contexts[context], page.get(x, y));
            }
        const bytes data = coder.finish();
        bytes out{0x97, 'J', 'B', '2', 13, 10, 26, 10, 1, 0, 0, 0, 1};
        // Writes 32-bit numbers with the high byte first, as JBIG2 wants them: 2480 becomes 00 00
        // 09 B0.
        const auto put = [&out](std::initializer_list<uint32_t> numbers) {
            for (uint32_t number : numbers)
                for (int shift = 24; shift >= 0; shift -= 8)
                    out.push_back(static_cast<uint8_t>(number >> shift));
        };
        // The size counts only what follows the header, so it has to match the bytes appended
        // after each call.
        const auto segment = [&](uint32_t number, uint8_t type, uint32_t size) {
            put({number});
            out.insert(out.end(), {type, 0, 1});
            put({size});
        };
        // 19 is four numbers of 4 bytes plus the 3 single bytes.
        segment(0, 48, 19);
        put({width, height, 0, 0});
        out.insert(out.end(), {0, 0, 0});
        // The 26 extra bytes are the four numbers, 16 bytes, and the 10 single bytes before the
        // coded data.
        segment(1, 38, static_cast<uint32_t>(data.size()) + 26);
        put({width, height, 0, 0});
        out.insert(out.end(), {0, 0, 3, 0xff, 0xfd, 0xff, 2, 0xfe, 0xfe, 0xfe});
        out.insert(out.end(), data.begin(), data.end());
        // Ends the page. jbig2dec hands a page out only once it is complete.
        segment(2, 49, 0);
        return out;
    }();
    return file;
}

void jbig2Ours(benchmark::State& state) {
    const bytes& data = jbig2();
    for (auto _ : state) {
        jbig2_decoder decoder;
        decoder.read(data);
        benchmark::DoNotOptimize(decoder.page().bits[0]);
    }
}
void jbig2Jbig2dec(benchmark::State& state) {
    const bytes& data = jbig2();
    for (auto _ : state) {
        Jbig2Ctx* decoder = jbig2_ctx_new(nullptr, Jbig2Options(0), nullptr, nullptr, nullptr);
        jbig2_data_in(decoder, data.data(), data.size());
        Jbig2Image* page = jbig2_page_out(decoder);
        if (!page)
            abort();
        // The page goes back to its context before the context is freed.
        jbig2_release_page(decoder, page);
        jbig2_ctx_free(decoder);
    }
}

BENCHMARK(jpxOurs)->DenseRange(0, 1)->Unit(benchmark::kMillisecond);
BENCHMARK(jpxOpenJPEG)->DenseRange(0, 1)->Unit(benchmark::kMillisecond);
BENCHMARK(jbig2Ours)->Unit(benchmark::kMillisecond);
BENCHMARK(jbig2Jbig2dec)->Unit(benchmark::kMillisecond);

} // namespace
