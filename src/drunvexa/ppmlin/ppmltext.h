// The XML text of a PPML document, which may have gigabytes: one element at a time is in memory.
#pragma once

#include "controller/streams/edlstream.h"

#include <string>
#include <string_view>
#include <vector>

namespace DrunVexa::ppml {

// Finds where elements begin and end, and leaves what is in them to an XML parser. A text that breaks off in the middle
// of a tag or comment ends in front of it. The stream is open while the object lives.
class CDocumentText {
public:
    // What is made of the text may take so many bytes of memory. A few kilobytes can unpack to gigabytes.
    CDocumentText(const DIZ::shared_ptr<DIZ::IRAInputStream>& stream, uint64_t mostMemory);
    ~CDocumentText();
    CDocumentText(const CDocumentText&) = delete;
    CDocumentText& operator=(const CDocumentText&) = delete;

    // Returns the beginning of the text, as long as no tag has been looked for.
    std::string_view getBeginning() const { return {m_block.data(), m_end}; }

    enum class eTag { starts, ends, isWhole, none }; // The last one tells that the text has ended.
    // Goes on to the next tag.
    eTag findTag();
    std::string_view getName() const { return m_name; }
    // Returns the tag as an element without content. The next call changes the text.
    std::string& takeTag();
    // Goes on to the end of the element that the tag has started, and returns its text, or what there is of it. One
    // that would take too much memory is errTooMuchWork, but the next tag can be looked for all the same.
    std::string& takeElement();
    // Estimates the memory for what is kept of the tag or element.
    uint64_t getMemory() const { return m_taken.size() + m_parts * perPart; }
    uint64_t getMostMemory() const { return m_mostMemory; }
    // Returns where the tag or element begins.
    int64_t getStart() const { return m_start; }

    // These read a piece of the text again. No further tag can be found then.
    std::string read(int64_t start, size_t length);
    // Returns the element without its end, up to the last of its children or grandchildren that ends within the length.
    std::string& readWholeParts(int64_t start, size_t length);

private:
    static constexpr uint64_t perPart = 100; // bytes

    bool fill();
    void pass(size_t count);
    void leaveOut();
    bool passTo(char wanted, bool isKept = true);
    bool passBehind(std::string_view end);
    bool passDeclaration();
    eTag passTag(bool isInElement);

    const DIZ::shared_ptr<DIZ::IRAInputStream> m_stream;
    const uint64_t m_mostMemory;
    std::vector<char> m_block;
    size_t m_at = 0, m_end = 0; // These delimit what is left of the block.
    int64_t m_position = 0;     // This is the place in the stream of the block's next byte.
    int64_t m_textEnd = INT64_MAX;
    eTag m_tag = eTag::none;
    std::string m_name;
    int64_t m_start = 0;
    std::string m_taken;  // This is the text since the start.
    uint64_t m_parts = 0; // So many tags and attributes are in it.
    size_t m_whole = 0;   // Here ends the last whole child or grandchild of the element.
    size_t m_most = 0;    // Longer texts are refused or, within an element, left out.
    bool m_isInElement = false, m_isLeftOut = false;
};

} // namespace DrunVexa::ppml
