/*
 * Turns drawing calls into finished pages. A drawn mark takes its paint from the graphics state
 * and the raster operation and goes to the canvas, directly for paths and through an accumulator
 * for characters and images. The accumulators hold work back, so marks of another kind flush them
 * first, which keeps the stacking order. endPage queues the page for takeCompletedPage and opens
 * the next.
 */
#include "drunvexa/pcl5in/device/device.h"

#include "drunvexa/drunvexa.h"
#include "drunvexa/pagelevelmetadata.h"
#include "drunvexa/printjob/tickets.h"

#include "controller/streams/tempstore.h"
#include "dom/resources/domfont.h"
#include "dom/nodes/domglyphs.h"
#include "dom/nodes/dompage.h"
#include "dom/nodes/dompath.h"

using namespace DIZ;

namespace DrunVexa::pcl5 {

CVexaDevice::CVexaDevice(const shared_ptr<CDrunVexa>& root, const Pcl5PageSetup& setup, IMediaSizeResolver* resolver)
    : m_root(root), m_resolver(resolver), m_sheet(selectSheet({}, {}, nullptr)), m_canvas(root.get()),
      m_glyphs(m_canvas), m_images(m_canvas, root->getTempStore()) {
    setPageDevice(setup);
}

CVexaDevice::~CVexaDevice() = default;

void CVexaDevice::setPageDevice(const Pcl5PageSetup& setup) {
    m_setup = setup;
    m_sheet = selectSheet(setup, m_sheet, m_resolver);
    beginPage();
}

void CVexaDevice::beginPage() {
    m_pageHasMarks = false;
    m_canvas.beginPage(m_sheet.width * pointsToPageUnits, m_sheet.height * pointsToPageUnits);
    m_state.reset();
}

void CVexaDevice::endPage(bool isMonochrome) {
    constexpr uint64_t marksInMemoryOfPage = 50;
    m_markCount += marksInMemoryOfPage;
    // Pending images and text must reach the canvas before takePage gives its page away.
    m_images.flush();
    m_glyphs.flush();
    const shared_ptr<IDOMFixedPage> content = m_canvas.takePage();
    // Metadata is built in full when there is none to follow or the setup or sheet has changed.
    // The comparison needs the old values, which are therefore replaced afterwards.
    m_lastMetadata = m_lastMetadata && m_setup == m_lastSetup && m_sheet == m_lastSheet
                         ? makeMetadataOfNextPage(m_root, *m_lastMetadata)
                         : buildPageMetadata(m_root, m_setup, m_sheet);
    m_lastSetup = m_setup;
    m_lastSheet = m_sheet;
    // isDrawing goes by m_pageIndex, so this must precede the increment: with 2 as first drawn
    // page, pages 0 and 1 get no content.
    m_completedPages.push_back({isDrawing() ? content : nullptr, m_lastMetadata, isMonochrome});
    ++m_pageIndex;
    beginPage();
}

CParsedPage CVexaDevice::takeCompletedPage() {
    CParsedPage page = std::move(m_completedPages.front());
    m_completedPages.pop_front();
    return page;
}

// Draws what is pending. Returns false on a page that isn't drawn.
bool CVexaDevice::beginMark() {
    ++m_markCount;
    m_pageHasMarks = true;
    m_images.flush();
    m_glyphs.flush();
    return isDrawing();
}

void CVexaDevice::fillPath(const CPcl5Path& path, eFillRule fillRule) {
    if (beginMark())
        m_canvas.fill(path, fillRule, getPaint());
}

void CVexaDevice::strokePath(const CPcl5Path& path) {
    if (beginMark())
        m_canvas.stroke(path, m_state.stroke, m_state.ctm, getPaint());
}

void CVexaDevice::fillRectangle(const Rect& rectangle) {
    if (!beginMark())
        return;
    // The bounds are in device space, so a turned rectangle fills its upright bounding box. A
    // width of 0.3 grows to 1 from the same left edge.
    Rect area = rectangle;
    transformRectBounds(m_state.ctm, area);
    CPcl5Path path;
    path.rectangle({area.x, area.y}, {area.x + std::max(area.width, 1.0), area.y + std::max(area.height, 1.0)}, {});
    Pcl5Paint paint = getPaint();
    // The canvas drops white paint under pattern transparency. Raster patterns keep the mode.
    if (paint.isSolid())
        paint.mode.paintTransparent = false;
    m_canvas.fill(path, eFillNonZero, paint);
}

// Returns the matrix from ems to user space. The y axis of the ems runs down, as in glyph runs.
Matrix CVexaDevice::getEmToUser(const Point& origin) const {
    // The translation comes last, so the font matrix doesn't scale the origin.
    return concat(concat(Matrix{1, 0, 0, -1}, m_state.fontMatrix), translation(origin.x, origin.y));
}

// beginMark would flush the glyphs and end the run that this character may join.
void CVexaDevice::showChar(const Pcl5Character& character, const Point& origin, bool isLabel) {
    ++m_markCount;
    m_pageHasMarks = true;
    if (!isDrawing() || !character.hasGlyph)
        return;
    m_images.flush();
    if (!m_glyphs.hasPaint(m_state, m_ropMode))
        m_glyphs.setPaint(getPaint());
    m_glyphs.addGlyph({m_state.font, character, concat(getEmToUser(origin), m_state.getExactCTM()), isLabel});
}

void CVexaDevice::charPath(const Pcl5Character& character, const Point& origin) {
    m_pageHasMarks = true;
    IPcl5UnderlyingFont& face = *m_state.font.face;
    if (isDrawing() && character.hasGlyph && face.getDOMFont()->getFontType() != eFontType3) {
        face.completeDOMFont();
        const shared_ptr<IDOMPathGeometry> outline =
            m_glyphs.createGlyphs(m_state.font, character)->toPathNode()->getGeometry();
        m_state.path.append(getSimpleElements(*outline, true),
                            concat(concat(outline->getTransform(), getEmToUser(origin)), m_state.ctm));
    }
    // The current point moves even when no outline was added, as on undrawn pages.
    m_state.path.moveTo(origin, m_state.ctm);
}

void CVexaDevice::beginImage(const CPCL5Image& image, const Matrix& imageToUser) {
    if (!isDrawing())
        return;
    m_glyphs.flush();
    m_images.begin(image, concat(imageToUser, m_state.getExactCTM()), getPaint());
}

void CVexaDevice::addImageRows(ByteSpan row, uint32_t usedWidth, uint32_t count) {
    // Rows mark the page even if it isn't drawn.
    m_pageHasMarks = true;
    if (isDrawing() && count > 0)
        m_images.addRows(row, usedWidth, count);
}

} // namespace DrunVexa::pcl5
