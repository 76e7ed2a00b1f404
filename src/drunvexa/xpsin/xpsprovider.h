// Providers hand out the parts of a package by name, whether it lies in a file or comes through a pipe.
#pragma once

#include "common/xpspackage/packageparts.h"
#include "controller/isession.h"
#include "controller/streams/streamclasses.h"

#include <optional>
#include <set>

namespace DIZ {

struct CXPSInputPart {
    CEDLString name;                 // It is spelled as it was asked for.
    shared_ptr<IInputStream> stream; // It is closed, and null if the package has no such part.
    uint64_t size = 0;               // The archive declares this size.
    uint64_t storedSize = 0;         // The part takes so many bytes in the archive.
    CEDLString contentType;
    eXPSPartType type = ePartUntyped;

    explicit operator bool() const { return bool(stream); }
};

// One thread at a time may call a provider. The streams that it hands out are independent of it and of each other.
// `init` reads nothing.
class IXPSDocProvider : public IEDLObject {
public:
    enum eProviderType : int32_t { eRandomAccess = 0, eSequential = 1, eRelationshipWalk = 2 };
    struct Data : CClassParams {
        // The sequential provider takes an open stream. The others take a stream with random access, and open only its
        // clones.
        shared_ptr<IInputStream> input;
        shared_ptr<ISession> owner;
        ReadNotification readNotification = nullptr;
        void* readContext = nullptr;
    };

    virtual eProviderType getProviderType() const = 0;

    // Throws errContentType for a part that has no content type. In a damaged package it counts as missing.
    CXPSInputPart getPart(const CEDLString& name);
    // Does the same for what pages refer to. A font, image or profile that a damaged package has lost is there, but
    // empty, so that it costs the page no more than any other damaged one.
    CXPSInputPart getResourcePart(IEDLClassFactory* factory, const CEDLString& name);
    // Consults only the content types, so the part needn't exist.
    eXPSPartType getPartType(const CEDLString& name) { return xpsPartTypeOf(findContentType(name)); }
    // Gives the reader the next piece of a part, or all of it. Returns how many bytes that takes in the archive, or
    // nothing if the package has no such part or piece.
    std::optional<uint64_t> parseNextPiece(const CEDLString& name, CXPSPackageParser& reader);
    // Returns the names of all parts that have arrived, in lower case. A stream is read to its end.
    virtual std::set<CEDLString> listParts() = 0;
    // Tells whether the package has turned out to be damaged, as it is when it was cut off.
    bool isDamaged() const { return bool(m_inputError); }
    // Throws the error for a required part that is missing: `code`, or the error that ended the input too early.
    [[noreturn]] void throwMissing(EDLErrorCode code, const CEDLString& name) const;

protected:
    struct Piece {
        shared_ptr<IInputStream> stream; // It is null if there is no such piece.
        uint64_t storedSize = 0;
        bool last = true;
    };
    // Sets the stream and the sizes of a part that exists.
    virtual void openPart(CXPSInputPart& part) = 0;
    // Where the whole part is at hand at once, it is its own only piece.
    virtual Piece openPiece(const CEDLString& name, uint32_t number);

    std::exception_ptr m_inputError;

private:
    CEDLString findContentType(const CEDLString& name);

    CXPSContentTypes m_contentTypes;
};

// Registers the providers under their names: "xpsfile", "xpsstream" and "xps".
void registerXPSProviders(IEDLClassFactory& factory);

} // namespace DIZ
