/*
 * Implements job tickets. A ticket refers to its owner and to a content, which is the root of a
 * tree of nodes and declares the namespaces that their names use. A holder links a ticket to an
 * owner and undoes the link when the ticket is replaced. Nodes keep their state in a record that
 * init takes over; clone creates an object of the same class, hands it that record and then adds
 * what the record doesn't hold.
 */
#include "dom/jobs/domjobtk.h"

#include "dom/domclassid.h"
#include "dom/domrecord.h"
#include "dom/domregister.h"

#include "controller/attempt.h"
#include "controller/text/textencoding.h"

#include <atomic>
#include <map>

namespace DIZ {

// The old ticket is kept in a local reference, so it still exists when it is told to forget the
// owner. Setting the same ticket again skips that step and only renews the owner, and null just
// lets go of the old ticket.
void CDOMJobTkHolder::set(const shared_ptr<IDOMJobTk>& ticket) {
    shared_ptr<IDOMJobTk> old = std::exchange(m_ticket, ticket);
    if (old && old != ticket)
        old->forgetOwner(m_owner);
    if (ticket)
        ticket->setOwner(m_owner);
}

// Without a ticket or a factory nothing is cloned and copy stays null. A copy shares the content
// of the original but has no owner until a holder sets one.
shared_ptr<IDOMJobTk> copyJobTicket(const shared_ptr<IDOMJobTk>& ticket, IEDLClassFactory* factory) {
    shared_ptr<IEDLObject> copy;
    if (ticket && factory)
        ticket->clone(copy, factory);
    return dynamicCast<IDOMJobTk>(copy);
}

// ---- The ticket

class CDOMJobTk : public IDOMJobTk {
public:
    const CClassID& getClassID() const override { return classid::CDOMJobTk; }
    // The clone shares the content.
    bool clone(shared_ptr<IEDLObject>& copy, IEDLClassFactory* factory) override {
        copy = factory ? factory->createObject(getClassID()) : nullptr;
        if (auto* ticket = dynamic_cast<IDOMJobTk*>(copy.get()))
            ticket->setContent(m_content);
        return bool(copy);
    }
    // The plain pointer doesn't keep the owner alive, so the owner must be forgotten before it
    // ends.
    void setOwner(IDOMJobTkOwner* owner) override { m_owner = owner; }
    // The pointer is cleared only if it still names this owner. If A and then B set themselves on
    // a shared ticket, A's leaving changes nothing and B remains the owner. Comparing and clearing
    // are one atomic step, so a new owner set in between isn't lost.
    void forgetOwner(IDOMJobTkOwner* owner) override { m_owner.compare_exchange_strong(owner, nullptr); }
    shared_ptr<IDOMJobTkOwner> getOwner() const override { return m_owner.load(); }
    void setContent(const shared_ptr<IDOMJobTkContent>& content) override { m_content = content; }
    shared_ptr<IDOMJobTkContent> getContent() const override { return m_content; }

private:
    // Pages that were made from the same data share their ticket, and may end on several threads at once.
    std::atomic<IDOMJobTkOwner*> m_owner = nullptr;
    shared_ptr<IDOMJobTkContent> m_content;
};

// ---- Its nodes

namespace {

// T is the interface, whose record is the node's state, and Self is the class.
template<class T, class Self> class JobTkNode : public T {
public:
    using Data = typename T::Data;
    bool init(CClassParams* params) override { return takeRecord(m_data, params); }
    // The class ID comes from the most derived class, so the copy has the same type as this node.
    // A null factory or an object of another type fails the cast and gives false. When the result
    // is false, copy may still hold an object that is only partly filled.
    bool clone(shared_ptr<IEDLObject>& copy, IEDLClassFactory* factory) override {
        copy = factory ? factory->createObject(this->getClassID()) : nullptr;
        auto* node = dynamic_cast<Self*>(copy.get());
        return node && node->init(&m_data) && node->copyNodeData(this);
    }

protected:
    // State that a class keeps outside this record isn't copied by the clone above, so such a
    // class must extend clone, as the generic node does for its attributes.
    Data m_data;
};

} // namespace

class CDOMJobTkNode : public JobTkNode<IDOMJobTkNode, CDOMJobTkNode> {
public:
    const CClassID& getClassID() const override { return classid::CDOMJobTkNode; }
    eDOMNodeType getNodeType() const override { return eNodeJobTkNode; }
    eKind getKind() const override { return m_data.kind; }
    // A kind can be chosen only once: as soon as it is something other than eKindNone, a further
    // call throws, even with the same kind.
    void setKind(eKind kind) override {
        if (m_data.kind != eKindNone)
            throwError(errUndefined);
        m_data.kind = kind;
    }
    QName getName() const override { return m_data.name; }
    void setName(const QName& name) override { m_data.name = name; }
    // The prefix is the namespace's current one, so prefix "a" and local name "b" give "a:b". A
    // name without a namespace is returned bare.
    CEDLWString getPrefixedName() const override {
        if (!m_data.name.ns)
            return m_data.name.localName;
        return dizUtf8ToWideString(m_data.name.ns->getPrefix()) + u":" + m_data.name.localName;
    }
};

class CDOMJobTkValue : public JobTkNode<IDOMJobTkValue, CDOMJobTkValue> {
public:
    const CClassID& getClassID() const override { return classid::CDOMJobTkValue; }
    eDOMNodeType getNodeType() const override { return eNodeJobTkValue; }
    bool hasValue() const override { return m_data.value.kind() != PValue::empty; }
    PValue getValue() const override { return m_data.value; }
    // An empty value is refused, so hasValue stays true once a value has been set here.
    void setValue(const PValue& value) override {
        if (value.kind() == PValue::empty)
            throwError(errUndefined);
        m_data.value = value;
    }
};

class CDOMJobTkGenericNode : public JobTkNode<IDOMJobTkGenericNode, CDOMJobTkGenericNode> {
public:
    const CClassID& getClassID() const override { return classid::CDOMJobTkGenericNode; }
    eDOMNodeType getNodeType() const override { return eNodeJobTkGenericNode; }
    bool clone(shared_ptr<IEDLObject>& copy, IEDLClassFactory* factory) override {
        if (!JobTkNode::clone(copy, factory))
            return false;
        // The cast needs no check, because the base's clone has returned true only after a dynamic
        // cast to this class.
        static_cast<CDOMJobTkGenericNode&>(*copy).m_attributes = m_attributes;
        return true;
    }
    QName getName() const override { return m_data.name; }
    // Attributes keep the order in which they were added, which is also their index. A repeated
    // name isn't looked for and makes a second entry.
    void addAttribute(const QName& name, const CEDLString& value) override { m_attributes.push_back({name, value}); }
    uint32_t getAttributeCount() const override { return m_attributes.size(); }
    // The value is returned and the name goes to the parameter, which is left untouched if the
    // index is out of range.
    CEDLString getAttribute(uint32_t index, QName& name) const override {
        if (index >= m_attributes.size())
            throwError(errBadArguments);
        name = m_attributes[index].name;
        return m_attributes[index].value;
    }

private:
    struct Attribute {
        QName name;
        CEDLString value;
    };
    CEDLVector<Attribute> m_attributes;
};

class CDOMJobTkGenericCharacterData : public JobTkNode<IDOMJobTkGenericCharacterData, CDOMJobTkGenericCharacterData> {
public:
    const CClassID& getClassID() const override { return classid::CDOMJobTkGenericCharacterData; }
    eDOMNodeType getNodeType() const override { return eNodeJobTkGenericCharacterData; }
    CEDLWString getText() const override { return m_data.text; }
    void setText(const CEDLWString& text) override { m_data.text = text; }
    void appendText(const CEDLWString& text) override { m_data.text += text; }
};

// The collection has one namespace for each URI that addNamespace was given. A further prefix for
// the same URI goes into m_aliases and leads to the prefix declared first.
class CDOMJobTkContent : public JobTkNode<IDOMJobTkContent, CDOMJobTkContent> {
public:
    const CClassID& getClassID() const override { return classid::CDOMJobTkContent; }
    eDOMNodeType getNodeType() const override { return eNodeJobTkContent; }
    void setClassFactory(IEDLClassFactory* factory) { m_factory = factory; }
    IEDLClassFactory* getClassFactory() const override { return m_factory; }
    bool clone(shared_ptr<IEDLObject>& copy, IEDLClassFactory* factory) override {
        if (!JobTkNode::clone(copy, factory))
            return false;
        auto& content = static_cast<CDOMJobTkContent&>(*copy);
        // The copy gets namespace objects of its own, so changing a prefix there doesn't affect
        // this content. Their number and order stay the same, since addNamespace has already kept
        // out repeated URIs.
        for (const shared_ptr<IEDLNamespace>& ns : getAll()) {
            shared_ptr<IEDLObject> own;
            if (!ns->clone(own, factory))
                return false;
            content.addNamespace(dynamicCast<IEDLNamespace>(own));
        }
        content.m_aliases = m_aliases;
        return true;
    }

