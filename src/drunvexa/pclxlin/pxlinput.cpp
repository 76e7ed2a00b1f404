/*
 * Finds the PCL XL sessions in a print stream and turns them into documents. The input makes a
 * source for the stream; the source reads past UELs, PJL and Prescribe to a session's header, and
 * builds a document that starts at the operator behind it. The document found last shapes the next
 * search: it tells whether a session may follow without a UEL, and which byte order that one has.
 */
#include "drunvexa/pclxlin/pxlinput.h"

#include "drunvexa/pclxlin/pxldocument.h"

using namespace DIZ;

namespace DrunVexa {

namespace {

class CPxlSource : public CPrintJobSource {
public:
    CPxlSource(const shared_ptr<CDrunVexa>& root, const shared_ptr<IProgressMonitor>& monitor,
               const shared_ptr<IInputStream>& stream, const CPrintJobSettings& settings, IPxlAttributeFilter* filter)
        : CPrintJobSource(root, monitor, stream, settings), m_attributeFilter(filter) {}

    eFormat getFormat() override { return eFormatPCLXL; }

private:
    shared_ptr<IJobDocument> findNextDocument() override {
        CPxlStream stream(CJobReader(m_data, m_reader.tell()));
        if (!attemptToFindSession(stream)) {
            m_data->leaveStreamAt(stream.position());
            return nullptr;
        }
        CPxlJob job{m_root, m_monitor, m_settings, m_attributeFilter, getDataOfNextJob(), stream.isLittleEndian()};
        // The next PJL header changes the parser, so the document gets a copy with the state that
        // its own header left.
        job.settings.pjlParser = m_settings.pjlParser->copyState();
        m_last = new CRCObjectSingle<CPxlDocument>(job, stream.position());
        return m_last;
    }

    // Leaves our own reader where the search has ended or failed.
    bool attemptToFindSession(CPxlStream& stream) {
        try {
            const bool found = findSession(stream);
            m_reader.seek(stream.position());
            return found;
        } catch (const IEDLError&) {
            m_reader.seek(stream.position());
            throw;
        }
    }

    // Reads up to the next session's first operator, and gives the stream its byte order.
    bool findSession(CPxlStream& stream) {
        CJobReader& reader = stream.getReader();
        stream.skipWhitespace();
        // In the first search a UEL isn't read here but left to the PJL parser.
        const bool startsJob = !m_last || CPjlParser::skipUEL(reader);
        if (reader.atEnd() || (m_settings.singleJob && m_last && startsJob))
            return false;
        // With neither UEL nor header, operators follow the last session directly, and only that
        // session can tell their byte order. startsJob is true while m_last is null, so the
        // pointer is set here.
        if (!startsJob && !stream.atHeader()) {
            stream.setLittleEndian(m_last->isLittleEndian());
            return true;
        }
        if (!m_settings.singleJob && !stream.atHeader() && !readPjlHeader(stream))
            return false;
        while (!m_settings.singleJob && CPjlParser::skipUEL(reader)) // Spoolers add a header before the driver's own.
            if (!readPjlHeader(stream))
                return false;
        while (CPjlParser::skipPrescribe(reader))
            stream.skipWhitespace();
        if (!stream.atHeader())
            stream.fail("PCL/XL Header not found");
        stream.readHeader();
        return true;
    }

    bool readPjlHeader(CPxlStream& stream) {
        const ePjlLanguage language = m_settings.pjlParser->parse(stream.getReader());
        if (language == ePjlEndOfData)
            return false;
        if (language != ePjlPCLXL)
            stream.fail("Unexpected PJL result");
        // m_last is set only when a document has been made, so with two headers before the first
        // session this runs for both.
        if (!m_last)
            readPjlMetadata();
        return true;
    }

    IPxlAttributeFilter* const m_attributeFilter;
    shared_ptr<CPxlDocument> m_last;
};

class CPxlInput : public CPrintJobInput<IPCLXLInput> {
public:
    using CPrintJobInput::CPrintJobInput;
    void setAttributeFilter(IPxlAttributeFilter* filter) override { m_attributeFilter = filter; }

private:
    shared_ptr<ISource> createSource(const shared_ptr<IInputStream>& stream) override {
        return new CRCObjectSingle<CPxlSource>(m_root, m_monitor, stream, m_settings, m_attributeFilter);
    }

    // createSource passes the pointer on when a stream is opened, so a filter set later doesn't
    // reach sources made before.
    IPxlAttributeFilter* m_attributeFilter = nullptr;
};

} // namespace

shared_ptr<IPCLXLInput> IPCLXLInput::create(const shared_ptr<CDrunVexa>& root,
                                            const shared_ptr<IProgressMonitor>& monitor) {
    return new CRCObjectSingle<CPxlInput>(root, monitor);
}

} // namespace DrunVexa
