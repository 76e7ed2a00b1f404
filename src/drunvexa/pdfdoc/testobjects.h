// These helpers let tests write PDF objects as they stand in a file, and read them through an object source.
#pragma once

#include "drunvexa/idrunvexa.h"
#include "drunvexa/pdfdoc/pdfobjectsource.h"
#include "common/pdfobjects/pdfobjectstore.h"

#include "controller/testerrors.h"
#include "controller/streams/edlstream.h"

#include <gtest/gtest.h>

#include <map>

namespace DrunVexa {

// A small recursive reader, in which each call to read takes one object off the front of the
// remaining text. It keeps only a view, so the text must outlive it. Strings end at the first ")"
// and have no escapes, and only blanks and line feeds count as white space.
class PDFText {
public:
    PDFText(DIZ::IEDLClassFactory* factory, std::string_view text) : m_factory(factory), m_rest(text) {}

    // A dictionary followed by `stream(data)` is a stream.
    shared_ptr<IPDFObject> read() {
        const std::string_view word = take();
        if (word == "<<") {
            const shared_ptr<IPDFDictionary> dictionary = IPDFDictionary::create(m_factory);
            for (std::string_view key; (key = take()) != ">>";) {
                if (key.empty())
                    DIZ::throwError(DIZ::errGeneral, "no >>");
                // The key loses its slash, and the nested call takes exactly the value, so that
                // the next word is a key again or the closing ">>".
                dictionary->put(CEDLString(key.substr(1)), read());
            }
            if (!peek("stream("))
                return dictionary;
            const size_t end = m_rest.find(')');
            // The 7 is the length of "stream(". In "stream(abc)" the bracket closes at 10, so the
            // data is the 3 characters from 7 on, and 11 are removed.
            const std::string_view data = m_rest.substr(7, end - 7);
            m_rest.remove_prefix(end + 1);
            const shared_ptr<IPDFStream> stream =
                IPDFStream::create(m_factory, DIZ::IInputStream::createFromMemory(m_factory, data.data(),
                                                                                  int64_t(data.size()), true, false));
            // The dictionary was read before it was clear that a stream follows, so its entries
            // are carried over.
            for (uint32_t i = 0; i < dictionary->getLength(); ++i)
                stream->copyEntry(dictionary, i);
            return stream;
        }
        if (word == "[") {
            const shared_ptr<IPDFArray> array = IPDFArray::create(0);
            while (!peek("]"))
                array->append(read());
            take();
            return array;
        }
        if (word.front() == '(')
            return IPDFString::create(CEDLString(word.substr(1, word.size() - 2)));
        if (word.front() == '/')
            return IPDFName::create(m_factory, CEDLString(word.substr(1)));
        if (word == "true" || word == "false")
            return IPDFBoolean::create(word == "true");
        if (word == "null")
            return IPDFNull::create();
        // A number may begin a reference, which shows only two words later. In [12 0 5] the third
        // word is not "R", so the position is put back and 12 is read as an integer; "12 0 R" is
        // taken as a whole.
        const std::string_view before = m_rest;
        const CEDLString generation(take());
        if (word.find('.') == word.npos && take() == "R")
            return IPDFReference::create({uint32_t(std::stoul(CEDLString(word))), uint32_t(std::stoul(generation))});
        m_rest = before;
        return word.find('.') == word.npos ? shared_ptr<IPDFObject>(IPDFInteger::create(std::stoi(CEDLString(word))))
                                           : IPDFReal::create(std::stod(CEDLString(word)));
    }
    bool atEnd() {
        // The empty word is passed only to skip white space, so that blanks at the end don't count
        // as text.
        peek("");
        return m_rest.empty();
    }
    std::string_view take() {
        if (atEnd())
            return {};
        size_t length = m_rest.starts_with("<<") || m_rest.starts_with(">>") ? 2 : 1;
        if (m_rest.front() == '(')
            length = m_rest.find(')') + 1;
        else if (length == 1 && !std::strchr("[]", m_rest.front()))
            length = std::min(m_rest.find_first_of(" \n[]()/<>", 1), m_rest.size());
        const std::string_view word = m_rest.substr(0, length);
        m_rest.remove_prefix(length);
        return word;
    }

private:
    bool peek(std::string_view word) {
        // White space is dropped for good even if the word doesn't match. That does no harm, as
        // take would skip it too.
        m_rest.remove_prefix(std::min(m_rest.find_first_not_of(" \n"), m_rest.size()));
        return m_rest.starts_with(word);
    }

