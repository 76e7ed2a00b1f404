// The name of a glyph. The font library has one object for each name, so names compare by identity.
#pragma once

#include "controller/edlobject.h"
#include "controller/text/edlstring.h"

namespace DIZ {

class IDOMGlyphName : public IRCObject {
public:
    virtual const CEDLString& getName() const = 0;
};

} // namespace DIZ
