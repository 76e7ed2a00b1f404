// Halftone dictionaries and the operators that install them.
#include "rip/colour/halftone.h"

#include "rip/colour/colour.h"
#include "rip/colour/operators.h"
#include "rip/colour/screens.h"
#include "rip/graphics/gstate.h"
#include "rip/graphics/pagerecord.h"
#include "rip/kernel/bind.h"
#include "rip/kernel/file.h"
#include "rip/kernel/numbers.h"
#include "rip/kernel/vm.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstring>
#include <utility>
#include <vector>

namespace rip {
namespace {

// ----- reading dictionaries

struct screen_override {
    // These are the two numbers given to setscreen. In `spot_entry` they take the place of the
    // dictionary's own frequency and angle.
    float frequency, angle;
    // Set by `spot_entry` once a screen has used the two numbers above.
    bool taken;
};

// The keys that the halftone types 2 and 4 have for each of their four screens.
constexpr struct colorant_keys {
    // The order of the rows below matters: `put_spot_screens` and `put_screen_dicts` walk them in
    // step with the operands of setcolorscreen, three operands a row, and `push_screen` indexes
    // them. Gray, the fourth row, thus goes with operands 9 to 11 and has index 3.
    ps_value colorant, frequency, angle, spot, width, height, thresholds;
} screen_keys[] = {
    {"Red"_n, "RedFrequency"_n, "RedAngle"_n, "RedSpotFunction"_n, "RedWidth"_n, "RedHeight"_n, "RedThresholds"_n},
    {"Green"_n, "GreenFrequency"_n, "GreenAngle"_n, "GreenSpotFunction"_n, "GreenWidth"_n, "GreenHeight"_n,
     "GreenThresholds"_n},
    {"Blue"_n, "BlueFrequency"_n, "BlueAngle"_n, "BlueSpotFunction"_n, "BlueWidth"_n, "BlueHeight"_n,
     "BlueThresholds"_n},
    {"Gray"_n, "GrayFrequency"_n, "GrayAngle"_n, "GraySpotFunction"_n, "GrayWidth"_n, "GrayHeight"_n,
     "GrayThresholds"_n},
};

// A file of thresholds that has yet to be read, because it doesn't hold them all in its buffer.
struct unread_thresholds {
    // These members are borrowed and hold no references. They serve until `read_thresholds_first`
    // shares the objects with its frame.
    ps_dict* screen;
    ps_value key, file;
    size_t bytes;
};

// Turns a halftone dictionary into a list of entries without touching the graphics state. The
// entries own their references until `install` moves them into a set. If parsing stops early, with
// an error or with `again`, the destructor gives back whatever had been collected.
struct halftone_parser {
    rip_context* ctx;
    screen_override* given; // setscreen with a dictionary: for its spot functions
    std::vector<halftone_entry> entries;
    unread_thresholds unread{}; // This is set when `parse` returns `again`.

    halftone_parser(rip_context* context, screen_override* screen) : ctx(context), given(screen) {}
    ~halftone_parser() {
        for (halftone_entry& entry : entries)
            release(ctx, entry);
    }
    // A copy would release the references of the same entries a second time.
    halftone_parser(const halftone_parser&) = delete;
    halftone_parser& operator=(const halftone_parser&) = delete;

    // This is static so that `halftone_release` can use it for the entries of an installed set
    // too. It handles all three references whatever the kind of screen, so any new reference in an
    // entry has to be released here.
    static void release(rip_context* ctx, halftone_entry& entry) {
        ps_unref(ctx, entry.spot);
        ps_unref(ctx, entry.source);
        ps_unref(ctx, entry.transfer);
    }

