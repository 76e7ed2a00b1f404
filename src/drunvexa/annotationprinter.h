// Draws the annotations that print, filled form fields among them, over the content of their page.
#pragma once

#include "drunvexa/document.h"
#include "drunvexa/standardfonts.h"

namespace DrunVexa {

class CAnnotationPrinter {
public:
    explicit CAnnotationPrinter(const shared_ptr<IDrunVexa>& root);
    ~CAnnotationPrinter();

    // Edits the page's content when it has any. What can't be drawn is reported as a loss.
    void print(IDocument& document, IPage& page);
    // Placed on the page and in its layers; null when there is nothing to draw. A field without an appearance gets one,
    // for which it must have the entries that it inherits, as those that print do.
    shared_ptr<DIZ::IDOMGroup> draw(IDocument& document, const shared_ptr<IAnnotation>& annotation);

private:
    using Appearance = shared_ptr<IAnnotationAppearance>; // null: there is nothing to draw

    Appearance findAppearance(const shared_ptr<IAnnotation>& annotation);
    void addFieldAppearance(const shared_ptr<IWidgetAnnotation>& widget);
    shared_ptr<DIZ::IDOMFont> chooseFont(const CEDLString& resourceName, const CEDLString& text);

    const shared_ptr<IDrunVexa> m_root;
    const shared_ptr<IStandardFonts> m_fonts;
};

} // namespace DrunVexa
