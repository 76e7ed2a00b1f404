// User parameters, and the small operators that read or change the interpreter's state.
#include "rip/kernel/params.h"

#include "rip/kernel/exec.h"
#include "rip/kernel/numbers.h"
#include "rip/kernel/scanner.h"
#include "rip/kernel/traces.h"

#include <algorithm>
#include <cmath>
#include <cstdio>

namespace rip {

// The members that own references. They are the same six that object_rows can set; one that is
// added there has to be added here too, or its references won't be counted and given back.
static ps_value user_params::*const counted[] = {
    &user_params::comment_dict, &user_params::lock_screens_details, &user_params::spot_remapping,
    &user_params::eds_params,   &user_params::disp_list_spill_file, &user_params::image_merge_filename,
};

// For a struct that was copied member by member: the copy needs references of its own before
// either of the two is released. Name parameters aren't counted.
void user_params_ref(const user_params& params) {
    for (auto member : counted)
        ps_ref(params.*member);
}

// Leaves rip_status::ok in the members, which stands for a parameter that isn't set, so the struct
// doesn't keep pointers to objects it has given back.
void user_params_unref(rip_context* ctx, user_params& params) {
    for (auto member : counted)
        ps_unref(ctx, std::exchange(params.*member, rip_status::ok));
}

// ----- the tables
//
// Parameters with a remark in brackets have no effect: they only let programs read back what they have set.
// [one way]       The engine has one way to an exact picture where this chooses among several.
// [always false]  It acts as if it had this value: overlapping contours would make holes in letters.
// [always true]   The same; edges would change their colour where a band is composited.
// [no such blend] It is about the blend procedures of certain applications, which the engine runs as they are.
// [unknown]       Nothing is known that it could change.

enum class int_rule : uint8_t {
    any,
    not_negative,
    op_stack,
    dict_stack,
    exec_stack,
    vm_reclaim,
    one,
    refuse_negative,
    font_item
};

// Ties a parameter's name to its member and to the rule by which set_int bounds new values.
struct int_row {
    std::string_view name;
    int32_t user_params::*member;
    int_rule rule;
    // A row with false can be set, but currentuserparams leaves it out.
    bool reported = true;
};

// Both setuserparams and currentuserparams walk these rows, so a new row makes a parameter
// settable and visible at once. Its start value isn't here: user_params_init has to give one where
// zero won't do.
static constexpr int_row int_rows[] = {
    {"MaxFontItem", &user_params::max_font_item, int_rule::font_item},
    {"MinFontCompress", &user_params::min_font_compress, int_rule::not_negative},
    {"MaxUPathItem", &user_params::max_upath_item, int_rule::not_negative},
    {"MaxFormItem", &user_params::max_form_item, int_rule::not_negative},
    {"MaxPatternItem", &user_params::max_pattern_item, int_rule::not_negative},
    {"MaxScreenItem", &user_params::max_screen_item, int_rule::not_negative},
    {"MaxOpStack", &user_params::max_op_stack, int_rule::op_stack},
    {"MaxDictStack", &user_params::max_dict_stack, int_rule::dict_stack},
    {"MaxExecStack", &user_params::max_exec_stack, int_rule::exec_stack},
    {"MaxLocalVM", &user_params::max_local_vm, int_rule::not_negative}, // [unknown]
    {"VMReclaim", &user_params::vm_reclaim, int_rule::vm_reclaim},
    {"VMThreshold", &user_params::vm_threshold, int_rule::not_negative},
    {"MaxSuperScreen", &user_params::max_super_screen, int_rule::not_negative},
    {"MinBlendSteps", &user_params::min_blend_steps, int_rule::one}, // [no such blend]
    {"MaxBlendSteps", &user_params::max_blend_steps, int_rule::any},
    {"HalftoneMode", &user_params::halftone_mode, int_rule::any}, // [unknown]
    {"JobTimeout", &user_params::job_timeout, int_rule::any},     // [unknown]
    {"WaitTimeout", &user_params::wait_timeout, int_rule::any},   // [unknown]
    {"DispListSpillBytes", &user_params::disp_list_spill_bytes, int_rule::any},
    {"DispListTotalSpillBytes", &user_params::disp_list_total_spill_bytes, int_rule::any},
    {"MaxTransparencyImageResolution", &user_params::max_transparency_image_resolution, int_rule::refuse_negative},
    {"CCITTDamagedRowsBeforeError", &user_params::ccitt_damaged_rows_before_error, int_rule::any},
    {"MaxImageMergeCache", &user_params::max_image_merge_cache, int_rule::any},
    {"MaxImageMergeItem", &user_params::max_image_merge_item, int_rule::any},
    {"ImageMergeDiskThreshold", &user_params::image_merge_disk_threshold, int_rule::any},
    {"TransLimitComplexityOfTile", &user_params::trans_limit_complexity_of_tile, int_rule::any}, // [one way]
    {"TransparencyTileWidth", &user_params::transparency_tile_width, int_rule::any},             // [one way]
    {"TransparencyTileHeight", &user_params::transparency_tile_height, int_rule::any},           // [one way]
    {"TransLimitObjectsInTile", &user_params::trans_limit_objects_in_tile, int_rule::any},       // [one way]
    {"TransLimitImagesInTile", &user_params::trans_limit_images_in_tile, int_rule::any},         // [one way]
    {"MaxRecursiveForms", &user_params::max_recursive_forms, int_rule::any},                     // [unknown]
    {"Threshold", &user_params::threshold, int_rule::any, false},
};

struct real_row {
    std::string_view name;
    float user_params::*member;
};

// These have no rule column. set_one takes any number as it is and bounds just
// ImageMergeAdjacencyTolerance, which it keeps from being negative.
static constexpr real_row real_rows[] = {
    {"ImageMergeAdjacencyTolerance", &user_params::image_merge_adjacency_tolerance},
    {"ColorImageResolution", &user_params::color_image_resolution},
    {"GrayImageResolution", &user_params::gray_image_resolution},
    {"MonoImageResolution", &user_params::mono_image_resolution},
    {"ColorImageDownsampleThreshold", &user_params::color_image_downsample_threshold},
    {"GrayImageDownsampleThreshold", &user_params::gray_image_downsample_threshold},
    {"MonoImageDownsampleThreshold", &user_params::mono_image_downsample_threshold},
    {"InterpolationSmoothness", &user_params::interpolation_smoothness},
    {"TransLimitDensityOfTile", &user_params::trans_limit_density_of_tile}, // [one way]
};

// Unlike the integer and real rows, these carry their start value, which user_params_init copies
// into the member.
struct bool_row {
    std::string_view name;
    bool user_params::*member;
    bool initial = false;
    bool reported = true;
};

// The third value of a row is the start value and the fourth tells whether it is reported; both
// may be left out and are then false and true. SimulateOverprint is the exception:
// user_params_init sets it again from the context.
static constexpr bool_row bool_rows[] = {
    {"AccurateScreens", &user_params::accurate_screens},
    {"IdiomRecognition", &user_params::idiom_recognition},
    {"LockScreens", &user_params::lock_screens},
    {"IgnoreDOSChars", &user_params::ignore_dos_chars},
    {"CMYKPlaneMask", &user_params::cmyk_plane_mask},
    {"WhiteKnockout", &user_params::white_knockout},
    {"InhibitBlends", &user_params::inhibit_blends}, // [no such blend]
    {"DitherBlends", &user_params::dither_blends},
    {"CompositeFontBug", &user_params::composite_font_bug, true},
    {"ASCII85Bug", &user_params::ascii85_bug, true},
    {"TrueTypeMetrics", &user_params::truetype_metrics, true},
    {"copypageL3", &user_params::copypage_l3, true},
    {"DisableType32Fonts", &user_params::disable_type32_fonts},
    {"FixPatternMatrix", &user_params::fix_pattern_matrix}, // [unknown]
    {"Texteofill", &user_params::text_eofill, true},        // [always false]
    {"UseFauxFonts", &user_params::use_faux_fonts, true},
    {"TrueTypeNotDef", &user_params::truetype_notdef},
    {"Transparency", &user_params::transparency, true},
    {"CJKBadHints", &user_params::cjk_bad_hints},
    {"JBIG2RefAgg1", &user_params::jbig2_ref_agg1, true},
    {"TransparencyInOldPDF", &user_params::transparency_in_old_pdf, true},
    {"OptionalContent", &user_params::optional_content, true},
    {"OptionalContentInOldPDF", &user_params::optional_content_in_old_pdf, true},
    {"UseImagePrerotation", &user_params::use_image_prerotation}, // [one way]
    {"CacheDCTDecode", &user_params::cache_dct_decode},           // [one way]
    {"UsePDFWidths", &user_params::use_pdf_widths, true},
    {"DisableCounterHintGeneration", &user_params::disable_counter_hint_generation},
    {"RepairBrokenPDF", &user_params::repair_broken_pdf},
    {"PDFDecryptID", &user_params::pdf_decrypt_id, true},
    {"PDFValidateCachedData", &user_params::pdf_validate_cached_data}, // [one way]
    {"DisableType42Hints", &user_params::disable_type42_hints},
    {"SkipBrokenType42Hints", &user_params::skip_broken_type42_hints, true},
    {"PreserveImageSamples", &user_params::preserve_image_samples}, // [one way]
    {"UsePositiveT1GhostHints", &user_params::use_positive_t1_ghost_hints},
    {"FastImagemasks", &user_params::fast_imagemasks, true},
    {"DisablePDFFormCache", &user_params::disable_pdf_form_cache, true},
    {"DisablePSFormCache", &user_params::disable_ps_form_cache},
    {"DisableCIEWarpCache", &user_params::disable_cie_warp_cache}, // [one way]
    {"DisablePSXObjects", &user_params::disable_ps_xobjects},
    {"IgnorePDFRotate", &user_params::ignore_pdf_rotate},
    {"Enable16BitTransparency", &user_params::enable_16bit_transparency},
    {"FloatingPointPDFBBoxes", &user_params::floating_point_pdf_bboxes},
    {"StrictCommentParsing", &user_params::strict_comment_parsing},
    {"ForceFinalCMYKPageDeviceBlendSpace", &user_params::force_final_cmyk_page_device_blend_space}, // [always true]
    {"AggressiveFontRecovery", &user_params::aggressive_font_recovery},                             // [unknown]
    {"IgnoreEmptyFills", &user_params::ignore_empty_fills},
    {"disable1BitImagetoImageMaskOptimization", &user_params::disable_1bit_image_to_imagemask}, // [one way]
    {"PSLL3IntegerCompatibility", &user_params::psll3_integer_compatibility, true},
    {"TransAutoTileSize", &user_params::trans_auto_tile_size, true}, // [one way]
    {"FastIndexedImages", &user_params::fast_indexed_images, true},  // [one way]
    {"ColorCorrectProcessSeparations", &user_params::color_correct_process_separations, true},
    {"EnableDownsampling", &user_params::enable_downsampling, true},
    {"UseFullResolutionForImageFlattening", &user_params::use_full_resolution_for_image_flattening, false,
     false}, // [one way]
    {"UseFullResolutionForRadialBlend", &user_params::use_full_resolution_for_radial_blend, false, false},
    {"TSCIgnorePageGroupSpace", &user_params::tsc_ignore_page_group_space, false, false},
    {"UseOldTRDVMultipleImageScalingMethod", &user_params::use_old_trdv_multiple_image_scaling, false,
     false}, // [one way]
    {"AllowUnembeddedIdentityCidFonts", &user_params::allow_unembedded_identity_cid_fonts, false, false},
    {"UseNewThinLineRendering", &user_params::use_new_thin_line_rendering, false, false},
    {"EnableRotatedDownsampling", &user_params::enable_rotated_downsampling},
    {"InstallPDFXDestOutputProfile", &user_params::install_pdfx_dest_output_profile},
    {"DisableThinlineLimit", &user_params::disable_thinline_limit}, // [unknown]
    {"VexaOCMode", &user_params::vexa_oc_mode, false, false},
    {"IgnoreColourCorrectionForDeviceGrayToDeviceCMYK", &user_params::ignore_colour_correction_gray_to_cmyk, false,
     false},
    {"BlockFontFallback", &user_params::block_font_fallback},
    {"OverrideJobBlendSpace", &user_params::override_job_blend_space},
    {"IgnoreCriticalDpiForDefaultSpot", &user_params::ignore_critical_dpi_for_default_spot, false, false},
    {"SequentialBlending", &user_params::sequential_blending, true}, // [one way]
    {"SimulateOverprint", &user_params::simulate_overprint},
};

// An initializer_list points to its elements and doesn't own them. The rows refer to the static
// lists below, whose elements live as long as the program.
struct name_row {
    std::string_view name;
    ps_value user_params::*member;
    std::initializer_list<ps_value> values; // the first is the default, but see user_params_init
};

// Order matters in these three lists: putting another name first changes the default of the
// parameters that use the list.
static const std::initializer_list<ps_value> downsample_types = {"Subsample"_n, "Average"_n};
static const std::initializer_list<ps_value> page_boxes = {"CropBox"_n, "MediaBox"_n, "ArtBox"_n, "TrimBox"_n,
                                                           "BleedBox"_n};
// user_params_init also searches this list for the intent that the configuration names.
static const std::initializer_list<ps_value> intents = {"RelativeColorimetric"_n, "AbsoluteColorimetric"_n,
                                                        "Perceptual"_n, "Saturation"_n};

static const name_row name_rows[] = {
    {"ColorImageDownsampleType", &user_params::color_image_downsample_type, downsample_types},
    {"GrayImageDownsampleType", &user_params::gray_image_downsample_type, downsample_types},
    {"MonoImageDownsampleType", &user_params::mono_image_downsample_type, downsample_types},
    {"PDFPageSizeBoxName", &user_params::pdf_page_size_box, page_boxes},
    {"PDFClipBoxName", &user_params::pdf_clip_box, page_boxes},
    {"DefaultRenderingIntent", &user_params::default_rendering_intent, intents},
};

// The type is what set_one demands of a new value. Parameters of type_dict can also be cleared
// with null, those of type_string can't.
struct object_row {
    std::string_view name;
    ps_value user_params::*member;
    ps_type type;
};

// A member used here holds a reference and so must be in counted as well.
static constexpr object_row object_rows[] = {
    {"CommentDict", &user_params::comment_dict, type_dict},
    {"LockScreensDetails", &user_params::lock_screens_details, type_dict},
    {"SpotRemapping", &user_params::spot_remapping, type_dict}, // [unknown]
    {"EDSParams", &user_params::eds_params, type_dict},
    {"DispListSpillFile", &user_params::disp_list_spill_file, type_string},
    {"ImageMergeFilename", &user_params::image_merge_filename, type_string},
};

struct space_row {
    ps_value name;
    uint8_t components;
};
// The member keeps the number of components, and currentuserparams turns it back into a name, so
// no two rows may have the same number.
static constexpr space_row blend_spaces[] = {
    {"None"_n, 0}, {"DeviceGray"_n, 1}, {"DeviceRGB"_n, 3}, {"DeviceCMYK"_n, 4}};

// ----- defaults

rip_status user_params_init(rip_context* ctx) {
    user_params& p = ctx->params;
    const rip_config& config = *ctx->config;
    // Overwrites the members without giving back their references. Parameters that already hold
    // objects have to go through user_params_unref first.
    p = {};
    // The tables go first and single assignments after them, so a later line can replace a start
    // value from a row.
    for (const bool_row& row : bool_rows)
        p.*row.member = row.initial;
    for (const name_row& row : name_rows)
        p.*row.member = *row.values.begin();
    // The configuration names the intent as text. If no intent has that name, RelativeColorimetric
    // stays, the first of the list.
    for (ps_value intent : intents)
        if (ps_name_chars(ctx, intent) == config.default_rendering_intent)
            p.default_rendering_intent = intent;
    // The configured values are stored as they are; the bounds of set_int apply to what programs
    // set later.
    p.max_font_item = config.max_font_item;
    p.min_font_compress = config.min_font_compress;
    p.max_upath_item = config.max_upath_item;
    p.max_form_item = config.max_form_item;
    p.max_pattern_item = config.max_pattern_item;
    p.max_screen_item = config.max_screen_item;
    p.max_exec_stack = config.max_exec_stack;
    p.max_super_screen = config.max_super_screen;
    p.min_blend_steps = 1;
    p.max_blend_steps = 1024;
    p.job_timeout = config.job_timeout;
    p.wait_timeout = config.wait_timeout;
    p.disp_list_spill_bytes = config.disp_list_spill_bytes;
    p.max_image_merge_cache = config.max_image_merge_cache;
    p.max_image_merge_item = config.max_image_merge_item;
    p.image_merge_disk_threshold = config.image_merge_disk_threshold;
    p.image_merge_adjacency_tolerance = config.image_merge_adjacency_tolerance;
    p.trans_limit_complexity_of_tile = 200;
    p.trans_limit_objects_in_tile = 3900;
    p.trans_limit_images_in_tile = 120;
    p.trans_limit_density_of_tile = 35;
    p.color_image_resolution = p.gray_image_resolution = p.mono_image_resolution = 1;
    p.color_image_downsample_threshold = p.gray_image_downsample_threshold = p.mono_image_downsample_threshold = 1.33F;
    p.interpolation_smoothness = 1;
    p.oversample_screens = 1;
    p.multiply90 = 1;
    // Replaces the false of the table. set_one can switch the context's flag on but not off, so
    // once a program has asked for simulation, parameters made anew start with it.
    p.simulate_overprint = ctx->overprint_simulated;
    // These strings live in global VM. The check waits until both are stored: if just one could be
    // made, it already lies in a counted member and user_params_unref gives it back.
    ps_string* spill = ps_string_from(ctx, config.display_list_spill_file, attr_global);
    ps_string* merge = ps_string_from(ctx, config.image_merge_file, attr_global);
    p.disp_list_spill_file = spill;
    p.image_merge_filename = merge;
    return spill && merge ? rip_status::ok : rip_status::VMerror;
}

// ----- currentuserparams

namespace {

// A dictionary in the making. Remembers the first error.
struct dict_filler {
    rip_context* ctx;
    ps_dict* dict;
    rip_status error = rip_status::ok;

