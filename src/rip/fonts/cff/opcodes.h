// The operators of charstrings and of CFF DICTs, by the names that the formats give them.
#pragma once

#include <cstdint>
#include <vector>

namespace rip {

// Type 1 and Type 2 charstrings use the same number wherever both have an operator.
enum class charstring_op : uint8_t {
    none = 0,
    hstem = 1,
    vstem = 3,
    vmoveto,
    rlineto,
    hlineto,
    vlineto,
    rrcurveto,
    closepath,
    callsubr,
    subr_return,
    escape, // The next byte is an escaped_op.
    hsbw,
    endchar,
    blend = 16,
    hstemhm = 18,
    hintmask,
    cntrmask,
    rmoveto,
    hmoveto,
    vstemhm,
    rcurveline,
    rlinecurve,
    vvcurveto,
    hhcurveto,
    short_integer,
    callgsubr,
    vhcurveto,
    hvcurveto,
};

enum class escaped_op : uint8_t {
    dotsection = 0,
    vstem3,
    hstem3,
    logical_and,
    logical_or,
    logical_not,
    seac,
    sbw,
    store,
    abs,
    add,
    sub,
    div,
    load,
    neg,
    eq,
    callothersubr,
    pop,
    drop,
    put = 20,
    get,
    ifelse,
    random,
    mul,
    sqrt = 26,
    dup,
    exch,
    index,
    roll,
    setcurrentpoint = 33,
    hflex,
    flex,
    hflex1,
    flex1,
};

inline void put_operator(std::vector<uint8_t>& out, charstring_op op) { out.push_back(static_cast<uint8_t>(op)); }
inline void put_operator(std::vector<uint8_t>& out, escaped_op op) {
    put_operator(out, charstring_op::escape);
    out.push_back(static_cast<uint8_t>(op));
}

// Decodes an integer whose first byte lies between 32 and 254, which charstrings and DICTs write alike. `next_byte` is
// called if the integer has a second byte.
template<class NextByte> int cff_small_integer(int first, const NextByte& next_byte) {
    if (first <= 246)
        return first - 139;
    const int second = next_byte();
    return first <= 250 ? (first - 247) * 256 + second + 108 : -(first - 251) * 256 - second - 108;
}

// The keys of Top, Font and Private DICTs. A key of two bytes has the escape byte, 12, as its high byte.
enum class dict_op : uint16_t {
    version = 0,
    notice,
    full_name,
    family_name,
    weight,
    font_bbox,
    blue_values,
    other_blues,
    family_blues,
    family_other_blues,
    std_hw,
    std_vw,
    unique_id = 13,
    xuid,
    charset,
    encoding,
    char_strings,
    private_dict,
    subrs,
    default_width,
    nominal_width,
    copyright = 0xc00,
    is_fixed_pitch,
    italic_angle,
    underline_position,
    underline_thickness,
    paint_type,
    charstring_type,
    font_matrix,
    stroke_width,
    blue_scale,
    blue_shift,
    blue_fuzz,
    stem_snap_h,
    stem_snap_v,
    force_bold,
    force_bold_threshold,
    len_iv,
    language_group,
    expansion_factor,
    initial_random_seed,
    synthetic_base,
    post_script,
    base_font_name,
    base_font_blend,
    multiple_master,
    blend_design_map,
    blend_axis_types,
    normalise_design_vector,
    convert_design_vector,
    len_build_char_array,
    ros,
    cid_font_version,
    cid_font_revision,
    cid_font_type,
    cid_count,
    uid_base,
    fd_array,
    fd_select,
    font_name,
};

} // namespace rip
