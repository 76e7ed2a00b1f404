/*
 * Turns the active label font's criteria into something that HP-GL/2 labels can measure and draw.
 * Construction first settles on a stroke font or a PCL font and its size, then derives matrices
 * from the character size, slant and direction; the other methods only read those results. A label
 * translates each code, asks for its advance or box at the font's own size, converts moves with
 * the matrices and then draws. Strokes gather in a path that the caller hands to drawStrokes,
 * while PCL characters go straight to the device.
 */
#include "drunvexa/pcl5in/hpgl2/labelfont.h"

#include "drunvexa/pcl5in/hpgl2/painting.h"
#include "drunvexa/pcl5in/margins.h"
#include "drunvexa/pclfonts/symbolsets.h"

using DIZ::concat;

namespace DrunVexa::pcl5::hpgl2 {

namespace {

constexpr int32_t stickTypeface = 48, arcTypeface = 50;
constexpr int32_t symbolSetRomanExtension = symbolSetValue(0, 'E'), symbolSetAscii = symbolSetValue(0, 'U');

// All lengths are in ems.
struct FontProportions {
    double characterHeight;
    double lineSpacing, columnSpacing;
    double originOffset;
    double widthForCapHeight; // of the character whose size SI and SR state
};
// getBox gives a stick character two thirds of the cell in both directions. The two thirds cancel
// in widthForCapHeight, which leaves the ratio of the cell itself.
constexpr FontProportions stickProportions{stickCell.y, stickCell.y * 4 / 3, stickCell.x * 4 / 3, stickCell.x / 3,
                                           stickCell.x / stickCell.y};
constexpr FontProportions arcProportions{0.95, 1.33, 1, 0.25, 0.54};
constexpr FontProportions pclProportions{0.9, 1.2, 1, 0.25, 0.74};

const FontProportions& getProportions(std::optional<eStrokeFont> font) {
    if (!font)
        return pclProportions;
    return font == eStrokeFont::stick ? stickProportions : arcProportions;
}

} // namespace

// The stroke fonts also stand in for the very heavy weights, which only one of PCL's faces has.
bool asksForStrokeFont(const FontCharacteristics& wanted) {
    constexpr int32_t extraBold = 4, albertus = 4362, italic = 1;
    constexpr int32_t symbolSets[] = {symbolSetRomanExtension, symbolSetAscii, symbolSetRoman8,
                                      symbolSetValue(16, 'J')};
    // Weight 4 of typeface 4362 stays with PCL, but weight 5 of it goes to the strokes.
    // hairlineWeight, being 9999, passes this test with any typeface.
    const bool hasFace =
        wanted.typeface == stickTypeface || wanted.typeface == arcTypeface ||
        (wanted.strokeWeight >= extraBold && !(wanted.typeface == albertus && wanted.strokeWeight == extraBold));
    // Proportional text needs style 0, whereas fixed-pitch text is only turned away by style 1.
    const bool hasStyle = wanted.proportional ? wanted.style == 0 : wanted.style != italic;
    return hasFace && hasStyle && std::ranges::find(symbolSets, wanted.symbolSet) != std::end(symbolSets);
}

FontCriteria makeDefaultLabelFont() {
    FontCriteria font;
    font.wanted = {.symbolSet = symbolSetRoman8, .pitch = 9.06, .height = 11.5, .typeface = stickTypeface};
    return font;
}

// The order matters: setMatrices measures the cap height, which needs the font, m_size and
// m_isBitmap from selectFont. m_info points at the live settings, but the size and the matrices
// are worked out only here, so a changed setting needs a new object.
CLabelFont::CLabelFont(CPlotter& plotter) : m_plotter(&plotter), m_info(&plotter.env.characters) {
    selectFont();
    setMatrices();
}

void CLabelFont::selectFont() {
    FontState& fonts = m_plotter->context.mpe().label_font_info;
    const FontCriteria& criteria = fonts.get(fonts.active);
    m_wanted = criteria.wanted;
    // Criteria that are marked valid go to the PCL font even if they would ask for strokes.
    // m_strokeFont then stays empty, which is what the other methods test.
    if (!criteria.valid && asksForStrokeFont(m_wanted)) {
        m_strokeFont = m_wanted.proportional ? eStrokeFont::arc : eStrokeFont::stick;
        // Proportional text is sized by its height in points. Fixed-pitch text is sized so that
        // one stick cell fills one pitch: at 9.06 characters per inch, a cell is about 0.11 inch
        // wide, whatever height was asked for.
        m_size = m_wanted.proportional ? m_wanted.height * plotterUnitsPerPoint
                                       : plotterUnitsPerInch / m_wanted.pitch / stickCell.x;
    } else {
        m_pclFont = pcl5_get_current_font(m_plotter->context, fonts);
        m_size = m_pclFont.size * plotterUnitsPerPoint;
    }
    // With allowsBitmapFonts, stroke and scalable fonts follow the bitmap rules as well: no slant,
    // uniform size and quarter turns.
    m_isBitmap = m_info->allowsBitmapFonts || (!m_strokeFont && m_pclFont.getFace().isBitmap());
}

// A bitmap keeps its proportions.
Point CLabelFont::getSizeFactors(const LabelMeasure& size) const {
    constexpr double plotterUnitsPerCentimetre = 10 * plotterUnitsPerMillimetre;
    const Point area = m_plotter->env.config.p2 - m_plotter->env.config.p1;
    // A relative size is a percentage of the distance from P1 to P2. If P2 lies left of P1 or
    // below it, the unit is negative and the character is mirrored in that direction.
    const Point unit =
        size.relative ? Point{area.x / 100, area.y / 100} : Point{plotterUnitsPerCentimetre, plotterUnitsPerCentimetre};
    // Both are taken at the font's own size, so the factors below are ratios: a wanted width of
    // 300 plotter units for a letter 150 wide gives 2. A font without any size would divide by
    // zero, and keeps factors of 1 instead.
    const double height = getCapHeight(), width = height * getProportions(m_strokeFont).widthForCapHeight;
    if (width < tolerance)
        return {1, 1};
    const Point factors{size.value.x * unit.x / width, size.value.y * unit.y / height};
    // The stick font follows the wanted width and the others the wanted height. The absolute value
    // keeps bitmaps from being mirrored.
    const double uniform = std::abs(m_strokeFont == eStrokeFont::stick ? factors.x : factors.y);
    return m_isBitmap ? Point{uniform, uniform} : factors;
}

void CLabelFont::setMatrices() {
    const HPGL2ConfigInfo& config = m_plotter->env.config;
    const Point size = m_info->size ? getSizeFactors(*m_info->size) : Point{1, 1};
    // The smaller factor scales the pen, so that strokes don't clog a character that is squeezed
    // in one direction.
    m_strokeScale = std::min(std::abs(size.x), std::abs(size.y));
    double angle = 0;
    if (const std::optional<LabelMeasure>& direction = m_info->direction) {
        // A relative direction is also measured in the P1 to P2 area: (1, 1) in an area of 2000 by
        // 1000 runs at about 26.6 degrees, not 45.
        const Point along =
            direction->relative ? scaling(config.p2 - config.p1).map(direction->value) : direction->value;
        angle = std::atan2(along.y, along.x) * 180 / std::numbers::pi;
    }
    const Matrix toPlot = scaling(config.scaling ? Point{1, 1} : m_plotter->getPlotSizeFactors());
    // The slant moves a point sideways by its height times the slant: with 0.5, a point 200 above
    // the baseline moves by 100. It comes after the size, so it works on the final height, and
    // before the rotation, so it leans along the baseline.
    const Matrix slanted = concat(scaling(size), Matrix{1, 0, m_isBitmap ? 0 : m_info->slant, 1});
    // Without the slant, advances and line feeds stay square to the text direction.
    m_direction = concat(concat(scaling(size), rotation(angle)), toPlot);
    m_slanted = concat(concat(slanted, rotation(angle)), toPlot);
    // Halfway between two quarters, a bitmap takes the one before, or is upright if that is one of the two.
    const double turn = angle < 0 ? angle + 360 : angle;
    // At 45 degrees, 45 / 90 - 0.5 is 0 and the tolerance keeps the result at 0, while 46 degrees
    // gives 1. At 135 degrees the result is 1, and from 315 on it is upright again.
    const double quarters = turn > 315 - tolerance ? 0 : std::ceil(turn / 90 - 0.5 - tolerance);
    m_glyph = m_isBitmap ? concat(concat(slanted, rotation(90 * quarters)), toPlot) : m_slanted;
}

// toLabelFrame inverts m_direction, so callers must ask this before they measure or draw.
bool CLabelFont::isDegenerate() const {
    Matrix unused;
    return m_size < tolerance || !DIZ::invertMatrix(m_glyph, unused) || !DIZ::invertMatrix(m_direction, unused);
}

std::optional<uint16_t> CLabelFont::translate(uint16_t code) const {
    constexpr uint16_t upperHalf = 128, firstUpperCharacter = 160;
    if (!m_strokeFont)
        return m_info->transparentData || pcl5_char_is_printable(m_pclFont.symbolset_type, code) ? std::optional(code)
                                                                                                 : std::nullopt;
    // Control codes are printed only in transparent data.
    if (code < ' ')
        return m_info->transparentData ? std::optional(code) : std::nullopt;
    if (code >= upperHalf && code < firstUpperCharacter)
        return std::nullopt;
    const bool hasSevenBits = m_wanted.symbolSet == symbolSetRomanExtension || m_wanted.symbolSet == symbolSetAscii;
    if (hasSevenBits && code >= upperHalf)
        return ' ';
    // The Roman Extension set is reached through the upper half of the stroke font: code 33
    // becomes 161.
    return m_wanted.symbolSet == symbolSetRomanExtension ? code + upperHalf : code;
}

Pcl5Character CLabelFont::mapCharacter(uint16_t code) const {
    return m_pclFont.font.mapCharacter(code, m_info->turnsCharacters ? eTextPath::vertical : eTextPath::horizontal);
}

double CLabelFont::getAdvance(uint16_t code) const {
    constexpr double unitsPerPlotterUnit = unitsPerInch / plotterUnitsPerInch;
    const double stretch = 1 + m_info->extraSpace.x;
    if (m_strokeFont)
        return getStrokeAdvance(*m_strokeFont, code) * m_size * stretch;
    const Pcl5Character character = mapCharacter(code);
    // Fixed-pitch fonts and characters without a glyph advance by the font's hmi. The distance is
    // rounded in PCL units before it becomes plotter units, and extra space is added after that:
    // 0.5 makes it half as long again.
    const double points =
        character.hasGlyph && !m_pclFont.isFixedPitch() ? character.advance * m_pclFont.size : m_pclFont.hmi;
    return pcl5_round_to_pcl_unit(m_plotter->context.page(), points * unitsPerPoint) / unitsPerPlotterUnit * stretch;
}

double CLabelFont::getVerticalAdvance() const {
    // Extra space in x runs along the text path, so it applies here although the path is vertical.
    return getProportions(m_strokeFont).characterHeight * m_size * (1 + m_info->extraSpace.x);
}

double CLabelFont::getLineSpacing() const {
    const FontProportions& proportions = getProportions(m_strokeFont);
    const bool inColumns = m_info->path == eLabelPath::down || m_info->path == eLabelPath::up;
    return (inColumns ? proportions.columnSpacing : proportions.lineSpacing) * m_size * (1 + m_info->extraSpace.y);
}

// Downloads often have only the letters that their job prints, and no M to measure.
double CLabelFont::getCapHeight() const {
    constexpr double usualCapHeight = 0.7; // ems
    const double height = getBox('M').height;
    return height < tolerance ? usualCapHeight * m_size : height;
}

double CLabelFont::getOriginOffset() const { return getProportions(m_strokeFont).originOffset * m_size; }

// The box is at the font's own size, before the size factors and the slant. A missing glyph or one
// without marks gives a box of zeros, so that callers can do sums with it.
Rect CLabelFont::getBox(uint16_t code) const {
    Rect box = DIZ::emptyRect;
    if (m_strokeFont == eStrokeFont::stick) {
        box = {0, 0, stickCell.x * 2 / 3, stickCell.y * 2 / 3};
    } else if (m_strokeFont) {
        box = makeStrokeGlyph(*m_strokeFont, code, {}).getBounds(false);
    } else if (const Pcl5Character character = mapCharacter(code); character.hasGlyph) {
        box = m_pclFont.font.face->getGlyphBounds(character.glyph);
    }
    DIZ::transformRectBounds(scaling({m_size, m_size}), box);
    return box.isEmpty() ? Rect{} : box;
}

void CLabelFont::draw(uint16_t code, const Point& origin, CPcl5Path& strokes) const {
    // The glyph matrix comes first, so the origin is already in plotter units and isn't scaled or
    // turned. Stroke glyphs are made in ems and need m_size in front; for PCL fonts,
    // drawPclCharacter puts it in the font matrix.
    const Matrix toDevice = concat(concat(m_glyph, translation(origin.x, origin.y)), m_plotter->getCTM());
    if (m_strokeFont)
        strokes.append(makeStrokeGlyph(*m_strokeFont, code, concat(scaling({m_size, m_size}), toDevice)).getElements(),
                       {});
    else
        drawPclCharacter(code, toDevice);
}

void CLabelFont::drawCentred(uint16_t code, const Point& centre) const {
    constexpr double bitmapHeightForCapHeight = 1.2;
    const Rect box = getBox(code);
    // The height is counted from the baseline, so a descender doesn't shift the character.
    const double top = m_isBitmap ? bitmapHeightForCapHeight * getCapHeight() : box.y + box.height;
    CPcl5Path strokes;
    draw(code, centre + m_glyph.map(Point{-(box.x + box.width / 2), -top / 2}), strokes);
    drawStrokes(strokes);
}

void CLabelFont::drawStrokes(const CPcl5Path& strokes) const {
    // The pen's width in millimetres for each point of the size, and the factor for each step of the weight.
    constexpr double stickWidth = stickCell.y * 2 / 3 * 0.1 * 25.4 / 72, arcWidth = 0.019, weightStep = 1.13;
    constexpr LineShape rounded{eLineEnd::round, eLineJoin::round};
    const eCharacterFill fill = m_info->fill;
    const int32_t pen =
        fill == eCharacterFill::edgeOnly ? m_info->edgePen.value_or(m_plotter->env.pen) : m_plotter->env.pen;
    // The path is empty after PCL characters, which draw themselves. Edges in pen 0 aren't drawn.
    if (!strokes.hasCurrentPoint() || (fill == eCharacterFill::edgeOnly && pen == 0))
        return;
    if (fill >= eCharacterFill::filled)
        selectFillPaint(*m_plotter);
    else
        selectSolidPaint(*m_plotter, pen);
    // Weight 0 gives a factor of 1, weight 3 about 1.44 and weight -3 about 0.69. A factor of 0
    // requests the hairline.
    const double weight = m_wanted.strokeWeight == hairlineWeight ? 0 : std::pow(weightStep, m_wanted.strokeWeight);
    const double width = widthFromMillimetres(*m_plotter, (m_strokeFont == eStrokeFont::stick ? stickWidth : arcWidth) *
                                                              m_size / plotterUnitsPerPoint * weight * m_strokeScale);
    (fill == eCharacterFill::filled ? strokeInLineType : strokeSolid)(*m_plotter, strokes, width, rounded);
}

void CLabelFont::drawPclCharacter(uint16_t code, const Matrix& toDevice) const {
    constexpr double edgeWidth = 0.004; // millimetres for each point of the size
    CVexaDevice& device = m_plotter->context.device;
    CPcl5GraphicsState& graphics = device.getGraphicsState();
    const Pcl5Character character = mapCharacter(code);
    const eCharacterFill fill = m_info->fill;
    // Solid characters get an edge only if an edge pen is set; the other kinds fall back on the
    // current pen.
    const int32_t edgePen = m_info->edgePen.value_or(fill == eCharacterFill::solid ? 0 : m_plotter->env.pen);
    const bool hatched = !m_isBitmap && fill >= eCharacterFill::filled && m_plotter->env.fill.style.isHatched();
    const bool edged = !m_isBitmap && fill != eCharacterFill::filled && edgePen != 0;
    graphics.font = m_pclFont.font;
    graphics.fontMatrix = scaling({m_size, m_size});
    CPcl5Path outline;
    // The device builds the outline in its own path, which is cleared first so that nothing older
    // is painted with it. The copy serves both the hatching and the edge.
    if (hatched || edged) {
        graphics.ctm = toDevice;
        graphics.path = {};
        device.charPath(character, {});
        outline = graphics.path;
    }

    // A bitmap has no edge: it is drawn whole in the edge's pen.
    if (hatched) {
        fillWithFillType(*m_plotter, outline, DIZ::eFillEvenOdd);
    } else if (fill != eCharacterFill::edgeOnly || (m_isBitmap && edgePen != 0)) {
        if (fill >= eCharacterFill::filled)
            selectFillPaint(*m_plotter);
        else
            selectSolidPaint(*m_plotter, fill == eCharacterFill::edgeOnly ? edgePen : m_plotter->env.pen);
        // This is needed here too, as the block above is skipped for characters without hatching
        // or edge.
        graphics.ctm = toDevice;
        device.showChar(character, {}, true);
    }
    // The edge comes last, on top of the fill. At 12 points it is 0.048 millimetres wide before
    // the stroke scale.
    if (edged && !outline.getBounds(true).isEmpty()) {
        selectSolidPaint(*m_plotter, edgePen);
        strokeSolid(*m_plotter, outline, widthFromMillimetres(*m_plotter, edgeWidth * m_pclFont.size * m_strokeScale),
                    m_plotter->env.line.shape);
    }
}

} // namespace DrunVexa::pcl5::hpgl2
