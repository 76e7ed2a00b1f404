// How the source document was secured.
#pragma once

#include "dom/domtypes.h"

namespace DIZ {

// Describes the encryption of a source document. Parameter A is the version of the encryption algorithm, and
// parameter B the revision of the security handler: the entries V and R of the encryption dictionary.
class IDOMSecurityInfo : public IEDLObject {
public:
    virtual CEDLString getHandlerName() const = 0;
    virtual uint32_t getParameterA() const = 0;
    virtual uint32_t getKeyLength() const = 0; // The length is in bits.
    virtual uint32_t getParameterB() const = 0;
    virtual CEDLString getPassword() const = 0; // The password is empty for public-key encryption.
    virtual bool getEncryptMetadata() const = 0;
    virtual bool hasOwnerAccess() const = 0;
    virtual uint32_t getPermissions() const = 0;
};

class IDOMPDFSecurityInfo : public IDOMSecurityInfo {};

class IDOMStandardPDFSecurityInfo : public IDOMPDFSecurityInfo {
public:
    struct Data : CClassParams {
        CEDLString password; // The document was opened with this password.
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
        uint32_t permissions = 0; // The bit with the value 2 grants owner access.
        uint32_t parameterA = 0;
        uint32_t parameterB = 0;
        uint32_t keyLength = 128;
        bool encryptMetadata = false;
    };
};

} // namespace DIZ
