/*
 * Converts between the /XFA value of a form and a list of named packets. Reading takes a single
 * stream or an array of pairs, and passes over what doesn't fit. Writing puts the bytes of each
 * packet into a new stream of the store and returns the value, which the caller has to enter in
 * the form. An empty name on a lone packet stands for the single stream, so that form survives
 * reading and writing.
 */
#include "drunvexa/pdfdoc/forms/xfa.h"

#include "drunvexa/pdfdoc/filespecreader.h"
#include "drunvexa/pdfdoc/objectstoredict.h"

#include "controller/edlerror.h"
#include "controller/streams/streamclasses.h"

using namespace DIZ;

namespace DrunVexa {

std::vector<CXFAPacket> readXFAPackets(IPDFObjectStore& store) {
    const shared_ptr<IPDFObject> value = resolveIn(store, asDictionary(store.getRoot())->get("XFA"));
    if (const auto stream = dynamicCast<IPDFStream>(value))
        return {{{}, stream->getRAInputStream()}};
    std::vector<CXFAPacket> packets;
    const auto array = dynamicCast<IPDFArray>(value);
    // The test of i + 1 leaves out a last name without a partner: five elements give the pairs 0-1
    // and 2-3. A pair of wrong types is dropped as a whole, so the later ones stay in step.
    for (uint32_t i = 0; array && i + 1 < array->getLength(); i += 2) {
        const auto name = dynamicCast<IPDFString>(resolveIn(store, array->get(i)));
        const auto stream = dynamicCast<IPDFStream>(resolveIn(store, array->get(i + 1)));
        if (name && stream)
            packets.push_back({readText(name), stream->getRAInputStream()});
    }
    return packets;
}

shared_ptr<IPDFObject> addXFAPackets(IEDLClassFactory* factory, IPDFObjectStore& store,
                                     const std::vector<CXFAPacket>& packets) {
    if (packets.empty())
        return nullptr;
    const shared_ptr<IPDFArray> array = IPDFArray::create(0);
    for (const CXFAPacket& packet : packets) {
        if (!packet.content)
            throwError(errBadArguments);
        // The content is read to its end before the new stream is made, so that stream doesn't
        // depend on the packet's source.
        CEDLString bytes;
        if (!IInputStream::readAllToString(packet.content, bytes))
            throwError(errIO);
        array->append(IPDFString::createTextString(packet.name));
        array->append(store.addObject(IPDFStream::create(factory, createBytesStream(factory, bytes))));
    }
    // Element 1 is the reference to the only stream, behind its empty name. Two or more packets
    // need the array even if their names are empty.
    return packets.size() == 1 && packets.front().name.empty() ? array->get(1) : shared_ptr<IPDFObject>(array);
}

} // namespace DrunVexa
