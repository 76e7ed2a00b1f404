// What colours and images in all kinds of colour spaces become on a page of red, green and blue planes.
#include "psinstance.h"

#include <gtest/gtest.h>

#include <array>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <string>
#include <vector>

namespace {

using Rgb = std::array<int, 3>;

struct ColourPages : testing::Test {
    static constexpr int width = 8, height = 2;
    PsInstance instance{""}; // with the whole library: it has the rendering dictionary

    void SetUp() override {
        instance.runJob("");
        instance.takeOutput(); // what it says when it starts
    }

    // The pixels of the lower row after the program has painted.
    std::vector<Rgb> row(const std::string& program) {
        std::vector<std::vector<uint8_t>> planes(3, std::vector<uint8_t>(size_t{width} * height, 77));
        char device[600];
        snprintf(device, sizeof device,
                 "<< /OutputDevice (filebandseparation;bits=8;parallel;format=mem;buffers=%p,%p,%p;strides=%d,%d,%d;"
                 "pstrides=1,1,1;inverts=0,0,0;dpi=72;width=%dp;height=%dp) /SeparationColorNames [/Red /Green /Blue] "
                 "/SeparationOrder [/Red /Green /Blue] /ProcessColorModel /DeviceRGB /Separations true >> "
                 "setpagedevice\n",
                 static_cast<void*>(planes[0].data()), static_cast<void*>(planes[1].data()),
                 static_cast<void*>(planes[2].data()), width, width, width, width, height);
        instance.runJob(device + program + "\nshowpage\n");
        EXPECT_EQ(instance.takeOutput(), "") << program;
        std::vector<Rgb> pixels;
        for (size_t x = 0; x < width; ++x)
            pixels.push_back({planes[0][width + x], planes[1][width + x], planes[2][width + x]});
        return pixels;
    }
    static void expectNear(const Rgb& found, const Rgb& expected, const std::string& what, int allowed = 1) {
        for (size_t i = 0; i < 3; ++i)
            if (std::abs(found[i] - expected[i]) > allowed) {
                ADD_FAILURE() << what << ": " << found[0] << " " << found[1] << " " << found[2] << " in place of "
                              << expected[0] << " " << expected[1] << " " << expected[2];
                return;
            }
    }
};

const std::string srgb =
    "[/CIEBasedABC << /WhitePoint [0.9505 1 1.0890] /MatrixABC [0.4124 0.2126 0.0193 0.3576 0.7152 0.1192 0.1805 "
    "0.0722 0.9505] /DecodeABC [{dup 0.04045 le {12.92 div} {0.055 add 1.055 div 2.4 exp} ifelse} bind dup dup] >>]";
// The same, in a way that only the interpreter can follow.
const std::string interpreted =
    "[/CIEBasedABC << /WhitePoint [0.9505 1 1.0890] /MatrixABC [0.4124 0.2126 0.0193 0.3576 0.7152 0.1192 0.1805 "
    "0.0722 0.9505] /DecodeABC [{1 dict begin /x exch def x 0.04045 le {x 12.92 div} {x 0.055 add 1.055 div 2.4 exp} "
    "ifelse end} bind dup dup] >>]";
const std::string lab = "-100 100 -100 100 0.9642 1 0.8249 0 0 0 dommakelabcsa";

TEST_F(ColourPages, ColoursOfEverySpace) {
    const struct {
        std::string space, values;
        Rgb expected;
    } cases[] = {
        {srgb, "0.5 0.2 0.8", {128, 51, 204}},
        {srgb, "1 1 1", {255, 255, 255}},
        {srgb, "0.01 0 1", {3, 0, 255}},
        {interpreted, "0.5 0.2 0.8", {128, 51, 204}},
        {interpreted, "0.01 0 1", {3, 0, 255}},
        {lab, "100 0 0", {255, 255, 255}},
        {lab, "53.59 0 0", {128, 128, 128}},
        {lab, "54.29 80.8 69.89", {255, 0, 0}},
        {"[/CIEBasedA << /WhitePoint [0.9505 1 1.0890] /MatrixA [0.9505 1 1.0890] /DecodeA {2 exp} >>]",
         "0.5",
         {137, 137, 137}},
        // A table over hue and the like: here the corners of the cube in another order
        {"[/CIEBasedDEF << /WhitePoint [0.9505 1 1.0890] /MatrixABC [0.4124 0.2126 0.0193 0.3576 0.7152 0.1192 0.1805 "
         "0.0722 0.9505] /Table [2 2 2 [<000000 0000FF 00FF00 00FFFF> <FF0000 FF00FF FFFF00 FFFFFF>]] >>]",
         "1 0 1",
         {255, 0, 255}},
        {"[/Indexed " + srgb + " 1 <0000008033CC>]", "1", {128, 51, 204}},
        {"[/Separation (Gold) /DeviceRGB {dup 0.5 mul 1 exch sub exch 1 exch sub 0}]", "0.4", {204, 153, 0}},
        {"[/Separation (Gold) " + srgb + " {1 exch sub 0.2 0.8}]", "0.5", {128, 51, 204}},
        {"[/DeviceN [(Gold) (Silver)] /DeviceRGB {1 index 3 1 roll}]", "0.2 0.4", {51, 51, 102}},
    };
    for (const auto& c : cases)
        expectNear(row(c.space + " setcolorspace " + c.values + " setcolor 0 0 8 2 rectfill")[0], c.expected,
                   c.space + " " + c.values);
}

// The profiles of a page device: what is wrong with their list is an error before anything is painted.
TEST_F(ColourPages, ProfileLists) {
    PsInstance files{PS_LIBRARY}; // this one may read files
    const std::string profiles = std::string(PS_LIBRARY) + "/../../../data/profiles/";
    for (const char* name : {"srgb.icc", "cmyk.icc", "gray.icc"})
        std::filesystem::copy_file(profiles + name, name, std::filesystem::copy_options::overwrite_existing);
    const struct {
        const char* list;
        bool sound;
    } cases[] = {
        {"InputRGB=%os%srgb.icc;OutputRGB=%os%srgb.icc;InputCMYK=%os%cmyk.icc", true},
        {";InputGrey=%os%gray.icc;OutputRGB=%os%srgb.icc", true},
        {"InputRGB=%os%srgb.icc;;OutputRGB=%os%srgb.icc", false},
        {"InputRGB=%os%srgb.icc;", false},
        {"InputRGB=", false},
        {"Input RGB=%os%srgb.icc", false},
        {"InputRGB=%os%cmyk.icc", false},
        {"InputRGB=%os%missing.icc", false},
        {"", false},
    };
    for (const auto& c : cases) {
        files.runJob(std::string("{ << /OutputDevice (filebandseparation;cc;bits=8;parallel;format=discard;width=9p;"
                                 "height=9p) /ProcessColorModel /DeviceRGB /Separations true /ProfileSetup (") +
                     c.list + ") >> setpagedevice } stopped =");
        EXPECT_EQ(files.takeOutput(), c.sound ? "false\n" : "true\n") << c.list;
    }
    for (const char* name : {"srgb.icc", "cmyk.icc", "gray.icc"})
        std::filesystem::remove(name);
}

} // namespace
