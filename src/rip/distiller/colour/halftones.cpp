// The current halftone as PDF objects. PDF has only single screens and sets of them by colorant, so PostScript's
// halftones of four screens become sets.
#include "rip/colour/screens.h"
#include "rip/distiller/colour/prepare.h"
#include "rip/distiller/colour/rendering.h"
#include "rip/graphics/gstate.h"
#include "rip/kernel/frame.h"
#include "rip/kernel/vm.h"

#include <algorithm>
#include <map>

namespace rip {
namespace {

// ----- spot functions

constexpr int32_t spot_points = 17;

// The names of the standard spot functions, by their samples.
struct standard_spots {
    // The key holds the 17 * 17 = 289 bytes that `sample_spot` makes, so functions are compared by
    // what they compute and not by how they are written.
    std::map<std::string, std::string> names;
    // Set once the resource has been found, even when none of its functions could be sampled, so
    // that it is not looked up again for the next screen.
    bool loaded = false;
};

// The grid stays just inside the cell, as the centres of pixels do.
rip_status sample_spot(dist_state& state, ps_value procedure, dist_sampled_function& table) {
    constexpr float edge = 160000.0F / 160001;
    table = {{{-edge, edge}, {-edge, edge}}, {{-1, 1}}, spot_points};
    std::shared_ptr<const function> spot;
    RETURN_UNLESS_OK(dist_procedure_function(state, {procedure, table.domain, 1, spot_points}, spot));
    RETURN_IF_FAILED(
        table.sample(state.ctx, spot->work(), [&spot](const float* in, float* out) { return (*spot)(in, out); }));
    // The samples were taken just inside the edges, yet the function is declared over the full -1
    // to 1.
    table.domain = {{-1, 1}, {-1, 1}};
    return rip_status::ok;
}

// Finds the resource that has the standard functions, and samples them. They only compute.
struct standard_spots_frame {
    dist_state* state;
    bool asked;

