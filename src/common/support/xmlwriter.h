// The XML writer. It escapes every text, so that none can break the markup.
#pragma once

#include "controller/text/edlstring.h"
#include "controller/ircobject.h"

#include <span>
#include <utility>
#include <vector>

namespace DIZ {

class IInputStream;
class IOutputStream;

// Tells whether XML allows the character, not counting tab, line feed and carriage return.
bool isXmlChar(uint32_t codePoint);

// Elements stand on lines of their own, indented by tabs, unless their parent has text. Texts are UTF-8; characters
// that XML forbids and invalid bytes become blanks. Numbers have ten digits. An invalid name or a number that isn't
// finite throws errGeneral.
class CXMLWriter {
public:
    // Writes the XML declaration. The stream must be open.
    explicit CXMLWriter(const shared_ptr<IOutputStream>& stream);
    // Writes elements for another writer to insert, which has that many open then. There is no declaration.
    CXMLWriter(const shared_ptr<IOutputStream>& stream, size_t depth);
    CXMLWriter(CXMLWriter&&);
    CXMLWriter& operator=(CXMLWriter&&);
    ~CXMLWriter();
    // Writes what is still buffered to the stream.
    void finish();
    // Returns how many bytes of markup were made since the last call.
    uint64_t takeNewBytes() { return countBytes() - std::exchange(m_taken, countBytes()); }

    void startElement(std::string_view name);
    void endElement();
    void text(std::string_view text);
    void characterData(std::string_view text); // Writes a CDATA section.
    void textElement(std::string_view name, std::string_view text);
    // Copies what another writer has made of them.
    void insertElements(const shared_ptr<IInputStream>& elements);

    // These add an attribute to the element that has just been started.
    void attribute(std::string_view name, std::string_view value);
    void attribute(std::string_view name, double value) { attribute(name, {value}); }
    void attribute(std::string_view name, std::initializer_list<double> values) { numbersAttribute(name, values); }
    void numbersAttribute(std::string_view name, std::span<const double> values, char separator = ',');

    // These write a long value piece by piece.
    void startAttribute(std::string_view name);
    void appendText(std::string_view text);
    void appendNumber(double value);
    void endAttribute();

private:
    struct COpenElement {
        CEDLString name;
        bool hasText; // This element or one around it has text.
    };

    void appendName(std::string_view name);
    void closeStartTag();
    void startLine();
    void flush();
    void flushIfFull();
    uint64_t countBytes() const { return m_flushed + m_buffer.size(); }

    shared_ptr<IOutputStream> m_stream;
    size_t m_depth = 0; // These elements are open in the writer that the text is for.
    CEDLString m_buffer;
    uint64_t m_flushed = 0, m_taken = 0; // bytes
    std::vector<COpenElement> m_open;
    bool m_inStartTag = false;
};

} // namespace DIZ
