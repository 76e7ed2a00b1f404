// These functions read what a form field says of its text, such as its default appearance (/DA), and break its value
// into lines.
#pragma once

#include "drunvexa/form.h"
#include "drunvexa/pdfdoc/filespecreader.h"

#include <functional>
#include <map>

namespace DrunVexa {

// The entries of a widget and of the fields above it. Each field is looked up once, when an entry is sought there.
class CInheritedFieldEntries {
public:
    CInheritedFieldEntries(const shared_ptr<IPDFDictionary>& widget, const PDFResolver& resolve)
        : m_resolve(resolve), m_levels{widget} {}

    // Returns the unresolved entry of the widget, or of the nearest field above it that has one. The result is null if
    // none has. If a level is asked for, it tells how many fields lie between the entry and the widget.
    shared_ptr<IPDFObject> find(const CEDLString& key, size_t* level = nullptr);

private:
    const PDFResolver m_resolve;
    std::vector<shared_ptr<IPDFDictionary>> m_levels; // Null stands for the end, once it is known.
};

// Returns the colour components that the first g, rg or k operator sets. The result is empty if there is no such
// operator or it lacks operands.
std::vector<double> parseDefaultAppearanceColor(std::string_view appearance);

// Returns the default appearance with another font before its own. Of two fonts, the first one counts.
CEDLString prependDefaultAppearanceFont(const CEDLString& appearance, const CDefaultAppearanceFont& font);

// Returns the default appearance with another size of its text.
CEDLString scaleDefaultAppearanceFont(const CEDLString& appearance, double factor);

// Returns the default appearance with another name for its font, if the map has one.
CEDLString renameDefaultAppearanceFont(const CEDLString& appearance, const std::map<CEDLString, CEDLString>& names);

// Returns the unresolved font that the form's resources have under this name, or null if they have none.
shared_ptr<IPDFObject> findFieldFont(const IPDFDictionary& form, const CEDLString& resourceName,
                                     const PDFResolver& resolve);
// Returns that font's own name, or nothing.
CEDLString findFieldFontName(const IPDFDictionary& form, const CEDLString& resourceName, const PDFResolver& resolve);

// Tells whether a file has the font's program.
bool isEmbeddedFont(const shared_ptr<IPDFObject>& font, const PDFResolver& resolve);

struct CFieldLine {
    DIZ::CEDLU32String text;
    float width = 0;         // The width is in ems.
    float trailingSpace = 0; // This is the part of the width that white space at the line's end takes.
};
// It gives a character's advance in ems.
using GlyphAdvances = std::function<float(char32_t)>;

// Puts all the text on one line, and drops its line ends.
CFieldLine layOutSingleLine(const DIZ::CEDLU32String& text, const GlyphAdvances& getAdvance);
// Breaks the text at line ends and between words, and within a word that is longer than a line. Every line takes at
// least one character.
std::vector<CFieldLine> layOutLines(const DIZ::CEDLU32String& text, const GlyphAdvances& getAdvance, float lineWidth);

} // namespace DrunVexa
