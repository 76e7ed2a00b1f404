// The store's blocks stay in memory while the budget lasts. Then those that are used least go to the file, for good.
// The file is nameless from the start, so nothing stays behind however the process ends.
#include "controller/streams/tempstore.h"

#include "controller/edlerror.h"
#include "controller/hostservices.h"
#include "controller/streams/tempstoreblocks.h"

#include <cstring>
#include <thread>

namespace DIZ {

// Callers only learn that a call has failed.
static bool refuse(const char* function, const char* reason) {
    dizDebugMessage(function, reason);
    return false;
}

TempBlocks::TempBlocks(const IEDLTempStore::Data& data)
    : m_blockSize(data.blockSize), m_memoryLimit(std::max<uint64_t>(data.memoryLimit / data.blockSize, 1)),
      m_diskLimit(data.diskLimit / data.blockSize) {}

TempBlocks::Block* TempBlocks::allocate() {
    auto block = std::make_unique<Block>();
    // Others may give memory back, or take the last block that could go, at any time.
    Block* victim = nullptr;
    while (!reserveMemory()) {
        victim = takeVictim();
        if (victim)
            break;
        std::this_thread::yield();
    }
    if (!victim) {
        block->bytes.reset(new (std::nothrow) uint8_t[m_blockSize]);
        if (!block->bytes) {
            std::lock_guard list(m_listLock);
            --m_inMemory;
            throwError(errOutOfMemory);
        }
    } else {
        // The new block takes over the memory of one that goes to the disk.
        int64_t slot = writeToDisk(*victim);
        if (slot < 0) {
            ++m_refusedWrites;
            std::lock_guard list(m_listLock);
            m_list.push_front(*victim);
        } else {
            block->bytes = std::move(victim->bytes);
            victim->slot = slot;
        }
        victim->lock.unlock();
        if (slot < 0)
            return nullptr;
    }
    std::lock_guard list(m_listLock);
    m_list.push_front(*block);
    return block.release();
}

TempBlocks::Block* TempBlocks::allocateOnDisk() {
    const int64_t slot = takeSlot();
    if (slot < 0)
        return allocate();
    auto* block = new Block;
    block->slot = slot;
    return block;
}

bool TempBlocks::reserveMemory() {
    std::lock_guard list(m_listLock);
    if (m_inMemory >= m_memoryLimit)
        return false;
    ++m_inMemory;
    return true;
}

void TempBlocks::release(Block* block) {
    block->lock.lock(); // This waits for a block that is going to the disk.
    if (block->bytes) {
        std::lock_guard list(m_listLock);
        m_list.remove(*block);
        --m_inMemory;
    } else {
        releaseSlot(block->slot);
    }
    block->lock.unlock();
    delete block;
}

bool TempBlocks::moveToDisk(Block& block) {
    std::lock_guard lock(block.lock);
    if (!block.bytes)
        return true;
    block.slot = writeToDisk(block);
    if (block.slot < 0)
        return false;
    block.bytes.reset();
    std::lock_guard list(m_listLock);
    m_list.remove(block);
    --m_inMemory;
    return true;
}

bool TempBlocks::areNeighbours(Block& first, Block& second) {
    const auto getSlot = [](Block& block) {
        std::lock_guard lock(block.lock);
        return block.bytes ? -1 : block.slot;
    };
    const int64_t slot = getSlot(first);
    return slot >= 0 && getSlot(second) == slot + 1;
}

bool TempBlocks::read(Block& block, uint32_t offset, void* buffer, uint32_t count) {
    std::lock_guard lock(block.lock);
    if (!block.bytes)
        return m_file.read_at(block.slot * m_blockSize + offset, buffer, count) == int64_t(count) ||
               refuse("DIZ::CTempStore::blockRead", "Disk read for block failed!");
    std::memcpy(buffer, block.bytes.get() + offset, count);
    block.used = true;
    return true;
}

bool TempBlocks::write(Block& block, uint32_t offset, const void* buffer, uint32_t count) {
    std::lock_guard lock(block.lock);
    if (!block.bytes) {
        if (m_file.write_at(block.slot * m_blockSize + offset, buffer, count))
            return true;
        ++m_refusedWrites;
        return refuse("DIZ::CTempStore::blockWrite", "Disk write for block failed!");
    }
    std::memcpy(block.bytes.get() + offset, buffer, count);
    block.used = true;
    return true;
}

// Returns a block that wasn't used since it was last passed over. It is locked, and taken out of the list. Blocks that
// somebody is working with are passed over, too; when that is all of them, the result is null.
TempBlocks::Block* TempBlocks::takeVictim() {
    std::lock_guard list(m_listLock);
    for (uint64_t i = 0; i < 2 * m_inMemory && !m_list.empty(); ++i) {
        Block& last = m_list.back();
        m_list.remove(last);
        if (last.lock.try_lock()) {
            if (!std::exchange(last.used, false))
                return &last;
            last.lock.unlock();
        }
        m_list.push_front(last);
    }
    return nullptr;
}

int64_t TempBlocks::takeSlot() {
    std::lock_guard disk(m_diskLock);
    if (!m_freeSlots.empty()) {
        auto [first, last] = *m_freeSlots.begin();
        m_freeSlots.erase(m_freeSlots.begin());
        if (first < last)
            m_freeSlots.emplace(first + 1, last);
        return first;
    }
    if (m_slots < int64_t(m_diskLimit))
        return m_slots++;
    dizDebugMessage("DIZ::CTempStore::takeSlot", "Exceeded disk block allocation limit!");
    return -1;
}

int64_t TempBlocks::writeToDisk(const Block& block) {
    const int64_t slot = takeSlot();
    if (slot < 0 || m_file.write_at(slot * m_blockSize, block.bytes.get(), m_blockSize))
        return slot;
    dizDebugMessage("DIZ::CTempStore::writeBlockToDisk", "Failed to write block to disk!");
    releaseSlot(slot);
    return -1;
}

// The file always ends with a slot in use.
void TempBlocks::releaseSlot(int64_t slot) {
    std::lock_guard disk(m_diskLock);
    int64_t first = slot, last = slot;
    auto next = m_freeSlots.upper_bound(slot);
    if (next != m_freeSlots.end() && next->first == slot + 1) {
        last = next->second;
        next = m_freeSlots.erase(next);
    }
    if (next != m_freeSlots.begin() && std::prev(next)->second == slot - 1) {
        first = std::prev(next)->first;
        m_freeSlots.erase(std::prev(next));
    }
    if (last + 1 == m_slots) {
        m_slots = first;
        m_file.truncate(m_slots * m_blockSize);
    } else {
        m_freeSlots.emplace(first, last);
    }
}

uint64_t TempBlocks::countFreeSlots(uint64_t roomOnDisk) {
    std::lock_guard disk(m_diskLock);
    uint64_t count = std::min(m_diskLimit - uint64_t(m_slots), roomOnDisk);
    for (const auto& [first, last] : m_freeSlots)
        count += uint64_t(last - first + 1);
    return count;
}

bool CTempStore::init(CClassParams* params) {
    const char* function = "DIZ::CTempStore::init";
    const auto* data = dynamic_cast<const Data*>(params);
    if (!data)
        return refuse(function, "Bad initialiser type!");
    if (m_blocks)
        return refuse(function, "Already initialised!");
    if (!data->factory)
        return refuse(function, "No factory!");
    if (!data->blockSize)
        return refuse(function, "Zero size blocks for temp store!");
    if (data->memoryLimit > INT64_MAX || data->diskLimit > INT64_MAX ||
        (data->memoryLimit + data->diskLimit) / data->blockSize >= INT32_MAX)
        return refuse(function, "Too many blocks in temp store!");
    auto blocks = std::make_unique<TempBlocks>(*data);
    if (!blocks->openFile(data->tempDirectory))
        return refuse(function, "Could not open temporary storage file!");
    m_blocks = std::move(blocks);
    m_directory = data->tempDirectory;
    return true;
}

uint64_t CTempStore::getDiskRoom() {
    platform::disk_space space;
    if (!m_blocks || !platform::get_disk_space(m_directory, space))
        return 0;
    const uint32_t blockSize = m_blocks->blockSize();
    return m_blocks->countFreeSlots(uint64_t(space.free_bytes) / blockSize) * blockSize;
}

void CTempStore::requireNoRefusalsSince(uint64_t known) {
    if (countRefusedWrites() != known)
        throwError(errGeneral, "There is no room left for temporary files in " + m_directory);
}

shared_ptr<IEDLTempStoreObject> CTempStore::createTempObject() {
    if (!m_blocks)
        throwError(errIO, "Failed to create new temporary object");
    return new CRCObjectSingle<CTempStoreObject>(shared_ptr<CTempStore>(this));
}

shared_ptr<IEDLTempStoreObject> CTempStore::createTempObjectFromStream(const shared_ptr<IInputStream>& stream) {
    if (!stream)
        throwError(errBadArguments);
    auto object = createTempObject();
    IInputStream::copyTo(stream, object->createWriter());
    return object;
}

shared_ptr<IRAInputStream> CTempStore::createReaderFromStream(const shared_ptr<IInputStream>& stream) {
    return createTempObjectFromStream(stream)->createReader(true);
}

void CTempStore::createReaderAndWriter(shared_ptr<IRAInputStream>& reader, shared_ptr<IRAOutputStream>& writer) {
    auto object = createTempObject();
    reader = object->createReader(true);
    writer = object->createWriter();
}

shared_ptr<IRAInputOutputStream> CTempStore::createReaderWriter() { return createTempObject()->createReaderWriter(); }

shared_ptr<IEDLTempStore> IEDLTempStore::create(const Data& data) {
    shared_ptr<IEDLTempStore> store = new CRCObjectSingle<CTempStore>;
    Data copy = data;
    return store->init(&copy) ? store : nullptr;
}

} // namespace DIZ
