#include "drunvexa/pcl5in/pcl5test.h"

#include "dom/domglyphs.h"

using namespace DIZ;

namespace DrunVexa::pcl5 {

const std::string Pcl5Test::smallPage = "\033E\033&f720i720J\033&l101a-180u0E\033*p0x0Y";

std::string Pcl5Test::withData(const std::string& command, const std::string& data, char letter) {
    return "\033" + command + std::to_string(data.size()) + letter + data;
}

std::string Pcl5Test::bytes(std::initializer_list<int> values) { return {values.begin(), values.end()}; }

std::string Pcl5Test::words(std::initializer_list<int> values) {
    std::string text;
    for (const int value : values)
        text += bytes({value >> 8, value});
    return text;
}

shared_ptr<IDocumentAssembly> Pcl5Test::open(const std::string& job) {
    return input->open(shared_ptr<IInputStream>(
        IInputStream::createFromMemory(factory, job.data(), int64_t(job.size()), true, false)));
}

Pcl5Test::Pages Pcl5Test::pagesOf(const std::string& job) {
    const shared_ptr<IDocumentAssembly> assembly = open(job);
    Pages pages;
    for (uint32_t i = 0; i < assembly->getNumDocuments(); ++i) {
        const shared_ptr<IDocument> document = assembly->getDocument(i);
        for (uint32_t page = 0; page < document->getNumPages(); ++page)
            pages.push_back(document->getPage(page)->getContent());
    }
    assembly->throwInputError();
    return pages;
}

std::string Pcl5Test::textOf(const shared_ptr<IDOMFixedPage>& page) {
    constexpr Matrix toCursorOrigin{75, 0, 0, 75, -1704, -3600};
    CEDLVector<shared_ptr<IDOMNode>> runs;
    page->findNodesOfType(eNodeGlyphs, runs, false);
    std::string text;
    for (const shared_ptr<IDOMNode>& node : runs) {
        const auto& run = static_cast<const IDOMGlyphs&>(*node);
        const double size = run.getFontRenderingEmSize();
        double pen = 0;
        for (const IDOMGlyph::Data& glyph : run.getGlyphData()) {
            const Point place = concat(run.getRenderTransform(), toCursorOrigin).map(pen, -glyph.vOffset * size);
            const char32_t character = glyph.characters.at(0);
            text += text.empty() ? "" : " ";
            text += character < 128 ? std::string(1, char(character)) : "U" + std::to_string(character);
            text += "@" + std::to_string(std::lround(place.x)) + "," + std::to_string(std::lround(place.y));
            pen += glyph.advance * size;
        }
    }
    return text;
}

std::string Pcl5Test::textOf(const std::string& job) {
    std::string text;
    const char* separator = "";
    for (const shared_ptr<IDOMFixedPage>& page : pagesOf(job))
        text += std::exchange(separator, " | ") + textOf(page);
    return text;
}

std::string Pcl5Test::pictureOf(const std::string& job, uint32_t width, uint32_t height, double resolution) {
    return describe(render(pagesOf(job).at(0), resolution / 96), width, height);
}

std::string Pcl5Test::describe(const CPicture& picture, uint32_t width, uint32_t height) {
    std::string text;
    for (uint32_t y = 0; y < height; ++y) {
        text += y ? "/" : "";
        for (uint32_t x = 0; x < width; ++x) {
            const std::vector<int> pixel = picture.at(x, y);
            const bool isPrimary = std::ranges::all_of(pixel, [](int sample) { return sample == 0 || sample == 255; });
            text += isPrimary ? "#rgybmc."[(pixel[0] & 1) | (pixel[1] & 2) | (pixel[2] & 4)] : '?';
        }
    }
    return text;
}

uint32_t Pcl5Test::countInk(const CPicture& picture) {
    return uint32_t(std::ranges::count_if(picture.samples, [](uint8_t sample) { return sample < 128; })) / 3;
}

} // namespace DrunVexa::pcl5
