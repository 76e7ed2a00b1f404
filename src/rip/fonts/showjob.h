// One string on its way to the page, to a path or to a width.
//
// Glyphs of font programs, and glyphs that are in the cache, are collected and drawn in runs. A glyph that a procedure
// has to draw, a CDevProc to measure or a font's own OtherSubr to help with, needs the interpreter; a job with such a
// glyph runs in a frame.
#pragma once

#include "rip/fonts/glyphdevices.h"
#include "rip/fonts/textrun.h"

#include <memory>

namespace rip {

struct dev_node;
struct gstate;

// The glyph whose code cshow has given to its procedure.
struct told_glyph {
    text_code code;
    ps_dict* root;
    const told_glyph* outer;
};

class show_job {
public:
    // The current font must be a font.
    show_job(rip_context* ctx, show_purpose purpose);
    ~show_job();
    show_job(const show_job&) = delete;
    show_job& operator=(const show_job&) = delete;

    // Makes the job that shows a string in the current font. An empty string needs none.
    static rip_status of_string(rip_context* ctx, std::span<const uint8_t> text, show_purpose purpose,
                                std::unique_ptr<show_job>& job);
    // Runs the job at once, or pushes its frame and returns `again`.
    static rip_status start(std::unique_ptr<show_job> job);

    // The frame calls this. It goes on until the job is done (ok), or returns what has to run first.
    ps_value resume();
    void abandon(); // Undoes what a glyph's procedure has left open.

    // These serve the operators that a glyph's procedure calls. `box` is null for setcharwidth.
    bool awaits_metrics() const { return drawn.running && !drawn.measured; }
    rip_status take_metrics(glyph_widths widths, const glyph_box* box);
    int* fixed_colour();
    const device_point* glyph_origin() const { return drawn.running ? &drawn.origin : nullptr; }
    bool collects_outlines() const { return bool(drawn.outline); }
    const text_code& current() const { return codes[index]; }

    rip_context* const ctx;
    const ps_owner<ps_dict*> font; // the font of the whole text
    std::vector<text_code> codes;
    text_spacing spacing;
    std::vector<device_point> displacements; // These are the glyphs' advances, unless the font's own count.
    std::vector<device_point> places;        // These are the glyphs' current points, if the caller places them.
    show_job* outer = nullptr;               // A glyph procedure of the outer job runs this one.

private:
    enum class stage : uint8_t { glyphs, call_ran, cdevproc_ran, procedure_ran, finish, done };

    // The glyph whose procedure runs.
    struct drawn_glyph {
        glyph_bracket bracket{};
        const gstate* saved = nullptr; // The glyph ends by returning to this state.
        device_point origin{};
        // The colour is fixed on this device chain. The pointer is compared, never followed.
        const dev_node* fixed_chain = nullptr;
        int colour_operands = 0;
        std::shared_ptr<mask_capture> capture;
        ps_owner<rip_path*> outline; // charpath collects the glyph's outline here.
        bool running = false, measured = false, bracketed = false, has_dictionaries = false;
    };

    bool needs_interpreter();
    bool is_shown() const { return index == codes.size() && run.empty(); }
    font_instance* sized_font(const text_code& c);
    const glyph_entry* cached_mask(const text_code& c);
    device_point pen_of_glyph() const { return places.empty() ? pen : places[index]; }
    device_point step(device_point own);

    rip_status show_ready_glyphs();
    rip_status add_program_glyph(const text_code& c);
    rip_status add_to_run(const text_code& c, uint32_t glyph, device_point at);
    rip_status flush();
    rip_status append_outlines();
    rip_status finish();

    ps_value prepare_program_glyph();
    rip_status take_call_results();
    rip_status begin_font_dictionaries();

    rip_status offer_drawn_glyph();
    ps_value begin_procedure();
    rip_status begin_mask(const glyph_box& box);
    rip_status end_procedure();
    rip_status leave_glyph_state(bool failure);

    const show_purpose purpose;
    const bool device_takes_text, keeps_masks;
    stage next = stage::glyphs;
    size_t index = 0;
    device_point pen;
    int operands_before_call = 0;
    std::vector<ps_owner<font_instance*>> sizes; // These keep the fonts of the run; the last one is in use.
    std::vector<shown_glyph> run;
    std::vector<text_glyph> offered; // These are the same glyphs, for a device that takes text.
    drawn_glyph drawn;
};

} // namespace rip
