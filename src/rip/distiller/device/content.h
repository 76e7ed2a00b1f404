// A content stream that is being written: a page, a form, a pattern cell or a Type 3 glyph.
//
// The stream does not follow `gsave` and `grestore`. Each mark compares the engine's graphics state with what the
// stream has in force, and writes the difference:
//
//     RETURN_IF_FAILED(dist_mark_begin(content));   // clips and ExtGState
//     RETURN_IF_FAILED(dist_paint_colour_sync(content, dist_side::fill));
//     dist_emit_q(content);
//     dist_emit_concat_matrix(content, dist_to_stream(content, image_to_device));
//     dist_emit_resource(content, dist_resource::xobject, image, "Im");
//     dist_emit(content, " Do\n");
//     dist_emit_Q(content);
//     return content.state.error;
//
// Between marks the stream's matrix is always the one that it began with, and the only open levels are those of clips.
// The level that repeats.h opens doesn't count: it is closed before anybody else writes.
#pragma once

#include "rip/distiller/colour/colour.h"
#include "rip/distiller/state.h"
#include "rip/distiller/writer/objects.h"
#include "rip/graphics/clipfollower.h"
#include "rip/graphics/device.h"
#include "rip/graphics/transparency.h"

#include <map>

namespace rip {

enum class dist_content_kind : uint8_t { page, form, pattern, glyph };

enum class dist_resource : uint8_t { font, xobject, pattern, shading, ext_gstate, colour_space, properties };
inline constexpr size_t dist_resource_kinds = 7;

// Bits of dist_content::proc_sets.
enum dist_proc_set : uint8_t { proc_set_image_b = 1, proc_set_image_c = 2, proc_set_image_i = 4 };

// The value of tr_params::alpha_is_shape where a stream can't know what is in force: its form may be painted anywhere.
inline constexpr uint8_t dist_unknown_flag = 2;

// What ExtGStates set. The defaults are those of a page. A member without a value is unknown.
struct dist_ext_state {
    std::optional<bool> overprint = false, overprint_mode = false, stroke_adjust = false;
    std::optional<float> flatness = 1, smoothness;
    // Each of these is a system name, or 0 for the default.
    ps_value rendering_intent{rip_status::ok}, black_point{rip_status::ok};
    const dist_dict* rendering = nullptr; // See dist_rendering_entries.
    tr_params transparency;
    bool mask_is_fresh = false; // A soft mask was set, and no level has been opened since.
};

// Lengths are in the units that were in force when they were written. A negative number means "unknown".
struct dist_line_style {
    float width = 1, miter_limit = 10;
    int8_t cap = 0, join = 0;
    std::optional<std::string> dash = "[]0"; // These are the operands of `d`.
};

// The text state outlives a text object. A member that is null, negative or without a value is unknown.
struct dist_text_state {
    const dist_object* font = nullptr;
    float size = 0;
    std::optional<float> character_spacing = 0, word_spacing = 0, leading = 0, horizontal_scaling = 100;
    int8_t render_mode = 0;
};

// What the stream has put in force. `q` saves it and `Q` brings it back.
struct dist_emitted {
    dist_colour fill, stroke;
    dist_ext_state ext;
    dist_line_style line;
    dist_text_state text;
};

// An open text object, which the text code may keep open from one show to the next.
struct dist_open_text {
    // Writes the glyphs that wait. If `text_waits` is set, it is called before anybody else writes to the stream.
    virtual void flush(dist_content&) = 0;
    // Writes `ET`; the glyphs have been flushed.
    virtual void end(dist_content&) = 0;

protected:
    ~dist_open_text() = default;
};

// What the marks of a stream have made use of, and those of all that it shows.
struct dist_seen {
    bool transparency = false;
    bool rgb = false, cmyk = false; // The colours of calibrated spaces and of inks count as those they are made of.

