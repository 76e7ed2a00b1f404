// Compiles function dictionaries. Calculators are in calculator.cpp.
#include "rip/functions/function.h"

#include "rip/functions/calculator.h"
#include "rip/graphics/gstate.h"
#include "rip/kernel/file.h"
#include "rip/kernel/numbers.h"
#include "rip/kernel/objects.h"
#include "rip/kernel/scanner.h"
#include "rip/kernel/vm.h"
#include "rip/tables.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <functional>
#include <map>
#include <numeric>
#include <utility>

namespace rip {

using platform::work_budget;

// A NaN passes. Unlike std::clamp, this is defined for a range whose ends a dictionary gives in the wrong order.
static float clip_to(float_range range, float value) {
    // The lower end is tested first, so it decides when the ends are swapped: with {1, 0}, 0.5
    // gives 1, and 2 gives 0. A NaN fails both comparisons and comes out as it went in.
    if (value < range.lo)
        return range.lo;
    return value > range.hi ? range.hi : value;
}

// Clips a copy of the inputs, because the caller's are const, and evaluates that. Up to 16 inputs
// fit on the stack, which spares an allocation per point. A NaN input still reaches evaluate, so
// each kind of function must cope with it.
rip_status function::operator()(const float* in, float* out) const {
    constexpr size_t few = 16;
    std::array<float, few> clipped;
    std::vector<float> many;
    float* v = clipped.data();
    if (domain.size() > few) {
        many.resize(domain.size());
        v = many.data();
    }
    for (size_t i = 0; i < domain.size(); ++i)
        v[i] = clip_to(domain[i], in[i]);
    if (rip_status status = evaluate(v, out); failed(status))
        return status;
    // An empty range leaves the outputs as they are. After a failure, `out` isn't clipped and may
    // be half written.
    for (size_t i = 0; i < range.size(); ++i)
        out[i] = clip_to(range[i], out[i]);
    return rip_status::ok;
}

// Does for many points what operator() does for one. The inputs of a point lie together, then
// those of the next; the same holds for the outputs.
rip_status function::evaluate_all(size_t count, const float* in, float* out) const {
    if (count == 0) // There may be no places for it either, and a host's function refuses null.
        return rip_status::ok;
    // `values` runs on from point to point, so the array must hold count * limits.size() numbers.
    // Without limits, the loop ends at once.
    const auto clip_points = [count](const std::vector<float_range>& limits, float* values) {
        for (size_t i = 0; i < count && !limits.empty(); ++i)
            for (const float_range& limit : limits) {
                *values = clip_to(limit, *values);
                ++values;
            }
    };
    std::vector<float> clipped(in, in + count * domain.size());
    clip_points(domain, clipped.data());
    RETURN_IF_FAILED(evaluate_points(count, clipped.data(), out));
    clip_points(range, out);
    return rip_status::ok;
}

// Takes inputs that are already clipped and leaves the clipping of the outputs to evaluate_all. It
// stops at the first point that fails; the outputs of the points before it are written by then.
rip_status function::evaluate_points(size_t count, const float* in, float* out) const {
    for (; count; --count, in += domain.size(), out += outputs)
        RETURN_IF_FAILED(evaluate(in, out));
    return rip_status::ok;
}

namespace {

// Returns the scale that maps one interval onto another.
float_scale mapping(float_range from, float_range to) {
    // An interval without length gets the scale 0, so that everything maps to to.lo and nothing is
    // divided by zero. Example: {2, 4} onto {0, 1} gives the scale 0.5 and the offset -1, which
    // takes 3 to 0.5.
    const float scale = from.hi == from.lo ? 0 : (to.hi - to.lo) / (from.hi - from.lo);
    return {to.lo - scale * from.lo, scale};
}

// ----- tables

// Interpolates along each input between two samples, or four for cubic curves.
class sampled_function final : public function {
public:
    // This is the length of the array of axes in evaluate. The reader refuses tables with more
    // inputs, and evaluate doesn't check again.
    static constexpr size_t most_inputs = 32;

