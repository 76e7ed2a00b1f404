#include "common/support/dizname.h"

#include "controller/values/hashtable.h"

#include <mutex>
#include <shared_mutex>

namespace DIZ {

namespace {

// Names are used until the very end, so the table is never destroyed. Its keys point into the names.
struct NameTable {
    std::shared_mutex lock;
    CHashTable<std::string_view, DizName> names;
};

NameTable& nameTable() {
    static NameTable& table = *new NameTable;
    return table;
}

} // namespace

DizName dizInternName(std::string_view text) {
    NameTable& table = nameTable();
    {
        std::shared_lock lock(table.lock);
        if (DizName name = table.names.get(text))
            return name;
    }
    std::lock_guard lock(table.lock);
    DizName name = table.names.get(text);
    if (!name) {
        name = new CDizNameData{CEDLString(text)};
        table.names.set(name->text, name);
    }
    return name;
}

} // namespace DIZ
