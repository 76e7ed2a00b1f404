#include "dom/resources/domfontopentype.h"

#include "dom/domclassid.h"
#include "dom/domrecord.h"
#include "dom/resources/domfontprogram.h"
#include "dom/domregister.h"
#include "dom/resources/domsfnt.h"

#include "common/font/otffont.h"
#include "common/libfont/fontlibrary.h"
#include "controller/attempt.h"
#include "controller/values/byteorder.h"
#include "controller/values/edlhash.h"
#include "controller/edllock.h"
#include "controller/streams/edlstream.h"
#include "controller/hostservices.h"
#include "controller/isession.h"

namespace DIZ {

DOM_RECORD_BODY(IDOMFontOpenType::Data, Data);

namespace {

// Indexed by eKind, so the order must match the enum. Entry 0 is only a placeholder, since the
// TrueType tag is a number and not text. Tags have four characters, hence the space in "cvt ".
constexpr const char* signatures[] = {"",     "OTTO", "ttcf", "BASE", "cmap", "GSUB", "LTSH", "OS/2", "head",
                                      "hhea", "vhea", "maxp", "name", "cvt ", "fpgm", "gasp", "gdir", "glyf",
                                      "loca", "post", "prep", "mort", "hmtx", "vmtx", "VORG"};

uint32_t tagOf(IDOMFontOpenType::Signature::eKind kind) {
    IDOMFontOpenType::Signature signature;
    signature.set(kind);
    return signature.tag;
}

// Reads tables where they lie in the font's stream.
class TableAccessor : public IFontOpenTypeTableAccessor {
public:
    // Throws when the stream has no such face.
    TableAccessor(const shared_ptr<IRAInputStream>& stream, uint32_t faceIndex) : m_stream(stream) {
        m_length = stream->getLength();
        int64_t directory = 0;
        uint8_t header[16];
        // Twelve bytes cover the header of a single font as well as the fixed part of a
        // collection's header, so one read serves to tell them apart.
        read(0, header, 12);
        if (dizReadUInt32(header, dizBigEndian) == tagOf(IDOMFontOpenType::Signature::eTTCF)) {
            if (faceIndex >= dizReadUInt32(header + 8, dizBigEndian))
                fail();
            // The offsets of the faces follow the collection header, four bytes each: that of face
            // 2 lies at 12 + 4 * 2 = 20. The header is then read again from the chosen face,
            // because the loop below takes the table count from it.
            read(12 + 4 * int64_t(faceIndex), header, 4);
            directory = dizReadUInt32(header, dizBigEndian);
            read(directory, header, 12);
        } else if (faceIndex) {
            // A file that isn't a collection has face 0 only.
            fail();
        }
        // The table count is at byte 4, and the 16-byte records start at byte 12, so the third
        // record is at 12 + 32 = 44 from the directory.
        for (uint32_t i = dizReadUInt16(header + 4, dizBigEndian), at = 12; i; --i, at += 16) {
            uint8_t record[16];
            read(directory + at, record, 16);
            // Bytes 4 to 7 of a record hold the checksum, which isn't checked. The offset counts
            // from the start of the file, even in a collection.
            m_tables.push_back({dizReadUInt32(record, dizBigEndian), dizReadUInt32(record + 8, dizBigEndian),
                                dizReadUInt32(record + 12, dizBigEndian)});
        }
    }

