/*
 * Runs each operation on rows that together hold all eight input combinations, and checks the
 * result when it overlaps an input.
 */
#include "common/roprender/rop.h"

#include <gtest/gtest.h>

using namespace DrunVexa;

TEST(Rop, everyCodeIsItsTruthTableAndReadsOnlyWhatItUses) {
    constexpr uint32_t count = 131; // whole vectors and a rest
    const std::vector<uint8_t> pattern(count, 0xF0), source(count, 0xCC), destination(count, 0xAA);
    int usingAll = 0;
    for (int code = 0; code < 256; ++code) {
        const IRop& rop = *getRop(uint8_t(code));
        // The extra byte 7 reveals a write past the end of the row.
        std::vector<uint8_t> result(count + 1, 7), expected(count, uint8_t(code));
        expected.push_back(7);
        rop.apply(count, result.data(), rop.usesPattern() ? pattern.data() : nullptr,
                  rop.usesSource() ? source.data() : nullptr, rop.usesDestination() ? destination.data() : nullptr);
        EXPECT_EQ(result, expected) << code;
        usingAll += rop.usesPattern() && rop.usesSource() && rop.usesDestination();
    }
    // Of 256 functions, 16 ignore a given input: 256 - 48 + 12 - 2 = 218.
    EXPECT_EQ(usingAll, 218);
}

TEST(Rop, overlappingRowsGoByteByByte) {
    const std::vector<uint8_t> source(70, 0xFF);
    std::vector<uint8_t> row(71, 0);
    // 0x66 is exclusive or, so each byte inverts the one just written before it. Reading ahead
    // would yield 0xFF throughout.
    getRop(0x66)->apply(70, row.data() + 1, nullptr, source.data(), row.data());
    for (size_t i = 0; i < row.size(); ++i)
        EXPECT_EQ(row[i], i % 2 ? 0xFF : 0) << i;
}
