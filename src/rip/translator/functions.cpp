/*
 * Puts functions into the output for two readers: shadings, whose functions the interpreter
 * evaluates, and procedures, which must compute the same results when called. Copying comes first:
 * a procedure of plain computing operators, a calculator's text, or a dictionary of type 0, 2 or
 * 3. What can't be copied is evaluated at evenly spaced points and written as a sampled function.
 * A copy is built in a text of its own and joins the caller's output only when it is complete, so
 * a failed try leaves nothing behind. Procedures that end up with a dictionary also record in the
 * uses what the output needs to run them.
 */
#include "rip/translator/functions.h"

#include "rip/distiller/colour/functions.h"
#include "rip/fonts/entries.h"
#include "rip/functions/calculator.h"
#include "rip/kernel/file.h"
#include "rip/kernel/names.h"
#include "rip/kernel/numbers.h"
#include "rip/kernel/scanner.h"
#include "rip/pdf/document.h"
#include "rip/translator/encoding.h"
#include "rip/translator/job.h"

#include <algorithm>
#include <cmath>
#include <optional>

namespace rip {
namespace {

constexpr int deepest = 32;               // functions within functions
constexpr int64_t longest_text = 1 << 20; // Shared parts could make it grow without end.

// ----- procedures

bool only_computes(rip_context* ctx, ps_value name) {
    // Calculator functions lack these operators, which handle arrays or repeat procedures, but
    // they too only compute.
    static constexpr std::string_view beyond_calculators[] = {"[",      "]",   "aload",  "exec",   "for",
                                                              "forall", "get", "length", "repeat", "getinterval"};
    return calculator_knows(name.literal()) ||
           std::ranges::find(beyond_calculators, ps_name_chars(ctx, name)) != std::end(beyond_calculators);
}

// A name that the job has given another meaning would not have it in the output.
bool has_usual_meaning(rip_context* ctx, ps_value name) {
    return ps_load(ctx, name.literal()) == ps_dict_get(ctx->systemdict, name.literal());
}

bool put_element(xlat_job& job, ps_value element, xlat_text& out, int depth) {
    // In a bound procedure the operators themselves stand in place of their names, so the name is
    // taken from the operator.
    const ps_value name = ps_is_operator(element) ? element.as<ps_operator>()->name.executable() : element;
    if (element.is_int()) {
        out << element.integer();
    } else if (element.is_real()) {
        // A real such as 2.0 may come out as 2, which would be read back as an integer. The search
        // for a point or exponent starts at this number, so that earlier ones don't count, and 2
        // becomes 2.0.
        const size_t start = out.view().size();
        if ((out << xlat_real{element.real()}).view().find_first_of(".e", start) == std::string_view::npos)
            out << ".0";
    } else if (element.is_bool()) {
        out << (element.is_true() ? "true" : "false");
    } else if (name.is_exec_name()) {
        out << ps_name_chars(job.ctx, name);
        // An operator object has a fixed meaning, but a mere name must also still have its usual
        // one. The name is already in the text by now, so a caller must drop the text when this
        // returns false.
        return only_computes(job.ctx, name) && (name != element || has_usual_meaning(job.ctx, name));
    } else if (ps_is_string(element) && !ps_is_executable(element)) {
        xlat_put_data_string(job.ctx, job.options, out, element.as<ps_string>()->text());
    } else if (ps_is_array(element) && depth < deepest_procedure) {
        // The braces keep a long table from being built on the stack at each call.
        const bool executable = ps_is_executable(element);
        out << '{';
        for (const ps_value& inner : *element.as<ps_array>()) {
            if (&inner != element.as<ps_array>()->begin())
                out << (out.column() > 160 ? '\n' : ' ');
            // The length is checked before each element because an array that is used in several
            // places is written out in full at each of them. A literal array with an executable
            // element is refused, and one refusal at any depth refuses the whole procedure.
            if (out.size() > longest_text || (!executable && ps_is_executable(inner)) ||
                !put_element(job, inner, out, depth + 1))
                return false;
        }
        out << (executable ? "}" : "}cvlit");
    } else {
        return false;
    }
    return !failed(out.status());
}

// Returns a file with a calculator function's text, as the caller's reference, or something else if there is none.
ps_value open_calculator(rip_context* ctx, ps_value given) {
    if (pdf_is_stream(given))
        return pdf_current_stream_open(ctx, given.as<pdf_stream>());
    std::string text;
    // The source is read to its end into memory, and the scanner then reads that copy.
    if (failed(dist_copy_data_source(ctx, font_entry(given.as<ps_dict>(), "DataSource"_n), text)))
        return ps_null;
    return ps_file_of_bytes(ctx, {text.begin(), text.end()});
}

// Ghostscript 10.00 ends the job when a procedure leaves more than its results, or fails where the engine goes on. So
// the text of such a calculator isn't copied.
bool is_sound_procedure(ps_value program, const function& meaning) {
    // The procedure must leave exactly as many results as the function has outputs, which is found
    // before anything is run.
    if (!ps_is_array(program) || !ps_is_executable(program) ||
        calculator_result_count(*program.as<ps_array>(), meaning.inputs()) != meaning.outputs)
        return false;
    // The range only satisfies the compiler. The results are thrown away, and just the success of
    // each evaluation counts.
    const std::vector<float_range> range(static_cast<size_t>(meaning.outputs), {0, 1});
    std::shared_ptr<const function> calculator;
    if (failed(calculator_compile(*program.as<ps_array>(), meaning.domain, range, calculator)))
        return false;
    // Divisions by zero and the like lie at the ends of the inputs, or in the middle between them.
    constexpr size_t most_points = 6561;
    std::vector<float> in(meaning.domain.size()), out(range.size());
    // Three points for each input make 3^8 = 6561 for eight inputs. With more inputs the cap
    // holds, and those from the ninth on stay at their lower ends.
    size_t points = 1;
    for (size_t i = 0; i < in.size(); ++i)
        points = std::min(points * 3, most_points);
    for (size_t point = 0; point < points; ++point) {
        // The digits of the point's number in base 3 choose the lower end, the middle or the upper
        // end. With two inputs from 0 to 1, point 5 has the digits 2 and 1 and tests 1 and 0.5.
        for (size_t i = 0, rest = point; i < in.size(); ++i, rest /= 3)
            in[i] = std::lerp(meaning.domain[i].lo, meaning.domain[i].hi, static_cast<float>(rest % 3) / 2);
        if (failed((*calculator)(in.data(), out.data())))
            return false;
    }
    return true;
}

// `given` is a function's dictionary, or its stream in a PDF. False: it is no calculator function that can be copied.
bool put_calculator(xlat_job& job, ps_value given, const function& meaning, xlat_text& out) {
    const ps_dict* dictionary = pdf_dict_of(given);
    if (font_int_entry(dictionary, "FunctionType"_n, -1) != 4)
        return false;
    // The source may be the procedure itself, which then needs no scanning.
    if (const ps_value source = font_entry(dictionary, "DataSource"_n); ps_is_array(source))
        return is_sound_procedure(source, meaning) && xlat_put_plain_procedure(job, source, out);
    const ps_holder file(job.ctx, open_calculator(job.ctx, given));
    if (!ps_is_file(file.get()))
        return false;
    // A whole procedure in braces is one token, so a single scan returns all of it.
    const ps_holder program(job.ctx, ps_scan_token(job.ctx, ps_as_file(file.get()), scan_mode::postscript));
    return is_sound_procedure(program.get(), meaning) && xlat_put_plain_procedure(job, program.get(), out);
}

// ----- dictionaries

enum class reader : uint8_t {
    shading,   // The interpreter evaluates it.
    procedure, // execfunction does, which takes samples of whole bytes in a string.
};

size_t points_along_each(size_t inputs, reader use) {
    // The index is the number of inputs. The points multiply with each input, so fewer are taken
    // along each: 4 inputs at 7 points make 2401 points, which with 3 outputs of two bytes are
    // 14406 bytes. Beyond the list 2 remain, the two ends of the domain.
    static constexpr size_t of_procedures[] = {0, 255, 19, 11, 7, 5, 4, 3, 3};
    if (use == reader::shading)
        return inputs == 1 ? 1024 : 128;
    return inputs < std::size(of_procedures) ? of_procedures[inputs] : 2;
}

// A function's values at equal distances along each input, the first varying fastest.
struct table {
    std::vector<size_t> sizes; // These are the points along each input.
    std::vector<float_range> range;
    std::vector<float> values;
};

table take_samples(const xlat_mapping& mapping, const std::vector<size_t>& sizes, xlat_text& out) {
    // There must be at least one input, and at least 2 points along each, as the distance between
    // points is found by dividing by one less than their number.
    const size_t inputs = sizes.size(), outputs = mapping.range.size(), points = sizes[0];
    size_t count = 1;
    for (const size_t size : sizes)
        count *= size;
    // The table is filled in rows along the first input. The row holds the inputs of all its
    // points, and only the other inputs change from one row to the next.
    std::vector<float> row(points * inputs), values(outputs * count);
    const auto place = [&](size_t input, size_t i) {
        const float_range& domain = mapping.domain[input];
        return std::lerp(domain.lo, domain.hi, static_cast<float>(i) / static_cast<float>(sizes[input] - 1));
    };
    for (size_t i = 0; i < points; ++i)
        row[i * inputs] = place(0, i);
    // Where the function fails, as a division by zero does at the end of a domain, a sample is like the one before it.
    std::optional<size_t> last_sound;
    rip_status status = rip_status::ok;
    const auto evaluate = [&](size_t first, size_t number, const float* in) {
        const rip_status evaluated = mapping.evaluate(number, in, &values[first * outputs]);
        if (failed(evaluated)) {
            status = evaluated;
            return false;
        }
        // The first success also fills the samples before it, which had no sound one to copy. If
        // point 0 fails and point 1 succeeds, point 0 gets the values of point 1. Once last_sound
        // is set this loop no longer runs.
        for (size_t before = 0; !last_sound && before < first; ++before)
            std::copy_n(&values[first * outputs], outputs, &values[before * outputs]);
        last_sound = first + number - 1;
        return true;
    };
    for (size_t first = 0; first < count && !failed(out.status()); first += points) {
        // The row's number is taken apart into one index for each further input. With sizes 4 and
        // 3 the row at first = 8 is number 2, so the second input is at its upper end.
        for (size_t input = 1, rest = first / points; input < inputs; rest /= sizes[input++]) {
            const float value = place(input, rest % sizes[input]);
            for (size_t i = 0; i < points; ++i)
                row[i * inputs + input] = value;
        }
        if (evaluate(first, points, row.data())) // Many points at once take less time.
            continue;
        // One bad point fails the whole row, so the row is done again point by point to keep its
        // sound ones.
        for (size_t i = 0; i < points; ++i)
            if (!evaluate(first + i, 1, &row[i * inputs]) && last_sound)
                std::copy_n(&values[*last_sound * outputs], outputs, &values[(first + i) * outputs]);
    }
    // Without a single sound point there is nothing to copy from, so the output takes on the last
    // failure.
    if (!last_sound)
        out.fail(status);

    std::vector<float_range> range = mapping.range;
    // An output whose range is empty gets one that holds all its finite values and reaches at
    // least 1. From 0 to 0, the values -0.5 and 0.25 lead to -0.5 to 1. Without this its samples
    // couldn't be scaled.
    for (size_t output = 0; output < outputs; ++output) {
        float_range& found = range[output];
        if (found.lo < found.hi)
            continue;
        for (size_t i = output; i < values.size(); i += outputs)
            if (std::isfinite(values[i]))
                found = {std::min(found.lo, values[i]), std::max({found.hi, values[i], 1.0F})};
    }
    return {sizes, std::move(range), std::move(values)};
}

// Tells whether a table has edges, which its interpolation would blur.
bool has_edges(const table& samples) {
    constexpr float edge = 1.0F / 8;
    const size_t outputs = samples.range.size();
    // This is the step in the values between neighbours along the current input. With 3 outputs
    // and 128 points along the first input it is 3, and then 384 for the second.
    size_t distance = outputs;
    for (const size_t size : samples.sizes) {
        for (size_t i = 0; i < samples.values.size(); ++i) {
            const float_range& range = samples.range[i % outputs];
            // The first point along an input has no neighbour before it and is skipped. The others
            // count as an edge if they differ from that neighbour by more than an eighth of the
            // output's range.
            if (i / distance % size > 0 &&
                std::abs(range.share_of(samples.values[i]) - range.share_of(samples.values[i - distance])) > edge)
                return true;
        }
        distance *= size;
    }
    return false;
}

std::string pack(const table& samples, int bits) {
    const auto most = static_cast<float>((1 << bits) - 1);
    const size_t outputs = samples.range.size();
    std::string bytes;
    bytes.reserve(samples.values.size() * static_cast<size_t>(bits / 8));
    for (size_t first = 0; first < samples.values.size(); first += outputs)
        for (size_t i = 0; i < outputs; ++i) {
            // Adding a half rounds to the nearest step. The middle of a range gives 127.5 + 0.5 =
            // 128 with 8 bits and 32768 with 16, whose high byte goes first.
            const auto sample = static_cast<int>(samples.range[i].share_of(samples.values[first + i]) * most + 0.5F);
            if (bits == 16)
                bytes += static_cast<char>(sample >> 8);
            bytes += static_cast<char>(sample);
        }
    return bytes;
}

// No more than `most` points along each input can be told apart.
void put_sampled(xlat_job& job, const xlat_mapping& mapping, reader use, std::span<const size_t> most, xlat_text& out) {
    const size_t inputs = mapping.domain.size();
    const auto sizes = [&](size_t points) {
        // Inputs without a limit get all the points. A limit of 300 out of 1024 gives 300, and a
        // limit of 1 is raised to 2, the fewest that take_samples can work with.
        std::vector<size_t> result(inputs, points);
        for (size_t i = 0; i < most.size(); ++i)
            result[i] = std::clamp<size_t>(most[i], 2, points);
        return result;
    };
    const size_t points = points_along_each(inputs, use);
    table samples = take_samples(mapping, sizes(points), out);
    int bits = 16;
    // Finer sampling narrows the blur at an edge: 4096 points for one input, or 1024 along each of
    // two. The latter makes over a million points, so its samples shrink to one byte. The limits
    // for each input still hold.
    if (use == reader::shading && inputs <= 2 && has_edges(samples)) {
        samples = take_samples(mapping, sizes(inputs == 1 ? 4 * points : 8 * points), out);
        bits = inputs == 1 ? 16 : 8;
    }
    xlat_put_ranges(out << "<</FunctionType 0/Domain", mapping.domain);
    xlat_put_ranges(out << "\n/Range", samples.range);
    out << "\n/Order 1 /BitsPerSample " << bits << "/Size"
        << xlat_reals{std::vector<float>(samples.sizes.begin(), samples.sizes.end())};
    xlat_put_data_source(job.ctx, job.options, out << " /DataSource\n", pack(samples, bits));
    out << "\n>>\n";
}

xlat_mapping mapping_of(const function& meaning) {
    std::vector<float_range> range = meaning.range;
    // Outputs without a range get a default one here, which take_samples may replace. The mapping
    // refers to the function and must not outlive it.
    range.resize(static_cast<size_t>(meaning.outputs));
    return {meaning.domain, range,
            [&meaning](size_t count, const float* in, float* out) { return meaning.evaluate_all(count, in, out); }};
}

// Writes one function, as a copy of its dictionary or, failing that, as samples. Each function
// within a function gets a writer of its own, so a part that can't be copied is sampled alone
// while the dictionary around it is still copied. The text gathers the copy, so an object serves
// for one call of write.
class dictionary_writer {
public:
    dictionary_writer(xlat_job& owner, ps_value given, reader wanted, int nesting,
                      const xlat_shown_inputs* part = nullptr)
        : job(owner), source(ps_is_dict(given) ? given.as<ps_dict>() : nullptr), use(wanted), depth(nesting),
          shown(part) {}

