// Pages that become pixels.
#pragma once

#include "drun/domadapter/painter.h"

namespace DIZ::domadapter {

class CPixelPainter final : public CPainter {
public:
    using CPainter::CPainter;

    CPaintTask paintPage(IDOMFixedPage& page) override;
    CPaintTask paintCell(IDOMNode& cell) override;

private:
    // The page goes on after a faulty node.
    CPaintTask paintRun(IDOMNode* first, IDOMNode* end) override;
    // The engine's state around a node, beside what the surroundings tell.
    struct CEngineState;
    CPaintTask abandonNode(const CEngineState& before);
};

} // namespace DIZ::domadapter
