// Downloaded Intellifont fonts. A glyph is made at its first use, because a compound may come before its components.
#include "drunvexa/pcl5in/fonts/faces.h"

#include "drunvexa/pcl5in/device/path.h"
#include "drunvexa/pcl5in/fonts/intellifontoutline.h"
#include "drunvexa/pcl5in/fonts/type3face.h"

#include "common/libfont/glyphnames.h"
#include "dom/paint/dombrush.h"
#include "dom/nodes/domgroup.h"
#include "dom/nodes/dompath.h"

#include <set>

using namespace DIZ;

namespace DrunVexa::pcl5 {

namespace {

// Both limits also end a compound that contains itself.
constexpr int maxCompoundDepth = 4;
// The limit is tested before a path is added, so a glyph can reach 65 paths. The empty path that
// each compound adds for itself counts, too.
constexpr size_t maxComponents = 64;

struct Component {
    uint16_t character;
    Point offset;
};

// A character has contours or components.
struct IntellifontCharacter {
    // A compound has no contours here, but its outline still holds its advance, so that buildGlyph
    // reads the advance of both kinds from one place.
    IntellifontOutline outline;
    std::vector<Component> components = {};
};

// The advance is at 0, the count of components at 2, and the records start at 4, so the second one
// is at 4 + 1 * 6 = 10. The vertical offset changes its sign because outlines have y up: a stored
// -20 moves the component up by 20 units.
IntellifontCharacter readCompound(const CDownload& data) {
    constexpr size_t headerSize = 4, recordSize = 6;
    IntellifontCharacter compound{{{}, double(data.u16(0))}};
    for (size_t i = 0; i < data.u8(2); ++i) {
        const CDownload record = data.bytes(headerSize + i * recordSize, recordSize);
        compound.components.push_back({record.u16(0), {double(record.s16(2)), double(-record.s16(4))}});
    }
    return compound;
}

class CPcl5Intellifont : public CPcl5Type3Face {
public:
    CPcl5Intellifont(const shared_ptr<IDrunVexa>& root, const SoftFontHeader& header)
        : CPcl5Type3Face(root, header.info), m_unitsPerEm(header.bytes.u16(64)) {
        constexpr uint8_t unboundType = 10, typeWithComplement = 11;
        // Widths, offsets and outlines are all divided by this value, so a zero has to end the
        // construction before the first division below.
        if (m_unitsPerEm == 0)
            refuseDownload();
        if (header.fontType == unboundType)
            m_info.indexing = eIndexing::msl;
        if (header.fontType == typeWithComplement)
            m_info.complement = header.bytes.u64(78);
        // m_unitsPerEm is a double, so these divisions keep their fractions: a pitch of 500 with
        // 1000 units makes 0.5 em. The sign of the underline's distance is dropped.
        setColumnWidth(header.pitch / m_unitsPerEm);
        m_info.underlineDistance = std::abs(header.bytes.s8(30)) / m_unitsPerEm;
    }

    FacePtr clone() const override { return std::make_shared<CPcl5Intellifont>(*this); }

    // A missing glyph is built here from the stored character, and the base class then answers
    // from m_glyphs. A character that was never downloaded goes to the base class as it is.
    Pcl5Character mapCharacter(uint16_t character, eTextPath path) override {
        if (!m_glyphs.findGlyph(character) && m_characters.contains(character))
            buildGlyph(character);
        return CPcl5Type3Face::mapCharacter(character, path);
    }

