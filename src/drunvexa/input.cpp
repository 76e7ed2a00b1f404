#include "drunvexa/input.h"

#include "drunvexa/drunvexa.h"

#include "controller/edlerror.h"

#include <span>

using namespace DIZ;

namespace DrunVexa {

namespace {

// Each format's module, once it is there.
constexpr std::span<const CInputRow> inputs;

} // namespace

shared_ptr<IInput> IInput::create(const shared_ptr<IDrunVexa>& root, int32_t format,
                                  const shared_ptr<IProgressMonitor>& monitor) {
    const shared_ptr<CDrunVexa> own = getRoot(root);
    for (const CInputRow& input : inputs) {
        if (input.format == format)
            return input.create(own, monitor);
    }
    throwError(errUnsupported);
}

void IInput::setParameter(const CEDLString&, const CEDLString&) { throwError(errGeneralConfiguration); }

} // namespace DrunVexa
