/*
 * Ties an annotation's appearances in the page model to the AP dictionary in a PDF object store.
 * Reading follows the references under AP, gets forms for them from the catalog and wraps these as
 * shared appearances, whose form is copied on the first getForm. For drawing, a form is fitted
 * into the annotation's rectangle as a group. Adding edits the dictionaries from the root down,
 * puts a null object in the appearance's place and then updates the list.
 */
#include "drunvexa/pdfdoc/annotations/annotationappearance.h"

#include "drunvexa/pdfdoc/objectstoredict.h"

#include "controller/edlerror.h"
#include "dom/documents/domcatalog.h"
#include "dom/nodes/domform.h"
#include "dom/geometry/domgeometry.h"
#include "dom/nodes/domgroup.h"

using namespace DIZ;

namespace DrunVexa {

namespace {

using eType = IAnnotationAppearance::eAppearanceType;

// Indexed by eAppearanceType in both directions, so the order here must match the enum.
constexpr const char* appearanceKeys[] = {"N", "R", "D"};

shared_ptr<IDOMForm> copyForm(IEDLClassFactory* factory, IDOMForm& form) {
    const auto copy = dynamicCast<IDOMForm>(form.cloneTree(factory));
    if (!copy)
        throwError(errOutOfMemory);
    return copy;
}

// Thousands of widgets may show one form, and every copy of a page has its own annotations. So the form stays shared
// until somebody who could change it asks for it.
class CAnnotationAppearance : public IAnnotationAppearance {
public:
    CAnnotationAppearance(IEDLClassFactory* factory, const shared_ptr<IDOMForm>& form, eType type,
                          const CEDLString& state, bool shared)
        : m_factory(factory), m_type(type), m_state(state), m_form(form), m_shared(shared) {
        if (!factory || !form || type < eAppearanceNormal || type > eAppearanceDown)
            throwError(errBadArguments);
    }

    // An unshared form is copied at once, because a caller of getForm may still hold it and change
    // it. The clone starts out shared either way, so its own getForm copies again.
    shared_ptr<IAnnotationAppearance> clone() override {
        CEDLLock lock(m_lock);
        return createShared(m_factory, m_shared ? m_form : copyForm(m_factory, *m_form), m_type, m_state);
    }
    eType getAppearanceType() const override { return m_type; }
    CEDLString getStateName() const override { return m_state; }
    // The flag is cleared only after the copy has succeeded; if copying throws, the appearance
    // stays shared. Later calls return the same form, so changes made to it show up in place.
    shared_ptr<IDOMForm> getForm() override {
        CEDLLock lock(m_lock);
        if (m_shared)
            m_form = copyForm(m_factory, *m_form);
        m_shared = false;
        return m_form;
    }
    // The result may belong to other appearances too and must not be changed. A later getForm can
    // replace it here, so don't keep it as the current form.
    shared_ptr<IDOMForm> getFormToRead() override {
        CEDLLock lock(m_lock);
        return m_form;
    }

    shared_ptr<IDOMGroup> createPlacedGroup(const Rect& rect) override { return place(rect, false); }
    // With givesUpContent the children may be moved out of the form, which leaves this appearance
    // empty. Only a caller that is about to drop the appearance may ask for that.
    shared_ptr<IDOMGroup> place(const Rect& rect, bool givesUpContent) {
        CEDLLock lock(m_lock);
        const Rect bounds = m_form->getBounds(true, true);
        Matrix matrix = m_form->getMatrix();
        if (rect.isEmpty() || bounds.isEmpty()) {
            // The zero matrix collapses the content to a point, and the division below is never
            // reached with an empty box.
            matrix = {0, 0, 0, 0, 0, 0};
        } else if (bounds.width > 0 && bounds.height > 0 && rect.width > 0 && rect.height > 0) {
            // Maps the form's box onto the rectangle. With a box at x 10, width 50, and a
            // rectangle at x 100, width 100, sx is 2 and the offset is 100 - 2 * 10 = 80: the
            // edges 10 and 60 land on 100 and 200.
            const double sx = rect.width / bounds.width, sy = rect.height / bounds.height;
            matrix = concat(matrix, Matrix{sx, 0, 0, sy, rect.x - sx * bounds.x, rect.y - sy * bounds.y});
        }
        const shared_ptr<IDOMGroup> group = IDOMGroup::create(m_factory, matrix);
        if (!bounds.isEmpty())
            group->setClip(IDOMPathGeometry::createFromRect(m_factory, m_form->getBounds(false, true)));
        // Nothing of a form shows through a box without a size.
        const bool isVisible = bounds.width != 0 && bounds.height != 0;
        // A count of 1 means that only m_form holds the form, so nobody else loses the children.
        // Otherwise they are cloned.
        if (isVisible && givesUpContent && m_form->getRefCount() == 1) {
            // Ends because extractChild takes the first child away each time.
            while (const shared_ptr<IDOMNode> child = m_form->getFirstChild())
                group->appendChild(m_form->extractChild(child));
        } else if (isVisible) {
            for (IDOMNode* child = m_form->firstChild(); child; child = child->nextSibling())
                group->appendChild(child->cloneTree(m_factory));
        }
        return group;
    }

private:
    // A plain pointer that holds no reference: the factory must outlive the appearance.
    IEDLClassFactory* const m_factory;
    const eType m_type;
    const CEDLString m_state;

