// Which file has which installed font, remembered in a text file from run to run.
#pragma once

#include "controller/text/edlstring.h"
#include "controller/ircobject.h"

#include <map>
#include <vector>

namespace DIZ {

class IEDLClassFactory;

// Fonts are known by their PostScript names and by their full names, exactly as they spell them. Files that held no
// font are remembered, too: they are read again only when they change. For one thread; see CDrunVexa for the shared
// one.
class CFontMap {
public:
    struct CFont {
        CEDLString path;
        int32_t faceIndex = -1; // in a collection; -1 for a file of one font
    };

    // A missing map file is made. What isn't a map counts as an empty one.
    CFontMap(IEDLClassFactory* factory, const CEDLString& mapFilePath);
    ~CFontMap();

    // Looks for new, changed and removed files, also in sub-folders. By default where this system has its fonts.
    void update();
    void update(const std::vector<CEDLString>& folders);
    void save();

    const std::map<CEDLString, CFont>& getFonts() const { return m_fonts; }

private:
    void load();
    void addFontFile(const CEDLString& path);
    bool addName(CEDLString name, const CFont& font);

    CEDLString m_mapFilePath;
    bool m_dirty = false; // the file differs
    std::map<CEDLString, CFont> m_fonts;
    std::map<CEDLString, bool> m_files; // whether they have fonts here
};

} // namespace DIZ
