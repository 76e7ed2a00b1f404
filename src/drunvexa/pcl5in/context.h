// Everything that the handlers of one job work on. One thread at a time uses a context.
#pragma once

#include "drunvexa/pcl5in/device/device.h"
#include "drunvexa/pcl5in/fonts/fontregistry.h"
#include "drunvexa/pcl5in/patterns.h"
#include "drunvexa/pcl5in/printstate.h"
#include "drunvexa/printjob/jobreader.h"
#include "drunvexa/printjob/readingbudget.h"

#include "controller/messages/progressmonitor.h"

#include <exception>

namespace DrunVexa::pcl5 {

// A job starts from this configuration, which comes from the input's settings and the job's PJL header.
struct PCL5Config {
    static PCL5Config fromPjl(const CPjlParser& pjl);

    // A monochrome printer (PCL 5e) passes over all commands of colour, and each of its palettes is black and white.
    bool supportsColor = true;
    Pcl5PageSetup pageSetup;
    std::string_view headerError; // It is told at the job's end, unless it is empty.
    uint32_t fontNumber = 0;      // This is the number of the default font among the font registry's internal faces.
    bool darkCourier = false;
    double pitch = 10;
    double pointSize = 12;
    int32_t symbolSet = symbolSetPC8;
    LineTermination lineTermination;
    bool startsInHpgl2 = false;
    bool endsAtExit = false; // Behind the data, a universal exit leads to the next header. It ends the page, too.
    bool skipPrescribe = false;
    IMediaSizeResolver* mediaSizeResolver = nullptr;
    shared_ptr<IAbort> abort; // It may be null.
};

// These resources outlive a job. They never change: a job works on copies, so that a second interpreter can start from
// the same ones.
struct PermanentResources {
    PermanentFonts fonts;
    std::map<ResourceId, MacroBody> macros;
};

struct PCL5Context {
    // The reader stands at the job's first byte.
    PCL5Context(const shared_ptr<CDrunVexa>& root, CJobReader reader, const PCL5Config& config,
                const PermanentResources& resources);
    PCL5Context(const PCL5Context&) = delete;
    PCL5Context& operator=(const PCL5Context&) = delete;

    PermanentResources getPermanentResources() const;
    // Throws errAborted when the caller has aborted the job.
    void checkAbort() const;
    // Returns the bytes before the job reader's position, or fewer at the start of the data.
    std::string getLastBytes(size_t count) const;
    // Has the job go on in HP-GL/2, with the plotter's defaults.
    void insertHpgl2Start();

    // Returns the modified print environment, which is the one in force.
    PCL5PrintEnvironment& mpe() { return state.environments.back(); }
    const PCL5PrintEnvironment& mpe() const { return state.environments.back(); }
    PageCtrlInfo& page() { return mpe().page_info; }
    const PageCtrlInfo& page() const { return mpe().page_info; }
    CPcl5GraphicsState& graphics() { return device.getGraphicsState(); }

    const PCL5Config config;
    CJobReader jobReader;
    CJobReader* input = &jobReader; // While a macro runs, this is the macro's.
    // The running command starts here in the input: with its sequence or, if it isn't the first in that, with its
    // parameter.
    int64_t commandStart = 0;
    bool stop = false;          // A universal exit has ended the job.
    bool awaitsEnd = false;     // Whoever resets the printer before a job does so behind it, too.
    bool awaitsAdvance = false; // A plot that says where it begins (BP) also says where it ends (PG).
    int64_t endOfPlot = -1;     // Up to here the last plot was whole.
    int64_t endOfData = -1;     // The data of the last command that had some, other than text, end here.
    std::exception_ptr refusal; // This is the error of the first command that was refused.

    CVexaDevice device;
    CPcl5FontRegistry fonts;
    std::map<FontKey, FontKey> fontAliases;
    MacroStore macros;
    CReadingBudget budget;        // This is what macros may do until the next page is there.
    CReadingBudget budgetOfPages; // So many pages may end within macros.
    PatternStore patterns;
    PCL5PrintState state;
};

// A page reports this if something on it is no command and no text, as behind a block that the file has lost.
inline constexpr DIZ::CLossKind lossOfSense{"Some of the data make no sense; parts of the page may be wrong or missing",
                                            nullptr};

// Notes an error in a command, to be told at the job's end. The caller leaves out what makes no sense and goes on.
void pcl5_refuse(PCL5Context& context, std::string_view text, DIZ::ErrorSite site = DIZ::errPCL5);

} // namespace DrunVexa::pcl5
