/*
 * Brings the marked content of pages and forms into line with the document's structure, and
 * collects the references to PDF objects met on the way. scanContentStream hands a CStream down in
 * state.note, and transformGroup enters the owners of marks there by MCID; the finished list
 * becomes an entry of the parent tree, whose key is stored on the page or form. Marks that can't
 * keep their place lose it. Tagged forms that share one object name are told apart by enterForm,
 * and nameCopy adds the new names to the structure once the form's content has been scanned.
 */
#include "transforms/scanners/markedcontentscanner.h"

#include "transforms/formunpacker.h"
#include "transforms/framework/transformcommon.h"
#include "transforms/pageedit.h"

#include "controller/uniqueid.h"
#include "dom/nodes/domform.h"
#include "dom/nodes/domgroup.h"
#include "dom/paint/domimagebrush.h"
#include "dom/nodes/dompage.h"
#include "dom/nodes/dompath.h"
#include "dom/domproperties.h"
#include "dom/nodes/domsearch.h"
#include "drunvexa/annotation.h"
#include "drunvexa/page.h"
#include "drunvexa/structure.h"

#include <map>
#include <set>

using namespace DIZ;

namespace DrunVexa {

namespace {

constexpr std::string_view structParents = "StructParents", structParent = "StructParent";
constexpr int32_t noKey = -1;
// An MCID is the index into an array that has to be made.
constexpr int32_t highestMCID = 1'000'000;

// A property that isn't an integer counts as missing. A negative integer comes back as it is, so
// callers test for values below zero and not for noKey.
int32_t getKey(const IDOMNode& node, std::string_view property) {
    PValue value;
    return node.getProperty(property, value) && value.kind() == PValue::integer ? value.getInt() : noKey;
}

void updateKey(IDOMNode& node, std::string_view property, int32_t key, bool& changed) {
    const int32_t old = getKey(node, property);
    // Two negative keys both mean that there is no key, so going from one to the other isn't a
    // change. `changed` is left alone then and not cleared, since other steps may have set it.
    if (key == old || (key < 0 && old < 0))
        return;
    if (key < 0)
        node.removeProperty(property);
    else
        node.setProperty(property, PValue(key));
    changed = true;
}

int32_t getMCID(const IMarkedContentDetails& details) {
    const auto properties = dynamicCast<IPDFDictionary>(details.getProperties());
    const auto mcid = properties ? dynamicCast<IPDFInteger>(properties->get("MCID")) : nullptr;
    // A missing or negative MCID throws, so callers may convert the result to an unsigned index
    // without a check.
    if (!mcid || mcid->getValue() < 0)
        throwError(errUndefined);
    return mcid->getValue();
}

bool isImageWithDictionary(const shared_ptr<IDOMBrush>& brush) {
    // A null brush is taken for eNullBrush and fails both tests. A masked brush counts without a
    // look at what it holds.
    const eBrushType type = brush ? brush->getBrushType() : eNullBrush;
    return type == eMaskedBrush ||
           (type == eImageBrush && static_cast<IDOMImageBrush&>(*brush).getPDFImageDictionary());
}

bool isOfInterest(IDOMNode& node) {
    switch (node.getNodeType()) {
    case eNodeFormInstance:
        return true;
    case eNodeGroup:
        return bool(static_cast<IDOMGroup&>(node).getMarkedContentDetails());
    case eNodePath:
        return isImageWithDictionary(static_cast<IDOMPathNode&>(node).getFill());
    default:
        return false;
    }
}

class CMarkedContentScanner : public CTransform<IMarkedContentScanner> {
public:
    CMarkedContentScanner(Ref<IDrunVexa> root, Ref<IStructure> structure, Ref<IAbort> abort)
        : CTransform(root, abort, {.images = true}), m_structure(structure) {}

    // Hands the list over and leaves an empty one, so a second call gives only what was found in
    // between.
    References takeFarReferences() override { return std::exchange(m_farReferences, {}); }
    References takeFormObjectReferences() override { return std::exchange(m_formObjectReferences, {}); }

    bool hasWork(IDOMNode& content) override {
        // An old key is work even if there are no marks, because scanContentStream has to remove
        // it.
        return getKey(content, structParents) >= 0 || containsNode(content, isOfInterest);
    }

