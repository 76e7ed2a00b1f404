#include "transforms/rop/ropflattener.h"

#include "transforms/rop/backdrop.h"
#include "transforms/rop/ropgroup.h"
#include "transforms/rop/shortcuts.h"
#include "transforms/framework/transformcommon.h"

#include "common/roprender/rop.h"
#include "dom/geometry/domgeometry.h"
#include "dom/nodes/domglyphs.h"
#include "dom/nodes/dompage.h"
#include "dom/nodes/dompath.h"
#include "drunvexa/idrunvexa.h"

using namespace DIZ;

namespace DrunVexa {

namespace {

constexpr uint8_t copyPaint = 0xF0;

// Tells whether a page can be flattened on gray pixels.
class CFlattenerGrayScanner : public CTransform<ITransform> {
public:
    CFlattenerGrayScanner(Ref<IDrunVexa> root, Ref<IAbort> abort)
        : CTransform(root, abort, {.colors = true, .type3Fonts = true, .readOnly = true}) {}

    bool foundColor() const { return m_foundColor; }

    Node transform(Ref<IDOMNode> node, bool& changed, bool descend, const State& state) override {
        return m_foundColor ? node : CTransform::transform(node, changed, descend, state);
    }

    shared_ptr<IDOMColorSpace> transformColorSpace(Ref<IDOMColorSpace> space, const State&) override {
        const auto indexed = dynamicCast<IDOMColorSpaceIndexed>(space);
        if ((indexed ? indexed->getBaseSpace() : space)->getColorSpaceType() != eColorSpaceDeviceGray)
            m_foundColor = true;
        return space;
    }

    shared_ptr<IDOMColor> transformColor(Ref<IDOMColor> color, const State& state) override {
        if (color->getColorSpace()->getColorSpaceType() != eColorSpaceDeviceRGB)
            return CTransform::transformColor(color, state);
        const float red = color->getComponentValue(0);
        if ((red != 0 && red != 1) || color->getComponentValue(1) != red || color->getComponentValue(2) != red)
            m_foundColor = true;
        return color;
    }

private:
    bool m_foundColor = false;
};

// The walks enter these; everything else is one mark to them.
bool isContainer(const IDOMNode& node) {
    const eDOMNodeType type = node.getNodeType();
    return type == eNodeGroup || type == eNodeTransparencyGroup || type == eNodeCanvas;
}

// What the ROP groups of a page need.
struct CRopScan {
    uint32_t groups = 0;
    uint32_t destinationReaders = 0;
    Rect readArea = emptyRect; // in device pixels
    double pixelsRead = 0;     // by all readers together

    // Drivers clip by inverting an area, painting a shape and inverting again, and may do so thousands of times. The
    // results would then be many times as large as the one picture that they end in.
    bool needsOnePicture() const {
        constexpr double mostLayers = 4;
        constexpr uint32_t fewestReaders = 100;
        return destinationReaders >= fewestReaders && pixelsRead > mostLayers * readArea.width * readArea.height;
    }

    // The state's matrix leads to the device.
    void scanForRops(IDOMNode& parent, const CTransformState& state) {
        for (IDOMNode* child = parent.firstChild(); child; child = child->nextSibling()) {
            if (const std::optional<CRopGroup> group = CRopGroup::read(*child))
                add(*group, state.forNode(*child));
            else if (isContainer(*child))
                scanForRops(*child, state.forNode(*child));
        }
    }

