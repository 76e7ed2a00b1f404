/*
 * Decides for each annotation of one page whether it stays live, is drawn into the page's content
 * or is dropped. applyPDFAAnnotationRules runs the loop: an annotation that can be seen goes to
 * CAnnotationRules::mend, which changes its flags and appearances in place, and one that mend
 * refuses is removed and handed to flattenAnnotationAppearance. The context with its printer and
 * the page are shared by all steps, and the printer's startPage is called before the first
 * drawing. What can't be kept is reported as a loss while the loop goes on.
 */
#include "drunvexa/pdfout/pdfaannotations.h"

#include "drunvexa/annotationprinter.h"
#include "drunvexa/attachedfiles.h"
#include "drunvexa/pdfdoc/forms/formdefaults.h"

#include "controller/attempt.h"
#include "controller/losses.h"
#include "dom/paint/domcolor.h"
#include "dom/nodes/domform.h"
#include "dom/nodes/domgroup.h"
#include "dom/nodes/dompage.h"

#include <algorithm>

using namespace DIZ;

namespace DrunVexa {

namespace {

using Appearance = IAnnotationAppearance;

// Told when drawing an appearance failed: by findOrMakeAppearance for markup annotations, by
// fixAppearances for form fields.
constexpr CLossKind lossUnseenAnnotation{"annotation has no appearance and can't be seen in the file",
                                         "annotations have no appearances and can't be seen in the file"};

constexpr CLossKind lossLiveAnnotation{"annotation breaks the rules of PDF/A and became a part of its page",
                                       "annotations break the rules of PDF/A and became parts of their pages"};

constexpr CLossKind lossHiddenComment{"comment is hidden, which PDF/A forbids, and was left out",
                                      "comments are hidden, which PDF/A forbids, and were left out"};

// The first group is refused in each part, the second only in part 1: a caret gives false for part
// 1 and true for part 2. A kind that is not listed is allowed, so a new kind that PDF/A forbids
// has to be added here.
bool isKindAllowed(IAnnotation::eAnnotationType kind, ePDFVersion version) {
    switch (kind) {
    case IAnnotation::e3D:
    case IAnnotation::eMovie:
    case IAnnotation::eProjection:
    case IAnnotation::eRedact:
    case IAnnotation::eRichMedia:
    case IAnnotation::eScreen:
    case IAnnotation::eSound:
    case IAnnotation::eOther:
        return false;
    case IAnnotation::eCaret:
    case IAnnotation::eFileAttachment:
    case IAnnotation::ePolygon:
    case IAnnotation::ePolyLine:
    case IAnnotation::eWatermark:
        return pdfAPart(version) > 1;
    default:
        return true;
    }
}

// Returns null if there is none. Readers draw an annotation without an appearance from its properties; in PDF/A they
// must not, so that drawing is made here.
shared_ptr<Appearance> findOrMakeAppearance(const CPDFAAnnotationContext& context, IAnnotation& annotation,
                                            IPage& page) {
    if (shared_ptr<Appearance> own = findNormalAppearance(annotation))
        return own;
    shared_ptr<Appearance> made;
    // Something is drawn only if the annotation has no appearance of any sort. With others
    // present, null is returned, and keepOneAppearance searches them itself.
    if (auto* markup = dynamic_cast<IMarkupAnnotation*>(&annotation); markup && annotation.getAppearances().empty()) {
        if (!attempt([&] { made = context.printer.drawMarkup(*markup, page); }))
            reportLoss(lossUnseenAnnotation);
    }
    return made;
}

// Returns false when the annotation shows nothing.
bool drawIntoPage(const CPDFAAnnotationContext& context, const shared_ptr<IAnnotation>& annotation, IPage& page) {
    const Rect rect = annotation->getRect();
    // Both sides must be positive, so a rectangle of 10 by 0 draws nothing. Written this way
    // round, the test also turns down sizes that are not numbers.
    if (!(rect.width > 0 && rect.height > 0))
        return false;
    // Groups are appended in the order of the calls, so a later annotation covers an earlier one.
    // All of them lie below the annotations that stay live, since viewers paint those over the
    // content.
    const shared_ptr<IDOMGroup> group = context.printer.draw(context.document, page, annotation);
    if (group)
        page.editContent()->appendChild(group);
    return !!group;
}

void flattenAnnotationAppearance(const CPDFAAnnotationContext& context, const shared_ptr<IAnnotation>& annotation,
                                 IPage& page) {
    // The loss of an attached file is told elsewhere. An empty check box draws nothing, but nobody can check it any
    // more.
    const bool isDrawn = drawIntoPage(context, annotation, page);
    const IAnnotation::eAnnotationType kind = annotation->getType();
    // A widget counts even if nothing was drawn, any other kind only if something was, and a file
    // attachment not at all.
    if ((isDrawn || kind == IAnnotation::eWidget) && kind != IAnnotation::eFileAttachment)
        reportLoss(lossLiveAnnotation);
}

// Keeps references to the context and the page, so both must outlive it. Its methods are const,
// yet they change annotations and may add content to the page.
class CAnnotationRules {
public:
    CAnnotationRules(const CPDFAAnnotationContext& context, IPage& page)
        : m_context(context), m_page(page), m_isFirstPart(context.options.version == ePDFA1b) {}

