#include "drunvexa/pdfdoc/forms/formdefaults.h"

#include "drunvexa/doclevelmetadata.h"
#include "drunvexa/page.h"
#include "drunvexa/pagelevelmetadata.h"
#include "drunvexa/pdfdoc/forms/fieldtext.h"
#include "drunvexa/pdfdoc/objectstoredict.h"
#include "drunvexa/pdfdoc/packing/objectpacker.h"

#include "controller/attempt.h"

#include <map>
#include <set>

using namespace DIZ;

namespace DrunVexa {

namespace {

// Copies objects of one store into another, with all that they lead to within the first.
class CStoreCopier {
public:
    CStoreCopier(IPDFObjectStore& from, IPDFObjectStore& to) : m_from(from), m_to(to) {}

    // Copies the entries that the target lacks. Where both have a dictionary, it does the same for that, down to this
    // many levels.
    void copyMissing(const shared_ptr<IPDFDictionary>& from, const shared_ptr<IPDFDictionary>& to, int levels) {
        for (uint32_t i = 0; from && to && i < from->getLength(); ++i) {
            const shared_ptr<IPDFName> key = from->getKeyAt(i);
            if (!key)
                continue;
            const shared_ptr<IPDFObject> known = to->get(key->getValue());
            if (known && levels > 1)
                copyMissing(asDictionary(resolveIn(m_from, from->getValueAt(i))), asDictionary(resolveIn(m_to, known)),
                            levels - 1);
            if (known)
                continue;
            to->put(key, copy(from->getValueAt(i)));
            m_to.markDirty(to);
        }
    }

    shared_ptr<IPDFObject> copy(const shared_ptr<IPDFObject>& object) {
        shared_ptr<IPDFObject> result = copyValue(object);
        while (!m_waiting.empty()) {
            const shared_ptr<IPDFObject> next = std::move(m_waiting.back());
            m_waiting.pop_back();
            if (const auto array = dynamicCast<IPDFArray>(next)) {
                for (uint32_t i = 0; i < array->getLength(); ++i)
                    array->set(i, copyValue(array->get(i)));
            } else if (const shared_ptr<IPDFDictionary> dictionary = asDictionary(next)) {
                for (uint32_t i = 0; i < dictionary->getLength(); ++i)
                    if (const shared_ptr<IPDFName> key = dictionary->getKeyAt(i))
                        dictionary->put(key, copyValue(dictionary->getValueAt(i)));
            }
        }
        return result;
    }

private:
    // The values of a container are copied later, so that nothing recurses however deep the objects lie.
    shared_ptr<IPDFObject> copyValue(const shared_ptr<IPDFObject>& value) {
        const ePDFObjectType type = value->getType();
        if (type == ePDFArray || type == ePDFDictionary || type == ePDFStream) {
            m_waiting.push_back(value->clone());
            return m_waiting.back();
        }
        if (type != ePDFReference && type != ePDFFarReference)
            return value;
        const shared_ptr<IPDFObject> object = resolveIn(m_from, value);
        if (!object || object->getType() == ePDFReference || object->getType() == ePDFFarReference)
            return IPDFNull::create();
        shared_ptr<IPDFReference>& reference = m_copies[object.get()];
        if (!reference)
            reference = m_to.addObject(copyValue(object));
        return reference;
    }

    IPDFObjectStore& m_from;
    IPDFObjectStore& m_to;
    std::map<const IPDFObject*, shared_ptr<IPDFReference>> m_copies;
    std::vector<shared_ptr<IPDFObject>> m_waiting; // These are copies whose values are still those of the first store.
};

IFieldEntries::eQuadding getDefaultQuadding(IForm& form) {
    const shared_ptr<IPDFObjectStore> store = form.getObjectStore();
    const auto given = dynamicCast<IPDFInteger>(resolveIn(*store, asDictionary(store->getRoot())->get("Q")));
    const int32_t value = given ? given->getValue() : 0;
    return value == IFieldEntries::eCentred || value == IFieldEntries::eRight ? IFieldEntries::eQuadding(value)
                                                                              : IFieldEntries::eLeft;
}

// Tells whether the widget or a field above it has the entry, so that what the form says for all doesn't count.
template<class T>
bool hasEntry(IForm& form, const shared_ptr<IWidgetAnnotation>& widget, std::optional<T> (IFieldEntries::*get)()) {
    const auto has = [get](const auto& holder) { return (holder.get()->*get)().has_value(); };
    return has(widget) || std::ranges::any_of(form.getParentFields(widget), has);
}

// Finds what a widget that no form lists inherits. Widgets share the fields above them, which are in the object store
// of one of the page's annotations, or in the form of the file if a field there lacks the widget.
class CUnlistedEntries {
public:
    CUnlistedEntries(IWidgetAnnotation& widget, IPage& page)
        : m_widget(widget), m_page(page), m_knownStores{widget.getObjectStore()},
          m_entries(asDictionary(m_knownStores[0]->getRoot()),
                    [this](const shared_ptr<IPDFObject>& parent) { return findNextLevel(parent); }) {}

