// The engine's decoders beside the libraries that everybody uses. Each pair of lines is one piece of data.
#include "rip/images/filters/filter.h"
#include "rip/kernel/context.h"
#include "rip/kernel/engine.h"

#include <benchmark/benchmark.h>

#include <cstdlib>
#include <string>
#include <vector>
#include <zlib.h>

using namespace rip;

namespace {

rip_context* instance() {
    static rip_context* ctx = [] {
        rip_start_record record;
        (void)rip_init(&record);
        rip_context* made = rip_instance_new(
            [](rip_config& config, void*) {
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
    static std::vector<uint8_t> data[3];
    *size = 8 << 20;
    std::vector<uint8_t>& out = data[kind];
    if (out.empty()) {
        std::string plain;
        uint32_t seed = 1;
        for (uint32_t i = 0; plain.size() < *size; ++i) {
            seed = seed * 1664525 + 1013904223;
            if (kind == 0)
                plain += std::to_string(seed >> 15) + " 0 m " + std::to_string(i % 700) + " l S\n";
            else if (kind == 1)
                plain.append(1 + (seed >> 27), static_cast<char>(seed >> 24 & 7));
            else
                plain += static_cast<char>((i / 3000 + (seed >> 28)) & 255);
        }
        plain.resize(*size);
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
        ps_ref(source);
        (void)ps_file_rewind(ctx, ps_as_file(source));
        ps_value filter = flate_decode_create(ctx, source, rip_status::ok);
        file_body* f = ps_as_file(filter)->body;
        size_t total = 0;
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
        z_stream stream{};
        inflateInit(&stream);
        stream.next_in = const_cast<Bytef*>(data.data());
        stream.avail_in = static_cast<uInt>(data.size());
        uint8_t buffer[65536];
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

BENCHMARK(flateOurs)->DenseRange(0, 2);
BENCHMARK(flateZlib)->DenseRange(0, 2);

} // namespace
