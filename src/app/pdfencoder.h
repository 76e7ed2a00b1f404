// The PDF encoder makes a page that shows nothing but the rendered picture.
#pragma once

#include "app/encoder.h"

#include "drunvexa/page.h"

namespace DIZ {
class IDOMImage;
}

// The render threads deflate their bands. Where that leaves little, as of text and drawings, the file takes the data as
// they are; other pictures go to the PDF output as pixels, and it chooses their compression.
class CPDFEncoder : public CEncoder {
public:
    CPDFEncoder(const DIZ::shared_ptr<DrunVexa::IDrunVexa>& root, const CPageImage& image);
    ~CPDFEncoder() override;

    // These two are valid once finish has returned without a failure.
    const DIZ::shared_ptr<DrunVexa::IPage>& getPage() const { return m_page; }
    uint64_t getStoredBytes() const { return m_storedBytes; }

protected:
    DIZ::CPackedRows pack(const DIZ::CPlanarRows& rows) const override;
    void begin() override;
    void writeBand(DIZ::CPackedRows& band) override;
    void end() override;
    const char* getFailureLine() const override { return "Exception in PDF compression thread"; }

private:
    void beginPixels();
    void endDeflated();
    uint64_t getRowBytes() const;

    DIZ::shared_ptr<DIZ::IDOMImage> m_picture;
    DIZ::shared_ptr<DrunVexa::IPage> m_page;
    uint64_t m_storedBytes = 0;

    DIZ::shared_ptr<DIZ::IImageFrameWriter> m_pixels;
    DIZ::shared_ptr<DIZ::IRAOutputStream> m_deflated;
    DIZ::shared_ptr<DIZ::IRAInputStream> m_deflatedReader;
    DIZ::CZlibJoiner m_joiner;
};
