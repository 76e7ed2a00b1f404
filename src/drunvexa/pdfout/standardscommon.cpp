/*
 * Holds the rules common to PDF/A and PDF/X and picks which of the two sets to build. Control
 * follows the writing of a file: the options are settled first, since the transforms read them
 * when they are made. Each document then supplies its object store and layers, and its pages are
 * scanned, pass the page rules and run through the transforms in list order. At the end the packed
 * storage is swept for what the earlier steps can't reach. m_stores links these steps, as it holds
 * the stores of the current document and page.
 */
#include "drunvexa/pdfout/standardscommon.h"

#include "drunvexa/pdfout/colorants.h"
#include "drunvexa/pdfout/intents.h"
#include "drunvexa/pdfout/layerrules.h"
#include "drunvexa/pdfout/standardscolor.h"
#include "drunvexa/pdfout/standardsfiles.h"

#include "drunvexa/annotation.h"
#include "drunvexa/attachedfiles.h"
#include "drunvexa/doclevelmetadata.h"
#include "drunvexa/pdfdoc/filespecreader.h"
#include "drunvexa/pdfdoc/packing/metadatapacker.h"
#include "drunvexa/pdfdoc/objectstoredict.h"

#include "controller/attempt.h"
#include "controller/edlerror.h"
#include "dom/resources/domiccprofile.h"
#include "transforms/fonts/notdefprocessor.h"
#include "transforms/optionalcontentfixer.h"
#include "transforms/framework/transformchain.h"

using namespace DIZ;

