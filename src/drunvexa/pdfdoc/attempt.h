// A document can do without some of its parts. This keeps an error in one from stopping the others.
#pragma once

#include "controller/edlerror.h"
#include "controller/hostservices.h"

#include <type_traits>

namespace DrunVexa {

// Runs the part, and returns false if it throws or returns false itself. A panic, an abort and a lack of memory are
// thrown on.
template<class F> bool attempt(F&& part) {
    try {
        if constexpr (std::is_void_v<decltype(part())>) {
            part();
            return true;
        } else {
            return part();
        }
    } catch (const DIZ::IEDLError& error) {
        const int32_t code = error.getErrorCode();
        if (code == DIZ::errPanic || code == DIZ::errAborted || code == DIZ::errOutOfMemory)
            throw;
        DIZ::dizDebugMessage("DrunVexa::attempt", error.what());
        return false;
    }
}

} // namespace DrunVexa
