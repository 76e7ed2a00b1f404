// Replaces the parts of a page that an output can't carry by pictures.
#pragma once

#include "transforms/renderer/settings.h"
#include "transforms/framework/transform.h"

namespace DrunVexa {

// Each picture is a path with the property "Rendered". A page or form that had transparency gets the property
// "HadTransparency". If there is a group with the property "AnnotationState", nodes are chosen and pictures are placed
// only within it. Colours, images and brushes that are handed in by themselves pass unchanged.
class IRendererTransform : public ITransform, public CRendererConfiguration {
public:
    static shared_ptr<IRendererTransform> create(const shared_ptr<IDrunVexa>& root,
                                                 const shared_ptr<IAbort>& abort = nullptr);

    // Tells whether the transform would change the content. Neither this check nor the next changes it.
    virtual bool needsRendering(const shared_ptr<DIZ::IDOMNode>& content) = 0;
    // Tells whether a page or a form needs compositing, whatever the settings.
    virtual bool checkForTransparency(const shared_ptr<DIZ::IDOMNode>& content) = 0;
};

} // namespace DrunVexa
