// The translator as its host sees it: the output devices "xlat" and "xlatsep", which write PostScript.
#pragma once

#include "rip/page/page.h"

#include <functional>
#include <string>

namespace rip {

// The places of a document at which the host may add text of its own.
enum class xlat_point : uint8_t {
    before_header,
    header,
    setup_begin,
    setup_end,
    page_setup_begin,
    page_setup_end,
    page_end,
    document_end,
};

// Appends to `text` what is to stand at that point. Pages count from 0. If it returns false, the output fails with an
// ioerror.
using xlat_injection = std::function<bool(xlat_point point, int32_t page, std::string& text)>;

// Sets the callback of the current graphics state's translator. Returns false if there is no translator.
bool xlat_set_injection(rip_context* ctx, xlat_injection injection);
// Makes the translator write nothing more, not even the trailer. Returns false if there is no translator.
bool xlat_abandon(rip_context* ctx);
// Forgets the numbers of the images that may be painted again, if they have more bytes than this. Returns true if it
// did.
bool xlat_trim_images(rip_context* ctx, int64_t most_bytes);

extern const output_type translator_output_types[];

} // namespace rip
