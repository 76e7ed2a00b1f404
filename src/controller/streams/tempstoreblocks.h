// The inside of the temporary store: its blocks, and the objects made of them.
#pragma once

#include "controller/streams/tempstore.h"
#include "platform/file.h"

#include <atomic>
#include <map>
#include <memory>
#include <mutex>
#include <vector>

namespace DIZ {

// This class keeps blocks in memory up to the budget, and moves those that were used least recently to the file. A
// block's lock is always taken before the lock of the list or of the disk. Whoever holds the list's lock may only try a
// block's lock.
class TempBlocks {
public:
    struct Block {
        std::mutex lock;                  // It guards everything but the links.
        std::unique_ptr<uint8_t[]> bytes; // It is null while the block is on the disk.
        int64_t slot = -1;
        bool used = false; // The block was used since it was last passed over for the disk.
        Block* newer = nullptr;
        Block* older = nullptr;
    };

    explicit TempBlocks(const IEDLTempStore::Data& data);
    bool openFile(const std::string& folder) { return m_file.open_temporary(folder); }
    uint32_t blockSize() const { return m_blockSize; }
    uint64_t limit() const { return m_memoryLimit + m_diskLimit; } // The limit counts blocks.

    // Returns the number of blocks that still fit into the file, when the disk has room for so many new ones.
    uint64_t countFreeSlots(uint64_t roomOnDisk);

    // Returns a block with undefined content, or null when memory and disk are used up. The store then stays as it is.
    Block* allocate();
    // The block takes no memory, unless the disk is used up.
    Block* allocateOnDisk();
    void release(Block* block);
    // Returns false when the disk is used up. The block then stays in memory.
    bool moveToDisk(Block& block);
    // Tells whether both are on the disk, the second right behind the first.
    static bool areNeighbours(Block& first, Block& second);
    // The range must lie within the block and neighbours that follow it.
    bool read(Block& block, uint32_t offset, void* buffer, uint32_t count);
    bool write(Block& block, uint32_t offset, const void* buffer, uint32_t count);

    std::atomic<uint64_t> m_refusedWrites{0}; // They found memory and disk used up.

private:
    class List {
    public:
        bool empty() const { return !m_newest; }
        Block& back() const { return *m_oldest; }
        void push_front(Block& block) {
            block.newer = nullptr;
            block.older = m_newest;
            (m_newest ? m_newest->newer : m_oldest) = &block;
            m_newest = &block;
        }
        void remove(Block& block) {
            (block.newer ? block.newer->older : m_newest) = block.older;
            (block.older ? block.older->newer : m_oldest) = block.newer;
        }

    private:
        Block* m_newest = nullptr;
        Block* m_oldest = nullptr;
    };

    bool reserveMemory(); // Reserves the memory for one block.
    Block* takeVictim();
    int64_t takeSlot();                      // Returns -1 when the disk budget is used up.
    int64_t writeToDisk(const Block& block); // Returns the slot, or -1.
    void releaseSlot(int64_t slot);

    const uint32_t m_blockSize;
    const uint64_t m_memoryLimit; // in blocks
    const uint64_t m_diskLimit;   // in blocks

    std::mutex m_listLock;
    List m_list; // It holds the blocks that are in memory.
    uint64_t m_inMemory = 0;

    platform::file m_file; // Slot k starts at k times the block size.
    std::mutex m_diskLock;
    int64_t m_slots = 0;                    // The file spans this many slots.
    std::map<int64_t, int64_t> m_freeSlots; // It maps the first slot of each free run to its last. Runs never touch.
};

class CTempStore : public IEDLTempStore {
public:
    static constexpr CClassID classID{"daaaab3b-5f43-3838-416c-578e5041f9b8"};

    const CClassID& getClassID() const override { return classID; }
    bool init(CClassParams* params) override;
    bool clone(shared_ptr<IEDLObject>& copy, IEDLClassFactory*) override {
        copy.reset();
        return false;
    }

    shared_ptr<IEDLTempStoreObject> createTempObject() override;
    shared_ptr<IEDLTempStoreObject> createTempObjectFromStream(const shared_ptr<IInputStream>& stream) override;
    shared_ptr<IRAInputStream> createReaderFromStream(const shared_ptr<IInputStream>& stream) override;
    void createReaderAndWriter(shared_ptr<IRAInputStream>& reader, shared_ptr<IRAOutputStream>& writer) override;
    shared_ptr<IRAInputOutputStream> createReaderWriter() override;

    uint64_t getDiskRoom() override;
    bool diskLimitExceeded() override { return countRefusedWrites() != m_forgivenWrites; }
    void clearDiskLimitExceeded() override { m_forgivenWrites = countRefusedWrites(); }
    uint64_t countRefusedWrites() override { return m_blocks ? m_blocks->m_refusedWrites.load() : 0; }
    void requireNoRefusalsSince(uint64_t known) override;

    TempBlocks& blocks() { return *m_blocks; }

private:
    std::unique_ptr<TempBlocks> m_blocks; // It is null until init has succeeded.
    CEDLString m_directory;
    std::atomic<uint64_t> m_forgivenWrites{0}; // The refused writes when the flag was cleared last.
};

// An object gives its blocks back when its last holder and its last stream are gone.
class CTempStoreObject : public IEDLTempStoreObject {
public:
    explicit CTempStoreObject(const shared_ptr<CTempStore>& store) : m_store(store), m_blocks(store->blocks()) {}
    ~CTempStoreObject() override;

    shared_ptr<IRAOutputStream> createWriter() override;
    shared_ptr<IRAInputStream> createReader(bool buffered) override;
    shared_ptr<IRAInputOutputStream> createReaderWriter() override;
    void moveToDisk() override; // What is written later goes there at once.

    int64_t size() const { return m_size.load(std::memory_order_acquire); }
    uint32_t blockSize() const { return m_blocks.blockSize(); }
    bool read(int64_t offset, void* buffer, uint32_t count);
    // A gap behind the end is filled with zeros; without a buffer, only that is done. The object grows by the whole
    // amount or not at all.
    bool write(int64_t offset, const void* buffer, uint32_t count);

private:
    template<class Move> bool forEachBlock(int64_t offset, int64_t count, Move move);

    shared_ptr<CTempStore> m_store;
    TempBlocks& m_blocks; // They belong to the store.
    std::mutex m_lock;    // It guards the list and changes of the size.
    std::vector<TempBlocks::Block*> m_list;
    bool m_growsOnDisk = false;
    std::atomic<int64_t> m_size{0};
};

} // namespace DIZ
