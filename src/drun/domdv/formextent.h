// How much a form shows, with all that the forms and drawn glyphs within it show. Where each form places the next one
// twice, a few kilobytes of forms stand for billions of marks, so some must be left out.
#pragma once

#include <cstdint>

namespace DrunVexa {

struct CFormExtent {
    uint64_t marks = 0;  // A form's marks count once for each time that it is placed.
    uint32_t levels = 0; // This counts the levels of forms that place more than one.
    bool lacksForms = false;
    bool placesForms = false; // Only glyphs that do can repeat more than text does.
};

// Adds up what one page, form or other content places.
class CPlacedForms {
public:
    // Returns false if the form is to be left out. Marks that were read from the document, `marksRead` in all, are no
    // repetition, so as many may come on top of the limits.
    bool add(const CFormExtent& form, uint64_t marksRead);
    // The same for a glyph of a Type 3 font, which is shared like a form. Text repeats its letters, so a glyph that has
    // only marks of its own is always kept.
    bool addGlyph(const CFormExtent& glyph, uint64_t marksRead);
    CFormExtent getExtent() const { return {m_marks, m_levels + (m_count > 1), m_lacksForms, m_count > 0}; }
    void noteLack() { m_lacksForms = true; }

private:
    uint64_t m_count = 0, m_marks = 0;
    uint64_t m_deepMarks = 0; // These are the marks of forms with many levels.
    uint32_t m_levels = 0;
    bool m_lacksForms = false;
};

} // namespace DrunVexa
