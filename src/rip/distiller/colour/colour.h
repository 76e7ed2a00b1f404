// Colours in content streams.
#pragma once

#include "rip/distiller/writer/value.h"

namespace rip {

struct dist_area;
struct dist_content;
struct dist_space;
struct dist_state;

enum class dist_side : uint8_t { fill, stroke };

// PDF has no colour space with more components than these.
inline constexpr size_t dist_most_components = 32;
using dist_components = std::array<float, dist_most_components>;

// A colour as a content stream has it in force. The default is "unknown", which equals no colour that can be set.
struct dist_colour {
    const dist_space* space = nullptr; // This is null for a pattern that brings its own colours.
    dist_object* pattern = nullptr;
    dist_components values{};

    bool operator==(const dist_colour&) const = default;
};

// Returns black, which a page has in force when it begins.
dist_colour dist_initial_colour(dist_state& state);
// Gives the current colour of the graphics state as it is to be written.
rip_status dist_current_colour(dist_content& content, dist_colour& colour);
// Makes the colour the one in force for that side, unless it is; it may be called inside a text object.
rip_status dist_colour_sync(dist_content& content, dist_side side, const dist_colour& colour);

// Returns `handled` if it has filled the path in a way of its own (a shading as `sh`), and `ok` if the path is to be
// filled as usual. Call dist_mark_begin first.
rip_status dist_special_fill(dist_content& content, struct rip_path* path);

// Gives the entries BG, UCR, TR and HT that the graphics state asks of an ExtGState, or null for none. Equal entries
// are the same record, which lives until the job ends. It is quick, since every mark calls it.
rip_status dist_rendering_entries(dist_content& content, const dist_dict*& entries);

// Gives the PDF form of a PostScript colour space, for a group's CS.
rip_status dist_colour_space_value(dist_content& content, ps_value space, dist_value& result);
// Gives the PDF form of a function dictionary, for a soft mask's TR.
rip_status dist_function_value(dist_content& content, ps_value function, dist_value& result);

extern const dist_area dist_colour_area;

} // namespace rip
