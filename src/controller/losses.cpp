/*
 * Records each loss in two places: a tally for each thread that only grows, and the report of the
 * innermost scope on that thread, if it has one. reportLoss and reportLossOf feed both, and repeat
 * feeds both again from a stored report, while addTo merges reports and leaves the tally alone. A
 * scope swaps the thread's report pointer and puts the outer one back at its end, so scopes must
 * close in reverse order on the thread that opened them. A report guards its entries with its own
 * mutex; the thread's own state needs none.
 */
#include "controller/losses.h"

#include "controller/text/unicode.h"

#include <cstring>
#include <utility>
#include <map>

namespace DIZ {

namespace {

constexpr size_t mostNamesShown = 4;
constexpr size_t longestName = 60; // in characters

thread_local CLossReport* currentReport = nullptr;
thread_local std::map<std::string_view, uint64_t> reportedLosses; // The keys are the kinds.

// Controls, and the marks that join, break or turn lines of text.
bool isInvisible(char32_t c) {
    return c < ' ' || (c >= 0x7f && c < 0xa0) || c == 0x61c || (c >= 0x200b && c <= 0x200f) ||
           (c >= 0x2028 && c <= 0x202e) || (c >= 0x2060 && c <= 0x206f) || c == 0xfeff || c == dizNoCodePoint;
}

// Names come from documents, and must neither break the line nor steer a terminal.
std::string printable(std::string_view name) {
    std::string text;
    const char* next = name.data();
    const char* const end = next + name.size();
    // The limit counts decoded characters, not bytes, so a long name isn't cut inside a UTF-8
    // sequence.
    for (size_t count = 0; next < end && count < longestName; ++count) {
        const char* const start = next;
        const char32_t c = dizNextUtf8(next, end);
        // In "d\xe4t\xe4" each e4 becomes a question mark, and going on one byte later keeps the
        // t: "d?t?".
        if (c == dizNoCodePoint)
            next = start + 1; // Another encoding may have characters behind it that are told.
        if (isInvisible(c))
            text += '?';
        else
            text.append(start, next);
    }
    return text;
}

} // namespace

// The caller must hold m_lock. Kinds are compared by their text, so two constants with the same
// `one` share an entry. The reference is good only until the next new kind, which may move the
// vector.
CLossReport::CEntry& CLossReport::findEntryLocked(CLossKind kind) {
    for (CEntry& entry : m_entries)
        if (std::strcmp(entry.kind.one, kind.one) == 0)
            return entry;
    return m_entries.emplace_back(CEntry{kind, 0, {}, {}});
}

void CLossReport::add(CLossKind kind, std::string_view name, uint64_t identity) {
    const std::lock_guard lock(m_lock);
    CEntry& entry = findEntryLocked(kind);
    // A name takes precedence over an identity, and identity 0 means none. Adding "Arial" twice
    // and then two losses without either gives a count of 3.
    if (!name.empty())
        entry.names.emplace(name);
    else if (identity)
        entry.identities.insert(identity);
    else
        ++entry.anonymous;
}

bool CLossReport::isEmpty() const {
    const std::lock_guard lock(m_lock);
    return m_entries.empty();
}

std::vector<std::string> CLossReport::describe() const {
    const std::lock_guard lock(m_lock);
    std::vector<std::string> lines;
    for (const CEntry& entry : m_entries) {
        const uint64_t count = entry.anonymous + entry.names.size() + entry.identities.size();
        std::string line = count == 1 || !entry.kind.many ? entry.kind.one : entry.kind.many;
        if (entry.kind.many)
            line = std::to_string(count) + " " + line;
        size_t shown = 0;
        for (const std::string& name : entry.names) {
            line += shown ? ", " : " (";
            // With five names or more, the first four in sorted order are shown, as in "(a, b, c,
            // d, ...)".
            if (++shown > mostNamesShown) {
                line += "...";
                break;
            }
            line += printable(name);
        }
        lines.push_back(shown ? line + ")" : line);
    }
    return lines;
}

// The tally grows by one for each kind, whatever its count. The lock must be free again before
// addTo, which takes it itself.
void CLossReport::repeat() const {
    {
        const std::lock_guard lock(m_lock);
        for (const CEntry& entry : m_entries)
            ++reportedLosses[entry.kind.one];
    }
    if (currentReport)
        addTo(*currentReport);
}

void CLossReport::addTo(CLossReport& report) const {
    // Locking the same mutex twice is undefined, and merging a report with itself would double its
    // anonymous losses.
    if (&report == this)
        return;
    // Taking both locks together avoids a deadlock when two threads merge the same reports in
    // opposite directions.
    const std::scoped_lock lock(m_lock, report.m_lock);
    for (const CEntry& entry : m_entries) {
        CEntry& sum = report.findEntryLocked(entry.kind);
        sum.anonymous += entry.anonymous;
        sum.names.insert(entry.names.begin(), entry.names.end());
        sum.identities.insert(entry.identities.begin(), entry.identities.end());
    }
}

CLossScope::CLossScope(CLossReport* report) : m_outer(std::exchange(currentReport, report)) {}
CLossScope::~CLossScope() { currentReport = m_outer; }
CLossReport* CLossScope::getCurrent() { return currentReport; }

void reportLoss(CLossKind kind, std::string_view name) {
    ++reportedLosses[kind.one];
    if (currentReport)
        currentReport->add(kind, name);
}

// The address serves as the identity. A null one becomes 0, so such losses are counted each time.
void reportLossOf(CLossKind kind, const void* thing) {
    ++reportedLosses[kind.one];
    if (currentReport)
        currentReport->add(kind, {}, reinterpret_cast<uintptr_t>(thing));
}

uint64_t countReportedLosses() {
    uint64_t sum = 0;
    for (const auto& [kind, count] : reportedLosses)
        sum += count;
    return sum;
}

uint64_t countReportedLosses(CLossKind kind) {
    const auto found = reportedLosses.find(kind.one);
    return found == reportedLosses.end() ? 0 : found->second;
}

} // namespace DIZ
