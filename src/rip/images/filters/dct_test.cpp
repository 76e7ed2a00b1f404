// JPEG images written by the encoder and by libjpeg, read by the decoder.
#include "rip/images/filters/testinstance.h"
#include "rip/kernel/dict.h"
#include "rip/kernel/filter.h"
#include "rip/kernel/vm.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <gtest/gtest.h>
#include <jpeglib.h>
#include <random>

namespace rip {
namespace {

using bytes = std::vector<uint8_t>;

// Images go through DCTEncode or libjpeg, then through DCTDecode, and the tests compare the
// samples that come out with the picture, with libjpeg's own reading, or with a reading of an
// edited copy. Most tests make samples with picture(), pack them with encoded() or make_jpeg(),
// change some bytes of the file where needed, and read it with decoded(), which also checks what
// the filter has left in its source. All of them use the fixture's engine instance, and one also
// uses its count of reported losses.
class DCTFilters : public TestWithInstance {
protected:
    // Smooth, so that little is lost.
    static bytes picture(int width, int height, int colours) {
        bytes samples;
        // The values stay between 28 and 228, so nothing is clipped at either end. Colour c runs c
        // + 1 times as fast along x, which keeps the colours different from each other.
        for (int y = 0; y < height; ++y)
            for (int x = 0; x < width; ++x)
                for (int c = 0; c < colours; ++c)
                    samples.push_back(static_cast<uint8_t>(128 + 100 * std::sin((x * (c + 1) + y) / 25.0)));
        return samples;
    }

    // All values become integers, so a boolean such as NoMarker has to be put in afterwards. The
    // caller releases the dictionary with ps_unref.
    ps_dict* dict(std::initializer_list<std::pair<ps_value, int>> entries) {
        ps_dict* params = ps_dict_new(ctx, 8, 0);
        for (auto [key, value] : entries)
            EXPECT_EQ(ps_dict_put(ctx, params, key, ps_value::of_int(value)), rip_status::ok);
        return params;
    }
    bytes encoded(const bytes& samples, ps_dict* params) { return encode("DCTEncode"_n, samples, params); }

