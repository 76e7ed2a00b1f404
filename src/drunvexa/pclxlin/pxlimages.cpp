// Images and raster patterns. Their rows come in blocks, which stay compressed until they are drawn.
#include "drunvexa/pclxlin/pxlparser.h"

#include "common/libpack/imagecodec.h"
#include "controller/attempt.h"
#include "controller/losses.h"
#include "dom/nodes/contentdetails.h"
#include "dom/paint/domimagebrush.h"
#include "dom/nodes/dompath.h"

using namespace DIZ;

namespace DrunVexa {

namespace {

using enum ePxlAttribute;

// The values are those of the CompressMode attribute. All but jpeg are also cast to
// IDOMPCLImage::eCompression, so the order mustn't change.
enum eCompressMode : uint32_t { noCompression, runLength, jpeg, deltaRow };

constexpr int64_t longestImageSide = UINT16_MAX;

// Whoever draws a part of a run-length strip must unpack it from its start.
constexpr int32_t mostRowsOfRunLengthStrip = 256;

// Blocks of this many bytes stay in the job until somebody draws them. Rows that aren't compressed can be joined there,
// too; others must be looked at first, so the smaller blocks are copied.
constexpr uint32_t smallestPlainBlockLeftInJob = 4 * 1024, smallestBlockLeftInJob = 64 * 1024;

struct CImageFormat {
    bool indexed;
    uint8_t bitsPerComponent;
    int32_t width, height;
    Point destinationSize;
};

// Takes the attributes that images and patterns have in common. ColorDepth is an index, so the
// values 0, 1 and 2 mean 1, 4 and 8 bits per component. Both sides must be from 1 to 65535, which
// also makes the casts to int32_t exact.
CImageFormat takeImageFormat(CPxlParser& parser, const char* operatorName) {
    constexpr uint8_t depths[] = {1, 4, 8};
    CPxlAttributes& attributes = parser.attributes;
    const uint32_t mapping = attributes.takeUInt(ColorMapping), depth = attributes.takeUInt(ColorDepth);
    const int64_t width = attributes.takeInt(SourceWidth), height = attributes.takeInt(SourceHeight);
    const Point destinationSize = attributes.takeXY(DestinationSize);
    if (mapping > 1 || depth >= std::size(depths) || width < 1 || height < 1)
        parser.fail(CEDLString(operatorName) + ": IllegalAttributeValue");
    if (std::max(width, height) > longestImageSide)
        parser.fail("Image Read: Image dimensions too large");
    return {mapping == 1, depths[depth], int32_t(width), int32_t(height), destinationSize};
}

shared_ptr<IDOMColorSpace> makeImageSpace(CPxlParser& parser, const CImageFormat& format) {
    const CPxlGraphicsState& state = parser.state();
    if (!format.indexed)
        return state.colorSpace;
    if (!state.palette || state.palette->empty())
        parser.fail("Image: MissingPalette");
    // The palette needs an entry for every value that a pixel can have. With three components and
    // 4 bits that is 3 << 4 = 48 bytes. A longer palette is accepted, and only its first bytes are
    // used.
    const uint32_t size = uint32_t{state.colorSpace->getNumComponents()} << format.bitsPerComponent;
    if (state.palette->size() < size)
        parser.fail("Image: ImagePaletteTooSmall");
    return IDOMColorSpaceIndexed::createFromTable(parser.getFactory(), state.colorSpace,
                                                  CEDLVector<uint8_t>(state.palette->data(), size));
}

// Tells whether the bytes are these rows and nothing else, so that further rows can follow them.
bool holdsExactRows(std::span<const uint8_t> bytes, eCompressMode mode, uint64_t rowBytes, uint64_t rows) {
    size_t at = 0;
    uint64_t found = 0;
    switch (mode) {
    case noCompression:
        return bytes.size() == rowBytes * rows;
    case runLength:
        while (at < bytes.size()) {
            // A control byte from 0 to 127 is followed by one more literal byte than its value,
            // and one from -1 to -127 by a single byte to repeat. So 2, a, b, c, -3, d unpacks to
            // 3 + 4 = 7 bytes, and INT8_MIN stands for nothing.
            const int control = int8_t(bytes[at++]);
            if (control == INT8_MIN)
                continue;
            found += 1 + std::abs(control);
            at += control < 0 ? 1 : control + 1;
        }
        // If the data ends inside a run, the position has gone beyond the end, so the comparison
        // fails.
        return at == bytes.size() && found == rowBytes * rows;
    case deltaRow:
        // Each row starts with the length of its data in two bytes, the low one first. A row with
        // length 0 still counts as a row, and a single byte left over makes the result false.
        for (; at + 2 <= bytes.size(); ++found)
            at += 2 + bytes[at] + 256 * bytes[at + 1];
        return at == bytes.size() && found == rows;
    default:
        // JPEG data never counts as exact rows, so each of its blocks becomes a strip of its own.
        return false;
    }
}

// Reads the blocks of an image into strips. Drivers often send a block for each row, so blocks are joined where they
// can be.
class CImageReader {
public:
    CImageReader(CPxlParser& parser, const CImageFormat& format) : m_parser(parser), m_format(format) {}

