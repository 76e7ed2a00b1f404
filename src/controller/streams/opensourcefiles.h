// The files that open inputs read. Output streams refuse to write over them.
#pragma once

#include "controller/streams/edlstream.h"

namespace DrunVexa {

// Registers the file behind the stream, if there is one. Registrations are counted. Null throws errBadArguments.
void registerOpenSourceFile(const DIZ::shared_ptr<DIZ::IInputStream>& stream);
// Throws errGeneral when neither this stream nor another one of the same file is registered.
void unregisterOpenSourceFile(const DIZ::shared_ptr<DIZ::IInputStream>& stream);
void unregisterOpenSourceFileQuietly(const DIZ::shared_ptr<DIZ::IInputStream>& stream) noexcept; // for destructors
// Links to such a file count, too.
bool isOpenSourceFile(const DIZ::CEDLString& path);

// The check is on by default. It must be switched before any file is registered.
void setOpenSourceFileCheck(bool on);

} // namespace DrunVexa