    // One entry for each input, as in `encode`. The product of the sizes and the number of outputs
    // is the length of the table.
    std::vector<int32_t> sizes;
    std::vector<float_scale> encode;
    // The outputs of one point are together, and the first input varies fastest. These are decoded, unless there are
    // codes: large tables of few different values keep their bytes, and here each output's 256 values.
    std::vector<float> samples;
    // Output j of a code c has its value at samples[j << 8 | c].
    std::vector<uint8_t> codes;
    bool cubic = false;

protected:
    // Finds the cell that holds the point, notes an axis for each input that lies between two
    // samples, and sums the weighted corners of the cell. `base` is the place of the cell's first
    // corner, counted in single values rather than points.
    rip_status evaluate(const float* in, float* out) const override {
        std::array<axis, most_inputs> axes;
        size_t active = 0, base = 0, stride = static_cast<size_t>(outputs), corners = 1;
        for (size_t k = 0; k < sizes.size(); ++k) {
            const int32_t last = sizes[k] - 1;
            const float e = encode[k](in[k]);
            const float at = e > 0 ? std::min(e, static_cast<float>(last)) : 0; // NaN: 0
            // The second limit matters for long tables: a `last` of 2^28 - 1 becomes 2^28 as a
            // float, which would be one sample too far.
            const int32_t i = std::min(static_cast<int32_t>(at), last);
            // With 5 samples and e = 2.25, i is 2 and f is 0.25, so sample 2 weighs 0.75 and
            // sample 3 weighs 0.25. With e = 4, i is 4 and f is 0.
            const float f = at - static_cast<float>(i);
            base += stride * static_cast<size_t>(i);
            // An input that falls right on a sample needs no neighbour and adds no axis, which
            // halves the work or better. The test of i also keeps the next sample inside the
            // table.
            if (f != 0 && i < last) {
                axis& a = axes[active++];
                a.share = f;
                a.next = static_cast<ptrdiff_t>(stride);
                if (cubic) {
                    a.count = 4;
                    // The four samples are i - 1 to i + 2. At either end of the table, one that
                    // doesn't exist is replaced by its nearest neighbour: step 0 instead of -1, or
                    // 1 instead of 2.
                    a.step = {i > 0 ? -static_cast<ptrdiff_t>(stride) : 0, 0, static_cast<ptrdiff_t>(stride),
                              static_cast<ptrdiff_t>(stride) * (i + 2 <= last ? 2 : 1)};
                    const float f2 = f * f, f3 = f2 * f;
                    // These are the weights of a Catmull-Rom spline, which passes through the
                    // samples. They sum to 1: f = 0.5 gives -0.0625, 0.5625, 0.5625 and -0.0625.
                    // The outer ones are negative, so a result may overshoot the samples until it
                    // is clipped to the range.
                    a.weight = {(2 * f2 - f3 - f) / 2, (3 * f3 - 5 * f2 + 2) / 2, (4 * f2 - 3 * f3 + f) / 2,
                                (f3 - f2) / 2};
                } else {
                    a.count = 2;
                    a.step = {0, static_cast<ptrdiff_t>(stride)};
                    a.weight = {1 - f, f};
                }
                // This can't overflow. An axis needs at least 2 samples, or 4 when cubic, and the
                // reader allows 2^28 values in a table, so there are at most 2^28 corners.
                corners *= static_cast<size_t>(a.count);
            }
            stride *= static_cast<size_t>(sizes[k]);
        }
        // Both ways below add to the outputs, so these must start at zero.
        std::fill_n(out, outputs, 0.0F);
        // Twelve linear axes or six cubic ones make 4096 corners and still take the full sum.
        // Above that, there is at least one axis, which add_simplex relies on.
        if (corners <= most_corners)
            add(axes.data(), active, base, 1, out);
        else
            add_simplex({axes.data(), active}, base, out);
        return rip_status::ok;
    }

private:
    static constexpr size_t most_corners = 1 << 12;

