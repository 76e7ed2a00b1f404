// The operators setdistillerparams and currentdistillerparams.
#include "rip/distiller/job/params.h"

#include "rip/distiller/colour/rendering.h"
#include "rip/distiller/images/images.h"
#include "rip/distiller/job/job.h"
#include "rip/distiller/text/text.h"
#include "rip/distiller/writer/security.h"
#include "rip/distiller/writer/textstring.h"
#include "rip/kernel/file.h"
#include "rip/kernel/numbers.h"
#include "rip/kernel/vm.h"

#include <algorithm>
#include <cmath>

namespace rip {
namespace {

// ----- kinds of keys

template<class Field> struct field_row {
    std::string_view key;
    Field& field;
};

template<class Field, size_t n> Field* field_named(const field_row<Field> (&rows)[n], std::string_view key) {
    const auto found = std::ranges::find(rows, key, &field_row<Field>::key);
    return found == std::end(rows) ? nullptr : &found->field;
}

bool* flag_named(dist_params& p, std::string_view key) {
    const field_row<bool> rows[] = {
        {"AcrobatCryptFilterLength", p.acrobat_crypt_filter_length},
        {"AllowPSXObjects", p.allow_ps_xobjects},
        {"AllowTransparency", p.allow_transparency},
        {"AlwaysEmbedAll", p.always_embed_all},
        {"ASCII85EncodePages", p.file.ascii85_encode_pages},
        {"AutoFilterColorImages", p.colour_images.auto_filter},
        {"AutoFilterGrayImages", p.gray_images.auto_filter},
        {"ColorImagePredictor", p.colour_images.predictor},
        {"CompressPages", p.file.compress_pages},
        {"ConvertCMYKImagesToRGB", p.convert_cmyk_images_to_rgb},
        {"CreateJobTicket", p.create_job_ticket},
        {"DoThumbnails", p.do_thumbnails},
        {"DownsampleColorImages", p.colour_images.downsample},
        {"DownsampleGrayImages", p.gray_images.downsample},
        {"DownsampleMonoImages", p.mono_images.downsample},
        {"EmbedAllFonts", p.embed_all_fonts},
        {"EmbedBase14Fonts", p.embed_base14_fonts},
        {"EmbedDiskBasedCidFonts", p.embed_disk_based_cid_fonts},
        {"EmitViewerPreferences", p.emit_viewer_preferences},
        {"EnablePanoseSupport", p.panose.enabled},
        {"EncodeColorImages", p.colour_images.encode},
        {"EncodeGrayImages", p.gray_images.encode},
        {"EncodeMonoImages", p.mono_images.encode},
        {"ForceEmitPageGroup", p.force_emit_page_group},
        {"GrayImagePredictor", p.gray_images.predictor},
        {"ImageDirectIndexed", p.image_direct_indexed},
        {"MonoImagePredictor", p.mono_images.predictor},
        {"MonoThumbnails", p.mono_thumbnails},
        {"Optimize", p.file.optimize},
        {"ParseDSCComments", p.parse_dsc_comments},
        {"PreserveHalftoneInfo", p.preserve_halftone_info},
        {"PreserveOverprintSettings", p.preserve_overprint_settings},
        {"ReplaceUnderscoresInFontnames", p.replace_underscores_in_fontnames},
        {"SubsetFonts", p.subset_fonts},
    };
    return field_named(rows, key);
}

int32_t* integer_named(dist_params& p, std::string_view key) {
    const field_row<int32_t> rows[] = {
        {"InlineImageThreshold", p.inline_image_threshold},
        {"MaxThumbnailMemory", p.max_thumbnail_memory},
        {"OffDrunOptimizations", p.off_drun_optimizations},
        {"OffOptimizations", p.off_optimizations},
        {"RotateLandscapeToPortrait", p.rotate_landscape_to_portrait},
        {"RotatePortraitToLandscape", p.rotate_portrait_to_landscape},
    };
    return field_named(rows, key);
}

// `handled` stands for "not this function's key" in all that follow.
constexpr rip_status other_key = rip_status::handled;

// Sets the field to the choice that the value names. Returns typecheck for a value that is no name, and `otherwise` for
// another name.
template<class Choice>
rip_status choose(const dist_value& value, std::initializer_list<std::pair<std::string_view, Choice>> choices,
                  Choice& field, rip_status otherwise) {
    if (!value.as<dist_name>())
        return rip_status::typecheck;
    for (const auto& [name, choice] : choices)
        if (value.is_name(name)) {
            field = choice;
            return rip_status::ok;
        }
    return otherwise;
}

rip_status set_name(const dist_value& value, std::string& field) {
    if (!value.as<dist_name>())
        return rip_status::typecheck;
    field = value.text();
    return rip_status::ok;
}

// Takes "ColorImageFilter", "GrayImageResolution" and their like.
rip_status set_image_key(dist_params& p, std::string_view key, const dist_value& value) {
    if (key == "ColorACSImageDict" || key == "ColorImageDict" || key == "GrayACSImageDict" || key == "GrayImageDict" ||
        key == "RenderedImageDict")
        return value.as<dist_dict>() ? rip_status::ok : rip_status::typecheck;
    if (key == "RenderedImageFilter")
        return set_name(value, p.rendered_image_filter);

    const size_t middle = std::min(key.find("Image"), key.size());
    const field_row<dist_image_params> kinds[] = {
        {"Color", p.colour_images}, {"Gray", p.gray_images}, {"Mono", p.mono_images}};
    dist_image_params* images = field_named(kinds, key.substr(0, middle));
    const std::string_view setting = images ? key.substr(middle) : "";
    if (setting == "ImageFilter")
        return set_name(value, images->filter);
    if (setting == "ImageResolution") {
        if (!value.is_number())
            return rip_status::typecheck;
        images->resolution = static_cast<int32_t>(std::lround(std::clamp(value.number(), -1e9, 1e9)));
        return rip_status::ok;
    }
    if (setting == "ImageDownsampleType") {
        using enum dist_downsampling;
        images->method = none;
        return choose(value, {{"Subsample", subsample}, {"Average", average}, {"Bicubic", bicubic}}, images->method,
                      rip_status::undefined);
    }
    return other_key;
}

rip_status set_level(dist_params& p, const dist_value& value) {
    if (!value.is_number())
        return rip_status::typecheck;
    const float level = std::round(10 * static_cast<float>(value.number()));
    if (!(level >= 11 && level <= 17) && level != 20)
        return rip_status::invalidaccess;
    p.file.level = std::max(static_cast<int32_t>(level), 13);
    return rip_status::ok;
}

// [/A /B] and [true /A /B] add names, [false /A /B] removes them.
rip_status dist_font_list_update(const dist_value& value, std::vector<std::string>& list) {
    if (!value.as<dist_array>())
        return rip_status::typecheck;
    std::span<const dist_value> names = *value.as<dist_array>();
    const bool* adds = names.empty() ? nullptr : names[0].as<bool>();
    names = names.subspan(adds ? 1 : 0);
    if (!std::ranges::all_of(names, [](const dist_value& name) { return name.as<dist_name>() != nullptr; }))
        return rip_status::typecheck;
    for (const dist_value& name : names) {
        std::erase(list, name.text());
        if (!adds || *adds)
            list.emplace_back(name.text());
    }
    return rip_status::ok;
}

rip_status set_profile_name(const dist_value& value, std::u16string& field) {
    if (!value.as<dist_string>())
        return rip_status::typecheck;
    field = dist_text_to_utf16(value.text());
    return rip_status::ok;
}

// The line has a font's name, a tab and 24 hexadecimal digits.
void dist_panose_db_add(dist_panose_params& panose, std::string_view line) {
    const size_t tab = line.rfind('\t'), first = line.find_first_not_of(" \t");
    if (tab == line.npos || line.size() - tab != 25 || first > tab)
        return;
    std::string style;
    for (size_t i = tab + 1; i < line.size(); i += 2) {
        const int high = hex_digit(line[i]), low = hex_digit(line[i + 1]);
        if (high < 0 || low < 0)
            return;
        style += static_cast<char>(high << 4 | low);
    }
    panose.database.emplace_back(line.substr(first, line.find_last_not_of(" \t", tab) + 1 - first), style);
}

rip_status read_panose_database(dist_state& state, std::string_view file_name) {
    rip_context* ctx = state.ctx;
    const ps_holder file(ctx, ps_file_open(ctx, file_name, mode_read));
    if (!ps_is_file(file.get())) {
        rip_printf(ctx, "%s", "%%[ Error: The specified Panose data base file was not found. ] %%\n");
        return rip_status::ok;
    }
    std::vector<uint8_t> bytes;
    if (ps_file_gather(ctx, ps_as_file(file.get()), bytes, size_t{64} << 20) != file_step::end)
        return rip_status::ioerror;
    std::string_view text(reinterpret_cast<const char*>(bytes.data()), bytes.size());
    const char* separators = text.find_first_of("\r\n") == text.npos && text.find("<Tail") != text.npos ? "<T" : "\r\n";
    while (!text.empty()) {
        const std::string_view line = text.substr(0, text.find_first_of(separators));
        dist_panose_db_add(state.params.panose, line);
        text.remove_prefix(std::min(line.size() + 1, text.size()));
    }
    return rip_status::ok;
}

rip_status set_font_key(dist_state& state, std::string_view key, const dist_value& value) {
    dist_params& p = state.params;
    if (key == "AlwaysEmbed")
        return dist_font_list_update(value, p.always_embed);
    if (key == "NeverEmbed")
        return dist_font_list_update(value, p.never_embed);
    if (key == "DefaultPanoseStyle") {
        if (value.as<dist_string>() && value.text().size() == 12)
            p.panose.default_style = value.text();
        return rip_status::ok;
    }
    if (key == "PanoseDB")
        return value.as<dist_string>() && p.panose.database.empty() ? read_panose_database(state, value.text())
                                                                    : rip_status::ok;
    return other_key;
}

rip_status set_colour_key(dist_params& p, std::string_view key, const dist_value& value) {
    const field_row<std::u16string> profiles[] = {{"CalCMYKProfile", p.cal_cmyk_profile},
                                                  {"CalRGBProfile", p.cal_rgb_profile},
                                                  {"CalGrayProfile", p.cal_gray_profile}};
    if (std::u16string* profile = field_named(profiles, key))
        return set_profile_name(value, *profile);
    if (key == "ColorConversionStrategy") {
        using enum dist_colour_strategy;
        return choose(value,
                      {{"LeaveColorUnchanged", leave_unchanged},
                       {"UseDeviceIndependentColor", device_independent},
                       {"UseDeviceDependentColor", device_dependent}},
                      p.colour_conversion_strategy, rip_status::ok);
    }
    if (key != "TransferFunctionInfo" && key != "UCRandBGInfo")
        return other_key;
    if (!value.as<dist_name>())
        return rip_status::typecheck;
    if (key == "UCRandBGInfo") {
        p.preserve_ucr_and_bg = !value.is_name("Remove");
        return rip_status::ok;
    }
    using enum dist_transfer_info;
    p.transfer_function_info = apply;
    return choose(value, {{"Remove", remove}, {"Preserve", preserve}}, p.transfer_function_info, rip_status::ok);
}

rip_status set_document_key(dist_state& state, std::string_view key, const dist_value& value) {
    dist_params& p = state.params;
    if (key == "CompatibilityLevel")
        return set_level(p, value);
    if (key == "CompressObjects") {
        using enum dist_object_compression;
        return choose(value, {{"Off", off}, {"Tags", tags}, {"All", all}}, p.file.compress_objects,
                      rip_status::rangecheck);
    }
    if (key == "AutoRotatePages") {
        if (!value.as<bool>())
            return choose(value, {{"PageByPage", true}, {"None", false}}, p.auto_rotate_pages, rip_status::typecheck);
        p.auto_rotate_pages = value.is_true();
        return rip_status::ok;
    }
    if (key == "PDFXTrapped")
        return choose<std::string>(value, {{"True", "True"}, {"False", "False"}, {"Unknown", "Unknown"}},
                                   p.pdfx_trapped, rip_status::typecheck);
    if (key == "Security") {
        if (!value.as<dist_dict>())
            return rip_status::typecheck;
        return p.security_is_final ? rip_status::ok : dist_sec_set(state, *value.as<dist_dict>());
    }
    // These are only kept, for whoever asks.
    if (key == "EmulatePatterns" || key == "MonoImageDict" || key == "PreserveOPIComments" ||
        key == "UseFlateCompression")
        return rip_status::ok;
    return other_key;
}

rip_status dist_set_param(dist_state& state, std::string_view key, const dist_value& value) {
    dist_params& p = state.params;
    if (bool* flag = flag_named(p, key)) {
        // Pages of the SDK come with thumbnails of their own.
        const bool barred = state.ctx->dom && key.ends_with("Thumbnails");
        *flag = value.is_true() && !barred;
        return value.as<bool>() || barred ? rip_status::ok : rip_status::typecheck;
    }
    // These two size buffers that this distiller doesn't have. Jobs may set them and read them back.
    if (key == "GlyphTableSize" || key == "ImageMemory") {
        const bool is_automatic = key == "GlyphTableSize" && value.is_name("Auto");
        return value.as<int64_t>() || is_automatic ? rip_status::ok : rip_status::typecheck;
    }
    if (int32_t* field = integer_named(p, key); field || key == "OPM" || key == "ParseDSCCommentsForOrientation") {
        if (!value.as<int64_t>())
            return rip_status::typecheck;
        const auto number = static_cast<int32_t>(*value.as<int64_t>());
        if (field)
            *field = number;
        else if (key == "OPM")
            p.opm = number != 0;
        else
            p.ignored_orientation_comments = ~static_cast<uint32_t>(number);
        return rip_status::ok;
    }
    rip_status status = set_image_key(p, key, value);
    if (status == other_key)
        status = set_font_key(state, key, value);
    if (status == other_key)
        status = set_colour_key(p, key, value);
    return status == other_key ? set_document_key(state, key, value) : status;
}

// These parameters say what a job's marks mean, and the others how the file is written.
bool tells_of_marks(std::string_view key) { return key == "AllowTransparency" || key == "OPM"; }

// The start-up files see some parameters in `distillerstuff`.
rip_status publish(dist_state& state) {
    rip_context* ctx = state.ctx;
    ps_dict* stuff = dist_system_dict(ctx, "distillerstuff");
    if (!stuff)
        return rip_status::ok;
    const dist_params& p = state.params;
    constexpr const char* transfer_names[] = {"Apply", "Remove", "Preserve"};
    const dist_dict entries{
        {"TransferFunctionInfo", dist_name{transfer_names[static_cast<size_t>(p.transfer_function_info)]}},
        {"UCRandBGInfo", dist_name{p.preserve_ucr_and_bg ? "Preserve" : "Remove"}},
        {"OPM", p.overprint_mode_set ? 1 : 0}};
    for (const auto& [key, value] : entries) {
        const ps_value name = ps_name_intern(ctx, key), item = dist_value_to_ps(ctx, value);
        RETURN_IF_FAILED(name.is_error() || item.is_error() ? rip_status::VMerror
                                                            : ps_dict_put(ctx, stuff, name, item));
    }
    return rip_status::ok;
}

} // namespace

dist_dict dist_default_params() {
    dist_dict defaults{
        {"CoreDistVersion", 8000},
        {"CompatibilityLevel", 1.3},
        {"ImageMemory", 524288},
        {"ParseDSCCommentsForOrientation", -7},
        {"RotateLandscapeToPortrait", 90},
        {"RotatePortraitToLandscape", 90},
        {"InlineImageThreshold", 0},
        {"MaxThumbnailMemory", 14680064},
        {"GlyphTableSize", 256},
        {"OffOptimizations", 0},
        {"OffDrunOptimizations", 0},
        {"CompressObjects", dist_name{"Off"}},
        {"ColorConversionStrategy", dist_name{"LeaveColorUnchanged"}},
        {"UCRandBGInfo", dist_name{"Remove"}},
        {"TransferFunctionInfo", dist_name{"Remove"}},
        {"ColorImageFilter", dist_name{"FlateEncode"}},
        {"GrayImageFilter", dist_name{"FlateEncode"}},
        {"MonoImageFilter", dist_name{"FlateEncode"}},
        {"ColorImageDownsampleType", dist_name{"Subsample"}},
        {"GrayImageDownsampleType", dist_name{"Subsample"}},
        {"ColorImageResolution", 288},
        {"GrayImageResolution", 288},
        {"MonoImageResolution", 288},
        {"OPM", 1},
    };
    for (const char* key : {"AcrobatCryptFilterLength", "AllowPSXObjects", "ASCII85EncodePages", "AutoRotatePages",
                            "CompressPages", "EmbedAllFonts", "EnablePanoseSupport", "EncodeColorImages",
                            "EncodeMonoImages", "ParseDSCComments", "SubsetFonts"})
        defaults.append(key, true);
    for (const char* key : {"AllowTransparency",
                            "AlwaysEmbedAll",
                            "AutoFilterColorImages",
                            "AutoFilterGrayImages",
                            "ColorImagePredictor",
                            "ConvertCMYKImagesToRGB",
                            "CreateJobTicket",
                            "DoThumbnails",
                            "DownsampleColorImages",
                            "DownsampleGrayImages",
                            "DownsampleMonoImages",
                            "EmbedBase14Fonts",
                            "EmbedDiskBasedCidFonts",
                            "EncodeGrayImages",
                            "GrayImagePredictor",
                            "ImageDirectIndexed",
                            "MonoImagePredictor",
                            "MonoThumbnails",
                            "Optimize",
                            "PreserveHalftoneInfo",
                            "PreserveOverprintSettings",
                            "ReplaceUnderscoresInFontnames"})
        defaults.append(key, false);
    return defaults;
}

rip_status dist_set_params(dist_state& state, const dist_dict& params) {
    dist_forget_document_images(state);
    dist_forget_shown_glyphs(state);
    // What decides the form of the file comes first: if it fails, no other key has been taken.
    for (const char* key : {"CompatibilityLevel", "CompressPages", "ASCII85EncodePages", "Optimize", "CompressObjects"})
        if (const dist_value* value = params.find(key))
            RETURN_IF_FAILED(dist_set_param(state, key, *value));
    for (const auto& [key, value] : params) {
        const rip_status status = dist_set_param(state, key, value);
        RETURN_IF_FAILED(status);
        // The job that follows must not learn the passwords, and nobody changes the version.
        const bool is_first_version = key == "CoreDistVersion" && !state.params.stored.has(key);
        if ((status != other_key && key != "Security") || is_first_version)
            state.params.stored[key] = value;
    }
    return rip_status::ok;
}

rip_status dist_op_setdistillerparams(dist_content& content) {
    rip_context* ctx = content.ctx;
    if (!ps_has_operands(ctx, 1))
        return rip_status::stackunderflow;
    if (!ps_is_dict(*ctx->op))
        return rip_status::typecheck;
    const bool for_reading = dist_is_for_reading(ctx);
    dist_dict params;
    for (const dict_entry& entry : *ctx->op->as<ps_dict>()) {
        if (!entry.used() || !entry.key.is_name() || (for_reading && !tells_of_marks(ps_name_chars(ctx, entry.key))))
            continue;
        // What has no PDF form stays null: the key may not be the distiller's at all.
        dist_value value;
        static_cast<void>(dist_value_from(ctx, entry.value, value));
        params.append(std::string(ps_name_chars(ctx, entry.key)), std::move(value));
    }
    RETURN_IF_FAILED(dist_set_params(content.state, params));
    ps_pop(ctx);
    RETURN_IF_FAILED(publish(content.state));
    return content.state.writer ? dist_rendering_params_changed(content.state) : rip_status::ok;
}

rip_status dist_op_currentdistillerparams(dist_content& content) {
    const dist_state& state = content.state;
    const auto names = [](const std::vector<std::string>& list) {
        dist_array array;
        for (const std::string& name : list)
            array.push_back(dist_name{name});
        return array;
    };
    dist_dict params = state.params.stored;
    params["CompatibilityLevel"] = state.latched_params.value_or(state.params.file).level / 10.0;
    params["AlwaysEmbed"] = names(state.params.always_embed);
    params["NeverEmbed"] = names(state.params.never_embed);
    const ps_holder result(content.ctx, dist_value_to_ps(content.ctx, std::move(params)));
    return result.get().is_error() ? result.get().status() : ps_push_ref(content.ctx, result.get());
}

} // namespace rip
