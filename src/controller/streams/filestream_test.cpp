// File streams, and the session with the temporary store that it makes.
#include "controller/streams/filestream.h"
#include "controller/messages/litemessage.h"
#include "controller/messages/messagehandler.h"
#include "controller/streams/opensourcefiles.h"
#include "controller/session.h"
#include "controller/streams/tempstoreblocks.h"
#include "controller/streams/teststreams.h"
#include "controller/text/textencoding.h"
#include "platform/file.h"
#include "platform/paths.h"

#include <gtest/gtest.h>

#include <cstring>
#include <random>
#include <unistd.h>

using namespace DIZ;

namespace {

// Returns the message of the CEDLError that the action throws, or an empty text if it throws
// nothing. An exception of another type passes through and fails the test.
CEDLString errorTextOf(const std::function<void()>& action) {
    try {
        action();
    } catch (const CEDLError& error) {
        return error.what();
    }
    return "";
}

// Each test gets a file of its own that holds exactly the bytes of text. The constructor writes it
// with the output stream that is itself under test, so a fault there fails every test of this
// fixture.
class Files : public testing::Test {
protected:
    Files() : path(platform::make_unique_file(platform::temp_folder(), "vexatest")) {
        // The numbers from 0 to 29999 without gaps make 10 + 180 + 2700 + 36000 + 100000 = 138890
        // bytes. That is far more than the largest read below.
        for (int i = 0; i < 30000; ++i)
            text += std::to_string(i);
        auto out = IOutputStream::createToFile(factory, path, false);
        out->open();
        out->completeWriteStringOrThrow(text);
        out->close();
    }
    ~Files() override { platform::remove_file(path); }

    // Members are initialised in the order of their declaration, so metaFactory must stay above
    // factory, whose initialiser calls it.
    std::unique_ptr<IEDLMetaFactory> metaFactory = createMetaFactory();
    IEDLClassFactory* factory = metaFactory->getClassFactory(1, 0, 0, false);
    CEDLString path, text;
};

} // namespace

TEST_F(Files, readFromAnyPositionInAnySteps) {
    auto stream = IInputStream::createFromFile(factory, dizUtf8ToWideString(path));
    char buffer[9000];
    // Reading before open gives -1 rather than an error.
    EXPECT_EQ(stream->read(buffer, 1), -1);
    stream->open();
    EXPECT_NE(errorTextOf([&] { stream->open(); }).find("Stream is already open"), CEDLString::npos);
    EXPECT_EQ(stream->getLength(), int64_t(text.size()));

    // The fixed seed repeats the same steps in every run, so a failure can be reproduced.
    std::mt19937 random(3);
    int64_t position = 0, size = int64_t(text.size());
    for (int step = 0; step < 20000; ++step) {
        // A quarter of the steps jump. Two thirds of those go back 100 bytes, but not before the
        // start; the others go anywhere up to 4999 bytes past the end.
        if (random() % 4 == 0)
            position = random() % 3 ? std::max<int64_t>(position - 100, 0) : int64_t(random()) % (size + 5000);
        ASSERT_TRUE(stream->seek(position));
        if (random() % 3 == 0) {
            ASSERT_EQ(stream->getByte(), position < size ? uint8_t(text[size_t(position)]) : 0xff);
            // The position grows by one before the end and stays put from there on. With a size of
            // 10, 5 becomes 6, 10 stays 10 and 12 stays 12.
            position = std::min(position + 1, std::max(position, size));
        } else {
            int32_t count = random() % 3 ? int32_t(random() % 40) : int32_t(random() % sizeof buffer);
            int32_t got = stream->read(buffer, count);
            // Three bytes before the end a request for 40 gives 3; 100 bytes past the end the
            // difference is -100 and the clamp makes it 0.
            ASSERT_EQ(got, std::clamp<int64_t>(size - position, 0, count));
            // Past the end, std::min keeps the pointer inside text; got is 0 then, so nothing is
            // compared.
            ASSERT_EQ(std::memcmp(buffer, text.data() + std::min(position, size), size_t(got)), 0);
            position += got;
        }
        ASSERT_EQ(stream->tell(), position);
        ASSERT_EQ(stream->isAtEnd(), position >= size);
    }
    // Added to a position above 0, this distance would overflow int64_t, so the stream has to
    // refuse it.
    EXPECT_EQ(stream->skip(INT64_MAX), -1);
    EXPECT_FALSE(stream->seek(-1));

    // The clone of an open stream starts closed, and yet its hash must equal that of the original,
    // which the loop has left at some random position.
    auto clone = cloneRAInputStream(stream, factory);
    EXPECT_FALSE(clone->isOpen());
    EXPECT_EQ(clone->hashOrThrow(), stream->hashOrThrow());
    CEDLString name;
    EXPECT_TRUE(clone->getFullFileName(name));
    EXPECT_EQ(name, path);
}

