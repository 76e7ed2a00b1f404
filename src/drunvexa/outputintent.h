// An output intent describes the printing condition that a document was made for.
#pragma once

#include "drunvexa/idrunvexa.h"

#include "controller/values/edlvector.h"

namespace DIZ {
class IDOMICCProfile;
class IFileSpec;
} // namespace DIZ

namespace DrunVexa {

// An intent never changes. Values that the document doesn't give are empty.
class IOutputIntent : public DIZ::IRCObject {
public:
    struct Data {
        CEDLString subtype;
        CEDLString outputCondition;
        CEDLString outputConditionIdentifier;
        CEDLString registryName;
        CEDLString info;
        // When this is null, the first embedded file among the URLs gives the profile.
        shared_ptr<DIZ::IDOMICCProfile> destOutputProfile;
        // The rest describes a profile that lies outside the document (/DestOutputProfileRef).
        CEDLString checkSum;
        DIZ::CEDLVector<CEDLString> colorantTable;
        int32_t iccVersion = 0;
        CEDLString profileCS;
        CEDLString profileName;
        DIZ::CEDLVector<shared_ptr<DIZ::IFileSpec>> urls;

        Data();
        Data(const Data&);
        ~Data();
    };

    static shared_ptr<IOutputIntent> create(const shared_ptr<IDrunVexa>& root, const Data& data);

    virtual shared_ptr<IOutputIntent> clone() const = 0;
    virtual const Data& getData() const = 0;

    const CEDLString& getSubtype() const { return getData().subtype; }
    const CEDLString& getOutputCondition() const { return getData().outputCondition; }
    const CEDLString& getOutputConditionIdentifier() const { return getData().outputConditionIdentifier; }
    const CEDLString& getRegistryName() const { return getData().registryName; }
    const CEDLString& getInfo() const { return getData().info; }
    const shared_ptr<DIZ::IDOMICCProfile>& getDestOutputProfile() const { return getData().destOutputProfile; }
    const CEDLString& getCheckSum() const { return getData().checkSum; }
    const DIZ::CEDLVector<CEDLString>& getColorantTable() const { return getData().colorantTable; }
    int32_t getICCVersion() const { return getData().iccVersion; }
    const CEDLString& getProfileCS() const { return getData().profileCS; }
    const CEDLString& getProfileName() const { return getData().profileName; }
    const DIZ::CEDLVector<shared_ptr<DIZ::IFileSpec>>& getURLs() const { return getData().urls; }
};

} // namespace DrunVexa
