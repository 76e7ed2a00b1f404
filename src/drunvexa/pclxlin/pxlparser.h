// The PCL XL interpreter: its state, and the loop that reads operators and calls their handlers.
#pragma once

#include "drunvexa/pclxlin/pxlattributes.h"
#include "drunvexa/pclxlin/pxlmarks.h"
#include "drunvexa/pclxlin/pxlmedia.h"

#include "drunvexa/printjob/jobsettings.h"
#include "drunvexa/printjob/readingbudget.h"

#include <deque>
#include <exception>

namespace DrunVexa {

class CPxlFontStore;
class CPxlParser;

// Holds what is the same for all pages of a session.
struct CPxlJob {
    shared_ptr<CDrunVexa> root;
    shared_ptr<IProgressMonitor> monitor;
    CPrintJobSettings settings;
    IPxlAttributeFilter* attributeFilter;
    shared_ptr<CJobData> data;
    bool littleEndian;
    CPxlMediaSettings media = {}; // These come from the PJL header.
};

using CPxlUserStream = std::shared_ptr<const std::vector<uint8_t>>;

// Holds what one page leaves to the next. Copies are cheap.
struct CPxlSessionState {
    Point unitsPerInch{600, 600};
    bool dataSourceOpen = false;
    bool dataSourceLittleEndian = true;
    CPxlMediaSettings media;
    CSharedMap<CEDLWString, CPxlUserStream> userStreams;
    CPxlPatterns patterns;
    int64_t fontSequence = 0; // It counts the font operators; see CPxlFontStore.
};

// A bookmark is a place between pages from which reading can go on.
struct CPxlBookmark {
    int64_t position = 0;
    CPxlSessionState session;
};

enum class ePxlPass { scan, replay };

// These flags say how the parser treats an operator.
enum ePxlOperatorFlags : uint8_t {
    ePxlInPage = 1,     // Outside a page it is an error.
    ePxlScanned = 2,    // It runs in the scan, too.
    ePxlChecked = 4,    // Attributes that the handler leaves are an error.
    ePxlNotNested = 8,  // It is ignored in a user stream.
    ePxlKeepsText = 16, // It changes nothing but the cursor, so that open text stays open.
};

// This is a glyph run that the next Text operator may add to. Drivers often send each character by itself.
class IPxlOpenText {
public:
    virtual ~IPxlOpenText() = default;
    virtual void addCharacter(uint16_t code, const Point& spacing) = 0;
    // Lets the next character continue the run if the cursor is further to the right; else finishes it.
    virtual void followCursor() = 0;
    virtual void finishRun() = 0;
};

struct CPxlOperatorInfo {
    ePxlOperator tag;
    const char* name;
    int flags;
    void (*run)(CPxlParser& parser);
    const char* nameInSequenceError = nullptr; // The message about a wrong sequence may need another name.
};
using CPxlOperators = std::span<const CPxlOperatorInfo>;

// Each source file contributes its own rows to the table of operators. Operators without a row are skipped with their
// attributes and data.
CPxlOperators getSessionOperators();
CPxlOperators getUserStreamOperators();
CPxlOperators getPathOperators();
CPxlOperators getPaintOperators();
CPxlOperators getClipOperators();
CPxlOperators getImageOperators();
CPxlOperators getDownloadOperators();
CPxlOperators getTextOperators();

// Reads one page, and what stands before it. The handlers work on the public members.
class CPxlParser {
public:
    CPxlParser(const CPxlJob& job, CPxlFontStore& fonts, const CPxlBookmark& start, ePxlPass pass);

    // Returns false when the session has ended without a further page. A page that the job's data end in is finished
    // with what has arrived.
    bool runPage();
    // Returns the error of such a page, else null.
    const std::exception_ptr& getCutOffError() const { return m_cutOffError; }
    bool isSessionEnded() const { return m_sessionEnded; }
    const CPxlBookmark& getPageStart() const { return m_pageStart; }
    CPxlBookmark getBookmark() const { return {m_frames.front().stream.position(), session}; }

    // The rest is for the handlers.
    DIZ::IEDLClassFactory* getFactory() const { return job.root.get(); }
    // Returns true where the job's data have ended.
    bool isCutOff() { return m_frames.front().stream.getReader().atEnd(); }
    bool isScanning() const { return m_pass == ePxlPass::scan; }
    CPxlStream& stream() { return m_frames.back().stream; }
    [[noreturn]] void fail(std::string_view text) { stream().fail(text); }
    // Fails with the text where the attribute is absent.
    void require(ePxlAttribute id, std::string_view text);
    void checkAttributesConsumed(const char* operatorName);
    // Returns the current graphics state, which exists only inside a page.
    CPxlGraphicsState& state() { return states.back(); }

    // Call this each time when the current path is painted.
    void countPath();

    // Handlers that read a group of operators themselves call this. It drops the last operator's attributes and unread
    // data, and reads the next operator.
    ePxlOperator readNextInGroup();

    bool isExecuting(const CPxlUserStream& userStream) const;
    // Makes the next operators come from the user stream.
    void execute(const CPxlUserStream& userStream);

    const CPxlJob& job;
    CPxlFontStore& fonts;
    CPxlAttributes attributes;
    CPxlSessionState session;
    // The stack is empty outside a page. Its first state keeps the page's defaults.
    std::vector<CPxlGraphicsState> states;
    CPxlPatterns pagePatterns;
    CPxlPaintTarget target; // In the scan it has no page.
    std::unique_ptr<IPxlOpenText> openText;

private:
    bool runOperatorsOfPage();
    ePxlOperator readOperator();
    void executeOperator(ePxlOperator tag);
    void finishOperator();
    void enterPendingUserStream();
    void countWork(ePxlOperator tag, int64_t from, uint64_t marks);
    void checkAbort();

    struct CFrame {
        CPxlStream stream;
        CPxlUserStream userStream; // The job's own stream has none.
    };
    const ePxlPass m_pass;
    std::deque<CFrame> m_frames; // The job's own stream comes first.
    CPxlUserStream m_pendingUserStream;
    CReadingBudget m_budget;
    uint32_t m_operatorCount = 0;
    CPxlBookmark m_pageStart;
    bool m_sessionEnded = false;
    std::exception_ptr m_cutOffError;
};

// Fills and strokes the current path.
void paintPath(CPxlParser& parser);

} // namespace DrunVexa
