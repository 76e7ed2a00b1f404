// A file system in the instance's memory. File data lies in blocks that never move.
#include "rip/kernel/context.h"
#include "rip/kernel/filesystem.h"
#include "rip/kernel/memory.h"

#include <algorithm>
#include <cstring>
#include <map>

namespace rip {

namespace {

// Position p lies in block p / block_size at offset p % block_size, so 70000 is byte 4464 of block
// 1. A file of one byte still takes a whole block.
constexpr int64_t block_size = 65536;

// There are just enough blocks to hold length bytes, and the bytes after length in the last block
// are zeros. grow relies on those zeros when it lengthens a file within its last block. The
// context must outlive the data, since the destructor frees the blocks through it.
struct ram_data {
    rip_context* ctx;
    std::vector<uint8_t*> blocks;
    int64_t length = 0;

    explicit ram_data(rip_context* ctx) : ctx(ctx) {}
    // A copy would free the same blocks a second time.
    ram_data(const ram_data&) = delete;
    ram_data& operator=(const ram_data&) = delete;
    ~ram_data() {
        for (uint8_t* block : blocks)
            mem_free(ctx, block);
    }

    // What was never written reads as zeros. Without the memory for all of it, the file keeps none of the new blocks.
    bool grow(int64_t new_length) {
        const size_t before = blocks.size();
        while (static_cast<int64_t>(blocks.size()) * block_size < new_length) {
            // The slot comes first, so that a throw from the vector cannot lose a block that was
            // just allocated.
            blocks.push_back(nullptr);
            blocks.back() = static_cast<uint8_t*>(mem_calloc(ctx, block_size));
            if (!blocks.back()) {
                keep_blocks(before);
                return false;
            }
        }
        // A write in the middle of the file asks for less than the present length and must not
        // shorten it.
        length = std::max(length, new_length);
        return true;
    }

    bool truncate(int64_t new_length) {
        if (new_length >= length)
            return grow(new_length);
        // The count is rounded up. Cutting to 70000 keeps two blocks and clears the last 61072
        // bytes of the second; cutting to 0 keeps none, and the memset is skipped.
        keep_blocks(static_cast<size_t>((new_length + block_size - 1) / block_size));
        if (const int64_t used = new_length % block_size)
            std::memset(blocks.back() + used, 0, static_cast<size_t>(block_size - used));
        length = new_length;
        return true;
    }

private:
    void keep_blocks(size_t count) {
        for (size_t i = count; i < blocks.size(); ++i)
            mem_free(ctx, blocks[i]);
        blocks.resize(count);
    }
};

// An open file keeps its data, even when its name has gone.
class ram_handle final : public fs_handle {
public:
    explicit ram_handle(std::shared_ptr<ram_data> data) : data(std::move(data)) {}

    int64_t read(rip_context*, uint8_t* to, int64_t n) override {
        // The position can lie past the end after a seek, or after another handle has truncated
        // the same data.
        if (at >= data->length)
            return -1;
        n = std::min(n, data->length - at);
        for (int64_t done = 0; done < n;) {
            // A copy stops at the end of a block. Reading 1000 bytes from 65000 takes 536 from
            // block 0 and 464 from block 1.
            int64_t offset = at % block_size, count = std::min(n - done, block_size - offset);
            std::memcpy(to + done, data->blocks[static_cast<size_t>(at / block_size)] + offset,
                        static_cast<size_t>(count));
            done += count;
            at += count;
        }
        return n;
    }

    bool write(rip_context*, const uint8_t* from, int64_t n) override {
        // All the memory is obtained before anything is copied, so a failed write leaves the
        // contents, the length and the position as they were.
        if (!data->grow(at + n))
            return out_of_memory();
        while (n > 0) {
            int64_t offset = at % block_size, count = std::min(n, block_size - offset);
            std::memcpy(data->blocks[static_cast<size_t>(at / block_size)] + offset, from, static_cast<size_t>(count));
            from += count;
            n -= count;
            at += count;
        }
        return true;
    }

    // Going past the end allocates nothing. A later write there makes grow fill the gap with
    // zeros.
    bool seek(rip_context*, int64_t position) override {
        at = position;
        return true;
    }
    int64_t size(rip_context*) override { return data->length; }
    bool truncate(rip_context*, int64_t length) override { return data->truncate(length) || out_of_memory(); }
    const char* failure_text() const override { return text; }

private:
    bool out_of_memory() {
        text = "Out of memory";
        return false;
    }

