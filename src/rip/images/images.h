// The operators that draw images.
#pragma once

#include "rip/kernel/value.h"

#include <cstdint>

namespace rip {

struct colour_record;
struct operator_row;

// The data of PDF images within content is read whole, even when nothing of it is drawn, because more content follows.
enum class image_data_use : uint8_t { as_needed, whole, whole_unseen };

enum class image_operator : uint8_t { image, imagemask, colorimage };

// Begins an image. It is described by the PDF reader's dictionary or, when that is 0, by the operands of the operator.
// `colour` replaces the current colour unless it is null. Returns `again` when it has pushed the frame that reads and
// delivers the rows.
rip_status image_setup(rip_context* ctx, image_operator called, ps_value pdf_dict, colour_record* colour,
                       bool soft_mask_handled, bool composited = false, image_data_use use = image_data_use::as_needed);

extern const operator_row image_operators[]; // image, imagemask, colorimage

} // namespace rip
