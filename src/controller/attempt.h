// A document can do without some of its parts. This keeps damage in one from stopping the others.
#pragma once

#include "controller/edlerror.h"
#include "controller/hostservices.h"

#include <type_traits>

namespace DIZ {

// True for errors that tell of the run and not of a part of the document, which could be left out.
inline bool isFatal(const IEDLError& error) {
    const int32_t code = error.getErrorCode();
    return code == errPanic || code == errAborted || code == errOutOfMemory || code == errTooMuchWork;
}

// Returns what the work returns, or an empty value of that type if it throws. For work that returns nothing, this is
// true or false. Fatal errors are thrown on.
template<class F> auto attempt(F&& work) {
    using Result = decltype(work());
    try {
        if constexpr (std::is_void_v<Result>) {
            work();
            return true;
        } else {
            return work();
        }
    } catch (const IEDLError& error) {
        if (isFatal(error))
            throw;
        dizDebugMessage("attempt", error.what());
        return std::conditional_t<std::is_void_v<Result>, bool, Result>{};
    }
}

} // namespace DIZ
