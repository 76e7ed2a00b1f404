// Replaces text in Type 3 fonts by the content of its glyphs.
#pragma once

#include "transforms/framework/transform.h"

namespace DrunVexa {

// A run becomes a group with its transform, clip and transparency, which holds a group for each glyph.
class IType3UnpackerTransform : public ITransform {
public:
    static shared_ptr<IType3UnpackerTransform> create(const shared_ptr<IDrunVexa>& root,
                                                      const shared_ptr<IAbort>& abort = nullptr);

    // Leaves the characters of the text behind as invisible runs, so that it can be found. By default they are lost.
    // Text whose glyphs are bitmaps stays visible text, in a font that is made of them.
    virtual void setKeepsText(bool keeps) = 0;
};

} // namespace DrunVexa