    bool hasTable(uint32_t tag) const override { return find(tag); }
    // Returns 0 for a missing table or one that starts at or past the end of the file. A table
    // that claims 300 bytes at offset 900 of a 1000-byte file has a length of 100 here.
    int32_t getTableLength(uint32_t tag) const override {
        const Table* table = find(tag);
        // No longer than the file.
        return table && table->offset < m_length
                   ? int32_t(std::min<int64_t>(table->length, std::min<int64_t>(m_length - table->offset, INT32_MAX)))
                   : 0;
    }
    // Copies at most size bytes from the table's start and returns their number, or -1 if the
    // table is missing or empty or the read fails.
    int32_t tableCopy(void* buffer, uint32_t size, uint32_t tag) const override {
        int32_t length = std::min(getTableLength(tag), int32_t(std::min<uint32_t>(size, INT32_MAX)));
        // Seek and read must stay together, because threads that share this accessor also share
        // the stream's position. find can't return null below, since the length is checked first.
        CEDLLock lock(m_lock);
        if (length <= 0 || !m_stream->seek(find(tag)->offset) || !m_stream->completeRead(buffer, length))
            return -1;
        return length;
    }

private:
    struct Table {
        uint32_t tag, offset, length;
    };
    [[noreturn]] static void fail() { throwError(errBadFont, "Failed to open font package"); }
    // Returns the first match if a tag occurs twice. The pointer stays valid because m_tables
    // grows only in the constructor.
    const Table* find(uint32_t tag) const {
        for (const Table& table : m_tables)
            if (table.tag == tag)
                return &table;
        return nullptr;
    }
    // Takes no lock, as only the constructor calls it, before another thread can see the object.
    void read(int64_t offset, uint8_t* bytes, int32_t count) {
        if (!m_stream->seek(offset) || !m_stream->completeRead(bytes, count))
            fail();
    }

    mutable CEDLCriticalSection m_lock;
    shared_ptr<IRAInputStream> m_stream;
    int64_t m_length;
    CEDLVector<Table> m_tables;
};

} // namespace

// Sets tag and kind together. An unknown number leaves both as they were, so tagOf would return 0
// for it. As an example, eOTTO reads "OTTO" as the big-endian number 0x4F54544F.
void IDOMFontOpenType::Signature::set(eKind newKind) {
    if (newKind == eTrueType) {
        tag = 0x10000;
    } else if (newKind == eNone) {
        tag = 0;
    } else if (newKind > eTrueType && newKind < int32_t(std::size(signatures))) {
        tag = dizReadUInt32(signatures[newKind], dizBigEndian);
    } else {
        dizDebugMessage("DIZ::IDOMFontOpenType::Signature::set",
                        "programming error: truetype signature entry not entered\n");
        return;
    }
    kind = newKind;
}

// Methods that hold m_lock call others that take it again, as getFontOpenTypeTableAccessor does
// through getStream and getFontSource, so the lock must let one thread enter twice.
class CDOMFontOpenType : public IDOMFontOpenType {
public:
    const CClassID& getClassID() const override { return classid::CDOMFontOpenType; }
    void setFactory(IEDLClassFactory* factory) { m_factory = factory; }
    bool init(CClassParams* params) override {
        auto* record = dynamic_cast<Data*>(params);
        if (!record)
            return false;
        CEDLLock lock(m_lock);
        m_data = *record;
        openSource();
        return true;
    }
    bool clone(shared_ptr<IEDLObject>& copy, IEDLClassFactory* factory) override {
        // getData copies the record under the lock, so the new object is made from a consistent
        // state without holding the lock meanwhile.
        Data data = getData();
        return cloneFromRecord(getClassID(), data, copy, factory);
    }
    // All that makes one engine font differ from another.
    bool hash(uint64_t& state) override {
        CEDLLock lock(m_lock);
        if (!m_data.fontSource || !m_data.fontSource->hash(state))
            return false;
        hashBytes(m_data.name.data(), uint32_t(m_data.name.size()), state);
        // The flags are widened to int32_t so that the array has no padding bytes, whose random
        // contents would spoil the hash.
        int32_t values[] = {m_data.typeCode, m_data.descriptorFlags, m_data.obfuscated, m_data.subset};
        hashBytes(values, sizeof values, state);
        // Comparing pointers is enough: a map's contents are const, and m_hashedMap keeps the map
        // alive, so a new map can't turn up at the same address. A font without a map contributes
        // 0.
        if (m_hashedMap != m_data.cidMap) {
            m_hashedMap = m_data.cidMap;
            m_mapHash = 0;
            if (m_hashedMap)
                hashBytes(m_hashedMap->glyphs.data(), m_hashedMap->glyphs.size() * 2, m_mapHash);
        }
        hashBytes(&m_mapHash, sizeof m_mapHash, state);
        return true;
    }

