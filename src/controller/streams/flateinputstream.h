// Access to the compressed data behind a Flate decoder, for callers that would only compress its output again.
#pragma once

#include "controller/streams/edlstream.h"

namespace DIZ {

// Returns a reader of the whole zlib stream that the stream decodes, or null when it is any other kind of stream.
shared_ptr<IInputStream> getZlibSource(const shared_ptr<IInputStream>& stream, IEDLClassFactory* factory);

} // namespace DIZ
