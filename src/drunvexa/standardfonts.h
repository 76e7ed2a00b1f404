// The fonts that documents may count on, for text that the SDK's user sets.
#pragma once

#include "drunvexa/idrunvexa.h"

namespace DrunVexa {

// They are those in which the renderer draws such text. Callable from any thread; a font is read once.
class IStandardFonts : public DIZ::IRCObject {
public:
    static shared_ptr<IStandardFonts> create(const shared_ptr<IDrunVexa>& root);

    // By its PostScript name, such as "Times-Roman". Throws errFontProcessing.
    virtual shared_ptr<DIZ::IDOMFontOpenType> findBase35Font(const CEDLString& name) = 0;
    virtual shared_ptr<DIZ::IDOMFontOpenType> getCJKFallbackFont() = 0;
};

} // namespace DrunVexa