    // Runs twice. The first time it pushes the operands and has `findresource` executed; the
    // second time it expects the dictionary on the operand stack. `asked` tells the runs apart and
    // must start as false.
    ps_value run(cont_frame& frame) {
        rip_context* ctx = frame.ctx;
        if (!asked) {
            asked = true;
            RETURN_IF_FAILED(ps_push(ctx, "PDFSpotFunctions"_n));
            RETURN_IF_FAILED(ps_push(ctx, "ProcSet"_n));
            return "findresource"_xn;
        }
        if (!ps_has_operands(ctx, 1) || !ps_is_dict(*ctx->op))
            return rip_status::typecheck;
        // The dictionary leaves the operand stack here, so the holder keeps it while its
        // procedures are sampled.
        const ps_holder functions(ctx, *ctx->op--);
        standard_spots& spots = state->part<standard_spots>();
        spots.loaded = true;
        for (const dict_entry& entry : *functions.get().as<ps_dict>()) {
            // An entry that is no procedure, or whose sampling does not end with `ok`, is passed
            // over without failing the job.
            dist_sampled_function table;
            if (entry.used() && entry.key.is_name() && ps_is_procedure(entry.value) &&
                dist_without_waiting(ctx, sample_spot(*state, entry.value, table)) == rip_status::ok)
                spots.names[table.samples] = ps_name_chars(ctx, entry.key);
        }
        return rip_status::ok;
    }
};

// A procedure may round differently from the standard one and still be the same function.
bool same_samples(std::string_view a, std::string_view b) {
    // Each sample may differ by one step of 255. Without the casts, 127 and 128 would be 127 and
    // -128 where `char` is signed, and neighbours would seem 255 apart. Strings of unequal length
    // do not match.
    return std::ranges::equal(
        a, b, [](char x, char y) { return std::abs(static_cast<uint8_t>(x) - static_cast<uint8_t>(y)) <= 1; });
}

// ----- screens

dist_dict halftone_entries(int type) { return {{"Type", dist_name{"Halftone"}}, {"HalftoneType", type}}; }

// Replaces `entries` with those of the PDF halftone type for the kind of screen. Threshold data
// are not among them: `write_halftone` puts those in the stream.
rip_status describe_screen(dist_state& state, const halftone_entry& screen, dist_dict& entries) {
    switch (screen.kind) {
    case screen_kind::spot_function:
        entries = halftone_entries(1);
        entries.merge({{"Frequency", screen.requested_frequency}, {"Angle", screen.requested_angle}});
        if (screen.accurate)
            entries["AccurateScreens"] = true;
        return dist_capture_spot_function(state, screen.spot, entries["SpotFunction"]);
    case screen_kind::threshold_string:
    case screen_kind::threshold_file:
        entries = halftone_entries(6);
        entries.merge({{"Width", screen.width}, {"Height", screen.height}});
        return rip_status::ok;
    case screen_kind::two_squares:
        entries = halftone_entries(10);
        entries.merge({{"Xsquare", screen.width}, {"Ysquare", screen.width2}});
        return rip_status::ok;
    case screen_kind::threshold_16:
        entries = halftone_entries(16);
        entries.merge({{"Width", screen.width}, {"Height", screen.height}});
        if (screen.width2 > 0)
            entries.merge({{"Width2", screen.width2}, {"Height2", screen.height2}});
        return rip_status::ok;
    case screen_kind::stochastic:
        break;
    }
    return rip_status::typecheck;
}

// A set passes no thresholds and becomes a plain dictionary, while a threshold string makes a
// stream. For PDF/X the name is left out.
rip_status write_halftone(dist_state& state, dist_dict entries, ps_value name, ps_value thresholds,
                          dist_value& result) {
    if (name.is_name() && dist_pdfx_part(state) == 0)
        entries["HalftoneName"] = dist_string{std::string(ps_name_chars(state.ctx, name))};
    dist_object* object = &dist_obj_new(state, std::move(entries));
    if (ps_is_string(thresholds))
        dist_obj_begin_stream(state, *object).write(thresholds.as<ps_string>()->text());
    RETURN_IF_FAILED(dist_obj_write_shared(state, object));
    result = object;
    return rip_status::ok;
}

rip_status capture_screen(dist_state& state, const halftone_entry& screen, ps_value name, dist_value& result) {
    dist_dict entries;
    RETURN_UNLESS_OK(describe_screen(state, screen, entries));
    // When this returns `again`, the screen is later captured anew from the start. A spot function
    // that was already written is not doubled, as equal functions are written once.
    if (ps_is_procedure(screen.transfer))
        RETURN_UNLESS_OK(dist_capture_transfer_function(state, screen.transfer, entries["TransferFunction"]));
    return write_halftone(state, std::move(entries), name, screen.source, result);
}

ps_value halftone_name(ps_value dict) { return ps_dict_get(dict, "HalftoneName"_n); }

} // namespace

rip_status dist_capture_spot_function(dist_state& state, ps_value procedure, dist_value& result) {
    if (screen_spot_is_default(state.ctx, procedure)) {
        result = dist_name{"Diamond"};
        return rip_status::ok;
    }
    const standard_spots& spots = state.part<standard_spots>();
    if (!spots.loaded) {
        // The frame runs only after `again` has gone back to the interpreter. The capture must
        // then be started once more, and finds `loaded` set.
        auto* frame = ps_push_frame<standard_spots_frame>(state.ctx, 0, "findresource"_n);
        if (!frame)
            return rip_status::execstackoverflow;
        frame->state = &state;
        return rip_status::again;
    }
    dist_sampled_function table;
    RETURN_UNLESS_OK(sample_spot(state, procedure, table));
    // A job's own procedure gets the standard name when it computes the same; one without a match
    // is written as a sampled function.
    const auto standard =
        std::ranges::find_if(spots.names, [&](const auto& s) { return same_samples(s.first, table.samples); });
    if (standard == spots.names.end())
        return dist_function_capture_sampled(state, table, result);
    result = dist_name{standard->second};
    return rip_status::ok;
}

rip_status dist_capture_halftone(dist_state& state, dist_value& result) {
    const gstate* gs = state.ctx->gs;
    const halftone_set* halftone = gs->halftone;
    const ps_value name = halftone_name(gs->halftone_dict);
    if (!halftone || halftone->count == 0 || name == "Default"_n) {
        result = dist_name{"Default"};
        return rip_status::ok;
    }
    // For PDF/X only types 1 and 5 pass. The type tested is the job's own, so types 2 and 4 fail
    // before they could become sets.
    if (dist_pdfx_part(state) != 0 && halftone->type != 1 && halftone->type != 5)
        return rip_status::typecheck;
    const bool four_screens = halftone->type == 2 || halftone->type == 4;
    if (!four_screens && halftone->type != 5)
        return capture_screen(state, halftone->entries[0], name, result);

    dist_dict entries = halftone_entries(5);
    for (const halftone_entry& screen : halftone->all()) {
        if (!screen.colorant.is_name())
            continue;
        const ps_value own_name =
            gs->halftone_dict ? halftone_name(ps_dict_get(gs->halftone_dict, screen.colorant)) : ps_no_value;
        RETURN_UNLESS_OK(capture_screen(state, screen, own_name, entries[ps_name_chars(state.ctx, screen.colorant)]));
    }
    // The screens of types 2 and 4 are found under Red, Green, Blue and Gray. A set in PDF also
    // needs a Default, and CMYK output its own colorants, so Cyan takes the screen of Red, and
    // both Black and Default that of Gray.
    constexpr std::pair<const char*, const char*> same_screens[] = {
        {"Cyan", "Red"}, {"Magenta", "Green"}, {"Yellow", "Blue"}, {"Black", "Gray"}, {"Default", "Gray"}};
    if (four_screens)
        for (const auto& [colorant, as] : same_screens)
            entries.append(colorant, entries.get(as));
    return write_halftone(state, std::move(entries), name, ps_no_value, result);
}

} // namespace rip