    eFontSourceKind getSourceKind() const override { return eFontSourceFont; }
    CEDLString getSourceName() const override { return getFontSource()->getSourceName(); }
    shared_ptr<IInputStream> getStream() override { return getFontSource()->getStream(); }
    eFontType getFontType() const override { return eFontOpenType; }
    shared_ptr<IDOMFontSource> getFontSource() const override {
        CEDLLock lock(m_lock);
        if (!m_plainSource)
            throwError(errBadFont, "Font has no Font Source");
        return m_plainSource;
    }
    void setFontSource(const shared_ptr<IDOMFontSource>& source) override {
        if (!source)
            throwError(errBadArguments);
        CEDLLock lock(m_lock);
        m_data.fontSource = source;
        openSource();
    }

    // The plain getters from here on take no lock, because their fields are written in init alone.
    // Only fontSource and cidMap can change later.
    bool isEmbedded() const override { return m_data.embedded; }
    bool isObfuscated() const override { return m_data.obfuscated; }
    bool getDoNotEmbedInPDF() const override { return m_data.doNotEmbedInPDF; }
    bool getDoNotEmbedInPostScript() const override { return m_data.doNotEmbedInPostScript; }
    bool isSubset() const override { return m_data.subset; }
    CEDLString getFontName() const override { return m_data.name; }
    int32_t getFontTypeCode() const override { return m_data.typeCode; }
    int32_t getDescriptorFlags() const override { return m_data.descriptorFlags; }
    shared_ptr<CCIDMap> getCIDMap() const override {
        CEDLLock lock(m_lock);
        return m_data.cidMap;
    }
    void setCIDMap(const shared_ptr<CCIDMap>& map) override {
        CEDLLock lock(m_lock);
        m_data.cidMap = map;
    }
    Data getData() const override {
        CEDLLock lock(m_lock);
        return m_data;
    }

    eFileKind getFileKind() override {
        // Reading the stream would build the complete file just to learn its first four bytes.
        if (const auto bare = dynamicCast<IDOMFontSourceFromProgram>(getFontSource()))
            return bare->hasTrueTypeOutlines() ? eFileTrueType : eFileCFF;
        // The zeros make an empty stream come out as eFileOther, because no kind of file has the
        // tag 0.
        uint8_t bytes[4] = {};
        shared_ptr<IInputStream> stream = getStream();
        stream->open();
        stream->completeRead(bytes, 4);
        stream->close();
        uint32_t tag = dizReadUInt32(bytes, dizBigEndian);
        if (tag == tagOf(Signature::eTrueType))
            return eFileTrueType;
        if (tag == tagOf(Signature::eOTTO))
            return eFileCFF;
        return tag == tagOf(Signature::eTTCF) ? eFileCollection : eFileOther;
    }
    // Keeps the accessor of the last face only, so a caller that alternates between two faces has
    // the directory read anew each time.
    shared_ptr<IFontOpenTypeTableAccessor> getFontOpenTypeTableAccessor(uint32_t faceIndex) override {
        CEDLLock lock(m_lock);
        if (!m_accessor || m_accessorFace != faceIndex) {
            shared_ptr<IInputStream> stream = getStream();
            auto direct = dynamicCast<IRAInputStream>(stream);
            // Tables are read by seeking, so a stream without random access is first read into
            // memory as a whole.
            if (!direct) {
                CEDLString bytes;
                if (!IInputStream::readAllToString(stream, bytes))
                    throwError(errBadFont, "Failed to open font package");
                direct = IInputStream::createFromMemory(m_factory, bytes.data(), int64_t(bytes.size()), true, false);
            }
            direct->open();
            // If the constructor throws, m_accessor and m_accessorFace still hold the previous,
            // matching pair.
            m_accessor = new CRCObjectSingle<TableAccessor>(direct, faceIndex);
            m_accessorFace = faceIndex;
        }
        return m_accessor;
    }
    void releaseFile() override {
        const auto bare = dynamicCast<IDOMFontSourceFromProgram>(getFontSource());
        if (!bare)
            return;
        CEDLLock lock(m_lock);
        // The accessor holds a stream of the complete file and would keep on using it after the
        // release.
        m_accessor = nullptr;
        bare->releaseFile();
    }
    uint16_t getFsType(uint32_t faceIndex) override {
        if (const auto bare = dynamicCast<IDOMFontSourceFromProgram>(getFontSource()))
            return bare->getFsType();
        const shared_ptr<IFontOpenTypeTableAccessor> accessor = getFontOpenTypeTableAccessor(faceIndex);
        const uint32_t tag = tagOf(Signature::eOS2);
        const auto table = accessor->getTableLength(tag) > 0 ? readTableBlob(accessor, tag) : nullptr;
        // The rights are the 16-bit number at byte 8 of the OS/2 table, so a table of fewer than
        // 10 bytes has none to offer and counts as 0.
        return table && table->getPackedSize() >= 10 ? dizReadUInt16(table->getStorage() + 8, dizBigEndian) : 0;
    }
    bool isEmbeddingRestricted(uint32_t faceIndex) override {
        uint16_t rights = getFsType(faceIndex);
        constexpr uint16_t usageBits = 0xf, restrictedLicense = 2, bitmapsOnly = 0x200;
        // The restricted licence counts only if it is the sole usage bit: 0x0002 is restricted,
        // but 0x0006 also grants preview and print and is not. 0x0204 is restricted because only
        // bitmaps may be embedded.
        return (rights & usageBits) == restrictedLicense || (rights & bitmapsOnly);
    }

