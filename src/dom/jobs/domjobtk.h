// Job tickets: how a job, a document or a page is to be produced, as a tree of the print schema's elements.
#pragma once

#include "dom/documents/dommetadata.h"
#include "dom/nodes/domnode.h"

#include "controller/values/pvalue.h"

namespace DIZ {

class IDOMJobTkValue;
class IRAInputStream;

inline constexpr char printSchemaFramework[] =
    "http://schemas.microsoft.com/windows/2003/08/printing/printschemaframework";
inline constexpr char printSchemaKeywords[] =
    "http://schemas.microsoft.com/windows/2003/08/printing/printschemakeywords";
inline constexpr char xmlSchemaNamespace[] = "http://www.w3.org/2001/XMLSchema";
inline constexpr char xmlSchemaInstanceNamespace[] = "http://www.w3.org/2001/XMLSchema-instance";
// This namespace holds our own processing settings, and the parameters that are meant for all filters.
inline constexpr char pipelineNamespace[] = "http://vexa.invalid/diz/pipeline/2008";

// A qualified XML name.
struct QName {
    shared_ptr<IEDLNamespace> ns;
    CEDLWString localName;

    bool isEmpty() const { return localName.empty(); }
    // Names are compared by namespace URI and local name, whatever their prefixes.
    bool operator==(const QName& other) const;
};

// An element of the print schema, such as a feature with its options. Job tickets have no locks.
class IDOMJobTkNode : public IDOMNode {
public:
    enum eKind : int32_t {
        eKindNone = 0,
        eKindParameterInit = 3,
        eKindParameterRef = 4,
        eKindParameterDef = 5,
        eKindProperty = 6,
        eKindFeature = 7,
        eKindOption = 8,
        eKindScoredProperty = 9,
    };
    struct Data : CClassParams {
        QName name;
        eKind kind = eKindNone;
    };
    virtual eKind getKind() const = 0;
    virtual void setKind(eKind kind) = 0; // The kind can be set only once.
    virtual QName getName() const = 0;
    virtual void setName(const QName& name) = 0;
    // Returns a name such as "psk:PageMediaSize", or the bare local name if it has no namespace.
    virtual CEDLWString getPrefixedName() const = 0;
    // Returns the root of the node's tree, or null.
    shared_ptr<IDOMJobTkContent> getContent() const;
    // Returns the first child if that is a value. If it is a ParameterRef, returns the value of the ParameterInit that
    // it names. Otherwise it returns null.
    shared_ptr<IDOMJobTkValue> getValue() const;
    // These return the first match at any depth, parents before their children, or null.
    shared_ptr<IDOMJobTkNode> findChild(eKind kind, const QName& name) const;
    shared_ptr<IDOMJobTkNode> findChild(eKind kind, const CEDLWString& localName, const CEDLString& namespaceURI) const;
};

class IDOMJobTkValue : public IDOMNode {
public:
    struct Data : CClassParams {
        PValue value;
    };
    virtual bool hasValue() const = 0;
    virtual PValue getValue() const = 0;
    virtual void setValue(const PValue& value) = 0; // An empty value throws errUndefined.
};

// An XML element outside the print schema, which is kept so that it can be written back.
class IDOMJobTkGenericNode : public IDOMNode {
public:
    struct Data : CClassParams {
        QName name;
    };
    virtual QName getName() const = 0;
    virtual void addAttribute(const QName& name, const CEDLString& value) = 0;
    virtual uint32_t getAttributeCount() const = 0;
    virtual CEDLString getAttribute(uint32_t index, QName& name) const = 0;
};

class IDOMJobTkGenericCharacterData : public IDOMNode {
public:
    struct Data : CClassParams {
        CEDLWString text;
    };
    virtual CEDLWString getText() const = 0;
    virtual void setText(const CEDLWString& text) = 0;
    virtual void appendText(const CEDLWString& text) = 0;
};

// The content is the root of a ticket's tree, and holds the namespaces that its names are in.
class IDOMJobTkContent : public IDOMNode {
public:
    enum eLevel : int32_t { eLevelNone = 0, eLevelDefault, eLevelJob, eLevelDocument, eLevelPage };
    struct Data : CClassParams {
        eLevel level = eLevelNone;
        double version = 0;
        bool modified = false;
    };
    // The content is valid once it has a level and a child. From then on setLevel has no effect.
    virtual bool isValid() const = 0;
    virtual eLevel getLevel() const = 0;
    virtual void setLevel(eLevel level) = 0;
    virtual double getVersion() const = 0;
    virtual void setVersion(double version) = 0;
    virtual bool isModified() const = 0;
    virtual void setModified(bool modified) = 0;
    virtual shared_ptr<IDOMJobTkNode> getFirstNode() const = 0;

    virtual shared_ptr<IInputEnumRC<shared_ptr<IEDLNamespace>>> getNamespaces() = 0;
    virtual uint32_t getNamespaceCount() const = 0;
    virtual void clearNamespaces() = 0;
    // A further prefix for a known URI becomes an alias of the namespace that has that URI. If the prefix is taken,
    // declareNamespace returns null and addNamespace throws errBadArguments.
    virtual shared_ptr<IEDLNamespace> declareNamespace(const CEDLString& prefix, const CEDLString& uri) = 0;
    virtual void addNamespace(const shared_ptr<IEDLNamespace>& ns) = 0;
    virtual shared_ptr<IEDLNamespace> findNamespaceByUri(const CEDLString& uri) const = 0;
    virtual shared_ptr<IEDLNamespace> findNamespaceByPrefix(const CEDLString& prefix) const = 0;
    // Declares the prefixes "psk", "psf", "xsd" and "xsi".
    virtual void addStandardNamespaces() = 0;
    // Returns an empty name if the URI isn't declared.
    virtual QName makeQName(const CEDLWString& localName, const CEDLString& uri) const = 0;
    // Returns the namespace of the URI. A new one gets the given prefix, or an invented one if that is taken.
    shared_ptr<IEDLNamespace> findOrDeclareNamespace(const CEDLString& prefix, const CEDLString& uri);
    // These parse "uri|name" and "prefix:name". The result is empty if the separator is missing or the namespace is
    // unknown.
    QName qnameFromExpandedName(std::string_view text) const;
    QName qnameFromPrefixedName(std::string_view text) const;

