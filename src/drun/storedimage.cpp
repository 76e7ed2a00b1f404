#include "drun/storedimage.h"

#include "controller/isession.h"
#include "controller/streams/tempstore.h"
#include "dom/paint/domcolorspace.h"

namespace DIZ {

CStoredStreams::CStoredStreams(ISession& session, bool compressed) {
    shared_ptr<IRAOutputStream> writer;
    session.getTempStore()->createReaderAndWriter(m_object, writer);
    input = m_object;
    output = writer;
    if (compressed) {
        input = IInputStream::createLz4Decoder(session.getFactory(), input);
        output = IOutputStream::createLz4Encoder(session.getFactory(), output, true);
    }
}

CStoredImageWriter::CStoredImageWriter(ISession& session, const shared_ptr<IDOMColorSpace>& space, uint32_t width,
                                       uint32_t height, uint8_t bitsPerComponent, eExtraChannelType extraChannel,
                                       eDOMImageType type)
    : m_streams(session, true) {
    m_image = IDOMRawImage::create(session.getFactory(), m_writer, space, width, height, bitsPerComponent, 96, 96,
                                   extraChannel, m_streams.input, m_streams.output, type);
}

shared_ptr<IDOMImage> CStoredImageWriter::finish() {
    m_writer->flush();
    m_streams.output->close();
    return m_image;
}

} // namespace DIZ
