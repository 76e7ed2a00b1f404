// Where the glyphs of a string go, before any of them is painted.
#pragma once

#include "rip/fonts/operators.h"
#include "rip/fonts/textrun.h"
#include "rip/pdf/fonts.h"
#include "rip/pdf/operators.h"

#include <span>
#include <vector>

namespace rip {

struct pdf_placed_procedure {
    uint32_t code;
    device_point at;
};

// Where the glyphs of a string or array go.
struct pdf_text_layout {
    rip_context* ctx;
    pdf_exec_state& state;
    ps_holder font;
    std::vector<ps_owner<font_instance*>> sizes; // These keep the fonts of the glyphs.
    std::vector<shown_glyph> glyphs;
    std::vector<pdf_placed_procedure> procedures;
    struct run {
        std::span<const uint8_t> text;
        device_point at;
        size_t begin, end; // in `glyphs`, or in `procedures`
    };
    std::vector<run> runs;       // one for each string, or for each glyph
    bool glyph_by_glyph = false; // each is filled and stroked before the next, which may cover it or show it through
    ps_holder text;
    rip_matrix matrix; // from text space, with the horizontal scaling, to device space
    device_point end;  // where the next glyph goes, in device space

    pdf_text_layout(rip_context* c, pdf_exec_state& s, ps_value t)
        : ctx(c), state(s), font(ps_share(c, s.gs->text.font)), text(ps_share(c, t)) {}

    const pdf_font_data& data() const { return *font.get().as<pdf_font>()->data; }

    struct painting {
        bool fills, strokes, clips;
    };
    painting how_to_paint() const {
        painting how = painting_of_mode();
        if (pdf_is_clear(state, pdf_paints_of(how.fills, how.strokes)))
            how.fills = how.strokes = false;
        return how;
    }
    painting painting_of_mode() const;
    // Glyphs of Type 3 fonts draw themselves, however text is to be painted. Only since PDF 2.0 does text that merely
    // clips leave them out.
    bool hides_drawn_glyphs() const {
        const int32_t mode = state.gs->text.render_mode;
        return mode == 3 || (mode == 7 && state.document->version >= 2);
    }

    rip_status lay_out();

private:
    rip_matrix line; // from the start of the line to device space

    // Before PDF 2.0, a substitute that a job has made is painted like the font that it stands for.
    bool glyphs_draw_themselves() const;

    void advance(device_point by);

    void tell_losses(bool lacks_glyphs) const;

    rip_status add(const ps_string* string);
};

} // namespace rip
