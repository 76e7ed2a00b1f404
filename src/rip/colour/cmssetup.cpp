// The profiles that a page device names: its ProfileSetup, BlendingProfileSetup and DeviceLinkProfileSetup.
#include "rip/colour/colourmanager.h"
#include "rip/graphics/gstate.h"
#include "rip/kernel/dict.h"

#include <algorithm>
#include <optional>

namespace rip {
namespace {

// Turns the profile strings among the page device's keys into a filled table for the colour
// manager in the device chain. The settings that `parse` collects point into a table local to
// cms_setup_from_request, so it must stay in place until cms_setup_profiles has filled those
// slots. Device links follow, and then the finished table moves into the manager in one step.
struct profile_key {
    std::string_view key;
    int32_t* slot;
    int32_t family; // 0: any
};

// Entries "Key=name", separated by semicolons. Those of `keys` are taken in the table's order.
bool parse(std::string_view text, const std::vector<profile_key>& keys, std::vector<cms_named_setting>& settings) {
    // A key that the text leaves out stays without a value and still yields a setting, with an
    // empty name. A key given twice keeps its last value.
    std::vector<std::optional<std::string>> values(keys.size());
    if (text.starts_with(';'))
        text.remove_prefix(1);
    for (;;) {
        // In "InputGrey=g;XYZ=x" the first round finds `end` 11 and `equals` 9, so the name is the
        // one character at 10. A missing '=' or an empty name fails the whole text, and so does a
        // semicolon at the end, because it leaves an empty entry behind it.
        const size_t end = std::min(text.find(';'), text.size()), equals = text.substr(0, end).find('=');
        if (equals == std::string_view::npos || equals + 1 == end)
            return false;
        const auto key = std::find_if(keys.begin(), keys.end(),
                                      [&](const profile_key& k) { return k.key == text.substr(0, equals); });
        if (key == keys.end())
            return false;
        values[static_cast<size_t>(key - keys.begin())] = text.substr(equals + 1, end - equals - 1);
        if (end == text.size())
            break;
        text.remove_prefix(end + 1);
    }
    for (size_t i = 0; i < keys.size(); ++i)
        settings.push_back({keys[i].slot, keys[i].family, values[i].value_or("")});
    return true;
}

void add_links(rip_context* ctx, cms_profile_table& table, std::string_view text) {
    while (!text.empty()) {
        const std::string_view entry = text.substr(0, text.find(';'));
        // The last entry has no semicolon after it, so the length is held to what is left.
        text.remove_prefix(std::min(entry.size() + 1, text.size()));
        // In "in,out=x" the comma is at 2 and the '=' at 6, which gives "in", "out" and "x". The
        // '=' is sought from the comma on, so the first text may contain one. Entries without both
        // signs are skipped, where `parse` would fail.
        const size_t comma = entry.find(','), equals = entry.find('=', comma == std::string_view::npos ? 0 : comma);
        if (comma != std::string_view::npos && equals != std::string_view::npos)
            cms_add_device_link(ctx, table, entry.substr(0, comma), entry.substr(comma + 1, equals - comma - 1),
                                std::string(entry.substr(equals + 1)));
    }
}

std::string_view text_of(const ps_dict* keys, ps_value name) {
    const ps_value value = ps_dict_get(keys, name);
    return ps_is_string(value) ? value.as<ps_string>()->text() : std::string_view();
}

} // namespace

rip_status cms_setup_from_request(rip_context* ctx, ps_dict* keys, int32_t& converts) {
    converts = -1;
    dev_node* node = ctx->gs->device_chain;
    while (node && !node->dev.is("@colourc"))
        node = node->next;
    if (!node)
        return rip_status::ok;
    colour_manager& manager = *static_cast<colour_manager*>(node->data);
    if (!keys || !ps_is_string(ps_dict_get(keys, "ProfileSetup"_n))) {
        converts = manager.table.final_components();
        return rip_status::ok;
    }

    // Each failure below returns with this bit off; it comes back once the new table is in place.
    node->dev.state &= ~uint32_t{dev_converts_colour};
    cms_profile_table table;
    std::vector<cms_named_setting> settings;
    const bool known =
        parse(text_of(keys, "ProfileSetup"_n),
              {{"InputGrey", &table.input.grey, 1},
               {"OutputGrey", &table.output.grey, 1},
               {"InputRGB", &table.input.rgb, 3},
               {"OutputRGB", &table.output.rgb, 3},
               {"InputCMYK", &table.input.cmyk, 4},
               {"OutputCMYK", &table.output.cmyk, 4},
               {"XYZ", &table.xyz, 3},
               {"OutputFinal", &table.output_final, 0},
               {"InputGreyImage", &table.image.grey, 1},
               {"InputRGBImage", &table.image.rgb, 3},
               {"InputCMYKImage", &table.image.cmyk, 4}},
              settings) &&
        (text_of(keys, "BlendingProfileSetup"_n).empty() ||
         parse(text_of(keys, "BlendingProfileSetup"_n),
               {{"Grey", &table.blend.grey, 1}, {"RGB", &table.blend.rgb, 3}, {"CMYK", &table.blend.cmyk, 4}},
               settings));
    if (!known)
        return rip_status::configurationerror;
    if (const rip_status status = cms_setup_profiles(ctx, table, settings); failed(status)) {
        manager.table = {};
        return status;
    }
    // Links look up their profiles by name, so the table must be loaded first. The text is a view
    // of a string that the dictionary holds, so its key is removed afterwards.
    add_links(ctx, table, text_of(keys, "DeviceLinkProfileSetup"_n));
    // The page device refuses every key that no device has taken out.
    for (const ps_value key : {"ProfileSetup"_n, "BlendingProfileSetup"_n, "DeviceLinkProfileSetup"_n})
        ps_dict_remove(ctx, keys, key);
    manager.table = std::move(table);
    manager.up_to_date = false;
    node->dev.state |= dev_converts_colour;
    converts = manager.table.final_components();
    return rip_status::ok;
}

} // namespace rip
