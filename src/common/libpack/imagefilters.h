// The frames that the page model's image filters make. Each shows another frame changed, row by row.
#pragma once

#include "common/libpack/imagecodec.h"
#include "dom/resources/domimagefilter.h"

namespace DIZ {

// Smaller images are converted sooner than a table is made, and match plain colours beside them exactly.
inline constexpr uint64_t fewestPixelsForTables = 50000;

// Each of these throws when the parameters don't suit the source. A filter that would change nothing may return the
// source.
#define IMAGE_FILTER(Filter)                                                                                           \
    shared_ptr<IImageFrame> createFilterFrame(IEDLClassFactory* factory, const shared_ptr<IImageFrame>& source,        \
                                              const Filter::Data& data)
IMAGE_FILTER(IDOMImageChannelSelectorFilter);
IMAGE_FILTER(IDOMImageColorSpaceSubstitutionFilter);
IMAGE_FILTER(IDOMImageBleederFilter);
IMAGE_FILTER(IDOMImageDownsamplerFilter);
IMAGE_FILTER(IDOMImageEnlargerFilter);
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
IMAGE_FILTER(IDOMImageCurveFilter);
#undef IMAGE_FILTER

// In an 8-bit image with a mask, this gives hidden pixels the colour of visible neighbours, so that scaling bleeds no
// other colour in.
shared_ptr<IImageFrame> createMaskDilatorFrame(const shared_ptr<IImageFrame>& source);

} // namespace DIZ
