/*
 * Translates the codes of a text into the character numbers of a face, either with a built-in
 * symbol set or with one that a job has defined. Both kinds stand behind the same interface, are
 * filled in their constructors and don't change afterwards. A caller asks with the indexing of its
 * face, and a code without a character gives 0 in both. An unknown built-in set is answered with
 * null, while a malformed definition is refused.
 */
#include "drunvexa/pcl5in/fonts/symbolset.h"

#include "drunvexa/pcl5in/fonts/download.h"

namespace DrunVexa::pcl5 {

namespace {

// Tables mark a gap with undefinedCharacter. Turning it into 0 leaves callers a single value to
// test.
uint16_t zeroIfUndefined(uint16_t character) { return character == undefinedCharacter ? 0 : character; }

class CPcl5BuiltInSymbolSet : public IPcl5SymbolSet {
public:
    explicit CPcl5BuiltInSymbolSet(const shared_ptr<IBuiltInSymbolSet>& set) : m_set(set) {}

    bool isBuiltIn() const override { return true; }
    eSymbolSetType getType() const override { return m_set->getType(); }
    // Only the master symbol list can be lacking. The other two kinds of indexing are both served
    // with Unicode values.
    bool supports(eIndexing indexing) const override { return indexing != eIndexing::msl || m_set->supportsMSL(); }
    uint64_t getCharacterRequirements(eIndexing indexing) const override {
        return indexing == eIndexing::msl ? m_set->getMSLRequirements() : m_set->getUnicodeRequirements();
    }
    uint16_t mapCode(uint16_t code, eIndexing indexing) const override {
        // This check keeps mapToMSL from being asked of a set that has no such numbers.
        if (!supports(indexing))
            return 0;
        return zeroIfUndefined(indexing == eIndexing::msl ? m_set->mapToMSL(code) : m_set->mapToUnicode(code));
    }

private:
    const shared_ptr<IBuiltInSymbolSet> m_set;
};

class CPcl5UserSymbolSet : public IPcl5SymbolSet {
public:
    // The shortest header is 18 bytes because the requirements take the 8 bytes from 10. The map
    // starts after the header's stated size, so a longer header works as well.
    explicit CPcl5UserSymbolSet(const CDownload& definition)
        : m_type(eSymbolSetType(definition.u8(5))), m_firstCode(definition.u16(6)), m_requirements(definition.u64(10)) {
        constexpr uint16_t shortestHeader = 18;
        constexpr uint8_t mslFormat = 1, unicodeFormat = 3;
        const uint16_t headerSize = definition.u16(0), lastCode = definition.u16(8);
        const uint8_t format = definition.u8(4);
        if (headerSize < shortestHeader || (format != mslFormat && format != unicodeFormat) || lastCode < m_firstCode)
            refuseDownload();
        m_indexing = format == mslFormat ? eIndexing::msl : eIndexing::unicode;
        // Both codes are included: 33 to 126 makes 94 entries, and with a header of 18 bytes the
        // last is at 18 + 2 * 93 = 204. The counter is wider than a code, because a 16-bit one
        // could never pass a difference of 65535.
        for (size_t i = 0; i <= size_t(lastCode - m_firstCode); ++i)
            m_map.push_back(zeroIfUndefined(definition.u16(headerSize + 2 * i)));
    }

    bool isBuiltIn() const override { return false; }
    eSymbolSetType getType() const override { return m_type; }
    // The numbers of the master symbol list can be translated, so the built-in faces serve such a set, too. But its
    // requirements name the collections of that list only.
    bool supports(eIndexing indexing) const override {
        return indexing == m_indexing || (m_indexing == eIndexing::msl && indexing == eIndexing::unicode);
    }
    uint64_t getCharacterRequirements(eIndexing indexing) const override {
        // With 0, a set that is being translated asks for no collections at all.
        return indexing == m_indexing ? m_requirements : 0;
    }
    uint16_t mapCode(uint16_t code, eIndexing indexing) const override {
        // The lower bound comes first, since the difference would be negative below it. With a
        // first code of 33, code 65 reads entry 32.
        if (code < m_firstCode || size_t(code - m_firstCode) >= m_map.size())
            return 0;
        const uint16_t character = m_map[code - m_firstCode];
        if (m_indexing == eIndexing::msl && indexing == eIndexing::unicode)
            return mslToUnicode(character).value_or(0);
        // The number is returned in the set's own indexing, so the caller must have asked
        // supports() before.
        return character;
    }

private:
    eSymbolSetType m_type;
    uint16_t m_firstCode;
    uint64_t m_requirements;
    eIndexing m_indexing;
    std::vector<uint16_t> m_map;
};

} // namespace

SymbolSetPtr IPcl5SymbolSet::findBuiltIn(int32_t value) {
    const shared_ptr<IBuiltInSymbolSet> set = IBuiltInSymbolSet::find(value);
    // The null is passed on, because the wrapper uses its set without a check.
    return set ? std::make_shared<CPcl5BuiltInSymbolSet>(set) : nullptr;
}

SymbolSetPtr IPcl5SymbolSet::createFromDefinition(ByteSpan definition) {
    return std::make_shared<CPcl5UserSymbolSet>(definition);
}

} // namespace DrunVexa::pcl5