    struct axis {
        float share; // of the next sample
        ptrdiff_t next;
        int count;
        std::array<ptrdiff_t, 4> step;
        std::array<float, 4> weight;
    };
    // Each level settles one axis, the last first, and hands on the product of the weights. With
    // no axis left, `at` is the place of a corner's first output.
    void add(const axis* axes, size_t n, size_t at, float weight, float* out) const {
        if (n == 0) {
            const auto count = static_cast<size_t>(outputs);
            if (codes.empty())
                for (size_t j = 0; j < count; ++j)
                    out[j] += weight * samples[at + j];
            else
                for (size_t j = 0; j < count; ++j)
                    out[j] += weight * samples[j << 8 | codes[at + j]];
            return;
        }
        // A negative step wraps around as size_t, and the sum wraps back to the right place.
        const axis& a = axes[n - 1];
        for (int i = 0; i < a.count; ++i)
            add(axes, n - 1, at + static_cast<size_t>(a.step[i]), weight * a.weight[i], out);
    }
    // The corners of a cell double with each input, and a pixel of a dozen inks would take as long as a page. This way
    // along the cell's edges, from its first corner to its last, meets few of them.
    void add_simplex(std::span<axis> axes, size_t at, float* out) const {
        // The order of falling shares picks the simplex that holds the point, and keeps the
        // weights below from being negative.
        std::ranges::sort(axes, std::greater(), &axis::share);
        // With the shares 0.7 and 0.2, the first corner weighs 0.3, the next 0.5 and the last 0.2,
        // which sum to 1. So n axes read n + 1 samples. This is linear even for a cubic table: the
        // steps and weights of the axes aren't used.
        add(nullptr, 0, at, 1 - axes.front().share, out);
        for (size_t i = 0; i < axes.size(); ++i) {
            at += static_cast<size_t>(axes[i].next);
            add(nullptr, 0, at, axes[i].share - (i + 1 < axes.size() ? axes[i + 1].share : 0), out);
        }
    }
};

// Computes c0 + x^exponent * difference for each output.
class exponential_function final : public function {
public:
    // While the dictionary is read, `difference` holds C1 for a time; the reader then subtracts
    // C0.
    std::vector<float> c0, difference;
    float exponent = 1;

protected:
    rip_status evaluate(const float* in, float* out) const override {
        const float t = power_of(in[0]);
        for (size_t i = 0; i < c0.size(); ++i)
            out[i] = c0[i] + t * difference[i];
        return rip_status::ok;
    }

private:
    float power_of(float x) const {
        // This test comes before the one for x == 0, so that 0 to the power 0 is 1. The powers 0
        // and 1 are common in gradients and go without std::pow.
        if (exponent == 0)
            return 1;
        return exponent == 1 || x == 0 ? x : std::pow(x, exponent);
    }
};

// Picks the part whose interval holds the input, maps the input to what that part expects, and
// calls it. `ends`, `encode` and `parts` are equally long and not empty.
class stitching_function final : public function {
public:
    // Must not fall from one to the next, since the part is found by binary search.
    std::vector<float> ends; // of each part; the last is that of the domain
    std::vector<float_scale> encode;
    std::vector<std::shared_ptr<const function>> parts;

protected:
    // A value at a bound belongs to the part on its right.
    rip_status evaluate(const float* in, float* out) const override {
        // The last end is left out of the search, so the index stays below the number of parts,
        // and the upper end of the domain belongs to the last part. With the ends {0.5, 1}, 0.5
        // and 1 both give part 1. An empty part between two equal bounds is passed over.
        const size_t i = static_cast<size_t>(std::upper_bound(ends.begin(), ends.end() - 1, in[0]) - ends.begin());
        const float x = encode[i](in[0]);
        // This is the part's operator(), so the part clips x to its own domain and the result to
        // its own range.
        return (*parts[i])(&x, out);
    }
};

// ----- reading dictionaries

constexpr int deepest_function = 32;

// What a function and all the functions within it may still take. A few dictionaries that name each other many times
// would otherwise make a tree that no memory holds.
struct function_allowance {
    // One allowance goes by reference through the whole tree, so the limits hold for the sum of
    // all levels rather than for each dictionary.
    size_t functions = size_t{1} << 17;
    size_t parts = size_t{1} << 20; // of stitching functions, which may share them
    size_t samples = size_t{1} << 28;
};

// The dictionaries of a document never change, and keep their functions. Programs make one anew each time.
bool is_kept(const rip_context* ctx) { return ctx->dom || ctx->gs->state_flags & state_document_content; }

// A function is given by a dictionary or by a PDF stream. The answer is null for anything else.
ps_dict* dictionary_of_function(ps_value value) {
    if (value.is_object(type_pdf_stream))
        return value.as<pdf_stream>()->dictionary;
    return ps_is_dict(value) ? value.as<ps_dict>() : nullptr;
}

// Reads one dictionary. stitching makes another reader for a part, with the same allowance. The
// members `dict` and `stream` are worked out from `given` and must stay below it.
struct function_reader {
    rip_context* ctx;
    ps_value given;
    function_allowance& left;
    const ps_dict* dict = dictionary_of_function(given);
    const bool stream = given.is_object(type_pdf_stream);

    ps_value get(ps_value key) const { return ps_dict_get(dict, key); }

