// The walk that transforms are built on: it reaches everything a page is drawn with and changes nothing. A transform
// derives from CTransform<its interface>, sets its options and overrides the hooks that it cares about.
#pragma once

#include "transforms/framework/transform.h"

#include "common/pdfobjects/pdfobject.h"
#include "dom/nodes/contentdetails.h"
#include "dom/paint/dombrush.h"
#include "dom/domclone.h"
#include "dom/paint/domcolor.h"
#include "dom/paint/domcolorspace.h"
#include "dom/resources/domfont.h"
#include "dom/paint/domgradient.h"
#include "dom/resources/domimage.h"
#include "dom/nodes/domnode.h"

#include <memory>

namespace DrunVexa {

class CTransformCache;
class IAnnotation;
class IAnnotationAppearance;

struct CTransformOptions {
    // These flags say which objects reach their hooks. Nodes always do, and so do masked, visual, soft-mask, tiling and
    // null brushes.
    bool colors = false; // solid brushes and gradients, all colours and colour spaces; implies images and shadings
    bool images = false;
    bool shadings = false;
    bool openTypeFonts = false;
    bool type3Fonts = false;

    CTransformTracking tracking = {};
    // Keeps the results for forms, brush contents, gradients, shadings, images and fonts, so that each is walked once.
    bool caching = true;
    // Set this if the results depend on the tracked state, or on what hashState adds.
    bool stateInCacheKey = false;
    // Set this if the hooks change nothing. They are then shown pages and shared content instead of copies.
    bool readOnly = false;
};

// Node hooks get the state inside their node, edit the node in place, and set `changed` (which is false on entry) when
// anything has changed. All other hooks must leave their argument alone and return a copy; they get the state for the
// brush's content.
class CTransformCommon {
public:
    template<class T> using Ref = const shared_ptr<T>&;
    using Node = shared_ptr<DIZ::IDOMNode>;
    using Brush = shared_ptr<DIZ::IDOMBrush>;
    using Font = shared_ptr<DIZ::IDOMFont>;
    using State = CTransformState;

    CTransformCommon(Ref<IDrunVexa> root, Ref<IAbort> abort, const CTransformOptions& options = {});
    virtual ~CTransformCommon();

    // ----- The entries of ITransform. The walk goes through them, so an override sees every object.

    virtual Node transform(Ref<DIZ::IDOMNode> node, bool& changed, bool descend, const State& state);
    virtual shared_ptr<DIZ::IDOMColorSpace> transformColorSpace(Ref<DIZ::IDOMColorSpace> space, const State& state);
    // Relabels the colour with the result for its space; converts it only when that has another number of components.
    virtual shared_ptr<DIZ::IDOMColor> transformColor(Ref<DIZ::IDOMColor> color, const State& state);
    virtual shared_ptr<DIZ::IDOMImage> transform(Ref<DIZ::IDOMImage> image, const State& state);
    virtual Brush transformBrush(Ref<DIZ::IDOMBrush> brush, eBrushUse use, const State& state);
    virtual void applyToPage(CPageEdit& edit, bool content, bool annotations);
    virtual void flushCache();
    virtual void setProgressMonitor(Ref<IProgressMonitor> monitor);

    // ----- Hooks

    // Looks ahead at a page. Returning false spares the copy of the page and the walk.
    virtual bool hasWork(DIZ::IDOMNode& /*content*/) { return true; }
    // Edits the annotation: the result for each of its appearances takes that one's place.
    virtual void transformAnnotation(Ref<IAnnotation> annotation);
    virtual shared_ptr<IAnnotationAppearance> transformAppearance(Ref<IAnnotationAppearance> appearance);
    virtual shared_ptr<DIZ::IDOMImage> transformImage(Ref<DIZ::IDOMImage> image, const State& state);

