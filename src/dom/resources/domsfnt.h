// The sfnt tables that DOM fonts read themselves, and access to all others.
#pragma once

#include "dom/domtypes.h"

#include "common/libfont/tttable.h"
#include "controller/values/edlbuffer.h"

#include <map>

namespace DIZ {

// Gives access to the tables of one face.
class IFontOpenTypeTableAccessor : public IRCObject {
public:
    virtual bool hasTable(uint32_t tag) const = 0;
    virtual int32_t getTableLength(uint32_t tag) const = 0;
    // Returns the number of bytes that were copied, or -1 on failure.
    virtual int32_t tableCopy(void* buffer, uint32_t size, uint32_t tag) const = 0;
};

namespace Font {

class TTHeadTable : public TTTable {
public:
    uint32_t version = 0;
    uint32_t fontRevision = 0;
    uint32_t checkSumAdjustment = 0;
    uint32_t magicNumber = 0;
    uint16_t flags = 0;
    uint16_t unitsPerEm = 0;
    int64_t created = 0;
    int64_t modified = 0;
    int16_t xMin = 0, yMin = 0, xMax = 0, yMax = 0;
    uint16_t macStyle = 0;
    uint16_t lowestRecPPEM = 0;
    int16_t fontDirectionHint = 0;
    int16_t indexToLocFormat = 0; // If this isn't 0, the 'loca' table has long offsets.
    int16_t glyphDataFormat = 0;

    const uint8_t* pack(DizByteOrder order) override;
    bool unpack(DizByteOrder order, const uint8_t* data, uint32_t length) override;
    bool isValid() const override;
    uint8_t* getStorage() override;
    int32_t getPackedSize() const override;
    bool getTag(uint32_t& tag) const override;
    std::unique_ptr<TTTable> clone() const override;

private:
    CEDLBuffer m_bytes;
};

class TTMaxpTable : public TTTable {
public:
    uint32_t version = 0;
    uint16_t numGlyphs = 0;
    // Only version 1.0 of the table has the following fields.
    uint16_t maxPoints = 0, maxContours = 0, maxCompositePoints = 0, maxCompositeContours = 0, maxZones = 0,
             maxTwilightPoints = 0, maxStorage = 0, maxFunctionDefs = 0, maxInstructionDefs = 0, maxStackElements = 0,
             maxSizeOfInstructions = 0, maxComponentElements = 0, maxComponentDepth = 0;

    const uint8_t* pack(DizByteOrder order) override;
    bool unpack(DizByteOrder order, const uint8_t* data, uint32_t length) override;
    bool isValid() const override;
    uint8_t* getStorage() override;
    int32_t getPackedSize() const override;
    bool getTag(uint32_t& tag) const override;
    std::unique_ptr<TTTable> clone() const override;

private:
    CEDLBuffer m_bytes;
};

// Holds any table as raw bytes.
class TTBlobTable : public TTTable {
public:
    TTBlobTable(uint32_t tag, uint32_t size) : m_tag(tag), m_bytes(size, true) {}

    const uint8_t* pack(DizByteOrder order) override;
    bool unpack(DizByteOrder order, const uint8_t* data, uint32_t length) override;
    bool isValid() const override;
    uint8_t* getStorage() override;
    int32_t getPackedSize() const override;
    bool getTag(uint32_t& tag) const override;
    std::unique_ptr<TTTable> clone() const override;
    void resize(int32_t size) override;

private:
    uint32_t m_tag;
    CEDLBuffer m_bytes;
};

class TTCmapTable : public TTTable {
public:
    std::map<uint32_t, uint16_t> glyphs; // This maps character codes to glyph indices.

    const uint8_t* pack(DizByteOrder order) override;
    bool unpack(DizByteOrder order, const uint8_t* data, uint32_t length) override;
    // Does the same, but leaves out the glyphs above the limit if the subtable has format 4.
    bool unpack(DizByteOrder order, uint16_t glyphLimit, const uint8_t* data, uint32_t length);
    bool isValid() const override;
    uint8_t* getStorage() override;
    int32_t getPackedSize() const override;
    bool getTag(uint32_t& tag) const override;
    std::unique_ptr<TTTable> clone() const override;
    void resize(int32_t size) override;

    // Builds a format 4 subtable. It sets `dropped` if codes had to be left out to stay within the format's 65,535
    // bytes.
    static bool buildFormat4Subtable(const std::map<uint32_t, uint16_t>& glyphs, CEDLBuffer& bytes, DizByteOrder order,
                                     bool& dropped);
    // Builds a format 12 subtable. It sets `needed` if there are codes that format 4 can't represent.
    static bool buildFormat12Subtable(const std::map<uint32_t, uint16_t>& glyphs, CEDLBuffer& bytes, DizByteOrder order,
                                      bool& needed);

private:
    CEDLBuffer m_bytes;
};

} // namespace Font

// Returns null if the font has no such table.
std::unique_ptr<Font::TTBlobTable> readTableBlob(const shared_ptr<IFontOpenTypeTableAccessor>& accessor, uint32_t tag);
std::unique_ptr<Font::TTCmapTable> readCmapTable(const shared_ptr<IFontOpenTypeTableAccessor>& accessor,
                                                 uint16_t glyphLimit);

} // namespace DIZ
