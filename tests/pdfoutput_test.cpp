// The PDF output, as callers of the SDK use it.
#include "pdftext.h"
#include "writtenpdf.h"

#include "controller/edlerror.h"
#include "controller/losses.h"
#include "controller/messages/litemessage.h"
#include "controller/streams/tempstore.h"
#include "controller/testerrors.h"
#include "dom/documents/domoutline.h"
#include "dom/documents/domsecurity.h"
#include "dom/documents/domtarget.h"
#include "dom/domclassid.h"
#include "dom/geometry/domgeometry.h"
#include "dom/nodes/domgroup.h"
#include "dom/nodes/dompage.h"
#include "dom/nodes/dompath.h"
#include "dom/paint/domcolor.h"
#include "dom/paint/domcolorspace.h"
#include "dom/paint/domfunction.h"
#include "dom/paint/domshading.h"
#include "drunvexa/optionalcontent.h"
#include "drunvexa/pdfin/pdfinput.h"
#include "drunvexa/drunvexa.h"
#include "platform/testhost.h"
#include "transforms/pagecropper.h"

#include <cstdlib>
#include <filesystem>
#include <functional>
#include <malloc.h>
#include <thread>
#include <unistd.h>
#include <zlib.h>

using namespace DIZ;
using namespace DrunVexa;

