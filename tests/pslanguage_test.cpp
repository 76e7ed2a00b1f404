#include <gtest/gtest.h>
TEST(PostScript, none) {}
