/*
 * Implements the root object, which is the class factory for the rest and owns the session, the
 * image cache and the pools of jobs. Creation goes in two steps, a constructor and initialise,
 * which sets up factory, folders, session and pools in this order, as each needs those before it.
 * The destructor takes them down from the other end. After that the root serves names, fonts,
 * images and folders. One lock guards the folders and the font map, another the registry of pages
 * and form caches that clearCaches walks through.
 */
#include "drunvexa/drunvexa.h"

#include "drunvexa/root/imagecache.h"
#include "drunvexa/page.h"
#include "drunvexa/pdfdocumentstorage.h"
#include "drunvexa/xpsin/xpsinput.h"

#include "common/support/fontmap.h"
#include "controller/attempt.h"
#include "controller/edlerror.h"
#include "controller/values/edlhash.h"
#include "controller/streams/edlstream.h"
#include "controller/hostservices.h"
#include "controller/messages/litemessage.h"
#include "controller/messages/messagehandler.h"
#include "controller/streams/opensourcefiles.h"
#include "controller/text/textencoding.h"
#include "dom/resources/domfontopentype.h"
#include "dom/domhooks.h"
#include "dom/nodes/domnode.h"
#include "dom/domregister.h"
#include "dom/jobs/genericfilter.h"
#include "drun/domadapter/transparencycheck.h"
#include "drun/distillerjob.h"
#include "drun/drunpool.h"
#include "drun/pdfjob.h"
#include "drun/renderjob.h"
#include "platform/file.h"
#include "platform/memory.h"
#include "platform/paths.h"
#include "platform/random.h"
#include "transforms/colourapplicator.h"

#include <algorithm>
#include <cerrno>
#include <mutex>

using namespace DIZ;

