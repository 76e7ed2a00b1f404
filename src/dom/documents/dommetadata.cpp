/*
 * Implements the small value holders around a document's content, and the helpers that read
 * metadata values as text or dates. Metadata is kept in one property table for each category, made
 * when the first value is set. Attributes, relations and namespaces keep their fields in a record,
 * and the two containers wrap a collection that exists from construction on. Copies are made
 * through a class factory by class id and then filled through the public interface, so they depend
 * on the table of classes at the end.
 */
#include "dom/documents/dommetadata.h"

#include "controller/values/edltime.h"
#include "controller/values/pvalue.h"
#include "dom/domclassid.h"
#include "dom/domproperties.h"
#include "dom/domrecord.h"
#include "dom/domregister.h"

#include <memory>

namespace DIZ {

// Compares the whole name including its case. Note that "creator" leads to "Author", so the result
// isn't simply the capitalized name. The pointer refers to a literal and stays valid.
const char* getInformationKeyOf(std::string_view coreProperty) {
    static constexpr std::pair<std::string_view, const char*> keys[] = {{"title", "Title"},
                                                                        {"creator", "Author"},
                                                                        {"subject", "Subject"},
                                                                        {"keywords", "Keywords"},
                                                                        {"created", "CreationDate"}};
    for (const auto& [property, key] : keys)
        if (property == coreProperty)
            return key;
    return nullptr;
}

// Starts with the plain text of the value and then adds the list items. A list of "A" and "B"
// gives "A; B" for "Author" but "A" for "Title". For a title or subject, an item is taken only
// while the text is still empty, so empty items at the front are passed over.
CEDLWString getInformationText(std::string_view key, const PValue& value) {
    CEDLWString text = value.getWideString();
    for (const CEDLWString& item : value.getTextList())
        if (text.empty() || (key != "Title" && key != "Subject"))
            text += (text.empty() ? u"" : u"; ") + item;
    return text;
}

// The counted object is looked at only if the value has no other object. An object of another type
// gives null and isn't followed by a second try.
shared_ptr<IEDLTime> getDateOf(const PValue& value) {
    return value.getObject() ? dynamicCast<IEDLTime>(value.getObject()) : dynamicCast<IEDLTime>(value.getCounted());
}

// Values in one table for each category. A category without a table is one that was never set,
// which getKeyEnumerator() reports as null.
class CDOMMetadata : public IDOMMetadata {
public:
    const CClassID& getClassID() const override { return classid::CDOMMetadata; }
    // Fills the new object through setValue(), so a table is created in the copy only for a
    // category that has at least one key. If all keys of a category were removed, the original
    // still has an enumerator for it and the copy has none.
    bool clone(shared_ptr<IEDLObject>& copy, IEDLClassFactory* factory) override {
        copy = factory ? factory->createObject(getClassID()) : nullptr;
        auto* metadata = dynamic_cast<IDOMMetadata*>(copy.get());
        if (!metadata)
            return false;
        for (uint32_t i = 0; i < eCategoryCount; ++i) {
            const auto category = eCategory(i);
            CEDLString key;
            auto keys = getKeyEnumerator(category);
            // The enumerator is null for a category that was never set. The key comes from the
            // same table that is searched, so find() can be dereferenced.
            while (keys && keys->getNext(&key))
                metadata->setValue(category, key, *m_tables[category]->find(key));
        }
        return true;
    }

    // Leaves value untouched if the category or the key is missing, so a caller's default
    // survives.
    bool getValue(eCategory category, const CEDLString& key, PValue& value) const override {
        const CEDLProperties* table = getTable(category);
        const PValue* found = table ? table->find(key) : nullptr;
        if (found)
            value = *found;
        return found;
    }
    bool setValue(eCategory category, const CEDLString& key, const PValue& value) override {
        // The check has to come before the array is indexed, because eCategoryCount is itself a
        // value of the enum.
        if (category >= eCategoryCount)
            return false;
        if (!m_tables[category])
            m_tables[category] = std::make_unique<CEDLProperties>();
        m_tables[category]->set(key, value);
        return true;
    }
    // The result tells only whether the category exists. Removing an absent key also returns true.
    bool removeValue(eCategory category, const CEDLString& key) override {
        if (CEDLProperties* table = getTable(category))
            table->remove(key);
        return category < eCategoryCount;
    }
    shared_ptr<IInputEnumRC<CEDLString>> getKeyEnumerator(eCategory category) const override {
        const CEDLProperties* table = getTable(category);
        return table ? table->createEnumerator() : nullptr;
    }

private:
    // Checks the range for the methods that only look up or remove. Null means either a category
    // out of range or one without a table, which is why removeValue() checks the category again
    // for its result.
    CEDLProperties* getTable(eCategory category) const {
        return category < eCategoryCount ? m_tables[category].get() : nullptr;
    }
    std::unique_ptr<CEDLProperties> m_tables[eCategoryCount];
};

// There are no setters: after creation the fields are only read, and a different value needs a new
// attribute.
class CDOMExtAttr : public CDOMRecordObject<IDOMExtAttr> {
public:
    const CClassID& getClassID() const override { return classid::CDOMExtAttr; }
    CEDLString getNamespaceURI() const override { return m_data.namespaceURI; }
    CEDLString getName() const override { return m_data.name; }
    CEDLString getAttributeValue() const override { return m_data.value; }
};

class CDOMExtAttrContainer : public IDOMExtAttrContainer {
public:
    const CClassID& getClassID() const override { return classid::CDOMExtAttrContainer; }
    // Clones each attribute, so the two containers share none. If one fails, the result is false
    // and copy holds only the attributes before it.
    bool clone(shared_ptr<IEDLObject>& copy, IEDLClassFactory* factory) override {
        copy = factory ? factory->createObject(getClassID()) : nullptr;
        auto* container = dynamic_cast<IDOMExtAttrContainer*>(copy.get());
        if (!container)
            return false;
        shared_ptr<IDOMExtAttr> attribute;
        for (auto attributes = createEnumerator(); attributes->getNext(&attribute);) {
            shared_ptr<IEDLObject> own;
            if (!attribute->clone(own, factory))
                return false;
            container->append(dynamicCast<IDOMExtAttr>(own));
        }
        return true;
    }

