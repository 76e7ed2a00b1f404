/*
 * Tests dictionaries, sounds and images through their public interfaces, with objects that come
 * from the fixture's factory. Short byte strings stand in for files, and bytesOf turns a result
 * back into a string that can be compared. The sound tests go from samples to a WAV file and back,
 * which checks the header, the byte order, the sign and the padding. The image tests look at
 * errors, hashes and properties, for which the bytes needn't be a real picture.
 */
#include "dom/resources/domresources.h"

#include "common/libpack/imagecodec.h"
#include "controller/isession.h"
#include "controller/streams/teststreams.h"
#include "dom/domclassid.h"
#include "dom/domtest.h"
#include "dom/paint/domcolorspace.h"
#include "dom/resources/domimage.h"
#include "dom/resources/domimagefilter.h"

using namespace DIZ;

namespace {

class Resources : public DOMTest {
protected:
    // The view's length is used, so the bytes may contain zeros.
    shared_ptr<IInputStream> stream(std::string_view bytes) {
        return IInputStream::createFromMemory(factory, bytes.data(), uint32_t(bytes.size()), true, false);
    }
    static CEDLString bytesOf(const shared_ptr<IInputStream>& stream) {
        CEDLString bytes;
        IInputStream::readAllToString(stream, bytes);
        return bytes;
    }
};

TEST_F(Resources, dictionaryRefusesKeysTwice) {
    auto dictionary = createInstance<IDOMResourceDictionary>(factory, classid::CDOMResourceDictionary);
    auto value = createInstance<IDOMPrintTicket>(factory, classid::CDOMPrintTicket);
    dictionary->addEntry("Key", value);
    // The refusal comes from the key alone, whatever the second value is.
    EXPECT_EQ(errorOf([&] { dictionary->addEntry("Key", nullptr); }), errUndefined);
    dictionary->addEntry("key", nullptr); // case matters
    // The first value is still there after the refused addEntry.
    EXPECT_EQ(dictionary->lookup("Key").get(), value.get());
    EXPECT_FALSE(dictionary->lookup("other"));

    // A copy has the entries, and goes its own way.
    shared_ptr<IEDLObject> object;
    ASSERT_TRUE(dictionary->clone(object, factory));
    const auto copy = dynamicCast<IDOMResourceDictionary>(object);
    // If both dictionaries shared one map, this entry would show up in the original, too.
    copy->addEntry("other", value);
    EXPECT_TRUE(copy->lookup("Key"));
    EXPECT_FALSE(dictionary->lookup("other"));
}

TEST_F(Resources, soundsAreWavFilesOnDemand) {
    IDOMAudioFile::Data sound;
    // The explicit length avoids counting on a terminating zero. These are two 16-bit samples,
    // 1234 and abcd in hex, with the high byte first.
    sound.stream = stream({"\x12\x34\xab\xcd", 4});
    sound.length = 4;
    sound.encoding = IDOMAudioFile::eEncodingSigned;
    sound.sampleRate = 8000;
    sound.channels = 1;
    sound.bitsPerSample = 16;
    // Without addHeader the 4 bytes come back bare.
    EXPECT_EQ(bytesOf(createInstance<IDOMAudioFile>(factory, classid::CDOMAudioFile, &sound)->getStream()).size(), 4u);

    sound.addHeader = true;
    auto file = createInstance<IDOMAudioFile>(factory, classid::CDOMAudioFile, &sound);
    shared_ptr<IEDLObject> copy;
    // The file is read from a clone, so the test also shows that the format fields and addHeader
    // travel with the record.
    ASSERT_TRUE(file->clone(copy, factory));
    const CEDLString bytes = bytesOf(dynamicCast<IDOMAudioFile>(copy)->getStream());
    EXPECT_EQ(int64_t(bytes.size()), file->getLength());
    // The RIFF size is 36 + 4 = 40, or 28 in hex, with its low byte first. The explicit length of
    // 16 keeps the zeros in the expected string.
    EXPECT_EQ(bytes.substr(0, 16), CEDLString("RIFF\x28\0\0\0WAVEfmt ", 16));
    // The samples were signed already, as WAV wants them at 16 bits, so just the bytes of each
    // pair change places.
    EXPECT_EQ(bytes.substr(44), "\x34\x12\xcd\xab");

    IDOMAudioFile::Data parsed;
    ASSERT_TRUE(parseWavFile(factory, stream(bytes), parsed));
    EXPECT_EQ(parsed.encoding, IDOMAudioFile::eEncodingSigned);
    EXPECT_EQ(parsed.sampleRate, 8000);
    EXPECT_EQ(parsed.bitsPerSample, 16);
    // Parsing swaps the bytes back, so the round trip ends with the samples it began with.
    EXPECT_EQ(bytesOf(parsed.stream), "\x12\x34\xab\xcd");
    // Each shortened file must fail: below 44 bytes for want of a header, and from there on
    // because the RIFF size promises more than there is.
    for (size_t size = 1; size < bytes.size(); ++size)
        EXPECT_FALSE(parseWavFile(factory, stream(std::string_view(bytes).substr(0, size)), parsed)) << size;
}

TEST_F(Resources, wavSamplesGetTheSignOfTheirSize) {
    // The input is 12 34 each time. At 8 bits signed samples get their top bits flipped, which
    // gives 92 b4, and raw ones stay. One raw 16-bit sample becomes 92 34 and is then swapped.
    // Mu-law bytes pass through unchanged.
    const struct {
        IDOMAudioFile::eEncoding encoding;
        int32_t bits;
        const char* samples;
    } cases[] = {
        {IDOMAudioFile::eEncodingRaw, 8, "\x12\x34"},
        {IDOMAudioFile::eEncodingSigned, 8, "\x92\xb4"},
        {IDOMAudioFile::eEncodingRaw, 16, "\x34\x92"},
        {IDOMAudioFile::eEncodingMuLaw, 8, "\x12\x34"},
    };
    for (const auto& c : cases) {
        IDOMAudioFile::Data sound;
        sound.stream = stream("\x12\x34");
        // The record's length stays 0, because getStream takes the size from the samples that it
        // reads.
        sound.encoding = c.encoding;
        sound.bitsPerSample = c.bits;
        sound.addHeader = true;
        const auto file = createInstance<IDOMAudioFile>(factory, classid::CDOMAudioFile, &sound);
        EXPECT_EQ(bytesOf(file->getStream()).substr(44), c.samples) << c.encoding << " " << c.bits;
    }
}

TEST_F(Resources, wavFilesOfOddSizeArePadded) {
    IDOMAudioFile::Data sound;
    sound.stream = stream("abc");
    sound.length = 3;
    sound.encoding = IDOMAudioFile::eEncodingMuLaw;
    sound.bitsPerSample = 8;
    sound.addHeader = true;
    const auto file = createInstance<IDOMAudioFile>(factory, classid::CDOMAudioFile, &sound);
    // The size is 44 bytes of header, 3 samples and 1 byte of padding. The stream and getLength
    // compute it separately, so both are checked.
    EXPECT_EQ(bytesOf(file->getStream()).size(), 48u);
    EXPECT_EQ(file->getLength(), 48);
}

// It can be read once only.
class UniqueStream : public SequentialStream {
public:
    using SequentialStream::SequentialStream;
    // Refusing to clone is what sends getStream down its failure path.
    bool clone(shared_ptr<IEDLObject>&, IEDLClassFactory*) override { return false; }
};

TEST_F(Resources, jpegAndPNGImagesAnswerNullForAStreamThatCannotBeCloned) {
    const shared_ptr<IInputStream> stream = new CRCObjectSingle<UniqueStream>("data");
    const auto tiff = IDOMTIFFImage::create(factory, stream);
    // The TIFF image throws where the JPEG and PNG images below return null.
    EXPECT_EQ(errorOf([&] { tiff->getStream(); }), errGeneral);
    uint64_t hash = 0;
    for (const shared_ptr<IDOMImage>& image : {shared_ptr<IDOMImage>(IDOMJPEGImage::create(factory, stream)),
                                               shared_ptr<IDOMImage>(IDOMPNGImage::create(factory, stream))}) {
        EXPECT_FALSE(image->getStream());
        // Without a stream there is no content to hash, which is reported by the result and not by
        // an exception.
        EXPECT_FALSE(image->hash(hash));
        // Asking for the pixels does throw, unlike getStream on the same image.
        EXPECT_EQ(errorOf([&] { image->getImageFrame(factory); }), errGeneral);
    }
}

TEST_F(Resources, imagesTellWhatTheyMiss) {
    const shared_ptr<IInputStream> none;
    EXPECT_EQ(errorOf([&] { IDOMJPEGImage::create(factory, none); }), errUndefined);
    EXPECT_EQ(errorOf([&] { IDOMPNGImage::create(nullptr, stream("data")); }), errUndefined);
    shared_ptr<IImageFrameWriter> writer;
    const auto write = [&] {
        IDOMPNGImage::createWriterAndImage(factory, writer, nullptr, 1, 1, 8, 96, 96, false, none, nullptr);
    };
    // A missing stream is a bad argument here, while the create functions above answer
    // errUndefined.
    EXPECT_EQ(errorOf(write), errBadArguments);
    const auto photo = IDOMWMPImage::create(factory, stream("data"));
    EXPECT_EQ(errorOf([&] { photo->createImageEncoder(nullptr, nullptr, nullptr); }), errUnsupported);

    photo->setName("/photo.wdp");
    photo->setStream(stream("other"));
    // The new stream replaces the first one, and the name stays through the change.
    EXPECT_EQ(photo->getName() + " " + bytesOf(photo->getStream()), "/photo.wdp other");
}

TEST_F(Resources, aFilteredImageHasNoHashWithoutThatOfItsFilters) {
    const auto image = IDOMPNGImage::create(factory, stream("data"));
    // This ICC-based color space is created without a record, so it has no profile to hash.
    const auto blank = createInstance<IDOMColorSpace>(factory, classid::CDOMColorSpaceICCBased);
    const std::pair<shared_ptr<IDOMColorSpace>, bool> cases[] = {{IDOMColorSpaceDeviceGray::create(factory), true},
                                                                 {blank, false}};
    for (const auto& [space, isHashed] : cases) {
        const auto filter = IDOMImageColorSpaceSubstitutionFilter::create(factory, space);
        uint64_t hash = 0;
        // The image can be hashed in both cases, so the difference comes from the filter's color
        // space.
        EXPECT_EQ(IDOMFilteredImage::create(factory, image, filter)->hash(hash), isHashed);
    }
}

TEST_F(Resources, aPhotographWithInvertedInksIsAnotherImage) {
    uint64_t hashes[2] = {};
    // The bytes are the same both times. The flag also serves as the index, 0 for false and 1 for
    // true.
    for (const bool xps : {false, true})
        EXPECT_TRUE(IDOMJPEGImage::create(factory, stream("data"), xps)->hash(hashes[xps]));
    EXPECT_NE(hashes[0], hashes[1]);
}

TEST_F(Resources, aFilteredImageHasPropertiesOfItsOwn) {
    const auto filter = IDOMImageBleederFilter::create(factory, 1);
    for (const bool xps : {false, true}) {
        const auto source = IDOMJPEGImage::create(factory, stream("data"), xps);
        const auto filtered = IDOMFilteredImage::create(factory, source, filter);
        bool known = false;
        int32_t number = 0;
        // What is compared is the result of getBool, not the value that it puts into known.
        EXPECT_EQ(filtered->getImageProperties()->getBool(u"XpsJpeg", known), xps);
        filtered->getImageProperties()->setInt(u"Number", 7);
        EXPECT_TRUE(filtered->getImageProperties()->getInt(u"Number", number));
        // A value set on the filtered image must not reach its source, which other users may
        // share.
        EXPECT_FALSE(source->getImageProperties()->getInt(u"Number", number));
    }
}

} // namespace
