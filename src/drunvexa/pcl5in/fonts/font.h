// Faces, and fonts: a face together with the symbol set that its text is in.
#pragma once

#include "drunvexa/pcl5in/fonts/symbolset.h"

namespace DIZ {
class IDOMFont;
}

namespace DrunVexa::pcl5 {

// Courier of medium weight has thin strokes. Jobs can ask the printer for a darker version of it.
enum class eCourier : uint8_t { regular, dark };

// Holds what font selection knows of a face.
struct Pcl5FaceInfo {
    enum class eKind : uint8_t { builtIn, builtInCopy, linePrinter, downloaded };

    // A bound face has the codes of its own symbol set and takes no other set.
    bool isBound() const { return indexing == eIndexing::code; }
    bool isBitmap() const { return resolution > 0; }

    eKind kind = eKind::downloaded;
    eIndexing indexing = eIndexing::code;
    int32_t symbolSet = 0; // This is the set of a bound face, or the one that a copy was made with.
    eSymbolSetType symbolSetType = eSymbolSetType::eightBit;
    uint64_t complement = 0; // There is a bit for each collection of characters that the face lacks.
    int32_t typeface = 0;
    int32_t style = 0;
    int32_t strokeWeight = 0;
    uint16_t furtherWeights = 0; // The face claims to render these weights, too. Bit 0 stands for the weight -8.
    bool fixedPitch = false;
    double width = 0;             // A column has this width in ems. A face never has 0.
    double emScale = 1;           // Text is drawn so much larger than its size, to fill the columns.
    double underlineDistance = 0; // The line lies this many ems below the baseline.
    int32_t resolution = 0;       // A bitmap face has this many dots per inch.
    double bitmapHeight = 0;      // points
    bool hasHeavyStrokes = false; // The glyphs are drawn heavier than the font has them.
};

// Lengths are in ems.
struct Pcl5Character {
    bool hasGlyph = false; // Without a glyph nothing is drawn, and PCL text advances by a column.
    uint16_t glyph = 0;
    char32_t text = U' ';
    double advance = 0;
    bool sideways = false; // In vertical text the character is turned.
    double sidewaysShift = 0;
};

enum class eTextPath : bool { horizontal, vertical };

// Only one job's thread uses a face. Its font in the page model takes new glyphs until it is completed; later changes
// to the face go to a new font.
class IPcl5UnderlyingFont {
public:
    explicit IPcl5UnderlyingFont(const Pcl5FaceInfo& info) : m_info(info) {}
    virtual ~IPcl5UnderlyingFont() = default;

    const Pcl5FaceInfo& getInfo() const { return m_info; }
    // Returns an independent face with the same characters.
    virtual std::shared_ptr<IPcl5UnderlyingFont> clone() const = 0;
    // Returns such a copy as a soft font. A built-in face keeps the symbol set that it was selected with.
    std::shared_ptr<IPcl5UnderlyingFont> createSoftCopy(int32_t symbolSet) const;

    // The character is numbered as the face's indexing says.
    virtual Pcl5Character mapCharacter(uint16_t character, eTextPath path) = 0;
    // The bounds are in ems with y up. They are empty for a glyph without marks.
    virtual Rect getGlyphBounds(uint16_t glyph) = 0;
    virtual shared_ptr<DIZ::IDOMFont> getDOMFont() = 0;
    virtual void completeDOMFont() = 0;

    // Faces that weren't downloaded ignore these two calls. Malformed data throws.
    virtual void downloadCharacter(uint16_t /*character*/, ByteSpan /*data*/) {}
    virtual void deleteCharacter(uint16_t /*character*/) {}
    // Returns the memory that downloaded bitmaps take.
    virtual size_t getBitmapBytes() const { return 0; }

protected:
    IPcl5UnderlyingFont(const IPcl5UnderlyingFont&) = default;

    // Some downloads leave the pitch out. Their columns are as wide as Courier's.
    void setColumnWidth(double ems) { m_info.width = ems > 0 ? ems : 0.6; }

    Pcl5FaceInfo m_info;
};
using FacePtr = std::shared_ptr<IPcl5UnderlyingFont>;

struct CPcl5Font {
    Pcl5Character mapCharacter(uint16_t code, eTextPath path = eTextPath::horizontal) const {
        constexpr uint16_t lastCommonCode = 0x7F; // Nearly all sets agree on the codes up to here.
        if (missingSymbolSet != 0 && code > lastCommonCode)
            reportMissingSymbolSet();
        return face->mapCharacter(symbolSet ? symbolSet->mapCode(code, face->getInfo().indexing) : code, path);
    }

    FacePtr face;
    SymbolSetPtr symbolSet; // A bound face has none.
    int32_t symbolSetValue = 0;
    int32_t missingSymbolSet = 0; // The job has asked for this set, and gets Roman-8 in its place. 0 is none.

private:
    void reportMissingSymbolSet() const;
};

} // namespace DrunVexa::pcl5
