// What a user waits for before an engine instance does anything.
#include "../tests/psinstance.h"

#include <benchmark/benchmark.h>

// The instances run the product's own start-up library.
static void startFurtherInstance(benchmark::State& state) {
    PsInstance first("");
    first.runJob("");
    for (auto _ : state) {
        PsInstance instance("");
        benchmark::DoNotOptimize(instance.runJob(""));
    }
}
BENCHMARK(startFurtherInstance)->Unit(benchmark::kMillisecond);

static void runSmallJob(benchmark::State& state) {
    PsInstance instance("");
    instance.runJob("");
    for (auto _ : state)
        instance.runJob("/a 1 def a a add pop");
}
BENCHMARK(runSmallJob)->Unit(benchmark::kMicrosecond);
