// Writes a frame as an image file.
#pragma once

#include "dom/resources/domimage.h"

namespace DIZ {

// The quality is from 1 to 5, which is the best.
void writeImageFrameAsJPEG(const shared_ptr<ISession>& root, const shared_ptr<IImageFrame>& frame,
                           const shared_ptr<IOutputStream>& output, int32_t quality);
void writeImageFrameAsPNG(const shared_ptr<ISession>& root, const shared_ptr<IImageFrame>& frame,
                          const shared_ptr<IOutputStream>& output);
// Compression and prediction are as for IDOMTIFFImage.
void writeImageFrameAsTIFF(const shared_ptr<ISession>& root, const shared_ptr<IImageFrame>& frame,
                           const shared_ptr<IOutputStream>& output, IDOMTIFFImage::eCompression compression,
                           int32_t prediction, bool bigTiff);

} // namespace DIZ
