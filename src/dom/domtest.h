// Support for the page model's tests: a fixture with a class factory, and a way to see an error's code.
#pragma once

#include "dom/domregister.h"

#include "controller/edlerror.h"
#include "controller/hostservices.h"

#include <gtest/gtest.h>

namespace DIZ {

// A test's objects must be released before the fixture is destroyed, so keep them in the test's body.
class DOMTest : public testing::Test {
protected:
    DOMTest() { registerDOMClasses(m_metaFactory.get()); }

    std::unique_ptr<IEDLMetaFactory> m_metaFactory = createMetaFactory();
    IEDLClassFactory* factory = m_metaFactory->getClassFactory(1, 0, 0, true);
};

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
