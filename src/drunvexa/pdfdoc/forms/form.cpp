/*
 * Keeps a PDF form as a tree of fields and widgets, which is built from object stores and written
 * into copies of them. The form and its fields share one template for their lists, while their
 * other entries stay in the dictionaries. IForm::create reads the tree, and later changes go
 * through the holders, which pass them on to the indexes that they have joined. The form looks up
 * ids and widgets in its index, which is made on demand and again once it is stale. An entry is
 * sought in the widget or field itself first, then in the fields above it.
 */
#include "drunvexa/form.h"

#include "drunvexa/pdfdoc/forms/fieldentries.h"
#include "drunvexa/pdfdoc/forms/formindex.h"
#include "drunvexa/pdfdoc/forms/xfa.h"

#include "controller/edlerror.h"
#include "controller/streams/edlstream.h"
#include "controller/uniqueid.h"

#include <algorithm>
#include <atomic>
#include <map>
#include <set>

using namespace DIZ;

namespace DrunVexa {

// ----- entries

std::optional<IFieldEntries::eFieldType> fieldTypeFromName(std::string_view name) {
    // The order has to match the enumerators from eButton on, since the place in this list is
    // added to eButton. "Ch" is at place 2, so it gives eButton + 2. A name that isn't listed
    // gives no type.
    constexpr std::string_view names[] = {"Btn", "Tx", "Ch", "Sig"};
    const auto found = std::find(std::begin(names), std::end(names), name);
    if (found == std::end(names))
        return std::nullopt;
    return IFieldEntries::eFieldType(IFieldEntries::eButton + (found - std::begin(names)));
}

std::optional<IFieldEntries::eFieldType> CFieldDictionary::readFieldType() const {
    return fieldTypeFromName(getNameEntry("FT"));
}

// Keeps the type in memory and leaves the dictionary alone, so that an inherited type isn't
// written out as the field's own.
void CFieldDictionary::setInheritedFieldType(std::optional<Entries::eFieldType> type) {
    CEDLLock lock(m_lock);
    m_inheritedType = type;
}

std::optional<IFieldEntries::eFieldType> CFieldDictionary::getInheritedFieldType() const {
    CEDLLock lock(m_lock);
    return m_inheritedType;
}

// Reads a string, a name or a stream as one text, and an array as one text for each string in it.
// Elements of other kinds are skipped. An empty array gives an empty list, not null, and that
// difference matters to CForm::inherit: null sends it on to the field above, while an empty list
// ends the search.
std::optional<IFieldEntries::Texts> CFieldDictionary::readTexts(const char* key) const {
    CEDLLock lock(m_lock);
    const shared_ptr<IPDFObject> value = getObject(key);
    if (const auto string = dynamicCast<IPDFString>(value))
        return Entries::Texts{string->getTextString()};
    if (const auto name = dynamicCast<IPDFName>(value))
        return Entries::Texts{name->getValue()};
    if (const auto stream = dynamicCast<IPDFStream>(value)) {
        CEDLString text;
        if (!IInputStream::readAllToString(stream->getInputStream(), text))
            throwError(errIO);
        return Entries::Texts{text};
    }
    const auto array = dynamicCast<IPDFArray>(value);
    if (!array)
        return std::nullopt;
    Entries::Texts texts;
    for (uint32_t i = 0; i < array->getLength(); ++i)
        if (const auto string = dynamicCast<IPDFString>(resolve(array->get(i))))
            texts.push_back(string->getTextString());
    return texts;
}

// Chooses the form of the entry by the number of texts. With none the key goes away, so readTexts
// gives null afterwards and a value from a field above can show through. One text becomes a name
// or a string, and several become an array of strings.
void CFieldDictionary::writeTexts(const char* key, const Entries::Texts& texts) {
    CEDLLock lock(m_lock);
    if (texts.empty())
        return removeKey(key);
    if (texts.size() == 1) {
        // The field's own type goes before the inherited one. Without the latter, a kid that
        // leaves its type to its parent would get a string where a button needs a name.
        const std::optional<Entries::eFieldType> own = readFieldType();
        if ((own ? own : m_inheritedType) == Entries::eButton) // its states are names
            return setNameEntry(key, texts.front(), {});
        return setTextString(key, texts.front());
    }
    std::vector<shared_ptr<IPDFObject>> strings;
    for (const CEDLString& text : texts)
        strings.push_back(IPDFString::createTextString(text));
    setArray(key, strings);
}

// A field can tell its value in two more ways: as rich text, and by the places of the chosen options. Viewers that draw
// the field may go by these, and may look for the very bytes of an option.
void CFieldDictionary::writeValue(const Entries::Texts& texts) {
    CEDLLock lock(m_lock);
    // The old value has to be read before it is overwritten. If the texts stay the same, the rich
    // text and the chosen places still fit and are kept.
    const std::optional<Entries::Texts> before = readTexts("V");
    writeTexts("V", texts);
    if (before == texts)
        return;
    removeKey("RV");
    const std::optional<Entries::eFieldType> type = readFieldType();
    if ((type ? type : m_inheritedType) != Entries::eChoice)
        return;

    const shared_ptr<IPDFArray> own = getArrayEntry("Opt");
    const auto options = own ? dynamicCast<IPDFArray>(own->deepCopy()) : nullptr; // as in readOptions
    // The values keep the order of the texts, while the places follow the order of the options.
    // With the options a, b, c and the texts c, a, the loop first puts a into values[1] and 0 into
    // places, then c into values[0] and 2 into places. The result is the values c, a and the
    // places 0, 2.
    std::vector<shared_ptr<IPDFObject>> values(texts.size()), places;
    for (uint32_t i = 0; options && i < options->getLength(); ++i) {
        shared_ptr<IPDFObject> option = resolve(options->get(i));
        // In a pair the first string is the export value, and the texts are compared with that,
        // not with the text on show.
        if (const auto pair = dynamicCast<IPDFArray>(option); pair && pair->getLength() == 2)
            option = resolve(pair->get(0));
        const auto value = dynamicCast<IPDFString>(option);
        const auto text = value ? std::ranges::find(texts, value->getTextString()) : texts.end();
        if (text == texts.end())
            continue;
        values[text - texts.begin()] = value;
        places.push_back(IPDFInteger::create(int32_t(i)));
    }
    // The places are dropped unless they match the texts one to one. That fails if a text is no
    // option, if two options have the same value, which gives too many places, or if a text comes
    // twice, which leaves a null in values. It also fails if this dictionary has no options of its
    // own. The value then stays as writeTexts wrote it.
    if (places.empty() || places.size() != texts.size() || std::ranges::count(values, nullptr))
        return removeKey("I");
    // Puts the option's own string object in place of the newly made one, so that the bytes are
    // those of the option even where another encoding would give the same text.
    if (values.size() == 1)
        setObject("V", values.front());
    else
        setArray("V", values, nullptr, nullptr, true);
    // A single choice is clear from its value, so its place is only updated if the field already
    // had one. Several choices get their places in any case.
    if (values.size() > 1 || getObject("I"))
        setArray("I", places);
}

// Returns null if the dictionary has no list of its own, which lets CForm::inherit look further
// up. A list without usable options gives an empty result and ends that search.
std::optional<IFieldEntries::Options> CFieldDictionary::readOptions() const {
    CEDLLock lock(m_lock);
    const shared_ptr<IPDFArray> own = getArrayEntry("Opt");
    if (!own)
        return std::nullopt;
    // Thousands of fields may share one list. This one would keep the pairs that it is asked for.
    const auto array = dynamicCast<IPDFArray>(own->deepCopy());
    Entries::Options options;
    for (uint32_t i = 0; i < array->getLength(); ++i) {
        const shared_ptr<IPDFObject> option = resolve(array->get(i));
        // A plain string has an empty export value. The code below then finds no pair in it and
        // goes on to the next option.
        if (const auto text = dynamicCast<IPDFString>(option))
            options.push_back({text->getTextString(), {}});
        const auto pair = dynamicCast<IPDFArray>(option);
        if (!pair || pair->getLength() != 2)
            continue;
        // The file has the export value first and the shown text second, and COption takes them
        // the other way round. The pair (de) (German) becomes the text German with the export
        // value de.
        const auto value = dynamicCast<IPDFString>(resolve(pair->get(0)));
        const auto text = dynamicCast<IPDFString>(resolve(pair->get(1)));
        if (value && text)
            options.push_back({text->getTextString(), value->getTextString()});
    }
    return options;
}

// Reverses readOptions: an option without an export value becomes a plain string, another one a
// pair with the export value in front. An empty list is written as an empty array, and the key
// isn't removed.
void CFieldDictionary::writeOptions(const Entries::Options& options) {
    std::vector<shared_ptr<IPDFObject>> array;
    for (const Entries::COption& option : options) {
        const shared_ptr<IPDFString> text = IPDFString::createTextString(option.text);
        if (option.exportValue.empty()) {
            array.push_back(text);
            continue;
        }
        const shared_ptr<IPDFArray> pair = IPDFArray::create(0);
        pair->append(IPDFString::createTextString(option.exportValue));
        pair->append(text);
        array.push_back(pair);
    }
    setArray("Opt", array);
}

namespace {

// ----- the tree

// Stores of fields by the references to them. Each makes one field and is null then.
using FieldStores = std::map<CPDFFarReference, shared_ptr<IPDFObjectStore>>;

shared_ptr<IFormField> createField(IEDLClassFactory* factory, const shared_ptr<IPDFObjectStore>& store,
                                   FieldStores& stores);

// Counts the new names of fields that have a holder. They don't know it, so a holder trusts its set of names only while
// this stays the same.
std::atomic<uint64_t> renamings{1};

// What a holder needs of its fields beyond their interface.
class IHeldField {
public:
    // Tells the field that from now on its new names have to be counted in renamings.
    virtual void noteHolder() = 0;
    // It lists all that lies below it, and reports later changes.
    virtual void joinIndex(const std::shared_ptr<CFormIndex>& index) = 0;

protected:
    // It is protected and not virtual, because nobody may delete a field through this interface.
    ~IHeldField() = default;
};

// Crosses over from the public interface to the internal one. A field of another implementation
// can't take part in the indexes or the count of renamings, so it is refused with an error.
IHeldField& asHeld(IFormField& field) {
    auto* held = dynamic_cast<IHeldField*>(&field);
    if (!held)
        throwError(errUndefined);
    return *held;
}

// Tells a field, and those below it, the type that they inherit.
void handDownFieldType(IFormField& field, std::optional<IFieldEntries::eFieldType> type) {
    if (auto* dictionary = dynamic_cast<CFieldDictionary*>(&field))
        dictionary->setInheritedFieldType(type);
    // The field's own type replaces the inherited one for all below it, down to the next field
    // that has its own. If a Btn field has a kid without a type, the kid is told eButton. If the
    // kid is Tx, it is told eButton too, but its own kids are told eTx.
    const std::optional<IFieldEntries::eFieldType> own = field.getFieldType();
    for (const shared_ptr<IFormField>& kid : field.getFields())
        handDownFieldType(*kid, own ? own : type);
}

// Base: the interface over the dictionary. The lists are the truth; the dictionary's own list only counts when the
// object is made.
template<class Base> class CFieldHolder : public Base {
public:
    using Fields = IFieldHolder::Fields;
    using Widgets = IFieldHolder::Widgets;

    Fields getFields() override {
        CEDLLock lock(this->m_lock);
        return m_fields;
    }
    bool hasFieldNamed(const CEDLString& partialName) override {
        CEDLLock lock(this->m_lock);
        // The count is taken before the names are read. If a field is renamed during the loop, the
        // count has moved on and the next call reads the names again. A cleared m_namesAsOf never
        // equals the count, which starts at 1.
        if (const uint64_t now = renamings; std::exchange(m_namesAsOf, now) != now) {
            m_names.clear();
            for (const shared_ptr<IFormField>& field : m_fields)
                m_names.insert(field->getPartialName());
        }
        return m_names.contains(partialName);
    }
    // Refuses null, the holder itself and a field that already has this holder somewhere below it,
    // since a loop in the tree would make the recursive methods run forever. A form has the id 0,
    // which skips that last test. The nested calls take m_lock again, so it has to allow this for
    // the same thread.
    void addField(const shared_ptr<IFormField>& field) override {
        if (!field || field->getUniqueId() == getOwnId() || (getOwnId() && field->hasField(getOwnId())))
            throwError(errBadArguments);
        CEDLLock lock(this->m_lock);
        if (hasFieldNamed(field->getPartialName()))
            throwError(errDuplicateField);
        // The field has to know of its holder before its name is noted. A new name from then on
        // raises the count, and the set is read anew.
        appendField(field);
        m_names.insert(field->getPartialName());
        handDownFieldType(*field, getTypeOfKids());
        // A new field can be entered into the living indexes with all that is below it, so they
        // needn't be made again.
        for (const std::shared_ptr<CFormIndex>& index : getIndexesLocked())
            enterFieldLocked(field, index);
    }
    void removeField(const shared_ptr<IFormField>& field) override {
        if (!field)
            throwError(errBadArguments);
        CEDLLock lock(this->m_lock);
        if (!std::erase(m_fields, field))
            throwError(errFieldNotFound);
        // Taking out a field would mean taking out its whole subtree, so the indexes are marked
        // stale instead and the names are read again when they are next needed.
        forgetFieldsLocked();
    }
    void clearFields() override {
        CEDLLock lock(this->m_lock);
        m_fields.clear();
        forgetFieldsLocked();
    }
    // The path receives the fields between this holder and the one that is sought, the nearest to
    // the latter first. In A > B > C > D, a search from A for D has C added by B and then B added
    // by A, which gives C, B. A direct kid adds nothing.
    bool hasField(uint64_t id, Fields* path) override {
        CEDLLock lock(this->m_lock);
        return std::any_of(m_fields.begin(), m_fields.end(),
                           [id](const auto& field) { return field->getUniqueId() == id; }) ||
               isBelowField([&](IFormField& field) { return field.hasField(id, path); }, path);
    }

    Widgets getWidgets() override {
        CEDLLock lock(this->m_lock);
        return m_widgets;
    }
    void addWidget(const shared_ptr<IAnnotationReference>& widget) override {
        if (!widget)
            throwError(errBadArguments);
        CEDLLock lock(this->m_lock);
        // A widget counts by its identity, so a second reference object for the same annotation is
        // a duplicate. The set is tried first, and the list stays as it was if this fails.
        if (!m_widgetIdentities.insert(widget->getIdentity()).second)
            throwError(errDuplicateWidget);
        m_widgets.push_back(widget);
        for (const std::shared_ptr<CFormIndex>& index : getIndexesLocked())
            index->addWidget(widget->getIdentity(), asField());
    }
    void removeWidget(const shared_ptr<IAnnotationReference>& widget) override {
        if (!widget)
            throwError(errBadArguments);
        CEDLLock lock(this->m_lock);
        const CPDFFarReference identity = widget->getIdentity();
        if (!m_widgetIdentities.erase(identity))
            throwError(errWidgetNotFound);
        // The caller's object may differ from the one in the list, so they are compared by
        // identity and not by pointer.
        std::erase_if(m_widgets, [&](const auto& other) { return other->getIdentity() == identity; });
        for (const std::shared_ptr<CFormIndex>& index : getIndexesLocked())
            index->removeWidget(identity, asField());
    }
    void clearWidgets() override {
        CEDLLock lock(this->m_lock);
        m_widgets.clear();
        m_widgetIdentities.clear();
        markIndexesStaleLocked();
    }
    bool hasWidget(const shared_ptr<IAnnotationReference>& widget, Fields* path) override {
        if (!widget)
            throwError(errBadArguments);
        CEDLLock lock(this->m_lock);
        return m_widgetIdentities.contains(widget->getIdentity()) ||
               isBelowField([&](IFormField& field) { return field.hasWidget(widget, path); }, path);
    }

protected:
    virtual uint64_t getOwnId() const { return 0; }
    virtual shared_ptr<IFormField> asField() { return nullptr; }
    virtual std::optional<IFieldEntries::eFieldType> getTypeOfKids() const { return std::nullopt; }

    // Sorts the references in the list: one that has a store is a field, any other is taken for a
    // widget. Elements that aren't references are skipped, as is a widget that this list has
    // already named.
    void readLists(const char* key, FieldStores& stores) {
        const shared_ptr<IPDFArray> list = this->getArrayEntry(key);
        for (uint32_t i = 0; list && i < list->getLength(); ++i) {
            const auto reference = dynamicCast<IPDFFarReference>(list->get(i));
            if (!reference)
                continue;
            const auto found = stores.find(reference->getValue());
            if (found == stores.end()) {
                // Setting the store to null before the field is made keeps it from being made
                // twice. If the kids of a field refer back to it, the lookup finds the null and
                // passes over it, so the recursion ends. Such a reference isn't taken for a widget
                // either, because its key is still in the map.
                if (m_widgetIdentities.insert(reference->getValue()).second)
                    m_widgets.push_back(IAnnotationReference::create(reference->getValue()));
            } else if (const auto store = std::exchange(found->second, nullptr)) {
                appendField(createField(this->getFactory(), store, stores));
            }
        }
    }
    // The fields are cloned with all below them. The names and indexes aren't copied: m_namesAsOf
    // is still 0 in the copy, so its names are read on first use, and it joins indexes of its own.
    void copyLists(const CFieldHolder& other) {
        for (const shared_ptr<IFormField>& field : other.m_fields)
            appendField(field->clone());
        m_widgets = other.m_widgets;
        m_widgetIdentities = other.m_widgetIdentities;
    }
    void enterLists(const std::shared_ptr<CFormIndex>& index) {
        CEDLLock lock(this->m_lock);
        // Drops indexes that no longer exist, and this one if it is already known, so that a later
        // change isn't reported to it twice.
        std::erase_if(m_indexes, [&](const auto& known) { return known.expired() || known.lock() == index; });
        m_indexes.push_back(index);
        for (const shared_ptr<IAnnotationReference>& widget : m_widgets)
            index->addWidget(widget->getIdentity(), asField());
        for (const shared_ptr<IFormField>& field : m_fields)
            enterFieldLocked(field, index);
    }
    // Into a copy of the store.
    void writeLists(const char* key, const shared_ptr<IPDFObjectStore>& store, CObjectStoreList& stores,
                    const shared_ptr<IPDFFarReference>& parent) {
        std::vector<shared_ptr<IPDFObject>> list;
        // The fields come first and the widgets after them, even if they were mixed when read. The
        // references are those of the stores being written, and the list goes into the given
        // store, not into the holder's own.
        for (const shared_ptr<IFormField>& field : m_fields)
            list.push_back(field->prepareStoreForWriting(stores, parent)->getRootReference());
        for (const shared_ptr<IAnnotationReference>& widget : m_widgets)
            list.push_back(IPDFFarReference::create(widget->getIdentity()));
        this->setArray(key, list, store);
    }

private:
    void appendField(const shared_ptr<IFormField>& field) {
        // This comes first because it may throw, and then the field isn't in the list.
        asHeld(*field).noteHolder();
        m_fields.push_back(field);
    }
    void enterFieldLocked(const shared_ptr<IFormField>& field, const std::shared_ptr<CFormIndex>& index) {
        index->addField(field, asField());
        asHeld(*field).joinIndex(index);
    }
    std::vector<std::shared_ptr<CFormIndex>> getIndexesLocked() const {
        std::vector<std::shared_ptr<CFormIndex>> indexes;
        for (const std::weak_ptr<CFormIndex>& known : m_indexes)
            if (const std::shared_ptr<CFormIndex> index = known.lock())
                indexes.push_back(index);
        return indexes;
    }
    void markIndexesStaleLocked() {
        for (const std::shared_ptr<CFormIndex>& index : getIndexesLocked())
            index->markStale();
    }
    void forgetFieldsLocked() {
        m_namesAsOf = 0;
        markIndexesStaleLocked();
    }
    template<class F> bool isBelowField(F&& isIn, Fields* path) const {
        // The call on the kid has already filled the path with the deeper fields when this level
        // adds its own, which is why the path runs from the inside out.
        const auto found =
            std::find_if(m_fields.begin(), m_fields.end(), [&](const auto& field) { return isIn(*field); });
        if (found == m_fields.end())
            return false;
        if (path)
            path->push_back(*found);
        return true;
    }

    Fields m_fields;
    std::set<CEDLString> m_names;
    uint64_t m_namesAsOf = 0; // the count of renamings when the names were read; 0: they have to be
    Widgets m_widgets;
    // It has to name the same widgets as m_widgets at all times. It finds duplicates and answers
    // hasWidget without a walk through the list.
    std::set<CPDFFarReference> m_widgetIdentities;
    // They are weak because the form owns its index. One that the form has replaced disappears,
    // and getIndexesLocked passes over it.
    std::vector<std::weak_ptr<CFormIndex>> m_indexes; // of the forms that it is part of
};

class CFormField : public CFieldHolder<CFieldEntries<IFormField>>, public IHeldField {
public:
    CFormField(IEDLClassFactory* factory, const shared_ptr<IPDFObjectStore>& store, uint64_t id) : m_id(id) {
        setFactoryAndStore(factory, store);
    }
    void read(FieldStores& stores) { readLists("Kids", stores); }

