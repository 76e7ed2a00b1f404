// Writes small PDF files for tests.
#pragma once

#include <string>
#include <utility>
#include <vector>

inline std::string stream(const std::string& dict, const std::string& data) {
    return "<< " + dict + " /Length " + std::to_string(data.size()) + " >>\nstream\n" + data + "\nendstream";
}

// Returns the text as Flate data that leave it as it is.
inline std::string flate(const std::string& text, bool hasRightChecksum = true) {
    const auto low = [](size_t number) { return static_cast<char>(number); };
    const size_t n = text.size();
    std::string data = {0x78, 1, 1, low(n), low(n >> 8), low(~n), low(~n >> 8)};
    size_t a = 1, b = hasRightChecksum ? 0 : 1;
    for (const char c : text) {
        a = (a + static_cast<unsigned char>(c)) % 65521;
        b = (b + a) % 65521;
    }
    data += text;
    return data += {low(b >> 8), low(b), low(a >> 8), low(a)};
}

inline std::string digits(size_t value, int width) {
    std::string text = std::to_string(value);
    return std::string(static_cast<size_t>(width) - text.size(), '0') + text;
}

// Objects are numbered from 1; the first one is the catalog.
class PdfText {
public:
    explicit PdfText(std::vector<std::string> objects, std::string header = "%PDF-1.7\n") : text(std::move(header)) {
        for (size_t i = 0; i < objects.size(); ++i)
            add(i + 1, objects[i]);
    }

    void add(size_t number, const std::string& body) {
        if (offsets.size() <= number)
            offsets.resize(number + 1);
        offsets[number] = text.size();
        text += std::to_string(number) + " 0 obj\n" + body + "\nendobj\n";
    }

    std::string withTable(const std::string& more = "") {
        const size_t start = text.size();
        std::string all = text + "xref\n0 " + std::to_string(offsets.size()) + "\n0000000000 65535 f \n";
        for (size_t i = 1; i < offsets.size(); ++i)
            all += digits(offsets[i], 10) + " 00000 n \n";
        return all + "trailer\n<< /Root 1 0 R /Size " + std::to_string(offsets.size()) + more + " >>\nstartxref\n" +
               std::to_string(start) + "\n%%EOF\n";
    }

    // The cross-references as a stream. `compressed`: objects in the object stream numbered so, by index.
    std::string withStream(size_t container, const std::vector<size_t>& compressed) {
        const size_t start = text.size(), number = offsets.size();
        std::string entries("\0\0\0\0", 4);
        const auto entry = [&entries](int type, size_t value, size_t last) {
            for (size_t v : {static_cast<size_t>(type), value >> 8, value, last})
                entries += static_cast<char>(v);
        };
        for (size_t i = 1; i <= number; ++i) {
            size_t index = 0;
            while (index < compressed.size() && compressed[index] != i)
                ++index;
            if (index < compressed.size())
                entry(2, container, index);
            else
                entry(1, i == number ? start : offsets[i], 0);
        }
        add(number, stream("/Type /XRef /W [1 2 1] /Root 1 0 R /Size " + std::to_string(number + 1), entries));
        return text + "startxref\n" + std::to_string(start) + "\n%%EOF\n";
    }

    std::string text;

private:
    std::vector<size_t> offsets;
};

// Returns the objects of a file with one page. It has 8 by 4 points unless `page`, its further entries, says otherwise.
// The objects in `more` are numbered from 5.
inline std::vector<std::string> onePage(const std::string& content, const std::string& resources = "",
                                        const std::string& page = "", const std::vector<std::string>& more = {}) {
    std::vector<std::string> objects{
        "<< /Type /Catalog /Pages 2 0 R >>", "<< /Type /Pages /Kids [3 0 R] /Count 1 /MediaBox [0 0 8 4] >>",
        "<< /Type /Page /Parent 2 0 R /Contents 4 0 R /Resources << " + resources + " >> " + page + " >>",
        stream("", content)};
    objects.insert(objects.end(), more.begin(), more.end());
    return objects;
}

// Returns a PostScript program that draws the pages of the file, or does something else with the file on the stack.
inline std::string jobOfPDF(const std::string& pdf, const std::string& command = "PDFrun") {
    return "currentfile " + std::to_string(pdf.size()) + " () /SubFileDecode filter /ReusableStreamDecode filter\n" +
           pdf + "\n" + command;
}
