// JPEG 2000 files that OpenJPEG's tools write and read.
#include "rip/images/filters/jpx.h"
#include "rip/images/filters/jpxtile.h"
#include "rip/images/filters/testinstance.h"
#include "rip/kernel/dict.h"
#include "rip/kernel/filter.h"
#include "rip/kernel/vm.h"

#include "platform/paths.h"
#include "platform/testhost.h"

#include <algorithm>
#include <cstdlib>
#include <fstream>
#include <gtest/gtest.h>
#include <random>
#include <string>

namespace rip {
namespace {

using bytes = std::vector<uint8_t>;

// Both sizes are odd, so the low and high bands differ already after one wavelet level: 79 and 78
// samples across, 42 and 41 down.
constexpr int width = 157, height = 83;

// The samples of a pixel lie side by side, as in PNM files. The fixed seed gives the same picture
// in every run. A value is at most 199 + 19 = 218, so it fits a byte. The remainder makes sharp
// edges: in row 30 with c = 1, x = 99 gives (297 + 100) / 2 = 198 and x = 100 gives 200 % 200 = 0,
// before the noise is added.
bytes picture(int colours) {
    std::mt19937 random(1);
    bytes samples;
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x)
            for (int c = 0; c < colours; ++c)
                samples.push_back(
                    static_cast<uint8_t>((x * (c + 2) + y * y / 9) / 2 % 200 + static_cast<int>(random() % 20)));
    return samples;
}

// The helpers work together through one file on disk. compressed() leaves its .jp2 file behind,
// and reference() unpacks that file and then removes it, so the two are called in this order.
// packed_planes() uses the same name but removes the file itself, so it must not come between
// them.
class OpenJPEG : public TestWithInstance {
protected:
    void SetUp() override {
        TestWithInstance::SetUp();
        // FAIL() is a fatal failure, after which GoogleTest skips the test's body, so a missing
        // tool is told once and not as a wrong picture.
        if (std::system("command -v opj_compress opj_decompress >/dev/null") != 0)
            FAIL() << "package libopenjp2-tools is missing: run scripts/setup test";
    }
    // The random number is drawn once in a process. Thus equal endings give equal paths, which is
    // how reference() finds what compressed() has written.
    std::string path(const char* ending) const {
        static const std::string run = std::to_string(std::random_device()()); // tests may run several times at once
        return platform::join_path(platform::temp_folder(), "vexa-jpx-test-" + run + ending);
    }
    bytes compressed(int colours, const std::string& options) const {
        const std::string plain = path(colours == 1 ? ".pgm" : ".ppm"), packed = path(".jp2");
        std::ofstream file(plain, std::ios::binary);
        file << (colours == 1 ? "P5\n" : "P6\n") << width << ' ' << height << "\n255\n";
        const bytes samples = picture(colours);
        file.write(reinterpret_cast<const char*>(samples.data()), std::ssize(samples));
        // The tool is another process, so the samples must have left the stream's buffer before it
        // starts. The destructor would flush them too late.
        file.close();
        const std::string command = "opj_compress -i " + plain + " -o " + packed + " " + options + " >/dev/null 2>&1";
        EXPECT_EQ(std::system(command.c_str()), 0) << options;
        const bytes data = platform::read_bytes<bytes>(packed);
        std::remove(plain.c_str());
        return data;
    }
    // Packs an image of two pixels, or of another layout, without loss. `samples` has the planes of its components one
    // after the other.
    bytes packed_planes(const std::string& samples, const std::string& options, const std::string& layout = "") const {
        const std::string plain = path(".raw"), packed = path(".jp2");
        // The stream is a temporary that ends with this statement, so the file is complete when
        // the tool reads it.
        std::ofstream(plain, std::ios::binary) << samples;
        // Two pixels in one row make a plane of two bytes, so half the size is the number of
        // components: "rRgGbBaA" gives "2,1,4,8,u".
        const std::string pair = "2,1," + std::to_string(samples.size() / 2) + ",8,u";
        const std::string command = "opj_compress -i " + plain + " -o " + packed + " -n 1 -F " +
                                    (layout.empty() ? pair : layout) + " " + options + " >/dev/null 2>&1";
        EXPECT_EQ(std::system(command.c_str()), 0);
        bytes data = platform::read_bytes<bytes>(packed);
        std::remove(plain.c_str());
        std::remove(packed.c_str());
        return data;
    }
    // The last file, by its makers.
    bytes reference(int colours) const {
        const std::string plain = path(colours == 1 ? "-2.pgm" : "-2.ppm");
        const std::string command = "opj_decompress -i " + path(".jp2") + " -o " + plain + " >/dev/null 2>&1";
        EXPECT_EQ(std::system(command.c_str()), 0);
        bytes data = platform::read_bytes<bytes>(plain);
        std::remove(plain.c_str());
        std::remove(path(".jp2").c_str());
        // The samples are the last bytes of a PNM file. Counting back from the end skips its
        // header, however long that is. A file that is too short gives no bytes, and the caller's
        // comparison then fails instead of reading in front of the data.
        const size_t size = static_cast<size_t>(width * height * colours);
        return data.size() < size ? bytes() : bytes(data.end() - static_cast<ptrdiff_t>(size), data.end());
    }

