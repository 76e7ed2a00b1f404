/*
 * Opens the zip archive that carries a PPML job and turns what the job names into streams. The
 * constructor finds the document's entry and notes the size of the archive; openDocument then
 * gives the document's text, and openFile joins the pieces of one object behind its resources. A
 * piece is either inline in the document or an entry of the same archive. The size of the archive
 * sets the budget for what one call of openFile may join.
 */
#include "drunvexa/ppmlin/ppmldata.h"

#include "common/support/base64.h"
#include "controller/edlerror.h"
#include "controller/streams/streamclasses.h"
#include "controller/streams/tempstore.h"

#include <algorithm>
#include <charconv>
#include <locale>

using namespace DIZ;

namespace DrunVexa::ppml {

namespace {

// The last group needs no padding, and a lone symbol in it gives nothing.
std::string base64Decode(const std::string& text) {
    const std::string padded = text + "==";
    const size_t end = std::min(text.find('='), text.size());
    const auto isSymbol = [](char c) { return std::isalnum(c, std::locale::classic()) || c == '+' || c == '/'; };
    const auto symbols = size_t(std::ranges::count_if(std::string_view(text).substr(0, end), isSymbol));
    // The first call has no buffer and only yields the size to allocate; the second fills it.
    std::string bytes(dizBase64Decode(padded.data(), uint32_t(padded.size()), nullptr, 0), '\0');
    dizBase64Decode(padded.data(), uint32_t(padded.size()), reinterpret_cast<uint8_t*>(bytes.data()),
                    uint32_t(bytes.size()));
    // Each symbol before the first '=' carries six bits, and the bytes that the added padding
    // yields are cut off. 4 symbols give 3 bytes, 3 give 18 / 8 = 2, and 5 give 30 / 8 = 3, so the
    // fifth adds nothing.
    bytes.resize(symbols * 6 / 8);
    return bytes;
}

std::string decodePercents(std::string_view text) {
    std::string decoded;
    for (size_t i = 0; i < text.size(); ++i) {
        uint8_t code = 0;
        // An escape needs two characters behind the sign, and the pointer check demands that both
        // are hexadecimal digits. "a%20b" becomes "a b", while "%2" at the end and "%zz" stay as
        // they are.
        const bool isEscape = text[i] == '%' && i + 2 < text.size() &&
                              std::from_chars(&text[i + 1], text.data() + i + 3, code, 16).ptr == text.data() + i + 3;
        decoded += isEscape ? char(code) : text[i];
        if (isEscape)
            i += 2;
    }
    return decoded;
}

} // namespace

CPackage::CPackage(const shared_ptr<IDrunVexa>& root, const shared_ptr<IRAInputStream>& stream) : m_root(root) {
    stream->open();
    // A negative length counts as 0, since the cast would otherwise make it a huge budget.
    m_size = uint64_t(std::max<int64_t>(stream->getLength(), 0));
    stream->close();
    try {
        m_zip = IZip::openOrRepair(root, stream);
    } catch (const IEDLError& error) {
        // Only a broken archive gets the PPML message; other errors keep their own code.
        if (error.getErrorCode() != errInvalidZip)
            throw;
        throwError(errGeneral, "invalid PPML stream");
    }
    size_t candidates = 0;
    for (const CEDLString& name : m_zip->getEntryNames()) {
        // Archives made on a Mac may have a shadow of each file, with its attributes.
        if (name.find(".ppml") != CEDLString::npos && !name.starts_with("__MACOSX/")) {
            m_documentName = name;
            ++candidates;
        }
    }
    // No match fails as well as several do. The search heeds case, so "JOB.PPML" alone gives 0
    // candidates, while "job.ppml" beside "old.ppml.bak" gives 2.
    if (candidates != 1)
        throwError(errGeneral, "invalid PPML file");
}

shared_ptr<IRAInputStream> CPackage::openDocument() {
    const shared_ptr<IInputStream> stream = m_zip->getEntryStream(m_documentName);
    // The ones give isWideText defined bytes other than zero where a short text fills fewer than
    // four.
    char beginning[4] = {1, 1, 1, 1};
    stream->open();
    IInputStream::readFully(stream, beginning, sizeof beginning);
    stream->close();
    const bool isWide = isWideText({beginning, sizeof beginning});
    // A stored text that needs no conversion is read in place, if its stream already allows random
    // access. Otherwise the text is written to the temporary store.
    if (const auto stored = isWide ? nullptr : dynamicCast<IRAInputStream>(stream))
        return stored;
    // Each piece of the text is read only twice.
    const shared_ptr<IEDLTempStoreObject> text = m_root->getTempStore()->createTempObject();
    text->moveToDisk();
    const shared_ptr<IRAOutputStream> writer = text->createWriter();
    if (isWide) {
        stream->open();
        convertToUTF8(stream, *writer);
        stream->close();
    } else {
        writer->open();
        try {
            IInputStream::copyToOpen(stream, writer);
        } catch (const IEDLError& error) {
            // What was copied before the damage stays in the store, so the pages in it can still
            // be planned. Other errors, such as a failed read, end the opening.
            if (error.getErrorCode() != errDeflate)
                throw;
            stream->close(); // The text ends where its data are damaged.
        }
        writer->close();
    }
    return text->createReader(true);
}

// A source is the name of an entry. Failing that, it is a URI relative to the document, which may lie in a folder.
std::string CPackage::findEntry(const std::string& source) {
    if (m_zip->partExists(source))
        return source;
    // Without a slash rfind returns npos, and npos + 1 is 0, so the folder is empty.
    // "job/job.ppml" gives "job/".
    const std::string folder = m_documentName.substr(0, m_documentName.rfind('/') + 1);
    // A ".." is not resolved but looked up as part of the name, so "../red.pdf" does not lead to
    // "red.pdf".
    const std::string name = folder + decodePercents(std::string_view(source).substr(source.starts_with("./") ? 2 : 0));
    if (!m_zip->partExists(name))
        throwError(errZipEntryNotFound, source);
    return name;
}

shared_ptr<IInputStream> CPackage::openBytes(std::string_view bytes) { return createBytesStream(m_root.get(), bytes); }

// Returns null for an item without bytes.
shared_ptr<IInputStream> CPackage::openItem(const DataItem& item, platform::work_budget& budget) {
    if (item.value.empty())
        return nullptr;
    if (item.isInline()) {
        const std::string bytes = item.form == DataItem::Form::base64 ? base64Decode(item.value) : item.value;
        return bytes.empty() ? nullptr : openBytes(bytes);
    }
    const std::optional<ZipPart> part = m_zip->openPart(findEntry(item.value));
    // An entry without bytes is an error, unlike an inline item without bytes, which is skipped.
    if (!part || part->size == 0)
        throwError(errUndefined);
    // An object may name its entry thousands of times, and all copies go into the temporary store.
    if (!budget.spend(part->size * platform::work_budget::per_kept_byte))
        throwError(errTooMuchWork, "an object joins more data than its package explains");
    return part->stream;
}

// Gives a stream even for no pieces, so callers need no check for null; a single piece is passed
// on without a wrapper.
shared_ptr<IInputStream> CPackage::join(const CEDLVector<shared_ptr<IInputStream>>& streams) {
    if (streams.size() > 1)
        return IInputStream::createComposite(m_root.get(), streams);
    return streams.empty() ? openBytes("") : streams[0];
}

shared_ptr<IInputStream> CPackage::openItems(std::span<const DataItem> items, platform::work_budget& budget) {
    CEDLVector<shared_ptr<IInputStream>> streams;
    for (const DataItem& item : items) {
        if (const shared_ptr<IInputStream> stream = openItem(item, budget))
            streams.push_back(stream);
    }
    return join(streams);
}

shared_ptr<IRAInputStream> CPackage::openFile(const ContentFile& file) {
    const bool isPostScript = file.kind == ContentKind::postScript;
    // One budget covers the resources and the file's own items together, and each use of an entry
    // is charged anew.
    platform::work_budget budget(m_size);
    CEDLVector<shared_ptr<IInputStream>> streams;
    for (const SuppliedResource* resource : file.resources) {
        streams.push_back(openItems(resource->items, budget));
        if (isPostScript) // The resource may end in the middle of a comment.
            streams.push_back(openBytes("\n"));
    }
    const shared_ptr<IInputStream> own = openItems(file.items, budget);
    streams.push_back(isPostScript ? IInputStream::createEpsPreviewStream(m_root.get(), own, true) : own);
    return IInputStream::createRandomAccess(m_root.get(), join(streams));
}

} // namespace DrunVexa::ppml
