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
struct output_type; // rip/graphics/page.h
}

namespace DrunVexa {

using DIZ::shared_ptr;

class IOptionalContent;

struct CHostRecord : rip::capture_globals {
    CHostRecord();
    ~CHostRecord();

    // ----- set by the bridge when the job begins
    DIZ::IEDLClassFactory* factory = nullptr; // the root (CDrunVexa)
    shared_ptr<DIZ::IInputStream> inputStream;
    // The id of the document's object stores (ISource::getSerial), never 0: objects that the device captures refer to
    // it.
    int64_t objectStoreId = 0;
    bool keepTags = true;

    // ----- set by the bridge before a page; the source keeps what the pointers name alive
    int32_t pageObjectNumber = -1, pageGeneration = -1;
    IOptionalContent* optionalContent = nullptr;
    std::set<CPDFReference> wantedAppearances; // the device takes out each stream as it begins to capture it

    // ----- set by the device
    shared_ptr<DIZ::IDOMFixedPage> page; // of the last showpage: take it out
    // Where the bridge has put a null: the font of the first text that is shown.
    std::optional<shared_ptr<DIZ::IDOMFont>> firstFont;
    bool openFailedForSecurity = false;
    bool encrypted = false;
    rip::pdf_encryption_details security{};
    std::exception_ptr failure; // the first SDK error: tells more than the engine's that came of it
};

inline CHostRecord* getHostRecord(const rip::rip_context* ctx) { return static_cast<CHostRecord*>(ctx->capture); }

// The rows of rip_config::output_types, set when the instance is configured: OutputDevice (domdv).
extern const rip::output_type domOutputTypes[];

// Puts the device's classes before the engine's recorders of forms, pattern cells and Type 3 glyphs, and takes them
// away again. Between the instance's start and `<< /OutputDevice (domdv) >> setpagedevice`.
rip::rip_status registerDOMDevices(rip::rip_context* ctx);
void unregisterDOMDevices(rip::rip_context* ctx);

} // namespace DrunVexa
