/*
 * Runs a PostScript job through the engine and makes its PDF readable for tests. distil() gives
 * the file's bytes and the job's messages to a PDFFile, which keeps the bytes in a temporary file
 * for as long as it lives. Its methods hand that file to qpdf or pdftoppm through run() and
 * runCommand(). withSingleBlanks() evens out qpdf's text, so that a test can look for a substring
 * whatever the line breaks.
 */
#include "distilled.h"

#include "psinstance.h"
#include "platform/testhost.h"
#include "rip/kernel/domjob.h"

#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <sstream>
#include <unistd.h>

namespace {

std::string withSingleBlanks(const std::string& text) {
    std::istringstream lines(text);
    std::string result, line, word;
    while (std::getline(lines, line)) {
        // A line counts as a comment when its first character is '%'; a '%' further on stays.
        std::istringstream words(line.starts_with('%') ? "" : line);
        while (words >> word)
            result += (result.empty() ? "" : " ") + word;
    }
    return result;
}

} // namespace

std::string runCommand(const std::string& command) {
    std::string output;
    // The subshell makes 2>&1 hold for the whole command, even for a list with several parts.
    FILE* pipe = popen(("(" + command + ") 2>&1").c_str(), "r");
    for (int c; pipe && (c = fgetc(pipe)) != EOF;)
        output += static_cast<char>(c);
    if (pipe)
        pclose(pipe);
    return output;
}

int countOf(const std::string& text, const std::string& part) {
    int count = 0;
    // The search goes on one character later, so overlapping matches count: "aa" is in "aaa"
    // twice.
    for (size_t at = text.find(part); at != text.npos; at = text.find(part, at + 1))
        ++count;
    return count;
}

std::string trueTypeFont() {
    const std::string bytes = platform::read_bytes("/usr/share/fonts/truetype/dejavu/DejaVuSerif.ttf");
    std::string job = "/sfnts [<";
    for (size_t i = 0; i < bytes.size(); ++i) {
        // A PostScript string holds at most 65535 bytes, so a larger font has to be an array of
        // strings.
        job += i > 0 && i % 32768 == 0 ? "> <" : "";
        job += {"0123456789abcdef"[bytes[i] >> 4 & 15], "0123456789abcdef"[bytes[i] & 15]};
    }
    return job + R"(>] def
        /common { /FontType 42 /FontMatrix matrix /FontBBox [0 0 1 1] /sfnts sfnts /Encoding ISOLatin1Encoding
                  /CharStrings << /.notdef 0 /A 36 /B 37 /Adieresis 134 >> } def
        /Serif << common /FontName /Serif >> definefont pop
        /SerifCID << common /CIDFontType 2 /CIDFontName /SerifCID /CIDCount 3 /GDBytes 2 /CIDMap <000000250086>
                     /CIDSystemInfo << /Registry (Adobe) /Ordering (Identity) /Supplement 0 >>
                     /FontInfo << /GlyphNames2Unicode << 1 <0042> 2 <00c4> >> >> >> /CIDFont defineresource pop
    )";
}

PDFFile::PDFFile(std::string fileBytes, std::string engineMessages)
    : bytes(std::move(fileBytes)), messages(std::move(engineMessages)),
      m_path(std::filesystem::temp_directory_path() / "distilledXXXXXX") {
    close(mkstemp(m_path.data()));
    std::ofstream(m_path, std::ios::binary) << bytes;
}

PDFFile::~PDFFile() { std::remove(m_path.c_str()); }

std::string PDFFile::run(const std::string& command) const { return runCommand("F='" + m_path + "'; " + command); }

std::string PDFFile::complaints(const std::string& options) const {
    // The assignment keeps qpdf's exit status, so the text is printed when that isn't 0.
    return run("said=$(qpdf --check " + options + " $F 2>&1) || echo \"$said\"");
}

std::string PDFFile::text(const std::string& options) const {
    return withSingleBlanks(
        run("qpdf --qdf --object-streams=disable --normalize-content=n --decrypt " + options + " $F -"));
}

std::string PDFFile::content(int page) const {
    // The third line of a page's entry, such as "    4 0 R", names its first content stream; with
    // the blanks squeezed, 4 is the second field.
    return withSingleBlanks(
        run("qpdf --filtered-stream-data $F --show-object=$(qpdf --show-pages $F | grep -A2 '^page " +
            std::to_string(page) + ":' | tail -1 | tr -s ' ' | cut -d' ' -f2)"));
}

std::string PDFFile::picture(int page) const {
    const std::string number = std::to_string(page);
    std::istringstream image(run("pdftoppm -r 72 -f " + number + " -l " + number + " $F"));
    std::string magic, result;
    int width = 0, height = 0, white = 0;
    image >> magic >> width >> height >> white;
    if (magic != "P6")
        return image.str();
    // One byte of white space ends the header; >> would also skip pixels that look like blanks.
    image.get();
    for (int i = 0; i < width * height; ++i) {
        int code = 0;
        bool pure = true;
        for (int channel = 0; channel < 3; ++channel) {
            const int value = image.get();
            // Red counts 4, green 2 and blue 1: (255, 0, 255) gives 5, which is 'M'.
            code = 2 * code + (value > 127);
            pure &= value < 64 || value > 191;
        }
        result += i > 0 && i % width == 0 ? "/" : "";
        result += pure ? "#BGCRMY."[code] : '?';
    }
    return result;
}

PDFFile distil(const std::string& job, const std::string& parameters, bool isArchival) {
    // Declared before the instance, which gets a pointer to it, so that it is destroyed later.
    rip::dom_globals archival{.job_flags = rip::dom_pdf_output | rip::dom_pdf_a};
    PsInstance instance("", "%lib%distinit.ps");
    if (isArchival)
        instance.context->dom = &archival;
    instance.runJob("<< " + parameters + " >> setdistillerparams\n" + job);
    return PDFFile(instance.readFile("%diz%out.pdf"), instance.takeOutput());
}
