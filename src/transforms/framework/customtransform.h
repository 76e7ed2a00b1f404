// A transform made of a caller's hooks, for those who don't want to derive from the walk.
#pragma once

#include "transforms/framework/transform.h"

#include <memory>

namespace DrunVexa {

// Declarations are enough here, because the hooks below mention both types only within shared_ptr.
// A body that works with annotations has to include their header itself.
class IAnnotation;
class IAnnotationAppearance;

// Adds no methods to ITransform except the ways to create one: all that is special lies in the
// implementation that is passed in.
class ICustomTransform : public ITransform {
public:
    // The hooks are those of CTransformCommon, and have its rules. Each is handed the generic implementation, whose
    // hooks do what the walk would do without it, and forwards to that unless it is overridden:
    //
    //     Node transformGlyphs(IImplementation* generic, Ref<IDOMGlyphs> glyphs, bool& changed, const State& state) {
    //         Node result = generic->transformGlyphs(nullptr, glyphs, changed, state);
    class IImplementation {
    public:
        // A reference to the caller's pointer, which takes no share in the object. A hook that
        // wants to keep the object after it returns has to copy it into a shared_ptr of its own.
        template<class T> using Ref = const shared_ptr<T>&;
        using Node = shared_ptr<DIZ::IDOMNode>;
        using Brush = shared_ptr<DIZ::IDOMBrush>;
        using Font = shared_ptr<DIZ::IDOMFont>;
        using State = CTransformState;

        // Allows a derived implementation to be deleted through a pointer to this class.
        virtual ~IImplementation() = default;