TEST_F(Files, tellOfTheirReads) {
    // The callback is a plain function pointer, so its lambda can't capture anything; it reaches
    // the log only because that is static.
    static CEDLString log;
    CFileStreamWithCallbackParams params;
    params.path = path;
    params.callback = [](void*, int64_t position, int32_t bytes) {
        log += std::to_string(position) + "+" + std::to_string(bytes) + " ";
    };
    auto stream = makeStream<IRAInputStream>(factory, params);
    stream->open();
    stream->seek(int64_t(text.size()) - 2);
    char buffer[8];
    stream->read(buffer, 1);
    stream->getByte();
    // Here the end gives 0, whereas the stream of createFromFile gives 0xff. The attempt is
    // reported too, with 0 bytes: the log reads 138888+1, 138889+1, 138890+0.
    EXPECT_EQ(stream->getByte(), 0);
    CEDLString end = std::to_string(text.size()), before = std::to_string(text.size() - 1);
    EXPECT_EQ(log, std::to_string(text.size() - 2) + "+1 " + before + "+1 " + end + "+0 ");
}

TEST_F(Files, areWrittenWithSeeksAndAppended) {
    auto out = IOutputStream::createToFile(factory, path, false);
    EXPECT_EQ(out->write("x", 1), -1);
    // Opening without append drops what the fixture wrote, which is why twin starts empty.
    out->open();
    CEDLString twin;
    std::mt19937 random(5);
    for (int step = 0; step < 2000; ++step) {
        // One piece in a hundred may have up to 99999 bytes, the others have fewer than 300. The
        // letter changes with each step, so misplaced pieces show.
        CEDLString piece(random() % 100 ? random() % 300 : random() % 100000, char('a' + step % 26));
        if (random() % 5 == 0) {
            size_t position = random() % (twin.size() + 1);
            ASSERT_TRUE(out->seek(int64_t(position)));
            ASSERT_EQ(out->write(piece.data(), int32_t(piece.size())), int32_t(piece.size()));
            // A piece that runs over the end lengthens the string just as it does the file: 5
            // bytes at position 8 of 10 make 13.
            twin.replace(position, piece.size(), piece);
            // Going back to the end keeps the next plain write an append, and the check of tell
            // below relies on it.
            ASSERT_TRUE(out->seek(int64_t(twin.size())));
        } else {
            ASSERT_EQ(out->write(piece.data(), int32_t(piece.size())), int32_t(piece.size()));
            twin += piece;
        }
        ASSERT_EQ(out->getLength(), int64_t(twin.size()));
        ASSERT_EQ(out->tell(), int64_t(twin.size()));
    }
    out->close();
    // Two streams may add to one file, such as a log.
    shared_ptr<IRAOutputStream> more[] = {IOutputStream::createToFile(factory, path, true),
                                          IOutputStream::createToFile(factory, path, true)};
    for (const auto& stream : more)
        stream->open();
    for (const char* text : {"one ", "two "})
        for (const auto& stream : more) {
            // The seek succeeds, but appended data still go to the end of the file, or the second
            // stream would overwrite the first one's words.
            EXPECT_TRUE(stream->seek(0));
            stream->writeString(text);
            // Without this flush the words could reach the file in another order than the one
            // expected below.
            EXPECT_TRUE(stream->flush());
        }
    // Four words of 4 bytes make 16. This stream wrote only 8 of them, so tell must count what the
    // other one added.
    EXPECT_EQ(more[1]->tell(), int64_t(twin.size() + 16));
    // This isn't flushed, so it reaches the file only if releasing the last reference writes out
    // what is pending.
    more[0]->writeString("!");
    more[0].reset(); // closes it
    ASSERT_TRUE(IInputStream::readAllToString(IInputStream::createFromFile(factory, path), text));
    EXPECT_EQ(text, twin + "one one two two !");
}

