/*
 * Carries annotations into XPS in two ways: drawn into the content of a page, and written with the
 * form's fields into an XML part of their own. For that part, a packer first turns the metadata of
 * all pages into PDF objects, and a writer then goes through the form, the pages and finally the
 * annotations that no page holds. Positions pass from PDF points through the page model to the
 * page of XPS, so their entries are converted and the raw ones skipped. The list of pages must
 * keep its order, since an index in it also finds the page in the packed storage.
 */
#include "drunvexa/xpsout/annotations.h"

#include "drunvexa/annotation.h"
#include "drunvexa/annotationprinter.h"
#include "drunvexa/attachedfiles.h"
#include "drunvexa/doclevelmetadata.h"
#include "drunvexa/document.h"
#include "drunvexa/output.h"
#include "drunvexa/pdfdoc/annotations/annotationvalues.h"
#include "drunvexa/pdfdoc/packing/metadatapacker.h"
#include "drunvexa/xpsout/geometry.h"
#include "drunvexa/xpsout/resources.h"
#include "drunvexa/xpsout/serializemetadata.h"

#include "common/xpspackage/xpsnames.h"
#include "controller/edlerror.h"
#include "dom/annotations/domannotation.h"
#include "dom/nodes/domform.h"
#include "dom/nodes/domgroup.h"
#include "dom/documents/dommetadata.h"
#include "dom/nodes/dompage.h"

using namespace DIZ;

namespace DrunVexa {

namespace {

using SkipRow = CMetadataSerializer::CSkipRow;

// The number is the depth at which a key is left out: 1 is the level below the form's own entries,
// where the default resources keep theirs.
constexpr SkipRow formSkipRows[] = {
    {"Parent", SkipRow::everyLevel},
    {"StructParent"},
    {"Type"},
    // Of the default resources only the fonts are kept.
    {"Encoding", 1},
    {"ExtGState", 1},
    {"ColorSpace", 1},
    {"Pattern", 1},
    {"Shading", 1},
    {"XObject", 1},
    {"ProcSet", 1},
    {"Properties", 1},
};
// The layers of the document don't come along, and the name is written by itself.
constexpr SkipRow annotationSkipRows[] = {
    {"AP"}, {"Parent", SkipRow::everyLevel, true}, {"Rect"}, {"StructParent"}, {"Type"}, {"OC"}, {"NM"},
};

constexpr CLossKind lossLink{"link leads nowhere in the file", "links lead nowhere in the file"};

// Gives a new tag at each call. The digits 0123456789ABCDEF0123456789ABCDEF would become
// uuid_01234567_89AB_CDEF_0123_45670x89ABCDEF.
CEDLString makeTag() {
    const CEDLString digits = makeGuidText(false);
    return "uuid_" + digits.substr(0, 8) + "_" + digits.substr(8, 4) + "_" + digits.substr(12, 4) + "_" +
           digits.substr(16, 4) + "_" + digits.substr(20, 4) + "0x" + digits.substr(24);
}

// The page without its content, which may not be loaded.
CPagePlacement getPlacement(IEDLClassFactory* factory, CPage& page) {
    // An empty page of the same size stands in for content that isn't loaded, so that placing
    // annotations doesn't force loading it.
    return {
        *(page.hasContent() ? page.getContent() : IDOMFixedPage::create(factory, page.getWidth(), page.getHeight())),
        page.getRotate()};
}

// Two samples, the origin and one length, make up the matrix. The minus sign is there because y
// grows upwards in PDF and downwards in the model. With 4/3 units to a point and the origin at (0,
// 1056), the point (72, 72) lands at (96, 960).
Matrix getMatrixToModel(const CPDFPageSpace& space) {
    const Point origin = space.fromPdfPoint({0, 0});
    const double unit = space.fromPdfLength(1);
    return {unit, 0, 0, -unit, origin.x, origin.y};
}

// Leads from the model of a page, which has been cropped, to the points of the page of XPS that it has become.
Matrix getMatrixFromModel(const CPagePlacement& placement) {
    // After the placement come 0.75 points to a unit and the flip of y. On a page 1056 units high,
    // y = 96 becomes 792 - 72 = 720 points.
    return concat(placement.getMatrix(), Matrix{0.75, 0, 0, -0.75, 0, 0.75 * placement.height});
}

// Leads to that model from the one that the page had before it was cropped.
Matrix getMatrixOfCropping(const CPageBoxes& source) {
    // Clipped to the media box first, because a crop box may reach beyond it: one that starts at x
    // = -10 shifts nothing. One that starts at (30, 20) moves the point (100, 100) to (70, 80). If
    // nothing is left of the box, the page counts as uncropped.
    Rect crop = source.cropBox;
    intersectRect(crop, {0, 0, source.mediaBox.width * pointsToPageUnits, source.mediaBox.height * pointsToPageUnits});
    return crop.isEmpty() ? Matrix() : Matrix{1, 0, 0, 1, -crop.x, -crop.y};
}

// Where an annotation lies on its page of XPS.
struct CAnnotationPlace {
    // `box` starts as a copy of `rect`, so `rect` must stay declared before it.
    CAnnotationPlace(IAnnotation& annotation, const CPagePlacement& page) : rect(annotation.getRect()), box(rect) {
        // For an annotation that stays upright the turn is replaced by a shift: if its corner goes
        // from (100, 50) to (550, 100), all of it moves by (450, 50) and keeps its width and
        // height.
        Matrix turn = page.rotationMatrix;
        // Only its corner follows the page then.
        if (const Point corner = turn.map({rect.x, rect.y}); annotationStaysUpright(annotation))
            turn = {1, 0, 0, 1, corner.x - rect.x, corner.y - rect.y};
        else
            quarterTurns = page.quarterTurns;
        toBox = concat(concat(Matrix{1, 0, 0, 1, page.originOffset.x, page.originOffset.y}, turn), page.scaleMatrix);
        // Comes before the last step, because `box` has to keep its position on the page, while
        // `toBox` then moves that corner to the origin.
        transformRectBounds(toBox, box);
        toBox = concat(toBox, Matrix{1, 0, 0, 1, -box.x, -box.y});
    }

