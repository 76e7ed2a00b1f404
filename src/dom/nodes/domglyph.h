// A single glyph: one of a run, or the drawn glyph of a Type 3 font.
#pragma once

#include "dom/nodes/domnode.h"

namespace DIZ {

// A glyph has no lock, so a shared one must only be read. The children of a Type 3 glyph are its content.
class IDOMGlyph : public IDOMNode {
public:
    // All lengths are in ems.
    struct Data : CClassParams {
        DOM_RECORD(Data);
        bool advanceAdjusted = false; // If true, advance and yAdvance replace the font's nominal advance.
        double advance = 0;
        double yAdvance = 0;
        double uOffset = 0; // This offset runs along the baseline.
        double vOffset = 0; // This offset runs up from the baseline.
        CEDLU32String characters;
        uint16_t glyphIndex = 0;
        shared_ptr<IDOMGlyphName> glyphName;
        Rect bounds = emptyRect; // The bounds are empty if they aren't known.
        bool colored = false;    // A coloured glyph paints its own colours and ignores the run's fill.
        double nominalAdvance = 0;
    };

    static shared_ptr<IDOMGlyph> create(IEDLClassFactory* factory, Data& data);
    static shared_ptr<IDOMGlyph> createFromValues(IEDLClassFactory* factory, bool advanceAdjusted, double advance,
                                                  double yAdvance, double uOffset, double vOffset,
                                                  const CEDLU32String& characters, uint16_t glyphIndex,
                                                  const shared_ptr<IDOMGlyphName>& glyphName, const Rect& bounds,
                                                  bool colored, double nominalAdvance);

    virtual bool isAdvanceAdjusted() const = 0;
    virtual void setAdvanceAdjusted(bool adjusted) = 0;
    virtual uint16_t getGlyphIndex() const = 0;
    virtual CEDLU32String getCharacters() const = 0;
    // Returns false unless the glyph stands for exactly one character.
    virtual bool getSingleCharacter(char32_t& character) const = 0;
    virtual shared_ptr<IDOMGlyphName> getGlyphName() const = 0;
    virtual bool getGlyphNameText(CEDLString& name) const = 0; // Returns false if the glyph has no name.
    virtual double getAdvance() const = 0;
    virtual double getYAdvance() const = 0;
    virtual double getUOffset() const = 0;
    virtual double getVOffset() const = 0;
    virtual Rect getGlyphBounds() const = 0;
    virtual bool isColored() const = 0;
    virtual void setColored(bool colored) = 0;
    virtual double getNominalAdvance() const = 0;
    virtual Data getData() const = 0;
};

} // namespace DIZ
