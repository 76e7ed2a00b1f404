// Loaders let an engine instance find the host's font files by the names of their fonts.
#pragma once

#include "drun/base35fonts.h"
#include "drun/druninstance.h"

#include "common/support/fontmap.h"
#include "rip/kernel/domjob.h"

#include <functional>

namespace DIZ {

// Tells whether the font's name can serve as a file name without leading into another folder.
bool isFontFileName(const CEDLString& name);

// Puts the font on %tscfont%, for an instance whose FontResourceDir that is. The file is opened when the font is used.
// The index is negative when the file has only one face.
void installFontLoader(CDrunInstance& engine, const CEDLString& name, const CEDLString& path, int32_t faceIndex,
                       bool isType1);

// Returns the read-only device "%os%" for instances whose font folders hold stubs. The stubs name font files of the
// host, and the device opens nothing else.
rip::fs_device getHostFontDevice();

// This offers the fonts of a font map to the PDF reader. The map is read, or made, when the first font is asked for.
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
    std::function<CEDLString()> m_getFontMapPath; // It is empty once the map has been read.
    const shared_ptr<CDrunBase35Fonts> m_base35Fonts;
    std::map<CEDLString, CFontMap::CFont> m_fonts, m_fontsByLetters;
};

// Some fonts have line breaks in their names.
void stripLineBreaks(CEDLString& name);

} // namespace DIZ
