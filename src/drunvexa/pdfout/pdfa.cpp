// PDF/A and PDF/UA: files for archives, which depend on nothing outside them and do nothing by themselves.
#include "drunvexa/pdfout/pdfaannotations.h"
#include "drunvexa/pdfout/standardscommon.h"
#include "drunvexa/pdfout/tagclaims.h"

#include "drunvexa/annotationprinter.h"
#include "drunvexa/doclevelmetadata.h"
#include "drunvexa/pdfdoc/objectstoredict.h"
#include "drunvexa/pdfdocumentstorage.h"
#include "drunvexa/stringconversion.h"

#include "controller/losses.h"
#include "dom/nodes/domform.h"
#include "dom/geometry/domgeometry.h"
#include "dom/nodes/domgroup.h"
#include "dom/paint/dombrush.h"
#include "dom/documents/dommetadata.h"
#include "dom/nodes/dompage.h"
#include "dom/xmp/xmp.h"
#include "transforms/renderer/renderertransform.h"

#include <algorithm>

using namespace DIZ;

namespace DrunVexa {

namespace {

constexpr CLossKind lossActions{"Scripts and other actions that PDF/A forbids were left out", nullptr};

constexpr CLossKind lossTags{
    "Some or all content has no tags or unknown ones, so the file claims PDF/A-2u and not PDF/UA", nullptr};
// Reported once for each missing thing, which is passed along as the detail.
constexpr CLossKind lossAccessibility{"The file claims PDF/A-2a and not PDF/UA, since the document lacks something",
                                      nullptr};

// Both limits are allowed themselves. 14400 points are 200 inches.
constexpr float shortestSide = 3, longestSide = 14400; // points

// A missing name counts as no match, so callers can pass the result of a lookup without a test.
bool isNamed(const shared_ptr<IPDFName>& name, std::initializer_list<std::string_view> names) {
    return name && std::ranges::find(names, name->getValue()) != names.end();
}

// Each embedded file has to belong to something. That of an annotation is its own.
void associateFile(CPDFDocumentStorage& storage, IPDFDictionary& annotation) {
    // Leaves alone annotations without an embedded file and those that have an AF entry already.
    const auto file = storage.get<IPDFDictionary>(annotation, "FS");
    if (!file || !file->get("EF") || annotation.get("AF"))
        return;
    // The entry equals the resolved file only if the dictionary stands directly in the annotation.
    // It then becomes an object of its own, so that FS and AF share one file specification and
    // don't hold it twice.
    if (annotation.get("FS") == file)
        annotation.put("FS", storage.addObject(file));
    annotation.put("AF", IPDFArray::create({annotation.get("FS")}));
}

// The links of other formats have no colour, so that no frame shows. PDF/A-1 has such an entry only in RGB.
void removeEmptyColor(const CPDFDocumentStorage& storage, IPDFDictionary& annotation) {
    const auto color = storage.get<IPDFArray>(annotation, "C");
    if (!color || color->getLength())
        return;
    annotation.remove("C");
    const auto zero = IPDFInteger::create(0);
    // Without a colour, viewers would draw the default border in black, one unit wide. The zero
    // width keeps the frame unseen.
    annotation.put("Border", IPDFArray::create({zero, zero, zero}));
}

// The rules for PDF/A and for PDF/UA, whose files claim PDF/A too. The tags of a PDF/UA file can
// be judged only when its pages are done, so the file claims the standard at first, endPage
// gathers the pages, and settleClaims confirms the claim or lowers it.
class CPDFARules : public CStandardRules {
public:
    using CStandardRules::CStandardRules;

