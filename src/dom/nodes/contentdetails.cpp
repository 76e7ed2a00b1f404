// Marks on content, and references to structure elements. The details of layers are with the layers, in pdfdoc.
#include "dom/nodes/contentdetails.h"

#include "controller/edlerror.h"
#include "controller/values/edlhash.h"

using namespace DIZ;

namespace DrunVexa {

namespace {

class CStructureElementReference : public IStructureElementReference {
public:
    explicit CStructureElementReference(const CPDFFarReference& identity) : m_identity(identity) {}

    const CPDFFarReference& getIdentity() const override { return m_identity; }
    void hash(uint64_t& state) const override { hashObjectIdentity(m_identity, state); }

private:
    const CPDFFarReference m_identity;
};

template<class Interface> class CMarks : public Interface {
public:
    CMarks(IEDLClassFactory* factory, const CEDLString& tag, const shared_ptr<IPDFObject>& properties, bool point)
        : m_tag(tag), m_properties(properties), m_point(point) {
        if (!factory || tag.empty())
            throwError(errBadArguments);
    }

    CEDLString getTag() const override { return m_tag; }
    shared_ptr<IPDFObject> getProperties() const override { return m_properties; }
    bool isPoint() const override { return m_point; }

private:
    const CEDLString m_tag;
    const shared_ptr<IPDFObject> m_properties;
    const bool m_point;
};

using CMarkedContentDetails = CMarks<IMarkedContentDetails>;

class CMarkedContentArtifactDetails : public CMarks<IMarkedContentArtifactDetails> {
public:
    using CMarks::CMarks;

    CEDLString getArtifactType() const override { return getName("Type"); }
    CEDLString getArtifactSubtype() const override { return getName("Subtype"); }

private:
    CEDLString getName(const char* key) const {
        const auto dictionary = dynamicCast<IPDFDictionary>(getProperties());
        const auto name = dynamicCast<IPDFName>(dictionary ? dictionary->get(key) : nullptr);
        return name ? name->getValue() : CEDLString();
    }
};

class CMarkedContentStructureDetails : public CMarks<IMarkedContentStructureDetails> {
public:
    CMarkedContentStructureDetails(IEDLClassFactory* factory, const CEDLString& tag,
                                   const shared_ptr<IPDFObject>& properties, bool point,
                                   const shared_ptr<IStructureElementReference>& element)
        : CMarks(factory, tag, properties, point), m_element(element) {
        if (!element)
            throwError(errBadArguments);
    }

    shared_ptr<IStructureElementReference> getElementReference() const override { return m_element; }

private:
    const shared_ptr<IStructureElementReference> m_element;
};

} // namespace

void hashObjectIdentity(const CPDFFarReference& identity, uint64_t& state) {
    constexpr std::string_view kind = "ObjectReference";
    hashBytes(kind.data(), kind.size(), state);
    hashValue(identity.sourceId, state);
    hashValue(identity.allocatorId, state);
    hashValue(identity.reference.objectNumber, state);
    hashValue(identity.reference.generation, state);
}

shared_ptr<IStructureElementReference> IStructureElementReference::create(const CPDFFarReference& identity) {
    return new CRCObjectSingle<CStructureElementReference>(identity);
}

shared_ptr<IMarkedContentDetails> IMarkedContentDetails::create(IEDLClassFactory* factory, const CEDLString& tag,
                                                                const shared_ptr<IPDFObject>& properties, bool point) {
    return new CRCObjectSingle<CMarkedContentDetails>(factory, tag, properties, point);
}

shared_ptr<IMarkedContentArtifactDetails>
IMarkedContentArtifactDetails::create(IEDLClassFactory* factory, const CEDLString& tag,
                                      const shared_ptr<IPDFObject>& properties, bool point) {
    return new CRCObjectSingle<CMarkedContentArtifactDetails>(factory, tag, properties, point);
}

shared_ptr<IMarkedContentStructureDetails>
IMarkedContentStructureDetails::create(IEDLClassFactory* factory, const CEDLString& tag,
                                       const shared_ptr<IPDFObject>& properties, bool point,
                                       const shared_ptr<IStructureElementReference>& element) {
    return new CRCObjectSingle<CMarkedContentStructureDetails>(factory, tag, properties, point, element);
}

} // namespace DrunVexa
