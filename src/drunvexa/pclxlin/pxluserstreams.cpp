// User streams: named runs of operators that a job records once and executes as often as it likes.
#include "drunvexa/pclxlin/pxlparser.h"

namespace DrunVexa {

namespace {

using enum ePxlAttribute;

// Joins the data of the ReadStream operators up to EndStream into one run of bytes; without a
// ReadStream the stream is stored empty.
void beginStream(CPxlParser& parser) {
    const CEDLWString name = parser.attributes.takeWideString(StreamName);
    parser.checkAttributesConsumed("BeginStream");
    std::vector<uint8_t> bytes;
    for (ePxlOperator tag = parser.readNextInGroup(); tag != ePOEndStream; tag = parser.readNextInGroup()) {
        if (tag != ePOReadStream)
            parser.fail("BeginStream: IllegalOperatorSequence");
        // The length is given twice, as an attribute and in front of the data, and the two must
        // agree: with 10 announced, an embedded 12 is ExtraData and an embedded 8 is
        // IllegalDataLength.
        const uint32_t announced = parser.attributes.takeUInt(StreamDataLength);
        const uint32_t length = parser.stream().readEmbeddedLength();
        if (length != announced)
            parser.fail(length > announced ? "BeginStream: ExtraData" : "BeginStream: IllegalDataLength");
        parser.stream().append(bytes, length);
    }
    // Stored only once EndStream has been reached, so that a name does not stand for a half-read
    // stream.
    parser.session.userStreams.set(name, std::make_shared<const std::vector<uint8_t>>(std::move(bytes)));
}

void execStream(CPxlParser& parser) {
    const CPxlUserStream* stream = parser.session.userStreams.find(parser.attributes.takeWideString(StreamName));
    // An unknown name is passed over without an error.
    if (!stream)
        return;
    // A stream that invoked itself, directly or through another one, would run without end.
    if (parser.isExecuting(*stream))
        parser.fail("ExecStream: Cannot reinvoke stream that is already being executed");
    parser.execute(*stream);
}

void removeStream(CPxlParser& parser) {
    const CEDLWString name = parser.attributes.takeWideString(StreamName);
    const CPxlUserStream* stream = parser.session.userStreams.find(name);
    if (!stream)
        return;
    // What runs is the stored object itself, so it has to stay in the session until it is done.
    if (parser.isExecuting(*stream))
        parser.fail("ExecStream: Cannot remove stream that is being executed");
    parser.session.userStreams.remove(name);
}

} // namespace

CPxlOperators getUserStreamOperators() {
    static constexpr CPxlOperatorInfo rows[] = {
        {ePOBeginStream, "BeginStream", ePxlScanned, beginStream},
        {ePOExecStream, "ExecStream", ePxlScanned, execStream},
        {ePORemoveStream, "RemoveStream", ePxlScanned, removeStream},
    };
    return rows;
}

} // namespace DrunVexa
