/*
 * Turns rows of 8-bit or 16-bit samples into rows of 8 bits in the space that the image is written
 * in. begin settles that space and picks a method; convert then runs this method on each row. The
 * table and the conversion of single pixels both rest on convert_pixel, so they give the same
 * colours. begin has to succeed before the first convert, and runs once for each object, since it
 * appends to decode.
 */
#include "rip/distiller/images/rowconverter.h"

#include <algorithm>
#include <cmath>
#include <cstring>

namespace rip {

rip_status dist_row_converter::begin(dist_state& state, const image_record& image, const dist_space& given,
                                     bool is_soft_mask) {
    if (given.components() != static_cast<size_t>(image.ncomps))
        return rip_status::rangecheck;
    source = is_soft_mask && image.ncomps == 1 && given.kind != dist_space_kind::indexed
                 ? &dist_plain_device_space(state, 1)
                 : &given;
    space = &source->written();
    width = static_cast<size_t>(image.width);
    deep = image.bits == 16;
    in_bytes = source->components() * (deep ? 2 : 1);
    const float most = deep ? 65535 : 255;
    for (size_t i = 0; i < source->components(); ++i) {
        if (source->kind == dist_space_kind::indexed)
            decode.push_back({0, 1});
        else
            decode.push_back(image.decode ? float_scale{image.decode[2 * i], image.decode[2 * i + 1] / most}
                                          : float_scale{0, 1 / most});
    }

    const dist_applied_transfer* applied = nullptr;
    if (!is_soft_mask)
        RETURN_IF_FAILED(dist_transfer_to_apply(state, *space, applied));
    if (applied)
        transfer = *applied;
    // A transfer function acts on colours and not on indices, and a soft mask has to be gray, so
    // here each index gives way to its colour.
    expands_index = space->kind == dist_space_kind::indexed && (applied || is_soft_mask);
    if (expands_index)
        space = space->base;
    was_cmyk = state.params.convert_cmyk_images_to_rgb && space->is_device(4);
    if (was_cmyk)
        space = &dist_plain_device_space(state, 3);

    // An Indexed source counts as changed even if its space stays, because convert_pixel limits
    // indices that lie beyond the palette.
    const bool changes = space != source || image.decode || applied || source->kind == dist_space_kind::indexed ||
                         source->source != std::vector<float_range>(source->components(), {0, 1});
    if (!changes)
        how = deep ? method::upper_bytes : method::none;
    else
        how = in_bytes == 1 ? method::table : method::each_pixel;
    if (how == method::table)
        make_table(state.params.image_direct_indexed);
    if (how != method::none)
        out.resize(width * space->components());
    constexpr size_t places = size_t{1} << place_bits;
    if (how == method::each_pixel && in_bytes <= sizeof(uint64_t) &&
        width * static_cast<size_t>(image.height) >= places) {
        known_samples.resize(places);
        // A free place holds 0, which is also the key of a pixel whose bytes are all 0. That key
        // goes to place 0, so only there could a free place pass for a known pixel. The 1 prevents
        // this, as the key 1 goes to place 40503.
        known_samples[place_of(0)] = 1; // It belongs elsewhere, so this place is free like all others.
        known_pixels.resize(places * space->components());
    }
    return rip_status::ok;
}

void dist_row_converter::convert_pixel(const uint8_t* in, uint8_t* pixel) const {
    dist_components values;
    for (size_t i = 0; i < decode.size(); ++i) {
        uint16_t sample = in[i];
        if (deep)
            std::memcpy(&sample, in + 2 * i, 2);
        values[i] = decode[i](sample);
    }
    source->convert(values);
    const dist_space* reached = &source->written();
    if (expands_index) {
        reached->look_up(values);
        reached = reached->base;
        reached->convert(values);
    }
    if (reached->kind == dist_space_kind::indexed) {
        // An index beyond the palette becomes the last one: if hi is 15, an index of 200 is
        // written as 15.
        pixel[0] = static_cast<uint8_t>(std::min(values[0], reached->target[0].hi));
        return;
    }
    const size_t n = reached->components();
    // All components are gathered first, because CMYK made into RGB needs the fourth sample for
    // each of the three, and `pixel` has room for three only.
    std::array<uint8_t, dist_most_components> samples;
    for (size_t i = 0; i < n; ++i) {
        samples[i] = static_cast<uint8_t>(reached->target[i].share_of(values[i]) * 255 + 0.5F);
        if (transfer)
            samples[i] = (*transfer)(*reached, i, samples[i]);
    }
    // Each of RGB is (1 - ink) * (1 - black), rounded by the 127. Cyan 55 and black 155 give (200
    // * 100 + 127) / 255 = 78 for red.
    for (size_t i = 0; i < space->components(); ++i)
        pixel[i] = was_cmyk ? static_cast<uint8_t>(((255 - samples[i]) * (255 - samples[3]) + 127) / 255) : samples[i];
}

void dist_row_converter::convert_or_recall(const uint8_t* in, uint8_t* pixel) {
    if (known_samples.empty())
        return convert_pixel(in, pixel);
    uint64_t samples = 0;
    std::memcpy(&samples, in, in_bytes);
    const size_t n = space->components(), place = place_of(samples);
    uint8_t* const known = &known_pixels[place * n];
    // Different pixels may share a place. The later one overwrites the earlier, which costs
    // another conversion but no wrong colour, as the whole key is compared.
    if (known_samples[place] != samples) {
        convert_pixel(in, known);
        known_samples[place] = samples;
    }
    std::copy_n(known, n, pixel);
}

// Unless indices are to be kept as they are, those of one colour become the first of them, which compresses better.
void dist_row_converter::make_table(bool direct_indices) {
    const size_t n = space->components();
    table.resize(256 * n);
    for (size_t value = 0; value < 256; ++value) {
        const auto sample = static_cast<uint8_t>(value);
        convert_pixel(&sample, &table[value * n]);
    }
    if (space->kind != dist_space_kind::indexed || direct_indices)
        return;
    const size_t entry = space->base->components();
    const auto colour = [&](size_t index) { return std::span(space->lookup).subspan(index * entry, entry); };
    // convert_pixel has limited these indices to the palette. If entries 2 and 5 are equal, 5
    // becomes 2, which also ends the inner loop.
    for (uint8_t& index : table)
        for (uint8_t earlier = 0; earlier < index; ++earlier)
            if (std::ranges::equal(colour(earlier), colour(index)))
                index = earlier;
}

const uint8_t* dist_row_converter::convert(const uint8_t* row) {
    const size_t n = space->components();
    switch (how) {
    case method::none:
        return row;
    case method::upper_bytes:
        for (size_t i = 0; i < out.size(); ++i) {
            uint16_t sample;
            std::memcpy(&sample, row + 2 * i, 2);
            // This rounds to the nearest of 256 levels, as 255 * 257 = 65535: 128 gives 0, 129
            // gives 1 and 65535 gives 255.
            out[i] = static_cast<uint8_t>((sample + 128) / 257);
        }
        break;
    case method::table:
        for (size_t x = 0; x < width; ++x)
            for (size_t i = 0; i < n; ++i)
                out[x * n + i] = table[row[x] * n + i];
        break;
    case method::each_pixel:
        for (size_t x = 0; x < width; ++x, row += in_bytes) {
            if (x > 0 && std::equal(row, row + in_bytes, row - in_bytes))
                std::copy_n(&out[(x - 1) * n], n, &out[x * n]);
            else
                convert_or_recall(row, &out[x * n]);
        }
        break;
    }
    return out.data();
}

} // namespace rip
