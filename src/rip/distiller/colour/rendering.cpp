/*
 * Turns the transfer functions, black generation, undercolour removal and halftone of the graphics
 * state into dictionary entries, or into tables that colours are sent through. A
 * `rendering_source` is the key under which the store keeps what it has made.
 * `dist_rendering_prepare` captures a state while procedures can still run; marks get the result
 * later through `update_at_once`, which doesn't wait. Equal entries and equal tables share one
 * record, and the pointers that are given out lead to these.
 */
#include "rip/distiller/colour/rendering.h"

#include "rip/colour/screens.h"
#include "rip/distiller/colour/prepare.h"
#include "rip/distiller/device/content.h"
#include "rip/graphics/gstate.h"
#include "rip/kernel/frame.h"

#include <algorithm>
#include <deque>

namespace rip {
namespace {

// An empty procedure leaves its input on the stack, so `{}` is the identity and counts as no
// procedure at all.
bool does_something(ps_value procedure) {
    return ps_is_procedure(procedure) && !(ps_is_array(procedure) && procedure.as<ps_array>()->length == 0);
}

// All that the entries and the applied functions depend on.
struct rendering_source {
    std::array<ps_value, 4> transfer;
    ps_value black_generation, undercolour_removal;
    ps_value halftone; // 0: the device's own
    dist_transfer_info transfer_info;
    bool preserves_ucr_and_bg, preserves_halftone;

    rendering_source(const gstate& gs, const dist_params& params)
        // A halftone that is written takes its own transfer functions along.
        : transfer(params.preserve_halftone_info ? gs.transfer : halftone_transfers_in_force(gs)),
          black_generation(gs.black_generation), undercolour_removal(gs.undercolor_removal),
          halftone(gs.state_flags & state_halftone_default ? nullptr : gs.halftone),
          transfer_info(params.transfer_function_info), preserves_ucr_and_bg(params.preserve_ucr_and_bg),
          preserves_halftone(params.preserve_halftone_info) {}
    // The parameters take part in the comparison, so new ones lead to a new capture even if the
    // graphics state is the same.
    bool operator==(const rendering_source&) const = default;

    std::array<ps_value, 7> objects() const {
        return {transfer[0], transfer[1], transfer[2], transfer[3], black_generation, undercolour_removal, halftone};
    }
};

// Without a procedure that does something, `f` stays empty and the table gets its own input: with
// 256 points from 0 to 1, sample i is i. When the function isn't ready yet, `again` is handed on
// before the table is filled.
rip_status sample_procedure(dist_state& state, ps_value procedure, dist_sampled_function& table) {
    std::shared_ptr<const function> f;
    if (does_something(procedure))
        RETURN_UNLESS_OK(dist_procedure_function(state, {procedure, table.domain, 1, table.points}, f));
    return table.sample(state.ctx, f ? f->work() : 0, [&f](const float* in, float* out) {
        *out = *in;
        return f ? (*f)(in, out) : rip_status::ok;
    });
}

// Only the bytes that are there are compared, so a short or empty string passes too;
// `dist_transfer_value` asks for the length first. The cast is needed because a plain char may be
// negative from 128 on.
bool is_identity(std::string_view samples) {
    for (size_t i = 0; i < samples.size(); ++i)
        if (static_cast<uint8_t>(samples[i]) != i)
            return false;
    return true;
}

// What follows from a graphics state.
struct rendering_result {
    rendering_source source;
    std::vector<ps_holder> held{}; // the objects of the source
    // Null if the state calls for no entries.
    const dist_dict* entries = nullptr;
    // Null if no functions are to be applied, or if all four are the identity.
    const dist_applied_transfer* applied = nullptr;
};

// Keeps the results of the last few states: when `grestore` brings one back, its procedures might give other values
// than they did when they were set.
class rendering_store {
public:
    explicit rendering_store(dist_state& owner) : state(owner) {}

