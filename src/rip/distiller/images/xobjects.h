// From the finished data of an image to its object in the file and its place in the content stream.
#pragma once

#include "rip/distiller/images/images.h"

namespace rip {

// What control requests have said about the next image of a stream.
struct dist_image_requests {
    bool monochrome = false, rendered = false, capture_only = false, is_soft_mask = false;
    std::optional<int32_t> soft_mask;
    dist_dict entries, mask_entries; // These are added to the entries that follow from the samples.
};

// The stream of an image or of its mask.
struct dist_image_stream {
    dist_dict entries;
    std::unique_ptr<dist_spool> data;
};

// These two give the entries that follow from an image's size, and those that make it a stencil mask.
dist_dict dist_image_entries(int32_t width, int32_t height, bool interpolate);
void dist_mask_entries(dist_dict& entries, bool paints_ones);

// An image that isn't painted, or whose soft mask a pdfmark names, is an XObject in any case.
bool dist_image_is_painted(dist_content& content);
bool dist_image_must_be_object(dist_content& content);
// Returns true if a stencil that masks an image has to be written as a soft mask.
bool dist_image_needs_soft_mask(const dist_content& content);

// Each paints the image where `placed` lies. `mask` has no data when there is none.
rip_status dist_image_write(dist_content& content, const image_record& placed, dist_image_stream image,
                            dist_image_stream mask);
rip_status dist_image_write_inline(dist_content& content, const image_record& placed, dist_image_stream image);
rip_status dist_image_paint_again(dist_content& content, const adapter_image_repeat& repeat);
rip_status dist_image_write_encoded(dist_content& content, const dist_encoded_image& encoded);

// Returns the number of the image that was written or painted last, or -1 when there is none.
int32_t& dist_last_image(dist_state& state);

} // namespace rip
