// The page under construction. It takes marks with the paint that was in force for them, wraps them in a raster
// operation group where plain painting would look different, and puts them under their clips.
#pragma once

#include "drunvexa/pcl5in/device/brushes.h"
#include "drunvexa/pcl5in/device/graphicsstate.h"
#include "drunvexa/printjob/ropgroup.h"

namespace DrunVexa::pcl5 {

// Holds everything that decides how a mark looks, except its shape.
struct Pcl5Paint {
    bool isSolid() const { return pattern.kind != PatternDefinition::eKind::raster; }
    bool isWhite() const { return pattern.kind == PatternDefinition::eKind::white || (isSolid() && color.isWhite()); }
    bool isBlack() const { return pattern.kind == PatternDefinition::eKind::solid && color.isBlack(); }
    // Returns the mode, with pattern transparency switched off if the paint has no white for it to act on.
    CRopMode getEffectiveMode() const {
        return {mode.code, mode.sourceTransparent, mode.paintTransparent && (!isSolid() || isWhite())};
    }
    bool operator==(const Pcl5Paint&) const = default;

    Pcl5Color color;
    PatternDefinition pattern;
    CRopMode mode;
    Pcl5ClipStack clips;
};

class CPcl5Canvas {
public:
    explicit CPcl5Canvas(DIZ::IEDLClassFactory* factory);
    ~CPcl5Canvas();

    // The size is in 1/96 inch. A page that wasn't taken is dropped.
    void beginPage(double width, double height);
    shared_ptr<DIZ::IDOMFixedPage> takePage();

    void fill(const CPcl5Path& path, DIZ::eFillRule fillRule, const Pcl5Paint& paint);
    void stroke(const CPcl5Path& path, const Pcl5StrokeParams& params, const Matrix& ctm, const Pcl5Paint& paint);
    // Shows the part of the image that begins at its top left corner and has this size in pixels.
    void drawImage(const shared_ptr<DIZ::IDOMImage>& image, uint32_t width, uint32_t height,
                   const Matrix& imageToDevice, const Pcl5Paint& paint);
    // The node is in the page's own space.
    void append(const shared_ptr<DIZ::IDOMNode>& node, const Pcl5ClipStack& clips);

    DIZ::IEDLClassFactory* getFactory() const { return m_factory; }
    CPcl5Brushes& getBrushes() { return m_brushes; }

private:
    struct CClipGroup {
        std::shared_ptr<const Pcl5Clip> clip;
        shared_ptr<DIZ::IDOMNode> group;
    };

    template<class F> void appendShape(const Pcl5Paint& paint, const Matrix& nodeToDevice, F&& createNode);
    DIZ::IDOMNode& prepareTarget(const Pcl5ClipStack& clips);

    DIZ::IEDLClassFactory* const m_factory;
    CPcl5Brushes m_brushes;
    shared_ptr<DIZ::IDOMFixedPage> m_page;
    std::vector<CClipGroup> m_openGroups; // These groups are around the last mark, the outermost first.
};

} // namespace DrunVexa::pcl5
