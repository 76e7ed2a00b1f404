// Interned names: equal texts give the same object, so names are compared by address.
#pragma once

#include "controller/text/edlstring.h"

namespace DIZ {

struct CDizNameData {
    const CEDLString text;
};
using DizName = const CDizNameData*;

// Any thread may call this. The result is never null and lives as long as the process.
DizName dizInternName(std::string_view text);

} // namespace DIZ
