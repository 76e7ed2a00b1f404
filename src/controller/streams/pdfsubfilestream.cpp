// This stream delivers the data of a PDF stream object. The length that the file declares counts only if "endstream"
// stands behind it, or "endobj" where a writer has forgotten that.
#include "controller/hostservices.h"
#include "controller/streams/opensourcefiles.h"
#include "controller/streams/sourcestream.h"

#include <cstring>

namespace DIZ {

namespace {

constexpr std::string_view keyword = "endstream";

class CPDFSubfileStream : public virtual IRAInputStream {
public:
    // A stream that can't be made fails when it is opened.
    CPDFSubfileStream(const CPDFSubfileStreamParams& params, IEDLClassFactory* factory) {
        const char* function = "DIZ::CPDFSubfileStream::CPDFSubfileStream";
        if (!params.source || !factory || params.start < 0 || params.length < 0) {
            dizDebugMessage(function, "Bad params");
            return;
        }
        auto source = dynamicCast<IRAInputStream>(cloneInputStream(params.source, factory));
        if (!source) {
            dizDebugMessage(function, "Could not clone input stream!");
            return;
        }
        m_start = params.start;
        m_length = std::min(params.length, INT64_MAX - params.start);
        if (!params.lengthTrusted) {
            function = "DIZ::CPDFSubfileStream::checkLength";
            if (!source->tryOpen()) {
                dizDebugMessage(function, "Could not open pdf stream!");
                return;
            }
            bool found = findEnd(*source);
            source->close();
            if (!found) {
                dizDebugMessage(function, "Could not find endstream!");
                return;
            }
        }
        m_source = source;
        DrunVexa::registerOpenSourceFile(m_source);
    }
    ~CPDFSubfileStream() override {
        if (m_source)
            DrunVexa::unregisterOpenSourceFileQuietly(m_source);
    }

    const CClassID& getClassID() const override { return CPDFSubfileStreamParams::classID; }
    bool clone(shared_ptr<IEDLObject>& copy, IEDLClassFactory* factory) override {
        CPDFSubfileStreamParams params;
        params.source = m_source;
        params.start = m_start;
        params.length = m_length;
        params.lengthTrusted = true;
        return cloneFromRecord(copy, factory, params);
    }

    bool isOpen() override { return m_open; }
    void open() override {
        if (!m_source)
            throwError(errOpenForRead, "Internal Error: PDF Subfile Stream in bad state");
        m_source->open();
        if (!m_source->seek(m_start)) {
            m_source->close();
            throwError(errOpenForRead, "Could not seek to subfile stream start");
        }
        m_open = true;
    }
    void close() override {
        if (m_open)
            m_source->close();
        m_open = false;
    }
    int64_t tell() override {
        int64_t position = m_open ? m_source->tell() : -1;
        return position < 0 ? -1 : position - m_start;
    }

    uint8_t getByte() override { return m_open ? m_source->getByte() : 0; }
    int32_t read(void* buffer, int32_t count) override {
        int64_t left = bytesLeft("DIZ::CPDFSubfileStream::read");
        if (left <= 0 || count < 0)
            return left == 0 && count >= 0 ? 0 : -1;
        return m_source->read(buffer, int32_t(std::min<int64_t>(left, count)));
    }
    bool isAtEnd() override { return m_open && tell() == m_length; }
    int64_t skip(int64_t count) override {
        int64_t left = bytesLeft("DIZ::CPDFSubfileStream::skip");
        return left < 0 ? -1 : m_source->skip(std::min(left, count));
    }
    bool getFileName(CEDLString& name) override { return m_source && m_source->getFileName(name); }
    bool getFullFileName(CEDLString& path) override { return m_source && m_source->getFullFileName(path); }
    int64_t getLength() override { return m_open ? m_length : -1; }
    bool seek(int64_t position) override {
        return m_open && position >= 0 && position <= m_length && m_source->seek(m_start + position);
    }

private:
    // Returns a negative number when the stream is closed or past its end, where getByte can lead.
    int64_t bytesLeft(const char* function) {
        if (!m_open)
            return -1;
        int64_t left = m_length - tell();
        if (left < 0)
            dizDebugMessage(function, "Read off the end!");
        return left;
    }

    // Confirms the length, or corrects it to where the keyword begins. Returns false when there is no keyword.
    bool findEnd(IRAInputStream& source) {
        char text[30];
        auto readAt = [&](int64_t position) {
            int32_t count = source.seek(position) ? source.read(text, sizeof text) : 0;
            return std::string_view(text, size_t(std::max(count, 0)));
        };
        std::string_view end = readAt(m_start + m_length);
        for (std::string_view lineEnd : {"", "\n", "\r", "\r\n"})
            if (end.starts_with(lineEnd) && end.substr(lineEnd.size()).starts_with(keyword))
                return true;

        int64_t near = std::max(m_start, m_start + m_length - 10);
        size_t offset = readAt(near).find(keyword);
        if (offset != std::string_view::npos) {
            m_length = near + int64_t(offset) - m_start;
            return true;
        }
        const auto skipBlanks = [](std::string_view text) {
            return text.substr(std::min(text.find_first_not_of(" \r\n"), text.size()));
        };
        end = skipBlanks(readAt(m_start + m_length));
        // The keyword may be damaged, and have a few wrong, lost or added characters.
        const size_t word = end.find_first_of(" \r\n");
        const bool endsObject = end.starts_with("endobj") ||
                                (word >= 6 && word <= 12 && skipBlanks(end.substr(word)).starts_with("endobj"));

        // The keyword may stand anywhere behind the start. But where an object ends at the declared end, it counts only
        // before that: a length that is too large can lead to the end of another object. Each piece begins with the end
        // of the one before.
        const int64_t limit = endsObject ? m_start + m_length : INT64_MAX;
        if (!source.seek(m_start))
            return false;
        char piece[8192];
        size_t kept = 0;
        int64_t position = m_start;
        while (position < limit) {
            int32_t count = source.read(piece + kept, int32_t(sizeof piece - kept));
            if (count <= 0)
                break;
            std::string_view all(piece, kept + size_t(count));
            offset = all.find(keyword);
            if (offset != std::string_view::npos) {
                m_length = std::min(position + int64_t(offset), limit) - m_start;
                return true;
            }
            kept = std::min(all.size(), keyword.size() - 1);
            position += int64_t(all.size() - kept);
            std::memmove(piece, all.data() + all.size() - kept, kept);
        }
        return endsObject;
    }

    shared_ptr<IRAInputStream> m_source; // It is null when the stream couldn't be made.
    int64_t m_start = -1;                // The data begins at this position of the source.
    int64_t m_length = -1;
    bool m_open = false;
};

} // namespace

shared_ptr<IEDLObject> CPDFSubfileStreamParams::create(CClassParams* params, IEDLClassFactory* factory) {
    return new CRCObjectSingle<CPDFSubfileStream>(paramsAs<CPDFSubfileStreamParams>(params), factory);
}

shared_ptr<IRAInputStream> IRAInputStream::createPDFSubfile(IEDLClassFactory* factory,
                                                            const shared_ptr<IRAInputStream>& source, int64_t start,
                                                            int64_t length) {
    if (!factory || !source || start < 0 || length < 0)
        throwError(errBadArguments);
    CPDFSubfileStreamParams params;
    params.source = source;
    params.start = start;
    params.length = length;
    auto stream = makeStream<IRAInputStream>(factory, params);
    if (!stream)
        throwError(errIO);
    return stream;
}

} // namespace DIZ
