// The grammar of escape sequences. "ESC & l 1 o 2 A" has the parameterised character '&', the group 'l' and two
// parameters: a lower-case letter ends a parameter, an upper-case one the sequence.
#pragma once

#include "drunvexa/pcl5in/basics.h"

#include <optional>

namespace DrunVexa {
class CJobReader;
}

namespace DrunVexa::pcl5 {

inline constexpr int escape = 0x1B;

constexpr bool isParameterisedCharacter(int c) { return c >= 0x21 && c <= 0x2F; }
constexpr bool isTwoCharacterFinal(int c) { return c >= 0x30 && c <= 0x7E; }
constexpr bool isTerminationCharacter(int c) { return c >= 0x40 && c <= 0x5E; }
// The same characters serve as group characters.
constexpr bool isParameterCharacter(int c) { return c >= 0x60 && c <= 0x7E; }

struct PCL5ParamValue {
    int32_t getMagnitude() const { return std::abs(integer); }
    // Returns the magnitude, clamped to what commands accept.
    int32_t getLimitedMagnitude() const { return std::min(getMagnitude(), maxValue); }
    double getLimitedReal() const { return std::clamp<double>(real, -maxValue, maxValue); }

    int32_t sign = 0; // This is -1 or 1 where a sign was given. A cursor move is then relative.
    bool hasPoint = false;
    int32_t integer = 0; // This is the value without its fraction.
    double real = 0;
};

struct PCL5Parameter {
    PCL5ParamValue value;
    char letter; // The letter is in upper case.
    bool isLast;
};

// Returns 0 if the sequence has no group character.
char pcl5_scan_group(CJobReader& input);
// Returns nothing for a malformed parameter, which ends its sequence.
std::optional<PCL5Parameter> pcl5_scan_parameter(CJobReader& input);

// These two keep 0 to 4 decimal places. Halves are rounded away from zero.
double pcl5_round_to_ndp(double value, int places);
double pcl5_truncate_to_ndp(double value, int places);

} // namespace DrunVexa::pcl5
