/*
 * Checks the packed byte layouts, the round trip through writer and reader, the scaling formulas
 * and the expansion of bits to bytes. The layouts are compared with bytes written out by hand; the
 * round trip then uses pack, which writes a row in one call, as the reference for writing the same
 * row in pieces.
 */
#include "common/support/bitscaler.h"

#include <gtest/gtest.h>
#include <vector>

using namespace DIZ;

namespace {

using Bytes = std::vector<uint8_t>;
using Cells = std::vector<uint16_t>;

// Two bytes for each cell and two more are enough for every depth. The filler 0xee marks what the
// writer left alone and is stripped from the end, so the cells must not pack to a last byte of
// 0xee.
Bytes pack(int bits, const Cells& cells) {
    Bytes bytes(cells.size() * 2 + 2, 0xee);
    auto writer = IBitScaler::createSampleWriter(bits);
    writer->setBuffer(bytes.data());
    writer->writeSamples(cells.data(), uint32_t(cells.size()));
    while (bytes.back() == 0xee)
        bytes.pop_back();
    return bytes;
}

} // namespace

TEST(BitScaler, packedLayouts) {
    const struct {
        int bits;
        Cells cells;
        Bytes bytes;
    } cases[] = {
        {1, {1, 0, 1, 1, 0, 0, 0, 0, 1, 1}, {0xb0, 0xc0}},
        {2, {3, 0, 1, 2, 2}, {0xc6, 0x80}},
        {3, {5, 2, 7}, {0xa8, 0xe0}},
        {7, {0x55, 1}, {0xaa, 2}},
        {12, {0xabc, 0x123, 0xabc}, {0xab, 0xc1, 0x23, 0xab, 0xc0}},
        {16, {0x1234}, {0x12, 0x34}},
    };
    for (const auto& c : cases)
        EXPECT_EQ(pack(c.bits, c.cells), c.bytes) << c.bits;
}

// However a line is cut into calls, the samples come back.
TEST(BitScaler, linesComeBackInPieces) {
    for (int bits : {1, 2, 3, 4, 5, 6, 7, 8, 12, 16}) {
        // An odd number of samples leaves the last byte or pair incomplete at depths 1 to 4 and
        // 12.
        Cells cells(61);
        for (size_t i = 0; i < cells.size(); ++i)
            cells[i] = uint16_t((i * 40503 + 7) & ((1 << bits) - 1));
        const Bytes bytes = pack(bits, cells);
        // One byte more than the writer's buffer is requested below, which shows that copyData
        // limits the length to the allocated size.
        Bytes piecewise(bytes.size() + 1);
        auto writer = IBitScaler::createSampleWriter(bits);
        auto reader = IBitScaler::createSampleReader(bits);
        writer->allocateBuffer(uint32_t(bytes.size()));
        reader->setBufferCopy(bytes.data(), uint32_t(bytes.size()));
        Cells read(cells.size());
        // The pieces have 1, 3, 5, 7, 9, 11, 13 and 12 samples. They start at 0, 1, 4, 9, 16, 25,
        // 36 and 49, so some start inside a byte. The new step is computed after `at` has moved,
        // which keeps the last piece within the 61 cells.
        for (uint32_t at = 0, step = 1; at < cells.size(); at += step, step = std::min(step + 2, 61 - at)) {
            writer->writeSamples(&cells[at], step);
            reader->readSamples(&read[at], step);
        }
        EXPECT_EQ(writer->copyData(piecewise.data(), uint32_t(piecewise.size())), bytes.size()) << bits;
        piecewise.pop_back();
        EXPECT_EQ(piecewise, bytes) << bits;
        EXPECT_EQ(read, cells) << bits;
        reader->rewind();
        // Sample 9 isn't the first of its byte or pair at depths 1 to 4 and 12.
        reader->skipSamples(9);
        EXPECT_EQ(reader->readSample(), cells[9]) << bits;
    }
    EXPECT_FALSE(IBitScaler::createSampleReader(9));
}

// From 3 to 4 bits the factor is 15 / 7, so 3 becomes about 6.43 and is rounded to 6.
TEST(BitScaler, values) {
    const struct {
        int from, to;
        uint16_t in, out;
    } cases[] = {{1, 8, 1, 255},        {8, 1, 1, 1},   {16, 8, 0x01ff, 1}, {8, 16, 0x80, 0x8080},
                 {4, 8, 15, 255},       {4, 8, 1, 17},  {2, 8, 2, 170},     {12, 16, 4095, 65535},
                 {16, 12, 65535, 4095}, {8, 8, 77, 77}, {3, 4, 3, 6}};
    for (const auto& c : cases)
        EXPECT_EQ(IBitScaler::create(c.from, c.to)->scaleSample(c.in), c.out) << c.from << " to " << c.to;
    EXPECT_FALSE(IBitScaler::create(1, 1));
}

TEST(BitScaler, bitsToBytes) {
    const uint8_t source[] = {0xb0, 0x01};
    Bytes bytes(17, 7);
    // A count of 13 takes one whole byte and five bits of the next; the four bytes behind keep
    // their 7.
    expandBitsToBytes(source, 2, bytes.data(), 13);
    EXPECT_EQ(bytes, (Bytes{255, 0, 255, 255, 0, 0, 0, 0, 0, 0, 0, 0, 0, 7, 7, 7, 7}));
    // The count of 99 is cut to the 16 bits that two source bytes have, so the last byte stays
    // untouched.
    expandBitsToBytes(source, 2, bytes.data(), 99);
    EXPECT_EQ(bytes[15], 255);
    EXPECT_EQ(bytes[16], 7);
}
