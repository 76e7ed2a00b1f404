// PDF/X: files for printers, whose pages tell where they are cut and show nothing that isn't printed.
#include "drunvexa/pdfout/standardscommon.h"

#include "drunvexa/attachedfiles.h"
#include "drunvexa/doclevelmetadata.h"
#include "drunvexa/pdfdoc/objectstoredict.h"
#include "drunvexa/pdfdocumentstorage.h"

#include "controller/losses.h"
#include "dom/documents/dommetadata.h"
#include "dom/nodes/dompage.h"
#include "dom/xmp/xmp.h"

#include <algorithm>

using namespace DIZ;

namespace DrunVexa {

namespace {

// Told only for annotations that would have been printed; links and popups go without a word.
constexpr CLossKind lossPrintedAnnotation{
    "annotation lies on the printed page, which PDF/X forbids, and was left out",
    "annotations lie on the printed page, which PDF/X forbids, and were left out"};

// Absent when the box is, or when the two neither overlap nor touch. A limit that is absent limits nothing.
Rect cutTo(const Rect& box, const Rect& limit) {
    if (isAbsent(box) || isAbsent(limit))
        return box;
    const double left = std::max(box.x, limit.x), top = std::max(box.y, limit.y);
    // A box {0, 0, 100, 100} with the limit {50, 20, 100, 40} gives {50, 20, 50, 40}. If the box
    // ends at 10 and the limit begins at 20, the width is -10, and the result becomes absentBox.
    const Rect shared{left, top, std::min(box.x + box.width, limit.x + limit.width) - left,
                      std::min(box.y + box.height, limit.y + limit.height) - top};
    return isAbsent(shared) ? absentBox : shared;
}

// Each box lies within the one before: media, crop, bleed, trim. The trim box takes the place of the art box.
void nestBoxes(IDOMFixedPage& content) {
    const Rect media{0, 0, content.getWidth(), content.getHeight()};
    const Rect crop = cutTo(content.getCropBox(), media);
    // The fallback serves only as the limit for the next box. A crop or bleed box that is absent
    // is also written back as absent.
    const Rect shown = isAbsent(crop) ? media : crop;
    const Rect bleed = cutTo(content.getBleedBox(), shown);
    const Rect printed = isAbsent(bleed) ? shown : bleed;
    const Rect trim = cutTo(isAbsent(content.getTrimBox()) ? content.getContentBox() : content.getTrimBox(), printed);
    content.setCropBox(crop);
    content.setBleedBox(bleed);
    // The page always leaves with a trim box, on which mayStay relies. On a page of 600 by 800
    // without crop and bleed boxes, a trim box {10, 10, 700, 700} becomes {10, 10, 590, 700}.
    content.setTrimBox(isAbsent(trim) ? printed : trim);
    // PDF/X allows a trim box or an art box, but not both.
    content.setContentBox(absentBox);
}

// Needs the boxes as nestBoxes leaves them. The kinds listed first are refused wherever they lie;
// the others may stay if they keep clear of the printed area.
bool mayStay(IAnnotation& annotation, const IDOMFixedPage& content) {
    // An annotation whose own rectangle is absent counts as outside, since cutTo returns it
    // unchanged.
    const auto liesOutside = [&annotation](const Rect& box) { return isAbsent(cutTo(annotation.getRect(), box)); };
    switch (annotation.getType()) {
    case IAnnotation::e3D:
    case IAnnotation::eCaret:
    case IAnnotation::ePolygon:
    case IAnnotation::ePolyLine:
    case IAnnotation::eProjection:
    case IAnnotation::eRedact:
    case IAnnotation::eRichMedia:
    case IAnnotation::eScreen:
    case IAnnotation::eTrapNet:
    case IAnnotation::eWatermark:
    case IAnnotation::eOther:
        return false;
    case IAnnotation::ePrinterMark:
        // Printer's marks may reach into the bleed, so only the trim box is closed to them.
        return liesOutside(content.getTrimBox());
    default:
        return liesOutside(isAbsent(content.getBleedBox()) ? content.getTrimBox() : content.getBleedBox());
    }
}

// Each method works on another stage of the output: the information, the XMP, the document's
// metadata, a page, and the stored objects.
class CPDFXRules : public CStandardRules {
public:
    using CStandardRules::CStandardRules;

