/*
 * Reads the PostScript name and the full name of fonts with FreeType. The overload for a path
 * opens one face of the file after another and passes it to the overload for a face, which takes
 * the first usable record for either name and otherwise falls back on the names that the face
 * itself gives.
 */
#include "common/libfont/fontnames.h"

#include "common/libfont/face.h"
#include "controller/attempt.h"
#include "controller/edlerror.h"
#include "controller/text/textencoding.h"

#include FT_SFNT_NAMES_H

#include <memory>

namespace DIZ {

CFontNames readFontNames(FT_Face face) {
    constexpr FT_UShort fullNameId = 4, postScriptNameId = 6, macintosh = 1, windows = 3, english = 0x409;
    CFontNames names;
    const FT_UInt count = FT_Get_Sfnt_Name_Count(face);
    for (FT_UInt i = 0; i < count; ++i) {
        FT_SfntName name;
        if (FT_Get_Sfnt_Name(face, i, &name))
            throwError(errFontProcessing);
        CEDLString& target = name.name_id == postScriptNameId ? names.postScriptName : names.fullName;
        // Records of other kinds were given the full name as target above and are dropped here. A
        // name already found is kept, so the first usable record wins.
        if ((name.name_id != postScriptNameId && name.name_id != fullNameId) || !target.empty())
            continue;
        CEDLWString text;
        if (name.platform_id == macintosh && name.encoding_id == 0 && name.language_id == 0)
            target.assign(reinterpret_cast<const char*>(name.string), name.string_len);
        else if (name.platform_id == windows && name.encoding_id == 1 && name.language_id == english &&
                 dizUtf16BytesToWide(name.string, name.string_len, text))
            target = dizWideToUtf8String(text);
    }
    if (names.fullName.empty()) {
        if (!face->family_name || !face->style_name)
            throwError(errFontProcessing);
        names.fullName = CEDLString(face->family_name) + face->style_name;
    }
    const char* own = count == 0 ? FT_Get_Postscript_Name(face) : nullptr;
    if (names.postScriptName.empty())
        names.postScriptName = own ? own : names.fullName;
    return names;
}

std::vector<CFontNames> readFontNames(const CEDLString& path) {
    const shared_ptr<CFreeTypeLibrary> library = new CRCObjectSingle<CFreeTypeLibrary>;
    std::vector<CFontNames> all;
    // The number of faces is known only once the first is open, so the count starts at 1.
    for (FT_Long index = 0, count = 1; index < count; ++index) {
        FT_Face face = nullptr;
        if (FT_New_Face(library->handle, path.c_str(), index, &face))
            break;
        // Closes the face at the end of each round, before the library that it belongs to goes.
        const std::unique_ptr<FT_FaceRec_, decltype(&FT_Done_Face)> held(face, FT_Done_Face);
        count = face->num_faces;
        try {
            all.push_back(readFontNames(face));
        } catch (const IEDLError& error) {
            if (isFatal(error))
                throw;
            break;
        }
    }
    return all;
}

} // namespace DIZ