    void add(const CRopGroup& group, const CTransformState& state) {
        ++groups;
        if (!getRop(group.code)->usesDestination())
            return;
        ++destinationReaders;
        const DrunShapePtr pixels = getSourcePixels(group, state.matrix);
        if (pixels->isEmpty())
            return;
        const CDOMIntRect bounds = getBounds(*pixels);
        uniteRect(readArea, {double(bounds.x), double(bounds.y), double(bounds.width), double(bounds.height)});
        pixelsRead += double(bounds.width) * bounds.height;
    }
};

// Walks one page in painting order.
class CPageFlattener {
public:
    CPageFlattener(IDrunVexa& root, IAbort* abort, const shared_ptr<IDOMColorSpace>& space, const CRopScan& scan,
                   const DrunShapePtr& page)
        : m_root(root), m_abort(abort), m_space(space), m_groupsLeft(scan.groups),
          m_readersLeft(scan.destinationReaders), m_makesOnePicture(scan.needsOnePicture()) {
        const DrunShapePtr area = dizShapeIntersect(deviceBoundsOfRect(scan.readArea, Matrix()), page);
        if (!area->isEmpty())
            m_backdrop.emplace(root, space, getBounds(*area));
    }

    void flattenChildren(IDOMNode& parent, const Matrix& toDevice, const DrunShapePtr& clip) {
        for (shared_ptr<IDOMNode> child = parent.getFirstChild(); child && (m_groupsLeft || isMakingPicture());) {
            if (m_abort && m_abort->isAborted())
                throwError(errAborted);
            shared_ptr<IDOMNode> next = child->getNextSibling();
            if (isContainer(*child))
                enter(static_cast<IDOMGroup&>(*child), toDevice, clip);
            else
                paintIntoBackdrop(*child, toDevice, clip);
            if (isMakingPicture() && !m_readersLeft && parent.getNodeType() == eNodeFixedPage) {
                parent.insertChild(next ? next->previousSibling() : parent.lastChild(),
                                   m_backdrop->createPicture(toDevice), false);
                m_backdrop.reset();
            }
            child = std::move(next);
        }
    }

private:
    // The backdrop itself will stand for the results of all that read it.
    bool isMakingPicture() const { return m_makesOnePicture && m_backdrop; }

    void enter(IDOMGroup& group, const Matrix& outer, const DrunShapePtr& outerClip) {
        const Matrix toDevice = concat(group.getRenderTransform(), outer);
        const DrunShapePtr clip = CRopRenderer::createDeviceShape(group.getClip(), toDevice, outerClip);
        const std::optional<CRopGroup> rop = CRopGroup::read(group);
        if (!rop)
            return flattenChildren(group, toDevice, clip);

        --m_groupsLeft;
        shared_ptr<IDOMNode> result = flattenRopGroup(group, *rop, toDevice, clip);
        if (!result)
            result = IDOMGroup::create(&m_root);
        if (getRop(rop->code)->usesDestination())
            --m_readersLeft;
        paintIntoBackdrop(*result, toDevice, clip);
        if (group.getRenderTransform() != Matrix() || group.getClip()) {
            const shared_ptr<IDOMNode> place = IDOMGroup::create(&m_root, group.getRenderTransform(), group.getClip());
            place->appendChild(result);
            result = place;
        }
        group.parentNode()->replaceChild(&group, result);
    }

    // Null: nothing is seen of it.
    shared_ptr<IDOMNode> flattenRopGroup(IDOMGroup& node, const CRopGroup& group, const Matrix& toDevice,
                                         const DrunShapePtr& clip) {
        if (group.code == copyPaint && !group.isMasked()) {
            if (!group.paint)
                throwError(errUndefined);
            return node.extractChild(group.paint);
        }
        const DrunShapePtr area = dizShapeIntersect(getSourcePixels(group, toDevice), clip);
        if (area->isEmpty())
            return nullptr;
        if (shared_ptr<IDOMNode> result = findRopShortCut(&m_root, group))
            return result;
        CRopBuffer* const backdrop = getRop(group.code)->usesDestination() ? &m_backdrop->getPixels(*area) : nullptr;
        const CRopRaster raster{m_space, toDevice, getBounds(*area), backdrop};
        if (backdrop && isMakingPicture()) {
            if (!applyRopToBackdrop(m_root, group, raster, area))
                if (const shared_ptr<IDOMNode> result = computeRopResult(m_root, group, raster))
                    paintIntoBackdrop(*result, toDevice, clip);
            return nullptr;
        }
        shared_ptr<IDOMNode> result = computeRopResult(m_root, group, raster);
        if (result)
            dropWhatItHides(result, !group.isMasked(), toDevice, area);
        return result;
    }