    // A width of 0 isn't given to the decoder. The soft mask is that of the file's opacity channel.
    bytes decoded(const bytes& data, ps_value* values = nullptr, int image_width = 0,
                  bytes* soft_mask = nullptr) const {
        // The dictionary goes both ways: it takes the settings to the filter, and the filter
        // leaves what it has found in the file there under JPXVals.
        ps_dict* params = ps_dict_new(ctx, 4, 0);
        if (image_width)
            EXPECT_EQ(ps_dict_put(ctx, params, "Width"_n, ps_value::of_int(image_width)), rip_status::ok);
        if (soft_mask)
            EXPECT_EQ(ps_dict_put(ctx, params, "SMaskInData"_n, ps_value::of_int(1)), rip_status::ok);
        ps_value filter = filter_create_by_name(ctx, ps_file_of_bytes(ctx, data), "JPXDecode"_n, params);
        bytes out;
        if (ps_is_file(filter)) {
            bytes buffer(1000);
            int64_t got;
            // A piece needn't end where a row does, as a row of three colours has 471 bytes. Zero
            // and negative results both end the loop, so after a failure the caller gets what came
            // before it.
            while ((got = ps_file_read_some(ctx, ps_as_file(filter), buffer.data(), std::ssize(buffer))) > 0)
                out.insert(out.end(), buffer.begin(), buffer.begin() + got);
            const ps_value found = ps_dict_get(params, "JPXVals"_n);
            EXPECT_TRUE(ps_is_dict(found));
            if (values && ps_is_dict(found))
                *values = ps_dict_get(found.as<ps_dict>(), "ColorSpace"_n);
            if (const ps_value mask = ps_dict_get(found, "SMask"_n); soft_mask && ps_is_dict(mask)) {
                const std::string_view samples = ps_dict_get(mask, "DataSource"_n).as<ps_string>()->text();
                soft_mask->assign(samples.begin(), samples.end());
            }
        }
        ps_unref(ctx, filter);
        return out;
    }
};

TEST_F(OpenJPEG, samplesAreTheSame) {
    // The options reach different paths of the decoder. For example, "-M 63" sets all bits of
    // jpx_block_style, and "-I" takes the 9/7 wavelet. With "-d 17,13 -T 5,7 -t 90,70" the image
    // spans 17 to 174 across and the tiles meet at 95, so they are 78 and 79 pixels wide;
    // downwards they meet at 77, which gives 64 and 19 rows.
    const struct {
        int colours;
        const char* options;
    } files[] = {{3, ""},
                 {1, "-M 63 -n 3"},
                 {1, "-M 1"},
                 {3, "-I -r 9"},
                 {3, "-r 40,20,1 -p RLCP"},
                 {3, "-t 64,50 -p RPCL -c [64,64],[32,32]"},
                 {3, "-p PCRL -SOP -EPH"},
                 {3, "-I -p CPRL -t 100,100 -r 20,5"},
                 {1, "-d 17,13 -T 5,7 -t 90,70 -b 16,64"},
                 {1, "-n 1 -mct 0"},
                 {3, "-r 20,10,1 -t 100,83 -POC T1=0,0,1,3,3,CPRL/T1=0,0,3,6,3,RLCP"},
                 {3, "-ROI c=1,U=7"},
                 {1, "-I -r 9 -ROI c=0,U=5"}};
    for (const auto& file : files) {
        const bytes data = compressed(file.colours, file.options);
        ps_value space = rip_status::ok;
        // The count is set back for each file, so that a loss is told with the options that caused
        // it.
        losses = 0;
        const bytes ours = decoded(data, &space), theirs = reference(file.colours);
        EXPECT_EQ(losses, 0) << file.options;
        EXPECT_TRUE(space == (file.colours == 1 ? "DeviceGray"_n : "DeviceRGB"_n));
        ASSERT_EQ(ours.size(), theirs.size()) << file.options;
        // Two decoders may round differently, so a difference of one is allowed. The first larger
        // one ends the test.
        for (size_t i = 0; i < ours.size(); ++i)
            ASSERT_NEAR(ours[i], theirs[i], 1) << file.options << " at " << i;
    }
}

// The packets' headers moved out of them: into the main header, or that of their tile part.
bytes with_packed_headers(const bytes& data, bool in_main) {
    // There is no check for the end of the data, so the searches below need a sound codestream in
    // which each packet has both its start and its end marker, as "-SOP -EPH" gives.
    const auto marker = [&data](size_t at, int code) { return data[at] == 0xff && data[at + 1] == code; };
    // The highest byte comes first: `size` is counted down before it is used, so 0xff61 in two
    // bytes is shifted by 8 and then by 0, which gives ff 61.
    const auto put = [](bytes& to, size_t value, int size) {
        while (size-- > 0)
            to.push_back(static_cast<uint8_t>(value >> 8 * size));
    };
    bytes parts, all_headers;
    size_t at = 0;
    while (!marker(at, 0x90))
        ++at;
    const size_t main_end = at;
    while (marker(at, 0x90)) {
        // The four bytes at offset 6 hold the length of the tile-part, counted from its first
        // marker. So `end` is where the next tile-part or the end marker begins.
        const size_t length =
            static_cast<size_t>(data[at + 6] << 24 | data[at + 7] << 16 | data[at + 8] << 8 | data[at + 9]);
        const size_t end = at + length;
        size_t next = at;
        while (!marker(next, 0x93))
            ++next;
        // The part's header is copied without the marker that ends it, since a segment with the
        // packed headers may still have to go in front of that marker.
        bytes part(data.begin() + static_cast<ptrdiff_t>(at), data.begin() + static_cast<ptrdiff_t>(next)), headers,
            bodies;
        for (next += 2; next < end;) { // from the marker before a packet to the one behind its header
            // The segment of the start marker has 6 bytes. Searching for the next markers byte by
            // byte works because neither packet headers nor code-blocks can have a byte above 0x8f
            // behind 0xff.
            size_t body = next + 6;
            while (!marker(body, 0x92))
                ++body;
            body += 2;
            size_t last = body;
            while (last < end && !marker(last, 0x91))
                ++last;
            // The start marker stays with the body, while the end marker moves along with the
            // header that it closes.
            bodies.insert(bodies.end(), &data[next], &data[next] + 6);
            headers.insert(headers.end(), &data[next] + 6, &data[0] + body);
            bodies.insert(bodies.end(), &data[0] + body, &data[0] + last);
            next = last;
        }
        if (in_main) {
            // In the main header, the packet headers of each tile-part follow a count of their
            // bytes, which tells where those of the next tile-part begin.
            put(all_headers, headers.size(), 4);
            all_headers.insert(all_headers.end(), headers.begin(), headers.end());
        } else {
            put(part, 0xff61, 2);
            // The length counts its own two bytes and the index byte but not the marker, hence 3
            // more. It has 16 bits, so the headers may take 65532 bytes at most.
            put(part, headers.size() + 3, 2);
            put(part, 0, 1);
            part.insert(part.end(), headers.begin(), headers.end());
        }
        put(part, 0xff93, 2);
        part.insert(part.end(), bodies.begin(), bodies.end());
        // The part's size has changed, so its length field is written anew, highest byte first.
        // This has to wait until the bodies are in.
        for (int i = 0; i < 4; ++i)
            part[static_cast<size_t>(6 + i)] = static_cast<uint8_t>(part.size() >> (24 - 8 * i));
        parts.insert(parts.end(), part.begin(), part.end());
        at = end;
    }
    bytes out(data.begin(), data.begin() + static_cast<ptrdiff_t>(main_end));
    if (in_main) { // in two pieces, the second first
        // The cut may fall anywhere, even within a count or a packet header, so the decoder has to
        // join the pieces before it reads them. It also has to go by their index, as piece 1 is
        // written before piece 0.
        const size_t half = all_headers.size() / 2;
        for (int i : {1, 0}) {
            const size_t first = i ? half : 0, last = i ? all_headers.size() : half;
            put(out, 0xff60, 2);
            put(out, last - first + 3, 2);
            put(out, static_cast<size_t>(i), 1);
            out.insert(out.end(), &all_headers[0] + first, &all_headers[0] + last);
        }
    }
    out.insert(out.end(), parts.begin(), parts.end());
    put(out, 0xffd9, 2);
    return out;
}

TEST_F(OpenJPEG, headersOfPacketsMayLieTogether) {
    const bytes data = compressed(3, "-t 100,83 -r 20,5 -SOP -EPH -c [64,64]");
    const bytes theirs = reference(3);
    // The markers are moved within the bare codestream, since longer contents would no longer fit
    // the lengths of the boxes. The file's spans point into `data`, which therefore has to live
    // on.
    const jpx_file file(data);
    const bytes stream(file.codestream.begin(), file.codestream.end());
    for (bool in_main : {false, true}) {
        // The samples must be equal here, without the tolerance of samplesAreTheSame: without "-I"
        // the wavelet is the 5/3 one, which computes in integers.
        const bytes ours = decoded(with_packed_headers(stream, in_main));
        EXPECT_TRUE(ours == theirs) << in_main;
    }
}

TEST_F(OpenJPEG, aFileThatIsCutOffIsShownAndTold) {
    bytes data = compressed(3, "-r 20,5,1");
    const size_t size = reference(3).size();
    EXPECT_EQ(decoded(data).size(), size);
    EXPECT_EQ(losses, 0);
    // The size of the output comes from the headers, which are still there, so it stays at 157 *
    // 83 * 3 = 39093 bytes whatever the packets lack.
    data.resize(data.size() / 2);
    EXPECT_EQ(decoded(data).size(), size);
    EXPECT_EQ(losses, 1);

    // It may end between two of its many packets.
    data = compressed(1, "-r 20,1 -c [64,64],[32,32],[16,16]");
    const bytes whole = reference(1);
    // The first two rounds take just the end marker, which may go without a loss. From then on,
    // the image has to be whole or the damage told exactly once, wherever the cut falls.
    for (int i = 0; i < 300; ++i) {
        losses = 0;
        data.pop_back();
        const bool is_whole = decoded(data) == whole;
        EXPECT_TRUE(is_whole || losses == 1) << i;
    }
}

// Zeros make empty packets. So whatever is cut off, the rest is a whole image, but for what no packet uses.
TEST_F(OpenJPEG, aFileThatWasCutOffAndFilledUpIsTold) {
    const bytes data = compressed(3, "-r 20,5,1"), whole = reference(3);
    // The first tile-part begins here with a marker segment of 12 bytes. It is kept, so the length
    // in it still covers the part, and the zeros are read as packets.
    const auto header_end = static_cast<size_t>(std::ranges::search(data, bytes{0xff, 0x90}).begin() - data.begin());
    for (size_t size = header_end + 12; size < data.size() - 100; size += data.size() / 20) {
        bytes filled = data;
        std::fill(filled.begin() + static_cast<ptrdiff_t>(size), filled.end(), uint8_t{0});
        losses = 0;
        EXPECT_EQ(decoded(filled).size(), whole.size());
        EXPECT_EQ(losses, 1) << size;
    }
    // Encoders may leave out the end marker, or fill up the file in front of it.
    for (const bytes& end : {bytes{}, bytes{'\n'}, bytes{0, 0, 0, 0, 0, 0xff, 0xd9}}) {
        bytes other = data;
        // This takes off the end marker, so that each of the endings stands in its place.
        other.resize(data.size() - 2);
        other.insert(other.end(), end.begin(), end.end());
        losses = 0;
        EXPECT_TRUE(decoded(other) == whole);
        EXPECT_EQ(losses, 0) << end.size();
    }
}

// A flipped bit within a code-block leaves all headers sound. Where the encoder has left out the last passes, fewer of
// the damages show.
TEST_F(OpenJPEG, damagedCodeBlocksAreTold) {
    // The loop below tries about 25 places in the second half of the file, so 13 means that about
    // half of the damages have to show.
    const struct {
        const char* options;
        int least_told;
    } files[] = {{"", 13}, {"-M 4", 13}, {"-r 4", 5}};
    for (const auto& file : files) {
        // The call of reference() that follows is there to remove the packed file, and its samples
        // aren't used.
        bytes data = compressed(3, file.options);
        (void)reference(3);
        int told = 0;
        for (size_t at = data.size() / 2; at < data.size() - 200; at += data.size() / 50) {
            // The same operation after decoding flips the bit back, so each round has one damaged
            // byte.
            data[at] ^= 0x10;
            losses = 0;
            static_cast<void>(decoded(data));
            told += losses;
            data[at] ^= 0x10;
        }
        EXPECT_GE(told, file.least_told) << file.options;
    }
}

// The encoder estimates how many bytes the passes need that it keeps. For flat artwork the estimate may be too low, and
// decoding then reads far behind the end of a code-block.
TEST_F(OpenJPEG, codeBlocksThatWereCutShortAreSound) {
    constexpr int size = 512;
    std::string squares;
    for (int y = 0; y < size; ++y)
        for (int x = 0; x < size; ++x) {
            // The white square is asked for first and covers the black one where they overlap:
            // (250, 250) lies in both and gets 255, (150, 250) gets 0, and (350, 150) lies in
            // neither and gets 128.
            const auto both_within = [x, y](int low, int high) {
                return std::min(x, y) >= low && std::max(x, y) < high;
            };
            squares += static_cast<char>(both_within(200, 400) ? 255 : both_within(100, 300) ? 0 : 128);
        }
    // These options come after the "-n 1" of packed_planes(), so six resolutions are made. A ratio
    // of 200 leaves about 1300 of the 262144 bytes.
    const bytes data = packed_planes(squares, "-n 6 -r 200", "512,512,1,8,u");
    EXPECT_EQ(decoded(data).size(), squares.size());
    EXPECT_EQ(losses, 0);
}

TEST_F(OpenJPEG, tilesMayBeginBetweenTwoSamplesOfAComponent) {
    std::string samples(size_t{8 * 6}, 'x');
    // The first plane is flat, and the two coarse ones have 4 by 3 samples with values from 0 to 9
    // * 23 = 207, all different, so a sample taken from the wrong place shows.
    for (int i = 0; i < 2 * 4 * 3; ++i)
        samples += static_cast<char>(9 * i);
    const auto image = [&](const char* tiles) {
        return decoded(packed_planes(samples, "-mct 0" + std::string(tiles), "8,6,3,8,u@1x1:2x2:2x2"));
    };
    // Here the coarse plane is the second of two components, so it becomes the opacity, and the
    // mask has it spread to all 8 by 6 pixels.
    const auto opacity = [&](const char* tiles) {
        bytes mask;
        decoded(packed_planes(samples.substr(0, 8 * 6 + 4 * 3), "-mct 0" + std::string(tiles), "8,6,2,8,u@1x1:2x2"),
                nullptr, 0, &mask);
        return mask;
    };
    const bytes whole = image(""), whole_mask = opacity("");
    EXPECT_EQ(whole.size(), 3U * 8 * 6);
    EXPECT_EQ(whole_mask.size(), 8U * 6);
    // With tiles 3 pixels wide, the second one spans 3 to 6 and has just sample 2 of a coarse
    // component, that of pixels 4 and 5. Pixel 3 needs sample 1, which lies in the first tile.
    // With tiles of one pixel, those at odd places have no coarse sample at all.
    for (const char* tiles : {" -t 3,8", " -t 8,3", " -t 3,3", " -t 1,1"}) {
        EXPECT_EQ(image(tiles), whole) << tiles;
        EXPECT_EQ(opacity(tiles), whole_mask) << tiles;
    }
    // The image begins between two samples, too, so its first tiles have none.
    for (const char* tiles : {" -d 1,1 -t 2,2", " -d 1,1 -T 1,1 -t 1,1"}) {
        // The offset changes which pixels share a coarse sample, so the comparison is with a
        // single tile at the same offset and not with `whole`.
        EXPECT_EQ(image(tiles), image(" -d 1,1")) << tiles;
        EXPECT_EQ(opacity(tiles), opacity(" -d 1,1")) << tiles;
    }
    // When all components are as coarse, so is the image, and every other of these tiles has no pixel.
    bytes coarse = packed_planes(std::string(size_t{3 * 8 * 6}, 'x'), "-mct 0 -t 8,1", "8,6,3,8,u");
    const uint8_t size_marker[] = {0xff, 0x51};
    // The components' entries begin 40 bytes behind the marker, with three bytes each: the depth
    // and the factors across and down. So 1, 2, 4, 5, 7 and 8 are the factors of the three
    // components. At 2, the image shrinks to 4 by 3 samples, and the tile of pixel row 1 has none.
    const auto components = std::ranges::search(coarse, size_marker).begin() + 40;
    for (const int factor : {1, 2, 4, 5, 7, 8})
        components[factor] = 2;
    EXPECT_EQ(decoded(coarse, nullptr, 4).size(), 3U * 4 * 3);
}

// The tiles that follow the damage are found again.
TEST_F(OpenJPEG, damageBetweenTilesCostsNoOtherTile) {
    const bytes data = compressed(1, "-t 157,10 -n 3"), marker{0xff, 0x90, 0, 10};
    const bytes whole = reference(1);
    // Each search starts one byte further on, so three rounds end at the third tile-part, which
    // holds rows 20 to 29.
    auto third = data.begin();
    for (int i = 0; i < 3; ++i)
        third = std::search(third + 1, data.end(), marker.begin(), marker.end());
    const auto at = static_cast<size_t>(third - data.begin());
    constexpr int length_at = 8;
    // Places 12 and 13 are the marker in front of the packets. There are nine tiles, so number 99
    // doesn't exist. At place 8 the length becomes 200 * 256 bytes or more, which reaches far
    // beyond this tile.
    for (const auto& [place, value] :
         {std::pair{0, 7}, {5, 99}, {12, 7}, {13, 7}, {length_at, 200}}) { // a marker, the tile, ...
        bytes damaged = data;
        damaged[at + static_cast<size_t>(place)] = static_cast<uint8_t>(value);
        losses = 0;
        const bytes ours = decoded(damaged);
        EXPECT_EQ(losses, place != length_at) << place; // The length is told by the next tile, too.
        ASSERT_EQ(ours.size(), whole.size());
        // Row 25 lies in the damaged tile, which stays white when it is lost. The rows above and
        // below it must be exactly those of the whole image.
        EXPECT_EQ(ours[25 * width], place != length_at ? 255 : whole[25 * width]) << place;
        EXPECT_TRUE(std::equal(ours.begin(), ours.begin() + 20 * width, whole.begin())) << place;
        EXPECT_TRUE(std::equal(ours.begin() + 30 * width, ours.end(), whole.begin() + 30 * width)) << place;
    }
}

// The file says that it is RGB, and has one component more.
TEST_F(OpenJPEG, anOpacityChannelNeedsNoDefinition) {
    // The planes go in one after the other and the pixels come out with their colours side by
    // side. The fourth plane isn't part of them.
    EXPECT_EQ(decoded(packed_planes("rRgGbBaA", "-mct 1")), (bytes{'r', 'g', 'b', 'R', 'G', 'B'}));
}

// The new boxes become the first ones within the header box. The byte in front of the name is the
// lowest of the box's length; nothing is carried over, so the sum has to stay below 256. It is
// changed before the insertion, which makes the iterator invalid.
void add_to_header(bytes& data, const bytes& boxes) {
    const bytes name{'j', 'p', '2', 'h'};
    const auto header = std::search(data.begin(), data.end(), name.begin(), name.end());
    ASSERT_NE(header, data.end());
    header[-1] = static_cast<uint8_t>(header[-1] + std::ssize(boxes));
    data.insert(header + 4, boxes.begin(), boxes.end());
}

TEST_F(OpenJPEG, columnsOfAPaletteAreChannels) {
    bytes data = compressed(1, "");
    static_cast<void>(reference(1)); // removes the file
    // No box maps the columns to channels, so column n is channel n. The definitions name channel
    // 2 as red, 1 as green and 0 as blue, which turns the entry 10, 20, 30 into 30, 20, 10. The 40
    // is the opacity and stays out of the samples.
    add_to_header(data,
                  {
                      0, 0, 0, 19, 'p', 'c', 'l', 'r', 0, 1, 4, 7, 7, 7, 7, 10, 20, 30, 40,          // for all indices
                      0, 0, 0, 34, 'c', 'd', 'e', 'f', 0, 4, 0, 0, 0, 0, 0, 3,  0,  1,  0,  0, 0, 2, // blue, green
                      0, 2, 0, 0,  0,   1,   0,   3,   0, 1, 0, 0,                                   // red, opacity
                  });
    ps_value space = rip_status::ok;
    const bytes samples = decoded(data, &space);
    EXPECT_TRUE(space == "DeviceRGB"_n);
    ASSERT_EQ(samples.size(), size_t{width} * height * 3);
    EXPECT_EQ(bytes(samples.begin(), samples.begin() + 4), (bytes{30, 20, 10, 30}));
}

// The first component has indices, the second is the opacity itself.
TEST_F(OpenJPEG, channelsMayPassThePaletteBy) {
    // The string is made from single characters because a literal would end at its first zero. The
    // mapping takes columns 2, 1 and 0 for the first component, which turns "bgr" into "rgb", and
    // hands on the second component as it is.
    bytes data = packed_planes({'\0', '\1', 'a', 'A'}, "-mct 0");
    add_to_header(data,
                  {
                      0, 0, 0, 20, 'p', 'c', 'l', 'r', 0, 2, 3, 7, 7, 7, 'b', 'g', 'r', 'B', 'G', 'R',             //
                      0, 0, 0, 24, 'c', 'm', 'a', 'p', 0, 0, 1, 2, 0, 0, 1,   1,   0,   0,   1,   0,   0, 1, 0, 0, //
                      0, 0, 0, 34, 'c', 'd', 'e', 'f', 0, 4, 0, 0, 0, 0, 0,   1,   0,   1,   0,   0,   0, 2,       //
                      0, 2, 0, 0,  0,   3,   0,   3,   0, 1, 0, 0,
                  });
    bytes opacity;
    EXPECT_EQ(decoded(data, nullptr, 0, &opacity), (bytes{'r', 'g', 'b', 'R', 'G', 'B'}));
    EXPECT_EQ(opacity, (bytes{'a', 'A'}));
}

TEST_F(OpenJPEG, luminanceBecomesRed) {
    bytes data = packed_planes("LLUU\xff\xff", "-mct 0"); // 76, 85, 255: red as luminance and differences
    // The pattern ends three bytes into the four-byte number of the colour space, so the byte
    // behind it is the one that tells the spaces apart.
    const bytes box{'c', 'o', 'l', 'r', 1, 0, 0, 0, 0, 0};
    const auto space = std::search(data.begin(), data.end(), box.begin(), box.end());
    ASSERT_NE(space, data.end());
    space[std::ssize(box)] = jpx_srgb_space;
    EXPECT_EQ(decoded(data), (bytes{'L', 'U', 255, 'L', 'U', 255}));
    space[std::ssize(box)] = jpx_sycc_space;
    // The differences are stored with 128 added, so they are -43 and 127 here. Red becomes 76 +
    // 1.402 * 127 = 254, green 76 + 0.344 * 43 - 0.714 * 127 = 0, and blue 76 - 1.772 * 43 is
    // about 0.
    const bytes red = decoded(data);
    ASSERT_EQ(red.size(), 6U);
    EXPECT_NEAR(red[0], 254, 1);
    EXPECT_NEAR(red[1], 0, 1);
    EXPECT_NEAR(red[2], 0, 1);
}

TEST_F(OpenJPEG, subsamplingOfAllComponentsMayBePartOfTheSize) {
    // Each sample covers two pixels each way, which makes the image 313 by 165 pixels. When the
    // given width is that of the samples, 157, they come out as they are; without it they are
    // spread over all pixels.
    const bytes data = compressed(3, "-s 2,2"), plain = reference(3);
    EXPECT_TRUE(decoded(data, nullptr, width) == plain);
    EXPECT_EQ(decoded(data).size(), size_t{3} * (2 * width - 1) * (2 * height - 1));
}

TEST(JPXBoxes, unsoundOnesAreRefused) {
    // A length of 0 lets a box reach to the end of the data. This one is taken when it stands
    // alone, so the refusals below come from the boxes in front of it.
    const bytes codestream{0, 0, 0, 0, 'j', 'p', '2', 'c', 0xff, 0x4f};
    bytes empty_palette{0, 0, 0, 12, 'p', 'c', 'l', 'r', 0, 0, 1, 7}, nested_headers;
    // Each of these 131072 boxes lies within the one before. The depth must be refused with an
    // exception before it uses up the stack.
    for (int i = 0; i < 1 << 17; ++i)
        nested_headers.insert(nested_headers.end(), {0, 0, 0, 0, 'j', 'p', '2', 'h'});
    EXPECT_NO_THROW(jpx_file{codestream});
    for (bytes* boxes : {&empty_palette, &nested_headers}) {
        boxes->insert(boxes->end(), codestream.begin(), codestream.end());
        EXPECT_THROW(jpx_file{*boxes}, jpx_trouble);
    }
}

TEST(JPXBoxes, aLayersColoursAreFound) {
    // The lengths nest: 31 = 8 + 23, 23 = 8 + 15, and 15 = 8 + 7 for the method, two more bytes
    // and the number 12. So the colours have to be found two boxes deep.
    const bytes data{0,   0,   0,   31, 'j', 'p', 'l', 'h', 0, 0,  0, 23, 'c', 'g', 'r', 'p', 0,   0,   0,    15,  'c',
                     'o', 'l', 'r', 1,  0,   0,   0,   0,   0, 12, 0, 0,  0,   0,   'j', 'p', '2', 'c', 0xff, 0x4f};
    EXPECT_EQ(jpx_file{data}.colour_space, jpx_cmyk_space);
}

TEST(JPXCodestream, hugeTilesWithoutDataAreRefused) {
    // The shift and the zero byte round the sizes down to multiples of 256: 8000 becomes 7936,
    // 16000 becomes 15872 and 20000 becomes 19968. The tile is as large as the image, so the first
    // claim asks for about 189 million samples and the second for 756 million.
    const auto claiming = [](uint8_t high_byte) { // of a width and height in pixels, of three components
        const bytes size{0, 0, high_byte, 0};
        bytes stream{0xff, 0x4f, 0xff, 0x51, 0, 47, 0, 0};
        for (const bytes& number : {size, size, bytes(4), bytes(4), size, size, bytes(4), bytes(4)})
            stream.insert(stream.end(), number.begin(), number.end());
        stream.insert(stream.end(), {0, 3, 7, 1, 1, 7, 1, 1, 7, 1, 1, 0xff, 0xd9});
        return stream;
    };
    EXPECT_NO_THROW(jpx_codestream{claiming(8000 >> 8)});
    EXPECT_THROW(jpx_codestream{claiming(16000 >> 8)}, jpx_trouble);
    EXPECT_THROW(jpx_codestream{claiming(20000 >> 8)}, jpx_trouble);
}

// The samples of each component, decoded this many rows at a time.
std::vector<std::vector<int32_t>> rows_of_tile(const jpx_codestream& image, int number, int32_t at_once) {
    // One decoder serves all calls and gets the rows from top to bottom. The ranges are clipped to
    // each component's area: 83 rows, 64 at a time, are asked for as 0 to 64 and 64 to 83, and a
    // coarser component gets empty ranges once it is done. The first component sets the number of
    // rounds, so none may have more rows.
    jpx_tile_decoder tile = image.begin_tile(number);
    std::vector<std::vector<int32_t>> samples(image.components.size());
    for (int32_t done = 0; done < tile.area(0).height(); done += at_once) {
        std::vector<jpx_rows> rows;
        for (size_t c = 0; c < samples.size(); ++c) {
            const jpx_rect& area = tile.area(c);
            rows.push_back({std::min(area.y0 + done, area.y1), std::min(area.y0 + done + at_once, area.y1)});
        }
        const std::vector<jpx_samples> part = tile.decode(rows);
        for (size_t c = 0; c < samples.size(); ++c)
            samples[c].insert(samples[c].end(), part[c].values.begin(), part[c].values.end());
    }
    return samples;
}

TEST_F(OpenJPEG, partsOfATileAreThoseOfTheWhole) {
    for (const char* options : {"-ROI c=1,U=7", "-I -r 9 -d 17,13 -T 5,7 -t 90,70 -b 16,64"}) {
        const bytes data = compressed(3, options);
        (void)reference(3);
        const jpx_file file(data);
        const jpx_codestream image(file.codestream);
        const auto whole = rows_of_tile(image, 0, height);
        // This keeps the comparisons from passing on empty results. With the second options the
        // first tile has 78 * 64 = 4992 samples.
        EXPECT_GT(whole[0].size(), 4000U);
        for (const int32_t at_once : {1, 7, 64})
            EXPECT_TRUE(rows_of_tile(image, 0, at_once) == whole) << options << at_once;
    }
}

// Nothing is expected of the samples. The test passes when each damaged file is either decoded or
// refused with jpx_trouble, without a crash, another exception or an endless loop.
TEST_F(OpenJPEG, damagedFilesEnd) {
    const bytes data = compressed(3, "-t 64,50 -M 1 -r 8,4");
    (void)reference(3);
    std::mt19937 random(2);
    for (int i = 0; i < 400; ++i) {
        bytes damaged = data;
        if (i % 4 == 0)
            damaged.resize(random() % damaged.size());
        // Odd rounds hit any byte, even ones the first 300, where the headers are. A file may have
        // been cut down to nothing, and the check for that comes before the remainder, which would
        // otherwise divide by zero.
        for (uint32_t n = 1 + random() % 4; n > 0 && !damaged.empty(); --n)
            damaged[random() % (i % 2 ? damaged.size() : std::min<size_t>(damaged.size(), 300))] =
                static_cast<uint8_t>(random());
        try {
            const jpx_file file(damaged);
            const jpx_codestream image(file.codestream);
            // Damaged headers may claim a great many tiles or huge ones, so at most nine are
            // decoded, and of those the ones below 4194304 pixels. The product is taken in 64
            // bits, since two such sides could overflow 32.
            for (int tile = 0; tile < std::min(image.tiles_across * image.tiles_down, 9); ++tile)
                if (int64_t{image.tile_area(tile).width()} * image.tile_area(tile).height() < 1 << 22)
                    (void)rows_of_tile(image, tile, 50);
        } catch (const jpx_trouble&) {
        }
    }
}

} // namespace
} // namespace rip