    virtual Node transformFixedPage(Ref<DIZ::IDOMFixedPage> page, bool& changed, bool descend, const State& state);
    virtual Node transformGroup(Ref<DIZ::IDOMGroup> group, bool& changed, bool descend, const State& state);
    virtual Node transformCharPathGroup(Ref<DIZ::IDOMCharPathGroup> group, bool& changed, bool descend,
                                        const State& state);
    virtual Node transformTransparencyGroup(Ref<DIZ::IDOMTransparencyGroup> group, bool& changed, bool descend,
                                            const State& state);
    // Hands the canvas to transformTransparencyGroup.
    virtual Node transformCanvas(Ref<DIZ::IDOMCanvas> canvas, bool& changed, bool descend, const State& state);
    virtual Node transformGlyphs(Ref<DIZ::IDOMGlyphs> glyphs, bool& changed, const State& state);
    virtual Node transformGlyph(Ref<DIZ::IDOMGlyph> glyph, bool& changed, bool descend, const State& state);
    virtual Node transformPathNode(Ref<DIZ::IDOMPathNode> path, bool& changed, const State& state);
    virtual Node transformVisualRoot(Ref<DIZ::IDOMVisualRoot> root, bool& changed, bool descend, const State& state);
    virtual Node transformAnnotationAppearance(Ref<DIZ::IDOMAnnotationAppearance> appearance, bool& changed,
                                               const State& state);
    // A form that is reached through an instance arrives here as a copy.
    virtual Node transformForm(Ref<DIZ::IDOMForm> form, bool& changed, bool descend, const State& state);
    virtual Node transformFormInstance(Ref<DIZ::IDOMFormInstance> instance, bool& changed, const State& state);

    // The state's matrix includes the em size.
    virtual Font transformFont(Ref<DIZ::IDOMFont> font, uint32_t& faceIndex, const State& state);
    virtual Font transformType3Font(Ref<DIZ::IDOMType3Font> font, const State& state);
    virtual Font transformOpenTypeFont(Ref<DIZ::IDOMFontOpenType> font, uint32_t& faceIndex, const State& state);

    virtual Brush transformSolidColorBrush(Ref<DIZ::IDOMSolidColorBrush> brush, const State& state);
    // The hooks for linear and radial gradients both hand their brush to this one.
    virtual Brush transformGradientBrush(Ref<DIZ::IDOMGradientBrush> brush, const State& state);
    virtual shared_ptr<DIZ::IDOMGradientStop> transformGradientStop(Ref<DIZ::IDOMGradientStop> stop,
                                                                    const State& state);
    virtual Brush transformLinearGradientBrush(Ref<DIZ::IDOMLinearGradientBrush> brush, const State& state);
    virtual Brush transformRadialGradientBrush(Ref<DIZ::IDOMRadialGradientBrush> brush, const State& state);
    virtual Brush transformVisualBrush(Ref<DIZ::IDOMVisualBrush> brush, const State& state);
    // Transforms the image and its alternates. Masked brushes come here, too, for their mask.
    virtual Brush transformImageBrush(Ref<DIZ::IDOMImageBrush> brush, const State& state);
    virtual Brush transformTilingPatternBrush(Ref<DIZ::IDOMTilingPatternBrush> brush, const State& state);
    virtual Brush transformShadingPatternBrush(Ref<DIZ::IDOMShadingPatternBrush> brush, const State& state);
    virtual Brush transformSoftMaskBrush(Ref<DIZ::IDOMSoftMaskBrush> brush, const State& state);
    virtual Brush transformMaskedBrush(Ref<DIZ::IDOMMaskedBrush> brush, const State& state);
    virtual Brush transformNullBrush(Ref<DIZ::IDOMNullBrush> brush, const State& state);

    // Folds what the results depend on into a cache key. It is called only with the option stateInCacheKey.
    virtual void hashState(uint64_t& key, const State& state);

protected:
    Ref<IDrunVexa> getRoot() const { return m_root; }
    DIZ::IEDLClassFactory* getFactory() const { return m_factory; }
    Ref<IProgressMonitor> getProgressMonitor() const { return m_monitor; }
    const CTransformOptions& getOptions() const { return m_options; }
    // Forgets the cached results. Call it whenever a setting changes.
    void settingsChanged() { CTransformCommon::flushCache(); }

    void checkAbort() const;
    // Reports to the progress monitor that a page or another node is done.
    void tick(DIZ::eDOMNodeType type) const;

