#include "drunvexa/pcl5in/device/glyphs.h"

#include "common/support/glyphsclusters.h"
#include "dom/paint/dombrush.h"
#include "dom/resources/domfont.h"
#include "dom/nodes/domglyphs.h"
#include "dom/nodes/domgroup.h"
#include "dom/nodes/dompath.h"

using namespace DIZ;

namespace DrunVexa::pcl5 {

namespace {

// How far a character may stand from the one before it and still join its run, in ems.
constexpr double maxAdvance = 1.5;
constexpr double maxRise = 0.5;

// Only the codes whose result doesn't depend on the page can paint overlapping glyphs at once.
bool usesDestination(uint8_t code) { return ((code >> 1 ^ code) & 0x55) != 0; }

// Lengths in a run's indices are hundredths of an em.
void appendCluster(IGlyphsClusters& clusters, const Pcl5Character& character, double rise) {
    CGlyphsCluster& cluster = clusters.appendNewCluster();
    cluster.codePoints = character.text;
    CIndicesGlyph& glyph = cluster.glyphs.emplace_back();
    glyph.index = character.glyph;
    if (const auto offset = float((rise + character.sidewaysShift) * 100); offset != 0)
        glyph.vOffset = offset;
}

} // namespace

CGlyphsAccumulator::CGlyphsAccumulator(CPcl5Canvas& canvas) : m_canvas(canvas), m_clusters(IGlyphsClusters::create()) {}
CGlyphsAccumulator::~CGlyphsAccumulator() = default;

bool CGlyphsAccumulator::hasPaint(const CPcl5GraphicsState& state, const CRopMode& mode) const {
    return m_paint.color == state.color && m_paint.mode == mode && m_paint.pattern == state.pattern &&
           m_paint.clips == state.clips;
}

void CGlyphsAccumulator::setPaint(const Pcl5Paint& paint) {
    flush();
    m_paint = paint;
    if (m_space)
        m_space->brush = nullptr;
}

bool CGlyphsAccumulator::isInSpace(const Matrix& emToDevice) const {
    if (!m_space)
        return false;
    const Matrix& own = m_space->toDevice;
    return Matrix{own.a, own.b, own.c, own.d, emToDevice.e, emToDevice.f} == emToDevice;
}

bool CGlyphsAccumulator::join(const Pcl5PlacedCharacter& placed) {
    if (!m_run || m_run->sideways != placed.character.sideways || m_run->isLabel != placed.isLabel ||
        m_run->font != placed.font.face->getDOMFont() || !isInSpace(placed.emToDevice))
        return false;
    const Point origin = m_space->fromDevice.map(placed.emToDevice.e, placed.emToDevice.f);
    const double advance = origin.x - m_run->penX, rise = m_run->origin.y - origin.y;
    // The offsets of a sideways glyph count in its own directions.
    const double riseLimit = m_run->sideways ? 1e-6 : maxRise;
    if (advance < 0 || advance > maxAdvance || std::abs(rise) > riseLimit)
        return false;
    m_clusters->getCluster(m_clusters->getCount() - 1).glyphs[0].advance = float(advance * 100);
    appendCluster(*m_clusters, placed.character, rise);
    m_run->penX = origin.x;
    return true;
}

void CGlyphsAccumulator::addGlyph(const Pcl5PlacedCharacter& placed) {
    if (join(placed))
        return;
    flush();
    // A space of its own places a run most exactly. But each character of opaque text is a run, and would get a
    // pattern.
    const bool sharesPattern = !m_paint.mode.sourceTransparent && !m_paint.isSolid();
    if (!sharesPattern || !isInSpace(placed.emToDevice)) {
        m_space.reset();
        Matrix fromDevice;
        if (!invertMatrix(placed.emToDevice, fromDevice))
            return;
        m_space = CSpace{placed.emToDevice, fromDevice, nullptr};
    }
    m_run = CRun{placed.font.face->getDOMFont(), placed.character.sideways, placed.isLabel,
                 placed.font.face->getInfo().hasHeavyStrokes,
                 m_space->fromDevice.map(placed.emToDevice.e, placed.emToDevice.f)};
    appendCluster(*m_clusters, placed.character, 0);
    if (!m_paint.mode.sourceTransparent) {
        m_run->cell = placed.font.face->getGlyphBounds(placed.character.glyph);
        transformRectBounds(Matrix{1, 0, 0, -1, m_run->origin.x, m_run->origin.y}, m_run->cell);
    }
    if (!m_paint.mode.sourceTransparent || usesDestination(m_paint.mode.code))
        flush();
}

shared_ptr<IDOMGlyphs> CGlyphsAccumulator::createRun(const CRun& run,
                                                     const shared_ptr<IGlyphsClusters>& clusters) const {
    // Simulated bold moves the glyphs up and to the right by the width that it adds to each edge.
    constexpr double addedToEdge = 0.01;
    Point origin = run.origin;
    if (run.hasHeavyStrokes)
        origin = {origin.x - addedToEdge, origin.y + addedToEdge};
    const shared_ptr<IDOMGlyphs> glyphs = IDOMGlyphs::create(m_canvas.getFactory(), {}, 1, origin, nullptr, run.font);
    if (run.hasHeavyStrokes)
        glyphs->setStyleSimulations(IDOMGlyphs::eStyleBold);
    glyphs->setSideways(run.sideways);
    glyphs->setFromClusters(clusters);
    return glyphs;
}

shared_ptr<IDOMGlyphs> CGlyphsAccumulator::createGlyphs(const CPcl5Font& font, const Pcl5Character& character) const {
    const shared_ptr<IGlyphsClusters> clusters = IGlyphsClusters::create();
    appendCluster(*clusters, character, 0);
    return createRun({font.face->getDOMFont(), character.sideways, false, font.face->getInfo().hasHeavyStrokes, {}},
                     clusters);
}

shared_ptr<IDOMNode> CGlyphsAccumulator::createCell(const shared_ptr<IDOMBrush>& brush) const {
    IEDLClassFactory* factory = m_canvas.getFactory();
    return IDOMPathNode::create(factory, IDOMPathGeometry::createFromRect(factory, m_run->cell), brush,
                                concat(m_space->toDevice, deviceToPage));
}

shared_ptr<IDOMNode> CGlyphsAccumulator::putOnWhiteCell(const shared_ptr<IDOMNode>& glyphs) const {
    IEDLClassFactory* factory = m_canvas.getFactory();
    // The clip tells the flattener how large the group is.
    const shared_ptr<IDOMNode> group = IDOMGroup::create(
        factory, Matrix(),
        IDOMPathGeometry::createFromRect(factory, m_run->cell, true, concat(m_space->toDevice, deviceToPage)));
    group->appendChild(createCell(m_canvas.getBrushes().getSolidBrush(Pcl5Color::white())));
    group->appendChild(glyphs);
    return group;
}

// The node for the pending run; null when it leaves the page as it is.
shared_ptr<IDOMNode> CGlyphsAccumulator::paint(const shared_ptr<IDOMGlyphs>& glyphs) {
    CPcl5Brushes& brushes = m_canvas.getBrushes();
    // Under the usual code the white of a colour pattern always paints in text.
    const bool isPlainColor =
        m_paint.mode.code == ropSourceOrPaint && !m_paint.isSolid() && m_paint.pattern.bitmap->colour;
    const bool isClear = m_paint.mode.paintTransparent && !isPlainColor;
    const ePatternGround ground = isClear ? ePatternGround::transparent : ePatternGround::white;
    shared_ptr<IDOMBrush>& brush = m_space->brush;
    if (!brush)
        brush = brushes.getBrush(m_paint.color, m_paint.pattern, m_space->toDevice, ground);
    glyphs->setFill(brush);
    glyphs->setRenderTransform(concat(m_space->toDevice, deviceToPage));

    CRopMode mode = m_paint.getEffectiveMode();
    const bool isOpaque = !std::exchange(mode.sourceTransparent, false);
    const bool hasCell = m_run->cell.width > 0 && m_run->cell.height > 0;
    if (mode.code == ropSourceOrPaint || (mode.code == ropCopyPaint && !mode.paintTransparent)) {
        if (isOpaque && hasCell && !m_run->isLabel)
            return putOnWhiteCell(glyphs);
        return glyphs;
    }
    if (!isOpaque)
        return createRopGroupForShape(m_canvas.getFactory(), mode, glyphs);
    if (!hasCell)
        return nullptr;
    glyphs->setFill(brushes.getSolidBrush(Pcl5Color::black()));
    return createRopGroup(m_canvas.getFactory(), mode, putOnWhiteCell(glyphs), createCell(brush),
                          eRopChildOrder::sourceFirst);
}

void CGlyphsAccumulator::flush() {
    if (!m_run)
        return;
    if (const shared_ptr<IDOMNode> node = paint(createRun(*m_run, m_clusters)))
        m_canvas.append(node, m_paint.clips);
    m_clusters->clear();
    m_run.reset();
}

} // namespace DrunVexa::pcl5
