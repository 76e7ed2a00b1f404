/*
 * Gives Little CMS allocation functions that count, per thread, the refusals that point to a lack
 * of memory. A watch keeps the count from its start and compares it later; nothing resets it, so
 * watches can nest.
 */
#include "platform/lcmsmemory.h"

#include "platform/memory.h"

#include <lcms2_plugin.h>

#include <cstdlib>
#include <mutex>
#include <new>

namespace platform {

namespace {

thread_local uint32_t refusals = 0;

// Damaged profiles claim large tables, and are refused those without a lack of memory.
void* note(void* block, cmsUInt32Number size) {
    constexpr cmsUInt32Number large = 64 << 20;
    // A refused 1 KB counts at once, a refused 100 MB only if memory_is_short() agrees. Null for
    // size 0 is no refusal.
    if (!block && size > 0 && (size < large || memory_is_short()))
        ++refusals;
    return block;
}

// The library's own functions have this limit, too.
constexpr cmsUInt32Number most = 512 << 20;

void* allocate(cmsContext, cmsUInt32Number size) { return size > most ? nullptr : note(std::malloc(size), size); }
void* reallocate(cmsContext, void* block, cmsUInt32Number size) {
    // Above the limit nothing is counted, and the old block stays valid.
    return size > most ? nullptr : note(std::realloc(block, size), size);
}
void release(cmsContext, void* block) { std::free(block); }

} // namespace

lcms_memory_watch::lcms_memory_watch() : m_before(refusals) {
    static std::once_flag installed;
    // cmsPlugin changes the global context, so one call serves all threads.
    std::call_once(installed, [] {
        static cmsPluginMemHandler functions{
            {cmsPluginMagicNumber, 2000, cmsPluginMemHandlerSig, nullptr}, allocate, release, reallocate, {}, {}, {}};
        cmsPlugin(&functions);
    });
}

bool lcms_memory_watch::was_refused() const { return refusals != m_before; }

void lcms_memory_watch::throw_if_refused() const {
    if (was_refused())
        throw std::bad_alloc();
}

} // namespace platform
