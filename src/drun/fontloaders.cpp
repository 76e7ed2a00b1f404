#include "drun/fontloaders.h"

#include "drun/distillersettings.h"

#include "common/libfont/fontlibrary.h"
#include "common/support/fontmap.h"
#include "controller/edlerror.h"
#include "dom/domfontopentype.h"
#include "drunvexa/idrunvexa.h"

namespace DrunVexa {

CDistillerFontMap::eFontKind CDistillerFontMap::getKind(std::string_view start) {
    if (start == std::string_view("\0\1\0\0", 4) || start == "OTTO" || start == "true" || start == "ttcf")
        return eOpenType;
    return start.starts_with("\x80\x01") ? eType1 : eUnsupported;
}

} // namespace DrunVexa

namespace DIZ {

namespace {

using DrunVexa::CDistillerFontMap;

CEDLString makeString(const CEDLString& bytes) { return "<" + hexEncode(bytes) + ">"; }

// A font that `composefont` is about to use becomes a CIDFont; an installed font doesn't hide a built-in one.
CEDLString makeOpenTypeLoader(const CEDLString& name, const CEDLString& file, int32_t faceIndex) {
    const CEDLString key = makeString(name) + " cvn", builtIn = makeString("%font%" + name);
    // Of the font's character maps the engine gets the one for all of Unicode, else that for its first plane.
    const CEDLString options =
        " /File " + makeString(file) + (faceIndex < 0 ? "" : " /Index " + std::to_string(faceIndex)) +
        " /EnumCMaps { [ 16#3000A 16#30001 ] { 2 copy known { exch pop exit } { pop } ifelse } forall } bind\n";
    return "/TSCFontCIDSystemInfo where {\n" + key +
           " << 3 -1 roll /TSCFontCIDSystemInfo get /CIDSystemInfo exch /CIDFont true" + options +
           ">> definesfntfontset 0 get /CIDFont defineresource pop\n} {\n" + builtIn + " status { pop pop pop pop " +
           builtIn + " run } {\n" + key + " << /CIDSystemInfo null" + options +
           ">> definesfntfontset 0 get /Font defineresource pop\n} ifelse\n} ifelse\n";
}

class CHostFontVolume : public rip::fs_volume {
public:
    explicit CHostFontVolume(std::unique_ptr<rip::fs_volume> host) : m_host(std::move(host)) {
        params.searchable = params.writable = false;
    }

