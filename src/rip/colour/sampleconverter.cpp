/*
 * Turns image rows and blend colours into plain samples of 8 or 16 bits that later devices can
 * take. A filter device holds one sample_converter: begin works out which steps are needed, and
 * convert applies them in a fixed order: Decode, lookup, tint transform, CIE conversion, rounding.
 * If procedures have to run first, begin returns again, and a continuation frame starts the image
 * or blend anew afterwards. Finished results are reused through a 256-entry table, a hash table of
 * recent pixels and a comparison with the previous row. The functions at the end decide whether a
 * chain takes deep samples and whether it needs the converter.
 */
#include "rip/colour/sampleconverter.h"

#include "rip/colour/blend.h"
#include "rip/colour/colourinternal.h"
#include "rip/colour/overprint.h"
#include "rip/colour/procedures.h"
#include "rip/graphics/gstate.h"
#include "rip/graphics/image.h"
#include "rip/graphics/pagerecord.h"
#include "rip/kernel/frame.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstring>
#include <numeric>
#include <utility>

namespace rip {
namespace {

// True if the colorants have no plates of their own, so that the alternate colour is painted.
bool takes_alternate(rip_context* ctx, const colour_record& c) {
    // A DeviceN space is decided as a whole from the colour record, while a Separation asks about
    // its one colorant each time.
    if (c.flags & cspace_devicen)
        return c.dn_not_rendered != 0;
    return c.flags & cspace_separation && !colour_colorant_renderable(ctx, c.colorant);
}

// Only devices that paint pixels need CIE-based colours converted; others keep them as the document has them.
bool paints_pixels(rip_context* ctx) {
    // Starts at 0, so that the colours stay as the document has them if no device writes an
    // answer.
    int32_t answer = 0;
    static_cast<void>(dev_ask<control::raster_page>(ctx, answer));
    return answer != 0;
}

// The CIE-based space that the components finally belong to: the colour's own, or the one that the page gives to device
// colours.
struct cie_base {
    ps_value space = ps_no_value;
    int code = 0;

