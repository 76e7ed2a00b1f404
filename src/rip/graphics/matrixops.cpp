// Operators of matrices and the current transformation.
#include "rip/graphics/gstate.h"
#include "rip/graphics/operators.h"
#include "rip/kernel/angles.h"
#include "rip/kernel/numbers.h"
#include "rip/kernel/vm.h"

#include <algorithm>

namespace rip {
namespace {

// Implements the PostScript operators that create, fill, multiply and invert matrix arrays, change
// the current transformation, and map coordinates through it. Array operands are read into a
// rip_matrix, and results go back into an array through store, or into the graphics state. Several
// operator names share one function, which picks its case by the variant number from the table at
// the end. Operands stay on the stack until the work has succeeded, so an operator that fails
// leaves them there.
bool read_matrix(ps_value v, rip_matrix& m) {
    float e[6];
    if (!ps_get_float_array(v, e, 6))
        return false;
    m = {e[0], e[1], e[2], e[3], e[4], e[5]};
    return true;
}

// Numbers need no releasing; what the array held may.
rip_status store(rip_context* ctx, ps_value target, const ps_value (&elements)[6]) {
    // Callers have already made sure that the target is a writable array of exactly six elements;
    // nothing here tests it again.
    auto* array = target.as<ps_array>();
    // This has to succeed before the first element changes, so that a failure leaves the array's
    // contents whole.
    if (rip_status status = vm_array_prepare_write(ctx, array); status != rip_status::ok)
        return status;
    for (int i = 0; i < 6; ++i) {
        // The new element goes in before the old one is released, so the array never holds a value
        // that is already gone.
        const ps_value old = array->items[i];
        array->items[i] = elements[i];
        ps_unref(ctx, old);
    }
    return rip_status::ok;
}

// Writes six reals, even for whole numbers: identmatrix stores 1.0 where the array made by
// op_matrix holds the integer 1.
rip_status store_matrix(rip_context* ctx, ps_value target, const rip_matrix& m) {
    return store(ctx, target,
                 {ps_value::of_real(m.a), ps_value::of_real(m.b), ps_value::of_real(m.c), ps_value::of_real(m.d),
                  ps_value::of_real(m.tx), ps_value::of_real(m.ty)});
}

// Only the length counts. The elements may be of any type, because a target's old contents are
// overwritten, not read.
bool is_matrix_array(ps_value v) { return ps_is_array(v) && v.as<ps_array>()->length == 6; }

rip_status op_matrix(rip_context* ctx, ps_object*) {
    // Room on the stack is secured before the array is allocated, so the push at the end has its
    // slot.
    if (rip_status status = ps_ostack_reserve(ctx, 1); status != rip_status::ok)
        return status;
    ps_array* array = ps_array_new(ctx, 6, ctx->vm_mode);
    if (!array)
        return rip_status::VMerror;
    // The comparison yields 1 for elements 0 and 3 and 0 for the rest: 1 0 0 1 0 0.
    for (uint32_t i = 0; i < 6; ++i)
        array->items[i] = ps_value::of_int(i == 0 || i == 3);
    return ps_push(ctx, array);
}

enum stored_matrix { stored_identity, stored_default, stored_current };

rip_status op_store_matrix(rip_context* ctx, ps_object* self) {
    if (!ps_has_operands(ctx, 1))
        return rip_status::stackunderflow;
    const ps_value target = *ctx->op;
    if (!is_matrix_array(target))
        return rip_status::typecheck;
    if (!target.object()->writable())
        return rip_status::invalidaccess;
    // Nothing is popped in any case: the filled array stays on the stack as the result.
    switch (operator_variant(self)) {
    case stored_identity:
        return store_matrix(ctx, target, identity_matrix);
    case stored_default:
        return store_matrix(ctx, target, gs_default_matrix(ctx->gs));
    default:
        return store_matrix(ctx, target, ctx->gs->user_ctm);
    }
}

rip_status op_setmatrix(rip_context* ctx, ps_object* self) {
    rip_matrix m;
    if (!ps_has_operands(ctx, 1))
        return rip_status::stackunderflow;
    if (!read_matrix(*ctx->op, m))
        return rip_status::typecheck;
    // The operand is applied before the current matrix, so it works in user space: with a current
    // scale of 2, concatenating a shift by 10 moves the origin by 20 device units.
    if (operator_variant(self)) { // concat
        rip_matrix product;
        mtx_concat(product, m, ctx->gs->user_ctm);
        m = product;
    }
    gs_set_ctm_of(ctx, ctx->gs, m);
    ps_pop(ctx);
    return rip_status::ok;
}

rip_status op_initmatrix(rip_context* ctx, ps_object*) {
    gs_set_ctm_of(ctx, ctx->gs, gs_default_matrix(ctx->gs));
    return rip_status::ok;
}

rip_status op_concatmatrix(rip_context* ctx, ps_object*) {
    if (!ps_has_operands(ctx, 3))
        return rip_status::stackunderflow;
    rip_matrix m1, m2, product;
    const ps_value target = ctx->op[0];
    // From the bottom up the operands are the first factor, the second factor and the target.
    if (!read_matrix(ctx->op[-2], m1) || !read_matrix(ctx->op[-1], m2) || !ps_is_array(target))
        return rip_status::typecheck;
    if (!target.object()->writable())
        return rip_status::invalidaccess;
    // Here a wrong length is a rangecheck, while op_store_matrix reports a typecheck for it.
    if (!is_matrix_array(target))
        return rip_status::rangecheck;
    mtx_concat(product, m1, m2);
    // Both factors were copied out beforehand, so the target may be the same array as one of them.
    if (rip_status status = store_matrix(ctx, target, product); status != rip_status::ok)
        return status;
    // Brings the target to the lowest of the three slots, and the pop then drops both factors: m1
    // m2 target becomes target m2 m1, then target.
    std::swap(ctx->op[0], ctx->op[-2]);
    ps_pop(ctx, 2);
    return rip_status::ok;
}

rip_status op_invertmatrix(rip_context* ctx, ps_object*) {
    if (!ps_has_operands(ctx, 2))
        return rip_status::stackunderflow;
    rip_matrix m;
    const ps_value target = ctx->op[0];
    if (!read_matrix(ctx->op[-1], m) || !ps_is_array(target))
        return rip_status::typecheck;
    if (!is_matrix_array(target))
        return rip_status::rangecheck;
    if (!target.object()->writable())
        return rip_status::invalidaccess;
    const float det = m.d * m.a - m.c * m.b;
    if (det == 0)
        return rip_status::undefinedresult;
    // For 2 0 0 4 6 8 the determinant is 8, and the inverse is 0.5 0 0 0.25 -3 -2.
    const rip_matrix inverse{m.d / det,
                             -m.b / det,
                             -m.c / det,
                             m.a / det,
                             -(m.tx * m.d - m.ty * m.c) / det,
                             (m.tx * m.b - m.ty * m.a) / det};
    if (rip_status status = store_matrix(ctx, target, inverse); status != rip_status::ok)
        return status;
    std::swap(ctx->op[0], ctx->op[-1]);
    ps_pop(ctx);
    return rip_status::ok;
}

enum edit { edit_translate, edit_scale, edit_rotate };

// In place, or (with an array of six on top) as a matrix of its own.
rip_status op_edit_ctm(rip_context* ctx, ps_object* self) {
    const int variant = operator_variant(self), numbers = variant == edit_rotate ? 1 : 2;
    // An array of six on top selects the matrix form. An array of another length is not
    // recognised, and is read as if it were a number operand.
    const bool to_matrix = ps_has_operands(ctx, 1) && is_matrix_array(*ctx->op);
    if (!ps_has_operands(ctx, numbers + to_matrix))
        return rip_status::stackunderflow;
    float v[2] = {0, 0};
    // The index counts up to the topmost number, below the matrix if there is one. Two numbers sit
    // at -1 and 0 without a matrix, at -2 and -1 with it.
    for (int i = 0; i < numbers; ++i)
        if (!ps_get_float(ctx->op[i + 1 - numbers - to_matrix], &v[i]))
            return rip_status::typecheck;
    const float sine = variant == edit_rotate ? sin_deg(v[0]) : 0, cosine = variant == edit_rotate ? cos_deg(v[0]) : 0;

    if (to_matrix) {
        const ps_value target = *ctx->op, zero = ps_value::of_int(0), one = ps_value::of_int(1);
        if (!target.object()->writable())
            return rip_status::invalidaccess;
        const ps_value x = ps_value::of_real(v[0]), y = ps_value::of_real(v[1]);
        const ps_value cos_value = ps_value::of_real(cosine);
        rip_status status;
        if (variant == edit_translate)
            status = store(ctx, target, {one, zero, zero, one, x, y});
        else if (variant == edit_scale)
            status = store(ctx, target, {x, zero, zero, y, zero, zero});
        else
            status = store(ctx, target,
                           {cos_value, ps_value::of_real(sine), ps_value::of_real(-sine), cos_value, zero, zero});
        if (status != rip_status::ok)
            return status;
        // After this step `op` points at the first number, and the target lies `numbers` slots
        // above. The numbers are released, and the target moves down into the lowest slot together
        // with the reference that the stack held.
        ctx->op -= numbers; // numbers: nothing to release but boxed integers
        for (int i = 0; i < numbers; ++i)
            ps_unref(ctx, ctx->op[i]);
        *ctx->op = target;
        return rip_status::ok;
    }

    // From here on the current matrix changes in place, as if the new transformation were
    // multiplied in front of it. Where its fields are written directly, gs_user_ctm_edited has to
    // follow.
    rip_matrix& m = ctx->gs->user_ctm;
    if (variant == edit_translate) {
        // The shift is given in user units, so it passes through the linear part first: with a =
        // 2, c = 0 and tx = 5, a translation by 10 gives tx = 25.
        m.tx = v[0] * m.a + v[1] * m.c + m.tx;
        m.ty = v[0] * m.b + v[1] * m.d + m.ty;
        gs_user_ctm_edited(ctx);
    } else if (variant == edit_scale) {
        gs_scale_ctm(ctx, v[0], v[1]);
    } else {
        // Each of the first four results needs old values of a to d, so the whole matrix is built
        // before it is assigned. Rotating the identity by 90 degrees gives 0 1 -1 0.
        m = {m.c * sine + m.a * cosine,
             m.d * sine + m.b * cosine,
             m.c * cosine - m.a * sine,
             m.d * cosine - m.b * sine,
             m.tx,
             m.ty};
        gs_user_ctm_edited(ctx);
    }
    ps_pop(ctx, numbers);
    return rip_status::ok;
}

enum mapping { map_point, map_distance, unmap_point, unmap_distance };

rip_status op_transform(rip_context* ctx, ps_object* self) {
    if (!ps_has_operands(ctx, 2))
        return rip_status::stackunderflow;
    rip_matrix m = ctx->gs->user_ctm;
    // `m` already holds the current matrix, and read_matrix overwrites it only on success, so it
    // is the fallback when no matrix is given. The flag then counts as one more operand.
    const bool given = read_matrix(*ctx->op, m);
    if (!ps_has_operands(ctx, 2 + given))
        return rip_status::stackunderflow;
    // Points at y whether or not a matrix lies above it; x is one slot below.
    ps_value* const top = ctx->op - given;
    float x, y;
    if (!ps_get_float(top[-1], &x) || !ps_get_float(top[0], &y))
        return rip_status::typecheck;
    bool finite;
    switch (operator_variant(self)) {
    case map_point:
        finite = mtx_transform(m, x, y, x, y);
        break;
    case map_distance:
        finite = mtx_dtransform(m, x, y, x, y);
        break;
    case unmap_point:
        finite = mtx_itransform(m, x, y, x, y);
        break;
    default:
        finite = mtx_idtransform(m, x, y, x, y);
        break;
    }
    // This is also the way out when an inverse mapping meets a singular matrix. The stack has not
    // been touched yet.
    if (!finite)
        return rip_status::rangecheck;
    if (given)
        ps_pop(ctx);
    // The two results take over the slots of x and y, so no extra room on the stack is needed.
    ps_replace(ctx, top[-1], ps_value::of_real(x));
    ps_replace(ctx, top[0], ps_value::of_real(y));
    return rip_status::ok;
}

} // namespace

// The third field is the variant that the shared functions switch on; for op_setmatrix any value
// but 0 means concat. The empty row closes the table, so new operators go before it.
const operator_row matrix_operators[] = {
    {"matrix", op_matrix},
    {"identmatrix", op_store_matrix, stored_identity},
    {"defaultmatrix", op_store_matrix, stored_default},
    {"currentmatrix", op_store_matrix, stored_current},
    {"setmatrix", op_setmatrix, 0},
    {"concat", op_setmatrix, 1},
    {"initmatrix", op_initmatrix},
    {"concatmatrix", op_concatmatrix},
    {"invertmatrix", op_invertmatrix},
    {"translate", op_edit_ctm, edit_translate},
    {"scale", op_edit_ctm, edit_scale},
    {"rotate", op_edit_ctm, edit_rotate},
    {"transform", op_transform, map_point},
    {"dtransform", op_transform, map_distance},
    {"itransform", op_transform, unmap_point},
    {"idtransform", op_transform, unmap_distance},
    {},
};

} // namespace rip
