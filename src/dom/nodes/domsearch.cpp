#include "dom/nodes/domsearch.h"

#include "dom/paint/dombrush.h"
#include "dom/resources/domfonttype3.h"
#include "dom/nodes/domform.h"
#include "dom/nodes/domglyphs.h"
#include "dom/nodes/domgroup.h"
#include "dom/nodes/dompath.h"

#include <unordered_set>

namespace DIZ {

bool containsNode(IDOMNode& root, const std::function<bool(IDOMNode&)>& test) {
    std::vector<shared_ptr<IDOMNode>> trees{&root};
    std::unordered_set<const IDOMFont*> fontsSeen;
    bool found = false;
    const auto visit = [&](const shared_ptr<IDOMNode>& node) {
        found = test(*node);
        if (node->getNodeType() == eNodeGlyphs) {
            const shared_ptr<IDOMFont> font = static_cast<IDOMGlyphs&>(*node).getFont();
            if (font->getFontType() == eFontType3 && fontsSeen.insert(font.get()).second)
                for (const shared_ptr<IDOMGlyph>& glyph : static_cast<IDOMType3Font&>(*font).getGlyphs())
                    trees.push_back(glyph);
        }
        return !found;
    };
    while (!found && !trees.empty()) {
        const shared_ptr<IDOMNode> tree = std::move(trees.back());
        trees.pop_back();
        tree->walkTree(visit, true, true);
    }
    return found;
}

shared_ptr<IDOMBrush> getOpacityMaskOf(const IDOMNode& node) {
    switch (node.getNodeType()) {
    case eNodePath:
        return static_cast<const IDOMPathNode&>(node).getOpacityMask();
    case eNodeGlyphs:
        return static_cast<const IDOMGlyphs&>(node).getOpacityMask();
    case eNodeTransparencyGroup:
    case eNodeCanvas:
        return static_cast<const IDOMTransparencyGroup&>(node).getOpacityMask();
    case eNodeFormInstance:
        return static_cast<const IDOMFormInstance&>(node).getOpacityMask();
    default:
        return nullptr;
    }
}

} // namespace DIZ