    Rect rect;    // in the page model
    Rect box;     // on the page of XPS
    Matrix toBox; // from the page model to where the box's corner is the origin
    // Stays 0 for an annotation that stays upright, so neither its text nor its side differences
    // are turned.
    int quarterTurns = 0;
};

std::vector<CMetadataSerializer::CPageMatrices> getPageMatrices(const CPDFDocumentStorage& storage,
                                                                const std::vector<CAnnotatedPage>& pages) {
    std::vector<CMetadataSerializer::CPageMatrices> matrices;
    for (const CAnnotatedPage& page : pages) {
        // The number of matrices made so far is the index of the page. `at` throws if the storage
        // has fewer pages than the list.
        const CPDFPageSpace space = storage.findPage(storage.getPageList().at(matrices.size()))->getSpace();
        // The first matrix starts from the points of the source page, the second from those of the
        // packed page. Both end in the points of the page of XPS.
        matrices.push_back({page.fromSource, concat(getMatrixToModel(space), getMatrixFromModel(page.placement))});
    }
    return matrices;
}

class CAnnotationsPartWriter {
public:
    // The packer must have finished its document, since its storage is read here. `m_storage` must
    // stay declared before `m_fields`, which is built from it.
    CAnnotationsPartWriter(CXMLWriter& xml, const CXPSDOMNodeSerializer::CContext& context, CMetadataPacker& packer,
                           const std::vector<CAnnotatedPage>& pages)
        : m_xml(xml), m_context(context), m_packer(packer), m_storage(packer.getStorage()),
          m_fields(xml, m_storage, getPageMatrices(*m_storage, pages), context.resources) {}

