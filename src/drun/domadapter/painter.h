// The painter draws the page model through the engine's graphics state and device chain.
#pragma once

#include "controller/values/geometry.h"
#include "dom/nodes/domgroup.h"
#include "dom/paint/domcolor.h"
#include "dom/paint/domcolorspace.h"
#include "dom/paint/domfunction.h"
#include "drun/domadapter/text.h"
#include "rip/kernel/vm.h"

namespace rip {
enum class show_purpose : uint8_t;
struct dist_form;
} // namespace rip

namespace DIZ {
class CEDLBuffer;
class IDOMSoftMaskBrush;
class IEDLError;
} // namespace DIZ

namespace DIZ::domadapter {

struct CDictBuilder;

// A painter serves one page or node. It only reads the nodes, so several engines may draw one page at once. Its owner
// keeps the nodes alive.
class CPainter : CPainterPart, public INodes {
public:
    CPainter(rip_context* ctx, CPageContext& page);

    CPaintTask paintPage(IDOMFixedPage& page);
    CPaintTask paintNodes(IDOMNode* first) override;
    CPaintTask paintCell(IDOMNode& cell);
    // The next three serve jobs that write documents.
    CPaintTask writePage(IDOMFixedPage& page);
    CPaintTask writeCell(IDOMNode& first); // Writes the cell of a pattern in a PDF job.
    // Writes an annotation's appearance as a form that no page paints. The numbers are those of the appearance stream
    // in the source document.
    CPaintTask writeAppearance(IDOMForm& form, int32_t number, int32_t generation);

private:
    CPaintTask paintRun(IDOMNode* first, IDOMNode* end); // Paints siblings up to, but without, `end`.
    CPaintTask paintNode(IDOMNode& node) override;
    CPaintTask paintMark(IDOMNode& node); // Paints a path or a run of glyphs.
    CPaintTask paintWithDeviceFunctions(IDOMNode& node);
    // The engine's state around a node, beside what the surroundings tell.
    struct CEngineState;
    CPaintTask abandonNode(const CEngineState& before);
    bool isHidden(IDOMGroup& group) const;
    CPaintTask paintGroup(IDOMGroup& group) override;
    CPaintTask paintCanvas(IDOMCanvas& canvas);
    CPaintTask paintTransparencyGroup(IDOMTransparencyGroup& group) override;
    CPaintTask paintComposited(IDOMTransparencyGroup& group, bool knockout);
    CPaintTask paintFormInstance(IDOMFormInstance& instance);
    // ----- PDF jobs: pages, layers and tags (outputpage.cpp)
    CPaintTask writePageGroup(shared_ptr<IDOMTransparencyGroup> group);
    CPaintTask writeGroup(IDOMGroup& group);

    // ----- PDF jobs: forms (outputforms.cpp)
    CPaintTask writeFormInstance(IDOMFormInstance& instance);
    CPaintTask placeForm(IDOMForm& form);
    // `group` is the form's only child if the XObject is to be that group itself, else null.
    CPaintTask captureForm(IDOMForm& form, Matrix matrix, IDOMTransparencyGroup* group, CDictBuilder& entries,
                           dist_form*& written);
    bool needsBigForms(IDOMNode* first) const;
    CPaintTask writeInBigForms(IDOMNode* first);

    const CSurroundingsGuard m_outside; // The painter of a pattern's cell begins in the middle of another one's work.
    CUserSpace m_space;
    CColors m_colors;
    CWork m_work;
    CBrushes m_brushes;
    CCompositing m_compositing;
    CImages m_images;
    CPaths m_paths;
    CText m_text;
};

} // namespace DIZ::domadapter
