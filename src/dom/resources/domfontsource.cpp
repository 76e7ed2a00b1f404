#include "dom/resources/domfontsource.h"

#include "dom/domclassid.h"
#include "dom/domrecord.h"
#include "dom/domregister.h"

#include "controller/values/edlhash.h"
#include "controller/edllock.h"
#include "controller/streams/edlstream.h"

#include <charconv>

namespace DIZ {

DOM_RECORD_BODY(IDOMFontSourceStreamFilter::Data, Data);
DOM_RECORD_BODY(IDOMFontSourceFromStream::Data, Data);

class CDOMFontSourceFromStream : public IDOMFontSourceFromStream {
public:
    const CClassID& getClassID() const override { return classid::CDOMFontSourceFromStream; }
    void setFactory(IEDLClassFactory* factory) { m_factory = factory; }
    bool init(CClassParams* params) override {
        auto* record = dynamic_cast<Data*>(params);
        if (!record || !record->stream)
            return false;
        CEDLLock lock(m_lock);
        m_data = *record;
        // A hash left over from an earlier record would belong to other data.
        m_hash = 0;
        return true;
    }
    bool clone(shared_ptr<IEDLObject>& copy, IEDLClassFactory* factory) override {
        CEDLLock lock(m_lock);
        return cloneFromRecord(getClassID(), m_data, copy, factory);
    }
    // The data is hashed once, because the font library asks with every glyph run.
    bool hash(uint64_t& state) override {
        CEDLLock lock(m_lock);
        // getStream takes the lock a second time here, so it must let one thread enter twice. If
        // the data happens to hash to 0, it is merely hashed again next time.
        if (!m_hash && (!m_data.stream || !getStream()->hash(m_hash)))
            return false;
        hashValue(m_hash, state);
        // The flag stays out of the cached value and is added on each call, so equal data with and
        // without hinting gives different hashes.
        hashValue(m_data.noHinting, state);
        return true;
    }

    eFontSourceKind getSourceKind() const override { return eFontSourceStream; }
    CEDLString getSourceName() const override { return m_data.name; }
    shared_ptr<IInputStream> getStream() override {
        CEDLLock lock(m_lock);
        if (!m_data.stream)
            throwError(errBadFont, "Font has no Font Source");
        // Callers get a clone, so that one doesn't move the read position of another. If no clone
        // can be made, they share the record's own stream.
        const auto copy = cloneInputStream(m_data.stream, m_factory);
        return copy ? copy : m_data.stream;
    }
    bool getNoHinting() const override { return m_data.noHinting; }

private:
    CEDLCriticalSection m_lock;
    Data m_data;
    IEDLClassFactory* m_factory = nullptr;
    uint64_t m_hash = 0; // 0: not known
};

shared_ptr<IDOMFontSourceFromStream> IDOMFontSourceFromStream::create(IEDLClassFactory* factory,
                                                                      const shared_ptr<IInputStream>& stream,
                                                                      const CEDLString& name, int64_t length) {
    if (!factory || !stream)
        throwError(errBadArguments);
    Data data;
    data.name = name;
    data.stream = stream;
    data.length = length;
    return createFromRecord<IDOMFontSourceFromStream>(factory, classid::CDOMFontSourceFromStream, data);
}

void obfuscateXPSFontHeader(uint8_t header[32], const CEDLString& partName) {
    size_t slash = partName.rfind('/');
    if (slash == CEDLString::npos)
        return;
    uint8_t key[16];
    size_t next = slash + 1, end = partName.rfind('.');
    // A dot in a folder name, as in "/a.b/font", doesn't start an extension, so the name then runs
    // to its end.
    if (end == CEDLString::npos || end < next)
        end = partName.size();

    // The digits fill the key from its last byte down: a name that starts with "0011" gives
    // key[15] = 0x00 and key[14] = 0x11.
    for (int i = 15; i >= 0; --i, next += 2) {
        while (next < end && partName[next] == '-')
            ++next;
        const char* digits = partName.data() + next;
        // Comparing the end pointer rejects a pair such as "4G", of which from_chars would take
        // only the 4.
        if (next + 2 > end || std::from_chars(digits, digits + 2, key[i], 16).ptr != digits + 2)
            return;
    }
    // The header changes only after the whole key has been read. The key is used twice, so bytes 0
    // and 16 both meet key[0].
    for (int i = 0; i < 32; ++i)
        header[i] ^= key[i % 16];
}

// Plain data of a font that XPS obfuscated by its part name.
class CDOMFontSourceObfuscationConverter : public IDOMFontSourceStreamFilter {
public:
    const CClassID& getClassID() const override { return classid::CDOMFontSourceObfuscationConverter; }
    void setFactory(IEDLClassFactory* factory) { m_factory = factory; }
    bool init(CClassParams* params) override {
        auto* record = dynamic_cast<Data*>(params);
        if (!record || !record->source)
            return false;
        m_data = *record;
        return true;
    }
    bool clone(shared_ptr<IEDLObject>& copy, IEDLClassFactory* factory) override {
        return cloneFromRecord(getClassID(), m_data, copy, factory);
    }
    bool hash(uint64_t& state) override {
        // The name belongs in the hash because it supplies the key: the same bytes under another
        // name give other plain data.
        CEDLString name = getSourceName();
        hashBytes("Obfuscated", 10, state);
        hashBytes(name.data(), uint32_t(name.size()), state);
        return m_data.source && m_data.source->hash(state);
    }

    eFontSourceKind getSourceKind() const override { return eFontSourceFilter; }
    CEDLString getSourceName() const override { return m_data.source ? m_data.source->getSourceName() : CEDLString(); }
    shared_ptr<IInputStream> getStream() override { return getFilteredStream(); }
    // Nothing is kept, so each call reads and converts the source anew.
    shared_ptr<IInputStream> getFilteredStream() override {
        if (!m_data.source)
            throwError(errBadFont, "Font has no Font Source");
        CEDLString bytes;
        if (!IInputStream::readAllToString(m_data.source->getStream(), bytes))
            throwError(errIO);
        if (bytes.size() >= 32)
            obfuscateXPSFontHeader(reinterpret_cast<uint8_t*>(bytes.data()), getSourceName());
        return IInputStream::createFromMemory(m_factory, bytes.data(), int64_t(bytes.size()), true, false);
    }

private:
    // Written in init alone, which is why the methods read it without a lock.
    Data m_data;
    IEDLClassFactory* m_factory = nullptr;
};

CDOMClasses fontSourceClasses() {
    static constexpr CClassRow rows[] = {
        {classid::CDOMFontSourceFromStream, createWithRecord<CDOMFontSourceFromStream>},
        {classid::CDOMFontSourceObfuscationConverter, createWithRecord<CDOMFontSourceObfuscationConverter>},
    };
    return rows;
}

} // namespace DIZ