    bool isValid() const override {
        return m_data.level >= eLevelDefault && m_data.level <= eLevelPage && hasChildren();
    }
    eLevel getLevel() const override { return m_data.level; }
    // The level can change only until the content is valid, that is, until it has both a level in
    // range and a child. After that the call is ignored without an error.
    void setLevel(eLevel level) override {
        if (!isValid())
            m_data.level = level;
    }
    double getVersion() const override { return m_data.version; }
    void setVersion(double version) override { m_data.version = version; }
    bool isModified() const override { return m_data.modified; }
    void setModified(bool modified) override { m_data.modified = modified; }
    shared_ptr<IDOMJobTkNode> getFirstNode() const override { return dynamicCast<IDOMJobTkNode>(getFirstChild()); }

    shared_ptr<IInputEnumRC<shared_ptr<IEDLNamespace>>> getNamespaces() override {
        return m_namespaces->createEnumerator();
    }
    uint32_t getNamespaceCount() const override { return m_namespaces->getCount(); }
    void clearNamespaces() override { m_namespaces->clear(); }
    // A prefix must be new among both the declared ones and the aliases, or errBadArguments is
    // thrown and nothing changes. If "a" is declared for a URI and "b" is added for the same one,
    // only the alias from "b" to "a" is stored, and the object passed in isn't kept.
    void addNamespace(const shared_ptr<IEDLNamespace>& ns) override {
        if (!ns)
            throwError(errBadArguments);
        CEDLString prefix = ns->getPrefix(), uri = ns->getURI();
        shared_ptr<IEDLNamespace> same;
        for (const shared_ptr<IEDLNamespace>& known : getAll()) {
            if (known->getPrefix() == prefix)
                throwError(errBadArguments);
            if (known->getURI() == uri)
                same = known;
        }
        if (m_aliases.contains(prefix))
            throwError(errBadArguments);
        // An alias leads straight to a declared prefix and not to another alias, so a single step
        // resolves it in findNamespaceByPrefix.
        if (same)
            m_aliases[prefix] = same->getPrefix();
        else
            m_namespaces->append(ns);
    }
    // This reports failure by null where addNamespace throws: when there is no factory to make the
    // namespace, or the prefix is taken.
    shared_ptr<IEDLNamespace> declareNamespace(const CEDLString& prefix, const CEDLString& uri) override {
        shared_ptr<IEDLNamespace> ns = makeNamespace(prefix, uri);
        if (!ns)
            return nullptr;
        if (!attempt([&] { addNamespace(ns); }))
            return nullptr;
        // The new object may have become a mere alias, so the declared one is looked up. Its own
        // prefix can then differ from the one asked for.
        return findNamespaceByPrefix(prefix);
    }
    shared_ptr<IEDLNamespace> findNamespaceByUri(const CEDLString& uri) const override {
        return find([&](IEDLNamespace& ns) { return ns.getURI() == uri; });
    }
    shared_ptr<IEDLNamespace> findNamespaceByPrefix(const CEDLString& prefix) const override {
        auto alias = m_aliases.find(prefix);
        const CEDLString& declared = alias == m_aliases.end() ? prefix : alias->second;
        return find([&](IEDLNamespace& ns) { return ns.getPrefix() == declared; });
    }
    // The four prefixes must still be free, so a second call throws errBadArguments. Without a
    // factory no namespace can be made and nothing is added.
    void addStandardNamespaces() override {
        static constexpr const char* standard[][2] = {
            {"psk", printSchemaKeywords},
            {"psf", printSchemaFramework},
            {"xsd", xmlSchemaNamespace},
            {"xsi", xmlSchemaInstanceNamespace},
        };
        for (const auto& [prefix, uri] : standard)
            if (shared_ptr<IEDLNamespace> ns = makeNamespace(prefix, uri))
                addNamespace(ns);
    }
    // The namespace must have been declared before. For an unknown URI the result is an empty
    // name, in which the local name is missing too.
    QName makeQName(const CEDLWString& localName, const CEDLString& uri) const override {
        shared_ptr<IEDLNamespace> ns = findNamespaceByUri(uri);
        return ns ? QName{ns, localName} : QName();
    }

private:
    shared_ptr<IEDLNamespace> makeNamespace(const CEDLString& prefix, const CEDLString& uri) const {
        auto ns = m_factory ? createInstance<IEDLNamespace>(m_factory, classid::CEDLNamespace) : nullptr;
        if (ns) {
            ns->setPrefix(prefix);
            ns->setURI(uri);
        }
        return ns;
    }
    // The list is a snapshot of references, in the order of the collection. Aliases aren't in it,
    // which is why addNamespace checks them separately.
    CEDLVector<shared_ptr<IEDLNamespace>> getAll() const {
        CEDLVector<shared_ptr<IEDLNamespace>> all;
        shared_ptr<IEDLNamespace> ns;
        for (auto namespaces = m_namespaces->createEnumerator(); namespaces->getNext(&ns);)
            all.push_back(ns);
        return all;
    }
    template<class F> shared_ptr<IEDLNamespace> find(F matches) const {
        shared_ptr<IEDLNamespace> ns;
        for (auto namespaces = m_namespaces->createEnumerator(); namespaces->getNext(&ns);)
            if (matches(*ns))
                return ns;
        return nullptr;
    }

