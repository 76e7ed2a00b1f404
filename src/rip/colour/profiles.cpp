/*
 * Opens ICC profiles, makes transforms between them and keeps both in one process-wide cache.
 * Callers give profile bytes to cms_open_profile, put the shared instances into a key, ask
 * cms_find_transform for a transform and pass pixels to its run(). On a miss, make() picks a
 * colour grid, a table of 256 colours for gray bytes, or a plain Little CMS transform. Making a
 * grid asks the cache in turn for the exact transform of the same profiles, so the cache's lock
 * must not be held while a transform is made. Keys compare profiles by pointer, which works
 * because equal cached bytes give the same instance.
 */
#include "rip/colour/profiles.h"

#include "platform/environment.h"
#include "platform/lcmsmemory.h"
#include "rip/colour/colourgrid.h"

#include <lcms2.h>
#include <lcms2_plugin.h>

#include <algorithm>
#include <array>
#include <charconv>
#include <cstdlib>
#include <cstring>
#include <functional>
#include <map>
#include <mutex>
#include <numeric>
#include <type_traits>
#include <utility>

namespace rip {
namespace {

// The count is read out of the signature itself where that contains a hexadecimal digit: "FCLR"
// starts with 'F', which gives 'F' - 'A' + 10 = 15, and "MCH6" ends with '6', which gives 6. All
// that is not gray, CMYK or one of these counts as three channels, as RGB, Lab and XYZ do.
int32_t channels_of(uint32_t colour_space) {
    const uint32_t digit = colour_space >> 24;
    if (colour_space == cmsSigGrayData)
        return 1;
    if (colour_space == cmsSigCmykData)
        return 4;
    if ((colour_space & 0xFFFFFF) == (cmsSig5colorData & 0xFFFFFF)) // "4CLR" to "FCLR"
        return static_cast<int32_t>(digit > '9' ? digit - 'A' + 10 : digit - '0');
    if ((colour_space & 0xFFFFFF00) == (cmsSigMCH4Data & 0xFFFFFF00)) { // "MCH4" to "MCHF"
        const uint32_t last = colour_space & 0xFF;
        return static_cast<int32_t>(last > '9' ? last - 'A' + 10 : last - '0');
    }
    return 3;
}

struct close_profile {
    void operator()(void* profile) const { cmsCloseProfile(profile); }
};
using lcms_handle = std::unique_ptr<void, close_profile>;

// The library takes the perceptual table for each intent that has none. Some profiles only have another one.
void supply_perceptual_table(void* profile, cmsTagSignature perceptual, cmsTagSignature colorimetric,
                             cmsTagSignature saturation) {
    // The colorimetric table is preferred, and the saturation table serves only where that is
    // missing. A profile with nothing but AToB2 thus gets an AToB0 that leads to the same data.
    // Profiles with a matrix are left as they are, since the library can use them without a table.
    const cmsTagSignature other = cmsIsTag(profile, colorimetric) ? colorimetric : saturation;
    if (cmsIsTag(profile, other) && !cmsIsTag(profile, perceptual) && !cmsIsMatrixShaper(profile))
        cmsLinkTag(profile, perceptual, other);
}

// Each transform is made from profiles of its own, so that no lock is needed for that.
lcms_handle open(const cms_profile& profile, cms_black_point black_point) {
    // A null handle passes through the steps below untouched and is returned, so callers must test
    // for it.
    lcms_handle handle(cmsOpenProfileFromMem(profile.data.data(), static_cast<cmsUInt32Number>(profile.data.size())));
    if (handle) {
        supply_perceptual_table(handle.get(), cmsSigAToB0Tag, cmsSigAToB1Tag, cmsSigAToB2Tag);
        supply_perceptual_table(handle.get(), cmsSigBToA0Tag, cmsSigBToA1Tag, cmsSigBToA2Tag);
    }
    // The library compensates black points of version 4 profiles for some intents, whatever it is told.
    if (handle && black_point == cms_black_point::off && cmsGetEncodedICCversion(handle.get()) >= 0x4000000)
        cmsSetEncodedICCversion(handle.get(), 0x2400000);
    return handle;
}

// The value that each channel has at the light end. Inks are lightest at 0, so this holds for CMY
// and for four or more channels. Gray and RGB are lightest at 0xFFFF.
uint16_t lightest_sample(const cms_profile& profile) {
    return profile.family > 3 || profile.colour_space == cmsSigCmyData ? 0 : 0xFFFF;
}

// Differs from the given key in the kind of samples alone. make() calls this only for image keys,
// so the nested search always meets another cache entry and never waits for the one being made.
std::shared_ptr<const cms_transform> exact_transform(cms_transform_key key) {
    key.samples = cms_samples::colour;
    return cms_find_transform(key);
}

// Is the lightest value of the source's family far from white, as in a space of brightness and two colour differences?
bool has_coloured_end(const cms_transform_key& key) {
    // In Lab the largest value in all channels is a strong colour and not white, so the test would
    // mean nothing there.
    if (key.source->colour_space == cmsSigLabData || key.destination->colour_space == cmsSigLabData)
        return false;
    const std::shared_ptr<const cms_transform> transform = exact_transform(key);
    if (!transform)
        return false;
    // Converts one colour whose channels are all at the light end, and compares each resulting
    // channel with the destination's white. From RGB to CMYK, white is 0, and a result with every
    // ink at 4096 or less still counts as white. One channel beyond that is enough to return true.
    std::array<uint16_t, cmsMAXCHANNELS> end, result{};
    end.fill(lightest_sample(*key.source));
    transform->run(end.data(), result.data(), 1);
    constexpr int far = 0x1000;
    const int white = lightest_sample(*key.destination);
    return std::any_of(result.begin(), result.begin() + key.destination->family,
                       [white](uint16_t value) { return std::abs(value - white) > far; });
}

// Profiles of curves and a matrix alone need no table.
bool is_formula(void* profile, cmsTagSignature table) {
    // The table decides where both exist: a profile that has a matrix and also the given table
    // doesn't count as a formula.
    return cmsIsMatrixShaper(profile) && !cmsIsTag(profile, table);
}

// Between two formulas the library converts bytes well and quickly. Other images of few channels go through a grid.
bool takes_grid(const cms_transform_key& key, void* source, void* destination) {
    // A device link has no destination, and single colours must stay exact, so neither takes a
    // grid. The test for a destination comes first because the later ones read its family.
    if (!destination || key.samples == cms_samples::colour || key.source->colour_space == cmsSigXYZData ||
        !colour_grid::fits(key.source->family, key.destination->family))
        return false;
    // 16-bit images that get this far always take the grid. Those of bytes do so unless both sides
    // are formulas, so bytes between two matrix RGB profiles stay with the library.
    return key.samples == cms_samples::image16 || !is_formula(source, cmsSigAToB0Tag) ||
           !is_formula(destination, cmsSigBToA0Tag);
}

template<auto free> struct lcms_free {
    void operator()(auto* object) const { free(object); }
};
using lcms_curve = std::unique_ptr<cmsToneCurve, lcms_free<cmsFreeToneCurve>>;
using lcms_pipeline = std::unique_ptr<cmsPipeline, lcms_free<cmsPipelineFree>>;

// Returns null unless the curve has samples that rise from one to the next.
lcms_curve inverse_of(const cmsToneCurve* curve) {
    constexpr size_t count = 4096; // as many samples as the library's own inverses have
    // Type 0 is a curve given by samples. Parametric curves are left to the library, which can
    // invert their formulas.
    if (!curve || cmsGetToneCurveParametricType(curve) != 0)
        return nullptr;
    const std::span samples(cmsGetToneCurveEstimatedTable(curve), cmsGetToneCurveEstimatedTableEntries(curve));
    // Equal neighbours would make the division below one by zero, and falling ones would break its
    // single pass through the samples.
    if (samples.size() < 2 || std::ranges::adjacent_find(samples, std::greater_equal()) != samples.end())
        return nullptr;
    std::array<uint16_t, count> inverse;
    // The levels rise with i, so next never has to go back, and both tables are passed through
    // once. It starts at 1 and stops at the last sample, so samples[next - 1] and samples[next]
    // always exist.
    size_t next = 1;
    for (size_t i = 0; i < count; ++i) {
        const double level = static_cast<double>(i) * 65535 / (count - 1);
        while (next + 1 < samples.size() && samples[next] < level)
            ++next;
        // Finds where the level lies between two samples, as a fraction of the whole curve. With
        // samples 0, 13107 and 65535, i = 1638 gives level 26214. That is a quarter of the way
        // from the second sample to the third, so place is (1 + 0.25) / 2 = 0.625 and the entry
        // becomes 40959.
        const double before = samples[next - 1], fraction = (level - before) / (samples[next] - before);
        const double place = (static_cast<double>(next - 1) + fraction) / static_cast<double>(samples.size() - 1);
        // Levels below the first sample give a negative place and those above the last one more
        // than 1. Clamping sends them to the ends of the curve.
        inverse[i] = static_cast<uint16_t>(std::clamp(place, 0.0, 1.0) * 65535 + 0.5);
    }
    return lcms_curve(cmsBuildTabulatedToneCurve16(nullptr, count, inverse.data()));
}

// To invert a sampled curve, the library searches all its samples for each one of the inverse, and does so for each
// channel of each transform: that takes longer than drawing a small page. Where an RGB profile has such curves and a
// matrix, this adds the way from XYZ that the library would make of them.
void supply_way_from_xyz(void* profile, cms_black_point black_point) {
    // Only profiles without a BToA0 table come further, so a table that the profile brings along
    // is never replaced.
    if (!is_formula(profile, cmsSigBToA0Tag) || cmsGetColorSpace(profile) != cmsSigRgbData ||
        cmsGetPCS(profile) != cmsSigXYZData)
        return;
    constexpr std::array light{cmsSigRedColorantTag, cmsSigGreenColorantTag, cmsSigBlueColorantTag};
    constexpr std::array curves{cmsSigRedTRCTag, cmsSigGreenTRCTag, cmsSigBlueTRCTag};
    cmsMAT3 to_xyz, from_xyz;
    std::array<lcms_curve, 3> inverse;
    // Each colorant becomes a column of the matrix from linear RGB to XYZ. If one colorant is
    // missing or one curve can't be inverted here, the profile stays as it was and the library
    // inverts all three curves itself.
    for (size_t i = 0; i < 3; ++i) {
        const auto* xyz = static_cast<const cmsCIEXYZ*>(cmsReadTag(profile, light[i]));
        inverse[i] = inverse_of(static_cast<const cmsToneCurve*>(cmsReadTag(profile, curves[i])));
        if (!xyz || !inverse[i])
            return;
        to_xyz.v[0].n[i] = xyz->X;
        to_xyz.v[1].n[i] = xyz->Y;
        to_xyz.v[2].n[i] = xyz->Z;
    }
    // Colorants that depend on each other, such as two equal ones, have no inverse matrix.
    if (!_cmsMAT3inverse(&to_xyz, &from_xyz))
        return;
    // In the pipeline 1.0 stands for the sample 65535, but the matrix expects real XYZ values. An
    // XYZ of 1 is stored as 32768, arrives as 32768 / 65535 and becomes 1 again when multiplied by
    // this factor, which equals 65535 / 32768.
    constexpr double highest_xyz = 1 + 32767.0 / 32768; // what 65535 stands for
    for (cmsVEC3& row : from_xyz.v)
        for (double& factor : row.n)
            factor *= highest_xyz;
    // The matrix must come before the curves: it turns XYZ into linear light, which the inverse
    // curves then turn into device values. The library copies the curves into the stage and the
    // pipeline into the tag, so the pointers here still free what they own.
    const lcms_pipeline way(cmsPipelineAlloc(nullptr, 3, 3));
    cmsToneCurve* const channels[]{inverse[0].get(), inverse[1].get(), inverse[2].get()};
    if (way &&
        cmsPipelineInsertStage(way.get(), cmsAT_END, cmsStageAllocMatrix(nullptr, 3, 3, from_xyz.v[0].n, nullptr)) &&
        cmsPipelineInsertStage(way.get(), cmsAT_END, cmsStageAllocToneCurves(nullptr, 3, channels)))
        cmsWriteTag(profile, cmsSigBToA0Tag, way.get());
    // Where a profile has a table, the library searches it for the perceptual black point. With version 4 it keeps to
    // the matrix all the same, and compensates black points as is wanted here.
    if (black_point == cms_black_point::on)
        cmsSetEncodedICCversion(profile, std::max<uint32_t>(cmsGetEncodedICCversion(profile), 0x4000000));
}

std::shared_ptr<const cms_transform> make_grid(const cms_transform_key& key) {
    // This exact transform comes from the cache and takes up an entry there. has_coloured_end()
    // below finds the same entry again, so it is made only once.
    std::shared_ptr<const cms_transform> exact = exact_transform(key);
    if (!exact)
        return nullptr;
    // White that is not quite clean would get scattered dots of ink.
    const bool keeps_white = key.intent != INTENT_ABSOLUTE_COLORIMETRIC && key.source->colour_space != cmsSigLabData &&
                             key.destination->colour_space != cmsSigLabData && !has_coloured_end(key);
    const int32_t inputs = key.source->family;
    // The function shares ownership of the exact transform, so the cache may drop its entry while
    // the grid is being built.
    const auto convert = [exact = std::move(exact), keeps_white, inputs, lightest = lightest_sample(*key.source),
                          white = lightest_sample(*key.destination)](const colour_grid::samples& from) {
        colour_grid::samples to{};
        // Only the first samples, as many as the source has channels, count here. White in gives
        // pure white out, whatever the exact transform would say: for CMYK that is 0 in every ink.
        if (keeps_white && std::all_of(from.begin(), from.begin() + inputs, [=](uint16_t v) { return v == lightest; }))
            to.fill(white);
        else
            exact->run(from.data(), to.data(), 1);
        return to;
    };
    return std::make_shared<cms_transform>(std::make_unique<colour_grid>(inputs, key.destination->family, convert),
                                           key.samples);
}

std::shared_ptr<const cms_transform> make(const cms_transform_key& key) {
    const platform::lcms_memory_watch memory;
    const lcms_handle source = open(*key.source, key.black_point);
    const lcms_handle destination = key.destination ? open(*key.destination, key.black_point) : nullptr;
    // A refusal of memory has to be told apart from a damaged profile, because null is kept in the
    // cache as the lasting answer for this key.
    if (!source || (key.destination && !destination)) {
        memory.throw_if_refused();
        return nullptr;
    }
    // This must be decided before supply_way_from_xyz() runs. That adds a BToA0 table, after which
    // the destination would no longer count as a formula and images of bytes would needlessly take
    // the grid.
    if (takes_grid(key, source.get(), destination.get()))
        return make_grid(key);
    if (destination)
        supply_way_from_xyz(destination.get(), key.black_point);
    uint32_t flags = key.black_point == cms_black_point::on ? cmsFLAGS_BLACKPOINTCOMPENSATION : 0;
    const int32_t inputs = key.source->family;
    // Gray bytes can only be 256 different colours, so these are computed exactly once and looked
    // up afterwards.
    const bool is_tabulated = inputs == 1 && key.samples == cms_samples::image8;
    const bool is_exact = key.samples == cms_samples::colour || is_tabulated;
    // Without optimization the library computes each pixel through the whole pipeline. With it,
    // four channels get a table of 17 points each, which is 83521 nodes, and five get 13 points,
    // which is 371293. That grows too fast for six or more channels, so they have no table.
    if (is_exact)
        flags |= cmsFLAGS_NOOPTIMIZE | cmsFLAGS_NOCACHE;
    else if (key.source->colour_space == cmsSigXYZData || inputs >= 6)
        flags |= cmsFLAGS_NOOPTIMIZE;
    else if (inputs >= 4)
        flags |= cmsFLAGS_GRIDPOINTS(inputs == 5 ? 13 : 17);
    // The library's tables make that value white all the same, and its neighbours paler.
    if (!(flags & cmsFLAGS_NOOPTIMIZE) && destination && has_coloured_end(key))
        flags |= cmsFLAGS_NOWHITEONWHITEFIXUP;
    // A tabulated transform first runs on 16-bit levels within tabulate_bytes(), so its formats
    // have two bytes although its callers will pass one.
    const uint32_t bytes = key.samples == cms_samples::image8 && !is_tabulated ? 1 : 2;
    const uint32_t from = cmsFormatterForColorspaceOfProfile(source.get(), bytes, false);
    // For a device link, the connection space in the header is the space it leads to, so the
    // output format comes from the source profile.
    const uint32_t to = destination ? cmsFormatterForColorspaceOfProfile(destination.get(), bytes, false)
                                    : cmsFormatterForPCSOfProfile(source.get(), bytes, false);
    void* handle = cmsCreateTransform(source.get(), from, destination.get(), to, key.intent, flags);
    // The library then writes three 16-bit samples per pixel, which is the layout that the last
    // part of cms_transform::run() relies on.
    const bool makes_neutral = is_exact && inputs == 1 && destination && key.destination->colour_space == cmsSigRgbData;
    const auto transform = handle ? std::make_shared<cms_transform>(handle, makes_neutral) : nullptr;
    if (transform && is_tabulated)
        transform->tabulate_bytes(
            static_cast<size_t>(destination ? key.destination->family : key.source->link_family()));
    memory.throw_if_refused();
    return transform;
}

// Those least recently used go first.
template<class Entry> void drop_oldest(std::vector<Entry>& entries, size_t limit) {
    // Entries are added one at a time, so removing one is enough to keep the limit. As the limit
    // is at least 1, the entry just added at the end stays.
    if (entries.size() > limit)
        entries.erase(entries.begin());
}
template<class Entry> Entry& use_last(std::vector<Entry>& entries, typename std::vector<Entry>::iterator found) {
    // Moves the found entry to the end and keeps the order of the others: A B C D with B found
    // becomes A C D B. The reference is good only while the caller holds the lock and leaves the
    // list alone.
    std::rotate(found, found + 1, entries.end());
    return entries.back();
}

struct made_transform {
    std::once_flag made;
    std::shared_ptr<const cms_transform> transform;
};

size_t limit_from_environment(const char* variable) {
    constexpr size_t usual = 50;
    const std::string text = platform::environment(variable).value_or("");
    int32_t limit = 0;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), limit);
    // The whole text must be one positive number. "200" gives 200, while "200MB", "0", "-5", a
    // number too large for int32_t and a missing variable all give 50.
    return error == std::errc() && end == text.data() + text.size() && limit > 0 ? static_cast<size_t>(limit) : usual;
}