    void applyToPage(CPageEdit& edit, bool content, bool annotations) override {
        m_page = &edit.getPage();
        // The insertion fails if a page with this root reference was scanned before, which makes
        // this one a second copy. transformForm then doesn't call nameCopy. Without a structure no
        // pages are remembered.
        m_isSecondCopy =
            m_structure && !m_pages.insert(m_page->getObjectStore()->getRootReference()->getValue()).second;
        CTransform::applyToPage(edit, content, annotations);
        m_page = nullptr;
    }

    Node transformFixedPage(Ref<IDOMFixedPage> page, bool& changed, bool descend, const State& state) override {
        scanContentStream(*page, changed, descend, state);
        return page;
    }

    Node transformGroup(Ref<IDOMGroup> group, bool& changed, bool descend, const State& state) override {
        if (const shared_ptr<IMarkedContentDetails> details = group->getMarkedContentDetails()) {
            // The references are read from the details as they came, before the steps below
            // replace or drop them.
            collectReferences(details->getProperties());
            auto* const stream = state.note.get<CStream>();
            auto owned = dynamicCast<IMarkedContentStructureDetails>(details);
            // The property is found on content that was copied out of a form, whose MCID belongs
            // to that form's numbering and not to this stream's. If moveToStream finds no new
            // place, or there is no stream around, the group stays but is cut off from the
            // structure.
            if (PValue form; owned && group->getProperty(nodekey::markedInForm, form)) {
                owned = stream ? moveToStream(*owned, form, *stream) : nullptr;
                group->setMarkedContentDetails(owned ? shared_ptr<IMarkedContentDetails>(owned)
                                                     : withoutPlaceInStructure(getFactory(), *details));
                // The move is done or has failed for good, so a further pass must not try it
                // again.
                group->removeProperty(nodekey::markedInForm);
                changed = true;
            }
            // This sees the moved details, so the owner is entered under the new MCID. After a
            // failed move `owned` is null, and there is nothing to enter.
            if (owned && !record(*owned, stream ? &stream->owners : nullptr)) {
                group->setMarkedContentDetails(nullptr);
                changed = true;
            }
        }
        return CTransform::transformGroup(group, changed, descend, state);
    }

    Node transformForm(Ref<IDOMForm> form, bool& changed, bool descend, const State& state) override {
        // The ID left by transformFormInstance is used up here, so that a form further inside
        // can't take it for its own. If there is none, the form's own ID serves as the source.
        const uint64_t source = m_formSource ? std::exchange(m_formSource, 0) : form->getUniqueID();
        PValue value;
        form->getProperty(nodekey::objectRef, value);
        const auto named = dynamicCast<IPDFFarReference>(value.getCounted());
        CWrittenForm untagged{named};
        // The reference into m_writtenForms stays valid while nested forms add entries, because a
        // std::map doesn't move its elements. Forms without a name or without tags use the local
        // record, which is forgotten at the end.
        CWrittenForm& written = named && isTagged(*form) ? enterForm(*form, source, named, changed) : untagged;
        if (written.reference)
            m_formObjectReferences.push_back(written.reference);

        // enterForm has to run before this: moveToStream reads the form's name, and the key
        // lookups read the two keys that it may have set.
        IStructure::References owners = scanContentStream(*form, changed, descend, state);
        int32_t key = noKey;
        if (const shared_ptr<IStructureElementReference> owner = form->getStructureElementReference(); knows(owner)) {
            key = m_structure->addObjectParentTreeEntry(owner, getKey(*form, structParent));
            // The parent tree entry for the marks has been made by now, so the owner doesn't pass
            // for one with an MCID. It joins the list for nameCopy, which also looks for
            // references to the form as an object.
            owners.push_back(owner);
        } else if (owner) {
            form->setStructureElementReference(nullptr);
            changed = true;
        }
        updateKey(*form, structParent, key, changed);
        // Clearing the flag keeps a return of the same source from adding the places twice.
        // Without a page, or on a second copy of one, the flag stays set, and a later visit can
        // still do the naming.
        if (written.isUnnamedCopy && m_page && !m_isSecondCopy) {
            nameCopy(owners, named->getValue(), written.reference);
            written.isUnnamedCopy = false;
        }
        // enterForm puts these keys back if the same source comes again under its old name.
        written.contentKey = getKey(*form, structParents);
        written.objectKey = key;
        return form;
    }

