/*
 * Writes a blend of colours into a canvas's text as a prolog call for each writer concerned, or
 * leaves it to the engine. Colours come from a ramp of steps, are converted to the space that is
 * written, and go out as the numbers of a formula or as a string of bytes. The reasons to answer
 * `handled` are checked before the canvas is marked, so a blend that the engine takes over has not
 * enlarged the marked box here.
 */
#include "rip/translator/blends.h"

#include "rip/colour/blend.h"
#include "rip/graphics/gstate.h"
#include "rip/translator/canvas.h"
#include "rip/translator/encoding.h"
#include "rip/translator/job.h"

#include <algorithm>
#include <cstring>

namespace rip {
namespace {

class blend_writer {
public:
    blend_writer(xlat_canvas& target, const blend_params& params, bool is_shaped)
        : canvas(target), job(target.job), blend(params), shaped(is_shaped), ramp(blend_build_ramp(params)) {}

    rip_status write() {
        RETURN_IF_FAILED(xlat_space_of(job, *blend.colour, given));
        RETURN_IF_FAILED(conversion.prepare(job, *given, canvas.plates));
        const xlat_space& space = *conversion.to;
        // With separations `resource` stays null, whatever the space. Otherwise a spot resource is
        // tried first; any other space needs more than level 1 and components from 0 to 1, since
        // each component is written as a byte for that range.
        if (!job.options.separations && space.family != xlat_family::device) {
            resource = xlat_spot_resource(job, space);
            if (!resource && (job.options.level == 1 || !space.has_unit_ranges()))
                return rip_status::handled;
            if (!resource)
                RETURN_IF_FAILED(xlat_space_resource(job, space, resource));
        }
        // The size is taken before packing: 256 steps of 4 components count as 1024 bytes.
        if ((resource && resource->kind == xlat_kind::icc_space) ||
            static_cast<size_t>(ramp.steps) * space.components() > xlat_longest_string)
            return rip_status::handled;

        // The blend fills the unit square of its matrix. The members run x0, x1, y0, y1, while
        // mtx_transform_rect takes one corner after the other. If the clip hides the square, the
        // blend counts as done.
        device_box box{0, 1, 0, 1};
        if (!mtx_transform_rect(blend.matrix, box.x0, box.y0, box.x1, box.y1) || !canvas.mark(box))
            return rip_status::ok;
        for (xlat_writer& writer : canvas.writers)
            if (!writer.plate || !xlat_spares_plate(space, *writer.plate, canvas.ctx->gs->overprint()))
                RETURN_IF_FAILED(write_on(writer));
        return rip_status::ok;
    }

private:
    // Returns null when the steps have to be written one by one.
    const char* formula() const {
        // A formula consists of the blend's own numbers, in the given space. It no longer fits
        // once colours are converted or split into plates, or when a shaped blend repeats its
        // first colour.
        if (conversion.changes() || job.options.separations || (shaped && blend.first_step > 0))
            return nullptr;
        switch (blend.kind) {
        case blend_linear:
            return "linear";
        case blend_logarithmic:
            return "log";
        case blend_linear_padded:
            return "piecewise";
        case blend_mirrored:
            return "double";
        default:
            return nullptr;
        }
    }

    xlat_components colour_at(int32_t step) const {
        xlat_components values{};
        const uint8_t* samples = ramp.at(step, blend.bits);
        for (size_t i = 0; i < given->components(); ++i) {
            // Widening gives both depths one divisor: 255 * 257 is 65535 and yields 1, while 128
            // becomes 32896, about 0.502. Samples of 16 bits replace this value and are read in
            // the machine's byte order.
            uint16_t deep = static_cast<uint16_t>(samples[i] * 257);
            if (blend.bits == 16)
                std::memcpy(&deep, samples + 2 * i, 2);
            values[i] = static_cast<float>(deep) / 65535;
        }
        conversion(values);
        return values;
    }

    std::string samples_on(const xlat_plate* plate) const {
        // A shaped blend holds its first colour for first_step more steps, and as many colours
        // drop out at the far end. With 256 steps and first_step 10, steps 0 to 10 take colour 0,
        // step 11 takes colour 1 and step 255 takes colour 245.
        const auto repeated = static_cast<int32_t>(shaped ? std::clamp<int64_t>(blend.first_step, 0, ramp.steps) : 0);
        const auto byte = [](float value) { return static_cast<char>(static_cast<int>(value * 255 + 0.5F)); };
        std::string samples;
        for (int32_t step = 0; step < ramp.steps; ++step) {
            const xlat_components values = colour_at(std::max(step - repeated, 0));
            // A plate gets one gray byte for each step, in which full ink is 0 and no ink is 255.
            if (plate)
                samples += byte(1 - xlat_ink_on(*plate, *conversion.to, values));
            for (size_t i = 0; i < conversion.to->components() && !plate; ++i)
                samples += byte(values[i]);
        }
        return samples;
    }

