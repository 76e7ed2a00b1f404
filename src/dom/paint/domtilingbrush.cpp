/*
 * Implements a brush that repeats a cell of nodes at fixed steps, and its conversions to other
 * brushes. A brush starts as a Data record, which the factory functions fill and pass to
 * createFromRecord() with the class's ID. The accessors then read and write that record. The
 * conversions leave the brush alone: they clone its nodes into a new tree and build a new brush
 * around that. The tile copies at the end use the same record to make patterns whose cells meet
 * without gaps.
 */
#include "dom/paint/domtilingbrush.h"

#include "dom/paint/dombrushimpl.h"
#include "dom/paint/domcolor.h"
#include "dom/paint/domcolorspace.h"
#include "dom/geometry/domgeometry.h"
#include "dom/nodes/domgroup.h"
#include "dom/domhooks.h"
#include "dom/nodes/dompath.h"
#include "dom/domregister.h"
#include "dom/nodes/domroots.h"
#include "dom/paint/domvisualbrush.h"

namespace DIZ {

DOM_RECORD_BODY(IDOMTilingPatternBrush::Data, Data);

class CDOMTilingPatternBrush : public CDOMTransformableBrushImpl<IDOMTilingPatternBrush> {
public:
    const CClassID& getClassID() const override { return classid::CDOMTilingPatternBrush; }
    eBrushType getBrushType() const override { return eTilingPatternBrush; }
    // Gives no hash for a pattern without a visual, or with a colour or visual that can't be
    // hashed. The state has changed even then, so it is of no use after a false result.
    bool hashInto(uint64_t& state) override {
        Data data = getData();
        const CDOMBox& box = data.boundingBox;
        hashBytes("Tiling", 6, state);
        hashFields(state, data.opacity, data.patternType, box.llx, box.lly, box.urx, box.ury, data.xStep, data.yStep,
                   data.paintType, data.tilingType);
        hashMatrix(data.transform, state);
        return hashOptional(data.patternColor, state) && data.visual && hashNode(*data.visual, true, true, state);
    }

    uint8_t getPatternType() const override { return get(&Data::patternType); }
    CDOMBox getBBox() const override { return get(&Data::boundingBox); }
    void setBBox(const CDOMBox& box) override { set(&Data::boundingBox, box); }
    void getStep(float& xStep, float& yStep) const override {
        // Both steps are read under one lock, so that a caller can't get one from before a
        // setStep() and the other from after it.
        CEDLLock lock(m_lock);
        xStep = m_data.xStep;
        yStep = m_data.yStep;
    }
    void setStep(float xStep, float yStep) override {
        CEDLLock lock(m_lock);
        m_data.xStep = xStep;
        m_data.yStep = yStep;
    }
    ePaintType getPaintType() const override { return get(&Data::paintType); }
    // Refuses ePaintTypeNone, which is only the record's initial value. The pattern colour isn't
    // touched, so whoever changes a pattern to eUncolored must see that it has one.
    void setPaintType(ePaintType type) override {
        if (type != eColored && type != eUncolored)
            throwError(errBadArguments);
        set(&Data::paintType, type);
    }
    eTilingType getTilingType() const override { return get(&Data::tilingType); }
    void setTilingType(eTilingType type) override {
        if (type < eConstantSpacing || type > eConstantSpacingFaster)
            throwError(errBadArguments);
        set(&Data::tilingType, type);
    }
    shared_ptr<IDOMColor> getPatternColor() const override {
        // A colour may still be in the record after a change to eColored. It is ignored here
        // rather than removed.
        if (getPaintType() != eUncolored)
            return nullptr;
        return require(&Data::patternColor, "Tiling pattern with paint type 2 has no pattern color");
    }
    void setPatternColor(const shared_ptr<IDOMColor>& color) override { setRequired(&Data::patternColor, color); }
    shared_ptr<IDOMNode> getVisual() const override { return require(&Data::visual, "Tiling pattern has no visual"); }
    void setVisual(const shared_ptr<IDOMNode>& visual) override { setRequired(&Data::visual, visual); }

