// Encoders against decoders, views against the bytes they show, print-job filters case by case.
#include "controller/streams/compositestream.h"
#include "controller/values/edlbuffer.h"
#include "controller/streams/teststreams.h"
#include "controller/streams/tempstore.h"
#include "controller/streams/zipoutputstream.h"
#include "platform/file.h"
#include "platform/paths.h"

#include <thread>
#include <zlib.h>

using namespace DIZ;

namespace {

using Streams = StreamTest;

// Each codec packs a text in two writes and must return it whole, whatever the read step, after a
// reopening, and with the same hash from a clone.
TEST_F(Streams, compressedDataComeBack) {
    // Encoder and decoder have to agree on the last flag: raw deflate carries neither the zlib
    // header nor the checksum, so a mismatched pair could not read its own data.
    const struct {
        const char* name;
        std::function<shared_ptr<IOutputStream>(const shared_ptr<IOutputStream>&)> encoder;
        std::function<shared_ptr<IInputStream>(const shared_ptr<IInputStream>&)> decoder;
    } codecs[] = {
        {"zlib", [&](auto& target) { return IOutputStream::createZipEncoder(factory, target, 6, false); },
         [&](auto& source) { return IInputStream::createFlateDecoder(factory, source, false); }},
        {"raw deflate", [&](auto& target) { return IOutputStream::createZipEncoder(factory, target, 1, true); },
         [&](auto& source) { return IInputStream::createFlateDecoder(factory, source, true); }},
        {"lz4", [&](auto& target) { return IOutputStream::createLz4Encoder(factory, target, true); },
         [&](auto& source) { return IInputStream::createLz4Decoder(factory, source); }},
    };
    for (const auto& codec : codecs) {
        // The sizes stand just below, on and above 65536, where 16-bit lengths and 64 KB buffers
        // reach their limit, and include the empty and the one-byte text.
        for (size_t size : {0, 1, 4096, 65535, 65536, 65537, 300000}) {
            // Two distinct byte values pack tightly, while 256 hardly shrink, so both packed and
            // nearly incompressible blocks pass through each codec.
            for (int values : {2, 256}) {
                SCOPED_TRACE(testing::Message() << codec.name << ' ' << size << " bytes of " << values << " values");
                CEDLString text = randomBytes(size, unsigned(size), values);
                auto packed = growingMemory();
                auto encoder = codec.encoder(packed);
                encoder->open();
                // For sizes 0 and 1 the first third is 0 bytes long, so an empty write has to
                // succeed as well.
                ASSERT_TRUE(encoder->completeWrite(text.data(), int32_t(size / 3)));
                ASSERT_TRUE(encoder->completeWrite(text.data() + size / 3, int32_t(size - size / 3)));
                encoder->close();

                auto decoder = codec.decoder(packed);
                decoder->open();
                // The first step reads up to 100000 bytes at a time, the second cuts the data at
                // odd places. Closing and opening must rewind the decoder, otherwise the second
                // round would find nothing left.
                for (int32_t step : {100000, 777}) {
                    EXPECT_TRUE(readOn(*decoder, step) == text);
                    EXPECT_TRUE(decoder->isAtEnd());
                    EXPECT_EQ(decoder->tell(), int64_t(size));
                    decoder->close();
                    decoder->open();
                }
                // The decoder is open here and closed before the second call, so hashing has to
                // work in both states. The second result overwrites the first and is the one
                // compared with the clone.
                uint64_t hash = 0, copyHash = 0;
                EXPECT_TRUE(decoder->hash(hash));
                decoder->close();
                EXPECT_TRUE(decoder->hash(hash));
                EXPECT_TRUE(decoder->tryOpen()) << "hashing leaves a closed stream closed";
                shared_ptr<IEDLObject> copy;
                ASSERT_TRUE(decoder->clone(copy, factory));
                EXPECT_TRUE(dynamicCast<IInputStream>(copy)->hash(copyHash));
                EXPECT_EQ(hash, copyHash);
            }
        }
    }
}

TEST_F(Streams, zipStreamDescribesTheEntry) {
    // Four distinct values need only about two bits per byte, so deflate is certain to make the
    // text smaller. The size comparison below depends on that.
    CEDLString text = randomBytes(100000, 1, 4);
    for (bool compress : {true, false}) {
        auto target = growingMemory();
        CZipOutputStreamParams params;
        params.target = target;
        params.compress = compress;
        auto zip = makeStream<CZipOutputStream>(factory, params);
        // The checks that follow need final figures, so copying has to finish the entry, not
        // merely pass the bytes on.
        IInputStream::copyTo(memory(text), zip);
        EXPECT_EQ(zip->getCRC(), crc32(0, reinterpret_cast<const Bytef*>(text.data()), uInt(text.size())));
        EXPECT_EQ(zip->getUncompressedSize(), text.size());
        EXPECT_EQ(zip->tell(), int64_t(text.size()));
        EXPECT_EQ(zip->getClassID(), CZipOutputStreamParams::classID);
        // The counted size equals what the target received, which means that the stream writes the
        // entry's data alone and no header around it.
        EXPECT_EQ(int64_t(zip->getCompressedSize()), target->getLength());
        // Stored data keep their size and compressed data must not, so the equality has to hold
        // exactly when compress is false.
        EXPECT_EQ(zip->getCompressedSize() == text.size(), !compress);
        if (compress)
            EXPECT_EQ(errorOf([&] { zip->write("x", 1); }), errCompression) << "after its end";
    }
}

// Host callbacks: the target of a full disk.
int32_t refuse(void* room, const void*, uint32_t count) {
    // The context points at the caller's counter, which must outlive the stream that calls back.
    auto& left = *static_cast<uint32_t*>(room);
    if (count > left)
        return 1;
    // A write is taken whole or refused whole. With 5000 bytes of room a write of 4096 leaves 904,
    // and the next 4096 are refused without changing the counter.
    left -= count;
    return 0;
}

TEST_F(Streams, aFullTargetIsNeverSilent) {
    // These bytes hardly shrink, so the packed data need more than the largest room of 199000 and
    // each encoder is bound to hit the limit.
    CEDLString text = randomBytes(200000);
    // With no room the first output fails, while with 199000 the failure comes near the end, where
    // an encoder may only be emptying its buffers. That late error must reach the caller too.
    for (uint32_t room : {0u, 5000u, 100000u, 199000u}) {
        for (bool lz4 : {true, false}) {
            uint32_t left = room;
            auto target = IOutputStream::createFromCallback(factory, refuse, &left);
            auto encoder = lz4 ? IOutputStream::createLz4Encoder(factory, target, true)
                               : IOutputStream::createZipEncoder(factory, target, 6, true);
            EXPECT_EQ(errorOf([&] { IInputStream::copyTo(memory(text), encoder); }), errWrite) << room << lz4;
        }
    }
}

TEST_F(Streams, aWrongChecksumIsToleratedOnRequest) {
    auto packed = growingMemory();
    IInputStream::copyTo(memory("some text"), IOutputStream::createZipEncoder(factory, packed, 6, false));
    // A zlib stream ends in its Adler-32 sum, high byte first. For "some text" the low half is 1 +
    // 921 = 922 = 0x39A, so the last byte 0x9A becomes 0x3F and only the sum is wrong.
    packed->seek(packed->getLength() - 1);
    packed->write("?", 1);

    // Decoders made from these parameters as they stand insist on the checksum. The factory
    // function createFlateDecoder, used further down on the same bytes, lets a wrong one pass.
    CFlateInputStreamParams params;
    params.source = packed;
    params.raw = false;
    auto strict = makeStream<IInputStream>(factory, params);
    strict->open();
    EXPECT_EQ(errorOf([&] { readOn(*strict); }), errDeflate);
    uint64_t hash;
    // Hashing has to read all the data, so it meets the same bad sum, but it reports that by
    // returning false and not by an exception.
    EXPECT_FALSE(strict->hash(hash));
    auto lenient = IInputStream::createFlateDecoder(factory, packed, false);
    lenient->open();
    EXPECT_EQ(readOn(*lenient), "some text");
    CEDLString whole;
    ASSERT_TRUE(IInputStream::readAllToString(packed, whole));
    // The checksum takes four bytes. Losing one or all four of them leaves the text complete,
    // while a fifth missing byte belongs to the deflate data itself and must raise errDeflate.
    for (size_t missing : {1, 4, 5}) {
        SCOPED_TRACE(missing);
        const auto cut =
            IInputStream::createFlateDecoder(factory, memory(whole.substr(0, whole.size() - missing)), false);
        CEDLString text;
        EXPECT_EQ(errorOf([&] { IInputStream::readAllToString(cut, text); }), missing > 4 ? errDeflate : 0);
        EXPECT_EQ(text == "some text", missing <= 4);
    }

    // The packed text is far shorter than 1000 bytes, so there is nothing at that offset and
    // opening has to fail before any read.
    params.startOffset = 1000;
    EXPECT_EQ(errorOf([&] { makeStream<IInputStream>(factory, params)->open(); }), errOpenForRead);
}

// Decoders work ahead in pieces, so a run can stand across the end of one when the input is used up.
TEST_F(Streams, dataWithoutChecksumIsReadToItsEnd) {
    // The sizes lie around one and two times 32768, the size of the deflate window, and a little
    // beyond. A long run of one byte becomes copies of up to 258 bytes, so output can still be due
    // after the last input byte is taken.
    for (size_t size : {32767, 32768, 32769, 32900, 65536, 65700}) {
        auto packed = growingMemory();
        IInputStream::copyTo(memory(CEDLString(size, 'x')), IOutputStream::createZipEncoder(factory, packed, 6, false));
        CEDLString data, text;
        ASSERT_TRUE(IInputStream::readAllToString(packed, data));
        // Cutting off the four checksum bytes leaves the decoder without any input behind the last
        // block. It must still hand out the rest of the run and then end without an error.
        const auto cut = IInputStream::createFlateDecoder(factory, memory(data.substr(0, data.size() - 4)), false);
        EXPECT_TRUE(IInputStream::readAllToString(cut, text)) << size;
        EXPECT_EQ(text.size(), size);
    }
}

TEST_F(Streams, damagedFlateDataIsTold) {
    // The lengths are given explicitly because the data contain zero bytes, at which a plain C
    // string would end.
    const CEDLString cases[] = {
        {"\x78\1\3\2\0\0\0\0\0", 9},       // a copy from before the start
        {"\x78\1\1\1\0\0\0x\0\0\0\0", 12}, // a stored block with two lengths
    };
    for (const CEDLString& data : cases) {
        const auto stream = IInputStream::createFlateDecoder(factory, memory(data), false);
        CEDLString text;
        // The pointer difference is the index of the failing case.
        EXPECT_EQ(errorOf([&] { IInputStream::readAllToString(stream, text); }), errDeflate) << &data - cases;
    }
}

TEST_F(Streams, damagedFlateDataStaysAtItsError) {
    const CEDLString text = randomBytes(600); // more than is decoded ahead
    auto packed = growingMemory();
    IInputStream::copyTo(memory(text), IOutputStream::createZipEncoder(factory, packed, 6, false));
    packed->seek(0);
    const CEDLString whole = readOn(*packed);
    // The raw variant starts behind the two bytes of the zlib header, since a raw decoder would
    // take them for deflate data.
    for (const bool raw : {false, true}) {
        // About 600 packed bytes are cut to 560, so the data stop in the middle of a block and not
        // at a clean end.
        const CEDLString cut = whole.substr(raw ? 2 : 0, 560);
        const auto stream = IInputStream::createFlateDecoder(factory, memory(cut), raw);
        stream->open();
        CEDLString read;
        // Only an exception can end this loop early. Should the decoder invent bytes instead, the
        // loop would run to 600, errorOf would report no error and the comparison would fail.
        EXPECT_EQ(errorOf([&] {
                      while (read.size() < text.size())
                          read += char(stream->getByte());
                  }),
                  errDeflate);
        // Whatever came out before the error has to be right, however many bytes that were.
        EXPECT_TRUE(text.starts_with(read));
        // The error must be lasting: further calls may neither return a byte nor turn the damage
        // into an ordinary end of data.
        for (int again = 0; again < 2; ++again)
            EXPECT_EQ(errorOf([&] { stream->getByte(); }), errDeflate) << raw;
    }
}

// The plain twin: each sample, most significant bit first, less its neighbour of the same colour.
CEDLString predictTIFF(CEDLString row, size_t colors, size_t bits, size_t columns) {
    // Samples are gathered bit by bit, so they may share a byte or span two. With 4 bits, index 1
    // covers bits 4 to 7, the low half of the first byte.
    auto sample = [&](const CEDLString& from, size_t index) {
        unsigned value = 0;
        for (size_t bit = index * bits; bit < (index + 1) * bits; ++bit)
            value = value << 1 | (uint8_t(from[bit / 8]) >> (7 - bit % 8) & 1);
        return value;
    };
    // Starting from a copy keeps the first pixel, which has no neighbour, and the padding bits
    // behind the last sample. The test compares whole rows, so a decoder must leave that padding
    // alone too.
    CEDLString result = row;
    // Both samples are taken from the untouched row, never from the result, because the decoder
    // adds to neighbours it has already restored.
    for (size_t i = colors; i < columns * colors; ++i) {
        // The difference may wrap below zero, and only its low bits are stored. With 4 bits, 3 - 5
        // is kept as 14, and the decoder gets 5 + 14 = 19, which is 3 again in 4 bits.
        unsigned value = sample(row, i) - sample(row, i - colors);
        for (size_t b = 0; b < bits; ++b) {
            size_t bit = i * bits + b;
            char mask = char(0x80 >> bit % 8);
            result[bit / 8] = char((result[bit / 8] & ~mask) | (value >> (bits - 1 - b) & 1 ? mask : 0));
        }
    }
    return result;
}

CEDLString predictPNG(const CEDLString& row, const CEDLString& above, int filter, size_t pixel) {
    // Every coded row begins with the number of its filter, so a row grows by one byte and rows of
    // one image can use different filters.
    CEDLString result(1, char(filter));
    for (size_t i = 0; i < row.size(); ++i) {
        // Left of the first pixel all neighbours count as zero. The row above the first one is
        // passed in as zeros by the caller.
        int left = i >= pixel ? uint8_t(row[i - pixel]) : 0, up = uint8_t(above[i]);
        int corner = i >= pixel ? uint8_t(above[i - pixel]) : 0, p = left + up - corner;
        int nearest = left;
        // The comparisons are strict, so a tie goes to left, then up, then corner, as PNG demands.
        // For left 10, up 20, corner 15, p is 15: up is no nearer than left, but corner is at
        // distance 0 and wins.
        if (std::abs(p - up) < std::abs(p - nearest))
            nearest = up;
        if (std::abs(p - corner) < std::abs(p - nearest))
            nearest = corner;
        // The filter number is the index: none, left, up, average, nearest. The average is formed
        // in int, so 200 and 100 give 150 and do not wrap first.
        int predictions[] = {0, left, up, (left + up) / 2, nearest};
        // The cast keeps the difference modulo 256, which the decoder undoes by adding in the same
        // way.
        result += char(row[i] - predictions[filter]);
    }
    return result;
}

TEST_F(Streams, predictorsAreUndone) {
    for (int predictor : {2, 12}) {
        for (size_t bits : {1, 2, 4, 8, 16}) {
            for (size_t colors : {1, 3, 4, 5, 32}) {
                for (size_t columns : {1, 7, 100}) {
                    SCOPED_TRACE(testing::Message() << predictor << ": " << bits << '*' << colors << '*' << columns);
                    // Rows are padded to whole bytes: 1 bit, 3 colours and 7 columns make 21 bits,
                    // hence 3 bytes.
                    size_t rowBytes = (bits * colors * columns + 7) / 8;
                    CEDLString plain, coded, above(rowBytes, '\0');
                    // Six rows use each of the five PNG filters and then the first again, this
                    // time with a row above that is not zero.
                    for (int y = 0; y < 6; ++y) {
                        CEDLString row = randomBytes(rowBytes, unsigned(y + 1));
                        plain += row;
                        // The PNG distance to the left neighbour is a whole number of bytes and at
                        // least one: a 1-bit pixel gives 1, five colours of 2 bits give 2.
                        coded += predictor == 2 ? predictTIFF(row, colors, bits, columns)
                                                : predictPNG(row, above, y % 5, (bits * colors + 7) / 8);
                        above = row;
                    }
                    auto stream = IInputStream::createPredictor(factory, sequential(coded), uint8_t(predictor),
                                                                uint8_t(colors), uint8_t(bits), int32_t(columns));
                    // The stream is opened anew for each step, so closing must drop the remembered
                    // row. Otherwise the first row of the second round would be predicted from old
                    // data.
                    for (int32_t step : {1, 10000}) {
                        stream->open();
                        EXPECT_TRUE(readOn(*stream, step) == plain);
                        EXPECT_TRUE(stream->isAtEnd());
                        stream->close();
                    }
                }
            }
        }
    }
}

// Callers see the same code, or only a false, for many faults.
TEST_F(Streams, developersHearWhatFailed) {
    const auto damagedSum = growingMemory();
    IInputStream::copyTo(memory("some text"), IOutputStream::createZipEncoder(factory, damagedSum, 6, false));
    damagedSum->seek(damagedSum->getLength() - 1);
    damagedSum->write("?", 1);
    // The target is created but not opened, which is what makes the write in the third case fail.
    CEExecOutputStreamParams closedTarget;
    closedTarget.target = IOutputStream::createToFile(factory, "/dev/null", false);
    IEDLTempStore::Data tiny;
    tiny.factory = factory;
    tiny.tempDirectory = platform::temp_folder();
    // One block in memory and one on disk are all this store may hand out.
    tiny.memoryLimit = tiny.diskLimit = tiny.blockSize;
    const struct {
        std::function<void()> failure;
        const char* text;
    } cases[] = {
        {[&] {
             auto stream = IInputStream::createFlateDecoder(factory, damagedSum, false);
             stream->open();
             EXPECT_EQ(readOn(*stream), "some text");
             EXPECT_TRUE(stream->isAtEnd());
         },
         "Ignoring checksum mismatch in flate data!"},
        {[&] { IRAInputStream::createPDFSubfile(factory, memory("no end"), 1, 2); }, "Could not find endstream!"},
        {[&] { makeStream<IOutputStream>(factory, closedTarget)->write("x", 1); }, "Write error - no valid file!"},
        {[&] { IInputStream::createFromMemory(factory, "x", -1, true, false); }, "Invalid params"},
        {[&] { IEDLTempStore::create({}); }, "No factory!"},
        {[&] {
             // The two readers stay in scope so that their objects keep both blocks. The third
             // object then finds none, its write returns -1, and the two messages on the way are
             // collected one after the other.
             const auto full = IEDLTempStore::create(tiny);
             const auto first = full->createReaderFromStream(memory("x")),
                        second = full->createReaderFromStream(memory("y"));
             EXPECT_EQ(full->createReaderWriter()->write("z", 1), -1);
         },
         "Exceeded disk block allocation limit!Could not grow file!"},
    };
    for (const auto& c : cases) {
        // The collector starts afresh for each case and before the failure, so it holds the texts
        // of that case alone. They must match exactly, which also catches a message told twice.
        const CDebugTexts told;
        c.failure();
        EXPECT_EQ(told.texts, c.text);
    }
}

TEST_F(Streams, predictorsRefuseBadParameters) {
    auto source = memory("x");
    const struct {
        uint8_t predictor, colors, bits;
        int32_t columns;
    } bad[] = {{1, 1, 8, 1}, {16, 1, 8, 1}, {2, 0, 8, 1}, {2, 1, 3, 1}, {2, 1, 8, 0}, {12, 255, 16, INT32_MAX}};
    // The cases are, in order, a predictor below and one above the usable range, no colours, an
    // impossible sample size, no columns, and a row of 255 * 16 * INT32_MAX bits, far too long for
    // a 32-bit byte count. All are refused at creation, before any data are read.
    for (const auto& b : bad)
        EXPECT_EQ(
            errorOf([&] { IInputStream::createPredictor(factory, source, b.predictor, b.colors, b.bits, b.columns); }),
            errGeneral);
}

TEST_F(Streams, eexecTextIsWhatFontReadersExpect) {
    auto target = growingMemory();
    CEExecOutputStreamParams params;
    params.target = target;
    auto stream = makeStream<IOutputStream>(factory, params);
    CEDLString plain = randomBytes(1000);
    stream->open();
    // Opening alone writes four lead bytes, as eight hex digits.
    EXPECT_EQ(target->getLength(), 8);
    for (size_t i = 0; i < plain.size(); i += 100)
        stream->write(plain.data() + i, 100);
    stream->close();
    // The position counts the lead bytes along with the text, 4 + 1000, but neither hex digits,
    // line ends nor the closing zeros.
    EXPECT_EQ(stream->tell(), 1004);

    target->seek(0);
    CEDLString text = readOn(*target), digits;
    // A line holds 60 digits and a line feed, so lines start 61 characters apart. The 2520 digits
    // fill 42 lines, and the last may lack its line feed.
    for (size_t start = 0; start < text.size(); start += 61) {
        digits += text.substr(start, 60);
        if (start + 60 < text.size())
            EXPECT_EQ(text[start + 60], '\n');
    }
    ASSERT_EQ(digits.size(), 2 * 1004 + 512);
    EXPECT_EQ(digits.substr(2 * 1004), CEDLString(512, '0'));
    // This is the starting key of eexec encryption in Type 1 fonts. Each byte is decoded with the
    // key's high byte, and the next key depends on the cipher byte, so the bytes must be taken in
    // order.
    uint16_t state = 55665;
    CEDLString decoded;
    for (size_t i = 0; i < 2 * 1004; i += 2) {
        auto cipher = uint8_t(std::stoi(digits.substr(i, 2), nullptr, 16));
        decoded += char(cipher ^ state >> 8);
        state = uint16_t((cipher + state) * 52845 + 22719);
    }
    // The first four decoded bytes are the lead bytes. Readers discard them, so their content is
    // not checked.
    EXPECT_TRUE(decoded.substr(4) == plain);
}

// The read callbacks of a host.
int32_t readFromText(void* context, void* buffer, uint32_t count, uint32_t* bytesRead, int32_t* atEnd) {
    // The caller's view is shortened in place and serves as the read position, so it must live as
    // long as the stream.
    auto& text = *static_cast<std::string_view*>(context);
    *bytesRead = uint32_t(std::min<size_t>(count, text.size()));
    std::memcpy(buffer, text.data(), *bytesRead);
    // The end is announced together with the last bytes, not by an extra empty read. Of ten
    // digits, a request for 100 after the first 4 gets 6 and the end mark at once.
    text.remove_prefix(*bytesRead);
    *atEnd = text.empty();
    return 0;
}

int32_t readTextAt(void* context, void* buffer, int64_t position, uint32_t count) {
    const auto& text = *static_cast<const CEDLString*>(context);
    // This callback gives all the bytes asked for or fails. At 19990 of 20000, a request for 20 is
    // refused, so the stream has to trim reads to the declared length itself.
    if (size_t(position) + count > text.size())
        return 1;
    std::memcpy(buffer, text.data() + position, count);
    return 0;
}

TEST_F(Streams, hostsDeliverUntilTheySayEnd) {
    std::string_view text = "0123456789";
    auto stream = IInputStream::createFromCallback(factory, readFromText, &text);
    char buffer[100];
    EXPECT_EQ(stream->read(buffer, 4), 4);
    EXPECT_FALSE(stream->isAtEnd());
    // A request beyond the end is a short read, not an error.
    EXPECT_EQ(stream->read(buffer, 100), 6);
    EXPECT_TRUE(stream->isAtEnd());
    EXPECT_EQ(stream->tell(), 10);
    EXPECT_EQ(errorOf([&] { IInputStream::createFromCallback(factory, nullptr, nullptr); }), errBadArguments);
}

// Every stream that can move about shows the same bytes, in whatever steps.
TEST_F(Streams, randomAccessStreamsShowTheirBytes) {
    CEDLString text = randomBytes(20000), padded = "header" + text + "\r\nendstream";
    CRAUserStreamReadParams user;
    user.callback = readTextAt;
    user.context = &text;
    user.length = int64_t(text.size());
    auto growing = growingMemory();
    growing->completeWriteString(text);
    CEDLString path = platform::make_unique_file(platform::temp_folder(), "vexa", ".test");
    IInputStream::copyTo(memory(text), IOutputStream::createToFile(factory, path, false));

    IEDLTempStore::Data data;
    data.factory = factory;
    data.tempDirectory = platform::temp_folder();
    // The memory limit of 12288 bytes is smaller than the 20000 bytes of text, so the object
    // cannot stay in memory alone and reads have to cross over to the disk part.
    data.memoryLimit = 3 * 4096;
    auto store = IEDLTempStore::create(data);
    ASSERT_TRUE(store);
    auto object = store->createTempObjectFromStream(memory(text));

    // Signature, two little-endian numbers and 18 filler bytes make a header of 30 bytes. The
    // numbers say that the PostScript starts at 0x1E = 30 and is 0x4E20 = 20000 bytes long, so the
    // preview behind it must not show.
    CEDLString eps =
        "\xC5\xD0\xD3\xC6" + CEDLString("\x1E\0\0\0\x20\x4E\0\0", 8) + CEDLString(18, '\0') + text + "a preview";
    const struct {
        const char* name;
        shared_ptr<IInputStream> stream;
    } views[] = {
        {"memory", memory(text)},
        {"growing memory", growing},
        {"user", makeStream<IInputStream>(factory, user)},
        {"file", IInputStream::createFromFile(factory, path)},
        {"subfile", IInputStream::createSubfile(factory, memory(padded), 6, int64_t(text.size()))},
        {"PDF subfile", IRAInputStream::createPDFSubfile(factory, memory(padded), 6, int64_t(text.size()))},
        {"pushback", IInputStream::createPushback(factory, memory(text), true)},
        {"shared", IInputStream::createShared(factory, memory(text))},
        {"shared file", IInputStream::createSharedFromFile(factory, path)},
        {"temporary, buffered", object->createReader(true)},
        {"temporary", object->createReader(false)},
        {"temporary, read and write", object->createReaderWriter()},
        {"EPS", IInputStream::createEpsPreviewStream(factory, memory(eps), true)},
        {"plain EPS", IInputStream::createEpsPreviewStream(factory, memory(text), true)},
    };
    for (const auto& view : views) {
        SCOPED_TRACE(view.name);
        auto stream = dynamicCast<IRAInputStream>(view.stream);
        ASSERT_TRUE(stream);
        auto size = int64_t(text.size());
        // The fixed seed gives every view the same series of steps and makes a failure repeatable.
        std::mt19937 random(7);
        stream->open();
        EXPECT_EQ(stream->getLength(), size);
        // A refused seek must leave the position where it was, at 0, as the loop below takes for
        // granted.
        EXPECT_FALSE(stream->seek(-1));
        int64_t position = 0;
        CEDLString piece(10000, '\0');
        for (int i = 0; i < 2000 && !HasFailure(); ++i) {
            // Every third step may be up to 9999 bytes long, the others at most 19, so reads both
            // stay inside internal buffers and jump across them. A count of 0 is allowed.
            auto count = int32_t(random() % (i % 3 ? 20 : 10000));
            int64_t rest = size - position;
            switch (random() % 5) {
            case 0:
                // The remainder is taken of size + 1, so the place right behind the last byte is a
                // valid target too.
                position = int64_t(random() % uint64_t(size + 1));
                ASSERT_TRUE(stream->seek(position));
                break;
            case 1:
                // Only skips that fit are tried here, so the full count must be skipped.
                if (count <= rest) {
                    ASSERT_EQ(stream->skip(count), count);
                    position += count;
                }
                break;
            case 2:
                if (rest)
                    ASSERT_EQ(stream->getByte(), uint8_t(text[size_t(position++)]));
                break;
            default:
                // These streams must deliver all that is asked for as long as the data last. Only
                // the end shortens a read, down to 0 bytes.
                int32_t expected = int32_t(std::min<int64_t>(count, rest));
                ASSERT_EQ(stream->read(piece.data(), count), expected);
                ASSERT_TRUE(text.compare(size_t(position), size_t(expected), piece.data(), size_t(expected)) == 0);
                position += expected;
            }
            ASSERT_EQ(stream->tell(), position);
            ASSERT_EQ(stream->isAtEnd(), position == size);
        }
        // The hash covers the whole content from any position, is the same for every kind of
        // stream, and must put the position back.
        uint64_t hash = 0, expected = 0;
        EXPECT_TRUE(stream->hash(hash));
        memory(text)->hash(expected);
        EXPECT_EQ(hash, expected);
        EXPECT_EQ(stream->tell(), position);
        shared_ptr<IEDLObject> copy;
        // Not every stream can be cloned. Where it works, the clone has its own position: reading
        // it to the end may not move the original.
        if (stream->clone(copy, factory)) {
            EXPECT_EQ(copy->getClassID(), stream->getClassID());
            auto other = dynamicCast<IInputStream>(copy);
            other->open();
            EXPECT_TRUE(readOn(*other) == text);
            EXPECT_EQ(stream->tell(), position);
        }
    }
    platform::remove_file(path);
}

// The others only move forwards. They and their clones give the same bytes, in whatever steps.
TEST_F(Streams, sequentialStreamsGiveTheirBytes) {
    CEDLString text = randomBytes(20000, 3, 90), rows;
    for (char& byte : text)
        byte = char(byte + ' '); // Print jobs quote control characters.
    // Each 100 bytes get a leading filter number 0, giving 200 rows of 101 bytes. That fits the
    // predictor below, with one colour of 8 bits in 100 columns.
    for (size_t row = 0; row < text.size(); row += 100)
        rows += CEDLString(1, '\0') + text.substr(row, 100);
    const auto packed = [&](auto&& makeEncoder) {
        const auto target = growingMemory();
        const shared_ptr<IOutputStream> encoder = makeEncoder(target);
        encoder->open();
        encoder->completeWriteOrThrow(text.data(), int32_t(text.size()));
        // The last packed bytes may come out only now, so the target is complete only after
        // closing.
        encoder->close();
        return target;
    };
    // The job filter reads on from where its source stands and expects it to be open already,
    // unlike the other streams here, which open their own.
    const auto opened = [](const shared_ptr<IInputStream>& stream) {
        stream->open();
        return stream;
    };
    const auto zlib = packed([&](auto& to) { return IOutputStream::createZipEncoder(factory, to, 6, false); });
    const auto lz4 = packed([&](auto& to) { return IOutputStream::createLz4Encoder(factory, to, true); });
    const struct {
        const char* name;
        shared_ptr<IInputStream> stream;
    } views[] = {
        {"zlib", IInputStream::createFlateDecoder(factory, zlib, false)},
        {"lz4", IInputStream::createLz4Decoder(factory, lz4)},
        {"predictor", IInputStream::createPredictor(factory, memory(rows), 10, 1, 8, 100)},
        {"composite",
         IInputStream::createComposite(factory, {memory(text.substr(0, 5000)), sequential(text.substr(5000))})},
        {"subfile", IInputStream::createSubfile(factory, sequential("ab" + text + "cd"), 2, int64_t(text.size()))},
        {"pushback", IInputStream::createPushback(factory, sequential(text), true)},
        {"quoted", IInputStream::createTbcpDecoder(factory, sequential(text), true)},
        {"job", IInputStream::createUelFilter(factory, opened(sequential(text)))},
    };
    for (const auto& view : views) {
        shared_ptr<IEDLObject> copy;
        // The clone is made before the original is opened or read, so it must start at the first
        // byte by itself.
        const bool isCloned = view.stream->clone(copy, factory);
        const auto clone = isCloned ? dynamicCast<IInputStream>(copy) : shared_ptr<IInputStream>();
        // The original is read to its end and closed before the clone is opened. A clone that
        // leaned on the original's position would find nothing.
        for (const shared_ptr<IInputStream>& stream : {view.stream, clone}) {
            SCOPED_TRACE(testing::Message() << view.name << (stream == view.stream ? "" : ", cloned"));
            if (!stream)
                continue;
            stream->open();
            std::mt19937 random(7);
            CEDLString piece(500, '\0');
            size_t position = 0;
            while (position < text.size() && !HasFailure()) {
                // Two steps in three stay below 9, the others below 500. A count of 0 stands for a
                // single byte, multiples of 4 for a skip, and anything else for a read.
                const size_t count = random() % (random() % 3 ? 9 : 500), rest = text.size() - position;
                ASSERT_EQ(stream->tell(), int64_t(position));
                ASSERT_FALSE(stream->isAtEnd());
                if (count == 0) {
                    ASSERT_EQ(stream->getByte(), uint8_t(text[position++]));
                } else if (count % 4 == 0) {
                    ASSERT_EQ(stream->skip(int64_t(count)), int64_t(std::min(count, rest)));
                    position += std::min(count, rest);
                } else {
                    // Unlike the streams with random access, these may return less than asked for,
                    // but never nothing before the end, as 0 means the end to callers.
                    const int32_t got = stream->read(piece.data(), int32_t(count));
                    ASSERT_GT(got, 0);
                    ASSERT_EQ(text.compare(position, size_t(got), piece.data(), size_t(got)), 0);
                    position += size_t(got);
                }
            }
            EXPECT_EQ(stream->read(piece.data(), 1), 0);
            EXPECT_TRUE(stream->isAtEnd());
            stream->close();
        }
    }
}

TEST_F(Streams, pushedBackBytesComeFirst) {
    for (bool seekable : {true, false}) {
        auto source = seekable ? shared_ptr<IInputStream>(memory("0123456789")) : sequential("0123456789");
        auto stream = IInputStream::createPushback(factory, source, false);
        stream->open();
        char text[20] = {};
        EXPECT_FALSE(stream->pushBackByte('x')) << "there is no room before the start";
        EXPECT_EQ(stream->read(text, 5), 5);
        // Bytes can only be put back into the room of those already read. Six do not fit into
        // five, and the refusal must leave the stream as it was.
        EXPECT_FALSE(stream->pushBack("abcdef", 6));
        EXPECT_TRUE(stream->pushBack("abc", 3));
        EXPECT_TRUE(stream->pushBackByte('*'));
        // Five bytes read less four put back leaves position 1. The stream now holds "*abc56789",
        // and skipping 2 leaves "bc56789".
        EXPECT_EQ(stream->tell(), 1);
        EXPECT_EQ(stream->skip(2), 2);
        EXPECT_EQ(readOn(*stream), "bc56789");
        // Putting a byte back after the end makes the stream readable again for that one byte.
        EXPECT_TRUE(stream->pushBackByte('!'));
        EXPECT_FALSE(stream->isAtEnd());
        EXPECT_EQ(stream->getByte(), '!');
        EXPECT_EQ(errorOf([&] { stream->getByte(); }), errIO);
    }
}

TEST_F(Streams, windowsEndWithTheirSource) {
    for (auto& source : {shared_ptr<IInputStream>(memory("0123456789")), sequential("0123456789")}) {
        // The window claims 100 bytes, but only 6 remain behind offset 4. It must end with its
        // source and not report an error.
        auto window = IInputStream::createSubfile(factory, source, 4, 100);
        EXPECT_EQ(window->tell(), -1);
        window->open();
        EXPECT_EQ(readOn(*window), "456789");
        // Whether a start lies behind the end shows only when the source is opened, so that fails
        // late, while a negative start is refused at creation.
        EXPECT_EQ(errorOf([&] { IInputStream::createSubfile(factory, source, 50, 1)->open(); }), errOpenForRead);
        EXPECT_EQ(errorOf([&] { IInputStream::createSubfile(factory, source, -1, 1); }), errBadArguments);
    }
}

TEST_F(Streams, readersOfOneSourceRunOnManyThreads) {
    CEDLString text = randomBytes(200000);
    auto first = IInputStream::createShared(factory, memory(text));
    // Sharing a stream that is shared already must return the same object and not wrap it once
    // more.
    EXPECT_EQ(IInputStream::createShared(factory, first), first);
    std::vector<std::thread> threads;
    std::atomic<int> right = 0;
    for (int i = 0; i < 4; ++i) {
        shared_ptr<IEDLObject> copy;
        ASSERT_TRUE(first->clone(copy, factory));
        // Each thread owns its clone through the capture, and i is copied because the loop goes on
        // changing it. Text and counter are borrowed, which works because all threads are joined
        // before they go away.
        threads.emplace_back([&, i, reader = dynamicCast<IInputStream>(copy)] {
            // The steps differ from thread to thread, so the readers soon stand at different
            // places of the one source and must not disturb each other.
            for (int32_t step : {50 + i, 3000 + i}) {
                reader->open();
                right += readOn(*reader, step) == text;
                reader->close();
            }
        });
    }
    for (auto& thread : threads)
        thread.join();
    // Four threads with two rounds each give 8 correct readings.
    EXPECT_EQ(right, 8);
}

TEST_F(Streams, compositesJoinTheirParts) {
    CEDLVector<shared_ptr<IInputStream>> parts;
    parts.push_back(sequential("0123456789"));
    parts.push_back(memory(""));
    parts.push_back(IInputStream::createSubfile(factory, memory("abcde"), 1, 50)); // its source ends early
    parts.push_back(memory("xyz"));
    auto composite = dynamicCast<CCompositeStream>(IInputStream::createComposite(factory, parts));
    CEDLVector<int64_t> told;
    composite->setReadNotification(
        [](void* context, int64_t position, int32_t count) {
            // Position and count are folded into one number: 5 bytes read at 12 become 1205.
            static_cast<CEDLVector<int64_t>*>(context)->push_back(position * 100 + count);
        },
        &told);
    EXPECT_EQ(composite->getClassID(), CCompositeStreamParams::classID);
    EXPECT_FALSE(composite->isAtEnd());
    for (int i = 0; i < 2; ++i) {
        composite->open();
        EXPECT_EQ(errorOf([&] { composite->open(); }), errOpenForRead);
        // The parts give 10 + 0 + 4 + 3 = 17 bytes. A read of 12 must run on across part borders,
        // past the empty part, and not stop after the first 10.
        EXPECT_EQ(readOn(*composite, 12), "0123456789bcdexyz");
        EXPECT_TRUE(composite->isAtEnd());
        composite->close();
    }
    // Each round tells of 12 bytes at 0, of 5 at 12 and of the empty read at 17. The second round
    // must start from 0 again.
    EXPECT_EQ(told, (CEDLVector<int64_t>{12, 1205, 1700, 12, 1205, 1700}));
    EXPECT_EQ(errorOf([&] { IInputStream::createComposite(factory, {}); }), errBadArguments);
}

TEST_F(Streams, memoryIsCopiedSharedOrOwned) {
    char bytes[] = "abc";
    auto copied = IInputStream::createFromMemory(factory, bytes, 3, true, false);
    auto lent = IInputStream::createFromMemory(factory, bytes, 3, false, false);
    // This memory is handed over to the stream, so it comes from strdup and not from the local
    // array.
    auto owned = IInputStream::createFromMemory(factory, strdup("own"), 3, false, true);
    shared_ptr<IEDLObject> copy;
    ASSERT_TRUE(owned->clone(copy, factory));
    owned.reset(); // the copy keeps the bytes
    // The change comes after both streams were made: the copied one must still say "abc", the lent
    // one must show "xbc".
    bytes[0] = 'x';
    EXPECT_EQ(readOn(*copied) + readOn(*lent) + readOn(*dynamicCast<IInputStream>(copy)), "abcxbcown");
    EXPECT_EQ(errorOf([&] { IInputStream::createFromMemory(factory, bytes, 0, true, false); }), errBadArguments);
    // A stream made from its class ID alone has no data yet. It tells this by a length of -1 and
    // refuses to open.
    const auto nothing = dynamicCast<IRAInputStream>(factory->createObject(CInputMemoryParams::classID));
    EXPECT_EQ(nothing->getLength(), -1);
    EXPECT_EQ(errorOf([&] { nothing->open(); }), errOpenForRead);

    auto growing = growingMemory();
    ASSERT_TRUE(growing->clone(copy, factory));
    // Seeking behind the end is allowed here, and the gap reads as zeros once something is
    // written. With "end" at 5 and "12" at 1, eight bytes result.
    EXPECT_TRUE(growing->seek(5));
    EXPECT_EQ(growing->write("end", 3), 3);
    EXPECT_TRUE(growing->seek(1));
    EXPECT_EQ(growing->write("12", 2), 2);
    // The clone was taken while the memory was empty, yet it has to show what was written
    // afterwards, so both share the same bytes.
    auto other = dynamicCast<IInputStream>(copy);
    EXPECT_TRUE(other->isOpen());
    EXPECT_EQ(other->read(bytes, 1), -1) << "before it is opened";
    other->openUnlessReady();
    // The literal is split because "\012" would be read as one octal character.
    EXPECT_EQ(readOn(*other), CEDLString("\0"
                                         "12\0\0end",
                                         8));
    EXPECT_EQ(other->getByte(), 255);
}

TEST_F(Streams, endstreamDecidesTheLengthOfPDFData) {
    // The data contain the beginning of the keyword and end in its first letter, so a search must
    // not be misled by partial matches.
    CEDLString data = "12345endstre" + randomBytes(30000, 1, 90) + "e";
    const struct {
        const char* end;
        // This is added to the true length. At 0 the declared length is believed and the line end
        // before the keyword is dropped; at any other value the keyword is searched for, and one
        // line feed before it counts as data.
        int64_t declaredTooMuch;
        size_t extra; // line end that counts as data
    } cases[] = {
        {"endstream", 0, 0},
        {"\nendstream", 0, 0},
        {"\rendstream", 0, 0},
        {"\r\nendstream", 0, 0},
        {"\nendstream", 5, 1},
        {"\nendstream", -3, 1},
        {"\nendstream", -29000, 1},
        {"\nendstream", 100000, 1},
        {"endstream", 9000, 0},
        {"endstream", -8000, 0},
        {"\nendobj", 0, 0},
        {"\nendstreXm", 0, 0},
        {"\nendstream\nendobj 5 0 obj <</Type /Page>>", 33, 1},
    };
    for (const auto& c : cases) {
        CEDLString file = "%PDF" + data + c.end + "\nendobj and some more text behind it";
        auto length = int64_t(data.size()) + c.declaredTooMuch;
        // The offset of 4 leaves out "%PDF".
        auto stream = IRAInputStream::createPDFSubfile(factory, memory(file), 4, length);
        stream->open();
        EXPECT_TRUE(readOn(*stream) == data + CEDLString(c.end).substr(0, c.extra)) << c.end << c.declaredTooMuch;
    }
    // Without any end keyword the stream can still be created, and the failure shows on opening.
    auto endless = IRAInputStream::createPDFSubfile(factory, memory(data), 4, 10);
    EXPECT_EQ(errorOf([&] { endless->open(); }), errOpenForRead);
}

TEST_F(Streams, jobsEndAtTheExitSequence) {
    const CEDLString uel = "\x1b%-12345X";
    const struct {
        CEDLString source, job, rest;
    } cases[] = {
        {"abc" + uel + "PJL", "abc", "PJL"},
        {uel, "", ""},
        {uel + uel, "", uel},
        {"a\x1b%-123X" + uel + "z", "a\x1b%-123X", "z"},
        {"\x1b" + uel + "z", "\x1b", "z"},
        {"\x1b%-1\x1b%-12345\x1b" + uel + "z", "\x1b%-1\x1b%-12345\x1b", "z"},
        {"no end \x1b%-12", "no end \x1b%-12", ""},
        {CEDLString(5000, 'x') + uel + CEDLString(5000, 'y'), CEDLString(5000, 'x'), CEDLString(5000, 'y')},
        {"", "", ""},
    };
    for (const auto& c : cases) {
        // Steps of 1 and 2 split the nine bytes of the exit sequence over many reads, so a partial
        // match has to be remembered from one read to the next.
        for (int32_t step : {1, 2, 10, 7000}) {
            for (bool seekable : {true, false}) {
                SCOPED_TRACE(testing::Message() << c.source.substr(0, 30) << ' ' << step << ' ' << seekable);
                auto source = seekable ? shared_ptr<IInputStream>(memory(c.source)) : sequential(c.source);
                source->open();
                auto stream = IInputStream::createUelFilter(factory, source);
                stream->open();
                EXPECT_EQ(readOn(*stream, step), c.job);
                EXPECT_EQ(stream->tell(), int64_t(c.job.size()));
                EXPECT_TRUE(stream->isAtEnd());
                // The source must stand right behind the sequence, even if it cannot seek back, so
                // the filter may not swallow bytes of what follows.
                EXPECT_EQ(readOn(*source), c.rest);
            }
        }
    }
}

TEST_F(Streams, quotedBytesAreRestored) {
    for (int32_t step : {1, 2, 100}) {
        // A byte 1 announces a quoted byte, which is restored by flipping 0x40: '[' (0x5B) becomes
        // 0x1B, and 1 becomes 0x41, an 'A'. The last 1 has nothing behind it and is dropped.
        auto stream = IInputStream::createTbcpDecoder(factory, sequential("A\x01[B\x01\x01\x01"), true);
        EXPECT_EQ(errorOf([&] { stream->close(); }), errIO);
        for (int i = 0; i < 2; ++i) {
            stream->open();
            // The literal is split because B and A are hex digits and would be drawn into the
            // escape.
            EXPECT_EQ(readOn(*stream, step), "A\x1b"
                                             "BA");
            EXPECT_TRUE(stream->isAtEnd());
            stream->close();
        }
    }
}

TEST_F(Streams, previewsOfEPSFilesAreLeftOut) {
    auto header = [](char offset, char length) {
        // The signature, two little-endian numbers and the filler make 30 bytes, so an offset of
        // 30 means directly behind the header, and 35 skips five bytes more.
        return "\xC5\xD0\xD3\xC6" + CEDLString{offset, 0, 0, 0, length, 0, 0, 0} + CEDLString(18, 'h');
    };
    const struct {
        CEDLString file, postScript;
    } cases[] = {
        {header(30, 8) + "%!PS-eps" + CEDLString(9000, 'p'), "%!PS-eps"},
        {header(35, 20) + "12345%!PS", "%!PS"}, // shorter than it says
        {header(30, 0) + "xyz", ""},
        {"%!PS-plain", "%!PS-plain"},
        {"%!P", "%!P"},
        {"", ""},
    };
    for (const auto& c : cases) {
        for (bool seekable : {true, false}) {
            for (int32_t step : {1, 3, 5000}) {
                SCOPED_TRACE(testing::Message() << c.file.substr(0, 60) << ' ' << step << ' ' << seekable);
                // Three bytes are read beforehand, so the signature must be looked for at the
                // current position and the offsets counted from there, not from the start of the
                // source.
                auto source = seekable ? shared_ptr<IInputStream>(memory("job" + c.file)) : sequential("job" + c.file);
                source->open();
                source->skip(3);
                // False goes with a source that is open already. The calls further down pass true
                // and leave the opening to the stream.
                auto stream = IInputStream::createEpsPreviewStream(factory, source, false);
                stream->open();
                EXPECT_EQ(readOn(*stream, step), c.postScript);
                EXPECT_TRUE(stream->isAtEnd());
                // The preview is left out of the result but still has to be read from the source,
                // all 9000 bytes of it in the first case.
                if (!c.postScript.empty())
                    EXPECT_TRUE(source->isAtEnd()) << "the sender waits for that";
            }
        }
    }
    // This window never says that it is at its end, because its source is shorter.
    auto window = IInputStream::createSubfile(factory, sequential(cases[0].file), 0, 99999);
    auto stream = IInputStream::createEpsPreviewStream(factory, window, true);
    stream->open();
    // The stream must take an empty read of its source as the end, since waiting for isAtEnd would
    // go on forever here.
    EXPECT_EQ(readOn(*stream), cases[0].postScript);

    // An offset of 11 points into the 30-byte header itself, so opening must refuse it.
    auto bad = IInputStream::createEpsPreviewStream(factory, memory(header(11, 5)), true);
    EXPECT_EQ(errorOf([&] { bad->open(); }), errIO);
}

} // namespace
