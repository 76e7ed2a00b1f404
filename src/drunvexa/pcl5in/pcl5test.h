// For the tests of PCL5: jobs go through the input, and come back as the places of their characters or as pictures.
#pragma once

#include "drunvexa/pcl5in/pcl5input.h"

#include "drunvexa/page.h"
#include "transforms/transformtest.h"

namespace DrunVexa::pcl5 {

class Pcl5Test : public TransformTest {
protected:
    using Pages = std::vector<shared_ptr<DIZ::IDOMFixedPage>>;

    // A sheet of one inch by one inch, with the logical page and the cursor in its top left corner.
    static const std::string smallPage;

    // A command such as "*b" and 'W' with its count and its data.
    static std::string withData(const std::string& command, const std::string& data, char letter = 'W');
    static std::string bytes(std::initializer_list<int> values);
    static std::string words(std::initializer_list<int> values); // big-endian

    shared_ptr<IDocumentAssembly> open(const std::string& job);
    // Of all documents. An error in the job is thrown.
    Pages pagesOf(const std::string& job);

    // "A@720,900 B@1440,900 | C@0,900": the characters of each page. Their places are in 1/7200 inch on the sheet,
    // counted from where the cursor's origin is on an upright A4 page.
    std::string textOf(const std::string& job);
    static std::string textOf(const shared_ptr<DIZ::IDOMFixedPage>& page);

    // The top left pixels of the first page, with '/' between the rows: '#' is black, '.' white, "rgbcmy" are the other
    // primaries, and '?' is all else.
    std::string pictureOf(const std::string& job, uint32_t width, uint32_t height, double resolution = 75);
    static std::string describe(const CPicture& picture, uint32_t width, uint32_t height);
    static uint32_t countInk(const CPicture& picture);

    const shared_ptr<IPCL5Input> input = DIZ::dynamicCast<IPCL5Input>(IInput::create(root, eFormatPCL5));
};

} // namespace DrunVexa::pcl5