    shared_ptr<IDOMVisualBrush> getEquivalentVisualBrush(IEDLClassFactory* factory) override;
    shared_ptr<IDOMTilingPatternBrush> getColoredTilingBrush(IEDLClassFactory* factory) override;
};

shared_ptr<IDOMVisualBrush> CDOMTilingPatternBrush::getEquivalentVisualBrush(IEDLClassFactory* factory) {
    requireFactory(factory);
    CEDLLock lock(m_lock);
    const Rect cell = m_data.boundingBox.toRect();
    // The tiles of a visual brush lie side by side and can't overlap. A cell 10 wide with a step
    // of 8 would reach 2 into its neighbour, so there is no equivalent. With a step of 12 it fits
    // and leaves a gap of 2.
    if (cell.width > m_data.xStep || cell.height > m_data.yStep)
        return nullptr;
    // The tile starts at the cell's corner but measures one step each way, so any gap between the
    // cells becomes an empty strip within the tile.
    Rect tile{cell.x, cell.y, m_data.xStep, m_data.yStep};

    auto cellGeometry = IDOMPathGeometry::createFromRect(factory, cell);
    // The group is clipped to the cell. Otherwise content beyond the bounding box would show in
    // the gap, which belongs to the tile too.
    auto inner = IDOMGroup::create(factory, Matrix(), cellGeometry);
    shared_ptr<IDOMNode> content = getVisual();
    // The copies go below a new root, so only the children of an old root are taken. Any other
    // node is copied whole.
    if (content->getNodeType() == eNodeVisualRoot) {
        for (IDOMNode* child = content->firstChild(); child; child = child->nextSibling())
            child->cloneTreeInto(factory, inner);
    } else {
        content->cloneTreeInto(factory, inner);
    }
    shared_ptr<IDOMNode> root = IDOMVisualRoot::create(factory);
    root->appendChild(inner);
    root->markTreeComplete();

    if (m_data.paintType == eUncolored) {
        // The content becomes a stencil for the colour.
        shared_ptr<IDOMColor> color = m_data.patternColor;
        if (!color)
            color = IDOMColor::createOneComponent(factory, IDOMColorSpacesGray::create(factory), 1, 0);
        auto path = IDOMPathNode::create(factory, cellGeometry, IDOMSolidColorBrush::create(factory, color));
        // A path that fills the cell with the colour is masked by the content, so the colour shows
        // just where the content paints. The mask has equal viewbox and viewport and thus lies on
        // the path unscaled. The old root lives on in the mask, and a new one takes its place.
        path->setOpacityMask(IDOMVisualBrush::create(factory, root, tile, tile));
        path->markComplete();
        root = IDOMVisualRoot::create(factory);
        root->appendChild(path);
        root->markComplete();
    }
    // The transform and the opacity go to this outer brush alone. If the mask had them as well,
    // they would apply twice.
    return IDOMVisualBrush::create(factory, root, tile, tile, m_data.transform, m_data.opacity, eTileTile);
}

shared_ptr<IDOMTilingPatternBrush> CDOMTilingPatternBrush::getColoredTilingBrush(IEDLClassFactory* factory) {
    requireFactory(factory);
    Data data = getData();
    // Everything but eUncolored comes back as it is, even ePaintTypeNone.
    if (data.paintType != eUncolored)
        return this;
    if (!data.patternColor)
        throwError(errBadBrush, "Uncolored (paint type 2) tiling pattern has no color set");
    if (!data.visual)
        throwError(errBadBrush, "Tiling pattern brush has no visual set");
    // The colouring itself is done by a hook, which may not be set. This is checked before the
    // tree is cloned for it.
    if (!domHooks.applyPatternColor)
        throwError(errUnsupported);
    // The colour leaves the record, since the new pattern is a coloured one and those have none.
    shared_ptr<IDOMColor> color = std::move(data.patternColor);
    data.patternColor.reset();
    data.paintType = eColored;
    // The hook gets a clone, so this brush keeps its uncoloured visual. What it returns may be
    // another node and becomes the new visual.
    data.visual = domHooks.applyPatternColor(factory, data.visual->cloneTree(factory), color);
    if (!data.visual)
        throwError(errGeneral, "Internal Error: Unexpected null result from applying color to an uncolored tiling "
                               "pattern brush");
    return createFromRecord<IDOMTilingPatternBrush>(factory, classid::CDOMTilingPatternBrush, data);
}

shared_ptr<IDOMTilingPatternBrush>
IDOMTilingPatternBrush::create(IEDLClassFactory* factory, const shared_ptr<IDOMNode>& visual, const Rect& rect,
                               ePaintType paintType, const shared_ptr<IDOMColor>& patternColor, float xStep,
                               float yStep, eTilingType tilingType, const Matrix& transform) {
    // A colour for a coloured pattern is an error here, not something to ignore. The steps aren't
    // checked.
    if (!factory || !visual || rect.isEmpty() || (patternColor && paintType == eColored))
        throwError(errBadArguments);
    Data data;
    // The record holds corners, not sizes: a rectangle at 2, 3 that measures 10 by 20 becomes {2,
    // 3, 12, 23}.
    data.boundingBox = {rect.x, rect.y, rect.x + rect.width, rect.y + rect.height};
    data.xStep = xStep;
    data.yStep = yStep;
    data.paintType = paintType;
    data.tilingType = tilingType;
    data.transform = transform;
    data.patternColor = patternColor;
    if (paintType == eUncolored && !patternColor)
        data.patternColor = createDeviceGrayColor(factory, 0);
    data.visual = visual;
    return createFromRecord<IDOMTilingPatternBrush>(factory, classid::CDOMTilingPatternBrush, data);
}

shared_ptr<IDOMTilingPatternBrush> CDOMTileCopies::createPattern(IEDLClassFactory* factory,
                                                                 const shared_ptr<IDOMNode>& cell,
                                                                 const Matrix& transform, float opacity) const {
    // Fills the record directly because create() has no parameter for the opacity.
    IDOMTilingPatternBrush::Data data;
    data.opacity = opacity;
    data.boundingBox = {0, 0, width, height};
    // The steps equal the size of the box, so the cells touch but neither overlap nor leave gaps.
    // The transform must bring the cell's units to their real size.
    data.xStep = width;
    data.yStep = height;
    data.paintType = IDOMTilingPatternBrush::eColored;
    data.tilingType = IDOMTilingPatternBrush::eNoDistortion;
    data.transform = transform;
    data.visual = cell;
    return createFromRecord<IDOMTilingPatternBrush>(factory, classid::CDOMTilingPatternBrush, data);
}

shared_ptr<IDOMNode> CDOMTileCopies::createFilledCell(IEDLClassFactory* factory,
                                                      const shared_ptr<IDOMBrush>& brush) const {
    const auto cell = IDOMGroup::create(factory);
    const auto tile = IDOMPathGeometry::createFromRect(factory, {0, 0, 1, 1});
    // Each copy is a path node of its own with its own transform, but they all use the same unit
    // square and brush.
    for (const Matrix& transform : transforms)
        cell->appendChild(IDOMPathNode::create(factory, tile, brush, transform));
    // The nodes were appended without being marked, so the whole tree is marked once the last one
    // is in.
    cell->markTreeComplete();
    return cell;
}

CDOMClasses tilingBrushClasses() {
    // The rows are static, so they remain valid after the function has returned.
    static constexpr CClassRow rows[] = {{classid::CDOMTilingPatternBrush, createClass<CDOMTilingPatternBrush>}};
    return rows;
}

} // namespace DIZ
