// The printer draws the annotations that have the Print flag, filled form fields among them, over the content of their
// page.
#pragma once

#include "drunvexa/document.h"
#include "drunvexa/standardfonts.h"
#include "platform/workbudget.h"

namespace DrunVexa {

inline constexpr DIZ::CLossKind lossUndrawnAnnotation{"annotation has no appearance and was left out",
                                                      "annotations have no appearances and were left out"};

class CAnnotationPrinter {
public:
    explicit CAnnotationPrinter(const shared_ptr<IDrunVexa>& root);
    ~CAnnotationPrinter();

    // Edits the page's content when there is something to print. An annotation that can't be drawn is reported as a
    // loss.
    void print(IDocument& document, IPage& page);
    // Returns the page's content with what prints of its annotations. It is the caller's own, to change and to release:
    // the page keeps only its edits, and neither sees nor loses any by this.
    shared_ptr<DIZ::IDOMFixedPage> takeContent(IDocument& document, IPage& page);

    // The functions below serve one annotation. Those of a page share a budget of work, which begins here.
    void startPage();
    // Returns the annotation's appearance, placed on the page and in its layers, or null when there is nothing to draw.
    // One that doesn't turn with its page stands upright on the page as it is shown.
    // A field without an appearance gets one. What it inherits is taken from the document's form, unless the annotation
    // carries that itself, as the results of IPage::getPrintingAnnotations do for a PDF file.
    shared_ptr<DIZ::IDOMGroup> draw(IDocument& document, IPage& page, const shared_ptr<IAnnotation>& annotation);

    // Programs that fill in forms may leave the fields' appearances as they were, and have the form say that viewers
    // must draw new ones. This tells whether it does.
    static bool fieldsNeedAppearances(IDocument& document);

    // Gives a field that has no appearance, or an outdated one of that sort, appearances that show its value or
    // caption, and its box, if it has any. The document's form may be null, or not list the field.
    void completeFieldAppearances(const shared_ptr<IWidgetAnnotation>& widget, IPage& page,
                                  const shared_ptr<IForm>& documentForm);

    // Draws a comment that comes without a picture of itself. Stamps, carets and attached files throw errUnsupported.
    shared_ptr<IAnnotationAppearance> drawMarkup(IMarkupAnnotation& markup, IPage& page);

private:
    using Appearance = shared_ptr<IAnnotationAppearance>; // It is null when there is nothing to draw.

    std::vector<shared_ptr<DIZ::IDOMGroup>> drawAll(IDocument& document, IPage& page);
    // If nobody else has the annotation, its appearance is taken and not copied.
    shared_ptr<DIZ::IDOMGroup> draw(IDocument& document, IPage& page, shared_ptr<IAnnotation> annotation,
                                    const shared_ptr<IForm>& currentForm);
    Appearance findAppearance(const shared_ptr<IAnnotation>& annotation, const shared_ptr<IForm>& currentForm,
                              IDocument& document, IPage& page);
    // Tells whether the appearances that the field has, if any, aren't what it should show.
    bool needsDrawing(const shared_ptr<IWidgetAnnotation>& widget, IForm& form, IPage& page, bool formNeedsAppearances);
    // Replaces the copy's appearances.
    void drawField(const shared_ptr<IWidgetAnnotation>& copy, const shared_ptr<IForm>& form, IPage& page);
    void drawPushButton(const shared_ptr<IWidgetAnnotation>& copy, const shared_ptr<IForm>& form, IPage& page);
    // Tells whether the field shows another text than its value.
    bool isOutdated(const shared_ptr<IWidgetAnnotation>& widget, IForm& form, IPage& page);

    struct CFoundFont {
        shared_ptr<DIZ::IDOMFont> font;
        bool isComplete;    // It has all characters of the text.
        bool isReplacement; // The field's own font is embedded, and lacks some of them.
    };
    CFoundFont findFont(const shared_ptr<IWidgetAnnotation>& widget, IForm& form, const CEDLString& text, IPage& page);
    // Reports the loss of the characters that the font lacks.
    shared_ptr<DIZ::IDOMFont> chooseFont(const shared_ptr<IWidgetAnnotation>& widget, IForm& form,
                                         const CEDLString& text, IPage& page);

    // Counts work of the current page. Throws errTooMuchWork when the annotations of a page take too much.
    void spend(uint64_t units);

    const shared_ptr<IDrunVexa> m_root;
    const shared_ptr<IStandardFonts> m_fonts;
    platform::work_budget m_budget;
};

} // namespace DrunVexa
