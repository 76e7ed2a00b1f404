// Keeps the samples of coarse images apart where readers smooth what they enlarge, as MuPDF 1.21 and libgxps 0.3 do.
#pragma once

#include "transforms/framework/transform.h"

namespace DrunVexa {

// The bars of a barcode, which may be one pixel wide, would become a blur. So each pixel of a small and coarse image
// becomes a block of many, and so do the cells of a heat map. Photographs stay as they are, and so do images that ask
// to be smoothed.
class IImageEnlargerTransform : public ITransform {
public:
    static constexpr double coarse = 90; // An image of fewer pixels per inch is enlarged.

    static shared_ptr<IImageEnlargerTransform> create(const shared_ptr<IDrunVexa>& root,
                                                      const shared_ptr<IAbort>& abort = nullptr);
};

} // namespace DrunVexa
