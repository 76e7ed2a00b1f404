// The session holds what belongs to one instance of the SDK.
#pragma once

#include "controller/edlobject.h"
#include "controller/text/edlstring.h"

namespace DIZ {

class CLiteMessageHandler;
class CMessageHandler;
class IEDLTempStore;

// All threads of the instance share its session.
class ISession : public IEDLObject {
public:
    // The session doesn't own the factory.
    virtual bool setFactory(IEDLClassFactory* factory) = 0;
    virtual IEDLClassFactory* getFactory() = 0;

    // Each handler is created on the first call.
    virtual shared_ptr<CMessageHandler> getMessageHandler() = 0;
    virtual shared_ptr<CLiteMessageHandler> getLiteMessageHandler() = 0;

    // Directories are UTF-8. Setting an empty one changes nothing and returns false; so does getting one that isn't
    // set. The SDK has no use of its own for the second directory.
    virtual bool setTempDirectory(const CEDLString& directory) = 0;
    virtual bool getTempDirectory(CEDLString& directory) = 0;
    virtual bool setSecondDirectory(const CEDLString& directory) = 0;
    virtual bool getSecondDirectory(CEDLString& directory) = 0;

    // The first call creates the store. It throws when no temporary directory or no factory is set.
    virtual shared_ptr<IEDLTempStore> getTempStore() = 0;
};

} // namespace DIZ
