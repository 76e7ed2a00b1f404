// Glyph runs used as paths: their outlines are stroked, or clip other content.
#pragma once

#include "dom/nodes/domgroup.h"

namespace DIZ {

// The group's children are the glyph runs. It has no lock.
class IDOMCharPathGroup : public IDOMGroup {
public:
    enum eKind : int32_t {
        eStroked = 0, // The outlines are stroked with the brush and stroke style of the stroke path.
        eClipping = 1 // The clipped content is drawn inside the outlines.
    };

    struct Data : CClassParams {
        DOM_RECORD(Data);
        Matrix renderTransform;
        shared_ptr<IDOMPathGeometry> clip;
        shared_ptr<IDOMPathNode> strokePath;
        eKind kind = eStroked;
        shared_ptr<IDOMNode> clippedContent;
    };

    virtual eKind getKind() const = 0;
    virtual void setKind(eKind kind) = 0;
    virtual shared_ptr<IDOMPathNode> getStrokePath() const = 0;
    virtual void setStrokePath(const shared_ptr<IDOMPathNode>& path) = 0;
    virtual shared_ptr<IDOMNode> getClippedContent() const = 0;
    virtual void setClippedContent(const shared_ptr<IDOMNode>& content) = 0;
};

// Returns the outlines of the group's runs in its own space, mapped by the matrix.
shared_ptr<IDOMPathGeometry> getOutlines(IEDLClassFactory* factory, const IDOMCharPathGroup& group,
                                         const Matrix& matrix);
// Returns the path that the group strokes, without a fill. A stroke path that draws no segment is only the pen: the
// result is then a copy of it along the outlines.
shared_ptr<IDOMPathNode> getStrokedOutlines(IEDLClassFactory* factory, const IDOMCharPathGroup& group);

} // namespace DIZ
