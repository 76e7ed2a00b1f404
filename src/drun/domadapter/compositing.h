// How marks are composited: opacity, blend modes, groups and soft masks. Devices that draw get requests for them; in a
// written PDF, groups and masks become form XObjects.
#pragma once

#include "controller/values/geometry.h"
#include "dom/nodes/domgroup.h"
#include "dom/paint/domcolor.h"
#include "dom/paint/domcolorspace.h"
#include "dom/paint/domfunction.h"
#include "drun/domadapter/brushes.h"
#include "drun/domadapter/captures.h"
#include "drun/domadapter/nodes.h"

#include <optional>
#include <vector>

namespace DIZ::domadapter {

class CCompositing : CPainterPart {
public:
    CCompositing(rip_context* ctx, CPageContext& page, CUserSpace& space, CColors& colors, CBrushes& brushes,
                 CCaptures& captures, INodes& nodes)
        : CPainterPart(ctx, page), m_space(space), m_colors(colors), m_brushes(brushes), m_captures(captures),
          m_nodes(nodes) {}

    // ----- marks
    // Sets how a node's marks are composited. The caller puts the old parameters back.
    CPaintTask setNodeTransparency(float opacity, eBlendMode blendMode, shared_ptr<IDOMBrush> mask, Rect area,
                                   const IDOMNode* node = nullptr);
    // Replaces a brush that is transparent in parts by an opaque one, and adds its mask to the parameters. A radial
    // gradient becomes a shading that covers the area. Images in written PDF files keep their alpha, unless
    // `paintsTwice` tells of marks that would then show through each other.
    CPaintTask splitBrush(shared_ptr<IDOMBrush>& brush, Rect area, bool paintsTwice = false);
    // True if a mark in this brush, which is set, must be written as a group to look the same in all readers. They
    // disagree about the opacity of tiles that are translucent themselves, or that paint a stroke or text. The
    // background of a shading may show through the shading itself.
    bool isWrittenAsGroup(IDOMBrush& brush, bool fillsPath) const;
    // True if a mark with this opacity mask, and perhaps nothing but a fill, must be written as a group to look the
    // same in all readers: pdftocairo 22.12 forgets soft masks over lines, text and tiles, and MuPDF 1.21 applies a
    // colour's own opacity twice. The soft masks of PDF pages stay as they are.
    bool masksGroup(const shared_ptr<IDOMBrush>& mask, const IDOMBrush* onlyFill) const;

    // ----- groups
    // The bounds are those of what will be painted, in user space. Empty bounds mean that they are unknown.
    void beginGroup(const tr_group_params& params, const Rect& bounds = emptyRect);
    CPaintTask endGroup(bool softMask = false);
    // Makes the space the current one, and the group blend in it. `content` is the group's node.
    CPaintTask blendIn(const shared_ptr<IDOMColorSpace>& space, tr_group_params& group, IDOMNode& content);
    size_t countOpenGroups() const { return m_openGroups.size(); }
    // Closes the innermost groups after an error, with the graphics states that were saved in them.
    CPaintTask abandonGroups(size_t left);
    bool confinesOverprint(IDOMNode& group);

private:
    bool showsOtherInks(IDOMNode& group, IDOMColorSpace& space);
    CPaintTask endDrawnGroup(bool softMask);
    void beginWrittenGroup(const tr_group_params& params, const Rect& bounds);

    // ----- opacity masks (opacitymask.cpp)
    CPaintTask setOpacityMask(shared_ptr<IDOMBrush> mask, Rect area);
    CPaintTask drawSoftMask(shared_ptr<IDOMSoftMaskBrush> mask, Rect area);
    CPaintTask drawMaskGroup(IDOMSoftMaskBrush& mask, Rect area);
    shared_ptr<IDOMSoftMaskBrush> findWrittenMask(shared_ptr<IDOMBrush> brush, const Rect& area);
    CPaintTask writeSoftMask(shared_ptr<IDOMSoftMaskBrush> mask, Rect area);
    CPaintTask captureSoftMask(IDOMSoftMaskBrush& mask, Rect deviceArea, int32_t id);

    CUserSpace& m_space;
    CColors& m_colors;
    CBrushes& m_brushes;
    CCaptures& m_captures;
    INodes& m_nodes;

    // The groups that are being drawn, each with the saved state below it.
    struct COpenGroup {
        const gstate* saved;
        bool isSoftMask;
    };
    std::vector<COpenGroup> m_openGroups;
    // One mask often lies over many marks in a row. This is the last that was drawn, and what it was drawn from.
    struct CDrawnMask {
        shared_ptr<IDOMTransparencyGroup> group; // It is null before the first mask.
        shared_ptr<IDOMFunction> transfer;
        shared_ptr<IDOMColor> backdrop;
        int32_t type = 0;
        Matrix toDevice;
        shared_ptr<IDOMColorSpace> blendingSpace;
        bool hardEdges = false, isInTranslucentGroup = false;
        bool isSame(const CDrawnMask& other) const;

        int32_t id = 0;
        std::optional<Rect> area = {}; // The mask is complete here, in device space.
        int timesDrawn = 0;            // Each time it was for a mark elsewhere.
    };
    CDrawnMask m_drawnMask;
};

blend_mode engineBlendMode(eBlendMode mode);

} // namespace DIZ::domadapter
