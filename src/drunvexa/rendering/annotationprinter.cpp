#include "drunvexa/annotationprinter.h"

#include "common/libfont/fontlibrary.h"
#include "common/support/glyphsclusters.h"
#include "controller/attempt.h"
#include "controller/edlerror.h"
#include "controller/losses.h"
#include "dom/annotations/appearanceshapes.h"
#include "dom/paint/dombrush.h"
#include "dom/paint/domcolor.h"
#include "dom/resources/domfontopentype.h"
#include "dom/nodes/domform.h"
#include "dom/nodes/domglyphs.h"
#include "dom/nodes/domgroup.h"
#include "dom/nodes/dompage.h"
#include "dom/nodes/dompath.h"
#include "drunvexa/doclevelmetadata.h"
#include "drunvexa/layerorigin.h"
#include "drunvexa/page.h"
#include "drunvexa/pagelevelmetadata.h"
#include "drunvexa/pdfdoc/annotations/annotationappearance.h"
#include "drunvexa/pdfdoc/annotations/markupappearances.h"
#include "drunvexa/pdfdoc/forms/fieldappearances.h"
#include "drunvexa/pdfdoc/forms/fieldtext.h"
#include "drunvexa/pdfdoc/forms/formdefaults.h"
#include "drunvexa/pdfdoc/objectstoredict.h"
#include "drunvexa/pdfdoc/packing/objectpacker.h"
#include "drunvexa/rendering/markupdrawing.h"
#include "drunvexa/stringconversion.h"

#include <algorithm>
#include <map>
#include <numbers>

using namespace DIZ;

