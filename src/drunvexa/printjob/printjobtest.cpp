/*
 * Builds print jobs as byte strings, sends them through the fixture's input and reduces the
 * outcome to values that a test can compare. A job goes through open() to an assembly, from which
 * pagesOf() collects the page contents; errorMessageOf() runs that same path to catch the job's
 * error. expectWrittenCells() goes one round further: it writes the assembly, reads the file back
 * and compares the pictures. The other helpers condense pictures and tickets into short texts, or
 * cut a built-in font into tables and outlines.
 */
#include "drunvexa/printjob/printjobtest.h"

#include "drunvexa/output.h"
#include "drunvexa/pclfonts/builtinfonts.h"
#include "drunvexa/printjob/pjlparser.h"

#include "controller/values/byteorder.h"
#include "controller/streams/tempstore.h"
#include "controller/text/textencoding.h"
#include "dom/paint/domimagebrush.h"
#include "dom/paint/domtilingbrush.h"
#include "dom/paint/domvisualbrush.h"
#include "dom/resources/domfontopentype.h"
#include "dom/jobs/domjobtk.h"

using namespace DIZ;

namespace DrunVexa {

// The conversion to char keeps the low eight bits: 300 gives the bytes 1 and 44, and -1 gives 255
// twice.
std::string PrintJobTest::words(std::initializer_list<int> values) {
    std::string text;
    for (const int value : values)
        text += bytes({value >> 8, value});
    return text;
}

// The statements must bring their own line ends, because the ENTER statement follows them
// directly.
std::string PrintJobTest::pjlJob(const std::string& statements, const std::string& language, const std::string& body) {
    const std::string exit(universalExit);
    return exit + statements + "@PJL ENTER LANGUAGE=" + language + "\r\n" + body + exit;
}

shared_ptr<IDocumentAssembly> PrintJobTest::open(const std::string& job) {
    return m_input->open(shared_ptr<IInputStream>(
        IInputStream::createFromMemory(factory, job.data(), int64_t(job.size()), true, false)));
}

PrintJobTest::Pages PrintJobTest::pagesOf(const std::string& job) {
    const shared_ptr<IDocumentAssembly> assembly = open(job);
    Pages pages;
    for (uint32_t i = 0; i < assembly->getNumDocuments(); ++i) {
        const shared_ptr<IDocument> document = assembly->getDocument(i);
        for (uint32_t page = 0; page < document->getNumPages(); ++page)
            pages.push_back(document->getPage(page)->getContent());
    }
    // If this throws, the caller gets none of the collected pages, so a broken job can't pass for
    // a short one.
    assembly->throwInputError();
    return pages;
}

std::string PrintJobTest::errorMessageOf(const std::string& job) {
    try {
        pagesOf(job);
    } catch (const IEDLError& error) {
        const CEDLWString message = error.getFormattedMessage(getDIZErrorMessage(error.getErrorCode()));
        return {message.begin(), message.end()};
    }
    return {};
}

void PrintJobTest::expectWrittenCells(const std::string& job, double dots, double dotsPerInch) {
    const shared_ptr<IDocumentAssembly> assembly = open(job);
    const CPicture expected = render(assembly->getDocument(0)->getPage(0)->getContent(), dotsPerInch / 96);
    for (const eFormat format : {eFormatPDF, eFormatXPS, eFormatPostScript}) {
        SCOPED_TRACE(testing::PrintToString(job) + " as " + std::to_string(format));
        const shared_ptr<IEDLTempStoreObject> file = root->getTempStore()->createTempObject();
        const shared_ptr<IOutput> output = IOutput::create(root, format);
        if (format == eFormatPostScript)
            output->setParameter("convertallobjectstotargetcolorspace", "false");
        output->writeAssembly(assembly, file->createWriter());
        const auto written = IInput::create(root, format)->open(file->createReader(false));
        const shared_ptr<IDOMFixedPage> page = written->getDocument(0)->getPage(0)->getContent();
        EXPECT_EQ(render(page, dotsPerInch / 96).countDifferences(expected, 8), 0u);

        CEDLVector<shared_ptr<IDOMNode>> paths;
        page->findNodesOfType(eNodePath, paths, false);
        ASSERT_FALSE(paths.empty());
        const auto& path = static_cast<const IDOMPathNode&>(*paths[paths.size() - 1]);
        const auto pattern = dynamicCast<IDOMTransformableBrush>(path.getFill());
        ASSERT_TRUE(pattern);
        Rect cell;
        if (const auto visual = dynamicCast<IDOMVisualBrush>(path.getFill()))
            cell = visual->getViewport();
        else if (const auto image = dynamicCast<IDOMImageBrush>(path.getFill()))
            cell = image->getViewport();
        else if (const auto tiles = dynamicCast<IDOMTilingPatternBrush>(path.getFill()))
            cell = tiles->getBBox().toRect();
        // The viewport is in the pattern's own space, so it goes through the transforms of the
        // pattern, the path and its parents. Page units are 1/96 inch: at 600 dots per inch, a
        // cell of 1.28 units is 8 dots wide.
        transformRectBounds(
            concat(pattern->getTransform(), concat(path.getRenderTransform(), getNodeTransformToPage(path))), cell);
        EXPECT_NEAR(cell.width * dotsPerInch / 96, dots, 1);
    }
}

std::string PrintJobTest::describe(const CPicture& picture, uint32_t width, uint32_t height) {
    std::string text;
    for (uint32_t y = 0; y < height; ++y) {
        text += y ? "/" : "";
        for (uint32_t x = 0; x < width; ++x) {
            const std::vector<int> pixel = picture.at(x, y);
            const bool isPrimary = std::ranges::all_of(pixel, [](int sample) { return sample == 0 || sample == 255; });
            // Each sample is 0 or 255 here, so the masks leave one bit per channel: red 1, green
            // 2, blue 4. Yellow is 1 + 2 = 3, which picks 'y'.
            text += isPrimary ? "#rgybmc."[(pixel[0] & 1) | (pixel[1] & 2) | (pixel[2] & 4)] : '?';
        }
    }
    return text;
}

uint32_t PrintJobTest::countInk(const CPicture& picture) {
    // This counts dark samples, not pixels. A black pixel has three and counts as one, but a red
    // pixel has only two, so three red pixels count as 2.
    return uint32_t(std::ranges::count_if(picture.samples, [](uint8_t sample) { return sample < 128; })) / 3;
}

std::string PrintJobTest::describeTicket(const shared_ptr<IDOMJobTk>& ticket) {
    const auto localName = [](const IDOMNode& node) {
        const CEDLWString name = dynamic_cast<const IDOMJobTkNode&>(node).getPrefixedName();
        return std::string(name.begin() + int(name.find(u':') + 1), name.end());
    };
    std::string text;
    if (!ticket)
        return text;
    for (const IDOMNode* node = ticket->getContent()->getFirstNode().get(); node; node = node->nextSibling()) {
        const auto* value = dynamic_cast<const IDOMJobTkValue*>(node->firstChild());
        // A parameter holds a value, which is printed as an integer. A feature holds an option
        // instead, whose name is printed. Every node must therefore have a child.
        text += localName(*node) + "=" +
                (value ? std::to_string(value->getValue().getInt()) : localName(*node->firstChild())) + " ";
    }
    return text;
}

PrintJobTest::CCutFont PrintJobTest::cutFont(std::string_view name, std::string_view letters) {
    std::string file;
    EXPECT_TRUE(IInputStream::readAllToString(findBuiltInPclFontByName(factory, name), file));
    const auto number = [&](size_t offset) { return dizReadUInt32(&file[offset], dizBigEndian); };
    std::map<std::string, std::string> tables;
    // The table count is the 16-bit number at offset 4, hence the upper half of the 32 bits read
    // there. Entries of 16 bytes follow the 12-byte header, with the tag first, the offset at 8
    // and the length at 12.
    for (size_t entry = 12; entry < 12 + 16u * (number(4) >> 16); entry += 16)
        tables[file.substr(entry, 4)] = file.substr(number(entry + 8), number(entry + 12));

    // The new directory takes 12 + 4 * 16 = 76 bytes, where the first table starts. A table's
    // entry must be written before its data is appended, as content.size() is its offset. The
    // upper words of offsets and lengths are fixed at 0, so the tables must stay below 64 KB in
    // total.
    std::string directory = words({1, 0, 4, 0, 0, 0}), content;
    for (const char* tag : {"head", "hhea", "hmtx", "maxp"}) {
        directory += tag + words({0, 0, 0, 76 + int(content.size()), 0, int(tables[tag].size())});
        content += tables[tag];
    }
    CCutFont font{directory + content, {}};

    const auto start = [&](size_t glyph) -> size_t {
        const bool hasLongOffsets = tables["head"][51];
        // Short entries store half the offset, so a stored 50 means byte 100.
        return hasLongOffsets ? dizReadUInt32(&tables["loca"][4 * glyph], dizBigEndian)
                              : 2u * dizReadUInt16(&tables["loca"][2 * glyph], dizBigEndian);
    };
    CBuiltInFace face(factory, *findBuiltInFontRow(name));
    for (const char letter : letters) {
        const uint16_t glyph = face.findGlyph(uint8_t(letter)).index;
        // An outline ends where the next glyph's begins. A glyph without one, such as a space, has
        // equal offsets and gives an empty string.
        font.glyphs[letter] = {glyph, tables["glyf"].substr(start(glyph), start(glyph + 1u) - start(glyph))};
    }
    return font;
}

} // namespace DrunVexa
