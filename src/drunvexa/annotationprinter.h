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

private:
    using Appearance = shared_ptr<IAnnotationAppearance>; // null: there is nothing to draw

    Appearance findAppearance(const shared_ptr<IAnnotation>& annotation);
    void addFieldAppearance(const shared_ptr<IWidgetAnnotation>& widget);
    shared_ptr<DIZ::IDOMFont> chooseFont(const DIZ::CEDLString& resourceName, const DIZ::CEDLString& text);

    const shared_ptr<IDrunVexa> m_root;
    const shared_ptr<IStandardFonts> m_fonts;
};

} // namespace DrunVexa