    void write(const function& meaning, xlat_text& out) {
        if (copy()) {
            out.splice(text);
            return;
        }
        xlat_mapping mapping = mapping_of(meaning);
        // Samples are taken only where the shading shows the function, so that none are spent
        // elsewhere. A copied dictionary keeps its whole domain.
        if (shown)
            mapping.domain = shown->ranges;
        put_sampled(job, mapping, use, shown ? std::span(shown->points) : std::span<const size_t>(), out);
    }

private:
    bool copy() {
        const int32_t type = font_int_entry(source, "FunctionType"_n, -1);
        text << "<</FunctionType " << type;
        // Only a sampled function must have a range, and copy_samples relies on it having been
        // found here.
        bool complete = copy_numbers("Domain"_n, true) && copy_numbers("Range"_n, type == 0);
        if (type == 0) {
            complete = complete && copy_samples();
        } else if (type == 2) {
            text << "/N " << xlat_real{font_real_entry(source, "N"_n, 1)};
            complete = complete && copy_numbers("C0"_n, false) && copy_numbers("C1"_n, false);
        } else {
            // Any type other than 0, 2 and 3 fails here and is sampled, calculators included.
            complete = complete && type == 3 && copy_numbers("Bounds"_n, true) && copy_numbers("Encode"_n, true) &&
                       copy_parts();
        }
        return complete && !failed((text << ">>\n").status());
    }

