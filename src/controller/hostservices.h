// The services of the operating system as the SDK uses them: failures become SDK errors. Paths are UTF-8.
#pragma once

#include "controller/edlerror.h"

#include <cstdint>

namespace DIZ {

class CEDLBuffer;

// Returns an empty text for a variable that isn't set or is longer than 260 UTF-16 units.
CEDLString dizGetEnv(const char* name);
// Returns false unless the whole text is a number. Numbers out of range are clamped.
bool dizGetEnvInt(const char* name, int32_t& value);
// Returns the usual number unless the variable holds another one that isn't below the least.
uint32_t dizGetEnvCount(const char* name, uint32_t least, uint32_t usual);

// An empty path stays empty.
CEDLString dizGetFullPath(const CEDLString& path);
// Returns the folder for this user's caches, with a final '/'.
CEDLString dizGetAppDataDirectory();
bool dizIsDirectory(const char* path);
bool dizFileExists(const char* path); // A folder doesn't count.

// These throw errIO. Reading waits for others that hold the file, and refuses files above 2 GiB. Writing that fails
// leaves the file as it was.
void dizReadWholeFile(const CEDLString& path, CEDLBuffer& content);
void dizWriteWholeFile(const CEDLString& path, const CEDLBuffer& content);

uint32_t dizRandom();
int32_t dizGetProcessorCount();

// Reserves 2 MiB that the first failed allocation sets free, so that unwinding has room. Further calls do nothing.
void installGrowZone();

// Debug messages report failures that nobody else hears of. They go nowhere unless a developer sets a callback.
using DebugCallback = int32_t (*)(void* context, const char* function, const char* text);
void setDebugCallback(DebugCallback callback, void* context);
// Callers ask this before they do work that only a message needs.
bool hasDebugCallback();
int32_t dizDebugMessage(const char* function, const char* text) noexcept;
[[gnu::format(printf, 2, 3)]] int32_t dizDebugMessagef(const char* function, const char* format, ...) noexcept;

// Throws an error whose text many faults share. The debug message tells which one it was.
template<class... P>
[[noreturn, gnu::cold]] void throwExplained(ErrorSite site, const char* function, const char* reason,
                                            const P&... parameters) {
    dizDebugMessage(function, reason);
    throwError(site, parameters...);
}

} // namespace DIZ
