// Installed fonts can replace the 35 standard PostScript fonts.
#pragma once

#include "controller/text/edlstring.h"
#include "controller/ircobject.h"

#include <map>

namespace DrunVexa {
class IDrunVexa;
}

namespace DIZ {

// This says which installed font takes the place of each standard font. Fill it before the job starts.
class CDrunBase35Fonts : public IRCObject {
public:
    static shared_ptr<CDrunBase35Fonts> create(const shared_ptr<DrunVexa::IDrunVexa>& root);
    explicit CDrunBase35Fonts(const shared_ptr<DrunVexa::IDrunVexa>& root);
    ~CDrunBase35Fonts() override;
    shared_ptr<CDrunBase35Fonts> clone() const;

    // An empty font name takes the replacement back.
    void setReplacement(const CEDLString& baseName, const CEDLString& fontName);
    CEDLString getReplacement(const CEDLString& baseName) const;

private:
    const shared_ptr<DrunVexa::IDrunVexa> m_fontSource;
    std::map<CEDLString, CEDLString> m_replacements;
};

} // namespace DIZ
