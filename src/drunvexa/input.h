// An input module opens files of one format as an assembly of documents.
#pragma once

#include "drunvexa/assembly.h"

namespace DrunVexa {

class IInput : public DIZ::IRCObject {
public:
    // Throws errUnsupported for a format that can't be read.
    static shared_ptr<IInput> create(const shared_ptr<IDrunVexa>& root, eFormat format,
                                     const shared_ptr<IProgressMonitor>& monitor = nullptr);

    // Opening builds no page yet. The assembly keeps what it needs, so the input may be released.
    virtual shared_ptr<IDocumentAssembly> open(const shared_ptr<DIZ::IInputStream>& stream) = 0;
    virtual shared_ptr<IDocumentAssembly> open(const CEDLString& path) = 0;
    shared_ptr<IDocumentAssembly> open(const CEDLWString& path);
    // With true, the caller promises to fetch the content of each page only once, so that the PCL5 and PRN inputs can
    // free it. The other inputs ignore this.
    virtual void setMode(bool /*mode*/) {}
    // With true, the caller promises only to draw the pages, which saves time: tagged content gets no groups for its
    // tags, characters without a glyph are left out, and images of PostScript jobs are compressed quickly rather than
    // well.
    virtual void setOnlyDraws(bool /*onlyDraws*/) {}
    // The caller promises to ask for no page behind this one, counted from 1 through all documents. An input that finds
    // its pages only by reading the whole file then ends there, and what follows isn't read.
    virtual void setLastPage(uint32_t /*page*/) {}
    // Throws errGeneralConfiguration for a key that this input doesn't know.
    virtual void setParameter(const CEDLString& key, const CEDLString& value);
};

} // namespace DrunVexa
