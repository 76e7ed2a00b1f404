// Fonts, images and profiles as parts of the package that is being written.
#pragma once

#include "common/xpspackage/xpspackage.h"
#include "dom/domtypes.h"

namespace DIZ {
class IDOMFontOpenType;
class IDOMResource;
} // namespace DIZ

namespace DrunVexa {

class ITransform;

// Each distinct resource becomes one part, however many pages use it. Its bytes are copied at once, so that the
// resource itself needn't stay alive.
class CXPSResources {
public:
    // The encoder turns images into files of the formats that XPS has.
    CXPSResources(CXPSPackage& package, const CEDLString& folder, const shared_ptr<ITransform>& imageEncoder);
    ~CXPSResources();

    // Names the part whose markup is written from now on. It gets a relationship to each resource that it uses.
    void setUser(CXPSPart& user) { m_user = &user; }

    // Throws errRestrictedFont if the licence forbids embedding, and errFontProcessing if the font is no OpenType file.
    // Like the next two functions, it returns the reference for the markup.
    CEDLString addFont(const shared_ptr<DIZ::IDOMFontOpenType>& font, uint32_t faceIndex);
    // Returns an empty reference if the image can't be read.
    CEDLString addImage(const shared_ptr<DIZ::IDOMImage>& image);
    CEDLString addProfile(const shared_ptr<DIZ::IDOMICCProfile>& profile);
    // Stores any data in a part of its own, whose name ends with the file's. The reference is absolute.
    CEDLString addFile(const shared_ptr<DIZ::IInputStream>& data, const CEDLString& contentType,
                       const CEDLString& fileName);

    // Returns a key for a page's own dictionary. No other page has it: libgxps 0.3 takes all pages' patterns for one
    // set.
    CEDLString createPatternKey() { return "p" + std::to_string(++m_lastPattern); }

    // Makes a part that nothing refers to yet. Returns null if the image can't be read.
    CXPSPart* createImagePart(const shared_ptr<DIZ::IDOMImage>& image);

private:
    struct CResource {
        CXPSPart* part = nullptr;
        const CXPSPart* lastUser = nullptr;
    };

    template<class Make> CEDLString add(DIZ::IDOMHashable& content, int64_t length, Make&& makePart);
    CXPSPart& createPart(const shared_ptr<DIZ::IInputStream>& content, const CEDLString& contentType, bool compress);

    CXPSPackage& m_package;
    const CEDLString m_folder;
    const shared_ptr<ITransform> m_imageEncoder;
    CXPSPart* m_user = nullptr;
    uint32_t m_lastPattern = 0;
    std::map<std::pair<uint64_t, int64_t>, CResource> m_resources; // The key is the content's hash and length.
};

} // namespace DrunVexa
