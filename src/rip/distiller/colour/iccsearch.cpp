// Finding a profile by its description. What can't be read is passed over.
#include "rip/distiller/colour/icc.h"

#include "platform/file.h"
#include "platform/paths.h"
#include "rip/colour/profiles.h"
#include "rip/distiller/colour/functions.h"
#include "rip/fonts/encodings.h"
#include "rip/kernel/file.h"
#include "rip/kernel/filesystem.h"

#include <algorithm>

namespace rip {
namespace {

// The part of the bytes that is there.
std::string_view part_of(std::string_view bytes, size_t offset, size_t length = std::string_view::npos) {
    // substr throws when the offset lies past the end, so the offset is held to the size; substr
    // cuts the length itself. Offsets read from a damaged profile thus give an empty part.
    return bytes.substr(std::min(offset, bytes.size()), length);
}

// The highest byte comes first: 00 00 01 0C gives 268. Bytes past the end are left out, so a
// number that isn't there at all is 0.
size_t number_at(std::string_view bytes, size_t offset, size_t length = 4) {
    size_t value = 0;
    for (const char byte : part_of(bytes, offset, length))
        value = value << 8 | static_cast<uint8_t>(byte);
    return value;
}

// Characters of one or two bytes, without a final zero.
std::u16string text_of(std::string_view bytes, size_t unit) {
    std::u16string text;
    // An odd last byte of two-byte text is dropped.
    for (size_t at = 0; at + unit <= bytes.size(); at += unit)
        text += static_cast<char16_t>(number_at(bytes, at, unit));
    if (text.ends_with(u'\0'))
        text.pop_back();
    return text;
}

std::u16string from_mac_roman(rip_context* ctx, std::u16string text) {
    // Codes up to 127 stay as they are. Without the encoding the text is returned unchanged.
    if (const encoding* names = encoding_named(ctx, "MacRomanEncoding"_n))
        for (char16_t& c : text)
            if (c > 127)
                c = static_cast<char16_t>(unicode_of_glyph(ctx, (*names)[c]));
    return text;
}

bool tag_says(rip_context* ctx, std::string_view tag, std::u16string_view wanted) {
    if (tag.starts_with("mluc")) {
        // Records of 12 bytes begin at 16, with the text's length at 4 and its offset, from the
        // start of the tag, at 8. The text in any language may match. The test against the size
        // ends the loop when the count is too large.
        for (size_t at = 16, left = number_at(tag, 8); left > 0 && at < tag.size(); at += 12, --left)
            if (text_of(part_of(tag, number_at(tag, at + 8), number_at(tag, at + 4)), 2) == wanted)
                return true;
        return false;
    }
    // Three forms of the text follow each other, each placed by the length of the one before. With
    // 5 ASCII bytes the Unicode part begins at 17; if that counts 3 characters, or 6 bytes, the
    // script part begins at 17 + 8 + 6 = 31.
    const size_t ascii_bytes = number_at(tag, 8);
    const std::string_view unicode = part_of(tag, 12 + ascii_bytes);
    const size_t unicode_bytes = 2 * number_at(unicode, 4);
    const std::string_view script = part_of(unicode, 8 + unicode_bytes);
    return tag.starts_with("desc") &&
           (text_of(part_of(tag, 12, ascii_bytes), 1) == wanted ||
            text_of(part_of(unicode, 8, unicode_bytes), 2) == wanted ||
            (number_at(script, 0, 2) == 0 &&
             from_mac_roman(ctx, text_of(part_of(script, 3, number_at(script, 2, 1)), 1)) == wanted));
}

struct profile_search {
    rip_context* ctx;
    std::u16string_view description;
    size_t components;

    bool matches(std::string_view profile) const {
        // Empty or short data fails here, since the missing parts compare as empty.
        if (part_of(profile, 36, 4) != "acsp" || part_of(profile, 16, 4) != dist_icc_space_signature(components))
            return false;
        // The tag table has its count at 128 and then entries of 12 bytes: signature, offset,
        // size. The first "desc" entry decides, and the profile is opened only if its text
        // matches.
        for (size_t at = 132, left = number_at(profile, 128); left > 0 && at < profile.size(); at += 12, --left)
            if (part_of(profile, at, 4) == "desc")
                return tag_says(ctx, part_of(profile, number_at(profile, at + 4), number_at(profile, at + 8)),
                                description) &&
                       cms_open_profile({reinterpret_cast<const uint8_t*>(profile.data()), profile.size()});
        return false;
    }

    std::string on_device(const std::string& device, const std::string& directory) const {
        fs_volume* volume = fs_device_find(ctx, device);
        std::vector<fs_entry> entries;
        // A missing device or folder counts as no match, so the search goes on to the next place.
        if (!volume || failed(volume->list(ctx, directory, entries)))
            return {};
        for (const fs_entry& entry : entries) {
            const ps_holder file(ctx, ps_file_open(ctx, device + directory + entry.name, mode_read));
            if (std::string bytes; dist_copy_data_source(ctx, file.get(), bytes) == rip_status::ok && matches(bytes))
                return bytes;
        }
        return {};
    }

    std::string in_system() const {
        constexpr int64_t largest_profile = 1 << 26;
        for (const std::string& folder : platform::profile_folders())
            for (const std::string& path : platform::find_files(folder))
                if (const std::vector<uint8_t> bytes = platform::read_file(path, largest_profile);
                    matches({reinterpret_cast<const char*>(bytes.data()), bytes.size()}))
                    return {bytes.begin(), bytes.end()};
        return {};
    }
};

} // namespace

std::string dist_icc_find_profile(rip_context* ctx, std::u16string_view description, size_t components) {
    const profile_search search{ctx, description, components};
    std::string profile = search.on_device("%profiles%", "");
    if (profile.empty())
        profile = search.on_device("%ram%", "icc_profiles/");
    // An empty string can only mean that nothing was found, as a match needs its header.
    return profile.empty() ? search.in_system() : profile;
}

} // namespace rip
