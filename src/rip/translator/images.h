// Images and masks: their rows are reduced and converted as they come, and the call is written when they have ended.
#pragma once

#include "rip/graphics/device.h"
#include "rip/graphics/image.h"
#include "rip/translator/resources.h"

#include <memory>

namespace rip {

class xlat_canvas;

// What the engine and the page model's adapter have said about the next image.
struct xlat_image_notices {
    bool rendered = false;    // The image stands for marks that were flattened.
    bool fragmented = false;  // Its mask changes every few pixels, so the runs of what shows are short.
    bool comes_again = false; // The image will be painted again, so its data are worth keeping.
    int32_t last_kept = -1;   // This is the number of the last image, if that can be painted again.
};

// An image whose data lie in Transimages.
struct xlat_kept_image {
    xlat_text space, operands;
    xlat_uses uses;
    bool is_cie;
};

// An image whose rows are arriving.
class xlat_image {
public:
    virtual ~xlat_image() = default;
    virtual rip_status add_rows(const image_record& rows) = 0;
    // Writes the image. It may return `again`, as a fill does.
    virtual rip_status finish() = 0;
};

// Sets `canvas.image`. Returns `handled` if there is nothing to write.
rip_status xlat_begin_image(xlat_canvas& canvas, const image_record& image);
// Paints one of the job's kept images in the place of this one.
rip_status xlat_repeat_image(xlat_canvas& canvas, int32_t number, const image_record& image);

} // namespace rip
