/*
 * Converts runs of samples into what a device stores: one plate at a time, or pixels of four
 * channels. The public functions pick the 8-bit or 16-bit `runs`, which fetches the tables of the
 * current graphics state and then tells DeviceN, Separation and process colours apart, in this
 * order. For a plate, Separation, DeviceN and CMYK samples are amounts of ink, gray and RGB
 * samples are light, and the result is light, so that 255 is blank. Callers must heed the returned
 * state or mask, because the output may be unwritten or partly not meant for the page.
 * `colour_derive_from_tables` sends single samples down the same path to find the levels of a
 * fill.
 */
#include "rip/colour/planes.h"

#include "platform/vectorclones.h"
#include "rip/colour/colourinternal.h"
#include "rip/graphics/gstate.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <span>
#include <vector>

namespace rip {
namespace {

// A table of 256 bytes, or null for the identity.
using table = const uint8_t*;
// A table must have an entry for `v`, so sums and differences go through `byte_range` first.
constexpr uint8_t through(table t, int v) { return t ? t[v] : static_cast<uint8_t>(v); }
constexpr int byte_range(int v) { return std::clamp(v, 0, 255); }

// Holds a bare pointer to the state's parameters, so it is made anew for each run and must not
// outlive them.
struct state_tables {
    const param_cache* params;

