/*
 * Maps standard font names to installed fonts. Both names are checked when an entry is set, so a
 * lookup needs no check.
 */
#include "drun/base35fonts.h"

#include "controller/edlerror.h"
#include "drunvexa/idrunvexa.h"
#include "rip/fonts/font.h"

namespace DIZ {

shared_ptr<CDrunBase35Fonts> CDrunBase35Fonts::create(const shared_ptr<DrunVexa::IDrunVexa>& root) {
    if (!root)
        throwError(errBadArguments);
    return new CRCObjectSingle<CDrunBase35Fonts>(root);
}

CDrunBase35Fonts::CDrunBase35Fonts(const shared_ptr<DrunVexa::IDrunVexa>& root) : m_fontSource(root) {}

CDrunBase35Fonts::~CDrunBase35Fonts() = default;

shared_ptr<CDrunBase35Fonts> CDrunBase35Fonts::clone() const {
    // The copy shares the font source but has a map of its own, so later changes to one don't
    // reach the other.
    shared_ptr<CDrunBase35Fonts> copy = create(m_fontSource);
    copy->m_replacements = m_replacements;
    return copy;
}

void CDrunBase35Fonts::setReplacement(const CEDLString& baseName, const CEDLString& fontName) {
    if (baseName.empty())
        throwError(errBadArguments);
    if (!rip::font_is_base35(baseName))
        throwError(errBadFont, "Invalid base 35 font name");
    if (!fontName.empty() && !m_fontSource->hasFont(fontName))
        throwError(errFontNotFound, fontName);
    // Taking back stores an empty name instead of erasing the entry; getReplacement() returns an
    // empty string either way.
    m_replacements[baseName] = fontName;
}

CEDLString CDrunBase35Fonts::getReplacement(const CEDLString& baseName) const {
    const auto found = m_replacements.find(baseName);
    return found == m_replacements.end() ? CEDLString() : found->second;
}

} // namespace DIZ