    // Returns null for an image that can't be read. Transforms pass such an image on: whoever draws or writes it
    // reports what is wrong.
    shared_ptr<DIZ::IDOMColorSpace> findColorSpace(DIZ::IDOMImage& image) const;

    // Transforms each child, and puts the result in its place. It may set `changed`, but never clears it.
    void transformChildren(DIZ::IDOMNode& parent, bool& changed, const State& state);
    // Counts a copy that one place of the page gets for itself: it stays in memory until the page is written. Whoever
    // copies the content of glyphs or patterns calls this, since a few bytes show them time and again.
    static void countCopy(DIZ::IDOMNode& copy, const State& state);
    // Transforms a tree that others may hold. It returns the tree itself, a changed copy, or null.
    Node transformShared(Ref<DIZ::IDOMNode> content, const State& state);
    // Does the same for a form, given the state of its instance. A form that contains itself throws errNode.
    shared_ptr<DIZ::IDOMForm> transformSharedForm(Ref<DIZ::IDOMForm> form, const State& state);
    // These are the two parts of transformCharPathGroup besides the children. They return false if the group paints
    // nothing any more.
    bool transformStrokePath(DIZ::IDOMCharPathGroup& group, bool& changed, const State& state);
    bool transformClippedContent(DIZ::IDOMCharPathGroup& group, bool& changed, const State& state);
    // This is the part of transformMaskedBrush that transforms the sub-brush.
    Brush transformSubBrush(Ref<DIZ::IDOMMaskedBrush> brush, const State& state);

private:
    // Holds the key of a cached result, and what its entry has to keep alive.
    struct CCacheKey;

    Node transformByType(Ref<DIZ::IDOMNode> node, bool& changed, bool descend, const State& state);
    Brush transformByType(Ref<DIZ::IDOMBrush> brush, const State& state);
    Node transformCopy(Ref<DIZ::IDOMNode> content, const State& state);
    template<class Owner> bool transformOpacityMask(Owner& owner, bool& changed, const State& state);
    void transformRunFont(DIZ::IDOMGlyphs& glyphs, bool& changed, const State& state);
    bool isDispatched(DIZ::eBrushType type) const;
    uint64_t finishKey(uint64_t key, const State& state);
    template<class T, class Make>
    shared_ptr<T> cached(Ref<T> object, const CCacheKey& key, const State& state, Make&& make);

    const shared_ptr<IDrunVexa> m_root;
    DIZ::IEDLClassFactory* const m_factory;
    shared_ptr<IProgressMonitor> m_monitor; // never null
    CTransformOptions m_options;
    const std::unique_ptr<CTransformCache> m_cache;
};

// Joins the walk to a transform's interface.
template<class Interface> class CTransform : public Interface, public CTransformCommon {
public:
    using CTransformCommon::CTransformCommon;

    Node transform(Ref<DIZ::IDOMNode> node, bool& changed, bool descend, const State& state) override {
        return CTransformCommon::transform(node, changed, descend, state);
    }
    shared_ptr<DIZ::IDOMColorSpace> transformColorSpace(Ref<DIZ::IDOMColorSpace> space, const State& state) override {
        return CTransformCommon::transformColorSpace(space, state);
    }
    shared_ptr<DIZ::IDOMColor> transformColor(Ref<DIZ::IDOMColor> color, const State& state) override {
        return CTransformCommon::transformColor(color, state);
    }
    shared_ptr<DIZ::IDOMImage> transform(Ref<DIZ::IDOMImage> image, const State& state) override {
        return CTransformCommon::transform(image, state);
    }
    Brush transformBrush(Ref<DIZ::IDOMBrush> brush, eBrushUse use, const State& state) override {
        return CTransformCommon::transformBrush(brush, use, state);
    }
    void applyToPage(CPageEdit& edit, bool content, bool annotations) override {
        CTransformCommon::applyToPage(edit, content, annotations);
    }
    void flushCache() override { CTransformCommon::flushCache(); }
    void setProgressMonitor(Ref<IProgressMonitor> monitor) override { CTransformCommon::setProgressMonitor(monitor); }
};

} // namespace DrunVexa
