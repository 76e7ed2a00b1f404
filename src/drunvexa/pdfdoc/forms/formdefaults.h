// Fields that come from another document's form bring along what that form says for all of its fields.
#pragma once

#include "drunvexa/form.h"

namespace DrunVexa {

class IPage;

// Gives the form the resources of the source that it lacks, by whose names fields choose their fonts. The page's
// widgets, which are in the form already, get the source's default appearance and alignment where these have counted
// for them.
void takeFormDefaults(DIZ::IEDLClassFactory* factory, IForm& form, IForm& source, IPage& page);

// Aligns the widget's text as the form says, unless the widget or a field above it does.
void completeQuadding(const shared_ptr<IWidgetAnnotation>& widget, IForm& form);

} // namespace DrunVexa
