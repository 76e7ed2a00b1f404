// Fonts from whole font files: what CFF font sets (cffsets.cpp) and TrueType and OpenType files (sfntsets.cpp) share.
#pragma once

#include "rip/fonts/operators.h"

#include <functional>
#include <memory>
#include <utility>
#include <vector>

namespace rip {

// A job does the work of an operator that lets PostScript run in between. It lives in a frame, and holds the operator's
// operand.
class font_set_job {
public:
    // `operand` may be anything; a dictionary is taken for the options.
    font_set_job(rip_context* c, ps_value operand)
        : ctx(c), options(ps_is_dict(operand) ? operand.as<ps_dict>() : nullptr), held_operand(ps_share(c, operand)) {}
    virtual ~font_set_job() = default;

    // Pushes the job's frame, and returns `again` or an error.
    static rip_status start(std::unique_ptr<font_set_job> job, ps_value marker);
    // Goes on until the job is done (ok), or returns what has to run first.
    virtual ps_value resume() = 0;
    bool survives_restore() const { return vm_object_survives_restore(ctx, held_operand.get()); }

protected:
    ps_value option(ps_value key) const { return font_entry(options, key); }
    bool is_selected(ps_value name) const; // True unless the option FontName leaves this font out.
    // Pushes the operands, each with a reference of its own, and returns `then` for the interpreter to run. The caller
    // keeps `then` alive.
    ps_value call(std::initializer_list<ps_value> operands, ps_value then) const;
    // Pops the top operand and hands over the stack's reference. An empty stack gives the null object.
    ps_value take_result() const;
    // Lets the option Filter see the font, copies the options that belong into it, and defines it. Returns `again`; the
    // font's name and then the font, or null where the filter refused it, are on the stack afterwards.
    rip_status define(ps_value name, ps_dict* font, bool is_cid_font) const;

    rip_context* const ctx;
    ps_dict* const options; // This is null when the operand is no dictionary.

private:
    ps_holder held_operand;
};

// Hands the rest of a file to `use`, whose status is the operator's. The operand stays on the stack until then: a job's
// text arrives in pieces, so a font in the middle of it may have to be waited for.
using font_data_use = std::function<rip_status(std::vector<uint8_t>)>;
rip_status use_font_data(rip_context* ctx, ps_value operand, ps_file* file, ps_value marker, font_data_use use);

// Returns typecheck if the option Filter or FontName has the wrong type.
rip_status check_set_options(const ps_dict* options);
bool is_name_or_names(ps_value v);

// How the fonts of a CFF font set are to be defined.
struct cff_set_request {
    std::shared_ptr<const std::vector<uint8_t>> data;
    bool from_job = true;
    bool as_cid_font = false;     // With this, fonts that have glyph names become CIDFonts too.
    bool cid_is_index = false;    // With this, a CID is a glyph index, whatever the font's charset says.
    std::vector<uint8_t> cid_map; // This gives the glyph index of each CID, unless it is empty.
    int cid_map_width = 2;
    ps_value name = ps_null; // A name here replaces the font's own.
};
// Returns `again`. Afterwards a dictionary of the fonts, by name, is on the stack.
rip_status cff_set_define(rip_context* ctx, ps_value operand, cff_set_request request);

} // namespace rip
