// Gathers characters that come one by one into glyph runs.
#pragma once

#include "drunvexa/pcl5in/device/canvas.h"

namespace DIZ {
class IGlyphsClusters;
}

namespace DrunVexa::pcl5 {

struct Pcl5PlacedCharacter {
    const CPcl5Font& font;
    const Pcl5Character& character;
    Matrix emToDevice; // This leads from ems, with y down and the character's origin at (0, 0).
    bool isLabel;      // HP-GL/2 text, which never has white cells
};

class CGlyphsAccumulator {
public:
    explicit CGlyphsAccumulator(CPcl5Canvas& canvas);
    ~CGlyphsAccumulator();

    // Tells whether the pending run is painted in this way. Asking saves the caller a copy of the paint for each
    // character.
    bool hasPaint(const CPcl5GraphicsState& state, const CRopMode& mode) const;
    // Draws the pending run; what follows is painted in this way.
    void setPaint(const Pcl5Paint& paint);
    void addGlyph(const Pcl5PlacedCharacter& placed);
    // Draws the pending run, if there is one.
    void flush();

    // Creates a run of one character, measured in ems and without a fill.
    shared_ptr<DIZ::IDOMGlyphs> createGlyphs(const CPcl5Font& font, const Pcl5Character& character) const;

private:
    // What the glyphs are measured in: that of the run's first character, or of an earlier one with the same matrix but
    // for its place. Runs that share it share their brush, too.
    struct CSpace {
        Matrix toDevice;
        Matrix fromDevice;
        shared_ptr<DIZ::IDOMBrush> brush; // It is null until a run needs it.
    };
    struct CRun {
        shared_ptr<DIZ::IDOMFont> font;
        bool sideways;
        bool isLabel;
        bool hasHeavyStrokes;
        Point origin;               // The first character stands here.
        double penX = origin.x;     // The last character stands here.
        Rect cell = DIZ::emptyRect; // A run of opaque text has one character, and this is its box.
    };

    bool isInSpace(const Matrix& emToDevice) const;
    bool join(const Pcl5PlacedCharacter& placed);
    shared_ptr<DIZ::IDOMGlyphs> createRun(const CRun& run, const shared_ptr<DIZ::IGlyphsClusters>& clusters) const;
    shared_ptr<DIZ::IDOMNode> createCell(const shared_ptr<DIZ::IDOMBrush>& brush) const;
    shared_ptr<DIZ::IDOMNode> putOnWhiteCell(const shared_ptr<DIZ::IDOMNode>& glyphs) const;
    shared_ptr<DIZ::IDOMNode> paint(const shared_ptr<DIZ::IDOMGlyphs>& glyphs);

    CPcl5Canvas& m_canvas;
    Pcl5Paint m_paint;
    std::optional<CSpace> m_space;
    std::optional<CRun> m_run;
    shared_ptr<DIZ::IGlyphsClusters> m_clusters; // There is one for each character of the run.
};

} // namespace DrunVexa::pcl5
