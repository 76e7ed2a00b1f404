// ICC profiles and the transforms between them, over Little CMS. Neither changes once it is made: every instance in the
// process shares them, and a transform that several threads ask for at once is made by one of them.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace rip {

class cms_profile {
public:
    uint32_t device_class, colour_space, pcs; // ICC signatures
    int32_t family;                           // the number of channels, 1 to 15
    uint64_t hash;
    std::vector<uint8_t> data;

    bool is_link() const;
    bool is_device() const;      // Its colours are gray, RGB or CMYK.
    int32_t link_family() const; // the number of channels that a device link leads to
};

// Returns null when the bytes are no profile.
std::shared_ptr<const cms_profile> cms_open_profile(std::span<const uint8_t> data);
std::span<const uint8_t> cms_srgb_data(); // a profile for sRGB
// The host names its profiles by their content, so one name always means one profile. Unknown names give null.
std::shared_ptr<const cms_profile> cms_named_profile(std::string_view name);
void cms_name_profile(std::string_view name, const std::shared_ptr<const cms_profile>& profile);

// A transform is made for one kind of samples. All kinds have the polarity of their profile: larger values mean more
// ink in CMYK, and more light in RGB.
enum class cms_samples : uint8_t {
    colour, // Single 16-bit colours are converted exactly, with no table to be built first.
    image8, // The many pixels of images go through a precomputed table.
    image16,
};
enum class cms_black_point : uint8_t { by_profile, off, on };

class cms_transform {
public:
    // The colours that an exact transform from gray to RGB gives are made neutral, where they are so but for rounding.
    cms_transform(void* handle, bool makes_neutral) : transform(handle), is_neutral(makes_neutral) {}
    // Prepares the 256 colours that pixels of one byte can become, each of which then has this many bytes. Until then
    // the transform is one for single colours.
    void tabulate_bytes(size_t channels);
    ~cms_transform();
    cms_transform(const cms_transform&) = delete;
    cms_transform& operator=(const cms_transform&) = delete;
    void run(const void* from, void* to, size_t pixels) const; // Many threads may call it at once.
    // The light that each byte of gray becomes in an RGB space, where it is the same in all three channels. Otherwise
    // this is empty.
    std::span<const uint8_t> neutral_bytes() const { return grays; }

private:
    void* const transform;
    const bool is_neutral;
    std::vector<uint8_t> grays;
    std::vector<uint8_t> colour_of_byte; // This is empty unless pixels are tabulated.
    size_t result_bytes = 0;
};

struct cms_transform_key {
    std::shared_ptr<const cms_profile> source, destination; // A device link has no destination.
    uint32_t intent = 1;                                    // In ICC's numbers, 1 is relative colorimetric.
    cms_black_point black_point = cms_black_point::by_profile;
    cms_samples samples = cms_samples::colour;

    bool operator==(const cms_transform_key&) const = default;
};
// Returns null when the profiles are damaged or don't fit together.
std::shared_ptr<const cms_transform> cms_find_transform(const cms_transform_key& key);

} // namespace rip
