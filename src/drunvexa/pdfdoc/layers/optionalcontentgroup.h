// The files that implement optional content share these helpers for lists of groups and of intents.
#pragma once

#include "drunvexa/optionalcontent.h"
#include "drunvexa/pdfdoc/objectstoredict.h"

namespace DrunVexa {

using COptionalContentGroupList = IOptionalContentGroupUsageApplication::Groups;

// Returns the groups that the array names. Only far references count, because every group has a store of its own.
COptionalContentGroupList readGroups(const shared_ptr<IPDFArray>& array);
std::vector<shared_ptr<IPDFObject>> toFarReferences(const COptionalContentGroupList& groups);
bool contains(const COptionalContentGroupList& groups, const shared_ptr<IOptionalContentGroupReference>& group);
// Returns false if the group was not in the list.
bool remove(COptionalContentGroupList& groups, const shared_ptr<IOptionalContentGroupReference>& group);

// Returns the names under /Intent of the group or configuration in the store, or "View" if there are none.
std::vector<CEDLString> readIntents(IPDFObjectStore& store);

} // namespace DrunVexa