    bool copy_numbers(ps_value key, bool required) {
        const ps_value given = font_entry(source, key);
        // A null counts as a missing entry, which is an error only for a required key.
        if (given == ps_no_value || given.is_null())
            return !required;
        std::vector<float> numbers(ps_is_array(given) ? given.as<ps_array>()->length : 0);
        if (!ps_get_float_array(given, numbers.data(), static_cast<int>(numbers.size())))
            return false;
        text << xlat_name{ps_name_chars(job.ctx, key)} << xlat_reals{numbers} << '\n';
        return true;
    }

    bool copy_samples() {
        const int32_t bits = font_int_entry(source, "BitsPerSample"_n, 0);
        const ps_value sizes = font_entry(source, "Size"_n);
        std::string samples;
        if (!ps_is_array(sizes) || failed(dist_copy_data_source(job.ctx, font_entry(source, "DataSource"_n), samples)))
            return false;
        // The engine puts up with too few samples, where Ghostscript 10.00 ends the job.
        double wanted_bits = bits * (font_entry(source, "Range"_n).as<ps_array>()->length / 2.0);
        for (const ps_value size : *sizes.as<ps_array>())
            wanted_bits *= size.is_int() ? static_cast<double>(size.integer()) : HUGE_VAL;
        const bool suits_procedures = (bits == 8 || bits == 16) && samples.size() <= xlat_longest_string;
        // The negated comparison also refuses a result that is not a number, as zero times
        // infinity is.
        if (!(wanted_bits <= 8.0 * static_cast<double>(samples.size())) ||
            (use == reader::procedure && !suits_procedures))
            return false;
        text << "/Order 1 /BitsPerSample " << bits;
        if (!copy_numbers("Size"_n, true) || !copy_numbers("Encode"_n, false) || !copy_numbers("Decode"_n, false))
            return false;
        xlat_put_data_source(job.ctx, job.options, text << "/DataSource\n", samples);
        text << '\n';
        return true;
    }