namespace DrunVexa {

namespace {

// The caller's settings may not exceed these limits of 256 GiB and 32 GiB; initialise rejects
// larger ones.
constexpr uint64_t maxDiskBytes = uint64_t(256) << 30;
constexpr uint64_t maxMemoryBytes = uint64_t(32) << 30;
constexpr uint64_t nameLimit = 10'000;
constexpr const char* fontMapName = "FontMap";

// After a run with sudo, the folder or the map in it may belong to root. Fonts would then seem to be missing.
bool canKeepFontMap(const CEDLString& folder) {
    // A map that doesn't exist yet is no obstacle, as it can be made in a writable folder. One
    // that exists has to be writable itself.
    platform::file_info info;
    return platform::get_file_info(folder, info) && info.writable &&
           (!platform::get_file_info(platform::join_path(folder, fontMapName), info) || info.writable);
}

// The images of a banner take more than a session's usual 10 GB. Others need room on the disk, too.
uint64_t chooseDiskBytes(const CEDLString& directory) {
    constexpr uint64_t usual = uint64_t(10) << 30;
    platform::disk_space space;
    // Half of the free space is taken, within 10 and 256 GiB: 100 GiB free give 50, and 1 TiB
    // gives 256. With 12 GiB free the result is still 10, and so it is when the space can't be
    // found out.
    return platform::get_disk_space(directory, space) ? std::clamp(uint64_t(space.free_bytes) / 2, usual, maxDiskBytes)
                                                      : usual;
}

// The hooks below get a plain class factory, but need the root's own methods. Any factory other
// than a root is an error.
shared_ptr<IDrunVexa> asRoot(IEDLClassFactory* factory) {
    auto* root = dynamic_cast<IDrunVexa*>(factory);
    if (!root)
        throwError(errBadArguments);
    return root;
}

shared_ptr<IDOMNode> applyPatternColor(IEDLClassFactory* root, const shared_ptr<IDOMNode>& content,
                                       const shared_ptr<IDOMColor>& color) {
    bool changed = false;
    return IUncolouredTilingColourApplicator::create(asRoot(root), color)->transform(content, changed);
}

shared_ptr<IDOMFontOpenType> findInstalledFont(IEDLClassFactory* root, const CEDLString& name, uint32_t& faceIndex) {
    return asRoot(root)->getFontStream(name, faceIndex);
}

} // namespace

shared_ptr<IDrunVexa> IDrunVexa::create(const CEDLString& tempDirectory, const CEDLString& cacheDirectory,
                                        const CTempStoreSettings& tempStoreSettings) {
    // The root is owned before it is initialised, so if initialise throws, the destructor cleans
    // up what was made so far.
    shared_ptr<CDrunVexa> root(new CRCObjectSingle<CDrunVexa>);
    root->initialise(tempDirectory, cacheDirectory, tempStoreSettings);
    return root;
}

shared_ptr<CDrunVexa> getRoot(const shared_ptr<IDrunVexa>& root) {
    shared_ptr<CDrunVexa> own = dynamicCast<CDrunVexa>(root);
    if (!own)
        throwError(errBadArguments);
    return own;
}

CDrunVexa::CDrunVexa() : m_names(nameLimit) {
    // The check of opened source files is on unless this environment variable has a value.
    setOpenSourceFileCheck(dizGetEnv("DV_IGNORE_INPUT_OPENED_FILE_CHECK").empty());
}

// The pools and the image cache were made with the session, so they go before it.
CDrunVexa::~CDrunVexa() {
    // Names and objects of the session know the class factory: they go before it.
    m_renderPool.reset();
    m_pdfInputJobs.reset();
    m_distillerJobs.reset();
    m_names.clear();
    m_images.reset();
    m_session.reset();
    m_metaFactory.reset();
    // Only a folder that this root made is removed. The font map may lie in it, and has to go
    // first for the folder to be empty.
    if (!m_privateDirectory.empty()) {
        platform::remove_file(platform::join_path(m_privateDirectory, fontMapName));
        platform::remove_directory(m_privateDirectory);
    }
}

void CDrunVexa::initialise(const CEDLString& tempDirectory, const CEDLString& cacheDirectory,
                           const CTempStoreSettings& tempStoreSettings) {
    // The meta factory marks a root whose initialisation has begun. A second call is refused, even
    // if the first one failed after this was set.
    if (m_metaFactory)
        throwError(errUndefined);
    if (tempStoreSettings.diskBytes > maxDiskBytes || tempStoreSettings.memoryBytes > maxMemoryBytes)
        throwError(errBadArguments);
    m_tempStoreSettings = tempStoreSettings;
    m_metaFactory = createMetaFactory();
    if (!registerDOMClasses(m_metaFactory.get()))
        throwError(errUndefined);
    m_classFactory = m_metaFactory->getClassFactory(1, 0, 0, false);
    if (!m_classFactory)
        throwError(errUndefined);
    registerGenericFilter(*m_classFactory);
    registerXPSinClasses(*m_classFactory);
    m_classFactory->registerCreateFunction(CPDFDocumentStorage::classID, CPDFDocumentStorage::createObjectOfClass);
    static std::once_flag hooksSet;
    // The hooks belong to the whole process and are set by the first root. They are bound to no
    // root, but get one as an argument with each call.
    std::call_once(hooksSet, [] { domHooks = {applyPatternColor, checkBrushForTransparency, findInstalledFont}; });
    // The temporary folder comes first: the disk limit is measured on it, and the cache may have
    // to fall back to a folder inside it. The session then takes over both folder and limits.
    chooseTempDirectory(tempDirectory);
    // A limit of 0 leaves the choice to us.
    if (!m_tempStoreSettings.diskBytes)
        m_tempStoreSettings.diskBytes = chooseDiskBytes(m_tempDirectory);
    chooseCacheDirectory(cacheDirectory);
    m_session = createSession();
    m_images = std::make_unique<CImageCache>(m_session);
    m_renderPool = std::make_unique<CDrunPool<CRenderJob>>(m_session, CRenderJob::beginRenderJob);
    m_pdfInputJobs = std::make_unique<CPDFInputJobs>(m_session);
    m_distillerJobs = std::make_unique<CDistillerJobs>(m_session);
}

// The shared temporary folder may belong to another user, who could exchange the files that have a name in it.
const CEDLString& CDrunVexa::makePrivateDirectory(const CEDLString& base) {
    // The folder is made once; later calls return the same one, whatever base they give. If a name
    // is taken, another is tried, up to 100 times. Any other error would only come again, so it
    // ends the loop. After initialisation, callers hold m_folderLock.
    for (int attempt = 0; attempt < 100 && m_privateDirectory.empty(); ++attempt) {
        const CEDLString path = platform::join_path(base, "drunvexa-" + platform::make_uuid_text());
        if (platform::make_directory(path))
            m_privateDirectory = path;
        else if (errno != EEXIST)
            break;
    }
    if (m_privateDirectory.empty())
        throwError(errGeneral, "Could not create temporary directory inside " + base);
    return m_privateDirectory;
}

void CDrunVexa::chooseTempDirectory(const CEDLString& given) {
    const CEDLString base = given.empty() ? platform::temp_folder() : given;
    if (!platform::is_directory(base))
        throwError(errDirectoryNotFound, repairUtf8(base));
    m_tempDirectory = base;
    m_sharesTempDirectory = given.empty();
    // The probe shows at once, and not in the middle of a job, whether files can be made here. It
    // is closed at the end of this statement. A folder given by the caller is only checked for
    // being there.
    if (platform::file probe; m_sharesTempDirectory && !probe.open_temporary(base))
        throwError(errGeneral,
                   "Could not create temporary file inside " + base + " (" + platform::system_error_text(errno) + ")");
}

bool CDrunVexa::setTempDirectory(const CEDLString& directory) {
    CEDLLock lock(m_folderLock);
    // If the session refuses the folder, the flag stays as it was, and getTempDirectory can still
    // make a private one.
    if (!session().setTempDirectory(directory))
        return false;
    m_sharesTempDirectory = false;
    return true;
}

// Our own temporary files have no names, so they need no folder of their own, which a kill would leave behind. It is
// made for the first caller who asks where to put others.
bool CDrunVexa::getTempDirectory(CEDLString& directory) {
    CEDLLock lock(m_folderLock);
    if (m_sharesTempDirectory) {
        // If no private folder can be made, this throws before the flag is cleared, so the next
        // call tries again.
        session().setTempDirectory(makePrivateDirectory(m_tempDirectory));
        m_sharesTempDirectory = false;
    }
    return session().getTempDirectory(directory);
}

// Without a given folder, three places are tried in turn: the user's cache, the runtime folder,
// and a private folder among the temporary files. A given folder has to exist already.
void CDrunVexa::chooseCacheDirectory(const CEDLString& given) {
    m_cacheDirectory = given;
    if (given.empty()) {
        // A read-only home costs speed, not the run.
        const CEDLString cache = platform::cache_folder();
        m_cacheDirectory = platform::join_path(cache, "vexa");
        // The test for an empty cache path comes first, or a folder "vexa" could be made relative
        // to the current directory.
        if (cache.empty() || !platform::make_directories(m_cacheDirectory) || !canKeepFontMap(m_cacheDirectory))
            m_cacheDirectory = platform::runtime_folder();
        if (m_cacheDirectory.empty())
            m_cacheDirectory = makePrivateDirectory(m_tempDirectory);
    } else if (!platform::is_directory(given)) {
        throwError(errDirectoryNotFound, repairUtf8(given));
    }
    // File names are simply appended to this path, so it has to end in a slash. It isn't empty
    // here, as each way above leaves a folder in it.
    if (m_cacheDirectory.back() != '/')
        m_cacheDirectory += '/';
}

shared_ptr<CSession> CDrunVexa::createSession() {
    shared_ptr<CSession> session = createInstance<CSession>(m_classFactory, CSession::classID);
    if (!session)
        throwError(errUndefined);
    session->setFactory(this);
    session->setTempStoreParameters(m_tempStoreSettings.memoryBytes, m_tempStoreSettings.diskBytes,
                                    m_tempStoreSettings.blockSize);
    session->setTempDirectory(m_tempDirectory);
    // The first session is made while m_session is still null and keeps its own store. Later ones
    // share the store of the first.
    if (m_session)
        session->setTempStore(m_session->getTempStore());
    return session;
}

CSession& CDrunVexa::session() const {
    if (!m_session)
        throwError(errUndefined);
    return *m_session;
}

IEDLClassFactory& CDrunVexa::factory() const {
    if (!m_classFactory)
        throwError(errUndefined);
    return *m_classFactory;
}

shared_ptr<CMessageHandler> CDrunVexa::getMessageHandler() { return session().getMessageHandler(); }
shared_ptr<CLiteMessageHandler> CDrunVexa::getLiteMessageHandler() { return session().getLiteMessageHandler(); }

// The root is the factory itself and can't be given another, so each call throws.
bool CDrunVexa::setFactory(IEDLClassFactory*) { throwError(errUndefined); }

shared_ptr<IPDFName> CDrunVexa::getCachedName(const CEDLString& bytes) {
    uint64_t key = 0;
    hashBytes(bytes.data(), uint32_t(bytes.size()), key);
    shared_ptr<IPDFName> name;
    // Different names may have the same hash, so the bytes are compared, too. On a mismatch a new
    // name is made. Equal names may therefore be separate objects, and have to be compared by
    // value.
    if (m_names.contains(key, name) && name->getValue() == bytes)
        return name;
    name = IPDFName::createUncached(bytes);
    m_names.insert(key, name);
    return name;
}

void CDrunVexa::registerLoadedPage(CPage* page) {
    if (!page)
        throwError(errUndefined);
    // The registry holds plain pointers and keeps no page alive. A page has to unregister before
    // it is destroyed, or clearCaches would call into freed memory.
    CEDLLock lock(m_registryLock);
    m_loadedPages.insert(page);
}

void CDrunVexa::unregisterLoadedPage(CPage* page) {
    // This waits while clearCaches goes through the pages, so a page that unregisters first can't
    // vanish in the middle of the walk.
    CEDLLock lock(m_registryLock);
    m_loadedPages.erase(page);
}

void CDrunVexa::registerFormCache(IFormCache* cache) {
    if (!cache)
        throwError(errUndefined);
    // As with pages, the cache isn't owned and has to unregister before its end.
    CEDLLock lock(m_registryLock);
    m_formCaches.insert(cache);
}

void CDrunVexa::unregisterFormCache(IFormCache* cache) {
    CEDLLock lock(m_registryLock);
    m_formCaches.erase(cache);
}

shared_ptr<ICachedImageRows> CDrunVexa::getCachedImage(uint64_t key, const shared_ptr<IDOMImage>& source,
                                                       const shared_ptr<IImageFrame>& frame, bool immediate) {
    return m_images->getCachedImage(key, source, frame, immediate);
}
shared_ptr<IPDFImageDecompressor> CDrunVexa::getImageDecompressor(const IDOMPDFImage::Data& image) {
    return m_images->getImageDecompressor(image);
}
void CDrunVexa::evictSourceImages(uint64_t sourceSerial) {
    // A serial of 0 names no source.
    if (!sourceSerial)
        throwError(errBadArguments);
    m_images->evictSourceImages(sourceSerial);
}

CEDLString CDrunVexa::getFontMapPath() {
    // The lock is held while the map is built, so other threads wait for the finished file and
    // don't build it a second time.
    CEDLLock lock(m_folderLock);
    factory(); // throws before initialisation
    const auto build = [this] {
        CFontMap map(this, m_cacheDirectory + fontMapName);
        map.update();
        map.save();
        // This is set only after the map is saved, so a failed build is tried again. After a
        // success, this root doesn't update the map any more.
        m_fontMapBuilt = true;
    };
    // The disk may be full, but the one for temporary files may have room.
    if (!m_fontMapBuilt && !attempt(build)) {
        // The new folder stays in use for later calls. The second build isn't caught: if it fails
        // as well, the caller gets the error.
        m_cacheDirectory = makePrivateDirectory(m_tempDirectory) + "/";
        build();
    }
    return m_cacheDirectory + fontMapName;
}

bool CDrunVexa::hasFont(const CEDLString& name) { return CFontMap(this, getFontMapPath()).getFonts().contains(name); }

shared_ptr<IDOMFontOpenType> CDrunVexa::getFontStream(const CEDLString& name, uint32_t& faceIndex) {
    CFontMap map(this, getFontMapPath());
    auto font = map.getFonts().find(name);
    if (font == map.getFonts().end())
        throwError(errFontNotFound, name);
    // A negative index in the map becomes 0, the first face. If the font isn't found, the caller's
    // faceIndex is left untouched.
    faceIndex = uint32_t(std::max(font->second.faceIndex, 0));
    return IDOMFontOpenType::create(this, IInputStream::createFromFile(this, font->second.path));
}

void CDrunVexa::clearCaches() {
    m_renderPool->clear();
    m_pdfInputJobs->clear();
    m_distillerJobs->clear();
    m_images->clear();
    {
        // The lock covers only the walk through pages and form caches, and is released before
        // memory goes back to the system.
        CEDLLock lock(m_registryLock);
        // A busy page may be waiting for the registry, as when it is being cloned.
        for (CPage* page : m_loadedPages)
            page->releaseDOMContentUnlessBusy();
        for (IFormCache* cache : m_formCaches)
            cache->clearForms();
    }
    // This comes last, when all the caches above have let go of their memory.
    platform::return_freed_memory();
}

} // namespace DrunVexa
