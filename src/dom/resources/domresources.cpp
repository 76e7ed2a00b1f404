/*
 * Makes dictionaries, raw files, sounds and print tickets on top of the shared resource base, and
 * converts sounds to and from WAV files. A sound stores bare samples. When its record asks for a
 * header and has a usable encoding, getStream reads a clone of these samples into memory and
 * makeWavFile builds a new file around them, so the stored stream stays as it was. parseWavFile
 * goes the other way and fills a record from a file. Both directions must agree on the 44-byte
 * header, the byte order and the sign of the samples. The table at the end ties the class IDs to
 * the functions that create the objects.
 */
#include "dom/resources/domresources.h"

#include "controller/hostservices.h"
#include "controller/values/byteorder.h"
#include "controller/values/edlbuffer.h"
#include "dom/domclassid.h"
#include "dom/domregister.h"

#include <algorithm>
#include <cstring>
#include <map>

namespace DIZ {

namespace {

class CDOMResourceDictionary : public CDOMResourceImpl<IDOMResourceDictionary> {
public:
    const CClassID& getClassID() const override { return classid::CDOMResourceDictionary; }
    // The copy shares the entries' objects.
    bool clone(shared_ptr<IEDLObject>& copy, IEDLClassFactory* factory) override {
        // The base copies the record alone. The entries live outside it in m_entries, so they must
        // be added to the copy afterwards.
        if (!CDOMResourceImpl::clone(copy, factory))
            return false;
        auto& dictionary = dynamic_cast<IDOMResourceDictionary&>(*copy);
        for (const auto& [key, value] : m_entries)
            dictionary.addEntry(key, value);
        return true;
    }