    shared_ptr<IDOMImage> readImage(ePxlOperator blockTag, ePxlOperator endTag) {
        try {
            readBlocks(blockTag, endTag);
        } catch (const IEDLError& error) {
            // A job that is cut off within an image still yields a picture if the open strip has
            // rows. With a height of 100, 60 rows counted and 20 of them in the open strip, that
            // strip is set to 20 + 40 = 60 rows. Any other error goes on to the caller.
            if (isFatal(error) || m_strip.rows == 0 || !m_parser.isCutOff())
                throw;
            // The rows that haven't arrived are missing from the last strip's data, which its decoder tells.
            m_strip.rows += m_format.height - m_rowsRead;
        }
        // The last strip is still open here. As the height is at least 1 and all rows are
        // accounted for, there is at least one strip afterwards.
        finishStrip();
        return m_strips.size() == 1 ? m_strips[0] : IDOMCompositeImage::create(m_parser.getFactory(), m_strips);
    }

private:
    void readBlocks(ePxlOperator blockTag, ePxlOperator endTag) {
        for (ePxlOperator tag = m_parser.readNextInGroup(); tag != endTag; tag = m_parser.readNextInGroup()) {
            if (tag != blockTag)
                m_parser.fail("Image: IllegalOperatorSequence");
            readBlock();
        }
        if (m_rowsRead != m_format.height)
            m_parser.fail("Image: IllegalOperatorSequence: Missing image data");
    }

    // A strip is a run of joined blocks with the same compression and padding. It can grow only
    // while its data is known to end exactly at the end of a row.
    struct CStrip {
        eCompressMode mode = noCompression;
        uint8_t padMultiple = 0;
        int32_t rows = 0;
        bool canGrow = false;
        // One of the two holds the data.
        std::vector<uint8_t> bytes;
        std::vector<CJobPart> parts;
    };

