/*
 * Puts the resources that markup uses into the package and hands back the references to them.
 * Fonts, images and profiles go through add, which looks the content up by hash and length, has a
 * part made if there is none yet, and relates the current user to it. Attached files bypass that
 * lookup and get a new part on each call. setUser must come before any of these, since they
 * dereference m_user.
 */
#include "drunvexa/xpsout/resources.h"

#include "common/xpspackage/xpsnames.h"
#include "controller/edlerror.h"
#include "controller/losses.h"
#include "dom/resources/domfontopentype.h"
#include "dom/resources/domiccprofile.h"
#include "dom/resources/domimage.h"
#include "drun/domadapter/jpegdamage.h"
#include "transforms/framework/transform.h"

using namespace DIZ;

namespace DrunVexa {

namespace {

// Returns null for an image that isn't a file of one of XPS's formats.
const char* findContentType(IDOMImage& image) {
    if (dynamic_cast<IDOMJPEGImage*>(&image))
        return xpscontenttype::jpeg;
    if (dynamic_cast<IDOMPNGImage*>(&image))
        return xpscontenttype::png;
    if (dynamic_cast<IDOMTIFFImage*>(&image))
        return xpscontenttype::tiff;
    return dynamic_cast<IDOMWMPImage*>(&image) ? xpscontenttype::hdPhoto : nullptr;
}

// The names of parts can't hold slashes, encoded or not, end with a dot, or encode what needs no encoding.
CEDLString encodeAsSegment(std::string_view name) {
    CEDLString segment;
    for (const char& character : name) {
        // The addresses are compared, which is why the loop takes references: a dot elsewhere in
        // the name is kept. "a/b c." becomes "a_b%20c_".
        const bool isLastDot = character == '.' && &character == &name.back();
        if (character == '/' || character == '\\' || isLastDot) {
            // The limit of 0x80 comes first because isalnum is undefined for negative values.
            // Bytes of longer UTF-8 sequences are therefore encoded one by one.
            segment += '_';
        } else if ((uint8_t(character) < 0x80 && std::isalnum(character)) ||
                   std::string_view("_-.~").find(character) != std::string_view::npos) {
            segment += character;
        } else {
            // Holds the percent sign, two digits and the final zero.
            char encoded[4];
            std::snprintf(encoded, sizeof encoded, "%%%02X", uint8_t(character));
            segment += encoded;
        }
    }
    return segment;
}

} // namespace

CXPSResources::CXPSResources(CXPSPackage& package, const CEDLString& folder, const shared_ptr<ITransform>& imageEncoder)
    : m_package(package), m_folder(folder), m_imageEncoder(imageEncoder) {}

CXPSResources::~CXPSResources() = default;

CXPSPart& CXPSResources::createPart(const shared_ptr<IInputStream>& content, const CEDLString& contentType,
                                    bool compress) {
    // Checked before the part is created, so that a missing stream leaves no part without content
    // in the package.
    if (!content)
        throwError(errUndefined, "Unable to get resource stream");
    CXPSPart& part = m_package.createUniquePart(m_folder, contentType, compress);
    part.setContent(content);
    return part;
}

template<class Make> CEDLString CXPSResources::add(IDOMHashable& content, int64_t length, Make&& makePart) {
    uint64_t hash = 0;
    // Content that can't be hashed uses this entry, which lasts for one call, so it gets a new
    // part each time.
    CResource unshared;
    CResource& resource = content.hash(hash) ? m_resources[{hash, length}] : unshared;
    // A maker that returns null leaves the entry without a part, so the next use of the same
    // content tries again.
    if (!resource.part)
        resource.part = makePart();
    if (!resource.part)
        return {};
    // Further uses in a row by the same part need no new relationship. The exchange notes the new
    // user while it compares the old one.
    if (std::exchange(resource.lastUser, m_user) != m_user)
        m_user->relationships.add(m_package.getFlavour().requiredResource->text, *resource.part);
    return resource.part->getReferenceFrom(*m_user);
}

CEDLString CXPSResources::addFont(const shared_ptr<IDOMFontOpenType>& font, uint32_t faceIndex) {
    // The key is the font's source without the face, so the faces of a collection share one part.
    // The face follows as a fragment: face 2 adds "#2", while face 0 adds nothing.
    const CEDLString reference = add(*font->getFontSource(), 0, [&] {
        if (font->getFileKind() == IDOMFontOpenType::eFileOther)
            throwError(errFontProcessing);
        if (font->isEmbeddingRestricted(faceIndex))
            throwError(errRestrictedFont);
        const bool obfuscate = font->isObfuscated() || font->getFsType(faceIndex) != 0;
        return &createPart(font->getStream(), obfuscate ? xpscontenttype::obfuscatedFont : xpscontenttype::font, true);
    });
    return faceIndex ? reference + "#" + std::to_string(faceIndex) : reference;
}

CXPSPart* CXPSResources::createImagePart(const shared_ptr<IDOMImage>& image) {
    // An image that is already a file of a fitting format is stored as it is. What the encoder
    // returns is checked again, since it may be null or of another kind.
    const shared_ptr<IDOMImage> file = findContentType(*image) ? image : m_imageEncoder->transform(image);
    if (const char* contentType = file ? findContentType(*file) : nullptr) {
        domadapter::reportDamagedJPEG(file, true);
        return &createPart(file->getStream(), contentType, false);
    }
    reportLossOf(lossImageLeftOut, image.get());
    return nullptr;
}

CEDLString CXPSResources::addImage(const shared_ptr<IDOMImage>& image) {
    // The length is part of the key, so two images must agree in both hash and length to share a
    // part.
    return add(*image, image->getLength(), [&] { return createImagePart(image); });
}

CEDLString CXPSResources::addProfile(const shared_ptr<IDOMICCProfile>& profile) {
    return add(*profile, profile->getLength(),
               [&] { return &createPart(profile->getStream(), xpscontenttype::colorProfile, true); });
}

CEDLString CXPSResources::addFile(const shared_ptr<IInputStream>& data, const CEDLString& contentType,
                                  const CEDLString& fileName) {
    constexpr size_t longestFileName = 1024;
    // The name is cut before it is encoded, so its segment may grow to three times 1024
    // characters. The free number goes before the hyphen, which leaves the end of the file's name
    // intact.
    const CEDLString name =
        m_package.findFreeName(m_folder + "attachment", "-" + encodeAsSegment(fileName.substr(0, longestFileName)));
    CXPSPart& part = m_package.createPart(name, contentType, true);
    part.setContent(data);
    m_user->relationships.add(m_package.getFlavour().requiredResource->text, part);
    return name;
}

} // namespace DrunVexa
