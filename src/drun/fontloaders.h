// Font files of the host, as fonts that an engine instance finds by name.
#pragma once

#include "drun/base35fonts.h"
#include "drun/druninstance.h"

#include "common/support/fontmap.h"
#include "rip/kernel/domjob.h"

#include <functional>

namespace DIZ {

// Could a file have this font's name, without lying in another folder?
bool isFontFileName(const CEDLString& name);

// Puts the font on %tscfont%, for an instance whose FontResourceDir that is. The file is opened when the font is used.
// A negative index: the file has one face.
void installFontLoader(CDrunInstance& engine, const CEDLString& name, const CEDLString& path, int32_t faceIndex,
                       bool isType1);

// The read-only device "%os%" of instances whose font folders hold stubs. Those name font files of the host, and the
// device opens nothing else.
rip::fs_device getHostFontDevice();

// The fonts of a font map, for the PDF reader. The map is read, or made, when the first of them is asked for.
class CHostFonts final : public rip::host_fonts {
public:
    CHostFonts(IEDLClassFactory* factory, std::function<CEDLString()> getFontMapPath,
               const shared_ptr<CDrunBase35Fonts>& base35Fonts);

    // Producers drop blanks and hyphens from names, so only letters and digits count when no name is the same.
    std::vector<uint8_t> read_font(const std::string& name) override;
    std::string base35_replacement(const std::string& name) const override;

private:
    void readMap();

    IEDLClassFactory* const m_factory;
    std::function<CEDLString()> m_getFontMapPath; // empty when the map has been read
    const shared_ptr<CDrunBase35Fonts> m_base35Fonts;
    std::map<CEDLString, CFontMap::CFont> m_fonts, m_fontsByLetters;
};

// Some fonts have them in their names.
void stripLineBreaks(CEDLString& name);

} // namespace DIZ
