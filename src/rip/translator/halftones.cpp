/*
 * Turns the halftone and the transfer procedures in force into PostScript text and registers that
 * text as resources of the job. xlat_prepare_transfer comes first, since it samples the procedures
 * at a time when waiting is allowed; the writing later looks them up without waiting.
 * xlat_current_screening compares the graphics state with what the job remembers in `rendering`,
 * and registers new resources only when something has changed. xlat_select_screening then writes
 * the step from one screening to another, and relies on the entries numbered -1 that
 * xlat_write_rendering_defaults puts into the dictionaries.
 */
#include "rip/translator/halftones.h"

#include "rip/distiller/colour/functions.h"
#include "rip/distiller/colour/prepare.h"
#include "rip/fonts/entries.h"
#include "rip/graphics/gstate.h"
#include "rip/graphics/halftone.h"
#include "rip/kernel/file.h"
#include "rip/kernel/names.h"
#include "rip/translator/encoding.h"
#include "rip/translator/functions.h"
#include "rip/translator/job.h"

#include <algorithm>

namespace rip {
namespace {

// The order is that in which setcolorscreen takes its operands, so write_screens can go through
// the names by index.
constexpr std::string_view light_names[] = {"Red", "Green", "Blue", "Gray"};

// Sampling and lookup both build their key here. If they differed, put_transfer would ask for
// something that xlat_prepare_transfer has not found before.
colour_procedure transfer_of(ps_value procedure) { return {procedure, {{0, 1}}, 1, 256}; }

// A table is a procedure that every language level can run.
void put_transfer(xlat_job& job, ps_value procedure, xlat_text& out) {
    // An empty procedure leaves its operand as it is, and keeps the number of operands right for
    // setcolortransfer.
    if (!ps_is_procedure(procedure)) {
        out << "{}";
        return;
    }
    if (xlat_put_plain_procedure(job, procedure, out))
        return;
    std::shared_ptr<const function> meaning;
    // If this fails, `out` keeps the status, and the registering functions return it before they
    // define a resource. The loop below writes no entries while `meaning` is null.
    out.fail(dist_without_waiting(job.ctx, job.spaces.procedures.find(job.ctx, transfer_of(procedure), meaning)));
    // The written procedure rounds its operand to an index and fetches that entry. For 0.5 it
    // computes 127.5, rounds it to 128 and gets the sample taken at 128/255.
    out << "{255 mul round cvi{";
    for (int level = 0; level < 256 && meaning; ++level) {
        float value = static_cast<float>(level) / 255, result = 0;
        out.fail((*meaning)(&value, &result));
        (out << xlat_number{result, 4}).wrap(72);
    }
    out << "}exch get}bind ";
}

// Writes one halftone, for level 1 as a procedure that sets the screens, for higher levels as a
// dictionary. A result of false may leave half a halftone in the text, so the caller must drop the
// text then. Errors in the job's entries go into the text's status instead.
class halftone_writer {
public:
    halftone_writer(xlat_job& owner, xlat_text& text, xlat_uses& needs) : job(owner), out(text), uses(needs) {}

    // Returns false when the language level has no such halftone.
    bool write(const ps_dict* halftone) {
        return job.options.level == 1 ? write_screens(halftone) : write_dictionary(halftone, true);
    }

private:
    ps_value entry(const ps_dict* halftone, std::string_view key) {
        const ps_value name = ps_name_find(job.ctx, key);
        return name.is_name() ? font_entry(halftone, name) : ps_no_value;
    }
    // A type of 0 stands for a dictionary without one: write_components passes over it, and
    // write_dictionary refuses it.
    static int32_t type_of(const ps_dict* halftone) { return font_int_entry(halftone, "HalftoneType"_n, 0); }

    xlat_real number(const ps_dict* halftone, const std::string& key) {
        float value = 0;
        // A number that is absent makes the whole text fail, unlike a spot function, which has a
        // default.
        if (!ps_get_float(entry(halftone, key), &value))
            out.fail(rip_status::undefined);
        return {value};
    }

    void write_spot(const ps_dict* halftone, const std::string& colour) {
        // The fallback is fetched when the output runs, from the entry that
        // xlat_write_rendering_defaults stores.
        if (!xlat_put_plain_procedure(job, entry(halftone, colour + "SpotFunction"), out))
            out << " Transtones /defaultspot get";
    }

