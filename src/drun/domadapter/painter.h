// The painter draws the page model through the engine's graphics state and device chain. Its parts lie in files of
// their own; what is left is the tree of nodes.
#pragma once

#include "drun/domadapter/text.h"

#include <memory>

namespace DIZ::domadapter {

// A painter serves one page or node. It only reads the nodes, so several engines may draw one page at once. Its owner
// keeps the nodes alive.
class CPainter : protected CPainterPart, public INodes {
public:
    // Returns the painter for what the job makes of its pages.
    static std::unique_ptr<CPainter> create(rip_context* ctx);
    CPainter(rip_context* ctx, CPageContext& page);
    virtual ~CPainter() = default;

    virtual CPaintTask paintPage(IDOMFixedPage& page) = 0;
    // Paints the cell of a pattern.
    virtual CPaintTask paintCell(IDOMNode& cell) = 0;
    CPaintTask paintNodes(IDOMNode* first) override;

protected:
    virtual CPaintTask paintRun(IDOMNode* first, IDOMNode* end) = 0; // Paints siblings up to, but without, `end`.
    CPaintTask paintNode(IDOMNode& node) final;
    CPaintTask paintGroup(IDOMGroup& group) final;
    virtual CPaintTask paintTagged(IDOMGroup& group); // The group may have a layer or a tag.
    CPaintTask paintTransparencyGroup(IDOMTransparencyGroup& group) final;
    virtual CPaintTask paintFormInstance(IDOMFormInstance& instance);

private:
    CPaintTask paintMark(IDOMNode& node); // Paints a path or a run of glyphs.
    CPaintTask paintWithDeviceFunctions(IDOMNode& node);
    CPaintTask paintCanvas(IDOMCanvas& canvas);
    CPaintTask paintComposited(IDOMTransparencyGroup& group, bool knockout);
    bool isHidden(IDOMGroup& group) const;

    const CSurroundingsGuard m_outside; // The painter of a pattern's cell begins in the middle of another one's work.

protected:
    // Each part uses only those before it, and has nodes painted through INodes.
    CUserSpace m_space;
    CColors m_colors;
    CBrushes m_brushes;
    CImages m_images;
    CCaptures m_captures;
    CCompositing m_compositing;
    CPaths m_paths;
    CText m_text;
};

} // namespace DIZ::domadapter