namespace DrunVexa {

namespace {

void removeFormFieldActions(IFieldHolder& holder) {
    for (const shared_ptr<IFormField>& field : holder.getFields()) {
        field->removeActions();
        removeFormFieldActions(*field);
    }
}

// No form may list the fields that widgets belong to.
void removeActionsAboveWidgets(const CPDFDocumentStorage& storage,
                               const std::vector<shared_ptr<IPDFDictionary>>& annotations) {
    std::set<const IPDFDictionary*> visited;
    for (const shared_ptr<IPDFDictionary>& annotation : annotations) {
        const auto subtype = storage.get<IPDFName>(*annotation, "Subtype");
        if (!subtype || subtype->getValue() != "Widget")
            continue;
        // The visited set serves all widgets together: an ancestor already seen has had its own
        // ancestors cleaned, so the climb stops there. Two radio buttons under one parent clean it
        // once, and a loop of parents comes to an end.
        for (auto field = storage.get<IPDFDictionary>(*annotation, "Parent");
             field && visited.insert(field.get()).second; field = storage.get<IPDFDictionary>(*field, "Parent")) {
            field->remove("A");
            field->remove("AA");
        }
    }
}

// The form has copies of its own of the widgets that have left their pages.
void cleanFormFields(const CPDFDocumentStorage& storage, ePDFVersion version, const shared_ptr<IPDFArray>& top,
                     const std::set<const IPDFDictionary*>& annotations) {
    std::set<const IPDFArray*> visited;
    for (std::vector waiting{top}; !waiting.empty();) {
        const shared_ptr<IPDFArray> fields = std::move(waiting.back());
        waiting.pop_back();
        if (!fields || !visited.insert(fields.get()).second)
            continue;
        // The walk goes backwards so that a removal moves only entries already handled. With three
        // kids of which the middle one has left its page, entry 2 is kept, 1 is removed, and 0 is
        // still the first.
        for (uint32_t i = fields->getLength(); i-- > 0;) {
            const shared_ptr<IPDFObject> entry = storage.resolve(fields->get(i));
            const shared_ptr<IPDFDictionary> field = asDictionary(entry);
            if (entry && !field)
                throwIncompatible(version, "Form field that is not a dictionary found when cleaning AcroForms");
            // A field with a Subtype is a widget as well, and stays only if a page lists it. One
            // without is a plain node and stays even if all its kids are removed. The set holds
            // addresses, so a widget must resolve to the same object here as it did from its page.
            if (!field || (field->get("Subtype") && !annotations.contains(field.get())))
                fields->remove(i);
            else
                waiting.push_back(storage.get<IPDFArray>(*field, "Kids"));
        }
    }
}

// Removes the links to data in other files, and embedded files unless they are kept.
void cleanObjectTree(const CPDFDocumentStorage& storage, const shared_ptr<IPDFObject>& top, bool keepsFiles) {
    // Values go on the list as they stand, without being resolved, so the walk stays within one
    // object, and the caller must start it for every stored object.
    for (std::vector waiting{top}; !waiting.empty();) {
        const shared_ptr<IPDFObject> next = std::move(waiting.back());
        waiting.pop_back();
        if (const auto array = dynamicCast<IPDFArray>(next)) {
            for (uint32_t i = 0; i < array->getLength(); ++i)
                waiting.push_back(array->get(i));
        }
        const shared_ptr<IPDFDictionary> dictionary = asDictionary(next);
        if (!dictionary)
            continue;
        // In a stream these entries point to data outside the file. They go before the test for
        // file specifications, which would otherwise take the stream's F for a sign of one.
        if (dictionary->getType() == ePDFStream) {
            for (const char* key : {"F", "FFilter", "FDecodeParms"})
                dictionary->remove(key);
        }
        // Only file specifications have this entry, and not all of them tell their type.
        const auto type = storage.get<IPDFName>(*dictionary, "Type");
        const PDFResolver resolve = [&](const shared_ptr<IPDFObject>& object) { return storage.resolve(object); };
        const bool isFile = dictionary->get("F") || dictionary->get("UF") || (type && type->getValue() == "Filespec");
        if (isFile && !keepsFiles) {
            // The name is read before the entry goes, and a specification that embeds nothing is
            // not reported.
            if (dictionary->get("EF"))
                reportLoss(lossAttachedFile, readFileName(*dictionary, resolve));
            dictionary->remove("EF");
        } else if (isFile) // It may belong to a page or an annotation, and not be listed among the document's files.
            attempt([&] { completeFileSpecification(storage.getFactory(), *dictionary, resolve); });
        for (uint32_t i = 0; i < dictionary->getLength(); ++i) {
            if (dictionary->getKeyAt(i))
                waiting.push_back(dictionary->getValueAt(i));
        }
    }
}

} // namespace

void throwIncompatible(ePDFVersion version, const CEDLString& what) {
    throwError(pdfAPart(version) ? errPDFA : errPDFX, what);
}

std::unique_ptr<IStandardRules> IStandardRules::create(const shared_ptr<IDrunVexa>& root,
                                                       const shared_ptr<IAbort>& abort, CPDFOutputOptions& options) {
    options.embedFonts = options.embedBase14Fonts = true;
    options.alwaysEmbed.clear();
    options.neverEmbed.clear();
    if (options.version == ePDFX1a && options.targetColorSpace->getColorSpaceType() != eColorSpaceDeviceGray)
        options.targetColorSpace = IDOMColorSpaceDeviceCMYK::create(root.get());
    // This must come before the rules are built, as the colour transform takes its intent from
    // targetColorSpace. With no intents listed, the space stays as the caller gave it.
    if (isLaterStandard(options.version) && !options.outputIntents.empty())
        options.targetColorSpace = IDOMColorSpaceICCBased::create(root.get(), findProfileForStandard(options));
    return (pdfAPart(options.version) ? createPDFARules : createPDFXRules)(root, abort, options);
}

CStandardRules::CStandardRules(const shared_ptr<IDrunVexa>& root, const shared_ptr<IAbort>& abort,
                               const CPDFOutputOptions& options)
    : m_root(root), m_abort(abort), m_options(options), m_version(options.version),
      m_files(std::make_unique<CStandardFiles>(root, abort)) {
    // PDF/X-1a gets none of these transforms. The steps below test for an empty list and for null
    // pointers on that account.
    if (m_version != ePDFX1a)
        createStandardsTransforms();
}

CStandardRules::~CStandardRules() = default;

// ----- transforms

void CStandardRules::createStandardsTransforms() {
    const auto wrap = [this](const std::shared_ptr<ICustomTransform::IImplementation>& implementation) {
        return ICustomTransform::create(m_root, implementation, m_abort);
    };
    // The order of m_transforms is the order in which applyTransforms runs them. Outside PDF/A the
    // alternate image rules get a null chooser.
    if (pdfAPart(m_version)) {
        m_alternateChooser = IOptionalContentFixerTransform::create(m_root, m_abort);
        m_alternateChooser->setResolveAlternateImages(true);
        m_transforms.push_back(wrap(createMarkedContentXmpRules(m_root, m_options, m_stores)));
    }
    m_transforms.push_back(wrap(createAlternateImageRules(m_root, m_options, m_alternateChooser)));
    if (!isLaterStandard(m_version))
        return;
    // The scanner and the colour transform share one ink object: what scanPage gathers is what the
    // colours use later. The scanner therefore stays out of m_transforms and runs on its own,
    // ahead of them.
    const auto inks = std::make_shared<CPdfStandardScannerTransformImplementation>(m_root.get(), m_options);
    const auto colors = std::make_shared<CPdfStandardColourTransformImplementation>(m_root.get(), m_options, inks);
    m_inkScanner = wrap(inks);
    m_graySubstitute = colors->getGraySubstitute();
    m_transforms.push_back(wrap(colors));
    // This follows the colours, so it sees the ink spaces that they have rebuilt.
    m_transforms.push_back(wrap(createColourantNameRules(m_root.get(), m_options)));
    if (m_version == ePDFX4)
        m_transforms.push_back(wrap(createType3GlyphNameRules(m_root.get())));
}

void CStandardRules::extendChain(ITransformChain& chain) {
    // Prepending puts the processor before the transforms that are already in the chain.
    if (!m_options.blockNotdefGlyphs)
        chain.prepend(CNotdefProcessor::create(m_root, m_abort));
}

void CStandardRules::prepareForDocument(IDocument& document) {
    if (m_alternateChooser)
        m_alternateChooser->setOptionalContent(document.getOptionalContent());
    if (!m_transforms.empty())
        m_stores.document = document.getObjectStore();
}

void CStandardRules::scanPage(const shared_ptr<IPage>& page) {
    if (m_inkScanner)
        m_inkScanner->transformPage(page);
}

void CStandardRules::applyTransforms(const shared_ptr<IPage>& page) {
    if (!m_transforms.empty()) {
        // Assigning the list drops the stores of the previous page. The page comes first, and its
        // annotations follow in their order.
        m_stores.page = {page->getObjectStore()};
        for (const shared_ptr<IAnnotation>& annotation : page->getAnnotations())
            m_stores.page.push_back(annotation->getObjectStore());
    }
    for (const shared_ptr<ITransform>& transform : m_transforms)
        transform->transformPage(page);
}

// ----- objects

void CStandardRules::applyCommonDocumentRules(CDocumentLevelMetadata& metadata, IPDFDictionary& catalog) {
    if (!m_options.retainEmbeddedFiles) {
        m_files->stripEmbeddedFiles(metadata);
        catalog.remove("Collection"); // A portfolio would hide the pages behind an empty list of files.
    } else if (pdfAPart(m_version) == 3) {
        m_files->collectAssociatedFiles(metadata);
    }
    if (const shared_ptr<IPDFDictionary> names = asDictionary(resolveIn(*metadata.objectStore, catalog.get("Names")))) {
        // Only scripts show the named appearances and templates, whose content no rule has looked at.
        for (const char* key : {"JavaScript", "AP", "Templates"})
            names->remove(key);
        if (!m_options.retainEmbeddedFiles)
            names->remove("EmbeddedFiles");
        if (pdfAPart(m_version) > 1)
            names->remove("AlternatePresentations");
    }

    // Layers are held both as an object and as a catalog entry. Where they aren't allowed, both
    // are dropped together so that the two agree.
    if (metadata.optionalContent && isLaterStandard(m_version)) {
        checkOptionalContentConfigurations(*metadata.optionalContent, m_options);
    } else {
        metadata.optionalContent.reset();
        catalog.remove("OCProperties");
    }
    catalog.remove("AA");
    catalog.remove("Perms"); // its signatures are of another file
    if (metadata.form)
        applyFormRules(*metadata.form);
    // The old intents go from both places even if no new one is written. writeOutputIntents may
    // return null, and then the catalog has no such entry.
    metadata.outputIntents.clear();
    catalog.remove("OutputIntents");
    if (const shared_ptr<IPDFArray> intents = writeOutputIntents(m_root, m_options, *metadata.objectStore))
        catalog.put("OutputIntents", intents);
}

void CStandardRules::applyCommonPageRules(const shared_ptr<CPage>& page) {
    const shared_ptr<IPDFObjectStore> store = page->getObjectStore();
    // A thumbnail has colours that no rule has looked at.
    if (const shared_ptr<IPDFDictionary> entries = asDictionary(store->getRoot())) {
        for (const char* key : {"AA", "PresSteps", "Thumb"})
            entries->remove(key);
        // An application's private data is valid only with the date of the page's last change.
        if (!entries->get("LastModified"))
            entries->remove("PieceInfo");
    }
    // Nobody sees the appearance of a pop-up, so no rule has looked at it either.
    for (const shared_ptr<IAnnotation>& annotation : page->getAnnotations())
        if (annotation->getType() == IAnnotation::ePopup)
            annotation->clearAppearances();
    m_files->applyToPage(page);
}

void CStandardRules::applyFormRules(IForm& form) { removeFormFieldActions(form); }

void CStandardRules::endPages(CMetadataPacker& packer) {
    if (const shared_ptr<IPDFObjectStore> files = m_files->getAssociatedFiles())
        packer.setAssociatedFilesStore(files);
}

void CStandardRules::applyCommonStorageRules(CPDFDocumentStorage& storage) const {
    cleanObjectTree(storage, storage.getCatalog(), m_options.retainEmbeddedFiles);
    for (const auto& [reference, object] : storage.getObjects())
        cleanObjectTree(storage, object, m_options.retainEmbeddedFiles);
    removeActionsAboveWidgets(storage, listAnnotations(storage));
    if (const auto form = storage.get<IPDFDictionary>(*storage.getCatalog(), "AcroForm")) {
        std::set<const IPDFDictionary*> annotations;
        for (const shared_ptr<IPDFDictionary>& annotation : listAnnotations(storage))
            annotations.insert(annotation.get());
        cleanFormFields(storage, m_version, storage.get<IPDFArray>(*form, "Fields"), annotations);
        form->remove("CO"); // the order of calculations, which were actions
    }
    // A Version in the catalog can override the one in the file's header, so it goes and the
    // header speaks alone.
    storage.setCatalogEntry("Version", nullptr);
}

shared_ptr<IPDFObject> CStandardRules::findDestination(const CPDFDocumentStorage& storage,
                                                       const shared_ptr<IPDFObject>& action) {
    std::set<const IPDFObject*> visited;
    for (std::vector waiting{action}; !waiting.empty();) { // The next is the last.
        const shared_ptr<IPDFObject> next = storage.resolve(waiting.back());
        waiting.pop_back();
        if (!next || !visited.insert(next.get()).second)
            continue;
        const auto list = dynamicCast<IPDFArray>(next);
        // The waiting list is taken from its end, so an array is pushed backwards and its first
        // action comes up first. For Next = [A, B], where A leads on to C, the order is A, C, B,
        // as a reader would run them. The visited set ends chains that loop.
        for (uint32_t i = list ? list->getLength() : 0; i-- > 0;)
            waiting.push_back(list->get(i));
        const auto dictionary = dynamicCast<IPDFDictionary>(next);
        if (!dictionary)
            continue;
        const auto type = storage.get<IPDFName>(*dictionary, "S");
        const auto place = storage.get<IPDFArray>(*dictionary, "D");
        const shared_ptr<IPDFObject> page = place && place->getLength() ? place->get(0) : nullptr;
        const auto reference = dynamicCast<IPDFReference>(page);
        // A page given by reference is lost if the storage doesn't have it, and one given directly
        // if it is null. A page number or a named destination passes, as neither is looked up
        // here.
        const bool isLost = reference ? !storage.findPage(reference->getValue()) : page && page->getType() == ePDFNull;
        if (type && type->getValue() == "GoTo" && dictionary->get("D") && !isLost)
            return dictionary->get("D");
        // A GoTo whose page is lost doesn't end the search; what follows it may still lead
        // somewhere.
        waiting.push_back(dictionary->get("Next"));
    }
    return nullptr;
}

void CStandardRules::removeAction(const CPDFDocumentStorage& storage, IPDFDictionary& holder) {
    const shared_ptr<IPDFObject> action = holder.get("A");
    holder.remove("A");
    const auto subtype = storage.get<IPDFName>(holder, "Subtype"); // Bookmarks have none.
    // Only bookmarks and links can take a Dest in place of the action; a widget just loses its
    // action. A Dest that is already there wins, and then no search is made.
    const bool mayLead = !subtype || subtype->getValue() == "Link";
    const shared_ptr<IPDFObject> destination =
        mayLead && !holder.get("Dest") ? findDestination(storage, action) : nullptr;
    if (destination)
        holder.put("Dest", destination);
}

std::vector<shared_ptr<IPDFDictionary>> CStandardRules::listAnnotations(const CPDFDocumentStorage& storage) {
    std::vector<shared_ptr<IPDFDictionary>> annotations;
    for (const CPDFReference& page : storage.getPageList()) {
        const shared_ptr<IPDFArray> list = storage.getPageAnnots(page);
        // A missing list counts as empty, and entries that aren't dictionaries are skipped. An
        // annotation that two pages list comes up twice.
        for (uint32_t i = 0; list && i < list->getLength(); ++i) {
            if (const shared_ptr<IPDFDictionary> annotation = asDictionary(storage.resolve(list->get(i))))
                annotations.push_back(annotation);
        }
    }
    return annotations;
}

std::vector<shared_ptr<IPDFDictionary>> CStandardRules::listOutlineItems(CPDFDocumentStorage& storage) {
    std::vector<shared_ptr<IPDFDictionary>> items;
    int32_t level = 0;
    // Each step continues from the reference and not from the entries, so an item that isn't a
    // dictionary is left out without ending the walk.
    for (auto item = storage.nextOutlineItem(nullptr, level); item; item = storage.nextOutlineItem(item, level)) {
        if (const shared_ptr<IPDFDictionary> entries = asDictionary(storage.lookupReference(item)))
            items.push_back(entries);
    }
    return items;
}

} // namespace DrunVexa
