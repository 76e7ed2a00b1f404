// Draws the annotations that print, filled form fields among them, over the content of their page.
#pragma once

#include "drunvexa/document.h"
#include "drunvexa/standardfonts.h"

class CAnnotationPrinter {
public:
    explicit CAnnotationPrinter(const DIZ::shared_ptr<DrunVexa::IDrunVexa>& root);
    ~CAnnotationPrinter();

    // Edits the page's content when it has any. What can't be drawn is reported as a loss.
    void print(DrunVexa::IDocument& document, DrunVexa::IPage& page);

private:
    using Appearance = DIZ::shared_ptr<DrunVexa::IAnnotationAppearance>; // null: there is nothing to draw

    Appearance findAppearance(const DIZ::shared_ptr<DrunVexa::IAnnotation>& annotation);
    void addFieldAppearance(const DIZ::shared_ptr<DrunVexa::IWidgetAnnotation>& widget);
    DIZ::shared_ptr<DIZ::IDOMFont> chooseFont(const DIZ::CEDLString& resourceName, const DIZ::CEDLString& text);

    const DIZ::shared_ptr<DrunVexa::IDrunVexa> m_root;
    const DIZ::shared_ptr<DrunVexa::IStandardFonts> m_fonts;
};
