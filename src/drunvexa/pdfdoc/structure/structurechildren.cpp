// The three kinds of children of a structure element.
#include "drunvexa/pdfdoc/structure/structureimpl.h"

#include "drunvexa/pdfdoc/objectstoredict.h"

#include "controller/edlerror.h"
#include "controller/values/pvalue.h"
#include "dom/domproperties.h"
#include "dom/nodes/domnode.h"

using namespace DIZ;

namespace DrunVexa {

namespace {

// The entry is returned as it stands in the dictionary and references are not followed, so an
// /MCID that is a reference gives null for IPDFInteger. Null also stands for an object that is no
// dictionary, a missing key and a value of another type.
template<class T> shared_ptr<T> entryOf(const shared_ptr<IPDFObject>& object, const char* key) {
    const shared_ptr<IPDFDictionary> dictionary = asDictionary(object);
    return dictionary ? dynamicCast<T>(dictionary->get(key)) : nullptr;
}

// The factory method rejects a null element and m_element is const, so the methods use it
// unchecked.
class CStructureElementReferenceChild : public IStructureElementReferenceChild {
public:
    explicit CStructureElementReferenceChild(const shared_ptr<IStructureElement>& element) : m_element(element) {}

    eChildType getChildType() const override { return eElement; }
    shared_ptr<IStructureElementChild> clone() override {
        // The element is cloned along with its children, so the copy can be changed without
        // touching this child's element.
        return new CRCObjectSingle<CStructureElementReferenceChild>(m_element->clone());
    }
    shared_ptr<IStructureElement> getElement() const override { return m_element; }

private:
    const shared_ptr<IStructureElement> m_element;
};

// The kid has one of two shapes: a bare integer, which is the MCID itself, or a dictionary that
// holds the id under /MCID. For a bare integer getStream and getPage return null, because entryOf
// finds no dictionary to look in.
class CStructureMarkedContentReferenceChild : public IStructureMarkedContentReferenceChild,
                                              public IStructureContentChild {
public:
    explicit CStructureMarkedContentReferenceChild(const shared_ptr<IPDFObject>& object) : m_object(object) {}

    eChildType getChildType() const override { return eMarkedContent; }
    shared_ptr<IStructureElementChild> clone() override {
        return new CRCObjectSingle<CStructureMarkedContentReferenceChild>(m_object->deepCopy());
    }
    const shared_ptr<IPDFObject>& getKidObject() const override { return m_object; }

    // The id alone is not enough, because ids are numbered per content stream and the same number
    // can occur under several elements. The element reference has to agree as well.
    bool matches(const shared_ptr<IStructureElement>& element,
                 const shared_ptr<IMarkedContentStructureDetails>& details) const override {
        const auto id = entryOf<IPDFInteger>(details ? details->getProperties() : nullptr, "MCID");
        // Details without an integer MCID are an error here, not a mismatch.
        if (!element || !id)
            throwError(errUndefined);
        return id->getValue() == getMCID() && details->getElementReference()->equals(element->getReference());
    }
    // The integer 7 and a dictionary with /MCID 7 both give 7. A dictionary whose /MCID is missing
    // or is no direct integer gives -1.
    int32_t getMCID() const override {
        const auto id = m_object->getType() == ePDFInteger ? dynamicCast<IPDFInteger>(m_object)
                                                           : entryOf<IPDFInteger>(m_object, "MCID");
        return id ? id->getValue() : -1;
    }
    shared_ptr<IPDFFarReference> getStream() const override { return entryOf<IPDFFarReference>(m_object, "Stm"); }
    shared_ptr<IPDFFarReference> getPage() const override { return entryOf<IPDFFarReference>(m_object, "Pg"); }

private:
    const shared_ptr<IPDFObject> m_object;
};

class CStructureObjectReferenceChild : public IStructureObjectReferenceChild, public IStructureContentChild {
public:
    explicit CStructureObjectReferenceChild(const shared_ptr<IPDFObject>& dictionary) : m_dictionary(dictionary) {}

    eChildType getChildType() const override { return eObject; }
    shared_ptr<IStructureElementChild> clone() override {
        return new CRCObjectSingle<CStructureObjectReferenceChild>(m_dictionary->deepCopy());
    }
    const shared_ptr<IPDFObject>& getKidObject() const override { return m_dictionary; }

    bool refersTo(const shared_ptr<IDOMNode>& node) const override {
        if (!node)
            throwError(errUndefined);
        PValue property;
        // A node without a counted objectRef has not been given an identity, so no child can refer
        // to it and the answer is false. A counted value that is no far reference is an error
        // instead.
        if (!node->getProperty(nodekey::objectRef, property) || property.kind() != PValue::counted)
            return false;
        const auto reference = dynamicCast<IPDFFarReference>(property.getCounted());
        if (!reference)
            throwError(errUndefined);
        const shared_ptr<IPDFFarReference> object = getObject();
        // The values are compared, not the pointers, since two reference objects can name the same
        // PDF object.
        return object && object->getValue() == reference->getValue();
    }
    shared_ptr<IPDFFarReference> getObject() const override { return entryOf<IPDFFarReference>(m_dictionary, "Obj"); }

private:
    const shared_ptr<IPDFObject> m_dictionary;
};

} // namespace

shared_ptr<IStructureElement> elementOf(const shared_ptr<IStructureElementChild>& child) {
    if (child->getChildType() != IStructureElementChild::eElement)
        return nullptr;
    // The cast is unchecked and relies on getChildType alone, so a class may return eElement only
    // if it implements IStructureElementReferenceChild.
    return static_cast<const IStructureElementReferenceChild&>(*child).getElement();
}

shared_ptr<IStructureElementReferenceChild>
IStructureElementReferenceChild::create(IEDLClassFactory* factory, const shared_ptr<IStructureElement>& element) {
    if (!factory || !element)
        throwError(errBadArguments);
    return new CRCObjectSingle<CStructureElementReferenceChild>(element);
}

shared_ptr<IStructureMarkedContentReferenceChild>
IStructureMarkedContentReferenceChild::create(IEDLClassFactory* factory, const shared_ptr<IPDFObject>& object,
                                              const shared_ptr<IPDFObjectStore>& store) {
    if (!factory || !object)
        throwError(errUndefined);
    const auto id = entryOf<IPDFObject>(object, "MCID");
    // A bare integer, a direct id and a missing id all end here. The object is kept without a
    // copy, so the child shares it with the caller.
    if (!id || (id->getType() != ePDFReference && id->getType() != ePDFFarReference))
        return new CRCObjectSingle<CStructureMarkedContentReferenceChild>(object);
    // The store is needed only to look up an indirect id, so callers with a direct one can leave
    // it out.
    if (!store)
        throwError(errUndefined);
    // The id is replaced in a copy, which leaves the caller's dictionary with its reference. The
    // replacement is needed because getMCID does not follow references. If the id cannot be
    // resolved, the reference stays and getMCID returns -1.
    const shared_ptr<IPDFDictionary> copy = asDictionary(object->deepCopy());
    if (const shared_ptr<IPDFObject> resolved = resolveIn(*store, id))
        copy->put("MCID", resolved);
    return new CRCObjectSingle<CStructureMarkedContentReferenceChild>(copy);
}

shared_ptr<IStructureObjectReferenceChild>
IStructureObjectReferenceChild::create(IEDLClassFactory* factory, const shared_ptr<IPDFDictionary>& dictionary) {
    if (!factory || !dictionary)
        throwError(errUndefined);
    return new CRCObjectSingle<CStructureObjectReferenceChild>(dictionary);
}

} // namespace DrunVexa
