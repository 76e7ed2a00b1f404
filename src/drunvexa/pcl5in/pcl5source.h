// A stream of PCL5 jobs as a source of documents.
#pragma once

#include "drunvexa/pcl5in/pcl5interpreter.h"
#include "drunvexa/printjob/jobsource.h"

namespace DrunVexa::pcl5 {

// Holds the permanent resources as the last finished job has left them. Any thread may use it.
class CPcl5ResourceCache : public DIZ::IRCObject {
public:
    static shared_ptr<CPcl5ResourceCache> create() { return new DIZ::CRCObjectSingle<CPcl5ResourceCache>; }

    PermanentResources get() const {
        const std::lock_guard lock(m_lock);
        return m_resources;
    }
    void set(PermanentResources resources) {
        const std::lock_guard lock(m_lock);
        m_resources = std::move(resources);
    }

private:
    mutable std::mutex m_lock;
    PermanentResources m_resources;
};

struct CPcl5Options {
    bool discardFetchedPages = false;
    bool skipPrescribe = false;
    shared_ptr<CPcl5ResourceCache> resourceStore; // With null, each source has its own.
};

class CPcl5Source : public CPrintJobSource {
public:
    CPcl5Source(const shared_ptr<CDrunVexa>& root, const shared_ptr<IProgressMonitor>& monitor,
                const shared_ptr<DIZ::IInputStream>& stream, const CPrintJobSettings& settings,
                const CPcl5Options& options);

    eFormat getFormat() override { return eFormatPCL5; }

private:
    shared_ptr<IJobDocument> findNextDocument() override;
    std::optional<ePjlLanguage> readJobHeader();

    CPcl5Options m_options;
};

} // namespace DrunVexa::pcl5
