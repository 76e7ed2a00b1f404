// Path nodes: fills and strokes.
#pragma once

#include "dom/domtypes.h"
#include "drun/domadapter/compositing.h"
#include "drun/domadapter/images.h"

namespace DIZ::domadapter {

class CPaths : CPainterPart {
public:
    CPaths(rip_context* ctx, CPageContext& page, CUserSpace& space, CColors& colors, CBrushes& brushes, CImages& images,
           CCaptures& captures, CCompositing& compositing, INodes& nodes)
        : CPainterPart(ctx, page), m_space(space), m_colors(colors), m_brushes(brushes), m_images(images),
          m_captures(captures), m_compositing(compositing), m_nodes(nodes) {}

    CPaintTask paintPath(IDOMPathNode& path);
    // Strokes an outline in device space with the pen of a path node.
    CPaintTask strokeOutline(IDOMPathNode& pen, IDOMBrush& brush, rip_path* outline);
    // Returns what a solid hairline is painted as, or null if that is the path itself.
    shared_ptr<IDOMNode> evenOut(IDOMPathNode& path);

    // ----- in written PDF files
    // Returns the outline of a path that a group fills and strokes as one object, if one operator of PDF does the same.
    // Otherwise it returns null. The caller owns the reference.
    rip::ps_owner<rip_path*> outlineOfObject(IDOMTransparencyGroup& group);
    CPaintTask writeObject(IDOMTransparencyGroup& group, rip_path* outline);

private:
    CPaintTask paintShape(IDOMPathNode& path);
    // In written PDF files, paths that are resources become forms, each written once.
    bool isResource(const IDOMPathNode& path) const;
    CPaintTask writeResource(IDOMPathNode& path);
    // With `hardens`, the shape needs a clip to have hard edges.
    CPaintTask fillPath(IDOMPathNode& path, IDOMBrush& brush, IDOMPathGeometry& geometry, bool hardens);
    CPaintTask strokePath(IDOMPathNode& path, IDOMBrush& brush, IDOMPathGeometry& geometry, bool hardens);
    // Paints an outline in device space as the fill or the stroke of the path. With fill_rule::stroke the engine
    // strokes it, and what lies beyond its pen may be filled as part of the same mark.
    CPaintTask sendOutline(IDOMPathNode& path, IDOMBrush& brush, rip_path* outline, fill_rule rule, bool isFill,
                           rip_path* beyondPen = nullptr);
    // Returns the outline of a stroke that the engine can't draw, or null if nothing shows.
    rip::ps_owner<rip_path*> outlineStroke(const IDOMPathNode& path, IDOMPathGeometry& geometry);
    // Has the engine stroke a line with such caps, and fills the rest of the stroke.
    CPaintTask strokeWithPen(IDOMPathNode& path, IDOMBrush& brush, IDOMPathGeometry& geometry, eLineCap cap);
    // Fills the shape of a path, or of its stroke, with a brush that would leave its edges soft.
    CPaintTask fillHardShape(IDOMPathNode& path, IDOMBrush& brush, rip_path* outline, fill_rule rule);
    CPaintTask paintVisual(IDOMVisualBrush& brush);

    CUserSpace& m_space;
    CColors& m_colors;
    CBrushes& m_brushes;
    CImages& m_images;
    CCaptures& m_captures;
    CCompositing& m_compositing;
    INodes& m_nodes;
};

} // namespace DIZ::domadapter
