/*
 * Builds a black and white copy of a page, in which black marks where flagged nodes show. A walk
 * over a cloned page gives each node a role, taken from its flag or else inherited through the
 * state's note, and strips it of opacity, blending and overprint. The role then decides the paint:
 * black for flagged content, white for solid colours that surely cover it, and none for what might
 * let it show through. Roles must be settled before a node's brushes are reached, since the brush
 * step reads them from the state.
 */
#include "transforms/maskpage.h"

#include "transforms/framework/transformcommon.h"

#include "common/libpack/imagecodec.h"
#include "controller/attempt.h"
#include "controller/values/edlhash.h"
#include "dom/nodes/domcharpathgroup.h"
#include "dom/domcollection.h"
#include "dom/geometry/domgeometry.h"
#include "dom/nodes/domform.h"
#include "dom/nodes/domglyphs.h"
#include "dom/nodes/domopacity.h"
#include "dom/paint/domfunction.h"
#include "dom/paint/domimagebrushimpl.h"
#include "dom/paint/dommaskedbrush.h"
#include "dom/paint/dommeshshading.h"
#include "dom/nodes/dompage.h"
#include "dom/nodes/dompath.h"
#include "dom/nodes/domsearch.h"
#include "dom/paint/domtilingbrush.h"
#include "dom/paint/domvisualbrush.h"
#include "dom/resources/domimage.h"
#include "dom/resources/domimagefilter.h"
#include "drunvexa/idrunvexa.h"
#include "drunvexa/renderparameters.h"

#include <algorithm>

using namespace DIZ;

