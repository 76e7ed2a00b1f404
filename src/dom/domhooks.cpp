#include "dom/domhooks.h"

#include "dom/resources/domfontopentype.h"

#include "controller/edlerror.h"

namespace DIZ {

CDOMHooks domHooks;

shared_ptr<IDOMFontOpenType> findFontByName(IEDLClassFactory* factory, const CEDLString& name, uint32_t& faceIndex) {
    if (!factory)
        throwError(errBadArguments);
    if (!domHooks.findFontByName)
        throwError(errUnsupported);
    return domHooks.findFontByName(factory, name, faceIndex);
}

} // namespace DIZ
