#include "drunvexa/pcl5in/fonts/font.h"

namespace DrunVexa::pcl5 {

FacePtr IPcl5UnderlyingFont::createSoftCopy(int32_t symbolSet) const {
    const FacePtr copy = clone();
    if (m_info.kind == Pcl5FaceInfo::eKind::downloaded || m_info.kind == Pcl5FaceInfo::eKind::builtInCopy)
        return copy;
    copy->m_info.kind = Pcl5FaceInfo::eKind::builtInCopy;
    if (!m_info.isBound())
        copy->m_info.symbolSet = symbolSet;
    return copy;
}

} // namespace DrunVexa::pcl5
