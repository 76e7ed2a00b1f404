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
    int32_t family;                           // channels: 1 grey, 3, 4 CMYK, 5 to 15
    uint64_t hash;
    std::vector<uint8_t> data;

    bool is_link() const;
    int32_t link_family() const; // channels of a device link's other side
};

// Null: these bytes are no profile.
std::shared_ptr<const cms_profile> cms_open_profile(std::span<const uint8_t> data);
// Profiles that the host named by their content: the same name is the same profile.
std::shared_ptr<const cms_profile> cms_named_profile(std::string_view name);
void cms_name_profile(std::string_view name, const std::shared_ptr<const cms_profile>& profile);

// How samples are given, and what they need. Inks count up, light counts up, as in the profiles.
enum class cms_samples : uint8_t {
    colour, // single colours of 16 bits: exact, and ready at once
    image8, // for many pixels: through a table
    image16,
};
enum class cms_black_point : uint8_t { by_profile, off, on };

class cms_transform {
public:
    cms_transform(void* handle) : transform(handle) {}
    ~cms_transform();
    cms_transform(const cms_transform&) = delete;
    cms_transform& operator=(const cms_transform&) = delete;
    void run(const void* from, void* to, size_t pixels) const; // by any number of threads

private:
    void* const transform;
};

struct cms_transform_key {
    std::shared_ptr<const cms_profile> source, destination; // destination: null for device links
    uint32_t intent = 1;                                    // ICC's numbers: 1 is relative colorimetric
    cms_black_point black_point = cms_black_point::by_profile;
    cms_samples samples = cms_samples::colour;

    bool operator==(const cms_transform_key&) const = default;
};
// Null: the profiles don't fit together, or are damaged.
std::shared_ptr<const cms_transform> cms_find_transform(const cms_transform_key& key);

} // namespace rip
