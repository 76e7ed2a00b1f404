/*
 * Reads a list of streams in order, with at most one of them open at a time. Opening the composite
 * opens the first; read closes each stream as it runs out and opens the next, so one call can span
 * several. The index of the current stream carries the state: once it equals the number of
 * streams, the end is reached and nothing is left to close.
 */
#include "controller/streams/compositestream.h"

#include "controller/streams/sourcestream.h"

namespace DIZ {

CCompositeStream::~CCompositeStream() { closeQuietly(*this); }

bool CCompositeStream::addStream(const shared_ptr<IInputStream>& stream) {
    if (!stream)
        return false;
    m_streams.push_back(stream);
    return true;
}

void CCompositeStream::setReadNotification(ReadNotification notification, void* context) {
    m_notification = notification;
    m_notificationContext = context;
}

bool CCompositeStream::clone(shared_ptr<IEDLObject>& copy, IEDLClassFactory* factory) {
    if (!factory)
        return false;
    CCompositeStreamParams params;
    auto composite = makeStream<CCompositeStream>(factory, params);
    if (!composite)
        return false;
    // A stream that can't be cloned comes back as null, which addStream refuses, so one such
    // stream fails the whole clone. The caller's copy is assigned only after all have succeeded.
    for (const auto& stream : m_streams)
        if (!composite->addStream(cloneInputStream(stream, factory)))
            return false;
    composite->setReadNotification(m_notification, m_notificationContext);
    copy = composite;
    return true;
}

void CCompositeStream::open() {
    if (m_open)
        throwError(errOpenForRead, "Composite stream already open");
    m_current = 0;
    m_position = 0;
    m_wasOpened = true;
    if (m_streams.empty())
        throwError(errOpenForRead, "Composite stream has no substreams");
    m_streams[0]->open();
    // Set only after the first stream has opened, so that an exception from it leaves the
    // composite closed.
    m_open = true;
}

void CCompositeStream::close() {
    bool reading = m_open && m_current < m_streams.size();
    m_open = false;
    if (reading)
        m_streams[m_current]->close();
}

int32_t CCompositeStream::read(void* buffer, int32_t count) {
    if (!m_open || count < 0)
        return -1;
    auto* out = static_cast<uint8_t*>(buffer);
    int32_t total = 0;
    // With streams of 3 and 5 bytes, a read of 6 takes 3 from the first, closes it, opens the
    // second and takes 3 more.
    while (total < count && m_current < m_streams.size()) {
        auto& stream = *m_streams[m_current];
        int32_t n = stream.read(out + total, count - total);
        if (n < 0)
            return -1;
        total += n;
        // A window whose source ended early gives nothing more, but never says that it is at its end.
        if (n == 0 || stream.isAtEnd()) {
            stream.close();
            if (++m_current < m_streams.size() && !m_streams[m_current]->tryOpen()) {
                // Moving past the last stream keeps close from touching one that never opened.
                m_current = m_streams.size();
                return -1;
            }
        }
    }
    // The position passed is the one before this read, and a read of 0 bytes is reported too.
    if (m_notification)
        m_notification(m_notificationContext, m_position, total);
    m_position += total;
    return total;
}

// Without m_wasOpened a composite with no streams would be at its end before anyone opened it, as
// 0 equals 0. The result stays true after close, until the next open.
bool CCompositeStream::isAtEnd() { return m_wasOpened && m_current == m_streams.size(); }

shared_ptr<IEDLObject> CCompositeStreamParams::create(CClassParams*, IEDLClassFactory*) {
    return new CRCObjectSingle<CCompositeStream>;
}

shared_ptr<IInputStream> IInputStream::createComposite(IEDLClassFactory* factory,
                                                       const CEDLVector<shared_ptr<IInputStream>>& parts) {
    if (!factory || parts.empty())
        throwError(errBadArguments);
    CCompositeStreamParams params;
    auto composite = makeStreamOrThrow<CCompositeStream>(factory, params, "Failed to allocate composite stream");
    for (const auto& part : parts)
        if (!composite->addStream(part))
            throwError(errIO, "Failed to add stream to composite stream");
    return composite;
}

} // namespace DIZ
