/*
 * Random bits are unpacked to bytes and packed again, with bitrow_get and bitrow_set as the bit by
 * bit measure for both directions.
 */
#include "rip/graphics/bitrows.h"

#include <gtest/gtest.h>

#include <random>
#include <vector>

namespace rip {
namespace {

TEST(BitRows, becomeBytesAndBitsAgain) {
    std::mt19937 random(3);
    // These sizes cover runs within one byte, whole bytes and remainders at both ends. The last
    // bit read is 8 + 38 = 46, within the 64 available.
    for (size_t count = 0; count < 40; ++count)
        for (size_t first = 0; first < 9; ++first) {
            std::vector<uint8_t> bits(8), bytes(count), packed((count + 7) / 8), expected(packed.size());
            for (uint8_t& byte : bits)
                byte = static_cast<uint8_t>(random());
            bitrow_unpack(bits.data(), first, count, 255, bytes.data());
            for (size_t i = 0; i < count; ++i) {
                const bool is_set = bitrow_get(bits.data(), static_cast<int32_t>(first + i));
                ASSERT_EQ(bytes[i], is_set ? 255 : 0) << first << " + " << i;
                if (is_set)
                    bitrow_set(expected.data(), static_cast<int32_t>(i));
            }
            EXPECT_TRUE(bitrow_pack(bytes.data(), count, packed.data()));
            EXPECT_EQ(packed, expected);
            if (count) {
                // One byte that is neither 0 nor 255 must be noticed anywhere, even in an
                // incomplete last group.
                bytes[random() % count] = 1;
                EXPECT_FALSE(bitrow_pack(bytes.data(), count, packed.data())) << count;
            }
        }
}

} // namespace
} // namespace rip
