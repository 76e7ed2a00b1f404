// How much a form shows, with all that the forms and drawn glyphs within it show. Where each form places the next one
// twice, a few kilobytes of forms stand for billions of marks, so some must be left out.
#pragma once

#include <cstdint>

namespace DIZ {
class IDOMNode;
} // namespace DIZ

namespace DrunVexa {

struct CFormExtent {
    uint64_t marks = 0;  // A form's marks count once for each time that it is placed.
    uint64_t work = 0;   // These are the same marks, but those that take long to draw count for several.
    uint32_t levels = 0; // This counts the levels of forms that place more than one.
    bool lacksForms = false;
    bool placesForms = false; // Only glyphs that do can repeat more than text does.
};

// Adds the nodes of the tree, without what the forms in it show.
void addMarksOf(DIZ::IDOMNode& root, CFormExtent& extent);

// Adds up what one page, form or other content places.
class CPlacedForms {
public:
    // Returns false if the form is to be left out. Marks that were read from the document are no repetition, so their
    // work, `workRead` in all, may come on top of the limits.
    bool add(const CFormExtent& form, uint64_t workRead);
    // The same for a glyph of a Type 3 font, which is shared like a form. Text repeats its letters, so a glyph that has
    // only marks of its own is always kept.
    bool addGlyph(const CFormExtent& glyph, uint64_t workRead);
    CFormExtent getExtent() const { return {m_marks, m_work, m_levels + (m_count > 1), m_lacksForms, m_count > 0}; }
    void noteLack() { m_lacksForms = true; }

private:
    uint64_t m_count = 0, m_marks = 0, m_work = 0;
    uint64_t m_deepWork = 0; // This is the work of forms with many levels.
    uint32_t m_levels = 0;
    bool m_lacksForms = false;
};

} // namespace DrunVexa
