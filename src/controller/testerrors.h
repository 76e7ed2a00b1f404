// What tests want to know of a failure: the code that was thrown, and what developers were told.
#pragma once

#include "controller/edlerror.h"
#include "controller/hostservices.h"

#include <string>

namespace DIZ {

// Runs the action and returns the code of the error that it throws, or 0.
template<class F> int32_t errorOf(F&& action) {
    try {
        action();
    } catch (const IEDLError& error) {
        return error.getErrorCode();
    }
    return 0;
}

// Collects what is told to the host's debug hook while it lives.
class CDebugTexts {
public:
    CDebugTexts() {
        setDebugCallback(
            [](void* context, const char*, const char* text) {
                static_cast<CDebugTexts*>(context)->texts += text;
                return 0;
            },
            this);
    }
    CDebugTexts(const CDebugTexts&) = delete;
    ~CDebugTexts() { setDebugCallback(nullptr, nullptr); }
    std::string texts;
};

} // namespace DIZ
