// Tables of small PostScript jobs with what they print, under the start-up that the program uses.
#pragma once

#include "psinstance.h"

#include <gtest/gtest.h>

#include <algorithm>

struct PsCase {
    std::string job, output;
};

// Lines of the output are joined by blanks. Every job must leave the operand stack empty.
inline void check(std::initializer_list<PsCase> cases, const std::string& prologue = {}) {
    PsInstance instance("");
    for (const PsCase& c : cases) {
        instance.runJob(prologue + "\n" + c.job + "\n count 0 ne { (left:) = pstack } if\n");
        std::string output = instance.takeOutput();
        std::ranges::replace(output, '\n', ' ');
        output.erase(output.find_last_not_of(' ') + 1);
        EXPECT_EQ(output, c.output) << c.job;
    }
}