    void writeDocumentInfo(IDOMMetadata& information) override {
        constexpr auto category = IDOMMetadata::ePDFInformation;
        const auto getText = [&information](const char* key) {
            PValue value;
            information.getValue(category, key, value);
            return getInformationText(key, value);
        };
        // Any version other than PDF/X-4 is written as PDF/X-1a.
        information.setValue(category, "GTS_PDFXVersion", PValue(m_version == ePDFX4 ? u"PDF/X-4" : u"PDF/X-1a:2003"));
        if (getText("Title").empty())
            information.setValue(category, "Title", PValue(u"Untitled"));
        // PDF/X wants a clear yes or no, so a missing entry or "Unknown" becomes "False".
        if (getText("Trapped") != u"True")
            information.setValue(category, "Trapped", PValue(u"False"));
        // These name the page box by which a viewer shows or prints. Without them the crop box
        // holds, which is the standard's default.
        for (const char* key : {"ViewArea", "ViewClip", "PrintArea", "PrintClip"})
            information.removeValue(IDOMMetadata::eViewerPreferences, key);
    }

    void writeIdentification(IXmp& xmp) override {
        // For the other version the entry in the document information is the only mark that this
        // class writes.
        if (m_version != ePDFX4)
            return;
        xmp.setPdfXVersion("PDF/X-4");
        xmp.ensureMediaManagementIds();
    }

    void applyDocumentRules(CDocumentLevelMetadata& metadata) override {
        const shared_ptr<IPDFDictionary> catalog = asDictionary(metadata.objectStore->getRoot());
        applyCommonDocumentRules(metadata, *catalog);
        catalog->remove("OpenAction");
        catalog->remove("ViewerPreferences"); // the packer writes those that are left in the information
    }

    void applyPageRules(const shared_ptr<CPage>& page) override {
        const shared_ptr<IDOMFixedPage> content = page->editContent();
        // This must come first, because mayStay compares the annotations with the finished boxes.
        nestBoxes(*content);
        for (const shared_ptr<IAnnotation>& annotation : page->getAnnotations()) {
            if (mayStay(*annotation, *content))
                continue;
            page->removeAnnotation(annotation);
            reportFileOf(*annotation);
            const IAnnotation::eAnnotationType type = annotation->getType();
            // The flags are still readable, as removing the annotation from the page leaves the
            // object itself alive.
            if (annotationPrints(annotation->getFlags()) && type != IAnnotation::eLink && type != IAnnotation::ePopup)
                reportLoss(lossPrintedAnnotation);
        }
        applyCommonPageRules(page);
    }

    // Works on the stored dictionaries, where actions can be removed whatever kind of annotation
    // carries them.
    void applyStorageRules(CPDFDocumentStorage& storage) override {
        bool hasFields = false;
        for (const shared_ptr<IPDFDictionary>& annotation : listAnnotations(storage)) {
            annotation->remove("AA");
            removeAction(storage, *annotation);
            const auto subtype = storage.get<IPDFName>(*annotation, "Subtype");
            // The loop goes on after the first widget, since the actions of all annotations have
            // to go.
            hasFields = hasFields || (subtype && subtype->getValue() == "Widget");
        }
        if (const auto form = storage.get<IPDFDictionary>(*storage.getCatalog(), "AcroForm")) {
            for (const char* key : {"NeedAppearances", "XFA"}) // What is printed must not depend on the reader.
                form->remove(key);
            // Without any widget left the form has nothing to show, so its entry in the catalog
            // goes too.
            if (!hasFields)
                storage.setCatalogEntry("AcroForm", nullptr);
        }
        // Bookmarks can carry actions as well; the items themselves stay.
        for (const shared_ptr<IPDFDictionary>& item : listOutlineItems(storage))
            removeAction(storage, *item);
        applyCommonStorageRules(storage);
    }
};

} // namespace

std::unique_ptr<IStandardRules> createPDFXRules(const shared_ptr<IDrunVexa>& root, const shared_ptr<IAbort>& abort,
                                                const CPDFOutputOptions& options) {
    return std::make_unique<CPDFXRules>(root, abort, options);
}

} // namespace DrunVexa
