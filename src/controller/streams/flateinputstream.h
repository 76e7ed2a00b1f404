// The way from a Flate decoder back to its data, for those who would only compress its output again.
#pragma once

#include "controller/streams/edlstream.h"

namespace DIZ {

// A reader of the whole zlib stream that the stream decodes; null for any other kind of stream.
shared_ptr<IInputStream> getZlibSource(const shared_ptr<IInputStream>& stream, IEDLClassFactory* factory);

} // namespace DIZ
