// The stream over the bytes of one member of an archive.
#pragma once

#include "common/zip/ziprecords.h"

#include "controller/streams/streamclasses.h"

namespace DIZ {

// Throws errInvalidZip for an entry that is encrypted, packed by an unknown method or of an impossible size.
void checkZipEntryReadable(const ZipEntryInfo& entry);

// The stream inflates the stored bytes if need be. If it was read from start to end and the CRC is wrong, the loss is
// reported. It has random access if `storedBytes` has it and the member is not compressed.
shared_ptr<IInputStream> createZipMember(IEDLClassFactory* factory, const shared_ptr<IInputStream>& storedBytes,
                                         const ZipEntryInfo& entry, ReadNotification notification = nullptr,
                                         void* context = nullptr);

} // namespace DIZ
