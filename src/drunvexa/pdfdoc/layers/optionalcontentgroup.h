// For the sources of optional content: lists of groups and names in dictionaries.
#pragma once

#include "drunvexa/optionalcontent.h"
#include "drunvexa/pdfdoc/objectstoredict.h"

namespace DrunVexa {

using COptionalContentGroupList = IOptionalContentGroupUsageApplication::Groups;

// The far references among the elements; they lead to groups, which have stores of their own.
COptionalContentGroupList readGroups(const shared_ptr<IPDFArray>& array);
std::vector<shared_ptr<IPDFObject>> toFarReferences(const COptionalContentGroupList& groups);
bool contains(const COptionalContentGroupList& groups, const shared_ptr<IOptionalContentGroupReference>& group);
// False when it wasn't there.
bool remove(COptionalContentGroupList& groups, const shared_ptr<IOptionalContentGroupReference>& group);

// Of a group or configuration: a name, the names of an array, or "View".
std::vector<CEDLString> readIntents(IPDFObjectStore& store);

} // namespace DrunVexa
