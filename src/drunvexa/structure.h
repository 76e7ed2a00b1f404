// The logical structure of a tagged document is a tree of elements (sections, paragraphs, figures) that own page
// content.
#pragma once

#include "common/pdfobjects/pdfobjectstore.h"
#include "dom/nodes/contentdetails.h"

#include <map>
#include <vector>

namespace DIZ {
class IDOMNode;
}

namespace DrunVexa {

class IPage;
class IStructure;
class IStructureElement;

// A child of an element is another element, marked content or an object. It never changes.
class IStructureElementChild : public DIZ::IRCObject {
public:
    enum eChildType : int32_t { eElement = 0, eMarkedContent, eObject };
    virtual eChildType getChildType() const = 0;
    virtual shared_ptr<IStructureElementChild> clone() = 0;
};

class IStructureElementReferenceChild : public IStructureElementChild {
public:
    static shared_ptr<IStructureElementReferenceChild> create(DIZ::IEDLClassFactory* factory,
                                                              const shared_ptr<IStructureElement>& element);
    virtual shared_ptr<IStructureElement> getElement() const = 0;
};

// This child stands for one marked-content sequence of a page or a form.
class IStructureMarkedContentReferenceChild : public IStructureElementChild {
public:
    // The object is an MCID or an /MCR dictionary; the store is needed only when /MCID is a reference.
    static shared_ptr<IStructureMarkedContentReferenceChild> create(DIZ::IEDLClassFactory* factory,
                                                                    const shared_ptr<IPDFObject>& object,
                                                                    const shared_ptr<IPDFObjectStore>& store = nullptr);
    // Tells whether the details mark the content that this child of the element stands for.
    virtual bool matches(const shared_ptr<IStructureElement>& element,
                         const shared_ptr<IMarkedContentStructureDetails>& details) const = 0;
    virtual int32_t getMCID() const = 0;                        // It is -1 when the child has none.
    virtual shared_ptr<IPDFFarReference> getStream() const = 0; // It is null for the content of a page.
    virtual shared_ptr<IPDFFarReference> getPage() const = 0;   // Null stands for the element's page.
};

// This child stands for a whole object, such as an annotation or a form.
class IStructureObjectReferenceChild : public IStructureElementChild {
public:
    static shared_ptr<IStructureObjectReferenceChild> create(DIZ::IEDLClassFactory* factory,
                                                             const shared_ptr<IPDFDictionary>& dictionary);
    virtual bool refersTo(const shared_ptr<DIZ::IDOMNode>& node) const = 0;
    virtual shared_ptr<IPDFFarReference> getObject() const = 0; // It may be null.
};

// An element's dictionary is the root of a store of its own. Texts are UTF-8, and an empty one stands for an absent
// entry.
class IStructureElement : public DIZ::IRCObject {
public:
    using Children = DIZ::CEDLVector<shared_ptr<IStructureElementChild>>;
    using StoreMap = std::map<CPDFFarReference, shared_ptr<IPDFObjectStore>>; // The key is a store's root.

    // Makes an element of a type such as "P", without children.
    static shared_ptr<IStructureElement> create(DIZ::IEDLClassFactory* factory, const CEDLString& structureType);
    // Reads the element with all below it. A child that is damaged, has a place already or lies too deep is left out.
    static shared_ptr<IStructureElement> create(DIZ::IEDLClassFactory* factory,
                                                const shared_ptr<IPDFObjectStore>& store, const StoreMap& stores);

    // It copies all below it, and keeps the references equal.
    virtual shared_ptr<IStructureElement> clone() = 0;

    virtual CEDLString getStructureType() const = 0;
    virtual void setStructureType(const CEDLString& type) = 0; // The type must not be empty.
    virtual CEDLString getTitle() const = 0;
    virtual void setTitle(const CEDLString& title) = 0;
    virtual CEDLString getLanguage() const = 0;
    virtual void setLanguage(const CEDLString& language) = 0;
    virtual CEDLString getAlternateDescription() const = 0;
    virtual void setAlternateDescription(const CEDLString& description) = 0;
    virtual CEDLString getActualText() const = 0;
    virtual void setActualText(const CEDLString& text) = 0;
    virtual shared_ptr<IPDFObject> getAttributes() const = 0; // It returns a copy, or null.
    virtual void setAttributes(const shared_ptr<IPDFObject>& attributes) = 0;