namespace DrunVexa {

namespace {

// What a mark does to the mask.
enum class eRole {
    hides,       // if its paint is opaque, it takes its place out of the mask
    seesThrough, // what lies beneath still shows: it does nothing
    // Its paint turns black. A composited node keeps this role, and its contents inherit it.
    masks,
};

// Lives on the stack of CMaskMaker::transform and is reached through the state's note while the
// node's contents are processed, so nothing may hold on to it for longer.
struct CMark {
    eRole role;
    IDOMNode& node;
};

bool isFlagged(const IDOMNode& node) { return node.getFlags()->getFlag(nodeFlagMasked); }

// Returns true if an image that is painted once leaves none of the mark's area blank.
bool coversMark(const IDOMImageBrush& brush, IDOMNode& mark) {
    // A brush that tiles, or whose transform can't be inverted, counts as covering. Otherwise the
    // mark's bounds are brought into the brush's space and compared with the viewport. With a
    // viewport from x = 10 that is 100 wide, the margin is 0.1, so bounds from 9.9 to 110.1 still
    // count as covered.
    Matrix fromMark;
    if (brush.getTileMode() != eTileNone || !invertMatrix(brush.getTransform(), fromMark))
        return true;
    Rect area = mark.getBounds(false, false);
    transformRectBounds(fromMark, area);
    const Rect port = brush.getViewport();
    constexpr double close = 0.001; // This share of the image's size is left to rounding errors.
    const double marginX = close * port.width, marginY = close * port.height;
    return area.x >= port.x - marginX && area.x + area.width <= port.x + port.width + marginX &&
           area.y >= port.y - marginY && area.y + area.height <= port.y + port.height + marginY;
}

// Returns true if the mark was composited.
template<class Node> bool makeOpaque(Node& node) {
    // This has to be read before the setters below wipe it out.
    const bool composited = node.getOpacity() != 1 || node.getBlendMode() != eBlendNormal || node.getOpacityMask();
    node.setOpacity(1);
    node.setBlendMode(eBlendNormal);
    node.setOpacityMask(nullptr);
    return composited;
}

// Transfer functions and the like would change black and white.
void removeProperties(IDOMNode& node) {
    // The keys are gathered first, so that the node doesn't change while its enumerator is in use.
    std::vector<CEDLString> keys;
    CEDLString key;
    for (const auto all = node.getPropertyEnumerator(); all && all->getNext(&key);)
        keys.push_back(key);
    for (const CEDLString& each : keys)
        node.removeProperty(each);
}

// Lets the node simply cover what lies beneath it. True: it didn't before.
bool makePlain(IDOMNode& node) {
    removeProperties(node);
    switch (node.getNodeType()) {
    case eNodePath: {
        auto& path = static_cast<IDOMPathNode&>(node);
        // Read before the reset. In the return below makeOpaque stands first, because a true value
        // on the left would keep it from running.
        const bool overprints = path.getFillOverprint() || path.getStrokeOverprint();
        path.setFillOverprint(false);
        path.setStrokeOverprint(false);
        return makeOpaque(path) || overprints;
    }
    case eNodeGlyphs: {
        auto& run = static_cast<IDOMGlyphs&>(node);
        const bool overprints = run.getOverprint();
        run.setOverprint(false);
        return makeOpaque(run) || overprints;
    }
    case eNodeTransparencyGroup:
    case eNodeCanvas:
        return makeOpaque(static_cast<IDOMTransparencyGroup&>(node));
    case eNodeFormInstance:
        return makeOpaque(static_cast<IDOMFormInstance&>(node));
    default:
        return false;
    }
}

// Measures on the page, not in the node's own space: a filled bar 10 high under a scale of 0.1 is
// 1 thick and counts as a line, while one that ends up 4 thick doesn't. A path without a fill
// counts whatever its size.
bool isTextOrLine(IDOMNode& node, const Matrix& toPage) {
    if (node.getNodeType() == eNodeGlyphs)
        return true;
    if (node.getNodeType() != eNodePath)
        return false;
    constexpr double thickest = 4; // Rules of tables are often filled.
    Rect area = node.getBounds(true, true);
    transformRectBounds(toPage, area);
    return !static_cast<IDOMPathNode&>(node).getFill() || std::min(area.width, area.height) < thickest;
}

// Returns a function with the same inputs and one output, which is always 0.
shared_ptr<IDOMFunction> createZeroFunction(IEDLClassFactory* factory, const IDOMFunction& function) {
    IDOMSampledFunction::Data data;
    data.numInputs = function.getNumInputs();
    if (data.numInputs > 2)
        throwError(errBadBrush, "A shading's function has too many inputs");
    data.numOutputs = 1;
    data.bitsPerSample = 8;
    data.range = {0, 1};
    // The domain is taken over, so the function accepts the same inputs as before. Two samples for
    // each input are the corners of that domain: one input needs 2 bytes, two inputs need 4, and
    // resize fills them with 0.
    for (uint32_t i = 0; i < data.numInputs; ++i) {
        float min, max;
        function.getDomain(i, min, max);
        data.domain.push_back(min);
        data.domain.push_back(max);
        data.size.push_back(2);
    }
    data.samples.resize(1U << data.numInputs);
    return IDOMSampledFunction::create(factory, data);
}

// Edits the nodes it is given in place, so it must run on a copy of the page.
class CMaskMaker : public CTransform<ITransform> {
public:
    CMaskMaker(Ref<IDrunVexa> root, bool showsFineMarks)
        : CTransform(root, nullptr, {.type3Fonts = true, .stateInCacheKey = true}), m_showsFineMarks(showsFineMarks),
          m_black(IDOMSolidColorBrush::create(root.get(), createDeviceGrayColor(root.get(), 0))),
          m_white(IDOMSolidColorBrush::create(root.get(), createDeviceGrayColor(root.get(), 1))),
          m_blackPixel(createBlackPixel(root.get())) {}

    Node transform(Ref<IDOMNode> node, bool& changed, bool descend, const State& state) override {
        // A flag wins over whatever is inherited, so a flagged node inside a see-through group
        // still masks.
        eRole role = isFlagged(*node) ? eRole::masks : getRole(state);
        const bool isFine = m_showsFineMarks && role == eRole::hides && isTextOrLine(*node, state.matrix);
        // makePlain comes first in the condition because it must run for each node, whatever its
        // role. Only a hiding node is demoted: one at half opacity, for example, lets the masked
        // node below shine through and so must not paint white.
        if ((makePlain(*node) || isFine) && role == eRole::hides)
            role = eRole::seesThrough;
        State inside = state;
        CMark mark{role, *node};
        inside.note = &mark;
        Node result = CTransform::transform(node, changed, descend, inside);
        changed = true;
        return result;
    }

