/*
 * Writes functions as PDF function objects: from PostScript dictionaries, sample tables,
 * calculator programs and straight lines. The capture functions lead to `write_function`, which
 * makes an object, gives it a stream when there are data, and has it written so that equal ones
 * are shared. A dictionary goes through `dictionary_writer`, which writes the parts of a type 3
 * function before the function that names them. A table must have its samples made before it is
 * captured. Functions that a job supplies for its procedures are kept in `state`, under a digest
 * of the source.
 */
#include "rip/distiller/colour/functions.h"

#include "rip/colour/keptprocedures.h"
#include "rip/distiller/writer/bitwriter.h"
#include "rip/distiller/writer/serialise.h"
#include "rip/functions/calculator.h"
#include "rip/kernel/digest.h"
#include "rip/kernel/file.h"
#include "rip/kernel/numbers.h"
#include "rip/kernel/vm.h"
#include "rip/pdf/document.h"

#include <algorithm>
#include <cmath>
#include <map>

namespace rip {
namespace {

constexpr int deepest = 32; // functions within functions

struct function_store {
    std::map<dist_digest, dist_value> by_source;
};

// Null `data` makes a plain dictionary, whereas an empty view still begins a stream. `result` is
// set only after the write has succeeded.
rip_status write_function(dist_state& state, dist_dict entries, const std::string_view* data, dist_value& result) {
    dist_object* object = &dist_obj_new(state, std::move(entries));
    if (data)
        dist_obj_begin_stream(state, *object).write(*data);
    RETURN_IF_FAILED(dist_obj_write_shared(state, object));
    result = object;
    return rip_status::ok;
}

rip_status read_to_end(rip_context* ctx, ps_file* file, std::string& bytes) {
    std::vector<uint8_t> data;
    file_step step = file_step::ready;
    while (step == file_step::ready)
        step = ps_file_gather(ctx, file, data);
    bytes.assign(data.begin(), data.end());
    return step == file_step::end ? rip_status::ok : rip_status::ioerror;
}

// Calls itself for inner procedures: {dup 0 gt {pop 1} if} becomes `{ dup 0 gt { pop 1} if}`.
// After false, `text` keeps what was added up to then, so the caller must discard it. The limits
// are checked only as a procedure opens, so the text can end up longer than `longest`.
bool append_calculator_text(dist_state& state, const ps_array& procedure, std::string& text, int depth) {
    constexpr size_t longest = 1 << 20;
    if (depth > deepest_procedure || text.size() > longest)
        return false;
    text += '{';
    for (const ps_value element : procedure) {
        text += ' ';
        // A bound procedure holds operators in place of names. Turning them back into executable
        // names lets both forms pass the same test below.
        const ps_value name = ps_is_operator(element) ? element.as<ps_operator>()->name.executable() : element;
        if (element.is_int()) {
            text += std::to_string(element.integer());
        } else if (element.is_real()) {
            dist_format_number(state, text, element.real(), 6);
        } else if (element.is_bool()) {
            text += element.is_true() ? "true" : "false";
        } else if (name.is_exec_name() && calculator_knows(name.literal())) {
            text += ps_name_chars(state.ctx, name);
        } else if (!ps_is_array(element) || !element.object()->executable() ||
                   !append_calculator_text(state, *element.as<ps_array>(), text, depth + 1)) {
            return false;
        }
    }
    text += '}';
    return true;
}

// One writer serves one function and one call of `write`, because `entries` is moved into the
// object. Each part of a type 3 function gets a writer of its own.
class dictionary_writer {
public:
    // The function is a dictionary or, when a PDF file is run, may be one of its streams.
    dictionary_writer(dist_state& owner, ps_value function, int nesting)
        : state(owner), given(function), source(pdf_dict_of(function)), depth(nesting) {}