    // Has to run before the first page, as applyPageRules reads the form through m_document.
    void prepareForDocument(IDocument& document) override {
        CStandardRules::prepareForDocument(document);
        m_document = &document;
    }
    void writeDocumentInfo(IDOMMetadata& information) override;
    void writeIdentification(IXmp& xmp) override;
    void applyDocumentRules(CDocumentLevelMetadata& metadata) override;
    void applyFormRules(IForm& form) override;
    void applyPageRules(const shared_ptr<CPage>& page) override;
    void endPage(IPage& page) override;
    void applyStorageRules(CPDFDocumentStorage& storage) override;
    bool settleClaims(CPDFDocumentStorage& storage, IXmp& xmp) override;

private:
    void addBlendingSpace(IPage& page) const;
    void cleanXmpPackets(CPDFDocumentStorage& storage) const;
    void cleanStructureTypes(const CPDFDocumentStorage& storage) const;
    bool isPDFAActionAllowed(const CPDFDocumentStorage& storage, const shared_ptr<IPDFDictionary>& first) const;

    shared_ptr<IDocument> m_document; // the one whose pages are being written
    // One printer serves the annotations of all pages. It is made from the base class's m_root,
    // which is set by then.
    CAnnotationPrinter m_printer{m_root};
    CTagJudge m_tagJudge; // for PDF/UA
};

// ----- the document

void CPDFARules::writeDocumentInfo(IDOMMetadata& information) {
    information.removeValue(IDOMMetadata::ePDFInformation, "Trapped");
    // PDF/UA wants viewers to show the title of the document in place of the file name.
    if (m_version == ePDFUA)
        information.setValue(IDOMMetadata::eViewerPreferences, "DisplayDocTitle", PValue(true));
}

void CPDFARules::writeIdentification(IXmp& xmp) {
    const CEDLString part = std::to_string(pdfAPart(m_version));
    // The claim of PDF/UA is made in advance, together with level A. settleClaims takes it back if
    // the tags turn out not to suffice.
    if (m_version == ePDFUA) {
        xmp.setPdfAIdentification(part, "A");
        xmp.setPdfUaIdentification();
    } else {
        xmp.setPdfAIdentification(part, m_version == ePDFA2u ? "U" : "B");
    }
    xmp.removeMediaManagement();
}

void CPDFARules::applyDocumentRules(CDocumentLevelMetadata& metadata) {
    const bool isLater = isLaterStandard(m_version);
    const shared_ptr<IPDFDictionary> catalog = asDictionary(metadata.objectStore->getRoot());
    if (isLater && m_options.retainEmbeddedFiles && metadata.embeddedFiles)
        metadata.embeddedFiles->normalizeFileSpecifications();
    const shared_ptr<IPDFDictionary> names = asDictionary(resolveIn(*metadata.objectStore, catalog->get("Names")));
    // Looks at the catalog as the document brought it, before the common rules get it. This only
    // reports the loss and removes nothing.
    if (catalog->get("AA") || (names && names->get("JavaScript")))
        reportLoss(lossActions);
    applyCommonDocumentRules(metadata, *catalog);
    if (isLater) {
        // The later parts of PDF/A forbid both entries. NeedsRendering belongs to XFA forms, whose
        // packets applyFormRules empties.
        for (const char* key : {"Requirements", "NeedsRendering"})
            catalog->remove(key);
    }
}

void CPDFARules::applyFormRules(IForm& form) {
    CStandardRules::applyFormRules(form);
    if (isLaterStandard(m_version))
        form.setXFAPackets({});
}

// ----- pages

// Without an output intent, only a page's own group tells in which space its transparency blends.
void CPDFARules::addBlendingSpace(IPage& page) const {
    const shared_ptr<IDOMFixedPage> content = page.editContent();
    // A group that names its own space already answers the question and stays as it is.
    if (content->getPageGroup() && content->getPageGroup()->getColorSpace())
        return;
    const shared_ptr<IRendererTransform> probe = IRendererTransform::create(m_root, m_abort);
    bool isTransparent = probe->checkForTransparency(content);
    // Annotations are painted onto the page and blend with it, so their appearances count even if
    // the content is opaque. Once something transparent is found, the remaining appearances aren't
    // probed.
    for (const shared_ptr<IAnnotation>& annotation : page.getAnnotations()) {
        for (const shared_ptr<IAnnotationAppearance>& appearance : annotation->getAppearances())
            isTransparent = isTransparent || probe->checkForTransparency(appearance->getFormToRead());
    }
    // Opaque pages get no group. On the others this also replaces a group that names no space.
    if (isTransparent)
        content->setPageGroup(IDOMTransparencyGroup::create(m_root.get(), Matrix(), nullptr, 1, nullptr, eBlendNormal,
                                                            m_options.targetColorSpace, true, false));
}

void CPDFARules::applyPageRules(const shared_ptr<CPage>& page) {
    // The cast to float rounds away tiny errors of the division, so that a side of exactly 14400
    // points isn't refused.
    const auto width = float(page->getWidth() / pointsToPageUnits),
               height = float(page->getHeight() / pointsToPageUnits);
    if (std::min(width, height) < shortestSide)
        throwIncompatible(m_version, "Page size too small for PDF/A output");
    if (std::max(width, height) > longestSide)
        throwIncompatible(m_version, "Page size too large for PDF/A output");
    applyPDFAAnnotationRules({m_root.get(), m_options, m_printer, *m_document, m_document->getForm()}, *page);
    applyCommonPageRules(page);
    // Comes last, so that the probe sees the content and the annotations as the rules above have
    // left them.
    if (isLaterStandard(m_version) && m_options.outputIntentsCleared)
        addBlendingSpace(*page);
}

void CPDFARules::endPage(IPage& page) {
    // Only collects. The verdict on the pages is asked for in settleClaims.
    if (m_version == ePDFUA)
        m_tagJudge.addPage(page);
}

// ----- the stored objects

// One forbidden action among those that follow it forbids the first.
bool CPDFARules::isPDFAActionAllowed(const CPDFDocumentStorage& storage,
                                     const shared_ptr<IPDFDictionary>& first) const {
    // Actions can lead back to one another through Next, and without this set the loop would not
    // end. An action met again has passed its test already.
    std::set<const IPDFDictionary*> visited;
    for (std::vector waiting{first}; !waiting.empty();) {
        const shared_ptr<IPDFDictionary> action = std::move(waiting.back());
        waiting.pop_back();
        // An entry in a list of next actions that isn't a dictionary can't be judged, so it counts
        // as forbidden.
        if (!action)
            return false;
        if (!visited.insert(action.get()).second)
            continue;
        const auto type = storage.get<IPDFName>(*action, "S");
        // Among the named actions only these four pass, as other names are left to the viewer's
        // own commands.
        const bool turnsPages = isNamed(type, {"Named"}) && isNamed(storage.get<IPDFName>(*action, "N"),
                                                                    {"NextPage", "PrevPage", "FirstPage", "LastPage"});
        // Lists what is allowed, so an unknown type or an action without one is refused. A GoTo
        // that is followed by a JavaScript action fails when the script's turn comes. GoToE leads
        // into embedded files, which PDF/A-1 doesn't have.
        if (!turnsPages && !isNamed(type, {"GoTo", "GoToR", "Thread", "URI", "SubmitForm", "ImportForm"}) &&
            !(isLaterStandard(m_version) && isNamed(type, {"GoToE"})))
            return false;
        // Next holds either one action or a list of them, so both forms are tried.
        if (const auto next = storage.get<IPDFDictionary>(*action, "Next"))
            waiting.push_back(next);
        const auto list = storage.get<IPDFArray>(*action, "Next");
        for (uint32_t i = 0; list && i < list->getLength(); ++i)
            waiting.push_back(asDictionary(storage.resolve(list->get(i))));
    }
    return true;
}

// These packets belong to pages and structure elements. The document's own has been made for the standard.
void CPDFARules::cleanXmpPackets(CPDFDocumentStorage& storage) const {
    // Taken as the object and not as a reference, so that it can be compared with the stored
    // objects in the loop.
    const auto own = storage.get(*storage.getCatalog(), "Metadata");
    for (const auto& [reference, object] : storage.getObjects()) {
        const auto packet = dynamicCast<IPDFStream>(object);
        // The new packet takes the reference of the old one, so whatever points to it needs no
        // change.
        if (packet && packet != own && isNamed(storage.get<IPDFName>(*packet, "Type"), {"Metadata"}))
            storage.setObject(reference, writeCleanXmp(m_root, m_options, packet));
    }
}

// Types that aren't UTF-8 mostly are in the encoding of Western European Windows.
void CPDFARules::cleanStructureTypes(const CPDFDocumentStorage& storage) const {
    // Returns the object as given, possibly a reference, unless it leads to a name that isn't
    // UTF-8. The single byte E4, an "ä" in Windows-1252, becomes the two bytes C3 A4.
    const auto clean = [&](const shared_ptr<IPDFObject>& object) -> shared_ptr<IPDFObject> {
        const auto name = dynamicCast<IPDFName>(storage.resolve(object));
        if (!name || name->isUTF8())
            return object;
        const CEDLWString text = EncodedStringToU16String(name->getValue(), eEncodingWindows1252);
        return IPDFName::create(m_root.get(), U16StringToU8String(text));
    };
    for (const auto& [reference, object] : storage.getObjects()) {
        const shared_ptr<IPDFDictionary> element = asDictionary(object);
        // Other dictionaries, such as actions, have an S entry as well. Theirs are plain ASCII
        // names, which are valid UTF-8 and stay.
        if (element && element->get("S"))
            element->put("S", clean(element->get("S")));
    }
    const auto structure = storage.get<IPDFDictionary>(*storage.getCatalog(), "StructTreeRoot");
    const auto roles = structure ? storage.get<IPDFDictionary>(*structure, "RoleMap") : nullptr;
    if (!roles)
        return;
    // Built anew because the keys can change too. They go through the same conversion as the types
    // of the elements, so that an element still finds its role.
    const shared_ptr<IPDFDictionary> readable = IPDFDictionary::create(m_root.get());
    for (uint32_t i = 0; i < roles->getLength(); ++i) {
        const shared_ptr<IPDFName> type = roles->getKeyAt(i);
        const auto role = dynamicCast<IPDFName>(storage.resolve(roles->getValueAt(i)));
        // Office programs list standard types as their own roles, which validators take for a circle.
        if (type && role && role->getValue() != type->getValue())
            readable->put(dynamicCast<IPDFName>(clean(type)), clean(role));
    }
    structure->put("RoleMap", readable);
}

// Works on the objects as they will be stored, after the rules for the document and its pages. The
// reports of lost actions stand beside the removals, since an entry that is gone can't be reported
// later.
void CPDFARules::applyStorageRules(CPDFDocumentStorage& storage) {
    cleanXmpPackets(storage);
    if (isLaterStandard(m_version))
        cleanStructureTypes(storage);
    // Some files have a form without fields.
    if (const auto form = storage.get<IPDFDictionary>(*storage.getCatalog(), "AcroForm")) {
        // The entry asks viewers to draw the fields anew, while an archived file has to show the
        // appearances it holds.
        form->remove("NeedAppearances");
        // Fields need fonts only. Some applications list what their pages are drawn with, too.
        if (const auto resources = storage.get<IPDFDictionary>(*form, "DR"))
            for (const char* key : {"ExtGState", "ColorSpace", "Pattern", "Shading", "Properties"})
                resources->remove(key);
    }
    // False if there is no action or the entry isn't a dictionary. An OpenAction that is a plain
    // destination array therefore stays.
    const auto isForbidden = [&](const IPDFDictionary& holder, const char* key) {
        const auto action = storage.get<IPDFDictionary>(holder, key);
        return action && !isPDFAActionAllowed(storage, action);
    };
    for (const shared_ptr<IPDFDictionary>& annotation : listAnnotations(storage)) {
        const bool isField = isNamed(storage.get<IPDFName>(*annotation, "Subtype"), {"Widget"});
        // Has to look before the entries are removed below. For fields any action counts, even one
        // of an allowed type.
        if (annotation->get("AA") || (isField && annotation->get("A")))
            reportLoss(lossActions);
        annotation->remove("AA");
        if (m_version == ePDFA1b)
            removeEmptyColor(storage, *annotation);
        // Done before the test for forbidden actions, so that a field's action, reported above,
        // isn't reported again.
        if (isField)
            annotation->remove("A");
        // Only PDF/A-3 lets files of any kind be embedded, and it wants them associated with a
        // part of the document.
        if (pdfAPart(m_version) == 3 && m_options.retainEmbeddedFiles)
            associateFile(storage, *annotation);
        if (isForbidden(*annotation, "A")) {
            removeAction(storage, *annotation);
            reportLoss(lossActions);
        }
    }
    for (const shared_ptr<IPDFDictionary>& item : listOutlineItems(storage))
        if (isForbidden(*item, "A")) {
            removeAction(storage, *item);
            reportLoss(lossActions);
        }
    if (isForbidden(*storage.getCatalog(), "OpenAction")) {
        reportLoss(lossActions);
        // Stays null if the action leads to no place in the document. Otherwise a new GoTo takes
        // over the place alone, without the actions that followed the old one.
        shared_ptr<IPDFDictionary> jump;
        if (const auto place = findDestination(storage, storage.getCatalog()->get("OpenAction"))) {
            jump = IPDFDictionary::create(m_root.get());
            jump->put("S", IPDFName::create(m_root.get(), "GoTo"));
            jump->put("D", place); // A named place can't stand in the catalog without an action.
        }
        storage.setCatalogEntry("OpenAction", jump);
    }
    applyCommonStorageRules(storage);
}

// Returns true only if it has changed the claims in the XMP, so that the caller knows that an
// earlier copy no longer holds.
bool CPDFARules::settleClaims(CPDFDocumentStorage& storage, IXmp& xmp) {
    if (m_version != ePDFUA)
        return false;
    // Needs the pages that endPage has gathered, so it has to run after the last of them.
    const CTagJudge::CVerdict verdict = m_tagJudge.judge(storage, listAnnotations(storage));
    if (verdict.isTagged && verdict.missing.empty()) {
        // The metadata, such as the notices of fonts, has texts without a language of their own.
        const auto language = storage.get<IPDFString>(*storage.getCatalog(), "Lang");
        // A language that the document states itself goes before the one that the judge found.
        if (!language || language->getValue().empty())
            storage.setCatalogEntry("Lang", verdict.language);
        // The tab key follows the structure.
        for (const CPDFReference& page : storage.getPageList())
            storage.editPage(page).put("Tabs", IPDFName::create(m_root.get(), "S"));
        return false;
    }
    if (!verdict.isTagged)
        reportLoss(lossTags);
    // A document without full tags can lack other things too, so both kinds of loss can be
    // reported for one file.
    for (const char* what : verdict.missing)
        reportLoss(lossAccessibility, what);
    xmp.removePdfUaIdentification();
    // Tagged content still earns level A even if something else is missing, and untagged content
    // falls to level U. The part stays the same, so the claim becomes PDF/A-2a or PDF/A-2u.
    xmp.setPdfAIdentification(std::to_string(pdfAPart(m_version)), verdict.isTagged ? "A" : "U");
    return true;
}

} // namespace

// The rules come without a document. prepareForDocument has to be called before they are given a
// page.
std::unique_ptr<IStandardRules> createPDFARules(const shared_ptr<IDrunVexa>& root, const shared_ptr<IAbort>& abort,
                                                const CPDFOutputOptions& options) {
    return std::make_unique<CPDFARules>(root, abort, options);
}

} // namespace DrunVexa