    Node transformFormInstance(Ref<IDOMFormInstance> instance, bool& changed, const State& state) override {
        const shared_ptr<IDOMForm> form = instance->getForm();
        // A copy of the form has another ID than the original, so the original's is noted before
        // the base class goes to work. It is cleared afterwards in case the form wasn't entered at
        // all.
        m_formSource = form ? form->getUniqueID() : 0;
        const Node result = CTransform::transformFormInstance(instance, changed, state);
        m_formSource = 0;
        if (form)
            collectReferences(form->getSourceObject());
        return result;
    }

    Brush transformImageBrush(Ref<IDOMImageBrush> brush, const State&) override {
        collectReferences(brush->getPDFImageDictionary());
        return brush;
    }

    void transformAnnotation(Ref<IAnnotation> annotation) override {
        // A key survives only if the structure also refers back to the annotation.
        if (annotation && annotation->getStructParent() >= 0 && !hasOwner(*annotation))
            annotation->setStructParent(noKey);
        CTransform::transformAnnotation(annotation);
    }

private:
    bool knows(Ref<IStructureElementReference> element) const {
        return element && m_structure && m_structure->findElement(element);
    }

    // Pages and forms each number their own marked content. The walk hands down this record of the one around.
    struct CStream {
        const IDOMNode& node;
        IStructure::References owners; // by MCID
    };

    // Returns the elements that own the stream's marks, by MCID.
    IStructure::References scanContentStream(IDOMNode& stream, bool& changed, bool descend, const State& state) {
        CStream record{stream, {}};
        // The note is set in a copy of the state, so the stream around keeps its own record, and
        // marks that follow a nested form are again entered in the outer one.
        State inside = state;
        inside.note = &record;
        if (descend)
            transformChildren(stream, changed, inside);
        const IStructure::References& owners = record.owners;
        // An owner gets into the list only after `knows` has found it, which takes a structure. So
        // m_structure isn't null if there are owners.
        const int32_t key =
            owners.empty() ? noKey : m_structure->addPageParentTreeEntry(owners, getKey(stream, structParents));
        updateKey(stream, structParents, key, changed);
        return owners;
    }

    // One form of a file may be several in the page model, such as one for each colour that it inherits, and each is
    // written as an object of its own. The structure names the first one, and has to name the others, too.
    struct CWrittenForm {
        shared_ptr<IPDFFarReference> reference;
        bool isUnnamedCopy = false;
        int32_t contentKey = noKey, objectKey = noKey; // These are its /StructParents and /StructParent.
    };

    static bool isTagged(const IDOMForm& form) {
        return getKey(form, structParents) >= 0 || form.getStructureElementReference();
    }

    // The same form comes again when the walk's cache has forgotten it. The source tells it from a copy.
    CWrittenForm& enterForm(IDOMForm& form, uint64_t source, Ref<IPDFFarReference> named, bool& changed) {
        // Suppose that two sources carry the name of object 12. The first keeps it. The second
        // finds 12 in m_formIdentities, gets a fresh number and is flagged as an unnamed copy. If
        // it comes again as 12, its entry exists already and supplies the same fresh number.
        const auto [place, isNew] = m_writtenForms.try_emplace(source, CWrittenForm{named});
        CWrittenForm& written = place->second;
        if (isNew && !m_formIdentities.insert(named->getValue()).second) {
            const auto id = int64_t(dizNewUniqueID());
            written = {IPDFFarReference::create({id, id, {1, 0}}), true};
        }
        // On a copy's first visit both stored keys are noKey, so the keys that it shares with the
        // first form are taken off, and it can't overwrite that form's entries in the parent tree.
        // On later visits they are the keys that the copy was given.
        if (written.reference->getValue() != named->getValue()) {
            form.setProperty(nodekey::objectRef, PValue(shared_ptr<IRCObject>(written.reference)));
            updateKey(form, structParents, written.contentKey, changed);
            updateKey(form, structParent, written.objectKey, changed);
            changed = true;
        }
        return written;
    }