    // These three make `current` the result of the graphics state.
    rip_status update();
    // For a state that the job has just made: even if there was one like it before, its procedures run anew.
    rip_status renew();
    // For marks. Procedures that need the interpreter and have never run stay out.
    rip_status update_at_once();

    const rendering_result& current() const { return results.front(); }
    void override_entry(std::string_view kind, const dist_value& function);

private:
    dist_state& state;
    std::deque<rendering_result> results; // The one that was used last comes first.
    // Deques, because adding at the end leaves the earlier records where they are, and results and
    // callers hold pointers to them. Nothing is taken out of these two.
    std::deque<dist_dict> all_entries;
    std::deque<dist_applied_transfer> all_transfers;
    uint64_t transfers_seen = 0;

    rip_status capture();
    void remember(rendering_result result);
    const dist_dict* record_of(dist_dict entries);
    rip_status capture_entries(const rendering_source& from, dist_dict& result) const;
    rip_status capture_transfers(const rendering_source& from, dist_dict& result) const;
    rip_status sample_transfers(rendering_result& result);
};

// Puts the result in front, which makes it the current one, and drops the last when there are more
// than 32. The objects are shared for as long as the result is in the list, so that the values
// `update` compares with don't belong to objects that are gone.
void rendering_store::remember(rendering_result result) {
    constexpr size_t most_results = 32;
    for (const ps_value object : result.source.objects())
        result.held.push_back(ps_share(state.ctx, object));
    results.push_front(std::move(result));
    if (results.size() > most_results)
        results.pop_back();
}

// Gives the stored copy of equal entries, so that the same contents have the same address.
const dist_dict* rendering_store::record_of(dist_dict entries) {
    if (entries.empty())
        return nullptr;
    const auto known = std::ranges::find(all_entries, entries);
    return known != all_entries.end() ? &*known : &all_entries.emplace_back(std::move(entries));
}

// Four equal functions are written as one, and four identities as nothing. If red alone differs,
// all four go into an array in the order red, green, blue, gray, where a function that changes
// nothing is the name Identity.
rip_status rendering_store::capture_transfers(const rendering_source& from, dist_dict& result) const {
    if (std::ranges::none_of(from.transfer, does_something))
        return rip_status::ok;
    dist_array functions;
    for (const ps_value procedure : from.transfer)
        RETURN_UNLESS_OK(dist_capture_transfer_function(state, procedure, functions.emplace_back()));
    if (std::ranges::count(functions, functions[0]) < 4)
        result["TR"] = std::move(functions);
    else if (!functions[0].is_name("Identity"))
        result["TR"] = functions[0];
    return rip_status::ok;
}

// Unlike a transfer function, an empty black generation or undercolour removal is written as well:
// giving back the input isn't the same as having no entry. PDF/X doesn't allow TR, so transfer
// functions are written only outside it.
rip_status rendering_store::capture_entries(const rendering_source& from, dist_dict& result) const {
    if (from.preserves_ucr_and_bg && ps_is_procedure(from.black_generation))
        RETURN_UNLESS_OK(dist_capture_plate_function(state, from.black_generation, {0, 1}, result["BG"]));
    if (from.preserves_ucr_and_bg && ps_is_procedure(from.undercolour_removal))
        RETURN_UNLESS_OK(dist_capture_plate_function(state, from.undercolour_removal, {-1, 1}, result["UCR"]));
    if (from.transfer_info == dist_transfer_info::preserve && dist_pdfx_part(state) == 0)
        RETURN_UNLESS_OK(capture_transfers(from, result));
    if (from.preserves_halftone && from.halftone) {
        // Captured into a variable first, since `result["HT"]` would make an entry even for a
        // value that is then left out.
        dist_value halftone;
        RETURN_UNLESS_OK(dist_capture_halftone(state, halftone));
        if (!halftone.is_null() && !halftone.is_name("Default"))
            result["HT"] = halftone;
    }
    return rip_status::ok;
}

rip_status rendering_store::sample_transfers(rendering_result& result) {
    const std::array<ps_value, 4>& transfer = result.source.transfer;
    // If halftones aren't written, the source holds these same four functions and all of them are
    // sampled. If they are, a light whose function comes from the halftone gets an identity table,
    // so that its colours don't go through a function twice.
    const std::array<ps_value, 4> in_force = halftone_transfers_in_force(*state.ctx->gs);
    dist_applied_transfer tables;
    bool changes = false;
    for (size_t i = 0; i < tables.lights.size(); ++i) {
        dist_sampled_function table{{{0, 1}}, {{0, 1}}};
        // They differ where a halftone that is written has its own function. That one counts alone.
        RETURN_UNLESS_OK(sample_procedure(state, transfer[i] == in_force[i] ? transfer[i] : ps_no_value, table));
        std::ranges::copy(table.samples, tables.lights[i].begin());
        changes |= !is_identity(table.samples);
    }
    if (changes) {
        const auto known = std::ranges::find(all_transfers, tables);
        result.applied = known != all_transfers.end() ? &*known : &all_transfers.emplace_back(tables);
    }
    return rip_status::ok;
}

// Makes a result without looking for a known one. The store changes only after the steps that can
// fail, so a call that ended with `again` can simply be repeated.
rip_status rendering_store::capture() {
    rendering_result result{{*state.ctx->gs, state.params}};
    dist_dict entries;
    RETURN_UNLESS_OK(capture_entries(result.source, entries));
    if (result.source.transfer_info == dist_transfer_info::apply)
        RETURN_UNLESS_OK(sample_transfers(result));
    result.entries = record_of(std::move(entries));
    remember(std::move(result));
    return rip_status::ok;
}

rip_status rendering_store::update() {
    const rendering_source source(*state.ctx->gs, state.params);
    // After `renew` a source may be in the list twice. The search starts at the front and so finds
    // the newer result.
    const auto known = std::ranges::find(results, source, &rendering_result::source);
    if (known == results.end())
        return capture();
    // Brings the found result to the front and keeps the order of the others: if C is found in A B
    // C D, this leaves C A B D.
    std::rotate(results.begin(), known, known + 1);
    return rip_status::ok;
}

rip_status rendering_store::renew() {
    // The engine also tells of a state that hasn't changed. The functions of a page model mean the same each time.
    const uint64_t transfers_set = state.ctx->colour->transfers_set;
    // The whole `||` is the condition: an unchanged number or a page model leads to `update`, and
    // only a new number without a page model to `capture`.
    RETURN_UNLESS_OK(transfers_set == transfers_seen || state.ctx->dom ? update() : capture());
    // Set only on success. After `again` the repeated call must still see a difference, or it
    // would settle for an older result of an equal state.
    transfers_seen = transfers_set;
    return rip_status::ok;
}

// If a procedure would have to run, its frame is taken back and a result without entries and
// tables is remembered for this state. The next marks find that one through `update` and don't try
// the procedure again.
rip_status rendering_store::update_at_once() {
    const rip_status status = update();
    if (status != rip_status::again)
        return status;
    ps_pop_frame(state.ctx);
    remember({{*state.ctx->gs, state.params}});
    return rip_status::ok;
}

// Changes the result in front, so `update_at_once` has to come first. The entries are copied,
// because other results may point to the same record. The changed ones belong to this result and
// come back with it when `update` finds its source again.
void rendering_store::override_entry(std::string_view kind, const dist_value& function) {
    const dist_dict*& entries = results.front().entries;
    dist_dict wanted = entries ? *entries : dist_dict{};
    // Any other kind leaves the entries as they are.
    if (kind == "TR" || kind == "BG" || kind == "UCR") {
        wanted[kind] = function;
    } else if (kind.size() == 3 && kind.starts_with("TR") && kind[2] >= '0' && kind[2] <= '3') {
        // A function for one light needs the form with four. If TR is a single function F, "TR2"
        // first makes it F F F F and then replaces the third, for blue. Without a TR the other
        // three become Identity.
        dist_value& transfer = wanted["TR"];
        if (!transfer.as<dist_array>())
            transfer = dist_array(4, transfer.is_null() ? dist_name{"Identity"} : transfer);
        (*transfer.as<dist_array>())[static_cast<size_t>(kind[2] - '0')] = function;
    }
    entries = record_of(std::move(wanted));
}

} // namespace

rip_status dist_capture_plate_function(dist_state& state, ps_value procedure, float_range range, dist_value& result) {
    dist_sampled_function table{{{0, 1}}, {range}};
    RETURN_UNLESS_OK(sample_procedure(state, procedure, table));
    return dist_function_capture_sampled(state, table, result);
}

rip_status dist_capture_transfer_function(dist_state& state, ps_value procedure, dist_value& result) {
    dist_sampled_function table{{{0, 1}}, {{0, 1}}};
    RETURN_UNLESS_OK(sample_procedure(state, procedure, table));
    return dist_transfer_value(state, table, result);
}

// Only a table of exactly 256 samples can be recognised as the identity. One of another length is
// written as a function even if it is a straight line.
rip_status dist_transfer_value(dist_state& state, const dist_sampled_function& table, dist_value& result) {
    if (table.samples.size() != 256 || !is_identity(table.samples))
        return dist_function_capture_sampled(state, table, result);
    result = dist_name{"Identity"};
    return rip_status::ok;
}

// Nothing has to be kept alive here, since each attempt reads the graphics state anew. After
// `again` both steps are repeated, the default spaces first.
rip_status dist_rendering_prepare(dist_state& state) {
    return dist_prepare(state, ps_null, [&state] {
        RETURN_UNLESS_OK(dist_cspace_page_defaults(state));
        return state.part<rendering_store>().renew();
    });
}

// Capturing writes objects, which fixes the parameters of the file. So it is left to the next mark wherever it can be.
rip_status dist_rendering_params_changed(dist_state& state) {
    const rendering_source source(*state.ctx->gs, state.params);
    const auto needs_interpreter = [&state](ps_value procedure) {
        return does_something(procedure) && !procedure_function(state.ctx, {procedure, {{0, 1}}});
    };
    // The procedures are tested whether the parameters ask for them or not, so a state may be
    // captured here for one that isn't written.
    if (!(source.preserves_halftone && source.halftone) && std::ranges::none_of(source.objects(), needs_interpreter))
        return rip_status::ok;
    return dist_prepare(state, ps_null, [&state] { return state.part<rendering_store>().update(); });
}

rip_status dist_rendering_override(dist_state& state, std::string_view kind, const dist_value& function) {
    rendering_store& store = state.part<rendering_store>();
    // Brings the result of the present state to the front; otherwise the function would go to that
    // of another state.
    RETURN_IF_FAILED(store.update_at_once());
    store.override_entry(kind, function);
    return rip_status::ok;
}

// The entries may be null. The record stays valid when the state changes, as records are neither
// altered nor removed.
rip_status dist_rendering_entries(dist_content& content, const dist_dict*& entries) {
    rendering_store& store = content.state.part<rendering_store>();
    RETURN_IF_FAILED(store.update_at_once());
    entries = store.current().entries;
    return rip_status::ok;
}

rip_status dist_transfer_to_apply(dist_state& state, const dist_space& space, const dist_applied_transfer*& result) {
    result = nullptr;
    // An indexed space is judged by its base, since the functions act on the colours in the
    // palette and not on the indexes.
    const dist_space& device = space.kind == dist_space_kind::indexed ? *space.base : space;
    if (state.params.transfer_function_info != dist_transfer_info::apply ||
        (device.kind != dist_space_kind::device && device.lights.empty()))
        return rip_status::ok;
    rendering_store& store = state.part<rendering_store>();
    RETURN_IF_FAILED(store.update_at_once());
    result = store.current().applied;
    return rip_status::ok;
}

} // namespace rip
