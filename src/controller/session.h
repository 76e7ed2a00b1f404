// The session that the SDK's root object makes, sets up and passes on to everybody.
#pragma once

#include "controller/edllock.h"
#include "controller/isession.h"
#include "controller/streams/tempstore.h"

namespace DIZ {

class CSession : public ISession {
public:
    static constexpr CClassID classID{"a83c1dbe-ee46-6e6c-082d-ffa95530880c"};

    CSession();
    ~CSession() override;

    const CClassID& getClassID() const override { return classID; }
    bool setFactory(IEDLClassFactory* factory) override;
    IEDLClassFactory* getFactory() override { return m_factory; }
    shared_ptr<CMessageHandler> getMessageHandler() override;
    shared_ptr<CLiteMessageHandler> getLiteMessageHandler() override;
    bool setTempDirectory(const CEDLString& directory) override;
    bool getTempDirectory(CEDLString& directory) override;
    bool setSecondDirectory(const CEDLString& directory) override;
    bool getSecondDirectory(CEDLString& directory) override;
    shared_ptr<IEDLTempStore> getTempStore() override;

    // Shares another session's store.
    void setTempStore(const shared_ptr<IEDLTempStore>& store);
    // A 0 keeps the present value, and limits are cut to whole blocks. After a change the next getTempStore makes a new
    // store; whoever holds the old one keeps using it.
    void setTempStoreParameters(uint64_t memoryLimit, uint64_t diskLimit, uint32_t blockSize);

private:
    // These are set while the root object sets the session up, and only read afterwards.
    IEDLClassFactory* m_factory = nullptr;
    CEDLString m_tempDirectory;
    CEDLString m_secondDirectory;

    CEDLCriticalSection m_lock; // It guards the members below.
    shared_ptr<CMessageHandler> m_messageHandler;
    shared_ptr<CLiteMessageHandler> m_liteMessageHandler;
    IEDLTempStore::Data m_tempStoreData;
    shared_ptr<IEDLTempStore> m_tempStore;
};

} // namespace DIZ