    // Gives each owner the same places in the copy as it has in the form.
    void nameCopy(const IStructure::References& owners, const CPDFFarReference& form, Ref<IPDFFarReference> copy) {
        // An element with several marks is in the list several times, and gaps in the MCIDs are
        // null. The set makes sure that an element is extended only once.
        std::set<const IStructureElement*> done;
        for (const shared_ptr<IStructureElementReference>& owner : owners) {
            const shared_ptr<IStructureElement> element = owner ? m_structure->findElement(owner) : nullptr;
            if (!element || !done.insert(element.get()).second)
                continue;
            const auto isForm = [&form](Ref<IPDFFarReference> content) {
                return content && content->getValue() == form;
            };
            // The new places are inserted after the loop, because insertion shifts the children
            // that `i` counts. With matches at 0 and 2 of four children, `behind` ends at 3, and
            // the two new ones go to 3 and 4, before the last child.
            std::vector<shared_ptr<IStructureElementChild>> places;
            uint32_t behind = 0;
            for (uint32_t i = 0; i < element->getChildren().size(); ++i) {
                const shared_ptr<IStructureElementChild> child = element->getChildren()[i];
                const auto mark = dynamicCast<IStructureMarkedContentReferenceChild>(child);
                const auto object = dynamicCast<IStructureObjectReferenceChild>(child);
                if (mark && isForm(mark->getStream()))
                    places.push_back(makeMarkReference(copy, IPDFInteger::create(mark->getMCID())));
                else if (object && isForm(object->getObject()))
                    places.push_back(makeObjectReference(copy));
                else
                    continue;
                behind = i + 1;
            }
            for (const shared_ptr<IStructureElementChild>& place : places)
                element->insertChild(place, behind++);
        }
    }

    shared_ptr<IPDFDictionary> makeReference(const char* type) const {
        const shared_ptr<IPDFDictionary> reference = IPDFDictionary::create(getFactory());
        reference->put("Type", IPDFName::create(getFactory(), type));
        // m_page must be set here. transformForm and moveToStream check it before they ask for a
        // reference.
        reference->put("Pg", m_page->getObjectStore()->getRootReference());
        return reference;
    }
    // The form is null for the page's own content.
    shared_ptr<IStructureElementChild> makeMarkReference(Ref<IPDFFarReference> form, Ref<IPDFInteger> id) const {
        const shared_ptr<IPDFDictionary> reference = makeReference("MCR");
        if (form)
            reference->put("Stm", form);
        reference->put("MCID", id);
        return IStructureMarkedContentReferenceChild::create(getFactory(), reference);
    }
    shared_ptr<IStructureElementChild> makeObjectReference(Ref<IPDFFarReference> object) const {
        const shared_ptr<IPDFDictionary> reference = makeReference("OBJR");
        reference->put("Obj", object);
        return IStructureObjectReferenceChild::create(getFactory(), reference);
    }

    // Content that was copied from a form takes the place which its element had there. Further copies have none.
    // Returns the details with the new MCID, or null.
    shared_ptr<IMarkedContentStructureDetails> moveToStream(const IMarkedContentStructureDetails& details,
                                                            const PValue& formReference, const CStream& stream) const {
        const auto from = dynamicCast<IPDFFarReference>(formReference.getCounted());
        // The new MCID is written into a deep copy, so the properties of the details passed in
        // keep the old one.
        const auto properties = dynamicCast<IPDFDictionary>(details.getProperties()->deepCopy());
        const shared_ptr<IStructureElement> element =
            m_structure ? m_structure->findElement(details.getElementReference()) : nullptr;
        if (!from || !properties || !element || !m_page)
            return nullptr;
        const int32_t oldID = getMCID(details);
        const IStructureElement::Children children = element->getChildren();
        for (uint32_t i = 0; i < children.size(); ++i) {
            const auto child = dynamicCast<IStructureMarkedContentReferenceChild>(children[i]);
            // An MCID is unique only within its stream, so the number and the stream both have to
            // agree. A move replaces the child that matched, which is why further copies of the
            // same content find no place.
            if (!child || child->getMCID() != oldID || !child->getStream() ||
                child->getStream()->getValue() != from->getValue())
                continue;
            const shared_ptr<IPDFFarReference> page = m_page->getObjectStore()->getRootReference();
            PValue form;
            const bool isInForm = stream.node.getNodeType() == eNodeForm;
            // The name of the target stream is settled before the element is touched, so a return
            // of null leaves the structure's children as they were.
            if (isInForm && !stream.node.getProperty(nodekey::objectRef, form))
                return nullptr;
            const auto place = isInForm ? dynamicCast<IPDFFarReference>(form.getCounted()) : page;
            if (!place)
                return nullptr;
            // The number is allocated for the page or form that holds the content now. If child 2
            // pointed to MCID 4 of the old form and 17 is allocated, child 2 points to 17 in the
            // new stream afterwards, and the order of the children is kept.
            const shared_ptr<IPDFInteger> id = IPDFInteger::create(m_structure->allocateMCID(place->getValue()));
            element->removeChild(m_structure, i);
            element->insertChild(makeMarkReference(isInForm ? place : nullptr, id), i);
            properties->put("MCID", id);
            return IMarkedContentStructureDetails::create(getFactory(), details.getTag(), properties, details.isPoint(),
                                                          details.getElementReference());
        }
        return nullptr;
    }

