// What the flattener remembers of the part of the page that lies behind it.
#pragma once

#include "transforms/rop/operation.h"

#include "dom/nodes/domnode.h"

#include <map>

namespace DrunVexa {

// Holds the pixels of all that was painted so far, as far as they will be needed.
//
// They are needed where operations read their destination. They are also needed where operations were merged: such an
// operation gets no node of its own, but is only computed here. One picture of the backdrop then stands for all of
// them. It is placed after the last, and masked so that it shows only the pixels that they painted.
class CRopBackdrop {
public:
    // The area holds all operations of the page; the read area is a rectangle in it.
    CRopBackdrop(CRopPaintContext& context, const DIZ::CDOMIntRect& area, const DIZ::DrunShapePtr& readArea);

    const CRopBuffer& getPixels() const { return m_pixels; }
    // Says that no later operation reads its destination.
    void endReading();

    void paint(DIZ::IDOMNode& node, const DIZ::Matrix& toDevice, const DIZ::DrunShapePtr& clip);
    // Paints the result of an operation that has a node of its own.
    void paint(CRopOperation& operation);

    void merge(CRopOperation& operation, const DIZ::DrunShape& shape);
    // Has the picture show all of the read area, whether or not merged operations paint it.
    void mergeReadArea();
    // Returns the rectangle that the picture will cover. It is empty if there is nothing to show.
    const DIZ::DrunShapePtr& getMergedArea() const { return m_mergedArea; }
    // Returns the picture, for a parent with this matrix. Operations that are merged later go into another one.
    shared_ptr<DIZ::IDOMPathNode> takePicture(const DIZ::Matrix& toDevice);

private:
    DIZ::DrunShapePtr getNeededPart(const DIZ::DrunShapePtr& shape) const;

    CRopPaintContext& m_context;
    CRopBuffer m_pixels;
    CRopBuffer m_pictureMask;
    DIZ::DrunShapePtr m_readArea, m_mergedArea;
};

// Remembers earlier results and the pixels that they cover, so that repeated operations on one place don't pile up
// images.
class CRopResults {
public:
    void add(const shared_ptr<DIZ::IDOMNode>& node, const DIZ::DrunShapePtr& shape);
    // Returns the results that lie inside the shape, and forgets them.
    std::vector<shared_ptr<DIZ::IDOMNode>> takeHiddenNodes(const DIZ::DrunShape& shape);

private:
    struct CResult {
        shared_ptr<DIZ::IDOMNode> node;
        DIZ::DrunShapePtr shape;
    };
    // The key is the row and column of the cell of a coarse grid in which a result's top left corner lies.
    std::multimap<std::pair<int32_t, int32_t>, CResult> m_results;
};

} // namespace DrunVexa
