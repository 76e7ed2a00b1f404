// The parameters of HP-GL/2 commands. A command ends where something other than a number or a separator comes.
#pragma once

#include "drunvexa/pcl5in/basics.h"
#include "drunvexa/printjob/jobreader.h"

namespace DrunVexa::pcl5::hpgl2 {

// Each reading function returns nothing at the command's end.
class CScanner {
public:
    explicit CScanner(CJobReader& input) : m_input(input) {}

    // Commands whose parameters are text read the input themselves.
    CJobReader& getInput() { return m_input; }

    bool atEnd();
    // The number is clamped to about ±2^30.
    std::optional<double> readNumber();
    std::optional<int32_t> readInt();
    // These two are clamped to 16 bits.
    std::optional<double> readReal16();
    std::optional<int32_t> readInt16();
    std::optional<Point> readPoint();
    std::optional<Point> readPoint16();

private:
    CJobReader& m_input;
};

} // namespace DrunVexa::pcl5::hpgl2
