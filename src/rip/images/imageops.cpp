// image, imagemask and colorimage, and the images of PDF: from operands and dictionaries to an image_job.
#include "rip/colour/cie.h"
#include "rip/colour/colour.h"
#include "rip/fonts/font.h"
#include "rip/graphics/gstate.h"
#include "rip/graphics/operators.h"
#include "rip/images/imagejob.h"
#include "rip/images/images.h"
#include "rip/kernel/file.h"
#include "rip/kernel/numbers.h"
#include "rip/kernel/objects.h"
#include "rip/kernel/sources.h"
#include "rip/kernel/vm.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace rip {

namespace {

bool absent(ps_value v) { return v == ps_no_value || v.is_null(); }
bool is_empty(const image_params& p) { return p.width == 0 || p.height == 0; }

// The encoding filter for the first compression that the file's data has gone through, or 0.
ps_value encoder_of(ps_value file) {
    // The chain is walked from the file that the job reads down towards its source, so the match
    // nearest to the image wins. For an ASCII85Decode filter below a FlateDecode filter the answer
    // is FlateEncode at the first step. Filters that are not in the table are passed over.
    static constexpr std::pair<ps_value, ps_value> compressions[] = {
        {"CCITTFaxDecode"_n, "CCITTFaxEncode"_n},   {"DCTDecode"_n, "DCTEncode"_n},
        {"FlateDecode"_n, "FlateEncode"_n},         {"LZWDecode"_n, "LZWEncode"_n},
        {"RunLengthDecode"_n, "RunLengthEncode"_n},
    };
    for (; ps_is_file(file); file = ps_as_file(file)->body->underlying)
        for (const auto& [decoder, encoder] : compressions)
            if (ps_as_file(file)->body->name == decoder)
                return encoder;
    return rip_status::ok;
}

// Turns one call of an image operator, or one PDF image, into an image_job. run() calls the
// private steps in a fixed order, because they pass results on through the members: the colour
// space gives ncomps, which the dictionary, the sizes, the components and the key depend on. The
// raw values of Decode, the key and the sources wait here until the step that converts them. If a
// step fails, the job is destroyed together with the reader. Otherwise it is handed to the task
// that reads the rows.
class image_reader {
public:
    image_reader(rip_context* context, image_operator which, ps_value dictionary, bool soft_mask, bool composited,
                 image_data_use data_use)
        : ctx(context), pdf(dictionary), soft_mask_handled(soft_mask), stencil(which == image_operator::imagemask),
          called(which), use(data_use), job(std::make_unique<image_job>(context)) {
        job->record.composited = composited;
    }

    rip_status run(colour_record* given);

private:
    rip_status read_operands();
    rip_status read_dictionary(const ps_dict* dict);
    rip_status read_size(const ps_dict* dict, image_params& params) const;
    rip_status read_masked(const ps_dict* dict);
    rip_status read_key(ps_value key);
    rip_status choose_colour(const colour_record* given);
    rip_status check_sizes() const;
    rip_status make_components();
    rip_status make_key();
    rip_status place();
    void trim();
    rip_status open_sources();
    void fill_record(const ps_dict* dict);

