/*
 * Holds what the parts of one session share: the factory, two directories, two message handlers
 * and a temp store. Handlers and store are made on first request, under the lock, so that threads
 * asking at once get the same object. The factory and the temporary directory must be set before
 * the store is asked for, unlike the handlers, which need neither.
 */
#include "controller/session.h"

#include "controller/edlerror.h"
#include "controller/messages/litemessage.h"
#include "controller/messages/messagehandler.h"

namespace DIZ {

namespace {

// Serves setters and getters alike, as the getters pass the caller's string as the member. An
// empty source gives false and leaves the target as it was, so a directory that is set can't be
// cleared this way.
bool setDirectory(CEDLString& member, const CEDLString& directory) {
    if (directory.empty())
        return false;
    member = directory;
    return true;
}

} // namespace

CSession::CSession() = default;
CSession::~CSession() = default;

bool CSession::setFactory(IEDLClassFactory* factory) {
    m_factory = factory;
    return true;
}

shared_ptr<CMessageHandler> CSession::getMessageHandler() {
    CEDLLock lock(m_lock);
    if (!m_messageHandler) {
        m_messageHandler = new CRCObjectSingle<CMessageHandler>;
        m_messageHandler->attachSession(this);
    }
    return m_messageHandler;
}

shared_ptr<CLiteMessageHandler> CSession::getLiteMessageHandler() {
    CEDLLock lock(m_lock);
    if (!m_liteMessageHandler) {
        m_liteMessageHandler = new CRCObjectSingle<CLiteMessageHandler>;
        m_liteMessageHandler->attachSession(this);
    }
    return m_liteMessageHandler;
}

bool CSession::setTempDirectory(const CEDLString& directory) { return setDirectory(m_tempDirectory, directory); }
bool CSession::setSecondDirectory(const CEDLString& directory) { return setDirectory(m_secondDirectory, directory); }
bool CSession::getTempDirectory(CEDLString& directory) { return setDirectory(directory, m_tempDirectory); }
bool CSession::getSecondDirectory(CEDLString& directory) { return setDirectory(directory, m_secondDirectory); }

shared_ptr<IEDLTempStore> CSession::getTempStore() {
    if (m_tempDirectory.empty())
        throwError(errGeneral, "Attempting to get the temp store when the temporary directory is not set");
    if (!m_factory)
        throwError(errGeneral, "Attempting to get the temp store when the factory is not present");
    CEDLLock lock(m_lock);
    if (!m_tempStore) {
        // The directory and factory are copied into the data only here, when a store is made. A
        // store that was handed in by setTempStore is returned without using them.
        m_tempStoreData.tempDirectory = m_tempDirectory;
        m_tempStoreData.factory = m_factory;
        m_tempStore = IEDLTempStore::create(m_tempStoreData);
        if (!m_tempStore)
            throwError(errGeneral, "Failed to initialize the temp store");
    }
    return m_tempStore;
}

void CSession::setTempStore(const shared_ptr<IEDLTempStore>& store) {
    if (!store)
        throwError(errBadArguments);
    CEDLLock lock(m_lock);
    m_tempStore = store;
}

void CSession::setTempStoreParameters(uint64_t memoryLimit, uint64_t diskLimit, uint32_t blockSize) {
    CEDLLock lock(m_lock);
    IEDLTempStore::Data& data = m_tempStoreData;
    // The block size is settled first, as both limits are cut by it. A limit that is kept is cut
    // as well: 1000 with a new block size of 300 becomes 900.
    blockSize = blockSize ? blockSize : data.blockSize;
    memoryLimit = memoryLimit ? memoryLimit : data.memoryLimit;
    diskLimit = diskLimit ? diskLimit : data.diskLimit;
    memoryLimit -= memoryLimit % blockSize;
    diskLimit -= diskLimit % blockSize;
    // The comparison uses the cut values, so a call that changes nothing in effect keeps the
    // present store. Otherwise the store is dropped, even one shared by setTempStore.
    if (memoryLimit == data.memoryLimit && diskLimit == data.diskLimit && blockSize == data.blockSize)
        return;
    data.memoryLimit = memoryLimit;
    data.diskLimit = diskLimit;
    data.blockSize = blockSize;
    m_tempStore.reset();
}

} // namespace DIZ
