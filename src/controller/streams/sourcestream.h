// The shared parts of the streams that read another stream.
#pragma once

#include "controller/streams/filestream.h"

namespace DIZ {

// Returns the record as its own class, or an empty record when it is missing or of another class.
template<class Params> const Params& paramsAs(CClassParams* params) {
    static const Params none;
    const auto* given = dynamic_cast<const Params*>(params);
    return given ? *given : none;
}

// Has the factory make a stream from the record. A missing factory or source is errBadArguments, and a class that the
// factory doesn't know is errOutOfMemory with the given text.
template<class T, class Params>
shared_ptr<T> makeStreamOrThrow(IEDLClassFactory* factory, Params& params, const char* text) {
    if (!factory)
        throwError(errBadArguments);
    if constexpr (requires { params.source; }) {
        if (!params.source)
            throwError(errBadArguments);
    }
    shared_ptr<T> stream = makeStream<T>(factory, params);
    if (!stream)
        throwError(errOutOfMemory, text);
    return stream;
}

// Completes a stream's clone operation: the copy is what the factory makes from the record.
template<class Params> bool cloneFromRecord(shared_ptr<IEDLObject>& copy, IEDLClassFactory* factory, Params& params) {
    copy = factory ? makeStream<IEDLObject>(factory, params) : nullptr;
    return bool(copy);
}

// Closes a stream without throwing, as destructors must.
inline void closeQuietly(IEDLStream& stream) noexcept {
    try {
        stream.close();
    } catch (const std::exception&) {
        // Nobody is left to hear of it.
    }
}

class CSourceInputStream : public virtual IInputStream, public IFileReader {
public:
    // The stream counts as open at all times, because callers may ask before they open it.
    bool isOpen() override { return true; }
    bool getFileName(CEDLString& name) override { return m_source && m_source->getFileName(name); }
    bool getFullFileName(CEDLString& path) override { return m_source && m_source->getFullFileName(path); }
    shared_ptr<IFileReadState> getFileReadState() const override { return getReadState(m_source); }

protected:
    shared_ptr<IInputStream> m_source;
};

// This is the base of the streams that parsers read byte by byte. A missing byte is errIO.
class CStrictSourceInputStream : public CSourceInputStream {
public:
    uint8_t getByte() override {
        uint8_t byte;
        if (read(&byte, 1) != 1)
            throwError(errIO);
        return byte;
    }
};

// This is the base of the filters that either open and close their source themselves, or read on in an open one.
class CSourceFilterStream : public CStrictSourceInputStream {
public:
    CSourceFilterStream(const shared_ptr<IInputStream>& source, bool openSource) : m_openSource(openSource) {
        if (!source)
            throwError(errBadArguments);
        m_source = source;
    }
    ~CSourceFilterStream() override {
        if (m_open && m_openSource)
            closeQuietly(*m_source);
    }

protected:
    void openSource() {
        if (m_open)
            throwError(errOpenForRead, "Stream is already open");
        if (m_openSource)
            m_source->open();
    }
    void closeSource(const char* textIfClosed) {
        if (!m_open)
            throwError(errIO, textIfClosed);
        m_open = false;
        if (m_openSource)
            m_source->close();
    }

    const bool m_openSource;
    bool m_open = false;
};

} // namespace DIZ
