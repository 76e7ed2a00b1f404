// The outline in a document's structure: a flat list of entries with levels, which becomes a tree.
#include "drunvexa/xpsin/documentparts.h"
#include "drunvexa/xpsin/links.h"

#include "dom/documents/domoutline.h"
#include "dom/documents/domtarget.h"

namespace DIZ {

namespace {

// A level that is skipped costs an empty node.
constexpr int32_t deepestLevel = 256;

class CDocumentStructureContext : public CXPSProcContext {
public:
    CDocumentStructureContext() : CXPSProcContext(anyChildren) {}

    shared_ptr<IDOMOutline> outline; // the last one counts
    // The nodes from the outline's root to the entry that was added last.
    std::vector<shared_ptr<IEDLTreeNode<shared_ptr<IDOMOutlineEntry>>>> path;

private:
    static inline const DizChildRules anyChildren{};
};

// These elements have no contexts and no rules for their children: stories and whatever else is unknown are passed
// over.
int32_t startContainer(DizXMLParser&, DizName, DizName, const DizXMLAttributes&) { return 0; }

int32_t startDocumentOutline(DizXMLParser& parser, DizName name, DizName ns, const DizXMLAttributes& list) {
    CXPSProcessor& processor = CXPSProcessor::of(parser);
    auto* structure = processor.getParent<CDocumentStructureContext>();
    if (!structure)
        return -1;
    CAttributeReader attributes(name, ns, list);
    CEDLWString language;
    attributes.required(xpsNames().lang, attr_language, language, xmlNamespace());
    attributes.finish();
    structure->outline = processor.make<IDOMOutline>(classid::CDOMOutline);
    structure->outline->setLanguage(language);
    structure->path = {structure->outline->getTree()->getRoot()};
    return 0;
}

int32_t startOutlineEntry(DizXMLParser& parser, DizName name, DizName ns, const DizXMLAttributes& list) {
    const XPSNames& names = xpsNames();
    CXPSProcessor& processor = CXPSProcessor::of(parser);
    auto* structure = processor.getParent<CDocumentStructureContext>();
    if (!structure || !structure->outline)
        return -1;
    CAttributeReader attributes(name, ns, list);
    IDOMOutlineEntry::Data entry;
    CEDLWString title;
    int32_t level = 1;
    attributes.optional(names.OutlineLevel, attr_positive_int, level);
    const char* target = attributes.requiredText(names.OutlineTarget);
    attributes.required(names.Description, attr_wide_string, title);
    entry.title = std::make_shared<const CEDLWString>(std::move(title));
    entry.language = structure->outline->getLanguage(); // XML elements inherit it.
    attributes.optional(names.lang, attr_language, entry.language, xmlNamespace());
    attributes.finish();
    entry.target = processor.job.links.resolveNavigateUri(target, processor.getPartName(), processor.documentName);

    auto& path = structure->path;
    const size_t depth = size_t(std::min(level, deepestLevel));
    path.resize(std::min(path.size(), depth));
    while (path.size() <= depth) {
        const auto node = processor.make<IDOMOutlineTreeNode>(classid::CDOMOutlineTreeNode);
        path.back()->appendChild(node);
        path.push_back(node);
    }
    path.back()->setValue(processor.make<IDOMOutlineEntry>(classid::CDOMOutlineEntry, &entry));
    return 0;
}

} // namespace

shared_ptr<IDOMOutline> readOutline(CXPSProcessor& processor, const CXPSInputPart& documentStructure) {
    CDocumentStructureContext root;
    processor.processPart(documentStructure, root);
    return root.outline;
}

XPSElements documentStructureElements() {
    const XPSNames& names = xpsNames();
    return {
        {names.DocumentStructure, startContainer},
        {names.DocumentStructure_Outline, startContainer},
        {names.DocumentOutline, startDocumentOutline},
        {names.OutlineEntry, startOutlineEntry},
    };
}

} // namespace DIZ