    // The copy keeps the id, so the same id finds the matching field in a clone of the form. The
    // inherited type has to be copied separately, as the dictionary doesn't have it.
    shared_ptr<IFormField> clone() override {
        CEDLLock lock(m_lock);
        const shared_ptr<CFormField> copy(new CRCObjectSingle<CFormField>(getFactory(), copyStore(), m_id));
        copy->copyLists(*this);
        copy->setInheritedFieldType(getInheritedFieldType());
        return copy;
    }
    uint64_t getUniqueId() override { return m_id; }
    void setPartialName(const CEDLString& name) override {
        // The name is set before the count is raised. The other way round, a holder could see the
        // new count, read the old name and keep it. A field without a holder has its name read
        // when it is added, so it needn't count.
        CFieldHolder::setPartialName(name);
        if (m_hasHolder)
            ++renamings;
    }
    void noteHolder() override { m_hasHolder = true; }
    void joinIndex(const std::shared_ptr<CFormIndex>& index) override { enterLists(index); }
    shared_ptr<IPDFObjectStore> getObjectStore() override { return getStore(); }
    // Writes into a copy, so the field's own store stays unchanged. The copy is put on the list
    // before those of the kids, which get its root as their parent. Without a parent, as for the
    // fields that the form holds directly, an old Parent entry is removed.
    shared_ptr<IPDFObjectStore> prepareStoreForWriting(CObjectStoreList& stores,
                                                       const shared_ptr<IPDFFarReference>& parent) override {
        CEDLLock lock(m_lock);
        const shared_ptr<IPDFObjectStore> store = copyStore();
        const shared_ptr<IPDFDictionary> dictionary = asDictionary(store->getRoot());
        if (!dictionary)
            throwError(errUndefined);
        stores.push_back(store);
        if (parent)
            dictionary->put("Parent", parent);
        else
            dictionary->remove("Parent");
        writeLists("Kids", store, stores, store->getRootReference());
        return store;
    }

private:
    uint64_t getOwnId() const override { return m_id; }
    // This needs a pointer whose count lies in the object itself, as a pointer with a separate
    // count would delete the field a second time.
    shared_ptr<IFormField> asField() override { return shared_ptr<IFormField>(this); }
    std::optional<eFieldType> getTypeOfKids() const override {
        const std::optional<eFieldType> own = readFieldType();
        return own ? own : getInheritedFieldType();
    }

