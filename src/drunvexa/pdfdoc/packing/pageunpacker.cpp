/*
 * Copies a page's dictionary, the annotations it lists and the objects these lead to from an open
 * PDF source into object stores, and then makes annotation objects of the stores. The unpacker
 * handles annotations first, each in a store of its own, and puts everything else into the page's
 * store. Before a referenced object is copied, a chain of lookups decides whether an earlier copy
 * can serve: the page's own, the document's, or a block shared by earlier pages. Resources are
 * searched only for objects that matter beyond drawing. The source is released once copying ends,
 * so whatever needs it must happen before the annotations are made.
 */
#include "drunvexa/pdfdoc/packing/pageunpacker.h"

#include "drunvexa/doclevelmetadata.h"
#include "drunvexa/idrunvexa.h"
#include "drunvexa/pagelevelmetadata.h"
#include "drunvexa/pdfdoc/annotations/annotationappearance.h"
#include "drunvexa/pdfdoc/annotations/annotationgeometry.h"
#include "drunvexa/pdfdoc/forms/fieldentries.h"
#include "drunvexa/pdfdoc/annotations/printingannotations.h"

#include "common/pdfobjects/xobjectkeys.h"
#include "controller/attempt.h"
#include "controller/edlerror.h"
#include "dom/documents/domcatalog.h"
#include "dom/domclassid.h"
#include "dom/jobs/domjobtk.h"
#include "dom/documents/domoutline.h"

#include <algorithm>

using namespace DIZ;

