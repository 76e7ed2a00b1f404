// Plans which nodes are replaced, and by pictures of which rectangles.
#pragma once

#include "transforms/renderer/decisions.h"

#include "dom/nodes/domnode.h"

namespace DrunVexa {

// A unit is a node that the plan doesn't look into. Above it there are only plain groups.
struct CRenderUnit {
    shared_ptr<DIZ::IDOMNode> node;
    DIZ::CDOMIntRect area; // The node can touch these pixels. The area is empty when it isn't seen.
    bool chosen;
    bool raised = false; // This opaque node moves from beneath the pictures to above them.
};

struct CRenderWorkItem {
    DIZ::CDOMIntRect area;       // The areas of the items lie apart.
    std::vector<uint32_t> units; // These units show in the area, in painting order. The last one is chosen.
};

struct CRenderPlan {
    shared_ptr<DIZ::IDOMNode> root;
    DIZ::Matrix rootMatrix; // This leads from inside the root to the page.
    // The stage is the node in which units are chosen and pictures are placed: the root, or a group within it.
    shared_ptr<DIZ::IDOMNode> stage;
    DIZ::Matrix stageMatrix;
    DIZ::CDOMIntRect fullPixels;        // An image that covers the page paints these pixels fully.
    std::vector<CRenderUnit> units;     // They stand in painting order.
    std::vector<CRenderWorkItem> items; // They stand in the order of their last units.
};

// The root is a page, a form or a plain group, and the state is that inside it. Plain form instances that hold
// something to be rendered are unpacked on the way.
CRenderPlan planRenderWork(DIZ::IEDLClassFactory* factory, const CRenderSettings& settings, CRenderDecisions& decisions,
                           const shared_ptr<DIZ::IDOMNode>& root, const CTransformState& state);

} // namespace DrunVexa