    const uint64_t m_id;
    std::atomic<bool> m_hasHolder = false;
};

shared_ptr<IFormField> createField(IEDLClassFactory* factory, const shared_ptr<IPDFObjectStore>& store,
                                   FieldStores& stores) {
    const shared_ptr<CFormField> field(new CRCObjectSingle<CFormField>(factory, store, dizNewUniqueID()));
    field->read(stores);
    return field;
}

class CFormDictionary : public IForm, public CObjectStoreDictImplementation {};

class CForm : public CFieldHolder<CFormDictionary> {
public:
    using Entries = IFieldEntries;
    using Widget = shared_ptr<IWidgetAnnotation>;

    // Builds the tree from the stores of the fields, which are found by their root references. The
    // types are handed down only when the whole tree stands, because a field's parents must be
    // known for that. Without a store, the form starts with an empty list of fields.
    void read(IEDLClassFactory* factory, const shared_ptr<IPDFObjectStore>& store,
              const CObjectStoreList& fieldStores) {
        setFactoryAndOptionalStore(factory, store);
        if (!store)
            setArray("Fields", {});
        FieldStores stores;
        for (const shared_ptr<IPDFObjectStore>& fieldStore : fieldStores)
            stores[fieldStore->getRootReference()->getValue()] = fieldStore;
        readLists("Fields", stores);
        for (const shared_ptr<IFormField>& field : getFields())
            handDownFieldType(*field, std::nullopt);
        m_stores = fieldStores;
        // The form's own store goes to the front. indexStore keeps the first store that has a
        // reference, so this one wins over the stores of the fields.
        m_stores.insert(m_stores.begin(), getStore());
    }

