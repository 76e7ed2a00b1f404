// Planes in the host's buffers, and the names and heads of files.
#include "rip/graphics/graphicstest.h"
#include "rip/raster/backendfiles.h"

#include <cstdio>
#include <cstring>
#include <vector>

namespace rip {
namespace {

// Paints a small band with known bytes, sends it through the raster backend registered as mem, and
// compares what arrives in buffers that the test owns. The fixture lends its vector of buffer
// pointers to the configuration, so a test fills that vector before it opens an output. The output
// hands out planes, and a plane takes its rows from the band writer. Two further tests need no
// output: they check how packed rows are laid out for files and how patterns become file names.
struct BackendTest : GraphicsTest {
    band_writer* w = nullptr;
    std::vector<uint8_t*> buffers;

    void SetUp() override {
        GraphicsTest::SetUp();
        config.buffers = &buffers;
    }

    // A band of 4 x 2 pixels, at the top of a page of 3 rows: 10 11 12 13 / 20 21 22 23.
    void openBand(int bits) {
        bw_destroy(ctx, w);
        // A failed creation leaves w untouched, so without this TearDown would destroy the old
        // writer again.
        w = nullptr;
        const uint32_t format = static_cast<uint32_t>(bits) << 23 | 0x1020 | bw_alloc;
        ASSERT_EQ(bw_create(ctx, {.format = format, .colorant = rip_status::ok, .x0 = 0, .x1 = 4, .y0 = 1, .y1 = 3}, w),
                  rip_status::ok);
        // Row 0 in memory is the top row, device row 2. At 16 bits a row holds the bytes 10 to 17,
        // two for each pixel.
        for (int y = 0; y < 2; ++y)
            for (int i = 0; i < 4 * bits / 8; ++i)
                w->buffer[y * w->stride + i] = static_cast<uint8_t>(0x10 * (y + 1) + i);
    }
    void TearDown() override {
        bw_destroy(ctx, w);
        GraphicsTest::TearDown();
    }

