// Pages of jobs that write documents. What they keep from page to page is in outputstate.h.
#pragma once

#include "drun/domadapter/painter.h"

namespace rip {
struct dist_form;
}

namespace DIZ::domadapter {

struct CDictBuilder;

// This one is enough for PostScript.
class COutputPainter : public CPainter {
public:
    using CPainter::CPainter;

    CPaintTask paintPage(IDOMFixedPage& page) override;
    CPaintTask paintCell(IDOMNode& cell) override;

protected:
    CPaintTask paintRun(IDOMNode* first, IDOMNode* end) override;
    // Tells the devices what the written page says about itself.
    virtual CPaintTask describePage(IDOMFixedPage& page);
};

class CPDFPainter final : public COutputPainter {
public:
    using COutputPainter::COutputPainter;

    CPaintTask paintNodes(IDOMNode* first) override;
    CPaintTask paintCell(IDOMNode& cell) override;
    // Writes an annotation's appearance as a form that no page paints. The numbers are those of the appearance stream
    // in the source document.
    CPaintTask writeAppearance(IDOMForm& form, int32_t number, int32_t generation);

private:
    // ----- pages, layers and tags (outputpage.cpp)
    CPaintTask describePage(IDOMFixedPage& page) override;
    CPaintTask paintTagged(IDOMGroup& group) override;

    // ----- forms (outputforms.cpp)
    CPaintTask paintFormInstance(IDOMFormInstance& instance) override;
    CPaintTask writeFormInstance(IDOMFormInstance& instance);
    CPaintTask placeForm(IDOMForm& form, bool isShared);
    // `group` is the form's only child if the XObject is to be that group itself, else null.
    CPaintTask captureForm(IDOMForm& form, Matrix matrix, IDOMTransparencyGroup* group, CDictBuilder& entries,
                           dist_form*& written);
    bool needsBigForms(IDOMNode* first) const;
    CPaintTask writeInBigForms(IDOMNode* first);
};

} // namespace DIZ::domadapter
