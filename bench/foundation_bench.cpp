// Vectors, counted pointers, tables and streams.
#include "controller/values/edlbuffer.h"
#include "controller/values/edlcache.h"
#include "controller/edlclassfactory.h"
#include "controller/values/edlhash.h"
#include "controller/streams/filestream.h"
#include "controller/values/hashtable.h"
#include "platform/file.h"
#include "platform/paths.h"

#include <benchmark/benchmark.h>

#include <memory>
#include <unordered_map>
#include <vector>

using namespace DIZ;

namespace {

// Measures containers, counted pointers, lookups, hashing and streams, several of them beside
// their standard counterpart. The templates take the container or pointer type as a parameter, so
// both sides run the same loop. The stream benchmarks share one constant text and pass it through
// memory, files, encoders and decoders, with readAll draining whichever input stream it is given.
// Streams are made through a factory whose meta factory is kept in a static and so stays alive
// from one benchmark to the next.
IEDLClassFactory* factory() {
    static std::unique_ptr<IEDLMetaFactory> metaFactory = createMetaFactory();
    return metaFactory->getClassFactory(1, 0, 0, false);
}

// 16 MiB that compress about as page content does.
const CEDLString& content() {
    static const CEDLString text = [] {
        CEDLString made;
        // The product wraps at 32 bits and scatters the first number while the second counts up: i
        // = 1 gives "35761 0 m 1 l S".
        for (uint32_t i = 0; made.size() < 16 << 20; ++i)
            made += std::to_string(i * 2654435761u % 100000) + " 0 m " + std::to_string(i % 700) + " l S\n";
        // Cuts the last line so that the size is exactly 16,777,216 bytes, which also fits the
        // 32-bit casts made of it further down.
        made.resize(16 << 20);
        return made;
    }();
    return text;
}

// Every call makes a new stream over the same static text, so no reader depends on where an
// earlier one stopped.
shared_ptr<IRAInputStream> contentStream() {
    const CEDLString& text = content();
    return IInputStream::createFromMemory(factory(), text.data(), int64_t(text.size()), false, false);
}

// Has no data of its own, so copying pointers to it measures the counting and little else.
class CThing : public IRCObject {};

} // namespace

// Each pass starts from an empty vector and reserves nothing, so the growth steps and the final
// release are part of the time.
template<class Vector> static void appendNumbers(benchmark::State& state) {
    for (auto _ : state) {
        Vector v;
        for (int i = 0; i < state.range(0); ++i)
            v.push_back(i);
        benchmark::DoNotOptimize(v.data());
    }
    state.SetItemsProcessed(state.iterations() * state.range(0));
}
BENCHMARK(appendNumbers<CEDLVector<int>>)->Arg(1)->Arg(10)->Arg(10000);
BENCHMARK(appendNumbers<std::vector<int>>)->Arg(1)->Arg(10)->Arg(10000);

template<class Vector> static void sumNumbers(benchmark::State& state) {
    Vector v(10000);
    for (auto _ : state) {
        int sum = 0;
        // Goes by index on purpose of comparison: size() and operator[] are what the two vector
        // types are measured on.
        for (size_t i = 0; i < v.size(); ++i)
            sum += v[i];
        benchmark::DoNotOptimize(sum);
    }
    state.SetItemsProcessed(state.iterations() * 10000);
}
BENCHMARK(sumNumbers<CEDLVector<int>>);
BENCHMARK(sumNumbers<std::vector<int>>);

// Both pointer types sit in the same vector class, so only the cost of the pointer differs. All
// 1000 elements share one object: its count goes up 1000 times in the copy and down 1000 times
// when the copy is dropped.
template<class Pointer> static void copyPointers(benchmark::State& state, Pointer thing) {
    CEDLVector<Pointer> from(1000);
    std::fill(from.begin(), from.end(), thing);
    for (auto _ : state) {
        CEDLVector<Pointer> to = from;
        benchmark::DoNotOptimize(to.data());
    }
    state.SetItemsProcessed(state.iterations() * 1000);
}
BENCHMARK_CAPTURE(copyPointers, ours, shared_ptr<CThing>(new CRCObjectSingle<CThing>));
BENCHMARK_CAPTURE(copyPointers, standard, std::make_shared<int>(1));

static void findInHashTable(benchmark::State& state) {
    CHashTable<CEDLString, int> table;
    // Keeps the finished keys, so the timed loop builds no strings. Every key was stored before,
    // so only successful lookups are measured.
    std::vector<CEDLString> keys;
    for (int i = 0; i < 1000; ++i)
        keys.push_back("Resource" + std::to_string(i)), table.set(keys.back(), i);
    for (auto _ : state)
        for (const CEDLString& key : keys)
            benchmark::DoNotOptimize(table.find(key));
    state.SetItemsProcessed(state.iterations() * 1000);
}
BENCHMARK(findInHashTable);

static void findInCache(benchmark::State& state) {
    // Static because the benchmark also runs on four threads, which then all work on the same
    // cache. Each thread inserts the same 1000 keys before its own timed loop.
    static CEDLCache<shared_ptr<CThing>> cache(1000);
    // The multiplier is odd, so multiplying modulo 2^64 spreads the keys over the whole range
    // without making two of them equal.
    for (uint64_t i = 0; i < 1000; ++i)
        cache.insert(i * 0x9e3779b97f4a7c15, new CRCObjectSingle<CThing>);
    for (auto _ : state)
        for (uint64_t i = 0; i < 1000; ++i)
            benchmark::DoNotOptimize(cache.get(i * 0x9e3779b97f4a7c15));
    state.SetItemsProcessed(state.iterations() * 1000);
}
BENCHMARK(findInCache)->Threads(1)->Threads(4);

