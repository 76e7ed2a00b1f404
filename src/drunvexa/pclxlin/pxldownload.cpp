// The operators that download and remove fonts. They run in every pass, to count the font sequence.
#include "drunvexa/pclxlin/pxlparser.h"
#include "drunvexa/pclxlin/pxlsoftfont.h"

namespace DrunVexa {

namespace {

using enum ePxlAttribute;

// Appends as many bytes of the operator's block as it has announced; without a vector the block is passed over.
void readAnnouncedBytes(CPxlParser& parser, uint32_t announced, std::vector<uint8_t>* bytes,
                        std::string_view shortBlockText) {
    CPxlStream& stream = parser.stream();
    const uint32_t length = stream.readEmbeddedLength();
    if (length < announced)
        parser.fail(shortBlockText);
    if (bytes)
        stream.append(*bytes, announced);
    // The rest of the block is passed over too, so the stream ends up behind it. Of a block of 10
    // bytes with 8 announced, 8 are appended and 2 skipped.
    stream.skip(bytes ? length - announced : length);
}

// Gathers the header from as many ReadFontHeader blocks as come before EndFontHeader. If the
// number was recorded before, the blocks are still checked and passed over, but the store isn't
// changed.
void beginFontHeader(CPxlParser& parser) {
    // Every pass must count here, even if it stores nothing, or the later numbers would no longer
    // match those that the scan recorded.
    const int64_t sequence = ++parser.session.fontSequence;
    const bool isNew = parser.fonts.isNew(sequence);
    const CEDLString name = parser.attributes.takeString(FontName);
    const int64_t format = parser.attributes.takeInt(FontFormat);
    parser.checkAttributesConsumed("BeginFontHeader");
    if (format != 0)
        parser.fail("BeginFontHeader: IllegalAttributeValue");
    std::vector<uint8_t> header;
    for (ePxlOperator tag = parser.readNextInGroup(); tag != ePOEndFontHeader; tag = parser.readNextInGroup()) {
        if (tag != ePOReadFontHeader)
            parser.fail("ReadFontHeader: IllegalOperatorSequence");
        const uint32_t length = parser.attributes.takeUInt(FontHeaderLength);
        parser.checkAttributesConsumed("ReadFontHeader");
        readAnnouncedBytes(parser, length, isNew ? &header : nullptr,
                           "ReadFontHeader: IllegalAttributeValue - Header Length");
    }
    parser.checkAttributesConsumed("EndFontHeader");
    if (!isNew)
        return;
    if (header.empty())
        parser.fail("ReadFontHeader: InvalidOperatorSequence - No header data");
    parser.fonts.addFont(sequence, name, header);
}

// The characters of a font that isn't there are dropped.
void beginChar(CPxlParser& parser) {
    // BeginChar takes no number of its own, so the font is looked up as of the last operator that
    // was counted.
    CPxlSoftFont* font =
        parser.fonts.findDownloadedFont(parser.attributes.takeString(FontName), parser.session.fontSequence);
    parser.checkAttributesConsumed("BeginChar");
    for (ePxlOperator tag = parser.readNextInGroup(); tag != ePOEndChar; tag = parser.readNextInGroup()) {
        if (tag != ePOReadChar)
            parser.fail(font ? "ReadChar: InvalidOperatorSequence" : "BeginChar: IllegalOperatorSequence");
        // The number is taken before the font is considered, so the characters of an absent font
        // count as well and all passes stay in step.
        const int64_t sequence = ++parser.session.fontSequence;
        const int64_t code = parser.attributes.takeInt(CharCode);
        const uint32_t size = parser.attributes.takeUInt(CharDataSize);
        parser.checkAttributesConsumed("ReadChar");
        // The block isn't read in this case, so its length isn't compared with the announced size
        // either.
        if (!font || !parser.fonts.isNew(sequence))
            continue;
        std::vector<uint8_t> data;
        readAnnouncedBytes(parser, size, &data, "ReadChar: IllegalAttributeValue - Header Length");
        parser.fonts.addCharacter(sequence, *font, code, std::move(data));
    }
    parser.checkAttributesConsumed("EndChar");
}

void removeFont(CPxlParser& parser) {
    const int64_t sequence = ++parser.session.fontSequence;
    // The scan looks the font up before its removal is recorded. A replay may get a different
    // answer, as the removal is known by then, but isNew() keeps it from acting on it.
    CPxlSoftFont* font = parser.fonts.findDownloadedFont(parser.attributes.takeString(FontName), sequence);
    if (font && parser.fonts.isNew(sequence))
        parser.fonts.removeFont(sequence, *font);
}

} // namespace

CPxlOperators getDownloadOperators() {
    // RemoveFont alone has ePxlChecked here. Its handler, unlike the other two, doesn't call
    // checkAttributesConsumed() itself.
    static constexpr CPxlOperatorInfo rows[] = {
        {ePOBeginFontHeader, "BeginFontHeader", ePxlScanned, beginFontHeader},
        {ePOBeginChar, "BeginChar", ePxlScanned, beginChar},
        {ePORemoveFont, "RemoveFont", ePxlScanned | ePxlChecked, removeFont},
    };
    return rows;
}

} // namespace DrunVexa
