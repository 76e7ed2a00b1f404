// This is the SDK's root object as callers see it. Create it first and release it last; a process has one at a time.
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

// A value of 0 chooses the session's default.
struct CTempStoreSettings {
    uint64_t memoryBytes = 0;
    uint64_t diskBytes = 0; // With 0, half of what is free on a large disk may be used.
    uint32_t blockSize = 0;
};

// The root is a session and a class factory at once, so pass it wherever one of the two is wanted. Any thread may use
// it.
class IDrunVexa : public DIZ::ISession, public DIZ::IEDLClassFactory {
public:
    // The root chooses a folder that is left empty. A temporary folder that it has made is removed with it.
    static shared_ptr<IDrunVexa> create(const CEDLString& tempDirectory = {}, const CEDLString& cacheDirectory = {},
                                        const CTempStoreSettings& tempStoreSettings = {});

    // Lets go of what can be made again: the content of unedited pages, forms, decoded images.
    virtual void clearCaches() = 0;

    // These find installed fonts by their PostScript name or full name. The first call in a process looks for new
    // fonts, which can take seconds on a new machine. getFontStream throws errFontNotFound, and sets faceIndex to the
    // font's place in a collection.
    virtual bool hasFont(const CEDLString& name) = 0;
    virtual shared_ptr<DIZ::IDOMFontOpenType> getFontStream(const CEDLString& name, uint32_t& faceIndex) = 0;
};

} // namespace DrunVexa
