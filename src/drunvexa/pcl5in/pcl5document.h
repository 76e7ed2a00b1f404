// One PCL5 job as a document.
//
// A page depends on all that came before it, and callers count the pages before they draw them. So that no page has to
// be kept, two interpreters run the job. The first draws nothing and only finds the pages and their metadata. The
// second follows the pages that are asked for, and starts again if one lies behind it.
#pragma once

#include "drunvexa/pcl5in/pcl5source.h"

namespace DrunVexa {
class ITransform;
}

namespace DrunVexa::pcl5 {

class CPcl5Document : public IJobDocument {
public:
    CPcl5Document(CPcl5Job job, const shared_ptr<IProgressMonitor>& monitor, const CPrintJobSettings& settings,
                  const CPcl5Options& options);
    ~CPcl5Document() override;

    bool pageExists(uint32_t page) override;
    shared_ptr<DIZ::IDOMFixedPage> getPage(uint32_t page) override;
    shared_ptr<CPageLevelMetadata> getPageMetadata(uint32_t page) override;
    shared_ptr<CDocumentLevelMetadata> getMetadata() override;

    std::optional<int64_t> getEndPosition() const override { return m_endPosition; }
    void releaseFonts() override;

private:
    struct CPageRecord {
        shared_ptr<CPageLevelMetadata> metadata;
        bool wasFetched = false;
    };

    void scanNextPage();
    CParsedPage drawPage(uint32_t page);
    shared_ptr<DIZ::IDOMFixedPage> finishPage(const CParsedPage& page);

    const CPcl5Job m_job;
    const shared_ptr<IProgressMonitor> m_monitor;
    const CPrintJobSettings m_settings;
    const CPcl5Options m_options;
    const shared_ptr<CDocumentLevelMetadata> m_metadata;

    std::unique_ptr<CPcl5Interpreter> m_scanner; // It is null once the job has ended.
    std::vector<CPageRecord> m_pages;
    std::optional<int64_t> m_endPosition; // It is known once the job was read to its end.

    // It is null before the first page that is asked for, and after the last.
    std::unique_ptr<CPcl5Interpreter> m_painter;
    shared_ptr<ITransform> m_type3Scaler; // It is null while no page is asked for.
};

} // namespace DrunVexa::pcl5