    rip_context* ctx;
    ps_value pdf; // the PDF reader's dictionary, or 0
    bool soft_mask_handled, stencil;
    image_operator called;
    image_data_use use;
    std::unique_ptr<image_job> job;
    // How many operands run() pops once nothing can fail any more. It stays 0 for the PDF reader,
    // which puts nothing on the stack.
    int operands = 0;
    bool nothing = false;           // to draw
    ps_value space{rip_status::ok}; // of operand forms
    size_t ncomps = 0;
    ps_value decode = ps_no_value, mask_decode = ps_no_value;
    // These are borrowed from the operands or the dictionary until open_sources takes references.
    // With separate sources the mask's comes first, as image_job expects.
    std::vector<ps_value> sources;
    // One number or a low and high pair for each component, still unordered and unclipped.
    // make_key sorts that out.
    std::vector<int32_t> key;
};

// ----- operands

rip_status image_reader::read_operands() {
    const int have = ps_operand_count(ctx);
    // Counts down from the top of the stack, so at(0) is the last operand.
    const auto at = [this](int from_top) { return ctx->op[-from_top]; };
    int count = 1, below = 0;
    image_params& params = stencil ? job->mask : job->image;
    if (called == image_operator::colorimage) {
        if (have < 2)
            return rip_status::stackunderflow;
        if (!at(0).is_int() || !at(1).is_bool())
            return rip_status::typecheck;
        const int64_t n = at(0).integer();
        if (n != 1 && n != 3 && n != 4)
            return rip_status::rangecheck;
        ncomps = static_cast<size_t>(n);
        // One component needs only one source, so the flag is dropped for n = 1 and the rest of
        // the code sees an ordinary image.
        params.multiple_sources = at(1).is_true() && n > 1;
        count = params.multiple_sources ? static_cast<int>(n) : 1;
        below = 2;
    }
    // The four are width, height, bits or polarity, and matrix. For `true 3 colorimage` this gives
    // 2 + 3 + 4 = 9 operands: the flag and the count are at(0) and at(1), the sources at(4) down
    // to at(2), and the width lies at at(8).
    operands = below + count + 4;
    if (have < operands)
        return rip_status::stackunderflow;
    for (int i = count; i > 0; --i)
        sources.push_back(at(below + i - 1));
    const ps_value *first = ctx->op - operands + 1, bits = first[2];
    if (!first[0].is_int() || !first[1].is_int() || !(stencil ? bits.is_bool() : bits.is_int()))
        return rip_status::typecheck;
    if (!ps_get_int(first[0], &params.width) || !ps_get_int(first[1], &params.height) ||
        !ps_get_float_array(first[3], &params.image_matrix.a, 6))
        return rip_status::typecheck;
    params.bits = 1;
    // A polarity of false paints the zeros. The job then inverts the mask rows, so that a set bit
    // marks a painted pixel for the device.
    if (stencil)
        job->mask_paints_zeros = !bits.is_true();
    else if (!ps_get_int(bits, &params.bits))
        return rip_status::typecheck;
    // Indexed by the number of components, which was checked to be 1, 3 or 4, so the empty places
    // are not reached. A stencil leaves `space` at 0.
    static constexpr ps_value spaces[] = {{}, "DeviceGray"_n, {}, "DeviceRGB"_n, "DeviceCMYK"_n};
    if (!stencil)
        space = spaces[called == image_operator::colorimage ? ncomps : 1];
    return rip_status::ok;
}

// ----- dictionaries

rip_status image_reader::read_size(const ps_dict* dict, image_params& params) const {
    // A missing or null flag counts as false; a value of another type fails the whole dictionary.
    const auto flag = [dict](ps_value name, bool& value) {
        const ps_value v = ps_dict_get(dict, name);
        value = v.is_true();
        return absent(v) || v.is_bool();
    };
    const ps_value bits = ps_dict_get(dict, "BitsPerComponent"_n);
    // This value remains when a PDF image has no BitsPerComponent. PostScript must give the entry.
    params.bits = 1;
    if (!ps_get_int(ps_dict_get(dict, "Width"_n), &params.width) ||
        !ps_get_int(ps_dict_get(dict, "Height"_n), &params.height) ||
        (!(pdf && absent(bits)) && !ps_get_int(bits, &params.bits)) ||
        (!pdf && !ps_get_float_array(ps_dict_get(dict, "ImageMatrix"_n), &params.image_matrix.a, 6)) ||
        !flag("MultipleDataSources"_n, params.multiple_sources) || !flag("Interpolate"_n, params.interpolate))
        return rip_status::typecheck;
    if (pdf) { // all images fill the unit square
        const auto width = static_cast<float>(params.width), height = static_cast<float>(params.height);
        // Maps the unit square to samples with the first row at the top. For 200 by 100 samples
        // the point (0, 1) becomes (0, -100 + 100) = (0, 0), the first sample, and (1, 0) becomes
        // (200, 100), the far corner.
        params.image_matrix = {width, 0, 0, -height, 0, height};
        // Some writers give their stencils the eight bits of other images.
        if (ctx->params.repair_broken_pdf && ps_dict_get(dict, "ImageMask"_n).is_true())
            params.bits = 1;
    }
    return rip_status::ok;
}

rip_status image_reader::read_dictionary(const ps_dict* dict) {
    if (!dict->readable())
        return rip_status::invalidaccess;
    const auto get = [dict](ps_value name) { return ps_dict_get(dict, name); };
    // PDF has no ImageType, so the type is derived from Mask: a stream or dictionary gives 3, an
    // array 4. With three components, arrays of 3 or of 6 and more numbers are keys, while 4 or 5
    // numbers leave a plain image of type 1. A soft mask that the caller handles takes precedence
    // over Mask.
    int32_t type = 1;
    if (pdf) {
        const ps_value mask = get("Mask"_n);
        const bool soft = soft_mask_handled && (!absent(get("SMask"_n)) || !absent(get("SMaskInData"_n)));
        if (!stencil && !absent(mask) && !soft) {
            if (!mask.is_object())
                return rip_status::typecheck;
            type = 3;
            if (ps_is_array(mask)) {
                const size_t length = mask.as<ps_array>()->length;
                type = length == ncomps || length >= 2 * ncomps ? 4 : 1; // Too few keys tell nothing.
            }
        }
    } else if (const ps_value v = get("ImageType"_n); !v.is_int() || !ps_get_int(v, &type)) {
        return rip_status::typecheck;
    }
    if (type == 2)
        return rip_status::limitcheck;
    if (type == 3 && !stencil)
        return read_masked(dict);
    // An unknown type is an error for imagemask, but an image of such a type is skipped without
    // one: `nothing` makes run() pop the operand and return. Types 3 and 4 are refused for a
    // stencil, which cannot have a mask itself.
    if (type != 1 && (type != 4 || stencil)) {
        nothing = !stencil;
        return stencil ? rip_status::typecheck : rip_status::ok;
    }

    image_params& params = stencil ? job->mask : job->image;
    if (rip_status status = read_size(dict, params); failed(status))
        return status;
    decode = get("Decode"_n);
    const ps_value source = get("DataSource"_n);
    if (absent(source) || (!pdf && absent(decode)))
        return rip_status::typecheck;
    // An image with several sources needs an array with one for each component. A stencil may wrap
    // its only source in an array of length 1. A procedure is an array too, so it has to be told
    // apart here, or its body would be taken for a list of sources.
    if (params.multiple_sources && (!stencil || (ps_is_array(source) && !ps_is_procedure(source)))) {
        if (!ps_is_array(source) || source.as<ps_array>()->length != (stencil ? 1 : ncomps))
            return rip_status::typecheck;
        sources.assign(source.as<ps_array>()->begin(), source.as<ps_array>()->end());
    } else {
        sources.push_back(source);
    }
    if (type == 4)
        return read_key(get(pdf ? "Mask"_n : "MaskColor"_n));
    if (stencil) { // The first two numbers tell which bits paint.
        float ends[2] = {0, 1};
        if (!absent(decode)) {
            if (!ps_is_array(decode))
                return rip_status::typecheck;
            const auto* given = decode.as<ps_array>();
            for (uint32_t i = 0; i < std::min(given->length, 2U); ++i)
                if (!ps_get_float(given->items[i], &ends[i]))
                    return rip_status::typecheck;
        }
        // Numbers outside 0 to 1 are accepted as long as the direction is clear: [0 1] paints
        // zeros, [1 0] paints ones, and [-1 2] counts as [0 1]. A pair such as [0 0] names no
        // direction and is refused.
        job->mask_paints_zeros = ends[0] <= 0 && ends[1] >= 1;
        if (!job->mask_paints_zeros && !(ends[0] >= 1 && ends[1] <= 0))
            return rip_status::typecheck;
    }
    return rip_status::ok;
}

// An image with a mask of its own.
rip_status image_reader::read_masked(const ps_dict* dict) {
    const ps_dict *mask_dict, *data_dict = dict;
    // A PDF mask has data of its own, which is what type 3 means. Type 1 mixes the mask into the
    // samples, and type 2 alternates rows in one source.
    int32_t interleave = 3;
    if (pdf) {
        const ps_value mask = ps_dict_get(dict, "Mask"_n);
        if (mask.is_object(type_pdf_stream))
            mask_dict = mask.as<pdf_stream>()->dictionary;
        else if (ps_is_dict(mask))
            mask_dict = mask.as<ps_dict>();
        else
            return rip_status::typecheck;
    } else {
        const ps_value mask = ps_dict_get(dict, "MaskDict"_n), data = ps_dict_get(dict, "DataDict"_n);
        if (!ps_get_int(ps_dict_get(dict, "InterleaveType"_n), &interleave) || !ps_is_dict(mask) || !ps_is_dict(data))
            return rip_status::typecheck;
        if (interleave < 1 || interleave > 3)
            return rip_status::rangecheck;
        mask_dict = mask.as<ps_dict>();
        data_dict = data.as<ps_dict>();
        for (const ps_dict* part : {mask_dict, data_dict})
            if (!(ps_dict_get(part, "ImageType"_n) == ps_value::of_int(1)))
                return rip_status::typecheck;
    }
    image_params &image = job->image, &mask = job->mask;
    if (rip_status status = read_size(data_dict, image); failed(status))
        return status;
    if (rip_status status = read_size(mask_dict, mask); failed(status))
        return status;

    // The job divides the two heights by each other when it plans alternating rows, so one part
    // must not be empty alone. If both are empty, run() leaves quietly later on.
    if (is_empty(image) != is_empty(mask))
        return rip_status::rangecheck;
    if (mask.multiple_sources || (image.multiple_sources && interleave != 3))
        return rip_status::typecheck;
    // Here the mask is one more sample in front of each pixel, so it must have the depth and size
    // of the image.
    if (interleave == 1) {
        if (mask.bits != image.bits || mask.width != image.width || mask.height != image.height)
            return rip_status::typecheck;
        job->interleave = image_interleave::samples;
    } else if (mask.bits != 1) {
        return rip_status::typecheck;
    }
    if (interleave == 2) {
        // A block has to hold whole rows of both parts. With 200 image rows and 600 mask rows, 600
        // % 200 is 0, and each block has one image row and three mask rows. With 400 mask rows and
        // 600 image rows the remainder is 200, and the image is refused. The test of `less` keeps
        // the remainder from dividing by 0.
        const auto [less, more] = std::minmax(mask.height, image.height);
        if (less > 0 && more % less)
            return rip_status::typecheck;
        job->interleave = image_interleave::rows;
    }

    decode = ps_dict_get(data_dict, "Decode"_n);
    mask_decode = ps_dict_get(mask_dict, "Decode"_n);
    const ps_value data = ps_dict_get(data_dict, "DataSource"_n), mask_data = ps_dict_get(mask_dict, "DataSource"_n);
    float ends[2] = {0, 1};
    if (absent(data) || (interleave == 3 && absent(mask_data)) || (!pdf && absent(decode)) ||
        (!(pdf && absent(mask_decode)) && !ps_get_float_array(mask_decode, ends, 2)) || ends[0] == ends[1])
        return rip_status::typecheck;
    // [0 1] paints where the mask has zeros, [1 0] where it has ones. Equal ends were refused
    // above, since they would not tell the two values apart.
    job->mask_paints_zeros = ends[0] < ends[1];
    // The mask's source has to go in before the image's: image_job takes sources[0] as the mask's
    // and counts the components from the end. With the other two types one source carries both,
    // and the mask needs no DataSource.
    if (interleave == 3)
        sources.push_back(mask_data);
    if (!image.multiple_sources) {
        sources.push_back(data);
        return rip_status::ok;
    }
    if (!ps_is_array(data) || data.as<ps_array>()->length != ncomps)
        return rip_status::typecheck;
    sources.insert(sources.end(), data.as<ps_array>()->begin(), data.as<ps_array>()->end());
    return rip_status::ok;
}

rip_status image_reader::read_key(ps_value values) {
    if (!ps_is_array(values))
        return rip_status::typecheck;
    const auto* array = values.as<ps_array>();
    // Surplus numbers in a PDF key are cut off, whereas PostScript has to give exactly one or two
    // for each component.
    const size_t length = pdf ? std::min<size_t>(array->length, 2 * ncomps) : array->length;
    if (length != ncomps && length != 2 * ncomps)
        return rip_status::rangecheck;
    // JPEG 2000 samples are delivered with 8 or 16 bits, whatever they have in the data that the key is for.
    int32_t data_bits = 0;
    const bool rescaled = ps_get_int(ps_dict_get(ps_dict_get(pdf, "JPXVals"_n), "BitsPerSample"_n), &data_bits) &&
                          data_bits != job->image.bits;
    for (size_t i = 0; i < length; ++i) {
        int32_t number;
        if (!ps_get_int(array->items[i], &number) || !(pdf || array->items[i].is_int()))
            return rip_status::rangecheck;
        if (rescaled) {
            // Maps the full range of the data to the full range of the samples, rounded to the
            // nearest. From 4 to 8 bits the key 7 becomes (7 * 255 + 7) / 15 = 119. The product is
            // formed in 64 bits, and the clamp makes it fit the key again.
            const int64_t from = (int64_t{1} << data_bits) - 1, to = (int64_t{1} << job->image.bits) - 1;
            number = static_cast<int32_t>(std::clamp<int64_t>((number * to + from / 2) / from, INT32_MIN, INT32_MAX));
        }
        key.push_back(number);
    }
    return rip_status::ok;
}

// Colours that no sample has leave nothing out.
rip_status image_reader::make_key() {
    if (key.empty())
        return rip_status::ok;
    // The first value that no sample can have. check_sizes has already limited the bits to at most
    // 16, so the shift is sound.
    const int32_t end = 1 << job->image.bits;
    const bool pairs = key.size() == 2 * ncomps;
    std::vector<int32_t> low, high;
    for (size_t c = 0; c < ncomps; ++c) {
        const auto [a, b] = std::minmax(key[pairs ? 2 * c : c], key[pairs ? 2 * c + 1 : c]);
        // A pixel is left out only if all its components match. One range without any possible
        // sample therefore switches off the whole key: at 4 bits a key of 20 lies beyond 15, and
        // the image is drawn without a mask. Nothing has been stored in the job yet at this point.
        if (b < 0 || a >= end)
            return rip_status::ok;
        low.push_back(std::max(a, 0));
        high.push_back(std::min(b, end - 1));
    }
    // The devices see the key as they see the samples.
    const bool indexed = job->colour.flags & cspace_indexed;
    // Brings a key to the depth at which samples are delivered: below 8 bits to 0..255, 12 bits to
    // 0..65535. At 4 bits 7 becomes (7 * 255 + 7) / 15 = 119. Indices, 8 and 16 bits keep their
    // values.
    const auto scaled = [&](int32_t v) {
        const int32_t bits = job->image.bits, full = bits < 8 ? 255 : 65535;
        const int32_t most = end - 1;
        return static_cast<uint32_t>(indexed || bits == 8 || bits == 16 ? v : (v * full + most / 2) / most);
    };
    for (size_t c = 0; c < ncomps; ++c)
        job->scaled_key.push_back(scaled(low[c]));
    // One vector holds the lows first and then the widths of the ranges, and fill_record points
    // into both halves. The widths are taken after scaling, so that low plus width gives the
    // scaled high exactly.
    for (size_t c = 0; c < ncomps; ++c)
        job->scaled_key.push_back(scaled(high[c]) - scaled(low[c]));
    // The job compares the samples as they come from the source, so it gets the key unscaled. A
    // key_low that is not empty is also what tells the job that the mask is made from the image.
    job->key_low = std::move(low);
    job->key_high = std::move(high);
    // The mask is made from the image's own rows. With the same size, both advance together in the
    // job, are trimmed alike, and count as a masked image in fill_record.
    job->mask = job->image;
    job->mask.interpolate = false;
    return rip_status::ok;
}

// ----- colours

rip_status image_reader::choose_colour(const colour_record* given) {
    colour_record& c = job->colour;
    const colour_record& source = given ? *given : ctx->gs->colour;
    // A pattern has no components that samples could give. The operand forms bring their own
    // space, so they may be used while a pattern is current.
    if (!space && source.is_pattern())
        return rip_status::undefined;
    if (rip_status status = colour_copy(ctx, c, false, source); failed(status))
        return status;
    if (space) { // the operand forms have a device space
        // The copy has to be released before the record is cleared, or what it holds would be
        // lost.
        colour_release(ctx, c);
        c = {};
        c.space = space;
        c.flags = static_cast<uint32_t>(cspace_classify(ctx, space));
        c.colorant = ps_null;
        c.icc_index = -1;
    }
    ncomps = static_cast<size_t>(colour_ncomps(c));
    return c.flags & cspace_devicen && c.dn_count == 0 ? rip_status::rangecheck : rip_status::ok;
}

// What the samples mean: nothing below the pump needs Decode arrays, but for CIE-based spaces with ranges of their own.
rip_status image_reader::make_components() {
    const image_params& image = job->image;
    const uint32_t flags = job->colour.flags;
    const bool indexed = flags & cspace_indexed;
    // The greatest sample value, such as 15 for 4 bits. Decode maps 0 to its first number and this
    // value to its second.
    const auto most = static_cast<float>((1 << image.bits) - 1);
    std::vector<float> ends;
    if (!absent(decode)) {
        const size_t length = ps_is_array(decode) ? decode.as<ps_array>()->length : 0;
        if (length < 2 * ncomps || (!pdf && length != 2 * ncomps)) // Documents often have more numbers.
            return rip_status::rangecheck;
        ends.resize(decode.as<ps_array>()->length);
        if (!ps_get_float_array(decode, ends.data(), static_cast<int>(ends.size())))
            return rip_status::typecheck;
    }

    // Here the device applies the ranges instead of the tables. For each component job->decode
    // gets the start and the width, so a range of -128 to 127 is stored as -128 and 255. A Decode
    // array in the dictionary replaces the ranges of the space. `ends` is then cleared, so that
    // the samples are only scaled and Decode is not applied twice.
    if (flags & cspace_cie && !indexed && !(flags & (cspace_separation | cspace_devicen))) {
        float ranges[8];
        colour_component_ranges(ctx, job->colour, ranges);
        const bool usual =
            std::equal(ranges, ranges + 2 * ncomps, std::begin({0.F, 1.F, 0.F, 1.F, 0.F, 1.F, 0.F, 1.F}));
        if (!usual) {
            for (size_t c = 0; c < ncomps; ++c) {
                const float* pair = ends.empty() ? ranges + 2 * c : ends.data() + 2 * c;
                job->decode.push_back(pair[0]);
                job->decode.push_back(pair[1] - pair[0]);
            }
            ends.clear();
        }
    }
    for (size_t c = 0; c < ncomps; ++c) {
        image_component part;
        part.hi = indexed ? most : 1;
        if (!ends.empty()) {
            // This compares with the default range, so it has to come before lo and hi are
            // replaced. Plain samples of 8 bits can go to the device without a copy.
            part.plain = ends[2 * c] == part.lo && ends[2 * c + 1] == part.hi;
            part.lo = ends[2 * c];
            part.hi = ends[2 * c + 1];
        }
        if (image.bits <= 8)
            for (int32_t v = 0; v < 1 << image.bits; ++v) {
                const float x = part.lo + (part.hi - part.lo) * static_cast<float>(v) / most;
                // At 4 bits the sample 5 becomes 5 / 15 * 255 = 85 as a colour but stays 5 as an
                // index. Decode [1 0] on one bit gives the table 255, 0. Results outside the range
                // are clamped before rounding. Deeper samples get no table, and unpack uses lo and
                // hi.
                part.table.push_back(static_cast<uint8_t>(std::clamp(indexed ? x : x * 255, 0.0F, 255.0F) + 0.5F));
            }
        job->components.push_back(std::move(part));
    }
    return rip_status::ok;
}

// ----- geometry

rip_status image_reader::check_sizes() const {
    // A string as the source begins anew when it ends, so nothing else would end an image that claims to be boundless.
    constexpr int64_t most_repeated_pixels = int64_t{1} << 28;
    // Only if every source is a string can the data go on for ever; a file or a procedure among
    // them can end the image.
    const bool repeats = !pdf && std::ranges::all_of(sources, [](ps_value v) { return ps_is_string(v); });
    for (const image_params* p : {&job->image, &job->mask}) {
        if (p->width < 0 || p->height < 0)
            return rip_status::rangecheck;
        if (p->width == 0 || p->height == 0)
            continue;
        // 16384 by 16384 pixels are exactly 2^28 and still pass. The product is formed in 64 bits,
        // since it can exceed 32.
        if (repeats && int64_t{p->width} * p->height > most_repeated_pixels)
            return rip_status::limitcheck;
        const rip_matrix& m = p->image_matrix;
        // place() needs the inverse of this matrix. Empty parts were skipped before, as an image
        // or mask that is not there has no matrix to test.
        if (m.a * m.d - m.b * m.c == 0)
            return rip_status::undefinedresult;
    }
    const int32_t bits = job->image.bits;
    if (stencil)
        return job->mask.bits == 1 ? rip_status::ok : rip_status::typecheck;
    constexpr int32_t widths[] = {1, 2, 4, 8, 12, 16};
    if (std::ranges::find(widths, bits) == std::end(widths))
        return rip_status::rangecheck;
    // A row is held in memory.
    constexpr size_t most_row_samples = size_t{1} << 27;
    // With four components this allows 33554432 pixels in a row. The width was checked not to be
    // negative, so the cast keeps its value.
    return static_cast<size_t>(job->image.width) * ncomps > most_row_samples ? rip_status::limitcheck : rip_status::ok;
}

static bool is_beyond_numbers(const rip_matrix& m, int32_t width, int32_t height) {
    float x0 = 0, y0 = 0, x1 = static_cast<float>(width), y1 = static_cast<float>(height);
    return !mtx_transform_rect(m, x0, y0, x1, y1);
}

// Finds the matrix from samples to device space and the sizes that the device is told. It runs
// after make_key, which may have given the job a mask whose size has to be copied here.
rip_status image_reader::place() {
    const image_params& params = stencil ? job->mask : job->image;
    image_record& r = job->record;
    mtx_concat_inverse_left(r.matrix, params.image_matrix, ctx->gs->ctm);
    image_place(ctx, r, params.width, params.height);
    // A missing outline has two possible causes. If the corners of the image cannot be
    // transformed, the numbers are at fault; otherwise memory ran out.
    if (!r.outline)
        return is_beyond_numbers(r.matrix, params.width, params.height) ? rip_status::rangecheck : rip_status::VMerror;
    const rip_matrix& m = r.matrix;

    r.width = job->image.width;
    r.height = job->image.height;
    // Counts the whole image, so it is set before trim() reduces the width and height.
    r.pixel_count = int64_t{r.width} * r.height;
    r.mask_width = job->mask.width;
    r.mask_height = job->mask.height;
    // An image that collapses to a line or a point shows nothing. It still becomes a job, with the
    // height 0, so that its data are taken from the program's file and not run as program text.
    if (m.a * m.d - m.b * m.c == 0)
        r.height = r.mask_height = 0;
    else
        trim();
    // deliver() restores the record's sizes from these copies before each row, so they have to be
    // taken after trimming.
    r.width0 = r.width;
    r.height0 = r.height;
    r.mask_width0 = r.mask_width;
    r.mask_height0 = r.mask_height;
    return rip_status::ok;
}

// Leaves out the rows and columns that the clip hides.
void image_reader::trim() {
    image_record& r = job->record;
    const image_params &image = job->image, &mask = job->mask;
    const image_params& params = stencil ? mask : image;
    const image_window seen =
        image_visible_part(ctx, r.matrix, params.width, params.height, params.interpolate ? 3 : 2);
    if (seen.x0 >= seen.x1 || seen.y0 >= seen.y1) {
        r.height = r.mask_height = 0;
        return;
    }
    // The visible window is counted in the samples of `params`. If image and mask differ in width,
    // the same columns would mean different places in each, so both keep all of them; the heights
    // are treated likewise and on their own. An image 100 and a mask 200 samples wide with equal
    // heights thus lose only rows.
    const bool both = image.width > 0 && mask.width > 0;
    int32_t c0 = 0, c1 = params.width, r0 = 0, r1 = params.height;
    if (!both || image.width == mask.width) {
        c0 = seen.x0;
        c1 = seen.x1;
    }
    if (!both || image.height == mask.height) {
        r0 = seen.y0;
        r1 = seen.y1;
    }
    if (mask.width > 0)
        c0 &= ~7; // rows of bits start at a byte
    if (image.width > 0) {
        job->first_column = c0;
        job->first_row = r0;
        r.width = c1 - c0;
        r.height = r1 - r0;
    }
    if (mask.width > 0 && (!both || image.width == mask.width)) {
        job->mask_first_column = c0;
        r.mask_width = c1 - c0;
    }
    if (mask.height > 0 && (!both || image.height == mask.height)) {
        job->mask_first_row = r0;
        r.mask_height = r1 - r0;
    }
    // The first sample delivered is now that of column c0 and row r0, so the origin of the matrix
    // moves there.
    r.matrix = image_matrix_from(r.matrix, {c0, r0});
}

// ----- putting it together

rip_status image_reader::open_sources() {
    for (ps_value v : sources) {
        ps_value file;
        // A string that is read over and over would never fill a row if it had no bytes.
        if (ps_is_string(v) && !v.as<ps_string>()->length)
            return rip_status::rangecheck;
        if (ps_is_string(v))
            file = file_from_data_source(ctx, ps_ref(v), !pdf); // Strings of a job are read over and over.
        else if (ps_is_file(v))
            file = ps_ref(v);
        else if (ps_is_procedure(v))
            file = proc_source_new(ctx, ps_ref(v));
        else
            return rip_status::typecheck;
        if (file.is_error()) {
            // Where no file could be made, the reference taken for it is still ours and is given
            // back. Sources opened before this one go with the job.
            if (!ps_is_file(v))
                ps_unref(ctx, v);
            return file.status();
        }
        job->sources.push_back({{ctx, file}, {}, 0});
    }
    return rip_status::ok;
}

// Needs the opened sources and finished vectors, since the record gets pointers into the job. They
// stay valid when run() passes the job on, because only the unique_ptr moves; but decode and
// scaled_key must not grow after this.
void image_reader::fill_record(const ps_dict* dict) {
    image_record& r = job->record;
    r.kind = is_empty(job->mask) ? image_kind::image : image_kind::masked;
    if (stencil)
        r.kind = image_kind::stencil;
    r.interpolate = job->image.interpolate;
    r.mask_interpolate = job->mask.interpolate;
    r.decode = job->decode.empty() ? nullptr : job->decode.data();
    // Samples of 1, 2, 4 and 8 bits reach the device with 8, those of 12 and 16 bits with 16.
    const int32_t delivered_bits = job->image.bits <= 8 ? 8 : 16;
    r.bits = stencil ? 1 : delivered_bits;
    r.source_bits = stencil ? 1 : job->image.bits;
    r.preferred_filter = encoder_of(job->sources.back().file);
    r.ncomps = static_cast<int32_t>(job->components.size());
    if (!job->scaled_key.empty()) {
        r.key_low = job->scaled_key.data();
        r.key_range = r.key_low + ncomps;
    }
    // A stencil skipped choose_colour, so its record still needs a space that describes single
    // grey samples.
    if (stencil) {
        job->colour.space = "DeviceGray"_n;
        job->colour.flags = cspace_gray;
        job->colour.colorant = ps_null;
        job->colour.icc_index = -1;
    }
    r.colour = &job->colour;
    r.intent = ctx->gs->rendering_intent;
    if (const ps_value intent = pdf ? ps_dict_get(dict, "Intent"_n) : ps_no_value; intent.is_name())
        r.intent = intent.literal();

    r.skip_data = use == image_data_use::whole_unseen;
    // Only such a job may stop after the last visible row and leave its filters undrained. In the
    // other uses a PDF image is read to its end like one of a program.
    job->from_document = pdf && use == image_data_use::as_needed;
    job->mends_rows = pdf && ctx->params.repair_broken_pdf;
    job->is_of_program = !pdf;
}

rip_status image_reader::run(colour_record* given) {
    const ps_dict* dict = pdf ? pdf.as<ps_dict>() : nullptr;
    if (!pdf) {
        if (!ps_has_operands(ctx, 1))
            return rip_status::stackunderflow;
        // The type of the top operand selects the form: a dictionary stands alone, anything else
        // ends the list of operands. colorimage has no dictionary form.
        if (called != image_operator::colorimage && ps_is_dict(*ctx->op)) {
            dict = ctx->op->as<ps_dict>();
            operands = 1;
        } else if (called != image_operator::colorimage && !ctx->op->is_object()) {
            return rip_status::typecheck;
        }
    } else if (ps_dict_get(dict, "ImageMask"_n).is_true()) {
        // This must be known before the colour is chosen, since a stencil takes none from the
        // samples and is described by job->mask.
        stencil = true;
    }
    if (!dict)
        RETURN_IF_FAILED(read_operands());
    // Comes before the dictionary is read, because ncomps decides how many sources and key numbers
    // it must have.
    if (!stencil)
        RETURN_IF_FAILED(choose_colour(given));
    if (dict)
        RETURN_IF_FAILED(read_dictionary(dict));
    // Nothing is drawn and no data are read, but the operands are used up as in a successful call.
    if (nothing || (is_empty(job->image) && is_empty(job->mask))) {
        ps_pop(ctx, operands);
        return rip_status::ok;
    }
    RETURN_IF_FAILED(check_sizes());
    if (!stencil) {
        RETURN_IF_FAILED(make_components());
        RETURN_IF_FAILED(make_key());
    }
    RETURN_IF_FAILED(place());
    RETURN_IF_FAILED(open_sources());
    fill_record(dict);

    // Scans in black and white: some devices keep them as they are.
    if (!stencil && job->image.bits == 1 && ncomps == 1 &&
        !(job->colour.flags & (cspace_separation | cspace_devicen))) {
        int32_t bits = 1;
        static_cast<void>(dev_ask<control::image_one_bit_black>(ctx, bits));
    }
    // The rows are read only when the interpreter runs this frame. The operands stay on the stack
    // if the push fails, as after any earlier error. Once they are popped, the job lives on the
    // references that open_sources took.
    const rip_status status = ps_push_task(ctx, "@image"_n, std::move(job), &image_job::run);
    if (!failed(status))
        ps_pop(ctx, operands);
    return status;
}

rip_status op_image(rip_context* ctx, ps_object* self) {
    const auto called = static_cast<image_operator>(operator_variant(self));
    // Where text refuses images, a stencil is still allowed, as it brings no colours of its own.
    if (called != image_operator::imagemask && text_refuses_images(ctx))
        return rip_status::undefined;
    return image_setup(ctx, called, {}, nullptr, false);
}

} // namespace

// Success means that the image is set up, not that it is drawn: the frame "@image" does that after
// this returns.
rip_status image_setup(rip_context* ctx, image_operator called, ps_value pdf_dict, colour_record* colour,
                       bool soft_mask_handled, bool composited, image_data_use use) {
    return image_reader(ctx, called, pdf_dict, soft_mask_handled, composited, use).run(colour);
}

// The three operators share op_image, which tells them apart by the number in their row.
const operator_row image_operators[] = {
    {"image", op_image, static_cast<int>(image_operator::image)},
    {"imagemask", op_image, static_cast<int>(image_operator::imagemask)},
    {"colorimage", op_image, static_cast<int>(image_operator::colorimage)},
    {},
};

} // namespace rip
