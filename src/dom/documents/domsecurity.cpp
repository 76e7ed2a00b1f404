#include "dom/documents/domsecurity.h"

#include "dom/domclassid.h"
#include "dom/domregister.h"

namespace DIZ {

// T: the interface, whose record is the object's state.
template<class T> class CDOMSecurityInfoImpl : public T {
public:
    using Data = typename T::Data;
    // A foreign record changes nothing.
    bool init(CClassParams* params) override {
        if (auto* record = dynamic_cast<Data*>(params))
            m_data = *record;
        return true;
    }
    uint32_t getParameterA() const override { return m_data.parameterA; }
    uint32_t getKeyLength() const override { return m_data.keyLength; }
    uint32_t getParameterB() const override { return m_data.parameterB; }
    bool getEncryptMetadata() const override { return m_data.encryptMetadata; }
    uint32_t getPermissions() const override { return m_data.permissions; }

protected:
    Data m_data;
};

class CDOMStandardPDFSecurityInfo : public CDOMSecurityInfoImpl<IDOMStandardPDFSecurityInfo> {
public:
    const CClassID& getClassID() const override { return classid::CDOMStandardPDFSecurityInfo; }
    CEDLString getHandlerName() const override { return "Standard"; }
    CEDLString getPassword() const override { return m_data.password; }
    bool hasOwnerAccess() const override { return m_data.ownerAccess; }
};

class CDOMPublicKeyPDFSecurityInfo : public CDOMSecurityInfoImpl<IDOMPublicKeyPDFSecurityInfo> {
public:
    const CClassID& getClassID() const override { return classid::CDOMPublicKeyPDFSecurityInfo; }
    CEDLString getHandlerName() const override { return m_data.handlerName; }
    CEDLString getPassword() const override { return {}; }
    bool hasOwnerAccess() const override {
        constexpr uint32_t mayChangeEncryption = 2;
        return m_data.permissions & mayChangeEncryption;
    }
};

CDOMClasses securityClasses() {
    static constexpr CClassRow rows[] = {
        {classid::CDOMPublicKeyPDFSecurityInfo, createClass<CDOMPublicKeyPDFSecurityInfo>},
        {classid::CDOMStandardPDFSecurityInfo, createClass<CDOMStandardPDFSecurityInfo>},
    };
    return rows;
}

} // namespace DIZ
