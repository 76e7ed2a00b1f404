/*
 * Judges whether a document can pass as tagged, and lists what its tags lack. addPage is called
 * for the pages first and notes whether any has text or paths outside the tags; judge then reads
 * the structure tree and the annotations. Gaps of the first kind, such as unknown types, give an
 * empty verdict, while the others are only named in it. CStructureReader walks the tree in
 * document order, since the levels of headings and the first language depend on that order.
 */
#include "drunvexa/pdfout/tagclaims.h"

#include "drunvexa/page.h"
#include "drunvexa/pdfdoc/objectstoredict.h"
#include "drunvexa/pdfdocumentstorage.h"

#include "dom/nodes/domform.h"
#include "dom/nodes/domgroup.h"
#include "dom/nodes/dompage.h"

#include <algorithm>

using namespace DIZ;

namespace DrunVexa {

namespace {

// Content counts as marked if it belongs to a structure element or is declared an artifact. Other
// marked content, such as that of a layer, doesn't count.
bool isMarked(const IDOMNode& node) {
    if (node.getNodeType() != eNodeGroup)
        return false;
    const shared_ptr<IMarkedContentDetails> details = static_cast<const IDOMGroup&>(node).getMarkedContentDetails();
    return dynamicCast<IMarkedContentStructureDetails>(details) || dynamicCast<IMarkedContentArtifactDetails>(details);
}

// An empty text is treated like a missing one, so an empty title or description doesn't satisfy
// the checks.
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
    // The search starts at the widget and climbs to its parents until one has a TU text. Two
    // widgets below one described field are thus both described.
    shared_ptr<IPDFDictionary> field = annotation;
    for (int depth = 0; field && depth < deepestField; ++depth) {
        if (getText(storage, *field, "TU"))
            return true;
        field = storage.get<IPDFDictionary>(*field, "Parent");
    }
    return false;
}

// The types that all readers know. The last have a place of their own within tables, lists and contents.
constexpr std::string_view standardTypes[] = {
    "Document", "Part",  "Art",    "Sect",    "Div",   "BlockQuote", "Caption",  "Index",   "NonStruct", "Private",
    "P",        "H",     "H1",     "H2",      "H3",    "H4",         "H5",       "H6",      "Lbl",       "Span",
    "Quote",    "Note",  "Figure", "Formula", "Form",  "Reference",  "BibEntry", "Code",    "Link",      "Annot",
    "Ruby",     "RB",    "RT",     "RP",      "Table", "L",          "TOC",      "Warichu", "WT",        "WP",
    "THead",    "TBody", "TFoot",  "TR",      "TH",    "TD",         "LI",       "LBody",   "TOCI",
};
// Counts the entries from THead to TOCI, which mayLieIn takes from the end of the array. A type
// added there must change this number, and other types must go before them.
constexpr size_t partTypes = 9;

// The only types allowed directly within each holder. Unused places are empty texts.
constexpr struct {
    std::string_view holder, parts[5];
} holders[] = {
    {"Table", {"Caption", "THead", "TBody", "TFoot", "TR"}},
    {"THead", {"TR"}},
    {"TBody", {"TR"}},
    {"TFoot", {"TR"}},
    {"TR", {"TH", "TD"}},
    {"L", {"Caption", "L", "LI"}},
    {"LI", {"Lbl", "LBody"}},
    {"TOC", {"Caption", "TOC", "TOCI"}},
};

// TR may lie in Table, but TD may not, as it needs a TR between. A parent that isn't a holder, or
// the empty one at the top of the tree, takes everything but the last nine types: a Div may hold a
// Table, but not a TR.
bool mayLieIn(std::string_view type, std::string_view parent) {
    for (const auto& entry : holders)
        if (entry.holder == parent)
            return std::ranges::find(entry.parts, type) != std::end(entry.parts);
    return std::find(std::end(standardTypes) - partTypes, std::end(standardTypes), type) == std::end(standardTypes);
}

// Walks down a structure tree.
class CStructureReader {
public:
    explicit CStructureReader(const CPDFDocumentStorage& storage)
        : m_storage(storage), m_root(storage.get<IPDFDictionary>(*storage.getCatalog(), "StructTreeRoot")),
          m_roles(m_root ? storage.get<IPDFDictionary>(*m_root, "RoleMap") : nullptr) {}

    // Must be true before read is called, which uses the root without a check.
    bool hasElements() const { return m_root && m_root->get("K"); }
    void read();

