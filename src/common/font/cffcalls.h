// Which subroutines of a CFF font its glyphs call. Subsets drop the others.
#pragma once

#include "controller/text/edlstring.h"

#include <vector>

namespace DIZ {

class CCFFFont;

// Calls count from this subroutine on in a font that has this many.
constexpr int getSubrBias(uint32_t count) { return count < 1240 ? 107 : count < 33900 ? 1131 : 32768; }

class CCFFCalls {
public:
    explicit CCFFCalls(const CCFFFont& font);

    // The font is the one above. The glyph need not be in it yet.
    void addGlyph(const CCFFFont& font, const CEDLString& charString, uint32_t fd);

    bool callsGlobalSubr(uint32_t index) const { return m_global.at(index); }
    bool callsLocalSubr(uint32_t index, uint32_t fd) const { return m_local.at(fd).at(index); }

private:
    class Runner;
    void takeAll();

    std::vector<bool> m_global;
    std::vector<std::vector<bool>> m_local; // for each Font DICT
    size_t m_budget; // This many instructions may still be followed. At 0 every subroutine counts as called.
};

} // namespace DIZ
