// What transforms cost beside the work that has to be done anyway, in the processor time of all threads. The chain of
// the PDF output should take less than reading the pages; flattening about as long as drawing, and twice the marks
// little more than twice as long. TRANSFORMS_BENCH_PDF names a document to take in place of the made-up one.
#include "drunvexa/drunrender.h"
#include "drunvexa/pdfin/pdftest.h"
#include "drunvexa/pdfout/chain.h"
#include "drunvexa/xpsout/options.h"

#include "dom/paint/domcolorspace.h"
#include "dom/nodes/dompage.h"
#include "transforms/renderer/renderertransform.h"

#include <benchmark/benchmark.h>
#include <malloc.h>

using namespace DIZ;
using namespace DrunVexa;

namespace {

// Measures reading PDF pages, running the PDF and XPS output chains over them, drawing them and
// flattening them. The input is a PDF put together in memory, or for the first two benchmarks a
// document named in the environment, and all of it goes through one shared root object. readPages
// loads the content up front, so the later stages can be timed without it. Benchmarks that use a
// page again transform a clone, because a transform may change what it is given.
const shared_ptr<IDrunVexa>& getSDK() {
    static const shared_ptr<IDrunVexa> root = IDrunVexa::create();
    return root;
}

// Pages of 600 by 600 points, all with this content. /Half is translucent and /F a font.
shared_ptr<IDocumentAssembly> openPages(const CEDLString& content, int count) {
    // Object 1 is the catalog, 2 the page tree, 3 the shared content, and pages start at 4: a
    // count of 2 gives the kids "4 0 R 5 0 R ".
    pdftest::Objects objects{{1, "<</Type/Catalog/Pages 2 0 R>>"}, {3, pdftest::stream(content)}};
    CEDLString kids;
    for (int number = 4; number < 4 + count; ++number) {
        objects[number] = "<</Type/Page/Parent 2 0 R/Contents 3 0 R>>";
        kids += std::to_string(number) + " 0 R ";
    }
    // Written last because it needs the finished list of kids. The page size and the resources
    // stand here once, and all pages inherit them.
    objects[2] = "<</Type/Pages/Kids[" + kids + "]/Count " + std::to_string(count) +
                 "/MediaBox[0 0 600 600]/Resources<</ExtGState<</Half<</ca 0.5>>>>"
                 "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Times-Roman>>>>>>>>";
    const CEDLString file = pdftest::makePDF(objects);
    const shared_ptr<IInputStream> stream =
        IInputStream::createFromMemory(getSDK().get(), file.data(), int64_t(file.size()), true, false);
    return IInput::create(getSDK(), eFormatPDF)->open(stream);
}

CEDLString scatterSquares(int64_t count) {
    CEDLString content;
    // Squares start at most at 589 and 592, so with their side of 2 they stay on the page; i = 20
    // gives "150 241 2 2 re f". The steps share no factor with 590 and 593, so positions repeat
    // only after 590 * 593 = 349,870 squares.
    for (int64_t i = 0; i < count; ++i)
        content += std::to_string(i * 37 % 590) + " " + std::to_string(i * 101 % 593) + " 2 2 re f ";
    return content;
}

shared_ptr<IDocumentAssembly> openDocument() {
    // The variable replaces the made-up document for the benchmarks that call this function, not
    // for those that call openPages themselves.
    if (const char* path = std::getenv("TRANSFORMS_BENCH_PDF"))
        return IInput::create(getSDK(), eFormatPDF)->open(CEDLString(path));
    // The ' operator moves down by the leading of 11 before it shows its text, so the 50 lines run
    // from 579 down to 40.
    CEDLString text = "BT /F 10 Tf 11 TL 20 590 Td ";
    for (int line = 0; line < 50; ++line)
        text += "(Line " + std::to_string(line) + " of a page that is as full of text as those of a book are.) ' ";
    return openPages(text + "ET " + scatterSquares(200), 50);
}

std::vector<shared_ptr<IPage>> readPages(const shared_ptr<IDocumentAssembly>& assembly) {
    const shared_ptr<IDocument> document = assembly->getDocument(0);
    std::vector<shared_ptr<IPage>> pages;
    // Asks page by page whether there is another one. getContent is called for its effect: it
    // loads the content now, not inside a later timed loop.
    for (uint32_t i = 0; document->pageExists(i); ++i)
        pages.emplace_back(document->getPage(i))->getContent();
    return pages;
}

void reading(benchmark::State& state) {
    for (auto _ : state) {
        // Each pass opens a new document, so no page is already read; opening is left out of the
        // time.
        state.PauseTiming();
        const shared_ptr<IDocumentAssembly> assembly = openDocument();
        state.ResumeTiming();
        readPages(assembly);
    }
}
BENCHMARK(reading)->Unit(benchmark::kMillisecond)->MeasureProcessCPUTime()->Iterations(3);

void preserveChain(benchmark::State& state) {
    const shared_ptr<IDocumentAssembly> assembly = openDocument();
    const std::vector<shared_ptr<IPage>> pages = readPages(assembly);
    // The options that a newly created PDF output has, so the chain is built for its default
    // settings.
    const CPDFOutputOptions options = dynamicCast<IPDFOutput>(IOutput::create(getSDK(), eFormatPDF))->getOptions();
    for (auto _ : state) {
        // Built again on each pass, so setting up the chain is part of the cost.
        const shared_ptr<ITransformChain> chain = buildTransformChain(getSDK(), nullptr, options);
        for (const shared_ptr<IPage>& page : pages)
            chain->transformPage(page->clone());
    }
}
BENCHMARK(preserveChain)->Unit(benchmark::kMillisecond)->MeasureProcessCPUTime()->Iterations(3);

// The heap should hold no more after 1,000 pages than after 50.
void xpsChain(benchmark::State& state) {
    // Brings text, a translucent path that is filled and stroked, and an inline image of two grey
    // pixels to every page.
    const CEDLString content = "BT /F 10 Tf 20 500 Td (Text) Tj ET /Half gs 1 M 4 w 9 9 90 90 re B "
                               "9 0 0 9 0 0 cm BI/W 2/H 1/CS/G/BPC 8/F/AHx ID 40c0> EI";
    const shared_ptr<IDocumentAssembly> assembly = openPages(content, 1000);
    const shared_ptr<IDocument> document = assembly->getDocument(0);
    for (auto _ : state) {
        // One chain serves all 1,000 pages, so whatever it keeps from page to page shows up in the
        // heap figures.
        const shared_ptr<ITransformChain> chain = CXPSOutputOptions(getSDK(), nullptr).createChain(getSDK(), nullptr);
        for (uint32_t number = 1; number <= 1000; ++number) {
            const shared_ptr<IPage> page = document->getPage(number - 1);
            chain->transformPage(page);
            // The page is reverted and released before the heap is read, so the figures show what
            // stays behind and not the page in hand.
            page->revert();
            page->releaseContent();
            if (number == 50 || number == 1000)
                state.counters["MB after " + std::to_string(number)] = double(mallinfo2().uordblks) / (1 << 20);
        }
    }
}
BENCHMARK(xpsChain)->Unit(benchmark::kMillisecond)->MeasureProcessCPUTime()->Iterations(1);

// Multiplied before dividing: 600 * 300 / 72 is exactly 2500, while 300 / 72 first would round
// down to 4 and give 2400.
constexpr uint32_t resolution = 300, pixels = 600 * resolution / 72;

void drawing(benchmark::State& state) {
    const shared_ptr<IDocumentAssembly> assembly = openPages("/Half gs " + scatterSquares(state.range(0)), 1);
    const shared_ptr<IDOMFixedPage> content = readPages(assembly).at(0)->getContent();
    CRenderParameters parameters;
    parameters.colorSpace = IDOMColorSpaceDeviceRGB::create(getSDK().get());
    parameters.rectangle = {0, 0, content->getWidth(), content->getHeight()};
    parameters.width = parameters.height = pixels;
    std::vector<uint8_t> samples(3 * pixels * pixels);
    std::vector<CFrameBufferInfo> planes;
    // The three planes share one interleaved buffer: each starts at its channel, with 3 bytes
    // between pixels and 7,500 between rows. Green of the pixel at x = 1, y = 1 is at 1 + 7500 + 3
    // = 7504.
    for (int channel = 0; channel < 3; ++channel)
        planes.push_back({samples.data() + channel, 0, 3 * pixels, 3});
    // Created once outside the loop, so only drawing is timed.
    const shared_ptr<IDrunRenderer> renderer = IDrunRenderer::create(getSDK());
    for (auto _ : state)
        renderer->renderToFrameBuffers(content, parameters, planes);
}
// The second argument doubles the squares, which shows how the time grows with their number.
BENCHMARK(drawing)->Unit(benchmark::kMillisecond)->MeasureProcessCPUTime()->Arg(20'000)->Arg(40'000);

// Planning and drawing together.
void flattening(benchmark::State& state) {
    const shared_ptr<IDocumentAssembly> assembly = openPages("/Half gs " + scatterSquares(state.range(0)), 1);
    const shared_ptr<IPage> page = readPages(assembly).at(0);
    for (auto _ : state) {
        const shared_ptr<IRendererTransform> flattener = IRendererTransform::create(getSDK());
        flattener->setFlattenTransparency(true);
        // The same resolution and colour space as in drawing; otherwise the two times could not be
        // compared.
        flattener->setResolution(resolution);
        flattener->setTargetColorSpace(IDOMColorSpaceDeviceRGB::create(getSDK().get()));
        flattener->transformPage(page->clone());
    }
}
BENCHMARK(flattening)->Unit(benchmark::kMillisecond)->MeasureProcessCPUTime()->Arg(20'000)->Arg(40'000);

} // namespace