    // The colour's own space wins. The page's default is taken only for a plain device colour: one
    // without a profile, whose space comes down to a name, and which wasn't already converted, as
    // `handled` tells. In every other case code stays 0 and the object counts as false.
    cie_base(const rip_context* ctx, const colour_record& c) {
        const page_params* page = ctx->gs->page_device;
        const uint32_t n = c.flags & cspace_ncomps;
        if (c.flags & cspace_cie) {
            space = cie_find_space(c.space);
            code = static_cast<int>(c.flags & cspace_final);
        } else if (page && n < page->default_codes.size() && page->default_codes[n] & cspace_cie &&
                   !(c.handled & cspace_cie) && c.icc_index == -1 && is_device_name(c.space)) {
            space = page->default_spaces[n];
            code = static_cast<int>(page->default_codes[n]);
        }
    }
    explicit operator bool() const { return code != 0; }

private:
    // Spaces with a profile of their own are arrays.
    static bool is_device_name(ps_value space) {
        // Two steps are enough, since an Indexed space may have a Separation or DeviceN base but
        // not the other way round. [/Indexed [/Separation name /DeviceCMYK proc] 255 table] goes
        // to item 1, then to item 2, and ends at the name DeviceCMYK. An ICCBased array has just
        // two items, so the loop stops there and the answer is false.
        for (int depth = 0; depth < 2 && ps_is_array(space) && space.as<ps_array>()->length > 2; ++depth) {
            const ps_array* items = space.as<ps_array>();
            space = items->items[items->items[0].literal() == "Indexed"_n ? 1 : 2];
        }
        return space.is_name();
    }
};

// The samples of a pixel, or a hash where they are longer. Pixels that differ in only one of the words have different
// hashes, and the zeros of all widths have 0.
uint64_t key_of(const uint8_t* samples, size_t size) {
    // Up to 8 bytes the loop is skipped and the key is the samples themselves, filled up with
    // zeros, so different pixels have different keys. Ten bytes, which are five inks of 16 bits,
    // go through one round for the first eight, and the last two are mixed in at the end.
    uint64_t key = 0;
    for (; size > sizeof key; size -= sizeof key, samples += sizeof key) {
        uint64_t word;
        std::memcpy(&word, samples, sizeof word);
        key = (key ^ word) * 0x9E3779B97F4A7C15;
        key ^= key >> 32;
    }
    uint64_t last = 0;
    std::memcpy(&last, samples, size);
    return key ^ last;
}

// The product's upper 12 bits give a slot from 0 to 4095, which has to agree with the size that
// begin gives `recent`. Key 0 falls into slot 0.
size_t slot_of(uint64_t key) { return key * 0x9E3779B97F4A7C15 >> 52; }

} // namespace

// Indexed samples and colorants without plates are converted for every device. Colorants that have
// plates go on as they are, and CIE-based colours, including device colours with a CIE-based page
// default, are converted only for devices that paint pixels.
bool samples_need_conversion(rip_context* ctx, const colour_record& c) {
    if (c.flags & cspace_indexed || takes_alternate(ctx, c))
        return true;
    return !(c.flags & (cspace_separation | cspace_devicen)) && cie_base(ctx, c) && paints_pixels(ctx);
}

// Fills `lookup` with one group of base components after another, so that entry i starts at i * n.
// The values are in the base's own ranges and not scaled to 0 to 1.
rip_status indexed_lookup_read(rip_context* ctx, const colour_record& source, std::vector<float>& lookup) {
    const ps_array* space = colour_special_space(source, cspace_indexed);
    if (!space)
        return rip_status::typecheck;
    const int32_t base_ncomps = colour_base_ncomps(source);
    const auto n = static_cast<size_t>(base_ncomps);
    const auto last_entry = static_cast<int32_t>(space->items[2].integer());
    // The space gives its highest index, so 255 means 256 entries.
    const auto entries = static_cast<size_t>(last_entry) + 1;
    std::vector<float> ranges(2 * n);
    colour_component_ranges(ctx, source, ranges);
    lookup.resize(entries * n);
    const ps_value given = space->items[3];
    if (ps_is_string(given)) {
        const uint8_t* bytes = given.as<ps_string>()->bytes;
        // A byte of 0 stands for the component's minimum and 255 for its maximum. With a range of
        // -128 to 127, byte 128 gives -128 + 128 * 255 / 255 = 0.
        for (size_t i = 0; i < entries * n; ++i)
            lookup[i] = ranges[2 * (i % n)] +
                        static_cast<float>(bytes[i]) * (ranges[2 * (i % n) + 1] - ranges[2 * (i % n)]) / 255;
        return rip_status::ok;
    }
    // The procedure takes one input, the index, and gives all components of the base. As many
    // samples as there are entries are asked for, so each index can have a result of its own.
    const colour_procedure wanted{
        given, {{0, static_cast<float>(last_entry)}}, base_ncomps, static_cast<int32_t>(entries)};
    const std::shared_ptr<const function> f = procedure_function(ctx, wanted);
    if (!f)
        return procedure_sample(ctx, wanted);
    // Unlike a tint transform in mix_inks, a single entry that fails here makes the whole table
    // fail.
    for (size_t i = 0; i < entries; ++i) {
        const auto index = static_cast<float>(i);
        if (const rip_status status = (*f)(&index, &lookup[i * n]); failed(status))
            return status;
    }
    return rip_status::ok;
}

// Plans the conversion and fills the caches. It may be called again after `again`, because it
// forgets the earlier attempt first. `colour`, `ncomps` and `bits` describe the output only when
// `converts` is true.
rip_status sample_converter::begin(rip_context* ctx, const colour_record& source, const float* decode, int from_bits,
                                   bool takes16, bool reduces) {
    *this = {};
    const bool indexed = source.flags & cspace_indexed, alternate = takes_alternate(ctx, source);
    const bool named = source.flags & (cspace_separation | cspace_devicen) && !alternate;
    const cie_base base(ctx, source);
    // Colorants with plates of their own go out as tints, so even a CIE-based alternate is of no
    // concern to them.
    uses_cie = base && !named && paints_pixels(ctx);
    const bool changes = indexed || alternate || uses_cie || decode;
    converts = changes || (reduces && from_bits == 16);
    if (!converts)
        return rip_status::ok;
    base_ncomps = colour_base_ncomps(source);
    keeps_high_bytes = !changes;
    // If only the depth shrinks, the colour stays the same and convert drops the low bytes.
    // Nothing below is needed for that, so this way has no limit on components either.
    if (keeps_high_bytes) {
        colour = source;
        ncomps = base_ncomps;
        return rip_status::ok;
    }
    inputs = indexed ? 1 : base_ncomps;
    input_bits = from_bits;
    // The pixel buffers in mix_inks and convert_pixels hold 33 floats each, so this limit has to
    // stay below their size.
    if (base_ncomps < 1 || base_ncomps > 32)
        return rip_status::limitcheck;

    if (indexed) {
        if (const rip_status status = indexed_lookup_read(ctx, source, lookup); status != rip_status::ok)
            return status;
        // Counted from what was read: 768 numbers with 3 components make 256 entries, the last of
        // which is 255. For spaces without an index it stays -1, and read_pixel takes that as a
        // sign to skip the lookup.
        last_entry = static_cast<int32_t>(lookup.size()) / base_ncomps - 1;
    }
    const auto top = static_cast<float>((1 << from_bits) - 1);
    // An index isn't scaled without a Decode array: extent and top cancel out, the step is 1, and
    // sample 7 means entry 7.
    const float usual_extent = indexed ? top : 1;
    for (int32_t i = 0; i < inputs; ++i) {
        // The second number of a decode pair is used as the distance from the minimum, not as the
        // maximum. An inverted component therefore has the pair 1, -1: sample 0 gives 1, and
        // sample 255 gives 1 - 255 / 255 = 0.
        const float extent = decode ? decode[2 * i + 1] : usual_extent;
        scale.push_back(decode ? decode[2 * i] : 0);
        scale.push_back(extent / top);
    }
    // This is the number of components after the tint transform, while base_ncomps counts the inks
    // that go into it.
    int32_t process = static_cast<int32_t>(source.flags & cspace_ncomps);
    if (alternate) {
        // DeviceN is looked for first, in the same order as in takes_alternate.
        const uint32_t kind = source.flags & cspace_devicen ? cspace_devicen : cspace_separation;
        const ps_array* space = colour_special_space(source, kind);
        if (!space)
            return rip_status::typecheck;
        const colour_procedure wanted{space->items[3],
                                      std::vector<float_range>(static_cast<size_t>(base_ncomps), {0, 1}), process};
        // Without a function the procedure has to be sampled by the interpreter, and the status of
        // that request goes back to the caller.
        tint = procedure_function(ctx, wanted);
        if (!tint)
            return procedure_sample(ctx, wanted);
    }
    // A CIE conversion replaces the source's profile and component count with those of its result.
    int32_t profile = source.icc_index;
    if (uses_cie) {
        if (const rip_status status = cie.prepare(ctx, base.space, base.code); status != rip_status::ok)
            return status;
        process = cie.components;
        profile = cie.profile;
    }

    // The output keeps the colorants. An Indexed space gives up its index, because the samples are
    // now the tints of its base.
    if (named) {
        colour = source;
        colour.flags &= ~uint32_t{cspace_indexed};
        if (indexed)
            colour.space = colour_special_space(source, cspace_indexed)->items[1];
        ncomps = base_ncomps;
    } else if (source.flags & cspace_cie && !uses_cie) { // as the document has it, without the index
        colour = source;
        colour.flags &= ~uint32_t{cspace_indexed | cspace_separation | cspace_devicen | colour_linear_tint};
        colour.space = cie_find_space(source.space);
        colour.colorant = ps_null;
        ncomps = process;
    } else {
        // Here the samples end in a plain process space, reached through the alternate, the CIE
        // conversion or just a lookup or Decode array.
        colour = colour_plain(process, profile);
        ncomps = process;
        if (alternate)
            sep_keep_spots(ctx, source, colour);
    }
    colour.handled |= uses_cie ? uint32_t{cspace_cie} : 0; // the page's default space isn't meant any more
    // XYZ has its dark colours close together.
    bits = (from_bits == 16 && takes16 && !reduces) || (uses_cie && cie.profile > 0) ? 16 : 8;

    // A single byte has 256 possible values, so all of them are converted now and convert only
    // copies. This covers 8-bit gray, Indexed and Separation images.
    if (inputs == 1 && from_bits == 8) {
        std::array<uint8_t, 256> bytes;
        std::iota(bytes.begin(), bytes.end(), uint8_t{0});
        table.resize(bytes.size() * out_bytes());
        convert_pixels(bytes.size(), bytes.data(), table.data());
    } else if ((tint || uses_cie) && out_bytes() <= sizeof(remembered::out)) {
        // Pixels are remembered only where a tint transform or CIE conversion makes them costly,
        // and only if a result fits the 8 bytes of a slot. CMYK at 16 bits just fits. Otherwise
        // `recent` stays empty, and convert takes that as a sign to work out every pixel.
        recent.assign(4096, {});
        std::vector<uint8_t> zeros(std::max(in_bytes(), sizeof(uint64_t)));
        remembered first{};
        convert_pixels(1, zeros.data(), first.out);
        // Slots thus need no mark for being unused. A zero pixel has key 0 and finds its true
        // result, and any other key differs from 0 and misses.
        std::fill(recent.begin(), recent.end(), first); // all stand for the key 0
    }
    return rip_status::ok;
}

// Gives the components that the samples stand for. Those of an Indexed space are looked up.
void sample_converter::read_pixel(const uint8_t* in, float* v) const {
    // Writes `inputs` values, or base_ncomps values after a lookup, so the buffer must have room
    // for the larger number. Samples of 16 bits are in the machine's byte order and are copied,
    // since they may lie at odd addresses.
    for (size_t i = 0; i < static_cast<size_t>(inputs); ++i) {
        uint16_t sample = in[i];
        if (input_bits == 16)
            std::memcpy(&sample, in + 2 * i, 2);
        v[i] = scale[2 * i] + static_cast<float>(sample) * scale[2 * i + 1];
    }
    if (last_entry >= 0) {
        // Rounded because Decode may give fractions, and clamped because samples can lie beyond
        // the table: with 100 entries, sample 200 takes entry 99.
        const auto entry = std::clamp(static_cast<int32_t>(std::lround(v[0])), 0, last_entry);
        std::copy_n(&lookup[static_cast<size_t>(entry * base_ncomps)], base_ncomps, v);
    }
}

// Leaves the process components of all pixels in waiting.mixed, where convert_pixels picks them up
// by pixel number. All inputs are gathered first, so that the function is called once for the
// whole batch.
void sample_converter::mix_inks(size_t count, const uint8_t* in) {
    const auto from = static_cast<size_t>(tint->inputs()), to = static_cast<size_t>(tint->outputs);
    auto& [runs, samples, results, given, mixed] = waiting;
    given.resize(count * from);
    mixed.assign(count * to, 0);
    for (size_t i = 0; i < count; ++i) {
        float v[33] = {};
        read_pixel(in + i * in_bytes(), v);
        std::copy_n(v, from, &given[i * from]);
    }
    // Charged for each pixel that is really worked out. Pixels from the table or the hash table
    // cost nothing here, and take_work later hands the sum to the page's budget.
    work += count * tint->work();
    // If the batch fails, every pixel is tried again alone, and only those that fail once more
    // become zeros. One bad pixel among 256 leaves the other 255 right.
    if (!failed(tint->evaluate_all(count, given.data(), mixed.data())))
        return;
    for (size_t i = 0; i < count; ++i) // A colour that can't be worked out spoils no others.
        if (failed((*tint)(&given[i * from], &mixed[i * to])))
            std::fill_n(&mixed[i * to], to, 0.0F);
}

// Converts every pixel without looking at the caches; begin, too, fills its table and first slot
// through it. With a tint transform, the samples are read by mix_inks, and the loop only goes on
// from its results.
void sample_converter::convert_pixels(size_t count, const uint8_t* in, uint8_t* out) {
    if (tint)
        mix_inks(count, in);
    for (size_t pixel = 0; pixel < count; ++pixel, in += in_bytes(), out += out_bytes()) {
        float v[33], results[33];
        if (tint)
            std::copy_n(&waiting.mixed[pixel * static_cast<size_t>(tint->outputs)], tint->outputs, v);
        else
            read_pixel(in, v);
        // This comes after the tint transform, because the alternate space may itself be
        // CIE-based.
        if (uses_cie) {
            cie(v, results);
            std::copy_n(results, cie.components, v);
        }
        for (size_t i = 0; i < static_cast<size_t>(ncomps); ++i) {
            // Clamped before the rounding, since a value outside 0 to 1 wouldn't fit the integer
            // type. A value of 0.5 becomes 128 in 8 bits, and 32768 in 16 bits.
            const float unit = std::clamp(v[i], 0.0F, 1.0F);
            if (bits == 8) {
                out[i] = static_cast<uint8_t>(unit * 255 + 0.5F);
            } else {
                const auto sample = static_cast<uint16_t>(unit * 65535 + 0.5F);
                std::memcpy(out + 2 * i, &sample, 2);
            }
        }
    }
}

namespace {

// Writes the same pixel several times. Each write may reach into the next pixel, which then comes into its place.
void repeat_pixel(const uint8_t (&pixel)[8], size_t size, size_t count, uint8_t* to) {
    // Copying 8 bytes at a time is allowed while that many are left. For 4 pixels of 3 bytes, the
    // writes at 0 and 3 are wide; at 6 only 6 bytes remain, so the last two pixels are copied
    // exactly and nothing beyond the end is touched.
    uint8_t* const end = to + count * size;
    for (; end - to >= std::ssize(pixel); to += size)
        std::memcpy(to, pixel, sizeof pixel);
    for (; to < end; to += size)
        std::memcpy(to, pixel, size);
}

} // namespace

// Converts one sample pixel for each waiting run, remembers the results and fills the runs in
// `row`, which must be the row that the places were counted in.
void sample_converter::convert_waiting(uint8_t* row) {
    auto& [runs, samples, results, given, mixed] = waiting;
    results.resize(runs.size() * out_bytes());
    convert_pixels(runs.size(), samples.data(), results.data());
    for (size_t i = 0; i < runs.size(); ++i) {
        const uint64_t key = key_of(&samples[i * in_bytes()], in_bytes());
        // Two waiting pixels may share a slot, and the later one then replaces the earlier. The
        // earlier run is already written by that time, because each is painted straight after it
        // is stored.
        remembered& slot = recent[slot_of(key)];
        slot.key = key;
        std::memcpy(slot.out, &results[i * out_bytes()], out_bytes());
        repeat_pixel(slot.out, out_bytes(), runs[i].count, row + runs[i].place * out_bytes());
    }
    // Emptied for the next batch; the vectors keep their memory, so later rows rarely allocate.
    runs.clear();
    samples.clear();
}

// Takes the cheapest way that begin has prepared: cutting off low bytes, the full table, plain
// conversion, or the hash table with its waiting runs.
void sample_converter::convert(const uint8_t* samples, int64_t count, uint8_t* out) {
    if (keeps_high_bytes) {
        for (int64_t i = 0; i < count * ncomps; ++i) {
            uint16_t sample;
            std::memcpy(&sample, samples + 2 * i, sizeof sample);
            // For example, 0xABCD becomes 0xAB; the value is cut and not rounded.
            out[i] = static_cast<uint8_t>(sample >> 8);
        }
        return;
    }
    const size_t from = in_bytes(), to = out_bytes();
    if (!table.empty()) {
        for (int64_t i = 0; i < count; ++i, out += to)
            std::memcpy(out, &table[samples[i] * to], to);
        return;
    }
    if (recent.empty())
        return convert_pixels(static_cast<size_t>(count), samples, out);
    constexpr size_t most_waiting = 256;
    const auto pixels = static_cast<size_t>(count);
    // Loads 8 bytes at once and masks off those of the next pixels; 3 bytes leave a mask of
    // 0xFFFFFF. Near the end of the row that would read beyond the samples, so key_of does it
    // there. Both ways have to give the same key, because convert_waiting stores results under
    // that of key_of.
    const auto key_at = [=, mask = ~uint64_t{0} >> (64 - 8 * std::min(from, sizeof(uint64_t)))](size_t pixel) {
        uint64_t key = 0;
        if (from > sizeof key || (pixels - pixel) * from < sizeof key)
            return key_of(samples + pixel * from, from);
        std::memcpy(&key, samples + pixel * from, sizeof key);
        return key & mask;
    };
    for (size_t i = 0, end = 0; i < pixels; i = end) {
        const uint64_t key = key_at(i);
        // Equal neighbours are taken as one run, so a flat area needs one lookup however wide it
        // is.
        for (end = i + 1; end < pixels && key_at(end) == key;)
            ++end;
        if (const remembered& slot = recent[slot_of(key)]; slot.key == key) {
            repeat_pixel(slot.out, to, end - i, out + i * to);
            continue;
        }
        // The run keeps its place in the row and a copy of one pixel. The same colour may wait
        // several times in a batch, which costs work but gives the same result.
        waiting.runs.push_back({i, end - i});
        waiting.samples.insert(waiting.samples.end(), samples + i * from, samples + (i + 1) * from);
        if (waiting.runs.size() == most_waiting)
            convert_waiting(out);
    }
    // The places belong to this row, so no run may be left waiting when it ends.
    convert_waiting(out);
}

// ----- the device

namespace {

// Lives as long as the node. The later devices get pointers to its colour and its converted row.
struct converter_state {
    sample_converter converter;
    image_record next;                // the image as the devices behind this one see it
    std::vector<uint8_t> source, row; // the last row as it came, and converted
};

converter_state& state_of(const dev_node* node) { return *static_cast<converter_state*>(node->data); }

// Announces the image when the procedures have run.
struct begin_frame {
    image_record* image;
    dev_node* node;
    bool done;

