// What the streams that read another stream have in common. For this folder's sources.
#pragma once

#include "controller/streams/streamclasses.h"

namespace DIZ {

// The record as its own class; an empty one when it is missing or of another class.
template<class Params> const Params& paramsAs(CClassParams* params) {
    static const Params none;
    const auto* given = dynamic_cast<const Params*>(params);
    return given ? *given : none;
}

// What the factory makes from the record; a class it doesn't know is errOutOfMemory with the text.
template<class T, class Params>
shared_ptr<T> makeStreamOrThrow(IEDLClassFactory* factory, Params& params, const char* text) {
    shared_ptr<T> stream = makeStream<T>(factory, params);
    if (!stream)
        throwError(errOutOfMemory, text);
    return stream;
}

// Null where there can be no copy.
inline shared_ptr<IInputStream> cloneInputStream(const shared_ptr<IInputStream>& source, IEDLClassFactory* factory) {
    shared_ptr<IEDLObject> copy;
    if (!source || !factory || !source->clone(copy, factory))
        return nullptr;
    return dynamicCast<IInputStream>(copy);
}

// For destructors.
inline void closeQuietly(IEDLStream& stream) noexcept {
    try {
        stream.close();
    } catch (const std::exception&) {
        // Nobody is left to hear of it.
    }
}

class CSourceInputStream : public virtual IInputStream {
public:
    // Callers may ask before they open it.
    bool isOpen() override { return true; }
    bool getFileName(CEDLString& name) override { return m_source && m_source->getFileName(name); }
    bool getFullFileName(CEDLString& path) override { return m_source && m_source->getFullFileName(path); }

protected:
    shared_ptr<IInputStream> m_source;
};

} // namespace DIZ