    void writeForm() {
        const auto form = m_storage->get<IPDFDictionary>(*m_storage->getCatalog(), "AcroForm");
        if (!form)
            return;
        m_xml.startElement("tvav1:DocumentForms");
        m_fields.serializeDictionary(form, formSkipRows);
        m_xml.endElement();
    }

    // `index` counts from 0 and must be the position at which the page was added to the packer.
    void writePage(const CAnnotatedPage& page, uint32_t index) {
        const CPDFPageSpace space = m_storage->findPage(m_storage->getPageList().at(index))->getSpace();
        for (const shared_ptr<IAnnotation>& annotation : page.metadata->annotations) {
            throwIfAborted(m_context.monitor);
            const CPDFReference reference = m_packer.mapAnnotation(index, *annotation);
            const auto dictionary = dynamicCast<IPDFDictionary>(m_storage->lookupReference(reference));
            // An annotation that comes up again under the same reference is written once. The
            // reference is noted only if it leads to a dictionary.
            if (!dictionary || !m_written.insert(reference).second)
                continue;
            const CAnnotationPlace place(*annotation, page.placement);
            startAnnotation(reference, *dictionary, index + 1, place.box);
            // Returns the keys that it has taken care of. Skipping them keeps the unconverted
            // values from being written a second time. This and the changes to the dictionary
            // below must come before `serializeDictionary`.
            std::vector<SkipRow> skipRows = writeGeometry(*dictionary, space, place);
            skipRows.insert(skipRows.end(), std::begin(annotationSkipRows), std::end(annotationSkipRows));
            // The appearances have what these say.
            if (!annotation->getAppearances().empty())
                skipRows.insert(skipRows.end(), {{"Rotate"}, {"MK"}});
            else if (place.quarterTurns)
                turnText(*annotation, *dictionary, place.quarterTurns);
            // The measure refers to places on the source page, so it is moved with the same matrix
            // as the page.
            if (const auto measure = m_storage->get<IPDFDictionary>(*dictionary, "Measure"))
                dictionary->put("Measure", moveMeasure(*measure, page.fromSource, [this](const auto& value) {
                                    return m_storage->resolve(value);
                                }));
            m_fields.serializeDictionary(dictionary, skipRows);
            // Closes the Fields element that `startAnnotation` has left open. The appearances are
            // its sibling inside the annotation.
            m_xml.endElement();
            writeAppearances(*annotation, place);
            m_xml.endElement();
        }
    }

    // Those that fields or other annotations name, but no page has. The list grows meanwhile.
    void writeUnplaced() {
        // Must run after all pages, or an annotation that lies on a later page would be written
        // here without its place. Writing one may add names to the list, hence the index instead
        // of an iterator and the copy of the reference. Since none is written twice, the loop
        // ends.
        for (size_t i = 0; i < m_fields.getNamedAnnotations().size(); ++i) {
            const CPDFReference reference = m_fields.getNamedAnnotations()[i];
            if (!m_written.insert(reference).second)
                continue;
            const auto dictionary = dynamicCast<IPDFDictionary>(m_storage->lookupReference(reference));
            // Page number 0 and a box of one unit stand for having no place. Without a page there
            // is nothing to convert by, so the points in its entries go out as they are.
            startAnnotation(reference, *dictionary, 0, {0, 0, 1, 1});
            m_fields.serializeDictionary(dictionary, annotationSkipRows);
            m_xml.endElement();
            m_xml.endElement();
        }
    }

private:
    // Leaves its Fields element open.
    void startAnnotation(const CPDFReference& reference, const IPDFDictionary& dictionary, uint32_t pageNumber,
                         const Rect& box) {
        const auto subtype = m_storage->get<IPDFName>(dictionary, "Subtype");
        // The name under which fields and other annotations refer to this one. It goes into both
        // the attribute and the NM entry, and the two must agree.
        const CEDLString name = m_fields.getAnnotationName(reference);
        m_xml.startElement("tvav1:Annotation");
        const CEDLString typeOfNone = pageNumber ? "Unsupported" : "Unknown";
        m_xml.attribute("Type", subtype ? subtype->getValue() : typeOfNone);
        m_xml.attribute("Name", name);
        m_xml.attribute("PageNumber", pageNumber);
        m_xml.attribute("Tag", makeTag());
        writeRectAttribute(m_xml, "BBox", box);
        m_xml.startElement("tvav1:Fields");
        m_fields.writeField("NM", IPDFString::createTextString(name));
    }

