#include "drunvexa/input.h"

#include "drunvexa/drunvexa.h"
#include "drunvexa/pcl5in/pcl5input.h"
#include "drunvexa/pclxlin/pxlinput.h"
#include "drunvexa/pdfin/pdfinput.h"
#include "drunvexa/ppmlin/ppmlinput.h"
#include "drunvexa/prnin/prninput.h"
#include "drunvexa/psin/psinput.h"
#include "drunvexa/stringconversion.h"
#include "drunvexa/xpsin/xpsinput.h"

#include "controller/edlerror.h"

using namespace DIZ;

namespace DrunVexa {

namespace {

template<class T>
shared_ptr<IInput> create(const shared_ptr<CDrunVexa>& root, const shared_ptr<IProgressMonitor>& monitor) {
    return T::create(root, monitor);
}

template<bool isEPS>
shared_ptr<IInput> createPSInput(const shared_ptr<CDrunVexa>& root, const shared_ptr<IProgressMonitor>& monitor) {
    return IPSInput::create(root, isEPS, monitor);
}

template<eFormat format>
shared_ptr<IInput> createXPS(const shared_ptr<CDrunVexa>& root, const shared_ptr<IProgressMonitor>& monitor) {
    return IXPSInput::create(root, format, monitor);
}

struct CInputRow {
    eFormat format;
    shared_ptr<IInput> (*create)(const shared_ptr<CDrunVexa>& root, const shared_ptr<IProgressMonitor>& monitor);
};

// clang-format off
constexpr CInputRow inputs[] = {
    {eFormatEPS, createPSInput<true>},
    {eFormatOpenXPS, createXPS<eFormatOpenXPS>},
    {eFormatPCL5, create<IPCL5Input>},
    {eFormatPCLXL, create<IPCLXLInput>},
    {eFormatPDF, create<IPDFInput>},
    {eFormatPPML, create<IPPMLInput>},
    {eFormatPRN, create<IPRNInput>},
    {eFormatPostScript, createPSInput<false>},
    {eFormatXPS, createXPS<eFormatXPS>},
};
// clang-format on

} // namespace

shared_ptr<IInput> IInput::create(const shared_ptr<IDrunVexa>& root, eFormat format,
                                  const shared_ptr<IProgressMonitor>& monitor) {
    const shared_ptr<CDrunVexa> own = getRoot(root);
    for (const CInputRow& input : inputs) {
        if (input.format == format)
            return input.create(own, monitor);
    }
    throwError(errUnsupported);
}

shared_ptr<IDocumentAssembly> IInput::open(const CEDLWString& path) { return open(U16StringToU8String(path)); }

void IInput::setParameter(const CEDLString&, const CEDLString&) { throwError(errGeneralConfiguration); }

} // namespace DrunVexa
