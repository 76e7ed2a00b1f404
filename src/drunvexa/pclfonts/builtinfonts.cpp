/*
 * A font name leads to a table row, the row to a file, and the file to bytes that the process
 * keeps and hands out as memory streams. CBuiltInFace opens such a font and turns characters into
 * glyphs, and it remembers each answer. The bytes are shared by all faces and guarded by a lock,
 * while the glyph map belongs to one face and has no lock.
 */
#include "drunvexa/pclfonts/builtinfonts.h"

#include "common/libfont/fontlibrary.h"
#include "controller/edlerror.h"
#include "controller/losses.h"
#include "dom/resources/domfontopentype.h"
#include "platform/embed.h"
#include "platform/paths.h"

#include <algorithm>
#include <cstdio>
#include <mutex>

EMBED_FILE(printerFaces, "faces.bin")

using namespace DIZ;

namespace DrunVexa {

namespace {

// Each is packed by zlib.
constexpr struct {
    std::string_view file;
    uint32_t offset, length;
} ownFaces[] = {
#include "../data/pcl/faces.inc"
};

shared_ptr<IInputStream> openFaceFile(IEDLClassFactory* factory, std::string_view file) {
    // Our own faces come first. Any other name is taken as that of an OpenType file in the base
    // font folder.
    for (const auto& face : ownFaces) {
        if (face.file != file)
            continue;
        const uint8_t* packed = embedded_printerFaces().data() + face.offset;
        return IInputStream::createFlateDecoder(
            factory, IInputStream::createFromMemory(factory, packed, face.length, false, false), false);
    }
    return IInputStream::createFromFile(factory,
                                        platform::join_path(platform::base_font_folder, CEDLString(file) + ".otf"));
}

// A file is read once in a process, and then stays.
const CEDLString& getFaceBytes(IEDLClassFactory* factory, std::string_view file) {
    static std::mutex lock;
    // The keys only view their text, so the names passed in must last as long as the process, as
    // those in the font table do.
    static std::map<std::string_view, CEDLString> files;
    const std::lock_guard guard(lock);
    // This adds an empty entry for a new file. If the read fails, the entry stays empty and the
    // next call tries again. Entries of a map don't move, so the returned reference stays valid
    // after the lock is released.
    CEDLString& bytes = files[file];
    if (bytes.empty()) {
        const shared_ptr<IInputStream> stream = openFaceFile(factory, file);
        CEDLString read;
        if (!IInputStream::readAllToString(stream, read) || read.empty())
            throwError(errFontNotFound, CEDLString(file));
        bytes = std::move(read);
    }
    return bytes;
}

} // namespace

shared_ptr<IInputStream> findBuiltInPclFontByName(IEDLClassFactory* factory, std::string_view name) {
    const CBuiltInFontRow* row = findBuiltInFontRow(name);
    if (!row)
        throwError(errFontNotFound);
    const CEDLString& bytes = getFaceBytes(factory, row->file);
    return IInputStream::createFromMemory(factory, bytes.data(), int64_t(bytes.size()), false, false);
}

void reportMissingCharacter(uint16_t character) {
    constexpr CLossKind lostCharacter{"character is missing from the built-in font that was chosen for it",
                                      "characters are missing from the built-in fonts that were chosen for them"};
    if (toTextCharacter(character) == U' ')
        return;
    char name[16];
    std::snprintf(name, sizeof name, "U+%04X", unsigned(character));
    reportLoss(lostCharacter, name);
}

// Returns a character that looks the same and that every text font has, or the character itself.
static uint16_t getCommonTwin(uint16_t character) {
    constexpr std::pair<uint16_t, uint16_t> twins[] = {{0x02CB, '`'}, {0x22C5, 0x00B7}, {0x223C, '~'}};
    const auto found = std::ranges::find(twins, character, &std::pair<uint16_t, uint16_t>::first);
    return found == std::end(twins) ? character : found->second;
}

static shared_ptr<IDOMFontOpenType> makeFont(IEDLClassFactory* factory, const CBuiltInFontRow& row) {
    IDOMFontOpenType::Data data;
    data.fontSource = IDOMFontSourceFromStream::create(factory, findBuiltInPclFontByName(factory, row.name));
    data.embedded = true; // Whoever reads a written document doesn't have the printer's faces.
    return IDOMFontOpenType::createFromData(factory, data);
}

// The face keeps a reference to the row, which must outlive it.
CBuiltInFace::CBuiltInFace(IEDLClassFactory* factory, const CBuiltInFontRow& row)
    : m_row(row), m_font(makeFont(factory, row)), m_library(IFontLibrary::create(factory)),
      m_encoding(IBuiltInSymbolSet::find(row.symbolSet)) {}

CBuiltInFace::~CBuiltInFace() = default;

const CBuiltInFace::CGlyph& CBuiltInFace::findGlyph(uint16_t character) {
    const auto known = m_glyphs.find(character);
    // The answer for a character that the font lacks is stored as well, so it is looked up only
    // once.
    return known != m_glyphs.end() ? known->second : m_glyphs.emplace(character, lookUp(character)).first->second;
}

CBuiltInFace::CGlyph CBuiltInFace::lookUp(uint16_t character) const {
    constexpr uint16_t codeCount = 256;
    if (character == 0 || character == undefinedCharacter)
        return {};
    // The files of fonts with their own encoding map its codes.
    uint16_t code = character;
    if (m_encoding && character < codeCount) {
        // The file is asked for the code, while the text of the run gets the Unicode value.
        character = m_encoding->mapToUnicode(code);
    } else if (m_encoding) {
        // This turns a Unicode value back into a code: where the symbol set maps 0x61 to U+03B1, a
        // request for U+03B1 stops at 0x61. Without a match the code ends at 256.
        code = 0;
        while (code < codeCount && m_encoding->mapToUnicode(code) != character)
            ++code;
    }
    uint16_t index = m_library->getGlyphForUnicode(m_font, 0, code);
    // Only the code is swapped for its twin. For U+223C the glyph can be that of the tilde, but
    // the character for the text is still derived from U+223C.
    if (index == 0 && !m_encoding)
        index = m_library->getGlyphForUnicode(m_font, 0, getCommonTwin(code));
    if (index == 0)
        return {};
    return {index, toTextCharacter(character), m_library->getGlyphMetrics(m_font, 0, index).advance};
}

} // namespace DrunVexa