    // This element must be in the structure, and the new one not yet.
    virtual void appendChildElement(const shared_ptr<IStructure>& structure,
                                    const shared_ptr<IStructureElement>& element) = 0;
    virtual void insertChildElement(const shared_ptr<IStructure>& structure,
                                    const shared_ptr<IStructureElement>& element, uint32_t index) = 0;
    // The structure doesn't learn of an element that is added this way.
    virtual void appendChild(const shared_ptr<IStructureElementChild>& child) = 0;
    virtual void insertChild(const shared_ptr<IStructureElementChild>& child, uint32_t index) = 0;
    // The node gets the property "ObjectRef" when it has none.
    virtual void appendObjectReference(const shared_ptr<IPage>& page, const shared_ptr<DIZ::IDOMNode>& node) = 0;
    virtual void insertObjectReference(const shared_ptr<IPage>& page, const shared_ptr<DIZ::IDOMNode>& node,
                                       uint32_t index) = 0;
    virtual void removeChild(const shared_ptr<IStructure>& structure, uint32_t index) = 0;
    // Takes a new MCID for the node's page or form. The caller adds the child, and sets the details on a group.
    virtual void createMarkedContent(const shared_ptr<IStructure>& structure, const shared_ptr<IPage>& page,
                                     const shared_ptr<DIZ::IDOMNode>& node,
                                     shared_ptr<IStructureMarkedContentReferenceChild>& child,
                                     shared_ptr<IMarkedContentStructureDetails>& details) = 0;

    virtual const Children& getChildren() const = 0; // This is the list itself, which edits change.
    virtual shared_ptr<IStructureElementReference> getReference() const = 0;
    virtual shared_ptr<IStructureElement> findDescendant(const shared_ptr<IStructureElementReference>& reference) = 0;
    virtual shared_ptr<IPDFObjectStore> getObjectStore() const = 0;
};

// This is the root of the tree. One thread at a time may edit a tree.
class IStructure : public DIZ::IRCObject {
public:
    using Elements = DIZ::CEDLVector<shared_ptr<IStructureElement>>;
    using References = DIZ::CEDLVector<shared_ptr<IStructureElementReference>>;
    using Stores = std::vector<shared_ptr<IPDFObjectStore>>;

    // The store's root is the /StructTreeRoot dictionary. Without a store, the tree starts empty.
    static shared_ptr<IStructure> create(DIZ::IEDLClassFactory* factory,
                                         const shared_ptr<IPDFObjectStore>& store = nullptr,
                                         const Stores& elementStores = {});

    virtual shared_ptr<IStructure> clone() = 0;

    // Makes a node of the page's edited content part of the element. Gives the group that carries the mark: the node
    // itself or a new one in its place. A form becomes the element's as a whole, and is given back.
    virtual shared_ptr<DIZ::IDOMNode> tagNode(const shared_ptr<IStructureElement>& element,
                                              const shared_ptr<IPage>& page, const shared_ptr<DIZ::IDOMNode>& node) = 0;

    virtual void appendChild(const shared_ptr<IStructureElement>& element) = 0;
    virtual void insertChild(const shared_ptr<IStructureElement>& element, uint32_t index) = 0;
    virtual void removeChild(uint32_t index) = 0;
    virtual const Elements& getChildren() const = 0; // This is the list itself, which edits change.
    virtual shared_ptr<IStructureElement> findElement(const shared_ptr<IStructureElementReference>& reference) = 0;

    // ----- for the outputs

    // Gives copies of the stores, with /K and /P as the tree is now. An element comes after those below it. The
    // referenced objects are the forms and annotations that the tree names, each once.
    virtual void writeToObjectStores(shared_ptr<IPDFObjectStore>& store, Stores& elementStores,
                                     DIZ::CEDLVector<shared_ptr<IPDFFarReference>>& referencedObjects) = 0;

    // The parent tree leads from content to its elements. A page's or form's /StructParents is the key of a list by
    // MCID, null where no element owns one; an object's /StructParent that of one element.
    virtual Elements getParentTreeElements(int32_t key) = 0;
    // These return the current key when its entry says the same, and a new key otherwise. Pass -1 when there is none
    // yet.
    virtual int32_t addPageParentTreeEntry(const References& references, int32_t currentKey) = 0;
    virtual int32_t addObjectParentTreeEntry(const shared_ptr<IStructureElementReference>& reference,
                                             int32_t currentKey) = 0;

    // ----- for the elements

    // These include all below the element. They throw when it is in the tree already, or isn't in it.
    virtual void registerElement(const shared_ptr<IStructureElement>& element) = 0;
    virtual void unregisterElement(const shared_ptr<IStructureElement>& element) = 0;
    // Returns one more than the highest MCID in use on that page or form.
    virtual int32_t allocateMCID(const CPDFFarReference& content) = 0;
};

} // namespace DrunVexa
