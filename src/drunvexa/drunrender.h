// The renderer: draws pages, or any part of the page model, into the caller's memory.
#pragma once

#include "drunvexa/idrunvexa.h"
#include "controller/progressmonitor.h"

#include "drunvexa/renderparameters.h"

namespace DrunVexa {

// Holds an engine of its own, made by the first render: give each thread its own renderer. What it draws stays as it is
// and may be drawn by several renderers at once.
class IDrunRenderer : public DIZ::IRCObject {
public:
    static shared_ptr<IDrunRenderer> create(const shared_ptr<IDrunVexa>& root,
                                            const shared_ptr<IProgressMonitor>& monitor = nullptr);

    // One plane for each colorant: the target's, the retained spots, alpha. The three colour flags of the parameters
    // are the renderer's own, see below.
    virtual void renderToFrameBuffers(const shared_ptr<DIZ::IDOMNode>& content,
                                      const DIZ::CRenderParameters& parameters,
                                      const std::vector<DIZ::CFrameBufferInfo>& planes) = 0;

    // Whether a glyph that a TrueType font lacks shows its box. True at first.
    virtual void setTrueTypeNotDef(bool show) = 0;
    virtual void setPreserveBlack(bool text, bool graphics) = 0;
    virtual void setProcessColorPassThrough(bool pass) = 0;
};

} // namespace DrunVexa