// Keeps the entries used last whose profiles fit into the limit together.
template<class List, class Size> void drop_oldest_bytes(List& list, size_t limit, Size&& size_of) {
    // An entry that exceeds the limit on its own is dropped at once. Otherwise it would push out
    // all others and still not fit. The list must not be empty here.
    if (size_of(list.back()) > limit) {
        list.pop_back();
        return;
    }
    size_t bytes = 0;
    // Adds up sizes from the newest entry backwards. With a limit of 50 and sizes 10, 30, 15, 20
    // from old to new, the sum is 20, 35, then 65, so the 30 is the first beyond. base() points
    // just after it, and both the 30 and the older 10 go.
    const auto beyond = std::find_if(list.rbegin(), list.rend(), [&](const auto& entry) {
        bytes += size_of(entry);
        return bytes > limit;
    });
    list.erase(list.begin(), beyond.base());
}

struct shared_cache {
    const size_t profile_bytes_limit = limit_from_environment("D_PROFILE_CACHE_SIZE_MB") << 20;
    const size_t transform_limit = limit_from_environment("D_TRANSFORM_CACHE_COUNT");

    std::mutex lock; // guards what follows, not the making of transforms
    // All three lists run from the entry used longest ago to the one used last. Dropping an entry
    // only gives up the cache's share of it, and whoever still holds the pointer can go on using
    // it.
    std::vector<std::shared_ptr<const cms_profile>> profiles;
    std::vector<std::pair<std::string, std::shared_ptr<const cms_profile>>> names;
    std::vector<std::pair<cms_transform_key, std::shared_ptr<made_transform>>> transforms;
};

