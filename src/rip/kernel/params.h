// The user parameters are one record, which `setuserparams` sets and every folder reads. The tables in params.cpp give
// each field its PostScript name. Some fields only let programs read back what they have set.
#pragma once

#include "rip/kernel/value.h"

#include <cstdint>

namespace rip {

struct rip_context;

enum class black_overprint : uint8_t { no, yes, text_only };

// A save keeps a copy of the whole record. It is plain data, but for the objects at its end.
struct user_params {
    // These are the sizes of caches and other limits. A stack whose limit is 0 has none.
    int32_t max_font_item, min_font_compress, max_upath_item, max_form_item, max_pattern_item, max_screen_item;
    int32_t max_op_stack, max_dict_stack, max_exec_stack;
    int32_t max_local_vm, vm_reclaim, vm_threshold;
    int32_t max_super_screen, min_blend_steps, max_blend_steps, halftone_mode, threshold;
    int32_t job_timeout, wait_timeout;
    int32_t disp_list_spill_bytes, disp_list_total_spill_bytes;
    int32_t max_transparency_image_resolution, ccitt_damaged_rows_before_error;
    int32_t max_image_merge_cache, max_image_merge_item, image_merge_disk_threshold;
    int32_t trans_limit_complexity_of_tile, trans_limit_objects_in_tile, trans_limit_images_in_tile;
    int32_t transparency_tile_width, transparency_tile_height;
    int32_t max_recursive_forms;

    float image_merge_adjacency_tolerance;
    float color_image_resolution, gray_image_resolution, mono_image_resolution;
    float color_image_downsample_threshold, gray_image_downsample_threshold, mono_image_downsample_threshold;
    float interpolation_smoothness;
    float trans_limit_density_of_tile;

    // These three come from the dictionary AccurateScreensDetails.
    int32_t oversample_screens;
    float offset45, multiply90;

    bool accurate_screens, idiom_recognition, lock_screens, ignore_dos_chars, cmyk_plane_mask, white_knockout;
    bool inhibit_blends, dither_blends, composite_font_bug, ascii85_bug, truetype_metrics, copypage_l3;
    bool disable_type32_fonts, fix_pattern_matrix, text_eofill, use_faux_fonts, truetype_notdef, transparency;
    bool cjk_bad_hints, jbig2_ref_agg1, transparency_in_old_pdf, optional_content, optional_content_in_old_pdf;
    bool use_image_prerotation, cache_dct_decode, use_pdf_widths, disable_counter_hint_generation;
    bool repair_broken_pdf, pdf_decrypt_id;
    bool pdf_validate_cached_data; // Patterns are always made for the CTM that they are used with, whatever this says.
    bool disable_type42_hints, skip_broken_type42_hints, preserve_image_samples, use_positive_t1_ghost_hints;
    bool fast_imagemasks, disable_pdf_form_cache, disable_ps_form_cache, disable_cie_warp_cache, disable_ps_xobjects;
    bool ignore_pdf_rotate, enable_16bit_transparency, floating_point_pdf_bboxes, strict_comment_parsing;
    bool force_final_cmyk_page_device_blend_space, aggressive_font_recovery, ignore_empty_fills;
    bool disable_1bit_image_to_imagemask, psll3_integer_compatibility, trans_auto_tile_size, fast_indexed_images;
    bool color_correct_process_separations, enable_downsampling, use_full_resolution_for_image_flattening;
    bool use_full_resolution_for_radial_blend, tsc_ignore_page_group_space, use_old_trdv_multiple_image_scaling;
    bool allow_unembedded_identity_cid_fonts, use_new_thin_line_rendering, enable_rotated_downsampling;
    bool install_pdfx_dest_output_profile, disable_thinline_limit;
    bool vexa_oc_mode, ignore_colour_correction_gray_to_cmyk, block_font_fallback;
    bool override_job_blend_space, ignore_critical_dpi_for_default_spot;
    bool sequential_blending, simulate_overprint;

    black_overprint overprint_black;
    uint8_t default_blend_space; // This is the number of the space's components, or 0 for none.

    // These are literal names.
    ps_value color_image_downsample_type, gray_image_downsample_type, mono_image_downsample_type;
    ps_value pdf_page_size_box, pdf_clip_box;
    ps_value default_rendering_intent;

    // These are counted, or null.
    ps_value comment_dict, lock_screens_details, spot_remapping, eds_params;
    ps_value disp_list_spill_file, image_merge_filename;
};

// These two add a reference to each object of the record, and take it away again.
void user_params_ref(const user_params& params);
void user_params_unref(rip_context* ctx, user_params& params);

} // namespace rip
