/*
 * Packs archives into strings and reads them back, and holds the results against the command-line
 * tools zip and unzip. The fixture's pack() writes members through a callback stream. The tests
 * then patch, cut or extend the bytes and read them by the directory (open), member after member
 * (readInSequence) or without a directory (IZip::openOrRepair). Patches go to fixed offsets from
 * the PK signatures, so they depend on the layout of the zip records. Files for the tools lie in a
 * temporary folder that lives as long as one fixture.
 */
#include "common/zip/zip.h"

#include "common/zip/zipsequence.h"

#include "controller/losses.h"
#include "controller/session.h"
#include "controller/streams/teststreams.h"
#include "platform/paths.h"
#include "platform/testhost.h"

#include <filesystem>
#include <fstream>
#include <unistd.h>

namespace DIZ {

namespace {

using Members = std::vector<std::pair<CEDLString, CEDLString>>;

class ZipTest : public StreamTest {
protected:
    ZipTest() {
        session->setFactory(factory);
        session->setTempDirectory(platform::temp_folder());
        std::filesystem::create_directories(folder);
    }
    ~ZipTest() override { std::filesystem::remove_all(folder); }

    // The stream keeps the address of `bytes`, so the string must outlive it. It is returned
    // already open.
    shared_ptr<IOutputStream> pipeTo(CEDLString& bytes) {
        auto output = IOutputStream::createFromCallback(
            factory,
            [](void* context, const void* buffer, uint32_t count) {
                static_cast<CEDLString*>(context)->append(static_cast<const char*>(buffer), count);
                return 0;
            },
            &bytes);
        output->open();
        return output;
    }
    // The result is a complete archive because commit() runs before the string is returned. By
    // default the members are stored uncompressed, which keeps their content findable in the
    // bytes.
    CEDLString pack(const Members& members, bool compress = false, bool zip64 = false) {
        CEDLString bytes;
        const auto zip = IZip::create(session, pipeTo(bytes));
        for (const auto& [name, content] : members)
            zip->addStream(name, memory(content), false, compress);
        if (zip64)
            zip->forceZip64();
        zip->commit();
        return bytes;
    }
    shared_ptr<IZip> open(const CEDLString& bytes) { return IZip::open(session, memory(bytes)); }
    static CEDLString contentOf(const shared_ptr<IInputStream>& stream) {
        stream->open();
        return readOn(*stream);
    }
    // Each member is read to its end before next() is called again, and the result keeps the order
    // in which the members arrive, duplicates included.
    Members readInSequence(const CEDLString& bytes) {
        const auto source = sequential(bytes);
        source->open();
        CZipSequence sequence(session, source);
        Members members;
        while (const auto member = sequence.next())
            members.emplace_back(member->entry.name, contentOf(member->createStream(factory)));
        return members;
    }

    // The temporary file stream is closed at the end of the statement, so the file is complete
    // before a command reads it.
    void save(const CEDLString& name, const CEDLString& bytes) { std::ofstream(folder + name) << bytes; }
    CEDLString load(const CEDLString& name) { return platform::read_bytes(folder + name); }
    bool run(const CEDLString& command) { return std::system(("cd " + folder + " && " + command).c_str()) == 0; }