shared_cache& cache() {
    static auto* const all = new shared_cache; // outlives the threads that use it
    return *all;
}

} // namespace

bool cms_profile::is_link() const { return device_class == cmsSigLinkClass; }
bool cms_profile::is_device() const {
    return colour_space == cmsSigGrayData || colour_space == cmsSigRgbData || colour_space == cmsSigCmykData;
}
int32_t cms_profile::link_family() const { return channels_of(pcs); }

std::shared_ptr<const cms_profile> cms_open_profile(std::span<const uint8_t> data) {
    const uint64_t hash = std::hash<std::string_view>()({reinterpret_cast<const char*>(data.data()), data.size()});
    shared_cache& shared = cache();
    const std::lock_guard guard(shared.lock);
    // The hash rules out most profiles cheaply, but only equal bytes count as a match.
    const auto known = std::find_if(shared.profiles.begin(), shared.profiles.end(), [&](const auto& p) {
        return p->hash == hash && std::equal(data.begin(), data.end(), p->data.begin(), p->data.end());
    });
    if (known != shared.profiles.end())
        return use_last(shared.profiles, known);
    const platform::lcms_memory_watch memory;
    // The lock stays held while the profile is read, so two threads with the same bytes can't add
    // it twice. This handle only serves to read the header, and open() makes new ones from the
    // stored bytes.
    const lcms_handle handle(cmsOpenProfileFromMem(data.data(), static_cast<cmsUInt32Number>(data.size())));
    memory.throw_if_refused();
    if (!handle)
        return nullptr;
    auto profile = std::make_shared<cms_profile>();
    profile->device_class = cmsGetDeviceClass(handle.get());
    profile->colour_space = cmsGetColorSpace(handle.get());
    profile->pcs = cmsGetPCS(handle.get());
    profile->family = channels_of(profile->colour_space);
    profile->hash = hash;
    profile->data.assign(data.begin(), data.end());
    shared.profiles.push_back(profile);
    drop_oldest_bytes(shared.profiles, shared.profile_bytes_limit, [](const auto& p) { return p->data.size(); });
    return profile;
}

