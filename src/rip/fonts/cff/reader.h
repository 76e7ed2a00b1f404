// Reads the Compact Font Format: its INDEX and DICT structures, and whole fonts. Everything is read in place: the
// font's bytes outlive what is made here.
#pragma once

#include "rip/fonts/bytes.h"
#include "rip/graphics/matrix.h"

#include <array>
#include <memory>
#include <string_view>
#include <vector>

namespace rip {

// An INDEX is a list of objects of different lengths.
struct cff_index {
    font_bytes offsets; // There are count + 1 offsets, of off_size bytes each.
    int32_t off_size = 0;
    uint32_t count = 0;
    font_bytes data; // The data begins with the first object, whose offset is 1.

    font_bytes operator[](uint32_t i) const;
};
// Returns the position after the INDEX, or -1 if it is damaged. Objects that end beyond the data read as cut off.
ptrdiff_t cff_index_read(font_bytes font, size_t position, cff_index& index);
uint32_t cff_index_offset(const cff_index& index, uint32_t i); // Returns 0 if there is no such offset.

// A short list keeps the first N values that it is given.
template<class T, int N> struct short_list {
    std::array<T, N> values{};
    int count = 0;

    void push(T v) {
        if (count < N)
            values[static_cast<size_t>(count++)] = v;
    }
    const T* begin() const { return values.data(); }
    const T* end() const { return values.data() + count; }
    const T& operator[](int i) const { return values[static_cast<size_t>(i)]; }
};

// What charstrings and hints need of a Private DICT. Stem widths are in 16.16.
struct cff_private {
    short_list<int32_t, 14> blue_values, family_blues;
    short_list<int32_t, 10> other_blues, family_other_blues;
    static constexpr float usual_blue_scale = 0.039625F;
    float blue_scale = usual_blue_scale;
    int32_t blue_shift = 7, blue_fuzz = 1;
    int32_t std_hw = 0, std_vw = 0;
    short_list<int32_t, 12> stem_snap_h, stem_snap_v;
    bool force_bold = false;
    uint8_t language_group = 255; // The value 255 means that the DICT has none.
    float force_bold_threshold = 0, expansion_factor = 0.06F;
    uint32_t random_seed = 0;
    float default_width = 0, nominal_width = 0;
    int32_t ndv = 0xffff, cdv = 0xffff; // These subroutines normalise and convert a design vector.
    int32_t build_char_array = 32;
    int8_t len_iv = -1;
    cff_index subrs;

    // Some fonts have far too large a value by mistake. PDF output keeps it; glyphs are drawn and printed without it.
    float sound_blue_scale() const { return blue_scale > 0.1F ? usual_blue_scale : blue_scale; }
};

// One Top or Font DICT with its Private DICT. String identifiers are -1 when absent; positions count from the CFF
// header.
struct cff_record {
    int32_t version = -1, notice = -1, full_name = -1, family_name = -1, weight = -1, copyright = -1;
    int32_t post_script = -1, base_font_name = -1, font_name = 0;
    bool has_unique_id = false, fixed_pitch = false, cid_keyed = false;
    int32_t unique_id = 0;
    std::vector<int32_t> xuid;
    float underline_position = -100, underline_thickness = 50, italic_angle = 0, stroke_width = 0;
    int32_t paint_type = 0, charstring_type = 2;
    rip_matrix font_matrix{0, 0, 0, 0, 0, 0}; // The matrix is all 0 if the DICT has none.
    std::array<float, 4> bbox{};
    int32_t encoding = 0; // This is a position, or 0 for Standard and 1 for Expert.
    int32_t charset = 0;  // This is a position, or 0 for ISOAdobe, 1 for Expert and 2 for ExpertSubset.
    int32_t private_size = 0, private_position = 0;
    int32_t registry = 0, ordering = 0, supplement = 0;
    float cid_version = 0;
    int32_t cid_revision = 0, uid_base = 0, cid_count = 8720;
    int32_t fd_array = 0, fd_select = 0;
    int32_t char_strings = 0;

    // These describe a multiple-master font, which has one weight for each master. They are empty for ordinary fonts.
    std::vector<float> design, weights, design_map;
    std::vector<int32_t> axis_types;
    bool weights_given = false; // True when the caller's weights replace those of the font's own design.

    cff_private priv;
};

// Adds a DICT of a font to a record, and returns false if it is damaged. `tops` are the font set's Top DICTs, which
// synthetic fonts refer to.
bool cff_dict_parse(font_bytes font, size_t position, size_t length, const cff_index& tops, cff_record& record);

// Returns the text of a string identifier: a standard string, or one of the font set's own.
std::string_view cff_sid_text(const cff_index& strings, int32_t sid);

// One font of a font set, ready to be drawn.
class cff_font {
public:
    // Returns null if the data is no CFF font. A multiple-master font is blended with `weights`, or else at its own
    // design.
    static std::unique_ptr<cff_font> open(font_bytes data, int font = 0, std::span<const float> weights = {});

    const cff_record& top() const { return record; }
    std::string_view name() const { return own_name; }
    uint32_t glyph_count() const { return char_strings.count; }
    font_bytes charstring(uint32_t glyph) const { return char_strings[glyph]; }
    const cff_index& subroutines() const { return global_subrs; }
    // Returns the Font DICT that a glyph is drawn with. In fonts without CIDs that is the Top DICT.
    const cff_record& dict_of(uint32_t glyph) const;
    const std::vector<cff_record>& font_dicts() const { return dicts; } // Fonts without CIDs have none.
    std::string_view text(int32_t sid) const { return sid < 0 ? std::string_view() : cff_sid_text(strings, sid); }

    uint32_t last_cid() const { return static_cast<uint32_t>(glyphs_of_cids.size()) - 1; }
    uint32_t glyph_of_cid(uint32_t cid) const { return cid < glyphs_of_cids.size() ? glyphs_of_cids[cid] : 0; }
    std::string_view glyph_name(uint32_t glyph) const;
    uint32_t glyph_of_code(uint32_t code) const { return code < 256 ? codes[code] : 0; }
    uint32_t glyph_of_standard_code(uint32_t code) const;

private:
    void read_charset(font_bytes data);
    void read_encoding(font_bytes data);
    uint32_t glyph_of_sid(uint32_t sid) const;

    cff_record record;
    std::vector<cff_record> dicts; // Only CID-keyed fonts have Font DICTs.
    cff_index char_strings, global_subrs, strings;
    font_bytes fd_select;
    std::vector<uint16_t> charset;        // This holds the string identifier or the CID of each glyph.
    std::vector<uint16_t> glyphs_of_cids; // This is the charset's inverse, in CID-keyed fonts.
    std::array<uint16_t, 256> codes{};
    std::string_view own_name;
};

// Returns the string identifier of a code of StandardEncoding, or 0 if the code has no character.
uint32_t cff_standard_code(uint32_t code);

} // namespace rip
