// The ternary raster operations (ROP3).
#pragma once

#include <cstdint>

namespace DrunVexa {

// These codes amount to plain painting for some marks.
inline constexpr uint8_t ropPaintAndDestination = 0xA0;
inline constexpr uint8_t ropCopySource = 0xCC;
inline constexpr uint8_t ropCopyPaint = 0xF0;
inline constexpr uint8_t ropSourceOrPaint = 0xFC; // the default of both printer languages

// For one bit each of pattern, source and destination the result is bit 4p + 2s + d of the code. So the code is what
// the operation makes of the pattern 0xF0, the source 0xCC and the destination 0xAA.
class IRop {
public:
    virtual bool usesPattern() const = 0;
    virtual bool usesSource() const = 0;
    virtual bool usesDestination() const = 0;
    // Works as if byte by byte from the first, so the result may be one of the other rows. Unused rows may be null.
    virtual void apply(uint32_t count, uint8_t* result, const uint8_t* pattern, const uint8_t* source,
                       const uint8_t* destination) const = 0;

protected:
    ~IRop() = default;
};

// Returns the operation for a code. It is a constant object, and never null.
const IRop* getRop(uint8_t code);

} // namespace DrunVexa