std::span<const uint8_t> cms_srgb_data() {
    static const std::vector<uint8_t> data = [] {
        const platform::lcms_memory_watch memory;
        const lcms_handle profile(cmsCreate_sRGBProfile());
        memory.throw_if_refused();
        cmsUInt32Number size = 0;
        // The first call only finds the size, and the second one writes the bytes.
        cmsSaveProfileToMem(profile.get(), nullptr, &size);
        std::vector<uint8_t> bytes(size);
        cmsSaveProfileToMem(profile.get(), bytes.data(), &size);
        memory.throw_if_refused();
        return bytes;
    }();
    return data;
}

std::shared_ptr<const cms_profile> cms_named_profile(std::string_view name) {
    shared_cache& shared = cache();
    const std::lock_guard guard(shared.lock);
    // A profile found by name also counts as used, but only in this list, not in the list of
    // profiles by content.
    const auto known = std::find_if(shared.names.begin(), shared.names.end(),
                                    [name](const auto& entry) { return entry.first == name; });
    return known == shared.names.end() ? nullptr : use_last(shared.names, known).second;
}

void cms_name_profile(std::string_view name, const std::shared_ptr<const cms_profile>& profile) {
    shared_cache& shared = cache();
    const std::lock_guard guard(shared.lock);
    shared.names.emplace_back(name, profile);
    // Names have the same limit in bytes as the profiles but are counted separately. A name may
    // stand for null, which takes up nothing.
    drop_oldest_bytes(shared.names, shared.profile_bytes_limit,
                      [](const auto& entry) { return entry.second ? entry.second->data.size() : 0; });
}

