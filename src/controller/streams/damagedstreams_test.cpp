// Every decoder over truncated, changed and invented data: an end or an error, never an overrun. The sanitizers watch.
#include "controller/values/edlbuffer.h"
#include "controller/streams/teststreams.h"

using namespace DIZ;

namespace {

// The fixture builds one table of damaged-input cases and one driver, decode(), which both tests
// run over the whole table. A new decoder is covered by adding a row in cases().
class DamagedStreams : public StreamTest {
protected:
    using Decoder = std::function<shared_ptr<IInputStream>(const shared_ptr<IInputStream>&)>;

    // data is whole, valid input for the decoder or plain bytes; the tests cut or change copies of
    // it. noticesTruncation marks formats whose decoder must not report a normal end when bytes
    // are missing.
    struct Case {
        const char* name;
        CEDLString data;
        Decoder decoder;
        bool noticesTruncation;
    };

    // copyTo opens and closes the encoder, so the bytes it writes on closing are in the target
    // before the seek back to 0.
    CEDLString packed(const std::function<shared_ptr<IOutputStream>(const shared_ptr<IOutputStream>&)>& encoder,
                      const CEDLString& text) {
        auto target = growingMemory();
        IInputStream::copyTo(memory(text), encoder(target));
        target->seek(0);
        return readOn(*target);
    }

    std::vector<Case> cases() {
        CEDLString text = randomBytes(3000, 1, 20), rows = randomBytes(3000, 2, 5);
        auto zip = [&](bool raw) {
            return packed([&](auto& target) { return IOutputStream::createZipEncoder(factory, target, 6, raw); }, text);
        };
        // The returned lambda is called long after flate has returned, so raw is captured by
        // value; a reference would dangle. The same holds for the four numbers in predictor.
        auto flate = [&](bool raw) {
            return [this, raw](auto& source) { return IInputStream::createFlateDecoder(factory, source, raw); };
        };
        auto predictor = [&](uint8_t kind, uint8_t colors, uint8_t bits, int32_t columns) {
            return [=, this](auto& source) {
                return IInputStream::createPredictor(factory, source, kind, colors, bits, columns);
            };
        };
        // The header holds two little-endian numbers: 0x1E = 30 is where the PostScript starts and
        // 0x0BB8 = 3000 is its length. The 4 + 8 + 18 bytes before text make up the 30. The
        // explicit size 8 is needed because the literal contains zeros.
        CEDLString eps = "\xC5\xD0\xD3\xC6" + CEDLString("\x1E\0\0\0\xB8\x0B\0\0", 8) + CEDLString(18, '\0') + text;
        return {
            {"zlib", zip(false), flate(false), true},
            {"raw deflate", zip(true), flate(true), true},
            {"lz4", packed([&](auto& target) { return IOutputStream::createLz4Encoder(factory, target, true); }, text),
             [&](auto& source) { return IInputStream::createLz4Decoder(factory, source); }, true},
            {"PNG predictor", rows, predictor(15, 3, 8, 9), false},
            {"PNG predictor, wide", rows, predictor(15, 4, 16, 200000), false},
            {"TIFF predictor", rows, predictor(2, 3, 2, 33), false},
            {"TIFF predictor, 16 bits", rows, predictor(2, 3, 16, 7), false},
            {"PDF subfile", text + "\nendstream",
             [&](auto& source) {
                 return IRAInputStream::createPDFSubfile(factory, dynamicCast<IRAInputStream>(source), 10, 2000);
             },
             false},
            {"subfile", text,
             [&](auto& source) { return IInputStream::createSubfile(factory, source, 100, INT64_MAX); }, false},
            {"UEL", text.substr(0, 2000) + "\x1b%-12345X" + text,
             [&](auto& source) {
                 // createUelFilter has no openSource parameter, unlike the TBCP and EPS decoders,
                 // so the source is opened here first.
                 source->open();
                 return IInputStream::createUelFilter(factory, source);
             },
             false},
            {"TBCP", text, [&](auto& source) { return IInputStream::createTbcpDecoder(factory, source, true); }, false},
            {"EPS", eps, [&](auto& source) { return IInputStream::createEpsPreviewStream(factory, source, true); },
             false},
        };
    }

    // True when the decoder called the data whole.
    static bool decode(const Decoder& decoder, const shared_ptr<IInputStream>& source, int32_t step) {
        try {
            auto stream = decoder(source);
            stream->open();
            // The buffer is made with just the size that is asked for, so a decoder that writes
            // more runs past it.
            CEDLBuffer piece{uint32_t(step)};
            // The limit turns a decoder that produces data forever into a test failure instead of
            // a hang.
            for (int64_t total = 0; total < 50'000'000;) {
                int32_t n = stream->read(piece.data(), step);
                EXPECT_LE(n, step);
                if (n <= 0)
                    return n == 0;
                total += n;
            }
            ADD_FAILURE() << "it never ends";
        } catch (const IEDLError& error) {
            // An IEDLError is a proper answer to damaged data, except errPanic. Exceptions of
            // other types leave decode() and fail the test.
            EXPECT_NE(error.getErrorCode(), errPanic);
        }
        return false;
    }
};

TEST_F(DamagedStreams, truncated) {
    for (const Case& c : cases()) {
        // Lengths 0 to 50 are all tried, because headers lie there; then come 87, 124 and so on.
        // Since 37 is odd, the read size below keeps alternating between 100 and 5000.
        for (size_t length = 0; length < c.data.size(); length += length < 50 ? 1 : 37) {
            bool whole = decode(c.decoder, memory(c.data.substr(0, length)), length % 2 ? 100 : 5000);
            if (c.noticesTruncation && length)
                EXPECT_FALSE(whole) << c.name << " cut after " << length << " of " << c.data.size();
        }
        // The outcome doesn't count here; the run only has to finish without an overrun on a
        // source made by sequential().
        decode(c.decoder, sequential(c.data.substr(0, c.data.size() / 2)), 100);
    }
}

TEST_F(DamagedStreams, changed) {
    // The fixed seed makes every run produce the same changes, so a failure can be repeated.
    std::mt19937 random(5);
    for (const Case& c : cases()) {
        for (int i = 0; i < 500; ++i) {
            CEDLString data = c.data;
            // This changes one to four bytes, since the loop also runs for 0. Odd rounds hit only
            // the first 20 bytes, where headers are; even rounds hit any place.
            for (int changes = i % 4; changes >= 0; --changes)
                data[random() % (i % 2 ? 20 : data.size())] = char(random());
            decode(c.decoder, memory(data), i % 3 ? 5000 : 1 + int32_t(random() % 300));
        }
        for (unsigned i = 0; i < 50; ++i)
            decode(c.decoder, memory(randomBytes(1000, i)), 5000);
    }
}

} // namespace