    // The copy shares nothing: what is changed in one document stays there.
    shared_ptr<IForm> clone() override {
        CEDLLock lock(m_lock);
        const shared_ptr<CForm> copy(new CRCObjectSingle<CForm>);
        copy->setFactoryAndStore(getFactory(), copyStore());
        copy->copyLists(*this);
        return copy;
    }

    shared_ptr<IFormField> findField(uint64_t id) override { return getIndex()->findField(id, nullptr); }
    bool hasField(uint64_t id, Fields* path) override { return bool(getIndex()->findField(id, path)); }
    bool hasWidget(const shared_ptr<IAnnotationReference>& widget, Fields* path) override {
        if (!widget)
            throwError(errBadArguments);
        return getIndex()->findWidget(widget->getIdentity(), path);
    }

    Fields getParentFields(const shared_ptr<IFormField>& field) override {
        if (!field)
            throwError(errBadArguments);
        Fields path;
        if (!hasField(field->getUniqueId(), &path))
            throwError(errFieldNotFound);
        // The path comes from the inside out and is turned round here, so the result starts with
        // the outermost field. inherit walks it from its end to meet the nearest field first.
        std::ranges::reverse(path);
        return path;
    }
    Fields getParentFields(const shared_ptr<IAnnotationReference>& widget) override {
        Fields path;
        if (!hasWidget(widget, &path))
            throwError(errWidgetNotFound);
        std::ranges::reverse(path);
        return path;
    }

