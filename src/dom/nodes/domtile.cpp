/*
 * Implements two nodes that keep their whole state in one record: init takes the record over, and
 * clone hands it to the init of a fresh node. A tile also grows after its creation, as each added
 * node extends its integer area, with results too large for 32 bits held at the limit. A fragment
 * gets its content through init alone and only hands it out.
 */
#include "dom/nodes/domtile.h"

#include "dom/domclassid.h"
#include "dom/domrecord.h"
#include "dom/domregister.h"

#include "controller/attempt.h"

#include <limits>

namespace DIZ {

DOM_RECORD_BODY(IDOMTile::Data, Data);
DOM_RECORD_BODY(IDOMFragment::Data, Data);

// Toward 0; what doesn't fit becomes the nearest number that does.
static int32_t truncate(double value) {
    constexpr double lowest = std::numeric_limits<int32_t>::min(), highest = std::numeric_limits<int32_t>::max();
    // The range is checked first because casting a double that doesn't fit is undefined. So -3.7
    // gives -3 and 3e9 gives 2147483647; NaN fails the comparison and gives the lowest number.
    return int32_t(value >= lowest ? std::min(value, highest) : lowest);
}

static void unite(CDOMIntRect& area, const CDOMIntRect& other) {
    // The first area replaces an empty one. Uniting with it instead would pull the origin into
    // every tile.
    if (area.isEmpty()) {
        area = other;
    } else if (!other.isEmpty()) {
        // Summed in 64 bits, since x + width can exceed an int32_t. Both far edges must be known
        // before x and y change below: {0, 0, 10, 10} and {5, 5, 10, 10} reach to 15 and give {0,
        // 0, 15, 15}.
        int64_t right = std::max(int64_t(area.x) + area.width, int64_t(other.x) + other.width);
        int64_t bottom = std::max(int64_t(area.y) + area.height, int64_t(other.y) + other.height);
        area.x = std::min(area.x, other.x);
        area.y = std::min(area.y, other.y);
        area.width = truncate(double(right - area.x));
        area.height = truncate(double(bottom - area.y));
    }
}

class CDOMTile : public IDOMTile {
public:
    const CClassID& getClassID() const override { return classid::CDOMTile; }
    eDOMNodeType getNodeType() const override { return eNodeTile; }
    bool init(CClassParams* params) override { return takeRecord(m_data, params); }
    bool clone(shared_ptr<IEDLObject>& copy, IEDLClassFactory* factory) override {
        copy = factory ? new CRCObjectSingle<CDOMNodeSingle<CDOMTile>> : nullptr;
        // The record holds the nodes by pointer, so the clone lists the same nodes and not copies
        // of them.
        return copy && copy->init(&m_data);
    }

    bool addNode(const shared_ptr<IDOMNode>& node) override {
        if (!node)
            return false;
        Rect bounds;
        // The bounds come before any change, so a failure leaves both list and area as they were.
        if (!attempt([&] { bounds = node->getBounds(true, true); }))
            return false;
        m_data.nodes.push_back(node);
        // The four numbers are truncated one by one: x = 10.6 and width = 5.9 become 10 and 5. A
        // node with empty bounds is listed but doesn't change an area that is already there.
        unite(m_data.area, {truncate(bounds.x), truncate(bounds.y), truncate(bounds.width), truncate(bounds.height)});
        return true;
    }
    // Refers to the tile's own list, so an addNode during a loop over it can invalidate the
    // iterators.
    const CEDLVector<shared_ptr<IDOMNode>>& getNodes() const override { return m_data.nodes; }
    CDOMIntRect getArea() const override { return m_data.area; }

private:
    Data m_data;
};

class CDOMFragment : public IDOMFragment {
public:
    const CClassID& getClassID() const override { return classid::CDOMFragment; }
    eDOMNodeType getNodeType() const override { return eNodeFragment; }
    bool init(CClassParams* params) override { return takeRecord(m_data, params); }
    bool clone(shared_ptr<IEDLObject>& copy, IEDLClassFactory* factory) override {
        copy = factory ? new CRCObjectSingle<CDOMNodeSingle<CDOMFragment>> : nullptr;
        // The clone shares the object behind reference with the original.
        return copy && copy->init(&m_data);
    }

    const CEDLVector<FragmentSpan>& getSpans() const override { return m_data.spans; }
    const CEDLVector<int32_t>& getIntegers() const override { return m_data.integers; }
    shared_ptr<IRCObject> getReference() const override { return m_data.reference; }
    CDOMIntRect getArea() const override { return m_data.area; }

private:
    Data m_data;
};

CDOMClasses tileClasses() {
    static constexpr CClassRow rows[] = {
        {classid::CDOMTile, createClass<CDOMNodeSingle<CDOMTile>>},
        {classid::CDOMFragment, createClass<CDOMNodeSingle<CDOMFragment>>},
    };
    return rows;
}

} // namespace DIZ
