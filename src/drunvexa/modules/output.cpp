#include "drunvexa/output.h"

#include "drunvexa/drunvexa.h"
#include "drunvexa/pdfout/pdfoutput.h"
#include "drunvexa/psout/psoutput.h"
#include "drunvexa/source.h"
#include "drunvexa/xpsout/xpsoutput.h"
#include "drunvexa/stringconversion.h"

#include "controller/edlerror.h"
#include "controller/losses.h"
#include "controller/messages/litemessage.h"
#include "dom/documents/domsecurity.h"
#include "dom/nodes/dompage.h"

using namespace DIZ;

namespace DrunVexa {

namespace {

constexpr CLossKind lossPage{"page is missing or damaged and was left out",
                             "pages are missing or damaged and were left out"};
constexpr CLossKind lossContent{"page of the output is blank, since its content is damaged",
                                "pages of the output are blank, since their content is damaged"};

// Another writer, and the file that it writes to.
class CFileWriter : public IOutputWriter {
public:
    CFileWriter(IOutput& output, const shared_ptr<IDrunVexa>& root, const shared_ptr<IDocumentAssembly>& assembly,
                const CEDLString& path)
        : m_file(root, path), m_writer(output.openWriter(assembly, m_file.getStream())) {}

    void beginDocument(const shared_ptr<IDocument>& document) override { m_writer->beginDocument(document); }
    void endDocument() override { m_writer->endDocument(); }
    void writePage(const shared_ptr<IPage>& page) override { m_writer->writePage(page); }
    void finish() override {
        m_writer->finish();
        m_file.commit();
    }

private:
    COutputFile m_file;
    const shared_ptr<IOutputWriter> m_writer;
};

} // namespace

shared_ptr<IOutput> IOutput::create(const shared_ptr<IDrunVexa>& root, eFormat format,
                                    const shared_ptr<IProgressMonitor>& monitor) {
    getRoot(root);
    switch (format) {
    case eFormatPDF:
        return IPDFOutput::create(root, monitor);
    case eFormatPostScript:
        return IPSOutput::create(root, monitor);
    case eFormatXPS:
    case eFormatOpenXPS:
        return IXPSOutput::create(root, format == eFormatOpenXPS, monitor);
    default:
        throwError(errUnsupported);
    }
}

void IOutput::writeAssembly(const shared_ptr<IDocumentAssembly>& assembly, const CEDLWString& path) {
    writeAssembly(assembly, U16StringToU8String(path));
}

shared_ptr<IOutputWriter> IOutput::openWriter(const shared_ptr<IDocumentAssembly>& assembly, const CEDLWString& path) {
    return openWriter(assembly, U16StringToU8String(path));
}

shared_ptr<IOutputWriter> IOutput::openFileWriter(const shared_ptr<IDrunVexa>& root,
                                                  const shared_ptr<IDocumentAssembly>& assembly,
                                                  const CEDLString& path) {
    return new CRCObjectSingle<CFileWriter>(*this, root, assembly, path);
}

void throwIfAborted(const shared_ptr<IProgressMonitor>& monitor) {
    if (monitor && monitor->getAbort() && monitor->getAbort()->isAborted())
        throwError(errAborted);
}

void writeDocuments(const shared_ptr<IDocumentAssembly>& assembly, const shared_ptr<IProgressMonitor>& monitor,
                    const std::function<shared_ptr<IOutputWriter>()>& openWriter) {
    if (!assembly)
        throwError(errBadArguments);
    if (monitor && monitor->getProgressTick()) {
        uint32_t pages = 0;
        for (uint32_t i = 0, count = assembly->getNumDocuments(); i < count; ++i) {
            throwIfAborted(monitor);
            pages += assembly->getDocument(i)->getNumPages();
        }
        monitor->getProgressTick()->setPageCount(pages);
    }
    const shared_ptr<IOutputWriter> writer = openWriter();
    CPageFaults faults;
    auto* const own = dynamic_cast<CDocAssembly*>(assembly.get());
    for (uint32_t i = 0; assembly->documentExists(i); ++i) {
        shared_ptr<IDocument> document = assembly->getDocument(i);
        writer->beginDocument(document);
        visitPages(*document, faults, [&](const shared_ptr<IPage>& page) { writer->writePage(page); });
        writer->endDocument();
        document = nullptr;
        if (own)
            own->releaseDocument(i);
    }
    throwIfAborted(monitor);
    faults.requireSoundPage();
    writer->finish();
}

bool CPageFaults::read(IPage& page, CLossKind loss, const std::function<void()>& readPage) {
    ++m_pages;
    try {
        readPage();
        return true;
    } catch (const IEDLError& error) {
        if (!isPageFault(error))
            throw;
        if (auto* own = dynamic_cast<CPage*>(&page))
            CSourceFiles().add(own->getSource()); // What can't be read may be sound.
        if (m_faulty++ == 0)
            m_first = std::current_exception();
        reportLoss(loss, std::to_string(m_pages));
        return false;
    }
}

void CPageFaults::requireSoundPage() const {
    if (m_first && m_faulty == m_pages)
        std::rethrow_exception(m_first);
}

CSourceFiles::CSourceFiles(const shared_ptr<IDrunVexa>& root)
    : m_tempStore(root->getTempStore()), m_refusedWrites(m_tempStore->countRefusedWrites()) {}

void CSourceFiles::add(const shared_ptr<ISource>& source) {
    const shared_ptr<IFileReadState> file = source ? source->getReadState() : nullptr;
    if (!file)
        return;
    m_files.insert(file); // A caller who goes on after the error must not get a file, either.
    requireWhole(*file);
}

void CSourceFiles::requireWhole(const IFileReadState& file) {
    file.throwIfReadFailed();
    if (file.hasChanged())
        reportLoss(lossOfChange);
}

void CSourceFiles::requireWhole() const {
    for (const shared_ptr<IFileReadState>& file : m_files)
        requireWhole(*file);
    if (m_tempStore)
        m_tempStore->requireNoRefusalsSince(m_refusedWrites);
}

void visitPages(IDocument& document, CPageFaults& faults, const std::function<void(const shared_ptr<IPage>&)>& visit) {
    for (uint32_t index = 0; document.pageExists(index); ++index) {
        const shared_ptr<IPage> page = document.getPage(index);
        if (faults.read(*page, lossPage, [&] { page->getWidth(); }))
            visit(page);
    }
}

platform::work_budget makePageBudget(const shared_ptr<ISource>& source) {
    return platform::work_budget(source ? source->getInputBytes() : 0);
}

void CGatheredNodes::add(IDOMFixedPage& content) {
    const auto count = [this](const shared_ptr<IDOMNode>&) {
        ++m_count;
        return true;
    };
    content.walkTree(count, false, false);
}

shared_ptr<IDOMFixedPage> editForOutput(CPage& copy, CPageFaults& faults) {
    constexpr double unitsPerMillimetre = 96 / 25.4;
    if (!faults.read(copy, lossContent, [&] { copy.getContent(); }))
        copy.makeBlank();
    const shared_ptr<IDOMFixedPage> content = copy.editContent();
    if (!(content->getWidth() > 0))
        content->setWidth(210 * unitsPerMillimetre);
    if (!(content->getHeight() > 0))
        content->setHeight(297 * unitsPerMillimetre);
    return content;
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

// The host may know more than the file, such as that its user owns the document.
static bool doesHostAllow(IDrunVexa& root, uint32_t permissions) {
    CClassParams none;
    const shared_ptr<CLiteMessageHandler> messages = root.getLiteMessageHandler();
    const auto question = dynamicCast<CEDLOutputFromEncryptedSourceMessage>(
        messages->createMessage(CEDLOutputFromEncryptedSourceMessage::classID.words[3], &none));
    if (!question)
        return false;
    question->permissions = int32_t(permissions);
    messages->postMessage(question);
    return !question->denyOutput;
}

void checkOutputPermissions(const shared_ptr<IDocumentAssembly>& assembly, uint32_t permissions,
                            const shared_ptr<IDrunVexa>& root) {
    if (!assembly)
        throwError(errBadArguments);
    const auto security = dynamicCast<IDOMStandardPDFSecurityInfo>(assembly->getSequenceObject());
    if (!security || permissions == ePermissionUnchecked || security->hasOwnerAccess())
        return;
    if (!isPermitted(permissions, security->getPermissions(), security->getParameterB()) &&
        !doesHostAllow(*root, security->getPermissions()))
        throwError(errSecurityPermissions);
}

} // namespace DrunVexa
