#include "controller/losses.h"

#include <gtest/gtest.h>

using namespace DIZ;

// Names are told as the document spells them, but can't break the line or steer a terminal.
TEST(Losses, namesAreReadableAndHarmless) {
    constexpr CLossKind kind{"file was left out", "files were left out"};
    const struct {
        const char *name, *shown;
    } cases[] = {
        {"größe 目次.csv", "größe 目次.csv"},
        {"a\x1b[2J\nb\u009b\u202ec", "a?[2J?b??c"},
        {"d\xe4t\xe4", "d?t?"},
    };
    for (const auto& c : cases) {
        CLossReport report;
        report.add(kind, c.name);
        EXPECT_EQ(report.describe(), std::vector<std::string>{"1 file was left out (" + std::string(c.shown) + ")"});
    }
}
