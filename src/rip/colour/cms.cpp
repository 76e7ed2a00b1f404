/*
 * Keeps a table of colour profiles and converts runs of pixels between them. Entries are addressed
 * from 1, and an index below 1 means no profile. The first `named_count` entries outlive a page,
 * while those that a page adds behind them go in cms_end_page, together with the transforms. A
 * conversion has two steps: cms_find_route picks the profiles and one of three ways (copy, plain
 * or through profiles), and cms_run then moves the samples by that route. Much of the code
 * reconciles two scales, the engine's levels, which count light up to 65534, and the profiles'
 * full 16 bits, in which inks count up.
 */
#include "rip/colour/cms.h"

#include "rip/colour/colour.h"
#include "rip/kernel/context.h"
#include "rip/kernel/file.h"

#include <algorithm>
#include <cstring>

namespace rip {

int32_t* cms_family_profiles::of(int32_t family) {
    switch (family) {
    case cspace_gray:
        return &grey;
    case cspace_rgb:
        return &rgb;
    case cspace_cmyk:
        return &cmyk;
    default:
        return nullptr;
    }
}

// ----- the profile table

namespace {

// The host's names tell the content, those of other devices may come to mean another file.
bool named_by_content(std::string_view name) { return name.starts_with("%diz%"); }

// Only names that tell the content are looked up and registered in the cache of named profiles.
// Any other name is read anew each time, because the same name may later stand for different data.
// A file that can't be gathered to its end leaves `profile` null and so ends as a rangecheck, like
// one that doesn't open as a profile.
rip_status load(rip_context* ctx, const std::string& name, std::shared_ptr<const cms_profile>& profile) {
    profile = named_by_content(name) ? cms_named_profile(name) : nullptr;
    if (profile)
        return rip_status::ok;
    const ps_value file = ps_file_open(ctx, name, mode_read);
    if (file.is_error()) {
        ps_set_errorinfo(ctx, "ColorSync"_n, name.c_str());
        return file.status();
    }
    const ps_holder held(ctx, file);
    std::vector<uint8_t> data;
    if (ps_file_gather(ctx, ps_as_file(file), data) == file_step::end)
        profile = cms_open_profile(data);
    if (!profile) {
        ps_set_errorinfo(ctx, "lcms"_n, name.c_str());
        return rip_status::rangecheck;
    }
    if (named_by_content(name))
        cms_name_profile(name, profile);
    return rip_status::ok;
}

// The slot is -1 unless everything succeeds, and an empty name is a valid way to leave it so. A
// `family` of 0 accepts a profile of any family. Failures to load come back as configurationerror,
// whatever their own status was.
rip_status set_named(rip_context* ctx, cms_profile_table& table, const cms_named_setting& setting) {
    *setting.slot = -1;
    if (setting.name.empty())
        return rip_status::ok;
    std::shared_ptr<const cms_profile> profile;
    if (failed(load(ctx, setting.name, profile)) || (setting.family && profile->family != setting.family))
        return rip_status::configurationerror;
    // Entries are compared by the profile's pointer, not by name, so two names that lead to the
    // same profile object share one index.
    auto entry = std::find_if(table.entries.begin(), table.entries.end(),
                              [&profile](const cms_profile_entry& e) { return e.profile == profile; });
    if (entry == table.entries.end())
        entry = table.entries.insert(entry, {profile, setting.name});
    *setting.slot = static_cast<int32_t>(entry - table.entries.begin()) + 1;
    // Raising the count to this slot keeps the entry beyond the page. With a count of 3 and a
    // profile found at index 5 it becomes 5, which keeps entry 4 as well.
    table.named_count = std::max(table.named_count, static_cast<size_t>(*setting.slot));
    return rip_status::ok;
}

} // namespace

rip_status cms_setup_profiles(rip_context* ctx, cms_profile_table& table, const std::vector<cms_named_setting>& names) {
    for (const cms_named_setting& setting : names)
        if (const rip_status status = set_named(ctx, table, setting); failed(status)) {
            // One failed setting empties the whole table, so no half-filled one stays behind and
            // `valid` isn't set by this call.
            table = {};
            return status;
        }
    table.valid = true;
    return rip_status::ok;
}

// A new profile gets an empty name and doesn't raise `named_count`, so its index holds only until
// cms_end_page. `index` is left alone on failure.
rip_status cms_add_profile_data(rip_context* ctx, cms_profile_table& table, std::span<const uint8_t> data,
                                int32_t& index) {
    const std::shared_ptr<const cms_profile> profile = cms_open_profile(data);
    if (!profile) {
        ps_set_errorinfo(ctx, "lcms"_n, "cmsOpenProfileFromMem");
        return rip_status::rangecheck;
    }
    auto entry = std::find_if(table.entries.begin(), table.entries.end(),
                              [&profile](const cms_profile_entry& e) { return e.profile == profile; });
    if (entry == table.entries.end())
        entry = table.entries.insert(entry, {profile, {}});
    index = static_cast<int32_t>(entry - table.entries.begin()) + 1;
    return rip_status::ok;
}

// Source and destination are given as parts of entry names, and the first entry that contains the
// text wins. A link that can't be loaded, or whose two families don't fit those profiles, is left
// out without an error, and conversions then use the two profiles themselves.
void cms_add_device_link(rip_context* ctx, cms_profile_table& table, std::string_view source,
                         std::string_view destination, const std::string& link) {
    const auto find = [&](std::string_view text) {
        for (size_t i = 0; i < table.entries.size(); ++i)
            if (table.entries[i].name.find(text) != std::string::npos)
                return static_cast<int32_t>(i) + 1;
        // Colours of the page may bring this profile, and are then recognised by its content.
        int32_t slot = -1;
        if (named_by_content(text))
            static_cast<void>(set_named(ctx, table, {&slot, 0, std::string(text)}));
        return slot;
    };
    const int32_t from = find(source), to = find(destination);
    std::shared_ptr<const cms_profile> profile;
    if (from < 0 || to < 0 || failed(load(ctx, link, profile)) || !profile->is_link() ||
        profile->family != table.profile(from)->family || profile->link_family() != table.profile(to)->family)
        return;
    table.entries.push_back({profile, link, from, to});
    // The link is the last entry, so the count takes in the whole table, including whatever a page
    // had added before it.
    table.named_count = table.entries.size();
}

void cms_end_page(cms_profile_table& table) {
    // Indexes above `named_count` become invalid here, so none may be carried over to the next
    // page.
    table.entries.resize(table.named_count);
    // The keys of the transforms hold references to their profiles, so dropped profiles would
    // otherwise stay in memory.
    table.transforms.clear();
    if (table.replaced) {
        std::tie(table.input, table.image) = *table.replaced;
        table.replaced = nullptr;
    }
}

// ----- conversions

namespace {

// The requested name is tried first, then the default parameter, so an unknown name with a default
// of Saturation gives 2. The numbers are the ICC's codes for rendering intents.
uint32_t intent_of(const rip_context* ctx, ps_value name) {
    for (const ps_value wanted : {name, ctx->params.default_rendering_intent}) {
        if (wanted == "Perceptual"_n)
            return 0;
        if (wanted == "RelativeColorimetric"_n)
            return 1;
        if (wanted == "Saturation"_n)
            return 2;
        if (wanted == "AbsoluteColorimetric"_n)
            return 3;
    }
    return 1;
}

// The settings of the key count, with these profiles. Each colour of a page comes here. So a transform that is known is
// found without counting references to the profiles, for which all threads would wait for each other.
const std::shared_ptr<const cms_transform>& transform_of(cms_profile_table& table,
                                                         const std::shared_ptr<const cms_profile>& source,
                                                         const std::shared_ptr<const cms_profile>& destination,
                                                         cms_transform_key key) {
    // The search compares pointers and settings in place. A transform that couldn't be made is
    // stored as null and found here too, so it isn't attempted again until the table's transforms
    // are cleared.
    for (const auto& [known, transform] : table.transforms)
        if (known.source == source && known.destination == destination && known.intent == key.intent &&
            known.black_point == key.black_point && known.samples == key.samples)
            return transform;
    key.source = source;
    key.destination = destination;
    // All threads have the same transform. Each counts its own references, by which alone that one is held.
    const auto held = std::make_shared<const std::shared_ptr<const cms_transform>>(cms_find_transform(key));
    // The stored pointer points to the transform but shares ownership of `held`. Copying it into a
    // route therefore changes a counter that belongs to this table alone.
    return table.transforms.emplace_back(key, std::shared_ptr<const cms_transform>(held, held->get())).second;
}

const cms_profile_entry* link_between(const cms_profile_table& table, int32_t from, int32_t to) {
    for (const cms_profile_entry& entry : table.entries)
        if (entry.link_source == from && entry.link_destination == to)
            return &entry;
    return nullptr;
}

// Levels (0 to 65534) and the full range of 16 bits, so that white stays white.
uint16_t widen(uint16_t level) { return static_cast<uint16_t>(std::min<int>(level, 65534) + (level >= 32767)); }
// Undoes `widen`: 65535 becomes 65534 and 32768 becomes 32767, while lower values stay. `widen`
// never yields 32767, so every level survives the round trip.
uint16_t narrow(uint16_t value) { return static_cast<uint16_t>(value - (value >= 32768)); }

// Pixels between process models without profiles, as the engine derives device colours.
void convert_plainly(rip_context* ctx, const cms_route& route, const cms_convert_request& r, bool backwards) {
    const bool own = r.flags & cms_image_samples; // images: inks count up
    const auto from = static_cast<size_t>(route.from), to = static_cast<size_t>(route.to);
    const auto count = static_cast<size_t>(r.count);
    for (size_t done = 0; done < count; ++done) {
        const size_t i = backwards ? count - 1 - done : done;
        colour_record c{};
        c.flags = static_cast<uint32_t>(route.from);
        c.colorant = ps_null;
        for (size_t k = 0; k < from; ++k) {
            uint16_t v;
            // Multiplying by 257 spreads a byte over 16 bits, so that 255 becomes 65535. The cap
            // further down then brings it into the range of levels.
            if (r.source_bits == 8)
                v = static_cast<uint16_t>(static_cast<const uint8_t*>(r.source)[i * from + k] * 257);
            else
                std::memcpy(&v, static_cast<const uint8_t*>(r.source) + 2 * (i * from + k), 2);
            // Image inks are turned into light before they are narrowed: no ink, 0, becomes 65535
            // and then 65534.
            if (own)
                v = narrow(route.inks_in ? static_cast<uint16_t>(~v) : v);
            c.levels[std::min<size_t>(k, 3)] = std::min<uint16_t>(v, level_full_light);
        }
        static_cast<void>(colour_derive_levels(ctx, c, c.flags | colour_derive_only, false, false));
        // The derived levels of all process families lie in one array, and the output's family
        // decides where its own begin. Outputs past the fourth get full light, which means no ink.
        const uint16_t* levels = c.derived + first_colorant_of(route.to);
        for (size_t k = 0; k < to; ++k) {
            uint16_t v = k < 4 ? levels[k] : level_full_light;
            if (own && route.inks_out)
                v = static_cast<uint16_t>(level_full_light - v);
            if (r.output_bits == 8)
                static_cast<uint8_t*>(r.output)[i * to + k] = static_cast<uint8_t>(v >> 8);
            else
                std::memcpy(static_cast<uint8_t*>(r.output) + 2 * (i * to + k), &v, 2);
        }
    }
}

// The chunk bounds the buffers on the stack: 1024 pixels of 16 outputs take 32 KB.
constexpr int64_t chunk_pixels = 1024;
// An image of so few pixels is converted as single colours are.
constexpr int64_t few_pixels = 4096;
constexpr size_t most_channels = 16;

// The exact transform for single colours is slow, and groups that are converted pixel by pixel repeat their colours.
// Each thread remembers the results of the transforms that it used last.
class known_results {
public:
    // Runs of fewer than 8 pixels, or with more than four channels on either side, go straight to
    // the transform. The others are looked up pixel by pixel, and only colours missing from the
    // table are transformed.
    static void run(const cms_route& route, const uint16_t* in, uint16_t* out, size_t count) {
        const auto from = static_cast<size_t>(route.grey_as_black ? 4 : route.from), to = static_cast<size_t>(route.to);
        if (count < least_pixels || from > 4 || to > 4)
            return route.transform->run(in, out, count);
        std::vector<entry>& table = table_of(route.transform);
        for (size_t i = 0; i < count; ++i, in += from, out += to) {
            // Up to four 16-bit samples fill the 64-bit key exactly, so equal keys mean equal
            // colours and a hit is never an approximation.
            uint64_t key = 0;
            for (size_t c = 0; c < from; ++c)
                key = key << 16 | in[c];
            // The product's upper 14 bits choose one of 16384 places. Two colours that meet at one
            // place replace each other, which costs time but doesn't change results.
            entry& known = table[key * 0x9E3779B97F4A7C15 >> (64 - table_bits)];
            // The flag is needed because a key of 0 is a real colour, with all samples 0, and
            // would otherwise match an unused entry.
            if (!known.used || known.key != key) {
                route.transform->run(in, known.result, 1);
                known.key = key;
                known.used = true;
            }
            std::copy_n(known.result, to, out);
        }
    }

private:
    static constexpr size_t least_pixels = 8, table_bits = 14, most_tables = 4;
    struct entry {
        uint64_t key;
        uint16_t result[4];
        bool used;
    };