    // Returns false when the annotation can't stay.
    bool mend(const shared_ptr<IAnnotation>& annotation) const {
        // The helpers run first, because the checks further down read the rectangle and the
        // colours.
        if (annotation->getAppearances().empty())
            completeMarkupRect(*annotation);
        if (m_isFirstPart)
            completeHighlightColor(m_context.factory, *annotation);
        // PDF/A wants each annotation printed, and text notes kept at a fixed size and upright.
        // From part 2 on ToggleNoView must be off as well; in part 1 it stays as it was.
        uint32_t flags = annotation->getFlags() | IAnnotation::eFlagPrint;
        if (annotation->getType() == IAnnotation::eText)
            flags |= IAnnotation::eFlagNoZoom | IAnnotation::eFlagNoRotate;
        annotation->setFlags(m_isFirstPart ? flags : flags & ~uint32_t(IAnnotation::eFlagToggleNoView));
        // The order matters: fixAppearances changes the annotation, so it runs only after the kind
        // and the colours have passed. An annotation refused by those two still has its own
        // appearances when it is drawn into the page.
        if (!isKindAllowed(annotation->getType(), m_context.options.version) ||
            !isPDFAAnnotationColourAllowed(*annotation) || !fixAppearances(annotation))
            return false;
        // Part 1 has no transparency. This comes after fixAppearances, so that an appearance made
        // there is drawn while the annotation still has its former opacity.
        if (const auto markup = dynamicCast<IMarkupAnnotation>(annotation); markup && m_isFirstPart)
            markup->setOpacity(1);
        return true;
    }

private:
    // Readers take the colours of annotations for RGB.
    bool isPDFAAnnotationColourAllowed(IAnnotation& annotation) const {
        // Part 1 needs a target colour space here, as it is used without a test for null. With
        // three components any colour passes; with four, as for CMYK, an annotation that has a
        // colour is refused and ends up in the page's content.
        if (!m_isFirstPart || m_context.options.targetColorSpace->getNumComponents() == 3)
            return true;
        auto* line = dynamic_cast<ILineAnnotation*>(&annotation);
        auto* shape = dynamic_cast<IShapeAnnotation*>(&annotation);
        return !annotation.getColor() && !(line && line->getInteriorColor()) && !(shape && shape->getInteriorColor());
    }

    // Returns false only for check boxes and radio buttons whose appearances don't fit their
    // states. Everything else leaves with either no appearance or a single normal one.
    bool fixAppearances(const shared_ptr<IAnnotation>& annotation) const {
        const Rect rect = annotation->getRect();
        // A rectangle of 0 by 0 has no area, and neither has one with a negative side. One of 10
        // by 0 doesn't count, as a level line may have it.
        const bool hasNoArea = rect.width < 0 || rect.height < 0 || (rect.width == 0 && rect.height == 0);
        const IAnnotation::eAnnotationType kind = annotation->getType();
        // From part 2 on, annotations without area need no appearance. Popups and links are
        // treated so in part 1 too.
        if ((hasNoArea && !m_isFirstPart) || kind == IAnnotation::ePopup || kind == IAnnotation::eLink) {
            if (annotation->getAppearances().empty())
                return true;
            if (kind == IAnnotation::eLink) { // It stays a link, and the page shows what it showed.
                // This has to happen before clearAppearances, which takes away what is drawn here.
                drawIntoPage(m_context, annotation, m_page);
                annotation->setBorderStyle({0, CBorderStyle::eSolid, {}}); // Viewers would draw a border now.
            }
            annotation->clearAppearances();
            return true;
        }
        const auto widget = dynamicCast<IWidgetAnnotation>(annotation);
        // Readers draw such a field from its value, which would be lost to sight without an appearance.
        if (widget && !attempt([&] { m_context.printer.completeFieldAppearances(widget, m_page, m_context.form); }))
            reportLoss(lossUnseenAnnotation);
        const std::optional<CButton> button = getButton(widget);
        // Check boxes and radio buttons need an appearance for each state, so they can't be cut
        // down to one. Push buttons have no states and go the common way.
        if (button && !(button->flags & IFieldEntries::eFieldPushButton))
            return fixPDFAButtonAppearances(*annotation, *button);
        keepOneAppearance(*annotation, button ? getState(*annotation, *button) : CEDLString());
        return true;
    }

