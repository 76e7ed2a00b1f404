// An output intent: the printing condition that a document was made for.
#pragma once

#include "drunvexa/idrunvexa.h"

#include "controller/values/edlvector.h"

namespace DIZ {
class IDOMICCProfile;
class IFileSpec;
} // namespace DIZ

namespace DrunVexa {

// Never changes. Absent values are empty.
class IOutputIntent : public DIZ::IRCObject {
public:
    struct Data {
        CEDLString subtype;
        CEDLString outputCondition;
        CEDLString outputConditionIdentifier;
        CEDLString registryName;
        CEDLString info;
        shared_ptr<DIZ::IDOMICCProfile> destOutputProfile; // null: the first file embedded among the URLs gives it
        // Of a profile that lies elsewhere:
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
