// The SDK's root object as callers see it: created first, released last, one in a process.
#pragma once

#include "controller/edlclassfactory.h"
#include "controller/isession.h"

namespace DIZ {
class IDOMFontOpenType;
}

namespace DrunVexa {

using DIZ::CEDLString;
using DIZ::CEDLWString;
using DIZ::shared_ptr;

// 0: the session's default.
struct CTempStoreSettings {
    uint64_t memoryBytes = 0;
    uint64_t diskBytes = 0;
    uint32_t blockSize = 0;
};

// Session and class factory at once: pass it wherever one of the two is wanted. Callable from any thread.
class IDrunVexa : public DIZ::ISession, public DIZ::IEDLClassFactory {
public:
    // Empty folders: the root's choice. The temporary folder made by the root itself goes with it.
    static shared_ptr<IDrunVexa> create(const CEDLString& tempDirectory = {}, const CEDLString& cacheDirectory = {},
                                        const CTempStoreSettings& tempStoreSettings = {});

    // Lets go of what can be made again: the content of unedited pages, forms, decoded images.
    virtual void clearCaches() = 0;

    // Installed fonts, by PostScript name or full name. The first question of a process looks for new ones, which can
    // take seconds on a new machine. Throws errFontNotFound; faceIndex is the font's place in a collection.
    virtual bool hasFont(const CEDLString& name) = 0;
    virtual shared_ptr<DIZ::IDOMFontOpenType> getFontStream(const CEDLString& name, uint32_t& faceIndex) = 0;
};

} // namespace DrunVexa
