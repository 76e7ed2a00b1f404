/*
 * Builds XML in a buffer and passes it to the output stream whenever the buffer has grown large
 * enough. A start tag stays open after startElement so that attributes can follow; the next child,
 * text or end closes it. A stack of open elements supplies the names for the end tags and
 * remembers where text stands, because line breaks and indentation there would change the content.
 * finish() must come last, since the destructor doesn't write what is left in the buffer.
 */
#include "common/support/xmlwriter.h"

#include "controller/edlerror.h"
#include "controller/streams/edlstream.h"
#include "controller/text/textencoding.h"

#include <algorithm>
#include <charconv>
#include <cmath>

namespace DIZ {

namespace {

constexpr size_t bufferSize = 64 * 1024;
// Trees nest without limit, and their indentation would grow with the square of that.
constexpr size_t deepestIndentation = 32;

// Returns the length in bytes of the text's first character, or 0 when XML doesn't allow it.
size_t measureCharacter(std::string_view text) {
    const auto first = uint8_t(text[0]);
    if (first < 0x80)
        return isXmlChar(first) || first == '\t' || first == '\n' || first == '\r';
    // The leading one bits of the first byte give the length: 0xC3 has two, so two bytes are
    // decoded. A stray continuation byte has one, fails to decode and gives 0.
    const size_t length = std::min<size_t>(std::countl_one(first), text.size());
    CEDLU32String decoded;
    return dizUtf8ToUtf32(text.data(), length, decoded) && isXmlChar(decoded[0]) ? length : 0;
}

const char* findReference(char character) {
    switch (character) {
    case '&':
        return "&amp;";
    case '<':
        return "&lt;";
    case '>':
        return "&gt;";
    case '"':
        return "&quot;";
    case '\'':
        return "&apos;";
    // Written as they are, these three would be changed by the line end and attribute
    // normalization of an XML parser.
    case '\t':
        return "&#9;";
    case '\n':
        return "&#10;";
    case '\r':
        return "&#13;";
    default:
        return nullptr;
    }
}

bool isNameByte(char byte) {
    return (byte >= 'a' && byte <= 'z') || (byte >= 'A' && byte <= 'Z') || (byte >= '0' && byte <= ':') ||
           byte == '.' || byte == '_' || byte == '-' || uint8_t(byte) >= 0x80;
}

} // namespace

// Tab, line feed and carriage return aren't accepted here, though XML allows them;
// measureCharacter adds them.
bool isXmlChar(uint32_t codePoint) {
    return (codePoint >= 0x20 && codePoint <= 0xd7ff) || (codePoint >= 0xe000 && codePoint <= 0xfffd) ||
           (codePoint >= 0x10000 && codePoint <= 0x10ffff);
}

CXMLWriter::CXMLWriter(const shared_ptr<IOutputStream>& stream)
    : m_stream(stream), m_buffer(R"(<?xml version="1.0" encoding="utf-8"?>)") {}

// Writes a fragment without a declaration, indented by the given depth. Its first element brings
// its own line break, so the result fits into insertElements.
CXMLWriter::CXMLWriter(const shared_ptr<IOutputStream>& stream, size_t depth) : m_stream(stream), m_depth(depth) {}

CXMLWriter::CXMLWriter(CXMLWriter&&) = default;
CXMLWriter& CXMLWriter::operator=(CXMLWriter&&) = default;
CXMLWriter::~CXMLWriter() = default;

void CXMLWriter::finish() {
    if (m_depth == 0)
        m_buffer += '\n';
    flush();
}

void CXMLWriter::flush() {
    m_stream->completeWriteStringOrThrow(m_buffer);
    m_flushed += m_buffer.size();
    m_buffer.clear();
}

void CXMLWriter::flushIfFull() {
    if (m_buffer.size() >= bufferSize)
        flush();
}

void CXMLWriter::appendName(std::string_view name) {
    if (name.empty() || !std::ranges::all_of(name, isNameByte))
        throwError(errGeneral, "An element or attribute has a name that XML doesn't allow");
    m_buffer += name;
}

void CXMLWriter::appendText(std::string_view text) {
    while (!text.empty()) {
        const size_t length = measureCharacter(text);
        if (const char* reference = findReference(text[0]))
            m_buffer += reference;
        else if (length <= 1)
            m_buffer += length ? text[0] : ' ';
        else
            m_buffer += text.substr(0, length);
        // A byte that can't be used has length 0 and became a blank; stepping over at least one
        // byte keeps the loop going. A character split over two calls would turn into blanks.
        text.remove_prefix(std::max<size_t>(length, 1));
    }
    flushIfFull();
}

void CXMLWriter::appendNumber(double value) {
    if (!std::isfinite(value))
        throwError(errGeneral, "A number that isn't finite can't be written");
    // Ten significant digits need at most 17 characters, as in -1.234567891e-308.
    char digits[32];
    // Adding 0 takes the sign off a negative zero.
    const auto end = std::to_chars(digits, std::end(digits), value + 0.0, std::chars_format::general, 10).ptr;
    m_buffer.append(digits, size_t(end - digits));
}

// ----- elements

void CXMLWriter::closeStartTag() {
    if (std::exchange(m_inStartTag, false))
        m_buffer += '>';
}

// startElement calls this before it pushes the element and endElement after it has popped it, so
// both tags get the same indentation.
void CXMLWriter::startLine() {
    m_buffer += '\n';
    m_buffer.append(std::min(m_depth + m_open.size(), deepestIndentation), '\t');
}

void CXMLWriter::startElement(std::string_view name) {
    closeStartTag();
    const bool inText = !m_open.empty() && m_open.back().hasText;
    if (!inText)
        startLine();
    m_buffer += '<';
    appendName(name);
    // The new element inherits the mark, so everything nested in mixed text stays on one line.
    m_open.push_back({CEDLString(name), inText});
    m_inStartTag = true;
}

void CXMLWriter::endElement() {
    const COpenElement element = std::move(m_open.back());
    m_open.pop_back();
    if (std::exchange(m_inStartTag, false)) {
        m_buffer += "/>";
    } else {
        if (!element.hasText)
            startLine();
        m_buffer.append("</").append(element.name).append(">");
    }
    flushIfFull();
}

void CXMLWriter::text(std::string_view text) {
    closeStartTag();
    // Even empty text sets this, so the element gets a separate end tag instead of the short form.
    m_open.back().hasText = true;
    appendText(text);
}

void CXMLWriter::characterData(std::string_view data) {
    text({});
    m_buffer += "<![CDATA[";
    // The buffer mustn't be flushed in this loop: the check for two brackets before a > looks at
    // its end.
    while (!data.empty()) {
        // The end of a section can stand in it only when it is split over two.
        if (data[0] == '>' && m_buffer.ends_with("]]"))
            m_buffer += "]]><![CDATA[";
        const size_t length = measureCharacter(data);
        m_buffer += length ? data.substr(0, length) : " ";
        data.remove_prefix(std::max<size_t>(length, 1));
    }
    m_buffer += "]]>";
}

void CXMLWriter::textElement(std::string_view name, std::string_view content) {
    startElement(name);
    text(content);
    endElement();
}

void CXMLWriter::insertElements(const shared_ptr<IInputStream>& elements) {
    closeStartTag();
    elements->open();
    char bytes[4096];
    // The bytes are copied unchanged, so they must already be well-formed UTF-8 XML. A count of 0
    // ends the loop.
    while (const int32_t count = elements->read(bytes, sizeof bytes)) {
        if (count < 0)
            throwError(errRead);
        m_buffer.append(bytes, size_t(count));
        flushIfFull();
    }
}

// ----- attributes

void CXMLWriter::startAttribute(std::string_view name) {
    m_buffer += ' ';
    appendName(name);
    m_buffer += "=\"";
}

void CXMLWriter::endAttribute() { m_buffer += '"'; }

void CXMLWriter::attribute(std::string_view name, std::string_view value) {
    startAttribute(name);
    appendText(value);
    endAttribute();
}

void CXMLWriter::numbersAttribute(std::string_view name, std::span<const double> values, char separator) {
    startAttribute(name);
    for (const double& value : values) {
        // The address tells the first value from the others, so the loop variable must be a
        // reference.
        if (&value != values.data())
            m_buffer += separator;
        appendNumber(value);
    }
    endAttribute();
}

} // namespace DIZ