namespace DrunVexa {

CPageObjectUnpacker::CPageObjectUnpacker(const shared_ptr<IDrunVexa>& root, const shared_ptr<IAbort>& abort,
                                         const shared_ptr<IPdfObjectSource>& source,
                                         const shared_ptr<CDocumentLevelMetadata>& document, int64_t documentIdentity)
    : CObjectStoreUnpackerCommon(root, abort, source, documentIdentity), m_document(document), m_store(createStore()) {
    // The lookup for existing copies reads the document's stores without testing the pointer, so a
    // null document has to be refused here.
    if (!document)
        throwError(errBadArguments);
}
CPageObjectUnpacker::~CPageObjectUnpacker() = default;

// Asks the possible owners in turn and takes the first that has the object: the page's list of
// annotations, the copies known to the base class, the document's stores, its form, and last the
// blocks of earlier pages. Null means that none of them has it.
shared_ptr<IPDFObject> CPageObjectUnpacker::findExistingCopy(const shared_ptr<IPDFReference>& reference,
                                                             const shared_ptr<IPDFObjectStore>& target) {
    // The number alone may also be one that a store has given to its root.
    const auto object = IPDFFarReference::create({m_documentIdentity, m_documentIdentity, reference->getValue()});
    // This answer is given even before the annotation has been copied. If annotation 8 names 9 as
    // its popup, 8 gets a far reference, and 9 isn't drawn into the store of 8.
    if (m_annotations.contains(reference->getValue()))
        return object;
    if (const shared_ptr<IPDFObject> copy = CObjectStoreUnpackerCommon::findExistingCopy(reference, target))
        return copy;
    for (const shared_ptr<IPDFObjectStore>& store :
         {m_document->objectStore,
          m_document->threads ? m_document->threads->getObjectStore() : shared_ptr<IPDFObjectStore>()}) {
        if (store && store->hasObject(object))
            return store->getFarReference(reference);
    }
    const shared_ptr<IPDFObjectStore> store =
        m_document->form ? m_document->form->findStore(reference) : shared_ptr<IPDFObjectStore>();
    if (store)
        return store->getFarReference(reference);
    // Once a block takes part in the target, its objects can be resolved there under their plain
    // numbers, so the reference is returned as it is and not as a far one.
    for (size_t i = 0; m_sharedObjects && i < m_sharedObjects->size(); ++i) {
        if (static_cast<CObjectStore&>(*target).takePartIn((*m_sharedObjects)[i], reference))
            return reference;
    }
    return nullptr;
}

void CPageObjectUnpacker::keepLargeStores() {
    constexpr size_t leastObjects = 1000, mostStores = 4; // Smaller ones are copied in no time.
    CObjectStoreList stores = m_annotationStores;
    stores.push_back(m_store);
    for (const shared_ptr<IPDFObjectStore>& store : stores) {
        auto& objects = static_cast<CObjectStore&>(*store);
        // Objects taken over from an earlier page's block don't count as own. A page that merely
        // borrows thousands of them therefore adds no second block with the same contents.
        if (objects.countOwnObjects() < leastObjects)
            continue;
        m_sharedObjects->push_front(objects.shareObjects());
        // New blocks enter at the front, so cutting the end drops the oldest. The minimum matters
        // because resizing a shorter list to four would fill it up with null pointers.
        m_sharedObjects->resize(std::min(m_sharedObjects->size(), mostStores));
    }
}

// A link may lead to an element of the logical structure, and that to the whole tree, which the document has.
bool CPageObjectUnpacker::staysOutside(const IPDFObject& object) {
    // An element of the structure tree has a structure type in S and a reference to its parent in
    // P. A border style has an S too, but no P, and is copied as usual.
    const auto* dictionary = dynamic_cast<const IPDFDictionary*>(&object);
    if (!dictionary || !dictionary->get("S") || !dynamicCast<IPDFReference>(dictionary->get("P")))
        return false;
    // Type is optional for such elements. Where it is given it decides alone; otherwise the
    // presence of children in K does.
    const auto type = m_source->get<IPDFName>(*dictionary, "Type");
    return type ? type->getValue() == "StructElem" : bool(dictionary->get("K"));
}

// The steps run in separate attempts, so that a damaged part costs only itself. Annotations come
// first because they fill the set that later lookups consult; otherwise another entry of the page
// could pull an annotation into the page's store.
void CPageObjectUnpacker::unpack(uint32_t index, CPageLevelMetadata& metadata, const AppearanceLoader& loadForms) {
    const CPDFReference number = m_source->getPageReference(index);
    // A page that stands in its parent's list, and is no object of its own, can only be drawn.
    const bool isObject = number != CPDFReference();
    const auto reference = isObject ? IPDFReference::create(number) : shared_ptr<IPDFReference>();
    const auto page = isObject ? dynamicCast<IPDFDictionary>(m_source->getObject(number)) : createDictionary();
    // This lies outside the attempts: without a dictionary there is nothing to copy, and the whole
    // call fails.
    if (!page)
        throwError(errUndefined);
    const shared_ptr<IPDFDictionary> copy = createRoot(m_store, reference);
    attempt([&] { unpackAnnotations(*copy, *page); });
    attempt([&] { metadata.outputIntents = unpackOutputIntents(page->get("OutputIntents")); });
    for (const char* key : {"Resources", "Contents"})
        attempt([&] { unpackEntry(*copy, *page, key, m_store, false); });
    // Annots, Resources and Contents have been dealt with above. Parent is dropped, since it would
    // lead to the page tree and through it to the other pages.
    unpackOtherEntries(*copy, *page, m_store, {"Annots", "Parent", "Resources", "Contents"});
    attempt([&] {
        // A page may inherit its resources from a node above it, so the dictionary that the source
        // gives for the page is preferred to the page's own entries. If neither has resources, the
        // search gets a null pointer and ends at once.
        const shared_ptr<IPDFDictionary> inherited = m_source->getPageDictionary(number);
        unpackResources(m_source->get<IPDFDictionary>(inherited ? *inherited : *page, "Resources"));
    });
    // All copying is finished here, so the blocks that later pages take over are complete.
    if (m_sharedObjects)
        keepLargeStores();
    metadata.objectStore = m_store;
    metadata.sourceDocument = m_document;
    m_source.reset();
    metadata.annotations = createAnnotations(m_root.get(), m_annotationStores, metadata.boxes, loadForms);
    for (const shared_ptr<IAnnotation>& annotation : metadata.annotations) {
        // The type was noted under the address of the store while the source was still open. A
        // widget's own store needn't contain the parent field from which the type is inherited.
        const auto type = m_fieldTypes.find(annotation->getObjectStore().get());
        if (auto* widget = dynamic_cast<CFieldDictionary*>(annotation.get()); widget && type != m_fieldTypes.end())
            widget->setInheritedFieldType(fieldTypeFromName(type->second));
    }
}

// It only shows the text of its note, beside which viewers open another one. Some office programs write popups without
// a rectangle.
static bool isPopup(IPDFObjectStore& store) {
    const shared_ptr<IPDFDictionary> entries = asDictionary(store.getRoot());
    const auto subtype = entries ? dynamicCast<IPDFName>(resolveIn(store, entries->get("Subtype"))) : nullptr;
    return subtype && subtype->getValue() == "Popup";
}

// Works in three passes: it gathers the appearance streams of all stores, lets the loader enter
// them in one catalogue, and then makes the annotations. The set keeps a stream that several
// annotations show from being loaded more than once.
std::vector<shared_ptr<IAnnotation>> createAnnotations(IEDLClassFactory* factory, const CObjectStoreList& stores,
                                                       const CPageBoxes& boxes, const AppearanceLoader& loadForms) {
    std::set<CPDFReference> streams;
    for (const shared_ptr<IPDFObjectStore>& store : stores)
        attempt([&] { std::ranges::copy(listAppearanceStreams(*store), std::inserter(streams, streams.end())); });
    // The forms live as long as the annotations that show them, so the document's catalogue doesn't get them.
    const auto catalog = createInstance<IDOMCatalog>(factory, classid::CDOMCatalog);
    if (loadForms && !streams.empty())
        loadForms(streams, *catalog);
    std::vector<shared_ptr<IAnnotation>> annotations;
    for (const shared_ptr<IPDFObjectStore>& store : stores) {
        const auto add = [&](auto* create) {
            // If the creating function throws, nothing has been appended yet. The second try with
            // the lenient function can therefore never produce a duplicate.
            return attempt([&] {
                annotations.push_back(create(factory, catalog, store, boxes.mediaBox, double(boxes.userUnit)));
            });
        };
        // Viewers show the appearance and the text of an annotation whatever its points are.
        if (!add(&IAnnotation::create) && !add(&createMalformedAnnotation) && !isPopup(*store))
            reportLoss(lossAnnotation);
    }
    return annotations;
}

// Builds the page's new list of annotations. In the rules, +K and -K enclose what holds below the
// entry K, * stands for any key on one level and ** for any key at any depth.
void CPageObjectUnpacker::unpackAnnotations(IPDFDictionary& copy, const IPDFDictionary& page) {
    // Some writers let all links of a document share one border, one colour, or one choice of layers.
    static const CIndependentCopyDescriptor rules(
        "Dest;H;PA;+BS;*;-BS;+MK;*;-MK;+A;*;-A;+AA;*;-AA;+AP;*;-AP;+Rect;*;-Rect;"
        "+Border;*;-Border;+C;*;-C;+IC;*;-IC;+BE;*;-BE;+RD;*;-RD;+LE;*;-LE;CA;F;DA;DS;RC;Contents;"
        "+OC;**;-OC;");
    const shared_ptr<IPDFObject> value = page.get("Annots");
    const auto annotations = dynamicCast<IPDFArray>(m_source->resolve(value));
    if (!annotations)
        return;
    const shared_ptr<IPDFArray> list = IPDFArray::create(0);
    // A list that is an object of its own keeps its number, so other references to it find the new
    // list. It is entered empty and filled later through the same pointer.
    if (const auto reference = dynamicCast<IPDFReference>(value)) {
        enter(reference, list, m_store);
        copy.put("Annots", reference);
    } else {
        copy.put("Annots", list);
    }
    // All numbers must be known before the first annotation is copied, because an annotation may
    // refer to one that comes later in the list.
    for (uint32_t i = 0; i < annotations->getLength(); ++i) {
        if (const auto reference = dynamicCast<IPDFReference>(annotations->get(i)))
            m_annotations.insert(reference->getValue());
    }
    for (uint32_t i = 0; i < annotations->getLength(); ++i) {
        attempt([&] {
            const shared_ptr<IPDFObject> annotation = annotations->get(i);
            const shared_ptr<IPDFDictionary> dictionary = m_source->resolveDictionary(annotation);
            // Null entries and anything else that isn't a dictionary are skipped, so the new list
            // can be shorter than the old one.
            if (!dictionary)
                return;
            const shared_ptr<IPDFObjectStore> store = createStore();
            // The store is registered before the copying starts, so that references back to the
            // annotation lead to this store. A direct dictionary has no number under which
            // anything could refer to it.
            if (const auto reference = dynamicCast<IPDFReference>(annotation))
                m_storeOfCopy[keyOf(reference->getValue())] = store;
            unpackAsRoot(annotation, store, &rules);
            keepPoints(*store);
            // The search starts from the dictionary in the source, not from the copy, because it
            // has to climb through the parents of the field.
            const auto resolve = [this](const auto& object) { return m_source->resolveCachedDictionary(object); };
            if (const auto type =
                    dynamicCast<IPDFName>(m_source->resolve(CInheritedFieldEntries(dictionary, resolve).find("FT"))))
                m_fieldTypes[store.get()] = type->getValue();
            // These two lines come last so that the stores and the list stay in step: an
            // annotation that fails earlier appears in neither.
            m_annotationStores.push_back(store);
            list->append(store->getRootReference());
        });
    }
}

// Asking also marks the reference as seen, so a second question about it gets the opposite answer.
// Null and direct objects count as new; a direct object can't contain itself, so it needs no mark.
bool CPageObjectUnpacker::isNew(const shared_ptr<IPDFObject>& object) {
    const auto reference = dynamicCast<IPDFReference>(object);
    return !reference || m_seen.insert(reference->getValue()).second;
}

void CPageObjectUnpacker::unpackFurtherObjects(const IPDFDictionary& dictionary,
                                               std::span<const std::string_view> exceptions) {
    for (uint32_t i = 0; i < dictionary.getLength(); ++i) {
        const shared_ptr<IPDFName> key = dictionary.getKeyAt(i);
        if (!key || std::ranges::find(exceptions, key->getValue()) != exceptions.end())
            continue;
        const shared_ptr<IPDFObject> value = dictionary.getValueAt(i);
        // A value without references has nothing to bring along. A form's Metadata entry 11 0 R,
        // for instance, puts object 11 into the page's store, while the form itself isn't copied.
        if (value->hasReferences())
            attempt([&] { unpackObject(value, m_store); });
    }
}

// Handles only the entries of the XObject itself and the masks of an image. The resources of a
// form are queued by the caller.
void CPageObjectUnpacker::unpackXObject(const shared_ptr<IPDFDictionary>& object) {
    const auto subtype = m_source->get<IPDFName>(*object, "Subtype");
    if (subtype && subtype->getValue() == "Form")
        unpackFurtherObjects(*object, formDrawingKeys);
    if (!subtype || subtype->getValue() != "Image")
        return;
    std::vector<shared_ptr<IPDFDictionary>> images{object}; // the image, and then its masks
    while (!images.empty()) {
        const shared_ptr<IPDFDictionary> image = std::move(images.back());
        images.pop_back();
        unpackFurtherObjects(*image, imageDrawingKeys);
        // A soft mask that names its own image ends here, because the caller has already marked
        // that reference. Mask can also be an array of colours, which gives no dictionary to
        // follow.
        for (const char* key : {"Mask", "SMask"}) {
            const shared_ptr<IPDFObject> mask = image->get(key);
            if (const shared_ptr<IPDFDictionary> masking = isNew(mask) ? m_source->resolveDictionary(mask) : nullptr)
                images.push_back(masking);
        }
    }
}

// Uses a list of waiting dictionaries instead of recursion, so deeply nested forms can't exhaust
// the stack. The marks in m_seen end cycles, such as a form whose resources name the form again.
void CPageObjectUnpacker::unpackResources(const shared_ptr<IPDFDictionary>& first) {
    std::vector<shared_ptr<IPDFDictionary>> waiting{first};
    while (!waiting.empty()) {
        const shared_ptr<IPDFDictionary> resources = std::move(waiting.back());
        waiting.pop_back();
        checkAbort();
        if (!resources)
            continue;
        const auto properties = m_source->get<IPDFDictionary>(*resources, "Properties");
        for (uint32_t i = 0; properties && i < properties->getLength(); ++i) {
            // The lists stay with the file; what they lead to comes along.
            const shared_ptr<IPDFObject> list = m_source->resolve(properties->getValueAt(i));
            if (list && list->hasReferences())
                attempt([&] { unpackObject(list, m_store); });
        }
        for (const char* kind : {"XObject", "Pattern"}) {
            const auto drawings = m_source->get<IPDFDictionary>(*resources, kind);
            for (uint32_t i = 0; drawings && i < drawings->getLength(); ++i) {
                const shared_ptr<IPDFObject> value = drawings->getValueAt(i);
                shared_ptr<IPDFDictionary> drawing = isNew(value) ? m_source->resolveDictionary(value) : nullptr;
                if (!drawing)
                    continue;
                // Resources that several forms share are searched once. A drawing without any
                // counts as new and queues a null pointer, which the loop above skips.
                if (isNew(drawing->get("Resources")))
                    waiting.push_back(m_source->get<IPDFDictionary>(*drawing, "Resources"));
                // Patterns are followed only for the sake of their resources.
                if (std::string_view(kind) == "XObject")
                    unpackXObject(drawing);
            }
        }
    }
}

} // namespace DrunVexa
