// The temporary store: what was written comes back, wherever it lies, and a full disk loses nothing.
#include "controller/streams/teststreams.h"
#include "controller/streams/tempstore.h"
#include "platform/file.h"
#include "platform/paths.h"

#include <thread>

using namespace DIZ;

namespace {

class TempStore : public StreamTest {
protected:
    // Both limits are given in blocks and become bytes here, so a test can count the blocks that
    // it fills. data(5, 1000) allows 320 bytes of memory and 64,000 bytes of disk, and a few
    // hundred bytes are enough to reach the file.
    IEDLTempStore::Data data(uint64_t memoryBlocks, uint64_t diskBlocks, uint32_t blockSize = 64) {
        IEDLTempStore::Data data;
        data.factory = factory;
        data.tempDirectory = platform::temp_folder();
        data.blockSize = blockSize;
        data.memoryLimit = memoryBlocks * blockSize;
        data.diskLimit = diskBlocks * blockSize;
        return data;
    }
};

// Each stream is paired with a string that gets the same changes, and the two must agree after
// every round. The texts can grow to about 4,300 bytes each while all four share 320 bytes of
// memory, so blocks keep moving to and from the file. The seeds are fixed, so a failure repeats.
TEST_F(TempStore, objectsBehaveLikeFiles) {
    auto store = IEDLTempStore::create(data(5, 1000));
    std::mt19937 random(3);
    std::vector<shared_ptr<IRAInputOutputStream>> streams(4);
    std::vector<CEDLString> texts(streams.size());
    for (int i = 0; i < 20000 && !HasFailure(); ++i) {
        size_t which = random() % streams.size();
        auto& stream = streams[which];
        auto& text = texts[which];
        if (!stream || random() % 500 == 0) {
            const auto object = store->createTempObject();
            // The streams with odd numbers write to the file at once, the others get there when
            // memory runs out, so both ways run side by side in one store.
            if (which % 2)
                object->moveToDisk();
            stream = object->createReaderWriter();
            text.clear();
        }
        // The position may lie up to 99 bytes behind the end. The added 100 also keeps the divisor
        // above zero while the text is empty.
        size_t position = random() % (std::min<size_t>(text.size() + 100, 4000)), count = random() % 300;
        ASSERT_TRUE(stream->seek(int64_t(position)));
        // Seeking behind the end must grow the object at once. With 10 bytes and position 50, 40
        // zeros are added, and the length must be 50 even if this round only reads.
        text.resize(std::max(text.size(), position));
        if (random() % 2) {
            CEDLString piece = randomBytes(count, unsigned(i));
            ASSERT_EQ(stream->write(piece.data(), int32_t(count)), int32_t(count));
            // A write may overlap the end: with 100 bytes, position 90 and count 30, ten bytes are
            // replaced and the text grows to 120.
            text.replace(position, std::min(count, text.size() - position), piece);
        } else {
            CEDLString piece(count, '\0');
            piece.resize(size_t(stream->read(piece.data(), int32_t(count))));
            ASSERT_TRUE(piece == text.substr(position, count));
        }
        ASSERT_EQ(stream->getLength(), int64_t(text.size()));
    }
}

// The store holds ten blocks in all, and the 438 bytes of `kept` take seven of them. Every refusal
// below must leave these bytes as they are and the three free blocks free.
TEST_F(TempStore, aFullDiskLosesNothing) {
    auto store = IEDLTempStore::create(data(4, 6));
    CEDLString kept = randomBytes(7 * 64 - 10);
    auto object = store->createTempObjectFromStream(memory(kept));
    auto reader = object->createReader(true);
    EXPECT_FALSE(store->diskLimitExceeded());

    // Four blocks are needed and three are left, so the copy fails at its last block. The blocks
    // that it took before must come back.
    EXPECT_EQ(errorOf([&] { store->createTempObjectFromStream(memory(randomBytes(64 * 4))); }), errWrite);
    EXPECT_TRUE(store->diskLimitExceeded());
    EXPECT_EQ(errorOf([&] { store->requireNoRefusalsSince(0); }), errGeneral);
    store->requireNoRefusalsSince(store->countRefusedWrites());
    // The flag is cleared so that the check after the next write sees that write's refusal and not
    // this one.
    store->clearDiskLimitExceeded();
    auto writer = object->createWriter();
    // The write starts ten bytes before the end and would reach byte 1428, which takes 23 blocks.
    // It must fail as a whole: the length stays the same, and the ten bytes that it overlaps keep
    // their old content.
    writer->seek(7 * 64 - 20);
    EXPECT_EQ(writer->write(CEDLString(1000, 'x').data(), 1000), -1);
    EXPECT_EQ(writer->getLength(), int64_t(kept.size()));
    EXPECT_TRUE(store->diskLimitExceeded());
    EXPECT_EQ(errorOf([&] { writer->seekOrThrow(INT64_MAX); }), errIO);
    EXPECT_TRUE(readOn(*reader) == kept);

    // What goes makes room.
    reader.reset();
    writer.reset();
    object.reset();
    // Each round needs all ten blocks. It succeeds only if the object above and the reader of the
    // round before have given theirs back.
    for (int i = 0; i < 5; ++i)
        EXPECT_EQ(store->createReaderFromStream(memory(randomBytes(10 * 64)))->getLength(), 10 * 64);
}

// Six of the eight blocks fit into the file and two stay in memory. That leaves eight blocks of
// memory, which `other` fills exactly, so even a single byte is refused afterwards.
TEST_F(TempStore, whatIsMovedToTheDiskTakesItsRoomThere) {
    auto store = IEDLTempStore::create(data(10, 6));
    const CEDLString kept = randomBytes(8 * 64);
    auto object = store->createTempObjectFromStream(memory(kept));
    object->moveToDisk();
    EXPECT_FALSE(store->diskLimitExceeded()) << "what doesn't fit just stays in memory";
    // The disk is full, and two blocks of the memory are taken.
    auto other = store->createTempObjectFromStream(memory(randomBytes(8 * 64)));
    EXPECT_EQ(errorOf([&] { store->createTempObjectFromStream(memory("x")); }), errWrite);
    EXPECT_TRUE(readOn(*object->createReader(true)) == kept);
}

TEST_F(TempStore, whatIsWrittenAfterTheMoveNeedsNoMemory) {
    auto store = IEDLTempStore::create(data(10, 20));
    auto object = store->createTempObject();
    object->moveToDisk();
    const CEDLString first = randomBytes(5 * 64), second = randomBytes(17 * 64, 2);
    ASSERT_TRUE(object->createWriter()->completeWrite(first.data(), int32_t(first.size())));
    // The five blocks went straight to the file, which leaves 15 of its 20. This needs a disk with
    // at least that much free space, since the smaller of budget and space counts.
    EXPECT_EQ(store->getDiskRoom(), 15 * 64u);
    auto writer = object->createWriter();
    // Of these 17 blocks, 15 fill the file and the last two go to memory.
    writer->seek(5 * 64);
    EXPECT_TRUE(writer->completeWrite(second.data(), int32_t(second.size()))) << "memory takes what the disk can't";
    EXPECT_EQ(store->getDiskRoom(), 0u);
    EXPECT_TRUE(readOn(*object->createReader(true)) == first + second);
}

TEST_F(TempStore, theFileHasNoNameAndShrinks) {
    // The unique file only supplies a free name. It has to go before a directory can take its
    // place.
    CEDLString folder = platform::make_unique_file(platform::temp_folder(), "vexa", ".dir");
    platform::remove_file(folder);
    ASSERT_TRUE(platform::make_directory(folder));
    // The 100,000 bytes need 25 blocks and memory holds one, so the file is surely in use when the
    // folder is listed.
    auto limits = data(1, 1000, 4096);
    limits.tempDirectory = folder;
    auto store = IEDLTempStore::create(limits);
    auto object = store->createTempObjectFromStream(memory(randomBytes(100000)));
    std::vector<std::string> names;
    EXPECT_TRUE(platform::list_directory(folder, names));
    EXPECT_TRUE(names.empty()) << "it would stay behind when the process is killed";
    store.reset(); // the object keeps it
    EXPECT_EQ(object->createReader(false)->getLength(), 100000);
    platform::remove_directory(folder);
    EXPECT_FALSE(IEDLTempStore::create(limits)) << "the folder is gone";
}

// Each text takes 79 blocks and memory has 20 for all threads, so they push each other's blocks to
// the file. Every text has its own seed, so a block that ends up in the wrong text shows. The
// steps run from 10 to 1170 bytes, below and above the block size.
TEST_F(TempStore, threadsShareIt) {
    auto store = IEDLTempStore::create(data(20, 100000));
    std::vector<std::thread> threads;
    std::atomic<int> right = 0;
    for (unsigned i = 0; i < 4; ++i)
        threads.emplace_back([&, i] {
            for (unsigned k = 0; k < 30; ++k) {
                CEDLString text = randomBytes(5000, i * 100 + k);
                right += readOn(*store->createReaderFromStream(memory(text)), int32_t(10 + k * 40)) == text;
            }
        });
    for (auto& thread : threads)
        thread.join();
    EXPECT_EQ(right, 120);
}

TEST_F(TempStore, senselessLimitsAreRefused) {
    // Limits of zero are valid; such a store just has no room.
    EXPECT_TRUE(IEDLTempStore::create(data(0, 0)));
    auto bad = data(1, 1);
    bad.blockSize = 0;
    EXPECT_FALSE(IEDLTempStore::create(bad));
    // The two limits add up to 2,147,483,648 blocks, one more than INT32_MAX.
    bad = data(1, INT32_MAX);
    EXPECT_FALSE(IEDLTempStore::create(bad));
    bad = data(1, 1);
    bad.factory = nullptr;
    EXPECT_FALSE(IEDLTempStore::create(bad));
}

} // namespace
