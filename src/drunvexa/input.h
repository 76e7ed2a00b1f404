// Input modules: each opens files of one format as an assembly of documents.
#pragma once

#include "drunvexa/assembly.h"

namespace DrunVexa {

// Shared by inputs and outputs.
enum eFormat : int32_t {
    eFormatPDF = 0,
    eFormatXPS = 1,
    eFormatPostScript = 2,
    eFormatEPS = 3,
    eFormatPCL5 = 5,
    eFormatPCLXL = 6,
    eFormatIJPDS = 7,
    eFormatPPML = 8,
    eFormatOpenXPS = 9,
    eFormatPRN = 10,
};

class IInput : public DIZ::IRCObject {
public:
    // Throws errUnsupported for a format that can't be read.
    static shared_ptr<IInput> create(const shared_ptr<IDrunVexa>& root, int32_t format,
                                     const shared_ptr<IProgressMonitor>& monitor = nullptr);

    // Nothing of the file is drawn yet. The assembly keeps what it needs of the input.
    virtual shared_ptr<IDocumentAssembly> open(const shared_ptr<DIZ::IInputStream>& stream) = 0;
    virtual shared_ptr<IDocumentAssembly> open(const CEDLString& path) = 0;
    shared_ptr<IDocumentAssembly> open(const CEDLWString& path);
    virtual void setMode(bool /*mode*/) {}
    // False: content gets no groups for its tags. For pages that are only drawn.
    virtual void setKeepTags(bool /*keep*/) {}
    // Throws errGeneralConfiguration for a key that this input doesn't know.
    virtual void setParameter(const CEDLString& key, const CEDLString& value);
};

// What an input module offers: one row for each format that it reads.
struct CInputRow {
    int32_t format;
    shared_ptr<IInput> (*create)(const shared_ptr<CDrunVexa>& root, const shared_ptr<IProgressMonitor>& monitor);
};

} // namespace DrunVexa
