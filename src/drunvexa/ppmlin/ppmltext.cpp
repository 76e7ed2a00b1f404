#include "drunvexa/ppmlin/ppmltext.h"

#include "controller/edlerror.h"

#include <algorithm>
#include <cstring>

using namespace DIZ;

namespace DrunVexa::ppml {

CDocumentText::CDocumentText(const shared_ptr<IRAInputStream>& stream, uint64_t mostMemory)
    : m_stream(stream), m_mostMemory(mostMemory), m_block(1 << 18) {
    m_stream->open();
    if (!fill())
        throwError(errUndefined);
}

CDocumentText::~CDocumentText() { m_stream->close(); }

// Returns false at the end of the text.
bool CDocumentText::fill() {
    if (m_at < m_end)
        return true;
    const int64_t most = std::min(int64_t(m_block.size()), m_textEnd - m_position);
    const int32_t count = m_stream->read(m_block.data(), int32_t(most));
    if (count < 0)
        throwError(errGeneral, "invalid PPML stream");
    m_at = 0;
    m_end = size_t(count);
    return count > 0;
}

void CDocumentText::pass(size_t count) {
    m_taken.append(&m_block[m_at], count);
    m_at += count;
    m_position += int64_t(count);
    if (m_taken.size() <= m_most)
        return;
    if (!m_isInElement)
        throwError(errTooMuchWork, "a tag or comment of the PPML file is too long");
    leaveOut();
}

// Keeps no more than what tells where comments and tags end. So the text can be followed to the end of the element.
void CDocumentText::leaveOut() {
    constexpr size_t longestMark = std::string_view("<![CDATA[").size();
    m_isLeftOut = true;
    m_most = m_block.size();
    if (m_taken.size() > longestMark)
        std::string(m_taken.end() - longestMark, m_taken.end()).swap(m_taken); // The memory goes, too.
}

// Stops in front of the character, or returns false at the end of the text.
bool CDocumentText::passTo(char wanted, bool isKept) {
    while (fill()) {
        const void* found = std::memchr(&m_block[m_at], wanted, m_end - m_at);
        pass(found ? size_t(static_cast<const char*>(found) - &m_block[m_at]) : m_end - m_at);
        if (!isKept)
            m_taken.clear();
        if (found)
            return true;
    }
    return false;
}

// Returns false at the end of the text, as all that follow do.
bool CDocumentText::passBehind(std::string_view end) {
    const int64_t from = m_position;
    do {
        if (!passTo(end.back()))
            return false;
        pass(1);
    } while (size_t(m_position - from) < end.size() || !m_taken.ends_with(end));
    return true;
}

// Passes a comment, a CDATA section or the declaration of a document type, whose "<!" has been passed.
bool CDocumentText::passDeclaration() {
    const int64_t start = m_position;
    for (int open = 1; open > 0;) {
        if (!fill())
            return false;
        const char next = m_block[m_at];
        pass(1);
        const auto begins = [&](std::string_view mark) {
            return size_t(m_position - start) == mark.size() && m_taken.ends_with(mark);
        };
        if (begins("--"))
            return passBehind("-->");
        if (begins("[CDATA["))
            return passBehind("]]>");
        if (m_taken.ends_with("<!--")) {
            if (!passBehind("-->"))
                return false;
        } else if (next == '"' || next == '\'') {
            if (!passBehind({&next, 1}))
                return false;
        } else {
            open += (next == '<') - (next == '>');
        }
    }
    return true;
}

// Passes all up to the next tag, and the tag itself. What stands in front of it is kept only within an element.
CDocumentText::eTag CDocumentText::passTag(bool isInElement) {
    while (passTo('<', isInElement)) {
        if (!isInElement)
            m_start = m_position;
        pass(1);
        if (!fill())
            return eTag::none;
        const char first = m_block[m_at];
        if (first == '!') {
            pass(1);
            if (!passDeclaration())
                return eTag::none;
            continue;
        }
        if (first == '?') {
            if (!passBehind("?>"))
                return eTag::none;
            continue;
        }
        for (char next = 0; next != '>';) {
            if (!fill())
                return eTag::none;
            next = m_block[m_at];
            pass(1);
            if (next == '"' || next == '\'') {
                if (!passBehind({&next, 1}))
                    return eTag::none;
                ++m_parts;
            }
        }
        ++m_parts;
        if (first == '/')
            return eTag::ends;
        return m_taken[m_taken.size() - 2] == '/' ? eTag::isWhole : eTag::starts;
    }
    return eTag::none;
}

CDocumentText::eTag CDocumentText::findTag() {
    m_taken.clear();
    m_parts = 0;
    m_isInElement = m_isLeftOut = false;
    m_most = size_t{64} << 20; // Tags and comments are far shorter.
    m_tag = passTag(false);
    if (m_tag == eTag::none)
        return m_tag;
    const size_t name = m_tag == eTag::ends ? 2 : 1;
    m_name = m_taken.substr(name, m_taken.find_first_of(" \t\r\n/>", name) - name);
    return m_tag;
}

std::string& CDocumentText::takeTag() {
    if (m_tag == eTag::starts)
        m_taken.insert(m_taken.size() - 1, "/");
    return m_taken;
}

std::string& CDocumentText::takeElement() {
    // The data in it are copied on their way to whoever draws them.
    constexpr uint64_t copies = 4;
    m_most = m_mostMemory / copies;
    m_isInElement = true;
    for (int open = m_tag == eTag::starts; open > 0;) {
        const eTag tag = passTag(true);
        if (tag == eTag::none)
            break;
        if (m_parts * perPart > m_mostMemory)
            leaveOut();
        open += (tag == eTag::starts) - (tag == eTag::ends);
        if (tag != eTag::starts && (open == 1 || open == 2))
            m_whole = m_taken.size();
    }
    if (m_isLeftOut)
        throwError(errTooMuchWork, "an element of the PPML file is too long, or has too many parts");
    return m_taken;
}

std::string CDocumentText::read(int64_t start, size_t length) {
    std::string text(length, '\0');
    m_stream->seekOrThrow(start);
    for (size_t done = 0; done < length;) {
        const size_t count = std::min<size_t>(length - done, 1 << 30);
        m_stream->completeReadOrThrow(&text[done], int32_t(count));
        done += count;
    }
    return text;
}

std::string& CDocumentText::readWholeParts(int64_t start, size_t length) {
    m_stream->seekOrThrow(start);
    m_at = m_end = 0;
    m_position = start;
    m_textEnd = start + int64_t(length);
    m_whole = 0;
    findTag();
    takeElement().resize(m_whole);
    m_textEnd = INT64_MAX;
    return m_taken;
}

} // namespace DrunVexa::ppml
