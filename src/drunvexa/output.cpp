#include "drunvexa/output.h"

#include "drunvexa/drunvexa.h"

#include "controller/edlerror.h"
#include "dom/domsecurity.h"

using namespace DIZ;

namespace DrunVexa {

shared_ptr<IOutput> IOutput::create(const shared_ptr<IDrunVexa>& root, int32_t, const shared_ptr<IProgressMonitor>&) {
    getRoot(root);
    throwError(errUnsupported); // no format has a writer yet
}

bool isPermitted(uint32_t requested, uint32_t granted, uint32_t revision) {
    const bool old = revision == 2;
    const auto asks = [requested](uint32_t permission) { return (requested & permission) != 0; };
    const auto has = [granted](uint32_t permissions) { return (granted & permissions) != 0; };
    constexpr uint32_t plain = ePermissionPrint | ePermissionModify | ePermissionCopy | ePermissionAnnotate;
    return has(requested & plain) ||
           (asks(ePermissionPrintWell) && has(old ? ePermissionPrint : ePermissionPrintWell)) ||
           (asks(ePermissionFillForms) && (has(ePermissionAnnotate) || (old && has(ePermissionModify)) ||
                                           (revision >= 3 && has(ePermissionFillForms)))) ||
           (asks(ePermissionExtract) && has(old ? ePermissionCopy : ePermissionCopy | ePermissionExtract)) ||
           (asks(ePermissionAssemble) && has(old ? ePermissionModify : ePermissionModify | ePermissionAssemble));
}

void checkOutputPermissions(const shared_ptr<IDocumentAssembly>& assembly, uint32_t permissions) {
    if (!assembly)
        throwError(errBadArguments);
    const auto security = dynamicCast<IDOMStandardPDFSecurityInfo>(assembly->getSequenceObject());
    if (!security || permissions == ePermissionUnchecked || security->hasOwnerAccess())
        return;
    if (!isPermitted(permissions, security->getPermissions(), security->getParameterB()))
        throwError(errSecurityPermissions);
}

} // namespace DrunVexa
