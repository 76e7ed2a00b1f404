/*
 * Builds the PostScript text that carries distiller settings to the engine, without running it.
 * Small helpers write key-value entries and look up words by code, and the larger functions join
 * these into blocks. makeDistillerServer returns text for the job server, and makeDistillerSetUp
 * returns the text of one job, with the parameters first and the document information after them.
 * Nothing is kept between calls. A setting that can't be expressed throws while the text is being
 * built, so a caller never gets half of it.
 */
#include "drun/distillertext.h"

#include "drun/druninstance.h"

#include "controller/edlerror.h"
#include "controller/text/numbertext.h"
#include "controller/text/textencoding.h"

namespace DIZ {

using namespace DrunVexa;

namespace {

// The "%f" form has no exponent and six decimals, so 0.5 becomes 0.500000. The largest float has
// 39 digits before the point, and with sign, point, decimals and terminator it still fits into the
// 64 characters.
CEDLString formatReal(float value) {
    char text[64];
    dizSprintf(text, sizeof text, "%f", double(value));
    return text;
}

CEDLString makeCompression(const CEDLString& kind, const CImageSettings& images) {
    const eImageCompression code = images.compression;
    // Mono images take neither automatic nor DCT compression, and the other kinds don't take
    // CCITT. A code that doesn't fit becomes -1 below, which makes chooseWord throw with the name
    // of the setting.
    const bool fits = kind == "Mono" ? code != eCompressionAuto && code != eCompressionDCT : code != eCompressionCCITT;
    const CEDLString setting = kind + "ImageCompression";
    const CEDLString filter =
        chooseWord(setting.c_str(), fits ? code : -1,
                   {"", "", "/FlateEncode", "/FlateEncode", "/DCTEncode", "/LZWEncode", "/CCITTFaxEncode"});
    CEDLString text = makeFlag("Encode" + kind + "Images", code != eCompressionNone);
    // Codes 0 and 1 have an empty word, and then no filter entry is written. The flag above still
    // says whether the images are encoded.
    if (!filter.empty())
        text += makeEntry(kind + "ImageFilter", filter);
    // What follows depends on the filter: Flate states its predictor as true or false, the JPEG
    // kinds bring a dictionary, and LZW needs nothing more.
    if (code == eCompressionFlate || code == eCompressionFlatePredict)
        text += makeFlag(kind + "ImagePredictor", code == eCompressionFlatePredict);
    else if (code == eCompressionAuto)
        text += makeFlag("AutoFilter" + kind + "Images", true) +
                makeEntry(kind + "ACSImageDict", makeJPEGDictionary(images.jpegQuality, images.qFactor));
    else if (code == eCompressionDCT)
        text += makeEntry(kind + "ImageDict", makeJPEGDictionary(images.jpegQuality, images.qFactor));
    else if (code == eCompressionCCITT)
        text += makeEntry("MonoImageDict", "<< /K -1 >>");
    return text;
}

CEDLString makeSecurity(const DistillerSettings& settings) {
    // Without a password there is no Security entry at all, so the permissions aren't written
    // either. One password is enough to bring them in.
    if (settings.ownerPassword.empty() && settings.userPassword.empty())
        return {};
    CEDLString text = "<<\n";
    if (!settings.ownerPassword.empty())
        text += makeEntry("OwnerPassword", "<" + encodeTextSetting(settings.ownerPassword) + ">");
    if (!settings.userPassword.empty())
        text += makeEntry("UserPassword", "<" + encodeTextSetting(settings.userPassword) + ">");
    // The names each end in a space, so the bracket can follow at once: "[ /CanPrint /CanCopy ]",
    // or "[ ]" when no bit is set.
    text += makeEntry("Permissions", "[ " + getPermissionNames(uint32_t(settings.permissions)) + "]");
    return makeEntry("Security", text + " >>");
}

CEDLString makeParameters(const DistillerSettings& s) {
    // The two numbers for OffDrunOptimizations differ in their lowest bit alone, which is set when
    // the optimizations are switched off.
    CEDLString text = makeSecurity(s) +
                      makeEntry("OffDrunOptimizations", s.engineOptimizations ? "16#10000000" : "16#10000001") +
                      makeImageParameters("Color", s.colorImages) + makeImageParameters("Gray", s.grayImages) +
                      makeImageParameters("Mono", s.monoImages);
    // The word is dropped, as the call is here for its check: a code outside 0 to 2 throws. The
    // setting itself is written below as the two flags DoThumbnails and MonoThumbnails.
    chooseWord("Thumbnails", s.thumbnails, {"none", "color", "mono"});
    const std::pair<const char*, bool> flags[] = {
        {"ConvertCMYKImagesToRGB", s.convertCMYKImagesToRGB},
        {"CompressPages", s.compressPages},
        {"SubsetFonts", s.subsetFonts},
        {"EmbedAllFonts", s.embedFonts},
        {"EmbedBase14Fonts", s.embedBase14Fonts},
        {"EmbedDiskBasedCidFonts", s.embedDiskBasedCIDFonts},
        {"AutoRotatePages", s.autoRotatePages},
        {"ASCII85EncodePages", s.ascii85EncodePages},
        {"Optimize", s.optimize},
        {"CreateJobTicket", s.createJobTicket},
        {"PreserveOverprintSettings", s.preserveOverprintSettings},
        {"PreserveHalftoneInfo", s.preserveHalftoneInfo},
        {"DoThumbnails", s.thumbnails != eThumbnailsNone},
        {"MonoThumbnails", s.thumbnails == eThumbnailsMono},
        {"EmitViewerPreferences", s.emitViewerPreferences},
    };
    for (const auto& [key, value] : flags)
        text += makeFlag(key, value);
    text += makeEntry("CompressObjects", s.compressObjects ? "/All" : "/Off");
    text += makeEntry("UCRandBGInfo", s.preserveUCRandBGInfo ? "/Preserve" : "/Remove");
    text += makeEntry("OPM", s.overprintMode ? "1" : "0");
    text += makeEntry("ColorConversionStrategy",
                      s.useDeviceDependentColor ? "/UseDeviceDependentColor" : "/LeaveColorUnchanged");
    text += makeEntry("TransferFunctionInfo",
                      chooseWord("TransferFunctionInfo", s.transferFunctionInfo, {"/Apply", "/Remove", "/Preserve"}));
    if (!s.defaultPanoseStyle.empty()) {
        // The digits go between the angle brackets of a PostScript hexadecimal string just as they
        // are, so they have to be checked first. An empty style is no error and leaves the entry
        // out.
        if (!isPanoseStyle(s.defaultPanoseStyle))
            throwError(errGeneralConfiguration);
        text += makeEntry("DefaultPanoseStyle", "<" + s.defaultPanoseStyle + ">");
    }
    if (s.panoseStream)
        text += makeEntry("PanoseDB", "(%diz%panose.db)");
    // The version holds its major number above the lowest four bits and its minor number in them:
    // 0x17 gives 1 and 7, and so "1.7".
    text +=
        makeEntry("CompatibilityLevel", std::to_string(s.pdfVersion >> 4) + "." + std::to_string(s.pdfVersion & 15));
    return "<<\n" + text + ">> setdistillerparams\n";
}

CEDLString makeDocumentSetUp(const DistillerSettings& settings, const CEDLString& pdfDate) {
    // Hexadecimal strings need no escapes, so a title may hold parentheses or backslashes without
    // ending the PostScript string early.
    const auto getInfo = [&](eDocumentInfo which) {
        return "<" + encodeTextSetting(settings.documentInfo[which]) + ">";
    };
    // These two are literal strings in parentheses and aren't escaped. The date passed in must
    // therefore have no backslash and no unpaired parenthesis.
    const CEDLString producer = CEDLString("(") + producerName + ")", date = "(" + pdfDate + ")";
    CEDLString info = makeEntry("Producer", producer) + makeEntry("Creator", getInfo(eInfoCreator)) +
                      makeEntry("CreationDate", date) + makeEntry("ModDate", date);
    // Author, title and subject are left out of the document information when they are empty,
    // unlike the creator above.
    for (const auto& [which, key] :
         {std::pair{eInfoAuthor, "Author"}, {eInfoTitle, "Title"}, {eInfoSubject, "Subject"}}) {
        if (!settings.documentInfo[which].empty())
            info += makeEntry(key, getInfo(which));
    }
    // The same texts are needed twice, here as names that PostScript code can look up and above as
    // entries for pdfmark. Here the title and author are defined even if they are empty.
    const CEDLString definitions =
        makeFlag("TrimToBBox", settings.trimToBBox) + makeFlag("PDFCrop", settings.cropToBBox) +
        makeFlag("HiResBBox", settings.hiResBBox) + makeFlag("KeepPDFTransparency", settings.keepPDFTransparency) +
        makeFlag("ForReading", settings.forReading) + makeFlag("CompressesQuickly", settings.compressesQuickly) +
        makeEntry("TitleString", getInfo(eInfoTitle)) + makeEntry("AuthorString", getInfo(eInfoAuthor)) +
        makeEntry("DateString", date) + makeEntry("CreatorString", getInfo(eInfoCreator)) +
        makeEntry("ProducerString", producer);
    // The `forall` loop defines each pair in QuorinDict, which `begin` has made the current
    // dictionary. Global mode is on because a global dictionary accepts no composite objects from
    // local memory. The old mode waits on the operand stack from `currentglobal` until the last
    // `setglobal` takes it back, so the code between must leave the stack balanced.
    return "currentglobal true setglobal systemdict /QuorinDict get begin\n<<\n" + definitions +
           ">> { def } forall\n[ {DocInfo} <<\n" + info + ">> /PUT pdfmark\nend setglobal\n";
}

} // namespace

// The space in front and the newline behind let entries be joined without separators: "OPM" and
// "1" give " /OPM 1" and a line end.
CEDLString makeEntry(const CEDLString& key, const CEDLString& value) { return " /" + key + " " + value + "\n"; }
CEDLString makeFlag(const CEDLString& key, bool value) { return makeEntry(key, value ? "true" : "false"); }

const char* chooseWord(const char* setting, int32_t code, std::initializer_list<const char*> words) {
    // The number of words sets the range, so a list of three allows the codes 0 to 2. The list
    // ends with the call, but string literals live on, and the pointer returned to one stays
    // valid.
    if (code < 0 || size_t(code) >= words.size())
        throwError(errGeneralConfiguration, setting);
    return words.begin()[code];
}

bool isPanoseStyle(std::string_view text) {
    return text.size() == 24 && text.find_first_not_of("0123456789abcdefABCDEF") == text.npos;
}

// The text goes from UTF-8 to wide characters and from there to PDF's encoding. If either step
// fails, this throws rather than writing a damaged text.
CEDLString encodeTextSetting(const CEDLString& setting) {
    CEDLWString wide;
    CEDLString bytes;
    if (!dizUtf8ToWide(setting, wide) || !encodePDFTextString(wide, bytes))
        throwError(errInvalidUnicode);
    return hexEncode(bytes);
}

CEDLString getPermissionNames(uint32_t permissions) {
    // One common bit is enough for a name. Printing has two bits, so 0x800 alone gives both
    // /CanPrint and /CanPrintHiRes, while 0x4 gives just /CanPrint.
    static constexpr std::pair<uint32_t, const char*> names[] = {
        {0x804, "/CanPrint "},
        {0x8, "/CanChange "},
        {0x10, "/CanCopy "},
        {0x20, "/CanNotes "},
        {0x100, "/CanFillInFormFields "},
        {0x200, "/CanExtractTextAndGraphics "},
        {0x400, "/CanAssemble "},
        {0x800, "/CanPrintHiRes "},
    };
    CEDLString text;
    for (const auto& [bits, name] : names) {
        if (permissions & bits)
            text += name;
    }
    return text;
}

CEDLString makeJPEGDictionary(eJPEGQuality quality, float qFactor) {
    // The factor passed in counts for the user's quality alone. The others take a fixed set by
    // their code: 1 gives QFactor 0.5 with the samples [2 1 1 2].
    const CEDLString entries = quality == eJPEGUser
                                   ? "/QFactor " + formatReal(qFactor)
                                   : chooseWord("JPEGQuality", quality,
                                                {"/QFactor 0.1 /HSamples [1 1 1 1] /VSamples [1 1 1 1]",
                                                 "/QFactor 0.5 /HSamples [2 1 1 2] /VSamples [2 1 1 2]",
                                                 "/QFactor 1.3 /HSamples [2 1 1 2] /VSamples [2 1 1 2]"});
    return "<< " + entries + " /Blend 1 >>";
}

CEDLString makeImageParameters(const CEDLString& kind, const CImageSettings& images) {
    // A resolution of 0 switches downsampling off whatever the method is. The flag is then written
    // as false, and the method isn't looked up.
    const bool downsamples = images.resolution != 0 && images.downsampling != eDownsampleNone;
    CEDLString text = makeCompression(kind, images) + makeFlag("Downsample" + kind + "Images", downsamples);
    if (downsamples)
        text += makeEntry(kind + "ImageResolution", formatReal(images.resolution)) +
                makeEntry(kind + "ImageDownsampleType", chooseWord("ImageDownsampling", images.downsampling,
                                                                   {"", "/Subsample", "/Average", "/Bicubic"}));
    return text;
}

CDistillerServer makeDistillerServer(const DistillerSettings& settings) {
    // In PostScript, `true 0 startjob` begins a job whose changes to memory outlast it, and `false
    // 0 startjob` returns to ordinary jobs that are undone at their end. Each call leaves a
    // result, which `pop` removes.
    const auto runAsServer = [](const CEDLString& text) {
        return "true 0 startjob pop\n" + text + "false 0 startjob pop\n";
    };
    CEDLString definitions = "<< /TrueTypeNotDef true >> setuserparams\n"
                             "$error /SubstituteFont distillerstuff /SubstituteFont get put\n";
    if (settings.runPJLProcset)
        definitions += "(%lib%distpjl.ps) run\n";
    if (settings.runPrologueProcset)
        definitions += "(%lib%distprologue.ps) run\n";
    // If a job set the resolution, its `grestoreall` would bring the earlier page device back and lose the page.
    const CEDLString resolution =
        settings.resolution == 0 ? "" : "/HWResolution [ " + formatReal(settings.resolution) + " dup ] ";
    // `dup` repeats the number, so 300 gives the same resolution in both directions. With 0 the
    // dictionary is empty, but setpagedevice still runs.
    return {runAsServer(definitions), runAsServer("<< " + resolution + ">> setpagedevice\n")};
}

CEDLString makeDistillerSetUp(const DistillerSettings& settings, const CEDLString& pdfDate) {
    CEDLString text = makeParameters(settings) + makeDocumentSetUp(settings, pdfDate);
    // `begin` and `end` enclose the call, so the dictionary stack is the same afterwards.
    if (settings.opi)
        text += "systemdict /distillerstuff get begin diststartOPI end\n";
    if (settings.commentHandler)
        text += "VexaBeginCommentDict\n";
    return text;
}

} // namespace DIZ
