// The map from the names of installed fonts to their files, which is kept in a text file from run to run.
#pragma once

#include "controller/text/edlstring.h"
#include "controller/ircobject.h"

#include <map>
#include <vector>

namespace DIZ {

class IEDLClassFactory;

// Fonts are known by their PostScript names and their full names, in their exact spelling. Files that held no font are
// remembered too, and are read again only when they change. Only one thread may use a map; CDrunVexa guards the shared
// one.
class CFontMap {
public:
    struct CFont {
        CEDLString path;
        int32_t faceIndex = -1; // This is the index in a collection, or -1 for a file of one font.
    };

    // A missing map file is created. A file that isn't a map counts as an empty map.
    CFontMap(IEDLClassFactory* factory, const CEDLString& mapFilePath);
    ~CFontMap();

    // These look for new, changed and removed files, also in sub-folders. The first searches this system's font
    // folders.
    void update();
    void update(const std::vector<CEDLString>& folders);
    void save();

    const std::map<CEDLString, CFont>& getFonts() const { return m_fonts; }

private:
    void load();
    void addFontFile(const CEDLString& path);
    bool addName(CEDLString name, const CFont& font);

    CEDLString m_mapFilePath;
    bool m_dirty = false; // The map differs from its file.
    std::map<CEDLString, CFont> m_fonts;
    std::map<CEDLString, bool> m_files; // It tells for each file whether the map has fonts from it.
};

} // namespace DIZ