    std::shared_ptr<ram_data> data;
    // Each handle has its own position, though several may share one ram_data.
    int64_t at = 0;
    const char* text = nullptr;
};

struct ram_node {
    bool directory = false;
    std::shared_ptr<ram_data> data; // of a file, from its first open on
    // The map never moves its nodes, so a ram_node pointer survives the insertion or removal of
    // other entries; rename needs this. std::less<> allows searches by string_view without
    // building a string.
    std::map<std::string, ram_node, std::less<>> entries;
};

// Leaves out the slashes at either end, and doubled ones: "%ram%/a" means "%ram%a".
std::string plain_name(std::string_view name) {
    std::string plain;
    for (const char c : name)
        if (c != '/' || !(plain.empty() || plain.back() == '/'))
            plain += c;
    // The loop lets through no doubled slash, so at most one is left to drop: "//a//b/" gives
    // "a/b", and "/" gives an empty name.
    if (plain.ends_with('/'))
        plain.pop_back();
    return plain;
}

class ram_volume final : public fs_volume {
public:
    ps_value open(rip_context* ctx, std::string_view given, std::string_view full_name, uint32_t mode) override {
        const std::string name = plain_name(given);
        rip_status error = rip_status::undefinedfilename;
        ram_node* node = find(name, false, &error);
        // Only a missing name is tried again. Had a file stood where the path needs a directory,
        // the first search would have reported invalidfileaccess.
        if (!node && error == rip_status::undefinedfilename && mode & mode_create)
            node = find(name, true, &error);
        if (!node)
            return error;
        if (node->directory)
            return rip_status::invalidfileaccess;
        // Truncation gives the node new data instead of cutting the old, so handles that are
        // already open keep the former contents.
        if (!node->data || mode & mode_truncate)
            node->data = std::make_shared<ram_data>(ctx);
        return fs_file_new(ctx, std::make_unique<ram_handle>(node->data), full_name, mode);
    }

    rip_status status(rip_context*, std::string_view name, fs_status& status) override {
        rip_status error = rip_status::ok;
        const ram_node* node = find(plain_name(name), false, &error);
        if (!node)
            return error;
        // A directory reports the number of its direct entries. A file that has no data yet has no
        // entries either, and so reports 0.
        status.bytes = node->data ? node->data->length : static_cast<int64_t>(node->entries.size());
        status.is_directory = node->directory;
        return rip_status::ok;
    }

    rip_status remove(rip_context*, std::string_view given) override {
        const std::string name = plain_name(given);
        rip_status error = rip_status::ok;
        auto [parent, leaf] = parent_of(name, false, &error);
        if (!parent)
            return error;
        auto entry = parent->entries.find(leaf);
        if (entry == parent->entries.end())
            return rip_status::undefinedfilename;
        // Erasing a directory drops the whole tree below it.
        parent->entries.erase(entry);
        return rip_status::ok;
    }

    rip_status rename(rip_context*, std::string_view old_name, std::string_view new_name) override {
        const std::string from = plain_name(old_name), to = plain_name(new_name);
        rip_status error = rip_status::ok;
        ram_node* old = find(from, false, &error);
        if (!old)
            return error;
        // A directory must not be moved into itself.
        if (old->directory && to.starts_with(from) && to[from.size()] == '/')
            return rip_status::invalidfileaccess;
        // This makes the missing directories of the new path. The pointer old stays valid
        // meanwhile.
        auto [parent, leaf] = parent_of(to, true, &error);
        if (!parent)
            return error;
        auto [target, fresh] = parent->entries.try_emplace(std::string(leaf));
        // The new name is the old one, and going on would remove the node itself.
        if (&target->second == old)
            return rip_status::ok;
        if (!fresh && target->second.directory)
            return rip_status::invalidfileaccess;
        // The swap carries a directory's whole tree along. Whatever the target held, an empty node
        // or a replaced file, now sits under the old name, where remove erases it.
        std::swap(target->second, *old);
        return remove(nullptr, from);
    }

    rip_status list(rip_context*, std::string_view given, std::vector<fs_entry>& entries) override {
        const std::string directory = plain_name(given);
        rip_status error = rip_status::ok;
        // The root has no name that find could look up, so the empty name is handled here.
        const ram_node* node = directory.empty() ? &root : find(directory, false, &error);
        if (!node)
            return error;
        for (const auto& [name, entry] : node->entries)
            entries.push_back({name, entry.directory});
        return rip_status::ok;
    }

private:
    // The leaf is a view into the name given to parent_of, which must outlive it. A null parent
    // means that the error has been set.
    struct place {
        ram_node* parent;
        std::string_view leaf;
    };

    place parent_of(std::string_view name, bool create, rip_status* error) {
        ram_node* node = &root;
        // Each turn steps down one directory and cuts its part off the name. For "a/b/c" it ends
        // in b with "c" left, which need not exist; a name without slashes stays at the root.
        for (size_t slash; (slash = name.find('/')) != std::string_view::npos; name.remove_prefix(slash + 1)) {
            std::string_view part = name.substr(0, slash);
            auto entry = node->entries.find(part);
            if (entry == node->entries.end()) {
                if (!create) {
                    *error = rip_status::undefinedfilename;
                    return {nullptr, {}};
                }
                entry = node->entries.try_emplace(std::string(part)).first;
                entry->second.directory = true;
            }
            node = &entry->second;
            if (!node->directory) {
                *error = rip_status::invalidfileaccess;
                return {nullptr, {}};
            }
        }
        return {node, name};
    }

    ram_node* find(std::string_view name, bool create, rip_status* error) {
        auto [parent, leaf] = parent_of(name, create, error);
        if (!parent)
            return nullptr;
        auto entry = parent->entries.find(leaf);
        if (entry != parent->entries.end())
            return &entry->second;
        // The new node is a file without data, which open then supplies.
        if (create)
            return &parent->entries.try_emplace(std::string(leaf)).first->second;
        *error = rip_status::undefinedfilename;
        return nullptr;
    }

    ram_node root;
};

} // namespace

// Each mount starts with an empty tree, which goes when the volume is destroyed.
std::unique_ptr<fs_volume> ram_mount(rip_context*, const fs_device&, rip_status*) {
    return std::make_unique<ram_volume>();
}

} // namespace rip
