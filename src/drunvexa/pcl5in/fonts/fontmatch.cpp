/*
 * Ranks faces by arrays of scores, one for each criterion, which are compared from the most
 * important to the least. CFontMatch::offer drops a face that isn't eligible, scores the others
 * and keeps a face whose array is lower than the best so far. A criterion that says nothing about
 * a face takes over the best face's score and so counts as a tie. The best face and its scores are
 * the only state that changes between offers.
 */
#include "drunvexa/pcl5in/fonts/fontmatch.h"

namespace DrunVexa::pcl5 {

namespace {

// A criterion with this score says nothing about a face: it makes it neither better nor worse.
constexpr int32_t notApplicable = -1;
// Stands for a criterion that no face has met yet. It also lifts the scores of coarser pitches
// above those of finer ones.
constexpr int32_t poorScore = 65536;

constexpr int32_t linePrinterSymbolSets[] = {symbolSetValue(0, 'N'), symbolSetValue(2, 'N'),  symbolSetValue(5, 'N'),
                                             symbolSetValue(6, 'N'), symbolSetValue(9, 'N'),  symbolSetValue(1, 'U'),
                                             symbolSetValue(8, 'U'), symbolSetValue(10, 'U'), symbolSetValue(11, 'U'),
                                             symbolSetValue(12, 'U')};

// The limits keep the conversion to an integer from overflowing. Fractions of a quarter are
// dropped, so a difference of 0.2 counts as none.
int32_t inQuarters(double difference) { return int32_t(std::clamp(difference * 4, -1e6, 1e6)); }

// A bound face is answered first, since set may be null for it. The two symbol sets named below
// belong to one typeface each, so there the typeface decides and the collections aren't looked at.
bool lacksCharacters(const Pcl5FaceInfo& face, int32_t value, const IPcl5SymbolSet* set) {
    constexpr int32_t wingdingsTypeface = 31402, dingbatsTypeface = 45101;
    constexpr uint64_t indexingBits = 7; // they name no collection
    if (face.isBound())
        return false;
    if (value == symbolSetValue(579, 'L'))
        return face.typeface != wingdingsTypeface;
    if (value == symbolSetValue(14, 'L'))
        return face.typeface != dingbatsTypeface;
    return (face.complement & set->getCharacterRequirements(face.indexing) & ~indexingBits) != 0;
}

// A coarser pitch loses to every finer one.
int32_t scorePitch(const Pcl5FaceInfo& face, double wanted) {
    if (!face.fixedPitch)
        return notApplicable;
    // A scalable face can be set at whatever pitch is wanted.
    if (!face.isBitmap())
        return 0;
    const double pitch = 72 / (face.width * face.bitmapHeight);
    const int32_t difference = inQuarters(pitch - wanted);
    // If 10 is wanted, a pitch of 12 scores 8 and one of 9 scores 65540.
    return difference >= 0 ? difference : poorScore - difference;
}

int32_t scoreHeight(const Pcl5FaceInfo& face, double wanted) {
    if (face.isBitmap())
        return std::abs(inQuarters(wanted - face.bitmapHeight));
    // The size of a scalable face with fixed pitch follows from the pitch, so the wanted height
    // can't tell such faces apart.
    return face.fixedPitch ? notApplicable : 0;
}

int32_t scoreStyle(int32_t style, int32_t wanted) {
    if (style == wanted)
        return 0;
    // If the wanted style is missing, a plain face is better than one with some other style.
    return style == 0 ? 1 : 2;
}

// Where bold is wanted, heavier is better than lighter; where light is wanted, the other way round.
int32_t scoreWeight(const Pcl5FaceInfo& face, int32_t wanted) {
    // A wanted weight of 3 looks at bit 11.
    if (face.furtherWeights >> ((wanted + 8) & 15) & 1)
        return 0;
    const int32_t excess = wanted >= 0 ? face.strokeWeight - wanted : wanted - face.strokeWeight;
    // If 3 is wanted, a weight of 5 scores 2 and one of 1 scores 102. A wanted 0 counts as bold
    // here, so heavier faces come before lighter ones.
    return excess >= 0 ? excess : 100 - excess;
}

// The low twelve bits of a typeface name its family, the others the vendor. Old fonts have only nine bits.
int32_t scoreTypeface(int32_t typeface, int32_t wanted) {
    constexpr int32_t newerBits = 0xFE00, familyBits = 0x0FFF;
    // An old number can't be compared with a newer one: if 4099 is wanted, a face with 3 is
    // neither better nor worse. If 3 is wanted, 4099 scores 1, as the family is the same.
    if ((wanted & newerBits) && !(typeface & newerBits))
        return notApplicable;
    if (typeface == wanted)
        return 0;
    return (typeface & familyBits) == (wanted & familyBits) ? 1 : 2;
}

int32_t scoreResolution(const Pcl5FaceInfo& face) {
    if (!face.isBitmap())
        return 1;
    if (face.resolution == deviceResolution)
        return 0;
    // Dots coarser than the device's are worse than outlines, which score 1.
    return face.resolution < deviceResolution ? 2 : notApplicable;
}

// Soft fonts come first, Line Printer last.
int32_t scoreOrigin(const Pcl5FaceInfo& face) {
    if (face.kind == Pcl5FaceInfo::eKind::linePrinter)
        return 2;
    return face.kind == Pcl5FaceInfo::eKind::builtIn ? 1 : 0;
}

} // namespace

CFontMatch::CFontMatch(const FontCharacteristics& wanted, const IPcl5SymbolSet* symbolSet)
    : m_wanted(wanted), m_symbolSet(symbolSet) {
    // A first face takes this score where a criterion doesn't apply to it, so a later face to
    // which it does apply can still win.
    m_bestScores.fill(poorScore);
    m_bestScores[bitmaps] = m_bestScores[coverage] = m_bestScores[spacing] = 1;
}

bool CFontMatch::isEligible(const Pcl5FaceInfo& face) const {
    constexpr int32_t heightTolerance = 2; // quarter points
    // Bitmaps aren't scaled to fit, so their height must be less than 0.75 points off. This holds
    // for bound faces as well.
    if (face.isBitmap() && scoreHeight(face, m_wanted.height) > heightTolerance)
        return false;
    if (face.isBound())
        return face.symbolSet == m_wanted.symbolSet;
    // Line Printer goes by its own list of sets, not by the indexing that the symbol set supports.
    if (face.kind == Pcl5FaceInfo::eKind::linePrinter)
        return std::ranges::count(linePrinterSymbolSets, m_wanted.symbolSet) > 0;
    return m_symbolSet && m_symbolSet->supports(face.indexing);
}

CFontMatch::Scores CFontMatch::score(const Pcl5FaceInfo& face) const {
    Scores scores;
    scores[bitmaps] = m_wanted.exclude_bitmap && face.isBitmap();
    scores[coverage] = lacksCharacters(face, m_wanted.symbolSet, m_symbolSet);
    // The two flags have opposite senses, so equal values mean the wrong spacing and score 1.
    scores[spacing] = face.fixedPitch == m_wanted.proportional;
    scores[pitch] = scorePitch(face, m_wanted.pitch);
    scores[height] = scoreHeight(face, m_wanted.height);
    scores[style] = scoreStyle(face.style, m_wanted.style);
    scores[weight] = scoreWeight(face, m_wanted.strokeWeight);
    scores[typeface] = scoreTypeface(face.typeface, m_wanted.typeface);
    scores[resolution] = scoreResolution(face);
    scores[origin] = scoreOrigin(face);
    return scores;
}

void CFontMatch::offer(const FacePtr& face) {
    if (!isEligible(face->getInfo()))
        return;
    Scores scores = score(face->getInfo());
    // This has to precede the comparison, because -1 would otherwise beat every real score. The
    // score taken over is stored with the new best face, so it may stem from an earlier one.
    for (size_t i = 0; i < scores.size(); ++i)
        if (scores[i] == notApplicable)
            scores[i] = m_bestScores[i];
    if (scores < m_bestScores) {
        m_best = face;
        m_bestScores = scores;
    }
}

} // namespace DrunVexa::pcl5