cms_transform::cms_transform(void* handle, bool makes_neutral) : transform(handle), is_neutral(makes_neutral) {}
cms_transform::cms_transform(std::unique_ptr<const colour_grid> through, cms_samples samples)
    : grid(std::move(through)), takes_bytes(samples == cms_samples::image8) {}
cms_transform::~cms_transform() {
    if (transform)
        cmsDeleteTransform(transform);
}

void cms_transform::tabulate_bytes(size_t channels) {
    std::array<uint8_t, 256> bytes;
    std::iota(bytes.begin(), bytes.end(), uint8_t{0});
    std::array<uint16_t, 256> levels;
    // Multiplying by 257 spreads bytes over the full range, so that 255 becomes 65535.
    std::ranges::transform(bytes, levels.begin(), [](uint8_t byte) { return static_cast<uint16_t>(byte * 257); });
    std::vector<uint16_t> exact(levels.size() * channels);
    // This has to come before colour_of_byte is filled, since run() would otherwise look up the
    // table that is being made here.
    run(levels.data(), exact.data(), levels.size());
    std::vector<uint8_t> colours(exact.size());
    // Rounds to the nearest byte: 128 gives 0, 129 gives 1 and 65535 gives 255.
    std::ranges::transform(exact, colours.begin(), [](uint16_t v) { return static_cast<uint8_t>((v + 128) / 257); });
    const auto is_neutral_colour = [&colours](size_t i) {
        return colours[3 * i] == colours[3 * i + 1] && colours[3 * i] == colours[3 * i + 2];
    };
    // One coloured entry among the 256 is enough to leave grays empty.
    if (channels == 3 && std::ranges::all_of(bytes, is_neutral_colour))
        for (const size_t i : bytes)
            grays.push_back(colours[3 * i]);
    colour_of_byte = std::move(colours);
    result_bytes = channels;
}

