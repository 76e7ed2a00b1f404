// The metric, naming and index tables of sfnt fonts. Fields have the names that the format gives them.
#pragma once

#include "common/libfont/tttable.h"
#include "controller/values/edlbuffer.h"

#include <map>
#include <vector>

namespace DIZ::Font {

// What the tables share: storage for their packed form.
template<class Self> class TTStoredTable : public TTTable {
public:
    bool isValid() const override { return m_valid; }
    uint8_t* getStorage() override { return m_bytes.data(); }
    int32_t getPackedSize() const override { return int32_t(m_bytes.length()); }
    std::unique_ptr<TTTable> clone() const override { return std::make_unique<Self>(static_cast<const Self&>(*this)); }
    void resize(int32_t size) override { m_bytes.resize(uint32_t(size > 0 ? size : 0)); }

protected:
    // Points `data` at the storage if it is null. Returns false when there are fewer bytes than the table needs.
    bool choose(const uint8_t*& data, uint32_t& length, uint32_t needed) const {
        if (!data) {
            data = m_bytes.data();
            length = m_bytes.length();
        }
        return data && length >= needed;
    }
    uint8_t* store(uint32_t size) {
        m_bytes = CEDLBuffer(size, true);
        m_valid = true;
        return m_bytes.data();
    }

    CEDLBuffer m_bytes;
    bool m_valid = false;
};

// 'hhea' and 'vhea': the second one's fields have the same meaning for vertical text.
struct TTHeaderFields {
    uint32_t version = 0x10000;
    int16_t ascender = 0, descender = 0, lineGap = 0;
    uint16_t advanceMax = 0;
    int16_t minFirstSideBearing = 0, minSecondSideBearing = 0, maxExtent = 0;
    int16_t caretSlopeRise = 1, caretSlopeRun = 0, caretOffset = 0;
    int16_t reserved[4] = {};
    int16_t metricDataFormat = 0;
    uint16_t numberOfMetrics = 0; // 'hmtx' or 'vmtx' has this many long metrics.
};
template<bool vertical> class TTHeaderTable : public TTStoredTable<TTHeaderTable<vertical>>, public TTHeaderFields {
public:
    const uint8_t* pack(DizByteOrder order) override;
    bool unpack(DizByteOrder order, const uint8_t* data, uint32_t length) override;
    bool getTag(uint32_t& tag) const override;
};
using TTHheaTable = TTHeaderTable<false>;
using TTVheaTable = TTHeaderTable<true>;

// 'hmtx' and 'vmtx'. The header's count and that of the glyphs must be known before they can be unpacked.
struct TTMetric {
    uint16_t advance = 0;
    int16_t sideBearing = 0;
};
template<bool vertical> class TTMetricsTable : public TTStoredTable<TTMetricsTable<vertical>> {
public:
    TTMetricsTable(uint32_t longMetrics, uint32_t furtherBearings)
        : metrics(longMetrics), extraSideBearings(furtherBearings) {}
    const uint8_t* pack(DizByteOrder order) override;
    bool unpack(DizByteOrder order, const uint8_t* data, uint32_t length) override;
    bool getTag(uint32_t& tag) const override;

    std::vector<TTMetric> metrics;
    std::vector<int16_t> extraSideBearings; // These belong to the glyphs that repeat the last advance.
};
using TTHmtxTable = TTMetricsTable<false>;
using TTVmtxTable = TTMetricsTable<true>;

struct NameRecord {
    uint16_t platformID = 0, encodingID = 0, languageID = 0, nameID = 0;
    CEDLString text; // The text is in the record's encoding.
};
class TTNameTable : public TTStoredTable<TTNameTable> {
public:
    const uint8_t* pack(DizByteOrder order) override; // Packing sorts the records.
    bool unpack(DizByteOrder order, const uint8_t* data, uint32_t length) override;
    bool getTag(uint32_t& tag) const override;

    std::vector<NameRecord> records;
};

class TTOS2Table : public TTStoredTable<TTOS2Table> {
public:
    const uint8_t* pack(DizByteOrder order) override;
    bool unpack(DizByteOrder order, const uint8_t* data, uint32_t length) override;
    bool getTag(uint32_t& tag) const override;

    uint16_t version = 0;
    int16_t xAvgCharWidth = 0;
    uint16_t usWeightClass = 0, usWidthClass = 0, fsType = 0;
    int16_t ySubscriptXSize = 0, ySubscriptYSize = 0, ySubscriptXOffset = 0, ySubscriptYOffset = 0;
    int16_t ySuperscriptXSize = 0, ySuperscriptYSize = 0, ySuperscriptXOffset = 0, ySuperscriptYOffset = 0;
    int16_t yStrikeoutSize = 0, yStrikeoutPosition = 0, sFamilyClass = 0;
    uint8_t panose[10] = {};
    uint32_t ulUnicodeRange[4] = {};
    uint8_t achVendID[4] = {};
    uint16_t fsSelection = 0, usFirstCharIndex = 0, usLastCharIndex = 0;
    int16_t sTypoAscender = 0, sTypoDescender = 0, sTypoLineGap = 0;
    uint16_t usWinAscent = 0, usWinDescent = 0;
    uint32_t ulCodePageRange[2] = {};     // Version 1 adds these.
    int16_t sxHeight = 0, sCapHeight = 0; // Version 2 adds these and the next three.
    uint16_t usDefaultChar = 0, usBreakChar = 0, usMaxContext = 0;
    uint16_t usLowerOpticalPointSize = 0, usUpperOpticalPointSize = 0; // Version 5 adds these.
};

class TTPostTable : public TTStoredTable<TTPostTable> {
public:
    const uint8_t* pack(DizByteOrder order) override; // Returns null unless the version is 2.0 or 3.0.
    bool unpack(DizByteOrder order, const uint8_t* data, uint32_t length) override;
    bool getTag(uint32_t& tag) const override;

    uint32_t version = 0x30000;
    uint32_t italicAngle = 0;
    int16_t underlinePosition = 0, underlineThickness = 0;
    uint32_t isFixedPitch = 0, minMemType42 = 0, maxMemType42 = 0, minMemType1 = 0, maxMemType1 = 0;
    std::vector<CEDLString> glyphNames; // Only version 2.0 has names.
};

class TTLocaTable : public TTStoredTable<TTLocaTable> {
public:
    TTLocaTable(uint16_t glyphs, bool isLong) : longFormat(isLong), offsets(glyphs + 1u) {}
    const uint8_t* pack(DizByteOrder order) override;
    bool unpack(DizByteOrder order, const uint8_t* data, uint32_t length) override;
    bool getTag(uint32_t& tag) const override;

    bool longFormat;               // The short format holds only even offsets.
    std::vector<uint32_t> offsets; // There is one offset into 'glyf' for each glyph, and one for the end.
};

class TTVORGTable : public TTStoredTable<TTVORGTable> {
public:
    const uint8_t* pack(DizByteOrder order) override;
    bool unpack(DizByteOrder order, const uint8_t* data, uint32_t length) override;
    bool getTag(uint32_t& tag) const override;

    uint32_t version = 0x10000;
    int16_t defaultVertOriginY = 0;
    std::map<uint16_t, int16_t> vertOriginY; // This lists the glyphs that have their own origin.
};

// These work out the range bits of 'OS/2' from a font's map of characters to glyphs.
void getUnicodeRanges(const std::map<uint32_t, uint16_t>& glyphs, uint32_t ranges[4]);
void getCodePageRanges(const std::map<uint32_t, uint16_t>& glyphs, uint32_t ranges[2]);

} // namespace DIZ::Font
