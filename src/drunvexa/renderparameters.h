// These parameters describe a render, both to the SDK's renderer and to the job that does the work.
#pragma once

#include "controller/text/edlstring.h"
#include "controller/values/geometry.h"
#include "dom/domtypes.h"
#include "dom/nodes/contentdetails.h"

#include <atomic>
#include <map>
#include <memory>
#include <mutex>
#include <vector>

namespace DIZ {

// This describes a plane in the caller's memory, which has to live until the render returns.
struct CFrameBufferInfo {
    uint8_t* buffer = nullptr;
    uint32_t offset = 0;     // The first sample lies this many bytes into the buffer.
    int32_t rowStride = 0;   // Rows lie this many bytes apart.
    int32_t pixelStride = 0; // Samples lie this many bytes apart; with 0 they lie side by side.
};

// The flag of this number asks for a node to be in the mask of a rendered image.
constexpr uint32_t nodeFlagMasked = 11;

// The bands of a page share one budget of work, see platform::work_budget. So do the pictures that take the place of
// its parts in a written document.
struct CPageWork {
    std::atomic<uint64_t> done = 0;   // They tell each other how much they have done.
    uint64_t inputBytes = 0;          // A document of many bytes may have pages of many marks.
    std::atomic<uint64_t> pixels = 0; // The pictures that lie side by side have so many. The bands needn't be told.
};

// These facts hold for a whole page. The first of its bands finds them out for the others.
class CPageFacts {
public:
    explicit CPageFacts(std::shared_ptr<CPageWork> workOfPage = nullptr)
        : work(workOfPage ? std::move(workOfPage) : std::make_shared<CPageWork>()) {}

    std::once_flag found;
    bool hasTransparency = false;
    bool keepsInks = false; // See CPageContext.
    const std::shared_ptr<CPageWork> work;

    // Images and masks that don't suit the page in their own size are brought to another. The keys tell which and to
    // what size.
    struct CResizedImage {
        std::once_flag made;
        shared_ptr<IRCObject> image; // Null if the image stays as it is.
    };
    CResizedImage& getResizedImage(uint64_t key) {
        const std::lock_guard lock(m_lock);
        return m_images[key];
    }

private:
    std::mutex m_lock;
    std::map<uint64_t, CResizedImage> m_images;
};

struct CRenderParameters {
    CRenderParameters();
    CRenderParameters(const CRenderParameters&);
    CRenderParameters& operator=(const CRenderParameters&);
    ~CRenderParameters();

    // The rectangle is the part of the page that is drawn, in 1/96 inch, and it fills width by height pixels. With a
    // negative size, the whole page is drawn.
    Rect rectangle{0, 0, -1, -1};
    uint32_t width = 0, height = 0;
    // With bandRows only these rows of the picture are drawn, with bandColumns only these columns, and the planes hold
    // them alone. Bands and tiles give the same pixels as the whole picture does. A smaller rectangle can't promise
    // that, as its pixels are rounded by themselves.
    uint32_t firstRow = 0, bandRows = 0;
    uint32_t firstColumn = 0, bandColumns = 0;
    std::shared_ptr<CPageFacts> pageFacts; // The bands and tiles of one picture share these. It may be null.
    std::shared_ptr<CPageWork> pageWork;   // Pictures without pageFacts share this one. It may be null.
    uint8_t depth = 8;                     // A sample has 8 or 16 bits.
    bool machineByteOrder = true;          // With false, the two bytes of 16-bit samples are exchanged.
    // Every pixel is the mean of this many by this many samples.
    uint8_t antiAliasing = 1;

    shared_ptr<IDOMColorSpace> colorSpace;
    // Only targets of other than 1, 3 or 4 components need these names.
    std::vector<CEDLString> processColorants;
    std::vector<CEDLString> retainedSpots; // Each gets a plane, after the process colorants.
    std::vector<CEDLString> droppedSpots;  // These inks aren't drawn.
    bool alpha = false;                    // Alpha gets the last plane.

    // With null, the layers are as they were when the page was read. The layers of a document need an event, too.
    shared_ptr<DrunVexa::IOptionalContent> optionalContent;
    DrunVexa::eOptionalContentEvent optionalContentEvent = DrunVexa::eOptionalContentNone;

    // Otherwise the cells of many patterns lie a whole number of pixels apart. Far across the page, that makes a
    // difference to the same pattern drawn by others.
    bool exactPatternSteps = false;
    // Otherwise hairlines are as thin as the samples are.
    bool solidHairlines = false;

    bool preserveBlackText = false;
    bool preserveBlackGraphics = false;
    // With true, device colours of the target's own model stay as they are.
    bool processColorPassThrough = false;
};

} // namespace DIZ