    rip_status write(dist_value& result) {
        if (!source)
            return rip_status::typecheck;
        // A few functions that name each other twice stand for thousands.
        constexpr uint64_t per_function = 5 * ::platform::work_budget::per_mark;
        // A part is converted again at each mention. In a chain of 12 type 3 functions that each
        // name the next twice, the function at the end is visited 2^12 = 4096 times, so each visit
        // is charged.
        RETURN_IF_FAILED(rip_spend(state.ctx, per_function));
        const ps_value type = ps_dict_get(source, "FunctionType"_n);
        if (!type.is_int() || !ps_is_array(ps_dict_get(source, "Domain"_n)))
            return rip_status::typecheck;
        entries["FunctionType"] = type.integer();
        RETURN_IF_FAILED(copy({"Domain"_n}, {"Range"_n}));
        switch (type.integer()) {
        case 0:
            RETURN_IF_FAILED(copy({"Size"_n, "BitsPerSample"_n}, {"Order"_n, "Encode"_n, "Decode"_n}));
            // PDF requires a Range here. Decode equals Range by default, so its intervals can
            // serve as one.
            if (!entries.has("Range"))
                entries["Range"] = dist_value(entries.get("Decode"));
            return write_stream(result);
        case 2:
            RETURN_IF_FAILED(copy({"N"_n}, {"C0"_n, "C1"_n}));
            // PDF wants arrays even for a single output: a C0 of 0.5 becomes [0.5].
            for (const char* end : {"C0", "C1"})
                if (entries.get(end).is_number())
                    entries[end] = dist_array{entries.get(end)};
            return write_function(state, std::move(entries), nullptr, result);
        case 3:
            RETURN_IF_FAILED(copy({"Bounds"_n, "Encode"_n}, {}));
            RETURN_IF_FAILED(write_parts());
            return write_function(state, std::move(entries), nullptr, result);
        case 4:
            return write_stream(result);
        default:
            return rip_status::typecheck;
        }
    }

private:
    dist_state& state;
    ps_value given;
    const ps_dict* source; // It is null when the value is no function.
    int depth;
    dist_dict entries;

    rip_status copy(std::initializer_list<ps_value> required, std::initializer_list<ps_value> optional) {
        for (const auto& keys : {required, optional})
            for (const ps_value key : keys) {
                const ps_value value = ps_dict_get(source, key);
                // A null counts as a missing entry: a null Decode is left out, and a null
                // BitsPerSample gives `undefined`.
                if (value != ps_no_value && !value.is_null()) {
                    RETURN_IF_FAILED(dist_value_from(state.ctx, value, entries[ps_name_chars(state.ctx, key)]));
                } else if (std::ranges::find(required, key) != required.end()) {
                    return rip_status::undefined;
                }
            }
        return rip_status::ok;
    }

    // A PDF stream gives its own contents, and DataSource is then not used. Otherwise a string or
    // file gives its bytes and a procedure its calculator text, so {2 mul} is written as `{ 2
    // mul}`.
    rip_status write_stream(dist_value& result) {
        const ps_value program = ps_dict_get(source, "DataSource"_n);
        std::string data;
        if (given.is_object(type_pdf_stream)) {
            const ps_value file = pdf_current_stream_open(state.ctx, given.as<pdf_stream>());
            if (file.is_error())
                return file.status();
            const ps_holder held(state.ctx, file);
            RETURN_IF_FAILED(read_to_end(state.ctx, ps_as_file(file), data));
        } else if (program == ps_no_value) {
            return rip_status::undefined;
        } else if (!ps_is_array(program)) {
            RETURN_IF_FAILED(dist_copy_data_source(state.ctx, program, data));
        } else if (!dist_calculator_text(state, program, data)) {
            return rip_status::typecheck;
        }
        constexpr uint64_t per_byte = 5; // Plain data compress quickly.
        RETURN_IF_FAILED(rip_spend(state.ctx, data.size() * per_byte));
        const std::string_view bytes = data;
        return write_function(state, std::move(entries), &bytes, result);
    }

