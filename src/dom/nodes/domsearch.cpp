/*
 * Answers questions about node trees by walking them with a visitor that returns false to stop as
 * soon as the answer is known. One search applies a caller's test and follows Type 3 fonts into
 * their glyphs, the other looks at the brushes of paths and glyphs. The opacity mask is fetched by
 * node type.
 */
#include "dom/nodes/domsearch.h"

#include "dom/paint/dombrush.h"
#include "dom/paint/dommaskedbrush.h"
#include "dom/resources/domfonttype3.h"
#include "dom/nodes/domform.h"
#include "dom/nodes/domglyphs.h"
#include "dom/nodes/domgroup.h"
#include "dom/nodes/dompath.h"

#include <unordered_set>

namespace DIZ {

bool containsNode(IDOMNode& root, const std::function<bool(IDOMNode&)>& test) {
    std::vector<shared_ptr<IDOMNode>> trees{&root};
    // Each font is entered once. Without this, a glyph with text in its own font would keep the
    // search going forever.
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
        // Taken off the stack before the walk, because visit may push glyphs and so move the
        // stack's storage.
        const shared_ptr<IDOMNode> tree = std::move(trees.back());
        trees.pop_back();
        tree->walkTree(visit, true, true);
    }
    return found;
}

// Each kind of node is cast to the interface that declares its mask, so a new kind with a mask
// needs a case here.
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

static bool isPicture(shared_ptr<IDOMBrush> brush) {
    // Masked brushes can be nested, so they are peeled off until another kind or null is left: a
    // mask over a solid colour is no picture, a mask over an image is one.
    while (brush && brush->getBrushType() == eMaskedBrush)
        brush = static_cast<const IDOMMaskedBrush&>(*brush).getSubBrush();
    return brush && brush->getBrushType() != eSolidColorBrush && brush->getBrushType() != eNullBrush;
}

bool showsPictures(IDOMNode& root) {
    bool found = false;
    const auto visit = [&](const shared_ptr<IDOMNode>& node) {
        if (node->getNodeType() == eNodePath) {
            const auto& path = static_cast<const IDOMPathNode&>(*node);
            found = isPicture(path.getFill()) || isPicture(path.getStroke());
        } else if (node->getNodeType() == eNodeGlyphs) {
            found = isPicture(static_cast<const IDOMGlyphs&>(*node).getFill());
        }
        return !found;
    };
    root.walkTree(visit, false, true);
    return found;
}

} // namespace DIZ
