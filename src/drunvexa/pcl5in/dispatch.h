// The loops that read a job, and the table that names the handler of each command.
#pragma once

#include "drunvexa/pcl5in/handler.h"

namespace DrunVexa::pcl5 {

enum class eRunResult { pageAvailable, jobEnded };

// Runs until the device has a completed page, or to the job's end: a universal exit or the end of the data. The last
// pages may come together with the end.
eRunResult pcl5_run_to_page(PCL5Context& context);
// Runs to the end of the context's input, which is a macro.
void pcl5_run(PCL5Context& context);

// Both take the data of a command, or as much of it as is there. Where data was cut short, what the page has so far is
// still printed, and the error is told at the job's end.
Bytes pcl5_read_data(PCL5Context& context, int32_t count);
void pcl5_skip_data(PCL5Context& context, int32_t count);
// Passes over zeros between commands. Drivers pad with up to a thousand; whole blocks of them are what a disk has lost.
void pcl5_skip_zeros(PCL5Context& context);

} // namespace DrunVexa::pcl5
