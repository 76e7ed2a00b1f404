/*
 * Turns the rows of an image into the bytes of its data in the output. xlat_choose_filter settles
 * the compression from the format, the wish and the language level, and xlat_samples is then built
 * with that filter. Each row is packed to the output's depth if need be, laid out with its mask or
 * as a difference from the row before, and sent through the encoder into `data`. Rows must come
 * from first to last, and finish() has to follow the last one to close the encoder.
 */
#include "rip/translator/samples.h"

#include "rip/fonts/entries.h"
#include "rip/kernel/names.h"
#include "rip/translator/job.h"

#include <algorithm>

namespace rip {
namespace {

// The start-up files may have other factors.
float jpeg_factor(rip_context* ctx, int32_t step) {
    // `step` is an index from 0 to 4 into this table. A lower factor keeps more detail and makes
    // more data.
    static constexpr std::pair<const char*, float> steps[] = {{"QfactorMin", 2.4F},
                                                              {"QfactorLow", 1.3F},
                                                              {"QfactorNormal", 0.76F},
                                                              {"QfactorHigh", 0.4F},
                                                              {"QfactorMax", 0.15F}};
    const auto [name, usual] = steps[step];
    const ps_value settings = ps_name_find(ctx, "xlatstuff"), key = ps_name_find(ctx, name);
    if (!settings.is_name() || !key.is_name())
        return usual;
    return std::clamp(font_real_entry(font_dict_entry(ctx->systemdict, settings), key, usual), 0.0F, 1e6F);
}

xlat_filter jpeg_filter(rip_context* ctx, const xlat_sample_format& format, int32_t step) {
    constexpr int32_t first_full_step = 3; // Below it the colours have half the resolution.
    xlat_text entries;
    entries << "/Columns " << format.width << "/Rows " << format.height << "/Colors " << format.components
            << "/ColorTransform " << (format.components >= 3 ? 1 : 0) << "/QFactor "
            << xlat_number{jpeg_factor(ctx, step)};
    // The first component, and the fourth if there is one, keep twice the samples of the other two
    // in both directions. From step 3 on the entries are left out and all components have the same
    // resolution.
    if (format.components >= 3 && step < first_full_step)
        for (const char* key : {"/HSamples", "/VSamples"})
            entries << key << (format.components == 3 ? "[2 1 1]" : "[2 1 1 2]");
    return {"DCT", std::string(entries.view()), {}};
}

} // namespace

// The tests run from the most special filter to the most general. A wish that doesn't suit the
// data falls through to LZW or Flate at the end, as `dct` does when nothing may be lost.
xlat_filter xlat_choose_filter(xlat_job& job, const xlat_sample_format& format, xlat_compression wanted,
                               const xlat_image_options& options, bool may_lose) {
    using enum xlat_compression;
    constexpr int64_t worth_compressing = 128, worth_jpeg = 32768, widest_jpeg = 65500;
    const bool plain = format.layout == xlat_row_layout::plain;
    // Level 1 has no filters for compression. The format's height must be set by now, since
    // bytes() depends on it.
    if (job.options.level == 1 || format.bytes() <= worth_compressing)
        return {};

    if (wanted == dct && may_lose && plain && format.bits == 8 && format.components <= 4 &&
        std::max(format.width, format.height) <= widest_jpeg) {
        if (format.bytes() > worth_jpeg)
            return jpeg_filter(job.ctx, format, options.jpeg_step);
        // A small picture, such as 100 by 100 pixels in RGB with 30000 bytes, goes on as if no
        // compression were wanted. It may still get run lengths below.
        wanted = none;
    }
    if (wanted == ccitt && plain && format.bits == 1 && format.components == 1) {
        const std::string entries = "/K -1/Columns " + std::to_string(format.width) + "/BlackIs1 true";
        return {"CCITTFax", entries + "/EndOfBlock true", entries};
    }
    if (wanted == run_length || (wanted == none && plain && format.components > 1 && job.options.run_length_fallback))
        return {"RunLength", "/RecordSize 0", {}};
    if (wanted == none && plain)
        return {};

    // Plain data with no wish have left by now, so `none` here means rows with a mask or
    // differences, and these get LZW. Flate needs level 3.
    xlat_filter filter{wanted == lzw || wanted == none || job.options.level < 3 ? "LZW" : "Flate", {}, {}};
    const bool repeats = format.rendered && job.options.level == 3;
    // The entries name no bits per component, and the default is 8, so other depths get no
    // predictor. Both dictionaries must be alike, or the reader would undo another prediction than
    // was made.
    if ((options.predictor || repeats) && plain && format.bits == 8)
        filter.encode = filter.decode = (repeats ? "/Predictor 14/Columns " : "/Predictor 2/Columns ") +
                                        std::to_string(format.width) + "/Colors " + std::to_string(format.components);
    return filter;
}

xlat_samples::xlat_samples(xlat_job& job, const xlat_sample_format& written, xlat_filter compression)
    : format(written), filter(std::move(compression)), data(job.spool), encoder(job.ctx, data) {
    // The name is read from the member, because `compression` has been moved from.
    if (!filter.name.empty())
        data.fail(encoder.open(filter.name, filter.encode));
}

// The high byte comes first: 300 and 5 become 01 2C 00 05. Each value must be below 65536.
void xlat_samples::write_pair(size_t first, size_t second) {
    const char bytes[] = {static_cast<char>(first >> 8), static_cast<char>(first), static_cast<char>(second >> 8),
                          static_cast<char>(second)};
    write({bytes, sizeof bytes});
}

void xlat_samples::write_delta(std::string_view row) {
    previous.resize(row.size()); // The reader's row begins as zeros too.
    size_t first = 0, end = row.size();
    // After "aaxbcc" the row "aabbcc" gives offset 2, length 1 and "b". An equal row gives two
    // zeros and no bytes.
    while (end > 0 && row[end - 1] == previous[end - 1])
        --end;
    while (first < end && row[first] == previous[first])
        ++first;
    write_pair(first, end - first);
    write(row.substr(first, end - first));
    previous = row;
}

void xlat_samples::write_runs(std::string_view row, const uint8_t* mask) {
    // Pixels are counted in whole bytes for each sample, so this layout needs 8 bits. With three
    // components, a run of pixels 2 to 4 writes 2, 3 and the bytes 6 to 14.
    const auto size = static_cast<size_t>(format.components);
    xlat_for_each_run(mask, static_cast<size_t>(format.width), [&](size_t start, size_t end) {
        write_pair(start, end - start);
        write(row.substr(start * size, (end - start) * size));
    });
    // No run has the length 0, so the reader can tell this pair from a run.
    write_pair(0, 0);
}

void xlat_samples::add_packed_row(std::string_view row, const uint8_t* mask) {
    const auto width = static_cast<size_t>(format.width);
    ++rows;
    switch (format.layout) {
    case xlat_row_layout::plain:
        break;
    case xlat_row_layout::delta:
        return write_delta(row);
    case xlat_row_layout::runs:
        return write_runs(row, mask);
    case xlat_row_layout::mask_bits:
        write(as_text({mask, (width + 7) / 8}));
        break;
    case xlat_row_layout::mask_bytes:
        // `previous` is free to hold the mask's bytes, since only the delta layout needs the row
        // before.
        previous.assign(width, '\0');
        xlat_for_each_run(mask, width,
                          [this](size_t start, size_t end) { std::fill(&previous[start], &previous[end], '\xFF'); });
        write(previous);
        break;
    }
    write(row);
}

void xlat_samples::add_row(const uint8_t* row, const uint8_t* mask) {
    if (format.bits == 8)
        return add_packed_row(as_text({row, format.row_bytes()}), mask);
    const auto bits = static_cast<size_t>(format.bits), count = static_cast<size_t>(format.width * format.components);
    packed.assign(format.row_bytes(), '\0');
    // The first sample takes the highest bits: at 4 bits, 0xA and 0x5 make 0xA5. Samples aren't
    // masked, so each must fit its bits or it would spill into its neighbour.
    for (size_t i = 0, bit = 0; i < count; ++i, bit += bits)
        packed[bit / 8] = static_cast<char>(packed[bit / 8] | row[i] << (8 - bits - bit % 8));
    add_packed_row(packed, mask);
}

rip_status xlat_samples::finish() {
    format.height = rows;
    return encoder.close();
}

} // namespace rip