    shared_ptr<CSession> session = new CRCObjectSingle<CSession>;
    // The process number in the name keeps test processes that run at the same time out of each
    // other's files.
    const CEDLString folder = platform::temp_folder() + "/vexa-zip-" + std::to_string(getpid()) + "/";
    // The second holds what looks like a data descriptor, and then one within that.
    const Members sample = {{"empty", ""}, {"tricky", "abcPK\7\bxPK\7\b"}, {"large", randomBytes(70000, 1, 16)}};
};

} // namespace

TEST_F(ZipTest, whatIsWrittenIsReadByUsAndByUnzip) {
    for (bool compress : {false, true})
        for (bool zip64 : {false, true}) {
            const CEDLString bytes = pack(sample, compress, zip64);
            // With 20000 foreign bytes behind the archive, the end record has to be searched for
            // and can't be expected at the end of the data.
            const auto zip = open(bytes + CEDLString(20000, 'x'));
            for (const auto& [name, content] : sample)
                EXPECT_EQ(contentOf(zip->getEntryStream("/" + name)), content);
            // The upper-case name shows that the case of names doesn't matter. Random access is
            // expected of stored members but not of compressed ones, which can't be entered in the
            // middle.
            EXPECT_EQ(bool(dynamicCast<IRAInputStream>(zip->getEntryStream("LARGE"))), !compress);
            EXPECT_EQ(readInSequence(bytes), sample);
            // A mistake that our writer and reader share would pass the checks above, so unzip
            // judges the same bytes.
            save("a.zip", bytes);
            EXPECT_TRUE(run("unzip -tqq a.zip")) << compress << zip64;
        }
}

TEST_F(ZipTest, theArchivesOfAnotherWriterAreRead) {
    for (const auto& [name, content] : sample)
        save(name, content);
    // The second command forces the zip64 form. The last two write to a pipe, where the writer
    // can't go back to fill in the sizes of a header. With -0 the content of "tricky" also stands
    // there raw, with its imitations of a descriptor.
    for (const char* command :
         {"zip -q a.zip empty tricky large", "zip -q -fz a.zip empty tricky large",
          "zip -q - empty tricky large | cat > a.zip", "zip -q -0 - empty tricky large | cat > a.zip"}) {
        // The old archive has to go first, since zip would update an existing file instead of
        // starting a new one.
        ASSERT_TRUE(run(CEDLString("rm -f a.zip && ") + command));
        const CEDLString bytes = load("a.zip");
        for (const auto& [name, content] : sample)
            EXPECT_EQ(contentOf(open(bytes)->getPartStream(name)), content) << command;
        EXPECT_EQ(readInSequence(bytes), sample) << command;
    }
}

TEST_F(ZipTest, aCountThatEqualsTheMarkerTakesTheLongForm) {
    Members members;
    // The end record counts entries in 16 bits, and 65535 (0xFFFF) there means that the count
    // stands in the zip64 record. So an archive with exactly that many entries needs the long
    // form, although the number would fit.
    for (int i = 0; i < 65535; ++i)
        members.emplace_back(std::to_string(i), "");
    const CEDLString bytes = pack(members);
    // This is the signature of the zip64 end record.
    EXPECT_NE(bytes.find("PK\6\6"), CEDLString::npos);
    EXPECT_EQ(open(bytes)->getEntryNames().size(), 65535u);
    save("a.zip", bytes);
    EXPECT_TRUE(run("unzip -tqq a.zip"));
}

TEST_F(ZipTest, piecesMakeAPartOnlyWhenNoneIsMissing) {
    const struct {
        std::vector<const char*> endings;
        // Null means that the part must not be found.
        const char* content;
        const char* repaired; // What is left of the part where the directory is lost
    } cases[] = {
        {{"/[2].last.piece", "/[0].PIECE", "/[1].piece"}, "120", "120"},
        {{"/[0].last.piece"}, "0", "0"},
        {{"/[0].piece", "/[1].last.piece", ""}, "2", "2"},
        {{"/[0].piece", "/[2].piece", "/[3].last.piece", "x"}, nullptr, "0"},
        {{"/[0].piece", "/[1].last.piece", "/[2].piece"}, nullptr, "012"},
        {{"/[0].piece", "/[1].piece"}, nullptr, "01"},
        {{"/[1].piece", "/[2].last.piece"}, nullptr, nullptr},
        {{"/[0].piece", "/[2000000000].last.piece"}, nullptr, "0"},
    };
    for (const auto& [endings, content, repaired] : cases) {
        Members members;
        // The content of each piece is its place in the list, so the expected text shows the order
        // of joining. In the first case piece 2 holds "0", piece 0 holds "1" and piece 1 holds
        // "2", which joined by number gives "120".
        for (const char* ending : endings)
            members.emplace_back(CEDLString("x.last/a") + ending, std::to_string(members.size()));
        const CEDLString bytes = pack(members);
        // Each set is read twice: with its directory, where an incomplete part doesn't exist, and
        // cut off at the first directory header, where the pieces from 0 up to the first gap still
        // make a part. Pieces 0, 2 and 3 thus give nothing in the one and "0" in the other.
        for (const auto& [zip, expected] :
             {std::pair{open(bytes), content},
              {IZip::openOrRepair(session, memory(bytes.substr(0, bytes.find("PK\1\2")))), repaired}}) {
            // The name differs in case and has a leading slash, and its ".last" must not be taken
            // for the mark of a last piece.
            ASSERT_EQ(zip->partExists("/X.last/A"), expected != nullptr) << endings.back();
            if (expected)
                EXPECT_EQ(contentOf(zip->getPartStream("x.last/a")), expected);
            else
                EXPECT_EQ(errorOf([&] { zip->getPartStream("x.last/a"); }), errZipEntryNotFound);
        }
    }
}

TEST_F(ZipTest, ofEntriesWithTheSameNameTheFirstCounts) {
    CEDLString bytes = pack({{"one", "first"}, {"two", "second"}, {"x/[0].piece", "0"}, {"x/[1].last.piece", "1"}});
    // The directory stands behind the data, so the last "two" is the one in the directory. The new
    // name has the same length, which keeps all offsets valid, and differs from "one" only in
    // case.
    bytes.replace(bytes.rfind("two"), 3, "ONE"); // the name in the directory
    const auto zip = open(bytes);
    EXPECT_EQ(contentOf(zip->getPartStream("one")), "first");
    // A piece can also be read by itself under its full entry name.
    EXPECT_EQ(contentOf(zip->getEntryStream("X/[1].last.piece")), "1");
    EXPECT_EQ(zip->getEntryNames(), (CEDLVector<CEDLString>{"one", "x/[0].piece", "x/[1].last.piece"}));
}

TEST_F(ZipTest, anArchiveIsContinuedAndCopiedFrom) {
    CEDLString bytes;
    const auto output = pipeTo(bytes);
    output->completeWriteStringOrThrow(pack({{"a/[0].piece", "0"}, {"a/[1].last.piece", "1"}, {"b", "kept"}}, true));
    // The archive must have reached `bytes` completely before it is opened from there. Later
    // entries go to the same output and so land behind it.
    output->flush();
    const auto zip = IZip::open(session, memory(bytes), output);
    // This replaces both pieces of "a" with a single entry. As the names below show, it stands
    // behind "b" and is spelled "A", without the slash.
    zip->replacePart("/A", memory("new"), true, false);
    // A replaced part can't be read back from an archive that is being continued, even before
    // commit().
    EXPECT_EQ(errorOf([&] { zip->getEntryStream("a"); }), errZipWriteOnly);
    EXPECT_EQ(errorOf([&] { zip->setIncremental(false); }), errBadArguments);

    bool compressed = false;
    int64_t storedSize = 0, size = 0;
    uint32_t crc = 0;
    // The raw stream gives the stored bytes as they are. The method, size and CRC must travel with
    // them, because addRawEntry can't learn them from deflated bytes without inflating these.
    const auto raw = zip->getRawEntryStream("b", compressed, storedSize, size, crc);
    zip->addRawEntry("c", raw, false, compressed, size, crc);
    // An entry that is added and removed before commit() must leave no trace in the directory.
    zip->replacePart("/gone", memory("gone"), true, false);
    zip->removeEntry("gone");
    zip->commit();

    const auto result = open(bytes);
    EXPECT_EQ(result->getEntryNames(), (CEDLVector<CEDLString>{"b", "A", "c"}));
    EXPECT_EQ(contentOf(result->getPartStream("a")) + contentOf(result->getPartStream("c")), "newkept");
    // This archive was opened without an output, so it can't be changed.
    EXPECT_EQ(errorOf([&] { result->removeEntry("b"); }), errUndefined);
}

TEST_F(ZipTest, whatIsWrittenBeforeTheEndIsNotKept) {
    CEDLString bytes;
    const auto zip = IZip::create(session, pipeTo(bytes));
    zip->addStream("a", memory("one"), false, false);
    // From here on "a" is in the output and no longer readable, while "b", added afterwards, can
    // be read until it is written too. The finished archive has both.
    zip->writePending();
    EXPECT_EQ(errorOf([&] { zip->getEntryStream("a"); }), errZipWriteOnly);
    zip->addStream("b", memory("two"), false, false);
    EXPECT_EQ(contentOf(zip->getEntryStream("b")), "two");
    zip->commit();
    EXPECT_EQ(readInSequence(bytes), (Members{{"a", "one"}, {"b", "two"}}));
    EXPECT_EQ(contentOf(open(bytes)->getPartStream("a")), "one");
}

TEST_F(ZipTest, ofManyWrittenEntriesOnlyTheDirectoryIsKept) {
    // The count lies above 65535, so the finished directory also needs the long form.
    constexpr size_t count = 65'540;
    CEDLString bytes;
    const auto zip = IZip::create(session, pipeTo(bytes));
    for (size_t i = 0; i < count; ++i) {
        // The last two arguments state the size and the CRC of the content, which the reader will
        // compare.
        zip->addRawEntry(std::to_string(i), memory("x"), false, false, 1, 0x8cdc1683);
        zip->writePending();
    }
    // Written entries leave the list, so its length doesn't grow with the archive. Their headers
    // must still reach the directory, as the full count after commit() shows.
    EXPECT_LT(zip->getEntryNames().size(), 10u);
    zip->commit();
    const auto result = open(bytes);
    EXPECT_EQ(result->getEntryNames().size(), count);
    for (const size_t i : {size_t(0), count - 1})
        EXPECT_EQ(contentOf(result->getPartStream(std::to_string(i))), "x");
}

TEST_F(ZipTest, damageCostsTheEntryThatItHits) {
    const CEDLString good = pack({{"a", "content"}, {"b", "other"}});
    const size_t header = good.find("PK\1\2");
    const struct {
        size_t offset;
        const char* what;
    } cases[] = {{0, "local signature"},
                 {header + 8, "encrypted"},
                 {header + 10, "method"},
                 {header + 23, "the stored size"},
                 {header + 45, "the offset"}};
    for (const auto& [offset, what] : cases) {
        CEDLString bytes = good;
        // The flip sets the encryption bit in the flags, and turns method 0 into 0x41. At offsets
        // 23 and 45 it hits the highest byte of a 32-bit field, which adds 0x41000000, over a
        // billion, and so points far beyond the file.
        bytes[offset] ^= 0x41;
        const auto zip = open(bytes);
        EXPECT_EQ(errorOf([&] { contentOf(zip->getEntryStream("a")); }), errInvalidZip) << what;
        EXPECT_EQ(contentOf(zip->getEntryStream("b")), "other") << what;
    }
    // No proper prefix of an archive may open, from the empty one to the one that lacks a single
    // byte.
    for (size_t length = 0; length < good.size(); ++length)
        EXPECT_EQ(errorOf([&] { open(good.substr(0, length)); }), errInvalidZip) << length;
    // These 34 bytes hold the 30 fixed ones of the local header, the name "a" and three more, so
    // the first member breaks off.
    EXPECT_EQ(errorOf([&] { readInSequence(good.substr(0, 34)); }), errInvalidZip);
}

TEST_F(ZipTest, entriesAreFoundWithoutTheDirectory) {
    // The signature inside the text is a false descriptor. Read as one, it states a stored size of
    // 0x78787878 (four times 'x'), which doesn't match the 70000 bytes in front of it.
    const CEDLString text = randomBytes(70'000) + "PK\7\b" + CEDLString(200'000, 'x');
    const Members members{{"/a", text}, {"folder/b", "content"}, {"c", text}};
    for (const bool compress : {false, true}) {
        const CEDLString good = pack(members, compress);
        // The sizes stand behind the data, as in archives that are written to a pipe.
        const auto describe = [&good](bool zip64, const CEDLString& signature = "PK\7\b") {
            // The headers are visited from the last to the first, so an insertion doesn't move
            // those still to come. The offsets in the directory are not adjusted. The result must
            // therefore be read in sequence or with its directory cut off.
            CEDLString described = good;
            for (size_t at = described.rfind("PK\3\4"); at != described.npos;
                 at = at ? described.rfind("PK\3\4", at - 1) : at - 1) {
                // These are the CRC, the stored size and the size, four bytes each, from offset 14
                // of the local header.
                CEDLString sums = described.substr(at + 14, 12);
                if (zip64) {
                    // Zeros behind the low halves widen both sizes to eight bytes, while the CRC
                    // keeps its four. Version 45 announces the long form.
                    sums.insert(8, 4, '\0');
                    sums.append(4, '\0');
                    described[at + 4] = 45;
                }
                // The data end at the next local header or, for the last member, at the directory.
                // A failed search gives npos, the largest value, so the minimum picks the one that
                // was found.
                const size_t end = std::min(described.find("PK\3\4", at + 4), described.find("PK\1\2", at + 4));
                described.insert(end, signature + sums);
                described.replace(at + 14, 12, 12, '\0');
                // Bit 3 of the flags says that the sums follow the data.
                described[at + 6] |= 8;
            }
            return described;
        };
        for (const CEDLString& bytes : {good, describe(false), describe(true)}) {
            const CEDLString lacking = bytes.substr(0, bytes.find("PK\1\2"));
            for (const CEDLString& damaged : {lacking, lacking + "no record"}) {
                const auto zip = IZip::openOrRepair(session, memory(damaged));
                for (const auto& [name, content] : members) {
                    EXPECT_EQ(contentOf(zip->getEntryStream(name)), content) << name << compress;
                    EXPECT_EQ(zip->openPart(name).value().size, content.size()) << name << compress;
                }
            }
            // The missing 100 bytes belong to "c", the last member, so the two in front of it must
            // survive whole.
            const auto cut = IZip::openOrRepair(session, memory(lacking.substr(0, lacking.size() - 100)));
            EXPECT_EQ(contentOf(cut->getEntryStream("a")), text);
            EXPECT_EQ(contentOf(cut->getEntryStream("folder/b")), "content");
        }
        // The descriptors have long sizes here but the headers ask for version 20, so the version
        // can't tell the width of the fields.
        CEDLString unannounced = describe(true);
        for (size_t at = unannounced.find("PK\3\4"); at != unannounced.npos; at = unannounced.find("PK\3\4", at + 1))
            unannounced[at + 4] = 20;
        const auto unusual = IZip::openOrRepair(session, memory(unannounced.substr(0, unannounced.find("PK\1\2"))));
        for (const auto& [name, content] : members)
            EXPECT_EQ(contentOf(unusual->getEntryStream(name)), content) << "long sizes: " << name << compress;
        EXPECT_EQ(readInSequence(unannounced), readInSequence(good)) << compress;
        for (const bool zip64 : {false, true}) {
            // The signature of a descriptor is optional in the format, so its end must also be
            // found by the sums alone.
            const CEDLString bytes = describe(zip64, "");
            const auto zip = IZip::openOrRepair(session, memory(bytes.substr(0, bytes.find("PK\1\2"))));
            for (const auto& [name, content] : members)
                EXPECT_EQ(contentOf(zip->getEntryStream(name)), content) << "without signatures: " << name << compress;
            const Members inSequence = readInSequence(bytes);
            ASSERT_EQ(inSequence.size(), members.size());
            for (size_t i = 0; i < members.size(); ++i)
                EXPECT_EQ(inSequence[i].second, members[i].second) << "without signatures: " << i << compress;
        }
    }
    // A bare signature without the rest of its header leaves nothing to repair.
    EXPECT_EQ(errorOf([&] { IZip::openOrRepair(session, memory("PK\3\4")); }), errInvalidZip);

    // These are offsets in a local header, and the first one starts at byte 0. Flipping 0x15 sets
    // the encryption bit in the flags, or turns method 8 into 29, which is neither stored nor
    // deflated.
    constexpr size_t flags = 6, method = 8;
    for (const size_t field : {flags, method}) {
        CEDLString damaged = pack(members, true);
        damaged[field] ^= 0x15;
        const auto zip = IZip::openOrRepair(session, memory(damaged.substr(0, damaged.find("PK\1\2"))));
        EXPECT_FALSE(zip->partExists("a")) << field;
        EXPECT_EQ(contentOf(zip->getEntryStream("c")), text) << field;
    }
}

TEST_F(ZipTest, wrongChecksumsSizesAndCountsDontCostTheData) {
    const CEDLString content(100'000, 'x'); // takes many reads
    CEDLString bytes = pack({{"a", content}}, true);
    const size_t header = bytes.find("PK\1\2");
    // The real size is 100000. The little-endian bytes state 131073, 1 and 0 instead, so too
    // large, too small and none at all, and the content must come out whole each time.
    for (const char* size : {"\1\0\2", "\1\0\0", "\0\0\0"}) { // the low bytes
        bytes.replace(header + 24, 3, size, 3);
        EXPECT_EQ(contentOf(open(bytes)->getEntryStream("a")), content);
    }
    bytes[bytes.find("PK\5\6") + 10] = 9; // the number of entries
    EXPECT_EQ(contentOf(open(bytes)->getEntryStream("a")), content);

    bytes[header + 16] ^= 0x41; // the checksum
    CLossReport losses;
    const CLossScope scope(&losses);
    // The archive is opened and read twice, but the loss of the same part is told once.
    for (int reads = 0; reads < 2; ++reads)
        EXPECT_EQ(contentOf(open(bytes)->getEntryStream("a")), content);
    EXPECT_EQ(losses.describe(),
              std::vector<std::string>{"1 part of the package has a wrong checksum and may be damaged (a)"});
}

// Images are opened for their sizes first, and read from the start again later.
TEST_F(ZipTest, wrongChecksumsAreToldOfPartsReadAgain) {
    const CEDLString content(1000, 'x');
    CEDLString bytes = pack({{"a", content}}, false);
    bytes[bytes.find("PK\1\2") + 16] ^= 0x41;
    CLossReport losses;
    const CLossScope scope(&losses);
    const auto part = dynamicCast<IRAInputStream>(open(bytes)->getEntryStream("a"));
    ASSERT_TRUE(part && part->tryOpen());
    char buffer[1000];
    EXPECT_EQ(part->read(buffer, 10), 10);
    EXPECT_TRUE(part->seek(0));
    // The first ten bytes were summed before the seek. This read must add the other 990 and then
    // find the sum wrong, without counting the ten again.
    EXPECT_EQ(IInputStream::readFully(part, buffer, sizeof buffer), sizeof buffer);
    EXPECT_EQ(losses.describe().size(), 1u);
}

} // namespace DIZ
