/*
 * Makes the host's font files available to an engine instance and to the PDF reader. For an
 * instance, installFontLoader stores two files: a small PostScript program under the font's name,
 * and the font itself under the hex digits of that name, where the program opens it. A separate
 * read-only device opens host files directly, but only those that begin like a font. For the PDF
 * reader, CHostFonts reads a font map at the first request, then finds fonts by exact name or by
 * letters and digits alone, and returns their bytes.
 */
#include "drun/fontloaders.h"

#include "drun/distillersettings.h"

#include "controller/values/edlbuffer.h"
#include "controller/attempt.h"
#include "controller/edlerror.h"
#include "controller/hostservices.h"

#include <algorithm>
#include <cctype>
#include <utility>

namespace DrunVexa {

// The argument must have exactly four bytes, since the comparison includes the length. The first
// signature begins with a zero byte, so its length has to be given or the literal would count as
// empty.
CDistillerFontMap::eFontKind CDistillerFontMap::getKind(std::string_view start) {
    if (start == std::string_view("\0\1\0\0", 4) || start == "OTTO" || start == "true" || start == "ttcf")
        return eOpenType;
    // Only the binary PFB form is recognised as Type 1; a font that starts with the text `%!` is
    // unsupported.
    return start.starts_with("\x80\x01") ? eType1 : eUnsupported;
}

} // namespace DrunVexa

namespace DIZ {

namespace {

using DrunVexa::CDistillerFontMap;

// Hex digits keep parentheses and backslashes in a name from ending or changing the PostScript
// string: `A(b` becomes `<412862>`.
CEDLString makeString(const CEDLString& bytes) { return "<" + hexEncode(bytes) + ">"; }

// A font that `composefont` is about to use becomes a CIDFont; an installed font doesn't hide a built-in one.
CEDLString makeOpenTypeLoader(const CEDLString& name, const CEDLString& file, int32_t faceIndex) {
    const CEDLString key = makeString(name) + " cvn", builtIn = makeString("%font%" + name);
    // Of the font's character maps the engine gets the one for all of Unicode, else that for its first plane.
    const CEDLString options =
        " /File " + makeString(file) + (faceIndex < 0 ? "" : " /Index " + std::to_string(faceIndex)) +
        " /EnumCMaps { [ 16#3000A 16#30001 ] { 2 copy known { exch pop exit } { pop } ifelse } forall } bind\n";
    // `where` leaves the dictionary that holds TSCFontCIDSystemInfo below the key, and `3 -1 roll`
    // lifts it over key and mark so that its value can be fetched. Without that entry the built-in
    // file is looked for: `status` pushes four values and true, the four are popped, and the file
    // is run. Only if there is none is the host's font defined.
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
        // Any mode bit besides reading is refused before the host's volume is asked.
        if (mode & ~uint32_t(rip::mode_read))
            return rip::rip_status::invalidfileaccess;
        // The holder gives the file up on each early return; release() hands it to the caller on
        // success.
        rip::ps_holder file(ctx, m_host->open(ctx, name, fullName, mode));
        char start[4];
        // Whether another file exists is none of the job's business either.
        if (!ps_is_file(file.get()) || ps_file_read(ctx, ps_as_file(file.get()), start, 4) != rip::rip_status::ok ||
            CDistillerFontMap::getKind({start, 4}) == CDistillerFontMap::eUnsupported ||
            failed(ps_file_rewind(ctx, ps_as_file(file.get()))))
            return rip::rip_status::undefinedfilename;
        return file.release();
    }
    // Even a font that open would accept is denied here, so existence and size can't be learned
    // this way.
    rip::rip_status status(rip::rip_context*, std::string_view, rip::fs_status&) override {
        return rip::rip_status::undefinedfilename;
    }

private:
    std::unique_ptr<rip::fs_volume> m_host;
};

// Returns the name in small letters, without the blanks and punctuation of ASCII.
CEDLString getLetters(const CEDLString& name) {
    CEDLString letters;
    // The unsigned type matters, as std::isalnum and std::tolower are undefined for negative
    // values. Bytes from 0x80 on are kept, so a name in another script doesn't become empty.
    // `Arial-Bold MT` gives `arialboldmt`.
    for (const unsigned char c : name)
        if (c >= 0x80 || std::isalnum(c))
            letters += char(std::tolower(c));
    return letters;
}

} // namespace

