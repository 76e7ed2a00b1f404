// Images in the distiller: what others may ask beside the device's operations.
//
// The page model's adapter prepares the next image with control requests, and ends with adapter_image_done:
//
//     image_one_bit_black        {}                      a gray image is one of black and white
//     image_rendered_begin       {}                      RenderedImageFilter and RenderedImageDict hold for it
//     adapter_nested             {}                      it is written, but not painted
//     adapter_is_mask            {}                      it will serve as a soft mask: plain DeviceGray
//     adapter_softmask           {int32 number}          the image of that number is its soft mask
//     adapter_image_dictionary   {SDK object}            further entries of its dictionary
//     adapter_mask_dictionary    {SDK object}            ... and of its mask's
//     adapter_optional_content   {SDK object}            its OC
//     adapter_alternates         {adapter_alternate[]}   its Alternates
//     image_encoded              {dist_encoded_image}    in place of its rows; handled: it needs them after all
//     adapter_reuse              {adapter_image_repeat}  in place of the image: one that was written before
//     adapter_last_image         {^int32}                afterwards: its number, or -1. Sent with -1, it is forgotten.
#pragma once

#include "rip/distiller/areas.h"
#include "rip/graphics/adapterrequests.h"
#include "rip/graphics/image.h"

namespace rip {

// Data as it stands in a PDF stream.
struct dist_encoded_source {
    dist_value filter;       // This is a name, an array of names, or null.
    dist_value decode_parms; // This is a dictionary, an array of dictionaries, or null.
    std::string_view data;
    std::string_view jbig2_globals;
};

struct dist_encoded_image {
    // The record gives the image's kind, sizes, matrix, interpolation, components and colour; the colour is null when
    // the data tells it. `bits` is that of the data, or 0. `decode` holds the lowest and highest value of each
    // component, as in PDF. A colour key is given in samples.
    image_record image{};
    dist_encoded_source samples, mask; // A stencil has only the mask.
    bool mask_paints_ones = false;
    int32_t smask_in_data = 0;
};

// Returns the object of the image with this number, or null when there is none.
dist_object* dist_image_object(dist_state& state, int32_t number);

// What the NI pdfmark says about the next image.
struct dist_pending_image {
    dist_object* object; // It becomes the image, and is left unwritten since later marks may add to it.
    dist_value soft_mask, matte;
    bool is_soft_mask = false; // If true, the image is only referred to and never painted.
};
// Returns the stack of what NI pdfmarks have said. The next image takes the last entry.
std::vector<dist_pending_image>& dist_pending_images(dist_state& state);

// Images of PDF documents that the job runs are written anew from here on, because other parameters hold.
void dist_forget_document_images(dist_state& state);

extern const dist_area dist_images_area;

} // namespace rip
