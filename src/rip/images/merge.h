// Image merging. Printer drivers draw one picture as many strips or tiles; "@imgmrg" holds such images back, finds
// those that lie edge to edge (mergegroups.h), and hands each group on as one image as soon as anything else happens.
// It is off unless the user parameter MaxImageMergeItem is set.
#pragma once

#include "rip/graphics/device.h"
#include "rip/graphics/image.h"

namespace rip {

// Puts the stage in front of `node`, the first device that takes images, if the image may be merged and the chain has
// no such stage yet. The colour converters must come to stand in front of it: the stage can't wait for procedures when
// it hands its images on.
rip_status imgmrg_insert(rip_context* ctx, const image_record& image, dev_node* node);

// Hands on what the current chain holds back. For events that don't pass the stage, or too late: a form or pattern
// begins to be recorded in front of it, or `restore` is about to take the images' colour spaces away.
rip_status imgmrg_flush(rip_context* ctx);

} // namespace rip
