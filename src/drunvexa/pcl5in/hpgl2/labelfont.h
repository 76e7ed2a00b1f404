// The active font of labels at the size, slant and direction in force: its measures, and how its characters are drawn.
#pragma once

#include "drunvexa/pcl5in/hpgl2/plotter.h"
#include "drunvexa/pcl5in/hpgl2/strokefont.h"

namespace DrunVexa::pcl5::hpgl2 {

// The stroke weight of the thinnest line there is.
inline constexpr int32_t hairlineWeight = 9999;

// The stick font.
FontCriteria makeDefaultLabelFont();

// It is a stroke font or one of PCL's. Measures are in the label frame: plotter units at the font's own size, with x
// along the baseline. They are right until a command changes the font or its attributes.
class CLabelFont {
public:
    explicit CLabelFont(CPlotter& plotter);

    // When it has no size, nothing can be drawn or measured.
    bool isDegenerate() const;
    bool isBitmap() const { return m_isBitmap; }
    // A move in the label frame as one in plotter units. Along glyphs it follows their slant.
    Point toPlotter(const Point& move) const { return m_direction.map(move); }
    Point toPlotterAlongGlyphs(const Point& move) const { return m_slanted.map(move); }
    Point toLabelFrame(const Point& move) const { return inverse(m_direction).map(move); }

    // The font's code for one that a label holds; nothing when that isn't printed.
    std::optional<uint16_t> translate(uint16_t code) const;

    // These three include the extra space.
    double getAdvance(uint16_t code) const;
    double getVerticalAdvance() const;
    double getLineSpacing() const;
    // Around the marks of a character at the origin.
    Rect getBox(uint16_t code) const;
    double getCapHeight() const { return getBox('M').height; }
    // How far the label origins 11 to 19 keep the label away from the pen.
    double getOriginOffset() const;

    void draw(uint16_t code, const Point& origin) const;

private:
    void selectFont();
    void setMatrices();
    Point getSizeFactors(const LabelMeasure& size) const;
    Pcl5Character mapCharacter(uint16_t code) const;
    void drawStrokes(uint16_t code, const Matrix& toDevice) const;
    void drawPclCharacter(uint16_t code, const Matrix& toDevice) const;

    CPlotter* m_plotter;
    const HPGL2CharInfo* m_info;
    FontCharacteristics m_wanted;
    std::optional<eStrokeFont> m_strokeFont; // none: m_pclFont
    FontInfo m_pclFont;
    double m_size = 0; // of the em
    bool m_isBitmap = false;

    // From the label frame to plotter units.
    Matrix m_direction; // with size and direction
    Matrix m_slanted;   // with the slant, too
    Matrix m_glyph;     // as the last, but a bitmap is only turned by whole quarters
    double m_strokeScale = 1;
};

} // namespace DrunVexa::pcl5::hpgl2
