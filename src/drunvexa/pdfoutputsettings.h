// Callers set these options of the PDF output, and the job that writes the file reads them.
#pragma once

#include "controller/streams/edlstream.h"
#include "dom/paint/domcolorspace.h"

#include <vector>

namespace DrunVexa {

using DIZ::CEDLString;
using DIZ::shared_ptr;

// From its high end, a value holds the standard's letter, its part, its conformance letter, and a nibble for each digit
// of the PDF version. PDF/UA counts among the second part of PDF/A.
enum ePDFVersion : uint32_t {
    ePDF13 = 0x13,
    ePDF14 = 0x14,
    ePDF15 = 0x15,
    ePDF16 = 0x16,
    ePDF17 = 0x17,
    ePDF20 = 0x20,
    ePDFA1b = 0x04116214,
    ePDFA2b = 0x04126217,
    ePDFA3b = 0x04136217,
    ePDFA2u = 0x04127517,
    ePDFUA = 0x04125517,
    ePDFX1a = 0x05816114,
    ePDFX4 = 0x05840016,
};

// Returns the PDF version that a standard is based on.
constexpr ePDFVersion plainVersion(ePDFVersion version) { return ePDFVersion(version & 0xFF); }
constexpr bool isStandard(ePDFVersion version) { return version != plainVersion(version); }
// Both return 0 for a version that is not of their standard.
constexpr int pdfAPart(ePDFVersion version) { return version >> 20 == 'A' ? version >> 16 & 15 : 0; }
constexpr int pdfXVersion(ePDFVersion version) { return version >> 20 == 'X' ? version >> 16 & 15 : 0; }
constexpr bool isLaterStandard(ePDFVersion version) { return pdfAPart(version) > 1 || pdfXVersion(version) == 4; }
constexpr bool allowsTransparency(ePDFVersion version) {
    return plainVersion(version) >= ePDF14 && pdfAPart(version) != 1 && pdfXVersion(version) != 1;
}
// Returns a text such as "1.7".
inline CEDLString getVersionText(ePDFVersion version) {
    return {char('0' + (version >> 4 & 15)), '.', char('0' + (version & 15))};
}

enum class ePDFCompression : int32_t { automatic, flate, dct, lzw, rle, ccitt };

// These recipients can open the file with their private keys, and have these permissions.
struct CPDFRecipientsInfo {
    std::vector<shared_ptr<DIZ::IInputStream>> certificates; // They are in DER form.
    uint32_t permissions = 0;
};

// The default values are those of the preset "Preserve".
struct CPDFOutputSettings {
    // the file
    ePDFVersion version = ePDF17;
    bool compressPages = true, compressObjects = true, linearize = false;

    // security
    int32_t keyLength = 0; // It is in bits; with 0 the file isn't encrypted.
    int32_t permissions = 0;
    CEDLString ownerPassword, userPassword;
    std::vector<CPDFRecipientsInfo> recipients; // They take precedence over the passwords.
    bool encryptMetadata = false;

    // pages
    bool autoRotatePages = false, forceEmitPageGroup = true, retainClippedContent = true;

    // images
    ePDFCompression colorImageCompression = ePDFCompression::automatic;
    ePDFCompression grayImageCompression = ePDFCompression::automatic;
    ePDFCompression monoImageCompression = ePDFCompression::ccitt;
    ePDFCompression renderedImageCompression = ePDFCompression::flate;
    uint8_t jpegQuality = 5; // It runs from 1 to 5.
    bool jpegChromaSubsampling = false, reencodeImages = false, dilateMaskedImages = true;

    // fonts
    bool subsetFonts = true, embedFonts = false, embedBase14Fonts = false, embedIdentityCIDFonts = true;
    bool allowRestrictedFonts = false;
    std::vector<CEDLString> alwaysEmbed, neverEmbed;
    bool enableTrueTypeNotdef = true, blockNotdefGlyphs = false;
    bool emit30CmapSubtableForSymbolicTrueTypeFonts = true;
};

} // namespace DrunVexa