    // A type is required, so its absence throws, while the getters below fall back on a default.
    Entries::eFieldType getFieldType(const Widget& widget) override {
        const auto type = inherit(widget, &Entries::getFieldType);
        if (!type)
            throwError(errGeneral, "No field type for widget found in field parents");
        return *type;
    }
    uint32_t getFieldFlags(const Widget& widget) override {
        return inherit(widget, &Entries::getFieldFlags).value_or(0);
    }
    Entries::Texts getValue(const Widget& widget) override {
        return inherit(widget, &Entries::getValue).value_or(Entries::Texts());
    }
    Entries::Texts getDefaultValue(const Widget& widget) override {
        return inherit(widget, &Entries::getDefaultValue).value_or(Entries::Texts());
    }
    CEDLString getDefaultAppearance(const Widget& widget) override {
        const auto appearance = inherit(widget, &Entries::getDefaultAppearance);
        // The form has a default appearance too, which counts if neither the widget nor a field
        // above it has one.
        return appearance ? *appearance : getTextString("DA");
    }
    Entries::eQuadding getQuadding(const Widget& widget) override {
        return inherit(widget, &Entries::getQuadding).value_or(Entries::eLeft);
    }
    Entries::Options getOptions(const Widget& widget) override {
        return inherit(widget, &Entries::getOptions).value_or(Entries::Options());
    }
    Entries::Texts getValue(const shared_ptr<IFormField>& field) override {
        return inherit(field, &Entries::getValue).value_or(Entries::Texts());
    }
    Entries::Texts getDefaultValue(const shared_ptr<IFormField>& field) override {
        return inherit(field, &Entries::getDefaultValue).value_or(Entries::Texts());
    }