    // In pieces of up to `piece` bytes on both sides.
    bytes decoded(const bytes& data, ps_value params, std::string_view rest = {}, int64_t piece = 5000) {
        static constexpr char digits[] = "0123456789abcdef";
        bytes hex;
        for (uint8_t byte : data) {
            hex.push_back(static_cast<uint8_t>(digits[byte >> 4]));
            hex.push_back(static_cast<uint8_t>(digits[byte & 15]));
        }
        // The default piece size is also a switch: with 5000 the decoder reads the bytes directly,
        // with any other size it reads them through ASCIIHexDecode, from two digits for each byte.
        ps_value source = ps_file_of_bytes(ctx, piece == 5000 ? data : hex);
        if (piece != 5000) {
            ps_value text = filter_create_by_name(ctx, source, "ASCIIHexDecode"_n, rip_status::ok);
            source = text;
        }
        // This extra reference keeps the source alive when the filter is released, so that the
        // bytes behind the image can still be read. The last ps_unref gives it back.
        ps_ref(source);
        ps_value filter = filter_create_by_name(ctx, source, "DCTDecode"_n, params);
        bytes out;
        bytes buffer(static_cast<size_t>(piece));
        int64_t got;
        // A failure ends the loop just as the end of the data does. Tests see it only as missing
        // samples.
        while ((got = ps_file_read_some(ctx, ps_as_file(filter), buffer.data(), piece)) > 0)
            out.insert(out.end(), buffer.begin(), buffer.begin() + got);
        ps_unref(ctx, filter);
        // Exactly as many bytes as expected are asked for, in one read. Bytes that follow them
        // wouldn't be noticed.
        if (!rest.empty()) {
            std::string left(rest.size(), ' ');
            EXPECT_EQ(ps_file_read_some(ctx, ps_as_file(source), left.data(), std::ssize(left)), std::ssize(left));
            EXPECT_EQ(left, rest);
        }
        ps_unref(ctx, source);
        return out;
    }
    // ASSERT_* leaves only this function, so the calling test goes on after a mismatch. The sizes
    // are compared first because the loop indexes both vectors by the length of `a`.
    static void expect_near(const bytes& a, const bytes& b, int tolerance) {
        ASSERT_EQ(a.size(), b.size());
        for (size_t i = 0; i < a.size(); ++i)
            ASSERT_NEAR(a[i], b[i], tolerance) << "sample " << i;
    }
};

TEST_F(DCTFilters, imagesComeBack) {
    for (int colours : {1, 2, 3, 4})
        for (int transform : {0, 1}) {
            // Neither 70 nor 45 is a multiple of 8, so the blocks at the right and bottom edges
            // are only partly covered by the image.
            ps_dict* params = dict({{"Columns"_n, 70},
                                    {"Rows"_n, 45},
                                    {"Colors"_n, colours},
                                    {"ColorTransform"_n, transform},
                                    {"QFactor"_n, 0}});
            const bytes samples = picture(70, 45, colours);
            bytes packed = encoded(samples, params);
            ASSERT_FALSE(packed.empty());
            expect_near(decoded(packed, rip_status::ok), samples, 4);
            // The decoder has to stop right behind the end marker, both when it gets large pieces
            // and when it gets 7 bytes at a time.
            packed.insert(packed.end(), {'n', 'e', 'x', 't'});
            expect_near(decoded(packed, rip_status::ok, "next"), samples, 4);
            expect_near(decoded(packed, rip_status::ok, "next", 7), samples, 4);
            ps_unref(ctx, params);
        }
}

// `colours` may be 1, 3 or 4. `restarts` counts MCUs, and 0 means no restart markers. `separate`
// has no effect on a progressive image, which has its own list of scans.
struct jpeg_variant {
    int width, height, colours, quality;
    bool progressive;
    int restarts, h, v; // of the first component
    bool separate;      // a scan for each component
};

// By libjpeg, and what it makes of its own file without smoothing.
void make_jpeg(const jpeg_variant& variant, const bytes& samples, bytes& packed, bytes& expected) {
    jpeg_compress_struct jpeg;
    jpeg_error_mgr errors;
    // The standard error handler ends the process, so a variant that libjpeg refuses stops the
    // whole test program instead of failing one test.
    jpeg.err = jpeg_std_error(&errors);
    jpeg_create_compress(&jpeg);
    // With a null pointer and size 0, libjpeg allocates the buffer itself and leaves it to the
    // caller, hence the free() below.
    uint8_t* memory = nullptr;
    unsigned long size = 0;
    jpeg_mem_dest(&jpeg, &memory, &size);
    jpeg.image_width = static_cast<JDIMENSION>(variant.width);
    jpeg.image_height = static_cast<JDIMENSION>(variant.height);
    jpeg.input_components = variant.colours;
    // This has to be set before jpeg_set_defaults, which derives the file's colour space and
    // components from it.
    jpeg.in_color_space = variant.colours == 1 ? JCS_GRAYSCALE : variant.colours == 3 ? JCS_RGB : JCS_CMYK;
    jpeg_set_defaults(&jpeg);
    // By default CMYK would be stored as it is. YCCK makes the decoder convert colours with four
    // components, too. libjpeg gives its fourth component 2 by 2 sampling, so with h = v = 1 the
    // first component has fewer samples than the fourth.
    if (variant.colours == 4)
        jpeg_set_colorspace(&jpeg, JCS_YCCK);
    jpeg_set_quality(&jpeg, variant.quality, TRUE);
    // The calls above reset the sampling factors, so these come after them. With 2 by 2 for the
    // first of three components, an MCU covers 16 by 16 pixels.
    jpeg.comp_info[0].h_samp_factor = variant.h;
    jpeg.comp_info[0].v_samp_factor = variant.v;
    jpeg.restart_interval = static_cast<unsigned>(variant.restarts);
    jpeg_scan_info scans[4] = {};
    if (variant.progressive) {
        jpeg_simple_progression(&jpeg);
    } else if (variant.separate) {
        // Each scan holds one component with coefficients 0 to 63 in full precision. The decoder
        // then has to collect coefficients although the image isn't progressive.
        for (int i = 0; i < variant.colours; ++i)
            scans[i] = {1, {i}, 0, 63, 0, 0};
        jpeg.scan_info = scans;
        jpeg.num_scans = variant.colours;
    }
    jpeg_start_compress(&jpeg, TRUE);
    const size_t row_bytes = static_cast<size_t>(variant.width * variant.colours);
    while (jpeg.next_scanline < jpeg.image_height) {
        JSAMPROW row = const_cast<uint8_t*>(samples.data()) + jpeg.next_scanline * row_bytes;
        jpeg_write_scanlines(&jpeg, &row, 1);
    }
    jpeg_finish_compress(&jpeg);
    packed.assign(memory, memory + size);
    jpeg_destroy_compress(&jpeg);
    free(memory);

    jpeg_decompress_struct reader;
    reader.err = jpeg_std_error(&errors);
    jpeg_create_decompress(&reader);
    jpeg_mem_src(&reader, packed.data(), packed.size());
    jpeg_read_header(&reader, TRUE);
    // libjpeg now repeats the samples of smaller components, as the decoder does, instead of
    // blending neighbours. jpeg_read_header sets the defaults, so this must stand behind it.
    reader.do_fancy_upsampling = FALSE;
    if (variant.colours == 4)
        reader.out_color_space = JCS_CMYK;
    jpeg_start_decompress(&reader);
    expected.resize(row_bytes * static_cast<size_t>(variant.height));
    while (reader.output_scanline < reader.output_height) {
        JSAMPROW row = expected.data() + reader.output_scanline * row_bytes;
        jpeg_read_scanlines(&reader, &row, 1);
    }
    jpeg_finish_decompress(&reader);
    jpeg_destroy_decompress(&reader);
}

TEST_F(DCTFilters, samplesAreThoseOfLibjpeg) {
    const jpeg_variant variants[] = {{40, 30, 3, 100, false, 0, 1, 1, false}, {201, 77, 3, 75, false, 0, 2, 2, false},
                                     {201, 77, 3, 90, false, 5, 2, 1, false}, {64, 64, 3, 30, false, 0, 1, 2, false},
                                     {201, 77, 3, 75, true, 0, 2, 2, false},  {33, 17, 3, 95, true, 2, 1, 1, false},
                                     {100, 50, 1, 80, false, 3, 1, 1, false}, {100, 50, 1, 80, true, 0, 1, 1, false},
                                     {90, 41, 4, 85, false, 0, 1, 1, false},  {90, 41, 4, 85, true, 0, 2, 2, false},
                                     {123, 45, 3, 60, false, 0, 2, 2, true},  {123, 45, 3, 60, false, 7, 4, 1, true},
                                     {1, 1, 3, 50, false, 0, 2, 2, false}};
    // The seed is fixed, so each run has the same noise. One sequence serves all variants: a new
    // one in the middle of the list changes the noise of those after it.
    std::mt19937 random(9);
    for (const jpeg_variant& variant : variants) {
        bytes samples = picture(variant.width, variant.height, variant.colours), packed, expected;
        // A quarter of the samples is noise, but the right half of a sequential image has one colour.
        const auto row_bytes = static_cast<size_t>(variant.width * variant.colours);
        // In sequential images of one scan, the flat half gives runs of equal MCUs for
        // decode_flat_mcus. With 2 by 2 sampling and the standard codes, such an MCU takes four
        // times 6 bits and twice 4 bits, just the 32 that find_flat_mcu allows.
        for (size_t i = 0; i < samples.size(); ++i)
            if (!variant.progressive && i % row_bytes >= row_bytes / 2)
                samples[i] = 200;
            else if (random() % 4 == 0)
                samples[i] = static_cast<uint8_t>(random());
        make_jpeg(variant, samples, packed, expected);
        const std::string name = testing::PrintToString(&variant - variants);
        // No tolerance here: the inverse DCT, the widening and the colour conversion must round
        // exactly as libjpeg does.
        EXPECT_TRUE(decoded(packed, rip_status::ok) == expected) << name;
        packed.insert(packed.end(), {'n', 'e', 'x', 't'});
        EXPECT_TRUE(decoded(packed, rip_status::ok, "next", 3) == expected) << name;
        // A quarter of the file is gone, and the end marker with it. A sequential image may then
        // end after its last complete band.
        packed.resize(packed.size() * 3 / 4);
        EXPECT_LE(decoded(packed, rip_status::ok).size(), expected.size()) << name;
        // A progressive image keeps its full size, since its rows are made from whatever
        // coefficients have been collected.
        if (variant.progressive) {
            EXPECT_EQ(decoded(packed, rip_status::ok).size(), expected.size()) << name;
        }
    }
}

// Each sample is the mean of those that the whole image has there. It makes a small difference that colours are
// averaged before they are converted, and that blocks reach beyond the image's edge.
TEST_F(DCTFilters, reducedImagesAreMeansOfTheWholeOnes) {
    const jpeg_variant variants[] = {{64, 40, 3, 90, false, 0, 1, 1, false}, {203, 77, 3, 90, false, 5, 2, 2, false},
                                     {203, 77, 3, 90, true, 0, 2, 2, false}, {203, 77, 3, 90, false, 0, 4, 1, false},
                                     {90, 41, 4, 90, false, 0, 1, 1, false}, {90, 41, 1, 90, true, 0, 1, 1, false}};
    for (const jpeg_variant& v : variants)
        for (const int side : {2, 4, 8}) {
            bytes packed, whole, means;
            make_jpeg(v, picture(v.width, v.height, v.colours), packed, whole);
            for (int y = 0; y < v.height; y += side)
                for (int x = 0; x < v.width; x += side)
                    for (int c = 0; c < v.colours; ++c) {
                        int sum = 0;
                        for (int i = 0; i < side * side; ++i) {
                            // Past the edge, the last row and column count again. With side 8 and
                            // width 203, the last group begins at column 200, and its columns 203
                            // to 207 all read column 202.
                            const int row = std::min(y + i / side, v.height - 1);
                            const int column = std::min(x + i % side, v.width - 1);
                            sum += whole[static_cast<size_t>((row * v.width + column) * v.colours + c)];
                        }
                        means.push_back(static_cast<uint8_t>(sum / (side * side)));
                    }
            ps_dict* params = dict({{"Subsample"_n, side}});
            SCOPED_TRACE(testing::PrintToString(&v - variants) + ", by " + std::to_string(side));
            expect_near(decoded(packed, params), means, 10);
            ps_unref(ctx, params);
        }
}

// The frame of a small progressive image says that it has 65,535 rows and columns, which would take 13 GB.
TEST_F(DCTFilters, hugeFramesWithoutDataAreRefused) {
    bytes packed, expected;
    make_jpeg({16, 16, 3, 75, true, 0, 2, 2, false}, picture(16, 16, 3), packed, expected);
    const uint8_t progressive_frame[] = {0xff, 0xc2};
    const auto frame = std::ranges::search(packed, progressive_frame).begin();
    // Two bytes of marker, two of length and one of precision come before the height and the
    // width, two bytes each. At 2 by 2 sampling this asks for 8192 by 8192 blocks of the first
    // component, 2^26. make_room_for_coefficients refuses that unless at least 131,072 bytes of
    // data are there.
    std::fill_n(frame + 5, 4, uint8_t{0xff});
    EXPECT_TRUE(decoded(packed, rip_status::ok).empty());
}

TEST_F(DCTFilters, anImageOfUnknownHeightEndsWithItsData) {
    bytes packed, expected;
    // 48 rows are three whole rows of MCUs. A height that is no multiple of 16 wouldn't come back,
    // because without a known height the decoder counts complete bands.
    make_jpeg({16, 48, 3, 75, false, 0, 2, 2, false}, picture(16, 48, 3), packed, expected);
    const bytes whole = decoded(packed, rip_status::ok);
    const uint8_t baseline_frame[] = {0xff, 0xc0}, lines[] = {0xff, 0xdc, 0, 4, 0, 48};
    std::fill_n(std::ranges::search(packed, baseline_frame).begin() + 5, 2, uint8_t{0});
    EXPECT_EQ(decoded(packed, rip_status::ok), whole);
    // The segment that tells the number of lines, here 48, goes between the scan and the end
    // marker.
    packed.insert(packed.end() - 2, std::begin(lines), std::end(lines));
    EXPECT_EQ(decoded(packed, rip_status::ok, {}, 7), whole);
}

// In PostScript the program goes on right behind the image, however long its last scan is.
TEST_F(DCTFilters, whatFollowsALongScanStaysInTheSource) {
    bytes packed, expected;
    make_jpeg({16, 16, 3, 75, true, 0, 2, 2, false}, picture(16, 16, 3), packed, expected);
    // The zeros stand before the end marker and so belong to the last scan. The decoder has to
    // take in all of them to find the scan's end, yet nothing of the program behind it.
    packed.insert(packed.end() - 2, 1'200'000, uint8_t{0});
    const std::string program(300'000, 'p');
    packed.insert(packed.end(), program.begin(), program.end());
    EXPECT_EQ(decoded(packed, rip_status::ok, program, 4000).size(), size_t{16 * 16 * 3});
}

// A small file may have any number of scans. The first one tells the mean colours of the blocks.
TEST_F(DCTFilters, anImageOfEndlessScansShowsTheFirstOnes) {
    bytes packed, expected;
    make_jpeg({16, 16, 3, 75, true, 0, 2, 2, false}, picture(16, 16, 3), packed, expected);
    const uint8_t scan_begins[] = {0xff, 0xda}, next_tables[] = {0xff, 0xc4};
    const auto begin = std::ranges::search(packed, scan_begins).begin();
    // libjpeg writes Huffman tables before the next scan, so this range is exactly the first scan.
    // Its coded data can't contain the marker, as a zero follows each 0xff there.
    const auto end = std::search(begin, packed.end(), std::begin(next_tables), std::end(next_tables));
    bytes first(packed.begin(), end), all = first;
    // Together with the one in `first`, that makes 1001 equal scans. The decoder stops at the
    // start of the last of them, so the finer scans behind it don't count.
    for (int i = 0; i < 1000; ++i)
        all.insert(all.end(), begin, end);
    all.insert(all.end(), end, packed.end());
    first.insert(first.end(), {0xff, 0xd9});
    EXPECT_EQ(decoded(all, rip_status::ok), decoded(first, rip_status::ok));
}

TEST_F(DCTFilters, colourTransform) {
    ps_dict* params = dict({{"Columns"_n, 8}, {"Rows"_n, 8}, {"Colors"_n, 3}, {"QFactor"_n, 0}});
    // An Adobe marker would overrule the ColorTransform that is given to the decoder further down.
    ASSERT_EQ(ps_dict_put(ctx, params, "NoMarker"_n, ps_true), rip_status::ok);
    const bytes red = [] {
        bytes samples;
        for (int i = 0; i < 64; ++i)
            samples.insert(samples.end(), {255, 0, 0});
        return samples;
    }();
    const bytes packed = encoded(red, params);
    expect_near(decoded(packed, rip_status::ok), red, 2);
    ps_dict* plain = dict({{"ColorTransform"_n, 0}});
    const bytes as_stored = decoded(packed, plain);
    ASSERT_EQ(as_stored.size(), red.size());
    // Pure red is stored as Y = 0.299 * 255, about 76, and with Cr at the top of its range, 255.
    EXPECT_NEAR(as_stored[0], 76, 2);
    EXPECT_NEAR(as_stored[2], 255, 2);
    // Components called R, G and B hold these colours, unless a marker says that they don't.
    bytes named = packed;
    const uint8_t frame[] = {0xff, 0xc0};
    // The component entries begin after marker, length, precision, height, width and count: 2 + 2
    // + 1 + 2 + 2 + 1 = 10 bytes. Each has three bytes, the identifier first. The scan keeps the
    // old identifiers, which is allowed because it has all components in order.
    const auto components = std::ranges::search(named, frame).begin() + 10;
    components[0] = 'R';
    components[3] = 'G';
    components[6] = 'B';
    expect_near(decoded(named, rip_status::ok), red, 2);
    // The JFIF segment follows the two bytes of the start marker and takes 18 bytes with its own
    // marker. Once it is gone, the names R, G and B decide, and nothing is converted.
    constexpr int jfif_begin = 2, jfif_end = 20;
    named.erase(named.begin() + jfif_begin, named.begin() + jfif_end);
    EXPECT_EQ(decoded(named, rip_status::ok), as_stored);
    ps_unref(ctx, plain);
    ps_unref(ctx, params);
}

// Without tables, the standard Huffman codes hold, and coefficients aren't scaled. The scan may number the components
// in a way of its own.
TEST_F(DCTFilters, tablesCanBeLeftOut) {
    ps_dict* params = dict({{"Columns"_n, 16}, {"Rows"_n, 16}, {"Colors"_n, 3}, {"QFactor"_n, 0}});
    const bytes packed = encoded(picture(16, 16, 3), params);
    ps_unref(ctx, params);
    bytes bare;
    for (size_t at = 0; at < packed.size();) {
        const uint8_t marker = packed[at + 1];
        // The start marker stands alone. Other segments have a big-endian length that counts its
        // own two bytes but not the marker.
        const size_t length = marker == 0xd8 ? 2 : size_t{2} + packed[at + 2] * 256U + packed[at + 3];
        const auto segment = packed.begin() + static_cast<ptrdiff_t>(at);
        if (marker == 0xda) {
            bare.insert(bare.end(), segment, packed.end());
            // The subtraction gives the place of the scan header in `bare`. Its identifiers begin
            // at byte 5, two bytes apart, and each is raised by one so that none of them has to
            // match the frame.
            for (size_t i = 0; i < 3; ++i)
                ++bare[bare.size() - (packed.size() - at) + 5 + 2 * i];
            break;
        }
        if (marker != 0xdb && marker != 0xc4)
            bare.insert(bare.end(), segment, segment + static_cast<ptrdiff_t>(length));
        at += length;
    }
    // Makes sure that tables really were dropped; otherwise the next comparison would prove
    // little.
    EXPECT_LT(bare.size() + 500, packed.size());
    EXPECT_EQ(decoded(bare, rip_status::ok), decoded(packed, rip_status::ok));
}

TEST_F(DCTFilters, parameters) {
    // An encoder that accepts its parameters writes something even without samples, so empty
    // output means a refusal.
    const auto refused = [&](std::initializer_list<std::pair<ps_value, int>> entries) {
        ps_dict* params = dict(entries);
        const bool empty = encoded({}, params).empty();
        ps_unref(ctx, params);
        return empty;
    };
    EXPECT_TRUE(refused({{"Rows"_n, 1}, {"Colors"_n, 1}}));
    EXPECT_TRUE(refused({{"Columns"_n, 1}, {"Rows"_n, 1}, {"Colors"_n, 5}}));
    EXPECT_FALSE(refused({{"Columns"_n, 1}, {"Rows"_n, 1}, {"Colors"_n, 4}}));
}

// Some damage leaves codes that make sense, but samples that can't be, or codes that don't fill the data.
TEST_F(DCTFilters, wrongSamplesAndCodesLeftOverAreTold) {
    constexpr uint8_t table_begins[] = {0xff, 0xdb}, first_restart[] = {0xff, 0xd0};
    // `losses` is set back first, so only reports from this reading count. The damage must not
    // cost any rows either.
    const auto tells = [this](const bytes& data) {
        losses = 0;
        EXPECT_EQ(decoded(data, rip_status::ok).size(), size_t{64 * 64});
        return losses > 0;
    };
    for (const bool progressive : {false, true}) {
        bytes white, expected;
        make_jpeg({64, 64, 1, 50, progressive, 4, 1, 1, false}, bytes(64 * 64, 255), white, expected);
        EXPECT_FALSE(tells(white)) << progressive;

        // Byte 5 of the segment is the divisor of the first coefficient, 16 at this quality. White
        // is stored as 64, so doubling makes 64 * 32 = 2048, beyond the 1088 that is_beyond_range
        // lets pass; before, it was 1024.
        bytes twice_as_light = white;
        *(std::ranges::search(twice_as_light, table_begins).begin() + 5) *= 2;
        EXPECT_TRUE(tells(twice_as_light)) << progressive;

        // The two bytes must differ, since the decoder takes a repeated byte for harmless filling.
        white.insert(std::ranges::search(white, first_restart).begin(), {1, 2});
        EXPECT_TRUE(tells(white)) << progressive;
    }
    // Zeros stand for an area of one colour. So they make a whole image of one that was cut off, but for its end
    // marker.
    bytes cut, expected;
    make_jpeg({64, 64, 1, 50, false, 0, 1, 1, false}, picture(64, 64, 1), cut, expected);
    bytes without_end = cut;
    // The literal has three elements with its closing zero, so it replaces the last byte of the
    // scan as well as the end marker. So few bytes at the end aren't reported.
    std::ranges::copy("\r\n", without_end.end() - 3);
    EXPECT_FALSE(tells(without_end));
    std::fill(cut.end() - 20, cut.end(), uint8_t{0});
    // The added bytes are zeros, too. Far more than 8 of them remain when all blocks are decoded,
    // and that is what tell_missing_end reports.
    cut.resize(cut.size() + 4000);
    EXPECT_TRUE(tells(cut));
}

TEST_F(DCTFilters, damagedImagesEnd) {
    std::mt19937 random(4);
    ps_dict* params = dict({{"Columns"_n, 50}, {"Rows"_n, 40}, {"Colors"_n, 3}, {"Resync"_n, 3}});
    const bytes packed = encoded(picture(50, 40, 3), params);
    for (int i = 0; i < 600; ++i) {
        bytes damaged = packed;
        // The new length may be 0, which is why the loop below checks for an empty file.
        if (i % 3 == 0)
            damaged.resize(random() % damaged.size());
        // One to five bytes change: anywhere in odd rounds, within the first 700 in even ones, so
        // that headers and tables are hit more often.
        for (uint32_t n = 1 + random() % 5; n > 0 && !damaged.empty(); --n)
            damaged[random() % (i % 2 ? damaged.size() : std::min<size_t>(damaged.size(), 700))] =
                static_cast<uint8_t>(random());
        ps_value source = ps_file_of_bytes(ctx, damaged);
        ps_value filter = filter_create_by_name(ctx, source, "DCTDecode"_n, rip_status::ok);
        bytes buffer(1 << 20);
        int64_t total = 0, got;
        // A damaged frame can claim up to 65,535 rows and columns, so reading stops after 20
        // million bytes; the sound image has 6000. Nothing is expected of the samples: the test
        // passes if each round comes to an end.
        while (total < 20'000'000 &&
               (got = ps_file_read_some(ctx, ps_as_file(filter), buffer.data(), std::ssize(buffer))) > 0)
            total += got;
        ps_unref(ctx, filter);
    }
    ps_unref(ctx, params);
}

} // namespace
} // namespace rip