    rip_status parse(ps_dict* dict, int32_t type);

private:
    rip_status spot_entry(ps_dict* dict, ps_value frequency_key, ps_value angle_key, ps_value spot_key,
                          halftone_entry& entry);
    rip_status threshold_entry(ps_dict* dict, ps_value width_key, ps_value height_key, ps_value thresholds_key,
                               ps_value frequency_key, screen_kind kind, halftone_entry& entry);
    rip_status thresholds(ps_dict* dict, ps_value key, size_t bytes, halftone_entry& entry);
    rip_status stochastic_entry(const ps_dict* dict, halftone_entry& entry);
    halftone_entry& add_entry(ps_value colorant);
    rip_status single(ps_dict* dict, int32_t type, ps_value colorant);
    rip_status finish(ps_dict* dict, halftone_entry& entry);
};

rip_status read_float(const ps_dict* dict, ps_value key, float& value) {
    return ps_get_float(ps_dict_get(dict, key), &value) ? rip_status::ok : rip_status::typecheck;
}

// A missing key is fine and leaves `value` as it was. A key that is present must hold a number
// above zero, and the comparison also turns away a NaN.
rip_status read_optional_frequency(const ps_dict* dict, ps_value key, float& value) {
    if (ps_dict_get(dict, key) == ps_no_value)
        return rip_status::ok;
    RETURN_IF_FAILED(read_float(dict, key, value));
    return value > 0 ? rip_status::ok : rip_status::rangecheck;
}

// The upper limit of 32767 keeps the sizes computed in `threshold_entry` small. Two rectangles of
// 32767 by 32767 with two bytes a pixel come to 4294705156 bytes, which still fits in 32 bits. The
// range is tested before the value is narrowed.
rip_status read_size(const ps_dict* dict, ps_value key, int32_t low, int32_t& value) {
    const ps_value v = ps_dict_get(dict, key);
    if (!v.is_int())
        return rip_status::typecheck;
    if (v.integer() < low || v.integer() > 0x7FFF)
        return rip_status::rangecheck;
    value = static_cast<int32_t>(v.integer());
    return rip_status::ok;
}

// The first of equally near numbers.
void snap(float& value, ps_value list) {
    if (!ps_is_array(list))
        return;
    float nearest = value, distance = INFINITY;
    for (ps_value v : *list.as<ps_array>())
        if (float candidate; ps_get_float(v, &candidate) && std::fabs(candidate - value) < distance) {
            nearest = candidate;
            distance = std::fabs(candidate - value);
        }
    value = nearest;
}

rip_status halftone_parser::spot_entry(ps_dict* dict, ps_value frequency_key, ps_value angle_key, ps_value spot_key,
                                       halftone_entry& entry) {
    // The numbers from setscreen are also written into the dictionary, because `push_screen` later
    // reads the frequency and angle of a type 1 halftone from there. For a type 2 dictionary, all
    // four screens get the same pair.
    if (given) {
        entry.frequency = given->frequency;
        entry.angle = given->angle;
        given->taken = true;
        for (const auto& [key, value] :
             {std::pair{frequency_key, given->frequency}, std::pair{angle_key, given->angle}})
            if (rip_status status = ps_dict_put(ctx, dict, key, ps_value::of_real(value)); failed(status))
                return status;
    } else {
        rip_status status = read_float(dict, frequency_key, entry.frequency);
        if (status == rip_status::ok)
            status = read_float(dict, angle_key, entry.angle);
        if (status != rip_status::ok)
            return status;
    }
    // The negated comparison rejects zero and negative numbers and NaN, and the other two tests
    // keep infinities away from the cell computation.
    if (!(entry.frequency > 0) || !std::isfinite(entry.frequency) || !std::isfinite(entry.angle))
        return rip_status::rangecheck;
    ps_value spot = ps_dict_get(dict, spot_key);
    if (!ps_is_executable(spot))
        return rip_status::typecheck;
    // When the locking parameter comes with a dictionary of details, `locked` lets the operators
    // through and the screen is adjusted here instead: frequency and angle go to the nearest
    // listed values, and an executable spot function in the details replaces the one from the job.
    // Just the entry is adjusted; the keys in the job's dictionary stay as they are.
    if (ctx->params.lock_screens && ps_is_dict(ctx->params.lock_screens_details)) {
        const auto* details = ctx->params.lock_screens_details.as<ps_dict>();
        snap(entry.frequency, ps_dict_get(details, "Frequencies"_n));
        snap(entry.angle, ps_dict_get(details, "Angles"_n));
        if (const ps_value own = ps_dict_get(details, "SpotFunction"_n); ps_is_executable(own))
            spot = own;
    }
    entry.kind = screen_kind::spot_function;
    entry.spot = ps_ref(spot);
    // The requested values have to be saved before `screen_fit_cell` gets the entry, since
    // `finish` reports `frequency` and `angle` as the actual ones afterwards. They are the values
    // after any snapping above.
    entry.requested_frequency = entry.frequency;
    entry.requested_angle = entry.angle;
    entry.accurate = ps_dict_get(dict, "AccurateScreens"_n).is_true();
    // This flag counts twice in this file: it keeps `same_screens` from reusing the old halftone,
    // and it makes `install` go through `screen_make_tiles`.
    entry.has_effects = screen_spot_has_effects(ctx, spot);
    screen_fit_cell(ctx, entry);
    return rip_status::ok;
}

// Wraps the string in a file and stores that file under `key`. The file gets a reference of its
// own to the string, which is taken back here if the file can't be made. The caller's reference is
// untouched either way.
rip_status put_as_file(rip_context* ctx, ps_dict* dict, ps_value key, ps_string* bytes) {
    const ps_value file = file_from_data_source(ctx, ps_ref(ps_value(bytes)), false);
    if (!file.is_error())
        return ps_dict_put(ctx, dict, key, file);
    ps_unref(ctx, bytes);
    return file.status();
}

// The bytes are kept as a string; a file is replaced by one that can be read again.
rip_status halftone_parser::thresholds(ps_dict* dict, ps_value key, size_t bytes, halftone_entry& entry) {
    // A string must have exactly the expected length, whereas a file may hold more: only the bytes
    // of this screen are taken from it and the rest stays for the next reader.
    const ps_value source = ps_dict_get(dict, key);
    if (ps_is_string(source)) {
        if (source.as<ps_string>()->text().size() != bytes)
            return rip_status::rangecheck;
        entry.source = ps_ref(source);
        return rip_status::ok;
    }
    if (!ps_is_file(source))
        return rip_status::typecheck;
    if (!source.object()->readable())
        return rip_status::invalidaccess;
    file_body* file = ps_as_file(source)->body;
    // This is what a file was replaced by. Copies of the halftone share it, so it is left unread.
    if (const ps_value own = file->underlying;
        file->kind == file_kind::string_source && ps_is_string(own) && own.as<ps_string>()->length == bytes) {
        entry.source = ps_ref(own);
        return rip_status::ok;
    }
    // Parsing can't wait for input, so what is missing is noted and the whole parse is given up. A
    // screen of 64 by 64 needs 4096 bytes; with 1000 in the buffer nothing is taken here, and
    // `thresholds_frame` reads all 4096 before the halftone is parsed again from the start.
    if (file->avail < static_cast<int64_t>(bytes)) {
        unread = {dict, key, source, bytes};
        return rip_status::again;
    }
    // The string lives in the same kind of memory as the dictionary, because a global dictionary
    // can't refer to a local object.
    ps_string* kept = ps_string_new(ctx, bytes, dict->attributes & attr_global);
    if (!kept)
        return rip_status::VMerror;
    // The entry takes over the reference from the allocation, so the string is released with the
    // entry if a later step fails.
    entry.source = kept;
    // Copying and consuming the bytes must come before `put_as_file`: that replaces the
    // dictionary's value, which may have been the last reference to the file.
    std::copy_n(file->ptr, bytes, kept->bytes);
    file->take(static_cast<int64_t>(bytes));
    return put_as_file(ctx, dict, key, kept);
}

rip_status halftone_parser::threshold_entry(ps_dict* dict, ps_value width_key, ps_value height_key,
                                            ps_value thresholds_key, ps_value frequency_key, screen_kind kind,
                                            halftone_entry& entry) {
    RETURN_IF_FAILED(read_size(dict, width_key, 1, entry.width));
    RETURN_IF_FAILED(read_size(dict, height_key, 1, entry.height));
    // The two keys give the sides of two squares, not of one rectangle. Sides of 4 and 3 become a
    // 4 by 4 and a 3 by 3 area, so 16 + 9 = 25 thresholds are expected.
    if (kind == screen_kind::two_squares) {
        entry.width2 = entry.height2 = entry.height;
        entry.height = entry.width;
    }
    const bool is_deep = kind == screen_kind::threshold_16;
    // If either key of the second rectangle is present, both must be, as `read_size` fails on a
    // missing one. Zero is allowed here, unlike for the first rectangle, and adds no pixels.
    if (is_deep && (ps_dict_get(dict, "Width2"_n) != ps_no_value || ps_dict_get(dict, "Height2"_n) != ps_no_value)) {
        RETURN_IF_FAILED(read_size(dict, "Width2"_n, 0, entry.width2));
        RETURN_IF_FAILED(read_size(dict, "Height2"_n, 0, entry.height2));
    }
    RETURN_IF_FAILED(read_optional_frequency(dict, frequency_key, entry.frequency));
    entry.kind = kind;
    // This is the exact number of thresholds that the source has to supply. An 8 by 8 and a 4 by 4
    // rectangle make 80 pixels, hence 80 bytes, or 160 when each threshold takes two. The operands
    // are widened first so that the products are computed as `size_t`.
    const auto pixels = static_cast<size_t>(entry.width) * static_cast<size_t>(entry.height) +
                        static_cast<size_t>(entry.width2) * static_cast<size_t>(entry.height2);
    return thresholds(dict, thresholds_key, is_deep ? 2 * pixels : pixels, entry);
}

// The dot size, 1 or 2, is kept as the width, and the height follows from it: 8 << 1 = 16 for size
// 1 and 8 << 2 = 32 for size 2. FlushTile is checked for its type, but its value isn't kept.
rip_status halftone_parser::stochastic_entry(const ps_dict* dict, halftone_entry& entry) {
    if (rip_status status = read_size(dict, "DotSize"_n, 1, entry.width); status != rip_status::ok)
        return status;
    if (entry.width > 2)
        return rip_status::rangecheck;
    entry.height = 8 << entry.width;
    entry.kind = screen_kind::stochastic;
    const ps_value flush = ps_dict_get(dict, "FlushTile"_n);
    if (flush != ps_no_value && !flush.is_bool())
        return rip_status::typecheck;
    return read_optional_frequency(dict, "Frequency"_n, entry.frequency);
}

// Keys that all single screens have.
rip_status halftone_parser::finish(ps_dict* dict, halftone_entry& entry) {
    // `parse` calls this through `single`, so the four screens of types 2 and 4 don't have a
    // transfer function read from their dictionary, nor actual values written to it.
    if (const ps_value transfer = ps_dict_get(dict, "TransferFunction"_n); transfer != ps_no_value) {
        if (!ps_is_procedure(transfer))
            return rip_status::typecheck;
        entry.transfer = ps_ref(transfer);
    }
    if (entry.kind == screen_kind::spot_function) {
        // The result is reported only where the dictionary already has the key. No key is added,
        // so the dictionary doesn't grow.
        const auto actual = [&](ps_value key, float value) {
            return ps_dict_get(dict, key) == ps_no_value ? rip_status::ok
                                                         : ps_dict_put(ctx, dict, key, ps_value::of_real(value));
        };
        if (rip_status status = actual("ActualFrequency"_n, entry.frequency); failed(status))
            return status;
        return actual("ActualAngle"_n, entry.angle);
    }
    return rip_status::ok;
}

// The reference returned is good until the next call, which may move the vector's storage. Each
// entry is therefore filled before another is added. Identifiers are used up even if the parse
// fails or the halftone turns out to be the one already installed, so they increase but may have
// gaps.
halftone_entry& halftone_parser::add_entry(ps_value colorant) {
    halftone_entry& entry = entries.emplace_back();
    entry.transfer = ps_no_value;
    entry.colorant = colorant;
    entry.id = ++ctx->colour->last_screen;
    return entry;
}

rip_status halftone_parser::single(ps_dict* dict, int32_t type, ps_value colorant) {
    halftone_entry& entry = add_entry(colorant);
    // The type number is cast straight to the kind. A type that `is_single` accepts but that has
    // no case below is read as a threshold array with Width and Height, so a new type needs a look
    // at both places.
    const auto kind = static_cast<screen_kind>(type);
    rip_status status;
    switch (kind) {
    case screen_kind::spot_function:
        status = spot_entry(dict, "Frequency"_n, "Angle"_n, "SpotFunction"_n, entry);
        break;
    case screen_kind::two_squares:
        status = threshold_entry(dict, "Xsquare"_n, "Ysquare"_n, "Thresholds"_n, "Frequency"_n, kind, entry);
        break;
    case screen_kind::stochastic:
        status = stochastic_entry(dict, entry);
        break;
    default:
        status = threshold_entry(dict, "Width"_n, "Height"_n, "Thresholds"_n, "Frequency"_n, kind, entry);
        break;
    }
    return status == rip_status::ok ? finish(dict, entry) : status;
}

// These types describe one screen each, which also makes them the ones that a type 5 dictionary
// may contain. The parameter is 64 bits wide so that callers can test the number before they
// narrow it.
bool is_single(int64_t type) { return type == 1 || type == 3 || type == 6 || type == 10 || type == 16 || type == 99; }

// Expects a type that `install` has accepted: whatever is neither single nor 5 is treated as 2 or
// 4. Any status but `ok` means that the entries are incomplete, and `again` means that `unread`
// says what to fetch first.
rip_status halftone_parser::parse(ps_dict* dict, int32_t type) {
    if (is_single(type))
        return single(dict, type, {});
    if (type == 5) {
        if (!ps_is_dict(ps_dict_get(dict, "Default"_n)))
            return rip_status::typecheck;
        // Values that aren't dictionaries, such as the number under HalftoneType, are skipped.
        // Every other item is a screen with its key as the colorant, Default included. A
        // dictionary that appears under two keys yields two entries.
        for (const dict_entry& item : *dict) {
            if (!item.used() || !ps_is_dict(item.value))
                continue;
            auto* screen = item.value.as<ps_dict>();
            const ps_value kind = ps_dict_get(screen, "HalftoneType"_n);
            if (!kind.is_int() || !is_single(kind.integer()))
                return rip_status::typecheck;
            if (rip_status status = single(screen, static_cast<int32_t>(kind.integer()), item.key.literal());
                status != rip_status::ok)
                return status;
        }
        return rip_status::ok;
    }
    for (const colorant_keys& k : screen_keys) {
        halftone_entry& entry = add_entry(k.colorant);
        const rip_status status = type == 2 ? spot_entry(dict, k.frequency, k.angle, k.spot, entry)
                                            : threshold_entry(dict, k.width, k.height, k.thresholds, k.frequency,
                                                              screen_kind::threshold_string, entry);
        if (status != rip_status::ok)
            return status;
    }
    return rip_status::ok;
}

// A spot function that does more than compute may have another result, or another effect, the next time.
bool same_screens(const halftone_set* a, int32_t type, std::span<const halftone_entry> b) {
    // Threshold screens don't count as equal here, so a halftone that contains one is installed
    // anew each time. For spot functions the comparison covers everything that shapes the result;
    // the identifiers are left out, since they differ on every parse.
    return a && a->type == type &&
           std::equal(a->entries, a->entries + a->count, b.begin(), b.end(),
                      [](const halftone_entry& x, const halftone_entry& y) {
                          return x.kind == screen_kind::spot_function && x.kind == y.kind && x.colorant == y.colorant &&
                                 x.frequency == y.frequency && x.angle == y.angle && x.spot == y.spot &&
                                 x.transfer == y.transfer && x.accurate == y.accurate && x.cells == y.cells &&
                                 !y.has_effects;
                      });
}

bool has_transfer(std::span<const halftone_entry> entries) {
    return std::ranges::any_of(entries, [](const halftone_entry& e) { return ps_is_procedure(e.transfer); });
}

// Declared early because the two call each other: `install` pushes a `thresholds_frame` when bytes
// are missing, and the frame calls `install` once it has them.
rip_status install(rip_context* ctx, ps_dict* dict, screen_override* given = nullptr);

// Reads thresholds from a file that may have to wait for a procedure or for more of the job. The screen then gets a
// file that has them all at hand, and the halftone is installed anew.
struct thresholds_frame {
    ps_dict* halftone;
    unread_thresholds unread;
    ps_string* bytes;
    // The references that keep the dictionaries, the file and the string alive while the job runs
    // on, even if the operator has popped its operands by then.
    std::array<ps_holder, 4> held; // the objects above
    size_t taken;
    // This is a copy, since the original is a local variable of `op_setscreen`, which has returned
    // by the time the frame runs.
    screen_override given;
    bool has_override, installed;

