// The content of marks as objects of the page model, opened once however many pages show it.
#pragma once

#include "drunvexa/ppmlin/ppmldata.h"

#include "drunvexa/annotationprinter.h"

#include "controller/values/edlcache.h"
#include "controller/messages/progressmonitor.h"

#include <memory>

namespace DIZ {
class IDOMForm;
class IDOMImage;
class IDOMTransparencyGroup;
} // namespace DIZ

namespace DrunVexa {
class IDocumentAssembly;
class IPage;
} // namespace DrunVexa

namespace DrunVexa::ppml {

struct EmbeddedPage {
    shared_ptr<DIZ::IDOMForm> form;
    double height = 0;                                // It is in the page model's units.
    shared_ptr<DIZ::IDOMTransparencyGroup> pageGroup; // It may be null.
};

// Content is either pages or an image. Many pages share it, so it must not be changed.
struct Content {
    std::vector<EmbeddedPage> pages;
    shared_ptr<DIZ::IDOMImage> image;
};

// Opens content and keeps what is used again. One thread at a time may call it.
class CContentStore {
public:
    CContentStore(const shared_ptr<IDrunVexa>& root, const shared_ptr<IAbort>& abort, CPackage& package,
                  bool onlyDraws);
    ~CContentStore();

    // Each call tells the content's losses again, or throws the same error again if it can't be opened.
    std::shared_ptr<const Content> get(const ContentPiece& piece);

private:
    struct COpened;

    std::shared_ptr<COpened> open(const ContentPiece& piece);
    void openImage(const ContentPiece& piece, COpened& opened);
    void openPage(const ContentPiece& piece, COpened& opened);
    void openAllPages(const ContentFile& file, COpened& opened);
    shared_ptr<DIZ::IRAInputStream> openFile(const ContentFile& file, COpened& opened);
    shared_ptr<IDocumentAssembly> openAssembly(const ContentFile& file, COpened& opened);
    void takePage(IDocumentAssembly& assembly, uint32_t index, COpened& opened);

    const shared_ptr<IDrunVexa> m_root;
    const shared_ptr<IAbort> m_abort;
    CPackage& m_package;
    const bool m_onlyDraws;
    CAnnotationPrinter m_annotationPrinter;
    DIZ::CEDLCache<std::shared_ptr<COpened>> m_pieces;
    DIZ::CEDLCache<shared_ptr<IDocumentAssembly>> m_assemblies; // Single pages are picked from these files.
};

} // namespace DrunVexa::ppml