    shared_ptr<IEDLObject> lookup(const CEDLString& key) const override {
        auto entry = m_entries.find(key);
        // Null can also mean that the key is there with a null value, since addEntry accepts one.
        return entry == m_entries.end() ? nullptr : entry->second;
    }
    void addEntry(const CEDLString& key, const shared_ptr<IEDLObject>& value) override {
        // emplace leaves an existing entry alone, so the first value survives a refused second
        // one.
        if (!m_entries.emplace(key, value).second)
            throwError(errUndefined, "Resource dictionary entry already exists");
    }

private:
    std::map<CEDLString, shared_ptr<IEDLObject>> m_entries;
};

class CDOMRawDataFile : public CDOMResourceImpl<IDOMRawDataFile> {
public:
    const CClassID& getClassID() const override { return classid::CDOMRawDataFile; }
    CEDLString getContentType() const override {
        CEDLLock lock(m_lock);
        return m_data.contentType;
    }
};

class CDOMPrintTicket : public CDOMResourceImpl<IDOMPrintTicket> {
public:
    const CClassID& getClassID() const override { return classid::CDOMPrintTicket; }
};

using Sound = IDOMAudioFile::Data;

// These are 12 bytes of RIFF header, 24 of format chunk and 8 of data chunk header.
constexpr uint32_t wavHeaderSize = 44;
constexpr uint8_t wavPCM = 1, wavALaw = 6, wavMuLaw = 7; // the format tags of WAV files

// Our sounds have their samples with the high byte first, WAV files with the low one.
void swapSamples(uint8_t* samples, uint32_t size, int32_t bitsPerSample) {
    // The size must be at least 8 bits. With fewer, bytes would be 0 and the loop would never
    // advance. An incomplete sample at the end keeps its order.
    const uint32_t bytes = uint32_t(bitsPerSample) / 8;
    for (uint32_t i = 0; i + bytes <= size; i += bytes)
        std::reverse(samples + i, samples + i + bytes);
}

// Writes the low byte first and moves the caller's pointer on, so the calls in makeWavFile must
// follow the order of the header's fields. For example, 40 in 4 bytes becomes 28 00 00 00 in hex.
void putNumber(uint8_t*& to, uint32_t value, int bytes) {
    for (; bytes; --bytes, value >>= 8)
        *to++ = uint8_t(value);
}
void putTag(uint8_t*& to, const char* tag) {
    std::memcpy(to, tag, 4);
    to += 4;
}

CEDLBuffer makeWavFile(const Sound& sound, const CEDLBuffer& samples) {
    // The index is the sound's encoding, so the order must match eEncoding. Raw and signed samples
    // are both PCM, and differ just in the sign handling below.
    static constexpr uint8_t formats[] = {0, wavPCM, wavPCM, wavALaw, wavMuLaw};
    if (sound.bitsPerSample != 8 && sound.bitsPerSample != 16 && sound.bitsPerSample != 32)
        throwExplained(errUnsupported, "DIZ::WavAudioStreamHandler::ReadStreamFunc",
                       "IDOMAudioFile: unhandled bits per sample value\n");
    // Chunks in a RIFF file take an even number of bytes. The padding counts in the RIFF size but
    // not in the data chunk's size: 3 bytes of samples give 4 + 36 = 40 and 3.
    const uint32_t size = samples.length(), padded = size + size % 2;
    const uint32_t frameSize = uint32_t(sound.channels) * uint32_t(sound.bitsPerSample) / 8;
    // The padding byte isn't written below, so it keeps the value that the buffer starts with.
    CEDLBuffer file(wavHeaderSize + padded, true);
    uint8_t* to = file.data();
    putTag(to, "RIFF");
    putNumber(to, padded + 36, 4);
    putTag(to, "WAVE");
    putTag(to, "fmt ");
    putNumber(to, 16, 4);
    putNumber(to, formats[sound.encoding], 2);
    putNumber(to, uint32_t(sound.channels), 2);
    putNumber(to, uint32_t(sound.sampleRate), 4);
    putNumber(to, uint32_t(sound.sampleRate) * frameSize, 4);
    putNumber(to, frameSize, 2);
    putNumber(to, uint32_t(sound.bitsPerSample), 2);
    putTag(to, "data");
    putNumber(to, size, 4);
    std::copy(samples.begin(), samples.end(), to);
    // A WAV file's samples are unsigned when they have 8 bits, else signed.
    const auto foreign = sound.bitsPerSample == 8 ? IDOMAudioFile::eEncodingSigned : IDOMAudioFile::eEncodingRaw;
    // Flipping the top bit turns unsigned into signed and back. It is in the first byte of a
    // sample as long as the high byte comes first, so this must precede swapSamples. A raw 16-bit
    // 12 34 becomes 92 34 here, and then 34 92.
    for (uint32_t i = 0; sound.encoding == foreign && i < size; i += uint32_t(sound.bitsPerSample) / 8)
        to[i] ^= 0x80;
    swapSamples(to, size, sound.bitsPerSample);
    return file;
}

class CDOMAudioFile : public CDOMResourceImpl<IDOMAudioFile> {
public:
    const CClassID& getClassID() const override { return classid::CDOMAudioFile; }
    shared_ptr<IInputStream> getStream() override {
        CEDLLock lock(m_lock);
        // The base takes m_lock again, so the lock must allow the same thread to enter twice.
        auto samples = CDOMResourceImpl::getStream();
        if (m_data.addHeader && m_data.encoding > eEncodingMuLaw)
            dizDebugMessage("DIZ::WavAudioStreamHandler::generateHeader", "IDOMAudioFile: unknown audio format\n");
        // An encoding that is missing or unknown delivers the bare samples, even with addHeader.
        if (!samples || !wantsHeader())
            return samples;
        CEDLBuffer bytes;
        if (!IInputStream::readAllToBuffer(samples, bytes))
            throwError(errGeneral, "The sound's samples can't be read");
        const CEDLBuffer file = makeWavFile(m_data, bytes);
        return IInputStream::createFromMemory(m_factory, file.data(), file.length(), true, false);
    }
    int64_t getLength() const override {
        CEDLLock lock(m_lock);
        // This must match the size that makeWavFile produces: a record length of 3 gives 44 + 3 +
        // 1 = 48. It relies on the length in the record and doesn't read the stream.
        return wantsHeader() ? wavHeaderSize + m_data.length + m_data.length % 2 : m_data.length;
    }

private:
    bool wantsHeader() const {
        return m_data.addHeader && m_data.encoding > eEncodingNone && m_data.encoding <= eEncodingMuLaw;
    }
};

} // namespace

bool parseWavFile(IEDLClassFactory* factory, const shared_ptr<IInputStream>& stream, IDOMAudioFile::Data& sound) {
    CEDLBuffer file;
    // The minimum length makes the fixed offsets below readable, and keeps the subtraction of 8
    // from wrapping.
    if (!factory || !stream || !IInputStream::readAllToBuffer(stream, file) || file.length() < wavHeaderSize)
        return false;
    const uint8_t* bytes = file.data();
    const uint32_t riffSize = dizReadUInt32(bytes + 4, dizLittleEndian),
                   size = dizReadUInt32(bytes + 40, dizLittleEndian);
    // The RIFF size counts from byte 8, so it can't exceed the file's length less 8. It must be
    // known to be at least 36 before 36 is subtracted from it to bound the samples.
    if (std::memcmp(bytes, "RIFF", 4) != 0 || std::memcmp(bytes + 8, "WAVEfmt ", 8) != 0 ||
        dizReadUInt32(bytes + 16, dizLittleEndian) != 16 || std::memcmp(bytes + 36, "data", 4) != 0 ||
        riffSize > file.length() - 8 || riffSize < wavHeaderSize - 8 || size == 0 ||
        size > riffSize - (wavHeaderSize - 8))
        return false;
    const uint32_t format = dizReadUInt16(bytes + 20, dizLittleEndian);
    if ((format != wavPCM && format != wavALaw && format != wavMuLaw) ||
        dizReadUInt16(bytes + 32, dizLittleEndian) == 0)
        return false;
    // The record is first changed here, after the last refusal, so a caller's record survives a
    // false result. The name and addHeader are left as they are.
    if (format == wavPCM)
        sound.encoding = IDOMAudioFile::eEncodingRaw;
    else
        sound.encoding = format == wavALaw ? IDOMAudioFile::eEncodingALaw : IDOMAudioFile::eEncodingMuLaw;
    sound.channels = int32_t(dizReadUInt16(bytes + 22, dizLittleEndian));
    sound.sampleRate = int32_t(dizReadUInt32(bytes + 24, dizLittleEndian));
    sound.bitsPerSample = int32_t(dizReadUInt16(bytes + 34, dizLittleEndian));
    // PCM samples of more than 8 bits are signed in WAV files, while those of 8 bits stay raw.
    if (sound.encoding == IDOMAudioFile::eEncodingRaw && sound.bitsPerSample > 8)
        sound.encoding = IDOMAudioFile::eEncodingSigned;
    // The swap works in place, so it has to come before the stream is made from these bytes.
    if (sound.bitsPerSample == 16 || sound.bitsPerSample == 32)
        swapSamples(file.data() + wavHeaderSize, size, sound.bitsPerSample);
    sound.stream = IInputStream::createFromMemory(factory, file.data() + wavHeaderSize, size, true, false);
    sound.length = size;
    return true;
}

CDOMClasses resourceClasses() {
    // The table is static, so it outlives the call.
    static constexpr CClassRow rows[] = {
        {classid::CDOMAudioFile, createWithRecord<CDOMAudioFile>},
        {classid::CDOMResourceDictionary, createWithRecord<CDOMResourceDictionary>},
        {classid::CDOMRawDataFile, createWithRecord<CDOMRawDataFile>},
        {classid::CDOMPrintTicket, createWithRecord<CDOMPrintTicket>},
    };
    return rows;
}

} // namespace DIZ
