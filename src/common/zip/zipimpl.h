// CZip, whose reading half is zip.cpp and whose writing half is zipwriter.cpp. For this folder's sources.
#pragma once

#include "common/zip/zip.h"
#include "common/zip/ziprecords.h"

#include "controller/isession.h"

#include <list>
#include <map>
#include <vector>

namespace DIZ {

class CZip : public IZip {
public:
    CZip(const shared_ptr<ISession>& session, const shared_ptr<IOutputStream>& output);
    void readDirectory(const shared_ptr<IRAInputStream>& source);
    void searchEntries(const shared_ptr<IRAInputStream>& source);

    shared_ptr<IInputStream> getEntryStream(const CEDLString& name) override;
    shared_ptr<IInputStream> getRawEntryStream(const CEDLString& name, bool& compressed, int64_t& storedSize,
                                               int64_t& uncompressedSize, uint32_t& crc) override;
    std::optional<ZipPart> openPart(const CEDLString& name) override;
    bool partExists(const CEDLString& name, uint32_t& pieceCount) override;
    CEDLVector<CEDLString> getPartEntryNames(const CEDLString& name) override;
    CEDLVector<CEDLString> getEntryNames() override;
    void setReadNotification(ReadNotification notification, void* context) override;

    void setIncremental(bool on) override;
    void addStream(const CEDLString& name, const shared_ptr<IInputStream>& stream, bool copyFirst,
                   bool compress) override;
    void addRawEntry(const CEDLString& name, const shared_ptr<IInputStream>& stream, bool copyFirst, bool compressed,
                     int64_t uncompressedSize, uint32_t crc) override;
    void replacePart(const CEDLString& name, const shared_ptr<IInputStream>& stream, bool copyFirst,
                     bool compress) override;
    void removeEntry(const CEDLString& name) override;
    void removePart(const CEDLString& name) override;
    void forceZip64() override { m_zip64 = true; }
    void writePending() override;
    void commit() override;

private:
    struct Entry : ZipEntryInfo {
        shared_ptr<IInputStream> stream; // An added entry has its stored bytes here while they are kept.
        bool inSource = false;
        bool written = false;
    };
    using Entries = std::list<Entry>;

    // The place of a header in the directory.
    struct HeaderPlace {
        uint64_t partHash; // see hashOfPart
        uint64_t offset;
        auto operator<=>(const HeaderPlace&) const = default;
    };

    static Entry makeSourceEntry(ZipEntryInfo info);
    void addSourceEntry(ZipEntryInfo info);
    void checkOpen() const;
    void checkWritable() const;
    Entry findEntry(const CEDLString& name) const;
    // Returns the entry with that key, or else those that are named like pieces of such a part.
    std::map<CEDLString, Entry> findEntries(const CEDLString& key) const;
    std::vector<Entry> findPart(const CEDLString& name) const; // An absent part has no entries.
    shared_ptr<IInputStream> getStoredBytes(const Entry& entry) const;

    void erase(const CEDLString& key);
    bool writesAtOnce() const;
    void writeEntry(Entry& entry);
    void storeHeaders();
    void writeDirectory();

    shared_ptr<ISession> m_session;
    IEDLClassFactory* m_factory;
    shared_ptr<IRAInputStream> m_source; // It is null for a new archive. Only its clones are opened.
    shared_ptr<IOutputStream> m_output;  // It is null for a read-only archive.
    ReadNotification m_notification = nullptr;
    void* m_notificationContext = nullptr;

    // An archive that is only read can have millions of entries. So nothing is kept of them but where their headers
    // are, ordered by the parts' hashes. The members below then stay empty, unless the directory was lost.
    std::vector<HeaderPlace> m_headers;

    // The entries stand in the order of the directory.
    Entries m_entries;
    // The key is zipKey. The map is ordered, so the pieces of a part are neighbours.
    std::map<CEDLString, Entries::iterator> m_index;
    std::vector<shared_ptr<IRAInputStream>> m_storedHeaders; // They stand in front of those of the entries.
    size_t m_storedHeaderCount = 0;
    bool m_open = true;
    bool m_modified = false; // Something has changed since the last commit.
    bool m_started = false;  // Some bytes have been written.
    bool m_incremental = false;
    bool m_zip64 = false;
    bool m_repaired = false; // The directory was lost, and perhaps entries with it.
};

} // namespace DIZ
