// Searching, setting, inheriting and merging the settings of job tickets.
#include "dom/jobs/domjobtk.h"

#include "dom/domclassid.h"

#include "controller/edlclassfactory.h"
#include "controller/attempt.h"
#include "controller/edlerror.h"
#include "controller/text/textencoding.h"

namespace DIZ {

namespace {

// Gives null for a null pointer and for other node types, so callers can pass firstChild() without
// testing it first. The node type is what makes the static cast valid.
IDOMJobTkNode* asElement(IDOMNode* node) {
    return node && node->getNodeType() == eNodeJobTkNode ? static_cast<IDOMJobTkNode*>(node) : nullptr;
}

IDOMJobTkValue* asValue(IDOMNode* node) {
    return node && node->getNodeType() == eNodeJobTkValue ? static_cast<IDOMJobTkValue*>(node) : nullptr;
}

// Only elements of the print schema are looked into.
template<class Test>
shared_ptr<IDOMJobTkNode> findElementIf(const IDOMNode& root, IDOMJobTkNode::eKind kind, Test hasName) {
    // Walks the tree in document order without recursion, starting below the root, so the root
    // itself is never returned.
    IDOMNode* node = root.firstChild();
    while (node) {
        IDOMJobTkNode* element = asElement(node);
        if (element && element->getKind() == kind && hasName(element->getName()))
            return element;
        // Other nodes are stepped over with everything below them. A Property inside a generic XML
        // element is therefore not found.
        if (element && node->hasChildren()) {
            node = node->firstChild();
            continue;
        }
        // At the end of a branch, climbs until there is a next sibling or the node is a direct
        // child of the root. With a Feature holding one Option and followed by a parameter, the
        // walk goes from the Option up to the Feature and on to the parameter. Without the test
        // against the root it would leave the searched subtree.
        while (!node->nextSibling() && node->parentNode() != &root)
            node = node->parentNode();
        node = node->nextSibling();
    }
    return nullptr;
}

shared_ptr<IDOMJobTkNode> findElement(const IDOMNode& root, IDOMJobTkNode::eKind kind, const QName& wanted) {
    return findElementIf(root, kind, [&](const QName& name) { return name == wanted; });
}

shared_ptr<IDOMJobTkNode> findElement(const IDOMNode& root, IDOMJobTkNode::eKind kind, const CEDLWString& localName,
                                      const CEDLString& uri) {
    // Unlike the search by QName, this one needs a namespace on the node: a name without one
    // doesn't match, even for an empty URI.
    return findElementIf(root, kind, [&](const QName& name) {
        return !name.isEmpty() && name.localName == localName && name.ns && name.ns->getURI() == uri;
    });
}

// Tickets that were read from a package are complete, and can be changed all the same.
void append(IDOMNode& parent, const shared_ptr<IDOMNode>& child) {
    parent.insertChild(parent.getLastChild(), child, false);
}

// Creates a node and appends it. The returned plain pointer stays valid because the parent now
// holds the node. A missing factory and a failed creation both throw errUndefined, before the tree
// is changed.
template<class T> T* appendNew(IDOMNode& parent, IEDLClassFactory* factory, const CClassID& classID) {
    const shared_ptr<T> node = factory ? createInstance<T>(factory, classID) : nullptr;
    if (!node)
        throwError(errUndefined);
    append(parent, node);
    return node.get();
}

IDOMJobTkNode* appendElement(IDOMNode& parent, IEDLClassFactory* factory, IDOMJobTkNode::eKind kind) {
    auto* element = appendNew<IDOMJobTkNode>(parent, factory, classid::CDOMJobTkNode);
    element->setKind(kind);
    return element;
}

// The search goes to any depth, so a nested setting of that name is reused where it is. A new one
// is added at the end of the top level.
shared_ptr<IDOMJobTkNode> findOrAddSetting(IDOMJobTkContent& content, IDOMJobTkNode::eKind kind, const QName& name) {
    shared_ptr<IDOMJobTkNode> setting = content.findChild(kind, name);
    if (!setting) {
        setting = appendElement(content, content.getClassFactory(), kind);
        setting->setName(name);
    }
    return setting;
}

// Returns this content's own namespace for the same URI, which may have another prefix: "page" for
// "uri" becomes "job" if that is declared here. A null namespace stays null.
shared_ptr<IEDLNamespace> adoptNamespace(IDOMJobTkContent& content, const shared_ptr<IEDLNamespace>& foreign) {
    return foreign ? content.findOrDeclareNamespace(foreign->getPrefix(), foreign->getURI()) : nullptr;
}

// The names in a copy from another ticket must use prefixes that this one declares, or it can't be written as XML.
void adoptNames(IDOMJobTkContent& content, IDOMNode& tree) {
    // Changes the nodes in place, so the tree must be a copy and not part of the ticket it came
    // from.
    const auto adopt = [&](const shared_ptr<IDOMNode>& node) {
        if (IDOMJobTkNode* element = asElement(node.get())) {
            element->setName({adoptNamespace(content, element->getName().ns), element->getName().localName});
        } else if (IDOMJobTkValue* value = asValue(node.get()); value && value->getValue().kind() == PValue::named) {
            CNamedObject name = value->getValue().getObjectString();
            // A value can be a qualified name too, and then it holds a namespace object that has
            // to be exchanged like that of an element. The name is taken out, changed and set
            // again as a whole.
            name.object = adoptNamespace(content, dynamicCast<IEDLNamespace>(name.object));
            value->setValue(PValue(std::move(name)));
        } else if (auto generic = dynamicCast<IDOMJobTkGenericNode>(node)) {
            // The interface of a generic node has no way to change its name, so this just makes
            // sure that its URI is declared here.
            adoptNamespace(content, generic->getName().ns);
        }
        return true;
    };
    tree.walkTree(adopt, false, false);
}

void overrideSetting(IDOMJobTkContent& content, IDOMJobTkNode& setting, IEDLClassFactory* factory) {
    // Looks for the old setting at the top level, by kind and name. The loop has to stop after the
    // extraction, because `child` has left the list and can't lead to the next sibling. The
    // replacement goes to the end: Copies, Tray becomes Tray, Copies when Copies is overridden.
    for (IDOMNode* child = content.firstChild(); child; child = child->nextSibling()) {
        const IDOMJobTkNode* old = asElement(child);
        if (old && old->getKind() == setting.getKind() && old->getName() == setting.getName()) {
            content.extractChild(child);
            break;
        }
    }
    // The old setting is gone by now, so an error here leaves the content without either.
    // mergeContents can afford that because it works on a copy that it then discards.
    const shared_ptr<IDOMNode> copy = setting.cloneTree(factory);
    adoptNames(content, *copy);
    append(content, copy);
}

// Returns the contents that apply to a ticket's owner, its own first. A level without a ticket is passed over.
CEDLVector<shared_ptr<IDOMJobTkContent>, 4> inheritedContents(const IDOMJobTk& ticket, bool includeRootTicket) {
    CEDLVector<shared_ptr<IDOMJobTkContent>, 4> contents;
    if (shared_ptr<IDOMJobTkContent> own = ticket.getContent())
        contents.push_back(own);
    // Climbs from owner to owner. The order from near to far is what gives lower levels precedence
    // in the callers. A ticket without an owner yields just its own content.
    shared_ptr<IDOMJobTkOwner> owner = ticket.getOwner();
    while (owner) {
        // The climb ends at the first parent that can't own a ticket, or at the top of the tree.
        owner = dynamicCast<IDOMJobTkOwner>(owner->getParentNode());
        if (!owner || (owner->getNodeType() == eNodeContentRoot && !includeRootTicket))
            break;
        const shared_ptr<IDOMJobTk> above = owner->getJobTicket();
        if (above && above->getContent())
            contents.push_back(above->getContent());
    }
    return contents;
}

} // namespace

// The first comparison of the namespaces covers the same object and two nulls. If just one is null
// the names differ; otherwise the URIs decide, so names from different tickets can be equal.
bool QName::operator==(const QName& other) const {
    return localName == other.localName && (ns == other.ns || (ns && other.ns && ns->getURI() == other.ns->getURI()));
}

// ---- Elements

shared_ptr<IDOMJobTkContent> IDOMJobTkNode::getContent() const {
    // Starts at the parent and runs out to null if the node isn't in a ticket's tree, and the cast
    // keeps that null.
    IDOMNode* node = parentNode();
    while (node && node->getNodeType() != eNodeJobTkContent)
        node = node->parentNode();
    return static_cast<IDOMJobTkContent*>(node);
}

shared_ptr<IDOMJobTkValue> IDOMJobTkNode::getValue() const {
    const IDOMJobTkNode* reference = asElement(firstChild());
    if (!reference || reference->getKind() != eKindParameterRef)
        return asValue(firstChild());
    // Only one reference is followed: a parameter could refer to itself.
    const shared_ptr<IDOMJobTkContent> content = getContent();
    // The parameter is looked up at each call, so it may stand after the reference or be changed
    // later. The search covers this ticket's tree and not the tickets of higher levels.
    const auto parameter = content ? content->findChild(eKindParameterInit, reference->getName()) : nullptr;
    return parameter ? asValue(parameter->firstChild()) : nullptr;
}

shared_ptr<IDOMJobTkNode> IDOMJobTkNode::findChild(IDOMJobTkNode::eKind kind, const QName& name) const {
    return findElement(*this, kind, name);
}

shared_ptr<IDOMJobTkNode> IDOMJobTkNode::findChild(IDOMJobTkNode::eKind kind, const CEDLWString& localName,
                                                   const CEDLString& namespaceURI) const {
    return findElement(*this, kind, localName, namespaceURI);
}

// ---- Contents

shared_ptr<IDOMJobTkNode> IDOMJobTkContent::findChild(IDOMJobTkNode::eKind kind, const QName& name) const {
    return findElement(*this, kind, name);
}

shared_ptr<IDOMJobTkNode> IDOMJobTkContent::findChild(IDOMJobTkNode::eKind kind, const CEDLWString& localName,
                                                      const CEDLString& namespaceURI) const {
    return findElement(*this, kind, localName, namespaceURI);
}

shared_ptr<IEDLNamespace> IDOMJobTkContent::findOrDeclareNamespace(const CEDLString& prefix, const CEDLString& uri) {
    if (shared_ptr<IEDLNamespace> known = findNamespaceByUri(uri))
        return known;
    CEDLString unused = prefix;
    // Tries numbers from the namespace count upwards until a prefix is free. With five namespaces
    // and "k" taken, the first attempt is "ns5". Aliases use up prefixes without being counted, so
    // that one may be taken too.
    for (uint32_t number = getNamespaceCount(); findNamespaceByPrefix(unused); ++number)
        unused = "ns" + std::to_string(number);
    return declareNamespace(unused, uri);
}

QName IDOMJobTkContent::qnameFromExpandedName(std::string_view text) const {
    // The last bar separates the parts, so a URI may contain bars itself: "a|b|c" gives the URI
    // "a|b" and the name "c".
    const size_t bar = text.rfind('|');
    if (bar == text.npos)
        return {};
    return makeQName(dizUtf8ToWideString(CEDLString(text.substr(bar + 1))), CEDLString(text.substr(0, bar)));
}

QName IDOMJobTkContent::qnameFromPrefixedName(std::string_view text) const {
    // Splits at the last colon, so "o:A" gives the prefix "o" and the name "A". Without a colon no
    // lookup is made.
    const size_t colon = text.rfind(':');
    const auto ns = colon == text.npos ? nullptr : findNamespaceByPrefix(CEDLString(text.substr(0, colon)));
    if (!ns)
        return {};
    return {ns, dizUtf8ToWideString(CEDLString(text.substr(colon + 1)))};
}

void IDOMJobTkContent::selectFeatureOption(const shared_ptr<IEDLNamespace>& ns, const CEDLString& localName,
                                           const QName& option) {
    const auto feature = findOrAddSetting(*this, IDOMJobTkNode::eKindFeature, {ns, dizUtf8ToWideString(localName)});
    // The chosen option is the first child. If that is an element it is renamed, so that choosing
    // again doesn't leave two options in the Feature.
    IDOMJobTkNode* chosen = asElement(feature->firstChild());
    if (!chosen)
        chosen = appendElement(*feature, getClassFactory(), IDOMJobTkNode::eKindOption);
    chosen->setName(option);
    setModified(true);
}

void IDOMJobTkContent::setParameterInit(const shared_ptr<IEDLNamespace>& ns, const CEDLString& localName,
                                        const PValue& value) {
    // Has to come before the search. setValue would refuse an empty value too, but by then a new
    // ParameterInit without a value would be in the ticket.
    if (value.kind() == PValue::empty)
        throwError(errUndefined);
    const auto parameter =
        findOrAddSetting(*this, IDOMJobTkNode::eKindParameterInit, {ns, dizUtf8ToWideString(localName)});
    IDOMJobTkValue* node = asValue(parameter->firstChild());
    if (!node)
        node = appendNew<IDOMJobTkValue>(*parameter, getClassFactory(), classid::CDOMJobTkValue);
    node->setValue(value);
    setModified(true);
}

bool mergeContents(shared_ptr<IDOMJobTkContent>& merged, const shared_ptr<IDOMJobTkContent>& winning,
                   const shared_ptr<IDOMJobTkContent>& other, IEDLClassFactory* factory) {
    try {
        // The content that yields is the base, and the winning settings are then laid over it. If
        // one of the two is null, the result is a plain copy of the other; if both are, it is null
        // and the merge still succeeds.
        const shared_ptr<IDOMJobTkContent> base = other ? other : winning;
        const auto result = base ? dynamicCast<IDOMJobTkContent>(base->cloneTree(factory)) : nullptr;
        // Named top-level elements of the print schema are carried over. Other nodes of `winning`,
        // such as generic XML, are not; those of the base remain.
        for (IDOMNode* child = winning && other ? winning->firstChild() : nullptr; child; child = child->nextSibling())
            if (IDOMJobTkNode* setting = asElement(child); setting && !setting->getName().isEmpty())
                overrideSetting(*result, *setting, factory);
        // Must come last: mergeWithAncestors passes the same pointer as `merged` and as `winning`,
        // so an earlier assignment would replace the content that the loop is reading. It also
        // leaves `merged` unchanged on failure.
        merged = result;
        return true;
    } catch (const IEDLError& error) {
        // Fatal errors go on to the caller; others become a false result.
        if (isFatal(error))
            throw;
        return false;
    }
}

// ---- Tickets

shared_ptr<IDOMJobTkNode> IDOMJobTk::findNode(IDOMJobTkNode::eKind kind, const QName& name) const {
    // The nearest level that has the node decides, and the content root's ticket is included.
    for (const shared_ptr<IDOMJobTkContent>& content : inheritedContents(*this, true))
        if (shared_ptr<IDOMJobTkNode> node = content->findChild(kind, name))
            return node;
    return nullptr;
}

shared_ptr<IDOMJobTkNode> IDOMJobTk::findNodeByName(IDOMJobTkNode::eKind kind, const CEDLWString& localName,
                                                    const CEDLString& namespaceURI) const {
    for (const shared_ptr<IDOMJobTkContent>& content : inheritedContents(*this, true))
        if (shared_ptr<IDOMJobTkNode> node = content->findChild(kind, localName, namespaceURI))
            return node;
    return nullptr;
}

bool IDOMJobTk::mergeWithAncestors(shared_ptr<IDOMJobTkContent>& accumulator, bool includeRootTicket) const {
    if (!getOwner())
        return false;
    // Goes from the near level to the far ones, with what has been gathered so far as the winner.
    // A page with Copies 3 under a sequence with Copies 1 and Tray 2 gives Tray 2 and Copies 3. If
    // a step fails, the accumulator keeps the levels merged before it.
    for (const shared_ptr<IDOMJobTkContent>& content : inheritedContents(*this, includeRootTicket))
        if (!mergeContents(accumulator, accumulator, content, content->getClassFactory()))
            return false;
    return true;
}

bool IDOMJobTk::extractNamespace(const CEDLString& namespaceURI, shared_ptr<IDOMJobTkContent>& extracted) const {
    const shared_ptr<IDOMJobTkContent> content = getContent();
    if (!content || !content->findNamespaceByUri(namespaceURI))
        return false;
    IEDLClassFactory* factory = content->getClassFactory();
    // Copies the content node by itself; matching children are added below. If there are none, the
    // result is an empty content and the method still returns true.
    extracted = dynamicCast<IDOMJobTkContent>(content->cloneNode(factory));
    for (IDOMNode* child = content->firstChild(); child; child = child->nextSibling()) {
        // A node that isn't an element gets an empty name here, and the next test drops it.
        const QName name = asElement(child) ? asElement(child)->getName() : QName();
        if (!name.isEmpty() && name.ns && name.ns->getURI() == namespaceURI)
            append(*extracted, child->cloneTree(factory));
    }
    return true;
}

shared_ptr<IDOMJobTk> cloneJobTicket(const shared_ptr<IDOMJobTk>& ticket, IEDLClassFactory* factory) {
    const shared_ptr<IDOMJobTk> copy = copyJobTicket(ticket, factory);
    // The copy still shares its content with the original at this point. Replacing it with a
    // cloned tree is what lets the two be changed separately.
    if (copy && copy->getContent())
        copy->setContent(dynamicCast<IDOMJobTkContent>(copy->getContent()->cloneTree(factory)));
    return copy;
}

shared_ptr<IDOMJobTk> getJobTicketOf(const shared_ptr<IEDLObject>& object) {
    const auto owner = dynamicCast<IDOMJobTkOwner>(object);
    return owner ? owner->getJobTicket() : nullptr;
}

shared_ptr<IDOMJobTk> createJobTicket(IEDLClassFactory* factory, IDOMJobTkContent::eLevel level) {
    IDOMJobTkContent::Data data;
    // The content has its level from the start but no child, so it isn't valid until a setting is
    // added.
    data.level = level;
    data.version = 1;
    data.modified = true;
    const auto content = createFromRecord<IDOMJobTkContent>(factory, classid::CDOMJobTkContent, data, errOutOfMemory);
    const auto ticket = createInstance<IDOMJobTk>(factory, classid::CDOMJobTk);
    if (!ticket)
        throwError(errOutOfMemory);
    ticket->setContent(content);
    // This throws if one of the prefixes is taken, which can't happen with a content that was just
    // made without namespaces.
    content->addStandardNamespaces();
    return ticket;
}

} // namespace DIZ