    CEDLString getPostScriptName(IEDLClassFactory* factory, uint32_t faceIndex) override {
        return readNames(factory, faceIndex).first;
    }
    CEDLString getFullName(IEDLClassFactory* factory, uint32_t faceIndex) override {
        return readNames(factory, faceIndex).second;
    }
    uint32_t getGlyphCount(uint32_t faceIndex) override {
        auto table = readTableBlob(getFontOpenTypeTableAccessor(faceIndex), tagOf(Signature::eMaxp));
        // The glyph count is the 16-bit number at byte 4 of maxp, which takes 6 bytes. Unlike
        // getFsType, this throws if the table is missing, since there is no sensible default.
        if (!table || table->getPackedSize() < 6)
            throwError(errBadFont, "Failed to read maxp table");
        return dizReadUInt16(table->getStorage() + 4, dizBigEndian);
    }
    CEDLVector<std::pair<uint32_t, uint16_t>> getCodeMap(uint32_t faceIndex) override {
        uint32_t count = getGlyphCount(faceIndex);
        CEDLVector<std::pair<uint32_t, uint16_t>> codes;
        auto table = readCmapTable(getFontOpenTypeTableAccessor(faceIndex), uint16_t(count));
        // A cmap may name glyphs that the font lacks. With a count of 100, a code that leads to
        // glyph 100 is dropped.
        for (const auto& [code, glyph] : table->glyphs)
            if (glyph < count)
                codes.push_back({code, glyph});
        return codes;
    }

