#include "drunvexa/pdfout/tagclaims.h"

#include "drunvexa/page.h"
#include "drunvexa/pdfdoc/objectstoredict.h"
#include "drunvexa/pdfdocumentstorage.h"

#include "dom/nodes/domform.h"
#include "dom/nodes/domgroup.h"
#include "dom/nodes/dompage.h"

using namespace DIZ;

namespace DrunVexa {

namespace {

bool isMarked(const IDOMNode& node) {
    if (node.getNodeType() != eNodeGroup)
        return false;
    const shared_ptr<IMarkedContentDetails> details = static_cast<const IDOMGroup&>(node).getMarkedContentDetails();
    return dynamicCast<IMarkedContentStructureDetails>(details) || dynamicCast<IMarkedContentArtifactDetails>(details);
}

shared_ptr<IPDFString> getText(const CPDFDocumentStorage& storage, const IPDFDictionary& holder, const char* key) {
    const auto text = storage.get<IPDFString>(holder, key);
    return text && !text->getValue().empty() ? text : nullptr;
}

// Links describe themselves, and fields may have their description from those above them.
bool isDescribed(const CPDFDocumentStorage& storage, const shared_ptr<IPDFDictionary>& annotation,
                 const CEDLString& type) {
    constexpr int deepestField = 100; // A damaged field may lie above itself.
    if (type != "Widget")
        return type != "Link" || getText(storage, *annotation, "Contents");
    shared_ptr<IPDFDictionary> field = annotation;
    for (int depth = 0; field && depth < deepestField; ++depth) {
        if (getText(storage, *field, "TU"))
            return true;
        field = storage.get<IPDFDictionary>(*field, "Parent");
    }
    return false;
}

// Walks down a structure tree.
class CStructureReader {
public:
    explicit CStructureReader(const CPDFDocumentStorage& storage)
        : m_storage(storage), m_root(storage.get<IPDFDictionary>(*storage.getCatalog(), "StructTreeRoot")),
          m_roles(m_root ? storage.get<IPDFDictionary>(*m_root, "RoleMap") : nullptr) {}

    bool hasElements() const { return m_root && m_root->get("K"); }
    void read();

    shared_ptr<IPDFString> firstLanguage;
    bool lacksLanguages = false, lacksDescriptions = false;

private:
    struct CEntry {
        shared_ptr<IPDFObject> object;
        shared_ptr<IPDFString> language;
    };

    bool isFigure(const IPDFDictionary& element) const;

    const CPDFDocumentStorage& m_storage;
    const shared_ptr<IPDFDictionary> m_root, m_roles;
};

bool CStructureReader::isFigure(const IPDFDictionary& element) const {
    constexpr int longestChain = 100; // of roles that stand for each other
    auto type = m_storage.get<IPDFName>(element, "S");
    for (int i = 0; type && i < longestChain; ++i) {
        if (type->getValue() == "Figure" || type->getValue() == "Formula")
            return true;
        type = m_roles ? m_storage.get<IPDFName>(*m_roles, type->getValue()) : nullptr;
    }
    return false;
}

// An element without a language has that of the one above, and the topmost have the catalog's.
void CStructureReader::read() {
    std::set<const IPDFObject*> visited;
    for (std::vector<CEntry> waiting{{m_root->get("K"), getText(m_storage, *m_storage.getCatalog(), "Lang")}};
         !waiting.empty();) {
        const CEntry next = std::move(waiting.back()); // The one that comes next in the document is the last.
        waiting.pop_back();
        const shared_ptr<IPDFObject> object = m_storage.resolve(next.object);
        const auto list = dynamicCast<IPDFArray>(object);
        for (uint32_t i = list ? list->getLength() : 0; i-- > 0;)
            waiting.push_back({list->get(i), next.language});
        if (!object || list)
            continue;
        const shared_ptr<IPDFDictionary> element = asDictionary(object);
        if (!element || !element->get("S")) { // marked content or an object
            lacksLanguages = lacksLanguages || !next.language;
            firstLanguage = firstLanguage ? firstLanguage : next.language;
        } else if (visited.insert(element.get()).second) {
            if (isFigure(*element) && !getText(m_storage, *element, "Alt") &&
                !getText(m_storage, *element, "ActualText"))
                lacksDescriptions = true;
            const shared_ptr<IPDFString> own = getText(m_storage, *element, "Lang");
            waiting.push_back({element->get("K"), own ? own : next.language});
        }
    }
}

} // namespace

bool CTagJudge::hasUntaggedMarks(IDOMNode& content) {
    for (std::vector<IDOMNode*> waiting{&content}; !waiting.empty();) {
        IDOMNode& node = *waiting.back();
        waiting.pop_back();
        const eDOMNodeType type = node.getNodeType();
        if (type == eNodePath || type == eNodeGlyphs)
            return true;
        if (type == eNodeFormInstance) {
            const shared_ptr<IDOMForm> form = static_cast<IDOMFormInstance&>(node).getForm();
            if (!form->getStructureElementReference() && m_taggedForms.insert(form->getUniqueID()).second)
                waiting.push_back(form.get());
        } else if (!isMarked(node)) {
            for (IDOMNode* child = node.firstChild(); child; child = child->nextSibling())
                waiting.push_back(child);
        }
    }
    return false;
}

void CTagJudge::addPage(IPage& page) {
    m_hasUntaggedMarks = m_hasUntaggedMarks || hasUntaggedMarks(*page.getContent());
}

CTagJudge::CVerdict CTagJudge::judge(const CPDFDocumentStorage& storage,
                                     const std::vector<shared_ptr<IPDFDictionary>>& annotations) const {
    CStructureReader structure(storage);
    const auto marks = storage.get<IPDFDictionary>(*storage.getCatalog(), "MarkInfo");
    if (m_hasUntaggedMarks || !structure.hasElements() || !marks || !marks->get("Marked"))
        return {};
    structure.read();
    bool lacksTags = false, lacksDescriptions = false;
    for (const shared_ptr<IPDFDictionary>& annotation : annotations) {
        const auto type = storage.get<IPDFName>(*annotation, "Subtype");
        if (!type || type->getValue() == "Popup")
            continue;
        lacksTags |= !annotation->get("StructParent");
        lacksDescriptions |= !isDescribed(storage, annotation, type->getValue());
    }
    CVerdict verdict{.isTagged = true, .missing = {}, .language = structure.firstLanguage};
    for (const auto& [isMissing, what] : {std::pair{!getText(storage, *storage.getInfo(), "Title"), "a title"},
                                          {structure.lacksLanguages, "the language of some text"},
                                          {structure.lacksDescriptions, "the description of a figure"},
                                          {lacksDescriptions, "the description of a link or field"},
                                          {lacksTags, "the tag of an annotation"},
                                          {bool(marks->get("Suspects")), "certainty about its tags"}})
        if (isMissing)
            verdict.missing.push_back(what);
    return verdict;
}

} // namespace DrunVexa
