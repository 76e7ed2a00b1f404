// Finds the face that comes closest to the characteristics that a job asks for.
#pragma once

#include "drunvexa/pcl5in/fonts/font.h"

#include <array>
#include <compare>

namespace DrunVexa::pcl5 {

struct FontCharacteristics {
    std::partial_ordering operator<=>(const FontCharacteristics&) const = default;

    int32_t symbolSet = symbolSetPC8;
    bool proportional = false;
    double pitch = 10;  // characters per inch; never 0
    double height = 12; // points
    int32_t style = 0;
    int32_t strokeWeight = 0; // -7 to 7
    int32_t typeface = 4099;
    bool exclude_bitmap = false;
};

// The caller offers the faces one by one. Among equally good faces the first one wins.
class CFontMatch {
public:
    // Without a symbol set only faces that are bound to the wanted one are taken.
    CFontMatch(const FontCharacteristics& wanted, const IPcl5SymbolSet* symbolSet);

    void offer(const FacePtr& face);
    // Returns null while no eligible face was offered.
    const FacePtr& getBest() const { return m_best; }
    bool hasAllCharacters() const { return m_best && m_bestScores[coverage] == 0; }

private:
    // The criteria are listed in the order of their importance.
    enum eCriterion { bitmaps, coverage, spacing, pitch, height, style, weight, typeface, resolution, origin, count };
    // A lower score is better.
    using Scores = std::array<int32_t, count>;

    bool isEligible(const Pcl5FaceInfo& face) const;
    Scores score(const Pcl5FaceInfo& face) const;

    const FontCharacteristics m_wanted;
    const IPcl5SymbolSet* const m_symbolSet;
    FacePtr m_best;
    Scores m_bestScores;
};

} // namespace DrunVexa::pcl5
