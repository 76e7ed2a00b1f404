// The setters that check their values, the presets, and the options as text.
#include "drunvexa/pdfout/pdfoutput.h"

#include "drunvexa/configutils.h"

#include "controller/edlerror.h"
#include "controller/text/numbertext.h"
#include "dom/resources/domiccprofile.h"

#include <algorithm>

using namespace DIZ;

namespace DrunVexa {

namespace {

using Options = CPDFOutputOptions;
// The rows are searched from first to last, so a table needs no order. An initializer_list doesn't
// own its rows beyond its own life, so a table has to be a named object and not a temporary that
// is kept.
template<class T> using Table = std::initializer_list<std::pair<std::string_view, T>>;

// What setVersion accepts is what stands here. The names also serve as values of "pdfversion" and,
// if they begin with "PDF/", as presets. They are compared with their case, so "pdf/a-2b" isn't
// found.
const Table<ePDFVersion> versions = {
    {"1.3", ePDF13},    {"1.4", ePDF14},       {"1.5", ePDF15},       {"1.6", ePDF16},       {"1.7", ePDF17},
    {"2.0", ePDF20},    {"PDF/A-1b", ePDFA1b}, {"PDF/A-2b", ePDFA2b}, {"PDF/A-3b", ePDFA3b}, {"PDF/A-2u", ePDFA2u},
    {"PDF/UA", ePDFUA}, {"PDF/X-1a", ePDFX1a}, {"PDF/X-4", ePDFX4},
};

// Keys have to be in lower case, since setParameter lowers the given key before the search. The
// values go straight into the members without a setter, so an option with a check or a side effect
// doesn't belong in these tables.
const Table<bool Options::*> flagKeys = {
    {"allowoptionalcontentupdateduringwrite", &Options::allowOptionalContentUpdateDuringWrite},
    {"allowrestrictedfonts", &Options::allowRestrictedFonts},
    {"autorotatepages", &Options::autoRotatePages},
    {"blocknotdefglyphs", &Options::blockNotdefGlyphs},
    {"compressobjects", &Options::compressObjects},
    {"compresspages", &Options::compressPages},
    {"convertallcolors", &Options::convertAllColors},
    {"convertgray", &Options::convertGray},
    {"dilatemaskedimages", &Options::dilateMaskedImages},
    {"downsamplemaskedimages", &Options::downsampleMaskedImages},
    {"embedbase14fonts", &Options::embedBase14Fonts},
    {"embedfonts", &Options::embedFonts},
    {"embedidentitycidfonts", &Options::embedIdentityCIDFonts},
    {"emit30cmapsubtableforsymbolictruetypefonts", &Options::emit30CmapSubtableForSymbolicTrueTypeFonts},
    {"enabletruetypenotdef", &Options::enableTrueTypeNotdef},
    {"encryptmetadata", &Options::encryptMetadata},
    {"forceemitpagegroup", &Options::forceEmitPageGroup},
    {"forcemediaboxoriginzero", &Options::forceMediaBoxOriginZero},
    {"ignorexmp", &Options::ignoreXMP},
    {"incrementaloutput", &Options::incrementalOutput},
    {"jpegchromasubsampling", &Options::jpegChromaSubsampling},
    {"linearize", &Options::linearize},
    {"reencodeimages", &Options::reencodeImages},
    {"retainclippedcontent", &Options::retainClippedContent},
    {"retainembeddedfiles", &Options::retainEmbeddedFiles},
    {"subsetfonts", &Options::subsetFonts},
    {"usemaskresolutionformaskedimages", &Options::useMaskResolutionForMaskedImages},
    {"validatexmp", &Options::validateXMP},
};

// The numbers are stored as parsed, with no range check here. For "optionalcontenterrorhandling"
// they are sums of eLayerRule bits: 5 is 1 + 4 and refuses bad names and automatic states, but
// lets a missing group be added.
const Table<uint32_t Options::*> numberKeys = {
    {"allowedpermissions", &Options::allowedPermissions},
    {"alternateimageerrorhandling", &Options::alternateImageErrorHandling},
    {"devicenerrorhandling", &Options::deviceNErrorHandling},
    {"extendedgraphicsstateerrorhandling", &Options::extendedGraphicsStateErrorHandling},
    {"maxaccumulatedpages", &Options::maxAccumulatedPages},
    {"optionalcontenterrorhandling", &Options::optionalContentErrorHandling},
    {"overridemaximumiccversionmajor", &Options::overrideMaximumICCVersionMajor},
    {"overridemaximumiccversionminor", &Options::overrideMaximumICCVersionMinor},
};

// These texts are taken as they are, with their case. A password given this way changes neither
// the key length nor the recipients, unlike setEncryption.
const Table<CEDLString Options::*> textKeys = {
    {"ownerpassword", &Options::ownerPassword},
    {"producer", &Options::producer},
    {"userpassword", &Options::userPassword},
};

// A new value replaces the former list and isn't added to it.
const Table<std::vector<CEDLString> Options::*> fontListKeys = {
    {"alwaysembed", &Options::alwaysEmbed},
    {"neverembed", &Options::neverEmbed},
};

const Table<eInkNameEncoding> inkNameEncodings = {
    {"Auto", eInkNameEncoding::automatic},          {"MacRoman", eInkNameEncoding::macRoman},
    {"Windows1252", eInkNameEncoding::windows1252}, {"PDFText", eInkNameEncoding::pdfText},
    {"ShiftJIS", eInkNameEncoding::shiftJIS},
};

// Returns a pointer into the table, or null for an unknown key. The pointer holds as long as the
// table does.
template<class T> const T* find(const Table<T>& table, std::string_view key) {
    const auto row = std::ranges::find(table, key, &std::pair<std::string_view, T>::first);
    return row == table.end() ? nullptr : &row->second;
}

// For values that have to be in the table. An unknown one must not get past requireSetting, as the
// next line reads through the pointer.
template<class T> T choose(const Table<T>& table, std::string_view key) {
    const T* found = find(table, key);
    requireSetting(found);
    return *found;
}

// Takes 64 bits so that both the signed lengths of the setters and the unsigned one of
// setParameter fit without changing their value.
bool isKeyLength(int64_t bits) { return bits == 0 || bits == 40 || bits == 128 || bits == 256; }

// The choice is cast to the enum, so the words have to stand in the order of the enumerators. A
// new compression has to be added at the same place in both.
ePDFCompression stringToImageCompression(const CEDLString& value) {
    return ePDFCompression(configStringToChoice(value, {"auto", "flate", "dct", "lzw", "rle", "ccitt"}));
}

// Here too the order of the words has to be that of the enum.
eTTFInvalidHints stringToTTFInvalidHints(const CEDLString& value) {
    return eTTFInvalidHints(configStringToChoice(value, {"allow", "error", "strip", "stripall"}));
}

// Semicolons part the names; a backslash takes the meaning from the next character.
std::vector<CEDLString> stringToFontList(const CEDLString& value) {
    // Starts with one empty name, to which the characters are added. The value "Arial;Foo\;Bar;"
    // gives "Arial" and "Foo;Bar". An empty name between two semicolons stays in the list, while
    // one at the end is dropped.
    std::vector<CEDLString> names(1);
    bool escaped = false;
    for (const char c : value) {
        if (escaped || (c != '\\' && c != ';'))
            names.back() += c;
        else if (c == ';')
            names.emplace_back();
        // A backslash that is itself escaped doesn't escape what follows, so two of them give one
        // plain backslash.
        escaped = !escaped && c == '\\';
    }
    // Covers a closing semicolon and also the empty value, which gives an empty list.
    if (names.back().empty())
        names.pop_back();
    return names;
}

} // namespace

// Needs no lock, as no other thread can know the object yet. The call gives the fresh options
// their RGB target space.
IPDFOutput::IPDFOutput(const shared_ptr<IDrunVexa>& root) : m_root(root) { preserveLocked(); }

// Returns a copy made under the lock, so that later setters don't change the options of a run that
// has begun. The objects behind its shared pointers are still shared.
CPDFOutputOptions IPDFOutput::getOptions() const {
    const std::lock_guard lock(m_lock);
    return m_options;
}

// ----- setters

void IPDFOutput::setVersion(eVersion version) {
    // Enum values that have no row in the table are refused, even if the enum knows them.
    if (std::ranges::none_of(versions, [version](const auto& row) { return row.second == version; }))
        throwError(errUnsupported);
    set(&Options::version, version);
}

void IPDFOutput::setEncryption(int32_t keyLength, int32_t permissions, bool encryptMetadata,
                               const CEDLString& ownerPassword, const CEDLString& userPassword) {
    // Encryption with 40 bits has no way to leave the metadata readable, so that pair is refused.
    // Both checks come before the first assignment, which keeps a bad call from changing half of
    // the options.
    requireSetting(isKeyLength(keyLength) && (keyLength != 40 || encryptMetadata));
    // A key length other than 0 needs at least one of the two passwords.
    requireSetting(keyLength == 0 || !ownerPassword.empty() || !userPassword.empty());
    const std::lock_guard lock(m_lock);
    m_options.keyLength = keyLength;
    m_options.permissions = permissions;
    m_options.encryptMetadata = encryptMetadata;
    m_options.ownerPassword = ownerPassword;
    m_options.userPassword = userPassword;
    m_options.recipients.clear(); // they would hold over the passwords
}

void IPDFOutput::setRecipientsEncryption(int32_t keyLength, const std::vector<CPDFRecipientsInfo>& recipients,
                                         bool encryptMetadata) {
    requireSetting(isKeyLength(keyLength) && keyLength != 40);
    const std::lock_guard lock(m_lock);
    // Clears the passwords, the permissions and the old recipients. The length 0 gets it past the
    // check for a password, and the real length follows below. The lock is taken a second time
    // inside, so m_lock has to be recursive. Holding it here keeps others from seeing the state
    // between the steps.
    setEncryption(0, 0, encryptMetadata, {}, {});
    m_options.keyLength = keyLength;
    m_options.recipients = recipients;
}

// A new target space drops the caller's intents and also the wish to have none, so that an intent
// can be made for the new space. Whoever wants both has to set the space first and the intents
// after it.
void IPDFOutput::setTargetColorSpace(const shared_ptr<IDOMColorSpace>& space) {
    if (!space)
        throwError(errUndefined);
    const std::lock_guard lock(m_lock);
    m_options.targetColorSpace = space;
    m_options.outputIntents.clear();
    m_options.outputIntentsCleared = false;
}

// Wraps the profile in an ICC based space and so has the same effect on the intents as
// setTargetColorSpace.
void IPDFOutput::setTargetProfile(const shared_ptr<IDOMICCProfile>& profile) {
    if (!profile)
        throwError(errBadArguments);
    setTargetColorSpace(IDOMColorSpaceICCBased::create(m_root.get(), profile));
}

void IPDFOutput::setOutputIntent(const shared_ptr<IOutputIntent>& intent) {
    // A null intent gives an empty list, which means that no intent is wanted. Passed on as an
    // element, it would be refused.
    setOutputIntents(std::vector(intent ? 1 : 0, intent));
}

void IPDFOutput::setOutputIntents(const std::vector<shared_ptr<IOutputIntent>>& intents) {
    if (std::ranges::any_of(intents, [](const shared_ptr<IOutputIntent>& intent) { return !intent; }))
        throwError(errBadArguments);
    const std::lock_guard lock(m_lock);
    m_options.outputIntents = intents;
    // An empty list alone can't tell "none wanted" from "none given yet", so the flag keeps the
    // difference. CPDFARules reads it to decide whether a page needs a blending space of its own.
    m_options.outputIntentsCleared = intents.empty();
}

void IPDFOutput::setOverrideMaximumICCVersion(uint32_t major, uint32_t minor) {
    // One lock for both numbers, so that no reader gets the major of one version with the minor of
    // another.
    const std::lock_guard lock(m_lock);
    m_options.overrideMaximumICCVersionMajor = major;
    m_options.overrideMaximumICCVersionMinor = minor;
}

void IPDFOutput::setDownsampling(CDownsampling Options::*kind, const CDownsampling& downsampling) {
    // Zero passes and negative numbers fail. NaN fails as well, since no comparison with it is
    // true.
    requireSetting(downsampling.resolution >= 0 && downsampling.threshold >= 0);
    set(kind, downsampling);
}

void IPDFOutput::setColorImageDownsampling(float resolution, float threshold, eDownsampleMethod method) {
    setDownsampling(&Options::colorImages, {resolution, threshold, method});
}

void IPDFOutput::setGrayImageDownsampling(float resolution, float threshold, eDownsampleMethod method) {
    setDownsampling(&Options::grayImages, {resolution, threshold, method});
}

void IPDFOutput::setMonoImageDownsampling(float resolution, float threshold, eDownsampleMethod method) {
    setDownsampling(&Options::monoImages, {resolution, threshold, method});
}

void IPDFOutput::setColorImageCompression(ePDFCompression compression) {
    // CCITT codes images of one bit per pixel, so it is refused for colour here and for gray
    // below.
    requireSetting(compression != ePDFCompression::ccitt);
    set(&Options::colorImageCompression, compression);
}

void IPDFOutput::setGrayImageCompression(ePDFCompression compression) {
    requireSetting(compression != ePDFCompression::ccitt);
    set(&Options::grayImageCompression, compression);
}

void IPDFOutput::setMonoImageCompression(ePDFCompression compression) {
    // JPEG has no form for one bit per pixel. The automatic choice is settled at once as CCITT, so
    // this setter doesn't store "automatic".
    requireSetting(compression != ePDFCompression::dct);
    set(&Options::monoImageCompression,
        compression == ePDFCompression::automatic ? ePDFCompression::ccitt : compression);
}

void IPDFOutput::setRenderedImageCompression(ePDFCompression compression) {
    set(&Options::renderedImageCompression,
        compression == ePDFCompression::automatic ? ePDFCompression::flate : compression);
}

// Takes 0 to 5 and also decides on the chroma subsampling: quality 3 turns it on, 4 turns it off.
// Whoever wants another subsampling has to set it after the quality.
void IPDFOutput::setJPEGQuality(uint8_t quality) {
    requireSetting(quality <= 5);
    const std::lock_guard lock(m_lock);
    m_options.jpegQuality = quality;
    m_options.jpegChromaSubsampling = quality < 4;
}

void IPDFOutput::setPreferredFormLanguage(eFormLanguage language) {
    // Rests on the order of the enum, where the accepted languages have to lie between these two.
    requireSetting(language >= eFormLanguage::japanese && language <= eFormLanguage::traditionalChinese);
    set(&Options::preferredFormLanguage, language);
}

// ----- presets

// What tells about the caller rather than about the kind of file outlasts a preset.
void IPDFOutput::preserveLocked() {
    // Puts all options back to their defaults and then copies the ones to keep. What isn't listed
    // below is lost, such as the key length and the passwords, so these have to be set after a
    // preset. A new option that should outlast presets needs its own line here.
    const Options old = std::exchange(m_options, {});
    // Written straight to the member, as setTargetColorSpace does more than store the space.
    m_options.targetColorSpace = IDOMColorSpaceDeviceRGB::create(m_root.get());
    m_options.allowedPermissions = old.allowedPermissions;
    m_options.producer = old.producer;
    m_options.permissions = old.permissions;
    m_options.recipients = old.recipients;
    m_options.outputIntents = old.outputIntents;
    m_options.outputIntentsCleared = old.outputIntentsCleared;
    m_options.nonUTF8InkNameFallbackEncoding = old.nonUTF8InkNameFallbackEncoding;
    m_options.enableTrueTypeNotdef = old.enableTrueTypeNotdef;
}

void IPDFOutput::setPreset(const CEDLString& name) {
    // The prefix keeps plain versions out: "1.7" is in the table but is no preset.
    const ePDFVersion* standard = name.starts_with("PDF/") ? find(versions, name) : nullptr;
    // Comes before preserveLocked, so that an unknown name leaves the options as they were.
    // "Preserve" has no branch below, since the reset is all that it does.
    requireSetting(standard || name == "Preserve" || name == "PDF1.3" || name == "General" || name == "Print" ||
                   name == "Web");
    const std::lock_guard lock(m_lock);
    preserveLocked();
    Options& options = m_options;
    const auto setQuality = [&](int32_t renderResolution, uint8_t jpegQuality) {
        options.renderResolution = renderResolution;
        // Goes through the setter so that the chroma subsampling follows. The setter locks again,
        // which m_lock has to allow.
        setJPEGQuality(jpegQuality);
    };
    // The threshold is a factor here, while the options hold a resolution. Print gives 300 * 1.5 =
    // 450 for colour and gray and 1200 * 1.5 = 1800 for mono.
    const auto downsample = [&options](float resolution, float monoResolution, float threshold) {
        options.colorImages = options.grayImages = {resolution, resolution * threshold};
        options.monoImages = {monoResolution, monoResolution * threshold, eDownsampleMethod::subsample};
    };
    if (standard) {
        options.version = *standard;
        // Of the named standards, only PDF/A-3 keeps the embedded files.
        options.retainEmbeddedFiles = *standard == ePDFA3b;
        if (pdfAPart(*standard)) {
            options.embedFonts = options.ignoreXMP = true;
            setQuality(600, 3);
        } else if (*standard == ePDFX4) {
            // The direct assignment spares the intents that preserveLocked has just kept. The
            // setter would clear them.
            options.targetColorSpace = IDOMColorSpaceDeviceCMYK::create(m_root.get());
        }
    } else if (name == "PDF1.3") {
        options.version = ePDF13;
        options.convertAllColors = true;
    } else if (name == "General") {
        options.embedFonts = options.convertAllColors = true;
        setQuality(400, 3);
        downsample(400, 800, 1.25F);
    } else if (name == "Print") {
        options.version = ePDF14;
        options.embedFonts = true;
        options.colorImageCompression = options.grayImageCompression = ePDFCompression::dct;
        setQuality(600, 4);
        downsample(300, 1200, 1.5F);
    } else if (name == "Web") {
        options.linearize = true;
        options.colorImageCompression = options.grayImageCompression = ePDFCompression::dct;
        setQuality(600, 3);
        downsample(100, 300, 1.5F);
    }
}

// ----- options as text

bool IPDFOutput::setPlainParameterLocked(const CEDLString& key, const CEDLString& value) {
    // Looks the key up in one table, and parses the value only if the key is there. The result
    // tells whether the key was known, not whether the value changed anything. The option is a
    // pointer to a pointer to member, hence the two stars.
    const auto store = [&](const auto& table, auto&& parse) {
        const auto* option = find(table, key);
        if (option)
            m_options.** option = parse(value);
        return option != nullptr;
    };
    // Stops at the first table that has the key. A key should therefore stand in one table only,
    // as a second row would not be reached.
    return store(flagKeys, configStringToBool) || store(numberKeys, configStringToUInt32) ||
           store(textKeys, std::identity()) || store(fontListKeys, stringToFontList);
}

bool IPDFOutput::setImageParameterLocked(const CEDLString& key, const CEDLString& value) {
    for (const auto& [kind, option] :
         {std::pair{"color", &Options::colorImages}, {"gray", &Options::grayImages}, {"mono", &Options::monoImages}}) {
        const CEDLString prefix = CEDLString(kind) + "imagedownsampling";
        // Works on a copy, so that one key changes one field and keeps the other two. The whole is
        // checked in setDownsampling before it is stored.
        CDownsampling downsampling = m_options.*option;
        if (key == prefix + "resolution")
            downsampling.resolution = configStringToFloat(value);
        else if (key == prefix + "threshold")
            downsampling.threshold = configStringToFloat(value);
        else if (key == prefix + "method")
            downsampling.method = configStringToDownsampleMethod(value);
        else
            continue;
        setDownsampling(option, downsampling);
        return true;
    }
    // These go through the setters for their checks and replacements: "ccitt" is refused for gray
    // images, and "auto" becomes CCITT for mono ones.
    const Table<void (IPDFOutput::*)(ePDFCompression)> compressionKeys = {
        {"colorimagecompression", &IPDFOutput::setColorImageCompression},
        {"grayimagecompression", &IPDFOutput::setGrayImageCompression},
        {"monoimagecompression", &IPDFOutput::setMonoImageCompression},
        {"renderedimagecompression", &IPDFOutput::setRenderedImageCompression},
    };
    const auto* setter = find(compressionKeys, key);
    if (setter)
        (this->**setter)(stringToImageCompression(value));
    return setter;
}

// The case of the key doesn't matter, but that of the value can. The lock is held to the end,
// while the setters below take it again.
void IPDFOutput::setParameter(const CEDLString& givenKey, const CEDLString& value) {
    CEDLString key = givenKey;
    stringToLower(key);
    const std::lock_guard lock(m_lock);
    if (setPlainParameterLocked(key, value) || setImageParameterLocked(key, value))
        return;
    // Resets most options, so the preset has to come before the parameters that refine it. With
    // "linearize" first and the preset "Print" after it, linearize is back at its default.
    if (key == "preset") {
        setPreset(value);
    } else if (key == "pdfversion") {
        setVersion(choose(versions, value));
    } else if (key == "keylength") {
        const uint32_t bits = configStringToUInt32(value);
        requireSetting(isKeyLength(bits));
        m_options.keyLength = int32_t(bits);
    } else if (key == "permissions") {
        // Read with 64 bits because the permissions are written both as signed and as unsigned
        // numbers: -4 and 4294967292 both end as -4.
        m_options.permissions = int32_t(configStringToInt64(value));
    } else if (key == "targetcolorspace") {
        setTargetColorSpace(configStringToColorSpace(m_root.get(), value));
    } else if (key == "targetprofile") {
        setTargetProfile(IDOMICCProfile::create(m_root.get(), IInputStream::createFromFile(m_root.get(), value)));
    } else if (key == "renderresolution") {
        setRenderResolution(int32_t(configStringToResolution(value)));
    } else if (key == "jpegquality") {
        // Capped before the cast, which would otherwise turn 256 into 0, a valid quality. As 255
        // it fails the check of the setter.
        setJPEGQuality(uint8_t(std::min(configStringToUInt32(value), 255U)));
    } else if (key == "ttfinvalidhints") {
        m_options.ttfInvalidHints = stringToTTFInvalidHints(value);
    } else {
        // The last known key. Any other name fails here, so a new key needs its branch above this
        // one.
        requireSetting(key == "nonutf8inknamefallbackencoding");
        setNonUTF8InkNameFallbackEncoding(choose(inkNameEncodings, value));
    }
}

} // namespace DrunVexa