void cms_transform::run(const void* from, void* to, size_t pixels) const {
    if (grid) {
        if (takes_bytes)
            grid->run(static_cast<const uint8_t*>(from), static_cast<uint8_t*>(to), pixels);
        else
            grid->run(static_cast<const uint16_t*>(from), static_cast<uint16_t*>(to), pixels);
        return;
    }
    if (!colour_of_byte.empty()) {
        const auto* in = static_cast<const uint8_t*>(from);
        auto* out = static_cast<uint8_t*>(to);
        // Copies the colour that starts at the byte times its size: byte 200 with three channels
        // starts at 600. Passing the usual size of three as a constant lets the compiler copy
        // without a length known only at run time.
        const auto look_up = [&](auto bytes) {
            for (size_t i = 0; i < pixels; ++i)
                std::memcpy(out + i * bytes, colour_of_byte.data() + in[i] * bytes, bytes);
        };
        if (result_bytes == 3)
            look_up(std::integral_constant<size_t, 3>());
        else
            look_up(result_bytes);
        return;
    }
    cmsDoTransform(transform, from, to, static_cast<cmsUInt32Number>(pixels));
    if (!is_neutral)
        return;
    // The smallest difference can tip the bytes that the samples become.
    constexpr int rounding = 4;
    auto* sample = static_cast<uint16_t*>(to);
    for (size_t i = 0; i < pixels; ++i, sample += 3) {
        // Samples 30000, 30002 and 30003 differ by 3 and all become 30002, the green one. With
        // 30005 as the last, the difference is 5 and the colour stays as it is.
        const auto [low, high] = std::minmax({sample[0], sample[1], sample[2]});
        if (high - low <= rounding)
            sample[0] = sample[2] = sample[1];
    }
}

std::shared_ptr<const cms_transform> cms_find_transform(const cms_transform_key& key) {
    shared_cache& shared = cache();
    std::shared_ptr<made_transform> entry;
    {
        // The lock covers only the search. make() may come back to this function for the exact
        // transform, and would wait forever if the lock were still held.
        const std::lock_guard guard(shared.lock);
        const auto known = std::find_if(shared.transforms.begin(), shared.transforms.end(),
                                        [&key](const auto& t) { return t.first == key; });
        if (known != shared.transforms.end()) {
            entry = use_last(shared.transforms, known).second;
        } else {
            entry = std::make_shared<made_transform>();
            shared.transforms.emplace_back(key, entry);
            drop_oldest(shared.transforms, shared.transform_limit);
        }
    }
    // Other threads that want this entry wait here, while those with other keys go on. The local
    // pointer keeps the entry alive even if the cache drops it meanwhile. A null result is kept,
    // but after an exception the next caller tries again.
    std::call_once(entry->made, [&] { entry->transform = make(key); });
    return entry->transform;
}

} // namespace rip
