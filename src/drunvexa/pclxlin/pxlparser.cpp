/*
 * Runs a PCL XL stream page by page: it gathers attributes until an operator tag arrives, runs the
 * operator through a table and then cleans up after it. The streams being read form a stack, with
 * the job at the bottom and user streams above it. A call to a user stream is only noted while its
 * operator runs and is entered once that operator is finished. Operators that span a group, such
 * as scans, pull their further operators through the same reading and finishing steps.
 */
#include "drunvexa/pclxlin/pxlparser.h"

#include "controller/attempt.h"

using namespace DIZ;

namespace DrunVexa {

namespace {

constexpr int firstOperatorTag = 0x41, lastOperatorTag = 0xBF, lastAttributeTag = 0xFB;

// A stream that redefines itself can nest without end.
constexpr size_t deepestUserStreams = 32;

constexpr uint32_t operatorsBetweenAbortChecks = 1024;

using CPxlOperatorTable = std::array<const CPxlOperatorInfo*, 256>;

// The table is indexed by tag. Tags without a row stay null, and if two rows shared a tag, the
// later one would win.
CPxlOperatorTable makeOperatorTable() {
    CPxlOperatorTable table{};
    for (const CPxlOperators rows :
         {getSessionOperators(), getUserStreamOperators(), getPathOperators(), getPaintOperators(), getClipOperators(),
          getImageOperators(), getDownloadOperators(), getTextOperators()}) {
        for (const CPxlOperatorInfo& row : rows)
            table[row.tag] = &row;
    }
    return table;
}

} // namespace

CPxlParser::CPxlParser(const CPxlJob& job, CPxlFontStore& fonts, const CPxlBookmark& start, ePxlPass pass)
    : job(job), fonts(fonts), session(start.session), target(*job.root), m_pass(pass) {
    // The bottom frame is the job itself and has no user stream. After each push or pop, the
    // attributes must be pointed at the stream on top, as they are read from there.
    m_frames.push_back({CPxlStream(CJobReader(job.data, start.position), job.littleEndian), nullptr});
    attributes.setStream(stream());
}

bool CPxlParser::runPage() {
    try {
        return runOperatorsOfPage();
    } catch (const IEDLError& error) {
        // An error is kept instead of thrown only if it isn't fatal, a page is open and the job is
        // cut off. What the page has so far then counts as a page, and its unfinished text run is
        // completed below.
        if (isFatal(error) || states.empty() || !isCutOff())
            throw;
        m_cutOffError = std::current_exception();
    }
    if (openText)
        std::exchange(openText, nullptr)->finishRun();
    return true;
}

bool CPxlParser::runOperatorsOfPage() {
    while (true) {
        checkAbort();
        // These are noted before the operator runs, since it may close the page or queue another
        // stream.
        const bool nested = m_frames.size() > 1;
        const bool inPage = !states.empty();
        const int64_t position = stream().position();
        const ePxlOperator tag = readOperator();
        if (tag == ePONone && !nested)
            fail("Unexpected EOF");
        if (tag == ePONone) {
            // The bytes after the last operator of a user stream are counted too, before its frame
            // goes.
            countWork(tag, position, 0);
            m_frames.pop_back();
            attributes.setStream(stream());
            continue;
        }
        // The position was taken before the attributes of BeginPage were read, so a parser that
        // starts at this bookmark reads them again.
        if (tag == ePOBeginPage && !inPage && !nested)
            m_pageStart = {position, session};
        const uint64_t marksBefore = target.getMarkCount();
        executeOperator(tag);
        finishOperator();
        if (nested)
            countWork(tag, position, target.getMarkCount() - marksBefore);
        // The work must be counted before this, because afterwards the top stream is a different
        // one.
        enterPendingUserStream();
        m_sessionEnded = tag == ePOEndSession && !nested;
        // The result says whether a page was open: an EndSession within a page still yields that
        // page. Inside a user stream, neither operator ends the run.
        if (m_sessionEnded || (tag == ePOEndPage && inPage && !nested))
            return inPage;
    }
}

// Counts what an operator has read of a user stream since a position in it.
void CPxlParser::countWork(ePxlOperator tag, int64_t from, uint64_t marks) {
    // The budget is told the position in the job's own stream, however deeply the calls are
    // nested.
    m_budget.spend({uint64_t(stream().position() - from), marks, tag == ePOBeginImage},
                   m_frames.front().stream.position());
}

void CPxlParser::countPath() { m_budget.spendOnPath(state().path.countElements(), m_frames.front().stream.position()); }

void CPxlParser::checkAbort() {
    // The first operator is checked, and then every 1024th.
    if (m_operatorCount++ % operatorsBetweenAbortChecks != 0 || !job.monitor)
        return;
    if (const shared_ptr<IAbort>& abort = job.monitor->getAbort(); abort && abort->isAborted())
        throwError(errAborted);
}

ePxlOperator CPxlParser::readOperator() {
    CJobReader& reader = stream().getReader();
    while (true) {
        const int tag = reader.get();
        if (tag >= firstOperatorTag && tag <= lastOperatorTag)
            return ePxlOperator(tag);
        if (tag > lastOperatorTag && tag <= lastAttributeTag) {
            // Attributes come before their operator, so they pile up until its tag is found.
            attributes.read(uint8_t(tag));
        } else if (tag == CJobReader::endOfData) {
            return ePONone;
        } else if (!CPxlStream::isWhitespace(tag)) {
            // The byte goes back so that the comparison covers the whole exit sequence.
            reader.unget();
            // It stays in the stream, for the search for the next job. A user stream simply ends there.
            if (reader.startsWith(universalExit))
                return m_frames.size() > 1 ? ePONone : ePOEndSession;
            reader.get();
            fail("IllegalTag");
        }
    }
}

void CPxlParser::executeOperator(ePxlOperator tag) {
    static const CPxlOperatorTable table = makeOperatorTable();
    const CPxlOperatorInfo* row = table[tag];
    // Operators that are unknown, or not allowed in a user stream, are passed over. Their
    // attributes and data are still removed by finishOperator.
    if (!row || ((row->flags & ePxlNotNested) && m_frames.size() > 1))
        return;
    // This stands before the test for scanning, so a scan fails on the same misplaced operators as
    // a full run.
    if ((row->flags & ePxlInPage) && states.empty())
        fail(CEDLString(row->nameInSequenceError ? row->nameInSequenceError : row->name) + ": IllegalOperatorSequence");
    if (isScanning() && !(row->flags & ePxlScanned))
        return;
    // Open text must be finished before an operator changes the state it was set in. The member is
    // emptied first.
    if (openText && !(row->flags & ePxlKeepsText))
        std::exchange(openText, nullptr)->finishRun();
    row->run(*this);
    if (row->flags & ePxlChecked)
        checkAttributesConsumed(row->name);
}

void CPxlParser::finishOperator() {
    // Attributes hold for one operator. Embedded data that the operator left unread is skipped, or
    // its bytes would be taken for tags.
    attributes.clear();
    if (stream().atEmbeddedData())
        stream().skip(stream().readEmbeddedLength());
}

ePxlOperator CPxlParser::readNextInGroup() {
    finishOperator();
    const ePxlOperator tag = readOperator();
    // A group must end in the stream in which it began, even if that is a user stream.
    if (tag == ePONone)
        fail("Unexpected EOF");
    return tag;
}

void CPxlParser::require(ePxlAttribute id, std::string_view text) {
    if (!attributes.has(id))
        fail(text);
}

void CPxlParser::checkAttributesConsumed(const char* operatorName) {
    if (!attributes.isEmpty())
        attributes.checkConsumed(operatorName, job.attributeFilter);
}

bool CPxlParser::isExecuting(const CPxlUserStream& userStream) const {
    // The job's own frame has a null user stream, so a null argument would match it.
    return std::ranges::find(m_frames, userStream, &CFrame::userStream) != m_frames.end();
}

void CPxlParser::execute(const CPxlUserStream& userStream) {
    // The job's frame counts as well: 32 nested streams fit, and the call from the innermost of
    // them fails.
    if (m_frames.size() > deepestUserStreams)
        fail("ExecStream: InsufficientMemory");
    m_pendingUserStream = userStream;
}

// The operator that calls a user stream is finished in its own stream first.
void CPxlParser::enterPendingUserStream() {
    if (!m_pendingUserStream)
        return;
    // The reader is made before the exchange below empties the pending stream. The frame then
    // keeps that stream for as long as it runs.
    CPxlStream called{CJobReader(*m_pendingUserStream)};
    m_frames.push_back({std::move(called), std::exchange(m_pendingUserStream, nullptr)});
    attributes.setStream(stream());
    stream().readHeader();
}

} // namespace DrunVexa
