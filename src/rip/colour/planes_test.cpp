/*
 * Checks with worked numbers how one colour becomes the values of a single plane and the channels
 * of a packed pixel. Samples of 8 bits go through the fixture's two helpers, which read its colour
 * record and return plain lists of int. The record and the overprint flag carry over from one
 * expectation to the next, so the order of the lines within a test matters.
 */
#include "rip/colour/planes.h"
#include "rip/graphics/graphicstest.h"

#include <vector>

namespace rip {
namespace {

struct PlanesTest : GraphicsTest {
    colour_record colour{};

    std::vector<int> plane(std::vector<uint8_t> values, ps_value colorant, int n = 1, int model = model_cmyk) {
        // The buffer starts at 1, so a sample that the conversion fails to write shows up as 1
        // instead of a plausible 0 or 255.
        std::vector<uint8_t> out(static_cast<size_t>(n), 1);
        switch (colour_to_device_values(ctx, colour, values.data(), n, out.data(), colorant, model, 8)) {
        case plane_values::untouched:
            return {-1};
        case plane_values::same_as_input:
            return {values.begin(), values.end()};
        case plane_values::written:
            break;
        }
        return {out.begin(), out.end()};
    }
    std::vector<int> pixel(std::vector<uint8_t> values, int model) {
        static constexpr uint8_t order[4] = {0, 1, 2, 3};
        uint8_t out[4];
        uint64_t painted;
        EXPECT_EQ(colour_pack_pixels(ctx, colour, values.data(), 1, out, order, model, 8, painted), rip_status::ok);
        mask = static_cast<uint32_t>(painted);
        EXPECT_EQ(painted >> 32, mask);
        return {out, out + 4};
    }
    void separation(ps_value name) {
        colour.flags = cspace_separation | cspace_gray;
        colour.colorant = name;
    }
    uint32_t mask = 0;
    using list = std::vector<int>;
};

TEST_F(PlanesTest, OneColorant) {
    separation("Cyan"_n);
    EXPECT_EQ(plane({255}, "Gray"_n), list{255 - 76});
    EXPECT_EQ(plane({200}, "Cyan"_n), list{55});
    EXPECT_EQ(plane({200}, "Magenta"_n), list{255});
    separation("All"_n);
    EXPECT_EQ(plane({0, 10}, "Yellow"_n, 2), (list{255, 245}));
    separation("Red"_n);
    // Red has no part in the black plane: without overprint the plane is set to 255, with
    // overprint it is left alone.
    EXPECT_EQ(plane({90}, "Black"_n), list{255});
    ctx->gs->paint_flags |= paint_overprint;
    EXPECT_EQ(plane({90}, "Black"_n), list{-1});
    ctx->gs->paint_flags &= ~paint_overprint;
    separation("Gray"_n);
    EXPECT_EQ(plane({90}, "Gray"_n), list{165}); // a tint is an amount of ink

    colour = {};
    colour.flags = cspace_rgb;
    EXPECT_EQ(plane({255, 0, 0}, "Gray"_n), list{77});
    EXPECT_EQ(plane({255, 0, 9}, "Red"_n), list{255});
    EXPECT_EQ(plane({255, 0, 9}, "Blue"_n), list{9});
    // The largest component leaves 255 - 200 = 55 of black. Magenta is 255 - 100 = 155 less those
    // 55, so 100 of ink, which is 155 as light.
    EXPECT_EQ(plane({200, 100, 50}, "Black"_n), list{200});
    EXPECT_EQ(plane({200, 100, 50}, "Magenta"_n), list{155});
    EXPECT_EQ(plane({200, 100, 50}, "Green"_n, 1, model_rgb_as_cmyk), list{122});
    colour.flags = cspace_cmyk;
    EXPECT_EQ(plane({10, 20, 30, 40}, "Yellow"_n), list{225});
    // The green plane loses magenta and black together: 255 - (20 + 40) = 195.
    EXPECT_EQ(plane({10, 20, 30, 40}, "Green"_n), list{195});
}

TEST_F(PlanesTest, Pixels) {
    colour.flags = cspace_gray;
    EXPECT_EQ(pixel({0}, model_cmyk), (list{255, 255, 255, 0}));
    colour.flags = cspace_rgb;
    EXPECT_EQ(pixel({255, 255, 255}, model_cmyk), (list{255, 255, 255, 255}));
    EXPECT_EQ(pixel({0, 0, 0}, model_cmyk), (list{255, 255, 255, 0}));
    EXPECT_EQ(pixel({1, 2, 3}, model_rgb), (list{1, 2, 3, 255}));
    colour.flags = cspace_cmyk;
    EXPECT_EQ(pixel({0, 0, 0, 255}, model_rgb_as_cmyk), (list{1, 1, 1, 255}));
    EXPECT_EQ(pixel({0, 0, 0, 0}, model_rgb_as_cmyk), (list{255, 255, 255, 255}));
    // Black is added to each ink: 50 + 5, 100 + 5 and 0 + 5 leave 200, 150 and 250, and the pad
    // stays 255.
    EXPECT_EQ(pixel({50, 100, 0, 5}, model_rgb), (list{200, 150, 250, 255}));
    EXPECT_EQ(mask, 0xFFFFFFFF);

    // A tint of 100 leaves 255 - 100 = 155 in the channels that its colorant inks: red needs
    // magenta and yellow, black all three, LightCyan none.
    const struct {
        ps_value colorant;
        list inks;
    } tints[] = {{"All"_n, {155, 155, 155, 255}},
                 {"Black"_n, {155, 155, 155, 255}},
                 {"Magenta"_n, {255, 155, 255, 255}},
                 {"Red"_n, {255, 155, 155, 255}},
                 {"LightCyan"_n, {255, 255, 255, 255}}};
    for (const auto& t : tints) {
        separation(t.colorant);
        EXPECT_EQ(pixel({100}, model_rgb_as_cmyk), t.inks);
    }
}

TEST_F(PlanesTest, SpotsLeavePlatesAlone) {
    separation("LightCyan"_n);
    EXPECT_EQ(pixel({200}, model_cmyk), (list{255, 255, 255, 255}));
    EXPECT_EQ(mask, 0xFFFFFFFF);
    ctx->gs->paint_flags |= paint_overprint;
    pixel({200}, model_cmyk);
    EXPECT_EQ(mask, 0U);

    ps_value names[] = {"LightCyan"_n, "Cyan"_n};
    // Clearing the record does not clear overprint, which is still on from above. So only cyan
    // enters the mask, and the black plane stays untouched.
    colour = {};
    colour.flags = cspace_devicen;
    colour.dn_count = 2;
    colour.dn_names = names;
    EXPECT_EQ(pixel({200, 55}, model_cmyk), (list{200, 255, 255, 255}));
    EXPECT_EQ(mask, 0xFFU);
    EXPECT_EQ(plane({200, 55}, "LightCyan"_n), list{55});
    EXPECT_EQ(plane({200, 55}, "Black"_n), list{-1});
}

TEST_F(PlanesTest, ValuesOf16Bits) {
    colour.flags = cspace_cmyk;
    const uint16_t in[] = {0x1234, 0, 0xFFFF, 0x8000};
    uint16_t out[4];
    uint64_t painted;
    static constexpr uint8_t order[4] = {3, 2, 1, 0};
    EXPECT_EQ(colour_pack_pixels(ctx, colour, in, 1, out, order, model_cmyk, 16, painted), rip_status::ok);
    // Channel 0 goes to place 3, channel 3 to place 0. Each value is 0xFFFF minus the ink, as in
    // 0xFFFF - 0x1234 = 0xEDCB.
    EXPECT_EQ((std::vector<uint16_t>(out, out + 4)), (std::vector<uint16_t>{0x7FFF, 0, 0xFFFF, 0xEDCB}));
    EXPECT_EQ(colour_to_device_values(ctx, colour, in, 1, out, "Cyan"_n, model_cmyk, 16), plane_values::written);
    EXPECT_EQ(out[0], 0xEDCB);
}

} // namespace
} // namespace rip
