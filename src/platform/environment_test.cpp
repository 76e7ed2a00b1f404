/*
 * Checks that a variable with empty text yields an empty string, and nullopt once removed.
 */
#include "platform/environment.h"

#include <cstdlib>
#include <gtest/gtest.h>

TEST(Environment, emptyIsNotUnset) {
    setenv("VEXA_TEST_EMPTY", "", 1);
    EXPECT_EQ(platform::environment("VEXA_TEST_EMPTY"), "");
    unsetenv("VEXA_TEST_EMPTY");
    EXPECT_EQ(platform::environment("VEXA_TEST_EMPTY"), std::nullopt);
}