    DIZ::IEDLClassFactory* const m_factory;
    std::string_view m_rest;
};

// The text holds objects ("1 0 obj ... endobj") and a trailer, in any order. The objects of /Type /Page are the pages,
// in the order in which they appear.
class TestObjectSource : public IPdfObjectSource {
public:
    TestObjectSource(DIZ::IEDLClassFactory* factory, std::string_view text) {
        PDFText reader(factory, text);
        while (!reader.atEnd()) {
            const CEDLString word(reader.take());
            if (word == "trailer") {
                m_trailer = DIZ::dynamicCast<IPDFDictionary>(reader.read());
                continue;
            }
            // The generation and "obj" are skipped, and the object is stored under generation 0
            // whatever the text says. References in a test should therefore be written with
            // generation 0.
            reader.take();
            reader.take();
            const CPDFReference reference{uint32_t(std::stoul(word)), 0};
            m_objects[reference] = reader.read();
            reader.take();
            // isPage looks the object up, so it has to be stored first.
            if (isPage(reference))
                m_pages.push_back(reference);
        }
    }
    shared_ptr<IPDFObject> getObject(const CPDFReference& reference) override {
        // Lookups through getDictionary and isPage count as well, including those made while the
        // text was read. A test should compare the count before and after a step, not expect it to
        // start at 0.
        ++reads;
        const auto found = m_objects.find(reference);
        // An unknown object gives null and no error.
        return found == m_objects.end() ? nullptr : found->second;
    }
    shared_ptr<IPDFDictionary> getDictionary(const CPDFReference& reference) override {
        return DIZ::dynamicCast<IPDFDictionary>(getObject(reference));
    }
    bool isPage(const CPDFReference& reference) override {
        const shared_ptr<IPDFDictionary> dictionary = getDictionary(reference);
        const auto type = dictionary ? get<IPDFName>(*dictionary, "Type") : nullptr;
        return type && type->getValue() == "Page";
    }
    shared_ptr<IPDFDictionary> getPageDictionary(const CPDFReference& reference) override {
        return getDictionary(reference);
    }
    // An index past the last page throws std::out_of_range.
    CPDFReference getPageReference(uint32_t page) override { return m_pages.at(page); }
    uint32_t getPageCount() const { return uint32_t(m_pages.size()); }
    // The text must contain a trailer for this to be called.
    shared_ptr<IPDFDictionary> getCatalogDictionary() override { return get<IPDFDictionary>(*m_trailer, "Root"); }
    shared_ptr<IPDFDictionary> getTrailer() override { return m_trailer; }
    CXRefInfo getXRefInfo() override {
        // The size follows from the last key of the sorted map, but is at least 50: with object 12
        // as the last it is 50, and with object 80 it is 81.
        const uint32_t last = m_objects.empty() ? 0 : m_objects.rbegin()->first.objectNumber;
        return {100, false, std::max(50, int32_t(last) + 1)};
    }

    int reads = 0;

private:
    std::map<CPDFReference, shared_ptr<IPDFObject>> m_objects;
    std::vector<CPDFReference> m_pages;
    shared_ptr<IPDFDictionary> m_trailer;
};

using DIZ::errorOf;

class PDFObjectTest : public testing::Test {
protected:
    // The factory below is a bare pointer taken from this one, so this has to be declared first
    // and live as long.
    shared_ptr<IDrunVexa> root = IDrunVexa::create();
    DIZ::IEDLClassFactory* const factory = root.get();

    // Only the first object in the text is read; what follows it is ignored.
    shared_ptr<IPDFObject> parse(std::string_view text) { return PDFText(factory, text).read(); }
    static CPDFReference ref(uint32_t number) { return {number, 0}; }
    static shared_ptr<IPDFReference> object(uint32_t number) { return IPDFReference::create(ref(number)); }
};

} // namespace DrunVexa
