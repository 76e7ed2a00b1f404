// Checks or removes the hinting instructions of TrueType fonts.
#pragma once

#include "transforms/framework/transform.h"

namespace DrunVexa {

class ITrueTypeHintProcessorTransform : public ITransform {
public:
    enum eMode : int32_t {
        eValidate = 1,   // Unsound instructions are an error.
        eStripBadGlyphs, // Any number that isn't listed means this, too.
        eStripAllGlyphs,
    };

    static shared_ptr<ITrueTypeHintProcessorTransform> create(const shared_ptr<IDrunVexa>& root, eMode mode,
                                                              const shared_ptr<IAbort>& abort = nullptr);
};

} // namespace DrunVexa