    // Readers that draw an annotation from its entries find in them how its text is turned on the page.
    void turnText(IAnnotation& annotation, IPDFDictionary& dictionary, int quarterTurns) const {
        const auto turn = [&](IPDFDictionary& holder, const char* key) {
            const auto own = m_storage->get<IPDFInteger>(holder, key);
            // The angles count anticlockwise and the page turns clockwise, hence the subtraction.
            // An own angle of 90 with one quarter turn gives 0, and none gives -90, which becomes
            // 270. With up to three quarter turns the sum can't fall below -629, so adding 720
            // keeps the remainder from being negative.
            const int32_t degrees = (own ? own->getValue() % 360 : 0) - 90 * quarterTurns;
            holder.put(key, IPDFInteger::create((degrees + 720) % 360));
        };
        if (annotation.getType() == IAnnotation::eFreeText) {
            turn(dictionary, "Rotate");
        } else if (annotation.getType() == IAnnotation::eWidget) {
            // Free text keeps its angle in its own dictionary, a widget in the one under MK. The
            // changed clone replaces it for this widget alone.
            const auto own = m_storage->get<IPDFDictionary>(dictionary, "MK"); // other fields may share it
            const auto look =
                own ? dynamicCast<IPDFDictionary>(own->clone()) : IPDFDictionary::create(m_context.factory);
            turn(*look, "R");
            dictionary.put("MK", look);
        }
    }

    // The entries that hold points and lengths, in the units of XPS and from the corner of the box. Gives their keys.
    std::vector<SkipRow> writeGeometry(const IPDFDictionary& dictionary, const CPDFPageSpace& space,
                                       const CAnnotationPlace& place) {
        // Numbers and arrays may be stored as references, which have to be followed first.
        const PDFResolver resolve = [this](const shared_ptr<IPDFObject>& value) { return m_storage->resolve(value); };
        // The length of the mapped x axis, so it holds under any turn: with a = 0 and b = 2 the
        // scale is 2 times the units of a point.
        const double scale = space.fromPdfLength(std::hypot(place.toBox.a, place.toBox.b));
        const auto writePoints = [&](std::string_view name, std::vector<double> numbers) {
            // Drops a last x without its y: five numbers leave four.
            numbers.resize(numbers.size() / 2 * 2);
            for (size_t i = 0; i < numbers.size(); i += 2) {
                const Point point = place.toBox.map(space.fromPdfPoint({numbers[i], numbers[i + 1]}));
                numbers[i] = point.x;
                numbers[i + 1] = point.y;
            }
            m_fields.writeField(name, numbers);
        };

        // A key is listed even if its value is missing or can't be read, so that coordinates of
        // the old page never slip through unconverted. InkList is listed by hand, since it holds a
        // list of points for each stroke and needs a field with entries.
        std::vector<SkipRow> keys{{"InkList"}};
        for (const char* key : xpsannotationkeys::points) {
            keys.push_back({key});
            if (const auto numbers = readNumbers(dictionary.get(key), resolve))
                writePoints(key, *numbers);
        }
        if (const auto strokes = m_storage->get<IPDFArray>(dictionary, "InkList")) {
            m_fields.startField("InkList", "array");
            // The entry keeps the stroke's own index, so one that can't be read leaves a gap in
            // the numbering.
            for (uint32_t i = 0; i < strokes->getLength(); ++i)
                if (const auto numbers = readNumbers(strokes->get(i), resolve))
                    writePoints("ArrayEntry" + std::to_string(i), *numbers);
            m_xml.endElement();
        }
        for (const char* key : xpsannotationkeys::lengthLists) {
            keys.push_back({key});
            std::optional<std::vector<double>> numbers = readNumbers(dictionary.get(key), resolve);
            if (!numbers)
                continue;
            for (double& number : *numbers)
                number *= scale;
            // The differences of the left, top, right and bottom sides turn with the page, which is clockwise.
            if (numbers->size() == 4)
                std::ranges::rotate(*numbers, numbers->end() - place.quarterTurns);
            // After one quarter turn 1 2 3 4 has become 4 1 2 3: the former bottom side now lies
            // on the left and the left one on top. Lists of another length, such as the dashes of
            // a line, keep their order.
            m_fields.writeField(key, *numbers);
        }
        for (const char* key : xpsannotationkeys::lengths) {
            keys.push_back({key});
            if (const std::optional<double> number = readNumber(dictionary.get(key), resolve))
                m_fields.writeField(key, IPDFReal::create(*number * scale));
        }
        return keys;
    }