    rip_status open(const std::string& options, std::unique_ptr<raster_output>& output) {
        for (const raster_backend* row = raster_backend_table; row->prefix; ++row)
            if (std::strcmp(row->prefix, "mem") == 0)
                return row->open(ctx, "mem", options.c_str(), output);
        return rip_status::undefined;
    }
    static std::string hex(const std::vector<uint8_t>& bytes) {
        std::string text;
        char digits[3];
        for (uint8_t b : bytes) {
            std::snprintf(digits, sizeof digits, "%02x", b);
            text += digits;
        }
        return text;
    }
};

TEST_F(BackendTest, hostBuffersGetTheRowsAsTheyAsked) {
    // Traced for the first byte, 0x10: inverts=1 gives ef, a pixel stride of 2 leaves a zero byte
    // behind it, and bswap puts 11 in front of it. Bytes between the fourth pixel and the stride
    // stay zero, also when the pixels are inverted.
    const struct {
        int bits;
        const char *options, *bytes; // three rows; the last one isn't in the band
    } cases[] = {
        {8, ";strides=8", "10111213000000002021222300000000"},
        {8, ";strides=8;inverts=1", "efeeedec00000000dfdedddc00000000"},
        {8, ";strides=8;pstrides=2;bits=8", "10001100120013002000210022002300"},
        {8, ";strides=8;pstrides=1;bits=8", "10111213000000002021222300000000"},
        {16, ";strides=8;bits=16;bswap", "11101312151417162120232225242726"},
        {16, ";strides=8;bits=16;inverts=1", "efeeedecebeae9e8dfdedddcdbdad9d8"},
    };
    for (const auto& c : cases) {
        openBand(c.bits);
        std::vector<uint8_t> buffer(24);
        buffers = {buffer.data()};
        std::unique_ptr<raster_output> output;
        ASSERT_EQ(open(";buffers=0" + std::string(c.options), output), rip_status::ok);
        std::unique_ptr<raster_plane> plane;
        ASSERT_EQ(output->begin_plane(ctx, {"", 1, rip_status::ok, 4, 3, c.bits, 72, 72}, plane), rip_status::ok);
        EXPECT_EQ(plane->write_rows(ctx, *w, 1, 3), rip_status::ok);
        EXPECT_EQ(plane->finish(ctx), rip_status::ok);
        EXPECT_EQ(hex(buffer).substr(0, 32), c.bytes) << c.options;
    }
}

TEST_F(BackendTest, planesTakeTheBuffersInTurn) {
    openBand(8);
    std::vector<uint8_t> first(12), second(12);
    buffers = {first.data(), second.data()};
    std::unique_ptr<raster_output> output;
    ASSERT_EQ(open(";buffers=0,1;strides=4,4", output), rip_status::ok);
    // Two buffers serve three planes: plane 2 starts over with the first buffer and replaces what
    // plane 0 left there.
    for (int i = 0; i < 3; ++i) {
        std::unique_ptr<raster_plane> plane;
        ASSERT_EQ(output->begin_plane(ctx, {"", 1, rip_status::ok, 4, 3, 8, 72, 72}, plane), rip_status::ok);
        w->buffer[0] = static_cast<uint8_t>(i);
        EXPECT_EQ(plane->write_rows(ctx, *w, 1, 3), rip_status::ok);
    }
    EXPECT_EQ(first[0], 2);
    EXPECT_EQ(second[0], 1);
}

TEST_F(BackendTest, badOptionsAreRefused) {
    uint8_t pixels[8];
    buffers = {pixels, pixels};
    std::unique_ptr<raster_output> output;
    // The lists must have the same length, an index must lie inside the host's vector (2 doesn't,
    // with two entries), and bswap is refused at 8 bits.
    for (const char* options :
         {"", ";strides=4", ";buffers=0", ";buffers=0;strides=4,", ";buffers=0;strides=x", ";buffers=0,1;strides=4",
          ";buffers=0;strides=4;inverts=1,1", ";buffers=0;strides=4;bits=8;bswap",
          ";buffers=0;strides=4;bits=4;pstrides=2", ";buffers=0;strides=4;bits=8;pstrides=2;bswap",
          ";buffers=2;strides=4", ";buffers=-1;strides=4"})
        EXPECT_EQ(open(options, output), rip_status::configurationerror) << options;
    // With bswapx the same options pass, so a key must match by its whole name, and an unknown one
    // is no error.
    EXPECT_EQ(open(";buffers=0;strides=4;bits=8;bswapx", output), rip_status::ok);
}

TEST_F(BackendTest, filesHaveNothingBehindTheLastPixel) {
    const uint8_t band[2] = {0xFF, 0xFF};
    // 13 pixels of 1 bit leave five for the second byte, its high bits, 0xF8. The rest must be
    // zero although the band has ones there.
    for (const auto& [bits, width, last] : {std::tuple{1, 13, 0xF8}, {4, 3, 0xF0}, {1, 16, 0xFF}, {8, 2, 0xFF}}) {
        uint8_t row[2] = {};
        rows_to_file_order(band, 2, row, bits, width, 1);
        EXPECT_EQ(row[0], 0xFF);
        EXPECT_EQ(row[1], last) << bits << " bits";
    }
}

TEST_F(BackendTest, fileNamesComeFromPatterns) {
    // Here %d takes the 7, %s the colorant and %p the 2 at the record's end. A null name means
    // that the pattern must be refused.
    const struct {
        const char *pattern, *name;
    } cases[] = {
        {"%%os%%drun%03d.%s", "%os%drun007.Cyan"},
        {"p%d", "p7"},
        {"%s%4d", "Cyan   7"},
        {"%s%p", "Cyan2"},
        {"plain", "plain"},
        {"%n", nullptr},
        {"%d%d", nullptr},
        {"%", nullptr},
        {"%x", nullptr},
    };
    for (const auto& c : cases) {
        std::string name;
        const rip_status status = plane_file_name(ctx, {c.pattern, 7, "Cyan"_n, 1, 1, 8, 72, 72, false, 2}, name);
        EXPECT_EQ(status, c.name ? rip_status::ok : rip_status::rangecheck) << c.pattern;
        if (c.name)
            EXPECT_EQ(name, c.name);
    }
    // The files stay in their folder.
    for (const auto& [pattern, plate, file] :
         {std::tuple{"plates/%s", "../Rose/2", "plates/.._Rose_2"}, {"%s", "%ram%Rose", "_ram%Rose"}}) {
        // Slashes from the plate's name become underscores, while the pattern's own slash still
        // parts folder and file. A percent sign is replaced only at the start of the name.
        std::string name;
        EXPECT_EQ(plane_file_name(ctx, {pattern, 7, ps_name_intern(ctx, plate), 1, 1, 8, 72, 72}, name),
                  rip_status::ok);
        EXPECT_EQ(name, file);
    }
}

} // namespace
} // namespace rip
