/*
 * Implements a brush that paints with a tree of nodes, and turns its tiled forms into simpler
 * ones. Both conversions build a cell in which one tile measures 1 by 1, with the mirror images
 * that the tile mode needs beside it. A matrix then takes the unit square to the viewport,
 * followed by the brush's own transform. The tiling pattern is kept for later calls until the
 * brush changes, while the visual brush is made anew each time.
 */
#include "dom/paint/domvisualbrush.h"

#include "dom/paint/dombrushimpl.h"
#include "dom/geometry/domgeometry.h"
#include "dom/nodes/domgroup.h"
#include "dom/domregister.h"
#include "dom/paint/domtilingbrush.h"

#include "controller/hostservices.h"

namespace DIZ {

DOM_RECORD_BODY(IDOMVisualBrush::Data, Data);

class CDOMVisualBrush : public CDOMTransformableBrushImpl<IDOMVisualBrush> {
public:
    const CClassID& getClassID() const override { return classid::CDOMVisualBrush; }
    eBrushType getBrushType() const override { return eVisualBrush; }
    bool hashInto(uint64_t& state) override {
        // Hashes the record only. The kept tiling brush follows from it and adds nothing.
        Data data = getData();
        hashBytes("VisualBrush", 11, state);
        hashFields(state, data.opacity, data.tileMode, data.viewboxUnits, data.viewportUnits);
        hashRect(data.viewbox, state);
        hashRect(data.viewport, state);
        hashMatrix(data.transform, state);
        return data.visual && hashNode(*data.visual, true, true, state);
    }

    eTileMode getTileMode() const override { return get(&Data::tileMode); }
    void setTileMode(eTileMode mode) override { set(&Data::tileMode, mode); }
    int32_t getViewboxUnits() const override { return get(&Data::viewboxUnits); }
    void setViewboxUnits(int32_t units) override { set(&Data::viewboxUnits, units); }
    int32_t getViewportUnits() const override { return get(&Data::viewportUnits); }
    void setViewportUnits(int32_t units) override { set(&Data::viewportUnits, units); }
    Rect getViewbox() const override { return get(&Data::viewbox); }
    void setViewbox(const Rect& viewbox) override { set(&Data::viewbox, viewbox); }
    Rect getViewport() const override { return get(&Data::viewport); }
    void setViewport(const Rect& viewport) override { set(&Data::viewport, viewport); }
    shared_ptr<IDOMNode> getVisual() const override { return require(&Data::visual, "Visual Brush has no visual"); }
    void setVisual(const shared_ptr<IDOMNode>& visual) override { setRequired(&Data::visual, visual); }

    shared_ptr<IDOMTilingPatternBrush> getEquivalentTilingBrush(IEDLClassFactory* factory) override {
        requireFactory(factory);
        // The lock is held from the check to the assignment, so two threads can't both build the
        // pattern and no setter can change the record halfway.
        CEDLLock lock(m_lock);
        if (m_data.tileMode == eTileNone)
            throwError(errGeneral, "Attempting to get an equivalent tiling brush where the visual brush is not tiling");
        // Later callers get the brush that was made with the first caller's factory, whatever
        // factory they pass.
        if (m_tilingBrush)
            return m_tilingBrush;
        const CDOMTileCopies copies(m_data.tileMode);
        m_tilingBrush = copies.createPattern(factory, createTile(factory, m_data, copies),
                                             concat(placement(m_data), m_data.transform), m_data.opacity);
        return m_tilingBrush;
    }

