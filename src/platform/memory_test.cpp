#include "platform/memory.h"

#include <gtest/gtest.h>

#include <sys/mman.h>

#include <algorithm>
#include <vector>

namespace platform {
namespace {

TEST(Memory, clearsALongPartExactlyAndGivesItsPagesBack) {
    const size_t size = 20 * large_page_size, margin = 100;
    auto* range = static_cast<uint8_t*>(reserve_memory(size));
    ASSERT_TRUE(range && commit_memory(range, size));
    std::fill_n(range, size, 1);
    clear_committed_memory(range + margin, size - 2 * margin);

    std::vector<unsigned char> resident(size / page_size());
    ASSERT_EQ(mincore(range, size, resident.data()), 0);
    EXPECT_FALSE(resident[resident.size() / 2] & 1);
    EXPECT_EQ(std::find(range, range + size, 0), range + margin);
    EXPECT_EQ(std::find(range + margin, range + size, 1), range + size - margin);
    release_memory(range, size);
}

} // namespace
} // namespace platform
