// Writes sfnt font files from their tables.
#pragma once

#include "common/libfont/tttable.h"
#include "controller/text/edlstring.h"

#include <memory>
#include <vector>

namespace DIZ {

class COTFPackager {
public:
    // Throws errUndefined if there is a table with this tag already.
    void addTable(std::unique_ptr<Font::TTTable> table);
    // Writes the file, opening and closing the stream. There must be a 'head' table, which gets the file's checksum.
    // Throws errWrite if the stream fails.
    void write(const shared_ptr<IOutputStream>& stream);
    CEDLString write();

private:
    std::vector<uint8_t> makeDirectory(); // This also gives 'head' the file's checksum.

    std::vector<std::unique_ptr<Font::TTTable>> m_tables; // The tables are sorted by tag.
};

} // namespace DIZ
