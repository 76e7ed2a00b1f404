// For the page model's tests: a factory that knows its classes, and the code of an error.
#pragma once

#include "dom/domregister.h"

#include "controller/edlerror.h"

#include <gtest/gtest.h>

namespace DIZ {

// Objects of a test must be gone before the fixture is: keep them in the test's body.
class DOMTest : public testing::Test {
protected:
    DOMTest() { registerDOMClasses(m_metaFactory.get()); }

    std::unique_ptr<IEDLMetaFactory> m_metaFactory = createMetaFactory();
    IEDLClassFactory* factory = m_metaFactory->getClassFactory(1, 0, 0, true);
};

// 0 when nothing is thrown.
template<class F> int32_t errorOf(F&& action) {
    try {
        action();
    } catch (const IEDLError& error) {
        return error.getErrorCode();
    }
    return 0;
}

} // namespace DIZ
