// This draws a widget's appearances from the values of its field.
#pragma once

#include "drunvexa/form.h"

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

void addFieldAppearances(const CFieldAppearanceRequest& request);

} // namespace DrunVexa
