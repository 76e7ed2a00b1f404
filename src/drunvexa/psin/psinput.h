// The PostScript and EPS input: distils the whole job when it is opened, and gives the pages of that PDF file.
#pragma once

#include "drunvexa/input.h"

namespace DrunVexa {

// A job that fails after it has finished pages opens with those; the assembly's throwInputError tells the error. Any
// other failure, and a job without pages, is thrown by `open`.
class IPSInput : public IInput {
public:
    // An EPS file may have a binary preview, and its page is its bounding box.
    static shared_ptr<IPSInput> create(const shared_ptr<CDrunVexa>& root, bool isEPS,
                                       const shared_ptr<IProgressMonitor>& monitor);

    // The job ends at the Universal Exit Language sequence. The caller has opened the stream, and may read on from
    // there.
    virtual void setUELHandling(bool on) = 0;
    // Sets the PostScript that runs before each job, or none if the stream is null.
    virtual void setPrologStream(const shared_ptr<DIZ::IInputStream>& stream) = 0;
    // Does the same for the end of each job.
    virtual void setEpilogStream(const shared_ptr<DIZ::IInputStream>& stream) = 0;
};

} // namespace DrunVexa