    ps_value run(cont_frame& frame) {
        // The frame runs twice: first after the procedures, when it begins the image, and then
        // once more to end.
        if (std::exchange(done, true))
            return rip_status::ok;
        const rip_status status = node->dev.image_begin(frame.ctx, image, node);
        return accepted(status); // the record tells
    }
};

// Serves both device classes; they differ in whether 16-bit samples have to shrink. Stencils and
// images without a colour go on unchanged.
rip_status converter_image_begin(rip_context* ctx, image_record* image, dev_node* node) {
    converter_state& state = state_of(node);
    state.next = *image;
    if (image->kind != image_kind::stencil && image->colour) {
        const bool takes16 = dev_needs_no_reduction(ctx, node->next);
        const rip_status status = state.converter.begin(ctx, *image->colour, image->decode, image->bits, takes16,
                                                        node->dev.is("@reducecolourto8"));
        if (status == rip_status::again) {
            cont_frame* frame = ps_insert_continuation(ctx, frame_run_of<begin_frame>, frame_cleanup_of<begin_frame>, 0,
                                                       "@image"_n, sizeof(begin_frame));
            if (!frame)
                return rip_status::execstackoverflow;
            // The node isn't freed here, because the frame begins the same image on it again.
            frame->as<begin_frame>() = {image, node, false};
            return status;
        }
        if (failed(status)) {
            static_cast<void>(dev_node_free(ctx, node));
            return status;
        }
        if (state.converter.converts) {
            state.next.colour = &state.converter.colour;
            state.next.bits = state.converter.bits;
            state.next.ncomps = state.converter.ncomps;
            // The converter has already applied the Decode array, so a later device must not do so
            // again.
            state.next.decode = nullptr;
            state.next.key_low = state.next.key_range = nullptr; // The mask tells what they hide.
            state.next.colour_converted = true;
        }
    }
    const rip_status status = send_image_begin(ctx, &state.next, node->next);
    // Both facts are copied out of the state before the node, and the state with it, may be freed
    // below.
    image->skip_data |= state.next.skip_data || status == rip_status::handled;
    image->takes_shown_rows = state.next.takes_shown_rows;
    if (status == rip_status::handled || failed(status))
        static_cast<void>(dev_node_free(ctx, node));
    return status;
}

rip_status converter_image_data(rip_context* ctx, image_record* image, dev_node* node) {
    converter_state& state = state_of(node);
    image_record& next = state.next;
    // Only what changes from row to row is copied. Colour, depth and component count keep the
    // values that image_begin gave them.
    next.width = image->width;
    next.height = image->height;
    next.row = image->row;
    next.row_count = image->row_count;
    next.mask_row = image->mask_row;
    next.mask_row_count = image->mask_row_count;
    next.has_row = image->has_row;
    next.has_mask_row = image->has_mask_row;
    next.row_data = image->row_data;
    next.mask_row_data = image->mask_row_data;
    sample_converter& converter = state.converter;
    if (converter.converts && image->has_row) {
        const std::span<const uint8_t> source(
            image->row_data, static_cast<size_t>(image->width) * static_cast<size_t>(image->ncomps * image->bits / 8));
        // On a match, state.row still holds the right result and the page's budget isn't charged.
        // At the first row state.source is empty, so the row is converted.
        if (!std::ranges::equal(source, state.source)) { // Neighbouring rows are often alike.
            state.source.assign(source.begin(), source.end());
            state.row.resize(static_cast<size_t>(image->width) *
                             static_cast<size_t>(converter.ncomps * converter.bits / 8));
            converter.convert(image->row_data, image->width, state.row.data());
            RETURN_IF_FAILED(rip_spend(ctx, converter.take_work()));
        }
        next.row_data = state.row.data();
    }
    const rip_status status = send_image_data(ctx, &next, node->next);
    image->skip_data |= next.skip_data;
    return status;
}

// ----- blends

// A blend that waits for procedures.
struct waiting_blend {
    // Its data and colour are pointed at the two members below, which hold copies for the time
    // when the procedures have run.
    blend_params params;
    colour_record colour{};
    std::vector<uint8_t> data;
    dev_node* node;
    bool shaped, done = false;
};

rip_status convert_blend_samples(rip_context* ctx, const blend_params& params, dev_node* node, bool shaped);

struct sample_blend_frame {
    waiting_blend* blend; // owned

