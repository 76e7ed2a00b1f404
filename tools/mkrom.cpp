// mkrom OUTPUT [--compress | %tree%[path/]=FILE-OR-FOLDER ...]
//
// Packs files into the engine's read-only file trees. A folder gives all files below it. Later arguments replace files
// of earlier ones; "%tree%path=" without a source leaves the file out. The files named after --compress are
// compressed; the others are read in place, which suits those that every start of the engine needs.
#include "rip/kernel/romimage.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <map>
#include <string>
#include <vector>
#include <zlib.h>

namespace fs = std::filesystem;

// What a name in a tree stands for. The contents are read only when the image is put together, so
// a replaced or removed entry costs nothing.
struct source_file {
    fs::path path;
    bool compress;
};
using file_map = std::map<std::string, source_file>;

static std::string read_file(const fs::path& path) {
    std::ifstream in(path, std::ios::binary);
    if (!in) {
        std::fprintf(stderr, "mkrom: can't read %s\n", path.c_str());
        std::exit(1);
    }
    return {std::istreambuf_iterator<char>(in), {}};
}

// Returns the plain bytes unless compression makes them smaller. So a packed size below the plain
// size means zlib data, and equal sizes mean plain data; an empty file stays plain.
static std::string packed(const std::string& plain) {
    uLongf size = compressBound(plain.size());
    std::string out(size, '\0');
    compress2(reinterpret_cast<Bytef*>(out.data()), &size, reinterpret_cast<const Bytef*>(plain.data()), plain.size(),
              9);
    // compress2 has set size to the length really used, which is at most the bound.
    out.resize(size);
    return out.size() < plain.size() ? out : plain;
}

// Splits "%rom%lib/=dir" into the tree "%rom%", the name "lib/" and the source "dir". Without a
// second percent sign, find gives npos, and adding 1 turns that into 0. The limit on the length
// leaves room for a zero byte after the tree's name.
static void add(std::map<std::string, file_map>& trees, const std::string& argument, bool compress) {
    size_t equals = argument.find('='), tree_end = argument.find('%', 1) + 1;
    if (argument[0] != '%' || tree_end == 0 || equals == std::string::npos ||
        tree_end > sizeof(rip::rom_tree::name) - 1) {
        std::fprintf(stderr, "mkrom: %s?\n", argument.c_str());
        std::exit(1);
    }
    file_map& files = trees[argument.substr(0, tree_end)];
    std::string name = argument.substr(tree_end, equals - tree_end);
    fs::path source = argument.substr(equals + 1);
    // Removal takes one exact name, not a whole folder. A single file takes its own name after an
    // empty name or a slash. A folder's name is put in front as it stands, so "%rom%lib=dir" turns
    // a.ps into "liba.ps".
    if (source.empty())
        files.erase(name);
    else if (!fs::is_directory(source))
        files[name.empty() || name.ends_with('/') ? name + source.filename().string() : name] = {source, compress};
    else
        for (const auto& entry : fs::recursive_directory_iterator(source))
            if (entry.is_regular_file())
                files[name + fs::relative(entry.path(), source).generic_string()] = {entry.path(), compress};
}

int main(int argc, char** argv) {
    if (argc < 2) {
        std::fprintf(stderr, "usage: mkrom OUTPUT [--compress | %%tree%%[path/]=FILE-OR-FOLDER ...]\n");
        return 2;
    }
    std::map<std::string, file_map> trees;
    // Stays on once set and is stored with each file, so earlier arguments keep their plain form
    // unless a later one replaces them.
    bool compress = false;
    for (int i = 2; i < argc; ++i) {
        if (std::strcmp(argv[i], "--compress") == 0)
            compress = true;
        else
            add(trees, argv[i], compress);
    }

    std::vector<rip::rom_tree> tree_rows;
    std::vector<rip::rom_file> file_rows;
    size_t count = 0;
    for (const auto& [name, files] : trees)
        count += files.size();
    // Offsets count from the beginning of the image, and body follows the header and both tables.
    // So the number of rows must be known before the first offset is made.
    const size_t start = sizeof(rip::rom_image) + trees.size() * sizeof(rip::rom_tree) + count * sizeof(rip::rom_file);
    // All names lie side by side, so that searching and listing touch few pages of the program.
    std::string body;
    for (const auto& [tree, files] : trees)
        for (const auto& [name, source] : files)
            body += name;
    // Names have no separators; the rows hold their lengths. This walks them in the same order as
    // the loop above: "a" and "bc" lie at start and start + 1.
    size_t next_name = start;
    for (const auto& [tree, files] : trees) {
        rip::rom_tree row{};
        std::memcpy(row.name, tree.data(), tree.size());
        // All trees share one table of files, and each owns a run of it: trees with 3 and 2 files
        // begin at 0 and 3. Within a run the map keeps the names sorted.
        row.first = static_cast<uint32_t>(file_rows.size());
        row.count = static_cast<uint32_t>(files.size());
        tree_rows.push_back(row);
        for (const auto& [name, source] : files) {
            const std::string plain = read_file(source.path), data = source.compress ? packed(plain) : plain;
            rip::rom_file file{};
            file.name = static_cast<uint32_t>(next_name);
            file.name_length = static_cast<uint32_t>(name.size());
            next_name += name.size();
            // Must be taken before the data is appended. The offsets have 32 bits, so the whole
            // image has to stay below 4 GiB.
            file.data = static_cast<uint32_t>(start + body.size());
            file.packed = static_cast<uint32_t>(data.size());
            file.size = static_cast<uint32_t>(plain.size());
            body += data;
            file_rows.push_back(file);
        }
    }
    rip::rom_image image{rip::rom_magic, static_cast<uint32_t>(tree_rows.size()),
                         static_cast<uint32_t>(file_rows.size()), static_cast<uint32_t>(start + body.size())};
    // Opened only now, so that an unreadable source leaves an existing output as it was.
    std::ofstream out(argv[1], std::ios::binary);
    auto put = [&](const void* data, size_t size) {
        out.write(static_cast<const char*>(data), static_cast<std::streamsize>(size));
    };
    // The order must match the sum in start. The structures go out as they lie in memory, so the
    // reader needs the same layout and byte order.
    put(&image, sizeof image);
    put(tree_rows.data(), tree_rows.size() * sizeof(rip::rom_tree));
    put(file_rows.data(), file_rows.size() * sizeof(rip::rom_file));
    put(body.data(), body.size());
    // Closing flushes what is still buffered, so a full disk shows in the check below.
    out.close();
    if (!out) {
        std::fprintf(stderr, "mkrom: can't write %s\n", argv[1]);
        return 1;
    }
    return 0;
}
