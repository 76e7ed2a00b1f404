/*
 * Drives the XML parser over one part while stacks of contexts mirror the open elements. The
 * parser's callbacks enter through startElement, which pushes a context, and endElement, which
 * pops it, finishes it and passes the result to the context below. The caller's root context lies
 * at the bottom of m_contexts but not in m_owned, so a parent exists for each open element.
 * m_scopes holds just those contexts that declare resources, and findResource searches it.
 * processPart has to run first, because it sets up these stacks.
 */
#include "drunvexa/xpsin/xpsprocessor.h"

#include "drunvexa/xpsin/xpsprovider.h"

#include "dom/paint/dombrush.h"

#include <ranges>

namespace DIZ {

namespace {

constexpr CLossKind lossElement{"element is faulty and was left out", "elements are faulty and were left out"};

struct Vocabulary {
    CNameSpaceTbl elements;
    std::vector<DizName> understoodNamespaces, understoodInAnnotations; // they end with null
};

Vocabulary makeVocabulary(const XPSFlavour& flavour) {
    const DizName compatibility = dizInternName(xpsnamespace::markupCompatibility);
    const DizName annotations = dizInternName(xpsnamespace::annotations);
    Vocabulary vocabulary;
    const auto add = [&](DizName namespaceUri, XPSElements elements) {
        // Only a pointer is passed on, without a length, so an empty row marks the end of the
        // list.
        elements.emplace_back();
        vocabulary.elements.registerElements(namespaceUri, elements.data());
    };
    for (const auto family : {fixedPageElements, dictionaryElements, canvasElements, pathElements, glyphsElements,
                              geometryElements, brushElements, gradientElements, visualBrushElements})
        add(flavour.documentNamespace, family());
    add(flavour.documentStructure, documentStructureElements());
    add(annotations, annotationElements());
    add(compatibility, versioningElements());
    vocabulary.understoodNamespaces = {flavour.documentNamespace,    xmlNamespace(),
                                       flavour.resourceKeyNamespace, compatibility,
                                       flavour.documentStructure,    flavour.signatureDefinitions,
                                       flavour.storyFragments,       nullptr};
    vocabulary.understoodInAnnotations = vocabulary.understoodNamespaces;
    // Inserting at the front keeps the null last: the eight entries become nine, and a name put
    // after the null would not be seen.
    vocabulary.understoodInAnnotations.insert(vocabulary.understoodInAnnotations.begin(), annotations);
    return vocabulary;
}

const Vocabulary& vocabularyOf(bool openXps) {
    // The order matters, since false selects index 0 and true index 1. Parsers keep pointers into
    // these tables, so they are static.
    static const Vocabulary both[] = {makeVocabulary(xpsFlavour(false)), makeVocabulary(xpsFlavour(true))};
    return both[openXps];
}

class CFinishedContext : public CXPSProcContext {
public:
    explicit CFinishedContext(const shared_ptr<IEDLObject>& object) : CXPSProcContext(noChildren), m_object(object) {}
    shared_ptr<IEDLObject> finish(CXPSProcessor&) override { return m_object; }

private:
    // The base class keeps only a reference to the rules, so they must outlive the context.
    static inline const DizChildRules noChildren{};
    const shared_ptr<IEDLObject> m_object;
};

} // namespace

XPSContext finishedWith(const shared_ptr<IEDLObject>& object) { return std::make_unique<CFinishedContext>(object); }

CXPSProcessor::CXPSProcessor(const XPSJobServices& job, const CEDLString& documentName)
    : job(job), flavour(xpsFlavour(job.openXps)), documentName(documentName) {
    m_parser.m_context = this;
    m_parser.m_nameSpaceTbl = &vocabularyOf(job.openXps).elements;
}

CXPSProcessor::~CXPSProcessor() = default;

void CXPSProcessor::processPart(const CXPSInputPart& part, CXPSProcContext& root) {
    m_partName = part.name;
    m_contexts = {&root};
    // A root that already has a scope becomes the outermost one, searched after those of all open
    // elements.
    if (root.scope)
        m_scopes = {&root};
    const Vocabulary& vocabulary = vocabularyOf(job.openXps);
    const bool hasAnnotations = part.contentType == xpscontenttype::ownAnnotations;
    m_parser.m_understoodNamespaces =
        (hasAnnotations ? vocabulary.understoodInAnnotations : vocabulary.understoodNamespaces).data();
    m_parser.m_mostMemory = platform::most_memory_for(part.storedSize);
    m_parser.parse_document(part.stream, part.name);
}

int32_t CXPSProcessor::startElement(DizName name, XPSContext context) {
    if (!context) {
        reportLoss(lossElement);
        return -1;
    }
    m_parser.pushChildValidation(name, context->childRules);
    // The raw pointer has to be taken before the move empties `context`.
    m_contexts.push_back(context.get());
    m_owned.push_back(std::move(context));
    return 0;
}

XPSContext CXPSProcessor::closeContext() {
    XPSContext context = std::move(m_owned.back());
    m_owned.pop_back();
    m_contexts.pop_back();
    if (context->scope)
        m_scopes.pop_back();
    return context;
}

// Works from the innermost element outwards. With a path open in a canvas inside another canvas,
// the path is dropped, the inner canvas is given to the outer one, and that to the root. A canvas
// that is itself a resource is dropped too, so no incomplete object gets into a dictionary.
void CXPSProcessor::finishOpenCanvases() {
    while (!m_owned.empty()) {
        const bool isResource = m_contexts[m_contexts.size() - 2]->getDictionary();
        if (m_owned.back()->isCanvas() && !isResource)
            endElement();
        else
            closeContext();
    }
}

void CXPSProcessor::endElement() {
    // Closing comes before finish(), which therefore sees the parent on top of the stack and no
    // longer finds the element's own resources.
    const XPSContext context = closeContext();
    const shared_ptr<IEDLObject> object = context->finish(*this);

    CXPSProcContext& parent = *m_contexts.back();
    CXPSDictionary* dictionary = parent.getDictionary();
    // Depth passes upwards even if no object was made. In a dictionary it is stored with the entry
    // instead, so that a resource counts only where it is used.
    if (!dictionary)
        parent.visualDepth = std::max(parent.visualDepth, context->visualDepth);
    if (!object)
        return;
    // try_emplace leaves an existing entry as it is, so the first resource of a key stays when the
    // second one raises the error.
    if (!dictionary)
        parent.accept(object);
    else if (!dictionary->entries.try_emplace(context->key, CXPSDictionary::Entry{object, context->visualDepth}).second)
        throwError(errDuplicateKey, context->key);
}

void CXPSProcessor::finishKeyedAttributes(CAttributeReader& attributes, CXPSProcContext& context) const {
    const char* key = attributes.text(xpsNames().Key, flavour.resourceKeyNamespace);
    attributes.finish();
    // The element itself has not been pushed yet, so the top of the stack is its parent.
    const bool inDictionary = m_contexts.back()->getDictionary();
    if (key && !inDictionary)
        throwError(errMisplacedKey);
    if (!key && inDictionary)
        throwError(errMissingKey);
    if (key)
        context.key = key;
}

shared_ptr<IEDLObject> CXPSProcessor::findResource(const CEDLString& key, CXPSProcContext& user) const {
    for (const CXPSProcContext* owner : m_scopes | std::views::reverse) {
        const auto found = owner->scope->entries.find(key);
        if (found != owner->scope->entries.end()) {
            // The depths are not added: a user at 1 that finds a resource at 3 becomes 3, and with
            // a resource at 0 it stays at 1.
            user.visualDepth = std::max(user.visualDepth, found->second.visualDepth);
            return found->second.object;
        }
    }
    return nullptr;
}

void CXPSProcessor::openScope(CXPSProcContext& owner, const shared_ptr<CXPSDictionary>& dictionary) {
    // An owner is pushed only once, even if its dictionary is replaced later, because closeContext
    // pops a single entry. The dictionary must not be null, as findResource uses it unchecked.
    if (!owner.scope)
        m_scopes.push_back(&owner);
    owner.scope = dictionary;
}

} // namespace DIZ
