// What a render is asked for: shared by the SDK's renderer and the engine instance that does the work.
#pragma once

#include "controller/text/edlstring.h"
#include "controller/values/geometry.h"
#include "dom/domtypes.h"
#include "dom/nodes/contentdetails.h"

#include <memory>
#include <mutex>
#include <vector>

namespace DIZ {

// A plane of the caller's, which has to live until the render returns.
struct CFrameBufferInfo {
    uint8_t* buffer = nullptr;
    uint32_t offset = 0;     // bytes to the first sample
    int32_t rowStride = 0;   // bytes
    int32_t pixelStride = 0; // bytes; 0: samples lie side by side
};

// The bit of a node's flags that asks for it to be in the mask of a rendered image.
constexpr uint32_t nodeFlagMasked = 11;

// What holds for all of a page. The first of its bands finds it out for the others.
struct CPageFacts {
    std::once_flag found;
    bool hasTransparency = false;
};

struct CRenderParameters {
    CRenderParameters();
    CRenderParameters(const CRenderParameters&);
    CRenderParameters& operator=(const CRenderParameters&);
    ~CRenderParameters();

    // The part of the page that is drawn, in 1/96 inch, and the pixels that it fills. A negative size: all of it.
    Rect rectangle{0, 0, -1, -1};
    uint32_t width = 0, height = 0;
    // With bandRows only these rows of the picture are drawn, and the planes hold them alone. Bands give the same
    // pixels as the whole picture does.
    uint32_t firstRow = 0, bandRows = 0;
    std::shared_ptr<CPageFacts> pageFacts; // shared by the bands of one page; may be null
    uint8_t depth = 8;                     // bits of a sample: 8 or 16
    bool machineByteOrder = true;          // of 16-bit samples; else their bytes are exchanged
    // Every pixel is the mean of this many by this many.
    uint8_t antiAliasing = 1;

    shared_ptr<IDOMColorSpace> colorSpace;
    std::vector<CEDLString> processColorants; // for targets of other than 1, 3 or 4 components
    std::vector<CEDLString> retainedSpots;    // get a plane each, after the process colorants
    std::vector<CEDLString> droppedSpots;     // aren't drawn
    bool alpha = false;                       // a plane of its own, the last

    // Null: as the page was read.
    shared_ptr<DrunVexa::IOptionalContent> optionalContent;
    DrunVexa::eOptionalContentEvent optionalContentEvent = DrunVexa::eOptionalContentNone;

    bool preserveBlackText = false;
    bool preserveBlackGraphics = false;
    bool processColorPassThrough = false; // device colours of the target's own model stay as they are
};

} // namespace DIZ
