// How the source document was secured.
#pragma once

#include "dom/domtypes.h"

namespace DIZ {

class IDOMSecurityInfo : public IEDLObject {
public:
    virtual CEDLString getHandlerName() const = 0;
    virtual uint32_t getParameterA() const = 0;
    virtual uint32_t getKeyLength() const = 0; // bits
    virtual uint32_t getParameterB() const = 0;
    virtual CEDLString getPassword() const = 0; // empty for public keys
    virtual bool getEncryptMetadata() const = 0;
    virtual bool hasOwnerAccess() const = 0;
    virtual uint32_t getPermissions() const = 0;
};

class IDOMPDFSecurityInfo : public IDOMSecurityInfo {};

class IDOMStandardPDFSecurityInfo : public IDOMPDFSecurityInfo {
public:
    struct Data : CClassParams {
        CEDLString password; // the one the document was opened with
        uint32_t permissions = 0;
        uint32_t parameterA = 0;
        uint32_t parameterB = 0;
        uint32_t keyLength = 40;
        bool ownerAccess = false;
        bool encryptMetadata = false;
    };
};

class IDOMPublicKeyPDFSecurityInfo : public IDOMPDFSecurityInfo {
public:
    struct Data : CClassParams {
        CEDLString handlerName;
        uint32_t permissions = 0; // 2: owner access
        uint32_t parameterA = 0;
        uint32_t parameterB = 0;
        uint32_t keyLength = 128;
        bool encryptMetadata = false;
    };
};

} // namespace DIZ
