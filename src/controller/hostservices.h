// What the SDK asks of the system it runs on, with its own errors. Paths are UTF-8.
#pragma once

#include "controller/text/edlstring.h"

#include <cstdint>

namespace DIZ {

class CEDLBuffer;

// Settings longer than 260 UTF-16 units read as empty, like those that aren't set.
CEDLString dizGetEnv(const char* name);
// False unless the whole text is a number; out-of-range ones are clamped.
bool dizGetEnvInt(const char* name, int32_t& value);

// Empty for an empty path.
CEDLString dizGetFullPath(const CEDLString& path);
// Where this user's caches go, with a final '/'.
CEDLString dizGetAppDataDirectory();
bool dizIsDirectory(const char* path);
bool dizFileExists(const char* path); // and is no folder

// These wait for others that hold the file, and throw errIO. Files above 2 GiB are refused.
void dizReadWholeFile(const CEDLString& path, CEDLBuffer& content);
void dizWriteWholeFile(const CEDLString& path, const CEDLBuffer& content);

uint32_t dizRandom();
int32_t dizGetProcessorCount();

// Keeps 2 MiB that the first failed allocation sets free, so that unwinding has room. The first call counts.
void installGrowZone();

// Reports of failures that nobody else hears of, for whoever looks for one: they change nothing. No receiver is set
// unless a developer sets one.
using DebugCallback = int32_t (*)(void* context, const char* function, const char* text);
void setDebugCallback(DebugCallback callback, void* context);
int32_t dizDebugMessage(const char* function, const char* text) noexcept;
[[gnu::format(printf, 2, 3)]] int32_t dizDebugMessagef(const char* function, const char* format, ...) noexcept;

} // namespace DIZ
