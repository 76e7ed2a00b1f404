// What the tests of the PDF output share: small documents in, and the written file as other programs see it.
#pragma once

#include "distilled.h"

#include "drunvexa/pdfout/pdfoutput.h"

#include <gtest/gtest.h>

// The parts of a PDF file of one page. Its own objects are 1 to 5; further ones are numbered from 6. The font /F is
// Helvetica.
struct Source {
    std::string content = {}, resources = {}, page = {}, catalog = {};
    std::vector<std::string> objects = {};

    std::string bytes() const;
};

class WrittenPDF : public testing::Test {
protected:
    using Options = std::vector<std::pair<std::string, std::string>>;

    DIZ::shared_ptr<DIZ::IInputStream> streamOf(const std::string& bytes) const;
    DIZ::shared_ptr<DrunVexa::IDocumentAssembly> open(const std::string& bytes) const;
    // The file's messages are the number and the text of the error, if one was thrown.
    PDFFile write(const DIZ::shared_ptr<DrunVexa::IDocumentAssembly>& assembly, const Options& options = {});
    PDFFile write(const Source& source, const Options& options = {}) { return write(open(source.bytes()), options); }
    void resetOutput() { output = DrunVexa::IPDFOutput::create(root); }

    const DIZ::shared_ptr<DrunVexa::IDrunVexa> root = DrunVexa::IDrunVexa::create();
    DIZ::shared_ptr<DrunVexa::IPDFOutput> output = DrunVexa::IPDFOutput::create(root);
};

#define EXPECT_HAS(text, part) EXPECT_PRED_FORMAT2(testing::IsSubstring, part, text)
#define EXPECT_LACKS(text, part) EXPECT_PRED_FORMAT2(testing::IsNotSubstring, part, text)
