// Writes the marks of one body: a page, a plate, a form, a cell or a glyph.
//
// The writer keeps a mirror of the state that the output has at its end, and writes a parameter only when a mark needs
// another value. Marks read the engine's state when they are made, so it need not hear of gsave and grestore: levels
// are opened for clips alone. A path or a run of text waits until it is known that the next mark can't join it.
#pragma once

#include "rip/graphics/clipfollower.h"
#include "rip/translator/colour.h"
#include "rip/translator/halftones.h"
#include "rip/translator/paths.h"
#include "rip/translator/text.h"

namespace rip {

// The graphics state that an interpreter has at the end of the text so far. A parameter without a value is not known,
// and is written before a mark relies on it.
struct xlat_mirror {
    rip_matrix matrix; // It is relative to the canvas.
    std::optional<xlat_colour> colour;
    std::optional<bool> overprint, overprint_mode;
    std::string intent = "RelativeColorimetric";
    xlat_screening screening;

    std::optional<bool> stroke_adjust;
    std::optional<int> cap, join;
    std::optional<float> width, miter_limit;
    float flatness = 0;
    std::optional<std::pair<int32_t, float>>
        dash; // The pair is the dash's serial and the scale that it was written at.

    const xlat_font* font = nullptr;
    rip_matrix font_matrix;
};

class xlat_writer final : clip_follower::writer {
public:
    xlat_writer(xlat_canvas& owner, const xlat_plate* ink);

    rip_status fill(const rip_path* path, fill_rule rule, const xlat_colour& colour);
    rip_status stroke(const rip_path* path, const xlat_colour& colour);

    // ----- for the other kinds of marks

    // Brings the clip, the halftone and the transfer functions up to date. A waiting path or run is written only if
    // they change. The colour is the one that the mark is painted with, or null if it brings its own, as an image does.
    rip_status follow_state(const xlat_colour* colour);
    // Does the same, and writes the waiting path or run in any case.
    rip_status begin_mark(const xlat_colour* colour = nullptr);
    void flush();
    // If these change anything, they write the waiting path or run first.
    void set_matrix(const rip_matrix& m);
    void set_colour(const xlat_colour& colour);
    void set_overprint();
    void set_intent(ps_value intent);

    void open_level() override;
    void close_level() override;
    // Narrows the clip until the innermost level is closed.
    void clip(const rip_path* shape, fill_rule rule) override;
    // The marks between these two calls leave no trace in the state, so that an OPI server may replace them.
    void open_enclosure();
    void close_enclosure(std::string_view last_line);
    // Closes all levels, as the end of a body needs. More marks may follow all the same.
    void close_levels();
    // Appends the body to a procedure that is being written.
    void move_into(xlat_text& procedure);

    xlat_canvas& canvas;
    const xlat_plate* const plate;
    xlat_text out;
    xlat_uses uses;
    xlat_mirror mirror;
    xlat_run run; // This text has not been written yet.

private:
    struct waiting_path {
        xlat_text text;
        bool fills = false, clips = false;
        fill_rule rule = fill_rule::nonzero;
    };

    void format_path(const rip_path* path, const rip_matrix& space, path_use use);
    void wait_with_path(fill_rule rule);
    void put_path(std::string_view text, bool closes_itself);
    void put_colour(const xlat_colour& colour);
    void put_overprint();
    bool has_overprint() const;
    bool has_colour(const xlat_colour& colour) const;
    void put_line_state(float scale);
    void tile(const rip_path* path, fill_rule rule, const xlat_colour& colour);
    void allow_break();

    waiting_path waiting;
    xlat_text formatted; // This holds the path of the mark at hand.
    std::vector<xlat_mirror> saved;
    std::deque<clip_follower> clips; // The body has one, and so has each open enclosure.
    int64_t last_break = 0;          // The last part of a long procedure begins at this offset.
};

} // namespace rip
