#include "controller/values/valueclasses.h"

#include "controller/values/edltime.h"
#include "controller/values/filespec.h"

namespace DIZ {

namespace {

template<class T> shared_ptr<IEDLObject> createValue(CClassParams* params, IEDLClassFactory*) {
    shared_ptr<IEDLObject> value = new CRCObjectSingle<T>;
    if (params)
        value->init(params);
    return value;
}

constexpr CClassRow rows[] = {
    {IEDLTime::classID, createValue<IEDLTime>},
    {IFileSpecAsFileReference::classID, createValue<IFileSpecAsFileReference>},
    {IFileSpecAsEmbeddedData::classID, createValue<IFileSpecAsEmbeddedData>},
    {IFileSpecAsUrl::classID, createValue<IFileSpecAsUrl>},
};

} // namespace

std::span<const CClassRow> getValueClasses() { return rows; }

} // namespace DIZ