    // This may be entered several times. `taken` remembers how far the reading got, and the loop
    // carries on from there after each wait.
    ps_value run(cont_frame& frame) {
        rip_context* ctx = frame.ctx;
        ps_file* file = ps_as_file(unread.file);
        while (taken < unread.bytes) {
            if (file->body->avail <= 0) {
                const file_step step = ps_file_fill(ctx, file);
                // If filling the file has put something above this frame, that must run first and
                // `again` leads back here. Otherwise the bytes have to come from the input.
                if (step == file_step::wait)
                    return ctx->exec_top != &frame ? rip_status::again : rip_status::input_wait;
                // A file that ends too soon gives a rangecheck, the same error as a string of the
                // wrong length.
                if (step != file_step::ready)
                    return step == file_step::end ? rip_status::rangecheck : rip_status::ioerror;
            }
            const size_t n = std::min(unread.bytes - taken, static_cast<size_t>(file->body->avail));
            std::copy_n(file->body->ptr, n, bytes->bytes + taken);
            file->body->take(static_cast<int64_t>(n));
            taken += n;
        }
        // `install` may push frames of its own, after which control comes back to this one. The
        // flag is set before that call, so the second visit just ends the frame instead of
        // installing the halftone twice.
        if (std::exchange(installed, true))
            return rip_status::ok;
        // The dictionary must get its new file before `install` runs, because the parse starts
        // over and has to find the bytes at hand. A halftone with three unread files goes through
        // this three times, one file a round; those already replaced are recognised in
        // `thresholds` and not read again.
        RETURN_IF_FAILED(put_as_file(ctx, unread.screen, unread.key, bytes));
        return install(ctx, halftone, has_override ? &given : nullptr);
    }
    // The frame is no use with any of its objects gone, so all four have to outlive the restore.
    bool survives_restore(rip_context* ctx) const {
        return std::ranges::all_of(held, [ctx](ps_value v) { return vm_object_survives_restore(ctx, v); });
    }
};

rip_status read_thresholds_first(rip_context* ctx, ps_dict* halftone, const unread_thresholds& unread,
                                 const screen_override* given) {
    // The owner releases the string if the frame can't be pushed. Otherwise the frame has its own
    // share.
    ps_owner bytes(ctx, ps_string_new(ctx, unread.bytes, unread.screen->attributes & attr_global));
    if (!bytes)
        return rip_status::VMerror;
    auto* frame = ps_push_frame<thresholds_frame>(ctx, 0, "@spotfunction"_n);
    if (!frame)
        return rip_status::execstackoverflow;
    frame->held = {ps_share(ctx, ps_value(halftone)), ps_share(ctx, ps_value(unread.screen)),
                   ps_share(ctx, unread.file), ps_share(ctx, ps_value(bytes.get()))};
    frame->halftone = halftone;
    frame->unread = unread;
    frame->bytes = bytes;
    frame->has_override = given != nullptr;
    if (given)
        frame->given = *given;
    return rip_status::again;
}

// Parses the dictionary, then swaps the result into the graphics state and prepares the device.
// `given` is set only for setscreen with a dictionary.
rip_status install(rip_context* ctx, ps_dict* dict, screen_override* given) {
    const ps_value kind = ps_dict_get(dict, "HalftoneType"_n);
    if (!kind.is_int())
        return rip_status::typecheck;
    if (!is_single(kind.integer()) && kind.integer() != 2 && kind.integer() != 4 && kind.integer() != 5)
        return rip_status::rangecheck;
    const auto type = static_cast<int32_t>(kind.integer());
    halftone_parser parser(ctx, given);
    if (rip_status status = parser.parse(dict, type); status != rip_status::ok)
        return status == rip_status::again ? read_thresholds_first(ctx, dict, parser.unread, given) : status;
    // This function hasn't changed the graphics state before this point, so a dictionary that
    // fails to parse leaves the previous halftone in force.
    gstate* gs = ctx->gs;
    if ((given && !given->taken) || same_screens(gs->halftone, type, parser.entries))
        return rip_status::ok;
    // Colours and images that follow go through the transfer functions of the new halftone.
    const bool changes_transfer = has_transfer(parser.entries) || (gs->halftone && has_transfer(gs->halftone->all()));
    if (changes_transfer)
        RETURN_IF_FAILED(gs_params_invalidate(ctx, gs, sampled_param_bits));

    const size_t n = parser.entries.size();
    // The set and its entries share one block, with the entries right behind the header. They need
    // no separate release of memory, just of their references.
    auto* set =
        static_cast<halftone_set*>(vm_alloc(ctx, type_halftone, sizeof(halftone_set) + n * sizeof(halftone_entry), 0));
    if (!set)
        return rip_status::VMerror;
    set->type = type;
    set->count = static_cast<int32_t>(n);
    set->entries = reinterpret_cast<halftone_entry*>(set + 1);
    std::copy(parser.entries.begin(), parser.entries.end(), set->entries);
    // Without this the parser's destructor would release references that the set now holds.
    parser.entries.clear(); // their references are the set's
    // This reference is for `gs->halftone_dict`, which is set just below.
    ps_ref(dict);
    // Takes over the references of the old set and dictionary, so they last until the end of this
    // function at least. The default flag has to be read here, before the next statement clears
    // it.
    const former_halftone former{
        .set = {ctx, std::exchange(gs->halftone, set)},
        .dict = {ctx, std::exchange(gs->halftone_dict, dict)},
        .by_operator = std::exchange(gs->screen_by_operator, false),
        .is_default = (gs->state_flags & state_halftone_default) != 0,
    };
    gs->state_flags &= ~uint32_t{state_halftone_default};
    gs_transfer_default_update(ctx, gs);
    // Tiles that still have to be made go through `screen_make_tiles`, which also gets the former
    // state. Otherwise the device can be refreshed at once.
    if (std::ranges::any_of(set->all(), &halftone_entry::has_effects) || halftone_lacks_tiles(ctx))
        return screen_make_tiles(ctx, former);
    const rip_status status = halftone_refresh_device(ctx, reason_setup, gs->device_chain);
    return changes_transfer && !failed(status) ? colour_chain_setup(ctx) : status;
}

// ----- operators

// Programs may not change the screens.
bool locked(const rip_context* ctx) {
    return ctx->params.lock_screens && !ps_is_dict(ctx->params.lock_screens_details);
}

// Stores a value that the caller also keeps: the dictionary gets a reference of its own.
rip_status put(rip_context* ctx, ps_dict* dict, ps_value key, ps_value value) {
    return ps_dict_put(ctx, dict, key, ps_ref(value));
}

// A procedure that a global dictionary can hold. The reference is the caller's.
rip_status storable(rip_context* ctx, ps_value& procedure) {
    if (!ctx->vm_mode || ps_is_global(procedure)) {
        ps_ref(procedure);
        return rip_status::ok;
    }
    const ps_value copy = ps_object_copy_deep(ctx, procedure);
    if (copy.is_error())
        return copy.status();
    procedure = copy;
    return rip_status::ok;
}

// Looks through a procedure whose one element is a halftone dictionary or an executable name bound
// to one. With `/H` bound to such a dictionary, `60 0 {H} setscreen` is treated like `60 0 H
// setscreen`. The name is looked up but not executed, and anything else comes back as it was.
ps_value unwrapped(rip_context* ctx, ps_value spot) {
    if (!ps_is_array(spot) || !spot.object()->executable() || spot.as<ps_array>()->length != 1)
        return spot;
    const ps_value only = spot.as<ps_array>()->items[0];
    if (ps_is_dict(only))
        return only;
    const ps_value bound = only.is_exec_name() ? ps_load(ctx, only.literal()) : ps_no_value;
    return ps_is_dict(bound) ? bound : spot;
}

// Builds the type 1 dictionary for one group of frequency, angle and spot function. If
// `colour_screens` has already made the procedure storable, the call to `storable` just adds a
// reference, which `held` drops again.
rip_status screen_dict(rip_context* ctx, const ps_value* operands, ps_owner<ps_dict*>& dict) {
    ps_value spot = operands[2];
    if (rip_status status = storable(ctx, spot); failed(status))
        return status;
    const ps_holder held(ctx, spot);
    dict = {ctx, ps_dict_new(ctx, 6, ctx->vm_mode)};
    if (!dict)
        return rip_status::VMerror;
    RETURN_IF_FAILED(put(ctx, dict, "HalftoneType"_n, ps_value::of_int(1)));
    RETURN_IF_FAILED(put(ctx, dict, "Frequency"_n, operands[0]));
    RETURN_IF_FAILED(put(ctx, dict, "Angle"_n, operands[1]));
    RETURN_IF_FAILED(put(ctx, dict, "SpotFunction"_n, spot));
    return ctx->params.accurate_screens ? put(ctx, dict, "AccurateScreens"_n, ps_true) : rip_status::ok;
}

rip_status op_setscreen(rip_context* ctx, ps_object*) {
    if (!ps_has_operands(ctx, 3))
        return rip_status::stackunderflow;
    const ps_value* operands = ctx->op - 2;
    float frequency, angle;
    if (!ps_get_float(operands[0], &frequency) || !ps_get_float(operands[1], &angle))
        return rip_status::typecheck;
    // Even when locked, the operands are checked for their types, so that a wrong call still
    // raises an error.
    if (locked(ctx)) {
        if (!operands[2].is_object())
            return rip_status::typecheck;
        ps_pop(ctx, 3);
        return rip_status::ok;
    }
    rip_status status;
    if (const ps_value spot = unwrapped(ctx, operands[2]); ps_is_dict(spot)) {
        screen_override given{frequency, angle, false};
        status = install(ctx, spot.as<ps_dict>(), &given);
    } else {
        if (!ps_is_executable(spot))
            return rip_status::typecheck;
        ps_owner<ps_dict*> dict;
        RETURN_IF_FAILED(screen_dict(ctx, operands, dict));
        // `install` resets `screen_by_operator`, so the flag has to be set after it. With the flag
        // set, `push_screen` returns the spot function itself instead of the dictionary.
        status = install(ctx, dict);
        if (!failed(status))
            ctx->gs->screen_by_operator = true;
    }
    if (!failed(status))
        ps_pop(ctx, 3);
    return status;
}

// The twelve operands of setcolorscreen, with procedures that global dictionaries can hold. One that serves several
// colorants is copied once.
class colour_screens {
public:
    colour_screens(rip_context* context, const ps_value* operands) : ctx(context) {
        std::copy_n(operands, 12, values);
        // The search compares the original operands, not the copies, and ends at operand `i`
        // itself at the latest. If operands 2 and 8 are the same procedure, the search for 8 stops
        // at 2 and `values[8]` becomes another reference to the copy in `values[2]`.
        for (int i = 2; i < 12 && !failed(status); i += 3) {
            const ps_value* known = operands + 2;
            while (!(*known == operands[i]))
                known += 3;
            if (known < operands + i)
                values[i] = ps_ref(values[known - operands]);
            else
                status = storable(ctx, values[i]);
            // Counts the procedures that have a reference. The loop stops at the first failure, so
            // these are the leading ones, and the destructor releases exactly those.
            held += !failed(status);
        }
    }
    ~colour_screens() {
        for (int i = 0; i < held; ++i)
            ps_unref(ctx, values[3 * i + 2]);
    }
    colour_screens(const colour_screens&) = delete;
    colour_screens& operator=(const colour_screens&) = delete;

