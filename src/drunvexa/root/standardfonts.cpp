/*
 * Hands out fonts that are loaded on first request and then kept. Both lookups take the same lock,
 * check what is kept, and otherwise ask a device job that they share and that is itself begun only
 * when the first font is needed.
 */
#include "drunvexa/standardfonts.h"

#include "controller/edlerror.h"
#include "controller/edllock.h"
#include "controller/messages/progressmonitor.h"
#include "dom/resources/domfontopentype.h"
#include "drun/domdevicejob.h"

using namespace DIZ;

namespace DrunVexa {

namespace {

class CStandardFonts : public IStandardFonts {
public:
    explicit CStandardFonts(const shared_ptr<IDrunVexa>& root) : m_root(root) {}

    shared_ptr<IDOMFontOpenType> findBase35Font(const CEDLString& name) override {
        CEDLLock lock(m_lock);
        // This adds a null entry for a new name. If loading throws, the entry stays null, so the
        // next call tries again.
        shared_ptr<IDOMFontOpenType>& font = m_base35[name];
        if (!font)
            font = getJobLocked().findBase35Font(name);
        return font;
    }
    shared_ptr<IDOMFontOpenType> getCJKFallbackFont() override {
        CEDLLock lock(m_lock);
        if (!m_fallback)
            m_fallback = getJobLocked().loadCJKFallbackFont();
        return m_fallback;
    }

private:
    // The caller must hold m_lock, or two threads could each begin a job.
    CDOMDeviceJob& getJobLocked() {
        if (!m_job)
            m_job = CDOMDeviceJob::beginDOMDeviceJob(m_root, nullptr);
        return *m_job;
    }

    const shared_ptr<IDrunVexa> m_root;
    CEDLCriticalSection m_lock; // guards what follows
    shared_ptr<CDOMDeviceJob> m_job;
    std::map<CEDLString, shared_ptr<IDOMFontOpenType>> m_base35;
    shared_ptr<IDOMFontOpenType> m_fallback;
};

} // namespace

shared_ptr<IStandardFonts> IStandardFonts::create(const shared_ptr<IDrunVexa>& root) {
    if (!root)
        throwError(errBadArguments);
    return new CRCObjectSingle<CStandardFonts>(root);
}

} // namespace DrunVexa