    shared_ptr<IDOMFontOpenType> createRenamed(IEDLClassFactory* root, const CEDLString& name,
                                               uint32_t faceIndex) override {
        shared_ptr<COTFFont> model = openModel(root, faceIndex);
        model->setFontName(name);
        model->finalise();
        Data data = model->getFontStream()->getData();
        // The model's name goes into the font file, but getFontName reads the record, so the
        // record needs the new name as well.
        data.name = name;
        return createFromData(root, data);
    }
    bool validateInstructions(IEDLClassFactory* root, uint32_t faceIndex) override {
        // A CFF font passes without the walk over its glyphs.
        return getFileKind() == eFileCFF || findUnsoundGlyphs(root, faceIndex).empty();
    }
    shared_ptr<IDOMFontOpenType> stripInstructions(IEDLClassFactory* root, uint32_t faceIndex, bool stripAll) override {
        if (getFileKind() == eFileCFF)
            return this;
        CEDLVector<uint16_t> glyphs;
        // The search for invalid glyphs asks about each glyph in turn, so it is left out when
        // everything goes anyway.
        if (!stripAll) {
            glyphs = findUnsoundGlyphs(root, faceIndex);
            if (glyphs.empty())
                return this;
        }
        shared_ptr<COTFFont> model = openModel(root, faceIndex);
        // A null list stands for all glyphs.
        model->removeHinting(stripAll ? nullptr : &glyphs);
        model->finalise();
        return model->getFontStream();
    }

private:
    // Wants a root that is a session, too.
    shared_ptr<COTFFont> openModel(IEDLClassFactory* root, uint32_t faceIndex) {
        return COTFFont::create(dynamic_cast<ISession*>(root), this, faceIndex);
    }
    CEDLVector<uint16_t> findUnsoundGlyphs(IEDLClassFactory* root, uint32_t faceIndex) {
        shared_ptr<IFontLibrary> library = IFontLibrary::create(root);
        CEDLVector<uint16_t> glyphs;
        for (uint32_t i = 0, count = library->getNumGlyphs(this, faceIndex); i < count; ++i)
            if (!library->isGlyphHintable(this, faceIndex, uint16_t(i)))
                glyphs.push_back(uint16_t(i));
        return glyphs;
    }
    // The caller holds the lock.
    void openSource() {
        // The accessor reads from the former source and must not outlive it here.
        m_accessor.reset();
        // Without a source this becomes null, and getFontSource throws from then on.
        m_plainSource = m_data.fontSource;
        if (m_data.obfuscated && m_data.fontSource) {
            IDOMFontSourceStreamFilter::Data filter;
            filter.source = m_data.fontSource;
            m_plainSource =
                createFromRecord<IDOMFontSource>(m_factory, classid::CDOMFontSourceObfuscationConverter, filter);
        }
    }
    std::pair<CEDLString, CEDLString> readNames(IEDLClassFactory* factory, uint32_t faceIndex) {
        // The check stands outside attempt, so a missing factory isn't treated like a font whose
        // names can't be read.
        requireArgument(factory);
        return attempt([&] {
            std::pair<CEDLString, CEDLString> names;
            IFontLibrary::create(factory)->getFontNames(this, faceIndex, names.first, names.second);
            return names;
        });
    }

    mutable CEDLCriticalSection m_lock;
    Data m_data;
    IEDLClassFactory* m_factory = nullptr;
    shared_ptr<IDOMFontSource> m_plainSource; // of data that isn't obfuscated
    shared_ptr<IFontOpenTypeTableAccessor> m_accessor;
    // Means something only while m_accessor is set.
    uint32_t m_accessorFace = 0;
    shared_ptr<CCIDMap> m_hashedMap; // a font is hashed for every run, and its map may be long
    uint64_t m_mapHash = 0;
};

// The kinds of font that differ in their class ID alone: all of them hold an OpenType file.
template<const CClassID& id> class CDOMFontOfKind : public CDOMFontOpenType {
public:
    // clone asks for the ID through this virtual method, so a copy keeps its kind.
    const CClassID& getClassID() const override { return id; }
};
using CDOMFont = CDOMFontOfKind<classid::CDOMFont>;
using CDOMFontOpenTypeTT = CDOMFontOfKind<classid::CDOMFontOpenTypeTT>;
using CDOMFontPCL5 = CDOMFontOfKind<classid::CDOMFontPCL5>;
using CDOMFontPCLXL = CDOMFontOfKind<classid::CDOMFontPCLXL>;

shared_ptr<IDOMFontOpenType> IDOMFontOpenType::create(IEDLClassFactory* factory,
                                                      const shared_ptr<IInputStream>& stream) {
    if (!factory || !stream)
        throwError(errBadArguments);
    Data data;
    data.fontSource = IDOMFontSourceFromStream::create(factory, stream);
    return createFromData(factory, data);
}
shared_ptr<IDOMFontOpenType> IDOMFontOpenType::createFromData(IEDLClassFactory* factory, Data& data) {
    if (!factory)
        throwError(errBadArguments);
    return createFromRecord<IDOMFontOpenType>(factory, classid::CDOMFontOpenType, data, errUndefined);
}

CDOMClasses fontOpenTypeClasses() {
    static constexpr CClassRow rows[] = {
        {classid::CDOMFont, createWithRecord<CDOMFont>},
        {classid::CDOMFontOpenType, createWithRecord<CDOMFontOpenType>},
        {classid::CDOMFontOpenTypeTT, createWithRecord<CDOMFontOpenTypeTT>},
        {classid::CDOMFontPCL5, createWithRecord<CDOMFontPCL5>},
        {classid::CDOMFontPCLXL, createWithRecord<CDOMFontPCLXL>},
    };
    return rows;
}

} // namespace DIZ
