// The surroundings are what the nodes around a mark say about how it is painted.
#pragma once

#include "dom/domtypes.h"
#include "rip/graphics/transparency.h"

#include <cstdint>

namespace DIZ {

// The record holds no references, so a copy is all that it takes to come back to it.
struct CSurroundings {
    rip::tr_params transparency = {};
    // Colours blend in this space. Whoever sets it keeps it: threads that count references to one object hold each
    // other up.
    IDOMColorSpace* blendingSpace = nullptr;
    int32_t softMaskDepth = 0; // It counts the soft masks that are being painted, each within the one before.
    // True in a knockout group and in the groups within it: there even clear marks take away what lies beneath.
    bool knockout = false;
    bool hardEdges = false; // True within a canvas whose marks are drawn with hard edges.
    bool isInCell = false;  // True while a pattern's cell is recorded, which may serve knockout groups, too.
    // True while the cell of an uncoloured pattern is recorded: it overprints as the mark does that it fills.
    bool keepsOverprint = false;

    // ----- These begin anew in a pattern's cell.
    bool keepsColor = false;           // True within a glyph that is drawn in the text's colour.
    bool isInTranslucentGroup = false; // Also true within a group that has a mask or a blend mode.
    bool overprintIsSearched = false;  // The group around the marks, or one around that, was searched.

    // True where wholly transparent marks change nothing and are left out.
    bool dropsClearMarks() const { return !knockout && !isInCell; }
};

// While it lives, the surroundings may change. Then they are what they were, also after an exception. The devices have
// to be told separately (CPageContext::sentTransparency, sentHardEdges).
class CSurroundingsGuard {
public:
    explicit CSurroundingsGuard(CSurroundings& around) : m_around(around), m_before(around) {}
    ~CSurroundingsGuard() { m_around = m_before; }
    CSurroundingsGuard(const CSurroundingsGuard&) = delete;
    CSurroundingsGuard& operator=(const CSurroundingsGuard&) = delete;

private:
    CSurroundings& m_around;
    const CSurroundings m_before;
};

} // namespace DIZ
