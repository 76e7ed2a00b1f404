// The XPS input: opens XPS and OpenXPS packages.
#pragma once

#include "drunvexa/input.h"

namespace DIZ {

// Registers the input's filter and its providers with the root's class factory.
void registerXPSinClasses(IEDLClassFactory& factory);

} // namespace DIZ

namespace DrunVexa {

// A path, or a stream with random access, is read by the directory of its archive, and its documents and pages are
// counted at once. Any other stream is read from start to end, and so is every stream when there is a progress monitor;
// with a monitor, only as far as the questions go.
class IXPSInput : public IInput {
public:
    // The format is eFormatXPS or eFormatOpenXPS.
    static shared_ptr<IXPSInput> create(const shared_ptr<CDrunVexa>& root, eFormat format,
                                        const shared_ptr<IProgressMonitor>& monitor);

    // Reads the stream from start to end, and only as far as the questions go.
    virtual shared_ptr<IDocumentAssembly> openSequential(const shared_ptr<DIZ::IInputStream>& stream) = 0;
};

} // namespace DrunVexa
