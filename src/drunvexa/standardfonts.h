// Every document may count on the standard fonts. This hands them out for text that the SDK's user sets.
#pragma once

#include "drunvexa/idrunvexa.h"

namespace DrunVexa {

// They are the fonts in which the renderer draws such text. Any thread may ask, and each font is read once.
class IStandardFonts : public DIZ::IRCObject {
public:
    static shared_ptr<IStandardFonts> create(const shared_ptr<IDrunVexa>& root);

    // Takes a PostScript name such as "Times-Roman". A font that isn't there throws errFontProcessing.
    virtual shared_ptr<DIZ::IDOMFontOpenType> findBase35Font(const CEDLString& name) = 0;
    virtual shared_ptr<DIZ::IDOMFontOpenType> getCJKFallbackFont() = 0;
};

} // namespace DrunVexa