    // ----- level 1

    void write_screen_operands(const ps_dict* halftone, const std::string& colour) {
        out << number(halftone, colour + "Frequency") << ' ' << number(halftone, colour + "Angle") << '\n';
        write_spot(halftone, colour);
        out << '\n';
    }

    // Level 1 can express a single screen, or four of them by light. A type 5 halftone passes only
    // if it has a type 1 screen under each of the four process names; otherwise the result is
    // false.
    bool write_screens(const ps_dict* halftone) {
        const int32_t type = type_of(halftone);
        out << "{ ";
        if (type == 1)
            write_screen_operands(halftone, "");
        for (size_t i = 0; i < 4 && type != 1; ++i) {
            const ps_value part = entry(halftone, xlat_process_names[i]);
            if (type == 2)
                write_screen_operands(halftone, std::string(light_names[i]));
            else if (type == 5 && ps_is_dict(part) && type_of(part.as<ps_dict>()) == 1)
                write_screen_operands(part.as<ps_dict>(), "");
            else
                return false;
        }
        // setcolorscreen belongs to the colour extension of level 1, while setscreen is in every
        // interpreter.
        uses.cmyk_extension |= type != 1;
        out << (type == 1 ? " setscreen } " : " setcolorscreen } ");
        return true;
    }

    // ----- levels 2 and 3

    void write_pair(const ps_dict* halftone, const std::string& first, const std::string& second) {
        out << "   /" << first << ' ' << number(halftone, first) << " /" << second << ' ' << number(halftone, second)
            << '\n';
    }

    void write_screen(const ps_dict* halftone, const std::string& colour) {
        write_pair(halftone, colour + "Frequency", colour + "Angle");
        out << "   /" << colour << "SpotFunction ";
        write_spot(halftone, colour);
        out << '\n';
    }

    // sethalftone has used up a file, and has kept its bytes with the screen.
    std::string_view thresholds_of(const ps_dict* halftone, const std::string& colour) {
        ps_value given = entry(halftone, colour + "Thresholds");
        // In a type 5 halftone the screen is picked by the colorant that write_components has
        // noted. For other types the colorant plays no part, and the last screen's source is
        // taken.
        if (const halftone_set* screens = job.ctx->gs->halftone; screens && ps_is_file(given))
            for (const halftone_entry& screen : screens->all())
                if (screens->type != 5 || screen.colorant == current_colorant)
                    given = screen.source;
        out.fail(ps_is_string(given) ? rip_status::ok : rip_status::typecheck);
        return as_text(string_bytes(given));
    }

    void write_thresholds(const ps_dict* halftone, const std::string& colour, bool as_file) {
        const std::string_view bytes = thresholds_of(halftone, colour);
        out << "   /" << colour << "Thresholds ";
        // ReusableStreamDecode reads its source to the end at once, so the data stand right behind
        // the operator, and the rest of the dictionary can follow their end marker.
        if (as_file) {
            xlat_text data;
            xlat_put_ascii85(job.ctx, out << "currentfile /ASCII85Decode filter /ReusableStreamDecode filter\n",
                             data << bytes);
        } else {
            xlat_put_data_string(job.ctx, job.options, out, bytes);
        }
        out << '\n';
    }

    bool write_components(const ps_dict* halftone) {
        for (const dict_entry& component : *halftone) {
            // Entries such as HalftoneType itself are no screens and are left out.
            if (!component.used() || !component.key.is_name() || !ps_is_dict(component.value) ||
                type_of(component.value.as<ps_dict>()) == 0)
                continue;
            out << "   " << xlat_name{ps_name_chars(job.ctx, component.key)} << ' ';
            // Must be set before the component is written, because thresholds_of reads it.
            current_colorant = component.key;
            if (!write_dictionary(component.value.as<ps_dict>(), false))
                return false;
            out << '\n';
        }
        return true;
    }