    // These return the first match at any depth, parents before their children, or null.
    shared_ptr<IDOMJobTkNode> findChild(IDOMJobTkNode::eKind kind, const QName& name) const;
    shared_ptr<IDOMJobTkNode> findChild(IDOMJobTkNode::eKind kind, const CEDLWString& localName,
                                        const CEDLString& namespaceURI) const;

    // These add the Feature or ParameterInit when the ticket has none of that name, and mark the content modified.
    void selectFeatureOption(const shared_ptr<IEDLNamespace>& ns, const CEDLString& localName, const QName& option);
    void setParameterInit(const shared_ptr<IEDLNamespace>& ns, const CEDLString& localName, const PValue& value);
    // Turns entries such as "flate_c;res_g=150" into features and parameters of the pipeline namespace. Later entries
    // override earlier ones. Returns false if the namespace can't be declared.
    bool applyOptionString(const CEDLString& options);

    // These take over the namespaces, chosen options and parameter values of a print ticket in XML. They return false
    // if it can't be read to its end; what came before the fault has been taken over all the same.
    bool readFromFile(const CEDLString& path);
    bool readFromStream(const shared_ptr<IRAInputStream>& stream);

    // Returns the factory that made the content, which also makes its nodes.
    virtual IEDLClassFactory* getClassFactory() const = 0;
};

// A ticket tells how a job, a document or a page is to be produced. Its owner keeps it alive, and it points back to the
// owner without counting.
class IDOMJobTk : public IEDLObject {
public:
    virtual void setOwner(IDOMJobTkOwner* owner) = 0;
    // An owner calls this when it is destroyed or takes another ticket. It does nothing if the ticket has a new owner
    // by then.
    virtual void forgetOwner(IDOMJobTkOwner* owner) = 0;
    virtual shared_ptr<IDOMJobTkOwner> getOwner() const = 0;
    virtual void setContent(const shared_ptr<IDOMJobTkContent>& content) = 0;
    virtual shared_ptr<IDOMJobTkContent> getContent() const = 0;

    // These search this ticket and then those of the owner's ancestors. They return null if none has the node.
    shared_ptr<IDOMJobTkNode> findNode(IDOMJobTkNode::eKind kind, const QName& name) const;
    shared_ptr<IDOMJobTkNode> findNodeByName(IDOMJobTkNode::eKind kind, const CEDLWString& localName,
                                             const CEDLString& namespaceURI) const;
    // Merges this level and those above it into the accumulator, whose own settings take precedence; it may start as
    // null. The content root's ticket takes part only with includeRootTicket. Returns false for a ticket without an
    // owner.
    bool mergeWithAncestors(shared_ptr<IDOMJobTkContent>& accumulator, bool includeRootTicket) const;
    // Makes a new content with copies of this ticket's top-level nodes in one namespace. Returns false if that isn't
    // declared.
    bool extractNamespace(const CEDLString& namespaceURI, shared_ptr<IDOMJobTkContent>& extracted) const;
};

// The nodes that can own a ticket are the content root, the document sequence, the fixed document and the page.
class IDOMJobTkOwner : public IDOMNode {
public:
    virtual shared_ptr<IDOMJobTk> getJobTicket() const = 0;
    virtual void setJobTicket(const shared_ptr<IDOMJobTk>& ticket) = 0;
};

// Holds the ticket of an owner, and keeps the ticket's link back to that owner correct.
class CDOMJobTkHolder {
public:
    explicit CDOMJobTkHolder(IDOMJobTkOwner* owner) : m_owner(owner) {}
    CDOMJobTkHolder(const CDOMJobTkHolder&) = delete;
    CDOMJobTkHolder& operator=(const CDOMJobTkHolder&) = delete;
    ~CDOMJobTkHolder() { set(nullptr); }
    const shared_ptr<IDOMJobTk>& get() const { return m_ticket; }
    void set(const shared_ptr<IDOMJobTk>& ticket);

private:
    IDOMJobTkOwner* m_owner;
    shared_ptr<IDOMJobTk> m_ticket;
};

// Makes a ticket whose content has that level and the standard namespaces, but no settings yet.
shared_ptr<IDOMJobTk> createJobTicket(IEDLClassFactory* factory, IDOMJobTkContent::eLevel level);

// Makes the ticket for a cloned owner: a new ticket that shares the content. Returns null if there is no ticket to
// copy.
shared_ptr<IDOMJobTk> copyJobTicket(const shared_ptr<IDOMJobTk>& ticket, IEDLClassFactory* factory);
// Does the same, but also copies the content.
shared_ptr<IDOMJobTk> cloneJobTicket(const shared_ptr<IDOMJobTk>& ticket, IEDLClassFactory* factory);

// Returns null if the object isn't an owner or has no ticket.
shared_ptr<IDOMJobTk> getJobTicketOf(const shared_ptr<IEDLObject>& object);

// Makes a new content with the settings of both, where those of `winning` take precedence. Either may be null.
bool mergeContents(shared_ptr<IDOMJobTkContent>& merged, const shared_ptr<IDOMJobTkContent>& winning,
                   const shared_ptr<IDOMJobTkContent>& other, IEDLClassFactory* factory);

} // namespace DIZ
