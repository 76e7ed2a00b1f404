// 'GSUB': which glyphs stand in for others. Only single substitutions keep their content.
#pragma once

#include "common/libfont/tttables.h"

namespace DIZ::Font {

class TTGSUBTable : public TTStoredTable<TTGSUBTable> {
public:
    using CSingleSubstitution = std::map<uint16_t, uint16_t>; // This maps each glyph to its substitute.
    struct CLangSys {
        uint16_t requiredFeatureIndex = 0xffff; // The value 0xffff means that no feature is required.
        std::vector<uint16_t> featureIndices;
    };
    struct CLangSysRecord {
        uint32_t tag = 0;
        CLangSys langSys;
    };
    struct CScript {
        uint32_t tag = 0;
        bool hasDefaultLangSys = false;
        CLangSys defaultLangSys;
        std::vector<CLangSysRecord> langSysRecords;
    };
    struct CFeature {
        uint32_t tag = 0;
        std::vector<uint16_t> lookupListIndices;
    };
    struct CLookupTable {
        uint16_t lookupType = 1;
        uint16_t lookupFlag = 0;
        std::vector<CSingleSubstitution> subTables; // Only lookups of type 1 keep their subtables.
        uint16_t markFilteringSet = 0;
    };

    const uint8_t* pack(DizByteOrder order) override; // Returns null when an offset needs more than 16 bits.
    bool unpack(DizByteOrder order, const uint8_t* data, uint32_t length) override;
    bool getTag(uint32_t& tag) const override;

    std::vector<CScript> scripts;
    std::vector<CFeature> features;
    std::vector<CLookupTable> lookups;
};

// Returns the lookups of a feature in the script's default language, or null if it lacks the feature.
const std::vector<uint16_t>* findLookupsForScript(uint32_t featureTag, const TTGSUBTable::CScript& script,
                                                  const TTGSUBTable& table);
// Runs a glyph through the lookups, and returns whether each had a substitute. `result` keeps the substitutions made
// before the first lookup that had none.
bool applyLookups(uint16_t glyph, uint16_t& result, const std::vector<uint16_t>& lookups, const TTGSUBTable& table);

// The caller sets `wanted` to ask for a form. Afterwards it tells whether the form was found.
struct CGlyphForm {
    bool wanted = false;
    uint16_t glyph = 0;
};
void applyVerticalAndHalfWidthSubstitutions(uint16_t glyph, CGlyphForm& vertical, CGlyphForm& halfWidth,
                                            CGlyphForm& both, const TTGSUBTable& table);

} // namespace DIZ::Font
