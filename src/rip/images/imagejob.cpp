// Reads an image's rows, wherever they come from, and hands them to the device chain.
#include "rip/images/imagejob.h"

#include "rip/colour/colour.h"
#include "rip/graphics/gstate.h"
#include "rip/kernel/filter.h"
#include "rip/kernel/losses.h"
#include "rip/kernel/shortage.h"
#include "rip/kernel/vm.h"

#include <algorithm>
#include <cstring>
#include <utility>

namespace rip {

static constexpr size_t most_mask_bytes = size_t{256} << 20; // of a mask that is read before its image

image_job::~image_job() {
    if (begun)
        static_cast<void>(send_image_end(ctx));
    ps_unref(ctx, record.outline);
    colour_release(ctx, colour);
}

bool image_job::survives_restore() const {
    return std::ranges::all_of(sources,
                               [this](const image_source& s) { return vm_object_survives_restore(ctx, s.file); });
}

size_t image_job::image_row_bytes() const {
    const size_t in_pixel = image.multiple_sources ? 1 : components.size() + (interleave == image_interleave::samples);
    return (static_cast<size_t>(image.width) * in_pixel * static_cast<size_t>(image.bits) + 7) / 8;
}

// ----- which rows come next

// Images and masks of different heights: each device row gets the rows that fall on it.
bool image_job::plan_rows() {
    const int32_t ih = has_image() ? image.height : 0, mh = has_mask() ? mask.height : 0;
    const bool keyed = !key_low.empty();
    delivered = 0;
    source = 0; // procedures that share a file rely on being called first to last
    for (image_source& s : sources) {
        s.wanted = 0;
        s.data.clear();
    }
    if (image_rows >= ih && (mask_rows >= mh || keyed || interleave == image_interleave::samples))
        return false;

    if (interleave == image_interleave::rows) {
        block_images = std::max(1, ih / mh);
        block_masks = std::max(1, mh / ih);
        sources[0].wanted =
            static_cast<size_t>(block_masks) * mask_row_bytes() + static_cast<size_t>(block_images) * image_row_bytes();
        return true;
    }
    block_images = ih > 0;
    block_masks = mh > 0;
    // The first step carries both rows: a row of the lower one holds until its next one comes.
    if (ih > 0 && mh > 0 && ih != mh && image_rows > 0) {
        const int32_t less = std::min(ih, mh), more = std::max(ih, mh);
        const bool shorter_too = balance + less >= more, longer_too = balance + less <= more;
        block_images = ih == more ? longer_too : shorter_too;
        block_masks = mh == more ? longer_too : shorter_too;
        balance += (longer_too ? less : 0) - (shorter_too ? more : 0);
    }
    size_t first = 0;
    if (mh > 0 && !keyed && interleave == image_interleave::separate) {
        sources[first++].wanted = block_masks ? mask_row_bytes() : 0;
        if (ih == 0)
            return true;
    }
    for (; first < sources.size(); ++first)
        sources[first].wanted = block_images ? image_row_bytes() : 0;
    return true;
}

// ----- reading

rip_status image_job::wait(const cont_frame* top) const {
    return ctx->exec_top != top ? rip_status::again : rip_status::input_wait;
}

// A row of a damaged document that lacks only its end goes on with its last sample. Returns false for other rows.
bool image_job::mend_row(image_source& s) const {
    constexpr rip_loss loss{"image lacks some samples at its end", "images lack some samples at their end"};
    const bool is_mask = has_mask() && key_low.empty() && &s == sources.data();
    const size_t pixel = is_mask ? 1 : std::max<size_t>(1, components.size() * static_cast<size_t>(image.bits) / 8);
    if (!mends_rows || s.data.size() < std::max(s.wanted / 2, pixel))
        return false;
    while (s.data.size() < s.wanted)
        s.data.push_back(s.data[s.data.size() - pixel]);
    rip_report_loss(ctx, loss);
    return true;
}

// The file, string or procedure from which the first of the filters reads.
static const file_body* bottom(const image_source& s) {
    const file_body* f = ps_as_file(s.file)->body;
    while (ps_is_file(f->underlying))
        f = ps_as_file(f->underlying)->body;
    return f;
}

// Damaged data end the image, but not the program, if that can go on behind their end marker.
rip_status image_job::end_damaged(const image_source& s) {
    const cont_frame* const top = ctx->exec_top;
    const file_step passed = is_of_program ? filter_pass_damaged(ctx, ps_as_file(s.file), unended) : file_step::failed;
    if (passed == file_step::wait)
        return wait(top);
    return passed == file_step::end ? rip_status::handled : rip_status::ioerror;
}

// Each source in turn is filled once, so that procedures are called in their order.
rip_status image_job::read() {
    if (unended)
        return end_damaged(sources[source]);
    for (size_t complete = 0; complete < sources.size();) {
        image_source& s = sources[source];
        file_body* f = ps_as_file(s.file)->body;
        const auto take = [&] {
            const auto n = std::min(s.wanted - s.data.size(), static_cast<size_t>(std::max<int64_t>(f->avail, 0)));
            s.data.insert(s.data.end(), f->ptr, f->ptr + n);
            f->take(static_cast<int64_t>(n));
            // A procedure or a string may give the same bytes without end. Whoever runs it finds the budget spent.
            const bool is_procedure = bottom(s)->kind == file_kind::proc_source;
            static_cast<void>(rip_spend(ctx, n * (is_procedure ? platform::work_budget::per_byte : 1)));
        };
        take();
        if (s.data.size() < s.wanted) {
            if (f->error)
                return end_damaged(s);
            const cont_frame* top = ctx->exec_top;
            switch (ps_file_fill(ctx, ps_as_file(s.file))) {
            case file_step::ready:
                take();
                break;
            case file_step::wait:
                return wait(top);
            case file_step::failed:
                return end_damaged(s);
            case file_step::end:
                if (!mend_row(s))
                    return rip_status::handled;
            }
        }
        complete = s.data.size() == s.wanted ? complete + 1 : 0;
        source = (source + 1) % sources.size();
    }
    return rip_status::ok;
}

// A program's procedure may end an image early on purpose. But if nothing follows in the program's file, or if the data
// of a filter end, the image has lost rows.
void image_job::report_lost_rows() const {
    const ps_value job = ps_current_file(ctx);
    if (ps_is_file(job) && ps_as_file(job)->body->at_end && ps_as_file(job)->body->avail == 0)
        rip_report_loss(ctx, {"The file ends within an image, which was drawn in part", nullptr});
    else if (is_of_program && std::ranges::any_of(sources, [](const image_source& s) {
                 const ps_file* file = ps_as_file(s.file);
                 const bool is_filtered = file->body->kind == file_kind::decoder;
                 return filter_is_cut_short(file) || (is_filtered && bottom(s)->kind != file_kind::proc_source);
             }))
        rip_report_loss(ctx, {"image is damaged and was drawn in part", "images are damaged and were drawn in part"});
}

// Filters read ahead, so those on one file cannot be read in turns. Jobs that have such filters send the whole mask
// first. Where a procedure gives the mask or the image, it may read such a filter.
bool image_job::mask_precedes_image() const {
    if (from_document || interleave != image_interleave::separate || !key_low.empty() || !has_image() || !has_mask())
        return false;
    const ps_file *mask_file = ps_as_file(sources[0].file), *image_file = ps_as_file(sources[1].file);
    const file_body *below_mask = bottom(sources[0]), *below_image = bottom(sources[1]);
    const bool image_is_filtered = image_file->body != below_image;
    if (mask_file->body->kind == file_kind::proc_source)
        return image_is_filtered && below_image->kind != file_kind::proc_source &&
               whole_mask_bytes() <= most_mask_bytes;
    return mask_file->body != image_file->body && mask_file->body != below_mask && ps_file_chain_delimited(mask_file) &&
           (below_mask == below_image || image_file->body->kind == file_kind::proc_source);
}

// The rows are then taken from memory. A filter is read past its end-of-data marker, and a procedure is not called more
// often than the mask needs.
rip_status image_job::read_whole_mask() {
    const size_t size = whole_mask_bytes();
    if (size > most_mask_bytes)
        return rip_status::limitcheck;
    image_source& s = sources[0];
    const bool from_procedure = ps_as_file(s.file)->body->kind == file_kind::proc_source;
    s.wanted = from_procedure ? size : size + 4096;
    for (bool ended = false; !ended;) {
        const rip_status status = read();
        if (status != rip_status::ok && status != rip_status::handled)
            return status;
        s.data.resize(std::min(s.data.size(), size));
        ended = from_procedure || status == rip_status::handled;
    }
    const ps_value file = ps_file_of_bytes(ctx, std::exchange(s.data, {}));
    if (!ps_is_file(file))
        return file.status();
    s.file = {ctx, file};
    return rip_status::ok;
}

// ----- samples

// Samples of one component: every `step`-th from first_sample on, into every out_step-th place.
void image_job::unpack(const uint8_t* data, size_t component, size_t step, size_t first_sample, size_t count,
                       uint8_t* out, size_t out_step) const {
    const image_component& c = components[component];
    const uint8_t* table = c.table.data();
    switch (image.bits) {
    case 1:
        if (step == 1 && out_step == 1) {
            const uint8_t off = table[0], on = table[1];
            size_t i = 0;
            for (; i < count && (first_sample + i) % 8; ++i)
                out[i] = table[image_sample(data, first_sample + i, 1)];
            for (const uint8_t* p = data + (first_sample + i) / 8; i + 8 <= count; i += 8, ++p)
                for (size_t bit = 0; bit < 8; ++bit)
                    out[i + bit] = *p & 0x80 >> bit ? on : off;
            for (; i < count; ++i)
                out[i] = table[image_sample(data, first_sample + i, 1)];
            return;
        }
        [[fallthrough]];
    case 2:
    case 4:
        for (size_t i = 0; i < count; ++i)
            out[i * out_step] = table[image_sample(data, first_sample + i * step, image.bits)];
        return;
    case 8:
        data += first_sample;
        for (size_t i = 0; i < count; ++i)
            out[i * out_step] = table[data[i * step]];
        return;
    default: {
        auto* wide = reinterpret_cast<uint16_t*>(out);
        const float most = image.bits == 12 ? 4095 : 65535;
        const bool index = colour.flags & cspace_indexed;
        for (size_t i = 0; i < count; ++i) {
            const uint32_t v = image_sample(data, first_sample + i * step, image.bits);
            if (c.plain && (image.bits == 16 || index)) {
                wide[i * out_step] = static_cast<uint16_t>(v);
                continue;
            }
            const float x = c.lo + (c.hi - c.lo) * static_cast<float>(v) / most;
            const float scaled = index ? x : x * 65535;
            wide[i * out_step] = static_cast<uint16_t>(std::clamp(scaled, 0.0F, 65535.0F) + 0.5F);
        }
    }
    }
}

void image_job::take_image_row(const uint8_t* data) {
    const size_t n = components.size(), sample_bytes = image.bits > 8 ? 2 : 1;
    const auto first = static_cast<size_t>(first_column), width = static_cast<size_t>(record.width0);
    const bool masked = interleave == image_interleave::samples, several = image.multiple_sources;
    if (image.bits == 8 && !masked && !several &&
        std::ranges::all_of(components, [](const image_component& c) { return c.plain; })) {
        record.row_data = data + first * n;
        return;
    }
    samples.resize(width * n * sample_bytes + 8);
    record.row_data = samples.data();
    if (several) {
        const size_t before = sources.size() - n; // the mask's source
        for (size_t c = 0; c < n; ++c)
            unpack(sources[before + c].data.data(), c, 1, first, width, samples.data() + c * sample_bytes, n);
        return;
    }
    const size_t step = n + masked;
    if (step == 1) {
        unpack(data, 0, 1, first, width, samples.data(), 1);
        return;
    }
    for (size_t c = 0; c < n; ++c)
        unpack(data, c, step, first * step + masked + c, width, samples.data() + c * sample_bytes, n);
}

void image_job::take_mask_row(const uint8_t* data) {
    data += mask_first_column / 8;
    record.mask_row_data = data;
    if (!mask_paints_zeros)
        return;
    const size_t bytes = (static_cast<size_t>(record.mask_width0) + 7) / 8;
    mask_bits.resize(bytes + 4);
    for (size_t i = 0; i < bytes; ++i)
        mask_bits[i] = static_cast<uint8_t>(~data[i]);
    record.mask_row_data = mask_bits.data();
}

// The first sample of each pixel is its mask.
void image_job::take_mask_samples(const uint8_t* data) {
    const size_t step = components.size() + 1;
    mask_bits.assign((static_cast<size_t>(record.mask_width0) + 7) / 8 + 4, 0);
    for (int32_t i = 0; i < record.mask_width0; ++i) {
        const bool zero = !image_sample(data, static_cast<size_t>(first_column + i) * step, image.bits);
        if (zero == mask_paints_zeros)
            mask_bits[static_cast<size_t>(i) / 8] |= static_cast<uint8_t>(0x80 >> i % 8);
    }
    record.mask_row_data = mask_bits.data();
}

// Pixels are left out when each of their samples lies in its component's range.
void image_job::make_key_mask(const uint8_t* data) {
    const size_t n = components.size(), before = sources.size() - n;
    mask_bits.assign((static_cast<size_t>(record.mask_width0) + 7) / 8 + 4, 0);
    for (int32_t i = 0; i < record.mask_width0; ++i) {
        const auto column = static_cast<size_t>(first_column + i);
        for (size_t c = 0; c < n; ++c) {
            const auto v = static_cast<int32_t>(image.multiple_sources
                                                    ? image_sample(sources[before + c].data.data(), column, image.bits)
                                                    : image_sample(data, column * n + c, image.bits));
            if (v < key_low[c] || v > key_high[c]) {
                mask_bits[static_cast<size_t>(i) / 8] |= static_cast<uint8_t>(0x80 >> i % 8);
                break;
            }
        }
    }
    record.mask_row_data = mask_bits.data();
}

// ----- delivery

// One row of the block: an image row, a mask row, or both.
rip_status image_job::deliver() {
    const int32_t i = delivered++;
    const bool with_image = i < block_images, with_mask = i < block_masks;
    const bool rows = interleave == image_interleave::rows;
    record.width = record.width0;
    record.height = record.height0;
    record.mask_width = record.mask_width0;
    record.mask_height = record.mask_height0;
    record.has_row = record.has_mask_row = false;
    const uint8_t* data = sources.back().data.data();
    if (rows)
        data += static_cast<size_t>(block_masks) * mask_row_bytes() + static_cast<size_t>(i) * image_row_bytes();
    if (with_image) {
        record.row = record.row_count = image_rows++ - first_row;
        record.has_row = record.row >= 0 && record.row < record.height0;
    }
    if (with_mask) {
        record.mask_row = record.mask_row_count = mask_rows++ - mask_first_row;
        record.has_mask_row = record.mask_row >= 0 && record.mask_row < record.mask_height0;
    }
    if (drops || (!record.has_row && !record.has_mask_row))
        return rip_status::ok;
    if (record.has_row)
        take_image_row(data);
    if (record.has_mask_row) {
        if (!key_low.empty())
            make_key_mask(data);
        else if (interleave == image_interleave::samples)
            take_mask_samples(data);
        else
            take_mask_row(sources[0].data.data() + (rows ? static_cast<size_t>(i) * mask_row_bytes() : 0));
    }
    return send_image_data(ctx, &record);
}

// ----- from the first row to the last

rip_status image_job::begin() {
    const rip_status status = send_image_begin(ctx, &record);
    begun = !failed(status) && status != rip_status::handled;
    drops = !begun;
    return status;
}

// True when a document's image has given all rows that are seen.
bool image_job::shows_no_more() const {
    return from_document &&
           (drops || (image_rows - first_row >= record.height0 && mask_rows - mask_first_row >= record.mask_height0));
}

// Says whether nobody else can read on from one of the image's filters.
static bool has_filters_alone(const image_source& s) {
    const ps_file* f = ps_as_file(s.file);
    while (f->refs == 1 && f->body->kind == file_kind::decoder && ps_is_file(f->body->underlying))
        f = ps_as_file(f->body->underlying);
    return f->body->kind != file_kind::decoder;
}

// Says whether text or run lengths go on behind the image, which is damaged or shows only the first rows of a larger
// one.
static bool leaves_data(rip_context* ctx, const image_source& s) {
    const ps_file* const last = filter_on_program(ctx, ps_as_file(s.file));
    return last && !last->body->at_end &&
           (last->body->name == "ASCII85Decode"_n || last->body->name == "RunLengthDecode"_n);
}

static bool is_interrupted(rip_status status) {
    return status == rip_status::again || status == rip_status::input_wait;
}

// Reads a filter to its end, so that what follows its data can be read.
ps_task image_job::drain(const image_source& s) {
    // A procedure may give the same text each time, and so never the end of its data. But one that reads the job's file
    // has to take all of a picture of which the image shows only the first rows.
    constexpr int64_t most_from_procedure = 1 << 26;
    ps_file* file = ps_as_file(s.file);
    int64_t drained = 0;
    bool is_damaged = false;
    while (file->refs == 1 && file->body->kind == file_kind::decoder && ps_file_chain_delimited(file) &&
           (drained <= most_from_procedure || bottom(s)->kind != file_kind::proc_source)) {
        const int64_t rest = std::max<int64_t>(file->body->avail, 0);
        file->body->take(rest);
        drained += rest;
        const cont_frame* top = ctx->exec_top;
        const file_step filled = ps_file_fill(ctx, file);
        if (filled == file_step::wait) {
            co_await ps_step(wait(top));
        } else if (filled != file_step::ready) {
            is_damaged = filled == file_step::failed;
            break;
        }
    }
    if (is_damaged) // The rows that were shown may be wrong already.
        rip_report_loss(ctx, loss_of_data);
    else if (!has_filters_alone(s) || !(lacks_rows || leaves_data(ctx, s)))
        co_return; // In other cases the text that they decode may go on.
    for (rip_status status = end_damaged(s); is_interrupted(status); status = end_damaged(s))
        co_await ps_step(status);
    if (!lacks_rows)
        filter_report_lost_end(ctx, file);
}

ps_task image_job::run() {
    if (has_image())
        co_await ps_step(image_colour_install(ctx, colour));
    const bool mask_comes_first = mask_precedes_image();
    drops = record.skip_data || (record.height0 == 0 && record.mask_height0 == 0);
    if (!drops)
        co_await ps_step(begin());
    if (mask_comes_first)
        while (is_interrupted(co_await ps_step(read_whole_mask())))
            ;
    for (;;) {
        drops |= std::exchange(record.skip_data, false);
        if (!plan_rows() || shows_no_more())
            break;
        rip_status got = rip_status::again;
        while (is_interrupted(got))
            got = co_await ps_step(read());
        lacks_rows = got == rip_status::handled;
        if (lacks_rows && !from_document)
            report_lost_rows();
        if (got != rip_status::ok)
            break;
        while (delivered < std::max(block_images, block_masks))
            co_await ps_step(deliver());
    }
    if (std::exchange(begun, false))
        co_await ps_step(send_image_end(ctx));
    if (!from_document)
        for (const image_source& s : sources)
            co_await drain(s);
}

} // namespace rip
