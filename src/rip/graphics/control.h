// Control requests: what devices, the interpreter and the PDF reader ask of the device chain beyond its painting
// operations. A request travels down the chain until a device answers it. control.inc lists them.
//
// An answer is a status: ok, `handled` (which also means "yes" or "skip it"), or an error. A request that nobody
// answers ends with ok.
#pragma once

#include <cstdint>
#include <span>
#include <type_traits>

namespace rip {

class ps_value;
template<class Reference> class ps_owner;
enum class tr_image_step : int32_t;
struct adapter_alternate;
struct adapter_image_repeat;
struct adapter_marks;
struct appearance_request;
struct band_frame;
struct cms_convert_request;
struct colorant_query;
struct colour_record;
struct content_operator;
struct content_reports;
struct content_setting;
struct device_point;
struct display_list;
struct dist_encoded_image;
struct dist_form;
struct dist_form_placement;
struct drawn_soft_mask;
struct form_record;
struct function_record;
struct glyph_bracket;
struct icc_registration;
struct marked_content;
struct page_output;
struct pattern_record;
struct pdf_drawn_glyph;
struct pdf_encryption_details;
struct pixel_box;
struct plane_format;
struct profile_query;
struct ps_dict;
struct region;
struct rip_matrix;
struct rip_path;
struct sdk_object;
struct tr_blend_space;
struct tr_cell_picture;
struct tr_group_params;
struct tr_light_inks;
struct tr_params;
struct tr_placed_cell;
struct tr_repeated_cells;

enum class control : int32_t {
#define ROW(name, number, record, page, cell) name = number,
#include "rip/graphics/control.inc"
#undef ROW
};

// What a display list does with a request while it records.
enum class list_use : uint8_t {
    pass,          // The devices behind it are asked at once.
    drop,          // Nobody wants to hear it when the list is played.
    record,        // It is sent when the list is played.
    record_colour, // So it is, and the colour is sent anew before the next mark.
    own,           // It concerns the list itself: see list_control (pagelist.cpp) and form_control (formlist.cpp).
};

template<control> struct control_row;
#define ROW(name, number, type, page, cell)                                                                            \
    template<> struct control_row<control::name> { using record = type; };
#include "rip/graphics/control.inc"
#undef ROW
template<control code> using control_record = typename control_row<code>::record;

// This is what a device gets. Use dev_ask (device.h) to send a request.
struct control_request {
    control code;
    void* data;   // the record, or null if the sender gives none
    int64_t size; // of a record that lists copy; 0 for objects, which they keep by their address

    // Returns the record of this request. It is null for any other, and where the sender gave none. Several requests
    // may be expected if their records are of one type.
    template<control expected, control... others> control_record<expected>* as() const {
        static_assert((std::is_same_v<control_record<expected>, control_record<others>> && ...));
        return ((code == expected) || ... || (code == others)) ? static_cast<control_record<expected>*>(data) : nullptr;
    }
};

} // namespace rip