    bool getNeedAppearances() override { return getBoolean("NeedAppearances", false); }
    void setNeedAppearances(bool need) override { setBoolean("NeedAppearances", need, false); }
    std::vector<CXFAPacket> getXFAPackets() override {
        CEDLLock lock(m_lock);
        return readXFAPackets(*getStore());
    }
    void setXFAPackets(const std::vector<CXFAPacket>& packets) override {
        CEDLLock lock(m_lock);
        setObject("XFA", addXFAPackets(getFactory(), *getStore(), packets));
    }

    shared_ptr<IPDFObjectStore> getObjectStore() override { return getStore(); }
    shared_ptr<IPDFObjectStore> findStore(const shared_ptr<IPDFReference>& reference) override {
        if (!reference)
            throwError(errBadArguments);
        CEDLLock lock(m_lock);
        // The map is filled on the first search, from the stores that the form was read from.
        // Stores of fields added later aren't in it.
        if (m_storesOfObjects.empty())
            for (const shared_ptr<IPDFObjectStore>& store : m_stores)
                indexStore(store);
        const auto found = m_storesOfObjects.find(reference->getValue());
        return found != m_storesOfObjects.end() ? found->second : shared_ptr<IPDFObjectStore>();
    }

    // The form's copy is returned and not put on the list, which receives the stores of the fields
    // alone. They get no parent, since the form isn't a field.
    shared_ptr<IPDFObjectStore> prepareStoreForWriting(CObjectStoreList& stores) override {
        CEDLLock lock(m_lock);
        const shared_ptr<IPDFObjectStore> store = copyStore();
        writeLists("Fields", store, stores, nullptr);
        return store;
    }

private:
    using StoresOfObjects = std::map<CPDFReference, shared_ptr<IPDFObjectStore>>;

