// Which nodes have to be rendered.
#pragma once

#include "transforms/renderer/settings.h"
#include "transforms/framework/transformstate.h"

#include <map>

namespace DrunVexa {

class IAbort;

// For one call of the transform: it remembers its verdicts on shared content. Within a knockout group an opacity of 0
// counts as transparency.
class CRenderDecisions {
public:
    CRenderDecisions(DIZ::IEDLClassFactory* factory, const CRenderSettings& settings, IAbort* abort)
        : m_factory(factory), m_settings(settings), m_abort(abort) {}

    // By the node's own attributes and paint.
    bool shouldRenderNode(DIZ::IDOMNode& node, bool knockout);
    // By its children, its form, and what a char path group strokes or clips.
    bool shouldRenderContentOf(DIZ::IDOMNode& node, bool knockout);
    bool shouldRenderTree(DIZ::IDOMNode& node, bool knockout) {
        return shouldRenderNode(node, knockout) || shouldRenderContentOf(node, knockout);
    }

private:
    bool shouldRenderByType(DIZ::IDOMNode& node, bool knockout);
    template<class Node> bool shouldRenderCompositing(const Node& node, bool knockout);
    bool shouldRenderGroup(const DIZ::IDOMTransparencyGroup& group) const;
    bool shouldRenderFont(const DIZ::IDOMGlyphs& run, bool knockout);
    bool shouldRenderBrush(const shared_ptr<DIZ::IDOMBrush>& brush, bool knockout);
    bool shouldRenderImage(DIZ::IDOMImageBrush& brush) const;
    bool shouldRenderOpacity(float opacity, bool knockout) const;
    bool shouldRenderShared(const shared_ptr<DIZ::IDOMNode>& content, bool knockout);
    template<class F> bool remember(const shared_ptr<DIZ::IRCObject>& object, uint32_t variant, F&& decide);

    DIZ::IEDLClassFactory* const m_factory;
    const CRenderSettings& m_settings;
    IAbort* const m_abort; // or null
    uint32_t m_depth = 0;
    std::map<std::pair<shared_ptr<DIZ::IRCObject>, uint32_t>, bool> m_verdicts;
};

// Whether the node's content is drawn as if the node were a plain group: a picture can then take its place among it.
bool isPlainContainer(DIZ::IDOMNode& node);
// Whether what is within a page or a group knocks out.
bool isKnockoutWithin(const DIZ::IDOMNode& node, bool outside);

} // namespace DrunVexa
