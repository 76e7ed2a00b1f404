#include "drunvexa/distiller/distillerfonts.h"

#include "common/libfont/fontlibrary.h"
#include "controller/attempt.h"
#include "controller/edlerror.h"
#include "controller/hostservices.h"
#include "drun/fontloaders.h"

#include <algorithm>

using namespace DIZ;

namespace DrunVexa {

namespace {

// clang-format off
constexpr std::string_view builtInFonts[] = {
    "Aavasaksa-Book", "Aavasaksa-BookOblique", "Aavasaksa-Demi", "Aavasaksa-DemiOblique", "AvantGarde-Book",
    "AvantGarde-BookOblique", "AvantGarde-Demi", "AvantGarde-DemiOblique", "Bookman-Demi", "Bookman-DemiItalic",
    "Bookman-Light", "Bookman-LightItalic", "Courier", "Courier-Bold", "Courier-BoldOblique", "Courier-Oblique",
    "Helsinki", "Helsinki-Bold", "Helsinki-BoldOblique", "Helsinki-Narrow", "Helsinki-Narrow-Bold",
    "Helsinki-Narrow-BoldOblique", "Helsinki-Narrow-Oblique", "Helsinki-Oblique", "Helvetica", "Helvetica-Bold",
    "Helvetica-BoldOblique", "Helvetica-Narrow", "Helvetica-Narrow-Bold", "Helvetica-Narrow-BoldOblique",
    "Helvetica-Narrow-Oblique", "Helvetica-Oblique", "NewCenturySchlbk-Bold", "NewCenturySchlbk-BoldItalic",
    "NewCenturySchlbk-Italic", "NewCenturySchlbk-Roman", "Palatino-Bold", "Palatino-BoldItalic", "Palatino-Italic",
    "Palatino-Roman", "Paltamo-Bold", "Paltamo-BoldItalic", "Paltamo-Italic", "Paltamo-Roman", "Puumala-Demi",
    "Puumala-DemiItalic", "Puumala-Light", "Puumala-LightItalic", "Savonlinna", "Savonranta-MediumItalic", "Lumetor",
    "Symbol", "Times-Bold", "Times-BoldItalic", "Times-Italic", "Times-Roman", "Turku-Bold", "Turku-BoldItalic",
    "Turku-Italic", "Turku-Roman", "Uusikaarlepyy-Bold", "Uusikaarlepyy-BoldItalic", "Uusikaarlepyy-Italic",
    "Uusikaarlepyy-Roman", "ZapfChancery-MediumItalic", "ZapfDingbats",
};
// clang-format on

CDistillerFontMap::eFontKind getFontKind(const shared_ptr<IInputStream>& stream) {
    try {
        stream->open();
    } catch (const IEDLError& error) {
        if (isFatal(error))
            throw;
        throwError(errIO, "Error creating font stream from file");
    }
    char start[4];
    const uint32_t count = IInputStream::readFully(stream, start, sizeof start);
    stream->close();
    return CDistillerFontMap::getKind({start, count});
}

} // namespace

void addFontFile(IEDLClassFactory* factory, const CEDLString& path, CDistillerFontMap& map) {
    const CEDLString fullPath = dizGetFullPath(path);
    const shared_ptr<IInputStream> stream = IInputStream::createFromFile(factory, fullPath);
    const CDistillerFontMap::eFontKind kind = getFontKind(stream);
    if (kind == CDistillerFontMap::eUnsupported)
        throwError(errIO, "Unsupported font type");
    const shared_ptr<IDOMFontSource> source = IDOMFontSourceFromStream::create(factory, stream);
    const shared_ptr<IFontLibrary> library = IFontLibrary::create(factory);
    for (int32_t face = 0; face <= UINT16_MAX; ++face) {
        CEDLString postScriptName, fullName;
        try {
            library->getFontNames(source, uint32_t(face), postScriptName, fullName);
        } catch (const IEDLError& error) {
            // The library tells in this way that there are no more faces. A file without any is no font.
            if (isFatal(error) || face == 0)
                throw;
        }
        stripLineBreaks(postScriptName);
        stripLineBreaks(fullName);
        if (postScriptName.empty() || (fullName.empty() && kind == CDistillerFontMap::eOpenType))
            return;
        map.addEntry(postScriptName, {fullPath, face, kind});
        if (kind == CDistillerFontMap::eType1)
            return;
        map.addEntry(fullName, {fullPath, face, kind});
    }
}

bool isBuiltInFont(const CEDLString& name) { return std::ranges::count(builtInFonts, name) != 0; }

} // namespace DrunVexa
