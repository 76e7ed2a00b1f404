// Checks or removes the hinting instructions of TrueType fonts.
#pragma once

#include "transforms/framework/transform.h"

namespace DrunVexa {

class ITrueTypeHintProcessorTransform : public ITransform {
public:
    enum eMode : int32_t {
        eValidate = 1,   // unsound instructions are an error
        eStripBadGlyphs, // as is any number that isn't listed
        eStripAllGlyphs,
    };

    static shared_ptr<ITrueTypeHintProcessorTransform> create(const shared_ptr<IDrunVexa>& root, eMode mode,
                                                              const shared_ptr<IAbort>& abort = nullptr);
};

} // namespace DrunVexa
