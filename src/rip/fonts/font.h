// Fonts as definefont leaves them: one record for each defined font, one instance of it for each matrix in use, and the
// frame of a running show.
#pragma once

#include "rip/fonts/glyph.h"
#include "rip/graphics/matrix.h"
#include "rip/kernel/value.h"

#include <cstdint>

namespace rip {

struct cmap_record;
struct font_instance;
struct ps_dict;

// Types of fonts inside the engine; most are the FontType.
enum class font_type : uint8_t {
    composite = 0,
    type1 = 2, // FontType 1, 2 and 111
    type3 = 3,
    type4 = 4,
    cid_type1 = 9,
    cid_type3 = 10,
    cid_truetype = 11,
    bitmap = 32,
    truetype = 42,
};

// One for each distinct matrix, so that matrices compare by address.
struct matrix_node {
    uint32_t refs;
    int32_t m_key;            // a x 100000, rounded: first filter of the rounded comparison
    matrix_node *prev, *next; // most recently used first
    rip_matrix m;
};

struct font_record : ps_object { // type_font
    // set by definefont, then read-only
    ps_value name;      // FontName, with the weights of a blended font; counted
    ps_value font_name; // counted
    ps_value key;       // fonts with equal keys share cached glyphs; 0: none
    font_instance* base_instance;
    float bbox[4];
    rip::font_type type;
    uint8_t vertical_flag; // has vertical metrics
    bool has_wmode, vertical, selects_by_cid, build_char_only;
    bool bold, fixed_pitch, straight_letters;
    ps_value encoding_id; // name of a registered encoding; null: its own; ps_no_value: has none
    ps_value* encoding;   // a copy of the array's elements
    int32_t encoding_length;
    cmap_record* cmap;  // of composite fonts; counted
    float italic_angle; // this and below in thousandths of the em, by the type's finish step
    float ascent, descent, cap_height, x_height;
    ps_value metrics, metrics2, cdevproc; // or null
    ps_value font_set;                    // what the definition step of Type 1 and CFF fonts gave; counted
    void* type_data;                      // the font type's own
    void* widths_override;                // the PDF reader's
    ps_value first_key;
};

struct descendant_font {
    font_instance* instance; // counted
    int32_t value;
};

struct indexed_glyph {
    ps_value selector;  // character code for encoded fonts, else a name or CID
    glyph_entry* entry; // counted
};

// A font at one matrix: what FID holds.
struct font_instance : ps_object {        // type_font_id
    uint8_t retention;                    // 0 live; else marks of the retention pass
    ps_value font_dict;                   // counted; of scaled instances: made when it is asked for
    font_record* record;                  // counted
    font_instance* next_scaled;           // of the same record; starts at the base instance
    font_instance *list_next, *list_prev; // all instances, most recently used first
    uint32_t save_id;                     // save in force when the font was defined
    uint16_t fdep_length, descendant_count;
    descendant_font* descendants; // of composite fonts
    matrix_node* matrix;          // counted
    int32_t glyph_count;
    indexed_glyph* glyphs;                    // sorted by selector
    int32_t type_value;                       // identity that the definition step reported
    uint16_t use_count;                       // composite fonts that hold it
    font_instance *share_next, *share_prev;   // fonts with the same key, newest first
    font_instance *bucket_next, *bucket_prev; // in the table of keys
    font_instance *first_next, *first_prev;
    font_instance *lru_next, *lru_prev;
    int32_t lru_rank;
};

// The current font under the current CTM, made when needed and kept in the graphics state. Null: out of memory.
font_instance* font_current_scaled(rip_context* ctx);
void font_release(rip_context* ctx, font_instance* font);
// A page has ended: cached glyphs grow older.
void font_page_end(rip_context* ctx);

// Extra displacements in device space.
struct show_params {
    float ax = 0, ay = 0; // for every glyph
    int32_t code = -1;    // widthshow's character; -1: none
    float cx = 0, cy = 0; // for that one
};

// One character of a shown string.
struct glyph_request {
    float dx, dy;               // extra displacement, then the whole advance
    font_instance* scaled_font; // renders it: the descendant's for composite fonts
    font_instance* base_font;   // has it
    font_instance* root_font;
    ps_value selector;
    uint8_t wmode;
    uint8_t nbytes; // of the string
    int32_t code;
    int32_t off_x, off_y;      // of the bitmap from the glyph's origin
    glyph_entry* cached_glyph; // or null
};

enum class show_mode : int32_t {
    show = 0,
    stringwidth = 1,
    pdf_measured = 2,
    sb_measure = 3,
    charpath = 4,
    pdf_aligned = 5,
    uncached = 6, // as show, glyph by glyph
};

// What setcachedevice and setcharwidth tell of a glyph.
struct glyph_metrics {
    float w0x, w0y;
    float llx, lly, urx, ury;
    float w1x, w1y, vx, vy;
};

// A running show and the glyph being built for it: the local area of the show's frame. The innermost one is in the
// font globals.
struct char_context {
    char_context* outer;
    rip_context* ctx;
    ps_value font; // the gstate's at the time of the show; counted, put back at the end
    glyph_request* requests;
    placed_glyph* placed;
    int32_t count, index;
    rip::show_mode mode;
    uint8_t state;  // of the show's machine
    uint8_t rstate; // of the glyph's
    uint32_t cflags;
    show_params params;
    ps_value proc, glyph_selector, string; // kshow, cshow, glyphshow; counted
    int32_t position;
    ps_value cshow_font, cshow_selector;
    int32_t cshow_code, cshow_wmode;
    ps_value outer_selector;
    int32_t outer_code, outer_wmode;

    // the glyph being built
    uint8_t paint_type;
    float stroke_width;
    int32_t fill_rule; // 0 nonzero, 1 even-odd, 2 stroke
    font_instance* instance;
    ps_value selector, glyph_key;
    uint32_t request_flags;
    uint8_t wmode;
    uint32_t caching;      // 1: gsave done; 2: the glyph is being cached
    glyph_metrics metrics; // in character space
    float dev_w0[2], dev_w1[2], dev_v[2];
    int32_t box_x0, box_y0, box_x1, box_y1; // device pixels
    int32_t shift_x, shift_y;
    bool box_changed;
    int32_t nest_count;
    glyph_entry* rendered_glyph;
    float advance_x, advance_y;
    int32_t dev_x, dev_y; // of the glyph's origin
    float dev_fx, dev_fy;
    bool no_height_adjust;
    ps_value glyph_font, glyph_proc; // counted
    const rip_matrix* fd_matrix;     // of a CIDFont's selected font, or null
    ps_value pdf_selector;
    int32_t pdf_code, pdf_wmode;
    rip_status result;
};

// The one walk over a string of character codes. `displacements`: xshow's operand or 0; axes: 1 x, 2 y, 3 both.
rip_status show_string(rip_context* ctx, ps_value string, const show_params* params, show_mode mode,
                       ps_value displacements, int axes);

} // namespace rip
