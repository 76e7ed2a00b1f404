// For parts that a document can do without: an error in one doesn't keep the others from being read or written.
#pragma once

#include "controller/edlerror.h"
#include "controller/hostservices.h"

#include <type_traits>

namespace DrunVexa {

// False when the part throws, or answers false itself. A panic, an abort and a lack of memory pass through.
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
