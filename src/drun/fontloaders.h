// Font files of the host, as fonts that an engine instance finds by name.
#pragma once

#include "drun/druninstance.h"

namespace DrunVexa {
class IDrunVexa;
}

namespace DIZ {

// Could a file have this font's name, without lying in another folder?
bool isFontFileName(const CEDLString& name);

// Puts the font on %tscfont%, for an instance whose FontResourceDir that is. The file is opened when the font is used.
// A negative index: the file has one face.
void installFontLoader(CDrunInstance& engine, const CEDLString& name, const CEDLString& path, int32_t faceIndex,
                       bool isType1);
// All fonts of the folder's file "FontMap".
void installFontMap(CDrunInstance& engine, const CEDLString& directory);

// The read-only device "%os%" of instances whose font folders hold stubs. Those name font files of the host, and the
// device opens nothing else.
rip::fs_device getHostFontDevice();

// The installed fonts that take the places of the 35 standard ones. Fill it before the job.
class CDrunBase35Fonts : public IRCObject {
public:
    static shared_ptr<CDrunBase35Fonts> create(const shared_ptr<DrunVexa::IDrunVexa>& root);
    explicit CDrunBase35Fonts(const shared_ptr<DrunVexa::IDrunVexa>& root);
    ~CDrunBase35Fonts() override;

    // An empty font name takes the replacement back.
    void setReplacement(const CEDLString& baseName, const CEDLString& fontName);
    CEDLString getReplacement(const CEDLString& baseName) const;
    // By either of the replacement's names.
    bool isReplacement(const CEDLString& baseName, const CEDLString& fontName) const;

private:
    struct CReplacement {
        CEDLString name, otherName;
    };

    const shared_ptr<DrunVexa::IDrunVexa> m_fontSource;
    std::map<CEDLString, CReplacement> m_replacements;
};

// Some fonts have them in their names.
void stripLineBreaks(CEDLString& name);

} // namespace DIZ
