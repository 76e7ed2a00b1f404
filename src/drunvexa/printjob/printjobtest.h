// For the tests of the printer languages: jobs go through an input, and come back as pages, tickets and pictures.
#pragma once

#include "drunvexa/input.h"
#include "drunvexa/page.h"
#include "transforms/transformtest.h"

#include <map>

namespace DrunVexa {

class PrintJobTest : public TransformTest {
protected:
    using Pages = std::vector<shared_ptr<DIZ::IDOMFixedPage>>;

    explicit PrintJobTest(eFormat format) : m_input(IInput::create(root, format)) {}
    template<class Input> shared_ptr<Input> getInput() const { return DIZ::dynamicCast<Input>(m_input); }

    static std::string bytes(std::initializer_list<int> values) { return {values.begin(), values.end()}; }
    static std::string words(std::initializer_list<int> values); // big-endian
    // Wraps the body in UELs, behind a PJL header with these statements.
    static std::string pjlJob(const std::string& statements, const std::string& language, const std::string& body);

    shared_ptr<IDocumentAssembly> open(const std::string& job);
    // Returns the pages of all documents. An error in the job is thrown.
    Pages pagesOf(const std::string& job);
    // Returns the message of the job's error, or an empty string if it has none.
    std::string errorMessageOf(const std::string& job);

    // Writes the job in each format, and expects the last path of its first page to look the same there, and to have a
    // pattern whose cells are this many dots wide. Viewers round the edges of a cell to whole pixels: a shade would get
    // another tone if there were only a few dots between them.
    void expectWrittenCells(const std::string& job, double dots, double dotsPerInch);

    // Describes the top left pixels, with '/' between the rows: '#' is black, '.' is white, "rgbcmy" are the other
    // primaries, and '?' is all else.
    static std::string describe(const CPicture& picture, uint32_t width, uint32_t height);
    static uint32_t countInk(const CPicture& picture);
    // Returns a text like "PageCopies=1 PageDuplex=OneSided ".
    static std::string describeTicket(const shared_ptr<DIZ::IDOMJobTk>& ticket);

    // Holds a built-in TrueType font, cut up as a driver does for a download.
    struct CCutFont {
        struct CGlyph {
            int index;
            std::string outline;
        };
        std::string tables; // the data of the segment "GT"
        std::map<char, CGlyph> glyphs;
    };
    CCutFont cutFont(std::string_view name, std::string_view letters);

private:
    const shared_ptr<IInput> m_input;
};

} // namespace DrunVexa
