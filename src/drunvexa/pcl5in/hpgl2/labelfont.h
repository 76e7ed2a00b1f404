// The active font of labels at the size, slant and direction in force: its measures, and how its characters are drawn.
#pragma once

#include "drunvexa/pcl5in/hpgl2/plotter.h"
#include "drunvexa/pcl5in/hpgl2/strokefont.h"

namespace DrunVexa::pcl5::hpgl2 {

// This stroke weight asks for the thinnest line there is.
inline constexpr int32_t hairlineWeight = 9999;

// Returns the criteria that select the stick font.
FontCriteria makeDefaultLabelFont();
// The stroke fonts aren't among the font registry's faces.
bool asksForStrokeFont(const FontCharacteristics& wanted);

// A label font is a stroke font or one of PCL's. Measures are in the label frame: plotter units at the font's own size,
// with x along the baseline. They are valid until a command changes the font or its attributes.
class CLabelFont {
public:
    explicit CLabelFont(CPlotter& plotter);

    // A degenerate font has no size, so nothing can be drawn or measured with it.
    bool isDegenerate() const;
    // These convert a move between the label frame and plotter units. A move along glyphs follows their slant.
    Point toPlotter(const Point& move) const { return m_direction.map(move); }
    Point toPlotterAlongGlyphs(const Point& move) const { return m_slanted.map(move); }
    Point toLabelFrame(const Point& move) const { return inverse(m_direction).map(move); }

    // Returns the font's code for a code in a label, or nothing if that code isn't printed.
    std::optional<uint16_t> translate(uint16_t code) const;

    // These three include the extra space.
    double getAdvance(uint16_t code) const;
    double getVerticalAdvance() const;
    double getLineSpacing() const;
    // Returns the box around the marks of a character that stands at the origin.
    Rect getBox(uint16_t code) const;
    double getCapHeight() const;
    // Returns how far the label origins 11 to 19 keep the label away from the pen.
    double getOriginOffset() const;

    // The strokes of a stroke font are only added to the path, which drawStrokes draws: a label is one mark then
    // instead of one for each character.
    void draw(uint16_t code, const Point& origin, CPcl5Path& strokes) const;
    void drawStrokes(const CPcl5Path& strokes) const;
    void drawCentred(uint16_t code, const Point& centre) const;

private:
    void selectFont();
    void setMatrices();
    Point getSizeFactors(const LabelMeasure& size) const;
    Pcl5Character mapCharacter(uint16_t code) const;
    void drawPclCharacter(uint16_t code, const Matrix& toDevice) const;

    CPlotter* m_plotter;
    const HPGL2CharInfo* m_info;
    FontCharacteristics m_wanted;
    std::optional<eStrokeFont> m_strokeFont; // Without a stroke font, m_pclFont is used.
    FontInfo m_pclFont;
    double m_size = 0; // The em has this size.
    bool m_isBitmap = false;

    // These matrices lead from the label frame to plotter units.
    Matrix m_direction; // This one has the size and the direction.
    Matrix m_slanted;   // This one has the slant, too.
    Matrix m_glyph;     // This is the same, but a bitmap is only turned by whole quarters.
    double m_strokeScale = 1;
};

} // namespace DrunVexa::pcl5::hpgl2
