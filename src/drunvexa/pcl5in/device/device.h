// The drawing back end of the PCL5 and HP-GL/2 handlers. They set the graphics state and call the device, which turns
// their marks into pages of the page model.
#pragma once

#include "drunvexa/pcl5in/device/glyphs.h"
#include "drunvexa/pcl5in/device/images.h"
#include "drunvexa/pcl5in/device/pagesetup.h"

#include <deque>

namespace DrunVexa::pcl5 {

struct CParsedPage {
    shared_ptr<DIZ::IDOMFixedPage> content; // A page that was passed without drawing has none.
    shared_ptr<CPageLevelMetadata> metadata;
    bool isMonochrome = false; // The colours are yet to be turned into grey.
};

// The device always has an open page. Characters or an image may be pending; they are drawn before the next mark of
// another kind.
class CVexaDevice {
public:
    // The resolver may be null.
    CVexaDevice(const shared_ptr<CDrunVexa>& root, const Pcl5PageSetup& setup, IMediaSizeResolver* resolver);
    ~CVexaDevice();

    // Pages

    // Starts an empty page with this setup in place of the open one.
    void setPageDevice(const Pcl5PageSetup& setup);
    const Pcl5PageSetup& getPageSetup() const { return m_setup; }
    const Pcl5Sheet& getSheet() const { return m_sheet; }
    // These two settings apply to the open page.
    void setCopies(int32_t copies) { m_setup.copies = copies; }
    void setOutputBin(int32_t bin) { m_setup.outputBin = bin; }

    bool pageHasMarks() const { return m_pageHasMarks; }
    // Queues the page, opens one like it and resets the graphics state.
    void endPage(bool isMonochrome);
    uint32_t countPages() const { return m_pageIndex; } // The open one isn't counted.
    bool hasCompletedPages() const { return !m_completedPages.empty(); }
    CParsedPage takeCompletedPage();
    // Pages before this one are only counted: marks on them cost next to nothing. The number must not fall.
    void setFirstDrawnPage(uint32_t page) { m_firstDrawnPage = page; }
    bool isDrawing() const { return m_pageIndex >= m_firstDrawnPage; }

    // State

    CPcl5GraphicsState& getGraphicsState() { return m_state; }

    // The logical operation and the transparency modes outlast a reset of the graphics state.
    CRopMode& getRopMode() { return m_ropMode; }

    // Marks

    // Returns how many marks there were, on all pages. A page counts for some, too.
    uint64_t countMarks() const { return m_markCount; }
    void fillPath(const CPcl5Path& path, DIZ::eFillRule fillRule);
    void strokePath(const CPcl5Path& path);
    // The rectangle is in user space and covers at least one pixel. White paints here, even under pattern transparency.
    void fillRectangle(const Rect& rectangle);

    // The character is one of the graphics state's font; the origin is in user space.
    void showChar(const Pcl5Character& character, const Point& origin, bool isLabel);
    // Appends the character's outline to the current path, whose current point is the origin afterwards. Bitmap
    // characters have no outline.
    void charPath(const Pcl5Character& character, const Point& origin);

    // The matrix maps the image's pixels to user space. The paint is taken now.
    void beginImage(const CPCL5Image& image, const Matrix& imageToUser);
    // Adds the same row `count` times. Its pixels from usedWidth on carry no data. No other mark may come between the
    // rows of an image.
    void addImageRows(ByteSpan row, uint32_t usedWidth, uint32_t count);
    void flushImage() { m_images.flush(); }

private:
    void beginPage();
    bool beginMark();
    Pcl5Paint getPaint() const { return {m_state.color, m_state.pattern, m_ropMode, m_state.clips}; }
    Matrix getEmToUser(const Point& origin) const;

    const shared_ptr<CDrunVexa> m_root;
    IMediaSizeResolver* const m_resolver;

    Pcl5PageSetup m_setup;
    Pcl5Sheet m_sheet;
    uint32_t m_pageIndex = 0; // The open page has this index.
    uint32_t m_firstDrawnPage = 0;
    bool m_pageHasMarks = false;
    uint64_t m_markCount = 0;
    std::deque<CParsedPage> m_completedPages;
    // These three are of the page that was completed last.
    shared_ptr<CPageLevelMetadata> m_lastMetadata;
    Pcl5PageSetup m_lastSetup;
    Pcl5Sheet m_lastSheet;

    CPcl5GraphicsState m_state;
    CRopMode m_ropMode;

    CPcl5Canvas m_canvas;
    CGlyphsAccumulator m_glyphs;
    CImageAccumulator m_images;
};

} // namespace DrunVexa::pcl5