TEST_F(Files, mayBePipes) {
    int ends[2];
    ASSERT_EQ(pipe(ends), 0);
    auto out = IOutputStream::createToFile(factory, "/dev/fd/" + std::to_string(ends[1]), false);
    out->open();
    out->writeString("through ");
    EXPECT_TRUE(out->flush());
    // A pipe can't seek. The refusal must leave the stream usable, since the next write still has
    // to arrive.
    EXPECT_FALSE(out->seek(0));
    out->writeString("the pipe");
    out->close();
    char buffer[99];
    // Both pieces wait in the pipe by now, so a single read fetches all 16 bytes.
    EXPECT_EQ(CEDLString(buffer, size_t(read(ends[0], buffer, sizeof buffer))), "through the pipe");
    close(ends[0]);
    close(ends[1]);
}

TEST_F(Files, reportWhatFails) {
    EXPECT_NE(errorTextOf([&] { IInputStream::createFromFile(factory, path + ".no")->open(); }).find(path + ".no"),
              CEDLString::npos);
    // Names of files may be in another encoding.
    EXPECT_NE(
        errorTextOf([&] { IInputStream::createFromFile(factory, "/no/such\xe4")->open(); }).find("/no/such\ufffd\""),
        CEDLString::npos);
    auto out = IOutputStream::createToFile(factory, "/no/such/folder", false);
    EXPECT_NE(errorTextOf([&] { out->open(); }).find("/no/such/folder"), CEDLString::npos);

    auto input = IInputStream::createFromFile(factory, path);
    DrunVexa::registerOpenSourceFile(input);
    const CEDLString link = path + ".link";
    // The link is another name for the same file. Opening it for writing must be refused as well,
    // so comparing the names as given isn't enough.
    ASSERT_EQ(symlink(path.c_str(), link.c_str()), 0);
    for (const CEDLString& name : {path, link}) {
        out = IOutputStream::createToFile(factory, name, false);
        EXPECT_NE(errorTextOf([&] { out->open(); }).find("131"), CEDLString::npos) << name;
    }
    platform::remove_file(link);
    DrunVexa::unregisterOpenSourceFile(input);
    EXPECT_NE(errorTextOf([&] { DrunVexa::unregisterOpenSourceFile(input); }).find("never registered"),
              CEDLString::npos);
    EXPECT_FALSE(DrunVexa::isOpenSourceFile(path));

    // A full disk shows at the latest when the stream is closed.
    out = IOutputStream::createToFile(factory, "/dev/full", false);
    out->open();
    // The write still reports success, as the bytes are only buffered; the error comes with close.
    EXPECT_EQ(out->write("lost", 4), 4);
    EXPECT_NE(errorTextOf([&] { out->close(); }), "");
    EXPECT_NE(errorTextOf([&] { IInputStream::copyTo(input, out); }), "");
}

TEST_F(Files, tellOfFailedReadsThroughOtherStreams) {
    // On Linux this file opens normally, but reading at position 0 fails because no memory is
    // mapped there.
    const shared_ptr<IRAInputStream> file = IInputStream::createFromFile(factory, "/proc/self/mem");
    const shared_ptr<IRAInputStream> shared = IInputStream::createShared(factory, file);
    const shared_ptr<IInputStream> part = IInputStream::createSubfile(factory, shared, 0, 1);
    const auto requireReadable = [&] { throwIfReadFailed(getReadState(part)); };
    // This passes for a null state too, so only the last check proves that the state is found
    // through both outer streams.
    EXPECT_EQ(errorTextOf(requireReadable), "");
    file->open();
    char byte;
    // The read goes to the innermost stream directly, and part learns of it through the shared
    // state.
    EXPECT_EQ(file->read(&byte, 1), -1);
    EXPECT_NE(errorTextOf(requireReadable), "");
}

TEST_F(Files, areReadToTheirEndWhenTheirNameIsRemovedOrGivenAway) {
    const auto first = IInputStream::createFromFile(factory, path);
    first->open();
    for (const bool isReplaced : {false, true}) {
        platform::remove_file(path);
        // The second round puts an empty file under the same name.
        if (isReplaced)
            IOutputStream::createToFile(factory, path, false)->open();
        // While first is open, the clone must get the file that first holds, not whatever the name
        // leads to now: it has 138890 bytes rather than 0.
        const auto later = cloneRAInputStream(first, factory);
        ASSERT_EQ(errorTextOf([&] { later->open(); }), "") << isReplaced;
        EXPECT_EQ(later->getLength(), int64_t(text.size())) << isReplaced;
        EXPECT_EQ(later->getByte(), text[0]) << isReplaced;
        EXPECT_FALSE(getReadState(first)->hasChanged()) << isReplaced;
    }
    first->close();
    EXPECT_FALSE(getReadState(first)->hasChanged());
    first->open(); // Now it is the other file.
    // The state still compares with the first opening, and the size is now 0 instead of 138890.
    EXPECT_TRUE(getReadState(first)->hasChanged());
}

