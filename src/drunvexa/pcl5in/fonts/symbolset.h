// Symbol sets say which character each code of a text stands for: the built-in ones, and those that a job defines.
#pragma once

#include "drunvexa/pcl5in/basics.h"
#include "drunvexa/pclfonts/symbolsets.h"

#include <memory>

namespace DrunVexa::pcl5 {

inline constexpr int32_t symbolSetPC8 = symbolSetValue(10, 'U');

// A face numbers its characters by the codes of its own symbol set, by the master symbol list (MSL), or by Unicode.
enum class eIndexing : uint8_t { code, msl, unicode };

// A symbol set never changes.
class IPcl5SymbolSet {
public:
    // Returns null for a value that names no built-in set.
    static std::shared_ptr<const IPcl5SymbolSet> findBuiltIn(int32_t value);
    // Throws for a malformed definition.
    static std::shared_ptr<const IPcl5SymbolSet> createFromDefinition(ByteSpan definition);
    virtual ~IPcl5SymbolSet() = default;

    virtual bool isBuiltIn() const = 0;
    virtual eSymbolSetType getType() const = 0;
    virtual bool supports(eIndexing indexing) const = 0;
    // Returns a bit for each collection of characters that the set uses.
    virtual uint64_t getCharacterRequirements(eIndexing indexing) const = 0;
    // Returns 0 for a code without a character.
    virtual uint16_t mapCode(uint16_t code, eIndexing indexing) const = 0;
};
using SymbolSetPtr = std::shared_ptr<const IPcl5SymbolSet>;

} // namespace DrunVexa::pcl5
