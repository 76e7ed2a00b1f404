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

// Operations that spread over more pixels than this, which is an A2 sheet at 600 dpi, are computed on coarser ones.
constexpr double mostPixels = 140e6;
constexpr int32_t longestSide = 500000; // shapes reach no farther
// Even the smallest image takes some 15 kB, and a page of text may have ten times as many.
constexpr uint32_t mostImages = 4000;

bool isPlainPaint(const CRopGroup& group) { return group.code == ropCopyPaint && !group.isMasked(); }
bool isReader(const CRopGroup& group) { return getRop(group.code)->usesDestination(); }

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
        if ((indexed ? indexed->getUnderlyingSpace() : space)->getColorSpaceType() != eColorSpaceDeviceGray)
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

// What the ROP groups of a page need. Readers are the groups whose code depends on the destination.
struct CRopScan {
    DrunShapePtr page = dizShapeEmpty();
    uint32_t groups = 0, readers = 0;
    DrunShapePtr area = dizShapeEmpty();     // the rectangle around all groups
    DrunShapePtr readArea = dizShapeEmpty(); // the rectangle around all readers
    double pixelsRead = 0;                   // by all readers together

    // Drivers clip by inverting an area, painting a shape and inverting again, and may do so thousands of times. The
    // results would then be many times as large as the one picture that they end in.
    bool needsOnePicture() const {
        constexpr double mostLayers = 4;
        constexpr uint32_t fewestReaders = 100;
        return readers >= fewestReaders && pixelsRead > mostLayers * countPixelsInBounds(*readArea);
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
        if (isPlainPaint(group))
            return;
        const DrunShapePtr pixels = dizShapeIntersect(getSourcePixels(group, state.matrix), page);
        area = uniteBounds(*area, *pixels);
        if (isReader(group)) {
            ++readers;
            readArea = uniteBounds(*readArea, *pixels);
            pixelsRead += countPixelsInBounds(*pixels);
        }
    }
};

// Walks one page in painting order, and gives each group the cheapest result that looks right: a masked image at its
// own resolution, the source in a solid colour, or the source filled with an image of computed pixels. There may be
// `mostImages` such images, with as many pixels as the page; further operations are merged in the backdrop. So however
// many operations a page has, its computed images stay within a few times its own size.
class CPageFlattener {
public:
    CPageFlattener(IDrunVexa& root, IAbort* abort, const shared_ptr<IDOMColorSpace>& space, const CRopScan& scan)
        : m_root(root), m_abort(abort), m_context{root, space}, m_groupsLeft(scan.groups), m_readersLeft(scan.readers),
          m_imagePixelsLeft(countPixelsInBounds(*scan.page)), m_mergesAllReaders(scan.needsOnePicture()),
          m_backdrop(m_context, getBounds(*scan.area), scan.readArea) {
        if (m_mergesAllReaders)
            m_backdrop.mergeReadArea();
    }

    void flattenChildren(IDOMNode& parent, const Matrix& toDevice, const DrunShapePtr& clip) {
        for (shared_ptr<IDOMNode> child = parent.getFirstChild(); child && (m_groupsLeft || owesPicture());) {
            if (m_abort && m_abort->isAborted())
                throwError(errAborted);
            shared_ptr<IDOMNode> next = child->getNextSibling();
            if (isContainer(*child))
                enter(static_cast<IDOMGroup&>(*child), toDevice, clip);
            else
                m_backdrop.paint(*child, toDevice, clip);
            if (owesPicture() && !mayMergeMore() && parent.getNodeType() == eNodeFixedPage)
                insertPicture(parent, next.get(), toDevice);
            child = std::move(next);
        }
    }

private:
    bool owesPicture() const { return !m_backdrop.getMergedArea()->isEmpty(); }
    bool mergesAllImages() const { return m_imagePixelsLeft < 0 || m_imagesMade > mostImages; }
    bool mayMergeMore() const { return mergesAllImages() ? m_groupsLeft > 0 : m_readersLeft > 0; }

    void insertPicture(IDOMNode& page, IDOMNode* before, const Matrix& toDevice) {
        const DrunShapePtr area = m_backdrop.getMergedArea();
        const shared_ptr<IDOMPathNode> picture = m_backdrop.takePicture(toDevice);
        if (picture->getFill()->getBrushType() != eMaskedBrush)
            dropResultsInside(*area);
        page.insertChild(before ? before->previousSibling() : page.lastChild(), picture, false);
    }