    bool copy_parts() {
        const ps_value parts = font_entry(source, "Functions"_n);
        if (!ps_is_array(parts) || depth > deepest)
            return false;
        text << "/Functions[";
        for (const ps_value part : *parts.as<ps_array>()) {
            std::shared_ptr<const function> meaning;
            // A part that can't be created leaves no meaning to sample, so the whole function is
            // refused and sampled in one piece.
            if (text.size() > longest_text || failed(function_create(job.ctx, part, meaning)))
                return false;
            // The part writes straight into this text. If not one of its samples succeeds, this
            // text fails, and with it the copy of the whole dictionary.
            dictionary_writer(job, part, use, depth + 1).write(*meaning, text);
        }
        text << ']';
        return true;
    }

    xlat_job& job;
    const ps_dict* source;
    reader use;
    int depth;
    // This is null for procedures and for functions within functions, which are sampled over their
    // whole domain.
    const xlat_shown_inputs* shown;
    xlat_text text;
};

// The dictionary is made once, and not at each call.
void end_function_procedure(xlat_text& out, xlat_uses& uses) {
    // The caller has written the opening bracket and the dictionary. Running the finished array
    // pushes the dictionary and the loaded procedure, which would just stay on the stack without
    // the exec after it.
    out << "/execfunction load/exec load]cvx ";
    uses.need(xlat_part::execfunction);
    uses.need_level(2);
}

} // namespace

void xlat_put_ranges(xlat_text& out, std::span<const float_range> ranges) {
    // The ends are written in pairs, so 0 to 1 and -1 to 1 become 0 1 -1 1.
    std::vector<float> ends;
    for (const auto [lo, hi] : ranges)
        ends.insert(ends.end(), {lo, hi});
    out << xlat_reals{ends};
}

bool xlat_put_plain_procedure(xlat_job& job, ps_value procedure, xlat_text& out) {
    xlat_text text;
    if (!ps_is_array(procedure) || !ps_is_executable(procedure) || !put_element(job, procedure, text, 0))
        return false;
    // With bind the names are replaced by their operators once, so calls need no lookup and later
    // definitions of these names don't matter.
    out << text << "bind ";
    return true;
}

void xlat_put_procedure(xlat_job& job, ps_value procedure, const function& meaning, xlat_text& out, xlat_uses& uses) {
    if (xlat_put_plain_procedure(job, procedure, out))
        return;
    // If the procedure only wraps a function, its first element is that function's dictionary or
    // stream. Otherwise nothing is left to copy, and the function is sampled through its meaning.
    const ps_value given = function_of_procedure(job.ctx, procedure) ? procedure.as<ps_array>()->items[0] : ps_null;
    if (put_calculator(job, given, meaning, out))
        return;
    dictionary_writer(job, given, reader::procedure, 0).write(meaning, out << '[');
    end_function_procedure(out, uses);
}

void xlat_put_sampled_procedure(xlat_job& job, const xlat_mapping& mapping, xlat_text& out, xlat_uses& uses) {
    put_sampled(job, mapping, reader::procedure, {}, out << '[');
    end_function_procedure(out, uses);
}

rip_status xlat_function_resource(xlat_job& job, ps_value dictionary, const function& meaning,
                                  const xlat_shown_inputs& shown, const xlat_resource*& resource) {
    xlat_text text(job.spool);
    dictionary_writer(job, dictionary, reader::shading, 0, &shown).write(meaning, text);
    // A text that failed is not defined as a resource, and the caller's pointer stays as it was.
    RETURN_IF_FAILED(text.status());
    resource = &job.resources.define(xlat_kind::function, text, {});
    return rip_status::ok;
}

} // namespace rip
