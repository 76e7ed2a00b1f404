#include "drunvexa/output.h"

#include <gtest/gtest.h>

using namespace DrunVexa;

TEST(Output, permissionsOfSecuredDocuments) {
    struct {
        uint32_t requested, granted, revision;
        bool permitted;
    } cases[] = {
        {ePermissionPrint, ePermissionPrint, 3, true},
        {ePermissionPrint, ePermissionCopy, 3, false},
        {ePermissionPrintWell, ePermissionPrint, 2, true}, // had no bit of its own
        {ePermissionPrintWell, ePermissionPrint, 3, false},
        {ePermissionFillForms, ePermissionAnnotate, 4, true},
        {ePermissionExtract, ePermissionExtract, 2, false},
        {ePermissionExtract, ePermissionExtract, 3, true},
        {ePermissionAssemble | ePermissionCopy, ePermissionCopy, 3, true}, // one is enough
        {0, ~0u, 3, false},
    };
    for (const auto& c : cases)
        EXPECT_EQ(isPermitted(c.requested, c.granted, c.revision), c.permitted) << c.requested << ' ' << c.revision;
}
