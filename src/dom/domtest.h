// Support for the page model's tests: a fixture with a class factory.
#pragma once

#include "dom/domregister.h"

#include "controller/testerrors.h"

#include <gtest/gtest.h>

namespace DIZ {

// A test's objects must be released before the fixture is destroyed, so keep them in the test's body.
class DOMTest : public testing::Test {
protected:
    DOMTest() { registerDOMClasses(m_metaFactory.get()); }

    std::unique_ptr<IEDLMetaFactory> m_metaFactory = createMetaFactory();
    IEDLClassFactory* factory = m_metaFactory->getClassFactory(1, 0, 0, true);
};

} // namespace DIZ
