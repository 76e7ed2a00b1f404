// The faces and symbol sets of one job, and the two ways to select a font from them.
#pragma once

#include "drunvexa/pcl5in/fonts/fontmatch.h"
#include "drunvexa/pcl5in/resourceid.h"

#include <functional>
#include <map>

namespace DrunVexa {
class IDrunVexa;
}

namespace DrunVexa::pcl5 {

inline constexpr double smallestFontSize = 0.25, largestFontSize = 999.75;

// Describes a font that was selected. Lengths are in points.
struct FontInfo {
    const Pcl5FaceInfo& getFace() const { return font.face->getInfo(); }
    bool isFixedPitch() const { return getFace().fixedPitch; }
    double getUnderlineDistance() const { return getFace().underlineDistance * size; }

    CPcl5Font font;
    double size = 0;
    double hmi = 0;
    // A download may give a type that is none of the known ones.
    eSymbolSetType symbolset_type = eSymbolSetType::eightBit;
};

// Holds what a job has asked of its primary or its secondary font, and the font that it has got.
struct FontCriteria {
    // How the font was selected decides whether a command that repeats a characteristic selects anew.
    enum class eStability : uint8_t { none, byCharacteristics, byId };

    FontCharacteristics wanted;
    bool valid = false; // While this is set, fontInfo is the font to use.
    eStability stability = eStability::none;
    bool heightFromPitch = false; // A font that was selected by its ID takes its size from the pitch.
    FontInfo fontInfo;
};

// These faces are never used or changed themselves: each job takes clones.
struct PermanentFonts {
    std::map<FontKey, std::shared_ptr<const IPcl5UnderlyingFont>> faces;
    std::map<int32_t, SymbolSetPtr> symbolSets;
};

// Fonts and symbol sets have these operations in common. The values are those of their control commands.
enum class eResourceControl : int32_t {
    deleteAll = 0,
    deleteTemporary = 1,
    deleteOne = 2,
    makeTemporary = 4,
    makePermanent = 5,
};

// A malformed download is reported as a loss and otherwise ignored.
class CPcl5FontRegistry {
public:
    // The callback is given a face that was deleted, or null before a face is added.
    using ChangeCallback = std::function<void(const IPcl5UnderlyingFont* deleted)>;

    explicit CPcl5FontRegistry(const shared_ptr<IDrunVexa>& root, eCourier courier = eCourier::regular);
    ~CPcl5FontRegistry();
    void setFontChangeCallback(ChangeCallback callback) { m_changeCallback = std::move(callback); }

    // Asks for the internal face with this number. They count from 0 in the order of the table of built-in fonts, and
    // Line Printer is the last. Where there is none, nothing changes.
    void wantInternalFont(FontCharacteristics& wanted, uint32_t number) const;
    // A symbol set that no face can serve gives way to Roman-8.
    void selectFontByAttributes(FontCriteria& criteria);
    // A font with a number also gives the criteria its own characteristics. Without such a font nothing changes.
    void selectFontById(FontCriteria& criteria, const FontKey& key);

    // These two replace the font that had the key by a temporary one.
    void downloadFontHeader(const FontKey& key, ByteSpan header);
    void copyFontAsSoftFont(const CPcl5Font& font, const FontKey& key);
    void downloadCharacter(const FontKey& key, uint16_t code, ByteSpan data);
    void deleteCharacter(const FontKey& key, uint16_t code);
    void fontControl(eResourceControl operation, const FontKey& key);

    void defineSymbolSet(int32_t value, ByteSpan definition);
    void symbolSetControl(eResourceControl operation, int32_t value);

    // Call this before pages that use the fonts are handed out.
    void completeDOMFonts();

    PermanentFonts getPermanentFonts() const;
    void restorePermanentFonts(const PermanentFonts& fonts);

private:
    struct SoftFont {
        FacePtr face;
        uint64_t serial; // Selection prefers the older one.
        bool permanent = false;
    };
    struct UserSymbolSet {
        SymbolSetPtr set;
        bool permanent = false;
    };

    SymbolSetPtr findSymbolSet(int32_t value) const;
    CPcl5Font matchFont(FontCharacteristics wanted) const;
    void addSoftFont(const FontKey& key, const FacePtr& face, bool permanent);

    const shared_ptr<IDrunVexa> m_root;
    const std::vector<FacePtr> m_internalFaces;
    std::map<FontKey, SoftFont> m_softFonts;
    uint64_t m_nextSerial = 0;
    size_t m_bitmapBytes = 0; // This is the sum over all soft fonts.
    std::map<int32_t, UserSymbolSet> m_userSymbolSets;
    std::map<FontCharacteristics, FontInfo> m_selectionCache;
    ChangeCallback m_changeCallback;
};

} // namespace DrunVexa::pcl5