    // Numbers in pairs; `n` pairs, or any number with -1.
    bool pairs(ps_value array, std::vector<float_range>& out, int n = -1) const {
        if (!ps_is_array(array))
            return false;
        const uint32_t length = array.as<ps_array>()->length;
        if (length % 2 || (n >= 0 && length != static_cast<uint32_t>(2 * n)))
            return false;
        out.resize(length / 2);
        // The floats are written straight into the pairs, which works only without padding between
        // them.
        static_assert(sizeof(float_range) == 2 * sizeof(float));
        // An empty array is fine, but has no first element to point at.
        return length == 0 || ps_get_float_array(array, &out[0].lo, static_cast<int>(length));
    }
    bool numbers(ps_value array, std::vector<float>& out, size_t n) const {
        out.resize(n);
        // With n = 0, an array must still be there and be empty, as for the Bounds of a stitching
        // function with one part.
        return ps_is_array(array) && array.as<ps_array>()->length == n &&
               (n == 0 || ps_get_float_array(array, out.data(), static_cast<int>(n)));
    }
    bool absent(ps_value v) const { return v == ps_no_value || v.is_null(); }

    // A file at the start of the data (the caller's reference), or an error.
    ps_value open_data() const {
        if (stream)
            return upcalls.open_pdf_stream(ctx, given.as<pdf_stream>());
        const ps_value source = get("DataSource"_n);
        if (ps_is_string(source))
            return file_from_data_source(ctx, ps_ref(source), false);
        // The file is read from its start, since the same dictionary may be compiled more than
        // once. One that can't go back is refused.
        if (!ps_is_file(source) || failed(ps_file_rewind(ctx, ps_as_file(source))))
            return rip_status::typecheck;
        return ps_ref(source);
    }