    // Returns null if neither the widget nor a field above it has the entry.
    shared_ptr<IPDFObject> find(const char* key) { return resolve(findValue(key)); }
    // Gives the entry to the widget itself.
    void takeOver(const char* key) {
        IPDFObjectStore& own = *m_widget.getObjectStore();
        const shared_ptr<IPDFDictionary> dictionary = asDictionary(own.getRoot());
        if (const shared_ptr<IPDFObject> value = dictionary->get(key) ? nullptr : findValue(key))
            dictionary->put(key, CStoreCopier(*m_store, own).copy(value));
    }

private:
    shared_ptr<IPDFObject> findValue(const char* key) {
        size_t level = 0;
        const shared_ptr<IPDFObject> value = m_entries.find(key, &level);
        m_store = m_storesOfLevels[level];
        return value;
    }
    shared_ptr<IPDFObject> findNextLevel(const shared_ptr<IPDFObject>& parent) {
        m_store = m_storesOfLevels.back();
        const shared_ptr<IPDFObject> field = resolve(parent);
        m_storesOfLevels.push_back(m_store);
        return field;
    }

    shared_ptr<IPDFObject> resolve(const shared_ptr<IPDFObject>& object) {
        if (!object || (object->getType() != ePDFReference && object->getType() != ePDFFarReference))
            return object;
        const CPDFFarReference identity = identityIn(*m_store, object);
        shared_ptr<IPDFObject> found;
        const auto reference = IPDFFarReference::create(identity);
        const auto isIn = [&](const shared_ptr<IPDFObjectStore>& store) {
            found = store ? resolveIn(*store, reference) : nullptr;
            if (found)
                m_store = store;
            return bool(found);
        };
        if (std::ranges::any_of(m_knownStores, isIn))
            return found;
        // Pages hand out copies of their lists, which may be long.
        auto* const page = dynamic_cast<CPage*>(&m_page);
        if (!page)
            return found;
        page->readMetadata([&](const CPageLevelMetadata& metadata) {
            const auto& file = metadata.sourceDocument;
            if ((file && file->form && isIn(file->form->findStore(IPDFReference::create(identity.reference)))) ||
                std::ranges::any_of(metadata.annotations,
                                    [&](const auto& annotation) { return isIn(annotation->getObjectStore()); }))
                m_knownStores.push_back(m_store);
        });
        return found;
    }

