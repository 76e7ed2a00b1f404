#include "drun/domadapter/hintedface.h"

#include "controller/streams/edlstream.h"
#include "dom/resources/domfontopentype.h"
#include "dom/resources/domfontprogram.h"
#include "dom/resources/domfontsource.h"

#include <map>
#include <memory>
#include <mutex>
#include <vector>

namespace DIZ::domadapter {
namespace {

using Bytes = std::shared_ptr<const std::vector<uint8_t>>;

// Every thread that renders has an engine of its own, and large fonts must not lie in memory once for each.
class CSharedBytes {
public:
    Bytes read(IDOMFontSource& source) {
        uint64_t key = 0;
        if (!source.hash(key))
            return nullptr;
        const std::lock_guard lock(m_lock);
        std::weak_ptr<const std::vector<uint8_t>>& known = m_files[key];
        Bytes bytes = known.lock();
        if (!bytes) {
            CEDLString data;
            if (!IInputStream::readAllToString(source.getStream(), data))
                return nullptr;
            known = bytes = std::make_shared<const std::vector<uint8_t>>(data.begin(), data.end());
            std::erase_if(m_files, [](const auto& file) { return file.second.expired(); });
        }
        return bytes;
    }

private:
    std::mutex m_lock;
    std::map<uint64_t, std::weak_ptr<const std::vector<uint8_t>>> m_files;
};

bool mayBeHinted(const IDOMFontOpenType& font, IDOMFontSource& source) {
    const auto* plain = dynamic_cast<const IDOMFontSourceFromStream*>(&source);
    return font.getFontTypeCode() != IDOMFontOpenType::typeCodePCLDownload && !(plain && plain->getNoHinting());
}

} // namespace

rip::held_face openHintedFace(const shared_ptr<IDOMFont>& font, uint32_t faceIndex) {
    static CSharedBytes files;
    const auto openType = dynamicCast<IDOMFontOpenType>(font);
    shared_ptr<IDOMFontSource> source = openType ? openType->getFontSource() : nullptr;
    if (const auto document = dynamicCast<IDOMFontSourceFromProgram>(source))
        source = document->getProgram();
    if (!source || !mayBeHinted(*openType, *source))
        return nullptr;
    const Bytes bytes = files.read(*source);
    rip::held_face face(bytes ? rip::face_program::open(bytes, 0, false, int(faceIndex)) : nullptr);
    if (face)
        face->number_by_index();
    return face;
}

} // namespace DIZ::domadapter
