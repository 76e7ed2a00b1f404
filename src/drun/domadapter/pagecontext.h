// What a job tells the page adapter. The bridge makes one when a job begins, hangs it on the engine's context
// (ctx->dom) and sets it up before each page; the adapter keeps the page's state in it.
#pragma once

#include "controller/edlclassfactory.h"
#include "dom/resources/domfont.h"
#include "rip/fonts/font.h"
#include "rip/kernel/domjob.h"
#include "rip/transparency/marks.h"

#include <functional>
#include <algorithm>
#include <map>
#include <optional>
#include <string>
#include <unordered_map>
#include <utility>
#include <vector>

namespace DIZ {

struct COutputState;

// A colour space as the engine has it: a name or an array.
struct CEngineColorSpace {
    rip::ps_value space{rip::rip_status::ok}; // counted
    int32_t profile = -1;                     // its index among the page's profiles
};

// The engine's record of a face, and what keeps the face alive.
struct CEngineFont {
    shared_ptr<IDOMFont> font;
    rip::font_record* record; // counted
};

// How a page lies in the picture that is made of it. Lengths are pixels.
struct CPageView {
    Matrix matrix;
    double width, height;
    std::optional<Rect> window; // nothing outside it will be seen
};

struct CPageContext : rip::dom_globals {
    CPageContext();
    ~CPageContext();

    // ----- set by the bridge
    IEDLClassFactory* factory = nullptr;
    std::unique_ptr<COutputState> output; // of jobs that write PDF or PostScript; null in render jobs
    // Which layers show; null: all.
    std::function<bool(const DrunVexa::IOptionalContentDetails&)> isVisible;
    shared_ptr<IDOMColorSpace> targetSpace; // that the page is rendered into
    bool keepICCSpaces = false; // ICC spaces of the target's component count aren't replaced by device spaces
    bool preserveBlackText = false, preserveBlackGraphics = false;
    shared_ptr<IDOMColorSpace> defaultBlendingSpace; // of pages whose group has none
    std::vector<CEDLString> spotNamesToRename;       // they clash with process colorants
    std::optional<CPageView> view;                   // none: the page has its own size
    bool cachesImages = true;                        // when rendering
    int8_t hasTransparency = -1;                     // of the page, when somebody knows; -1: look

    bool writesPDF() const { return job_flags & rip::dom_pdf_output; }
    bool writesPostScript() const { return job_flags & rip::dom_postscript_output; }

    // PDF/A leaves no reader the choice of how to smooth an image.
    bool interpolates(const IDOMImageBrush& brush) const;
    // The name by which the engine's page device knows a colorant.
    CEDLString getPlateName(const CEDLString& colorant) const {
        const bool clashes = std::ranges::find(spotNamesToRename, colorant) != spotNamesToRename.end();
        return clashes ? colorant + "_VEXASpot" : colorant;
    }

    // ----- the adapter's own
    rip::tr_params transparency, sentTransparency;
    int32_t groupDepth = 0, softMaskDepth = 0, lastSoftMask = 0;
    bool knockout = false; // the innermost group is one
    bool pageHasTransparency = false;
    int32_t blackPointCompensation = -1; // in force
    shared_ptr<IDOMColorSpace> blendingSpace;
    std::unordered_map<uint64_t, CEngineColorSpace> colorSpaces; // by hash
    std::map<std::pair<const IDOMFont*, uint32_t>, CEngineFont> fonts;
    std::unordered_map<std::string, rip::ps_value> patterns; // by what they were made of; counted
    std::map<const IDOMFunction*, std::pair<shared_ptr<IRCObject>, rip::ps_value>> procedures; // counted
    std::unordered_map<uint64_t, shared_ptr<IRCObject>> reducedMasks; // images, by their source's hash and their size
};

inline CPageContext* getPageContext(const rip::rip_context* ctx) { return static_cast<CPageContext*>(ctx->dom); }

// Once for each start of an instance: the operators that the procedures for pages call.
rip::rip_status registerDOMOperators(rip::rip_context* ctx);

// When a job ends, while ctx->dom is still there.
void releaseFonts(rip::rip_context* ctx);
// The same for a job that writes: all that was kept from page to page.
void releaseOutputState(rip::rip_context* ctx);

} // namespace DIZ