    void dropWhatItHides(const shared_ptr<IDOMNode>& result, bool isOpaque, const Matrix& toDevice,
                         const DrunShapePtr& area) {
        // The shapes of text cost more than they are likely to save.
        const auto path = dynamicCast<IDOMPathNode>(result);
        DrunShapePtr shape = path ? makeShapeFromPath(&m_root, *path, toDevice, 96) : nullptr;
        shape = shape ? dizShapeIntersect(shape, area) : dizShapeEmpty();
        if (shape->isEmpty())
            return;
        if (isOpaque)
            for (const shared_ptr<IDOMNode>& hidden : m_results.takeHiddenNodes(*shape))
                hidden->parentNode()->replaceChild(hidden, IDOMGroup::create(&m_root));
        m_results.add(result, shape);
    }

    void paintIntoBackdrop(IDOMNode& node, const Matrix& toDevice, const DrunShapePtr& clip) {
        if (m_backdrop && (m_readersLeft || m_makesOnePicture))
            m_backdrop->paint(node, toDevice, clip);
    }

    IDrunVexa& m_root;
    IAbort* const m_abort; // or null
    const shared_ptr<IDOMColorSpace> m_space;
    uint32_t m_groupsLeft, m_readersLeft;
    const bool m_makesOnePicture;
    std::optional<CRopBackdrop> m_backdrop;
    CRopResults m_results;
};

class CRopFlattenerTransform : public CTransform<IRopFlattenerTransform> {
public:
    using CTransform::CTransform;

    void setResolution(uint32_t resolution) override {
        if (!resolution)
            throwError(errBadArguments);
        m_resolution = resolution;
    }

    bool hasWork(IDOMNode& content) override { return scan(content).groups > 0; }

    Node transform(Ref<IDOMNode> node, bool& changed, bool, const State&) override {
        checkAbort();
        if (!node)
            throwError(errBadArguments);
        changed = false;
        const auto page = dynamicCast<IDOMFixedPage>(node);
        const CRopScan found = page ? scan(*page) : CRopScan();
        if (!found.groups)
            return node;
        const DrunShapePtr pixels = deviceBoundsOfRect({0, 0, page->getWidth(), page->getHeight()}, getDeviceMatrix());
        CPageFlattener flattener(*getRoot(), getProgressMonitor()->getAbort().get(), chooseSpace(page), found, pixels);
        changed = true;
        flattener.flattenChildren(*page, getDeviceMatrix(), pixels);
        return node;
    }

private:
    Matrix getDeviceMatrix() const { return {m_resolution / 96.0, 0, 0, m_resolution / 96.0, 0, 0}; }

    CRopScan scan(IDOMNode& page) const {
        State state;
        state.matrix = getDeviceMatrix();
        CRopScan found;
        found.scanForRops(page, state);
        return found;
    }

    shared_ptr<IDOMColorSpace> chooseSpace(Ref<IDOMNode> page) const {
        const shared_ptr<CFlattenerGrayScanner> scanner =
            new CRCObjectSingle<CFlattenerGrayScanner>(getRoot(), nullptr);
        scanner->setProgressMonitor(getProgressMonitor());
        bool changed = false;
        scanner->transform(page, changed, true, State());
        if (scanner->foundColor())
            return IDOMColorSpaceDeviceRGB::create(getFactory());
        return IDOMColorSpaceDeviceGray::create(getFactory());
    }

    uint32_t m_resolution = 600;
};

} // namespace

shared_ptr<IRopFlattenerTransform> IRopFlattenerTransform::create(const shared_ptr<IDrunVexa>& root,
                                                                  const shared_ptr<IAbort>& abort) {
    return new CRCObjectSingle<CRopFlattenerTransform>(root, abort);
}

} // namespace DrunVexa
