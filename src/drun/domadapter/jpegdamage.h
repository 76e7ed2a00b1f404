// JPEG files are decoded by a library that overlooks codes which no encoder writes, or are copied as they are.
#pragma once

#include "controller/losses.h"
#include "dom/domtypes.h"

namespace DIZ::domadapter {

inline constexpr CLossKind lossImageCopied{"image is damaged and was copied as it is",
                                           "images are damaged and were copied as they are"};

// Reports the loss if the image is made of a JPEG file whose picture is wrong in parts. The engine's own decoder tells,
// so that this doesn't depend on the size at which the image is drawn. A file is examined once. Whoever draws rows
// tells of those that are missing; with `isCopied`, nobody does.
void reportDamagedJPEG(const shared_ptr<IDOMImage>& image, bool isCopied = false);

} // namespace DIZ::domadapter