    // Returns the name of their kind.
    const char* write_colours(xlat_writer& writer, std::string_view samples, size_t size) {
        xlat_text& out = writer.out;
        if (const char* kind = formula(); kind && ramp.steps > 1) {
            // With a formula the samples go unused, and blend.data must hold 2 * size floats: six
            // for three components.
            const auto* numbers = static_cast<const float*>(blend.data);
            out << '[';
            for (size_t i = 0; i < 2 * size; ++i)
                out << xlat_number{numbers[i], i < size ? 5 : 7, i + 1 < 2 * size};
            out << "]\n";
            return kind;
        }
        const std::string packed = xlat_pack_runs(samples, size);
        const bool is_shorter = packed.size() < samples.size();
        xlat_put_data_string(job.ctx, job.options, out, is_shorter ? packed : samples);
        writer.uses.need_level(std::min(job.options.level, 2));
        out << '\n';
        return is_shorter ? "custom2" : "custom";
    }

    rip_status write_on(xlat_writer& writer) {
        static constexpr std::string_view shapes[] = {"radial", "square", "diamond"};
        // The index is the number of components, so a device space may have four at most.
        static constexpr std::string_view device_colours[] = {"", " 0 g ", "", " 0 0 0 r ", " 0 0 0 1 k "};
        const size_t size = writer.plate ? 1 : conversion.to->components();
        const std::string samples = samples_on(writer.plate);
        xlat_text& out = writer.out;
        RETURN_IF_FAILED(writer.begin_mark());
        writer.set_overprint();
        writer.open_level();
        // A single gray throughout is written as a filled rectangle: samples of 51 give gray 0.2.
        // The cast to uint8_t keeps bytes above 127 from turning negative where char is signed.
        if (!resource && size == 1 && samples.find_first_not_of(samples[0]) == samples.npos) {
            writer.set_colour(xlat_colour::gray(static_cast<float>(static_cast<uint8_t>(samples[0])) / 255));
            out << canvas.from_engine(blend.matrix) << "rm\n0 0 1 1 rea f\n";
            writer.close_level();
            return out.status();
        }

        writer.uses.need(xlat_part::blends);
        writer.uses.need_level(job.options.level == 3 ? 3 : 1);
        const char* kind = write_colours(writer, samples, size);
        const char* procedure = "blnd";
        if (!resource) {
            xlat_note_process_colours(size, writer.uses);
            out << device_colours[size] << ramp.steps << " /" << kind << ' ' << size << ' ';
        } else {
            const bool is_spot = resource->kind == xlat_kind::spot;
            procedure = is_spot ? "cblnd" : "rblnd";
            writer.uses.need(*resource);
            writer.uses.need(xlat_part::custom_colours);
            out << ramp.steps << " /" << kind;
            if (is_spot)
                out << xlat_string{resource->colour_key};
            else
                out << ' ' << xlat_key{*resource} << ' ';
        }
        out << blend.pad << ' ' << canvas.from_engine(blend.matrix) << '/'
            << (shaped ? shapes[static_cast<size_t>(blend.shape)] : "linear") << ' ' << procedure << '\n';
        writer.close_level();
        return out.status();
    }

    xlat_canvas& canvas;
    xlat_job& job;
    const blend_params& blend;
    const bool shaped;
    const blend_ramp ramp;
    std::shared_ptr<const xlat_space> given;
    xlat_conversion conversion;
    const xlat_resource* resource = nullptr; // of a spot or a space
};

} // namespace

// A canvas without colours of its own gets nothing, and the blend is still reported as done.
rip_status xlat_blend(xlat_canvas& canvas, const blend_params& blend, bool shaped) {
    return canvas.takes_colour ? blend_writer(canvas, blend, shaped).write() : rip_status::ok;
}

// `size` must not be 0, and bytes after the last whole sample are dropped. With size 1, AAAAB
// becomes 253 A 0 B: the run of four has the header 257 - 4, and the single sample has 0. Both
// forms stop at 128 samples, so the header 128 does not occur.
std::string xlat_pack_runs(std::string_view samples, size_t size) {
    constexpr size_t longest_run = 128;
    const size_t count = samples.size() / size;
    const auto sample = [&](size_t i) { return samples.substr(i * size, size); };
    const auto equal_from = [&](size_t first) {
        size_t length = 1;
        while (first + length < count && length < longest_run && sample(first + length) == sample(first))
            ++length;
        return length;
    };
    std::string packed;
    for (size_t at = 0, length = 0; at < count; at += length) {
        length = equal_from(at);
        if (length > 1) {
            (packed += static_cast<char>(257 - length)) += sample(at);
            continue;
        }
        // Two equal samples are not worth a break.
        while (at + length < count && length < longest_run && equal_from(at + length) < 3)
            ++length;
        (packed += static_cast<char>(length - 1)) += samples.substr(at * size, length * size);
    }
    return packed;
}

} // namespace rip
