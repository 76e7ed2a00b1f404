// The page context is what a job tells the page adapter. The bridge makes one when a job begins, hangs it on the
// engine's context (ctx->dom) and sets it up before each page. The adapter keeps the page's state in it.
#pragma once

#include "controller/edlclassfactory.h"
#include "controller/values/edlcache.h"
#include "dom/resources/domfont.h"
#include "drun/domadapter/brushmasks.h"
#include "drun/domadapter/sharedfaces.h"
#include "drun/domadapter/surroundings.h"
#include "rip/fonts/font.h"
#include "rip/graphics/transparency.h"
#include "rip/kernel/domjob.h"

#include <algorithm>
#include <functional>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <unordered_map>
#include <unordered_set>
#include <utility>
#include <vector>

namespace DIZ {

struct COutputState;
class CPageFacts;

// This is a colour space as the engine has it: a name or an array.
struct CEngineColorSpace {
    rip::ps_value space{rip::rip_status::ok}; // The value is counted.
    int32_t profile = -1;                     // This is its index among the page's profiles.
};

// This is the engine's record of a face, with the font that keeps the face alive.
struct CEngineFont {
    shared_ptr<IDOMFont> font;
    rip::font_record* record; // The record is counted.
    uint64_t lastDrawing;     // This drawing was the last to use it (CPageContext::drawingsBegun).
};

// The view tells how a page lies in the picture that is made of it. Lengths are in pixels.
struct CPageView {
    Matrix matrix;
    double width, height;
    std::optional<Rect> window; // Nothing outside the window will be seen.
};

struct CPageContext : rip::dom_globals {
    CPageContext();
    ~CPageContext();

    // ----- set by the bridge
    IEDLClassFactory* factory = nullptr;
    std::unique_ptr<COutputState> output; // Only jobs that write PDF or PostScript have one.
    // It tells which layers show. Without it all do.
    std::function<bool(const DrunVexa::IOptionalContentDetails&)> isVisible;
    shared_ptr<IDOMColorSpace> targetSpace; // The page is rendered into this space.
    std::shared_ptr<CPageFacts> facts;      // The page is rendered with these.
    // If true, ICC spaces with the target's component count aren't replaced by device spaces.
    bool keepICCSpaces = false;
    bool preserveBlackText = false, preserveBlackGraphics = false;
    bool exactPatternSteps = false, solidHairlines = false; // See CRenderParameters.
    shared_ptr<IDOMColorSpace> defaultBlendingSpace;        // Pages whose group has no blending space get this one.
    std::vector<CEDLString> spotNamesToRename;              // These spot names clash with the engine's own plates.
    std::optional<CPageView> view;                          // Without a view the page has its own size.
    bool cachesImages = true;     // If true, rendering keeps decoded images for the next band.
    bool cropsImages = true;      // If true, rendering sends only the part of an image that the clip shows.
    int32_t patternListLimit = 0; // A pattern cell's marks beyond this many bytes go to a file. 0 means no limit.
    // True if the page is composited. The bridge tells it of a page to render, and the adapter of one to write.
    bool pageHasTransparency = false;
    bool hasInks = false; // True if the page is rendered into inks, which marks may overprint.
    // True if it is composited only to keep overprinting marks from what their group doesn't show them. Then groups
    // blend in the output's inks, or black text would become four of them.
    bool keepsInks = false;

    // A PDF keeps its layers, whether they are on or not.
    bool hides(const DrunVexa::IOptionalContentDetails& layers) const {
        return isVisible && !writesPDF() && !isVisible(layers);
    }
    bool writesPDF() const { return job_flags & rip::dom_pdf_output; }
    bool writesPostScript() const { return job_flags & rip::dom_postscript_output; }

    // PDF/A leaves no reader the choice of how to smooth an image.
    bool interpolates(const IDOMImageBrush& brush) const;
    // Returns the name by which the engine's page device knows a colorant.
    CEDLString getPlateName(const CEDLString& colorant) const {
        const bool clashes = std::ranges::find(spotNamesToRename, colorant) != spotNamesToRename.end();
        return clashes ? colorant + "_VEXASpot" : colorant;
    }

    // ----- the adapter's own
    CSurroundings around;
    // The devices were last told these. Without a value, it isn't known what holds for the next mark.
    std::optional<rip::tr_params> sentTransparency = rip::tr_params{};
    bool sentHardEdges = false;
    eBlackPointCompensation blackPointCompensation = eBPCNone; // eBPCNone means that it is unknown.
    int32_t lastSoftMask = 0;

    // Leads from pixels to the units of the page, if hairlines are solid.
    std::optional<Matrix> pixelsToUnits;
    std::set<const IDOMNode*> openContents; // These forms and soft masks are being painted, each within the one before.

