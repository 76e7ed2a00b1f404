// The engine's decoders beside the libraries that everybody uses. Each pair of lines is one piece of data.
#include "rip/kernel/context.h"
#include "rip/kernel/engine.h"
#include "rip/images/filters/codecs.h"

#include <benchmark/benchmark.h>

#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <jpeglib.h>
#include <string>
#include <vector>
#include <zlib.h>

using namespace rip;

namespace {

// Times Flate and JPEG decoding of the same in-memory data twice, once through the engine's
// filters and once through zlib or libjpeg. The inputs are built on first request and kept in
// static tables, so both benchmarks of a pair decode identical bytes and making them falls outside
// the timed loops. One engine context is likewise created once and shared. Every pass sets up a
// new decoder and drains it fully, and the rates count decoded bytes, not compressed ones.
rip_context* instance() {
    static rip_context* ctx = [] {
        (void)rip_init();
        rip_context* made = rip_instance_new(
            [](rip_config& config, void*) {
                // Both hooks get a callback that does nothing, so engine messages passed to them
                // cannot mix with the benchmark's own report.
                config.message = config.error_output = [](rip_context*, const char*, size_t) {};
            },
            nullptr);
        rip_start(made, nullptr);
        return made;
    }();
    return ctx;
}

// 0: page content, 1: a drawing, 2: a photograph's noise.
const std::vector<uint8_t>& packed(int64_t kind, size_t* size) {
    // One slot for each kind, filled on first use. The array never moves, so the returned
    // reference stays valid; kind is not checked and must be 0 to 2.
    static std::vector<uint8_t> data[3];
    *size = 8 << 20;
    std::vector<uint8_t>& out = data[kind];
    if (out.empty()) {
        std::string plain;
        uint32_t seed = 1;
        for (uint32_t i = 0; plain.size() < *size; ++i) {
            // A fixed start and unsigned arithmetic that wraps at 32 bits give the same sequence,
            // and so the same data, on every run.
            seed = seed * 1664525 + 1013904223;
            // Kind 1 makes runs: a seed of 0x48000000 gives 1 + 9 = 10 bytes of value 0. Kind 2 is
            // a slow ramp with noise of 0 to 15 on top, wrapping at 256.
            if (kind == 0)
                plain += std::to_string(seed >> 15) + " 0 m " + std::to_string(i % 700) + " l S\n";
            else if (kind == 1)
                plain.append(1 + (seed >> 27), static_cast<char>(seed >> 24 & 7));
            else
                plain += static_cast<char>((i / 3000 + (seed >> 28)) & 255);
        }
        // The last line or run may overshoot the mark; cutting it makes the decoded size exact.
        plain.resize(*size);
        // The length goes in as capacity and comes back as the packed size, so the vector is first
        // sized for the worst case and trimmed afterwards.
        uLongf length = compressBound(plain.size());
        out.resize(length);
        compress2(out.data(), &length, reinterpret_cast<const Bytef*>(plain.data()), plain.size(), 6);
        out.resize(length);
    }
    return out;
}

void flateOurs(benchmark::State& state) {
    rip_context* ctx = instance();
    size_t size;
    ps_value source = ps_file_of_bytes(ctx, packed(state.range(0), &size));
    for (auto _ : state) {
        // The extra reference is for the filter that is handed the source below; the one from
        // creation is kept until after the loop.
        ps_ref(source);
        (void)ps_file_rewind(ctx, ps_as_file(source));
        ps_value filter = flate_decode_create(ctx, source, rip_status::ok);
        file_body* f = ps_as_file(filter)->body;
        size_t total = 0;
        // Reads straight from the filter's window without copying: fill, use avail bytes, take
        // them all, fill again. Anything but ready ends the loop, the end of data as well as an
        // error, and the check of the total tells them apart.
        while (ps_file_fill(ctx, ps_as_file(filter)) == file_step::ready) {
            total += static_cast<size_t>(f->avail);
            benchmark::DoNotOptimize(f->ptr[f->avail - 1]);
            f->take(f->avail);
        }
        if (total != size)
            abort();
        ps_unref(ctx, filter);
    }
    state.SetBytesProcessed(static_cast<int64_t>(state.iterations() * size));
    ps_unref(ctx, source);
}
void flateZlib(benchmark::State& state) {
    size_t size;
    const std::vector<uint8_t>& data = packed(state.range(0), &size);
    for (auto _ : state) {
        // Zeroed fields make zlib use its own allocators and tell inflateInit that there is no
        // input yet.
        z_stream stream{};
        inflateInit(&stream);
        stream.next_in = const_cast<Bytef*>(data.data());
        stream.avail_in = static_cast<uInt>(data.size());
        uint8_t buffer[65536];
        // Every round overwrites the same 64 KiB, so the 8 MiB take at least 128 calls. The end
        // and an error both leave the loop; total_out shows which it was.
        do {
            stream.next_out = buffer;
            stream.avail_out = sizeof buffer;
        } while (inflate(&stream, Z_NO_FLUSH) == Z_OK);
        benchmark::DoNotOptimize(buffer[0]);
        if (stream.total_out != size)
            abort();
        inflateEnd(&stream);
    }
    state.SetBytesProcessed(static_cast<int64_t>(state.iterations() * size));
}

constexpr int width = 3000, height = 2000;

// A photograph of sorts. 0: every colour whole; 1: colours at half the resolution; 2: progressive.
const std::vector<uint8_t>& jpeg(int64_t kind) {
    static std::vector<uint8_t> data[3];
    std::vector<uint8_t>& out = data[kind];
    if (!out.empty())
        return out;
    jpeg_compress_struct jpeg;
    jpeg_error_mgr errors;
    jpeg.err = jpeg_std_error(&errors);
    jpeg_create_compress(&jpeg);
    // A null pointer and a zero size make libjpeg allocate and grow the buffer itself. It then
    // belongs to the caller, hence the free below.
    uint8_t* memory = nullptr;
    unsigned long size = 0;
    jpeg_mem_dest(&jpeg, &memory, &size);
    jpeg.image_width = width;
    jpeg.image_height = height;
    jpeg.input_components = 3;
    jpeg.in_color_space = JCS_RGB;
    // Needs the input colour space set above, and overwrites the parameters it covers, so the
    // changes for quality and kind must follow it.
    jpeg_set_defaults(&jpeg);
    jpeg_set_quality(&jpeg, 85, TRUE);
    // The defaults sample brightness at 2 by 2 against 1 by 1 for the colours. Lowering it to 1 by
    // 1 puts all three at full resolution; kinds 1 and 2 keep the default.
    if (kind == 0)
        jpeg.comp_info[0].h_samp_factor = jpeg.comp_info[0].v_samp_factor = 1;
    if (kind == 2)
        jpeg_simple_progression(&jpeg);
    jpeg_start_compress(&jpeg, TRUE);
    std::vector<uint8_t> row(width * 3);
    uint32_t seed = 1;
    for (int y = 0; y < height; ++y) {
        for (size_t x = 0; x < row.size(); ++x) {
            seed = seed * 1664525 + 1013904223;
            // Stays between 110 - 90 = 20 and 110 + 90 + 31 = 231, so the cast to a byte never
            // wraps.
            row[x] = static_cast<uint8_t>(110 + 90 * std::sin(static_cast<double>(x) / 97) * std::cos(y / 41.0) +
                                          (seed >> 27));
        }
        JSAMPROW rows = row.data();
        jpeg_write_scanlines(&jpeg, &rows, 1);
    }
    // Flushes the last data and sets memory and size, so it has to come before the copy.
    jpeg_finish_compress(&jpeg);
    out.assign(memory, memory + size);
    jpeg_destroy_compress(&jpeg);
    free(memory);
    return out;
}

void jpegOurs(benchmark::State& state) {
    rip_context* ctx = instance();
    ps_value source = ps_file_of_bytes(ctx, jpeg(state.range(0)));
    std::vector<uint8_t> row(width * 3);
    for (auto _ : state) {
        ps_ref(source);
        (void)ps_file_rewind(ctx, ps_as_file(source));
        ps_value filter = dct_decode_create(ctx, source, rip_status::ok);
        // Each read must give a whole row of 9,000 bytes; a short one aborts, as a truncated
        // decode would pass for a fast one.
        for (int y = 0; y < height; ++y)
            if (ps_file_read_some(ctx, ps_as_file(filter), row.data(), std::ssize(row)) != std::ssize(row))
                abort();
        ps_unref(ctx, filter);
    }
    state.SetBytesProcessed(state.iterations() * width * height * 3);
    ps_unref(ctx, source);
}
void jpegLibjpeg(benchmark::State& state) {
    const std::vector<uint8_t>& data = jpeg(state.range(0));
    std::vector<uint8_t> row(width * 3);
    for (auto _ : state) {
        jpeg_decompress_struct reader;
        jpeg_error_mgr errors;
        // The standard handler ends the process on a fatal error, so the calls below go on only
        // when there was none.
        reader.err = jpeg_std_error(&errors);
        jpeg_create_decompress(&reader);
        jpeg_mem_src(&reader, data.data(), data.size());
        jpeg_read_header(&reader, TRUE);
        jpeg_start_decompress(&reader);
        // The library advances output_scanline itself. All rows must be read before
        // jpeg_finish_decompress.
        while (reader.output_scanline < reader.output_height) {
            JSAMPROW rows = row.data();
            jpeg_read_scanlines(&reader, &rows, 1);
        }
        jpeg_finish_decompress(&reader);
        jpeg_destroy_decompress(&reader);
    }
    state.SetBytesProcessed(state.iterations() * width * height * 3);
}

BENCHMARK(flateOurs)->DenseRange(0, 2);
BENCHMARK(flateZlib)->DenseRange(0, 2);
BENCHMARK(jpegOurs)->DenseRange(0, 2)->Unit(benchmark::kMillisecond);
BENCHMARK(jpegLibjpeg)->DenseRange(0, 2)->Unit(benchmark::kMillisecond);

} // namespace
