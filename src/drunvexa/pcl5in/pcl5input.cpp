/*
 * Collects the options of an input and passes them to the source that it creates for each stream.
 * The setters only record values, so they belong before the stream is opened.
 */
#include "drunvexa/pcl5in/pcl5input.h"

#include "drunvexa/pcl5in/pcl5source.h"

using namespace DIZ;

namespace DrunVexa {

namespace {

class CPcl5Input : public CPrintJobInput<IPCL5Input> {
public:
    using CPrintJobInput::CPrintJobInput;

    void setMode(bool discardFetchedPages) override { m_options.discardFetchedPages = discardFetchedPages; }
    void setSkipPrescribe(bool skip) override { m_options.skipPrescribe = skip; }
    // The new cache goes back through the reference, so that the caller can give it to other
    // inputs. A store of another class throws before m_options changes, and the one set earlier
    // stays in use.
    void setPermanentResourceStore(shared_ptr<IRCObject>& store) override {
        if (!store)
            store = pcl5::CPcl5ResourceCache::create();
        const shared_ptr<pcl5::CPcl5ResourceCache> own = dynamicCast<pcl5::CPcl5ResourceCache>(store);
        if (!own)
            throwError(errGeneral, "Invalid PCL5 permanent resource store");
        m_options.resourceStore = own;
    }

private:
    shared_ptr<ISource> createSource(const shared_ptr<IInputStream>& stream) override {
        return new CRCObjectSingle<pcl5::CPcl5Source>(m_root, m_monitor, stream, m_settings, m_options);
    }

    pcl5::CPcl5Options m_options;
};

} // namespace

shared_ptr<IPCL5Input> IPCL5Input::create(const shared_ptr<CDrunVexa>& root,
                                          const shared_ptr<IProgressMonitor>& monitor) {
    return new CRCObjectSingle<CPcl5Input>(root, monitor);
}

} // namespace DrunVexa
