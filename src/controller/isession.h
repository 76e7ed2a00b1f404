// The session: what belongs to one instance of the SDK.
#pragma once

#include "controller/edlobject.h"
#include "controller/text/edlstring.h"

namespace DIZ {

class CLiteMessageHandler;
class CMessageHandler;
class IEDLTempStore;

// Shared by all threads of its instance.
class ISession : public IEDLObject {
public:
    // Not owned.
    virtual bool setFactory(IEDLClassFactory* factory) = 0;
    virtual IEDLClassFactory* getFactory() = 0;

    // Made on the first call.
    virtual shared_ptr<CMessageHandler> getMessageHandler() = 0;
    virtual shared_ptr<CLiteMessageHandler> getLiteMessageHandler() = 0;

    // UTF-8; false for an empty one, which changes nothing, and while none is set.
    virtual bool setTempDirectory(const CEDLString& directory) = 0;
    virtual bool getTempDirectory(CEDLString& directory) = 0;
    virtual bool setSecondDirectory(const CEDLString& directory) = 0;
    virtual bool getSecondDirectory(CEDLString& directory) = 0;

    // Made on the first call, which throws without a temporary directory and factory.
    virtual shared_ptr<IEDLTempStore> getTempStore() = 0;
};

} // namespace DIZ
