// An output module writes assemblies of documents in one format.
#pragma once

#include "drunvexa/configutils.h"
#include "drunvexa/input.h"
#include "drunvexa/outputfile.h"

#include "controller/losses.h"
#include "controller/streams/filestream.h"
#include "platform/workbudget.h"

#include <exception>
#include <functional>
#include <set>

namespace DIZ {
class IDOMFixedPage;
class IOutputStream;
} // namespace DIZ

namespace DrunVexa {

// These are the bits of a PDF document's permission word.
enum ePermission : uint32_t {
    ePermissionPrint = 4,
    ePermissionModify = 8,
    ePermissionCopy = 16,
    ePermissionAnnotate = 32,
    ePermissionFillForms = 256,
    ePermissionExtract = 512,
    ePermissionAssemble = 1024,
    ePermissionPrintWell = 2048,
    ePermissionUnchecked = 4092, // With all bits set, nothing is checked.
};

// A writer takes one page at a time. For each document call beginDocument, writePage for its pages and endDocument;
// then call finish. A call out of order throws errUndefined, and an abort throws errAborted.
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
    // A secured document is written only when it grants at least one of these permissions.
    virtual void setAllowedPermissions(uint32_t permissions) = 0;
    // Both, and the writers, throw errRead when a page comes from a file that couldn't be read at some point. Then no
    // file gets the name.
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
    // Does openWriter for a path by way of the one for a stream. The file gets its name when the writer has finished.
    shared_ptr<IOutputWriter> openFileWriter(const shared_ptr<IDrunVexa>& root,
                                             const shared_ptr<IDocumentAssembly>& assembly, const CEDLString& path);
};

// Pages that can't be read cost only themselves, unless there are no others.
class CPageFaults {
public:
    // Reads the next page. If the page is at fault, this tells the loss under the page's number and returns false. It
    // throws errRead if the page's file couldn't be read.
    bool read(IPage& page, DIZ::CLossKind loss, const std::function<void()>& readPage);
    // Counts a page that is written without being read.
    void passOver() { ++m_pages; }
    // Throws the first fault if all pages had one.
    void requireSoundPage() const;

private:
    uint32_t m_pages = 0, m_faulty = 0;
    std::exception_ptr m_first;
};

// The files that an output's documents and pages come from, and the temporary store that holds them meanwhile. An
// output that lacks what couldn't be read or kept must fail before its file gets a name.
class CSourceFiles {
public:
    CSourceFiles() = default; // It leaves out the store.
    explicit CSourceFiles(const shared_ptr<IDrunVexa>& root);
    // Throws errRead if the source's file couldn't be read at some point. The source may be null.
    void add(const shared_ptr<ISource>& source);
    // Does a part of the output's work, in which more is read. It throws errRead, too, or the error of a full store,
    // whatever else the work threw: that follows from what is missing. A file that has changed meanwhile is reported.
    template<class F> void watch(F&& work) const {
        try {
            work();
        } catch (...) {
            requireWhole();
            throw;
        }
        requireWhole();
    }

private:
    void requireWhole() const;
    static void requireWhole(const DIZ::IFileReadState& file);

    std::set<shared_ptr<DIZ::IFileReadState>> m_files;
    shared_ptr<DIZ::IEDLTempStore> m_tempStore; // It may be null.
    uint64_t m_refusedWrites = 0;               // as counted at the beginning
};

// Does the work of writeAssembly: it tells the monitor how many pages there are, opens a writer, and gives it all of
// them.
void writeDocuments(const shared_ptr<IDocumentAssembly>& assembly, const shared_ptr<IProgressMonitor>& monitor,
                    const std::function<shared_ptr<IOutputWriter>()>& openWriter);
// Visits the document's pages in order, but for those of which not even the size can be read.
void visitPages(IDocument& document, CPageFaults& faults, const std::function<void(const shared_ptr<IPage>&)>& visit);
// Writers prepare the content of a page's copy. If it can't be read the page stays blank, so that whatever leads to a
// later page still does. A page that was made without a size becomes a sheet of A4.
shared_ptr<DIZ::IDOMFixedPage> editForOutput(CPage& copy, CPageFaults& faults);
// Returns the budget of all that an output does with a page, from the first transform to the last byte. The page's
// source may be null.
platform::work_budget makePageBudget(const shared_ptr<ISource>& source);
// Outputs gather pages until the fonts of all are known. Of large maps and plans only a few may wait, or they would
// fill the memory.
class CGatheredNodes {
public:
    void add(DIZ::IDOMFixedPage& content);
    bool areMany() const { return m_count >= 1'000'000; } // They take some 250 MB.

private:
    size_t m_count = 0;
};
// The monitor may be null.
void throwIfAborted(const shared_ptr<IProgressMonitor>& monitor);

// Throws errSecurityPermissions when the assembly comes from a secured document that grants none of the permissions,
// and no subscriber to CEDLOutputFromEncryptedSourceMessage (controller/messages/litemessage.h) allows it all the same.
// Documents that were opened with the owner's password grant everything.
void checkOutputPermissions(const shared_ptr<IDocumentAssembly>& assembly, uint32_t permissions,
                            const shared_ptr<IDrunVexa>& root);
// Tells whether one of the requested permissions is granted. Revision 2 of the security handler had fewer bits, which
// stand for the later ones too.
bool isPermitted(uint32_t requested, uint32_t granted, uint32_t revision);

} // namespace DrunVexa