    IEDLClassFactory* m_factory = nullptr;
    shared_ptr<IEDLCollection<shared_ptr<IEDLNamespace>>> m_namespaces =
        CEDLCollectionSinge<shared_ptr<IEDLNamespace>>::create();
    std::map<CEDLString, CEDLString> m_aliases; // This maps further prefixes to the declared ones.
};

// The content alone uses createWithFactory, being the one class here with a setClassFactory. The
// ticket isn't a node, so it is created without the CDOMNodeSingle wrapper that the others have.
CDOMClasses jobTicketClasses() {
    static constexpr CClassRow rows[] = {
        {classid::CDOMJobTk, createClass<CDOMJobTk>},
        {classid::CDOMJobTkContent, createWithFactory<CDOMNodeSingle<CDOMJobTkContent>>},
        {classid::CDOMJobTkGenericCharacterData, createClass<CDOMNodeSingle<CDOMJobTkGenericCharacterData>>},
        {classid::CDOMJobTkGenericNode, createClass<CDOMNodeSingle<CDOMJobTkGenericNode>>},
        {classid::CDOMJobTkNode, createClass<CDOMNodeSingle<CDOMJobTkNode>>},
        {classid::CDOMJobTkValue, createClass<CDOMNodeSingle<CDOMJobTkValue>>},
    };
    return rows;
}

} // namespace DIZ
