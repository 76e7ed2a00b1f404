/*
 * Turns a few PDF fragments into a complete one-page file in memory, opens it as an assembly and
 * writes that through the shared output. The result comes back as a PDFFile, whether writing
 * succeeded or threw an IEDLError.
 */
#include "writtenpdf.h"

#include "pdftext.h"

#include "controller/edlerror.h"
#include "controller/streams/tempstore.h"
#include "controller/text/textencoding.h"

using namespace DIZ;
using namespace DrunVexa;

std::string Source::bytes() const {
    // A second /MediaBox key must not appear in the page dictionary, so the 4 by 4 default gives
    // way when the page text brings its own.
    const std::string size = page.find("/MediaBox") == page.npos ? "/MediaBox [0 0 4 4] " : "";
    // The references are literal, so order matters: 4 0 R is the content stream only while it
    // stands fourth.
    std::vector<std::string> all = {
        "<< /Type /Catalog /Pages 2 0 R " + catalog + " >>",
        "<< /Type /Pages /Count 1 /Kids [3 0 R] /Resources << /Font << /F 5 0 R >> " + resources + " >> >>",
        "<< /Type /Page /Parent 2 0 R /Contents 4 0 R " + size + page + " >>",
        stream("", content),
        "<< /Type /Font /Subtype /Type1 /BaseFont /Helvetica >>",
    };
    all.insert(all.end(), objects.begin(), objects.end());
    return PdfText(all).withTable();
}

shared_ptr<IInputStream> WrittenPDF::streamOf(const std::string& bytes) const {
    return IInputStream::createFromMemory(root.get(), bytes.data(), std::ssize(bytes), true, false);
}

shared_ptr<IDocumentAssembly> WrittenPDF::open(const std::string& bytes) const {
    return IInput::create(root, eFormatPDF)->open(streamOf(bytes));
}

PDFFile WrittenPDF::write(const shared_ptr<IDocumentAssembly>& assembly, const Options& options) {
    const shared_ptr<IEDLTempStoreObject> file = root->getTempStore()->createTempObject();
    try {
        // Parameters go to the output member, which later writes in the same test also use until
        // resetOutput() replaces it. A rejected parameter that throws IEDLError is reported like a
        // failed write.
        for (const auto& [key, value] : options)
            output->setParameter(key, value);
        output->writeAssembly(assembly, file->createWriter());
    } catch (const IEDLError& error) {
        const CEDLWString text = error.getFormattedMessage(getDIZErrorMessage(error.getErrorCode()));
        return PDFFile({}, std::to_string(error.getErrorCode()) + " " + dizWideToUtf8String(text));
    }
    CEDLString bytes;
    IInputStream::readAllToString(file->createReader(false), bytes);
    return PDFFile(bytes);
}
