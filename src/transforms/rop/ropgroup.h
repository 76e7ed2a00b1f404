// What a ROP group of the page model says: its operation and its operands.
#pragma once

#include "transforms/rop/buffer.h"

#include "dom/nodes/domgroup.h"

#include <optional>

namespace DrunVexa {

using DIZ::shared_ptr;

struct CRopGroup {
    // Returns nothing if the node isn't a ROP group.
    static std::optional<CRopGroup> read(DIZ::IDOMNode& node);

    uint8_t code = 0;
    bool sourceTransparent = false;          // White pixels of the source leave the destination as it is.
    bool paintTransparent = false;           // So do white pixels of the paint, where the source isn't white.
    shared_ptr<DIZ::IDOMNode> source, paint; // Both are children of the group, or null where it has none.

    bool isMasked() const { return sourceTransparent || paintTransparent; }
};

// Returns the brush of a glyph run, or of a path that is either filled or stroked. Any other operand throws
// errUndefined.
shared_ptr<DIZ::IDOMBrush> getOperandBrush(DIZ::IDOMNode& operand);
// Returns the render transform of a path, a glyph run or a group. Any other operand throws errUnsupported.
DIZ::Matrix getOperandTransform(DIZ::IDOMNode& operand);
// Returns the shape of a source, painted with another brush, which lies in the source's own space.
shared_ptr<DIZ::IDOMNode> repaintSource(DIZ::IEDLClassFactory* factory, DIZ::IDOMNode& source,
                                        const shared_ptr<DIZ::IDOMBrush>& brush);
// Returns the rectangle of pixels that the source can touch under the group's matrix.
DIZ::DrunShapePtr getSourcePixels(const CRopGroup& group, const DIZ::Matrix& toDevice);

} // namespace DrunVexa