    std::shared_ptr<CFormIndex> getIndex() {
        CEDLLock lock(m_lock);
        // Additions reach a living index directly, so it is only made again if something marked it
        // stale. Entering the lists also registers it with the fields at every depth, so that they
        // can report their changes. The caller holds its own pointer and can go on using the index
        // if it is replaced meanwhile.
        if (!m_index || m_index->isStale()) {
            m_index = std::make_shared<CFormIndex>();
            enterLists(m_index);
        }
        return m_index;
    }

    void indexStore(const shared_ptr<IPDFObjectStore>& store) {
        struct Context {
            StoresOfObjects& stores;
            const shared_ptr<IPDFObjectStore>& store;
        } context{m_storesOfObjects, store};
        // The callback can't capture anything, so it gets the map and the store through a pointer
        // to the context, which lives only as long as this call.
        static_cast<CObjectStore&>(*store).forEachObject(
            [](void* pointer, const CPDFFarReference& identity, const shared_ptr<IPDFObject>&, bool) {
                if (identity.allocatorId != identity.sourceId) // no number of the document's
                    return;
                const auto& [stores, current] = *static_cast<Context*>(pointer);
                // An entry that is already there stays, so the order of m_stores decides which
                // store counts.
                stores.emplace(identity.reference, current);
            },
            &context);
    }