        // Has no result, so unlike the other objects an annotation can't be replaced or removed by
        // what the hook returns.
        virtual void transformAnnotation(IImplementation* generic, Ref<IAnnotation> annotation);
        virtual shared_ptr<IAnnotationAppearance> transformAppearance(IImplementation* generic,
                                                                      Ref<IAnnotationAppearance> appearance);
        // Return the very same object for no change. Null removes a solid brush, a single gradient
        // stop, or a tiling pattern that has this colour.
        virtual shared_ptr<DIZ::IDOMColor> transformColor(IImplementation* generic, Ref<DIZ::IDOMColor> color,
                                                          const State& state);
        // The number of components in the result decides what follows for images and shadings:
        // with the same number the values are kept and read in the new space, with another they
        // are converted. Null removes the image or the shading.
        virtual shared_ptr<DIZ::IDOMColorSpace> transformColorSpace(IImplementation* generic,
                                                                    Ref<DIZ::IDOMColorSpace> space, const State& state);
        // Null removes the image, and with it the image brush that has it as its source.
        virtual shared_ptr<DIZ::IDOMImage> transformImage(IImplementation* generic, Ref<DIZ::IDOMImage> image,
                                                          const State& state);
        // The flag tells the walk about changes in addition to the returned node. A hook that
        // forwards to the generic one should pass the same variable on, since a local one would
        // keep that news from the walk.
        virtual Node transform(IImplementation* generic, Ref<DIZ::IDOMNode> node, bool& changed, bool descend,
                               const State& state);
        virtual Node transformFixedPage(IImplementation* generic, Ref<DIZ::IDOMFixedPage> page, bool& changed,
                                        bool descend, const State& state);
        virtual Node transformGroup(IImplementation* generic, Ref<DIZ::IDOMGroup> group, bool& changed, bool descend,
                                    const State& state);
        virtual Node transformCharPathGroup(IImplementation* generic, Ref<DIZ::IDOMCharPathGroup> group, bool& changed,
                                            bool descend, const State& state);
        virtual Node transformTransparencyGroup(IImplementation* generic, Ref<DIZ::IDOMTransparencyGroup> group,
                                                bool& changed, bool descend, const State& state);
        virtual Node transformCanvas(IImplementation* generic, Ref<DIZ::IDOMCanvas> canvas, bool& changed, bool descend,
                                     const State& state);
        virtual Node transformGlyphs(IImplementation* generic, Ref<DIZ::IDOMGlyphs> glyphs, bool& changed,
                                     const State& state);
        // The face index is both input and output: whoever returns another font must leave in it
        // the index that is right for that font.
        virtual Font transformFont(IImplementation* generic, Ref<DIZ::IDOMFont> font, uint32_t& faceIndex,
                                   const State& state);
        virtual Node transformPathNode(IImplementation* generic, Ref<DIZ::IDOMPathNode> path, bool& changed,
                                       const State& state);
        virtual Node transformVisualRoot(IImplementation* generic, Ref<DIZ::IDOMVisualRoot> root, bool& changed,
                                         bool descend, const State& state);
        virtual Node transformForm(IImplementation* generic, Ref<DIZ::IDOMForm> form, bool& changed, bool descend,
                                   const State& state);
        virtual Node transformFormInstance(IImplementation* generic, Ref<DIZ::IDOMFormInstance> instance, bool& changed,
                                           const State& state);
        // Called for brushes nested in other brushes too, namely the sub-brush of a masked brush
        // and the alternates of an image brush. An alternate that comes back as anything but an
        // image brush is dropped.
        virtual Brush transformBrush(IImplementation* generic, Ref<DIZ::IDOMBrush> brush, eBrushUse use,
                                     const State& state);
        virtual Brush transformSolidColorBrush(IImplementation* generic, Ref<DIZ::IDOMSolidColorBrush> brush,
                                               const State& state);
        // Null drops this stop alone; the gradient is removed only when no stop remains.
        virtual shared_ptr<DIZ::IDOMGradientStop>
        transformGradientStop(IImplementation* generic, Ref<DIZ::IDOMGradientStop> stop, const State& state);
        // The generic hook is what calls transformGradientStop. An override that doesn't forward
        // to it has to deal with the stops itself, and the same holds for radial gradients.
        virtual Brush transformLinearGradientBrush(IImplementation* generic, Ref<DIZ::IDOMLinearGradientBrush> brush,
                                                   const State& state);
        virtual Brush transformRadialGradientBrush(IImplementation* generic, Ref<DIZ::IDOMRadialGradientBrush> brush,
                                                   const State& state);
        virtual Brush transformVisualBrush(IImplementation* generic, Ref<DIZ::IDOMVisualBrush> brush,
                                           const State& state);
        // Masked brushes arrive here as well, since they are image brushes whose image is the
        // mask. The state's matrix then includes the brush's transform.
        virtual Brush transformImageBrush(IImplementation* generic, Ref<DIZ::IDOMImageBrush> brush, const State& state);
        // The generic hook changes both the content of the tile and the pattern's colour, and
        // returns null if either is lost.
        virtual Brush transformTilingPatternBrush(IImplementation* generic, Ref<DIZ::IDOMTilingPatternBrush> brush,
                                                  const State& state);
        // The generic hook changes a copy, so other users of the same brush aren't affected.
        virtual Brush transformShadingPatternBrush(IImplementation* generic, Ref<DIZ::IDOMShadingPatternBrush> brush,
                                                   const State& state);
        // If the generic hook finds the group emptied, it still returns a mask, because the
        // backdrop has an effect of its own.
        virtual Brush transformSoftMaskBrush(IImplementation* generic, Ref<DIZ::IDOMSoftMaskBrush> brush,
                                             const State& state);
        // The generic hook works in two steps, first on the mask as an image and then on the
        // sub-brush, and stops after the first if that yields null or another kind of brush.
        virtual Brush transformMaskedBrush(IImplementation* generic, Ref<DIZ::IDOMMaskedBrush> brush,
                                           const State& state);
        // The generic hook returns the brush as it is.
        virtual Brush transformNullBrush(IImplementation* generic, Ref<DIZ::IDOMNullBrush> brush, const State& state);
    };

    // The caller must keep the implementation alive. The implementation is shown every kind of object, and sees those
    // parts of the state that are tracked.
    static shared_ptr<ICustomTransform> create(const shared_ptr<IDrunVexa>& root, IImplementation* implementation,
                                               const shared_ptr<IAbort>& abort = nullptr,
                                               const CTransformTracking& tracking = {});
    // This overload keeps the implementation alive itself.
    static shared_ptr<ICustomTransform> create(const shared_ptr<IDrunVexa>& root,
                                               const std::shared_ptr<IImplementation>& implementation,
                                               const shared_ptr<IAbort>& abort = nullptr,
                                               const CTransformTracking& tracking = {});
};

} // namespace DrunVexa