    ps_value run(cont_frame& frame) const {
        if (std::exchange(blend->done, true))
            return rip_status::ok;
        return convert_blend_samples(frame.ctx, blend->params, blend->node, blend->shaped);
    }
    bool cleanup(cont_frame& frame, cleanup_reason reason) const {
        // After a restore the blend is kept. The pointer is null if the frame ends before its
        // blend was attached.
        if (reason == cleanup_reason::restore || !blend)
            return true;
        colour_release(frame.ctx, blend->colour);
        delete blend;
        return true;
    }
};

// Sends the blend on in a converted form and then frees the node. If procedures have to run, it
// copies the blend into a frame and returns early, with the node still in place for the second
// try.
rip_status convert_blend_samples(rip_context* ctx, const blend_params& params, dev_node* node, bool shaped) {
    const auto forward = [&](const blend_params& blend) {
        return shaped ? send_blend_shaped(ctx, blend, node->next) : send_blend(ctx, blend, node->next);
    };
    sample_converter converter;
    rip_status status = converter.begin(ctx, *params.colour, nullptr, params.bits, true, false);
    if (status == rip_status::again) {
        cont_frame* frame =
            ps_insert_continuation(ctx, frame_run_of<sample_blend_frame>, frame_cleanup_of<sample_blend_frame>, 0,
                                   "@blend"_n, sizeof(sample_blend_frame));
        if (!frame)
            return rip_status::execstackoverflow;
        auto* waiting = frame->as<sample_blend_frame>().blend = new waiting_blend{params, {}, {}, node, shaped};
        const auto n = static_cast<size_t>(colour_ncomps(*params.colour));
        // Sampled blends have a row of colours, others just the two end colours as floats. So 256
        // steps of 8-bit CMYK take 1024 bytes, and two CMYK ends take 2 * 4 * 4 = 32.
        const size_t size = params.kind == blend_sampled ? static_cast<size_t>(params.steps * params.bits / 8) * n
                                                         : 2 * n * sizeof(float);
        const auto* data = static_cast<const uint8_t*>(params.data);
        waiting->data.assign(data, data + size);
        waiting->params.data = waiting->data.data();
        waiting->params.colour = &waiting->colour;
        const rip_status copied = colour_copy(ctx, waiting->colour, false, *params.colour);
        return failed(copied) ? copied : status;
    }
    if (!failed(status) && !converter.converts) {
        status = forward(params);
    } else if (!failed(status)) {
        // Two ends are first spread out into a ramp in the source space, and each step is
        // converted. Converting the ends alone would lose the bends that a tint transform or CIE
        // conversion has between them.
        const blend_ramp ramp = blend_build_ramp(params);
        std::vector<uint8_t> samples(static_cast<size_t>(ramp.steps) *
                                     static_cast<size_t>(converter.ncomps * converter.bits / 8));
        converter.convert(ramp.samples.data(), ramp.steps, samples.data());
        blend_params converted = params;
        converted.data = samples.data();
        converted.steps = ramp.steps;
        converted.kind = blend_sampled;
        converted.colour = &converter.colour;
        converted.bits = converter.bits;
        status = forward(converted);
    }
    // Those who need the samples later have copied them.
    const rip_status freed = dev_node_free(ctx, node);
    // A failure or `again` from the blend counts for more than the outcome of freeing the node.
    return failed(status) || status == rip_status::again ? status : freed;
}

rip_status converter_open(rip_context*, dev_node* node) {
    node->data = new converter_state{};
    return rip_status::ok;
}

} // namespace

// Its dev_converts_colour state is what dev_needs_no_reduction looks for further down a chain.
const dev_class sample_converter_device = {
    .name = "@samples",
    .flags = dev_filter,
    .state = dev_converts_colour,
    .image_begin = converter_image_begin,
    .image_end = dev_end_image_stage,
    .image_data = converter_image_data,
    .open = converter_open,
    .close = dev_delete_state<converter_state>,
    .blend = [](rip_context* ctx, const blend_params& params,
                dev_node* node) { return convert_blend_samples(ctx, params, node, false); },
    .blend_shaped = [](rip_context* ctx, const blend_params& params,
                       dev_node* node) { return convert_blend_samples(ctx, params, node, true); },
};

// Keeps the upper byte's worth of deeper samples, for devices that take no others.
const dev_class sample_reducer_device = {
    .name = "@reducecolourto8",
    .flags = dev_filter,
    .state = 0,
    .image_begin = converter_image_begin,
    .image_end = dev_end_image_stage,
    .image_data = converter_image_data,
    .open = converter_open,
    .close = dev_delete_state<converter_state>,
};

// The tests go from the node itself to the devices behind it, and the first that applies decides.
bool dev_needs_no_reduction(const rip_context*, const dev_node* node) {
    while (node->next && node->dev.is("@mask")) // It hands the samples on as they are.
        node = node->next;
    if (node->flags & dev_takes_any_samples)
        return true;
    if (!(node->dev.flags & dev_filter))
        return false;
    // If the first device that handles image data is the base device, no filter in between looks
    // at the samples.
    const dev_node* taker = node;
    while (taker && !taker->dev.image_data)
        taker = taker->next;
    if (taker && taker->dev.flags & dev_base)
        return true;
    // A converter further down reads 16-bit samples itself and chooses its own output depth.
    for (; node; node = node->next)
        if (node->dev.state & dev_converts_colour)
            return true;
    return false;
}

// Returns ok without a new device if there is nothing to do. A Decode array is reason enough by
// itself, even for plain device colours.
rip_status dev_colour_converters(rip_context* ctx, const image_record* operation, dev_node* node) {
    const colour_record* colour = operation->colour;
    if (!colour || node->flags & dev_takes_any_samples || operation->kind == image_kind::stencil ||
        (!operation->decode && !samples_need_conversion(ctx, *colour)))
        return rip_status::ok;
    return dev_insert(ctx, "@samples", node);
}

} // namespace rip
