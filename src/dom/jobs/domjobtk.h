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
// Where our own processing settings stand, and the parameters for all filters.
inline constexpr char pipelineNamespace[] = "http://vexa.invalid/diz/pipeline/2008";

struct QName {
    shared_ptr<IEDLNamespace> ns;
    CEDLWString localName;

    bool isEmpty() const { return localName.empty(); }
    // By URI and local name; prefixes play no part.
    bool operator==(const QName& other) const;
};

// An element of the print schema, such as a feature with its options. No locks here.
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
    virtual void setKind(eKind kind) = 0; // once
    virtual QName getName() const = 0;
    virtual void setName(const QName& name) = 0;
    // "psk:PageMediaSize"; the bare name without a namespace.
    virtual CEDLWString getPrefixedName() const = 0;
    // The root of the node's tree, or null.
    shared_ptr<IDOMJobTkContent> getContent() const;
    // The first child if it is a value; if it is a ParameterRef, the value of that ParameterInit. Otherwise null.
    shared_ptr<IDOMJobTkValue> getValue() const;
    // The first match at any depth, parents before their children; null when there is none.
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
    virtual void setValue(const PValue& value) = 0; // an empty one is errUndefined
};

// Any other XML element, kept to be written back.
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

// Root of a ticket's tree, with the namespaces that its names are in.
class IDOMJobTkContent : public IDOMNode {
public:
    enum eLevel : int32_t { eLevelNone = 0, eLevelDefault, eLevelJob, eLevelDocument, eLevelPage };
    struct Data : CClassParams {
        eLevel level = eLevelNone;
        double version = 0;
        bool modified = false;
    };
    // With a level and a child. From then on the level stays.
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
    // A further prefix for a known URI becomes another name of the namespace that has it. A prefix that is taken is
    // errBadArguments; here it gives null.
    virtual shared_ptr<IEDLNamespace> declareNamespace(const CEDLString& prefix, const CEDLString& uri) = 0;
    virtual void addNamespace(const shared_ptr<IEDLNamespace>& ns) = 0;
    virtual shared_ptr<IEDLNamespace> findNamespaceByUri(const CEDLString& uri) const = 0;
    virtual shared_ptr<IEDLNamespace> findNamespaceByPrefix(const CEDLString& prefix) const = 0;
    // "psk", "psf", "xsd" and "xsi".
    virtual void addStandardNamespaces() = 0;
    // Empty for a URI that isn't declared.
    virtual QName makeQName(const CEDLWString& localName, const CEDLString& uri) const = 0;
    // The namespace of that URI. A new one gets the prefix, or one that is made up when that is taken.
    shared_ptr<IEDLNamespace> findOrDeclareNamespace(const CEDLString& prefix, const CEDLString& uri);
    // From "uri|name" and from "prefix:name"; empty without the separator or the namespace.
    QName qnameFromExpandedName(std::string_view text) const;
    QName qnameFromPrefixedName(std::string_view text) const;

    // The first match at any depth, parents before their children; null when there is none.
    shared_ptr<IDOMJobTkNode> findChild(IDOMJobTkNode::eKind kind, const QName& name) const;
    shared_ptr<IDOMJobTkNode> findChild(IDOMJobTkNode::eKind kind, const CEDLWString& localName,
                                        const CEDLString& namespaceURI) const;

    // These add the Feature or ParameterInit when the ticket has none of that name, and mark the content modified.
    void selectFeatureOption(const shared_ptr<IEDLNamespace>& ns, const CEDLString& localName, const QName& option);
    void setParameterInit(const shared_ptr<IEDLNamespace>& ns, const CEDLString& localName, const PValue& value);
    // Turns entries such as "flate_c;res_g=150" into features and parameters of the pipeline namespace. Later entries
    // win. False when the namespace can't be declared.
    bool applyOptionString(const CEDLString& options);

    // Takes over the namespaces, the chosen options and the parameter values of a print ticket in XML. False when it
    // can't be read to its end; what came before the fault has been taken over.
    bool readFromFile(const CEDLString& path);
    bool readFromStream(const shared_ptr<IRAInputStream>& stream);

    // The factory that made the content, and makes its nodes.
    virtual IEDLClassFactory* getClassFactory() const = 0;
};

// How a job, a document or a page is to be produced. The owner keeps the ticket, which knows it by a plain pointer.
class IDOMJobTk : public IEDLObject {
public:
    virtual void setOwner(IDOMJobTkOwner* owner) = 0;
    // Called by an owner that dies or takes another ticket. Does nothing when the ticket has a new one already.
    virtual void forgetOwner(IDOMJobTkOwner* owner) = 0;
    virtual shared_ptr<IDOMJobTkOwner> getOwner() const = 0;
    virtual void setContent(const shared_ptr<IDOMJobTkContent>& content) = 0;
    virtual shared_ptr<IDOMJobTkContent> getContent() const = 0;

    // Searches this ticket, then those of the owner's ancestors. Null when none has the node.
    shared_ptr<IDOMJobTkNode> findNode(IDOMJobTkNode::eKind kind, const QName& name) const;
    shared_ptr<IDOMJobTkNode> findNodeByName(IDOMJobTkNode::eKind kind, const CEDLWString& localName,
                                             const CEDLString& namespaceURI) const;
    // Folds this level and those above it into the accumulator, whose own settings win; it may start as null. The
    // content root's ticket takes part only on request. False for a ticket without an owner.
    bool mergeWithAncestors(shared_ptr<IDOMJobTkContent>& accumulator, bool includeRootTicket) const;
    // A new content with copies of this ticket's top-level nodes in a namespace; false when that isn't declared.
    bool extractNamespace(const CEDLString& namespaceURI, shared_ptr<IDOMJobTkContent>& extracted) const;
};

class IDOMJobTkOwner : public IDOMNode {
public:
    virtual shared_ptr<IDOMJobTk> getJobTicket() const = 0;
    virtual void setJobTicket(const shared_ptr<IDOMJobTk>& ticket) = 0;
};

// An owner's ticket; keeps the link back right.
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

// With a content of that level, which has the standard namespaces and no settings yet.
shared_ptr<IDOMJobTk> createJobTicket(IEDLClassFactory* factory, IDOMJobTkContent::eLevel level);

// What a copied owner gets: a ticket of its own with the same content. Null without a ticket or its class.
shared_ptr<IDOMJobTk> copyJobTicket(const shared_ptr<IDOMJobTk>& ticket, IEDLClassFactory* factory);
// The same with a content of its own.
shared_ptr<IDOMJobTk> cloneJobTicket(const shared_ptr<IDOMJobTk>& ticket, IEDLClassFactory* factory);

// Null when the object is no owner or has no ticket.
shared_ptr<IDOMJobTk> getJobTicketOf(const shared_ptr<IEDLObject>& object);

// A new content with the settings of both, where those of the first win. Either may be null.
bool mergeContents(shared_ptr<IDOMJobTkContent>& merged, const shared_ptr<IDOMJobTkContent>& winning,
                   const shared_ptr<IDOMJobTkContent>& other, IEDLClassFactory* factory);

} // namespace DIZ
