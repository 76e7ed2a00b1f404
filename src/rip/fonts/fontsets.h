// Fonts from whole font files: what CFF font sets (cffsets.cpp) and TrueType and OpenType files (sfntsets.cpp) share.
#pragma once

#include "rip/fonts/operators.h"

#include <memory>
#include <utility>

namespace rip {

// The work of an operator that lets PostScript run in between. It lives in a frame, and holds the operator's operand.
class font_set_job {
public:
    // `operand` may be anything; a dictionary is taken for the options.
    font_set_job(rip_context* c, ps_value operand)
        : ctx(c), options(ps_is_dict(operand) ? operand.as<ps_dict>() : nullptr), held_operand(c, ps_ref(operand)) {}
    virtual ~font_set_job() = default;

    // Pushes the frame; `again`, or an error.
    static rip_status start(std::unique_ptr<font_set_job> job, ps_value marker);
    // Goes on until the job is done (ok), or answers what has to run first.
    virtual ps_value resume() = 0;
    bool survives_restore() const { return vm_object_survives_restore(ctx, held_operand.get()); }

protected:
    ps_value option(ps_value key) const { return font_entry(options, key); }
    bool is_selected(ps_value name) const; // by the option FontName
    // Pushes the operands, each with a reference of its own, and answers `then` for the interpreter to run.
    ps_value call(std::initializer_list<ps_value> operands, ps_value then) const;
    // The top operand, with the stack's reference; null on an empty stack.
    ps_value take_result() const;
    // Lets the option Filter see the font, copies the options that belong into it, and defines it. Answers `again`; the
    // font's name and then the font, or null where the filter refused it, are on the stack afterwards.
    rip_status define(ps_value name, ps_dict* font, bool is_cid_font) const;

    rip_context* const ctx;
    ps_dict* const options; // null: there are none

private:
    ps_holder held_operand;
};

// A counted value that can be replaced.
class held_value {
public:
    explicit held_value(rip_context* c) : ctx(c) {}
    ~held_value() { ps_unref(ctx, value); }
    held_value(const held_value&) = delete;
    held_value& operator=(const held_value&) = delete;

    void take(ps_value counted) { ps_unref(ctx, std::exchange(value, counted)); }
    ps_value get() const { return value; }
    ps_dict* dict() const { return ps_is_dict(value) ? value.as<ps_dict>() : nullptr; }

private:
    rip_context* ctx;
    ps_value value{rip_status::ok};
};

// The options Filter and FontName; typecheck unless they are absent or what they should be.
rip_status check_set_options(const ps_dict* options);
bool is_name_or_names(ps_value v);

// How the fonts of a CFF font set are to be defined.
struct cff_set_request {
    std::shared_ptr<const std::vector<uint8_t>> data;
    bool from_job = true;
    bool as_cid_font = false;     // also the fonts that have glyph names
    bool cid_is_index = false;    // a font's own CIDs don't count
    std::vector<uint8_t> cid_map; // glyph indices by CID; empty: there is none
    int cid_map_width = 2;
    ps_value name = ps_null; // in place of the font's own
};
// Answers `again`; a dictionary of the fonts by name is on the stack afterwards.
rip_status cff_set_define(rip_context* ctx, ps_value operand, cff_set_request request);

} // namespace rip