    // ----- The engine has these, and counts them. They are released with the page, or later.
    std::unordered_map<uint64_t, CEngineColorSpace> colorSpaces; // The keys are the spaces' hashes.
    // Patterns, and functions of shadings, are known by what they were made of.
    std::unordered_map<std::string, rip::ps_value> patterns;
    std::map<const IDOMFunction*, std::pair<shared_ptr<IRCObject>, rip::ps_value>> procedures;
    std::map<std::pair<const IDOMFont*, uint32_t>, CEngineFont> fonts;
    domadapter::CSharedFaces faces;
    uint64_t drawingsBegun = 0; // A drawing is a page or a band of one.
    // These images were used last by this drawing. The limits are a bit below those to which the SDK's image cache
    // grows, which has images of other pages, too.
    CEDLCache<bool> usedImages{uint64_t{3} << 30, 256};

    // ----- What was found out about the page's brushes. It is forgotten with the page.
    struct CMirroredTiles {
        shared_ptr<IDOMBrush> brush;
        shared_ptr<IDOMTilingPatternBrush> tiles;
    };
    struct CBrushMask {
        shared_ptr<IDOMBrush> brush, mask;
    };
    struct CUncoloredCell {
        bool hasMasks;  // Something in the cell has an opacity mask.
        bool hasColors; // It shows images or shadings, though it shouldn't.
        // Such a cell is painted as it looks in the pattern's colour. The keys are the colours' hashes.
        std::map<uint64_t, shared_ptr<IDOMNode>> colored;
    };
    struct CWrittenSamples {
        uint32_t uses = 0;          // The image was opened so often.
        bool isSound = false;       // All its rows were read, and none of them was damaged.
        shared_ptr<IRCObject> kept; // This image has the samples, if it is used again.
    };
    struct CLastSpace {
        shared_ptr<IDOMColorSpace> space;
        bool isAbsolute = false; // This is the answer that CColors::wantsAbsoluteColors gave.
        CEngineColorSpace known;
    };
    // In PostScript, each profile is a table of some hundred kilobytes, and a page may have thousands of them.
    struct CProfileTables {
        uint64_t bytes = 0, room = uint64_t{64} << 20; // The spaces are released when there is no room for the next.
        std::unordered_set<uint64_t> made;             // These are the keys of the spaces.
    };
    struct CFindings {
        CLastSpace lastSpace; // It was asked for last.
        CProfileTables profileTables;
        domadapter::CSplitGradient lastGradient;
        std::unordered_map<std::string, CBrushMask> writtenMasks; // See CCompositing::findWrittenMask.
        // These are the cells of mirroring brushes, as they are rendered. The flag is true for tiny tiles.
        std::map<std::pair<const IDOMBrush*, bool>, CMirroredTiles> mirroredTiles;
        std::map<shared_ptr<IDOMNode>, CUncoloredCell> uncoloredCells; // These are the cells of uncoloured patterns.
        // The values tell whether a pattern's cell has transparency of its own, a masked image, or patterns.
        std::map<shared_ptr<IDOMNode>, bool> translucentCells, cellsWithMaskedImages, cellsWithPatterns;
        std::map<const IDOMNode*, bool> groupsWithOtherInks; // than those of their own space
        // This many marks got a part of a pattern's cell. The keys are those that the patterns would have as a whole.
        std::unordered_map<std::string, int> partsOfPatterns;
        std::unordered_map<const IDOMForm*, Rect> symbols;            // See CUserSpace::isLooseBox.
        std::unordered_set<uint64_t> imagesWithRoom;                  // See CImages::makeRoomFor.
        std::unordered_map<uint64_t, CWrittenSamples> writtenSamples; // The keys are the hashes of the images.
    };
    CFindings findings;
};

// Marks a form or soft mask as being painted while it lives. One that is painted within itself would never end.
class COpenContent {
public:
    COpenContent(std::set<const IDOMNode*>& contents, const IDOMNode& content)
        : m_contents(contents), m_place(contents.insert(&content)) {}
    COpenContent(const COpenContent&) = delete;
    COpenContent& operator=(const COpenContent&) = delete;
    ~COpenContent() {
        if (m_place.second)
            m_contents.erase(m_place.first);
    }
    bool isWithinItself() const { return !m_place.second; }

private:
    std::set<const IDOMNode*>& m_contents;
    const std::pair<std::set<const IDOMNode*>::iterator, bool> m_place;
};

inline CPageContext* getPageContext(const rip::rip_context* ctx) { return static_cast<CPageContext*>(ctx->dom); }

// Defines the operators that the procedures for pages call. It is needed once for each start of an instance.
rip::rip_status registerDOMOperators(rip::rip_context* ctx);

// Releases fonts that a new drawing is unlikely to need: all but those of the drawing before and a few others.
void releaseIdleFonts(rip::rip_context* ctx);
// Releases the engine's fonts. Call it when a job ends, while ctx->dom is still there.
void releaseFonts(rip::rip_context* ctx);
// Does the same for a job that writes, and releases all that was kept from page to page.
void releaseOutputState(rip::rip_context* ctx);

} // namespace DIZ