    // What the field says about a button: its flags, and the values that getState compares with
    // the names of the states.
    struct CButton {
        uint32_t flags;
        IFieldEntries::Texts values;
    };
    // Returns no value for what is no button.
    std::optional<CButton> getButton(const shared_ptr<IWidgetAnnotation>& widget) const {
        if (!widget)
            return std::nullopt;
        std::optional<CButton> button;
        // If this fails, the result stays empty and the widget is treated like any annotation that
        // is no button.
        attempt([&] {
            const bool isListed = m_context.form && m_context.form->hasWidget(widget);
            // A widget that the form doesn't list is looked up through a clone, so that the one on
            // the page isn't touched by the search.
            const auto asked = isListed ? widget : dynamicCast<IWidgetAnnotation>(widget->clone());
            const shared_ptr<IForm> form = findFormOf(m_context.factory, asked, m_page, m_context.form);
            if (form && form->getFieldType(asked) == IFieldEntries::eButton)
                button = {form->getFieldFlags(asked), form->getValue(asked)};
        });
        return button;
    }

    // Some writers tell the state only by the field's value.
    static CEDLString getState(IAnnotation& annotation, const CButton& button) {
        // The annotation's own state wins. Without one, the first appearance whose state is among
        // the field's values decides: with the value "Yes" and appearances for "Off" and "Yes",
        // the result is "Yes". If none matches it is "Off", so the result is never empty.
        if (const CEDLString state = annotation.getAppearanceState(); !state.empty())
            return state;
        for (const shared_ptr<Appearance>& appearance : annotation.getAppearances())
            if (const CEDLString state = appearance->getStateName();
                !state.empty() && std::ranges::count(button.values, state))
                return state;
        return "Off";
    }

    // The old appearances are cleared first, so the list passed in must be the caller's own and
    // not the one inside the annotation.
    static void replaceAppearances(IAnnotation& annotation, const CEDLString& state,
                                   const IAnnotation::Appearances& appearances) {
        annotation.clearAppearances();
        annotation.setAppearanceState(state);
        for (const shared_ptr<Appearance>& appearance : appearances)
            annotation.addAppearance(appearance);
    }

    static bool fixPDFAButtonAppearances(IAnnotation& annotation, const CButton& button) {
        IAnnotation::Appearances normal = annotation.getAppearances();
        // Appearances for the pressed button or the pointer above it are dropped; PDF/A allows
        // only the normal ones.
        std::erase_if(normal,
                      [](const auto& one) { return one->getAppearanceType() != Appearance::eAppearanceNormal; });
        const auto has = [&normal](const CEDLString& state) {
            return std::ranges::any_of(normal, [&](const auto& one) { return one->getStateName() == state; });
        };
        const CEDLString state = getState(annotation, button);
        // There must be two or more states, each with a name, and the current one must be among
        // them. "Yes" and "Off" pass with the state "Yes", while "Yes" alone fails. Nothing has
        // been changed on the annotation at this point, so it can still be drawn into the page.
        if (normal.size() < 2 || has({}) || !has(state))
            return false;
        replaceAppearances(annotation, state, normal);
        return true;
    }

    void keepOneAppearance(IAnnotation& annotation, const CEDLString& state) const {
        // The state is set before the search, which is given only the annotation. It is empty for
        // anything but a push button.
        if (!state.empty())
            annotation.setAppearanceState(state);
        shared_ptr<Appearance> shown = findOrMakeAppearance(m_context, annotation, m_page);
        for (const shared_ptr<Appearance>& other : annotation.getAppearances()) {
            // Second choice: the first normal appearance that belongs to no state.
            if (!shown && other->getAppearanceType() == Appearance::eAppearanceNormal && other->getStateName().empty())
                shown = other;
        }
        const Rect rect = annotation.getRect();
        // With nothing to show, an empty form of the annotation's size is used, so that the
        // annotation still has the appearance PDF/A asks for.
        const shared_ptr<IDOMForm> form =
            shown ? shown->getFormToRead()
                  : IDOMForm::create(m_context.factory, Matrix(), {0, 0, rect.width, rect.height});
        // Thousands of annotations may show one form.
        replaceAppearances(annotation, state,
                           {Appearance::createShared(m_context.factory, form, Appearance::eAppearanceNormal, state)});
    }

    const CPDFAAnnotationContext& m_context;
    IPage& m_page;
    const bool m_isFirstPart;
};

} // namespace

void applyPDFAAnnotationRules(const CPDFAAnnotationContext& context, IPage& page) {
    const CAnnotationRules rules(context, page);
    context.printer.startPage();
    for (const shared_ptr<IAnnotation>& annotation : page.getAnnotations()) {
        // Taken before mend, which changes the flags, and used again below for an annotation that
        // mend refused.
        const bool isSeen = annotationIsSeen(annotation->getFlags());
        if (isSeen && rules.mend(annotation))
            continue;
        page.removeAnnotation(annotation);
        reportFileOf(*annotation);
        if (isSeen)
            flattenAnnotationAppearance(context, annotation, page);
        // Replies to a comment are hidden on the page, while viewers list them beside it.
        else if (dynamicCast<IMarkupAnnotation>(annotation) && !annotation->getContents().empty())
            reportLoss(lossHiddenComment);
    }
}

} // namespace DrunVexa