    rip_status status = rip_status::ok;
    ps_value values[12];

private:
    rip_context* ctx;
    int held = 0;
};

// Fills a dictionary of type 2 from the twelve operands of setcolorscreen.
rip_status put_spot_screens(rip_context* ctx, ps_dict* dict, const ps_value* operands) {
    RETURN_IF_FAILED(put(ctx, dict, "HalftoneType"_n, ps_value::of_int(2)));
    if (ctx->params.accurate_screens)
        RETURN_IF_FAILED(put(ctx, dict, "AccurateScreens"_n, ps_true));
    for (const colorant_keys& keys : screen_keys) {
        RETURN_IF_FAILED(put(ctx, dict, keys.frequency, operands[0]));
        RETURN_IF_FAILED(put(ctx, dict, keys.angle, operands[1]));
        RETURN_IF_FAILED(put(ctx, dict, keys.spot, operands[2]));
        operands += 3;
    }
    return rip_status::ok;
}

// A prolog's way to fill with one of its patterns on a device without colours: the bitmap for such a device lies in a
// string further down the stack, and the spot function of the red screen gets to read it. Returns null when the
// operands aren't of this kind.
ps_string* grey_bitmap(rip_context* ctx, const ps_value* operands) {
    // The string is the fifth operand below the twelve, hence the test for 17 operands before
    // `operands[-beneath]` is read.
    constexpr int beneath = 5;
    const page_params* page = ctx->gs->page_device;
    if (!page || !(page->process_models & model_gray) || !ps_has_operands(ctx, 12 + beneath))
        return nullptr;
    for (int i = 0; i < 4; ++i)
        if (!ps_bit_pattern_of(ctx, operands[3 * i + 2]))
            return nullptr;
    const ps_value bitmap = operands[-beneath];
    return ps_is_string(bitmap) && bitmap.as<ps_string>()->length >= 8 ? bitmap.as<ps_string>() : nullptr;
}

// Fills a dictionary of type 5 from those operands, among which there are halftone dictionaries.
rip_status put_screen_dicts(rip_context* ctx, ps_dict* dict, const ps_value* operands) {
    RETURN_IF_FAILED(put(ctx, dict, "HalftoneType"_n, ps_value::of_int(5)));
    for (const colorant_keys& keys : screen_keys) {
        ps_owner<ps_dict*> screen;
        // Dictionaries among the operands are used as they are, and the frequency and angle beside
        // them are ignored. The other groups get a type 1 dictionary each.
        if (ps_is_dict(operands[2]))
            screen = ps_share(ctx, operands[2].as<ps_dict>());
        else
            RETURN_IF_FAILED(screen_dict(ctx, operands, screen));
        RETURN_IF_FAILED(put(ctx, dict, keys.colorant, screen.get()));
        operands += 3;
    }
    // A type 5 halftone must have a Default, and `parse` insists on it. The gray screen serves as
    // both, so it is parsed twice and makes two of the five entries.
    return put(ctx, dict, "Default"_n, ps_dict_get(dict, "Gray"_n));
}

rip_status op_setcolorscreen(rip_context* ctx, ps_object*) {
    if (!ps_has_operands(ctx, 12))
        return rip_status::stackunderflow;
    if (locked(ctx)) {
        ps_pop(ctx, 12);
        return rip_status::ok;
    }
    const ps_value* operands = ctx->op - 11;
    bool any_dict = false, same = true;
    for (int i = 0; i < 4; ++i) {
        const ps_value spot = operands[3 * i + 2];
        if (!ps_is_dict(spot) && !ps_is_executable(spot))
            return rip_status::typecheck;
        any_dict |= ps_is_dict(spot);
        same &= spot == operands[2];
    }
    rip_status status;
    // Four times the same dictionary is handled like sethalftone with it, and all frequencies and
    // angles are ignored.
    if (any_dict && same) {
        status = install(ctx, operands[2].as<ps_dict>());
    } else if (const ps_string* bitmap = grey_bitmap(ctx, operands)) {
        // The pattern's bytes are overwritten in place before its screen is built, so the spot
        // function sees the new bitmap. `memmove` allows the two to overlap.
        std::memmove(ps_bit_pattern_of(ctx, operands[2])->bytes, bitmap->bytes, 8);
        ps_owner<ps_dict*> dict;
        RETURN_IF_FAILED(screen_dict(ctx, operands, dict));
        status = install(ctx, dict);
        if (!failed(status))
            ctx->gs->screen_by_operator = true;
    } else {
        // Type 2 needs the most keys: HalftoneType, perhaps AccurateScreens, and three for each of
        // four screens, 14 in all.
        ps_dict* dict = ps_dict_new(ctx, 16, ctx->vm_mode);
        if (!dict)
            return rip_status::VMerror;
        const ps_holder held(ctx, dict);
        const colour_screens screens(ctx, operands);
        RETURN_IF_FAILED(screens.status);
        RETURN_IF_FAILED(any_dict ? put_screen_dicts(ctx, dict, screens.values)
                                  : put_spot_screens(ctx, dict, screens.values));
        status = install(ctx, dict);
        if (!failed(status))
            ctx->gs->screen_by_operator = !any_dict;
    }
    if (!failed(status))
        ps_pop(ctx, 12);
    return status;
}

rip_status op_sethalftone(rip_context* ctx, ps_object*) {
    if (!ps_has_operands(ctx, 1))
        return rip_status::stackunderflow;
    if (!ps_is_dict(*ctx->op))
        return rip_status::typecheck;
    const rip_status status = locked(ctx) ? rip_status::ok : install(ctx, ctx->op->as<ps_dict>());
    if (!failed(status))
        ps_pop(ctx);
    return status;
}

// Frequency, angle and spot function as setscreen would take them.
rip_status push_screen(rip_context* ctx, int index) {
    const gstate* gs = ctx->gs;
    ps_dict* dict = gs->halftone_dict;
    if (!dict)
        return rip_status::undefinedresult;
    // This is the answer for halftones without a single frequency and angle to report: 60, 0 and
    // the dictionary itself, which setscreen accepts in place of a spot function.
    ps_value triple[3] = {ps_value::of_int(60), ps_value::of_int(0), dict};
    const ps_value type = ps_dict_get(dict, "HalftoneType"_n);
    const auto take = [&](ps_value frequency, ps_value angle, ps_value spot) {
        triple[0] = ps_dict_get(dict, frequency);
        triple[1] = ps_dict_get(dict, angle);
        if (gs->screen_by_operator)
            triple[2] = ps_dict_get(dict, spot);
    };
    if (type == ps_value::of_int(1))
        take("Frequency"_n, "Angle"_n, "SpotFunction"_n);
    else if (type == ps_value::of_int(2) && gs->screen_by_operator)
        take(screen_keys[index].frequency, screen_keys[index].angle, screen_keys[index].spot);
    else if (type == ps_value::of_int(99) && gs->page_device)
        triple[0] = ps_value::of_real(std::min(gs->page_device->resolution[0], gs->page_device->resolution[1]) / 25);
    // The job may have taken entries out of the dictionary since it was installed.
    if (std::ranges::find(triple, ps_no_value) != std::end(triple))
        return rip_status::undefinedresult;
    RETURN_IF_FAILED(ps_ostack_reserve(ctx, 3));
    for (ps_value v : triple)
        *++ctx->op = ps_ref(v);
    return rip_status::ok;
}

// The last index is the gray screen.
rip_status op_currentscreen(rip_context* ctx, ps_object*) { return push_screen(ctx, 3); }

rip_status op_currentcolorscreen(rip_context* ctx, ps_object*) {
    // Reserving room for all twelve values up front makes a full stack fail before the first
    // screen is pushed.
    if (rip_status status = ps_ostack_reserve(ctx, 12); failed(status))
        return status;
    for (int i = 0; i < 4; ++i)
        if (rip_status status = push_screen(ctx, i); status != rip_status::ok)
            return status;
    return rip_status::ok;
}

rip_status op_currenthalftone(rip_context* ctx, ps_object*) {
    ps_dict* installed = ctx->gs->halftone_dict;
    if (!installed)
        return ps_push(ctx, ps_null);
    // The job gets a new dictionary in the same kind of memory, so storing into it doesn't alter
    // the installed one. The capacity is at least 1, even if the job has emptied the original.
    const ps_owner dict(ctx, ps_dict_new(ctx, std::max(installed->count, 1U), installed->attributes & attr_global));
    if (!dict)
        return rip_status::VMerror;
    RETURN_IF_FAILED(ps_dict_copy_into(ctx, installed, dict));
    return ps_push_ref(ctx, dict.get());
}

rip_status op_defaultspot(rip_context* ctx, ps_object*) {
    if (!ps_has_operands(ctx, 2))
        return rip_status::stackunderflow;
    float v[2];
    if (rip_status status = ps_pop_floats(ctx, ctx->op - 1, v, 2); status != rip_status::ok)
        return status;
    ps_pop(ctx, 2);
    return ps_push(ctx, ps_value::of_real(screen_default_spot(v[0], v[1], screen_spots_are_fine(ctx))));
}

} // namespace

// Gives back what the entries of a set refer to. The entries themselves lie in the set's own
// block.
bool halftone_release(rip_context* ctx, ps_object* object) {
    for (halftone_entry& entry : static_cast<halftone_set*>(object)->all())
        halftone_parser::release(ctx, entry);
    return true;
}

// The empty row at the end closes the table, so new operators go before it.
const operator_row halftone_operators[] = {
    {"setscreen", op_setscreen},
    {"setcolorscreen", op_setcolorscreen},
    {"sethalftone", op_sethalftone},
    {"currentscreen", op_currentscreen},
    {"currentcolorscreen", op_currentcolorscreen},
    {"currenthalftone", op_currenthalftone},
    {"defaultspot", op_defaultspot},
    {},
};

} // namespace rip
