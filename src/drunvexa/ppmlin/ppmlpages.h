// Builds a page of the page model from its plan.
#pragma once

#include "drunvexa/ppmlin/ppmlcontent.h"

namespace DIZ {
class IDOMFixedPage;
}

namespace DrunVexa::ppml {

// Each call makes a new tree; only the content below it is shared.
shared_ptr<DIZ::IDOMFixedPage> buildPage(DIZ::IEDLClassFactory* factory, const PagePlan& plan, CContentStore& store);

} // namespace DrunVexa::ppml
