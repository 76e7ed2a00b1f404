// The files that open inputs read. Output streams refuse to write over them.
#pragma once

#include "controller/streams/edlstream.h"

namespace DrunVexa {

// Counts the file behind the stream, if there is one. Null throws errBadArguments.
void registerOpenSourceFile(const DIZ::shared_ptr<DIZ::IInputStream>& stream);
void unregisterOpenSourceFile(const DIZ::shared_ptr<DIZ::IInputStream>& stream);
bool isOpenSourceFile(const DIZ::CEDLString& path);

// On at first. Switch it before any file is registered.
void setOpenSourceFileCheck(bool on);

} // namespace DrunVexa
