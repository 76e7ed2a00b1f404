/*
 * Splits a stream of print jobs into PCL5 documents. Unless the source was opened for a single
 * job, the separators and the PJL header in front of each job are read first. The settings then go
 * into a configuration, which the document gets with the job's data, its start and the permanent
 * resources. The order matters, because the reader's position behind the header is the job's
 * start.
 */
#include "drunvexa/pcl5in/pcl5source.h"

#include "drunvexa/pcl5in/pcl5document.h"

#include "controller/attempt.h"

using namespace DIZ;

namespace DrunVexa::pcl5 {

namespace {

void skipWhitespace(CJobReader& reader) {
    while (reader.peek() == ' ' || (reader.peek() >= '\t' && reader.peek() <= '\r'))
        reader.get();
}

// Only looks ahead: the reader is put back even when PJL was found, as the parser reads the header
// from its beginning.
bool startsWithPjl(CJobReader& reader) {
    const int64_t start = reader.tell();
    skipWhitespace(reader);
    const bool found = reader.startsWith("@PJL");
    reader.seek(start);
    return found;
}

// A block without an end is text like any other.
bool skipPrescribeBlock(CJobReader& reader) {
    const int64_t start = reader.tell();
    const bool found = attempt([&] {
        skipWhitespace(reader);
        return CPjlParser::skipPrescribe(reader);
    });
    if (!found)
        reader.seek(start);
    return found;
}

} // namespace

CPcl5Source::CPcl5Source(const shared_ptr<CDrunVexa>& root, const shared_ptr<IProgressMonitor>& monitor,
                         const shared_ptr<IInputStream>& stream, const CPrintJobSettings& settings,
                         const CPcl5Options& options)
    : CPrintJobSource(root, monitor, stream, settings), m_options(options) {
    if (!m_options.resourceStore)
        m_options.resourceStore = CPcl5ResourceCache::create();
}

// Returns the language that the job starts in, or nothing when no job follows.
std::optional<ePjlLanguage> CPcl5Source::readJobHeader() {
    if (m_settings.singleJob) // whoever opened it has read the header
        return m_settings.pjlParser->getLanguage() == ePjlHPGL2 ? ePjlHPGL2 : ePjlPCL5;
    // Separators and Prescribe blocks may follow each other in any order, so this repeats until
    // neither is found.
    while (CPjlParser::skipSeparator(m_reader) || skipPrescribeBlock(m_reader))
        continue;
    if (m_reader.atEnd())
        return std::nullopt;
    if (!startsWithPjl(m_reader)) {
        m_settings.pjlParser->endSettingsOfJob();
        return ePjlPCL5;
    }

    const ePjlLanguage language = m_settings.pjlParser->parse(m_reader);
    if (language == ePjlEndOfData)
        return std::nullopt;
    if (language != ePjlPCL5 && language != ePjlHPGL2)
        throwError(errPCL5, "Unexpected PJL result", m_reader.tell());
    // The metadata is read only while the source has no documents yet.
    if (!hasDocuments())
        readPjlMetadata();
    return language;
}

shared_ptr<IJobDocument> CPcl5Source::findNextDocument() {
    // A source for a single job gives one document, whatever data follows.
    if (m_settings.singleJob && hasDocuments())
        return nullptr;
    const std::optional<ePjlLanguage> language = readJobHeader();
    if (!language)
        return nullptr;

    PCL5Config config = PCL5Config::fromPjl(*m_settings.pjlParser);
    config.startsInHpgl2 = language == ePjlHPGL2;
    if (config.startsInHpgl2)
        config.pageSetup.takeSheetOfRoll(*m_settings.pjlParser);
    config.skipPrescribe = m_options.skipPrescribe;
    config.mediaSizeResolver = m_settings.mediaSizeResolver;
    config.abort = m_monitor ? m_monitor->getAbort() : nullptr;
    const shared_ptr<CJobData> data = getDataOfNextJob();
    // This holds when the job got data of its own instead of the source's m_data.
    config.endsAtExit = data != m_data;
    return new CRCObjectSingle<CPcl5Document>(
        CPcl5Job{m_root, data, m_reader.tell(), config, m_options.resourceStore->get()}, m_monitor, m_settings,
        m_options);
}

} // namespace DrunVexa::pcl5
