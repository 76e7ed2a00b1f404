// A page of a million paths: built, copied, hashed, walked, measured and dropped. Times are for the whole page;
// "bytes" is what one node takes with its geometry.
#include "controller/edlclassfactory.h"
#include "dom/paint/dombrush.h"
#include "dom/paint/domcolor.h"
#include "dom/geometry/domgeometry.h"
#include "dom/geometry/domgeometrybuilder.h"
#include "dom/domhashing.h"
#include "dom/nodes/dompage.h"
#include "dom/nodes/dompath.h"
#include "dom/domregister.h"

#include <benchmark/benchmark.h>

#include <malloc.h>

using namespace DIZ;

namespace {

// Each benchmark works on one page with this many path nodes, as rectangles or as short curved
// paths. A Paths object holds the factory and the brush and builds pages on request, so it has to
// outlive them. Building, dropping and cloning pause the clock around the work that is not theirs,
// while hashing, walking and measuring reuse a page built before the loop. Building and cloning
// also divide the growth of the heap by the number of nodes.
constexpr int nodes = 1'000'000;

// Large blocks are mapped separately and are missing from uordblks, so hblkhd is added to it.
size_t bytesInUse() {
    struct mallinfo2 info = mallinfo2();
    return info.uordblks + info.hblkhd;
}

class Paths {
public:
    explicit Paths(bool rectangles) : m_rectangles(rectangles) {
        // The classes are registered before the first object, the brush, is created.
        registerDOMClasses(m_metaFactory.get());
        m_fill = IDOMSolidColorBrush::create(factory, createDeviceGrayColor(factory, 0));
    }

    shared_ptr<IDOMFixedPage> build() {
        auto page = IDOMFixedPage::create(factory, 1000, 1000);
        for (int i = 0; i < nodes; ++i) {
            // One node for each unit square of the page: i = 2500 lands at (500, 2).
            Point at{double(i % 1000), double(i / 1000)};
            // All nodes share one brush, so the bytes per node do not include a brush each.
            page->appendChild(IDOMPathNode::create(factory, makeGeometry(at), m_fill));
        }
        return page;
    }

    // Must be declared before factory, which is initialised from it, and before m_fill, so that
    // the brush is destroyed while the meta factory still exists.
    std::unique_ptr<IEDLMetaFactory> m_metaFactory = createMetaFactory();
    IEDLClassFactory* factory = m_metaFactory->getClassFactory(1, 0, 0, true);

private:
    shared_ptr<IDOMPathGeometry> makeGeometry(const Point& at) {
        if (m_rectangles)
            return IDOMPathGeometry::createFromRect(factory, {at.x, at.y, 1, 1});
        auto builder = IDOMPathGeometryBuilder::create();
        // Only this point depends on the node; the steps that follow are the same numbers for
        // every path.
        builder->moveTo(at, true);
        builder->lineTo({1, 0}, false, true);
        builder->curveTo({0, 1}, {1, 1}, {1, 0}, false, true);
        builder->lineTo({-2, 1}, false, true);
        builder->close(true);
        return builder->createGeometry(factory, eFillNonZero);
    }
    shared_ptr<IDOMBrush> m_fill;
    bool m_rectangles;
};

void pageBuild(benchmark::State& state) {
    Paths paths(state.range(0));
    // Taken after Paths is set up, so the factory and the brush are not charged to the nodes.
    size_t before = bytesInUse();
    double bytes = 0;
    for (auto _ : state) {
        auto page = paths.build();
        // The heap is read while the page is still alive, and the page is dropped before the clock
        // resumes, so pageBuild never times the destruction.
        state.PauseTiming();
        bytes = double(bytesInUse() - before) / nodes;
        page.reset();
        state.ResumeTiming();
    }
    state.counters["bytes"] = bytes;
}

void pageDrop(benchmark::State& state) {
    Paths paths(state.range(0));
    for (auto _ : state) {
        state.PauseTiming();
        auto page = paths.build();
        state.ResumeTiming();
        // build kept no reference, so this one is the last and the reset frees the whole tree.
        page.reset();
    }
}

void pageClone(benchmark::State& state) {
    Paths paths(state.range(0));
    auto page = paths.build();
    // The original page is already in this figure, so the difference is the copy alone.
    size_t before = bytesInUse();
    double bytes = 0;
    for (auto _ : state) {
        auto copy = page->cloneTree(paths.factory);
        state.PauseTiming();
        bytes = double(bytesInUse() - before) / nodes;
        copy.reset();
        state.ResumeTiming();
    }
    state.counters["bytes"] = bytes;
}

void pageHash(benchmark::State& state) {
    Paths paths(state.range(0));
    auto page = paths.build();
    for (auto _ : state) {
        // Starts at 0 on each pass, so every pass computes the same hash.
        uint64_t hash = 0;
        benchmark::DoNotOptimize(hashNode(*page, true, true, hash));
        benchmark::DoNotOptimize(hash);
    }
}

void pageWalk(benchmark::State& state) {
    Paths paths(state.range(0));
    auto page = paths.build();
    for (auto _ : state) {
        uint64_t complete = 0;
        page->walkTree(
            [&](const shared_ptr<IDOMNode>& node) {
                // Gives each visit a small piece of real work whose sum is used afterwards.
                // Returning true lets the walk go on.
                complete += node->isComplete();
                return true;
            },
            true, true);
        benchmark::DoNotOptimize(complete);
    }
}

void pageBounds(benchmark::State& state) {
    Paths paths(state.range(0));
    auto page = paths.build();
    for (auto _ : state)
        benchmark::DoNotOptimize(page->getBounds(true, true));
}

} // namespace

// 1: rectangles, 0: short paths.
#define PAGE_BENCH(name) BENCHMARK(name)->ArgName("rect")->Arg(1)->Arg(0)->Unit(benchmark::kMillisecond)->MinTime(0.5)
// Each of these lines registers two benchmarks, rect:1 and rect:0; the argument becomes the bool
// that Paths takes.
PAGE_BENCH(pageBuild);
PAGE_BENCH(pageDrop);
PAGE_BENCH(pageClone);
PAGE_BENCH(pageHash);
PAGE_BENCH(pageWalk);
PAGE_BENCH(pageBounds);
