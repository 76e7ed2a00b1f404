// Control requests: what devices, the interpreter and the PDF reader ask of the device chain beyond its painting
// operations. A request travels down the chain until a device answers it.
//
// The comments below form a table with three columns. First comes, in braces, what the `data` pointer points to; a ^
// marks what the device fills in. Then comes the meaning, and after a > the devices that answer or take note (and
// others, where dots follow). For example, "{^rip_path*} the device's initial clip > @null" says that @null stores its
// initial clip in the path pointer.
//
// "DOM" is the device that builds pages of the SDK, and "recorders" are those that record forms and pattern cells.
//
// An answer is a status: ok, `handled` (which also means "yes" or "skip it"), or an error. A request that nobody
// answers ends with ok.
//
// Recording devices forward, drop or record each request according to its code, so a new code must also be considered
// in displaylist/pagelist.cpp and formlist.cpp. They copy the data of those that they record, and so its size must be
// the argument. The table names any other argument.
#pragma once

#include <cstdint>

namespace rip {

enum class control : int32_t {
    // The page cycle and its bands
    marks_end = 1,         // {} the page's marks are complete; argument 1: from setpagedevice > @page, DOM, translator
    page_output = 2,       // {} output the page; argument: copies > @page, DOM, distiller, translator
    output_over = 3,       // {} the page was output or dropped > @page, DOM
    page_start = 4,        // {} erase: a new page begins; argument 0 after showpage, else 1 > @page, DOM, distiller ...
    device_keys = 5,       // {dictionary} device keys of setpagedevice; null when an old device returns > @page ...
    deactivate = 6,        // {} this chain is being left > image merging, translator
    forget_page = 7,       // {} release what was kept for the page, its profiles included > @disclist ...
    make_page_params = 8,  // {^ps_dict*} make the page-device dictionary and its record > @page, DOM, distiller ...
    band_setup = 9,        // {band_frame} set up the writers of a band
    band_move = 10,        // {int32 dx, dy} move the band
    band_first_again = 11, // {} back to the first band
    operator_override = 12, // {name} an overridden or unknown operator ran; handled = done > distiller, translator
    initial_clip = 13,      // {^rip_path*} the device's initial clip > @null, recorders, glyph cache
    cells_begin = 17,       // {} marks to be repeated follow; handled = they will be > @page
    cells_end = 18,         // {tr_repeated_cells} repeat them within the clip > @page

    // The state stack and the document, as devices that build documents follow them
    pdf_permissions = 15,       // {int32} what an encrypted PDF file allows; -1 is everything > distiller, translator
    grestored = 34,             // {int32: 1 when back at a marked level} > DOM, distiller
    gsaved = 35,                // {} > DOM
    encryption = 36,            // {pdf_encryption_details} > DOM
    form_cached = 37,           // {form_record} take the cached form? handled = yes > DOM
    access_refused = 38,        // {} a PDF file's password is missing or wrong > DOM
    annotation_begin = 39,      // {appearance_request} an appearance is about to be drawn; handled = skip it > DOM
    annotation_end = 40,        // {} > DOM
    type3_font = 41,            // {pdf_drawn_glyph} keep this glyph? handled = yes > DOM
    type3_capture = 48,         // {pdf_drawn_glyph} its marks follow > DOM
    type3_capture_glyph = 49,   // {floats of d0 or d1}, argument: their number > DOM
    type3_capture_end = 50,     // {} > DOM
    lab_profile = 54,           // {int32: a profile, ^1 if its colours are L*a*b*} handled = answered > DOM
    type3_procedure_begin = 56, // {} > DOM
    type3_procedure_end = 57,   // {} > DOM
    group_colour = 64,          // {colour_record} the new group's colour space > DOM, distiller
    group_backdrop_done = 65,   // {} the colour is a soft mask's backdrop; handled = don't paint it > DOM, distiller
    soft_mask_drawn = 66,       // {drawn_soft_mask} is this mask known already? handled = yes > DOM
    group_object = 67,          // {int32 number, generation} the XObject that the new group comes from > DOM

    // Recorded lists
    form_list_begin = 0x10001,       // {form_record} > DOM, distiller, translator
    form_list_end = 0x10002,         // {^display_list*} > recorders, DOM, distiller, translator
    pattern_list_begin = 0x10003,    // {pattern_record} > DOM, distiller, translator
    pattern_list_end = 0x10004,      // {^display_list*} > recorders, DOM, distiller, translator
    list_clip = 0x10005,             // {rip_path} a list starts with this clip > recorders
    replay_grestore_begin = 0x10006, // {} a list was drawn, and the state before it comes back > image merging
    replay_grestore_end = 0x10007,   // {} it is back
    list_is_pattern = 0x10008,       // {} the list that starts is a pattern cell > recorders
    list_identity = 0x1000F,         // {int32} > recorders

    // The page's list
    page_list_install = 0x10102, // {display_list} record the page in it; with null, in none > @disclist

    // Patterns
    pattern_colour = 0x10301, // {pattern_record} the current colour, or null for no pattern > @pattern, recorders

    // Glyphs being built
    glyph_begin = 0x10401, // {glyph_bracket} see fonts/textrun.h > distiller, translator
    glyph_end = 0x10402,   // {glyph_bracket} handled = the marks were kept

    // @page alone
    page_clip = 0x10502,    // {^region*}
    output_state = 0x10503, // {^page_output*}
    set_planes = 0x10504,   // {plane_format[]}, argument: bytes
    plane_masks = 0x10505,  // {uint8[]} each plane's plate mask, argument: bytes; not delayed by a display list
    plate_mask = 0x10506,   // {} argument: the plates that the next marks go to; not delayed by a display list