    rip_status read(std::shared_ptr<const function>& result, int depth) const;
    rip_status sampled(sampled_function& f) const;
    rip_status exponential(exponential_function& f) const;
    rip_status stitching(stitching_function& f, int depth) const;
    rip_status calculator(std::shared_ptr<const function>& result) const;
};

// Reads samples of 1 to 32 bits one after another.
class sample_reader {
public:
    sample_reader(rip_context* ctx, ps_file* file, int bits) : context(ctx), source(file), width(bits) {}
    // Takes bytes until there are enough bits, the high ones first. With 12 bits, the bytes AB CD
    // EF give ABC, keep the 4 bits of D, and then give DEF. Samples follow each other without
    // padding. False means that the data couldn't be read.
    bool next(uint32_t& sample) {
        // Fewer than 32 bits are held here, so at most 39 are after a byte is added, and `pool`
        // has room for them. Older bits above these are cut off by the mask.
        while (held < width) {
            uint8_t byte;
            if (failed(ps_file_read(context, source, &byte, 1)))
                return false;
            pool = pool << 8 | byte;
            held += 8;
        }
        held -= width;
        sample = static_cast<uint32_t>(pool >> held & ((uint64_t{1} << width) - 1));
        return true;
    }

private:
    rip_context* context;
    ps_file* source;
    int width, held = 0;
    uint64_t pool = 0;
};

rip_status function_reader::sampled(sampled_function& f) const {
    if (!pairs(get("Domain"_n), f.domain))
        return rip_status::typecheck;
    ps_value range = get("Range"_n), decode = get("Decode"_n);
    // Range and Decode stand in for each other. When both are absent, pairs() below refuses what
    // is left.
    if (absent(range))
        range = decode;
    if (absent(decode))
        decode = range;
    std::vector<float_range> decodes;
    if (!pairs(range, f.range) || !pairs(decode, decodes, static_cast<int>(f.range.size())))
        return rip_status::typecheck;
    f.outputs = static_cast<int32_t>(f.range.size());

    const ps_value bits = get("BitsPerSample"_n), order = get("Order"_n);
    if (!bits.is_int())
        return rip_status::typecheck;
    constexpr int64_t widths[] = {1, 2, 4, 8, 12, 16, 24, 32};
    if (std::ranges::find(widths, bits.integer()) == std::end(widths))
        return rip_status::rangecheck;
    if (!absent(order) && order != ps_value::of_int(1) && order != ps_value::of_int(3))
        return rip_status::typecheck;
    f.cubic = order == ps_value::of_int(3);

    const ps_value size = get("Size"_n), encode = get("Encode"_n);
    const size_t m = f.domain.size();
    if (!ps_is_array(size) || size.as<ps_array>()->length != m)
        return rip_status::typecheck;
    // Must come before the sizes are stored, as evaluate keeps its axes in an array of this
    // length.
    if (m > sampled_function::most_inputs)
        return rip_status::limitcheck;
    // Counts single values, so it starts with the outputs of one point. A 17 by 17 table with 3
    // outputs has 867.
    size_t count = f.range.size();
    if (count == 0)
        return rip_status::typecheck;
    std::vector<float_range> encodes;
    if (!absent(encode) && !pairs(encode, encodes, static_cast<int>(m)))
        return rip_status::typecheck;
    for (size_t i = 0; i < m; ++i) {
        int32_t n;
        if (!ps_get_int(size.as<ps_array>()->items[i], &n) || n < 1)
            return rip_status::typecheck;
        if (f.domain[i].lo > f.domain[i].hi)
            return rip_status::rangecheck;
        f.sizes.push_back(n);
        // A cubic curve takes four samples. One input with fewer makes the whole table linear.
        f.cubic &= n >= 4;
        // The count was at most 2^28 before this step and n is below 2^31, so the product fits in
        // 64 bits. That holds only because the limit is tested after each factor rather than at
        // the end.
        count *= static_cast<size_t>(n);
        if (count > left.samples)
            return rip_status::limitcheck;
        f.encode.push_back(
            mapping(f.domain[i], encodes.empty() ? float_range{0, static_cast<float>(n - 1)} : encodes[i]));
    }
    // Without any inputs, the loop above didn't compare the count with what is left; the minimum
    // keeps the subtraction from wrapping around.
    left.samples -= std::min(count, left.samples);

    const ps_value data = open_data();
    if (data.is_error())
        return data.status();
    const ps_holder held(ctx, data);
    const int width = static_cast<int>(bits.integer());
    sample_reader reader(ctx, ps_as_file(data), width);
    const double most = static_cast<double>((uint64_t{1} << width) - 1);
    const auto decoded = [&](size_t output, uint32_t sample) {
        const float_range to = decodes[output];
        // Computed in double, as a float can't hold a sample of 32 bits exactly. With 8 bits and a
        // Decode of {0, 1}, 51 gives 51 / 255 = 0.2.
        return static_cast<float>(to.lo + (double{to.hi} - to.lo) * sample / most);
    };
    // Codes need 256 decoded values for each output, so they are used only when the table has more
    // than 256 points. With 3 outputs, 768 values are stored as floats and 771 as codes.
    const bool coded = width <= 8 && count > decodes.size() << 8;
    // The page model may keep them, too. At this price, a page fails before its tables take a gigabyte.
    constexpr uint64_t per_table_byte = 4 * work_budget::per_kept_byte;
    // Paid before the table is allocated and read, so that a job out of budget stops here. A code
    // costs a byte and a decoded sample a float.
    RETURN_IF_FAILED(is_kept(ctx) ? rip_spend_on_kept(ctx, count * (coded ? 1 : sizeof(float)) * per_table_byte)
                                  : rip_spend(ctx, count * work_budget::per_byte));
    if (coded) {
        // i >> 8 is the output and i & 0xff the code, the layout that sampled_function::add looks
        // up. With fewer than 8 bits, the entries above the largest sample aren't used.
        for (size_t i = 0; i < decodes.size() << 8; ++i)
            f.samples.push_back(decoded(i >> 8, i & 0xff));
        f.codes.reserve(count);
    } else {
        f.samples.reserve(count);
    }
    // Samples of 8 bits are the codes themselves, so they skip the reader, which hasn't taken a
    // byte from the file yet. For 100000 samples, the portions are 65536 and 34464.
    if (coded && width == 8) {
        constexpr size_t portion = 1 << 16;
        for (size_t at = 0; at < count; at = f.codes.size()) {
            f.codes.resize(std::min(at + portion, count));
            RETURN_IF_FAILED(
                ps_file_read(ctx, ps_as_file(data), &f.codes[at], static_cast<int64_t>(f.codes.size() - at)));
        }
        return rip_status::ok;
    }
    for (size_t i = 0; i < count; ++i) {
        uint32_t sample;
        if (!reader.next(sample))
            return rip_status::ioerror;
        if (coded)
            f.codes.push_back(static_cast<uint8_t>(sample));
        else
            f.samples.push_back(decoded(i % decodes.size(), sample));
    }
    return rip_status::ok;
}

rip_status function_reader::exponential(exponential_function& f) const {
    const ps_value c0 = get("C0"_n), c1 = get("C1"_n), n = get("N"_n), range = get("Range"_n);
    if (!pairs(get("Domain"_n), f.domain, 1) || !ps_get_float(n, &f.exponent))
        return rip_status::typecheck;
    const auto [lo, hi] = f.domain[0];
    // A fractional power of a negative number isn't real, so the domain must not go below zero. A
    // negative power has no value at zero, so both ends must lie on the same side of it: {1, 2}
    // passes, {0, 1} and {-1, 1} don't.
    if ((!n.is_int() && f.exponent != std::floor(f.exponent) && (lo < 0 || hi < 0)) || (f.exponent < 0 && lo * hi <= 0))
        return rip_status::typecheck;

    // C0 alone sets the number of outputs, and an array for C1 must be as long. Without an array
    // for C0, there is one output.
    f.outputs = ps_is_array(c0) ? static_cast<int32_t>(c0.as<ps_array>()->length) : 1;
    // Accepts an array of the right length, nothing at all, or a plain number when there is one
    // output.
    const auto read_end = [&](ps_value v, float otherwise, std::vector<float>& out) {
        const auto count = static_cast<size_t>(f.outputs);
        if (ps_is_array(v))
            return numbers(v, out, count);
        out.assign(count, otherwise);
        return absent(v) || (count == 1 && ps_get_float(v, out.data()));
    };
    if (!read_end(c0, 0, f.c0) || !read_end(c1, 1, f.difference) ||
        (!absent(range) && !pairs(range, f.range, f.outputs)))
        return rip_status::typecheck;
    for (size_t i = 0; i < f.c0.size(); ++i) {
        // Some programs write the two ends as the range, also where the function falls.
        if (!f.range.empty() && f.range[i] == float_range{f.c0[i], f.difference[i]} && f.range[i].lo > f.range[i].hi)
            std::swap(f.range[i].lo, f.range[i].hi);
        // Must follow the comparison above, which needs C1 itself. Example: C0 = 1, C1 = 0 and the
        // range {1, 0} give the range {0, 1} and the difference -1. Unswapped, clip_to would turn
        // 0.5 into 1.
        f.difference[i] -= f.c0[i];
    }
    return rip_status::ok;
}

rip_status function_reader::stitching(stitching_function& f, int depth) const {
    const ps_value functions = get("Functions"_n), range = get("Range"_n);
    if (!pairs(get("Domain"_n), f.domain, 1) || !ps_is_array(functions))
        return rip_status::typecheck;
    const size_t k = functions.as<ps_array>()->length;
    if (k > most_function_parts && !upcalls.is_in_pdf_content(ctx)) // PDF files have no such limit.
        return rip_status::limitcheck;
    // Also keeps k - 1 below from wrapping around.
    if (k == 0)
        return rip_status::typecheck;
    if (k > left.parts)
        return rip_status::limitcheck;
    // Taken before the parts are read, because they draw on the same allowance.
    left.parts -= k;
    // Gradients that repeat have few different parts. Those that have parts themselves aren't shared: what walks
    // through a function would meet them too often.
    std::map<const ps_dict*, std::shared_ptr<const function>> known;
    for (ps_value v : *functions.as<ps_array>()) {
        // Something that is no function has a null key and stays null here, so read() is called
        // for it and reports the error.
        std::shared_ptr<const function>& part = known[dictionary_of_function(v)];
        if (!part || dynamic_cast<const stitching_function*>(part.get()))
            RETURN_IF_FAILED(function_reader{ctx, v, left}.read(part, depth + 1));
        // evaluate passes a single number, and the caller's array has room for the outputs of one
        // part, whichever is chosen. So all parts must agree with the first.
        if (part->inputs() != 1 || (!f.parts.empty() && part->outputs != f.outputs))
            return rip_status::typecheck;
        f.outputs = part->outputs;
        f.parts.push_back(part);
    }

    std::vector<float> bounds;
    std::vector<float_range> encodes;
    if (!numbers(get("Bounds"_n), bounds, k - 1) || !pairs(get("Encode"_n), encodes, static_cast<int>(k)) ||
        (!absent(range) && !pairs(range, f.range, f.outputs)))
        return rip_status::typecheck;
    f.ends = std::move(bounds);
    f.ends.push_back(f.domain[0].hi);
    float start = f.domain[0].lo;
    for (size_t i = 0; i < k; ++i) {
        // Written as a negation so that a NaN is refused, too. Equal ends are allowed and make an
        // empty part, for which mapping() gives the scale 0.
        if (!(start <= f.ends[i]))
            return rip_status::typecheck;
        // With the domain {0, 1}, the bound 0.25 and the Encode pair {0, 1}, the first part has
        // the scale 4, so 0.125 reaches it as 0.5.
        f.encode.push_back(mapping({start, f.ends[i]}, encodes[i]));
        start = f.ends[i];
    }
    return rip_status::ok;
}

rip_status function_reader::calculator(std::shared_ptr<const function>& result) const {
    std::vector<float_range> domain, range;
    if (!pairs(get("Domain"_n), domain) || !pairs(get("Range"_n), range))
        return rip_status::typecheck;
    ps_value program = get("DataSource"_n);
    if (!stream && ps_is_array(program)) {
        // The holder below gives up a reference in either case. A scanned program brings its own,
        // but this one belongs to the dictionary.
        ps_ref(program);
    } else {
        const ps_value data = open_data();
        if (data.is_error())
            return data.status();
        const ps_holder held(ctx, data);
        const bool global = ctx->vm_mode;
        if (rip_status status = ps_setglobal(ctx, true); failed(status))
            return status;
        program = ps_scan_token(ctx, ps_as_file(data), scan_mode::postscript);
        // Restored before the result is looked at, so that the caller's mode comes back after a
        // scan error as well.
        static_cast<void>(ps_setglobal(ctx, global));
        if (program.is_error())
            return program.status();
    }
    const ps_holder held(ctx, program);
    return ps_is_array(program)
               ? calculator_compile(*program.as<ps_array>(), std::move(domain), std::move(range), result)
               : rip_status::typecheck;
}

rip_status function_reader::read(std::shared_ptr<const function>& result, int depth) const {
    // The depth also ends the descent into a stitching function that names itself among its parts.
    if (depth > deepest_function || left.functions == 0)
        return rip_status::limitcheck;
    --left.functions;
    // Each shading of a page may have thousands of parts. Programs that evaluate a function make it anew each time.
    if (depth > 0)
        RETURN_IF_FAILED(rip_spend_on_kept(ctx, work_budget::per_kept_mark));
    int32_t type = 0;
    if (!dict || !ps_get_int(get("FunctionType"_n), &type))
        return rip_status::typecheck;
    // Sets the result only after success. The pointer may be copied before the reader has filled
    // the function, which does no harm, as both copies share the object.
    const auto keep = [&](auto made, rip_status status) {
        if (!failed(status))
            result = std::move(made);
        return status;
    };
    switch (type) {
    case 0: {
        auto f = std::make_shared<sampled_function>();
        return keep(f, sampled(*f));
    }
    case 2: {
        auto f = std::make_shared<exponential_function>();
        return keep(f, exponential(*f));
    }
    case 3: {
        auto f = std::make_shared<stitching_function>();
        return keep(f, stitching(*f, depth));
    }
    case 4:
        return calculator(result);
    default:
        return rip_status::typecheck;
    }
}

} // namespace

// ----- objects

function_record* function_record_new(rip_context* ctx, std::shared_ptr<const function> body) {
    // vm_alloc gives plain memory, so the shared pointer is constructed in place, and
    // function_release must destroy it by hand. The answer is null when there is no memory.
    auto* record = static_cast<function_record*>(vm_alloc(ctx, type_function, sizeof(function_record), attr_global));
    if (record)
        new (&record->body) std::shared_ptr<const function>(std::move(body));
    return record;
}

bool function_release(rip_context*, ps_object* object) {
    static_cast<function_record*>(object)->body.~shared_ptr();
    return true;
}

// `represents` may also hold another kind of object, such as a font, so the type is tested before
// the cast.
static function_record* record_of(const ps_dict* dict) {
    const bool has_one = dict->represents && dict->represents->type == type_function;
    return has_one ? static_cast<function_record*>(dict->represents) : nullptr;
}

// A document keeps its dictionaries while it is open, and each page may have large tables of its own. So of those that
// the page at hand hasn't used, only the newest stay compiled.
static void keep_newest_tables(rip_context* ctx, ps_dict* dict, uint64_t samples) {
    constexpr uint64_t large = 1 << 20, most = 64 * large;
    // Smaller tables aren't listed, and don't count towards the sum either.
    if (samples < large)
        return;
    auto& tables = ctx->graphics->large_functions;
    // The list has its own reference to the dictionary, which keeps `old` below valid until the
    // entry goes.
    tables.push_back({ps_ref(ps_value(dict)), samples});
    uint64_t sum = std::accumulate(tables.begin(), tables.end(), uint64_t{0},
                                   [](uint64_t all, const auto& table) { return all + table.samples; });
    // Goes from the oldest to the newest and stops dropping once the sum fits. With three tables
    // of 30 * 2^20 samples from earlier pages, the sum of 90 exceeds 64, the first goes, and 60
    // remain. Tables that this page has used stay, even when the sum is too large.
    std::erase_if(tables, [&](const auto& table) {
        auto* const old = table.dictionary.template as<ps_dict>();
        const function_record* const record = record_of(old);
        if (sum <= most || (record && record->last_page == ctx->graphics->pages_output))
            return false;
        sum -= table.samples;
        if (record)
            ps_unref(ctx, std::exchange(old->represents, nullptr));
        // Comes last, as the dictionary may be freed with this reference. Its function is compiled
        // anew when it is needed again.
        ps_unref(ctx, old);
        return true;
    });
}

// Returns the compiled function that a document's dictionary holds, or compiles it and stores it
// there. For programs, which may change a dictionary between two calls, the stored one is replaced
// each time.
rip_status function_create(rip_context* ctx, ps_value value, std::shared_ptr<const function>& result) {
    ps_dict* dict = dictionary_of_function(value);
    if (!dict)
        return rip_status::typecheck;
    if (function_record* known = record_of(dict); known && is_kept(ctx)) {
        known->last_page = ctx->graphics->pages_output;
        result = known->body;
        return rip_status::ok;
    }
    function_allowance left;
    RETURN_IF_FAILED(function_reader{ctx, value, left}.read(result, 0));
    // A dictionary that is also a font or a page device must stay one.
    if (dict->represents && dict->represents->type != type_function)
        return rip_status::ok;
    function_record* record = function_record_new(ctx, result);
    if (!record)
        return rip_status::VMerror;
    // Must be set before keep_newest_tables, which might otherwise drop the table that was just
    // made.
    record->last_page = ctx->graphics->pages_output;
    ps_unref(ctx, std::exchange(dict->represents, record));
    if (is_kept(ctx))
        keep_newest_tables(ctx, dict, function_allowance{}.samples - left.samples);
    return rip_status::ok;
}

// Recognises a procedure of two steps, a dictionary and execfunction, and returns the function
// itself. Null stands for any other procedure and for a dictionary that doesn't compile.
std::shared_ptr<const function> function_of_procedure(rip_context* ctx, ps_value procedure) {
    if (!ps_is_array(procedure) || procedure.as<ps_array>()->length != 2)
        return nullptr;
    const auto* steps = procedure.as<ps_array>()->items;
    // The name is looked up now, so a program that has redefined execfunction isn't mistaken for
    // this case. A procedure may also hold the operator itself, which needs no lookup.
    const ps_value meaning = steps[1] == "execfunction"_xn ? ps_load(ctx, "execfunction"_n) : steps[1];
    if (!ps_is_operator(meaning) || !(meaning.as<ps_operator>()->name.literal() == "execfunction"_n))
        return nullptr;
    std::shared_ptr<const function> result;
    return failed(function_create(ctx, steps[0], result)) ? nullptr : result;
}

// x1 ... xm dictionary execfunction y1 ... yn
static rip_status op_execfunction(rip_context* ctx, ps_object*) {
    if (!ps_has_operands(ctx, 1))
        return rip_status::stackunderflow;
    std::shared_ptr<const function> f;
    if (rip_status status = function_create(ctx, *ctx->op, f); failed(status))
        return status;
    const int m = f->inputs(), n = f->outputs;
    // How many inputs there must be is known only now that the function is compiled. The
    // dictionary on top counts as one more.
    if (!ps_has_operands(ctx, m + 1))
        return rip_status::stackunderflow;
    // The results take the places of the inputs and the dictionary first. With m = 1 and n = 4,
    // two more places are needed, and they are reserved before anything is removed.
    if (n > m + 1)
        if (rip_status status = ps_ostack_reserve(ctx, n - m - 1); failed(status))
            return status;
    std::vector<float> values(static_cast<size_t>(m + n));
    float* out = values.data() + m;
    // The dictionary is at ctx->op, so the first input is m below it. The operands stay on the
    // stack until the function has succeeded, so an error leaves them there.
    if (rip_status status = ps_pop_floats(ctx, ctx->op - m, values.data(), m); failed(status))
        return status;
    if (rip_status status = (*f)(values.data(), out); failed(status))
        return status;
    ps_pop(ctx, m + 1);
    for (int i = 0; i < n; ++i)
        *++ctx->op = ps_value::of_real(out[i]);
    return rip_status::ok;
}

const operator_row function_operators[] = {
    {"execfunction", op_execfunction},
    {},
};

} // namespace rip