    void readBlock() {
        constexpr uint32_t largestPadMultiple = 4;
        CPxlAttributes& attributes = m_parser.attributes;
        const int64_t startLine = attributes.takeInt(StartLine), rows = attributes.takeInt(BlockHeight);
        const uint32_t mode = attributes.takeUInt(CompressMode);
        const uint32_t padMultiple = attributes.takeUInt(PadBytesMultiple, largestPadMultiple);
        // A missing BlockByteLength is treated as 0, and 0 means that the length isn't compared
        // with that of the block.
        const int64_t announced = attributes.has(BlockByteLength) ? attributes.takeInt(BlockByteLength) : 0;
        // Blocks must follow each other without gaps or overlaps, and mustn't go beyond the height
        // of the image.
        if (startLine != m_rowsRead || startLine + rows > m_format.height || mode > deltaRow || padMultiple == 0 ||
            padMultiple > largestPadMultiple || announced < 0)
            m_parser.fail("Image Read: IllegalAttributeValue");
        if (!attributes.isEmpty())
            m_parser.fail("Image Read: IllegalAttribute");
        // A block without rows has its attributes checked, but its data isn't read here and no
        // strip is touched.
        if (rows < 1)
            return;
        const uint32_t length = m_parser.stream().readEmbeddedLength();
        if (announced != 0 && announced != length)
            m_parser.fail(announced < length ? "Image Read: ExtraData" : "Image Read: IllegalDataLength");
        // The colour space is made once, at the first block that has rows, so a missing or short
        // palette is reported only then.
        if (!m_space)
            m_space = makeImageSpace(m_parser, m_format);
        readRows(eCompressMode(mode), uint8_t(padMultiple), int32_t(rows), length);
    }

    void readRows(eCompressMode mode, uint8_t padMultiple, int32_t rows, uint32_t length) {
        CPxlStream& stream = m_parser.stream();
        const uint64_t rowBits = uint64_t(m_format.width) * m_space->getNumComponents() * m_format.bitsPerComponent;
        // A row is rounded up to whole bytes and then to the padding. Five pixels with three
        // components of 8 bits take 15 bytes, which a multiple of 4 turns into 16.
        const uint64_t rowBytes = ((rowBits + 7) / 8 + padMultiple - 1) / padMultiple * padMultiple;
        // A block whose length differs from that of its rows isn't plain. Joined in place, it
        // would shift all the rows behind it.
        const bool isPlain = mode == noCompression && length == rowBytes * uint64_t(rows);
        // A plain block of 5000 bytes stays in the job, while a run-length block of that size is
        // copied. Without access to the job's data, every block is copied.
        const bool staysInJob =
            stream.getReader().getData() && length >= (isPlain ? smallestPlainBlockLeftInJob : smallestBlockLeftInJob);
        // The limit only stops joining: 10 more rows don't go into a strip of 250, but a single
        // block may have more than 256.
        const bool isFull = mode == runLength && m_strip.rows + rows > mostRowsOfRunLengthStrip;
        // The last condition holds if the block and the strip keep their data in different places,
        // as a strip is either all parts or all bytes. For a strip that is still empty canGrow is
        // false, and finishStrip() then does nothing.
        if (!m_strip.canGrow || m_strip.mode != mode || m_strip.padMultiple != padMultiple || isFull ||
            staysInJob == m_strip.parts.empty())
            finishStrip();
        uint64_t arrived;
        if (staysInJob) {
            const int64_t start = stream.position();
            arrived = uint64_t(stream.getReader().skip(length));
            m_strip.parts.push_back({start, start + int64_t(arrived)});
            m_strip.canGrow = isPlain;
        } else {
            arrived = stream.getReader().append(m_strip.bytes, length);
            // Only the new bytes are examined. Those before them passed the same test, or the
            // strip would have been finished above.
            m_strip.canGrow = holdsExactRows(std::span(m_strip.bytes).last(arrived), mode, rowBytes, uint64_t(rows));
        }
        m_strip.mode = mode;
        m_strip.padMultiple = padMultiple;
        m_strip.rows += rows;
        m_rowsRead += rows;
        // This comes after the strip and the row count have been updated, because readImage()
        // needs both to keep the part of the image that has arrived.
        if (arrived < length)
            m_parser.fail("Unexpected EOF");
    }