    explicit state_tables(const rip_context* ctx) : params(ctx->gs->params) {}
    // Only the upper bound is checked: callers must not pass a negative index. A slot in range can
    // still be empty, which counts as the identity.
    table operator[](int index) const {
        if (!params || index >= param_fixed_count + params->extra)
            return nullptr;
        slot_table* const* all = params->entries;
        return all[index] ? all[index]->bytes() : nullptr;
    }
    // The slots must stand in the order of the process colorants, red first.
    table process(int index) const { return (*this)[param_transfer_red + index]; }
    // Here the number is the position in the colour's list of names, not a process colorant.
    table devicen(int colorant) const { return (*this)[param_first_devicen + colorant]; }
};

// Removed from the other inks where this much black is generated.
int removal(table undercolor, int black) { return undercolor ? 2 * undercolor[black] - 256 : black; }

// Overprinting leaves other plates alone, unless the writers merge anyway.
bool leaves_plates(const gstate* gs) { return gs->overprint() && !(gs->paint_flags & paint_merge); }

// Most images reach their planes through this.
VEXA_VECTOR_CLONES void take_one_of_three(const uint8_t* in, size_t count, uint8_t* __restrict out) {
    // `__restrict` promises that the buffers don't overlap, which lets the loop be vectorised; a
    // caller must not convert in place.
    for (size_t i = 0; i < count; ++i)
        out[i] = in[3 * i];
}

// Pixels with components of 1 or 2 bytes. What is done to a component is done to each of its bytes ("lane"); where
// components are compared, the whole values count.
template<int Bytes> struct runs {
    static constexpr int full = Bytes == 1 ? 255 : 65535;

    static int whole(const uint8_t* v) {
        if constexpr (Bytes == 1)
            return *v;
        // Copied rather than read through a cast pointer, so samples need not be aligned.
        uint16_t value;
        std::memcpy(&value, v, 2);
        return value;
    }
    static void store(uint8_t* at, int value) {
        const auto v = static_cast<uint16_t>(value);
        if constexpr (Bytes == 1)
            *at = static_cast<uint8_t>(value);
        else
            std::memcpy(at, &v, 2);
    }
    static int apply(table t, int value) {
        if (!t)
            return value;
        if constexpr (Bytes == 1)
            return t[value];
        // An 8-bit table serves 16 bits byte by byte: 0x1234 becomes t[0x12] and t[0x34]. So 0 and
        // 65535 meet the same entries as 0 and 255 do in 8 bits.
        return t[value >> 8] << 8 | t[value & 255];
    }
    // Gives the position of the component, not its value, so that callers can read either the
    // whole value or one lane of it. On a tie the earlier component wins.
    static int brightest(const uint8_t* rgb) {
        const int r = whole(rgb), g = whole(rgb + Bytes), b = whole(rgb + 2 * Bytes);
        if (r >= g && r >= b)
            return 0;
        return g >= b ? 1 : 2;
    }

    // value(pixel's components) for each pixel of a plane
    template<class Value>
    static void each(const uint8_t* in, int32_t count, int components, uint8_t* out, Value&& value) {
        // `value` gets the start of the pixel and returns a whole component. A count of 0 or less
        // writes nothing.
        for (; count > 0; --count, in += components * Bytes, out += Bytes)
            store(out, value(in));
    }
    // value(components of one lane) for each byte of a plane
    template<class Value>
    static void each_lane(const uint8_t* in, int32_t count, int components, uint8_t* out, Value&& value) {
        // `value` gets the pixel shifted by the lane, so component c is at v[c * Bytes]. Inverting
        // each byte inverts the whole value, too: 0x1234 becomes 0xEDCB, which is 65535 - 0x1234.
        for (; count > 0; --count, in += components * Bytes, out += Bytes)
            for (int lane = 0; lane < Bytes; ++lane)
                out[lane] = static_cast<uint8_t>(value(in + lane));
    }
    static void fill(uint8_t* out, int32_t count, uint8_t value) {
        std::fill_n(out, static_cast<size_t>(count) * Bytes, value); // Some ask without pixels or a place for them.
    }

    static plane_values plane(rip_context* ctx, const colour_record& colour, const uint8_t* in, int32_t n, uint8_t* out,
                              ps_value colorant, int model);
    static void separation(const colour_record& colour, const state_tables& tables, const uint8_t* in, int32_t n,
                           uint8_t* out, int target, table own, bool overprint, plane_values& result);

    static uint32_t pack_cmyk(const rip_context* ctx, const colour_record& colour, const uint8_t* in, int32_t n,
                              uint8_t* out, const uint8_t (&order)[4]);
    static uint32_t pack_three(const rip_context* ctx, const colour_record& colour, const uint8_t* in, int32_t n,
                               uint8_t* out, const uint8_t (&order)[4], bool inks);
};

// ----- one colorant

// How the tint of a Separation colour (rows: its process colorant, then All) appears on the plate of a process
// colorant.
enum plate_rule : uint8_t { none, tint, weighted, mixed, generated };
// The columns are red, green, blue, gray, cyan, magenta, yellow and black. A tint of Red takes
// light from green and blue, darkens gray by its weight, puts ink on magenta and yellow, and
// leaves cyan alone.
constexpr plate_rule plate_rules[9][8] = {
    {none, tint, tint, weighted, none, mixed, mixed, generated}, // Red
    {tint, none, tint, weighted, mixed, none, mixed, generated},
    {tint, tint, none, weighted, mixed, mixed, none, generated},
    {none, none, none, tint, none, none, none, generated}, // Gray
    {tint, none, none, weighted, tint, none, none, none},  // Cyan
    {none, tint, none, weighted, none, tint, none, none},
    {none, none, tint, weighted, none, none, tint, none},
    {tint, tint, tint, tint, none, none, none, tint}, // Black
    {tint, tint, tint, tint, tint, tint, tint, tint}, // All
};
// The share of the gray light that a full tint takes away, by source. Red leaves its own 0.299 and
// takes 0.701. The zeros are never used, as Gray and Black have the rule `tint` there, and so has
// All, for which there is no entry.
constexpr float gray_weights[8] = {0.701F, 0.413F, 0.886F, 0, 0.299F, 0.587F, 0.114F, 0};

template<int Bytes>
void runs<Bytes>::separation(const colour_record& colour, const state_tables& tables, const uint8_t* in, int32_t n,
                             uint8_t* out, int target, table own, bool overprint, plane_values& result) {
    const int source = colour.colorant == "All"_n ? 8 : colorant_process_index(colour.colorant);
    // The plane has no colorant name. It is then treated as a gray plate for a tint of Gray and as
    // a red one otherwise, which gives a valid column.
    if (target < 0)
        target = source == colorant_gray ? colorant_gray : colorant_red;
    switch (source < 0 ? none : plate_rules[source][target]) {
    case none:
        // A transfer function that makes a tone out of white has something to paint, so it is
        // asked before overprint may leave the plate alone.
        if (own && own[255] != 255)
            fill(out, n, own[255]);
        else if (overprint)
            result = plane_values::untouched;
        else
            fill(out, n, 255);
        break;
    case tint:
        each_lane(in, n, 1, out, [own](const uint8_t* v) { return through(own, 255 - *v); });
        break;
    case weighted: {
        const float weight = gray_weights[source];
        each_lane(in, n, 1, out, [own, weight](const uint8_t* v) {
            // A full tint of Red takes lround(255 * 0.701) = 179 and leaves 76 of 255, the
            // luminance of pure red.
            return through(own, 255 - static_cast<int>(std::lround(static_cast<float>(*v) * weight)));
        });
        break;
    }
    case mixed: {
        const table undercolor = tables[param_undercolor_removal];
        // The tint makes no black of its own, so the table's entry for 0 applies. An entry of 128
        // removes nothing; 138 removes 20, and a tint of 200 then leaves 255 - 180 = 75. Entries
        // below 128 add ink, hence the clamping.
        const int removed = undercolor ? removal(undercolor, 0) : 0;
        each_lane(in, n, 1, out,
                  [own, removed](const uint8_t* v) { return through(own, 255 - byte_range(*v - removed)); });
        break;
    }
    case generated: {
        const table generation = tables[param_black_generation];
        // The amount doesn't depend on the tint, so one value fills the run. Without a table no
        // black is generated and an overprinting colour leaves the plate alone.
        const uint8_t black = generation ? generation[0] : 0;
        if (black == 0 && overprint)
            result = plane_values::untouched;
        else
            fill(out, n, static_cast<uint8_t>(255 - black));
        break;
    }
    }
}

// The plate of a colorant gets the component of that name from a Separation or DeviceN colour, and nothing if there is
// none; but a Separation of a process colorant can show on the plates of others, too (plate_rules). Colours of the
// process models are converted to the plate's model: RGB to inks by black generation and undercolour removal, CMYK to
// light by taking away each ink and the black, and both to gray by their luminance.
template<int Bytes>
plane_values runs<Bytes>::plane(rip_context* ctx, const colour_record& colour, const uint8_t* in, int32_t n,
                                uint8_t* out, ps_value colorant, int model) {
    const state_tables tables(ctx);
    const bool overprint = ctx->gs->overprint();
    const int target = colorant ? int{colorant_process_index(colorant)} : int{colorant_other};
    // Where neither the device nor the group that the plane is for has red, green and blue light, plates of these names
    // hold spot inks.
    const bool spot_of_light_name = target >= colorant_red && target <= colorant_blue &&
                                    !((ctx->gs->process_models | model) & (model_rgb | model_rgb_as_cmyk));
    const bool process = target >= 0 && !spot_of_light_name;
    plane_values result = plane_values::written;

    if (is_devicen(colour)) {
        const ps_value *names = colour.dn_names, *end = names + colour.dn_count;
        const ps_value* found = std::find(names, end, colorant);
        // A plate that the colour doesn't name is blank here without passing through a transfer
        // function.
        if (found == end) {
            if (overprint)
                return plane_values::untouched;
            fill(out, n, 255);
            return result;
        }
        // The position in the list selects both the component within the pixel and, for a spot,
        // its table. If a name occurs twice, the first one counts.
        const auto i = static_cast<int>(found - names);
        const table t = process ? tables.process(target) : tables.devicen(i);
        each_lane(in + i * Bytes, n, colour.dn_count, out, [t](const uint8_t* v) { return through(t, 255 - *v); });
        return result;
    }

    const uint32_t space = colour.flags & cspace_ncomps;
    const bool spot_plate = colorant && !process && target != colorant_all;
    // Gray and Separation colours end here for spot plates. Another spot's plate is left alone
    // under overprint, unless the common function for other colorants turns white into a tone.
    if (spot_plate && (is_separation(colour) || space == cspace_gray)) {
        const table t = tables[param_other_colorant];
        if (is_separation(colour) && (colour.colorant == colorant || colour.colorant == "All"_n)) {
            each_lane(in, n, 1, out, [t](const uint8_t* v) { return through(t, 255 - *v); });
            return result;
        }
        if ((!t || t[255] == 255) && overprint)
            return plane_values::untouched;
        fill(out, n, through(t, 255));
        return result;
    }

    const table own = process ? tables.process(target) : nullptr;
    // This has to come before the plate rules, which leave the plates of Red, Green and Blue blank
    // for a tint of the same name.
    if (is_separation(colour) && colour.colorant == colorant && colour_colorant_is_listed(ctx, colorant)) {
        each_lane(in, n, 1, out, [own](const uint8_t* v) { return through(own, 255 - *v); });
        return result;
    }
    if (is_separation(colour)) {
        separation(colour, tables, in, n, out, target, own, overprint, result);
        return result;
    }
    const table undercolor = tables[param_undercolor_removal], generation = tables[param_black_generation];
    const bool additive = target >= colorant_red && target <= colorant_blue;
    const bool coloured_ink = target >= colorant_cyan && target <= colorant_yellow;
    switch (space) {
    case cspace_gray:
        if (coloured_ink) {
            // Gray puts no colour on these plates. In the CMYK model they stay blank whatever
            // their functions make of white, as in `pack_cmyk`.
            fill(out, n, own && model != model_cmyk ? own[255] : uint8_t{255});
        } else {
            // Nothing is written in this case: the caller has to use the input itself.
            if (!own)
                return plane_values::same_as_input;
            each_lane(in, n, 1, out, [own](const uint8_t* v) { return own[*v]; });
        }
        return result;
    case cspace_rgb:
        if (target == colorant_all)
            return plane_values::untouched;
        if (coloured_ink) {
            const int component = target - colorant_cyan;
            // RGB 200, 100, 50 has 200 as its brightest, so black is 55. Without tables this is
            // added to each light: cyan gets 255, which is no ink, magenta 155 and yellow 105.
            each(in, n, 3, out, [=](const uint8_t* v) {
                // The brightest is chosen by whole values and then read lane by lane. If each lane
                // chose for itself, 0x0100 against 0x00FF would mix the high byte of one component
                // with the low byte of another.
                const uint8_t* top = v + brightest(v) * Bytes;
                int value = 0;
                // The last lane comes first and ends up as the high byte, which matches the
                // little-endian layout that `store` writes.
                for (int lane = Bytes - 1; lane >= 0; --lane)
                    value =
                        value << 8 |
                        through(own, byte_range(v[component * Bytes + lane] + removal(undercolor, 255 - top[lane])));
                return value;
            });
        } else if (target == colorant_black) {
            each(in, n, 3, out, [=](const uint8_t* v) {
                const int top = whole(v + brightest(v) * Bytes);
                // In the example above, the black plate gets 200 without a table; with one, the 55
                // is replaced by what the table generates from it.
                return apply(own, generation ? full - apply(generation, full - top) : top);
            });
        } else if (additive && model == model_rgb_as_cmyk) {
            const table black = tables.process(colorant_black);
            each(in, n, 3, out, [=](const uint8_t* v) {
                const uint8_t* top = v + brightest(v) * Bytes;
                int ink = 0, light = 0;
                for (int lane = Bytes - 1; lane >= 0; --lane) {
                    const int k = 255 - top[lane];
                    ink = ink << 8 | through(own, byte_range(v[target * Bytes + lane] + removal(undercolor, k)));
                    light = light << 8 | through(black, generation ? 255 - generation[k] : top[lane]);
                }
                // Multiplies the light that the ink lets through by that of the black. Adding 1
                // makes full light neutral: 256 * ink / 256. In 16 bits the product can reach
                // 65536 * 65535, which needs 64 bits.
                return static_cast<int>(((int64_t{light} + 1) * ink + 128) >> 8 * Bytes);
            });
        } else if (additive && !own && Bytes == 1) {
            // Red is colorant 0, so `target` is also the offset of the component in an 8-bit
            // pixel.
            take_one_of_three(in + target, static_cast<size_t>(n), out);
        } else if (additive && !own) {
            each(in + target * Bytes, n, 3, out, whole);
        } else if (additive) {
            each_lane(in + target * Bytes, n, 3, out, [own](const uint8_t* v) { return own[*v]; });
        } else {
            each_lane(in, n, 3, out, [own](const uint8_t* v) {
                // The weights add up to 256, so white stays at 255: (256 * 255 + 128) >> 8.
                return through(own, (77 * v[0] + 150 * v[Bytes] + 29 * v[2 * Bytes] + 128) >> 8);
            });
        }
        return result;
    case cspace_cmyk:
        if (target == colorant_all)
            return plane_values::untouched;
        if (target >= colorant_cyan) {
            each_lane(in + (target - colorant_cyan) * Bytes, n, 4, out,
                      [own](const uint8_t* v) { return through(own, 255 - *v); });
        } else if (additive && model == model_rgb_as_cmyk) {
            const table cyan = tables.process(colorant_cyan), black = tables.process(colorant_black);
            each_lane(in, n, 4, out, [=](const uint8_t* v) {
                // The same product as for RGB, but of single bytes, for which an int is enough.
                return ((through(black, 255 - v[3 * Bytes]) + 1) * through(cyan, 255 - v[target * Bytes]) + 128) >> 8;
            });
        } else if (additive) {
            each(in, n, 4, out, [=](const uint8_t* v) {
                // Whole values are needed, as the subtraction can borrow from the high byte. Ink
                // of 200 with black of 100 exceeds 255 and ends at 0.
                return apply(own, std::max(full - whole(v + target * Bytes) - whole(v + 3 * Bytes), 0));
            });
        } else {
            each_lane(in, n, 4, out, [own](const uint8_t* v) {
                const int ink = (77 * v[0] + 150 * v[Bytes] + 29 * v[2 * Bytes] + 128) >> 8;
                // With no black the factor is 256 and the result is exactly 255 - ink.
                return through(own, ((255 - ink) * (256 - v[3 * Bytes]) + 128) >> 8);
            });
        }
        return result;
    default:
        return result;
    }
}

// ----- pixels of several channels

constexpr uint32_t everything = 0xFFFFFFFF;
// `place` must be 0 to 3; place 2 gives 0x00FF0000. The low byte stands for the first place.
constexpr uint32_t mask_of_byte(uint8_t place) { return 0xFFU << 8 * place; }

template<int Bytes>
uint32_t runs<Bytes>::pack_cmyk(const rip_context* ctx, const colour_record& colour, const uint8_t* in, int32_t n,
                                uint8_t* out, const uint8_t (&order)[4]) {
    const state_tables tables(ctx);
    table ink[4];
    for (int i = 0; i < 4; ++i)
        ink[i] = tables.process(colorant_cyan + i);
    // `order` gives the place in the pixel for each channel, in units of one component.
    const auto at = [&order](uint8_t* pixel, int channel) { return pixel + order[channel] * Bytes; };
    const auto channel_mask = [&order](int channel) { return mask_of_byte(order[channel]); };
    const int components = colour_base_ncomps(colour);
    // put(components of a lane, bytes of the four channels in this lane)
    const auto each_pixel = [&](auto&& put) {
        const uint8_t* from = in;
        uint8_t* pixel = out;
        for (int32_t i = 0; i < n; ++i, from += components * Bytes, pixel += 4 * Bytes)
            for (int lane = 0; lane < Bytes; ++lane)
                put(from, lane, pixel);
    };

    if (is_devicen(colour)) {
        uint32_t mask = leaves_plates(ctx->gs) ? 0 : everything;
        // Blanks the four channels first, so that those without a name have a defined value even
        // when no overprint protects them. The loop below then overwrites the named ones and adds
        // them to the mask.
        each_pixel([&](const uint8_t*, int lane, uint8_t* pixel) {
            for (int c = 0; c < 4; ++c)
                at(pixel, c)[lane] = through(ink[c], 255);
        });
        for (int i = 0; i < colour.dn_count; ++i) {
            const int channel = colorant_process_index(colour.dn_names[i]) - colorant_cyan;
            // Spots, lights and gray have no channel in this pixel and are passed over.
            if (channel < 0)
                continue;
            each_pixel([&](const uint8_t* v, int lane, uint8_t* pixel) {
                at(pixel, channel)[lane] = through(ink[channel], 255 - v[i * Bytes + lane]);
            });
            mask |= channel_mask(channel);
        }
        return mask;
    }
    if (is_separation(colour)) {
        int source = colorant_process_index(colour.colorant);
        // The pixel has no gray channel, so a tint of Gray goes to black.
        if (source == colorant_gray)
            source = colorant_black;
        const bool mixed = source >= colorant_red && source <= colorant_blue;
        uint32_t mask = source == colorant_all ? everything : 0;
        // Red, green and blue are 0, 1 and 2, so a light marks the two inks that don't share its
        // number: Red is made of magenta and yellow.
        for (int c = 0; c < 4; ++c)
            if (source == colorant_cyan + c || (mixed && c < 3 && c != source))
                mask |= channel_mask(c);
        each_pixel([&](const uint8_t* v, int lane, uint8_t* pixel) {
            const int tint = v[lane];
            for (int c = 0; c < 4; ++c) {
                const bool is_painted = source == colorant_all || source == colorant_cyan + c;
                if (mixed)
                    at(pixel, c)[lane] = static_cast<uint8_t>(255 - through(ink[c], c < 3 && c != source ? tint : 0));
                else
                    at(pixel, c)[lane] = through(ink[c], is_painted ? 255 - tint : 255);
            }
        });
        // A spot has an empty mask: it leaves an overprinted page alone but otherwise erases it
        // with blank pixels. In 16 bits, merging or a tint of a light makes the whole pixel count.
        const bool partial = Bytes == 1 ? ctx->gs->overprint() : leaves_plates(ctx->gs) && !mixed;
        return partial ? mask : everything;
    }
    switch (colour.flags & cspace_ncomps) {
    case cspace_gray:
        each_pixel([&](const uint8_t* v, int lane, uint8_t* pixel) {
            for (int c = 0; c < 3; ++c) // These stay without ink, whatever their functions make of white.
                at(pixel, c)[lane] = 255;
            at(pixel, 3)[lane] = through(ink[3], v[lane]);
        });
        break;
    case cspace_rgb: {
        const table generation = tables[param_black_generation], undercolor = tables[param_undercolor_removal];
        each_pixel([&](const uint8_t* v, int lane, uint8_t* pixel) {
            // An undercolour table stores the amount halved and shifted by 128: 128 removes
            // nothing, 155 removes 54. Without a table the whole black is removed.
            const int k = 255 - v[brightest(v) * Bytes + lane], removed = removal(undercolor, k);
            for (int c = 0; c < 3; ++c)
                at(pixel, c)[lane] = through(ink[c], byte_range(v[c * Bytes + lane] + removed));
            // A missing generation table gives black equal to the brightest light, as `plane`
            // does.
            at(pixel, 3)[lane] = through(ink[3], 255 - through(generation, k));
        });
        break;
    }
    case cspace_cmyk:
        each_pixel([&](const uint8_t* v, int lane, uint8_t* pixel) {
            for (int c = 0; c < 4; ++c)
                at(pixel, c)[lane] = through(ink[c], 255 - v[c * Bytes + lane]);
        });
        break;
    default:
        break;
    }
    return everything;
}

// Red, green and blue, or (inks) cyan, magenta and yellow with the black folded in; then a pad.
template<int Bytes>
uint32_t runs<Bytes>::pack_three(const rip_context* ctx, const colour_record& colour, const uint8_t* in, int32_t n,
                                 uint8_t* out, const uint8_t (&order)[4], bool inks) {
    const state_tables tables(ctx);
    table own[3];
    // With `inks` the channels hold light that has passed through cyan, magenta and yellow, so
    // they take the functions of these inks.
    for (int i = 0; i < 3; ++i)
        own[i] = tables.process((inks ? colorant_cyan : colorant_red) + i);
    const table black = tables.process(colorant_black);
    const int components = colour_base_ncomps(colour);
    // value(components, channel)
    const auto each_pixel = [&](auto&& value) {
        const uint8_t* from = in;
        uint8_t* pixel = out;
        for (int32_t i = 0; i < n; ++i, from += components * Bytes, pixel += 4 * Bytes) {
            for (int c = 0; c < 3; ++c)
                store(pixel + order[c] * Bytes, value(from, c));
            // The pad is always full, whatever the colour.
            store(pixel + order[3] * Bytes, full);
        }
    };
    // Adds up two amounts of ink that are given as light: 200 and 155 are inks of 55 and 100,
    // together 155, so 100 remains. More than full ink ends at 0.
    const auto with_black = [](int ink, int k) { return std::max(ink + k - full, 0); };

    if (is_devicen(colour)) {
        // A tint is an amount of light here. As in a fill, light that the colour doesn't name is off or, when the
        // colour overprints, stays as it was.
        uint32_t mask = ctx->gs->overprint() ? mask_of_byte(order[3]) : everything;
        // Switches all lights off and sets the pad. The named lights are then written over this.
        each_pixel([](const uint8_t*, int) { return 0; });
        for (int i = 0; i < colour.dn_count; ++i) {
            const int channel = colorant_process_index(colour.dn_names[i]);
            if (channel < colorant_red || channel > colorant_blue)
                continue;
            // The output advances by four components per pixel, but the input by as many as the
            // colour has.
            const uint8_t* from = in + i * Bytes;
            uint8_t* pixel = out + order[channel] * Bytes;
            for (int32_t k = 0; k < n; ++k, from += components * Bytes, pixel += 4 * Bytes)
                store(pixel, apply(own[channel], whole(from)));
            mask |= mask_of_byte(order[channel]);
        }
        return mask;
    }
    if (is_separation(colour)) {
        const int source = colorant_process_index(colour.colorant);
        const bool dark = source == colorant_gray || source == colorant_black;
        const bool mixed = source >= colorant_red && source <= colorant_blue;
        const table undercolor = tables[param_undercolor_removal], generation = tables[param_black_generation];
        // The light that is left before the tint is taken away. An undercolour entry of 128 gives
        // the full 255; 118 gives 235, so in 8 bits a tint of 200 leaves 35.
        const int start = undercolor ? byte_range(2 * undercolor[0] - 1) : 255;
        // full / 255 is 1 or 257 and widens a byte to a whole component: 255 * 257 = 65535.
        const int dark_rest = apply(black, generation ? full - generation[0] * (full / 255) : full);
        each_pixel([&](const uint8_t* v, int c) {
            const int light = full - whole(v);
            if (source == colorant_all)
                return apply(own[c], light);
            // With `inks`, the tint passes through the function of black and darkens the three
            // channels alike. Their own functions are still asked about white.
            if (dark)
                return inks ? with_black(apply(own[c], full), apply(black, light)) : apply(own[c], light);
            if (mixed) {
                // In light, a full tint of Red keeps red at its maximum and takes green and blue
                // down to 0.
                if (!inks)
                    return apply(own[c], c == source ? full : light);
                const int amount = c == source ? full : std::max(start * (full / 255) - whole(v), 0);
                return with_black(apply(own[c], amount), dark_rest);
            }
            const int value = apply(own[c], source == colorant_cyan + c ? light : full);
            // Process inks also carry what the black function makes of white. A spot gets neither
            // ink nor this black, so its pixels are white up to the channels' functions.
            return inks && source >= colorant_cyan ? with_black(value, apply(black, full)) : value;
        });
        // The whole pixel is painted here even under overprint.
        return everything;
    }
    switch (colour.flags & cspace_ncomps) {
    case cspace_gray:
        // Gray gives the same sample to the three channels. Where inks are folded in, it counts as
        // black and takes that function.
        each_pixel([&](const uint8_t* v, int c) { return apply(inks ? black : own[c], whole(v)); });
        break;
    case cspace_rgb:
        // With `inks`, RGB is copied unchanged and no transfer function applies.
        each_pixel([&](const uint8_t* v, int c) { return apply(inks ? nullptr : own[c], whole(v + c * Bytes)); });
        break;
    case cspace_cmyk:
        each_pixel([&](const uint8_t* v, int c) {
            // Ink of 55 with black of 100 leaves 100 when the two are subtracted, but 122 with
            // `inks`, where light is multiplied: (156 * 200 + 128) >> 8.
            const int ink = whole(v + c * Bytes), k = whole(v + 3 * Bytes);
            if (!inks)
                return apply(own[c], std::max(full - k - ink, 0));
            // The 1 keeps full light neutral, and the product needs 64 bits for 16-bit components.
            // Half a unit is added before the shift so that the result is rounded.
            const int64_t light = int64_t{apply(black, full - k)} + 1;
            return static_cast<int>((light * apply(own[c], full - ink) + (full + 1) / 2) >> 8 * Bytes);
        });
        break;
    default:
        break;
    }
    return everything;
}

} // namespace

plane_values colour_to_device_values(rip_context* ctx, const colour_record& colour, const void* values, int32_t count,
                                     void* plane, ps_value colorant, int model, int bits) {
    const auto* in = static_cast<const uint8_t*>(values);
    auto* out = static_cast<uint8_t*>(plane);
    // Depths other than 16 are treated as 8 bits, and `count` is in pixels, not bytes.
    return bits == 16 ? runs<2>::plane(ctx, colour, in, count, out, colorant, model)
                      : runs<1>::plane(ctx, colour, in, count, out, colorant, model);
}

rip_status colour_pack_pixels(rip_context* ctx, const colour_record& colour, const void* values, int32_t count,
                              void* pixels, const uint8_t (&order)[4], int model, int bits, uint64_t& painted) {
    const auto* in = static_cast<const uint8_t*>(values);
    auto* out = static_cast<uint8_t*>(pixels);
    const bool deep = bits == 16, inks = model == model_rgb_as_cmyk;
    uint32_t mask;
    // Models other than the two with light channels are packed as cyan, magenta, yellow and black.
    if (inks || model == model_rgb)
        mask = deep ? runs<2>::pack_three(ctx, colour, in, count, out, order, inks)
                    : runs<1>::pack_three(ctx, colour, in, count, out, order, inks);
    else
        mask = deep ? runs<2>::pack_cmyk(ctx, colour, in, count, out, order)
                    : runs<1>::pack_cmyk(ctx, colour, in, count, out, order);
    // Repeats the mask in the upper half. With 8 bits per component it thus covers two pixels:
    // 0x00FF0000 becomes 0x00FF000000FF0000.
    painted = uint64_t{mask} << 32 | mask;
    return rip_status::ok;
}

// Finds a fill's levels by converting one 8-bit sample for each plate, so that fills and images
// agree on the tables. The samples have to be brought into the form that `plane` expects, ink or
// light, since the record keeps light throughout.
void colour_derive_from_tables(rip_context* ctx, colour_record& c) {
    const auto derive = [&](const colour_record& space, const uint8_t* sample, ps_value colorant, int model,
                            uint16_t& level) {
        // Starts as the sample, because `same_as_input` leaves the output unwritten and the sample
        // is then the answer.
        uint8_t light = *sample;
        // A plate that was set to unpainted stays so, and one that is reported untouched keeps its
        // former level.
        if (level != level_unpainted &&
            colour_to_device_values(ctx, space, sample, 1, &light, colorant, model, 8) != plane_values::untouched)
            level = static_cast<uint16_t>(light * level_full_light / 255);
    };
    if (is_devicen(c) && !c.dn_not_rendered) {
        std::vector<uint8_t> inks;
        for (const uint16_t level : std::span(c.dn_levels, c.dn_count))
            inks.push_back(static_cast<uint8_t>(255 - byte_of_level(level)));
        for (int i = 0; i < c.dn_count; ++i) {
            // The whole pixel is passed each time; `plane` picks the component by its name.
            derive(c, inks.data(), c.dn_names[i], model_devicen, c.dn_levels_out[i]);
            // A process ink also goes to its own plate. The plates without a name keep the level
            // they had.
            if (const int index = colorant_process_index(c.dn_names[i]); index >= 0)
                c.derived[index] = c.dn_levels_out[i];
        }
        return;
    }
    if (is_separation(c)) {
        // The tint's own plate comes first. The code then goes on, as the process plates need
        // levels from the converted colour, too.
        const auto ink = static_cast<uint8_t>(255 - byte_of_level(c.tint_level));
        derive(c, &ink, c.colorant, model_devicen, c.sep_level);
    }
    colour_record plain{};
    // A record with nothing but the family in its flags makes `plane` use the process conversions
    // instead of the names of a Separation or DeviceN colour.
    plain.flags = c.family;
    uint8_t sample[4];
    // Four samples are filled for each family; gray and RGB conversions read just the first one or
    // three.
    for (size_t i = 0; i < std::size(sample); ++i)
        sample[i] = static_cast<uint8_t>(plain.flags == cspace_cmyk ? 255 - byte_of_level(c.levels[i])
                                                                    : byte_of_level(c.levels[i]));
    const int models = ctx->gs->process_models;
    for (int i = 0; i < process_colorant_count; ++i) {
        // The model matters beyond the name: with the CMYK model a gray leaves cyan, magenta and
        // yellow blank, and a light model keeps plates named Red, Green and Blue from being taken
        // for spots.
        int model = i == colorant_gray ? model_gray : model_cmyk;
        if (i <= colorant_blue)
            model = models & model_rgb_as_cmyk ? model_rgb_as_cmyk : model_rgb;
        derive(plain, sample, process_colorant_names[i], model, c.derived[i]);
    }
}

} // namespace rip