namespace DrunVexa {

namespace {

constexpr CLossKind lossFieldText{"form field has characters that no standard font has",
                                  "form fields have characters that no standard font has"};

// Takes a font's own name, or one of the abbreviations by which fields name the standard fonts.
CEDLString findStandardFontName(const CEDLString& name) {
    const auto has = [&](auto... parts) { return ((name.find(parts) != name.npos) || ...); };
    const bool isBold = has("Bold", "HeBo", "HeBO", "TiBo", "TiBI", "CoBo", "CoBO");
    const bool isSlanted = has("Italic", "Oblique", "HeOb", "HeBO", "TiIt", "TiBI", "CoOb", "CoBO");
    if (has("Times", "TiRo", "TiBo", "TiIt", "TiBI")) {
        constexpr const char* styles[] = {"Times-Roman", "Times-Bold", "Times-Italic", "Times-BoldItalic"};
        return styles[isBold + 2 * isSlanted];
    }
    constexpr const char* styles[] = {"", "-Bold", "-Oblique", "-BoldOblique"};
    return CEDLString(has("Cour", "CoBo", "CoOb", "CoBO") ? "Courier" : "Helvetica") + styles[isBold + 2 * isSlanted];
}

// A field names its font as the form's resources do.
CEDLString findFontName(IForm& form, const CEDLString& resourceName) {
    const shared_ptr<IPDFObjectStore> store = form.getObjectStore();
    const shared_ptr<IPDFDictionary> dictionary = asDictionary(store->getRoot());
    const CEDLString name = findFieldFontName(
        *dictionary, resourceName, [&](const shared_ptr<IPDFObject>& object) { return resolveIn(*store, object); });
    return name.empty() ? resourceName : name;
}

// Returns the font of that name as text of the page would get it. It is null unless the font is embedded.
shared_ptr<IDOMFont> loadEmbeddedFont(IWidgetAnnotation& widget, IForm& form, const CEDLString& fontResource,
                                      CPage& page) {
    bool isEmbedded = false;
    const auto load = [&](const shared_ptr<IPDFObjectStore>& store, const CEDLString& resourceName) {
        const PDFResolver resolve = [&](const shared_ptr<IPDFObject>& object) { return resolveIn(*store, object); };
        const shared_ptr<IPDFObject> font = findFieldFont(*asDictionary(store->getRoot()), resourceName, resolve);
        isEmbedded = isEmbeddedFont(font, resolve);
        // The copies for printing leave their embedded fonts in the file.
        const bool isInFile = font && font->getType() == ePDFFarReference && !resolve(font);
        const bool canLoad = isInFile || (isEmbedded && font->getType() == ePDFReference);
        return canLoad ? page.loadFont(identityIn(*store, font)) : nullptr;
    };
    for (const shared_ptr<IPDFObjectStore>& store : {widget.getObjectStore(), form.getObjectStore()})
        if (const shared_ptr<IDOMFont> font = load(store, fontResource))
            return font;
    // A form that was made of several files has copies of their fonts, perhaps as other resources.
    const auto file = isEmbedded ? page.getPageLevelMetadata()->sourceDocument : nullptr;
    if (!file || !file->form)
        return nullptr;
    const CEDLString name = findFontName(form, fontResource);
    const shared_ptr<IPDFObjectStore> store = file->form->getObjectStore();
    const auto find = [&](const shared_ptr<IPDFDictionary>& holder, const char* key) {
        return holder ? asDictionary(resolveIn(*store, holder->get(key))) : nullptr;
    };
    const shared_ptr<IPDFDictionary> fonts = find(find(asDictionary(store->getRoot()), "DR"), "Font");
    for (uint32_t i = 0; fonts && i < fonts->getLength(); ++i)
        if (const auto key = fonts->getKeyAt(i); key && findFontName(*file->form, key->getValue()) == name)
            return load(store, key->getValue());
    return nullptr;
}

bool isComboBox(IForm& form, const shared_ptr<IWidgetAnnotation>& widget) {
    return form.getFieldType(widget) == IFieldEntries::eChoice &&
           form.getFieldFlags(widget) & IFieldEntries::eFieldCombo;
}

bool isListBox(IForm& form, const shared_ptr<IWidgetAnnotation>& widget) {
    return form.getFieldType(widget) == IFieldEntries::eChoice && !isComboBox(form, widget);
}

// Returns the value as the field shows it, or the longest option of a list box, which shows them all.
CEDLString findShownText(IForm& form, const shared_ptr<IWidgetAnnotation>& widget) {
    const IFieldEntries::Texts values = form.getValue(widget);
    CEDLString text = values.empty() ? CEDLString() : values.front();
    if (form.getFieldType(widget) != IFieldEntries::eChoice)
        return text;
    const bool isCombo = isComboBox(form, widget);
    for (const IFieldEntries::COption& option : form.getOptions(widget)) {
        if (isCombo && !text.empty() && option.exportValue == text)
            return option.text;
        if (!isCombo && option.text.size() > text.size())
            text = option.text;
    }
    return text;
}

double pixelsPerUnit(IWidgetAnnotation& widget) { return pointsToPageUnits * widget.getUserUnit(); }

// The frame's thickness in units of the page, or 0 when the field has no frame.
double getFrameWidth(IWidgetAnnotation& widget) {
    const shared_ptr<IWidgetAppearanceCharacteristics> look = widget.getAppearanceCharacteristics();
    return look && look->getBorderColor() ? std::max(widget.getBorderStyle().width / pixelsPerUnit(widget), 0.0) : 0;
}

// The text that a field sets begins 2 units from the left edge of its box, and may end at the very right edge. This
// moves it off the frame.
void moveTextOffFrame(IDOMGroup& text, IWidgetAnnotation& widget, IFieldEntries::eQuadding quadding) {
    const double thickness = std::max(getFrameWidth(widget) - 1, 0.0);
    text.setRenderTransform({1, 0, 0, 1, thickness * (1 - int(quadding)) - int(quadding), 0});
}

// Returns into how many cells a comb field divides its box, one for each character, or 0 for any other field.
int32_t countCombCells(IForm& form, const shared_ptr<IWidgetAnnotation>& widget) {
    constexpr uint32_t others =
        IFieldEntries::eFieldMultiline | IFieldEntries::eFieldPassword | IFieldEntries::eFieldFileSelect;
    const uint32_t flags = form.getFieldFlags(widget);
    if (!(flags & IFieldEntries::eFieldComb) || flags & others || form.getFieldType(widget) != IFieldEntries::eText)
        return 0;
    std::vector<shared_ptr<IPDFObjectStore>> stores{widget->getObjectStore()};
    IForm::Fields above;
    form.hasWidget(widget, &above);
    for (const shared_ptr<IFormField>& field : above)
        stores.push_back(field->getObjectStore());
    constexpr int32_t mostCells = 1000;
    for (const shared_ptr<IPDFObjectStore>& store : stores)
        if (const auto length =
                dynamicCast<IPDFInteger>(resolveIn(*store, asDictionary(store->getRoot())->get("MaxLen"))))
            return std::clamp(length->getValue(), 0, mostCells);
    return 0;
}

// Chooses the size of a field's text, which the field leaves open, in units of the page. A single line fills its box.
double findFittingSize(IEDLClassFactory* factory, const shared_ptr<IWidgetAnnotation>& widget, IForm& form,
                       const shared_ptr<IDOMFont>& font, const CEDLString& text) {
    constexpr double smallest = 4, lineSpacing = 1.2, descent = 0.22; // The last two are in ems.
    const Rect rect = widget->getRect();
    const double unit = pixelsPerUnit(*widget);
    const double frame = std::max(getFrameWidth(*widget), 1.0);
    double width = rect.width / unit, height = rect.height / unit;
    if (const auto look = widget->getAppearanceCharacteristics(); look && look->getRotation() % 180)
        std::swap(width, height);
    const shared_ptr<IFontLibrary> library = IFontLibrary::create(factory);
    const GlyphAdvances getAdvance = [&](char32_t character) {
        return float(library->getGlyphMetrics(font, 0, library->getGlyphForUnicode(font, 0, character)).advance);
    };
    const CEDLU32String characters = U8StringToU32String(text);

    const bool wraps = form.getFieldType(widget) == IFieldEntries::eText &&
                       form.getFieldFlags(widget) & IFieldEntries::eFieldMultiline;
    if (wraps || isListBox(form, widget)) {
        // The lines begin at the top of the box. A list may go on below it.
        const double margin = wraps ? 2 : 8.0 / 3;
        const auto fits = [&](double size) {
            const size_t lines = wraps ? layOutLines(characters, getAdvance, float((width - margin) / size)).size() : 1;
            return margin + (1 + descent + (double(lines) - 1) * lineSpacing) * size <= height - frame;
        };
        constexpr double largest = 12, step = 0.5;
        int steps = 0;
        for (int tooMany = int((largest - smallest) / step) + 1; tooMany - steps > 1;) {
            const int middle = (steps + tooMany) / 2;
            (fits(smallest + middle * step) ? steps : tooMany) = middle;
        }
        return smallest + steps * step;
    }

    double ems = 0, widest = 0;
    for (const char32_t character : characters) {
        const double advance = getAdvance(character);
        ems += advance;
        widest = std::max(widest, advance);
    }
    const int32_t cells = countCombCells(form, widget);
    const double widthOfText = cells ? widest * cells : std::max(ems, 1.0);
    const double room = std::max(width - 2 * (frame + 1), 0.0) / std::max(widthOfText, 1.0);
    // The line is set in the middle of its box, with its baseline 0.4 ems below the centre.
    return std::max(std::min(room, (height - 2 * frame) / (2 * (0.4 + descent))), smallest);
}

// Puts each character of the line that a field has set into the middle of its cell.
void spreadOverCells(IEDLClassFactory* factory, const CFieldAppearanceParts& parts, IFieldEntries::eQuadding quadding,
                     int32_t cells) {
    const shared_ptr<IDOMGlyphs>& run = parts.firstLine;
    const double size = run ? run->getFontRenderingEmSize() : 0;
    if (!(size > 0))
        return;
    const shared_ptr<IFontLibrary> library = IFontLibrary::create(factory);
    const CEDLU32String text = U16StringToU32String(run->getUnicodeString());
    const double cell = parts.form->getBounds(false, false).width / cells;
    const int32_t free = std::max(cells - int32_t(text.size()), 0);
    const double first = free * int32_t(quadding) / int32_t(IFieldEntries::eRight) * cell;
    const shared_ptr<IGlyphsClusters> clusters = IGlyphsClusters::create();
    double place = 0;
    for (uint32_t i = 0; i < text.size(); ++i) {
        const uint16_t glyph = library->getGlyphForUnicode(run->getFont(), 0, text[i]);
        const double width = library->getGlyphMetrics(run->getFont(), 0, glyph).advance * size;
        const double start = first + (i + 0.5) * cell - width / 2;
        if (i == 0)
            run->setOriginX(start);
        else
            clusters->getCluster(i - 1).glyphs[0].advance = float((start - place) / size * 100);
        place = start;
        CGlyphsCluster& cluster = clusters->appendNewCluster();
        cluster.codePoints = text[i];
        cluster.glyphs.emplace_back();
    }
    run->setFromClusters(clusters);
}

// The appearance that a text or choice field makes of itself has no border, and viewers show one.
void addFrame(IEDLClassFactory* factory, IDOMForm& appearance, IWidgetAnnotation& widget, int32_t cells = 1) {
    const shared_ptr<IWidgetAppearanceCharacteristics> look = widget.getAppearanceCharacteristics();
    const CBorderStyle border = widget.getBorderStyle();
    const double width = getFrameWidth(widget);
    if (width == 0)
        return;
    const Rect frame = insetRect(appearance.getBounds(false, false), width / 2, width / 2);
    const std::vector<Point> bottom{{0, frame.y}, {frame.width + width, frame.y}};
    std::vector<std::vector<Point>> dividers;
    for (int32_t i = 1; i < cells; ++i) {
        const double x = i * (frame.width + width) / cells;
        dividers.push_back({{x, frame.y}, {x, frame.y + frame.height}});
    }
    const shared_ptr<IDOMPathNode> line = IDOMPathNode::createStroked(
        factory,
        border.style == CBorderStyle::eUnderline ? createPolyline(factory, bottom)
                                                 : IDOMPathGeometry::createFromRect(factory, frame),
        IDOMSolidColorBrush::create(factory, look->getBorderColor()), Matrix(), nullptr, width);
    addBorderDashes(*line, border, widget.getUserUnit());
    appearance.appendChild(line);
    if (dividers.empty())
        return;
    const auto between = dynamicCast<IDOMPathNode>(line->cloneNode(factory));
    between->setGeometry(createPolylines(factory, dividers, false));
    appearance.appendChild(between);
}

// The caption of a check box or radio button is the letter that its mark has in the font ZapfDingbats. The appearance
// comes with a cross or a dot, which gives way to what the letter stands for.
void shapeButtonMark(IEDLClassFactory* factory, const CFieldAppearanceParts& parts, IWidgetAnnotation& widget) {
    const shared_ptr<IWidgetAppearanceCharacteristics> look = widget.getAppearanceCharacteristics();
    const CEDLString letter = look ? look->getNormalCaption() : CEDLString();
    const Rect box = parts.form->getBounds(false, false);
    const double side = std::min(box.width, box.height), radius = 0.35 * side;
    const Point middle{box.width / 2, box.height / 2}; // y grows upwards.
    // The corners lie around the middle, every second one at a share of the radius.
    const auto createPolygon = [&](int corners, double firstAngle, double shareOfRadius) {
        std::vector<Point> points;
        for (int i = 0; i < corners; ++i) {
            const double angle = firstAngle + 2 * std::numbers::pi * i / corners;
            const double distance = i % 2 ? radius * shareOfRadius : radius;
            points.push_back({middle.x + distance * std::sin(angle), middle.y + distance * std::cos(angle)});
        }
        return createPolylines(factory, {&points, 1}, true);
    };
    const bool isDot = bool(parts.mark->getFill());
    const shared_ptr<IDOMBrush> brush = isDot ? parts.mark->getFill() : parts.mark->getStroke();
    shared_ptr<IDOMPathNode> mark;
    if (letter == "4") { // a tick
        const std::vector<Point> points{{middle.x - 0.3 * side, middle.y},
                                        {middle.x - 0.1 * side, middle.y - 0.25 * side},
                                        {middle.x + 0.3 * side, middle.y + 0.3 * side}};
        mark = createAppearanceStroke(factory, createPolyline(factory, points), brush, 0.12 * side);
    } else if (letter == "l" && !isDot) {
        const Rect dot{middle.x - radius, middle.y - radius, 2 * radius, 2 * radius};
        mark = createAppearanceFill(factory, IDOMPathGeometry::createEllipse(factory, dot), brush);
    } else if (letter == "u" || letter == "n") { // a diamond or a square
        mark = createAppearanceFill(factory, createPolygon(4, letter == "u" ? 0 : std::numbers::pi / 4, 1), brush);
    } else if (letter == "H") { // a star
        mark = createAppearanceFill(factory, createPolygon(10, 0, 0.4), brush);
    } else {
        return;
    }
    parts.form->extractChild(parts.mark);
    parts.form->appendChild(mark);
}

CEDLU32String withoutBlanks(CEDLU32String characters) {
    std::erase_if(characters, [](char32_t character) { return character <= U' ' || character == U'\u00a0'; });
    return characters;
}

// Returns the text without its blanks. It is empty for an appearance that is at most a box, and has no value where text
// may be drawn as shapes or pictures, as that of barcodes is.
std::optional<CEDLU32String> readShownText(IAnnotationAppearance& appearance) {
    constexpr uint32_t mostFiguresOfBox = 8; // the background, the frame and the edges that make it look raised
    uint32_t figures = 0;
    CEDLWString text;
    const auto visit = [&](const shared_ptr<IDOMNode>& node) {
        const eDOMNodeType type = node->getNodeType();
        if (const auto glyphs = dynamicCast<IDOMGlyphs>(node))
            text += glyphs->getUnicodeString();
        else if (type == eNodeGlyph || type == eNodeCharPathGroup)
            figures = mostFiguresOfBox + 1;
        if (const auto path = dynamicCast<IDOMPathNode>(node)) {
            figures += path->getGeometry() ? path->getGeometry()->getNumFigures() : 0;
            if (path->getFill() && !dynamicCast<IDOMSolidColorBrush>(path->getFill()))
                figures = mostFiguresOfBox + 1;
        }
        return true;
    };
    if (const shared_ptr<IDOMForm> content = appearance.getFormToRead())
        content->walkTree(visit, false, true);
    const CEDLU32String characters = withoutBlanks(U16StringToU32String(text));
    return characters.empty() && figures > mostFiguresOfBox ? std::nullopt : std::optional(characters);
}

bool isRightToLeft(char32_t character) {
    return (character >= 0x590 && character < 0x900) || (character >= 0xFB1D && character < 0xFE00) ||
           (character >= 0xFE70 && character < 0xFEFF) || (character >= 0x10800 && character < 0x11000) ||
           (character >= 0x1E800 && character < 0x1F000);
}

// Text that runs to the left may be drawn from its end, and Arabic letters in the shapes that their neighbours give
// them.
bool showsText(CEDLU32String shown, CEDLU32String text) {
    if (std::ranges::none_of(text, isRightToLeft))
        return shown == text;
    if (std::ranges::any_of(shown, [](char32_t character) { return character >= 0xFB50 && isRightToLeft(character); }))
        return true;
    std::ranges::sort(shown);
    std::ranges::sort(text);
    return shown == text;
}

// Tells whether the field shows its value in a format of its own, such as that of dates. Its scripts aren't run here.
bool hasFormat(IForm& form, const shared_ptr<IWidgetAnnotation>& widget, IPage& page) {
    const auto get = [](IPDFObjectStore& store, const char* key) {
        return resolveIn(store, asDictionary(store.getRoot())->get(key));
    };
    const auto hasFormatAction = [&](const auto& holder) {
        const shared_ptr<IPDFDictionary> actions = asDictionary(get(*holder->getObjectStore(), "AA"));
        return actions && actions->get("F");
    };
    IForm::Fields above;
    form.hasWidget(widget, &above);
    // An XFA form has formats for the fields of its own file.
    auto* const ownPage = dynamic_cast<CPage*>(&page);
    const auto file = ownPage ? ownPage->getPageLevelMetadata()->sourceDocument : nullptr;
    IForm& ownForm = file && file->form ? *file->form : form;
    return get(*ownForm.getObjectStore(), "XFA") || hasFormatAction(widget) ||
           std::ranges::any_of(above, hasFormatAction);
}

// Some writers tell the state of a button only by the value of its field, or name one that has no appearance. Returns
// null if there is no appearance for the value either.
shared_ptr<IAnnotationAppearance> findAppearanceByValue(IWidgetAnnotation& widget, IFieldEntries::Texts states) {
    if (const CEDLString state = widget.getAppearanceState(); !state.empty()) {
        const shared_ptr<IPDFObjectStore> store = widget.getObjectStore();
        if (states != IFieldEntries::Texts{state} || !asDictionary(store->getRoot())->get("T"))
            return nullptr;
        states = {findTickedState(listAppearanceStates(*store))};
    }
    states.push_back("Off");
    for (const CEDLString& state : states)
        for (const shared_ptr<IAnnotationAppearance>& appearance : widget.getAppearances())
            if (appearance->getAppearanceType() == IAnnotationAppearance::eAppearanceNormal &&
                appearance->getStateName() == state)
                return appearance;
    return nullptr;
}

// Returns the form if it has to tell what fields inherit, and null for a page as it is in a PDF file, whose copies for
// printing have that.
shared_ptr<IForm> findCurrentForm(IDocument& document, IPage& page) {
    auto* ownDocument = dynamic_cast<CDoc*>(&document);
    auto* ownPage = dynamic_cast<CPage*>(&page);
    const bool isEdited = (ownDocument && ownDocument->hasOwnMetadata()) || (ownPage && ownPage->hasOwnMetadata());
    return isEdited || (ownPage && ownPage->getSourceFormat() != eFormatPDF) ? document.getForm() : nullptr;
}

// The copies for printing have what their fields inherit in the file. Those that have fields above them give way to the
// page's own annotations, which inherit from the form as it is now. So do all whose appearances have to be compared
// with their values.
void replaceInheritedFields(std::vector<shared_ptr<IAnnotation>>& copies, IPage& page, IForm& form) {
    const bool comparesValues = form.getNeedAppearances();
    std::map<CPDFFarReference, shared_ptr<IAnnotation>> own;
    for (shared_ptr<IAnnotation>& copy : copies) {
        IForm::Fields above;
        const auto widget = dynamicCast<IWidgetAnnotation>(copy);
        if (!widget || !form.hasWidget(widget, &above) || (above.empty() && !comparesValues))
            continue;
        // The copy of a button has the appearance for the value in the file. Some files give a field no type.
        const auto isButton = [&] { return form.getFieldType(widget) == IFieldEntries::eButton; };
        if (!comparesValues && !copy->getAppearances().empty() && !attempt(isButton))
            continue;
        if (auto* source = dynamic_cast<CPage*>(&page); source && own.empty()) {
            source->readMetadata([&](const CPageLevelMetadata& metadata) {
                for (const shared_ptr<IAnnotation>& annotation : metadata.clonePrintingAnnotations())
                    own[annotation->getReference()->getIdentity()] = annotation;
            });
        }
        if (const auto found = own.find(copy->getReference()->getIdentity()); found != own.end())
            copy = found->second;
    }
}

void appendGroups(IDOMFixedPage& content, const std::vector<shared_ptr<IDOMGroup>>& groups) {
    for (const shared_ptr<IDOMGroup>& group : groups)
        content.appendChild(group);
    content.markTreeComplete();
}

} // namespace

CAnnotationPrinter::CAnnotationPrinter(const shared_ptr<IDrunVexa>& root)
    : m_root(root), m_fonts(IStandardFonts::create(root)) {}

CAnnotationPrinter::~CAnnotationPrinter() = default;

void CAnnotationPrinter::startPage() { m_budget = platform::work_budget(); }

std::vector<shared_ptr<IDOMGroup>> CAnnotationPrinter::drawAll(IDocument& document, IPage& page) {
    startPage();
    std::vector<shared_ptr<IDOMGroup>> groups;
    CAnnotationCursor cursor;
    do {
        std::vector<shared_ptr<IAnnotation>> annotations = page.getPrintingAnnotations(cursor);
        const shared_ptr<IForm> currentForm = annotations.empty() ? nullptr : findCurrentForm(document, page);
        if (currentForm)
            replaceInheritedFields(annotations, page, *currentForm);
        for (shared_ptr<IAnnotation>& annotation : annotations)
            if (const shared_ptr<IDOMGroup> group = draw(document, page, std::move(annotation), currentForm))
                groups.push_back(group);
    } while (cursor.list);
    return groups;
}

void CAnnotationPrinter::spend(uint64_t units) {
    if (!m_budget.spend(units))
        throwError(errTooMuchWork, "annotations repeat without end");
}

void CAnnotationPrinter::print(IDocument& document, IPage& page) {
    const std::vector<shared_ptr<IDOMGroup>> groups = drawAll(document, page);
    if (!groups.empty())
        appendGroups(*page.editContent(), groups);
}

shared_ptr<IDOMFixedPage> CAnnotationPrinter::takeContent(IDocument& document, IPage& page) {
    // An edited page keeps its content, and another thread may be turning or cropping it: only the page can copy it.
    shared_ptr<IDOMFixedPage> content = page.isEdited() ? page.clone()->getContent() : page.getContent();
    const std::vector<shared_ptr<IDOMGroup>> groups = drawAll(document, page);
    page.releaseContent();
    // Another thread may be drawing it.
    if (content->getRefCount() > 1)
        content = dynamicCast<IDOMFixedPage>(content->cloneTree(m_root.get()));
    if (!groups.empty()) {
        content->markTreeIncomplete();
        appendGroups(*content, groups);
    }
    return content;
}

shared_ptr<IDOMGroup> CAnnotationPrinter::draw(IDocument& document, IPage& page,
                                               const shared_ptr<IAnnotation>& annotation) {
    return draw(document, page, annotation, findCurrentForm(document, page));
}

shared_ptr<IDOMGroup> CAnnotationPrinter::draw(IDocument& document, IPage& page, shared_ptr<IAnnotation> annotation,
                                               const shared_ptr<IForm>& currentForm) {
    const bool hasAppearances = !annotation->getAppearances().empty();
    bool hasPlace = true;
    if (!hasAppearances && dynamicCast<IMarkupAnnotation>(annotation)) {
        annotation = annotation->clone();
        completeMarkupRect(*annotation);
        const auto markup = dynamicCast<ITextMarkupAnnotation>(annotation);
        hasPlace = !markup || !markup->getQuadPoints().empty();
    }
    // An appearance is fitted into its rectangle. Hidden fields often have one without a size.
    const Rect rect = annotation->getRect();
    if (rect.width == 0 || rect.height == 0 || !hasPlace) {
        if (!hasAppearances && dynamicCast<IMarkupAnnotation>(annotation))
            reportLoss(lossUndrawnAnnotation);
        return nullptr;
    }
    const Matrix turn = getUprightTurn(*annotation, page.getRotate());
    const shared_ptr<IOptionalContentDetails> layers =
        annotation->getOptionalContentDetails(nullptr) ? getLayersOf(*annotation, page, document.getOptionalContent())
                                                       : nullptr;
    shared_ptr<IDOMGroup> group;
    try {
        Appearance appearance = findAppearance(annotation, currentForm, document, page);
        annotation = nullptr; // Nobody else may have it, and then the page can have its appearance.
        if (appearance)
            group = takePlacedGroup(std::move(appearance), rect);
    } catch (const IEDLError& error) {
        if (isFatal(error))
            throw;
        reportLoss(error.getErrorCode() == errUnsupported ? lossUndrawnAnnotation : lossAnnotation);
    }
    if (!group)
        return nullptr;
    // Thousands of annotations may share one appearance, and the page gets a copy for each.
    const auto count = [this](const shared_ptr<IDOMNode>&) {
        spend(2 * platform::work_budget::per_kept_mark);
        return true;
    };
    group->walkTree(count, false, false);
    group->setRenderTransform(concat(group->getRenderTransform(), turn));
    if (layers)
        group->setOptionalContentDetails(layers);
    return group;
}

CAnnotationPrinter::Appearance CAnnotationPrinter::findAppearance(const shared_ptr<IAnnotation>& annotation,
                                                                  const shared_ptr<IForm>& currentForm,
                                                                  IDocument& document, IPage& page) {
    const bool hasAppearances = !annotation->getAppearances().empty();
    if (const auto markup = dynamicCast<IMarkupAnnotation>(annotation); markup && !hasAppearances)
        return drawMarkup(*markup, page);
    const auto widget = dynamicCast<IWidgetAnnotation>(annotation);
    // Only the copies that were taken for printing out of a PDF file have what they inherit.
    const bool isComplete = widget && widget->getFieldType().has_value();
    const bool lacksState =
        widget && hasAppearances && widget->getAppearanceState() != "Off" && !findNormalAppearance(*widget);
    if (widget && (!hasAppearances || lacksState || ((isComplete || currentForm) && fieldsNeedAppearances(document)))) {
        const shared_ptr<IForm> form =
            findFormOf(m_root.get(), widget, page, currentForm || isComplete ? currentForm : document.getForm());
        if (form && needsDrawing(widget, *form, page, fieldsNeedAppearances(document))) {
            const auto copy = dynamicCast<IWidgetAnnotation>(widget->clone());
            drawField(copy, form, page);
            return findNormalAppearance(*copy);
        }
        if (form && lacksState)
            return findAppearanceByValue(*widget, form->getValue(widget));
    }
    return findNormalAppearance(*annotation);
}

CAnnotationPrinter::Appearance CAnnotationPrinter::drawMarkup(IMarkupAnnotation& markup, IPage& page) {
    if (const Appearance strokes = drawStrokesOfMarkup(m_root.get(), markup))
        return strokes;
    auto* const freeText = dynamic_cast<IFreeTextAnnotation*>(&markup);
    if (!freeText)
        return markup.generateAppearance();
    auto* const ownPage = dynamic_cast<CPage*>(&page);
    const double userUnit = ownPage ? double(ownPage->getPageBoxes().userUnit) : 1;
    const shared_ptr<IWidgetAnnotation> field = makeFieldOfFreeText(m_root.get(), *freeText, userUnit);
    const shared_ptr<IForm> form = IForm::create(m_root.get());
    form->addWidget(field);
    drawField(field, form, page);
    return drawFreeText(m_root.get(), *freeText, *field);
}

bool CAnnotationPrinter::fieldsNeedAppearances(IDocument& document) {
    if (auto* own = dynamic_cast<CDoc*>(&document))
        return own->formNeedsAppearances();
    const shared_ptr<IForm> form = document.getForm();
    return form && form->getNeedAppearances();
}

void CAnnotationPrinter::completeFieldAppearances(const shared_ptr<IWidgetAnnotation>& widget, IPage& page,
                                                  const shared_ptr<IForm>& documentForm) {
    const bool formNeedsAppearances = documentForm && documentForm->getNeedAppearances();
    if (!widget->getAppearances().empty() && !formNeedsAppearances)
        return;
    const auto copy = dynamicCast<IWidgetAnnotation>(widget->clone());
    const shared_ptr<IForm> form = findFormOf(m_root.get(), copy, page, documentForm);
    if (!form || !needsDrawing(copy, *form, page, formNeedsAppearances))
        return;
    drawField(copy, form, page);
    widget->clearAppearances();
    for (const Appearance& appearance : copy->getAppearances())
        widget->addAppearance(appearance);
    widget->setAppearanceState(copy->getAppearanceState());
}

// A push button has no value. It shows its caption.
void CAnnotationPrinter::drawPushButton(const shared_ptr<IWidgetAnnotation>& copy, const shared_ptr<IForm>& form,
                                        IPage& page) {
    const shared_ptr<IWidgetAppearanceCharacteristics> look = copy->getAppearanceCharacteristics();
    if (!look)
        return;
    const CEDLString caption = look->getNormalCaption();
    const CDefaultAppearanceFont named =
        parseDefaultAppearanceFont(form->getDefaultAppearance(copy)).value_or(CDefaultAppearanceFont());
    const shared_ptr<IDOMFont> font = chooseFont(copy, *form, caption, page);
    const double size = named.size > 0 ? named.size : findFittingSize(m_root.get(), copy, *form, font, caption);
    const CFieldAppearanceParts parts =
        addFieldAppearances({m_root.get(), copy, form, {}, font, 0, float(size * pixelsPerUnit(*copy))});
    addFrame(m_root.get(), *parts.form, *copy);
}

// The copy's default appearance may change, because it has to tell the size of the text, and so may its value and its
// quadding.
void CAnnotationPrinter::drawField(const shared_ptr<IWidgetAnnotation>& copy, const shared_ptr<IForm>& form,
                                   IPage& page) {
    const std::vector<CEDLString> states = listAppearanceStates(*copy->getObjectStore());
    copy->clearAppearances();
    const IFieldEntries::eFieldType type = form->getFieldType(copy);
    if (type == IFieldEntries::eButton && form->getFieldFlags(copy) & IFieldEntries::eFieldPushButton)
        return drawPushButton(copy, form, page);
    const CEDLString text = findShownText(*form, copy);
    spend(text.size() * 20 * platform::work_budget::per_mark); // It is measured in several fonts and sizes.
    // A list box draws every option, also those outside the box, and each takes half a kilobyte.
    if (type == IFieldEntries::eChoice && !(form->getFieldFlags(copy) & IFieldEntries::eFieldCombo))
        spend(form->getOptions(copy).size() * 6 * platform::work_budget::per_kept_mark);
    // A form that is to be filled in by hand needs its empty boxes.
    const shared_ptr<IWidgetAppearanceCharacteristics> look = copy->getAppearanceCharacteristics();
    const bool hasBox = look && (look->getBorderColor() || look->getBackgroundColor());
    if (text.empty() && !hasBox)
        return;
    if (type == IFieldEntries::eButton) {
        // The value names one radio button of several.
        const bool isRadio = form->getFieldFlags(copy) & IFieldEntries::eFieldRadio;
        const bool isOn = !text.empty() && (!isRadio || std::ranges::count(states, text));
        if (copy->getAppearanceState().empty())
            copy->setAppearanceState(isOn ? text : "Off");
        const CEDLString state = copy->getAppearanceState();
        const auto ownState = std::ranges::find_if(states, [](const CEDLString& name) { return name != "Off"; });
        const CEDLString nameOfOn = state != "Off" ? state : ownState != states.end() ? *ownState : "On";
        if (state == "Off" && !hasBox)
            return;
        const CFieldAppearanceParts parts = addFieldAppearances({m_root.get(), copy, form, nameOfOn, nullptr, 0, 0});
        shapeButtonMark(m_root.get(), parts, *copy);
        return;
    }
    if (type == IFieldEntries::eSignature) // Unsigned, it looks like an empty text.
        asDictionary(copy->getObjectStore()->getRoot())->put("FT", IPDFName::create(m_root.get(), "Tx"));
    if (isComboBox(*form, copy))
        copy->setValue(text);
    completeQuadding(copy, *form);
    const CEDLString appearance = form->getDefaultAppearance(copy);
    const CDefaultAppearanceFont named = parseDefaultAppearanceFont(appearance).value_or(CDefaultAppearanceFont());
    const shared_ptr<IDOMFont> font = chooseFont(copy, *form, text, page);
    if (named.size == 0)
        copy->setDefaultAppearance(prependDefaultAppearanceFont(
            appearance, {"F", float(findFittingSize(m_root.get(), copy, *form, font, text))}));
    const CFieldAppearanceParts parts = addFieldAppearances({m_root.get(), copy, form, {}, font, 0, 0});
    const IFieldEntries::eQuadding quadding =
        type == IFieldEntries::eText ? form->getQuadding(copy) : IFieldEntries::eLeft;
    const int32_t cells = countCombCells(*form, copy);
    if (cells)
        spreadOverCells(m_root.get(), parts, quadding, cells);
    else
        moveTextOffFrame(*parts.text, *copy, quadding);
    addFrame(m_root.get(), *parts.form, *copy, std::max(cells, 1));
}

bool CAnnotationPrinter::needsDrawing(const shared_ptr<IWidgetAnnotation>& widget, IForm& form, IPage& page,
                                      bool formNeedsAppearances) {
    if (widget->getAppearances().empty())
        return true;
    if (!formNeedsAppearances)
        return false;
    // The radio buttons of such a form may have a picture of the chosen state alone, and one that shows neither a
    // button nor its mark.
    const bool lacksPictures =
        widget->getAppearanceState().empty() && !findNormalAppearance(*widget) && !findAppearanceByValue(*widget, {});
    return (lacksPictures && form.getFieldType(widget) == IFieldEntries::eButton &&
            form.getFieldFlags(widget) & IFieldEntries::eFieldRadio) ||
           isOutdated(widget, form, page);
}

bool CAnnotationPrinter::isOutdated(const shared_ptr<IWidgetAnnotation>& widget, IForm& form, IPage& page) {
    // A damaged field may have no type. It shows what it has.
    const auto type = attempt([&] { return std::optional(form.getFieldType(widget)); });
    if (type != IFieldEntries::eText && type != IFieldEntries::eChoice)
        return false;
    const CEDLString text = findShownText(form, widget);
    const shared_ptr<IAnnotationAppearance> appearance = findNormalAppearance(*widget);
    if (!appearance)
        return false;
    const std::optional<CEDLU32String> shown = readShownText(*appearance);
    if (!shown || shown->empty())
        return shown && !text.empty();
    if (text.empty()) // The field was cleared.
        return !hasFormat(form, widget, page);
    // The text of a list box doesn't tell which option is highlighted, nor that of a password what it is.
    const bool isList = isListBox(form, widget);
    const bool isPassword = type == IFieldEntries::eText && form.getFieldFlags(widget) & IFieldEntries::eFieldPassword;
    const bool showsValue = !isList && showsText(*shown, withoutBlanks(U8StringToU32String(text)));
    if (isPassword || showsValue || hasFormat(form, widget, page))
        return false;
    const CFoundFont font = findFont(widget, form, text, page);
    return font.isComplete && !font.isReplacement;
}

shared_ptr<IDOMFont> CAnnotationPrinter::chooseFont(const shared_ptr<IWidgetAnnotation>& widget, IForm& form,
                                                    const CEDLString& text, IPage& page) {
    const CFoundFont found = findFont(widget, form, text, page);
    if (!found.isComplete)
        reportLoss(lossFieldText);
    return found.font;
}

CAnnotationPrinter::CFoundFont CAnnotationPrinter::findFont(const shared_ptr<IWidgetAnnotation>& widget, IForm& form,
                                                            const CEDLString& text, IPage& page) {
    const shared_ptr<IFontLibrary> library = IFontLibrary::create(m_root.get());
    const CEDLU32String characters = U8StringToU32String(text);
    const auto countMissing = [&](const shared_ptr<IDOMFont>& font) {
        return std::ranges::count_if(characters, [&](char32_t character) {
            return character > U' ' && !library->getGlyphForUnicode(font, 0, character);
        });
    };
    const auto named = parseDefaultAppearanceFont(form.getDefaultAppearance(widget));
    const CEDLString name = named ? named->name : CEDLString();
    auto* const ownPage = dynamic_cast<CPage*>(&page);
    const shared_ptr<IDOMFont> embedded = ownPage ? loadEmbeddedFont(*widget, form, name, *ownPage) : nullptr;
    if (embedded && countMissing(embedded) == 0)
        return {embedded, true, false};
    shared_ptr<IDOMFont> font = m_fonts->findBase35Font(findStandardFontName(findFontName(form, name)));
    if (countMissing(font) && countMissing(m_fonts->getCJKFallbackFont()) < countMissing(font))
        font = m_fonts->getCJKFallbackFont();
    return {font, countMissing(font) == 0, bool(embedded)};
}

} // namespace DrunVexa
