// The settings of the XPS output, and the transforms that they stand for.
#pragma once

#include "transforms/framework/transformchain.h"

namespace DrunVexa {

class IColorConverterTransform;
class IImageDownsamplerTransform;
class IImageEncoderTransform;
class IOptionalContentFixerTransform;
class IRendererTransform;
class ISoftMaskConverterTransform;

struct CXPSOutputOptions {
    // Makes the settings of the preset "Preserve".
    CXPSOutputOptions(const shared_ptr<IDrunVexa>& root, const shared_ptr<IAbort>& abort);
    CXPSOutputOptions& operator=(CXPSOutputOptions&&);
    ~CXPSOutputOptions();

    // Makes the transforms that every page passes before it is written. The font processor is not among them, because
    // it works on several pages at once.
    shared_ptr<ITransformChain> createChain(const shared_ptr<IDrunVexa>& root,
                                            const shared_ptr<IProgressMonitor>& monitor) const;

    bool copyExistingParts = true, subsetFonts = true, mergeFonts = true, mergeAdjacentImages = true;
    bool renameFonts = false, stripUnicode = false, generateAnnotations = false, usePageLinksForOutlines = false;

    shared_ptr<IOptionalContentFixerTransform> layerFixer;
    shared_ptr<IImageDownsamplerTransform> imageDownsampler; // It is null until a setting asks for it.
    shared_ptr<IRendererTransform> renderer;
    shared_ptr<ISoftMaskConverterTransform> softMaskConverter;
    shared_ptr<IColorConverterTransform> colorConverter;
    shared_ptr<IImageEncoderTransform> imageEncoder;
};

} // namespace DrunVexa
