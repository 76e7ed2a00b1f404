// Output modules: each writes assemblies of documents in one format.
#pragma once

#include "drunvexa/configutils.h"
#include "drunvexa/input.h"
#include "drunvexa/outputfile.h"

#include <functional>

namespace DIZ {
class IOutputStream;
}

namespace DrunVexa {

// The bits of a PDF document's permission word.
enum ePermission : uint32_t {
    ePermissionPrint = 4,
    ePermissionModify = 8,
    ePermissionCopy = 16,
    ePermissionAnnotate = 32,
    ePermissionFillForms = 256,
    ePermissionExtract = 512,
    ePermissionAssemble = 1024,
    ePermissionPrintWell = 2048,
    ePermissionUnchecked = 4092, // all of them: nothing is checked
};

// Page by page: for each document beginDocument, its pages, endDocument; finish last. Calls out of order throw
// errUndefined, an abort errAborted.
class IOutputWriter : public DIZ::IRCObject {
public:
    virtual void beginDocument(const shared_ptr<IDocument>& document) = 0;
    virtual void endDocument() = 0;
    virtual void writePage(const shared_ptr<IPage>& page) = 0;
    virtual void finish() = 0;
};

class IOutput : public DIZ::IRCObject {
public:
    // Throws errUnsupported for a format that can't be written.
    static shared_ptr<IOutput> create(const shared_ptr<IDrunVexa>& root, eFormat format,
                                      const shared_ptr<IProgressMonitor>& monitor = nullptr);

    // Unknown presets, keys and values throw errGeneralConfiguration.
    virtual void setPreset(const CEDLString& name) = 0;
    virtual void setParameter(const CEDLString& key, const CEDLString& value) = 0;
    // The document is written when its owner granted one of these.
    virtual void setAllowedPermissions(uint32_t permissions) = 0;
    virtual void writeAssembly(const shared_ptr<IDocumentAssembly>& assembly,
                               const shared_ptr<DIZ::IOutputStream>& stream) = 0;
    virtual void writeAssembly(const shared_ptr<IDocumentAssembly>& assembly, const CEDLString& path) = 0;
    virtual shared_ptr<IOutputWriter> openWriter(const shared_ptr<IDocumentAssembly>& assembly,
                                                 const shared_ptr<DIZ::IOutputStream>& stream) = 0;
    virtual shared_ptr<IOutputWriter> openWriter(const shared_ptr<IDocumentAssembly>& assembly,
                                                 const CEDLString& path) = 0;

    void writeAssembly(const shared_ptr<IDocumentAssembly>& assembly, const CEDLWString& path);
    shared_ptr<IOutputWriter> openWriter(const shared_ptr<IDocumentAssembly>& assembly, const CEDLWString& path);

protected:
    // openWriter for a path, by the one for a stream. The file gets its name when the writer has finished.
    shared_ptr<IOutputWriter> openFileWriter(DIZ::IEDLClassFactory* factory,
                                             const shared_ptr<IDocumentAssembly>& assembly, const CEDLString& path);
};

// The work of writeAssembly: tells the monitor how many pages there are, opens a writer, and gives it all of them.
void writeDocuments(const shared_ptr<IDocumentAssembly>& assembly, const shared_ptr<IProgressMonitor>& monitor,
                    const std::function<shared_ptr<IOutputWriter>()>& openWriter);
// The monitor may be null.
void throwIfAborted(const shared_ptr<IProgressMonitor>& monitor);

// Throws errSecurityPermissions when the secured document that the assembly comes from grants none of them.
void checkOutputPermissions(const shared_ptr<IDocumentAssembly>& assembly, uint32_t permissions);
// Revision 2 had fewer bits: what it grants stands for the later ones.
bool isPermitted(uint32_t requested, uint32_t granted, uint32_t revision);

} // namespace DrunVexa
