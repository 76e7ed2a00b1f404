// User paths: paths as operands, and the cache of their regions.
#include "rip/graphics/gstate.h"
#include "rip/graphics/operators.h"
#include "rip/graphics/path.h"
#include "rip/graphics/upathcache.h"
#include "rip/kernel/numbers.h"
#include "rip/kernel/stackops.h"
#include "rip/kernel/vm.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>
#include <optional>
#include <utility>

namespace rip {
namespace {

// The values are the bytes of an encoded user path, and they also index step_operands here and the
// names in step_of. A new order must be made in all three places, and ucache must stay last,
// because run_encoded takes it for the highest valid code.
enum class step : uint8_t {
    setbbox,
    moveto,
    rmoveto,
    lineto,
    rlineto,
    curveto,
    rcurveto,
    arc,
    arcn,
    arct,
    closepath,
    ucache,
};
constexpr int step_operands[] = {4, 2, 2, 2, 2, 6, 6, 5, 5, 5, 0, 0};
constexpr uint8_t repeat_base = 32; // larger codes repeat the next one

// The caller must see to it that v holds as many numbers as step_operands gives for the step. The
// first switch takes the steps that work without a current point; the others fail with
// nocurrentpoint.
rip_status run_step(rip_context* ctx, step what, const float* v) {
    gstate* gs = ctx->gs;
    device_point t1, t2;
    switch (what) {
    case step::setbbox:
        return path_setbbox(ctx, v[0], v[1], v[2], v[3]);
    case step::moveto:
        return path_moveto(ctx, v[0], v[1]);
    case step::ucache:
        gs->path->flags |= path_user_cached;
        return rip_status::ok;
    case step::arc:
    case step::arcn:
        return path_arc(ctx, v[0], v[1], v[2], v[3], v[4], what == step::arcn);
    default:
        break;
    }
    if (!gs->has_current_point())
        return rip_status::nocurrentpoint;
    switch (what) {
    case step::rmoveto:
        return path_rmoveto(ctx, v[0], v[1]);
    case step::lineto:
        return path_lineto_user(ctx, v[0], v[1]);
    case step::rlineto:
        return path_rlineto(ctx, v[0], v[1]);
    case step::curveto:
        return path_curveto_user(ctx, v[0], v[1], v[2], v[3], v[4], v[5]);
    case step::rcurveto:
        return path_rcurveto(ctx, v[0], v[1], v[2], v[3], v[4], v[5]);
    case step::arct:
        return path_arct(ctx, v[0], v[1], v[2], v[3], v[4], t1, t2);
    // Only closepath is left for this case. The current point goes back to where the subpath
    // began.
    default: {
        const rip_status status = path_close(ctx);
        gs->current_point = gs->subpath_start;
        return status;
    }
    }
}

// ----- encoded numbers

constexpr uint8_t number_string = 149;

// After the mark byte come a byte for the form, two bytes for the count, and then the numbers. An
// empty string is accepted as no numbers, and bytes past the last number are ignored.
bool decode(std::string_view text, std::vector<float>& numbers) {
    if (text.empty())
        return true;
    const auto byte = [&text](size_t i) { return static_cast<uint8_t>(text[i]); };
    if (text.size() < 4 || byte(0) != number_string)
        return false;
    // For 0xA2 the high bit says that low bytes come first, and the form is 34: two bytes for each
    // number, with two bits of fraction. The integer 10 then stands for 2.5.
    const bool low_first = byte(1) & 0x80;
    const int form = byte(1) & 0x7F;
    const auto read = [&](size_t at, size_t n) {
        uint32_t v = 0;
        for (size_t i = 0; i < n; ++i)
            v = v << 8 | byte(low_first ? at + n - 1 - i : at + i);
        return v;
    };
    const size_t count = read(2, 2), size = form >= 32 && form < 48 ? 2 : 4;
    // The count comes from two bytes and is at most 65535, so this sum can't overflow, and the
    // check keeps read within the text.
    if (form > 49 || text.size() < 4 + count * size)
        return false;
    numbers.reserve(count);
    for (size_t i = 0; i < count; ++i) {
        const uint32_t v = read(4 + i * size, size);
        if (form >= 48)
            numbers.push_back(std::bit_cast<float>(v));
        else if (size == 2)
            numbers.push_back(std::ldexp(static_cast<float>(static_cast<int16_t>(v)), -(form - 32)));
        else
            numbers.push_back(std::ldexp(static_cast<float>(static_cast<int32_t>(v)), -form));
    }
    return true;
}

// ----- the two forms

rip_status run_encoded(rip_context* ctx, const ps_array* userpath) {
    const ps_value data = userpath->items[0], codes = userpath->items[1];
    if (!ps_is_string(codes) || !(ps_is_string(data) || ps_is_array(data)))
        return rip_status::typecheck;
    if (!codes.object()->readable() || !data.object()->readable())
        return rip_status::invalidaccess;
    const std::string_view text = codes.as<ps_string>()->text();
    std::vector<float> numbers;
    if (text.size() < 4 || (ps_is_string(data) && data.as<ps_string>()->length == 0))
        return rip_status::typecheck;
    if (rip_status status = upath_numbers(data, numbers); status != rip_status::ok)
        return status;

    size_t used = 0;
    int repeat = 1;
    bool boxed = false;
    for (size_t i = 0; i < text.size(); ++i) {
        const auto code = static_cast<uint8_t>(text[i]);
        // The bytes 35 and 3 run lineto three times and use six numbers. Of several repeat codes
        // in a row the last one counts, and 32 itself falls through to the typecheck below.
        if (code > repeat_base) {
            repeat = code - repeat_base;
            continue;
        }
        if (code > static_cast<uint8_t>(step::ucache))
            return rip_status::typecheck;
        const auto what = static_cast<step>(code);
        // ucache may only be the first byte, and setbbox the first or second. Other steps must
        // wait for setbbox, which boxed records.
        if ((what == step::ucache && i != 0) || (what == step::setbbox && i > 1))
            return rip_status::typecheck;
        if (what == step::setbbox)
            boxed = true;
        else if (what != step::ucache && !boxed)
            return rip_status::rangecheck;
        for (; repeat > 0; --repeat) {
            const auto n = static_cast<size_t>(step_operands[code]);
            // This must come before run_step, which reads its operands without knowing where the
            // numbers end.
            if (used + n > numbers.size())
                return rip_status::rangecheck;
            if (rip_status status = run_step(ctx, what, numbers.data() + used); status != rip_status::ok)
                return status;
            used += n;
        }
        // The loop has counted repeat down to 0, and without this the next step would not run at
        // all.
        repeat = 1;
    }
    return rip_status::ok;
}

// Both the name and the number of operands must fit, so a moveto after three numbers gives
// nothing, and run_plain turns that into a typecheck.
std::optional<step> step_of(ps_value name, int operands) {
    static constexpr ps_value names[] = {"setbbox"_n,  "moveto"_n, "rmoveto"_n, "lineto"_n, "rlineto"_n,   "curveto"_n,
                                         "rcurveto"_n, "arc"_n,    "arcn"_n,    "arct"_n,   "closepath"_n, "ucache"_n};
    for (size_t i = 0; i < std::size(names); ++i)
        if (names[i] == name && step_operands[i] == operands)
            return static_cast<step>(i);
    return {};
}

rip_status run_plain(rip_context* ctx, const ps_array* userpath) {
    if (userpath->length <= 4)
        return rip_status::typecheck;
    float pending[7];
    int count = 0;
    bool boxed = false;
    for (uint32_t i = 0; i < userpath->length; ++i) {
        ps_value element = userpath->items[i];
        if (element.is_number()) {
            // No step takes more than six numbers. A seventh still fits into pending, but then
            // step_of finds no match, and an eighth is refused at once.
            if (count == 7)
                return rip_status::typecheck;
            pending[count++] = ps_number_to_float(element);
            continue;
        }
        // In a procedure that went through bind, operators stand in place of their names. Taking
        // the name lets step_of treat both alike.
        if (ps_is_operator(element))
            element = element.as<ps_operator>()->name;
        // The four numbers of the box are elements 0 to 3, so setbbox is element 4, or 5 after
        // ucache. With ucache the shortest path thus has six elements.
        const std::optional<step> what = element.is_name() ? step_of(element.literal(), count) : std::nullopt;
        if (!what || (*what == step::ucache && (i != 0 || userpath->length < 6)) ||
            (*what == step::setbbox && i != 4 && i != 5) || (*what != step::setbbox && *what != step::ucache && !boxed))
            return rip_status::typecheck;
        const rip_status status = run_step(ctx, *what, pending);
        if (status != rip_status::ok)
            return *what == step::setbbox ? rip_status::typecheck : status;
        boxed |= *what == step::setbbox;
        count = 0;
    }
    return rip_status::ok;
}

// Where the path ends without a segment, a break carries the point.
rip_status mark_end(rip_context* ctx) {
    const gstate* gs = ctx->gs;
    rip_path* path = gs->path;
    const device_point at = gs->current_point;
    // add_userpath puts the old current point back into gs afterwards, so the end of this path is
    // lost unless a slot holds it. This one has the point as both its start and its end.
    const path_slot point{at.x, at.y, at.x, at.y};
    if (path->flags & path_box_pending) {
        path_slot* slot = path_seg_append_to(ctx, path, path_op::move);
        if (!slot)
            return rip_status::VMerror;
        *slot = point;
    } else if (!path->empty() && path->last_op() != path_op::move) {
        const path_slot& last = path->slots[path->count - 1];
        if (last.x1 != at.x || last.y1 != at.y) {
            path_slot* slot = path_seg_append_to(ctx, path, path_op::move);
            if (!slot)
                return rip_status::VMerror;
            *slot = point;
        }
    }
    return rip_status::ok;
}

// Builds the user path at the end of another one, which nobody else knows: an error then leaves nothing behind.
rip_status add_userpath(rip_context* ctx, ps_value userpath, ps_owner<rip_path*>& path) {
    const auto* array = userpath.as<ps_array>();
    if (!array->readable())
        return rip_status::invalidaccess;
    if (!path)
        return rip_status::VMerror;
    gstate* gs = ctx->gs;
    path->flags &= ~path_box_fixed;
    // The steps work on gs->path, so the new path stands there while they run. From here to the
    // exchange below there must be no early return, or gs would keep the wrong path, matrix and
    // point.
    rip_path* const before = std::exchange(gs->path, path.release());

    const rip_matrix ctm = gs->ctm;
    const device_point point = gs->current_point, start = gs->subpath_start;
    const uint32_t had_point = gs->state_flags & state_current_point;
    // The user path begins without a current point even where the caller has one, so a lineto
    // before its first moveto fails.
    gs->state_flags &= ~state_current_point;
    // Whole pixels, so that equal paths elsewhere differ by whole pixels too.
    gs->ctm.tx = static_cast<float>(std::floor(ctm.tx + 0.5));
    gs->ctm.ty = static_cast<float>(std::floor(ctm.ty + 0.5));

    rip_status status = array->length == 2 ? run_encoded(ctx, array) : run_plain(ctx, array);
    if (status == rip_status::ok)
        status = mark_end(ctx);

    path = {ctx, std::exchange(gs->path, before)};
    gs->ctm = ctm;
    gs->current_point = point;
    gs->subpath_start = start;
    gs->state_flags = (gs->state_flags & ~state_current_point) | had_point;
    return status;
}

} // namespace

rip_status upath_numbers(ps_value source, std::vector<float>& numbers) {
    if (ps_is_string(source))
        return decode(source.as<ps_string>()->text(), numbers) ? rip_status::ok : rip_status::typecheck;
    if (!ps_is_array(source))
        return rip_status::typecheck;
    const auto* array = source.as<ps_array>();
    numbers.resize(array->length);
    for (uint32_t i = 0; i < array->length; ++i)
        if (!ps_get_float(array->items[i], &numbers[i]))
            return rip_status::typecheck;
    return rip_status::ok;
}

rip_status upath_build(rip_context* ctx, ps_value userpath, ps_owner<rip_path*>& result) {
    result = path_new(ctx, 20);
    return add_userpath(ctx, userpath, result);
}

// All the work is done on a copy, and gs->path is replaced only after it has succeeded, so an
// error leaves the current path whole.
rip_status upath_append(rip_context* ctx, ps_value userpath) {
    gstate* gs = ctx->gs;
    ps_owner path = path_copy(ctx, gs->path, false);
    if (const rip_status status = add_userpath(ctx, userpath, path); status != rip_status::ok)
        return status;
    // add_userpath cleared path_box_fixed in the copy, so the flag is taken over from the path
    // that is replaced.
    path->flags = static_cast<uint16_t>((path->flags & ~path_box_fixed) | (gs->path->flags & path_box_fixed));
    ps_replace(ctx, gs->path, std::move(path));
    return rip_status::ok;
}

// ----- the cache

namespace {

// Fills need only the flatness, as the slots already hold device coordinates. The outline of a
// stroke also depends on the pen and the matrix. The matrix's translation isn't among these: the
// lookup accounts for it by moving the region.
constexpr uint32_t stroke_parameters = diff_stroke_adjust | diff_cap | diff_join | diff_flatness | diff_miter_limit |
                                       diff_line_width | diff_ctm_shape | diff_dash;

// The limits keep the result within int32_t, and also the difference of two such results, at most
// 2e9, which the lookup takes.
int32_t rounded(float v) { return static_cast<int32_t>(std::lround(std::clamp(v, -1e9F, 1e9F))); }

// The bytes are taken off first, because the entry is gone after erase. Removal must go through
// here to keep the system's total right.
void forget(rip_context* ctx, upath_cache& cache, std::list<upath_cache::entry>::iterator entry) {
    ctx->system->cur_upath_cache -= entry->bytes;
    cache.entries.erase(entry);
}

// The path a must be b moved by exactly (dx, dy): with dx = 30, a slot from x 10 to 20 in b
// matches one from 40 to 50 in a. For move and glyph only the ops are compared, not the slots.
bool same_but_moved(const rip_path* a, const rip_path* b, float dx, float dy) {
    if (a->count != b->count || !std::equal(a->ops, a->ops + a->count, b->ops))
        return false;
    for (uint32_t i = 0; i < a->count; ++i) {
        const path_slot &s = a->slots[i], &t = b->slots[i];
        if (a->ops[i] != path_op::move && a->ops[i] != path_op::glyph &&
            !(s == path_slot{t.x0 + dx, t.y0 + dy, t.x1 + dx, t.y1 + dy}))
            return false;
    }
    return true;
}

} // namespace

void path_region_cache_store(rip_context* ctx, rip_path* path, region* shape) {
    auto& cache = ctx->graphics->upaths;
    if (!cache)
        cache = std::make_unique<upath_cache>();
    // The cost is counted in bytes: a region of 10 rows and 20 x values costs (40 + 20 + 20) * 4 =
    // 320. A region over either limit is passed over, and the caller isn't told.
    const int64_t cost = (4LL * shape->row_count + shape->x_count + 20) * 4, most = ctx->system->max_upath_cache;
    if (cost > ctx->params.max_upath_item || cost > most)
        return;
    // New entries and hits go to the front, so the back holds the one that was unused for longest.
    while (ctx->system->cur_upath_cache + cost > most)
        forget(ctx, *cache, std::prev(cache->entries.end()));
    ps_owner key = path_copy(ctx, path, false); // its owner may go on to change the path
    if (!key)
        return;
    const gstate* gs = ctx->gs;
    cache->entries.push_front({std::move(key), ps_share(ctx, shape), *gs, rounded(gs->ctm.tx), rounded(gs->ctm.ty),
                               static_cast<int32_t>(cost)});
    ctx->system->cur_upath_cache += static_cast<int32_t>(cost);
}

region* path_region_cache_lookup(rip_context* ctx, const rip_path* path, fill_rule rule) {
    auto& cache = ctx->graphics->upaths;
    if (!cache)
        return nullptr;
    const gstate* gs = ctx->gs;
    const int32_t tx = rounded(gs->ctm.tx), ty = rounded(gs->ctm.ty);
    const uint32_t parameters = rule == fill_rule::stroke ? stroke_parameters : uint32_t{diff_flatness};
    for (auto entry = cache->entries.begin(); entry != cache->entries.end(); ++entry) {
        // An entry stored at tx = 100 and looked up at tx = 130 gives dx = 30, and its region is
        // moved by as many pixels.
        const int32_t dx = tx - entry->tx, dy = ty - entry->ty;
        if (entry->shape->rule != rule || gs_param_diff(*gs, entry->state, parameters) ||
            !same_but_moved(path, entry->path, static_cast<float>(dx), static_cast<float>(dy)))
            continue;
        cache->entries.splice(cache->entries.begin(), cache->entries, entry);
        ps_owner shape = entry->shape;
        region* moved = region_translate(ctx, shape, dx, dy);
        if (moved)
            static_cast<void>(shape.release()); // region_translate has taken it over.
        return moved;
    }
    return nullptr;
}

// Entries go one by one through forget so that cur_upath_cache falls with them. The empty cache
// object stays.
void upath_cache_clear(rip_context* ctx) {
    if (auto& cache = ctx->graphics->upaths)
        while (!cache->entries.empty())
            forget(ctx, *cache, cache->entries.begin());
}

// ----- insideness

namespace {

// The point is in user space and counts as the whole pixel it falls into. Both operands are popped
// only on success, so after an error they are still there.
rip_status point_inside(rip_context* ctx, const region* shape, bool& inside) {
    float x, y;
    if (!ps_has_operands(ctx, 2))
        return rip_status::stackunderflow;
    if (!ps_get_float(ctx->op[-1], &x) || !ps_get_float(*ctx->op, &y))
        return rip_status::typecheck;
    if (!mtx_transform(ctx->gs->ctm, x, y, x, y))
        return rip_status::rangecheck;
    // The bounds are compared in floats, and only a point within them is cast to int32_t, which
    // couldn't hold a far one.
    const float px = std::floor(x), py = std::floor(y);
    inside = false;
    if (!shape->empty() && px >= static_cast<float>(shape->x0) && px < static_cast<float>(shape->x1) &&
        py >= static_cast<float>(shape->y0) && py < static_cast<float>(shape->y1)) {
        const region_row* row = region_row_find(shape, static_cast<int32_t>(py));
        const std::span<const int32_t> xs = shape->band(static_cast<int32_t>(row - shape->rows));
        // The values are pairs of a start and an end that is itself outside: a span from 10 to 13
        // holds pixel 12 but not 13.
        for (size_t i = 0; i < xs.size(); i += 2)
            inside |= static_cast<float>(xs[i]) <= px && px < static_cast<float>(xs[i + 1]);
    }
    ps_pop(ctx, 2);
    return rip_status::ok;
}

// Does the shape reach into the user path on top?
rip_status aperture_inside(rip_context* ctx, region* shape, bool& inside) {
    ps_owner<rip_path*> path;
    RETURN_IF_FAILED(upath_build(ctx, *ctx->op, path));
    ps_owner<region*> aperture;
    RETURN_IF_FAILED(path_to_region(ctx, path, fill_rule::nonzero, nullptr, nullptr, aperture));
    const region* common = region_intersect(ctx, aperture, shape, region_result::borrowed);
    if (!common)
        return rip_status::VMerror;
    inside = !common->empty();
    ps_pop(ctx);
    return rip_status::ok;
}

rip_status test_inside(rip_context* ctx, rip_path* path, fill_rule rule, bool& inside) {
    ps_owner<region*> shape;
    RETURN_IF_FAILED(path_to_region(ctx, path, rule, nullptr, nullptr, shape));
    if (!ps_has_operands(ctx, 1))
        return rip_status::stackunderflow;
    return ps_is_array(*ctx->op) ? aperture_inside(ctx, shape, inside) : point_inside(ctx, shape, inside);
}

rip_status op_in(rip_context* ctx, ps_object* self) {
    bool inside;
    // The variant is the number in the operator's row of upath_operators, so the rows must agree
    // with the values of fill_rule.
    const rip_status status = test_inside(ctx, ctx->gs->path, static_cast<fill_rule>(operator_variant(self)), inside);
    return status == rip_status::ok ? ps_push(ctx, ps_value::of_bool(inside)) : status;
}

// The tested user path lies above what is tested, and for strokes perhaps a matrix on top.
rip_status op_inu(rip_context* ctx, ps_object* self) {
    const auto rule = static_cast<fill_rule>(operator_variant(self));
    gstate* gs = ctx->gs;
    float e[6];
    if (!ps_has_operands(ctx, 1))
        return rip_status::stackunderflow;
    const bool matrix = rule == fill_rule::stroke && ps_has_operands(ctx, 2) && ps_get_float_array(*ctx->op, e, 6);
    const int above = 1 + matrix;
    const ps_value userpath = ctx->op[-int{matrix}];
    if (!ps_is_array(userpath))
        return rip_status::typecheck;
    ps_owner<rip_path*> path;
    RETURN_IF_FAILED(upath_build(ctx, userpath, path));
    // The user path has been built by now, so the matrix changes only the pen and not the points.
    // The old matrix comes back before the status is examined, so that an error doesn't leave the
    // pen's in force.
    const rip_matrix before = gs->user_ctm;
    if (matrix) {
        rip_matrix pen;
        mtx_concat(pen, {e[0], e[1], e[2], e[3], e[4], e[5]}, before);
        gs_set_ctm_of(ctx, gs, pen);
    }
    ps_owner<region*> shape;
    rip_status status = path_to_region(ctx, path, rule, nullptr, nullptr, shape);
    if (matrix)
        gs_set_ctm_of(ctx, gs, before);
    if (status != rip_status::ok)
        return status;

    // Set aside what lies above the operand; an error puts it back.
    ps_value aside[2];
    for (int i = 0; i < above; ++i)
        aside[i] = *ctx->op--;
    bool inside = false;
    if (!ps_has_operands(ctx, 1))
        status = rip_status::stackunderflow;
    else
        status = ps_is_array(*ctx->op) ? aperture_inside(ctx, shape, inside) : point_inside(ctx, shape, inside);
    if (status != rip_status::ok) {
        for (int i = above; i-- > 0;)
            *++ctx->op = aside[i];
        return status;
    }
    // Lowering ctx->op left the references of these values in place, so they are dropped here once
    // nothing needs them.
    for (int i = 0; i < above; ++i)
        ps_unref(ctx, aside[i]);
    return ps_push(ctx, ps_value::of_bool(inside));
}

rip_status op_setucacheparams(rip_context* ctx, ps_object*) {
    const int depth = ps_count_to_mark(ctx);
    if (depth < 0)
        return rip_status::unmatchedmark;
    if (depth) {
        int32_t limit;
        if (!ps_get_int_exact(ctx->op[1 - depth], &limit))
            return rip_status::typecheck;
        if (limit < 0 || limit > ctx->system->max_upath_cache)
            return rip_status::rangecheck;
        ctx->params.max_upath_item = limit;
    }
    ps_pop(ctx, depth + 1);
    return rip_status::ok;
}

rip_status op_ucachestatus(rip_context* ctx, ps_object*) {
    // Room for the mark and five numbers is made at once, so the pushes below need no checks.
    if (rip_status status = ps_ostack_reserve(ctx, 6); status != rip_status::ok)
        return status;
    const upath_cache* cache = ctx->graphics->upaths.get();
    *++ctx->op = ps_mark;
    for (int64_t v : {int64_t{ctx->system->cur_upath_cache}, int64_t{ctx->system->max_upath_cache},
                      cache ? static_cast<int64_t>(cache->entries.size()) : int64_t{0}, int64_t{0},
                      int64_t{ctx->params.max_upath_item}})
        *++ctx->op = ps_value::of_int(v);
    return rip_status::ok;
}

rip_status op_ucache(rip_context*, ps_object*) { return rip_status::ok; } // counts only within user paths

} // namespace

const operator_row upath_operators[] = {
    {"infill", op_in, 0},
    {"ineofill", op_in, 1},
    {"instroke", op_in, 2},
    {"inufill", op_inu, 0},
    {"inueofill", op_inu, 1},
    {"inustroke", op_inu, 2},
    {"setucacheparams", op_setucacheparams},
    {"ucachestatus", op_ucachestatus},
    {"ucache", op_ucache},
    {"pathforall", op_pathforall},
    {"upath", op_upath},
    {},
};

} // namespace rip