    void finishStrip() {
        // The exchange leaves an empty strip that can't grow, so the next block starts afresh,
        // even if an error is thrown below.
        CStrip strip = std::exchange(m_strip, {});
        if (strip.rows == 0)
            return;
        IEDLClassFactory* const factory = m_parser.getFactory();
        shared_ptr<IInputStream> data;
        // Data that was left in the job is read from there through a stream over its parts. A
        // strip with rows but no data at all is an error.
        if (!strip.parts.empty())
            data = m_parser.stream().getReader().getData()->createStream(std::move(strip.parts));
        else if (!strip.bytes.empty())
            data =
                IInputStream::createFromMemory(factory, strip.bytes.data(), int64_t(strip.bytes.size()), true, false);
        else
            m_parser.fail("Image Read: IllegalDataLength");
        if (strip.mode == jpeg)
            m_strips.push_back(IDOMJPEGImage::create(factory, data, true));
        else
            m_strips.push_back(IDOMPCLImage::create(factory, data, m_space, m_format.bitsPerComponent, m_format.width,
                                                    strip.rows, strip.padMultiple,
                                                    IDOMPCLImage::eCompression(strip.mode)));
    }

    CPxlParser& m_parser;
    const CImageFormat m_format;
    shared_ptr<IDOMColorSpace> m_space;
    int32_t m_rowsRead = 0;
    CStrip m_strip; // the one that is being read
    IDOMCompositeImage::Images m_strips;
};

void beginImage(CPxlParser& parser) {
    const CImageFormat format = takeImageFormat(parser, "BeginImage");
    parser.checkAttributesConsumed("BeginImage");
    // The blocks are read even if the image turns out to have no area, since the parser must get
    // past EndImage.
    const shared_ptr<IDOMImage> image = CImageReader(parser, format).readImage(ePOReadImage, ePOEndImage);
    const CPxlGraphicsState& state = parser.state();
    // The corner is the current point in user units, as is the size. The transform is passed
    // separately and takes the rectangle to the page.
    const Point corner = state.path.getUserCurrentPoint(state.ctm);
    if (format.destinationSize.x <= 0 || format.destinationSize.y <= 0)
        return;
    const Rect area{corner.x, corner.y, format.destinationSize.x, format.destinationSize.y};
    // If the node can't be made, only this image is lost, and the page goes on.
    const shared_ptr<IDOMPathNode> node =
        attempt([&] { return IDOMPathNode::createImageRectangle(parser.getFactory(), image, area, state.ctm); });
    if (node)
        parser.target.addImage(state, node);
    else
        reportLoss(lossImageLeftOut);
}

void beginRastPattern(CPxlParser& parser) {
    // PatternPersistence is the index into this list: 0 puts the pattern into the graphics state,
    // 1 into the page and 2 into the session.
    CPxlPatterns* const byPersistence[] = {&parser.state().tempPatterns, &parser.pagePatterns,
                                           &parser.session.patterns};
    const CImageFormat format = takeImageFormat(parser, "BeginRastPattern");
    const int64_t id = parser.attributes.takeInt(PatternDefineID);
    const uint32_t persistence = parser.attributes.takeUInt(PatternPersistence);
    if (persistence >= std::size(byPersistence))
        parser.fail("BeginRastPattern: IllegalAttributeValue");
    parser.checkAttributesConsumed("BeginRastPattern");
    CPxlPatterns* const patterns = byPersistence[persistence];
    // The scan passes over the blocks of a pattern that ends with its page, as it does over those of images.
    if (parser.isScanning() && patterns != &parser.session.patterns)
        return;
    const shared_ptr<IDOMImage> image = CImageReader(parser, format).readImage(ePOReadRastPattern, ePOEndRastPattern);
    // A pattern with an ID that is already in use replaces the old one in this map. Copies that
    // shared the map's entries, such as those in a saved graphics state, keep the old one.
    patterns->set(id, {format.destinationSize, image});
}

} // namespace

CPxlOperators getImageOperators() {
    // Patterns are handled in the scan as well, because one that is kept for the session must be
    // known to the pages behind it. Images leave nothing behind for later pages.
    static constexpr CPxlOperatorInfo rows[] = {
        {ePOBeginImage, "BeginImage", ePxlInPage, beginImage},
        {ePOBeginRastPattern, "BeginRastPattern", ePxlInPage | ePxlScanned, beginRastPattern},
    };
    return rows;
}

} // namespace DrunVexa