    static std::vector<entry>& table_of(const std::shared_ptr<const cms_transform>& transform) {
        // Each thread has its own tables, so no locking is needed. They hold a reference to the
        // transform, so its address can't be reused by another one while its results are
        // remembered.
        static thread_local std::vector<std::pair<std::shared_ptr<const cms_transform>, std::vector<entry>>> tables;
        for (auto& [owner, table] : tables)
            if (owner == transform)
                return table;
        // The table made first makes room, as a hit doesn't change the order. Erasing moves the
        // others, so a reference returned earlier must not be used after another call.
        if (tables.size() == most_tables)
            tables.erase(tables.begin());
        return tables.emplace_back(transform, std::vector<entry>(size_t{1} << table_bits)).second;
    }
};

// The transform takes and gives 16-bit samples in the profiles' own polarity.
void convert_chunk(const cms_route& route, const cms_convert_request& r, int64_t first, int64_t count) {
    // The chunk is read completely into `in` before anything is written, which lets source and
    // output be the same buffer. `in` has room for four channels because cms_find_route refuses
    // larger source families.
    uint16_t in[chunk_pixels * 4], out[chunk_pixels * most_channels];
    const bool own = r.flags & cms_image_samples;
    const auto from = static_cast<size_t>(route.from), to = static_cast<size_t>(route.to);
    const size_t n = static_cast<size_t>(count) * from, start = static_cast<size_t>(first) * from;
    const auto sample = [&](size_t i) {
        uint16_t v;
        // Bytes reach the full range by the factor 257 alone. Only 16-bit levels need widening,
        // and 16-bit image samples already use the full range.
        if (r.source_bits == 8)
            return static_cast<uint16_t>(static_cast<const uint8_t*>(r.source)[start + i] * 257);
        std::memcpy(&v, static_cast<const uint8_t*>(r.source) + 2 * (start + i), 2);
        return own ? v : widen(v);
    };
    // Gray becomes the black ink of a CMYK profile, with the other three inks at 0. Full light,
    // 65535, thus gives no black. One sample read makes four samples for the transform.
    if (route.grey_as_black) {
        for (size_t i = 0; i < n; ++i) {
            in[4 * i] = in[4 * i + 1] = in[4 * i + 2] = 0;
            in[4 * i + 3] = static_cast<uint16_t>(~sample(i));
        }
    } else {
        // Levels count light, whereas ink profiles count ink, so levels of inks are inverted.
        // Image samples already have the profile's direction.
        const uint16_t flip = route.inks_in && !own ? 0xFFFF : 0;
        for (size_t i = 0; i < n; ++i)
            in[i] = sample(i) ^ flip;
    }
    known_results::run(route, in, out, static_cast<size_t>(count));
    const uint16_t flip = route.inks_out && !own ? 0xFFFF : 0;
    const size_t results = static_cast<size_t>(count) * to, target = static_cast<size_t>(first) * to;
    for (size_t i = 0; i < results; ++i) {
        const auto v = static_cast<uint16_t>(out[i] ^ flip);
        if (r.output_bits == 8) {
            // This rounds v / 257 to the nearest byte without dividing: 128 gives 0, 129 gives 1
            // and 65535 gives 255.
            static_cast<uint8_t*>(r.output)[target + i] = static_cast<uint8_t>((v * 255U + 32895) >> 16);
        } else {
            const uint16_t level = own ? std::min<uint16_t>(v, level_full_light) : narrow(v);
            std::memcpy(static_cast<uint8_t*>(r.output) + 2 * (target + i), &level, 2);
        }
    }
}

void copy_samples(const cms_convert_request& r, size_t n) {
    if (r.source_bits == r.output_bits) {
        // Source and output may be the same buffer, which memmove allows.
        std::memmove(r.output, r.source, n * static_cast<size_t>(r.source_bits / 8));
    } else if (r.source_bits == 8) {
        const auto* from = static_cast<const uint8_t*>(r.source);
        // In place, a widened sample covers two bytes, so going forwards would overwrite bytes not
        // yet read. The opposite case below goes forwards, since byte i is written no later than
        // byte 2 * i is read.
        for (size_t i = n; i-- > 0;) {
            const auto v = static_cast<uint16_t>(from[i] * 257);
            std::memcpy(static_cast<uint8_t*>(r.output) + 2 * i, &v, 2);
        }
    } else {
        for (size_t i = 0; i < n; ++i) {
            uint16_t v;
            std::memcpy(&v, static_cast<const uint8_t*>(r.source) + 2 * i, 2);
            static_cast<uint8_t*>(r.output)[i] = static_cast<uint8_t>(v >> 8);
        }
    }
}

// Three components may be inks as well as light, so the number alone doesn't settle the direction;
// the profile's colour space signature does.
bool is_ink(uint32_t colour_space, int32_t family) {
    return family >= 4 || (colour_space & 0xFFFFFF00) == 0x434D5900 /* CMY */ ||
           colour_space == 0x33434C52 /* 3CLR */ || colour_space == 0x4D434833 /* MCH3 */;
}

} // namespace

rip_status cms_find_route(rip_context* ctx, cms_profile_table& table, const cms_convert_request& r, cms_route& route) {
    route = {};
    const int32_t family = r.source_family & cspace_ncomps;
    route.from = family;
    route.to = r.output_family;
    route.inks_in = family >= 4;
    route.inks_out = r.output_family >= 4;
    // These limits protect the fixed buffers of convert_chunk, so a route must come from here
    // before cms_run gets it.
    if (family < 1 || family > 4 || family == 2 || route.to < 1 || route.to > static_cast<int32_t>(most_channels))
        return rip_status::configurationerror;

    int32_t from = r.source_profile, to = r.output_profile;
    // With this parameter, gray to CMYK without profiles in the request skips the search below,
    // and no standard profile is put in.
    const bool grey_to_black =
        ctx->params.ignore_colour_correction_gray_to_cmyk && family == 1 && route.to == 4 && from <= 0 && to <= 0;
    if (table.valid && !grey_to_black) {
        // Each step applies only while no profile has been found: first the request's own, then
        // XYZ for CIE-based colours, the image profile, the family's input profile and, for gray
        // alone, the CMYK input profile by way of black.
        if (from <= 0 && r.source_family & cspace_cie)
            from = table.xyz;
        if (from <= 0 && r.flags & cms_prefers_image_profiles)
            from = table.image.get(family);
        if (from <= 0)
            from = table.input.get(family);
        if (from <= 0 && family == 1) {
            from = table.input.cmyk;
            route.grey_as_black = from > 0;
        }
        // The final output profile is taken only if its number of components fits. Otherwise the
        // profile set for the output family is used.
        if (to <= 0 && table.final_components() == route.to)
            to = table.output_final;
        if (to <= 0)
            to = table.output.get(route.to);
    }
    const cms_profile *source = table.profile(from), *destination = table.profile(to);
    route.output_profile = destination ? to : -1;
    const int32_t given = route.grey_as_black ? 4 : family;
    // A profile of another family can't be applied to these samples. Without a fitting pair, equal
    // families are copied and different ones converted plainly.
    if (!source || !destination || source->family != given || destination->family != route.to) {
        route.grey_as_black = false;
        route.kind = family == route.to ? cms_route::copy : cms_route::plain;
        return rip_status::ok;
    }
    // Equal profiles need no conversion, except for gray as black, where one component still has
    // to become four.
    if (source == destination && !route.grey_as_black) {
        route.kind = cms_route::copy;
        return rip_status::ok;
    }
    // From here on the profiles decide the direction of the samples, replacing the first guess by
    // number of components.
    route.inks_in = is_ink(source->colour_space, source->family);
    route.inks_out = is_ink(destination->colour_space, destination->family);
    const bool images = r.flags & cms_image_samples;
    cms_transform_key key;
    key.intent = intent_of(ctx, r.intent);
    key.black_point = table.black_point;
    // Small images use the transform for single colours, through 16-bit chunks and remembered
    // results. Gray images, and requests whose count isn't positive, don't count as small.
    const bool is_small = r.count > 0 && r.count <= few_pixels && family > 1;
    route.takes_bytes = images && r.source_bits == 8 && r.output_bits == 8 && !route.grey_as_black && !is_small;
    if (images && !is_small)
        key.samples = route.takes_bytes ? cms_samples::image8 : cms_samples::image16;
    const auto profile_of = [&table](int32_t index) -> const auto& {
        return table.entries[static_cast<size_t>(index) - 1].profile;
    };
    // A device link already contains the way to the destination, so it takes the place of both
    // profiles and the key gets no destination.
    const cms_profile_entry* const link = link_between(table, from, to);
    route.transform = link ? transform_of(table, link->profile, nullptr, key)
                           : transform_of(table, profile_of(from), profile_of(to), key);
    route.kind = cms_route::through_profiles;
    if (route.transform)
        return rip_status::ok;
    // A document's profile may open and still be of no use: its colours are then like any others of the family.
    if (const int32_t standard = table.input.get(family); standard > 0 && standard != from) {
        // The second call starts from the standard profile, so the test above fails if that has no
        // transform either, and the recursion ends after one step.
        cms_convert_request again = r;
        again.source_profile = standard;
        return cms_find_route(ctx, table, again, route);
    }
    ps_set_errorinfo(ctx, "lcms"_n, "cmsCreateTransform");
    return rip_status::rangecheck;
}

// The route must have been found for a request with the same families, bits and flags, because the
// sample sizes and directions are taken from both.
void cms_run(rip_context* ctx, const cms_route& route, const cms_convert_request& r) {
    if (route.kind == cms_route::copy) {
        copy_samples(r, static_cast<size_t>(r.count) * static_cast<size_t>(route.from));
        return;
    }
    // Bytes go to the transform in one call when the buffers differ. In place, the chunks below do
    // the work.
    if (route.kind == cms_route::through_profiles && route.takes_bytes && r.source != r.output) {
        route.transform->run(r.source, r.output, static_cast<size_t>(r.count));
        return;
    }
    // In place, pixels that grow are converted from the last to the first.
    const bool backwards = r.source == r.output && route.from * r.source_bits < route.to * r.output_bits;
    if (route.kind == cms_route::plain) {
        convert_plainly(ctx, route, r, backwards);
        return;
    }
    // The count is rounded up: 2500 pixels make 3 chunks, the last of 452. Backwards, chunk 2 goes
    // first. For RGB to CMYK in bytes, chunk 1 writes from byte 4096 on, while chunk 0 still has
    // its source below byte 3072.
    const int64_t chunks = (r.count + chunk_pixels - 1) / chunk_pixels;
    for (int64_t i = 0; i < chunks; ++i) {
        const int64_t first = (backwards ? chunks - 1 - i : i) * chunk_pixels;
        convert_chunk(route, r, first, std::min(chunk_pixels, r.count - first));
    }
}

// The request learns the chosen output profile and family only after success. On failure neither
// it nor the output buffer is changed here.
rip_status cms_convert(rip_context* ctx, cms_profile_table& table, cms_convert_request& request) {
    cms_route route;
    const rip_status status = cms_find_route(ctx, table, request, route);
    if (failed(status))
        return status;
    cms_run(ctx, route, request);
    request.output_profile = route.output_profile;
    request.chosen_output_family = route.to;
    return rip_status::ok;
}

} // namespace rip
