// Images whose colour profile is missing, as it often is from a file that was cut off. The amount of data tells how
// many components their colours have, or their rows if the data were cut off as well, and the device's space of that
// many stands in.
#include "rip/kernel/file.h"
#include "rip/kernel/numbers.h"
#include "rip/kernel/vm.h"
#include "rip/pdf/operators.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <functional>
#include <numeric>
#include <utility>
#include <vector>

namespace rip {
namespace {

class lost_profile {
public:
    lost_profile(rip_context* ctx, pdf_document* doc, pdf_stream* image)
        : ctx(ctx), doc(doc), image(image), dict(image->dictionary) {}

    rip_status replace() {
        const ps_holder space(ctx, entry("ColorSpace"_n));
        const ps_array* array = ps_is_array(space.get()) ? space.get().as<ps_array>() : nullptr;
        if (array && array->length == 4 && array->items[0] == "Indexed"_n)
            return is_lost(ps_holder(ctx, pdf_resolve(ctx, doc, array->items[1])).get()) ? replace_base(*array)
                                                                                         : rip_status::ok;
        if (!is_lost(space.get()) || ps_holder(ctx, entry("ImageMask"_n)).get().is_true())
            return rip_status::ok;
        if (is_decoded_by("JPXDecode"_n)) { // Its data have a space of their own.
            RETURN_IF_FAILED(vm_dict_prepare_write(ctx, dict));
            ps_dict_remove(ctx, dict, "ColorSpace"_n);
            return rip_status::ok;
        }
        const ps_value known = space_of_data();
        return known == ps_no_value ? rip_status::ok : ps_dict_give(ctx, dict, "ColorSpace"_n, known);
    }

private:
    ps_value entry(ps_value key) const { return pdf_dict_get_resolved(ctx, doc, dict, key); }

    bool is_lost(ps_value space) const {
        const auto is_missing = [](ps_value value) { return value == ps_no_value || value.is_null(); };
        if (!ps_is_array(space))
            return is_missing(space);
        const auto* array = space.as<ps_array>();
        return array->length == 2 && array->items[0] == "ICCBased"_n &&
               is_missing(ps_holder(ctx, pdf_resolve(ctx, doc, array->items[1])).get());
    }

    bool is_decoded_by(ps_value last_filter) const {
        const ps_holder filter(ctx, entry("Filter"_n));
        if (!ps_is_array(filter.get()) || !filter.get().as<ps_array>()->length)
            return filter.get() == last_filter;
        const auto* array = filter.get().as<ps_array>();
        return ps_holder(ctx, pdf_resolve(ctx, doc, array->items[array->length - 1])).get() == last_filter;
    }

    // Returns ps_no_value if the amount of data fits no space.
    ps_value space_of_data() {
        const auto number = [this](ps_value key, int32_t otherwise) {
            int32_t value;
            return ps_get_int(ps_holder(ctx, entry(key)).get(), &value) && value > 0 ? value : otherwise;
        };
        const int64_t width = number("Width"_n, 0), height = number("Height"_n, 0);
        constexpr int64_t most_pixels = int64_t{1} << 40; // No file has the data for more.
        if (width * height == 0 || width * height > most_pixels)
            return ps_no_value;
        const int64_t bits = std::min(number("BitsPerComponent"_n, is_decoded_by("DCTDecode"_n) ? 8 : 1), 16);
        const auto row_size = [&](int64_t components) { return (width * components * bits + 7) / 8; };
        const auto size = [&](int64_t components) { return row_size(components) * height; };
        const ps_holder data(ctx, pdf_stream_open_decoded(ctx, doc, image));
        if (!ps_is_file(data.get()))
            return ps_no_value;
        std::array<char, 16384> part;
        constexpr int64_t line_end = 2; // Some writers count it among the data.
        std::vector<uint8_t> start;
        constexpr size_t longest_start = 1 << 20;
        int64_t length = 0, count = 1;
        for (; count > 0 && length <= size(4) + line_end; length += std::max<int64_t>(count, 0)) {
            count = ps_file_read_some(ctx, ps_as_file(data.get()), part.data(), part.size());
            if (count > 0 && start.size() < longest_start)
                start.insert(start.end(), part.begin(), part.begin() + count);
        }
        for (const int64_t components : {4, 3, 1})
            if (length >= size(components) && length <= size(components) + line_end)
                return pdf_device_space_of(components);

        // The image itself was cut off. Pixels of one bit are hardly ever coloured.
        if (bits == 1 && length > 0 && length < size(1))
            return pdf_device_space_of(1);

        // Most other pixels are like those beside and above them, so the right number of components makes for the least
        // differences.
        int64_t likely = 0;
        double least = 512;
        for (const int64_t components : {1, 3, 4}) {
            const int64_t row = row_size(components);
            if (length > size(components) || std::ssize(start) <= row)
                continue;
            const auto difference = [&](int64_t distance) {
                const double sum =
                    std::transform_reduce(start.begin() + distance, start.end(), start.begin(), 0.0, std::plus(),
                                          [](int one, int other) { return std::abs(one - other); });
                return sum / static_cast<double>(std::ssize(start) - distance);
            };
            const double both = difference(row) + difference(std::max<int64_t>(components * bits / 8, 1));
            if (both < least) {
                least = both;
                likely = components;
            }
        }
        // An even area is white more often than black, and zeros are white only in CMYK.
        const bool is_even = likely && std::ranges::all_of(start, [](uint8_t byte) { return byte == 0; });
        return pdf_device_space_of(is_even ? 4 : likely);
    }

    // The palette has as many bytes for each of its colours.
    rip_status replace_base(const ps_array& indexed) {
        const ps_holder highest(ctx, pdf_resolve(ctx, doc, indexed.items[2]));
        const ps_holder lookup(ctx, pdf_resolve(ctx, doc, indexed.items[3]));
        const ps_holder palette(ctx, pdf_is_stream(lookup.get())
                                         ? pdf_stream_read_all(ctx, doc, lookup.get().as<pdf_stream>(), 0, 0)
                                         : ps_ref(lookup.get()));
        int32_t hival = 0;
        if (!ps_is_string(palette.get()) || !ps_get_int(highest.get(), &hival) || hival < 0 || hival > 255)
            return rip_status::ok;
        const ps_value base = pdf_device_space_of(palette.get().as<ps_string>()->length / (hival + 1));
        if (base == ps_no_value)
            return rip_status::ok;
        const vm_mode_guard mode(ctx, dict->attributes & attr_global);
        ps_array* whole = ps_array_new(ctx, 4, ctx->vm_mode);
        if (!whole)
            return rip_status::VMerror;
        for (uint32_t i = 0; i < 4; ++i)
            whole->items[i] = i == 1 ? base : ps_ref(indexed.items[i]);
        return ps_dict_give(ctx, dict, "ColorSpace"_n, whole);
    }

    rip_context* ctx;
    pdf_document* doc;
    pdf_stream* image;
    ps_dict* dict;
};

} // namespace

rip_status pdf_replace_lost_profile(rip_context* ctx, pdf_document* doc, pdf_stream* image) {
    return ctx->params.repair_broken_pdf ? lost_profile(ctx, doc, image).replace() : rip_status::ok;
}

} // namespace rip
