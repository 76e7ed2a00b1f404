// The outline in a document's structure: a tree that becomes a flat list of entries with levels.
#include "drunvexa/xpsout/documentparts.h"

#include "drunvexa/xpsout/links.h"

#include "common/support/xmlwriter.h"
#include "controller/text/textencoding.h"
#include "dom/documents/domoutline.h"
#include "dom/documents/domtarget.h"

using namespace DIZ;

namespace DrunVexa {

namespace {

// An empty uri marks an entry that leads nowhere; flatten fills it from a descendant or drops the
// entry.
struct CFlatEntry {
    shared_ptr<IDOMOutlineEntry> entry;
    uint32_t level;
    CEDLString uri;
};

// Walks the tree depth first with a stack of its own, so that the entries come out in reading
// order, each parent before its children.
std::vector<CFlatEntry> flatten(const IDOMOutline& outline, CXPSOutputLinks& links) {
    std::vector<CFlatEntry> entries;
    for (std::vector open{std::pair(outline.getTree()->getRoot(), 0u)}; !open.empty();) {
        const auto [node, level] = std::move(open.back());
        open.pop_back();
        // The root has level 0 and gives no entry, so real entries start at level 1. A node
        // without a value is passed over, but its children are still visited.
        if (const shared_ptr<IDOMOutlineEntry> entry = level ? node->getValue() : nullptr)
            entries.push_back({entry, level, links.getOutlineUri(entry->getTarget())});
        // The last child is pushed first, so that the first one is popped next.
        for (uint32_t i = node->getChildCount(); i-- > 0;)
            open.emplace_back(node->getChild(i), level + 1);
    }

    // The entries that lack a target and lie above the current one, the innermost last.
    std::vector<CFlatEntry*> waiting;
    // The pointers in waiting lead into entries, so the vector must not grow or shrink during this
    // loop.
    for (CFlatEntry& current : entries) {
        // What isn't an ancestor of the current entry can't borrow its target. Take levels 1, 2, 2
        // where only the third has a URI: the second entry is popped here, the first gets the URI,
        // and the second is erased below.
        while (!waiting.empty() && waiting.back()->level >= current.level)
            waiting.pop_back();
        // Emptying the list lets an ancestor keep the first target found beneath it.
        if (current.uri.empty())
            waiting.push_back(&current);
        else
            for (CFlatEntry* ancestor : std::exchange(waiting, {}))
                ancestor->uri = current.uri;
    }
    // An entry that is still empty has no descendant with a URI either, so no child loses its
    // parent here.
    std::erase_if(entries, [](const CFlatEntry& entry) { return entry.uri.empty(); });
    return entries;
}

} // namespace

void serializeDocumentStructure(CXMLWriter& xml, const IDOMOutline& outline, std::string_view namespaceUri,
                                CXPSOutputLinks& links) {
    xml.startElement("DocumentStructure");
    xml.attribute("xmlns", namespaceUri);
    if (const std::vector<CFlatEntry> entries = flatten(outline, links); !entries.empty()) {
        const CEDLString language = dizWideToUtf8String(outline.getLanguage());
        xml.startElement("DocumentStructure.Outline");
        xml.startElement("DocumentOutline");
        // "und" is the standard tag for an undetermined language.
        xml.attribute("xml:lang", language.empty() ? "und" : language);
        for (const auto& [entry, level, uri] : entries) {
            CEDLString title;
            xml.startElement("OutlineEntry");
            xml.attribute("Description",
                          dizWideToUtf8(entry->getTitle(), title) ? title : "Invalid outline description");
            xml.attribute("OutlineLevel", level);
            xml.attribute("OutlineTarget", uri);
            // Without this attribute, the entry inherits the language of DocumentOutline.
            if (const CEDLString own = dizWideToUtf8String(entry->getLanguage()); !own.empty())
                xml.attribute("xml:lang", own);
            xml.endElement();
        }
        xml.endElement();
        xml.endElement();
    }
    xml.endElement();
}

} // namespace DrunVexa
