// Input modules: each opens files of one format as an assembly of documents.
#pragma once

#include "drunvexa/assembly.h"

namespace DrunVexa {

class IInput : public DIZ::IRCObject {
public:
    // Throws errUnsupported for a format that can't be read.
    static shared_ptr<IInput> create(const shared_ptr<IDrunVexa>& root, eFormat format,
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

} // namespace DrunVexa
