// What the flattener remembers of the part of the page that lies behind it.
#pragma once

#include "transforms/rop/roprenderer.h"

#include "dom/nodes/domnode.h"

#include <map>

namespace DrunVexa {

// The pixels of all that was painted so far, within the area that operations on the destination can read.
class CRopBackdrop {
public:
    CRopBackdrop(IDrunVexa& root, const shared_ptr<DIZ::IDOMColorSpace>& space, const DIZ::CDOMIntRect& area);

    void paint(DIZ::IDOMNode& node, const DIZ::Matrix& toDevice, const DIZ::DrunShapePtr& clip);
    // Throws errGeneral unless the buffer covers the shape.
    CRopBuffer& getPixels(const DIZ::DrunShape& shape);
    // A node that shows the pixels as they are now, for a parent with this matrix.
    shared_ptr<DIZ::IDOMNode> createPicture(const DIZ::Matrix& toDevice);

private:
    IDrunVexa& m_root;
    const shared_ptr<DIZ::IDOMColorSpace> m_space;
    CRopBuffer m_pixels;
    const DIZ::DrunShapePtr m_shape;
    CRopRenderer m_renderer;
};

// Earlier results and the pixels that they cover, so that repeated operations on one place don't pile up images.
class CRopResults {
public:
    void add(const shared_ptr<DIZ::IDOMNode>& node, const DIZ::DrunShapePtr& shape);
    // Forgets and gives those that lie inside the shape.
    std::vector<shared_ptr<DIZ::IDOMNode>> takeHiddenNodes(const DIZ::DrunShape& shape);

private:
    struct CResult {
        shared_ptr<DIZ::IDOMNode> node;
        DIZ::DrunShapePtr shape;
    };
    // By row and column of the cell in which their top left corner lies.
    std::multimap<std::pair<int32_t, int32_t>, CResult> m_results;
};

} // namespace DrunVexa
