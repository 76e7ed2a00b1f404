/*
 * Turns the option string of the output devices into an xlat_options. The string is cut at its
 * semicolons, and each item is offered to take_value, take_switch, take_compression and
 * take_image_option in turn until one of the first three accepts it. They share one option_item,
 * from which each matched key is cut off, so that what is left is a suffix or the value. After the
 * last item the settings are checked as a whole, and reconcile takes back those that don't go
 * together.
 */
#include "rip/translator/options.h"

#include "rip/kernel/scanner.h"

#include <algorithm>
#include <cmath>
#include <utility>
#include <vector>

namespace rip {
namespace {

// One item of the string. A key matches every item that begins with it, so longer keys are asked for first.
class option_item {
public:
    // The item is a view into the option string, which has to outlive it.
    option_item(rip_context* context, std::string_view item) : ctx(context), rest(item) {}

    // Takes the key off the item.
    bool is(std::string_view key) {
        // A key that doesn't match leaves the item untouched, so a caller may try one key after
        // another. Keys that match are used up in order: "res_c=150" is read as "res", then "_c",
        // then "=", and "150" remains.
        if (!rest.starts_with(key))
            return false;
        rest.remove_prefix(key.size());
        return true;
    }
    std::string value() const { return std::string(rest); }
    std::optional<double> number() const {
        double value = 0;
        // The parser needs a terminated string, hence the copy. The bound keeps what passes within
        // the range of int32_t, so the casts in read and read_length are defined for integer
        // settings.
        const bool usable = ps_parse_option_number(ctx, this->value().c_str(), &value) && std::fabs(value) < 2e9;
        return usable ? std::optional(value) : std::nullopt;
    }
    template<class Number> void read(Number& setting) const {
        // Without a usable number the setting keeps the value it had. An integer setting loses the
        // fraction.
        setting = static_cast<Number>(number().value_or(static_cast<double>(setting)));
    }

private:
    rip_context* ctx;
    std::string_view rest;
};

// Inches, or points when the number is negative.
void read_length(const option_item& item, std::optional<int32_t>& points) {
    // "8.5" gives 612 points, and so does "-612". Zero or an unusable number leaves the limit as
    // it was. Inches are capped after the multiplication, because a number that passed the check
    // in number() can still leave the range of int32_t when it is multiplied by 72.
    if (const std::optional<double> length = item.number(); length && *length != 0)
        points = static_cast<int32_t>(*length > 0 ? std::min(std::round(*length * 72), 2e9) : -*length);
}

bool take_value(option_item& item, xlat_options& options) {
    // Holds the defaults, so that a key without a value brings the default name back, even after
    // an earlier item has set another.
    const xlat_options usual;
    if (item.is("filename=")) {
        options.file_name = item.value().empty() ? usual.file_name : item.value();
    } else if (item.is("temp=")) {
        options.temp_prefix = item.value().empty() ? usual.temp_prefix : item.value();
    } else if (item.is("epsdir=")) {
        options.eps_directory = item.value();
    } else if (item.is("width=")) {
        read_length(item, options.width);
    } else if (item.is("height=")) {
        read_length(item, options.height);
    } else if (item.is("dpi=")) {
        item.read(options.resolution);
    } else if (item.is("pagenum=")) {
        item.read(options.first_page);
    } else if (item.is("totalsize=")) {
        // An optional without a number compares as less than 1, so an unusable size is passed over
        // like one that is too small.
        if (item.number() >= 1)
            item.read(options.body_memory);
    } else if (item.is("prefspace=")) {
        // The value may be cut short: "DeviceR" is enough for 3 components and "DeviceG" for 1.
        // "Device" fits both names and gives 1, because gray is asked first. Whatever fits neither
        // name gives 4.
        const auto begins = [&item](std::string_view name) { return name.starts_with(item.value()); };
        options.preferred_components = 4;
        if (begins("DeviceGray") || begins("DeviceRGB"))
            options.preferred_components = begins("DeviceGray") ? 1 : 3;
    } else {
        return false;
    }
    return true;
}

bool take_switch(option_item& item, xlat_options& options) {
    // The first key that the item begins with decides, and text after it is ignored. A new key
    // that begins with another key of the table has to stand before it, or it is never reached.
    static constexpr struct {
        std::string_view key;
        bool xlat_options::*setting;
        bool value;
    } switches[] = {
        {"eps", &xlat_options::eps, true},
        {"allfonts", &xlat_options::all_fonts, true},
        {"embedallfonts", &xlat_options::embed_all_fonts, true},
        {"nocid", &xlat_options::cid_fonts, false},
        {"tounicode", &xlat_options::to_unicode, true},
        {"invisibletext", &xlat_options::invisible_text, true},
        {"preservehalftones", &xlat_options::preserve_halftones, true},
        {"preservetransfers", &xlat_options::preserve_transfers, true},
        {"binary", &xlat_options::binary, true},
        {"nocomments", &xlat_options::comments, false},
        {"profiles", &xlat_options::profile_comments, true},
        {"opi", &xlat_options::opi, true},
        {"type42", &xlat_options::type42, true},
        {"reusableimages", &xlat_options::reusable_images, true},
        {"processdsc", &xlat_options::process_dsc, true},
        {"preservebbox", &xlat_options::preserve_bbox, true},
        {"pagebbox", &xlat_options::page_bbox, true},
        {"rle_fallback", &xlat_options::run_length_fallback, true},
        {"nodevicen", &xlat_options::devicen, false},
        {"nocie", &xlat_options::cie, false},
        {"noicc", &xlat_options::icc, false},
        {"nomasks", &xlat_options::masks, false},
        {"usebmask", &xlat_options::masks_as_runs, true},
    };
    for (const auto& [key, setting, value] : switches)
        if (item.is(key)) {
            options.*setting = value;
            return true;
        }
    for (const int32_t level : {1, 2, 3})
        if (item.is("level" + std::to_string(level))) {
            // Of several levels the highest wins, whatever their order. An item for level 1 or 2
            // also turns CID fonts off, and a later "level3" doesn't turn them on again.
            options.level = std::max(options.level, level);
            options.cid_fonts &= level == 3;
            return true;
        }
    if (item.is("multiple"))
        options.mode = xlat_mode::file_per_page;
    else if (item.is("streamable"))
        options.mode = xlat_mode::streamed;
    else
        return false;
    return true;
}

// The classes that the rest of a key names; without a suffix these are all three.
std::vector<xlat_image_options*> take_classes(option_item& item, xlat_options& options) {
    // The pointers lead into `options`, so they are good only as long as it stays in place. The
    // suffix is taken off the item, which leaves "=" and the value for take_image_option.
    if (item.is("_c"))
        return {&options.colour};
    if (item.is("_g"))
        return {&options.gray};
    if (item.is("_m"))
        return {&options.mono};
    return {&options.colour, &options.gray, &options.mono};
}

bool take_compression(option_item& item, xlat_options& options) {
    using enum xlat_compression;
    static constexpr std::pair<std::string_view, xlat_compression> names[] = {
        {"lzw", lzw}, {"dct", dct}, {"flate", flate}, {"ccitt", ccitt}};
    // The predicate has a side effect: the name that matches is taken off the item. The search
    // stops there, so a suffix such as "_s" or "_g" comes next.
    const auto named = std::ranges::find_if(names, [&item](const auto& name) { return item.is(name.first); });
    if (named == std::end(names))
        return false;
    const xlat_compression compression = named->second;
    // The suffix "_s" sets rendered_compression and leaves the three image classes alone.
    if (compression != ccitt && item.is("_s")) {
        options.rendered_compression = compression;
        return true;
    }
    const std::vector<xlat_image_options*> classes = take_classes(item, options);
    for (xlat_image_options* images : classes) {
        const bool is_mono = images == &options.mono;
        // Monochrome images never get dct: "dct" without a suffix sets colour and gray and leaves
        // mono as it was.
        if (is_mono ? compression != dct : compression != ccitt || classes.size() > 1)
            images->compression = compression;
    }
    return true;
}

void take_image_option(option_item& item, xlat_options& options) {
    // A method may have a class suffix: "average_g" sets it for gray images alone, "average" for
    // all three classes.
    static constexpr std::pair<std::string_view, downsample_method> methods[] = {
        {"average", downsample_method::average},
        {"subsample", downsample_method::subsample},
        {"bicubic", downsample_method::catmull_rom}};
    for (const auto& [name, method] : methods)
        if (item.is(name)) {
            for (xlat_image_options* images : take_classes(item, options))
                images->method = method;
            return;
        }
    if (item.is("predictor")) {
        for (xlat_image_options* images : take_classes(item, options))
            images->predictor = true;
        return;
    }

    // Since a match uses up the key, the second is asked for only when the first has failed, and
    // "jpegquality" only when both have. The order of the parts is fixed as key, class, equals
    // sign, number, as in "downsamplethresh_m=600".
    const bool resolution = item.is("res"), threshold = !resolution && item.is("downsamplethresh");
    if (!resolution && !threshold && !item.is("jpegquality"))
        return;
    const std::vector<xlat_image_options*> classes = take_classes(item, options);
    // Without the equals sign nothing has been changed yet, and the item is dropped.
    if (!item.is("="))
        return;
    for (xlat_image_options* images : classes) {
        // Qualities 1 to 5 become the steps 0 to 4, so "jpegquality=5" gives step 4 and 5.9 gives
        // the same. A quality outside this range, or one that is no number, leaves the step alone.
        if (resolution || threshold)
            item.read(resolution ? images->resolution : images->threshold);
        else if (const double quality = item.number().value_or(0); quality >= 1 && quality < 6)
            images->jpeg_step = static_cast<int32_t>(quality) - 1;
    }
}

// Takes back what the language level or another option rules out.
void reconcile(xlat_options& options) {
    // The order of these steps matters. `eps` settles the mode before reusable_images looks at it,
    // and `cie` is final before `icc` is derived from it.
    const bool level3 = options.level == 3;
    if (options.eps)
        options.mode = xlat_mode::file_per_page;
    // Streaming needs level 3 together with type42. Without either of them the job falls back to
    // the assembled document.
    if (options.mode == xlat_mode::streamed && !(level3 && options.type42))
        options.mode = xlat_mode::assembled;
    options.opi &= options.comments;
    options.cid_fonts &= level3;
    options.cie &= options.level >= 2;
    options.icc &= options.cie && !options.separations;
    options.devicen &= level3;
    options.masks_as_runs &= level3;
    options.preserve_halftones &= !options.separations;
    options.preserve_transfers &= !options.separations;
    options.reusable_images &=
        level3 && !options.binary && !options.separations && options.mode != xlat_mode::file_per_page;
}

} // namespace

std::optional<xlat_options> xlat_parse_options(rip_context* ctx, std::string_view text, bool separations) {
    xlat_options options;
    options.separations = separations;
    // What stands before the first semicolon is not read: "xlat;level2;res=600" yields the items
    // "level2" and "res=600". If there is no semicolon, find returns npos, which is not less than
    // the size, and the defaults remain.
    for (size_t at = text.find(';'); at < text.size();) {
        const size_t end = text.find(';', at + 1);
        // For the last item `end` is npos. The length is then larger than what is left, which
        // substr cuts to the end of the text, and the loop stops after it.
        option_item item(ctx, text.substr(at + 1, end - at - 1));
        // The order keeps similar keys apart: take_value has to see "epsdir=" before take_switch,
        // whose key "eps" would match it too. A function that returns false has taken nothing off
        // the item, so the next one sees it whole.
        if (!take_value(item, options) && !take_switch(item, options) && !take_compression(item, options))
            take_image_option(item, options);
        at = end;
    }
    // The comparison is negated so that anything not above zero is refused. Both checks come
    // before reconcile, which would not mend either.
    if ((options.preserve_bbox && options.page_bbox) || !(options.resolution > 0))
        return std::nullopt;
    // Waits until all items are read, so "type42" may stand before or after "streamable".
    reconcile(options);
    return options;
}

} // namespace rip