    shared_ptr<IPDFString> firstLanguage;
    bool hasUnknownTypes = false, lacksLanguages = false, lacksDescriptions = false, lacksHeadings = false;
    bool lacksScopes = false, lacksOrder = false;

private:
    // What is still to be read, with the language and type that it inherits from above.
    struct CEntry {
        shared_ptr<IPDFObject> object;
        shared_ptr<IPDFString> language;
        std::string_view parent; // its type
    };

    bool changesStandardTypes() const;
    std::string_view findType(const IPDFDictionary& element) const;
    bool hasScope(const IPDFDictionary& header) const;
    void judge(const IPDFDictionary& element, std::string_view type, std::string_view parent);

    const CPDFDocumentStorage& m_storage;
    const shared_ptr<IPDFDictionary> m_root, m_roles;
    int m_headingLevel = 0; // that of the last heading
};

// A role map may give a standard type a role only if that is the type itself. findType never looks
// at the roles of standard types, so such a change has to be found here.
bool CStructureReader::changesStandardTypes() const {
    return m_roles && std::ranges::any_of(standardTypes, [this](std::string_view type) {
               const auto role = m_storage.get<IPDFName>(*m_roles, CEDLString(type));
               return role && role->getValue() != type;
           });
}

// Returns the standard type that an element's own stands for, or an empty text.
std::string_view CStructureReader::findType(const IPDFDictionary& element) const {
    constexpr int longestChain = 100; // of roles that stand for each other
    auto type = m_storage.get<IPDFName>(element, "S");
    // If the roles map "Title" to "Heading" and "Heading" to "H1", the third round returns "H1". A
    // type without a role ends the loop, and roles that run in a circle end it after 100 rounds.
    for (int i = 0; type && i < longestChain; ++i) {
        const auto known = std::ranges::find(standardTypes, type->getValue());
        if (known != std::end(standardTypes))
            return *known;
        type = m_roles ? m_storage.get<IPDFName>(*m_roles, type->getValue()) : nullptr;
    }
    return {};
}

// The header of a table tells whether it is that of a row or column, or has an identifier that its cells name.
bool CStructureReader::hasScope(const IPDFDictionary& header) const {
    if (header.get("ID"))
        return true;
    const auto classes = m_storage.get<IPDFDictionary>(*m_root, "ClassMap");
    std::vector<shared_ptr<IPDFObject>> waiting{header.get("A"), header.get("C")};
    constexpr size_t mostEntries = 1000; // A damaged class may name itself.
    // The list grows while it is read: names add their class, and arrays add their entries. The
    // size is therefore taken anew in each round, with a limit of 1000.
    for (size_t i = 0; i < std::min(waiting.size(), mostEntries); ++i) {
        const shared_ptr<IPDFObject> object = m_storage.resolve(waiting[i]);
        if (const auto attributes = asDictionary(object); attributes && attributes->get("Scope"))
            return true;
        // A name stands for a class, whose attributes are looked up in the class map and tested in
        // a later round.
        if (const auto name = dynamicCast<IPDFName>(object); name && classes)
            waiting.push_back(classes->get(name->getValue()));
        if (const auto list = dynamicCast<IPDFArray>(object))
            for (uint32_t entry = 0; entry < list->getLength(); ++entry)
                waiting.push_back(list->get(entry));
    }
    return false;
}

void CStructureReader::judge(const IPDFDictionary& element, std::string_view type, std::string_view parent) {
    hasUnknownTypes |= type.empty();
    lacksOrder |= !mayLieIn(type, parent);
    if (type == "Figure" || type == "Formula")
        lacksDescriptions |= !getText(m_storage, element, "Alt") && !getText(m_storage, element, "ActualText");
    if (type == "TH")
        lacksScopes |= !hasScope(element);
    // Only H1 to H6 fit this test; a plain H has no level and leaves the last one as it is.
    if (type.size() == 2 && type[0] == 'H') {
        const int level = type[1] - '0';
        // After H1, an H3 skips a level as 3 > 1 + 1, while an H2 doesn't. Going back from H3 to
        // H1 is fine. The first heading has to be H1, since the level starts at 0.
        lacksHeadings |= level > m_headingLevel + 1;
        m_headingLevel = level;
    }
}

// An element without a language has that of the one above, and the topmost have the catalog's.
void CStructureReader::read() {
    hasUnknownTypes = changesStandardTypes();
    // An element that is reached twice is read once, which also ends the walk when an element lies
    // below itself.
    std::set<const IPDFObject*> visited;
    for (std::vector<CEntry> waiting{{m_root->get("K"), getText(m_storage, *m_storage.getCatalog(), "Lang"), {}}};
         !waiting.empty();) {
        const CEntry next = std::move(waiting.back()); // The one that comes next in the document is the last.
        waiting.pop_back();
        const shared_ptr<IPDFObject> object = m_storage.resolve(next.object);
        const auto list = dynamicCast<IPDFArray>(object);
        // The entries go in backwards, so that the first one is taken next. For A, B and C,
        // everything below A is read before B.
        for (uint32_t i = list ? list->getLength() : 0; i-- > 0;)
            waiting.push_back({list->get(i), next.language, next.parent});
        // An element without content ends here, and so needs no language.
        if (!object || list)
            continue;
        const shared_ptr<IPDFDictionary> element = asDictionary(object);
        if (!element || !element->get("S")) { // marked content or an object
            // The languages matter only where content is reached. An element without one does no
            // harm if all those below it have their own.
            lacksLanguages = lacksLanguages || !next.language;
            firstLanguage = firstLanguage ? firstLanguage : next.language;
        } else if (visited.insert(element.get()).second) {
            const std::string_view type = findType(*element);
            judge(*element, type, next.parent);
            const shared_ptr<IPDFString> own = getText(m_storage, *element, "Lang");
            // The content replaces the element at the top of the stack, so it is read before the
            // element's siblings. With "en" in the catalog and "de" here, the content below has
            // "de".
            waiting.push_back({element->get("K"), own ? own : next.language, type});
        }
    }
}

} // namespace

