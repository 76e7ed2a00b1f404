#include "controller/values/edlvector.h"

#include "controller/edlerror.h"

namespace DIZ {

void throwVectorAccessError() { throwError(errVectorAccess); }

} // namespace DIZ
