/*
 * Turns the output settings into a word of flags for the engine's page model job and into
 * PostScript for its parameters. The small helpers each return a piece of text, either whole
 * dictionary entries or nothing, and makePDFOutputSetUp joins them inside one dictionary that ends
 * in setdistillerparams. No state is kept between calls. The chosen PDF version often overrules
 * single settings, so both results must be made from the same settings.
 */
#include "drun/pdfoutputtext.h"

#include "drun/distillertext.h"
#include "drun/druninstance.h"

#include "controller/edlerror.h"
#include "rip/distiller/text/fonts.h"
#include "rip/kernel/domjob.h"

namespace DIZ {

using namespace DrunVexa;

namespace {

// These bits of the distiller's OffDrunOptimizations are set unless the settings say otherwise.
constexpr uint32_t usualOptimizationsOff = 0x2004;

// For a standard, the setting about cmap subtables is ignored: only PDF/X-1a keeps the table. The
// result for it is 0x2004 alone, which goes into the text in decimal, as 8196. Where the table
// isn't kept, one more bit is added.
uint32_t getOptimizationsOff(const CPDFOutputSettings& settings) {
    const ePDFVersion version = settings.version;
    const bool keepsCmap =
        isStandard(version) ? version == ePDFX1a : settings.emit30CmapSubtableForSymbolicTrueTypeFonts;
    return usualOptimizationsOff | (keepsCmap ? 0 : rip::font_no_symbol_cmap);
}

// Outside the standards, blocking these glyphs also turns the parameter on. For a standard that
// isn't one of the later ones, only the explicit setting counts.
bool showsTrueTypeNotdef(const CPDFOutputSettings& settings) {
    return settings.enableTrueTypeNotdef || isLaterStandard(settings.version) ||
           (settings.blockNotdefGlyphs && !isStandard(settings.version));
}

// Names are written as hexadecimal strings that cvn turns into names when the text runs. So spaces
// and delimiters in a font name can't upset the scanner: "A 1" becomes "<412031> cvn". An empty
// list gives no entry at all, rather than an empty array.
CEDLString makeNameList(const char* key, const std::vector<CEDLString>& names) {
    CEDLString text;
    for (const CEDLString& name : names)
        text += " <" + hexEncode(name) + "> cvn";
    return names.empty() ? text : makeEntry(key, "[" + text + "]");
}

// The value of the enumeration is the index into this list, so both must keep the same order. The
// empty word stands for a compression without a fixed filter.
const char* getFilterName(ePDFCompression compression) {
    return chooseWord("ImageCompression", int32_t(compression),
                      {"", "/FlateEncode", "/DCTEncode", "/LZWEncode", "/RunLengthEncode", "/CCITTFaxEncode"});
}

// One-bit images take neither automatic compression nor DCT, and the other kinds don't take CCITT.
// A choice that doesn't fit turns encoding off for that kind instead of failing: DCT for "Mono"
// gives just EncodeMonoImages as false.
CEDLString makeImageFilter(const CEDLString& kind, ePDFCompression compression) {
    const CEDLString filter = getFilterName(compression);
    const bool fits = kind == "Mono" ? compression != ePDFCompression::automatic && compression != ePDFCompression::dct
                                     : compression != ePDFCompression::ccitt;
    const CEDLString text = makeFlag("Encode" + kind + "Images", fits);
    if (!fits)
        return text;
    return text +
           (filter.empty() ? makeFlag("AutoFilter" + kind + "Images", true) : makeEntry(kind + "ImageFilter", filter));
}

CEDLString makeImageParameters(const CPDFOutputSettings& settings) {
    // Quality counts from 1, the list from 0: quality 1 gives the factor 2.0 and 5 gives 0.15,
    // where a smaller factor means finer quantisation and larger files. The dictionary is left
    // open here, and each use below adds its own end.
    const CEDLString quality = CEDLString("<< /QFactor ") + chooseWord("JPEGQuality", settings.jpegQuality - 1,
                                                                       {"2.0", "1.25", "0.60", "0.4", "0.15"});
    const bool subsamples = settings.jpegChromaSubsampling;
    const CEDLString color =
        quality + (subsamples ? " /SubSampleChroma true /Blend 1 >>" : " /SubSampleChroma false >>");
    CEDLString text = makeEntry("ColorACSImageDict", color) + makeEntry("ColorImageDict", color) +
                      makeEntry("GrayACSImageDict", quality + " >>") + makeEntry("GrayImageDict", quality + " >>") +
                      makeEntry("RenderedImageDict", quality + (subsamples ? " /Blend 1 >>" : " >>")) +
                      makeImageFilter("Color", settings.colorImageCompression) +
                      makeImageFilter("Gray", settings.grayImageCompression) +
                      makeImageFilter("Mono", settings.monoImageCompression);
    // Rendered images have colours, which CCITT can't hold.
    const CEDLString rendered =
        getFilterName(settings.renderedImageCompression == ePDFCompression::ccitt ? ePDFCompression::flate
                                                                                  : settings.renderedImageCompression);
    // Without a fixed filter the entry is left out, and the distiller's own value stays in force.
    if (!rendered.empty())
        text += makeEntry("RenderedImageFilter", rendered);
    return text;
}

// Gives one set as "[ [ <certificate> ... ] permissions ]". The permissions are written as a
// signed number, so bits of 0xFFFFFFFC appear as -4. A set without certificates, or with one that
// can't be read, throws instead of being left out.
CEDLString makeRecipients(const CPDFRecipientsInfo& recipients) {
    if (recipients.certificates.empty())
        throwError(errBadArguments, "No certificates supplied for a set of recipients");
    CEDLString text = "[ [ ";
    for (const shared_ptr<IInputStream>& certificate : recipients.certificates) {
        CEDLString bytes;
        if (!certificate || !IInputStream::readAllToString(certificate, bytes))
            throwError(errGeneral, "Unable to load certificate for a recipient");
        text += "<" + hexEncode(bytes) + "> ";
    }
    return text + "] " + std::to_string(int32_t(recipients.permissions)) + " ] ";
}

CEDLString makeSecurity(const CPDFOutputSettings& settings) {
    // A key length of 0 means no encryption, and then passwords, recipients and permissions are
    // all ignored.
    if (settings.keyLength == 0)
        return {};
    CEDLString text = makeEntry("KeyLength", std::to_string(settings.keyLength)) +
                      makeFlag("EncryptMetadata", settings.encryptMetadata);
    // Recipients take precedence over passwords. The common permissions are left out too, since
    // each set carries its own.
    if (!settings.recipients.empty()) {
        CEDLString sets;
        for (const CPDFRecipientsInfo& recipients : settings.recipients)
            sets += makeRecipients(recipients);
        return makeEntry("Security", "<<" + text + makeEntry("Recipients", "[ " + sets + "]") + ">>");
    }
    // Only the longest keys are made from UTF-8.
    for (const auto& [key, password] :
         {std::pair{"UserPassword", settings.userPassword}, {"OwnerPassword", settings.ownerPassword}}) {
        // An empty password gives no entry. With 128 bits the text goes through encodeTextSetting,
        // with 256 the bytes are written as they are.
        if (!password.empty())
            text += makeEntry(key, "<" + (settings.keyLength < 256 ? encodeTextSetting : hexEncode)(password) + ">");
    }
    text += makeEntry("Permissions", "[ " + getPermissionNames(uint32_t(settings.permissions)) + "]");
    return makeEntry("Security", "<<" + text + ">>");
}

} // namespace

uint32_t getPDFJobFlags(const CPDFOutputSettings& settings) {
    const ePDFVersion version = settings.version;
    uint32_t flags = 0;
    // Bits are only ever added, so a later condition that is false doesn't clear what an earlier
    // one has set. Two of the calls below rely on this for the same bit. A number passed as the
    // condition counts as true unless it is 0.
    const auto add = [&flags](uint32_t bits, bool wanted) { flags |= wanted ? bits : 0; };
    // Image data may pass in its old encoding only if the target version can hold that filter:
    // JBIG2 needs PDF 1.4 and JPEG 2000 needs PDF 1.5. When images are to be encoded afresh, none
    // of these bits is set.
    if (!settings.reencodeImages) {
        add(rip::dom_passes_other_filters, true);
        add(rip::dom_passes_jbig2, plainVersion(version) >= ePDF14 && pdfXVersion(version) != 1);
        add(rip::dom_passes_jpeg2000, plainVersion(version) >= ePDF15);
        add(rip::dom_passes_lzw, !isStandard(version));
    }
    add(rip::dom_no_transparency_groups, !allowsTransparency(version));
    add(rip::dom_pdf_a, pdfAPart(version));
    add(rip::dom_pdf_x, pdfXVersion(version));
    add(rip::dom_glyph_zero_rule, isLaterStandard(version) || version == ePDFA1b);
    add(rip::dom_blocks_notdef | rip::dom_glyph_zero_rule, settings.blockNotdefGlyphs);
    return flags | rip::dom_pdf_output;
}

CEDLString makePDFOutputSetUp(const CPDFOutputSettings& settings) {
    // The order matters: the font substitution and the user parameters are complete statements,
    // while the last "<<" stays open until the end of this function. Whatever is added in between
    // must be pairs of key and value. PostScript works out ImageMemory itself: 1024 times 1024
    // times 8 is 8388608.
    CEDLString text = "$error /SubstituteFont { pop /Courier } bind put\n<< /DisableType42Hints true\n" +
                      makeFlag("TrueTypeNotDef", showsTrueTypeNotdef(settings)) +
                      makeFlag("AllowUnembeddedIdentityCidFonts", !settings.embedIdentityCIDFonts) +
                      ">> setuserparams\n"
                      "<< /UCRandBGInfo /Preserve /OPM 0 /PreserveOverprintSettings true\n"
                      "/TransferFunctionInfo /Preserve /ASCII85EncodePages false /ImageMemory 8 1024 1024 mul mul\n"
                      "/ImageDirectIndexed true\n";
    // The request for a page group has no effect in a version that doesn't allow transparency.
    const std::pair<const char*, bool> flags[] = {
        {"ForceEmitPageGroup", settings.forceEmitPageGroup && allowsTransparency(settings.version)},
        {"AllowTransparency", allowsTransparency(settings.version)},
        {"SubsetFonts", settings.subsetFonts},
        {"EmbedBase14Fonts", settings.embedBase14Fonts},
        {"EmbedAllFonts", settings.embedFonts},
        {"CompressPages", settings.compressPages},
        {"AutoRotatePages", settings.autoRotatePages},
        {"Optimize", settings.linearize},
    };
    for (const auto& [key, value] : flags)
        text += makeFlag(key, value);
    return text + makeEntry("CompressObjects", settings.compressObjects ? "/All" : "/Off") +
           makeNameList("AlwaysEmbed", settings.alwaysEmbed) + makeNameList("NeverEmbed", settings.neverEmbed) +
           makeEntry("CompatibilityLevel", getVersionText(settings.version)) +
           makeEntry("OffDrunOptimizations", std::to_string(getOptimizationsOff(settings))) +
           makeImageParameters(settings) + makeSecurity(settings) + ">> setdistillerparams\n";
}

} // namespace DIZ
