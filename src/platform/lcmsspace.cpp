#include "platform/lcmsspace.h"

#include "platform/workbudget.h"

#include <lcms2_plugin.h>

#include <exception>

namespace platform {
namespace {

struct text_writer : cmsIOHANDLER {
    std::string text;
    std::exception_ptr failure; // No exception may pass through the library.
};

cmsBool append(cmsIOHANDLER* handler, cmsUInt32Number size, const void* bytes) {
    auto* writer = static_cast<text_writer*>(handler);
    try {
        writer->text.append(static_cast<const char*>(bytes), size);
    } catch (...) {
        writer->failure = std::current_exception();
        return 0;
    }
    writer->UsedSpace += size;
    return 1;
}

} // namespace

// The library's own function for this needs a buffer of the right size, and samples the whole profile to tell that.
std::string lcms_postscript_space(void* profile, uint32_t intent) {
    text_writer writer{};
    writer.Write = append;
    const bool is_made = cmsGetPostScriptColorResource(nullptr, cmsPS_RESOURCE_CSA, profile, intent, 0, &writer) > 0;
    // Nearly all of the text are the samples, of two digits each.
    constexpr uint64_t per_digit = 6 * work_budget::per_byte;
    work_scope::count(writer.text.size() * per_digit);
    if (writer.failure)
        std::rethrow_exception(writer.failure);
    return is_made ? std::move(writer.text) : std::string();
}

} // namespace platform
