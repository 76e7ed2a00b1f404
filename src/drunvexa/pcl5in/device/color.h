// Colours and colour tables as plain values, and what they become in the page model.
#pragma once

#include "drunvexa/pcl5in/basics.h"

#include <array>

namespace DIZ {
class IDOMColor;
class IDOMColorSpace;
class IEDLClassFactory;
} // namespace DIZ

namespace DrunVexa::pcl5 {

// K holds grey levels: 0 is black. CMY counts what the printer takes away from white, so that its colours are those of
// the complements in RGB. They aren't the inks of a press.
enum class eColorSpace : uint8_t { rgb, cmy, k };

constexpr size_t componentsOf(eColorSpace space) { return space == eColorSpace::k ? 1 : 3; }

struct Pcl5Color {
    static Pcl5Color gray(float level) { return {eColorSpace::k, {level, 0, 0}}; }
    static Pcl5Color black() { return gray(0); }
    static Pcl5Color white() { return gray(1); }

    bool isWhite() const;
    bool isBlack() const;
    bool operator==(const Pcl5Color&) const = default;

    eColorSpace space = eColorSpace::k;
    std::array<float, 3> components{}; // They lie between 0 and 1. Those that the space lacks are 0.
};

// Holds the entries of a palette.
struct Pcl5ColorTable {
    size_t size() const { return entries.size() / componentsOf(space); }
    Pcl5Color getColor(size_t index) const;
    // Returns the entry that an index beyond the table stands for.
    size_t wrap(size_t index) const;
    bool operator==(const Pcl5ColorTable&) const = default;

    eColorSpace space = eColorSpace::k;
    Bytes entries;         // Each component of an entry has a byte.
    bool keepZero = false; // The entries are HP-GL/2 pens, so no other index wraps to pen 0.
};

shared_ptr<DIZ::IDOMColorSpace> createColorSpace(DIZ::IEDLClassFactory* factory, eColorSpace space);
shared_ptr<DIZ::IDOMColorSpace> createIndexedSpace(DIZ::IEDLClassFactory* factory, const Pcl5ColorTable& table);
// Black and white become grey, which prints with black ink alone.
shared_ptr<DIZ::IDOMColor> createColor(DIZ::IEDLClassFactory* factory, const Pcl5Color& color);

} // namespace DrunVexa::pcl5
