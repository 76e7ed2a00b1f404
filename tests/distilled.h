// A PDF file that a test has made, as qpdf and Poppler see it.
#pragma once

#include <string>

class PDFFile {
public:
    explicit PDFFile(std::string fileBytes, std::string engineMessages = {});
    ~PDFFile();
    PDFFile(const PDFFile&) = delete;
    PDFFile& operator=(const PDFFile&) = delete;

    // What a shell command prints, to either output; "$F" in it is the file.
    std::string run(const std::string& command) const;
    // Empty when qpdf finds nothing wrong, else all that it says.
    std::string complaints(const std::string& options = {}) const;
    // All objects with their streams decoded, without comments, and with one blank for any white space.
    std::string text(const std::string& options = {}) const;
    // The content stream of a page (from 1) in the same form.
    std::string content(int page = 1) const;
    // A character for each pixel at 72 dpi, the top row first, '/' between rows: '.' white, '#' black, R G B C M Y, and
    // '?' for other colours.
    std::string picture(int page = 1) const;

    const std::string bytes; // empty: no file came of the job
    const std::string messages;

private:
    std::string m_path;
};

// Runs the job in a new distiller instance, after `setdistillerparams` with these entries. A test program
// can do this or use the SDK, but not both: each starts the engine. An archival job is one of the SDK's, for PDF/A.
PDFFile distil(const std::string& job, const std::string& parameters = {}, bool isArchival = false);
// What a shell command prints.
std::string runCommand(const std::string& command);
int countOf(const std::string& text, const std::string& part);
// Defines /Serif as a Type 42 font with a few names; Adieresis is a composite glyph.
std::string trueTypeFont();
