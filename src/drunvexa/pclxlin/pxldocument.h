// One session of a PCL XL stream: its pages are found by a scan, and built by a replay.
#pragma once

#include "drunvexa/pclxlin/pxlfonts.h"
#include "drunvexa/pclxlin/pxlparser.h"

#include "drunvexa/doclevelmetadata.h"
#include "drunvexa/printjob/jobsource.h"

namespace DrunVexa {

class CPxlDocument : public IJobDocument {
public:
    // The position is that of the session's first operator.
    CPxlDocument(const CPxlJob& job, int64_t position);

    bool pageExists(uint32_t page) override;
    shared_ptr<DIZ::IDOMFixedPage> getPage(uint32_t page) override;
    shared_ptr<CPageLevelMetadata> getPageMetadata(uint32_t page) override { return m_pages[page].metadata; }
    shared_ptr<CDocumentLevelMetadata> getMetadata() override { return m_metadata; }
    void releaseFonts() override { m_fonts.releaseGlyphs(); }

    bool isLittleEndian() const { return m_job.littleEndian; }
    std::optional<int64_t> getEndPosition() const override {
        return m_complete ? std::optional(m_scanned.position) : std::nullopt;
    }

private:
    struct CPxlPageInfo {
        CPxlBookmark start; // This is the place of its BeginPage.
        shared_ptr<CPageLevelMetadata> metadata;
    };
    void scanNextPage();

    CPxlJob m_job;
    shared_ptr<CDocumentLevelMetadata> m_metadata;
    CPxlFontStore m_fonts;
    std::vector<CPxlPageInfo> m_pages; // Pages of which no copy is wanted aren't among them.
    CPxlMediaSettings m_lastMedia;     // The last of these pages has these settings.
    CPxlBookmark m_scanned;            // The scan has come this far.
    bool m_complete = false;
    std::exception_ptr m_cutOffError; // Behind the last page of a job that was cut off, this is told.
};

} // namespace DrunVexa
