#include "drun/domdv/formextent.h"

#include <algorithm>

namespace DrunVexa {

bool CPlacedForms::add(const CFormExtent& form, uint64_t marksRead) {
    // Maps repeat their symbols, and sheets their labels, so a few levels may have many marks.
    constexpr uint32_t deep = 4;
    constexpr uint64_t mostDeepMarks = 1'000'000, mostMarks = 20'000'000;
    const bool isDeep = form.levels >= deep;
    if (m_count && (m_marks + form.marks > mostMarks + marksRead ||
                    (isDeep && m_deepMarks + form.marks > mostDeepMarks + marksRead)))
        return false;
    ++m_count;
    m_marks += form.marks;
    m_deepMarks += isDeep ? form.marks : 0;
    m_levels = std::max(m_levels, form.levels);
    return true;
}

bool CPlacedForms::addGlyph(const CFormExtent& glyph, uint64_t marksRead) {
    if (glyph.placesForms)
        return add(glyph, marksRead);
    m_marks += glyph.marks;
    return true;
}

} // namespace DrunVexa
