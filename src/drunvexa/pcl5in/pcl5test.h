// For the tests of PCL5: jobs go through the input, and come back as the places of their characters or as pictures.
#pragma once

#include "drunvexa/pcl5in/pcl5input.h"
#include "drunvexa/printjob/printjobtest.h"

namespace DrunVexa::pcl5 {

class Pcl5Test : public PrintJobTest {
protected:
    Pcl5Test() : PrintJobTest(eFormatPCL5) {}

    // These commands set up a sheet of one inch by one inch, with the logical page and the cursor in its top left
    // corner.
    static const std::string smallPage;

    // Builds a command such as "*b" and 'W' with its count and its data.
    static std::string withData(const std::string& command, const std::string& data, char letter = 'W');

    // Lists the characters of each page, as in "A@720,900 B@1440,900 | C@0,900". Their places are in 1/7200 inch on the
    // sheet, counted from where the cursor's origin is on an upright A4 page.
    std::string textOf(const std::string& job);
    static std::string textOf(const shared_ptr<DIZ::IDOMFixedPage>& page);

    // Describes the first page.
    std::string pictureOf(const std::string& job, uint32_t width, uint32_t height, double resolution = 75);

    const shared_ptr<IPCL5Input> input = getInput<IPCL5Input>();
};

} // namespace DrunVexa::pcl5
