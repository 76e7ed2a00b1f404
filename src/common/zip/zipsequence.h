// CZipSequence: reads an archive from a stream that can't seek, by its local headers.
#pragma once

#include "common/zip/ziprecords.h"

#include "controller/streams/edlstream.h"

namespace DIZ {

class IEDLTempStoreObject;
class ISession;

// A member whose stored bytes wait in the temporary store.
struct ZipSpooledMember {
    ZipEntryInfo entry;
    shared_ptr<IEDLTempStoreObject> storedBytes;

    // Returns a new, closed stream of the member's content; see createZipMember.
    shared_ptr<IInputStream> createStream(IEDLClassFactory* factory) const;
};

class CZipSequence {
public:
    // The source must be open.
    CZipSequence(const shared_ptr<ISession>& session, const shared_ptr<IInputStream>& source);
    ~CZipSequence();

    // Returns the next member, and nothing at the first record that is no local header. Throws errInvalidZip if the
    // source ends before that, and errRead if it fails.
    std::optional<ZipSpooledMember> next();

private:
    std::string_view peekToEnd(size_t count);
    std::string_view peek(size_t count);
    CEDLString take(size_t count);
    void spool(IOutputStream& target, size_t count);
    void spoolToDescriptor(IOutputStream& target, ZipEntryInfo& entry, bool zip64);

    shared_ptr<ISession> m_session;
    shared_ptr<IInputStream> m_source;
    CEDLString m_ahead; // These bytes were read from the source; those from m_next on are unused.
    size_t m_next = 0;
};

} // namespace DIZ