bool isFontFileName(const CEDLString& name) {
    // Dots within a name are allowed, as in `a.b`; only the whole names `.` and `..` are refused.
    // The zero byte is searched for too, hence the explicit length.
    return !name.empty() && name != "." && name != ".." &&
           name.find_first_of(std::string_view("/\\\0", 3)) == name.npos;
}

void stripLineBreaks(CEDLString& name) {
    std::erase_if(name, [](char c) { return c == '\r' || c == '\n'; });
}

void installFontLoader(CDrunInstance& engine, const CEDLString& name, const CEDLString& path, int32_t faceIndex,
                       bool isType1) {
    IEDLClassFactory* factory = engine.getSession()->getFactory();
    // The name `Ab` gives the file `%tscfont%4162`, so no character of the font's name can disturb
    // the path.
    const CEDLString fileName = hexEncode(name), file = "%tscfont%" + fileName;
    // `currentglobal` leaves the old allocation mode on the stack for the last `setglobal`. What
    // runs in between must leave the stack as it was.
    const CEDLString loader = "currentglobal true setglobal\n" +
                              (isType1 ? makeString(file) + " (r) file /PFBDecode filter cvx exec\n"
                                       : makeOpenTypeLoader(name, file, faceIndex)) +
                              "setglobal\n";
    CEDLFS& files = engine.getFontFiles();
    files.setStreamForFile(IInputStream::createFromMemory(factory, loader.data(), std::ssize(loader), true, false),
                           name);
    files.setStreamForFile(IInputStream::createFromFile(factory, path), fileName);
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

// ----- the fonts of a font map

CHostFonts::CHostFonts(IEDLClassFactory* factory, std::function<CEDLString()> getFontMapPath,
                       const shared_ptr<CDrunBase35Fonts>& base35Fonts)
    : m_factory(factory), m_getFontMapPath(std::move(getFontMapPath)), m_base35Fonts(base35Fonts) {}

void CHostFonts::readMap() {
    if (!m_getFontMapPath)
        return;
    // The function is taken out before it is called. If making the map throws, it isn't tried
    // again, and later requests find no fonts.
    m_fonts = CFontMap(m_factory, std::exchange(m_getFontMapPath, nullptr)()).getFonts();
    // emplace keeps the first entry, so of `Arial Bold` and `Arial-Bold` the one that sorts first
    // wins. Names without letters or digits are left out, or they would all match each other.
    for (const auto& [name, font] : m_fonts)
        if (const CEDLString letters = getLetters(name); !letters.empty())
            m_fontsByLetters.emplace(letters, font);
}

std::vector<uint8_t> CHostFonts::read_font(const std::string& name) {
    try {
        readMap();
        auto found = m_fonts.find(name);
        if (found == m_fonts.end() && (found = m_fontsByLetters.find(getLetters(name))) == m_fontsByLetters.end())
            return {};
        CEDLBuffer file;
        dizReadWholeFile(found->second.path, file);
        std::vector<uint8_t> bytes(file.data(), file.data() + file.length());
        // A collection begins with the offsets of its fonts.
        constexpr ptrdiff_t offsets = 12, size = 4;
        // The chosen face's offset is copied over the first, so a reader that takes the first font
        // gets the right one. For face 2 the bytes at 12 + 4 * 2 = 20 go to 12. Index 0, a
        // negative index, or one whose entry lies behind the file's end changes nothing.
        if (const ptrdiff_t own = offsets + size * found->second.faceIndex;
            own > offsets && own + size <= std::ssize(bytes))
            std::copy_n(bytes.begin() + own, size, bytes.begin() + offsets);
        return bytes;
    } catch (const IEDLError& error) { // another font is taken
        if (isFatal(error))
            throw;
        return {};
    }
}

std::string CHostFonts::base35_replacement(const std::string& name) const {
    return m_base35Fonts ? m_base35Fonts->getReplacement(name) : CEDLString();
}

} // namespace DIZ
