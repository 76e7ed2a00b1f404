// A form's description in XML (/XFA): one stream, or an array of names and streams. The XML isn't looked at.
#pragma once

#include "drunvexa/form.h"

namespace DrunVexa {

// The store's root is the form's dictionary.
std::vector<CXFAPacket> readXFAPackets(IPDFObjectStore& store);
// Adds copies of the packets' data to the store, and gives the value of the entry: null for no packets.
shared_ptr<IPDFObject> addXFAPackets(DIZ::IEDLClassFactory* factory, IPDFObjectStore& store,
                                     const std::vector<CXFAPacket>& packets);

} // namespace DrunVexa
