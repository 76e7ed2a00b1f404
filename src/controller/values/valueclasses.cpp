#include "controller/values/valueclasses.h"

#include "controller/values/edltime.h"
#include "controller/values/filespec.h"

namespace DIZ {

namespace {

constexpr CClassRow rows[] = {
    {IEDLTime::classID, createInitializedClass<IEDLTime>},
    {IFileSpecAsFileReference::classID, createInitializedClass<IFileSpecAsFileReference>},
    {IFileSpecAsEmbeddedData::classID, createInitializedClass<IFileSpecAsEmbeddedData>},
    {IFileSpecAsUrl::classID, createInitializedClass<IFileSpecAsUrl>},
};

} // namespace

std::span<const CClassRow> getValueClasses() { return rows; }

} // namespace DIZ
