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

// Locks are taken in this order: a block's, the list's or the disk's. The list's owner only tries a block's.
class TempBlocks {
public:
    struct Block {
        std::mutex lock;                  // guards all but the links
        std::unique_ptr<uint8_t[]> bytes; // null: the block is on the disk
        int64_t slot = -1;
        bool used = false; // since it was last passed over for the disk
        Block* newer = nullptr;
        Block* older = nullptr;
    };

    explicit TempBlocks(const IEDLTempStore::Data& data);
    bool openFile(const std::string& folder) { return m_file.open_temporary(folder); }
    uint32_t blockSize() const { return m_blockSize; }
    uint64_t limit() const { return m_memoryLimit + m_diskLimit; } // blocks

    // Null when memory and disk are used up; what is in the store stays as it is. The content is undefined.
    Block* allocate();
    void release(Block* block);
    // False when the disk is used up; the block then stays in memory.
    bool moveToDisk(Block& block);
    // Within the block.
    bool read(Block& block, uint32_t offset, void* buffer, uint32_t count);
    bool write(Block& block, uint32_t offset, const void* buffer, uint32_t count);

    std::atomic<bool> m_diskLimitExceeded{false};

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

    bool reserveMemory(); // for one block
    Block* takeVictim();
    int64_t writeToDisk(const Block& block); // the slot, or -1
    void releaseSlot(int64_t slot);

    const uint32_t m_blockSize;
    const uint64_t m_memoryLimit; // blocks
    const uint64_t m_diskLimit;   // blocks

    std::mutex m_listLock;
    List m_list; // the blocks in memory
    uint64_t m_inMemory = 0;

    platform::file m_file; // slot k is the k-th piece of the block size
    std::mutex m_diskLock;
    int64_t m_slots = 0;                    // that the file spans
    std::map<int64_t, int64_t> m_freeSlots; // first to last, never touching each other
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

    bool diskLimitExceeded() override { return m_blocks && m_blocks->m_diskLimitExceeded; }
    void clearDiskLimitExceeded() override {
        if (m_blocks)
            m_blocks->m_diskLimitExceeded = false;
    }

    TempBlocks& blocks() { return *m_blocks; }

private:
    std::unique_ptr<TempBlocks> m_blocks; // null until init succeeded
};

// Gives its blocks back when the last holder and the last stream are gone.
class CTempStoreObject : public IEDLTempStoreObject {
public:
    explicit CTempStoreObject(const shared_ptr<CTempStore>& store) : m_store(store), m_blocks(store->blocks()) {}
    ~CTempStoreObject() override;

    shared_ptr<IRAOutputStream> createWriter() override;
    shared_ptr<IRAInputStream> createReader(bool buffered) override;
    shared_ptr<IRAInputOutputStream> createReaderWriter() override;
    void moveToDisk() override;

    int64_t size() const { return m_size.load(std::memory_order_acquire); }
    uint32_t blockSize() const { return m_blocks.blockSize(); }
    bool read(int64_t offset, void* buffer, uint32_t count);
    // Fills a gap behind the end with zeros; without a buffer it does only that. Grows wholly or not at all.
    bool write(int64_t offset, const void* buffer, uint32_t count);

private:
    template<class Move> bool forEachBlock(int64_t offset, int64_t count, Move move);

    shared_ptr<CTempStore> m_store;
    TempBlocks& m_blocks; // the store's
    std::mutex m_lock;    // guards the list and changes of the size
    std::vector<TempBlocks::Block*> m_list;
    std::atomic<int64_t> m_size{0};
};

} // namespace DIZ
