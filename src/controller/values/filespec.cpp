/*
 * Moves the fields of file specifications in and out of their objects and maps relationship values
 * to PDF names. Each init copies a record of its class's own type, and each clone hands the
 * object's record to the class factory to make another object. One name table serves the mapping
 * in both directions and sets the range for the checks.
 */
#include "controller/values/filespec.h"

#include "controller/edlclassfactory.h"
#include "controller/edlerror.h"

#include <iterator>

namespace DIZ {

namespace {

// The position is the enumeration value, so both must keep the same order.
constexpr const char* relationshipNames[] = {
    nullptr, "Source", "Data", "Alternative", "Supplement", "EncryptedPayload", "FormData", "Schema", "Unspecified"};

// A null pointer or a record of another class fails the cast; the data then stays unchanged.
template<class Data> bool copyRecord(CClassParams* params, Data& data) {
    const auto* record = dynamic_cast<const Data*>(params);
    if (record)
        data = *record;
    return record != nullptr;
}

bool cloneFileSpec(shared_ptr<IEDLObject>& copy, IEDLClassFactory* factory, const CClassID& classID,
                   CClassParams& data) {
    // Without a factory the copy is reset to null and the result is false.
    copy = factory ? factory->createObject(classID, &data) : nullptr;
    return bool(copy);
}

} // namespace

bool IFileSpecAsFileReference::init(CClassParams* params) { return copyRecord(params, m_data); }

bool IFileSpecAsFileReference::clone(shared_ptr<IEDLObject>& copy, IEDLClassFactory* factory) {
    return cloneFileSpec(copy, factory, classID, m_data);
}

bool IFileSpecAsUrl::init(CClassParams* params) { return copyRecord(params, m_data); }

bool IFileSpecAsUrl::clone(shared_ptr<IEDLObject>& copy, IEDLClassFactory* factory) {
    return cloneFileSpec(copy, factory, classID, m_data);
}

const char* IFileSpecAsEmbeddedData::getRelationshipName(Relationship relationship) {
    // The test for negative values comes first, since the cast would make them huge.
    if (relationship < relationshipNone || size_t(relationship) >= std::size(relationshipNames))
        throwError(errGeneral, "Invalid AFRelationship value");
    return relationshipNames[relationship];
}

IFileSpecAsEmbeddedData::Relationship IFileSpecAsEmbeddedData::getRelationshipByName(std::string_view name) {
    // Starts at 1 because a null entry can't be compared as text. Case counts.
    for (int32_t i = 1; i < int32_t(std::size(relationshipNames)); ++i)
        if (name == relationshipNames[i])
            return Relationship(i);
    throwError(errGeneral, "Invalid AFRelationship value");
}

bool IFileSpecAsEmbeddedData::init(CClassParams* params) { return copyRecord(params, m_data); }

bool IFileSpecAsEmbeddedData::clone(shared_ptr<IEDLObject>& copy, IEDLClassFactory* factory) {
    return cloneFileSpec(copy, factory, classID, m_data);
}

void IFileSpecAsEmbeddedData::setRelationship(Relationship relationship) {
    if (relationship < 0 || relationship >= int32_t(std::size(relationshipNames)))
        throwError(errBadArguments);
    m_data.relationship = relationship;
}

} // namespace DIZ
