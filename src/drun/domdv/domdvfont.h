// A font of the document as runs of glyphs in the page model need it.
#pragma once

#include "drun/domdv/domdvtounicode.h"

#include "dom/domtypes.h"
#include "rip/kernel/value.h"

#include <array>

namespace rip {
class pdf_font_data;
struct ps_dict;
} // namespace rip

namespace DrunVexa {

using DIZ::shared_ptr;

class CDomDevice;

class CDomDvFont : public DIZ::IRCObject {
public:
    CDomDvFont(CDomDevice& device, const rip::pdf_font_data& font, rip::ps_value dictionary);
    ~CDomDvFont() override;

    // Null: there is no program that the page model could take over.
    const shared_ptr<DIZ::IDOMFont>& getDOMFont() const { return m_font; }
    // Empty when nobody knows.
    CEDLU32String getUnicode(uint32_t code) const;

private:
    void readEncoding(CDomDevice& device, const rip::pdf_font_data& font, const rip::ps_dict* dictionary);

    shared_ptr<DIZ::IDOMFont> m_font;
    shared_ptr<CDomDvToUnicode> m_toUnicode;  // or null
    std::array<char32_t, 256> m_characters{}; // of simple fonts, by their glyphs' names; 0: unknown
};

} // namespace DrunVexa