    dist_seen& operator|=(const dist_seen& other) {
        transparency |= other.transparency;
        rgb |= other.rgb;
        cmyk |= other.cmyk;
        return *this;
    }
};

struct dist_content : dist_parts<dist_content> {
    // A page starts with the defaults in force; any other stream with everything unknown, inside the current clip.
    // `stream_to_device` is the matrix from the stream's own coordinates to the engine's device space.
    dist_content(dist_state& state, dist_content_kind kind, const rip_matrix& stream_to_device);
    // This stream writes the clips that were set inside `outside` (or all, if that is null) before it began, too.
    dist_content(dist_state& state, dist_content_kind kind, const rip_matrix& stream_to_device, rip_path* outside);
    ~dist_content();

    dist_state& state;
    rip_context* const ctx;
    const dist_content_kind kind;
    rip_matrix to_device, from_device;
    int point_digits = 4;      // Coordinates have this many decimals.
    uint64_t marks = 0;        // So many have begun.
    bool is_read_back = false; // The host makes a page model of this page. It is known from the first mark on.

    std::unique_ptr<dist_spool> data;
    std::string scratch; // Whoever formats an operator may use this buffer.
    bool marked = false; // True once something has been written, apart from what BeginPage draws on every page.
    // True while the sheet has pages that the job has shown, but that EndPage has kept for a sheet of several pages.
    bool holds_pages = false;
    std::array<std::map<std::string, dist_value>, dist_resource_kinds> resources;
    uint8_t proc_sets = 0;

    // This is false in uncoloured cells and in glyphs that are masks, where no colour, transfer or halftone is written.
    bool colour_allowed = true;
    dist_seen seen{};
    bool knocks_out = false;      // True for the form of a knockout group.
    bool culls = true;            // If true, marks outside the clip's box are left out.
    int32_t text_render_mode = 0; // The page model asks for this mode.

    const dist_dict* rendering_at_start = nullptr; // A form starts with it in force, and so do its patterns.
    dist_emitted emitted;
    std::vector<dist_emitted> saved; // There is one entry for each open `q`.
    clip_follower clips;
    // What the next marks are to have, beside the graphics state.
    tr_params transparency;
    ps_value black_point{rip_status::ok};

    // The text code sets the first after it has written `BT`, and the second while it holds glyphs back.
    dist_open_text* open_text = nullptr;
    bool text_waits = false;

    // A fill is held back (counted), since a stroke of the same path may follow and make one operator of the two.
    ps_owner<rip_path*> pending_fill;
    bool pending_evenodd = false;

    // True while a `q` is open in which the origin moves from one path to the next.
    bool origin_is_shifted = false;

    // A form that a pdfmark has begun takes the marks in this stream's place.
    std::unique_ptr<dist_content> nested;
    dist_content* outer = nullptr; // In such a form, this is the stream whose place it takes.
};

// ----- devices and their contents

// Returns the operations of "@dist" under another name, for a device that captures marks into a content of its own. Set
// `open` to a function that calls dist_node_attach, and `control` to one that ends with dist_dev_control.
dev_class dist_capture_class(const char* name);
// The node owns the content until it closes.
void dist_node_attach(dev_node* node, std::unique_ptr<dist_content> content);
// Returns the content that takes the marks which reach this distiller device now.
dist_content& dist_content_of(const dev_node* node);
// Returns the content that the node was given, whatever has been nested in it since.
dist_content& dist_own_content(const dev_node* node);
// Returns the path that the device's next fill or stroke paints, or null. It is borrowed.
rip_path* dist_node_path(const dev_node* node);
// Returns the content of the first distiller device from `node` on, or null when there is no such device.
dist_content* dist_chain_content(const dev_node* node);
rip_status dist_dev_control(rip_context* ctx, const control_request& request, dev_node* node);

// ----- marks

// What a mark paints with. Only a fill or a stroke can do without the other's opacity: a form hands on both. A masked
// image has opacity of its own, too.
enum class dist_paint : uint8_t { fill, stroke, both, masked_image };
// Ends the text object and brings the clips and the ExtGState in line with the graphics state.
rip_status dist_mark_begin(dist_content& content, dist_paint paint = dist_paint::both);
// Does the same for text, but leaves the text object open unless a clip has changed.
rip_status dist_text_mark_begin(dist_content& content, dist_paint paint = dist_paint::both);
// Brings the clips alone in line. The text object stays open unless one has changed.
void dist_clip_sync(dist_content& content);
// True if nothing of a mark within this box of device space would be seen, and the job does not keep such marks.
bool dist_clipped_away(const dist_content& content, const device_box& box);
// True if nothing of a mark within this box of device space would be seen.
bool dist_outside_clip(const dist_content& content, const device_box& box);
// The current colour becomes that of this side.
rip_status dist_paint_colour_sync(dist_content& content, dist_side side);
// Writes what differs of the line's width, caps, joins and dash. One unit of user space is `scale` units of the stream.
// `width` is in units of the stream, and takes the place of the graphics state's.
void dist_line_style_sync(dist_content& content, float scale, std::optional<float> width = {});

// The pen in the stream's coordinates: a size, and a shape that changes no area.
struct dist_pen {
    explicit dist_pen(const dist_content& content); // This is the pen of the job's own lines.
    dist_pen(const dist_content& content, const rip_matrix& to_device);