    static shared_ptr<IAnnotationReference> keyOf(const Widget& widget) { return widget->getReference(); }
    static const shared_ptr<IFormField>& keyOf(const shared_ptr<IFormField>& field) { return field; }

    // Asks the object first and needs its place in the form only if it has no such entry. A widget
    // with its own entry is therefore answered even if it isn't in the form, while one without it
    // makes getParentFields throw. The result is null if no field above has the entry either.
    template<class Object, class T>
    std::optional<T> inherit(const shared_ptr<Object>& object, std::optional<T> (Entries::*get)()) {
        if (!object)
            throwError(errBadArguments);
        if (std::optional<T> own = (object.get()->*get)())
            return own;
        const Fields above = getParentFields(keyOf(object));
        for (auto field = above.rbegin(); field != above.rend(); ++field)
            if (std::optional<T> inherited = ((*field).get()->*get)())
                return inherited;
        return std::nullopt;
    }

    std::shared_ptr<CFormIndex> m_index; // made when it is needed
    CObjectStoreList m_stores;           // that it was read from
    StoresOfObjects m_storesOfObjects;   // made when it is needed
};

} // namespace

bool IFieldHolder::hasField(const shared_ptr<IFormField>& field, Fields* path) {
    if (!field)
        throwError(errUndefined);
    return hasField(field->getUniqueId(), path);
}

bool IFieldHolder::hasWidget(const shared_ptr<IWidgetAnnotation>& widget, Fields* path) {
    if (!widget)
        throwError(errUndefined);
    return hasWidget(widget->getReference(), path);
}

// The field stores have to include those of the kids at every depth, because a reference without a
// store is read as a widget.
shared_ptr<IForm> IForm::create(IEDLClassFactory* factory, const shared_ptr<IPDFObjectStore>& store,
                                const CObjectStoreList& fieldStores) {
    const shared_ptr<CForm> form(new CRCObjectSingle<CForm>);
    form->read(factory, store, fieldStores);
    return form;
}

} // namespace DrunVexa