    void put(std::string_view key, ps_value value) { // takes over the reference
        // A value may itself be an error, such as a string that found no memory. It then stands in
        // for the name and takes the same way out as a failed put, so callers can pass results on
        // unchecked.
        ps_value name = value.is_error() ? value : ps_name_intern(ctx, key);
        rip_status status = name.is_error() ? name.status() : ps_dict_put(ctx, dict, name, value);
        if (!failed(status))
            return;
        // The dictionary didn't take the value, so the reference that was handed over is given
        // back here. Later calls still run and add their entries, but the first error is the one
        // kept.
        ps_unref(ctx, value);
        if (!failed(error))
            error = status;
    }
    // A value that may lie in local VM.
    void put_shared(std::string_view key, ps_value value) {
        // An object in global VM may not refer to one in local VM, so a local value is copied with
        // all it contains. Otherwise the value is shared and gets one more reference, because put
        // takes one over.
        put(key, dict->global() && !ps_is_global(value) ? ps_object_copy_deep(ctx, value) : ps_ref(value));
    }
};

} // namespace

// Pushes the finished dictionary.
static rip_status push_filled(dict_filler& filler) {
    // Nothing is pushed once an entry has failed. After any failure, that of the push included,
    // the dictionary is given back and the stack stays as it was.
    if (!failed(filler.error))
        filler.error = ps_push(filler.ctx, filler.dict);
    if (failed(filler.error))
        ps_unref(filler.ctx, filler.dict);
    return filler.error;
}

// Returns the dictionary or an error in the same type, and dict_filler::put tells the two apart.
// The three values are those that set_screens_details stores.
static ps_value screens_details(rip_context* ctx) {
    ps_dict* dict = ps_dict_new(ctx, 3, ctx->vm_mode);
    if (!dict)
        return rip_status::VMerror;
    dict_filler filler{ctx, dict};
    filler.put("OversampleScreens", ps_value::of_int(ctx->params.oversample_screens));
    filler.put("Offset45", ps_value::of_real(ctx->params.offset45));
    filler.put("Multiply90", ps_value::of_real(ctx->params.multiply90));
    return dict;
}

// Makes a new dictionary at each call, so changing an entry doesn't change a parameter. The
// objects behind entries such as CommentDict may be shared, though, and changes inside those are
// seen on both sides.
static rip_status op_currentuserparams(rip_context* ctx, ps_object*) {
    const user_params& p = ctx->params;
    ps_dict* dict = ps_dict_new(ctx, 128, ctx->vm_mode);
    if (!dict)
        return rip_status::VMerror;
    dict_filler filler{ctx, dict};
    for (const int_row& row : int_rows) {
        // A stored 0 in one of the three stack limits is shown as 65536. Other integers are shown
        // as stored, so 0 stays 0 for MaxFormItem.
        bool stack_limit =
            row.rule == int_rule::op_stack || row.rule == int_rule::dict_stack || row.rule == int_rule::exec_stack;
        if (row.reported)
            filler.put(row.name, ps_value::of_int(stack_limit && p.*row.member == 0 ? 65536 : p.*row.member));
    }
    for (const real_row& row : real_rows)
        filler.put(row.name, ps_value::of_real(p.*row.member));
    for (const bool_row& row : bool_rows)
        if (row.reported)
            filler.put(row.name, ps_value::of_bool(p.*row.member));
    for (const name_row& row : name_rows)
        filler.put(row.name, p.*row.member);
    // A dictionary that isn't set appears as null, which set_one accepts back. A string that isn't
    // set is left out, since null would be refused for it.
    for (const object_row& row : object_rows)
        if (p.*row.member)
            filler.put_shared(row.name, p.*row.member);
        else if (row.type == type_dict)
            filler.put(row.name, ps_null);
    // One key for three states: the name TextOnly, or a boolean for the other two.
    filler.put("BlackOverprint", p.overprint_black == black_overprint::text_only
                                     ? "TextOnly"_n
                                     : ps_value::of_bool(p.overprint_black == black_overprint::yes));
    // Finds the name by its number of components: 3 gives DeviceRGB and 0 gives None.
    for (const space_row& row : blend_spaces)
        if (row.components == p.default_blend_space)
            filler.put("DefaultBlendSpace", row.name);
    filler.put("AccurateScreensDetails", screens_details(ctx));
    // The key is there in both cases; without a job name its value is an empty string.
    if (ctx->job_name)
        filler.put_shared("JobName", ctx->job_name);
    else
        filler.put("JobName", ps_string_from_cstr(ctx, ""));
    return push_filled(filler);
}

// ----- setuserparams

static int32_t param_int(ps_value v) {
    // Cuts towards zero, so 2.9 gives 2 and -2.9 gives -2. From 2147483648 on the cast would be
    // undefined, so such numbers give 0, and so does a NaN, because its comparison is false.
    if (v.is_real())
        return std::fabs(v.real()) < 0x1p31F ? static_cast<int32_t>(v.real()) : 0;
    // What isn't a number counts as 0 and raises no error. MinBlendSteps set to a string therefore
    // becomes 1, after its rule has been applied to the 0.
    int32_t value;
    return ps_get_int(v, &value) ? value : 0;
}

// Bends most values into range silently. The one failure is rangecheck for a negative value under
// refuse_negative, and the member then keeps its old value.
static rip_status set_int(rip_context* ctx, const int_row& row, ps_value v) {
    int32_t value = param_int(v);
    int32_t& member = ctx->params.*row.member;
    switch (row.rule) {
    case int_rule::any:
        member = value;
        break;
    case int_rule::one:
        member = std::max(value, 1);
        break;
    case int_rule::not_negative:
        member = std::max(value, 0);
        break;
    case int_rule::refuse_negative:
        if (value < 0)
            return rip_status::rangecheck;
        member = value;
        break;
    // The system's limit holds only if it is above zero. With a limit of 5000, a request for 9000
    // gives 5000 and one for -3 gives 0; with a limit of 0, 9000 stays.
    case int_rule::font_item:
        member = std::max(value, 0);
        if (ctx->system->max_font_cache > 0)
            member = std::min(member, ctx->system->max_font_cache);
        break;
    // Leaves 0, -1 or -2: 5 becomes 0 and -7 becomes -2.
    case int_rule::vm_reclaim:
        member = value >= 0 ? 0 : std::max(value, -2);
        break;
    // Zero is kept, because currentuserparams shows it as 65536. Any other value is raised to at
    // least 10, so 3 and -5 both give 10. The next two rules work alike with 4 and 16.
    case int_rule::op_stack:
        member = value == 0 ? 0 : std::max(value, 10);
        break;
    case int_rule::dict_stack:
        member = value == 0 ? 0 : std::max(value, 4);
        break;
    case int_rule::exec_stack:
        member = value == 0 ? 0 : std::max(value, 16);
        break;
    }
    // The call gets nothing but the context, so the new limit has to be stored before it.
    if (row.rule == int_rule::op_stack)
        ps_ostack_limit(ctx);
    return rip_status::ok;
}

// Keys that are missing keep their values. The keys are applied one after the other, so a wrong
// Multiply90 is reported after OversampleScreens and Offset45 have already taken effect.
static rip_status set_screens_details(rip_context* ctx, ps_value v) {
    if (!ps_is_dict(v))
        return rip_status::typecheck;
    ps_value oversample = ps_dict_get(v.as<ps_dict>(), "OversampleScreens"_n);
    // A boolean is accepted as a short form: true means 2 and false means 1. Otherwise it must be
    // an integer from 1 to 32; a real number such as 2.0 is refused.
    if (oversample.is_bool())
        ctx->params.oversample_screens = oversample.is_true() ? 2 : 1;
    else if (oversample != ps_no_value) {
        if (!oversample.is_int())
            return rip_status::typecheck;
        if (oversample.integer() < 1 || oversample.integer() > 32)
            return rip_status::rangecheck;
        ctx->params.oversample_screens = static_cast<int32_t>(oversample.integer());
    }
    // Goes through pairs of a key and the member it sets. ps_get_float writes straight into the
    // parameter.
    for (auto [key, member] :
         {std::pair{"Offset45"_n, &user_params::offset45}, {"Multiply90"_n, &user_params::multiply90}})
        if (ps_value number = ps_dict_get(v.as<ps_dict>(), key);
            number != ps_no_value && !ps_get_float(number, &(ctx->params.*member)))
            return rip_status::typecheck;
    return rip_status::ok;
}

// Looks for the name in one table after another, then among the four names handled by hand. Tables
// differ in strictness: a wrong type is an error for booleans, names and objects, but counts as 0
// for integers and reals.
static rip_status set_one(rip_context* ctx, std::string_view name, ps_value v) {
    user_params& p = ctx->params;
    for (const bool_row& row : bool_rows) {
        if (row.name != name)
            continue;
        if (!v.is_bool())
            return rip_status::typecheck;
        p.*row.member = v.is_true();
        // The scanner is told of the change through this call. It takes both settings at once, so
        // the object format is passed along as it is.
        if (row.member == &user_params::ignore_dos_chars)
            scanner_set_mode(ctx, p.ignore_dos_chars, ctx->object_format);
        // Setting false changes the parameter but leaves the context's flag on if it was on
        // before.
        if (row.member == &user_params::simulate_overprint)
            ctx->overprint_simulated |= v.is_true();
        return rip_status::ok;
    }
    for (const int_row& row : int_rows)
        if (row.name == name)
            return set_int(ctx, row, v);
    for (const real_row& row : real_rows) {
        if (row.name != name)
            continue;
        float value = 0;
        if (!ps_get_float(v, &value))
            value = 0;
        p.*row.member = row.member == &user_params::image_merge_adjacency_tolerance ? std::max(value, 0.0F) : value;
        return rip_status::ok;
    }
    for (const name_row& row : name_rows) {
        if (row.name != name)
            continue;
        // Compares the literal form, so both /Average and an executable Average are found, and the
        // literal one is stored.
        if (!v.is_name() || std::find(row.values.begin(), row.values.end(), v.literal()) == row.values.end())
            return rip_status::typecheck;
        p.*row.member = v.literal();
        return rip_status::ok;
    }
    for (const object_row& row : object_rows) {
        if (row.name != name)
            continue;
        // Null clears a dictionary parameter. For a string parameter it fails the type check
        // below.
        bool none = row.type == type_dict && v.is_null();
        if (!none && !v.is_object(row.type))
            return rip_status::typecheck;
        // The new reference is taken before the old one is given back. Setting the same object
        // again thus can't free it in between.
        ps_unref(ctx, std::exchange(p.*row.member, none ? ps_value(rip_status::ok) : ps_ref(v)));
        return rip_status::ok;
    }
    // From here on come parameters whose values don't fit a table, because they mix types or
    // change more than one member.
    if (name == "BlackOverprint") {
        if (!v.is_bool() && v.literal() != "TextOnly"_n)
            return rip_status::typecheck;
        if (v.is_bool())
            p.overprint_black = v.is_true() ? black_overprint::yes : black_overprint::no;
        else
            p.overprint_black = black_overprint::text_only;
    } else if (name == "DefaultBlendSpace") { // [unknown]
        // Stores the number of components, not the name: DeviceCMYK is kept as 4.
        for (const space_row& row : blend_spaces)
            if (v.is_name() && v.literal() == row.name) {
                p.default_blend_space = row.components;
                return rip_status::ok;
            }
        return rip_status::typecheck;
    } else if (name == "AccurateScreensDetails")
        return set_screens_details(ctx, v);
    else if (name == "JobName") {
        // The type is checked in this call, so a value that isn't a string gets no further and
        // statusdict stays unchanged.
        if (rip_status error = ps_set_job_name(ctx, v); failed(error))
            return error;
        // A program can also see the name in statusdict. The reference is added only after the put
        // succeeded, for the dictionary's share; if it fails, the parameter is still set and no
        // error is raised.
        if (ctx->statusdict && !failed(ps_dict_put(ctx, ctx->statusdict, "jobname"_n, v)))
            ps_ref(v);
    }
    return rip_status::ok; // unknown ones are ignored
}

static rip_status op_setuserparams(rip_context* ctx, ps_object*) {
    if (!ps_has_operands(ctx, 1))
        return rip_status::stackunderflow;
    if (!ps_is_dict(*ctx->op))
        return rip_status::typecheck;
    // Keys that aren't names are skipped. The first error ends the loop, but parameters set before
    // it stay changed, and which ones those are depends on the order of the entries in the
    // dictionary.
    for (const dict_entry& entry : *ctx->op->as<ps_dict>())
        if (entry.used() && entry.key.is_name())
            if (rip_status error = set_one(ctx, ps_name_chars(ctx, entry.key), entry.value); failed(error))
                return error;
    // Popped last, because the loop reads entries the dictionary owns. After an error it therefore
    // stays on the stack.
    ps_pop(ctx);
    return rip_status::ok;
}

// ps_no_value takes the name away, after which currentuserparams shows an empty string.
rip_status ps_set_job_name(rip_context* ctx, ps_value name) {
    if (!ps_is_string(name) && name != ps_no_value)
        return rip_status::typecheck;
    // As in set_one, the reference to the new name is taken before the old name is given back.
    ps_unref(ctx, std::exchange(ctx->job_name, name == ps_no_value ? ps_value(rip_status::ok) : ps_ref(name)));
    // The host is told after ctx->job_name has changed, so a callback that looks there finds the
    // new name. It is called even if the name is the same as before.
    if (ctx->config->job_name_changed)
        ctx->config->job_name_changed(ctx, name);
    return rip_status::ok;
}

// ----- passwords

static std::string password_text(ps_value v, bool* possible) {
    // Passwords may be given as numbers, which are compared by their text: the integer 123 fits
    // the password "123", and 1.5 fits "1.5". The longest 64-bit integer has 20 characters, so the
    // buffer has room for it.
    char text[64] = "";
    *possible = true;
    if (v.is_int())
        snprintf(text, sizeof text, "%lld", static_cast<long long>(v.integer()));
    else if (v.is_real())
        (void)rip_snprintf(text, sizeof text, "%g", static_cast<double>(v.real()));
    else if (ps_is_string(v))
        return std::string(v.as<ps_string>()->text());
    else
        *possible = false;
    return text;
}

static bool password_fits(std::string_view password, ps_value v) {
    bool possible;
    std::string text = password_text(v, &possible);
    // Compared to the end, so that the time doesn't tell how much was right.
    size_t wrong = possible && text.size() == password.size() ? 0 : 1;
    // Runs over the shorter length; a difference in length has already made wrong nonzero.
    // Differing bits are gathered with OR, so a later match can't cancel an earlier mismatch.
    for (size_t i = 0; i < std::min(text.size(), password.size()); ++i)
        wrong |= static_cast<size_t>(text[i] ^ password[i]);
    return wrong == 0;
}

// The password in force for system parameters, or null. Only a host that has set one lets programs change it: otherwise
// a job could lock out those after it.
static const std::string* system_password(const rip_context* ctx) {
    const std::string& password = ctx->system->system_params_password;
    // Null means that no password is asked for, and it takes just one of the two being empty. The
    // pointer leads into the system's own string, so it is to be used at once and not kept.
    return ctx->config->system_params_password.empty() || password.empty() ? nullptr : &password;
}

static rip_status op_checkpassword(rip_context* ctx, ps_object*) {
    if (!ps_has_operands(ctx, 1))
        return rip_status::stackunderflow;
    ps_value v = *ctx->op;
    const std::string& start_job = ctx->system->start_job_password;
    const std::string* parameters = system_password(ctx);
    // One fitting password is enough, and one that isn't in force counts as fitting. With no
    // start-job password, for instance, any operand gives true.
    bool fits = ctx->config->start_job_password.empty() || start_job.empty() || password_fits(start_job, v) ||
                !parameters || password_fits(*parameters, v);
    // Given back after the comparisons, which read its text. The answer then takes its place, so
    // the depth of the stack doesn't change.
    ps_unref(ctx, v);
    *ctx->op = ps_value::of_bool(fits);
    note_trace(ctx); // Whoever asks is about to change things for good.
    return rip_status::ok;
}

// The caller must pass a dictionary, as the type isn't checked here. With a password in force, an
// entry that is missing and one that is wrong both give invalidaccess.
rip_status ps_check_dict_password(rip_context* ctx, ps_value dictionary) {
    const std::string* password = system_password(ctx);
    if (!password)
        return rip_status::ok;
    ps_value given = ps_dict_get(dictionary.as<ps_dict>(), "Password"_n);
    return given != ps_no_value && password_fits(*password, given) ? rip_status::ok : rip_status::invalidaccess;
}

// ----- the interpreter's state

static rip_status op_setobjectformat(rip_context* ctx, ps_object*) {
    if (!ps_has_operands(ctx, 1))
        return rip_status::stackunderflow;
    if (!ctx->op->is_int())
        return rip_status::typecheck;
    int64_t format = ctx->op->integer();
    // 0 switches the binary formats off, and printobject and writeobject then fail with undefined.
    // 1 to 4 choose the byte order and the form of real numbers.
    if (format < 0 || format > 4)
        return rip_status::rangecheck;
    // An integer holds no reference, so moving the pointer is enough.
    --ctx->op;
    ctx->object_format = static_cast<uint8_t>(format);
    // The scanner gets its mode through this call, together with the current setting of
    // IgnoreDOSChars. It comes after the new format is stored, since that is what it passes.
    scanner_set_mode(ctx, ctx->params.ignore_dos_chars, ctx->object_format);
    return rip_status::ok;
}

static rip_status op_currentobjectformat(rip_context* ctx, ps_object*) {
    return ps_push(ctx, ps_value::of_int(ctx->object_format));
}

static rip_status op_setpacking(rip_context* ctx, ps_object*) { return ps_pop_bool(ctx, ctx->packing); }

static rip_status op_currentpacking(rip_context* ctx, ps_object*) {
    return ps_push(ctx, ps_value::of_bool(ctx->packing));
}

// Changes nothing itself; the status expired is all that its caller gets.
static rip_status op_quit(rip_context*, ps_object*) { return rip_status::expired; }

static rip_status op_serialnumber(rip_context* ctx, ps_object*) {
    return ps_push(ctx, ps_value::of_int(ctx->config->serial_number));
}

static rip_status op_ramsize(rip_context* ctx, ps_object*) {
    // A host that gives no function, or one that returns zero or less, makes the operator
    // undefined.
    int64_t size = ctx->config->ram_size ? ctx->config->ram_size(ctx) : 0;
    // ps_make_int would cut it to 32 bits for old programs.
    return size > 0 ? ps_push(ctx, ps_value::of_int(size)) : rip_status::undefined;
}

static rip_status op_refcnt(rip_context* ctx, ps_object*) {
    if (!ps_has_operands(ctx, 1))
        return rip_status::stackunderflow;
    // The count is read while the operand still holds its reference, and that one is subtracted:
    // an object that nothing else holds gives 0. Values that aren't objects give true for an
    // integer and false otherwise.
    ps_value v = *ctx->op;
    *ctx->op = v.is_object() ? ps_value::of_int(v.object()->refs - 1) : ps_value::of_bool(v.is_int());
    ps_unref(ctx, v);
    return rip_status::ok;
}

// A page's list goes to its file by itself when it grows, so a job needn't say where to break it.
static rip_status op_displaylistbreak(rip_context*, ps_object*) { return rip_status::ok; }

// checkpassword and checkjobpassword are two names for one function. The empty row closes the
// table, so new operators go before it.
const operator_row state_operators[] = {
    {"currentuserparams", op_currentuserparams},
    {"setuserparams", op_setuserparams},
    {"setobjectformat", op_setobjectformat},
    {"currentobjectformat", op_currentobjectformat},
    {"setpacking", op_setpacking},
    {"currentpacking", op_currentpacking},
    {"checkpassword", op_checkpassword},
    {"checkjobpassword", op_checkpassword},
    {"quit", op_quit},
    {"serialnumber", op_serialnumber},
    {"ramsize", op_ramsize},
    {"refcnt", op_refcnt},
    {"displaylistbreak", op_displaylistbreak},
    {},
};

} // namespace rip
