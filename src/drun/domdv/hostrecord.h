// What a job that builds DOM pages from the engine's marks tells the DOM device, and where the device leaves the page.
// The bridge makes one when such a job begins, hangs it on the engine's context (ctx->capture), and deletes it when the
// job has ended.
#pragma once

#include "common/pdfobjects/pdfobject.h"
#include "controller/edlclassfactory.h"
#include "dom/domtypes.h"
#include "rip/kernel/domjob.h"

#include <exception>
#include <optional>
#include <set>

namespace DIZ {
class IDOMFixedPage;
class IDOMFont;
class IInputStream;
} // namespace DIZ

namespace rip {
struct output_type; // rip/graphics/pagerecord.h
}

namespace DrunVexa {

using DIZ::shared_ptr;

class IOptionalContent;

struct CHostRecord : rip::capture_globals {
    CHostRecord();
    ~CHostRecord();

    // ----- set by the bridge when the job begins
    DIZ::IEDLClassFactory* factory = nullptr; // This is the root, a CDrunVexa.
    shared_ptr<DIZ::IInputStream> inputStream;
    // The objects that the device captures refer to the document's object stores by this id (ISource::getSerial). It is
    // never 0.
    int64_t objectStoreId = 0;
    // The pages are only drawn, so that nobody asks for their tags, nor for the text of characters without glyphs.
    bool onlyDraws = false;
    // The file was made from a PostScript job. JPEG data are only there to be copied: whoever needs the samples gets
    // those that the job had, and compresses them without loss.
    bool isDistilled = false;

    // ----- set by the bridge before a page; the source keeps what the pointers name alive
    int32_t pageObjectNumber = -1, pageGeneration = -1;
    IOptionalContent* optionalContent = nullptr;
    std::set<CPDFReference> wantedAppearances; // The device takes each stream out as it begins to capture it.

    // ----- set by the device
    shared_ptr<DIZ::IDOMFixedPage> page; // The last showpage has left it here for the bridge to take.
    // If the bridge has put a null font here, the device replaces it by the font of the first text that is shown.
    std::optional<shared_ptr<DIZ::IDOMFont>> firstFont;
    bool openFailedForSecurity = false;
    bool encrypted = false;
    rip::pdf_encryption_details security{};
    std::exception_ptr failure; // The first SDK error tells more than the engine's error that came of it.
};

inline CHostRecord* getHostRecord(const rip::rip_context* ctx) { return static_cast<CHostRecord*>(ctx->capture); }

// These rows go into rip_config::output_types when the instance is configured. They define OutputDevice (domdv).
extern const rip::output_type domOutputTypes[];

// Puts the device's classes in place of the engine's recorders of forms and pattern cells. They must be registered
// between the instance's start and `<< /OutputDevice (domdv) >> setpagedevice`.
rip::rip_status registerDOMDevices(rip::rip_context* ctx);

} // namespace DrunVexa