namespace {

using PDFOutput = WrittenPDF;

// Fills the square from (0, 0) to (2, 2) in the lower left corner of the page. The trailing space
// lets tests put more operators behind it.
constexpr const char* redCorner = "1 0 0 rg 0 0 2 2 re f ";
// How redCorner looks on a page of 4 by 4 units: rows from the top, divided by slashes, with R for
// red and a dot for blank. PDF counts y from the bottom, so the square takes the last two rows.
constexpr const char* redCornerPicture = "..../..../RR../RR..";
// Uses the font /F, which a Source has without naming it; tests that need the font's object refer
// to it as 5 0 R.
constexpr const char* hello = "BT /F 2 Tf (Hello) Tj ET ";

// Red in a layer that is on, blue in one that is off.
const Source layered{
    .content = "/OC /A BDC 1 0 0 rg 0 0 2 2 re f EMC /OC /B BDC 0 0 1 rg 2 2 2 2 re f EMC",
    .resources = "/Properties << /A 6 0 R /B 7 0 R >>",
    .catalog = "/OCProperties << /OCGs [6 0 R 7 0 R] /D << /OFF [7 0 R] >> >>",
    .objects = {"<< /Type /OCG /Name (Shown) >>", "<< /Type /OCG /Name (Hidden) >>"},
};

// The entries of `objects` are numbered from 6 on, so /Annots finds the annotation in 6 and its
// look in 7, while 3 0 R is the page itself. The look has a box of 10 by 10 that viewers fit into
// the /Rect of 2 by 2, which gives the same picture as redCorner.
const Source annotated{
    .page = "/Annots [6 0 R]",
    .objects = {"<< /Type /Annot /Subtype /Square /Rect [0 0 2 2] /F 4 /Contents (Note) /AP << /N 7 0 R >> >>",
                stream("/Subtype /Form /BBox [0 0 10 10]", "1 0 0 rg 0 0 10 10 re f")},
};

// Gives the same bytes in each run, so that tests which depend on sizes can be repeated. Samples
// lie between 100 and 115.
std::string noise(size_t bytes) {
    std::string samples;
    // The state wraps at 32 bits, which is well defined for unsigned numbers. Its upper four bits
    // make the sample: state 1 gives 100, and the next state, 1015568748, gives 103.
    for (uint32_t state = 1; samples.size() < bytes; state = state * 1664525 + 1013904223)
        samples += char(100 + (state >> 28));
    return samples;
}

// The bytes of a file make room for work, so that costly ones have to be few.
std::string deflated(const std::string& data) {
    // zlib needs room for the worst case before it starts, since data that don't compress grow a
    // little.
    uLongf size = compressBound(data.size());
    std::string bytes(size, '\0');
    // `size` goes in as the room in the buffer and comes back as the length that was used, by
    // which the string is cut afterwards.
    compress(reinterpret_cast<Bytef*>(bytes.data()), &size, reinterpret_cast<const Bytef*>(data.data()), data.size());
    bytes.resize(size);
    return bytes;
}

// 200 samples on a page of 72 points, thus 200 on an inch. The 120,000 bytes of noise aren't
// compressed, so a test can tell from the size of the output whether the image has been written.
const Source photograph{
    .content = "72 0 0 72 0 0 cm /I Do",
    .resources = "/XObject << /I 6 0 R >>",
    .page = "/MediaBox [0 0 72 72]",
    .objects = {stream("/Subtype /Image /Width 200 /Height 200 /BitsPerComponent 8 /ColorSpace /DeviceRGB",
                       noise(200 * 200 * 3))},
};

// A JPEG file of 256 by 256 pixels in one or three colours, which stay the same from block to block until their codes
// change them.
std::string jpegFile(size_t colours, const std::string& codes) {
    // Builds strings from numbers, because a literal would end at its first zero.
    const auto bytes = [](std::initializer_list<int> list) { return std::string(list.begin(), list.end()); };
    // Baseline frame header: the length covers 8 bytes and 3 for each component, then come 8 bits
    // a sample and 256 (1, 0) for the height and the width.
    std::string frame = bytes({0xff, 0xc0, 0, int(8 + 3 * colours), 8, 1, 0, 1, 0, int(colours)});
    // The scan header has a length of 6 and 2 for each component, so 12 for three colours. Tests
    // below search for exactly these bytes.
    std::string scan = bytes({0xff, 0xda, 0, int(6 + 2 * colours), int(colours)});
    for (size_t i = 1; i <= colours; ++i) {
        // Components are numbered from 1, have one block in each unit (0x11) and share
        // quantisation table 0. In the scan they share Huffman table 0 for both kinds of
        // coefficients.
        frame += bytes({int(i), 0x11, 0});
        scan += bytes({int(i), 0});
    }
    // The first table codes differences of the mean value: bit 0 for no change, 10 for a
    // difference of 7 bits and 110 for one of 8 bits. The second has the single code 0, which ends
    // a block. A block that stays as it was is therefore two zero bits, and a zero byte stands for
    // four such blocks.
    const std::string differences = bytes({0xff, 0xc4, 0, 22, 0, 1, 1, 1}) + std::string(14, '\0') + bytes({7, 8}),
                      nothingElse = bytes({0xff, 0xc4, 0, 20, 16, 1}) + std::string(16, '\0');
    // All 64 quantisation steps are 16. As the mean value counts an eighth, a difference of 64 in
    // the codes moves the samples by 128, from the middle grey where a scan begins to black or
    // white.
    return bytes({0xff, 0xd8, 0xff, 0xdb, 0, 67, 0}) + std::string(64, 16) + frame + differences + nothingElse + scan +
           bytes({0, 63, 0}) + codes + "\xff\xd9";
}

// The first bytes read 10 0111111 0, a difference of -64 that makes the block black, and three
// unchanged blocks. With 127 zero bytes that makes 512 blocks, the upper half of the image. Then
// 110 10000000 0 adds 128, which is limited to white. Another 511 unchanged blocks complete the
// 1024, the last of them in 0x3f, whose remaining ones are padding.
const std::string blackOverWhite =
    jpegFile(1, "\x9f\x80" + std::string(127, '\0') + "\xd0" + std::string(128, '\0') + "\x3f");

// The first 30 bits hold one block of each component, with differences of +64, -64 and -64: full
// red, no green, no blue. The last two bits and 767 zero bytes are the other 3069 blocks of the 3
// times 1024.
const std::string red = jpegFile(3, "\xa0\x27\xe9\xf8" + std::string(767, '\0'));

// The image covers the page.
std::string jobWith(const std::string& jpeg, const std::string& entries, const std::string& setUp,
                    const std::string& source, const std::string& size = "1 4") {
    // The job is one line up to `image`, and the JPEG data follow its line break. The interpreter
    // takes that one white space as the end of the operator, so `currentfile` goes on with the
    // first byte of the data. Tests also cut the job at this break to keep binary data out of
    // their messages. The scale makes the unit square, and with it the image, as large as the
    // page.
    return "<< /PageSize [" + size + "] >> setpagedevice " + size + " scale " + setUp +
           " << /ImageType 1 /Width 256 /BitsPerComponent 8 /ImageMatrix [256 0 0 -256 0 256] " + entries +
           " /DataSource " + source + " >> image\n" + jpeg + "\nshowpage\n";
}

// /ColorTransform 0 says that the three components are red, green and blue. Without it the filter
// would take them for luminance and chrominance, and the image wouldn't be red.
std::string redJob(const std::string& size) {
    return jobWith(red, "/Height 256 /Decode [0 1 0 1 0 1]", "/DeviceRGB setcolorspace",
                   "currentfile << /ColorTransform 0 >> /DCTDecode filter", size);
}

// Data that a job reads through the DCTDecode filter go into the PDF file byte for byte, whether
// the image takes them from the filter or through a procedure. Where the image doesn't show
// exactly what the data say, they are replaced by samples.
TEST_F(PDFOutput, photographsOfPostScriptJobsKeepTheirData) {
    const std::string gray = "/Height 256 /Decode [0 1]", filter = "currentfile /DCTDecode filter";
    // 92 bytes of codes describe 364 of the 1024 blocks, and then the end marker follows.
    const std::string cutOff = jpegFile(1, "\x9f\x80" + std::string(90, '\0'));
    // `isKept` says whether the whole JPEG file is found in the output. `entry` has to stand there
    // exactly once, which also shows that the image isn't written twice. In `picture`, # is black
    // and ? something between black and white.
    const struct {
        std::string jpeg, job;
        bool isKept;
        const char *entry, *picture;
    } cases[] = {
        {blackOverWhite, jobWith(blackOverWhite, gray, "", filter), true, "/DCTDecode", "#/#/?/."},
        {blackOverWhite,
         jobWith(blackOverWhite, gray, "/f " + filter + " def /s 1000 string def", "{ f s readstring pop }"), true,
         "/DCTDecode", "#/#/?/."},
        {blackOverWhite, jobWith(blackOverWhite, "/Height 256 /Decode [1 0]", "", filter), true, "/Decode[1 0]",
         "././?/#"},
        {red, redJob("1 4"), true, "/ColorTransform 0", "R/R/R/R"},
        // These images aren't all that the data show, or all that they should.
        {blackOverWhite, jobWith(blackOverWhite, "/Height 128 /Decode [0 1]", "", filter), false, "/Height 128",
         "#/#/#/."},
        {blackOverWhite, jobWith(blackOverWhite, "/Height 256 /Decode [0 0.5]", "", filter), false, "/Height 256",
         "#/#/#/?"},
        {cutOff, jobWith(cutOff, gray, "", filter), false, "/Height 256", "#/#/./."},
    };
    for (const auto& c : cases) {
        const PDFFile file = write(IInput::create(root, eFormatPostScript)->open(streamOf(c.job)));
        // Leaves the JPEG data out of what a failed check prints.
        const std::string job = c.job.substr(0, c.job.find('\n'));
        EXPECT_EQ(file.bytes.find(c.jpeg) != std::string::npos, c.isKept) << job << file.messages;
        EXPECT_EQ(countOf(file.bytes, c.entry), 1) << job;
        EXPECT_EQ(file.picture(), c.picture) << job;
    }
}

// Most programs can't read these files, or show something else, though the job was right to expect its photographs.
TEST_F(PDFOutput, unusualPhotographsOfPostScriptJobsAreWrittenAsSamples) {
    // Works on a copy and replaces the first match. `from` has to occur in the file, because
    // `replace` throws for the position that a failed search returns.
    const auto changed = [](std::string file, const std::string& from, const std::string& to) {
        return file.replace(file.find(from), from.size(), to);
    };
    // Parts of the headers that jpegFile() writes for three colours. Their lengths are given
    // because they contain zeros, at which a plain literal would end.
    const std::string frame("\1\x11\0\2\x11\0\3\x11\0", 9), scan("\xff\xda\0\x0c\3\1\0\2\0\3\0", 11);
    // Four blocks in the first four bytes and 1532 in the zeros make 1536, which is half the
    // image: 512 units of three components.
    const std::string half = "\xa0\x27\xe9\xf8" + std::string(383, '\0');
    // Announces a restart after 512 units (2, 0) in front of the scan. Prediction begins anew at a
    // restart marker, so the second half has to set its colour again and repeats all codes of the
    // first. The first marker must be 0xd0; 0xd1 is out of turn.
    const auto withRestart = [&](char marker) {
        return changed(jpegFile(3, half + '\xff' + marker + half), scan, std::string("\xff\xdd\0\4\2\0", 6) + scan);
    };
    // Apart from the regular restart, each file breaks one thing. 0x31 beside 0x21 asks for three
    // samples where the others have two. 0x44 gives 16 blocks to one component, and with the other
    // two 18 in a unit, where JPEG allows 10. The selector 4 names a second table that isn't
    // defined, and a scan that numbers its components from 0 doesn't match a frame that numbers
    // them from 1.
    const struct {
        const char* name;
        std::string jpeg;
        bool isKept;
    } cases[] = {
        {"restart", withRestart('\xd0'), true},
        {"restart with another number", withRestart('\xd1'), false},
        {"three samples for two", changed(red, frame, std::string("\1\x31\0\2\x21\0\3\x21\0", 9)), false},
        {"too many blocks", changed(red, frame, std::string("\1\x44\0\2\x11\0\3\x11\0", 9)), false},
        {"components numbered anew", changed(red, scan, std::string("\xff\xda\0\x0c\3\0\0\1\0\2\0", 11)), false},
        {"a table that doesn't exist", changed(red, scan, std::string("\xff\xda\0\x0c\3\1\4\2\0\3\0", 11)), false},
        {"a marker that nobody knows", changed(red, "\xff\xda", std::string("\xff\x50\0\2\xff\xda", 6)), false},
        {"no quantisation", changed(red, std::string("\xff\xdb\0\x43\0", 5) + std::string(64, 16), ""), false},
    };
    for (const auto& c : cases) {
        const std::string job = jobWith(c.jpeg, "/Height 256 /Decode [0 1 0 1 0 1]", "/DeviceRGB setcolorspace",
                                        "currentfile << /ColorTransform 0 >> /DCTDecode filter");
        const PDFFile file = write(IInput::create(root, eFormatPostScript)->open(streamOf(job)));
        // Counts one filter for a file that is kept and none otherwise, as the bool is compared as
        // 1 or 0.
        EXPECT_EQ(countOf(file.bytes, "/DCTDecode"), c.isKept) << c.name;
        EXPECT_EQ(countOf(file.bytes, "/Height 256"), 1) << c.name;
        // Falling back to samples isn't an error that the caller hears of.
        EXPECT_EQ(file.messages, "") << c.name;
    }
}

// PostScript output has to compress the samples anew, and XPS output those that a JPEG file can't hold. A second time
// JPEG would cost quality.
TEST_F(PDFOutput, photographsOfPostScriptJobsLoseNothingInOtherFormats) {
    const std::string gray =
        jobWith(blackOverWhite, "/Height 256 /Decode [0 1]", "", "currentfile /DCTDecode filter", "99 99");
    // Begins at the scan header, so the segments before it may be written differently while the
    // coded data have to be the same.
    const std::string scan = blackOverWhite.substr(blackOverWhite.find("\xff\xda"));
    // The red image has its three components without a colour transform and is stored as TIFF in
    // XPS. The gray one stays JPEG, which its scan in the output proves.
    const struct {
        eFormat format;
        std::string job, expected;
    } cases[] = {
        {eFormatPostScript, redJob("99 99"), "[/FlateDecode /ASCII85Decode"},
        {eFormatXPS, redJob("99 99"), ".tif"},
        {eFormatXPS, gray, scan},
    };
    for (const auto& c : cases) {
        // Output goes to a temporary object, which is then read back as a whole.
        const shared_ptr<IEDLTempStoreObject> file = root->getTempStore()->createTempObject();
        IOutput::create(root, c.format)
            ->writeAssembly(IInput::create(root, eFormatPostScript)->open(streamOf(c.job)), file->createWriter());
        CEDLString bytes;
        IInputStream::readAllToString(file->createReader(false), bytes);
        // Names of parts stand in plain text in an XPS package, so a search for the extension
        // tells in which format an image was stored.
        EXPECT_TRUE(bytes.find(c.expected) != CEDLString::npos) << c.format << c.job.substr(0, c.job.find('\n'));
    }
}

// Tables of so many inks would be too coarse, so the program runs for each sample.
TEST_F(PDFOutput, coloursThatTakeTooLongToCalculateEndTheFile) {
    // Twenty inputs for a function with four outputs, as DeviceCMYK needs them.
    constexpr int inks = 20;
    std::string names, domain, rest;
    for (int i = 0; i < inks; ++i) {
        names += "/I" + std::to_string(i);
        domain += "0 1 ";
        // Takes 16 of the 20 inputs from the stack, so that the four that remain are the result.
        rest += i < inks - 4 ? "pop " : "";
    }
    // Builds a document whose images share one colour space. Object 6 is the function, 7 the
    // DeviceN space that uses it, and the images follow from 8 on. `repeats` sets the cost of a
    // sample without changing the size of the image.
    const auto imagesWith = [&](int repeats, int images, int width) {
        std::string program = "{" + rest;
        // Each round turns the top value x into 1 - x. It costs three operators and keeps the
        // depth of the stack.
        for (int i = 0; i < repeats; ++i)
            program += "1 exch sub ";
        Source source{
            .page = photograph.page,
            .objects = {stream("/Filter /FlateDecode /FunctionType 4 /Domain [" + domain + "] /Range [0 1 0 1 0 1 0 1]",
                               deflated(program + "}")),
                        "[/DeviceN [" + names + "] /DeviceCMYK 6 0 R]"}};
        for (int i = 0; i < images; ++i) {
            // The same name serves the content, with its `Do`, and the resources, so both strings
            // have to be built from the same number.
            const std::string name = "/I" + std::to_string(i) + " ";
            // Heights differ by one row from image to image, so that no two are equal.
            const std::string size = "/Width " + std::to_string(width) + " /Height " + std::to_string(width + i);
            source.content += "q 72 0 0 72 0 0 cm " + name + "Do Q ";
            source.resources += name + std::to_string(8 + i) + " 0 R ";
            std::string samples(size_t(width) * size_t(width + i) * inks, '\0');
            // 251 has no factor in common with the 20 inks, so neighbouring samples differ and the
            // same colour comes back after 251 of them.
            for (size_t at = 0; at < samples.size(); ++at)
                samples[at] = char(at % 251);
            source.objects.push_back(
                stream("/Subtype /Image /Filter /FlateDecode /BitsPerComponent 8 /ColorSpace 7 0 R " + size,
                       deflated(samples)));
        }
        source.resources = "/XObject << " + source.resources + ">>";
        return source.bytes();
    };
    // Has a name because it must last until the end of the test: the limit has to hold while the
    // documents are written.
    const platform::scoped_environment budget("VEXA_WORK_BUDGET", "20000000");
    for (const eFormat format : {eFormatPDF, eFormatXPS, eFormatPostScript}) {
        SCOPED_TRACE(format);
        // Gives the error code of one conversion, with 0 for success. Each call has an output of
        // its own, so nothing is carried from one document to the next.
        const auto errorWith = [&](int repeats, int images, int width) {
            const shared_ptr<IOutput> output = IOutput::create(root, format);
            // PDF/A-1 allows eight inks in a DeviceN space at most, so these twenty have to be
            // converted, and the function has to run for PDF as well.
            if (format == eFormatPDF)
                output->setPreset("PDF/A-1b");
            return errorOf([&] {
                output->writeAssembly(open(imagesWith(repeats, images, width)),
                                      root->getTempStore()->createTempObject()->createWriter());
            });
        };
        EXPECT_EQ(errorWith(10, 1, 60), 0);
        // 3600 samples with 27,016 operators each are about 97 million, against a budget of
        // 20,000,000. The line above needs 46 operators a sample, about 166,000 in all.
        EXPECT_EQ(errorWith(9000, 1, 60), errTooMuchWork);
        // The three images have 1,081,800 samples and need 196 operators for each, about 212
        // million together. That is more than the bare budget, and still they pass.
        if (format == eFormatXPS) // Each large image makes room for itself.
            EXPECT_EQ(errorWith(60, 3, 600), 0);
    }
}

// A page of photographs is whole however many it has, but each byte of this fax stands for eight blank rows.
TEST_F(PDFOutput, blankImagesOfGigabytesAreCountedAndPhotographsAreNot) {
    // All images of a document have the same data and differ in their height, which shrinks by a
    // row each time. The data thus suffice for each of them, and the images still count as
    // different.
    const auto imagesWith = [&](const std::string& entries, int width, const std::string& data, int images) {
        Source source{.page = photograph.page};
        for (int i = 0; i < images; ++i) {
            const std::string name = "/I" + std::to_string(i) + " ";
            const std::string size = "/Width " + std::to_string(width) + " /Height " + std::to_string(width - i);
            source.content += "q 20 0 0 20 0 0 cm " + name + "Do Q ";
            source.resources += name + std::to_string(6 + i) + " 0 R ";
            source.objects.push_back(stream("/Subtype /Image /ColorSpace /DeviceGray " + size + entries, data));
        }
        source.resources = "/XObject << " + source.resources + ">>";
        return source.bytes();
    };
    // 30 images of 90,000 bytes, stored without compression: the file itself is about as large as
    // its samples.
    const std::string photographs = imagesWith("/BitsPerComponent 8", 300, noise(300 * 300), 30);
    // A 1 bit in Group 4 fax data (/K -1) repeats the row above, so the 500 bytes of ones give
    // 4000 rows. One image unpacks to 4000 rows of 500 bytes, 2,000,000 in all, from a few bytes
    // in the file. Twenty make about 40,000,000, twice the budget.
    const auto blanks = [&](int images) {
        return imagesWith("/BitsPerComponent 1 /Filter [/FlateDecode /CCITTFaxDecode]"
                          "/DecodeParms [null << /K -1 /Columns 4000 >>]",
                          4000, deflated(std::string(500, '\xff')), images);
    };
    const platform::scoped_environment budget("VEXA_WORK_BUDGET", "20000000");
    for (const eFormat format : {eFormatPDF, eFormatXPS, eFormatPostScript}) {
        SCOPED_TRACE(format);
        const auto errorWith = [&](const std::string& document) {
            return errorOf([&] {
                IOutput::create(root, format)
                    ->writeAssembly(open(document), root->getTempStore()->createTempObject()->createWriter());
            });
        };
        // Much data in a large file must pass under the same budget that stops the tiny file with
        // blank images.
        EXPECT_EQ(errorWith(photographs), 0);
        EXPECT_EQ(errorWith(blanks(20)), errTooMuchWork);
        if (format != eFormatPostScript) // Its samples have eight times as many bytes.
            EXPECT_EQ(errorWith(blanks(1)), 0);
    }
}

// Its samples have to be compressed anew: without loss for the job, and as JPEG for the PDF file.
TEST_F(PDFOutput, aPhotographThatComesFromAJobAndFromAPDFFileIsCompressedAsEachWantsIt) {
    // The page shows the same JPEG file as the job, once through PDF and once through PostScript.
    // Neither input may impose its kind of compression on the other although the data are equal.
    const Source source{.content = "99 0 0 99 0 0 cm /I Do",
                        .resources = "/XObject << /I 6 0 R >>",
                        .page = "/MediaBox [0 0 99 99]",
                        .objects = {stream("/Subtype /Image /Width 256 /Height 256 /BitsPerComponent 8 /ColorSpace "
                                           "/DeviceRGB /Filter /DCTDecode /DecodeParms << /ColorTransform 0 >>",
                                           red)}};
    // Both orders are tried, because whichever image comes first could decide for the second if
    // the output took them for one.
    for (const bool jobFirst : {true, false}) {
        const auto job = IInput::create(root, eFormatPostScript)->open(streamOf(redJob("99 99")));
        const auto assembly = open(source.bytes());
        assembly->insertDocument(job->getDocument(0), jobFirst ? 0 : 1);
        const shared_ptr<IEDLTempStoreObject> file = root->getTempStore()->createTempObject();
        IOutput::create(root, eFormatXPS)->writeAssembly(assembly, file->createWriter());
        CEDLString bytes;
        IInputStream::readAllToString(file->createReader(false), bytes);
        // The photograph of the job has to be there as TIFF and that of the PDF file as JPEG, in
        // the same package.
        EXPECT_TRUE(bytes.find(".tif") != CEDLString::npos) << jobFirst;
        EXPECT_TRUE(bytes.find(".jpg") != CEDLString::npos) << jobFirst;
    }
}

// The title comes from the JOB command of the printer job language. Text that isn't valid UTF-8 is
// read in the Windows code page, where 0xFC is ü, so both spellings end as the same title.
TEST_F(PDFOutput, printJobsBringTheirTitle) {
    for (const char* title : {"Müller", "M\xFCller"}) { // the second is in the code page of Windows
        // The escape sequence starts the job language, and ENTER LANGUAGE hands over to PCL, whose
        // page ends with the form feed.
        const std::string job =
            "\033%-12345X@PJL JOB NAME=\"" + std::string(title) + "\"\r\n@PJL ENTER LANGUAGE=PCL\r\nhello\f";
        const PDFFile file = write(IInput::create(root, eFormatPCL5)->open(streamOf(job)));
        EXPECT_EQ(file.run("pdfinfo $F | sed -n 's/^Title: *//p'"), "Müller\n");
    }
}

// Each option is checked with an outside program in the finished file, not in the settings of the
// output. Most rows differ from a neighbour in one option.
TEST_F(PDFOutput, optionsReachTheFile) {
    const Source text{hello}, red{redCorner};
    // A page whose lower left corner is at (10, 20), to see whether the option moves it to zero.
    const Source offset{.content = redCorner, .page = "/MediaBox [10 20 14 24]"};
    // The two layers of `layered` stand first, so that they keep the numbers 6 and 7 that its
    // catalog uses. The image is therefore object 8, and its /OC names the layer that is on.
    const Source picture{.content = "4 0 0 4 0 0 cm /I Do",
                         .resources = "/XObject << /I 8 0 R >>",
                         .catalog = layered.catalog,
                         .objects = {layered.objects[0], layered.objects[1],
                                     stream("/Subtype /Image /Width 1 /Height 1 /BitsPerComponent 8 "
                                            "/ColorSpace /DeviceGray /OC 6 0 R",
                                            "x")}};
    // The key 120 is the code of x, so the first of the four samples is transparent. At 36 samples
    // an inch, two remain across the 4 points, and the first of them joins a transparent sample
    // with an opaque one.
    const Source keyed{.content = "4 0 0 4 0 0 cm /I Do",
                       .resources = "/XObject << /I 6 0 R >>",
                       .objects = {stream("/Subtype /Image /Width 4 /Height 1 /BitsPerComponent 8 "
                                          "/ColorSpace /DeviceGray /Mask [120 120]",
                                          "xyyy")}};
    const std::string bytes = "/Subtype /Image /Width 32 /Height 32 /BitsPerComponent 8 /ColorSpace /DeviceGray ";
    // The soft mask has 500 transparent and 524 opaque samples, 1024 for 32 by 32. JPEG would blur
    // the edge between them, so the mask must stay without loss even when gray images are to
    // become JPEG.
    const Source cutOut{.content = keyed.content,
                        .resources = keyed.resources,
                        .objects = {stream(bytes + "/SMask 7 0 R", std::string(1024, 'x')),
                                    stream(bytes, std::string(500, '\0') + std::string(524, '\xff'))}};
    // `source` is a reference, so the documents need names and have to outlive the table. The word
    // "trailer" belongs to a plain table of objects and is missing where the table is a stream.
    // PDF 1.3 has no soft masks, which leaves the hard one. At 2 points, Hello is wider than the
    // page of 4, and its last letter crosses the edge.
    const struct {
        const Source& source;
        Options options;
        const char *command, *expected;
    } cases[] = {
        {red, {}, "pdfinfo $F", "Vexa V8.0.0"},
        {red, {{"Producer", "Ünïcode"}}, "pdfinfo -meta $F", "Ünïcode"},
        {red, {{"pdfversion", "2.0"}}, "head -1 $F", "%PDF-2.0"},
        {red, {{"preset", "Web"}}, "qpdf --check-linearization $F", "no linearization errors"},
        {red, {{"compresspages", "false"}}, "cat $F", "1 0 0 rg"},
        {red, {{"compressobjects", "false"}}, "cat $F", "\ntrailer"},
        {red, {{"targetcolorspace", "DeviceCMYK"}, {"convertallcolors", "true"}}, "qpdf --qdf $F -", " k\n"},
        {picture, {}, "qpdf --qdf $F - | grep -a -B 20 /Image", "/OC "},
        {offset, {}, "pdfinfo -box $F", "10.00    20.00    14.00    24.00"},
        {offset, {{"forcemediaboxoriginzero", "true"}}, "pdfinfo -box $F", "0.00     0.00     4.00     4.00"},
        {text, {}, "pdffonts $F", " no  no "},
        {text, {{"embedfonts", "true"}, {"embedbase14fonts", "true"}}, "pdffonts $F", " yes yes "},
        {text, {{"alwaysembed", "Other;Helvetica"}}, "pdffonts $F", " yes yes "},
        {text, {{"maxaccumulatedpages", "0"}}, "pdftotext $F -", "Hell"},
        {photograph, {{"reencodeimages", "true"}, {"colorimagecompression", "DCT"}}, "pdfimages -list $F", "jpeg"},
        {photograph, {{"colorimagedownsamplingresolution", "50"}}, "pdfimages -list $F", " 50    50  rgb"},
        {keyed, {{"grayimagedownsamplingresolution", "36"}}, "pdfimages -list $F", " smask "}, // The edge is soft.
        // Where it has to stay hard, the page beneath the image must not become a part of it.
        {keyed, {{"pdfversion", "1.3"}, {"grayimagedownsamplingresolution", "36"}}, "pdfimages -list $F", " mask "},
        {cutOut, {{"grayimagecompression", "DCT"}}, "pdfimages -list $F | grep smask", " image "},
    };
    for (const auto& c : cases) {
        // Options of one row must not reach the next.
        resetOutput();
        const PDFFile file = write(c.source, c.options);
        // Neither the output may report anything nor the check of the finished file, even where
        // the option is what the row is about.
        EXPECT_EQ(file.messages + file.complaints(), "") << c.expected;
        EXPECT_HAS(file.run(c.command), c.expected);
    }
}

// Readers of temporary data can't tell its loss from a damaged image.
TEST(TemporaryFiles, aFileThatLacksTheirDataIsNotDelivered) {
    // The process number keeps test runs at the same time from sharing the file.
    const std::string path = std::filesystem::temp_directory_path() / ("vexa_" + std::to_string(getpid()) + ".pdf");
    // An instance of its own, so that the small limits don't concern other tests. They are far
    // below the 3,000,000 bytes that the large image unpacks to.
    const shared_ptr<IDrunVexa> small = IDrunVexa::create({}, {}, {1 << 20, 1 << 20, 1 << 12});
    // Takes all bytes and reports success with 0, so that a failure can't come from the target.
    const auto ignore = [](void*, const void*, uint32_t) { return 0; };
    const shared_ptr<IOutputStream> target = IOutputStream::createFromCallback(small.get(), ignore, nullptr);
    // Gives the text of the error, or an empty string for success. `bytes` is declared before the
    // stream that reads it and so is destroyed after it.
    const auto convert = [&](const Source& source, bool toFile = true) -> CEDLString {
        try {
            const std::string bytes = source.bytes();
            const shared_ptr<IInputStream> stream =
                IInputStream::createFromMemory(small.get(), bytes.data(), std::ssize(bytes), true, false);
            const shared_ptr<IDocumentAssembly> document = IInput::create(small, eFormatPDF)->open(stream);
            const shared_ptr<IPDFOutput> output = IPDFOutput::create(small);
            toFile ? output->writeAssembly(document, path) : output->writeAssembly(document, target);
            return "";
        } catch (const IEDLError& error) {
            return error.what();
        }
    };
    // A million RGB samples need 3,000,000 bytes, which are 6,000,000 hexadecimal digits; > ends
    // the data.
    const Source large{.content = "72 0 0 72 0 0 cm /I Do",
                       .resources = "/XObject << /I 6 0 R >>",
                       .objects = {stream("/Subtype /Image /Width 1000 /Height 1000 /BitsPerComponent 8 "
                                          "/ColorSpace /DeviceRGB /Filter /ASCIIHexDecode",
                                          std::string(6'000'000, '8') + ">")}};
    // Writing to a named file and to a stream both have to fail, since a damaged result would look
    // complete in either case.
    EXPECT_HAS(convert(large), "no room left for temporary files");
    EXPECT_HAS(convert(large, false), "no room left for temporary files");
    // The failed conversion has left nothing under the name of the target.
    EXPECT_FALSE(std::filesystem::exists(path));
    EXPECT_TRUE(small->getTempStore()->diskLimitExceeded());
    // The same instance has to work again once the large document has gone; the failure isn't kept
    // for later jobs.
    EXPECT_EQ(convert(Source{redCorner}), "") << "the trouble is over";
    // True just when there was a file to remove, so this also proves that the small document has
    // been written.
    EXPECT_TRUE(std::filesystem::remove(path));
}

// These images have 64 by 64 samples on an inch.
TEST_F(PDFOutput, imagesOfEachKindHaveTheirOwnResolution) {
    // Values from 48 to 118 in a row that repeats after 71 samples, enough for 64 by 64 in three
    // colours. The other images use the beginning of it.
    std::string samples;
    for (int i = 0; i < 3 * 64 * 64; ++i)
        samples += char('0' + i % 71);
    const std::string size = "/Subtype /Image /Width 64 /Height 64 /BitsPerComponent ";
    // All three images cover the same square inch, so the number of samples in a row is also the
    // resolution.
    const Source source{.content = "72 0 0 72 0 0 cm /C Do /G Do /M Do",
                        .resources = "/XObject << /C 6 0 R /G 7 0 R /M 8 0 R >>",
                        .objects = {stream(size + "8 /ColorSpace /DeviceRGB", samples),
                                    stream(size + "8 /ColorSpace /DeviceGray", samples.substr(0, 64 * 64)),
                                    stream(size + "1 /ColorSpace /DeviceGray", samples.substr(0, 64 * 8))}};
    // Three different targets, so that a setting which reaches the wrong kind of image shows in
    // the numbers below.
    output->setColorImageDownsampling(32, 4, eDownsampleMethod::average);
    output->setGrayImageDownsampling(16, 4, eDownsampleMethod::bicubic);
    output->setMonoImageDownsampling(8, 4, eDownsampleMethod::subsample);
    // The first two lines of the list are its heading, and the fourth column is the width: 64
    // samples have become 32, 16 and 8.
    EXPECT_EQ(write(source).run("pdfimages -list $F | awk 'NR > 2 { print $4 }'"), "32\n16\n8\n");
}

TEST_F(PDFOutput, refusesWhatMeansNothing) {
    // Names and values have to match exactly, even in their case: "True" and "pdf/a-1b" are
    // refused. Numbers have to lie in their range, and "nan" is none. The last rows have values
    // that are valid alone but not together, such as a key without a password, or encryption in
    // PDF/A, which forbids it.
    const Options cases[] = {
        {{"colour", "true"}},
        {{"preset", "print"}},
        {{"pdfversion", "pdf/a-1b"}},
        {{"linearize", "True"}},
        {{"jpegquality", "256"}},
        {{"jpegquality", "0"}},
        {{"maxaccumulatedpages", "-0"}},
        {{"renderresolution", "0.5"}},
        {{"grayimagedownsamplingresolution", "nan"}},
        {{"grayimagedownsamplingthreshold", "-1"}},
        {{"colorimagecompression", "ccitt"}},
        {{"keylength", "64"}},
        {{"keylength", "128"}}, // without a password
        {{"keylength", "40"}, {"userpassword", "a"}},
        {{"preset", "PDF/A-2b"}, {"keylength", "128"}, {"userpassword", "a"}},
    };
    for (const Options& options : cases) {
        resetOutput();
        // The messages begin with the number of the error. The last option of the row names the
        // case when the check fails.
        EXPECT_TRUE(write(Source{}, options).messages.starts_with("110 ")) << options.back().first;
    }
}

TEST_F(PDFOutput, presetsKeepWhatTellsOfTheCaller) {
    output->setProducer("Mine");
    // The output receives a\;b;;c\\; and splits it at each semicolon without a backslash. A
    // backslash makes the next character plain, two semicolons in a row give an empty entry, and
    // the one at the end opens no further entry. Hence a;b, an empty string and c\.
    output->setParameter("neverembed", "a\\;b;;c\\\\;");
    EXPECT_EQ(output->getOptions().neverEmbed, (std::vector<CEDLString>{"a;b", "", "c\\"}));
    // A preset replaces the settings, so the list of fonts is empty again, but the producer
    // describes the caller and stays.
    output->setPreset("General");
    const CPDFOutputOptions options = output->getOptions();
    EXPECT_EQ(options.producer, "Mine");
    EXPECT_TRUE(options.neverEmbed.empty() && options.jpegChromaSubsampling);
    EXPECT_EQ(options.monoImages.threshold, 1000);
}

TEST_F(PDFOutput, pagesKeepTheirGeometry) {
    // A rotation of -270 degrees is the same as 90 clockwise. The page of 4 by 6 is shown 6 wide
    // and 4 high, and its lower left corner comes to the upper left.
    const PDFFile turned = write({redCorner, "", "/MediaBox [0 0 4 6] /Rotate -270 /TrimBox [1 1 3 3] /Dur 7"});
    EXPECT_EQ(turned.picture(), "RR..../RR..../....../......");
    EXPECT_HAS(turned.text(), "/Dur 7");
    EXPECT_HAS(turned.text(), "/TrimBox [ 1 1 3 3 ]");

    // Poppler draws a unit as a point.
    const Source large{redCorner, "", "/UserUnit 2"};
    EXPECT_HAS(write(large).text(), "/UserUnit 2");
    EXPECT_EQ(write(large).picture(), redCornerPicture);
    // /UserUnit came with PDF 1.6. For an older version the page itself has to grow, from 4 to 8
    // units.
    EXPECT_HAS(write(large, {{"pdfversion", "1.5"}}).text(), "/MediaBox [ 0 0 8 8 ]");
    // No form lists this field, but it has its size from one.
    const Source field{.page = "/UserUnit 2 /Annots [6 0 R]",
                       .catalog = "/AcroForm << /Fields [] /DA (/F 7 Tf) >>",
                       .objects = {"<< /Subtype /Widget /FT /Tx /Rect [0 0 2 2] >>"}};
    // The page is scaled by 2, and so the size 7 has to become 14 in the appearance string that
    // the field inherits from the form.
    EXPECT_HAS(write(field, {{"pdfversion", "1.5"}}).text(), "(/F 14 Tf)");
    // This file has no form, and its field has the size from the one above.
    const Source kid{.page = "/UserUnit 2 /Annots [6 0 R]",
                     .objects = {"<< /Subtype /Widget /Rect [0 0 2 2] /Parent 7 0 R >>",
                                 "<< /FT /Tx /T (a) /DA (/F 7 Tf) /Kids [6 0 R] >>"}};
    EXPECT_HAS(write(kid, {{"pdfversion", "1.5"}}).text(), "(/F 14 Tf)");
}

TEST_F(PDFOutput, placesMoveWithTheirPages) {
    const Source source{
        .page = "/MediaBox [10 20 14 24] /UserUnit 2 /B [7 0 R] /Annots [<< /Subtype /Link /Rect [10 20 11 21] "
                "/A << /S /GoTo /D 8 0 R >> >> << /Subtype /Link /Rect [10 20 11 21] /Dest 8 0 R >> "
                "<< /Subtype /Line /Rect [10 20 11 21] /L [10 20 11 21] /Measure << /X [<< /C 5 >>] >> >>] "
                "/VP [<< /BBox [12 21 13 22] /Measure << /O [11 20] /X [<< /C 3 >>] >> >>]",
        .catalog = "/OpenAction [3 0 R /XYZ 13 null 0] /Threads [6 0 R] /StructTreeRoot 9 0 R",
        .objects = {"<< /F 7 0 R >>", "<< /T 6 0 R /P 3 0 R /N 7 0 R /V 7 0 R /R [11 21 12 23] >>",
                    "[3 0 R /FitR 11 21 12 22]", "<< /Type /StructTreeRoot /K 10 0 R >>",
                    "<< /S /Table /P 9 0 R /K 11 0 R /A [<< /O /Layout /BBox [10 21 12 24] >>] >>",
                    "<< /S /TR /P 10 0 R /K 12 0 R >>", "<< /S /TD /P 11 0 R /Pg 3 0 R >>"},
    };
    // When the page keeps its box and its unit, the places keep their numbers.
    const std::string kept = write(source).text();
    EXPECT_HAS(kept, "/FitR 11 21 12 22 ]");
    EXPECT_HAS(kept, "/R [ 11 21 12 23 ]");
    // PDF 1.5 has no /UserUnit and the corner moves to zero, so a point (x, y) becomes (2(x - 10),
    // 2(y - 20)). The rectangle 11 21 12 22 gives 2 2 4 4.
    const std::string text = write(source, {{"pdfversion", "1.5"}, {"forcemediaboxoriginzero", "true"}}).text();
    EXPECT_HAS(text, "/FitR 2 2 4 4 ]");
    // Coordinates that are null stay null, and the zoom isn't a coordinate: 13 becomes 6 and the
    // rest is as before.
    EXPECT_HAS(text, "/XYZ 6 null 0 ]");
    EXPECT_HAS(text, "/R [ 2 2 4 6 ]");
    EXPECT_HAS(text, "/BBox [ 4 2 6 4 ]");
    EXPECT_HAS(text, "/O [ 2 0 ]");
    // A measure says how much one unit on the page stands for. Distances have doubled, so its
    // factors are halved, from 3 to 1.5 and from 5 to 2.5, to keep the measured values.
    EXPECT_HAS(text, "/C 1.5");
    EXPECT_HAS(text, "/C 2.5");
    EXPECT_HAS(text, "/BBox [ 0 2 4 8 ]");

    // The page grows at its lower edge, by four of its units.
    const shared_ptr<IDocumentAssembly> assembly = open(source.bytes());
    const shared_ptr<IDOMFixedPage> content = assembly->getDocument(0)->getPage(0)->editContent();
    // The model counts from the top and PDF from the bottom, so more room below raises the y of
    // what is on the page: 21 becomes 25. The x stays.
    content->setHeight(content->getHeight() * 2);
    resetOutput();
    const std::string grown = write(assembly).text();
    EXPECT_HAS(grown, "/FitR 11 25 12 26 ]");
    EXPECT_HAS(grown, "/R [ 11 25 12 27 ]");

    const shared_ptr<IDocumentAssembly> cropped = open(source.bytes());
    const shared_ptr<IPage> page = cropped->getDocument(0)->getPage(0);
    // The model counts in 96ths of an inch. A unit of this page is two points, which are 8/3 of
    // them, so the box begins one unit from the edges and is two units wide and high.
    page->editContent()->setCropBox({8 / 3., 8 / 3., 16 / 3., 16 / 3.}); // It leaves out a unit at each edge.
    IPageCropperTransform::create(root)->transformPage(page);
    resetOutput();
    // What was at (11, 21) is now the corner of the page, whose box still begins at (10, 20). All
    // numbers are therefore one less.
    EXPECT_HAS(write(cropped).text(), "/FitR 10 20 11 21 ]");
}

// The page model has no targets for scripts, for the views of other files and the like.
TEST_F(PDFOutput, bookmarksKeepTheirActions) {
    const Source source{.catalog = "/Outlines 6 0 R",
                        .objects = {"<< /First 7 0 R /Last 8 0 R /Count 2 >>",
                                    "<< /Title (a) /Parent 6 0 R /Next 8 0 R /A << /S /Named /N /NextPage >> >>",
                                    "<< /Title (b) /Parent 6 0 R /Prev 7 0 R /A << /S /GoTo /D [3 0 R /FitH 3] "
                                    "/Next << /S /JavaScript /JS (beep) >> >> >>"}};
    // Written once as it is and once for archives, where the jump and the named action are allowed
    // and the script that follows the jump isn't.
    const std::string kept = write(source).text(), archived = write(source, {{"preset", "PDF/A-2b"}}).text();
    for (const std::string& text : {kept, archived}) {
        EXPECT_HAS(text, "/NextPage");
        EXPECT_HAS(text, "/FitH 3 ]");
    }
    EXPECT_HAS(kept, "(beep)");
    EXPECT_LACKS(archived, "(beep)");
    resetOutput();
    // PDF/X needs another form here: the jump becomes a plain destination of the bookmark, without
    // an action around it.
    const std::string printed = write(source, {{"preset", "PDF/X-4"}}).text();
    EXPECT_HAS(printed, "/FitH 3 ]") << "PDF/X forbids actions, but no destinations";
    EXPECT_LACKS(printed, "/GoTo");

    Source offset = source;
    // The lower edge is at 1, so moving the corner to zero turns the height 3 into 2. The script
    // after the jump must survive this rewriting.
    offset.page = "/MediaBox [0 1 4 5]";
    resetOutput();
    const std::string moved = write(offset, {{"forcemediaboxoriginzero", "true"}}).text();
    EXPECT_HAS(moved, "(beep)");
    EXPECT_HAS(moved, "/FitH 2 ]");

    const shared_ptr<IDocumentAssembly> assembly = open(source.bytes());
    // The first bookmark, whose own action goes to the next page.
    const auto bookmark = assembly->getDocument(0)->getOutline()->getTree()->getRoot()->getChild(0)->getValue();
    const auto target = createInstance<IDOMExternalTarget>(root.get(), classid::CDOMExternalTarget);
    target->setURI("http://other/caf\u00e9 a%20b");
    // A new target replaces the action that was read from the file; otherwise the bookmark would
    // keep going to the next page.
    bookmark->setTarget(target);
    resetOutput();
    const std::string changed = write(assembly).text();
    // The é becomes its two UTF-8 bytes with percent signs and the space becomes %20. The %20 that
    // was there already stays, as encoding its percent sign again would change the address.
    EXPECT_HAS(changed, "(http://other/caf%c3%a9%20a%20b)");
    EXPECT_LACKS(changed, "/NextPage");
}

TEST_F(PDFOutput, laterDocumentsKeepTheirFormFields) {
    // Two fields in the form: Group, whose part has a value, and Sum, which is in the calculation
    // order /CO. The font size tells the documents apart, and the alignment /Q depends on it: 1
    // for size 4 and otherwise 2.
    const auto form = [](const std::string& value, const std::string& size) {
        return Source{
            .page = "/Annots [8 0 R 9 0 R]",
            .catalog = "/AcroForm << /Fields [6 0 R 7 0 R] /CO [9 0 R] /DA (/F " + size + " Tf) /Q " +
                       (size == "4" ? "1" : "2") + " /DR << /Font << /F" + size + " 5 0 R >> >> >>",
            .objects = {"<< /T (Group) /Kids [8 0 R] >>", "<< /T (Sum) /FT /Tx /Kids [9 0 R] >>",
                        "<< /Subtype /Widget /FT /Tx /Parent 6 0 R /T (Part) /V (" + value + ") /Rect [0 0 2 2] >>",
                        "<< /Subtype /Widget /Parent 7 0 R /Rect [0 0 2 2] >>"}}
            .bytes();
    };
    // With a form in the first document the two must be joined; without one the later form has to
    // be brought into a file that had none.
    for (const bool firstHasForm : {true, false}) {
        const shared_ptr<IDocumentAssembly> assembly = open(firstHasForm ? form("one", "3") : Source{}.bytes());
        assembly->appendDocument(open(form("two", "4"))->getDocument(0));
        const shared_ptr<IDocument> written = open(write(assembly).bytes)->getDocument(0);
        const IForm::Fields fields = written->getForm()->getFields();
        // Ends the test if the number is wrong, because the next line counts from the end of the
        // list.
        ASSERT_EQ(fields.size(), firstHasForm ? 4U : 2U);
        // Fields of the later document follow those of the first, so its group is the last but
        // one.
        const shared_ptr<IFormField>& group = fields[fields.size() - 2];
        // Another value needs another name.
        EXPECT_EQ(group->getPartialName() == "Group", !firstHasForm);
        // The first document has one page, so this is the page of the second.
        const shared_ptr<IPage> page = written->getPage(1);
        const auto part = dynamicCast<IWidgetAnnotation>(page->getAnnotations().at(0));
        EXPECT_EQ(written->getForm()->getValue(part).at(0), "two");
        EXPECT_EQ(written->getForm()->getParentFields(part->getReference()).at(0)->getUniqueId(), group->getUniqueId());
        // A file has one form with one default appearance and one alignment. The later document's
        // own values, size 4 and centred, must therefore hold for its fields although the first
        // form says otherwise.
        EXPECT_EQ(written->getForm()->getDefaultAppearance(part), "/F 4 Tf");
        EXPECT_EQ(part->getQuadding(), IFieldEntries::eCentred);
        const auto dictionary = dynamicCast<IPDFDictionary>(written->getForm()->getObjectStore()->getRoot());
        // Each document has one of its two fields in the calculation order, and both entries must
        // arrive.
        EXPECT_EQ(dynamicCast<IPDFArray>(dictionary->get("CO"))->getLength(), fields.size() / 2);
    }
}

TEST_F(PDFOutput, aDocumentMayComeTwice) {
    const Source source{.page = "/Annots [8 0 R]",
                        .catalog = "/AcroForm 6 0 R /Names << /EmbeddedFiles << /Names [(a) 9 0 R] >> >>",
                        .objects = {"<< /Fields [7 0 R] >>", "<< /FT /Tx /T (a) /Kids [8 0 R] >>",
                                    "<< /Subtype /Widget /Parent 7 0 R /Rect [0 0 2 2] >>",
                                    "<< /Type /Filespec /F (a) /EF << /F 10 0 R >> >>", stream("", "attached")}};
    const shared_ptr<IDocumentAssembly> assembly = open(source.bytes());
    // The very same document object stands in the assembly twice, and then a clone of it. These
    // count as one source: three pages, one field, and one attached file that isn't missed.
    assembly->appendDocument(assembly->getDocument(0));
    assembly->appendDocument(assembly->getDocument(0)->clone());
    CLossReport losses;
    // Losses are collected in the report while the scope lasts.
    const CLossScope scope(&losses);
    const shared_ptr<IDocument> written = open(write(assembly).bytes)->getDocument(0);
    EXPECT_EQ(written->getNumPages(), 3U);
    EXPECT_EQ(written->getForm()->getFields().size(), 1U);
    EXPECT_EQ(losses.describe(), std::vector<std::string>());

    // Opened once more, the same bytes are a different document. Its attachment has the name of
    // one that is already there, so it is left out, and the report says so.
    assembly->appendDocument(open(source.bytes())->getDocument(0));
    resetOutput();
    write(assembly);
    EXPECT_EQ(losses.describe(), std::vector<std::string>{"1 attached file was left out (a)"});
}

// The second widget of a page that comes twice is one of its own, and takes its place beside the first.
TEST_F(PDFOutput, eachWidgetIsListedOnceThoughItsPageComesTwice) {
    const Source form{.page = "/Annots [6 0 R 8 0 R]",
                      .catalog = "/AcroForm << /Fields [6 0 R 7 0 R] >>",
                      .objects = {"<< /Subtype /Widget /FT /Tx /T (a) /Rect [0 0 2 2] >>", "<< /T (b) /Kids [8 0 R] >>",
                                  "<< /Subtype /Widget /FT /Tx /T (c) /Parent 7 0 R /Rect [0 0 2 2] >>"}};
    // In one case the first document itself comes twice. In the other its page is first added to a
    // blank document, and the form follows with the document it belongs to.
    for (const bool isMoved : {false, true}) {
        const shared_ptr<IDocument> later = open(form.bytes())->getDocument(0);
        const shared_ptr<IDocumentAssembly> assembly = open(isMoved ? Source{}.bytes() : form.bytes());
        if (isMoved)
            assembly->getDocument(0)->appendPage(later->getPage(0), later);
        else
            assembly->appendDocument(assembly->getDocument(0));
        assembly->appendDocument(later); // The values are the same, and so the names stay.
        resetOutput();
        const shared_ptr<IDocument> written = open(write(assembly).bytes)->getDocument(0);
        std::set<CPDFFarReference> widgets;
        // When the page was added to a blank document, that document's own page comes first and
        // has no widgets. The bool serves as the number of the page to begin with.
        for (uint32_t page = isMoved; page < written->getNumPages(); ++page)
            for (const shared_ptr<IAnnotation>& widget : written->getPage(page)->getAnnotations()) {
                EXPECT_TRUE(written->getForm()->hasWidget(widget->getReference())) << isMoved << ' ' << page;
                // `insert` tells whether the reference is new, so a widget that two pages share
                // fails here.
                EXPECT_TRUE(widgets.insert(widget->getReference()->getIdentity()).second);
            }
        std::map<std::string, size_t> widgetsOfFields; // In the other document, the widgets are the fields.
        for (const shared_ptr<IFormField>& field : written->getForm()->getFields()) {
            // Adds up, because several fields may have the same name.
            widgetsOfFields[field->getPartialName()] += field->getWidgets().size();
            for (const shared_ptr<IFormField>& kid : field->getFields())
                widgetsOfFields[kid->getPartialName()] += kid->getWidgets().size();
        }
        EXPECT_EQ(widgetsOfFields, (std::map<std::string, size_t>{{"a", 2}, {"b", isMoved ? 0 : 1}, {"c", 2}}));
    }
}

TEST_F(PDFOutput, groupsOfPagesKeepTheirOrder) {
    const shared_ptr<IDocumentAssembly> assembly = IDocumentAssembly::create(root);
    std::string expected;
    for (const char letter : std::string("abcdefgh")) {
        assembly->appendDocument(
            open(Source{"BT /F 2 Tf (" + std::string(1, letter) + ") Tj ET"}.bytes())->getDocument(0));
        // pdftotext ends each page with a form feed; its line breaks are removed in the command
        // below.
        expected += {letter, '\f'};
    }
    // Eight pages in groups of one or three, the last of which isn't full, and in one group that
    // is larger than the document. The text has to come in the order of the pages each time.
    for (const char* group : {"0", "1", "3", "30"})
        EXPECT_EQ(write(assembly, {{"maxaccumulatedpages", group}}).run("pdftotext $F - | tr -d '\\n'"), expected)
            << group;
}

// Pages wait for those that share their fonts, but large ones would fill the memory.
TEST_F(PDFOutput, largePagesDontWaitForMany) {
    for (const bool isLarge : {false, true}) {
        const shared_ptr<IDocument> document = open(photograph.bytes())->getDocument(0);
        const shared_ptr<IDOMFixedPage> content = document->getPage(0)->editContent();
        // A million empty groups make the page large in memory without adding anything to see. For
        // the small page the loop doesn't run.
        for (int i = 0; isLarge && i < 1'000'000; ++i)
            content->appendChild(IDOMGroup::create(root.get()));
        const shared_ptr<IEDLTempStoreObject> stored = root->getTempStore()->createTempObject();
        // The writer is driven by hand, since the test has to look at the output between two
        // pages.
        const shared_ptr<IOutputWriter> writer =
            output->openWriter(IDocumentAssembly::create(root), stored->createWriter());
        writer->beginDocument(document);
        for (int i = 0; i < 2; ++i) // The second page follows while the first one waits.
            writer->writePage(i ? open(Source{}.bytes())->getDocument(0)->getPage(0) : document->getPage(0));
        CEDLString written;
        IInputStream::readAllToString(stored->createReader(false), written);
        // The image of the first page alone has more than 10,000 bytes when it is written. So the
        // size tells whether the page has gone out or still waits, before the document is ended.
        EXPECT_EQ(written.size() > 10000, isLarge);
        // Closes the document and the file in the order that the writer needs, although the check
        // is done.
        writer->endDocument();
        writer->finish();
    }
}

TEST_F(PDFOutput, layersStayOrAreSettled) {
    const PDFFile file = write(layered);
    EXPECT_EQ(file.picture(), redCornerPicture);
    // Both layers and both marks in the content survive, so the blue square is still in the file
    // and merely switched off.
    EXPECT_EQ(countOf(file.text(), "/Type /OCG"), 2);
    EXPECT_EQ(countOf(file.content(), "BDC"), 2);

    // The layers of a second document are not in the file, and what they hide must not appear.
    const shared_ptr<IDocumentAssembly> two = open(Source{}.bytes());
    two->appendDocument(open(layered.bytes())->getDocument(0));
    EXPECT_EQ(write(two).picture(2), redCornerPicture);

    // Nor are those of a page that comes without its document, whether that has layers or not.
    for (const Source& first : {Source{}, layered}) {
        // The page is added without its document, unlike in the tests that pass both. The settings
        // of its layers still have to decide what is seen.
        const shared_ptr<IDocumentAssembly> joined = open(first.bytes());
        joined->getDocument(0)->appendPage(open(layered.bytes())->getDocument(0)->getPage(0));
        // PDF 1.4 has no layers and 1.7 has them; the picture of the second page must be the same
        // in both.
        for (const char* version : {"1.4", "1.7"})
            EXPECT_EQ(write(joined, {{"pdfversion", version}}).picture(2), redCornerPicture) << version;
    }

    // Layers came with PDF 1.5. For 1.4 the content of the hidden one has to be dropped, since
    // nothing in the file could hide it.
    const PDFFile early = write(layered, {{"pdfversion", "1.4"}});
    EXPECT_EQ(early.picture(), redCornerPicture);
    EXPECT_LACKS(early.text(), "/OC");
}

TEST_F(PDFOutput, membershipsKeepTheirRule) {
    Source source = layered;
    source.resources = "/Properties << /A 8 0 R /B 9 0 R >>";
    // Layer 6 is on and 7 is off, so "6 and not 7" is true and the red square shows. The rule of
    // the next object wants both layers on, which is false and hides the blue one.
    source.objects.push_back("<< /Type /OCMD /VE [/And 6 0 R [/Not 7 0 R]] >>");
    source.objects.push_back("<< /Type /OCMD /OCGs [6 0 R 7 0 R] /P /AllOn >>");
    const PDFFile file = write(source);
    EXPECT_EQ(file.picture(), redCornerPicture);
    EXPECT_HAS(file.text(), "/VE [ /And");
    EXPECT_HAS(file.text(), "/P /AllOn");
}

TEST_F(PDFOutput, markedContentMayReferToALaterPage) {
    // Here the objects are numbered from 1: the catalog, the list of pages, two equal pages and,
    // as 5, the content that both pages use.
    const std::string page = "<< /Type /Page /Parent 2 0 R /MediaBox [0 0 4 4] /Contents 5 0 R >>";
    PdfText source({"<< /Type /Catalog /Pages 2 0 R >>", "<< /Type /Pages /Count 2 /Kids [3 0 R 4 0 R] >>", page, page,
                    stream("", "/Span << /First 3 0 R /Last 4 0 R >> BDC 0 0 2 2 re f EMC")});
    const PDFFile file = write(open(source.withTable()));
    // The properties stand in the content itself and refer to pages. The output moves them to the
    // resources as MC0, and its references must lead to the pages of the new file, even from the
    // first page to the second, which is written after it.
    for (const char* number : {"1", "2"})
        EXPECT_EQ(file.run(std::string("mutool show $F pages/") + number +
                           "/Resources/Properties/MC0/Last/Type pages/1/Resources/Properties/MC0/First/Type"),
                  "/Page\n/Page\n");
}

TEST_F(PDFOutput, annotationsStandOnceAndAreTransformed) {
    const PDFFile file = write(annotated);
    EXPECT_EQ(file.picture(), redCornerPicture);
    EXPECT_EQ(countOf(file.text(), "/Subtype /Square"), 1);
    // The look is drawn by the annotation and must not be painted into the page as well. So its
    // colour occurs once in the file and not at all in the content.
    EXPECT_EQ(countOf(file.text(), "1 0 0 rg"), 1);
    EXPECT_LACKS(file.content(), "rg");
    // Converting the colours of the page isn't enough: the look of the annotation has to be
    // converted too.
    EXPECT_LACKS(write(annotated, {{"targetcolorspace", "DeviceGray"}, {"convertallcolors", "true"}}).text(), " rg");
}

TEST_F(PDFOutput, annotationsWithMalformedPointsKeepTheirLook) {
    // An /RD with one number in place of four, a line without its end points and an ink list whose
    // entry isn't a list of points.
    for (const std::string entries : {"/Square /RD [1]", "/Line", "/Ink /InkList [1]"}) {
        Source source = annotated;
        // Replaces the type in the annotation; the object with its look doesn't contain the word
        // and stays.
        for (std::string& object : source.objects)
            if (const size_t type = object.find("/Square"); type != std::string::npos)
                object.replace(type, 7, entries);
        const PDFFile file = write(source);
        EXPECT_EQ(file.messages, "") << entries;
        // The appearance stream is complete, so the annotation can be shown although its own
        // points are of no use.
        EXPECT_EQ(file.picture(), redCornerPicture) << entries;
        EXPECT_HAS(file.text(), entries.substr(0, 5));
    }
}

TEST_F(PDFOutput, aFieldThatIsCalledAWidgetKeepsItsWidgets) {
    // The field calls itself a widget, but its /Kids has the widget that is on the page. The link
    // from that widget to the field has to remain.
    const PDFFile file = write(Source{.page = "/Annots [7 0 R]",
                                      .catalog = "/AcroForm << /Fields [6 0 R] >>",
                                      .objects = {"<< /Subtype /Widget /FT /Tx /T (Name) /Kids [7 0 R] >>",
                                                  "<< /Subtype /Widget /Parent 6 0 R /Rect [0 0 2 2] >>"}});
    EXPECT_EQ(countOf(file.text(), "/Parent"), 2) << "of the page and of the widget";
}

TEST_F(PDFOutput, linksMayShareTheirBorder) {
    // Both links refer to one border array, whose third number is the width 0. Each link must get
    // its own border without a line; a reader draws a line of width 1 when nothing is said.
    const std::string link = "<< /Subtype /Link /Rect [0 0 2 2] /Border 8 0 R /Dest [3 0 R /Fit] >>";
    const PDFFile file = write(Source{.page = "/Annots [6 0 R 7 0 R]", .objects = {link, link, "[0 0 0]"}});
    EXPECT_EQ(countOf(file.text(), "/W 0"), 2);
}

TEST_F(PDFOutput, aLongTextThatManyObjectsShareIsWrittenOnce) {
    const std::string text(5000, 'x');
    // Both notes refer to object 8 for their text.
    const std::string note = "<< /Subtype /Text /F 4 /Rect [0 0 2 2] /Contents 8 0 R >>";
    const PDFFile file = write(Source{.page = "/Annots [6 0 R 7 0 R]", .objects = {note, note, "(" + text + ")"}});
    EXPECT_EQ(countOf(file.text(), text), 1);
    // Both notes still have their entry, so the text was shared and not dropped from one of them.
    EXPECT_EQ(countOf(file.text(), "/Contents "), 3) << "of the page and of both notes";
}

TEST_F(PDFOutput, documentKeepsWhatItHasBesideItsPages) {
    // The mark 0 in the content, the parent tree and the structure element 9 belong together: the
    // structured text can be found only if all three fit. Object 11 refers to itself and to an
    // object 99 that doesn't exist, so copying it has to end in spite of the circle and the gap.
    const PDFFile file = write({
        .content = "/P << /MCID 0 >> BDC " + std::string(hello) + "EMC",
        .page = "/MediaBox [0 0 20 20] /StructParents 0",
        .catalog = "/Lang (de) /Outlines 6 0 R /StructTreeRoot 8 0 R /MarkInfo << /Marked true >> /Loop 11 0 R "
                   "/PageLabels << /Nums [0 << /S /r /St 4 >>] >> /Dests << /Top [3 0 R /Fit] >> "
                   "/Names << /EmbeddedFiles << /Names [(a) << /Type /Filespec /F (a) /EF << /F 10 0 R >> >>] >> >>",
        .objects = {"<< /First 7 0 R /Last 7 0 R >>", "<< /Title (Start) /Parent 6 0 R /Dest [3 0 R /Fit] >>",
                    "<< /Type /StructTreeRoot /K 9 0 R /ParentTree << /Nums [0 [9 0 R]] >> >>",
                    "<< /S /P /P 8 0 R /Pg 3 0 R /K 0 >>", stream("/Filter /ASCIIHexDecode", "616263>"),
                    "<< /Self 11 0 R /Nothing 99 0 R >>"},
    });
    EXPECT_EQ(file.messages + file.complaints(), "");
    EXPECT_HAS(file.run("pdfinfo -struct-text $F"), "\"Hello\"");
    EXPECT_HAS(file.run("pdfinfo -dests $F"), "1 [ Fit");
    EXPECT_HAS(file.run("qpdf --json --json-key=outlines $F"), "\"destpageposfrom1\": 1");
    // The attachment was stored as hexadecimal digits: 61, 62 and 63 are a, b and c.
    EXPECT_EQ(file.run("qpdf --show-attachment=a $F"), "abc");
    for (const char* part : {"/Lang (de)", "/St 4", "/Self"})
        EXPECT_HAS(file.text(), part);
}

TEST_F(PDFOutput, tellsThatAttachedFilesStay) {
    CLossReport losses;
    const CLossScope scope(&losses);
    const Source source{.catalog = "/Names << /EmbeddedFiles << /Names [(a) << /Type /Filespec /F (a) "
                                   "/EF << /F 6 0 R >> >>] >> >>",
                        .objects = {stream("/Filter /ASCIIHexDecode", "616263>")}};
    // Without an attached file there is nothing to tell, even if the option is set.
    EXPECT_EQ(write(Source{}, {{"retainembeddedfiles", "false"}}).messages, "");
    EXPECT_TRUE(losses.isEmpty());
    resetOutput();
    // The option doesn't take the files away. The caller gets a report instead.
    EXPECT_EQ(write(source, {{"retainembeddedfiles", "false"}}).run("qpdf --show-attachment=a $F"), "abc");
    ASSERT_FALSE(losses.isEmpty());
    EXPECT_HAS(losses.describe().front(), "attached files stay");
}

TEST_F(PDFOutput, informationKeepsItsNumbersWhereItMay) {
    std::string source = Source{}.bytes();
    // The last /Root is in the trailer, behind the table of objects. Text that is inserted there
    // moves no object, so the positions in the table stay right.
    source.insert(source.rfind("/Root"),
                  "/Info << /Title (T) /Checked true /Issue 7 /Serial 20240101123 /Weight 1.5 >> ");
    const std::string text = write(open(source)).text(), archive = write(open(source), {{"preset", "PDF/A-1b"}}).text();
    EXPECT_HAS(archive, "/Title (T)");
    // Entries that aren't text stay with their type in an ordinary file, even the serial number,
    // which doesn't fit into 32 bits. For PDF/A they are left out, while the title remains.
    for (const char* part : {"/Checked true", "/Issue 7", "/Serial 20240101123", "/Weight 1.5"}) {
        EXPECT_HAS(text, part);
        EXPECT_LACKS(archive, part);
    }
}

// Neither names nor XMP packets can hold a zero.
TEST_F(PDFOutput, informationLosesItsZeros) {
    std::string source = Source{}.bytes();
    // #00 is a zero in a name and \000 one in a string. Without it, /My#00 has the same name as
    // /My, and of the two the value 1 has to be kept.
    source.insert(source.rfind("/Root"), "/Info << /Ti#00tle (T) /Author (A\\000nn) /My (1) /My#00 (2) >> ");
    for (const char* preset : {"PDF/A-1b", "PDF/X-4"}) {
        const PDFFile file = write(open(source), {{"preset", preset}});
        EXPECT_EQ(file.complaints(), "") << preset;
        EXPECT_HAS(file.run("pdfinfo -custom $F"), "Title:           T\n");
        EXPECT_HAS(file.run("pdfinfo -custom $F"), "My:              1\n");
    }
    // The zero goes from the middle of the text, and the letters on both sides of it close up.
    EXPECT_HAS(write(open(source), {{"preset", "PDF/A-1b"}}).text(), "/Author (Ann)");
}

TEST_F(PDFOutput, bookmarksOfAllDocumentsAreWritten) {
    // A document of one page with a single bookmark that leads to this page.
    const auto titled = [this](const std::string& title) {
        return open(Source{.catalog = "/Outlines << /First 6 0 R /Last 6 0 R >>",
                           .objects = {"<< /Title (" + title + ") /Dest [3 0 R /Fit] >>"}}
                        .bytes());
    };
    const shared_ptr<IDocumentAssembly> three = titled("One");
    // The document in the middle has no bookmarks but still counts as a page, so the last bookmark
    // has to lead to page 3.
    three->appendDocument(open(Source{}.bytes())->getDocument(0));
    three->appendDocument(titled("Three")->getDocument(0));
    const std::string outlines = write(three).run("qpdf --json --json-key=outlines $F | tr -d ' \\n'");
    EXPECT_HAS(outlines, "\"destpageposfrom1\":1,\"kids\":[],");
    EXPECT_LT(outlines.find("\"title\":\"One\""), outlines.find("\"title\":\"Three\""));
    EXPECT_HAS(outlines, "\"destpageposfrom1\":3");

    const shared_ptr<IEDLTempStoreObject> stored = root->getTempStore()->createTempObject();
    const shared_ptr<IOutputWriter> writer = output->openWriter(three, stored->createWriter());
    // Writes the first and the third document and passes over the second, as a caller of the
    // writer may.
    for (const uint32_t i : {0, 2}) {
        const shared_ptr<IDocument> document = three->getDocument(i);
        writer->beginDocument(document);
        writer->writePage(document->getPage(0));
        writer->endDocument();
        // The title is changed after the end of its document but before the end of the file. The
        // writer must have taken the bookmarks by then.
        document->getOutline()->getTree()->getRoot()->getChild(0)->getValue()->setTitle(u"Late");
    }
    writer->finish();
    CEDLString bytes;
    IInputStream::readAllToString(stored->createReader(false), bytes);
    const std::string text = PDFFile(bytes).text();
    EXPECT_HAS(text, "(Three)");
    EXPECT_LACKS(text, "(Late)") << "the document was changed after it had been written";
}

// Han characters alone don't tell their language.
TEST_F(PDFOutput, formGetsAFontInThePreferredLanguage) {
    // The value is the UTF-16 text U+4E2D, a Han character that the form's own font Helvetica
    // doesn't have. The output therefore has to add a font, and the character alone doesn't say
    // from which collection.
    const Source form{
        .page = "/Annots [6 0 R]",
        .catalog = "/AcroForm << /Fields [6 0 R] /DA (/Helv 2 Tf) /DR << /Font << /Helv 5 0 R >> >> >>",
        .objects = {"<< /Subtype /Widget /FT /Tx /T (Name) /V <FEFF4E2D> /Rect [0 0 4 4] /P 3 0 R >>"},
    };
    // Each language belongs to one character collection, whose name stands in the font that was
    // added.
    for (const auto& [language, collection] : {std::pair{eFormLanguage::japanese, "(Japan1)"},
                                               {eFormLanguage::korean, "(Korea1)"},
                                               {eFormLanguage::simplifiedChinese, "(GB1)"},
                                               {eFormLanguage::traditionalChinese, "(CNS1)"}}) {
        output->setPreferredFormLanguage(language);
        const PDFFile file = write(form);
        EXPECT_EQ(file.messages + file.complaints(), "");
        EXPECT_HAS(file.text(), collection);
        // One composite font is enough; a second would mean that the font was added twice.
        EXPECT_EQ(countOf(file.text(), "/DescendantFonts"), 1);
    }
}

// Office programs list all pictures of the file there.
TEST_F(PDFOutput, picturesAmongTheResourcesOfTheFormAreNotWrittenAgain) {
    // The picture is listed in the resources of the form, but no field draws it. The resources
    // have to stay for the sake of the font.
    const PDFFile file = write(Source{
        .page = "/Annots [6 0 R]",
        .catalog = "/AcroForm << /Fields [6 0 R] /DR << /Font << /F 5 0 R >> /XObject << /Im 7 0 R >> >> >>",
        .objects = {"<< /Subtype /Widget /FT /Tx /T (Name) /Rect [0 0 4 4] /P 3 0 R >>",
                    stream("/Subtype /Image /Width 1 /Height 1 /BitsPerComponent 8 /ColorSpace /DeviceGray", "x")}});
    EXPECT_HAS(file.text(), "/DR");
    EXPECT_LACKS(file.text(), "/Image");
}

TEST_F(PDFOutput, repeatedShapesAreWrittenInEqualWords) {
    std::string hatch = "0.5 w ";
    // Ten rows of 20 shapes, five units apart, with rectangles and lines by turns.
    for (int i = 0; i < 200; ++i) {
        const std::string place = "q 1 0 0 1 " + std::to_string(i % 20 * 5) + " " + std::to_string(i / 20 * 5) + " cm ";
        // Before shape 100 the graphics state is closed, the colour is set to red outside of it,
        // and the place is opened again. The change of colour thus lasts for the shapes that
        // follow.
        hatch += place + (i == 100 ? "Q 1 0 0 rg " + place : "") + (i % 2 ? "1 1 m 4 3 l S" : "1 1 2 3 re f") + " Q ";
    }
    const Source source{.content = hatch + "BT /F 9 Tf 5 52 Td (Hello) Tj ET", .page = "/MediaBox [0 0 100 60]"};
    const PDFFile file = write(source);
    EXPECT_EQ(file.messages + file.complaints(), "");
    // Each of the ten rows has 19 steps of 5 units to the right. Written as steps from one shape
    // to the next, they are the same words again and again, which compress well. In the source,
    // where places count from the corner of the page, these words stand once.
    EXPECT_GT(countOf(file.text(), "1 0 0 1 5 0 cm"), 140);
    // The shorter way of writing must not move anything, so the source is drawn for comparison.
    EXPECT_EQ(file.picture(), PDFFile(source.bytes()).picture());
}

TEST_F(PDFOutput, passwordsProtectTheFile) {
    // One row for each method of encryption: RC4 with 40 and 128 bits, and AES with 128 and 256.
    // The version and the length of the key select it together.
    const struct {
        const char *version, *bits, *expected;
    } cases[] = {{"1.3", "40", "R = 2"}, {"1.4", "128", "R = 3"}, {"1.7", "128", "AESv2"}, {"2.0", "256", "AESv3"}};
    for (const auto& c : cases) {
        // Compares `bits` as a string, because two pointers to characters would be compared by
        // their address. Permission 4 is the bit for printing; it allows nothing else.
        const PDFFile file = write(annotated, {{"pdfversion", c.version},
                                               {"keylength", c.bits},
                                               {"encryptmetadata", c.bits == std::string("40") ? "true" : "false"},
                                               {"userpassword", "é"},
                                               {"ownerpassword", "o"},
                                               {"permissions", "4"}});
        // The file must not open without a password.
        EXPECT_HAS(file.run("qpdf --check $F"), "invalid password");
        EXPECT_EQ(file.complaints("--password=é"), "");
        EXPECT_HAS(file.text("--password=é --decrypt"), "(Note)");
        const std::string encryption = file.run("qpdf --password=é --show-encryption $F");
        EXPECT_HAS(encryption, c.expected);
        EXPECT_HAS(encryption, "print low resolution: allowed");
        EXPECT_HAS(encryption, "modify anything: not allowed");

        // The SDK reads its own file and has to find the same settings as qpdf.
        const auto input = dynamicCast<IPDFInput>(IInput::create(root, eFormatPDF));
        input->setPassword("é");
        const auto security = input->open(streamOf(file.bytes))->getSequenceObject();
        EXPECT_EQ(security->getHandlerName() + " " + security->getPassword(), "Standard é");
        EXPECT_EQ(std::to_string(security->getKeyLength()), c.bits);
        EXPECT_EQ(security->getEncryptMetadata(), c.expected[0] == 'R') << "Older methods always do.";
        // The user's password opens the file but doesn't give the rights of its owner.
        EXPECT_FALSE(security->hasOwnerAccess());
    }

    CLossReport losses;
    const CLossScope scope(&losses);
    resetOutput();
    // A password without a length for the key doesn't encrypt. The file is written all the same,
    // with a report of the loss.
    EXPECT_EQ(write(annotated, {{"userpassword", "u"}}).complaints(), "");
    ASSERT_FALSE(losses.isEmpty()) << "The caller must learn that anybody can open the file.";
    EXPECT_HAS(losses.describe().front(), "not encrypted");
}

// The end of the process mustn't take the ciphers from running jobs. What `atexit` was given first runs last.
TEST_F(PDFOutput, filesAreEncryptedAndReadWhileTheProcessEnds) {
    GTEST_FLAG_SET(death_test_style, "threadsafe"); // Each process then begins without ciphers.
    // Static, because a handler for `atexit` is a plain function and can't capture anything.
    static std::function<void()> job;
    const auto workAtExit = [] {
        // Registered before the job runs for the first time. Handlers run in reverse order, so
        // those that the libraries register during the job come before this one, and the second
        // run of the job meets what they have left.
        std::atexit([] {
            std::thread(job).join(); // The variables of this thread itself are gone by now.
            // Ends the process at once with 1 if a check has failed and with 0 otherwise. Nothing
            // else that would run at the end can change this result.
            _exit(HasFailure());
        });
        // The first run loads the ciphers, and with them whatever clears them away at the end.
        job();
        // The code 2 would remain if the handler didn't end the process itself, and the test
        // expects 0.
        exit(2);
    };
    job = [&] { write(Source{redCorner}, {{"keylength", "256"}, {"ownerpassword", "o"}}); };
    EXPECT_EXIT(workAtExit(), testing::ExitedWithCode(0), "");
    // The same for reading: the file has to be decrypted in a process that is about to end.
    job = [&] {
        const auto input = dynamicCast<IPDFInput>(IInput::create(root, eFormatPDF));
        input->setPassword("user");
        EXPECT_TRUE(input->open(TESTS "/pdf/aes-256.pdf")->getDocument(0)->getPage(0));
    };
    EXPECT_EXIT(workAtExit(), testing::ExitedWithCode(0), "");
}

// Some office programs write them without a rectangle.
TEST_F(PDFOutput, popupsThatViewersPlaceAreNoLoss) {
    // The popup has no /Rect, which leaves its place to the viewer. It isn't carried over, so one
    // annotation remains, and this isn't reported as a loss.
    const Source source{.page = "/Annots [6 0 R 7 0 R]",
                        .objects = {"<< /Subtype /Text /Rect [0 0 2 2] /Popup 7 0 R >>", "<< /Subtype /Popup >>"}};
    CLossReport losses;
    const CLossScope scope(&losses);
    EXPECT_EQ(open(write(open(source.bytes())).bytes)->getDocument(0)->getPage(0)->getAnnotations().size(), 1U);
    EXPECT_EQ(losses.describe(), std::vector<std::string>());
}

TEST_F(PDFOutput, hostMayAllowWhatADocumentForbids) {
    // Permission 4 allows printing and nothing else to those who don't have the owner's password.
    const PDFFile secured =
        write(annotated, {{"keylength", "128"}, {"ownerpassword", "o"}, {"permissions", "4"}, {"pdfversion", "1.7"}});
    resetOutput();
    output->setAllowedPermissions(ePermissionCopy);
    // The output is refused with error 114, as the document doesn't permit it.
    EXPECT_TRUE(write(open(secured.bytes)).messages.starts_with("114 "));

    int32_t permissions = 0;
    // From here on the host is asked. The handler has no captures, so the permissions come back
    // through the user data; the variable has to live as long as a message may arrive.
    root->getLiteMessageHandler()->subscribe(
        CEDLOutputFromEncryptedSourceMessage::classID.words[3],
        [](CLiteMessage& message) {
            auto& question = dynamic_cast<CEDLOutputFromEncryptedSourceMessage&>(message);
            *static_cast<int32_t*>(question.getUserData()) = question.permissions;
            // Lifts the refusal for this output; without it the result would be the same as above.
            question.denyOutput = false;
            return messageHandled;
        },
        &permissions);
    const PDFFile allowed = write(open(secured.bytes));
    EXPECT_EQ(allowed.messages + allowed.complaints(), "");
    // The host learns what the document allows: of printing and copying, just the first.
    EXPECT_EQ(permissions & (ePermissionPrint | ePermissionCopy), ePermissionPrint);
}

TEST_F(PDFOutput, fileForRecipientsOpensWithTheirKey) {
    // Makes a private key and a certificate signed with it, both in one text. Held as a file, they
    // can be given to further commands by $F.
    const PDFFile identity(runCommand("openssl req -x509 -newkey rsa:2048 -nodes -keyout - -subj /CN=a 2>/dev/null"));
    const std::string certificate = identity.run("openssl x509 -in $F -outform DER");
    // One recipient with one certificate and the permission to print, and a key of 128 bits.
    output->setRecipientsEncryption(128, {{{streamOf(certificate)}, ePermissionPrint}}, true);
    const PDFFile file = write(annotated);
    EXPECT_HAS(file.bytes, "adbe.pkcs7.s5");
    // /Standard would be the method with passwords, which must not appear beside the one for
    // recipients.
    EXPECT_LACKS(file.bytes, "/Standard");
    const shared_ptr<IPDFInput> input = IPDFInput::create(getRoot(root), nullptr);
    // An input without a key can't open the file. The same input is then given the certificate
    // with its private key, packed as PKCS #12 with an empty password.
    EXPECT_THROW(input->open(streamOf(file.bytes)), IEDLError);
    input->setCertificateStream(streamOf(identity.run("openssl pkcs12 -export -legacy -in $F -passout pass:")));
    EXPECT_EQ(input->open(streamOf(file.bytes))->getDocument(0)->getPage(0)->getAnnotations()[0]->getContents(),
              "Note");
    // A recipient without a certificate could never open the file, so this is an error.
    output->setRecipientsEncryption(128, {{}}, true);
    EXPECT_TRUE(write(annotated).messages.starts_with("16 "));
    output->setPreset("Print"); // The recipients stay, and the length of the key doesn't.
    EXPECT_TRUE(write(annotated).messages.starts_with("110 "));
    // A length of 0 without recipients turns the encryption off again, and the output works as
    // before.
    output->setRecipientsEncryption(0, {}, true);
    EXPECT_EQ(write(annotated).complaints(), "");
}

TEST_F(PDFOutput, updateAppendsWhatHasChanged) {
    Source source = annotated;
    source.content = std::string(hello) + "0 0 1 rg 2 2 2 2 re f";
    const std::string withTable = source.bytes();
    // The same document with its objects packed into streams, where the table of objects is a
    // stream as well. An update has to continue either kind.
    const std::string withStreams = PDFFile(withTable).run("qpdf --object-streams=generate $F -");
    output->setIncrementalOutput(true);
    for (const std::string& original : {withTable, withStreams}) {
        const shared_ptr<IDocumentAssembly> assembly = open(original);
        const shared_ptr<IDocument> document = assembly->getDocument(0);
        // Two changes: an annotation has another text, and a page of another document stands
        // before the old one.
        document->getPage(0)->getAnnotations()[0]->setContents("Changed");
        document->insertPage(open(layered.bytes())->getDocument(0)->getPage(0), 0);
        const PDFFile file = write(assembly);
        ASSERT_EQ(file.messages + file.complaints(), "");
        // The file begins with the original, byte for byte; all changes are behind it.
        ASSERT_TRUE(file.bytes.starts_with(original));
        // The table that is added has to be of the same kind as the one before: a stream, marked
        // by /XRef, for the file with streams and plain text for the other.
        EXPECT_EQ(countOf(file.bytes.substr(original.size()), "/XRef"), original == withStreams);
        EXPECT_HAS(file.picture(1), "RR../RR..");
        EXPECT_EQ(file.picture(2), PDFFile(original).picture());
        // The old page hasn't been edited, so its content must be the same operators and not a new
        // drawing that looks alike.
        EXPECT_EQ(file.content(2), PDFFile(original).content());
        EXPECT_HAS(file.text(), "(Changed)");
        EXPECT_HAS(file.run("pdffonts -f 2 $F"), "Helvetica");
    }
}

// Poppler takes a file for damaged when a number below its /Size has no entry.
TEST_F(PDFOutput, updateListsNumbersThatStayUnused) {
    // The note and its popup refer to each other. Copying the note alone into the other file is
    // what leaves numbers without an object.
    const Source source{
        .page = "/Annots [6 0 R 7 0 R]",
        .objects = {"<< /Subtype /Text /Rect [0 0 2 2] /Contents (Copied) /Popup 7 0 R >>",
                    "<< /Subtype /Popup /Rect [0 0 2 2] /Parent 6 0 R >>"},
    };
    const std::string withTable = Source{redCorner}.bytes();
    const std::string withStreams = PDFFile(withTable).run("qpdf --object-streams=generate $F -");
    for (const std::string& original : {withTable, withStreams}) {
        const shared_ptr<IDocumentAssembly> assembly = open(original);
        assembly->getDocument(0)->getPage(0)->addAnnotation(
            open(source.bytes())->getDocument(0)->getPage(0)->getAnnotations()[0]);
        const PDFFile file = write(assembly, {{"incrementaloutput", "true"}});
        ASSERT_TRUE(file.bytes.starts_with(original)) << file.messages;
        EXPECT_HAS(file.text(), "(Copied)");
        // Counts the error messages that Poppler gives while drawing at a low resolution.
        EXPECT_EQ(file.run("pdftoppm -r 9 $F /dev/null | grep -c Error"), "0\n");
    }
}

TEST_F(PDFOutput, updateDrawsEditedPagesAnew) {
    const std::string original = layered.bytes();
    const shared_ptr<IDocumentAssembly> assembly = open(original);
    // Asking for editable content is enough for the page to count as edited, even if nothing is
    // changed.
    assembly->getDocument(0)->getPage(0)->editContent();
    const PDFFile file = write(assembly, {{"incrementaloutput", "true"}, {"pdfversion", "2.0"}});
    ASSERT_TRUE(file.bytes.starts_with(original)) << file.messages;
    EXPECT_NE(file.content(), PDFFile(original).content());
    EXPECT_EQ(file.picture(), redCornerPicture);
    // The header belongs to the original bytes and can't be changed, so the catalog names the
    // higher version.
    EXPECT_HAS(file.text(), "/Version /2.0");
}

TEST_F(PDFOutput, damagedPageLabelsCostOnlyThemselves) {
    // Labels have to be a dictionary with a number tree. The 5 is dropped without a message, and
    // the rest of the document is written.
    const PDFFile file = write(Source{.content = redCorner, .catalog = "/PageLabels 5"});
    EXPECT_EQ(file.messages + file.complaints(), "");
    EXPECT_LACKS(file.text(), "/PageLabels");
}

TEST_F(PDFOutput, aPageMayStandInTheListOfPages) {
    std::string text = Source{redCorner}.bytes();
    // Takes the text of the page object and puts it into the list of pages in place of the
    // reference [3 0 R], which is 7 characters long. As the positions in the table are wrong after
    // that, qpdf repairs the file first and its warnings are discarded.
    const size_t start = text.find("<< /Type /Page /Parent"), end = text.find("\nendobj", start);
    const std::string page = text.substr(start, end - start);
    text.replace(text.find("[3 0 R]"), 7, "[" + page + "]");
    const std::string original = PDFFile(text).run("qpdf --static-id --object-streams=disable $F - 2>/dev/null");
    // A page without a number of its own has to work both when the file is written anew and when
    // it is updated.
    for (const char* incremental : {"false", "true"})
        EXPECT_EQ(write(open(original), {{"incrementaloutput", incremental}}).picture(), redCornerPicture);
}

TEST_F(PDFOutput, updateMovesWhatLeadsToAMovedPage) {
    // The first page, with its corner at (10, 20), is the target of links on a second page, of a
    // thread, of a structure element and of the opening action. Some destinations are separate
    // objects and some stand where they are used.
    std::string text =
        Source{.page = "/MediaBox [10 20 14 24] /B [12 0 R]",
               .catalog = "/Threads [11 0 R] /StructTreeRoot 13 0 R /OpenAction 15 0 R",
               .objects = {"<< /Type /Page /Parent 2 0 R /MediaBox [0 0 9 9] /Annots [7 0 R 8 0 R] >>",
                           "<< /Subtype /Link /Rect [1 1 2 2] /Dest [3 0 R /XYZ 11 21 0] >>",
                           "<< /Subtype /Link /Rect [1 1 2 2] /A 9 0 R >>", "<< /S /GoTo /D 10 0 R >>",
                           "[3 0 R /FitR 11 22 13 23]", "<< /F 12 0 R >>",
                           "<< /T 11 0 R /P 3 0 R /N 12 0 R /V 12 0 R /R [12 21 13 24] >>",
                           "<< /Type /StructTreeRoot /K 14 0 R >>",
                           "<< /S /Figure /P 13 0 R /Pg 3 0 R /A << /O /Layout /BBox [11 21 13 23] >> >>",
                           "<< /S /GoTo /D [3 0 R /FitH 23] >>"}}
            .bytes();
    // Adds object 6 to the list as the second page. The text to replace is 22 characters long, and
    // qpdf corrects the positions that shift.
    text.replace(text.find("/Count 1 /Kids [3 0 R]"), 22, "/Count 2 /Kids [3 0 R 6 0 R]");
    const std::string original = PDFFile(text).run("qpdf --object-streams=disable $F - 2>/dev/null");
    const shared_ptr<IDocumentAssembly> assembly = open(original);
    // Editing the first page makes the update write it anew, with its corner at zero.
    assembly->getDocument(0)->getPage(0)->editContent();
    const PDFFile file = write(assembly, {{"incrementaloutput", "true"}, {"forcemediaboxoriginzero", "true"}});
    ASSERT_TRUE(file.bytes.starts_with(original)) << file.messages;
    // Each place has lost 10 in x and 20 in y: 11 22 13 23 has become 1 2 3 3. The links are on a
    // page that wasn't edited, so the update has to include objects outside the moved page.
    for (const char* place : {"/XYZ 1 1 0 ]", "/FitR 1 2 3 3 ]", "/FitH 3 ]", "/R [ 2 1 3 4 ]", "/BBox [ 1 1 3 3 ]"})
        EXPECT_HAS(file.text(), place);
}

TEST_F(PDFOutput, fileThatCannotBeUpdatedIsWrittenAnew) {
    const std::string sound = Source{redCorner}.bytes();
    std::string pageAsTree = sound;
    pageAsTree.replace(pageAsTree.find("/Pages 2"), 8, "/Pages 3");
    // Bytes before the header, no pointer to the table of objects, and a catalog that names the
    // page where it should name the list of pages. An update would need the positions and the
    // structure of the original to be sound.
    for (const std::string& original : {"junk\n" + sound, sound.substr(0, sound.find("startxref")), pageAsTree}) {
        const PDFFile file = write(open(original), {{"incrementaloutput", "true"}});
        EXPECT_EQ(file.complaints(), "");
        // /Prev leads from an update to the older table, so its absence shows that the file is new
        // as a whole.
        EXPECT_LACKS(file.bytes, "/Prev");
        EXPECT_EQ(file.picture(), redCornerPicture);
    }
}

TEST_F(PDFOutput, anImageThatClaimsEndlessRowsCostsOnlyItself) {
    // The image claims a billion rows and has data for one sample. It lies on the unit square in
    // the corner, where the red square covers it.
    const Source source{.content = "/I Do 1 0 0 rg 0 0 2 2 re f",
                        .resources = "/XObject << /I 6 0 R >>",
                        .objects = {stream("/Subtype /Image /Width 1 /Height 1000000000 /BitsPerComponent 8 "
                                           "/ColorSpace /DeviceRGB",
                                           "abc")}};
    EXPECT_EQ(write(source).picture(), redCornerPicture);
}

TEST_F(PDFOutput, privateNumbersBeyondTheRangeOfIntegersKeepTheirValue) {
    // Two values just outside the range of 32 bits and a much larger one. Written with .0 they are
    // real numbers, which readers don't have to fit into an integer.
    const PDFFile file = write(Source{.catalog = "/Own [3141592653 -2147483649 123456789012345]"});
    EXPECT_HAS(file.text(), "3141592653.0 -2147483649.0 123456789012345.0");
}

TEST_F(PDFOutput, signaturesStayOnlyInTheirOwnFile) {
    // Object 6 is the signature of the field Chair and also the certification in /Perms; 8 holds
    // the usage rights. That makes two byte ranges in the file.
    const std::string original =
        Source{.page = "/Annots [7 0 R]",
               .catalog = "/AcroForm << /Fields [7 0 R] /SigFlags 3 >> /Perms << /DocMDP 6 0 R /UR3 8 0 R >>",
               .objects = {"<< /Type /Sig /Filter /Own /ByteRange [0 9 20 9] /Contents <0123> >>",
                           "<< /Type /Annot /Subtype /Widget /FT /Sig /T (Chair) /F 4 /Rect [0 0 2 2] /V 6 0 R "
                           "/AP << /N 9 0 R >> >>",
                           "<< /Type /Sig /Filter /Own /ByteRange [0 9 20 9] /Contents <4567> >>",
                           stream("/Subtype /Form /BBox [0 0 2 2]", "1 0 0 rg 0 0 2 2 re f")}}
            .bytes();
    CLossReport losses;
    const CLossScope scope(&losses);
    // An update leaves the signed bytes as they are, so both signatures stay and nothing is lost.
    const PDFFile update = write(open(original), {{"incrementaloutput", "true"}});
    EXPECT_TRUE(update.bytes.starts_with(original));
    EXPECT_EQ(countOf(update.text(), "/ByteRange"), 2);
    EXPECT_TRUE(losses.isEmpty());

    const shared_ptr<IDocumentAssembly> assembly = open(original);
    // Opened a second time, the file is another document. Its signature covers bytes that aren't
    // part of the first one.
    const shared_ptr<IDocument> other = open(original)->getDocument(0);
    assembly->getDocument(0)->appendPage(other->getPage(0), other);
    CLossReport lossesOfMerging;
    {
        // The inner scope collects the losses of merging by themselves, so that the outer report
        // can be counted below.
        const CLossScope inner(&lossesOfMerging);
        const PDFFile merged = write(assembly, {{"incrementaloutput", "true"}});
        EXPECT_EQ(countOf(merged.text(), "/ByteRange"), 2) << "the other file's signature doesn't hold here";
    }
    EXPECT_EQ(lossesOfMerging.describe().size(), 1U);

    // Written anew, the bytes that were signed no longer exist, so signatures, flags and
    // permissions have to go. The space after /V keeps the check from meeting longer names that
    // begin with the same letter.
    const PDFFile anew = write(open(original), {{"incrementaloutput", "false"}});
    for (const char* part : {"/ByteRange", "/SigFlags", "/Perms", "/V "})
        EXPECT_LACKS(anew.text(), part);
    EXPECT_HAS(anew.text(), "(Chair)");
    EXPECT_EQ(anew.picture(), redCornerPicture) << "the field keeps its look";
    // One report for the field and one for the usage rights. It ends the test if the number is
    // wrong, as both are read next.
    ASSERT_EQ(losses.describe().size(), 2U);
    EXPECT_HAS(losses.describe()[0], "(Chair)");
    EXPECT_HAS(losses.describe()[1], "usage rights");
}

TEST_F(PDFOutput, layersMayBeAddedWhileWriting) {
    for (const bool allowed : {false, true}) {
        const shared_ptr<IDocumentAssembly> assembly = open(layered.bytes());
        const shared_ptr<IDocument> document = assembly->getDocument(0);
        const shared_ptr<IEDLTempStoreObject> stored = root->getTempStore()->createTempObject();
        // The option has to be set before the writer is opened.
        output->setAllowOptionalContentUpdateDuringWrite(allowed);
        const shared_ptr<IOutputWriter> writer = output->openWriter(assembly, stored->createWriter());
        writer->beginDocument(document);
        // The layer is created after its document has begun, when the list of layers could already
        // be settled.
        document->getOptionalContent()->createGroup("Latecomer", true);
        writer->writePage(document->getPage(0));
        writer->endDocument();
        writer->finish();
        CEDLString bytes;
        IInputStream::readAllToString(stored->createReader(false), bytes);
        // One mention of the new layer if the option allows it and none otherwise. Either way, the
        // page looks the same as before.
        EXPECT_EQ(countOf(PDFFile(bytes).text(), "Latecomer"), allowed);
        EXPECT_EQ(PDFFile(bytes).picture(), PDFFile(layered.bytes()).picture());
    }
}

TEST_F(PDFOutput, opaquePageKeepsItsGroupUnlessToldOtherwise) {
    // Nothing on the page is transparent, so the group has no influence on the picture. It stays
    // unless the option takes it away.
    const Source source{.content = redCorner, .page = "/Group << /S /Transparency /CS /DeviceRGB >>"};
    EXPECT_HAS(write(source).text(), "/Group");
    EXPECT_LACKS(write(source, {{"forceemitpagegroup", "false"}}).text(), "/Group");
}

TEST_F(PDFOutput, unfinishedFileNeverGetsItsName) {
    // A folder of its own, so that everything the writer creates can be seen in a list.
    const std::filesystem::path folder =
        std::filesystem::temp_directory_path() / ("pdfoutput" + std::to_string(getpid()));
    std::filesystem::create_directories(folder);
    const shared_ptr<IDocumentAssembly> assembly = open(Source{redCorner}.bytes());
    const shared_ptr<IDocument> document = assembly->getDocument(0);
    for (const bool finishes : {false, true}) {
        shared_ptr<IOutputWriter> writer = output->openWriter(assembly, (folder / "out.pdf").string());
        // A page needs a document that has begun, and the file can't be finished while one is
        // open. Both calls throw, and the writer can still be used in the right order afterwards.
        EXPECT_THROW(writer->writePage(document->getPage(0)), IEDLError);
        writer->beginDocument(document);
        writer->writePage(document->getPage(0));
        EXPECT_THROW(writer->finish(), IEDLError);
        writer->endDocument();
        if (finishes)
            writer->finish();
        // Giving up the writer without `finish` has to remove what was written so far.
        writer.reset();
        // Lists hidden files too, so a temporary file that stays behind would be noticed.
        EXPECT_EQ(runCommand("ls -A " + folder.string()), finishes ? "out.pdf\n" : "");
    }
    const shared_ptr<IDocumentAssembly> again =
        IInput::create(root, eFormatPDF)->open((folder / "out.pdf").u16string());
    // The name isn't plain ASCII and comes as UTF-16, which has to lead to the same file as the
    // name used by the file system.
    output->writeAssembly(again, (folder / u"ü.pdf").u16string());
    EXPECT_TRUE(std::filesystem::exists(folder / u"ü.pdf"));
    // The input still reads from out.pdf, so writing over it would destroy the source during the
    // work. It has to be refused.
    EXPECT_THROW(output->writeAssembly(again, (folder / "out.pdf").string()), IEDLError);
    std::filesystem::remove_all(folder);
}

TEST_F(PDFOutput, pageThatFailsEndsTheFile) {
    // Somebody made a gradient whose function has too few colour components.
    const auto gradient = createInstance<IDOMShadingPatternBrush>(root.get(), classid::CDOMShadingPatternType2Brush);
    // RGB needs three components, and the function below has one output. The mistake shows when
    // the page is written, not when the gradient is made.
    gradient->setColorSpace(IDOMColorSpaceDeviceRGB::create(root.get()));
    IDOMExponentialFunction::Data gray;
    gray.domain = {0, 1};
    gray.numOutputs = 1;
    gradient->setFunction(IDOMExponentialFunction::create(root.get(), gray));
    // Both ways of writing have to pass on the error of a page instead of ending with a file that
    // lacks it.
    for (const char* option : {"linearize", "incrementaloutput"}) {
        resetOutput();
        const shared_ptr<IDocumentAssembly> assembly = open(photograph.bytes());
        const shared_ptr<IDOMFixedPage> page = assembly->getDocument(0)->getPage(0)->editContent();
        page->insertChild(
            nullptr,
            IDOMPathNode::create(root.get(), IDOMPathGeometry::createFromRect(root.get(), {0, 0, 9, 9}), gradient),
            false);
        EXPECT_HAS(write(assembly, {{option, "true"}}).messages, "typecheck");
    }
}

TEST_F(PDFOutput, aStreamThatRefusesBytesIsAWriteError) {
    // Any result but 0 tells the SDK that the bytes weren't taken.
    const auto refuse = [](void*, const void*, uint32_t) { return 1; };
    const shared_ptr<IDocumentAssembly> assembly = open(Source{redCorner}.bytes());
    try {
        output->writeAssembly(assembly, IOutputStream::createFromCallback(root.get(), refuse, nullptr));
        // Reached when nothing was thrown, which would mean that the refusal was ignored.
        ADD_FAILURE() << "The file can't have been written.";
    } catch (const IEDLError& error) {
        EXPECT_EQ(error.getErrorCode(), errWrite);
    }
}

TEST_F(PDFOutput, monitorCountsAndAborts) {
    // Remembers the number of pages that the output announces.
    struct CWatcher : IProgressTick {
        void tick() override {}
        void setPageCount(uint32_t count) override { pages = count; }
        uint32_t pages = 0;
    };
    struct CLateAbort : IAbort {
        // Says no three times and yes from the fourth question on, so the output has begun its
        // work when it is stopped.
        bool isAborted() override { return ++questions > 3; }
        int questions = 0;
    };
    const shared_ptr<CWatcher> watcher(new CRCObjectSingle<CWatcher>);
    output = IPDFOutput::create(root, IProgressMonitor::create(watcher, new CRCObjectSingle<CLateAbort>));
    // Stopping is reported as error 15, like other failures.
    EXPECT_TRUE(write(Source{redCorner}).messages.starts_with("15 "));
    // The number of pages arrives before the output is stopped.
    EXPECT_EQ(watcher->pages, 1U);
}

TEST_F(PDFOutput, pageMadeWithoutASizeIsASheetOfA4) {
    const shared_ptr<IDocument> document = IDocument::create(root);
    // The page is given neither a size nor content.
    document->appendPage(IPage::create(root));
    const shared_ptr<IDocumentAssembly> assembly = IDocumentAssembly::create(root);
    assembly->appendDocument(document);
    for (const eFormat format : {eFormatPDF, eFormatPostScript, eFormatXPS}) {
        const shared_ptr<IEDLTempStoreObject> file = root->getTempStore()->createTempObject();
        IOutput::create(root, format)->writeAssembly(assembly, file->createWriter());
        const shared_ptr<IDocumentAssembly> written = IInput::create(root, format)->open(file->createReader(false));
        const shared_ptr<IPage> page = written->getDocument(0)->getPage(0);
        // Sizes are in 96ths of an inch, so A4 is about 793.7 by 1122.5. The tolerance is for
        // formats that round to whole points: 595 points are 793.3, and 842 are 1122.7.
        EXPECT_NEAR(page->getWidth(), 210 / 25.4 * 96, 0.7) << format;
        EXPECT_NEAR(page->getHeight(), 297 / 25.4 * 96, 0.7) << format;
    }
}

// Mailings have pages by the hundred thousand.
TEST_F(PDFOutput, aWrittenPageNeedsLittleMemoryUntilTheEnd) {
    constexpr size_t count = 1000;
    // Twenty half transparent groups, each with two black squares side by side. Groups need
    // objects of their own in the file, so pages with them could leave more behind than empty
    // pages.
    const auto appendGroups = [this](IDOMFixedPage& content) {
        for (int i = 0; i < 20; ++i) {
            const shared_ptr<IDOMNode> group = IDOMTransparencyGroup::create(
                root.get(), Matrix(), nullptr, 0.5F, nullptr, eBlendNormal, nullptr, false, false);
            for (const double x : {0, 9})
                group->appendChild(IDOMPathNode::create(
                    root.get(), IDOMPathGeometry::createFromRect(root.get(), {x, 0, 9, 9}),
                    IDOMSolidColorBrush::create(root.get(), createDeviceGrayColor(root.get(), 0))));
            content.appendChild(group);
        }
    };
    for (const bool hasGroups : {false, true}) {
        resetOutput();
        const shared_ptr<IDocumentAssembly> assembly = IDocumentAssembly::create(root);
        const shared_ptr<IOutputWriter> writer =
            output->openWriter(assembly, root->getTempStore()->createTempObject()->createWriter());
        // The document of the writer and the pages have no connection, so a page can be released
        // as soon as it has been written.
        writer->beginDocument(IDocument::create(root));
        // Writes a thousand pages, none of which outlives its round, and gives the number of bytes
        // that the heap then has in use.
        const auto writePages = [&] {
            for (size_t i = 0; i < count; ++i) {
                const shared_ptr<IPage> page = IPage::create(root);
                if (hasGroups)
                    appendGroups(*page->editContent());
                writer->writePage(page);
            }
            return mallinfo2().uordblks;
        };
        // The first thousand pages fill whatever is set up once. What the second thousand adds,
        // divided by their number, is the cost of a page: less than 1500 bytes.
        const size_t before = writePages();
        EXPECT_LT((writePages() - before) / count, 1500u) << hasGroups;
        writer->endDocument();
        writer->finish();
    }
}

TEST_F(PDFOutput, documentWithoutPagesIsAFile) {
    // Linearizing puts the first page in front, and here there is none. The output still has to
    // give a readable file.
    const PDFFile file = write(IDocumentAssembly::create(root), {{"linearize", "true"}});
    EXPECT_EQ(file.messages, "");
    EXPECT_HAS(file.run("qpdf --show-npages $F"), "0");
}

} // namespace

// A small file may have thousands of them. They are copied to the disk where several filters have packed them.
TEST_F(PDFOutput, attachmentsThatUnpackWithoutEndAreTooMuch) {
    const platform::scoped_environment budget("VEXA_WORK_BUDGET", "200000000");
    // The attached file consists of zeros that were compressed twice, so the second filter works
    // on the output of the first. Little of this size shows in the document itself.
    const auto errorWith = [&](size_t megabytes) {
        const Source source{.catalog = "/Names << /EmbeddedFiles << /Names [(a) << /F (a) /EF << /F 6 0 R >> >>] >> >>",
                            .objects = {stream("/Filter [/FlateDecode /FlateDecode]",
                                               deflated(deflated(std::string(megabytes << 20, 0))))}};
        return errorOf([&] {
            output->writeAssembly(open(source.bytes()), root->getTempStore()->createTempObject()->createWriter());
        });
    };
    EXPECT_EQ(errorWith(1), 0);
    // 16 megabytes are 16,777,216 bytes, well below the number in the budget, and yet too much.
    // The budget is thus no plain count of unpacked bytes, and the numbers here have to be checked
    // when the weights change.
    EXPECT_EQ(errorWith(16), errTooMuchWork);
}