    rip::ps_value open(rip::rip_context* ctx, std::string_view name, std::string_view fullName,
                       uint32_t mode) override {
        if (mode & ~uint32_t(rip::mode_read | rip::mode_map))
            return rip::rip_status::invalidfileaccess;
        rip::ps_holder file(ctx, m_host->open(ctx, name, fullName, mode));
        char start[4];
        // Whether another file exists is none of the job's business either.
        if (!ps_is_file(file.get()) || ps_file_read(ctx, ps_as_file(file.get()), start, 4) != rip::rip_status::ok ||
            CDistillerFontMap::getKind({start, 4}) == CDistillerFontMap::eUnsupported ||
            failed(ps_file_rewind(ctx, ps_as_file(file.get()))))
            return rip::rip_status::undefinedfilename;
        return file.release();
    }
    rip::rip_status status(rip::rip_context*, std::string_view, rip::fs_status&) override {
        return rip::rip_status::undefinedfilename;
    }

private:
    std::unique_ptr<rip::fs_volume> m_host;
};

constexpr const char* base35Names[] = {"AvantGarde-Book",
                                       "AvantGarde-BookOblique",
                                       "AvantGarde-Demi",
                                       "AvantGarde-DemiOblique",
                                       "Bookman-Demi",
                                       "Bookman-DemiItalic",
                                       "Bookman-Light",
                                       "Bookman-LightItalic",
                                       "Courier",
                                       "Courier-Bold",
                                       "Courier-Oblique",
                                       "Courier-BoldOblique",
                                       "Helvetica",
                                       "Helvetica-Bold",
                                       "Helvetica-Oblique",
                                       "Helvetica-BoldOblique",
                                       "Helvetica-Narrow",
                                       "Helvetica-Narrow-Bold",
                                       "Helvetica-Narrow-Oblique",
                                       "Helvetica-Narrow-BoldOblique",
                                       "NewCenturySchlbk-Roman",
                                       "NewCenturySchlbk-Bold",
                                       "NewCenturySchlbk-BoldItalic",
                                       "NewCenturySchlbk-Italic",
                                       "Palatino-Roman",
                                       "Palatino-Italic",
                                       "Palatino-Bold",
                                       "Palatino-BoldItalic",
                                       "Symbol",
                                       "Times-Roman",
                                       "Times-Bold",
                                       "Times-Italic",
                                       "Times-BoldItalic",
                                       "ZapfChancery-MediumItalic",
                                       "ZapfDingbats"};

} // namespace

bool isFontFileName(const CEDLString& name) {
    return !name.empty() && name != "." && name != ".." &&
           name.find_first_of(std::string_view("/\\\0", 3)) == name.npos;
}

void stripLineBreaks(CEDLString& name) {
    std::erase_if(name, [](char c) { return c == '\r' || c == '\n'; });
}

void installFontLoader(CDrunInstance& engine, const CEDLString& name, const CEDLString& path, int32_t faceIndex,
                       bool isType1) {
    IEDLClassFactory* factory = engine.getSession()->getFactory();
    const CEDLString fileName = hexEncode(name), file = "%tscfont%" + fileName;
    const CEDLString loader = "currentglobal true setglobal\n" +
                              (isType1 ? makeString(file) + " (r) file /PFBDecode filter cvx exec\n"
                                       : makeOpenTypeLoader(name, file, faceIndex)) +
                              "setglobal\n";
    CEDLFS& files = engine.getFontFiles();
    files.setStreamForFile(IInputStream::createFromMemory(factory, loader.data(), std::ssize(loader), true, false),
                           name);
    files.setStreamForFile(IInputStream::createFromFile(factory, path), fileName);
}

void installFontMap(CDrunInstance& engine, const CEDLString& directory) {
    const CFontMap map(engine.getSession()->getFactory(),
                       directory + (directory.ends_with('/') ? "FontMap" : "/FontMap"));
    for (const auto& [name, font] : map.getFonts())
        installFontLoader(engine, name, font.path, font.faceIndex, false);
}

rip::fs_device getHostFontDevice() {
    return {.name = "%os%",
            .mount = [](rip::rip_context* ctx, const rip::fs_device& device,
                        rip::rip_status* error) -> std::unique_ptr<rip::fs_volume> {
                std::unique_ptr<rip::fs_volume> host = os_mount_readonly(ctx, device, error);
                return host ? std::make_unique<CHostFontVolume>(std::move(host)) : nullptr;
            },
            .parameter = "/",
            .searchable = false};
}

// ----- the standard fonts' replacements

shared_ptr<CDrunBase35Fonts> CDrunBase35Fonts::create(const shared_ptr<DrunVexa::IDrunVexa>& root) {
    if (!root)
        throwError(errBadArguments);
    return new CRCObjectSingle<CDrunBase35Fonts>(root);
}

CDrunBase35Fonts::CDrunBase35Fonts(const shared_ptr<DrunVexa::IDrunVexa>& root) : m_fontSource(root) {
    for (const char* name : base35Names)
        m_replacements[name] = {};
}

CDrunBase35Fonts::~CDrunBase35Fonts() = default;

void CDrunBase35Fonts::setReplacement(const CEDLString& baseName, const CEDLString& fontName) {
    if (baseName.empty())
        throwError(errBadArguments);
    const auto place = m_replacements.find(baseName);
    if (place == m_replacements.end())
        throwError(errBadFont, "Invalid base 35 font name");
    if (fontName.empty()) {
        place->second = {};
        return;
    }
    uint32_t faceIndex = 0;
    const shared_ptr<IDOMFontOpenType> font = m_fontSource->getFontStream(fontName, faceIndex);
    CEDLString postScriptName, fullName;
    IFontLibrary::create(m_fontSource.get())->getFontNames(font->getFontSource(), faceIndex, postScriptName, fullName);
    stripLineBreaks(postScriptName);
    stripLineBreaks(fullName);
    if (fontName != postScriptName && fontName != fullName)
        throwError(errGeneral, "Internal Error: unexpected font name");
    const CEDLString& otherName = fontName == postScriptName ? fullName : postScriptName;
    place->second = {fontName, otherName == fontName ? CEDLString() : otherName};
}

CEDLString CDrunBase35Fonts::getReplacement(const CEDLString& baseName) const {
    const auto found = m_replacements.find(baseName);
    return found == m_replacements.end() ? CEDLString() : found->second.name;
}

bool CDrunBase35Fonts::isReplacement(const CEDLString& baseName, const CEDLString& fontName) const {
    const auto found = m_replacements.find(baseName);
    return found != m_replacements.end() && (found->second.name == fontName || found->second.otherName == fontName);
}

} // namespace DIZ
