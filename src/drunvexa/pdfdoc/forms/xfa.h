// A form's XML description (/XFA) is one stream, or an array of names and streams. The XML itself is not parsed.
#pragma once

#include "drunvexa/form.h"

namespace DrunVexa {

// The store's root is the form's dictionary.
std::vector<CXFAPacket> readXFAPackets(IPDFObjectStore& store);
// Adds copies of the packets' data to the store, and returns the value for the /XFA entry, or null if there are no
// packets.
shared_ptr<IPDFObject> addXFAPackets(DIZ::IEDLClassFactory* factory, IPDFObjectStore& store,
                                     const std::vector<CXFAPacket>& packets);

} // namespace DrunVexa