static void hashContent(benchmark::State& state) {
    uint64_t hash = 0;
    for (auto _ : state)
        hashBytes(content().data(), uint32_t(content().size()), hash);
    state.SetBytesProcessed(state.iterations() * int64_t(content().size()));
}
BENCHMARK(hashContent);

// Reads a stream to its end: byte by byte with a step of 1.
static void readAll(benchmark::State& state, IInputStream& stream) {
    // The benchmark's argument is the size of the buffer and so the step of each read.
    std::vector<char> buffer(size_t(state.range(0)));
    int64_t total = 0;
    for (auto _ : state) {
        // Opening and closing belong to every pass, and the next pass relies on open to start
        // again from the beginning.
        stream.open();
        if (buffer.size() == 1) {
            // Takes the length from content() instead of asking for the end, so the stream must
            // deliver exactly that text. Adding into the buffer uses every byte.
            for (int64_t i = 0; i < int64_t(content().size()); ++i)
                buffer[0] = char(buffer[0] + stream.getByte());
            total += int64_t(content().size());
        } else {
            // A result of 0 ends the loop. Short reads are counted at their real length, so the
            // total stays right.
            while (int32_t got = stream.read(buffer.data(), int32_t(buffer.size())))
                total += got;
        }
        stream.close();
    }
    state.SetBytesProcessed(total);
}

// The temporary pointer lives until the end of the full expression, which keeps the stream alive
// while readAll runs.
static void readMemory(benchmark::State& state) { readAll(state, *contentStream()); }
BENCHMARK(readMemory)->Arg(1)->Arg(16)->Arg(4096);

static void readFile(benchmark::State& state) {
    CEDLString path = platform::make_unique_file(platform::temp_folder(), "vexabench");
    // Fills the file before readAll starts timing, so writing it is not counted.
    IInputStream::copyTo(contentStream(), IOutputStream::createToFile(factory(), path, false));
    readAll(state, *IInputStream::createFromFile(factory(), path));
    platform::remove_file(path);
}
BENCHMARK(readFile)->Arg(1)->Arg(16)->Arg(4096)->Arg(65536);

static void writeFile(benchmark::State& state) {
    CEDLString path = platform::make_unique_file(platform::temp_folder(), "vexabench");
    auto out = IOutputStream::createToFile(factory(), path, false);
    int32_t step = int32_t(state.range(0));
    for (auto _ : state) {
        out->open();
        // Writes whole steps only. The registered steps divide the text evenly: 4096 gives 4,096
        // writes and 16 gives 1,048,576. A step that does not would leave a tail unwritten and
        // make the byte rate too high.
        for (int32_t i = 0; i + step <= int32_t(content().size()); i += step)
            out->write(content().data() + i, step);
        out->close();
    }
    state.SetBytesProcessed(state.iterations() * int64_t(content().size()));
    platform::remove_file(path);
}
BENCHMARK(writeFile)->Arg(16)->Arg(4096);

using MakeEncoder = shared_ptr<IOutputStream> (*)(const shared_ptr<IOutputStream>& target);
using MakeDecoder = shared_ptr<IInputStream> (*)(const shared_ptr<IInputStream>& source);

static void encode(benchmark::State& state, MakeEncoder make) {
    for (auto _ : state) {
        // A new memory stream for every pass, so the encoder always starts with an empty target;
        // creating it is part of the time.
        auto packed = makeStream<IRAInputOutputStream>(factory(), *std::make_unique<CIORAMemoryStreamClassParams>());
        IInputStream::copyTo(contentStream(), make(packed));
    }
    state.SetBytesProcessed(state.iterations() * int64_t(content().size()));
}

// Encodes once into a file and then times only the way back. The figures include reading that
// file, and the rate counts decoded bytes.
static void decode(benchmark::State& state, MakeEncoder makeEncoder, MakeDecoder makeDecoder) {
    CEDLString path = platform::make_unique_file(platform::temp_folder(), "vexabench");
    IInputStream::copyTo(contentStream(), makeEncoder(IOutputStream::createToFile(factory(), path, false)));
    readAll(state, *makeDecoder(IInputStream::createFromFile(factory(), path)));
    platform::remove_file(path);
}

// These four wrappers fix the settings and give encoders and decoders the plain signatures that
// encode and decode take as function pointers.
static shared_ptr<IOutputStream> zip(const shared_ptr<IOutputStream>& target) {
    return IOutputStream::createZipEncoder(factory(), target, 6, false);
}
static shared_ptr<IInputStream> unzip(const shared_ptr<IInputStream>& source) {
    return IInputStream::createFlateDecoder(factory(), source, false);
}
static shared_ptr<IOutputStream> lz4(const shared_ptr<IOutputStream>& target) {
    return IOutputStream::createLz4Encoder(factory(), target, true);
}
static shared_ptr<IInputStream> unlz4(const shared_ptr<IInputStream>& source) {
    return IInputStream::createLz4Decoder(factory(), source);
}
// The second argument is only the label in the report; the third is the function passed on.
BENCHMARK_CAPTURE(encode, zip, zip);
BENCHMARK_CAPTURE(encode, lz4, lz4);
BENCHMARK_CAPTURE(decode, zip, zip, unzip)->Arg(1)->Arg(4096);
BENCHMARK_CAPTURE(decode, lz4, lz4, unlz4)->Arg(1)->Arg(4096);
