// This draws a widget's appearances from the values of its field.
#pragma once

#include "drunvexa/form.h"

#include "dom/nodes/domform.h"
#include "dom/nodes/domglyphs.h"
#include "dom/nodes/domgroup.h"
#include "dom/resources/domfont.h"

namespace DrunVexa {

// These are the arguments of IWidgetAnnotation::createBasicAppearances.
struct CFieldAppearanceRequest {
    DIZ::IEDLClassFactory* factory;
    shared_ptr<IWidgetAnnotation> widget;
    shared_ptr<IForm> form;
    CEDLString onState;
    shared_ptr<DIZ::IDOMFont> font;
    uint32_t faceIndex;
    float captionSize;
};

// The parts of a normal appearance, for callers that move them or add to them. All are null for check boxes and radio
// buttons.
struct CFieldAppearanceParts {
    shared_ptr<DIZ::IDOMForm> form;
    shared_ptr<DIZ::IDOMGroup> text;       // It holds all that a text or choice field says, and is null for push buttons.
    shared_ptr<DIZ::IDOMGlyphs> firstLine; // This is the first line of a text field, or null if it has no text.
};

CFieldAppearanceParts addFieldAppearances(const CFieldAppearanceRequest& request);

} // namespace DrunVexa