    float scale = 0;
    rip_matrix shape; // It is the identity for a round pen.
};

// Writes what is held back, and ends the text object.
void dist_flush_marks(dist_content& content);
// Does the same, and closes the clips' levels, which the next mark opens again. Marked content begins and ends here, so
// that it nests properly with them.
void dist_close_levels(dist_content& content);

// ----- writing. Errors are kept in dist_state::error.

// Writes the held-back fill or glyphs first; the text object stays open.
void dist_emit(dist_content& content, std::string_view text);
// Numbers are followed by a blank.
void dist_emit_real(dist_content& content, double value, int digits = 4);
void dist_emit_length(dist_content& content, double length);     // The length is in the stream's coordinates.
void dist_emit_point(dist_content& content, device_point point); // The point is in device space.
void dist_emit_matrix(dist_content& content, const rip_matrix& m);
// True if the matrix differs from the identity by no more than single precision loses when matrices are combined.
bool dist_is_identity(const rip_matrix& m);
// Writes the matrix and `cm`, or nothing when it is the identity.
void dist_emit_concat_matrix(dist_content& content, const rip_matrix& m);
void dist_emit_value(dist_content& content, const dist_value& value);
void dist_emit_q(dist_content& content);
void dist_emit_Q(dist_content& content);
// Closes the level in which the origin is shifted, if one is open. Whatever writes to the stream does so itself.
void dist_end_shift(dist_content& content);

struct dist_point {
    double x = 0, y = 0;
};
// Returns the coordinates that dist_emit_point writes for the point.
dist_point dist_written_point(const dist_content& content, device_point point);
// Writes the way from `origin` to `point`, which are both such coordinates.
void dist_emit_difference(dist_content& content, dist_point point, dist_point origin);
// Writes the segments of a path of device space, without an operator that paints them. Filled subpaths close by
// themselves.
void dist_emit_path(dist_content& content, const rip_path* path, bool for_fill);

// Puts the object among the stream's resources under its name (dist_obj_resource_name), and writes "/Name" without a
// blank.
void dist_emit_resource(dist_content& content, dist_resource kind, dist_object& object, std::string_view prefix);

// Turns a matrix that maps into device space into one that maps into the stream's coordinates.
rip_matrix dist_to_stream(const dist_content& content, const rip_matrix& to_device);

// ----- the end of a stream

// Closes what is open, nested forms too; `data` is complete afterwards.
rip_status dist_content_end(dist_content& content);
dist_dict dist_resources_build(dist_content& content);
// Ends the content, and moves its data and its Resources into the object, which is not written yet.
rip_status dist_content_into(dist_content& content, dist_object& object);

} // namespace rip