    // `may_have_several` is false for a component of a type 5 halftone, which can't be of type 2,
    // 4 or 5 itself.
    bool write_dictionary(const ps_dict* halftone, bool may_have_several) {
        const int32_t type = type_of(halftone);
        const bool from_file = type == 6 || type == 10 || type == 16, for_each_light = type == 2 || type == 4;
        // Types 6, 10 and 16 read their thresholds from files and need level 3. A type 10 halftone
        // at level 2 thus gives false, and register_halftone leaves the resource null.
        if (from_file ? job.options.level < 3
                      : type < 1 || type > 5 || ((for_each_light || type == 5) && !may_have_several))
            return false;
        uses.need_level(from_file ? 3 : 2);
        out << "<<\n   /HalftoneType " << type << '\n';
        if (type == 5 && !write_components(halftone))
            return false;
        // Type 5 has written its components already and skips this. Types 2 and 4 go round four
        // times with keys such as RedWidth, the others once with plain Width.
        for (size_t i = 0; type != 5 && i < (for_each_light ? 4 : 1); ++i) {
            const std::string colour(for_each_light ? light_names[i] : "");
            if (type <= 2) {
                write_screen(halftone, colour);
                continue;
            }
            write_pair(halftone, type == 10 ? "Xsquare" : colour + "Width", type == 10 ? "Ysquare" : colour + "Height");
            write_thresholds(halftone, colour, from_file);
        }
        // The second rectangle of a type 16 halftone is optional, and counts only if both its
        // sides are given.
        if (type == 16 && entry(halftone, "Width2").is_number() && entry(halftone, "Height2").is_number())
            write_pair(halftone, "Width2", "Height2");
        if (const ps_value accurate = entry(halftone, "AccurateScreens"); accurate.is_bool())
            out << "   /AccurateScreens " << (accurate.is_true() ? "true\n" : "false\n");
        if (const ps_value transfer = entry(halftone, "TransferFunction"); ps_is_procedure(transfer) && !for_each_light)
            put_transfer(job, transfer, out << "   /TransferFunction ");
        out << " >> ";
        return true;
    }

