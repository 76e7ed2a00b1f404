// This draws a widget's appearances from the values of its field.
#pragma once

#include "drunvexa/form.h"

#include "dom/nodes/domform.h"
#include "dom/nodes/domglyphs.h"
#include "dom/nodes/domgroup.h"
#include "dom/nodes/dompath.h"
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

// The parts of a normal appearance, for callers that move them or add to them. Each is null where there is no such
// part.
struct CFieldAppearanceParts {
    shared_ptr<DIZ::IDOMForm> form;     // Check boxes and radio buttons have several. This is that of the ticked state.
    shared_ptr<DIZ::IDOMPathNode> mark; // This is the cross or dot of a ticked one.
    shared_ptr<DIZ::IDOMGroup> text;    // It holds all that a text or choice field says.
    shared_ptr<DIZ::IDOMGlyphs> firstLine; // This is the first line of a text field.
};

CFieldAppearanceParts addFieldAppearances(const CFieldAppearanceRequest& request);

} // namespace DrunVexa
