/*
 * Gathers an image's rows as indices into the set of its colours, and later gives them back in the
 * shortest form found. `add` takes the rows until one has too many colours. `shortest_form` then
 * weighs direct samples, possibly of fewer bits, against an Indexed space, whose palette may be
 * shared with earlier images. The form it returns maps kept indices to output samples, and `read`
 * applies it to the kept rows.
 */
#include "rip/distiller/images/palette.h"

#include "rip/graphics/image.h"
#include "rip/kernel/digest.h"

#include <algorithm>
#include <cstring>
#include <map>

namespace rip {
namespace {

// Bits of OffDrunOptimizations.
constexpr int32_t no_indexed_conversion = 0x2, no_palette_sharing = 0x4;
// What an Indexed space adds to the file beside its table.
constexpr size_t indexed_space_bytes = 54;

// The palettes of earlier images, by their base and their colours in any order.
struct known_palettes {
    struct palette {
        const dist_space* space;
        std::string table;
    };
    std::map<std::pair<const dist_space*, dist_digest>, palette> all;
};

// Sorting makes the digest independent of the order in which an image met its colours. As all
// colours have the same width, joining them is unambiguous.
dist_digest digest_of_colours(const colour_set& colours, size_t width) {
    std::vector<std::string_view> sorted;
    for (size_t at = 0; at < colours.palette().size(); at += width)
        sorted.push_back(std::string_view(colours.palette()).substr(at, width));
    std::ranges::sort(sorted);
    md5_ctx md5;
    md5_init(&md5);
    for (const std::string_view colour : sorted)
        md5_update(&md5, colour.data(), colour.size());
    return dist_digest_end(md5);
}

size_t bytes_of(const sample_grid& grid) { return grid.row_bytes() * static_cast<size_t>(grid.height); }

} // namespace

// For example, 2 values need 1 bit, 3 need 4 and 17 need 8. Two bits are not used.
int32_t dist_bits_for(size_t values) {
    if (values <= 2)
        return 1;
    return values <= 16 ? 4 : 8;
}

// Packs from the highest bits down and fills the last byte with zeros: at 4 bits, 3, 10 and 5
// become 0x3A and 0x50. Samples have to fit in `bits`, since they aren't masked.
void dist_pack_samples(const uint8_t* samples, size_t count, int32_t bits, uint8_t* packed) {
    const auto in_byte = static_cast<size_t>(8 / bits);
    size_t at = 0;
    if (bits == 1) {
        // One multiplication gathers the lowest bits of eight bytes in the highest byte, the first of them on top.
        for (; at + 8 <= count; at += 8) {
            // This needs samples of 0 or 1, and a little-endian load that puts the first one in
            // the lowest byte. The factor's set bits are 9 apart, so no two products meet in one
            // bit and nothing carries into the result.
            uint64_t eight;
            std::memcpy(&eight, samples + at, 8);
            *packed++ = static_cast<uint8_t>(eight * 0x8040201008040201 >> 56);
        }
    }
    for (; at < count; at += in_byte) {
        int byte = 0;
        for (size_t i = at; i < at + in_byte; ++i)
            byte = byte << bits | (i < count ? samples[i] : 0);
        *packed++ = static_cast<uint8_t>(byte);
    }
}

dist_palette_rows::dist_palette_rows(dist_state& owner, const dist_space& colour_space, const sample_grid& rows,
                                     bool bilevel)
    : state(owner), space(colour_space), grid(rows), kept_grid{rows.width, rows.height, 1, bilevel ? 1 : 8},
      colours(static_cast<size_t>(rows.ncomps)), kept(owner), indices(static_cast<size_t>(rows.width)),
      packed(kept_grid.row_bytes()) {}

// Returns false when the row brings too many colours. `add` then doesn't keep that row, though its
// colours may already be in the set. A pixel equal to the one on its left reuses the last index,
// which saves the lookup.
bool dist_palette_rows::find_indices(const uint8_t* row) {
    const auto n = static_cast<size_t>(grid.ncomps);
    // With one component, indices of 8 bits are no shorter than the samples.
    const int32_t most = n == 1 ? 16 : colour_set::capacity;
    int32_t index = colour_set::none;
    for (size_t x = 0; x < indices.size(); ++x, row += n) {
        bool as_before = x > 0;
        for (size_t i = 0; i < n && as_before; ++i)
            as_before = row[i] == *(row + i - n);
        if (!as_before)
            index = colours.add(row);
        if (index == colour_set::none || index >= most)
            return false;
        indices[x] = static_cast<uint8_t>(index);
    }
    return true;
}

// A scan has tens of millions of samples, so this loop is kept simple enough for vector instructions.
void dist_palette_rows::find_bilevel_indices(const uint8_t* row) {
    // Colour 0 is the first pixel of the first row and stays so. If that was white and a later row
    // starts with black, this call adds black as colour 1.
    colours.add(row);
    const uint8_t first = *colours.colour(0);
    const uint8_t* end = row + indices.size();
    std::transform(row, end, indices.data(), [first](uint8_t sample) { return sample != first; });
    // The search is needed only until a second colour is known. Index 1 stands for whatever
    // differs from colour 0, so a bilevel image must have no third value.
    if (colours.size() == 1)
        if (const uint8_t* other = std::find_if(row, end, [first](uint8_t s) { return s != first; }); other != end)
            colours.add(other);
}

bool dist_palette_rows::add(const uint8_t* row) {
    if (kept_grid.bits == 1) {
        find_bilevel_indices(row);
        dist_pack_samples(indices.data(), indices.size(), 1, packed.data());
        kept.write(packed.data(), packed.size());
        return true;
    }
    if (!find_indices(row))
        return false;
    kept.write(indices.data(), indices.size());
    return true;
}

// Samples of fewer bits, if they give every colour exactly.
dist_palette_form dist_palette_rows::reduced_form() const {
    dist_palette_form form = unchanged_form();
    if (space.kind != dist_space_kind::device)
        return form;
    // The steps are 255 for 1 bit and 17 for 4 bits. A sample of 51 becomes 3 at 4 bits, and 3/15
    // equals 51/255, so nothing is lost. The number of colours sets a minimum as well: five RGB
    // colours made of 0 and 255 get 4 bits.
    for (const int32_t bits : {1, 4}) {
        const int step = 255 / ((1 << bits) - 1);
        const auto is_exact = [step](char sample) { return static_cast<uint8_t>(sample) % step == 0; };
        if (bits < dist_bits_for(static_cast<size_t>(colours.size())) || !std::ranges::all_of(form.samples, is_exact))
            continue;
        for (char& sample : form.samples)
            sample = static_cast<char>(static_cast<uint8_t>(sample) / step);
        form.grid.bits = bits;
        break;
    }
    return form;
}

dist_palette_form dist_palette_rows::shortest_form(bool may_index) const {
    dist_palette_form direct = reduced_form();
    const int32_t off = state.params.off_drun_optimizations;
    if (!may_index || off & no_indexed_conversion)
        return direct;
    const auto n = static_cast<size_t>(grid.ncomps), count = static_cast<size_t>(colours.size());
    auto& known = state.part<known_palettes>().all;
    const auto key = std::pair(&space, digest_of_colours(colours, n));
    const bool is_known = !(off & no_palette_sharing) && known.contains(key);
    dist_palette_form indexed{nullptr, {grid.width, grid.height, 1, dist_bits_for(count)}, std::string(count, '\0')};
    // Take 8 by 2 RGB pixels in two colours that need 8 bits. Direct samples take 48 bytes.
    // Indices take 2, and a new palette adds 3 + 54, so 59 bytes lose. With a known palette the 2
    // bytes win.
    if ((is_known ? 0 : (count - 1) * n + indexed_space_bytes) + bytes_of(indexed.grid) >= bytes_of(direct.grid))
        return direct;

    // With sharing turned off, an entry that exists is overwritten by the new palette.
    known_palettes::palette& palette = known[key];
    if (!is_known)
        palette = {&dist_indexed_space(state, space, colours.palette()), colours.palette()};
    indexed.space = palette.space;
    // A shared table may list the colours in another order than this image met them. If the table
    // has A, B and the image met B first, kept index 0 must become 1 and index 1 must become 0.
    for (size_t i = 0; i < count; ++i)
        indexed.samples[static_cast<size_t>(colours.find(reinterpret_cast<const uint8_t*>(&palette.table[i * n])))] =
            static_cast<char>(i);
    return indexed;
}

rip_status dist_palette_rows::read(const dist_palette_form& form,
                                   const std::function<rip_status(const uint8_t*)>& take) {
    const auto n = static_cast<size_t>(form.grid.ncomps);
    std::vector<uint8_t> row, samples(form.grid.row_samples()), out(form.grid.row_bytes());
    const auto convert_row = [&] {
        // Each bit selects one of two fill values, so samples of 1, 0 invert the row and 0, 1 copy
        // it. With a single colour, front and back are the same and all bits come out alike.
        if (kept_grid.bits == 1 && form.grid.bits == 1) { // eight pixels at a time
            const int if_clear = form.samples.front() ? 0xFF : 0, if_set = form.samples.back() ? 0xFF : 0;
            std::ranges::transform(row, out.begin(),
                                   [=](uint8_t bits) { return (bits & if_set) | (~bits & if_clear); });
            return;
        }
        for (size_t x = 0; x < indices.size(); ++x)
            std::copy_n(&form.samples[image_sample(row.data(), x, kept_grid.bits) * n], n, &samples[x * n]);
        // At 8 bits the samples are the finished row already, so swapping the buffers saves a
        // copy. The next row overwrites whatever `samples` holds then.
        if (form.grid.bits == 8)
            out.swap(samples);
        else
            dist_pack_samples(samples.data(), samples.size(), form.grid.bits, out.data());
    };
    return kept.read([&](std::string_view bytes) {
        // The spool's pieces needn't end where rows do, so `row` collects bytes until it is full.
        // `take` gets a buffer that the next row reuses, and a failure from it ends the reading.
        while (!bytes.empty()) {
            const std::string_view part = bytes.substr(0, kept_grid.row_bytes() - row.size());
            row.insert(row.end(), part.begin(), part.end());
            bytes.remove_prefix(part.size());
            if (row.size() < kept_grid.row_bytes())
                break;
            convert_row();
            row.clear();
            RETURN_IF_FAILED(take(out.data()));
        }
        return rip_status::ok;
    });
}

} // namespace rip