    Brush transformBrush(Ref<IDOMBrush> brush, eBrushUse use, const State& state) override {
        const eBrushType type = brush->getBrushType();
        // Without a brush the mark paints nothing, and the black beneath it stays. That happens to
        // see-through marks and also to hiding ones whose paint isn't a plain opaque colour.
        if (getRole(state) != eRole::masks)
            return getRole(state) == eRole::hides && isSurelyOpaque(*brush) ? m_white : nullptr;
        if (type == eNullBrush)
            return brush;
        // If the mask isn't soft, its shape is kept and only the brush under it is handed on. A
        // soft mask falls through to the steps below, which blacken the whole area of the image.
        if (type == eMaskedBrush &&
            !attempt([&] { return static_cast<IDOMMaskedBrush&>(*brush).isSoftMask(getFactory()); }))
            return transformSubBrush(staticCast<IDOMMaskedBrush>(brush), state);
        if (const auto shading = dynamicCast<IDOMShadingPatternBrush>(brush))
            return attempt([&] { return blacken(*shading); });
        // Null, as for an image with alpha, leads on to the coarser answers below.
        if (type == eImageBrush)
            if (const Brush black = attempt([&] { return blacken(static_cast<IDOMImageBrush&>(*brush)); }))
                return black;
        // Plain black would fill the whole mark, even where the image doesn't reach.
        if (const auto image = dynamicCast<IDOMImageBrush>(brush);
            image && !coversMark(*image, state.note.get<CMark>()->node))
            return createBlackPatch(image->getViewport(), image->getTransform());
        if (type != eTilingPatternBrush && type != eVisualBrush)
            return m_black;
        // The copy keeps the changes below away from a brush that other nodes may share.
        const Brush result = CTransform::transformBrush(brush, use, state);
        const Brush copy = result ? cloneObject(*result, getFactory()) : nullptr;
        if (copy)
            copy->setOpacity(1);
        // Such a pattern takes its colour from here and not from its cell.
        if (const auto pattern = dynamicCast<IDOMTilingPatternBrush>(copy); pattern && pattern->getPatternColor())
            pattern->setPatternColor(m_black->getColor());
        return copy;
    }

    // One brush can turn white under one mark, black under another and vanish under a third, so
    // cached results must be kept apart by role.
    void hashState(uint64_t& key, const State& state) override { hashValue(getRole(state), key); }

private:
    // A shading may end within what it fills, so only its colours change.
    Brush blacken(IDOMShadingPatternBrush& brush) {
        const shared_ptr<IDOMShadingPatternBrush> copy = cloneObject(brush, getFactory());
        if (copy->getColorSpace()->getColorSpaceType() == eColorSpaceIndexed)
            copy->removeIndexedColorSpace(getFactory());
        const shared_ptr<IDOMColorSpace> gray = m_black->getColor()->getColorSpace();
        // A function feeds the colour space, so both change together: one output that is 0 is
        // black in gray. Meshes without a function carry colours at their vertices, which are
        // converted instead.
        if (const shared_ptr<IDOMFunction> function = copy->getFunction()) {
            copy->setFunction(createZeroFunction(getFactory(), *function));
            copy->setColorSpace(gray);
        } else {
            const ConvertColorValues toBlack = [](uint32_t count, const float*, float* converted) {
                std::fill_n(converted, count, 0.0F);
            };
            dynamic_cast<IDOMShadingPatternType4567Brush&>(*copy).convertVertices(gray, toBlack);
        }
        // A background is only replaced, never added, since it would paint beyond the shading's
        // own extent.
        if (copy->getBackground())
            copy->setBackground(m_black->getColor());
        copy->setOpacity(1);
        return copy;
    }