    void writeAppearances(IAnnotation& annotation, const CAnnotationPlace& place) {
        const IAnnotation::Appearances appearances = annotation.getAppearances();
        if (appearances.empty())
            return;
        m_xml.startElement("tvav1:AppearanceStates");
        for (const shared_ptr<IAnnotationAppearance>& appearance : appearances) {
            m_xml.startElement("tvav1:AppearanceState");
            CEDLString type;
            // The cast relies on both enumerations having the same values. A kind without a name
            // ends the writing of the whole part.
            if (!getAppearanceStateName(eDOMAppearanceKind(appearance->getAppearanceType()), type))
                throwError(errGeneral, "Could not determine annotation appearance state\n");
            m_xml.attribute("Type", type);
            m_xml.attribute("State", getPDFNameText(appearance->getStateName()));
            // The group is placed in the model by `rect`, and `toBox` then brings it to the corner
            // of the box. Without a group the state is still written, but empty.
            if (const shared_ptr<IDOMGroup> content = appearance->createPlacedGroup(place.rect))
                CXPSDOMNodeSerializer(m_xml, m_context).serializeAppearance(*content, place.toBox);
            m_xml.endElement();
        }
        m_xml.endElement();
    }

    CXMLWriter& m_xml;
    const CXPSDOMNodeSerializer::CContext& m_context;
    CMetadataPacker& m_packer;
    const shared_ptr<CPDFDocumentStorage> m_storage;
    CMetadataSerializer m_fields;
    // Shared by `writePage` and `writeUnplaced`, which is how the latter knows what a page has
    // already taken.
    std::set<CPDFReference> m_written;
};

} // namespace

void drawAnnotations(CAnnotationPrinter& printer, IDocument& document, IPage& page, IDOMFixedPage& content) {
    // Filled when the first widget needs it, so a page without such widgets never asks for the
    // printing copies.
    std::optional<std::map<CPDFFarReference, shared_ptr<IAnnotation>>> printing;
    printer.startPage();
    // Held by value, because a widget may be replaced by its printing copy below.
    for (shared_ptr<IAnnotation> annotation : page.getAnnotations()) {
        // The loss concerns where the link leads. What it looks like is still drawn.
        if (annotation->getType() == IAnnotation::eLink)
            reportLoss(lossLink);
        // Comes before the test of the flags, so an attached file is reported even if its
        // annotation is hidden.
        reportFileOf(*annotation);
        // The page has one look for the screen and for paper: it gets what shows on either.
        const uint32_t flags = annotation->getFlags();
        const bool isSeen = !(flags & (IAnnotation::eFlagHidden | IAnnotation::eFlagNoView));
        // With NoView set, an annotation is still drawn if it prints. One that shows on the screen
        // is drawn even if it doesn't print.
        if (annotation->getType() == IAnnotation::ePopup || !(isSeen || annotationPrints(flags)))
            continue;
        const bool hasAppearances = !annotation->getAppearances().empty();
        // These widgets have no look that can be relied on, so the copy made for printing is drawn
        // instead. If there is none, the widget itself is passed on.
        if (annotation->getType() == IAnnotation::eWidget &&
            (!hasAppearances || CAnnotationPrinter::fieldsNeedAppearances(document))) {
            if (!printing) {
                printing.emplace();
                for (const shared_ptr<IAnnotation>& copy : page.getPrintingAnnotations())
                    (*printing)[copy->getReference()->getIdentity()] = copy;
            }
            if (const auto copy = printing->find(annotation->getReference()->getIdentity()); copy != printing->end())
                annotation = copy->second;
        }
        // Null means there is nothing to draw. Groups are appended in the page's order, so a later
        // annotation lies over an earlier one.
        if (const shared_ptr<IDOMGroup> group = printer.draw(document, page, annotation))
            content.appendChild(group);
    }
}

// `fromSource` is computed from `placement`, which must therefore stay declared before it. The
// matrix leads from the points of the source page to its model, then through the cropping to the
// points of the new page.
CAnnotatedPage::CAnnotatedPage(IEDLClassFactory* factory, CPage& page, const CPageBoxes& source)
    : metadata(page.getEditablePageLevelMetadata()), placement(getPlacement(factory, page)),
      fromSource(concat(getMatrixToModel(CPDFPageSpace::ofBoxInPoints(source.mediaBox, source.userUnit)),
                        concat(getMatrixOfCropping(source), getMatrixFromModel(placement)))) {
    // The matrix above has already taken in the user unit of the source, so applying it again
    // would scale everything twice.
    metadata->boxes.userUnit = 1;
}

// Needed explicitly, because a class that declares its destructor gets no implicit move
// constructor.
CAnnotatedPage::CAnnotatedPage(CAnnotatedPage&&) = default;
CAnnotatedPage::~CAnnotatedPage() = default;

CXPSPart& writeAnnotationsPart(const CXPSDOMNodeSerializer::CContext& context, CXPSPackage& package, uint32_t index,
                               CDoc& document, const std::vector<CAnnotatedPage>& pages) {
    CMetadataPacker packer;
    // The packer receives a clone of the document's metadata, so packing leaves the document's own
    // as it was.
    packer.beginDocument(context.factory, document.cloneDocumentLevelMetadata(), nullptr, nullptr,
                         {.writeOutlines = false, .listsAllFields = true}); // Annotations don't name their fields.
    // The order of these calls sets the page indices by which the writer later looks up pages and
    // annotations.
    for (const CAnnotatedPage& page : pages)
        packer.addPage(*page.metadata, false);
    packer.endDocument();

    const CEDLString name = package.findFreeName(xpsAnnotationsFolder + CEDLString("annotations_"), ".xml", index + 1);
    CXPSPart& part = package.createPart(name, xpscontenttype::ownAnnotations, true);
    // Must come before the writing, during which the serializers draw on these resources for this
    // part.
    context.resources.setUser(part);
    writeXMLPart(part, [&](CXMLWriter& xml) {
        // Our own elements carry the prefix, while the default namespace is that of XPS, so the
        // markup of the appearances needs none.
        xml.startElement("tvav1:Annotations");
        xml.attribute("xmlns:tvav1", xpsnamespace::annotations);
        xml.attribute("xmlns", package.getFlavour().documentNamespace->text);
        CAnnotationsPartWriter writer(xml, context, packer, pages);
        writer.writeForm();
        for (uint32_t i = 0; i < pages.size(); ++i)
            writer.writePage(pages[i], i);
        // Comes last because both the form and the pages add to the list of named annotations.
        writer.writeUnplaced();
        xml.endElement();
    });
    return part;
}

} // namespace DrunVexa