    shared_ptr<IInputEnumRC<shared_ptr<IDOMExtAttr>>> createEnumerator() override {
        return m_attributes->createEnumerator();
    }
    uint32_t getCount() const override { return m_attributes->getCount(); }
    void clear() override { m_attributes->clear(); }
    // Null is kept out here, so clone() and remove() can use the stored attributes without a
    // check.
    bool append(const shared_ptr<IDOMExtAttr>& attribute) override {
        return attribute && m_attributes->append(attribute);
    }
    bool remove(const shared_ptr<IDOMExtAttr>& attribute) override {
        if (!attribute)
            return false;
        shared_ptr<IDOMExtAttr> own;
        // The enumerator marks the position to remove. The method returns right after the removal,
        // so the enumerator isn't moved on over a changed collection.
        for (auto attributes = m_attributes->createEnumerator(); attributes->getNext(&own);)
            if (own->getName() == attribute->getName() && own->getNamespaceURI() == attribute->getNamespaceURI())
                return m_attributes->removeAt(attributes);
        return false;
    }

private:
    shared_ptr<IEDLCollection<shared_ptr<IDOMExtAttr>>> m_attributes =
        CEDLCollectionSinge<shared_ptr<IDOMExtAttr>>::create();
};

class CDOMNodeRel : public CDOMRecordObject<IDOMNodeRel> {
public:
    const CClassID& getClassID() const override { return classid::CDOMNodeRel; }
    CEDLString getFirstString() const override { return m_data.firstString; }
    CEDLString getSecondString() const override { return m_data.secondString; }
    uint64_t getNumber() const override { return m_data.number; }
    // Replaces all three fields together; there is no setter for a single one.
    void set(const CEDLString& firstString, const CEDLString& secondString, uint64_t number) override {
        m_data.firstString = firstString;
        m_data.secondString = secondString;
        m_data.number = number;
    }
};

class CDOMNodeRelContainer : public IDOMNodeRelContainer {
public:
    const CClassID& getClassID() const override { return classid::CDOMNodeRelContainer; }
    shared_ptr<IInputEnumRC<shared_ptr<IDOMNodeRel>>> createEnumerator() override {
        return m_relations->createEnumerator();
    }
    uint32_t getCount() const override { return m_relations->getCount(); }
    void clear() override { m_relations->clear(); }
    bool append(const shared_ptr<IDOMNodeRel>& relation) override { return m_relations->append(relation); }

private:
    shared_ptr<IEDLCollection<shared_ptr<IDOMNodeRel>>> m_relations =
        CEDLCollectionSinge<shared_ptr<IDOMNodeRel>>::create();
};

class CEDLNamespace : public CDOMRecordObject<IEDLNamespace> {
public:
    const CClassID& getClassID() const override { return classid::CEDLNamespace; }
    CEDLString getPrefix() const override { return m_data.prefix; }
    void setPrefix(const CEDLString& prefix) override { m_data.prefix = prefix; }
    CEDLString getURI() const override { return m_data.uri; }
    void setURI(const CEDLString& uri) override { m_data.uri = uri; }
};

// Each row's id has to be the one that the class returns from getClassID(), because clone() asks
// the factory for that id and then casts the result. The rows are static, so they outlive the
// call.
CDOMClasses metadataClasses() {
    static constexpr CClassRow rows[] = {
        {classid::CDOMExtAttr, createClass<CDOMExtAttr>},
        {classid::CDOMExtAttrContainer, createClass<CDOMExtAttrContainer>},
        {classid::CDOMMetadata, createClass<CDOMMetadata>},
        {classid::CDOMNodeRel, createClass<CDOMNodeRel>},
        {classid::CDOMNodeRelContainer, createClass<CDOMNodeRelContainer>},
        {classid::CEDLNamespace, createClass<CEDLNamespace>},
    };
    return rows;
}

} // namespace DIZ
