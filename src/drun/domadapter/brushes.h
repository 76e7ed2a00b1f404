// Brushes as the engine's current colour: solid colours, tiles and shadings.
#pragma once

#include "controller/values/geometry.h"
#include "dom/domtypes.h"
#include "drun/domadapter/colors.h"
#include "drun/domadapter/userspace.h"

#include <optional>
#include <vector>

namespace DIZ::domadapter {

struct CCacheKey;

enum class eBrushUse { paint, nothing }; // This tells whether a brush that was set paints anything.

class CBrushes : CPainterPart {
public:
    CBrushes(rip_context* ctx, CPageContext& page, CUserSpace& space, CColors& colors)
        : CPainterPart(ctx, page), m_space(space), m_colors(colors) {}

    // Makes the brush the current colour. Its opacity goes into the transparency that is in force. All marks that are
    // painted with it lie within `area`, in device space, or anywhere.
    CPaintTask setBrush(IDOMBrush& brush, const CColorManagement& management, eBrushUse& use,
                        const std::optional<Rect>& area = {});

    // Tells whether marks with this brush are left out, since they are wholly transparent.
    bool leavesOut(const IDOMBrush& brush) const;
    // When rendering, a picture that shows once becomes a pattern for the mark with these bounds. Other brushes stay.
    shared_ptr<IDOMBrush> fitToMark(shared_ptr<IDOMBrush> brush, Rect bounds) const;
    // Returns the brush without its other tiles if the outline shows none of them, or null.
    shared_ptr<IDOMBrush> singleTileOf(const rip_path& outline, IDOMBrush& brush);
    // These look into the cells of patterns.
    bool hasTranslucentCell(const IDOMBrush& brush) const;
    bool hasMaskedImage(const shared_ptr<IDOMNode>& cell) const;

private:
    shared_ptr<IDOMBrush> singleCellOf(const rip_path& outline, IDOMTilingPatternBrush& pattern);
    // Tells whether the outline lies within the tile and shows most of it.
    bool liesInTile(const rip_path& outline, const Rect& tile, const Matrix& toUserSpace) const;

    // ----- patterns (patternbrushes.cpp)
    struct CTiling;
    CPaintTask setTiling(IDOMTilingPatternBrush& brush, const CColorManagement& management, eBrushUse& use,
                         const std::optional<Rect>& area);
    bool placeTiling(const IDOMTilingPatternBrush& brush, CTiling& tiling) const;
    std::optional<Rect> findSeenArea(const CTiling& tiling, const std::optional<Rect>& area);
    CPaintTask takeCurrentColor(CTiling& tiling);
    CCacheKey keyOfTiling(const CTiling& tiling) const;
    // Makes the engine's pattern and leaves it on the operand stack. `made` gets a reference to it, too.
    CPaintTask makeTiling(const CTiling& tiling, ps_value& made);
    CPaintTask setUncoloredPattern(const CTiling& tiling);
    CPaintTask setPattern(ps_dict* dictionary, const Matrix& matrix, ps_value* cached,
                          const std::optional<Rect>& seen = {});
    CPaintTask setShading(IDOMShadingPatternBrush& brush, const CColorManagement& management);
    CPageContext::CUncoloredCell& examineUncoloredCell(const shared_ptr<IDOMNode>& cell);
    // Returns the tiling pattern for an image or visual brush, or null when nothing of it can be seen.
    shared_ptr<IDOMTilingPatternBrush> tilesOf(IDOMBrush& brush) const;
    shared_ptr<IDOMTilingPatternBrush> tilesOfVisual(IDOMVisualBrush& brush) const;
    std::vector<Rect> findVisibleParts(const CDOMBox& cell, const Matrix& toDevice, float xStep, float yStep) const;

    CUserSpace& m_space;
    CColors& m_colors;
};

// Releases the patterns that are kept for the page.
void releasePatterns(rip_context* ctx);

bool isSolidOrAbsent(const shared_ptr<IDOMBrush>& brush);
// True for image and visual brushes that don't repeat.
bool showsOnce(IDOMBrush& brush);
// True if the brush's content is squeezed into a line or a point, and so covers nothing.
bool isDegenerate(IDOMBrush& brush);

} // namespace DIZ::domadapter