    // Colour
    colour_capability = 0x10601, // {^int32} is a PDF file to register its profiles? > colour management, DOM ...
    icc_register = 0x10602,      // {icc_registration: bytes, length, ^index} > colour management, DOM, distiller ...
    icc_make_default = 0x10603,  // {icc_registration: family, index} for device colours > colour management
    black_point_mode = 0x10604,  // {name} > colour management, DOM, distiller
    colorant_painted = 0x10605,  // {colorant_query} does it have a plate? handled = yes > @newfdn

    // OPI
    opi_form = 0x10701,  // {ps_value[2]: the form, its OPI dictionary} > translator
    opi_end = 0x10702,   // {}
    opi_image = 0x10703, // {ps_value: the image's dictionary}

    // Images
    image_one_bit_black = 0x10803,    // {int32 bits} the next image is black and white > image merging, distiller
    image_rendered_begin = 0x10804,   // {} > distiller, translator
    image_rendered_end = 0x10805,     // {}
    image_fragmented_begin = 0x10806, // {} the next image's mask changes every few pixels > translator
    image_fragmented_end = 0x10807,   // {} it doesn't
    image_encoded = 0x10808,          // {dist_encoded_image} in place of an image > distiller

    // PDF content, for devices that rebuild documents. They hear of what they asked for with content_reports (> DOM).
    content_marked = 0x10902,     // {marked_content}
    content_operator = 0x10903,   // {content_operator} handled = skip it
    content_setting = 0x10904,    // {content_setting} gs has chosen a dictionary
    content_page_begin = 0x10905, // {}
    content_page_end = 0x10906,   // {}
    content_reports = 0x10981,    // {^content_reports} which operators to report

    // Profiles (> colour management)
    icc_for_cie = 0x10A00,        // {^int32} are CIE colours converted through profiles?
    colour_convert = 0x10A02,     // {cms_convert_request}
    blend_profile_grey = 0x10A03, // {profile_query: ^family, ^index}
    blend_profile_rgb = 0x10A04,
    blend_profile_cmyk = 0x10A05,
    output_profile_cmyk = 0x10A08,
    xyz_profile = 0x10A0C,
    final_profile = 0x10A10,
    // {ps_value} setcolorspace has set a space that is no device's; its procedures may be run now > distiller
    colour_space_set = 0x10A13,
    light_inks = 0x10A14, // {^tr_light_inks} which plates take small amounts of an ink > @newfdn

    // Transparency
    transparency_params = 0x14001, // {tr_params} blend mode, opacities, flags > @page, DOM, distiller, translator
    another_page_pass = 0x14002,   // {^int32} does the chain want the page's content once more?
    group_begin = 0x14003,         // {tr_group_params} > @page, DOM, distiller
    group_end = 0x14004,           // {int32: the number of the soft mask that it becomes, or 0} > @page, DOM, distiller
    softmasked_image = 0x14006,    // {tr_image_step} > @page, distiller
    softmask_transfer = 0x14008,   // {uint16[257]} the soft mask's transfer function as a table > @page
    softmask_handled = 0x1400B,    // {} can images have soft masks? handled = yes > @page, distiller, translator
    colour_managed = 0x14016,      // {^int32} are colours converted through profiles? > colour management
    colorant_query = 0x14017,      // {colorant_query} can it be painted? ok = yes > @page, recorders, @disclist
    front_converter_on = 0x14020,  // {tr_blend_space} > colour management, @newfdn
    front_converter_off = 0x14021,
    raster_page = 0x14022,                // {^int32} does the chain paint pixels? > @page
    softmask_transfer_function = 0x140A1, // {function_record} the same function as it is > DOM, distiller

    // The DOM adapter (> distiller, translator); the records are in adapterrequests.h
    aliased_begin = 0x20003,            // {} the marks up to aliased_end have hard edges > @page
    aliased_end = 0x20004,              // {} > @page
    adapter_last_image = 0x20005,       // {^int32} the number of the last image, or -1. Sent with -1, it is forgotten.
    adapter_softmask = 0x20006,         // {int32} the image of this number is the next one's soft mask
    adapter_nested = 0x20007,           // {} the next image is written, but not painted
    adapter_is_mask = 0x20008,          // {} the next image will serve as a soft mask
    adapter_image_dictionary = 0x20009, // {SDK object} further entries of the next image
    adapter_mask_dictionary = 0x2000A,  // {SDK object} ... and of its mask
    adapter_image_done = 0x2000B,       // {} what was said about the next image holds no longer
    adapter_matrix = 0x2000C,           // {^rip_matrix} what patterns are placed relative to; handled = answered
    adapter_marked_content = 0x2000F,   // {adapter_marks} handled = it was a point, and no end follows
    adapter_rotation = 0x20010,         // {int32 degrees}
    adapter_orientation = 0x20011,      // {int32 quarter turns, or -1}
    adapter_optional_content = 0x20012, // {SDK object} the layers of the next image
    adapter_alternates = 0x20013,       // {adapter_alternate[]}, argument: their number
    adapter_reuse = 0x20014,            // {adapter_image_repeat} in place of an image; handled = not possible
    adapter_offset = 0x20015,           // {device_point} the origin of the media box, in points
    adapter_form_place = 0x20016,       // {dist_form_placement} handled = painted
    adapter_form = 0x20017,             // {^dist_form*} the one that is being captured; handled = answered
    adapter_text_end = 0x20018,         // {} end the text object here

    // The DOM device (> DOM)
    dom_form = 0x21003, // {display_list} draw the form that the device has captured
};

constexpr int32_t to_int(control code) { return static_cast<int32_t>(code); }

} // namespace rip