    void downloadCharacter(uint16_t character, ByteSpan bytes) override {
        constexpr uint8_t intellifontFormat = 10, contourClass = 3, compoundClass = 4;
        const CDownload download(bytes);
        const uint8_t dataClass = download.u8(3);
        if (download.u8(0) != intellifontFormat || download.u8(1) != 0 ||
            (dataClass != contourClass && dataClass != compoundClass))
            refuseDownload();
        // The byte at 2 gives a size that starts with that byte itself. With the value 2, the data
        // begins at 4, right after the class.
        const CDownload data = download.from(download.u8(2) + 2u);
        // The new character is read completely before the map is touched, so data that is refused
        // leaves the earlier character and its glyph in place.
        m_characters.insert_or_assign(character, dataClass == compoundClass
                                                     ? readCompound(data)
                                                     : IntellifontCharacter{readIntellifontOutline(data)});
        forgetGlyphsWith(character);
    }
    // Compounds that used the character lose their glyphs, too. At their next use they are built
    // again without it.
    void deleteCharacter(uint16_t character) override {
        if (m_characters.erase(character))
            forgetGlyphsWith(character);
    }

private:
    // Nothing records which compound uses which component, so all built compounds are dropped with
    // the changed character. Otherwise they would go on showing its old outline. The set is
    // emptied in the same step, and buildGlyph fills it again.
    void forgetGlyphsWith(uint16_t character) {
        m_glyphs.removeGlyph(character);
        for (const uint16_t compound : std::exchange(m_builtCompounds, {}))
            m_glyphs.removeGlyph(compound);
    }

    // Each component is filled on its own, whichever way its contours run.
    void addOutlines(uint16_t character, const Matrix& toEms, int depth, std::vector<CPcl5Path>& paths) const {
        const auto found = m_characters.find(character);
        // A component that hasn't been downloaded is left out, and the rest of the compound is
        // still drawn. The depth starts at 0, so five levels are read at most.
        if (found == m_characters.end() || depth > maxCompoundDepth || paths.size() > maxComponents)
            return;
        // This reference is valid only until the vector grows. The recursion below adds paths, so
        // the character's own contours have to be finished before it.
        CPcl5Path& path = paths.emplace_back();
        for (const std::vector<Point>& contour : found->second.outline.contours) {
            if (contour.size() < 2)
                continue;
            path.moveTo(contour[0], toEms);
            for (const Point& point : std::span(contour).subspan(1))
                path.lineTo(point, toEms);
        }
        // The offset is in design units, so it goes in front of the scaling to ems. The matrix
        // handed down already has the offsets of the enclosing compounds, so nested offsets add
        // up.
        for (const Component& component : found->second.components)
            addOutlines(component.character, concat(translation(component.offset.x, component.offset.y), toEms),
                        depth + 1, paths);
    }

    // The character must be in m_characters, which mapCharacter checks first. The advance comes
    // from the character itself and never from its components.
    void buildGlyph(uint16_t character) {
        IEDLClassFactory* factory = m_root.get();
        std::vector<CPcl5Path> paths;
        addOutlines(character, {1 / m_unitsPerEm, 0, 0, 1 / m_unitsPerEm}, 0, paths);
        const shared_ptr<IDOMNode> content = IDOMGroup::create(factory);
        // Compounds and blank characters leave paths without points, which would make useless
        // nodes. If no path remains, the glyph gets a null drawing and only its advance counts.
        for (const CPcl5Path& path : paths)
            if (path.hasCurrentPoint())
                content->appendChild(IDOMPathNode::create(
                    factory, path.createGeometry(factory, {}, eFillNonZero, false), IDOMNullBrush::create(factory)));

        const IntellifontCharacter& source = m_characters.at(character);
        // A bound font's codes are looked up in its symbol set. Otherwise the number is taken from
        // the master symbol list, and one without a Unicode value becomes a space. The glyph's
        // name follows from this text.
        const char32_t text = m_info.isBound() ? getTextOfCode(m_info.symbolSet, character)
                                               : toTextCharacter(mslToUnicode(character).value_or(' '));
        CGlyphIdentity identity{character, text};
        getGlyphNameForUnicode(text, identity.name, false);
        m_glyphs.setGlyph(createDrawnGlyph(factory, identity, source.outline.advance / m_unitsPerEm,
                                           content->hasChildren() ? content : nullptr));
        // Only compounds are noted, because a glyph with contours of its own can't change when
        // another character does.
        if (!source.components.empty())
            m_builtCompounds.insert(character);
    }

    double m_unitsPerEm;
    std::map<uint16_t, IntellifontCharacter> m_characters;
    // The compounds whose glyphs were built since the last change of a character.
    std::set<uint16_t> m_builtCompounds;
};

} // namespace

FacePtr createIntellifontFace(const shared_ptr<IDrunVexa>& root, const CDownload& header) {
    return std::make_shared<CPcl5Intellifont>(root, SoftFontHeader(header));
}

} // namespace DrunVexa::pcl5