    CEDLCriticalSection m_lock; // guards what follows
    shared_ptr<IDOMForm> m_form;
    // While true, m_form may be in use elsewhere and must not be changed through this object.
    bool m_shared;
};

// A far reference is cut down to its object reference. Direct objects give nullopt.
std::optional<CPDFReference> asReference(const shared_ptr<IPDFObject>& entry) {
    if (const auto near = dynamicCast<IPDFReference>(entry))
        return near->getValue();
    if (const auto far = dynamicCast<IPDFFarReference>(entry))
        return far->getValue().reference;
    return std::nullopt;
}

// The dictionary of states, or null when the entry is anything else.
shared_ptr<IPDFDictionary> asStates(IPDFObjectStore& store, const shared_ptr<IPDFObject>& entry) {
    const shared_ptr<IPDFObject> object = resolveIn(store, entry);
    return object && object->getType() == ePDFDictionary ? asDictionary(object) : nullptr;
}

// Calls visit(type, state, reference) for what stands in the place of each appearance stream.
template<class F> void forEachAppearanceStream(IPDFObjectStore& store, F&& visit) {
    // A missing or null AP means no appearances, but any other value that isn't a dictionary
    // throws.
    const shared_ptr<IPDFObject> value = resolveIn(store, asDictionary(store.getRoot())->get("AP"));
    if (!value || value->getType() == ePDFNull)
        return;
    const shared_ptr<IPDFDictionary> appearances = asDictionary(value);
    if (!appearances)
        throwError(errUndefined);
    for (size_t type = 0; type < std::size(appearanceKeys); ++type) {
        const shared_ptr<IPDFObject> entry = appearances->get(appearanceKeys[type]);
        // States are tried first, since a reference can lead to either kind. If N refers to a
        // dictionary with On and Off, each of their references is visited; if it refers to a
        // stream, N's own reference is visited with an empty state.
        if (const shared_ptr<IPDFDictionary> states = asStates(store, entry)) {
            for (uint32_t i = 0; i < states->getLength(); ++i) {
                const shared_ptr<IPDFName> state = states->getKeyAt(i);
                if (const auto reference = state ? asReference(states->getValueAt(i)) : std::nullopt)
                    visit(eType(type), state->getValue(), *reference);
            }
        } else if (const auto reference = asReference(entry)) {
            visit(eType(type), CEDLString(), *reference);
        }
    }
}

// The dictionary under the key, fit to be changed. One that is as the document has it may be another annotation's, too:
// it is replaced by a copy.
shared_ptr<IPDFDictionary> editDictionary(IEDLClassFactory* factory, IPDFObjectStore& store,
                                          const shared_ptr<IPDFDictionary>& holder, const CEDLString& key) {
    const shared_ptr<IPDFObject> entry = holder->get(key);
    shared_ptr<IPDFDictionary> dictionary = asStates(store, entry);
    // Whatever else stood under the key is replaced by a new direct dictionary.
    if (!dictionary) {
        dictionary = IPDFDictionary::create(factory);
        holder->put(key, dictionary);
        store.markDirty(holder);
    } else if (asReference(entry) && !static_cast<CObjectStore&>(store).isDirty(entry)) {
        dictionary = asDictionary(dictionary->deepCopy());
        holder->put(key, store.addObject(dictionary));
        store.markDirty(holder);
    }
    return dictionary;
}

} // namespace

// The form is used as it is: getForm returns this very object, so the caller must not go on
// sharing it.
shared_ptr<IAnnotationAppearance> IAnnotationAppearance::create(IEDLClassFactory* factory,
                                                                const shared_ptr<IDOMForm>& form, eAppearanceType type,
                                                                const CEDLString& state) {
    return new CRCObjectSingle<CAnnotationAppearance>(factory, form, type, state, false);
}

shared_ptr<IAnnotationAppearance> IAnnotationAppearance::createShared(IEDLClassFactory* factory,
                                                                      const shared_ptr<IDOMForm>& form,
                                                                      eAppearanceType type, const CEDLString& state) {
    return new CRCObjectSingle<CAnnotationAppearance>(factory, form, type, state, true);
}

// The caller has to move its pointer in. If it keeps one, the count is above 1 and the content is
// cloned instead of moved.
shared_ptr<IDOMGroup> takePlacedGroup(shared_ptr<IAnnotationAppearance> appearance, const Rect& rect) {
    auto* const own = appearance->getRefCount() == 1 ? dynamic_cast<CAnnotationAppearance*>(appearance.get()) : nullptr;
    return own ? own->place(rect, true) : appearance->createPlacedGroup(rect);
}

// A stream that serves several types or states is listed once for each.
std::vector<CPDFReference> listAppearanceStreams(IPDFObjectStore& store) {
    std::vector<CPDFReference> streams;
    forEachAppearanceStream(store,
                            [&](eType, const CEDLString&, const CPDFReference& stream) { streams.push_back(stream); });
    return streams;
}

// Only the normal appearance is looked at. Unlike the walk over the streams, an AP of the wrong
// type gives an empty list here and doesn't throw.
std::vector<CEDLString> listAppearanceStates(IPDFObjectStore& store) {
    const shared_ptr<IPDFDictionary> appearances = asStates(store, asDictionary(store.getRoot())->get("AP"));
    const shared_ptr<IPDFDictionary> states = appearances ? asStates(store, appearances->get("N")) : nullptr;
    return states ? listAppearanceStates(*states) : std::vector<CEDLString>();
}

std::vector<CEDLString> listAppearanceStates(const IPDFDictionary& appearances) {
    std::vector<CEDLString> names;
    for (uint32_t i = 0; i < appearances.getLength(); ++i)
        if (const shared_ptr<IPDFName> name = appearances.getKeyAt(i))
            names.push_back(name->getValue());
    return names;
}

// Off and Yes give Yes. Off alone, or Off with both 1 and 2, gives an empty name, because there is
// no single choice.
CEDLString findTickedState(std::vector<CEDLString> states) {
    std::erase(states, "Off");
    return states.size() == 1 ? states.front() : CEDLString();
}

// Appends to the list without clearing it. References for which the catalog yields no form are
// skipped.
void CAppearanceList::read(IEDLClassFactory* factory, IDOMCatalog& catalog, IPDFObjectStore& store) {
    forEachAppearanceStream(store, [&](eType type, const CEDLString& state, const CPDFReference& stream) {
        shared_ptr<IEDLObject> object;
        catalog.getObject(catalog.lookupReference(stream.objectNumber, stream.generation, false), object);
        if (const auto form = dynamicCast<IDOMForm>(object))
            m_appearances.push_back(IAnnotationAppearance::createShared(factory, form, type, state));
    });
}

CAppearanceList CAppearanceList::clone() const {
    CAppearanceList copy;
    for (const shared_ptr<IAnnotationAppearance>& appearance : m_appearances)
        copy.m_appearances.push_back(appearance->clone());
    return copy;
}

shared_ptr<IAnnotationAppearance> CAppearanceList::find(eType type, const CEDLString& state) const {
    for (const shared_ptr<IAnnotationAppearance>& appearance : m_appearances)
        if (appearance->getAppearanceType() == type && appearance->getStateName() == state)
            return appearance;
    return nullptr;
}

// Falls back to the appearance without a state, but never to another type.
shared_ptr<IAnnotationAppearance> CAppearanceList::findShown(eType type, const CEDLString& state) const {
    const shared_ptr<IAnnotationAppearance> own = find(type, state);
    return own ? own : find(type, {});
}

void CAppearanceList::add(IEDLClassFactory* factory, IPDFObjectStore& store,
                          const shared_ptr<IAnnotationAppearance>& appearance) {
    if (!appearance)
        throwError(errUndefined);
    const eType type = appearance->getAppearanceType();
    const CEDLString state = appearance->getStateName();
    // One type has either a single stream or a dictionary of states, never both. This is checked
    // before anything is changed, so a refusal leaves the store and the list as they were.
    for (const shared_ptr<IAnnotationAppearance>& other : m_appearances)
        if (other->getAppearanceType() == type && other->getStateName().empty() != state.empty())
            throwError(errUndefined);

    // Goes from the top down, because each dictionary may be swapped for a copy and the next step
    // must edit inside that copy. For the normal state On the path is AP, N, On; without a state
    // it ends at N.
    shared_ptr<IPDFDictionary> holder = editDictionary(factory, store, asDictionary(store.getRoot()), "AP");
    if (!state.empty())
        holder = editDictionary(factory, store, holder, appearanceKeys[type]);
    // The null object only holds the place and gives the entry a reference; the form isn't written
    // here.
    holder->put(state.empty() ? appearanceKeys[type] : state, store.addObject(IPDFNull::create()));
    store.markDirty(holder);

    // Replacing keeps the position in the list, and no type and state pair is added twice.
    if (const shared_ptr<IAnnotationAppearance> replaced = find(type, state))
        std::ranges::replace(m_appearances, replaced, appearance);
    else
        m_appearances.push_back(appearance);
}

// Each becomes a stream of its own: the one in the file isn't turned, and other annotations may show it.
void CAppearanceList::turn(IEDLClassFactory* factory, IPDFObjectStore& store, const Matrix& turn) {
    // Works on clones, since add changes m_appearances during the loop and the old appearances may
    // be held elsewhere. If add throws midway, those before it stay turned.
    const CAppearanceList copies = clone();
    for (const shared_ptr<IAnnotationAppearance>& appearance : copies.m_appearances) {
        // The clones are shared, so getForm makes the copy that keeps setMatrix away from the
        // original form.
        const shared_ptr<IDOMForm> form = appearance->getForm();
        form->setMatrix(concat(form->getMatrix(), turn));
        add(factory, store, appearance);
    }
}

} // namespace DrunVexa
