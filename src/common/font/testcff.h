// These functions write CFF fonts for tests.
#pragma once

#include "controller/text/edlstring.h"

#include <initializer_list>

namespace DIZ {

// Makes an INDEX structure of small objects, whose offsets have one byte.
inline CEDLString makeCFFIndex(std::initializer_list<CEDLString> objects) {
    CEDLString out = {char(0), char(objects.size())}, data;
    if (objects.size())
        out += {1, 1};
    for (const CEDLString& object : objects)
        out += char(1 + (data += object).size());
    return out + data;
}

} // namespace DIZ
