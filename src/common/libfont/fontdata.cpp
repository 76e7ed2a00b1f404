#include "common/libfont/fontdata.h"

#include "controller/streams/edlstream.h"
#include "dom/resources/domfontopentype.h"
#include "dom/resources/domfontsource.h"

#include <map>
#include <mutex>

namespace DIZ {
namespace {

struct CKnownFont {
    std::mutex lock; // It is held while the font is read, so that each is read once.
    bool isRead = false;
    std::vector<uint8_t> data;
};

// No lock for all fonts is held while one is read: a source may have to read another font to make its data.
std::shared_ptr<CKnownFont> findFont(uint64_t key) {
    static std::mutex lock;
    static std::map<uint64_t, std::weak_ptr<CKnownFont>> fonts;
    const std::lock_guard guard(lock);
    std::weak_ptr<CKnownFont>& known = fonts[key];
    std::shared_ptr<CKnownFont> font = known.lock();
    if (!font) {
        known = font = std::make_shared<CKnownFont>();
        std::erase_if(fonts, [](const auto& entry) { return entry.second.expired(); });
    }
    return font;
}

} // namespace

std::shared_ptr<const std::vector<uint8_t>> readFontData(IDOMFontSource& source) {
    uint64_t key = 0;
    if (!source.hash(key))
        return nullptr;
    const std::shared_ptr<CKnownFont> font = findFont(key);
    const std::lock_guard guard(font->lock);
    if (!font->isRead) {
        CEDLString text;
        if (!IInputStream::readAllToString(source.getStream(), text))
            return nullptr;
        font->data.assign(text.begin(), text.end());
        font->isRead = true;
    }
    return {font, &font->data};
}

bool forbidsHints(const IDOMFontSource& source) {
    if (const auto* plain = dynamic_cast<const IDOMFontSourceFromStream*>(&source))
        return plain->getNoHinting();
    const auto* font = dynamic_cast<const IDOMFontOpenType*>(&source);
    return font && font->getFontTypeCode() == IDOMFontOpenType::typeCodePCLDownload;
}

} // namespace DIZ
