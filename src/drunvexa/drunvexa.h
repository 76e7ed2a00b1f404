// This is the root object as the SDK's own modules see it, with the caches and registries that they all share.
#pragma once

#include "drunvexa/idrunvexa.h"
#include "drunvexa/renderpoolowner.h"
#include "common/pdfobjects/pdfobject.h"

#include "common/libpack/derivedimages.h"
#include "common/libpack/pdfimage.h"

#include "controller/values/edlcache.h"
#include "controller/session.h"

#include <memory>
#include <set>

namespace DIZ {
class CDistillerJobs;
class CPDFInputJobs;
} // namespace DIZ

namespace DrunVexa {

class CImageCache;
class CPage;

// A DOM device keeps forms between pages in such a cache. It is registered with the root while it lives.
class IFormCache {
public:
    virtual ~IFormCache() = default;
    virtual void clearForms() = 0;
};

class CDrunVexa : public IDrunVexa,
                  public ICachedNameProvider,
                  public DIZ::IImageRowCache,
                  public DIZ::IPDFImageCache,
                  public DIZ::IRenderPoolOwner {
public:
    CDrunVexa();
    ~CDrunVexa() override;
    void initialise(const CEDLString& tempDirectory, const CEDLString& cacheDirectory,
                    const CTempStoreSettings& tempStoreSettings);

    void clearCaches() override;
    bool hasFont(const CEDLString& name) override;
    shared_ptr<DIZ::IDOMFontOpenType> getFontStream(const CEDLString& name, uint32_t& faceIndex) override;
    // Brings the font map up to date and returns its path.
    CEDLString getFontMapPath();
    shared_ptr<IPDFName> getCachedName(const CEDLString& bytes) override;
    shared_ptr<DIZ::ICachedImageRows> getCachedImage(uint64_t key, const shared_ptr<DIZ::IDOMImage>& source,
                                                     const shared_ptr<DIZ::IImageFrame>& frame,
                                                     bool immediate) override;
    shared_ptr<DIZ::IPDFImageDecompressor> getImageDecompressor(const DIZ::IDOMPDFImage::Data& image) override;
    DIZ::CDrunPool<DIZ::CRenderJob>& getRenderPool() override { return *m_renderPool; }
    DIZ::CPDFInputJobs& getPDFInputJobs() { return *m_pdfInputJobs; }
    DIZ::CDistillerJobs& getDistillerJobs() { return *m_distillerJobs; }
    // A source calls this when it is destroyed.
    void evictSourceImages(uint64_t sourceSerial);

    // Makes a further session over the same factory and temporary store.
    shared_ptr<DIZ::CSession> createSession();

    // The registries keep nothing alive: pages and form caches take themselves out before they die.
    void registerLoadedPage(CPage* page);
    void unregisterLoadedPage(CPage* page);
    void registerFormCache(IFormCache* cache);
    void unregisterFormCache(IFormCache* cache);

    // ISession: the root's own session answers.
    const DIZ::CClassID& getClassID() const override { return DIZ::CSession::classID; }
    bool setFactory(DIZ::IEDLClassFactory* factory) override;
    DIZ::IEDLClassFactory* getFactory() override { return this; }
    shared_ptr<DIZ::CMessageHandler> getMessageHandler() override;
    shared_ptr<DIZ::CLiteMessageHandler> getLiteMessageHandler() override;
    bool setTempDirectory(const CEDLString& directory) override;
    bool getTempDirectory(CEDLString& directory) override;
    bool setSecondDirectory(const CEDLString& directory) override { return session().setSecondDirectory(directory); }
    bool getSecondDirectory(CEDLString& directory) override { return session().getSecondDirectory(directory); }
    shared_ptr<DIZ::IEDLTempStore> getTempStore() override { return session().getTempStore(); }

    // IEDLClassFactory: the default factory answers, and objects learn the root as their factory.
    bool registerClassName(const CEDLString& name, const DIZ::CClassID& classID, bool replace) override {
        return factory().registerClassName(name, classID, replace);
    }
    bool lookupClassID(const CEDLString& name, DIZ::CClassID& classID) override {
        return factory().lookupClassID(name, classID);
    }
    bool registerCreateFunction(const DIZ::CClassID& classID, DIZ::CreateFunction create) override {
        return factory().registerCreateFunction(classID, create);
    }
    shared_ptr<DIZ::IEDLObject> createObject(const DIZ::CClassID& classID, DIZ::CClassParams* params) override {
        return factory().createObject(classID, params, this);
    }
    shared_ptr<DIZ::IEDLObject> createObject(const DIZ::CClassID& classID, DIZ::CClassParams* params,
                                             DIZ::IEDLClassFactory* target) override {
        return factory().createObject(classID, params, target);
    }
    void registerSingleton(const DIZ::CClassID& classID) override { factory().registerSingleton(classID); }
    shared_ptr<DIZ::IEDLObject> getSingleton(const DIZ::CClassID& classID) override {
        return factory().getSingleton(classID);
    }

private:
    DIZ::CSession& session() const;
    DIZ::IEDLClassFactory& factory() const;
    const CEDLString& makePrivateDirectory(const CEDLString& base);
    void chooseTempDirectory(const CEDLString& given);
    void chooseCacheDirectory(const CEDLString& given);

    // initialise sets these, and nothing changes them later.
    CTempStoreSettings m_tempStoreSettings;
    CEDLString m_tempDirectory;
    std::unique_ptr<DIZ::IEDLMetaFactory> m_metaFactory;
    DIZ::IEDLClassFactory* m_classFactory = nullptr; // The meta factory owns it.
    shared_ptr<DIZ::CSession> m_session;
    std::unique_ptr<CImageCache> m_images;
    std::unique_ptr<DIZ::CDrunPool<DIZ::CRenderJob>> m_renderPool;
    std::unique_ptr<DIZ::CPDFInputJobs> m_pdfInputJobs;
    std::unique_ptr<DIZ::CDistillerJobs> m_distillerJobs;

    DIZ::CEDLCriticalSection m_folderLock; // It guards the next four members once the root is initialised.
    CEDLString m_cacheDirectory;           // The path ends with '/'.
    CEDLString m_privateDirectory;         // This folder, if there is one, was made by the root and is removed with it.
    bool m_fontMapBuilt = false;           // It is set once this process has brought the map up to date.
    // It is set while the session's temporary folder is the one that all programs share.
    bool m_sharesTempDirectory = false;

    DIZ::CEDLCriticalSection m_registryLock; // It guards the two registries.
    std::set<CPage*> m_loadedPages;
    std::set<IFormCache*> m_formCaches;

    DIZ::CEDLCache<shared_ptr<IPDFName>> m_names;
};

// Returns the implementation behind the interface. Any other object, or null, throws errBadArguments.
shared_ptr<CDrunVexa> getRoot(const shared_ptr<IDrunVexa>& root);

} // namespace DrunVexa
