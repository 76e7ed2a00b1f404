#include "drunvexa/annotationprinter.h"

#include "common/libfont/fontlibrary.h"
#include "controller/edlerror.h"
#include "controller/losses.h"
#include "dom/annotations/appearanceshapes.h"
#include "dom/paint/dombrush.h"
#include "dom/paint/domcolor.h"
#include "dom/resources/domfontopentype.h"
#include "dom/nodes/domform.h"
#include "dom/nodes/domgroup.h"
#include "dom/nodes/dompage.h"
#include "dom/nodes/dompath.h"
#include "drunvexa/stringconversion.h"

#include <algorithm>

using namespace DIZ;

namespace DrunVexa {

namespace {

constexpr CLossKind lossFieldText{"form field has characters that no standard font has",
                                  "form fields have characters that no standard font has"};

// Fields name their fonts by abbreviations, or by names that begin as the font's own does.
CEDLString findStandardFontName(const CEDLString& resourceName) {
    constexpr std::pair<std::string_view, const char*> names[] = {
        {"HeBo", "Helvetica-Bold"}, {"HeOb", "Helvetica-Oblique"}, {"TiRo", "Times-Roman"}, {"Times", "Times-Roman"},
        {"TiBo", "Times-Bold"},     {"TiIt", "Times-Italic"},      {"Cour", "Courier"},     {"CoBo", "Courier-Bold"},
    };
    for (const auto& [beginning, font] : names)
        if (resourceName.starts_with(beginning))
            return font;
    return "Helvetica";
}

double pixelsPerUnit(IWidgetAnnotation& widget) { return pointsToPageUnits * widget.getUserUnit(); }

// Chooses the size of a field's text, which the field leaves open, in whole units of the page.
int findFittingSize(IEDLClassFactory* factory, IWidgetAnnotation& widget, const shared_ptr<IDOMFont>& font,
                    const CEDLString& text) {
    constexpr double smallest = 4, largest = 12, margins = 4, lineSpacing = 1.2;
    const Rect rect = widget.getRect();
    const double unit = pixelsPerUnit(widget);
    double width = rect.width / unit, height = rect.height / unit;
    if (const auto look = widget.getAppearanceCharacteristics(); look && look->getRotation() % 180)
        std::swap(width, height);
    const shared_ptr<IFontLibrary> library = IFontLibrary::create(factory);
    double ems = 0;
    for (const char32_t character : U8StringToU32String(text))
        ems += library->getGlyphMetrics(font, 0, library->getGlyphForUnicode(font, 0, character)).advance;
    // Wrapped text fills its lines only in part.
    const bool wraps = widget.getFieldFlags().value_or(0) & IFieldEntries::eFieldMultiline;
    const double room = std::max(width - margins, 0.0) / std::max(ems, 1.0);
    const double size = wraps ? std::sqrt(room * height / (1.5 * lineSpacing)) : room;
    return int(std::clamp(std::min(size, height / lineSpacing), smallest, largest));
}

// The appearance that a text or choice field makes of itself has no border, and viewers show one.
void addFrame(IEDLClassFactory* factory, IWidgetAnnotation& widget) {
    const shared_ptr<IWidgetAppearanceCharacteristics> look = widget.getAppearanceCharacteristics();
    const double width = widget.getBorderStyle().width / pixelsPerUnit(widget);
    if (!look || !look->getBorderColor() || !(width > 0))
        return;
    const shared_ptr<IDOMForm> form = findNormalAppearance(widget)->getForm();
    const Rect frame = insetRect(form->getBounds(false, false), width / 2, width / 2);
    form->appendChild(IDOMPathNode::createStroked(factory, IDOMPathGeometry::createFromRect(factory, frame),
                                                  IDOMSolidColorBrush::create(factory, look->getBorderColor()),
                                                  Matrix(), nullptr, width));
}

} // namespace

CAnnotationPrinter::CAnnotationPrinter(const shared_ptr<IDrunVexa>& root)
    : m_root(root), m_fonts(IStandardFonts::create(root)) {}

CAnnotationPrinter::~CAnnotationPrinter() = default;

void CAnnotationPrinter::print(IDocument& document, IPage& page) {
    shared_ptr<IDOMFixedPage> content;
    for (const shared_ptr<IAnnotation>& annotation : page.getPrintingAnnotations()) {
        const shared_ptr<IDOMGroup> group = draw(document, page, annotation);
        if (!group)
            continue;
        if (!content)
            content = page.editContent();
        content->appendChild(group);
    }
    if (content)
        content->markTreeComplete();
}

shared_ptr<IDOMFixedPage> CAnnotationPrinter::takeContent(IDocument& document, IPage& page) {
    const shared_ptr<IDOMFixedPage> content = page.getContent();
    print(document, page);
    page.revert();
    page.releaseContent();
    return content;
}

shared_ptr<IDOMGroup> CAnnotationPrinter::draw(IDocument& document, IPage& page,
                                               const shared_ptr<IAnnotation>& annotation) {
    shared_ptr<IDOMGroup> group;
    try {
        if (const Appearance appearance = findAppearance(document, annotation))
            group = appearance->createPlacedGroup(annotation->getRect());
    } catch (const IEDLError& error) {
        if (error.getErrorCode() == errUnsupported)
            reportLoss(lossUndrawnAnnotation);
        else if (error.getErrorCode() != errPanic && error.getErrorCode() != errOutOfMemory)
            reportLoss(lossAnnotation);
        else
            throw;
    }
    if (group)
        group->setRenderTransform(concat(group->getRenderTransform(), getUprightTurn(*annotation, page.getRotate())));
    if (group && annotation->getOptionalContentDetails(nullptr))
        group->setOptionalContentDetails(annotation->getOptionalContentDetails(document.getOptionalContent().get()));
    return group;
}

CAnnotationPrinter::Appearance CAnnotationPrinter::findAppearance(IDocument& document,
                                                                  const shared_ptr<IAnnotation>& annotation) {
    if (annotation->getAppearances().empty()) {
        if (const auto markup = dynamicCast<IMarkupAnnotation>(annotation))
            return markup->generateAppearance();
        if (const auto widget = dynamicCast<IWidgetAnnotation>(annotation)) {
            // Only the copies that were taken for printing out of a PDF file have what they inherit.
            const bool isComplete = widget->getFieldType().has_value();
            const shared_ptr<IForm> form = isComplete ? IForm::create(m_root.get()) : document.getForm();
            if (isComplete)
                form->addWidget(widget->getReference());
            if (form && form->hasWidget(widget))
                drawField(widget, form);
        }
    }
    return findNormalAppearance(*annotation);
}

void CAnnotationPrinter::addFieldAppearances(const shared_ptr<IWidgetAnnotation>& widget,
                                             const shared_ptr<IForm>& form) {
    const auto copy = dynamicCast<IWidgetAnnotation>(widget->clone());
    drawField(copy, form);
    for (const Appearance& appearance : copy->getAppearances())
        widget->addAppearance(appearance);
    widget->setAppearanceState(copy->getAppearanceState());
}

// A push button has no value. It shows its caption.
void CAnnotationPrinter::drawPushButton(const shared_ptr<IWidgetAnnotation>& copy, const shared_ptr<IForm>& form) {
    const shared_ptr<IWidgetAppearanceCharacteristics> look = copy->getAppearanceCharacteristics();
    if (!look)
        return;
    const CEDLString caption = look->getNormalCaption();
    const CDefaultAppearanceFont named =
        parseDefaultAppearanceFont(form->getDefaultAppearance(copy)).value_or(CDefaultAppearanceFont());
    const shared_ptr<IDOMFont> font = chooseFont(named.name, caption);
    const double size = named.size > 0 ? named.size : findFittingSize(m_root.get(), *copy, font, caption);
    copy->createBasicAppearances(form, {}, font, 0, float(size * pixelsPerUnit(*copy)));
    addFrame(m_root.get(), *copy);
}

// The copy's default appearance may change, because it has to tell the size of the text.
void CAnnotationPrinter::drawField(const shared_ptr<IWidgetAnnotation>& copy, const shared_ptr<IForm>& form) {
    const bool isButton = form->getFieldType(copy) == IFieldEntries::eButton;
    if (isButton && form->getFieldFlags(copy) & IFieldEntries::eFieldPushButton)
        return drawPushButton(copy, form);
    const IFieldEntries::Texts values = form->getValue(copy);
    if (values.empty() || values.front().empty())
        return;
    if (isButton) {
        if (copy->getAppearanceState().empty())
            copy->setAppearanceState(values.front());
        if (values.front() != "Off")
            copy->createBasicAppearances(form, values.front(), nullptr, 0, 0);
        return;
    }
    const CEDLString appearance = form->getDefaultAppearance(copy);
    const CDefaultAppearanceFont named = parseDefaultAppearanceFont(appearance).value_or(CDefaultAppearanceFont());
    const shared_ptr<IDOMFont> font = chooseFont(named.name, values.front());
    if (named.size == 0) // of two fonts the first one counts
        copy->setDefaultAppearance("/F " + std::to_string(findFittingSize(m_root.get(), *copy, font, values.front())) +
                                   " Tf " + appearance);
    copy->createBasicAppearances(form, {}, font, 0, 0);
    addFrame(m_root.get(), *copy);
}

shared_ptr<IDOMFont> CAnnotationPrinter::chooseFont(const CEDLString& resourceName, const CEDLString& text) {
    const shared_ptr<IFontLibrary> library = IFontLibrary::create(m_root.get());
    const CEDLU32String characters = U8StringToU32String(text);
    const auto countMissing = [&](const shared_ptr<IDOMFont>& font) {
        return std::ranges::count_if(characters, [&](char32_t character) {
            return character > U' ' && !library->getGlyphForUnicode(font, 0, character);
        });
    };
    shared_ptr<IDOMFont> font = m_fonts->findBase35Font(findStandardFontName(resourceName));
    if (countMissing(font) && countMissing(m_fonts->getCJKFallbackFont()) < countMissing(font))
        font = m_fonts->getCJKFallbackFont();
    if (countMissing(font))
        reportLoss(lossFieldText);
    return font;
}

} // namespace DrunVexa