    // An image leaves out the pixels whose centres it doesn't reach, and what its own mask hides. Returns null for an
    // image with alpha.
    Brush blacken(IDOMImageBrush& brush) const {
        IEDLClassFactory* const factory = getFactory();
        const shared_ptr<IDOMImage> source = brush.getImageSource();
        const shared_ptr<IImageFrame> frame = source->getImageFrame(factory);
        if (frame->hasAlpha())
            return nullptr;
        const shared_ptr<IDOMImageBrush> copy = cloneObject(brush, factory);
        copy->setOpacity(1);
        // A mask in an extra channel, or a viewbox other than the whole image, ties the result to
        // the source's own pixels, so the source is kept and only its colours are filtered.
        if (frame->hasExtraChannel() || !(brush.getViewbox() == getImageViewbox(factory, *source))) {
            const shared_ptr<IDOMImageFilter> toBlack =
                IDOMImagePermuteFilter::create(factory, m_black->getColor()->getColorSpace(), {-1});
            copy->setImageSource(IDOMFilteredImage::create(factory, source, toBlack));
        } else { // A single pixel looks the same, and large images take long to decode.
            copy->setImageSource(m_blackPixel);
            // The viewbox refers to the image source and must follow it. The viewport stays, so
            // the pixel is stretched over the place of the old image.
            copy->setViewbox(getImageViewbox(factory, *m_blackPixel));
        }
        return copy;
    }

    // Returns a brush that is black in the rectangle and paints nothing around it.
    Brush createBlackPatch(const Rect& rect, const Matrix& transform) const {
        // The rectangle serves as both viewbox and viewport, so the patch keeps its size and only
        // the transform moves it.
        const Node patch =
            IDOMPathNode::create(getFactory(), IDOMPathGeometry::createFromRect(getFactory(), rect), m_black);
        return IDOMVisualBrush::create(getFactory(), patch, rect, rect, transform);
    }

    static eRole getRole(const State& state) {
        const CMark* const mark = state.note.get<CMark>();
        return mark ? mark->role : eRole::hides;
    }

    static bool isSurelyOpaque(const IDOMBrush& brush) {
        // The cast below relies on isOpaqueColor being true for solid colour brushes only.
        if (!isOpaqueColor(brush))
            return false;
        // Spot colours may be dropped, or paint nothing.
        const shared_ptr<IDOMColor> color = static_cast<const IDOMSolidColorBrush&>(brush).getColor();
        return color->getColorSpace()->getColorSpaceType() != eColorSpaceDeviceN;
    }

    static shared_ptr<IDOMImage> createBlackPixel(IEDLClassFactory* factory) {
        IDOMTrivialImage::Data data;
        data.space = IDOMColorSpaceDeviceGray::create(factory);
        data.width = data.height = 1;
        data.bitsPerComponent = 8;
        data.rowBytes = 1;
        data.samples = {0};
        return createFromRecord<IDOMImage>(factory, classid::CDOMTrivialImage, data);
    }

    const bool m_showsFineMarks;
    // Many nodes share these objects, so they must not be changed once they are built.
    const shared_ptr<IDOMSolidColorBrush> m_black, m_white;
    const shared_ptr<IDOMImage> m_blackPixel;
};

} // namespace

bool hasMaskedNode(IDOMFixedPage& page) { return containsNode(page, isFlagged); }

shared_ptr<IDOMFixedPage> makeMaskPage(const shared_ptr<IDrunVexa>& root, IDOMFixedPage& page, bool showsFineMarks) {
    const auto mask = staticCast<IDOMFixedPage>(page.cloneTree(root.get()));
    mask->setPageGroup(nullptr);
    const shared_ptr<ITransform> maker = new CRCObjectSingle<CMaskMaker>(root, showsFineMarks);
    bool changed = false;
    // The returned node is not used: the page itself is edited in place.
    maker->transform(mask, changed);
    return mask;
}

} // namespace DrunVexa
