// What can't be read passes a transform as it is: the output tells what is wrong with it.
#pragma once

#include "controller/edlerror.h"

namespace DrunVexa {

// Returns what `work` returns, or an empty value of that type when the data that it reads is damaged.
template<class F> auto unlessDamaged(F&& work) -> decltype(work()) {
    try {
        return work();
    } catch (const DIZ::IEDLError& error) {
        if (error.getErrorCode() == DIZ::errPanic || error.getErrorCode() == DIZ::errAborted)
            throw;
        return {};
    }
}

} // namespace DrunVexa