    rip_status write_parts() {
        const ps_value functions = ps_dict_get(source, "Functions"_n);
        if (!ps_is_array(functions))
            return rip_status::undefined;
        // The outermost function has depth 0, so a type 3 function at depth 32 may still have
        // parts, but one at depth 33 may not. A function that lists itself among its parts stops
        // here at the latest.
        if (depth > deepest)
            return rip_status::limitcheck;
        dist_array parts;
        for (const ps_value part : *functions.as<ps_array>())
            RETURN_IF_FAILED(dictionary_writer(state, part, depth + 1).write(parts.emplace_back()));
        entries["Functions"] = std::move(parts);
        return rip_status::ok;
    }
};

} // namespace

dist_digest dist_digest_end(md5_ctx md5) {
    dist_digest digest;
    md5_final(&md5, digest.data());
    return digest;
}

// Returns the digest of what a value of the interpreter contains.
static dist_digest dist_digest_of(rip_context* ctx, ps_value value) {
    md5_ctx md5;
    md5_init(&md5);
    md5_update_object(ctx, &md5, value);
    return dist_digest_end(md5);
}

rip_status dist_procedure_function(dist_state& state, const colour_procedure& wanted,
                                   std::shared_ptr<const function>& result) {
    return state.part<kept_procedures>().find(state.ctx, wanted, result);
}

rip_status dist_function_capture_dict(dist_state& state, ps_value function, dist_value& result) {
    return dictionary_writer(state, function, 0).write(result);
}

// Needs `points` of at least 2, because the grid divides by `points - 1`. `samples` is replaced
// only after every point has been evaluated, so a failure leaves the old ones.
rip_status dist_sampled_function::sample(rip_context* ctx, uint64_t work,
                                         const std::function<rip_status(const float*, float*)>& evaluate) {
    const auto along = static_cast<size_t>(points);
    size_t count = 1;
    // 17 points along each of 2 inputs make 17 * 17 = 289 evaluations, which are paid for together
    // before the first.
    for (size_t i = 0; i < domain.size(); ++i)
        count *= along;
    // A loop may set another function each time.
    constexpr uint64_t least_work = 100;
    RETURN_IF_FAILED(rip_spend(ctx, count * (least_work + work)));
    std::vector<float> in(domain.size()), out(range.size());
    const auto most = static_cast<float>((1 << bits) - 1);
    dist_bit_writer writer;
    for (size_t point = 0; point < count; ++point) {
        // The digits of `point` in base `along` are the steps, the first input taking the lowest.
        // With 17 points, point 20 gives 20 % 17 = 3 and 20 / 17 = 1, so the inputs lie 3/16 and
        // 1/16 of the way through their domains.
        size_t rest = point;
        for (size_t i = 0; i < in.size(); ++i, rest /= along)
            in[i] =
                std::lerp(domain[i].lo, domain[i].hi, static_cast<float>(rest % along) / static_cast<float>(along - 1));
        RETURN_IF_FAILED(evaluate(in.data(), out.data()));
        // Each output is scaled from its range to 0..`most`: in a range of -1 to 1 with 8 bits, 0
        // becomes 0.5 * 255 = 127.5, stored as 128.
        for (size_t i = 0; i < out.size(); ++i)
            writer.put(static_cast<uint32_t>(std::lround(range[i].share_of(out[i]) * most)), bits);
    }
    samples = std::move(writer.bytes);
    return rip_status::ok;
}

// Without Encode and Decode, PDF spreads the grid over the whole Domain and the sample values over
// the whole Range, which is how `sample` lays them out.
dist_dict dist_sampled_function::entries() const {
    return {{"FunctionType", 0},
            {"Domain", dist_ranges_array(domain)},
            {"Range", dist_ranges_array(range)},
            {"Size", dist_array(domain.size(), points)},
            {"BitsPerSample", bits}};
}

rip_status dist_function_capture_sampled(dist_state& state, const dist_sampled_function& table, dist_value& result) {
    const std::string_view samples = table.samples;
    return write_function(state, table.entries(), &samples, result);
}

rip_status dist_function_capture_calculator(dist_state& state, std::span<const float_range> domain,
                                            std::span<const float_range> range, std::string_view program,
                                            dist_value& result) {
    return write_function(
        state, {{"FunctionType", 4}, {"Domain", dist_ranges_array(domain)}, {"Range", dist_ranges_array(range)}},
        &program, result);
}

bool dist_calculator_text(dist_state& state, ps_value procedure, std::string& text) {
    return ps_is_array(procedure) && append_calculator_text(state, *procedure.as<ps_array>(), text, 0);
}

// With N as 1 the result is C0 + x * (C1 - C0): from 0.2 to 1, an x of 0.5 gives 0.6. Both spans
// need the same number of components.
rip_status dist_function_capture_line(dist_state& state, std::span<const float> from, std::span<const float> to,
                                      dist_value& result) {
    return write_function(state,
                          {{"FunctionType", 2},
                           {"Domain", dist_array{0, 1}},
                           {"N", 1},
                           {"C0", dist_numbers(from)},
                           {"C1", dist_numbers(to)}},
                          nullptr, result);
}

void dist_function_cache_add(dist_state& state, ps_value source, const dist_value& function) {
    state.part<function_store>().by_source[dist_digest_of(state.ctx, source)] = function;
}

// The pointer leads into the map and stays valid while other functions are added. Adding an equal
// source again changes what it shows.
const dist_value* dist_function_cache_find(dist_state& state, ps_value source) {
    const auto& by_source = state.part<function_store>().by_source;
    if (by_source.empty())
        return nullptr;
    const auto found = by_source.find(dist_digest_of(state.ctx, source));
    return found == by_source.end() ? nullptr : &found->second;
}

rip_status dist_copy_data_source(rip_context* ctx, ps_value source, std::string& bytes) {
    if (ps_is_string(source)) {
        bytes = source.as<ps_string>()->text();
        return rip_status::ok;
    }
    if (!ps_is_file(source))
        return rip_status::typecheck;
    if (!source.object()->readable())
        return rip_status::invalidaccess;
    // A file that was read before would otherwise give only its remainder.
    RETURN_IF_FAILED(ps_file_rewind(ctx, ps_as_file(source)));
    return read_to_end(ctx, ps_as_file(source), bytes);
}

dist_array dist_ranges_array(std::span<const float_range> ranges) {
    dist_array numbers;
    for (const auto [lo, hi] : ranges) {
        numbers.emplace_back(lo);
        numbers.emplace_back(hi);
    }
    return numbers;
}

} // namespace rip