// Looks for paths and glyphs that no mark encloses; a single one is enough to return true.
bool CTagJudge::hasUntaggedMarks(IDOMNode& content) {
    for (std::vector<IDOMNode*> waiting{&content}; !waiting.empty();) {
        IDOMNode& node = *waiting.back();
        waiting.pop_back();
        const eDOMNodeType type = node.getNodeType();
        if (type == eNodePath || type == eNodeGlyphs)
            return true;
        if (type == eNodeFormInstance) {
            const shared_ptr<IDOMForm> form = static_cast<IDOMFormInstance&>(node).getForm();
            // A form that is tied to an element as a whole is covered. Any other is searched once
            // for all pages, because the set outlives the call; if that search finds something,
            // the result for the document is settled anyway.
            if (!form->getStructureElementReference() && m_taggedForms.insert(form->getUniqueID()).second)
                waiting.push_back(form.get());
        } else if (!isMarked(node)) {
            // The search doesn't go below marked groups, as everything in them is covered.
            for (IDOMNode* child = node.firstChild(); child; child = child->nextSibling())
                waiting.push_back(child);
        }
    }
    return false;
}

void CTagJudge::addPage(IPage& page) {
    // After the first untagged mark, later pages are no longer searched.
    m_hasUntaggedMarks = m_hasUntaggedMarks || hasUntaggedMarks(*page.getContent());
}

CTagJudge::CVerdict CTagJudge::judge(const CPDFDocumentStorage& storage,
                                     const std::vector<shared_ptr<IPDFDictionary>>& annotations) const {
    CStructureReader structure(storage);
    const auto marks = storage.get<IPDFDictionary>(*storage.getCatalog(), "MarkInfo");
    // These tests come before read, which relies on a root with content.
    if (m_hasUntaggedMarks || !structure.hasElements() || !marks || !marks->get("Marked"))
        return {};
    structure.read();
    // Unknown types leave no verdict to refine, so the order and the other gaps don't matter then.
    if (structure.hasUnknownTypes)
        return {};
    bool lacksTags = false, lacksDescriptions = false;
    for (const shared_ptr<IPDFDictionary>& annotation : annotations) {
        const auto type = storage.get<IPDFName>(*annotation, "Subtype");
        // Popups need neither a tag nor a description, and an annotation without a type can't be
        // judged.
        if (!type || type->getValue() == "Popup")
            continue;
        lacksTags |= !annotation->get("StructParent");
        lacksDescriptions |= !isDescribed(storage, annotation, type->getValue());
    }
    CVerdict verdict{.isTagged = true, .missing = {}, .language = structure.firstLanguage};
    // The gaps are listed in this order, each at most once, however often it occurs in the
    // document.
    for (const auto& [isMissing, what] : {std::pair{!getText(storage, *storage.getInfo(), "Title"), "a title"},
                                          {structure.lacksLanguages, "the language of some text"},
                                          {structure.lacksDescriptions, "the description of a figure"},
                                          {structure.lacksHeadings, "a level of headings"},
                                          {structure.lacksScopes, "the scope of a table's header"},
                                          {structure.lacksOrder, "order in the tags of a table or list"},
                                          {lacksDescriptions, "the description of a link or field"},
                                          {lacksTags, "the tag of an annotation"},
                                          {bool(marks->get("Suspects")), "certainty about its tags"}})
        if (isMissing)
            verdict.missing.push_back(what);
    return verdict;
}

} // namespace DrunVexa