    // False when the content can't keep its place in the structure.
    bool record(const IMarkedContentStructureDetails& details, IStructure::References* owners) const {
        const shared_ptr<IStructureElementReference> owner = details.getElementReference();
        if (!knows(owner))
            return false;
        // Without a stream around there is no list to fill, and a known owner is enough.
        if (!owners)
            return true;
        const int32_t mcid = getMCID(details);
        // Tested before the list grows, because its length follows the number. An MCID of 5 in an
        // empty list makes six entries, the first five of them null. If a number occurs twice, the
        // later owner replaces the earlier one.
        if (mcid > highestMCID)
            return false;
        while (owners->size() <= uint32_t(mcid))
            owners->push_back(nullptr);
        (*owners)[uint32_t(mcid)] = owner;
        return true;
    }

    bool hasOwner(IAnnotation& annotation) const {
        if (!m_structure)
            return false;
        // The key alone may be out of date and lead to elements of something else. So one of the
        // elements under it must have a child that refers to this very annotation.
        const CPDFFarReference identity = annotation.getReference()->getIdentity();
        for (const shared_ptr<IStructureElement>& element :
             m_structure->getParentTreeElements(annotation.getStructParent())) {
            if (!element)
                continue;
            for (const shared_ptr<IStructureElementChild>& child : element->getChildren()) {
                const auto link = dynamicCast<IStructureObjectReferenceChild>(child);
                if (link && link->getObject() && link->getObject()->getValue() == identity)
                    return true;
            }
        }
        return false;
    }

    void collectReferences(Ref<IPDFObject> object, uint32_t depth = 0) {
        if (!object)
            return;
        // References are listed but not followed, so a cycle that runs through them ends there.
        // The limit is for arrays and dictionaries that are nested directly, and it bounds the
        // recursion.
        if (depth > State::deepestNesting)
            throwError(errUndefined);
        if (object->getType() == ePDFFarReference) {
            m_farReferences.push_back(staticCast<IPDFFarReference>(object));
        } else if (object->getType() == ePDFArray) {
            const auto& array = static_cast<IPDFArray&>(*object);
            for (uint32_t i = 0; i < array.getLength(); ++i)
                collectReferences(array.get(i), depth + 1);
        } else if (object->getType() == ePDFDictionary || object->getType() == ePDFStream) {
            const auto& dictionary = static_cast<IPDFDictionary&>(*object);
            for (uint32_t i = 0; i < dictionary.getLength(); ++i)
                if (dictionary.getKeyAt(i))
                    collectReferences(dictionary.getValueAt(i), depth + 1);
        }
    }

    const shared_ptr<IStructure> m_structure;
    shared_ptr<IPage> m_page; // the one that is being scanned, or null for content without a page
    // The root references of the pages scanned so far, by which applyToPage recognises a second
    // copy.
    std::set<CPDFFarReference> m_pages;
    bool m_isSecondCopy = false; // Elements, if there are any, own nothing on a second copy of their page.
    References m_farReferences, m_formObjectReferences;
    uint64_t m_formSource = 0;                       // The form that the walk is about to copy and enter has this ID.
    std::map<uint64_t, CWrittenForm> m_writtenForms; // The tagged ones, by their sources.
    // The names that tagged forms came with. A new source whose name is in here has to get another
    // one.
    std::set<CPDFFarReference> m_formIdentities;
};

} // namespace

shared_ptr<IMarkedContentScanner> IMarkedContentScanner::create(const shared_ptr<IDrunVexa>& root,
                                                                const shared_ptr<IStructure>& structure,
                                                                const shared_ptr<IAbort>& abort) {
    return new CRCObjectSingle<CMarkedContentScanner>(root, structure, abort);
}

} // namespace DrunVexa
