#include "drunvexa/pcl5in/device/canvas.h"

#include "common/pdfobjects/pdfobject.h"
#include "dom/nodes/contentdetails.h"
#include "dom/nodes/domgroup.h"
#include "dom/resources/domimage.h"
#include "dom/paint/domimagebrush.h"
#include "dom/nodes/dompage.h"
#include "dom/nodes/dompath.h"

using namespace DIZ;

namespace DrunVexa::pcl5 {

CPcl5Canvas::CPcl5Canvas(IEDLClassFactory* factory) : m_factory(factory), m_brushes(factory) {}
CPcl5Canvas::~CPcl5Canvas() = default;

void CPcl5Canvas::beginPage(double width, double height) {
    m_openGroups.clear();
    m_page = IDOMFixedPage::create(m_factory, width, height);
}

shared_ptr<IDOMFixedPage> CPcl5Canvas::takePage() {
    m_openGroups.clear();
    return std::move(m_page);
}

// The node that takes the next mark. The groups of the last mark serve again as far as they have the same clips.
IDOMNode& CPcl5Canvas::prepareTarget(const Pcl5ClipStack& clips) {
    IDOMNode* container = m_page.get();
    size_t depth = 0;
    for (const std::shared_ptr<const Pcl5Clip>& clip : clips) {
        if (!clip)
            continue;
        if (depth == m_openGroups.size() || m_openGroups[depth].clip != clip) {
            const shared_ptr<IDOMNode> group = IDOMGroup::create(
                m_factory, Matrix(), clip->path.createGeometry(m_factory, deviceToPage, clip->fillRule, false));
            container->appendChild(group);
            m_openGroups.resize(depth);
            m_openGroups.push_back({clip, group});
        }
        container = m_openGroups[depth++].group.get();
    }
    m_openGroups.resize(depth);
    return *container;
}

void CPcl5Canvas::append(const shared_ptr<IDOMNode>& node, const Pcl5ClipStack& clips) {
    prepareTarget(clips).appendChild(node);
}

// Calls createNode(brush). A shape is a black source, so the usual codes simply give the paint. Under them a
// transparent pattern is a pattern without its white pixels, which stays a pattern instead of a page of pixels.
template<class F> void CPcl5Canvas::appendShape(const Pcl5Paint& paint, const Matrix& nodeToDevice, F&& createNode) {
    CRopMode mode = paint.getEffectiveMode();
    mode.sourceTransparent = false;
    if (mode.paintTransparent && (paint.isWhite() || (!paint.pattern.bitmap->colour && paint.color.isWhite())))
        return;
    const bool isPlain = mode.code == ropSourceOrPaint || mode.code == ropCopyPaint ||
                         (mode.code == ropPaintAndDestination && paint.isBlack());
    // An opaque pattern gets its white from below. In its cells, viewers that smooth edges would let through between
    // them what lies beneath.
    const bool hasGroundBelow = isPlain && !mode.paintTransparent && !paint.isSolid() && !paint.pattern.bitmap->colour;
    if (hasGroundBelow)
        append(createNode(m_brushes.getSolidBrush(Pcl5Color::white())), paint.clips);
    const ePatternGround ground =
        hasGroundBelow || (isPlain && mode.paintTransparent) ? ePatternGround::transparent : ePatternGround::white;
    shared_ptr<IDOMNode> node = createNode(m_brushes.getBrush(paint.color, paint.pattern, nodeToDevice, ground));
    if (!isPlain)
        node = createRopGroupForShape(m_factory, mode, node);
    append(node, paint.clips);
}

void CPcl5Canvas::fill(const CPcl5Path& path, eFillRule fillRule, const Pcl5Paint& paint) {
    appendShape(paint, Matrix(), [&](const shared_ptr<IDOMBrush>& brush) {
        return IDOMPathNode::create(m_factory, path.createGeometry(m_factory, Matrix(), fillRule, true), brush,
                                    deviceToPage);
    });
}

void CPcl5Canvas::stroke(const CPcl5Path& path, const Pcl5StrokeParams& params, const Matrix& ctm,
                         const Pcl5Paint& paint) {
    Matrix deviceToUser;
    if (!invertMatrix(ctm, deviceToUser))
        return;
    const double thickness = std::max(params.lineWidth, 1.0);
    CEDLVector<double> dashes;
    for (const double length : params.dashes)
        dashes.push_back(length / thickness);
    appendShape(paint, ctm, [&](const shared_ptr<IDOMBrush>& brush) {
        return IDOMPathNode::createStroked(m_factory, path.createGeometry(m_factory, deviceToUser, eFillNonZero, false),
                                           brush, concat(ctm, deviceToPage), nullptr, thickness, params.miterLimit,
                                           params.join, params.startCap, params.endCap, params.dashCap, eMiterBeveled,
                                           params.dashOffset / thickness, dashes, true);
    });
}

void CPcl5Canvas::drawImage(const shared_ptr<IDOMImage>& image, uint32_t width, uint32_t height,
                            const Matrix& imageToDevice, const Pcl5Paint& paint) {
    const Rect area{0, 0, double(width), double(height)};
    shared_ptr<IDOMNode> node =
        IDOMPathNode::create(m_factory, IDOMPathGeometry::createFromRect(m_factory, area),
                             IDOMImageBrush::create(m_factory, image, area, area), concat(imageToDevice, deviceToPage));
    const CRopMode mode = paint.getEffectiveMode();
    const bool joinsBlack = mode.code == ropSourceOrPaint && paint.isBlack();
    const bool givesSource = mode.code == ropCopySource || joinsBlack;
    if (!givesSource || mode.sourceTransparent || mode.paintTransparent) {
        const ePatternGround ground = mode.paintTransparent ? ePatternGround::transparent : ePatternGround::white;
        // The black of three inks is a dark grey on the page, which would lighten the image.
        const Pcl5Color color = joinsBlack ? Pcl5Color::black() : paint.color;
        node = createRopGroupForImage(m_factory, mode, node,
                                      m_brushes.getBrush(color, paint.pattern, imageToDevice, ground));
    }
    append(node, paint.clips);
}

} // namespace DrunVexa::pcl5
