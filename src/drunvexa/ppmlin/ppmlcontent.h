// The content of marks as objects of the page model, opened once however many pages show it.
#pragma once

#include "drunvexa/ppmlin/ppmldata.h"

#include "drunvexa/document.h"

#include "controller/values/edlcache.h"
#include "controller/messages/progressmonitor.h"

#include <memory>
#include <mutex>
#include <unordered_map>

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
    Size size;                                        // It is in the page model's units, as the content lies.
    int32_t quarterTurns = 0;                         // Viewers turn the page clockwise by so many.
    shared_ptr<DIZ::IDOMTransparencyGroup> pageGroup; // It may be null.
};

// Content is either pages or an image. Many pages share it, so it must not be changed.
struct Content {
    std::vector<EmbeddedPage> pages;
    shared_ptr<DIZ::IDOMImage> image;
    uint64_t nodes = 0; // of all its pages
};

// Opens content and keeps what is used again. Programs of a page description language take an engine of their own, so
// several can be opened at once, before they are needed. One thread at a time may call it.
class CContentStore {
public:
    CContentStore(const shared_ptr<IDrunVexa>& root, const shared_ptr<IAbort>& abort, CPackage& package,
                  bool onlyDraws);
    ~CContentStore();

    // Each call tells the content's losses again, or throws the same error again if it can't be opened.
    std::shared_ptr<const Content> get(const ContentPiece& piece);

    uint64_t getPackageSize() const { return m_package.getSize(); }
    // False while what was prepared may take all the room that is meant for content.
    bool canPrepare() const { return m_prepared.size() * m_largestOwnCost < keptBytes; }
    // Has other threads open what only this page shows.
    void prepare(const std::shared_ptr<const PagePlan>& page);
    // Drops what was prepared and never asked for.
    void dropPrepared();

private:
    static constexpr uint64_t keptBytes = 256 << 20; // Content is weighed by the length of its file and its nodes.

    struct COpened;
    struct CQueue;
    class CHelper;
    class CPreparation;
    class CStop;
    struct CUnpacked;

    void callHelper();
    std::shared_ptr<COpened> takePrepared(const ContentPiece& piece); // Opens what nobody has prepared.
    std::shared_ptr<COpened> open(const ContentPiece& piece);
    void openImage(const ContentPiece& piece, COpened& opened);
    void openPage(const ContentPiece& piece, COpened& opened);
    void openAllPages(const ContentFile& file, COpened& opened);
    shared_ptr<DIZ::IRAInputStream> openFile(const ContentFile& file, COpened& opened);
    // Unpacks and checks a file only once whose frames are picked one by one.
    shared_ptr<DIZ::IRAInputStream> openFileAgain(const ContentFile& file, COpened& opened);
    shared_ptr<IDocumentAssembly> openAssembly(const ContentFile& file, COpened& opened);
    void takePage(IDocumentAssembly& assembly, uint32_t index, COpened& opened);

    const shared_ptr<IDrunVexa> m_root;
    const shared_ptr<CStop> m_abort;
    std::mutex m_packageLock;
    CPackage& m_package; // It is called under the lock.
    const bool m_onlyDraws;
    DIZ::CEDLCache<std::shared_ptr<COpened>> m_pieces;
    DIZ::CEDLCache<shared_ptr<IDocumentAssembly>> m_assemblies; // Single pages are picked from these files.
    DIZ::CEDLCache<std::shared_ptr<CUnpacked>> m_lastUnpacked;
    std::unordered_map<uint64_t, std::weak_ptr<CUnpacked>> m_unpacked; // All that pictures still use, by file.
    const std::shared_ptr<CQueue> m_queue;
    std::unordered_multimap<uint64_t, std::shared_ptr<CPreparation>> m_prepared;
    uint64_t m_largestOwnCost = 0; // of the content that only one page shows
};

} // namespace DrunVexa::ppml
