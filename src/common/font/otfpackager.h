// Writes sfnt font files from their tables.
#pragma once

#include "common/libfont/tttable.h"
#include "controller/text/edlstring.h"

#include <memory>
#include <vector>

namespace DIZ {

class COTFPackager {
public:
    // Each table once (errUndefined).
    void addTable(std::unique_ptr<Font::TTTable> table);
    // Opens and closes the stream. Wants a 'head' table, which gets the file's checksum. Throws errWrite.
    void write(const shared_ptr<IOutputStream>& stream);
    CEDLString write();

private:
    std::vector<uint8_t> makeDirectory(); // and gives 'head' its checksum

    std::vector<std::unique_ptr<Font::TTTable>> m_tables; // by ascending tag
};

} // namespace DIZ
