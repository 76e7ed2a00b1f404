/*
 * Walks every list of associated files it can reach, and either removes the embedded files from
 * them or gathers those files in a store. stripEmbeddedFiles or collectAssociatedFiles must come
 * first: each remembers the store of embedded files and treats the document and its structure tree
 * at once. applyToPage then does the same for a page, with a transform that calls back the
 * overrides below. Whether m_associatedFiles exists decides between gathering and removing, and
 * applyToList is the one place that makes this choice.
 */
#include "drunvexa/pdfout/standardsfiles.h"

#include "drunvexa/attachedfiles.h"
#include "drunvexa/doclevelmetadata.h"
#include "drunvexa/pdfdoc/objectstoredict.h"
#include "drunvexa/structure.h"

#include "controller/values/filespec.h"
#include "dom/domclone.h"
#include "dom/nodes/domform.h"
#include "dom/nodes/domgroup.h"
#include "dom/paint/domimagebrush.h"

using namespace DIZ;

namespace DrunVexa {

namespace {

// An empty list isn't written; the key goes instead.
void setList(IPDFDictionary& holder, const shared_ptr<IPDFArray>& list) {
    if (list->getLength() > 0)
        holder.put("AF", list);
    else
        holder.remove("AF");
}

} // namespace

CStandardFiles::CStandardFiles(const shared_ptr<IDrunVexa>& root, const shared_ptr<IAbort>& abort)
    : m_root(root), m_transform(ICustomTransform::create(root, this, abort)) {}

CStandardFiles::~CStandardFiles() = default;

void CStandardFiles::stripEmbeddedFiles(CDocumentLevelMetadata& metadata) {
    if (!metadata.embeddedFiles)
        return;
    // The losses are reported while the metadata still holds the files, as the next step takes
    // them away.
    for (const shared_ptr<IFileSpecAsEmbeddedData>& file : metadata.embeddedFiles->getEmbeddedFiles())
        reportLoss(lossAttachedFile, file->getFileName());
    // The store is kept although the files leave, because applyToList needs it to recognise their
    // references.
    m_embeddedFiles = std::exchange(metadata.embeddedFiles, nullptr)->getUpdatedObjectStore();
    applyToDocument(metadata);
}

void CStandardFiles::collectAssociatedFiles(CDocumentLevelMetadata& metadata) {
    if (!metadata.embeddedFiles)
        return;
    m_embeddedFiles = metadata.embeddedFiles->getUpdatedObjectStore();
    // The new store gets the source ID of the embedded files' store, since the files are entered
    // under the same references. It must exist before the document is treated, or applyToList
    // would remove instead of gather.
    m_associatedFiles =
        IPDFObjectStore::create(m_root.get(), static_cast<CObjectStore&>(*m_embeddedFiles).getSourceId());
    applyToDocument(metadata);
}

// Needs m_embeddedFiles to be set. The given object may be the list itself or a reference to it;
// anything else gives null, so callers needn't check for a missing list.
shared_ptr<IPDFArray> CStandardFiles::applyToList(IPDFObjectStore& store, const shared_ptr<IPDFObject>& given) {
    const auto list = dynamicCast<IPDFArray>(resolveIn(store, given));
    if (!list)
        return nullptr;
    const shared_ptr<IPDFArray> others = IPDFArray::create(0);
    for (uint32_t i = 0; i < list->getLength(); ++i) {
        const shared_ptr<IPDFObject> entry = list->get(i);
        const auto far = dynamicCast<IPDFFarReference>(entry);
        // A far reference is reduced to the plain one inside it, which serves as the key in the
        // gathered store.
        shared_ptr<IPDFReference> file =
            far ? IPDFReference::create(far->getValue().reference) : dynamicCast<IPDFReference>(entry);
        // Files written directly into the list, and references to other objects, aren't embedded
        // files and stay.
        if (!file || !m_embeddedFiles->hasObject(entry)) {
            // A file that several lists name is gathered only once.
            others->append(entry);
        } else if (m_associatedFiles && !m_associatedFiles->hasObject(file)) {
            static_cast<CObjectStore&>(*m_associatedFiles).addReference(file);
            m_associatedFiles->setObject(m_embeddedFiles->resolve(entry), file, false);
        }
    }
    // When removing, a list of three with one embedded file returns the other two. If its only
    // entry was embedded, it returns an empty array and not null, which tells the caller to drop
    // the list. When gathering, lists never change.
    return m_associatedFiles || others->getLength() == list->getLength() ? nullptr : others;
}

void CStandardFiles::applyToRoot(IPDFObjectStore& store) {
    const shared_ptr<IPDFDictionary> root = asDictionary(store.getRoot());
    if (const shared_ptr<IPDFArray> list = root ? applyToList(store, root->get("AF")) : nullptr) {
        setList(*root, list);
        // The dictionary is changed in place, so the store has to be told.
        store.markRootDirty();
    }
}

void CStandardFiles::applyToDocument(CDocumentLevelMetadata& metadata) {
    applyToRoot(*metadata.objectStore);
    const shared_ptr<IStructure> structure = metadata.getStructure();
    if (!structure)
        return;
    // The tree is walked with a stack of its own instead of recursion, so its depth doesn't
    // matter. The order doesn't matter either, as each element is treated by itself.
    std::vector<shared_ptr<IStructureElement>> waiting(structure->getChildren().begin(),
                                                       structure->getChildren().end());
    while (!waiting.empty()) {
        const shared_ptr<IStructureElement> element = std::move(waiting.back());
        waiting.pop_back();
        applyToRoot(*element->getObjectStore());
        for (const shared_ptr<IStructureElementChild>& child : element->getChildren()) {
            if (const auto below = dynamicCast<IStructureElementReferenceChild>(child))
                waiting.push_back(below->getElement());
        }
    }
}

void CStandardFiles::applyToPage(const shared_ptr<IPage>& page) {
    if (!m_embeddedFiles)
        return;
    // The overrides resolve lists through this store, so it must be set before the transform
    // starts.
    m_pageStore = page->getObjectStore();
    applyToRoot(*m_pageStore);
    m_transform->transformPage(page);
}

// ----- content

shared_ptr<IPDFObject> CStandardFiles::applyToDictionary(const shared_ptr<IPDFObject>& given) {
    const shared_ptr<IPDFDictionary> dictionary = asDictionary(given);
    const shared_ptr<IPDFArray> list = dictionary ? applyToList(*m_pageStore, dictionary->get("AF")) : nullptr;
    if (!list)
        return nullptr;
    // The given dictionary stays as it is; the caller has to put the copy in its place.
    const shared_ptr<IPDFDictionary> copy = asDictionary(dictionary->clone());
    setList(*copy, list);
    return copy;
}

void CStandardFiles::transformAnnotation(IImplementation* generic, Ref<IAnnotation> annotation) {
    generic->transformAnnotation(nullptr, annotation);
    if (const shared_ptr<IPDFArray> list = applyToList(*m_pageStore, annotation->getAssociatedFiles()))
        annotation->setAssociatedFiles(list);
}

CStandardFiles::Node CStandardFiles::transformGroup(IImplementation* generic, Ref<IDOMGroup> group, bool& changed,
                                                    bool descend, const State& state) {
    const shared_ptr<IMarkedContentDetails> marks = group->getMarkedContentDetails();
    // For marked content with the tag AF, the properties are the list itself, not a dictionary
    // that holds one.
    const shared_ptr<IPDFArray> list =
        marks && marks->getTag() == "AF" ? applyToList(*m_pageStore, marks->getProperties()) : nullptr;
    if (list) {
        // When no file is left, the marks go altogether and the group stays as a plain one, with
        // its content.
        group->setMarkedContentDetails(list->getLength() > 0
                                           ? IMarkedContentDetails::create(m_root.get(), "AF", list, marks->isPoint())
                                           : nullptr);
        changed = true;
    }
    return generic->transformGroup(nullptr, group, changed, descend, state);
}

CStandardFiles::Node CStandardFiles::transformForm(IImplementation* generic, Ref<IDOMForm> form, bool& changed,
                                                   bool descend, const State& state) {
    if (const shared_ptr<IPDFObject> dictionary = applyToDictionary(form->getSourceObject())) {
        form->setSourceObject(dictionary);
        changed = true;
    }
    return generic->transformForm(nullptr, form, changed, descend, state);
}

CStandardFiles::Brush CStandardFiles::transformImageBrush(IImplementation* generic, Ref<IDOMImageBrush> brush,
                                                          const State& state) {
    shared_ptr<IDOMImageBrush> result = brush;
    if (const shared_ptr<IPDFObject> dictionary = applyToDictionary(brush->getPDFImageDictionary())) {
        // The brush is cloned before its dictionary is replaced, unlike groups and forms, which
        // are changed in place. The generic step then continues with the clone.
        result = cloneObject(*brush, m_root.get());
        result->setPDFImageDictionary(dictionary);
    }
    return generic->transformImageBrush(nullptr, result, state);
}

} // namespace DrunVexa