    shared_ptr<IDOMVisualBrush> getEquivalentVisualBrush(IEDLClassFactory* factory) override {
        if (!factory)
            throwError(errUndefined);
        Data data = getData();
        // These two modes have no mirror images, so the brush already is its own equivalent.
        if (data.tileMode == eTileNone || data.tileMode == eTileTile)
            return this;
        CDOMTileCopies copies(data.tileMode);
        // The cell serves as viewbox and viewport alike, so nothing is scaled here. The matrix
        // does all the placing.
        Rect cell{0, 0, copies.width, copies.height};
        return create(factory, createTile(factory, data, copies), cell, cell, concat(placement(data), data.transform),
                      data.opacity, eTileTile);
    }

protected:
    // Drops the kept pattern, which would otherwise go on showing the old record. It takes no lock
    // itself.
    void changed() override { m_tilingBrush.reset(); }

private:
    // Returns the matrix from the unit square to the viewport.
    static Matrix placement(const Data& data) {
        // A viewport at 10, 20 that measures 50 by 40 takes the point 0, 0 to 10, 20 and the point
        // 1, 1 to 60, 60.
        const Rect& port = data.viewport;
        return {port.width, 0, 0, port.height, port.x, port.y};
    }
    // Makes the cell of the visual and its mirror images, in which a tile measures 1 by 1.
    static shared_ptr<IDOMNode> createTile(IEDLClassFactory* factory, const Data& data, const CDOMTileCopies& copies) {
        if (!data.visual)
            throwError(errBadBrush, "Visual Brush has no visual");
        const Rect &box = data.viewbox, &port = data.viewport;
        Matrix toPort, toUnit;
        // An empty box would mean a division by zero or a scale of nothing, so the matrix stays as
        // it was constructed.
        if (box.width > 0 && port.width > 0 && box.height > 0 && port.height > 0) {
            double x = port.width / box.width, y = port.height / box.height;
            // Scales the viewbox to the viewport's size and then moves its corner there. From 10
            // to 30 in the viewbox to 0 to 40 in the viewport, the scale is 2 and the offset 0 - 2
            // * 10 = -20, so 10 lands at 0 and 30 at 40.
            toPort = {x, 0, 0, y, port.x - x * box.x, port.y - y * box.y};
        }
        // A viewport without width or height has no inverse. That is reported but isn't an error,
        // and the cell is still built.
        if (!invertMatrix(placement(data), toUnit))
            dizDebugMessage("DIZ::CDOMVisualBrush::createSimpleTile", "Invisible visual brush!");

        // What reaches beyond the box is cut off by the cell, but it would still cover the mirror images in there.
        const bool isCutByCell = box == port && copies.transforms.size() == 1;
        // The matrix leads from the visual to the viewport and on to the unit square. The clip is
        // the viewbox because it is given in the visual's coordinates.
        auto inner = IDOMGroup::create(factory, concat(toPort, toUnit),
                                       isCutByCell ? nullptr : IDOMPathGeometry::createFromRect(factory, box));
        data.visual->cloneTreeInto(factory, inner);
        inner->markComplete();
        auto tile = IDOMGroup::create(factory);
        tile->appendChild(inner);
        // The loop starts at 1 because the inner group, added without a further transform, stands
        // for the first copy.
        for (uint32_t i = 1; i < copies.transforms.size(); ++i) {
            auto mirror = IDOMGroup::create(factory, copies.transforms[i]);
            // The clone brings its clip and matrix along, so the mirror group only has to add its
            // own transform.
            inner->cloneTreeInto(factory, mirror);
            mirror->markComplete();
            tile->appendChild(mirror);
        }
        tile->markComplete();
        return tile;
    }

    shared_ptr<IDOMTilingPatternBrush> m_tilingBrush; // This is the equivalent, once somebody has asked for it.
};

shared_ptr<IDOMVisualBrush> IDOMVisualBrush::create(IEDLClassFactory* factory, const shared_ptr<IDOMNode>& visual,
                                                    const Rect& viewbox, const Rect& viewport, const Matrix& transform,
                                                    float opacity, eTileMode tileMode) {
    // Empty boxes are let through here, as createTile() can cope with them.
    if (!factory || !visual)
        throwError(errBadArguments);
    Data data;
    data.opacity = opacity;
    data.viewbox = viewbox;
    data.viewport = viewport;
    data.tileMode = tileMode;
    data.visual = visual;
    data.transform = transform;
    return createFromRecord<IDOMVisualBrush>(factory, classid::CDOMVisualBrush, data);
}

CDOMClasses visualBrushClasses() {
    // Ties the ID that create() passes on to the class that implements it.
    static constexpr CClassRow rows[] = {{classid::CDOMVisualBrush, createClass<CDOMVisualBrush>}};
    return rows;
}

} // namespace DIZ
