/*
 * Turns the pages of a test job into short strings that a test can compare. Characters are read
 * from the glyph nodes of the page, without rendering, while pictures are rendered first and then
 * described pixel by pixel.
 */
#include "drunvexa/pcl5in/pcl5test.h"

#include "dom/nodes/domglyphs.h"

using namespace DIZ;

namespace DrunVexa::pcl5 {

const std::string Pcl5Test::smallPage = "\033&f720i720J\033&l101a-180u0E\033*p0x0Y";

std::string Pcl5Test::withData(const std::string& command, const std::string& data, char letter) {
    return "\033" + command + std::to_string(data.size()) + letter + data;
}

std::string Pcl5Test::textOf(const shared_ptr<IDOMFixedPage>& page) {
    // Page coordinates are in 1/96 inch, and 96 * 75 = 7200. The shift then moves the origin to
    // the cursor's: a glyph at 96,96 is listed at 7200 - 1704 = 5496 and 7200 - 3600 = 3600.
    constexpr Matrix toCursorOrigin{75, 0, 0, 75, -1704, -3600};
    CEDLVector<shared_ptr<IDOMNode>> runs;
    page->findNodesOfType(eNodeGlyphs, runs, false);
    std::string text;
    for (const shared_ptr<IDOMNode>& node : runs) {
        const auto& run = static_cast<const IDOMGlyphs&>(*node);
        const double size = run.getFontRenderingEmSize();
        double pen = run.getOriginX();
        for (const IDOMGlyph::Data& glyph : run.getGlyphData()) {
            const Point place =
                concat(run.getRenderTransform(), toCursorOrigin).map(pen, run.getOriginY() - glyph.vOffset * size);
            const char32_t character = glyph.characters.at(0);
            text += text.empty() ? "" : " ";
            text += character < 128 ? std::string(1, char(character)) : "U" + std::to_string(character);
            text += "@" + std::to_string(std::lround(place.x)) + "," + std::to_string(std::lround(place.y));
            // Advances are fractions of the font size, and the pen moves before the render
            // transform applies.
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

} // namespace DrunVexa::pcl5
