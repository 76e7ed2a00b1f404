// For tests that read PDF files: small ones made of objects as text, and opened through the real input.
#pragma once

#include "drunvexa/pdfin/pdfinput.h"

#include "controller/streams/edlstream.h"

#include <gtest/gtest.h>

#include <map>

namespace DrunVexa::pdftest {

using Objects = std::map<int, CEDLString>;

// The root is object 1.
inline CEDLString makePDF(const Objects& objects, const CEDLString& trailer = {},
                          const CEDLString& before = "%PDF-1.7\n", int64_t previous = -1) {
    // The file and its table grow side by side, and the table is appended at the end. Offsets
    // count from the start of the text in before, so an earlier file passed there keeps its own.
    CEDLString file = before, table = "xref\n0 1\n0000000000 65535 f \n";
    for (const auto& [number, text] : objects) {
        char entry[40];
        // Each object gets a section of its own, so the numbers may have gaps. The offset is the
        // size of the file before the object is added, filled up to the ten digits an entry needs.
        std::snprintf(entry, sizeof entry, "%d 1\n%010zu 00000 n \n", number, file.size());
        table += entry;
        file += std::to_string(number) + " 0 obj\n" + text + "\nendobj\n";
    }
    const size_t start = file.size();
    file += table + "trailer\n<< /Size 100 /Root 1 0 R " + trailer;
    // A negative offset means that there is no earlier table.
    if (previous >= 0)
        file += " /Prev " + std::to_string(previous);
    return file + " >>\nstartxref\n" + std::to_string(start) + "\n%%EOF\n";
}

// The length is that of the text as given, so data for a filter must be passed already encoded.
inline CEDLString stream(const CEDLString& text, const CEDLString& entries = {}) {
    return "<< " + entries + " /Length " + std::to_string(text.size()) + " >>\nstream\n" + text + "\nendstream";
}

// The page takes its size and resources from object 2. Changes that replace object 2 lose both
// unless they repeat them.
inline const Objects onePage{
    {1, "<< /Type /Catalog /Pages 2 0 R >>"},
    {2, "<< /Type /Pages /Kids [3 0 R] /Count 1 /MediaBox [0 0 72 144] /Resources << /X 7 >> >>"},
    {3, "<< /Type /Page /Parent 2 0 R /Contents 4 0 R >>"},
    {4, stream("0 0 9 9 re f")},
};

// Takes a copy, so onePage stays as it is. A change replaces the whole object, and new numbers are
// added.
inline Objects with(Objects objects, const Objects& changes) {
    for (const auto& [number, text] : changes)
        objects[number] = text;
    return objects;
}

class PDFFileTest : public testing::Test {
protected:
    shared_ptr<IDrunVexa> root = IDrunVexa::create();
    shared_ptr<IPDFInput> input = DIZ::dynamicCast<IPDFInput>(IInput::create(root, eFormatPDF));

    shared_ptr<DIZ::IInputStream> streamOf(const CEDLString& file) {
        return DIZ::IInputStream::createFromMemory(root.get(), file.data(), int64_t(file.size()), true, false);
    }
    shared_ptr<IDocument> open(const Objects& objects, const CEDLString& trailer = {}) {
        // Replaces the assembly of the file opened before.
        m_assembly = input->open(streamOf(makePDF(objects, trailer)));
        return m_assembly->getDocument(0);
    }

    shared_ptr<IDocumentAssembly> m_assembly;
};

} // namespace DrunVexa::pdftest
