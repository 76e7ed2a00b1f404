/*
 * Copies each annotation that prints into a small object store of its own, which can be drawn
 * apart from the document's form. For each one the code checks the print flag, then looks for the
 * appearance of the current state, and only then creates a store. An appearance that exists is
 * named by a far reference and not copied. Otherwise, and for widgets of a form that wants new
 * appearances, the properties to draw from are copied too, completed from the field's parents and
 * the form. Copying an entry and deciding what stays outside share one flag, so each entry has to
 * be copied through the same helper.
 */
#include "drunvexa/pdfdoc/annotations/printingannotations.h"

#include "drunvexa/annotation.h"
#include "drunvexa/idrunvexa.h"
#include "drunvexa/pdfdoc/annotations/annotationappearance.h"
#include "drunvexa/pdfdoc/objectstoredict.h"

#include "controller/attempt.h"
#include "controller/losses.h"

using namespace DIZ;

namespace DrunVexa {

namespace {

// What places an appearance, and what one is drawn from. The type of a field tells whether it has to follow the
// form.
constexpr const char* placingKeys[] = {"Subtype", "Rect", "F", "OC", "L", "FT"};
// These are copied if there is no appearance to use, or if a widget's appearance may have to be
// made anew.
constexpr const char* drawingKeys[] = {"AS", "BS", "Border", "C",          "CA", "I",
                                       "IC", "MK", "Name",   "QuadPoints", "RD", "TI"};
// Only annotations other than widgets get these. A widget takes its "DA" and "Q" from the
// inherited keys instead.
constexpr const char* markupKeys[] = {"CL",  "Contents", "DA", "InkList", "LE",      "LL",
                                      "LLE", "LLO",      "Q",  "Rotate",  "Vertices"};
// These are looked up through the field's parents, so a widget that is one of several of its field
// still gets the value and type.
constexpr const char* inheritedKeys[] = {"DA", "FT", "Ff", "MaxLen", "Opt", "Q", "V"};

// An annotation's normal appearance is a stream, or a dictionary of streams by state, which has no length.
bool isSingleAppearance(IPdfObjectSource& source, const IPDFDictionary& normal) {
    // "BBox" catches a form stream whose length is missing or isn't an integer.
    return source.get<IPDFInteger>(normal, "Length") || normal.get("BBox");
}

} // namespace

CPrintingAnnotationUnpacker::CPrintingAnnotationUnpacker(const shared_ptr<IDrunVexa>& root,
                                                         const shared_ptr<IAbort>& abort,
                                                         const shared_ptr<IPdfObjectSource>& source,
                                                         int64_t documentIdentity)
    : CObjectStoreUnpackerCommon(root, abort, source, documentIdentity) {}

// The dictionaries that values refer to aren't drawn, and may lead to all that the file has, as those of a signature
// do.
bool CPrintingAnnotationUnpacker::staysOutside(const IPDFObject& object) {
    // The flag is read and cleared in one step, so it lets in just one object. If "BS" refers to a
    // dictionary, that dictionary is copied, but a dictionary or stream to which it refers in turn
    // is not. Arrays, numbers and strings are let in at any depth.
    const bool isEntry = std::exchange(m_entryFollows, false);
    return !isEntry && (object.getType() == ePDFDictionary || object.getType() == ePDFStream);
}

// The list may be shorter than the range, so an index in it says nothing about the index in
// `annotations`.
CObjectStoreList CPrintingAnnotationUnpacker::unpack(const IPDFArray& annotations, uint32_t first, uint32_t end) {
    CObjectStoreList stores;
    for (uint32_t i = first; i < end; ++i) {
        checkAbort();
        // The store joins the list last, so one whose points can't be kept is left out whole. An
        // annotation that gives null is passed over without being reported as a loss.
        const bool sound = attempt([&] {
            if (const shared_ptr<IPDFObjectStore> store = unpackAnnotation(annotations.get(i))) {
                keepPoints(*store);
                stores.push_back(store);
            }
        });
        if (!sound)
            reportLoss(lossAnnotation);
    }
    return stores;
}

shared_ptr<IPDFObjectStore> CPrintingAnnotationUnpacker::unpackAnnotation(const shared_ptr<IPDFObject>& value) {
    const shared_ptr<IPDFDictionary> annotation = m_source->resolveDictionary(value);
    const shared_ptr<IPDFObject> flags = annotation ? m_source->get(*annotation, "F") : nullptr;
    int32_t bits;
    // An annotation without flags doesn't print, as its print bit counts as unset. `bits` is read
    // only after `getInt` has filled it.
    if (!flags || !flags->getInt(bits) || !annotationPrints(uint32_t(bits)))
        return nullptr;
    const auto subtype = m_source->get<IPDFName>(*annotation, "Subtype");
    const IAnnotation::eAnnotationType type = annotationTypeFromSubtype(subtype ? subtype->getValue() : "");
    CInheritedFieldEntries entries(annotation,
                                   [this](const auto& object) { return m_source->resolveCachedDictionary(object); });
    // This comes before the search for a stream, because a state found here means that the
    // existing appearance must be ignored.
    const shared_ptr<IPDFName> radioState =
        type == IAnnotation::eWidget ? findUndrawnRadioState(*annotation, entries) : nullptr;
    // There are three results. No value means that the annotation has to be drawn from its
    // properties, a null reference that it shows nothing in its current state, and a reference
    // names the stream to use.
    const std::optional<shared_ptr<IPDFReference>> stream =
        radioState ? std::nullopt : findAppearanceStream(*annotation, entries);
    // The first case drops an annotation that has nothing for its state. The second drops links
    // and popups for which there is no appearance.
    if (stream ? !*stream : type == IAnnotation::eLink || type == IAnnotation::ePopup)
        return nullptr;

    const shared_ptr<IPDFObjectStore> store = createStore();
    const shared_ptr<IPDFDictionary> copy = createRoot(store, value);
    // The entries are passed as they stand, not resolved, since `copyEntry` has to see whether
    // each is a reference.
    for (const char* key : placingKeys)
        copyEntry(*copy, key, annotation->get(key), store);
    if (!subtype) // viewers draw its appearance all the same
        copy->put("Subtype", IPDFName::create(m_root.get(), "Unknown"));
    if (stream) {
        const shared_ptr<IPDFDictionary> appearances = createDictionary();
        // The stream of the current state becomes the only normal appearance. With "N" << /Yes 7 0
        // R /Off 8 0 R >> and the state Yes, the copy names object 7 directly and needs no "AS" to
        // choose it.
        appearances->put("N",
                         IPDFFarReference::create({m_documentIdentity, m_documentIdentity, (*stream)->getValue()}));
        copy->put("AP", appearances);
        if (type != IAnnotation::eWidget || !fieldsNeedAppearances())
            return store;
    }
    for (const char* key : drawingKeys)
        copyEntry(*copy, key, annotation->get(key), store);
    if (type != IAnnotation::eWidget) {
        for (const char* key : markupKeys)
            copyEntry(*copy, key, annotation->get(key), store);
        // The text of a free text annotation may name a font that only the form's resources
        // define.
        if (type == IAnnotation::eFreeText)
            completeFromForm(*copy, store);
        return store;
    }
    // A missing value leaves alone what was copied before, as `copyEntry` ignores null.
    for (const char* key : inheritedKeys)
        copyEntry(*copy, key, entries.find(key), store);
    // This overwrites nothing, since a state is worked out only for a button that has no "AS".
    if (radioState)
        copy->put("AS", radioState);
    // Without a value, options or appearance characteristics the form's font isn't looked up.
    if (copy->get("V") || copy->get("Opt") || copy->get("MK"))
        completeFromForm(*copy, store);
    // The form matters here only for a widget that also keeps its old appearance. Without a stream
    // it stays null, and no mark is made.
    const shared_ptr<IPDFDictionary> form = stream ? findForm() : nullptr;
    const auto actions = m_source->resolveDictionary(entries.find("AA"));
    if (form && (form->get("XFA") || (actions && actions->get("F")))) {
        // The value has a format of its own. Nobody needs the script that makes it.
        const shared_ptr<IPDFDictionary> mark = createDictionary();
        mark->put("F", createDictionary());
        copy->put("AA", mark);
    }
    return store;
}

// Returns null if the trailer, the catalog or the form is missing, so callers have to check.
shared_ptr<IPDFDictionary> CPrintingAnnotationUnpacker::findForm() {
    const shared_ptr<IPDFDictionary> trailer = m_source->getTrailer();
    const auto catalog = trailer ? m_source->resolveCachedDictionary(trailer->get("Root")) : nullptr;
    return catalog ? m_source->resolveCachedDictionary(catalog->get("AcroForm")) : nullptr;
}

bool CPrintingAnnotationUnpacker::fieldsNeedAppearances() {
    const shared_ptr<IPDFDictionary> form = findForm();
    // A missing entry, or one that isn't a boolean, counts as false.
    const auto need = form ? m_source->get<IPDFBoolean>(*form, "NeedAppearances") : nullptr;
    return need && need->getValue();
}

void CPrintingAnnotationUnpacker::completeFromForm(IPDFDictionary& copy, const shared_ptr<IPDFObjectStore>& store) {
    const shared_ptr<IPDFDictionary> form = findForm();
    if (!form)
        return;
    // The copy's own entries win over the form's defaults. This has to be done before "DA" is read
    // below.
    for (const char* key : {"DA", "Q"})
        if (!copy.get(key))
            copyEntry(copy, key, form->get(key), store);
    // The entry may be a reference by now, and then it leads into the new store, not into the
    // document. The font is looked up in the document's form, hence the different resolver below.
    const CEDLString appearance = readText(resolveIn(*store, copy.get("DA")));
    std::optional<CDefaultAppearanceFont> font = parseDefaultAppearanceFont(appearance);
    if (!font)
        return;
    const PDFResolver resolve = [&](const shared_ptr<IPDFObject>& object) { return m_source->resolve(object); };
    const auto reference = dynamicCast<IPDFReference>(findFieldFont(*form, font->name, resolve));
    // The font's name has to be settled before the resources are made, because "DA" and the key
    // under "Font" must agree. If no name is found, the one from the default appearance stays.
    if (const CEDLString name = findFieldFontName(*form, font->name, resolve); !name.empty()) {
        font->name = name;
        copy.put("DA", IPDFString::createTextString(prependDefaultAppearanceFont(appearance, *font)));
    }
    if (isEmbeddedFont(reference, resolve)) {
        const shared_ptr<IPDFDictionary> resources = createDictionary(), fonts = createDictionary();
        fonts->put(font->name,
                   IPDFFarReference::create({m_documentIdentity, m_documentIdentity, reference->getValue()}));
        resources->put("Font", fonts);
        copy.put("DR", resources);
    }
}

shared_ptr<IPDFName> CPrintingAnnotationUnpacker::findUndrawnRadioState(const IPDFDictionary& annotation,
                                                                        CInheritedFieldEntries& entries) {
    const auto type = dynamicCast<IPDFName>(m_source->resolve(entries.find("FT")));
    const shared_ptr<IPDFObject> flags = m_source->resolve(entries.find("Ff"));
    int32_t bits;
    // All these must hold: no state of its own, a button field, the radio flag, and a form that
    // wants new appearances. `fieldsNeedAppearances` comes last, so the form is looked up only for
    // radio buttons.
    if (annotation.get("AS") || !type || type->getValue() != "Btn" || !flags || !flags->getInt(bits) ||
        !(bits & IFieldEntries::eFieldRadio) || !fieldsNeedAppearances())
        return nullptr;
    const auto appearances = m_source->get<IPDFDictionary>(annotation, "AP");
    const auto states = appearances ? m_source->get<IPDFDictionary>(*appearances, "N") : nullptr;
    // A picture for Off, or one picture for all states, shows that the buttons were drawn after
    // all.
    if (states && (dynamicCast<IPDFReference>(states->get("Off")) || isSingleAppearance(*m_source, *states)))
        return nullptr;
    const CEDLString state = findStateByValue(entries);
    // The field's value is shared by all its buttons, so each has to check whether it is the one
    // meant. With the value 2, a button whose states include 2 gets 2, and one that has only 1
    // gets Off.
    return IPDFName::create(m_root.get(), states && states->get(state) ? state : "Off");
}

CEDLString CPrintingAnnotationUnpacker::findStateByValue(CInheritedFieldEntries& entries) {
    const shared_ptr<IPDFObject> value = m_source->resolve(entries.find("V"));
    const auto name = dynamicCast<IPDFName>(value);
    const CEDLString state = name ? name->getValue() : readText(value); // Some writers make it a string.
    return state.empty() ? "Off" : state;
}

std::optional<shared_ptr<IPDFReference>>
CPrintingAnnotationUnpacker::findAppearanceStream(const IPDFDictionary& annotation, CInheritedFieldEntries& entries) {
    const auto appearances = m_source->get<IPDFDictionary>(annotation, "AP");
    const shared_ptr<IPDFObject> normal = appearances ? appearances->get("N") : nullptr;
    const shared_ptr<IPDFDictionary> states = m_source->resolveDictionary(normal);
    if (!states)
        return std::nullopt;
    // The caller needs an object number, so an appearance that isn't given by reference yields
    // null here.
    if (isSingleAppearance(*m_source, *states))
        return dynamicCast<IPDFReference>(normal);
    const auto state = m_source->get<IPDFName>(annotation, "AS");
    std::vector<CEDLString> names;
    if (state) {
        names = {state->getValue()};
        // If the value agrees with a state that has no picture, the state that `findTickedState`
        // picks from the existing ones is tried next. This needs a "T" on the annotation itself. A
        // widget named only by its parent doesn't take part.
        if (names[0] != "Off" && annotation.get("T") && findStateByValue(entries) == names[0])
            names.push_back(findTickedState(listAppearanceStates(*states)));
    } else { // Some writers tell the state of a button only by the value of its field.
        names = {findStateByValue(entries), "Off"};
    }
    for (const CEDLString& name : names) {
        const auto stream = dynamicCast<IPDFReference>(states->get(name));
        // A reference that leads nowhere is passed over, and the next name is tried.
        if (m_source->resolveDictionary(stream))
            return stream;
    }
    // Some writers of forms only name the states, and leave it to the viewer to draw them.
    for (uint32_t i = 0; i < states->getLength(); ++i)
        if (dynamicCast<IPDFReference>(states->getValueAt(i)))
            return nullptr;
    // This is reached only if no state has a reference. The null must be wrapped explicitly: it
    // makes the caller drop the annotation, while an empty optional makes it draw one.
    return fieldsNeedAppearances() ? std::nullopt : std::optional<shared_ptr<IPDFReference>>(nullptr);
}

// Each store has its own copy of what it needs.
void CPrintingAnnotationUnpacker::copyEntry(IPDFDictionary& copy, const CEDLString& key,
                                            const shared_ptr<IPDFObject>& value,
                                            const shared_ptr<IPDFObjectStore>& store) {
    static const CIndependentCopyDescriptor everything("**;");
    if (!value)
        return;
    // This must directly precede the unpacking. It is assigned for each entry, so a flag left over
    // from a copy that failed doesn't reach the next one.
    m_entryFollows = value->getType() == ePDFReference;
    copy.put(key, unpackObject(value, store, true, true, &everything));
}

} // namespace DrunVexa