TEST_F(Files, tellWhetherTheyHaveChangedSinceTheyWereOpened) {
    const shared_ptr<IInputStream> part =
        IInputStream::createSubfile(factory, IInputStream::createFromFile(factory, path), 0, 1);
    part->open();
    part->close();
    EXPECT_FALSE(getReadState(part)->hasChanged());
    // Appending changes the size, so the result doesn't hang on how finely the file system records
    // times.
    const auto more = IOutputStream::createToFile(factory, path, true);
    more->open();
    more->completeWriteStringOrThrow("more");
    more->close();
    EXPECT_TRUE(getReadState(part)->hasChanged());
    // Opening again must not take the grown file as the new standard of comparison.
    part->open();
    part->close();
    EXPECT_TRUE(getReadState(part)->hasChanged());
}

// A host's own stream may give a relative name, which means another file after a change of the working directory.
class CNamedStream : public SequentialStream {
public:
    CNamedStream() : SequentialStream("") {}
    bool getFileName(CEDLString& name) override {
        name = "document.pdf";
        return true;
    }
};

TEST_F(Files, areReleasedUnderTheNameTheyWereOpenedWith) {
    const shared_ptr<IInputStream> stream = new CRCObjectSingle<CNamedStream>;
    DrunVexa::registerOpenSourceFile(stream);
    const CEDLString before = platform::absolute_path(".");
    // From here the relative name means a file in the root folder, so releasing works only if the
    // registration kept what the name meant before.
    ASSERT_EQ(chdir("/"), 0);
    EXPECT_EQ(errorTextOf([&] { DrunVexa::unregisterOpenSourceFile(stream); }), "");
    // The working directory belongs to the whole process, so later tests need it restored.
    ASSERT_EQ(chdir(before.c_str()), 0);
}

TEST_F(Files, sessionMakesItsTemporaryStore) {
    auto session = createInstance<CSession>(factory, CSession::classID);
    ASSERT_TRUE(session);
    EXPECT_EQ(session->getClassID(), CSession::classID);
    EXPECT_NE(errorTextOf([&] { session->getTempStore(); }).find("temporary directory is not set"), CEDLString::npos);
    EXPECT_FALSE(session->setTempDirectory(""));
    // The folder is accepted unchecked; that it doesn't exist shows only when the store is made.
    EXPECT_TRUE(session->setTempDirectory("/no/such/folder"));
    EXPECT_NE(errorTextOf([&] { session->getTempStore(); }).find("factory is not present"), CEDLString::npos);
    session->setFactory(factory);
    EXPECT_NE(errorTextOf([&] { session->getTempStore(); }).find("Failed to initialize"), CEDLString::npos);
    session->setTempDirectory(platform::temp_folder());
    CEDLString second;
    EXPECT_TRUE(session->setSecondDirectory("/other") && session->getSecondDirectory(second));
    EXPECT_EQ(second, "/other");

    auto store = session->getTempStore();
    EXPECT_EQ(session->getTempStore(), store);
    shared_ptr<IEDLObject> copy = store;
    // The copy starts out non-null, so this also checks that a refused clone clears it.
    EXPECT_FALSE(store->clone(copy, factory) || copy) << "its files can't be copied";
    EXPECT_EQ(store->getClassID(), CTempStore::classID);
    // New parameters make the session replace its store, while setting the same ones again keeps
    // it.
    session->setTempStoreParameters(1'000'000, 0, 0);
    auto smaller = session->getTempStore();
    EXPECT_NE(smaller, store);
    session->setTempStoreParameters(1'000'000, 0, 0);
    EXPECT_EQ(session->getTempStore(), smaller);
    // A store that is handed in is returned as it is, although it was made before the parameters
    // changed.
    session->setTempStore(store);
    EXPECT_EQ(session->getTempStore(), store);

    EXPECT_EQ(session->getLiteMessageHandler(), session->getLiteMessageHandler());
    CClassParams none;
    EXPECT_TRUE(session->getLiteMessageHandler()->createMessage(1003, &none));
    EXPECT_EQ(session->getMessageHandler()->getMessageTypes().size(), 6u);
}