    void enter(IDOMGroup& group, const Matrix& outer, const DrunShapePtr& outerClip) {
        const Matrix toDevice = concat(group.getRenderTransform(), outer);
        const DrunShapePtr clip = CRopRenderer::createDeviceShape(group.getClip(), toDevice, outerClip);
        const std::optional<CRopGroup> rop = CRopGroup::read(group);
        if (!rop)
            return flattenChildren(group, toDevice, clip);

        --m_groupsLeft;
        if (isReader(*rop) && --m_readersLeft == 0)
            m_backdrop.endReading();
        shared_ptr<IDOMNode> result = flattenRopGroup(group, *rop, toDevice, clip);
        if (!result)
            result = IDOMGroup::create(&m_root);
        if (group.getRenderTransform() != Matrix() || group.getClip()) {
            const shared_ptr<IDOMNode> place = IDOMGroup::create(&m_root, group.getRenderTransform(), group.getClip());
            place->appendChild(result);
            result = place;
        }
        group.parentNode()->replaceChild(&group, result);
    }

    // Brings the backdrop up to date, too. Returns null if the group needs no node.
    shared_ptr<IDOMNode> flattenRopGroup(IDOMGroup& node, const CRopGroup& group, const Matrix& toDevice,
                                         const DrunShapePtr& clip) {
        shared_ptr<IDOMNode> result;
        if (isPlainPaint(group)) {
            if (!group.paint)
                throwError(errUndefined);
            result = node.extractChild(group.paint);
        } else {
            const DrunShapePtr area = dizShapeIntersect(getSourcePixels(group, toDevice), clip);
            if (area->isEmpty())
                return nullptr;
            result = m_shortCuts.find(group);
            if (!result)
                return computeResult(group, toDevice, area);
        }
        m_backdrop.paint(*result, toDevice, clip);
        return result;
    }

    shared_ptr<IDOMNode> computeResult(const CRopGroup& group, const Matrix& toDevice, const DrunShapePtr& area) {
        CRopOperation operation(m_context, group, toDevice, area);
        if (operation.changesNothing())
            return nullptr;
        if (m_mergesAllReaders && isReader(group)) {
            m_backdrop.merge(operation, *operation.getSeamlessShape());
            return nullptr;
        }
        if (operation.getShape()->isEmpty())
            return nullptr;
        shared_ptr<IDOMNode> result = operation.findSolidResult(m_backdrop.getPixels());
        if (!result) {
            m_imagePixelsLeft -= countPixelsInBounds(*operation.getImageArea());
            ++m_imagesMade;
        }
        if (!result && mergesAllImages()) {
            m_backdrop.merge(operation, *operation.getShape());
            return nullptr;
        }
        if (!group.isMasked() && group.source->getNodeType() != eNodeGlyphs)
            dropResultsInside(*operation.getShape());
        if (!result) {
            result = operation.createImageResult(m_backdrop.getPixels());
            m_results.add(result, operation.getShape());
        }
        m_backdrop.paint(operation);
        return result;
    }

    void dropResultsInside(const DrunShape& shape) {
        for (const shared_ptr<IDOMNode>& hidden : m_results.takeHiddenNodes(shape))
            hidden->parentNode()->replaceChild(hidden, IDOMGroup::create(&m_root));
    }

    IDrunVexa& m_root;
    IAbort* const m_abort; // or null
    CRopPaintContext m_context;
    uint32_t m_groupsLeft, m_readersLeft;
    double m_imagePixelsLeft;
    uint32_t m_imagesMade = 0;
    const bool m_mergesAllReaders;
    CRopBackdrop m_backdrop;
    CRopResults m_results;
    CRopShortCuts m_shortCuts{&m_root};
};

class CRopFlattenerTransform : public CTransform<IRopFlattenerTransform> {
public:
    using CTransform::CTransform;

    void setResolution(uint32_t resolution) override {
        if (!resolution)
            throwError(errBadArguments);
        m_resolution = resolution;
    }

    bool hasWork(IDOMNode& content) override { return scan(content, Matrix(), dizShapeEmpty()).groups > 0; }

    Node transform(Ref<IDOMNode> node, bool& changed, bool, const State&) override {
        checkAbort();
        if (!node)
            throwError(errBadArguments);
        changed = false;
        const auto page = dynamicCast<IDOMFixedPage>(node);
        if (!page)
            return node;
        Matrix toDevice;
        CRopScan found;
        double scale = m_resolution / 96.0;
        do {
            toDevice = {scale, 0, 0, scale, 0, 0};
            found = scan(*page, toDevice, deviceBoundsOfRect({0, 0, page->getWidth(), page->getHeight()}, toDevice));
            scale /= 2;
        } while (countPixelsInBounds(*found.area) > mostPixels ||
                 std::max(found.area->x1, found.area->y1) > longestSide);
        if (!found.groups)
            return node;
        CPageFlattener flattener(*getRoot(), getProgressMonitor()->getAbort().get(), chooseSpace(page), found);
        changed = true;
        flattener.flattenChildren(*page, toDevice, found.page);
        return node;
    }

private:
    static CRopScan scan(IDOMNode& content, const Matrix& toDevice, const DrunShapePtr& page) {
        State state;
        state.matrix = toDevice;
        CRopScan found{.page = page};
        found.scanForRops(content, state);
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
