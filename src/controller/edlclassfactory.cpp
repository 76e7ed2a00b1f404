/*
 * Creates objects by class ID through registered functions and keeps the factories of the process.
 * createMetaFactory makes the meta factory, which sets up the thread pool and owns the class
 * factories under three-part keys. A class factory registers the foundation's classes in its
 * constructor and accepts more later. Its createObject looks up a function under the lock and
 * calls it, and getSingleton uses createObject for the first request and then returns the stored
 * object.
 */
#include "controller/edlclassfactory.h"

#include "controller/edllock.h"
#include "controller/streams/filestream.h"
#include "controller/values/hashtable.h"
#include "controller/hostservices.h"
#include "controller/session.h"
#include "controller/streams/streamclasses.h"
#include "controller/messages/threadpool.h"
#include "controller/values/valueclasses.h"

#include <mutex>
#include <vector>

namespace DIZ {

namespace {

// Every factory knows the foundation's classes: these, the streams and the values. Modules above it register theirs
// with the default factory.
constexpr CClassRow ownClasses[] = {
    {CSession::classID, createClass<CSession>},
    {CFileStreamParams::classID, CFileStreamParams::create},
    {CFileStreamWithCallbackParams::classID, CFileStreamWithCallbackParams::create},
    {COutputFileStreamParams::classID, COutputFileStreamParams::create},
};

// The lock must allow the same thread to enter again, because getSingleton holds it while
// createObject takes it.
class CEDLClassFactory final : public IEDLClassFactory {
public:
    CEDLClassFactory() {
        registerClasses(ownClasses);
        registerClasses(streamClasses());
        registerClasses(getValueClasses());
    }
    ~CEDLClassFactory() override {
        // Elements are popped one by one because the vector's own destructor promises no order.
        while (!m_singletons.empty()) // A later one may use an earlier one.
            m_singletons.pop_back();
    }

    bool registerClassName(const CEDLString& name, const CClassID& classID, bool replace) override {
        CEDLLock lock(m_lock);
        if (!replace && m_classNames.find(name))
            return false;
        m_classNames.set(name, classID);
        return true;
    }
    bool lookupClassID(const CEDLString& name, CClassID& classID) override {
        CEDLLock lock(m_lock);
        // An unknown name yields an empty ID, and classID then keeps its former value. The copy is
        // made while the lock still protects the table.
        const CClassID& found = m_classNames.get(name);
        if (found)
            classID = found;
        return bool(found);
    }

    bool registerCreateFunction(const CClassID& classID, CreateFunction create) override {
        CEDLLock lock(m_lock);
        m_createFunctions.set(classID, create);
        return true;
    }
    shared_ptr<IEDLObject> createObject(const CClassID& classID, CClassParams* params) override {
        return createObject(classID, params, this);
    }
    shared_ptr<IEDLObject> createObject(const CClassID& classID, CClassParams* params,
                                        IEDLClassFactory* factory) override {
        // Only the lookup needs the lock. The function runs after its release and may call the
        // factory itself.
        CreateFunction create;
        {
            CEDLLock lock(m_lock);
            create = m_createFunctions.get(classID);
        }
        return create ? create(params, factory) : nullptr;
    }

    void registerSingleton(const CClassID& classID) override {
        CEDLLock lock(m_lock);
        // Registering a class again keeps the object it already has. The create function may
        // follow later, but must be there by the first getSingleton.
        if (!findSingleton(classID))
            m_singletons.push_back({classID, nullptr});
    }
    // The lock is held during creation, so that two requests don't make two objects.
    shared_ptr<IEDLObject> getSingleton(const CClassID& classID) override {
        CEDLLock lock(m_lock);
        Singleton* singleton = findSingleton(classID);
        if (!singleton)
            return nullptr;
        if (!singleton->object) {
            // A create function must not request its own singleton: the object is still null, so
            // creation would start over. If creation returns null, the next request tries again.
            shared_ptr<IEDLObject> object = createObject(classID, nullptr);
            singleton = findSingleton(classID); // The creation may have registered others.
            singleton->object = object;
        }
        return singleton->object;
    }

private:
    struct Singleton {
        CClassID classID;
        shared_ptr<IEDLObject> object;
    };
    Singleton* findSingleton(const CClassID& classID) {
        for (Singleton& singleton : m_singletons)
            if (singleton.classID == classID)
                return &singleton;
        return nullptr;
    }

    CEDLCriticalSection m_lock;
    CHashTable<CClassID, CreateFunction> m_createFunctions;
    CHashTable<CEDLString, CClassID> m_classNames;
    std::vector<Singleton> m_singletons;
};

class CEDLMetaFactory final : public IEDLMetaFactory {
public:
    CEDLMetaFactory() { CThreadPool::initInstance(); }
    ~CEDLMetaFactory() override {
        // The factories must go before the thread pool is released. Left to the member's
        // destructor, they would outlive it, since members are destroyed after this body.
        while (!m_factories.empty())
            m_factories.pop_back();
        CThreadPool::releaseInstance();
    }

    IEDLClassFactory* getClassFactory(int32_t key1, int32_t key2, uint8_t key3, bool create) override {
        // This mutex can't be entered twice by a thread, so the constructor of a class factory
        // must not call getClassFactory.
        std::lock_guard lock(m_lock);
        for (const Entry& entry : m_factories)
            if (entry.key1 == key1 && entry.key2 == key2 && entry.key3 == key3)
                return entry.factory.get();
        if (!create)
            return nullptr;
        m_factories.push_back({key1, key2, key3, std::make_unique<CEDLClassFactory>()});
        // The vector may move its entries as it grows, but each factory stays at its address, so
        // pointers handed out earlier remain valid until the meta factory is destroyed.
        return m_factories.back().factory.get();
    }

private:
    struct Entry {
        int32_t key1, key2;
        uint8_t key3;
        std::unique_ptr<CEDLClassFactory> factory;
    };
    std::mutex m_lock;
    std::vector<Entry> m_factories;
};

} // namespace

std::unique_ptr<IEDLMetaFactory> createMetaFactory() {
    installGrowZone();
    auto metaFactory = std::make_unique<CEDLMetaFactory>();
    // The default factory is made at once, so requests for it succeed even when create is false.
    metaFactory->getClassFactory(1, 0, 0, true);
    return metaFactory;
}

} // namespace DIZ
