// Frames that show another frame changed, row by row: what the page model's image filters make.
#pragma once

#include "common/libpack/imagecodec.h"
#include "dom/resources/domimagefilter.h"

namespace DIZ {

// Each throws when the parameters don't suit the source. A filter that would change nothing may answer the source.
#define IMAGE_FILTER(Filter)                                                                                           \
    shared_ptr<IImageFrame> createFilterFrame(IEDLClassFactory* factory, const shared_ptr<IImageFrame>& source,        \
                                              const Filter::Data& data)
IMAGE_FILTER(IDOMImageChannelSelectorFilter);
IMAGE_FILTER(IDOMImageColorSpaceSubstitutionFilter);
IMAGE_FILTER(IDOMImageBleederFilter);
IMAGE_FILTER(IDOMImageDownsamplerFilter);
IMAGE_FILTER(IDOMImageMaskExpanderFilter);
IMAGE_FILTER(IDOMImageDeindexerFilter);
IMAGE_FILTER(IDOMImageDeviceNToBaseFilter);
IMAGE_FILTER(IDOMImageColorConverterFilter);
IMAGE_FILTER(IDOMImageSpotMergerFilter);
IMAGE_FILTER(IDOMImageInverterFilter);
IMAGE_FILTER(IDOMImageCropperFilter);
IMAGE_FILTER(IDOMImagePermuteFilter);
IMAGE_FILTER(IDOMDePremultiplierFilter);
IMAGE_FILTER(IDOMImageMatteRemoverFilter);
IMAGE_FILTER(IDOMImageBitScalerFilter);
IMAGE_FILTER(IDOMImageColorKeyFilter);
IMAGE_FILTER(IDOMImageDecodeFilter);
#undef IMAGE_FILTER

// For 8-bit images with a mask: hidden pixels beside visible ones take their colour, so that scaling bleeds none in.
shared_ptr<IImageFrame> createMaskDilatorFrame(const shared_ptr<IImageFrame>& source);

} // namespace DIZ
