// Text: runs of glyphs, and letters whose outlines are stroked or clip other content.
#pragma once

#include "dom/domtypes.h"
#include "drun/domadapter/paths.h"

#include <optional>

namespace rip {
enum class show_purpose : uint8_t;
}

namespace DIZ::domadapter {

class CText : CPainterPart {
public:
    CText(rip_context* ctx, CPageContext& page, CUserSpace& space, CColors& colors, CBrushes& brushes,
          CCompositing& compositing, CPaths& paths, INodes& nodes)
        : CPainterPart(ctx, page), m_space(space), m_colors(colors), m_brushes(brushes), m_compositing(compositing),
          m_paths(paths), m_nodes(nodes) {}

    CPaintTask paintGlyphs(IDOMGlyphs& run);
    // With `replaced`, the stroke around the letters is composited as that group would be.
    CPaintTask paintCharPathGroup(IDOMCharPathGroup& group, IDOMTransparencyGroup* replaced = nullptr);
    CPaintTask paintGlyphContent(IDOMGlyph& glyph);

private:
    std::optional<Rect> boundsOf(const IDOMGlyphs& run);
    CPaintTask showGlyphs(IDOMGlyphs& run);
    CPaintTask showDrawnGlyphs(IDOMGlyphs& run, bool eachGrouped);
    CPaintTask strokeCharPath(IDOMPathNode& pen, rip_path* outline, IDOMTransparencyGroup* replaced);
    // Does what CPaths::evenOut does for a pen that follows an outline in device space.
    shared_ptr<IDOMPathNode> evenOutAlong(IDOMPathNode& pen, rip_path* outline);
    font_record* findFont(const shared_ptr<IDOMFont>& font, uint32_t face);
    rip::ps_owner<rip_path*> outlineOf(const IDOMGlyphs& run);

    // ----- jobs that write (outputtext.cpp)
    CPaintTask writeGlyphs(IDOMGlyphs& run);
    CPaintTask writeInvisibleGlyphs(IDOMGlyphs& run);
    CPaintTask showInvisibly(const IDOMGlyphs& run);
    CPaintTask appendWrittenOutlines(const IDOMGlyphs& run, rip_path* path);
    CPaintTask domShowText(const IDOMGlyphs& run, show_purpose purpose);

    CUserSpace& m_space;
    CColors& m_colors;
    CBrushes& m_brushes;
    CCompositing& m_compositing;
    CPaths& m_paths;
    INodes& m_nodes;
};

} // namespace DIZ::domadapter