    xlat_job& job;
    xlat_text& out;
    xlat_uses& uses;
    ps_value current_colorant = ps_null; // The screen of this colorant of a type 5 halftone is being written.
};

// A failure in the text comes before the question whether the halftone could be written. A null
// resource with status ok means that the output can't express it.
rip_status register_halftone(xlat_job& job, const ps_dict* halftone, const xlat_resource*& resource) {
    xlat_text text(job.spool);
    xlat_uses uses;
    const bool written = halftone_writer(job, text, uses).write(halftone);
    RETURN_IF_FAILED(text.status());
    resource = written ? &job.resources.define(xlat_kind::halftone, text, uses) : nullptr;
    return rip_status::ok;
}

rip_status register_transfer(xlat_job& job, const xlat_resource*& resource) {
    xlat_text text(job.spool);
    xlat_uses uses;
    uses.cmyk_extension = true;
    text << "{ ";
    // Each of the four leaves one procedure on the stack, `{}` for an entry that is none, so that
    // setcolortransfer finds all its operands.
    for (const ps_value procedure : job.ctx->gs->transfer)
        put_transfer(job, procedure, text);
    RETURN_IF_FAILED((text << " setcolortransfer }").status());
    resource = &job.resources.define(xlat_kind::transfer, text, uses);
    return rip_status::ok;
}

// Those of the graphics state, and those within its halftone.
std::vector<ps_value> transfer_procedures(const gstate& gs) {
    // This gathers the procedures that the writers above may hand to put_transfer, so that each is
    // sampled beforehand.
    std::vector<ps_value> all(gs.transfer.begin(), gs.transfer.end());
    all.push_back(font_entry(gs.halftone_dict, "TransferFunction"_n));
    if (gs.halftone_dict)
        for (const dict_entry& component : *gs.halftone_dict)
            if (component.used() && ps_is_dict(component.value))
                all.push_back(font_entry(component.value.as<ps_dict>(), "TransferFunction"_n));
    std::erase_if(all, [](ps_value procedure) { return !ps_is_procedure(procedure); });
    return all;
}

} // namespace

void xlat_note_default_halftone(xlat_job& job) {
    job.rendering.default_halftone = ps_share(job.ctx, ps_value(job.ctx->gs->halftone_dict));
}

rip_status xlat_prepare_transfer(xlat_job& job) {
    if (!job.options.preserve_transfers && !job.options.preserve_halftones)
        return rip_status::ok;
    // The callback holds the job weakly, as it may run after the job has gone. Then it finds no
    // procedures and returns ok.
    return dist_prepare(job.ctx, ps_null, [alive = job.weak_from_this()] {
        const std::shared_ptr<xlat_job> owner = alive.lock();
        for (const ps_value procedure : owner ? transfer_procedures(*owner->ctx->gs) : std::vector<ps_value>()) {
            std::shared_ptr<const function> meaning;
            RETURN_UNLESS_OK(owner->spaces.procedures.find(owner->ctx, transfer_of(procedure), meaning));
        }
        return rip_status::ok;
    });
}

rip_status xlat_current_screening(xlat_job& job, xlat_screening& screening) {
    if (!job.options.preserve_transfers && !job.options.preserve_halftones)
        return rip_status::ok;
    const gstate& gs = *job.ctx->gs;
    xlat_rendering& known = job.rendering;
    const ps_value sources[] = {gs.halftone_dict, gs.transfer[0], gs.transfer[1], gs.transfer[2], gs.transfer[3]};
    if (!std::ranges::equal(sources, known.sources, {}, {}, &ps_holder::get)) {
        // The sources are emptied first and filled only when both resources are made. After a
        // failure the next call thus finds no match and tries again.
        known.sources.clear();
        known.current = {};
        // The device's own halftone needs no resource: null already stands for it.
        const bool is_default = known.default_halftone && known.default_halftone->get() == sources[0];
        if (job.options.preserve_halftones && gs.halftone_dict && !is_default)
            RETURN_IF_FAILED(register_halftone(job, gs.halftone_dict, known.current.halftone));
        if (job.options.preserve_transfers && std::ranges::any_of(gs.transfer, ps_is_procedure))
            RETURN_IF_FAILED(register_transfer(job, known.current.transfer));
        for (const ps_value source : sources)
            known.sources.push_back(ps_share(job.ctx, source));
    }
    screening = known.current;
    return rip_status::ok;
}

void xlat_select_screening(const xlat_screening& from, const xlat_screening& to, xlat_text& out, xlat_uses& uses) {
    // Null leads back to the printer's own functions through the entry TR-1. That has no resource
    // of its own, so the one being left is named as needed: going from number 3 to null writes
    // `/TR-1 get exec`.
    if (from.transfer != to.transfer) {
        uses.need(to.transfer ? *to.transfer : *from.transfer);
        out << "Transtransfers /TR" << (to.transfer ? to.transfer->number : -1) << " get exec\n";
    }
    if (from.halftone != to.halftone) {
        uses.need(to.halftone ? *to.halftone : *from.halftone);
        out << "Transtones /HT" << (to.halftone ? to.halftone->number : -1) << " get sthftn \n";
    }
}

void xlat_write_rendering_defaults(const xlat_options& options, xlat_kind kind, xlat_text& out) {
    if (kind == xlat_kind::halftone) {
        // currentscreen gives a dictionary in place of the spot procedure when a halftone
        // dictionary is in force. The text then takes its SpotFunction, or 1 - x² - y² if it has
        // none.
        out << "/dds { Transtones /defaultspot  currentscreen 3 1 roll p p _ type /dicttype eq \n"
               "{ /SpotFunction 2 copy known { get } { p p { dup mul exch dup mul add neg 1 add }\n"
               " } ifelse } if put } ;\ndds\n";
        // Level 1 has no currenthalftone, so the three operands of currentscreen are packed with
        // setscreen into an executable array.
        out << (options.level == 1 ? "/HT-1 [currentscreen /setscreen load] cvx ;\n" : "/HT-1 currenthalftone ;\n");
    } else if (kind == xlat_kind::transfer) {
        // The four procedures in force are saved as one array, which TR-1 unpacks for
        // setcolortransfer.
        out << "/dtr { Transtransfers /defaulttransfer currentcolortransfer 4 array astore put}!\n"
               "dtr\n/TR-1 { Transtransfers /defaulttransfer get aload pop setcolortransfer }!\n";
    }
}

std::optional<float> xlat_screen_angle(rip_context* ctx, std::string_view colorant) {
    const ps_dict* halftone = ctx->gs ? ctx->gs->halftone_dict : nullptr;
    if (font_int_entry(halftone, "HalftoneType"_n, 0) != 5)
        return std::nullopt;
    const ps_value name = ps_name_find(ctx, colorant);
    // 45 is the default for a screen that states no angle.
    return font_real_entry(name.is_name() ? font_dict_entry(halftone, name) : nullptr, "Angle"_n, 45);
}

} // namespace rip
