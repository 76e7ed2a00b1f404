// Decides which nodes have to be rendered.
#pragma once

#include "transforms/renderer/settings.h"
#include "transforms/framework/transformstate.h"

#include <map>

namespace DrunVexa {

class IAbort;

// An object serves one call of the transform, and remembers its verdicts on shared content. Within a knockout group an
// opacity of 0 counts as transparency.
class CRenderDecisions {
public:
    CRenderDecisions(DIZ::IEDLClassFactory* factory, const CRenderSettings& settings, IAbort* abort)
        : m_factory(factory), m_settings(settings), m_abort(abort) {}

    // Judges a node by its own attributes and paint.
    bool shouldRenderNode(DIZ::IDOMNode& node, bool knockout);
    // Judges a node by its children, its form, and what a char path group strokes or clips.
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
    IAbort* const m_abort; // It may be null.
    uint32_t m_depth = 0;
    std::map<std::pair<shared_ptr<DIZ::IRCObject>, uint32_t>, bool> m_verdicts;
};

// Tells whether the node's content is drawn as if the node were a plain group. A picture can then be placed among that
// content.
bool isPlainContainer(DIZ::IDOMNode& node);
// Tells whether the content of a page or a group knocks out, given whether the content around it does.
bool isKnockoutWithin(const DIZ::IDOMNode& node, bool outside);

} // namespace DrunVexa
