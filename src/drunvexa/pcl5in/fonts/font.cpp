/*
 * Makes soft font copies of faces and reports symbol sets that a job has to do without.
 */
#include "drunvexa/pcl5in/fonts/font.h"

#include "controller/losses.h"

namespace DrunVexa::pcl5 {

FacePtr IPcl5UnderlyingFont::createSoftCopy(int32_t symbolSet) const {
    const FacePtr copy = clone();
    if (m_info.kind == Pcl5FaceInfo::eKind::downloaded || m_info.kind == Pcl5FaceInfo::eKind::builtInCopy)
        return copy;
    copy->m_info.kind = Pcl5FaceInfo::eKind::builtInCopy;
    // A bound face already has its set in the copied info.
    if (!m_info.isBound())
        copy->m_info.symbolSet = symbolSet;
    return copy;
}

void CPcl5Font::reportMissingSymbolSet() const {
    constexpr DIZ::CLossKind lostSymbolSet{"symbol set isn't available; some characters may be wrong",
                                           "symbol sets aren't available; some characters may be wrong"};
    // The value holds the number times 32 plus the letter's place in the alphabet: 277 gives 8U.
    DIZ::reportLoss(lostSymbolSet, std::to_string(missingSymbolSet / 32) + char('@' + missingSymbolSet % 32));
}

} // namespace DrunVexa::pcl5