    IWidgetAnnotation& m_widget;
    IPage& m_page;
    std::vector<shared_ptr<IPDFObjectStore>> m_knownStores;             // The widget's own store is the first.
    shared_ptr<IPDFObjectStore> m_store = m_knownStores[0];             // It has what was resolved last.
    std::vector<shared_ptr<IPDFObjectStore>> m_storesOfLevels{m_store}; // of the widget and the fields above it
    CInheritedFieldEntries m_entries;
};

// Fields go on being calculated in their order. The list names widgets and fields.
void takeCalculations(IForm& form, const shared_ptr<IPDFObjectStore>& own, const shared_ptr<IPDFObjectStore>& theirs,
                      IPage& page) {
    const auto order = dynamicCast<IPDFArray>(resolveIn(*theirs, asDictionary(theirs->getRoot())->get("CO")));
    if (!order)
        return;
    std::set<CPDFFarReference> present;
    for (const shared_ptr<IAnnotation>& annotation : page.getAnnotations()) {
        IForm::Fields above;
        if (!form.hasWidget(annotation->getReference(), &above))
            continue;
        present.insert(annotation->getReference()->getIdentity());
        for (const shared_ptr<IFormField>& field : above)
            present.insert(field->getObjectStore()->getRootReference()->getValue());
    }
    const shared_ptr<IPDFDictionary> root = asDictionary(own->getRoot());
    auto list = dynamicCast<IPDFArray>(resolveIn(*own, root->get("CO")));
    const auto isReference = [](const shared_ptr<IPDFArray>& fields, uint32_t i) {
        return fields->getType(i) == ePDFReference || fields->getType(i) == ePDFFarReference;
    };
    for (uint32_t i = 0; list && i < list->getLength(); ++i)
        if (isReference(list, i)) // A field with widgets on several pages comes with each of them.
            present.erase(identityIn(*own, list->get(i)));
    bool isLonger = false;
    for (uint32_t i = 0; i < order->getLength(); ++i) {
        const CPDFFarReference field = isReference(order, i) ? identityIn(*theirs, order->get(i)) : CPDFFarReference();
        if (!present.contains(field))
            continue;
        if (!list)
            root->put("CO", list = IPDFArray::create(0));
        list->append(IPDFFarReference::create(field));
        isLonger = true;
    }
    if (isLonger)
        own->markDirty(list);
}

// Fonts with equal hashes show a text alike. References lead to other objects in each file, so what lies behind them is
// hashed in their place.
uint64_t hashFieldFont(const shared_ptr<IPDFObject>& object, const PDFResolver& resolve) {
    const auto font = dynamicCast<IPDFDictionary>(resolve(object));
    if (!font)
        return 0;
    uint64_t hash = 0;
    const auto add = [&](const IPDFDictionary& holder, const char* key) {
        const shared_ptr<IPDFObject> value = resolve(holder.get(key));
        hash = hash * 31 + (value ? value->hash() : 0);
    };
    for (const char* key : {"Subtype", "BaseFont", "Widths"})
        add(*font, key);
    const auto encoding = dynamicCast<IPDFDictionary>(resolve(font->get("Encoding")));
    if (!encoding)
        add(*font, "Encoding");
    for (const char* key : {"BaseEncoding", "Differences"})
        if (encoding)
            add(*encoding, key);

    // Subsets of one font may differ in nothing but their programs.
    const auto descendants = dynamicCast<IPDFArray>(resolve(font->get("DescendantFonts")));
    const auto descendant =
        descendants && descendants->getLength() ? dynamicCast<IPDFDictionary>(resolve(descendants->get(0))) : nullptr;
    const auto descriptor =
        dynamicCast<IPDFDictionary>(resolve((descendant ? descendant : font)->get("FontDescriptor")));
    for (const char* key : {"FontFile", "FontFile2", "FontFile3"}) {
        const auto program = descriptor ? dynamicCast<IPDFStream>(resolve(descriptor->get(key))) : nullptr;
        if (!program)
            continue;
        // Streams remember the hash of their data, which matters here: each page that is merged asks again.
        attempt([&] {
            const auto data = dynamicCast<IPDFStream>(program->clone());
            for (uint32_t i = 0; i < program->getLength(); ++i)
                if (const shared_ptr<IPDFName> entry = program->getKeyAt(i))
                    data->remove(entry);
            hash = hash * 31 + data->hash();
        });
    }
    return hash;
}

// Copies the source's resources. The result has the new names of fonts whose names the form has for others. Both forms
// know these fonts by them.
std::map<CEDLString, CEDLString> takeResources(IEDLClassFactory* factory, const shared_ptr<IPDFObjectStore>& own,
                                               const shared_ptr<IPDFObjectStore>& theirs) {
    const shared_ptr<IPDFDictionary> root = asDictionary(own->getRoot());
    const shared_ptr<IPDFDictionary> resources =
        asDictionary(resolveIn(*theirs, asDictionary(theirs->getRoot())->get("DR")));
    if (!resources)
        return {};
    if (!asDictionary(resolveIn(*own, root->get("DR")))) {
        root->put("DR", IPDFDictionary::create(factory));
        own->markRootDirty();
    }
    const shared_ptr<IPDFDictionary> ownResources = asDictionary(resolveIn(*own, root->get("DR")));
    CStoreCopier copier(*theirs, *own);
    copier.copyMissing(resources, ownResources, 2);

    const auto fontsIn = [](const shared_ptr<IPDFObjectStore>& store, const IPDFDictionary& holder) {
        const auto resolve = [store](const shared_ptr<IPDFObject>& object) { return resolveIn(*store, object); };
        return CFieldFonts{asDictionary(resolve(holder.get("Font"))), resolve};
    };
    const CFieldFonts known = fontsIn(own, *ownResources), further = fontsIn(theirs, *resources);
    const std::map<CEDLString, CEDLString> names = renameClashingFonts(known, further);
    for (const auto& [name, newName] : names) {
        const shared_ptr<IPDFObject> font = further.byName->get(name);
        if (!known.byName->get(newName)) {
            known.byName->put(newName, copier.copy(font));
            own->markDirty(known.byName);
        }
        // The page stays in its own document, too, unless that is told to remove it.
        if (!further.byName->get(newName)) {
            further.byName->put(newName, font);
            theirs->markDirty(further.byName);
        }
    }
    return names;
}

} // namespace

std::map<CEDLString, CEDLString> renameClashingFonts(const CFieldFonts& first, const CFieldFonts& second) {
    std::map<CEDLString, CEDLString> names;
    for (uint32_t i = 0; first.byName && second.byName && i < second.byName->getLength(); ++i) {
        const shared_ptr<IPDFName> key = second.byName->getKeyAt(i);
        const uint64_t font = key ? hashFieldFont(second.byName->getValueAt(i), second.resolve) : 0;
        if (!font) // A damaged file may lack it. Another font of its name is better than none.
            continue;
        const CEDLString name = key->getValue();
        const auto isFree = [&](const CEDLString& candidate) {
            const shared_ptr<IPDFObject> known = first.byName->get(candidate);
            return known ? hashFieldFont(known, first.resolve) == font
                         : candidate == name || !second.byName->get(candidate);
        };
        CEDLString newName = name;
        for (int number = 2; !isFree(newName); ++number)
            newName = name + "_" + std::to_string(number);
        if (newName != name)
            names.emplace(name, newName);
    }
    return names;
}

void completeQuadding(const shared_ptr<IWidgetAnnotation>& widget, IForm& form) {
    if (!hasEntry(form, widget, &IFieldEntries::getQuadding))
        widget->setQuadding(getDefaultQuadding(form));
}

shared_ptr<IForm> findFormOf(IEDLClassFactory* factory, const shared_ptr<IWidgetAnnotation>& widget, IPage& page,
                             const shared_ptr<IForm>& form) {
    if (form && form->hasWidget(widget))
        return form;
    CUnlistedEntries entries(*widget, page);
    for (const char* key : {"FT", "Ff", "V", "DV", "DA", "Q", "Opt"})
        entries.takeOver(key);
    if (!widget->getFieldType())
        return nullptr;
    const shared_ptr<IForm> own = IForm::create(factory, form ? form->getObjectStore() : nullptr);
    own->addWidget(widget);
    return own;
}

void takeFormDefaults(IEDLClassFactory* factory, IForm& form, IForm& source, IPage& page) {
    const shared_ptr<IPDFObjectStore> own = form.getObjectStore(), theirs = source.getObjectStore();
    const shared_ptr<IPDFDictionary> root = asDictionary(own->getRoot()), from = asDictionary(theirs->getRoot());
    const std::map<CEDLString, CEDLString> fontNames = takeResources(factory, own, theirs);
    if (source.getNeedAppearances())
        form.setNeedAppearances(true);
    takeCalculations(form, own, theirs, page);

    const CEDLString appearance = readText(resolveIn(*theirs, from->get("DA")));
    const bool looksDifferent = !appearance.empty() && appearance != readText(resolveIn(*own, root->get("DA")));
    const bool alignsDifferently = getDefaultQuadding(source) != getDefaultQuadding(form);
    if (!looksDifferent && !alignsDifferently && fontNames.empty())
        return;
    for (const shared_ptr<IAnnotation>& annotation : page.getAnnotations()) {
        const auto widget = dynamicCast<IWidgetAnnotation>(annotation);
        if (!widget)
            continue;
        CEDLString before = hasEntry(form, widget, &IFieldEntries::getDefaultAppearance)
                                ? form.getDefaultAppearance(widget)
                                : readText(CUnlistedEntries(*widget, page).find("DA"));
        const bool hasAppearance = !before.empty();
        if (!hasAppearance)
            before = appearance;
        const CEDLString renamed = renameDefaultAppearanceFont(before, fontNames);
        if (renamed != before || (looksDifferent && !hasAppearance))
            widget->setDefaultAppearance(renamed);
        if (alignsDifferently && !hasEntry(form, widget, &IFieldEntries::getQuadding) &&
            !CUnlistedEntries(*widget, page).find("Q"))
            widget->setQuadding(getDefaultQuadding(source));
    }
}

} // namespace DrunVexa
